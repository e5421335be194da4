#include "curve/kxCvSeq.h"

#include "element/kxShell.h"

// The number of edges that meet in a vertex of a wire.
static int Valence(const kxVertex* vertex) {
  const kxHalf* first = vertex->VxHf();
  kxAssert(first != nullptr);
  if (!first->HfEd()) return 0;
  int edges = 0;
  const kxHalf* half = first;
  do {
    kxAssert(half && half->HfEd() && !half->HfLp()->LpFc()->FcSf());
    ++edges;
    const kxHalf* mate = half->MateHf();
    kxAssert(mate != nullptr);
    half = mate->NextHf();
  } while (half != first);
  return edges;
}

kxCsStat kxCvSeq::CsStat(kxArray<kxPoint*>* ends, kxArray<kxPoint*>* branches,
                         kxArray<kxPoint*>* isolated) const {
  for (kxArray<kxPoint*>* list : {ends, branches, isolated}) {
    if (list) list->Clear();
  }
  const bool listing = ends || branches || isolated;
  const kxShell* shell = ReqShl();
  if (!shell->TopEd()) return kxCsOpen;

  bool irregular = false;
  for (const kxFace* face = shell->TopFc(); face && !irregular; face = face->NextFc()) {
    kxAssert(!face->FcSf());
    irregular = face->TopLp() != face->EndLp();
  }
  int endNum = 0;
  int branchNum = 0;
  for (const kxVertex* vertex = shell->TopVx(); vertex; vertex = vertex->NextVx()) {
    if (irregular && !listing) return kxCsIrregular;
    const int edges = Valence(vertex);
    if (edges == 2) continue;
    kxArray<kxPoint*>* list = edges == 0 ? isolated : edges == 1 ? ends : branches;
    if (list) list->Insert(vertex->VxPt(), -1);
    irregular |= edges == 0;
    endNum += edges == 1;
    branchNum += edges > 2;
  }
  if (irregular) return kxCsIrregular;
  if (branchNum > 0) return kxCsBranched;
  if (endNum == 0) return kxCsClosed;
  kxAssert(endNum == 2);
  return kxCsOpen;
}
