// Shells made from polygon meshes and from polylines.
#include <gtest/gtest.h>

#include <climits>
#include <random>
#include <string>
#include <vector>

#include "basic/kxBasic.h"
#include "curve/kxCurve.h"
#include "curve/kxCvSeq.h"
#include "curve/kxPoint.h"
#include "mesh/kxPolygon.h"
#include "mesh/kxPolyln.h"
#include "support/access.h"
#include "support/dump.h"
#include "support/failing_heap.h"
#include "support/raised.h"
#include "support/world.h"
#include "surface/kxSfSet.h"
#include "surface/kxSurface.h"

namespace {

using Indices = std::vector<int>;

// Points that differ in each coordinate.
kxVector At(int i) { return kxVector(i, i * i, -0.5 * i); }

template <class List>  // kxPolygon or kxPolyln
List Over(int pointCount, const Indices& indices) {
  List list;
  for (int i = 0; i < pointCount; ++i) list.AddPnt(At(i));
  for (int i : indices) list.AddIdx(i);
  return list;
}

// The numbers of a loop's points, from its first half on.
Indices Points(const kxLoop* loop) {
  Indices points;
  const kxHalf* half = loop->LpHf();
  do {
    points.push_back(static_cast<int>(half->HfVx()->VxPt()->X()));
    EXPECT_EQ(half->NextHf()->PrevHf(), half);
    EXPECT_EQ(half->HfLp(), loop);
  } while ((half = half->NextHf()) != loop->LpHf());
  return points;
}
std::vector<Indices> Faces(const kxShell* shell) {
  std::vector<Indices> faces;
  for (const kxFace* face : kxRing::All(shell->TopFc())) {
    EXPECT_EQ(face->OutLp(), face->TopLp());
    EXPECT_EQ(face->OutLp()->RingLp(), face->OutLp());
    faces.push_back(Points(face->OutLp()));
  }
  return faces;
}

class GenerateTest : public WorldTest {
 protected:
  ~GenerateTest() noexcept override {}  // arrays may raise when they go

  kxArray<kxSfSet*> Generate(const kxPolygon& mesh) {
    return kx_World->Basic()->GenShl(mesh, static_cast<kxSsType>(2), &points, kxFalse, &surfaces, &used,
                                     &allPoints, model);
  }
  kxArray<kxCvSeq*> Generate(const kxPolyln& lines) {
    return kx_World->Basic()->GenShl(lines, static_cast<kxCsType>(2), &points, model);
  }

  kxModel* const model = NewModel(kxMdlPlain);
  kxArray<kxPoint*> points, allPoints;
  kxArray<kxSurface*> surfaces;
  kxIntAry used;
};

}  // namespace

TEST_F(GenerateTest, AMeshIsClosedByACapAlongEachBoundary) {
  const struct {
    const char* name;
    Indices indices;
    std::vector<Indices> caps;
    int edges;
  } cases[] = {
      {"triangle", {0, 1, 2}, {{0, 2, 1}}, 3},
      {"tetrahedron", {0, 1, 2, -1, 0, 2, 3, -1, 0, 3, 1, -1, 1, 3, 2, -1}, {}, 6},
      {"two triangles", {0, 1, 2, -1, 0, 2, 3, -1}, {{0, 3, 2, 1}}, 5},
      {"two quads", {0, 1, 2, 3, -1, 3, 2, 4, 5, -1}, {{0, 3, 5, 4, 2, 1}}, 7},
      {"separate triangles", {-1, 5, 4, 3, -1, -1, 0, 1, 2, -1, -1}, {{0, 2, 1}, {3, 4, 5}}, 6},
      {"a hole", {0, 1, 4, 3, -1, 1, 2, 5, 4, -1, 2, 0, 3, 5}, {{0, 2, 1}, {3, 4, 5}}, 9},
      {"an edge inside a face", {0, 1, 2, 3, 2}, {{0, 2, 1}}, 4},
      {"both sides", {0, 1, 2, -1, 2, 1, 0}, {}, 3},
      {"unused points", {9, 4, 7}, {{4, 9, 7}}, 3},
  };
  for (const auto& c : cases) {
    SCOPED_TRACE(c.name);
    const kxPolygon mesh = Over<kxPolygon>(10, c.indices);
    const kxArray<kxSfSet*> sets = Generate(mesh);
    ASSERT_EQ(sets.Size(), 1);
    const kxShell* const shell = sets[0]->SsShl();
    EXPECT_EQ(sets[0]->SsType(), 2);
    EXPECT_EQ(model->EndShl(), shell);
    EXPECT_EQ(model->IsValid(), kxStatOk);

    std::vector<Indices> expected;
    bool isNew = true;
    for (int i : c.indices) {
      if (i >= 0 && isNew) expected.emplace_back();
      if (i >= 0) expected.back().push_back(i);
      isNew = i < 0;
    }
    const int polygonCount = static_cast<int>(expected.size());
    expected.insert(expected.end(), c.caps.begin(), c.caps.end());
    EXPECT_EQ(Faces(shell), expected);

    ASSERT_EQ(surfaces.Size(), polygonCount);
    const kxFace* face = shell->TopFc();
    for (const kxSurface* surface : surfaces) {
      EXPECT_EQ(face->FcSf(), surface);
      EXPECT_TRUE(surface->TstAuto());
      face = face->NextFc();
    }
    for (; face; face = face->NextFc()) EXPECT_EQ(face->FcSf(), nullptr);

    EXPECT_EQ(kxRing::All(shell->TopEd()).Size(), c.edges);
    for (const kxEdge* edge : kxRing::All(shell->TopEd())) EXPECT_TRUE(edge->EdCv()->TstAuto());

    ASSERT_EQ(points.Size(), 10);
    ASSERT_EQ(used.Size(), 10);
    int count = 0;
    for (int i = 0; i < 10; ++i) {
      ASSERT_EQ(points[i] != nullptr, used[i] != 0);
      if (!points[i]) continue;
      EXPECT_TRUE(points[i]->PosPrm().IsSame(At(i), 0));
      EXPECT_EQ(allPoints[count++], points[i]);
    }
    EXPECT_EQ(allPoints.Size(), count);
    EXPECT_EQ(kxRing::All(shell->TopVx()).Size(), count);
  }
}

