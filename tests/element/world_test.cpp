/*
 * Follows the one global world through its life: made, set up with factories, terminated and
 * deleted, also after a failed set-up and with models still in it. Counted factories show that
 * those handed to InitWld are gone at the end, whether they were taken or refused. The World tests
 * do all steps themselves, while those of RunningWorld start from the fixture's world and look at
 * libraries, attribute prototypes, work bits and the model list.
 */
#include "element/kxWorld.h"

#include <gtest/gtest.h>

#include <set>
#include <string>

#include "element/kxAtData.h"
#include "support/by_hand.h"
#include "support/raised.h"
#include "support/world.h"

using ByHand = kxTestAccess::ByHand;

namespace {

// A factory that knows how many of its kind are alive, and can refuse its part of the set-up.
template <class Factory>
struct Counted : Factory {
  explicit Counted(kxStat stat = kxStatOk) : stat(stat) { ++alive; }
  ~Counted() override { --alive; }
  // A stat other than kxStatOk, which has to be zero for this test, makes the step fail before the
  // real one starts.
  kxStat RegAttr(kxWorld* world) override { return stat ? stat : Factory::RegAttr(world); }

  const kxStat stat;
  // One counter for each Factory type, so Geom and Topo are counted apart.
  static inline int alive = 0;
};
using Geom = Counted<kxGeom1>;
using Topo = Counted<kxTopo1>;

struct Lib : kxLib {
  explicit Lib(int number, kxStat stat = kxStatOk) : number(number), stat(stat) {}
  int LibNum() const override { return number; }
  kxStat InitLib(kxWorld*) override { return ++inits, stat; }
  kxStat TermLib(kxWorld*) override { return stat; }

  int number, inits = 0;
  kxStat stat;
};

struct Outside : kxAtChar {
  using kxAtChar::kxAtChar;
  kxAtClass AtClass() const override { return kxAtOutside; }
};

}  // namespace

TEST(World, CanBeMadeAndDeletedAgainAndAgain) {
  for (int round = 0; round < 3; ++round) {
    ASSERT_EQ(kxWorld::NewWld(nullptr), kxStatOk);
    EXPECT_TRUE(kx_Eps && kx_Str);
    EXPECT_EQ(kxWorld::NewWld(nullptr), kxStatInvalid);  // there is one already
    // Passing the existing world adds a holder, so it takes two calls of DelWld before the globals
    // are null again.
    EXPECT_EQ(kxWorld::NewWld(kx_World), kxStatOk);
    EXPECT_EQ(kx_World->InitWld(new Geom, new Topo), kxStatOk);
    EXPECT_EQ(kx_World->MdfWork(), 2);
    EXPECT_NE(kx_World->Euler(), nullptr);
    EXPECT_EQ(kx_World->Euler(), kx_World->Euler(1));
    kxModel* const model = ByHand::Model();
    EXPECT_EQ(kx_World->InitWld(new Geom, new Topo), kxStatInvalid);  // set up already; nothing changes
    EXPECT_EQ(kx_World->FindMdl(model->ElID()), model);
    // Four factories were made by now; the two refused ones are gone already.
    EXPECT_EQ(Geom::alive + Topo::alive, 2);
    ByHand::Delete(model);
    EXPECT_EQ(kx_World->TermWld(), kxStatOk);
    EXPECT_EQ(kx_World->AttrSize(kxAtLogged) + kx_World->AttrSize(kxAtPlain), 0);
    EXPECT_EQ(kxWorld::DelWld(), kxStatOk);
    ASSERT_NE(kx_World, nullptr);  // the second holder is left
    EXPECT_EQ(kxWorld::DelWld(), kxStatOk);
    EXPECT_TRUE(!kx_World && !kx_Eps && !kx_Str);
    EXPECT_EQ(Geom::alive + Topo::alive, 0);
  }
}

TEST(World, TakesItsModelsAlong) {
  // DelWld alone must free models and factories too, without a TermWld before it.
  for (const bool isTerminated : {true, false}) {
    ASSERT_EQ(kxWorld::NewWld(nullptr), kxStatOk);
    ASSERT_EQ(kx_World->InitWld(new Geom, new Topo), kxStatOk);
    for (kxMdlType type : {kxMdlPlain, kxMdlHistory}) {
      kxModel* const model = kx_World->MdlOp()->GenMdl(kx_World, type);
      kx_World->MdlOp()->ChgMdl(model);
      ByHand::Lamina(model, {{0, 0, 0}, {1, 0, 0}, {0, 1, 0}});
      model->TopShl()->SetAttr(new kxAtInt("S$Mark"), kxAtDirect);
    }
    if (isTerminated) {
      EXPECT_EQ(kx_World->TermWld(), kxStatOk);
      EXPECT_TRUE(!kx_World->TopMdl() && !kx_World->CurMdl());
      EXPECT_EQ(Raised([] { kx_World->MdlOp()->GenMdl(kx_World, kxMdlPlain); }), "Assert");
    }
    EXPECT_EQ(kxWorld::DelWld(), kxStatOk);
    EXPECT_EQ(Geom::alive + Topo::alive, 0);
  }
}

