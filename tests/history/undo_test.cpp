// Whole models through their history: whatever was done between two states, undo gives back the one and redo
// the other.
#include <gtest/gtest.h>

#include <set>
#include <string>
#include <vector>

#include "basic/scene.h"
#include "history/kxHistory.h"
#include "history/kxHstOp.h"
#include "support/dump.h"
#include "support/failing_heap.h"
#include "support/raised.h"
#include "support/random_edit.h"
#include "support/world.h"

namespace {

// Drives one model through random edits and history operations and compares text dumps of it with
// those recorded earlier. The first test keeps a list of dumps beside the history and an index of
// the current one, and changes both in step with the calls. The second makes allocations fail
// inside undo and redo and follows the model out of the half-done state. Calls that complete a
// step go through Finish, which tolerates one kind of error and then checks the world.
class UndoTest : public WorldTest {
 protected:
  // These check the world when they are done, and refuse to call a model without all its geometry valid.
  template <class Call>
  static void Finish(Call call) {
    try {
      call();
    } catch (const NIMError& e) {
      // An error passes only if the world counts as incomplete and the error was raised in that
      // one source file. Others are reported, but the test runs on to the check below.
      EXPECT_TRUE(kx_World->IsValid() == kxStatIncomplete &&
                  std::string(e.GetSourceFileName()) == "euler/kxHstOp0.cpp")
          << e.GetMsgId() << " " << e.GetSourceFileName() << ":" << e.GetSourceLineNumber();
    }
    ExpectShortCheckIsFull();
  }
};

// Random edits in random steps, with marks, trials, cancelled steps and pruning between them. States holds
// the model's dump in each node.
TEST_F(UndoTest, GivesBackEveryState) {
  kxModel* const model = NewModel(kxMdlHistory);
  kxHstOp* const op = kx_World->HstOp();
  RandomEdit edit(1);
  std::vector<std::string> states = {Dump(model)};
  // Index of the current state. Entries above it are undone steps that redo can still reach.
  std::size_t at = 0;

  // A failed ASSERT leaves only this lambda, so the loops here and outside also ask HasFailure.
  const auto work = [&] {
    std::vector<std::pair<int, std::string>> marks;
    for (int i = edit.Below(60); i > 0 && !HasFailure(); --i) {
      edit();
      const int choice = edit.Below(20);
      if (choice == 0) {
        const std::string marked = Dump(model);
        marks.emplace_back(op->LcMark(), marked);
      } else if (choice == 1 && !marks.empty()) {
        // Keeps at least one mark and drops those set after the target: with 3 marks and a draw of
        // 1, two stay and the second is retried.
        marks.resize(1 + static_cast<std::size_t>(edit.Below(static_cast<int>(marks.size()))));
        op->LcRetry(marks.back().first);
        ASSERT_EQ(WithoutCounters(Dump(model)), WithoutCounters(marks.back().second));
        marks.pop_back();
      } else if (choice == 2 && !marks.empty()) {
        const int i = edit.Below(static_cast<int>(marks.size()));
        op->LcUnmark(marks[i].first);
        marks.erase(marks.begin() + i);
      }
    }
  };

  for (int step = 0; step < 300 && !HasFailure(); ++step) {
    SCOPED_TRACE("step " + std::to_string(step));
    switch (edit.Below(10)) {
      case 0:  // cancelled
        op->LcOpen(model, kxTrue, 0);
        work();
        op->LcCancel(model);
        // Neither a cancelled step nor a trial shortens states, so a later redo must still reach
        // the undone steps.
        ASSERT_EQ(Dump(model), states[at]);
        break;
      case 1:  // a trial
        op->LcOpen(model, kxTrue, 2);
        work();
        Finish([&] { op->LcClose(model, nullptr); });
        ASSERT_EQ(WithoutCounters(Dump(model)), WithoutCounters(states[at]));
        break;
      case 2:
        if (edit.Below(4) != 0) break;
        op->LcPrune(model, kxTrue, 3);
        // The prune leaves three nodes before the current one. With at = 5 the two oldest dumps go
        // and the index becomes 3.
        if (at > 3) {
          states.erase(states.begin(), states.begin() + static_cast<std::ptrdiff_t>(at - 3));
          at = 3;
        }
        break;
      case 3:
        if (at == 0) break;
        op->LcReopen(model);
        work();
        Finish([&] { op->LcClose(model, nullptr); });
        // The reopened step replaces its own state, so the index stays: with at = 2 and five
        // states, two are kept and the new dump becomes states[2].
        states.resize(at);
        states.push_back(Dump(model));
        break;
      case 4:
      case 5:
        for (int i = edit.Below(4); i > 0 && at > 0; --i) {
          Finish([&] { op->LcUndo(model); });
          ASSERT_EQ(Dump(model), states[--at]);
        }
        break;
      case 6:
        for (int i = edit.Below(4); i > 0 && at + 1 < states.size(); --i) {
          Finish([&] { op->LcRedo(model); });
          ASSERT_EQ(Dump(model), states[++at]);
        }
        break;
      default:
        op->LcOpen(model, edit.Below(2), 0);
        work();
        Finish([&] { op->LcClose(model, nullptr); });
        // A new step discards what was undone: from at = 2, three states are kept and the new dump
        // becomes states[3].
        states.resize(++at);
        states.push_back(Dump(model));
    }
  }
  for (const auto& [name, count] : edit.done) RecordProperty(name, count);
}

// The same call goes on from there, or the other one leads back; and the model is as if nothing had happened.
TEST_F(UndoTest, GoesOnWhereMemoryRanOut) {
  kxHstOp* const op = kx_World->HstOp();
  kxModel* const model = NewModel(kxMdlHistory);
  const auto move = [&](bool forward) { forward ? op->LcRedo(model) : op->LcUndo(model); };
  FailingHeap& heap = FailingHeap::Shared();
  RandomEdit edit(1);
  std::set<kxOpType> kinds;  // of the records so far
  std::string before = Dump(model);
  for (int step = 0; step < 40 && !HasFailure(); ++step) {
    op->LcOpen(model, kxFalse, 0);
    op->LcMark();
    for (int i = 0; i < 20; ++i) edit();
    Finish([&] { op->LcClose(model, nullptr); });
    const std::string after = Dump(model);
    const std::size_t known = kinds.size();
    const kxOpList& records = kxTestAccess::Basic::Records(model->LcHst());
    for (int i = 0; i < records.Size(); ++i) kinds.insert(records[i]->OpType(kxFalse));

    // Failures are tried only after a step that brought a new kind of record.
    bool isRefused = kinds.size() > known;
    for (int n = 1; isRefused; ++n) {  // the n-th allocation
      SCOPED_TRACE("step " + std::to_string(step) + ", allocation " + std::to_string(n));
      isRefused = false;
      // Undo comes first because the model stands in the later state; redo then brings it back
      // there for the next n.
      for (const bool forward : {false, true}) {
        const auto stops = [&] {
          heap.FailAt(n);
          const std::string raised = Raised([&] { move(forward); });
          // FailAt(0) disarms the heap and returns false if the failure was used up. Once neither
          // direction gets as far as n allocations, the loop ends.
          isRefused |= !heap.FailAt(0);
          return raised == "NoMemory";
        };
        if (stops()) {
          // Halfway through a move the history takes no new operation until the move is completed
          // or led back.
          EXPECT_EQ(Raised([&] { op->LcOpen(model, kxFalse, 0); }), "HstLocked");
          Finish([&] { move(!forward); });
          ASSERT_EQ(Dump(model), forward ? before : after);
          // Stops at the same allocation again, this time to finish in the direction it was going.
          if (stops()) Finish([&] { move(forward); });
        }
        ASSERT_EQ(Dump(model), forward ? after : before);
      }
    }
    before = after;
  }
  EXPECT_GT(kinds.size(), 70u);
}

}  // namespace
