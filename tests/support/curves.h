// Chains of cubic Bezier pieces, for the algorithms that work on any curve data.
#pragma once

#include <algorithm>
#include <cmath>
#include <utility>
#include <vector>

#include "curve/kxCvData.h"
#include "foundation/kxBox.h"
#include "foundation/kxKnot.h"
#include "foundation/kxMatrix.h"
#include "foundation/kxStr.h"
#include "mesh/kxPolyln.h"

namespace test {

class Cubic : public kxCvData {
 public:
  // 3n + 1 control points for n pieces; the knots are evenly spread unless they are given. A single piece has
  // knots only when they are.
  explicit Cubic(std::vector<kxVector> points, const std::vector<double>& knots = {},
                 kxSpType space = kxSpModel)
      : kxCvData(points.size() > 4 || !knots.empty() ? kxCvIsComposite : kxCvIsBezier, space),
        points_(std::move(points)),
        knots_(Pieces() + 1) {
    const int n = Pieces();
    kxAssert(n >= 1 && points_.size() % 3 == 1);
    for (int i = 0; i <= n; ++i) knots_[i] = knots.empty() ? double(i) / n : knots.at(i);
  }
  Cubic(const Cubic& other)
      : kxCvData(other.CvType(), other.SpType()), points_(other.points_), knots_(other.knots_.Copy()) {
    if (other.TstCrc()) other.CircleCopy(this);
  }

  // The curve p(t) for t from 0 to 1, followed closely by n pieces; d is its derivative.
  template <class Position, class Derivative>
  static Cubic Follow(int n, Position p, Derivative d) {
    std::vector<kxVector> points{p(0.0)};
    const double h = 1.0 / n;
    for (int i = 0; i < n; ++i) {
      points.push_back(p(i * h) + d(i * h) * (h / 3));
      points.push_back(p((i + 1) * h) - d((i + 1) * h) * (h / 3));
      points.push_back(p((i + 1) * h));
    }
    return Cubic(points);
  }
  static Cubic Helix(int n, double radius, double height, double turns) {
    const double w = 2 * std::acos(-1.0) * turns;
    return Follow(
        n, [=](double t) { return kxVector(radius * std::cos(w * t), radius * std::sin(w * t), height * t); },
        [=](double t) {
          return kxVector(-radius * w * std::sin(w * t), radius * w * std::cos(w * t), height);
        });
  }

  kxVector At(double t) const {
    kxVector p;
    PosDrv(t, &p, nullptr, nullptr);
    return p;
  }

  void PosDrv(double t, kxVector* pos, kxVector* d1, kxVector* d2) const override {
    if (TstCrc()) return CirclePosDrv(t, pos, d1, d2);
    const int i = GetTPrmIndex(t, knots_);
    const double speed = 1 / (knots_[i + 1] - knots_[i]);
    const double u = (t - knots_[i]) * speed, w = 1 - u;
    const kxVector* const p = &points_[3 * i];
    if (pos) *pos = w * w * w * p[0] + 3 * w * w * u * p[1] + 3 * w * u * u * p[2] + u * u * u * p[3];
    if (d1) *d1 = 3 * speed * (w * w * (p[1] - p[0]) + 2 * w * u * (p[2] - p[1]) + u * u * (p[3] - p[2]));
    if (d2) *d2 = 6 * speed * speed * (w * (p[2] - 2 * p[1] + p[0]) + u * (p[3] - 2 * p[2] + p[1]));
  }
  kxBool ProjPnt(const kxVector& p, kxVector* foot, double* t, double* dist, kxBool bounded, double maxDist,
                 kxBool useGuess, double guess) const override {
    if (TstCrc()) return CircleProjPnt(p, foot, t, dist, bounded, maxDist, useGuess, guess);
    if (Pieces() == 1) return ProjPntNoSegment(p, foot, t, dist, bounded, maxDist, useGuess, guess);
    return ProjPntSegment(knots_, p, foot, t, dist, bounded, maxDist, useGuess, guess);
  }
  void PassPnt(kxTsType type, int count, kxDoubleAry* params, kxArray<kxVector>* points,
               double tol) const override {
    AdaptiveTessellation(params, points, type, count, tol);
  }
  kxBox BndBox(double tol) const override {
    kxBox box(points_[0], points_[0], SpType(), UseTol(tol));
    for (const kxVector& p : points_) box.Resize(p);
    return box;
  }

