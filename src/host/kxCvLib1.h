// The curve library of level 1: the door to the free-form curves.
#pragma once

#include "curve/kxCvLib0.h"

// Adds composite and NURBS curves to the library of level 0, and reads their records besides those
// of lines and Bézier curves. The builders and decoders hand back a kxCurve by value; CompNurbs
// instead returns a raw buffer with its length, which is the form that UncompNurbs takes.
class kxCvLib1 : public kxCvLib0 {
 public:
  kxCurve Decode(kxBool asText, char* buf, int len, int* used) override;
  // In all the Compo forms spanTol goes to the curve data, and tol to the kxCurve around it.
  kxCurve Compo(int n, const double* knots, const kxVector* points, double spanTol, double tol) override;
  kxCurve Compo(int n, const kxArray<kxVector>& points, const kxArray<kxVector>& vectors,
                const kxArray<kxVector>& middles, double spanTol, double tol) override;
  kxCurve Compo(const kxDoubleAry& knots, const kxArray<kxVector>& points, const kxArray<kxVector>& tangents,
                const kxArray<kxVector>& middles, double spanTol, double tol) override;
  kxCurve Compo(const kxDoubleAry& knots, const kxArray<kxVector>& points, const kxArray<kxVector>& tangents,
                double spanTol, double tol) override;
  kxCurve Circ(const kxVector& start, const kxVector& axisPoint, const kxVector& axis,
               const kxDoubleAry& angles, double approxTol, double tol) override;
  kxCurve Nurbs(int degree, int n, const double* knots, const kxVector* points, double dataTol,
                double tol) override;
  char* CompNurbs(const kxCurve& curve, int* len) override;  // null for another kind
  kxCurve UncompNurbs(const char* buf, int len) override;
};
