// Affine transforms and coordinate frames.
#pragma once

#include "foundation/kxVector.h"

// A 4 × 4 matrix that is applied to rows: p' = p · M. Rows 0 to 2 hold the images of the axes, row 3 the
// origin, and column 3 is exactly (0, 0, 0, 1) in every affine matrix. The flag F marks a rigid frame
// (right-handed, orthonormal axes), which is inverted by transposition; whoever writes elements through M_
// sets F_ too.
class kxMatrix {
 public:
  constexpr kxMatrix() noexcept = default;

  // The frame with the given rows. With both tolerances negative the axes must be orthonormal and
  // right-handed. Otherwise axes that are so within tol and angTol are made exact, and F tells whether they
  // were; axes that are no rigid frame must be independent (kxErrInvVector).
  kxMatrix(const kxVector& origin, const kxVector& x, const kxVector& y, const kxVector& z, double tol,
           double angTol, kxPrjType prj);

  double M(int i, int j) const { return At(Index(i), Index(j)); }
  double& M_(int i, int j) { return At(Index(i), Index(j)); }
  constexpr kxBool F() const noexcept { return f; }
  constexpr kxBool IsMvRot() const noexcept { return f; }
  constexpr kxBool& F_() noexcept { return f; }
  constexpr kxPrjType Prj() const noexcept { return prj; }
  constexpr kxPrjType PrjType() const noexcept { return prj; }
  constexpr kxPrjType& Prj_() noexcept { return prj; }
  void OrigAxis(kxVector* origin, kxVector* x, kxVector* y, kxVector* z) const;

  // this · m: first this transform, then m. Both must be affine.
  kxMatrix operator*(const kxMatrix& m) const;
  kxMatrix& operator*=(const kxMatrix& m);

  // Each adds a transform after this one.
  kxMatrix& Move(const kxVector& v);
  kxMatrix& Rotate(const kxVector& axis, double angle);  // about a unit axis through the origin
  kxMatrix& Scale(double s) { return Scale(s, s, s); }   // a scale of 1 within Eps1 changes nothing
  kxMatrix& Scale(double sx, double sy, double sz);

  kxMatrix& Transpose() noexcept;  // the axes only
  kxMatrix& Unit() noexcept;
  // Raises kxErrInvMatrix and changes nothing when a pivot is at most tol (negative: Eps1).
  kxMatrix& Invert(double tol);

  // Element by element; a negative tolerance means Eps1. F and Prj don't count.
  kxBool IsSame(const kxMatrix& m, double tol) const noexcept;
  kxBool IsUnit(double tol) const noexcept;

  // What the elements themselves say, whatever F does.
  bool IsFinite() const noexcept;
  bool IsAffine() const noexcept;
  bool IsRigid() const;  // within Eps0
  // Both are affine, and the other takes this transform back but for rounding errors.
  bool IsInverse(const kxMatrix& other) const noexcept;

  // Splits the transform into a scale along the axes, a rotation about Z, then Y, then X (or about one axis)
  // and a translation, the first two about centre where it is not null. A reflection gives negative scales.
  // False when an axis is no longer than tol or two are not perpendicular within angTol; the results are then
  // those of the identity.
  kxBool Divide(kxVector* scale, kxVector* angles, kxVector* move, kxVector* centre, double tol,
                double angTol) const;
  kxBool Divide(kxVector* scale, kxVector* axis, double* angle, kxVector* move, kxVector* centre, double tol,
                double angTol) const;

  // The transforms of kxVector.
  friend constexpr kxVector operator*(const kxVector& p, const kxMatrix& m) noexcept {
    const double x = p.X(), y = p.Y(), z = p.Z();
    return {x * m.At(0, 0) + y * m.At(1, 0) + z * m.At(2, 0) + m.At(3, 0),
            x * m.At(0, 1) + y * m.At(1, 1) + z * m.At(2, 1) + m.At(3, 1),
            x * m.At(0, 2) + y * m.At(1, 2) + z * m.At(2, 2) + m.At(3, 2)};
  }
  friend constexpr kxVector operator%(const kxVector& v, const kxMatrix& m) noexcept {
    const double x = v.X(), y = v.Y(), z = v.Z();
    return {x * m.At(0, 0) + y * m.At(1, 0) + z * m.At(2, 0),
            x * m.At(0, 1) + y * m.At(1, 1) + z * m.At(2, 1),
            x * m.At(0, 2) + y * m.At(1, 2) + z * m.At(2, 2)};
  }

 private:
  static int Index(int i) {
    kxAssert(0 <= i && i < 4);
    return i;
  }
  constexpr double At(int i, int j) const noexcept { return m[4 * i + j]; }
  constexpr double& At(int i, int j) noexcept { return m[4 * i + j]; }
  constexpr kxVector Row(int i) const noexcept { return {At(i, 0), At(i, 1), At(i, 2)}; }
  void SetRow(int i, const kxVector& v) noexcept;
  kxMatrix Times(const kxMatrix& b) const noexcept;
  void InvertMain(double tol);
  bool Split(kxVector rows[3], kxVector* scale, double tol, double angTol) const;

  double m[16] = {1, 0, 0, 0, 0, 1, 0, 0, 0, 0, 1, 0, 0, 0, 0, 1};  // row by row
  kxBool f = kxTrue;
  kxPrjType prj = kxPrjNone;
};

inline kxVector& kxVector::operator*=(const kxMatrix& m) noexcept { return *this = *this * m; }
inline kxVector& kxVector::operator%=(const kxMatrix& m) noexcept { return *this = *this % m; }
inline kxVector& kxVector::Trans(const kxMatrix& m, kxBool withMove) noexcept {
  return withMove ? *this *= m : *this %= m;
}
