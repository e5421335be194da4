// Steps as a host takes them: what their short check sees, and what must not keep a model from being closed,
// undone and deleted.
#include <climits>
#include <cmath>
#include <cstring>
#include <functional>

#include "basic/scene.h"
#include "euler/kxEuler.h"
#include "foundation/kxLog.h"
#include "history/kxHstOp.h"
#include "support/failing_heap.h"
#include "support/raised.h"
#include "support/random_edit.h"
#include "support/scratch_folder.h"
#include "support/world.h"

namespace {

// Each test opens a step on a model with LcOpen, edits the model through its Scene, ends the step
// with LcClose, LcCancel or a check, and compares text dumps or error names with what is expected.
// Raised gives the name of the error that a call raises and an empty string when there is none.
// The fixture's tests share the state of kx_World, so a model left incomplete makes later steps
// raise, in other models too, until it is undone, cancelled or deleted. Some tests break links
// through kxTestAccess to see where a check looks, and have to put them back. The last test stands
// outside the fixture because it ends the world itself.
class StepTest : public WorldTest {
 protected:
  static kxHstOp* Op() { return kx_World->HstOp(); }

  // A new current model with a complete shell, made in one step.
  static Scene NewLeaf(kxMdlType type = kxMdlHistory) {
    const Scene s(NewModel(type));
    Op()->LcOpen(s.model, kxFalse, 0);
    s.Leaf();
    // The shell needs a set of all types before the step closes. Without one, LcClose raises
    // Assert, as the tests that take the set away show.
    s->Ttyss(s->Mss(s.model), kxSsAll);
    s->Tss(s.S(1), s.Ss(1));
    Op()->LcClose(s.model, nullptr);
    return s;
  }

  // The edit is one step, which undo and redo take exactly.
  template <class Edit>
  static void ExpectStep(const Scene& s, Edit edit) {
    // Both dumps are taken outside the step, so what closing itself strips or lowers is already
    // settled in the text that redo has to reproduce.
    const std::string before = Dump(s.model);
    Op()->LcOpen(s.model, kxFalse, 0);
    edit();
    Op()->LcClose(s.model, nullptr);
    const std::string after = Dump(s.model);
    Op()->LcUndo(s.model);
    EXPECT_EQ(Dump(s.model), before);
    Op()->LcRedo(s.model);
    EXPECT_EQ(Dump(s.model), after);
  }

