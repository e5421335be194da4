// Starting and stopping a world, and what one more model costs, made or copied.
#include <benchmark/benchmark.h>

#include <cstring>
#include <memory>
#include <vector>

#include "basic/kxBasic.h"
#include "curve/kxPoint.h"
#include "euler/kxGrpOp.h"
#include "memory.h"
#include "surface/kxSfSet.h"
#include "torus.h"
#include "world.h"

namespace {

// Measures what worlds and models cost in time and heap: starting a world, adding an empty model,
// and copying, deleting or numbering a filled one. Memory is the difference of BytesInUse around
// one creation, and the value of the last iteration is reported. Solid provides the filled model
// and its world, and copies are deleted in the iteration that made them, so the heap doesn't grow.
// CopyBlocks gives the cost of allocation and copying alone.
void StartAndStop(benchmark::State& state) {
  std::size_t bytes = 0;
  for (auto _ : state) {
    const std::size_t before = BytesInUse();
    const World world;
    bytes = BytesInUse() - before;
    if (kx_World->IsValid() != kxStatOk) state.SkipWithError("no world");
  }
  state.counters["bytes"] = static_cast<double>(bytes);
}

void EmptyModel(benchmark::State& state) {
  WarmMemory(1 << 20);
  const World world;
  std::size_t bytes = 0;
  for (auto _ : state) {
    const std::size_t before = BytesInUse();
    kxModel* const model = kx_World->Basic()->GenMdl(static_cast<kxMdlType>(state.range(0)));
    bytes = BytesInUse() - before;
    // Deletion is inside the timed part, so the time is that of making and deleting together.
    kx_World->Basic()->DelMdl(model);
  }
  state.counters["bytes"] = static_cast<double>(bytes);
}

struct Solid {
  explicit Solid(int triangles) {
    WarmMemory(std::size_t{3000} * triangles);
    kxArray<kxPoint*> points;
    basic->ChgMdl(model);
    basic->GenShl(Torus(triangles), kxSsAll, &points, kxFalse, model);
    // Read from the model because Torus rounds down: asked for 1000 triangles it makes 23 columns
    // by 21 rows, which is 966. CopyModel also uses it as the ID of the last face.
    faces = model->MaxFcID();
  }

  // The order of these members matters: they are initialized from top to bottom, and basic and
  // model need the world to exist. In reverse, the world goes last.
  const World world;
  kxBasic* const basic = kx_World->Basic();
  kxModel* const model = basic->GenMdl(kxMdlPlain);
  int faces;
};

void CopyModel(benchmark::State& state) {
  const Solid solid(static_cast<int>(state.range(0)));
  std::size_t bytes = 0;
  for (auto _ : state) {
    const std::size_t before = BytesInUse();
    kxModel* const copy = solid.basic->CpyMdl(solid.model, nullptr);
    // Stops the clock before the heap is read, since the reading, the check and the deletion are
    // not part of copying.
    state.PauseTiming();
    bytes = BytesInUse() - before;
    // The last face must be found in the copy under the same ID, and its shell must belong to the
    // copy and not to the source.
    if (!copy->FindFc(solid.faces) || copy->FindFc(solid.faces)->FcShl()->PrMdl() != copy)
      state.SkipWithError("wrong copy");
    solid.basic->DelMdl(copy);
    state.ResumeTiming();
  }
  state.SetItemsProcessed(state.iterations() * solid.faces);
  state.counters["bytes/face"] = static_cast<double>(bytes) / solid.faces;
}

void DeleteModel(benchmark::State& state) {
  const Solid solid(static_cast<int>(state.range(0)));
  for (auto _ : state) {
    state.PauseTiming();
    kxModel* const copy = solid.basic->CpyMdl(solid.model, nullptr);
    state.ResumeTiming();
    solid.basic->DelMdl(copy);
  }
  state.SetItemsProcessed(state.iterations() * solid.faces);
}

// What a writer does first.
void NumberModel(benchmark::State& state) {
  const Solid solid(static_cast<int>(state.range(0)));
  for (auto _ : state) {
    state.PauseTiming();
    // Numbering works on a new copy each time, so no iteration meets a model that is already
    // numbered by the one before.
    kxModel* const copy = solid.basic->CpyMdl(solid.model, nullptr);
    state.ResumeTiming();
    solid.basic->NumMdl(copy, 0, 0, 0, 0, 0, 0);
    state.PauseTiming();
    solid.basic->DelMdl(copy);
    state.ResumeTiming();
  }
  state.SetItemsProcessed(state.iterations() * solid.faces);
}

// The memory alone: as many blocks as the model has elements, copied one by one.
void CopyBlocks(benchmark::State& state) {
  constexpr int blockSize = 96;
  WarmMemory(std::size_t{3000} * state.range(0));
  const std::vector<char> source(blockSize, 1);
  // Ten and a half blocks for each face asked for: 1000 make 10500. The product comes before the
  // division, so the half isn't lost.
  std::vector<void*> blocks(21 * state.range(0) / 2);
  for (auto _ : state) {
    for (void*& block : blocks)
      benchmark::DoNotOptimize(block = std::memcpy(::operator new(blockSize), source.data(), blockSize));
    state.PauseTiming();
    // Freed off the clock, so what is timed is the allocation and the copying.
    for (void* block : blocks) ::operator delete(block);
    state.ResumeTiming();
  }
  state.SetItemsProcessed(state.iterations() * state.range(0));
}

BENCHMARK(StartAndStop)->Unit(benchmark::kMillisecond);
BENCHMARK(EmptyModel)->Arg(kxMdlPlain)->Arg(kxMdlHistory)->Unit(benchmark::kMicrosecond);

void Sizes(benchmark::internal::Benchmark* b) {
  for (int size : {1000, 10000, 100000}) b->Arg(size);
  b->Unit(benchmark::kMillisecond);
}
BENCHMARK(CopyModel)->Apply(Sizes);
BENCHMARK(DeleteModel)->Apply(Sizes);
BENCHMARK(NumberModel)->Apply(Sizes);
BENCHMARK(CopyBlocks)->Apply(Sizes);

}  // namespace
