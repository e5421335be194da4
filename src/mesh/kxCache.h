// What a tessellation result can carry beside its points and indices.
#pragma once

#include <cstdint>

#include "foundation/kxArray.h"
#include "foundation/kxError.h"

// Held by kxPtr: the copies of a mesh or polyline share one cache, which goes with its last holder. A copy of
// a cache starts without holders.
class kxCache {
 public:
  kxCache() = default;
  kxCache(const kxCache&) {}
  kxCache& operator=(const kxCache&) { return *this; }
  virtual ~kxCache() noexcept(false);

  static void* operator new(std::size_t size);  // raises kxErrNoMemory
  static void operator delete(void* block);

  virtual kxCache* Instance() const { return new kxCache; }  // a new empty one of the same class
  virtual kxCache* Copy() const { return new kxCache; }

  unsigned IncRefCnt() { return ++count_; }
  unsigned DecRefCnt() { return --count_; }

 private:
  std::uint32_t count_ = 0;
};

// A cache of integers.
class kxCacheInt final : public kxCache {
 public:
  kxCache* Instance() const override { return new kxCacheInt; }
  kxCache* Copy() const override;

  kxIntAry& Data_() { return data_; }

 private:
  kxIntAry data_;
};
