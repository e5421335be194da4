// The text solid data file, which the kernel doesn't read and write yet.
#include "basic/kxBasic0.h"

kxStat kxBasic0::ChkMdl(kxModel* model) {
  kxAssert(model != nullptr);
  return kxStatOk;
}

void kxBasic0::WrMdl(kxModel*, const char*, kxBool, kxBool, kxBool) { kxNoModule(); }
void kxBasic0::WrShl(const kxArray<kxShell*>&, const char*, kxBool, kxBool) { kxNoModule(); }
kxModel* kxBasic0::RdMdl(const char*, kxBool*, kxBool*, kxBool*) { kxNoModule(); }
kxArray<kxShell*> kxBasic0::RdShl(kxModel*, const char*, kxBool*, kxBool*) { kxNoModule(); }
