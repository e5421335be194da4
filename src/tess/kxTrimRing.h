// The outer ring: what the inner cells leave open. First bridges make each face one loop, then diagonals cut
// it into triangles.
#pragma once

#include "tess/kxTrimNear.h"

namespace kxTrim {

// Joins every hole, every island of cells and every lone grid point to the rest of its face by one edge.
// False when one can't be reached: it crosses the boundary or lies outside.
bool BridgeHoles(Shell& shell, Index& index, const Taste& taste);

// Cuts every open face, which must be one loop, into triangles. False when the boundary touches or crosses
// itself so that some had to be forced; the triangles still close up.
bool DivideFaces(Shell& shell, Index& index, const Taste& taste);

enum class Cover {
  Whole,
  Forced,  // it closes up, but triangles may overlap
  No,
};

// Both steps, or with planePolygon only the first.
inline Cover genOuterTriangle(Shell& shell, const Lattice& grid, const Taste& taste, bool planePolygon) {
  Index index(shell, grid, taste.aspect);
  if (!BridgeHoles(shell, index, taste)) return Cover::No;
  return planePolygon || DivideFaces(shell, index, taste) ? Cover::Whole : Cover::Forced;
}

}  // namespace kxTrim
