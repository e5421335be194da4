// Trimmed tessellation: the mesh of the part of a surface that lies within a boundary.
//
// The work is done in the surface's parameter square, in stages that each have a header. A plane has no seams
// and needs no grid, so a flat face passes only those with a star:
//
//   kxTrimTwice   * sides that lie upon each other get one curve
//   kxTrimProj    * the boundary is sampled and projected (kxTrimFoot) into outlines (kxTrimLoop)
//   kxTrimSurface   the surface is sampled on a grid of u and v lines
//   kxTrimSeam      the corners on seams and poles are put where they belong
//   kxTrimVerdict * outlines that leap across the square are refused, doubtful ones are marked
//   kxTrimGrid      the grid gets further lines along long sides of the outlines
//   kxTrimShell   * the outlines become a flat shell of one face
//   kxTrimGrid      the cells of the grid that lie inside it become triangles
//   kxTrimRing    * and so does the ring that is left, by the best edges (kxTrimNear) that fit (kxTrimEdge)
//                   among what lies near (kxTrimIndex)
//   kxTrimVerdict * triangles that fold or face backwards are marked
//   kxTrimMesh    * the triangles are written out, one by one or as a fan or strip (kxTrimStrip)
//                   with thin ones that close up to neighbours beside a shared curve
//
// Each face takes the samples of its edges from their curves. With the same settings neighbours get the same
// points, so the meshes of a solid close up. All stages draw on one budget of work (kxTrimBudget).
#pragma once

#include "mesh/kxPolygon.h"
#include "tess/kxTrimProj.h"

namespace kxTrim {

// The first bound is the outer one, and the triangles run as it does; the others are holes.
//
// The mesh has the flag Err when it may be wrong (kxTrimVerdict.h lists the ways), or when it had to be
// sampled more finely than asked. A face that has no mesh raises kxErrInvSurface: a hole lies across or
// outside its boundary, a loop crosses a seam or goes round without one, or the face is too large or too
// tangled for its budget.
kxPolygon Polygon(const kxArray<kxBound>& bounds, const kxSurface& surface, kxTriType triType,
                  bool withNormals, Sampling sampling);

// The bounds as loops of lines in the surface's parameter space; none when the first one collapses.
kxArray<kxBound> ProjBnd(const kxArray<kxBound>& bounds, const kxSurface& surface, const Sampling& sampling);

}  // namespace kxTrim
