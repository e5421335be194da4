// The shapes of composite curves: arcs, lines, planes, and the comparison of two.
#include <algorithm>
#include <numbers>

#include "foundation/kxNear.h"
#include "freecurve/kxCvBez3.h"
#include "freecurve/kxCvCompo.h"

namespace {

constexpr double pi = std::numbers::pi;

constexpr double longArc = 1.5 * pi + 0.01;  // beyond it the ends are too close to fix the circle
constexpr double loosest = 0.01;  // the most that normals or spans may differ by and count as the same
constexpr double spanSlack = 10;  // spans are compared so much more loosely than points

// A tolerance for a quantity without dimension.
double Relative(double tol) { return std::min(std::max(tol, kxCurEps().Eps0()), loosest); }

double DistanceTo(const kxArc& circle, const kxVector& p) {
  const kxVector d = p - circle.centre;
  const double height = d * circle.normal;
  return std::hypot(height, (d - height * circle.normal).Length() - circle.radius);
}

bool IsOnCircle(const kxArc& circle, const kxVector& p) { return DistanceTo(circle, p) <= kxCurEps().Eps1(); }

// The circle that runs from p through q to r; its angle is left open.
std::optional<kxArc> CircleThrough(const kxVector& p, const kxVector& q, const kxVector& r) {
  const double eps = kxCurEps().Eps1();
  const kxVector normal = p.Normal(q, r, nullptr, eps);
  if (!(normal.Length2() > 0)) return {};
  const kxVector a = q - p, b = r - p;
  const kxVector toCentre = (a.Length2() * b - b.Length2() * a) % normal / (2 * (a % b * normal));
  const double radius = toCentre.Length();
  if (!(radius > eps)) return {};
  const kxArc circle{p + toCentre, -toCentre / radius, normal, radius};
  if (!IsOnCircle(circle, q) || !IsOnCircle(circle, r)) return {};
  return circle;
}

// The angle from the start of a circle to a point on it, about as far as the segments turn.
double Sweep(const kxArc& circle, const kxVector& end, double turned) {
  const kxVector x = (end - circle.centre) / circle.radius;
  const bool isStart = circle.x.IsSame(x, kxCurEps().Eps0());
  const double angle = isStart ? 0 : circle.x.Angle(x, circle.normal, kxCurEps().Eps1());
  return turned - angle > pi ? angle + 2 * pi : angle;
}

}  // namespace

// The last of equal ones.
int kxCvCompo::LongestSeg() const {
  int longest = 0;
  for (int i = 1; i < SegNum(); ++i) {
    if (Span(i) >= Span(longest)) longest = i;
  }
  return longest;
}

// The sum of the segments' angles, when all are arcs of the circle of the longest one.
std::optional<double> kxCvCompo::SumOfArcs(double tol) const {
  const int longest = LongestSeg();
  const std::optional<kxArc> model = arcBez3(Seg(longest), tol);
  if (!model || !(model->radius > kxCurEps().Eps1())) return {};
  const double normalTol = Relative(tol / model->radius);
  double sum = model->angle;
  for (int i = 0; i < SegNum(); ++i) {
    if (i == longest) continue;
    const std::optional<kxArc> arc = arcBez3(Seg(i), tol);
    if (!arc || !arc->centre.IsSame(model->centre, tol) || !arc->normal.IsSame(model->normal, normalTol) ||
        !(std::abs(arc->radius - model->radius) <= tol))
      return {};
    sum += arc->angle;
  }
  return sum;
}

