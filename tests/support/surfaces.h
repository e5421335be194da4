// Surfaces given by a formula, for the algorithms that work on any surface data.
//
//   Surface wave([](Jet u, Jet v) { return Point{u, v, 0.1 * Sin(6.0 * u)}; });
#pragma once

#include <algorithm>
#include <cmath>
#include <functional>
#include <utility>
#include <vector>

#include "foundation/kxBox.h"
#include "foundation/kxKnot.h"
#include "foundation/kxMatrix.h"
#include "mesh/kxPolygon.h"
#include "surface/kxSfData.h"

namespace test {

// A value with its first and second derivatives by u and v.
struct Jet {
  double f, u = 0, v = 0, uu = 0, uv = 0, vv = 0;
  // Not explicit, so that plain numbers mix with jets in a formula, as in 6.0 * u. A constant has
  // no derivatives.
  Jet(double f = 0) : f(f) {}
  Jet(double f, double u, double v, double uu, double uv, double vv)
      : f(f), u(u), v(v), uu(uu), uv(uv), vv(vv) {}
};
inline Jet operator+(const Jet& a, const Jet& b) {
  return {a.f + b.f, a.u + b.u, a.v + b.v, a.uu + b.uu, a.uv + b.uv, a.vv + b.vv};
}
inline Jet operator*(const Jet& a, const Jet& b) {
  // The product rule, once and twice. For u * u at u = 3 it gives the value 9, the first
  // derivative 3 + 3 = 6 and the second 2 * 1 * 1 = 2.
  return {a.f * b.f,
          a.u * b.f + a.f * b.u,
          a.v * b.f + a.f * b.v,
          a.uu * b.f + 2 * a.u * b.u + a.f * b.uu,
          a.uv * b.f + a.u * b.v + a.v * b.u + a.f * b.uv,
          a.vv * b.f + 2 * a.v * b.v + a.f * b.vv};
}
inline Jet operator-(const Jet& a, const Jet& b) { return a + Jet(-1) * b; }
// f(a) for a function with the value f and the derivatives d1 and d2 at a.
inline Jet Chain(const Jet& a, double f, double d1, double d2) {
  return {f,
          d1 * a.u,
          d1 * a.v,
          d2 * a.u * a.u + d1 * a.uu,
          d2 * a.u * a.v + d1 * a.uv,
          d2 * a.v * a.v + d1 * a.vv};
}
inline Jet Sin(const Jet& a) { return Chain(a, std::sin(a.f), std::cos(a.f), -std::sin(a.f)); }
inline Jet Cos(const Jet& a) { return Chain(a, std::cos(a.f), -std::sin(a.f), -std::cos(a.f)); }

// What a formula returns: as each coordinate carries its derivatives, one call gives the position
// and all derivatives up to the second.
struct Point {
  Jet x, y, z;
};

inline const double pi = std::acos(-1.0);

// With breaks, the surface has that grid of pieces and knots.
class Surface : public kxSfData {
 public:
  using Map = std::function<Point(Jet, Jet)>;

  // Two breaks each way, four in all, mean a single piece; more make it a surface of several
  // pieces with knots. The base is initialised first, so the sizes are read before the vectors are
  // moved from. Breaks should rise from 0 to 1, the range that BndBox and BndStat sample.
  explicit Surface(Map map, std::vector<double> uBreaks = {0, 1}, std::vector<double> vBreaks = {0, 1})
      : kxSfData(uBreaks.size() + vBreaks.size() > 4 ? kxSfIsNurbs : kxSfIsGregory),
        map_(std::move(map)),
        breaks_{std::move(uBreaks), std::move(vBreaks)} {}

  int sampling = 0;  // what GridPnt tells the adaptive sampling of the shape
  // Counts the PosDrv calls on this object, and is mutable because those are const. PiecePosDrv
  // evaluates a temporary piece with a counter of its own, so its calls do not show here.
  mutable int evaluations = 0;

