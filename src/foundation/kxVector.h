// Points, directions and parameter points.
#pragma once

#include <cmath>

#include "foundation/kxEps.h"
#include "foundation/kxMemory.h"
#include "foundation/kxTypes.h"

class kxMatrix;

// Three doubles: a point or direction (x, y, z), a surface parameter (u, v, 0) or a curve parameter (t, 0,
// 0). Points are rows, and a matrix is applied from the right: p' = p · M. Transforms by a matrix need
// kxMatrix.h.
//
// In the tests a point lies within a tolerance t > 0 of another when their distance is at most t, and within
// 0 when all components are equal. Angular tolerances lie in [0, 1). A negative tolerance raises kxErrAssert.
class kxVector : public kxMemoryArrays {
 public:
  constexpr kxVector() noexcept = default;
  constexpr kxVector(double x, double y, double z) noexcept : x(x), y(y), z(z) {}

  constexpr double X() const noexcept { return x; }
  constexpr double Y() const noexcept { return y; }
  constexpr double Z() const noexcept { return z; }
  constexpr double& X_() noexcept { return x; }
  constexpr double& Y_() noexcept { return y; }
  constexpr double& Z_() noexcept { return z; }

  constexpr kxVector operator+(const kxVector& v) const noexcept { return {x + v.x, y + v.y, z + v.z}; }
  constexpr kxVector operator-(const kxVector& v) const noexcept { return {x - v.x, y - v.y, z - v.z}; }
  constexpr kxVector operator-() const noexcept { return {-x, -y, -z}; }
  constexpr double operator*(const kxVector& v) const noexcept { return x * v.x + y * v.y + z * v.z; }  // dot
  constexpr kxVector operator%(const kxVector& v) const noexcept {  // cross
    return {y * v.z - z * v.y, z * v.x - x * v.z, x * v.y - y * v.x};
  }
  friend constexpr kxVector operator*(const kxVector& v, double s) noexcept {
    return {v.x * s, v.y * s, v.z * s};
  }
  friend constexpr kxVector operator*(double s, const kxVector& v) noexcept { return v * s; }
  friend kxVector operator/(const kxVector& v, double d) {
    kxAssert(d != 0);
    return {v.x / d, v.y / d, v.z / d};
  }

  constexpr kxVector& operator+=(const kxVector& v) noexcept { return *this = *this + v; }
  constexpr kxVector& operator-=(const kxVector& v) noexcept { return *this = *this - v; }
  constexpr kxVector& operator*=(double s) noexcept { return *this = *this * s; }
  constexpr kxVector& operator%=(const kxVector& v) noexcept { return *this = *this % v; }
  kxVector& operator/=(double d) { return *this = *this / d; }
  constexpr kxVector& Move(const kxVector& v) noexcept { return *this += v; }
  constexpr kxVector& Scale(double s) noexcept { return *this *= s; }
  constexpr kxVector& Scale(const kxVector& c, double s) noexcept { return *this = c + s * (*this - c); }

  constexpr double Length2() const noexcept { return *this * *this; }
  double Length() const noexcept { return std::sqrt(Length2()); }
  bool IsFinite() const noexcept { return std::isfinite(x) && std::isfinite(y) && std::isfinite(z); }

  // Normalises; a vector no longer than tol becomes (0, 0, 0).
  kxVector& Unit(double tol) {
    kxAssert(tol >= 0);
    const double length2 = Length2();
    if (!(length2 > tol * tol)) return *this = kxVector();
    const double length = std::sqrt(length2);
    return *this = kxVector(x / length, y / length, z / length);
  }

  // p · m for a point; a direction leaves out the translation.
  kxVector& operator*=(const kxMatrix& m) noexcept;
  kxVector& operator%=(const kxMatrix& m) noexcept;
  kxVector& Trans(const kxMatrix& m, kxBool withMove) noexcept;

  // Counter-clockwise about a unit axis through the origin or through p, by angle radians.
  kxVector& Rotate(const kxVector& axis, double angle) noexcept;
  kxVector& Rotate(const kxVector& p, const kxVector& axis, double angle) noexcept;

  // In the plane with unit normal n through the origin or through p.
  constexpr kxVector& Mirror(const kxVector& n) noexcept { return *this -= 2 * (*this * n) * n; }
  constexpr kxVector& Mirror(const kxVector& p, const kxVector& n) noexcept {
    const kxVector d = *this - p;
    return *this = p + (d - 2 * (n * d) * n);
  }

  kxBool IsZero(double tol) const noexcept {
    return tol > 0 ? Length2() <= tol * tol : x == 0 && y == 0 && z == 0;
  }
  kxBool IsSame(const kxVector& v, double tol) const {
    if (this == &v) return kxTrue;
    kxAssert(tol >= 0);
    return tol > 0 ? (v - *this).Length2() <= tol * tol : x == v.x && y == v.y && z == v.z;
  }
  kxBool IsPara(const kxVector& v, double sinTol) const;  // a zero vector is parallel
  kxBool IsPerp(const kxVector& v, double cosTol) const;  // and perpendicular to every vector
  kxBool OnPlane(const kxVector& p, const kxVector& n, double tol) const;
  kxBool OnLine(const kxVector& p1, const kxVector& p2, double tol) const;
  kxBool OnLnSeg(const kxVector& p1, const kxVector& p2, double tol) const;
  kxBool IsLine(const kxVector& p1, const kxVector& p2, double tol) const;
  kxBool IsPlane(const kxVector& p1, const kxVector& p2, const kxVector& p3, double tol) const;

  // The angle in [0, π] between two unit vectors.
  double Angle(const kxVector& v) const;
  // The angle in [0, 2π) from this to v, counter-clockwise about the unit axis n; π/2 when one of them is
  // parallel to the axis.
  double Angle(const kxVector& v, const kxVector& n, double tol) const;

  // The unit normal of the triangle, quadrilateral or polygon, and its area where area is not null. A polygon
  // whose half perimeter, or area over half perimeter, is at most tol has no normal: (0, 0, 0) and area 0.
  kxVector Normal(const kxVector& p1, const kxVector& p2, double* area, double tol) const;
  kxVector Normal(const kxVector& p1, const kxVector& p2, const kxVector& p3, double* area, double tol) const;
  kxVector& Normal(kxVector* pts, int n, double* area, double tol);  // becomes the normal of pts

  // Splits this into s·a + t·b; a part normal to the plane of a and b is dropped. False when a and b are
  // parallel or zero and the sum misses this by more than tol.
  kxBool Divide(const kxVector& a, const kxVector& b, double* s, double* t, double tol, double angTol) const;
  // Splits this into s·a + t·b + u·c; false when the sum misses this by more than tol.
  kxBool Divide(const kxVector& a, const kxVector& b, const kxVector& c, double* s, double* t, double* u,
                double tol, double angTol) const;

  static void DelList() noexcept {}  // vectors keep no pool

 private:
  double x = 0, y = 0, z = 0;
};

// The direction of a vector; zero when that is no longer than Eps1.
inline kxVector kxUnit(kxVector v) { return v.Unit(kxCurEps().Eps1()); }
