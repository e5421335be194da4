// What all kinds of curve data share: ends, curvature, knots, projection, sampling.
#include "curve/kxCvData.h"

#include <gtest/gtest.h>

#include <limits>
#include <random>

#include "curve/kxCvLib.h"
#include "curve/kxCvLine.h"
#include "curve/kxKeptSamples.h"
#include "foundation/kxKnot.h"
#include "mesh/kxPolyln.h"
#include "support/curves.h"
#include "support/failing_heap.h"
#include "support/maths.h"
#include "support/raised.h"
#include "support/world.h"

using test::Bezier, test::Helix, test::PointAt, test::Spline;

namespace {

const double pi = std::acos(-1.0);

// A flat spiral of one turn: every point near it has one nearest point.
kxCvCompo Spiral(int n) {
  // The radius grows from 2 to 3 during the turn, so the ends lie at (2, 0, 0) and (3, 0, 0), 1
  // apart.
  return test::Follow(
      n, [](double t) { return kxVector(std::cos(2 * pi * t), std::sin(2 * pi * t), 0) * (2 + t); },
      [](double t) {
        const kxVector out(std::cos(2 * pi * t), std::sin(2 * pi * t), 0);
        // By the product rule: the factor 2 + t grows at rate 1, which leaves out itself, and out
        // turns by 2 * pi per unit of t, which gives its perpendicular times 2 * pi * (2 + t).
        return out + kxVector(-out.Y(), out.X(), 0) * (2 * pi * (2 + t));
      });
}

// From 0 to n on the x axis, in n pieces.
kxCvCompo StraightPieces(int n) {
  // The derivative is constant, so x is n * t throughout and a parameter can be read off a
  // position: with n = 3, x = 1 lies at 1/3.
  return test::Follow(
      n, [n](double t) { return kxVector(n * t, 0, 0); }, [n](double) { return kxVector(n, 0, 0); });
}

// Evenly spaced control points give constant speed, x = 3 * t, which the expected parameters in
// the tests below rely on.
kxCvBez3 Straight() { return Bezier({{{0, 0, 0}, {1, 0, 0}, {2, 0, 0}, {3, 0, 0}}}); }
kxCvNurbs StraightSpline() { return Spline(1, {}, {{0, 0, 0}, {3, 0, 0}}); }

// Samples the curve and returns the parameters, checking on the way that PassPnt fills both arrays
// to the same length and that each point is the curve's point at its parameter. The tests then
// need to look at the parameters only.
std::vector<double> Params(const kxCvData& curve, kxTsType type, int count, double tol) {
  kxDoubleAry params;
  kxArray<kxVector> points;
  curve.PassPnt(type, count, &params, &points, tol);
  EXPECT_EQ(points.Size(), params.Size());
  for (int i = 0; i < points.Size(); ++i) EXPECT_TRUE(Near(points[i], PointAt(curve, params[i])));
  return {params.begin(), params.end()};
}

}  // namespace

TEST(CurveData, EndsAndCurvature) {
  const kxCvCompo helix = Helix(16, 2, 3, 1);
  EXPECT_TRUE(Near(helix.StrPnt(), {2, 0, 0}));
  EXPECT_TRUE(Near(helix.EndPnt(), {2, 0, 3}));
  // One turn of radius 2 while t runs from 0 to 1 has a speed of 2 * 2 * pi across the axis and 3
  // along it. After a whole turn the direction is that of the start again.
  EXPECT_TRUE(Near(helix.StrVec(), {0, 4 * pi, 3}));
  EXPECT_TRUE(Near(helix.EndVec(), {0, 4 * pi, 3}));

  // The rise per radian, about 0.477. A helix of radius r and this slope c has the curvature r /
  // (r * r + c * c), here 2 / 4.228 = 0.473. The cubic pieces only come near a helix, hence the
  // wide tolerance of 0.02 on the length, while the right angle to the tangent has to hold to
  // rounding.
  const double slope = 3 / (2 * pi);
  for (double t : {0.1, 0.5, 0.83}) {
    kxVector d1, curvature;
    helix.PosDrv(t, nullptr, &d1, nullptr);
    helix.CrvVec(t, &curvature);
    EXPECT_NEAR(curvature * d1, 0, 1e-12);
    EXPECT_NEAR(curvature.Length(), 2 / (4 + slope * slope), 0.02);
  }

  // The first two control points coincide, so the derivative at 0 vanishes and curvature has no
  // defined direction or size there. The expected answer is a zero vector; curvature starts as (1,
  // 1, 1) to show that it gets written.
  const kxCvBez3 cusp = Bezier({{{0, 0, 0}, {0, 0, 0}, {1, 1, 0}, {2, 0, 0}}});
  kxVector curvature(1, 1, 1);
  cusp.CrvVec(0, &curvature);
  EXPECT_TRUE(Near(cusp.StrVec(), {}, 0));
  EXPECT_TRUE(Near(curvature, {}, 0));
}

