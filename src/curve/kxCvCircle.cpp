#include "curve/kxCvCircle.h"

#include <algorithm>
#include <cmath>
#include <numbers>

#include "curve/kxCurve.h"
#include "curve/kxCvData.h"
#include "curve/kxCvLine.h"
#include "element/kxAtData.h"
#include "foundation/kxBox.h"
#include "foundation/kxNear.h"

kxMemory::kxMemList kxCvCircle::memList;

namespace {

constexpr double pi = std::numbers::pi;

// A full turn that was written with few digits may come back a little larger.
constexpr double fewDigits = 1e-6;
double Snap(double angle) { return std::abs(angle - 2 * pi) <= fewDigits ? 2 * pi : angle; }

}  // namespace

double kxExactTol(const kxBox& box, double tol) {
  constexpr double least = 0.01, leastShare = 0.001;  // of the size of the shape
  constexpr double most = 0.1, mostShare = 0.005;
  return std::clamp(tol, kxNear(box, least, leastShare), kxNear(box, most, mostShare));
}

kxCvCircle::Form kxCvCircle::Form::From(const kxVector* canonical) {
  return {.centre = canonical[1],
          .x = canonical[2],
          .y = canonical[3],
          .normal = canonical[4],
          .radius = canonical[0].Y(),
          .angle = canonical[5].X()};
}

std::array<kxVector, kxCvCircle::size> kxCvCircle::Form::Vectors() const {
  return {{{1, radius, 0}, centre, x, y, normal, {angle, 0, 0}}};
}

std::optional<kxCvCircle::Form> kxCvCircle::Form::Exact(const kxCurve& curve) {
  kxVector canonical[size];
  if (!curve.IsCano(canonical, nullptr, kxTrue)) return {};
  return From(canonical);
}

void kxCvCircle::Form::Get(kxVector* toCentre, kxVector* toX, kxVector* toY, kxVector* toNormal,
                           double* toRadius, double* toAngle) const {
  if (toCentre) *toCentre = centre;
  if (toX) *toX = x;
  if (toY) *toY = y;
  if (toNormal) *toNormal = normal;
  if (toRadius) *toRadius = radius;
  if (toAngle) *toAngle = angle;
}

bool kxCvCircle::Form::Joins(const kxVector& p, const kxVector& q, double tol) const {
  const auto isEnd = [&](double t, const kxVector& end) {
    kxVector place, along;
    PosDrv(t, &place, &along, nullptr);
    const kxVector gap = end - place;
    if (gap.IsZero(tol)) return true;
    const bool overlaps = t == 0 ? gap * along > 0 : gap * along < 0;
    return Snap(angle) == 2 * pi && overlaps && gap.Length() <= fewDigits * radius;
  };
  return isEnd(0, p) && isEnd(1, q);
}

void kxCvCircle::Form::Reverse() {
  x.Rotate(normal, angle);
  y = -y.Rotate(normal, angle);
  normal = -normal;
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
  const kxVector &head = canonical[0], &sweep = canonical[5];
  return head.X() == 1 && head.Y() > 0 && head.Z() == 0 && sweep.X() >= -fewDigits &&
         sweep.X() <= 2 * pi + fewDigits && sweep.Y() == 0 && sweep.Z() == 0 &&
         IsFrame(canonical[2], canonical[3], canonical[4]);
}

kxBool kxCvCircle::IsCircle(const kxVector* canonical, int n) {
  return IsArc(canonical, n) && canonical[5].X() > 0;
}

kxCvCircle::kxCvCircle(const kxVector* canonical, int n) {
  kxAssert(IsCircle(canonical, n));
  form_ = Form::From(canonical);
  form_.angle = Snap(form_.angle);
}

kxPtr<kxCvCircle> kxCvCircle::GenCircle(const kxVector* canonical, int n) {
  return new kxCvCircle(canonical, n);
}

void kxCvCircle::RevCircle(kxVector* canonical, int n) {
  kxAssert(canonical && n == size && static_cast<int>(canonical[0].X()) == 1);
  Form form = Form::From(canonical);
  form.Reverse();
  std::ranges::copy(form.Vectors(), canonical);
}

void kxCvCircle::GetCircle(kxVector* canonical, int* n) const {
  const std::array vectors = form_.Vectors();
  kxAssert(IsCircle(vectors.data(), size));
  std::ranges::copy(vectors, canonical);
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
  form_.PosDrv(t, pos, d1, d2);
}

