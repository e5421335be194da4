#include "basic/kxShellDraft.h"

#include <climits>

#include "curve/kxCurve.h"
#include "curve/kxPoint.h"
#include "surface/kxSurface.h"

using ShellDraft = kxEdit::ShellDraft;

ShellDraft::ShellDraft(kxModel* model) : model_(model), topShell_(model->topShell_), maxIDs_(model->maxIDs_) {
  kxAssert(!model->history_);
}

// Halves may still be without a loop, so they go with their edges.
ShellDraft::~ShellDraft() noexcept(false) {
  if (!shell_) return;
  if (kxEdge* edge = shell_->topEdge_) {
    do {
      for (kxHalf** half : {&edge->left_, &edge->right_})
        if (*half) Delete(model_, std::exchange(*half, nullptr));
    } while ((edge = edge->next_) != shell_->topEdge_);
  }
  if (kxFace* face = shell_->topFace_) {
    do {
      if (face->top_) face->top_->half_ = nullptr;
    } while ((face = face->next_) != shell_->topFace_);
  }
  delShl(shell_, kxFalse);
  model_->topShell_ = topShell_;
  model_->maxIDs_ = maxIDs_;
}

void ShellDraft::Reserve(std::int64_t elements) {
  if (elements > INT_MAX) kxErrNoMemory().Throw(__FILE__, __LINE__);
  model_->hash_->Rehash(kxFalse, nullptr, nullptr, static_cast<int>(elements));
  isReserved_ = true;
}

template <class T>
T* ShellDraft::Enter(T* element) {
  if (!isReserved_) {
    Register(model_, element);
    return element;
  }
  int& max = model_->MaxID_(element->ElType());
  if (max == INT_MAX) kxErrOverflow().Throw(__FILE__, __LINE__);
  element->SetID(max + 1);
  model_->hash_->Append(element);
  ++max;
  return element;
}

template <class Handle>
Handle* ShellDraft::Carry(kxElem* carrier, Handle*& slot, Handle* handle) {
  slot = handle;
  handle->owner_ = carrier;
  handle->SetFlag(Handle::carriedBit);
  return Enter(handle);
}

kxShell* ShellDraft::Open() {
  shell_ = AtEnd(model_->topShell_, [this] { return new kxShell(model_); });
  return Enter(shell_);
}

kxVertex* ShellDraft::AddVertex(const kxVector& position) {
  kxVertex* const vertex = Enter(new kxVertex(shell_));
  kxPoint* const point = new kxPoint(new kxPtData(position, kxSpModel), 0.0);
  point->tol_ = model_->tolerance_;
  point->Link();
  Carry(vertex, vertex->point_, point);
  Enter(static_cast<kxPtData*>(point->data_));
  return vertex;
}

kxEdge* ShellDraft::AddEdge() {
  kxEdge* const edge = Enter(new kxEdge(shell_));
  for (kxHalf** half : {&edge->left_, &edge->right_}) {
    *half = new kxHalf;
    (*half)->edge_ = edge;
    Enter(*half);
  }
  Carry(edge, edge->curve_, new kxCurve)->SetAuto();
  return edge;
}

kxFace* ShellDraft::AddFace() {
  kxFace* const face = Enter(new kxFace(shell_));
  face->outer_ = Enter(new kxLoop(face));
  return face;
}

kxSurface* ShellDraft::Cover(kxFace* face) {
  kxSurface* const surface = Carry(face, face->surface_, new kxSurface);
  surface->SetFlag(kxSurface::autoBit);
  return surface;
}
