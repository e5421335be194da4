// The curves that the tests of this room share, and judges that don't use the kernel's evaluation.
#pragma once

#include <gtest/gtest.h>

#include <algorithm>
#include <limits>
#include <random>
#include <string>

#include "curve/kxCurve.h"
#include "foundation/kxKnot.h"
#include "support/curves.h"
#include "support/maths.h"
#include "support/raised.h"
#include "support/world.h"

namespace test {

constexpr double pi = std::numbers::pi;
constexpr double notANumber = std::numeric_limits<double>::quiet_NaN();
constexpr kxVector origin, xAxis(1, 0, 0), yAxis(0, 1, 0), zAxis(0, 0, 1);

inline kxDoubleAry Numbers(const std::vector<double>& values) {
  return kxDoubleAry(values.data(), values.size(), 0);
}
inline kxArray<kxVector> Vectors(const std::vector<kxVector>& values) {
  return kxArray<kxVector>(values.data(), values.size(), 0);
}

inline kxCurve Handle(const kxCvData& data) { return kxCurve(data.Copy(), 0.0); }

inline kxVector SpeedAt(const kxCurve& curve, double t) {
  kxVector d1;
  curve.PosDrv(t, nullptr, &d1, nullptr);
  return d1;
}

inline std::vector<double> KnotsOf(const kxCurve& curve) {
  std::vector<double> values;
  for (const kxKnot& knot : curve.Knot()) values.push_back(knot.Val());
  return values;
}

inline kxCurve Arc(double radius, const std::vector<double>& angles, double tol = 0) {
  return kxCurve().Circ(radius * xAxis, origin, zAxis, Numbers(angles), tol, 0);
}

// The curve runs from t0 to t1 of the other.
inline testing::AssertionResult Follows(const kxCurve& curve, const kxCurve& other, double t0, double t1,
                                        double tol) {
  for (int i = 0; i <= 32; ++i) {
    testing::AssertionResult same =
        Near(PointAt(curve, i / 32.0), PointAt(other, t0 + (t1 - t0) * i / 32), tol);
    if (!same) return same << " at " << i / 32.0;
  }
  return testing::AssertionSuccess();
}

// A B-spline as a textbook has it, evaluated with more digits than the kernel has.
struct PlainSpline {
  int p;
  std::vector<double> knots;  // the full sequence
  std::vector<kxVector> points;

  kxCurve Curve() const { return kxCurve().Nurbs(p, points.size(), knots.data(), points.data(), 0, 0); }

  // De Boor's algorithm on the differences that give a derivative; a knot belongs to the span on its left.
  kxVector At(double t, int derivative = 0) const {
    if (derivative > p) return {};
    const int s = std::lower_bound(&knots[p + 1], &knots[points.size()], t) - knots.data() - 1;
    const auto coordinate = [&](double (kxVector::*get)() const) {
      std::vector<long double> d(p + 1), u(&knots[s - p], &knots[s + p] + 1);
      for (int j = 0; j <= p; ++j) d[j] = (points[s - p + j].*get)();
      for (int r = 1; r <= p; ++r) {
        for (int j = p; j >= r; --j) {
          const long double slope = (d[j] - d[j - 1]) / (u[j + p + 1 - r] - u[j]);
          d[j] = r <= derivative ? (p + 1 - r) * slope : d[j - 1] + (t - u[j]) * slope;
        }
      }
      return static_cast<double>(d[p]);
    };
    return {coordinate(&kxVector::X), coordinate(&kxVector::Y), coordinate(&kxVector::Z)};
  }
};

struct Dice {
  double Between(double a, double b) { return std::uniform_real_distribution<>(a, b)(engine); }
  int Below(int n) { return engine() % n; }
  kxVector Point() { return {Between(-1, 1), Between(-1, 1), Between(-1, 1)}; }

  // Uneven knots, each up to mostMult times.
  PlainSpline Spline(int p, int spans, int mostMult) {
    std::vector<double> inner;
    for (int i = 1; i < spans; ++i)
      inner.insert(inner.end(), 1 + Below(mostMult), (i + Between(-0.45, 0.45)) / spans);
    return Over(p, inner);
  }
  PlainSpline Over(int p, const std::vector<double>& inner) {
    PlainSpline spline{p, Clamped(p, inner), std::vector<kxVector>(inner.size() + p + 1)};
    for (kxVector& point : spline.points) point = Point();
    return spline;
  }

  std::mt19937 engine{12};
};

// One gentle, twisted curve of each kind and form, a few units large.
struct Shape {
  std::string name;
  kxCurve curve;
};
inline kxArray<Shape> Shapes() {
  const std::vector<kxVector> wave{{0, 0, 0},   {1, 1, 0}, {2, 1.5, 0.5}, {3, 1, 1},
                                   {4, 0.5, 1}, {5, 1, 2}, {6, 1.5, 2},   {7, 1, 3}};
  const Shape shapes[] = {
      {"Bezier", kxCurve().Bez3(wave.data(), 0)},
      {"one segment", kxCurve().Compo(4, Clamped(3, {}).data(), wave.data(), 0, 0)},
      {"composite", kxCurve().Compo(8, Clamped(3, {0.2, 0.35, 0.6, 0.85}).data(), wave.data(), 0, 0)},
      {"helix", Handle(Helix(12, 2, 6, 1))},
      {"quadratic", Handle(Spline(2, {0.1, 0.35, 0.5, 0.6, 0.85}, wave))},
      {"cubic", Handle(Spline(3, {0.2, 0.5, 0.5, 0.85}, wave))},
      {"one span", Handle(Spline(7, {}, wave))},
  };
  return kxArray<Shape>(shapes, std::size(shapes), 0);
}

// Each of them in both directions.
template <class Check>
void ForEachShape(Check check) {
  for (const Shape& shape : Shapes()) {
    for (const bool reversed : {false, true}) {
      SCOPED_TRACE(shape.name + (reversed ? ", reversed" : ""));
      check(reversed ? shape.curve.RevDir() : shape.curve);
    }
  }
}

}  // namespace test
