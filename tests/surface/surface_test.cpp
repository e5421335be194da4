// Free surfaces: handles over shared data, records, the reversed normal, comparison and orientation.
#include <gtest/gtest.h>

#include <functional>
#include <memory>
#include <numbers>
#include <string>

#include "curve/kxCurve.h"
#include "element/kxAtData.h"
#include "support/free_surfaces.h"
#include "support/maths.h"
#include "support/raised.h"
#include "support/records.h"
#include "support/world.h"
#include "surface/kxSurface.h"

namespace {

const kxVector origin(1, 2, 3), x(1, 0, 0), y(0, 1, 0), z(0, 0, 1);

kxSurface Plane(double width = 4, double height = 2) {
  return kxSurface().Plane(1, 1, origin, x, y, z, 0, 0, width, height);
}
// Curved both ways; x runs from start to 4.
kxSurface Wave(double start = 0) {
  return test::NodeData(
             {0, 1}, {0, 1},
             [=](double u, double v) -> std::array<kxVector, 4> {
               const double width = 4 - start, a = start + width * u;
               return {{{a, 4 * v, a * a / 20 - v * v}, {width, 0, width * a / 10}, {0, 4, -2 * v}, {}}};
             })
      .Surface();
}
// Waves about a plane, which they meet at every knot and halfway between.
kxSurface Swell() {
  return test::NodeData(test::EvenKnots(4), {0, 1},
                        [](double u, double v) -> std::array<kxVector, 4> {
                          return {{origin + kxVector(4 * u, 2 * v, 0), {4, 0, 8}, {0, 2, 0}, {}}};
                        })
      .Surface();
}
// Four patches of an endless surface, from x = start on. None continues as the next one does.
kxSurface Ripple(double start) {
  return test::NodeData(test::EvenKnots(4), {0, 1},
                        [=](double u, double v) -> std::array<kxVector, 4> {
                          const double a = start + 4 * u;
                          return {{{a, 4 * v, std::sin(a) / 4}, {4, 0, std::cos(a)}, {0, 4, 0}, {}}};
                        })
      .Surface();
}

class SurfaceTest : public WorldTest {};

}  // namespace

TEST_F(SurfaceTest, AChangeNeverShowsInAnotherHandle) {
  const std::function<void(kxSurface&)> changes[] = {
      [](kxSurface& s) { s.Move(x); },
      [](kxSurface& s) { s.Rotate(origin, x, 1); },
      [](kxSurface& s) { s.Scale(kxVector(), 2); },
      [](kxSurface& s) { s.Mirror(kxVector(), z); },
      [](kxSurface& s) { s.Trans(kxMatrix().Move(z)); },
      [](kxSurface& s) { s.Reverse(); },
      [](kxSurface& s) { s.RotPrm(1); },
  };
  for (const auto& change : changes) {
    const kxSurface original = Plane().RevNorm();
    kxSurface copy(original);
    copy.SetAttr(new kxAtInt("F!Length0"), 0);
    const auto shape = [](const kxSurface& s) {
      int len = 0;
      const std::unique_ptr<char[]> record(s.Encode(kxTrue, &len));
      return std::string(record.get(), len);
    };
    const std::string before = shape(original);
    change(copy);
    EXPECT_EQ(shape(original), before);
    EXPECT_NE(shape(copy), before);
    EXPECT_TRUE(copy.TstNorm());
    EXPECT_EQ(copy.AllAttr().Size(), 0);
    EXPECT_EQ(copy.SfData()->RefCnt(), 1u);
    const kxSfData* const own = copy.SfData();
    change(copy);
    EXPECT_EQ(copy.SfData(), own);  // nobody else uses it
    kxSurface empty;
    change(empty);
    EXPECT_FALSE(empty.IsOne());
  }
  const kxSurface plane = Plane();
  EXPECT_EQ(plane.Copy().SfData()->RefCnt(), 1u);
  EXPECT_EQ(plane.RevNorm().RevNorm().SfData(), plane.SfData());
  EXPECT_FALSE(plane.RevNorm().RevNorm().TstNorm());
  EXPECT_EQ(plane.IsValid(), kxStatOk);
  EXPECT_EQ(Raised([] { kxSurface().SfType(); }), "Assert");
}

