// The point libraries, and the curve library of level 0.
#pragma once

#include "curve/kxCvLib.h"
#include "curve/kxPtLib.h"

class kxPtLib0 : public kxPtLib {
 public:
  kxPoint Decode(kxBool asText, char* buf, int len, int* used) override;
  kxPoint Point(double t, kxCvData* curve) override;
  kxPoint Point(const kxVector& prm, kxCvData* curve) override;
  kxPoint Point(const kxVector& uv, kxSfData* surface) override;
  kxPoint Point(const kxVector& xyz, double tol) override;
  kxPoint SfPos(const kxSurface& surface, double u, double v) override;
  kxPoint CvPos(const kxCurve& curve, double t) override;
};

class kxPtLib1 : public kxPtLib0 {};

// Straight lines and single Bezier curves; it can't read records.
class kxCvLib0 : public kxCvLib {
 public:
  kxCurve Decode(kxBool asText, char* buf, int len, int* used) override;
  kxCurve Line(const kxVector& p, const kxVector& q, kxSfData* surface) override;
  kxCurve Line(const kxVector& p, const kxVector& q, double tol) override;
  kxCurve Bez3(const kxVector* points, double tol) override;
};
