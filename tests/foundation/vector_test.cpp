/*
 * Exercises vector arithmetic, the tolerance tests for directions, lines and planes, and the
 * splitting of a vector along others, on values that can be worked out by hand. Degenerate input
 * such as a zero vector or points on one line gives a defined answer, whereas a division by zero
 * or a negative tolerance that has to be applied raises. The axes are constants, so operations
 * that change their object work on copies or temporaries.
 */
#include "foundation/kxVector.h"

#include <gtest/gtest.h>

#include <limits>
#include <numbers>
#include <type_traits>

#include "support/maths.h"

using std::numbers::pi;

static_assert(std::is_trivially_copyable_v<kxVector> && sizeof(kxVector) == 24);

namespace {

constexpr kxVector X(1, 0, 0), Y(0, 1, 0), Z(0, 0, 1), O;

}  // namespace

TEST(Vector, Arithmetic) {
  EXPECT_EQ(X * Y, 0);
  EXPECT_TRUE(Near(X % Y, Z, 0));
  EXPECT_TRUE(Near(2 * (X + 3 * Y) / 4, kxVector(0.5, 1.5, 0), 0));
  // From the centre (1, 2, 3) with factor 2: 1 + 2 * (3 - 1) = 5, then 2 + 2 * 1 = 4, and 3 stays.
  EXPECT_TRUE(Near(kxVector(3, 3, 3).Scale(kxVector(1, 2, 3), 2), kxVector(5, 4, 3), 0));
  EXPECT_TRUE(Near(kxVector(1, 2, 3).Mirror(Z, Z), kxVector(1, 2, -1), 0));
  EXPECT_THROW(X / -0.0, NIMOKBInternalError);
  kxVector v = X;
  EXPECT_THROW(v /= 0, NIMOKBInternalError);
  EXPECT_TRUE(Near(v, X, 0));
}

TEST(Vector, Unit) {
  EXPECT_TRUE(Near(kxVector(3, 0, -4).Unit(0), kxVector(0.6, 0, -0.8)));
  EXPECT_TRUE(Near(kxVector(1e-7, 0, 0).Unit(1e-6), O, 0));
  EXPECT_TRUE(Near(kxVector().Unit(0), O, 0));
  EXPECT_THROW(kxVector(X).Unit(-1), NIMOKBInternalError);
}

TEST(Vector, SameAndZero) {
  EXPECT_TRUE(kxVector(1e-6, 0, 0).IsZero(1e-6));
  // The square of 1e-300 underflows to 0, so a test by squared length alone would take this vector
  // for zero.
  EXPECT_FALSE(kxVector(1e-300, 0, 0).IsZero(0));
  EXPECT_FALSE(kxVector(1e-300, 0, 0).IsSame(O, 0));
  EXPECT_FALSE(kxVector(std::numeric_limits<double>::quiet_NaN(), 0, 0).IsZero(1));
  EXPECT_TRUE(X.IsSame(X, -1));
  EXPECT_THROW(X.IsSame(Y, -1), NIMOKBInternalError);
}

TEST(Vector, ParallelAndPerpendicular) {
  EXPECT_TRUE(X.IsPara(-2 * X, 0));
  // The sine of the angle is about 0.0995, between the two tolerances.
  EXPECT_FALSE(X.IsPara(kxVector(1, 0.1, 0), 0.09));
  EXPECT_TRUE(X.IsPara(kxVector(1, 0.1, 0), 0.1));
  EXPECT_TRUE(X.IsPerp(kxVector(0.1, 1, 0), 0.1));
  EXPECT_FALSE(X.IsPerp(kxVector(0.1, 1, 0), 0.09));
  EXPECT_TRUE(X.IsPerp(O, 0));
  EXPECT_TRUE(O.IsPara(X, 0));
  EXPECT_THROW(X.IsPara(Y, 1), NIMOKBInternalError);
}

TEST(Vector, OnLineAndSegment) {
  const kxVector end(2, 0, 0);
  struct {
    kxVector point;
    bool onLine, onSegment;
  } const cases[] = {
      {{1, 0, 0}, true, true},     {{1, 0.009, 0}, true, true}, {{1, 0.011, 0}, false, false},
      {{2.009, 0, 0}, true, true}, {{2.02, 0, 0}, true, false}, {{-1, 0, 0}, true, false},
  };
  for (const auto& c : cases) {
    EXPECT_EQ(c.point.OnLine(O, end, 0.01), c.onLine) << testing::PrintToString(c.point);
    EXPECT_EQ(c.point.OnLnSeg(O, end, 0.01), c.onSegment) << testing::PrintToString(c.point);
  }
  EXPECT_TRUE(kxVector(0.009, 0, 0).OnLine(O, kxVector(0, 0, 0), 0.01));
  EXPECT_FALSE(X.OnLine(O, kxVector(0, 0, 0), 0.01));
}

