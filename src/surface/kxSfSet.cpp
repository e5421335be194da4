#include "surface/kxSfSet.h"

#include "element/kxShell.h"

kxSsStat kxSfSet::SsStat(kxArray<kxPoint*>* pinchPoints, kxArray<kxPoint*>* loosePoints,
                         kxArray<kxCurve*>* freeCurves) const {
  const kxShell* const shell = ReqShl();
  if (pinchPoints) pinchPoints->Clear();
  if (loosePoints) loosePoints->Clear();
  if (freeCurves) freeCurves->Clear();

  const auto add = [](auto* list, auto* geometry) {
    if (list && geometry) list->Insert(geometry, -1);
  };
  const auto hasSurface = [](const kxHalf* half) { return half->HfLp()->LpFc()->FcSf() != nullptr; };

  if (!shell->TopEd()) {
    for (const kxVertex* vertex = loosePoints ? shell->TopVx() : nullptr; vertex; vertex = vertex->NextVx()) {
      if (!vertex->VxHf()->HfEd()) add(loosePoints, vertex->VxPt());
    }
    return kxSsIrregular;
  }

  // Without a list the first irregular place decides.
  const bool wantsList = pinchPoints || loosePoints || freeCurves;
  bool irregular = false;
  for (const kxFace* face = shell->TopFc(); face && !irregular; face = face->NextFc()) {
    irregular = !face->FcSf() && face->TopLp() != face->EndLp();
  }
  if (irregular && !wantsList) return kxSsIrregular;

  int boundaryEdges = 0;
  for (const kxEdge* edge = shell->TopEd(); edge; edge = edge->NextEd()) {
    const int surfaces = hasSurface(edge->LfHf()) + hasSurface(edge->RtHf());
    if (surfaces == 1) ++boundaryEdges;
    if (surfaces > 0) continue;
    if (!wantsList) return kxSsIrregular;
    add(freeCurves, edge->EdCv());
    irregular = true;
  }

  int pinchVertices = 0;
  for (const kxVertex* vertex = shell->TopVx(); vertex; vertex = vertex->NextVx()) {
    int gaps = 0;  // openings between the sheets around the vertex
    const kxHalf* half = vertex->VxHf();
    do {
      if (!half->HfEd()) {
        if (!wantsList) return kxSsIrregular;
        add(loosePoints, vertex->VxPt());
        irregular = true;
        break;
      }
      const kxHalf* const mate = half->MateHf();
      kxAssert(mate != nullptr);
      gaps += !hasSurface(half) && hasSurface(mate);
      half = mate->NextHf();
    } while (half != vertex->VxHf());
    if (gaps < 2) continue;
    ++pinchVertices;
    add(pinchPoints, vertex->VxPt());
  }

  if (irregular) return kxSsIrregular;
  if (!pinchVertices) return boundaryEdges ? kxSsOpen : kxSsClosed;
  kxAssert(boundaryEdges > 0);
  return kxSsPinched;
}
