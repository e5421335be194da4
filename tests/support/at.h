// The point of a curve or a surface, as a value.
#pragma once

#include "curve/kxCurve.h"
#include "surface/kxSurface.h"

inline kxVector At(const kxCurve& curve, double t) {
  kxVector point;
  curve.PosDrv(t, &point, nullptr, nullptr);
  return point;
}
inline kxVector At(const kxSurface& surface, double u, double v) {
  kxVector point;
  surface.PosDrv(u, v, &point);
  return point;
}
