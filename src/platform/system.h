// Environment, fatal stops, strings, pointer lists and heaps of the host.
#pragma once

#include <cstddef>
#include <string>
#include <vector>

const char* NIMGetEnv(const char* name) noexcept;  // null when unset

// Writes text, file and line to the standard error stream and aborts.
[[noreturn]] void NIMFatalError(const char* text, const void*, const void*, const void*, const char* file,
                                int line) noexcept;

class NIMUnicodeString {  // UTF-8
 public:
  NIMUnicodeString(const char* text = "") : text_(text) {}
  NIMUnicodeString& operator+=(const NIMUnicodeString& tail) {
    text_ += tail.text_;
    return *this;
  }
  const char* CastToCharPtr() const noexcept { return text_.c_str(); }  // valid until the string changes

 private:
  std::string text_;
};

class NIMRawCollPV {  // pointers, not owned
 public:
  explicit NIMRawCollPV(int initialSize = 0);
  virtual ~NIMRawCollPV() = default;
  void Append(const void* pointer);
  // First position >= from, counted from 1; 0: absent.
  int Locate(const void* pointer, int from) const noexcept;
  void RemoveValue(const void* pointer) noexcept;  // first occurrence
  int Size() const noexcept { return static_cast<int>(items_.size()); }

 private:
  std::vector<const void*> items_;
};

namespace platform {

// Where the kernel's memory comes from when kxMemory::SetHeap names one; the host or a test implements it.
class Heap {
 public:
  virtual void* Allocate(std::size_t size) noexcept = 0;  // null when exhausted
  virtual void Release(void* block) noexcept = 0;
  virtual std::size_t BlockSize(const void* block) const noexcept = 0;  // 0 when not a block of this heap

 protected:
  ~Heap() = default;
};

}  // namespace platform
