// The sides of a boundary as cubics, its corners, the runs of sides between them, and the curves across
// those.
#pragma once

#include "foundation/kxList.h"
#include "freecurve/kxBezier.h"
#include "surface/kxBound.h"

// How near a face may come to a plane or a surface of revolution to be taken for one, as a share of its size.
// It is more than kxNear takes by itself, as a face may be much smaller than its part.
inline constexpr double kxFaceShare = 1e-3;

// The cubic that moves evenly from a to b.
inline kxBez3 makeCBDCv(const kxVector& a, const kxVector& b) {
  return {a, (2 * a + b) / 3, (a + 2 * b) / 3, b};
}

// The cubic with the ends and end tangents of a curve, in the direction of its handle.
inline kxBez3 kxCubicOf(const kxCurve& curve) {
  return hermiteBez3(curve.StrPnt(), curve.StrVec(), curve.EndPnt(), curve.EndVec(), 1);
}
inline kxBez3 kxReversed(const kxBez3& p) { return {p[3], p[2], p[1], p[0]}; }
inline kxVector kxStartVec(const kxBez3& p) { return 3 * (p[1] - p[0]); }
inline kxVector kxEndVec(const kxBez3& p) { return 3 * (p[3] - p[2]); }

// The knots 0 and 1.
inline kxDoubleAry kxOneSpan() {
  constexpr double ends[] = {0, 1};
  return kxDoubleAry(ends, 2, 0);
}

// The control points and the knots of a curve in the direction of its handle. A line has those of its cubic.
kxList<kxVector> kxControlPoints(const kxCurve& curve);
kxDoubleAry kxBreaks(const kxCurve& curve);

// Whether a net between sides of so many cubics is too large to be built. It takes some 700 bytes a cell, so
// that a few kilobytes of curves could ask for gigabytes.
inline bool kxIsNetTooLarge(int nu, int nv) {
  constexpr double mostCells = 1 << 18;
  return static_cast<double>(nu) * nv > mostCells;
}

int kxCubicCount(const kxCurve& side);  // into which boundToBez3 splits it

// Splits the composite and B-spline sides into cubic Bezier sides; cross-boundary curves, texture coordinates
// and colours follow them. With copyAll, Bezier sides become copies without their exact circles. Answers -1
// for a degree above 3, 0 when there is nothing to convert, else 1: only then is out, which may be null,
// filled.
int boundToBez3(const kxBound& in, kxBound* out, int copyAll);
int boundToBez3(const kxArray<kxBound>& in, kxArray<kxBound>* out, int copyAll);

// Whether a boundary runs on without a corner, by the derivatives of its sides before and after a joint: the
// joint lies on the line between the tips of the two, within tol or within what a file's single precision may
// have bent. Nothing runs on where a side stands still.
bool kxIsSmooth(const kxVector& in, const kxVector& out, double tol);
bool kxIsSmooth(const kxCurve& before, const kxCurve& after);  // a place far away is rounded more

// The sides that start at a corner, ascending: where the boundary has a kink or stands still.
kxList<int> findBndCorner(const kxBound& bound);
// The four joints that come closest to a right angle, ascending; fewer when no more have an angle at all.
kxList<int> forceBndCorner(const kxBound& bound);

// The sides from one corner to the next; they may wrap round the end of the bound.
struct kxSideRun {
  int first, count;
  kxVector back;   // from the first corner, the tangent of the side that comes before the run
  kxVector ahead;  // from the last corner, the tangent of the side that follows it

  int Side(int k, const kxBound& bound) const { return (first + k) % bound.Size(); }
  // Parameters from 0 to 1 at which its sides join, as kxBound::PrmSeq.
  kxDoubleAry PrmSeq(const kxBound& bound, kxBool force) const;
};

// The run that starts at each corner; none with fewer than two corners.
kxList<kxSideRun> splitBndAtCorner(const kxBound& bound, const kxList<int>& corners);

// Adds cross-boundary curves of the given tolerance. Along each run, the direction across the boundary turns
// evenly from that of the side before it to that of the side after it. A side that has such a curve keeps it.
void bndWithCBD(const kxBound& bound, const kxList<kxSideRun>& runs, double tol);
