/*
 * Joins, shares, copies and moves small meshes and polylines, and counts live caches to see who
 * owns what. The helpers build parabola points whose X is their own number, so a test can tell
 * from a coordinate where a point or normal came from. An index list ends each polygon with -1,
 * and joining has to shift the other entries by the points already there. Refused joins are
 * followed by checks that the target kept its old sizes.
 */
#include "mesh/kxPolygon.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <vector>

#include "foundation/kxMatrix.h"
#include "mesh/kxPolyln.h"

namespace {

// A cache that counts the living ones.
class Counted : public kxCache {
 public:
  Counted() { ++alive; }
  // Copy makes a fresh object because the implicit copy constructor wouldn't raise the count,
  // while this destructor would still lower it.
  ~Counted() override { --alive; }
  kxCache* Copy() const override { return new Counted; }
  // Shared by the tests, which compare it with absolute numbers, so each one has to bring it back
  // to 0.
  static inline int alive = 0;
};

kxArray<kxVector> Points(int n, double z = 0) {
  kxArray<kxVector> points(n);
  for (int i = 0; i < n; ++i) points[i] = kxVector(i, i * i, z);
  return points;
}

kxIntAry Indices(std::initializer_list<int> list) {
  return kxIntAry(list.begin(), static_cast<int>(list.size()), 0);
}

std::vector<int> Indices(kxPolygon& mesh) { return {mesh.GetIdx_().begin(), mesh.GetIdx_().end()}; }
std::vector<int> Indices(kxPolyln& line) { return {line.GetIdx_().begin(), line.GetIdx_().end()}; }

const kxIntAry triangle = Indices({0, 1, 2, -1});

// A triangle with the given flags.
kxPolygon Triangle(int flags) {
  // Masking leaves the bit's own value, not 1, so the constructor has to take any nonzero value as
  // set.
  return kxPolygon(Points(3), triangle, flags & kxPolygon::Ccw, flags & kxPolygon::Cvx,
                   flags & kxPolygon::Fan, flags & kxPolygon::Strip);
}

// A triangle with two normals, addressed by their own index list.
kxPolygon Indexed() {
  // Corners 0, 1 and 2 take normals 1, 0 and 1, whose X is 1, 0 and 1. The -1 stands where the
  // triangle's own list has it.
  const kxIntAry normals = Indices({1, 0, 1, -1});
  return kxPolygon(Points(3), triangle, Points(2, 1), {}, normals, {}, kxTrue, kxTrue, kxFalse, kxFalse);
}

}  // namespace

TEST(Polygon, AppendJoinsPointsIndicesAndFlags) {
  constexpr int plain = kxPolygon::Ccw | kxPolygon::Cvx;
  // Ccw must agree on both sides. Cvx survives only if both have it, while Fan carries over. A
  // result with Fan or Strip but without Cvx is refused, as in the last two rows.
  struct {
    int first, second, result;  // flags; -1: the meshes don't go together
  } cases[] = {
      {plain, plain, plain},
      {plain, plain | kxPolygon::Fan, plain | kxPolygon::Fan},
      {plain, kxPolygon::Ccw, kxPolygon::Ccw},
      {plain, kxPolygon::Cvx, -1},
      {kxPolygon::Ccw, plain | kxPolygon::Fan, -1},
      {plain | kxPolygon::Strip, kxPolygon::Ccw, -1},
  };
  for (const auto& c : cases) {
    kxPolygon mesh = Triangle(c.first);
    if (c.result < 0) {
      EXPECT_THROW(mesh.Append(Triangle(c.second)), NIMOKBInputError);
      EXPECT_EQ(mesh.GetFlag_(), c.first);
      EXPECT_EQ(mesh.PntSize(), 3);
      continue;
    }
    mesh.Append(Triangle(c.second));
    EXPECT_EQ(mesh.GetFlag_(), c.result);
    EXPECT_EQ(mesh.PntSize(), 6);
    // The second 0, 1, 2 moves up by the three points before it; the separator stays -1.
    EXPECT_EQ(Indices(mesh), (std::vector<int>{0, 1, 2, -1, 3, 4, 5, -1}));
  }
}

