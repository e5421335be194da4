// What the stages of the trimmed tessellation hand each other: points of a surface's parameter square, and
// the boundary of a face as loops of such points. kxTrim.h has the map of the stages.
#pragma once

#include <algorithm>
#include <cmath>

#include "foundation/kxEps.h"
#include "foundation/kxList.h"
#include "foundation/kxVector.h"

namespace kxTrim {

// A point or a direction in the plane of a surface's parameters.
struct Uv {
  double u = 0, v = 0;

  constexpr Uv operator+(Uv p) const { return {u + p.u, v + p.v}; }
  constexpr Uv operator-(Uv p) const { return {u - p.u, v - p.v}; }
  constexpr Uv operator-() const { return {-u, -v}; }
  constexpr Uv operator*(double s) const { return {u * s, v * s}; }
};

// One of the two coordinates, for code that is the same in both: p.*axis.
using Axis = double Uv::*;

constexpr double Dot(Uv a, Uv b) { return a.u * b.u + a.v * b.v; }
constexpr double Cross(Uv a, Uv b) { return a.u * b.v - a.v * b.u; }  // positive when b is left of a
constexpr double Dist2(Uv p, Uv q) { return Dot(q - p, q - p); }
constexpr bool IsSame(Uv p, Uv q, double tol) { return Dist2(p, q) <= tol * tol; }
constexpr Uv Between(Uv p, Uv q, double t) { return p * (1 - t) + q * t; }

// Zero for a direction no longer than tol.
inline Uv Unit(Uv d, double tol) {
  const double length = std::sqrt(Dot(d, d));
  return length > tol ? Uv{d.u / length, d.v / length} : Uv{};
}

// A straight piece of the plane.
struct Segment {
  Uv from, to;

  Segment Rising() const { return from.v < to.v ? *this : Segment{to, from}; }
  // Whether the point lies on it, within tol.
  bool Holds(Uv p, double tol) const {
    const Uv d = to - from;
    const double length2 = Dot(d, d), t = length2 > 0 ? Dot(p - from, d) / length2 : 0;
    return IsSame(from + d * std::clamp(t, 0.0, 1.0), p, tol);
  }
  // Whether it passes the line of that v, and at which u. An end on the line counts as below it, so a loop
  // passes every such line an even number of times.
  bool Passes(double v) const { return (from.v > v) != (to.v > v); }
  double UAt(double v) const { return from.u + (to.u - from.u) * (v - from.v) / (to.v - from.v); }
};

// A rectangle along the axes.
struct Box {
  Uv min, max;

  explicit Box(Uv p) : min(p), max(p) {}
  explicit Box(const Segment& s) : Box(s.from) { Add(s.to); }

  void Add(Uv p) {
    min = {std::min(min.u, p.u), std::min(min.v, p.v)};
    max = {std::max(max.u, p.u), std::max(max.v, p.v)};
  }
  Box Grown(double margin) const { return Box(Segment{min - Uv{margin, margin}, max + Uv{margin, margin}}); }
  // Whether both ends lie beyond the same side.
  bool Misses(const Segment& s) const {
    return std::max(s.from.u, s.to.u) < min.u || std::min(s.from.u, s.to.u) > max.u ||
           std::max(s.from.v, s.to.v) < min.v || std::min(s.from.v, s.to.v) > max.v;
  }
  bool Holds(Uv p) const { return !Misses({p, p}); }
  Uv Nearest(Uv p) const { return {std::clamp(p.u, min.u, max.u), std::clamp(p.v, min.v, max.v)}; }
};

// A sample of a face's boundary.
struct Corner {
  Uv uv;                 // of its foot on the surface
  kxVector pos;          // on the curve, not on the surface: so neighbouring faces share it exactly
  kxVector normal;       // blended from those that the boundary carries, if it does
  bool repeats = false;  // it only divides a side round a pole, at the point of the corner before it
};

// A closed loop; straight sides lead from each corner to the next. A loop that has collapsed has none.
using Outline = kxList<Corner>;
// The outer loop of a face, then its holes.
using Outlines = kxList<Outline>;

inline std::size_t CornerCount(const Outlines& outlines) {
  std::size_t count = 0;
  for (const Outline& outline : outlines) count += outline.size();
  return count;
}

inline Segment SideOf(const Outline& outline, std::size_t i) {
  return {outline[i].uv, outline[i + 1 < outline.size() ? i + 1 : 0].uv};
}

// One of fewer than three sides encloses nothing.
inline bool IsPolygon(const Outline& outline) { return outline.size() >= 3; }

// 1 for a loop that runs counter-clockwise, -1 for clockwise, 0 for one that is no wider than tol.
inline int SenseOf(const Outline& outline, double tol) {
  double area = 0, perimeter = 0;
  for (std::size_t i = 0; i < outline.size(); ++i) {
    const auto [p, q] = SideOf(outline, i);
    area += (p.u + q.u) * (q.v - p.v) / 2;
    perimeter += std::sqrt(Dist2(p, q));
  }
  return std::abs(area) > tol * perimeter / 2 ? (area > 0 ? 1 : -1) : 0;
}

// Corners of a face that are closer in the square than this are one, and sides may cross by as much. Curves
// may miss their vertices by Eps1 in space, which is more of the square where a face is small.
inline double EpsOf(const Outline& outline) {
  double inSquare = 0, inSpace = 0;
  for (std::size_t i = 0; i < outline.size(); ++i) {
    const Corner &from = outline[i], &to = outline[i + 1 < outline.size() ? i + 1 : 0];
    inSquare += Dist2(from.uv, to.uv);
    inSpace += (to.pos - from.pos).Length2();
  }
  constexpr double apart = 4;  // in Eps1: two curves at one vertex, which may cross some way beside it
  const double eps = kxCurEps().Eps1();
  return eps * std::max(1.0, apart * std::sqrt(inSquare / std::max(inSpace, eps * eps)));
}

}  // namespace kxTrim
