#include "curve/kxCvLine.h"

#include <algorithm>
#include <memory>

#include "foundation/kxBox.h"
#include "foundation/kxMatrix.h"
#include "foundation/kxStr.h"
#include "mesh/kxPolyln.h"
#include "surface/kxSfPlane.h"

namespace {

const kxCvLine& AsLine(const kxCvData* data, kxSpType space) {
  kxAssert(data && data->CvType() == kxCvIsLine && data->SpType() == space);
  return static_cast<const kxCvLine&>(*data);
}

}  // namespace

// The record: "line   ", space, start, end.
kxCvLine::kxCvLine(kxBool asText, const char* buf, int len, int* used) : kxCvLine() {
  kxStrReader in(asText, buf, len);
  kxSpType space = kxSpModel;
  in.Tag("line   ");
  in.Int(space);
  in.Vector(start_);
  in.Vector(end_);
  if (in) {
    if (space != kxSpModel && space != kxSpSurface) kxErrInvFormat().Throw(__FILE__, __LINE__);
    SetSpType(space);
  }
  *used = in.Used();
}

char* kxCvLine::Encode(kxBool asText, int* len) const {
  kxStrWriter out(asText);
  out.Sep("\t").Tag("line   ").Int(SpType()).Sep("\n").Vector(start_).Sep("\n").Vector(end_);
  return out.Release(len);
}

int kxCvLine::MaxLen(kxBool) const { return 216; }

kxCvLine& kxCvLine::operator=(const kxCvLine& other) {
  start_ = other.start_;
  end_ = other.end_;
  SetSpType(other.SpType());
  return *this;
}

void kxCvLine::PosDrv(double t, kxVector* pos, kxVector* d1, kxVector* d2) const {
  if (pos) *pos = PosPnt(t);
  if (d1) *d1 = end_ - start_;
  if (d2) *d2 = kxVector();
}

void kxCvLine::CrvVec(double, kxVector* curvature) const { *curvature = kxVector(); }

kxBool kxCvLine::ProjPnt(const kxVector& p, kxVector* foot, double* t, double* dist, kxBool bounded,
                         double maxDist, kxBool, double) const {
  const double tol = UseTol(0);
  const kxVector d = end_ - start_;
  double param = d.IsZero(tol) ? 0.5 : (p - start_) * d / d.Length2();
  kxVector pos = PosPnt(param);
  kxBool found = kxTrue;
  if (bounded && (param < 0 || param > 1)) {
    const kxVector& end = param < 0 ? start_ : end_;
    found = pos.IsSame(end, tol);
    if (found) {
      param = param < 0 ? 0 : 1;
      pos = end;
    }
  }
  const double distance = (pos - p).Length();
  if (foot) *foot = pos;
  if (t) *t = param;
  if (dist) *dist = distance;
  return found && !(maxDist > 0 && distance > maxDist);
}

void kxCvLine::PassPnt(kxTsType, int, kxDoubleAry* params, kxArray<kxVector>* points, double) const {
  const double ends[] = {0, 1};
  const kxVector endPoints[] = {start_, end_};
  if (params) *params = kxDoubleAry(ends, 2, 0);
  if (points) *points = kxArray<kxVector>(endPoints, 2, 0);
}

kxPolyln kxCvLine::Polyline(kxTsType, int, double) const {
  const kxVector points[] = {start_, end_};
  const int indices[] = {0, 1, -1};
  return kxPolyln(points, 2, indices, 3);
}

double kxCvLine::Length(double t0, double t1) const { return (end_ - start_).Length() * (t1 - t0); }

kxVector kxCvLine::MeanVec(double t0, double t1) const { return MeanVec(PosPnt(t0), PosPnt(t1)); }
kxVector kxCvLine::MeanVec(const kxVector& p, const kxVector& q) {
  return 0.5 * kxVector((p.Y() + q.Y()) * (q.Z() - p.Z()), (q.X() - p.X()) * (p.Z() + q.Z()),
                        (p.X() + q.X()) * (q.Y() - p.Y()));
}

kxBox kxCvLine::BndBox(double tol) const { return kxBox(start_, end_, SpType(), UseTol(tol)); }

kxBool kxCvLine::OnPlane(const kxVector& p, const kxVector& normal, double tol) const {
  kxAssert(SpType() == kxSpModel);
  tol = UseTol(tol);
  return start_.OnPlane(p, normal, tol) && end_.OnPlane(p, normal, tol);
}

