// Trimmed faces built by code, for the tests and benchmarks of tessellation. They need a running world.
#pragma once

#include <vector>

#include "element/kxWorld.h"
#include "surface/kxBound.h"
#include "surface/kxSfLib.h"
#include "surface/kxSurface.h"
#include "surfaces.h"

namespace test {

// How a face is to be meshed; the defaults are those of a host.
struct MeshSettings {
  kxTriType form = kxTriTriangle;
  kxTsType type = kxTsFull;
  int count = 32;
  double tol = 0.2;
};

struct TrimmedFace {
  kxSurface surface;
  kxArray<kxBound> bounds = {};

  TrimmedFace& Add(const kxBound& bound) { return bounds.Insert(bound, -1), *this; }
  kxPolygon Mesh(const MeshSettings& how = {}) const {
    return kx_World->SfLib()->Polygon(bounds, surface, how.form, how.type, kxTrue, how.count, how.tol);
  }
  // Seen from the other side.
  TrimmedFace Flipped() const {
    TrimmedFace back{surface.RevNorm()};
    for (const kxBound& bound : bounds) {
      kxBound reversed = bound.Copy();
      reversed.Reverse();
      back.Add(reversed);
    }
    return back;
  }
};

// Boundaries.

using Points = std::vector<kxVector>;

inline kxCurve Straight(const kxVector& from, const kxVector& to) { return kxCurve().Line(from, to, 0.0); }

inline kxCurve Arc(const kxVector& start, const kxVector& centre, const kxVector& axis, double angle) {
  return kxCurve().Circ(start, centre, axis, kxDoubleAry(&angle, 1, 0), 1e-4, 0);
}

inline kxBound Chain(std::initializer_list<kxCurve> sides) {
  kxBound bound;
  for (const kxCurve& side : sides) {
    if (side.CvData()) bound.Insert(side, -1);
  }
  return bound;
}

inline kxBound Through(const Points& corners) {
  const int n = static_cast<int>(corners.size());
  kxBound bound(n, kxExtNone);
  for (int i = 0; i < n; ++i) bound[i] = Straight(corners[i], corners[(i + 1) % n]);
  return bound;
}

// In the plane z = 0, counter-clockwise.
inline Points Rectangle(double x0, double y0, double x1, double y1) {
  return {{x0, y0, 0}, {x1, y0, 0}, {x1, y1, 0}, {x0, y1, 0}};
}
inline Points Regular(const kxVector& centre, double radius, int n) {
  Points corners;
  for (int i = 0; i < n; ++i)
    corners.push_back(centre + kxVector(radius, 0, 0).Rotate({0, 0, 1}, 2 * pi * i / n));
  return corners;
}
inline Points Backwards(const Points& corners) { return {corners.rbegin(), corners.rend()}; }

// A whole circle in the plane z = 0, counter-clockwise for the sense 1.
inline kxBound Circle(const kxVector& centre, double radius, double sense, double startAngle = 0) {
  return Chain(
      {Arc(centre + kxVector(radius, 0, 0).Rotate({0, 0, 1}, startAngle), centre, {0, 0, sense}, 2 * pi)});
}

// Flat surfaces: the square from (0, 0, 0) to (size, size, 0).

inline kxSurface Square(double size) {
  return kxSurface().Plane(size, size, {}, {1, 0, 0}, {0, 1, 0}, {0, 0, 1}, 0, 0, 1, 1);
}

// It doesn't own up to being flat, and has an even grid of so many lines.
inline kxSurface Gridded(double size, int columns, int rows) {
  struct Data : Surface {
    Data(double size, int columns, int rows)
        : Surface([size](Jet u, Jet v) {
            return Point{size * u, size * v, 0};
          }),
          size(size),
          columns(columns),
          rows(rows) {}
    kxBool ProjPnt(const kxVector& p, kxVector* foot, double* u, double* v, double*, kxBool, double, kxBool,
                   double, double) const override {
      *foot = p, *u = p.X() / size, *v = p.Y() / size;
      return kxTrue;
    }
    void GridPnt(kxTsType, int, int* nu, int* nv, kxArray<kxVector>* params, kxArray<kxVector>* points,
                 kxArray<kxVector>*, double) const override {
      *nu = columns, *nv = rows;
      *params = kxArray<kxVector>(columns * rows);
      *points = kxArray<kxVector>(columns * rows);
      for (int k = 0; k < columns * rows; ++k) {
        (*params)[k] = kxVector(k % columns / (columns - 1.0), k / columns / (rows - 1.0), 0);
        (*points)[k] = size * (*params)[k];
      }
    }
    const double size;
    const int columns, rows;
  };
  return kxSurface(new Data(size, columns, rows));
}

// Surfaces of revolution about the z axis.

// A line or an arc in the half plane y = 0, x >= 0, from s = 0 to 1; the normal lies on its right.
struct Profile {
  static Profile Line(const kxVector& from, const kxVector& to) { return {from, to, 0}; }
  static Profile Cylinder(double radius, double height) { return Line({radius, 0, 0}, {radius, 0, height}); }
  static Profile Cone(double radius, double height) { return Line({radius, 0, 0}, {0, 0, height}); }
  static Profile Sphere(double radius) { return {{0, 0, -radius}, {}, pi}; }
  static Profile Torus(double major, double minor) { return {{major + minor, 0, 0}, {major, 0, 0}, 2 * pi}; }

