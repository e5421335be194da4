/*
 * Checks the member sets that groups keep, then the walks, marks and cycle checks that run over
 * linked groups. Element owns one set and reads its private side, so a test can compare index
 * size, positions and both walking directions with what it expects. Groups fills the fixture's
 * fresh model with groups whose IDs count up from 1, so the tests turn an ID into an index by
 * subtracting one.
 */
#include "element/kxGroup.h"

#include <gtest/gtest.h>

#include <numeric>
#include <random>
#include <vector>

#include "support/by_hand.h"
#include "support/raised.h"
#include "support/world.h"

using ByHand = kxTestAccess::ByHand;

// Member sets, through what their friends see.
struct kxTestAccess::Element {
  explicit Element(kxBool sorted) : set(new kxGrpHash(sorted)) {}
  ~Element() { delete set; }

  bool Insert(kxTpElem* member, kxTpElem* before = nullptr) { return set->Insert(member, before); }
  bool Remove(kxTpElem* member, kxTpElem** next = nullptr) { return set->Remove(member, next); }
  int IndexSize() const { return set->index_.Size(); }
  int Size() const { return set->AllGrp().Size(); }
  // Search's answer is dropped and only the position is used. In a sorted set an absent ID gives
  // the place of the next higher member, and -1 if there is none.
  int PositionOf(int id) const {
    int pos;
    set->Search(id, &pos);
    return pos;
  }
  std::vector<int> Forward() const {
    std::vector<int> ids;
    int pos;
    for (kxGroup* g = set->TopGrp(&pos); g; g = set->NextGrp(pos, &pos)) ids.push_back(g->ElID());
    return ids;
  }
  std::vector<int> Backward() const {
    std::vector<int> ids;
    int pos;
    for (kxGroup* g = set->EndGrp(&pos); g; g = set->PrevGrp(pos, &pos)) ids.insert(ids.begin(), g->ElID());
    return ids;
  }

  kxGrpHash* set;
};
using Set = kxTestAccess::Element;
using IDs = std::vector<int>;

class GroupTest : public WorldTest {
 protected:
  GroupTest() : model(ByHand::Model()) {}
  ~GroupTest() override { ByHand::Delete(model); }

  std::vector<kxGroup*> Groups(int n) {
    std::vector<kxGroup*> groups;
    for (int i = 0; i < n; ++i) groups.push_back(ByHand::Make<kxGroup>(model));
    return groups;
  }

  kxModel* const model;
};

TEST_F(GroupTest, SetsGetAnIndexWithTheFifthMember) {
  const std::vector<kxGroup*> g = Groups(21);
  Set set(kxFalse);
  for (int n = 1; n <= 21; ++n) {
    EXPECT_TRUE(set.Insert(g[n - 1]));
    EXPECT_FALSE(set.Insert(g[n - 1]));
    // Five members bring a size of 15, ten bring 31 and 21 bring 63. That fits growth at two
    // thirds full: 10 of 15 reaches it, 20 of 31 does not, 21 of 31 does. The refused duplicates
    // do not count.
    EXPECT_EQ(set.IndexSize(), n < 5 ? 0 : n < 10 ? 15 : n < 21 ? 31 : 63) << n;
  }
  // IDs 21 down to 5 leave; with four members left the index has to be gone as well.
  for (int n = 20; n >= 4; --n) EXPECT_TRUE(set.Remove(g[n]));
  EXPECT_EQ(set.IndexSize(), 0);
  EXPECT_EQ(set.Forward(), (IDs{1, 2, 3, 4}));
  EXPECT_FALSE(set.Remove(g[7]));
}

