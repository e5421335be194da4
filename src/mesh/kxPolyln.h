// Polylines: how curves are drawn.
#pragma once

#include "foundation/kxPtr.h"
#include "mesh/kxCache.h"
#include "mesh/kxIndexed.h"

class kxMatrix;

// Points, and runs of point indices in drawing order, each closed by -1. Copies share the arrays and the
// cache, so a point changed through one is changed in all; Copy() is independent.
class kxPolyln : public kxIndexed<kxPolyln> {
 public:
  kxPolyln() = default;
  kxPolyln(const kxArray<kxVector>& points, const kxIntAry& indices);  // copies the arrays
  kxPolyln(const kxVector* points, int pointNum, const int* indices, int indexNum);

  kxIntAry& GetSegIdx_() { return segments_; }
  kxPtr<kxCache>& GetCachePtr_() { return cache_; }

  kxPolyln& Clear();
  kxPolyln Copy() const;
  kxPolyln& Append(const kxPolyln& other);
  kxPolyln& Trans(const kxMatrix& m);

  // The distance from p. On request the nearest point, and where the first segment that holds it starts in
  // the index list. Without segments: infinity, (0, 0, 0) and -1.
  double DistPnt(const kxVector& p, kxVector* nearest, int* index) const;

 private:
  kxIntAry segments_;  // carried along, not interpreted
  kxPtr<kxCache> cache_;
};
