// What the loggers keep, and what they need.
#include <gtest/gtest.h>

#include <memory>
#include <string>

#include "element/kxAtData.h"
#include "history/kxHistory.h"
#include "support/by_hand.h"
#include "support/failing_heap.h"
#include "support/raised.h"
#include "support/world.h"

struct kxTestAccess::Logger {
  static kxHistory* Open(kxModel* model) {
    kxHistory* const history = new kxHistory(kxHstLog, model);
    history->Open(kxFalse, 0);
    return history;
  }
  static void Delete(kxHistory* history) {
    // The tests leave the history open, locked or closed, so its state is set before the nodes are
    // discarded.
    history->SetHstStat(kxHstClosed);
    history->Discard();
    delete history;
  }
  static void SetStat(kxHistory* history, kxHstStat stat) { history->SetHstStat(stat); }
  static const kxOpList& Records(kxHistory* history) { return history->current_->records_; }
};

namespace {

using Logger = kxTestAccess::Logger;

class LoggerTest : public WorldTest {
 protected:
  ~LoggerTest() override {
    // The history goes first, since it was made for the model and refers to it.
    Logger::Delete(history);
    kxTestAccess::ByHand::Delete(model);
  }

  // Keywords are padded to 7 characters, so the joined string still shows where each begins.
  std::string Keywords() const {
    std::string keywords;
    for (int i = 0; i < Logger::Records(history).Size(); ++i) {
      keywords += Logger::Records(history)[i]->OpStr(kxFalse);
    }
    return keywords;
  }

  kxModel* const model = kxTestAccess::ByHand::Model(kxMdlHistory);
  // Declared after model, because members are initialized in this order and Open needs the model.
  kxHistory* const history = Logger::Open(model);
};

TEST_F(LoggerTest, KeepsTheRecordsInTheOrderOfTheCalls) {
  history->HMvfs(1, 2, 3, 4, 5);
  history->HMev(1, 2, 3, 4, 5);
  history->HMvShl(2, kxVector(1, 2, 3));
  EXPECT_EQ(Keywords(), "MVFS   MEV    MVSHL  ");

  // A locked history drops the record silently and Ready tells so, while a closed one raises in
  // both calls.
  Logger::SetStat(history, kxHstLocked);
  history->HKev(1, 2, 3, 4, 5);
  EXPECT_FALSE(history->Ready());
  EXPECT_EQ(Keywords(), "MVFS   MEV    MVSHL  ");

  Logger::SetStat(history, kxHstClosed);
  EXPECT_EQ(Raised([&] { history->HKev(1, 2, 3, 4, 5); }), "HstClosed");
  EXPECT_EQ(Raised([&] { history->Ready(); }), "HstClosed");
}

TEST_F(LoggerTest, AttributesOfTheModelAreLoggedWithoutItsID) {
  const kxPtr<kxAtData> attribute = new kxAtInt("M$Sample");
  kx_World->RegAttr(new kxAtInt("M$Sample"));
  // The 7 must not reach the record: the text starts with ID 0 for the model. Worlds, nodes and
  // histories can't carry logged attributes at all.
  history->HSetAt(7, kxElModel, attribute);
  int length = 0;
  const std::unique_ptr<char[]> text(Logger::Records(history)[0]->Encode(kxTrue, kxFalse, &length));
  EXPECT_EQ(std::string(text.get(), 13), "SETAT  \t0\t42\t");
  for (const kxElType type : {kxElWorld, kxElNode, kxElHistory}) {
    EXPECT_EQ(Raised([&] { history->HDelAt(1, type, attribute); }), "Assert");
  }
}

// A failing allocation may stop Ready, but once Ready has returned true, adding the record must
// not allocate. The lambda runs repeatedly, so it resets ready each time; the size check shows
// that failed runs add nothing.
TEST_F(LoggerTest, LogsWithoutMemoryOnceItIsReady) {
  for (int i = 0; i < 100; ++i) {  // across every growth of the list
    bool ready = false;
    const auto log = [&] {
      ready = false;
      ready = history->Ready();
      history->HMrgShl(1, 2, 3, kxOpMemo());
    };
    FailEachAllocation(log, [&] { EXPECT_FALSE(ready); });
    ASSERT_EQ(Logger::Records(history).Size(), i + 1);
  }
}

TEST_F(LoggerTest, RemembersWhatUndoNeeds) {
  kxOpMemo memo;
  memo.faces = 6;
  history->HMrgShl(1, 2, 3, memo);
  // The cast is checked for the first record; the second comes from the same logger and has the
  // same class.
  const auto* record = dynamic_cast<const kxOpMemoData*>(Logger::Records(history)[0]);
  ASSERT_NE(record, nullptr);
  EXPECT_EQ(record->Memo()->faces, 6);
  history->HMrgShl(1, 2, 3);
  EXPECT_EQ(static_cast<const kxOpMemoData*>(Logger::Records(history)[1])->Memo(), nullptr);
}

}  // namespace