  kxBool PosDrv(double u, double v, kxVector* pos, kxVector* du = nullptr, kxVector* dv = nullptr,
                kxVector* normal = nullptr, kxVector* duu = nullptr, kxVector* duv = nullptr,
                kxVector* dvu = nullptr, kxVector* dvv = nullptr, kxVector* normalDu = nullptr,
                kxVector* normalDv = nullptr) const override {
    ++evaluations;
    // The parameters start with derivative 1 by themselves and 0 by each other; the arithmetic of
    // the jets carries this through the formula.
    const Point p = map_(Jet(u, 1, 0, 0, 0, 0), Jet(v, 0, 1, 0, 0, 0));
    const auto part = [&p](double Jet::*member) { return kxVector(p.x.*member, p.y.*member, p.z.*member); };
    const kxVector su = part(&Jet::u), sv = part(&Jet::v);
    const kxVector suu = part(&Jet::uu), suv = part(&Jet::uv), svv = part(&Jet::vv);
    const kxVector cross = su % sv;
    const double size = cross.Length();
    // Where the tangents are parallel or one vanishes, as at a pole, there is no direction to
    // divide out, and the normal and its derivatives are given as zero.
    const kxVector n = size > 0 ? cross / size : kxVector();
    // The derivative of a normalised vector is the part across it.
    const auto turn = [&](const kxVector& d) { return size > 0 ? (d - d * n * n) / size : kxVector(); };
    // Any result may be null when the caller does not want it; all are computed regardless.
    const auto set = [](kxVector* out, const kxVector& value) {
      if (out) *out = value;
    };
    set(pos, part(&Jet::f));
    set(du, su);
    set(dv, sv);
    set(normal, n);
    set(duu, suu);
    set(duv, suv);
    set(dvu, suv);
    set(dvv, svv);
    set(normalDu, turn(suu % sv + su % suv));
    set(normalDv, turn(suv % sv + su % svv));
    return kxTrue;
  }
  kxVector At(double u, double v) const {
    kxVector pos;
    PosDrv(u, v, &pos);
    return pos;
  }

  kxBool ProjPnt(const kxVector& point, kxVector* foot, double* u, double* v, double* dist, kxBool inside,
                 double maxDist, kxBool useStart, double uStart, double vStart) const override {
    // A single piece has no inner breaks to divide the search at, so it is projected onto as a
    // whole.
    if (Pieces(0) * Pieces(1) == 1)
      return ProjPntNoSegment(point, foot, u, v, dist, inside, maxDist, useStart, uStart, vStart);
    return ProjPntSegment(Breaks(0), Breaks(1), point, foot, u, v, dist, inside, maxDist, useStart, uStart,
                          vStart);
  }
  void GridPnt(kxTsType type, int n, int* nu, int* nv, kxArray<kxVector>* params, kxArray<kxVector>* points,
               kxArray<kxVector>* normals, double tol) const override {
    AdaptiveTessellation(nu, nv, params, points, normals, type, n, tol, sampling);
  }
  kxBox BndBox(double tol) const override {  // somewhat larger than the surface
    kxBox box(At(0, 0), At(0, 0), kxSpModel, tol);
    // The surface can bulge between the 65 by 65 samples, which is why the box is widened
    // afterwards by a hundredth of its diagonal.
    for (int i = 0; i <= 64; ++i) {
      for (int j = 0; j <= 64; ++j) box.Resize(At(i / 64.0, j / 64.0));
    }
    return box.Resize((box.MaxPnt() - box.MinPnt()).Length() * 0.01);
  }
  kxBndStat BndStat(kxPrmType side, double tol) const override {
    // Steps of 0.125 are exact in binary, so t reaches 1 and both ends are among the nine samples.
    // One pair farther apart than the tolerance makes the surface open.
    for (double t = 0; t <= 1; t += 0.125) {
      const bool acrossU = side == kxPrmU0 || side == kxPrmU1;
      if (!(acrossU ? At(0, t).IsSame(At(1, t), tol) : At(t, 0).IsSame(At(t, 1), tol))) return kxBndOpen;
    }
    return kxBndClosed;
  }

