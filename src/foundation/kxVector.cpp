#include "foundation/kxVector.h"

#include <algorithm>
#include <numbers>

#include "foundation/kxEps.h"

namespace {

constexpr double pi = std::numbers::pi;

void CheckUnit(const kxVector& v) { kxAssert(kxCurEps().IsSame21(v.Length2(), 1, 1e-12)); }
void CheckTols(double tol, double angTol) { kxAssert(tol >= 0 && angTol >= 0 && angTol < 1); }

// Newell's method over the closed polygon of n points.
kxVector PolygonNormal(const kxVector* pts, int n, double* area, double tol) {
  kxAssert(tol >= 0);
  kxVector normal;
  double perimeter = 0;
  for (int i = 0; i < n; ++i) {
    const kxVector& p = pts[i];
    const kxVector& q = pts[i + 1 < n ? i + 1 : 0];
    normal += kxVector((p.Y() - q.Y()) * (p.Z() + q.Z()), (p.Z() - q.Z()) * (p.X() + q.X()),
                       (p.X() - q.X()) * (p.Y() + q.Y()));
    perimeter += (q - p).Length();
  }
  normal *= 0.5;
  const double size = normal.Length();
  const double half = perimeter / 2;
  // Size over half perimeter is the inradius of a triangle: a thin sliver has no normal, however long it is.
  const bool degenerate = half <= tol || size / half <= tol;
  if (area) *area = degenerate ? 0 : size;
  return degenerate ? kxVector() : normal / size;
}

}  // namespace

kxVector& kxVector::Rotate(const kxVector& axis, double angle) noexcept {
  if (angle == 0) return *this;
  // q p q* with the unit quaternion q = (c, s·axis).
  const double s = std::sin(angle / 2);
  const double c = std::cos(angle / 2);
  const kxVector w = c * *this + s * (axis % *this);
  return *this = s * s * (*this * axis) * axis + c * w + s * (axis % w);
}

kxVector& kxVector::Rotate(const kxVector& p, const kxVector& axis, double angle) noexcept {
  return *this = p + (*this - p).Rotate(axis, angle);
}

kxBool kxVector::IsPara(const kxVector& v, double sinTol) const {
  CheckTols(0, sinTol);
  return (*this % v).Length2() <= sinTol * sinTol * Length2() * v.Length2();
}

kxBool kxVector::IsPerp(const kxVector& v, double cosTol) const {
  CheckTols(0, cosTol);
  const double dot = *this * v;
  return dot == 0 || dot * dot / (Length2() * v.Length2()) <= cosTol * cosTol;
}

kxBool kxVector::OnPlane(const kxVector& p, const kxVector& n, double tol) const {
  CheckUnit(n);
  kxAssert(tol >= 0);
  return std::abs((*this - p) * n) <= tol;
}

kxBool kxVector::OnLine(const kxVector& p1, const kxVector& p2, double tol) const {
  kxAssert(tol >= 0);
  if (IsSame(p1, tol) || IsSame(p2, tol)) return kxTrue;
  if (p1.IsSame(p2, tol)) return kxFalse;
  const kxVector line = p2 - p1;
  return kxCurEps().IsZero2((line % (*this - p1)).Length2() / line.Length2(), tol);
}

kxBool kxVector::OnLnSeg(const kxVector& p1, const kxVector& p2, double tol) const {
  kxAssert(tol >= 0);
  if (IsSame(p1, tol) || IsSame(p2, tol)) return kxTrue;
  if (p1.IsSame(p2, tol)) return kxFalse;
  const kxVector line = p2 - p1;
  const double s = line * (*this - p1) / line.Length2();
  return s >= 0 && s <= 1 && (p1 + s * line).IsSame(*this, tol);
}

kxBool kxVector::IsLine(const kxVector& p1, const kxVector& p2, double tol) const {
  double area;
  Normal(p1, p2, &area, tol);
  return area == 0;
}

