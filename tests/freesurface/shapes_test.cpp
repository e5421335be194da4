// Planes, ruled surfaces, sweeps and revolutions among the free-form surfaces.
#include <gtest/gtest.h>

#include <numbers>

#include "foundation/kxKnot.h"
#include "support/free_surfaces.h"
#include "support/maths.h"
#include "support/world.h"

namespace {

using namespace test;
constexpr double pi = std::numbers::pi;

class Shapes : public WorldTest {};

kxVector PointOn(const kxCurve& curve, double t) {
  kxVector pos;
  curve.PosDrv(t, &pos, nullptr, nullptr);
  return pos;
}

double Distance(const kxCurve& curve, const kxVector& p) {
  double dist = 1e9;
  curve.ProjPnt(p, nullptr, nullptr, &dist, kxFalse, 0, kxFalse, 0);
  return dist;
}

// x = 4 u + shear v, y = 3 v and z = u² (curl + twist v) + bulge v², as each kind.
struct Form {
  double shear = 0, curl = 0, twist = 0, bulge = 0;

  kxSurface Composite(const std::vector<double>& uKnots = {0, 1},
                      const std::vector<double>& vKnots = {0, 1}) const {
    return NodeData(uKnots, vKnots,
                    [this](double u, double v) -> std::array<kxVector, 4> {
                      return {{{4 * u + shear * v, 3 * v, u * u * (curl + twist * v) + bulge * v * v},
                               {4, 0, 2 * u * (curl + twist * v)},
                               {shear, 3, u * u * twist + 2 * bulge * v},
                               {0, 0, 2 * u * twist}}};
                    })
        .Surface();
  }
  kxSurface Patch() const { return Composite().Segment(0, 0); }
  kxSurface Spline() const {
    return SplineData(2, bulge ? 2 : 1, {0.4}, {},
                      [this](double u, double v) { return PointOf(Patch(), u, v); })
        .Surface();
  }
};

// Runs a check on a surface in an oblique place, with its unit square in all eight positions.
template <class Check>
void InEveryPosition(kxSurface surface, Check check) {
  surface.Rotate({1, 2, 3}, kxVector(3, -1, 2).Unit(0), 1);
  for (int k = 0; k < 8; ++k) {
    SCOPED_TRACE(testing::Message() << "kind " << surface.SfType() << ", position " << k);
    check(surface);
    k == 3 ? surface.Reverse() : surface.RotPrm(1);
  }
}

bool IsPlane(const kxSurface& s) {
  return s.IsPlane(nullptr, nullptr, nullptr, nullptr, nullptr, nullptr, 0);
}
bool IsRevol(const kxSurface& s, double tol) {
  return s.IsRevol(nullptr, nullptr, nullptr, nullptr, nullptr, nullptr, nullptr, tol);
}

TEST_F(Shapes, APlaneHasTheFrameOfItsSurface) {
  for (const kxSurface& flat : {Form().Patch(), Form().Composite(), Form().Spline()}) {
    InEveryPosition(flat, [](const kxSurface& surface) {
      kxVector origin, x, y, z, pos, normal;
      double uLen, vLen;
      ASSERT_TRUE(surface.IsPlane(&origin, &x, &y, &z, &uLen, &vLen, 0));
      surface.PosDrv(0.3, 0.8, &pos, nullptr, nullptr, &normal);
      EXPECT_TRUE(Near(origin + 0.3 * uLen * x + 0.8 * vLen * y, pos) && Near(z, normal));
    });
  }
  for (const Form& form : {Form{.shear = 0.01}, Form{.curl = 0.01}, Form{.bulge = 0.01}})
    EXPECT_FALSE(IsPlane(form.Patch()) || IsPlane(form.Composite()) || IsPlane(form.Spline()));
  EXPECT_FALSE(IsPlane(Form().Composite({0, 0.5, 1})));
}

TEST_F(Shapes, RuledSurfacesLieBetweenTheirRails) {
  for (const double twist : {0, 1}) {
    const Form form = {.shear = 1, .curl = 2, .twist = twist};
    for (const kxSurface& ruled :
         {form.Patch(), form.Composite(), form.Composite({0, 0.3, 1}), form.Spline()}) {
      InEveryPosition(ruled, [&](const kxSurface& surface) {
        kxCurve first, second, profile;
        kxPrmType along, sweptAlong;
        ASSERT_TRUE(surface.IsRuled(&first, &second, &along, 0));
        const double t = along == kxPrmV && surface.SfType() != kxSfIsNurbs ? 0.8 : 0.2;
        const kxVector pos = along == kxPrmU ? PointOf(surface, 0.2, 0.6) : PointOf(surface, 0.6, 0.2);
        EXPECT_TRUE(Near(0.4 * PointOn(first, t) + 0.6 * PointOn(second, t), pos));
        EXPECT_EQ(int(first.CvType()), int(surface.SfType()));

        kxVector direction;
        ASSERT_EQ(surface.IsTabul(&profile, &direction, &sweptAlong, 0) != 0, twist == 0);
        EXPECT_TRUE(twist != 0 || (Near(PointOn(profile, t) + 0.6 * direction, pos) && sweptAlong == along));
      });
    }
  }
}

TEST_F(Shapes, WhatIsCurvedOrFoldedBothWaysIsNotRuled) {
  const Form curved = {.curl = 2, .bulge = 0.1};
  const kxSurface folded =
      SplineData(2, 1, {}, {0.5}, [](double u, double v) { return kxVector(u, v, v == 0.5); }).Surface();
  for (const kxSurface& surface : {curved.Patch(), curved.Composite({0, 0.5, 1}), curved.Spline(), folded,
                                   RoughPatch(1e-9, true), Form{.curl = 2}.Composite({0, 1}, {0, 0.5, 1})})
    EXPECT_FALSE(surface.IsRuled(nullptr, nullptr, nullptr, 0) ||
                 surface.IsTabul(nullptr, nullptr, nullptr, 0));
}

TEST_F(Shapes, ABumpThatHasGrownIsSampled) {
  kxSurface surface = Form{.curl = 2e-5, .bulge = 2e-5}.Composite();
  int nu, nv;
  surface.GridPnt(kxTsFull, 16, &nu, &nv, nullptr, nullptr, nullptr, 0.01);
  EXPECT_EQ(nv, 2);
  surface.Scale({}, 1e4).GridPnt(kxTsFull, 16, &nu, &nv, nullptr, nullptr, nullptr, 0.01);
  EXPECT_GT(nv, 4);
}

// A bulge that is lower than Tol1 in metres, and one that is so only while somebody works coarsely.
TEST_F(Shapes, NoFormerLookDecidesWhatIsStraight) {
  for (const double unit : {0.01, 1000.0}) {
    for (const Form& form : {Form{.curl = 0.03, .bulge = 0.03}, Form{.curl = 0.03, .twist = 0.03}}) {
      for (kxSurface surface : {form.Patch(), form.Composite(), form.Spline()}) {
        surface.Scale({}, unit);
        const auto isSwept = [&] { return surface.IsTabul(nullptr, nullptr, nullptr, 0) != 0; };
        const kxEpsGuard coarse(kxEpsKind::Tol1, unit);
        isSwept();
        const kxEpsGuard fine(kxEpsKind::Tol1, 1e-5 * unit);
        EXPECT_FALSE(isSwept()) << "unit " << unit << ", kind " << surface.SfType();
      }
    }
  }
}

TEST_F(Shapes, RevolutionsAreRecognisedAgain) {
  const struct {
    kxCurve profile;
    kxVector form;  // the start of its exact record
  } cases[] = {
      {LineProfile(2, 0, 2, 3), {2, 2, 0}},           {LineProfile(2, 0, 5, 3), {3, 2, 3}},
      {LineProfile(0, 0, 3, 3), {3, 0, 1}},           {ArcProfile(0, 2, 0.9, pi / 2), {1, 2, 0}},
      {ArcProfile(0, 2, -pi / 2, pi / 2), {1, 2, 0}}, {ArcProfile(5, 1, 0, 2 * pi), {4, 5, 1}},
  };
  for (const auto& c : cases) {
    for (const double turn : {0.7, 2.5, 2 * pi}) {
      SCOPED_TRACE(testing::Message() << "case " << &c - cases << ", turn " << turn);
      kxSurface revolved = Revolved(c.profile, turn);
      if (revolved.CtlPnt().Size() == 16) revolved = revolved.Segment(0, 0);
      kxVector record[12];
      ASSERT_TRUE(Exact(revolved.Copy()).IsCano(record, nullptr, kxTrue));
      EXPECT_TRUE(Near(record[0], c.form, 1e-4));

      InEveryPosition(revolved, [&](const kxSurface& surface) {
        kxCurve profile;
        kxVector origin, x, y, z;
        double angle;
        kxPrmType along;
        ASSERT_TRUE(surface.IsRevol(&profile, &origin, &x, &y, &z, &angle, &along, 0));
        EXPECT_NEAR(angle, turn, 1e-6);
        EXPECT_TRUE(Near(x % y, z) && profile.OnPlane(origin, y, 1e-9));
        const kxVector pos = along == kxPrmV ? PointOf(surface, 0.5, 0.3) : PointOf(surface, 0.7, 0.5);
        EXPECT_TRUE(Near(PointOn(profile, 0.3).Rotate(origin, z, angle / 2), pos, 1e-6));

        const kxSurface exact = Exact(surface.Copy());
        EXPECT_TRUE(Near(PointOf(exact, 0.3, 0.8), PointOf(surface, 0.3, 0.8), 0.02));
        EXPECT_FALSE(IsPlane(exact));
      });
    }
  }
}

TEST_F(Shapes, ARevolutionIsOneInsideToo) {
  const kxSurface quarter = Revolved(LineProfile(10, 0, 10, 10), pi / 2, 0);
  EXPECT_TRUE(IsRevol(quarter, 1e-6));
  kxArray<kxVector> points = quarter.Segment(0, 0).CtlPnt();
  points[5] += kxVector(1, 1, 0);  // the middle stays
  points[10] -= kxVector(1, 1, 0);
  EXPECT_FALSE(IsRevol(kxSurface().Greg3(points, kxTrue), 0.1));

  NodeData dented({0, 0.5, 1}, {0, 0.5, 1}, [&](double u, double v) {
    std::array<kxVector, 4> at;
    quarter.PosDrv(u, v, &at[0], &at[1], &at[2], nullptr, nullptr, &at[3]);
    return at;
  });
  EXPECT_TRUE(IsRevol(dented.Surface(), 0.2));
  dented.nodes[4].X_() += 1;
  EXPECT_FALSE(IsRevol(dented.Surface(), 0.2) || IsRevol(RoughNodes(1).Surface(), 0) ||
               IsRevol(Form().Patch(), 0));
}

TEST_F(Shapes, ASphereHasPolesWithNormalsASeamAndCirclesAtItsKnots) {
  const kxSurface sphere = Revolved(ArcProfile(0, 2, -pi / 2, pi / 2), 2 * pi);
  for (const kxSurface& surface : {sphere, Exact(sphere.Copy())}) {
    EXPECT_TRUE(surface.BndStat(kxPrmU0) == kxBndClosed && surface.BndStat(kxPrmU1) == kxBndClosed);
    EXPECT_TRUE(surface.BndStat(kxPrmV0) == kxBndPole && surface.BndStat(kxPrmV1) == kxBndPole);
    kxVector pole, normal;
    surface.PosDrv(0.3, 1, nullptr, nullptr, nullptr, &normal);
    EXPECT_TRUE(surface.IsDegen(kxPrmV1, &pole, 0) && Near(pole, {0, 0, 2}) && Near(normal, {0, 0, 1}, 1e-6));
    EXPECT_LT(Distance(surface.IsoPrm(kxPrmV, surface.Knot(kxPrmV, 2).Val()), {0, -2, 0}), 1e-9);
  }
}

}  // namespace
