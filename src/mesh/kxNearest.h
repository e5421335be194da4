// The feet of a point on a segment and in a triangle: what every search for a nearest point is made of.
#pragma once

#include <optional>

#include "foundation/kxVector.h"

// The foot of a perpendicular, at a + s·(b - a) + t·(c - a). On a segment t is 0.
struct kxFoot {
  kxVector point;
  double s = 0;
  double t = 0;
};

// The foot of p on the line through a and b; none when it lies outside the segment. On a segment no longer
// than Eps1 it is the middle.
std::optional<kxFoot> kxFootOnSegment(const kxVector& a, const kxVector& b, const kxVector& p);

// The foot of p in the plane of a, b and c; none when it lies outside the triangle, or the triangle is too
// thin to have a normal.
std::optional<kxFoot> kxFootInTriangle(const kxVector& a, const kxVector& b, const kxVector& c,
                                       const kxVector& p);