TEST_F(GenerateTest, WhatIsNoShellGivesNothing) {
  const struct {
    const char* name;
    Indices indices;
  } cases[] = {
      {"empty", {}},
      {"separators", {-1, -1, -2}},
      {"two points", {0, 1, -1, 1, 0}},
      {"an index beyond the points", {0, 1, 2, -1, 0, 2, 10}},
      {"the largest index", {0, 1, 2, -1, INT_MAX}},
      {"an edge used twice in one direction", {0, 1, 2, -1, 2, 0, 3}},
      {"an edge of three faces", {0, 1, 2, -1, 1, 0, 3, -1, 0, 1, 4}},
      {"a bow tie", {0, 1, 2, -1, 0, 3, 4}},
      {"two closed fans", {0, 1, 2, -1, 2, 1, 0, -1, 0, 3, 4, -1, 4, 3, 0}},
      {"a face through a point twice", {0, 1, 2, 0, 3, 4}},
      {"a repeated point", {0, 0, 1, 2}},
      {"a face of one point", {0, 1, 2, -1, 3}},
  };
  Generate(Over<kxPolygon>(3, {0, 1, 2}));
  const std::string before = Dump(model);
  for (const auto& c : cases) {
    SCOPED_TRACE(c.name);
    surfaces.Resize(3);
    EXPECT_EQ(Generate(Over<kxPolygon>(10, c.indices)).Size(), 0);
    EXPECT_EQ(surfaces.Size(), 0);
    ASSERT_EQ(points.Size(), 10);
    for (const kxPoint* point : points) EXPECT_EQ(point, nullptr);
    EXPECT_EQ(Dump(model), before);
  }
}

// Random polygons over few points seldom fit together, parts of a sound mesh often do.
TEST_F(GenerateTest, RandomMeshesGiveSoundShellsOrNothing) {
  std::mt19937 random(7);
  const auto below = [&](int n) { return static_cast<int>(random() % n); };
  int made = 0;
  for (int run = 0; run < 2000; ++run) {
    Indices indices;
    constexpr int m = 5, n = 4;  // a torus of quads
    for (int i = 0; i < m * n; ++i) {
      const int right = i / m * m + (i + 1) % m, up = (i + m) % (m * n);
      if (below(8) == 0) continue;
      for (int p : {i, right, (right + m) % (m * n), up, -1}) indices.push_back(p);
    }
    for (int changes = below(3); changes > 0 && !indices.empty(); --changes)
      indices[below(static_cast<int>(indices.size()))] = below(m * n + 2) - 1;

    const kxArray<kxSfSet*> sets = Generate(Over<kxPolygon>(m * n, indices));
    if (sets.Size() == 0) continue;
    ++made;
    const kxShell* const shell = sets[0]->SsShl();
    ASSERT_EQ(shell->IsValid(), kxStatOk);
    const int euler = kxRing::All(shell->TopVx()).Size() - kxRing::All(shell->TopEd()).Size() +
                      kxRing::All(shell->TopFc()).Size();
    ASSERT_EQ(euler % 2, 0);
    ASSERT_EQ(static_cast<int>(Faces(shell).size()), kxRing::All(shell->TopFc()).Size());
  }
  EXPECT_GT(made, 200);
  EXPECT_LT(made, 1800);
}

