// Points on points and curves, and points within boundaries.
#include <random>

#include "curve/kxCross.h"
#include "faces.h"

using namespace test;

namespace {

class CrossTest : public FacesTest {
 protected:
  static kxPoint Point(const kxVector& p, double tol = 0) { return kxPoint().Point(p, tol); }
  static kxPoint Param(const kxVector& p) { return kxPoint().Point(p, static_cast<kxSfData*>(nullptr)); }

  kxCross& cross = *kx_World->Cross();
};

// By whole numbers: 0 outside, 1 on the polygon, 2 inside.
int ExactPlace(const Points& polygon, const kxVector& p) {
  int place = 0;
  for (std::size_t i = 0; i < polygon.size(); ++i) {
    const kxVector a = polygon[i] - p, b = polygon[(i + 1) % polygon.size()] - p;
    const double turn = (a % b).Z();
    if (turn == 0 && a * b <= 0) return 1;
    if ((a.Y() > 0) != (b.Y() > 0) && (turn > 0) == (b.Y() > 0)) place = 2 - place;
  }
  return place;
}

}  // namespace

TEST_F(CrossTest, PointsMergeTowardsTheCoarserOne) {
  kxPoint out;
  kxPoint a = Point(x, 1e-6);
  const kxPoint b = Point(x + 2e-6 * y, 3e-6);
  EXPECT_EQ(a.IntPtPt(b, &a), kxIntSame);  // into itself
  EXPECT_TRUE(Near(a.PosPrm(), x + 1.5e-6 * y, 1e-15));
  EXPECT_EQ(a.PtTol(), 3e-6);
  EXPECT_EQ(Point(x + 6e-6 * y).IntPtPt(b, &a), kxIntNone);
  EXPECT_EQ(a.PtData(), nullptr);

  EXPECT_EQ(Param(x).IntPtPt(Param(x), &out), kxIntSame);
  EXPECT_EQ(out.U(), 1);
  const kxCurve one = Line(x, y), other = Line(x, y);
  const kxPoint onOne = kxPoint().Point(0.5, one.CvData());
  EXPECT_EQ(onOne.IntPtPt(onOne, &out), kxIntSame);
  EXPECT_TRUE(out.T() == 0.5 && out.CvData() == one.CvData());

  const kxSurface plane = kxSurface().Plane({}, z);
  EXPECT_EQ(Raised([&] { b.IntPtPt(Param(x), nullptr); }), "InvSpType");
  EXPECT_EQ(Raised([&] { Param(x).IntPtPt(kxPoint().Point(x, plane.SfData()), nullptr); }), "InvSfData");
  EXPECT_EQ(Raised([&] { onOne.IntPtPt(kxPoint().Point(0.5, other.CvData()), nullptr); }), "InvCvData");
}

TEST_F(CrossTest, APointOnACurveListsItsParameterOnTheData) {
  kxPoint out;
  const kxCurve line = Line({}, 4 * x), reversed = line.RevDir(), dot = Line(y, y);
  const kxCurve& edge = *Face(Polygon({{}, 4 * x, y}))->OutLp()->LpHf()->HfEd()->EdCv();
  const struct {
    const kxCurve& curve;
    kxVector point;
    kxIntStat where;
    double t;
  } cases[] = {
      {line, -5e-7 * x, kxIntSame, 0},
      {line, 4 * x, kxIntSame, 1},
      {line, x + 5e-7 * z, kxIntBetween, 0.25},
      {reversed, 4 * x, kxIntSame, 1},
      {reversed, x, kxIntBetween, 0.25},
      {line, x + 2e-6 * z, kxIntNone, 0},
      {line, 5 * x, kxIntNone, 0},
      {dot, y, kxIntSame, 0.5},
      {dot, x, kxIntNone, 0},
      {edge, 4 * x, kxIntSame, 1},
      {edge, 3 * x, kxIntBetween, 0.75},
      {edge, -x, kxIntNone, 0},
  };
  for (const auto& c : cases) {
    SCOPED_TRACE(&c - cases);
    out = Point(c.point);
    ASSERT_EQ(c.curve.IntCvPt(out, &out), c.where);
    ASSERT_EQ(out.PtData() != nullptr, c.where != kxIntNone);
    if (c.where == kxIntNone) continue;
    EXPECT_TRUE(Near(out.PosPrm(), c.point));
    EXPECT_EQ(out.PtList()->T(), c.t);
    EXPECT_TRUE(Near(out.PtList()->CvData()->StrPnt(), &c.curve == &dot ? y : kxVector()));
  }
  EXPECT_EQ(Raised([&] { line.IntCvPt(Param(x), nullptr); }), "InvSpType");
}

TEST_F(CrossTest, AListedParameterCountsOnlyWhileThePointIsThere) {
  kxPoint out;
  const kxCurve line = Line({}, 4 * x);
  const kxPoint param = kxPoint().Point(0.25, line.CvData());
  EXPECT_EQ(line.IntCvPt(Point(x + y).List(param, -1, 0), nullptr), kxIntNone);
  EXPECT_EQ(line.IntCvPt(Point(2 * x).List(param, -1, 0), &out), kxIntBetween);
  EXPECT_EQ(out.PtList()->T(), 0.5);
}

