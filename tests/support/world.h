// A running world for tests.
#pragma once

#include <gtest/gtest.h>

#include "element/kxWorld.h"
#include "euler/kxGrpOp.h"
#include "host/kxGeom1.h"
#include "platform/trace.h"
#include "support/raised.h"

// Lives for one test. What the errors trace is left out of the test's output.
class WorldTest : public testing::Test {
 protected:
  explicit WorldTest(kxGeom* geom = new kxGeom1, kxTopo* topo = new kxTopo1)
      : trace_(NIMPGXOutput::Redirect(nullptr)) {
    EXPECT_EQ(kxWorld::NewWld(nullptr), kxStatOk);
    EXPECT_EQ(kx_World->InitWld(geom, topo), kxStatOk);
  }
  ~WorldTest() override {
    EXPECT_EQ(kx_World->TermWld(), kxStatOk);
    EXPECT_EQ(kxWorld::DelWld(), kxStatOk);
    NIMPGXOutput::Redirect(trace_);
  }

  // A new model, made current.
  static kxModel* NewModel(kxMdlType type) {
    kxModel* const model = kx_World->MdlOp()->GenMdl(kx_World, type);
    kx_World->MdlOp()->ChgMdl(model);
    return model;
  }

 private:
  std::ostream* const trace_;
};

// The check that ends a step looks only at what has changed, and must find whatever the full one does.
inline void ExpectShortCheckIsFull() {
  kxStat whole = kxStatOk, changed = kxStatOk;
  const std::string error = Raised([&] { whole = kx_World->IsValid(); });
  EXPECT_EQ(Raised([&] { changed = kx_World->IsStillValid(); }), error);
  EXPECT_EQ(changed, whole);
}