kxVector kxCvCircle::Pos(double t) const {
  kxVector p;
  PosDrv(t, &p, nullptr, nullptr);
  return p;
}

kxBool kxCvCircle::ProjPnt(const kxVector& p, kxVector* foot, double* t, double* dist, kxBool bounded,
                           double maxDist) const {
  const double eps = kxCurEps().Eps1();
  const double x = form_.x * (p - form_.centre), y = form_.y * (p - form_.centre);
  if (std::abs(x) <= eps && std::abs(y) <= eps) return kxFalse;  // the whole circle is as near

  kxVector nearest = form_.centre + form_.radius * (x * form_.x + y * form_.y) / std::hypot(x, y);
  const double angle = std::atan2(y, x);
  double param = angle / form_.angle;
  if (bounded) {
    const auto snapTo = [&](double end) {
      const kxVector endPoint = Pos(end);
      if (!nearest.IsSame(endPoint, eps)) return false;
      nearest = endPoint;
      param = end;
      return true;
    };
    if (param < 0 && !snapTo(0)) param = (angle + 2 * pi) / form_.angle;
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
  form_.Get(centre, x, y, normal, radius, angle);
  return kxTrue;
}

// The integral along the part is that along its chord, and the area between the two.
kxVector kxCvCircle::MeanVec(double t0, double t1) const {
  return kxCvLine::MeanVec(Pos(t0), Pos(t1)) + AreaVec(t0, t1);
}

kxVector kxCvCircle::AreaVec(double t0, double t1) const {
  const double turn = form_.angle * (t1 - t0);
  return form_.radius * form_.radius / 2 * (turn - std::sin(turn)) * form_.normal;
}

kxPtr<kxAtData> kxCvCircle::AdjPnt(kxPrmType end, const kxVector& p, kxCntStat,
                                   std::span<kxVector> followers) const {
  const double eps = kxCurEps().Eps1();
  const kxVector moving = Pos(end == kxPrmEnd), fixed = Pos(end != kxPrmEnd);
  if (moving.IsSame(p, eps)) return Attr();
  kxCvCircle moved(*this);
  if (moving.IsSame(fixed, eps)) {
    moved.Move(p - moving);
    for (kxVector& q : followers) q.Move(p - moving);
    return moved.Attr();
  }

  kxAssert(end == kxPrmStart || end == kxPrmEnd);
  kxVector from = moving - fixed;
  const kxVector to = p - fixed;
  if (to.IsZero(eps)) return nullptr;

  // The other end of the followers may be up to the tolerance beside that of the circle.
  const kxVector held = followers.empty() ? fixed : end == kxPrmStart ? followers.back() : followers.front();
  const auto change = [&](auto apply) {
    apply(moved, fixed);
    for (kxVector& q : followers) apply(q, held);
  };
  const auto turn = [&](const kxVector& axis, double angle) {
    change([&](auto& shape, const kxVector& pivot) { shape.Rotate(pivot, axis, angle); });
  };
  const double growth = to.Length() / from.Length();
  change([&](auto& shape, const kxVector& pivot) { shape.Scale(pivot, growth); });
  if (from * to < 0 && from.IsPara(to, eps)) {  // their cross product is too short to name the axis
    turn(form_.normal, pi);
    from = -from;
  }
  const kxVector axis = (from % to).Unit(eps * eps);
  if (!axis.IsZero(eps)) turn(axis, from.Unit(0).Angle(kxVector(to).Unit(0)));
  return moved.Attr();
}

void kxCvCircle::Move(const kxVector& d) { form_.centre.Move(d); }

void kxCvCircle::Rotate(const kxVector& p, const kxVector& axis, double angle) {
  form_.Map([&](kxVector& q) { q.Rotate(p, axis, angle); }, [&](kxVector& d) { d.Rotate(axis, angle); });
}

void kxCvCircle::Scale(const kxVector& centre, double factor) {
  kxAssert(factor > 0);
  form_.centre.Scale(centre, factor);
  form_.radius *= factor;
}

void kxCvCircle::Mirror(const kxVector& p, const kxVector& normal) {
  form_.Map([&](kxVector& q) { q.Mirror(p, normal); }, [&](kxVector& d) { d.Mirror(normal); });
}

void kxCvCircle::Trans(const kxMatrix& m) {
  form_.Map([&](kxVector& q) { q *= m; }, [&](kxVector& d) { d %= m; });
}

void kxCvCircle::Reverse() { form_.Reverse(); }
