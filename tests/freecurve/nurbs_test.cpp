// B-spline curves: evaluation against de Boor's algorithm, knot operations, lengths and compression.
#include "shapes.h"

using namespace test;

namespace {

using BSpline = WorldTest;

// A kxCvNurbs that a function returns can still initialise a local of the tests below, since C++17
// builds the returned object in place and asks for no copy.
static_assert(!std::is_copy_constructible_v<kxCvNurbs> && !std::is_copy_assignable_v<kxCvNurbs> &&
              !std::is_copy_assignable_v<kxCvCompo>);

// The cast isn't checked: the handle must hold data, and that data must be a kxCvNurbs.
kxCvNurbs& DataOf(const kxCurve& curve) { return static_cast<kxCvNurbs&>(*curve.CvData()); }

// The spline of one column of rows.
PlainSpline Column(const QyKnotVector& knots, const kxList<kxVector>& rows, int dim, int column) {
  // Kept in a local so that both iterators on the next line come from the same list.
  const kxList<double> sequence = knots.Sequence();
  PlainSpline spline{knots.Degree(), {sequence.begin(), sequence.end()}, {}};
  // A row is the dim points that belong to one control point, so with dim 3 column 1 is made of
  // rows 1, 4, 7 and so on. The list must hold CtlNum() * dim points.
  for (int i = 0; i < knots.CtlNum(); ++i) spline.points.push_back(rows.at(i * dim + column));
  return spline;
}

TEST_F(BSpline, AgreesWithDeBoor) {
  Dice dice;
  // Put beside 0, 0.4 and 1 below, it makes three spans that are 1.3e-9 wide, next to two of
  // ordinary width.
  constexpr double tiny = 1.3e-9;
  for (const int p : {1, 2, 3, 4, 5, 7, 12, 25}) {
    // One span, then simple knots, then knots that occur up to p + 1 times, where the curve may
    // jump, and last the very short spans.
    const PlainSpline splines[] = {dice.Spline(p, 1, 1), dice.Spline(p, 9, 1), dice.Spline(p, 20, p + 1),
                                   dice.Over(p, {tiny, 0.4, 0.4 + tiny, 1 - tiny})};
    for (const PlainSpline& spline : splines) {
      const kxCurve curve = spline.Curve();
      const std::vector<double> knots = KnotsOf(curve);
      for (std::size_t span = 1; span < knots.size(); ++span) {
        // The true length is never taken as less than 1. So small derivatives are judged by
        // absolute error and large ones by relative error: a derivative of 1e9, as a span of
        // 1.3e-9 can give, may be off by 1e-3.
        double error[3] = {}, size[3] = {1, 1, 1};
        // The share 0 is left out because the curve may jump at the knot on the left, and that
        // knot belongs to the span before. The share 1.0 gives the right knot exactly, which
        // PlainSpline::At also counts to this span.
        for (const double share : {0.001, 0.2, 0.5, 0.9, 1.0}) {
          const double t = std::lerp(knots[span - 1], knots[span], share);
          kxVector found[3];
          curve.PosDrv(t, &found[0], &found[1], &found[2]);
          for (int d = 0; d < 3; ++d) {
            error[d] = std::max(error[d], (found[d] - spline.At(t, d)).Length());
            size[d] = std::max(size[d], spline.At(t, d).Length());
          }
        }
        SCOPED_TRACE(testing::Message()
                     << "degree " << p << ", spline " << &spline - splines << ", span " << span);
        // A position needs no scale, as the control points, and so the curve, lie in a cube from
        // -1 to 1.
        EXPECT_LE(error[0], p <= 7 ? 1e-12 : 1e-11);
        // For degree 1 the second derivative is expected to be zero, which is what At returns for
        // a derivative above the degree.
        for (int d = 1; d < 3 && p <= 7; ++d) EXPECT_LE(error[d], 1e-12 * size[d]) << d;
      }
    }
  }
}

TEST_F(BSpline, RefusesBadInput) {
  // Six knots and three points fit degree 2 with three control points and no other pair tried
  // here.
  const std::vector<double> knots = Clamped(2, {});
  const kxVector points[] = {origin, xAxis, {0, notANumber, 0}};
  // Each call passes the same short arrays, so the counts have to be refused before the arrays are
  // read by them: 70000 points would run far past the end. A degree of 65538 would become a
  // fitting 2 if it were cut to 16 bits first.
  const auto made = [&](int p, int n) {
    return Raised([&] { kxCurve().Nurbs(p, n, knots.data(), points, 0, 0); });
  };
  for (const std::string& error : {made(0, 3), made(3, 3), made(2, 70000), made(65538, 3), made(2, -1)})
    EXPECT_EQ(error, "InvKnot");
  // Here the counts do fit, so what is refused is the point that is not a number.
  EXPECT_EQ(made(2, 3), "Assert");

  // The corner in the middle makes the data invalid by IsValid, yet the curve can be built and
  // asked. Its points and its knots both have the indices 0 to 2, so 3 is one past the end: an
  // error for a point, a multiplicity of 0 for a knot.
  const kxCurve polyline = Handle(Spline(1, {0.5}, {origin, xAxis, yAxis}));
  EXPECT_EQ(polyline.CvData()->IsValid(), kxStatInvalid);
  EXPECT_EQ(Raised([&] { polyline.CtlPnt(3); }), "InvBasic");
  EXPECT_EQ(Raised([&] { polyline.Copy().Mirror(origin, origin); }), "Assert");
  EXPECT_EQ(polyline.Knot(3).Mul_(), 0);
  // The end lies 2e-8 past the knot at 0.5 and must not be pulled onto it: the piece then has a
  // start, the corner and an end, where a snapped one would have two points.
  EXPECT_EQ(polyline.Divide(0, 0.5 + 2e-8, nullptr, nullptr, nullptr).CtlNum(), 3);  // keeps its corner
}

TEST_F(BSpline, ACopyKeepsCloseKnots) {
  Dice dice;
  const PlainSpline spline = dice.Over(3, {0.5, 0.5005});
  // Over 0 to 1000 the inner knots are 0.5 apart, well over the tolerance of 1e-3 given below. The
  // curve itself runs from 0 to 1, where they are 0.0005 apart, so applying the tolerance again in
  // a copy would merge them.
  std::vector<double> wide = spline.knots;
  for (double& knot : wide) knot *= 1000;
  const kxCurve curve = kxCurve().Nurbs(3, 6, wide.data(), spline.points.data(), 1e-3, 0);
  EXPECT_TRUE(Follows(curve.Copy(), spline.Curve(), 0, 1, 1e-13));
  // 0.4999 is too near the knot at 0.5 to become a knot of its own, and too far to be taken for
  // it. At 1e-12 it is taken for the knot, which leaves one cubic span with four points. MeanVec
  // needs no new knot and accepts the same range.
  EXPECT_EQ(Raised([&] { curve.Divide(0.2, 0.4999, nullptr, nullptr, nullptr); }), "InvBasic");
  EXPECT_EQ(curve.Divide(0.2, 0.5 - 1e-12, nullptr, nullptr, nullptr).CtlNum(), 4);
  EXPECT_EQ(Raised([&] { curve.MeanVec(0.2, 0.4999); }), "");
  EXPECT_TRUE(Follows(curve.Segment(1), curve, 0.5, 0.5005, 1e-13));
}

TEST_F(BSpline, KnotOperationsKeepEveryColumn) {
  Dice dice;
  constexpr int dim = 3;
  for (int round = 0; round < 100; ++round) {
    const int p = 1 + round % 5;
    // Inner knots occur at most p times, so the curve has no jump. Just the knots of this spline
    // are used; the points come from the rows below.
    const QyKnotVector start = DataOf(dice.Spline(p, 1 + dice.Below(6), p).Curve()).GetKnotVector();
    kxList<kxVector> rows(start.CtlNum() * dim);
    for (kxVector& point : rows) point = dice.Point();
    // Taken before any change, as the reference for both operations. The column varies with the
    // round, so that each of the three is tested.
    const PlainSpline column = Column(start, rows, dim, round % dim);

    // New knots and old ones, the ends among them, and one twice.
    std::vector<double> params{dice.Between(0, 1), dice.Between(0, 1),
                               start.Knots()[dice.Below(start.KnotNum())] + 1e-12};
    params.push_back(params[0]);
    // KnotInsertion wants its parameters in ascending order.
    std::ranges::sort(params);
    std::vector<short> mults;
    for (int i = 0; i < 4; ++i) mults.push_back(1 + dice.Below(p + 1));
    QyKnotVector knots = start;
    kxCvNurbs::KnotInsertion(params.data(), mults.data(), 4, 0, dim, rows, knots);
    // Of the four parameters one repeats another and one lies 1e-12 from an old knot, so two
    // distinct knots are added even at tolerance 0.
    EXPECT_EQ(knots.KnotNum(), start.KnotNum() + 2);
    for (int i = 0; i < 4; ++i) {
      const auto isIt = [&](double knot) { return std::abs(knot - params[i]) < 1e-11; };
      // At least, not exactly: the old knot may have occurred more often already, and the repeated
      // parameter may have asked for more in its other entry.
      EXPECT_GE(std::ranges::count_if(knots.Sequence(), isIt), mults[i]);
    }
    for (int i = 0; i <= 20; ++i)
      ASSERT_TRUE(Near(Column(knots, rows, dim, round % dim).At(i / 20.0), column.At(i / 20.0)));

    // Odd rounds start at a knot that exists by now, even rounds at a new place before it. The
    // last parameter can be the end knot plus 1e-12, hence the limit of 1.
    const double t0 = round % 2 ? params[0] : dice.Between(0, params[0]), t1 = std::min(params[3], 1.0);
    kxCvNurbs::ActiveSplit(t0, t1, dim, knots, rows, 0);
    // The part that is left keeps its parameters instead of being stretched to 0 to 1, so it can
    // be compared with the old curve at the same t.
    EXPECT_NEAR(knots.Knots().front(), t0, 1e-11);
    for (const double share : {0.01, 0.3, 0.7, 0.99}) {
      const double t = std::lerp(t0, t1, share);
      ASSERT_TRUE(Near(Column(knots, rows, dim, round % dim).At(t), column.At(t))) << round;
    }
  }
}

TEST_F(BSpline, KnotOperationsRefuseAndChangeNothing) {
  const kxCvNurbs curve = Spline(2, {0.5}, {origin, xAxis, yAxis, zAxis});
  QyKnotVector knots = curve.GetKnotVector();
  kxList<kxVector> points(curve.Points().begin(), curve.Points().end());
  // In turn: descending, before the start, past the end, not a number, too near the knot at 0.5,
  // too near each other, and equal. The last has multiplicity 4, over the limit of p + 1 = 3 for
  // the insertion, and is an empty range for the split.
  const struct {
    double t0, t1;
    short mult;
  } cases[] = {{0.3, 0.2, 1},    {-0.1, 0.2, 1},   {0.2, 1.1, 1}, {0.2, notANumber, 1},
               {0.2, 0.5001, 1}, {0.2, 0.2001, 1}, {0.2, 0.2, 4}};
  // The same knots and points go through both calls of each case, so a change left by one failure
  // would show in this round's check.
  for (const auto& c : cases) {
    const double params[] = {c.t0, c.t1};
    const short mults[] = {1, c.mult};
    EXPECT_EQ(Raised([&] { kxCvNurbs::KnotInsertion(params, mults, 2, 1e-3, 1, points, knots); }), "InvBasic")
        << &c - cases;
    EXPECT_EQ(Raised([&] { kxCvNurbs::ActiveSplit(c.t0, c.t1, 1, knots, points, 1e-3); }), "InvBasic")
        << &c - cases;
    EXPECT_TRUE(knots.IsSame(&curve.GetKnotVector()) && points.size() == 4);
  }
}

TEST_F(BSpline, NewKnotsAreSetWholeOrNotAtAll) {
  QyKnotVector knots(1, {0, 1}, {2, 2});
  const double values[] = {-1, 0.5, 2};
  // Cut to 16 bits, 65537 is 1 and would pass as a simple knot, so it must be refused before it is
  // narrowed.
  const int wrapping[] = {3, 65537, 3}, mults[] = {3, 2, 3};
  EXPECT_EQ(Raised([&] { knots.Set(2, 3, values, wrapping); }), "InvKnot");
  // Two control points are those of the old degree 1 with four knots; the new knots would give 8 -
  // 2 - 1 = 5.
  EXPECT_EQ(knots.CtlNum(), 2);
  knots.Set(2, 3, values, mults);
  const double sequence[] = {-1, -1, -1, 0.5, 0.5, 2, 2, 2, /* beyond it */ -1};
  // The multiplicities 3, 2 and 3 make a sequence of eight, so j = 8 asks for one knot past its
  // end.
  for (int j = 0; j < 9; ++j)
    EXPECT_EQ(kxCvNurbs::ExtendedKV(3, values, knots.Mults().data(), j), sequence[j]);
}

TEST_F(BSpline, TheWholeIsNotDivided) {
  const kxCurve curve = Dice().Spline(3, 1, 1).Curve();
  kxCurve before;
  // Starts as true so that the call has to write the false that is expected.
  kxBool done = kxTrue;
  // 1e-12 counts as the start, so this is the whole range. The result and the part before are then
  // both the full curve, and nothing is reported as divided.
  EXPECT_TRUE(curve.Divide(1e-12, 1, &done, &before, nullptr).IsSame(curve, kxFalse, 0));
  EXPECT_TRUE(!done && before.IsSame(curve, kxFalse, 0));
  EXPECT_FALSE(curve.Segment(0).CvData());
  EXPECT_EQ(Raised([&] { curve.Divide(0.5, 0.5, nullptr, nullptr, nullptr); }), "InvBasic");
}

TEST_F(BSpline, TheLongestCurveIsDivided) {
  // This many spans with simple knots use as many distinct knots as maxKnots allows. A division
  // that first added both of its ends and then dropped the outside would exceed the limit on the
  // way.
  const kxCurve curve = Dice().Spline(3, QyKnotVector::maxKnots - 1, 1).Curve();
  EXPECT_TRUE(Follows(curve.Divide(1e-6, 1 - 1e-6, nullptr, nullptr, nullptr), curve, 1e-6, 1 - 1e-6, 1e-9));
}

TEST_F(BSpline, AMergeMovesTheCurveNoFartherThanItsGap) {
  Dice dice;
  for (const int p : {1, 2, 3, 5}) {
    const kxCurve curve = dice.Over(p, {0.3, 0.6}).Curve();
    const double cut = 0.6 + 5e-5;  // the first part ends in a short span
    kxCurve first;
    kxCurve second = curve.Divide(cut, 1, nullptr, &first, nullptr);
    double t1 = 0;
    // The shift opens a gap of 5e-7 between the end of the first part and the start of the second.
    // The merged curve may be off by hardly more than that.
    const kxCurve merged = first.Merge(kxCurve(), second.Move(5e-7 * zAxis), nullptr, nullptr, &t1);
    ASSERT_TRUE(merged.CvData());
    EXPECT_TRUE(Follows(merged, curve, 0, 1, 5.1e-7)) << p;
    // The joint keeps its old parameter, so the parts got back their shares of the range, 0.60005
    // and 0.39995.
    EXPECT_NEAR(t1, cut, 1e-9);
    // The knots are 0, 0.3, 0.6, the cut and 1, so index 3 is the joint. Multiplicity p - 1 keeps
    // the first derivative continuous there. For degree 1 it is 2, which leaves room for the end
    // points of both parts.
    EXPECT_EQ(merged.Knot(3).Mul_(), p == 1 ? 2 : p - 1);
  }
  // They meet at xAxis in the same direction but differ in degree, and the merge gives an empty
  // curve.
  const kxCurve line = Handle(Spline(1, {}, {origin, xAxis})),
                parabola = Handle(Spline(2, {}, {xAxis, 2 * xAxis, yAxis}));
  EXPECT_FALSE(line.Merge(kxCurve(), parabola, nullptr, nullptr, nullptr).CvData());
}

TEST_F(BSpline, AdjustingOneEndLeavesTheOther) {
  Dice dice;
  for (const int n : {2, 3, 4}) {
    const kxCurve curve = dice.Over(n - 1, {}).Curve();
    for (const kxCntStat keep : {kxCntPosition, kxCntTangent}) {
      const kxCurve moved = curve.AdjPnt(kxPrmStart, curve.StrPnt() + zAxis, keep);
      for (int i = 0; i < n; ++i) {
        // The start point moves, and with it the point whose index is the value of keep, so that
        // the tangent stays. The last point stays even then: with n = 2 the neighbour of the start
        // is the other end.
        const bool moves = i == 0 || (i == keep && i < n - 1);
        EXPECT_TRUE(Near(moved.CtlPnt(i) - curve.CtlPnt(i), moves ? zAxis : origin));
      }
    }
    // With two points there is none between the ends that could turn the tangent, so the straight
    // one is refused.
    EXPECT_EQ(Raised([&] { curve.AdjVec(kxPrmEnd, zAxis); }), n == 2 ? "InvCvType" : "");
  }
}

TEST_F(BSpline, EachSpanIsMeasuredByItself) {
  // At 1e-8 the leg of length 100 takes up almost none of the parameter range, and samples spread
  // evenly over the whole curve would miss it.
  for (const double knot : {1e-8, 0.001, 0.5}) {
    const kxCurve polyline = Handle(Spline(1, {knot}, {origin, 100 * xAxis, 100 * xAxis + yAxis}));
    EXPECT_NEAR(polyline.Length(0, 1), 101, 1e-9);
    // A start before 0 counts as 0, which leaves half of the first leg. Reversed, the leg of
    // length 1 comes first, over 0 to 1 - knot, and half of it is 0.5.
    EXPECT_NEAR(polyline.Length(-1, knot / 2), 50, 1e-9);
    EXPECT_NEAR(polyline.RevDir().Length(0, (1 - knot) / 2), 0.5, 1e-9);
  }
  // It runs out to 4/3 and turns back.
  EXPECT_NEAR(Spline(2, {}, {origin, 2 * xAxis, xAxis}).Length(0, 1), 5.0 / 3, 1e-3);
  // The same curve a thousand times larger, 4000/3 out and 1000/3 back, has to meet the same
  // absolute error.
  EXPECT_NEAR(Spline(2, {}, {origin, 2000 * xAxis, 1000 * xAxis}).Length(0, 1), 5000.0 / 3, 1e-3);
}

// A short span of a high degree still has many waves.
TEST_F(BSpline, EachWaveOfASpanIsMeasured) {
  constexpr double knot = 0.95;
  constexpr int sides = 400;
  Dice dice;
  for (int i = 0; i < 1000; ++i) {
    const kxCurve curve = dice.Over(25, {knot}).Curve();
    const auto at = [&](int k) { return PointAt(curve, knot + (1 - knot) * k / sides); };
    double length = 0;
    // The 400 chords can't be longer than the curve, and the 0.4 percent below has to cover their
    // shortfall as well as the error of Length.
    for (int k = 0; k < sides; ++k) length += (at(k + 1) - at(k)).Length();
    ASSERT_NEAR(curve.Length(knot, 1), length, 0.004 * length) << i;
  }
}

TEST_F(BSpline, AStraightOneIsALineAndNoPlane) {
  // The points go back from 2.5 to 1 but the curve doesn't: its derivative, 3(7.5t² - 8t + 2.5),
  // has no zero. As a straight curve lies in many planes, IsPlanar has none to give.
  const kxCvNurbs straight = Spline(3, {}, {origin, 2.5 * xAxis, xAxis, 3 * xAxis});
  kxVector end;
  EXPECT_TRUE(straight.IsLine(nullptr, &end, 0) && Near(end, 3 * xAxis));
  EXPECT_FALSE(straight.IsPlanar(nullptr, nullptr, 0));
  const std::vector<kxVector> points{origin, xAxis, yAxis, zAxis};
  const kxCvNurbs other = Spline(2, {0.6}, points);
  // The points are the same and the knots differ, which the wide tolerance of 1 doesn't excuse.
  EXPECT_FALSE(Spline(2, {0.5}, points).IsSame(&other, 1));
}

TEST_F(BSpline, AFlatOneHasItsPlaneWithinAnyTolerance) {
  // With a bow of 1e-5 the curve is nearly straight, and the larger tolerances would let it pass
  // for a line. The plane must still be found, with its normal along z.
  for (const double bow : {1e-5, 1e-3, 1.0}) {
    const kxCvNurbs flat = Spline(3, {}, {origin, {3, bow, 0}, {7, bow, 0}, 10 * xAxis});
    for (const double tol : {0.0, 1e-3, 0.01}) {
      kxVector normal;
      EXPECT_TRUE(flat.IsPlanar(nullptr, &normal, tol) && normal.IsPara(zAxis, 1e-9)) << bow << ", " << tol;
    }
  }
}

struct Stream {
  // The decision is made in the initialiser, before the body fetches its result.
  // GetCompressedControlPoints has to follow it, as it takes no precision itself.
  Stream(kxCvNurbs& curve, short precision) : asDoubles(curve.IsThereControlPointsToBeStreamed(precision)) {
    curve.GetCompressedControlPoints(integers, magnitude);
  }
  bool asDoubles;
  // The start values, null and -1, let a test see whether the call wrote them. Nothing here frees
  // the integers.
  const std::int32_t* integers = nullptr;
  int magnitude = -1;
};

TEST_F(BSpline, CompressesItsPoints) {
  // At precision 1 the step is 0.01, so x becomes 1, 100, 200, 350; 0.5 rounds up to 1 and -0.5 up
  // to 0. Stored are the first value, the first difference 99, and then how far each point falls
  // short of a straight continuation: 2 * 100 - 1 - 200 = -1 and 2 * 200 - 100 - 350 = -50.
  kxCvNurbs curve = Spline(3, {}, {{0.005, -0.005, 0}, xAxis, 2 * xAxis, 3.5 * xAxis});
  const Stream stream(curve, 1);
  EXPECT_TRUE(
      std::ranges::equal(std::span(stream.integers, 12), std::array{1, 0, 0, 99, 0, 0, -1, 0, 0, -50, 0, 0}));
  EXPECT_EQ(stream.magnitude, 99);
  // The curve hasn't changed, so the first decision stands and the new precision has no effect.
  EXPECT_EQ(Stream(curve, 5).magnitude, 99);

  Dice dice;
  for (const short precision : {-3, -2, -1, 0, 4}) {
    // At precision 4 the step is 1e-5, and coordinates up to 2000 become 2e8. The stored second
    // differences reach at most four times that, 8e8, which fits 32 bits.
    const kxCurve random = dice.Spline(3, 20, 1).Curve().Scale(origin, 2000);
    const Stream integers(DataOf(random), precision);
    ASSERT_FALSE(integers.asDoubles);
    // Fewer points than were stored can be decoded, as each is built from the ones before it. The
    // array belongs to the caller, even for none.
    for (const int n : {0, 1, random.CtlNum()}) {
      const std::unique_ptr<double[]> x(kxCvNurbs::DecodeCPIntergers(n, precision, integers.integers));
      for (int i = 0; i < n; ++i) {
        const kxVector miss = kxVector(x[3 * i], x[3 * i + 1], x[3 * i + 2]) - random.CtlPnt(i);
        // The differences are whole numbers, so rounding errors don't add up along the curve: each
        // coordinate stays within half a step, which is 50 at precision -3.
        EXPECT_LE(std::max({std::abs(miss.X()), std::abs(miss.Y()), std::abs(miss.Z())}),
                  0.5 / std::pow(10, precision + 1));
      }
    }
  }
}

TEST_F(BSpline, AbandonsACompressionThatDoesNotFit) {
  // At precision -1 the step is 1, so the first two are at the edge of 32 bits. 3e7 at precision 2
  // becomes 3e10, and 10 to the power 401 is beyond a double, so even a zero coordinate is refused
  // there.
  const struct {
    double x;
    short precision;
    bool fits;
  } cases[] = {{2147483646, -1, true}, {-2147483647, -1, false}, {3e7, 2, false},
               {1e30, 0, false},       {0, 400, false},          {1, -400, false}};
  for (const auto& c : cases) {
    kxCvNurbs curve = Spline(1, {}, {origin, c.x * xAxis});
    const Stream stream(curve, c.precision);
    EXPECT_EQ(stream.asDoubles, !c.fits);
    EXPECT_TRUE(c.fits ? stream.magnitude == c.x : !stream.integers && stream.magnitude == 0);
    curve.Scale(origin, 0).Move(yAxis);  // a change asks for a new decision
    // Both points are now at yAxis, and a step of 0.1 turns its 1 into 10.
    EXPECT_EQ(Stream(curve, 0).magnitude, 10);
  }
}

}  // namespace
