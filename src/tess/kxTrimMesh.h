// The output: from the flat shell back to the surface, as a polygon mesh.
#pragma once

#include "mesh/kxPolygon.h"
#include "surface/kxBound.h"
#include "tess/kxTrimSeam.h"
#include "tess/kxTrimStrip.h"

class kxSurface;

namespace kxTrim {

// Where the normals of the boundary's points come from; those of the grid's points are the surface's.
enum class Normals { No, OfSurface, OfBoundary };

// A point for each vertex, in their order; tells the vertices their indices. The surface's normals are turned
// to the side from which the outer loop runs counter-clockwise.
kxPolygon MeshPoints(Shell& shell, const Grid& grid, const kxSurface& surface, Normals normals);

// The indices: one fan or strip where the plan leads to one, else a run for each face, but none for
// the triangles without area that repeated corners bring.
void AddIndices(kxPolygon& mesh, kxTriType triType, Shell& shell, const Grid& grid, const StripPlan& plan);

// Where the surface has another normal on each side of a pole, as at the tip of a cone, each triangle gets a
// copy of the point with the normal of its side. The copies come after all other points.
void SplitTips(kxPolygon& mesh, Shell& shell, const Closure& closure);

// One triangle that stands for a face without area, and what closes the gap within its outline.
kxPolygon CollapsedMesh(const kxBound& bound, const Outline& outline, const kxSurface& surface,
                        Normals normals, Budget& budget);

// Fills an outline that goes back along its own way, by other points: with triangles that have as little area
// as they can.
void CloseGap(kxPolygon& mesh, const Outline& outline, const kxSurface& surface, Normals normals,
              Budget& budget);

}  // namespace kxTrim