  kxVector start, other;  // the end of a line, the centre of an arc
  double angle;

  kxVector At(double s) const {
    return angle ? kxVector(start).Rotate(other, {0, -1, 0}, s * angle) : (1 - s) * start + s * other;
  }
  kxCurve Curve(double s0 = 0, double s1 = 1) const {
    return angle ? Arc(At(s0), other, {0, -1, 0}, (s1 - s0) * angle) : Straight(At(s0), At(s1));
  }
  kxSurface Turned(double by = 2 * pi) const {
    return kxSurface().Revol(Curve(), {}, {0, 0, 1}, kxDoubleAry(&by, 1, 0), 1e-4);
  }

  // Of a point from the whole surface; negative behind it.
  double Distance(const kxVector& p) const {
    const kxVector q(std::hypot(p.X(), p.Y()), 0, p.Z());
    if (angle) return (q - other).Length() - (start - other).Length();
    return ((other - start).Unit(0) % (q - start)).Y();
  }
};

// The part between two angles, in whole turns, and two places of the profile.
struct Sector {
  double t0 = 0, t1 = 1, s0 = 0, s1 = 1;

  kxBound Bound(const Profile& profile) const {
    const kxVector z(0, 0, 1);
    const auto parallel = [&](double s) {
      const kxVector p = profile.At(s).Rotate(z, 2 * pi * t0);
      return std::hypot(p.X(), p.Y()) < 1e-9 ? kxCurve() : Arc(p, p.Z() * z, z, 2 * pi * (t1 - t0));
    };
    const auto meridian = [&](double t) -> kxCurve {
      return profile.Curve(s0, s1).Rotate({}, z, 2 * pi * t);
    };
    return Chain({parallel(s0), meridian(t1), parallel(s1).RevDir(), meridian(t0).RevDir()});
  }
  double Area(const Profile& profile) const {
    constexpr int steps = 1000;
    double area = 0;
    for (int i = 0; i < steps; ++i) {
      const kxVector p = profile.At(s0 + (s1 - s0) * i / steps),
                     q = profile.At(s0 + (s1 - s0) * (i + 1) / steps);
      area += pi * (t1 - t0) * (p.X() + q.X()) * (q - p).Length();
    }
    return area;
  }
};

// A closed cubic curve through points of a surface, those of a circle in its parameter square.
inline kxBound RoundOn(const kxSurface& surface, double u, double v, double radius, double sense) {
  constexpr int spans = 24;
  kxDoubleAry knots(spans + 1);
  kxArray<kxVector> points(spans + 1), tangents(spans + 1);
  for (int i = 0; i <= spans; ++i) {
    const double angle = sense * 2 * pi * (i % spans) / spans, c = radius * std::cos(angle),
                 s = radius * std::sin(angle);
    kxVector du, dv;
    surface.PosDrv(u + c, v + s, &points[i], &du, &dv);
    tangents[i] = sense * 2 * pi * (c * dv - s * du);
    knots[i] = double(i) / spans;
  }
  return Chain({kxCurve().Compo(knots, points, tangents, 1e-9, 0)});
}

// A bicubic B-spline surface of waves over a square of 100, with n x n control points.
inline kxSurface Waves(int n) {
  std::vector<double> knots;
  for (int i = -3; i <= n; ++i) knots.push_back(std::clamp(i / (n - 3.0), 0.0, 1.0));
  Points net;
  for (int k = 0; k < n * n; ++k) {
    const double x = 100.0 * (k % n) / (n - 1), y = 100.0 * (k / n) / (n - 1);
    net.emplace_back(x, y, 8 * std::sin(x / 12) * std::cos(y / 17));
  }
  return kxSurface().Nurbs(3, 3, n, n, knots.data(), knots.data(), net.data(), 1e-9);
}

// A sheet of 60 x 40 with straight edges, of which one corner is raised by 20.
inline TrimmedFace RaisedSheet() {
  const double knots[] = {0, 0, 1, 1};
  const kxVector net[] = {{0, 0, 0}, {60, 0, 0}, {0, 40, 0}, {60, 40, 20}};
  return TrimmedFace{kxSurface().Nurbs(1, 1, 2, 2, knots, knots, net, 0)}.Add(
      Through({net[0], net[1], net[3], net[2]}));
}
// The distance of a point from it.
inline double RaisedSheetDistance(const kxVector& p) {
  const double u = p.X() / 60, v = p.Y() / 40;
  return (p.Z() - 20 * u * v) / std::hypot(1, v / 3, u / 2);
}

}  // namespace test
