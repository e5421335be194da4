#include "host/kxCvLib1.h"

#include "curve/kxCurve.h"
#include "curve/kxCvLine.h"
#include "element/kxAtData.h"

// "curve  ", Auto, reversed, tolerance, kind; then the data record of that kind and, when the kind has the
// circle bit, the attribute of an exact circle.
kxCurve kxCvLib1::Decode(kxBool asText, char* buf, int len, int* used) {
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
    if ((kind & ~kxCvData::crcbit) != kxCvIsLine) kxNoModule();
    int dataLen = 0;
    kxPtr<kxCvData> data(new kxCvLine(asText, in.Rest(), in.Left(), &dataLen));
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
