// A step as a host takes it, beside a growing number of other elements. And what logging adds to an edit, and
// what undo and redo cost beside the edit itself, in models of growing size.
#include <benchmark/benchmark.h>

#include <ctime>

#include "../tests/support/access.h"
#include "basic/kxBasic.h"
#include "curve/kxPoint.h"
#include "euler/kxGrpOp.h"
#include "history/kxHistory.h"
#include "history/kxHstOp.h"
#include "host/kxGeom1.h"
#include "memory.h"
#include "surface/kxSfSet.h"
#include "torus.h"

// Times undo logging at two levels: a thousand single edge operations on a growing tree, and whole
// steps that move a small shell beside a large one. Scene creates the global kx_World with one
// model and destroys it again, so a benchmark holds one Scene at a time. kxTestAccess::History
// drives the history inside a model directly, while HostStep goes through the world's kxHstOp.
// Measure times the middle one of three callbacks and relies on the last to bring the model back
// to where the iteration began.
struct kxTestAccess::History {
  static void Open(kxModel* model) { model->history_->Open(kxFalse, 0); }
  static void Close(kxModel* model) {
    // Comes before Close, while current_ is still the record of this step. TakeCounters copies
    // maxIDs_ back to the model from whichever record is current after an undo or redo.
    model->history_->current_->TakeMaxIDs();
    model->history_->Close(kxFalse, nullptr);
  }
  static void Undo(kxModel* model) {
    model->history_->Undo();
    TakeCounters(model);
  }
  static void Redo(kxModel* model) {
    model->history_->Redo();
    TakeCounters(model);
  }
  static void TakeCounters(kxModel* model) { model->maxIDs_ = model->history_->current_->maxIDs_; }
};

namespace {

using History = struct kxTestAccess::History;

constexpr int steps = 1000;

class Scene {  // a world with one model: a tree of edges in one face
 public:
  explicit Scene(int edges) {
    WarmMemory(std::size_t{1} << 30);
    kxWorld::NewWld(nullptr);
    kx_World->InitWld(new kxGeom1, new kxTopo1);
    model = kx_World->Basic()->GenMdl(kxMdlPlain);
    kx_World->Basic()->ChgMdl(model);
    half = kx_World->Basic()->Mvfs(model);
    Grow(edges);
  }
  ~Scene() {
    kx_World->TermWld();
    kxWorld::DelWld();
  }

  void Grow(int edges) {
    for (int i = 0; i < edges; ++i) {
      kx_World->Basic()->Mev(half);
      // The next edge starts from the loop's first half as it is after Mev, so the tree grows from
      // wherever the loop now begins.
      half = half->HfLp()->LpHf();
    }
  }
  void Shrink(int edges) {
    for (int i = 0; i < edges; ++i) {
      // Fetched before Kev, because half belongs to the edge being removed and can't be followed
      // afterwards.
      kxHalf* const next = half->NextHf();
      kx_World->Basic()->Kev(half);
      half = next->HfLp()->LpHf();
    }
  }

