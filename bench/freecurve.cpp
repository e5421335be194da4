// Free-form curves of 10 to 10,000 spans: points beside the textbook's algorithms, projection and division.
#include <benchmark/benchmark.h>

#include <algorithm>
#include <random>

#include "../tests/support/curves.h"
#include "curve/kxCurve.h"

namespace {

// Measures evaluation, projection and division of curves that all come from one helix, as a
// composite curve or as a B-spline. Points and Feet hold the timed loops and take the method under
// test as a function, so the library and the plain algorithms do the same work on the same
// parameters. The helix climbs in proportion to its parameter, which gives the checks a known
// answer for every curve. Parameters come from Scattered, so that successive calls jump between
// spans.
constexpr int pointCount = 1000;
constexpr double height = 1000, turns = 2;

// A helix as a cubic B-spline over uneven knots; its height grows evenly with the parameter.
struct Helix {
  explicit Helix(int spans) {
    std::mt19937 random(1);
    std::vector<double> inner;
    // A shift of at most 0.4 keeps the knots rising, at least 0.2 / spans apart and strictly
    // between 0 and 1. One span has no inner knots.
    for (int i = 1; i < spans; ++i)
      inner.push_back((i + std::uniform_real_distribution<>(-0.4, 0.4)(random)) / spans);
    knots = test::Clamped(3, inner);
    for (int i = 0; i < spans + 3; ++i) {
      // The mean of three successive knots is the parameter that belongs to a cubic's control
      // point. Heights in proportion to it make the curve's height exactly 1000 t; for one span
      // the means are 0, 1/3, 2/3 and 1.
      const double t = (knots[i + 1] + knots[i + 2] + knots[i + 3]) / 3,
                   angle = 2 * std::numbers::pi * turns * t;
      points.push_back({10 * std::cos(angle), 10 * std::sin(angle), height * t});
    }
  }
  int Size() const { return static_cast<int>(points.size()); }

