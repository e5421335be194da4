// How points, curves and surfaces enter a model, share data and are tied to topology, and how the sets of
// shells are made. Points, curves and surfaces follow one course, written once below; a Kind says what
// differs.
#include "basic/kxEdit.h"
#include "curve/kxCurve.h"
#include "curve/kxCvSeq.h"
#include "curve/kxPoint.h"
#include "surface/kxSfSet.h"
#include "surface/kxSurface.h"

struct kxEdit::Geom {
  template <class Handle>
  struct Kind;

  template <class Handle>
  static bool IsAuto(const Handle* handle) {
    return handle->TstFlag(Handle::autoBit) != 0;
  }
  template <class Handle>
  static bool InModelSpace(const Handle* handle) {
    return IsAuto(handle) || !handle->data_ || handle->data_->SpType() == kxSpModel;
  }
  template <class Handle>
  static bool IsShared(const Handle* handle) {
    return handle->next_ != handle;
  }
  template <class Handle>
  static kxModel* ModelOf(const Handle* handle) {
    kxAssert(handle != nullptr);
    Fits(handle->ElID() > 0 && handle->owner_);
    return handle->owner_->PrMdl();
  }

  // Out of the model, with its data. Remove says how each of the two goes.
  template <class Handle>
  static void Leave(Handle* handle, kxModel* model, void (*remove)(kxModel*, kxElem*)) {
    handle->owner_ = nullptr;
    if (handle->data_) {
      if (handle->next_) handle->Unlink();
      remove(model, handle->data_);
    }
    remove(model, handle);
  }

  template <class Handle>
  static void Make(Handle* handle, kxModel* model) {
    kxAssert(handle && model && !handle->TstFlag(Handle::carriedBit));
    Fits(handle->ElID() == 0 && !handle->owner_ && !IsAuto(handle) && InModelSpace(handle));
    Fits(!handle->data_ || handle->data_->ElID() == 0);
    Fits(Kind<Handle>::IsStorable(handle));
    kxHistory* const log = Log(model);

    try {
      Register(model, handle);
      handle->owner_ = model;
      if (handle->data_) {
        Register(model, handle->data_);
        handle->Link();
      }
      if (log) (log->*Kind<Handle>::made)(handle->ElID(), DataId(handle), handle);
    } catch (...) {
      Leave(handle, model, TakeBack);
      throw;
    }
  }

  template <class Handle>
  static void Kill(Handle* handle) {
    kxModel* const model = ModelOf(handle);
    Fits(!handle->IsCarried() && InModelSpace(handle) && (!handle->data_ || !IsShared(handle)));
    kxAssert(Kind<Handle>::IsStorable(handle));
    if (kxHistory* const log = Log(model))
      (log->*Kind<Handle>::killed)(handle->ElID(), DataId(handle), handle);
    Leave(handle, model, Unregister);
  }

  template <class Handle>
  static int DataId(const Handle* handle) {
    return handle->data_ ? handle->data_->ElID() : 0;
  }

  // The second handle becomes the first of the data that it gets.
  template <class Handle, class Logger>
  static void Connect(Handle* first, Handle* second, Logger logger) {
    kxModel* const model = ModelOf(first);
    Fits(ModelOf(second) == model && !second->IsCarried() && !IsAuto(first) && !IsAuto(second));
    Fits(first->data_ && !second->data_ && InModelSpace(first) && first->data_->GmElem() == first);
    kxHistory* const log = Log(model);

    second->data_ = first->data_;
    if constexpr (Kind<Handle>::hasTol) second->tol_ = first->tol_;
    second->Link();
    if (log) logger(log);
  }
  template <class Handle, class Logger>
  static Handle* Disconnect(Handle* handle, Logger logger) {
    kxModel* const model = ModelOf(handle);
    Fits(!IsAuto(handle) && !handle->IsCarried() && handle->data_ && InModelSpace(handle));
    Fits(IsShared(handle) && handle->data_->GmElem() == handle);
    Handle* const former = Link(handle->prev_);
    if constexpr (Kind<Handle>::hasTol) Fits(handle->tol_ == former->tol_);

    if (kxHistory* const log = Log(model)) logger(log, former);
    handle->Unlink();
    if constexpr (Kind<Handle>::hasTol) handle->tol_ = 0;
    handle->data_ = nullptr;
    handle->ClrFlag(Handle::revBit);
    return former;
  }

