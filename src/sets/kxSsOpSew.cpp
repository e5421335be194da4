// Sewing sheets together. The rim of a sheet consists of edges with a surface on one side only; their other,
// open halves bound faces without surface. Two open halves over one curve are zipped: their ends are joined,
// which leaves an empty face between them, and that face is killed with one of the edges.
//
//      a's sheet              a's sheet             a's sheet
//    o-----a---->o          /----a--->\           o-----------o
//                    =>    o           o    =>      b's sheet
//    o<----b-----o          \<---b----/
//      b's sheet              b's sheet
#include "euler/kxEuler.h"
#include "sets/kxChain.h"
#include "sets/kxCsOp.h"
#include "surface/kxSfSet.h"

namespace {

// In Eps1, how far from the place where two ends meet a vertex and the ends of its curves may stay. Together
// they keep every curve within Eps1 of the joined vertex.
constexpr double vertexPlay = 0.25;
constexpr double curvePlay = 0.5;

bool IsOpen(const kxHalf* half) { return !half->HfLp()->LpFc()->FcSf(); }
kxHalf* OpenHalf(const kxEdge* edge) { return IsOpen(edge->LfHf()) ? edge->LfHf() : edge->RtHf(); }
bool IsLeft(const kxHalf* half) { return half == half->HfEd()->LfHf(); }
kxShell* ShellOf(const kxHalf* half) { return half->HfVx()->VxShl(); }

double evalEdEPnts(const kxEdge* edge) {
  const kxVector sum = kxPosition(edge->LfHf()->HfVx()) + kxPosition(edge->RtHf()->HfVx());
  return sum.X() + sum.Y() + sum.Z();
}

// In the order of a sweep through space.
kxList<kxEdge*> RimEdges(const kxArray<kxShell*>& shells) {
  kxList<kxEdge*> rim;
  for (const kxShell* shell : shells) {
    kxAssert(shell->ShlSs() && shell->ShlSs()->SsType() == shells[0]->ShlSs()->SsType());
    kxRing::ForEach(shell->TopEd(), [&](kxEdge* edge) {
      if (IsOpen(edge->LfHf()) != IsOpen(edge->RtHf())) rim.push_back(edge);
    });
  }
  kxSortByKey(rim, evalEdEPnts);
  return rim;
}

// The open halves over each curve.
class Partners {
 public:
  void Add(kxHalf* half, const kxCvData* curve, bool isReversed) {
    const auto [entry, isNew] = index_.try_emplace(curve, uses_.size());
    if (isNew) uses_.emplace_back();
    Use& use = uses_[entry->second];
    if (use.count < 2) use.halves[use.count] = half;
    ++use.count;
    use.sense += IsLeft(half) != isReversed ? 1 : -1;
  }

  bool IsCrowded() const {
    return std::ranges::any_of(uses_, [](const Use& use) { return use.count > 2; });
  }
  // The first or the second half of each pair.
  kxArray<kxHalf*> Halves(int which) const {
    kxList<kxHalf*> halves;
    for (const Use& use : uses_) {
      if (use.count == 2 && use.sense == 0) halves.push_back(use.halves[which]);
    }
    return kxToArray(halves);
  }

