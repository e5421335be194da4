/*
 * Tests kxMatrix with row vectors: a point multiplied by a matrix gives its image, and each
 * further operation in a chain acts after those before it. Simple cases are compared with exact
 * results, while inversion and decomposition are also run on random matrices from fixed seeds. The
 * operations change the matrix they are called on, so the tests work on copies or temporaries
 * where the original is still needed. Divide is checked by rebuilding the matrix from its parts.
 */
#include "foundation/kxMatrix.h"

#include <gtest/gtest.h>

#include <numbers>
#include <random>

#include "support/maths.h"

using std::numbers::pi;

namespace {

constexpr kxVector X(1, 0, 0), Y(0, 1, 0), Z(0, 0, 1), O;

// The axes become the rows, so X, Y and Z go to x, y and z, each shifted by the origin. Both
// tolerances are given, which some tests below depend on.
kxMatrix Rows(const kxVector& x, const kxVector& y, const kxVector& z, const kxVector& origin = O) {
  return kxMatrix(origin, x, y, z, 1e-6, 1e-9, kxPrjNone);
}

}  // namespace

TEST(Matrix, FrameConstructor) {
  const kxMatrix rigid(kxVector(1, 2, 3), X, Y, Z, -1, -1, kxPrjType(7));
  EXPECT_TRUE(rigid.F());
  EXPECT_EQ(rigid.Prj(), 7);
  EXPECT_EQ(rigid.M(3, 1), 2);
  EXPECT_THROW(rigid.M(4, 0), NIMOKBInternalError);
  EXPECT_THROW(rigid.M(0, -1), NIMOKBInternalError);

  EXPECT_FALSE(Rows(X, Z, Y).F());  // left-handed
  // With both tolerances at -1 a left-handed frame is an error, although the same axes pass when
  // tolerances are given. Giving just one of the two is refused as well.
  EXPECT_THROW(kxMatrix(O, X, Z, Y, -1, -1, kxPrjNone), NIMOKBInternalError);
  EXPECT_THROW(kxMatrix(O, X, Y, Z, 1e-6, -1, kxPrjNone), NIMOKBInternalError);
  // X + Y lies in the plane of the other two axes, so they span no space.
  EXPECT_THROW(Rows(X, Y, X + Y), NIMOKBInputError);

  // Nearly rigid axes are made exact.
  const kxMatrix squared(O, kxVector(1, 1e-5, 1e-5), Y, Z * (1 + 1e-7), 1e-6, 1e-4, kxPrjNone);
  EXPECT_TRUE(squared.F());
  EXPECT_TRUE(Near(kxMatrix(squared) *= kxMatrix(squared).Transpose(), kxMatrix(), 1e-15));
}

TEST(Matrix, TransformsPointsAndDirections) {
  const kxMatrix m = Rows(Y, -X, Z, kxVector(1, 2, 3));
  // X goes to the first row, (0, 1, 0), plus the origin (1, 2, 3), which makes (1, 3, 3). The %
  // operator and Trans with kxFalse treat the vector as a direction and leave the origin out.
  EXPECT_TRUE(Near(X * m, kxVector(1, 3, 3), 0));
  EXPECT_TRUE(Near(X % m, Y, 0));
  EXPECT_TRUE(Near(kxVector(X).Trans(m, kxFalse), Y, 0));
  EXPECT_TRUE(Near(kxVector(X).Trans(m, kxTrue), X * m, 0));
  kxMatrix odd = m;
  odd.M_(0, 3) = 5;  // is never read
  EXPECT_TRUE(Near(X * odd, X * m, 0));
}

