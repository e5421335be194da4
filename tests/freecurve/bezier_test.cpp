// Single cubics: their shapes, their views and the functions on four points.
#include "shapes.h"

using namespace test;

namespace {

using BezierCurve = WorldTest;

// A tolerance of 0 does not mean exact: it admits a control point lifted by 0.002, which 1e-4
// refuses.
bool IsArc(const kxCvData& curve, double tol = 0) {
  return curve.IsCirc(nullptr, nullptr, nullptr, nullptr, nullptr, nullptr, tol);
}

// The standard cubic, by the tangents of the circle.
kxBez3 StandardArc(double radius, double angle) {
  // A negative angle makes the leg negative too, so the curve runs clockwise with no case of its
  // own. For a quarter turn the leg is 0.5523 times the radius.
  const double leg = 4.0 / 3 * std::tan(angle / 4) * radius;
  const kxVector out(std::cos(angle), std::sin(angle), 0);
  return {radius * xAxis, radius * xAxis + leg * yAxis, radius * out - leg * (zAxis % out), radius * out};
}

TEST_F(BezierCurve, RecognisesItsArc) {
  const struct {
    double radius, angle;
    bool isArc;
  } cases[] = {{1, pi / 2, true}, {250, 0.1, true}, {0.01, 3, true},
               {2, -1, true},     {1, 3.2, false},  {10001, 1, false}};
  for (const auto& c : cases) {
    kxVector centre, x, y, normal;
    double radius = 0, angle = 0;
    const kxCvBez3 curve = Bezier(StandardArc(c.radius, c.angle));
    ASSERT_EQ(curve.IsCirc(&centre, &x, &y, &normal, &radius, &angle, 0) != 0, c.isArc) << &c - cases;
    if (!c.isArc) continue;
    // A clockwise arc is reported with y and normal turned over, so that its angle comes out
    // positive.
    const double sense = c.angle > 0 ? 1 : -1;
    EXPECT_TRUE(Near(centre, origin, 1e-8) && Near(x, xAxis, 1e-9) && Near(y, sense * yAxis, 1e-9));
    EXPECT_TRUE(Near(normal, sense * zAxis));
    EXPECT_NEAR(radius, c.radius, 1e-8);
    EXPECT_NEAR(angle, sense * c.angle, 1e-9);
  }
  kxBez3 lifted = StandardArc(1, pi / 2);
  lifted[1] += 0.002 * zAxis;
  EXPECT_TRUE(IsArc(Bezier(lifted)));
  EXPECT_FALSE(IsArc(Bezier(lifted), 1e-4));
}

TEST_F(BezierCurve, ForgetsItsArcWhenItChanges) {
  kxCvBez3 curve = Bezier(StandardArc(1, 1));
  // Asked before the first change, so that an answer kept from then would show as wrong
  // afterwards. Scaling x by 2 and then by 0.5 brings the arc back.
  EXPECT_TRUE(IsArc(curve) && IsArc(curve));
  curve.Trans(kxMatrix().Scale(2, 1, 1));
  EXPECT_FALSE(IsArc(curve));
  curve.Trans(kxMatrix().Scale(0.5, 1, 1));
  EXPECT_TRUE(IsArc(curve));
  curve.AdjPnt(kxPrmEnd, zAxis, kxCntNone, kxTrue);
  EXPECT_FALSE(IsArc(curve));
}

// Each part passes for straight.
TEST_F(BezierCurve, ShortPartsOfABowAreJoinedToIt) {
  // The bow is y = 0.009 t (1 - t), 0.00225 high in the middle. One of its 128 parts bulges by
  // about 1.4e-7, so a merge that took the parts for lines would lose the shape; hence the
  // comparison with the whole bow to 1e-9.
  constexpr int parts = 128;
  const kxCurve bow(NewBezier({origin, {1, 0.003, 0}, {2, 0.003, 0}, 3 * xAxis}), 0.0);
  const auto part = [&](int i) {
    return bow.Divide(double(i) / parts, double(i + 1) / parts, nullptr, nullptr, nullptr);
  };
  kxCurve joined = part(0);
  for (int i = 1; i < parts; ++i) {
    joined = joined.Merge(kxCurve(), part(i), nullptr, nullptr, nullptr);
    ASSERT_TRUE(joined.CvData()) << i;
  }
  EXPECT_TRUE(Follows(joined, bow, 0, 1, 1e-9));
}

TEST_F(BezierCurve, ALoopThatNearlyClosesIsNoArc) {
  Dice dice;
  for (int i = 0; i < 1000; ++i) {
    const double size = dice.Between(100, 1000);
    // Ends 2e-6 to 1e-5 apart are distinct, but give almost no chord to build a circle on.
    const kxVector start = size * dice.Point(), gap = dice.Point().Unit(0) * dice.Between(2e-6, 1e-5);
    ASSERT_FALSE(IsArc(Bezier({start, size * dice.Point(), size * dice.Point(), start + gap})));
  }
}

TEST_F(BezierCurve, FindsAPlaneForEveryFlatForm) {
  const struct {
    kxBez3 points;
    kxVector normal;
  } cases[] = {
      {{origin, xAxis, xAxis + yAxis, yAxis}, zAxis},
      {{{{0, 0, 0}, {1, 0, 1}, {2, 0, -1}, {3, 0, 0}}}, yAxis},  // an S encloses no area
      {{origin, xAxis, 2 * xAxis, 5 * xAxis}, zAxis},
      {{origin, yAxis, 2 * yAxis, origin}, xAxis},
      {{xAxis, xAxis, xAxis, xAxis}, zAxis},
  };
  // The area of the S cancels out, so the direction of its normal is arbitrary and either sign
  // passes; lines and points must give the fixed normals of the table.
  for (const auto& c : cases) {
    kxVector p, normal;
    ASSERT_TRUE(Bezier(c.points).IsPlanar(&p, &normal, 0));
    EXPECT_TRUE(Near(p, c.points[0]) &&
                (Near(normal, c.normal) || (&c == cases + 1 && Near(normal, -c.normal))))
        << &c - cases;
  }
}

TEST_F(BezierCurve, IsALineOnlyAtAnEvenSpeed) {
  const kxCvBez3 even = Bezier({origin, xAxis, 2 * xAxis, 3 * xAxis});
  kxVector start, end;
  EXPECT_TRUE(even.IsLine(&start, &end, 0) && Near(end, 3 * xAxis));
  EXPECT_NEAR(even.Length(0.25, 0.75), 1.5, 1e-14);
  // Parameters outside 0 to 1 extend the line: 200 at a speed of 3 is 600.
  EXPECT_NEAR(even.Length(-100, 100), 600, 1e-6);
  EXPECT_GE(even.Length(0, 1e30), 0);  // its panels are too many to count
  EXPECT_FALSE(Bezier({origin, 0.5 * xAxis, 2 * xAxis, 3 * xAxis}).IsLine(nullptr, nullptr, 0));
}

TEST_F(BezierCurve, MeasuresLoopsAndSharpTurns) {
  Dice dice;
  for (int i = 0; i < 100; ++i) {
    const kxCvBez3 curve = Bezier({dice.Point(), dice.Point(), dice.Point(), dice.Point()});
    double length = 0;
    // The sum of 2000 chords uses points alone, so it is a reference independent of Length.
    for (int k = 0; k < 2000; ++k)
      length += (PointAt(curve, (k + 1) / 2000.0) - PointAt(curve, k / 2000.0)).Length();
    ASSERT_NEAR(curve.Length(0, 1), length, 1e-4 * length);
  }
}

TEST_F(BezierCurve, AViewAnswersButMakesNothing) {
  kxBez3 points = StandardArc(2, 1);
  // The view holds no points of its own: it works on the array, which must outlive it. So Move
  // shows in points, and assigning another curve overwrites them. Copy and Divide, which would
  // have to make a curve, raise.
  kxCvBez3Base view(points.data(), kxSpModel);
  EXPECT_TRUE(IsArc(view));
  EXPECT_NEAR(view.Length(0, 1), 2, 1e-4);
  view.Move(zAxis);
  EXPECT_EQ(points[2].Z(), 1);
  EXPECT_TRUE(kxCvBez3(view).IsSame(&view, 0));
  EXPECT_EQ(Raised([&] { view.Copy(); }), "NoSupport");
  EXPECT_EQ(Raised([&] { view.Divide(0, 1, nullptr, nullptr, nullptr); }), "NoSupport");
  EXPECT_EQ(Raised([&] { view.MaxLen(kxTrue); }), "NoSupport");
  EXPECT_EQ(Raised([&] { view.CtlPnt(4); }), "Assert");
  EXPECT_EQ(Raised([&] { view.IsSame(nullptr, 0); }), "NoMemory");
  view = kxCvBez3();
  EXPECT_TRUE(Near(points[3], origin, 0));
}

TEST_F(BezierCurve, SplitsAndJoinsInPlace) {
  const kxBez3 whole = {origin, yAxis, xAxis + zAxis, 3 * xAxis};
  kxBez3 left = whole, right;
  // left is input and output at once, so the split must not read a point it has already
  // overwritten. The same holds for right in the join below.
  splitBez3(left.data(), 0.3, left.data(), right.data());
  EXPECT_TRUE(Near(right[0], PointAt(Bezier(whole), 0.3)));
  kxBez3 bent = right;
  bent[2] += 1e-3 * zAxis;  // smooth at the joint, but another cubic
  double split = 0;
  EXPECT_FALSE(joinBez3(-1, left.data(), bent.data(), bent.data(), &split));
  ASSERT_TRUE(joinBez3(-1, left.data(), right.data(), right.data(), &split));
  EXPECT_NEAR(split, 0.3, 1e-14);
  for (int i = 0; i < 4; ++i) EXPECT_TRUE(Near(right[i], whole[i]));
}

}  // namespace
