// Surfaces of faces: built on demand, their meshes, boxes, marks and orientation.
#include <gtest/gtest.h>

#include <functional>
#include <numbers>
#include <vector>

#include "basic/kxBasic.h"
#include "curve/kxCvLib.h"
#include "curve/kxCvLine.h"
#include "element/kxAtData.h"
#include "element/kxAtNames.h"
#include "host/kxSfLib1.h"
#include "mesh/kxPolygon.h"
#include "support/by_hand.h"
#include "support/curves.h"
#include "support/free_surfaces.h"
#include "support/maths.h"
#include "support/raised.h"
#include "support/surfaces.h"
#include "support/world.h"
#include "surface/kxBound.h"
#include "surface/kxSfPlane.h"

using ByHand = kxTestAccess::ByHand;

namespace {

const kxVector x(1, 0, 0), y(0, 1, 0), z(0, 0, 1);

// A library that notes what it is asked to tessellate, and projects boundaries corner by corner.
struct Library : kxSfLib1 {
  // The boundaries are ignored: the result is the mesh of the whole surface. The request is noted
  // before the failure is thrown, together with the tolerance and polyline size in force during
  // the call, which is how a test sees settings that are changed only for that time.
  kxPolygon Polygon(const kxArray<kxBound>&, const kxSurface& surface, kxTriType, kxTsType type,
                    kxBool withNormals, int n, double tol) override {
    asked = {type, withNormals, n, tol, kx_Eps->EpsMdl(), kx_World->CvLib()->GetPllnSize()};
    if (fails) kxErrInvBound().Throw(__FILE__, __LINE__);
    return surface.SfData()->Polygon(type, withNormals, n, tol);
  }
  kxBound ProjBnd(const kxBound& bound, const kxSurface& surface, kxTsType, int, double) override {
    if (fails) kxErrInvBound().Throw(__FILE__, __LINE__);
    const int n = bound.Size();
    std::vector<kxVector> corners(n);
    for (int i = 0; i < n; ++i) {
      // A projected corner holds u in X and v in Y. Sides become straight lines between these
      // corners, so the bend of an original side is lost.
      surface.ProjPnt(bound[i].StrPnt(), nullptr, &corners[i].X_(), &corners[i].Y_(), nullptr);
    }
    kxBound projected(n, kxExtNone);
    for (int i = 0; i < n; ++i) projected[i] = kxCurve().Line(corners[i], corners[(i + 1) % n], nullptr);
    return projected;
  }

  struct Request {
    kxTsType type;
    kxBool withNormals;
    int n;
    double tol, epsMdl, polylineSize;
  };
  // Both are static because the geometry creates the library itself and a test has no pointer to
  // it. They outlive a test, so the fixture resets fails.
  static inline Request asked;
  static inline bool fails;
};
struct Geom : kxGeom1 {
  kxSfLib* SfLib(int level) const override { return level ? new Library : kxGeom1::SfLib(level); }
};

// A triangle with two faces.
class FaceSurfaceTest : public WorldTest {
 protected:
  // The base class starts the world, so a model can be made in the initialiser list. At the end
  // the order is reversed: the destructor's body deletes the model before the base ends the world.
  FaceSurfaceTest() : WorldTest(new Geom), model(ByHand::Model()) {
    Library::fails = false;
    kxTestAccess::Tolerance(model) = 1e-5;
    shell = ByHand::Lamina(model, {kxVector(), 4 * x, 4 * y});
    face = shell->TopFc();
    kx_World->Basic()->ChgMdl(model);
  }
  ~FaceSurfaceTest() override { ByHand::Delete(model); }

  // Returns the surface held by the face, not the argument. The two behave differently: the one in
  // a model refuses to be moved or assigned.
  const kxSurface* Cover(const kxSurface& surface) {
    ByHand::Cover(face, surface);
    return face->FcSf();
  }

