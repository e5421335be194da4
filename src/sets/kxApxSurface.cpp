// A simpler surface for a composite: a flat patch, a surface of revolution, or a composite over fewer knots.
// Whatever is returned has been measured against the given surface.
#include <algorithm>
#include <cmath>

#include "foundation/kxBox.h"
#include "sets/kxApx.h"
#include "sets/kxGauge.h"

namespace {

constexpr double widestPole = 0.1;  // a longer side is no pole, whatever the tolerance
constexpr double longBorder = 3;    // borders so many times as long as the other two are compared densely
constexpr int stripRatio = 8;       // with so many times more spans one way, a single patch is not tried

// Comparison.

bool BordersAgree(const kxSurface& given, const kxSurface& candidate, double tol, bool dense) {
  kxCurve borders[4];
  double lengths[4];
  for (int side = 0; side < 4; ++side) {
    borders[side] = kxBorder(candidate, side);
    lengths[side] = kxRoughLength(borders[side], 0, 1);
  }
  for (int side = 0; side < 4; ++side) {
    const kxCurve &border = borders[side], model = kxBorder(given, side);
    if (!border.StrPnt().IsSame(model.StrPnt(), 2 * tol) || !border.EndPnt().IsSame(model.EndPnt(), 2 * tol))
      return false;
    const bool isLong = std::min(lengths[side], lengths[side ^ 1]) >
                        longBorder * std::max(lengths[side ^ 2], lengths[side ^ 3]);
    const double sideTol = std::max(std::min(tol, kxApxLengthShare * lengths[side]), kxCurEps().Tol1());
    if (!cmpCompoCv(model, border, sideTol, dense || isLong)) return false;
  }
  return true;
}

// The middle of each patch of the candidate; in a direction of few, long spans also the quarters.
bool PatchesAgree(const kxSurface& given, const kxSurface& candidate, double tol) {
  kxDoubleAry knots[2], givenKnots[2];
  candidate.Segment(&knots[0], &knots[1], nullptr, nullptr, nullptr, nullptr);
  given.Segment(&givenKnots[0], &givenKnots[1], nullptr, nullptr, nullptr, nullptr);
  const auto isCoarse = [&](int dir) {
    const int spans = knots[dir].Size() - 1;
    return spans == 1 || (spans <= 3 && givenKnots[dir].Size() - 1 > 2 * spans);
  };

  kxSfGauge gauge(given);
  const int columns = knots[0].Size() - 1;
  for (int j = 0; j + 1 < knots[1].Size(); ++j) {
    for (int step = 0; step < columns; ++step) {
      const int i = j % 2 ? columns - 1 - step : step;  // to and fro
      const auto isNear = [&](double s, double t) {
        kxVector point;
        candidate.PosDrv(std::lerp(knots[0][i], knots[0][i + 1], s),
                         std::lerp(knots[1][j], knots[1][j + 1], t), &point);
        return gauge.Reaches(point, tol);
      };
      if (!isNear(0.5, 0.5)) return false;
      if (isCoarse(0) && !(isNear(0.25, 0.5) && isNear(0.75, 0.5))) return false;
      if (isCoarse(1) && !(isNear(0.5, 0.25) && isNear(0.5, 0.75))) return false;
    }
  }
  return true;
}

// Poles.

// A side of a grid of nodes: the line in a direction through the first or last knot of the other.
class GridSide {
 public:
  GridSide(kxNodes& nodes, int dir, bool isLast)
      : nodes_(nodes), dir_(dir), line_(isLast ? nodes.Spans(1 - dir) : 0), last_(nodes.Spans(dir)) {}

  bool IsCollapsed(double tol) const { return Tangent(0).IsZero(tol) && RestsAt(last_, Point(0), tol); }

  // Moves all nodes into the middle of the side's ends, or into a corner near that.
  bool Contract(const kxArray<kxVector>& corners, double tol) const {
    kxVector pole = (Point(0) + Point(last_)) * 0.5;
    const auto corner = std::ranges::find_if(corners, [&](const kxVector& p) { return p.IsSame(pole, tol); });
    if (corner != corners.end()) pole = *corner;
    for (int i = 1; i < last_; ++i) {
      if (!RestsAt(i, pole, tol)) return false;
    }
    for (int i = 0; i <= last_; ++i) {
      Point(i) = pole;
      Tangent(i) = kxVector();
      if (i < last_ && nodes_.middles[dir_].Size())
        nodes_.middles[dir_][nodes_.Middle(dir_, line_, i)] = pole;
    }
    return true;
  }