TEST_F(GroupTest, SortedSetsKeepTheOrderOfIDs) {
  const std::vector<kxGroup*> g = Groups(10);  // IDs 1 to 10
  Set set(kxTrue);
  EXPECT_EQ(set.PositionOf(5), -1);
  for (int id : {9, 3, 7}) set.Insert(g[id - 1]);
  // The members are 3, 7 and 9 here, so 8 would go where 9 stands, at 2, and 10 has no member
  // above it.
  EXPECT_EQ(set.PositionOf(8), 2);
  EXPECT_EQ(set.PositionOf(1), 0);
  EXPECT_EQ(set.PositionOf(10), -1);
  EXPECT_EQ(set.PositionOf(7), 1);
  for (int id : {8, 1, 10, 2}) set.Insert(g[id - 1]);
  EXPECT_FALSE(set.Insert(g[7]));
  EXPECT_EQ(set.Forward(), (IDs{1, 2, 3, 7, 8, 9, 10}));
  EXPECT_EQ(set.Backward(), set.Forward());
  // Seven members would have an index in an unsorted set.
  EXPECT_EQ(set.IndexSize(), 0);
  kxTpElem* next;
  // A sorted set places its members itself: naming a successor raises, and so does asking Remove
  // for one.
  EXPECT_EQ(Raised([&] { set.Insert(g[3], g[0]); }), "Assert");
  EXPECT_EQ(Raised([&] { set.Remove(g[0], &next); }), "Assert");
}

// Random changes, compared with a plain list. Taking a member out and putting it back before the one that
// followed it restores the order.
TEST_F(GroupTest, SetsKeepTheirOrderThroughRandomChanges) {
  const std::vector<kxGroup*> groups = Groups(60);
  std::mt19937 random(1);
  Set set(kxFalse);
  IDs expected;
  for (int step = 0; step < 4000; ++step) {
    // Steps alternate between 400 draws from all 60 groups and 400 from the first eight, so the
    // set changes both widely and in one small part.
    kxGroup* const group = groups[random() % (step % 800 < 400 ? 60 : 8)];
    const auto at = std::find(expected.begin(), expected.end(), group->ElID());
    if (at == expected.end()) {
      const std::size_t pos = random() % 3 ? expected.size() : random() % (expected.size() + 1);
      ASSERT_TRUE(set.Insert(group, pos < expected.size() ? groups[expected[pos] - 1] : nullptr));
      expected.insert(expected.begin() + pos, group->ElID());
    } else {
      kxTpElem* next;
      ASSERT_TRUE(set.Remove(group, &next));
      ASSERT_EQ(next ? next->ElID() : 0, at + 1 < expected.end() ? at[1] : 0);
      if (random() % 2) {
        ASSERT_TRUE(set.Insert(group, next));
      } else {
        expected.erase(at);
      }
    }
    ASSERT_EQ(set.Forward(), expected);
    ASSERT_EQ(set.Backward(), expected);
    ASSERT_EQ(set.Size(), static_cast<int>(expected.size()));
  }
}

// An undo brings members back one before the other.
TEST_F(GroupTest, AMemberComesAnywhereWithoutMovingTheOthers) {
  const std::vector<kxGroup*> g = Groups(2000);
  Set set(kxFalse);
  set.Insert(g[0]);
  int moves = 0;
  for (int i = 1; i < 2000; ++i) {
    const int former = set.PositionOf(1);
    // Each newcomer goes before an older member, so ID 1 stays last and its rank rises 1999 times.
    // Fewer than 20 changes are possible only if positions are not plain ranks.
    set.Insert(g[i], g[(i - 1) / 2]);
    moves += set.PositionOf(1) != former;
  }
  EXPECT_LT(moves, 20);
}

