// A world in which bounds become faces.
#pragma once

#include "basic/kxBasic.h"
#include "support/at.h"
#include "support/bounds.h"
#include "support/by_hand.h"
#include "support/maths.h"
#include "support/raised.h"
#include "support/world.h"
#include "surface/kxSfLib.h"

using ByHand = kxTestAccess::ByHand;

inline constexpr kxVector x(1, 0, 0), y(0, 1, 0), z(0, 0, 1);
inline constexpr double pi = std::numbers::pi;

// Some rigid motion.
inline kxVector Turned(kxVector v) { return v.Rotate({0.36, 0.48, 0.8}, 2.1); }
inline kxVector Placed(const kxVector& p) { return Turned(p) + kxVector(30, -20, 7); }
inline kxBound Placed(const kxBound& bound) {
  const kxBound placed = bound.Copy();
  for (int i = 0; i < bound.Size(); ++i)
    placed[i].Rotate({}, {0.36, 0.48, 0.8}, 2.1).Move(Placed(kxVector()));
  return placed;
}

// An exact arc in pieces of at most an eighth of a turn.
inline kxCurve Arc(const kxVector& start, const kxVector& point, const kxVector& axis, double angle) {
  const kxDoubleAry angles(static_cast<int>(std::ceil(angle / (pi / 4))));
  for (double& part : angles) part = angle / angles.Size();
  kxCurve arc = kxCurve().Circ(start, point, axis, angles, 0.0, 0.0);
  EXPECT_TRUE(arc.CvData()->TstCrc() || arc.SetCano(1e-3));
  return arc;
}

inline kxVector NormalAt(const kxSurface& surface, double u, double v) {
  kxVector normal;
  surface.PosDrv(u, v, nullptr, nullptr, nullptr, &normal);
  return normal;
}

// The largest distance between the surface and the sheet, at equal parameters.
inline double Gap(const kxSurface& surface, const test::Sheet& sheet) {
  double gap = 0;
  for (const double u : test::Even(7)) {
    for (const double v : test::Even(7)) {
      const double distance = (At(surface, u, v) - sheet(u, v)).Length();
      if (!(distance <= gap)) gap = distance;
    }
  }
  return gap;
}

class FacesTest : public WorldTest {
 protected:
  explicit FacesTest(kxGeom* geom = new kxGeom1) : WorldTest(geom), model(ByHand::Model()) {
    kx_World->Basic()->ChgMdl(model);
  }
  ~FacesTest() override { ByHand::Delete(model); }

  // The front of a lamina within the bound, with an Auto surface. Its lines become Auto curves.
  kxFace* Face(const kxBound& bound, kxSsType kind = kxSsAll) {
    test::Points corners;
    for (int i = 0; i < bound.Size(); ++i) corners.push_back(bound[i].StrPnt());
    kxShell* const shell = ByHand::Lamina(model, corners);
    ByHand::Give<kxSfSet>(shell, kind);
    for (kxFace* face = shell->TopFc(); face; face = face->NextFc()) ByHand::Cover(face, kxSurface());
    kxFace* const front = shell->TopFc()->NextFc();
    const kxHalf* half = front->OutLp()->LpHf();
    for (int i = 0; i < bound.Size(); ++i, half = half->NextHf()) {
      if (bound[i].CvType() != kxCvIsLine)
        ByHand::Bend(half->HfEd(), bound[i].Copy().NoList(model->MdlTol()));
    }
    return front;
  }
  static kxFace* Back(const kxFace* front) { return front->FcShl()->TopFc(); }
  static void AddLoneVertex(kxFace* face, const kxVector& position) {
    kxVertex* const vertex = ByHand::Make<kxVertex>(face->FcShl());
    ByHand::Place(vertex, position);
    ByHand::Half(ByHand::Make<kxLoop>(face), vertex);
  }

  kxModel* const model;
};
