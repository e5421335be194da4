#include "curve/kxCvData.h"

#include <algorithm>

#include "curve/kxCurve.h"
#include "curve/kxCvCircle.h"
#include "curve/kxKeptSamples.h"
#include "element/kxAtData.h"
#include "foundation/kxKnot.h"
#include "mesh/kxPolyln.h"

kxCvData::kxCvData(kxCvType kind, kxSpType space) : kxGmData(kxElCvData, space) {
  kxAssert(kind > kxCvNone && kind <= kindBits);
  kxAssert(space <= kxSpSurface);
  SetFlag(kind);
}

kxCvData::~kxCvData() {
  kxInDestructor([this] { kxAssert(CvType() != kxCvNone && SpType() <= kxSpSurface); });
}

kxCurve* kxCvData::CvElem() const {
  kxGmElem* const first = GmElem();
  kxAssert(!first || first->ElType() == kxElCurve);
  return static_cast<kxCurve*>(first);
}

kxStat kxCvData::IsValid() const {
  ChkData(kxElCurve, crcdat);
  return kxStatOk;
}

kxVector kxCvData::StrPnt() const {
  kxVector p;
  PosDrv(0, &p, nullptr, nullptr);
  return p;
}
kxVector kxCvData::EndPnt() const {
  kxVector p;
  PosDrv(1, &p, nullptr, nullptr);
  return p;
}
kxVector kxCvData::StrVec() const {
  kxVector v;
  PosDrv(0, nullptr, &v, nullptr);
  return v;
}
kxVector kxCvData::EndVec() const {
  kxVector v;
  PosDrv(1, nullptr, &v, nullptr);
  return v;
}

void kxCvData::CrvVec(double t, kxVector* curvature) const {
  kxVector d1, d2;
  PosDrv(t, nullptr, &d1, &d2);
  const double speed2 = d1.Length2();
  *curvature = speed2 > kxCurEps().Eps1Sq() ? (d2 - d2 * d1 / speed2 * d1) / speed2 : kxVector();
}

kxPolyln kxCvData::Polyline(kxTsType type, int count, double tol) const {
  kxAssert(count >= 1);
  kxPolyln line;
  line.GetPnt_() = kxKeptSamples::Of(*this, type, count, tol).points.Copy();
  const int size = line.PntSize();
  if (type != kxTsTwo && type != kxTsTwoGrid && !(tol > 0)) kxAssert((size - 1) % count == 0);
  line.IdxResize(size + 1);
  for (int i = 0; i < size; ++i) line.GetIdx(i) = i;
  line.GetIdx(size) = -1;
  return line;
}

kxBool kxCvData::IsCirc(kxVector*, kxVector*, kxVector*, kxVector*, double*, double*, double) const {
  return kxFalse;
}
kxCvData* kxCvData::Extend(double, double, kxBool*, double*, double*) const {
  kxErrNoSupport().Throw(__FILE__, __LINE__);
}
void kxCvData::PiecePnts(int, kxVector*) const { kxNoModule(); }
int kxCvData::CtlNum() const { kxNoModule(); }
kxVector kxCvData::CtlPnt(int) const { kxNoModule(); }
kxArray<kxVector> kxCvData::CtlPnt() const { kxNoModule(); }
kxKnot kxCvData::Knot(int) const { return kxKnot(); }
kxArray<kxKnot> kxCvData::Knot() const { return kxArray<kxKnot>(); }
kxCvData* kxCvData::Segment(int) const { return nullptr; }
int kxCvData::Segment(kxDoubleAry*, kxArray<kxVector>*, kxArray<kxVector>*) const { return 0; }

// No kind looks for intersections in this way.
kxIntStat kxCvData::IntLineNoSegment(const kxCvData*, kxArray<kxVector>*, kxArray<kxVector>*, kxDoubleAry*,
                                     kxDoubleAry*, double) const {
  return kxIntNone;
}
kxIntStat kxCvData::IntLineSegment(const kxDoubleAry&, const kxCvData*, kxArray<kxVector>*,
                                   kxArray<kxVector>*, kxDoubleAry*, kxDoubleAry*, double) const {
  return kxIntNone;
}

