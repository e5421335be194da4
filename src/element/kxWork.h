// The map of the sixteen work bits that every element has (kxMemory::SetWork), and the guard of the visit
// mark.
//
//   bit     all elements   model         shell     face        curve, surface   curve data
//   0       visited
//   1       changed        newGroups                                            hiddenCircle
//   2                                    noTopo    hasNormal   \ derived
//   3                                    special               /
//   4-7                                                        guards
//   8-15    handed out by kxWorld::RsvWork
#pragma once

#include "element/kxElem.h"

namespace kxWork {

inline constexpr int visited = 0x1;  // see kxVisit; hosts set it through kxBasic::SetWorkShl and its like
inline constexpr int changed =
    0x2;  // of topology that was made or changed; never of groups, nor for a link to one

inline constexpr int newGroups = 0x2;  // of a model: a group was made or killed
inline constexpr int noTopo = 0x4;     // of a shell: points only
inline constexpr int special = 0x8;    // of a shell: boundary curves, or patches with any number of sides
inline constexpr int hasNormal = 0x4;  // of a face: "F!OutNrm" holds the normal of its outer loop
inline constexpr int placed =
    0x8;  // of a curve or surface: worked out from attributes that follow transforms
inline constexpr int derived = 0xC;  // of a curve or surface: all that was worked out from its geometry
inline constexpr int guards = 0xF0;  // of an Auto curve or surface: how many guards hold its data
inline constexpr int hiddenCircle =
    0x2;  // of curve data: its exact circle is set aside while a surface is built

inline constexpr int reservable = 0xFF00;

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
