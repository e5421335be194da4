// The transforms of whole shells. They change the geometry data in place, so no handle outside the shell may
// share it.
#include <algorithm>
#include <cmath>

#include "basic/kxEdit.h"
#include "curve/kxCurve.h"
#include "curve/kxPoint.h"
#include "element/kxAtData.h"
#include "foundation/kxEps.h"
#include "foundation/kxMatrix.h"
#include "surface/kxSurface.h"

struct kxEdit::Shell {
  template <class Handle>
  static bool HasOwnData(const Handle* handle) {
    return handle && handle->data_ && !handle->TstFlag(Handle::autoBit);
  }

  // Calls visit for the geometry handle of every face, edge and vertex that has data of its own. Only faces
  // may have no handle.
  template <class Visit>
  static void ForHandles(kxShell* shell, Visit visit) {
    const auto check = [&]<class Handle>(Handle* handle) {
      kxAssert(handle != nullptr);
      if (handle->TstFlag(Handle::autoBit)) {
        kxAssert(!handle->next_ && !handle->prev_);
      } else {
        kxAssert(handle->data_ && handle->next_ && handle->prev_);
        visit(handle);
      }
    };
    kxRing::ForEach(shell->topFace_, [&](kxFace* face) {
      if (face->surface_) check(face->surface_);
    });
    kxRing::ForEach(shell->topEdge_, [&](kxEdge* edge) { check(edge->curve_); });
    kxRing::ForEach(shell->topVertex_, [&](kxVertex* vertex) { check(vertex->point_); });
  }
  // A walk over the geometry data of a shell.
  static auto VisitData(kxShell* shell) {
    return kxVisit([shell] { ForHandles(shell, [](auto* handle) { kxUnmark(handle->data_); }); });
  }

  // Whether no handle outside the shell shares its geometry data. A replay may meet free handles that a host
  // has made since; then the shell gets data of its own.
  static bool OwnsGeometry(kxShell* shell) {
    const auto visit = VisitData(shell);
    const bool isReplay = IsReplay(shell->model_);
    bool owns = true;
    ForHandles(shell, [&]<class Handle>(Handle* handle) {
      if (!kxFirstVisit(handle->data_)) return;
      unsigned inside = 0, registered = 0;
      kxRing::ForEach(handle, [&](const Handle* member) {
        ++registered;
        inside += ShellOf(member) == shell;
      });
      if (inside == handle->data_->RefCnt()) return;
      if (isReplay && inside == registered) {
        kxUnmark(handle->data_);
        Part(shell->model_, handle);
        kxFirstVisit(handle->data_);
      } else {
        owns = false;
      }
    });
    return owns;
  }
  static const kxShell* ShellOf(const kxPoint* point) {
    return point->PtVx() ? point->PtVx()->shell_ : nullptr;
  }
  static const kxShell* ShellOf(const kxCurve* curve) {
    return curve->CvEd() ? curve->CvEd()->shell_ : nullptr;
  }
  static const kxShell* ShellOf(const kxSurface* surface) {
    return surface->SfFc() ? surface->SfFc()->shell_ : nullptr;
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
    kxRing::ForEach(handle, [&](Handle* member) { member->data_ = copy; });
  }

  // The attributes of a shell's elements as they will be after its transform.
  class Followers {
   public:
    explicit Followers(const kxMatrix& m) : m_(m) {}
    void Add(kxElem* element) {
      for (const kxPtr<kxAtData>& moved : element->MovedAttr(m_, kxAtAll)) {
        elements_.Insert(element, -1);
        moved_.Insert(moved, -1);
      }
    }
    void Store() {
      for (int i = 0; i < moved_.Size(); ++i) elements_[i]->StoreAttr(moved_[i]);
    }

   private:
    const kxMatrix& m_;
    kxArray<kxElem*> elements_;
    kxArray<kxPtr<kxAtData>> moved_;
  };

