// The steps by which the body reader builds one shell.
#pragma once

#include <span>

#include "element/kxShell.h"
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

const kxPrwCvCirc* kxPrwCircle(const kxPrwEdge& edge);  // null for another curve, or none
// Whether an edge comes back to where it started, as far as the file can tell.
bool kxPrwEndsMeet(const kxPrwEdge& edge, const kxArray<kxVector>& table);

// The shell of these records, in the current model, which has no history (kxPrwShellR.cpp).
kxShell* kxPrwGenShell(const kxPrwBodyR& reader, const kxprw_shl_data& records, kxprw_geom_tab& shared);

// Curves and surfaces from their records (kxPrwGeomR.cpp): free handles, exact where the record is. Those
// with an id are kept for the references to them.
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

// What the rounding in a file has spoilt (kxPrwRepair.cpp).
namespace kxPrwRepair {

// A point table in which these are in one place again: a temporary vertex and its source, and the ends of a
// whole circle. The end of a nearly whole one is on it again.
kxArray<kxVector> JoinPoints(const kxArray<kxVector>& table, std::span<const kxPrwPtr<kxPrwEdge>> edges,
                             std::span<const kxPrwPtr<kxPrwVert>> vertices);

bool IsFlat(const kxFace* face);  // whether its boundary lies in a plane

// Each answers false, and has changed nothing, for a face that it can't mend.
bool FlattenFace(kxFace* face);   // presses a nearly flat boundary into its mean plane
bool SmoothCorner(kxFace* face);  // takes out slight kinks, so that four corners are left

// Sees to it that an Auto surface can be built, as a plane where isFlat says so. A face for which that fails
// is reported in the trace stream and stays.
void CheckFace(kxFace* face, bool isFlat);

}  // namespace kxPrwRepair
