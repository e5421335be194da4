// Shells built by the Euler operators in the current model, which has no history: for tests and benchmarks of
// files and of the host's tessellator.
#pragma once

#include <initializer_list>

#include "at.h"
#include "curve/kxCvSeq.h"
#include "curve/kxPoint.h"
#include "euler/kxEuler.h"
#include "mesh/kxPolygon.h"
#include "mesh/kxPolyln.h"
#include "surface/kxSfSet.h"
#include "trimmed.h"

namespace test {

inline kxEuler* Euler() { return kx_World->Euler(); }

inline kxPoint PointAt(const kxVector& p) { return kxPoint().Point(p, kx_World->ReqMdl()->MdlTol()); }
inline const kxVector& Place(const kxHalf* half) { return half->HfVx()->VxPt()->PosPrm(); }

// An arc or a surface of revolution with its exact form attached.
template <class Geometry>
Geometry Exact(Geometry geometry) {
  kxAssert(geometry.SetCano(0.01));
  return geometry;
}

// Indices as GenShl takes them: -1 ends a run, -2 ends one that a hole follows.
inline kxShell* Polyhedron(const Points& points, const std::vector<int>& indices) {
  kxPolygon mesh;
  mesh.AddPnt({points.data(), static_cast<int>(points.size()), 0});
  mesh.AddIdx({indices.data(), static_cast<int>(indices.size()), 0});
  return Euler()->GenShl(mesh, kxSsAll, nullptr, nullptr, kxFalse)[0]->Shl();
}

inline kxShell* Wire(const Points& points, const std::vector<int>& indices) {
  const kxPolyln lines(points.data(), static_cast<int>(points.size()), indices.data(),
                       static_cast<int>(indices.size()));
  return Euler()->GenShl(lines, kxCsAll, nullptr, nullptr)[0]->Shl();
}

inline kxShell* Box(const kxVector& corner = {}, const kxVector& size = {10, 10, 10}) {
  Points points;
  for (int i = 0; i < 8; ++i)
    points.push_back(corner + kxVector(i & 1 ? size.X() : 0, i & 2 ? size.Y() : 0, i & 4 ? size.Z() : 0));
  return Polyhedron(points, {0, 2, 3, 1, -1, 4, 5, 7, 6, -1, 0, 1, 5, 4, -1,
                             2, 6, 7, 3, -1, 0, 4, 6, 2, -1, 1, 3, 7, 5, -1});
}

// Gives the edge of a half a curve that runs as the half does.
inline void Bend(const kxHalf* half, const kxCurve& curve) {
  Euler()->Xcv(half->HfEd(), half == half->HfEd()->LfHf() ? curve : curve.RevDir());
}

// A wire of one edge.
inline kxShell* Wire(const kxCurve& curve) {
  kxPoint start = PointAt(curve.StrPnt()), end = PointAt(curve.EndPnt());
  kxCurve own = curve;
  kxHalf* const half = Euler()->Mcss(kxCsAll, &start);
  start.IsSame(end) ? Euler()->Mef(half, half, &own) : Euler()->Mev(half, &end, &own);
  return half->HfVx()->VxShl();
}

// Makes a face of four sides the whole of a surface, whose corner (0, 0) is where the half starts.
inline void Cover(const kxHalf* half, const kxSurface& surface) {
  kxFace* const face = half->HfLp()->LpFc();
  const kxCurve sides[] = {surface.IsoPrm(kxPrmV, 0), surface.IsoPrm(kxPrmU, 1),
                           surface.IsoPrm(kxPrmV, 1).RevDir(), surface.IsoPrm(kxPrmU, 0).RevDir()};
  for (const kxCurve& side : sides) {
    if (!side.IsLine(nullptr, nullptr, 1e-6)) Bend(half, side);
    half = half->NextHf();
  }
  Euler()->Xsf(face, surface);
}

// One face over a whole surface without seam and pole, and the face without surface behind it.
inline kxShell* Sheet(const kxSurface& surface) {
  const Points corners = {At(surface, 0, 0), At(surface, 1, 0), At(surface, 1, 1), At(surface, 0, 1)};
  kxShell* const shell = Polyhedron(corners, {0, 1, 2, 3, -1});
  const kxHalf* half = shell->TopSf()->SfFc()->OutLp()->LpHf();
  while (!Place(half).IsSame(corners[0], 0)) half = half->NextHf();
  Cover(half, surface);
  return shell;
}

// About the z axis: two closed edges and a seam.
inline kxShell* Cylinder(double radius, double height) {
  kxPoint foot = PointAt({radius, 0, 0}), head = PointAt({radius, 0, height});
  kxCurve bottom = Exact(Arc({radius, 0, 0}, {}, {0, 0, 1}, 2 * pi));
  kxCurve top = Exact(Arc({radius, 0, height}, {0, 0, height}, {0, 0, -1}, 2 * pi));
  kxHalf* half = Euler()->Msss(kxSsAll, &foot, nullptr);
  kxShell* const shell = half->HfVx()->VxShl();
  Euler()->Mef(half, half, &bottom);
  half = shell->TopEd()->LfHf();
  Euler()->Mev(half, &head, nullptr);
  Euler()->Mef(half->PrevHf(), half->PrevHf(), &top);
  Bend(half->PrevHf()->PrevHf(), top);
  for (kxFace* face = shell->TopFc(); face; face = face->NextFc())
    Euler()->Tsf(
        face, face == half->HfLp()->LpFc() ? Exact(Profile::Cylinder(radius, height).Turned()) : kxSurface());
  return shell;
}

// Puts shells into a new body under a top group, as the binary model file and the tessellator want them.
inline kxGroup* Body(std::initializer_list<kxShell*> shells, kxGroup* top = nullptr) {
  if (!top) top = Euler()->GenGrp();
  kxGroup* const body = Euler()->GenGrp();
  Euler()->AddGrp(top, body, nullptr);
  for (kxShell* shell : shells) Euler()->AddShl(body, shell, nullptr);
  return body;
}

// Sets an attribute, and registers its name.
template <class Class, class Value>
void Label(kxElem* element, const char* name, const std::vector<Value>& values) {
  kx_World->RegAttr(new Class(name));
  const kxPtr<kxAtData> attribute = new Class(name);
  attribute->SetData(values.data(), static_cast<int>(values.size()));
  element->SetAttr(attribute, 0);
}

}  // namespace test
