// Lines that lie upon each other in one loop: a face's boundary goes back along a line that is drawn on it,
// and a line may be drawn twice.
#pragma once

#include "surface/kxBound.h"

namespace kxTrim {

// Where only one of two lines was divided, the other is, too. Then all sides at one place get one curve, so
// that they have the same samples, and what leads there and back beside a third side is left out.
kxBound ShareCurves(const kxBound& bound);

}  // namespace kxTrim
