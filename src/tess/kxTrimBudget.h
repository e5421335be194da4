// The work that one face may cost. The searches of the stages can grow with the square of a face's corners,
// and faster where its boundary is a tangle; a small file can ask for hours, or for all memory. Work is
// counted, not timed, so a face is meshed or refused alike on every machine.
#pragma once

#include <algorithm>
#include <cstdint>

#include "foundation/kxError.h"
#include "foundation/kxLog.h"

namespace kxTrim {

// A step is one look at a vertex or a side, a few nanoseconds.
class Budget {
 public:
  static constexpr std::uint64_t ofAFace = std::uint64_t{1} << 34;
  // What the stages keep is paid for too, so that it stays below a gigabyte.
  static constexpr std::uint64_t stepsPerByte = ofAFace >> 30;
  static constexpr std::uint64_t bytesPerCorner = 1024;  // on its way through all stages

  explicit Budget(std::uint64_t steps = ofAFace) : left_(steps) {}
  Budget(const Budget&) = delete;
  Budget& operator=(const Budget&) = delete;

  void Limit(std::uint64_t steps) { left_ = std::min(left_, steps); }

  // Both raise kxErrInvSurface when it is used up.
  void Spend(std::uint64_t steps) {
    if (steps > left_) Refuse();
    left_ -= steps;
  }
  void SpendBytes(std::uint64_t bytes) { Spend(bytes * stepsPerByte); }

 private:
  [[noreturn, gnu::cold]] static void Refuse() {
    kxLPrintf("A face is too large to be meshed, or its boundary is too much of a tangle.\n");
    kxErrInvSurface().Throw(__FILE__, __LINE__);
  }

  std::uint64_t left_;
};

}  // namespace kxTrim
