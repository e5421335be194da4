// Curve handles: what display and exchange ask for.
#include <algorithm>

#include "curve/kxCurve.h"
#include "curve/kxCvCircle.h"
#include "element/kxAtData.h"
#include "element/kxWorld.h"
#include "euler/kxEuler.h"
#include "mesh/kxPolyln.h"

kxPolyln kxCurve::Polyline(kxTsType type, int count, double tol, int mode) const {
  try {
    return Drawn(type, count, tol, mode);
  } catch (const NIMError&) {
    return kxPolyln();
  }
}

kxPolyln kxCurve::Drawn(kxTsType type, int count, double tol, int mode) const {
  return kxOrEmpty([&] {
    kxAssert(type != kxTsNone && count >= 1 && tol >= 0 && mode >= -2);
    if (count < 2) tol = 0;
    const kxModel* const model = CvMdl();
    if (!model) return subPolyline(type, count, tol, mode);
    const kxEpsGuard eps(kxEpsKind::EpsMdl, model->MdlTol());
    return subPolyline(type, count, tol, mode);
  });
}

kxPolyln kxCurve::subPolyline(kxTsType type, int count, double tol, int) const {
  kxAssert(type >= kxTsTwo && type <= kxTsCounted);
  const kxEdge* const edge = CvEd();
  kxAssert(edge && edge->EdShl() && edge->EdShl()->ShlType() != kxShlNoSet);
  if (count > 1) count += count % 2;  // so that the samples can be halved

  const Held data(this);
  kxPolyln line = data->Polyline(kxTsFull, count, std::max(tol, kxCurEps().Tol1()));
  if (TstDir()) {
    kxIntAry& indices = line.GetIdx_();
    kxAssert(indices.Size() >= 3 && indices[indices.Size() - 1] == -1);
    std::reverse(indices.begin(), indices.end() - 1);
  }
  return line;
}

kxBox kxCurve::BndBox(kxBoxType type, int mode) const {
  const kxModel* const model = CvMdl();
  if (!model || model->MdlTol() == kxCurEps().EpsMdl()) return subBndBox(type, mode);
  const kxEpsGuard eps(kxEpsKind::EpsMdl, model->MdlTol());
  return subBndBox(type, mode);
}

kxBox kxCurve::subBndBox(kxBoxType type, int) const {
  const kxEdge* const edge = CvEd();
  const double tol = edge ? edge->EdShl()->ShlMdl()->MdlTol() : CvTol();
  const Held data(this);
  return type == kxBoxPoints ? kxBox(data->StrPnt(), data->EndPnt(), SpType(), tol) : data->BndBox(tol);
}

kxBool kxCurve::IsCano(kxVector* vectors, int* count, int circleOnly) const {
  kxVector found[kxCvCircle::size];
  int n = 0;
  if (!circleOnly && CvType() == kxCvIsLine) {
    const kxCvIntpl line(this);  // one for both ends
    found[1] = StrPnt();
    found[2] = EndPnt();
    n = 3;
  } else {
    const kxCvData* const data = CvData();
    if (!data || !data->TstCrc()) return kxFalse;
    if (!vectors && !count) return kxTrue;
    const kxPtr<kxAtData> circle = data->GetCrc();
    kxAssert(circle && circle->AtSize() == kxCvCircle::size);
    std::copy_n(static_cast<const kxVector*>(circle->AtData()), kxCvCircle::size, found);
    if (TstDir()) kxCvCircle::RevCircle(found, kxCvCircle::size);
    n = kxCvCircle::size;
  }
  if (vectors) std::copy_n(found, n, vectors);
  if (count) *count = n;
  return kxTrue;
}

kxBool kxCurve::SetCano(double tol) {
  kxAssert(!TstAuto());
  NeedData();
  if (data_->TstCrc()) return kxTrue;
  const auto circle = kxCvCircle::Form::Of(*data_, kxExactTol(data_->BndBox(0), tol));
  return circle && circle->Joins(data_->StrPnt(), data_->EndPnt(), kxCurEps().Eps1()) &&
         SetCano(circle->Vectors().data(), kxCvCircle::size);
}

kxBool kxCurve::SetCano(const kxVector* vectors, int count) {
  kxAssert(!TstAuto());
  const kxPtr<kxAtData> circle = vectors && count >= 1 ? kxCvCircle(vectors, count).Attr() : nullptr;
  return Attach([&](kxCvData& data) { kxAssert(data.SetCrc(circle)); },
                [](kxTpElem* carrier, const kxPtr<kxCvData>& data) {
                  kxEdge* const edge = static_cast<kxEdge*>(carrier);
                  const kxCurve curve(data, edge->EdCv()->CvTol());
                  kx_World->Euler()->Xcv(edge, edge->EdCv()->TstDir() ? curve.RevDir() : curve);
                });
}

void kxCurve::ClrCano() {
  kxAssert(!TstAuto());
  if (!data_) return;
  kxAssert((data_->GetAttr(kxCvData::crcdat) != nullptr) == (data_->TstCrc() != 0));
  if (data_->TstCrc()) SetCano(nullptr, 0);
}
