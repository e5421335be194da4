// The topology primitives. Each makes or kills one edge together with a vertex, a face or a ring, so that its
// partner takes it back exactly: IDs, ring order, first halves.
//
// A new edge, vertex, face or loop heads its ring, and a kill primitive accepts it only there. The half given
// to a make primitive is the first of its loop or of its vertex, as its partner leaves it.
#include "basic/kxEdit.h"
#include "curve/kxCurve.h"

struct kxEdit::Topo {
  // The model of a half whose links are all there.
  static kxModel* ModelOf(const kxHalf* h) {
    kxAssert(h != nullptr);
    Link(h->prev_);
    Link(h->next_);
    Link(Link(h->loop_)->face_);
    kxModel* const model = Link(Link(h->vertex_)->shell_)->model_;
    kxAssert(model != nullptr);
    return model;
  }
  static kxHalf* Mate(const kxHalf* h) {
    Link(h->edge_);
    return Link(h->MateHf());
  }

  static bool HeadsLoop(const kxHalf* h) { return h->loop_->half_ == h; }
  static bool HeadsVertex(const kxHalf* h) { return h->vertex_->half_ == h; }
  // Whether an edge, with the vertex or face that goes with it, is where its make primitive left it.
  static bool IsNewest(const kxEdge* e) { return e->shell_->topEdge_ == e && !e->curve_; }
  static bool IsNewest(const kxVertex* v) { return v->shell_->topVertex_ == v && !v->point_; }
  static bool IsNewest(const kxFace* f) { return f->shell_->topFace_ == f && !f->surface_; }

  // The half to fill beside h: h itself when it is the lone half of its vertex, else a new one.
  static kxHalf* NewHalf(Draft& draft, kxHalf* h) { return h->edge_ ? draft.Add(new kxHalf) : h; }

  // Puts a half before another one into a loop; the lone half stands there already.
  static void Place(kxHalf* half, kxHalf* before, kxLoop* loop, kxVertex* vertex) {
    if (half != before) {
      half->prev_ = before->prev_;
      half->next_ = before;
      half->prev_->next_ = half;
      before->prev_ = half;
    }
    half->loop_ = loop;
    half->vertex_ = vertex;
  }
  static void SetHalves(kxEdge* edge, kxHalf* left, kxHalf* right) {
    edge->left_ = left;
    edge->right_ = right;
    left->edge_ = right->edge_ = edge;
  }

  // Takes a half out of its ring and returns the one that followed. A half that is alone there stays as the
  // lone half of its vertex.
  static kxHalf* Drop(kxModel* model, kxHalf* h) {
    if (h->next_ == h) {
      h->edge_ = nullptr;
      return h;
    }
    kxHalf* const next = h->next_;
    h->prev_->next_ = next;
    next->prev_ = h->prev_;
    Delete(model, h);
    return next;
  }

  // Cuts the ring of two halves in two, or joins their two rings.
  static void Splice(kxHalf* a, kxHalf* b) {
    a->next_->prev_ = b;
    b->next_->prev_ = a;
    std::swap(a->next_, b->next_);
  }

  static void SetLoop(kxHalf* from, const kxHalf* to, kxLoop* loop) {
    for (; from != to; from = from->next_) from->loop_ = loop;
  }
  static void SetRingLoop(kxHalf* first, kxLoop* loop) {
    first->loop_ = loop;
    SetLoop(first->next_, first, loop);
  }

  // The halves that start at a vertex, one after the other.
  static kxHalf* NextAround(const kxHalf* h) { return h->edge_ ? h->MateHf()->next_ : nullptr; }
  static bool MeetsAround(kxHalf* from, const kxHalf* to) {
    kxHalf* h = from;
    while (h && h != to) {
      h = NextAround(h);
      if (h == from) return false;
    }
    return h != nullptr;
  }
  static void SetVertex(kxHalf* from, const kxHalf* to, kxVertex* vertex) {
    for (; from && from != to; from = NextAround(from)) from->vertex_ = vertex;
  }

  static void TouchAround(kxVertex* vertex, const kxHalf* h) {
    Touch(vertex);
    Touch(h->loop_);
  }
};

