// Geometry with a corner inside: B-splines that can be evaluated, but that no step can be closed with.
#pragma once

#include "curve/kxCurve.h"
#include "surface/kxSurface.h"

inline kxCurve Polyline(const kxVector& a, const kxVector& b) {
  const kxVector points[] = {a, (a + b) / 2 + kxVector(0.3, 0.2, 1), b};
  const double knots[] = {0, 0, 0.5, 1, 1};
  return kxCurve().Nurbs(1, 3, knots, points, 0, 0);
}

inline kxSurface Roof() {
  const kxVector points[] = {{0, 0, 0}, {2, 0, 1}, {4, 0, 0}, {0, 4, 0}, {2, 4, 1}, {4, 4, 0}};
  const double across[] = {0, 0, 0.5, 1, 1}, along[] = {0, 0, 1, 1};
  return kxSurface().Nurbs(1, 1, 3, 2, across, along, points, 0);
}