  // A curve or surface without data is from then on built from the topology that carries it.
  template <class Handle>
  static void Tie(kxBasic0* basic, typename Kind<Handle>::Carrier* carrier, Handle* handle) {
    using K = Kind<Handle>;
    kxAssert(carrier && carrier->shell_);
    kxModel* const model = ModelOf(handle);
    Fits(carrier->shell_->model_ == model && !K::In(carrier) && !handle->IsCarried() && InModelSpace(handle));
    Fits(handle->data_ || K::canBeAuto);
    if constexpr (K::hasTol) Fits(!handle->data_ || !model->HasIndex() || handle->tol_ == model->MdlTol());
    kxAssert(!IsAuto(handle));
    kxHistory* const log = Log(model);

    handle->ClrAttr(kxAtPlain, 0);
    K::Reset(basic, carrier);
    K::In(carrier) = handle;
    handle->owner_ = carrier;
    handle->SetFlag(Handle::carriedBit);
    if (!handle->data_) handle->SetFlag(Handle::autoBit);
    Touch(carrier);
    if (log) (log->*K::tied)(carrier->ElID(), handle->ElID());
  }
  template <class Handle>
  static typename Kind<Handle>::Carrier* Detach(kxBasic0* basic, Handle* handle) {
    using K = Kind<Handle>;
    kxModel* const model = ModelOf(handle);
    Fits(handle->IsCarried() && InModelSpace(handle) && (handle->data_ || K::canBeAuto));
    auto* const carrier = static_cast<typename K::Carrier*>(handle->owner_);
    kxHistory* const log = Log(model);

    K::Reset(basic, carrier);
    if (log) (log->*K::detached)(carrier->ElID(), handle->ElID());
    Touch(carrier);
    K::In(carrier) = nullptr;
    handle->ClrFlag(Handle::carriedBit | Handle::autoBit);
    handle->owner_ = model;
    return carrier;
  }

  // Sets. Logger is the member of kxHistory with the operation's name.
  using SetLogger = void (kxHistory::*)(int);
  using ShellLogger = void (kxHistory::*)(int, int);
  template <class Type>
  using KindLogger = void (kxHistory::*)(int, Type);

  template <class Set>
  static Set* MakeSet(kxModel* model, SetLogger logger) {
    kxAssert(model != nullptr);
    kxHistory* const log = Log(model);
    Draft draft(model);
    Set* const set = draft.Add(new Set);
    draft.Keep();
    set->owner_ = model;
    if (log) (log->*logger)(set->ElID());
    return set;
  }
  // The kind goes first, so that undo brings it back.
  template <class Type>
  static void KillSet(kxGmSet* set, KindLogger<Type> kindLogger, SetLogger logger) {
    kxModel* const model = ModelOf(set);
    Fits(!set->IsCarried());
    const Type kind = ClrKind(set, kindLogger);
    try {
      if (kxHistory* const log = Log(model)) (log->*logger)(set->ElID());
    } catch (...) {
      if (kind != 0) {
        set->SetFlag(kind);
        model->history_->current_->records_.RemoveLast();
      }
      throw;
    }
    set->owner_ = nullptr;
    Unregister(model, set);
    delete set;
  }

  static void TieSet(kxShell* shell, kxGmSet* set, ShellLogger logger) {
    kxAssert(shell != nullptr);
    kxModel* const model = ModelOf(set);
    Fits(shell->model_ == model && !shell->set_ && !set->IsCarried());
    kxHistory* const log = Log(model);
    set->ClrAttr(kxAtPlain, 0);
    shell->set_ = set;
    set->owner_ = shell;
    set->SetFlag(kxGmSet::carriedBit);
    Touch(shell);
    if (log) (log->*logger)(shell->ElID(), set->ElID());
  }
  static kxShell* DetachSet(kxGmSet* set, ShellLogger logger) {
    kxModel* const model = ModelOf(set);
    Fits(set->IsCarried());
    kxShell* const shell = static_cast<kxShell*>(set->owner_);
    if (kxHistory* const log = Log(model)) (log->*logger)(shell->ElID(), set->ElID());
    Touch(shell);
    set->ClrFlag(kxGmSet::carriedBit);
    set->owner_ = model;
    shell->set_ = nullptr;
    return shell;
  }

