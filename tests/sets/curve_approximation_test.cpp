// Simpler curves for composites.
#include <cmath>
#include <numbers>

#include "sets/kxApx.h"
#include "sets/set_test.h"
#include "support/composites.h"

namespace {

using namespace test;

// Holds the simplifying of composite curves to its tolerance, its ends and its number of pieces.
// CompositeCurve makes the input from a function of t, Simpler hands it to ApxCv, and the result
// is judged by Pieces, Near and Gap. The last tests go beneath that: to the arcs of apxCompoCv,
// the order in which kxKnotOrder brings knots back, and the comparison by cmpCompoCv.
constexpr double pi = std::numbers::pi;

kxVector Bent(double t) { return {10 * t, 3 * t * (1 - t), t * t * t}; }
kxVector Circle(double t) { return {std::cos(2 * pi * t), std::sin(2 * pi * t), 0}; }

class CurveApproximation : public SetTest {
 protected:
  static kxCurve Simpler(const kxCurve& curve, double tol, bool plainNodes = false) {
    return kx_World->CsOp()->ApxCv(curve, tol, plainNodes);
  }
};

TEST_F(CurveApproximation, FindsTheCubicThatWasCutUp) {
  const kxCurve given = CompositeCurve(37, Bent);
  for (const kxCurve& curve : {given, given.RevDir()}) {
    for (const bool plainNodes : {false, true}) {
      const kxCurve result = Simpler(curve, NAN, plainNodes);
      EXPECT_EQ(Pieces(result), 1);
      EXPECT_TRUE(Near(At(result, 0.3), At(curve, 0.3), 1e-9));
    }
  }
  // The given curve must not have been changed in place.
  EXPECT_EQ(Pieces(given), 37);
  EXPECT_TRUE(Near(given.StrPnt(), Bent(0)));
}

TEST_F(CurveApproximation, KeepsItsTolerance) {
  std::mt19937 random(5);
  int reduced = 0;
  for (int round = 0; round < 150; ++round) {
    const kxVector waves[] = {Jitter(random, 3), Jitter(random, 1), Jitter(random, 0.2),
                              Jitter(random, 0.02)};
    const kxCurve given = CompositeCurve(3 + random() % 60, [&](double t) {
      kxVector point(10 * t, 0, 0);
      for (int k = 0; k < 4; ++k) point += waves[k] * std::sin((2 + 3 * k * k) * t + k);
      return point;
    });
    // Tolerances of 0.1, 0.01 and 0.001 meet both settings of plainNodes, with 25 rounds for each
    // pair.
    const double tol = std::pow(10, -1 - round % 3);
    const kxCurve result = Simpler(given, tol, round % 2);
    // The same data means that nothing simpler was found. The count at the end keeps the test from
    // passing that way throughout.
    if (result.CvData() == given.CvData()) continue;
    ++reduced;
    EXPECT_LT(Pieces(result), Pieces(given));
    EXPECT_TRUE(Near(result.StrPnt(), given.StrPnt()) && Near(result.EndPnt(), given.EndPnt()));
    // Measured both ways, as a curve that leaves out a detour can still be near the other at all
    // its own points.
    EXPECT_LE(std::max(Gap(given, result), Gap(result, given)), 1.1 * tol) << round;
  }
  EXPECT_GT(reduced, 80);
}

TEST_F(CurveApproximation, KeepsABumpBetweenItsSamples) {
  kxNodes nodes(CompositeCurve(8, [](double t) { return kxVector(8 * t, 0, 0); }));
  // Halving brings knot 4 of 8 first and knot 1 later, so a coarse choice skips the bump.
  nodes.points[1].Y_() = 1;
  const kxCurve bumpy = nodes.Curve();
  EXPECT_LE(Gap(bumpy, Simpler(bumpy, 1e-3, true)), 1e-3);
}

TEST_F(CurveApproximation, FindsLinesWithinTheCoarseTolerance) {
  const auto bowed = [](double height) {
    return CompositeCurve(5, [=](double t) { return kxVector(t + t * t, height * t * (1 - t), 0); });
  };
  // The bow rises to a quarter of the given height. So 2.25e-4 counts as a line although 1e-6 is
  // asked, while 5e-4 below doesn't although 0.1 is allowed.
  const kxCurve line = Simpler(bowed(9e-4).RevDir(), 1e-6);
  EXPECT_EQ(line.CvType(), kxCvIsLine);
  EXPECT_TRUE(Near(line.StrPnt(), {2, 0, 0}));
  EXPECT_EQ(Simpler(bowed(2e-3), 0.1).CvType(), kxCvIsComposite);

  // Runs along x to about 10.2 and back to 5, so a line between its ends would lose the far part.
  const kxCurve thereAndBack =
      CompositeCurve(4, [](double t) { return kxVector(35 * t - 30 * t * t, 0, 0); });
  EXPECT_LE(Gap(thereAndBack, Simpler(thereAndBack, 1e-3)), 1e-3);
}

TEST_F(CurveApproximation, NeedsThreePiecesToCloseAndMoreForSharpTurns) {
  // A tolerance of 0.5 is wide for a radius of 1, so the turn decides: one piece may take 115°,
  // but not 125°.
  EXPECT_EQ(Pieces(Simpler(CompositeCurve(32, Circle), 0.5)), 4);
  EXPECT_EQ(Pieces(Simpler(CompositeCurve(32, [](double t) { return Circle(t * 115 / 360); }), 0.5)), 1);
  EXPECT_EQ(Pieces(Simpler(CompositeCurve(32, [](double t) { return Circle(t * 125 / 360); }), 0.5)), 2);
}

TEST_F(CurveApproximation, ReturnsOtherCurvesAsTheyAre) {
  kxCurve exact = CompositeCurve(16, [](double t) { return Circle(t / 4); });
  ASSERT_TRUE(exact.SetCano(0.01));
  for (const kxCurve& curve : {kxCurve(), Straight({}, {1, 0, 0}), Bow({}, {1, 0, 0}), exact,
                               CompositeCurve(1, Bent).RevDir(), CompositeCurve(4, Circle)}) {
    const kxCurve result = Simpler(curve, 0.01);
    EXPECT_EQ(result.CvData(), curve.CvData());
    // Equal data alone wouldn't show that a reversed curve had lost its direction.
    EXPECT_EQ(result.TstDir(), curve.TstDir());
  }
}

TEST_F(CurveApproximation, MakesAnArcOnlyWhenThatIsSimplerAndCloseEnough) {
  const auto arc = [](int spans, double radius, double tol) {
    kxDoubleAry angles(spans);
    std::ranges::fill(angles, pi / spans);
    const kxCurve half = kxCurve().Circ({radius, 0, 0}, {}, {0, 0, 1}, angles, 0, 0);
    const kxCurve result = apxCompoCv(half, {.tol = tol, .round = true});
    return result.CvData() ? Pieces(result) : 0;
  };
  // A cubic misses a quarter circle by about 2.7e-4 of the radius, and 60° by 2.4e-5. So two
  // pieces do for 1e-3 and three for 1e-4, but 1e-5 takes four, no fewer than the four given.
  EXPECT_EQ(arc(32, 1, 1e-3), 2);
  EXPECT_EQ(arc(32, 1, 1e-4), 3);
  EXPECT_EQ(arc(4, 1, 1e-5), 0);
  EXPECT_EQ(arc(8, 1000, 1e-3), 0);  // arcs of 45° are 0.004 off
}

TEST_F(CurveApproximation, BringsKnotsBackByHalving) {
  const auto first = [](int spans, int count, const kxList<int>& fixed = {}) {
    return kxKnotOrder(kxNodes(CompositeCurve(spans, Bent)), {fixed}).First(count)[0];
  };
  // Each knot halves the widest gap, the first of equals, rounded down: here 4, then 2, 6 and 1.
  // Fixed knots are there from the start, aren't counted and mustn't be an end.
  EXPECT_EQ(first(8, 1), (kxList<int>{0, 4, 8}));
  EXPECT_EQ(first(8, 4), (kxList<int>{0, 1, 2, 4, 6, 8}));
  EXPECT_EQ(first(5, 1), (kxList<int>{0, 2, 5}));
  EXPECT_EQ(first(5, 3), (kxList<int>{0, 1, 2, 3, 5}));
  EXPECT_EQ(first(8, 1, {4, 7}), (kxList<int>{0, 2, 4, 7, 8}));
  EXPECT_EQ(first(100000, 3), (kxList<int>{0, 25000, 50000, 75000, 100000}));
  EXPECT_EQ(Raised([&] { first(8, 0, {8}); }), "Assert");

  const kxNodes grid(CompositeSurface(2, 2, [](double u, double v) { return kxVector(u, v, 0); }));
  EXPECT_EQ(kxKnotOrder(grid, {}).First(1), (kxKnotChoice{{{0, 2}, {0, 1, 2}}}));
}

TEST_F(CurveApproximation, AllowsAShortPieceLessThanTheTolerance) {
  const auto level = [](double y) { return CompositeCurve(1, [=](double t) { return kxVector(t, y, 0); }); };
  // For pieces of length 1, a tolerance of 0.1 shrinks to something between 0.04 and 0.06.
  EXPECT_TRUE(cmpCompoCv(level(0), level(0.04), 0.1, true));
  EXPECT_FALSE(cmpCompoCv(level(0), level(0.06), 0.1, true));
  EXPECT_TRUE(cmpCompoCv(level(0), level(1.5), 2, true));  // both are points then
}

}  // namespace