kxBool kxVector::IsPlane(const kxVector& p1, const kxVector& p2, const kxVector& p3, double tol) const {
  double area;
  const kxVector n = Normal(p1, p2, p3, &area, tol);
  if (area == 0) return kxTrue;
  const kxVector c = (*this + p1 + p2 + p3) * 0.25;
  return OnPlane(c, n, tol) && p1.OnPlane(c, n, tol) && p2.OnPlane(c, n, tol) && p3.OnPlane(c, n, tol);
}

double kxVector::Angle(const kxVector& v) const {
  CheckUnit(*this);
  CheckUnit(v);
  // Near 0 and π the chord is precise where the cosine is not.
  const double c = *this * v;
  if (c < -0.999999999999) return pi - 2 * std::asin((*this + v).Length() / 2);
  if (c > 0.999999999999) return 2 * std::asin((*this - v).Length() / 2);
  return std::acos(c);
}

double kxVector::Angle(const kxVector& v, const kxVector& n, double tol) const {
  CheckUnit(n);
  kxAssert(tol >= 0);
  const double eps1 = kxCurEps().Eps1();
  const kxVector a = (*this - (*this * n) * n).Unit(tol);
  const kxVector b = (v - (v * n) * n).Unit(tol);
  if (a.IsZero(eps1) || b.IsZero(eps1)) return pi / 2;
  double angle = a.Angle(b);
  kxAssert(angle >= 0 && angle <= pi);
  if (!((a % b) * n >= 0)) angle = 2 * pi - angle;
  return angle >= 2 * pi ? 0 : angle;
}

kxVector kxVector::Normal(const kxVector& p1, const kxVector& p2, double* area, double tol) const {
  const kxVector pts[] = {*this, p1, p2};
  return PolygonNormal(pts, 3, area, tol);
}

kxVector kxVector::Normal(const kxVector& p1, const kxVector& p2, const kxVector& p3, double* area,
                          double tol) const {
  const kxVector pts[] = {*this, p1, p2, p3};
  return PolygonNormal(pts, 4, area, tol);
}

kxVector& kxVector::Normal(kxVector* pts, int n, double* area, double tol) {
  return *this = PolygonNormal(pts, n, area, tol);
}

kxBool kxVector::Divide(const kxVector& a, const kxVector& b, double* s, double* t, double tol,
                        double angTol) const {
  CheckTols(tol, angTol);
  const double aa = a * a, bb = b * b, ab = a * b;
  const double ra = *this * a, rb = *this * b;
  const double tol2 = kxCurEps().Resolve2(tol);
  const bool hasA = aa > tol2;
  const bool hasB = bb > tol2;
  *s = *t = 0;
  if (!hasA && !hasB) return kxFalse;
  if (hasA && hasB) {
    const double det = aa * bb - ab * ab;
    if (det > aa * bb * angTol * angTol) {  // least squares
      *s = (bb * ra - ab * rb) / det;
      *t = (aa * rb - ab * ra) / det;
      return kxTrue;
    }
  }
  // Only one of the two counts: the longer.
  if (hasA && (!hasB || aa >= bb))
    *s = ra / aa;
  else
    *t = rb / bb;
  return (*s * a + *t * b - *this).Length2() <= tol * tol;
}

kxBool kxVector::Divide(const kxVector& a, const kxVector& b, const kxVector& c, double* s, double* t,
                        double* u, double tol, double angTol) const {
  CheckTols(tol, angTol);
  // Cramer's rule; the bounds on the determinants are absolute.
  const auto share = [&](const kxVector& v, const kxVector& normal) {
    const double det = normal * v;
    return std::abs(det) <= std::max(tol, angTol) ? 0 : normal * *this / det;
  };
  *s = share(a, b % c);
  *t = share(b, c % a);
  *u = share(c, a % b);
  return (*s * a + *t * b + *u * c - *this).Length2() <= tol * tol;
}
