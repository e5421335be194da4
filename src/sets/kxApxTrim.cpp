// Cutting a composite surface down to the part that its face uses: to rows and columns of its patches, or to
// a smaller angle and a shorter profile of revolution.
#include <algorithm>
#include <cmath>
#include <numbers>

#include "curve/kxCvLine.h"
#include "element/kxWorld.h"
#include "foundation/kxBox.h"
#include "sets/kxApx.h"
#include "sets/kxGauge.h"
#include "surface/kxSfLib.h"

namespace {

// Samples for each piece of a side: to see whether the boundary crosses itself, and how far it reaches.
constexpr int coarseCount = 2;
constexpr int fineCount = 16;

constexpr double fullTurn = 2 * std::numbers::pi;
constexpr int stepsPerTurn = 24;  // a revolution is cut at multiples of 15°
constexpr double angleStep = fullTurn / stepsPerTurn;
constexpr double angleSlack = 0.01;  // an angle so little beyond a step counts as on it

struct Interval {
  double low, high;

  double Width() const { return high - low; }
  double At(double share) const { return std::lerp(low, high, share); }
  bool Has(double x) const { return low <= x && x <= high; }
};
constexpr Interval whole = {0, 1};  // of a parameter

// The boundary in parameter space.

struct Chord {
  kxVector start, end;
  int side;
  kxBox box;
};

bool Meet(const Chord& a, const Chord& b) {
  if (!a.box.IntBox(b.box)) return false;
  const double eps = kxCurEps().Eps1();
  const auto isOn = [eps](const Chord& chord, const kxVector& p, double t) {
    return (t >= 0 || p.IsSame(chord.start, eps)) && (t <= 1 || p.IsSame(chord.end, eps));
  };
  kxVector p, q;
  double s, t;
  const kxIntStat stat = kxCvLine(a.start, a.end, kxSpModel)
                             .IntLine(kxCvLine(b.start, b.end, kxSpModel), &p, &q, &s, &t, kxFalse);
  return stat == kxIntSame || (stat != kxIntNone && isOn(a, p, s) && isOn(b, q, t));
}

// Whether two sides that are no neighbours cross or touch: a sweep along u.
bool CrossesItself(const kxBound& polygon) {
  const int count = polygon.Size();
  const double gap = 2 * kxCurEps().Eps1();
  kxList<Chord> chords;
  for (int i = 0; i < count; ++i) {
    const kxVector start = polygon[i].StrPnt(), end = polygon[i].EndPnt();
    chords.push_back({start, end, i, kxBox(start, end, kxSpModel, gap)});
  }
  std::ranges::sort(chords, {}, [](const Chord& chord) { return chord.box.MinPnt().X(); });

  for (auto a = chords.begin(); a != chords.end(); ++a) {
    for (auto b = a + 1; b != chords.end() && b->box.MinPnt().X() <= a->box.MaxPnt().X() + gap; ++b) {
      const int apart = std::abs(a->side - b->side);
      if (apart > 1 && apart < count - 1 && Meet(*a, *b)) return true;
    }
  }
  return false;
}

bool RestsInPole(const kxSurface& surface, const kxVector& start, const kxVector& end) {
  kxVector first, middle;
  surface.PosDrv(start.X(), start.Y(), &first);
  surface.PosDrv((start.X() + end.X()) / 2, (start.Y() + end.Y()) / 2, &middle);
  return first.IsSame(middle, kxCurEps().Tol1());
}

// How far the loops of a face reach in one direction.
struct Extent {
  Extent(const kxArray<kxBound>& polygons, const kxSurface& surface, int dir) {
    const auto coordinate = [dir](const kxVector& uv) { return dir == 0 ? uv.X() : uv.Y(); };
    const bool isClosed = kxIsClosed(surface, dir);
    for (const kxBound& polygon : polygons) {
      for (int i = 0; i < polygon.Size(); ++i) {
        const kxVector start = polygon[i].StrPnt(), end = polygon[i].EndPnt();
        const double at = std::clamp(coordinate(start), 0.0, 1.0);
        range = {std::min(range.low, at), std::max(range.high, at)};
        if (!isClosed || std::abs(coordinate(end) - at) <= 0.5) continue;
        range = whole;
        if (!RestsInPole(surface, start, end)) encircles = !encircles;
      }
    }
  }

