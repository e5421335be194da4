// The nodes of composites, and the order of their knots.
#include "sets/kxNodes.h"

#include <algorithm>
#include <cstdint>
#include <numeric>

namespace {

constexpr double sharpTurn = -0.51;  // the cosine of the widest turn within one span, a little over 120°

// The values at the chosen nodes, times a factor; none when there are none.
kxArray<kxVector> Pick(const kxArray<kxVector>& values, int width, const kxKnotChoice& choice,
                       double factor) {
  if (values.Size() == 0) return {};
  kxArray<kxVector> picked(static_cast<int>(choice[0].size() * choice[1].size()));
  kxVector* next = picked.begin();
  for (const int j : choice[1]) {
    for (const int i : choice[0]) *next++ = values[j * width + i] * factor;
  }
  return picked;
}

kxList<int> Between(int first, int last) {
  kxList<int> indices(static_cast<std::size_t>(last - first + 1));
  std::iota(indices.begin(), indices.end(), first);
  return indices;
}

}  // namespace

kxNodes::kxNodes(const kxCurve& curve) {
  curve.Segment(&knots[0], &points, &tangents[0]);
  knots[1].Resize(1);
}

kxNodes::kxNodes(const kxSurface& surface) {
  surface.Segment(&knots[0], &knots[1], &points, &tangents[0], &tangents[1], &twists);
}

kxNodes kxNodes::Subset(const kxKnotChoice& choice) const {
  kxNodes subset;
  const int width = Spans(0) + 1;
  double length[2];
  for (int dir = 0; dir < 2; ++dir) {
    const kxList<int>& chosen = choice[dir];
    const double start = knots[dir][chosen.front()];
    length[dir] = knots[dir][chosen.back()] - start;
    subset.knots[dir].Resize(static_cast<int>(chosen.size()));
    for (int i = 1; i <= subset.Spans(dir); ++i)
      subset.knots[dir][i] = (knots[dir][chosen[i]] - start) / length[dir];
    subset.tangents[dir] = Pick(tangents[dir], width, choice, length[dir]);
  }
  subset.points = Pick(points, width, choice, 1);
  subset.twists = Pick(twists, width, choice, length[0] * length[1]);
  return subset;
}

kxNodes kxNodes::Range(int uFirst, int uLast, int vFirst, int vLast) const {
  return Subset({Between(uFirst, uLast), Between(vFirst, vLast)});
}

bool kxNodes::TurnsSharply() const {
  const double eps = kxCurEps().Eps1();
  for (int dir = 0; dir < 2; ++dir) {
    for (int line = 0; line <= Spans(1 - dir); ++line) {
      for (int i = 0; i < Spans(dir); ++i) {
        kxVector from = tangents[dir][Node(dir, line, i)], to = tangents[dir][Node(dir, line, i + 1)];
        if (from.Unit(eps) * to.Unit(eps) < sharpTurn) return true;
      }
    }
  }
  return false;
}

template <class PointAt>
void kxNodes::SetMiddles(PointAt pointAt) {
  for (int dir = 0; dir < 2; ++dir) {
    middles[dir] = kxArray<kxVector>(Spans(dir) * (Spans(1 - dir) + 1));
    for (int line = 0; line <= Spans(1 - dir); ++line) {
      for (int i = 0; i < Spans(dir); ++i) {
        double at[2];
        at[dir] = (knots[dir][i] + knots[dir][i + 1]) / 2;
        at[1 - dir] = knots[1 - dir][line];
        pointAt(at[0], at[1], &middles[dir][Middle(dir, line, i)]);
      }
    }
  }
}

void kxNodes::FitTo(const kxCurve& curve) {
  SetMiddles([&](double t, double, kxVector* point) { curve.PosDrv(t, point, nullptr, nullptr); });
}

void kxNodes::FitTo(const kxSurface& surface) {
  SetMiddles([&](double u, double v, kxVector* point) { surface.PosDrv(u, v, point); });
}

kxCurve kxNodes::Curve() const { return kxCurve().Compo(knots[0], points, tangents[0], middles[0], 0, 0); }

kxSurface kxNodes::Surface(bool withTwists) const {
  return kxSurface().Compo(knots[0], knots[1], points, tangents[0], tangents[1],
                           withTwists ? twists : kxArray<kxVector>(), middles[0], middles[1], 0);
}

kxKnotOrder::kxKnotOrder(const kxNodes& nodes, const kxKnotChoice& fixed) : always_(fixed) {
  for (int dir = 0; dir < 2; ++dir) {
    const int spans = nodes.Spans(dir);
    Rank(dir, spans);
    always_[dir].push_back(0);
    if (spans > 0) always_[dir].push_back(spans);
  }
  std::ranges::sort(order_, [](const kxKnot& a, const kxKnot& b) { return kxKnot::Compare(&a, &b) < 0; });
}

// The rank of a knot is its level of halving plus its place within that level, scaled to lie below 1.
void kxKnotOrder::Rank(int dir, int spans) {
  constexpr double unranked = 0, fixed = -1;
  kxList<double> ranks(static_cast<std::size_t>(spans) + 1, unranked);
  for (const int knot : always_[dir]) {
    kxAssert(knot > 0 && knot < spans && ranks[knot] == unranked);
    ranks[knot] = fixed;
  }
  int level = 1;
  for (std::int64_t parts = 2; parts < spans; parts *= 2, ++level) {
    for (std::int64_t part = 1; part < parts; ++part) {
      double& rank = ranks[spans * part / parts];
      if (rank == unranked) rank = level + static_cast<double>(part) / static_cast<double>(parts);
    }
  }
  for (int knot = 1; knot < spans; ++knot) {
    if (ranks[knot] == fixed) continue;
    const double rank = ranks[knot] == unranked ? level + static_cast<double>(knot) / spans : ranks[knot];
    order_.emplace_back(rank / (level + 1), 0).Mul_() = dir == 0 ? knot : -knot;
  }
}

kxKnotChoice kxKnotOrder::First(int count) const {
  kxAssert(count <= Size());
  kxKnotChoice choice = always_;
  for (int i = 0; i < count; ++i) {
    const int knot = order_[i].Mul_();
    choice[knot < 0].push_back(std::abs(knot));
  }
  for (kxList<int>& knots : choice) std::ranges::sort(knots);
  return choice;
}
