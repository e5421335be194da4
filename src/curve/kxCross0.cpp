// Whether a point meets another point or a curve, and where it lies in a boundary.
#include "curve/kxCross0.h"

#include <algorithm>
#include <optional>

#include "curve/kxCvLine.h"
#include "curve/kxPoint.h"
#include "element/kxShell.h"
#include "surface/kxBound.h"

// Coincidence.

namespace {

double LargerTol(double a, double b) {
  const kxEpsValues& eps = kxCurEps();
  for (const double tol : {a, b}) kxAssert(tol >= eps.Eps1() || tol == eps.Eps0());
  return std::max(a, b);
}

template <class Answer>
Answer Missed(kxPoint* result, Answer answer) {
  if (result && result->PtData()) *result = kxPoint();
  return answer;
}

// A point in the space of p.
kxPoint PointLike(const kxPoint& p, const kxVector& position, double tol) {
  kxPoint point;
  if (p.SpType() == kxSpModel) return point.Point(position, tol);
  if (p.SpType() == kxSpSurface) return point.Point(position, p.SfData());
  return point.Point(position, p.CvData());
}

// Puts the parameter on the curve data first into the list of a point of model space.
void ListParam(kxPoint* point, double t, kxCvData* data) {
  if (point && point->SpType() == kxSpModel) *point = point->List(kxPoint().Point(t, data), -1, 0);
}

// The parameter of the curve within tol of p. One that p lists spares the search, unless p has moved since.
std::optional<double> ParamOn(const kxCurve& curve, const kxCvData* data, const kxPoint& p, double tol) {
  const kxPoint* listed = p.SpType() == kxSpModel ? p.PtList() : nullptr;
  for (; listed && listed->CvData() != data; listed = listed->PtList())
    kxAssert(listed->SfData() || listed->CvData());

  double t = listed ? curve.PrmLG(listed->T()) : -1;
  if (t >= 0 && t <= 1) {
    kxVector position;
    curve.PosDrv(t, &position, nullptr, nullptr);
    if (position.IsSame(p.PosPrm(), tol)) return t;
  }
  if (curve.ProjPnt(p.PosPrm(), nullptr, &t, nullptr, kxTrue, tol, kxFalse, 0.5) && t >= 0 && t <= 1)
    return t;
  return std::nullopt;
}

const kxPoint& StartPoint(const kxHalf* half) {
  kxAssert(half && half->HfVx() && half->HfVx()->VxPt());
  return *half->HfVx()->VxPt();
}

}  // namespace

kxIntStat kxCross0::IntPtPt(const kxPoint& a, const kxPoint& b, kxPoint* result) {
  if (a.SpType() != b.SpType()) kxErrInvSpType().Throw(__FILE__, __LINE__);
  if (a.SfData() != b.SfData()) kxErrInvSfData().Throw(__FILE__, __LINE__);
  if (a.CvData() != b.CvData()) kxErrInvCvData().Throw(__FILE__, __LINE__);
  if (!a.IsSame(b)) return Missed(result, kxIntNone);
  if (result) {
    const double tol = LargerTol(a.PtTol(), b.PtTol());
    const double weight = b.PtTol() / (a.PtTol() + b.PtTol());
    *result = PointLike(a, (1 - weight) * a.PosPrm() + weight * b.PosPrm(), tol);
  }
  return kxIntSame;
}