using Topo = kxEdit::Topo;

kxHalf* kxBasic0::Mvfs(kxModel* model) {
  kxAssert(model != nullptr);
  kxHistory* const log = kxEdit::Log(model);

  kxEdit::Draft draft(model);
  kxShell* const shell = draft.Add(new kxShell(model));
  kxFace* const face = draft.Add(new kxFace(shell));
  kxLoop* const loop = draft.Add(new kxLoop(face));
  kxVertex* const vertex = draft.Add(new kxVertex(shell));
  kxHalf* const half = draft.Add(new kxHalf);
  draft.Keep();

  half->next_ = half->prev_ = half;
  half->loop_ = loop;
  half->vertex_ = vertex;
  face->outer_ = loop;
  vertex->half_ = loop->half_ = half;
  if (log) log->HMvfs(half->ElID(), shell->ElID(), face->ElID(), loop->ElID(), vertex->ElID());
  return half;
}

void kxBasic0::Kvfs(kxHalf* half) {
  kxModel* const model = Topo::ModelOf(half);
  kxVertex* const vertex = half->vertex_;
  kxShell* const shell = vertex->shell_;
  kxFace* const face = kxEdit::Link(shell->topFace_);
  kxLoop* const loop = face->top_;
  kxEdit::Fits(!half->edge_ && half->loop_ == loop && face->outer_ == loop);
  kxEdit::Fits(face->next_ == face && loop->next_ == loop && vertex->next_ == vertex && !shell->topEdge_);
  kxEdit::Fits(!face->surface_ && !vertex->point_ && !shell->set_ && !shell->group_ && !shell->transient_);
  kxEdit::Fits(model->topShell_ == shell);

  if (kxHistory* const log = kxEdit::Log(model))
    log->HKvfs(half->ElID(), shell->ElID(), face->ElID(), loop->ElID(), vertex->ElID());
  for (kxElem* element :
       {static_cast<kxElem*>(half), static_cast<kxElem*>(loop), static_cast<kxElem*>(vertex),
        static_cast<kxElem*>(face), static_cast<kxElem*>(shell)})
    kxEdit::Delete(model, element);
}

void kxBasic0::Mev(kxHalf* h) {
  kxModel* const model = Topo::ModelOf(h);
  kxEdit::Fits(Topo::HeadsLoop(h) && Topo::HeadsVertex(h));
  kxVertex* const start = h->vertex_;
  kxHistory* const log = kxEdit::Log(model);

  kxEdit::Draft draft(model);
  kxEdge* const edge = draft.Add(new kxEdge(start->shell_));
  kxVertex* const vertex = draft.Add(new kxVertex(start->shell_));
  kxHalf* const left = Topo::NewHalf(draft, h);
  kxHalf* const right = draft.Add(new kxHalf);
  draft.Keep();

  Topo::Place(left, h, h->loop_, start);
  Topo::Place(right, h, h->loop_, vertex);
  Topo::SetHalves(edge, left, right);
  h->loop_->half_ = vertex->half_ = right;
  start->half_ = left;
  Topo::TouchAround(start, h);
  if (log) log->HMev(h->ElID(), right->ElID(), left->ElID(), edge->ElID(), vertex->ElID());
}

void kxBasic0::Kev(kxHalf* h) {
  kxModel* const model = Topo::ModelOf(h);
  kxHalf* const mate = Topo::Mate(h);
  Topo::ModelOf(mate);
  kxEdge* const edge = h->edge_;
  kxVertex* const vertex = h->vertex_;
  kxVertex* const start = mate->vertex_;
  kxEdit::Fits(edge->right_ == h && h->prev_ == mate);
  kxEdit::Fits(Topo::HeadsLoop(h) && Topo::HeadsVertex(mate));
  kxEdit::Fits(Topo::IsNewest(edge) && Topo::IsNewest(vertex) && vertex != start);

  if (kxHistory* const log = kxEdit::Log(model))
    log->HKev(h->next_->ElID(), h->ElID(), mate->ElID(), edge->ElID(), vertex->ElID());
  Topo::Drop(model, h);
  kxHalf* const next = Topo::Drop(model, mate);
  next->loop_->half_ = start->half_ = next;
  Topo::TouchAround(start, next);
  kxEdit::Delete(model, vertex);
  kxEdit::Delete(model, edge);
}

