// The intersection library of both levels.
#pragma once

#include "curve/kxCross.h"

// It keeps no state. A result may be the very point that is asked about: it is written last.
class kxCross0 final : public kxCross {
 public:
  // kxIntSame, and the two merged into one, when they lie within the larger tolerance.
  kxIntStat IntPtPt(const kxPoint& a, const kxPoint& b, kxPoint* result) override;
  // kxIntSame at an end of the curve or a vertex of its edge, kxIntBetween elsewhere on it. In model space
  // the result lists its parameter on the curve's data.
  kxIntStat IntCvPt(const kxCurve& curve, const kxPoint& p, kxPoint* result) override;
  int PntInBnds(const kxArray<kxBound>& bounds, const kxPoint& p, kxPoint* on, kxVector* normal,
                kxBool skipOnBnd, kxBool inPlane) override;
  int PntInBnd(const kxBound& bound, const kxPoint& p, kxPoint* on, kxVector* normal, kxBool skipOnBnd,
               kxBool inPlane) override;
};
