// The surfaces of faces from their boundaries, and the classification of points.
#include <benchmark/benchmark.h>

#include "../tests/support/bounds.h"
#include "../tests/support/by_hand.h"
#include "curve/kxCross.h"
#include "memory.h"
#include "surface/kxSfLib.h"
#include "world.h"

namespace {

using ByHand = kxTestAccess::ByHand;

// For each side of a regular polygon.
void FacePlane(benchmark::State& state) {
  const World world;
  kxModel* const model = ByHand::Model();
  kxShell* const shell = ByHand::Lamina(model, test::Regular(state.range(0), 100));
  ByHand::Give<kxSfSet>(shell, kxSsAll);
  for (auto _ : state) {
    if (!shell->TopFc()->IntplSf(kxTrue, kxFalse, kxFalse).SfData()) state.SkipWithError("no plane");
  }
  state.SetItemsProcessed(state.iterations() * state.range(0));
  ByHand::Delete(model);
}

// For each cell of a dome with that many pieces a side.
void FillDome(benchmark::State& state) {
  const World world;
  WarmMemory(std::size_t{1} << 26);
  const int n = state.range(0);
  const kxBound rim = test::Rim(test::Dome, n, n);
  kx_World->SfLib()->IntplSf(test::BoundsOf({rim}), kxIpMesh, kxTrue, kxFalse);  // adds the cross curves
  kxSurface surface;
  for (auto _ : state) surface = kx_World->SfLib()->NGreg3(rim, kxIpMesh, kxFalse)[0];
  kxVector top;
  surface.PosDrv(0.5, 0.5, &top);
  if (!top.IsSame(test::Dome(0.5, 0.5), 1e-9)) state.SkipWithError("no dome");
  state.SetItemsProcessed(state.iterations() * n * n);
}

// For each side of a regular polygon.
void Classify(benchmark::State& state, kxSpType space) {
  const World world;
  const kxBound bound = test::Polygon(test::Regular(state.range(0), 0.5), space);
  const kxPoint point(new kxPtData(kxVector(0.1, 0.2, 0), space), 0.0);
  kxVector normal(0, 0, 1);
  for (auto _ : state) {
    if (kx_World->Cross()->PntInBnd(bound, point, nullptr, &normal, kxFalse, kxFalse) != 2)
      state.SkipWithError("not inside");
  }
  state.SetItemsProcessed(state.iterations() * state.range(0));
}

}  // namespace

BENCHMARK(FacePlane)->Arg(4)->Arg(100)->Arg(10000);
BENCHMARK(FillDome)->Arg(1)->Arg(2)->Arg(10)->Arg(50);
BENCHMARK_CAPTURE(Classify, params, kxSpSurface)->Arg(4)->Arg(100)->Arg(10000);
BENCHMARK_CAPTURE(Classify, space, kxSpModel)->Arg(4)->Arg(100)->Arg(10000);