void kxBasic0::Mve(kxHalf* h) {
  kxModel* const model = Topo::ModelOf(h);
  kxHalf* const mate = Topo::Mate(h);
  Topo::ModelOf(mate);
  kxEdit::Fits(h->edge_->left_ == h && Topo::HeadsVertex(h));
  kxVertex* const start = h->vertex_;
  kxHistory* const log = kxEdit::Log(model);

  kxEdit::Draft draft(model);
  kxEdge* const edge = draft.Add(new kxEdge(start->shell_));
  kxVertex* const vertex = draft.Add(new kxVertex(start->shell_));
  kxHalf* const left = draft.Add(new kxHalf);
  kxHalf* const right = draft.Add(new kxHalf);
  draft.Keep();

  Topo::Place(left, h, h->loop_, start);
  Topo::Place(right, mate->next_, mate->loop_, vertex);
  Topo::SetHalves(edge, left, right);
  h->vertex_ = vertex;
  start->half_ = left;
  vertex->half_ = right;
  Topo::TouchAround(start, h);
  kxEdit::Touch(mate->loop_);
  kxEdit::Touch(h->edge_);
  if (log) log->HMve(h->ElID(), right->ElID(), left->ElID(), edge->ElID(), vertex->ElID());
}

void kxBasic0::Kve(kxHalf* h) {
  kxModel* const model = Topo::ModelOf(h);
  kxHalf* const mate = Topo::Mate(h);
  Topo::ModelOf(mate);
  kxHalf* const prev = h->prev_;
  kxHalf* const next = mate->next_;
  kxEdge* const edge = h->edge_;
  kxVertex* const vertex = h->vertex_;
  kxVertex* const start = mate->vertex_;
  kxEdit::Fits(edge->right_ == h && Topo::Mate(prev) == next && next->edge_->right_ == prev);
  kxEdit::Fits(!Topo::HeadsLoop(h) && !Topo::HeadsLoop(mate));
  kxEdit::Fits(Topo::HeadsVertex(h) && Topo::HeadsVertex(mate));
  kxEdit::Fits(Topo::IsNewest(edge) && Topo::IsNewest(vertex));

  if (kxHistory* const log = kxEdit::Log(model))
    log->HKve(next->ElID(), h->ElID(), mate->ElID(), edge->ElID(), vertex->ElID());
  Topo::Drop(model, h);
  Topo::Drop(model, mate);
  next->vertex_ = start;
  start->half_ = next;
  Topo::TouchAround(start, next);
  kxEdit::Touch(next->edge_);
  kxEdit::Touch(prev->loop_);
  kxEdit::Delete(model, vertex);
  kxEdit::Delete(model, edge);
}

void kxBasic0::Svme(kxHalf* h1, kxHalf* h2) {
  kxModel* const model = Topo::ModelOf(h1);
  Topo::ModelOf(h2);
  kxEdit::Fits(Topo::HeadsVertex(h1) && h1->vertex_ == h2->vertex_ && Topo::MeetsAround(h1, h2));
  kxVertex* const start = h1->vertex_;
  kxHistory* const log = kxEdit::Log(model);

  kxEdit::Draft draft(model);
  kxEdge* const edge = draft.Add(new kxEdge(start->shell_));
  kxVertex* const vertex = draft.Add(new kxVertex(start->shell_));
  kxHalf* const left = Topo::NewHalf(draft, h1);
  kxHalf* const right = draft.Add(new kxHalf);
  draft.Keep();

  Topo::SetVertex(h1, h2, vertex);
  Topo::Place(left, h1, h1->loop_, start);
  Topo::Place(right, h2, h2->loop_, vertex);
  Topo::SetHalves(edge, left, right);
  start->half_ = left;
  vertex->half_ = right;
  Topo::TouchAround(start, h1);
  kxEdit::Touch(h2->loop_);
  if (log) log->HSvme(h1->ElID(), h2->ElID(), right->ElID(), left->ElID(), edge->ElID(), vertex->ElID());
}

