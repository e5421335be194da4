// Small utilities.
#pragma once

#include <bit>

#include "foundation/kxError.h"

class kxCommon {
 public:
  // The number of slots that arrays and hash tables make for n elements: doubling from 4 to 1024, then in
  // steps of half a doubling up to 65536, then the next larger multiple of 65536.
  static constexpr int AlcSize(int n) {
    constexpr int block = 65536;
    if (n < 1) return 0;
    if (n <= 4) return 4;
    if (n > block) {
      if (n / block + 1 > 0x7FFFFFFF / block) kxErrNoMemory().Throw(__FILE__, __LINE__);
      return (n / block + 1) * block;
    }
    const int doubled = static_cast<int>(std::bit_ceil(static_cast<unsigned>(n)));
    const int between = doubled / 4 * 3;
    return n > 1024 && n <= between ? between : doubled;
  }

  // Returns src: the kernel's paths are the host's.
  static const char* PathName(char* dst, const char* src, int len);

  // Creates an empty file of a new name that starts with prefix, in the directory for temporary files. Writes
  // the name to buf, which has len characters (0: enough for any name), and returns buf; null when there is
  // none that fits.
  static char* TmpFile(char* buf, const char* prefix, int len);

  // Stops the process when condition is 0.
  static void kxNIMAssert(const char* text, int condition) noexcept;
};
