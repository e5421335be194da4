// The member sets of a group.
#pragma once

#include <cstdint>

#include "element/kxElem.h"

class kxGroup;
class kxShell;

// An ordered set of groups or shells. Up to four members it is a plain array; from five on a hash index by
// element ID is added, and removals leave holes in the array until the next rebuild. In sorted form it is an
// array in ID order, searched by bisection. The header word holds the index size in its count and the form in
// its marker bit.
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
  kxBool Insert(kxTpElem* member,
                kxTpElem* before);  // before null: at the end; false when it is there already
  kxBool Remove(kxTpElem* member, kxTpElem** next);  // next: the member that followed it
  kxBool Rehash();

  int GrpNum() const;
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
  bool IsSorted() const;
  int TableSize() const { return static_cast<int>(GetCnt()); }
  void CheckState(bool inRemoval = false) const;
  kxTpElem* Step(int pos, int direction, int* found) const;  // the nearest member from pos on, past holes

  std::int32_t* table_ = nullptr;  // 0 empty, -1 deleted, k > 0: the member at position k - 1
  std::int32_t live_ = 0;
  std::int32_t deleted_ = 0;
  kxArray<kxTpElem*> members_;

  static kxMemList memList;
};
