#include "element/kxElHash.h"

#include <algorithm>
#include <climits>
#include <memory>
#include <new>

#include "foundation/kxCommon.h"

namespace {

kxElem* const deleted = reinterpret_cast<kxElem*>(~std::uintptr_t{0});

}  // namespace

constinit kxMemory::kxMemList kxElHash::memList;

void* kxElHash::operator new(std::size_t size) {
  kxAssert(size != 0);
  return OpNew(size, &memList);
}
void kxElHash::operator delete(void* block, std::size_t) { OpDelete(block, &memList); }
void kxElHash::DelList() { OpDelList(&memList); }

int kxElHash::KeyNum(kxElType type, int id, int size) {
  kxAssert(size >= inlineSize);
  const std::uint32_t key = (static_cast<std::uint32_t>(id) << 6 | static_cast<std::uint32_t>(type)) << 2;
  return static_cast<int>(key % static_cast<std::uint32_t>(size));
}

// Walks the slots in which the element of a type and ID may be.
class kxElHash::Probe {
 public:
  Probe(Slot* slots, int size, kxElType type, int id) : slots_(slots), size_(size) {
    constexpr std::uint64_t golden = 0x9E3779B97F4A7C15;  // spreads successive groups evenly
    const auto number = static_cast<std::uint32_t>(id);
    const std::uint64_t group = static_cast<std::uint64_t>(type) << 32 | number / groupSize;
    const std::uint64_t groups = (size_ + 1) / groupSize;
    at_ = static_cast<std::uint32_t>((group * golden >> 32) * groups >> 32) * groupSize + number % groupSize;
  }

  Slot& operator*() const { return slots_[at_]; }
  // From group to group at first; then slot by slot, so that none is left out.
  void operator++() {
    at_ += ++passed_ < 64 ? groupSize + 1 : 1;
    if (at_ > size_) at_ -= size_ + 1;
    if (passed_ > size_ + 64) kxErrOverflow().Throw(__FILE__, __LINE__);
  }

 private:
  static constexpr std::uint32_t groupSize = 64;

  Slot* slots_;
  std::uint32_t size_;
  std::uint32_t at_;
  std::uint32_t passed_ = 0;
};

kxElHash::kxElHash() = default;

kxElHash::~kxElHash() {
  if (slots_ != inline_) delete[] slots_;
}

void kxElHash::Check() const {
  kxAssert(size_ >= inlineSize && used_ >= 0 && used_ < size_ && deleted_ >= 0);
}

kxElHash* kxElHash::Instance() const {
  kxAssert(false);
  return nullptr;
}

kxArray<kxElem*> kxElHash::Search(kxElType type) const {
  Check();
  kxArray<kxElem*> found(used_);
  int n = 0;
  ForEach([&](const Slot& slot) {
    if (slot.type == type) found[n++] = slot.element;
  });
  found.Resize(n);
  std::sort(found.begin(), found.end(), [this, type](const kxElem* a, const kxElem* b) {
    const int keyA = KeyNum(type, a->ElID(), size_);
    const int keyB = KeyNum(type, b->ElID(), size_);
    return keyA != keyB ? keyA < keyB : a->ElID() < b->ElID();
  });
  return found;
}

kxElem* kxElHash::Search(kxElType type, int id) const {
  Check();
  for (Probe at(slots_, size_, type, id);; ++at) {
    const Slot& slot = *at;
    if (!slot.element) return nullptr;
    if (slot.id == id && slot.type == type) return slot.element;
  }
}

kxElHash::Slot* kxElHash::FreeSlot(kxElem* element) const {
  Check();
  kxAssert(kxIsObject(element));
  Slot* reusable = nullptr;
  for (Probe at(slots_, size_, element->ElType(), element->ElID());; ++at) {
    Slot& slot = *at;
    if (!slot.element) return reusable ? reusable : &slot;
    if (slot.element == element) return nullptr;
    if (slot.element == deleted && !reusable) reusable = &slot;
  }
}

void kxElHash::Fill(Slot* slot, kxElem* element) {
  if (slot->element) --deleted_;
  ++used_;
  *slot = {element, element->ElID(), element->ElType()};
}

