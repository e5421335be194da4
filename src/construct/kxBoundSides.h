// The corners of a boundary, the runs of sides between them, and the curves across those.
#pragma once

#include <vector>

#include "surface/kxBound.h"

// The sides that start at a corner, ascending: where the boundary has a kink or stands still.
std::vector<int> kxCorners(const kxBound& bound);

// The sides from one corner to the next; they may wrap round the end of the bound.
struct kxSideRun {
  int first, count;
  kxVector back;   // from the first corner, the tangent of the side that comes before the run
  kxVector ahead;  // from the last corner, the tangent of the side that follows it

  int Side(int k, const kxBound& bound) const { return (first + k) % bound.Size(); }
  kxBound Sides(const kxBound& bound) const;  // with their cross-boundary curves
};

std::vector<kxSideRun> kxSideRuns(const kxBound& bound,
                                  const std::vector<int>& corners);  // none below two corners

// Along each run, the direction across the boundary turns evenly from that of the side before it to that of
// the side after it. A side that has a cross-boundary curve keeps it.
void kxAddCrossCurves(const kxBound& bound, const std::vector<kxSideRun>& runs, double tol);
