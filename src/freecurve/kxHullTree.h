// Tells which spans of a curve lie far from a point.
#pragma once

#include <functional>
#include <span>

#include "foundation/kxBox.h"
#include "foundation/kxList.h"

// The boxes of the spans, of each two of those, and so on up to one for the whole curve. So a search passes
// any number of far spans in a few steps.
class kxHullTree {
 public:
  using Hull = std::function<std::span<const kxVector>(int span)>;  // points whose convex hull holds it

  kxHullTree(int spans, const Hull& hull);

  // How many spans in a row, from the given one on in the direction step (1 or -1), surely lie farther than
  // reach from p. There may be more of them, and the count may run past the last span.
  int FarSpans(int span, int step, const kxVector& p, double reach) const;

 private:
  int spans_;
  kxList<kxBox> boxes_;  // level by level; box i of one holds the boxes 2i and 2i + 1 of the level before
};