  // Transforms every element of a shell once: attributes by the matrix, geometry data by change(data, back),
  // which with back takes the change back, for when it can't be made everywhere.
  template <class Change>
  static void Transform(kxBasic0* basic, kxShell* shell, const kxMatrix& m, bool enlarges, Change change) {
    Fits(m.IsFinite());
    Followers followers(m);
    const auto prepare = [&](auto* element) {
      followers.Add(element);
      Touch(element);
    };
    prepare(shell);
    kxRing::ForEach(shell->topFace_, [&](kxFace* face) {
      prepare(face);
      basic->ChgIntplFc(face);
      kxRing::ForEach(face->top_, [&](kxLoop* loop) {
        followers.Add(loop);
        kxRing::ForEach(Link(loop->half_), [&](kxHalf* half) { followers.Add(half); });
      });
    });
    kxRing::ForEach(shell->topEdge_, [&](kxEdge* edge) {
      prepare(edge);
      basic->ChgIntplEd(edge);
    });
    kxRing::ForEach(shell->topVertex_, prepare);

    const auto visit = VisitData(shell);  // what has been changed
    try {
      ForHandles(shell, [&](auto* handle) {
        if (kxIsVisited(handle->data_)) return;
        change(*handle->data_, false);
        kxFirstVisit(handle->data_);
      });
      if (enlarges) SnapEnds(shell);
    } catch (...) {
      ForHandles(shell, [&](auto* handle) {
        if (!kxIsVisited(handle->data_)) return;
        change(*handle->data_, true);
        kxUnmark(handle->data_);
      });
      throw;
    }
    followers.Store();
  }

  // What every transform asks first; returns the history to log to.
  static kxHistory* Begin(kxShell* shell) {
    kxAssert(shell && shell->model_);
    Fits(OwnsGeometry(shell));
    return Log(shell->model_);
  }

  // An enlarged curve can miss its vertices by more than the tolerance: its ends are put onto them.
  static bool Enlarges(double factor) { return factor > 1 + kxCurEps().Eps1(); }
  static bool Enlarges(const kxMatrix& m) {  // skew axes can lengthen a diagonal without growing themselves
    kxVector origin, x, y, z;
    m.OrigAxis(&origin, &x, &y, &z);
    const auto bound = [&](const kxVector& a) { return std::abs(a * x) + std::abs(a * y) + std::abs(a * z); };
    return Enlarges(std::sqrt(std::max({bound(x), bound(y), bound(z)})));
  }
  static void SnapEnds(kxShell* shell) {
    kxRing::ForEach(shell->topEdge_, [](kxEdge* edge) {
      kxCurve* const curve = edge->curve_;
      if (!HasOwnData(curve)) return;
      kxAssert(curve->data_->CvType() != kxCvIsLine);
      const kxVector& left = edge->left_->vertex_->point_->PosPrm();
      const kxVector& right = edge->right_->vertex_->point_->PosPrm();
      curve->data_->AdjPnt(kxPrmStart, curve->TstDir() ? right : left, kxCntPosition, kxTrue);
      curve->data_->AdjPnt(kxPrmEnd, curve->TstDir() ? left : right, kxCntPosition, kxTrue);
    });
  }
};

using Shell = kxEdit::Shell;

void kxBasic0::MvShl(kxShell* shell, const kxVector& move) {
  kxHistory* const log = Shell::Begin(shell);
  Shell::Transform(this, shell, kxMatrix().Move(move), false,
                   [&](auto& data, bool back) { data.Move(back ? -move : move); });
  if (log) log->HMvShl(shell->ElID(), move);
}

void kxBasic0::RotShl(kxShell* shell, const kxVector& axisPt, const kxVector& axisDir, double angle) {
  kxHistory* const log = Shell::Begin(shell);
  kxVector axis = axisDir;
  axis.Unit(0);
  const kxMatrix m = kxMatrix().Move(-axisPt).Rotate(axis, angle).Move(axisPt);
  Shell::Transform(this, shell, m, false,
                   [&](auto& data, bool back) { data.Rotate(axisPt, axis, back ? -angle : angle); });
  if (log) log->HRotShl(shell->ElID(), axisPt, axisDir, angle);
}