  kxModel* const model;
  kxShell* shell;
  kxFace* face;
};

// What stands in for the data that is built from the boundary.
void Build(const kxSurface* surface) {
  // The surface takes over the plane and drops it when its last guard ends. A single query is
  // enough for that, so the tests build again before each one.
  kxTestAccess::Data(const_cast<kxSurface*>(surface)) = new kxSfPlane(kxVector(), z);
}
bool HasData(const kxSurface* surface) { return kxTestAccess::Data(surface) != nullptr; }

// Only the middle is raised, and the border stays flat on the square from (0, 0, 0) to (4, 4, 0).
// A box round the corners or sides therefore misses (2, 2, 1), and one round the whole surface has
// it.
kxSurface Hill() {
  return test::SplineData(
             2, 2, {}, {},
             [](double u, double v) { return kxVector(4 * u, 4 * v, u == 0.5 && v == 0.5 ? 4 : 0); })
      .Surface();
}

}  // namespace

TEST_F(FaceSurfaceTest, ASurfaceBuiltOnDemandGoesWithItsLastGuard) {
  const kxSurface* const surface = Cover(kxSurface());
  EXPECT_EQ(surface->IsValid(), kxStatOk);
  // Holds depth guards at once by calling itself, and runs the work inside the innermost. When an
  // inner guard has gone, the data must still be the same object, neither dropped nor built anew.
  const auto nest = [&](auto& self, int depth, const std::function<void()>& work) -> void {
    if (!depth) return work();
    const kxSfIntpl guard(surface, kxFalse);
    const kxSfData* const data = kxTestAccess::Data(surface);
    self(self, depth - 1, work);
    EXPECT_EQ(kxTestAccess::Data(surface), data);
  };
  Build(surface);
  nest(nest, 15, [&] { EXPECT_TRUE(HasData(surface)); });
  EXPECT_FALSE(HasData(surface));
  Build(surface);
  // Fifteen guards fit and the sixteenth overflows. Unwinding the fifteen must still drop the
  // data, as it must when the work itself throws, below.
  EXPECT_EQ(Raised([&] { nest(nest, 16, [] {}); }), "Overflow");
  EXPECT_FALSE(HasData(surface));
  Build(surface);
  EXPECT_EQ(Raised([&] { nest(nest, 3, [&] { surface->CtlPnt(); }); }), "NoModule");
  EXPECT_FALSE(HasData(surface));

  Build(surface);
  // A copy takes the built shape with it and is no longer built on demand, while the source gives
  // its data up. The count of 1 shows that the copy is the sole owner.
  const kxSurface copy(*surface);
  EXPECT_FALSE(HasData(surface) || copy.TstAuto());
  EXPECT_EQ(copy.SfData()->RefCnt(), 1u);
  Build(surface);
  EXPECT_TRUE(surface->RevNorm().TstNorm());
  Build(surface);
  EXPECT_EQ(surface->Copy().SfData()->RefCnt(), 1u);
  EXPECT_FALSE(HasData(surface));

  // The face changes while the data is held.
  Build(surface);
  {
    const kxSfIntpl outer(surface, kxFalse), inner(surface, kxFalse);
    // A change of the face drops the data at once, although two guards still stand; these then end
    // without any data to release.
    kx_World->Basic()->ChgIntplFc(face);
    EXPECT_FALSE(HasData(surface));
  }
  Build(surface);
  // Fifteen guards fitting again shows that the count came back to 0. Had the two above left it at
  // 2, the fourteenth here would overflow.
  nest(nest, 15, [] {});
  EXPECT_FALSE(HasData(surface));

  int len = 0;
  // The caller owns the array, and its length comes from len, not from a terminator.
  const std::unique_ptr<char[]> record(surface->Encode(kxTrue, &len));
  EXPECT_EQ(std::string(record.get(), len), "\tsurface\t1\t0\t0");
}

