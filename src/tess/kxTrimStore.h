// Room for the elements of a flat shell. Their numbers are bounded beforehand, so one block holds them all
// and none ever moves. A face then costs one allocation, and the next face finds that memory warm.
#pragma once

#include <cstddef>
#include <memory>
#include <span>
#include <type_traits>

#include "foundation/kxList.h"

namespace kxTrim {

// Memory that is handed out piece by piece, and touched only where it is used.
class Block {
 public:
  explicit Block(std::size_t bytes) : bytes_(bytes), start_(kxAllocator<std::byte>().allocate(bytes)) {}
  ~Block() { kxAllocator<std::byte>().deallocate(start_, bytes_); }
  Block(const Block&) = delete;
  Block& operator=(const Block&) = delete;

  void* Take(std::size_t bytes) {
    kxAssert(bytes <= bytes_ - used_);
    return start_ + (used_ += bytes) - bytes;
  }

 private:
  const std::size_t bytes_;
  std::byte* const start_;
  std::size_t used_ = 0;
};

// At most so many elements, in the order in which they were added.
template <class T>
class Store {
  static_assert(std::is_trivially_destructible_v<T> && alignof(T) == alignof(void*));

 public:
  Store(Block& block, std::size_t most)
      : first_(static_cast<T*>(block.Take(most * sizeof(T)))), most_(most) {}

  T* Add(const T& element) {
    kxAssert(count_ < most_);
    return std::construct_at(first_ + count_++, element);
  }
  std::span<T> All() const { return {first_, count_}; }
  int Count() const { return static_cast<int>(count_); }

 private:
  T* const first_;
  const std::size_t most_;
  std::size_t count_ = 0;
};

}  // namespace kxTrim