TEST(Polygon, AppendWithAnEmptyMesh) {
  kxPolygon mesh;
  mesh.Append(Indexed());
  EXPECT_EQ(Indices(mesh), (std::vector<int>{0, 1, 2, -1}));
  EXPECT_EQ(mesh.NormSize(), 2);
  // Nothing is added here, yet the error mark still passes to the target.
  mesh.Append(kxPolygon().SetErr());
  EXPECT_EQ(mesh.PntSize(), 3);
  EXPECT_TRUE(mesh.TstErr());
}

TEST(Polygon, AppendKeepsEachNormalWithItsCorner) {
  const kxPolygon perPoint(Points(3), triangle, Points(3, 2), kxTrue, kxTrue, kxFalse, kxFalse);
  kxPolygon mesh = perPoint.Copy();
  mesh.Append(perPoint);
  // With one normal per point on both sides, the point indices serve for the normals too, so no
  // second list arises.
  EXPECT_EQ(mesh.NormSize(), 6);
  EXPECT_EQ(mesh.NormIdxSize(), 0);

  // The indexed triangle forces an index list on the whole mesh, also for the corners that had
  // none. Three triangles join the first, after which the mesh of 12 points is appended to itself,
  // giving 24.
  mesh.Append(Indexed()).Append(perPoint).Append(mesh);
  EXPECT_EQ(mesh.PntSize(), 24);
  ASSERT_EQ(mesh.NormIdxSize(), mesh.IdxSize());
  for (int i = 0; i < mesh.IdxSize(); ++i) {
    if (i % 4 == 3) {
      EXPECT_EQ(mesh.GetNormIdx(i), -1);
      continue;
    }
    const kxVector& normal = mesh.GetNorm(mesh.GetNormIdx(i));
    // The third triangle of each four is the indexed one: i = 25 lies in triangle 6, 6 % 4 is 2,
    // and (25 + 1) % 2 expects X = 0, as the second entry of its list says.
    const bool indexed = i / 4 % 4 == 2;
    EXPECT_EQ(normal.X(), indexed ? (i + 1) % 2 : i % 4);
    EXPECT_EQ(normal.Z(), indexed ? 1 : 2);
  }
  EXPECT_THROW(mesh.Append(Triangle(kxPolygon::Ccw | kxPolygon::Cvx)), NIMOKBInputError);
}

TEST(Polygon, AppendRefusesInconsistentMeshes) {
  kxPolygon mesh = Triangle(3);
  // One normal for three points, and no list to share it out.
  kxPolygon tooFewNormals = Triangle(3).AddNorm(kxVector(0, 0, 1));
  kxPolygon badIndex = Triangle(3).AddIdx(3);
  kxPolygon badSeparator = Triangle(3).AddIdx(-5);
  kxPolygon noIndices = Triangle(3).ClrIdx();
  kxPolygon cached = Triangle(3);
  // A mesh that carries a cache is refused as well, though its points and indices are sound.
  cached.GetCachePtr_() = new kxCacheInt;
  for (const kxPolygon& other : {tooFewNormals, badIndex, badSeparator, noIndices, cached}) {
    EXPECT_THROW(mesh.Append(other), NIMOKBInternalError);
    EXPECT_EQ(mesh.IdxSize(), 4);
  }
}

