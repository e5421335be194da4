// Surfaces of revolution within four sides.
#pragma once

class kxCurve;
class kxSurface;

// Where the end of a free-form arc was moved over a gap, the arc is dented: its circle is off by up to so
// many gaps.
inline constexpr double kxStray = 3;

bool kxIsArc(const kxCurve& curve);  // what makeRevolSurface asks first of c0

// The four curves run round the surface, c0 along v = 0. When c0 and c2 are arcs of one angle about one axis,
// and c1 and c3 one profile at their two ends, the result is the surface that the profile sweeps; else, and
// when its net would be too large, it is empty. Between exact circles it is exact where its shape is
// recognised; otherwise it takes over the control points of the sides. One exact circle alone raises
// kxErrAssert.
kxSurface makeRevolSurface(const kxCurve& c0, const kxCurve& c1, const kxCurve& c2, const kxCurve& c3);