kxIntStat kxCross0::IntCvPt(const kxCurve& curve, const kxPoint& p, kxPoint* result) {
  if (curve.SpType() != p.SpType()) kxErrInvSpType().Throw(__FILE__, __LINE__);
  if (curve.SfData() != p.SfData()) kxErrInvSfData().Throw(__FILE__, __LINE__);
  kxAssert(p.SpType() != kxSpCurve);
  const kxCvIntpl line(&curve);
  kxCvData* const data = curve.TstAuto() ? kxCurve(curve).CvData() : curve.CvData();
  kxAssert(data != nullptr);

  const kxVector ends[] = {curve.StrPnt(), curve.EndPnt()};
  if (kxVector centre; ends[0].IsSame(ends[1], curve.CvTol()) && curve.IsDegen(&centre, 0)) {
    if (!IntPtPt(PointLike(p, centre, curve.CvTol()), p, result)) return kxIntNone;
    ListParam(result, 0.5, data);
    return kxIntSame;
  }

  const double tol = LargerTol(p.PtTol(), curve.CvTol());
  const auto found = [&](double t, kxIntStat where) {
    if (result) *result = PointLike(p, p.PosPrm(), tol);
    ListParam(result, curve.PrmGL(t), data);
    return where;
  };
  const kxEdge* const edge = curve.CvEd();
  for (const int end : {0, 1}) {
    if (!edge) {
      if (p.PosPrm().IsSame(ends[end], tol)) return found(end, kxIntSame);
    } else if (const kxPoint& vertex = StartPoint(end ? edge->RtHf() : edge->LfHf()); p.IsSame(vertex)) {
      IntPtPt(p, vertex, result);
      ListParam(result, curve.PrmGL(end), data);
      return kxIntSame;
    }
  }
  const std::optional<double> t = ParamOn(curve, data, p, tol);
  return t ? found(*t, kxIntBetween) : Missed(result, kxIntNone);
}

// Classification.

namespace {

enum Place : int { outside = 0, onBound = 1, inside = 2 };

constexpr double aimParam = 8.0 / 13;  // where a ray aims at a side: regular shapes don't line up with it
constexpr double longSide = 100;       // in tolerances: the first ray aims at a side longer than this
constexpr double grazingSine = 1.0000000000000002e-06;  // a ray that meets a side flatter runs along it

const kxCvData& SideData(const kxCurve& side) {
  if (!side.CvData()) [[unlikely]]
    kxErrNoMemory().Throw(__FILE__, __LINE__);
  return *side.CvData();
}

const kxCvLine& SideLine(const kxCurve& side) {
  const kxCvData& data = SideData(side);
  kxAssert(data.CvType() == kxCvIsLine);
  return static_cast<const kxCvLine&>(data);
}

// Whether q lies in the box of the side, grown by tol.
bool IsNear(const kxCvData& side, const kxVector& q, double tol) {
  if (side.CvType() != kxCvIsLine) return side.BndBox(tol).IntPnt(q);
  const kxCvLine& line = static_cast<const kxCvLine&>(side);
  const kxVector s = line.StrPnt() - q, e = line.EndPnt() - q;
  const auto spans = [tol](double a, double b) { return std::min(a, b) <= tol && std::max(a, b) >= -tol; };
  return spans(s.X(), e.X()) && spans(s.Y(), e.Y()) && spans(s.Z(), e.Z());
}

// The normal that the caller gives, or else that of the bound.
kxVector NormalOf(const kxBound& bound, const kxVector* given) {
  if (!given || given->IsZero(kxCurEps().Eps0())) return bound.Normal();
  kxAssert(kxCurEps().IsSame21(given->Length2(), 1, 1e-12));
  return *given;
}

// Counts how often a ray from a point crosses a boundary, both seen along a normal.
class RayCaster {
 public:
  RayCaster(const kxBound& bound, const kxVector& origin, const kxVector& normal, double tol, bool inXy)
      : bound_(bound), size_(bound.Size()), origin_(origin), normal_(normal), tol_(tol), inXy_(inXy) {
    kxAssert(!inXy || origin.Z() == 0);
  }

  // One ray is aimed at each side, until one meets the boundary cleanly.
  Place Classify() const {
    const int first = FirstLongSide();
    for (int i = 0; i < size_; ++i) {
      const kxCurve& side = bound_[(first + i) % size_];
      const kxVector ray = Flat(SideLine(side).PosPnt(side.PrmGL(aimParam)) - origin_).Unit(tol_);
      if (ray.IsZero(0)) continue;
      if (const std::optional<int> crossings = Crossings(ray)) return *crossings % 2 ? inside : outside;
    }
    return outside;
  }

 private:
  kxVector Flat(const kxVector& v) const { return v - (v * normal_) * normal_; }

  int FirstLongSide() const {
    for (int i = 0; i < size_; ++i) {
      if (!Flat(SideLine(bound_[i]).StrVec()).IsZero(longSide * tol_)) return i;
    }
    return 0;
  }

