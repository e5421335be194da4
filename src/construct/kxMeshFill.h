// The filling of a boundary of any number of sides with one surface.
#pragma once

#include "foundation/kxTypes.h"

class kxBound;
class kxSurface;

// The surface starts at the first corner, with u along the sides that follow it. It is, where the sides allow
// it, an exact surface of revolution, else a ruled one, a revolved one, one patch, or a grid of patches. With
// force, a boundary of more than four sides need not have exactly four corners: the best four are taken, and
// the others rounded off. Empty when there is no such surface.
kxSurface kxFillBound(const kxBound& bound, kxBool force);
