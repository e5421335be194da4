/*
 * Checks the sampling grid of a surface patch, which is kept as linked chains of samples in u and
 * in v whose corners are tied together as mates. Lines are inserted across the grid by dividing an
 * interval of one chain, with one point for each sample of the other direction. The tests then
 * turn the grid into flat arrays or cut a strip of cells into triangles. The surface is z = u v,
 * so positions can be calculated from the parameters and X and Y are the parameters themselves.
 */
#include <gtest/gtest.h>

#include "mesh/kxAdptTessListUtil.h"
#include "support/raised.h"

namespace {

using Util = kxAdptTessListUtil;

kxVector At(double u, double v) { return {u, v, u * v}; }

// The grid over the corners of the unit square.
class SamplingGrid : public testing::Test {
 protected:
  // Four chains form the border: u and v start at (0, 0), top runs along v = 1 and right along u =
  // 1. Elem links a new sample behind the one given as its last argument. Each corner lies on two
  // chains, and its two samples are made mates.
  SamplingGrid() {
    kxAdptTessList* const uEnd = Util::Elem(1, At(1, 0), u);
    kxAdptTessList* const vEnd = Util::Elem(1, At(0, 1), v);
    kxAdptTessList* const top = Util::Elem(0, At(0, 1), nullptr);
    kxAdptTessList* const right = Util::Elem(0, At(1, 0), nullptr);
    Util::Mate(u, v);
    Util::Mate(uEnd, right);
    Util::Mate(vEnd, top);
    Util::Mate(Util::Elem(1, At(1, 1), top), Util::Elem(1, At(1, 1), right));
  }
  // The two heads are enough to release the whole grid.
  ~SamplingGrid() override { Util::FreeWorkArea(u, v); }

  kxAdptTessList* u = Util::Elem(0, At(0, 0), nullptr);
  kxAdptTessList* v = Util::Elem(0, At(0, 0), nullptr);
};

TEST_F(SamplingGrid, InsertsLinesBothWays) {
  kxAdptTessRingBuffer ring;
  ring.AddPair(u, u->Next());
  // A line at one u crosses the chain in v, which has two samples so far, so two points are
  // needed.
  kxArray<kxVector> points(2);
  points[0] = At(0.5, 0);
  points[1] = At(0.5, 1);
  Util::DivideAtMiddle(&points, 0.5, &ring, u, u->Next());
  // Two pairs of two nodes: the divided interval has left the ring and its halves have entered.
  EXPECT_EQ(ring.GetRegisterNumber(), 4);
  kxAdptTessList *a, *b;
  ring.GetProcessPair(a, b);
  EXPECT_EQ(a, u);
  EXPECT_EQ(b, u->Next());
  EXPECT_EQ(b->GetParam(), 0.5);

  // The line just inserted gave u a third sample, so a line at one v now takes three points, and
  // two are refused.
  points.Resize(3);
  points[0] = At(0, 0.25);
  points[1] = At(0.5, 0.25);
  EXPECT_EQ(Raised([&] {
              kxArray<kxVector> tooFew(2);
              Util::DivideAtMiddle(&tooFew, 0.25, nullptr, v, v->Next());
            }),
            "Assert");
  points[2] = At(1, 0.25);
  Util::DivideAtMiddle(&points, 0.25, nullptr, v, v->Next());

  int nu, nv;
  kxArray<kxVector> params, positions, mates;
  // The output runs through u first: k = 5 is u = 1, v = 0.25. Positions and mates must agree
  // exactly, as the points are passed on and not recalculated.
  Util::ConstructOutput(u, v, &nu, &nv, &params, &positions, &mates);
  ASSERT_EQ(nu, 3);
  ASSERT_EQ(nv, 3);
  const double us[] = {0, 0.5, 1}, vs[] = {0, 0.25, 1};
  for (int k = 0; k < 9; ++k) {
    const double s = us[k % 3], t = vs[k / 3];
    EXPECT_TRUE(params[k].IsSame(kxVector(s, t, 0), 0)) << k;
    EXPECT_TRUE(positions[k].IsSame(At(s, t), 0)) << k;
    EXPECT_TRUE(mates[k].IsSame(At(s, t), 0)) << k;
  }
}

TEST_F(SamplingGrid, CutsCellsIntoTriangles) {
  struct Case {
    bool isU;
    int mode;
    kxVector corners[6];
  };
  const kxVector a = At(0, 0), b = At(1, 0), c = At(1, 1), d = At(0, 1);
  // Mode 1 cuts the cell along a-c and mode 2 along b-d. The strips along v list their corners the
  // other way round, so their normals point to the opposite side.
  const Case cases[] = {{true, 1, {a, c, d, a, b, c}},
                        {true, 2, {a, b, d, b, c, d}},
                        {false, 1, {a, c, b, a, d, c}},
                        {false, 2, {a, d, b, d, c, b}}};
  for (const Case& test : cases) {
    kxAdptTessList* const head = test.isU ? u : v;
    kxArray<kxVector> normals, vertices;
    kxDoubleAry centreU, centreV, lineU, lineV;
    double firstU, firstV;
    Util::MakePointsOnPoly(nullptr, head, head->Next(), test.isU, test.mode, &normals, &vertices, &centreU,
                           &centreV, &lineU, &lineV, &firstU, &firstV);
    ASSERT_EQ(vertices.Size(), 6);
    ASSERT_EQ(normals.Size(), 2);
    for (int i = 0; i < 6; ++i)
      EXPECT_TRUE(vertices[i].IsSame(test.corners[i], 0)) << test.isU << test.mode << i;
    for (int k : {0, 1}) {
      const kxVector* const p = test.corners + 3 * k;
      EXPECT_TRUE(normals[k].IsSame(((p[1] - p[0]) % (p[2] - p[0])).Unit(0), 1e-12));
      // X and Y serve as the parameters: the triangle a, c, d has its centre at u = 1/3, v = 2/3.
      EXPECT_NEAR(centreU[k], (p[0].X() + p[1].X() + p[2].X()) / 3, 1e-12);
      EXPECT_NEAR(centreV[k], (p[0].Y() + p[1].Y() + p[2].Y()) / 3, 1e-12);
    }
    EXPECT_EQ(lineU[1], test.isU ? 0 : 1);
    EXPECT_EQ(lineV[1], test.isU ? 1 : 0);
    EXPECT_EQ(firstU, test.isU ? 1 : 0);
    EXPECT_EQ(firstV, test.isU ? 0 : 1);
  }
}

TEST(SamplingTriangle, ExcludesItsSides) {
  const kxVector a(0, 0, 0), b(1, 0, 0), c(0, 1, 0), up(0, 0, 1);
  // The height of 5 doesn't matter, as the point is judged along the normal. A point on a side is
  // outside, and with the normal reversed the corners turn the wrong way, so nothing is inside.
  EXPECT_TRUE(Util::PointsInPoly({0.2, 0.2, 5}, a, b, c, up));
  EXPECT_FALSE(Util::PointsInPoly({0.5, 0, 0}, a, b, c, up));
  EXPECT_FALSE(Util::PointsInPoly({0.7, 0.7, 0}, a, b, c, up));
  EXPECT_FALSE(Util::PointsInPoly({0.2, 0.2, 0}, a, b, c, -up));
}

}  // namespace
