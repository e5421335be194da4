// Faces that the rounding in a file has left a little warped or kinked.
#pragma once

#include "element/kxShell.h"

namespace kxPrwRepair {

bool IsFlat(const kxFace* face);  // whether its boundary lies in a plane

// Each answers false, and has changed nothing, for a face that it can't mend.
bool FlattenFace(kxFace* face);   // presses a nearly flat boundary into its mean plane
bool SmoothCorner(kxFace* face);  // takes out slight kinks, so that four corners are left

// Sees to it that an Auto surface can be built, as a plane where isFlat says so. A face for which that fails
// is reported in the trace stream and stays.
void CheckFace(kxFace* face, bool isFlat);

}  // namespace kxPrwRepair
