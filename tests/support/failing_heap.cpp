// The process's allocator, so that the kernel's own requests to it can be refused, too.
#include "support/failing_heap.h"

#include <link.h>
#include <malloc.h>

#include <cstdlib>
#include <cstring>

namespace {

// Where the code of the kernel lies.
struct Code {
  std::uintptr_t begin = 0, end = 0;

  Code() { dl_iterate_phdr(Visit, this); }
  static int Visit(dl_phdr_info* library, std::size_t, void* self) {
    if (!std::strstr(library->dlpi_name, "libZUMKernel")) return 0;
    for (int i = 0; i < library->dlpi_phnum; ++i) {
      const auto& part = library->dlpi_phdr[i];
      if (part.p_type != PT_LOAD || !(part.p_flags & PF_X)) continue;
      Code* const code = static_cast<Code*>(self);
      code->begin = library->dlpi_addr + part.p_vaddr;
      code->end = code->begin + part.p_memsz;
    }
    return 1;
  }
} const kernel;

constinit std::size_t bytesInUse = 0, mostBytes = SIZE_MAX;

void* Allocate(std::size_t size, const void* caller) noexcept {
  const auto place = reinterpret_cast<std::uintptr_t>(caller);
  const bool isKernel = place >= kernel.begin && place < kernel.end;
  if (isKernel && (bytesInUse + size > mostBytes || FailingHeap::Shared().Refuses())) return nullptr;
  for (;;) {
    if (void* const block = std::malloc(size ? size : 1)) {
      bytesInUse += malloc_usable_size(block);
      return block;
    }
    const std::new_handler handler = std::get_new_handler();
    if (!handler) return nullptr;
    try {
      handler();
    } catch (const std::bad_alloc&) {
      return nullptr;
    }
  }
}
void Release(void* block) noexcept {
  bytesInUse -= malloc_usable_size(block);
  std::free(block);
}
void* NeedBlock(void* block) {
  if (!block) throw std::bad_alloc();
  return block;
}

}  // namespace

FailingHeap& FailingHeap::Shared() {
  static FailingHeap& heap = *new FailingHeap;
  return heap;
}

void FailingHeap::Limit(std::size_t bytes) noexcept { mostBytes = bytes ? bytesInUse + bytes : SIZE_MAX; }

// Not inlined, so that the return address is that of the caller.
#define ALLOCATOR [[gnu::noinline]] void
#define CALLER __builtin_return_address(0)
ALLOCATOR* operator new(std::size_t size) { return NeedBlock(Allocate(size, CALLER)); }
ALLOCATOR* operator new[](std::size_t size) { return NeedBlock(Allocate(size, CALLER)); }
ALLOCATOR* operator new(std::size_t size, const std::nothrow_t&) noexcept { return Allocate(size, CALLER); }
ALLOCATOR* operator new[](std::size_t size, const std::nothrow_t&) noexcept { return Allocate(size, CALLER); }
ALLOCATOR operator delete(void* block) noexcept { Release(block); }
ALLOCATOR operator delete[](void* block) noexcept { Release(block); }
ALLOCATOR operator delete(void* block, std::size_t) noexcept { Release(block); }
ALLOCATOR operator delete[](void* block, std::size_t) noexcept { Release(block); }
ALLOCATOR operator delete(void* block, const std::nothrow_t&) noexcept { Release(block); }
ALLOCATOR operator delete[](void* block, const std::nothrow_t&) noexcept { Release(block); }
