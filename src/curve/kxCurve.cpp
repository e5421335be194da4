#include "curve/kxCurve.h"

#include "curve/kxCvLib.h"
#include "curve/kxMdlOrder.h"
#include "curve/kxPoint.h"
#include "element/kxAtData.h"
#include "element/kxWorld.h"
#include "foundation/kxStr.h"
#include "surface/kxSfData.h"

// The record, in text with a TAB before it and a newline before each nested one:
//
//   curve = "curve  " isAuto:int isReversed:int tolerance:double kind:int [data [circle]]
//
// Without data the kind is 0; with a circle, an attribute "_!CrcDat", it has the bit kxCvData::crcbit.
static constexpr int headLen = 88;

int kxCurve::MaxLen(kxBool asText) const {
  const kxCvData* const data = CvData();
  if (!data) return headLen;
  const kxPtr<kxAtData> circle = data->GetCrc();
  return headLen + data->MaxLen(asText) + (circle ? circle->MaxLen(asText) : 0);
}

char* kxCurve::Encode(kxBool asText, int* len) const {
  kxStrWriter out(asText);
  out.Sep("\t").Tag("curve  ").Int(TstAuto()).Int(TstDir());
  const kxCvData* const data = CvData();
  if (!data) return out.Double(0).Int(kxCvNone).Release(len);

  const kxPtr<kxAtData> circle = data->GetCrc();
  out.Double(CvTol()).Int(data->CvType() | (circle ? kxCvData::crcbit : 0)).Sep("\n").Record(*data);
  if (circle) out.Sep("\n").Record(*circle);
  return out.Release(len);
}

kxCurve kxCurve::FromRecord(DataMaker* makeData, kxBool asText, const char* buf, int len, int* used) {
  *used = 0;
  kxStrReader in(asText, buf, len);
  int isAuto = 0, isReversed = 0, kind = 0;
  double tol = 0;
  in.Tag("curve  ");
  in.Int(isAuto);
  in.Int(isReversed);
  in.Double(tol);
  in.Int(kind);
  if (!in) return kxCurve();

  kxCurve curve(nullptr, tol);
  if (kind == kxCvNone) {
    if (isAuto) curve.SetAuto();
  } else {
    kxAssert(!isAuto);
    int dataLen = 0;
    const kxPtr<kxCvData> data = makeData(kind & ~kxCvData::crcbit, asText, in.Rest(), in.Left(), &dataLen);
    if (!in.Skip(dataLen)) return kxCurve();
    if (kind & kxCvData::crcbit) {
      int circleLen = 0;
      const kxPtr<kxAtData> circle(
          kxAtVector(kxCvData::crcdat).Decode(asText, in.Rest(), in.Left(), &circleLen));
      if (!in.Skip(circleLen)) return kxCurve();
      data->SetCrc(circle);  // the curve does without a damaged one
    }
    curve = data->SpType() == kxSpModel ? kxCurve(data, tol) : kxCurve(data, nullptr);
  }
  if (isReversed) curve.SetDir();
  *used = in.Used();
  return curve;
}

kxCurve::kxCurve(kxCvData* data, kxSfData* surface, double tol)
    : kxPrmHandle(kxElCurve, data, surface, tol) {}

kxCurve::kxCurve(const kxCurve& source) : kxPrmHandle(kxElCurve) {
  copyMember(source, kxFalse);
  CpyAttr(&source, kxAtPlain, 0);
}

void kxCurve::copyMember(const kxCurve& source, kxBool noList) {
  if (source.TstDir()) SetDir();
  if (source.TstAuto() && source.IsFree()) {  // from a record: without an edge there is no line to copy
    SetAuto();
    return;
  }
  const kxCvIntpl line(&source);
  kxPrmHandle::copyMember(source, noList);
  if (source.TstAuto()) tol_ = source.CvTol();
}

kxCurve& kxCurve::Decode(kxBool asText, char* buf, int len, int* used) {
  ChkFree();
  return *this = kxReqWorld()->CvLib()->Decode(asText, buf, len, used);
}

kxCurve& kxCurve::Line(const kxVector& p, const kxVector& q, kxSfData* surface) {
  ChkFree();
  return *this = kxReqWorld()->CvLib()->Line(p, q, surface);
}

kxCurve& kxCurve::Line(const kxVector& p, const kxVector& q, double tol) {
  ChkFree();
  return *this = kxReqWorld()->CvLib()->Line(p, q, tol);
}

kxCurve& kxCurve::Bez3(const kxVector* points, double tol) {
  ChkFree();
  return *this = kxReqWorld()->CvLib()->Bez3(points, tol);
}

kxCurve& kxCurve::Compo(int n, const double* knots, const kxVector* points, double spanTol, double tol) {
  ChkFree();
  return *this = kxReqWorld()->CvLib()->Compo(n, knots, points, spanTol, tol);
}

kxCurve& kxCurve::Compo(int n, const kxArray<kxVector>& points, const kxArray<kxVector>& vectors,
                        const kxArray<kxVector>& middles, double spanTol, double tol) {
  ChkFree();
  return *this = kxReqWorld()->CvLib()->Compo(n, points, vectors, middles, spanTol, tol);
}

kxCurve& kxCurve::Compo(const kxDoubleAry& knots, const kxArray<kxVector>& points,
                        const kxArray<kxVector>& tangents, const kxArray<kxVector>& middles, double spanTol,
                        double tol) {
  ChkFree();
  return *this = kxReqWorld()->CvLib()->Compo(knots, points, tangents, middles, spanTol, tol);
}

