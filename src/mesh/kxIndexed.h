// Points and the order in which they are drawn.
#pragma once

#include "foundation/kxArray.h"
#include "foundation/kxVector.h"

// What meshes and polylines have in common: points, and runs of point indices, each closed by a negative
// entry. Self is the class derived from this one.
template <class Self>
class kxIndexed {
 public:
  kxVector& GetPnt(int i) const { return points_[i]; }
  int& GetIdx(int i) const { return indices_[i]; }
  int PntSize() const { return points_.Size(); }
  int IdxSize() const { return indices_.Size(); }
  kxArray<kxVector>& GetPnt_() { return points_; }
  kxIntAry& GetIdx_() { return indices_; }

  Self& AddPnt(const kxVector& point) { return points_.Insert(point, -1), Me(); }
  Self& AddPnt(const kxArray<kxVector>& points) { return Add(points_, points), Me(); }
  Self& AddIdx(int index) { return indices_.Insert(index, -1), Me(); }
  Self& AddIdx(const kxIntAry& indices) { return Add(indices_, indices), Me(); }
  Self& PntResize(int n) { return points_.Resize(n), Me(); }
  Self& IdxResize(int n) { return indices_.Resize(n), Me(); }
  Self& ClrPnt() { return points_.Clear(), Me(); }
  Self& ClrIdx() { return indices_.Clear(), Me(); }

 protected:
  kxIndexed() = default;
  kxIndexed(const kxVector* points, int pointNum, const int* indices, int indexNum)
      : points_(points, pointNum, 0), indices_(indices, indexNum, 0) {}

  template <class Array>
  static void Add(Array& array, const Array& added) {
    array.Insert(added.Data(), added.Size(), -1);
  }

  // Appends a list whose indices count from offset.
  static void AddIndices(kxIntAry& list, const kxIntAry& added, int offset) {
    const int start = list.Size();
    Add(list, added);
    for (int i = start; i < list.Size(); ++i) {
      if (list[i] >= 0) list[i] += offset;
    }
  }

  // Asserts that every index is below size and every negative entry at least lowest.
  static void ChkIndices(const kxIntAry& list, int size, int lowest) {
    for (int index : list) kxAssert(index >= lowest && index < size);
  }

  kxArray<kxVector> points_;
  kxIntAry indices_;

 private:
  Self& Me() { return static_cast<Self&>(*this); }
};