  template <class Type>
  static void SetKind(kxGmSet* set, Type kind, KindLogger<Type> logger) {
    kxModel* const model = ModelOf(set);
    Fits(set->Kind() == 0);
    if (kind == 0) return;
    kxHistory* const log = Log(model);
    set->SetFlag(kind & kxGmSet::kindBits);
    if (set->IsCarried()) Touch(set->Shl());
    if (log) (log->*logger)(set->ElID(), kind);
  }
  template <class Type>
  static Type ClrKind(kxGmSet* set, KindLogger<Type> logger) {
    kxModel* const model = ModelOf(set);
    const Type kind = static_cast<Type>(set->Kind());
    if (kind == 0) return kind;
    if (kxHistory* const log = Log(model)) (log->*logger)(set->ElID(), kind);
    if (set->IsCarried()) Touch(set->Shl());
    set->ClrFlag(kxGmSet::kindBits);
    return kind;
  }
};

using Geom = kxEdit::Geom;

template <>
struct kxEdit::Geom::Kind<kxSurface> {
  using Carrier = kxFace;
  static constexpr bool hasTol = false;
  static constexpr bool canBeAuto = true;
  static constexpr auto made = &kxHistory::HMsf, killed = &kxHistory::HKsf;
  static constexpr auto tied = &kxHistory::HTsf3, detached = &kxHistory::HDsf3;

  // Planes and patches are interpolated again from their faces.
  static bool IsStorable(const kxSurface* surface) {
    return !surface->data_ ||
           (surface->data_->SfType() != kxSfIsPlane && surface->data_->SfType() != kxSfIsGregory);
  }
  static kxSurface*& In(kxFace* face) { return face->surface_; }
  static void Reset(kxBasic0* basic, kxFace* face) { basic->ChgIntplFcAdj(face, kxTrue); }
};

template <>
struct kxEdit::Geom::Kind<kxCurve> {
  using Carrier = kxEdge;
  static constexpr bool hasTol = true;
  static constexpr bool canBeAuto = true;
  static constexpr auto made = &kxHistory::HMcv, killed = &kxHistory::HKcv;
  static constexpr auto tied = &kxHistory::HTcv3, detached = &kxHistory::HDcv3;

  // Lines are made again from the ends of their edges.
  static bool IsStorable(const kxCurve* curve) {
    return !curve->list_ && (!curve->data_ || curve->data_->CvType() != kxCvIsLine);
  }
  static kxCurve*& In(kxEdge* edge) { return edge->curve_; }
  static void Reset(kxBasic0* basic, kxEdge* edge) { basic->ChgIntplEdFc(edge, kxTrue); }
};

template <>
struct kxEdit::Geom::Kind<kxPoint> {
  using Carrier = kxVertex;
  static constexpr bool hasTol = true;
  static constexpr bool canBeAuto = false;
  static constexpr auto made = &kxHistory::HMpt, killed = &kxHistory::HKpt;
  static constexpr auto tied = &kxHistory::HTpt3, detached = &kxHistory::HDpt3;

  static bool IsStorable(const kxPoint* point) { return !point->list_; }
  static kxPoint*& In(kxVertex* vertex) { return vertex->point_; }
  static void Reset(kxBasic0* basic, kxVertex* vertex) { basic->ChgIntplVxAdj(vertex, kxTrue); }
};

void kxBasic0::Msf(kxSurface* surface, kxModel* model) { Geom::Make(surface, model); }
void kxBasic0::Mcv(kxCurve* curve, kxModel* model) { Geom::Make(curve, model); }
void kxBasic0::Mpt(kxPoint* point, kxModel* model) { Geom::Make(point, model); }
void kxBasic0::Ksf(kxSurface* surface) { Geom::Kill(surface); }
void kxBasic0::Kcv(kxCurve* curve) { Geom::Kill(curve); }
void kxBasic0::Kpt(kxPoint* point) { Geom::Kill(point); }

