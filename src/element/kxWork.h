// The map of the sixteen work bits that every element has (kxMemory::SetWork), and the guard of the visit
// mark.
//
//   bit     all elements   model       shell     face        curve, surface   curve data     surface data
//   0       visited
//   1       changed        newGroups                                          hiddenCircle   keptBox
//   2                                  noTopo    hasNormal   derived
//   3                                  special               derived, placed
//   4-7                                                      guards
//   8-15    handed out by kxWorld::RsvWork
#pragma once

#include "element/kxElem.h"

namespace kxWork {

// clang-format off
inline constexpr int visited = 0x1;       // see kxVisit; hosts set it through kxBasic::SetWorkShl and its like
inline constexpr int changed = 0x2;       // topology that was made or changed; not groups, nor for a link to one

inline constexpr int newGroups = 0x2;     // a group was made or killed
inline constexpr int noTopo = 0x4;        // points only
inline constexpr int special = 0x8;       // boundary curves, or patches with any number of sides
inline constexpr int hasNormal = 0x4;     // "F!OutNrm" holds the normal of the outer loop
inline constexpr int derived = 0xC;       // all that was worked out from the geometry
inline constexpr int placed = 0x8;        // the part of it that hangs on attributes which follow transforms
inline constexpr int guards = 0xF0;       // how many guards hold the data of an Auto handle
inline constexpr int hiddenCircle = 0x2;  // the exact circle is set aside while a surface is built
inline constexpr int keptBox = 0x2;       // a patch keeps its box in an attribute

inline constexpr int reservable = 0xFF00;
// clang-format on

}  // namespace kxWork

// One walk that marks the elements it has visited. It is given what takes the mark off all that it can reach,
// and calls that before it starts and however it ends. There is one mark only: walks can nest when they meet
// different elements, and not otherwise.
//
//   const kxVisit visit([shell] { kxRing::ForEach(shell->TopEd(), kxUnmark); });
//   if (kxFirstVisit(edge)) ...
template <class Unmark>
class kxVisit {
 public:
  explicit kxVisit(Unmark unmark) : unmark_(unmark) { unmark_(); }
  kxVisit(const kxVisit&) = delete;
  kxVisit& operator=(const kxVisit&) = delete;
  ~kxVisit() { unmark_(); }

 private:
  Unmark unmark_;
};

inline bool kxIsVisited(const kxElem* element) { return element->TstWork(kxWork::visited) != 0; }
inline void kxUnmark(kxElem* element) { element->ClrWork(kxWork::visited); }
// Marks the element; false when it was marked.
inline bool kxFirstVisit(kxElem* element) {
  if (kxIsVisited(element)) return false;
  element->SetWork(kxWork::visited);
  return true;
}
