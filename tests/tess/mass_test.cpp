// Area and volume of shells.
#include <gtest/gtest.h>

#include "basic/kxBasic.h"
#include "curve/kxCurve.h"
#include "euler/kxEuler.h"
#include "foundation/kxMatrix.h"
#include "mesh/kxPolygon.h"
#include "support/failing_heap.h"
#include "support/maths.h"
#include "support/raised.h"
#include "support/world.h"
#include "surface/kxSfSet.h"
#include "surface/kxSurface.h"

// Checks the volume, centroid, inertia and area that a shell reports under a transform. The
// fixture starts each test with a unit cube, and a test may call Build again to point shell at
// another body. Volume and Area store their figures in shared members and return whether they
// succeeded, so a test reads the figures after the call. Some failures come back as false, others
// are raised as errors.
class MassTest : public WorldTest {
 protected:
  MassTest() {
    NewModel(kxMdlPlain);
    Build(cubeCorners, cubeFaces);
  }

  // In runs, -1 ends a face and -2 starts a hole in it; other entries index points. Only the shell
  // of the first surface is kept.
  void Build(const std::vector<kxVector>& points, const std::vector<int>& runs) {
    kxPolygon polygons;
    for (const kxVector& point : points) polygons.AddPnt(point);
    for (const int index : runs) polygons.AddIdx(index);
    kxArray<kxSurface*> surfaces;
    kx_World->Euler()->GenShl(polygons, kxSsAll, nullptr, &surfaces, kxFalse);
    shell = surfaces[0]->SfFc()->FcShl();
  }
  bool Volume(const kxMatrix& m) { return shell->Volume(kxTsFull, 1, 0, m, &volume, &centroid, &inertia); }
  bool Area(const kxMatrix& m) { return shell->SfArea(kxTsFull, 1, 0, m, &area); }

  // Corner x, y, z has index x + 2y + 4z, so 5 is (1, 0, 1).
  const std::vector<kxVector> cubeCorners = {{0, 0, 0}, {1, 0, 0}, {0, 1, 0}, {1, 1, 0},
                                             {0, 0, 1}, {1, 0, 1}, {0, 1, 1}, {1, 1, 1}};
  // Loops run counterclockwise seen from outside, so neighbours cross their common edge in
  // opposite directions. The lid comes last.
  const std::vector<int> cubeFaces = {0, 2, 3, 1, -1, 0, 1, 5, 4, -1, 1, 3, 7, 5, -1,
                                      3, 2, 6, 7, -1, 2, 0, 4, 6, -1, 4, 5, 7, 6, -1};
  kxShell* shell = nullptr;
  double volume = -1, area = -1;
  kxVector centroid, inertia;
};

TEST_F(MassTest, ACubeHasVolumeCentroidAndInertia) {
  // Inertia is taken about the origin, not the centroid: y² + z² integrates to 1/3 + 1/3 over the
  // unit cube.
  const double third = 2.0 / 3;
  ASSERT_TRUE(Volume(kxMatrix()));
  EXPECT_NEAR(volume, 1, 1e-12);
  EXPECT_TRUE(Near(centroid, {0.5, 0.5, 0.5}));
  EXPECT_TRUE(Near(inertia, {third, third, third}));

  // Mirroring turns the faces inside out, yet the volume must stay positive.
  ASSERT_TRUE(Volume(kxMatrix().Scale(-1, 1, 1)));
  EXPECT_NEAR(volume, 1, 1e-12);
  EXPECT_TRUE(Near(centroid, {-0.5, 0.5, 0.5}));
  EXPECT_TRUE(Near(inertia, {third, third, third}));

  ASSERT_TRUE(Volume(kxMatrix().Scale(1, 2, 3).Move({1, 0, 0})));  // [1, 2] x [0, 2] x [0, 3]
  EXPECT_NEAR(volume, 6, 1e-12);
  EXPECT_TRUE(Near(centroid, {1.5, 1, 1.5}));
  // Over this box x², y² and z² integrate to 14, 8 and 18, and each axis takes the sum of the
  // other two.
  EXPECT_TRUE(Near(inertia, {8 + 18, 14 + 18, 14 + 8}, 1e-11));
}

TEST_F(MassTest, TheSizeOfABodyAndItsDistanceDoNotMatter) {
  for (const double side : {1e3, 1.0, 1e-3, 1e-6}) {
    SCOPED_TRACE(side);
    const kxVector corner(side * 1000, 0, side * -1000);
    ASSERT_TRUE(Volume(kxMatrix().Scale(side).Move(corner)));
    EXPECT_NEAR(volume / (side * side * side), 1, 1e-9);
    EXPECT_TRUE(Near((centroid - corner) / side, {0.5, 0.5, 0.5}, 1e-6));
    // Two faces of side² and four of 2 side² make 10 side².
    ASSERT_TRUE(Area(kxMatrix().Scale(side, side, 2 * side).Move(corner)));
    EXPECT_NEAR(area / (side * side), 10, 1e-9);
  }
}

