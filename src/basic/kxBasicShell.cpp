// The transforms of whole shells. They change the geometry data in place, so no handle outside the shell may
// share it.
#include "basic/kxEdit.h"
#include "curve/kxCurve.h"
#include "curve/kxPoint.h"
#include "foundation/kxEps.h"
#include "foundation/kxMatrix.h"
#include "surface/kxSurface.h"

struct kxEdit::Shell {
  static constexpr int mark = 1;  // the work bit that SetWorkShl sets

  template <class Handle>
  static bool HasOwnData(const Handle* handle) {
    return handle && handle->data_ && !handle->TstFlag(Handle::autoBit);
  }

  // Calls visit for the geometry handle of every face, edge and vertex that has data of its own.
  template <class Visit>
  static void ForHandles(kxShell* shell, Visit visit) {
    ForRing(shell->topFace_, [&](kxFace* face) {
      if (HasOwnData(face->surface_)) visit(face->surface_);
    });
    ForRing(shell->topEdge_, [&](kxEdge* edge) {
      if (HasOwnData(edge->curve_)) visit(edge->curve_);
    });
    ForRing(shell->topVertex_, [&](kxVertex* vertex) {
      if (HasOwnData(vertex->point_)) visit(vertex->point_);
    });
  }
  template <class T, class Visit>
  static void ForRing(T* head, Visit visit) {
    if (!head) return;
    T* member = head;
    do {
      T* const next = member->next_;
      visit(member);
      member = next;
    } while (member != head);
  }

  // Whether no handle outside the shell shares its geometry data. A replay may meet free handles that a host
  // has made since; then the shell gets data of its own.
  static bool OwnsGeometry(kxBasic0* basic, kxShell* shell) {
    bool owns = true;
    const bool isReplay = shell->model_->history_ && shell->model_->history_->HstStat() == kxHstLocked;
    basic->SetWorkShl(shell, kxTrue);
    ForHandles(shell, [&](auto* handle) {
      if (!handle->TstWork(mark)) return;  // seen with another handle of its data
      unsigned inside = 0, registered = 0;
      ForRing(handle, [&](auto* member) {
        ++registered;
        inside += member->TstWork(mark) != 0;
        member->ClrWork(mark);
      });
      if (inside == handle->data_->RefCnt()) return;
      if (isReplay && inside == registered) {
        Part(shell->model_, handle);
      } else {
        owns = false;
      }
    });
    basic->SetWorkShl(shell, kxFalse);
    return owns;
  }

  // Moves all registered handles of a data element to a copy of it with its ID.
  template <class Handle>
  static void Part(kxModel* model, Handle* handle) {
    auto old = handle->data_;
    auto copy = handle->Clone();
    const int id = old->ElID();
    Unregister(model, old);
    Register(model, copy, id);
    copy->SetGmElem(old->GmElem());
    old->SetGmElem(nullptr);
    ForRing(handle, [&](Handle* member) { member->data_ = copy; });
  }

  // Transforms every element of a shell once: attributes by the matrix, geometry data by change.
  template <class Change>
  static void Transform(kxBasic0* basic, kxShell* shell, const kxMatrix& m, Change change) {
    basic->SetWorkShl(shell, kxTrue);
    struct Unmark {
      kxBasic0* basic;
      kxShell* shell;
      ~Unmark() { basic->SetWorkShl(shell, kxFalse); }
    } unmark{basic, shell};

    ForHandles(shell, [&](auto* handle) {
      if (!handle->data_->TstWork(mark)) return;
      change(*handle->data_);
      handle->data_->ClrWork(mark);
    });
    Update(shell, m);
    ForRing(shell->topFace_, [&](kxFace* face) {
      Update(face, m);
      basic->ChgIntplFc(face);
      ForRing(face->top_, [&](kxLoop* loop) {
        loop->UpdAttr(m, kxAtAll);
        ForRing(Link(loop->half_), [&](kxHalf* half) { half->UpdAttr(m, kxAtAll); });
      });
    });
    ForRing(shell->topEdge_, [&](kxEdge* edge) {
      Update(edge, m);
      basic->ChgIntplEd(edge);
    });
    ForRing(shell->topVertex_, [&](kxVertex* vertex) { Update(vertex, m); });
  }
  static void Update(kxElem* element, const kxMatrix& m) {
    element->UpdAttr(m, kxAtAll);
    Touch(element);
  }

  // What every transform asks first; returns the history to log to.
  static kxHistory* Begin(kxBasic0* basic, kxShell* shell) {
    kxAssert(shell && shell->model_);
    Fits(OwnsGeometry(basic, shell));
    return Log(shell->model_);
  }

