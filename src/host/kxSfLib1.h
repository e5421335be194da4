// The surface library of level 1: the door to the free-form surfaces, their construction from boundaries and
// the trimmed tessellation, and the reader of surface records.
#pragma once

#include "surface/kxSfLib0.h"

class kxSfLib1 : public kxSfLib0 {
 public:
  // Records and free-form surfaces.
  kxSurface Decode(kxBool asText, const char* buf, int len, int* used) override;

  // Surfaces within boundaries.

  // Trimmed tessellation (tess/kxTrim.h). The forms for one bound call those for several.
  kxPolygon Polygon(const kxArray<kxBound>& bounds, const kxSurface& surface, kxTriType triType,
                    kxTsType type, kxBool withNormals, int n, double tol) override;
  kxPolygon Polygon(const kxBound& bound, const kxSurface& surface, kxTriType triType, kxTsType type,
                    kxBool withNormals, int n, double tol) override;
  kxArray<kxBound> ProjBnd(const kxArray<kxBound>& bounds, const kxSurface& surface, kxTsType type, int n,
                           double tol) override;
  kxBound ProjBnd(const kxBound& bound, const kxSurface& surface, kxTsType type, int n, double tol) override;
};
