// The cells of a span index.
#include "freecurve/kxSpanIndex.h"

#include <numeric>

static constexpr int fewSpans = 4;      // up to so many, cells save nothing
static constexpr int cellsPerSpan = 2;  // so that few cells hold two knots

kxSpanIndex::kxSpanIndex(std::span<const double> knots) {
  const int spans = static_cast<int>(knots.size()) - 1;
  if (spans <= fewSpans) return;
  const int cells = cellsPerSpan * spans;
  cellsPerUnit_ = cells / (knots.back() - knots.front());
  lastCell_ = cells - 1;
  firstKnot_.resize(cells + 1);
  firstKnot_[0] = 1;
  for (int i = 1; i < spans; ++i) ++firstKnot_[Cell(knots[i] - knots[0]) + 1];
  std::partial_sum(firstKnot_.begin(), firstKnot_.end(), firstKnot_.begin());
}
