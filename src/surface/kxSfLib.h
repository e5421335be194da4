// The surface library: everything that builds, decodes or tessellates surfaces goes through the world's
// current one. Operations that a library doesn't provide raise kxErrNoModule.
#pragma once

#include <memory>

#include "foundation/kxArray.h"
#include "foundation/kxTypes.h"

class kxBound;
class kxCurve;
class kxPolygon;
class kxSurface;
class kxVector;
namespace kxTrim {
class KeptGrids;
}

class kxSfLib {
 public:
  kxSfLib() = default;
  kxSfLib(const kxSfLib&) = default;
  kxSfLib& operator=(const kxSfLib&) = default;
  virtual ~kxSfLib() = default;

  virtual kxSurface Decode(kxBool asText, const char* buf, int len, int* used) = 0;  // the "surface" record

  // A rectangle in the scaled frame, from (ua, va) to (ub, vb); and the unit square of a plane, whose normal
  // may have any length.
  virtual kxSurface Plane(double su, double sv, const kxVector& origin, const kxVector& x, const kxVector& y,
                          const kxVector& z, double ua, double va, double ub, double vb) = 0;
  virtual kxSurface Plane(const kxVector& point, const kxVector& normal) = 0;
  virtual kxSurface Greg3(const kxVector* points, kxBool bicubic) = 0;  // 20 points, 16 are read when bicubic

  // Surfaces within boundaries. NGreg3 fills one bound with one surface or raises kxErrNoIntpl; level 0 takes
  // the type kxIpPatch, level 1 kxIpMesh. IntplSf gives the plane of an outer bound with its holes; when they
  // are not flat and interpolate is set, it adds cross-boundary curves to the bound and fills it. Without
  // interpolate, forcePlane takes them as flat. Its surface is empty when there is none.
  virtual kxArray<kxSurface> NGreg3(const kxArray<kxBound>& bounds, kxIpType type) = 0;
  virtual kxArray<kxSurface> NGreg3(const kxBound& bound, kxIpType type, kxBool force) = 0;
  virtual kxSurface IntplSf(const kxArray<kxBound>& bounds, kxIpType type, kxBool interpolate,
                            kxBool forcePlane) = 0;

  // Composite surfaces: from counts or knots, and at each node the point, the derivatives and the twist, with
  // or without the mid-points of the edges.
  virtual kxSurface Compo(int nu, int nv, const double* uKnots, const double* vKnots, const kxVector* points,
                          double tol);
  virtual kxSurface Compo(int nu, int nv, const kxArray<kxVector>& points, const kxArray<kxVector>& du,
                          const kxArray<kxVector>& dv, const kxArray<kxVector>& twists,
                          const kxArray<kxVector>& uMids, const kxArray<kxVector>& vMids, double tol);
  virtual kxSurface Compo(const kxDoubleAry& uKnots, const kxDoubleAry& vKnots,
                          const kxArray<kxVector>& points, const kxArray<kxVector>& du,
                          const kxArray<kxVector>& dv, const kxArray<kxVector>& twists,
                          const kxArray<kxVector>& uMids, const kxArray<kxVector>& vMids, double tol);
  virtual kxSurface Compo(const kxDoubleAry& uKnots, const kxDoubleAry& vKnots,
                          const kxArray<kxVector>& points, const kxArray<kxVector>& du,
                          const kxArray<kxVector>& dv, const kxArray<kxVector>& twists, double tol);
  virtual kxSurface Revol(const kxCurve& profile, const kxVector& point, const kxVector& axis,
                          const kxDoubleAry& angles, double tol);
  virtual kxSurface Nurbs(const kxBound& bound);
  virtual kxSurface Nurbs(int uDegree, int vDegree, int uCount, int vCount, const double* uKnots,
                          const double* vKnots, const kxVector* points, double tol);

  // The mesh of the part of a surface within boundaries, and boundaries in its parameter space.
  virtual kxPolygon Polygon(const kxArray<kxBound>& bounds, const kxSurface& surface, kxTriType triType,
                            kxTsType type, kxBool withNormals, int n, double tol);
  virtual kxPolygon Polygon(const kxBound& bound, const kxSurface& surface, kxTriType triType, kxTsType type,
                            kxBool withNormals, int n, double tol);
  virtual kxArray<kxBound> ProjBnd(const kxArray<kxBound>& bounds, const kxSurface& surface, kxTsType type,
                                   int n, double tol);
  virtual kxBound ProjBnd(const kxBound& bound, const kxSurface& surface, kxTsType type, int n, double tol);

  // The compact encoding of B-spline surfaces.
  virtual char* CompNurbs(const kxSurface& surface, int* len);
  virtual kxSurface UncompNurbs(const char* buf, int len);

  // How long triangles may get where GridPnt samples a B-spline surface with kxTsSized; 0: 100 times the
  // tolerance. No mesh of a face heeds it.
  double GetPlgnSize() const { return plgnSize_; }
  void SetPlgnSize(double size) {
    plgnSize_ = size;
    keptGrids_ = nullptr;
  }

  // Of the trimmed tessellation (tess/kxTrimSurface.h); null until it keeps some.
  std::shared_ptr<kxTrim::KeptGrids>& KeptGrids() { return keptGrids_; }

 private:
  double plgnSize_ = 0;
  std::shared_ptr<kxTrim::KeptGrids> keptGrids_;
};