TEST(Matrix, Products) {
  kxMatrix m;
  m.Prj_() = kxPrjType(3);
  // X is turned to Y and then moved to X + Y. In the other order it would go to 2 * X first and
  // end at 2 * Y.
  m.Rotate(Z, pi / 2).Move(X);  // the turn comes first
  EXPECT_TRUE(Near(X * m, X + Y));
  EXPECT_TRUE(m.F());
  // The product takes its Prj from the left factor.
  const kxMatrix scaled = m * kxMatrix().Scale(2);
  EXPECT_FALSE(scaled.F());
  EXPECT_EQ(scaled.Prj(), 3);
  EXPECT_TRUE(Near(X * scaled, 2 * (X + Y)));
  // An axis must have unit length; 1.001 is too far off.
  EXPECT_THROW(m.Rotate(1.001 * Z, 1), NIMOKBInternalError);

  // The entry set here makes the matrix projective, and a product refuses such a matrix on either
  // side.
  kxMatrix projective;
  projective.M_(0, 3) = 1;
  EXPECT_THROW(m * projective, NIMOKBInternalError);
  EXPECT_THROW(projective *= m, NIMOKBInternalError);
}

TEST(Matrix, Scale) {
  EXPECT_FALSE(kxMatrix().Scale(-1).F());
  // A factor this close to 1 is treated as 1, so the matrix stays exactly the unit matrix.
  EXPECT_TRUE(kxMatrix().Scale(1 + 1e-7).IsUnit(0));
  EXPECT_TRUE(Near(kxVector(1, 1, 1) * kxMatrix().Scale(2, 3, 4), kxVector(2, 3, 4), 0));
  EXPECT_THROW(kxMatrix().Scale(0), NIMOKBInputError);
}

TEST(Matrix, Invert) {
  kxMatrix rigid = Rows(Y, -X, Z, kxVector(1, 2, 3));
  rigid.Invert(-1);
  EXPECT_TRUE(rigid.F());
  // The rows become columns, and the origin is turned back and negated: (1, 2, 3) gives (-2, 1,
  // -3). No division is involved, so the comparison is exact.
  EXPECT_TRUE(Near(rigid, Rows(-Y, X, Z, kxVector(-2, 1, -3)), 0));

  std::mt19937 random(1);
  std::uniform_real_distribution<double> number(-2, 2);
  for (int i = 0; i < 100; ++i) {
    kxMatrix general;
    for (int j = 0; j < 4; ++j) {
      for (int k = 0; k < 3; ++k) general.M_(j, k) = number(random);
    }
    general.F_() = kxFalse;
    kxMatrix inverse = general;
    EXPECT_TRUE(Near(general * inverse.Invert(1e-9), kxMatrix(), 1e-9));
  }
}

TEST(Matrix, FailedInversionChangesNothing) {
  kxMatrix singular;
  singular.M_(1, 1) = 0;
  singular.F_() = kxFalse;
  // Both kinds of matrix must be refused before anything is written, otherwise the caller would be
  // left with a half inverted matrix.
  for (double corner : {0, 2}) {  // affine and not
    singular.M_(0, 3) = corner;
    kxMatrix copy = singular;
    EXPECT_THROW(copy.Invert(-1), NIMOKBInputError);
    EXPECT_TRUE(Near(copy, singular, 0));
  }
}

TEST(Matrix, DivideIntoAngles) {
  kxMatrix m;
  // This is the order Divide assumes: scale, then the turns about Z, Y and X, then the move. The
  // angles come back by axis, so the x component is the turn about X.
  m.Scale(2, 3, 4).Rotate(Z, 0.5).Rotate(Y, 0.25).Rotate(X, 0.125).Move(kxVector(1, 2, 3));
  kxVector scale, angles, move;
  EXPECT_TRUE(m.Divide(&scale, &angles, &move, nullptr, -1, 1e-9));
  EXPECT_TRUE(Near(scale, kxVector(2, 3, 4)));
  EXPECT_TRUE(Near(angles, kxVector(0.125, 0.25, 0.5)));
  EXPECT_TRUE(Near(move, kxVector(1, 2, 3)));

  // Swapping X and Y is a reflection, which Divide puts into the x factor. X becomes -X, and the
  // turn by -pi / 2 takes that to Y.
  EXPECT_TRUE(Rows(Y, X, Z).Divide(&scale, &angles, &move, nullptr, -1, 1e-9));
  EXPECT_TRUE(Near(scale, kxVector(-1, 1, 1)));
  EXPECT_TRUE(Near(angles, kxVector(0, 0, -pi / 2)));

  // Without a length the x axis has no direction, so Divide fails and sets the scale to ones in
  // place of the -1 left from before. Skewed axes fail too, since scaling and turning can't
  // produce them.
  kxMatrix flat;
  flat.M_(0, 0) = 0;
  EXPECT_FALSE(flat.Divide(&scale, &angles, &move, nullptr, -1, 1e-9));
  EXPECT_TRUE(Near(scale, kxVector(1, 1, 1), 0));
  EXPECT_FALSE(Rows(X, X + Y, Z).Divide(&scale, &angles, &move, nullptr, -1, 1e-9));
  EXPECT_THROW(m.Divide(&scale, nullptr, &move, nullptr, -1, 1e-9), NIMOKBInternalError);
}

