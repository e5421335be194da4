// Surface sets.
#pragma once

#include "curve/kxGmSet.h"

class kxCurve;
class kxPoint;

// How the faces of a shell that carry surfaces hang together: a closed skin, a sheet with a boundary, or one
// that touches itself in some of its boundary's vertices.
enum kxSsStat : int { kxSsIrregular = -1, kxSsClosed = 0, kxSsOpen = 1, kxSsPinched = 2 };

// The faces of a shell as a set of surfaces: a sheet or a skin, as opposed to a solid.
class kxSfSet final : public kxGmSet {
  KX_EDITORS
 public:
  kxElType ElType() const override { return kxElSfSet; }

  kxSsType SsType() const { return static_cast<kxSsType>(Kind()); }
  kxShell* SsShl() const { return Shl(); }
  kxModel* SsMdl() const { return PrMdl(); }
  kxSfSet* NextSs() const { return static_cast<kxSfSet*>(Next()); }
  kxSfSet* PrevSs() const { return static_cast<kxSfSet*>(Prev()); }

  // Also lists, where asked, the points of pinched and of isolated vertices, and the curves of edges without
  // surface on either side.
  kxSsStat SsStat(kxArray<kxPoint*>* pinchPoints, kxArray<kxPoint*>* loosePoints,
                  kxArray<kxCurve*>* freeCurves) const;

 protected:
  kxSfSet() : kxGmSet(kxElSfSet) {}
};
