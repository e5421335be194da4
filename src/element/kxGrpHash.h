// The member sets of a group.
#pragma once

#include <cstdint>

#include "element/kxElem.h"
#include "foundation/kxList.h"

class kxGroup;
class kxShell;

// An ordered set of groups or shells, which it doesn't own. Up to four members it is a plain array. From five
// on an index by element ID is added, and links keep the order: new members go to the end of the array
// wherever they belong, and removed ones leave holes until the next rebuild. In sorted form, told by the
// marker bit of the header word, it is an array in ID order. A set holds an ID once. An operation that raises
// has changed nothing.
class kxGrpHash : public kxMemory {
  KX_EDITORS
  friend class kxGroup;

 public:
  kxGrpHash(const kxGrpHash&) = delete;
  kxGrpHash& operator=(const kxGrpHash&) = delete;

  static void* operator new(std::size_t size);
  static void operator delete(void* block, std::size_t size);
  static void DelList();

 protected:
  explicit kxGrpHash(kxBool sorted);
  ~kxGrpHash() override;

  // Positions are indices into the member array; -1: none. Of an absent ID in sorted form: where it would go.
  kxTpElem* Search(int id, int* pos) const;
  // Before another member, or at the end when that is null. False when the member is there already.
  kxBool Insert(kxTpElem* member, kxTpElem* before);
  kxBool Remove(kxTpElem* member, kxTpElem** next);  // next: the member that followed it
  void Rekey();                                      // after a change of the members' IDs
  kxBool Rehash();  // fits the index to the number of members; true when it was rebuilt or dropped

  int GrpNum() const { return HasIndex() ? live_ : members_.Size(); }
  int ShlNum() const { return GrpNum(); }
  kxGroup* TopGrp(int* pos) const;
  kxGroup* EndGrp(int* pos) const;
  kxGroup* NextGrp(int pos, int* next) const;
  kxGroup* PrevGrp(int pos, int* prev) const;
  kxShell* TopShl(int* pos) const;
  kxShell* EndShl(int* pos) const;
  kxShell* NextShl(int pos, int* next) const;
  kxShell* PrevShl(int pos, int* prev) const;
  kxArray<kxGroup*> AllGrp() const;
  kxArray<kxShell*> AllShl() const;

  static int KeyNum(int id, int size);

 private:
  // The neighbours of a place in the order of the set. Position k is place k + 1, and place 0 lies before the
  // first member and behind the last.
  struct Links {
    std::int32_t prev, next;
  };

  bool IsSorted() const { return TstFlag(0x80) != 0; }
  bool HasIndex() const { return index_.Size() != 0; }
  void CheckState() const;
  int FindSlot(int id, int* free) const;
  // The next member in a direction. From position -1 that is the first one forwards, and the last one
  // backwards.
  kxTpElem* Step(int pos, int direction, int* found) const;
  kxTpElem* After(int pos, int direction, int* found) const;
  template <class T>
  kxArray<T*> All(kxElType type) const;
  kxArray<kxTpElem*> Packed() const;
  static void Fill(const kxIntAry& index, const kxArray<kxTpElem*>& members);
  void Tidy();

  kxIntAry index_;            // open addressing; 0 empty, -1 deleted, k > 0: the member in place k
  std::int32_t live_ = 0;     // members, while there is an index
  std::int32_t deleted_ = 0;  // deleted slots of the index
  kxArray<kxTpElem*> members_;
  kxList<Links> links_;  // by place, while there is an index

  static kxMemList memList;
};
