// Trimmed faces, also along seams and round poles, held against integrals over the square of parameters. A
// mesh is right, marked, or refused: one that is wrong in silence is a finding.
#include <functional>
#include <optional>

#include "shapes.h"
#include "support/mesh_check.h"

namespace {

using namespace judge;
using test::pi;

// The shapes: loops in a plane that a chart lays onto the square of parameters, each seen whole from its
// middle.

struct Uv {
  double u, v;
};
using Chart = std::function<Uv(Uv)>;
struct Loop {
  Uv middle;
  std::vector<std::function<Uv(double)>> sides;  // from 0 to 1 each, counter-clockwise
};

Uv AsItIs(Uv p) { return p; }
Uv OverTheSeam(Uv p) { return {p.u - std::floor(p.u), p.v}; }
Chart AboutPole(bool isTop,
                double start) {  // the angle about the pole is u, the distance from it leads along v
  return [=](Uv p) -> Uv {
    const double turn = std::atan2(isTop ? p.v : -p.v, p.u) / (2 * pi) + start, away = std::hypot(p.u, p.v);
    return {turn - std::floor(turn), isTop ? 1 - away : away};
  };
}

Loop Rectangle(double u0, double u1, double v0, double v1) {
  const Uv corners[] = {{u0, v0}, {u1, v0}, {u1, v1}, {u0, v1}};
  Loop loop{{(u0 + u1) / 2, (v0 + v1) / 2}, {}};
  for (int i = 0; i < 4; ++i) {
    loop.sides.push_back([a = corners[i], b = corners[(i + 1) % 4]](double t) -> Uv {
      return {std::lerp(a.u, b.u, t), std::lerp(a.v, b.v, t)};
    });
  }
  return loop;
}

// An oval whose rim may be wavy.
Loop Round(Random& random, Uv middle, double width, double height) {
  const int sides = 1 + random.Below(3), waves = 2 + random.Below(5);
  const double start = random.In(0, 2 * pi), depth = random.OneIn(2) ? 0 : random.In(0, 0.3);
  Loop loop{middle, {}};
  for (int i = 0; i < sides; ++i) {
    loop.sides.push_back([=](double t) -> Uv {
      const double turn = i + 1 == sides && t == 1 ? 0 : (i + t) / sides, angle = start + 2 * pi * turn;
      const double reach = 1 - depth * (1 + std::cos(waves * 2 * pi * turn)) / 2;
      return {middle.u + width * reach * std::cos(angle), middle.v + height * reach * std::sin(angle)};
    });
  }
  return loop;
}

struct Region {
  std::vector<Loop> loops;  // the outline, then holes
  Chart chart = AsItIs;
};

// One that touches the borders of the square, nearly does, or keeps off; or that lies across a seam or by a
// pole.
Region RandomRegion(Random& random, const kxSurface& surface) {
  const bool isClosed = At(surface, 0, 0.4).IsSame(At(surface, 1, 0.4), 1e-6), isTop = random.OneIn(2);
  const bool hasPole = At(surface, 0, isTop).IsSame(At(surface, 0.4, isTop), 1e-6);
  const auto gap = [&] {
    return random.OneIn(3) ? 0 : random.OneIn(2) ? random.Log(1e-6, 1e-2) : random.In(0.05, 0.4);
  };
  const double width = random.In(0.03, 0.3), height = random.In(0.03, 0.3);
  if (isClosed && hasPole && random.OneIn(3)) {
    const Loop loop = Round(random, {random.OneIn(2) ? width + gap() : random.In(0, 0.4), 0}, width, width);
    return {{loop}, AboutPole(isTop, random.In(0, 1))};
  }
  if (isClosed && random.OneIn(8))
    return {{Round(random, {random.In(-width, width), 0.5}, width, height)}, OverTheSeam};

  const double u0 = gap(), u1 = 1 - gap(), v0 = gap(), v1 = 1 - gap();
  const Uv middle = {(u0 + u1) / 2, (v0 + v1) / 2};
  Region region{
      {random.OneIn(2) ? Rectangle(u0, u1, v0, v1) : Round(random, middle, (u1 - u0) / 2, (v1 - v0) / 2)}};
  if (random.OneIn(2)) region.loops.push_back(Round(random, middle, width * (u1 - u0), height * (v1 - v0)));
  return region;
}

// The judge.

kxVector Place(const kxSurface& surface, const Chart& chart, Uv p) {
  const Uv on = chart(p);
  return At(surface, std::clamp(on.u, 0.0, 1.0), std::clamp(on.v, 0.0, 1.0));
}

double AreaWithin(const kxSurface& surface, const Chart& chart,
                  const Loop& loop) {  // small pieces about the middle
  constexpr int pieces = 96, steps = 32;
  const auto towards = [&](Uv rim, int k) {
    const double t = double(k) / steps;
    return Place(surface, chart, {std::lerp(loop.middle.u, rim.u, t), std::lerp(loop.middle.v, rim.v, t)});
  };
  double area = 0;
  for (const auto& side : loop.sides) {
    for (int i = 0; i < pieces; ++i) {
      const Uv a = side(double(i) / pieces), b = side((i + 1.0) / pieces);
      for (int k = 0; k < steps; ++k)
        area += ((towards(a, k + 1) - towards(b, k)) % (towards(b, k + 1) - towards(a, k))).Length() / 2;
    }
  }
  return area;
}

// Of the middles of the largest triangles from the surface.
double Farthest(const kxSurface& surface, const test::Soup& soup) {
  std::vector<std::pair<double, kxVector>> middles;
  for (const auto& [a, b, c] : soup.triangles) {
    const kxVector &p = soup.points[a], &q = soup.points[b], &r = soup.points[c];
    middles.emplace_back(-((q - p) % (r - p)).Length(), (p + q + r) / 3);
  }
  std::ranges::sort(middles, {}, [](const auto& middle) { return middle.first; });
  middles.resize(std::min<std::size_t>(middles.size(), 8));
  double farthest = 0;
  for (const auto& [size, middle] : middles) {
    kxVector foot;
    if (surface.ProjPnt(middle, &foot, nullptr, nullptr, nullptr, kxTrue))
      farthest = std::max(farthest, (foot - middle).Length());
  }
  return farthest;
}

// The loop.

// A side as an edge of cubics, which is empty where it is a pole. None when it is no edge of a real part:
// shorter than 0.01, or with a bend, as at the tip of a cone, that the cubics don't follow.
std::optional<kxCurve> Edge(const kxSurface& surface, const Chart& chart,
                            const std::function<Uv(double)>& side) {
  constexpr int spans = 96;
  constexpr double step = 1e-5, farthest = 1e-3;
  kxDoubleAry knots(spans + 1);
  kxArray<kxVector> points(spans + 1), tangents(spans + 1);
  const auto at = [&](double t) { return Place(surface, chart, side(t)); };
  for (int i = 0; i <= spans; ++i) {
    const double t = knots[i] = double(i) / spans, low = std::max(0.0, t - step),
                 high = std::min(1.0, t + step);
    points[i] = at(t);
    tangents[i] = (at(high) - at(low)) / (high - low);
  }
  const kxCurve edge = kxCurve().Compo(knots, points, tangents, 1e-9, 0);
  const double length = edge.Length(0, 1);
  if (length < 1e-6) return kxCurve();
  bool follows = length > 0.01;
  for (int i = 0; i < 2 * spans && follows; ++i) {
    const double t = (i + 0.5) / (2 * spans);
    follows = At(edge, t).IsSame(at(t), farthest);
  }
  return follows ? std::optional(edge) : std::nullopt;
}

void Mesh(Random& random, Figures& figures) {
  const Shape shape = RandomShape(random);
  const auto [loops, chart] = RandomRegion(random, shape.surface);
  const double tolerance = std::max(0.001, random.Log(1e-3, 3e-2) * shape.size);
  test::TrimmedFace face{shape.surface};
  double area = 0, perimeter = 0;
  for (const Loop& loop : loops) {
    kxBound bound;
    for (const auto& side : loop.sides) {
      const std::optional<kxCurve> edge = Edge(shape.surface, chart, side);
      if (!edge) return;
      if (!edge->CvData()) continue;
      perimeter += edge->Length(0, 1);
      bound.Insert(*edge, -1);
    }
    const bool isHole = &loop != &loops[0];
    if (isHole) bound.Reverse();
    face.Add(bound);
    area += (isHole ? -1 : 1) * AreaWithin(shape.surface, chart, loop);
  }
  ++figures["faces"];
  try {
    const kxPolygon mesh = (random.OneIn(2) ? face : face.Flipped()).Mesh({.tol = tolerance});
    if (mesh.TstErr()) return void(++figures["marked"]);
    const test::Soup soup(mesh);
    figures["triangles"] += std::ssize(soup.triangles);
    const double found = soup.Area(), off = Farthest(shape.surface, soup) / tolerance;
    const double slack = 2 * tolerance * perimeter + 0.02 * area;
    char text[200];
    std::snprintf(text, sizeof text, "%s of %.3g at %.3g: area %.6g, not %.6g, and %.2g tolerances off",
                  shape.name, shape.size, tolerance, found, area, off);
    Demand(std::abs(found - area) <= slack && off < 5, text);
  } catch (const NIMError&) {
    ++figures["refused"];
  }
}

}  // namespace

int main(int argc, char** argv) { return judge::Run(argc, argv, "faces", 7000, Mesh); }
