// Trimmed tessellation: the time for a triangle of faces with many holes, long boundaries and curved
// surfaces, and of shells of many flat faces. The baseline evaluates as many points and normals as the mesh
// has.
#include <benchmark/benchmark.h>

#include <memory>

#include "../tests/support/mesh_check.h"
#include "../tests/support/trimmed.h"
#include "euler/kxEuler.h"
#include "euler/kxGrpOp.h"
#include "memory.h"
#include "surface/kxSfSet.h"
#include "world.h"

namespace {

using namespace test;

// Meshes trimmed faces of several shapes and checks the meshes, with evaluation of equally many
// points as a baseline. A shape function turns a size into a Case, which carries the face, the
// settings to mesh it with and what the mesh must satisfy. Trim times the meshing and checks the
// last mesh against the wish, while Evaluate meshes once and then times the evaluations. FlatFaces
// stands apart: it builds its shell through the world's own operators and counts two triangles a
// square.
struct Case {
  TrimmedFace face;
  MeshSettings how = {};
  MeshWish wish = {};
};
using Shape = Case (*)(int size);

// Every other row is shifted by so much of the pitch.
Case Perforated(int holes, double shift) {
  const int columns = static_cast<int>(std::ceil(std::sqrt(holes)));
  // The pitch is 20. Ten holes give 4 columns and a side of 80, or 90 with a shift of 0.5, so that
  // the shifted rows still fit.
  const double side = 20.0 * (columns + shift);
  TrimmedFace face = TrimmedFace{Square(side)}.Add(Through(Rectangle(0, 0, side, side)));
  for (int k = 0; k < holes; ++k) {
    const int row = k / columns;
    // Odd rows move right by the shift. A radius of 6 at a pitch of 20 leaves 8 between
    // neighbouring holes in a row.
    face.Add(Circle(20 * kxVector(k % columns + 0.5 + row % 2 * shift, row + 0.5, 0), 6, -1));
  }
  // The square less the circles: for ten unshifted holes 6400 - 360 pi, about 5269. The slack
  // leaves room for circles being meshed as polygons.
  return {face, {}, {.area = side * side - holes * 36 * pi, .slack = 0.02}};
}
Case Plate(int holes) { return Perforated(holes, 0); }
Case Staggered(int holes) { return Perforated(holes, 0.5); }

// A simple polygon of n corners splits into n - 2 triangles if no point is added, so 100 corners
// must give exactly 98.
Case Disc(int corners) {
  return {TrimmedFace{Square(100)}.Add(Through(Regular({50, 50, 0}, 50, corners))),
          {},
          {.triangles = corners - 2}};
}

// The outline is a square from 25 to 75, hence the area 2500, with its corners spread evenly over
// the four sides. The argument must be a multiple of 4, or the sides would not close up.
Case AlongGridLines(int corners) {
  Points points;
  for (int k = 0; k < corners; ++k) {
    // The place on the lower side, turned by a quarter for each further side. With 40 corners, k =
    // 13 is the fourth point of side 1: -25 + 200 * 3 / 40 = -10.
    const kxVector onSide(-25 + 200.0 * (k % (corners / 4)) / corners, -25, 0);
    points.push_back(kxVector(50, 50, 0) + kxVector(onSide).Rotate({0, 0, 1}, k / (corners / 4) * pi / 2));
  }
  return {TrimmedFace{Gridded(100, 9, 9)}.Add(Through(points)), {}, {.area = 2500}};
}

// The whole surface but for a round hole, at a tolerance of so many micrometres.
Case Holed(const Profile& profile, int micrometres) {
  const kxSurface surface = profile.Turned();
  // The argument is in thousandths of the model's unit: 200 means a tolerance of 0.2, and the mesh
  // may then be up to 0.8 from the profile.
  const double tol = micrometres * 1e-3;
  return {TrimmedFace{surface}.Add(Sector().Bound(profile)).Add(RoundOn(surface, 0.4, 0.5, 0.2, -1)),
          {.count = 128, .tol = tol},
          {.flipped = 2e-4,
           .distance = [=](const kxVector& p) { return profile.Distance(p); },
           .maxDistance = 4 * tol}};
}
Case Cylinder(int micrometres) { return Holed(Profile::Cylinder(20, 50), micrometres); }
Case Sphere(int micrometres) { return Holed(Profile::Sphere(30), micrometres); }
Case Torus(int micrometres) { return Holed(Profile::Torus(40, 12), micrometres); }

Case BSpline(int micrometres) {
  const kxSurface surface = Waves(12);
  return {
      TrimmedFace{surface}.Add(RoundOn(surface, 0.5, 0.5, 0.48, 1)).Add(RoundOn(surface, 0.4, 0.5, 0.15, -1)),
      {.tol = micrometres * 1e-3},
      {.flipped = 2e-4}};
}

Case Raised(int micrometres) {
  const double tol = micrometres * 1e-3;
  return {RaisedSheet(), {.tol = tol}, {.distance = RaisedSheetDistance, .maxDistance = 3 * tol}};
}

void Report(benchmark::State& state, int triangles) {
  // Callers divide the index count by 4, as a triangle takes three indices and a closing -1.
  state.counters["triangles"] = triangles;
  // A count of 1 for each iteration, inverted, gives the time for the whole mesh.
  state.counters["whole"] =
      benchmark::Counter(1, benchmark::Counter::kIsIterationInvariantRate | benchmark::Counter::kInvert);
  state.SetItemsProcessed(state.iterations() * triangles);
}

void Trim(benchmark::State& state, Shape shape) {
  const World world;
  const Case c = shape(state.range(0));
  WarmMemory(std::size_t{32'000} * c.face.bounds.Size());
  kxPolygon mesh;
  for (auto _ : state) mesh = c.face.Mesh(c.how);
  // A mesh marked by TstErr is reported as such without further checks; otherwise an empty text
  // from Fault means that the wish is met.
  const std::string fault = mesh.TstErr() ? "marked as doubtful" : Soup(mesh).Fault(c.wish);
  if (!fault.empty()) state.SkipWithError(fault.c_str());
  Report(state, mesh.IdxSize() / 4);
}

void Evaluate(benchmark::State& state, Shape shape) {
  const World world;
  const Case c = shape(state.range(0));
  const kxPolygon mesh = c.face.Mesh(c.how);
  for (auto _ : state) {
    // Writes over the points and normals of the mesh, so no storage is allocated in the loop. Both
    // parameters stay in 0 to 1, with u cycling through 61 values while v rises slowly.
    for (int i = 0, n = mesh.PntSize(); i < n; ++i)
      c.face.surface.PosDrv(i % 61 / 61.0, double(i) / n, &mesh.GetPnt(i), nullptr, nullptr,
                            &mesh.GetNorm(i));
    benchmark::ClobberMemory();
  }
  Report(state, mesh.IdxSize() / 4);
}

// A shell of squares side by side. Their planes are laid through their boundaries on the way.
void FlatFaces(benchmark::State& state) {
  const World world;
  kx_World->MdlOp()->ChgMdl(kx_World->MdlOp()->GenMdl(kx_World, kxMdlPlain));
  const int faces = state.range(0), columns = 100;
  kxPolygon squares;
  // A row of squares has one point more than squares, and there is one row of points more: 1000
  // faces need 101 * 11 = 1111 points.
  for (int k = 0; k < (columns + 1) * (faces / columns + 1); ++k)
    squares.AddPnt(kxVector(k % (columns + 1), k / (columns + 1), 0));
  for (int k = 0; k < faces; ++k) {
    // Skips the last point of each finished row: square 99 starts at point 99, but square 100
    // starts the second row at 101.
    const int corner = k + k / columns;
    squares.AddIdx(corner)
        .AddIdx(corner + 1)
        .AddIdx(corner + columns + 2)
        .AddIdx(corner + columns + 1)
        .AddIdx(-1);
  }
  kxArray<kxSurface*> surfaces;
  kx_World->Euler()->GenShl(squares, kxSsAll, nullptr, &surfaces, kxFalse);

  int triangles = 0;
  for (auto _ : state) {
    triangles = 0;
    for (const kxSurface* surface : surfaces)
      triangles += surface->Polygon(kxTrue, kxTriTriangle, kxExtNormal, kxTsFull, 32, 0.2, -1).IdxSize() / 4;
  }
  if (triangles != 2 * faces) state.SkipWithError("not two triangles a face");
  Report(state, triangles);
}

// Registers the meshing and its baseline with the same arguments, so that their lines can be
// compared. On curved shapes the arguments fall, since a smaller tolerance means a finer mesh.
#define SHAPE(shape, a, b, c)                                    \
  BENCHMARK_CAPTURE(Trim, shape, shape)->Arg(a)->Arg(b)->Arg(c); \
  BENCHMARK_CAPTURE(Evaluate, shape, shape)->Arg(a)->Arg(b)->Arg(c)->MinTime(0.1)

SHAPE(Plate, 10, 100, 1000);
BENCHMARK_CAPTURE(Trim, SquareRows, Plate)->Arg(1000)->Arg(20000);
BENCHMARK_CAPTURE(Trim, StaggeredRows, Staggered)->Arg(1000)->Arg(20000);
SHAPE(Disc, 100, 1000, 10000);
SHAPE(AlongGridLines, 40, 400, 4000);
SHAPE(Cylinder, 200, 20, 2);
SHAPE(Sphere, 200, 50, 10);
SHAPE(Torus, 200, 50, 10);
SHAPE(BSpline, 200, 50, 10);
SHAPE(Raised, 200, 20, 2);
BENCHMARK(FlatFaces)->RangeMultiplier(10)->Range(1000, 100000);

}  // namespace
