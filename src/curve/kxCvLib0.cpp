#include "curve/kxCvLib0.h"

#include "curve/kxCurve.h"
#include "curve/kxCvLine.h"
#include "curve/kxPoint.h"
#include "foundation/kxEps.h"
#include "foundation/kxStr.h"
#include "surface/kxSurface.h"

kxPoint kxPtLib0::Decode(kxBool asText, char* buf, int len, int* used) {
  *used = 0;
  kxStrReader in(asText, buf, len);
  double tol = 0;
  int hasData = 0;
  in.Tag("point  ");
  in.Double(tol);
  in.Int(hasData);
  if (!in) return kxPoint();

  kxPtr<kxPtData> data;
  if (hasData) {
    int dataLen = 0;
    data = new kxPtData(asText, in.Rest(), in.Left(), &dataLen);
    if (!in.Skip(dataLen)) return kxPoint();
  }
  *used = in.Used();
  return kxPoint(data, tol);
}

kxPoint kxPtLib0::Point(double t, kxCvData* curve) { return kxPoint(new kxPtData(t), curve); }
kxPoint kxPtLib0::Point(const kxVector& prm, kxCvData* curve) {
  return kxPoint(new kxPtData(prm, kxSpCurve), curve);
}
kxPoint kxPtLib0::Point(const kxVector& uv, kxSfData* surface) {
  return kxPoint(new kxPtData(uv, kxSpSurface), surface);
}
kxPoint kxPtLib0::Point(const kxVector& xyz, double tol) {
  return kxPoint(new kxPtData(xyz, kxSpModel), tol);
}

// A copy of an Auto handle has its geometry as data of its own.
kxPoint kxPtLib0::SfPos(const kxSurface& surface, double u, double v) {
  kxVector position;
  surface.PosDrv(u, v, &position);
  const kxSurface copy(surface);
  kxAssert(copy.SfData() != nullptr);
  return Point(position, kxCurEps().Eps1()).List(Point(kxVector(u, v, 0), copy.SfData()), -1, 0);
}

kxPoint kxPtLib0::CvPos(const kxCurve& curve, double t) {
  kxVector position;
  curve.PosDrv(t, &position, nullptr, nullptr);
  const kxCurve copy(curve);
  kxAssert(copy.CvData() != nullptr);
  return Point(position, curve.CvTol()).List(Point(curve.PrmGL(t), copy.CvData()), -1, 0);
}

kxCurve kxCvLib0::Decode(kxBool, char*, int, int*) { kxErrAssert().Throw(__FILE__, __LINE__); }

kxCurve kxCvLib0::Line(const kxVector& p, const kxVector& q, kxSfData* surface) {
  return kxCurve(new kxCvLine(p, q, kxSpSurface), surface);
}
kxCurve kxCvLib0::Line(const kxVector& p, const kxVector& q, double tol) {
  return kxCurve(new kxCvLine(p, q, kxSpModel), tol);
}
