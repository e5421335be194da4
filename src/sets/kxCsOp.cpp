#include "sets/kxCsOp.h"

#include "curve/kxCurve.h"
#include "curve/kxCvSeq.h"
#include "euler/kxEuler.h"
#include "surface/kxSfSet.h"
#include "surface/kxSurface.h"

// The answers of operations that a class doesn't implement.
kxArray<kxCvSeq*> kxCsOp::Generate(const kxArray<kxBound>&, double, kxCsType, kxArray<kxCurve*>*) {
  kxNoModule();
}
void kxCsOp::Delete(kxCvSeq*) { kxNoModule(); }
kxCurve kxCsOp::ApxCv(const kxCurve&, double, kxBool) { kxNoModule(); }

kxArray<kxSfSet*> kxSsOp::Generate(const kxArray<kxBound>&, const kxIntAry&, const kxArray<kxSurface>&,
                                   double, kxSsType, kxBool, kxArray<kxSurface*>*, kxBool, kxBool) {
  kxNoModule();
}
void kxSsOp::Delete(kxSfSet*) { kxNoModule(); }
kxBool kxSsOp::ApxSf(kxSurface*, double, kxBool, kxBool, kxBool) { kxNoModule(); }
kxCurve kxSsOp::ApxCv(const kxCurve&, double, kxBool) { kxNoModule(); }

void kxCsOp0::Delete(kxCvSeq* set) {
  kxAssert(set != nullptr);
  kx_World->Euler()->DelShl(set->CsShl());
}

kxCurve kxCsOp1::ApxCv(const kxCurve& curve, double tol, kxBool flag) {
  return kx_World->SsOp(1)->ApxCv(curve, tol, flag);
}

void kxSsOp0::Delete(kxSfSet* set) {
  kxAssert(set != nullptr);
  kx_World->Euler()->DelShl(set->SsShl());
}
