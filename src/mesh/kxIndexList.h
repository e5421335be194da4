// Index lists of meshes and polylines: indices of 0 and above, and negative entries that close a run.
#pragma once

#include "foundation/kxArray.h"

// Asserts that every index is below size and every negative entry at least lowest.
inline void kxChkIndices(const kxIntAry& list, int size, int lowest) {
  for (int index : list) kxAssert(index >= lowest && index < size);
}

// Appends a list whose indices count from offset.
inline void kxAddIndices(kxIntAry& list, const kxIntAry& added, int offset) {
  const int start = list.Size();
  list.Insert(added.Data(), added.Size(), -1);
  for (int i = start; i < list.Size(); ++i) {
    if (list[i] >= 0) list[i] += offset;
  }
}