void kxBasic0::Jvke(kxHalf* h1, kxHalf* h2) {
  kxModel* const model = Topo::ModelOf(h1);
  Topo::ModelOf(h2);
  kxEdge* const edge = kxEdit::Link(h1->edge_);
  kxVertex* const vertex = h1->vertex_;
  kxVertex* const kept = h2->vertex_;
  kxEdit::Fits(edge->right_ == h1 && edge->left_ == h2);
  // A loop of these two halves alone becomes a lone vertex; else the kept one must not be a dead end.
  const bool isWholeLoop = h1->next_ == h2 && h2->next_ == h1;
  kxEdit::Fits(!Topo::HeadsLoop(h1) && (isWholeLoop || (!Topo::HeadsLoop(h2) && h1->next_ != h2)));
  kxEdit::Fits(Topo::HeadsVertex(h1) && Topo::HeadsVertex(h2));
  kxEdit::Fits(Topo::IsNewest(edge) && Topo::IsNewest(vertex));

  if (kxHistory* const log = kxEdit::Log(model)) {
    const kxHalf* const first = h2->next_ == h1 ? h1->next_ : h2->next_;  // one that stays
    log->HJvke(first->ElID(), h1->next_->ElID(), h1->ElID(), h2->ElID(), edge->ElID(), vertex->ElID());
  }
  kxHalf* const next1 = Topo::Drop(model, h1);
  kxHalf* const next2 = Topo::Drop(model, h2);
  Topo::SetVertex(next2, next1, kept);
  kept->half_ = next2;
  Topo::TouchAround(kept, next2);
  kxEdit::Touch(next1->loop_);
  kxEdit::Delete(model, vertex);
  kxEdit::Delete(model, edge);
}

void kxBasic0::XchgHf(kxEdge* edge) {
  kxAssert(edge && edge->shell_ && edge->shell_->model_);
  kxHistory* const log = kxEdit::Log(edge->shell_->model_);
  ChgIntplEd(edge);
  if (log) log->HXchgHf(edge->ElID());
  std::swap(edge->left_, edge->right_);
  if (edge->curve_ && !edge->curve_->TstAuto()) edge->curve_->TglDir();
  edge->SetWork(kx_World->MdfWork());  // no Touch: the edge is as valid as it was, and its shell unchanged
}

void kxBasic0::Mef(kxHalf* h1, kxHalf* h2) {
  kxModel* const model = Topo::ModelOf(h1);
  Topo::ModelOf(h2);
  kxLoop* const loop = h1->loop_;
  kxVertex* const v1 = h1->vertex_;
  kxVertex* const v2 = h2->vertex_;
  kxEdit::Fits(h2->loop_ == loop && Topo::HeadsLoop(h1));
  kxEdit::Fits((v1 == v2 || Topo::HeadsVertex(h1)) && Topo::HeadsVertex(h2));
  kxHistory* const log = kxEdit::Log(model);

  kxEdit::Draft draft(model);
  kxFace* const face = draft.Add(new kxFace(v1->shell_));
  kxLoop* const newLoop = draft.Add(new kxLoop(face));
  kxEdge* const edge = draft.Add(new kxEdge(v1->shell_));
  kxHalf* const left = Topo::NewHalf(draft, h1);
  kxHalf* const right = draft.Add(new kxHalf);
  draft.Keep();

  face->outer_ = newLoop;
  Topo::SetLoop(h1, h2, newLoop);
  Topo::Place(left, h1, loop, v1);
  Topo::Place(right, h2, newLoop, v2);
  Topo::SetHalves(edge, left, right);
  Topo::Splice(left, right);
  loop->half_ = v1->half_ = left;
  newLoop->half_ = v2->half_ = right;
  Topo::TouchAround(v1, left);
  kxEdit::Touch(v2);
  if (log)
    log->HMef(h1->ElID(), h2->ElID(), left->ElID(), right->ElID(), face->ElID(), newLoop->ElID(),
              edge->ElID());
}

