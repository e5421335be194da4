#include "basic/kxBasic0.h"

kxModel* kxBasic0::CpyMdl(kxModel*, const kxArray<kxShell*>*) { kxNoModule(); }
void kxBasic0::NumMdl(kxModel*, int, int, int, int, int, int) { kxNoModule(); }

// The text solid data file is not part of the kernel yet.
void kxBasic0::WrMdl(kxModel*, const char*, kxBool, kxBool, kxBool) { kxNoModule(); }
void kxBasic0::WrShl(const kxArray<kxShell*>&, const char*, kxBool, kxBool) { kxNoModule(); }
kxModel* kxBasic0::RdMdl(const char*, kxBool*, kxBool*, kxBool*) { kxNoModule(); }
kxArray<kxShell*> kxBasic0::RdShl(kxModel*, const char*, kxBool*, kxBool*) { kxNoModule(); }
