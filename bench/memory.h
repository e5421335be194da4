// The heap that benchmarks use.
#pragma once

#include <malloc.h>

#include <cstddef>
#include <vector>

// Touches that much memory and keeps it in the process: on virtual machines the first touch of a page costs
// more than all that is measured here.
inline void WarmMemory(std::size_t size) {
  static std::size_t warm = 0;
  if (size <= warm) return;
  mallopt(M_MMAP_MAX, 0);
  mallopt(M_TRIM_THRESHOLD, -1);
  std::vector<char>(warm = size, 1);
}

inline std::size_t BytesInUse() {
  const struct mallinfo2 info = mallinfo2();
  return info.uordblks + info.hblkhd;
}
