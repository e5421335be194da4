#include "curve/kxCvCircle.h"

#include <algorithm>
#include <cmath>
#include <numbers>

#include "curve/kxCvData.h"
#include "element/kxAtData.h"
#include "foundation/kxBox.h"

kxMemory::kxMemList kxCvCircle::memList;

namespace {

constexpr double pi = std::numbers::pi;

// A full turn that was written with few digits may come back a little larger.
constexpr double fewDigits = 1e-6;
double Snap(double angle) { return std::abs(angle - 2 * pi) <= fewDigits ? 2 * pi : angle; }

// The frame of the arc run from its end to its start.
void ReverseFrame(kxVector& x, kxVector& y, kxVector& z, double angle) {
  x.Rotate(z, angle);
  y = -y.Rotate(z, angle);
  z = -z;
}

}  // namespace

double kxExactTol(const kxBox& box, double tol) {
  constexpr double least = 0.01, leastShare = 0.001;  // of the size of the shape
  constexpr double most = 0.1, mostShare = 0.005;
  return std::clamp(tol, kxNear(box, least, leastShare), kxNear(box, most, mostShare));
}

kxBool kxCvCircle::IsFrame(const kxVector& x, const kxVector& y, const kxVector& z) {
  const kxEpsValues& eps = kxCurEps();
  for (const kxVector* axis : {&x, &y, &z}) {
    if (!eps.IsSame(axis->Length2(), 1, 2 * eps.Eps1())) return kxFalse;
  }
  return x.IsPerp(y, eps.Eps1()) && y.IsPerp(z, eps.Eps1()) && z.IsPerp(x, eps.Eps1()) && x % y * z > 0;
}

kxBool kxCvCircle::IsArc(const kxVector* canonical, int n) {
  if (!canonical || n != size) return kxFalse;
  const kxVector &form = canonical[0], &sweep = canonical[5];
  return form.X() == 1 && form.Y() > 0 && form.Z() == 0 && sweep.X() >= -fewDigits &&
         sweep.X() <= 2 * pi + fewDigits && sweep.Y() == 0 && sweep.Z() == 0 &&
         IsFrame(canonical[2], canonical[3], canonical[4]);
}

kxBool kxCvCircle::IsCircle(const kxVector* canonical, int n) {
  return IsArc(canonical, n) && canonical[5].X() > 0;
}

kxCvCircle::kxCvCircle(const kxVector* canonical, int n) {
  kxAssert(IsCircle(canonical, n));
  radius_ = canonical[0].Y();
  centre_ = canonical[1];
  x_ = canonical[2];
  y_ = canonical[3];
  z_ = canonical[4];
  angle_ = Snap(canonical[5].X());
}

kxPtr<kxCvCircle> kxCvCircle::GenCircle(const kxVector* canonical, int n) {
  return new kxCvCircle(canonical, n);
}

void kxCvCircle::RevCircle(kxVector* canonical, int n) {
  kxAssert(canonical && n == size && static_cast<int>(canonical[0].X()) == 1);
  ReverseFrame(canonical[2], canonical[3], canonical[4], canonical[5].X());
}

void kxCvCircle::GetCircle(kxVector* canonical, int* n) const {
  const kxVector vectors[size] = {{1, radius_, 0}, centre_, x_, y_, z_, {angle_, 0, 0}};
  kxAssert(IsCircle(vectors, size));
  std::copy_n(vectors, size, canonical);
  *n = size;
}

kxPtr<kxAtData> kxCvCircle::Attr() const {
  kxVector canonical[size];
  int n;
  GetCircle(canonical, &n);
  const kxPtr<kxAtData> attribute(new kxAtVector(kxCvData::crcdat));
  attribute->SetData(canonical, n);
  return attribute;
}

void* kxCvCircle::operator new(std::size_t size) { return OpNew(size, &memList); }
void kxCvCircle::operator delete(void* block, std::size_t) { OpDelete(block, &memList); }
void kxCvCircle::DelList() { OpDelList(&memList); }

void kxCvCircle::PosDrv(double t, kxVector* pos, kxVector* d1, kxVector* d2) const {
  const double c = std::cos(t * angle_), s = std::sin(t * angle_);
  const kxVector out = c * x_ + s * y_;
  if (pos) *pos = centre_ + radius_ * out;
  if (d1) *d1 = radius_ * angle_ * (c * y_ - s * x_);
  if (d2) *d2 = -radius_ * angle_ * angle_ * out;
}

