// Where a new edge may go in the flat shell. A refusal is no error: the caller tries another pair of
// vertices.
#pragma once

#include <optional>

#include "tess/kxTrimIndex.h"

namespace kxTrim {

// Whether an edge may leave a vertex at a very small angle to one that is there.
enum class Slivers { Refused, Allowed };

// The places of a new edge: at each end, the half before which it enters.
struct Wings {
  Half *from, *to;
};

// The corners through which an edge leaves both vertices into the same open face, the given one if there is
// one. None when the vertices coincide, or the edge would run outside or along another.
std::optional<Wings> FindWings(const Shell& shell, const Vertex* from, const Vertex* to, const Face* face,
                               Slivers slivers);

// Whether two segments cross or touch, within eps.
bool Meet(const Segment& a, const Segment& b, double eps);

// Joins two vertices by an edge through a face, if it fits their corners and meets nothing else in the face.
// That splits the face or joins two of its loops. Returns the half that leaves `from`, or null.
Half* makeEdVxVx(Shell& shell, Index& index, Vertex* from, Vertex* to, Face* face, Slivers slivers);

bool Encloses(const Loop* loop, Uv p);

// After a split: hands the new face those holes of the old one that it encloses.
void moveFcRing(Shell& shell, Face* oldFace, Face* newFace);

}  // namespace kxTrim
