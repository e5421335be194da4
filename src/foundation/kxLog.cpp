#include "foundation/kxLog.h"

#include <cstring>

#include "foundation/kxError.h"
#include "platform/system.h"

constinit char kxLogPathName[kxLogPathSize] = "";

namespace {

constinit kxLogFile kernelLog;

[[gnu::constructor]] void OpenAtLoad() {
  const char* name = NIMGetEnv("ZUM_KERNEL_LOGFILE");
  if (name && *name && !kernelLog.stream) kernelLog.OpenNumbered(name);
}

[[gnu::destructor]] void CloseAtUnload() { kernelLog.Close(); }

}  // namespace

kxBool kxLogFile::Open(const char* path) {
  kxAssert(!stream);
  if (!path || std::strlen(path) >= kxLogPathSize) return kxFalse;
  stream = std::fopen(path, "w");
  if (!stream) return kxFalse;
  std::setvbuf(stream, nullptr, _IONBF, 0);  // each write reaches the file at once, also before a crash
  std::strcpy(kxLogPathName, path);
  return kxTrue;
}

kxBool kxLogFile::OpenNumbered(const char* name) {
  constexpr std::size_t longestExtension = 31;  // with its dot
  const char* slash = std::strrchr(name, '/');
  const char* dot = std::strrchr(slash ? slash : name, '.');
  const std::size_t stem = dot ? dot - name : std::strlen(name);
  const char* extension = dot && std::strlen(dot) <= longestExtension ? dot + 1 : "";
  if (stem >= kxLogPathSize) return kxFalse;
  for (int number = 1; number <= 100; ++number) {
    char path[kxLogPathSize];
    const int len =
        std::snprintf(path, sizeof path, "%.*s-%d.%s", static_cast<int>(stem), name, number, extension);
    if (len < kxLogPathSize && Open(path)) return kxTrue;
  }
  return kxFalse;
}

void kxLogFile::Close() {
  if (!stream) return;
  std::fclose(stream);
  stream = nullptr;
  kxLogPathName[0] = 0;
}

void kxLogFile::VPrintf(const char* format, std::va_list args) {
  if (stream) std::vfprintf(stream, format, args);
}

void kxLPrintf(const char* format, ...) {
  std::va_list args;
  va_start(args, format);
  kernelLog.VPrintf(format, args);
  va_end(args);
}

void kxLogSetPath(const char* path) {
  char next[kxLogPathSize] = "";  // path may be kxLogPathName, which Close clears
  if (path && std::strlen(path) < kxLogPathSize) std::strcpy(next, path);
  kernelLog.Close();
  kernelLog.Open(next);
}
