#include "host/kxSfLib1.h"

#include "element/kxAtData.h"
#include "surface/kxSfPlane.h"
#include "surface/kxSurface.h"
#include "tess/kxTrim.h"

// Records and free-form surfaces.

// "surface", Auto, normal reversed, kind; then the data record of that kind and, when the kind has the
// revolution bit, the attribute of the exact surface of revolution.
kxSurface kxSfLib1::Decode(kxBool asText, const char* buf, int len, int* used) {
  *used = 0;
  kxStrReader in(asText, buf, len);
  int isAuto = 0, isReversed = 0, kind = 0;
  in.Tag("surface");
  in.Int(isAuto);
  in.Int(isReversed);
  in.Int(kind);
  if (!in) return kxSurface();

  kxAssert(!isAuto);  // only the surface of a face can be
  kxSurface surface;
  if (kind != kxSfNone) {
    if ((kind & ~kxSfData::rvlbit) != kxSfIsPlane) kxNoModule();
    int dataLen = 0;
    kxPtr<kxSfData> data(new kxSfPlane(asText, in.Rest(), in.Left(), &dataLen));
    if (!in.Skip(dataLen)) return kxSurface();
    if (kind & kxSfData::rvlbit) {
      int recordLen = 0;
      const kxPtr<kxAtData> record(
          kxAtVector(kxSfData::rvldat).Decode(asText, in.Rest(), in.Left(), &recordLen));
      if (!in.Skip(recordLen)) return kxSurface();
      data->SetRvl(record);  // the surface does without a damaged one
    }
    surface = kxSurface(data);
  }
  if (isReversed) surface.SetNorm();
  *used = in.Used();
  return surface;
}

// Surfaces within boundaries.

// Trimmed tessellation.

kxPolygon kxSfLib1::Polygon(const kxArray<kxBound>& bounds, const kxSurface& surface, kxTriType triType,
                            kxTsType type, kxBool withNormals, int n, double tol) {
  return kxTrim::Polygon(bounds, surface, triType, withNormals, {type, n, tol});
}

kxPolygon kxSfLib1::Polygon(const kxBound& bound, const kxSurface& surface, kxTriType triType, kxTsType type,
                            kxBool withNormals, int n, double tol) {
  return Polygon(kxArray<kxBound>(&bound, 1, 0), surface, triType, type, withNormals, n, tol);
}

kxArray<kxBound> kxSfLib1::ProjBnd(const kxArray<kxBound>& bounds, const kxSurface& surface, kxTsType type,
                                   int n, double tol) {
  return kxTrim::ProjBnd(bounds, surface, {type, n, tol});
}

kxBound kxSfLib1::ProjBnd(const kxBound& bound, const kxSurface& surface, kxTsType type, int n, double tol) {
  const kxArray<kxBound> projected = ProjBnd(kxArray<kxBound>(&bound, 1, 0), surface, type, n, tol);
  return projected.Size() ? projected[0] : kxBound();
}
