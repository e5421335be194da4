// Curves: points of a line beside the bare arithmetic, and samples of a smooth curve at growing counts.
#include <benchmark/benchmark.h>

#include "../tests/support/curves.h"
#include "curve/kxCurve.h"
#include "curve/kxCvLine.h"

namespace {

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

// The curve is so large that every interval is halved until the budget is used up.
void Sample(benchmark::State& state) {
  const kxCvBez3 curve = test::Bezier({{{0, 0, 0}, {0, 4e6, 0}, {4e6, 4e6, 3e6}, {4e6, 0, 0}}});
  const int count = static_cast<int>(state.range(0));
  kxDoubleAry params;
  kxArray<kxVector> points;
  for (auto _ : state) curve.PassPnt(kxTsFull, count, &params, &points, 0);
  if (std::abs(points.Size() - count) > 2) state.SkipWithError("wrong number of samples");
  state.SetItemsProcessed(state.iterations() * points.Size());
}

}  // namespace

BENCHMARK(LineByHand);
BENCHMARK(LineByData);
BENCHMARK(LineByHandle);
BENCHMARK(Sample)->RangeMultiplier(10)->Range(10, 10000);