void kxBasic0::Kef(kxHalf* h1, kxHalf* h2) {
  kxModel* const model = Topo::ModelOf(h1);
  Topo::ModelOf(h2);
  kxEdge* const edge = kxEdit::Link(h1->edge_);
  kxLoop* const loop = h1->loop_;
  kxLoop* const oldLoop = h2->loop_;
  kxFace* const face = oldLoop->face_;
  kxVertex* const v1 = h1->vertex_;
  kxVertex* const v2 = h2->vertex_;
  kxEdit::Fits(edge->left_ == h1 && edge->right_ == h2);
  kxEdit::Fits(face->outer_ == oldLoop && oldLoop->next_ == oldLoop);
  kxEdit::Fits(Topo::HeadsLoop(h1) && Topo::HeadsLoop(h2));
  kxEdit::Fits((v1 == v2 || Topo::HeadsVertex(h1)) && Topo::HeadsVertex(h2));
  kxEdit::Fits(h1->next_ != h1 || h2->next_ == h2);
  kxEdit::Fits(Topo::IsNewest(face) && Topo::IsNewest(edge));

  if (kxHistory* const log = kxEdit::Log(model)) {
    const kxHalf* const first = h2->next_ == h2 ? h1->next_ : h2->next_;
    log->HKef(first->ElID(), h1->next_->ElID(), h1->ElID(), h2->ElID(), face->ElID(), oldLoop->ElID(),
              edge->ElID());
  }
  Topo::Splice(h1, h2);
  kxHalf* const next2 = Topo::Drop(model, h2);
  kxHalf* const next1 = Topo::Drop(model, h1);
  Topo::SetLoop(next1, next2, loop);
  loop->half_ = v1->half_ = next1;
  v2->half_ = next2;
  Topo::TouchAround(v1, next1);
  kxEdit::Touch(v2);
  kxEdit::Delete(model, edge);
  kxEdit::Delete(model, oldLoop);
  kxEdit::Delete(model, face);
}

void kxBasic0::Kemr(kxHalf* h1, kxHalf* h2) {
  kxModel* const model = Topo::ModelOf(h1);
  Topo::ModelOf(h2);
  kxEdge* const edge = kxEdit::Link(h1->edge_);
  kxLoop* const loop = h1->loop_;
  kxVertex* const v1 = h1->vertex_;
  kxVertex* const v2 = h2->vertex_;
  kxEdit::Fits(edge->left_ == h1 && edge->right_ == h2 && h2->loop_ == loop);
  kxEdit::Fits(Topo::HeadsLoop(h1) && (v1 == v2 || Topo::HeadsVertex(h1)) && Topo::HeadsVertex(h2));
  kxEdit::Fits(Topo::IsNewest(edge));
  kxHistory* const log = kxEdit::Log(model);

  kxEdit::Draft draft(model);
  kxLoop* const ring = draft.Add(new kxLoop(loop->face_));
  draft.Keep();

  if (log)
    log->HKemr(h2->next_->ElID(), h1->next_->ElID(), h1->ElID(), h2->ElID(), ring->ElID(), edge->ElID());
  Topo::Splice(h1, h2);
  kxHalf* const next1 = Topo::Drop(model, h1);
  kxHalf* const next2 = Topo::Drop(model, h2);
  Topo::SetRingLoop(next2, ring);
  loop->half_ = v1->half_ = next1;
  ring->half_ = v2->half_ = next2;
  Topo::TouchAround(v1, next1);
  kxEdit::Touch(v2);
  kxEdit::Delete(model, edge);
}

