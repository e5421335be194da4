// A small model with every kind of geometry that files hold, made in three steps through the public
// interface.
#pragma once

#include "../../examples/part.h"
#include "curve/kxCvSeq.h"
#include "curve/kxPoint.h"
#include "euler/kxEuler.h"
#include "history/kxHstOp.h"

namespace sample {

inline kxEuler* Euler() { return kx_World->Euler(); }

template <class Edit>
void Step(kxModel* model, Edit edit) {
  kx_World->HstOp()->LcOpen(model, kxFalse, 0);
  edit();
  kx_World->HstOp()->LcClose(model, nullptr);
}

// Makes the shells one body below the top group, which is made when there is none.
inline kxGroup* Body(std::initializer_list<kxShell*> shells) {
  kxModel* const model = kx_World->CurMdl();
  kxGroup* const top = model->TopGrp() ? model->TopGrp() : Euler()->GenGrp();
  kxGroup* const body = Euler()->GenGrp();
  Euler()->AddGrp(top, body, nullptr);
  for (kxShell* shell : shells) Euler()->AddShl(body, shell, nullptr);
  return body;
}

// The part of the example, with an edge of its bottom split and the bottom cut in two from there.
inline kxShell* EditedPart() {
  kxShell* const shell = part::Make();
  const auto isLow = [](const kxHalf* half) { return half->HfVx()->VxPt()->PosPrm().Z() == 0; };
  kxFace* bottom = shell->TopFc();
  const auto first = [&] { return bottom->OutLp()->LpHf(); };
  while (!isLow(first()) || !isLow(first()->NextHf()) || !isLow(first()->PrevHf())) bottom = bottom->NextFc();
  kxHalf* const half = first();
  kxVector middle;
  half->Curve3D().PosDrv(0.4, &middle, nullptr, nullptr);
  Euler()->Mve(half, &kxPoint().Point(middle, 0.0));
  Euler()->Mef(half, half->NextHf()->NextHf(), nullptr);
  return shell;
}

// An open shell of one face that is the whole surface; an empty one is interpolated from the sides.
inline kxShell* Sheet(const kxSurface& shape, const kxSurface& surface) {
  part::Faces faces;
  faces.Add({shape.IsoPrm(kxPrmV, 0), shape.IsoPrm(kxPrmU, 1), shape.IsoPrm(kxPrmV, 1).RevDir(),
             shape.IsoPrm(kxPrmU, 0).RevDir()},
            surface);
  return faces.Sew();
}
inline kxShell* Sheet(const kxSurface& surface) { return Sheet(surface, surface); }

inline kxDoubleAry Numbers(std::initializer_list<double> numbers) {
  return kxDoubleAry(numbers.begin(), static_cast<int>(numbers.size()), 0);
}
inline kxCurve Arc(const kxVector& start, const kxVector& centre, double angle) {
  kxCurve arc;
  arc.Circ(start, centre, kxVector(0, -1, 0), Numbers({angle}), 0, 0).SetCano(0.01);
  return arc;
}
inline kxSurface Revolved(const kxCurve& profile) {
  kxSurface surface;
  surface.Revol(profile, kxVector(), kxVector(0, 0, 1), Numbers({0.7, 0.7}), 0).SetCano(0.01);
  return surface;
}

inline kxShell* Wire() {
  const kxVector points[] = {{0, 0, 0}, {1, 2, 0}, {3, 2, 1}, {4, 0, 1}, {6, 1, 0}};
  const double knots[] = {0, 0, 0, 0, 0.4, 1, 1, 1, 1};
  kxArray<kxBound> chain(1);
  chain[0].Insert(kxCurve().Nurbs(3, 5, knots, points, 0, 0), -1);
  chain[0].Insert(kxCurve().Compo(5, knots, points, 0, 0).Move(points[4]), -1);
  chain[0].Insert(kxCurve().Line(2 * points[4], kxVector(9, 9, 9), 0.0), -1);
  return kx_World->CsOp()->Generate(chain, 0, kxCsAll, nullptr)[0]->Shl();
}

// A new current model with a history.
inline kxModel* Make() {
  kxModel* const model = Euler()->GenMdl(kxMdlHistory);
  Euler()->ChgMdl(model);
  Step(model, [] { Body({EditedPart()}); });
  Step(model, [] {
    const kxCurve wavy = part::Bezier({4, 0, 0}, {6, 0, 1}, {3, 0, 2}, {5, 0, 3});
    kxShell* const top = Sheet(part::TopSurface());
    kxShell* const copy = Euler()->CpyShl(top);
    Euler()->MvShl(copy, kxVector(0, 0, 30));
    Body({top, copy, Sheet(part::TopSurface(), kxSurface()), Wire()});
    Body({Sheet(Revolved(part::Straight({3, 0, 0}, {5, 0, 4}))), Sheet(Revolved(Arc({5, 0, 0}, {}, 1))),
          Sheet(Revolved(Arc({7, 0, 0}, {5, 0, 0}, 1))), Sheet(Revolved(wavy)),
          Sheet(Revolved(wavy).Trans(kxMatrix().Scale(1, 2, 1)))});
  });
  Step(model, [model] {
    const kxPtr<kxAtData> colour = new kxAtDouble("F+Colour");
    kx_World->RegAttr(colour->Instance());
    const double red[] = {1, 0, 0};
    colour->SetData(red, 3);
    model->TopShl()->TopFc()->SetAttr(colour, 0);
  });
  return model;
}

}  // namespace sample