TEST_F(SurfaceTest, RecordsReadBackEqual) {
  const kxVector cylinder[] = {{2, 1, 0}, {}, x, y, z, {std::numbers::pi, 3, 0}, {}, x, x + 4 * z};
  kxSurface exact = Plane();
  ASSERT_TRUE(exact.SetCano(cylinder, 9));
  const kxSurface surfaces[] = {kxSurface(), kxSurface().RevNorm(), Plane(), Plane().RevNorm(), exact};
  for (const kxSurface& surface : surfaces) ExpectReadsBack(surface);

  int len = 0, used = 0;
  const std::unique_ptr<char[]> text(surfaces[3].Encode(kxTrue, &len));
  EXPECT_EQ(std::string(text.get(), len).rfind("\tsurface\t0\t1\t1\n\tplane  ", 0), 0u);

  // A surface does without the exact shape that its record spoils.
  const std::unique_ptr<char[]> spoilt(exact.Encode(kxFalse, &len));
  const double wrong = 0.5;
  std::copy_n(reinterpret_cast<const char*>(&wrong), sizeof wrong, spoilt.get() + len - 9 * sizeof(kxVector));
  kxSurface plain;
  plain.Decode(kxFalse, spoilt.get(), len, &used);
  EXPECT_EQ(used, len);
  EXPECT_TRUE(plain.IsSame(Plane(), kxFalse, 0) && !plain.IsCano(nullptr, nullptr, kxTrue));

  const struct {
    const char *text, *error;
  } damaged[] = {
      {"\tsurfaces\t0\t0\t0\n", "InvFormat"},
      {"\tsurface\t1\t0\t0\n", "Assert"},  // only the surface of a face is built on demand
      {"\tsurface\t0\t0\t9\n\tplane  ", "NoModule"},
  };
  for (const auto& c : damaged) {
    kxSurface read = Plane();
    EXPECT_EQ(Raised([&] { read.Decode(kxTrue, c.text, std::string(c.text).size(), &used); }), c.error);
    EXPECT_TRUE(read.IsSame(Plane(), kxFalse, 0));
  }
}

TEST_F(SurfaceTest, AReversedNormalTurnsEverythingThatIsMeasuredAgainstIt) {
  const kxSurface wave = Wave(), back = wave.RevNorm();
  kxVector a[10], b[10];
  const auto evaluate = [](const kxSurface& s, kxVector* r) {
    s.PosDrv(0.3, 0.4, &r[0], &r[1], &r[2], &r[3], &r[4], &r[5], &r[6], &r[7], &r[8], &r[9]);
  };
  evaluate(wave, a);
  evaluate(back, b);
  for (int i = 0; i < 10; ++i) EXPECT_TRUE(Near(b[i], i == 3 || i > 7 ? -a[i] : a[i])) << i;

  double k1, k2, backK1, backK2;
  EXPECT_FALSE(wave.CrvVec(0.3, 0.4, &a[0], &a[1], &a[2], &k1, &k2));
  EXPECT_FALSE(back.CrvVec(0.3, 0.4, &b[0], &b[1], &b[2], &backK1, &backK2));
  EXPECT_TRUE(Near(b[0], -a[0]) && Near(b[1], a[2]) && Near(b[2], a[1]));
  EXPECT_TRUE(backK1 == -k2 && backK2 == -k1 && backK1 < backK2);
  kxVector direction;
  back.CrvVec(0.3, 0.4, nullptr, &direction, nullptr, nullptr, nullptr);
  EXPECT_TRUE(Near(direction, a[2]));
}

TEST_F(SurfaceTest, ShapeTestsMakeFreeCurves) {
  const kxSurface plane = Plane().RevNorm();
  kxCurve profile, first, second;
  kxVector v;
  kxPrmType along;
  EXPECT_TRUE(plane.IsTabul(&profile, &v, &along, -1));
  EXPECT_TRUE(Near(profile.StrPnt(), origin) && Near(v, 2 * y) && along == kxPrmU);
  EXPECT_EQ(profile.CvData()->RefCnt(), 1u);
  EXPECT_TRUE(plane.IsRuled(&first, &second, &along, -1));
  EXPECT_TRUE(Near(second.EndPnt(), origin + 4 * x + 2 * y));
  EXPECT_TRUE(plane.IsTabul(nullptr, nullptr, nullptr, 0) && plane.IsRuled(nullptr, &first, nullptr, 0));
  EXPECT_TRUE(Near(first.StrPnt(), second.StrPnt()));
  EXPECT_FALSE(plane.IsRevol(&profile, nullptr, nullptr, nullptr, nullptr, nullptr, nullptr, 0));
  EXPECT_TRUE(Near(plane.IsoPrm(kxPrmU, 1).StrPnt(), origin + 4 * x));

  const kxSurface empty;
  EXPECT_FALSE(empty.IsPlane(nullptr, nullptr, nullptr, nullptr, nullptr, nullptr, 0));
  EXPECT_FALSE(empty.IsTabul(nullptr, nullptr, nullptr, 0) || empty.IsRuled(nullptr, nullptr, nullptr, 0));
  EXPECT_EQ(Raised([&] { empty.Orig(); }), "Assert");
  EXPECT_EQ(Raised([&] { empty.IsoPrm(kxPrmU, 0); }), "Assert");
  EXPECT_EQ(Raised([&] { plane.GridPnt(kxTsFull, 0, nullptr, nullptr, nullptr, nullptr, nullptr, 0); }),
            "Assert");

  const kxSurface pieces =
      test::SplineData(1, 1, {0.5}, {}, [](double u, double v) { return kxVector(u, v, u * v); }).Surface();
  EXPECT_EQ(pieces.Segment(nullptr, nullptr, nullptr, nullptr, nullptr, nullptr), 2);
  const kxSurface piece = pieces.RevNorm().Segment(1, 0);
  EXPECT_FALSE(piece.TstNorm());
  piece.PosDrv(0, 0, &v);
  EXPECT_TRUE(Near(v, 0.5 * x));
  EXPECT_FALSE(plane.Segment(0, 0).IsOne());

  EXPECT_NEAR(plane.Area(kxTrue, 0, 0, 1, 1), 8, 1e-12);
  kxVector canonical[6];
  int n = 0;
  EXPECT_TRUE(plane.IsCano(canonical, &n, kxFalse));
  const kxVector expected[] = {{0, 4, 2}, origin, x, y, z, {}};
  ASSERT_EQ(n, 6);
  for (int i = 0; i < 6; ++i) EXPECT_TRUE(Near(canonical[i], expected[i])) << i;
  EXPECT_FALSE(plane.IsCano(canonical, &n, kxTrue) || empty.IsCano(canonical, &n, kxFalse));
}