// The segments must agree on a circle. The one that is answered runs through three nodes. It must pass near
// the others, too: where two of the three nearly meet, it may be quite another.
std::optional<kxArc> kxCvCompo::FindArc(double tol) const {
  const int n = SegNum();
  if (n == 1) return arcBez3(Seg(0), tol);
  const std::optional<double> turned = SumOfArcs(tol);
  if (!turned) return {};

  const kxVector start = StrPnt(), middle = *Seg(n / 2), end = EndPnt();
  const bool isLong = start.IsSame(end, kxCurEps().Eps1()) || *turned > longArc;
  // The verdict may outlive this Tol1.
  const bool isClosed = isLong && start.IsSame(end, kxNear(BndBox(0), kxCurEps().Tol1Set()));
  if (isLong && (n < 3 || (!isClosed && *turned > 2 * pi))) return {};

  std::optional<kxArc> arc = CircleThrough(start, middle, isLong ? *Seg(n - 1) : end);
  if (arc && !IsOnCircle(*arc, end)) arc = isClosed ? std::nullopt : CircleThrough(start, middle, end);
  if (!arc) return {};
  for (int i = 1; i < n; ++i) {
    if (!(DistanceTo(*arc, *Seg(i)) <= tol)) return {};
  }
  arc->angle = Sweep(*arc, end, *turned);
  if (arc->angle > 2 * pi && !isClosed) return {};
  arc->angle = std::min(arc->angle, 2 * pi);
  return arc;
}

std::optional<kxArc> kxCvCompo::CircleAlong(double tol) const {
  if (const std::optional<kxArc> arc = FindArc(tol)) return arc;
  // Through the start and two nodes far from it: most splines are on their circle at the nodes.
  const int n = SegNum();
  const kxVector start = StrPnt(), end = EndPnt();
  kxList<kxVector> nodes;
  for (int i = 1; i < n; ++i) nodes.push_back(*Seg(i));
  nodes.push_back(end);
  const auto fromStart = [&](const kxVector& p) { return (p - start).Length2(); };
  const auto far = std::ranges::max_element(nodes, {}, fromStart);
  const kxVector chord = kxUnit(*far - start);
  const auto bow = [&](const kxVector& p) { return ((p - start) % chord).Length(); };
  const auto aside = std::ranges::max_element(nodes, {}, bow);
  std::optional<kxArc> arc = CircleThrough(start, *std::min(far, aside), *std::max(far, aside));
  if (!arc) return {};

  constexpr double mostBeside = 0.03;  // of its bow: a flat curve lies near many circles
  tol = std::min(tol, mostBeside * bow(*aside));
  for (int i = 0; i < n; ++i) {
    for (const double t : {0.25, 0.5, 0.75, 1.0}) {
      kxVector p;
      posDrvBez3(Seg(i), t, &p, nullptr, nullptr);
      if (!(DistanceTo(*arc, p) <= tol)) return {};
    }
  }
  arc->angle = arc->x.Angle(kxUnit(end - arc->centre), arc->normal, 0);
  if (arc->angle * arc->radius <= tol) arc->angle = 2 * pi;
  return arc;
}

kxBool kxCvCompo::IsLine(kxVector* start, kxVector* end, double tol) const {
  if (TstCrc()) return kxFalse;
  tol = UseTol(tol);
  for (int i = 0; i < SegNum(); ++i) {
    if (!isLineBez3(Seg(i), tol) || !Seg(i)->OnLnSeg(StrPnt(), EndPnt(), tol)) return kxFalse;
  }
  if (start) *start = StrPnt();
  if (end) *end = EndPnt();
  return kxTrue;
}

kxBool kxCvCompo::IsPlanar(kxVector* p, kxVector* normal, double tol) const {
  const kxVector* const longest = Seg(LongestSeg());
  if (FindPlane(longest, p, normal, tol)) return kxTrue;
  kxCvBez3(longest, SpType()).IsPlanar(p, normal, tol);
  return kxFalse;
}

kxBool kxCvCompo::IsSame(const kxCvData* other, double tol) const {
  kxAssert(other && other->CvType() == kxCvIsComposite);
  const kxCvCompo& curve = static_cast<const kxCvCompo&>(*other);
  if (curve.TstCrc() != TstCrc() || curve.SegNum() != SegNum()) return kxFalse;
  const double spanTol = Relative(spanSlack * kxCurEps().Eps0() * UseTol(tol) / kxCurEps().Eps1());
  for (int i = 0; i < SegNum(); ++i) {
    if (!(std::abs(Span(i) - curve.Span(i)) <= spanTol)) return kxFalse;
  }
  return HasSamePoints(curve, tol);
}
