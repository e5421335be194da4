// Boundaries for tests and benchmarks: polygons, and the rims of sheets.
#pragma once

#include <array>
#include <functional>
#include <numbers>
#include <vector>

#include "surface/kxBound.h"

namespace test {

using Points = std::vector<kxVector>;

inline kxCurve Line(const kxVector& p, const kxVector& q) { return kxCurve().Line(p, q, 0.0); }
inline kxCurve Bezier(const kxVector (&points)[4]) { return kxCurve().Bez3(points, 0.0); }

inline kxBound BoundOf(const std::vector<kxCurve>& sides) {
  kxBound bound;
  bound.Insert(sides.data(), static_cast<int>(sides.size()), 0);
  return bound;
}
inline kxArray<kxBound> BoundsOf(const std::vector<kxBound>& bounds) {
  return kxArray<kxBound>(bounds.data(), static_cast<int>(bounds.size()), 0);
}

inline kxBound Polygon(const Points& corners, kxSpType space = kxSpModel) {
  const int n = static_cast<int>(corners.size());
  const kxBound bound(n, kxExtNone);
  for (int i = 0; i < n; ++i) {
    const kxVector &p = corners[i], &q = corners[(i + 1) % n];
    bound[i] = space == kxSpModel ? Line(p, q) : kxCurve().Line(p, q, nullptr);
  }
  return bound;
}

// Counter-clockwise on a circle about the z axis.
inline Points Regular(int n, double radius) {
  Points corners;
  for (int i = 0; i < n; ++i)
    corners.push_back(kxVector(radius, 0, 0).Rotate({0, 0, 1}, 2 * std::numbers::pi * i / n));
  return corners;
}

using Sheet = std::function<kxVector(double u, double v)>;

inline kxVector Dome(double u, double v) { return {10 * u, 10 * v, 8 * u * (1 - u) + 8 * v * (1 - v)}; }
inline kxVector Wave(double u, double v) {
  return {10 * u + std::sin(3 * v), 10 * v + u * u, std::sin(3 * u + 1) * std::cos(2 * v)};
}

inline std::vector<double> Even(int pieces) {
  std::vector<double> knots;
  for (int k = 0; k <= pieces; ++k) knots.push_back(double(k) / pieces);
  return knots;
}

// The point of the unit square at t of its side k, counter-clockwise from (0, 0).
inline kxVector OnSquare(int k, double t) {
  const kxVector points[] = {{t, 0, 0}, {1, t, 0}, {1 - t, 1, 0}, {0, 1 - t, 0}};
  return points[k];
}

// Smooth cubics through the sheet's rim at the given knots of each side; exact for a quadratic sheet.
inline kxBound Rim(const Sheet& sheet, const std::array<std::vector<double>, 4>& knots) {
  std::vector<kxCurve> sides;
  for (int k = 0; k < 4; ++k) {
    const auto at = [&](double t) { return sheet(OnSquare(k, t).X(), OnSquare(k, t).Y()); };
    const auto tangent = [&](double t) { return 8 * (at(t + 0.0625) - at(t - 0.0625)); };
    for (std::size_t i = 1; i < knots[k].size(); ++i) {
      const double a = knots[k][i - 1], b = knots[k][i], third = (b - a) / 3;
      sides.push_back(Bezier({at(a), at(a) + third * tangent(a), at(b) - third * tangent(b), at(b)}));
    }
  }
  return BoundOf(sides);
}
inline kxBound Rim(const Sheet& sheet, int nu, int nv) {
  return Rim(sheet, {Even(nu), Even(nv), Even(nu), Even(nv)});
}

}  // namespace test