  std::vector<double> knots;
  std::vector<kxVector> points;
};

int Spans(const benchmark::State& state) { return static_cast<int>(state.range(0)); }

kxCurve Composite(const Helix& helix) {
  // No degree is passed, unlike for the B-spline below; both get the same knots and points.
  return kxCurve(new kxCvCompo(helix.Size(), helix.knots.data(), helix.points.data(), 0, kxSpModel), 0.0);
}
kxCurve BSpline(const Helix& helix) {
  return kxCurve(new kxCvNurbs(3, helix.Size(), helix.knots.data(), helix.points.data(), 0, kxSpModel), 0.0);
}
using Kind = kxCurve(const Helix&);

// All over the curve, and never two near each other.
double Scattered(int i) { return (i * 373 % pointCount + 0.5) / pointCount; }

// Points.

template <class Evaluate>
void Points(benchmark::State& state, Evaluate evaluate) {
  std::vector<double> params;
  // 373 has no factor in common with 1000, so each of the 1000 parameters occurs once: 0.0005,
  // 0.3735, 0.7465, 0.1195 and so on.
  for (int i = 0; i < pointCount; ++i) params.push_back(Scattered(i));
  double sum = 0;
  for (auto _ : state) {
    sum = 0;
    for (const double t : params) {
      kxVector p, d1;
      evaluate(t, &p, &d1);
      benchmark::DoNotOptimize(p);
      benchmark::DoNotOptimize(d1);
      sum += p.Z() + d1.Z();
    }
  }
  // The parameters average 0.5, so the heights average 500, and the height's derivative is 1000
  // everywhere: together 1500.
  if (std::abs(sum / pointCount - 1.5 * height) > 1e-6) state.SkipWithError("wrong result");
  state.SetItemsProcessed(state.iterations() * pointCount);
}

void PointsOf(benchmark::State& state, const kxCurve& curve) {
  Points(state, [&](double t, kxVector* p, kxVector* d1) { curve.PosDrv(t, p, d1, nullptr); });
}
// A composite of one span has a single piece, so this times a Bezier without the search for a
// span.
void PointOfBezier(benchmark::State& state) { PointsOf(state, Composite(Helix(1)).Segment(0)); }
template <Kind kind>
void PointOf(benchmark::State& state) {
  PointsOf(state, kind(Helix(Spans(state))));
}

void DeCasteljau(const kxVector* q, double t, kxVector* p, kxVector* d1) {
  const kxVector a = kxLerp(q[0], q[1], t), b = kxLerp(q[1], q[2], t), c = kxLerp(q[2], q[3], t);
  // The last two points lie on the tangent, and three times their difference is the derivative by
  // the local parameter.
  const kxVector left = kxLerp(a, b, t), right = kxLerp(b, c, t);
  *p = kxLerp(left, right, t);
  *d1 = 3 * (right - left);
}

void PlainBezier(benchmark::State& state) {
  const Helix helix(1);
  // With one span and clamped knots, the B-spline's control points are already those of the
  // Bezier.
  Points(state, [&](double t, kxVector* p, kxVector* d1) { DeCasteljau(helix.points.data(), t, p, d1); });
}

void PlainComposite(benchmark::State& state) {
  const kxCurve curve = Composite(Helix(Spans(state)));
  // The cast holds because Composite makes this type. The knots and points below belong to the
  // curve's data, so the curve must stay alive through the loop.
  const kxCvCompo& data = static_cast<const kxCvCompo&>(*curve.CvData());
  const std::span<const double> knots = data.Knots();
  const kxVector* const points = data.Points().data();
  Points(state, [&](double t, kxVector* p, kxVector* d1) {
    // The last knot not above t. Scattered stays below 1, so there is always a knot after it.
    const auto i = std::ranges::upper_bound(knots, t) - knots.begin() - 1;
    // De Casteljau needs a parameter from 0 to 1 within the span, so its derivative must be
    // divided by the span's width afterwards. Neighbouring pieces share an end point, hence three
    // points a piece.
    const double span = knots[i + 1] - knots[i];
    DeCasteljau(points + 3 * i, (t - knots[i]) / span, p, d1);
    *d1 *= 1 / span;
  });
}

void PlainBSpline(benchmark::State& state) {
  const Helix helix(Spans(state));
  const std::vector<double>& u = helix.knots;
  Points(state, [&](double t, kxVector* p, kxVector* d1) {
    // The four equal knots at the start make s at least 3, so s - 3 is a valid index.
    const auto s = std::ranges::upper_bound(u, t) - u.begin() - 1;
    kxVector d[4];
    std::copy_n(&helix.points[s - 3], 4, d);
    for (int r = 1; r <= 3; ++r) {
      // Before the last round, d[2] and d[3] are the ends of the final interpolation, and their
      // difference gives the derivative. A round later d[3] would be the point itself.
      if (r == 3) *d1 = (d[3] - d[2]) * (3 / (u[s + 1] - u[s]));
      // Runs downwards because d[j] needs d[j - 1] from the round before.
      for (int j = 3; j >= r; --j)
        d[j] = kxLerp(d[j - 1], d[j], (t - u[s - 3 + j]) / (u[s + 1 + j - r] - u[s - 3 + j]));
    }
    *p = d[3];
  });
}

// Projection. It gets the point beside the curve at Scattered(i), and i.

template <class Project>
void Feet(benchmark::State& state, const kxCurve& curve, Project project) {
  std::vector<kxVector> points;
  for (int i = 0; i < pointCount; ++i) {
    kxVector p, d1;
    curve.PosDrv(Scattered(i), &p, &d1, nullptr);
    // The product with the x axis is perpendicular to the tangent, and never zero as the curve
    // always climbs. At 0.5 from a helix of radius 10, the nearest point remains the one started
    // from.
    points.push_back(p + 0.5 * (d1 % kxVector(1, 0, 0)).Unit(0));
  }
  int i = 0;
  for (auto _ : state) {
    // A tenth of an average span, which also leaves room for SearchSamples: its samples are that
    // far apart, so its nearest is off by about half.
    if (std::abs(project(points[i], i) - Scattered(i)) > 0.1 / Spans(state))
      state.SkipWithError("wrong foot");
    i = (i + 1) % pointCount;
  }
}

// The guess is the middle of the span that lies so many before or after that of the foot.
void FeetOn(benchmark::State& state, const kxCurve& curve, kxBool useGuess, int spansOff) {
  kxDoubleAry knots;
  curve.Segment(&knots, nullptr, nullptr);
  std::vector<double> guesses;
  for (int i = 0; i < pointCount; ++i) {
    // Moves towards the middle of the curve, so the index stays valid at both ends: with 10 spans,
    // a foot in span 0 gets its guess from span 1, and one in span 9 from span 8.
    const int span =
        kxCvData::GetTPrmIndex(Scattered(i), knots) + (Scattered(i) < 0.5 ? spansOff : -spansOff);
    guesses.push_back((knots[span] + knots[span + 1]) / 2);
  }
  Feet(state, curve, [&](const kxVector& p, int i) {
    // Outside the curve's range, so a projection that sets no parameter counts as a wrong foot.
    double t = -1;
    curve.ProjPnt(p, nullptr, &t, nullptr, kxTrue, 0, useGuess, guesses[i]);
    return t;
  });
}
template <Kind kind>
void Project(benchmark::State& state) {
  FeetOn(state, kind(Helix(Spans(state))), kxFalse, 0);
}
template <Kind kind>
void ProjectWithGuess(benchmark::State& state) {
  FeetOn(state, kind(Helix(Spans(state))), kxTrue, 0);
}
void ProjectWithPoorGuess(benchmark::State& state) { FeetOn(state, BSpline(Helix(Spans(state))), kxTrue, 1); }

// The nearest of ten samples a span.
void SearchSamples(benchmark::State& state) {
  const kxCurve curve = Composite(Helix(Spans(state)));
  // The loop below includes both ends: 10 spans give 101 samples, and sample i has parameter i /
  // 100.
  const int count = 10 * Spans(state);
  std::vector<kxVector> samples;
  for (int i = 0; i <= count; ++i) samples.push_back(test::PointAt(curve, double(i) / count));
  Feet(state, curve, [&](const kxVector& p, int) {
    int nearest = 0;
    // Squared lengths have the same order as lengths and need no root.
    double least = (samples[0] - p).Length2();
    for (int i = 1; i <= count; ++i) {
      const double d = (samples[i] - p).Length2();
      if (d < least) least = d, nearest = i;
    }
    return double(nearest) / count;
  });
}

template <Kind kind>
void Divide(benchmark::State& state) {
  const kxCurve curve = kind(Helix(Spans(state)));
  for (auto _ : state) {
    kxCurve before, after;
    const kxCurve middle = curve.Divide(0.25, 0.75, nullptr, &before, &after);
    // The middle piece ends at parameter 0.75, where the height is 750.
    if (std::abs(middle.EndPnt().Z() - 0.75 * height) > 1e-6) state.SkipWithError("wrong piece");
  }
  state.SetItemsProcessed(state.iterations() * Spans(state));
}

// The longest B-spline has 10,000 knots.
void Sizes(benchmark::internal::Benchmark* run) { run->Arg(10)->Arg(300)->Arg(9999); }

}  // namespace

// These two always use one span and never read a size, so they get no argument.
BENCHMARK(PlainBezier);
BENCHMARK(PointOfBezier);
BENCHMARK(PlainComposite)->Apply(Sizes);
BENCHMARK(PointOf<Composite>)->Apply(Sizes);
BENCHMARK(PlainBSpline)->Apply(Sizes);
BENCHMARK(PointOf<BSpline>)->Apply(Sizes);
BENCHMARK(ProjectWithGuess<Composite>)->Apply(Sizes);
BENCHMARK(ProjectWithGuess<BSpline>)->Apply(Sizes);
BENCHMARK(ProjectWithPoorGuess)->Apply(Sizes);
BENCHMARK(SearchSamples)->Apply(Sizes);
BENCHMARK(Project<Composite>)->Apply(Sizes);
BENCHMARK(Project<BSpline>)->Apply(Sizes);
BENCHMARK(Divide<Composite>)->Apply(Sizes);
BENCHMARK(Divide<BSpline>)->Apply(Sizes);
