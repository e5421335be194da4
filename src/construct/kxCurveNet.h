// A composite surface within four chains of cubics, from a net of curves laid between them.
#pragma once

#include <array>

#include "construct/kxSideChain.h"

class kxSurface;

// The sides v = 0 and v = 1, running along u, or the sides u = 0 and u = 1, running along v.
using kxSidePair = std::array<kxSideChain, 2>;

// The two of each pair have the same knots, and every piece has its cross curve. Empty when the net has a
// cell without four corners along the boundary, knots too close together, or too many cells.
kxSurface makeGregGrid(const kxSidePair& alongU, const kxSidePair& alongV);
