// Free-form surfaces for tests and benchmarks, and their points worked out by the textbook.
#pragma once

#include <algorithm>
#include <array>
#include <cmath>
#include <random>
#include <vector>

#include "curve/kxCurve.h"
#include "surface/kxSurface.h"

namespace test {

template <class Surface>
kxVector PointOf(const Surface& surface, double u, double v) {
  kxVector pos;
  surface.PosDrv(u, v, &pos);
  return pos;
}

inline kxDoubleAry Numbers(const std::vector<double>& list) { return {list.data(), int(list.size()), 0}; }
inline kxArray<kxVector> Vectors(const std::vector<kxVector>& list) {
  return {list.data(), int(list.size()), 0};
}

// 0, 1 / spans, ... 1.
inline std::vector<double> EvenKnots(int spans) {
  std::vector<double> knots;
  for (int i = 0; i <= spans; ++i) knots.push_back(double(i) / spans);
  return knots;
}

// A flat sheet of 10 x 8 whose points are displaced at random, by up to a height in each coordinate.
class Rough {
 public:
  explicit Rough(double height, unsigned seed = 1) : random_(seed), number_(-height, height) {}

  kxVector Noise() { return {number_(random_), number_(random_), number_(random_)}; }
  kxVector At(double u, double v) { return kxVector(10 * u, 8 * v, 0) + Noise(); }
  std::vector<kxVector> Net(int columns, int rows) {
    std::vector<kxVector> net;
    for (int k = 0; k < columns * rows; ++k)
      net.push_back(At(k % columns / (columns - 1.0), k / columns / (rows - 1.0)));
    return net;
  }

 private:
  std::mt19937 random_;
  std::uniform_real_distribution<double> number_;
};

inline kxSurface RoughPatch(double height, bool isGregory) {
  Rough rough(height);
  std::vector<kxVector> points = rough.Net(4, 4);
  for (const int k : {5, 6, 9, 10}) points.push_back(points[k] + rough.Noise());
  return kxSurface().Greg3(points.data(), !isGregory);
}

// What a composite surface is built from.
struct NodeData {
  std::vector<double> uKnots, vKnots;
  std::vector<kxVector> nodes, du, dv, twists;

  // From a map that answers the point, the two derivatives and the twist.
  template <class Map>
  NodeData(const std::vector<double>& us, const std::vector<double>& vs, Map map) : uKnots(us), vKnots(vs) {
    for (const double v : vs) {
      for (const double u : us) {
        const std::array<kxVector, 4> at = map(u, v);
        nodes.push_back(at[0]), du.push_back(at[1]), dv.push_back(at[2]), twists.push_back(at[3]);
      }
    }
  }
  kxSurface Surface(double tol = 0) const {
    return kxSurface().Compo(Numbers(uKnots), Numbers(vKnots), Vectors(nodes), Vectors(du), Vectors(dv),
                             Vectors(twists), tol);
  }
};

inline NodeData RoughNodes(double height, const std::vector<double>& uKnots = {0, 0.3, 0.55, 1},
                           const std::vector<double>& vKnots = {0, 0.6, 1}) {
  Rough rough(height);
  return {uKnots, vKnots, [&](double u, double v) -> std::array<kxVector, 4> {
            return {rough.At(u, v), kxVector(10, 0, 0) + rough.Noise(), kxVector(0, 8, 0) + rough.Noise(),
                    rough.Noise()};
          }};
}

// What a B-spline surface is built from.
struct SplineData {
  int degree[2];
  std::vector<double> knots[2];  // full sequences
  std::vector<kxVector> points;

  // From the inner knots, with the points where a map puts the means of their knots.
  template <class Map>
  SplineData(int uDegree, int vDegree, const std::vector<double>& us, const std::vector<double>& vs, Map map)
      : degree{uDegree, vDegree}, knots{us, vs} {
    for (int d : {0, 1}) {
      knots[d].insert(knots[d].begin(), degree[d] + 1, 0);
      knots[d].insert(knots[d].end(), degree[d] + 1, 1);
    }
    const auto mean = [this](int d, int i) {
      double sum = 0;
      for (int k = 1; k <= degree[d]; ++k) sum += knots[d][i + k];
      return sum / degree[d];
    };
    for (int k = 0; k < Count(0) * Count(1); ++k)
      points.push_back(map(mean(0, k % Count(0)), mean(1, k / Count(0))));
  }
  int Count(int d) const { return int(knots[d].size()) - degree[d] - 1; }
  kxSurface Surface(double tol = 0) const {
    return kxSurface().Nurbs(degree[0], degree[1], Count(0), Count(1), knots[0].data(), knots[1].data(),
                             points.data(), tol);
  }

  // By de Boor's algorithm.
  kxVector At(double u, double v) const {
    return DeBoor(1, v, [&](int j) { return DeBoor(0, u, [&](int i) { return points[i + Count(0) * j]; }); });
  }
  template <class Point>
  kxVector DeBoor(int d, double t, Point point) const {
    const std::vector<double>& k = knots[d];
    const int p = degree[d], first = int(std::lower_bound(&k[p + 1], &k[Count(d)], t) - &k[p + 1]);
    std::vector<kxVector> q;
    for (int i = 0; i <= p; ++i) q.push_back(point(first + i));
    for (int r = 1; r <= p; ++r) {
      for (int i = p; i >= r; --i) {
        const double a = (t - k[first + i]) / (k[first + i + p + 1 - r] - k[first + i]);
        q[i] = (1 - a) * q[i - 1] + a * q[i];
      }
    }
    return q[p];
  }
};

inline SplineData RoughSpline(double height, int uDegree = 3, int vDegree = 2,
                              const std::vector<double>& uKnots = {0.3, 0.55, 0.55},
                              const std::vector<double>& vKnots = {0.6}) {
  Rough rough(height);
  return {uDegree, vDegree, uKnots, vKnots, [&](double u, double v) { return rough.At(u, v); }};
}

// Profiles in the xz plane, and what they give when they are turned about the z axis.
inline kxCurve LineProfile(double x0, double z0, double x1, double z1) {
  return kxCurve().Line({x0, 0, z0}, {x1, 0, z1}, 0.0);
}
inline kxCurve ArcProfile(double x, double radius, double from, double to) {
  const kxVector centre(x, 0, 0), start = centre + radius * kxVector(std::cos(from), 0, std::sin(from));
  return kxCurve().Circ(start, centre, {0, -1, 0}, Numbers({to - from}), 1e-6, 0);
}
inline kxSurface Revolved(const kxCurve& profile, double angle, double tol = 1e-6) {
  return kxSurface().Revol(profile, {}, {0, 0, 1}, Numbers({angle}), tol);
}
inline kxSurface Exact(kxSurface surface) {
  kxAssert(surface.SetCano(0.01));
  return surface;
}

// The surface origin + u x + v y + uv bend, as a B-spline.
inline kxSurface Sheet(const kxVector& origin, const kxVector& x, const kxVector& y, const kxVector& bend) {
  return SplineData(1, 1, {}, {}, [&](double u, double v) { return origin + u * x + v * y + u * v * bend; })
      .Surface();
}

}  // namespace test
