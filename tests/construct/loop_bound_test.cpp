// The boundaries of loops and faces, their cross-boundary curves, and their conversion to cubics.
#include "construct/kxBoundSides.h"
#include "construct/kxLoopBnd.h"
#include "element/kxAtData.h"
#include "element/kxAtNames.h"
#include "faces.h"

using namespace test;

namespace {

using LoopBoundTest = FacesTest;

constexpr kxExtType everything = kxExtType(kxExtNormal | kxExtCoord | kxExtColor);

void Note(kxElem* element, const char* name, const kxVector& value) {
  const kxPtr<kxAtData> attribute(new kxAtVector(name));
  attribute->SetData(&value, 1);
  element->SetAttr(attribute, kxAtDirect | kxAtQuiet);
}

int CrossCount(const kxBound& bound) {
  int count = 0;
  for (int i = 0; i < bound.Size(); ++i) count += bound.Cross(i).CvData() != nullptr;
  return count;
}

}  // namespace

TEST_F(LoopBoundTest, SidesFollowTheHalvesAndCarryTheirValues) {
  kxFace* const face =
      Face(BoundOf({Line({}, 2 * x), Bezier({2 * x, 2 * x + y, x + 2 * y, 2 * y}), Line(2 * y, {})}));
  for (const kxFace* side : {face, Back(face)}) {
    const kxBound bound = side->OutLp()->Bound(kxFalse, kxExtNone);
    const kxHalf* half = side->OutLp()->LpHf();
    ASSERT_EQ(bound.Size(), 3);
    for (int i = 0; i < 3; ++i, half = half->NextHf()) {
      EXPECT_TRUE(Near(bound[i].StrPnt(), half->HfVx()->VxPt()->PosPrm()));
      EXPECT_TRUE(Near(bound[i].EndPnt(), bound[(i + 1) % 3].StrPnt()));
    }
    EXPECT_TRUE(CrossCount(bound) == 0 && bound.ExtType() == kxExtNone);
  }

  kxHalf* const curved = face->OutLp()->LpHf()->NextHf();
  Note(curved, KX_ATNM_H_TXTCRD, {0.25, 0.5, -1});
  Note(curved, KX_ATNM_H_PNTCOL, y);
  Note(curved->HfEd(), "_%NpCvTs", x);
  AddLoneVertex(face, {0.5, 0.5, 0});
  const kxArray<kxBound> bounds = face->Bound(kxTrue, everything);
  ASSERT_EQ(bounds.Size(), 1);
  const kxBound& bound = bounds[0];
  EXPECT_TRUE(Near(bound.PntNorm(2), z) && Near(bound.Coord(0), z) && Near(bound.Color(0), {}));
  EXPECT_TRUE(Near(bound.Coord(1), {0.25, 0.5, 0}) && Near(bound.Color(1), y));
  EXPECT_EQ(bound[1].CvData(), curved->HfEd()->EdCv()->CvData());
  EXPECT_TRUE(bound[1].CvData()->GetAttr("_%NpCvTs"));
  EXPECT_EQ(face->TopLp()->Bound(kxTrue, everything).Size(), 0);

  curved->HfEd()->DelAttr("_%NpCvTs", 0);
  Note(curved, KX_ATNM_H_TXTCRD, {0, 0, 2});
  EXPECT_EQ(Raised([&] { face->Bound(kxFalse, kxExtCoord); }), "Assert");
  ByHand::Bare(face);
  const kxBound bare = face->OutLp()->Bound(kxTrue, everything);
  EXPECT_TRUE(CrossCount(bare) == 0 && bare.ExtType() == kxExtNone);
  EXPECT_FALSE(bound[1].CvData()->GetAttr("_%NpCvTs"));
}

TEST_F(LoopBoundTest, CrossCurvesTurnEvenlyFromCornerToCorner) {
  // The last side and the first are one run, from (0, 0) to (4, 0).
  const kxLoop* const loop = Face(Polygon({x, 4 * x, {4, 3, 4}, 2 * y, {}}))->OutLp();
  const kxEpsGuard coarser(kxEpsKind::EpsMdl, 1e-3);
  kxBound bound = loop->Bound(kxTrue, kxExtNone);
  const kxVector ahead(0, 0.6, 0.8);
  EXPECT_EQ(CrossCount(bound), 5);
  EXPECT_TRUE(Near(bound.Cross(4).StrPnt(), y) && Near(bound.Cross(0).EndPnt(), ahead));
  EXPECT_TRUE(Near(bound.Cross(4).EndPnt(), 0.75 * y + 0.25 * ahead));
  EXPECT_TRUE(Near(At(bound.Cross(0), 1.0 / 3), 0.5 * y + 0.5 * ahead));
  EXPECT_TRUE(Near(bound.Cross(1).StrPnt(), -x));
  EXPECT_EQ(bound.Cross(0).CvTol(), model->MdlTol());
  EXPECT_EQ(Raised([&] { kxLoopBnd(loop).AddCBDToBnd(bound); }), "Assert");
}

