/*
 * Runs point sets through AffineSpace and checks the dimension found, from a single place to full
 * space, and the directions that span it. The same points appear under two tolerances, as an
 * offset of 1e-7 counts at 1e-9 but not at 1e-6.
 */
#include "platform/maths.h"

#include <gtest/gtest.h>

#include <vector>

TEST(Maths, AffineSpaceFindsTheSmallestDimension) {
  const struct {
    std::vector<double> points;
    double tol;
    int dimension;
  } cases[] = {
      {{5, 6, 7}, 1e-6, 0},
      {{5, 6, 7, 5, 6, 7 + 1e-7}, 1e-6, 0},
      {{5, 6, 7, 6, 6, 7, 9, 6 + 1e-7, 7}, 1e-6, 1},
      {{5, 6, 7, 6, 6, 7, 9, 6 + 1e-7, 7}, 1e-9, 2},
      {{0, 0, 1, 4, 0, 1, 4, 4, 1, 0, 4, 1}, 1e-6, 2},
      {{0, 0, 0, 4, 0, 0, 4, 4, 0, 0, 4, 0.01}, 1e-6, 3},
      {{0, 0, 0, 4, 0, 0, 4, 4, 0, 0, 4, 0.01}, 0.1, 2},
  };
  for (const auto& c : cases) {
    double origin[3] = {}, first[3] = {}, second[3] = {};
    const int count = static_cast<int>(c.points.size() / 3);
    ASSERT_EQ(platform::AffineSpace(c.points.data(), count, c.tol, origin, first, second), c.dimension);
    const auto dot = [](const double* a, const double* b) { return a[0] * b[0] + a[1] * b[1] + a[2] * b[2]; };
    // The comparison becomes 1 or 0: a direction has unit length if the dimension needs it, and
    // otherwise stays zero.
    EXPECT_NEAR(dot(first, first), c.dimension > 0, 1e-14);
    EXPECT_NEAR(dot(second, second), c.dimension > 1, 1e-14);
    EXPECT_NEAR(dot(first, second), 0, 1e-14);
  }
}
