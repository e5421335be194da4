// Model files: the time for a face, at three sizes. Many shells are boxes or cylinders; one shell is a torus
// of flat or of bicubic faces.
#include <benchmark/benchmark.h>

#include <memory>

#include "../tests/support/scratch_folder.h"
#include "../tests/support/solids.h"
#include "euler/kxGrpOp.h"
#include "host/NIMOKBModel.h"
#include "memory.h"
#include "platform/trace.h"
#include "world.h"

namespace {

using namespace test;

// Times the writing and reading of models with a known number of faces, in a host buffer and in
// solid files. A Scene opens the world, builds the model and counts its faces. The write
// benchmarks repeat one write of that model, while the read benchmarks write once and then time
// reading it back. Each model read passes through Drop, which checks it and deletes it with the
// clock stopped. Figures are divided by the faces counted, so that sizes and kinds can be
// compared.
enum Kind { FlatOne, FlatMany, CurvedOne, CurvedMany };

// A little uneven, so that no face is a copy of another.
kxSurface Patch(const Profile& torus, int i, int j, int columns, int rows) {
  // Neighbours compute the same points along a common edge: u = 1 in column i is the turn of u = 0
  // in column i + 1. The factor depends on the turn alone and has its period, so the ring also
  // closes.
  const auto at = [&](double u, double v) {
    const double turn = 2 * pi * (i + u) / columns;
    return torus.At((j + v) / rows).Rotate({0, 0, 1}, turn) * (1 + 0.1 * std::sin(turn + 0.3));
  };
  Points net;
  // u runs fastest: k = 6 gives u = 2/3 and v = 1/3. Both k % 4 and k / 4 are whole numbers before
  // the division by 3.0.
  for (int k = 0; k < 16; ++k) net.push_back(at(k % 4 / 3.0, k / 4 / 3.0));
  const double knots[] = {0, 0, 0, 0, 1, 1, 1, 1};
  return kxSurface().Nurbs(3, 3, 4, 4, knots, knots, net.data(), 0);
}

kxShell* Ring(int faces, bool isCurved) {
  // The grid is 20 x 50, 50 x 200 or 200 x 500 for the three sizes. Another count must be a
  // multiple of 200, or the indices no longer form a closed grid.
  const int rows = faces == 1000 ? 20 : faces == 10000 ? 50 : 200, columns = faces / rows;
  const Profile torus = Profile::Torus(300, 100);
  Points points;
  std::vector<int> indices;
  for (int k = 0; k < faces; ++k) {
    // Both directions wrap. With 50 columns, k = 49 has right = 0, and in the last row of 1000
    // faces k = 950 has the face above it at 1000 % 1000 = 0.
    const int i = k % columns, j = k / columns, right = j * columns + (i + 1) % columns;
    // A curved face needs its vertex on the patch, which Patch has scaled. The plain torus points
    // give each face four corners in one plane, as a flat face needs.
    points.push_back(isCurved ? At(Patch(torus, i, j, columns, rows), 0, 0)
                              : torus.At(double(j) / rows).Rotate({0, 0, 1}, 2 * pi * i / columns));
    indices.insert(indices.end(), {k, right, (right + columns) % faces, (k + columns) % faces, -1});
  }
  kxShell* const shell = Polyhedron(points, indices);
  // Patch k goes onto made[k], so this relies on the ring listing the faces in the order of their
  // indices.
  const kxArray<kxFace*> made = kxRing::All(shell->TopFc());
  for (int k = 0; isCurved && k < faces; ++k)
    Cover(made[k]->OutLp()->LpHf(), Patch(torus, k % columns, k / columns, columns, rows));
  return shell;
}

// A model in the world, and the host's object for it.
struct Scene {
  Scene(Kind kind, int count) {
    NIMPGXOutput::Redirect(nullptr);
    WarmMemory(std::size_t{8000} * count);
    // Body is given no model, so the model must be the current one before the first shell is
    // built.
    Euler()->ChgMdl(model);
    if (kind == FlatOne || kind == CurvedOne) {
      Body({Ring(count, kind == CurvedOne)});
    } else {
      kxGroup* const top = Euler()->GenGrp();
      // A box counts as 6 faces and a cylinder as 3, and the division rounds down: 1000 gives 166
      // boxes with 996 faces, or 333 cylinders with 999. That is why the faces are counted
      // afterwards.
      for (int k = 0; k < count / (kind == FlatMany ? 6 : 3); ++k)
        Body({kind == FlatMany ? Box({0.25 * k, 0, 0}) : Cylinder(1 + 5e-3 * k, 5)}, top);
    }
    faces = Faces(model);
    object.SetkxModel(model);
  }

  static int Faces(const kxModel* model) {
    int faces = 0;
    for (const kxShell* shell : model->AllShl()) faces += kxRing::Count(shell->TopFc());
    return faces;
  }

  void Report(benchmark::State& state, std::size_t bytes) const {
    state.counters["file"] = double(bytes) / faces;
    state.SetItemsProcessed(state.iterations() * faces);
  }

