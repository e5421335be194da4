// The Euler operators on groups.
#include "euler/kxEulerSteps.h"

using namespace kxEulerSteps;

kxGroup* kxEuler0::GenGrp() {
  CheckHistory();
  kxGroup* const g = MainGenGrp();
  kxPostHooks(kxHookOutside, &kxAtData::PostGenGrp, g);
  return g;
}
kxGroup* kxEuler0::MainGenGrp() {
  kxModel* const model = kx_World->CurMdl();
  kxGroup* g = nullptr;
  Append(model->TopGrp(), [&] { g = Basic()->GenGrp(model); });
  return g;
}

void kxEuler0::DelGrp(kxGroup* g) {
  Accept(IsCurrent(g) && !g->HasPrGrp(nullptr) && !g->HasChGrp(nullptr) && !g->HasShl(nullptr));
  kxAssert(g->GrpType() == 0);
  Begin(kxHookOutside, &kxAtData::PreDelGrp, g);
  Basic()->ClrAtCache(g);
  MainDelGrp(g);
}
void kxEuler0::MainDelGrp(kxGroup* g) {
  TakeOut(g->GrpMdl()->TopGrp(), g, [g] { Basic()->EraseGrp(g); });
}

void kxEuler0::AddGrp(kxGroup* parent, kxGroup* child, kxGroup* before) {
  kxAssert(parent && child);
  const bool isTrusted = before && !kxIsObject(before);
  if (isTrusted) before = nullptr;
  Accept(IsCurrent(parent) && IsCurrent(child));
  Accept(parent != child && !child->HasPrGrp(parent) && !child->HasChGrp(parent));
  Accept(!before || parent->HasChGrp(before));
  Accept(isTrusted || !parent->IsBelow(child));
  Begin(kxHookOutside, &kxAtData::PreAddGrp, parent, child, before);
  MainAddGrp(parent, child, before);
  kxPostHooks(kxHookOutside, &kxAtData::PostAddGrp, parent, child, before);
}
void kxEuler0::MainAddGrp(kxGroup* parent, kxGroup* child, kxGroup* before) {
  Basic()->AddGrp(parent, child, before);
}

kxGroup* kxEuler0::RelGrp(kxGroup* parent, kxGroup* child) {
  kxAssert(parent && child);
  Accept(IsCurrent(parent) && child->HasPrGrp(parent));
  kxGroup* const next = parent->NextChGrp(child);
  Begin(kxHookOutside, &kxAtData::PreRelGrp, parent, child, next);
  kxAssert(MainRelGrp(parent, child) == next);
  kxPostHooks(kxHookOutside, &kxAtData::PostRelGrp, parent, child, next);
  return next;
}
kxGroup* kxEuler0::MainRelGrp(kxGroup* parent, kxGroup* child) { return Basic()->RelGrp(parent, child); }

void kxEuler0::AddShl(kxGroup* g, kxShell* s, kxShell* before) {
  kxAssert(g && s);
  Accept(IsCurrent(g) && IsCurrent(s) && !s->ShlGrp());
  Accept(!before || (kxIsObject(before) && before->ShlGrp() == g));
  Begin(kxHookOutside, &kxAtData::PreAddShl, g, s, before);
  MainAddShl(g, s, before);
  kxPostHooks(kxHookOutside, &kxAtData::PostAddShl, g, s, before);
}
void kxEuler0::MainAddShl(kxGroup* g, kxShell* s, kxShell* before) { Basic()->AddShl(g, s, before); }

kxShell* kxEuler0::RelShl(kxGroup* g, kxShell* s) {
  kxAssert(g && s);
  Accept(IsCurrent(g) && s->ShlGrp() == g);
  kxShell* const next = g->NextShl(s);
  Begin(kxHookOutside, &kxAtData::PreRelShl, g, s, next);
  kxAssert(MainRelShl(g, s) == next);
  kxPostHooks(kxHookOutside, &kxAtData::PostRelShl, g, s, next);
  return next;
}
kxShell* kxEuler0::MainRelShl(kxGroup* g, kxShell* s) { return Basic()->RelShl(g, s); }

void kxEuler0::TrsGrp(kxGroup* g, const kxMatrix& m) {
  Accept(IsCurrent(g));
  const double eps = kxCurEps().Eps0();
  const kxMatrix inverse = CheckedInverse(m, eps);
  Accept((m * inverse).IsUnit(eps));
  // The two matrices that the group keeps must still take each other back, unless they go.
  Accept(!g->MatCP() || m.IsSame(*g->MatPC(), eps) || (*g->MatCP() * m).IsInverse(inverse * *g->MatPC()));
  Begin(kxHookOutside, &kxAtData::PreTrsGrp, g, m);
  MainTrsGrp(g, m);
  kxPostHooks(kxHookOutside, &kxAtData::PostTrsGrp, g, m);
}
void kxEuler0::MainTrsGrp(kxGroup* g, const kxMatrix& m) { Basic()->TrsGrp(g, m); }
