#include "element/kxElHash.h"

#include <new>

namespace {

kxElem* const deletedMark = reinterpret_cast<kxElem*>(~std::uintptr_t{0});

}  // namespace

constinit kxMemory::kxMemList kxElHash::memList;

void* kxElHash::operator new(std::size_t size) {
  kxAssert(size != 0);
  return OpNew(size, &memList);
}
void kxElHash::operator delete(void* block, std::size_t) { OpDelete(block, &memList); }
void kxElHash::DelList() { OpDelList(&memList); }

// The slots that a key can be in, one after the other: every slot once, since the step has no common factor
// with the size, which is odd.
class kxElHash::Probe {
 public:
  Probe(int key, int size) : at_(key), step_(8 - key % 8), left_(size), size_(size) {
    if (step_ == 3 && size % 3 == 0) step_ = 1;
    if (step_ == 6 && size % 3 == 0) step_ = 4;
    if (step_ == 5 && size % 5 == 0) step_ = 2;
    if (step_ == 7 && size % 7 == 0) step_ = 8;
  }
  int At() const { return at_; }
  void Next() {
    if (--left_ == 0) kxErrOverflow().Throw(__FILE__, __LINE__);
    at_ += step_;
    if (at_ >= size_) at_ -= size_;
  }

 private:
  int at_;
  int step_;
  int left_;
  int size_;
};

kxElHash::kxElHash() : inline_{} {}

kxElHash::~kxElHash() {
  if (table_ != inline_) delete[] table_;
}

int kxElHash::KeyNum(kxElType type, int id, int size) {
  kxAssert(size >= inlineSize);
  return static_cast<int>((((static_cast<std::uint32_t>(id) << 6) | static_cast<std::uint32_t>(type)) << 2) %
                          static_cast<std::uint32_t>(size));
}

void kxElHash::CheckTable() const {
  kxAssert(size_ >= inlineSize && used_ >= 0 && used_ < size_ && deleted_ >= 0);
}

kxElHash* kxElHash::Instance() const { kxErrAssert().Throw(__FILE__, __LINE__); }

kxArray<kxElem*> kxElHash::Search(kxElType type) const {
  CheckTable();
  kxArray<kxElem*> found;
  for (int i = 0; i < size_; ++i)
    if (kxIsObject(table_[i]) && table_[i]->ElType() == type) found.Insert(table_[i], -1);
  return found;
}

kxElem* kxElHash::Search(kxElType type, int id) const {
  CheckTable();
  for (Probe probe(KeyNum(type, id, size_), size_);; probe.Next()) {
    kxElem* const element = table_[probe.At()];
    if (!element) return nullptr;
    if (element != deletedMark && element->ElID() == id && element->ElType() == type) return element;
  }
}

// The slot that holds the element, else the first that can take it.
kxElem** kxElHash::Find(kxElem* element) const {
  CheckTable();
  kxAssert(kxIsObject(element));
  kxElem** free = nullptr;
  for (Probe probe(KeyNum(element->ElType(), element->ElID(), size_), size_);; probe.Next()) {
    kxElem*& slot = table_[probe.At()];
    if (slot == element) return &slot;
    if (slot == deletedMark && !free) free = &slot;
    if (!slot) return free ? free : &slot;
  }
}

kxBool kxElHash::Insert(kxElem* element) {
  kxElem** const slot = Find(element);
  if (*slot == element) return kxFalse;
  const bool wasDeleted = *slot == deletedMark;
  *slot = element;
  ++used_;
  if (wasDeleted) {
    --deleted_;
    return kxTrue;
  }
  try {
    Rehash(kxFalse, nullptr, nullptr, 0);
  } catch (...) {
    *slot = nullptr;
    --used_;
    throw;
  }
  return kxTrue;
}

void kxElHash::Append(kxElem* element) {
  if (used_ + deleted_ + 2 >= size_) Rehash(kxFalse, nullptr, nullptr, 1);
  kxElem** const slot = Find(element);
  kxAssert(*slot != element);
  if (*slot == deletedMark) --deleted_;
  *slot = element;
  ++used_;
}

kxBool kxElHash::Remove(kxElem* element) {
  kxElem** const slot = Find(element);
  if (*slot != element) return kxFalse;
  *slot = deletedMark;
  --used_;
  ++deleted_;
  try {
    Rehash(kxFalse, nullptr, nullptr, 0);
  } catch (const NIMResourceError&) {  // the old table serves as well
  }
  return kxTrue;
}

kxBool kxElHash::Rehash(kxBool clearTemp, int* maxGeom, int* maxTopo, int extra) {
  CheckTable();
  kxAssert(!maxGeom == !maxTopo && extra >= 0);
  if (maxGeom) {
    std::fill_n(maxGeom, 16, 0);
    std::fill_n(maxTopo, 16, 0);
    for (int i = 0; i < size_; ++i) {
      kxElem* const element = table_[i];
      if (!kxIsObject(element)) continue;
      const kxElType type = element->ElType();
      kxAssert((type & 0x30) == 0x10 || (type & 0x30) == 0x20);
      int& max = ((type & 0x30) == 0x10 ? maxGeom : maxTopo)[type & 15];
      max = std::max(max, element->ElID());
      if (clearTemp) element->ClrAttr(kxAtAll, kxAtTempOnly);
    }
  }

  const std::int64_t wanted = std::int64_t{used_} + extra;
  const bool isFull = (deleted_ + wanted) * 3 >= std::int64_t{size_} * 2;
  if (!isFull && wanted * 6 >= size_) return kxFalse;
  if (wanted > INT32_MAX / 4) kxErrOverflow().Throw(__FILE__, __LINE__);
  const int size = std::max(kxCommon::AlcSize(static_cast<int>(3 * wanted)) - 1, inlineSize);
  if (size == size_ && (!isFull || deleted_ == 0)) return kxFalse;

  kxElem** const fresh = new (std::nothrow) kxElem*[size]();
  if (!fresh) kxErrNoMemory().Throw(__FILE__, __LINE__);
  for (int i = 0; i < size_; ++i) {
    if (!kxIsObject(table_[i])) continue;
    Probe probe(KeyNum(table_[i]->ElType(), table_[i]->ElID(), size), size);
    while (fresh[probe.At()]) probe.Next();
    fresh[probe.At()] = table_[i];
  }
  if (table_ != inline_) delete[] table_;
  if (size == inlineSize) {
    std::copy_n(fresh, size, inline_);
    delete[] fresh;
  }
  table_ = size == inlineSize ? inline_ : fresh;
  size_ = size;
  deleted_ = 0;
  return kxTrue;
}

kxArray<kxElem*> kxElHashStub::Search(kxElType) const { kxErrAssert().Throw(__FILE__, __LINE__); }
kxElem* kxElHashStub::Search(kxElType, int) const { kxErrAssert().Throw(__FILE__, __LINE__); }
kxBool kxElHashStub::Rehash(kxBool, int*, int*, int) { kxErrAssert().Throw(__FILE__, __LINE__); }
