// Plain types that the whole kernel shares. All of them are int-sized; values from files and bit sets may lie
// outside the named ones.
#pragma once

#include <cstddef>
#include <cstdint>

using kxBool = int;  // any non-zero argument counts as true
inline constexpr kxBool kxFalse = 0;
inline constexpr kxBool kxTrue = 1;

enum kxStat : int { kxStatOk = 0, kxStatInvalid = -1, kxStatIncomplete = -2 };

// The space of a point, a box or a piece of geometry.
enum kxSpType : int {
  kxSpModel = 0,    // (x, y, z)
  kxSpSurface = 1,  // surface parameters (u, v, 0)
  kxSpCurve = 2,    // curve parameter (t, 0, 0)
};

enum kxPrjType : int { kxPrjNone = 0 };

// "No object" is null or the value with all bits set; test a pointer that may hold either with this.
template <class T>
constexpr bool kxIsObject(const T* p) noexcept {
  return reinterpret_cast<std::uintptr_t>(p) + 1 > 1;
}
