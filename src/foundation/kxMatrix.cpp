#include "foundation/kxMatrix.h"

#include <algorithm>
#include <numbers>
#include <utility>

#include "foundation/kxEps.h"

namespace {

constexpr double pi = std::numbers::pi;
constexpr kxVector axes[3] = {{1, 0, 0}, {0, 1, 0}, {0, 0, 1}};

bool AreUnit(const kxVector r[3], double tol) {
  return std::all_of(r, r + 3, [&](const kxVector& v) { return kxCurEps().IsSame21(v.Length2(), 1, tol); });
}
bool ArePerp(const kxVector r[3], double angTol) {
  return r[0].IsPerp(r[1], angTol) && r[1].IsPerp(r[2], angTol) && r[2].IsPerp(r[0], angTol);
}
bool AreRightHanded(const kxVector r[3]) { return (r[0] % r[1]) * r[2] > 0; }

// Right-handed and orthonormal but for rounding errors.
bool AreExact(const kxVector r[3]) {
  const double tiny = kxCurEps().EpsTiny();
  return AreUnit(r, tiny) && ArePerp(r, 10 * tiny) && AreRightHanded(r);
}

// Makes nearly orthonormal axes exact; the last one stays.
void SquareUp(kxVector r[3]) {
  const double eps1 = kxCurEps().Eps1();
  r[0] = (r[0] - (r[0] * r[2]) * r[2]).Unit(eps1);
  r[1] = (r[2] % r[0]).Unit(eps1);
}

double WithinHalfTurn(double angle) { return angle > pi ? angle - 2 * pi : angle; }

}  // namespace

kxMatrix::kxMatrix(const kxVector& origin, const kxVector& x, const kxVector& y, const kxVector& z,
                   double tol, double angTol, kxPrjType prj)
    : prj(prj) {
  const bool strict = tol < 0;
  kxAssert(strict ? angTol < 0 : tol >= 0 && angTol >= 0);
  kxVector r[3] = {x, y, z};
  f = AreExact(r);
  kxAssert(f || !strict);
  if (!f && AreUnit(r, tol)) {
    for (kxVector& axis : r) axis.Unit(kxCurEps().Eps1());
    f = ArePerp(r, angTol) && AreRightHanded(r);
    if (f) {
      SquareUp(r);
      kxAssert(AreExact(r));
    }
  }
  for (int i = 0; i < 3; ++i) SetRow(i, r[i]);
  SetRow(3, origin);
  if (f) return;
  try {
    kxMatrix(*this).Invert(kxCurEps().Eps0());
  } catch (const NIMError&) {
    kxErrInvVector().Throw(__FILE__, __LINE__);
  }
}

void kxMatrix::OrigAxis(kxVector* origin, kxVector* x, kxVector* y, kxVector* z) const {
  kxAssert(origin && x && y && z);
  *origin = Row(3);
  *x = Row(0);
  *y = Row(1);
  *z = Row(2);
}

void kxMatrix::SetRow(int i, const kxVector& v) noexcept {
  At(i, 0) = v.X();
  At(i, 1) = v.Y();
  At(i, 2) = v.Z();
}

bool kxMatrix::IsFinite() const noexcept {
  return std::all_of(m, std::end(m), [](double element) { return std::isfinite(element); });
}

bool kxMatrix::IsRigid() const {
  const kxVector r[3] = {Row(0), Row(1), Row(2)};
  const double eps0 = kxCurEps().Eps0();
  return IsFinite() && IsAffine() && AreUnit(r, eps0) && ArePerp(r, eps0) && AreRightHanded(r);
}

bool kxMatrix::IsInverse(const kxMatrix& other) const noexcept {
  return IsAffine() && other.IsAffine() && Times(other).IsUnit(1000 * kxCurEps().Eps0());
}

bool kxMatrix::IsAffine() const noexcept {
  return At(0, 3) == 0 && At(1, 3) == 0 && At(2, 3) == 0 && At(3, 3) == 1;
}

