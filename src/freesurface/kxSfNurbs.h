// Non-rational B-spline surfaces.
#pragma once

#include "freecurve/QyKnotVector.h"
#include "freesurface/kxSfDrv.h"
#include "freesurface/kxSfNet.h"

class kxCvNurbs;

// Surface data of kind 4: a tensor product of B-splines of degrees up to 64, with knots from exactly 0 to
// exactly 1. A parameter on an inner knot belongs to the span that ends there. One with an inner multiplicity
// of the degree or more works, but is not valid. Bad knots raise kxErrInvKnot; every direction but u counts
// as v.
//
// Exact revolution data is carried along by copies and transforms, but answers no query.
class kxSfNurbs final : public kxSfNet {
  KX_EDITORS
 public:
  // Full sequences of count + degree + 1 knots, and the points with u running fastest. Knots closer than tol,
  // at least Eps0, become one.
  kxSfNurbs(int uDegree, int vDegree, int uCount, int vCount, const double* uKnots, const double* vKnots,
            const kxVector* points, double tol);
  // Takes over the points and the knots, and maps these onto [0, 1].
  kxSfNurbs(kxList<kxVector> points, QyKnotVector uKnots, QyKnotVector vKnots, double tol);
  // A record. When it is cut off, used is 0 and the object holds no surface.
  kxSfNurbs(kxBool asText, const char* buf, int len, int* used);

  kxStat IsValid() const override;
  int MaxLen(kxBool asText) const override;
  char* Encode(kxBool asText, int* len) const override;
  // True where the derivatives that were worked out vanish or, for a normal, are parallel. The normal is then
  // not written.
  kxBool PosDrv(double u, double v, kxVector* pos, kxVector* du = nullptr, kxVector* dv = nullptr,
                kxVector* normal = nullptr, kxVector* duu = nullptr, kxVector* duv = nullptr,
                kxVector* dvu = nullptr, kxVector* dvv = nullptr, kxVector* normalDu = nullptr,
                kxVector* normalDv = nullptr) const override;
  void GridPos(std::span<const double> us, std::span<const double> vs, kxVector* points) const override;
  kxBool ProjPnt(const kxVector& point, kxVector* foot, double* u, double* v, double* dist, kxBool inside,
                 double maxDist, kxBool useStart, double uStart, double vStart) const override;
  void GridPnt(kxTsType type, int n, int* nu, int* nv, kxArray<kxVector>* params, kxArray<kxVector>* points,
               kxArray<kxVector>* normals, double tol) const override;
  int Degree(kxPrmType direction) const override { return knots_[Index(direction)].Degree(); }
  kxBox BndBox(double tol) const override;
  kxBndStat BndStat(kxPrmType side, double tol) const override;
  kxBool IsDegen(kxPrmType side, kxVector* point, double tol) const override;

  // A flat net whose corners form a rectangle.
  kxBool IsPlane(kxVector* point, kxVector* du, kxVector* dv, kxVector* normal, double* uLen, double* vLen,
                 double tol) const override;
  kxBool IsTabul(kxCvData** profile, kxVector* direction, kxPrmType* along, double tol) const override;
  kxBool IsRuled(kxCvData** first, kxCvData** second, kxPrmType* along, double) const override;  // two rails
  kxBool IsSame(const kxSfData* other, double) const override;    // within its own tolerance
  kxCvData* IsoPrm(kxPrmType type, double value) const override;  // only the sides (kxErrInvBasic)
  kxCvNurbs* Get_Boundary(kxPrmType side, double) const;          // null for what is no side

  using kxSfNet::Knot;
  kxKnot Knot(kxPrmType direction, int i) const override;
  kxSfData* Segment(int i, int j) const override;  // null outside the spans
  int Segment(kxDoubleAry* uKnots, kxDoubleAry* vKnots, kxArray<kxVector>* points, kxArray<kxVector>* du,
              kxArray<kxVector>* dv, kxArray<kxVector>* twists) const override;

  void PiecePosDrv(int i, int j, double s, double t, kxVector* pos, kxVector* ds,
                   kxVector* dt) const override;
  kxBox PieceBox(int i, int j) const override;

  kxSfData& Mirror(const kxVector& point, const kxVector& normal) override;  // the normal may have any length

 private:
  void Take(kxList<kxVector> points, QyKnotVector uKnots, QyKnotVector vKnots, double tol);
  int Pieces() const { return knots_[0].SpanNum() * knots_[1].SpanNum(); }
  int FirstCtl(int d, int i) const { return knots_[d].SpanFirstCtl(i + 1) - 1; }  // that acts on span i
  double Width(int d, int i) const { return knots_[d].Knots()[i + 1] - knots_[d].Knots()[i]; }

  template <int order>
  kxSfJet Evaluate(int i, int j, double x, double y) const;
  bool HasPolynoms() const;
  const kxVector* Polynom(int i, int j) const;
  void UpdateOptimizationData(int i, int j) const;
  kxSfJet SumOfBasis(int i, int j, double x, double y) const;

  kxSfNet* Twin() const override { return new kxSfNurbs(ctlPnts_, knots_[0], knots_[1], tolerance_); }
  std::span<const double> Breaks(int direction) const override { return knots_[direction].Knots(); }
  kxList<kxVector> PiecePnts(int i, int j) const override;
  int PieceCtl(int direction, int i) const override { return FirstCtl(direction, i); }
  kxList<double> CtlSteps(int direction) const override;
  void Turn(const kxNetTurn& turn) override;
  void Changed() override;

  kxList<QyKnotVector> knots_;  // of u and v; none only after a record that was cut off
  double tolerance_ = 0;

  // Each pair of spans, u running fastest, in powers of the offsets x and y from its middle: the coefficient
  // of x^a y^b stands at a + (uDegree + 1) b. Built on first use, and only for low degrees.
  mutable kxList<kxList<kxVector>> polynoms_;
};
