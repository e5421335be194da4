// Curves and surfaces from the records of the binary model file.
#pragma once

#include "file/kxPrwBodyR.h"

template <class Geometry>
bool kxPrwIsRef(const kxPrwPtr<Geometry>& geometry) {
  return geometry && geometry->GetType() == Geometry::reference;
}

// A reference finds its master among the records that the stream has read.
template <class Geometry>
void kxPrwResolve(const kxPrwPtr<Geometry>& geometry, kxPrwFile* file) {
  if (kxPrwIsRef(geometry)) static_cast<kxPrwRef<Geometry>&>(*geometry).SetRefLate(file);
}

// The results are free handles, exact where the record is. Those with an id are kept for the references to
// them.
class kxPrwGeomR {
 public:
  kxPrwGeomR(const kxArray<kxVector>& table, kxprw_geom_tab& shared) : table_(table), shared_(shared) {}

  // From the record's first vertex to its second. Empty for a circle whose plane the file doesn't tell.
  kxCurve GenCurv(const kxPrwEdge& edge);
  kxSurface GenSurf(const kxPrwFace& face);

  static kxSurface Patch(const kxVector (&corners)[4]);  // flat; those of (0, 0), (1, 0), (0, 1), (1, 1)

 private:
  kxArray<kxVector> Values(const kxIntAry& indices) const;
  kxArray<kxVector> Between(const kxVector& start, const kxIntAry& inner, const kxVector& end) const;

  kxCurve MakeCurve(kxPrwCurv& record, const kxVector& start, const kxVector& end) const;
  kxCurve GenCvRef(const kxPrwCvRef& record, const kxVector& start, const kxVector& end) const;
  kxCurve GenCvCirc(kxPrwCvCirc& record, const kxVector& start, const kxVector& end) const;
  kxCurve GenCvBez3(const kxPrwCvBez3& record, const kxVector& start, const kxVector& end) const;
  kxCurve GenCvCmp(const kxPrwCvCmp& record, const kxVector& start, const kxVector& end) const;
  kxCurve GenCvNurbs(kxPrwCvNurbs& record, const kxVector& start, const kxVector& end) const;

  kxSurface MakeSurface(kxPrwSurf& record) const;
  kxSurface GenSfRef(const kxPrwSfRef& record) const;
  kxSurface GenSfPlane(const kxPrwSfPlane& record) const;
  kxSurface GenSfCylndr(const kxPrwSfCylndr& record) const;
  kxSurface GenSfCone(const kxPrwSfCone& record) const;
  kxSurface GenSfSphere(const kxPrwSfSphere& record) const;
  kxSurface GenSfTorus(const kxPrwSfTorus& record) const;
  kxSurface GenSfCmp(const kxPrwSfCmp& record) const;
  kxSurface GenSfNurbs(kxPrwSfNurbs& record) const;

  const kxArray<kxVector>& table_;  // the shell's points and vectors
  kxprw_geom_tab& shared_;
};