kxMatrix kxMatrix::Times(const kxMatrix& b) const noexcept {
  kxMatrix product;
  for (int i = 0; i < 4; ++i) {
    for (int j = 0; j < 4; ++j) {
      product.At(i, j) =
          At(i, 0) * b.At(0, j) + At(i, 1) * b.At(1, j) + At(i, 2) * b.At(2, j) + At(i, 3) * b.At(3, j);
    }
  }
  product.f = f && b.f;
  product.prj = prj;
  return product;
}

kxMatrix kxMatrix::operator*(const kxMatrix& b) const {
  const kxMatrix product = Times(b);
  kxAssert(product.IsAffine());
  return product;
}

kxMatrix& kxMatrix::operator*=(const kxMatrix& b) {
  kxAssert(IsAffine());
  return *this = Times(b);
}

kxMatrix& kxMatrix::Move(const kxVector& v) {
  kxMatrix move;
  move.SetRow(3, v);
  return *this *= move;
}

kxMatrix& kxMatrix::Rotate(const kxVector& axis, double angle) {
  kxVector r[3] = {axes[0], axes[1], axes[2]};
  for (kxVector& v : r) v.Rotate(axis, angle);
  return *this *= kxMatrix(kxVector(), r[0], r[1], r[2], -1, -1, kxPrjNone);
}

kxMatrix& kxMatrix::Scale(double sx, double sy, double sz) {
  const kxEpsValues& eps = kxCurEps();
  return *this *=
         kxMatrix(kxVector(), sx * axes[0], sy * axes[1], sz * axes[2], eps.Eps1(), eps.Eps0(), kxPrjNone);
}

kxMatrix& kxMatrix::Transpose() noexcept {
  std::swap(At(0, 1), At(1, 0));
  std::swap(At(0, 2), At(2, 0));
  std::swap(At(1, 2), At(2, 1));
  return *this;
}

kxMatrix& kxMatrix::Unit() noexcept {
  const kxPrjType kept = prj;
  *this = kxMatrix();
  prj = kept;
  return *this;
}

kxMatrix& kxMatrix::Invert(double tol) {
  const kxVector move = Row(3);
  if (f) {
    for (int i = 0; i < 3; ++i) At(i, 3) = 0;
    At(3, 3) = 1;
    SetRow(3, {-(move * Row(0)), -(move * Row(1)), -(move * Row(2))});
    return Transpose();
  }
  if (!IsAffine()) {
    InvertMain(tol);
    return *this;
  }
  kxMatrix axesOnly = *this;
  axesOnly.SetRow(3, kxVector());
  axesOnly.InvertMain(tol);
  kxMatrix inverse;
  inverse.prj = prj;
  inverse.SetRow(3, -move);
  return *this = inverse * axesOnly;
}

void kxMatrix::InvertMain(double tol) {
  kxMatrix reduced = *this;
  kxMatrix inverse;
  if (!kxEps::Reduce(reduced.m, inverse.m, 4, kxCurEps().Resolve(tol))) {
    kxErrInvMatrix().Throw(__FILE__, __LINE__);
  }
  kxAssert(reduced.IsAffine());  // fails for elements that are no finite numbers
  inverse.f = kxFalse;
  inverse.prj = prj;
  *this = inverse;
}

kxBool kxMatrix::IsSame(const kxMatrix& b, double tol) const noexcept {
  return this == &b || std::equal(m, std::end(m), b.m, [t = kxCurEps().Resolve(tol)](double p, double q) {
           return std::abs(p - q) <= t;
         });
}

kxBool kxMatrix::IsUnit(double tol) const noexcept { return IsSame(kxMatrix(), tol); }

