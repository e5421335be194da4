// The history's state machine, driven by the NOP records of marks and by records that fail to replay.
#include "history/kxHistory.h"

#include <climits>
#include <cstdlib>
#include <memory>
#include <string>
#include <vector>

#include "basic/kxBasic.h"
#include "support/access.h"
#include "support/raised.h"
#include "support/world.h"

// The wrappers share one signature, so that the tables below can list steps as plain function
// pointers.
struct kxTestAccess::History {
  using Members = void (*)(kxHistory*);

  static void Open(kxHistory* h) { h->Open(kxFalse, 0); }
  // With kxTrue the nodes ahead of the current one are parked instead of dropped. Cancel puts them
  // back, while Close gives them up.
  static void OpenKeep(kxHistory* h) { h->Open(kxTrue, 0); }
  // The 2 makes it a trial: its Close takes the changes back and restores the parked nodes, as
  // Cancel would.
  static void OpenTrial(kxHistory* h) { h->Open(kxTrue, 2); }
  static void Close(kxHistory* h) { h->Close(kxFalse, nullptr); }
  static void Cancel(kxHistory* h) { h->Cancel(kxFalse); }
  static void Undo(kxHistory* h) { h->Undo(); }
  static void Redo(kxHistory* h) { h->Redo(); }
  static void Reopen(kxHistory* h) { h->Reopen(); }
  static void PruneUndo(kxHistory* h) { h->Prune(kxTrue, 0); }
  static void PruneRedo(kxHistory* h) { h->Prune(kxFalse, 0); }
  // The number says how many nodes stay on that side of the current one: "1 7:0 [8]" becomes "7
  // [8]" with 1, and "[8]" with 0.
  static void PruneUndo1(kxHistory* h) { h->Prune(kxTrue, 1); }
  static void PruneRedo1(kxHistory* h) { h->Prune(kxFalse, 1); }
  static void Mark(kxHistory* h) { h->Mark(); }
  static void Unmark1(kxHistory* h) { h->Unmark(1); }
  static void Retry1(kxHistory* h) { h->Retry(1); }
  static void Retry9(kxHistory* h) { h->Retry(9); }
  // Logs a NOP numbered 0, which Text can tell from the marks, as those count from 1.
  static void Log(kxHistory* h) { h->HNop(0); }
  static void Fail(kxHistory* h) { h->HXchgHf(99); }  // there is no such edge to undo it on

  static void LastMark(kxHistory* h, int mark) { h->lastMark_ = mark; }
  static int OpenMarks(kxHistory* h) { return h->openMarks_; }
  static void Discard(kxHistory* h) { h->Discard(); }

  static std::string Number(const kxOpData* record) {  // of a mark
    // Other records, such as the one that Fail logs, have no mark number to show.
    if (record->OpType(kxFalse) != kxOpNop) return "x";
    int length = 0;
    const std::unique_ptr<char[]> text(record->Encode(kxTrue, kxFalse, &length));
    // The keyword fills 7 characters, and atoi skips the tab behind it: "NOP    \t-1" gives -1.
    return std::to_string(std::atoi(text.get() + 7));
  }

  // The nodes by ID, the current one in brackets, each with the numbers of its marks, then the parked ones:
  // "1 [2:0,1] 3 parked 4".
  static std::string Text(const kxHistory* h) {
    std::string text;
    const kxNode* parked = nullptr;
    for (const kxNode* node = h->root_; node; node = node->next_) {
      // Each call also checks the chain itself: a node must know its history, and the links must
      // agree in both directions.
      EXPECT_EQ(node->NdHst(), h);
      EXPECT_TRUE(!node->next_ || node->next_->prev_ == node);
      text += node == h->current_ ? " [" : " ";
      text += std::to_string(node->ElID());
      for (int i = 0; i < node->records_.Size(); ++i) {
        text += i ? "," : ":";
        text += Number(node->records_[i]);
      }
      if (node == h->current_) text += "]";
      // The parked nodes form a chain of their own that hangs on a node of the main one, so its
      // head is picked up on the way and printed last.
      if (node->parked_) parked = node->parked_;
    }
    if (parked) text += " parked";
    for (; parked; parked = parked->next_) text.append(" ").append(std::to_string(parked->ElID()));
    // Each entry starts with a blank, so the first one is cut off.
    return text.substr(1);
  }
};

