// One bicubic patch within four sides.
#pragma once

#include <array>
#include <optional>

#include "construct/kxBoundSides.h"

class kxSurface;

// Four cubics that run counter-clockwise round the unit square, the first along v = 0.
struct kxQuad {
  std::array<kxBez3, 4> sides;
  // Along each side, the direction into the patch; without one it is taken from the neighbouring sides.
  std::array<std::optional<kxBez3>, 4> crosses;
  bool isOpen = false;  // side 2 only closes the gap between its neighbours, and may have no length
};

using kxPatchPoints = std::array<kxVector, 16>;  // row by row

// The Gregory patch of the quad, with the two twins at each corner merged into their mean.
kxPatchPoints greg3OfQuad(const kxQuad& quad);

// The patch within a bound of four sides, of which side 2 may be empty. A side that is neither a line nor a
// cubic counts as the cubic with its ends and end tangents. Empty unless the sides meet in four corners.
kxSurface greg3OfBnd(const kxBound& bound);

kxSurface kxPatchSurface(const kxPatchPoints& points);  // empty when a point is not finite