TEST_F(FaceSurfaceTest, AFaceThatCannotBeInterpolated) {
  // The third corner lies 1 above the plane of the other three, so no plane can fill the face, and
  // the shell's surface set allows nothing bent.
  shell = ByHand::Lamina(model, {kxVector(), 4 * x, 4 * x + 4 * y + z, 4 * y});  // skew, but may not bend
  face = shell->TopFc();
  ByHand::Give<kxSfSet>(shell, kxSsLines);
  const kxSurface* const surface = Cover(kxSurface());
  const double epsMdl = kx_Eps->EpsMdl();
  kxVector v;
  const std::function<void()> refused[] = {
      [&] { surface->SfType(); },
      [&] { surface->PosDrv(0, 0, &v); },
      [&] { kxSurface copy(*surface); },
      [&] { surface->RevNorm(); },
      [&] { surface->IsSame(Hill(), kxFalse, 0); },
      [&] { surface->Area(kxTrue, 0, 0, 1, 1); },
  };
  for (const auto& query : refused) EXPECT_EQ(Raised(query), "NoIntpl") << &query - refused;
  EXPECT_EQ(Raised([&] { surface->IsoPrm(kxPrmU, 0); }), "Assert");

  // These need no shape to answer: without one the surface is neither a plane nor any other known
  // form, its box comes from the face, and its mesh is empty with the error mark set.
  EXPECT_FALSE(surface->IsOne() || surface->IsPlane(nullptr, nullptr, nullptr, nullptr, nullptr, nullptr, 0));
  EXPECT_FALSE(surface->IsTabul(nullptr, nullptr, nullptr, 0) || surface->IsCano(nullptr, nullptr, 0));
  EXPECT_TRUE(surface->BndBox(kxFalse, kxBoxWhole).IntPnt(4 * y));
  const kxPolygon mesh = surface->Polygon(kxTrue, kxTriTriangle, kxExtNone, kxTsFull, 8, 0, -2);
  EXPECT_TRUE(mesh.PntSize() == 0 && mesh.TstErr() && mesh.TstCcw() && mesh.TstCvx());
  EXPECT_TRUE(surface->TstAuto() && !HasData(surface));
  EXPECT_EQ(kx_Eps->EpsMdl(), epsMdl);
}

TEST_F(FaceSurfaceTest, BuiltDataMayBeKept) {
  kxModel* const keeping = ByHand::Model();
  keeping->SetMode(kxWldKeepSurfaces, kxTrue);
  kxFace* const kept = ByHand::Lamina(keeping, {kxVector(), x, y})->TopFc();
  ByHand::Cover(kept, kxSurface());
  Build(kept->FcSf());
  EXPECT_EQ(kept->FcSf()->SfType(), kxSfIsPlane);
  EXPECT_TRUE(HasData(kept->FcSf()));
  // SfData() gives null for a surface built on demand even while the data is kept, so null doesn't
  // prove that there is none.
  EXPECT_EQ(kept->FcSf()->SfData(), nullptr);
  kx_World->Basic()->ChgIntplFc(kept);
  EXPECT_FALSE(HasData(kept->FcSf()));
  ByHand::Delete(keeping);
}

TEST_F(FaceSurfaceTest, ExactCirclesAreHiddenOnce) {
  const kxVector circle[] = {{1, 2, 0}, {}, x, y, z, {std::numbers::pi, 0, 0}};
  kxEdge* const edge = shell->TopEd();
  kxCurve arc(test::NewBezier({2 * x, 2 * x + 2 * y, -2 * x + 2 * y, -2 * x}), model->MdlTol());
  ASSERT_TRUE(arc.SetCano(circle, 6));
  ByHand::Bend(edge, arc);
  kxFace* const neighbour = face->NextFc();
  for (kxFace* f : {face, neighbour}) ByHand::Cover(f, kxSurface());
  const kxCvData* const data = arc.CvData();
  {
    // Both faces share the edge. The outer guard hides the circle and marks the curve with crctmp;
    // the inner one finds it hidden already and must leave it so when it ends. Only the outer
    // guard brings the circle back.
    const kxSfNoCirc outer(face->FcSf());
    EXPECT_TRUE(!data->TstCrc() && data->TstWork(kxCvData::crctmp));
    { const kxSfNoCirc inner(neighbour->FcSf()); }
    EXPECT_FALSE(data->TstCrc());
  }
  EXPECT_TRUE(data->TstCrc() && !data->TstWork(kxCvData::crctmp));
  kxSurface free = Hill();
  // A surface without a face has no edges to hide circles on, and the guard must accept that.
  const kxSfNoCirc nothing(&free);
}

