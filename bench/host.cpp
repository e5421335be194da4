// What a host waits for, through its own interface, on a model of that many copies of the example's part.
#include <benchmark/benchmark.h>

#include <memory>

#include "../tests/support/sample.h"
#include "host/NIMKnlTessellator.h"
#include "host/NIMOKBModel.h"
#include "memory.h"
#include "platform/trace.h"

namespace {

// Measures a step, writing, reading and tessellating through the host classes. Document is itself
// the host's model object: its constructor fills a history model with scaled parts inside one
// step, and its face count turns times into rates and checks the tessellation. Setup stays outside
// the timed loops, and each benchmark reports an error if its result is not as expected.
constexpr int facesInPart = 7;

// Each part has a size of its own, so that none is stored as a reference to another.
struct Document : NIMOKBModelImp {
  // Reserves 20000 bytes a face before building: 1000 parts have 7000 faces, so 140 MB. The model
  // must be set before GetkxModel can hand it to ChgMdl and Step.
  explicit Document(const benchmark::State& state) : faces(facesInPart * static_cast<int>(state.range(0))) {
    WarmMemory(std::size_t{20000} * faces);
    NIMPGXOutput::Redirect(nullptr);
    SetkxModel(sample::Euler()->GenMdl(kxMdlHistory));
    sample::Euler()->ChgMdl(GetkxModel());
    sample::Step(GetkxModel(), [&] {
      for (int i = 0; i < state.range(0); ++i) {
        kxShell* const shell = part::Make();
        sample::Euler()->SclShl(shell, kxVector(), 1 + 0.001 * i);
        sample::Body({shell});
      }
    });
  }

  // The caller owns the block, which is released with delete[]. The pointer stays null if
  // WriteBuffer sets no block, and Write takes that as failure.
  std::unique_ptr<char[]> Bytes(int& size) {
    char* block = nullptr;
    WriteBuffer(block, size);
    return std::unique_ptr<char[]>(block);
  }

  const int faces;
};

void Step(benchmark::State& state) {
  const Document document(state);
  kxModel* const model = document.GetkxModel();
  for (auto _ : state) {
    sample::Step(model, [model] { sample::Euler()->MvShl(model->TopShl(), kxVector(0, 0, 1e-3)); });
    // Undoing the move keeps the shell from drifting, so each iteration starts from the same
    // position.
    kx_World->HstOp()->LcUndo(model);
  }
  if (kx_World->IsValid() != kxStatOk) state.SkipWithError("not valid");
}

void Write(benchmark::State& state) {
  Document document(state);
  for (int size = 0; auto _ : state) {
    if (!document.Bytes(size)) state.SkipWithError("not written");
  }
  state.SetItemsProcessed(state.iterations() * document.faces);
}

void Read(benchmark::State& state) {
  Document document(state);
  int size = 0;
  const std::unique_ptr<char[]> bytes = document.Bytes(size);
  for (auto _ : state) {
    NIMOKBModelImp reader;
    if (reader.ReadBuffer(bytes.get(), size, nullptr) != 0) return state.SkipWithError("not read");
    state.PauseTiming();
    // The model that was read is deleted off the clock, so that the time is that of reading and
    // the models don't pile up.
    sample::Euler()->DelMdl(reader.GetkxModel(), nullptr);
    state.ResumeTiming();
  }
  state.SetItemsProcessed(state.iterations() * document.faces);
}

void Tessellate(benchmark::State& state) {
  // Takes the tessellator's output and drops it, counting one call for each face.
  struct Counter : NIMKnlTessStore {
    void StoreFace(int, unsigned char, float*, int, float*, int, int*, int, int*, int, int*, int*, int, int*,
                   kxVector*, int*) override {
      ++faces;
    }
    std::int64_t faces = 0;
  } counter;
  Document document(state);
  NIMKnlTessStore* store = &counter;
  for (auto _ : state) NIMKnlTessellator(&document).Run(store);
  // The counter runs on over all iterations: with 10 parts, 3 iterations must store 210 faces.
  if (counter.faces != state.iterations() * document.faces) state.SkipWithError("a face is missing");
  state.SetItemsProcessed(counter.faces);
}

void Sizes(benchmark::internal::Benchmark* benchmark) { benchmark->Arg(10)->Arg(100)->Arg(1000); }
BENCHMARK(Step)->Name("HostStep")->Apply(Sizes);
BENCHMARK(Read)->Name("HostRead")->Apply(Sizes);
BENCHMARK(Write)->Name("HostWrite")->Apply(Sizes);
BENCHMARK(Tessellate)->Name("HostTessellate")->Apply(Sizes);

}  // namespace
