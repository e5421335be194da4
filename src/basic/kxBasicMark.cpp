// Moves the heads of rings and lists to a chosen element, so that the kill primitives accept it.
#include "basic/kxEdit.h"
#include "curve/kxCurve.h"
#include "curve/kxPoint.h"
#include "surface/kxSurface.h"

struct kxEdit::Mark {
  using Logger = void (kxHistory::*)(int, int);
  using SwapLogger = void (kxHistory::*)(int, int, kxBool);

  static kxModel* ModelOf(const kxShell* shell) {
    kxAssert(shell && shell->model_);
    return shell->model_;
  }

  template <class T>
  static T* Move(const kxModel* model, T*& head, T* element, Logger logger) {
    T* const former = Link(head);
    if (former != element) {
      if (kxHistory* const log = Log(model)) (log->*logger)(element->ElID(), former->ElID());
      head = element;
    }
    return former;
  }

  template <class T>
  static T* Move(const kxModel* model, T*& head, T* element, kxBool swap, SwapLogger logger) {
    T* const former = Link(head);
    if (former != element) {
      kxAssert(kxRing::IsSound(element) && kxRing::IsSound(former));
      if (kxHistory* const log = Log(model)) (log->*logger)(element->ElID(), former->ElID(), swap != 0);
      head = element;
      if (swap) Exchange(element, former);
    }
    return former;
  }

  // Two members of a ring take each other's place.
  template <class T>
  static void Exchange(T* a, T* b) {
    if (a->next_ == b && b->next_ == a) return;
    if (b->next_ == a) std::swap(a, b);
    T* const before = a->prev_;
    T* const after = b->next_;
    if (a->next_ == b) {
      Chain(before, b);
      Chain(b, a);
      Chain(a, after);
    } else {
      T* const afterA = a->next_;
      T* const beforeB = b->prev_;
      Chain(before, b);
      Chain(b, afterA);
      Chain(beforeB, a);
      Chain(a, after);
    }
  }
  template <class T>
  static void Chain(T* a, T* b) {
    a->next_ = b;
    b->prev_ = a;
  }

  // The first handle of the data that a registered handle shares.
  template <class T>
  static T* MoveData(T* handle, Logger logger) {
    kxModel* const model = handle->PrMdl();
    kxAssert(model && handle->data_->GmElem());
    T* const former = static_cast<T*>(handle->data_->GmElem());
    if (former != handle) {
      if (kxHistory* const log = Log(model)) (log->*logger)(handle->ElID(), former->ElID());
      handle->data_->SetGmElem(handle);
    }
    return former;
  }
};

using Mark = kxEdit::Mark;

kxGroup* kxBasic0::MrkGrp(kxGroup* group) {
  kxAssert(group && group->model_);
  return Mark::Move(group->model_, group->model_->topGroup_, group, &kxHistory::HMrkGrp);
}

kxShell* kxBasic0::MrkShl(kxShell* shell) {
  kxModel* const model = Mark::ModelOf(shell);
  return Mark::Move(model, model->topShell_, shell, &kxHistory::HMrkShl);
}

kxFace* kxBasic0::MrkFc(kxFace* face, kxBool swap) {
  kxAssert(face != nullptr);
  return Mark::Move(Mark::ModelOf(face->shell_), face->shell_->topFace_, face, swap, &kxHistory::HMrkFc);
}

kxEdge* kxBasic0::MrkEd(kxEdge* edge, kxBool swap) {
  kxAssert(edge != nullptr);
  return Mark::Move(Mark::ModelOf(edge->shell_), edge->shell_->topEdge_, edge, swap, &kxHistory::HMrkEd);
}

kxVertex* kxBasic0::MrkVx(kxVertex* vertex, kxBool swap) {
  kxAssert(vertex != nullptr);
  return Mark::Move(Mark::ModelOf(vertex->shell_), vertex->shell_->topVertex_, vertex, swap,
                    &kxHistory::HMrkVx);
}

kxLoop* kxBasic0::MrkLp(kxLoop* loop) {
  kxAssert(loop && loop->face_);
  return Mark::Move(Mark::ModelOf(loop->face_->shell_), loop->face_->top_, loop, &kxHistory::HMrkLp);
}

kxHalf* kxBasic0::MrkHfLp(kxHalf* half) {
  kxAssert(half && half->loop_ && half->vertex_);
  return Mark::Move(Mark::ModelOf(half->vertex_->shell_), half->loop_->half_, half, &kxHistory::HMrkHfLp);
}

kxHalf* kxBasic0::MrkHfVx(kxHalf* half) {
  kxAssert(half && half->vertex_);
  return Mark::Move(Mark::ModelOf(half->vertex_->shell_), half->vertex_->half_, half, &kxHistory::HMrkHfVx);
}

kxSfSet* kxBasic0::MrkSs(kxSfSet* set) { return set; }
kxCvSeq* kxBasic0::MrkCs(kxCvSeq* set) { return set; }
kxSurface* kxBasic0::MrkSf(kxSurface* surface) { return surface; }

kxCurve* kxBasic0::MrkCv(kxCurve* curve) {
  kxAssert(curve != nullptr);
  kxEdit::Fits(!curve->CvData() || curve->SpType() == kxSpModel);
  return curve;
}

kxPoint* kxBasic0::MrkPt(kxPoint* point) {
  kxAssert(point != nullptr);
  kxEdit::Fits(point->SpType() == kxSpModel);
  return point;
}

kxSurface* kxBasic0::MrkSd(kxSurface* surface) {
  kxAssert(surface != nullptr);
  return surface->SfData() ? Mark::MoveData(surface, &kxHistory::HMrkSd) : surface;
}

kxCurve* kxBasic0::MrkCd(kxCurve* curve) {
  kxAssert(curve != nullptr);
  return curve->CvData() ? Mark::MoveData(curve, &kxHistory::HMrkCd) : curve;
}

kxPoint* kxBasic0::MrkPd(kxPoint* point) {
  kxAssert(point != nullptr);
  return point->PtData() ? Mark::MoveData(point, &kxHistory::HMrkPd) : point;
}
