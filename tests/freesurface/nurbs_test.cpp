// B-spline surfaces.
#include <gtest/gtest.h>

#include <functional>
#include <limits>

#include "foundation/kxKnot.h"
#include "foundation/kxStr.h"
#include "freesurface/kxSfNurbs.h"
#include "support/free_surfaces.h"
#include "support/maths.h"
#include "support/raised.h"
#include "support/records.h"
#include "support/world.h"
#include "surface/kxSfLib.h"

namespace {

using namespace test;

class Spline : public WorldTest {};

TEST_F(Spline, AgreesWithDeBoor) {
  // data.At is the reference for every point, and stat is what IsValid must answer. The two
  // invalid rows repeat the inner knot 0.5 three times, at degree 3 and at degree 2; they must
  // still be evaluated correctly.
  const struct {
    SplineData data;
    kxStat stat;
  } cases[] = {
      {RoughSpline(2), kxStatOk},
      {RoughSpline(2, 1, 1, {}, {}), kxStatOk},
      {RoughSpline(2, 7, 12, {0.001, 0.5, 0.5, 0.9}, {0.25}), kxStatOk},
      {RoughSpline(2, 3, 3, {0.05, 0.1, 0.2, 0.3, 0.31, 0.4, 0.5, 0.6, 0.7, 0.8, 0.9, 0.95}, {}), kxStatOk},
      {RoughSpline(2, 12, 12, {}, {}), kxStatOk},
      {RoughSpline(2, 1, 40, {}, {0.001, 0.5}), kxStatOk},
      {RoughSpline(2, 64, 64, {}, {}), kxStatOk},
      {RoughSpline(2, 1, 3, {0.2, 0.5}, {0.5, 0.5, 0.5}), kxStatInvalid},
      {RoughSpline(2, 2, 2, {0.5, 0.5, 0.5}, {0.3}), kxStatInvalid},  // torn: the left span counts
  };
  for (const auto& [data, stat] : cases) {
    const kxSurface surface = data.Surface();
    EXPECT_EQ(surface.SfData()->IsValid(), stat);
    // 0.5 falls on an inner knot in several rows, where the choice of the span matters, and 0.0005
    // lies in the tiny span before the knot 0.001.
    for (const double u : {0.0, 0.0005, 0.3, 0.5, 0.77, 1.0}) {
      for (const double v : {0.0, 0.25, 0.5, 0.61, 1.0})
        EXPECT_TRUE(Near(PointOf(surface, u, v), data.At(u, v), 1e-11));
    }
    // Knots count once each here, both ends included, so n knots bound n - 1 spans and the last
    // has index n - 2. With knots 0, 0.5 and 1 that is span 1, whose middle is (0.5 + 1) / 2 =
    // 0.75.
    const int last = surface.Knot(kxPrmU).Size() - 2;
    const double start = surface.Knot(kxPrmU, last).Val();
    EXPECT_TRUE(Near(PointOf(surface.Segment(last, 0), 0.5, 0), data.At((start + 1) / 2, 0), 1e-11));
    EXPECT_FALSE(surface.Segment(last + 1, 0).SfData());
  }
}

TEST_F(Spline, MapsItsKnotsOntoTheUnitSquare) {
  SplineData data = RoughSpline(1);
  for (double& t : data.knots[0]) t = 10 * t - 3;
  // Over a range of length 10 this is a shift of 1e-5 in the unit square, within the 1e-3 given to
  // Surface. The knot must therefore fall together with its neighbour again, leaving no difference
  // at tolerance 0.
  data.knots[0][5] -= 1e-4;
  const kxSurface surface = data.Surface(1e-3);
  EXPECT_TRUE(surface.IsSame(RoughSpline(1).Surface(), kxFalse, 0));
  const kxSurface coarse = RoughSpline(1).Surface(0.01), moved = coarse.Copy().Move({0.005, 0, 0});
  EXPECT_TRUE(coarse.IsSame(moved, kxFalse, 0.01) && !coarse.IsSame(moved, kxFalse, 0.001));
  EXPECT_EQ(surface.Knot(kxPrmU, 2).Mul_(), 2);
  EXPECT_EQ(surface.Knot(kxPrmU, 4).Mul_(), 0);
  EXPECT_TRUE(surface.Degree(kxPrmU) == 3 && surface.Degree(kxPrmV) == 2 && surface.CtlNum(kxPrmU) == 7);
  // Control points are stored with u running fastest: 2 + 7 * 1 = 9.
  EXPECT_TRUE(Near(surface.CtlPnt()[9], data.points[9], 0) &&
              Near(surface.CtlPnt(2, 1, kxPrmU), data.points[9], 0));
}

TEST_F(Spline, RefusesBadKnotsAndPoints) {
  const SplineData good = RoughSpline(1);
  // Changes one knot, the degree or the count of an otherwise good spline. The first call below
  // passes, so each later error stems from the changed value alone.
  const auto build = [&](int degree, int count, double knot) {
    std::vector<double> knots = good.knots[0];
    knots[4] = knot;
    return Raised([&] {
      kxSurface().Nurbs(degree, 2, count, 4, knots.data(), good.knots[1].data(), good.points.data(), 0);
    });
  };
  EXPECT_EQ(build(3, 7, 0.3), "");
  EXPECT_EQ(build(3, 7, 0.8), "InvKnot");
  EXPECT_EQ(build(3, 7, std::nan("")), "InvKnot");
  // 65536 + 3 becomes 3 when cut to 16 bits, so the check must come before any narrowing. The
  // largest int overflows as soon as 1 is added to it.
  for (const int degree : {0, -1, 65536 + 3, 0x7FFFFFFF}) EXPECT_EQ(build(degree, 7, 0.3), "InvKnot");
  // Degree 3 needs at least 4 points in a direction, so 3 are too few.
  for (const int count : {3, -1, 65536 + 7, 0x7FFFFFFF}) EXPECT_EQ(build(3, count, 0.3), "InvKnot");

  SplineData bad = good;
  bad.points[5].Y_() = std::nan("");
  EXPECT_EQ(Raised([&] { bad.Surface(); }), "Assert");
}

TEST_F(Spline, TellsWhereItHasNoNormal) {
  // The arguments are the origin, the u and v derivatives there and the twist, so the point is v
  // (0, 1, 0) + u v (1, 0, 0). The whole side v = 0 falls into one point: Du is zero there and Dv
  // at u = 0.5 is (0.5, 1, 0).
  const kxSurface fan = Sheet({}, {}, {0, 1, 0}, {1, 0, 0});
  const kxVector untouched(7, 7, 7);
  kxVector dv, normal = untouched, normalDu = untouched;
  // The result is true only when a normal is asked for where there is none. The normal is then
  // left unwritten, which the sevens show, while its derivative is set to zero.
  EXPECT_TRUE(
      fan.PosDrv(0.5, 0, nullptr, nullptr, &dv, &normal, nullptr, nullptr, nullptr, nullptr, &normalDu));
  EXPECT_TRUE(Near(dv, {0.5, 1, 0}) && Near(normal, untouched) && Near(normalDu, {}));
  EXPECT_FALSE(fan.PosDrv(0.5, 0, nullptr, nullptr, &dv));
  EXPECT_FALSE(fan.PosDrv(0.5, 0.1, nullptr, nullptr, nullptr, &normal));
  EXPECT_EQ(fan.BndStat(kxPrmV0), kxBndPole);
}

// Its sides have corners, so they are no valid curves.
TEST_F(Spline, KnowsTheSidesOfAPrism) {
  const kxVector corners[] = {{1, 0, 0}, {0, 1, 0}, {-1, 0, 0}, {0, -1, 0}};
  // The remainder brings u = 1 back to the first corner, which closes the prism in u. At degree 1
  // the control points are the corners themselves, so point 1 belongs to u = 0.25.
  const kxSurface prism = SplineData(1, 1, {0.25, 0.5, 0.75}, {}, [&](double u, double v) {
                            return corners[int(4 * u) % 4] + kxVector(0, 0, v);
                          }).Surface();
  EXPECT_EQ(prism.BndStat(kxPrmU1), kxBndClosed);
  EXPECT_EQ(prism.BndStat(kxPrmV0), kxBndOpen);
  kxCurve first, second;
  ASSERT_TRUE(prism.IsRuled(&first, &second, nullptr, 0));
  EXPECT_TRUE(Near(first.CtlPnt(1), {0, 1, 0}) && Near(second.CtlPnt(1), {0, 1, 1}));
}

TEST_F(Spline, MirrorsInAPlaneWithAnyNormal) {
  kxSurface sheet = Sheet({0, 0, 1}, {1, 0, 0}, {0, 1, 0}, {});
  EXPECT_EQ(Raised([&] { sheet.Mirror({}, {}); }), "Assert");
  // The normal must be brought to unit length first: used as it is, it would send z = 1 to 1 - 2 *
  // 5 * 5 = -49 and not to -1.
  EXPECT_TRUE(Near(PointOf(sheet.Mirror({}, {0, 0, 5}), 1, 1), {1, 1, -1}));
}

TEST_F(Spline, WritesItsPointsWithVRunningFastest) {
  kx_Str->SetPrec(4);
  const kxSurface surface =
      SplineData(1, 1, {0.5}, {}, [](double u, double v) { return kxVector(u, v, 7); }).Surface();
  EXPECT_EQ(RecordOf(*surface.SfData(), kxTrue),
            "\tsfnurbs\n\t1\n\t1\n\t0.5\n\t1\n\t0\t1\n\n\n\t0\t0\t7\t0\t1\t7\t0.5\t0\t7\t0."
            "5\t1\t7\t1\t0\t7\t1\t1\t7\n");
  // The tag takes 8 bytes. The u direction has two shorts, one knot of 8 and its multiplicity of
  // 2; v has just the two shorts. Six points of three doubles follow, 170 bytes in all.
  EXPECT_EQ(RecordOf(*surface.SfData(), kxFalse).size(), 8u + (4 + 8 + 2) + 4 + 6 * 24);
}

TEST_F(Spline, TrustsNoCountOfARecord) {
  // Writes the same counts for both directions and then a single point, however many the counts
  // promise. "cut" stands for a constructor that raised nothing and used nothing.
  const auto read = [](short inner, short degree, short mult) {
    kxStrWriter out(kxFalse);
    out.Tag("sfnurbs");
    for (int d = 0; d < 2; ++d) {
      out.Put(kxStrShort, 1, &inner).Put(kxStrShort, 1, &degree);
      for (int i = 1; i <= inner; ++i) out.Double(i / (inner + 1.0));
      for (int i = 1; i <= inner; ++i) out.Put(kxStrShort, 1, &mult);
    }
    int len, used = -1;
    const std::unique_ptr<char[]> record(out.Vector({}).Release(&len));
    const std::string error = Raised([&] { kxSfNurbs(kxFalse, record.get(), len, &used); });
    return error.empty() && !used ? "cut" : error;
  };
  // 9998 knots taken 3 times and degree 8 make 30003 points in each direction, some 900 million in
  // all, so the missing data must be noticed before room is made for them. Multiplicity 7 gives
  // 69995 in a direction, more than 16 bits hold.
  EXPECT_EQ(read(9998, 8, 3), "cut");
  EXPECT_EQ(read(9998, 8, 7), "InvKnot");
  EXPECT_EQ(read(0, 32766, 0), "InvKnot");
  EXPECT_EQ(read(0, 0, 0), "InvKnot");
  EXPECT_EQ(read(1, 3, -1), "InvKnot");
  EXPECT_EQ(read(-1, 3, 1), "Assert");
  EXPECT_EQ(read(1, -3, 1), "Assert");
}

TEST_F(Spline, HasACompactForm) {
  kxSfLib* const library = kx_World->SfLib();
  const kxSurface surface = RoughSpline(1).Surface();
  int len = 0;
  // Only a B-spline has this form; a composite and an empty surface both give null.
  EXPECT_FALSE(library->CompNurbs(RoughNodes(1).Surface(), &len) || library->CompNurbs(kxSurface(), &len));
  const std::unique_ptr<char[]> record(library->CompNurbs(surface, &len));
  // The spare character keeps the length len + 1 inside the buffer. The length must match the
  // record exactly, so one more is refused just as one less.
  const std::string longer = std::string(record.get(), len) + 'x';
  EXPECT_EQ(RecordOf(library->UncompNurbs(record.get(), len), kxFalse), RecordOf(surface, kxFalse));
  for (const int wrong : {0, len - 1, len + 1})
    EXPECT_EQ(Raised([&] { library->UncompNurbs(longer.data(), wrong); }), "Assert");
}

}  // namespace
