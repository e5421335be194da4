#include "foundation/kxCommon.h"

#include <unistd.h>

#include <cstdio>
#include <cstdlib>
#include <cstring>

#include "platform/system.h"

const char* kxCommon::PathName(char* dst, const char* src, int) {
  kxAssert(dst);
  return src;
}

char* kxCommon::TmpFile(char* buf, const char* prefix, int len) {
  kxAssert(buf);
  const char* start = prefix ? prefix : "";
  if (const char* slash = std::strrchr(start, '/')) start = slash + 1;
  for (const char* directory : {NIMGetEnv("TMPDIR"), P_tmpdir}) {
    if (!directory || !*directory) continue;
    char name[1024];
    const int length = std::snprintf(name, sizeof name, "%s/%sXXXXXX", directory, start);
    kxAssert(length < static_cast<int>(sizeof name));
    if (len > 0 && length >= len) return nullptr;
    const int file = mkstemp(name);
    if (file < 0) continue;
    close(file);
    return std::strcpy(buf, name);
  }
  return nullptr;
}

void kxCommon::kxNIMAssert(const char*, int condition) noexcept {
  if (!condition) NIMFatalError("AssertionFailed:v", nullptr, nullptr, nullptr, __FILE__, __LINE__);
}
