/*
 * Builds curves from composite and NURBS data, and restores curves of four kinds from records. The
 * Compo forms and Circ all end in a kxCvCompo, whose constructor overloads take the different
 * inputs; Nurbs makes a kxCvNurbs. DecodeData serves both ways back: Decode hands it to
 * kxCurve::FromRecord as a callback, while UncompNurbs calls it directly with a fixed kind.
 */
#include "host/kxCvLib1.h"

#include "curve/kxCurve.h"
#include "curve/kxCvLine.h"
#include "freecurve/kxCvBez3.h"
#include "freecurve/kxCvCompo.h"
#include "freecurve/kxCvNurbs.h"

namespace {

kxPtr<kxCvData> DecodeData(int kind, kxBool asText, const char* buf, int len, int* used) {
  switch (kind) {
    case kxCvIsLine:
      return new kxCvLine(asText, buf, len, used);
    case kxCvIsBezier:
      return new kxCvBez3(asText, buf, len, used);
    case kxCvIsComposite:
      return new kxCvCompo(asText, buf, len, used);
    case kxCvIsNurbs:
      return new kxCvNurbs(asText, buf, len, used);
    default:
      // No return follows, so this call must not come back.
      kxNoModule();
  }
}

}  // namespace

kxCurve kxCvLib1::Decode(kxBool asText, char* buf, int len, int* used) {
  return kxCurve::FromRecord(DecodeData, asText, buf, len, used);
}

kxCurve kxCvLib1::Compo(int n, const double* knots, const kxVector* points, double spanTol, double tol) {
  return kxCurve(new kxCvCompo(n, knots, points, spanTol, kxSpModel), tol);
}

kxCurve kxCvLib1::Compo(int n, const kxArray<kxVector>& points, const kxArray<kxVector>& vectors,
                        const kxArray<kxVector>& middles, double spanTol, double tol) {
  return kxCurve(new kxCvCompo(n, points, vectors, middles, spanTol, kxSpModel), tol);
}

kxCurve kxCvLib1::Compo(const kxDoubleAry& knots, const kxArray<kxVector>& points,
                        const kxArray<kxVector>& tangents, const kxArray<kxVector>& middles, double spanTol,
                        double tol) {
  return kxCurve(new kxCvCompo(knots, points, tangents, middles, spanTol, kxSpModel), tol);
}

kxCurve kxCvLib1::Compo(const kxDoubleAry& knots, const kxArray<kxVector>& points,
                        const kxArray<kxVector>& tangents, double spanTol, double tol) {
  return kxCurve(new kxCvCompo(knots, points, tangents, spanTol, kxSpModel), tol);
}

kxCurve kxCvLib1::Circ(const kxVector& start, const kxVector& axisPoint, const kxVector& axis,
                       const kxDoubleAry& angles, double approxTol, double tol) {
  return kxCurve(new kxCvCompo(start, axisPoint, axis, angles, approxTol, kxSpModel), tol);
}

kxCurve kxCvLib1::Nurbs(int degree, int n, const double* knots, const kxVector* points, double dataTol,
                        double tol) {
  return kxCurve(new kxCvNurbs(degree, n, knots, points, dataTol, kxSpModel), tol);
}

// Encodes with kxFalse, the asText value that UncompNurbs decodes with. For a curve of another
// kind *len keeps its old value, so test the pointer first.
char* kxCvLib1::CompNurbs(const kxCurve& curve, int* len) {
  return curve.CvType() == kxCvIsNurbs ? curve.CvData()->Encode(kxFalse, len) : nullptr;
}

kxCurve kxCvLib1::UncompNurbs(const char* buf, int len) {
  int used = 0;
  const kxPtr<kxCvData> data = DecodeData(kxCvIsNurbs, kxFalse, buf, len, &used);
  // The buffer must hold one record with nothing behind it: 100 used out of 104 fails. An empty
  // record fails too, since used must be above 0.
  kxAssert(used > 0 && used == len);
  return kxCurve(data, 0.0);
}