  // The copy has the formula and the breaks, but sampling and evaluations start again at 0.
  Surface* Copy() const override { return new Surface(map_, breaks_[0], breaks_[1]); }
  using kxSfData::Knot;
  kxArray<kxKnot> Knot(kxPrmType direction) const override {
    kxArray<kxKnot> knots;
    // A surface of one piece reports no knots, in line with the type chosen in the constructor.
    if (Pieces(0) * Pieces(1) == 1) return knots;
    for (double t : breaks_[direction == kxPrmV]) knots.Insert(kxKnot(t, 1), -1);
    return knots;
  }
  // The piece has its own parameters from 0 to 1, so its derivatives shrink with its width: on a
  // piece from 0.25 to 0.75 the first one by u is half that of the whole surface. The formula is
  // captured by value, so the piece may outlive this surface.
  kxSfData* Segment(int i, int j) const override {
    const double u0 = breaks_[0][i], u1 = breaks_[0][i + 1], v0 = breaks_[1][j], v1 = breaks_[1][j + 1];
    return new Surface([=, map = map_](Jet u, Jet v) { return map(u0 + (u1 - u0) * u, v0 + (v1 - v0) * v); });
  }
  void PiecePosDrv(int i, int j, double s, double t, kxVector* pos, kxVector* ds,
                   kxVector* dt) const override {
    // The pointer keeps the temporary piece for this one call. The derivatives are by s and t of
    // the piece, not by u and v.
    kxPtr<kxSfData>(Segment(i, j))->PosDrv(s, t, pos, ds, dt);
  }
  kxBox PieceBox(int i, int j) const override { return kxPtr<kxSfData>(Segment(i, j))->BndBox(0); }
  kxSfBend PieceBend(int i, int j) const override {  // somewhat above that of the samples
    kxSfBend bend{};
    struct Second {
      kxVector uu, uv, vv;
    };
    // Jets stop at second derivatives, so the third ones are taken as differences over this step.
    // The margin of 5 percent allows for what lies between the samples.
    constexpr double step = 1e-5, margin = 1.05;
    const auto at = [&](double u, double v) {
      Second s;
      PosDrv(u, v, nullptr, nullptr, nullptr, nullptr, &s.uu, &s.uv, nullptr, &s.vv);
      return s;
    };
    const auto raise = [](double& most, const kxVector& d) { most = std::max(most, margin * d.Length()); };
    // 33 by 33 samples with the borders of the piece, so k = 34 lies 1/32 in from both first
    // sides. Unlike those of PiecePosDrv, the derivatives are by the parameters of the whole
    // surface.
    for (int k = 0; k < 33 * 33; ++k) {
      const double u = std::lerp(breaks_[0][i], breaks_[0][i + 1], k % 33 / 32.0),
                   v = std::lerp(breaks_[1][j], breaks_[1][j + 1], k / 33 / 32.0);
      kxVector du, dv;
      PosDrv(u, v, nullptr, &du, &dv);
      bend.speeds[0].Resize(du);
      bend.speeds[1].Resize(dv);
      // At the last samples this goes one step past the piece, and at its end past the surface, so
      // the formula must hold slightly beyond 1.
      const Second here = at(u, v), right = at(u + step, v), above = at(u, v + step);
      raise(bend.uu, here.uu);
      raise(bend.uv, here.uv);
      raise(bend.vv, here.vv);
      raise(bend.uuu, (right.uu - here.uu) / step);
      raise(bend.uuv, (right.uv - here.uv) / step);
      raise(bend.uvv, (above.uv - here.uv) / step);
      raise(bend.vvv, (above.vv - here.vv) / step);
    }
    // The boxes of first derivatives are widened by 5 percent of their diagonal, as a factor on
    // the lengths would not fit a box.
    for (kxBox& speeds : bend.speeds)
      speeds.Resize((speeds.MaxPnt() - speeds.MinPnt()).Length() * (margin - 1));
    return bend;
  }
  std::array<kxBox, 2> PieceSpeeds(int i, int j, int columns, int rows) const override {
    std::array<kxBox, 2> all;
    // Runs through the block row by row: with three columns, k = 4 is the piece (i + 1, j + 1).
    for (int k = 0; k < columns * rows; ++k) {
      const kxSfBend bend = PieceBend(i + k % columns, j + k / columns);
      for (int d : {0, 1}) all[d].Resize(bend.speeds[d]);
    }
    return all;
  }
  std::pair<int, int> NearestPiece(const kxVector& point) const override {
    std::vector<double> distances;
    // Pieces are compared by their middle points alone, so the one found need not hold the nearest
    // point of the surface. Of equal distances the first wins. With four pieces along u, index 6
    // is the piece (2, 1).
    for (int k = 0; k < Pieces(0) * Pieces(1); ++k) {
      kxVector middle;
      PiecePosDrv(k % Pieces(0), k / Pieces(0), 0.5, 0.5, &middle, nullptr, nullptr);
      distances.push_back((middle - point).Length());
    }
    const int nearest = std::ranges::min_element(distances) - distances.begin();
    return {nearest % Pieces(0), nearest / Pieces(0)};
  }
  // Gives the breaks and the number of pieces; the arrays for geometry are left as they are, since
  // a formula has no control points.
  int Segment(kxDoubleAry* uKnots, kxDoubleAry* vKnots, kxArray<kxVector>*, kxArray<kxVector>*,
              kxArray<kxVector>*, kxArray<kxVector>*) const override {
    if (uKnots) *uKnots = Breaks(0);
    if (vKnots) *vKnots = Breaks(1);
    return Pieces(0) * Pieces(1);
  }

