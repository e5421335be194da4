// The outer ring: what the inner cells leave open. First bridges make each face one loop, then diagonals cut
// it into triangles.
#pragma once

#include "tess/kxTrimNear.h"

namespace kxTrim {

// Joins every hole, every island of cells and every lone grid point to the rest of its face by one edge.
// False when one can't be reached: it crosses the boundary or lies outside.
bool BridgeHoles(Shell& shell, const Taste& taste);

// Cuts every open face, which must be one loop, into triangles. False when the boundary touches or crosses
// itself so that some had to be forced, or are turned over; the triangles still close up.
bool DivideFaces(Shell& shell, const Taste& taste);

enum class Cover {
  Sound,
  Folded,  // it closes up, but triangles may overlap
  None,
};

// Both steps, or with planePolygon only the first.
inline Cover genOuterTriangle(Shell& shell, const Taste& taste, bool planePolygon) {
  if (!BridgeHoles(shell, taste)) return Cover::None;
  return planePolygon || DivideFaces(shell, taste) ? Cover::Sound : Cover::Folded;
}

}  // namespace kxTrim