TEST_F(LoopBoundTest, WhichLoopsGetCrossCurves) {
  const kxCurve ring = Arc(x, {}, z, 2 * pi), top = Arc(x + z, z, -z, 2 * pi);
  const struct {
    kxBound bound;
    kxSsType kind;
    int count;
  } cases[] = {
      {Polygon({{}, x, y}), kxSsBezier, 0},
      {BoundOf({Arc(x, {}, z, pi), Arc(-x, {}, z, pi)}), kxSsAll, 0},
      {BoundOf({Line({}, x), Arc(x, x + y, z, 1.5 * pi), Line(y, {})}), kxSsAll, 0},  // a drop: one corner
      {BoundOf({ring, Line(x, x + z), top, Line(x + z, x)}), kxSsAll, 4},  // closed edges end no walk
  };
  for (const auto& c : cases)
    EXPECT_EQ(CrossCount(Face(c.bound, c.kind)->OutLp()->Bound(kxTrue, kxExtNone)), c.count) << &c - cases;
}

TEST_F(LoopBoundTest, ChainsOfHalves) {
  kxHalf* const first = Face(Polygon({{}, x, 3 * x, 8 * x, y}))->OutLp()->LpHf();
  kxHalf* halves[] = {first, first->NextHf(), first->NextHf()->NextHf()};
  const kxEdSeq chain(halves, 3);
  const kxDoubleAry params = chain.PrmSeq(), back = chain.Copy().Reverse().PrmSeq();
  const double expected[] = {0, 0.125, 0.375, 1};
  for (int k = 0; k < 4; ++k) {
    EXPECT_NEAR(params[k], expected[k], 1e-15);
    EXPECT_NEAR(back[3 - k], 1 - expected[k], 1e-15);
  }
  EXPECT_EQ(chain.Copy().Reverse()[2], first->MateHf());
  EXPECT_EQ(chain[0], first);
  EXPECT_EQ(Raised([] { kxEdSeq(2).PrmSeq(); }), "Assert");
}

TEST_F(LoopBoundTest, SplinesBecomeTheirCubicPieces) {
  const kxVector points[] = {{}, x + z, 2 * x + y, 3 * x - z, 4 * x + 2 * y, 6 * x};
  const double cubic[] = {0, 0, 0, 0, 0.25, 0.5, 1, 1, 1, 1}, linear[] = {0, 0, 0.25, 0.5, 1, 1};
  const kxCurve splines[] = {kxCurve().Compo(6, cubic, points, 0.0, 0.0),
                             kxCurve().Nurbs(3, 6, cubic, points, 0.0, 0.0),
                             kxCurve().Nurbs(1, 4, linear, points, 0.0, 0.0)};
  for (const kxCurve& spline : splines) {
    for (const kxCurve& side : {spline, spline.RevDir()}) {
      SCOPED_TRACE(&spline - splines);
      const std::vector<double> knots =
          side.TstDir() ? std::vector{0.0, 0.5, 0.75, 1.0} : std::vector{0.0, 0.25, 0.5, 1.0};
      kxBound bound = BoundOf({Line(side.EndPnt(), side.StrPnt()), side}), cubics;
      bound.Resize(2, everything);
      bound.Cross(1) = Line(y, z);
      bound.Coord(0) = bound.Color(1) = x;
      ASSERT_EQ(boundToBez3(bound, &cubics, 0), 1);
      ASSERT_EQ(cubics.Size(), 4);
      EXPECT_EQ(cubics[0].CvData(), bound[0].CvData());
      for (int k = 0; k < 3; ++k) {
        const double t = 0.8 * knots[k] + 0.2 * knots[k + 1];
        EXPECT_EQ(cubics[k + 1].CvType(), kxCvIsBezier);
        EXPECT_TRUE(Near(At(cubics[k + 1], 0.2), At(side, t)));
        EXPECT_TRUE(Near(At(cubics.Cross(k + 1), 0.2), At(bound.Cross(1), t)));
        EXPECT_TRUE(Near(cubics.Coord(k + 1), knots[k] * x) && Near(cubics.Color(k + 1), (1 - knots[k]) * x));
      }
    }
  }

  const double quintic[] = {0, 0, 0, 0, 0, 0, 1, 1, 1, 1, 1, 1};
  const kxBound lines = Polygon({{}, x, y}), curved = BoundOf({splines[0]});
  const kxBound steep = BoundOf({kxCurve().Nurbs(5, 6, quintic, points, 0.0, 0.0)});
  kxArray<kxBound> out;
  ASSERT_EQ(boundToBez3(BoundsOf({lines, curved}), &out, 0), 1);
  EXPECT_TRUE(&out[0][0] == &lines[0] && out[1].Size() == 3);
  EXPECT_TRUE(boundToBez3(BoundsOf({lines}), &out, 0) == 0 && out.Size() == 0);
  EXPECT_TRUE(boundToBez3(BoundsOf({curved, steep}), &out, 1) == -1 && out.Size() == 0);
}
