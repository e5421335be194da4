#include "foundation/kxBox.h"

#include "foundation/kxMatrix.h"

kxBool kxBox::IntBox(const kxBox& b) const {
  kxAssert(spType == b.spType);
  return active && b.active && Meets(b.minPnt, b.maxPnt, std::max(boxTol, b.boxTol));
}

kxBox& kxBox::Resize(const kxBox& b) {
  kxAssert(spType == b.spType && b.active);
  if (!active) return *this = b;
  Extend(b.minPnt, b.maxPnt);
  boxTol = std::max(boxTol, b.boxTol);
  return *this;
}

kxBox& kxBox::Trans(const kxMatrix& m) {
  if (!active || m.IsUnit(kxCurEps().Eps0())) return *this;
  const kxVector &lo = minPnt, &hi = maxPnt;
  kxAssert(hi.X() >= lo.X() && hi.Y() >= lo.Y() && hi.Z() >= lo.Z());
  kxBox image = *this;
  image.active = kxFalse;
  for (int corner = 0; corner < 8; ++corner) {
    image.Resize(
        kxVector((corner & 1 ? hi : lo).X(), (corner & 2 ? hi : lo).Y(), (corner & 4 ? hi : lo).Z()) * m);
  }
  return *this = image;
}

// A line meets the box when the stretches of it that lie between two opposite faces, one for each coordinate,
// have a point in common; and they have one when each two of them do.
kxBool kxBox::IntLine(const kxVector& p1, const kxVector& p2, kxBool isSeg) const {
  kxAssert(spType != kxSpCurve);
  if (!active) return kxFalse;
  if (IntPnt(p1) || IntPnt(p2)) return kxTrue;

  const double from[3] = {p1.X(), p1.Y(), p1.Z()};
  const double to[3] = {p2.X(), p2.Y(), p2.Z()};
  const double lo[3] = {minPnt.X() - boxTol, minPnt.Y() - boxTol, minPnt.Z() - boxTol};
  const double hi[3] = {maxPnt.X() + boxTol, maxPnt.Y() + boxTol, maxPnt.Z() + boxTol};
  const auto beyond = [&](int i, double a, double b) {
    return (a < lo[i] && b < lo[i]) || (a > hi[i] && b > hi[i]);
  };
  const auto at = [&](int i, double s) {
    if (isSeg && s <= 0) return from[i];
    if (isSeg && s >= 1) return to[i];
    return from[i] + s * (to[i] - from[i]);
  };

  if (isSeg) {
    for (int i = 0; i < 3; ++i) {
      if (beyond(i, from[i], to[i])) return kxFalse;
    }
  }
  CheckSpace(p1, p2);
  for (int i = 0; i < (HasZ() ? 3 : 2); ++i) {
    const double d = to[i] - from[i];
    if (kxCurEps().IsZero(d, kxCurEps().Eps0())) continue;  // the other coordinates' stretches show it
    const double enter = (lo[i] - from[i]) / d, leave = (hi[i] - from[i]) / d;
    for (int j : {(i + 1) % 3, (i + 2) % 3}) {
      if (beyond(j, at(j, enter), at(j, leave))) return kxFalse;
    }
  }
  return kxTrue;
}

kxBool kxBox::IntPlane(const kxVector& p, const kxVector& n) const {
  kxAssert(spType == kxSpModel && kxCurEps().IsSame21(n.Length2(), 1, 1e-12));
  if (!active) return kxFalse;
  const kxVector tol(boxTol, boxTol, boxTol);
  const kxVector lo = minPnt - tol - p, hi = maxPnt + tol - p;
  const kxVector a(n.X() * lo.X(), n.Y() * lo.Y(), n.Z() * lo.Z());
  const kxVector b(n.X() * hi.X(), n.Y() * hi.Y(), n.Z() * hi.Z());
  // The corners that lie farthest to either side of the plane.
  const kxVector below = Min(a, b), above = Max(a, b);
  return below.X() + below.Y() + below.Z() <= 0 && above.X() + above.Y() + above.Z() >= 0;
}
