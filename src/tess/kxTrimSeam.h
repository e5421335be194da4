// Seams and poles. On a closed surface a point of the seam has two places in the parameter square, and a pole
// has a whole side of it; the projection takes any of them. Of a point's coordinates, c runs round the
// surface, from the seam to the seam, and t along the seam, from pole to pole.
//
//       as projected            repaired
//    t ┌─────●──────┐        ●◀────────────●   a pole becomes a pair of corners
//    ▲ │            │        │             │
//    │ ●            ●        ●             ●   each run of corners on the seam goes to
//    │ ●            │        │             │   the copy that its neighbours are near
//      ●──●──●──●───┘        ●──●──●──●───▶●
//       ──▶ c
#pragma once

#include <array>
#include <optional>

#include "tess/kxTrimSurface.h"

namespace kxTrim {

// The surface in one direction.
struct Direction {
  Axis c, t;
  double handedness;                      // 1 when (c, t) turns as (u, v) does
  bool isClosed = false;                  // in c: it has a seam
  bool isSeamClosed = false;              // in t, as on a torus
  std::optional<kxVector> poles[2] = {};  // at t = 0 and at t = 1

  Uv At(double cValue, double tValue) const {
    Uv uv;
    uv.*c = cValue;
    uv.*t = tValue;
    return uv;
  }
  bool HasBothPoles() const { return poles[0] && poles[1]; }
  // The pole, 0 or 1, on whose side of the square a repaired corner lies.
  std::optional<int> PoleAt(Uv uv) const {
    const int end = uv.*t > 0.5;
    return poles[end] && std::abs(uv.*t - end) <= kxCurEps().Eps1() ? std::optional(end) : std::nullopt;
  }
};

// Where a surface meets itself.
struct Closure {
  explicit Closure(const kxSurface& surface);

  bool HasPole() const {
    return std::ranges::any_of(directions, [](const Direction& d) { return d.poles[0] || d.poles[1]; });
  }
  // A sphere or a torus has none, so that a loop on it encloses what lies on either side.
  bool HasBorder() const;

  const kxSurface& surface;
  std::array<Direction, 2> directions;  // c is u, then v
};

// Moves the corners on seams and poles so that each outline encloses in the square what it encloses on the
// surface. Where only the normal tells inside from outside, as on a whole sphere, outlines run
// counter-clockwise unless it is reversed. One that crosses a seam is left with a side that jumps.
void RepairSeams(Outlines& outlines, const Closure& closure, bool reversed);

// Where a corner lies in the row of cells beside a pole, or that row reaches far round it, the pole's side of
// the outer outline gets a corner on each line of the grid, all at one point in space. Else the edges from
// there would lead far round the axis, through the inside of the solid.
//
//    ●◀──────────────●      ●◀──●◀──●◀──●◀──●
//    │ ╲___     ___╱ │      │    ╲  │  ╱    │
//    │     ●───●     │      │     ●─┴─●     │
//    ├┄┄┄┬┄┄╲┄╱┄┄┬┄┄┄┤      ├┄┄┄┬┄┄╲┄╱┄┄┬┄┄┄┤
void DividePoleSides(Outlines& outlines, const Closure& closure, const Lattice& grid, double tol,
                     Budget& budget);

}  // namespace kxTrim
