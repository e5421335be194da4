// The standard vector, with the kernel's answer to exhausted memory.
#pragma once

#include <cstddef>
#include <new>
#include <unordered_map>
#include <vector>

#include "foundation/kxError.h"

// Takes its blocks from the global allocator, and raises kxErrNoMemory when there is none.
template <class T>
struct kxAllocator {
  using value_type = T;

  kxAllocator() noexcept = default;
  template <class U>
  kxAllocator(const kxAllocator<U>&) noexcept {}

  T* allocate(std::size_t count) {
    void* const block = ::operator new(count * sizeof(T), std::nothrow);
    if (!block) kxErrNoMemory().Throw(__FILE__, __LINE__);
    return static_cast<T*>(block);
  }
  void deallocate(T* block, std::size_t) noexcept { ::operator delete(block); }

  friend bool operator==(kxAllocator, kxAllocator) noexcept { return true; }
};

// For plain values that one object owns: unlike those of a kxArray, its copies share nothing.
template <class T>
using kxList = std::vector<T, kxAllocator<T>>;

// The standard hash table in the same way.
template <class Key, class T>
using kxMap =
    std::unordered_map<Key, T, std::hash<Key>, std::equal_to<Key>, kxAllocator<std::pair<const Key, T>>>;
