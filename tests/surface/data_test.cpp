/*
 * Compares what surfaces given by formulas report about their curvature with closed forms, then
 * checks how their meshes cut grid cells and which queries they refuse. CrvVec returns false where
 * the two principal curvatures differ, and true at an umbilic point, where the directions are a
 * matter of convention. A height field that is a plane stands for the second case, a tube and a
 * torus for the first.
 */
#include <gtest/gtest.h>

#include "foundation/kxEps.h"
#include "support/raised.h"
#include "support/surfaces.h"

namespace {

using namespace test;

// The signs of the principal directions are free.
void ExpectAlong(const kxVector& actual, const kxVector& expected) {
  EXPECT_NEAR(std::fabs(actual * expected), 1, 1e-9) << actual.X() << ' ' << actual.Y() << ' ' << actual.Z();
}

TEST(SurfaceData, FindsPrincipalCurvaturesAtEverySize) {
  for (double radius : {0.5, 20.0, 400.0}) {
    const Surface tube = Tube(radius, 3 * radius);
    for (double u : {0.0, 0.1, 0.3, 0.77}) {
      const double a = 2 * pi * u;
      kxVector n, d1, d2;
      double k1, k2;
      EXPECT_FALSE(tube.CrvVec(u, 0.4, &n, &d1, &d2, &k1, &k2));
      EXPECT_TRUE(n.IsSame(kxVector(std::cos(a), std::sin(a), 0), 1e-12));
      // Multiplying by the radius makes one tolerance fit all sizes: at radius 400 the curvature
      // is -0.0025, and the product is -1 again.
      EXPECT_NEAR(k1 * radius, -1, 1e-9);  // bends away from its normal
      EXPECT_NEAR(k2 * radius, 0, 1e-9);
      ExpectAlong(d1, kxVector(-std::sin(a), std::cos(a), 0));
      ExpectAlong(d2, kxVector(0, 0, 1));
    }
  }
}

TEST(SurfaceData, FindsPrincipalDirectionsOfSkewParameters) {
  const double major = 30, minor = 10;
  const Surface torus([=](Jet s, Jet t) {  // both parameters turn about the axis
    const Jet u = 2 * s + t, v = 3 * t - s, ring = major + minor * Cos(v);
    return Point{ring * Cos(u), ring * Sin(u), minor * Sin(v)};
  });
  for (double s : {0.0, 0.2, 0.9}) {
    for (double t : {0.1, 0.5, 1.0}) {
      const double u = 2 * s + t, v = 3 * t - s;
      kxVector d1, d2;
      double k1, k2;
      EXPECT_FALSE(torus.CrvVec(s, t, nullptr, &d1, &d2, &k1, &k2));
      // The circle of the tube gives k1 = -1/10 everywhere, while k2 runs from -1/40 on the
      // outside to 1/20 on the inside, so the two never meet and their order is fixed. The
      // parameter lines are not principal here, as a step in s changes both u and v.
      EXPECT_NEAR(k1, -1 / minor, 1e-9);
      EXPECT_NEAR(k2, -std::cos(v) / (major + minor * std::cos(v)), 1e-9);
      ExpectAlong(d1, kxVector(-std::sin(v) * std::cos(u), -std::sin(v) * std::sin(u), std::cos(v)));
      ExpectAlong(d2, kxVector(-std::sin(u), std::cos(u), 0));
    }
  }
}

TEST(SurfaceData, TakesAnyDirectionAtUmbilicPoints) {
  const Surface flat = HeightField([](Jet u, Jet v) { return u + v; });
  kxVector n, d1, d2;
  double k1, k2;
  EXPECT_TRUE(flat.CrvVec(0.3, 0.3, &n, &d1, &d2, &k1, &k2));
  EXPECT_EQ(k1, 0);
  EXPECT_EQ(k2, 0);
  // With both curvatures 0 the choice is settled by convention: d1 follows the derivative in u,
  // and d2 completes the frame with the normal.
  EXPECT_TRUE(d1.IsSame(kxVector(1, 0, 1).Unit(0), 1e-12));
  EXPECT_TRUE(d2.IsSame(n % d1, 1e-12));

  const Surface pole = Tube(0, 1);
  EXPECT_EQ(Raised([&] { pole.CrvVec(0, 0, &n, nullptr, nullptr, nullptr, nullptr); }), "Assert");
}

TEST(SurfaceData, CutsCellsAlongTheShorterDiagonalOfTheGrid) {
  const auto sheared = [](double shear) {
    return Surface([=](Jet u, Jet v) { return Point{u + shear * v, v, Jet(0)}; });
  };
  struct Case {
    double shear;
    std::vector<int> firstCell;
  };
  for (const Case& c : {Case{0, {0, 1, 4, -1, 0, 4, 3, -1}}, Case{-0.5, {0, 1, 4, -1, 0, 4, 3, -1}},
                        Case{0.5, {0, 1, 3, -1, 1, 4, 3, -1}}}) {
    // On the 3 x 3 grid the first cell has the corners 0, 1, 3, 4. With a shear of 0.5 the
    // diagonal from 0 to 4 is (0.75, 0.5) and that from 1 to 3 is (-0.25, 0.5), so the cut goes
    // through 1 and 3. Without shear both are equally long, and 0 to 4 wins.
    const Surface surface = sheared(c.shear);
    int nu = 0, nv = 0;
    const kxPolygon mesh = surface.PolygonMain(kxTsFull, kxTrue, 2, 0.1, &nu, &nv);
    ASSERT_EQ(nu * nv, 9);
    ASSERT_EQ(mesh.PntSize(), 9);
    ASSERT_EQ(mesh.NormSize(), 9);
    // Four cells give eight triangles, each of three indices and a closing -1.
    ASSERT_EQ(mesh.IdxSize(), 8 * 4);
    for (int i = 0; i < 8; ++i) EXPECT_EQ(mesh.GetIdx(i), c.firstCell[i]) << c.shear << ' ' << i;
    EXPECT_TRUE(mesh.TstCcw() && mesh.TstCvx() && !mesh.TstErr());
  }
  EXPECT_EQ(Raised([&] { sheared(0).Polygon(kxTsFull, kxFalse, 0, 0.1); }), "Assert");
}

TEST(SurfaceData, RefusesWhatOnlyPlanesOrControlNetsAnswer) {
  const Surface surface = Tube(1, 1);
  EXPECT_EQ(Raised([&] { surface.Orig(); }), "NoModule");
  EXPECT_EQ(Raised([&] { surface.PrmLen(kxPrmU); }), "NoModule");
  EXPECT_EQ(Raised([&] { surface.CtlPnt(); }), "NoModule");
}

TEST(SurfaceData, MissesItsRevolutionRecordWhenOnlyTheFlagIsSet) {
  Surface surface = Tube(1, 1);
  EXPECT_EQ(surface.IsValid(), kxStatOk);
  surface.SetFlag(kxSfData::rvlbit);
  EXPECT_EQ(Raised([&] { surface.IsValid(); }), "Destroyed");
}

}  // namespace
