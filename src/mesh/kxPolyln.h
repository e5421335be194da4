// Polylines: how curves are drawn.
#pragma once

#include "foundation/kxArray.h"
#include "foundation/kxPtr.h"
#include "foundation/kxVector.h"
#include "mesh/kxCache.h"

class kxMatrix;

// Points, and runs of point indices in drawing order, each closed by -1. Copies share the arrays and the
// cache, so a point changed through one is changed in all; Copy() is independent.
class kxPolyln {
 public:
  kxPolyln() = default;
  kxPolyln(const kxArray<kxVector>& points, const kxIntAry& indices);  // copies the arrays
  kxPolyln(const kxVector* points, int pointNum, const int* indices, int indexNum);

  kxVector& GetPnt(int i) const { return points_[i]; }
  int& GetIdx(int i) const { return indices_[i]; }
  int PntSize() const { return points_.Size(); }
  int IdxSize() const { return indices_.Size(); }
  kxArray<kxVector>& GetPnt_() { return points_; }
  kxIntAry& GetIdx_() { return indices_; }
  kxIntAry& GetSegIdx_() { return segments_; }
  kxPtr<kxCache>& GetCachePtr_() { return cache_; }

  kxPolyln& AddPnt(const kxVector& point);
  kxPolyln& AddPnt(const kxArray<kxVector>& points);
  kxPolyln& AddIdx(int index);
  kxPolyln& AddIdx(const kxIntAry& indices);
  kxPolyln& PntResize(int n);
  kxPolyln& IdxResize(int n);
  kxPolyln& ClrPnt();
  kxPolyln& ClrIdx();
  kxPolyln& Clear();

  kxPolyln Copy() const;
  kxPolyln& Append(const kxPolyln& other);
  kxPolyln& Trans(const kxMatrix& m);

 private:
  kxArray<kxVector> points_;
  kxIntAry indices_;
  kxIntAry segments_;  // carried along, not interpreted
  kxPtr<kxCache> cache_;
};
