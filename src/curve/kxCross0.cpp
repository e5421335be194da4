#include "curve/kxCross0.h"

#include "foundation/kxError.h"

kxIntStat kxCross0::IntPtPt(const kxPoint&, const kxPoint&, kxPoint*) { kxNoModule(); }
kxIntStat kxCross0::IntCvPt(const kxCurve&, const kxPoint&, kxPoint*) { kxNoModule(); }
int kxCross0::PntInBnds(const kxArray<kxBound>&, const kxPoint&, kxPoint*, kxVector*, kxBool, kxBool) {
  kxNoModule();
}
int kxCross0::PntInBnd(const kxBound&, const kxPoint&, kxPoint*, kxVector*, kxBool, kxBool) { kxNoModule(); }
