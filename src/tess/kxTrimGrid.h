// The sampling grid of a surface, and the triangles of those of its cells that lie inside the boundary.
#pragma once

#include "foundation/kxArray.h"
#include "foundation/kxEps.h"
#include "tess/kxTrimLattice.h"
#include "tess/kxTrimShell.h"

class kxSurface;

namespace kxTrim {

// The lines of a grid lie farther apart than this: the shell takes closer points for one.
inline double LeastCell() { return kxCurEps().Eps1(); }

// Its lines run from 0 to 1, or from one side of a small face to the other.
struct Grid : Lattice {
  kxArray<kxVector> points;  // on the surface, row by row

  // Where a vertex of the shell lies in space.
  const kxVector& PointOf(const Vertex& vertex) const {
    return vertex.corner ? vertex.corner->pos : points[Index(vertex.Column(), vertex.Row())];
  }
  // The points that are not on the border, and their box; where a direction has none, its middle.
  int InnerPoints() const { return (u.Count() - 2) * (v.Count() - 2); }
  Box InnerBox() const;
};

// Adds lines close beside those sides of the outlines that run along a line of u or v, as straight edges of
// ruled surfaces do, and are much longer than the cells. The edges between such a side and the grid are long,
// too. They would leave a twisted surface, and the less so the nearer the grid comes: so the distance of a
// line is halved until they follow it.
//
//    ●━━━━━━━━━━━━━━━━━━━●      ●━━━━━━━━━━━━━━━━━━━●   a long side
//    ┃╲ ╲__         __╱ ╱┃      ┃‾‾●──────●──────●‾‾┃   the further line
//    ┃ ╲   ╲__   __╱   ╱ ┃      ┃  │    ╱ │    ╱ │  ┃
//    ┃  ●─────╲●╱─────●  ┃      ┃  ●──────●──────●  ┃   the next line of the grid
void AddLinesAlong(const Outlines& outlines, Grid& grid, const kxSurface& surface, double tol,
                   Budget& budget);

// How whole cells are cut: from the lower left corner to the upper right, or from the upper left to the lower
// right.
enum class Diagonal { Rising, Falling };

// Gives the shell a vertex for each inner point of the grid that lies strictly inside the outlines, and joins
// them by the sides and diagonals of the cells, wherever those keep clear of the boundary. Tells each corner
// of the boundary its cells.
//
//    ┌─────────────╮      What is left open is the ring between the boundary and the rim of the cells, and
//    │  ●──●──●     ╲     any cell that has a hole in it.
//    │  │ ╱│ ╱│ ╲    │
//    │  ●──●──●──●   │
//    └───────────────┘
void genInnerTriangle(Shell& shell, const Outlines& outlines, const Grid& grid, Diagonal diagonal,
                      Budget& budget);

}  // namespace kxTrim
