// The library that makes curves.
#pragma once

#include "foundation/kxTypes.h"

class kxCurve;
class kxDoubleAry;
class kxSfData;
class kxVector;
template <class T>
class kxArray;

// Curve handles get their geometry from the world's current curve library. Every operation returns a new free
// curve; its last argument is the curve's tolerance. What a level does not provide raises kxErrNoModule.
class kxCvLib {
 public:
  virtual ~kxCvLib() = default;

  // Reads a record; used is 0 when it is cut off.
  virtual kxCurve Decode(kxBool asText, char* buf, int len, int* used) = 0;
  virtual kxCurve Line(const kxVector& p, const kxVector& q, kxSfData* surface) = 0;  // (u, v) points
  virtual kxCurve Line(const kxVector& p, const kxVector& q, double tol) = 0;
  virtual kxCurve Bez3(const kxVector* points, double tol) = 0;  // four control points

  // Composite cubic curves: a B-spline of n control points and n + 4 knots; n pieces with their own end
  // vectors; and nodes with tangents at knots, optionally with wanted middle points. Spans of at most spanTol
  // are merged away.
  virtual kxCurve Compo(int n, const double* knots, const kxVector* points, double spanTol, double tol);
  virtual kxCurve Compo(int n, const kxArray<kxVector>& points, const kxArray<kxVector>& vectors,
                        const kxArray<kxVector>& middles, double spanTol, double tol);
  virtual kxCurve Compo(const kxDoubleAry& knots, const kxArray<kxVector>& points,
                        const kxArray<kxVector>& tangents, const kxArray<kxVector>& middles, double spanTol,
                        double tol);
  virtual kxCurve Compo(const kxDoubleAry& knots, const kxArray<kxVector>& points,
                        const kxArray<kxVector>& tangents, double spanTol, double tol);
  // The arc from a start point about an axis; its free form follows it within approxTol.
  virtual kxCurve Circ(const kxVector& start, const kxVector& axisPoint, const kxVector& axis,
                       const kxDoubleAry& angles, double approxTol, double tol);
  // A B-spline of n control points and n + degree + 1 knots.
  virtual kxCurve Nurbs(int degree, int n, const double* knots, const kxVector* points, double dataTol,
                        double tol);
  // The compact binary form of a B-spline curve, which the caller deletes, and back.
  virtual char* CompNurbs(const kxCurve& curve, int* len);
  virtual kxCurve UncompNurbs(const char* buf, int len);

  // The longest chord of adaptive sampling by size (kxTsSized); 0: none set.
  double GetPllnSize() const { return PllnSize; }
  void SetPllnSize(double size) { PllnSize = size; }

 protected:
  double PllnSize = 0;
};