 private:
  struct Use {
    kxHalf* halves[2] = {};
    int count = 0;
    int sense = 0;  // the halves that run with the curve's data, less those that run against it
  };
  kxList<Use> uses_;
  kxMap<const kxCvData*, std::size_t> index_;
};

// Where the start of a and the end of b are to meet.
kxVector calcGluePos(const kxHalf* a, const kxHalf* b) {
  return (kxPosition(a->HfVx()) + kxPosition(b->NextHf()->HfVx())) * 0.5;
}

bool IsSnug(const kxVertex* vertex, const kxVector& place) {
  const double eps = kxCurEps().Eps1();
  if (!kxPosition(vertex).IsSame(place, vertexPlay * eps)) return false;
  const kxHalf* half = vertex->VxHf();
  do {
    const kxCurve* const curve = half->HfEd()->EdCv();
    if (curve->CvData() && !place.IsSame(IsLeft(half) ? curve->StrPnt() : curve->EndPnt(), curvePlay * eps))
      return false;
    half = half->MateHf()->NextHf();
  } while (half != vertex->VxHf());
  return true;
}

// Brings the ends of two halves together, midway. When one of them is closed, all ends meet in one place.
void Snap(const kxHalf* a, const kxHalf* b) {
  kxVertex* const ends[2][2] = {{a->HfVx(), b->NextHf()->HfVx()}, {a->NextHf()->HfVx(), b->HfVx()}};
  kxVector places[2] = {calcGluePos(a, b), calcGluePos(b, a)};
  const auto isClosed = [&](int sheet) {
    return kxPosition(ends[0][sheet]).IsSame(kxPosition(ends[1][sheet]), kxCurEps().Eps1());
  };
  if (isClosed(0) || isClosed(1)) places[0] = places[1] = (places[0] + places[1]) * 0.5;
  for (int end = 0; end < 2; ++end) {
    for (kxVertex* vertex : ends[end]) {
      if (!IsSnug(vertex, places[end])) kxMoveVertex(vertex, places[end]);
    }
  }
}

// Makes each ring of an empty face a face of its own. One that takes a shell along goes back into another
// empty face; without one, its shell is added to the list.
void ClearRings(kxFace* face, kxArray<int>* shellIds) {
  kxEuler* const euler = kx_World->Euler();
  while (face->TopLp() != face->EndLp()) {
    kxLoop* const ring = face->OutLp()->RingLp();
    euler->Mfkrh(ring);
    const kxShell* const shell = ring->LpFc()->FcShl();
    if (shell == face->FcShl()) continue;
    kxFace* other = face->FcShl()->TopFc();
    while (other && (other == face || other->FcSf())) other = other->NextFc();
    if (other) {
      euler->Kfmrh(other, ring);
    } else {
      shellIds->Insert(shell->ElID(), -1);
    }
  }
}

// a keeps its edge, its vertices and its shell.
void Zip(kxHalf* a, kxHalf* b, kxArray<int>* shellIds) {
  Snap(a, b);
  if (b->NextHf() != a) kxJoinVertices(a, b->NextHf(), ShellOf(a));
  if (a->NextHf() != b) kxJoinVertices(a->NextHf(), b, ShellOf(a));
  kxAssert(a->NextHf() == b && b->NextHf() == a);

  kxEuler* const euler = kx_World->Euler();
  kxFace* const between = b->HfLp()->LpFc();
  ClearRings(between, shellIds);
  // Gaps were closed in each sheet on its own, so the two curves may have come to differ.
  if (!between->IsDegen()) euler->Xcv(b->HfEd(), (IsLeft(b) ? a->MateHf() : a)->Curve3D());
  euler->Kef(b->MateHf(), b, nullptr);
}

// Whether shell b is to receive shell a: the first shell always does, else the one with more faces, since
// every element of the other is touched.
bool Receives(const kxShell* b, const kxShell* a, int firstId) {
  if (a == b || a->ElID() == firstId) return false;
  return b->ElID() == firstId || kxEndsFirst(a->TopFc(), b->TopFc(), &kxFace::NextFc);
}

}  // namespace

kxArray<kxShell*> kxSsOp0::GlueSfShl(const kxArray<kxShell*>& shells, double tol, kxBool firstMode,
                                     kxBool secondMode, kxBool shared, kxBool, const char* attrName,
                                     kxBool* cleared, kxBool* isCrowded, const Sides* sides) {
  if (cleared) *cleared = kxFalse;
  if (isCrowded) *isCrowded = kxFalse;
  kxAssert(tol >= kxCurEps().Eps1());
  kxAssert(!(firstMode && (secondMode || shared)) && !(attrName && (firstMode || secondMode || shared)));
  const kxList<kxEdge*> rim = RimEdges(shells);
  if (rim.empty() || !shared) return shells.Copy();

  Partners partners;
  for (const kxEdge* edge : rim) {
    Side side = {edge->EdCv()->CvData(), edge->EdCv()->TstDir() != 0};
    if (!side.data) continue;
    if (sides && sides->contains(edge->ElID())) side = sides->at(edge->ElID());
    partners.Add(OpenHalf(edge), side.data, side.isReversed);
  }
  if (isCrowded) *isCrowded = partners.IsCrowded();

  kxArray<kxHalf*> first = partners.Halves(0), second = partners.Halves(1);
  kxAssert(!secondMode || first.Size() == 0);
  kxArray<kxBool> flags;
  kxArray<int> ids = kxShellIds(shells);
  return GlueHfPair(first, second, flags, tol, attrName, nullptr, kxFalse, kxFalse, &ids);
}

kxArray<kxShell*> kxSsOp0::GlueHfPair(kxArray<kxHalf*>& first, kxArray<kxHalf*>& second,
                                      kxArray<kxBool>& flags, double, const char*, const char*, kxBool,
                                      kxBool, kxArray<int>* shellIds) {
  kxAssert(shellIds && second.Size() == first.Size() && (flags.Size() == 0 || flags.Size() == first.Size()));
  const int firstId = shellIds->Size() ? (*shellIds)[0] : 0;
  for (int i = 0; i < first.Size(); ++i) {
    kxHalf *a = first[i], *b = second[i];
    kxAssert(a && b && IsOpen(a) && IsOpen(b));
    if (Receives(ShellOf(b), ShellOf(a), firstId)) std::swap(a, b);
    Zip(a, b, shellIds);
  }
  return kxShellsLeft(*shellIds);
}
