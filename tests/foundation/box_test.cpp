/*
 * Checks kxBox by comparing its corners, tolerance and hit tests with values worked out by hand.
 * Cube hands each check a new unit box, because Resize changes the box it is called on, and Spans
 * compares both corners in one step. The last line test sets IntLine against a separate clipping
 * computation on random input, and the final test covers kxNear, which derives a tolerance from a
 * box.
 */
#include "foundation/kxBox.h"
#include "foundation/kxNear.h"

#include <gtest/gtest.h>

#include <numbers>
#include <random>

#include "support/maths.h"

namespace {

constexpr kxVector O, one(1, 1, 1);

kxBox Cube(double tol = 1e-6) { return kxBox(O, one, kxSpModel, tol); }

// The upper corner is compared only once the lower one agrees, so a failure message speaks of the
// first corner that differs.
testing::AssertionResult Spans(const kxBox& box, const kxVector& lo, const kxVector& hi, double tol = 0) {
  const testing::AssertionResult low = Near(box.MinPnt(), lo, tol);
  return low ? Near(box.MaxPnt(), hi, tol) : low;
}

}  // namespace

TEST(Box, Constructor) {
  // The corners come in mixed order: x runs from 1 to 0 and y from 0 to 2, so the box must sort
  // each axis by itself. A tolerance of 0 selects the default of the space, 1e-6 for a model and
  // 1e-9 for a surface.
  const kxBox box(kxVector(1, 0, 0), kxVector(0, 2, 0), kxSpModel, 0);
  EXPECT_TRUE(Spans(box, O, kxVector(1, 2, 0)));
  EXPECT_EQ(box.BoxTol(), 1e-6);
  EXPECT_EQ(kxBox(O, kxVector(1, 2, 0), kxSpSurface, 0).BoxTol(), 1e-9);
  EXPECT_THROW(kxBox(O, kxVector(1, 2, 0), kxSpCurve, 0), NIMOKBInternalError);
  EXPECT_THROW(kxBox(O, one, kxSpSurface, 0), NIMOKBInternalError);
  EXPECT_THROW(kxBox(O, one, kxSpModel, -1), NIMOKBInternalError);
}

TEST(Box, InactiveIsEmptyUntilSomethingIsAdded) {
  kxBox box;
  EXPECT_FALSE(box.IntPnt(O));
  EXPECT_FALSE(box.IntBox(Cube()));
  EXPECT_FALSE(box.IntLine(O, one, kxFalse));
  EXPECT_FALSE(box.IntPlane(O, kxVector(0, 0, 1)));
  EXPECT_FALSE(box.Resize(1).IsActive());
  EXPECT_THROW(Cube().Resize(box), NIMOKBInternalError);
  // Resize works in place, so this check uses a copy and leaves box inactive for the next one.
  // There the first box added brings its tolerance of 0.5 along.
  EXPECT_TRUE(Spans(kxBox(box).Resize(one), one, one));
  EXPECT_TRUE(Spans(box.Resize(Cube(0.5)), O, one));
  EXPECT_EQ(box.BoxTol(), 0.5);
}

TEST(Box, PointsAndBoxesWithinTheTolerance) {
  EXPECT_TRUE(Cube().IntPnt(kxVector(1 + 1e-6, 0.5, 0.5)));
  EXPECT_FALSE(Cube().IntPnt(kxVector(1 + 2e-6, 0.5, 0.5)));
  EXPECT_FALSE(Cube().IntPnt(kxVector(0.5, 0.5, -2e-6)));
  // The gap is 1.5e-6 on each axis. It is bridged when one box has a tolerance of 2e-6, but not
  // when both have 1e-6, so the larger tolerance decides and the two are not added up. The axes
  // count singly, since the diagonal gap of about 2.6e-6 would exceed even 2e-6.
  const kxVector apart(1 + 1.5e-6, 1 + 1.5e-6, 1 + 1.5e-6);
  EXPECT_TRUE(Cube().IntBox(kxBox(apart, 2 * one, kxSpModel, 2e-6)));
  EXPECT_FALSE(Cube().IntBox(kxBox(apart, 2 * one, kxSpModel, 1e-6)));
}

