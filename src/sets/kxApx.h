// The steps behind kxSsOp1::ApxCv and ApxSf. All make free curves and surfaces; one without data says that
// nothing simpler keeps the tolerance.
#pragma once

#include "sets/kxNodes.h"
#include "surface/kxBound.h"

inline constexpr double kxApxShapeTol = 0.01;  // arcs and revolutions are recognised within it, then measured
inline constexpr double kxApxLengthShare = 0.05;    // no piece may be off by more of its length, or by Tol1
inline constexpr std::size_t kxApxClosedKnots = 4;  // the fewest knots that a closed direction keeps

// How a simpler curve or surface is looked for.
struct kxApxRequest {
  double tol = 0;
  bool plainNodes = false;  // new pieces come from the kept nodes alone, not fitted through their middles
  kxKnotChoice fixed = {};  // inner knots that must stay
  bool round = false;       // try an arc, or a surface of revolution
  bool flat = false;        // try a plane
  bool dense = false;       // compare all borders of a surface at three points a piece
  const kxArray<kxVector>* corners = nullptr;  // vertices that poles snap to; without, poles are left alone
};

// Curves (kxApxCurve.cpp).

// A line, an arc, or a composite over some of the knots of a composite curve.
kxCurve apxCompoCv(const kxCurve& curve, const kxApxRequest& request);
// Whether the middle of each piece of the candidate, with dense also its quarters, lies near the given curve.
bool cmpCompoCv(const kxCurve& given, const kxCurve& candidate, double tol, bool dense);
double kxRoughLength(const kxCurve& curve, double from, double to);  // by four chords

// Surfaces (kxApxSurface.cpp, kxApxTrim.cpp).

// A flat patch, a surface of revolution, a composite over some of the knots of a composite surface, or one
// over all of them with estimated twists or exact poles. Its normal is that of the surface's data.
kxSurface apxCompoSf(const kxSurface& surface, const kxApxRequest& request);
// One flat patch that covers the surface.
kxSurface chkPlaneSf(const kxSurface& surface, const kxNodes& nodes, double tol);
// Makes each side that is nearly a point exactly one, unless the opposite side is one too. True when it did.
bool rfnCornerPnt(kxNodes& nodes, double tol, const kxArray<kxVector>* corners);
// Whether the candidate's borders and patches lie near the given surface, and the given surface near it.
bool cmpCompoSf(const kxSurface& given, const kxSurface& candidate, double tol, bool dense);

// A composite surface as the new surface of a face with these bounds, the outer one first: empty when that
// can't be projected onto it. With divide it is cut down to the patches that the face uses, with round also
// to their angle of revolution, as long as that stays within the tolerance of the face's given surface.
kxSurface divCompoSf(const kxSurface& surface, const kxSurface& given, const kxArray<kxBound>& bounds,
                     double tol, bool divide, bool round);

// A surface seen as a profile swept about an axis.
struct kxSweep {
  bool Recognise(const kxSurface& surface);
  // A new composite, whose circles run in the same direction; empty when the profile can't be swept.
  kxSurface Surface(double tol) const;
  int Dir() const { return circles == kxPrmV ? 0 : 1; }  // in which the circles run

  kxCurve profile;  // at angle 0; where it runs along u, it runs against u
  kxVector origin, zero, axis;
  double angle = 0;
  kxPrmType circles = kxPrmV;  // the parameter that is constant on them
};

inline int kxPatchCount(const kxSurface& surface) {
  return surface.Segment(nullptr, nullptr, nullptr, nullptr, nullptr, nullptr);
}
// Whether the two sides across a direction coincide.
inline bool kxIsClosed(const kxSurface& surface, int dir) {
  return surface.BndStat(dir == 0 ? kxPrmU0 : kxPrmV0) >= kxBndClosed;
}
// The four sides: v = 0, v = 1, u = 0, u = 1. Side k runs in direction k / 2, opposite to side k ^ 1.
inline kxCurve kxBorder(const kxSurface& surface, int side) {
  return surface.IsoPrm(side < 2 ? kxPrmV : kxPrmU, side % 2);
}