TEST_F(FaceSurfaceTest, MarksOrderAndValidity) {
  Cover(Hill());
  kxSurface* const surface = face->FcSf();
  EXPECT_FALSE(surface->IsInfi());
  surface->SetInfi();
  EXPECT_TRUE(surface->IsInfi());
  // The mark is kept as an attribute of the face, which is why a surface without a face asserts on
  // setting, clearing and even asking.
  EXPECT_NE(face->GetAttr(KX_ATNM_X_INFELM), nullptr);
  surface->ClrInfi();
  EXPECT_FALSE(surface->IsInfi());
  kxSurface free(*surface);
  EXPECT_EQ(Raised([&] { free.SetInfi(); }), "Assert");
  EXPECT_EQ(Raised([&] { free.IsInfi(); }), "Assert");
  EXPECT_EQ(Raised([&] { free.ClrInfi(); }), "Assert");
  EXPECT_EQ(Raised([&] { surface->Move(x); }), "PermElem");
  EXPECT_EQ(Raised([&] { *surface = free; }), "PermElem");
  EXPECT_EQ(Raised([&] { surface->Area(kxTrue, 0, 0, 1, 1); }), "NoSupport");

  ByHand::Dot(model, kxVector());  // whose face has no surface
  kxShell* const last = ByHand::Lamina(model, {kxVector(), x, y});
  ByHand::Cover(last->TopFc(), free);
  ByHand::Cover(last->TopFc()->NextFc(), free.RevNorm());
  std::vector<const kxSurface*> forward, back;
  for (const kxSurface* s = model->Top3Sf(); s; s = s->MdlNext()) forward.push_back(s);
  for (const kxSurface* s = model->End3Sf(); s; s = s->MdlPrev()) back.insert(back.begin(), s);
  // The walk has to pass over faces without a surface: the dot's and the second one of the first
  // triangle. That leaves one surface there and two on the last triangle. The backward walk is
  // filled in from the front, so that both lists compare directly.
  EXPECT_EQ(forward.size(), 3u);
  EXPECT_EQ(forward, back);
  EXPECT_EQ(free.MdlNext(), nullptr);
  for (const kxSurface* s : forward) EXPECT_EQ(s->IsValid(), kxStatOk);
}

// The data of a model is replaced, not changed, for all its faces.
TEST_F(FaceSurfaceTest, ExactShapesOfAModel) {
  const kxVector cylinder[] = {{2, 1, 0}, {}, x, y, z, {std::numbers::pi, 3, 0}, {}, x, x + 4 * z};
  const kxSurface free = Hill();
  kxFace* const back = face->NextFc();
  ByHand::Give<kxSfSet>(shell, kxSsAll);
  ByHand::Cover(face, free);
  ByHand::Cover(back, free.RevNorm());
  // The data is shared with free at this point, so the model gets new data with the cylinder, and
  // free keeps its own without it. Both faces must move to the same new data and keep their own
  // orientation.
  EXPECT_TRUE(face->FcSf()->SetCano(cylinder, 9));
  EXPECT_FALSE(free.IsCano(nullptr, nullptr, kxTrue));
  EXPECT_TRUE(face->FcSf()->IsCano(nullptr, nullptr, kxTrue));
  EXPECT_EQ(face->FcSf()->SfData(), back->FcSf()->SfData());
  EXPECT_TRUE(!face->FcSf()->TstNorm() && back->FcSf()->TstNorm());
  // Clearing through one face shows on the other, because they share the data.
  back->FcSf()->ClrCano();
  EXPECT_FALSE(face->FcSf()->IsCano(nullptr, nullptr, kxTrue));
}

