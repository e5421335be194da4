/*
 * Makes surfaces from records, grids, revolved profiles and boundaries, and passes trimmed
 * tessellation on to kxTrim. The Compo forms and Revol wrap a new kxSfCompo in a kxSurface, and
 * the form of Nurbs that takes knots wraps a kxSfNurbs. The forms for one bound and for several
 * lean on each other in both directions: NGreg3 for several calls the one for a single bound,
 * whereas Polygon and ProjBnd for one bound call those for several. No state is kept between
 * calls.
 */
#include "host/kxSfLib1.h"

#include "construct/kxMeshFill.h"
#include "curve/kxCurve.h"
#include "freesurface/kxSfCompo.h"
#include "freesurface/kxSfGreg3.h"
#include "freesurface/kxSfNurbs.h"
#include "surface/kxBound.h"
#include "surface/kxSfPlane.h"
#include "surface/kxSurface.h"
#include "tess/kxTrim.h"

// Records and free-form surfaces.

static kxPtr<kxSfData> DecodeData(int kind, kxBool asText, const char* buf, int len, int* used) {
  switch (kind) {
    case kxSfIsPlane:
      return new kxSfPlane(asText, buf, len, used);
    case kxSfIsGregory:
      return new kxSfGreg3(asText, buf, len, used);
    case kxSfIsComposite:
      return new kxSfCompo(asText, buf, len, used);
    case kxSfIsNurbs:
      return new kxSfNurbs(asText, buf, len, used);
  }
  // A kind without a case drops out of the switch to here. No value is returned after this call,
  // so it must not come back.
  kxNoModule();
}

kxSurface kxSfLib1::Decode(kxBool asText, const char* buf, int len, int* used) {
  return kxSurface::FromRecord(DecodeData, asText, buf, len, used);
}

kxSurface kxSfLib1::Compo(int nu, int nv, const kxArray<kxVector>& points, const kxArray<kxVector>& du,
                          const kxArray<kxVector>& dv, const kxArray<kxVector>& twists,
                          const kxArray<kxVector>& uMids, const kxArray<kxVector>& vMids, double tol) {
  return kxSurface(new kxSfCompo(nu, nv, points, du, dv, twists, uMids, vMids, tol));
}

kxSurface kxSfLib1::Compo(const kxDoubleAry& uKnots, const kxDoubleAry& vKnots,
                          const kxArray<kxVector>& points, const kxArray<kxVector>& du,
                          const kxArray<kxVector>& dv, const kxArray<kxVector>& twists,
                          const kxArray<kxVector>& uMids, const kxArray<kxVector>& vMids, double tol) {
  return kxSurface(new kxSfCompo(uKnots, vKnots, points, du, dv, twists, uMids, vMids, tol));
}

kxSurface kxSfLib1::Compo(const kxDoubleAry& uKnots, const kxDoubleAry& vKnots,
                          const kxArray<kxVector>& points, const kxArray<kxVector>& du,
                          const kxArray<kxVector>& dv, const kxArray<kxVector>& twists, double tol) {
  return kxSurface(new kxSfCompo(uKnots, vKnots, points, du, dv, twists, tol));
}

kxSurface kxSfLib1::Revol(const kxCurve& profile, const kxVector& point, const kxVector& axis,
                          const kxDoubleAry& angles, double tol) {
  // The caller's profile is const, so the reversal is done on a local copy. Only the data goes
  // into the surface, and the direction flag of the curve would be lost with it; that is why the
  // direction is settled before CvData is taken.
  kxCurve forwards(profile);
  if (forwards.TstDir()) forwards.Reverse();  // its data now runs as the profile does
  return kxSurface(new kxSfCompo(forwards.CvData(), point, axis, angles, tol));
}

kxSurface kxSfLib1::Nurbs(const kxBound&) { return kxSurface(); }

kxSurface kxSfLib1::Nurbs(int uDegree, int vDegree, int uCount, int vCount, const double* uKnots,
                          const double* vKnots, const kxVector* points, double tol) {
  return kxSurface(new kxSfNurbs(uDegree, vDegree, uCount, vCount, uKnots, vKnots, points, tol));
}

char* kxSfLib1::CompNurbs(const kxSurface& surface, int* len) {
  // A surface may have no data, and the test for it must come before SfType. In that case, as for
  // another kind, *len isn't written.
  const kxSfData* const data = surface.SfData();
  return data && data->SfType() == kxSfIsNurbs ? data->Encode(kxFalse, len) : nullptr;
}

kxSurface kxSfLib1::UncompNurbs(const char* buf, int len) {
  // The checks on the buffer come before the constructor reads from it.
  kxAssert(buf && len > 0);
  int used;
  kxSurface surface(new kxSfNurbs(kxFalse, buf, len, &used));
  kxAssert(used == len);
  return surface;
}

// Surfaces within boundaries.

kxArray<kxSurface> kxSfLib1::NGreg3(const kxArray<kxBound>& bounds, kxIpType type) {
  kxAssert(type == kxIpMesh);
  // Only cuts the array down to the single bound that the other form takes; force is off on this
  // path, so a caller who needs it must use that form.
  return NGreg3(Only(bounds), type, kxFalse);
}

kxArray<kxSurface> kxSfLib1::NGreg3(const kxBound& bound, kxIpType type, kxBool force) {
  // Checked here as well, because callers reach this form directly. The type isn't passed on to
  // the filling.
  kxAssert(type == kxIpMesh);
  return Filled(kxFillBound(bound, force));
}

// Trimmed tessellation.

kxPolygon kxSfLib1::Polygon(const kxArray<kxBound>& bounds, const kxSurface& surface, kxTriType triType,
                            kxTsType type, kxBool withNormals, int n, double tol) {
  // The braces bundle type, n and tol into the one sampling argument that ProjBnd also passes.
  return kxTrim::Polygon(bounds, surface, triType, withNormals, {type, n, tol});
}

kxPolygon kxSfLib1::Polygon(const kxBound& bound, const kxSurface& surface, kxTriType triType, kxTsType type,
                            kxBool withNormals, int n, double tol) {
  return Polygon(kxArray<kxBound>(&bound, 1, 0), surface, triType, type, withNormals, n, tol);
}

kxArray<kxBound> kxSfLib1::ProjBnd(const kxArray<kxBound>& bounds, const kxSurface& surface, kxTsType type,
                                   int n, double tol) {
  return kxTrim::ProjBnd(bounds, surface, {type, n, tol});
}

kxBound kxSfLib1::ProjBnd(const kxBound& bound, const kxSurface& surface, kxTsType type, int n, double tol) {
  const kxArray<kxBound> projected = ProjBnd(kxArray<kxBound>(&bound, 1, 0), surface, type, n, tol);
  // Only the first projected bound is returned: if three came back, the other two are dropped. No
  // result gives a default kxBound, which the caller has to expect.
  return projected.Size() ? projected[0] : kxBound();
}
