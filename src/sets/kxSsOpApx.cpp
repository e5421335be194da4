// The entries of the approximation: which curves and faces it takes on, and with what tolerance.
#include <algorithm>

#include "euler/kxEuler.h"
#include "sets/kxApx.h"
#include "sets/kxChain.h"
#include "sets/kxCsOp.h"

namespace {

// The tolerance, capped by the width of a face's surface: the distance from the middle of a side to the
// opposite side. Poles and seams don't count.
double calcFcDist(const kxFace* face, double tol) {
  const kxSurface& surface = *face->FcSf();
  double width = tol;
  for (const int side : {0, 3, 1, 2}) {
    const kxCurve opposite = kxBorder(surface, side ^ 1);
    if (opposite.IsDegen(nullptr, 0)) continue;
    kxVector middle;
    kxBorder(surface, side).PosDrv(0.5, &middle, nullptr, nullptr);
    double distance;
    if (!opposite.ProjPnt(middle, nullptr, nullptr, &distance, kxTrue, width, kxFalse, 0.5)) continue;
    if (distance > kxCurEps().Eps1()) {
      width = distance;
    } else if (!kxIsClosed(surface, 1 - side / 2)) {
      return distance;
    }
  }
  return width;
}

bool HasPole(const kxSurface& surface) {
  return std::ranges::any_of(std::array{kxPrmV0, kxPrmU1, kxPrmV1, kxPrmU0},
                             [&](kxPrmType side) { return surface.IsDegen(side, nullptr, 0); });
}

kxArray<kxVector> Corners(const kxLoop* loop) {
  kxAssert(loop != nullptr);
  kxList<kxVector> corners;
  const kxHalf* half = loop->LpHf();
  do corners.push_back(kxPosition(half->HfVx()));
  while ((half = half->NextHf()) != loop->LpHf());
  return kxToArray(corners);
}

// The surface that a face is to get; its own when there is no simpler, empty when none fits its boundary.
kxSurface SimplerSurface(const kxFace* face, double tol, bool plainNodes, bool divide) {
  const kxSurface& given = *face->FcSf();
  const kxArray<kxVector> corners = Corners(face->OutLp());
  kxSurface whole = apxCompoSf(
      given, {.tol = tol, .plainNodes = plainNodes, .round = true, .flat = true, .corners = &corners});
  if (!whole.SfData()) {
    whole = given;
  } else if (given.TstNorm()) {
    whole = whole.RevNorm();
  }
  return divCompoSf(whole, given, face->Bound(kxFalse, kxExtNone), tol, divide, true);
}

}  // namespace

kxCurve kxSsOp1::ApxCv(const kxCurve& curve, double tol, kxBool plainNodes) {
  if (curve.CvType() != kxCvIsComposite || curve.SpType() != kxSpModel || curve.IsCano(nullptr, nullptr, 1))
    return curve;
  const kxCurve simpler = apxCompoCv(curve, {.tol = kxWorkingTol(tol), .plainNodes = plainNodes != 0});
  return simpler.CvData() ? simpler : curve;
}

kxBool kxSsOp1::ApxSf(kxSurface* surface, double tol, kxBool plainNodes, kxBool, kxBool divide) {
  kxAssert(surface != nullptr);
  return mainSfApprox(surface, kxWorkingTol(tol), plainNodes, divide);
}

kxBool kxSsOp1::mainSfApprox(kxSurface* surface, double tol, kxBool plainNodes, kxBool divide) {
  const kxSfType type = surface->SfData() ? surface->SfType() : kxSfNone;
  if (type == kxSfIsNurbs) return kxFalse;
  chkDepSf(surface, kxSsAll);
  if (type != kxSfIsComposite || surface->IsCano(nullptr, nullptr, 1)) return kxFalse;

  // Beside a pole the surface may seem narrower than it is, so there the full tolerance gets a second try.
  kxFace* const face = surface->SfFc();
  const double capped = kxWorkingTol(calcFcDist(face, tol));
  kxSurface simpler = SimplerSurface(face, capped, plainNodes, divide);
  if (!simpler.SfData() && capped < tol && HasPole(*surface))
    simpler = SimplerSurface(face, tol, plainNodes, divide);

  if (!simpler.SfData() || simpler.SfData() == surface->SfData()) return kxFalse;
  kx_World->Euler()->Xsf(face, simpler);
  return kxTrue;
}