TEST(World, CanBeDeletedAfterASetUpThatFailed) {
  // Functions rather than objects, since each round needs fresh factories that InitWld takes over.
  // In each row one side is missing or refuses its set-up, and the other has to be freed all the
  // same.
  const std::pair<kxGeom* (*)(), kxTopo* (*)()> factories[] = {
      {[]() -> kxGeom* { return nullptr; }, []() -> kxTopo* { return new Topo; }},
      {[]() -> kxGeom* { return new Geom; }, []() -> kxTopo* { return nullptr; }},
      {[]() -> kxGeom* { return new Geom(kxStatInvalid); }, []() -> kxTopo* { return new Topo; }},
      {[]() -> kxGeom* { return new Geom; }, []() -> kxTopo* { return new Topo(kxStatInvalid); }},
  };
  for (const auto& [geom, topo] : factories) {
    ASSERT_EQ(kxWorld::NewWld(nullptr), kxStatOk);
    EXPECT_EQ(kx_World->InitWld(geom(), topo()), kxStatInvalid);
    EXPECT_EQ(kx_World->FindMdl(1), nullptr);
    EXPECT_EQ(kx_World->TermWld(), kxStatOk);
    EXPECT_EQ(kxWorld::DelWld(), kxStatOk);
    EXPECT_EQ(Geom::alive + Topo::alive, 0);
  }
}

TEST(World, AnEmptySlotRaises) {
  // Redirect returns the former stream, which is put back below.
  std::ostream* const trace = NIMPGXOutput::Redirect(nullptr);
  ASSERT_EQ(kxWorld::NewWld(nullptr), kxStatOk);
  // No InitWld has run, so there is no module to hand out.
  EXPECT_EQ(Raised([] { kx_World->Basic(); }), "NoModule");
  EXPECT_EQ(Raised([] { kx_World->ReqMdl(); }), "Assert");
  NIMPGXOutput::Redirect(trace);
  EXPECT_EQ(kxWorld::DelWld(), kxStatOk);
}

class RunningWorld : public WorldTest {};

TEST_F(RunningWorld, KeepsLibrariesByNumber) {
  // 17 is still accepted as a number, 18 is not. The refused libraries live on the stack and the
  // accepted one on the heap, so LoadLib must not delete what it refuses.
  Lib tooHigh(18), refuses(3, kxStatInvalid);
  Lib* const lib = new Lib(17);
  EXPECT_EQ(kx_World->LoadLib(nullptr), kxStatInvalid);
  EXPECT_EQ(kx_World->LoadLib(&tooHigh), kxStatInvalid);
  EXPECT_EQ(kx_World->LoadLib(&refuses), kxStatInvalid);
  EXPECT_EQ(kx_World->LoadLib(lib), kxStatOk);
  Lib second(17);
  EXPECT_EQ(kx_World->LoadLib(&second), kxStatInvalid);
  // These two were turned down before their InitLib was called.
  EXPECT_EQ(tooHigh.inits + second.inits, 0);
  EXPECT_TRUE(kx_World->ChkLib(17) && !kx_World->ChkLib(3));
  EXPECT_EQ(Raised([] { kx_World->ChkLib(18); }), "Assert");

  kxModel* const model = ByHand::Model();
  // From here TermLib refuses, and one such library is enough to stop TermWld.
  lib->stat = kxStatInvalid;
  EXPECT_EQ(kx_World->TermWld(), kxStatInvalid);  // refused, and nothing has ended
  EXPECT_EQ(kx_World->FindMdl(model->ElID()), model);
  EXPECT_EQ(kx_World->UnloadLib(17), kxStatInvalid);
  // Has to be set before UnloadLib can succeed; lib is not used after that.
  lib->stat = kxStatOk;
  EXPECT_EQ(kx_World->UnloadLib(17), kxStatOk);
  EXPECT_EQ(kx_World->UnloadLib(17), kxStatInvalid);
  ByHand::Delete(model);
}

