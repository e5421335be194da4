// The surface library of level 1: the door to the free-form surfaces, their construction from boundaries and
// the trimmed tessellation.
#pragma once

#include "surface/kxSfLib0.h"

class kxSfLib1 : public kxSfLib0 {
 public:
  // Records and free-form surfaces.
  kxSurface Decode(kxBool asText, const char* buf, int len, int* used) override;
  using kxSfLib::Compo;
  kxSurface Compo(int nu, int nv, const kxArray<kxVector>& points, const kxArray<kxVector>& du,
                  const kxArray<kxVector>& dv, const kxArray<kxVector>& twists,
                  const kxArray<kxVector>& uMids, const kxArray<kxVector>& vMids, double tol) override;
  kxSurface Compo(const kxDoubleAry& uKnots, const kxDoubleAry& vKnots, const kxArray<kxVector>& points,
                  const kxArray<kxVector>& du, const kxArray<kxVector>& dv, const kxArray<kxVector>& twists,
                  const kxArray<kxVector>& uMids, const kxArray<kxVector>& vMids, double tol) override;
  kxSurface Compo(const kxDoubleAry& uKnots, const kxDoubleAry& vKnots, const kxArray<kxVector>& points,
                  const kxArray<kxVector>& du, const kxArray<kxVector>& dv, const kxArray<kxVector>& twists,
                  double tol) override;
  kxSurface Revol(const kxCurve& profile, const kxVector& point, const kxVector& axis,
                  const kxDoubleAry& angles, double tol) override;
  kxSurface Nurbs(const kxBound& bound) override;  // finds none: the surface is empty
  kxSurface Nurbs(int uDegree, int vDegree, int uCount, int vCount, const double* uKnots,
                  const double* vKnots, const kxVector* points, double tol) override;
  char* CompNurbs(const kxSurface& surface, int* len) override;  // null for another kind
  kxSurface UncompNurbs(const char* buf, int len) override;      // exactly one record

  // Surfaces within boundaries.
  kxArray<kxSurface> NGreg3(const kxArray<kxBound>& bounds, kxIpType type) override;
  kxArray<kxSurface> NGreg3(const kxBound& bound, kxIpType type, kxBool force) override;

  // Trimmed tessellation (tess/kxTrim.h). The forms for one bound call those for several.
  kxPolygon Polygon(const kxArray<kxBound>& bounds, const kxSurface& surface, kxTriType triType,
                    kxTsType type, kxBool withNormals, int n, double tol) override;
  kxPolygon Polygon(const kxBound& bound, const kxSurface& surface, kxTriType triType, kxTsType type,
                    kxBool withNormals, int n, double tol) override;
  kxArray<kxBound> ProjBnd(const kxArray<kxBound>& bounds, const kxSurface& surface, kxTsType type, int n,
                           double tol) override;
  kxBound ProjBnd(const kxBound& bound, const kxSurface& surface, kxTsType type, int n, double tol) override;
};