kxCurve& kxCurve::Compo(const kxDoubleAry& knots, const kxArray<kxVector>& points,
                        const kxArray<kxVector>& tangents, double spanTol, double tol) {
  ChkFree();
  return *this = kxReqWorld()->CvLib()->Compo(knots, points, tangents, spanTol, tol);
}

kxCurve& kxCurve::Circ(const kxVector& start, const kxVector& axisPoint, const kxVector& axis,
                       const kxDoubleAry& angles, double approxTol, double tol) {
  ChkFree();
  return *this = kxReqWorld()->CvLib()->Circ(start, axisPoint, axis, angles, approxTol, tol);
}

kxCurve& kxCurve::Nurbs(int degree, int n, const double* knots, const kxVector* points, double dataTol,
                        double tol) {
  ChkFree();
  return *this = kxReqWorld()->CvLib()->Nurbs(degree, n, knots, points, dataTol, tol);
}

kxSfData* kxCurve::SfData() const {
  return SpType() == kxSpSurface ? static_cast<kxSfData*>(static_cast<kxGmData*>(space_)) : nullptr;
}

kxEdge* kxCurve::CvEd() const { return static_cast<kxEdge*>(TpElem()); }

double kxCurve::CvTol() const {
  if (!TstAuto()) return Tol();
  kxAssert(CvEd() && tol_ == 0);
  return CvMdl()->MdlTol();
}

kxCurve kxCurve::Copy() const {
  kxCurve copy(*this);
  if (copy.data_) copy.data_ = copy.Clone();
  return copy;
}

kxCurve kxCurve::NoList(double tol) const {
  kxAssert(SpType() == kxSpModel);
  kxCurve copy;
  copy.copyMember(*this, kxTrue);
  copy.SetTol(tol);
  return copy;
}

kxCurve kxCurve::Geom(kxGmData* surface) const {
  kxAssert(SpType() == kxSpSurface && (!surface || surface->ElType() == kxElSfData));
  kxCurve copy(*this);
  copy.space_ = surface;
  return copy;
}

kxCurve kxCurve::RevDir() const {
  kxAssert(SpType() == kxSpModel || !list_);
  kxCurve copy(*this);
  if (copy.data_) copy.TglDir();
  for (kxCurve* member = copy.list_; member; member = member->list_) {
    member->NeedData();
    member->TglDir();
  }
  return copy;
}

kxCurve& kxCurve::Reverse() {
  return Edit([](kxCvData& data) { data.Reverse(); });
}

kxCurve* kxCurve::MdlNext() const { return CvEd() ? kxCurveOrder.Next(CvEd()) : nullptr; }
kxCurve* kxCurve::MdlPrev() const { return CvEd() ? kxCurveOrder.Prev(CvEd()) : nullptr; }

kxStat kxCurve::IsValid() const {
  const kxStat stat = ChkHandle(kxElEdge, [](const kxElem* edge) -> const kxGmElem* {
    return static_cast<const kxEdge*>(edge)->EdCv();
  });
  if (!data_ || TstAuto()) {
    kxCheck(tol_ == 0);
    return stat;
  }
  const double eps = kxCurEps().Eps1();
  if (SpType() == kxSpModel) kxCheck(tol_ >= eps && (!owner_ || tol_ == CvMdl()->MdlTol()));
  const kxEdge* const edge = CvEd();
  if (stat != kxStatOk || !edge) return stat;

  const auto meets = [eps](const kxVector& end, const kxHalf* half) {
    const kxPoint* const point = half && half->HfVx() ? half->HfVx()->VxPt() : nullptr;
    return point && end.IsSame(point->PosPrm(), eps);
  };
  return meets(StrPnt(), edge->LfHf()) && meets(EndPnt(), edge->RtHf()) ? kxStatOk : kxStatIncomplete;
}

const kxVector& kxCurve::AutoEnd(kxPrmType end) const {
  const kxEdge* const edge = CvEd();
  kxAssert(edge != nullptr);
  const kxHalf* const half = end == kxPrmStart ? edge->LfHf() : edge->RtHf();
  kxAssert(half && half->HfVx() && half->HfVx()->VxPt());
  return half->HfVx()->VxPt()->PosPrm();
}

kxBool kxCurve::intplCurve() const {
  if (!TstAuto() || data_) return kxFalse;
  const_cast<kxCurve*>(this)->data_ =
      kxReqWorld()->CvLib()->Line(AutoEnd(kxPrmStart), AutoEnd(kxPrmEnd), 0.0).data_;
  return kxTrue;
}

void kxCurve::ifreeCurve() const {
  kxAssert(CvEd() && SpType() == kxSpModel);
  const_cast<kxCurve*>(this)->data_ = nullptr;
}

void kxCvIntpl::Hold(const kxCurve* curve) {
  curve->intplCurve();
  if (curve->CvMdl()->GetMode(kxWldKeepLines)) return;
  kxAssert(!curve->TstCrc());
  curve->CountGuard(1);
  curve_ = curve;
}

// The edge may have changed meanwhile: then the line is gone, has been built anew, or the curve has data of
// its own.
void kxCvIntpl::Release() {
  kxInDestructor([this] {
    if (curve_->CountGuard(-1) == 0 && curve_->TstAuto()) curve_->ifreeCurve();
  });
}
