// The table of attributes by name: one on each element that has attributes, and the world's registry.
#pragma once

#include <cstdint>

#include "element/kxElem.h"

// Open addressing with linear probing and deleted markers, starting with seven slots inside the object. Fixed
// names are hashed and compared by their first eight characters. The header word holds the capacity in its
// count and, in its marker bit, whether an attribute with a temporary name may be in the table.
class kxAtHash : public kxMemory {
  KX_EDITORS
  friend class kxElem;
  friend class kxWorld;

 public:
  kxAtHash(const kxAtHash&) = delete;
  kxAtHash& operator=(const kxAtHash&) = delete;

  static void* operator new(std::size_t size);
  static void operator delete(void* block, std::size_t size);
  static void DelList();

 protected:
  kxAtHash();
  ~kxAtHash() override;

  int AtNum() const { return count_; }
  kxBool HasTemp() const { return TstFlag(0x80) != 0; }
  void SetTemp() { SetBit(); }
  void ClrTemp() { ClrBit(); }

  kxPtr<kxAtData> Search(const char* name) const;            // null when absent
  kxPtr<kxAtData> Insert(const kxPtr<kxAtData>& attribute);  // returns the one it replaced
  kxPtr<kxAtData> Remove(const char* name);
  kxArray<kxPtr<kxAtData>> GetAll() const;  // in slot order
  kxBool Rehash();                          // true when the slots were rebuilt

 private:
  using Slot = kxPtr<kxAtData>;
  class Key;
  static constexpr int inlineSlots = 7;

  static int KeyNum(const char* name, int size);
  int CheckedCapacity() const;
  Slot* Locate(const char* name, bool* found) const;

  Slot* slots_;
  std::int32_t count_ = 0;
  std::int32_t deleted_ = 0;
  Slot inline_[inlineSlots];

  static kxMemList memList;
};