kxBool kxCvLine::IsPlanar(kxVector* p, kxVector* normal, double) const {
  kxAssert(SpType() == kxSpModel);
  if (p) *p = start_;
  if (normal) {
    const double eps = kxCurEps().Eps1();
    const kxVector d = end_ - start_, z(0, 0, 1);
    *normal = (d % z).Unit(eps);
    if (normal->IsZero(eps)) *normal = (d % kxVector(0, 1, 0)).Unit(eps);
    if (normal->IsZero(eps)) *normal = z;
  }
  return kxTrue;
}

kxBool kxCvLine::IsDegen(kxVector* middle, double tol) const {
  if (middle) *middle = (start_ + end_) * 0.5;
  return start_.IsSame(end_, UseTol(tol));
}

kxBool kxCvLine::IsLine(kxVector* start, kxVector* end, double) const {
  if (start) *start = start_;
  if (end) *end = end_;
  return kxTrue;
}

kxBool kxCvLine::IsSame(const kxCvData* other, double tol) const {
  const kxCvLine& line = AsLine(other, SpType());
  tol = UseTol(tol);
  return start_.IsSame(line.start_, tol) && end_.IsSame(line.end_, tol);
}

kxIntStat kxCvLine::PrmPnt(const kxVector& p, kxVector* foot, double* t, kxBool bounded) const {
  const double tol = UseTol(0);
  kxVector pos;
  double param, dist;
  ProjPnt(p, &pos, &param, &dist, kxFalse, 0, kxFalse, 0);
  kxIntStat result = dist <= tol ? kxIntSame : kxIntNone;
  if (result == kxIntSame && bounded) {
    if (pos.IsSame(start_, tol)) {
      param = std::max(param, 0.0);
    } else if (pos.IsSame(end_, tol)) {
      param = std::min(param, 1.0);
    } else {
      result = param >= 0 && param <= 1 ? kxIntBetween : kxIntNone;
    }
  }
  if (foot) *foot = pos;
  if (t) *t = param;
  return result;
}

kxIntStat kxCvLine::IntLine(const kxCvLine& other, kxVector* p1, kxVector* p2, double* t1, double* t2,
                            kxBool nearest) const {
  kxAssert(other.SpType() == SpType());
  const double tol = UseTol(0);
  const kxVector d1 = end_ - start_, d2 = other.end_ - other.start_, normal = d1 % d2;
  kxVector q1, q2;
  double s1 = 0.5, s2 = 0.5, dist;
  kxIntStat result;
  if (d1.IsZero(tol)) {
    q1 = PosPnt(s1);
    other.ProjPnt(q1, &q2, &s2, &dist, kxFalse, 0, kxFalse, 0);
    result = dist <= tol ? kxIntSame : kxIntNone;
  } else if (d2.IsZero(tol) || d1.IsPara(d2, kxCurEps().Eps0()) || normal.IsZero(tol * tol)) {
    q2 = other.PosPnt(s2);
    ProjPnt(q2, &q1, &s1, &dist, kxFalse, 0, kxFalse, 0);
    result = dist <= tol ? kxIntSame : kxIntNone;
  } else {
    const kxVector w = other.start_ - start_;
    s1 = w % d2 * normal / normal.Length2();
    s2 = w % d1 * normal / normal.Length2();
    q1 = PosPnt(s1);
    q2 = other.PosPnt(s2);
    result = SpType() != kxSpModel || nearest || q1.IsSame(q2, tol) ? kxIntPoint : kxIntSkew;
  }
  if (p1) *p1 = q1;
  if (p2) *p2 = q2;
  if (t1) *t1 = s1;
  if (t2) *t2 = s2;
  return result;
}

kxIntStat kxCvLine::IntLine(const kxCvData* other, kxArray<kxVector>* points, kxArray<kxVector>* otherPoints,
                            kxDoubleAry* params, kxDoubleAry* otherParams, double tol) const {
  const kxCvLine& line = AsLine(other, SpType());
  for (kxArray<kxVector>* output : {points, otherPoints}) {
    if (output) output->Clear();
  }
  for (kxDoubleAry* output : {params, otherParams}) {
    if (output) output->Clear();
  }
  kxVector p1, p2;
  double t1, t2;
  const kxIntStat result = IntLine(line, &p1, &p2, &t1, &t2, kxFalse);
  if (result == kxIntNone || result == kxIntSame) return result;
  if (!p1.IsSame(p2, UseTol(tol))) return kxIntNone;
  if (points) points->Insert(p1, -1);
  if (otherPoints) otherPoints->Insert(p2, -1);
  if (params) params->Insert(t1, -1);
  if (otherParams) otherParams->Insert(t2, -1);
  return kxIntPoint;
}

