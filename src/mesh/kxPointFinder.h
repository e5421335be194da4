// Finds points again among those of a mesh.
#pragma once

#include <cstdint>
#include <span>

#include "foundation/kxList.h"
#include "foundation/kxVector.h"

// Two points match when each of their coordinates differs by less than reach. Many points are sorted into the
// cells of a grid, so that a search looks at a few only.
class kxPointFinder {
 public:
  static constexpr double reach = 1e-5;

  void Reset(std::span<const kxVector> points);  // they must stay as they are while Find is used
  // The nearest point that matches, the first of those as near; -1 when none does.
  int Find(const kxVector& p) const;

 private:
  std::size_t Bucket(std::uint64_t x, std::uint64_t y, std::uint64_t z) const;

  std::span<const kxVector> points_;
  // Cells share buckets; the points of a bucket are chained in rising order, up to -1. No buckets: a plain
  // scan.
  kxList<int> first_;
  kxList<int> next_;
};
