// A simpler curve for a composite: a line, an arc, or a composite over fewer knots.
#include <algorithm>
#include <cmath>

#include "sets/kxApx.h"
#include "sets/kxGauge.h"

namespace {

kxVector PointAt(const kxCurve& curve, double t) {
  kxVector point;
  curve.PosDrv(t, &point, nullptr, nullptr);
  return point;
}

int SegmentCount(const kxCurve& curve) { return curve.Segment(nullptr, nullptr, nullptr); }

bool HaveSameEnds(const kxCurve& a, const kxCurve& b, double tol) {
  return a.StrPnt().IsSame(b.StrPnt(), tol) && a.EndPnt().IsSame(b.EndPnt(), tol);
}

// The chord, when the nodes lie on it, the tangents along it, and the curve doesn't run beyond its ends.
kxCurve chkLineCv(const kxCurve& curve, const kxNodes& nodes, double tol) {
  const kxVector start = nodes.points[0], end = nodes.points[nodes.Spans(0)];
  if ((end - start).IsZero(kxCurEps().Eps1())) return {};
  const double length = (end - start).Length();
  const kxVector along = (end - start) / length;

  const auto isOnLine = [&](const kxVector& point) { return point.OnLine(start, end, tol); };
  const auto isAlong = [&](const kxVector& tangent) {
    return (tangent - tangent * along * along).IsZero(tol);
  };
  const auto isBetween = [&](const kxVector& point) {
    const double at = (point - start) * along;
    return at >= -tol && at <= length + tol;
  };
  const bool isLine = std::ranges::all_of(nodes.points, isOnLine) &&
                      std::ranges::all_of(nodes.tangents[0], isAlong) &&
                      std::ranges::all_of(curve.CtlPnt(), isBetween);
  return isLine ? kxCurve().Line(start, end, 0.0) : kxCurve();
}

// An arc of fewer segments than the limit.
kxCurve makeApxArc(const kxVector& centre, const kxVector& x, const kxVector& normal, double radius,
                   double angle, double tol, int limit) {
  kxAssert(radius > 0 && angle > 0 && tol > 0 && limit >= 0);
  const kxCurve arc = kxOrEmpty([&]() -> kxCurve {
    return kxCurve().Circ(centre + radius * x, centre, normal, kxDoubleAry(&angle, 1, 0), tol, 0);
  });
  return arc.CvData() && SegmentCount(arc) < limit ? arc : kxCurve();
}

// Doubles the number of spans until the curve over them keeps the tolerance.
kxCurve DropKnots(const kxCurve& curve, const kxNodes& nodes, const kxApxRequest& request) {
  const bool isClosed = curve.BndStat() >= kxBndClosed;
  const kxKnotOrder order(nodes, request.fixed);
  for (int count = 0; count < order.Size(); count = 2 * count + 1) {
    const kxKnotChoice choice = order.First(count);
    if (isClosed && choice[0].size() < kxApxClosedKnots) continue;
    kxNodes kept = nodes.Subset(choice);
    if (kept.TurnsSharply()) continue;
    if (!request.plainNodes) kept.FitTo(curve);

    const kxCurve candidate = kxOrEmpty<NIMInternalError>([&] { return kept.Curve(); });
    if (candidate.CvData() && SegmentCount(candidate) == kept.Spans(0) &&
        cmpCompoCv(curve, candidate, request.tol, true) && kxFollows(candidate, curve, request.tol))
      return candidate;
  }
  return {};
}

}  // namespace

kxCurve apxCompoCv(const kxCurve& given, const kxApxRequest& request) {
  kxAssert(given.CvType() == kxCvIsComposite);
  const kxCurve curve = given.TstDir() ? kxCurve(given).Reverse().RevDir() : given;
  const kxNodes nodes(curve);
  if (const kxCurve line = chkLineCv(curve, nodes, kxCurEps().Tol1()); line.CvData()) return line;
  if (nodes.Spans(0) <= 1) return {};

  kxVector centre, x, normal;
  double radius, angle;
  if (!request.round || !curve.IsCirc(&centre, &x, nullptr, &normal, &radius, &angle, kxApxShapeTol))
    return DropKnots(curve, nodes, request);
  const kxCurve arc = makeApxArc(centre, x, normal, radius, angle, request.tol, nodes.Spans(0));
  const bool fits =
      arc.CvData() && HaveSameEnds(arc, curve, kxCurEps().Eps1()) && kxFollows(arc, curve, request.tol);
  return fits ? arc : kxCurve();
}

double kxRoughLength(const kxCurve& curve, double from, double to) {
  double length = 0;
  kxVector last = PointAt(curve, from);
  for (const double share : {0.25, 0.5, 0.75, 1.0}) {
    const kxVector next = PointAt(curve, std::lerp(from, to, share));
    length += (next - std::exchange(last, next)).Length();
  }
  return length;
}

bool cmpCompoCv(const kxCurve& given, const kxCurve& candidate, double tol, bool dense) {
  kxAssert(!candidate.TstDir());
  const double pointSize = std::max(tol, kxCurEps().Eps1());
  const int points = !!given.IsDegen(nullptr, pointSize) + !!candidate.IsDegen(nullptr, pointSize);
  if (points) return points == 2 && HaveSameEnds(given, candidate, tol);

  kxDoubleAry knots;
  if (candidate.Segment(&knots, nullptr, nullptr) == 1) dense = true;
  kxCvGauge gauge(given);
  for (int i = 1; i < knots.Size(); ++i) {
    const double length = kxRoughLength(candidate, knots[i - 1], knots[i]);
    const double reach = std::min(tol, std::max(kxApxLengthShare * length, kxCurEps().Tol1()));
    for (const double share : {0.25, 0.5, 0.75}) {
      if (!dense && share != 0.5) continue;
      if (!gauge.Reaches(PointAt(candidate, std::lerp(knots[i - 1], knots[i], share)), reach)) return false;
    }
  }
  return true;
}
