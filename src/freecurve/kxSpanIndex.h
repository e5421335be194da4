// Finds the span of a parameter among many knots.
#pragma once

#include <algorithm>
#include <span>

#include "foundation/kxList.h"

// The range of the knots is cut into equal cells, and each cell knows the knots in it. So a search takes
// constant time where the knots are spread about evenly, and is a bisection where they crowd. Every query
// gets the knots that the index was made from. Spans count from 0; the outer ones take what lies beyond the
// knots.
class kxSpanIndex {
 public:
  kxSpanIndex() = default;
  explicit kxSpanIndex(std::span<const double> knots);  // at least two, rising

  // A parameter on an inner knot belongs to the span on its left, or to that on its right.
  int Left(std::span<const double> knots, double t) const {
    const std::span<const double> near = Near(knots, t);
    return static_cast<int>(std::lower_bound(near.data(), near.data() + near.size(), t) - knots.data()) - 1;
  }
  int Right(std::span<const double> knots, double t) const {
    const std::span<const double> near = Near(knots, t);
    return static_cast<int>(std::upper_bound(near.data(), near.data() + near.size(), t) - knots.data()) - 1;
  }

 private:
  int Cell(double offset) const {
    const double cell = offset * cellsPerUnit_;
    return cell > 0 ? static_cast<int>(std::min(cell, lastCell_)) : 0;
  }
  // The inner knots that t must be compared with.
  std::span<const double> Near(std::span<const double> knots, double t) const {
    if (firstKnot_.empty()) return knots.subspan(1, knots.size() - 2);
    const int cell = Cell(t - knots[0]);
    return knots.subspan(firstKnot_[cell], firstKnot_[cell + 1] - firstKnot_[cell]);
  }

  kxList<int> firstKnot_;  // of each cell, and the last knot; empty for a few knots
  double cellsPerUnit_ = 0, lastCell_ = 0;
};