// Curves may end within Eps1 of their vertex, and faces then meet within that.
TEST_F(MassTest, AGapCountsAsLittleFarFromTheOrigin) {
  for (kxEdge* edge = shell->TopEd(); edge; edge = edge->NextEd()) {
    const kxVector a = edge->EdCv()->StrPnt(), b = edge->EdCv()->EndPnt(), gap(9e-7, 0, 0);
    if (a.X() != b.X()) continue;
    // Control points at thirds keep the edge straight. Edges along x stay put, so their ends are
    // now 9e-7 away from the shifted ones.
    const kxVector points[] = {a + gap, (2 * a + b) / 3 + gap, (a + 2 * b) / 3 + gap, b + gap};
    kx_World->Euler()->Xcv(edge, kxCurve().Bez3(points, 0));
  }
  // Measured from the origin, a strip 9e-7 wide and 1 long could add about 9e-7 * 1e5 / 3 = 0.03,
  // far over the tolerance.
  const kxVector corner(1e5, -1e5, 1e5);
  ASSERT_TRUE(Volume(kxMatrix().Move(corner)));
  EXPECT_NEAR(volume, 1, 1e-4);
  EXPECT_TRUE(Near(centroid - corner, {0.5, 0.5, 0.5}, 1e-4));
}

TEST_F(MassTest, TwoSidesOfOneSheetHaveNoCentroid) {
  // Both faces use the same corners in opposite order, which closes the shell around nothing. The
  // centroid must then be zero, not a quotient of rounding errors.
  Build({{0, 0, 0}, {1, 0, 0}, {0, 1, 0}}, {0, 1, 2, -1, 2, 1, 0, -1});
  for (const double height : {0.0, 1000.0}) {
    ASSERT_TRUE(Volume(kxMatrix().Rotate(kxVector(1, 2, 3).Unit(0), 1).Move({0, 0, height})));
    EXPECT_NEAR(volume, 0, 1e-12);
    EXPECT_TRUE(centroid.IsZero(0));
  }
}

TEST_F(MassTest, AreasFollowTheTransform) {
  ASSERT_TRUE(Area(kxMatrix()));
  EXPECT_NEAR(area, 6, 1e-12);
  ASSERT_TRUE(Area(kxMatrix().Scale(2).Rotate({0, 0, 1}, 1).Move({5, 6, 7})));
  EXPECT_NEAR(area, 24, 1e-12);
  ASSERT_TRUE(Area(kxMatrix().Scale(1, 1, 2)));
  EXPECT_NEAR(area, 10, 1e-12);
}

TEST_F(MassTest, AFaceForWhichMemoryRunsOutIsNotLeftOut) {
  EXPECT_GT(FailEachAllocation([&] { Area(kxMatrix()); }, [] {}), 6);
  // A skipped face would leave 5 or less.
  EXPECT_EQ(area, 6);
}

TEST_F(MassTest, AFaceThatCannotBeMeshedIsNoSuccess) {
  Build({{0, 0, 0}, {1, 0, 0}, {0, 1, 0}, {5, 5, 0}, {5, 6, 0}, {6, 5, 0}},  // the hole lies outside
        {0, 1, 2, -2, 3, 4, 5, -1, 2, 1, 0, -1, 5, 4, 3, -1});
  EXPECT_FALSE(Area(kxMatrix()));
  // The two plain triangles give 0.5 each; the face with the stray hole adds nothing.
  EXPECT_NEAR(area, 1, 1e-12);
  EXPECT_EQ(Raised([this] { Volume(kxMatrix()); }), "InvSurface");
}

TEST_F(MassTest, AFoldedMeshGivesFiguresButNoSuccess) {
  // Sides 1-2 and 3-0 cross at (2, 2).
  Build({{0, 0, 0}, {4, 0, 0}, {1, 3, 0}, {3, 3, 0}}, {0, 1, 2, 3, -1, 3, 2, 1, 0, -1});  // a bow tie
  EXPECT_FALSE(Area(kxMatrix()));
  EXPECT_GT(area, 0);
  EXPECT_FALSE(Volume(kxMatrix()));
}

TEST_F(MassTest, OnlyShellsOfSurfacesHaveAVolume) {
  // Dropping five entries removes the last run, 4, 5, 7, 6 and its -1.
  Build(cubeCorners, {cubeFaces.begin(), cubeFaces.end() - 5});  // without lid
  EXPECT_TRUE(Area(kxMatrix()));
  EXPECT_NEAR(area, 5, 1e-12);
  EXPECT_FALSE(Volume(kxMatrix()));
  // Volume started at -1, so 0 shows that a failed call still resets its results.
  EXPECT_TRUE(volume == 0 && centroid.IsZero(0) && inertia.IsZero(0));
}

// In the middle of an edit.
TEST_F(MassTest, AMissingPointIsAnError) {
  kx_World->Basic()->Dpt3(shell->TopVx()->VxPt());
  EXPECT_EQ(Raised([this] { Volume(kxMatrix()); }), "Assert");
}
