/*
 * Registers attributes with the world and generates the factory methods that make library and
 * operator objects by level. MAKE turns each table row into two methods: the one of the level 0
 * factory knows level 0 only, and the one of the level 1 factory passes every level but 1 down to
 * it.
 */
#include "host/kxGeom1.h"

#include "basic/kxBasic1.h"
#include "curve/kxCross0.h"
#include "curve/kxCvData.h"
#include "element/kxAtData.h"
#include "element/kxAtNames.h"
#include "element/kxWorld.h"
#include "euler/kxEuler0.h"
#include "euler/kxGrpOp.h"
#include "euler/kxHstOp0.h"
#include "host/kxCvLib1.h"
#include "host/kxSfLib1.h"
#include "sets/kxCsOp.h"
#include "surface/kxSfData.h"

kxStat kxGeom0::RegAttr(kxWorld* world) {
  kxAssert(world != nullptr);
  world->RegAttr(new kxAtInt(KX_ATNM_X_INFELM));
  world->RegAttr(new kxAtInt(KX_ATNM_X_SYSIDS));
  world->RegAttr(new kxAtVector(kxSfData::rvldat));
  world->RegAttr(new kxAtVector(kxCvData::crcdat));
  return kxStatOk;
}

kxStat kxTopo0::RegAttr(kxWorld* world) {
  kxAssert(world != nullptr);
  return kxStatOk;
}

// interface, accessor, class of level 0, class of level 1
// clang-format off
#define KX_GEOM_PRODUCTS(X)                       \
  X(kxPtLib, PtLib, kxPtLib0, kxPtLib1)           \
  X(kxCvLib, CvLib, kxCvLib0, kxCvLib1)           \
  X(kxSfLib, SfLib, kxSfLib0, kxSfLib1)           \
  X(kxCross, Cross, kxCross0, kxCross0)           \
  X(kxBasic, Basic, kxBasic0, kxBasic1)
// Where both class columns agree, as for kxGrpOp, levels 0 and 1 make the same class.
#define KX_TOPO_PRODUCTS(X)                       \
  X(kxEuler, Euler, kxEuler0, kxEuler1)           \
  X(kxCsOp,  CsOp,  kxCsOp0,  kxCsOp1)            \
  X(kxSsOp,  SsOp,  kxSsOp0,  kxSsOp1)            \
  X(kxGrpOp, GrpOp, kxGrpOp0, kxGrpOp0)           \
  X(kxMdlOp, MdlOp, kxMdlOp0, kxMdlOp0)           \
  X(kxHstOp, HstOp, kxHstOp0, kxHstOp0)           \
  X(kxAdvOp, AdvOp, kxAdvOp,  kxAdvOp)            \
  X(kxRndOp, RndOp, kxRndOp,  kxRndOp)
// clang-format on

#define MAKE(Factory, Class, Name, Level0, Level1)                                                       \
  Class* Factory##0 ::Name(int level) const { return level == 0 ? new (std::nothrow) Level0 : nullptr; } \
  Class* Factory##1 ::Name(int level) const {                                                            \
    return level == 1 ? new (std::nothrow) Level1 : Factory##0 ::Name(level);                            \
  }
#define X(...) MAKE(kxGeom, __VA_ARGS__)
// The rows must match KX_GEOM_LIBS, from which the header declares the methods: an extra row
// doesn't compile, and a lacking one leaves a virtual method undefined. For the kxBasic row,
// kxGeom1::Basic gives kxBasic1 at level 1, kxBasic0 at level 0 and null at level 2. Null can also
// mean that memory ran out.
KX_GEOM_PRODUCTS(X)
#undef X
#define X(...) MAKE(kxTopo, __VA_ARGS__)
KX_TOPO_PRODUCTS(X)
#undef X
