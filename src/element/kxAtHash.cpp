#include "element/kxAtHash.h"

#include <cstring>
#include <new>

#include "element/kxAtData.h"

namespace {

constexpr int fixedLength = 8;  // what tells fixed names apart

kxAtData* Deleted() { return reinterpret_cast<kxAtData*>(~std::uintptr_t{0}); }

bool IsSameName(const char* a, const char* b) {
  if (kxAtData::IsUser(a)) return !std::strcmp(a, b);
  if (std::memcmp(a, b, fixedLength)) return false;
  kxAssert(!std::strcmp(a, b));
  return true;
}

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
  if (slots_ != inline_) kxInDestructor([this] { delete[] slots_; });
}

kxBool kxAtHash::HasTemp() const { return TstFlag(0x80) != 0; }

int kxAtHash::KeyNum(const char* name, int size) const {
  kxAssert(size >= inlineSlots);
  if (kxAtData::IsUser(name)) {
    int h = 0;
    for (const char* c = name; *c; ++c) h = (h * 256 + static_cast<unsigned char>(*c)) % size;
    return h;
  }
  std::uint32_t words[2];
  std::memcpy(words, name, sizeof words);
  const std::uint32_t n = static_cast<std::uint32_t>(size);
  return static_cast<int>((((words[0] % n) << 16) + words[1]) % n);
}

// The slot with the attribute of a name; else null and, in free, the first slot that can take it.
kxAtHash::Slot* kxAtHash::Find(const char* name, Slot** free) const {
  const int capacity = Capacity();
  kxAssert(capacity >= inlineSlots && count_ >= 0 && count_ < capacity && deleted_ >= 0);
  kxAssert(kxAtData::IsUser(name) || std::strlen(name) >= fixedLength);
  *free = nullptr;
  int i = KeyNum(name, capacity);
  for (int probes = 0; probes < capacity; ++probes) {
    Slot& slot = slots_[i];
    if (kxIsObject<kxAtData>(slot)) {
      if (IsSameName(name, slot->AtName())) return &slot;
    } else {
      if (!*free) *free = &slot;
      if (!slot) return nullptr;
    }
    if (++i == capacity) i = 0;
  }
  kxErrOverflow().Throw(__FILE__, __LINE__);
}

kxPtr<kxAtData> kxAtHash::Search(const char* name) const {
  Slot* free;
  const Slot* const slot = Find(name, &free);
  return slot ? *slot : Slot();
}

kxPtr<kxAtData> kxAtHash::Insert(const kxPtr<kxAtData>& attribute) {
  kxAssert(kxIsObject<kxAtData>(attribute));
  Slot* free;
  if (Slot* const slot = Find(attribute->AtName(), &free)) {
    Slot former = *slot;
    *slot = attribute;
    return former;
  }
  const bool wasDeleted = *free != nullptr;
  *free = attribute;
  ++count_;
  if (wasDeleted) {
    --deleted_;
    return nullptr;
  }
  try {
    Rehash();
  } catch (...) {
    *free = nullptr;
    --count_;
    throw;
  }
  return nullptr;
}

kxPtr<kxAtData> kxAtHash::Remove(const char* name) {
  Slot* free;
  Slot* const slot = Find(name, &free);
  if (!slot) return nullptr;
  Slot removed = *slot;
  *slot = Deleted();
  --count_;
  ++deleted_;
  try {
    Rehash();
  } catch (const NIMResourceError&) {  // the old slots serve as well
  }
  return removed;
}

kxArray<kxPtr<kxAtData>> kxAtHash::GetAll() const {
  kxArray<Slot> all(count_);
  int n = 0;
  for (int i = 0; i < Capacity(); ++i)
    if (kxIsObject<kxAtData>(slots_[i])) all[n++] = slots_[i];
  kxAssert(n == count_);
  return all;
}

// Full tables, deleted slots counted, and tables that are nearly empty get the size for three slots an entry.
kxBool kxAtHash::Rehash() {
  const int capacity = Capacity();
  const int size = std::max(kxCommon::AlcSize(3 * count_) - 1, inlineSlots);
  const bool isFull = (count_ + deleted_) * 3 >= capacity * 2;
  if (isFull ? size == capacity && deleted_ == 0 : count_ * 6 >= capacity || size == capacity) return kxFalse;

  Slot few[inlineSlots];
  Slot* const fresh = size > inlineSlots ? new (std::nothrow) Slot[size] : few;
  if (!fresh) kxErrNoMemory().Throw(__FILE__, __LINE__);
  for (int i = 0; i < capacity; ++i) {
    if (!kxIsObject<kxAtData>(slots_[i])) continue;
    int at = KeyNum(slots_[i]->AtName(), size);
    while (fresh[at]) at = at + 1 == size ? 0 : at + 1;
    fresh[at] = std::move(slots_[i]);
  }
  if (slots_ != inline_) delete[] slots_;
  if (fresh == few) std::move(few, few + inlineSlots, inline_);
  slots_ = fresh == few ? inline_ : fresh;
  SetCnt(static_cast<unsigned>(size));
  deleted_ = 0;
  return kxTrue;
}
