// The history operations: what they do around a history's own members.
#include "history/kxHstOp.h"

#include <string>

#include "basic/kxBasic.h"
#include "element/kxAtData.h"
#include "history/kxHistory.h"
#include "support/access.h"
#include "support/dump.h"
#include "support/raised.h"
#include "support/world.h"

namespace {

// A registered attribute of the host that notes the calls of the history's hooks, with the current model.
class Listener final : public kxAtChar {
 public:
  Listener() : kxAtChar("G*Listener") {}
  kxAtClass AtClass() const override { return kxAtOutside; }
  void PostHstOpen() const override { calls += "open " + std::to_string(kx_World->CurMdl()->ElID()) + " "; }
  void PreHstClose() const override {
    calls += "close " + std::to_string(kx_World->CurMdl()->ElID()) + " ";
    // The call is noted before the raise, so a refused close still shows in calls.
    if (fails) kxErrInvAttr().Throw(__FILE__, __LINE__);
  }

  // Static, since the hooks are const and the tests never see the registered object. Both values
  // therefore outlast a test, and the fixture resets them.
  static inline std::string calls;
  static inline bool fails = false;
};

class HstOpTest : public WorldTest {
 protected:
  HstOpTest() : plain(NewModel(kxMdlPlain)), logged(NewModel(kxMdlHistory)) {
    // An operation on logged then has another current model to come back to, which the tests check
    // through CurMdl.
    kx_World->Basic()->ChgMdl(plain);
    kx_World->RegAttr(new Listener);
    Listener::calls.clear();
    Listener::fails = false;
  }

  static kxHstOp* Op() { return kx_World->HstOp(); }
  // The smallest change that shows: one more group in AllGrp and TopGrp.
  static void Edit(kxModel* model) { kx_World->Basic()->GenGrp(model); }