  // None when the ray touches a vertex, runs along a side or crosses one without length.
  std::optional<int> Crossings(const kxVector& ray) const {
    const kxVector left = normal_ % ray;
    int count = 0;
    for (int i = 0; i < size_; ++i) {
      const kxCvLine& side = SideLine(bound_[i]);
      const kxVector s = side.StrPnt() - origin_, e = side.EndPnt() - origin_;
      kxAssert(!inXy_ || (s.Z() == 0 && e.Z() == 0));
      const double sLeft = s * left, eLeft = e * left;
      if (std::min(sLeft, eLeft) > tol_ || std::max(sLeft, eLeft) < -tol_) continue;

      if ((std::abs(sLeft) <= tol_ && s * ray >= 0) || (std::abs(eLeft) <= tol_ && e * ray >= 0)) return {};
      if ((sLeft < 0) == (eLeft < 0)) continue;
      const kxVector chord = Flat(side.StrVec());
      const bool isBehind = (s % chord * normal_) * (eLeft - sLeft) < 0;
      if (isBehind) continue;
      if (chord.IsZero(kxCurEps().Eps1()) || chord.IsPara(ray, grazingSine)) return {};
      ++count;
    }
    return count;
  }

  const kxBound& bound_;
  const int size_;
  const kxVector origin_, normal_;
  const double tol_;
  const bool inXy_;  // everything must have z = 0
};

}  // namespace

int kxCross0::PntInBnd(const kxBound& bound, const kxPoint& p, kxPoint* on, kxVector* normal,
                       kxBool skipOnBnd, kxBool inPlane) {
  const int n = bound.Size();
  kxAssert(n > 0);
  const kxSpType space = p.SpType();
  if (bound[0].SpType() != space) kxErrInvSpType().Throw(__FILE__, __LINE__);
  kxAssert(space != kxSpCurve);

  const kxVector q = p.PosPrm();
  const bool isAlongZ = normal && normal->X() == 0 && normal->Y() == 0 && std::abs(normal->Z()) == 1;
  const bool inXy = space == kxSpSurface || (inPlane && q.Z() == 0 && isAlongZ);
  const double tol = space == kxSpSurface ? kxCurEps().Eps0() : kxCurEps().Eps1();
  const kxVector up = NormalOf(bound, normal);
  if (normal) *normal = up;

  if (!skipOnBnd) {
    const double pointTol = p.PtTol();
    for (int i = 0; i < n; ++i) {
      const kxCurve& side = bound[i];
      const kxCvData& data = SideData(side);
      kxAssert(data.SpType() == space);
      if (!IsNear(data, q, inXy ? tol : std::max(side.CvTol(), pointTol))) continue;
      kxPoint touched;
      if (!IntCvPt(side, p, on ? &touched : nullptr)) continue;
      if (on) *on = touched;
      return onBound;
    }
  }
  if (up.IsZero(kxCurEps().Eps1())) return Missed(on, outside);
  // Parameters lie in the xy plane, whatever normal comes with them.
  return Missed(on, RayCaster(bound, q, inXy ? kxVector(0, 0, 1) : up, tol, inXy).Classify());
}

int kxCross0::PntInBnds(const kxArray<kxBound>& bounds, const kxPoint& p, kxPoint* on, kxVector* normal,
                        kxBool skipOnBnd, kxBool inPlane) {
  kxAssert(bounds.Size() > 0 && bounds[0].Size() > 0);
  kxVector up = NormalOf(bounds[0], normal);
  kxPoint touched;
  const auto placeIn = [&](const kxBound& bound) {
    return PntInBnd(bound, p, on ? &touched : nullptr, &up, skipOnBnd, inPlane);
  };
  int place = placeIn(bounds[0]);
  for (int i = 1; i < bounds.Size() && place == inside; ++i) {
    if (bounds[i].Size()) place = inside - placeIn(bounds[i]);  // what is inside a hole is outside
  }
  if (normal && place != outside) *normal = up;
  if (place != onBound) return Missed(on, place);
  if (on) *on = touched;
  return onBound;
}