TEST(CurveData, FindsTheKnotInterval) {
  std::mt19937 random(1);
  std::uniform_real_distribution<> uniform;
  for (int n : {2, 3, 4, 50}) {
    kxDoubleAry knots(n);
    // The fifth power crowds the knots towards 0: 0.5 becomes 0.03. An index guessed from even
    // spacing would be far off.
    for (double& t : knots) t = std::pow(uniform(random), 5);  // very uneven
    std::sort(knots.begin(), knots.end());
    // The ends are set after sorting. The values lie between 0 and 1, so the order stays intact.
    knots[0] = 0;
    knots[n - 1] = 1;
    for (int i = 0; i < n - 1; ++i) {
      // A knot belongs to the interval that begins with it, so knot i gives i, just as the middle
      // of that interval does.
      EXPECT_EQ(kxCvData::GetTPrmIndex(knots[i], knots), i);
      EXPECT_EQ(kxCvData::GetTPrmIndex((knots[i] + knots[i + 1]) / 2, knots), i);
    }
    // Parameters outside go to the nearest interval. No interval begins at the last knot, so 1
    // falls into the last one as well: with 4 knots that is 2.
    EXPECT_EQ(kxCvData::GetTPrmIndex(-0.5, knots), 0);
    EXPECT_EQ(kxCvData::GetTPrmIndex(1, knots), n - 2);
    EXPECT_EQ(kxCvData::GetTPrmIndex(7, knots), n - 2);
  }
  // A single knot bounds no interval, so there is no index to return.
  EXPECT_EQ(Raised([] { kxCvData::GetTPrmIndex(0.5, kxDoubleAry(1)); }), "Assert");
  EXPECT_EQ(Raised([] { kxCvData::GetTPrmIndex(0.5, kxDoubleAry(3)); }), "Assert");
}

TEST(CurveData, AnswersForWhatAKindLacks) {
  const kxCvLine curve({0, 0, 0}, {3, 0, 0}, kxSpModel);
  const kxCvData& data = curve;
  EXPECT_EQ(Raised([&] { data.CtlPnt(0); }), "NoModule");
  EXPECT_EQ(Raised([&] { data.CtlPnt(); }), "NoModule");
  EXPECT_EQ(Raised([&] { data.Extend(0, 0, nullptr, nullptr, nullptr); }), "NoSupport");
  // Asking for a knot that a line doesn't have yields 0 and raises nothing, unlike the calls for
  // control points above.
  EXPECT_EQ(data.Knot(3).Val(), 0);
  EXPECT_EQ(data.CvElem(), nullptr);
  EXPECT_EQ(data.PrMdl(), nullptr);
  EXPECT_EQ(data.IsValid(), kxStatOk);
}

TEST(CurveData, PolylineRunsThroughTheSamples) {
  const kxCvCompo curve = Spiral(4);
  kxPolyln line = curve.Polyline(kxTsFull, 20, 0.01);
  // The same arguments as for the polyline, so both must hold the same samples in the same order.
  const std::vector<double> params = Params(curve, kxTsFull, 20, 0.01);
  ASSERT_EQ(line.PntSize(), static_cast<int>(params.size()));
  // The index list names the points in order, 0, 1, 2 and so on, and closes with -1, hence one
  // entry more than there are points.
  ASSERT_EQ(line.IdxSize(), line.PntSize() + 1);
  for (int i = 0; i < line.PntSize(); ++i) {
    EXPECT_EQ(line.GetIdx(i), i);
    EXPECT_TRUE(Near(line.GetPnt(i), PointAt(curve, params[i])));
  }
  EXPECT_EQ(line.GetIdx(line.PntSize()), -1);
  EXPECT_EQ(line.GetSegIdx_().Size(), 0);

  // Without a tolerance the number of pieces has to be a multiple of the count.
  EXPECT_EQ(Raised([] { Straight().Polyline(kxTsFull, 3, 0); }), "Assert");
  // For kxTsTwo the count of 3 is accepted without a tolerance, the empty string standing for no
  // error. A count of 0 is refused here too.
  EXPECT_EQ(Raised([] { Straight().Polyline(kxTsTwo, 3, 0); }), "");
  EXPECT_EQ(Raised([] { Straight().Polyline(kxTsTwo, 0, 0); }), "Assert");
}

