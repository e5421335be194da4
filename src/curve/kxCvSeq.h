// Curve sets.
#pragma once

#include "curve/kxGmSet.h"

class kxPoint;

// How the edges of a wire hang together.
enum kxCsStat : int { kxCsIrregular = -1, kxCsClosed = 0, kxCsOpen = 1, kxCsBranched = 2 };

// The edges of a shell as a set of curves: a wire.
class kxCvSeq final : public kxGmSet {
  KX_EDITORS
 public:
  kxElType ElType() const override { return kxElCvSeq; }

  kxCsType CsType() const { return static_cast<kxCsType>(Kind()); }
  kxShell* CsShl() const { return Shl(); }
  kxModel* CsMdl() const { return PrMdl(); }
  kxCvSeq* NextCs() const { return static_cast<kxCvSeq*>(Next()); }
  kxCvSeq* PrevCs() const { return static_cast<kxCvSeq*>(Prev()); }

  // Also lists, where asked, the points of the wire's ends, branches and isolated vertices.
  kxCsStat CsStat(kxArray<kxPoint*>* ends, kxArray<kxPoint*>* branches, kxArray<kxPoint*>* isolated) const;

 protected:
  kxCvSeq() : kxGmSet(kxElCvSeq) {}
};