  int CtlNum() const override { return static_cast<int>(points_.size()); }
  kxArray<kxKnot> Knot() const override {
    kxArray<kxKnot> knots;
    if (CvType() == kxCvIsBezier) return knots;
    knots.Resize(Pieces() + 1);
    for (int i = 0; i <= Pieces(); ++i) knots[i] = kxKnot(knots_[i], 1);
    return knots;
  }
  kxCvData* Segment(int i) const override {
    return new Cubic({points_.begin() + 3 * i, points_.begin() + 3 * i + 4}, {}, SpType());
  }
  int Segment(kxDoubleAry* knots, kxArray<kxVector>*, kxArray<kxVector>*) const override {
    if (knots) *knots = knots_.Copy();
    return Pieces();
  }

  Cubic* Copy() const override { return new Cubic(*this); }
  kxCvData* AdjPnt(kxPrmType end, const kxVector& p, kxCntStat keep, kxBool inPlace) const override {
    Cubic* const result =
        inPlace ? const_cast<Cubic*>(this) : new Cubic(points_, {knots_.begin(), knots_.end()}, SpType());
    (end == kxPrmStart ? result->points_.front() : result->points_.back()) = p;
    if (TstCrc()) CircleAdjPnt(end, p, keep, result);
    return result;
  }
  Cubic& Move(const kxVector& d) override {
    if (TstCrc()) CircleMove(d);
    return Change([&](kxVector& p) { p.Move(d); });
  }
  Cubic& Rotate(const kxVector& origin, const kxVector& axis, double angle) override {
    if (TstCrc()) CircleRotate(origin, axis, angle);
    return Change([&](kxVector& p) { p.Rotate(origin, axis, angle); });
  }
  Cubic& Scale(const kxVector& centre, double factor) override {
    if (TstCrc()) CircleScale(centre, factor);
    return Change([&](kxVector& p) { p.Scale(centre, factor); });
  }
  Cubic& Mirror(const kxVector& origin, const kxVector& normal) override {
    if (TstCrc()) CircleMirror(origin, normal);
    return Change([&](kxVector& p) { p.Mirror(origin, normal); });
  }
  Cubic& Trans(const kxMatrix& m) override {
    if (TstCrc()) CircleTrans(m);
    return Change([&](kxVector& p) { p *= m; });
  }
  Cubic& Reverse() override {
    if (TstCrc()) CircleReverse();
    std::reverse(points_.begin(), points_.end());
    knots_.Reverse();
    for (double& t : knots_) t = 1 - t;
    return *this;
  }

  int Degree() const override { return 3; }
  kxBndStat BndStat() const override {
    return StrPnt().IsSame(EndPnt(), UseTol(0)) ? kxBndClosed : kxBndOpen;
  }
  kxBool IsSame(const kxCvData* other, double) const override { return other == this; }
  kxBool IsPlanar(kxVector*, kxVector*, double) const override { return kxFalse; }
  kxBool IsDegen(kxVector*, double) const override { return kxFalse; }
  kxBool IsLine(kxVector*, kxVector*, double) const override { return kxFalse; }
  kxBool IsCirc(kxVector* centre, kxVector* x, kxVector* y, kxVector* normal, double* radius, double* angle,
                double tol) const override {
    return TstCrc() && CircleIsCirc(centre, x, y, normal, radius, angle, tol);
  }

  int MaxLen(kxBool asText) const override {
    return 64 + static_cast<int>(kxStr::MaxLen(asText, kxStrVector, CtlNum()));
  }
  char* Encode(kxBool asText, int* len) const override {
    return kxStrWriter(asText).Tag("cubic  ").Put(kxStrVector, CtlNum(), points_.data()).Release(len);
  }
  double Length(double, double) const override { Refuse(); }
  kxVector MeanVec(double, double) const override { Refuse(); }
  kxBool OnPlane(const kxVector&, const kxVector&, double) const override { Refuse(); }
  kxIntStat IntLine(const kxCvData*, kxArray<kxVector>*, kxArray<kxVector>*, kxDoubleAry*, kxDoubleAry*,
                    double) const override {
    Refuse();
  }
  kxCvData* Planar(const kxVector&, const kxVector&) const override { Refuse(); }
  kxCvData* AdjVec(kxPrmType, const kxVector&) const override { Refuse(); }
  kxCvData* Divide(double, double, kxBool*, kxCvData**, kxCvData**) const override { Refuse(); }
  kxCvData* Merge(const kxCvData*, const kxCvData*, kxBool*, double*, double*) const override { Refuse(); }

 private:
  int Pieces() const { return static_cast<int>(points_.size()) / 3; }
  template <class Each>
  Cubic& Change(Each each) {
    for (kxVector& p : points_) each(p);
    return *this;
  }
  [[noreturn]] static void Refuse() { kxErrNoSupport().Throw(__FILE__, __LINE__); }

  std::vector<kxVector> points_;
  kxDoubleAry knots_;
};

}  // namespace test
