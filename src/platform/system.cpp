#include "platform/system.h"

#include <algorithm>
#include <cstdio>
#include <cstdlib>

const char* NIMGetEnv(const char* name) noexcept { return secure_getenv(name); }

void NIMFatalError(const char* text, const void*, const void*, const void*, const char* file,
                   int line) noexcept {
  std::fprintf(stderr, "%s %s:%d\n", text, file, line);
  std::abort();
}

NIMRawCollPV::NIMRawCollPV(int initialSize) { items_.reserve(initialSize > 0 ? initialSize : 0); }

void NIMRawCollPV::Append(const void* pointer) { items_.push_back(pointer); }

int NIMRawCollPV::Locate(const void* pointer, int from) const noexcept {
  for (int i = std::max(from, 1); i <= Size(); ++i)
    if (items_[i - 1] == pointer) return i;
  return 0;
}

void NIMRawCollPV::RemoveValue(const void* pointer) noexcept {
  auto found = std::find(items_.begin(), items_.end(), pointer);
  if (found != items_.end()) items_.erase(found);
}
