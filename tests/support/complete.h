// Gives a shell the geometry that it lacks, through the basic operations: different positions for its
// vertices, and curves and surfaces that are built on demand.
#pragma once

#include <memory>

#include "basic/kxBasic.h"
#include "curve/kxCurve.h"
#include "curve/kxPoint.h"
#include "element/kxWorld.h"
#include "support/failing_heap.h"
#include "surface/kxSurface.h"

template <class T, class Carrier>
void GiveGeometry(std::unique_ptr<T> handle, void (kxBasic::*make)(T*, kxModel*),
                  void (kxBasic::*tie)(Carrier*, T*), Carrier* carrier) {
  kxBasic* const basic = kx_World->Basic();
  (basic->*make)(handle.get(), carrier->PrMdl());
  (basic->*tie)(carrier, handle.release());
}

inline void Complete(const kxShell* shell) {
  const CalmHeap calm;
  for (kxVertex* v = shell->TopVx(); v; v = v->NextVx()) {
    if (v->VxPt()) continue;
    const int id = v->ElID();
    kxPtData* const position = new kxPtData(id % 7, id % 5, 0.5 * id);
    GiveGeometry(std::make_unique<kxPoint>(position, v->PrMdl()->MdlTol()), &kxBasic::Mpt, &kxBasic::Tpt3, v);
  }
  for (kxEdge* e = shell->TopEd(); e; e = e->NextEd())
    if (!e->EdCv()) GiveGeometry(std::make_unique<kxCurve>(), &kxBasic::Mcv, &kxBasic::Tcv3, e);
  for (kxFace* f = shell->TopFc(); f; f = f->NextFc())
    if (!f->FcSf()) GiveGeometry(std::make_unique<kxSurface>(), &kxBasic::Msf, &kxBasic::Tsf3, f);
}
