// Single Gregory and bicubic patches.
#pragma once

#include "freesurface/kxSfCubic.h"

// Surface data of kind 2: the 16 points of a bicubic Bezier patch, row by row, and for a Gregory patch its 4
// extras (see kxPatch). PosDrv answers false, and IsoPrm has only the sides (kxErrInvSfType).
class kxSfGreg3 final : public kxSfCubic {
  KX_EDITORS
 public:
  explicit kxSfGreg3(const kxPatch& patch);  // extras that all equal their inner points are dropped
  kxSfGreg3(const kxVector* points, kxBool bicubic)
      : kxSfGreg3(kxPatch{points, 4, bicubic ? nullptr : points + 16}) {}
  // A record. When it is cut off, used is 0 and the object holds no surface.
  kxSfGreg3(kxBool asText, const char* buf, int len, int* used);

  int MaxLen(kxBool asText) const override;
  char* Encode(kxBool asText, int* len) const override;
  kxBool PosDrv(double u, double v, kxVector* pos, kxVector* du = nullptr, kxVector* dv = nullptr,
                kxVector* normal = nullptr, kxVector* duu = nullptr, kxVector* duv = nullptr,
                kxVector* dvu = nullptr, kxVector* dvv = nullptr, kxVector* normalDu = nullptr,
                kxVector* normalDv = nullptr) const override;
  kxBool ProjPnt(const kxVector& point, kxVector* foot, double* u, double* v, double* dist, kxBool inside,
                 double maxDist, kxBool useStart, double uStart, double vStart) const override;
  // A side that is one point gets one normal.
  kxPolygon Polygon(kxTsType type, kxBool withNormals, int n, double tol) const override;
  kxBox BndBox(double tol) const override;  // kept as an attribute in the world's mode kxWldKeepBoxes
  kxBndStat BndStat(kxPrmType side, double tol) const override;  // never closed
  kxBool IsDegen(kxPrmType side, kxVector* point, double tol) const override;
  kxBool IsSame(const kxSfData* other, double tol) const override;
  kxCvData* IsoPrm(kxPrmType type, double value) const override;

  kxSfBend PieceBend(int i, int j) const override;
  kxVector CtlPnt(int i, int j, kxPrmType direction) const override;  // for v the extra, where there is one
  kxArray<kxVector> CtlPnt() const override;  // 20; a bicubic repeats its inner points

 private:
  void Take(const kxPatch& patch);
  void DropBox() const;

  kxSfNet* Twin() const override { return new kxSfGreg3(Patch(0, 0)); }
  void Turn(const kxNetTurn& turn) override;
  void Changed() override;

  mutable kxPatchType type_ = kxPatchType::Unknown;
};
