// Composite bicubic surfaces.
#pragma once

#include <limits>

#include "freecurve/kxSpanIndex.h"
#include "freesurface/kxSfCubic.h"

// Knots, and at each node the point, the derivatives by u and v, and the twist; u runs fastest.
struct kxHermiteNet {
  std::span<const double> knots[2];
  std::span<const kxVector> nodes, tangents[2], twists;
};

// Surface data of kind 3: nu × nv bicubic patches over knots that rise from 0 to 1 in u and in v. The points
// (3i, 3j) of the net are its nodes. The first derivatives are continuous: every row and column of the net is
// a composite curve. A parameter on an inner knot belongs to the patch that starts there. PosDrv answers
// false, and IsoPrm has only the curves at the knots (kxErrInvSfType).
//
// The constructors copy their arrays, which list nodes and edges with u running fastest. Counts that don't
// fit, knots out of order and numbers that aren't finite raise kxErrAssert. Spans of at most tol, a share of
// the whole and at least Eps0, are merged away.
class kxSfCompo final : public kxSfCubic {
  KX_EDITORS
 public:
  using Vectors = kxArray<kxVector>;

  // Knots and the 3 nu + 1 by 3 nv + 1 control points, taken as they are: IsValid tells whether the joints
  // are smooth.
  kxSfCompo(kxList<double> uKnots, kxList<double> vKnots, kxList<kxVector> points);
  // Nodes with the derivatives by u and v and the twists at their knots. Without twists, these are estimated;
  // four nodes without any derivatives give the bilinear patch.
  kxSfCompo(const kxDoubleAry& uKnots, const kxDoubleAry& vKnots, const Vectors& nodes, const Vectors& du,
            const Vectors& dv, const Vectors& twists, double tol);
  // The same, with the spans stretched so that the middle of each edge comes near a wanted point. Both lists
  // of middles are given, or none.
  kxSfCompo(const kxDoubleAry& uKnots, const kxDoubleAry& vKnots, const Vectors& nodes, const Vectors& du,
            const Vectors& dv, const Vectors& twists, const Vectors& uMids, const Vectors& vMids, double tol);
  // nu × nv patches, each described in its own parameters; the knots are chosen so that the speed is
  // continuous. du holds the start and the end derivative of each edge along u, side by side; dv for each row
  // of edges along v first all start derivatives, then all end derivatives; twists for each row of patches
  // first those at (0, 0) and (1, 0) of each patch, then those at (0, 1) and (1, 1).
  kxSfCompo(int nu, int nv, const Vectors& nodes, const Vectors& du, const Vectors& dv, const Vectors& twists,
            const Vectors& uMids, const Vectors& vMids, double tol);
  // A profile, which runs along v, turned about a unit axis in its plane (kxErrInvCurve) and beside it
  // (kxErrInvVector): one column of patches for each angle, of at most half a turn; with tol > 0, as many
  // equal ones as keep it within tol of the circles. No exact data is attached.
  kxSfCompo(const kxCvData* profile, const kxVector& axisPoint, const kxVector& axis,
            const kxDoubleAry& angles, double tol);
  // A record. When it is cut off, used is 0 and the object holds no surface.
  kxSfCompo(kxBool asText, const char* buf, int len, int* used);

  kxStat IsValid() const override;
  int MaxLen(kxBool asText) const override;
  char* Encode(kxBool asText, int* len) const override;
  kxBool PosDrv(double u, double v, kxVector* pos, kxVector* du = nullptr, kxVector* dv = nullptr,
                kxVector* normal = nullptr, kxVector* duu = nullptr, kxVector* duv = nullptr,
                kxVector* dvu = nullptr, kxVector* dvv = nullptr, kxVector* normalDu = nullptr,
                kxVector* normalDv = nullptr) const override;
  kxBool ProjPnt(const kxVector& point, kxVector* foot, double* u, double* v, double* dist, kxBool inside,
                 double maxDist, kxBool useStart, double uStart, double vStart) const override;
  kxBool IsSame(const kxSfData* other, double tol) const override;  // the other must be a composite
  kxCvData* IsoPrm(kxPrmType type, double value) const override;

  int CtlNum(kxPrmType direction) const override;
  using kxSfNet::Knot;
  kxKnot Knot(kxPrmType direction, int i) const override;
  kxSfData* Segment(int i, int j) const override;  // a new kxSfGreg3
  // The Hermite form, as the constructor from nodes takes it. Returns the number of patches.
  int Segment(kxDoubleAry* uKnots, kxDoubleAry* vKnots, Vectors* nodes, Vectors* du, Vectors* dv,
              Vectors* twists) const override;

  void PiecePosDrv(int i, int j, double s, double t, kxVector* pos, kxVector* ds,
                   kxVector* dt) const override;
  kxBox PieceBox(int i, int j) const override;

 private:
  // The knots of one direction.
  struct Spans {
    kxList<double> knots;
    kxSpanIndex index;

    Spans() = default;
    explicit Spans(kxList<double> rising) : knots(std::move(rising)), index(knots) {}
    double Width(int i) const { return knots[i + 1] - knots[i]; }
  };

  kxSfCompo(const kxSfCompo& other) = default;

  void Take(kxList<double> uKnots, kxList<double> vKnots, kxList<kxVector> points);
  void setCompoSurf(const kxHermiteNet& form, double tol);
  void setRevolSurf(std::span<const double> knots, std::span<const kxVector> profile,
                    const kxVector& axisPoint, const kxVector& axis, std::span<const double> arcs);
  bool IsSmooth() const;
  kxPatchType TypeOf(int i, int j) const;

  kxSfNet* Twin() const override { return new kxSfCompo(*this); }
  std::span<const double> Breaks(int direction) const override { return spans_[direction].knots; }
  void Turn(const kxNetTurn& turn) override;
  void Changed() override;

  Spans spans_[2];
  mutable kxList<kxPatchType> types_;  // by patch, u running fastest
  // The least tolerance at which IsValid has found it so.
  mutable double smoothWithin_ = std::numeric_limits<double>::infinity();
};
