// The feet of a boundary's samples on its surface. Neighbours on the curve must stay neighbours in the
// parameter square, and where the surface's own projection fails there must still be an answer.
#pragma once

#include <optional>

#include "tess/kxTrimBudget.h"
#include "tess/kxTrimSurface.h"

namespace kxTrim {

struct Foot {
  Uv uv;
  kxVector pos;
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
  // For the sample at t within a side. None when it lands on the last sample or on the end.
  std::optional<Uv> projPntInner(const kxVector& point, double t, const Progress& side);
  // A search that can't fail. The foot may lie a hundredth outside the square.
  Foot projPntForce(const kxVector& point);

 private:
  std::optional<Foot> Project(const kxVector& point, std::optional<Uv> guess) const;
  bool IsBeside(const kxVector& point, const Foot& foot) const;
  Uv WithoutJump(const kxVector& point, Uv found, const Progress& side, bool mayForce);

  const kxSurface& surface_;
  Budget& budget_;
  const std::uint64_t pieces_;  // of the surface
  std::optional<Grid> coarse_;  // where the forced search starts; made when first needed
};

}  // namespace kxTrim
