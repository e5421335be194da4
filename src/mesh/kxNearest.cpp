// The point of a segment, a triangle, a polyline or a mesh that is nearest to a given one.
#include "mesh/kxNearest.h"

#include <limits>

#include "foundation/kxBox.h"
#include "mesh/kxPolygon.h"
#include "mesh/kxPolyln.h"

namespace {

// The best of the candidates so far; of equals the first.
struct Nearest {
  double dist = std::numeric_limits<double>::infinity();
  kxVector point;
  int position = -1;

  void Offer(double candidateDist, const kxVector& candidate, int at) {
    if (candidateDist < dist) *this = {candidateDist, candidate, at};
  }
  double Answer(kxVector* nearest, int* index) const {
    if (nearest) *nearest = point;
    if (index) *index = position;
    return dist;
  }
};

}  // namespace

std::optional<kxFoot> kxFootOnSegment(const kxVector& a, const kxVector& b, const kxVector& p) {
  const kxVector along = b - a;
  const double s = along.IsZero(kxCurEps().Eps1()) ? 0.5 : (p - a) * along / along.Length2();
  if (!(s >= 0 && s <= 1)) return std::nullopt;
  return kxFoot{a + s * along, s};
}

std::optional<kxFoot> kxFootInTriangle(const kxVector& a, const kxVector& b, const kxVector& c,
                                       const kxVector& p) {
  const kxEpsValues& eps = kxCurEps();
  const kxVector normal = a.Normal(b, c, nullptr, eps.Eps1());
  if (normal.IsZero(eps.Eps1())) return std::nullopt;
  kxFoot foot{p - ((p - a) * normal) * normal};
  if (!(foot.point - a).Divide(b - a, c - a, &foot.s, &foot.t, eps.Eps1(), eps.Eps0())) return std::nullopt;
  if (!(foot.s >= 0 && foot.t >= 0 && foot.s + foot.t <= 1)) return std::nullopt;
  return foot;
}

double kxPolygon::distLinePnt(const kxVector& a, const kxVector& b, const kxVector& p, kxVector* nearest) {
  const std::optional<kxFoot> foot = kxFootOnSegment(a, b, p);
  *nearest = foot ? foot->point : (b - p).Length2() < (a - p).Length2() ? b : a;
  const double dist = (*nearest - p).Length();
  kxAssert(dist >= 0);
  return dist;
}

double kxPolygon::distTriPnt(const kxVector& a, const kxVector& b, const kxVector& c, const kxVector& p,
                             kxVector* nearest) {
  if (const std::optional<kxFoot> foot = kxFootInTriangle(a, b, c, p)) {
    *nearest = foot->point;
    return (foot->point - p).Length();
  }
  const kxVector* const corners[] = {&a, &b, &c, &a};
  Nearest best;
  for (int side = 0; side < 3; ++side) {
    kxVector point;
    const double dist = distLinePnt(*corners[side], *corners[side + 1], p, &point);
    best.Offer(dist, point, side);
  }
  return best.Answer(nearest, nullptr);
}

double kxPolygon::DistPnt(const kxVector& p, kxVector* nearest, int* index) const {
  if (!TstCvx() || TstFan() || TstStrip()) kxErrInvPolygon().Throw(__FILE__, __LINE__);
  Nearest best;
  for (int i = 0; i < IdxSize() - 3; i += 4) {
    const int* const group = &indices_[i];
    if (group[0] < 0 || group[1] < 0 || group[2] < 0 || group[3] >= 0)
      kxErrInvPolygon().Throw(__FILE__, __LINE__);
    const kxVector &a = points_[group[0]], &b = points_[group[1]], &c = points_[group[2]];
    if (best.position >= 0 && !kxBox(a, b, kxSpModel, 0).Resize(c).Resize(best.dist).IntPnt(p)) continue;
    kxVector point;
    const double dist = distTriPnt(a, b, c, p, &point);
    best.Offer(dist, point, i);
  }
  return best.Answer(nearest, index);
}

double kxPolyln::DistPnt(const kxVector& p, kxVector* nearest, int* index) const {
  Nearest best;
  for (int i = 0; i < IdxSize() - 1; ++i) {
    const int from = indices_[i], to = indices_[i + 1];
    if (from < 0 || to < 0) continue;
    kxVector point;
    const double dist = kxPolygon::distLinePnt(points_[from], points_[to], p, &point);
    best.Offer(dist, point, i);
  }
  return best.Answer(nearest, index);
}