 private:
  kxVector& Point(int i) const { return nodes_.points[nodes_.Node(dir_, line_, i)]; }
  kxVector& Tangent(int i) const { return nodes_.tangents[dir_][nodes_.Node(dir_, line_, i)]; }
  bool RestsAt(int i, const kxVector& p, double tol) const {
    return Point(i).IsSame(p, tol) && Tangent(i).IsZero(tol);
  }

  kxNodes& nodes_;
  const int dir_, line_, last_;
};

// Candidates.

kxSurface IfFollows(const kxSurface& candidate, const kxSurface& given, double tol) {
  return candidate.SfData() && kxFollows(candidate, given, tol) ? candidate : kxSurface();
}

// The surface over nodes, when it has a patch between every four of them and may replace the given one.
kxSurface IfAccepted(const kxNodes& nodes, bool withTwists, const kxSurface& given,
                     const kxApxRequest& request) {
  const kxSurface candidate = kxOrEmpty<NIMInternalError>([&] { return nodes.Surface(withTwists); });
  const bool fits = candidate.SfData() && kxPatchCount(candidate) == nodes.Spans(0) * nodes.Spans(1) &&
                    cmpCompoSf(given, candidate, request.tol, request.dense);
  return fits ? candidate : kxSurface();
}

// A surface of revolution with fewer spans around the axis than the limit.
kxSurface makeApxRevol(const kxSweep& sweep, double tol, int limit) {
  kxAssert(sweep.angle > 0 && tol > 0 && limit >= 0);
  const kxSurface surface = sweep.Surface(tol);
  if (!surface.SfData()) return {};
  const int spans = surface.Knot(sweep.Dir() == 0 ? kxPrmU : kxPrmV).Size() - 1;
  return spans < limit ? surface : kxSurface();
}

// A simpler profile takes half of the tolerance.
kxSurface Resweep(kxSweep sweep, int spans, double tol) {
  if (sweep.profile.Segment(nullptr, nullptr, nullptr) > 1) {
    const kxCurve simpler = apxCompoCv(sweep.profile, {.tol = tol / 2, .round = true});
    if (simpler.CvData()) {
      sweep.profile = simpler;
      tol /= 2;
    }
  }
  return makeApxRevol(sweep, tol, spans);
}

// Doubles the number of inner knots until the surface over them keeps the tolerance.
kxSurface DropKnots(const kxSurface& surface, const kxNodes& nodes, const kxApxRequest& request) {
  const int nu = nodes.Spans(0), nv = nodes.Spans(1);
  const int closedDir = kxIsClosed(surface, 0) ? 0 : kxIsClosed(surface, 1) ? 1 : -1;
  const bool isStrip = nu >= stripRatio * nv || nv >= stripRatio * nu;
  const bool mustHalve = request.fixed[0].empty() && request.fixed[1].empty() && !request.corners;

  const kxKnotOrder order(nodes, request.fixed);
  for (int count = isStrip ? 1 : 0; count <= order.Size(); count = 2 * count + 1) {
    const kxKnotChoice choice = order.First(count);
    kxNodes kept = nodes.Subset(choice);
    if (mustHalve && kept.Spans(0) * kept.Spans(1) >= std::max(2, nu * nv / 2)) break;
    if (closedDir >= 0 && choice[closedDir].size() < kxApxClosedKnots) continue;
    if (kept.TurnsSharply()) continue;
    if (!request.plainNodes) kept.FitTo(surface);
    rfnCornerPnt(kept, request.tol, request.corners);

    for (const bool withTwists : {false, true}) {
      if (const kxSurface found = IfAccepted(kept, withTwists, surface, request); found.SfData())
        return found;
    }
  }
  return {};
}

// Over all knots: with estimated twists, or at least with exact poles. Changes the nodes.
kxSurface Rebuild(const kxSurface& surface, kxNodes& nodes, const kxApxRequest& request) {
  const bool hasPole = rfnCornerPnt(nodes, request.tol, request.corners);
  const kxSurface plain = IfAccepted(nodes, false, surface, request);
  return plain.SfData() || !hasPole ? plain : IfFollows(nodes.Surface(true), surface, request.tol);
}

}  // namespace