// Takes the lengths out of the axes and leaves a rotation in r. False when an axis is zero or two are not
// perpendicular; scale is then unchanged.
bool kxMatrix::Split(kxVector r[3], kxVector* scale, double tol, double angTol) const {
  double s[3];
  for (int i = 0; i < 3; ++i) {
    r[i] = Row(i);
    s[i] = r[i].Length();
    if (kxCurEps().IsZero(s[i], tol)) return false;
    r[i] /= s[i];
  }
  if (!ArePerp(r, angTol)) return false;
  if (!AreRightHanded(r)) {
    // Turn round one axis, or all three: whatever comes closest to no rotation.
    const double a = r[0].X(), b = r[1].Y(), c = r[2].Z();
    const double traces[4] = {-a + b + c, a - b + c, a + b - c, -a - b - c};
    const auto best = std::max_element(traces, traces + 4) - traces;
    for (int i = 0; i < 3; ++i) {
      if (best != i && best != 3) continue;
      r[i] = -r[i];
      s[i] = -s[i];
    }
    kxAssert(AreRightHanded(r));
  }
  SquareUp(r);
  *scale = kxVector(s[0], s[1], s[2]);
  return true;
}

kxBool kxMatrix::Divide(kxVector* scale, kxVector* angles, kxVector* move, kxVector* centre, double tol,
                        double angTol) const {
  kxAssert(scale && angles && move);
  *scale = kxVector(1, 1, 1);
  *angles = *move = kxVector();
  kxVector r[3];
  if (!Split(r, scale, tol, angTol)) return kxFalse;
  *move = Row(3);

  // Turn the frame back to the axes: first z into the plane of X and Z, then onto Z, then x onto X.
  const auto& [X, Y, Z] = axes;
  const double eps1 = kxCurEps().Eps1();
  const double alpha = r[2].IsPara(X, kxCurEps().Eps0()) ? 0 : WithinHalfTurn(r[2].Angle(Z, X, eps1));
  const double beta = r[2].Angle(X) - pi / 2;
  const double gamma = WithinHalfTurn(r[0].Rotate(X, alpha).Rotate(Y, beta).Angle(X, Z, eps1));
  *angles = kxVector(-alpha, -beta, -gamma);
  if (!centre) return kxTrue;

  kxMatrix about;
  about.Move(-*centre).Scale(scale->X(), scale->Y(), scale->Z());
  about.Rotate(Z, angles->Z()).Rotate(Y, angles->Y()).Rotate(X, angles->X()).Move(*centre);
  *move -= about.Row(3);
  return kxTrue;
}

kxBool kxMatrix::Divide(kxVector* scale, kxVector* axis, double* angle, kxVector* move, kxVector* centre,
                        double tol, double angTol) const {
  kxAssert(scale && axis && angle && move);
  *scale = kxVector(1, 1, 1);
  *axis = axes[2];
  *angle = 0;
  *move = kxVector();
  kxVector r[3];
  if (!Split(r, scale, tol, angTol)) return kxFalse;
  *move = Row(3);

  // How far the rotation carries the ends of the axes: always at right angles to the axis of rotation.
  const kxVector d[3] = {r[0] - axes[0], r[1] - axes[1], r[2] - axes[2]};
  const double length[3] = {d[0].Length(), d[1].Length(), d[2].Length()};
  const int first = static_cast<int>(std::max_element(length, length + 3) - length);
  if (length[first] > angTol) {
    const kxEpsValues& eps = kxCurEps();
    const kxMatrix turn(kxVector(), r[0], r[1], r[2], eps.Eps1(), eps.Eps0(), kxPrjNone);
    const kxVector a = d[first] / length[first];
    const kxVector turned = a % turn;
    *axis = (a % turned).Unit(angTol);
    if (axis->IsZero(eps.Eps1())) {  // half a turn
      const int next = (first + 1) % 3, last = (first + 2) % 3;
      const int second = length[next] >= length[last] ? next : last;
      kxAssert(turned.IsSame(-a, angTol) && length[second] > angTol);
      const kxVector b = d[second] / length[second];
      kxAssert((b % turn).IsSame(-b, angTol));
      *axis = (a % b).Unit(angTol);
    }
    *angle = a.Angle(turned);
  }
  if (!centre) return kxTrue;

  kxMatrix about;
  about.Move(-*centre).Scale(scale->X(), scale->Y(), scale->Z()).Rotate(*axis, *angle).Move(*centre);
  *move -= about.Row(3);
  return kxTrue;
}