namespace {

using History = struct kxTestAccess::History;
using Step = History::Members;

class HistoryTest : public WorldTest {
 protected:
  static kxHistory* NewHistory() { return NewModel(kxMdlHistory)->LcHst(); }
};

// Node IDs aren't given again after a cancel or a trial: 4 is cancelled and 5 taken back, so the
// next node is 6. Opening with kxFalse at "[1] 6" drops 6 at once, whereas opening with kxTrue at
// "[1] 2:0" parks 2 until the close. Reopen leaves the text as it is, but the following Log lands
// in the old node 7. When pruning makes 7 the root, its record goes too, since there is nothing
// before it to undo to.
TEST_F(HistoryTest, StepsMoveThroughTheChain) {
  struct {
    Step step;
    const char* text;
  } const steps[] = {
      {History::PruneUndo, "[1]"},
      {History::PruneRedo, "[1]"},
      {History::Open, "1 [2]"},
      {History::Log, "1 [2:0]"},
      {History::Close, "1 [2:0]"},
      {History::Open, "1 2:0 [3]"},
      {History::Close, "1 2:0 [3]"},
      {History::Undo, "1 [2:0] 3"},
      {History::OpenKeep, "1 2:0 [4] parked 3"},
      {History::Cancel, "1 [2:0] 3"},
      {History::OpenTrial, "1 2:0 [5] parked 3"},
      {History::Log, "1 2:0 [5:0] parked 3"},
      {History::Close, "1 [2:0] 3"},
      {History::Redo, "1 2:0 [3]"},
      {History::Undo, "1 [2:0] 3"},
      {History::Undo, "[1] 2:0 3"},
      {History::PruneRedo1, "[1] 2:0"},
      {History::Redo, "1 [2:0]"},
      {History::Undo, "[1] 2:0"},
      {History::OpenKeep, "1 [6] parked 2"},
      {History::Close, "1 [6]"},
      {History::Undo, "[1] 6"},
      {History::Open, "1 [7]"},
      {History::Close, "1 [7]"},
      {History::Reopen, "1 [7]"},
      {History::Log, "1 [7:0]"},
      {History::Close, "1 [7:0]"},
      {History::Open, "1 7:0 [8]"},
      {History::Close, "1 7:0 [8]"},
      {History::PruneUndo1, "7 [8]"},
      {History::Undo, "[7] 8"},
      {History::Redo, "7 [8]"},
      {History::PruneUndo, "[8]"},
  };
  kxHistory* const history = NewHistory();
  EXPECT_EQ(History::Text(history), "[1]");
  for (const auto& [step, text] : steps) {
    step(history);
    // Each step starts from the state that the one before it left, so the first mismatch ends the
    // test.
    ASSERT_EQ(History::Text(history), text);
  }
}

// Retry removes the mark it returns to and all that follows: "3:0,1,0,2" becomes "3:0", and both
// marks are closed. Unmark keeps the record in its place and turns its number to -1. Within an
// operation the numbers go on after a retry, so 3 follows 1 and 2, but the next operation counts
// from 1 again. Closing ends the open marks and leaves their records. Unmark with no mark open
// changes nothing.
TEST_F(HistoryTest, MarksAreReturnedToOrRemoved) {
  struct {
    Step step;
    const char* text;
    int openMarks;
  } const steps[] = {
      {History::Open, "1 [2]", 0},
      {History::Mark, "1 [2:1]", 1},
      {History::Log, "1 [2:1,0]", 1},
      {History::Mark, "1 [2:1,0,2]", 2},
      {History::Retry9, "1 [2]", 0},  // an unknown mark takes everything back
      {History::Mark, "1 [2:3]", 1},
      {History::Close, "1 [2:3]", 0},
      {History::Open, "1 2:3 [3]", 0},
      {History::Log, "1 2:3 [3:0]", 0},
      {History::Mark, "1 2:3 [3:0,1]", 1},
      {History::Log, "1 2:3 [3:0,1,0]", 1},
      {History::Mark, "1 2:3 [3:0,1,0,2]", 2},
      {History::Retry1, "1 2:3 [3:0]", 0},
      {History::Unmark1, "1 2:3 [3:0]", 0},
      {History::Close, "1 2:3 [3:0]", 0},
      {History::Open, "1 2:3 3:0 [4]", 0},
      {History::Mark, "1 2:3 3:0 [4:1]", 1},
      {History::Log, "1 2:3 3:0 [4:1,0]", 1},
      {History::Unmark1, "1 2:3 3:0 [4:-1,0]", 0},
      {History::Mark, "1 2:3 3:0 [4:-1,0,2]", 1},
      {History::Retry9, "1 2:3 3:0 [4]", 0},
      {History::Close, "1 2:3 3:0 [4]", 0},
  };
  kxHistory* const history = NewHistory();
  for (const auto& [step, text, openMarks] : steps) {
    step(history);
    ASSERT_EQ(History::Text(history), text);
    ASSERT_EQ(History::OpenMarks(history), openMarks) << text;
  }

  History::Open(history);
  // Set after Open, since an operation counts its marks from the start. The next number can't be
  // INT_MAX + 1, so it begins again at 1.
  History::LastMark(history, INT_MAX);
  History::Mark(history);
  EXPECT_EQ(History::Text(history), "1 2:3 3:0 4 [5:1]");
  History::Cancel(history);
}

// Every member in every state: what it raises, and that it then changes nothing.
TEST_F(HistoryTest, EachMemberNeedsItsState) {
  // Each row of states lists the calls that lead there from a new history. An empty string in
  // members means that the call must succeed. Redo is refused in both closed states, since neither
  // has a node ahead.
  const std::vector<Step> states[] = {
      {},                                                                // closed at the root
      {History::Open, History::Log, History::Close},                     // closed behind it
      {History::Open, History::Log},                                     // open
      {History::Open, History::Fail, History::Close, History::Undo},     // locked by a failed undo
      {History::Open, History::Mark, History::Fail, History::Retry1},    // by a failed retry
      {History::OpenTrial, History::Log, History::Fail, History::Close}  // by a failed trial
  };
  struct {
    const char* name;
    Step step;
    const char* raised[4];  // the failed states answer alike
  } const members[] = {
      {"Open", History::Open, {"", "", "HstOpened", "HstLocked"}},
      {"Reopen", History::Reopen, {"HstRootNode", "", "HstOpened", "HstLocked"}},
      {"Close", History::Close, {"HstClosed", "HstClosed", "", "HstLocked"}},
      {"Cancel", History::Cancel, {"HstClosed", "HstClosed", "", "HstLocked"}},
      {"Undo", History::Undo, {"HstRootNode", "", "HstOpened", "HstLocked"}},
      {"Redo", History::Redo, {"HstLeafNode", "HstLeafNode", "HstOpened", "HstLocked"}},
      {"Prune", History::PruneUndo, {"", "", "HstOpened", "HstLocked"}},
      {"Mark", History::Mark, {"HstClosed", "HstClosed", "", "HstLocked"}},
      {"Unmark", History::Unmark1, {"HstClosed", "HstClosed", "", "HstLocked"}},
      {"Retry", History::Retry1, {"HstClosed", "HstClosed", "", "HstLocked"}},
      {"log", History::Log, {"HstClosed", "HstClosed", "", "HstLocked"}},
  };
  for (int state = 0; state < 6; ++state) {
    for (const auto& [name, step, raised] : members) {
      SCOPED_TRACE(name + std::string(" in state ") + std::to_string(state));
      kxHistory* const history = NewHistory();
      // The last step of a failed state raises on purpose. The error is swallowed here; that the
      // history is locked shows in the answers to the members.
      for (const Step& before : states[state]) Raised([&] { before(history); });
      const std::string text = History::Text(history);
      const kxHstStat stat = history->HstStat();

      // States 3, 4 and 5 share the last column, so state 5 looks up raised[3], "HstLocked".
      const std::string expected = raised[std::min(state, 3)];
      EXPECT_EQ(Raised([&] { step(history); }), expected);
      if (!expected.empty()) {
        EXPECT_EQ(History::Text(history), text);
        EXPECT_EQ(history->HstStat(), stat);
      }
      History::Discard(history);  // as the deletion of the model does, from every state
      // Only the root is left, and it is the current node, even if the history was open or locked
      // before.
      EXPECT_EQ(history->RtNode(), history->CtNode());
      EXPECT_EQ(history->HstStat(), kxHstClosed);
    }
  }
}

// Undo and redo have to switch to the model of the history and back again. A group made in that
// model shows whether the replay reached it, whichever model was current.
TEST_F(HistoryTest, UndoAndRedoWorkInTheirOwnModel) {
  kxHistory* const history = NewHistory();
  kxModel* const model = history->HstMdl();
  History::Open(history);
  kx_World->Basic()->GenGrp(model);
  History::Close(history);
  // The second round has no current model at all. The cast gives both entries the same type, which
  // the braced list needs.
  for (kxModel* current : {NewModel(kxMdlPlain), static_cast<kxModel*>(nullptr)}) {
    kx_World->Basic()->ChgMdl(current);
    History::Undo(history);
    EXPECT_EQ(model->TopGrp(), nullptr);
    EXPECT_EQ(kx_World->CurMdl(), current);
    History::Redo(history);
    EXPECT_NE(model->TopGrp(), nullptr);
    EXPECT_EQ(kx_World->CurMdl(), current);
  }
}

}  // namespace
