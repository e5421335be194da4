// The surface library of level 0.
#pragma once

#include "surface/kxSfLib.h"

// Planes and single patches, also within boundaries (construct/); it can't read records.
class kxSfLib0 : public kxSfLib {
 public:
  kxSurface Decode(kxBool asText, const char* buf, int len, int* used) override;
  kxSurface Plane(double su, double sv, const kxVector& origin, const kxVector& x, const kxVector& y,
                  const kxVector& z, double ua, double va, double ub, double vb) override;
  kxSurface Plane(const kxVector& point, const kxVector& normal) override;
  kxSurface Greg3(const kxVector* points, kxBool bicubic) override;
  kxArray<kxSurface> NGreg3(const kxArray<kxBound>& bounds, kxIpType type) override;
  kxArray<kxSurface> NGreg3(const kxBound& bound, kxIpType type, kxBool force) override;
  kxSurface IntplSf(const kxArray<kxBound>& bounds, kxIpType type, kxBool interpolate,
                    kxBool forcePlane) override;

 protected:
  // One surface fills one bound; anything else raises kxErrNoIntpl.
  static const kxBound& Only(const kxArray<kxBound>& bounds);
  static kxArray<kxSurface> Filled(const kxSurface& surface);
};
