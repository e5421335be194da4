// Walks over the geometry of a model.
#pragma once

#include "element/kxModel.h"

// The order of a model's points, curves or surfaces: shell by shell, those of a shell's vertices, edges or
// faces as they stand in its ring. Carriers without geometry, and shells without carriers, are passed over.
template <class Carrier, class Handle>
struct kxMdlOrder {
  using Step = Carrier* (Carrier::*)() const;
  using End = Carrier* (kxShell::*)() const;

  kxShell* (Carrier::*shell)() const;
  Handle* (Carrier::*handle)() const;
  Step next, prev;
  End top, end;

  Handle* Next(const Carrier* from) const { return Walk(from, next, top, &kxShell::NextShl); }
  Handle* Prev(const Carrier* from) const { return Walk(from, prev, end, &kxShell::PrevShl); }

 private:
  Handle* Walk(const Carrier* from, Step step, End first, kxShell* (kxShell::*nextShell)() const) const {
    const kxShell* s = (from->*shell)();
    const Carrier* at = (from->*step)();
    for (;;) {
      for (; at; at = (at->*step)()) {
        if (Handle* found = (at->*handle)()) return found;
      }
      s = (s->*nextShell)();
      if (!s) return nullptr;
      at = (s->*first)();
    }
  }
};

inline constexpr kxMdlOrder<kxVertex, kxPoint> kxPointOrder{&kxVertex::VxShl,  &kxVertex::VxPt,
                                                            &kxVertex::NextVx, &kxVertex::PrevVx,
                                                            &kxShell::TopVx,   &kxShell::EndVx};
inline constexpr kxMdlOrder<kxEdge, kxCurve> kxCurveOrder{&kxEdge::EdShl,  &kxEdge::EdCv,   &kxEdge::NextEd,
                                                          &kxEdge::PrevEd, &kxShell::TopEd, &kxShell::EndEd};
inline constexpr kxMdlOrder<kxFace, kxSurface> kxSurfaceOrder{
    &kxFace::FcShl, &kxFace::FcSf, &kxFace::NextFc, &kxFace::PrevFc, &kxShell::TopFc, &kxShell::EndFc};
