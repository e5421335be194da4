// Free-form surfaces: point and normal through the handle beside the same written plainly, projection,
// sampling, and building them. Sizes are the columns of a square net.
#include <benchmark/benchmark.h>

#include <numbers>

#include "../tests/support/free_surfaces.h"
#include "foundation/kxKnot.h"
#include "world.h"

namespace {

using namespace test;
// Times free-form surfaces and two surfaces of revolution against plain code for the same shapes.
// A function of type Make builds the surface for a given size, and OverGrid runs any evaluator
// over a fixed grid and compares its last sample with the surface's own answer. Composite and
// spline surfaces both follow Waves, so their figures describe the same shape. Every benchmark
// opens a World before it makes a surface, and the surface is gone before the world closes.
constexpr double pi = std::numbers::pi;

// Waves of 100 x 100, whose smallest radius of curvature is about 56.
std::array<kxVector, 4> Waves(double u, double v) {
  const double a = std::sin(6 * u), da = 6 * std::cos(6 * u), b = 5 * std::cos(5 * v),
               db = -25 * std::sin(5 * v);
  // The position, the derivatives by u and by v, and the mixed derivative. At u = v = 0 they are
  // (0, 0, 0), (100, 0, 30), (0, 100, 0) and zero.
  return {{{100 * u, 100 * v, a * b}, {100, 0, da * b}, {0, 100, a * db}, {0, 0, da * db}}};
}
// Pieces share their borders, so n of them need 3n + 1 control points a row: size 31 means 10
// pieces.
NodeData CompositeData(int size) { return {EvenKnots(size / 3), EvenKnots(size / 3), Waves}; }
SplineData SplineOf(int size) {
  // A cubic with size control points has size - 3 spans. The end knots are cut off because
  // SplineData takes only the inner ones; size 4 leaves none.
  const std::vector<double> knots = EvenKnots(size - 3), inner(knots.begin() + 1, knots.end() - 1);
  return {3, 3, inner, inner, [](double u, double v) { return Waves(u, v)[0]; }};
}
kxSurface Composite(int size) { return CompositeData(size).Surface(); }
kxSurface Spline(int size) { return SplineOf(size).Surface(); }
// The size is ignored here and in the next two; it is there only to fit Make.
kxSurface Patch(int) { return Composite(4).Segment(0, 0); }
kxSurface Cylinder(int) { return Exact(Revolved(LineProfile(2, 0, 2, 3), pi)); }
kxSurface Torus(int) { return Exact(Revolved(ArcProfile(5, 1, 0, pi), pi)); }
using Make = kxSurface (*)(int size);

// Evaluation.

// Runs over a grid of parameters row by row, as sampling does, and checks the last sample against the
// surface.
template <class Evaluate>
void OverGrid(benchmark::State& state, const kxSurface& surface, Evaluate evaluate) {
  constexpr int count = 64;
  kxVector pos, normal, wantedPos, wantedNormal;
  for (auto _ : state) {
    for (int k = 0; k < count * count; ++k) {
      // The middle of each cell, so no sample lies on the surface's border. The last has u = v =
      // 63.5 / 64, which the check below repeats.
      double u = (k % count + 0.5) / count, v = (k / count + 0.5) / count;
      // Hides the parameters, so that the compiler can't work out parts of the evaluation
      // beforehand.
      benchmark::DoNotOptimize(u);
      benchmark::DoNotOptimize(v);
      evaluate(u, v, pos, normal);
      benchmark::DoNotOptimize(pos);
      benchmark::DoNotOptimize(normal);
    }
  }
  state.SetItemsProcessed(state.iterations() * count * count);
  surface.PosDrv(1 - 0.5 / count, 1 - 0.5 / count, &wantedPos, nullptr, nullptr, &wantedNormal);
  if (!pos.IsSame(wantedPos, 1e-6) || !normal.IsSame(wantedNormal, 1e-6)) state.SkipWithError("wrong sample");
}

void Evaluate(benchmark::State& state, Make make) {
  const World world;
  const kxSurface surface = make(state.range(0));
  OverGrid(state, surface, [&](double u, double v, kxVector& pos, kxVector& normal) {
    surface.PosDrv(u, v, &pos, nullptr, nullptr, &normal);
  });
}

inline void PlainBicubic(const kxVector* p, int stride, double u, double v, kxVector& pos, kxVector& normal) {
  const auto basis = [](double t) {
    const double s = 1 - t;
    // Four Bernstein values, then their four derivatives. At t = 0.5 these are 0.125, 0.375,
    // 0.375, 0.125 and -0.75, -0.75, 0.75, 0.75.
    return std::array{s * s * s,  3 * s * s * t,       3 * s * t * t,       t * t * t,
                      -3 * s * s, 3 * s * (s - 2 * t), 3 * t * (2 * s - t), 3 * t * t};
  };
  const auto a = basis(u), b = basis(v);
  kxVector sum, du, dv;
  // The stride is the length of a full row of the net, so p can point at a patch inside a larger
  // one.
  for (int r = 0; r < 4; ++r, p += stride) {
    const kxVector row = a[0] * p[0] + a[1] * p[1] + a[2] * p[2] + a[3] * p[3];
    sum += b[r] * row;
    du += b[r] * (a[4] * p[0] + a[5] * p[1] + a[6] * p[2] + a[7] * p[3]);
    dv += b[4 + r] * row;
  }
  pos = sum;
  // Only the direction counts, so the derivatives may stay in the patch's local parameters.
  normal = (du % dv).Unit(0);
}

void PlainPatch(benchmark::State& state) {
  const World world;
  const kxSurface surface = Patch(4);
  const kxArray<kxVector> net = surface.CtlPnt();
  OverGrid(state, surface, [&](double u, double v, kxVector& pos, kxVector& normal) {
    PlainBicubic(net, 4, u, v, pos, normal);
  });
}

void PlainComposite(benchmark::State& state) {
  const World world;
  const int size = state.range(0);
  const kxSurface surface = Composite(size);
  const kxArray<kxVector> net = surface.CtlPnt();
  const std::vector<double> knots = EvenKnots(size / 3);
  const auto locate = [&](double& t) {
    // Searches the inner knots only, so even t = 0 and t = 1 fall into an existing piece. With 10
    // pieces, t = 0.37 gives i = 3, a local parameter of 0.7 and first point 9.
    const int i = std::upper_bound(knots.begin() + 1, knots.end() - 1, t) - knots.begin() - 1;
    t = (t - knots[i]) / (knots[i + 1] - knots[i]);
    return 3 * i;
  };
  OverGrid(state, surface, [&](double u, double v, kxVector& pos, kxVector& normal) {
    // Each call also replaces u or v by its local parameter, which the next line relies on.
    const int first = locate(u) + size * locate(v);
    PlainBicubic(net.Data() + first, size, u, v, pos, normal);
  });
}

// De Boor's algorithm for a cubic, with the derivative from its last step; k points at the start of the span.
inline kxVector DeBoor(const double* k, const kxVector* p, double t, kxVector* derivative) {
  kxVector q[4] = {p[0], p[1], p[2], p[3]};
  for (int r = 1; r <= 3; ++r) {
    // The factor 3 / span is left out. It is positive and the same for all four rows, so it
    // vanishes when the normal is brought to unit length.
    if (r == 3) *derivative = q[3] - q[2];
    // Downwards, so that q[i - 1] still holds the previous round's value.
    for (int i = 3; i >= r; --i) {
      const double a = (t - k[i - 3]) / (k[i + 1 - r] - k[i - 3]);
      q[i] = (1 - a) * q[i - 1] + a * q[i];
    }
  }
  return q[3];
}

void PlainSpline(benchmark::State& state) {
  const World world;
  const int size = state.range(0);
  const SplineData data = SplineOf(size);
  // The knots in u serve for v too, since SplineOf gives both directions the same ones.
  const double* const knots = data.knots[0].data();
  OverGrid(state, data.Surface(), [&](double u, double v, kxVector& pos, kxVector& normal) {
    // Index 3 is the last of the repeated first knots, and index size the first of the last ones.
    // An empty range, as for size 4, gives span 3.
    const auto span = [&](double t) { return std::lower_bound(knots + 4, knots + size, t) - knots - 1; };
    const int i = span(u), j = span(v);
    kxVector rows[4], rowsDu[4], dv, twist;
    // Reduces four rows in u to a point and a derivative each; the two calls after the loop then
    // combine these in v.
    for (int r = 0; r < 4; ++r)
      rows[r] = DeBoor(knots + i, &data.points[i - 3 + size * (j - 3 + r)], u, &rowsDu[r]);
    pos = DeBoor(knots + j, rows, v, &dv);
    normal = (DeBoor(knots + j, rowsDu, v, &twist) % dv).Unit(0);
  });
}

// The closed formulas, in a frame that the compiler doesn't know.
template <bool isTorus>
void PlainRevolution(benchmark::State& state) {
  const World world;
  kxVector frame[] = {{}, {1, 0, 0}, {0, 1, 0}, {0, 0, 1}};
  benchmark::DoNotOptimize(frame);
  OverGrid(state, isTorus ? Torus(0) : Cylinder(0), [&](double u, double v, kxVector& pos, kxVector& normal) {
    const kxVector out = std::cos(pi * u) * frame[1] + std::sin(pi * u) * frame[2];
    // The torus's tube has radius 1, so its unit normal is also the step from the tube's centre
    // line to the surface.
    normal = isTorus ? std::cos(pi * v) * out + std::sin(pi * v) * frame[3] : out;
    pos = frame[0] + (isTorus ? 5 * out + normal : 2 * out + 3 * v * frame[3]);
  });
}

// Projection of points that lie 0.01 above the surface; a start lies half a piece beside the foot.
void Project(benchmark::State& state, Make make, bool useStart) {
  const World world;
  const kxSurface surface = make(state.range(0));
  // The lower limit of 10 keeps the offset at 0.05 or less. Since u is at most 0.9, the start
  // stays on the surface.
  const double beside = 0.5 / std::max(surface.Knot(kxPrmU).Size() - 1, 10);
  struct Sample {
    double u, v;
    kxVector foot, point;
  };
  std::vector<Sample> samples(useStart ? 256 : 16);
  std::mt19937 random(1);
  std::uniform_real_distribution<double> number(0.1, 0.9);
  for (Sample& s : samples) {
    kxVector normal;
    // Each argument stores its random number in the sample and passes it on, so the foot belongs
    // to the stored parameters.
    surface.PosDrv(s.u = number(random), s.v = number(random), &s.foot, nullptr, nullptr, &normal);
    s.point = s.foot + 0.01 * normal;
  }
  surface.ProjPnt(samples[0].point, nullptr, nullptr, nullptr, nullptr);  // builds what the pieces cache
  for (auto _ : state) {
    for (const Sample& s : samples) {
      kxVector foot;
      // The start is wrong in u only; v is already that of the foot.
      surface.ProjPnt(s.point, &foot, nullptr, nullptr, nullptr, kxFalse, 0, useStart, s.u + beside, s.v);
      if (!foot.IsSame(s.foot, 1e-6)) state.SkipWithError("wrong foot");
    }
  }
  state.SetItemsProcessed(state.iterations() * samples.size());
  // Inverted, the rate becomes seconds for one projection and one control point, which shows
  // whether the time grows with the net.
  state.counters["time/point"] =
      benchmark::Counter(samples.size() * surface.CtlPnt().Size(),
                         benchmark::Counter::kIsIterationInvariantRate | benchmark::Counter::kInvert);
}

// A sample of the grid that the tessellation starts from.
void Sample(benchmark::State& state, Make make) {
  const World world;
  const kxSurface surface = make(state.range(0));
  int nu = 0, nv = 0;
  for (auto _ : state) {
    // New arrays in each pass, so their allocation is timed as well.
    kxArray<kxVector> params, points, normals;
    surface.GridPnt(kxTsFull, 16, &nu, &nv, &params, &points, &normals, 0.01);
  }
  state.SetItemsProcessed(state.iterations() * nu * nv);
}

// A control point of a composite surface that is built from its nodes and checked, as reading a file does.
void Build(benchmark::State& state) {
  const World world;
  const NodeData data = CompositeData(state.range(0));
  // One array serves both directions because CompositeData gives them equal knots.
  const kxDoubleAry knots = Numbers(data.uKnots);
  const kxArray<kxVector> nodes = Vectors(data.nodes), du = Vectors(data.du), dv = Vectors(data.dv);
  for (auto _ : state) {
    // The temporary surface lives until the end of the condition, so its data is still there for
    // the check.
    if (kxSurface().Compo(knots, knots, nodes, du, dv, {}, 0).SfData()->IsValid())
      state.SkipWithError("not valid");
  }
  state.SetItemsProcessed(state.iterations() * state.range(0) * state.range(0));
}

// All of the form 3n + 1, as composites need: 1, 10 and 100 pieces a side.
void Sizes(benchmark::internal::Benchmark* benchmark) { benchmark->Arg(4)->Arg(31)->Arg(301); }

BENCHMARK_CAPTURE(Evaluate, patch, Patch)->Arg(4);
BENCHMARK(PlainPatch);
BENCHMARK_CAPTURE(Evaluate, composite, Composite)->Apply(Sizes);
BENCHMARK(PlainComposite)->Apply(Sizes);
BENCHMARK_CAPTURE(Evaluate, spline, Spline)->Apply(Sizes);
BENCHMARK(PlainSpline)->Apply(Sizes);
// Evaluate reads a size in any case, so shapes without one still get an argument.
BENCHMARK_CAPTURE(Evaluate, cylinder, Cylinder)->Arg(0);
BENCHMARK(PlainRevolution<false>)->Name("PlainCylinder");
BENCHMARK_CAPTURE(Evaluate, torus, Torus)->Arg(0);
BENCHMARK(PlainRevolution<true>)->Name("PlainTorus");
BENCHMARK_CAPTURE(Project, compositeFromStart, Composite, true)->Apply(Sizes);
BENCHMARK_CAPTURE(Project, splineFromStart, Spline, true)->Apply(Sizes);
BENCHMARK_CAPTURE(Project, composite, Composite, false)->Apply(Sizes);
BENCHMARK_CAPTURE(Project, spline, Spline, false)->Apply(Sizes);
BENCHMARK_CAPTURE(Project, torus, Torus, true)->Arg(0);
BENCHMARK_CAPTURE(Sample, composite, Composite)->Apply(Sizes);
BENCHMARK_CAPTURE(Sample, torus, Torus)->Arg(0);
BENCHMARK(Build)->Apply(Sizes);

}  // namespace