  kxModel* const plain;   // 1, the current one
  kxModel* const logged;  // 2
};

// The hooks see the ID of the model they are called for, though plain is current outside. The last
// close 2 belongs to the trial, which calls the closing hook but not the opening one.
TEST_F(HstOpTest, AnOperationCallsTheHooksInItsModel) {
  Op()->LcOpen(logged, kxFalse, 0);
  Edit(logged);
  Op()->LcClose(logged, nullptr);
  Op()->LcOpen(plain, kxFalse, 0);
  EXPECT_EQ(plain->LcHst(), nullptr);
  // Closing leaves the array at size 0 though it was built with 3, even where there is no history
  // to report on.
  kxArray<char> messages(3);
  Op()->LcClose(plain, &messages);
  EXPECT_EQ(messages.Size(), 0);
  Op()->LcOpen(logged, kxTrue, 2);  // a trial has no opening hook
  Op()->LcClose(logged, nullptr);
  EXPECT_EQ(Listener::calls, "open 2 close 2 open 1 close 1 close 2 ");
  EXPECT_EQ(kx_World->CurMdl(), plain);
}

TEST_F(HstOpTest, ATemporaryHistoryLivesForOneOperation) {
  for (const bool cancel : {false, true}) {
    Op()->LcOpen(plain, kxTrue, 0);
    ASSERT_NE(plain->LcHst(), nullptr);
    EXPECT_TRUE(plain->LcHst()->IsTemp() && plain->LcHst()->IsCanc());
    Edit(plain);
    if (cancel) {
      Op()->LcCancel(plain);
      EXPECT_EQ(plain->TopGrp(), nullptr);
    } else {
      Op()->LcClose(plain, nullptr);
      EXPECT_NE(plain->TopGrp(), nullptr);
      // The group has to go, since the next round expects none after its cancel.
      kx_World->Basic()->DelGrp(plain->TopGrp());
    }
    EXPECT_EQ(plain->LcHst(), nullptr);
  }
}

// LcMark works on the current model, plain. Mark 1 stands before the first group and mark 2 before
// the second, so returning to 2 takes back one group. Mark 1 still holds the history, until
// removing it drops the history and keeps the group.
TEST_F(HstOpTest, ATemporaryHistoryLivesForItsMarks) {
  EXPECT_EQ(Op()->LcMark(), 1);
  Edit(plain);
  EXPECT_EQ(Op()->LcMark(), 2);
  Edit(plain);
  Op()->LcRetry(2);
  EXPECT_EQ(plain->AllGrp().Size(), 1);
  EXPECT_NE(plain->LcHst(), nullptr);
  Op()->LcUnmark(1);
  EXPECT_EQ(plain->LcHst(), nullptr);
  EXPECT_EQ(plain->AllGrp().Size(), 1);
}

TEST_F(HstOpTest, UndoneIDsAreGivenAgain) {
  Op()->LcOpen(logged, kxFalse, 0);
  Edit(logged);
  Op()->LcClose(logged, nullptr);
  const std::string first = Dump(logged);
  Op()->LcOpen(logged, kxFalse, 0);
  Edit(logged);
  Op()->LcClose(logged, nullptr);
  const std::string second = Dump(logged);

  Op()->LcUndo(logged);
  EXPECT_EQ(Dump(logged), first);
  Op()->LcRedo(logged);
  EXPECT_EQ(Dump(logged), second);
  Op()->LcUndo(logged);
  // Even an edit that is cancelled must not use up an ID, or the last dump would differ from
  // second.
  Op()->LcOpen(logged, kxTrue, 0);
  Edit(logged);
  Op()->LcCancel(logged);
  EXPECT_EQ(Dump(logged), first);
  Op()->LcOpen(logged, kxFalse, 0);
  Edit(logged);
  Op()->LcClose(logged, nullptr);
  EXPECT_EQ(Dump(logged), second);
}

TEST_F(HstOpTest, ClosingForgetsTemporaryAttributes) {
  char name[16];
  kx_World->GenAttr("_^", name);
  kx_World->Basic()->ChgMdl(logged);
  Op()->LcOpen(logged, kxFalse, 0);
  // Registered while the operation is open, so the close takes back the name as well as the values
  // set on the group and on the model.
  kx_World->RegAttr(new kxAtInt(name));
  kxGroup* const group = kx_World->Basic()->GenGrp(logged);
  group->SetAttr(new kxAtInt(name), 0);
  logged->SetAttr(new kxAtInt(name), 0);
  Op()->LcClose(logged, nullptr);

  EXPECT_EQ(kx_World->FindAttr(name), nullptr);
  EXPECT_EQ(group->AllAttr().Size(), 0);
  EXPECT_EQ(logged->AllAttr().Size(), 0);
  const std::string closed = Dump(logged);
  Op()->LcUndo(logged);  // the records of the attribute are gone with its name
  EXPECT_EQ(logged->TopGrp(), nullptr);
  Op()->LcRedo(logged);
  EXPECT_EQ(Dump(logged), closed);
}

TEST_F(HstOpTest, RefusesWhatDoesNotFit) {
  kxHstOp* const op = Op();
  EXPECT_EQ(Raised([&] { op->LcOpen(nullptr, kxFalse, 0); }), "Assert");
  EXPECT_EQ(Raised([&] { op->LcOpen(logged, kxTrue, 3); }), "Assert");
  EXPECT_EQ(Raised([&] { op->LcOpen(logged, kxFalse, 1); }), "Assert");
  EXPECT_EQ(Raised([&] { op->LcOpen(plain, kxTrue, 1); }), "Assert");
  EXPECT_EQ(Raised([&] { op->LcCancel(plain); }), "NoHistory");
  EXPECT_EQ(Raised([&] { op->LcUndo(plain); }), "NoHistory");
  EXPECT_EQ(Raised([&] { op->LcRedo(plain); }), "NoHistory");
  EXPECT_EQ(Raised([&] { op->LcRetry(1); }), "NoHistory");
  // Plain has no history here either, yet the bad number is what gets reported.
  EXPECT_EQ(Raised([&] { op->LcUnmark(0); }), "InvNumber");
  // Unlike undo and redo, these two accept a model without a history and do nothing.
  op->LcReopen(plain);
  op->LcPrune(plain, kxTrue, 0);
  EXPECT_EQ(plain->LcHst(), nullptr);

  // A refused operation leaves no trace on the one that runs.
  op->LcOpen(logged, kxFalse, 0);
  EXPECT_EQ(Raised([&] { op->LcOpen(logged, kxTrue, 0); }), "HstOpened");
  // The operation was opened with kxFalse, which LcCancel refuses, though Cancel of kxHistory
  // itself takes back such an operation.
  EXPECT_EQ(Raised([&] { op->LcCancel(logged); }), "InvHistory");
  op->LcClose(logged, nullptr);
  Listener::calls.clear();
  EXPECT_EQ(Raised([&] { op->LcClose(logged, nullptr); }), "HstClosed");
  EXPECT_EQ(Listener::calls, "");

  // Whatever a hook does, the host stays in its model.
  op->LcOpen(logged, kxFalse, 0);
  Listener::fails = true;
  // The hook raises before the history is closed. The operation stays open, so the same close
  // succeeds once the hook no longer fails.
  EXPECT_EQ(Raised([&] { op->LcClose(logged, nullptr); }), "InvAttr");
  EXPECT_EQ(kx_World->CurMdl(), plain);
  Listener::fails = false;
  op->LcClose(logged, nullptr);
}

// A model whose history failed to replay can't be changed any more, but deleted.
TEST_F(HstOpTest, AFailedReplayLeavesTheModelToItsDeletion) {
  Op()->LcOpen(logged, kxFalse, 0);
  // Logs a record for an ID that doesn't exist. Closing accepts it; the undo is the first to
  // stumble over it and leaves the history locked.
  logged->LcHst()->HXchgHf(99);
  Op()->LcClose(logged, nullptr);
  EXPECT_EQ(Raised([&] { Op()->LcUndo(logged); }), "Assert");
  EXPECT_EQ(kx_World->CurMdl(), plain);
  // Taken after the failed undo, so that the comparison shows that the two refused calls change
  // nothing more.
  const std::string before = Dump(logged);
  EXPECT_EQ(Raised([&] { Edit(logged); }), "HstLocked");
  EXPECT_EQ(Raised([&] { Op()->LcUndo(logged); }), "HstLocked");
  EXPECT_EQ(Dump(logged), before);
  kx_World->Basic()->DelMdl(logged);
}

}  // namespace
