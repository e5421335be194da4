#include "mesh/kxPolyln.h"

#include "foundation/kxMatrix.h"

kxPolyln::kxPolyln(const kxVector* points, int pointNum, const int* indices, int indexNum)
    : kxIndexed(points, pointNum, indices, indexNum) {}

kxPolyln::kxPolyln(const kxArray<kxVector>& points, const kxIntAry& indices)
    : kxPolyln(points.Data(), points.Size(), indices.Data(), indices.Size()) {}

kxPolyln& kxPolyln::Clear() { return *this = kxPolyln(); }

kxPolyln kxPolyln::Copy() const {
  kxPolyln copy(points_, indices_);
  copy.segments_ = segments_.Copy();
  if (kxIsObject<kxCache>(cache_)) copy.cache_ = cache_->Copy();
  return copy;
}

kxPolyln& kxPolyln::Append(const kxPolyln& other) {
  const int pointNum = PntSize();
  ChkIndices(other.indices_, other.PntSize(), -1);
  AddPnt(other.points_);
  AddIndices(indices_, other.indices_, pointNum);
  return *this;
}

kxPolyln& kxPolyln::Trans(const kxMatrix& m) {
  for (kxVector& point : points_) point *= m;
  return *this;
}
