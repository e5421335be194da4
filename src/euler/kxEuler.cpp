#include "euler/kxEuler.h"

#include "curve/kxCurve.h"
#include "curve/kxPoint.h"
#include "surface/kxSurface.h"

// The answers of operators that a class doesn't implement.
void kxEuler::Nop(int) { kxNoModule(); }
kxPtr<kxAtData> kxEuler::SetAt(kxElem*, kxPtr<kxAtData>) { kxNoModule(); }
kxPtr<kxAtData> kxEuler::DelAt(kxElem*, const char*) { kxNoModule(); }
kxPtr<kxAtData> kxEuler::ChgAt(kxElem*, kxPtr<kxAtData>, int, int) { kxNoModule(); }
kxHalf* kxEuler::Mvfs(kxPoint*, kxSurface*) { kxNoModule(); }
void kxEuler::Kvfs(kxHalf*, kxPoint*, kxSurface*) { kxNoModule(); }
kxHalf* kxEuler::Msss(kxSsType, kxPoint*, kxSurface*) { kxNoModule(); }
void kxEuler::Ksss(kxHalf*, kxSsType*, kxPoint*, kxSurface*) { kxNoModule(); }
kxHalf* kxEuler::Mcss(kxCsType, kxPoint*) { kxNoModule(); }
void kxEuler::Kcss(kxHalf*, kxCsType*, kxPoint*) { kxNoModule(); }
void kxEuler::Mev(kxHalf*, kxPoint*, kxCurve*) { kxNoModule(); }
void kxEuler::Kev(kxHalf*, kxPoint*, kxCurve*) { kxNoModule(); }
void kxEuler::Mve(kxHalf*, kxPoint*) { kxNoModule(); }
void kxEuler::Kve(kxHalf*, kxPoint*) { kxNoModule(); }
void kxEuler::Svme(kxHalf*, kxHalf*) { kxNoModule(); }
void kxEuler::Jvke(kxHalf*, kxHalf*) { kxNoModule(); }
void kxEuler::Mef(kxHalf*, kxHalf*, kxCurve*) { kxNoModule(); }
void kxEuler::Kef(kxHalf*, kxHalf*, kxCurve*) { kxNoModule(); }
void kxEuler::Kemr(kxHalf*, kxHalf*, kxCurve*) { kxNoModule(); }
void kxEuler::Mekr(kxHalf*, kxHalf*, kxCurve*) { kxNoModule(); }
void kxEuler::Kfmrh(kxFace*, kxLoop*) { kxNoModule(); }
kxFace* kxEuler::Mfkrh(kxLoop*) { kxNoModule(); }
void kxEuler::XchgHf(kxEdge*) { kxNoModule(); }
void kxEuler::Tsf(kxFace*, const kxSurface&) { kxNoModule(); }
kxSurface kxEuler::Dsf(kxFace*) { kxNoModule(); }
kxSurface kxEuler::Xsf(kxFace*, const kxSurface&) { kxNoModule(); }
kxCurve kxEuler::Xcv(kxEdge*, const kxCurve&) { kxNoModule(); }
kxPoint kxEuler::Xpt(kxVertex*, const kxPoint&) { kxNoModule(); }
void kxEuler::MvShl(kxShell*, const kxVector&) { kxNoModule(); }
void kxEuler::RotShl(kxShell*, const kxVector&, const kxVector&, double) { kxNoModule(); }
void kxEuler::SclShl(kxShell*, const kxVector&, double) { kxNoModule(); }
void kxEuler::MirShl(kxShell*, const kxVector&, const kxVector&) { kxNoModule(); }
void kxEuler::NegShl(kxShell*) { kxNoModule(); }
void kxEuler::TrsShl(kxShell*, const kxMatrix&) { kxNoModule(); }
kxShell* kxEuler::CpyShl(kxShell*) { kxNoModule(); }
void kxEuler::DelShl(kxShell*) { kxNoModule(); }
kxGroup* kxEuler::GenGrp() { kxNoModule(); }
void kxEuler::DelGrp(kxGroup*) { kxNoModule(); }
void kxEuler::AddGrp(kxGroup*, kxGroup*, kxGroup*) { kxNoModule(); }
kxGroup* kxEuler::RelGrp(kxGroup*, kxGroup*) { kxNoModule(); }
void kxEuler::AddShl(kxGroup*, kxShell*, kxShell*) { kxNoModule(); }
kxShell* kxEuler::RelShl(kxGroup*, kxShell*) { kxNoModule(); }
void kxEuler::TrsGrp(kxGroup*, const kxMatrix&) { kxNoModule(); }
kxModel* kxEuler::GenMdl(kxMdlType) { kxNoModule(); }
void kxEuler::DelMdl(kxModel*, kxMdlType*) { kxNoModule(); }
kxModel* kxEuler::CpyMdl(kxModel*, const kxArray<kxShell*>&) { kxNoModule(); }
kxModel* kxEuler::CpyMdl(kxModel*) { kxNoModule(); }
kxModel* kxEuler::ChgMdl(kxModel*) { kxNoModule(); }
void kxEuler::SetHst(kxModel*) { kxNoModule(); }
void kxEuler::ClrHst(kxModel*) { kxNoModule(); }
void kxEuler::NumMdl(kxModel*, int, int, int, int, int, int) { kxNoModule(); }
double kxEuler::ChgTol(kxModel*, double) { kxNoModule(); }
void kxEuler::WrMdl(kxModel*, const char*, kxBool, kxBool, kxBool) { kxNoModule(); }
void kxEuler::WrShl(const kxArray<kxShell*>&, const char*, kxBool, kxBool) { kxNoModule(); }
kxModel* kxEuler::RdMdl(const char*, kxBool*, kxBool*, kxBool*) { kxNoModule(); }
kxArray<kxShell*> kxEuler::RdShl(kxModel*, const char*, kxBool*, kxBool*) { kxNoModule(); }
kxBool kxEuler::KillEd(kxHalf*, kxHalf*, kxCurve*, kxHalf**, kxHalf**) { kxNoModule(); }
kxArray<kxCvSeq*> kxEuler::GenShl(const kxPolyln&, kxCsType, kxArray<kxPoint*>*, kxArray<kxCurve*>*) {
  kxNoModule();
}
kxArray<kxSfSet*> kxEuler::GenShl(const kxPolygon&, kxSsType, kxArray<kxPoint*>*, kxArray<kxSurface*>*,
                                  kxBool) {
  kxNoModule();
}
int kxEuler::ChkTrsSf(kxShell*, const char*, const char*, int) { kxNoModule(); }
int kxEuler::ChkTrsCv(kxShell*, const char*, const char*, int) { kxNoModule(); }
