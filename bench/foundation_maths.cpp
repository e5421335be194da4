// Transforming points by a kxMatrix beside a hand-written loop over the same numbers.
#include <benchmark/benchmark.h>

#include <vector>

#include "foundation/kxMatrix.h"

namespace {

// Applies one rotation and one move to many points, once with plain loops over doubles and once
// through kxMatrix, and checks both against the same formula. A point is a row vector on the left:
// turn[i][j] is what coordinate i of the source adds to coordinate j of the result. The rows are
// perpendicular and of unit length, so distances are kept. Both benchmarks fill a matrix, hide its
// values from the compiler and finish in CheckLast.
constexpr double turn[3][3] = {{0.36, 0.48, -0.8}, {-0.8, 0.6, 0}, {0.48, 0.64, 0.6}};
constexpr double move[3] = {1, 2, 3};

std::vector<kxVector> Points(std::size_t count) {
  std::vector<kxVector> points(count);
  // Halves and quarters of whole numbers are exact in a double, so the input carries no rounding.
  for (std::size_t i = 0; i < count; ++i) points[i] = kxVector(i, i * 0.5, i * 0.25);
  return points;
}

void CheckLast(benchmark::State& state, const kxVector& from, const kxVector& to) {
  // Written out with its own numbers, so a matrix filled the wrong way round shows up. The point
  // (4, 2, 1) goes to (1.32, 5.76, 0.4).
  const kxVector expected(from.X() * 0.36 + from.Y() * -0.8 + from.Z() * 0.48 + 1,
                          from.X() * 0.48 + from.Y() * 0.6 + from.Z() * 0.64 + 2,
                          from.X() * -0.8 + from.Y() * 0 + from.Z() * 0.6 + 3);
  if (!to.IsSame(expected, 1e-6)) state.SkipWithError("wrong result");
  state.SetItemsProcessed(state.iterations() * state.range(0));
}

void TransformByHand(benchmark::State& state) {
  const std::vector<kxVector> points = Points(state.range(0));
  std::vector<kxVector> images(points.size());
  double m[4][3];
  for (int j = 0; j < 3; ++j) {
    // Row i belongs to source coordinate i, and row 3 holds the move.
    for (int i = 0; i < 3; ++i) m[i][j] = turn[i][j];
    m[3][j] = move[j];
  }
  // The compiler must now take the numbers as unknown. Otherwise it could drop the product with
  // the 0 and make this loop faster than any general one.
  benchmark::DoNotOptimize(m);
  for (auto _ : state) {
    // Steps of three doubles are right only while a kxVector is exactly three doubles with no
    // padding.
    const double* p = reinterpret_cast<const double*>(points.data());
    double* q = reinterpret_cast<double*>(images.data());
    for (std::size_t i = 0; i < points.size(); ++i, p += 3, q += 3) {
      const double x = p[0], y = p[1], z = p[2];
      q[0] = x * m[0][0] + y * m[1][0] + z * m[2][0] + m[3][0];
      q[1] = x * m[0][1] + y * m[1][1] + z * m[2][1] + m[3][1];
      q[2] = x * m[0][2] + y * m[1][2] + z * m[2][2] + m[3][2];
    }
    benchmark::ClobberMemory();
  }
  CheckLast(state, points.back(), images.back());
}

void TransformByMatrix(benchmark::State& state) {
  const std::vector<kxVector> points = Points(state.range(0));
  std::vector<kxVector> images(points.size());
  kxMatrix m;
  for (int j = 0; j < 3; ++j) {
    for (int i = 0; i < 3; ++i) m.M_(i, j) = turn[i][j];
    // The same layout as in the loop by hand: the move is in row 3, not in column 3.
    m.M_(3, j) = move[j];
  }
  benchmark::DoNotOptimize(m);
  for (auto _ : state) {
    // The product creates a vector and assigns it, which is the cost compared with the direct
    // writes above.
    for (std::size_t i = 0; i < points.size(); ++i) images[i] = points[i] * m;
    benchmark::ClobberMemory();
  }
  CheckLast(state, points.back(), images.back());
}

}  // namespace

BENCHMARK(TransformByHand)->RangeMultiplier(10)->Range(10000, 1000000);
BENCHMARK(TransformByMatrix)->RangeMultiplier(10)->Range(10000, 1000000);
