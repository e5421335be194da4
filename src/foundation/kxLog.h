// The kernel's log: one file of diagnostic text. It says why a face has no mesh or a doubtful one, and which
// shell is incomplete, by their IDs. The environment variable ZUM_KERNEL_LOGFILE names it when the library is
// loaded, and kxLogSetPath at any time; without a log, what is written is dropped. Each line can be read at
// once, while the log is open.
#pragma once

#include <cstdarg>
#include <cstdio>

#include "foundation/kxTypes.h"

[[gnu::format(printf, 1, 2)]] void kxLPrintf(const char* format, ...);

// Closes the log and opens path, emptied, in its place. When that fails there is no log.
void kxLogSetPath(const char* path);

inline constexpr int kxLogPathSize = 1024;
extern char kxLogPathName[kxLogPathSize];  // the path of the open log, or the empty string

// Plain data without constructor or destructor, so that the log can be used while other modules are loaded or
// unloaded. Whoever opens a log closes it.
struct kxLogFile {
  // Opens and empties a file; false when that fails. Raises kxErrAssert when a log is open.
  kxBool Open(const char* path);
  // Opens the first of name-1.ext to name-100.ext that can be opened, for the given name.ext.
  kxBool OpenNumbered(const char* name);
  void Close();
  [[gnu::format(printf, 2, 0)]] void VPrintf(const char* format, std::va_list args);

  std::FILE* stream = nullptr;
};
