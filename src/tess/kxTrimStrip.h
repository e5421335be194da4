// Fans and strips: one run of indices for all triangles of a face that fills its parameter square. They only
// ever shorten the output; where anything is not as expected there is none, and plain triangles are written.
#pragma once

#include "foundation/kxTypes.h"
#include "tess/kxTrimGrid.h"

namespace kxTrim {

enum class StripMode {
  No,
  Row,     // a single row or column of cells
  Centre,  // one inner grid point
  Cells,   // any larger grid
};

// What is decided before the shell is cut into triangles.
struct StripPlan {
  StripMode mode = StripMode::No;
  Vertex* corners[2][2] = {};  // of the square, by u and v
};

// For a shell of one outline, as yet uncut: no mode unless it runs along the border of the square.
StripPlan getStripMode(Shell& shell, const Grid& grid);

// Whether each side of the outline turns visibly further round the middle of the square.
bool IsStarShaped(const Outline& outline, double sense);

// The marks with which the runs start.
inline constexpr int fanMark = -3, stripMark = -4;

// The run for a shell whose vertices have their indices, in a form that the type allows; or nothing.
kxList<int> genStripIndex(kxTriType triType, Shell& shell, const Grid& grid, const StripPlan& plan);

}  // namespace kxTrim