kxIntStat kxCvLine::IntPlane(const kxSfPlane& plane, kxVector* p, double* t, double* u, double* v) const {
  kxAssert(SpType() == kxSpModel);
  const double eps = kxCurEps().Eps1();
  const kxVector d = end_ - start_, normal = plane.ZAxis();
  const auto height = [&](const kxVector& q) { return (q - plane.Orig()) * normal; };
  if (d.IsZero(eps)) {
    const kxVector middle = PosPnt(0.5);
    if (std::abs(height(middle)) > eps) return kxIntNone;
    plane.PrmPnt(middle, nullptr, u, v);
    return kxIntSame;
  }
  const double rise = d * normal;
  if (std::abs(rise) <= eps) return std::abs(height(start_)) <= eps ? kxIntSame : kxIntNone;
  const double param = -height(start_) / rise;
  const kxVector point = PosPnt(param);
  plane.PrmPnt(point, nullptr, u, v);
  if (p) *p = point;
  if (t) *t = param;
  return kxIntPoint;
}

kxCvData* kxCvLine::Planar(const kxVector& p, const kxVector& normal) const {
  kxAssert(SpType() == kxSpModel);
  const auto onPlane = [&](const kxVector& q) { return q - (q - p) * normal * normal; };
  return new kxCvLine(onPlane(start_), onPlane(end_), kxSpModel);
}

kxCvData* kxCvLine::AdjPnt(kxPrmType end, const kxVector& p, kxCntStat, kxBool inPlace) const {
  kxAssert(end == kxPrmStart || end == kxPrmEnd);
  kxCvLine* const line = inPlace ? const_cast<kxCvLine*>(this) : new kxCvLine(*this);
  (end == kxPrmStart ? line->start_ : line->end_) = p;
  return line;
}

kxCvData* kxCvLine::AdjVec(kxPrmType, const kxVector&) const { kxErrInvCvType().Throw(__FILE__, __LINE__); }

kxCvData* kxCvLine::Divide(double t0, double t1, kxBool* done, kxCvData** before, kxCvData** after) const {
  kxAssert(0 <= t0 && t0 <= t1 && t1 <= 1);
  using Line = std::unique_ptr<kxCvLine>;
  const auto part = [this](double from, double to) {
    return Line(new kxCvLine(PosPnt(from), PosPnt(to), SpType()));
  };
  Line middle = part(t0, t1);
  Line first = before && t0 > 0 ? part(0, t0) : nullptr;
  Line last = after && t1 < 1 ? part(t1, 1) : nullptr;
  if (before) *before = first.release();
  if (after) *after = last.release();
  if (done) *done = kxTrue;
  return middle.release();
}

kxCvData* kxCvLine::Merge(const kxCvData* previous, const kxCvData* next, kxBool* done, double* t0,
                          double* t1) const {
  if (done) *done = kxFalse;
  const double tol = UseTol(0);
  // Whether the lines from p to q and from r to s are one; t is where they meet on it.
  const auto joins = [&](const kxVector& p, const kxVector& q, const kxVector& r, const kxVector& s,
                         double* t) {
    return q.IsSame(r, tol) &&
           kxCvLine(p, s, SpType()).PrmPnt((q + r) * 0.5, nullptr, t, kxTrue) != kxIntNone;
  };
  kxVector from = start_, to = end_;
  double begin = 0, end = 1;
  if (previous) {
    const kxCvLine& line = AsLine(previous, SpType());
    if (!joins(line.start_, line.end_, start_, end_, &begin)) return nullptr;
    from = line.start_;
  }
  if (next) {
    const kxCvLine& line = AsLine(next, SpType());
    if (!joins(from, end_, line.start_, line.end_, &end)) return nullptr;
    begin *= end;
    to = line.end_;
  }
  if (t0) *t0 = begin;
  if (t1) *t1 = end;
  if (done) *done = kxTrue;
  return new kxCvLine(from, to, SpType());
}

kxCvData& kxCvLine::Move(const kxVector& d) {
  start_.Move(d);
  end_.Move(d);
  return *this;
}

kxCvData& kxCvLine::Rotate(const kxVector& p, const kxVector& axis, double angle) {
  kxAssert(kxCurEps().IsSame21(axis.Length2(), 1, -1));
  start_.Rotate(p, axis, angle);
  end_.Rotate(p, axis, angle);
  return *this;
}

kxCvData& kxCvLine::Scale(const kxVector& centre, double factor) {
  start_.Scale(centre, factor);
  end_.Scale(centre, factor);
  return *this;
}

kxCvData& kxCvLine::Mirror(const kxVector& p, const kxVector& normal) {
  start_.Mirror(p, normal);
  end_.Mirror(p, normal);
  return *this;
}

kxCvData& kxCvLine::Trans(const kxMatrix& m) {
  start_ *= m;
  end_ *= m;
  return *this;
}

kxCvData& kxCvLine::Reverse() {
  std::swap(start_, end_);
  return *this;
}
