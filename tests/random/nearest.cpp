// The nearest point of a surface, held against brute force: a grid of points, and steps that shrink about the
// best of them. It may lie farther by rounding only. The time of the searches is among the figures, as some
// constants buy speed.
#include <chrono>

#include "shapes.h"

namespace {

using namespace judge;

// The judge.

struct Nearest {
  double distance = 1e300, u = 0, v = 0;
};

Nearest ByBruteForce(const kxSurface& surface, const kxVector& point) {
  constexpr int steps = 48;
  Nearest best;
  const auto look = [&](double u, double v) {
    u = std::clamp(u, 0.0, 1.0), v = std::clamp(v, 0.0, 1.0);
    const double distance = (At(surface, u, v) - point).Length();
    if (distance < best.distance) best = {distance, u, v};
  };
  for (int k = 0; k <= steps; ++k)
    for (int j = 0; j <= steps; ++j) look(double(j) / steps, double(k) / steps);
  for (double reach = 1.0 / steps; reach > 1e-7; reach *= 0.7) {
    const Nearest from = best;
    for (int k = 0; k < 25; ++k) look(from.u + reach * (k % 5 - 2) / 2, from.v + reach * (k / 5 - 2) / 2);
  }
  return best;
}

// Whether the kernel must find it: it takes only what lies square to the point, and so not all that is on a
// border.
bool IsFoot(const kxSurface& surface, const kxVector& point, const Nearest& nearest) {
  if (std::min({nearest.u, nearest.v, 1 - nearest.u, 1 - nearest.v}) < 1e-4) return false;
  kxVector on, normal;
  surface.PosDrv(nearest.u, nearest.v, &on, nullptr, nullptr, &normal);
  return ((point - on) % normal).Length() < 1e-3 * nearest.distance + 1e-6;
}

// The loop.

void Search(Random& random, Figures& figures) {
  const Shape shape = RandomShape(random);
  std::chrono::nanoseconds spent{};
  std::string finding;
  for (int i = 0; i < 20; ++i) {
    const kxVector on = At(shape.surface, random.In(0, 1), random.In(0, 1));
    const kxVector point = on + random.Log(1e-6, 2) * shape.size * random.Direction();
    kxVector foot;
    double u = 0, v = 0, distance = 0;
    const auto start = std::chrono::steady_clock::now();
    const bool isFound = shape.surface.ProjPnt(point, &foot, &u, &v, &distance, kxTrue);
    spent += std::chrono::steady_clock::now() - start;
    ++figures["searches"];
    const Nearest best = ByBruteForce(shape.surface, point);
    if (!IsFoot(shape.surface, point, best)) continue;
    ++figures["judged"];
    const double least = best.distance;
    char text[200];
    if (!isFound) {
      std::snprintf(text, sizeof text, "%s of %.3g: no nearest point, but one at %.6g", shape.name,
                    shape.size, least);
    } else if (distance > least + 1e-6 * (shape.size + least)) {
      std::snprintf(text, sizeof text, "%s of %.3g: at %.6g, but one is at %.6g", shape.name, shape.size,
                    distance, least);
    } else {
      continue;
    }
    ++figures["farther"];
    if (finding.empty()) finding = text;
  }
  figures["us"] += spent.count() / 1000;
  if (!finding.empty()) throw Finding(finding);
}

}  // namespace

int main(int argc, char** argv) { return judge::Run(argc, argv, "nearest", 6000, Search); }
