// Whether a face lies on top of itself. Its triangles can't tell: where a loop winds twice round its middle,
// or a band runs across itself, each of them may turn the right way.
#pragma once

#include "tess/kxTrimBudget.h"
#include "tess/kxTrimLoop.h"

namespace kxTrim {

// Whether sides cross, or the outlines wind more than once round a part of the square, by more than eps. They
// may touch.
bool Overlaps(const Outlines& outlines, double eps, Budget& budget);

}  // namespace kxTrim