  // Nothing is edited between open and close, so an error here comes from something left over from
  // before, in this model or in another one. An empty string means that the check passed.
  static std::string EmptyStep(kxModel* model) {
    Op()->LcOpen(model, kxFalse, 0);
    return Raised([&] { Op()->LcClose(model, nullptr); });
  }
};

TEST_F(StepTest, AnIncompleteShellRaisesInEveryModelUntilItIsMended) {
  // Each entry leaves a shell incomplete in its own way: a point, a curve or the set is gone, the
  // set has another type, an edge or a shell is new and unfinished, or a curve doesn't fit.
  void (*const damages[])(const Scene&) = {
      [](const Scene& s) { s->Dpt3(s.V(1)->VxPt()); },
      [](const Scene& s) { s->Dcv3(s.E(1)->EdCv()); },
      [](const Scene& s) { s->Dss(s.Ss(1)); },
      [](const Scene& s) { s->Dtyss(s.Ss(1)), s->Ttyss(s.Ss(1), kxSsType{5}); },
      [](const Scene& s) { s->Mev(s.H(3)); },
      [](const Scene& s) { s->CpyShl(s.S(1)); },
      [](const Scene& s) { s.Bend(s.E(1)); },  // its ends miss the vertices
  };
  // This model is left undamaged, so whatever raises in it is due to the model under test.
  kxModel* const other = NewModel(kxMdlHistory);
  for (const auto& damage : damages) {
    SCOPED_TRACE(&damage - damages);
    const Scene s = NewLeaf();
    Op()->LcOpen(s.model, kxFalse, 0);
    damage(s);
    // The close raises, but the step has ended and is in the history. That is why LcUndo, and not
    // LcCancel, takes the damage back below.
    EXPECT_EQ(Raised([&] { Op()->LcClose(s.model, nullptr); }), "Assert");
    EXPECT_EQ(EmptyStep(other), "Assert");
    EXPECT_EQ(Raised([&] { Op()->LcUndo(other); }), "Assert");
    Op()->LcUndo(s.model);
    EXPECT_EQ(EmptyStep(other), "");
    // Redo brings the damage back and reports it again. The model is deleted in that state, which
    // must work and must leave nothing behind that holds up the other model.
    EXPECT_EQ(Raised([&] { Op()->LcRedo(s.model); }), "Assert");
    s->DelMdl(s.model);
    EXPECT_EQ(EmptyStep(other), "");
  }
}

// In a shell that was valid, however many of its members have changed before the one that is left incomplete.
TEST_F(StepTest, TheShortCheckMissesNoneOfManyChanges) {
  const Scene s = NewLeaf();
  const auto close = [&] { return Raised([&] { Op()->LcClose(s.model, nullptr); }); };
  Op()->LcOpen(s.model, kxFalse, 0);
  // The new vertices and edges have no geometry yet. Complete has to follow before the close, or
  // the step would raise for them and the shell wouldn't be valid when the second step starts.
  for (int i = 0; i < 400; ++i) s->Mev(s.H(1)->HfLp()->LpHf());
  Complete(s.S(1));
  EXPECT_EQ(close(), "");
  Op()->LcOpen(s.model, kxFalse, 0);
  // The fault is put at the very end of the vertex list, where a check that gives up after a
  // number of changes would miss it.
  const kxVertex* const last = s.S(1)->EndVx();
  for (kxVertex* v = s.S(1)->TopVx(); v; v = v->NextVx()) {
    kxPoint* const point = v->VxPt();
    s->Dpt3(point);
    // The other vertices get the same handle back, so they have changed but are complete. Only the
    // last one stays without a point.
    if (v != last) s->Tpt3(v, point);
  }
  EXPECT_EQ(close(), "Assert");
}

// So a small edit of a large model costs a small edit. Links that are broken behind the operations' back show
// where the check looks.
TEST_F(StepTest, TheShortCheckLooksAtWhatHasChangedAndNotAtTheRest) {
  const Scene s = NewLeaf();
  ExpectStep(s, [&] { s->AddShl(s->GenGrp(s.model), s.S(1), nullptr); });
  // The set is left out here on purpose. A body that is merged into shell 1 comes under that
  // shell's set, while one that stays a shell of its own gets its set from withSet.
  const auto newBody = [&] {
    s.Dot();
    Complete(s.model->TopShl());
    s->AddShl(s.G(1), s.model->TopShl(), nullptr);
    return s.model->TopShl()->TopFc();
  };
  // Without a set of its own, a new shell would raise Assert at the close and hide both the
  // Destroyed and the clean result that the rows expect.
  const auto withSet = [&](kxFace* face) {
    kxSfSet* const set = s->Mss(s.model);
    s->Ttyss(set, kxSsAll);
    s->Tss(face->FcShl(), set);
    return face;
  };
  const struct {
    const char* what;
    std::function<kxFace*()> edit;  // returns a face that has changed
  } rows[] = {
      {"a body is joined to another",
       [&] {
         // The face is fetched before the merge, while its shell is still the top one of the
         // model. Afterwards it belongs to shell 1 and shows whether the joined part is looked at.
         kxFace* const face = newBody();
         s->MrgShl(s.S(1), face);
         return face;
       }},
      {"and split off", [&] { return withSet(s->SepShl(s.S(1)->TopFc())->TopFc()); }},
      {"a body comes into a group", [&] { return withSet(newBody()); }},
      {"a thousand edges are made",
       [&] {
         for (int i = 0; i < 1000; ++i) s->MrkHfLp(s.H(1)), s->MrkHfVx(s.H(1)), s->Mev(s.H(1));
         Complete(s.S(1));
         return s.F(1);
       }},
  };
  // Takes one link away, closes the step, and mends the link only after a new step is open. A step
  // must be open on entry, and one is open again on return, so calls can follow each other.
  const auto errorWithout = [&](auto& link) {
    auto* const kept = std::exchange(link, nullptr);
    const std::string error = Raised([&] { Op()->LcClose(s.model, nullptr); });
    Op()->LcOpen(s.model, kxFalse, 0);
    link = kept;
    return error;
  };
  Op()->LcOpen(s.model, kxFalse, 0);
  for (const auto& [what, edit] : rows) {
    SCOPED_TRACE(what);
    kxFace* const face = edit();
    kxLoop* const loop = face->OutLp();
    // The first of these closes ends the step with the edit, and the next ones end empty steps.
    // They must still find their broken link, so a check that failed has to keep the changed
    // elements for the next close.
    EXPECT_EQ(errorWithout(kxTestAccess::Half(loop->LpHf()->HfVx())), "Destroyed");
    EXPECT_EQ(errorWithout(kxTestAccess::Half(loop)), "Destroyed");
    EXPECT_EQ(errorWithout(kxTestAccess::Outer(face)), "Destroyed");

    // Two links are broken at once here, the shell's to its group and vertex 2's to its half, and
    // the close must notice neither, even in the rows that edit shell 1 itself.
    kxGroup* const group = std::exchange(kxTestAccess::Group(s.S(1)), nullptr);
    EXPECT_EQ(errorWithout(kxTestAccess::Half(s.V(2))), "");
    kxTestAccess::Group(s.S(1)) = group;
    // The full check proves that the links are all mended, so the next row starts from a valid
    // world.
    EXPECT_EQ(kx_World->IsValid(), kxStatOk);
  }
}

// A part with many parents gets another one, and an assembly of many parts another part.
TEST_F(StepTest, TheShortCheckPassesOverTheOtherLinksOfAGroup) {
  // Group 1 is the shared end of every link: as a part it is put under groups 2 to 5, as an
  // assembly it takes them in.
  for (const bool isPart : {true, false}) {
    SCOPED_TRACE(isPart);
    const Scene s = NewLeaf();
    Op()->LcOpen(s.model, kxFalse, 0);
    for (int i = 0; i < 5; ++i) s->GenGrp(s.model);
    const auto link = [&](int id) {
      isPart ? s->AddGrp(s.G(id), s.G(1), nullptr) : s->AddGrp(s.G(1), s.G(id), nullptr);
    };
    link(2), link(3);
    EXPECT_EQ(s.model->IsStillValid(), kxStatOk);

    kxMatrix lone;
    // The pointer is altered by hand after links 2 and 3 have passed, so the check after links 4
    // and 5 must pass without stumbling over it. It points to a local matrix and has to be cleared
    // before that goes out of scope.
    kxTestAccess::MatCP(s.G(1)) = &lone;
    link(4), link(5);
    EXPECT_EQ(s.model->IsStillValid(), kxStatOk);
    kxTestAccess::MatCP(s.G(1)) = nullptr;

    // With isPart set, group 5 is already a parent of group 1, and now group 1 becomes a parent of
    // group 5. Otherwise the two change places.
    isPart ? s->AddGrp(s.G(1), s.G(5), nullptr) : s->AddGrp(s.G(5), s.G(1), nullptr);  // a cycle
    EXPECT_EQ(Raised([&] { s.model->IsStillValid(); }), "Destroyed");
    // The step is still open and the groups still form a cycle, which would make the next round's
    // steps raise.
    s->DelMdl(s.model);
  }
}

TEST_F(StepTest, TheShortCheckPassesOverOtherModels) {
  const Scene one = NewLeaf(), other = NewLeaf();
  // The ID is overwritten without an operation, so nothing marks this model as changed and a step
  // in the other one has no reason to look at it. It is put back before the full check.
  kxTestAccess::SetID(one.model, 0);
  EXPECT_EQ(EmptyStep(other.model), "");
  kxTestAccess::SetID(one.model, 1);
  EXPECT_EQ(kx_World->IsValid(), kxStatOk);
}

// One operation on a valid model, or many.
TEST_F(StepTest, TheShortCheckFindsWhatTheFullOneDoes) {
  kxModel* const model = NewModel(kxMdlPlain);
  // The fixed seed makes a failing round repeatable.
  RandomEdit edit(1);
  for (int i = 0; i < 400 && !HasFailure(); ++i) {
    // The short check relies on a valid start, so the model is made whole before each round. The
    // assertion after it makes sure that what is found later comes from the new edits.
    MakeWhole(model);
    ASSERT_EQ(kx_World->IsStillValid(), kxStatOk);
    // Rounds 0, 20, 40 and so on make 100 edits and the others one: 20 long rounds and 380 short
    // ones, 2380 edits if none fails.
    for (int left = i % 20 ? 1 : 100; left > 0; --left) edit();
    ExpectShortCheckIsFull();
  }
}

TEST_F(StepTest, TheLogNamesWhatKeepsAShellIncomplete) {
  const struct {
    void (*damage)(const Scene&);
    std::string missing;
  } rows[] = {
      {[](const Scene& s) { s->Dpt3(s.V(2)->VxPt()); }, ": vertex 2 has no point that fits"},
      {[](const Scene& s) { s.Bend(s.E(1)); }, ": edge 1 has no curve that fits"},
      {[](const Scene& s) { s->Dss(s.Ss(1)); }, ": it has no set"},
  };
  const ScratchFolder folder;
  for (const auto& [damage, missing] : rows) {
    const Scene s = NewLeaf();
    Op()->LcOpen(s.model, kxFalse, 0);
    damage(s);
    // The path is set just before the close and changed right after it, so the log holds the
    // message of this close alone. The rows share a file name, and the comparison is exact, so no
    // text may be left over from the row before.
    kxLogSetPath((folder / "why.log").c_str());
    EXPECT_EQ(Raised([&] { Op()->LcClose(s.model, nullptr); }), "Assert");
    kxLogSetPath("");
    EXPECT_EQ(BytesOf(folder / "why.log"),
              "Shell 1 of model " + std::to_string(s.model->ElID()) + " is incomplete" + missing + ".\n");
    // An incomplete model would make the close in the next row's NewLeaf raise.
    s->DelMdl(s.model);
  }
}

// Once closed, it couldn't be taken back. A fault of another model doesn't hold it up.
TEST_F(StepTest, AStepWithoutALastingHistoryStaysOpenWhileItsModelIsIncomplete) {
  const Scene s = NewLeaf(kxMdlPlain), other = NewLeaf();
  const std::string before = Dump(s.model);
  Op()->LcOpen(s.model, kxTrue, 0);
  s->Dpt3(s.V(1)->VxPt());
  EXPECT_EQ(Raised([&] { Op()->LcClose(s.model, nullptr); }), "Assert");
  // This works only because the failed close has left the step open. Had it ended, a plain model
  // would have no history to restore the point from.
  Op()->LcCancel(s.model);
  EXPECT_EQ(Dump(s.model), before);

  Op()->LcOpen(other.model, kxTrue, 0);
  other->Dpt3(other.V(1)->VxPt());
  Op()->LcOpen(s.model, kxTrue, 0);
  s->GenGrp(s.model);
  // The error is about the other model, whose step is still open with a point missing. This step
  // has ended all the same: its group stays and the model has no open history.
  EXPECT_EQ(Raised([&] { Op()->LcClose(s.model, nullptr); }), "Assert");
  EXPECT_TRUE(s.model->TopGrp() && !s.model->LcHst());
  Op()->LcCancel(other.model);
  EXPECT_EQ(EmptyStep(s.model), "");
}

TEST_F(StepTest, GroupsAndTolerancesAreCheckedWhenTheyChange) {
  const Scene s = NewLeaf();
  ExpectStep(s, [&] { s->GenGrp(s.model), s->GenGrp(s.model), s->AddGrp(s.G(1), s.G(2), nullptr); });
  Op()->LcOpen(s.model, kxFalse, 0);
  // Group 2 is already a part of group 1, so this link closes a cycle.
  s->AddGrp(s.G(2), s.G(1), nullptr);
  EXPECT_EQ(Raised([&] { Op()->LcClose(s.model, nullptr); }), "Destroyed");
  EXPECT_EQ(EmptyStep(s.model), "Destroyed");
  // The first undo takes back only the empty step, so the cycle is still there and raises again.
  // The second one takes back the step that made it.
  EXPECT_EQ(Raised([&] { Op()->LcUndo(s.model); }), "Destroyed");
  Op()->LcUndo(s.model);

  // No element has changed since the undo. A raised Eps1 alone must make the next close look at
  // the points again.
  const kxEpsGuard coarse(kxEpsKind::Eps1, 1e-3);  // above the tolerance of the points
  EXPECT_EQ(EmptyStep(s.model), "Destroyed");
}

// Numbering makes the short check of its model, too.
TEST_F(StepTest, WhatPassedUnderAPushedToleranceIsCheckedAgain) {
  const Scene s = NewLeaf();
  kx_World->Euler()->ChgTol(s.model, 0.01);
  ASSERT_EQ(EmptyStep(s.model), "");
  {
    const kxEpsGuard coarse(kxEpsKind::Eps1, 1e-3);
    // The end is moved by 1e-4, which is less than the pushed 1e-3, so the curve fits its vertex
    // while the guard lives and no longer does afterwards.
    const kxVector start = s.E(1)->EdCv()->StrPnt(), end = s.E(1)->EdCv()->EndPnt() + kxVector(0, 0, 1e-4);
    const kxVector points[] = {start, {1, 1, 1}, {2, 1, 1}, end};
    Op()->LcOpen(s.model, kxFalse, 0);
    kx_World->Euler()->Xcv(s.E(1), kxCurve().Bez3(points, 0.01));
    // The history is ended directly and not with LcClose, so that NumMdl is what makes the short
    // check, here under the pushed tolerance.
    kxTestAccess::Basic::Close(s.model->LcHst());
    kx_World->Euler()->NumMdl(s.model, 0, 0, 0, 0, 0, 0);
  }
  // The step is empty, yet the curve must be reported: a pass under the coarser tolerance doesn't
  // count once the guard has restored the old one.
  EXPECT_EQ(EmptyStep(s.model), "Assert");
}

TEST_F(StepTest, ClosingLowersTheCountersHoweverFar) {
  const Scene s = NewLeaf();
  const std::string before = Dump(s.model);
  // Nothing is made that would use the higher IDs, so the dump is the same only if closing brings
  // the counters all the way down again, from near or far.
  for (const int highest : {20, 1000000}) {
    Op()->LcOpen(s.model, kxFalse, 0);
    std::vector<int> counters(32, highest);
    s->SetMax(counters.data(), s.model);
    Op()->LcClose(s.model, nullptr);
    EXPECT_EQ(Dump(s.model), before);
  }
}

TEST_F(StepTest, ClosingStripsATemporaryAttributeThatCameWithItsHandle) {
  const Scene s = NewLeaf();
  kxPoint* const point = new kxPoint(new kxPtData(1, 2, 3), 0.0);
  // The attribute is set while the point belongs to no model, so no step has a record of it. The
  // close has to find it on the handle that Mpt brings in.
  point->SetAttr(s.Value("P%Before", {1}), 0);
  // An empty step goes between, so the attribute isn't taken for something set during the step
  // under test.
  ASSERT_EQ(EmptyStep(s.model), "");
  Op()->LcOpen(s.model, kxFalse, 0);
  s->Mpt(point, s.model);
  Op()->LcClose(s.model, nullptr);
  EXPECT_FALSE(point->GetAttr("P%Before"));
}

TEST_F(StepTest, TemporaryNamesLastUntilTheLastOperationEnds) {
  const Scene first = NewLeaf(), second = NewLeaf();
  const char* const name = "F^Marked";
  for (const bool cancels : {false, true}) {
    // The name is registered in each round, because the end of the last open step removes it.
    kx_World->RegAttr(new kxAtInt(name));
    for (const Scene& s : {first, second}) {
      s->ChgMdl(s.model);
      Op()->LcOpen(s.model, kxTrue, 0);
      s.F(1)->SetAttr(s.Value(name, {1}), 0);
    }
    Op()->LcClose(first.model, nullptr);
    // The second model's step is still open and its face uses the name, so closing the first step
    // mustn't take the name away.
    EXPECT_TRUE(kx_World->FindAttr(name));
    cancels ? Op()->LcCancel(second.model) : Op()->LcClose(second.model, nullptr);
    EXPECT_FALSE(kx_World->FindAttr(name) || first.F(1)->GetAttr(name) || second.F(1)->GetAttr(name));
    // The name is gone by now. Replaying the step that set the attribute must still work.
    Op()->LcUndo(first.model);
    Op()->LcRedo(first.model);
  }
}

TEST_F(StepTest, ATemporaryAttributeThatOutlivesItsNameCanBeStripped) {
  const char* const name = "F^Marked";
  const Scene s = NewLeaf();
  kx_World->RegAttr(new kxAtInt(name));
  Op()->LcOpen(s.model, kxTrue, 0);
  s.F(1)->SetAttr(s.Value(name, {1}), 0);
  // The copies are made while the attribute is on the face, so they carry it without a record in a
  // step of their own. Each is then stripped in another way: by a close, by a cancel, or by an
  // undo after an erase.
  const Scene closed(s->CpyMdl(s.model, nullptr)), cancelled(s->CpyMdl(s.model, nullptr)),
      erased(s->CpyMdl(s.model, nullptr));
  kx_World->CanAttr(name);
  Op()->LcClose(s.model, nullptr);
  Op()->LcUndo(s.model);  // its record has gone with it

  EXPECT_EQ(EmptyStep(closed.model), "");
  Op()->LcOpen(cancelled.model, kxTrue, 0);
  Op()->LcCancel(cancelled.model);
  Op()->LcOpen(erased.model, kxFalse, 0);
  // The face has left the model by the time the step closes, so undo must bring it back without
  // the attribute.
  s->EraseShl(erased.S(1));
  Op()->LcClose(erased.model, nullptr);
  Op()->LcUndo(erased.model);
  for (const Scene& each : {s, closed, cancelled, erased}) EXPECT_FALSE(each.F(1)->GetAttr(name));
}

TEST_F(StepTest, CancellingNeedsNoMoreMemoryThanTheStepHasTaken) {
  static constexpr int most = 100000;  // times that an edit is made, which no limit allows
  const struct {
    const char* what;
    void (*edit)(const Scene&);
  } cases[] = {{"copies", [](const Scene& s) { s->CpyShl(s.S(1)); }},
               {"moves",
                [](const Scene& s) {
                  s->MvShl(s.S(1), {1, 0, 0});
                }},
               {"comings and goings", [](const Scene& s) { s->EraseShl(s->CpyShl(s.S(1))); }},
               {"a new edge and what takes its place", [](const Scene& s) { s.Bend(s.E(1)); }}};
  for (const auto& [what, edit] : cases) {
    // Limits that lie close together make the memory run out at different places within an edit,
    // not just between two edits.
    for (const int kilobytes : {50, 51, 52, 53, 1000}) {
      SCOPED_TRACE(what + (", " + std::to_string(kilobytes)) + " KB");
      const Scene s = NewLeaf();
      const std::string before = Dump(s.model);
      Op()->LcOpen(s.model, kxTrue, 0);
      FailingHeap::Shared().Limit(1024 * kilobytes);
      EXPECT_EQ(Raised([&] {
                  for (int i = 0; i < most; ++i) edit(s);
                }),
                "NoMemory");
      // The limit is still in force while the step is cancelled, so the way back may not ask for
      // more than the step holds. It is lifted before Dump, which needs memory for its text.
      EXPECT_EQ(Raised([&] { Op()->LcCancel(s.model); }), "");
      FailingHeap::Shared().Limit(0);
      EXPECT_EQ(Dump(s.model), before);
      s->DelMdl(s.model);
    }
  }
}

TEST_F(StepTest, CancellingStripsTemporaryAttributes) {
  const Scene s = NewLeaf();
  const std::string before = Dump(s.model);
  kx_World->RegAttr(new kxAtInt("_^Logged"));
  // The dump to compare with was taken before this line, so the cancel has to strip this attribute
  // as well as those set within the step.
  s.V(1)->SetAttr(s.Value("_^Logged", {1}), kxAtDirect);  // from before the step
  Op()->LcOpen(s.model, kxTrue, 0);
  for (const char* name : {"_%Plain_", "_^Logged"}) {
    s.F(1)->SetAttr(s.Value(name, {1}), 0);
    s.model->SetAttr(s.Value(name, {1}), 0);
  }
  Op()->LcCancel(s.model);
  EXPECT_EQ(Dump(s.model), before);
  EXPECT_EQ(s.V(1)->AllAttr().Size() + s.F(1)->AllAttr().Size() + s.model->AllAttr().Size(), 0);
}

// Its host's library is unloaded, and sometimes loaded again.
TEST_F(StepTest, AnAttributeWhoseNameIsCancelledStandsInNoWay) {
  const char *const name = "_$Cost", *const passing = "_^Passing";
  for (const bool isRegisteredAgain : {false, true}) {
    kx_World->RegAttr(new kxAtInt(name));
    const Scene s = NewLeaf();
    const std::string before = Dump(s.model);
    const auto set = [&](int value) { s.S(1)->SetAttr(s.Value(name, {value}), 0); };
    // Together the steps set, change, delete and set the attribute again, and then erase the shell
    // that still carries it. By the time of the last one its name is cancelled.
    const std::function<void()> steps[] = {[&] { set(1); },
                                           [&] { s.S(1)->ChgAttr(s.Value(name, {2}), 0, 0, 0); },
                                           [&] { s.S(1)->DelAttr(name, 0); },
                                           [&] {
                                             set(3);
                                             kx_World->RegAttr(new kxAtInt(passing));
                                             s.F(1)->SetAttr(s.Value(passing, {1}), 0);
                                             kx_World->CanAttr(name);  // its record goes with the passing one
                                           },
                                           [&] { s->EraseShl(s.S(1)); }};
    for (const auto& step : steps) {
      Op()->LcOpen(s.model, kxFalse, 0);
      step();
      Op()->LcClose(s.model, nullptr);
    }
    if (isRegisteredAgain) kx_World->RegAttr(new kxAtInt(name));
    // The second round replays records that have already been undone and redone once without the
    // name, or with a newly registered one.
    for (int round = 0; round < 2; ++round) {
      for (std::size_t i = 0; i < std::size(steps); ++i) Op()->LcUndo(s.model);
      EXPECT_EQ(Dump(s.model), before);
      for (std::size_t i = 0; i < std::size(steps); ++i) Op()->LcRedo(s.model);
      EXPECT_FALSE(s.model->TopShl());
    }
    kx_World->CanAttr(name);
  }
}

TEST_F(StepTest, TheChangeOfAPlainAttributeIsReplayedWhereItStillFits) {
  static const char* const name = "F#Numbers";
  // Here meanwhile is what the face holds when undo starts, and undone what it must hold
  // afterwards. Null stands for no attribute.
  const struct {
    const char* what;
    kxPtr<kxAtData> meanwhile, undone;
  } cases[] = {{"kept", Scene::Value(name, {1, 7}), Scene::Value(name, {1, 2})},
               {"gone", nullptr, nullptr},
               {"shorter", Scene::Value(name, {5}), Scene::Value(name, {5})},
               {"of another type", new kxAtDouble(name), new kxAtDouble(name)}};
  kx_World->RegAttr(new kxAtInt(name));
  for (const auto& [what, meanwhile, undone] : cases) {
    SCOPED_TRACE(what);
    const Scene s = NewLeaf();
    const auto has = [&](const kxAtData* value) {
      return value ? value->IsSame(s.F(1)->GetAttr(name)) : !s.F(1)->GetAttr(name);
    };
    s.F(1)->SetAttr(s.Value(name, {1, 2}), 0);
    Op()->LcOpen(s.model, kxTrue, 1);
    // This puts 7 at index 1, so {1, 2} becomes {1, 7} and undo has to put the 2 back. With {5}
    // there is no index 1, and undo and redo leave the value alone.
    s.F(1)->ChgAttr(s.Value(name, {7}), 1, 0, 0);
    Op()->LcClose(s.model, nullptr);
    // This happens outside a step, so the history has no record of it and its undo meets a value
    // it didn't leave.
    meanwhile ? s.F(1)->SetAttr(meanwhile, 0) : s.F(1)->DelAttr(name, 0);
    Op()->LcUndo(s.model);
    EXPECT_TRUE(has(undone));
    Op()->LcRedo(s.model);
    EXPECT_TRUE(has(meanwhile));
  }
}

TEST_F(StepTest, ErasesInAModelThatIsNotCurrent) {
  kx_World->RegAttr(new kxAtInt("_$Numbers"));
  const Scene s = NewLeaf();
  ExpectStep(s, [&] {
    s->SetAt(s.F(1), s.Value("_$Numbers", {1}));
    s->SetAt(s->GenGrp(s.model), s.Value("_$Numbers", {2}));
  });
  // The new model becomes the current one, so the erases, their undo and their redo all work on a
  // model that isn't, and mustn't switch to it.
  kxModel* const other = NewModel(kxMdlPlain);
  ExpectStep(s, [&] { s->EraseShl(s.S(1)), s->EraseGrp(s.G(1)); });
  EXPECT_TRUE(!s.model->TopShl() && !s.model->TopGrp() && kx_World->CurMdl() == other);
}

TEST_F(StepTest, HalvesComeBackWithTheirIDsAtAnyCounter) {
  const Scene s = NewLeaf();
  Op()->LcOpen(s.model, kxFalse, 0);
  s->XchgHf(s.E(1));  // the left half no longer has the lower ID
  Op()->LcClose(s.model, nullptr);
  const std::string before = Dump(s.model);
  Op()->LcOpen(s.model, kxTrue, 0);
  s->EraseShl(s.S(1));
  // With the counters at their highest value there are no fresh IDs left above them, so the cancel
  // must bring the elements back under their recorded ones.
  std::vector<int> counters(32, INT_MAX);
  s->SetMax(counters.data(), s.model);
  Op()->LcCancel(s.model);
  EXPECT_EQ(Dump(s.model), before);

  // Replayed into an open history, the records that are logged name them, too.
  Op()->LcOpen(s.model, kxTrue, 0);
  s->MrkHfVx(s.H(3));
  s->IMev(3, 7, INT_MAX, 9, 9);
  // The half with the higher ID is the left one, so which side a half is on has to come from the
  // record and not from the order of the IDs.
  EXPECT_TRUE(s.E(9)->LfHf() == s.H(INT_MAX) && s.E(9)->RtHf() == s.H(7));
  Op()->LcCancel(s.model);
  EXPECT_EQ(Dump(s.model), before);
}

TEST_F(StepTest, RefusesWhatCouldNotBeTakenBack) {
  // One entry of the identity is overwritten: (0, 0) stretches along x, and (3, 1) spoils the
  // translation along y. The matrix still claims to be rigid, so the claim can't be what the check
  // goes by.
  static const auto with = [](int i, int j, double value) {
    kxMatrix m;
    m.M_(i, j) = value;  // F stays set
    return m;
  };
  const struct {
    void (*call)(const Scene&);
    const char* error;
  } cases[] = {
      {[](const Scene& s) {
         s->MvShl(s.S(1), {NAN, 0, 0});
       },
       "InvBasic"},
      {[](const Scene& s) {
         s->MvShl(s.S(1), {0, INFINITY, 0});
       },
       "InvBasic"},
      {[](const Scene& s) { s->SclShl(s.S(1), {}, NAN); }, "InvBasic"},
      {[](const Scene& s) { s->SclShl(s.S(1), {}, 1e9); }, "InvVector"},
      {[](const Scene& s) { s->TrsShl(s.S(1), with(0, 0, 2)); }, "InvMatrix"},
      {[](const Scene& s) { s->TrsShl(s.S(1), with(3, 1, NAN)); }, "InvMatrix"},
      {[](const Scene& s) { s->TrsGrp(s.G(1), with(0, 0, 2)); }, "InvMatrix"},
      {[](const Scene& s) { s->TrsGrp(s.G(1), with(3, 1, NAN)); }, "InvMatrix"},
      {[](const Scene& s) {
         s->TrsGrp(s.G(1), kxMatrix().Rotate(kxVector(0, 0.6, 0.8), 1).Move({1e13, 3e12, 7e12}));
       },
       "InvMatrix"},
      {[](const Scene& s) { s->ChgAt(s.F(1), s.Value("_$Numbers", {1}), 0, 500000000); }, "InvBasic"},
      {[](const Scene& s) { s->Tpt3(s.V(1), s.Pt(3)); }, "InvBasic"},  // of another tolerance
      {[](const Scene& s) { s->Tcv3(s.E(1), s.Cv(3)); }, "InvBasic"},
  };
  kx_World->RegAttr(new kxAtInt("_$Numbers"));
  const Scene s = NewLeaf();
  Op()->LcOpen(s.model, kxTrue, 0);
  // The group already has a rotation when the cases try to transform it further.
  s->TrsGrp(s->GenGrp(s.model), kxMatrix().Rotate(kxVector(0.6, 0, 0.8), 1));
  s->SetAt(s.F(1), s.Value("_$Numbers", {1}));
  // The point and the curve have a tolerance of 0.25 and are there for the last two cases, which
  // try to attach them to elements of the leaf.
  s.Make(&kxBasic::Mpt, new kxPoint(new kxPtData(1, 2, 3), 0.25));
  s.Make(&kxBasic::Mcv, new kxCurve(kxCurve().Bez3(
                            std::vector<kxVector>{{}, {1, 1, 0}, {2, 1, 0}, {3, 0, 0}}.data(), 0.25)));
  for (const auto& refused : cases) {
    SCOPED_TRACE(&refused - cases);
    // From the last but one case on, vertex 1 and edge 1 are bare, so the refusal is due to the
    // tolerance and not to a place that is already taken.
    if (&refused == std::end(cases) - 2) s->Dpt3(s.V(1)->VxPt()), s->Dcv3(s.E(1)->EdCv());
    // The dump is taken inside the open step and again after the refusal, so a call that raises
    // must not have changed part of the model first.
    const std::string before = Dump(s.model);
    EXPECT_EQ(Raised([&] { refused.call(s); }), refused.error);
    EXPECT_EQ(Dump(s.model), before);
  }
  Op()->LcCancel(s.model);
}

TEST_F(StepTest, RecordsAreNotBelieved) {
  kx_World->RegAttr(new kxAtInt("_$Numbers"));
  const Scene s = NewLeaf();
  // Writes a record to bytes and reads it back, so that the tests meet it as it comes from
  // storage.
  const auto readBack = [](const kxPtr<kxOpData>& record) {
    int length = 0, used = 0;
    const std::unique_ptr<char[]> bytes(record->Encode(kxFalse, kxFalse, &length));
    return kxPtr<kxOpData>(record->Decode(2, kxFalse, kxFalse, bytes.get(), length, &used));
  };
  const kxPtr<kxAtData> one = s.Value("_$Numbers", {1});
  for (const int delta : {500000000, INT_MIN}) {
    EXPECT_EQ(Raised([&] { readBack(new kxOpLChgAt(1, kxElFace, "_$Numbers", 0, delta, one, one)); }),
              "InvFormat");
  }

  kxMatrix stretch;
  stretch.M_(0, 0) = 2;  // called rigid
  const double x = s.V(1)->VxPt()->PosPrm().X();
  Op()->LcOpen(s.model, kxFalse, 0);
  // The replayed record goes into the open step. Undo must get x back from 2 * x, which fails if
  // the matrix is taken at its word and inverted as a rigid one.
  readBack(new kxOpLTrsShl(1, stretch))->Redo();
  Op()->LcClose(s.model, nullptr);
  EXPECT_EQ(s.V(1)->VxPt()->PosPrm().X(), 2 * x);
  Op()->LcUndo(s.model);
  EXPECT_EQ(s.V(1)->VxPt()->PosPrm().X(), x);
}

TEST_F(StepTest, AnAttributeThatCannotFollowRefusesTheTransform) {
  const Scene s = NewLeaf();
  kxMatrix projective;
  // An entry in the last column makes the matrix projective, and the attribute that holds it can't
  // follow a move.
  projective.M_(0, 3) = 1;
  const kxPtr<kxAtData> frame = new kxAtTrsMat("F!Frames");
  frame->SetData(&projective, 1);
  s.F(1)->SetAttr(frame, 0);
  // The error is caught within the edit, so the step closes as usual, and undo and redo must still
  // agree with the dumps after a move that was refused.
  ExpectStep(s, [&] { EXPECT_EQ(Raised([&] { s->MvShl(s.S(1), {1, 0, 0}); }), "Assert"); });
}

TEST_F(StepTest, AHandleThatIsDeletedByMistakeLeavesItsModelFirst) {
  const Scene s = NewLeaf();
  Op()->LcOpen(s.model, kxFalse, 0);
  s->CpyShl(s.S(1));  // shares the data
  EXPECT_EQ(Raised([&] { delete s.V(1)->VxPt(); }), "Assert");
  EXPECT_EQ(Raised([&] { delete s.V(3)->VxPt(); }), "Assert");
  EXPECT_EQ(Raised([&] { delete s.E(1)->EdCv(); }), "Assert");
  EXPECT_EQ(Raised([&] { delete s.F(1)->FcSf(); }), "Assert");
  // The elements must have let go of their handles before the errors were raised, or these
  // pointers would lead to deleted objects.
  EXPECT_FALSE(s.V(1)->VxPt() || s.E(1)->EdCv() || s.F(1)->FcSf());
  EXPECT_EQ(kx_World->IsValid(), kxStatIncomplete);
}

TEST_F(StepTest, AHookMayDeleteTheModelThatWasCurrent) {
  struct Deleter final : kxAtChar {
    explicit Deleter(kxModel* model) : kxAtChar("G*Deleter"), model(model) {}
    kxAtClass AtClass() const override { return kxAtOutside; }
    // Runs while the other model's step is closing, so the list of models and the current model
    // change in the middle of that close.
    void PreHstClose() const override { kx_World->Basic()->DelMdl(model); }
    kxModel* model;
  };
  const Scene s = NewLeaf();
  // NewModel makes its model current, so the hook deletes exactly the one that the world points
  // to.
  kx_World->RegAttr(new Deleter(NewModel(kxMdlPlain)));
  EXPECT_EQ(EmptyStep(s.model), "");
  // The close mustn't set the current model back to a pointer it saved before the hook ran.
  EXPECT_EQ(kx_World->CurMdl(), nullptr);
}

TEST(EndOfTheWorld, BuildersRefuseAndGuardsLetGo) {
  std::ostream* const trace = NIMPGXOutput::Redirect(nullptr);
  kxWorld::NewWld(nullptr);
  kx_World->InitWld(new kxGeom1, new kxTopo1);
  {
    // The guard is destroyed after the world, at the end of this block, so its destructor must
    // cope with having no world in which to restore the tolerance.
    const kxEpsGuard guard(kxEpsKind::Tol1, 0.01);
    kx_World->TermWld();
    kxWorld::DelWld();
  }
  // With no world left, the builders have to raise an error and not reach through its pointer.
  EXPECT_EQ(Raised([] { kxPoint().Point(kxVector(), 0.0); }), "Assert");
  EXPECT_EQ(Raised([] { kxCurve().Line(kxVector(), kxVector(1, 0, 0), 0.0); }), "Assert");
  EXPECT_EQ(Raised([] { kxSurface().Plane(kxVector(), kxVector(1, 0, 0)); }), "Assert");
  NIMPGXOutput::Redirect(trace);
}

}  // namespace
