/*
 * Checks ProjPnt on curved surfaces, which the tests define by formulas over the unit square and
 * may cut into pieces at given breaks. Project searches from nothing, ProjectFrom from a given
 * start, and both return what ProjPnt wrote in an Answer. Where the nearest point is not known
 * from the formula, a dense grid of surface points gives a distance that the answer must not
 * exceed. The other cases use shapes whose feet can be worked out by hand, to test borders,
 * distance limits, poles and points at infinity.
 */
#include <gtest/gtest.h>

#include <limits>
#include <random>

#include "support/maths.h"
#include "support/surfaces.h"

namespace {

using namespace test;

// The nines mark outputs that were never written; RefusesFeetTooFarAway relies on them to show
// that a failed search leaves its outputs alone.
struct Answer {
  kxBool found;
  kxVector foot{9, 9, 9};
  double u = 9, v = 9, dist = 9;
};
// A maxDist of 0 means no limit: a foot at distance 5 is found with it below.
Answer Project(const Surface& surface, const kxVector& p, kxBool inside = kxFalse, double maxDist = 0) {
  Answer a;
  a.found = surface.ProjPnt(p, &a.foot, &a.u, &a.v, &a.dist, inside, maxDist, kxFalse, 0, 0);
  return a;
}
Answer ProjectFrom(const Surface& surface, const kxVector& p, double u, double v) {
  Answer a;
  a.found = surface.ProjPnt(p, &a.foot, &a.u, &a.v, &a.dist, kxFalse, 0, kxTrue, u, v);
  return a;
}

Point Wave(Jet u, Jet v) { return {u, v, 0.1 * Sin(6 * u) * Cos(5 * v)}; }
Point QuarterTube(Jet u, Jet v) { return {Cos(pi / 2 * u), Sin(pi / 2 * u), v}; }
// cos(pi / 2 * v) is 0 at v = 1, so the whole side there shrinks to the point (0, 0, 1) and u has
// no influence on it.
Point Octant(Jet u, Jet v) {  // with a pole at v = 1
  return {Cos(pi / 2 * u) * Cos(pi / 2 * v), Sin(pi / 2 * u) * Cos(pi / 2 * v), Sin(pi / 2 * v)};
}
// The sides u = 0 and u = 1 coincide in space, so points near that seam have neighbours at both
// ends of the range.
Point WholeTube(Jet u, Jet v) { return {Cos(2 * pi * u), Sin(2 * pi * u), v}; }

// Points beside the surface, no farther than height: every one has a foot, the nearest point of the surface.
TEST(Projection, FindsTheNearestPoint) {
  const std::vector<double> whole{0, 1}, fifths{0, 0.1, 0.4, 0.6, 0.8, 1}, quarters{0, 0.25, 0.5, 0.75, 1};
  struct Case {
    const char* name;
    Surface surface;
    double height;
  };
  const Case cases[] = {
      {"wave", Surface(Wave), 0.1},
      {"quarter tube", Surface(QuarterTube), 0.2},
      {"octant", Surface(Octant), 0.2},
      {"wave of 5 x 5 pieces", Surface(Wave, fifths, fifths), 0.1},
      {"wave of 1 x 5 pieces", Surface(Wave, whole, fifths), 0.1},
      {"tube of 4 x 1 pieces", Surface(WholeTube, quarters, whole), 0.2},
      {"tube of 4 x 5 pieces", Surface(WholeTube, quarters, fifths), 0.2},
  };
  for (const Case& c : cases) {
    std::vector<kxVector> grid;
    for (int i = 0; i <= 100; ++i) {
      for (int j = 0; j <= 100; ++j) grid.push_back(c.surface.At(i / 100.0, j / 100.0));
    }
    std::mt19937 random(5);
    std::uniform_real_distribution<double> number(0, 1);
    for (int k = 0; k < 20; ++k) {
      SCOPED_TRACE(std::string(c.name) + ' ' + std::to_string(k));
      const double u = number(random), v = number(random);
      kxVector pos, normal;
      c.surface.PosDrv(u, v, &pos, nullptr, nullptr, &normal);
      const kxVector p = pos + (2 * number(random) - 1) * c.height * normal;
      double nearest = std::numeric_limits<double>::infinity();
      // The true nearest point is at most as far away as the best grid point. The grid thus gives
      // an upper bound for the distance, not the expected value.
      for (const kxVector& q : grid) nearest = std::min(nearest, (q - p).Length());

      for (kxBool inside : {kxFalse, kxTrue}) {
        const Answer a = Project(c.surface, p, inside);
        ASSERT_TRUE(a.found);
        // The parameters, the foot and the distance must describe the same point; a nearest
        // distance alone would not show that.
        EXPECT_TRUE(Near(c.surface.At(a.u, a.v), a.foot, 1e-9));
        EXPECT_NEAR((a.foot - p).Length(), a.dist, 1e-12);
        EXPECT_LE(a.dist, nearest + 1e-9);
      }
    }
  }
}

// Points far beyond the centres of curvature, on both sides, in a model of metres as in one of millimetres.
TEST(Projection, FindsTheNearestFootFromAnyDistance) {
  const auto valley = [](Jet u, Jet v) { return Point{Cos(pi * u), 3 * v, -1 * Sin(pi * u)}; };
  const auto cushion = [](Jet u, Jet v) { return Point{u, v, 8 * u * (1 - u) * v * (1 - v)}; };
  const std::vector<double> whole{0, 1}, thirds{0, 0.3, 0.6, 1};
  const struct {
    const char* name;
    Surface::Map map;
    std::vector<double> breaks;
  } cases[] = {{"valley", valley, whole},
               {"valley in pieces", valley, thirds},
               {"cushion", cushion, whole},
               {"wave", Wave, whole},
               {"wave in pieces", Wave, thirds}};
  constexpr int n = 60;
  for (const double size : {1.0, 0.001}) {
    for (const auto& [name, map, breaks] : cases) {
      // Scales the points but not the parameters, so the breaks and the grid stay the same for
      // both sizes.
      const Surface surface(
          [=, map = map](Jet u, Jet v) {
            const Point p = map(u, v);
            return Point{size * p.x, size * p.y, size * p.z};
          },
          breaks, breaks);
      std::vector<kxVector> grid;
      for (int k = 0; k < (n + 1) * (n + 1); ++k)
        grid.push_back(surface.At(k % (n + 1) / double(n), k / (n + 1) / double(n)));
      std::mt19937 random(3);
      std::uniform_real_distribution<double> number(0.05, 0.95);
      int asked = 0;
      for (int k = 0; k < 60; ++k) {
        SCOPED_TRACE(std::string(name) + ' ' + std::to_string(size) + ' ' + std::to_string(k));
        kxVector pos, normal;
        surface.PosDrv(number(random), number(random), &pos, nullptr, nullptr, &normal);
        // The sign follows k % 2 and the distance k % 3, so six steps in a row cover 0.1, 1 and 10
        // times size on both sides of the surface.
        const kxVector p = pos + size * (k % 2 ? 1 : -1) * std::pow(10, k % 3 - 1) * normal;
        const auto distance = [&](const kxVector& q) { return (q - p).Length(); };
        const int nearest = std::ranges::min_element(grid, {}, distance) - grid.begin();
        // Undoes the numbering of the grid, where i counts along u and j along v: index 125 is i =
        // 125 % 61 = 3, j = 125 / 61 = 2.
        const int i = nearest % (n + 1), j = nearest / (n + 1);
        if (std::min({i, j, n - i, n - j}) < 2) continue;  // the nearest point of the border is no foot
        ++asked;
        const Answer a = Project(surface, p, kxTrue);
        ASSERT_TRUE(a.found);
        EXPECT_LE(a.dist, distance(grid[nearest]) + 1e-9);
        EXPECT_TRUE(Near(surface.At(a.u, a.v), a.foot, 1e-9));
        // Limits just above and just below the distance found. The search must keep the foot with
        // the first and report nothing with the second, instead of offering a farther one.
        EXPECT_NEAR(Project(surface, p, kxTrue, 1.001 * a.dist).dist, a.dist, 1e-9);
        EXPECT_FALSE(Project(surface, p, kxTrue, 0.999 * a.dist).found);
        EXPECT_NEAR(ProjectFrom(surface, p, a.u + 0.01, a.v - 0.01).dist, a.dist, 1e-9);
      }
      // Points near the border are skipped above; this keeps the test from passing with hardly
      // anything checked.
      EXPECT_GT(asked, 10) << name;
    }
  }
}

TEST(Projection, IsExactOnFlatPatchesAndCorners) {
  const Surface sheared([](Jet u, Jet v) { return Point{2 * u + v, v, Jet(1)}; });
  const Answer a = Project(sheared, sheared.At(0.3, 0.6) + kxVector(0, 0, 5));
  // The sides are not at right angles. The foot is (1.2, 0.6, 1), so v = 0.6 and u = (1.2 - 0.6) /
  // 2 = 0.3; projecting onto the two sides separately would give other values.
  EXPECT_TRUE(a.found && Near({a.u, a.v, a.dist}, {0.3, 0.6, 5}));

  const Surface wave(Wave);
  for (int k = 0; k < 4; ++k) {
    const Answer corner = Project(wave, wave.At(k & 1, k >> 1), kxTrue);
    // Exact comparisons on purpose: a corner must come back as 0 or 1 with no rounding left.
    EXPECT_TRUE(corner.found && corner.dist == 0);
    EXPECT_TRUE(corner.u == (k & 1) && corner.v == (k >> 1));
  }
}

TEST(Projection, LeavesTheSquareOnlyWhenAllowed) {
  const Surface tube(QuarterTube);
  // The tube has radius 1, so this point is 0.1 outside it at height 0.5, and its foot at u = 1.1
  // is past the side u = 1.
  const kxVector beyond = 1.1 * tube.At(1.1, 0) + kxVector(0, 0, 0.5);
  const Answer free = Project(tube, beyond);
  EXPECT_TRUE(free.found && Near({free.u, free.v, free.dist}, {1.1, 0.5, 0.1}, 1e-8));
  EXPECT_FALSE(Project(tube, beyond, kxTrue).found);

  const Answer edge = Project(tube, 1.1 * tube.At(1 + 1e-7, 0), kxTrue);  // beside the side within tolerance
  EXPECT_TRUE(edge.found && edge.u == 1);
  // Setting u to 1 moves the point by about 1.6e-7, so the foot must be computed again from the
  // final u and v to meet 1e-12.
  EXPECT_TRUE(Near(edge.foot, tube.At(edge.u, edge.v), 1e-12));
}

TEST(Projection, RefusesFeetTooFarAway) {
  const std::vector<double> halves{0, 0.5, 1};
  for (const Surface& tube : {Surface(QuarterTube), Surface(QuarterTube, halves, halves)}) {
    // At radius 1.2 the point is 0.2 from the tube, between the limits 0.19 and 0.21 used below.
    const kxVector p = 1.2 * tube.At(0.4, 0) + kxVector(0, 0, 0.7);
    for (kxBool inside : {kxFalse, kxTrue}) {
      EXPECT_TRUE(Project(tube, p, inside, 0.21).found);
      const Answer a = Project(tube, p, inside, 0.19);
      EXPECT_FALSE(a.found);
      EXPECT_TRUE(a.foot.IsSame({9, 9, 9}, 0) && a.u == 9 && a.v == 9 && a.dist == 9);
    }
  }
}

TEST(Projection, FindsNoFootOfAPointAtInfinity) {
  constexpr double far = std::numeric_limits<double>::infinity();
  const std::vector<double> whole{0, 1}, halves{0, 0.5, 1};
  for (const Surface& surface : {Surface(Octant), Surface(WholeTube, halves, whole), Surface(Wave)}) {
    // Differences with an infinite coordinate can turn into NaN, for which comparisons are false.
    // The search must still end and report no foot.
    for (const kxBool inside : {kxFalse, kxTrue}) EXPECT_FALSE(Project(surface, {far, 0, 0}, inside).found);
  }
}

// On walls that lie nearer to each other than a hundredth of the whole surface.
TEST(Projection, TellsNearWallsApart) {
  std::vector<double> tenths{0}, knots{0};
  // The inner knots run from 0.075 to 0.975 in steps of 0.05, so they fall between the crests at
  // 0.05, 0.15 and so on and the zeros at 0.1, 0.2 and so on.
  for (int i = 1; i < 20; ++i) knots.push_back((i + 0.5) / 20);
  for (int i = 1; i < 10; ++i) tenths.push_back(i / 10.0);
  for (std::vector<double>* breaks : {&tenths, &knots}) breaks->push_back(1);
  // Neighbouring walls are about 0.1 apart in x, while the surface is 20 long in y. The points
  // asked for lie on the surface, so settling on the wrong wall shows as a distance above 0.
  const Surface waves([](Jet u, Jet v) { return Point{u, 20 * v, 0.5 * Sin(10 * pi * u)}; }, knots, tenths);
  for (int k = 1; k < 400; k += 4)
    EXPECT_NEAR(Project(waves, waves.At(k / 400.0 + 1e-3, 0.33)).dist, 0, 1e-6);
}

TEST(Projection, StopsAtPoles) {
  const Surface octant(Octant);
  const kxVector pole(0, 0, 1);
  const Answer onPole = Project(octant, pole);
  EXPECT_TRUE(onPole.found && Near(onPole.foot, pole, 1e-9));

  // This lies about 0.008 past the pole, since pi / 2 * 0.005 = 0.0079.
  const kxVector behind = octant.At(0.5, 1.005);  // the formula goes on beyond the pole
  const Answer near = ProjectFrom(octant, behind, 0.5, 0.9);
  EXPECT_TRUE(near.found && near.v > 1);  // the pole is not close enough to stand for it
  Answer snapped;
  // With a limit of 0.1 the pole is close enough to be the foot. v becomes 1, and u, which the
  // pole leaves open, keeps the value of the start.
  snapped.found = octant.ProjPnt(behind, &snapped.foot, &snapped.u, &snapped.v, &snapped.dist, kxFalse, 0.1,
                                 kxTrue, 0.5, 0.9);
  EXPECT_TRUE(snapped.found && snapped.u == 0.5 && snapped.v == 1 && Near(snapped.foot, pole));
  // About 0.157 past the pole, and here no foot is reported at all, although points outside the
  // square are allowed.
  EXPECT_FALSE(ProjectFrom(octant, octant.At(0.5, 1.1), 0.5, 0.9).found);
}

TEST(Projection, StartsWhereItIsTold) {
  const std::vector<double> quarters{0, 0.25, 0.5, 0.75, 1};
  // Two humps: from above the valley, each has a foot.
  const auto humps = [](Jet u, Jet v) { return Point{4 * u, v, -0.2 * Cos(4 * pi * u)}; };
  for (const Surface& surface : {Surface(humps), Surface(humps, quarters, {0, 1})}) {
    // The point is 0.05 above (1, 0.5, 0.2), where the height has its maximum. In the second
    // surface u = 0.25 is also a break, so the foot lies on the border of two pieces.
    const kxVector p = surface.At(0.25, 0.5) + kxVector(0, 0, 0.05);
    const Answer a = ProjectFrom(surface, p, 0.26, 0.4);
    EXPECT_TRUE(a.found && Near({a.u, a.v, a.dist}, {0.25, 0.5, 0.05}, 1e-8));
  }
}

TEST(Projection, ReachesBeyondTheBorderOfPieces) {
  const std::vector<double> thirds{0, 0.3, 0.6, 1};
  const Surface flat([](Jet u, Jet v) { return Point{u, v, Jet(0)}; }, thirds, thirds);
  const Answer beside = Project(flat, {-0.1, 0.45, 0.2});
  EXPECT_TRUE(beside.found && Near({beside.u, beside.v, beside.dist}, {-0.1, 0.45, 0.2}));
  EXPECT_FALSE(Project(flat, {-0.1, 0.45, 0.2}, kxTrue).found);
  // The first piece is 0.3 wide, so its half is 0.15: u = -0.1 is still within reach, -0.2 is not.
  EXPECT_FALSE(Project(flat, {-0.2, 0.45, 0.2}).found);  // more than half a piece

  // From a start on the wrong piece it goes over to the right one.
  const Answer other = ProjectFrom(flat, {0.9, 0.9, 0.001}, 0.59, 0.59);
  EXPECT_TRUE(other.found && Near({other.u, other.v, other.dist}, {0.9, 0.9, 0.001}));
}

}  // namespace
