// The interfaces of the set operations, and what their levels pass on to others.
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

kxCurve kxCsOp1::ApxCv(const kxCurve& curve, double tol, kxBool plainNodes) {
  return kx_World->SsOp(1)->ApxCv(curve, tol, plainNodes);
}

void kxSsOp0::Delete(kxSfSet* set) {
  kxAssert(set != nullptr);
  kx_World->Euler()->DelShl(set->SsShl());
}

void kxSsOp0::DelEdge(kxHalf* a, kxHalf* b, kxHalf** afterB, kxHalf** afterA) {
  if (!kx_World->Euler()->KillEd(a, b, nullptr, afterB, afterA)) kxErrInvEdge().Throw(__FILE__, __LINE__);
}

kxSsType kxSsOp0::chkDepSf(kxSurface* surface, kxSsType required) {
  kxAssert(surface != nullptr);
  if (surface->ElID() == 0) kxErrTempElem().Throw(__FILE__, __LINE__);
  if (!surface->SfFc()) kxErrIndElem().Throw(__FILE__, __LINE__);
  const kxSfSet* const set = surface->SfFc()->FcShl()->ShlSs();
  const bool isLimited = required == kxSsLines || required == kxSsBezier;
  if (!set || (isLimited && set->SsType() > required)) kxErrInvSurface().Throw(__FILE__, __LINE__);
  return set->SsType();
}
