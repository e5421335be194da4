#include "curve/kxPoint.h"

#include <memory>

#include "curve/kxCross.h"
#include "curve/kxCvData.h"
#include "curve/kxMdlOrder.h"
#include "curve/kxPtLib.h"
#include "element/kxWorld.h"
#include "foundation/kxMatrix.h"
#include "foundation/kxNear.h"
#include "foundation/kxStr.h"
#include "surface/kxSfData.h"

// The records, in text with a TAB before each and a newline before each nested record or vector:
//
//   point = "point  " tolerance:double hasData:int [data]
//   data  = "data   " space:int position:vector

kxPtData::kxPtData(kxBool asText, const char* buf, int len, int* used) : kxPtData() {
  kxStrReader in(asText, buf, len);
  kxSpType space = kxSpModel;
  kxVector position;
  in.Tag("data   ");
  in.Int(space);
  in.Vector(position);
  *used = in.Used();
  if (!in) return;
  if (space < kxSpModel || space > kxSpCurve) kxErrInvFormat().Throw(__FILE__, __LINE__);
  SetSpType(space);
  position_ = position;
}

char* kxPtData::Encode(kxBool asText, int* len) const {
  kxStrWriter out(asText);
  return out.Sep("\t").Tag("data   ").Int(SpType()).Sep("\n").Vector(position_).Release(len);
}

kxPoint* kxPtData::PtElem() const {
  kxAssert(!GmElem() || GmElem()->ElType() == kxElPoint);
  return static_cast<kxPoint*>(GmElem());
}

kxPtData& kxPtData::Move(const kxVector& d) {
  position_.Move(d);
  return *this;
}

kxPtData& kxPtData::Rotate(const kxVector& p, const kxVector& axis, double angle) {
  position_.Rotate(p, axis, angle);
  return *this;
}

kxPtData& kxPtData::Scale(const kxVector& centre, double factor) {
  position_ = (position_ - centre) * factor + centre;
  return *this;
}

kxPtData& kxPtData::Mirror(const kxVector& p, const kxVector& normal) {
  position_.Mirror(p, normal);
  return *this;
}

kxPtData& kxPtData::Trans(const kxMatrix& m) {
  position_ *= m;
  return *this;
}

kxBox kxPtData::BndBox(double tol) const { return kxBox(position_, position_, SpType(), tol); }

kxBool kxPtData::IsSame(const kxPtData* other, double tol) const {
  kxAssert(other != nullptr);
  return SpType() == other->SpType() && position_.IsSame(other->position_, UseTol(tol));
}

kxBool kxPtData::OnPlane(const kxVector& p, const kxVector& normal, double tol) const {
  return position_.OnPlane(p, normal, UseTol(tol));
}

kxStat kxPtData::IsValid() const {
  ChkData(kxElPoint);
  return kxStatOk;
}

kxPoint::kxPoint(const kxPoint& source) : kxPrmHandle(kxElPoint) {
  copyMember(source, kxFalse);
  CpyAttr(&source, kxAtPlain, 0);
}

kxPoint& kxPoint::Point(const kxVector& xyz, double tol) {
  ChkFree();
  return *this = kxReqWorld()->PtLib()->Point(xyz, tol);
}

kxPoint& kxPoint::Point(double t, kxCvData* curve) {
  ChkFree();
  return *this = kxReqWorld()->PtLib()->Point(t, curve);
}

kxPoint& kxPoint::Point(const kxVector& prm, kxCvData* curve) {
  ChkFree();
  return *this = kxReqWorld()->PtLib()->Point(prm, curve);
}

kxPoint& kxPoint::Point(const kxVector& uv, kxSfData* surface) {
  ChkFree();
  return *this = kxReqWorld()->PtLib()->Point(uv, surface);
}

kxPoint& kxPoint::SfPos(const kxSurface& surface, double u, double v) {
  ChkFree();
  return *this = kxReqWorld()->PtLib()->SfPos(surface, u, v);
}

kxPoint& kxPoint::CvPos(const kxCurve& curve, double t) {
  ChkFree();
  return *this = kxReqWorld()->PtLib()->CvPos(curve, t);
}

