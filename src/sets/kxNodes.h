// Composite curves and surfaces as nodes at knots, and the choice of the knots that a simpler one keeps.
#pragma once

#include <array>

#include "curve/kxCurve.h"
#include "foundation/kxKnot.h"
#include "foundation/kxList.h"
#include "surface/kxSurface.h"

// For u and for v, the rising indices of some knots.
using kxKnotChoice = std::array<kxList<int>, 2>;

// The Hermite data of a composite: a grid of nodes, u running fastest. A curve is a grid of one row.
// Directions are 0 for u and 1 for v. Copies share their arrays.
struct kxNodes {
  explicit kxNodes(const kxCurve& curve);  // in data direction
  explicit kxNodes(const kxSurface& surface);

  int Spans(int dir) const { return knots[dir].Size() - 1; }
  // The index of a node on the line in a direction through a knot of the other one, and that of the middle of
  // the span that starts there.
  int Node(int dir, int line, int i) const { return Index(dir, line, i, Spans(0) + 1); }
  int Middle(int dir, int line, int i) const { return Index(dir, line, i, Spans(0) + dir); }

  // The nodes at some knots, with the parameters from the first to the last of them stretched to [0, 1].
  kxNodes Subset(const kxKnotChoice& choice) const;
  kxNodes Range(int uFirst, int uLast, int vFirst, int vLast) const;  // at all knots between these
  bool TurnsSharply() const;  // whether a span's tangents differ by more than one cubic can follow

  // Takes the middles of the spans from a curve or surface over the same parameters.
  void FitTo(const kxCurve& curve);
  void FitTo(const kxSurface& surface);

  kxCurve Curve() const;
  kxSurface Surface(bool withTwists) const;  // without, they are estimated from the tangents

  kxDoubleAry knots[2];
  kxArray<kxVector> points;
  kxArray<kxVector> tangents[2];
  kxArray<kxVector> twists;
  kxArray<kxVector> middles[2];  // points that the spans are to pass through; may be empty

 private:
  kxNodes() = default;
  static int Index(int dir, int line, int i, int width) {
    return dir == 0 ? line * width + i : i * width + line;
  }
  template <class PointAt>
  void SetMiddles(PointAt pointAt);
};

// The order in which inner knots are brought back: by halving, so first the middle knot, then those at the
// quarters, and so on; u and v in turn, as their numbers of spans allow.
class kxKnotOrder {
 public:
  // The fixed knots, inner ones, are always kept.
  kxKnotOrder(const kxNodes& nodes, const kxKnotChoice& fixed);

  int Size() const { return static_cast<int>(order_.size()); }
  kxKnotChoice First(int count) const;  // so many of them, with the ends and the fixed ones

 private:
  void Rank(int dir, int spans);

  kxList<kxKnot> order_;  // the rank, and the index: that of a v knot negated
  kxKnotChoice always_;
};