// Each foot against the nearest of many samples.
TEST(CurveProjection, FindsTheNearestPoint) {
  std::mt19937 random(2);
  std::uniform_real_distribution<> uniform;
  for (int n : {1, 2, 5, 40}) {
    // One cubic for n = 1 and spirals of n pieces otherwise, held by the base type so that the
    // loop below treats both alike.
    const kxPtr<kxCvData> data(n == 1 ? Bezier({{{0, 0, 0}, {1, 1, 0}, {2, 1, 1}, {3, 0, 1}}}).Copy()
                                      : Spiral(n).Copy());
    const kxCvData& curve = *data;
    for (int i = 0; i < 300; ++i) {
      // A point next to the curve, in the plane across it.
      const double at = i % 3 == 0 ? double(i % (n + 1)) / n : uniform(random);  // often on a joint
      kxVector pos, tangent;
      curve.PosDrv(at, &pos, &tangent, nullptr);
      // The cross product with the tangent makes side perpendicular to the curve, so pos is a foot
      // of p. The z component of 1 keeps the other factor from being parallel to the tangent of
      // the flat spiral, which would leave no side at all.
      kxVector side = tangent % kxVector(uniform(random), uniform(random), 1);
      // An offset below 0.3 stays well within the spiral's radius of curvature, about 2 or more,
      // and below half the gap of 1 between its ends, so no other part of the spiral comes nearer.
      const kxVector p = pos + side.Unit(0) * (0.3 * uniform(random));

      kxVector foot;
      double t, dist;
      ASSERT_TRUE(curve.ProjPnt(p, &foot, &t, &dist, kxTrue, 0, kxFalse, 0)) << n << " pieces, at " << at;
      EXPECT_TRUE(Near(foot, PointAt(curve, t), 1e-6));
      EXPECT_NEAR((foot - p).Length(), dist, 1e-12);
      double nearest = dist;
      // The step of 1/512 is exact in binary, so s reaches 1 itself. As nearest starts from dist,
      // it can only fall below it, and the check fails when some sample is more than 1e-6 nearer
      // than the foot.
      for (double s = 0; s <= 1; s += 1.0 / 512)
        nearest = std::min(nearest, (PointAt(curve, s) - p).Length());
      EXPECT_NEAR(dist, nearest, 1e-6) << n << " pieces, at " << at;

      // The sixth argument limits the distance, where the 0 in the call above means no limit. The
      // last two offer a parameter to start from. A limit just above dist must still let the foot
      // through.
      EXPECT_TRUE(curve.ProjPnt(p, nullptr, nullptr, nullptr, kxTrue, dist + 1e-6, kxTrue, at));
      // With a dist of 1e-4 the reduced limit would be 0, which means no limit, and below that it
      // would be negative.
      if (dist > 1e-3) {
        EXPECT_FALSE(curve.ProjPnt(p, nullptr, nullptr, nullptr, kxTrue, dist - 1e-4, kxFalse, 0));
      }
    }
  }
}

// Where a curve stands still, at an end or at a cusp, no direction shows that the distance falls beside it.
// At a corner, the direction of one side tells nothing about the other.
TEST(CurveProjection, FindsFeetBesideCuspsAndCorners) {
  // For the cusp the derivative at 0.5 is 3/4 * (b + left - right - a), and (36, 0) + (0, 30) -
  // (36, 30) is zero. The slow ends come from doubled control points, where the derivative
  // vanishes as well.
  const kxVector a(0, 0, 0), b(36, 0, 0), left(0, 30, 0), right(36, 30, 0);
  const struct {
    const char* name;
    kxPtr<kxCvData> curve;
    double at;
  } cases[] = {{"slow start", Bezier({{a, a, right, b}}).Copy(), 0},
               {"slow end", Bezier({{a, a, b, b}}).Copy(), 1},
               {"cusp", Bezier({{a, right, left, b}}).Copy(), 0.5},
               {"corner", Spline(1, {0.5}, {a, left, right}).Copy(), 0.5}};
  for (const auto& [name, curve, at] : cases) {
    for (const double beside : {-0.1, -0.01, -0.001, 0.001, 0.01, 0.1}) {
      // Cases at an end keep the three offsets that lead into the curve; those at 0.5 use all six.
      if (at + beside < 0 || at + beside > 1) continue;
      SCOPED_TRACE(std::string(name) + ' ' + std::to_string(beside));
      kxVector pos, tangent;
      curve->PosDrv(at + beside, &pos, &tangent, nullptr);
      double dist = 9;
      // The curves are flat, so a point lifted by 1e-4 out of their plane has its foot right below
      // it, and no other part of the curve can be nearer than 1e-4.
      EXPECT_TRUE(curve->ProjPnt(pos + kxVector(0, 0, 1e-4), nullptr, nullptr, &dist, kxTrue, 0, kxFalse, 0));
      EXPECT_NEAR(dist, 1e-4, 1e-8);
    }
  }
}

