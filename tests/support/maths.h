// Comparing and printing geometry in tests.
#pragma once

#include <gtest/gtest.h>

#include <ostream>

#include "foundation/kxMatrix.h"

// GoogleTest finds this overload by argument-dependent lookup, so it has to stay in the global
// namespace beside kxVector. Without it a failure would show raw bytes.
inline void PrintTo(const kxVector& v, std::ostream* out) {
  *out << "(" << v.X() << ", " << v.Y() << ", " << v.Z() << ")";
}

inline testing::AssertionResult Near(const kxVector& a, const kxVector& b, double tol = 1e-12) {
  if (a.IsSame(b, tol)) return testing::AssertionSuccess();
  return testing::AssertionFailure() << testing::PrintToString(a) << " is not " << testing::PrintToString(b);
}

inline testing::AssertionResult Near(const kxMatrix& a, const kxMatrix& b, double tol = 1e-12) {
  if (a.IsSame(b, tol)) return testing::AssertionSuccess();
  testing::AssertionResult failure = testing::AssertionFailure();
  for (const kxMatrix* m : {&a, &b}) {
    kxVector r[4];
    // The origin goes to r[3], so a failure prints the three axes first and the origin last, a's
    // four vectors before b's.
    m->OrigAxis(&r[3], &r[0], &r[1], &r[2]);
    for (const kxVector& v : r) failure << testing::PrintToString(v);
    if (m == &a) failure << " is not ";
  }
  return failure;
}
