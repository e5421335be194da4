#include "mesh/kxPolyln.h"

#include "foundation/kxMatrix.h"
#include "mesh/kxIndexList.h"

kxPolyln::kxPolyln(const kxVector* points, int pointNum, const int* indices, int indexNum)
    : points_(points, pointNum, 0), indices_(indices, indexNum, 0) {}

kxPolyln::kxPolyln(const kxArray<kxVector>& points, const kxIntAry& indices)
    : kxPolyln(points.Data(), points.Size(), indices.Data(), indices.Size()) {}

kxPolyln& kxPolyln::AddPnt(const kxVector& point) {
  points_.Insert(point, -1);
  return *this;
}

kxPolyln& kxPolyln::AddPnt(const kxArray<kxVector>& points) {
  points_.Insert(points.Data(), points.Size(), -1);
  return *this;
}

kxPolyln& kxPolyln::AddIdx(int index) {
  indices_.Insert(index, -1);
  return *this;
}

kxPolyln& kxPolyln::AddIdx(const kxIntAry& indices) {
  indices_.Insert(indices.Data(), indices.Size(), -1);
  return *this;
}

kxPolyln& kxPolyln::PntResize(int n) {
  points_.Resize(n);
  return *this;
}

kxPolyln& kxPolyln::IdxResize(int n) {
  indices_.Resize(n);
  return *this;
}

kxPolyln& kxPolyln::ClrPnt() {
  points_ = {};
  return *this;
}

kxPolyln& kxPolyln::ClrIdx() {
  indices_ = {};
  return *this;
}

kxPolyln& kxPolyln::Clear() { return *this = kxPolyln(); }

kxPolyln kxPolyln::Copy() const {
  kxPolyln copy(points_, indices_);
  copy.segments_ = segments_.Copy();
  if (kxIsObject<kxCache>(cache_)) copy.cache_ = cache_->Copy();
  return copy;
}

kxPolyln& kxPolyln::Append(const kxPolyln& other) {
  const int pointNum = PntSize();
  kxChkIndices(other.indices_, other.PntSize(), -1);
  AddPnt(other.points_);
  kxAddIndices(indices_, other.indices_, pointNum);
  return *this;
}

kxPolyln& kxPolyln::Trans(const kxMatrix& m) {
  for (kxVector& point : points_) point *= m;
  return *this;
}
