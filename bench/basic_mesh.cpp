// Shells from triangle meshes: made, copied, erased, and their erasure undone.
#include <benchmark/benchmark.h>

#include <ctime>
#include <vector>

#include "../tests/support/access.h"
#include "basic/kxBasic.h"
#include "curve/kxPoint.h"
#include "element/kxWorld.h"
#include "euler/kxGrpOp.h"
#include "history/kxHistory.h"
#include "host/kxGeom1.h"
#include "memory.h"
#include "surface/kxSfSet.h"
#include "torus.h"

// Times work on whole shells built from a torus of triangles, and bare memory allocation for
// comparison. One benchmark builds the shell in a new model on each pass. Another keeps one shell,
// copies it, erases the copy and undoes both steps, so that each pass starts from the same model.
// Each history step is closed before the next is opened or undone.
struct kxTestAccess::Basic {
  static void Open(kxHistory* history) { history->Open(kxFalse, 0); }
  static void Close(kxHistory* history) { history->Close(kxFalse, nullptr); }
  static void Undo(kxHistory* history) { history->Undo(); }
};

namespace {

using History = kxTestAccess::Basic;

void MeshShell(benchmark::State& state) {
  WarmMemory(2000 * state.range(0));
  kxWorld::NewWld(nullptr);
  kx_World->InitWld(new kxGeom1, new kxTopo1);
  const kxPolygon mesh = Torus(static_cast<int>(state.range(0)));
  // The index list has four entries for each triangle, so 40000 entries make 10000 triangles.
  const int triangles = mesh.IdxSize() / 4;
  std::size_t bytes = 0;
  for (auto _ : state) {
    state.PauseTiming();
    kxModel* const model = kx_World->Basic()->GenMdl(kxMdlPlain);
    kx_World->Basic()->ChgMdl(model);
    kxArray<kxPoint*> points;
    // Read after the model is made, so that only what the shell and its points add is counted.
    const std::size_t before = BytesInUse();
    state.ResumeTiming();

    const kxArray<kxSfSet*> sets =
        kx_World->Basic()->GenShl(mesh, static_cast<kxSsType>(2), &points, kxFalse, model);

    state.PauseTiming();
    bytes = BytesInUse() - before;
    // In a closed shell each triangle has three edges and shares each with one neighbour: 10000
    // triangles need 15000 edges. The model is new, so its highest numbers serve as counts.
    if (sets.Size() != 1 || model->MaxFcID() != triangles || model->MaxEdID() != triangles / 2 * 3)
      state.SkipWithError("wrong shell");
    kx_World->Basic()->DelMdl(model);
    state.ResumeTiming();
  }
  state.SetItemsProcessed(state.iterations() * triangles);
  state.counters["bytes/triangle"] = static_cast<double>(bytes) / triangles;
  kx_World->TermWld();
  kxWorld::DelWld();
}

// Steps of a history on one shell: it is copied, and the copy erased; the times are those of a face.
enum Step { Copy, Erase, UndoErase };
// Runs all three steps on every pass, whichever is measured, because each needs the result of the
// one before.
void WholeShell(benchmark::State& state, Step measured) {
  WarmMemory(10000 * state.range(0));
  kxWorld::NewWld(nullptr);
  kx_World->InitWld(new kxGeom1, new kxTopo1);
  kxBasic* const basic = kx_World->Basic();
  kxModel* const model = basic->GenMdl(kxMdlPlain);
  basic->ChgMdl(model);
  const kxPolygon mesh = Torus(static_cast<int>(state.range(0)));
  kxArray<kxPoint*> points;
  basic->GenShl(mesh, static_cast<kxSsType>(2), &points, kxFalse, model);
  // The history is attached only after the shell is built, so the building is not logged.
  basic->SetHst(model);
  kxHistory* const history = model->LcHst();
  kxShell* const shell = model->TopShl();

  const auto seconds = [](auto step) {
    const std::clock_t start = std::clock();
    step();
    return static_cast<double>(std::clock() - start) / CLOCKS_PER_SEC;
  };
  for (auto _ : state) {
    History::Open(history);
    const double copy = seconds([&] { basic->CpyShl(shell); });
    History::Close(history);
    History::Open(history);
    // The copy is now the top shell, so this erases the copy and not the original. The check below
    // confirms that the original is on top again.
    const double erase = seconds([&] { basic->EraseShl(model->TopShl()); });
    History::Close(history);
    if (model->TopShl() != shell) state.SkipWithError("not erased");
    const double undo = seconds([&] { History::Undo(history); });
    if (kxRing::Count(model->TopShl()->TopFc()) != mesh.IdxSize() / 4) state.SkipWithError("not undone");
    // The first undo brought the erased copy back; this one takes back the copying too. Without it
    // the model would grow by a shell on each pass.
    History::Undo(history);
    // Reports only the chosen step; the checks and the other steps do not enter the time.
    state.SetIterationTime(measured == Copy ? copy : measured == Erase ? erase : undo);
  }
  // Shown inverted, as seconds for one face.
  state.counters["face"] = benchmark::Counter(
      mesh.IdxSize() / 4, benchmark::Counter::kIsIterationInvariantRate | benchmark::Counter::kInvert);
  basic->DelMdl(model);
  kx_World->TermWld();
  kxWorld::DelWld();
}

// The memory alone: as many blocks as the shell has elements, of the size that they take on average.
void Blocks(benchmark::State& state) {
  constexpr int blockSize = 96;
  WarmMemory(2000 * state.range(0));
  // Ten and a half blocks for each triangle, written in whole numbers: 10000 triangles give 105000
  // blocks.
  std::vector<void*> blocks(21 * state.range(0) / 2);
  for (auto _ : state) {
    // Writing one byte touches the new block, so the cost of first access to its memory is part of
    // the time.
    for (void*& block : blocks) *static_cast<char*>(block = ::operator new(blockSize)) = 0;
    state.PauseTiming();
    for (void* block : blocks) ::operator delete(block);
    state.ResumeTiming();
  }
  state.SetItemsProcessed(state.iterations() * state.range(0));
}

constexpr int sizes[] = {10000, 100000, 1000000};
// The argument is a number of triangles, and one pass takes long enough to be shown in
// milliseconds.
void Sizes(benchmark::internal::Benchmark* b) {
  for (int size : sizes) b->Arg(size);
  b->Unit(benchmark::kMillisecond);
}
BENCHMARK(MeshShell)->Apply(Sizes);
BENCHMARK(Blocks)->Apply(Sizes);

// WholeShell sets its own iteration time, which the library uses only with UseManualTime.
void Shells(benchmark::internal::Benchmark* b) {
  for (int size : {1000, 10000, 100000}) b->Arg(size);
  b->UseManualTime()->Unit(benchmark::kMillisecond);
}
BENCHMARK_CAPTURE(WholeShell, Copy, Copy)->Apply(Shells);
BENCHMARK_CAPTURE(WholeShell, Erase, Erase)->Apply(Shells);
BENCHMARK_CAPTURE(WholeShell, UndoErase, UndoErase)->Apply(Shells);

}  // namespace