// Where a curve starts or ends slowly, steps are short long before they are there, and far from the origin
// the coordinates have lost digits.
TEST(CurveProjection, FindsItsOwnPoints) {
  const kxVector a(0, 0, 0), b(3, 1, 0), c(10, 0, 0);
  std::mt19937 random(2);
  std::uniform_real_distribution<> number(-5, 5);
  // Twelve control points fit degree 7 with four inner knots: 7 + 1 + 4.
  std::vector<kxVector> tangle;
  for (int i = 0; i < 12; ++i) tangle.emplace_back(number(random), number(random), number(random));
  const struct {
    const char* name;
    kxPtr<kxCvData> curve;
  } cases[] = {{"slow end", Bezier({{a, b, c, c}}).Copy()},
               {"slow start", Bezier({{a, a, b, c}}).Copy()},
               {"slow ends", Bezier({{a, a, c, c}}).Copy()},
               {"still at the start", Bezier({{a, a, a, c}}).Copy()},
               {"spiral", Spiral(7).Copy()},
               {"tangle", Spline(7, {0.1, 0.5, 0.6, 0.8}, tangle).Copy()}};
  // The places crowd towards both ends, where the slow curves hardly move.
  const double places[] = {0, 1e-4, 1e-3, 5e-3, 0.02, 0.31, 0.5, 0.77, 0.98, 0.995, 0.999, 0.9999, 1};
  for (const auto& [name, given] : cases) {
    for (const double size : {0.06, 1.0, 30.0}) {
      for (const double far : {0.0, 3e4}) {
        SCOPED_TRACE(std::string(name) + " of " + std::to_string(size) + ", " + std::to_string(far) +
                     " away");
        // Scale and Move change the curve in place, so each combination starts from a fresh copy.
        // Scaling comes first: about the origin it would otherwise stretch the shift too.
        const kxPtr<kxCvData> curve = given->Copy();
        curve->Scale({}, size).Move(far * kxVector(1, -0.7, 0.3));
        for (const double at : places) {
          for (const kxBool bounded : {kxFalse, kxTrue}) {
            double t = 9, dist = 9;
            EXPECT_TRUE(curve->ProjPnt(PointAt(*curve, at), nullptr, &t, &dist, bounded, 0, kxFalse, 0));
            // Only the distance is held tightly. Where three control points coincide at the start,
            // the curve has moved by about 10 * t * t * t, which is 1e-8 at t = 1e-3, so widely
            // different parameters fit the same point.
            EXPECT_LT(dist, 1e-6) << at;
            // Without bounds the search may end a little outside 0 to 1, which the margin allows
            // for.
            EXPECT_TRUE(t > -1e-3 && t < 1 + 1e-3) << t;
          }
        }
      }
    }
  }
}

// Beside a cusp there may be no other foot than its tip.
TEST(CurveProjection, FindsTheTipOfACusp) {
  const kxPtr<kxCvData> cusp = Bezier({{{0, 0, 0}, {36, 30, 0}, {0, 30, 0}, {36, 0, 0}}}).Copy();
  double t = 9;
  // The tip is at ((3 * 36 + 36) / 8, (3 * 30 + 3 * 30) / 8) = (18, 22.5), reached at t = 0.5, and
  // the point lies 17.5 straight above it.
  EXPECT_TRUE(cusp->ProjPnt({18, 40, 0}, nullptr, &t, nullptr, kxTrue, 0, kxFalse, 0));
  EXPECT_NEAR(t, 0.5, 1e-6);
}