TEST_F(RunningWorld, KeepsAttributePrototypesInTheOrderOfTheirHooks) {
  const int before = kx_World->AttrSize(kxAtLogged);
  const auto names = [&] {
    std::string names;
    const int outside = kx_World->AttrSize(kxAtAll), size = kx_World->AttrSize(kxAtLogged);
    // The list holds the outside prototypes first, then the ones that were there before, then the
    // others of this test. The middle block is skipped, and the third character stands for each
    // name.
    for (int i = 0; i < size; ++i) {
      if (i < outside || i >= outside + before) names += kx_World->FindAttr(i, kxAtLogged)->AtName()[2];
    }
    return names;
  };
  for (const char* name : {"V^1Inside", "V@aInside", "V^2Inside", "V@bInside"}) {
    EXPECT_TRUE(kx_World->RegAttr(new kxAtInt(name)));
    EXPECT_FALSE(kx_World->RegAttr(new kxAtInt(name)));
  }
  for (const char* name : {"V^3Outer", "V@cOuter"}) EXPECT_TRUE(kx_World->RegAttr(new Outside(name)));
  EXPECT_EQ(kx_World->AttrSize(kxAtAll), 2);
  // Outside comes before inside, and in each part @ before ^; otherwise the order of registration
  // counts, so 1, a, 2, b becomes a, b, 1, 2.
  EXPECT_EQ(names(), "c3ab12");

  const kxArray<kxPtr<kxAtData>> walked = kx_World->Hooks();
  EXPECT_STREQ(kx_World->CanAttr("V@cOuter")->AtName(), "V@cOuter");
  EXPECT_EQ(kx_World->CanAttr("V@cOuter"), nullptr);
  EXPECT_STREQ(walked[0]->AtName(), "V@cOuter");  // a walk isn't disturbed
  EXPECT_EQ(names(), "3ab12");
  // One outside and four inside prototypes are left, so before + 4 is the last index.
  EXPECT_EQ(kx_World->FindAttr(before + 5, kxAtLogged), nullptr);
  EXPECT_EQ(Raised([] { kx_World->RegAttr(new kxAtInt("V%Plain1")); }), "InvAttr");
}

TEST_F(RunningWorld, ReservesWorkBitsAndNames) {
  int mask = 0x100;
  // Only 0x200 is reserved with kxTrue, hence the mask 0x202 below, together with the 2 that is
  // there from the start. After these eight bits none is left and the answer is 0.
  for (; mask <= 0x8000; mask <<= 1) EXPECT_EQ(kx_World->RsvWork(mask == 0x200), mask);
  EXPECT_EQ(kx_World->RsvWork(kxTrue), 0);
  EXPECT_EQ(kx_World->MdfWork(), 0x202);
  // Cancelling takes the bit out of the modification mask and frees it, so the next reservation
  // gets it again.
  kx_World->CanWork(0x200);
  EXPECT_EQ(kx_World->MdfWork(), 2);
  EXPECT_EQ(kx_World->RsvWork(kxFalse), 0x200);
  EXPECT_EQ(Raised([] { kx_World->CanWork(2); }), "Assert");

  char name[16];
  std::set<std::string> names;
  for (int i = 0; i < 256; ++i) {
    // Six places hold a hexadecimal count padded with plus signs, so the 256th name ends in FF. A
    // plus sorts before digits and letters, which puts the first name at the front of the set.
    kx_World->GenAttr("G%x", name);
    names.insert(name);
  }
  EXPECT_EQ(names.size(), 256u);
  EXPECT_EQ(*names.begin(), "G%+++++0");
  EXPECT_TRUE(names.count("G%++++FF"));
  for (const char* prefix : {"", " %", "G", "G!"}) {
    EXPECT_EQ(Raised([&] { kx_World->GenAttr(prefix, name); }), "InvAttr") << prefix;
  }
}

TEST_F(RunningWorld, FindsModelsAndTheirElements) {
  kxModel* const a = ByHand::Model();
  kxModel* const b = ByHand::Model();
  kxModel* const c = ByHand::Model();
  // The newest model is the head and the others follow in order of creation, so the third comes
  // before the first.
  EXPECT_TRUE(kx_World->TopMdl() == c && c->NextMdl() == a && a->NextMdl() == b && !b->NextMdl());
  EXPECT_TRUE(kx_World->EndMdl() == b && b->PrevMdl() == a && !c->PrevMdl());
  EXPECT_EQ(kx_World->AllMdl().Size(), 3);

  kxShell* const shell = ByHand::Lamina(a, {{0, 0, 0}, {1, 0, 0}, {0, 1, 0}});
  // A lamina has two faces; the newer, number 2, is the top one.
  EXPECT_EQ(a->FindFc(2), shell->TopFc());
  EXPECT_EQ(a->FindEd(2)->ElType(), kxElEdge);
  EXPECT_EQ(a->FindFc(3), nullptr);
  EXPECT_EQ(a->Top3Cv(), shell->TopEd()->EdCv());
  EXPECT_EQ(a->End3Pt(), shell->EndVx()->VxPt());
  EXPECT_TRUE(!a->Top3Sf() && !a->End3Ss() && !b->Top3Pt() && !b->End3Cs());
  EXPECT_EQ(kx_World->IsValid(), kxStatIncomplete);
  for (kxModel* model : {a, b, c}) ByHand::Delete(model);
}
