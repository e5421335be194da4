// Finds the elements of a model by element type and ID.
#pragma once

#include "element/kxMaxIDs.h"

// Open addressing over element pointers, which it doesn't own. The first 4095 slots are inside the object. An
// element's type and ID must not change while it is in a hash.
//
// IDs are issued one after the other, so 64 successive ones share a group of slots: what was made together is
// found together in memory. When its slot is taken, an element goes to the next group.
class kxElHash : public kxMemory {
  KX_EDITORS
  friend class kxModel;
  friend class kxWorld;

 public:
  kxElHash(const kxElHash&) = delete;
  kxElHash& operator=(const kxElHash&) = delete;
  ~kxElHash() override;

  static void* operator new(std::size_t size);
  static void operator delete(void* block, std::size_t size);
  static void DelList();

  virtual kxElHash* Instance() const;
  virtual kxArray<kxElem*> Search(kxElType type) const;  // in the order of KeyNum
  virtual kxElem* Search(kxElType type, int id) const;   // null when absent
  virtual kxBool Insert(kxElem* element);                // false when it is there already
  virtual void Append(kxElem* element);    // a new element, after a Rehash that made room for it
  virtual kxBool Remove(kxElem* element);  // false when absent

  // Rebuilds the table when its load calls for it, with room for extra elements. With the two tables of 16
  // entries it visits every element: it collects the highest ID of each type (index: type & 15) and, when
  // asked, removes the temporary attributes. Returns whether the table was rebuilt.
  virtual kxBool Rehash(kxBool clearTemp, int* maxGeom, int* maxTopo, int extra);

  kxMaxIDs InUse(kxBool clearTemp);  // the highest IDs, by that pass

  static int KeyNum(kxElType type, int id, int size);  // 0 to size - 1

 protected:
  kxElHash();

 private:
  static constexpr int inlineSize = 4095;

  struct Slot {
    kxElem* element;  // null: empty; all ones: deleted
    std::int32_t id;
    std::int32_t type;
  };
  class Probe;

  void Check() const;
  template <class Visit>
  void ForEach(Visit visit) const {
    if (used_ == 0) return;
    for (int i = 0; i <= size_; ++i)
      if (kxIsObject(slots_[i].element)) visit(slots_[i]);
  }
  Slot* FreeSlot(kxElem* element) const;  // null when the element is there already
  void Fill(Slot* slot, kxElem* element);
  int WantedSize(int extra) const;
  void Rebuild(int size);

  std::int32_t size_ = inlineSize;  // one less than there are slots
  Slot* slots_ = inline_;
  std::int32_t used_ = 0;
  std::int32_t deleted_ = 0;
  Slot inline_[inlineSize + 1] = {};

  static kxMemList memList;
};

class kxElHashUser final : public kxElHash {  // of a model
 public:
  kxElHashUser() = default;
};

class kxElHashWld final : public kxElHash {  // of the world: its models by model ID
 public:
  kxElHashWld() = default;
};

class kxElHashStub final : public kxElHash {  // of a model that keeps no index: stores nothing
 public:
  kxElHashStub() = default;
  kxElHash* Instance() const override { return new kxElHashStub; }
  kxArray<kxElem*> Search(kxElType type) const override;
  kxElem* Search(kxElType type, int id) const override;
  kxBool Insert(kxElem*) override { return kxFalse; }
  void Append(kxElem*) override {}
  kxBool Remove(kxElem*) override { return kxFalse; }
  kxBool Rehash(kxBool clearTemp, int* maxGeom, int* maxTopo, int extra) override;
};
