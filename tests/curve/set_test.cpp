/*
 * Checks the curve set of a shell: how it classifies the shell's edges as open, closed, branched
 * or irregular, and how it is tied to its shell and model. The shells are put together by hand,
 * with AddWire laying loops along wires, and get their set afterwards through Give. Some tests
 * break a link on purpose and must mend it before the fixture deletes the model.
 */
#include <gtest/gtest.h>

#include <vector>

#include "curve/kxCvSeq.h"
#include "element/kxAtData.h"
#include "support/by_hand.h"
#include "support/raised.h"
#include "support/world.h"

using ByHand = kxTestAccess::ByHand;

class CurveSetTest : public WorldTest {
 protected:
  CurveSetTest() : model(ByHand::Model()) {}
  ~CurveSetTest() override { ByHand::Delete(model); }

  // Adds a loop that runs along a wire through n new vertices, from corner to corner and round to the first.
  // Each edge is passed twice, once in each direction.
  static void AddWire(kxShell* shell, int n, const std::vector<int>& corners) {
    std::vector<kxVertex*> vertices;
    for (int i = 0; i < n; ++i) {
      vertices.push_back(ByHand::Make<kxVertex>(shell));
      ByHand::Place(vertices.back(), kxVector(i, 0, 0));
    }
    kxLoop* const loop = ByHand::Face(shell)->OutLp();
    std::vector<kxHalf*> halves;
    const std::size_t size = corners.size();
    for (std::size_t i = 0; i < size; ++i) {
      halves.push_back(ByHand::Half(loop, vertices[corners[i]]));
      for (std::size_t j = 0; j < i; ++j) {
        // Half i runs from corner i to the next one, with the last returning to the first. It
        // pairs with an earlier half that runs the opposite way. For 0, 1, 2, 1 the halves are
        // 0-1, 1-2, 2-1 and 1-0, so the third pairs with the second and the fourth with the first:
        // two edges.
        if (corners[j] != corners[(i + 1) % size] || corners[j + 1] != corners[i]) continue;
        kxEdge* const edge = ByHand::Make<kxEdge>(shell);
        kxTestAccess::Left(edge) = halves[j];
        kxTestAccess::Right(edge) = halves[i];
        kxTestAccess::Edge(halves[i]) = kxTestAccess::Edge(halves[j]) = edge;
      }
    }
  }

  kxModel* const model;
};

TEST_F(CurveSetTest, ClassifiesTheWire) {
  using Corners = std::vector<int>;
  // Each wire gives its number of vertices and its corners. In 0, 1, 0, 2, 0, 3 three edges meet
  // at vertex 0, which makes one branch and three ends. A lone vertex counts as isolated just
  // beside a wire; by itself it is an open set.
  const struct {
    std::vector<std::pair<int, Corners>> wires;
    kxCsStat stat;
    int ends, branches, isolated;
  } cases[] = {
      {{}, kxCsOpen, 0, 0, 0},
      {{{1, {0}}}, kxCsOpen, 0, 0, 0},  // one vertex, no edge
      {{{3, {0, 1, 2, 1}}}, kxCsOpen, 2, 0, 0},
      {{{4, {0, 1, 0, 2, 0, 3}}}, kxCsBranched, 3, 1, 0},
      {{{2, {0, 1}}, {1, {0}}}, kxCsIrregular, 2, 0, 1},
  };
  for (const auto& c : cases) {
    kxShell* const shell = ByHand::Make<kxShell>(model);
    for (const auto& [n, corners] : c.wires) AddWire(shell, n, corners);
    const kxCvSeq* const set = ByHand::Give<kxCvSeq>(shell, 2);
    kxArray<kxPoint*> ends(5), branches(5), isolated(5);
    EXPECT_EQ(set->CsStat(&ends, &branches, &isolated), c.stat);
    EXPECT_EQ(ends.Size(), c.ends);
    EXPECT_EQ(branches.Size(), c.branches);
    EXPECT_EQ(isolated.Size(), c.isolated);
    EXPECT_EQ(set->CsStat(nullptr, nullptr, nullptr), c.stat);
  }

  kxShell* const ring = ByHand::Lamina(model, {{0, 0, 0}, {1, 0, 0}, {0, 1, 0}});
  EXPECT_EQ(ByHand::Give<kxCvSeq>(ring, 2)->CsStat(nullptr, nullptr, nullptr), kxCsClosed);

  kxShell* const apart = ByHand::Make<kxShell>(model);
  for (int i = 0; i < 2; ++i) AddWire(apart, 2, {0, 1});
  const kxCvSeq* const set = ByHand::Give<kxCvSeq>(apart, 2);
  // Two wires without a common vertex fit none of the classes, so the call raises an error.
  EXPECT_EQ(Raised([&] { set->CsStat(nullptr, nullptr, nullptr); }), "Assert");
}

