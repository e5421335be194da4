// The library that intersects points and curves.
#pragma once

#include "foundation/kxTypes.h"

class kxBound;
class kxCurve;
class kxPoint;
class kxVector;
template <class T>
class kxArray;

class kxCross {
 public:
  virtual ~kxCross() = default;

  virtual kxIntStat IntPtPt(const kxPoint& a, const kxPoint& b, kxPoint* result) = 0;
  virtual kxIntStat IntCvPt(const kxCurve& curve, const kxPoint& p, kxPoint* result) = 0;
  // Where a point lies in the region inside the first bound and outside the others, or inside one bound: 0
  // outside, 1 on a bound, 2 inside. The normal of the bounds' plane is computed when it is null. The caller
  // may leave out the test for a point on a bound, and say that everything lies in the plane already. Bounds
  // of anything but lines raise kxErrAssert.
  virtual int PntInBnds(const kxArray<kxBound>& bounds, const kxPoint& p, kxPoint* on, kxVector* normal,
                        kxBool skipOnBnd, kxBool inPlane) = 0;
  virtual int PntInBnd(const kxBound& bound, const kxPoint& p, kxPoint* on, kxVector* normal,
                       kxBool skipOnBnd, kxBool inPlane) = 0;
};