  kxModel* model;
  kxHalf* half;
};

// Each iteration prepares, measures the processor time of a thousand operations, and takes them back.
template <class Before, class Measured, class After>
void Measure(benchmark::State& state, Before before, Measured measured, After after) {
  for (auto _ : state) {
    before();
    const std::clock_t start = std::clock();
    measured();
    // The library uses this value only for benchmarks registered with UseManualTime; without it,
    // the preparation and the taking back would count too.
    state.SetIterationTime(static_cast<double>(std::clock() - start) / CLOCKS_PER_SEC);
    after();
  }
  state.SetItemsProcessed(state.iterations() * steps);
}

void EditPlain(benchmark::State& state) {
  Scene scene(static_cast<int>(state.range(0)));
  Measure(
      state, [] {}, [&] { scene.Grow(steps); }, [&] { scene.Shrink(steps); });
}

void EditLogged(benchmark::State& state) {
  Scene scene(static_cast<int>(state.range(0)));
  // Logging starts after Scene has built its edges, so the records hold the measured edits and not
  // the whole model.
  kx_World->Basic()->SetHst(scene.model);
  kxHalf* const half = scene.half;
  Measure(
      state, [&] { History::Open(scene.model); }, [&] { scene.Grow(steps); },
      [&] {
        History::Close(scene.model);
        History::Undo(scene.model);
        // Grow left scene.half on an edge that the undo has removed, so the next iteration must
        // start from the half that was there before the step.
        scene.half = half;
      });
  state.counters["record_bytes"] = sizeof(kxOpLMev);
}

template <bool redo>
void Replay(benchmark::State& state) {
  Scene scene(static_cast<int>(state.range(0)));
  kx_World->Basic()->SetHst(scene.model);
  History::Open(scene.model);
  scene.Grow(steps);
  History::Close(scene.model);
  // The highest vertex ID after growing marks the step: that vertex exists while the step is in
  // place and is gone while it is undone.
  const int vertices = scene.model->MaxVxID();
  if (redo) History::Undo(scene.model);
  // The measured direction and its opposite. For redo the step is undone beforehand, so both
  // variants start each iteration in the state from which the measured call can run.
  const auto there = redo ? &History::Redo : &History::Undo, back = redo ? &History::Undo : &History::Redo;
  Measure(
      state, [] {}, [&] { there(scene.model); }, [&] { back(scene.model); });
  // Each iteration ends where it began. When undo is measured the vertex must be there, when redo
  // is measured it must be missing.
  if ((scene.model->FindVx(vertices) == nullptr) != redo) state.SkipWithError("wrong result");
}

void CheckWorld(benchmark::State& state) {
  Scene scene(static_cast<int>(state.range(0)));
  for (auto _ : state) benchmark::DoNotOptimize(kx_World->IsValid());
  state.SetItemsProcessed(state.iterations() * state.range(0));
}

// Opens a step, moves a shell of 18 triangles, closes, undoes and redoes it, with many triangles in another
// shell of the same model or in another model.
template <bool inSameModel>
void HostStep(benchmark::State& state) {
  Scene scene(0);
  kxBasic* const basic = kx_World->Basic();
  // Removes the shell that Mvfs made in Scene, which leaves the model to the generated ones.
  basic->EraseShl(scene.model->TopShl());
  const auto generate = [&](int triangles, kxModel* model) {
    kxArray<kxPoint*> points;
    return basic->GenShl(Torus(triangles), kxSsAll, &points, kxFalse, model)[0]->Shl();
  };
  // Torus rounds down to whole rows: 6000 gives 55 columns by 54 rows, which is 5940 triangles.
  generate(static_cast<int>(state.range(0)), inSameModel ? scene.model : basic->GenMdl(kxMdlPlain));
  kxShell* const shell = generate(18, scene.model);
  basic->SetHst(scene.model);

  kxHstOp* const history = kx_World->HstOp();
  const auto step = [&] {
    history->LcOpen(scene.model, kxFalse, 0);
    basic->MvShl(shell, kxVector(1, 0, 0));
    history->LcClose(scene.model, nullptr);
    history->LcUndo(scene.model);
    history->LcRedo(scene.model);
  };
  const double start = shell->TopPt()->PosPrm().X();
  step();  // the first one checks all that was generated
  for (auto _ : state) step();
  // A step moves the shell by 1, back and forth again, a net 1 along x. With the untimed first
  // step, 10 iterations end at start + 11. The exact comparison holds because the coordinates are
  // whole numbers.
  if (shell->TopPt()->PosPrm().X() != start + 1 + state.iterations()) state.SkipWithError("wrong result");
}
BENCHMARK(HostStep<true>)->Name("StepBesideShell")->Arg(200)->Arg(6000)->Arg(200000);
BENCHMARK(HostStep<false>)->Name("StepBesideModel")->Arg(200)->Arg(6000)->Arg(200000);

void Sizes(benchmark::internal::Benchmark* benchmark) { benchmark->Arg(1000)->Arg(30000)->Arg(1000000); }
BENCHMARK(EditPlain)->Apply(Sizes)->UseManualTime();
BENCHMARK(EditLogged)->Apply(Sizes)->UseManualTime();
BENCHMARK(Replay<false>)->Name("Undo")->Apply(Sizes)->UseManualTime();
BENCHMARK(Replay<true>)->Name("Redo")->Apply(Sizes)->UseManualTime();
BENCHMARK(CheckWorld)->Apply(Sizes);

}  // namespace
