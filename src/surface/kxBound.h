// The boundary of a face or of one loop, as surface construction and tessellation see it: a closed chain of
// side curves. Each side may have a cross-boundary curve, whose points are the directions in which a surface
// leaves the side: unit vectors into the face. Where a corner isn't square they should run along the next
// side, or the surface folds. Each start of a side may have a normal, a texture coordinate and a colour.
//
// Copies share their storage: a side set in one is seen by all; Copy() makes an independent bound.
#pragma once

#include "curve/kxCurve.h"
#include "foundation/kxArray.h"
#include "foundation/kxTypes.h"
#include "foundation/kxVector.h"

class kxBound {
 public:
  kxBound() = default;
  kxBound(int n, kxExtType ext);  // n empty sides, zero vectors in the arrays that ext names
  void Clear();
  kxBound Copy() const;

  // The number of sides; with ext, the size of the array of its lowest bit.
  int Size(kxExtType ext = kxExtNone) const;
  kxExtType ExtType() const;  // the arrays that have entries

  kxCurve& operator[](int i) const { return Curve(i); }
  kxCurve& Curve(int i) const { return curves_[2 * i]; }
  kxCurve& Cross(int i) const { return curves_[2 * i + 1]; }  // empty when the side has none
  kxVector& PntNorm(int i) const { return pntNorm_[i]; }
  kxVector& Coord(int i) const { return coord_[i]; }
  kxVector& Color(int i) const { return color_[i]; }

  // Positions are counted as in kxArray: from 0, or back from -1, the end. Inserted sides share the given
  // curves' data; their vectors are zero.
  void Insert(const kxCurve& curve, const kxCurve& cross, int i);
  void Insert(const kxCurve& curve, int i);
  void Insert(const kxCurve* curves, const kxCurve* crosses, int n, int i);  // crosses may be null
  void Insert(const kxCurve* curves, int n, int i);
  void Remove(int i) { Remove(1, i); }
  void Remove(int n, int i);
  // Returns the former number of sides; arrays that ext doesn't name are emptied.
  int Resize(int n, kxExtType ext);
  void Reverse();  // runs the boundary backwards

  kxVector Center() const;  // mean of the sides' start points
  // Unit normal of the enclosed area, zero when there is none; on request that area and the chord of the
  // longest side.
  kxVector Normal(double* area = nullptr, kxVector* chord = nullptr) const;
  // Parameters from 0 to 1 at which the sides join, such that the speed is continuous there. Vanishing or
  // very different speeds raise kxErrInvBound unless forced.
  kxDoubleAry PrmSeq(kxBool force) const;

 private:
  void Check() const;  // two curves a side, vectors for all sides or none

  kxArray<kxCurve> curves_;  // side i at 2 i, its cross-boundary curve at 2 i + 1
  kxArray<kxVector> pntNorm_;
  kxArray<kxVector> coord_;
  kxArray<kxVector> color_;
};

// Makes the tolerance of the first side the model tolerance for as long as it lives. Without a side it raises
// kxErrInvSurface.
class kxSfLibEpsScope {
 public:
  explicit kxSfLibEpsScope(const kxBound& bound);
  explicit kxSfLibEpsScope(const kxArray<kxBound>& bounds)
      : kxSfLibEpsScope(bounds.Size() ? bounds[0] : kxBound()) {}

 private:
  const kxEpsGuard guard_;
};