  Surface& Move(const kxVector&) override { Refuse(); }
  Surface& Rotate(const kxVector&, const kxVector&, double) override { Refuse(); }
  Surface& Scale(const kxVector&, double) override { Refuse(); }
  Surface& Mirror(const kxVector&, const kxVector&) override { Refuse(); }
  Surface& Trans(const kxMatrix&) override { Refuse(); }
  Surface& Reverse() override { Refuse(); }
  Surface& RotPrm(int) override { Refuse(); }
  kxStat IsValid() const override { return kxSfData::IsValid(); }
  int MaxLen(kxBool) const override { return Refuse(); }
  char* Encode(kxBool, int*) const override { return Refuse(), nullptr; }
  double Area(double, double, double, double) const override { return Refuse(); }
  int Degree(kxPrmType) const override { return 3; }
  // This and the shape tests below answer no even for a flat formula, so callers get no special
  // shape to work with.
  kxBool IsDegen(kxPrmType, kxVector*, double) const override { return kxFalse; }
  kxBool IsPlane(kxVector*, kxVector*, kxVector*, kxVector*, double*, double*, double) const override {
    return kxFalse;
  }
  kxBool IsTabul(kxCvData**, kxVector*, kxPrmType*, double) const override { return kxFalse; }
  kxBool IsRuled(kxCvData**, kxCvData**, kxPrmType*, double) const override { return kxFalse; }
  // Compares identity, so even a Copy counts as different.
  kxBool IsSame(const kxSfData* other, double) const override { return other == this; }
  kxCvData* IsoPrm(kxPrmType, double) const override { return Refuse(), nullptr; }

 private:
  int Pieces(int d) const { return static_cast<int>(breaks_[d].size()) - 1; }
  kxDoubleAry Breaks(int d) const { return {breaks_[d].data(), Pieces(d) + 1, 0}; }
  // Throws, and so never returns: functions that return a reference can end with it. Its type int
  // lets those that return a number write it as their result.
  [[noreturn]] static int Refuse() { kxErrNoSupport().Throw(__FILE__, __LINE__); }