  Interval range = {1, 0};  // all parameters, when a loop leaps over the seam
  bool encircles = false;   // they leap an odd number of times: the face ends in a pole that they run around
};

// Patches.

// The last knot that is not above a parameter and the first that is not below it, each with a span on its
// inner side.
int KnotBelow(const kxDoubleAry& knots, double t) {
  return static_cast<int>(std::upper_bound(knots.begin() + 1, knots.end() - 1, t) - knots.begin()) - 1;
}
int KnotAbove(const kxDoubleAry& knots, double t) {
  return static_cast<int>(std::lower_bound(knots.begin() + 1, knots.end() - 1, t) - knots.begin());
}

// The patches keep their shape. What reaches less than Eps1 into a patch doesn't bring it in.
kxSurface CutPatches(const kxSurface& surface, const Interval (&used)[2]) {
  const kxNodes nodes(surface);
  const double eps = kxCurEps().Eps1();
  int first[2], last[2];
  for (int dir = 0; dir < 2; ++dir) {
    first[dir] = KnotBelow(nodes.knots[dir], used[dir].low + eps);
    last[dir] = KnotAbove(nodes.knots[dir], used[dir].high - eps);
    if (last[dir] <= first[dir]) return {};
  }
  if ((last[0] - first[0]) * (last[1] - first[1]) == kxPatchCount(surface)) return {};
  return nodes.Range(first[0], last[0], first[1], last[1]).Surface(true);
}

// Revolutions.

// The whole steps around some angles of a sweep; the whole sweep where there are none.
Interval WholeSteps(Interval angles, double sweep) {
  const double first = std::floor((angles.low + angleSlack) / angleStep);
  const double last = std::ceil((angles.high - angleSlack) / angleStep);
  if (first >= 0 && first < stepsPerTurn) angles.low = first * angleStep;
  if (last >= 1 && last <= stepsPerTurn) angles.high = last * angleStep;
  return sweep >= angleStep && angles.Width() > 0 ? angles : Interval{0, sweep};
}

// The steps are counted from that end of the sweep which needs fewer.
Interval SnapAngles(const Interval& angles, double sweep) {
  const Interval forth = WholeSteps(angles, sweep);
  const Interval back = WholeSteps({sweep - angles.high, sweep - angles.low}, sweep);
  return back.Width() < forth.Width() - kxCurEps().Eps0() ? Interval{sweep - back.high, sweep - back.low}
                                                          : forth;
}

// The part of a surface of revolution that a face uses, swept anew.
class Sector {
 public:
  Sector(const kxSurface& surface, const kxSweep& sweep, const Interval (&used)[2])
      : surface_(surface), sweep_(sweep), around_(used[sweep.Dir()]), along_(used[1 - sweep.Dir()]) {}

  // Empty unless it has fewer patches, covers the face and follows the given surface.
  kxSurface Cut(const kxSurface& given, double tol) {
    if (!FindAngles()) return {};
    kxSweep part = sweep_;
    part.profile = ShortProfile().Rotate(sweep_.origin, sweep_.axis, angles_.low);
    part.angle = angles_.Width();
    const kxSurface cut = part.Surface(tol);
    const bool fits = cut.SfData() && kxPatchCount(cut) < kxPatchCount(surface_) && Covers(cut, tol) &&
                      Follows(cut, given, tol);
    return fits ? cut : kxSurface();
  }

 private:
  // A point of the used part, by its shares of the way around the axis and along the profile.
  kxVector UsedPoint(double around, double along) const {
    double at[2];
    at[sweep_.Dir()] = around_.At(around);
    at[1 - sweep_.Dir()] = along_.At(along);
    kxVector point;
    surface_.PosDrv(at[0], at[1], &point);
    return point;
  }
  kxVector Radial(const kxVector& point) const {  // zero on the axis
    const kxVector d = point - sweep_.origin;
    return (d - d * sweep_.axis * sweep_.axis).Unit(kxCurEps().Eps1());
  }
  double Angle(const kxVector& radial) const {
    return sweep_.zero.Angle(radial, sweep_.axis, kxCurEps().Eps1());
  }

