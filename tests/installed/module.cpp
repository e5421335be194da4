// A module that brings the kernel along: it starts a world, uses it and stops it.
#include "basic/kxBasic.h"
#include "element/kxWorld.h"
#include "foundation/kxLog.h"
#include "history/kxHstOp.h"
#include "host/kxGeom1.h"
#include "surface/kxSfSet.h"

extern "C" bool Run() {
  if (kxWorld::NewWld(nullptr) != kxStatOk || kx_World->InitWld(new kxGeom1, new kxTopo1) != kxStatOk)
    return false;
  kxBasic* const basic = kx_World->Basic();
  kxModel* const model = basic->GenMdl(kxMdlHistory);
  basic->ChgMdl(model);
  kx_World->HstOp()->LcOpen(model, kxFalse, 0);
  basic->Mss(model);
  kx_World->HstOp()->LcClose(model, nullptr);
  kx_World->HstOp()->LcUndo(model);

  bool isCaught = false;
  try {
    kx_World->HstOp()->LcClose(nullptr, nullptr);
  } catch (const NIMOKBInternalError& error) {
    isCaught = NIMOKBInternalError::MetaObject() == error.GetMetaObject();
  }
  kxLPrintf("ran\n");
  return isCaught && kxLogPathName[0] && kx_World->TermWld() == kxStatOk && kxWorld::DelWld() == kxStatOk;
}
