#include "surface/kxSfSet.h"

#include <gtest/gtest.h>

#include <map>
#include <vector>

#include "element/kxAtData.h"
#include "support/by_hand.h"
#include "support/raised.h"
#include "support/world.h"

using Access = kxTestAccess;
using ByHand = kxTestAccess::ByHand;

class SurfaceSetTest : public WorldTest {
 protected:
  SurfaceSetTest() : model(ByHand::Model()) {}
  ~SurfaceSetTest() override { ByHand::Delete(model); }

  // A shell of faces, each given by the numbers of its vertices; neighbours run along their common edge in
  // opposite directions. The first faces carry surfaces.
  kxShell* Shell(const std::vector<std::vector<int>>& faces, int surfaces) {
    kxShell* const shell = ByHand::Make<kxShell>(model);
    std::map<int, kxVertex*> vertices;
    std::map<std::pair<int, int>, kxHalf*> halves;
    for (const std::vector<int>& corners : faces) {
      kxFace* const face = ByHand::Face(shell);
      if (surfaces-- > 0) ByHand::Cover(face, kxSurface());
      for (std::size_t i = 0; i < corners.size(); ++i) {
        const int from = corners[i], to = corners[(i + 1) % corners.size()];
        if (!vertices[from])
          ByHand::Place(vertices[from] = ByHand::Make<kxVertex>(shell), kxVector(from, 0, 0));
        kxHalf* const half = halves[{from, to}] = ByHand::Half(face->OutLp(), vertices[from]);
        if (kxHalf* const mate = halves[{to, from}]) {
          kxEdge* const edge = ByHand::Make<kxEdge>(shell);
          Access::Edge(half) = Access::Edge(mate) = edge;
          Access::Left(edge) = mate;
          Access::Right(edge) = half;
        }
      }
    }
    return shell;
  }
  static kxSfSet* Set(kxShell* shell) { return ByHand::Give<kxSfSet>(shell, 2); }

  kxModel* const model;
};

TEST_F(SurfaceSetTest, TellsSkinsFromSheets) {
  struct Case {
    std::vector<std::vector<int>> faces;
    int surfaces;
    kxSsStat stat;
    std::vector<int> pinched;
  };
  const std::vector<std::vector<int>> tetrahedron = {{0, 1, 2}, {0, 2, 3}, {0, 3, 1}, {1, 3, 2}};
  const Case cases[] = {{tetrahedron, 4, kxSsClosed, {}},
                        {tetrahedron, 3, kxSsOpen, {}},
                        {tetrahedron, 1, kxSsIrregular, {}},  // an edge without surface on either side
                        {{{0, 1, 2}, {0, 3, 4}, {0, 2, 1, 0, 4, 3}}, 2, kxSsPinched, {0}}};
  for (const Case& c : cases) {
    const kxSfSet* const set = Set(Shell(c.faces, c.surfaces));
    EXPECT_EQ(set->SsStat(nullptr, nullptr, nullptr), c.stat);
    kxArray<kxPoint*> pinched(3), loose(3);
    kxArray<kxCurve*> free(3);
    EXPECT_EQ(set->SsStat(&pinched, &loose, &free), c.stat);
    ASSERT_EQ(pinched.Size(), static_cast<int>(c.pinched.size()));
    for (int i = 0; i < pinched.Size(); ++i) EXPECT_EQ(pinched[i]->PosPrm().X(), c.pinched[i]);
    EXPECT_EQ(loose.Size() + free.Size(), 0);
  }
}

TEST_F(SurfaceSetTest, ListsFreeCurvesAndLoosePoints) {
  kxShell* const bare = ByHand::Lamina(model, {{0, 0, 0}, {1, 0, 0}, {0, 1, 0}});
  kxArray<kxCurve*> free;
  EXPECT_EQ(Set(bare)->SsStat(nullptr, nullptr, &free), kxSsIrregular);
  ASSERT_EQ(free.Size(), 3);
  EXPECT_EQ(free[0], bare->TopEd()->EdCv());

  kxShell* const dot = ByHand::Dot(model, {1, 2, 3});
  kxArray<kxPoint*> loose;
  EXPECT_EQ(Set(dot)->SsStat(nullptr, &loose, nullptr), kxSsIrregular);
  ASSERT_EQ(loose.Size(), 1);
  EXPECT_EQ(loose[0], dot->TopVx()->VxPt());
}

TEST_F(SurfaceSetTest, HasTheAttributesAndTheOrderOfItsShells) {
  kxShell* const first = ByHand::Dot(model, {0, 0, 0});
  kxShell* const wire = ByHand::Dot(model, {1, 0, 0});
  kxShell* const last = ByHand::Dot(model, {2, 0, 0});
  kxSfSet* const a = Set(first);
  ByHand::Give<kxCvSeq>(wire, 2);
  kxSfSet* const b = Set(last);
  EXPECT_EQ(a->SsShl(), first);
  EXPECT_EQ(a->SsMdl(), model);
  EXPECT_EQ(a->SsType(), 2);
  EXPECT_EQ(a->IsValid(), kxStatOk);
  EXPECT_EQ(b->NextSs(), a);  // the newest shell heads the ring
  EXPECT_EQ(a->PrevSs(), b);
  EXPECT_EQ(a->NextSs(), nullptr);
  EXPECT_EQ(b->PrevSs(), nullptr);

  kxAtInt* const mark = new kxAtInt("S!TestAt");
  a->SetAttr(mark, 0);
  EXPECT_EQ(first->GetAttr("S!TestAt"), mark);
  first->DelAttr("S!TestAt", 0);
  EXPECT_FALSE(a->GetAttr("S!TestAt"));
}
