// The curve library of level 1: the door to the free-form curves, and the reader of curve records.
#pragma once

#include "curve/kxCvLib0.h"

class kxCvLib1 : public kxCvLib0 {
 public:
  kxCurve Decode(kxBool asText, char* buf, int len, int* used) override;
};
