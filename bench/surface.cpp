// Evaluating planes, and projecting points onto planes and onto a smooth patch.
#include <benchmark/benchmark.h>

#include <algorithm>
#include <random>
#include <vector>

#include "../tests/support/surfaces.h"
#include "surface/kxSfPlane.h"
#include "surface/kxSurface.h"

namespace {

// Times evaluation and projection on a plane and on a wavy patch. The projection benchmarks start
// from known surface points, move them off along the normal and expect the projection to lead
// back, so the same data serves for timing and for checking. The evaluations show what a single
// PosDrv costs beside them.
kxSurface Plane() {
  // The three directions have unit length and are perpendicular, and the third is the cross
  // product of the first two. The plane is oblique to all coordinate axes, so no component drops
  // out of the arithmetic by being aligned.
  return kxSurface(new kxSfPlane(1, 1, {10, 20, 30}, {0.36, 0.48, -0.8}, {-0.8, 0.6, 0}, {0.48, 0.64, 0.6}, 0,
                                 0, 300, 200));
}

void PlanePosDrv(benchmark::State& state) {
  const kxSurface plane = Plane();
  kxVector pos, du, dv, normal;
  double u = 0;
  for (auto _ : state) {
    plane.PosDrv(u, 0.5, &pos, &du, &dv, &normal);
    benchmark::DoNotOptimize(pos);
    // A changing u keeps the compiler from computing the position once for all iterations.
    u = u < 1 ? u + 0.001 : 0;
  }
}

void PlaneProjPnt(benchmark::State& state) {
  const kxSurface plane = Plane();
  kxVector foot, p;
  plane.PosDrv(0.25, 0.75, &p);
  p += 5 * plane.ZAxis();
  double u = 0, v = 0, dist = 0;
  for (auto _ : state) {
    // Makes the compiler assume that p may have changed, so the projection can't be moved out of
    // the loop.
    benchmark::DoNotOptimize(p);
    plane.ProjPnt(p, &foot, &u, &v, &dist, kxTrue, 0, kxFalse, 0, 0);
    benchmark::DoNotOptimize(foot);
  }
  // Written as a negated "less than" so that a NaN in u, v or dist fails as well.
  if (!(std::abs(u - 0.25) < 1e-12 && std::abs(v - 0.75) < 1e-12 && std::abs(dist - 5) < 1e-12))
    state.SkipWithError("wrong foot");
}

// A patch of 100 x 100 with waves, whose smallest radius of curvature is about 56.
test::Surface Patch() {
  return test::Surface([](test::Jet u, test::Jet v) {
    // Along x the second derivative reaches 5 * 36 / 100² = 0.018 at a crest, where the slope is
    // 0, hence the radius 1 / 0.018, about 56.
    return test::Point{100 * u, 100 * v, 5 * Sin(6 * u) * Cos(5 * v)};
  });
}

// What one evaluation of the patch takes, to compare with.
void PatchPosDrv(benchmark::State& state) {
  const test::Surface patch = Patch();
  kxVector pos, du, dv;
  for (auto _ : state) {
    patch.PosDrv(0.3, 0.4, &pos, &du, &dv);
    benchmark::DoNotOptimize(pos);
  }
}

// Ten thousand random points, up to the given distance from the patch.
void PatchProjPnt(benchmark::State& state) {
  const test::Surface patch = Patch();
  constexpr int count = 10000;
  std::mt19937 random(1);
  std::uniform_real_distribution<double> number(0, 1);
  std::vector<kxVector> feet(count), points(count);
  for (int i = 0; i < count; ++i) {
    kxVector normal;
    const double u = number(random), v = number(random);
    patch.PosDrv(u, v, &feet[i], nullptr, nullptr, &normal);
    // The factor runs from -1 to 1, so points lie on both sides. The largest distance registered,
    // 30, stays below the smallest radius of curvature, so the starting point remains a nearest
    // one among its neighbours.
    points[i] = feet[i] + (2 * number(random) - 1) * state.range(0) * normal;
  }
  int found = 0;
  double error = 0;
  for (auto _ : state) {
    // Reset in each iteration, so that found describes one pass; error keeps the largest of all
    // passes.
    found = 0;
    for (int i = 0; i < count; ++i) {
      kxVector foot;
      double u, v, dist;
      // A projection that fails lowers the found counter but isn't an error.
      if (!patch.ProjPnt(points[i], &foot, &u, &v, &dist, kxTrue, 0, kxFalse, 0, 0)) continue;
      ++found;
      error = std::max(error, (foot - feet[i]).Length());
    }
  }
  state.SetItemsProcessed(state.iterations() * count);
  state.counters["found"] = found / double(count);
  state.counters["largest_error"] = error;
  // An inverted rate: the elapsed time divided by the number of projections, so seconds for one.
  state.counters["time_each"] = benchmark::Counter(state.iterations() * count,
                                                   benchmark::Counter::kIsRate | benchmark::Counter::kInvert);
  if (error > 1e-5) state.SkipWithError("wrong foot");
}

}  // namespace

BENCHMARK(PlanePosDrv);
BENCHMARK(PlaneProjPnt);
BENCHMARK(PatchPosDrv);
BENCHMARK(PatchProjPnt)->Arg(1)->Arg(10)->Arg(30)->Unit(benchmark::kMillisecond);