void kxBasic0::Csf(kxSurface* first, kxSurface* second, kxBool reversed) {
  Geom::Connect(first, second,
                [=](kxHistory* log) { log->HCsf(first->ElID(), second->ElID(), reversed != 0); });
  reversed ? second->SetNorm() : second->ClrNorm();
}
void kxBasic0::Ccv(kxCurve* first, kxCurve* second, kxBool reversed) {
  Geom::Connect(first, second,
                [=](kxHistory* log) { log->HCcv(first->ElID(), second->ElID(), reversed != 0); });
  reversed ? second->SetDir() : second->ClrDir();
}
void kxBasic0::Cpt(kxPoint* first, kxPoint* second) {
  Geom::Connect(first, second, [=](kxHistory* log) { log->HCpt(first->ElID(), second->ElID()); });
}

kxSurface* kxBasic0::Usf(kxSurface* surface, kxBool* reversed) {
  const kxBool isReversed = surface && surface->TstNorm();
  kxSurface* const former = Geom::Disconnect(surface, [=](kxHistory* log, const kxSurface* first) {
    log->HUsf(first->ElID(), surface->ElID(), isReversed);
  });
  if (reversed) *reversed = isReversed;
  return former;
}
kxCurve* kxBasic0::Ucv(kxCurve* curve, kxBool* reversed) {
  const kxBool isReversed = curve && curve->TstDir();
  kxCurve* const former = Geom::Disconnect(curve, [=](kxHistory* log, const kxCurve* first) {
    log->HUcv(first->ElID(), curve->ElID(), isReversed);
  });
  if (reversed) *reversed = isReversed;
  return former;
}
kxPoint* kxBasic0::Upt(kxPoint* point) {
  return Geom::Disconnect(
      point, [=](kxHistory* log, const kxPoint* first) { log->HUpt(first->ElID(), point->ElID()); });
}

void kxBasic0::Tsf3(kxFace* face, kxSurface* surface) { Geom::Tie(this, face, surface); }
void kxBasic0::Tcv3(kxEdge* edge, kxCurve* curve) { Geom::Tie(this, edge, curve); }
void kxBasic0::Tpt3(kxVertex* vertex, kxPoint* point) { Geom::Tie(this, vertex, point); }
kxFace* kxBasic0::Dsf3(kxSurface* surface) { return Geom::Detach(this, surface); }
kxEdge* kxBasic0::Dcv3(kxCurve* curve) { return Geom::Detach(this, curve); }
kxVertex* kxBasic0::Dpt3(kxPoint* point) { return Geom::Detach(this, point); }

kxSfSet* kxBasic0::Mss(kxModel* model) { return Geom::MakeSet<kxSfSet>(model, &kxHistory::HMss); }
kxCvSeq* kxBasic0::Mcs(kxModel* model) { return Geom::MakeSet<kxCvSeq>(model, &kxHistory::HMcs); }
void kxBasic0::Kss(kxSfSet* set) { Geom::KillSet(set, &kxHistory::HDtyss, &kxHistory::HKss); }
void kxBasic0::Kcs(kxCvSeq* set) { Geom::KillSet(set, &kxHistory::HDtycs, &kxHistory::HKcs); }
void kxBasic0::Tss(kxShell* shell, kxSfSet* set) { Geom::TieSet(shell, set, &kxHistory::HTss); }
void kxBasic0::Tcs(kxShell* shell, kxCvSeq* set) { Geom::TieSet(shell, set, &kxHistory::HTcs); }
kxShell* kxBasic0::Dss(kxSfSet* set) { return Geom::DetachSet(set, &kxHistory::HDss); }
kxShell* kxBasic0::Dcs(kxCvSeq* set) { return Geom::DetachSet(set, &kxHistory::HDcs); }
void kxBasic0::Ttyss(kxSfSet* set, kxSsType type) { Geom::SetKind(set, type, &kxHistory::HTtyss); }
void kxBasic0::Ttycs(kxCvSeq* set, kxCsType type) { Geom::SetKind(set, type, &kxHistory::HTtycs); }
kxSsType kxBasic0::Dtyss(kxSfSet* set) { return Geom::ClrKind(set, &kxHistory::HDtyss); }
kxCsType kxBasic0::Dtycs(kxCvSeq* set) { return Geom::ClrKind(set, &kxHistory::HDtycs); }
