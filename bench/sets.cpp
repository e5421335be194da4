// The set operations. Sewing a grid of squares and joining its wires, logged, for each face: in order,
// shuffled, and shuffled in a plane where x + y + z is the same everywhere. Approximating a helix and a hilly
// surface, for each piece given: the pieces left, and the largest distance in tolerances; the baselines
// evaluate the points at which the distance is checked.
#include <benchmark/benchmark.h>

#include "../tests/support/composites.h"
#include "euler/kxGrpOp.h"
#include "history/kxHstOp.h"
#include "memory.h"
#include "world.h"

namespace {

using namespace test;

// Times sewing, wire joining and approximation, and checks each result against what was given.
// OnSquares builds a new world and model for each round and hands the squares to a callback that
// returns the number of shells. The approximation benchmarks pass the given and resulting shapes
// to Report, which measures the gap in units of this tolerance, while the sampling ones evaluate
// the same shapes for comparison. World must be there before anything that uses kx_World, and so
// is declared first.
constexpr double tolerance = 1e-3;

// A current model with an open step.
struct Model {
  Model() : model(kx_World->MdlOp()->GenMdl(kx_World, kxMdlHistory)) {
    kx_World->MdlOp()->ChgMdl(model);
    kx_World->HstOp()->LcOpen(model, kxFalse, 0);
  }
  // The step opened in the constructor is closed before its model is deleted. As Model is declared
  // after World, this runs while the world still exists.
  ~Model() {
    kx_World->HstOp()->LcClose(model, nullptr);
    kx_World->MdlOp()->DelMdl(model, nullptr);
  }
  kxModel* const model;
};

enum Layout { ordered, shuffled, slanted };

template <class Generate>
void OnSquares(benchmark::State& state, Layout layout, Generate generate) {
  WarmMemory(std::size_t{600} << 20);
  // Gives a grid of 8 to 5: 1000 faces make sqrt(625) = 25 rows of 40, and 4000 make 50 rows of
  // 80. The registered sizes divide evenly, so faces is also the exact number of squares.
  const int faces = static_cast<int>(state.range(0)),
            rows = static_cast<int>(std::lround(std::sqrt(faces * 0.625)));
  // Both slanted directions have components that add up to 0, so moving along them leaves x + y +
  // z unchanged.
  Sheets squares =
      layout == slanted ? Squares(faces / rows, rows, {1, -1, 0}, {1, 1, -2}) : Squares(faces / rows, rows);
  // The fixed seed gives the same shuffle in each run. The slanted layout is shuffled as well.
  std::mt19937 random(1);
  if (layout != ordered) squares.Shuffle(random);
  for (auto _ : state) {
    state.PauseTiming();
    {
      const World world;  // with it go the pools, so that no round finds the heap in pieces
      const Model model;
      const kxArray<kxBound> bounds = squares.Bounds();
      const kxIntAry faceOf = squares.FaceOf();
      state.ResumeTiming();
      const int shells = generate(bounds, faceOf);
      // The clock stays stopped until the block has ended, which keeps the check and the
      // destruction of model and world out of the time.
      state.PauseTiming();
      // One shell with as many vertices as the grid has points means that corners shared by
      // neighbouring squares were merged, with none left double and none lost.
      if (shells != 1 || kxRing::Count(model.model->TopShl()->TopVx()) != std::ssize(squares.points))
        state.SkipWithError("not joined");
    }
    state.ResumeTiming();
  }
  state.SetItemsProcessed(state.iterations() * faces);
}

void SewFaces(benchmark::State& state, Layout layout) {
  OnSquares(state, layout, [](const auto& bounds, const auto& faceOf) { return Sew(bounds, faceOf).Size(); });
}
void JoinWires(benchmark::State& state, Layout layout) {
  OnSquares(state, layout, [](const auto& bounds, const auto&) {
    return kx_World->CsOp()->Generate(bounds, tolerance, kxCsAll, nullptr).Size();
  });
}

template <class Shape>
void Report(benchmark::State& state, const Shape& given, const Shape& result, int samples) {
  const double gap = Gap(given, result, samples) / tolerance;
  // Allows a tenth over the tolerance. A gap of 0.00105 is reported as 1.05 and passes, 0.0012
  // fails.
  if (gap > 1.1) state.SkipWithError("out of tolerance");
  state.counters["gap/tol"] = gap;
  state.counters["left"] = Pieces(result);
  // The rate counts the pieces given, not those left, so it can be compared with that of the
  // sampling baselines.
  state.SetItemsProcessed(state.iterations() * Pieces(given));
}

kxCurve Helix(const benchmark::State& state) {
  return CompositeCurve(static_cast<int>(state.range(0)), [](double t) {
    // The radius grows from 1 to 2 over 20 radians, a little more than three turns, while the
    // height rises with the square of t.
    return kxVector((1 + t) * std::cos(20 * t), (1 + t) * std::sin(20 * t), 5 * t * t);
  });
}

void ApproximateCurve(benchmark::State& state) {
  const World world;
  const kxCurve given = Helix(state);
  kxCurve result;
  for (auto _ : state) result = kx_World->CsOp()->ApxCv(given, tolerance, kxFalse);
  Report(state, given, result, 20011);
}

void SampleCurve(benchmark::State& state) {
  const World world;
  const kxCurve given = Helix(state);
  const kxDoubleAry samples = EvenKnots(4 * Pieces(given));
  for (auto _ : state) {
    for (const double t : samples) benchmark::DoNotOptimize(At(given, t));
  }
  state.SetItemsProcessed(state.iterations() * Pieces(given));
}

kxSurface Hills(const benchmark::State& state) {
  const int spans = static_cast<int>(state.range(0));
  return CompositeSurface(spans, spans, [](double u, double v) {
    return kxVector(10 * u, 8 * v, 0.3 * std::sin(2 * u) * std::cos(1.5 * v + u));
  });
}

void ApproximateSurface(benchmark::State& state) {
  const World world;
  const Model model;
  const kxSurface given = Hills(state);
  const kxArray<kxBound> rim = ArrayOf({BoundOn(given, Rectangle())});
  kxSurface* surface = nullptr;
  for (auto _ : state) {
    state.PauseTiming();
    // ApxSf changes the surface in place, so each round needs a new one. The shell of the round
    // before is deleted here, not at the end, because Report still needs the last result. In the
    // first round there is none.
    if (surface) kx_World->SsOp()->Delete(surface->SfFc()->FcShl()->ShlSs());
    surface = FaceOn(given, rim);
    state.ResumeTiming();
    kx_World->SsOp()->ApxSf(surface, tolerance, kxFalse, kxFalse, kxTrue);
  }
  Report(state, given, *surface, 101);
}

void SampleSurface(benchmark::State& state) {
  const World world;
  const kxSurface given = Hills(state);
  // Used in both directions, so the evaluations grow with the square of the argument, as do the
  // pieces.
  const kxDoubleAry samples = EvenKnots(4 * static_cast<int>(state.range(0)));
  for (auto _ : state) {
    for (const double v : samples) {
      for (const double u : samples) benchmark::DoNotOptimize(At(given, u, v));
    }
  }
  state.SetItemsProcessed(state.iterations() * Pieces(given));
}

// The number of iterations is fixed, since each one builds a whole world off the clock, which the
// library would not count when choosing a number itself.
void Sizes(benchmark::internal::Benchmark* run) { run->Arg(1000)->Arg(4000)->Arg(16000)->Iterations(3); }

BENCHMARK_CAPTURE(SewFaces, ordered, ordered)->Apply(Sizes);
BENCHMARK_CAPTURE(SewFaces, shuffled, shuffled)->Apply(Sizes);
BENCHMARK_CAPTURE(SewFaces, slanted, slanted)->Apply(Sizes);
BENCHMARK_CAPTURE(JoinWires, ordered, ordered)->Apply(Sizes);
BENCHMARK_CAPTURE(JoinWires, slanted, slanted)->Apply(Sizes);
BENCHMARK(ApproximateCurve)->RangeMultiplier(10)->Range(100, 10000);
BENCHMARK(SampleCurve)->RangeMultiplier(10)->Range(100, 10000);
BENCHMARK(ApproximateSurface)->RangeMultiplier(4)->Range(4, 64)->Iterations(10);
BENCHMARK(SampleSurface)->RangeMultiplier(4)->Range(4, 64);

}  // namespace
