// The boxes over the spans of a curve.
#include "freecurve/kxHullTree.h"

#include <bit>

namespace {

bool IsFar(const kxBox& box, const kxVector& p, double reach) {
  return (box.Nearest(p) - p).Length2() > reach * reach;
}

}  // namespace

kxHullTree::kxHullTree(int spans, const Hull& hull) : spans_(spans) {
  boxes_.reserve(2 * spans + std::bit_width(static_cast<unsigned>(spans)));
  boxes_.resize(spans);
  for (int i = 0; i < spans; ++i) {
    for (const kxVector& p : hull(i)) boxes_[i].Resize(p);
  }
  for (int first = 0, count = spans; count > 1; first += count, count = (count + 1) / 2) {
    for (int i = 0; i < count; i += 2) {
      kxBox both = boxes_[first + i];
      if (i + 1 < count) both.Resize(boxes_[first + i + 1]);
      boxes_.push_back(both);
    }
  }
}

int kxHullTree::FarSpans(int span, int step, const kxVector& p, double reach) const {
  int far = 0;
  for (int level = 0, first = 0, count = spans_; IsFar(boxes_[first + (span >> level)], p, reach); ++level) {
    const int width = 1 << level, before = span & (width - 1);  // spans in this box, and before the given one
    far = step > 0 ? width - before : before + 1;
    if (count == 1) break;
    first += count;
    count = (count + 1) / 2;
  }
  return far;
}
