// The group and model operations, over the Euler operators.
#include "euler/kxGrpOp.h"

#include "element/kxAtNames.h"
#include "euler/kxEuler.h"

namespace {

bool IsPlain(const kxGroup* g) { return !g->GetAttr(KX_ATNM_G_AXSDRW); }

int countPlainChGrp(const kxGroup* g) {
  int count = 0;
  for (const kxGroup* child = g->TopChGrp(); child; child = g->NextChGrp(child)) count += IsPlain(child);
  return count;
}

bool IsLeaf(const kxGroup* g) { return g->HasShl(nullptr) && countPlainChGrp(g) == 0; }

}  // namespace

// The answers of group operations that a class doesn't implement.
kxGroup* kxGrpOp::GenGrp() { kxNoModule(); }
void kxGrpOp::DelGrp(kxGroup*, kxBool) { kxNoModule(); }
void kxGrpOp::AddGrp(kxGroup*, kxGroup*, kxGroup*) { kxNoModule(); }
kxGroup* kxGrpOp::RelGrp(kxGroup*, kxGroup*) { kxNoModule(); }
void kxGrpOp::AddShl(kxGroup*, kxShell*, kxShell*) { kxNoModule(); }
kxShell* kxGrpOp::RelShl(kxGroup*, kxShell*) { kxNoModule(); }
void kxGrpOp::TrsGrp(kxGroup*, const kxMatrix&) { kxNoModule(); }
kxGrpType kxGrpOp::GrpType(kxGroup*) { kxNoModule(); }

kxGroup* kxGrpOp0::GenGrp() { return kx_World->Euler()->GenGrp(); }

void kxGrpOp0::DelGrp(kxGroup* g, kxBool all) {
  kxAssert(g != nullptr);
  if (all) kxNoModule();
  kxAssert(g->GrpType() == 0);  // one with a stored type can't be deleted, so it keeps its links
  const kxArray<kxGroup*> parents = g->AllPrGrp(), children = g->AllChGrp();
  const kxArray<kxShell*> shells = g->AllShl();
  kxEuler* const euler = kx_World->Euler();
  for (kxGroup* parent : parents) euler->RelGrp(parent, g);
  for (kxGroup* child : children) euler->RelGrp(g, child);
  for (kxShell* shell : shells) euler->RelShl(g, shell);
  euler->DelGrp(g);
}

void kxGrpOp0::AddGrp(kxGroup* parent, kxGroup* child, kxGroup* before) {
  kx_World->Euler()->AddGrp(parent, child, before);
}
kxGroup* kxGrpOp0::RelGrp(kxGroup* parent, kxGroup* child) {
  return kx_World->Euler()->RelGrp(parent, child);
}
void kxGrpOp0::AddShl(kxGroup* g, kxShell* s, kxShell* before) { kx_World->Euler()->AddShl(g, s, before); }
kxShell* kxGrpOp0::RelShl(kxGroup* g, kxShell* s) { return kx_World->Euler()->RelShl(g, s); }
void kxGrpOp0::TrsGrp(kxGroup* g, const kxMatrix& m) { kx_World->Euler()->TrsGrp(g, m); }

kxGrpType kxGrpOp0::GrpType(kxGroup* g) {
  kxAssert(g != nullptr);
  if (g->GrpType() != 0) return g->GrpType();
  if (g->HasShl(nullptr)) return g->HasPrGrp(nullptr) && IsLeaf(g) ? kxGrpLeaf : kxGrpMixed;
  bool hasLeaves = false, hasOthers = false;
  for (const kxGroup* child = g->TopChGrp(); child; child = g->NextChGrp(child)) {
    if (IsPlain(child)) (IsLeaf(child) ? hasLeaves : hasOthers) = true;
  }
  return !hasOthers ? kxGrpOfLeaves : hasLeaves ? kxGrpMixed : kxGrpOfGroups;
}

void kxMdlOp0::InitWld() {
  while (kxModel* model = kx_World->TopMdl()) kx_World->Euler()->DelMdl(model, nullptr);
}

kxModel* kxMdlOp0::GenMdl(kxTpEnv* world, kxMdlType type) {
  kxAssert(world != nullptr);
  if (world->ElType() != kxElWorld) kxErrInvWorld().Throw(__FILE__, __LINE__);
  kxAssert(world == kx_World);
  return kx_World->Euler()->GenMdl(type);
}

kxTpEnv* kxMdlOp0::DelMdl(kxModel* m, kxMdlType* type) {
  kxAssert(m && m->MdlWld() == kx_World);
  kx_World->Euler()->DelMdl(m, type);
  return kx_World;
}

kxModel* kxMdlOp0::CpyMdl(kxModel* m) { return kx_World->Euler()->CpyMdl(m); }
kxModel* kxMdlOp0::ChgMdl(kxModel* m) { return kx_World->Euler()->ChgMdl(m); }

void kxMdlOp0::Write(const kxArray<kxShell*>& shells, const char* path, kxBool text, kxBool order) {
  kx_World->Euler()->WrShl(shells, path, text, order);
}
void kxMdlOp0::Write(kxModel* m, const char* path, kxBool text, kxBool order, kxBool history) {
  kx_World->Euler()->WrMdl(m, path, text, order, history);
}
kxArray<kxShell*> kxMdlOp0::Read(kxModel* m, const char* path, kxBool* text, kxBool* order) {
  return kx_World->Euler()->RdShl(m, path, text, order);
}
kxModel* kxMdlOp0::Read(const char* path, kxBool* text, kxBool* order, kxBool* history) {
  return kx_World->Euler()->RdMdl(path, text, order, history);
}
