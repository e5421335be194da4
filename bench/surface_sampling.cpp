// Adaptive sampling of a height field at three tolerances: the number of samples, the time for each, and how
// far the flat mesh between them is off the surface, in tolerances. The baseline evaluates a uniform grid of
// as many points.
#include <benchmark/benchmark.h>

#include "../tests/support/surfaces.h"

namespace {

using namespace test;

Surface Field() {
  return HeightField([](Jet u, Jet v) { return 0.1 * Sin(6 * u) * Cos(4 * v) + 0.05 * u * v; });
}
double Tolerance(const benchmark::State& state) { return 1.0 / static_cast<double>(state.range(0)); }

void Finish(benchmark::State& state, const Grid& grid) {
  state.counters["points"] = grid.nu * grid.nv;
  state.counters["time/point"] = benchmark::Counter(
      grid.nu * grid.nv, benchmark::Counter::kIsIterationInvariantRate | benchmark::Counter::kInvert);
}

void Adaptive(benchmark::State& state) {
  const Surface field = Field();
  Grid grid;
  for (auto _ : state) grid = Sample(field, 256, Tolerance(state));
  const double gap = LargestGap(field, grid) / Tolerance(state);
  if (gap > 2.25) state.SkipWithError("off the surface");
  Finish(state, grid);
  state.counters["gap/tol"] = gap;
}

void Uniform(benchmark::State& state) {
  const Surface field = Field();
  Grid grid = Sample(field, 256, Tolerance(state));
  for (auto _ : state) {
    for (int j = 0; j < grid.nv; ++j) {
      for (int i = 0; i < grid.nu; ++i) {
        field.PosDrv(double(i) / grid.nu, double(j) / grid.nv, &grid.points[j * grid.nu + i], nullptr,
                     nullptr, &grid.normals[j * grid.nu + i]);
      }
    }
    benchmark::ClobberMemory();
  }
  Finish(state, grid);
}

BENCHMARK(Adaptive)->RangeMultiplier(10)->Range(100, 10000);
BENCHMARK(Uniform)->RangeMultiplier(10)->Range(100, 10000);

}  // namespace