kxVector kxCvCircle::Pos(double t) const {
  kxVector p;
  PosDrv(t, &p, nullptr, nullptr);
  return p;
}

kxBool kxCvCircle::ProjPnt(const kxVector& p, kxVector* foot, double* t, double* dist, kxBool bounded,
                           double maxDist) const {
  const double eps = kxCurEps().Eps1();
  const double x = x_ * (p - centre_), y = y_ * (p - centre_);
  if (std::abs(x) <= eps && std::abs(y) <= eps) return kxFalse;  // the whole circle is as near

  kxVector nearest = centre_ + radius_ * (x * x_ + y * y_) / std::hypot(x, y);
  const double angle = std::atan2(y, x);
  double param = angle / angle_;
  if (bounded) {
    const auto snapTo = [&](double end) {
      const kxVector endPoint = Pos(end);
      if (!nearest.IsSame(endPoint, eps)) return false;
      nearest = endPoint;
      param = end;
      return true;
    };
    if (param < 0 && !snapTo(0)) param = (angle + 2 * pi) / angle_;
    if (param > 1 && !snapTo(1)) return kxFalse;
  }
  const double distance = (nearest - p).Length();
  if (maxDist > 0 && distance > maxDist) return kxFalse;
  if (foot) *foot = nearest;
  if (t) *t = param;
  if (dist) *dist = distance;
  return kxTrue;
}

kxBool kxCvCircle::IsCirc(kxVector* centre, kxVector* x, kxVector* y, kxVector* normal, double* radius,
                          double* angle) const {
  if (centre) *centre = centre_;
  if (x) *x = x_;
  if (y) *y = y_;
  if (normal) *normal = z_;
  if (radius) *radius = radius_;
  if (angle) *angle = angle_;
  return kxTrue;
}

kxPtr<kxAtData> kxCvCircle::AdjPnt(kxPrmType end, const kxVector& p, kxCntStat) const {
  const double eps = kxCurEps().Eps1();
  const kxVector ends[] = {Pos(0), Pos(1)};
  kxCvCircle moved(*this);
  if (ends[0].IsSame(ends[1], eps)) {
    moved.Move(p - ends[0]);
    return moved.Attr();
  }

  // The arc turns and grows about its other end.
  kxAssert(end == kxPrmStart || end == kxPrmEnd);
  const kxVector fixed = ends[end == kxPrmStart];
  kxVector from = ends[end == kxPrmEnd] - fixed;
  const kxVector to = p - fixed;
  if (from.IsSame(to, eps)) return Attr();
  if (to.IsZero(eps)) return nullptr;
  moved.Scale(fixed, to.Length() / from.Length());
  if (from * to < 0 && from.IsPara(to, eps)) {  // their cross product is too short to name the axis
    moved.Rotate(fixed, z_, pi);
    from = -from;
  }
  const kxVector axis = (from % to).Unit(eps * eps);
  if (!axis.IsZero(eps)) moved.Rotate(fixed, axis, from.Unit(0).Angle(kxVector(to).Unit(0)));
  return moved.Attr();
}

void kxCvCircle::Move(const kxVector& d) { centre_.Move(d); }

void kxCvCircle::Rotate(const kxVector& p, const kxVector& axis, double angle) {
  centre_.Rotate(p, axis, angle);
  for (kxVector* v : {&x_, &y_, &z_}) v->Rotate(axis, angle);
}

void kxCvCircle::Scale(const kxVector& centre, double factor) {
  kxAssert(factor > 0);
  centre_.Scale(centre, factor);
  radius_ *= factor;
}

void kxCvCircle::Mirror(const kxVector& p, const kxVector& normal) {
  centre_.Mirror(p, normal);
  for (kxVector* v : {&x_, &y_, &z_}) v->Mirror(normal);
  z_ = -z_;  // keeps the frame right-handed
}

void kxCvCircle::Trans(const kxMatrix& m) {
  centre_ *= m;
  for (kxVector* v : {&x_, &y_, &z_}) *v %= m;
  if (x_ % y_ * z_ < 0) z_ = -z_;
}

void kxCvCircle::Reverse() { ReverseFrame(x_, y_, z_, angle_); }