TEST_F(GenerateTest, AVertexOfManyFacesTakesNoLonger) {
  constexpr int n = 50000;
  kxPolygon mesh;
  mesh.PntResize(n + 1).IdxResize(4 * n);
  for (int i = 0; i < n; ++i) {
    const int triangle[] = {i, (i + 1) % n, n, -1};
    std::copy_n(triangle, 4, &mesh.GetIdx(4 * i));
  }
  ASSERT_EQ(Generate(mesh).Size(), 1);
  EXPECT_EQ(model->MaxFcID(), n + 1);
}

TEST_F(GenerateTest, Wires) {
  const struct {
    const char* name;
    Indices indices;
    std::vector<Indices> faces;  // the newest first
    int vertices, edges;
  } cases[] = {
      {"two chains", {0, 1, 2, -1, 3, 4}, {{3, 4}, {0, 1, 2, 1}}, 5, 3},
      {"a ring", {0, 1, 2, 0}, {{1, 0, 2}, {0, 1, 2}}, 3, 3},
      {"branches", {1, 0, 2, -1, 0, 3}, {{1, 0, 2, 0, 3, 0}}, 4, 3},
      {"a point joined to itself", {5, 5, 5, 6}, {{5, 5, 6, 5}}, 3, 2},
      {"points without edges", {7, -1, 1, 2, -1, 8}, {{1, 2}}, 2, 1},
  };
  for (const auto& c : cases) {
    SCOPED_TRACE(c.name);
    const kxArray<kxCvSeq*> sets = Generate(Over<kxPolyln>(10, c.indices));
    ASSERT_EQ(sets.Size(), 1);
    const kxShell* const shell = sets[0]->CsShl();
    EXPECT_EQ(sets[0]->CsType(), 2);
    EXPECT_EQ(model->EndShl(), shell);
    EXPECT_EQ(model->IsValid(), kxStatOk);
    EXPECT_EQ(Faces(shell), c.faces);
    EXPECT_EQ(kxRing::All(shell->TopVx()).Size(), c.vertices);
    EXPECT_EQ(kxRing::All(shell->TopEd()).Size(), c.edges);
    ASSERT_EQ(points.Size(), 10);
    for (int i = 0; i < 10; ++i) EXPECT_TRUE(!points[i] || points[i]->PosPrm().IsSame(At(i), 0));
  }

  const std::string before = Dump(model);
  EXPECT_EQ(Generate(Over<kxPolyln>(3, {0, -1, 1, -1, 2})).Size(), 0);
  EXPECT_EQ(points.Size(), 3);
  EXPECT_EQ(points[0], nullptr);
  EXPECT_EQ(Raised([&] { Generate(Over<kxPolyln>(3, {0, 1, 2, 3})); }), "Assert");
  EXPECT_EQ(Dump(model), before);
}

TEST_F(GenerateTest, RefusalsLeaveNothingBehind) {
  const kxPolygon mesh = Over<kxPolygon>(4, {0, 1, 2, -1, 0, 2, 3});
  const kxPolyln lines = Over<kxPolyln>(4, {0, 1, 2, 0, 3});
  Generate(mesh);
  Generate(lines);
  const std::string before = Dump(model);
  const auto isUnchanged = [&] { ASSERT_EQ(Dump(model), before); };
  EXPECT_EQ(Raised([&] {
              kx_World->Basic()->GenShl(kxPolygon(), static_cast<kxSsType>(2), &points, kxTrue, model);
            }),
            "InvPolygon");

  // A kind of element without free IDs, met when others have been made.
  for (kxElType type : {kxElPtData, kxElHalf, kxElCurve, kxElFace}) {
    int& max = kxTestAccess::MaxID(model, type);
    const int former = std::exchange(max, INT_MAX - 1);
    EXPECT_EQ(Raised([&] { Generate(mesh); }), "Overflow");
    EXPECT_EQ(Raised([&] { Generate(lines); }), "Overflow");
    EXPECT_EQ(max, INT_MAX - 1);
    max = former;
    isUnchanged();
  }

  // Each success stays, so it ends the loop.
  EXPECT_GT(FailEachAllocation([&] { Generate(mesh); }, isUnchanged), 40);
  kx_World->Basic()->EraseShl(model->EndShl());
  const std::string after = Dump(model);
  EXPECT_GT(FailEachAllocation([&] { Generate(lines); }, [&] { ASSERT_EQ(Dump(model), after); }), 30);

  kxModel* const logged = NewModel(kxMdlHistory);
  for (const auto& run : std::vector<std::function<void()>>{
           [&] { kx_World->Basic()->GenShl(mesh, static_cast<kxSsType>(2), &points, kxFalse, logged); },
           [&] { kx_World->Basic()->GenShl(lines, static_cast<kxCsType>(2), &points, logged); }})
    EXPECT_EQ(Raised(run), "Assert");
}