TEST_F(FaceSurfaceTest, Boxes) {
  const kxVector middle(2, 2, 1), bulge(2, 0, -0.5);
  for (kxEdge* edge = shell->TopEd(); edge; edge = edge->NextEd()) {
    const kxVector p = edge->EdCv()->StrPnt(), q = edge->EdCv()->EndPnt();
    // The middle of this cubic lies at z = -(3 + 3) / 8 = -0.75, so a box that follows the bent
    // side reaches below the bulge at -0.5, and one of the corners alone doesn't.
    if (p.Y() == 0 && q.Y() == 0) ByHand::Bend(edge, kxCurve(test::NewBezier({p, p - z, q - z, q}), 1e-5));
  }
  const kxSurface hill = Hill(), plane = kxSurface().Plane(1, 1, {}, x, y, z, 0, 0, 4, 4);
  const kxSurface formula(new test::Surface(
      [](test::Jet u, test::Jet v) {
        return test::Point{u, v, 0};
      },
      {0, 0.5, 1}));
  // With faceBox the table differs by shape: the whole box of the hill is that of its surface and
  // misses the bent side, while that of the plane follows the sides. Without it the bulge is left
  // out, except where the surface can't give its own sides.
  const struct {
    const kxSurface& surface;
    kxBool faceBox;
    kxBoxType type;
    bool hasMiddle, hasBulge;
  } cases[] = {
      {hill, kxTrue, kxBoxPoints, false, false},
      {hill, kxTrue, kxBoxCurves, false, true},
      {hill, kxTrue, kxBoxWhole, true, false},
      {hill, kxFalse, kxBoxPoints, false, false},
      {hill, kxFalse, kxBoxWhole, true, false},
      {plane, kxTrue, kxBoxWhole, false, true},
      {plane, kxFalse, kxBoxWhole, false, false},
      {plane, kxFalse, kxBoxCurves, false, false},
      {hill, kxFalse, kxBoxCurves, false, false},
      {formula, kxFalse, kxBoxCurves, false, true},  // its sides can't be made: the face's box
  };
  const double epsMdl = kx_Eps->EpsMdl();
  for (const auto& c : cases) {
    ByHand::Cover(face, c.surface);
    const kxBox box = face->FcSf()->BndBox(c.faceBox, c.type);
    EXPECT_EQ(box.IntPnt(middle) != 0, c.hasMiddle) << &c - cases;
    EXPECT_EQ(box.IntPnt(bulge) != 0, c.hasBulge) << &c - cases;
    EXPECT_TRUE(box.IntPnt(4 * x) && box.IntPnt(4 * y)) << &c - cases;
    EXPECT_EQ(box.BoxTol(), model->MdlTol());
    ByHand::Bare(face);
  }
  EXPECT_EQ(kx_Eps->EpsMdl(), epsMdl);

  // A vertex without a point counts for nothing.
  Cover(hill);
  // Taken by reference, so that the vertex itself loses its point. It is put back before the
  // fixture deletes the model.
  kxPoint*& point = kxTestAccess::Point(face->TopLp()->LpHf()->HfVx());
  kxPoint* const former = std::exchange(point, nullptr);
  EXPECT_TRUE(face->FcSf()->BndBox(kxTrue, kxBoxCurves).IsActive());
  point = former;
}

