// Composite curves and surfaces that follow formulas, and how far others are from them.
#pragma once

#include <algorithm>
#include <cmath>
#include <limits>

#include "at.h"
#include "sheets.h"

namespace test {

inline kxDoubleAry EvenKnots(int spans) {
  kxDoubleAry knots(spans + 1);
  for (int i = 0; i <= spans; ++i) knots[i] = static_cast<double>(i) / spans;
  return knots;
}

// By differences of fourth order.
template <class Formula>
kxVector Slope(Formula f, double t) {
  const double h = 1e-3;
  return (8 * (f(t + h) - f(t - h)) - (f(t + 2 * h) - f(t - 2 * h))) / (12 * h);
}

template <class Formula>
kxCurve CompositeCurve(int spans, Formula f) {
  const kxDoubleAry knots = EvenKnots(spans);
  kxArray<kxVector> points(spans + 1), tangents(spans + 1);
  for (int i = 0; i <= spans; ++i) points[i] = f(knots[i]), tangents[i] = Slope(f, knots[i]);
  return kxCurve().Compo(knots, points, tangents, 0, 0);
}

template <class Formula>
kxSurface CompositeSurface(int nu, int nv, Formula f) {
  const kxDoubleAry uKnots = EvenKnots(nu), vKnots = EvenKnots(nv);
  const int count = (nu + 1) * (nv + 1);
  kxArray<kxVector> points(count), du(count), dv(count), twists(count);
  for (int k = 0; k < count; ++k) {
    const double u = uKnots[k % (nu + 1)], v = vKnots[k / (nu + 1)];
    const auto alongU = [&](double y) { return Slope([&](double x) { return f(x, y); }, u); };
    points[k] = f(u, v);
    du[k] = alongU(v);
    dv[k] = Slope([&](double y) { return f(u, y); }, v);
    twists[k] = Slope(alongU, v);
  }
  return kxSurface().Compo(uKnots, vKnots, points, du, dv, twists, 0);
}

// Never less than the true distance: a compass search over the unit square, from the best of (u, v) and a
// grid.
template <class PointAt>
double Descend(PointAt at, const kxVector& p, double u, double v, int columns, int rows) {
  double best = std::numeric_limits<double>::infinity();
  const auto visit = [&](double s, double t) {
    s = std::clamp(s, 0.0, 1.0), t = std::clamp(t, 0.0, 1.0);
    const double distance = (at(s, t) - p).Length();
    if (!(distance < best)) return false;
    best = distance, u = s, v = t;
    return true;
  };
  visit(u, v);
  for (int j = 0; j < rows; ++j) {
    for (int i = 0; i < columns; ++i) visit((i + 0.5) / columns, (j + 0.5) / rows);
  }
  int left = 2000;
  for (double step = 0.05; step > 1e-10 && left-- > 0;) {
    if (!(visit(u + step, v) || visit(u - step, v) || visit(u, v + step) || visit(u, v - step))) step /= 4;
  }
  return best;
}

inline double Distance(const kxCurve& curve, const kxVector& p, double guess = 0) {
  return Descend([&](double t, double) { return At(curve, t); }, p, guess, 0, 200, 1);
}
inline double Distance(const kxSurface& surface, const kxVector& p) {
  double u = 0, v = 0;
  surface.ProjPnt(p, nullptr, &u, &v, nullptr);
  return Descend([&](double s, double t) { return At(surface, s, t); }, p, u, v, 12, 12);
}

// The largest distance of points of one from the other.
inline double Gap(const kxCurve& from, const kxCurve& to, int samples = 499) {
  double gap = 0;
  for (const double t : EvenKnots(samples)) gap = std::max(gap, Distance(to, At(from, t), t));
  return gap;
}
inline double Gap(const kxSurface& from, const kxSurface& to, int samples = 23) {
  double gap = 0;
  for (const double v : EvenKnots(samples)) {
    for (const double u : EvenKnots(samples)) gap = std::max(gap, Distance(to, At(from, u, v)));
  }
  return gap;
}

inline int Pieces(const kxCurve& curve) { return curve.Segment(nullptr, nullptr, nullptr); }
inline int Pieces(const kxSurface& surface) {
  return surface.Segment(nullptr, nullptr, nullptr, nullptr, nullptr, nullptr);
}

// The image of a polygon of parameters (u, v, 0), without the sides that are poles.
inline kxBound BoundOn(const kxSurface& surface, const std::vector<kxVector>& corners, int spans = 16) {
  kxBound bound;
  for (std::size_t i = 0; i < corners.size(); ++i) {
    const kxVector a = corners[i], b = corners[(i + 1) % corners.size()];
    const kxCurve side = CompositeCurve(spans, [&](double t) {
      const kxVector uv = a + t * (b - a);
      return At(surface, uv.X(), uv.Y());
    });
    if (!side.IsDegen(nullptr, 1e-3)) bound.Insert(side, -1);
  }
  return bound;
}
inline std::vector<kxVector> Rectangle(double u0 = 0, double u1 = 1, double v0 = 0, double v1 = 1) {
  return {{u0, v0, 0}, {u1, v0, 0}, {u1, v1, 0}, {u0, v1, 0}};
}

// A new face in the current model, with holes after the first bound. Returns its surface.
inline kxSurface* FaceOn(const kxSurface& surface, const kxArray<kxBound>& bounds) {
  kxIntAry faceOf(bounds.Size());
  faceOf[0] = -1;
  kxArray<kxSurface> surfaces(bounds.Size());
  surfaces[0] = surface;
  kxArray<kxSurface*> made;
  kx_World->SsOp()->Generate(bounds, faceOf, surfaces, 1e-4, kxSsAll, kxFalse, &made, kxFalse, kxFalse);
  return made[0];
}

}  // namespace test
