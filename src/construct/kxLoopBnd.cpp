// The boundaries of loops and faces.
#include "construct/kxLoopBnd.h"

#include "construct/kxBoundSides.h"
#include "element/kxAtData.h"
#include "element/kxAtNames.h"
#include "element/kxModel.h"
#include "element/kxShell.h"
#include "platform/trace.h"
#include "surface/kxSfSet.h"

namespace {

// What a host has noted on an edge for the sampling of its curve; the sampling sees only the curve's data.
constexpr const char* samplingNote = "_%NpCvTs";

constexpr kxVector noCoord(0, 0, 1);  // the texture coordinate of a half that has none

bool HasEdges(const kxLoop& loop) { return loop.LpHf() && loop.LpHf()->HfEd(); }

int CountHalves(const kxLoop& loop) {
  int count = 0;
  const kxHalf* half = loop.LpHf();
  do {
    ++count;
    half = half->NextHf();
    if (!half) kxErrNoMemory().Throw(__FILE__, __LINE__);
  } while (half != loop.LpHf());
  return count;
}

void MirrorSamplingNote(const kxEdge& edge, kxCvData& data) {
  if (const kxPtr<kxAtData> note = edge.GetAttr(samplingNote)) {
    data.SetAttr(note, 0);
  } else if (data.GetAttr(samplingNote)) {
    data.DelAttr(samplingNote, 0);
  }
}

// Null when the half has no such attribute.
const kxVector* VectorOf(const kxHalf& half, const char* name) {
  const kxPtr<kxAtData> attribute = half.GetAttr(name);
  if (!attribute) return nullptr;
  kxAssert(attribute->AtSize() == 1 && dynamic_cast<const kxAtVector*>(&*attribute));
  return static_cast<const kxVector*>(attribute->AtData());
}

kxVector CoordOf(const kxHalf& half) {
  const kxVector* const stored = VectorOf(half, KX_ATNM_H_TXTCRD);
  if (!stored) return noCoord;
  kxAssert(stored->Z() == 0 || stored->Z() == -1);
  return {stored->X(), stored->Y(), 0};
}

kxVector ColorOf(const kxHalf& half) {
  const kxVector* const stored = VectorOf(half, KX_ATNM_H_PNTCOL);
  return stored ? *stored : kxVector();
}

}  // namespace

kxBound kxLoop::Bound(kxBool cross, kxExtType ext) const {
  kxAssert(half_ != nullptr);
  if (!HasEdges(*this)) return kxBound();
  if (face_->FcSf()) {
    kxAssert(face_->FcShl()->ShlSs() != nullptr);
  } else {
    cross = kxFalse;
    ext = kxExtNone;
  }
  kxVector normal;
  if (ext & kxExtNormal) {
    kxAssert(face_->OutLp() != nullptr);
    normal = face_->OutLp()->LpNorm(nullptr, nullptr);
  }

  kxBound bound(CountHalves(*this), ext);
  const kxHalf* half = half_;
  for (int i = 0; i < bound.Size(); ++i, half = half->NextHf()) {
    bound[i] = half->Curve3D();
    kxAssert(bound[i].CvData() != nullptr);
    MirrorSamplingNote(*half->HfEd(), *bound[i].CvData());
    if (ext & kxExtNormal) bound.PntNorm(i) = normal;
    if (ext & kxExtCoord) bound.Coord(i) = CoordOf(*half);
    if (ext & kxExtColor) bound.Color(i) = ColorOf(*half);
  }
  if (cross) kxLoopBnd(this).AddCBDToBnd(bound);
  return bound;
}

kxArray<kxBound> kxFace::Bound(kxBool cross, kxExtType ext) const {
  kxAssert(outer_ != nullptr);
  const auto isHole = [this](const kxLoop* loop) { return loop != outer_ && HasEdges(*loop); };
  int count = 1;
  for (const kxLoop* loop = top_; loop; loop = loop->NextLp()) count += isHole(loop);

  kxArray<kxBound> bounds(count);
  kxBound* next = bounds.begin();
  *next++ = outer_->Bound(cross, ext);
  for (const kxLoop* loop = top_; loop; loop = loop->NextLp()) {
    if (isHole(loop)) *next++ = loop->Bound(cross, ext);
  }
  return bounds;
}

void kxLoopBnd::AddCBDToBnd(kxBound& bound) const {
  if (!loop_) kxErrNoMemory().Throw(__FILE__, __LINE__);
  kxAssert(HasEdges(*loop_) && CountHalves(*loop_) == bound.Size());
  const kxSfSet* const set = loop_->LpFc()->FcShl()->ShlSs();
  if (!set || set->SsType() != kxSsAll) return;

  const kxList<kxSideRun> runs = splitBndAtCorner(bound, findBndCorner(bound));
  if (runs.empty()) return;
  for (int i = 0; i < bound.Size(); ++i) kxAssert(!bound.Cross(i).CvData());
  bndWithCBD(bound, runs, loop_->PrMdl()->MdlTol());
}

kxDoubleAry kxEdSeq::PrmSeq() const {
  kxBound chain(Size(), kxExtNone);
  for (int i = 0; i < Size(); ++i) {
    kxAssert((*this)[i] != nullptr);
    chain[i] = (*this)[i]->Curve3D();
  }
  return chain.PrmSeq(kxTrue);
}

kxEdSeq& kxEdSeq::Reverse() {
  NIMPGXOutput::GetOut() << "kxEdSeq::Reverse: no test case passes through this operation\n";
  for (const kxHalf* half : *this) kxAssert(half != nullptr);
  for (kxHalf*& half : *this) half = half->MateHf();
  kxPtrAry::Reverse();
  return *this;
}
