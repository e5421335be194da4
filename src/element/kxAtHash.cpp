#include "element/kxAtHash.h"

#include <algorithm>
#include <cstring>
#include <new>

#include "element/kxAtData.h"
#include "foundation/kxCommon.h"

namespace {

kxAtData* const deleted = reinterpret_cast<kxAtData*>(~std::uintptr_t{0});

// A name that is looked for.
class Key {
 public:
  explicit Key(const char* name) : name_(name), isUser_(kxAtData::IsUser(name)) {
    if (isUser_) return;
    for (int i = 0; i < 8; ++i) kxAssert(name[i] != 0);
    std::memcpy(words_, name, sizeof words_);
  }

  bool Is(const char* other) const {
    if (isUser_) return !std::strcmp(name_, other);
    if (std::memcmp(words_, other, sizeof words_)) return false;  // every attribute's name has that much room
    kxAssert(!std::strcmp(name_ + 8, other + 8));
    return true;
  }

  unsigned Home(unsigned size) const {
    if (!isUser_) return (((words_[0] % size) << 16) + words_[1]) % size;
    // The name as one number to the base 256, reduced whenever it gets too long.
    std::uint64_t number = 0;
    for (const char* c = name_; *c; ++c) {
      if (number >> 56) number %= size;
      number = number << 8 | static_cast<unsigned char>(*c);
    }
    return static_cast<unsigned>(number % size);
  }

 private:
  const char* name_;
  bool isUser_;
  std::uint32_t words_[2];
};

}  // namespace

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
  // Most tables have seven slots, and dividing by a constant is fast.
  int i = static_cast<int>(capacity == inlineSlots ? key.Home(inlineSlots) : key.Home(capacity));
  for (int n = 0; n < capacity; ++n) {
    Slot& slot = slots_[i];
    if (!slot) {
      *found = false;
      return free ? free : &slot;
    }
    if (slot == deleted) {
      if (!free) free = &slot;
    } else if (key.Is(slot->AtName())) {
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
