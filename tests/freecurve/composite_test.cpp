// Composite curves: the ways they are built, their arcs, and what is special in their pieces and joins.
#include "shapes.h"

using namespace test;

namespace {

using Composite = WorldTest;

const kxArray<kxVector> none;

struct Circle {
  explicit Circle(const kxCurve& curve, double tol = 0) {
    isFound = curve.IsCirc(&centre, &x, &y, &normal, &radius, &angle, tol);
  }
  kxVector centre, x, y, normal;
  double radius = 0, angle = 0;
  bool isFound;
};

void ExpectNumbers(std::span<const double> found, const std::vector<double>& expected) {
  ASSERT_EQ(found.size(), expected.size());
  for (std::size_t i = 0; i < found.size(); ++i) EXPECT_NEAR(found[i], expected[i], 1e-14) << i;
}

// Nodes of (t, t², t³), which every Hermite form gives back.
kxCurve Twisted(const std::vector<double>& knots, double spanTol) {
  // The tangents are the derivatives (1, 2 t, 3 t²), so a cubic between any two nodes is the same
  // curve again and dropping nodes changes nothing.
  std::vector<kxVector> nodes, tangents;
  for (const double t : knots) {
    nodes.push_back({t, t * t, t * t * t});
    tangents.push_back({1, 2 * t, 3 * t * t});
  }
  return kxCurve().Compo(Numbers(knots), Vectors(nodes), Vectors(tangents), spanTol, 0);
}

TEST_F(Composite, HermiteNodesOfShortSpansAreDropped) {
  const struct {
    std::vector<double> knots;
    double spanTol;
    std::vector<double> kept;
  } cases[] = {
      {{0, 0.2, 0.7, 1}, 0, {0, 0.2, 0.7, 1}},
      {{0, 0.5, 0.5, 1}, 0, {0, 0.5, 1}},
      {{0, 0.06, 0.12, 0.5, 0.95, 1}, 0.1, {0, 0.12, 0.5, 1}},
      {{0, 0.5, 1}, 1, {0, 1}},
  };
  // A node no farther than the tolerance from the last one kept is dropped, but the ends stay:
  // with 0.1, 0.06 goes because of 0, and 0.95 because of the end at 1.
  for (const auto& c : cases) {
    const kxCurve curve = Twisted(c.knots, c.spanTol);
    ExpectNumbers(KnotsOf(curve), c.kept);
    EXPECT_TRUE(Near(PointAt(curve, 0.6), {0.6, 0.36, 0.216}));
    EXPECT_TRUE(curve.Knot(0).Mul_() == 4 && curve.Knot(c.kept.size()).Mul_() == 0);
  }
  kxVector end;
  EXPECT_TRUE(
      kxCurve().Compo(Numbers({0, 1}), Vectors({origin, yAxis}), none, 0, 0).IsLine(nullptr, &end, 0));
  EXPECT_TRUE(Near(end, yAxis));
}

TEST_F(Composite, RefusesBadInput) {
  // Knots must run from 0 to 1, may repeat but not descend, and must be finite; even 1e-10 short
  // of 1 is refused.
  const std::vector<double> knots[] = {{0},       {0, 0.9999999999}, {0.1, 1}, {0, 0.6, 0.4, 1},
                                       {0, 2, 1}, {0, notANumber, 1}};
  for (const std::vector<double>& bad : knots)
    EXPECT_EQ(Raised([&] { Twisted(bad, 0); }), "Assert") << &bad - knots;

  const kxArray<kxVector> two = Vectors({origin, xAxis}), lost = Vectors({origin, {notANumber, 0, 0}});
  const std::vector<kxVector> six(6);
  const auto spline = [&](int n, const std::vector<double>& k) {
    return Raised([&] { kxCurve().Compo(n, k.data(), six.data(), 0, 0); });
  };
  EXPECT_EQ(Raised([&] { Twisted({0, 1}, 2); }), "Assert");
  EXPECT_EQ(Raised([&] { kxCurve().Compo(Numbers({0, 1}), two, lost, 0, 0); }), "Assert");
  EXPECT_EQ(Raised([&] { kxCurve().Compo(Numbers({0, 0.5, 1}), two, two, 0, 0); }), "Assert");
  EXPECT_EQ(Raised([&] { kxCurve().Compo(2, two, two, none, 0, 0); }), "Assert");
  EXPECT_EQ(Raised([&] { kxCurve().Compo(1, two, two, two, 0, 0); }), "Assert");
  EXPECT_EQ(spline(3, {0, 0, 0, 0, 1, 1, 1}), "Assert");
  EXPECT_EQ(spline(6, Clamped(3, {0.6, 0.4})), "Assert");
  EXPECT_EQ(spline(5, Clamped(3, {0})), "Assert");
  EXPECT_EQ(spline(5, Clamped(3, {1})), "Assert");
  EXPECT_EQ(Raised([] { Arc(1e-7, {1}); }), "InvVector");
  for (const double angle : {notANumber, 1e300, 1e10})
    EXPECT_EQ(Raised([&] { Arc(1, {angle}, 0.1); }), "Assert");
  EXPECT_EQ(Raised([] { Arc(1, {}); }), "Assert");
  // A single cubic reaches at most half a turn; two halves in a row are accepted below, where the
  // empty text means that nothing was raised.
  for (const double angle : {3.2, -3.2, 2 * pi})  // for one cubic
    EXPECT_EQ(Raised([&] { Arc(1, {1, angle}, 0); }), "Assert");
  EXPECT_EQ(Raised([] { Arc(1, {pi, pi}, 0); }), "");
  for (const double length : {0.0, 0.999, 2.0})
    EXPECT_EQ(Raised([&] { kxCurve().Circ(xAxis, origin, length * zAxis, Numbers({1}), 0.1, 0); }), "Assert");
  // The constructor takes the points as they are. The leg into the joint runs along (1, 0, 0) and
  // the leg out of it along (-2, 1, 0), a kink that IsValid reports.
  EXPECT_EQ(
      kxCvCompo({0, 0.5, 1}, {origin, xAxis, xAxis, 2 * xAxis, yAxis, yAxis, yAxis}, kxSpModel).IsValid(),
      kxStatInvalid);
}

TEST_F(Composite, KnotsMakeTheSpeedContinuous) {
  const struct {
    // Two lengths per piece, at its start and its end, each for a parameter of its own from 0 to
    // 1. Spans grow as the next start length over the last end length: 3 / 1 and 4 / 2 give 1 : 3
    // : 6, hence the knots 0.1 and 0.4. Pieces shorter than tol vanish, and nodes names the ones
    // that remain.
    std::vector<double> lengths;
    double tol;
    std::vector<double> knots;
    std::vector<int> nodes;
  } cases[] = {
      {{3, 4}, 0, {0, 1}, {0, 1}},
      {{5, 1, 3, 2, 4, 1}, 0, {0, 0.1, 0.4, 1}, {0, 1, 2, 3}},
      {{0, 0, 0, 0}, 0, {0, 0.5, 1}, {0, 1, 2}},
      {{1e-3, 1e-3, 1, 1, 1e-3, 1e-3, 3, 3}, 0.01, {0, 0.25, 1}, {1, 2, 4}},
      {{1, 0, 2, 1}, 0, {0, 0.25, 1}, {0, 1, 2}},  // it stops at the joint
  };
  for (const auto& c : cases) {
    kxIntAry nodes;
    ExpectNumbers(kxCvCompo::calcPrmSeqLen(Numbers(c.lengths), c.tol, &nodes), c.knots);
    EXPECT_TRUE(std::ranges::equal(nodes, c.nodes)) << &c - cases;
  }
  // The sum of n equal spans can drift by rounding, yet the last knot has to be 1 to the bit.
  for (int n = 399; n <= 1000; ++n)
    ASSERT_EQ(kxCvCompo::calcPrmSeqLen(Numbers(std::vector<double>(2 * n, 0.1)), 0, nullptr)[n], 1);
  EXPECT_EQ(Raised([] { kxCvCompo::calcPrmSeqLen(Numbers({1, -1}), 0, nullptr); }), "Assert");

  // The pieces of a curve, each over its own parameter, give the curve back.
  const kxCurve whole = Twisted({0, 0.2, 0.7, 1}, 0);
  kxArray<kxVector> nodes = Vectors({origin}), vectors;
  for (int i = 0; i < 3; ++i) {
    const kxCurve piece = whole.Segment(i);
    nodes.Insert(piece.EndPnt(), -1);
    for (const kxVector& v : {piece.StrVec(), piece.EndVec()}) vectors.Insert(v, -1);
  }
  EXPECT_TRUE(Follows(kxCurve().Compo(3, nodes, vectors, none, 0, 0), whole, 0, 1, 1e-14));
}

TEST_F(Composite, SegmentsReachForTheirMiddles) {
  const kxVector up(4, 4, 0), down(4, -4, 0), end(4, 0, 0);  // the middle lies at (2, 1, 0)
  const struct {
    double height, scale;
  } cases[] = {{1, 1}, {1.2, 1.2}, {0.1, 0.5}, {1.5, 2.5 / (up.Length() / 3)}, {100, 2}};
  // The plain middle is end / 2 + (up - down) / 8 = (2, 1, 0), so a height of 1.2 needs tangents
  // 1.2 times as long. The factor stays within 0.5 and 2, and a tangent leg may not exceed the
  // distance from the end to the middle: for 1.5 that is 2.5.
  for (const auto& c : cases)
    EXPECT_NEAR(kxCvCompo::calcSclMidPnt(origin, end, up, down, {2, c.height, 0}), c.scale, 1e-14);
  EXPECT_EQ(kxCvCompo::calcSclMidPnt(origin, end, up, up, yAxis), 1);

  const kxArray<kxVector> nodes = Vectors({origin, end, 2 * end}),
                          middles = Vectors({{2, 1.2, 0}, {6, -0.8, 0}});
  // Both calls describe the same curve: over a span of 0.5 the tangents are twice those over a
  // piece's own parameter. The middles scale the pieces by 1.2 and 0.8, and the spans follow in
  // that ratio, 0.6 and 0.4.
  const kxCurve curves[] = {
      kxCurve().Compo(Numbers({0, 0.5, 1}), nodes, Vectors({2 * up, 2 * down, 2 * up}), middles, 0, 0),
      kxCurve().Compo(2, nodes, Vectors({up, down, down, up}), middles, 0, 0)};
  for (const kxCurve& curve : curves) {
    ExpectNumbers(KnotsOf(curve), {0, 0.6, 1});
    EXPECT_TRUE(Near(PointAt(curve, 0.3), middles[0]) && Near(PointAt(curve, 0.8), middles[1]));
  }
}

TEST_F(Composite, IsTheCubicSplineItWasMadeFrom) {
  Dice dice;
  for (int i = 0; i < 60; ++i) {
    PlainSpline spline = dice.Spline(3, 1 + i % 6, 2);
    const int n = spline.points.size();
    for (int k = 0; k < i % 4; ++k) {  // ends that are less and less clamped
      // With k at most 2, just the three outer knots at each end move; knots 3 and n, which bound
      // the curve, stay at 0 and 1.
      for (int j = 0; j <= k; ++j) spline.knots[j] -= 0.1, spline.knots[n + 3 - j] += 0.2;
    }
    std::vector<double> stretched = spline.knots;
    for (double& knot : stretched) knot = 5 + 3 * knot;
    const kxCurve curve = kxCurve().Compo(n, stretched.data(), spline.points.data(), 0, 0);
    EXPECT_EQ(curve.Segment(nullptr, nullptr, nullptr), 1 + i % 6);
    for (int k = 0; k <= 20; ++k) ASSERT_TRUE(Near(PointAt(curve, k / 20.0), spline.At(k / 20.0))) << i;
  }
}

TEST_F(Composite, RoundsOffTheCornerOfASpline) {
  std::vector<kxVector> corner{{0, 0, 0}, {1, 0, 0}, {2, 0, 0}, {3, 0, 0}, {3, 1, 0}, {3, 2, 0}, {3, 3, 0}};
  const std::vector<double> knots = Clamped(3, {0.3, 0.3, 0.3});
  const kxCurve curve = kxCurve().Compo(7, knots.data(), corner.data(), 0, 0);
  // The triple knot makes the spline pass through corner[3], where it turns from x to y. The
  // result must have one speed there, (3, 3, 0), instead of a jump.
  EXPECT_TRUE(Near(PointAt(curve, 0.5), corner[3]) && Near(SpeedAt(curve, 0.5), {3, 3, 0}));
  // With the neighbours moved into the corner, the legs at the joint have no length and so no
  // direction; that is still a valid curve.
  corner[2] = corner[4] = corner[3];
  EXPECT_EQ(kxCurve().Compo(7, knots.data(), corner.data(), 0, 0).CvData()->IsValid(), kxStatOk);
}

TEST_F(Composite, ArcsKeepTheirToleranceAndAreRecognised) {
  const kxVector centre(3, -1, 2), axis = kxVector(1, 2, 2) / 3, x = kxVector(2, -1, 0).Unit(0);
  constexpr double tol = 1e-3;
  for (const double radius : {0.01, 0.64, 3.6, 41.0, 200.0}) {
    for (const double degrees : {10, 90, 120, 180, 270, 300, 359, 360, -45, -180, -270, -360}) {
      SCOPED_TRACE(testing::Message() << radius << ", " << degrees);
      const double angle = degrees * pi / 180;
      const kxCurve arc =
          kxCurve().Circ(centre + radius * x, centre + 5 * axis, axis, Numbers({angle}), tol, 0);
      for (int i = 0; i <= 200; ++i)
        ASSERT_NEAR((PointAt(arc, i / 200.0) - centre).Length(), radius, 1.1 * tol);
      EXPECT_TRUE(Near(arc.EndPnt(), (centre + radius * x).Rotate(centre, axis, angle), 1e-11));
      EXPECT_EQ(arc.BndStat() == kxBndClosed, std::abs(degrees) == 360);

      const Circle circle(arc);
      ASSERT_TRUE(circle.isFound);
      EXPECT_TRUE(Near(circle.centre, centre, 1e-8) && Near(circle.x, x, 1e-8));
      EXPECT_TRUE(Near(circle.normal, angle > 0 ? axis : -axis, 1e-8) &&
                  Near(circle.y, circle.normal % x, 1e-8));
      EXPECT_NEAR(circle.radius, radius, 1e-8);
      EXPECT_NEAR(circle.angle, std::abs(angle), 1e-8);
    }
  }
  ExpectNumbers(KnotsOf(Arc(1, {pi}, 1)), {0, 0.5, 1});
  EXPECT_NEAR(Circle(Arc(2, {0.3, 1.5, 0.1})).angle, 1.9, 1e-12);
  EXPECT_TRUE(Near(Arc(2, {2 * pi}, 1e-6).MeanVec(0, 1), 4 * pi * zAxis, 1e-4));
}

TEST_F(Composite, OtherChainsAreNoArcs) {
  // Moved by -1, the arc of radius 3 starts at (2, 0, 0) with the same tangent as the first, so
  // the join is smooth and the radius alone gives the chain away.
  const kxCurve wider = Arc(3, {1}).Move(-xAxis).Rotate(origin, zAxis, 1);
  const kxCurve curves[] = {Arc(2, {1}).Merge(kxCurve(), wider, nullptr, nullptr, nullptr),
                            Arc(2, {2.5, 2.5}),  // too long for two
                            Arc(2, {2, 2, 2, 2}), Arc(2, {1, 1, 1}).Trans(kxMatrix().Scale(1.1, 1, 1)),
                            Handle(Helix(8, 2, 0.5, 1))};
  for (const kxCurve& curve : curves) EXPECT_FALSE(Circle(curve).isFound) << &curve - curves;
}

TEST_F(Composite, ACircleThatOvershootsIsWhole) {
  Dice dice;
  for (int i = 0; i < 200; ++i) {
    // The sum may pass a full turn by 9e-8; read as an angle modulo 2 pi it would come out near 0.
    kxCurve circle = Arc(10, {pi / 2, pi / 2, pi / 2, pi / 2 + dice.Between(-9e-8, 9e-8)});
    circle = circle.AdjVec(kxPrmStart, circle.StrVec() + dice.Between(-1e-3, 1e-3) * xAxis);
    ASSERT_NEAR(Circle(circle).angle, 2 * pi, 1e-6);
  }
}

TEST_F(Composite, AnswersThroughItsExactCircle) {
  kxCurve arc = Arc(2, {2, 2});
  const double rough = PointAt(arc, 0.1).Length();
  ASSERT_TRUE(arc.SetCano(0.01));
  EXPECT_GT(std::abs(rough - 2), 1e-3);
  arc.Scale(origin, 2).Reverse();
  // The arc covers 4 rad at radius 2 * 2 = 4. Reversed, 0.1 lies at 4 - 0.4 = 3.6.
  EXPECT_TRUE(Near(PointAt(arc.Copy(), 0.1), {4 * std::cos(3.6), 4 * std::sin(3.6), 0}));
  double t = 0;
  EXPECT_TRUE(arc.ProjPnt(yAxis, nullptr, &t, nullptr, kxTrue, 0, kxFalse, 0));
  EXPECT_NEAR(t, 1 - pi / 8, 1e-12);
  EXPECT_EQ(Raised([&] { arc.Scale(origin, -1); }), "Assert");
  EXPECT_TRUE(Near(arc.EndPnt(), 4 * xAxis));
  // An end moved off the circle must show in the points of the curve, which the old circle could
  // not give.
  EXPECT_TRUE(Near(PointAt(arc.AdjPnt(kxPrmEnd, 4.1 * xAxis, kxCntNone), 1), 4.1 * xAxis));
  EXPECT_FALSE(arc.Divide(0, 1, nullptr, nullptr, nullptr).CvData()->TstCrc());
  arc.CvData()->AdjPnt(kxPrmEnd, arc.StrPnt(), kxCntNone, kxTrue);  // no circle has such ends
  EXPECT_TRUE(Near(PointAt(arc, 1), arc.StrPnt()));
}

TEST_F(Composite, MergesArcsThatCarryTheirCircles) {
  kxCurve first = Arc(2, {pi / 2}), second = Arc(2, {pi / 6}).Rotate(origin, zAxis, pi / 2);
  ASSERT_TRUE(first.SetCano(0.01) && second.SetCano(0.01));
  const kxCurve merged = first.Merge(kxCurve(), second, nullptr, nullptr, nullptr);
  EXPECT_EQ(merged.CvData()->IsValid(), kxStatOk);
  EXPECT_NEAR(Circle(merged).angle, 2 * pi / 3, 1e-12);
}

TEST_F(Composite, StaysSmoothWhenAGapIsEnlarged) {
  // A gap of 5e-7 is still merged, but 10 times that is 5e-6; the join must not carry it along as
  // a break in the curve.
  const kxCurve second = Arc(2, {1}).Rotate(origin, zAxis, 1).Move(5e-7 * zAxis);
  kxCurve merged = Arc(2, {1}).Merge(kxCurve(), second, nullptr, nullptr, nullptr);
  EXPECT_EQ(merged.Scale(origin, 10).CvData()->IsValid(), kxStatOk);
}

TEST_F(Composite, StaysApartAtAKinkInACoarseModel) {
  // The coarse length tolerance must not excuse a kink: 0.001 rad joins, 0.1 does not.
  const kxEpsGuard eps(kxEpsKind::EpsMdl, 0.1);
  const kxCurve first = Arc(1, {0.5});
  for (const double kink : {0.001, 0.1}) {
    const kxCurve second = Arc(1, {0.5}).Rotate(origin, zAxis, 0.5).Rotate(first.EndPnt(), zAxis, kink);
    EXPECT_EQ(first.Merge(kxCurve(), second, nullptr, nullptr, nullptr).CvData() != nullptr, kink < 0.01);
  }
}

TEST_F(Composite, CutsNearAKnotAtTheKnot) {
  const kxCurve curve = Twisted({0, 0.2, 0.6, 1}, 0);
  kxCurve before, after;
  // Both cuts are 5e-10 off a knot and are moved onto it, so no sliver of a segment is left over.
  // The knot 0.6 becomes (0.6 - 0.2) / 0.8 = 0.5.
  ExpectNumbers(KnotsOf(curve.Divide(0.2 - 5e-10, 1 - 5e-10, nullptr, &before, &after)), {0, 0.5, 1});
  EXPECT_TRUE(before.CtlNum() == 4 && !after.CvData());
  for (const double t : {0.0, 0.2, 0.3, 1.0}) {
    kxVector p;
    EXPECT_TRUE(curve.Divide(t, t, nullptr, nullptr, nullptr).IsDegen(&p, 0) && Near(p, PointAt(curve, t)));
  }
}

TEST_F(Composite, JudgesItsShapeAsAWhole) {
  // One piece of pi / 50 bulges by 10 * (1 - cos(pi / 100)), about 0.005, and would pass for a
  // line at 0.01; the full circle must not.
  EXPECT_FALSE(Arc(10, std::vector<double>(100, pi / 50)).IsLine(nullptr, nullptr, 0.01));
  EXPECT_TRUE(Handle(Helix(5, 0, 3, 1)).IsLine(nullptr, nullptr, 0));

  // The longest segment is straight, and knows no plane.
  const kxCurve line = kxCurve().Compo(Numbers({0, 1}), Vectors({{1, -9, 0}, xAxis}), none, 0, 0);
  kxVector normal;
  EXPECT_TRUE(Arc(1, {1}).Merge(line, kxCurve(), nullptr, nullptr, nullptr).IsPlanar(nullptr, &normal, 0));
  EXPECT_TRUE(normal.IsPara(zAxis, 1e-12));

  // Only the short last segment leaves the plane.
  const kxCurve lifted = Arc(1, {1, 0.5}).AdjPnt(kxPrmEnd, {0, 1, 1}, kxCntNone);
  // Set to xAxis so that it shows: the normal is written even if the answer is false.
  normal = xAxis;
  EXPECT_FALSE(lifted.IsPlanar(nullptr, &normal, 0));
  EXPECT_TRUE(normal.IsPara(zAxis, 1e-12));

  const kxCurve curve = Twisted({0, 0.5, 1}, 0);
  const kxArray<kxVector> points = curve.CtlPnt();
  // The control points and thus the path are the same; the middle knot alone differs, which
  // already counts at 1e-3.
  const kxCvCompo slower({0, 0.5001, 1}, {points.begin(), points.end()}, kxSpModel);
  EXPECT_FALSE(curve.CvData()->IsSame(&slower, 1e-3));
  EXPECT_TRUE(curve.CvData()->IsSame(&slower, 0.1));
}

TEST_F(Composite, SamplesAnArcTwiceAsOften) {
  const auto samples = [](const kxCurve& curve, int count) {
    kxDoubleAry params;
    curve.PassPnt(kxTsFull, count, &params, nullptr, 0);
    return params.Size() - 1;
  };
  // Each piece gets 4 intervals, doubled on an arc: 2 * 4 * 2 = 16. Stretched to an ellipse, two
  // pieces get 2 * 4 = 8, and a count of 1 is not doubled.
  EXPECT_EQ(samples(Arc(100, {1, 1}), -4), 16);
  EXPECT_EQ(samples(Arc(100, {1, 1}).Trans(kxMatrix().Scale(2, 1, 1)), 4), 8);
  EXPECT_EQ(samples(Arc(100, {1}), 4), 8);
  EXPECT_EQ(samples(Arc(100, {1}), 1), 1);
}

}  // namespace
