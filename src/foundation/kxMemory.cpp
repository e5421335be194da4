#include "foundation/kxMemory.h"

#include <new>

#include "platform/trace.h"

namespace {

// A heap that was installed. One that was replaced stays known while blocks of it are alive.
struct HeapUse {
  platform::Heap* heap;
  std::size_t blocks;  // alive
  HeapUse* next;
};

constinit HeapUse* heaps = nullptr;      // the installed heap comes first
constinit bool installed = false;        // false: blocks come from the global allocator
constinit std::size_t globalBlocks = 0;  // alive, from the global allocator

constinit kxMemory::NewHandler newHandler = nullptr;
constinit std::new_handler processHandler = nullptr;  // what newHandler replaced
constinit std::size_t wanted = 0;                     // the size being allocated; 0 when others allocate

void CallNewHandler() {
  if (!newHandler(wanted)) throw std::bad_alloc();
}

// Forgets the heaps that nothing refers to any more.
void DropUnusedHeaps() noexcept {
  for (HeapUse** at = installed ? &heaps->next : &heaps; *at;) {
    HeapUse* use = *at;
    if (use->blocks) {
      at = &use->next;
    } else {
      *at = use->next;
      delete use;
    }
  }
}

}  // namespace

void kxMemory::DWETestMyVirtual() {
  NIMPGXOutput::GetOut() << "kxMemory::DWETestMyVirtual()"
                         << "\n";
}

void* kxMemory::AllocBlock(std::size_t size) noexcept {
  if (!installed) {
    wanted = size;
    void* block = ::operator new(size, std::nothrow);
    wanted = 0;
    globalBlocks += block != nullptr;
    return block;
  }
  for (;;) {
    if (void* block = heaps->heap->Allocate(size)) {
      ++heaps->blocks;
      return block;
    }
    if (!newHandler || !newHandler(size)) return nullptr;
  }
}

void kxMemory::Free(void* block) {
  if (!block) return;
  for (HeapUse* use = heaps; use; use = use->next) {
    if (!use->heap->BlockSize(block)) continue;
    use->heap->Release(block);
    if (--use->blocks == 0) DropUnusedHeaps();
    return;
  }
  kxAssert(!installed || globalBlocks);
  if (globalBlocks) --globalBlocks;
  ::operator delete(block);
}

platform::Heap* kxMemory::SetHeap(platform::Heap* heap) {
  if (releasePools) releasePools();
  platform::Heap* previous = installed ? heaps->heap : nullptr;
  if (heap) {
    HeapUse** at = &heaps;
    while (*at && (*at)->heap != heap) at = &(*at)->next;
    HeapUse* use = *at;
    if (use) {
      *at = use->next;
    } else {
      use = new (std::nothrow) HeapUse{heap, 0, nullptr};
      if (!use) kxErrNoMemory().Throw(__FILE__, __LINE__);
    }
    use->next = heaps;
    heaps = use;
  }
  installed = heap != nullptr;
  DropUnusedHeaps();
  return previous;
}

kxMemory::NewHandler kxMemory::SetNewHandler(NewHandler handler) noexcept {
  const NewHandler previous = newHandler;
  if (handler && !previous) processHandler = std::set_new_handler(CallNewHandler);
  if (!handler && previous) std::set_new_handler(processHandler);
  newHandler = handler;
  return previous;
}

void kxMemory::GlobalDelete(void* block) noexcept { ::operator delete(block); }

void* kxMemory::GlobalNew(std::size_t size) {
  void* block = ::operator new(size, std::nothrow);
  if (!block) RaiseNoMemory();
  return block;
}

void kxMemory::RaiseNoMemory() { kxErrNoMemory().Throw(__FILE__, __LINE__); }

kxMemory::kxMemList kxBucketMem::memList[256];

void* kxBucketMem::operator new(std::size_t size) noexcept {
  const std::size_t index = (size + 3) / 4;
  if (index >= std::size(memList)) return AllocBlock(size);
  void* block = AllocBlock(4 * index);
  memList[index].count += block != nullptr;
  return block;
}

void kxBucketMem::operator delete(void* block, std::size_t size) {
  const std::size_t index = (size + 3) / 4;
  index < std::size(memList) ? OpDelete(block, &memList[index]) : Free(block);
}
