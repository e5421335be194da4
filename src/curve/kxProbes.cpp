#include "curve/kxProbes.h"

#include <algorithm>
#include <cmath>

kxDoubleAry kxProbes(const kxDoubleAry& knots, int degree) {
  constexpr double offset = 0.4;  // not half a step, for many shapes meet in the middle
  const int pieces = std::max(knots.Size() - 1, 1), count = degree + 1;
  kxDoubleAry probes(pieces * count + 2);
  for (int i = 0; i < pieces * count; ++i) {
    const int piece = i / count;
    const double start = knots.Size() ? knots[piece] : 0, end = knots.Size() ? knots[piece + 1] : 1;
    probes[i + 1] = std::lerp(start, end, (i % count + offset) / count);
  }
  probes[probes.Size() - 1] = 1;
  return probes;
}
