// The factories that a host hands to kxWorld::InitWld. Each makes a new object for an interface and a level,
// null for a level that it doesn't have.
#pragma once

#include "element/kxLib.h"

class kxGeom0 : public kxGeom {
 public:
  kxStat RegAttr(kxWorld* world) override;
#define X(Class, Name) Class* Name(int level) const override;
  KX_GEOM_LIBS(X)
#undef X
};

class kxGeom1 : public kxGeom0 {
 public:
#define X(Class, Name) Class* Name(int level) const override;
  KX_GEOM_LIBS(X)
#undef X
};

class kxTopo0 : public kxTopo {
 public:
  kxStat RegAttr(kxWorld* world) override;
#define X(Class, Name) Class* Name(int level) const override;
  KX_TOPO_LIBS(X)
#undef X
};

class kxTopo1 : public kxTopo0 {
 public:
#define X(Class, Name) Class* Name(int level) const override;
  KX_TOPO_LIBS(X)
#undef X
};
