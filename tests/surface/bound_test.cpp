/*
 * Pins what a kxBound, a chain of curves with optional vectors at its corners, does when it is
 * filled, edited, reversed, copied and measured. Polygon builds closed input, its last side
 * running back to the first corner, while Chain lays sides end to end along the x axis and leaves
 * them open. Errors are caught by Raised and compared by name.
 */
#include <gtest/gtest.h>

#include <vector>

#include "curve/kxCvLine.h"
#include "support/raised.h"
#include "surface/kxBound.h"

namespace {

kxCurve Line(const kxVector& start, const kxVector& end) {
  return {new kxCvLine(start, end, kxSpModel), 0.0};
}

// A closed chain of straight sides.
kxBound Polygon(const std::vector<kxVector>& corners, kxExtType ext = kxExtNone) {
  const int n = static_cast<int>(corners.size());
  kxBound bound(n, ext);
  for (int i = 0; i < n; ++i) bound[i] = Line(corners[i], corners[(i + 1) % n]);
  return bound;
}
const std::vector<kxVector> square = {{0, 0, 0}, {1, 0, 0}, {1, 1, 0}, {0, 1, 0}};

// Straight sides of the given lengths, one after the other.
kxBound Chain(const std::vector<double>& lengths) {
  kxBound bound;
  double x = 0;
  for (double length : lengths) {
    bound.Insert(Line({x, 0, 0}, {x + length, 0, 0}), -1);
    x += length;
  }
  return bound;
}

TEST(Bound, StartsWithTheNamedVectors) {
  const kxBound bound(3, kxExtType(kxExtCoord | kxExtColor));
  EXPECT_EQ(bound.Size(), 3);
  EXPECT_EQ(bound.Size(kxExtCoord), 3);
  // A mask of both flags still counts corners, 3 and not 6. A kind that was not asked for has size
  // 0, but reading one of its vectors asserts.
  EXPECT_EQ(bound.Size(kxExtType(6)), 3);
  EXPECT_EQ(bound.Size(kxExtNormal), 0);
  EXPECT_EQ(bound.ExtType(), 6);
  EXPECT_EQ(Raised([&] { bound.Size(kxExtType(8)); }), "Assert");
  EXPECT_EQ(Raised([&] { bound.PntNorm(0); }), "Assert");
}

TEST(Bound, InsertsAndRemovesWholeSides) {
  const kxCurve side = Line({5, 0, 0}, {6, 0, 0}), cross = Line({0, 7, 0}, {0, 8, 0});
  struct Case {
    int position, at;
  };
  // A negative position counts from the end of the grown chain: -1 becomes 5 - 1 = 4, and -2
  // becomes 3.
  for (const Case& c : {Case{-1, 4}, Case{-2, 3}, Case{0, 0}, Case{2, 2}, Case{4, 4}}) {
    kxBound bound = Polygon(square, kxExtCoord);
    for (int i = 0; i < 4; ++i) bound.Coord(i) = kxVector(i + 1, 0, 0);
    bound.Insert(side, cross, c.position);
    ASSERT_EQ(bound.Size(), 5);
    EXPECT_EQ(bound[c.at].CvData(), side.CvData()) << c.position;
    EXPECT_EQ(bound.Cross(c.at).CvData(), cross.CvData());
    EXPECT_TRUE(bound.Coord(c.at).IsZero(0));
    bound.Remove(c.at == 4 ? -1 : c.at);
    ASSERT_EQ(bound.Size(kxExtCoord), 4);
    for (int i = 0; i < 4; ++i) {
      EXPECT_EQ(bound.Coord(i).X(), i + 1);
      EXPECT_TRUE(bound[i].StrPnt().IsSame(square[i], 0));
      EXPECT_FALSE(bound.Cross(i).CvData());
    }
  }
  EXPECT_EQ(Raised([&] { Polygon(square).Remove(2, 3); }), "Assert");
}

TEST(Bound, RunsBackwardsWithItsVectorsAtTheirVertices) {
  kxBound bound = Polygon({{0, 0, 0}, {1, 0, 0}, {0, 1, 0}}, kxExtCoord);
  // A vector belongs to the start of its side, so reversing can't simply turn the list round.
  // Corners A, B, C give the sides AB, BC, CA; reversed these are AC, CB, BA, and the vectors must
  // read A, C, B. A cross curve stays with its side instead: that of CA goes from 2 to 0 and is
  // itself turned round.
  for (int i = 0; i < 3; ++i) bound.Coord(i) = bound[i].StrPnt();
  bound.Cross(2) = Line({0, 0, 1}, {0, 0, 2});
  bound.Reverse();
  for (int i = 0; i < 3; ++i) {
    EXPECT_TRUE(bound.Coord(i).IsSame(bound[i].StrPnt(), 0)) << i;
    EXPECT_TRUE(bound[i].EndPnt().IsSame(bound[(i + 1) % 3].StrPnt(), 0)) << i;
  }
  EXPECT_TRUE(bound[0].EndPnt().IsSame(kxVector(0, 1, 0), 0));
  EXPECT_TRUE(bound.Cross(0).StrPnt().IsSame(kxVector(0, 0, 2), 0));
}

TEST(Bound, SharesItsSidesUntilCopied) {
  const kxBound bound = Polygon(square);
  const kxBound shared = bound, copy = bound.Copy();
  bound[0] = kxCurve();
  EXPECT_FALSE(shared[0].CvData());
  EXPECT_TRUE(copy[0].CvData());
}

TEST(Bound, HasTheNormalOfItsArea) {
  double area;
  kxVector chord;
  kxBound bound = Polygon(square);
  EXPECT_TRUE(bound.Normal(&area, &chord).IsSame(kxVector(0, 0, 1), 1e-12));
  EXPECT_DOUBLE_EQ(area, 1);
  EXPECT_TRUE(chord.IsSame(kxVector(0, -1, 0), 1e-12));  // the last of the longest
  EXPECT_TRUE(bound.Center().IsSame(kxVector(0.5, 0.5, 0), 1e-12));
  bound.Reverse();
  EXPECT_TRUE(bound.Normal().IsSame(kxVector(0, 0, -1), 1e-12));

  bound = Polygon({{1, 0, 0}, {2, 0, 0}, {2, 1, 0}, {1, 1, 0}});
  bound.Remove(3);  // a wide gap stays open
  bound.Normal(&area);
  // The closed square has area 1. The 2 agrees with a sum of mean x times rise in y over the sides
  // that are left: 2 * 1 for the side at x = 2, with nothing taken off for the missing one at x =
  // 1.
  EXPECT_DOUBLE_EQ(area, 2);

  const kxBound flat = Polygon({{0, 0, 0}, {1, 0, 0}, {3, 0, 0}, {2, 0, 0}});
  EXPECT_TRUE(flat.Normal(&area).IsZero(0));
  EXPECT_EQ(area, 0);
  EXPECT_EQ(Raised([] { kxBound().Normal(); }), "Assert");
  EXPECT_EQ(Raised([] { kxBound().Center(); }), "Assert");
}

TEST(Bound, JoinsItsSidesAtEqualSpeed) {
  struct Case {
    std::vector<double> lengths, params;
  };
  // A parameter is the length so far over the whole length: 1, 2, 1, 1 add up to 5, which gives 0,
  // 1/5, 3/5, 4/5, 1. An empty chain has no parameters at all, not a single 0.
  const Case cases[] = {{{1, 1, 1, 1}, {0, 0.25, 0.5, 0.75, 1}},
                        {{1, 2, 1, 1}, {0, 0.2, 0.6, 0.8, 1}},
                        {{5}, {0, 1}},
                        {{}, {}}};
  for (const Case& c : cases) {
    const kxDoubleAry params = Chain(c.lengths).PrmSeq(kxFalse);
    ASSERT_EQ(params.Size(), static_cast<int>(c.params.size()));
    for (int i = 0; i < params.Size(); ++i) EXPECT_NEAR(params[i], c.params[i], 1e-14);
  }
  // Adding 0.1 up 5000 times is inexact in binary, yet the last parameter has to be exactly 1.
  EXPECT_EQ(Chain(std::vector<double>(5000, 0.1)).PrmSeq(kxFalse)[5000], 1);

  EXPECT_EQ(Raised([] { Chain({1, 2000}).PrmSeq(kxFalse); }), "InvBound");
  EXPECT_EQ(Chain({1, 2000}).PrmSeq(kxTrue).Size(), 3);
  EXPECT_EQ(Raised([] { Chain({1, 0}).PrmSeq(kxFalse); }), "InvBound");
}

}  // namespace
