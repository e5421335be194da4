// Distances from sample points to curves and surfaces.
#include "sets/kxGauge.h"

#include <algorithm>
#include <cmath>

namespace {

constexpr int slideSteps = 6;      // from a neighbour's foot, a point within reach takes one or two
constexpr int samplesPerSpan = 4;  // they see all but a few per cent of the distance between two cubics
constexpr double damping = 1e-12;  // keeps the step finite at a pole, where one derivative vanishes

double Clamp(double t) { return t > 0 ? std::min(t, 1.0) : 0; }

}  // namespace

// The projection is not bounded, so that a point just beyond an end is measured to that end.
bool kxCvGauge::Reaches(const kxVector& point, double reach) {
  if (Slide(point, reach)) return true;
  return curve_.ProjPnt(point, nullptr, &t_, nullptr, kxFalse, reach, kxFalse, 0.5) && Slide(point, reach);
}

// Gauss-Newton steps towards the foot, until the point is within reach.
bool kxCvGauge::Slide(const kxVector& point, double reach) {
  for (int step = 0; step < slideSteps; ++step) {
    t_ = Clamp(t_);
    kxVector position, tangent;
    curve_.PosDrv(t_, &position, &tangent, nullptr);
    if (point.IsSame(position, reach)) return true;
    if (!(tangent.Length2() > 0)) break;
    t_ += (point - position) * tangent / tangent.Length2();
  }
  return false;
}

bool kxSfGauge::Reaches(const kxVector& point, double reach) {
  if (Slide(point, reach)) return true;
  return surface_.ProjPnt(point, nullptr, &u_, &v_, nullptr, kxFalse, reach) && Slide(point, reach);
}

bool kxSfGauge::Slide(const kxVector& point, double reach) {
  for (int step = 0; step < slideSteps; ++step) {
    u_ = Clamp(u_);
    v_ = Clamp(v_);
    kxVector position, du, dv;
    surface_.PosDrv(u_, v_, &position, &du, &dv);
    if (point.IsSame(position, reach)) return true;

    // The normal equations of the step, with the first fundamental form e, f, g.
    const double damp = damping * (du * du + dv * dv);
    const double e = du * du + damp, f = du * dv, g = dv * dv + damp, det = e * g - f * f;
    if (!(det > 0)) break;
    const double alongU = (point - position) * du, alongV = (point - position) * dv;
    const double u = u_ + (g * alongU - f * alongV) / det, v = v_ + (e * alongV - f * alongU) / det;
    // Where the step would leave the square, the other parameter follows the border.
    const double uStep = Clamp(u) - u_, vStep = Clamp(v) - v_;
    u_ = v == Clamp(v) || u != Clamp(u) ? u : u_ + (alongU - f * vStep) / e;
    v_ = u == Clamp(u) ? v : v_ + (alongV - f * uStep) / g;
  }
  return false;
}

kxList<double> kxSampleParameters(const kxDoubleAry& knots) {
  kxList<double> parameters;
  for (int i = 1; i < knots.Size(); ++i) {
    for (int k = 0; k < samplesPerSpan; ++k)
      parameters.push_back(std::lerp(knots[i - 1], knots[i], static_cast<double>(k) / samplesPerSpan));
  }
  parameters.push_back(1);
  return parameters;
}

bool kxFollows(const kxCurve& candidate, const kxCurve& given, double tol) {
  kxDoubleAry knots;
  given.Segment(&knots, nullptr, nullptr);
  kxCvGauge gauge(candidate);
  return std::ranges::all_of(kxSampleParameters(knots), [&](double t) {
    kxVector point;
    given.PosDrv(given.PrmLG(t), &point, nullptr, nullptr);
    return gauge.Reaches(point, tol);
  });
}

bool kxFollows(const kxSurface& candidate, const kxSurface& given, double tol) {
  kxSfGauge gauge(candidate);
  return kxAllSamples(given, [&](const kxVector& point) { return gauge.Reaches(point, tol); });
}
