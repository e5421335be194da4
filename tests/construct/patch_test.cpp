// The patch of the level-0 library, and what it notes on the sides.
#include "element/kxAtData.h"
#include "faces.h"

using namespace test;

namespace {

class PatchTest : public FacesTest {
 protected:
  using FacesTest::FacesTest;

  kxSurface Patch(const kxBound& bound) { return library.NGreg3(bound, kxIpPatch, kxFalse)[0]; }
  std::string Refusal(const kxBound& bound) {
    return Raised([&] { Patch(bound); });
  }
  template <class Value>
  static std::optional<Value> Noted(const kxCurve& side, const char* name) {
    const kxPtr<kxAtData> attribute = side.GetAttr(name);
    return attribute ? std::optional(*static_cast<const Value*>(attribute->AtData())) : std::nullopt;
  }

  kxSfLib& library = *kx_World->SfLib(0);
};

class LevelZeroTest : public PatchTest {
 protected:
  LevelZeroTest() : PatchTest(new kxGeom0) {}
};

}  // namespace

TEST_F(PatchTest, ThePatchHasItsSidesAndFollowsCrossCurves) {
  const kxSurface square = Patch(Polygon({{}, x, x + y, y}));
  EXPECT_LT(Gap(square, [](double u, double v) { return u * x + v * y; }), 1e-15);

  const kxBound rim = Rim(Wave, 1, 1);
  const kxSurface patch = library.NGreg3(BoundsOf({rim}), kxIpPatch)[0];
  for (int k = 0; k < 4; ++k) {
    for (const double t : Even(3))
      EXPECT_TRUE(Near(At(patch, OnSquare(k, t).X(), OnSquare(k, t).Y()), At(rim[k], t)));
  }

  // Side 0 is to be left upwards in its middle: its twins rise by a third, their means by half of that.
  const kxBound lifted = Polygon({{}, x, x + y, y});
  lifted.Cross(0) = Bezier({y, y + z, y + z, y});
  const kxArray<kxVector> points = Patch(lifted).CtlPnt();
  EXPECT_TRUE(Near(points[5], {1.0 / 3, 1.0 / 3, 1.0 / 6}) && Near(points[10], {2.0 / 3, 2.0 / 3, 0}));
}

// Its inner points are laid along the first side and across it, and neither may carry them away.
TEST_F(PatchTest, ThePatchStaysByItsSides) {
  const kxBound slow = Polygon({{}, x, 2 * x + y, x + y}), along = Polygon({{}, x, x + y, y});
  slow[0] = Bezier({{}, 1e-3 * x, 0.999 * x, x});
  along.Cross(0) = Bezier({x + 1e-4 * y, y, y, y});
  for (const kxBound& bound : {slow, along}) {
    for (const kxVector& p : Patch(bound).CtlPnt()) EXPECT_LT((p - x).Length(), 2);
  }
}

TEST_F(PatchTest, AnEmptyThirdSideClosesATriangle) {
  const kxVector apex(1, 3, 1);
  const kxBound bound =
      BoundOf({Bezier({{}, x - z, 2 * x - z, 3 * x}), Line(3 * x, apex), kxCurve(), Line(apex, {})});
  const kxSurface patch = Patch(bound);
  EXPECT_TRUE(Near(At(patch, 0.3, 1), apex) && Near(At(patch, 0.3, 0), At(bound[0], 0.3)));
  EXPECT_GT(NormalAt(patch, 0.5, 0.5) * z, 0.5);
  EXPECT_EQ(bound[2].CvData(), nullptr);
}

TEST_F(PatchTest, SmoothJointsAreNotedAndRefused) {
  const kxBound split = Polygon({-3 * y, {}, x, 4 * x});  // sides 1 and 2 are one run
  EXPECT_EQ(Refusal(split), "NoIntpl");
  EXPECT_TRUE(Near(*Noted<kxVector>(split[1], "c%Normal"), -z));
  EXPECT_TRUE(Near(*Noted<kxVector>(split[2], "c%IntNrm"), {-1, -3, 0}));
  EXPECT_EQ(Noted<int>(split[2], "c%SgSNum"), 0);
  EXPECT_EQ(Noted<int>(split[1], "c%SgENum"), 3);
  EXPECT_EQ(Noted<double>(split[2], "c%SgSPrm"), 0.25);
  EXPECT_EQ(Noted<double>(split[1], "c%SgEPrm"), 0.25);
  for (const int i : {0, 3}) EXPECT_EQ(split[i].AllAttr().Size(), 1);

  const kxBound ring = BoundOf({Arc(3 * x, {}, z, pi), Arc(-3 * x, {}, z, pi)});
  split[1] = ring[0];  // with the notes from before
  const kxBound again = BoundOf({split[1], ring[1]});
  EXPECT_EQ(Refusal(again), "NoIntpl");
  EXPECT_TRUE(Near(*Noted<kxVector>(again[0], "c%IntNrm"), -x));
  EXPECT_EQ(again[0].AllAttr().Size(), 1);
}

TEST_F(PatchTest, Refusals) {
  const kxBound square = Polygon(Regular(4, 1)), pentagon = Polygon(Regular(5, 1));
  pentagon[0] = pentagon[0].NoList(1e-4);
  EXPECT_EQ(Refusal(pentagon), "NoIntpl");
  EXPECT_EQ(kx_Eps->EpsMdl(), 1e-6);
  EXPECT_EQ(Refusal(kxBound()), "InvSurface");
  for (const int level : {0, 1}) {
    kxSfLib* const of = kx_World->SfLib(level);
    const kxIpType own = level ? kxIpMesh : kxIpPatch, other = level ? kxIpPatch : kxIpMesh;
    EXPECT_EQ(Raised([&] { of->NGreg3(square, other, kxFalse); }), "Assert");
    EXPECT_EQ(Raised([&] { of->NGreg3(BoundsOf({}), other); }), "Assert");
    EXPECT_EQ(Raised([&] { of->NGreg3(BoundsOf({square, square}), own); }), "NoIntpl");
    EXPECT_EQ(Raised([&] { of->NGreg3(Polygon(Regular(3, 1)), own, kxTrue); }), "NoIntpl");
    EXPECT_EQ(Raised([&] { of->NGreg3(Polygon({{}, x, {NAN, 0, 0}, y}), own, kxTrue); }), "NoIntpl");
  }
}

TEST_F(LevelZeroTest, OnlyFourSidesOfABezierSetGetAPatch) {
  const kxBound skew = Polygon({{}, 4 * x, {4, 4, 3}, 4 * y});
  const kxSurface patch = Face(skew, kxSsBezier)->IntplSf(kxTrue, kxFalse, kxFalse);
  EXPECT_LT(Gap(patch, [&](double u, double v) { return At(Patch(skew), u, v); }), 1e-14);
  EXPECT_EQ(Face(skew, kxSsAll)->IntplSf(kxTrue, kxFalse, kxFalse).SfData(), nullptr);
  const kxBound five = Polygon({{}, 2 * x, 4 * x, {4, 4, 3}, 4 * y});
  EXPECT_EQ(Face(five, kxSsBezier)->IntplSf(kxTrue, kxFalse, kxTrue).SfData(), nullptr);
}
