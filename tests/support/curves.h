// Free-form curves for tests and benchmarks, and their points.
#pragma once

#include <cmath>
#include <numbers>
#include <vector>

#include "freecurve/kxCvBez3.h"
#include "freecurve/kxCvCompo.h"
#include "freecurve/kxCvNurbs.h"

namespace test {

// Of curve data or of a handle.
template <class Curve>
kxVector PointAt(const Curve& curve, double t) {
  kxVector p;
  curve.PosDrv(t, &p, nullptr, nullptr);
  return p;
}

inline kxCvBez3 Bezier(const kxBez3& points) { return {points.data(), kxSpModel}; }
inline kxCvBez3* NewBezier(const kxBez3& points) { return new kxCvBez3(points.data(), kxSpModel); }

// The curve p(t) for t from 0 to 1, followed closely by n segments; d is its derivative.
template <class Position, class Derivative>
kxCvCompo Follow(int n, Position p, Derivative d) {
  kxDoubleAry knots(n + 1);
  kxArray<kxVector> nodes(n + 1), tangents(n + 1);
  for (int i = 0; i <= n; ++i) {
    knots[i] = double(i) / n;
    nodes[i] = p(knots[i]);
    tangents[i] = d(knots[i]);
  }
  return {knots, nodes, tangents, 0, kxSpModel};
}

inline kxCvCompo Helix(int n, double radius, double height, double turns) {
  const double w = 2 * std::numbers::pi * turns;
  return Follow(
      n, [=](double t) { return kxVector(radius * std::cos(w * t), radius * std::sin(w * t), height * t); },
      [=](double t) {
        return kxVector(-radius * w * std::sin(w * t), radius * w * std::cos(w * t), height);
      });
}

// The full, clamped sequence of a B-spline with the given inner knots.
inline std::vector<double> Clamped(int degree, std::vector<double> inner) {
  inner.insert(inner.begin(), degree + 1, 0);
  inner.insert(inner.end(), degree + 1, 1);
  return inner;
}

inline kxCvNurbs Spline(int degree, const std::vector<double>& inner, const std::vector<kxVector>& points) {
  kxAssert(points.size() == inner.size() + degree + 1);
  return {degree,   static_cast<int>(points.size()), Clamped(degree, inner).data(), points.data(), 0,
          kxSpModel};
}

}  // namespace test
