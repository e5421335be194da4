// The eight ways to flip the signs of the axes. With a move they carry the master of repeated geometry onto
// its instances.
#pragma once

#include "foundation/kxVector.h"

// In the order in which they are tried. Model files store the index.
inline constexpr kxVector kxSignVectors[8] = {{1, 1, 1},   {-1, 1, 1},  {1, -1, 1},  {1, 1, -1},
                                              {1, -1, -1}, {-1, 1, -1}, {-1, -1, 1}, {-1, -1, -1}};

// p with its axes flipped.
constexpr kxVector kxFlipped(const kxVector& p, const kxVector& signs) {
  return {signs.X() * p.X(), signs.Y() * p.Y(), signs.Z() * p.Z()};
}
