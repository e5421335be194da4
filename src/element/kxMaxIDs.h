// The ID counters of a model: the highest ID for each type of geometry and topology.
#pragma once

#include <algorithm>

#include "element/kxElem.h"

class kxMaxIDs {
 public:
  int& operator[](kxElType type) { return ids_[Index(type)]; }
  int operator[](kxElType type) const { return ids_[Index(type)]; }

  // Calls visit for each type that has a counter.
  template <class Visit>
  static void ForTypes(Visit visit) {
    for (int type = kxElPtData; type <= kxElGroup; ++type) visit(static_cast<kxElType>(type));
  }

  void RaiseTo(const kxMaxIDs& other) {
    ForTypes([&](kxElType type) { (*this)[type] = std::max((*this)[type], other[type]); });
  }

  // The form of records, files and the public interface: a table of geometry and one of topology, each
  // indexed by type & 15. Where they are one array, geometry comes first.
  static constexpr int tableSize = 16;
  static kxMaxIDs FromTables(const int* geometry, const int* topology) {
    kxMaxIDs ids;
    std::copy_n(geometry, tableSize, ids.ids_);
    std::copy_n(topology, tableSize, ids.ids_ + tableSize);
    return ids;
  }
  static kxMaxIDs FromTables(const int* both) { return FromTables(both, both + tableSize); }
  void ToTables(int* geometry, int* topology) const {
    std::copy_n(ids_, tableSize, geometry);
    std::copy_n(ids_ + tableSize, tableSize, topology);
  }
  void ToTables(int* both) const { ToTables(both, both + tableSize); }

 private:
  static int Index(kxElType type) {
    kxAssert(type >= kxElPtData && type < kxElPtData + 2 * tableSize);
    return type - kxElPtData;
  }

  int ids_[2 * tableSize] = {};
};
