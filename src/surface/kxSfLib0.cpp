#include "surface/kxSfLib0.h"

#include "freesurface/kxSfGreg3.h"
#include "surface/kxBound.h"
#include "surface/kxSfPlane.h"
#include "surface/kxSurface.h"

kxSurface kxSfLib0::Decode(kxBool, const char*, int, int*) { kxNoModule(); }

kxSurface kxSfLib0::Plane(double su, double sv, const kxVector& origin, const kxVector& x, const kxVector& y,
                          const kxVector& z, double ua, double va, double ub, double vb) {
  return kxSurface(new kxSfPlane(su, sv, origin, x, y, z, ua, va, ub, vb));
}
kxSurface kxSfLib0::Plane(const kxVector& point, const kxVector& normal) {
  return kxSurface(new kxSfPlane(point, kxVector(normal).Unit(0)));
}
kxSurface kxSfLib0::Greg3(const kxVector* points, kxBool bicubic) {
  kxAssert(points != nullptr);
  return kxSurface(new kxSfGreg3(points, bicubic));
}

const kxBound& kxSfLib0::Only(const kxArray<kxBound>& bounds) {
  if (bounds.Size() != 1) kxErrNoIntpl().Throw(__FILE__, __LINE__);
  return bounds[0];
}

kxArray<kxSurface> kxSfLib0::Filled(const kxSurface& surface) {
  if (!surface.SfData()) kxErrNoIntpl().Throw(__FILE__, __LINE__);
  return kxArray<kxSurface>(&surface, 1, 1);
}