kxPoint& kxPoint::Decode(kxBool asText, char* buf, int len, int* used) {
  ChkFree();
  return *this = kxReqWorld()->PtLib()->Decode(asText, buf, len, used);
}

char* kxPoint::Encode(kxBool asText, int* len) const {
  kxStrWriter out(asText);
  out.Sep("\t").Tag("point  ").Double(data_ ? PtTol() : 0).Int(data_ != nullptr);
  if (data_) out.Sep("\n").Record(*data_);
  return out.Release(len);
}

kxPoint kxPoint::Copy() const {
  kxPoint copy(*this);
  if (data_) copy.data_ = Clone();
  return copy;
}

kxPoint kxPoint::NoList(double tol) const {
  kxAssert(SpType() == kxSpModel);
  kxPoint copy;
  copy.copyMember(*this, kxTrue);
  copy.SetTol(tol);
  return copy;
}

kxPoint kxPoint::List(const kxPoint& p, double tol, int n) const {
  kxAssert(data_ && SpType() == kxSpModel);
  kxAssert(!p.data_ || p.SpType() != kxSpModel);
  kxPoint copy(*this);
  copy.SetTol(tol);
  kxPoint* before = &copy;
  for (int i = 0; i < n; ++i) {
    before = before->list_;
    if (!before) kxErrInvNumber().Throw(__FILE__, __LINE__);
  }
  if (p.data_) {
    auto member = std::make_unique<kxPoint>(p);
    member->AddTo(before);
    member.release();  // the list owns it now
  }
  return copy;
}

kxBox kxPoint::BndBox(int mode) const {
  const kxVertex* vertex = mode > -2 ? PtVx() : nullptr;
  kxAssert(mode <= 0 || (vertex && vertex->VxShl()->IsNoTopo()));
  kxAssert(!vertex || !PtMdl()->GetMode(kxWldNoPointBoxes));
  kxAssert(SpType() != kxSpCurve);
  return Data().BndBox(PtTol());
}

kxBool kxPoint::IsSame(const kxPoint& other) const {
  if (SpType() != other.SpType()) return kxFalse;
  if (data_ == other.data_) return kxTrue;
  return Data().IsSame(other.data_, std::max(PtTol(), other.PtTol()));
}

kxBool kxPoint::OnPlane(const kxVector& p, const kxVector& normal) const {
  kxAssert(SpType() == kxSpModel);
  const auto box = [&] { return Data().BndBox(0).Resize(p); };
  return kxAskRounded(PtTol(), box, [&](double tol) { return Data().OnPlane(p, normal, tol); });
}

kxIntStat kxPoint::IntPtPt(const kxPoint& other, kxPoint* result) const {
  return kxReqWorld()->Cross()->IntPtPt(*this, other, result);
}

kxStat kxPoint::IsValid() const {
  const kxStat stat = ChkHandle(kxElVertex, [](const kxElem* vertex) -> const kxGmElem* {
    return static_cast<const kxVertex*>(vertex)->VxPt();
  });
  if (!data_) {
    kxCheck(tol_ == 0);
  } else if (SpType() == kxSpModel) {
    kxCheck(tol_ >= kxCurEps().Eps1() && (!owner_ || tol_ == PtMdl()->MdlTol()));
  }
  return stat;
}

kxPoint* kxPoint::MdlNext() const { return PtVx() ? kxPointOrder.Next(PtVx()) : nullptr; }
kxPoint* kxPoint::MdlPrev() const { return PtVx() ? kxPointOrder.Prev(PtVx()) : nullptr; }

kxVertex* kxPoint::PtVx() const { return static_cast<kxVertex*>(TpElem()); }

kxSfData* kxPoint::SfData() const {
  return SpType() == kxSpSurface ? static_cast<kxSfData*>(static_cast<kxGmData*>(space_)) : nullptr;
}

kxCvData* kxPoint::CvData() const {
  return SpType() == kxSpCurve ? static_cast<kxCvData*>(static_cast<kxGmData*>(space_)) : nullptr;
}
