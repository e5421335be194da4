#include "euler/kxGrpOp.h"

#include "euler/kxEuler.h"

// The answers of group operations that a class doesn't implement.
kxGroup* kxGrpOp::GenGrp() { kxNoModule(); }
void kxGrpOp::DelGrp(kxGroup*, kxBool) { kxNoModule(); }
void kxGrpOp::AddGrp(kxGroup*, kxGroup*, kxGroup*) { kxNoModule(); }
kxGroup* kxGrpOp::RelGrp(kxGroup*, kxGroup*) { kxNoModule(); }
void kxGrpOp::AddShl(kxGroup*, kxShell*, kxShell*) { kxNoModule(); }
kxShell* kxGrpOp::RelShl(kxGroup*, kxShell*) { kxNoModule(); }
void kxGrpOp::TrsGrp(kxGroup*, const kxMatrix&) { kxNoModule(); }
kxGrpType kxGrpOp::GrpType(kxGroup*) { kxNoModule(); }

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
