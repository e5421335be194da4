// Whether points lie near a curve or a surface: the measure that every approximation has to pass.
#pragma once

#include <algorithm>

#include "curve/kxCurve.h"
#include "foundation/kxList.h"
#include "surface/kxSurface.h"

// A gauge slides along its curve or surface, between the ends or borders. It looks for each point from where
// it found the last, and searches all pieces only when that fails; so neighbouring points cost the same
// however many pieces there are.
class kxCvGauge {
 public:
  explicit kxCvGauge(const kxCurve& curve) : curve_(curve) {}

  bool Reaches(const kxVector& point, double reach);

 private:
  bool Slide(const kxVector& point, double reach);

  const kxCurve& curve_;
  double t_ = 0;
};

class kxSfGauge {
 public:
  explicit kxSfGauge(const kxSurface& surface) : surface_(surface) {}

  bool Reaches(const kxVector& point, double reach);
  // The parameters of a place within reach of the last point that was reached.
  double U() const { return u_; }
  double V() const { return v_; }

 private:
  bool Slide(const kxVector& point, double reach);

  const kxSurface& surface_;
  double u_ = 0, v_ = 0;
};

// Where a composite is sampled: at every knot and every quarter of every span.
kxList<double> kxSampleParameters(const kxDoubleAry& knots);

// Whether all samples of a composite pass a test; the first that doesn't ends it. Successive ones are
// neighbours.
template <class Test>
bool kxAllSamples(const kxSurface& composite, Test test) {
  kxDoubleAry uKnots, vKnots;
  composite.Segment(&uKnots, &vKnots, nullptr, nullptr, nullptr, nullptr);
  kxList<double> row = kxSampleParameters(uKnots);
  for (const double v : kxSampleParameters(vKnots)) {
    for (const double u : row) {
      kxVector point;
      composite.PosDrv(u, v, &point);
      if (!test(point)) return false;
    }
    std::ranges::reverse(row);  // to and fro
  }
  return true;
}

// Whether all samples of the given composite lie within the tolerance of the candidate.
bool kxFollows(const kxCurve& candidate, const kxCurve& given, double tol);
bool kxFollows(const kxSurface& candidate, const kxSurface& given, double tol);
