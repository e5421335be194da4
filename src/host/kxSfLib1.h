// The surface library of level 1: the door to the free-form surfaces, their construction from boundaries and
// the trimmed tessellation, and the reader of surface records.
#pragma once

#include "surface/kxSfLib0.h"

class kxSfLib1 : public kxSfLib0 {
 public:
  // Records and free-form surfaces.
  kxSurface Decode(kxBool asText, const char* buf, int len, int* used) override;

  // Surfaces within boundaries.

  // Trimmed tessellation.
};