TEST_F(CurveSetTest, BelongsToItsShell) {
  std::vector<kxCvSeq*> sets;
  for (int i = 0; i < 4; ++i) {
    kxShell* const shell = ByHand::Dot(model, kxVector(i, 0, 0));
    // A shell with a set of another kind stands between the two curve sets. NextCs and PrevCs must
    // pass over it.
    if (i == 2) ByHand::Give<kxSfSet>(shell, 0);
    if (i == 1 || i == 3) sets.push_back(ByHand::Give<kxCvSeq>(shell, i - 1));
  }
  // The newest shell is the first of the model.
  EXPECT_EQ(sets[1]->NextCs(), sets[0]);
  EXPECT_EQ(sets[0]->NextCs(), nullptr);
  EXPECT_EQ(sets[0]->PrevCs(), sets[1]);
  EXPECT_EQ(sets[1]->PrevCs(), nullptr);
  EXPECT_EQ(sets[1]->CsType(), 2);
  EXPECT_EQ(sets[1]->CsMdl(), model);
  EXPECT_EQ(sets[1]->IsValid(), kxStatOk);
  EXPECT_EQ(sets[1]->BndBox(kxBoxPoints).MinPnt().X(), 3);

  kxShell* const shell = sets[1]->CsShl();
  // The set hands the attribute on to the shell that carries it.
  sets[1]->SetAttr(new kxAtInt("S!Shared0"), 0);
  EXPECT_TRUE(kxIsObject<kxAtData>(shell->GetAttr("S!Shared0")));

  kxTestAccess::Set(shell) = nullptr;
  EXPECT_EQ(Raised([&] { sets[1]->IsValid(); }), "Destroyed");
  // The link must be back before the fixture deletes the model.
  kxTestAccess::Set(shell) = sets[1];
}

TEST_F(CurveSetTest, MayBelongToTheModelAlone) {
  // Registered but without an owner, the set counts as destroyed. With the model as owner it is
  // merely incomplete: it has no shell, so it has no neighbours, and asking for its box or its
  // class raises an error.
  kxCvSeq* const set = kxTestAccess::Register(model, kxTestAccess::New<kxCvSeq>());
  EXPECT_EQ(Raised([&] { set->IsValid(); }), "Destroyed");
  kxTestAccess::Owner(set) = model;
  EXPECT_EQ(set->IsValid(), kxStatIncomplete);
  EXPECT_EQ(set->CsShl(), nullptr);
  EXPECT_EQ(set->NextCs(), nullptr);
  EXPECT_EQ(Raised([&] { set->BndBox(kxBoxPoints); }), "Assert");
  EXPECT_EQ(Raised([&] { set->CsStat(nullptr, nullptr, nullptr); }), "Assert");
  // No shell will delete this set, so it is released by hand: the owner goes first, then the
  // registration, then the object.
  kxTestAccess::Owner(set) = nullptr;
  kxTestAccess::Unregister(model, set);
  kxTestAccess::Delete(set);
}
