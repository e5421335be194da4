// A running world for benchmarks.
#pragma once

#include "element/kxWorld.h"
#include "host/kxGeom1.h"

struct World {
  World() {
    kxWorld::NewWld(nullptr);
    kx_World->InitWld(new kxGeom1, new kxTopo1);
  }
  ~World() {
    kx_World->TermWld();
    kxWorld::DelWld();
  }
};