TEST_F(GroupTest, WalksItsMembers) {
  const std::vector<kxGroup*> g = Groups(3);
  kxShell* const s1 = ByHand::Dot(model, {});
  kxShell* const s2 = ByHand::Dot(model, {});
  EXPECT_FALSE(g[0]->HasChGrp(nullptr));
  ByHand::Link(g[0], g[1]);
  ByHand::Link(g[0], g[2]);
  ByHand::Link(g[0], s1);
  ByHand::Link(g[0], s2);
  EXPECT_TRUE(g[0]->HasChGrp(nullptr) && g[0]->HasChGrp(g[2]) && !g[0]->HasChGrp(g[0]));
  EXPECT_EQ(g[0]->TopChGrp(), g[1]);
  EXPECT_EQ(g[0]->NextChGrp(g[1]), g[2]);
  EXPECT_EQ(g[0]->NextChGrp(g[2]), nullptr);
  EXPECT_EQ(g[0]->PrevChGrp(g[2]), g[1]);
  EXPECT_EQ(g[0]->EndShl(), s2);
  EXPECT_EQ(g[0]->PrevShl(s2), s1);
  EXPECT_EQ(g[2]->TopPrGrp(), g[0]);
  // Two shells, two child groups, one parent group and no grandchild.
  EXPECT_EQ(g[0]->ShlNum() + g[0]->ChGrpNum() + g[1]->PrGrpNum() + g[1]->ChGrpNum(), 5);
  EXPECT_EQ(g[1]->AllShl().Size(), 0);
  EXPECT_EQ(Raised([&] { g[0]->NextChGrp(g[0]); }), "Assert");
  EXPECT_EQ(Raised([&] { g[1]->NextShl(s1); }), "Assert");
  EXPECT_EQ(model->IsValid(), kxStatIncomplete);  // the shells have no sets
}

TEST_F(GroupTest, WorkBitsGoDownToAllBelow) {
  const std::vector<kxGroup*> g = Groups(5);
  // The chain runs 0, 1, 2, 3, with a shortcut from 0 to 2; group 4 stays apart.
  for (int i = 0; i < 3; ++i) ByHand::Link(g[i], g[i + 1]);
  ByHand::Link(g[0], g[2]);
  g[1]->SetWork(0x100);
  // One bit of the mask is enough: group 1 holds 0x100, so it and the groups below it get the
  // whole 0x30c, while its parent stays clear.
  model->SetGrpWork(0x30c);
  EXPECT_EQ(model->GrpValid(), kxStatOk);  // leaves them alone
  const auto marks = [&] {
    IDs marks;
    for (kxGroup* group : g) marks.push_back(group->TstWork(0xffff));
    return marks;
  };
  EXPECT_EQ(marks(), (IDs{0, 0x30c, 0x30c, 0x30c, 0}));
  model->ClrGrpWork(0x30c);
  EXPECT_EQ(marks(), (IDs{0, 0, 0, 0, 0}));
  EXPECT_EQ(Raised([&] { model->SetGrpWork(0x10000); }), "Assert");
}

TEST_F(GroupTest, CyclesAreFoundAtAnyDepth) {
  constexpr int n = 100000;  // deeper than a recursion would bear
  const std::vector<kxGroup*> g = Groups(n);
  EXPECT_EQ(model->GrpValid(), kxStatOk);
  for (int i = 0; i + 1 < n; ++i) ByHand::Link(g[i], g[i + 1]);
  // Two ways to the same group are not a cycle.
  ByHand::Link(g[0], g[n / 2]);
  EXPECT_EQ(model->GrpValid(), kxStatOk);
  g[0]->SetWork(0x100);
  model->SetGrpWork(0x100);
  EXPECT_TRUE(g[n - 1]->TstWork(0x100));
  // The last group now leads back to the middle, a cycle that the top group is not part of.
  ByHand::Link(g[n - 1], g[n / 2]);
  EXPECT_EQ(model->GrpValid(), kxStatInvalid);
  EXPECT_EQ(Raised([&] { model->IsValid(); }), "Destroyed");
  EXPECT_FALSE(g[n - 1]->TstWork(0xff));
}

TEST_F(GroupTest, AGroupBelowItselfIsACycle) {
  kxGroup* const group = Groups(1)[0];
  ByHand::Link(group, group);
  EXPECT_EQ(model->GrpValid(), kxStatInvalid);
}
