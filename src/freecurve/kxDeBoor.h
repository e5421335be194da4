// De Boor's scheme on one span of a B-spline: the way to its pieces and to its Bezier points.
#pragma once

#include <algorithm>

#include "freecurve/kxBezier.h"

// The p + 1 control points that act on a span, each a row of dim points, and the 2p knots around it: the span
// runs from knots[p - 1] to knots[p]. Both are changed in place.
struct kxDeBoor {
  int p, dim;
  kxVector* rows;
  double* knots;

  // Makes t, a parameter of the span, the start of the B-spline: the first row becomes the point there.
  void ClampStart(double t) const {
    if (knots[0] == t) return;  // it is
    for (int level = 0; level < p; ++level) {
      for (int j = 0; j < p - level; ++j) Blend(j, j, knots[j + level], knots[j + p], t);
    }
    std::fill_n(knots, p, t);
  }

  // The same for the end and the last row. After both, the rows are the Bezier points of what lies between.
  void ClampEnd(double t) const {
    if (knots[2 * p - 1] == t) return;
    for (int level = 0; level < p; ++level) {
      for (int j = p; j > level; --j) Blend(j, j - 1, knots[j - 1], knots[j + p - 1 - level], t);
    }
    std::fill_n(knots + p, p, t);
  }

  // The row target divides the rows left and left + 1 as t divides low and high.
  void Blend(int target, int left, double low, double high, double t) const {
    const double share = (t - low) / (high - low);
    const kxVector* const from = rows + left * dim;
    for (int k = 0; k < dim; ++k) rows[target * dim + k] = kxLerp(from[k], from[dim + k], share);
  }
};