// Outside a corner the distance rises both ways, be the corner a joint, the seam of a closed curve, or three
// control points at one place.
TEST(CurveProjection, FindsCorners) {
  // The corner is at c in each case. d and e are the midpoints of its two legs, so the cubic case
  // has straight legs too, and it passes through c at the knot 0.4, where only the three equal
  // control points count.
  const kxVector a(0, 0, 0), b(36, 0, 0), c(18, 30, 0), d(9, 15, 0), e(27, 15, 0);
  const struct {
    const char* name;
    kxPtr<kxCvData> curve;
  } cases[] = {{"joint", Spline(1, {0.5}, {a, c, b}).Copy()},
               {"seam", Spline(1, {0.3, 0.7}, {c, a, b, c}).Copy()},
               {"tripled points", Spline(3, {0.2, 0.4, 0.6, 0.8}, {a, d, c, c, c, e, b, b}).Copy()}};
  for (const auto& [name, curve] : cases) {
    for (const double aside : {-0.3, 0.0, 0.5}) {
      for (const double height : {1e-3, 0.1, 20.0}) {
        // The legs leave c along (-18, -30) and (18, -30). Their products with (aside, 1) stay
        // negative, at most 18 * 0.5 - 30 = -21, so the distance grows along both and c is
        // nearest.
        const kxVector p = c + height * kxVector(aside, 1, 0);
        double t = 9, dist = 9;
        EXPECT_TRUE(curve->ProjPnt(p, nullptr, &t, &dist, kxTrue, 0, kxFalse, 0)) << name;
        EXPECT_NEAR(dist, (p - c).Length(), 1e-6) << name;
        // Compares points and not parameters, as the closed curve passes through c at 0 and at 1.
        EXPECT_TRUE(Near(PointAt(*curve, t), c, 1e-5)) << name << " at " << t;
      }
    }
  }
}

// Smooth joints, but for rounding: of pieces of very different lengths, and of those that single precision
// has kinked a little, beside the original.
TEST(CurveProjection, FindsJointsOfRoundedPieces) {
  std::mt19937 random(3);
  std::uniform_real_distribution<> number(-1, 1), share;
  for (int k = 0; k < 6000; ++k) {
    std::vector<double> knots = {0};
    // Odd rounds draw piece lengths between 1e-4 and 1, evenly spread by magnitude: a share of 0.5
    // gives 0.01. Even rounds use equal pieces.
    for (int i = 0; i < 5; ++i) knots.push_back(knots.back() + (k % 2 ? std::pow(1e-4, share(random)) : 1));
    // The divisor is the last knot itself. It is reached last, so the others are divided before it
    // changes.
    for (double& knot : knots) knot /= knots[5];
    knots[5] = 1;
    const double height = 50 * number(random), turn = 5 * share(random);
    std::vector<kxVector> points;
    kxPtr<kxCvData> original, curve;
    if (k % 2) {
      const std::vector<double> inner(&knots[1], &knots[5]), all = test::Clamped(3, inner);
      for (int i = 0; i < 8; ++i) {
        // The mean of three successive knots is where a control point of a cubic spline has to sit
        // for x to be exactly 100 * t. The curve thus advances steadily in x, however uneven the
        // knots are.
        const double t = (all[i + 1] + all[i + 2] + all[i + 3]) / 3;
        points.push_back({100 * t, height * std::sin(turn * t), height * std::cos(turn * t) / 3});
      }
      original = curve = Spline(3, inner, points).Copy();
    } else {
      const auto aside = [&](double x) { return kxVector(x, 20 * number(random), 20 * number(random)); };
      const kxCvCompo smooth = test::Follow(
          5, [&](double t) { return aside(100 * t); }, [&](double) { return aside(100); });
      // Control points on both sides of a joint are rounded separately to single precision, so
      // they no longer lie quite on one line through it.
      kxList<kxVector> rounded;
      for (const kxVector& p : smooth.CtlPnt())
        rounded.emplace_back(float(p.X()), float(p.Y()), float(p.Z()));
      original = smooth.Copy();
      curve = kxPtr<kxCvData>(new kxCvCompo(kxList<double>(knots.begin(), knots.end()), rounded, kxSpModel));
    }
    for (int i = 1; i < 5; ++i) {
      kxVector joint, tangent;
      original->PosDrv(knots[i], &joint, &tangent, nullptr);
      // A unit step at right angles to the original's tangent, which puts the joint at distance 1.
      // Another part of the curve may be nearer, so only an upper limit is checked.
      const kxVector across = (tangent % kxVector(number(random), number(random), 1)).Unit(0);
      double dist = 9;
      EXPECT_TRUE(curve->ProjPnt(joint + across, nullptr, nullptr, &dist, kxTrue, 0, kxFalse, 0)) << k;
      EXPECT_LE(dist, 1 + 1e-4) << k;
    }
  }
}