  Map map_;
  std::vector<double> breaks_[2];
};

// z = height(x, y) over the unit square, scaled by size.
template <class Height>
Surface HeightField(Height height, double size = 1) {
  // The height is called with u and v from 0 to 1 and is not scaled itself: with size 10, u = 0.5
  // lies at x = 5 but passes 0.5.
  return Surface([=](Jet u, Jet v) { return Point{size * u, size * v, height(u, v)}; });
}

// A tube about the z axis, closed in u.
inline Surface Tube(double radius, double length) {
  // At u = 0 and u = 1 the point is on the positive x axis, at 0.25 on the y axis. With positive
  // sizes the normal points outwards.
  return Surface([=](Jet u, Jet v) {
    return Point{radius * Cos(2 * pi * u), radius * Sin(2 * pi * u), length * v};
  });
}

// The samples of a surface, u running fastest.
struct Grid {
  int nu = 0, nv = 0;
  kxArray<kxVector> params, points, normals;

  // With nu = 5, Param(2, 1) is entry 7; points and normals are indexed the same way.
  const kxVector& Param(int i, int j) const { return params[j * nu + i]; }
};

inline Grid Sample(const Surface& surface, int n, double tol, kxTsType type = kxTsFull) {
  Grid grid;
  surface.GridPnt(type, n, &grid.nu, &grid.nv, &grid.params, &grid.points, &grid.normals, tol);
  return grid;
}

// The largest distance of the surface from the flat cells of the grid, cut as PolygonMain cuts them.
inline double LargestGap(const Surface& surface, const Grid& grid) {
  // The first point of the last row. The corners of the whole grid decide one diagonal for all
  // cells: rising, from p00 to p11, unless the other one is shorter.
  const int last = grid.nu * (grid.nv - 1);
  const bool rising = (grid.points[grid.nu - 1] - grid.points[last]).Length2() >=
                      (grid.points[0] - grid.points[last + grid.nu - 1]).Length2();
  double gap = 0;
  for (int j = 0; j + 1 < grid.nv; ++j) {
    for (int i = 0; i + 1 < grid.nu; ++i) {
      const int k = j * grid.nu + i;
      const kxVector &p00 = grid.points[k], &p10 = grid.points[k + 1];
      const kxVector &p01 = grid.points[k + grid.nu], &p11 = grid.points[k + grid.nu + 1];
      // 49 inner points of each cell; its borders are left out.
      for (double s = 0.125; s < 1; s += 0.125) {
        for (double t = 0.125; t < 1; t += 0.125) {
          // Each triangle is followed from one of its corners. For the falling cut, s = 0.75 and t
          // = 0.5 lie beyond the diagonal and give a quarter of p11, a quarter of p01 and half of
          // p10.
          const kxVector flat = rising ? (s >= t ? p00 + s * (p10 - p00) + t * (p11 - p10)
                                                 : p00 + t * (p01 - p00) + s * (p11 - p01))
                                       : (s + t <= 1 ? p00 + s * (p10 - p00) + t * (p01 - p00)
                                                     : p11 + (1 - s) * (p01 - p11) + (1 - t) * (p10 - p11));
          // Two opposite corners are enough, as the cell is taken to be a rectangle in u and v.
          const kxVector &a = grid.params[k], &b = grid.params[k + grid.nu + 1];
          kxVector pos, normal;
          surface.PosDrv(a.X() + s * (b.X() - a.X()), a.Y() + t * (b.Y() - a.Y()), &pos, nullptr, nullptr,
                         &normal);
          // Only the part along the normal counts, so a flat point that is merely shifted along
          // the surface adds no gap. Where the normal is zero, the sample adds nothing.
          gap = std::max(gap, std::fabs((pos - flat) * normal));
        }
      }
    }
  }
  return gap;
}

}  // namespace test