TEST_F(FaceSurfaceTest, Meshes) {
  const auto mesh = [&](kxBool trim, kxTsType type, int n, double tol, int ext = kxExtNormal) {
    return face->FcSf()->Polygon(trim, kxTriTriangle, kxExtType(ext), type, n, tol, -2);
  };
  const double epsMdl = kx_Eps->EpsMdl();
  // The two sizes differ on purpose: during a mesh the library must see 7 as the polyline size
  // too, and afterwards the 3 must be back.
  kx_World->SfLib()->SetPlgnSize(7);
  kx_World->CvLib()->SetPllnSize(3);
  Cover(Hill());
  EXPECT_EQ(mesh(kxTrue, kxTsTwo, 3, 0.1).PntSize(), 0);  // the shell has no surface set
  ByHand::Give<kxSfSet>(shell, 2);

  // The settings that the library gets.
  EXPECT_GT(mesh(kxTrue, kxTsTwo, 3, 0.1, 7).NormSize(), 0);
  // Asked for kxTsTwo with 3, the library gets kxTsFull with 4. The extras of 7 include normals,
  // those of 6 below don't.
  EXPECT_EQ(Library::asked.type, kxTsFull);
  EXPECT_EQ(Library::asked.n, 4);
  EXPECT_EQ(Library::asked.tol, 0.1);
  EXPECT_EQ(Library::asked.epsMdl, model->MdlTol());
  EXPECT_EQ(Library::asked.polylineSize, 7);
  EXPECT_EQ(mesh(kxTrue, kxTsSized, 1, 0.1, 6).NormSize(), 0);
  EXPECT_EQ(Library::asked.n, 1);
  // For kxTsSized the count is passed on as it is, but the tolerance of 0.1 is replaced by Tol1.
  EXPECT_EQ(Library::asked.tol, kx_Eps->Tol1());

  // Such requests give an empty mesh without an error: the flags must be exactly these two, so the
  // error mark is not among them.
  for (const auto& refused :
       {mesh(kxTrue, kxTsNone, 4, 0), mesh(kxTrue, kxTsFull, 0, 0), mesh(kxTrue, kxTsFull, 4, -1),
        Hill().Polygon(kxFalse, kxTriAny, kxExtNone, kxTsFull, 4, 0, 0)}) {
    kxPolygon empty(refused);
    EXPECT_TRUE(empty.PntSize() == 0 && empty.GetFlag_() == (kxPolygon::Ccw | kxPolygon::Cvx));
  }

  // A face that can't be trimmed shows its whole surface; a plane shows nothing.
  Library::fails = true;
  kxPolygon whole = mesh(kxTrue, kxTsFull, 4, 0.1);
  EXPECT_TRUE(whole.PntSize() > 0 && whole.TstErr());
  // Mesh passes the library's error on, where Polygon turns it into a marked mesh of the whole
  // surface.
  EXPECT_EQ(Raised([&] { face->FcSf()->Mesh(kxTriTriangle, kxTsFull, 4, 0.1); }), "InvBound");
  // Without trimming the library is not asked, so its failure, still switched on, doesn't matter.
  // This mesh is also the reference for the reversed one below.
  whole = mesh(kxFalse, kxTsFull, 4, 0.1);
  EXPECT_FALSE(whole.TstErr());

  // From the other side every triangle is turned over.
  ByHand::Bare(face);
  Cover(Hill().RevNorm());
  const kxPolygon back = mesh(kxFalse, kxTsFull, 4, 0.1);
  ASSERT_EQ(back.IdxSize(), whole.IdxSize());
  // The list is reversed without its final -1, so the separators stay in step: 0 1 4 -1 0 4 3 -1
  // becomes 3 4 0 -1 4 1 0 -1. That turns each triangle over and also reverses their order.
  for (int i = 0, last = whole.IdxSize() - 2; i <= last; ++i)
    EXPECT_EQ(back.GetIdx(i), whole.GetIdx(last - i));
  for (int i = 0; i < whole.PntSize(); ++i) {
    EXPECT_TRUE(Near(back.GetPnt(i), whole.GetPnt(i)) && Near(back.GetNorm(i), -whole.GetNorm(i)));
  }
  ByHand::Bare(face);
  Cover(kxSurface().Plane(kxVector(), z));
  const kxPolygon none = mesh(kxTrue, kxTsFull, 4, 0.1);
  EXPECT_TRUE(none.PntSize() == 0 && none.TstErr());

  EXPECT_EQ(kx_Eps->EpsMdl(), epsMdl);
  EXPECT_EQ(kx_World->CvLib()->GetPllnSize(), 3);
}

TEST_F(FaceSurfaceTest, WhatCannotBeTessellatedIsNotMeasured) {
  ByHand::Give<kxSfSet>(shell, 2);
  for (kxFace* f = shell->TopFc(); f; f = f->NextFc()) {
    ByHand::Cover(f, kxSurface().Plane(1, 1, {}, x, y, z, 0, 0, 3, 2));
  }
  double area = 0, volume = 0;
  EXPECT_TRUE(shell->SfArea(kxTsFull, 4, 0.1, kxMatrix(), &area));
  // The library ignores the boundary, so each face counts as the full 3 x 2 rectangle and not as
  // its triangle: 2 * 6 = 12.
  EXPECT_NEAR(area, 12, 1e-12);
  Library::fails = true;
  EXPECT_FALSE(shell->SfArea(kxTsFull, 4, 0.1, kxMatrix(), &area));
  // A failed area returns false and leaves 0 behind, not a partial sum; the volume throws instead.
  EXPECT_EQ(area, 0);
  EXPECT_EQ(Raised([&] { shell->Volume(kxTsFull, 4, 0.1, kxMatrix(), &volume, nullptr, nullptr); }),
            "InvBound");
}

