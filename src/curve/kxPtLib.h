// The library that makes points.
#pragma once

#include "foundation/kxTypes.h"

class kxCurve;
class kxCvData;
class kxPoint;
class kxSfData;
class kxSurface;
class kxVector;

// Point handles get their geometry from the world's current point library. Every operation returns a new free
// point.
class kxPtLib {
 public:
  virtual ~kxPtLib() = default;

  // Reads a record; used is 0 when it is cut off.
  virtual kxPoint Decode(kxBool asText, char* buf, int len, int* used) = 0;
  virtual kxPoint Point(double t, kxCvData* curve) = 0;
  virtual kxPoint Point(const kxVector& prm, kxCvData* curve) = 0;
  virtual kxPoint Point(const kxVector& uv, kxSfData* surface) = 0;
  virtual kxPoint Point(const kxVector& xyz, double tol) = 0;
  // The point of model space at a parameter, which its list then holds.
  virtual kxPoint SfPos(const kxSurface& surface, double u, double v) = 0;
  virtual kxPoint CvPos(const kxCurve& curve, double t) = 0;
};