kxBool kxElHash::Insert(kxElem* element) {
  Slot* const slot = FreeSlot(element);
  if (!slot) return kxFalse;
  const bool wasEmpty = !slot->element;
  Fill(slot, element);
  if (!wasEmpty) return kxTrue;
  try {
    if (const int size = WantedSize(0)) Rebuild(size);
  } catch (...) {
    *slot = {};
    --used_;
    throw;
  }
  return kxTrue;
}

void kxElHash::Append(kxElem* element) {
  Slot* slot = FreeSlot(element);
  kxAssert(slot != nullptr);
  if (!slot->element && used_ + deleted_ + 1 >= size_) {  // the last empty slot ends every search
    Rehash(kxFalse, nullptr, nullptr, 1);
    slot = FreeSlot(element);
  }
  Fill(slot, element);
}

kxBool kxElHash::Remove(kxElem* element) {
  Check();
  kxAssert(kxIsObject(element));
  for (Probe at(slots_, size_, element->ElType(), element->ElID());; ++at) {
    Slot& slot = *at;
    if (!slot.element) return kxFalse;
    if (slot.element != element) continue;
    slot = {deleted, 0, -1};
    --used_;
    ++deleted_;
    try {
      if (const int size = WantedSize(0)) Rebuild(size);
    } catch (const NIMResourceError&) {
      // The table stays large.
    }
    return kxTrue;
  }
}

// The size to rebuild the table at; 0 while its load is between 1/6 and 2/3. Deleted slots count as load when
// it is too high, and a rebuild at the same size purges them.
int kxElHash::WantedSize(int extra) const {
  const std::int64_t wanted = std::int64_t{used_} + extra;
  const std::int64_t size = size_;
  const bool full = (deleted_ + wanted) * 3 >= size * 2;
  if (!full && wanted * 6 >= size) return 0;
  if (wanted * 3 > INT_MAX) kxErrNoMemory().Throw(__FILE__, __LINE__);
  const int fit = std::max(kxCommon::AlcSize(static_cast<int>(wanted * 3)) - 1, inlineSize);
  return fit != size || (full && deleted_) ? fit : 0;
}

kxBool kxElHash::Rehash(kxBool clearTemp, int* maxGeom, int* maxTopo, int extra) {
  Check();
  kxAssert(!maxGeom == !maxTopo && extra >= 0);
  const int size = WantedSize(extra);
  if (maxGeom) {
    kxMaxIDs highest;
    ForEach([&](const Slot& slot) {
      int& max = highest[static_cast<kxElType>(slot.type)];
      max = std::max(max, slot.id);
      if (clearTemp) slot.element->ClrAttr(kxAtAll, kxAtTempOnly);
    });
    highest.ToTables(maxGeom, maxTopo);
  }
  if (!size) return kxFalse;
  Rebuild(size);
  return kxTrue;
}

kxMaxIDs kxElHash::InUse(kxBool clearTemp) {
  int geometry[kxMaxIDs::tableSize], topology[kxMaxIDs::tableSize];
  Rehash(clearTemp, geometry, topology, 0);
  return kxMaxIDs::FromTables(geometry, topology);
}

void kxElHash::Rebuild(int size) {
  std::unique_ptr<Slot[]> fresh(new (std::nothrow) Slot[size + 1]());
  if (!fresh) kxErrNoMemory().Throw(__FILE__, __LINE__);
  int moved = 0;
  ForEach([&](const Slot& slot) {
    Probe at(fresh.get(), size, static_cast<kxElType>(slot.type), slot.id);
    while ((*at).element) ++at;
    *at = slot;
    ++moved;
  });
  kxAssert(moved == used_);

  if (slots_ != inline_) delete[] slots_;
  if (size == inlineSize) {
    std::copy_n(fresh.get(), size + 1, inline_);
    slots_ = inline_;
  } else {
    slots_ = fresh.release();
  }
  size_ = size;
  deleted_ = 0;
}

kxArray<kxElem*> kxElHashStub::Search(kxElType) const {
  kxAssert(false);
  return {};
}
kxElem* kxElHashStub::Search(kxElType, int) const {
  kxAssert(false);
  return nullptr;
}
kxBool kxElHashStub::Rehash(kxBool, int*, int*, int) {
  kxAssert(false);
  return kxFalse;
}