TEST_F(FaceSurfaceTest, OrientationAgainstABoundary) {
  const auto boundary = [](const std::vector<kxVector>& corners) {
    kxArray<kxBound> bounds(1);
    const int n = static_cast<int>(corners.size());
    bounds[0] = kxBound(n, kxExtNone);
    for (int i = 0; i < n; ++i) bounds[0][i] = kxCurve().Line(corners[i], corners[(i + 1) % n], 0.0);
    return bounds;
  };
  const kxSurface plane = kxSurface().Plane(kxVector(), z);
  // Closed in u, so that its border encloses nothing.
  const kxSurface tube = test::Revolved(test::LineProfile(1, 0, 1, 2), 2 * std::numbers::pi);
  // Open, but so far round that its ends face away from its middle.
  const kxSurface gutter = test::Revolved(test::LineProfile(1, 0, 1, 2), 5);
  const kxSurface hill = Hill();
  // Like two omegas, which are level at their ends and in their middles.
  const kxSurface omegas =
      test::NodeData(test::EvenKnots(32), {0, 1}, [](double u, double v) -> std::array<kxVector, 4> {
        const double w = 4 * std::numbers::pi, a = w * u;
        // In order: the point, its derivatives in u and in v, and the mixed one, which is zero.
        // The derivatives must match the point's formula, so a change to one needs the other.
        return {{{40 * u + 2.5 * std::sin(2 * a), 20 * v, 10 - 10 * std::cos(a)},
                 {40 + 5 * w * std::cos(2 * a), 0, 10 * w * std::sin(a)},
                 {0, 20, 0},
                 {}}};
      }).Surface();
  const auto on = [](const kxSurface& surface, double u, double v) {
    kxVector p;
    surface.PosDrv(u, v, &p);
    return p;
  };
  const struct {
    const kxSurface& surface;
    std::vector<kxVector> corners;  // counter-clockwise, seen from the side of the normal
  } cases[] = {{plane, {{}, x, x + y, y}},
               {hill, {{}, 4 * x, 4 * y}},
               {gutter, {{1, 0, 0.5}, {0.8, 0.6, 0.5}, {0.8, 0.6, 1.5}, {1, 0, 1.5}}},
               {tube, {{-0.8, 0.6, 0.5}, {-0.8, -0.6, 0.5}, {-0.8, -0.6, 1.5}, {-0.8, 0.6, 1.5}}},
               {omegas, {on(omegas, 0.12, 0.4), on(omegas, 0.13, 0.4), on(omegas, 0.12, 0.6)}}};
  // The omegas are tested on an overhang: at u = 0.12 the x part of the derivative in u is 40 +
  // 62.8 * cos(3.02), about -22, so the normal points down there, though it points up at the ends
  // and in the middle. An answer taken from those places would be wrong.
  for (const auto& c : cases) {
    const kxArray<kxBound> with = boundary(c.corners),
                           against = boundary({c.corners.rbegin(), c.corners.rend()});
    // Turning over both the surface and the boundary changes nothing; turning over one of them
    // changes the answer.
    EXPECT_FALSE(c.surface.IsRev(with) || c.surface.RevNorm().IsRev(against)) << &c - cases;
    EXPECT_TRUE(c.surface.IsRev(against) && c.surface.RevNorm().IsRev(with)) << &c - cases;
  }
  EXPECT_EQ(Raised([&] { plane.IsRev(kxArray<kxBound>()); }), "Assert");
  Library::fails = true;
  // With the projection failing, the tube has nothing left to go by, as its border encloses
  // nothing, and the answer falls back to not reversed.
  EXPECT_FALSE(tube.IsRev(boundary({x, y, z})));
  EXPECT_TRUE(hill.IsRev(boundary({{}, 4 * y, 4 * x})));  // its border tells
}
