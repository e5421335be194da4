// The points of a shell's table that the rounding in a file has parted.
#pragma once

#include <span>

#include "file/kxPrwElem.h"

const kxPrwCvCirc* kxPrwCircle(const kxPrwEdge& edge);  // null for another curve, or none
// Whether an edge comes back to where it started, as far as the file can tell.
bool kxPrwEndsMeet(const kxPrwEdge& edge, const kxArray<kxVector>& table);

// A table in which these are in one place again: a temporary vertex and its source, and the ends of a whole
// circle. The end of a nearly whole one is on it again.
kxArray<kxVector> kxPrwJoinPoints(const kxArray<kxVector>& table, std::span<const kxPrwPtr<kxPrwEdge>> edges,
                                  std::span<const kxPrwPtr<kxPrwVert>> vertices);
