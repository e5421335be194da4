// Shells from polylines, and from polygons with holes.
#include "mesh/kxPolygon.h"
#include "mesh/kxPolyln.h"
#include "scene.h"

namespace {

// Of builds the input: ten fixed points in the plane z = 0 and a list of indices in which negative
// numbers end the runs. The tests pass it to GenShl and compare the numbers of vertices, edges,
// faces, loops and shells, in that order. WatchedHeap stands first among the bases, so it is set
// up before EulerTest and taken down after it.
class Generate : WatchedHeap, public EulerTest {
 protected:
  Generate() : EulerTest(kxMdlPlain) {}

  template <class Indexed>
  static Indexed Of(const std::vector<int>& indices) {
    Indexed indexed;
    for (int i = 0; i < 10; ++i) indexed.AddPnt(kxVector(i, i * i % 7, 0));
    for (const int index : indices) indexed.AddIdx(index);
    return indexed;
  }
};

}  // namespace

TEST_F(Generate, HolesBecomeRingsAndLoosePartsAreTiedTogether) {
  // -1 ends a face, and -2 says that the next run is a hole in the same face. Sides that no run
  // names get faces too: a quadrilateral with a triangular hole has one face with 2 loops in front
  // and a back face for each of the 2 runs, so 3 faces and 4 loops. In the last case the run 6, 5,
  // 4 takes the place of one of the back faces, and the counts stay the same.
  const struct {
    std::vector<int> indices;
    std::vector<int> loops;  // of the face of each run; 0: it has none
    Counts counts;
  } cases[] = {{{0, 1, 2, 3, -1}, {1}, {4, 4, 2, 2, 1}},
               {{0, 1, 2, 3, -1, 4, 5, 6, -1}, {1, 1}, {7, 7, 3, 4, 1}},
               {{0, 1, 2, 3, -2, 4, 5, 6, -1}, {2, 0}, {7, 7, 3, 4, 1}},
               {{0, 1, 2, 3, -2, 4, 5, 6, -2, 7, 8, 9, -1}, {3, 0, 0}, {10, 10, 4, 6, 1}},
               {{0, 1, 2, 3, -1, 4, 5, 6, -2, 7, 8, 9, -1}, {1, 2, 0}, {10, 10, 4, 6, 1}},
               {{0, 1, 2, 3, -2, 4, 5, 6, -1, 6, 5, 4, -1}, {2, 0, 1}, {7, 7, 3, 4, 1}}};
  for (const auto& [indices, loops, counts] : cases) {
    SCOPED_TRACE(testing::PrintToString(indices));
    kxPolygon mesh = Of<kxPolygon>(indices);
    kxArray<kxPoint*> points;
    // These nine entries must be gone after the call, as found has to be just as long as the list
    // of runs.
    kxArray<kxSurface*> surfaces(9);
    const kxArray<kxSfSet*> sets = euler->GenShl(mesh, kxSsAll, &points, &surfaces, kxFalse);
    EXPECT_EQ(Calls(), "");
    ASSERT_EQ(sets.Size(), 1);
    std::vector<int> found;
    for (const kxSurface* surface : surfaces)
      found.push_back(surface ? kxRing::Count(surface->SfFc()->TopLp()) : 0);
    EXPECT_EQ(found, loops);
    EXPECT_EQ(Count(), counts);
    // A point has its entry even if no run uses it: the first case uses 4 of the 10.
    EXPECT_TRUE(points.Size() == 10 && Near(points[3]->PosPrm(), mesh.GetPnt(3)));
    EXPECT_EQ(std::vector(mesh.GetIdx_().begin(), mesh.GetIdx_().end()), indices);
    EXPECT_EQ(model->IsValid(), kxStatOk);
    euler->DelShl(sets[0]->SsShl());
    // Drops what the deletion recorded, or the next case would find it.
    Calls();
  }
}

// Closed parts have no face to tie them by. They stay together when a ring of one of them is opened.
TEST_F(Generate, ClosedPartsStayInOneShell) {
  const kxPolygon mesh = Of<kxPolygon>({0, 1, 2, -1, 2, 1, 0, -1, 3, 4, 5, -1, 5, 4, 3, -1});
  kxArray<kxSurface*> surfaces;
  euler->GenShl(mesh, kxSsAll, nullptr, &surfaces, kxFalse);
  kxLoop* const loop = surfaces[1]->SfFc()->OutLp();
  // The loop becomes a ring of the first face and then a face again, so faces and loops are back
  // at 4 each.
  euler->Kfmrh(surfaces[0]->SfFc(), loop);
  euler->Mfkrh(loop);
  EXPECT_EQ(Count(), (Counts{6, 6, 4, 4, 1}));
}

