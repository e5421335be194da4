// What the factories make, and the world that is built from it.
#include <gtest/gtest.h>

#include <memory>
#include <typeinfo>

#include "basic/kxBasic1.h"
#include "curve/kxCross0.h"
#include "curve/kxCurve.h"
#include "curve/kxCvSeq.h"
#include "element/kxAtData.h"
#include "euler/kxEuler0.h"
#include "euler/kxHstOp0.h"
#include "host/kxCvLib1.h"
#include "host/kxSfLib1.h"
#include "sets/kxCsOp.h"
#include "support/failing_heap.h"
#include "support/raised.h"
#include "support/world.h"
#include "surface/kxSfSet.h"

namespace {

// Checks the exact class of what the factories return at each level, then the worlds built from
// those factories. Is takes ownership of the object it is given and compares its dynamic type, so
// a derived class doesn't pass for its base. Further tests look at the attributes a new world has,
// let its set-up run out of memory at one allocation after another, and replace two operators by
// recording ones to see where calls on sets end up.
template <class Class, class Interface>
bool Is(Interface* made) {
  const std::unique_ptr<Interface> owner(made);
  return made && typeid(*made) == typeid(Class);
}

// The objects that two factories make for one interface. Other levels have none.
template <class Level0, class Level1, class Factory0, class Factory1, class Factory, class Interface>
void ExpectProducts(Interface* (Factory::*make)(int) const) {
  SCOPED_TRACE(typeid(Interface).name());
  const Factory0 level0;
  const Factory1 level1;
  // The member pointer names the function of the common base, and the call reaches the override of
  // the factory it is applied to.
  EXPECT_TRUE(Is<Level0>((level0.*make)(0)));
  EXPECT_TRUE(Is<Level0>((level1.*make)(0)));
  EXPECT_TRUE(Is<Level1>((level1.*make)(1)));
  // The lower factory answers a request for level 1 with null, not with its level 0 object.
  EXPECT_EQ((level0.*make)(1), nullptr);
  for (const int level : {-1, 2}) EXPECT_TRUE(!(level0.*make)(level) && !(level1.*make)(level));
  // Both objects are alive at once; if the first were deleted before, the second could get the
  // same address.
  const std::unique_ptr<Interface> one((level1.*make)(1)), other((level1.*make)(1));
  EXPECT_NE(one, other);
}
// Interface is deduced from the member pointer, so a caller names only the two expected classes.
template <class Level0, class Level1, class Interface>
void ExpectGeom(Interface* (kxGeom::*make)(int) const) {
  ExpectProducts<Level0, Level1, kxGeom0, kxGeom1>(make);
}
template <class Level0, class Level1, class Interface>
void ExpectTopo(Interface* (kxTopo::*make)(int) const) {
  ExpectProducts<Level0, Level1, kxTopo0, kxTopo1>(make);
}

TEST(Factories, MakeTheObjectsOfTheirLevels) {
  ExpectGeom<kxPtLib0, kxPtLib1>(&kxGeom::PtLib);
  ExpectGeom<kxCvLib0, kxCvLib1>(&kxGeom::CvLib);
  ExpectGeom<kxSfLib0, kxSfLib1>(&kxGeom::SfLib);
  // Where a class is given twice, it serves both levels, but the lower factory still has to return
  // null for level 1.
  ExpectGeom<kxCross0, kxCross0>(&kxGeom::Cross);
  ExpectGeom<kxBasic0, kxBasic1>(&kxGeom::Basic);
  ExpectTopo<kxEuler0, kxEuler1>(&kxTopo::Euler);
  ExpectTopo<kxCsOp0, kxCsOp1>(&kxTopo::CsOp);
  ExpectTopo<kxSsOp0, kxSsOp1>(&kxTopo::SsOp);
  ExpectTopo<kxGrpOp0, kxGrpOp0>(&kxTopo::GrpOp);
  ExpectTopo<kxMdlOp0, kxMdlOp0>(&kxTopo::MdlOp);
  ExpectTopo<kxHstOp0, kxHstOp0>(&kxTopo::HstOp);
  ExpectTopo<kxAdvOp, kxAdvOp>(&kxTopo::AdvOp);
  ExpectTopo<kxRndOp, kxRndOp>(&kxTopo::RndOp);
}

class FactoryTest : public WorldTest {};

TEST_F(FactoryTest, RegisterTheAttributesOfTheGeometry) {
  const std::pair<const char*, kxAtClass> registered[] = {{"_@InfElm", kxAtInts},
                                                          {"_*_SystemIDs", kxAtInts},
                                                          {"_!RvlDat", kxAtVectors},
                                                          {"_!CrcDat", kxAtVectors}};
  for (const auto& [name, type] : registered) {
    ASSERT_NE(kx_World->FindAttr(name), nullptr) << name;
    EXPECT_EQ(kx_World->FindAttr(name)->AtClass(), type) << name;
  }
  // The total is checked too, so one more registered attribute fails here even if the four above
  // are right.
  EXPECT_EQ(kx_World->AttrSize(kxAtPlain) + kx_World->AttrSize(kxAtLogged), 4);
  EXPECT_EQ(Raised([] { kxGeom1().RegAttr(nullptr); }), "Assert");
  EXPECT_EQ(Raised([] { kxTopo1().RegAttr(nullptr); }), "Assert");
}

TEST(Factories, ASetUpWithoutMemoryIsRefused) {
  FailingHeap& heap = FailingHeap::Shared();
  // Set before the first world is made and taken away after the last is gone, so that blocks
  // return to the heap they came from.
  kxMemory::SetHeap(&heap);
  const int before = heap.Blocks();
  std::ostream* const trace = NIMPGXOutput::Redirect(nullptr);
  int refused = 0;
  // Round n, counted from 0, lets allocation n + 1 fail. The loop ends with the first round that
  // gets through without reaching its failure.
  for (bool done = false; !done; ++refused) {
    ASSERT_EQ(kxWorld::NewWld(nullptr), kxStatOk);
    // Armed only after NewWld, which has to succeed in every round.
    heap.FailAt(refused + 1);
    const kxStat stat = kx_World->InitWld(new kxGeom1, new kxTopo1);
    done = heap.FailAt(0);
    EXPECT_EQ(stat, done ? kxStatOk : kxStatInvalid);
    // A world whose set-up was refused is still terminated and deleted in the usual order, and
    // must give back its blocks.
    EXPECT_EQ(kx_World->TermWld(), kxStatOk);
    EXPECT_EQ(kxWorld::DelWld(), kxStatOk);
    ASSERT_EQ(heap.Blocks(), before) << refused;
  }
  // The successful last round is counted as well, so this asks for at least five refusals.
  EXPECT_GT(refused, 5);
  NIMPGXOutput::Redirect(trace);
  kxMemory::SetHeap(nullptr);
}

// Operators that only tell what they were asked for.
struct SetOps : kxSsOp1 {
  // The result shows which arguments arrived: a reversed curve for the flag, otherwise a line that
  // carries tol.
  kxCurve ApxCv(const kxCurve& curve, double tol, kxBool flag) override {
    return flag ? curve.RevDir() : kxCurve().Line(curve.StrPnt(), curve.EndPnt(), tol);
  }
};
struct Deleter : kxEuler1 {
  // Only notes the shell and leaves it alive, which lets the test below use the same shell twice.
  void DelShl(kxShell* shell) override { deleted = shell; }
  // Static because the factory makes the operator and the test has no pointer to this object.
  static inline kxShell* deleted;
};
struct Topo : kxTopo1 {
  // Only level 1 is replaced; other levels come from the base factory.
  kxSsOp* SsOp(int level) const override { return level == 1 ? new SetOps : kxTopo1::SsOp(level); }
  kxEuler* Euler(int level) const override { return level == 1 ? new Deleter : kxTopo1::Euler(level); }
};

class SetOpTest : public WorldTest {
 protected:
  SetOpTest() : WorldTest(new kxGeom1, new Topo) {}
};

TEST_F(SetOpTest, ForwardToTheOperatorsThatDoTheWork) {
  kxModel* const model = NewModel(kxMdlPlain);
  kxBasic* const basic = kx_World->Basic();
  kxShell* const shell = basic->Mvfs(model)->HfVx()->VxShl();
  kxSfSet* const faces = basic->Mss(model);
  basic->Tss(shell, faces);
  kx_World->SsOp()->Delete(faces);
  // The exchange clears the note, so the check for the wire can't pass on the shell left from this
  // one.
  EXPECT_EQ(std::exchange(Deleter::deleted, nullptr), shell);
  basic->Dss(faces);
  kxCvSeq* const wire = basic->Mcs(model);
  basic->Tcs(shell, wire);
  kx_World->CsOp()->Delete(wire);
  EXPECT_EQ(std::exchange(Deleter::deleted, nullptr), shell);
  EXPECT_EQ(Raised([] { kx_World->SsOp()->Delete(nullptr); }), "Assert");
  EXPECT_EQ(Raised([] { kx_World->CsOp()->Delete(nullptr); }), "Assert");

  const kxCurve line = kxCurve().Line(kxVector(), kxVector(1, 0, 0), 0.5);
  // The line was made with tolerance 0.5, so 0.25 can only come from the replaced operator,
  // although CsOp was called.
  EXPECT_EQ(kx_World->CsOp(1)->ApxCv(line, 0.25, kxFalse).CvTol(), 0.25);
  EXPECT_TRUE(kx_World->CsOp(1)->ApxCv(line, 0.25, kxTrue).TstDir());
  EXPECT_EQ(Raised([&] { kx_World->CsOp(0)->ApxCv(line, 0.25, kxFalse); }), "NoModule");
  EXPECT_EQ(Raised([&] { kx_World->SsOp(0)->ApxCv(line, 0.25, kxFalse); }), "NoModule");
  EXPECT_EQ(Raised([&] { kx_World->SsOp(0)->ApxSf(nullptr, 0.25, kxFalse, kxFalse, kxFalse); }), "NoModule");
}

}  // namespace