TEST(Polygon, CopiesShareUntilCopied) {
  kxPolygon mesh = Indexed();
  mesh.GetCachePtr_() = new Counted;
  kxPolygon shared = mesh;
  kxPolygon own = mesh.Copy();
  // One cache is held by mesh and shared together, the other was made by Copy.
  EXPECT_EQ(Counted::alive, 2);
  shared.GetPnt(0) = kxVector(7, 7, 7);
  shared.GetNormIdx(0) = 0;
  EXPECT_EQ(mesh.GetPnt(0).X(), 7);
  EXPECT_EQ(mesh.GetNormIdx(0), 0);
  EXPECT_EQ(own.GetPnt(0).X(), 0);
  EXPECT_EQ(own.GetNormIdx(0), 1);

  // Clear empties the arrays and lets go of the cache, but the flags stay.
  mesh.SetFan().Clear();
  EXPECT_TRUE(mesh.TstFan());
  EXPECT_EQ(mesh.PntSize() + mesh.IdxSize() + mesh.NormSize() + mesh.NormIdxSize(), 0);
  EXPECT_EQ(Counted::alive, 2);  // shared still holds the first
  shared.Clear();
  own.Clear();
  EXPECT_EQ(Counted::alive, 0);
}

TEST(Polygon, TransMovesPointsAndTurnsNormals) {
  kxPolygon mesh(Points(3), triangle, Points(3, 1), kxTrue, kxTrue, kxFalse, kxFalse);
  mesh.Trans(kxMatrix().Move(kxVector(1, 2, 3)));
  EXPECT_TRUE(mesh.GetPnt(0).IsSame(kxVector(1, 2, 3), 0));
  // A shift must leave directions alone; treated as a point, this normal would become (1, 2, 4).
  EXPECT_TRUE(mesh.GetNorm(0).IsSame(kxVector(0, 0, 1), 0));
}

TEST(Polyln, AppendShiftsIndices) {
  kxPolyln line(Points(3), triangle);
  line.Append(kxPolyln(Points(2), Indices({1, 0, -1})));
  EXPECT_EQ(line.PntSize(), 5);
  EXPECT_EQ(Indices(line), (std::vector<int>{0, 1, 2, -1, 4, 3, -1}));
  // For two points the valid entries are 0, 1 and the separator -1, so these values lie just
  // outside on either side.
  for (int bad : {-2, 2}) {
    EXPECT_THROW(line.Append(kxPolyln(Points(2), Indices({0, bad, -1}))), NIMOKBInternalError);
    EXPECT_EQ(line.PntSize(), 5);
  }
}

TEST(Polyln, ACacheLivesAsLongAsItsLastHolder) {
  {
    kxPolyln line(Points(2), Indices({0, 1, -1}));
    line.GetCachePtr_() = new Counted;
    kxPolyln shared;
    {
      kxPolyln first = line;
      shared = first;
      // Of three holders, line lets go here and first at the end of the block, which leaves shared
      // alone.
      line.Clear();
    }
    EXPECT_EQ(Counted::alive, 1);
    EXPECT_FALSE(kxIsObject<kxCache>(line.Copy().GetCachePtr_()));
  }
  EXPECT_EQ(Counted::alive, 0);
}

TEST(Cache, CopiesStartWithoutHolders) {
  kxPtr<kxCacheInt> cache(new kxCacheInt);
  cache->Data_() = Indices({1, 2, 3});
  const kxPtr<kxCacheInt> copy(static_cast<kxCacheInt*>(cache->Copy()));
  // The copy constructor shares the array but must not take over the count of holders, or this
  // object would outlive its last pointer.
  const kxPtr<kxCacheInt> sharing(new kxCacheInt(*cache));
  const kxPtr<kxCacheInt> empty(static_cast<kxCacheInt*>(cache->Instance()));
  cache->Data_()[0] = 9;
  EXPECT_EQ(copy->Data_()[0], 1);
  EXPECT_EQ(sharing->Data_()[0], 9);
  EXPECT_EQ(empty->Data_().Size(), 0);
  *cache = *copy;  // leaves the holders of both alone
  EXPECT_EQ(cache->Data_()[0], 1);
  auto* held = new kxCacheInt;
  held->IncRefCnt();
  // The destructor itself throws while a holder is counted, so it must be declared
  // noexcept(false); otherwise the program would end before the exception could be caught.
  EXPECT_THROW(delete held, NIMOKBInternalError);
}