TEST(CurveProjection, FindsNoFootOfAPointAtInfinity) {
  // Distances to this point are infinite or undefined. The search has to end and report no foot,
  // with bounds and without.
  const kxVector far(std::numeric_limits<double>::infinity(), 0, 0);
  const kxPtr<kxCvData> curves[] = {Helix(5, 2, 3, 1).Copy(),
                                    Bezier({{{0, 0, 0}, {50, 30, 0}, {-14, 30, 0}, {36, 0, 0}}}).Copy()};
  for (const kxCvData* curve : curves) {
    for (const kxBool bounded : {kxFalse, kxTrue})
      EXPECT_FALSE(curve->ProjPnt(far, nullptr, nullptr, nullptr, bounded, 0, kxFalse, 0));
  }
}

// Points far beyond the centres of curvature, in a model of metres as in one of millimetres.
TEST(CurveProjection, FindsTheNearestFootFromAnyDistance) {
  constexpr int n = 2000;
  for (const double size : {1.0, 0.001}) {
    const kxPtr<kxCvData> curves[] = {Bezier({{{0, 0, 0}, {12, 14, 0}, {24, 14, 0}, {36, 0, 0}}}).Copy(),
                                      Bezier({{{0, 0, 0}, {30, 30, 0}, {6, 30, 0}, {36, 0, 9}}}).Copy(),
                                      Spiral(5).Copy()};
    for (const kxPtr<kxCvData>& curve : curves) {
      curve->Scale({}, size);
      std::vector<kxVector> samples;
      for (int i = 0; i <= n; ++i) samples.push_back(PointAt(*curve, double(i) / n));
      std::mt19937 random(4);
      std::uniform_real_distribution<> number(-1, 1);
      int asked = 0;
      for (int k = 0; k < 200; ++k) {
        const kxVector aside(number(random), number(random), number(random));
        // Offsets reach up to about 3, 30 or 300 times size in each coordinate, as k % 3 runs
        // through 0, 1 and 2. Scaling them with the curve asks the same question in both units.
        const kxVector p = samples[random() % n] + 30 * size * std::pow(10, k % 3 - 1) * aside;
        const auto distance = [&](const kxVector& q) { return (q - p).Length(); };
        const int nearest = std::ranges::min_element(samples, {}, distance) - samples.begin();
        if (nearest < 2 || nearest > n - 2) continue;  // an end is nearest, which is no foot
        ++asked;
        SCOPED_TRACE(std::to_string(&curve - curves) + ' ' + std::to_string(size) + ' ' + std::to_string(k));
        kxVector foot;
        double t = 9, dist = 9, again = 9;
        ASSERT_TRUE(curve->ProjPnt(p, &foot, &t, &dist, kxTrue, 0, kxFalse, 0));
        // The true foot can't be farther than the nearest sample, so a larger distance means that
        // the search settled on another foot.
        EXPECT_LE(dist, distance(samples[nearest]) + 1e-9);
        EXPECT_TRUE(Near(foot, PointAt(*curve, t), 1e-9));
        // A start slightly beside the foot and a limit just above its distance must lead to the
        // same foot, while a limit just below must find nothing.
        EXPECT_TRUE(curve->ProjPnt(p, nullptr, nullptr, &again, kxTrue, 1.001 * dist, kxTrue, t + 0.01));
        EXPECT_NEAR(again, dist, 1e-9);
        EXPECT_FALSE(curve->ProjPnt(p, nullptr, nullptr, nullptr, kxTrue, 0.999 * dist, kxFalse, 0));
      }
      // Points nearest to an end are skipped, so this makes sure that enough of the 200 are left
      // for the test to mean something.
      EXPECT_GT(asked, 50) << &curve - curves;
    }
  }
}

TEST(CurveProjection, BeyondTheEnds) {
  // The same line as one piece and as several.
  const kxPtr<kxCvData> curves[] = {Straight().Copy(), StraightPieces(3).Copy(),
                                    Spline(1, {0.5}, {{0, 0, 0}, {1.5, 0, 0}, {3, 0, 0}}).Copy()};
  for (const kxCvData* curve : curves) {
    // Without bounds the line runs on past its ends: x = 3.6 on a length of 3 gives t = 1.2. The
    // 9s are the values set before the call, which must stay untouched when no foot is found.
    const struct {
      double x;
      bool bounded, found;
      double t, footX;
    } cases[] = {
        {3.6, false, true, 1.2, 3.6},
        {-0.6, false, true, -0.2, -0.6},
        {3.6, true, false, 9, 9},
        {-0.6, true, false, 9, 9},
        {3 + 5e-7, true, true, 1, 3},  // within the tolerance of the end, which
                                       // is the foot
        {-5e-7, true, true, 0, 0},
        {1, true, true, 1 / 3.0, 1},
    };
    for (const auto& c : cases) {
      kxVector foot(9, 0, 0);
      double t = 9, dist = 9;
      // The point lies 2 beside the x axis, so a foot straight below it is at distance 2 whatever
      // x is.
      EXPECT_EQ(curve->ProjPnt({c.x, 2, 0}, &foot, &t, &dist, c.bounded, 0, kxFalse, 0), c.found) << c.x;
      EXPECT_NEAR(t, c.t, 2e-7) << c.x;
      EXPECT_TRUE(Near(foot, {c.footX, 0, 0})) << c.x;
      EXPECT_NEAR(dist, c.found ? 2 : 9, 1e-12);
    }
  }
}

