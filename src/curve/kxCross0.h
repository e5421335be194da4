// The intersection library of both levels.
#pragma once

#include "curve/kxCross.h"

// Its operations come with the construction of surfaces; until then they raise kxErrNoModule.
class kxCross0 final : public kxCross {
 public:
  kxIntStat IntPtPt(const kxPoint& a, const kxPoint& b, kxPoint* result) override;
  kxIntStat IntCvPt(const kxCurve& curve, const kxPoint& p, kxPoint* result) override;
  int PntInBnds(const kxArray<kxBound>& bounds, const kxPoint& p, kxPoint* on, kxVector* normal,
                kxBool skipOnBnd, kxBool inPlane) override;
  int PntInBnd(const kxBound& bound, const kxPoint& p, kxPoint* on, kxVector* normal, kxBool skipOnBnd,
               kxBool inPlane) override;
};