int kxCvData::GetTPrmIndex(double t, std::span<const double> knots) {
  const int count = static_cast<int>(knots.size()) - 1;
  kxAssert(count >= 1);
  if (t <= 0) return 0;
  if (t >= 1) return count - 1;
  const int i = static_cast<int>(std::upper_bound(knots.begin(), knots.end(), t) - knots.begin()) - 1;
  kxAssert(i >= 0 && i < count && knots[i] <= t && t < knots[i + 1]);
  return i;
}

kxBool kxCvData::SetCrc(const kxPtr<kxAtData>& circle) {
  return SetExact(crcdat, circle, kxCvCircle::IsCircle);
}

kxPtr<kxAtData> kxCvData::GetCrc() const { return Exact(crcdat); }

void kxCvData::DropExact() { circle_ = nullptr; }

const kxCvCircle& kxCvData::Circle() const {
  if (!circle_) [[unlikely]] {
    const kxPtr<kxAtData> circle = GetCrc();
    kxAssert(circle != nullptr);
    circle_ = kxCvCircle::GenCircle(static_cast<const kxVector*>(circle->AtData()), circle->AtSize());
  }
  return *circle_;
}

// A change that leaves no circle raises before the attribute is written.
template <class Change>
void kxCvData::EditCircle(Change change) {
  kxCvCircle circle = Circle();
  change(circle);
  kxVector canonical[kxCvCircle::size];
  int n;
  circle.GetCircle(canonical, &n);
  std::copy_n(canonical, n, static_cast<kxAtVector&>(*GetCrc()).AtData_().Data());
  DropExact();
}

void kxCvData::CirclePosDrv(double t, kxVector* pos, kxVector* d1, kxVector* d2) const {
  Circle().PosDrv(t, pos, d1, d2);
}
kxBool kxCvData::CircleProjPnt(const kxVector& p, kxVector* foot, double* t, double* dist, kxBool bounded,
                               double maxDist, kxBool, double) const {
  return Circle().ProjPnt(p, foot, t, dist, bounded, maxDist);
}
kxBool kxCvData::CircleIsCirc(kxVector* centre, kxVector* x, kxVector* y, kxVector* normal, double* radius,
                              double* angle, double) const {
  return Circle().IsCirc(centre, x, y, normal, radius, angle);
}

double kxCvData::CircleLength(double t0, double t1) const { return Circle().Length(t0, t1); }
kxVector kxCvData::CircleMeanVec(double t0, double t1) const { return Circle().MeanVec(t0, t1); }
kxVector kxCvData::CircleAreaVec() const { return Circle().AreaVec(0, 1); }

void kxCvData::CircleCopy(kxCvData* result) const { kxAssert(result && result->SetCrc(Circle().Attr())); }
void kxCvData::CircleAdjPnt(kxPrmType end, const kxVector& p, kxCntStat keep, std::span<kxVector> followers,
                            kxCvData* result) const {
  kxAssert(result != nullptr);
  if (const kxPtr<kxAtData> moved = Circle().AdjPnt(end, p, keep, followers)) kxAssert(result->SetCrc(moved));
}

void kxCvData::CircleMove(const kxVector& d) {
  EditCircle([&](kxCvCircle& c) { c.Move(d); });
}
void kxCvData::CircleRotate(const kxVector& p, const kxVector& axis, double angle) {
  EditCircle([&](kxCvCircle& c) { c.Rotate(p, axis, angle); });
}
void kxCvData::CircleScale(const kxVector& centre, double factor) {
  EditCircle([&](kxCvCircle& c) { c.Scale(centre, factor); });
}
void kxCvData::CircleMirror(const kxVector& p, const kxVector& normal) {
  EditCircle([&](kxCvCircle& c) { c.Mirror(p, normal); });
}
void kxCvData::CircleReverse() {
  EditCircle([](kxCvCircle& c) { c.Reverse(); });
}

void kxCvData::CircleTrans(const kxMatrix& m) {
  if (IsRigid(m)) {
    EditCircle([&m](kxCvCircle& c) { c.Trans(m); });
  } else {
    SetCrc(nullptr);  // the image need not be a circle
  }
}
