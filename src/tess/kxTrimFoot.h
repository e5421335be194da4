// The feet of a boundary's samples on its surface. Neighbours on the curve must stay neighbours in the
// parameter square, and where the surface's own projection fails there must still be an answer.
#pragma once

#include <optional>
#include <span>

#include "tess/kxTrimBudget.h"
#include "tess/kxTrimSurface.h"

namespace kxTrim {

struct Foot {
  Uv uv;
  kxVector pos;
  double miss = 0;  // its distance from the point whose foot it is
};

// How far the projection of one side has come.
struct Progress {
  Uv start, end;     // the feet of the side's ends
  Uv previous;       // that of the last sample
  double tPrevious;  // and its parameter on the curve
  int steps;         // between all samples of the side
};

class FootFinder {
 public:
  FootFinder(const kxSurface& surface, Budget& budget);

  // For the end of a side, of which nothing is known.
  Foot OfCorner(const kxVector& point);
  // For the sample at t within a side.
  Uv projPntInner(const kxVector& point, double t, const Progress& side);

 private:
  using Guess = std::optional<Uv>;  // without one, the surface looks for a start itself

  bool Counts(const Foot& foot) const;
  bool Suffices(const Foot& foot) const;
  void Improve(std::optional<Foot>& foot, const std::optional<Foot>& other) const;
  Foot Search(const kxVector& point, std::span<const Guess> guesses);
  Uv WithoutJump(const kxVector& point, const Foot& foot, const Progress& side);
  bool IsAcrossSeam(Uv p, Uv q, double limit) const;

  std::optional<Foot> Project(const kxVector& point, Guess guess);
  std::optional<Foot> AskSurface(const kxVector& point, Guess guess, bool inside) const;
  double BeyondBorder(const kxVector& point, const Foot& foot) const;
  bool IsBeside(const Foot& foot) const;
  // A search that can't fail. The foot may lie a hundredth outside the square.
  Foot projPntForce(const kxVector& point);

  const kxSurface& surface_;
  Budget& budget_;
  const std::uint64_t pieces_;  // of the surface
  std::optional<Grid> coarse_;  // where the forced search starts; made when first needed
  double offSurface_ = 0;       // how far the boundary has proved to lie from the surface,
  double offBorder_ = 0;        // and beyond its border
};

}  // namespace kxTrim
