#include "mesh/kxCache.h"

#include <memory>

#include "foundation/kxMemory.h"

void* kxCache::operator new(std::size_t size) {
  void* block = kxMemory::AllocBlock(size);
  if (!block) kxErrNoMemory().Throw(__FILE__, __LINE__);
  return block;
}

void kxCache::operator delete(void* block) { kxMemory::Free(block); }

kxCache::~kxCache() noexcept(false) {
  kxInDestructor([this] { kxAssert(count_ == 0); });
}

kxCache* kxCacheInt::Copy() const {
  auto copy = std::make_unique<kxCacheInt>();
  copy->data_ = data_.Copy();
  return copy.release();
}