TEST(CurveProjection, FailsWithoutADirection) {
  // Four equal control points leave no tangent to be perpendicular to. A point elsewhere has no
  // foot then, but the place itself is found, at parameter 0.
  const kxCvBez3 point = Bezier({{{1, 1, 1}, {1, 1, 1}, {1, 1, 1}, {1, 1, 1}}});
  double t;
  EXPECT_FALSE(point.ProjPnt({2, 1, 1}, nullptr, nullptr, nullptr, kxFalse, 0, kxFalse, 0));
  EXPECT_TRUE(point.ProjPnt({1, 1, 1}, nullptr, &t, nullptr, kxFalse, 0, kxFalse, 0));
  EXPECT_EQ(t, 0);
}

TEST(CurveSampling, StartsFromKnotsAndKeepsItsBudget) {
  using List = std::vector<double>;
  const kxCvBez3 line = Straight(), arch = Bezier({{{0, 0, 0}, {0, 4, 0}, {4, 4, 0}, {4, 0, 0}}});
  const kxCvCompo two = StraightPieces(2), three = StraightPieces(3);
  const kxCvNurbs spline = StraightSpline(),
                  loop = Spline(3, {}, {{0, 0, 0}, {4, 4, 0}, {-4, 4, 0}, {0, 0, 0}});
  // With a tolerance of 0.1, ten tolerances are 1. The knot at 1/3 lies 1 from the start and is
  // dropped, that at 2/3 lies 2 away and stays, and the end is kept in any case.
  const kxCvNurbs thirds = Spline(1, {1 / 3.0, 2 / 3.0}, {{0, 0, 0}, {1, 0, 0}, {2, 0, 0}, {3, 0, 0}});
  const struct {
    const kxCvData& curve;
    kxTsType type;
    // With a tolerance of 0 the curve is split until the count is used up: 4 gives four pieces and
    // -3 gives three. With a tolerance, 50 still puts a middle sample on a straight line, whereas
    // -50 leaves just the ends. Knots stay even when the count is 1.
    int count;
    double tol;
    List expected;
  } cases[] = {
      {line, kxTsFull, 1, 0.1, {0, 1}},
      {line, kxTsFull, 2, 0.1, {0, 0.5, 1}},
      {line, kxTsFull, 50, 0.1, {0, 0.5, 1}},
      {line, kxTsFull, -50, 0.1, {0, 1}},
      {arch, kxTsFull, 2, 0, {0, 0.5, 1}},
      {arch, kxTsFull, 4, 0, {0, 0.25, 0.5, 0.75, 1}},
      {arch, kxTsFull, -3, 0, {0, 0.25, 0.5, 1}},
      {three, kxTsFull, 1, 0.1, {0, 1 / 3.0, 2 / 3.0, 1}},
      // Seven control points: the first piece is halved unseen.
      {two, kxTsFull, 2, 0.1, {0, 0.25, 0.5, 1}},
      // With size limits: knots within ten tolerances of the last are dropped, chords above a hundred halved.
      {thirds, kxTsSized, 1, 0.1, {0, 2 / 3.0, 1}},
      {spline, kxTsSized, 9, 0.01, {0, 0.25, 0.5, 0.75, 1}},
      // The chord of a closed curve is short, the curve isn't.
      {loop, kxTsSized, 2, 0.1, {0, 0.5, 1}},
  };
  for (const auto& c : cases) {
    const List params = Params(c.curve, c.type, c.count, c.tol);
    ASSERT_EQ(params.size(), c.expected.size()) << &c - cases;
    for (std::size_t i = 0; i < params.size(); ++i) EXPECT_NEAR(params[i], c.expected[i], 1e-15);
  }
  EXPECT_EQ(Raised([&] { Params(line, kxTsFull, 0, 0.1); }), "Assert");
  EXPECT_EQ(Raised([&] { Params(three, kxTsFull, 0, 0.1); }), "Assert");
  EXPECT_EQ(Raised([&] { Params(spline, kxTsFull, 0, 0.1); }), "Assert");
}

