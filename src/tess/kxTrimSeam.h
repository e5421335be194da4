// Seams and poles. On a closed surface a point of the seam has two places in the parameter square, and a pole
// has a whole side of it; the projection takes any of them.
//
//     as projected            repaired
//    ┌─────●──────┐        ●◀────────────●   a pole becomes a pair of corners
//    │            │        │             │
//    ●            ●        ●             ●   each run of corners on the seam goes to
//    ●            │        │             │   the copy that its neighbours are near
//    ●──●──●──●───┘        ●──●──●──●───▶●
#pragma once

#include "tess/kxTrimSurface.h"

namespace kxTrim {

enum class Seams {
  Clear,
  Crossed  // a side still jumps over half the square: its loop seems to cross a seam, or to run round without
           // one
};

// Moves the corners on seams and poles so that each outline encloses in the square what it encloses on the
// surface. Where only the normal tells inside from outside, as on a whole sphere, outlines run
// counter-clockwise unless it is reversed.
Seams RepairSeams(Outlines& outlines, const kxSurface& surface, bool reversed);

}  // namespace kxTrim