TEST(Box, KeepsToItsSpace) {
  kxBox square(O, kxVector(1, 1, 0), kxSpSurface, 0);
  EXPECT_TRUE(square.IntPnt(kxVector(0.5, 0.5, 0)));
  EXPECT_THROW(square.IntPnt(kxVector(0.5, 0.5, 1)), NIMOKBInternalError);
  EXPECT_THROW(square.IntBox(Cube()), NIMOKBInternalError);
  EXPECT_THROW(square.Resize(one), NIMOKBInternalError);
  EXPECT_THROW(square.IntPlane(O, kxVector(0, 0, 1)), NIMOKBInternalError);
  EXPECT_THROW(square.Trans(kxMatrix().Rotate(kxVector(1, 0, 0), 1)), NIMOKBInternalError);
  // The refused calls above must have left the box as it was. Growing it by 1 then moves x and y
  // only, because z has to stay 0 on a surface.
  EXPECT_TRUE(Spans(square, O, kxVector(1, 1, 0)));
  EXPECT_TRUE(Spans(square.Resize(1), kxVector(-1, -1, 0), kxVector(2, 2, 0)));
  kxBox range(O, kxVector(1, 0, 0), kxSpCurve, 0);
  EXPECT_TRUE(Spans(range.Resize(1), kxVector(-1, 0, 0), kxVector(2, 0, 0)));
  EXPECT_THROW(range.IntLine(O, one, kxTrue), NIMOKBInternalError);
}

TEST(Box, Resize) {
  EXPECT_TRUE(Spans(Cube().Resize(1), -one, 2 * one));
  // Taking 0.75 off both sides would put the lower corner at 0.75 and the upper one at 0.25. The
  // box shrinks to its middle, 0.5, instead of turning inside out.
  EXPECT_TRUE(Spans(Cube().Resize(-0.75), 0.5 * one, 0.5 * one));
  EXPECT_TRUE(Spans(Cube().Resize(kxVector(-1, 0.5, 2)), kxVector(-1, 0, 0), kxVector(1, 1, 2)));
  const kxBox other(kxVector(-1, 0.5, 0.5), kxVector(0, 3, 0.5), kxSpModel, 1e-3);
  EXPECT_TRUE(Spans(Cube().Resize(other), kxVector(-1, 0, 0), kxVector(1, 3, 1)));
  EXPECT_EQ(Cube().Resize(other).BoxTol(), 1e-3);
}

TEST(Box, Trans) {
  const kxVector Z(0, 0, 1);
  // A quarter turn about Z takes (1, 0) to (0, 1) and (0, 1) to (-1, 0), so x now spans -1 to 0.
  // The cosine of pi / 2 is not exactly 0 in doubles, hence the 1e-15.
  EXPECT_TRUE(Spans(Cube().Trans(kxMatrix().Rotate(Z, std::numbers::pi / 2)), kxVector(-1, 0, 0),
                    kxVector(0, 1, 1), 1e-15));
  EXPECT_TRUE(Spans(Cube().Trans(kxMatrix()), O, one));
}

TEST(Box, Planes) {
  const kxVector slanted = one / std::sqrt(3.0);
  EXPECT_TRUE(Cube().IntPlane(0.5 * one, kxVector(0, 0, 1)));
  EXPECT_FALSE(Cube().IntPlane(2 * one, kxVector(0, 0, 1)));
  EXPECT_FALSE(Cube().IntPlane(-one, kxVector(0, 0, 1)));
  // This plane touches the box at the corner (1, 1, 1) alone. Moved out by the factor 1.00001 it
  // is about 1.7e-5 away, more than the tolerance of 1e-6. The normal has to have unit length,
  // which is why the unscaled one is refused below.
  EXPECT_TRUE(Cube().IntPlane(one, slanted));
  EXPECT_FALSE(Cube().IntPlane(1.00001 * one, slanted));
  EXPECT_THROW(Cube().IntPlane(O, one), NIMOKBInternalError);
}