  // An enlarged curve can miss its vertices by more than the tolerance: its ends are put onto them.
  static void SnapEnds(kxShell* shell) {
    ForRing(shell->topEdge_, [](kxEdge* edge) {
      kxCurve* const curve = edge->curve_;
      if (!HasOwnData(curve)) return;
      kxAssert(curve->data_->CvType() != kxCvIsLine);
      const kxPoint* const left = edge->left_->vertex_->point_;
      const kxPoint* const right = edge->right_->vertex_->point_;
      if (!HasOwnData(left) || !HasOwnData(right)) return;
      const bool isReversed = curve->TstDir() != 0;
      curve->data_->AdjPnt(kxPrmStart, (isReversed ? right : left)->PosPrm(), kxCntPosition, kxTrue);
      curve->data_->AdjPnt(kxPrmEnd, (isReversed ? left : right)->PosPrm(), kxCntPosition, kxTrue);
    });
  }
};

using Shell = kxEdit::Shell;

void kxBasic0::MvShl(kxShell* shell, const kxVector& move) {
  kxHistory* const log = Shell::Begin(this, shell);
  Shell::Transform(this, shell, kxMatrix().Move(move), [&](auto& data) { data.Move(move); });
  if (log) log->HMvShl(shell->ElID(), move);
}

void kxBasic0::RotShl(kxShell* shell, const kxVector& axisPt, const kxVector& axisDir, double angle) {
  kxVector axis = axisDir;
  axis.Unit(0);
  const kxMatrix m = kxMatrix().Move(-axisPt).Rotate(axis, angle).Move(axisPt);
  kxHistory* const log = Shell::Begin(this, shell);
  Shell::Transform(this, shell, m, [&](auto& data) { data.Rotate(axisPt, axis, angle); });
  if (log) log->HRotShl(shell->ElID(), axisPt, axisDir, angle);
}

void kxBasic0::SclShl(kxShell* shell, const kxVector& center, double factor) {
  const kxMatrix m = kxMatrix().Move(-center).Scale(factor).Move(center);
  kxHistory* const log = Shell::Begin(this, shell);
  Shell::Transform(this, shell, m, [&](auto& data) { data.Scale(center, factor); });
  if (factor > 1 + kxCurEps().Eps1()) Shell::SnapEnds(shell);
  if (log) log->HSclShl(shell->ElID(), center, factor);
}

void kxBasic0::MirShl(kxShell* shell, const kxVector& planePt, const kxVector& planeNrm) {
  const kxEpsValues& eps = kxCurEps();
  kxAssert(eps.IsSame21(planeNrm.Length2(), 1, 1e-12));
  const auto image = [&](double x, double y, double z) { return kxVector(x, y, z).Mirror(planeNrm); };
  const kxMatrix m(kxVector().Mirror(planePt, planeNrm), image(1, 0, 0), image(0, 1, 0), image(0, 0, 1),
                   eps.Eps1(), eps.Eps0(), kxPrjNone);
  kxHistory* const log = Shell::Begin(this, shell);
  Shell::Transform(this, shell, m, [&](auto& data) { data.Mirror(planePt, planeNrm); });
  if (log) log->HMirShl(shell->ElID(), planePt, planeNrm);
}

void kxBasic0::TrsShl(kxShell* shell, const kxMatrix& mat) {
  kxHistory* const log = Shell::Begin(this, shell);
  if (log) kxMatrix(mat).Invert(kxCurEps().Eps0());  // what undo needs
  Shell::Transform(this, shell, mat, [&](auto& data) { data.Trans(mat); });

  kxVector origin, axis[3];
  mat.OrigAxis(&origin, &axis[0], &axis[1], &axis[2]);
  for (const kxVector& a : axis) {
    if (a.Length() <= 1 + kxCurEps().Eps1()) continue;
    Shell::SnapEnds(shell);
    break;
  }
  if (log) log->HTrsShl(shell->ElID(), mat);
}

// Every half runs the other way: it starts where it ended, and next and previous change places.
void kxBasic0::NegShl(kxShell* shell) {
  kxAssert(shell && shell->model_);
  kxHistory* const log = kxEdit::Log(shell->model_);
  kxEdit::Touch(shell);
  Shell::ForRing(shell->topFace_, [&](kxFace* face) {
    ChgIntplFc(face);
    kxEdit::Touch(face);
    if (Shell::HasOwnData(face->surface_)) face->surface_->TglNorm();
    Shell::ForRing(face->top_, [](kxLoop* loop) {
      kxHalf* const first = kxEdit::Link(loop->half_);
      kxVertex* const start = first->vertex_;
      for (kxHalf* half = first; half != first->prev_; half = half->next_)
        half->vertex_ = half->next_->vertex_;
      first->prev_->vertex_ = start;
      Shell::ForRing(first, [](kxHalf* half) { std::swap(half->next_, half->prev_); });
    });
  });
  Shell::ForRing(shell->topVertex_, [](kxVertex* vertex) {
    kxEdit::Touch(vertex);
    kxAssert(vertex->half_ != nullptr);
    if (vertex->half_->edge_) vertex->half_ = vertex->half_->MateHf();
  });
  Shell::ForRing(shell->topEdge_, [&](kxEdge* edge) {
    ChgIntplEd(edge);
    kxEdit::Touch(edge);
    if (Shell::HasOwnData(edge->curve_)) edge->curve_->TglDir();
  });
  if (log) log->HNegShl(shell->ElID());
}
