// How a shell is copied, within its model and into another one.
#pragma once

#include "basic/kxEdit.h"
#include "curve/kxCurve.h"
#include "curve/kxPoint.h"
#include "surface/kxSurface.h"

// Copies the topology and the geometry handles of a shell, all in the order of the originals. Self says what
// differs:
//
//   kinds, flags                     the attributes that copies get, as for kxElem::CpyAttr
//   void Enter(copy, original)       gives a copy its ID and enters it in the index of its model
//   T* Find(original)                the copy of an edge or vertex
//   kxPtr<Data> DataFor(original)    the data of a handle's copy
template <class Self>
class kxEdit::ShellCopier {
 protected:
  void CopyTopology(const kxShell* source, kxShell* copy) {
    kxRing::ForEach(source->topEdge_, [&](const kxEdge* edge) {
      kxEdge* const twin = Make(copy->topEdge_, edge, [=] { return new kxEdge(copy); });
      CopyHandle(edge->curve_, twin->curve_, twin);
    });
    kxRing::ForEach(source->topVertex_, [&](const kxVertex* vertex) {
      kxVertex* const twin = Make(copy->topVertex_, vertex, [=] { return new kxVertex(copy); });
      CopyHandle(vertex->point_, twin->point_, twin);
    });
    kxRing::ForEach(source->topFace_, [&](const kxFace* face) {
      kxFace* const twin = Make(copy->topFace_, face, [=] { return new kxFace(copy); });
      CopyHandle(face->surface_, twin->surface_, twin);
      kxRing::ForEach(face->top_, [&](const kxLoop* loop) {
        kxLoop* const ring = Make(twin->top_, loop, [=] { return new kxLoop(twin); });
        if (loop == face->outer_) twin->outer_ = ring;
        CopyHalves(loop, ring);
      });
      Link(twin->outer_);
    });
  }

  // A new member of a ring, for the original's one.
  template <class T, class New>
  T* Make(T*& head, const T* original, New make) {
    T* const copy = AtEnd(head, make);
    self().Enter(copy, original);
    copy->CpyAttr(original, Self::kinds, Self::flags);
    return copy;
  }

 private:
  Self& self() { return static_cast<Self&>(*this); }

  void CopyHalves(const kxLoop* loop, kxLoop* copy) {
    kxRing::ForEach(Link(loop->half_), [&](const kxHalf* half) {
      kxHalf* const twin = Make(copy->half_, half, [=] {
        kxHalf* const member = new kxHalf;
        kxRing::Insert(copy->half_, member);
        return member;
      });
      twin->loop_ = copy;
      twin->vertex_ = Link(self().Find(Link(half->vertex_)));
      if (half->vertex_->half_ == half) twin->vertex_->half_ = twin;
      const kxEdge* const edge = half->edge_;
      if (!edge) return;
      kxAssert(edge->left_ == half || edge->right_ == half);
      twin->edge_ = Link(self().Find(edge));
      (edge->left_ == half ? twin->edge_->left_ : twin->edge_->right_) = twin;
    });
  }

  template <class Handle>
  void CopyHandle(const Handle* source, Handle*& slot, kxElem* carrier) {
    if (!source) return;
    Handle* const copy = slot = new Handle;
    copy->owner_ = carrier;
    copy->SetFlag(Handle::carriedBit | source->TstFlag(Handle::autoBit | Handle::revBit));
    if (!source->TstFlag(Handle::autoBit)) copy->data_ = self().DataFor(source);
    if (copy->data_) {
      if constexpr (!std::is_same_v<Handle, kxSurface>) copy->tol_ = source->tol_;
      copy->Link();
    }
    self().Enter(copy, source);
  }
};