TEST(Box, Lines) {
  const kxVector near(2, 0.5, 0.5), far(3, 0.5, 0.5);
  EXPECT_FALSE(Cube().IntLine(near, far, kxTrue));
  EXPECT_TRUE(Cube().IntLine(near, far, kxFalse));
  EXPECT_TRUE(Cube().IntLine(kxVector(-1, 0.5, 0.5), near, kxTrue));
  EXPECT_TRUE(Cube().IntLine(near, near, kxFalse));  // no direction: nothing can be told

  const kxBox square(O, kxVector(1, 1, 0), kxSpSurface, 0);
  // The line is y = x + 0.5 and meets the square at (0, 0.5). The segment ends at x = -0.5, so it
  // falls short.
  EXPECT_TRUE(square.IntLine(kxVector(-1, -0.5, 0), kxVector(-0.5, 0, 0), kxFalse));
  EXPECT_FALSE(square.IntLine(kxVector(-1, -0.5, 0), kxVector(-0.5, 0, 0), kxTrue));
}

// Random lines and segments, some of them parallel to an axis, against clipping by one face after the other.
TEST(Box, LinesAgreeWithClipping) {
  std::mt19937 random(3);
  std::uniform_real_distribution<double> number(-2, 3);
  const kxBox box = Cube();
  int hits = 0;
  for (int i = 0; i < 20000; ++i) {
    double p[3], q[3];
    for (int k = 0; k < 3; ++k) {
      p[k] = number(random);
      // About one coordinate in four is repeated, which makes the line parallel to that pair of
      // faces and exercises the case without a division.
      q[k] = random() % 4 ? number(random) : p[k];
    }
    for (kxBool isSeg : {kxFalse, kxTrue}) {
      // from and to bound the part of the line still inside, as a parameter that is 0 at p and 1
      // at q. A full line gets limits far beyond the box.
      double from = isSeg ? 0 : -1e9, to = isSeg ? 1 : 1e9;
      for (int k = 0; k < 3; ++k) {
        if (p[k] == q[k]) {
          // A parallel line outside the faces can't come back in. Since from only grows and to
          // only shrinks afterwards, the interval stays empty.
          if (p[k] < 0 || p[k] > 1) to = from - 1;
          continue;
        }
        // These are the parameters at the faces 0 and 1. With p = -1 and q = 1 they are 0.5 and 1,
        // so the second half of the segment lies between the faces.
        const double s = -p[k] / (q[k] - p[k]), t = (1 - p[k]) / (q[k] - p[k]);
        from = std::max(from, std::min(s, t));
        to = std::min(to, std::max(s, t));
      }
      const kxVector p1(p[0], p[1], p[2]), p2(q[0], q[1], q[2]);
      if (std::abs(to - from) < 1e-4 || p1.IsSame(p2, 0)) continue;  // too close to call
      EXPECT_EQ(box.IntLine(p1, p2, isSeg), from < to)
          << testing::PrintToString(p1) << testing::PrintToString(p2);
      hits += from < to;
    }
  }
  // Agreement would prove little if hardly any line met the box.
  EXPECT_GT(hits, 1000);
}

// The first rows follow size * 1e-5, held between 1e-6 and 1e-3: a size of 10 gives 1e-4, while
// 0.02 would give 2e-7 and is raised to 1e-6. In the last row the size would give 1e-5, but the
// coordinate 101 asks for about 4.8e-5 and wins.
TEST(Box, NearFollowsTheSizeOfASmallShape) {
  const struct {
    kxVector from;
    double diagonal, near;
  } rows[] = {
      {O, 1000, 1e-3},                          // Tol1 from a size of 100 on
      {O, 100, 1e-3},                           //
      {O, 10, 1e-4},                            //
      {O, 0.02, 1e-6},                          // at least Eps1
      {kxVector(100, 0, 0), 1, 0x1p-21 * 101},  // what a file rounds off there
  };
  for (const auto& row : rows) {
    const kxBox box(row.from, row.from + kxVector(row.diagonal, 0, 0), kxSpModel, 0);
    EXPECT_NEAR(kxNear(box), row.near, 1e-12) << row.diagonal;
  }
  EXPECT_EQ(kxNear(Cube(), 1e-9), 1e-9);  // a finer tolerance holds
}
