// Where a curve or a surface is held against another shape.
#pragma once

#include "foundation/kxArray.h"

// The parameters for it: the ends, and within every piece one place more than its degree. That often, no
// piece crosses a line or a plane by chance. Without knots there is one piece.
kxDoubleAry kxProbes(const kxDoubleAry& knots, int degree);
