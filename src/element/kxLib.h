// What the world loads: further libraries, and the factories that make the objects behind its library
// interfaces.
#pragma once

#include "foundation/kxTypes.h"

class kxWorld;

// The library interfaces of the world: class, accessor, and the header that a caller includes. Geometry
// first, then topology; each group is filled by one factory, at level 0 and at level 1.
#define KX_GEOM_LIBS(X)                     \
  X(kxPtLib, PtLib) /* curve/kxPtLib.h */   \
  X(kxCvLib, CvLib) /* curve/kxCvLib.h */   \
  X(kxSfLib, SfLib) /* surface/kxSfLib.h */ \
  X(kxCross, Cross) /* curve/kxCross.h */   \
  X(kxBasic, Basic) /* basic/kxBasic.h */
#define KX_TOPO_LIBS(X)                     \
  X(kxEuler, Euler) /* euler/kxEuler.h */   \
  X(kxCsOp, CsOp)   /* sets/kxCsOp.h */     \
  X(kxSsOp, SsOp)   /* sets/kxCsOp.h */     \
  X(kxGrpOp, GrpOp) /* euler/kxGrpOp.h */   \
  X(kxMdlOp, MdlOp) /* euler/kxGrpOp.h */   \
  X(kxHstOp, HstOp) /* history/kxHstOp.h */ \
  X(kxAdvOp, AdvOp) /* euler/kxGrpOp.h */   \
  X(kxRndOp, RndOp) /* euler/kxGrpOp.h */

#define X(Class, Name) class Class;
KX_GEOM_LIBS(X)
KX_TOPO_LIBS(X)
#undef X

// A library that kxWorld::LoadLib puts into one of 18 slots; the world owns it from then on.
class kxLib {
 public:
  virtual ~kxLib() = default;
  virtual int LibNum() const = 0;  // its slot, 0 to 17
  virtual kxStat InitLib(kxWorld*) { return kxStatOk; }
  virtual kxStat TermLib(kxWorld*) { return kxStatOk; }
};

// A factory makes a new object for each interface at level 0 and 1, null for a level that it doesn't have.
class kxGeom {
 public:
  virtual ~kxGeom() = default;
  virtual kxStat RegAttr(kxWorld* world) = 0;  // registers the module's attribute prototypes
#define X(Class, Name) virtual Class* Name(int level) const = 0;
  KX_GEOM_LIBS(X)
#undef X
};

class kxTopo {
 public:
  virtual ~kxTopo() = default;
  virtual kxStat RegAttr(kxWorld* world) = 0;
#define X(Class, Name) virtual Class* Name(int level) const = 0;
  KX_TOPO_LIBS(X)
#undef X
};