TEST(Vector, Angles) {
  EXPECT_EQ(X.Angle(-X), pi);
  // The cosine of 1e-9 rounds to 1, so an arc cosine would return 0 here.
  EXPECT_NEAR(X.Angle(kxVector(1, 1e-9, 0).Unit(0)), 1e-9, 1e-15);
  EXPECT_NEAR(X.Angle(kxVector(1, 1, 0).Unit(0)), pi / 4, 1e-15);
  EXPECT_THROW(X.Angle(2 * X), NIMOKBInternalError);
  EXPECT_NEAR(X.Angle(Y, Z, 0), pi / 2, 1e-15);
  // With an axis the angle runs on past pi: seen from -Z, the quarter turn from X to Y is three
  // quarters.
  EXPECT_NEAR(X.Angle(Y, -Z, 0), 3 * pi / 2, 1e-15);
  EXPECT_EQ(X.Angle(X, Z, 0), 0);
  EXPECT_EQ(Z.Angle(X, Z, 1e-6), pi / 2);
}

TEST(Vector, Rotation) {
  const kxVector v(0.1, 0.2, 0.3);
  EXPECT_TRUE(Near(kxVector(v).Rotate(Z, 0), v, 0));
  EXPECT_TRUE(Near(kxVector(X).Rotate(Z, pi / 2), Y));
  // Relative to X the point is (1, 0, 5), a quarter turn makes it (0, 1, 5), and X is added again.
  EXPECT_TRUE(Near(kxVector(2, 0, 5).Rotate(X, Z, pi / 2), kxVector(1, 1, 5)));
}

TEST(Vector, Normals) {
  double area = -1;
  EXPECT_TRUE(Near(O.Normal(X, Y, &area, 1e-6), Z));
  EXPECT_EQ(area, 0.5);
  EXPECT_TRUE(Near(O.Normal(X, X + Y, Y, &area, 1e-6), Z));
  EXPECT_EQ(area, 1);
  kxVector square[] = {O, Y, X + Y, X}, n;
  EXPECT_TRUE(Near(n.Normal(square, 4, nullptr, 1e-6), -Z));

  // The triangle has an area of 0.05, but its height of 1e-7 is below the tolerance, so it counts
  // as a line without normal or area.
  const kxVector far(1e6, 0, 0), sliver(5e5, 1e-7, 0);
  EXPECT_TRUE(Near(O.Normal(far, sliver, &area, 1e-6), O, 0));
  EXPECT_EQ(area, 0);
  EXPECT_TRUE(O.IsLine(far, sliver, 1e-6));
  EXPECT_FALSE(O.IsLine(X, Y, 1e-6));
  EXPECT_TRUE(O.IsPlane(X, X + Y, Y, 1e-6));
  EXPECT_FALSE(O.IsPlane(X, X + Y + 0.1 * Z, Y, 1e-3));
  EXPECT_TRUE(O.IsPlane(X, 2 * X, 3 * X, 1e-6));
  EXPECT_TRUE(Near(n.Normal(square, 2, &area, 0), O, 0));
  EXPECT_TRUE(Near(n.Normal(nullptr, 0, &area, 0), O, 0));
}

TEST(Vector, SplitAlongTwo) {
  // v is s * a + t * b, for example (3, 5, 0) = -2 * (1, 0, 0) + 5 * (1, 1, 0). With a and b
  // parallel, a part of v off their line makes the result false, yet s still gets the part along
  // it.
  struct {
    kxVector v, a, b;
    bool result;
    double s, t;
  } const cases[] = {
      {{3, 5, 0}, {1, 0, 0}, {1, 1, 0}, true, -2, 5},
      {{0, 0, 1}, {1, 0, 0}, {0, 1, 0}, true, 0, 0},  // the part normal to the plane is dropped
      {{4, 0, 0}, {1, 0, 0}, {2, 0, 0}, true, 0, 2},  // parallel: along the longer
      {{4, 1, 0}, {2, 0, 0}, {1, 0, 0}, false, 2, 0},
      {{0, 4, 0}, {0, 0, 0}, {0, 2, 0}, true, 0, 2},
      {{4, 0, 0}, {2, 0, 0}, {0, 0, 0}, true, 2, 0},
      {{0, 0, 0}, {0, 0, 0}, {0, 0, 0}, false, 0, 0},
  };
  for (const auto& c : cases) {
    double s = -1, t = -1;
    EXPECT_EQ(c.v.Divide(c.a, c.b, &s, &t, 1e-6, 1e-9), c.result) << testing::PrintToString(c.v);
    EXPECT_NEAR(s, c.s, 1e-12);
    EXPECT_NEAR(t, c.t, 1e-12);
  }
}

TEST(Vector, SplitAlongThree) {
  double s, t, u;
  EXPECT_TRUE(kxVector(6, 5, 3).Divide(X, X + Y, X + Y + Z, &s, &t, &u, 1e-6, 1e-9));
  EXPECT_TRUE(Near(kxVector(s, t, u), kxVector(1, 2, 3)));
  EXPECT_FALSE(X.Divide(X, Y, X + Y, &s, &t, &u, 1e-6, 1e-9));
  EXPECT_TRUE(Near(kxVector(s, t, u), O, 0));
}
