// The Euler operators on whole shells.
#include <cmath>

#include "basic/kxEdit.h"
#include "euler/kxEulerSteps.h"

using namespace kxEulerSteps;

namespace {

constexpr double unitTol = 1e-12;  // how far the length of an axis or a normal may be from 1

bool IsUnit(const kxVector& v) { return v.IsFinite() && kxCurEps().IsSame21(v.Length2(), 1, unitTol); }

// Each is exchanged for all that share it, so the shell must have its geometry to itself.
void DropExactShapes(const kxShell* s) {
  for (const kxFace* f = s->TopFc(); f; f = f->NextFc()) {
    if (f->FcSf() && !f->FcSf()->TstAuto()) f->FcSf()->ClrCano();
  }
  for (const kxEdge* e = s->TopEd(); e; e = e->NextEd()) {
    if (!CurveOf(e)->TstAuto()) e->EdCv()->ClrCano();
  }
}

// A whole exact circle can't follow two vertices that an enlargement parts.
void DropOpenedCircles(const kxShell* s, double factor) {
  for (const kxEdge* e = s->TopEd(); e; e = e->NextEd()) {
    kxCurve* const curve = CurveOf(e);
    if (curve->TstAuto() || !Meets(curve->StrPnt(), curve->EndPnt())) continue;
    if (!Meets(factor * PointOf(e->LfHf()).PosPrm(), factor * PointOf(e->RtHf()).PosPrm())) curve->ClrCano();
  }
}

}  // namespace

void kxEuler0::MvShl(kxShell* s, const kxVector& move) {
  Accept(IsCurrent(s) && move.IsFinite());
  Begin(kxHookOutside, &kxAtData::PreMvShl, s, move);
  MainMvShl(s, move);
  kxPostHooks(kxHookOutside, &kxAtData::PostMvShl, s, move);
}
void kxEuler0::MainMvShl(kxShell* s, const kxVector& move) {
  makeIsoShell(s);
  Basic()->MvShl(s, move);
}

void kxEuler0::RotShl(kxShell* s, const kxVector& origin, const kxVector& axis, double angle) {
  Accept(IsCurrent(s) && origin.IsFinite() && IsUnit(axis) && std::isfinite(angle));
  Begin(kxHookOutside, &kxAtData::PreRotShl, s, origin, axis, angle);
  MainRotShl(s, origin, axis, angle);
  kxPostHooks(kxHookOutside, &kxAtData::PostRotShl, s, origin, axis, angle);
}
void kxEuler0::MainRotShl(kxShell* s, const kxVector& origin, const kxVector& axis, double angle) {
  makeIsoShell(s);
  Basic()->RotShl(s, origin, axis, angle);
}

void kxEuler0::SclShl(kxShell* s, const kxVector& centre, double factor) {
  Accept(IsCurrent(s) && centre.IsFinite() && std::isfinite(factor) && factor > kxCurEps().Eps1());
  Accept(!s->ShlMdl()->LcHst() || 1 / factor > kxCurEps().Eps0());  // undo scales by that
  Begin(kxHookOutside, &kxAtData::PreSclShl, s, centre, factor);
  MainSclShl(s, centre, factor);
  kxPostHooks(kxHookOutside, &kxAtData::PostSclShl, s, centre, factor);
}
void kxEuler0::MainSclShl(kxShell* s, const kxVector& centre, double factor) {
  makeIsoShell(s);
  if (factor != 1) CopyLooseCurves(s);
  if (factor > 1) DropOpenedCircles(s, factor);
  Basic()->SclShl(s, centre, factor);
}

void kxEuler0::MirShl(kxShell* s, const kxVector& origin, const kxVector& normal) {
  Accept(IsCurrent(s) && origin.IsFinite() && IsUnit(normal));
  Begin(kxHookOutside, &kxAtData::PreMirShl, s, origin, normal);
  MainMirShl(s, origin, normal);
  kxPostHooks(kxHookOutside, &kxAtData::PostMirShl, s, origin, normal);
}
void kxEuler0::MainMirShl(kxShell* s, const kxVector& origin, const kxVector& normal) {
  makeIsoShell(s);
  Basic()->MirShl(s, origin, normal);
  Basic()->NegShl(s);
}

void kxEuler0::NegShl(kxShell* s) {
  Accept(IsCurrent(s));
  Begin(kxHookOutside, &kxAtData::PreNegShl, s);
  MainNegShl(s);
  kxPostHooks(kxHookOutside, &kxAtData::PostNegShl, s);
}
void kxEuler0::MainNegShl(kxShell* s) { Basic()->NegShl(s); }

void kxEuler0::TrsShl(kxShell* s, const kxMatrix& m) {
  Accept(IsCurrent(s));
  const kxMatrix inverse = CheckedInverse(m, std::sqrt(kxCurEps().Eps0()));
  if (s->ShlMdl()->LcHst()) CheckedInverse(inverse, kxCurEps().Eps0());  // undo transforms by it
  Begin(kxHookOutside, &kxAtData::PreTrsShl, s, m);
  MainTrsShl(s, m);
  kxPostHooks(kxHookOutside, &kxAtData::PostTrsShl, s, m);
}
void kxEuler0::MainTrsShl(kxShell* s, const kxMatrix& m) {
  makeIsoShell(s);
  const kxMatrix checked = kxEdit::TrueToFlag(m);
  if (!checked.F()) {
    DropExactShapes(s);
    CopyLooseCurves(s);
  }
  Basic()->TrsShl(s, checked);
}

kxShell* kxEuler0::CpyShl(kxShell* s) {
  Accept(IsCurrent(s));
  kxAssert(s->ShlGm() != nullptr);
  Begin(kxHookOutside, &kxAtData::PreCpyShl, s);
  kxShell* const copy = MainCpyShl(s);
  kxPostHooks(kxHookLogged, &kxAtData::PostCpyShl, s, copy);
  return copy;
}
kxShell* kxEuler0::MainCpyShl(kxShell* s) {
  kxShell* copy = nullptr;
  Append(s->ShlMdl()->TopShl(), [&] { copy = Basic()->CpyShl(s); });
  GiveSetLike(copy, s);
  return copy;
}

void kxEuler0::DelShl(kxShell* s) {
  Accept(IsCurrent(s));
  Begin(kxHookOutside, &kxAtData::PreDelShl, s);
  Basic()->ClrAtCache(s);
  MainDelShl(s);
}
void kxEuler0::MainDelShl(kxShell* s) { Basic()->EraseShl(s); }