TEST_F(SurfaceTest, APlaneTakesANormalOfAnyLength) {
  for (const double length : {1e-8, 1.0, 2.0}) {
    const kxSurface plane = kxSurface().Plane(origin, length * z);
    kxVector foot;
    double dist = 0;
    EXPECT_TRUE(plane.ProjPnt(origin + x + 3 * z, &foot, nullptr, nullptr, &dist));
    EXPECT_TRUE(Near(foot, origin + x)) << length;
    EXPECT_NEAR(dist, 3, 1e-12);
    EXPECT_EQ(plane.IsValid(), kxStatOk);
    EXPECT_EQ(plane.SfData()->IsValid(), kxStatOk);
  }
}

TEST_F(SurfaceTest, BoxesOfFreeSurfaces) {
  // Its middle rises above its sides.
  const kxSurface hill = test::SplineData(2, 2, {}, {}, [](double u, double v) {
                           return kxVector(u, v, u == 0.5 && v == 0.5 ? 4 : 0);
                         }).Surface();
  const kxVector top(0.5, 0.5, 1);
  for (const kxBoxType type : {kxBoxPoints, kxBoxCurves, kxBoxWhole}) {
    const kxBox box = hill.BndBox(kxTrue, type);
    EXPECT_TRUE(box.IntPnt(x) && box.IntPnt(y) && box.IntPnt(x + y));
    EXPECT_EQ(box.IntPnt(top) != 0, type == kxBoxWhole);
  }
  {
    const kxEpsGuard coarse(kxEpsKind::EpsMdl, 1e-3);  // which the boundary curves take over
    EXPECT_EQ(hill.BndBox(kxFalse, kxBoxCurves).BoxTol(), 1e-3);
  }
  EXPECT_EQ(Raised([&] { hill.BndBox(kxFalse, kxBoxType(3)); }), "Assert");
  EXPECT_EQ(Raised([] { kxSurface().BndBox(kxFalse, kxBoxPoints); }), "Assert");
}

TEST_F(SurfaceTest, Comparison) {
  const auto flat = [](const kxVector& a, const kxVector& b) { return test::Sheet({}, a, b, {}); };
  const kxSurface plane = Plane(), square = flat(x, y), wave = Wave(), empty;
  const kxSurface coplanar = kxSurface().Plane(kxVector(9, 9, 3), z);
  const kxSurface half = Wave(2);
  const struct {
    kxSurface one, other;
    kxBool sample;
    bool same;
  } cases[] = {
      {plane, plane, kxFalse, true},
      {plane, Plane(), kxFalse, true},
      {plane, plane.RevNorm(), kxFalse, true},
      {plane, plane.Copy().Reverse(), kxFalse, false},
      {plane, plane.Copy().Reverse(), kxTrue, true},
      {plane, coplanar, kxTrue, true},
      {plane, plane.Copy().Rotate(origin, x, 0.02), kxTrue, false},
      {plane, plane.Copy().Move(z), kxTrue, false},
      {plane, flat(x, y).Move(origin), kxFalse, false},
      {plane, flat(x, y).Move(origin), kxTrue, true},
      {wave, wave.Copy().Reverse(), kxTrue, true},
      {wave, half, kxTrue, true},
      {wave, wave.Copy().Move(0.1 * z), kxTrue, false},
      {Swell(), plane, kxTrue, false},
      {Ripple(0), Ripple(2), kxTrue, true},  // they overlap in part
      {Ripple(0), Ripple(2).Move(1e-4 * z), kxTrue, false},
      {Ripple(0), Ripple(4), kxTrue, false},  // one goes on where the other ends
      {square, flat(x, z), kxTrue, false},    // with a common side
      {square, flat(x, std::sqrt(0.5) * (y + z)), kxTrue, false},
      {square, flat(x - y, z), kxTrue, false},  // with a common corner
      {empty, empty.RevNorm(), kxTrue, true},
      {plane, empty, kxTrue, false},
  };
  for (const auto& c : cases) {
    EXPECT_EQ(c.one.IsSame(c.other, c.sample, 0) != 0, c.same) << &c - cases;
    EXPECT_EQ(c.other.IsSame(c.one, c.sample, 0) != 0, c.same) << &c - cases;
  }
}
