// Nearest points on meshes and polylines, and finding points again.
#include <gtest/gtest.h>

#include <cmath>
#include <random>
#include <vector>

#include "mesh/kxPointFinder.h"
#include "mesh/kxPolygon.h"
#include "mesh/kxPolyln.h"
#include "support/raised.h"

namespace {

// Builds a mesh or a polyline from points and an index list, in which a negative index ends a
// triangle or a run.
template <class Shape>
Shape Make(std::initializer_list<kxVector> points, std::initializer_list<int> indices) {
  Shape shape;
  for (const kxVector& point : points) shape.AddPnt(point);
  for (const int index : indices) shape.AddIdx(index);
  return shape;
}

// A point to ask for, with the nearest point expected and its position: the place in the index
// list where the triangle or segment that was hit begins.
struct Query {
  const char* name;
  kxVector p, nearest;
  int position;
};

template <class Shape>
void Expect(const Shape& shape, std::initializer_list<Query> queries) {
  for (const Query& query : queries) {
    SCOPED_TRACE(query.name);
    kxVector nearest;
    int position = -1;
    EXPECT_NEAR(shape.DistPnt(query.p, &nearest, &position), (query.p - query.nearest).Length(), 1e-12);
    EXPECT_TRUE(nearest.IsSame(query.nearest, 1e-12));
    EXPECT_EQ(position, query.position);
  }
}

TEST(Nearest, OnAMesh) {
  // The triangles begin at positions 0, 4 and 8, with -4 ending one just as -1 does. The first two
  // share the diagonal from (0, 0) to (4, 4), where the earlier one wins; the last has its corners
  // on one line.
  const kxPolygon mesh =
      Make<kxPolygon>({{0, 0, 0}, {4, 0, 0}, {4, 4, 0}, {0, 4, 0}, {9, 0, 0}, {10, 0, 0}, {12, 0, 0}},
                      {0, 1, 2, -1, 0, 2, 3, -4, 4, 5, 6, -1});
  Expect(mesh, {{"above the first", {3, 1, 2}, {3, 1, 0}, 0},
                {"below the second", {1, 3, -2}, {1, 3, 0}, 4},
                {"as near to both", {2, 2, 1}, {2, 2, 0}, 0},
                {"beside a side", {-1, 2, 1}, {0, 2, 0}, 4},
                {"beyond a corner", {5, 6, 1}, {4, 4, 0}, 0},
                {"a triangle without area", {11, 1, 0}, {11, 0, 0}, 8}});
}

TEST(Nearest, OnAPolyline) {
  // The first run has segments at positions 0 and 1, the second a segment without length at 4.
  // Were the runs joined, the last query would lie on the line and its distance would be 0 instead
  // of 1.
  const kxPolyln line =
      Make<kxPolyln>({{0, 0, 0}, {2, 0, 0}, {2, 2, 0}, {6, 2, 0}, {6, 2, 0}}, {0, 1, 2, -1, 3, 4, -1});
  Expect(line, {{"the second segment", {3, 1, 0}, {2, 1, 0}, 1},
                {"a corner belongs to the first", {3, -1, 0}, {2, 0, 0}, 0},
                {"runs are not joined", {5, 2, 0}, {6, 2, 0}, 4}});
}

TEST(Nearest, NothingIsInfinitelyFar) {
  int position = 0;
  // Without a triangle or segment the position is set to -1, and both results may be left out by
  // passing null.
  EXPECT_EQ(kxPolygon().DistPnt({1, 2, 3}, nullptr, &position), INFINITY);
  EXPECT_EQ(position, -1);
  EXPECT_EQ(Make<kxPolyln>({}, {-1, -1}).DistPnt({1, 2, 3}, nullptr, nullptr), INFINITY);
}

TEST(Nearest, RefusesWhatIsNotMadeOfTriangles) {
  // Returns the name of the error raised for a square's corners with the given indices, flags and
  // query. Four corners in a run, a missing convex flag or an added fan flag make the mesh
  // invalid; index 4 is past the four points.
  const auto error = [](std::initializer_list<int> indices, int flags = kxPolygon::Cvx, double x = 0) {
    kxPolygon mesh = Make<kxPolygon>({{0, 0, 0}, {1, 0, 0}, {1, 1, 0}, {0, 1, 0}}, indices);
    mesh.GetFlag_() = flags;
    return Raised([&] { mesh.DistPnt({x, 0, 1}, nullptr, nullptr); });
  };
  EXPECT_EQ(error({0, 1, 2, 3, -1}), "InvPolygon");
  EXPECT_EQ(error({0, 1, 2, -1}, 0), "InvPolygon");
  EXPECT_EQ(error({0, 1, 2, -1}, kxPolygon::Cvx | kxPolygon::Fan), "InvPolygon");
  EXPECT_EQ(error({0, 1, 4, -1}), "Assert");
  EXPECT_EQ(error({0, 1, 2, -1}, kxPolygon::Cvx, NAN), "Assert");
}

// Clusters so tight that they lie across cells, and hold several matches. Every other point is a copy of an
// earlier one, and some are looked for right where they lie.
TEST(PointFinder, FindsWhatAScanFinds) {
  std::mt19937 random(1);
  std::uniform_real_distribution<double> near(-3e-5, 3e-5);
  const auto draw = [&](double offset) {
    // Eight centres about 1.2e-4 apart, each with points up to 3e-5 away in every coordinate,
    // against a tolerance of 1e-5.
    const double middle = offset + random() % 8 * 0x1p-13;
    return kxVector(middle + near(random), middle + near(random), middle + near(random));
  };
  kxPointFinder finder;
  // At 1e300 the small differences vanish and all points coincide; NaN matches nothing, so -1 is
  // expected. The same finder is reset for each set and must keep nothing of the one before.
  for (const auto& [count, offset] :
       {std::pair(300, 0.0), {10, 1.0}, {300, -5000.0}, {40, 1e300}, {40, NAN}}) {
    std::vector<kxVector> points(count);
    // The first point is drawn, so a copy always has an earlier one to choose from.
    for (int i = 0; i < count; ++i) points[i] = i % 2 ? points[random() % i] : draw(offset);
    finder.Reset(points);
    for (int i = 0; i < 2000; ++i) {
      const kxVector p = i % 4 ? draw(offset) : points[random() % count];
      int nearest = -1;
      for (int j = 0; j < count; ++j) {
        const kxVector d = points[j] - p;
        const bool matches = std::abs(d.X()) < 1e-5 && std::abs(d.Y()) < 1e-5 && std::abs(d.Z()) < 1e-5;
        // Only a strictly smaller distance replaces the match, so among equal points the lowest
        // index is expected, and the finder has to choose it too.
        if (matches && (nearest < 0 || d.Length2() < (points[nearest] - p).Length2())) nearest = j;
      }
      ASSERT_EQ(finder.Find(p), nearest);
    }
  }
}

}  // namespace
