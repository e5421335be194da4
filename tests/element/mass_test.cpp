/*
 * Measures a unit cube under several transforms and checks volume, centroid, inertia and area
 * against values worked out by hand. The fixture gives the world a geometry factory whose level 1
 * library is SquareLib, so each plane face arrives as two flat triangles and the sums are exact up
 * to rounding. A static countdown in that library makes one chosen mesh fail.
 */
#include <gtest/gtest.h>

#include "foundation/kxMatrix.h"
#include "host/kxSfLib1.h"
#include "mesh/kxPolygon.h"
#include "support/by_hand.h"
#include "support/maths.h"
#include "support/raised.h"
#include "support/world.h"
#include "surface/kxSfPlane.h"

using ByHand = kxTestAccess::ByHand;

namespace {

// Meshes the unit square of a surface by two triangles, as if it had been trimmed.
struct SquareLib : kxSfLib1 {
  kxPolygon Polygon(const kxArray<kxBound>&, const kxSurface& surface, kxTriType, kxTsType, kxBool, int,
                    double) override {
    // With 2 the first two meshes succeed and the third throws; the count is then -1 and later
    // ones pass.
    if (refused-- == 0) kxErrInvBound().Throw(__FILE__, __LINE__);
    kxArray<kxVector> corners(4);
    // Bit 0 of i is u and bit 1 is v: the corners are (0,0), (1,0), (0,1), (1,1), and both
    // triangles below turn the same way.
    for (int i = 0; i < 4; ++i) surface.PosDrv(i & 1, i >> 1, &corners[i]);
    const int triangles[] = {0, 1, 3, -1, 0, 3, 2, -1};
    return kxPolygon(corners, kxIntAry(triangles, 8, 0), kxTrue, kxTrue, kxFalse, kxFalse);
  }
  static inline int refused = -1;  // the mesh, counted from now, that fails
};

struct SquareGeom : kxGeom1 {
  kxSfLib* SfLib(int level) const override { return level == 1 ? new SquareLib : kxGeom1::SfLib(level); }
};

}  // namespace

class MassTest : public WorldTest {
 protected:
  MassTest() : WorldTest(new SquareGeom), model(ByHand::Model()), cube(ByHand::Make<kxShell>(model)) {
    const kxVector o, x(1, 0, 0), y(0, 1, 0), z(0, 0, 1);
    // In each row u % v points out of the cube, as y % x = -z does for the bottom.
    const kxVector sides[6][3] = {{o, y, x}, {z, x, y}, {o, z, y}, {x, y, z}, {o, x, z}, {y, z, x}};
    for (const auto& [origin, u, v] : sides) {
      ByHand::Cover(ByHand::Face(cube), kxSurface(new kxSfPlane(1, 1, origin, u, v, u % v, 0, 0, 1, 1)));
    }
    ByHand::Give<kxSfSet>(cube, 2);
  }
  ~MassTest() override { ByHand::Delete(model); }

  bool Volume(const kxMatrix& m) { return cube->Volume(kxTsFull, 1, 0, m, &volume, &centroid, &inertia); }
  bool Area(const kxMatrix& m) { return cube->SfArea(kxTsFull, 1, 0, m, &area); }

  // Must stay declared before cube, which is made in it: members are initialised in this order.
  kxModel* const model;
  kxShell* const cube;
  double volume = -1, area = -1;
  kxVector centroid, inertia;
};

TEST_F(MassTest, ACubeHasVolumeCentroidAndInertia) {
  // About an axis through the origin, y² + z² over the cube gives 1/3 + 1/3; about the centroid it
  // would be 1/6.
  const double third = 2.0 / 3;
  ASSERT_TRUE(Volume(kxMatrix()));
  EXPECT_NEAR(volume, 1, 1e-12);
  EXPECT_TRUE(Near(centroid, {0.5, 0.5, 0.5}));
  EXPECT_TRUE(Near(inertia, {third, third, third}));

  ASSERT_TRUE(Volume(kxMatrix().Scale(-1, 1, 1)));
  EXPECT_NEAR(volume, 1, 1e-12);
  EXPECT_TRUE(Near(centroid, {-0.5, 0.5, 0.5}));
  EXPECT_TRUE(Near(inertia, {third, third, third}));

  ASSERT_TRUE(Volume(kxMatrix().Scale(1, 2, 3).Move({1, 0, 0})));  // [1, 2] x [0, 2] x [0, 3]
  EXPECT_NEAR(volume, 6, 1e-12);
  EXPECT_TRUE(Near(centroid, {1.5, 1, 1.5}));
  // Over this box the squares of x, y and z integrate to 14, 8 and 18, and each moment adds those
  // of the two other axes.
  EXPECT_TRUE(Near(inertia, {8 + 18, 14 + 18, 14 + 8}, 1e-11));
}

TEST_F(MassTest, AreasFollowTheTransform) {
  ASSERT_TRUE(Area(kxMatrix()));
  EXPECT_NEAR(area, 6, 1e-12);
  ASSERT_TRUE(Area(kxMatrix().Scale(2).Rotate({0, 0, 1}, 1).Move({5, 6, 7})));
  EXPECT_NEAR(area, 24, 1e-12);
  ASSERT_TRUE(Area(kxMatrix().Scale(1, 1, 2)));
  EXPECT_NEAR(area, 10, 1e-12);
}

TEST_F(MassTest, AFaceThatCannotBeMeshedIsNoSuccess) {
  SquareLib::refused = 2;
  // The third face fails, the other five still count.
  EXPECT_FALSE(Area(kxMatrix()));
  EXPECT_NEAR(area, 5, 1e-12);
  SquareLib::refused = 2;
  EXPECT_NE(Raised([this] { Volume(kxMatrix()); }), "");
  SquareLib::refused = -1;
}

TEST_F(MassTest, OnlyShellsOfSurfacesAreMeasured) {
  // A face without surface leaves the area call successful, but the volume then fails and its
  // outputs are set to zero.
  ByHand::Face(cube);  // without surface
  EXPECT_TRUE(Area(kxMatrix()));
  EXPECT_EQ(cube->ShlStat(), kxShlSomeSf);
  EXPECT_FALSE(Volume(kxMatrix()));
  EXPECT_TRUE(volume == 0 && centroid.IsZero(0) && inertia.IsZero(0));
  EXPECT_EQ(cube->ShlType(), kxShlSurfaces);
  EXPECT_NE(cube->TopSf(), nullptr);
}
