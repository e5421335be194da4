// A value with a multiplicity.
#pragma once

#include "foundation/kxError.h"

// An entry of a curve's or surface's knot array, or a (distance, index) pair to sort.
class kxKnot {
 public:
  kxKnot() noexcept = default;
  kxKnot(double value, int multiplicity) : value_(value), multiplicity_(multiplicity) {
    kxAssert(multiplicity >= 0);
  }

  double Val() const noexcept { return value_; }
  int& Mul_() noexcept { return multiplicity_; }
  const int& Mul_() const noexcept { return multiplicity_; }

  // Order for qsort: by value, and by multiplicity where the values agree within Eps0.
  static int Compare(const void* a, const void* b);

 private:
  double value_ = 0;
  int multiplicity_ = 0;
};
