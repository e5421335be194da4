#include "element/kxAtHash.h"

#include <algorithm>
#include <cstring>
#include <new>

#include "element/kxAtData.h"
#include "foundation/kxCommon.h"

namespace {

kxAtData* const deleted = reinterpret_cast<kxAtData*>(~std::uintptr_t{0});

constexpr unsigned largeTable = 1024;  // slots: beyond so many, names are scattered

}  // namespace

// A name that is looked for. Its first eight characters, filled up with zeros, are compared as one word.
class kxAtHash::Key {
 public:
  explicit Key(const char* name) : name_(name), start_(Start(name)) {}

  bool Is(const kxAtData* attribute) const {
    if (attribute->NameStart() != start_) return false;
    if (!(start_ >> 56)) return true;  // that was all of it
    const char* a = name_ + 8;
    const char* b = attribute->AtName() + 8;
    while (*a && *a == *b) ++a, ++b;
    kxAssert(*a == *b || kxAtData::IsUser(name_));
    return *a == *b;
  }

  // Names that count up have neighbouring numbers; in a large table they would form one long run.
  unsigned Home(unsigned size) const {
    constexpr std::uint64_t goldenRatio = 0x9E3779B97F4A7C15;
    const std::uint64_t number = Number(size);
    return static_cast<unsigned>((size > largeTable ? number * goldenRatio >> 32 : number) % size);
  }

 private:
  std::uint64_t Number(unsigned size) const {
    if (!kxAtData::IsUser(name_)) {
      const auto first = static_cast<std::uint32_t>(start_);
      const auto second = static_cast<std::uint32_t>(start_ >> 32);
      return ((first % size) << 16) + second;
    }
    // The name as one number to the base 256, reduced whenever it gets too long.
    std::uint64_t number = 0;
    for (const char* c = name_; *c; ++c) {
      if (number >> 56) number %= size;
      number = number << 8 | static_cast<unsigned char>(*c);
    }
    return number;
  }

  static std::uint64_t Start(const char* name) {
    kxAssert(name != nullptr);
    int length = 0;
    while (length < 8 && name[length]) ++length;
    std::uint64_t start = 0;
    if (length == 8) [[likely]] {
      std::memcpy(&start, name, 8);
      return start;
    }
    kxAssert(kxAtData::IsUser(name));
    while (length--) start = start << 8 | static_cast<unsigned char>(name[length]);
    return start;
  }

  const char* name_;
  std::uint64_t start_;
};

constinit kxMemory::kxMemList kxAtHash::memList;

void* kxAtHash::operator new(std::size_t size) {
  kxAssert(size != 0);
  return OpNew(size, &memList);
}
void kxAtHash::operator delete(void* block, std::size_t) { OpDelete(block, &memList); }
void kxAtHash::DelList() { OpDelList(&memList); }

kxAtHash::kxAtHash() : slots_(inline_) { SetCnt(inlineSlots); }

kxAtHash::~kxAtHash() {
  if (slots_ != inline_) delete[] slots_;
}

int kxAtHash::KeyNum(const char* name, int size) {
  kxAssert(size >= inlineSlots);
  return static_cast<int>(Key(name).Home(static_cast<unsigned>(size)));
}

// Finds the slot of a name or, when it is absent, the one that a new attribute would take.
kxAtHash::Slot* kxAtHash::Locate(const char* name, bool* found) const {
  const int capacity = CheckedCapacity();
  const Key key(name);
  Slot* free = nullptr;
  int i = static_cast<int>(key.Home(static_cast<unsigned>(capacity)));
  for (int n = 0; n < capacity; ++n) {
    Slot& slot = slots_[i];
    if (!slot) {
      *found = false;
      return free ? free : &slot;
    }
    if (slot == deleted) {
      if (!free) free = &slot;
    } else if (key.Is(slot)) {
      *found = true;
      return &slot;
    }
    if (++i == capacity) i = 0;
  }
  kxErrOverflow().Throw(__FILE__, __LINE__);
}

int kxAtHash::CheckedCapacity() const {
  const int capacity = static_cast<int>(GetCnt());
  kxAssert(capacity >= inlineSlots && count_ >= 0 && count_ < capacity && deleted_ >= 0);
  return capacity;
}

kxPtr<kxAtData> kxAtHash::Search(const char* name) const {
  if (slots_ == inline_) {  // a few names are compared faster than one is hashed
    const Key key(name);
#pragma GCC unroll 7
    for (const Slot& slot : inline_)
      if (kxIsObject<kxAtData>(slot) && key.Is(slot)) return slot;
    return nullptr;
  }
  bool found;
  const Slot* const slot = Locate(name, &found);
  return found ? *slot : nullptr;
}

kxPtr<kxAtData> kxAtHash::Insert(const kxPtr<kxAtData>& attribute) {
  kxAssert(kxIsObject<kxAtData>(attribute));
  bool found;
  Slot* const slot = Locate(attribute->AtName(), &found);
  if (found) return std::exchange(*slot, attribute);
  const bool wasEmpty = !*slot;
  *slot = attribute;
  ++count_;
  if (!wasEmpty) {
    --deleted_;
    return nullptr;
  }
  try {
    Rehash();
  } catch (...) {
    *slot = nullptr;
    --count_;
    throw;
  }
  return nullptr;
}

kxPtr<kxAtData> kxAtHash::Remove(const char* name) {
  bool found;
  Slot* const slot = Locate(name, &found);
  if (!found) return nullptr;
  const kxPtr<kxAtData> removed = std::exchange(*slot, Slot(deleted));
  --count_;
  ++deleted_;
  try {
    Rehash();
  } catch (const NIMResourceError&) {
    // The table stays large.
  }
  return removed;
}

kxArray<kxPtr<kxAtData>> kxAtHash::GetAll() const {
  const int capacity = CheckedCapacity();
  kxArray<Slot> all(count_);
  std::copy_if(slots_, slots_ + capacity, all.Data(),
               [](const Slot& slot) { return kxIsObject<kxAtData>(slot); });
  return all;
}

kxBool kxAtHash::Rehash() {
  const int capacity = CheckedCapacity();
  const bool full = (count_ + deleted_) * 3 >= capacity * 2;
  if (!full && count_ * 6 >= capacity) return kxFalse;
  const int size = std::max(kxCommon::AlcSize(3 * count_) - 1, inlineSlots);
  if (size == capacity && !(full && deleted_)) return kxFalse;

  const kxArray<Slot> all = GetAll();
  Slot* const slots = size > inlineSlots ? new (std::nothrow) Slot[size] : inline_;
  if (!slots) kxErrNoMemory().Throw(__FILE__, __LINE__);
  if (slots_ != inline_) delete[] slots_;
  std::fill_n(inline_, inlineSlots, Slot());
  slots_ = slots;
  SetCnt(static_cast<unsigned>(size));
  deleted_ = 0;
  for (const Slot& attribute : all) {
    bool found;
    Slot* const slot = Locate(attribute->AtName(), &found);
    kxAssert(!found);
    *slot = attribute;
  }
  return kxTrue;
}
