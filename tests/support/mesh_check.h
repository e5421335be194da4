// The one checker of meshes, for tests and benchmarks. It knows nothing of how they were made.
//
//   EXPECT_EQ(test::Soup(mesh).Fault({.area = 100, .border = 40}), "");
#pragma once

#include <algorithm>
#include <array>
#include <cmath>
#include <functional>
#include <map>
#include <numeric>
#include <optional>
#include <sstream>
#include <string>
#include <vector>

#include "mesh/kxPolygon.h"

namespace test {

// What a mesh should be.
struct MeshWish {
  std::optional<double> area = {}, volume = {};
  std::optional<double> border = {};  // the length of the sides without partner: 0 for a solid
  bool usesSidesOnce = true;          // in each direction
  std::optional<int> triangles = {};
  double slack = 1e-9;  // of the area, the volume and the border, as a share of them
  double weld = 0;      // points this near are one; 0: only those with one index
  double flipped = 0;   // the share of the area that may face away from its points' normals
  // The distance of a point from the true surface, and the most that any point of a triangle may have.
  std::function<double(const kxVector&)> distance = {};
  double maxDistance = 0;
};

// The triangles of any number of meshes, in whichever form they were written.
class Soup {
 public:
  using Triangle = std::array<int, 3>;

  Soup() = default;
  explicit Soup(const kxPolygon& mesh) { Add(mesh); }

  void Add(const kxPolygon& mesh) {
    const int offset = static_cast<int>(points.size());
    for (int i = 0; i < mesh.PntSize(); ++i) points.push_back(mesh.GetPnt(i));
    for (int i = 0; i < mesh.NormSize(); ++i) normals.push_back(mesh.GetNorm(i));
    std::vector<int> run;
    bool isStrip = false;
    for (int i = 0; i < mesh.IdxSize(); ++i) {
      const int index = mesh.GetIdx(i);
      if (index >= 0) {
        run.push_back(offset + index);
        continue;
      }
      AddRun(run, isStrip);
      run.clear();
      isStrip = index == -4;
    }
  }

  double Area() const {
    return Sum([this](const Triangle& t) { return Normal(t).Length() / 2; });
  }
  double Volume() const {
    return Sum([this](const Triangle& t) { return points[t[0]] * Normal(t) / 6; });
  }
  // Seen along a unit direction; what is turned over counts against it.
  double Shadow(const kxVector& direction) const {
    return Sum([&](const Triangle& t) { return direction * Normal(t) / 2; });
  }

  // The first thing that is wrong, or nothing.
  std::string Fault(const MeshWish& wish) const {
    std::ostringstream fault;
    fault.precision(12);
    const auto differs = [&](const char* what, double value, std::optional<double> wanted, double slack) {
      if (!wanted || std::abs(value - *wanted) <= slack * std::abs(*wanted)) return false;
      fault << what << " " << value << ", not " << *wanted;
      return true;
    };
    const auto exceeds = [&](const char* what, double value, double limit) {
      if (value <= limit) return false;
      fault << what << " " << value << ", above " << limit;
      return true;
    };
    const auto isStray = [this](const Triangle& t) { return std::ranges::max(t) >= std::ssize(points); };
    if (triangles.empty() || std::ranges::any_of(triangles, isStray))
      return "no triangles, or no such points";
    const auto isUnit = [](const kxVector& n) { return std::abs(n.Length() - 1) < 1e-6; };
    if (!normals.empty() && (normals.size() != points.size() || !std::ranges::all_of(normals, isUnit)))
      return "not one unit normal a point";

    const Sides sides = MatchSides(wish.weld);
    const bool isWrong = differs("triangles", std::ssize(triangles), wish.triangles, 0) ||
                         (wish.usesSidesOnce && exceeds("sides used twice", sides.repeated, 0)) ||
                         differs("border", sides.border, wish.border, wish.slack) ||
                         differs("area", Area(), wish.area, wish.slack) ||
                         differs("volume", Volume(), wish.volume, wish.slack) ||
                         exceeds("flipped share", FlippedArea() / Area(), wish.flipped + 1e-12) ||
                         (wish.distance && exceeds("distance", Farthest(wish.distance), wish.maxDistance));
    return isWrong ? fault.str() : "";
  }

  std::vector<kxVector> points, normals;
  std::vector<Triangle> triangles;

 private:
  struct Sides {
    int repeated = 0;
    double border = 0;
  };

  // Polygons and fans go round their first point. A strip has triangles with an index twice where it turns.
  void AddRun(const std::vector<int>& run, bool isStrip) {
    for (std::size_t k = 2; k < run.size(); ++k) {
      Triangle t = {run[isStrip ? k - 2 : 0], run[k - 1], run[k]};
      if (isStrip && k % 2) std::swap(t[0], t[1]);
      if (t[0] != t[1] && t[1] != t[2] && t[2] != t[0]) triangles.push_back(t);
    }
  }

  kxVector Normal(const Triangle& t) const {
    return (points[t[1]] - points[t[0]]) % (points[t[2]] - points[t[0]]);
  }
  double Sum(const std::function<double(const Triangle&)>& term) const {
    return std::transform_reduce(triangles.begin(), triangles.end(), 0.0, std::plus(), term);
  }

  double FlippedArea() const {
    return normals.empty() ? 0 : Sum([this](const Triangle& t) {
      return Normal(t) * (normals[t[0]] + normals[t[1]] + normals[t[2]]) < 0 ? Normal(t).Length() / 2 : 0;
    });
  }

  double Farthest(const std::function<double(const kxVector&)>& distance) const {
    constexpr int steps = 6;
    double farthest = 0;
    for (const auto& [a, b, c] : triangles) {
      for (int i = 0; i <= steps; ++i) {
        for (int j = 0; i + j <= steps; ++j) {
          const kxVector p = (i * points[a] + j * points[b] + (steps - i - j) * points[c]) / steps;
          farthest = std::max(farthest, std::abs(distance(p)));
        }
      }
    }
    return farthest;
  }

  // For each point the one that stands for it. Near points are near along any skew direction, too.
  std::vector<int> Weld(double tol) const {
    std::vector<int> same(points.size());
    std::iota(same.begin(), same.end(), 0);
    if (tol == 0) return same;
    const auto along = [this](int i) { return points[i] * kxVector(0.531, 0.377, 0.758); };
    std::vector<int> order = same;
    std::ranges::sort(order, {}, along);
    for (std::size_t i = 0; i < order.size(); ++i) {
      for (std::size_t k = i + 1; k < order.size() && along(order[k]) - along(order[i]) <= tol; ++k) {
        if (points[order[k]].IsSame(points[order[i]], tol)) same[order[k]] = same[order[i]];
      }
    }
    return same;
  }

  Sides MatchSides(double weld) const {
    const std::vector<int> same = Weld(weld);
    std::map<std::pair<int, int>, int> uses;
    for (const Triangle& t : triangles) {
      const int a = same[t[0]], b = same[t[1]], c = same[t[2]];
      if (a != b && b != c && c != a) ++uses[{a, b}], ++uses[{b, c}], ++uses[{c, a}];
    }
    Sides sides;
    for (const auto& [side, count] : uses) {
      sides.repeated += count > 1;
      const auto back = uses.find({side.second, side.first});
      const int open = count - (back == uses.end() ? 0 : back->second);
      if (open > 0) sides.border += open * (points[side.first] - points[side.second]).Length();
    }
    return sides;
  }
};

}  // namespace test
