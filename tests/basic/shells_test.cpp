// Shells and groups as wholes: copied, merged, erased, and all of it undone.
#include <gtest/gtest.h>

#include "basic/scene.h"
#include "support/failing_heap.h"
#include "support/raised.h"
#include "support/random_edit.h"
#include "support/world.h"

namespace {

using History = kxTestAccess::Basic;

class ShellsTest : public WorldTest {
 protected:
  // The tests set attributes of this name, so it is registered before their bodies run.
  ShellsTest() { kx_World->RegAttr(new kxAtInt("_$Numbers")); }

  static Scene NewScene() {
    const Scene s(NewModel(kxMdlHistory));
    // A scene is handed out with its first step open, and the helpers below rely on that: they
    // close a step before they open or undo one.
    History::Open(s.model->LcHst());
    return s;
  }
  static void Close(const Scene& s) { History::Close(s.model->LcHst()); }
  // What follows the call becomes a step of its own, so that one Undo takes back just that and not
  // the building of the model.
  static void NewStep(const Scene& s) {
    Close(s);
    History::Open(s.model->LcHst());
  }

  // Closes the step that led here from before, and runs it back and forth.
  static void ExpectUndone(const Scene& s, const std::string& before) {
    const std::string after = s.Elements();
    kxHistory* const history = s.model->LcHst();
    Close(s);
    // The second round runs on what Redo rebuilt, so it shows that redone records can be undone
    // again.
    for (int i = 0; i < 2; ++i) {
      History::Undo(history);
      EXPECT_EQ(s.Elements(), before);
      History::Redo(history);
      EXPECT_EQ(s.Elements(), after);
    }
    // The step ends redone and a new one is open, so the caller can go on editing. That empty step
    // counts as one more Undo once it is closed.
    History::Open(history);
  }
};

TEST_F(ShellsTest, CopiesAreNumberedInRingOrder) {
  const Scene s = NewScene();
  s.Leaf(), s->Mef(s.H(3), s.H(3)), Complete(s.S(1)), s->MrkFc(s.F(2), kxFalse);  // faces 2, 3, 1
  int ids[32] = {};
  // The array is indexed by element type, counted from kxElPtData. With the face counter at 20,
  // the copies of faces 2, 3 and 1 become 21, 22 and 23.
  ids[kxElFace - kxElPtData] = 20;
  s->SetMax(ids, s.model);
  const unsigned sharing = s.Pt(1)->PtData()->RefCnt();

  kxShell* const copy = s->CpyShl(s.S(1));
  EXPECT_EQ(copy->TopFc()->ElID(), 21);
  EXPECT_EQ(copy->EndFc()->ElID(), 23);
  // Face 23 is the copy of face 1, the last in the ring. Copied points are new handles on the same
  // data, hence the one additional reference.
  EXPECT_EQ(s.F(23)->OutLp()->LpHf()->HfVx()->VxPt()->PtData(),
            s.F(1)->OutLp()->LpHf()->HfVx()->VxPt()->PtData());
  EXPECT_EQ(s.Pt(1)->PtData()->RefCnt(), sharing + 1);
  EXPECT_EQ(s.model->TopShl(), copy);

  s->UniShl(s.S(1), copy);
  EXPECT_EQ(s.Pt(1)->PtData()->RefCnt(), sharing);
  // The counters step back, but not all the way: faces from 23 to 21 and vertices from 4 to 3.
  EXPECT_EQ(s.model->MaxFcID(), 21);  // the lowest ID of the copy is not given again
  EXPECT_EQ(s.model->MaxVxID(), 3);
}

// What happened to a copy is not lost when it goes.
TEST_F(ShellsTest, UniShlUndoesToTheCopyAsItWas) {
  // The first entry changes nothing and the last two change the original instead of the copy. In
  // those the shells differ when they are united, so undo can't simply copy the original again.
  void (*const changes[])(const Scene&, kxShell*) = {
      [](const Scene&, kxShell*) {},
      [](const Scene& s, kxShell* copy) { s->SetAt(copy->TopFc(), s.Value("_$Numbers", {1})); },
      [](const Scene& s, kxShell* copy) { s->SetAt(copy, s.Value("_$Numbers", {1})); },
      [](const Scene& s, kxShell* copy) { s->Mev(copy->TopFc()->OutLp()->LpHf()); },
      [](const Scene& s, kxShell* copy) { s->XchgHf(copy->TopEd()); },
      [](const Scene& s, kxShell* copy) { s->MrkVx(copy->EndVx(), kxTrue); },
      [](const Scene& s, kxShell* copy) { s->MrkHfLp(copy->TopFc()->OutLp()->LpHf()->NextHf()); },
      [](const Scene& s, kxShell* copy) { s->NegShl(copy); },
      // Another handle of the copy's data is newer.
      [](const Scene& s, kxShell* copy) {
        // The order matters: MakeNoPt makes the empty point that MaxPtID then names, and Cpt gives
        // it the data of the copy's point.
        s.MakeNoPt(), s->Cpt(copy->TopVx()->VxPt(), s.Pt(s.model->MaxPtID()));
      },
      [](const Scene& s, kxShell* copy) { s->RelShl(s.G(1), s->CpyShl(copy)), s->MrkShl(copy); },
      [](const Scene& s, kxShell*) { s->SetAt(s.F(1), s.Value("_$Numbers", {1})); },
      [](const Scene& s, kxShell*) { s->XchgHf(s.E(1)); },
  };
  for (const auto& change : changes) {
    SCOPED_TRACE(&change - changes);
    const Scene s = NewScene();
    s.Leaf();
    s.Bend(s.E(1));
    // The group is there for the change that releases a second copy from it.
    s->AddShl(s->GenGrp(s.model), s.S(1), nullptr);
    const std::string single = s.Elements();
    NewStep(s);
    kxShell* const copy = s->CpyShl(s.S(1));
    change(s, copy);
    const std::string changed = s.Elements();
    NewStep(s);
    s->UniShl(s.S(1), copy);
    ExpectUndone(s, changed);
    Close(s);
    // Three calls take back the empty step that ExpectUndone opened, the uniting, and the copy
    // with its change. The building of the model remains.
    for (int i = 0; i < 3; ++i) History::Undo(s.model->LcHst());
    EXPECT_EQ(s.Elements(), single);
  }
}

// Undo of a merge separates what was merged, even where SepShl itself would see other parts.
TEST_F(ShellsTest, AnyTwoShellsMerge) {
  // The shapes are a lone vertex, two lone vertices in one shell, an edge, and an edge with a lone
  // vertex. Those of two parts are what makes a split by connection ambiguous.
  void (*const shapes[])(const Scene&) = {
      [](const Scene& s) { s.Dot(); },
      [](const Scene& s) {
        // Of the two newest shells the older one stays and takes in the newer: after two dots in
        // an empty model, shell 1 absorbs shell 2.
        s.Dot(), s.Dot(), s->MrgShl(s.S(s.model->MaxShlID() - 1), s.model->TopShl()->TopFc());
      },
      [](const Scene& s) { s.Dot(), s->Mev(s.model->TopShl()->TopVx()->VxHf()); },
      [](const Scene& s) {
        s.Dot(), s->Mev(s.model->TopShl()->TopVx()->VxHf()), s.Dot(),
            s->MrgShl(s.S(s.model->MaxShlID() - 1), s.model->TopShl()->TopFc());
      },
  };
  for (const auto& first : shapes) {
    for (const auto& second : shapes) {
      SCOPED_TRACE(testing::Message() << &first - shapes << " and " << &second - shapes);
      const Scene s = NewScene();
      first(s);
      // Has to be read before the second shape is built, since a new shell becomes the top one.
      kxShell* const kept = s.model->TopShl();
      second(s);
      Complete(kept), Complete(s.model->TopShl());
      const std::string before = s.Elements();
      NewStep(s);
      s->MrgShl(kept, s.model->TopShl()->TopFc());
      ExpectUndone(s, before);
    }
  }
}

// Random models with holes, wires, attributes and shared geometry are taken down completely, shell by shell
// and group by group, and come back.
TEST_F(ShellsTest, ErasesWhateverTheModelHolds) {
  RandomEdit edit(3);
  // Stops at the first round that fails, so that its trace is not buried under later ones.
  for (int round = 0; round < 60 && !HasFailure(); ++round) {
    SCOPED_TRACE(round);
    const Scene s = NewScene();
    for (int i = 0; i < 120; ++i) edit();
    const std::string before = s.Elements();
    NewStep(s);
    while (s.model->TopShl() || s.model->TopGrp()) {
      kxShell* const shell = edit.Below(2) ? s.model->TopShl() : s.model->EndShl();
      kxGroup* const group = edit.Below(2) ? s.model->TopGrp() : s.model->EndGrp();
      // With both kinds left, a shell is taken unless the draw gives 0. The group can't be null in
      // the other branch: either this test found one, or there is no shell and the loop condition
      // promises a group.
      if (shell && (!group || edit.Below(3))) {
        kxShell* const top = s.model->TopShl();
        // Read before the erasure, because the shell is gone afterwards. If the top shell goes,
        // its successor moves up; otherwise the top stays.
        kxShell* const next = shell == top ? shell->NextShl() : top;
        s->EraseShl(shell);
        EXPECT_EQ(s.model->TopShl(), next);
      } else {
        s->EraseGrp(group);
      }
      // Checked after each erasure, so that a broken state in between can't be hidden by later
      // ones.
      ASSERT_NE(s.model->IsValid(), kxStatInvalid);
    }
    ExpectUndone(s, before);
  }
}

// An erasure that breaks off leaves what can be undone.
TEST_F(ShellsTest, ErasureWithoutMemoryIsUndone) {
  const Scene s = NewScene();
  s.Hole(), Complete(s.S(1));
  s.Bend(s.E(1));
  s->SetAt(s.F(1), s.Value("_$Numbers", {1}));
  kxGroup* const group = s->GenGrp(s.model);
  s->AddShl(group, s.S(1), nullptr), s->TrsGrp(group, kxMatrix().Move({1, 2, 3}));
  s->CpyShl(s.S(1));
  const std::string before = s.Elements();
  NewStep(s);
  kxHistory* const history = s.model->LcHst();
  // The erasure is tried again with a later allocation refused, and the second function cleans up
  // after a failure: it undoes the broken step, compares, and opens a step for the next try. Shell
  // and group are looked up by ID in each try, so no pointer from before an undo is used.
  const int refused = FailEachAllocation([&] { s->EraseShl(s.S(1)), s->EraseGrp(s.G(1)); },
                                         [&] {
                                           Close(s);
                                           History::Undo(history);
                                           EXPECT_EQ(s.Elements(), before);
                                           History::Open(history);
                                         },
                                         true);
  // Without a lower bound the test would pass even if hardly any allocation had been refused.
  EXPECT_GT(refused, 20);
  ExpectUndone(s, before);
}

// However the transforms of a group round, undo gives back what was there, and the group can go.
TEST_F(ShellsTest, TransformsOfGroupsUndoExactly) {
  RandomEdit random(5);
  // Yields a whole number from -1000000 to 999999 plus a fraction 1/n. Draws of 1500000 and 2 give
  // 500000 + 1/3, which has no exact binary form, so products of such matrices round.
  const auto number = [&] { return random.Below(2000000) - 1e6 + 1.0 / (1 + random.Below(1000)); };
  const Scene s = NewScene();
  s->GenGrp(s.model);
  for (int round = 0; round < 300; ++round) {
    std::vector<kxMatrix> all;
    for (int i = 0; i < 5; ++i)
      all.push_back(kxMatrix().Rotate(kxVector(0.6, 0, 0.8), number()).Move({number(), number(), number()}));
    const std::string before = s.Elements();
    NewStep(s);
    for (const kxMatrix& m : all) s->TrsGrp(s.G(1), m);
    ExpectUndone(s, before);
    // The inverses run from the last matrix to the first, in the step that ExpectUndone opened.
    // The remainder stays in the group, so later rounds start from a matrix that is slightly off,
    // and EraseGrp must still accept the sum of it.
    for (int i = 5; i-- > 0;) s->TrsGrp(s.G(1), all[i].Invert(kxCurEps().Eps0()));  // leaves a little
  }
  s->EraseGrp(s.G(1));
  EXPECT_EQ(s.model->TopGrp(), nullptr);
}

TEST_F(ShellsTest, UnitTransformsOfGroupsAreNoChange) {
  const Scene s = NewScene();
  s->GenGrp(s.model);
  s->TrsGrp(s.G(1), kxMatrix());
  // Half of the tolerance counts as no move. The one record below is that of GenGrp.
  s->TrsGrp(s.G(1), kxMatrix().Move({kxCurEps().Eps0() / 2, 0, 0}));
  EXPECT_EQ(s.G(1)->MatCP(), nullptr);
  EXPECT_EQ(s.Records(), 1);
  // A transform far from the origin may have an inverse that rounds to none.
  s->TrsGrp(s.G(1), kxMatrix().Scale(2).Move({1, 0, 0}));
  EXPECT_EQ(s.Records(), 2);
  // The group keeps both directions. Here x goes to 2x + 1 and back by x/2 - 0.5, numbers that are
  // exact in binary, so the product can be compared without tolerance.
  EXPECT_TRUE((*s.G(1)->MatCP() * *s.G(1)->MatPC()).IsUnit(0));
}

// The check of the model finds cycles, the operation does not.
TEST_F(ShellsTest, GroupsMayFormCyclesForAWhile) {
  const Scene s = NewScene();
  s->GenGrp(s.model), s->GenGrp(s.model);
  // Each group becomes a member of the other, and neither call is refused. Releasing one of the
  // two memberships is enough to make the model valid again.
  s->AddGrp(s.G(1), s.G(2), nullptr), s->AddGrp(s.G(2), s.G(1), nullptr);
  EXPECT_EQ(s.model->GrpValid(), kxStatInvalid);
  s->RelGrp(s.G(2), s.G(1));
  EXPECT_EQ(s.model->GrpValid(), kxStatOk);
}

}  // namespace