using CurveSamplingInWorld = WorldTest;

TEST_F(CurveSamplingInWorld, FollowsTheCurveWithinTheTolerance) {
  // The finest tolerance asked for below is this same 1e-5.
  const kxEpsGuard finest(kxEpsKind::Tol1, 1e-5);
  const kxPtr<kxCvData> curves[] = {
      Bezier({{{0, 0, 0}, {0, 4, 0}, {4, 4, 3}, {4, 0, 0}}}).Copy(),
      Bezier({{{0, 0, 0}, {4, 0, 0}, {0, 4, 0}, {4, 4, 0}}}).Copy(),  // an S, whose chord cuts its middle
      // A wave that also crosses its chord at the quarters.
      Spline(5, {}, {{0, 0, 0}, {1, 6, 0}, {2, -13, 0}, {3, 13, 0}, {4, -6, 0}, {5, 0, 0}}).Copy(),
      Helix(3, 2, 3, 1).Copy(), Helix(30, 2, 3, 1).Copy()};
  for (const kxCvData* data : curves) {
    const kxCvData& curve = *data;
    for (double tol : {0.1, 1e-3, 1e-5}) {
      // The budget of 5000 is generous, so that the tolerance decides where halving stops.
      const std::vector<double> params = Params(curve, kxTsFull, 5000, tol);
      for (std::size_t i = 1; i < params.size(); ++i) {
        const kxVector a = PointAt(curve, params[i - 1]), b = PointAt(curve, params[i]);
        // The places are uneven on purpose: an S meets its chord in the middle and would seem flat
        // if only that were measured.
        for (double s : {0.2, 0.5, 0.7}) {
          const kxVector p = PointAt(curve, params[i - 1] + s * (params[i] - params[i - 1]));
          // The length of the cross product over that of the chord is the distance of p from the
          // line through a and b. A fifth above the tolerance is allowed.
          ASSERT_LE(((p - a) % (b - a)).Length() / (b - a).Length(), tol * 1.2);
        }
      }
    }
  }
}

TEST_F(CurveSamplingInWorld, KeepsToTheSizeOfTheLibrary) {
  // The line of length 3 is halved until its chords are at most 0.8: 1.5 is too long, 0.75 will
  // do, which makes four pieces. A hundred tolerances would be 10 and ask for no halving. The
  // kxTsFull samples below don't follow this size.
  kx_World->CvLib()->SetPllnSize(0.8);
  EXPECT_EQ(Params(StraightSpline(), kxTsSized, 9, 0.1), (std::vector<double>{0, 0.25, 0.5, 0.75, 1}));
  EXPECT_EQ(Params(Straight(), kxTsFull, 9, 0.1), (std::vector<double>{0, 0.5, 1}));
}

TEST(CurveSampling, FreesItsSamplesWhenMemoryRunsOut) {
  const kxCvCompo curve = Helix(3, 2, 3, 1);
  // The arrays are local to the function, so each run begins with empty ones and releases them at
  // its end, also when an allocation in between fails.
  const auto sample = [&] {
    kxDoubleAry params;
    kxArray<kxVector> points;
    curve.PassPnt(kxTsFull, 50, &params, &points, 0.01);
  };
  EXPECT_GT(FailEachAllocation(sample, [] {}), 10);
}

TEST(CurveSampling, KeptSamplesAreThoseOfTheCurveAndItsSettings) {
  const kxKeptSamples keep;
  for (int radius = 1; radius < 9; ++radius) {
    const kxPtr<kxCvData> curve = Helix(3, radius, 3, 1).Copy();  // may lie where the one before it lay
    // The count and the tolerance go away from their first values and come back, so samples kept
    // for other settings would show up as a difference.
    for (const int count : {4, 50, 4}) {
      for (const double tol : {0.01, 0.1, 0.01}) {
        kxArray<kxVector> points;
        curve->PassPnt(kxTsFull, count, nullptr, &points, tol);
        EXPECT_TRUE(std::ranges::equal(kxKeptSamples::Of(*curve, kxTsFull, count, tol).points, points,
                                       [](auto& a, auto& b) { return a.IsSame(b, 0); }));
      }
    }
  }
}