void kxBasic0::SclShl(kxShell* shell, const kxVector& center, double factor) {
  kxHistory* const log = Shell::Begin(shell);
  const auto matrix = [&](double by) { return kxMatrix().Move(-center).Scale(by).Move(center); };
  kxEdit::Fits(std::isfinite(factor));
  const kxMatrix m = matrix(factor);
  if (log) kxEdit::Fits(matrix(1 / factor).IsFinite());  // what undo needs
  Shell::Transform(this, shell, m, Shell::Enlarges(factor),
                   [&](auto& data, bool back) { data.Scale(center, back ? 1 / factor : factor); });
  if (log) log->HSclShl(shell->ElID(), center, factor);
}

void kxBasic0::MirShl(kxShell* shell, const kxVector& planePt, const kxVector& planeNrm) {
  kxHistory* const log = Shell::Begin(shell);
  const kxEpsValues& eps = kxCurEps();
  kxAssert(eps.IsSame21(planeNrm.Length2(), 1, 1e-12));
  const auto image = [&](double x, double y, double z) { return kxVector(x, y, z).Mirror(planeNrm); };
  const kxMatrix m(kxVector().Mirror(planePt, planeNrm), image(1, 0, 0), image(0, 1, 0), image(0, 0, 1),
                   eps.Eps1(), eps.Eps0(), kxPrjNone);
  Shell::Transform(this, shell, m, false, [&](auto& data, bool) { data.Mirror(planePt, planeNrm); });
  if (log) log->HMirShl(shell->ElID(), planePt, planeNrm);
}

void kxBasic0::TrsShl(kxShell* shell, const kxMatrix& given) {
  kxHistory* const log = Shell::Begin(shell);
  kxEdit::Inverse(given);  // a flag that is wrong by more than rounding is refused
  const kxMatrix mat = kxEdit::TrueToFlag(given);
  const kxMatrix inverse = kxEdit::Inverse(mat);
  if (log) kxEdit::Inverse(inverse);  // what undo asks
  Shell::Transform(this, shell, mat, Shell::Enlarges(mat),
                   [&](auto& data, bool back) { data.Trans(back ? inverse : mat); });
  if (log) log->HTrsShl(shell->ElID(), mat);
}

// Every half runs the other way: it starts where it ended, and next and previous change places.
void kxBasic0::NegShl(kxShell* shell) {
  kxAssert(shell && shell->model_);
  kxHistory* const log = kxEdit::Log(shell->model_);
  kxEdit::Touch(shell);
  kxRing::ForEach(shell->topFace_, [&](kxFace* face) {
    ChgIntplFc(face);
    kxEdit::Touch(face);
    if (Shell::HasOwnData(face->surface_)) face->surface_->TglNorm();
    kxRing::ForEach(face->top_, [](kxLoop* loop) {
      kxHalf* const first = kxEdit::Link(loop->half_);
      kxVertex* const start = first->vertex_;
      for (kxHalf* half = first; half != first->prev_; half = half->next_)
        half->vertex_ = half->next_->vertex_;
      first->prev_->vertex_ = start;
      // Each half leads this walk on to the one that was before it.
      kxRing::ForEach(first, [](kxHalf* half) { std::swap(half->next_, half->prev_); });
    });
  });
  kxRing::ForEach(shell->topVertex_, [](kxVertex* vertex) {
    kxEdit::Touch(vertex);
    kxAssert(vertex->half_ != nullptr);
    if (vertex->half_->edge_) vertex->half_ = vertex->half_->MateHf();
  });
  kxRing::ForEach(shell->topEdge_, [&](kxEdge* edge) {
    ChgIntplEd(edge);
    kxEdit::Touch(edge);
    if (Shell::HasOwnData(edge->curve_)) edge->curve_->TglDir();
  });
  if (log) log->HNegShl(shell->ElID());
}