TEST_F(CrossTest, EveryPointOfAFullCircleIsOnIt) {
  kxPoint out;
  const kxCurve circle = Arc(3 * x, {}, z, 2 * pi);
  for (int k = 1; k < 36; ++k) {
    ASSERT_EQ(circle.IntCvPt(Point((3 * x).Rotate(z, k * pi / 18)), &out), kxIntBetween) << k;
    EXPECT_NEAR(out.PtList()->T(), k / 36.0, 1e-9);
  }
}

// On a lattice, rays meet vertices and run along sides all the time.
TEST_F(CrossTest, LatticePointsAreClassifiedExactly) {
  kxPoint out;
  std::vector<std::vector<Points>> regions = {
      {{{0, 0, 0}, {13, 0, 0}, {13, 13, 0}, {0, 13, 0}},
       {{2, 2, 0}, {2, 5, 0}, {5, 5, 0}},
       {{7, 3, 0}, {11, 7, 0}}},
      {{{0, 0, 0},
        {13, 0, 0},
        {13, 4, 0},
        {8, 4, 0},
        {8, 8, 0},
        {8, 8, 0},
        {13, 8, 0},
        {13, 13, 0},
        {4, 4, 0},
        {0, 13, 0}}},
  };
  std::mt19937 random(1);
  for (int k = 0; k < 40; ++k) {
    Points tangle(3 + k % 7);
    for (kxVector& p : tangle) p = kxVector(random() % 14, random() % 14, 0);
    if (!Polygon(tangle).Normal().IsZero(0)) regions.push_back({tangle});
  }
  for (const std::vector<Points>& loops : regions) {
    std::vector<kxBound> params, flat, placed;
    for (const Points& loop : loops) {
      params.push_back(Polygon(loop, kxSpSurface));
      flat.push_back(Polygon(loop));
      placed.push_back(Placed(flat.back()));
    }
    const kxArray<kxBound> inParams = BoundsOf(params), inXy = BoundsOf(flat), inSpace = BoundsOf(placed);
    for (int i = 0; i < 16 * 16; ++i) {
      const kxVector p(i % 16 - 1, i / 16 - 1, 0);
      SCOPED_TRACE(testing::PrintToString(p) + " in " + testing::PrintToString(loops));
      int place = ExactPlace(loops[0], p);
      for (std::size_t k = 1; k < loops.size() && place == 2; ++k) place -= ExactPlace(loops[k], p);

      kxVector down = -z, sideways = x;
      ASSERT_EQ(cross.PntInBnds(inParams, Param(p), nullptr, &sideways, kxFalse, kxFalse), place);
      ASSERT_EQ(cross.PntInBnds(inParams, Param(p), &out, nullptr, kxFalse, kxFalse), place);
      ASSERT_EQ(out.PtData() != nullptr, place == 1);
      ASSERT_EQ(cross.PntInBnds(inXy, Point(p), nullptr, &down, kxFalse, kxTrue), place);
      ASSERT_EQ(cross.PntInBnds(inSpace, Point(Placed(p)), nullptr, nullptr, kxFalse, kxTrue), place);
      const int above =
          cross.PntInBnds(inSpace, Point(Placed(p + 3 * z)), nullptr, nullptr, kxFalse, kxFalse);
      const int skipped = cross.PntInBnds(inXy, Point(p), nullptr, nullptr, kxTrue, kxFalse);
      ASSERT_TRUE(place == 1 ? above != 1 && skipped != 1 : above == place && skipped == place);
    }
  }
}

TEST_F(CrossTest, ClassificationGivesNormalAndPointAndRefusesWhatItCannotJudge) {
  kxPoint out;
  const kxBound square = Polygon({{}, y, x + y, x});
  kxVector normal;
  out = Point(0.5 * x);
  EXPECT_EQ(cross.PntInBnd(square, out, &out, &normal, kxFalse, kxFalse), 1);
  EXPECT_TRUE(Near(normal, -z) && Near(out.PosPrm(), 0.5 * x));
  EXPECT_EQ(out.PtList()->CvData(), square[3].CvData());
  EXPECT_EQ(cross.PntInBnd(Polygon({x, x, x}), Point(y), &out, nullptr, kxFalse, kxFalse), 0);
  EXPECT_EQ(out.PtData(), nullptr);

  const auto refusal = [&](const kxBound& bound, const kxPoint& p, kxVector up) {
    return Raised([&] { cross.PntInBnd(bound, p, nullptr, &up, kxFalse, kxTrue); });
  };
  const kxPoint centre = Point({0.5, 0.5, 0});
  EXPECT_EQ(refusal(square, Param(x), z), "InvSpType");
  EXPECT_EQ(refusal(kxBound(), centre, z), "Assert");
  EXPECT_EQ(refusal(square, centre, 2 * z), "Assert");
  EXPECT_EQ(refusal(Polygon({{}, x, x + y + z, y}), centre, z), "Assert");
  EXPECT_EQ(refusal(BoundOf({Line(-x, x), Arc(x, {}, z, pi)}), centre, z), "Assert");
  EXPECT_EQ(refusal(BoundOf({Line({}, x), kxCurve()}), centre, z), "NoMemory");
}