TEST_F(Generate, LooseWiresShareOneFace) {
  const kxPolyln lines = Of<kxPolyln>({0, 1, 2, -1, 3, 4, -1, 5, 6, 7, 5, -1});
  EXPECT_EQ(euler->GenShl(lines, kxCsBezier, nullptr, nullptr)[0]->CsType(), kxCsBezier);
  // The two open wires have one loop each and the closed one has two, which makes 4. Three of them
  // lie in the shared face, and the fourth bounds the inside of 5, 6, 7.
  EXPECT_EQ(Count(), (Counts{8, 6, 2, 4, 1}));
  EXPECT_EQ(model->IsValid(), kxStatOk);
}

TEST_F(Generate, WhatMakesNoShellLeavesNothing) {
  const auto refusal = [&](const kxPolygon& mesh, int type) {
    return Refusal(
        [&] { EXPECT_EQ(euler->GenShl(mesh, kxSsType{type}, nullptr, nullptr, kxFalse).Size(), 0); });
  };
  // An empty run at the start, a hole announced but not given, a run without an end, an empty run
  // in between, and an end other than -1 and -2.
  const std::vector<int> brokenRuns[] = {{-1, 0, 1, 2, -2, 3, 4, 5, -1},
                                         {0, 1, 2, -2, 3, 4, 5, -2},
                                         {0, 1, 2, -2, 3, 4, 5},
                                         {0, 1, 2, -2, -2, 3, 4, 5, -1},
                                         {0, 1, 2, -2, 3, 4, 5, -3, 6, 7, 8, -1}};
  for (const auto& indices : brokenRuns) EXPECT_EQ(refusal(Of<kxPolygon>(indices), 2), "Assert");
  EXPECT_EQ(refusal(Of<kxPolygon>({0, 1, 2, -2, 0, 1, 3, -1}), 2), "");  // an edge twice in one direction

  const kxPolygon triangle = Of<kxPolygon>({0, 1, 2, -1});
  const kxPolyln line = Of<kxPolyln>({0, 1, -1});
  for (const int type : {-1, 0, 3}) {
    EXPECT_EQ(refusal(triangle, type), "Assert");
    EXPECT_EQ(Refusal([&] { euler->GenShl(line, kxCsType{type}, nullptr, nullptr); }), "Assert");
  }
  EXPECT_EQ(refusal(triangle.Copy().AddNorm(kxVector(0, 0, 1)), 2), "Assert");
  kxArray<kxCurve*> curves;
  EXPECT_EQ(Refusal([&] { euler->GenShl(line, kxCsAll, nullptr, &curves); }), "Assert");
}

// There is no history to take it back: a shell that was begun stays, and is valid.
TEST_F(Generate, WithoutMemoryLeavesAValidModel) {
  const kxPolygon mesh = Of<kxPolygon>({0, 1, 2, 3, -2, 4, 5, 6, -1, 7, 8, 9, -1});
  const kxPolyln lines = Of<kxPolyln>({0, 1, 2, -1, 3, 4, -1, 5, 6, 7, 5, -1});
  const auto clear = [&] {
    EXPECT_EQ(kx_World->IsValid(), kxStatOk);
    while (model->TopShl()) euler->DelShl(model->TopShl());
  };
  EXPECT_GT(FailEachAllocation([&] { euler->GenShl(mesh, kxSsAll, nullptr, nullptr, kxFalse); }, clear, true),
            0);
  // The last attempt had all its memory, so its shell is still there: 4 + 3 + 3 vertices, 2 faces
  // in front and 2 behind.
  EXPECT_EQ(Count(), (Counts{10, 10, 4, 6, 1}));
  clear();
  EXPECT_GT(FailEachAllocation([&] { euler->GenShl(lines, kxCsAll, nullptr, nullptr); }, clear, true), 0);
  EXPECT_EQ(Count(), (Counts{8, 6, 2, 4, 1}));
}
