// The point table of a shell that is being written: all indices of its records lead here.
#pragma once

#include <span>

#include "element/kxShell.h"
#include "foundation/kxPtrMap.h"

// The nearest single-precision values; what is beyond their range raises kxErrAssert.
kxVector kxRoundFlt(const kxVector& v);

// The table holds the vertices, then the distinct points that the records name, then their distinct vectors;
// each part is sorted by x, y and z.
//
// A file knows an edge only by its two vertices. So a closed edge, and each of several edges between the same
// vertices, ends at temporary vertices: twins of its real ones, to which edges without length join them.
//
//   closed:   a -- a' ~~~~~ a" -- a         parallel:   a -- a' ~~~~~ b
//
// So does a whole circle between two vertices in one place, which could be taken for an arc without extent,
// and an edge that is a loop by itself, run both ways: the loop of a face needs three vertices.
//
// They exist in the file only. The reader removes them, and the model that is written never has them.
class kxPrwPointTable {
 public:
  struct Twin {
    int index;
    int source;  // the index of the real vertex
  };

  explicit kxPrwPointTable(const kxShell& shell);

  int VertIdx(const kxVertex* vertex) const;
  int StartIdx(const kxHalf* half) const;  // where its edge's record starts: at its vertex, or at a twin
  void LoopIdx(const kxLoop& loop, kxList<int>& indices) const;  // appends those of its vertices and twins
  std::span<const Twin> Twins() const { return twins_; }

  // The index is stored by Finish: its place must live until then.
  void AddPnt(const kxVector& point, int* index);
  void AddVec(const kxVector& vector, int* index);

  kxArray<kxVector> Finish();

 private:
  struct Pending {
    kxVector value;
    int* index;
  };

  void NumberVerts(std::span<const kxVertex* const> sorted, std::span<const kxHalf* const> split);
  kxList<const kxHalf*> SplitEdges(const kxShell& shell) const;
  static void AddCrd(const kxVector& value, double steps, int* index, kxList<Pending>& list);
  void FlushCrd(kxList<Pending>& list, double near);

  kxList<kxVector> table_;
  kxPtrMap<kxVertex, int> vertices_;
  kxPtrMap<kxHalf, int> twinAt_;  // of the halves that start at a twin
  kxList<Twin> twins_;
  kxList<Pending> points_;
  kxList<Pending> vectors_;
};