void kxBasic0::Mekr(kxHalf* h1, kxHalf* h2) {
  kxModel* const model = Topo::ModelOf(h1);
  Topo::ModelOf(h2);
  kxLoop* const loop = h1->loop_;
  kxLoop* const ring = h2->loop_;
  kxFace* const face = loop->face_;
  kxVertex* const v1 = h1->vertex_;
  kxVertex* const v2 = h2->vertex_;
  kxEdit::Fits(ring != loop && ring->face_ == face && face->outer_ != ring && face->top_ == ring);
  kxEdit::Fits(Topo::HeadsLoop(h1) && Topo::HeadsLoop(h2));
  kxEdit::Fits((v1 == v2 || Topo::HeadsVertex(h1)) && Topo::HeadsVertex(h2));
  kxHistory* const log = kxEdit::Log(model);

  kxEdit::Draft draft(model);
  kxEdge* const edge = draft.Add(new kxEdge(v1->shell_));
  kxHalf* const left = Topo::NewHalf(draft, h1);
  kxHalf* const right = Topo::NewHalf(draft, h2);
  draft.Keep();

  Topo::SetRingLoop(h2, loop);
  Topo::Place(left, h1, loop, v1);
  Topo::Place(right, h2, loop, v2);
  Topo::SetHalves(edge, left, right);
  Topo::Splice(left, right);
  loop->half_ = v1->half_ = left;
  v2->half_ = right;
  Topo::TouchAround(v1, left);
  kxEdit::Touch(v2);
  if (log) log->HMekr(h1->ElID(), h2->ElID(), left->ElID(), right->ElID(), ring->ElID(), edge->ElID());
  kxEdit::Delete(model, ring);
}

void kxBasic0::Kfmrh(kxFace* face, kxLoop* loop) {
  kxAssert(face && face->shell_ && loop);
  kxFace* const oldFace = kxEdit::Link(loop->face_);
  kxModel* const model = face->shell_->model_;
  kxAssert(model != nullptr);
  kxEdit::Fits(oldFace != face && oldFace->shell_ == face->shell_);
  kxEdit::Fits(oldFace->outer_ == loop && loop->next_ == loop && Topo::IsNewest(oldFace));
  kxHistory* const log = kxEdit::Log(model);

  ChgIntplFcAdj(face, kxFalse);
  ChgIntplFcAdj(oldFace, kxFalse);
  if (log) log->HKfmrh(face->ElID(), loop->ElID(), oldFace->ElID());
  loop->RelFc();
  loop->AddFc(face);
  kxEdit::Touch(face);
  kxEdit::Delete(model, oldFace);
}

kxFace* kxBasic0::Mfkrh(kxLoop* loop) {
  kxAssert(loop != nullptr);
  kxFace* const face = kxEdit::Link(loop->face_);
  kxAssert(face->shell_ && face->shell_->model_);
  kxModel* const model = face->shell_->model_;
  kxEdit::Fits(face->outer_ != loop && face->top_ == loop);
  kxHistory* const log = kxEdit::Log(model);

  kxEdit::Draft draft(model);
  kxFace* const newFace = draft.Add(new kxFace(face->shell_));
  ChgIntplFcAdj(face, kxFalse);
  draft.Keep();

  loop->RelFc();
  loop->AddFc(newFace);
  newFace->outer_ = loop;
  kxEdit::Touch(face);
  if (log) log->HMfkrh(face->ElID(), loop->ElID(), newFace->ElID());
  return face;
}

kxFace* kxBasic0::RingMv(kxLoop* loop, kxFace* face, kxLoop** formerOuter) {
  kxAssert(loop && face);
  kxFace* const from = kxEdit::Link(loop->face_);
  kxAssert(from->shell_ && from->shell_->model_);
  const bool stays = from == face;
  kxEdit::Fits(from->shell_ == face->shell_);
  kxEdit::Fits(stays || (from->outer_ != loop && from->top_ == loop));

  kxLoop* const former = stays ? kxEdit::Link(from->outer_) : loop;
  if (!stays || former != loop) {
    kxHistory* const log = kxEdit::Log(from->shell_->model_);
    ChgIntplFcAdj(from, kxFalse);
    if (!stays) ChgIntplFcAdj(face, kxFalse);
    if (log) log->HRingMv(loop->ElID(), from->ElID(), former->ElID(), face->ElID(), stays);
    if (stays) {
      from->outer_ = loop;
    } else {
      loop->RelFc();
      loop->AddFc(face);
    }
    kxEdit::Touch(from);
    kxEdit::Touch(face);
  }
  if (formerOuter) *formerOuter = former;
  return from;
}
