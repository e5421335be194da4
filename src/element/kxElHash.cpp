#include "element/kxElHash.h"

#include <algorithm>
#include <climits>
#include <memory>
#include <new>

#include "foundation/kxCommon.h"

namespace {

kxElem* const deleted = reinterpret_cast<kxElem*>(~std::uintptr_t{0});

std::uint32_t Key(kxElType type, int id) {
  return (static_cast<std::uint32_t>(id) << 6 | static_cast<std::uint32_t>(type)) << 2;
}

// The distance between the slots that are tried for a key, 1 to 8. It has no factor in common with the size,
// so that every slot gets its turn.
unsigned Stride(unsigned home, unsigned size) {
  const unsigned stride = 8 - home % 8;
  if (stride % 3 == 0 && size % 3 == 0) return stride == 3 ? 1 : 4;
  if (stride == 5 && size % 5 == 0) return 2;
  if (stride == 7 && size % 7 == 0) return 8;
  return stride;
}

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
  return static_cast<int>(Key(type, id) % static_cast<unsigned>(size));
}

// Longer columns than needed keep the rows of a big table from competing for the same lines of the cache.
kxElHash::Table::Table(Slot* slots, int size)
    : slots(slots),
      size(size),
      column((size + 1) / 256 + (size > inlineSize ? 4 : 0)),
      reciprocal(~std::uint64_t{0} / size + 1) {}

template <class Visit>
void kxElHash::Table::ForEach(Visit visit) const {
  for (int i = 0; i < size; ++i) {
    const Slot& slot = (*this)[i];
    if (kxIsObject(slot.element)) visit(slot);
  }
}

// Walks the slots in which the element of a key may be.
class kxElHash::Probe {
 public:
  Probe(const Table& table, kxElType type, int id) : table_(table) {
    kxAssert(type >= 0 && type < 64);
    // Key % size, by two multiplications.
    const std::uint64_t fraction = table.reciprocal * Key(type, id);
    __extension__ using Wide = unsigned __int128;
    slot_ = static_cast<unsigned>(Wide{fraction} * static_cast<unsigned>(table.size) >> 64);
  }

  Slot& operator*() const { return table_[slot_]; }
  void operator++() {
    const auto size = static_cast<unsigned>(table_.size);
    if (!stride_) stride_ = Stride(slot_, size);
    if (++tried_ == size) kxErrOverflow().Throw(__FILE__, __LINE__);
    slot_ += stride_;
    if (slot_ >= size) slot_ -= size;
  }

 private:
  const Table& table_;
  unsigned slot_;
  unsigned stride_ = 0;
  unsigned tried_ = 0;
};

kxElHash::kxElHash() : table_(inline_, inlineSize) {}

kxElHash::~kxElHash() {
  if (table_.slots != inline_) delete[] table_.slots;
}

void kxElHash::Check() const {
  kxAssert(table_.size >= inlineSize && used_ >= 0 && used_ < table_.size && deleted_ >= 0);
}

kxElHash* kxElHash::Instance() const {
  kxAssert(false);
  return nullptr;
}

kxArray<kxElem*> kxElHash::Search(kxElType type) const {
  Check();
  kxArray<kxElem*> found(used_);
  int n = 0;
  table_.ForEach([&](const Slot& slot) {
    if (slot.type == type) found[n++] = slot.element;
  });
  found.Resize(n);
  return found;
}

kxElem* kxElHash::Search(kxElType type, int id) const {
  Check();
  for (Probe at(table_, type, id);; ++at) {
    const Slot& slot = *at;
    if (!slot.element) return nullptr;
    if (slot.id == id && slot.type == type) return slot.element;
  }
}

kxElHash::Slot* kxElHash::FreeSlot(kxElem* element) const {
  Check();
  kxAssert(kxIsObject(element));
  Slot* reusable = nullptr;
  for (Probe at(table_, element->ElType(), element->ElID());; ++at) {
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
    Rehash(kxFalse, nullptr, nullptr, 0);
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
  if (!slot->element && used_ + deleted_ + 1 >= table_.size) {  // the last empty slot ends every search
    Rehash(kxFalse, nullptr, nullptr, 1);
    slot = FreeSlot(element);
  }
  Fill(slot, element);
}

kxBool kxElHash::Remove(kxElem* element) {
  Check();
  kxAssert(kxIsObject(element));
  for (Probe at(table_, element->ElType(), element->ElID());; ++at) {
    Slot& slot = *at;
    if (!slot.element) return kxFalse;
    if (slot.element != element) continue;
    slot = {deleted, 0, -1};
    --used_;
    ++deleted_;
    try {
      Rehash(kxFalse, nullptr, nullptr, 0);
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
  const std::int64_t size = table_.size;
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
    std::fill_n(maxGeom, 16, 0);
    std::fill_n(maxTopo, 16, 0);
    table_.ForEach([&](const Slot& slot) {
      const int family = slot.type & 0x30;
      kxAssert(family == 0x10 || family == 0x20);
      int& max = (family == 0x10 ? maxGeom : maxTopo)[slot.type & 15];
      max = std::max(max, slot.id);
      if (clearTemp) slot.element->ClrAttr(kxAtAll, kxAtTempOnly);
    });
  }
  if (!size) return kxFalse;
  Rebuild(size);
  return kxTrue;
}

void kxElHash::Rebuild(int size) {
  Table next(nullptr, size);
  const std::size_t room = std::size_t{256} * next.column;
  std::unique_ptr<Slot[]> slots(new (std::nothrow) Slot[room]());
  if (!slots) kxErrNoMemory().Throw(__FILE__, __LINE__);
  next.slots = slots.get();
  int moved = 0;
  table_.ForEach([&](const Slot& slot) {
    Probe at(next, static_cast<kxElType>(slot.type), slot.id);
    while ((*at).element) ++at;
    *at = slot;
    ++moved;
  });
  kxAssert(moved == used_);

  if (table_.slots != inline_) delete[] table_.slots;
  if (size == inlineSize) {
    std::copy_n(next.slots, room, inline_);
    next.slots = inline_;
  } else {
    slots.release();
  }
  table_ = next;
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
