// One of the four sides of a surface as a chain of cubics, and the matching of opposite ones.
#pragma once

#include <optional>

#include "construct/kxBoundSides.h"

struct kxSideChain {
  struct Piece {
    kxBez3 curve;
    std::optional<kxBez3> cross;  // the direction into the surface
  };

  kxSideChain() = default;
  // Of a run of lines and cubics. One with a kink inside has no cross curves: they were made for a corner
  // there, and point along the boundary.
  kxSideChain(const kxBound& bound, const kxSideRun& run, kxBool force);

  int Size() const { return static_cast<int>(pieces.size()); }
  double Span(int k) const { return knots[k + 1] - knots[k]; }
  // The point at a knot, and the derivative there by the chain's parameter: the mean over both pieces.
  const kxVector& Point(int k) const { return k < Size() ? pieces[k].curve[0] : pieces.back().curve[3]; }
  kxVector Tangent(int k) const;

  void Reverse();

  kxList<Piece> pieces;
  kxList<double> knots;  // from 0 to 1
  kxVector back, ahead;  // unit directions of the neighbouring sides, away from the start and the end
};

// Cuts two chains that run the same way so that they have the same knots. Knots within tol become one; false
// when that joins two of one chain.
bool mergeSidePrm(kxSideChain& a, kxSideChain& b, double tol);

// Gives each run of pieces without a cross curve the even blend between the directions at its two ends.
void adjSideBez3(kxSideChain& side);

kxCurve sideCompoCv(const kxSideChain& side);  // one composite curve