  bool FindAngles() {
    const kxVector first = Radial(UsedPoint(0, 0.5)), last = Radial(UsedPoint(1, 0.5));
    if (first.IsZero(0) || last.IsZero(0)) return false;
    Interval angles = {Angle(first), Angle(last)};
    if (angles.low >= fullTurn - angleSlack) angles.low = 0;
    if (angles.high <= angleSlack) angles.high = fullTurn;
    if (!(angles.Width() > 0)) return false;
    angles_ = SnapAngles(angles, sweep_.angle);
    return true;
  }

  // The segments of the profile that the face uses.
  kxCurve ShortProfile() {
    kxAssert(!sweep_.profile.TstDir());
    const kxNodes nodes(sweep_.profile);
    if (nodes.Spans(0) <= 1) return sweep_.profile;
    const Interval used = sweep_.Dir() == 0 ? along_ : Interval{1 - along_.high, 1 - along_.low};
    const int first = KnotBelow(nodes.knots[0], used.low), last = KnotAbove(nodes.knots[0], used.high);
    if (last <= first || last - first == nodes.Spans(0)) return sweep_.profile;
    profile_ = {nodes.knots[0][first], nodes.knots[0][last]};
    return nodes.Range(first, last, 0, 0).Curve();
  }

  // The slack of the steps must not cut into the face.
  bool Covers(const kxSurface& cut, double tol) const {
    kxSfGauge gauge(cut);
    for (const double around : {0.0, 1.0}) {
      for (const double along : {0.0, 0.25, 0.5, 0.75, 1.0}) {
        if (!gauge.Reaches(UsedPoint(around, along), tol)) return false;
      }
    }
    return true;
  }

  // Over the angles and the part of the profile that are kept.
  bool Follows(const kxSurface& cut, const kxSurface& given, double tol) const {
    kxSfGauge onWhole(surface_), onCut(cut);
    return kxAllSamples(given, [&](const kxVector& point) {
      if (!onWhole.Reaches(point, tol)) return false;
      const bool isKept = profile_.Has(sweep_.Dir() == 0 ? onWhole.V() : 1 - onWhole.U()) &&
                          angles_.Has(Angle(Radial(point)));
      return !isKept || onCut.Reaches(point, tol);
    });
  }

  const kxSurface& surface_;
  const kxSweep& sweep_;
  const Interval around_, along_;  // the surface's parameters that the face uses
  Interval angles_ = {0, 0};       // what is kept of the sweep
  Interval profile_ = whole;       // and of the profile's parameter
};

}  // namespace

kxSurface divCompoSf(const kxSurface& surface, const kxSurface& given, const kxArray<kxBound>& bounds,
                     double tol, bool divide, bool round) {
  kxSfLib* const library = kx_World->SfLib();
  const kxBound outline = kxOrEmpty(
      [&] { return library->ProjBnd(bounds[0], surface, divide ? kxTsFull : kxTsTwo, coarseCount, 0); });
  if (outline.Size() == 0) return {};
  if (!divide) return surface;
  if (CrossesItself(outline)) return {};

  const kxArray<kxBound> loops =
      kxOrEmpty([&] { return library->ProjBnd(bounds, surface, kxTsFull, fineCount, 0); });
  const Extent u(loops, surface, 0), v(loops, surface, 1);
  const Interval used[2] = {v.encircles ? whole : u.range, u.encircles ? whole : v.range};
  if (!(used[0].Width() >= 0 && used[1].Width() >= 0)) return surface;

  kxSweep sweep;
  const kxSurface cut = round && sweep.Recognise(surface) ? Sector(surface, sweep, used).Cut(given, tol)
                                                          : CutPatches(surface, used);
  if (!cut.SfData()) return surface;
  return surface.TstNorm() ? cut.RevNorm() : cut;
}