kxSurface apxCompoSf(const kxSurface& surface, const kxApxRequest& request) {
  kxAssert(surface.SfType() == kxSfIsComposite);
  const double tol = request.tol;
  kxNodes nodes(surface);
  if (request.flat) {
    const kxSurface plane = IfFollows(chkPlaneSf(surface, nodes, tol), surface, tol);
    if (plane.SfData()) return plane;
  }

  const bool isSingle = kxPatchCount(surface) < 2;
  if (kxSweep sweep; request.round && sweep.Recognise(surface))
    return isSingle ? kxSurface() : IfFollows(Resweep(sweep, nodes.Spans(sweep.Dir()), tol), surface, tol);

  const kxSurface reduced = isSingle ? kxSurface() : DropKnots(surface, nodes, request);
  return reduced.SfData() ? reduced : Rebuild(surface, nodes, request);
}

// The frame lies in the corner (0, 0), its first axis along the longer derivative.
kxSurface chkPlaneSf(const kxSurface& surface, const kxNodes& nodes, double tol) {
  const double eps = kxCurEps().Eps1();
  kxVector origin, du, dv;
  surface.PosDrv(0, 0, &origin, &du, &dv);
  const bool isVLonger = du.Length() < dv.Length() - eps;
  kxVector normal = du.Unit(eps) % dv.Unit(eps);
  if (normal.Unit(eps).IsZero(0)) return {};
  const kxVector x = isVLonger ? dv : du, y = normal % x;

  const auto isLevel = [&](const kxVector& v) { return std::abs(v * normal) <= tol; };
  if (!std::ranges::all_of(nodes.points, [&](const kxVector& p) { return isLevel(p - origin); })) return {};
  for (const kxArray<kxVector>* vectors : {&nodes.tangents[0], &nodes.tangents[1], &nodes.twists}) {
    if (!std::ranges::all_of(*vectors, isLevel)) return {};
  }

  kxBox extent;  // the control points enclose the sides that bulge between their nodes
  for (const kxVector& p : surface.CtlPnt()) extent.Resize(kxVector((p - origin) * x, (p - origin) * y, 0));
  const kxVector low = extent.MinPnt(), size = extent.MaxPnt() - low;
  const kxVector corner = origin + low.X() * x + low.Y() * y;
  const kxVector width = std::max(size.X(), tol) * x, height = std::max(size.Y(), tol) * y;
  const kxVector corners[] = {corner, corner + width, corner + height, corner + width + height};
  const double ends[] = {0, 1};
  const kxDoubleAry knots(ends, 2, 0);
  return kxSurface().Compo(knots, knots, kxArray<kxVector>(corners, 4, 0), {}, {}, {}, 0);
}

bool rfnCornerPnt(kxNodes& nodes, double tol, const kxArray<kxVector>* corners) {
  if (!corners) return false;
  tol = std::min(tol, widestPole);
  const GridSide sides[] = {{nodes, 0, false}, {nodes, 1, true}, {nodes, 0, true}, {nodes, 1, false}};
  bool isCollapsed[4];
  for (int k = 0; k < 4; ++k) isCollapsed[k] = sides[k].IsCollapsed(tol);
  bool hasChanged = false;
  for (int k = 0; k < 4; ++k) {
    if (isCollapsed[k] && !isCollapsed[k ^ 2]) hasChanged |= sides[k].Contract(*corners, tol);
  }
  return hasChanged;
}

// The few samples of the candidate reject most that fail; only the many of the given surface bound the error.
bool cmpCompoSf(const kxSurface& given, const kxSurface& candidate, double tol, bool dense) {
  kxAssert(!candidate.TstNorm());
  return BordersAgree(given, candidate, tol, dense) && PatchesAgree(given, candidate, tol) &&
         kxFollows(candidate, given, tol);
}

bool kxSweep::Recognise(const kxSurface& surface) {
  return surface.IsRevol(&profile, &origin, &zero, nullptr, &axis, &angle, &circles, kxApxShapeTol);
}

kxSurface kxSweep::Surface(double tol) const {
  kxSurface surface = kxOrEmpty([&]() -> kxSurface {
    return kxSurface().Revol(profile, origin, axis, kxDoubleAry(&angle, 1, 0), tol);
  });
  if (surface.SfData() && Dir() == 1) surface.RotPrm(-1);
  return surface;
}
