// The boundary of a face, from space into the parameter square of its surface.
#pragma once

#include "surface/kxBound.h"
#include "tess/kxTrimBudget.h"
#include "tess/kxTrimSurface.h"

namespace kxTrim {

// One outline for each bound: its sides are sampled, and each sample is projected. Samples and sides that
// vanish in the square are dropped; a hole that is only a slit gets no corners. Where the surface has a seam
// or a pole, the outlines still need RepairSeams.
Outlines projBnd3ToBnd2(const kxArray<kxBound>& bounds, const kxSurface& surface, const Sampling& sampling,
                        Budget& budget);

// Whether a loop goes back all its way, as one round an open line does, or between two lines that lie upon
// each other. On a seam it may still enclose all the rest of the surface.
bool IsSlit(const Outline& outline);

}  // namespace kxTrim