  // Deletes a model that was read, outside the time.
  void Drop(benchmark::State& state, kxModel* read, std::size_t bytesBefore) const {
    state.PauseTiming();
    // Memory is measured while the model still exists; after DelMdl the difference would no longer
    // show it.
    state.counters["memory"] = double(BytesInUse() - bytesBefore) / faces;
    if (!read || Faces(read) != faces) state.SkipWithError("another model came back");
    if (read) Euler()->DelMdl(read, nullptr);
    // The baseline was also taken just after DelPool, so each read starts from the same state.
    kxWorld::DelPool();
    state.ResumeTiming();
  }

  std::string Bytes() {
    char* block = nullptr;
    int size = 0;
    object.WriteBuffer(block, size);
    // WriteBuffer leaves the block to the caller. The temporary pointer frees it at the end of the
    // statement, after the string has copied it.
    return std::string(std::unique_ptr<char[]>(block).get(), size);
  }

  // The world comes first because the model's initializer needs it; being destroyed in reverse
  // order, the object goes before the world.
  const World world;
  kxModel* const model = Euler()->GenMdl(kxMdlPlain);
  NIMOKBModelImp object;
  int faces = 0;
};

// The model outlives the local object that read it, and the caller must delete it.
kxModel* ReadBuffer(const std::string& bytes) {
  NIMOKBModelImp object;
  object.ReadBuffer(bytes.data(), bytes.size(), nullptr);
  return object.GetkxModel();
}

void WriteModel(benchmark::State& state, Kind kind) {
  Scene scene(kind, state.range(0));
  std::size_t size = 0;
  for (auto _ : state) size = scene.Bytes().size();
  if (size == 0) state.SkipWithError("not written");
  scene.Report(state, size);
}

void ReadModel(benchmark::State& state, Kind kind) {
  Scene scene(kind, state.range(0));
  const std::string bytes = scene.Bytes();
  kxWorld::DelPool();
  // The scene's own model is still in memory here, so it is part of the baseline and cancels out
  // in Drop.
  const std::size_t before = BytesInUse();
  for (auto _ : state) scene.Drop(state, ReadBuffer(bytes), before);
  scene.Report(state, bytes.size());
}

void OpenOften(benchmark::State& state) {
  Scene scene(CurvedMany, 1000);
  const std::string bytes = scene.Bytes();
  const auto open = [&] { Euler()->DelMdl(ReadBuffer(bytes), nullptr); };
  // One opening beforehand keeps what is allocated only once out of the growth.
  open();
  for (auto _ : state) {
    const std::size_t before = BytesInUse();
    for (int i = 0; i < 100; ++i) open();
    // Converted before the subtraction, so that a fall in memory shows as a negative number
    // instead of wrapping.
    state.counters["growth"] = double(BytesInUse()) - double(before);
  }
}

// Bit 0 of the format asks for text, bit 1 for the native byte order.
void WriteSolid(benchmark::State& state, int format) {
  const Scene scene(FlatOne, state.range(0));
  const ScratchFolder folder;
  const std::string path = folder / "model";
  for (auto _ : state) kx_World->MdlOp()->Write(scene.model, path.c_str(), format & 1, format & 2, kxFalse);
  scene.Report(state, std::filesystem::file_size(path));
}

void ReadSolid(benchmark::State& state, int format) {
  const Scene scene(FlatOne, state.range(0));
  const ScratchFolder folder;
  const std::string path = folder / "model";
  // The file is written once with the wanted format; Read is given only the path, not the format.
  kx_World->MdlOp()->Write(scene.model, path.c_str(), format & 1, format & 2, kxFalse);
  kxWorld::DelPool();
  const std::size_t before = BytesInUse();
  for (auto _ : state)
    scene.Drop(state, kx_World->MdlOp()->Read(path.c_str(), nullptr, nullptr, nullptr), before);
  scene.Report(state, std::filesystem::file_size(path));
}

// Gives 1000, 10,000 and 100,000, the counts for which Ring has a grid. The last semicolon is left
// to the place of use.
#define SIZES(function, name, argument)       \
  BENCHMARK_CAPTURE(function, name, argument) \
      ->RangeMultiplier(10)                   \
      ->Range(1000, 100000)                   \
      ->Unit(benchmark::kMillisecond)
#define KIND(kind)               \
  SIZES(WriteModel, kind, kind); \
  SIZES(ReadModel, kind, kind)
#define FORMAT(name, format)       \
  SIZES(WriteSolid, name, format); \
  SIZES(ReadSolid, name, format)

KIND(FlatOne);
KIND(FlatMany);
KIND(CurvedOne);
KIND(CurvedMany);
BENCHMARK(OpenOften)->Iterations(1)->Unit(benchmark::kMillisecond);
// Format 0 has both bits clear: binary, in the other byte order. Format 3 below sets both.
FORMAT(Swapped, 0);
FORMAT(Native, 2);
FORMAT(Text, 3);

}  // namespace
