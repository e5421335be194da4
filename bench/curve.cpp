// Curves: points of a line beside the bare arithmetic, samples of a smooth curve at growing counts, and the
// projection onto a curve of many pieces beside a search through samples of it.
#include <benchmark/benchmark.h>

#include "../tests/support/curves.h"
#include "curve/kxCurve.h"
#include "curve/kxCvLine.h"

namespace {

using test::Cubic;

constexpr int pointCount = 1000;
const kxVector start(1, 2, 3), finish(5, -2, 4);

// One point at a time, as callers ask for them.
template <class Evaluate>
void LinePoints(benchmark::State& state, Evaluate evaluate) {
  kxVector sum;
  for (auto _ : state) {
    sum = kxVector();
    for (int i = 0; i < pointCount; ++i) {
      kxVector p;
      evaluate((i + 0.5) / pointCount, &p);
      benchmark::DoNotOptimize(p);
      sum += p;
    }
  }
  if (!sum.IsSame((start + finish) * (0.5 * pointCount), 1e-6)) state.SkipWithError("wrong result");
  state.SetItemsProcessed(state.iterations() * pointCount);
}

void LineByHand(benchmark::State& state) {
  kxVector ends[] = {start, finish};
  benchmark::DoNotOptimize(ends);
  LinePoints(state, [&](double t, kxVector* p) { *p = ends[0] + t * (ends[1] - ends[0]); });
}
void LineByData(benchmark::State& state) {
  const kxPtr<kxCvData> line(new kxCvLine(start, finish, kxSpModel));
  LinePoints(state, [&](double t, kxVector* p) { line->PosDrv(t, p, nullptr, nullptr); });
}
void LineByHandle(benchmark::State& state) {
  const kxCurve line(new kxCvLine(start, finish, kxSpModel), 1e-6);
  LinePoints(state, [&](double t, kxVector* p) { line.PosDrv(t, p, nullptr, nullptr); });
}

// Without a tolerance every interval is halved until the budget is used up.
void Sample(benchmark::State& state) {
  const Cubic curve({{0, 0, 0}, {0, 4, 0}, {4, 4, 3}, {4, 0, 0}});
  const int count = static_cast<int>(state.range(0));
  kxDoubleAry params;
  kxArray<kxVector> points;
  for (auto _ : state) curve.PassPnt(kxTsFull, count, &params, &points, 0);
  if (std::abs(points.Size() - count) > 2) state.SkipWithError("wrong number of samples");
  state.SetItemsProcessed(state.iterations() * points.Size());
}

// Points next to a helix of as many pieces as the argument says.
template <class Project>
void ProjectPoints(benchmark::State& state, const Cubic& helix, Project project) {
  int i = 0;
  for (auto _ : state) {
    const double t = (i++ * 37 % 1000 + 0.5) / 1000;
    const kxVector p = helix.At(t) + kxVector(0.5, 0.5, 0);
    const double found = project(p);
    if (std::abs(found - t) > 0.01) state.SkipWithError("wrong foot");
  }
}
Cubic Helix(const benchmark::State& state) {
  return Cubic::Helix(static_cast<int>(state.range(0)), 10, 1000, 5);
}

void Project(benchmark::State& state) {
  const Cubic helix = Helix(state);
  ProjectPoints(state, helix, [&](const kxVector& p) {
    double t = -1;
    helix.ProjPnt(p, nullptr, &t, nullptr, kxTrue, 0, kxFalse, 0);
    return t;
  });
}
void ProjectWithGuess(benchmark::State& state) {
  const Cubic helix = Helix(state);
  double t = 0;
  ProjectPoints(state, helix, [&](const kxVector& p) {
    helix.ProjPnt(p, nullptr, &t, nullptr, kxTrue, 0, kxTrue, p.Z() / 1000);
    return t;
  });
}
// The nearest of ten samples a piece.
void SearchSamples(benchmark::State& state) {
  const Cubic helix = Helix(state);
  const int count = static_cast<int>(state.range(0)) * 10;
  std::vector<kxVector> samples;
  for (int i = 0; i <= count; ++i) samples.push_back(helix.At(double(i) / count));
  ProjectPoints(state, helix, [&](const kxVector& p) {
    int nearest = 0;
    double least = (samples[0] - p).Length2();
    for (int i = 1; i <= count; ++i) {
      const double d = (samples[i] - p).Length2();
      if (d < least) least = d, nearest = i;
    }
    return double(nearest) / count;
  });
}

}  // namespace

BENCHMARK(LineByHand);
BENCHMARK(LineByData);
BENCHMARK(LineByHandle);
BENCHMARK(Sample)->RangeMultiplier(10)->Range(10, 10000);
BENCHMARK(Project)->RangeMultiplier(10)->Range(10, 1000);
BENCHMARK(ProjectWithGuess)->RangeMultiplier(10)->Range(10, 1000);
BENCHMARK(SearchSamples)->RangeMultiplier(10)->Range(10, 1000);
