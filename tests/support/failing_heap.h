// A heap that refuses one allocation, and a way to run an operation with each of its allocations refused in
// turn.
#pragma once

#include <gtest/gtest.h>

#include <new>
#include <unordered_map>
#include <utility>

#include "foundation/kxMemory.h"
#include "platform/trace.h"

// Knows its live blocks.
class FailingHeap final : public platform::Heap {
 public:
  // One that outlives every block. It also refuses what the kernel asks of the process's allocator, such as
  // the buffers of most arrays.
  static FailingHeap& Shared();

  // The n-th allocation from now on, counted from 1; 0: none. Returns whether the former one is still to
  // come.
  bool FailAt(int n) noexcept { return std::exchange(left_, n) != 0; }
  // From now on the kernel gets no more than so many bytes, beyond what is given back; 0: all it asks for.
  void Limit(std::size_t bytes) noexcept;
  int Failures() const noexcept { return failures_; }
  int Blocks() const noexcept { return static_cast<int>(sizes_.size()); }

  bool Refuses() noexcept {
    if (calm_ || !left_ || --left_) return false;
    ++failures_;
    return true;
  }
  void* Allocate(std::size_t size) noexcept override {
    if (Refuses()) return nullptr;
    void* block = ::operator new(size);
    sizes_[Key(block)] = size ? size : 1;
    return block;
  }
  void Release(void* block) noexcept override {
    sizes_.erase(Key(block));
    ::operator delete(block);
  }
  std::size_t BlockSize(const void* block) const noexcept override {
    const auto found = sizes_.find(Key(block));
    return found == sizes_.end() ? 0 : found->second;
  }

 private:
  friend class CalmHeap;

  // Inverted, so that the leak checker does not take the table for an owner.
  static std::uintptr_t Key(const void* block) noexcept { return ~reinterpret_cast<std::uintptr_t>(block); }

  std::unordered_map<std::uintptr_t, std::size_t> sizes_;
  int left_ = 0;
  int failures_ = 0;
  static inline int calm_ = 0;
};

// While it lives, no allocation fails and none is counted: for what a test does between the operations.
class CalmHeap {
 public:
  CalmHeap() { ++FailingHeap::calm_; }
  CalmHeap(const CalmHeap&) = delete;
  CalmHeap& operator=(const CalmHeap&) = delete;
  ~CalmHeap() { --FailingHeap::calm_; }
};

// Runs operation with its first allocation refused, then with its second, and so on until it succeeds. After
// each refusal, which has to raise kxErrNoMemory, check runs. Some operations succeed in spite of a refusal:
// with all, check runs after these, too, and the rest of the allocations follow. Returns the number of
// refusals.
template <class Operation, class Check>
int FailEachAllocation(Operation&& operation, Check&& check, bool all = false) {
  FailingHeap& heap = FailingHeap::Shared();
  platform::Heap* const previousHeap = kxMemory::SetHeap(&heap);
  std::ostream* const trace = NIMPGXOutput::Redirect(nullptr);
  int refused = 0;
  while (!testing::Test::HasFailure()) {
    bool done = false;
    heap.FailAt(refused + 1);
    try {
      operation();
      done = true;
    } catch (const NIMError& e) {
      EXPECT_STREQ(e.GetMsgId(), "NIMOKBErrNoMemory_ERR_0000")
          << e.GetSourceFileName() << ":" << e.GetSourceLineNumber();
    }
    const bool hasFailed = !heap.FailAt(0);
    if (done && !(all && hasFailed)) break;
    ++refused;
    check();
  }
  NIMPGXOutput::Redirect(trace);
  kxMemory::SetHeap(previousHeap);
  return refused;
}