TEST(Matrix, DivideIntoAxisAndAngle) {
  struct {
    kxMatrix m;
    kxVector axis;
    double angle;
  } const cases[] = {
      {kxMatrix(), Z, 0},
      {Rows(-X, -Y, Z), Z, pi},
      {kxMatrix().Rotate(kxVector(0.6, 0, 0.8), 1), {0.6, 0, 0.8}, 1},
      {kxMatrix().Rotate(Y, -1), -Y, 1},
  };
  for (const auto& c : cases) {
    kxVector scale, axis, move;
    double angle;
    EXPECT_TRUE(c.m.Divide(&scale, &axis, &angle, &move, nullptr, -1, 1e-9));
    EXPECT_TRUE(Near(axis, c.axis));
    EXPECT_NEAR(angle, c.angle, 1e-12);
  }
}

// What Divide takes apart, the operations put together again: with and without a centre, with reflections,
// and for turns by quarters, where the angles are not unique.
TEST(Matrix, DivideRecomposes) {
  std::mt19937 random(2);
  std::uniform_real_distribution<double> number(-3, 3);
  std::uniform_int_distribution<int> quarters(-2, 2);
  const auto vector = [&] { return kxVector(number(random), number(random), number(random)); };
  for (int i = 0; i < 1000; ++i) {
    // Even rounds use quarter turns. When the turn about Y is a quarter, those about Z and X act
    // on the same axis and only their combination is determined, so the matrices are compared and
    // not the angles.
    const auto angle = [&] { return i % 2 ? number(random) : quarters(random) * pi / 2; };
    kxMatrix m;
    // Every third round makes all three factors negative, which is a reflection. The added 0.5
    // keeps them away from 0, where Divide fails.
    const auto factor = [&] { return (i % 3 ? 1 : -1) * (0.5 + std::abs(number(random))); };
    m.Scale(factor(), factor(), factor());
    m.Rotate(Z, angle()).Rotate(Y, angle()).Rotate(X, angle()).Move(vector());
    kxVector c = i % 5 ? vector() : O;
    kxVector* const centre = i % 5 ? &c : nullptr;

    kxVector s, a, move;
    ASSERT_TRUE(m.Divide(&s, &a, &move, centre, -1, 1e-9));
    kxMatrix again;
    // The scale and turns act about the centre, so it is moved to the origin first and back
    // afterwards. Without a centre c is the origin and both moves do nothing.
    again.Move(-c)
        .Scale(s.X(), s.Y(), s.Z())
        .Rotate(Z, a.Z())
        .Rotate(Y, a.Y())
        .Rotate(X, a.X())
        .Move(c)
        .Move(move);
    EXPECT_TRUE(Near(again, m, 1e-8)) << i;

    double turn;
    ASSERT_TRUE(m.Divide(&s, &a, &turn, &move, centre, -1, 1e-9));
    // In this form a is the axis and turn the angle about it.
    again.Unit().Move(-c).Scale(s.X(), s.Y(), s.Z()).Rotate(a, turn).Move(c).Move(move);
    EXPECT_TRUE(Near(again, m, 1e-8)) << i;
  }
}
