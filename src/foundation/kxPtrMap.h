// A table that keeps a plain value for each of some objects: what one call knows about elements.
#pragma once

#include <bit>
#include <cstdint>
#include <utility>

#include "foundation/kxList.h"

// Open addressing in one block, at most half full. Null is no key. Adding a key may move the values.
template <class Key, class Value>
class kxPtrMap {
 public:
  void Reserve(std::size_t keys) {
    if (2 * keys > slots_.size()) Rebuild(std::bit_ceil(2 * keys));
  }

  Value& operator[](const Key* key) {  // a new key gets the default value
    Reserve(size_ + 1);
    Slot& slot = slots_[Place(key)];
    size_ += !std::exchange(slot.key, key);
    return slot.value;
  }

  const Value* Find(const Key* key) const {  // null when absent
    if (size_ == 0) return nullptr;
    const Slot& slot = slots_[Place(key)];
    return slot.key ? &slot.value : nullptr;
  }

 private:
  struct Slot {
    const Key* key = nullptr;
    Value value{};
  };

  // The key's slot, or the empty one where it belongs. Multiplying by 2^64 over the golden ratio spreads the
  // address into the high bits.
  std::size_t Place(const Key* key) const {
    const std::uint64_t mixed = reinterpret_cast<std::uintptr_t>(key) * 0x9e3779b97f4a7c15;
    std::size_t i = mixed >> (64 - std::countr_zero(slots_.size()));
    while (slots_[i].key && slots_[i].key != key) i = (i + 1) & (slots_.size() - 1);
    return i;
  }

  void Rebuild(std::size_t room) {
    for (const Slot& slot : std::exchange(slots_, kxList<Slot>(room))) {
      if (slot.key) slots_[Place(slot.key)] = slot;
    }
  }

  kxList<Slot> slots_;
  std::size_t size_ = 0;
};
