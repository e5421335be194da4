// The search for overlaps: a sweep over the slabs between the corners' lines of v. No side ends within a
// slab.
//
//    ──●────────────●─────●──
//       ╲     1     │ 0  ╱  1     From left to right, the sides count how often the outlines wind round
//    ────●──────────┼───●────     what lies between them. Two that change places cross.
#include "tess/kxTrimVerdict.h"

namespace kxTrim {
namespace {

constexpr std::size_t fewestCorners = 5;  // fewer can't overlap unless a triangle is turned over
constexpr int stepsPerCut = 4;            // the work for one side in one slab

// A side, from its lower end to its upper.
struct Slope {
  Segment side;
  int winding;                 // 1 when the outline rises along it, else -1
  double bottom = 0, top = 0;  // its u at both borders of the slab at hand

  double Middle() const { return (bottom + top) / 2; }
};

// By their lower ends.
kxList<Slope> SlopesOf(const Outlines& outlines) {
  kxList<Slope> slopes;
  slopes.reserve(CornerCount(outlines));
  for (const Outline& outline : outlines) {
    for (std::size_t i = 0; IsPolygon(outline) && i < outline.size(); ++i) {
      const Segment side = SideOf(outline, i);
      slopes.push_back({side.Rising(), side.from.v < side.to.v ? 1 : -1});
    }
  }
  std::ranges::sort(slopes, {}, [](const Slope& slope) { return slope.side.from.v; });
  return slopes;
}

// Insertion sort: all but the new ones are in order from the slab before.
void SortAcross(kxList<Slope>& slopes, Budget& budget) {
  for (auto it = slopes.begin(); it != slopes.end(); ++it) {
    if (it == slopes.begin() || it[-1].Middle() <= it->Middle()) continue;
    const auto place = std::ranges::upper_bound(slopes.begin(), it, it->Middle(), {}, &Slope::Middle);
    budget.Spend(it - place);
    std::rotate(place, it, it + 1);
  }
}

// What the sweep has found between neighbours.
struct Findings {
  std::size_t crossings = 0;
  bool isCoveredTwice = false;
};

void SearchSlab(const kxList<Slope>& slopes, double height, double eps, Findings& found) {
  int winding = 0;
  for (std::size_t i = 1; i < slopes.size(); ++i) {
    const Slope &left = slopes[i - 1], &right = slopes[i];
    winding += left.winding;
    // A depth is measured along u, but counts across the flatter side.
    const double run = std::max(std::abs(left.top - left.bottom), std::abs(right.top - right.bottom));
    const auto counts = [&](double depth) { return depth * height > eps * (height + run); };
    found.crossings += counts(std::max(left.bottom - right.bottom, left.top - right.top));
    found.isCoveredTwice |= std::abs(winding) > 1 && counts(right.Middle() - left.Middle());
  }
}

}  // namespace

Overlap OverlapOf(const Outlines& outlines, double eps, Budget& budget) {
  kxAssert(IsPolygon(outlines[0]));
  if (CornerCount(outlines) < fewestCorners) return Overlap::No;
  const kxList<Slope> all = SlopesOf(outlines);
  kxList<Slope> slopes;  // those in the slab, from left to right
  slopes.reserve(all.size());
  Findings found;
  auto next = all.begin();
  for (double bottom = all[0].side.from.v, top;; bottom = top) {
    for (; next != all.end() && next->side.from.v <= bottom; ++next) slopes.push_back(*next);
    std::erase_if(slopes, [&](const Slope& slope) { return slope.side.to.v <= bottom; });
    if (slopes.empty() && next == all.end()) break;
    budget.Spend(stepsPerCut * slopes.size());

    top = next != all.end() ? next->side.from.v : slopes[0].side.to.v;
    for (const Slope& slope : slopes) top = std::min(top, slope.side.to.v);
    if (top - bottom <= eps) {  // in a row of holes, rounding makes as many such slabs as there are holes
      top = std::max(top, bottom + eps);
      continue;
    }
    for (Slope& slope : slopes) slope.bottom = slope.side.UAt(bottom), slope.top = slope.side.UAt(top);
    SortAcross(slopes, budget);
    SearchSlab(slopes, top - bottom, eps, found);
    if (found.crossings > all.size()) return Overlap::Tangle;
  }
  return found.crossings || found.isCoveredTwice ? Overlap::Local : Overlap::No;
}

}  // namespace kxTrim
