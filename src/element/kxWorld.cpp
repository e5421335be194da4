/*
 * Runs the one global environment that holds the object libraries, the attribute prototypes, the
 * mode and work bits and the ring of models. NewWld sets the global pointers, InitWld then takes
 * over two factories and has them register their attributes, TermWld undoes what was registered,
 * and DelWld deletes the world with its last holder. Prototypes sit both in a registry by name and
 * in one of two ordered lists, which have to change together. IsStillValid rechecks what is in
 * doubt, IsValid all models.
 */
#include "element/kxWorld.h"

#include <cctype>
#include <cstdio>
#include <cstring>

#include "basic/kxBasic.h"
#include "curve/kxCross.h"
#include "curve/kxCurve.h"
#include "curve/kxCvCircle.h"
#include "curve/kxCvLib.h"
#include "curve/kxPtLib.h"
#include "element/kxAtData.h"
#include "euler/kxEuler.h"
#include "euler/kxGrpOp.h"
#include "history/kxHstOp.h"
#include "history/kxOpData.h"
#include "mesh/kxAdptTess.h"
#include "sets/kxCsOp.h"
#include "surface/kxSfLib.h"
#include "surface/kxSfRevol.h"

kxWorld* kx_World = nullptr;

namespace {

using Prototypes = kxArray<kxPtr<kxAtData>>;

// Reservations of work bits 8 to 15 thus land in bits 16 to 23, clear of the sixteen work bits
// themselves.
constexpr int reserved = 8;  // bit 8 + k of the work word: work bit k is reserved

// A walk that holds the list keeps it as it is.
Prototypes& Unshared(Prototypes& list) {
  if (list.IsShared()) list = list.Copy();
  return list;
}
void Erase(Prototypes& list, int pos) {
  // The slots are noted after any copy was made, so that a different address below means that
  // Remove itself changed the buffer. In the same buffer the old last slot would go on holding a
  // reference to a prototype.
  const kxPtr<kxAtData>* const slots = Unshared(list).Data();
  list.Remove(1, pos);
  if (list.Data() == slots) list.Data()[list.Size()] = nullptr;  // the slot that has come free
}
// Compares by identity, not by name, and gives -1 when the prototype isn't in the list.
int Find(const Prototypes& list, const kxAtData* prototype) {
  int i = list.Size() - 1;
  while (i >= 0 && list[i] != prototype) --i;
  return i;
}

}  // namespace

// Constant initialization puts the function in place before any dynamic initializer of the program
// runs.
constinit kxMemory::PoolRelease kxMemory::releasePools = kxWorld::DelPool;

void* kxWorld::operator new(std::size_t size) { return GlobalNew(size); }
// The block is given back after the destructor has emptied the pools, so it must not come from one
// of them.
void kxWorld::operator delete(void* block, std::size_t) { ::operator delete(block); }

void kxWorld::DelPool() {
  kxInt::DelList();
  kxDouble::DelList();
  kxVector::DelList();
  kxCurve::DelList();
  kxAdptTessList::DelList();
  kxGrpHash::DelList();
  kxAtHash::DelList();
  kxElHash::DelList();
  kxCounter::DelList();
  kxOpData::DelList();
  kxAtData::DelList();
  kxElem::DelList();
  kxCvCircle::DelList();
  kxSfRevol::DelList();
  kxBucketMem::DelList();
}

// Life.

kxWorld::kxWorld() : kxTpEnv(nullptr) {}

// The prototypes go first, then what they may use: the libraries, their factories, the codec and the
// tolerances.
kxWorld::~kxWorld() {
  kxInDestructor([this] {
    kxAssert(holders_ == 0);
    // Needs the current model library, so it has to run before the levels are deleted. After
    // TermWld the lists that CancelAll walks are already empty.
    EndModels();
    CancelAll();
    for (kxLib* lib : libraries_) delete lib;
// The current pointer is an alias of one of the two levels, hence it isn't deleted itself.
#define X(Class, Name)          \
  delete lib##Name##_.level[0]; \
  delete lib##Name##_.level[1];
    KX_GEOM_LIBS(X)
    KX_TOPO_LIBS(X)
#undef X
    DelPool();
  });
}

// Without an argument this makes the world, and fails when there is one. Passing the existing
// world adds a holder: after NewWld(nullptr) and NewWld(kx_World) there are two, and the second
// DelWld deletes it.
kxStat kxWorld::NewWld(kxWorld* world) {
  if (!world) {
    if (kx_World) return kxStatInvalid;
    try {
      world = new kxWorld;
    } catch (const NIMError&) {
      return kxStatInvalid;
    }
  }
  kx_World = world;
  kx_Eps = &world->eps_;
  kx_Str = &world->str_;
  ++world->holders_;
  return kxStatOk;
}

kxStat kxWorld::DelWld() {
  kxAssert(kx_World != nullptr);
  if (--kx_World->holders_ > 0) return kxStatOk;
  // Clears the globals when the function is left, also by an exception. While the destructor runs
  // they are still set, as code called from there may use them.
  struct Forget {
    ~Forget() {
      kx_World = nullptr;
      kx_Eps = nullptr;
      kx_Str = nullptr;
    }
  } forget;
  delete kx_World;
  return kxStatOk;
}

kxStat kxWorld::InitWld(kxGeom* geom, kxTopo* topo) {
  // Both factories belong to the world from here on, even when the call fails. One that the world
  // holds already is left out, or it would be deleted twice.
  std::unique_ptr<kxGeom> newGeom(geom != geom_.get() ? geom : nullptr);
  std::unique_ptr<kxTopo> newTopo(topo != topo_.get() ? topo : nullptr);
  if (geom_ || topo_) return kxStatInvalid;
  try {
    eps_.SetEps(0, 0, 0);
    // Kept aside until all else has succeeded, so FindMdl finds nothing in a world whose setup
    // failed.
    std::unique_ptr<kxElHashWld> models(new kxElHashWld);
    if (!loadGeom(std::move(newGeom)) || !loadTopo(std::move(newTopo))) return kxStatInvalid;
    if (geom_->RegAttr(this) == kxStatInvalid || topo_->RegAttr(this) == kxStatInvalid) return kxStatInvalid;
    kxAssert(mode_ == 0 && work_ == 0);
    work_ = kxWork::changed;
    models_ = std::move(models);
    return kxStatOk;
  } catch (const NIMError&) {
    return kxStatInvalid;
  }
}

// Takes over a factory and its objects. The current ones are those of level 1 when it is complete, else those
// of level 0. A level is complete or empty.
#define FILL(Class, Name)                          \
  kxAssert(!lib##Name##_.level[level]);            \
  lib##Name##_.level[level] = factory.Name(level); \
  made[level] += lib##Name##_.level[level] != nullptr;
#define CHOOSE(Class, Name) lib##Name##_.current = lib##Name##_.level[current];
#define COUNT(Class, Name) +1
// Expects a local named factory and ends in the return of the enclosing function. COUNT turns the
// list into 0 +1 +1 and so on, the number of its classes. With both levels empty, current is 0 and
// the result is false.
#define LOAD(LIBS)                                         \
  constexpr int complete = 0 LIBS(COUNT);                  \
  int made[2] = {};                                        \
  for (int level = 0; level < 2; ++level) {                \
    LIBS(FILL)                                             \
    kxAssert(made[level] == 0 || made[level] == complete); \
  }                                                        \
  const int current = made[1] ? 1 : 0;                     \
  LIBS(CHOOSE)                                             \
  return made[current] == complete

bool kxWorld::loadGeom(std::unique_ptr<kxGeom> geom) {
  if (!geom || geom_) return false;
  geom_ = std::move(geom);
  kxGeom& factory = *geom_;
  LOAD(KX_GEOM_LIBS);
}
bool kxWorld::loadTopo(std::unique_ptr<kxTopo> topo) {
  if (!topo || topo_) return false;
  topo_ = std::move(topo);
  kxTopo& factory = *topo_;
  LOAD(KX_TOPO_LIBS);
}
#undef LOAD
#undef COUNT
#undef CHOOSE
#undef FILL

kxStat kxWorld::TermWld() {
  // Last number first. A library that refuses ends the call with models and prototypes still in
  // place, though libraries of higher number have been terminated by then.
  for (int i = std::size(libraries_); i-- > 0;) {
    if (libraries_[i] && libraries_[i]->TermLib(this) == kxStatInvalid) return kxStatInvalid;
  }
  EndModels();  // while their attributes are still registered
  CancelAll();
  models_.reset();
  return kxStatOk;
}

void kxWorld::CancelAll() {
  // From the end, since CanAttr takes the entry out and the indices below it stay as they are.
  for (int i = hooks_.Size(); i-- > 0;) CanAttr(hooks_[i]->AtName());
  for (int i = plain_.Size(); i-- > 0;) CanAttr(plain_[i]->AtName());
}

void kxWorld::EndModels() {
  if (libMdlOp_.current) libMdlOp_.current->InitWld();
}

// Libraries.

kxStat kxWorld::LoadLib(kxLib* lib) {
  if (!lib) return kxStatInvalid;
  const int number = lib->LibNum();
  if (number < 0 || number >= static_cast<int>(std::size(libraries_)) || libraries_[number])
    return kxStatInvalid;
  // The slot is filled after InitLib, so ChkLib says no while it runs. On failure the library
  // stays with the caller; on success the world deletes it.
  if (lib->InitLib(this) == kxStatInvalid) return kxStatInvalid;
  libraries_[number] = lib;
  return kxStatOk;
}

kxStat kxWorld::UnloadLib(int number) {
  if (number < 0 || number >= static_cast<int>(std::size(libraries_)) || !libraries_[number])
    return kxStatInvalid;
  if (libraries_[number]->TermLib(this) == kxStatInvalid) return kxStatInvalid;
  delete std::exchange(libraries_[number], nullptr);
  return kxStatOk;
}

kxBool kxWorld::ChkLib(int number) const {
  kxAssert(number >= 0 && number < static_cast<int>(std::size(libraries_)));
  return libraries_[number] != nullptr;
}

// Attribute prototypes.

kxBool kxWorld::RegAttr(kxPtr<kxAtData> prototype) {
  // Keeps hooks_ in four runs: outside permanent, outside temporary, other permanent, other
  // temporary; outsideHooks_ is where the third begins. Take O1 T1 | P1 T2 with outsideHooks_ at
  // 2: a permanent outside hook starts at 2, steps over T1 and goes in at 1, and the border moves
  // to 3. A name that is taken gives false and changes nothing.
  kxAssert(prototype != nullptr);
  const bool isLogged = prototype->AtType() == kxAtLogged;
  const bool isTemp = prototype->IsTemp();
  if (!isLogged && isTemp) kxErrInvAttr().Throw(__FILE__, __LINE__);
  if (registry_.Search(prototype->AtName())) return kxFalse;

  const bool isOutside = isLogged && prototype->AtClass() == kxAtOutside && prototype->HasInh();
  Prototypes& list = isLogged ? hooks_ : plain_;
  int pos = isOutside ? outsideHooks_ : list.Size();
  if (isLogged && !isTemp) {
    const int first = isOutside ? 0 : outsideHooks_;
    while (pos > first && list[pos - 1]->IsTemp()) --pos;
  }
  registry_.Insert(prototype);
  try {
    Unshared(list).Insert(prototype, pos);
  } catch (...) {
    // Registry and list must agree, because CanAttr relies on finding in the list what the
    // registry knows.
    registry_.Remove(prototype->AtName());
    throw;
  }
  outsideHooks_ += isOutside;
  return kxTrue;
}

kxPtr<kxAtData> kxWorld::CanAttr(const char* name) {
  // This reference keeps the prototype alive once list and registry have let go of it.
  const kxPtr<kxAtData> prototype = registry_.Search(name);
  if (!prototype) return prototype;
  Prototypes& list = prototype->AtType() == kxAtLogged ? hooks_ : plain_;
  const int pos = Find(list, prototype);
  kxAssert(pos >= 0);
  Erase(list, pos);
  registry_.Remove(name);
  if (&list == &hooks_ && pos < outsideHooks_) --outsideHooks_;
  return prototype;
}

kxPtr<kxAtData> kxWorld::FindAttr(const char* name) const { return registry_.Search(name); }

kxPtr<kxAtData> kxWorld::FindAttr(int i, kxAtType type) const {
  kxAssert(type == kxAtPlain || type == kxAtLogged);
  const Prototypes& list = type == kxAtLogged ? hooks_ : plain_;
  return i >= 0 && i < list.Size() ? list[i] : kxPtr<kxAtData>();
}

int kxWorld::AttrSize(kxAtType type) const {
  kxAssert(type == kxAtAll || type == kxAtPlain || type == kxAtLogged);
  // For kxAtAll this is the number of outside hooks, which are the first entries that FindAttr
  // gives for kxAtLogged.
  return type == kxAtAll ? outsideHooks_ : (type == kxAtLogged ? hooks_ : plain_).Size();
}

void kxWorld::GenAttr(const char* prefix, char* name) {
  kxAssert(prefix && name);
  // As many names as six hexadecimal digits can tell apart; after that the counter wraps and names
  // come again.
  constexpr int names = 1 << 24;
  if (!prefix[0] || std::isspace(static_cast<unsigned char>(prefix[0])) ||
      (prefix[1] != '%' && prefix[1] != '^')) {
    kxErrInvAttr().Throw(__FILE__, __LINE__);
  }
  kxAssert(nameCounter_ >= 0 && nameCounter_ < names);
  std::memset(name, 0, 16);
  // With the prefix "A%" and a counter of 26 this prints "A%    1A", which the loop turns into
  // "A%++++1A". Even zero prints a digit, where the loop stops. The buffer must have 16 bytes.
  std::snprintf(name, 16, "%.2s%6X", prefix, static_cast<unsigned>(nameCounter_));
  for (char* c = name + 2; *c == ' '; ++c) *c = '+';
  nameCounter_ = (nameCounter_ + 1) % names;
}

// Work bits and modes.

int kxWorld::RsvWork(kxBool onCreate) {
  for (unsigned bit = 1 << 8; bit <= 1 << 15; bit <<= 1) {
    // If work_ is 0x2, a first call with onCreate returns 0x100 and leaves 0x10102; a second
    // without it returns 0x200 and leaves 0x30102. Zero means that all eight are taken.
    if (work_ & bit << reserved) continue;
    work_ |= bit << reserved | (onCreate ? bit : 0);
    return static_cast<int>(bit);
  }
  return 0;
}

void kxWorld::CanWork(int mask) {
  kxAssert((mask & ~kxWork::reservable) == 0);
  // Clears the reservation and the onCreate bit together. Elements that carry the bit aren't
  // touched here.
  work_ &= ~static_cast<unsigned>(mask << reserved | mask);
}

void kxWorld::SetMode(kxWldMode m, kxBool on) {
  // The negations compare truth alone, so any nonzero value counts as on.
  if (!GetMode(m) == !on) return;
  mode_ = on ? mode_ | m : mode_ & ~m;
}
kxBool kxWorld::ClrMode(kxWldMode m) {
  const kxBool was = GetMode(m);
  SetMode(m, kxFalse);
  return was;
}

// Models.

kxModel* kxWorld::EndMdl() const { return TopMdl() ? static_cast<kxModel*>(TopMdl()->PrPrev()) : nullptr; }

// A snapshot in ring order: the array stays as it is when models are made or killed later.
kxArray<kxModel*> kxWorld::AllMdl() const {
  int count = 0;
  for (kxModel* model = TopMdl(); model; model = model->NextMdl()) ++count;
  kxArray<kxModel*> models(count);
  kxModel* model = TopMdl();
  for (kxModel*& slot : models) {
    slot = model;
    model = model->NextMdl();
  }
  return models;
}

kxModel* kxWorld::FindMdl(int id) const {
  return models_ ? static_cast<kxModel*>(models_->Search(kxElModel, id)) : nullptr;
}

template <class Check>
kxStat kxWorld::CheckModels(Check check) const {
  kxCheck(ElID() == 0);
  kxStat stat = kxStatOk;
  for (kxModel* model = TopMdl(); model; model = model->NextMdl()) {
    kxCheck(model->ElType() == kxElModel && model->MdlWld() == this && kxRing::IsSound<kxTpEnv>(model));
    stat = kxWorse(stat, check(model));
  }
  return stat;
}

kxStat kxWorld::IsValid() const {
  return CheckModels([](const kxModel* model) { return model->IsValid(); });
}

kxStat kxWorld::IsStillValid() {
  const std::array eps{eps_.Eps1(), eps_.Tol1(), eps_.Eps0()};
  // The old tolerances are compared with the present ones; a change puts all models in doubt,
  // since their validity was judged by the old values. The doubt lasts until a full pass comes out
  // as kxStatOk.
  areModelsInDoubt_ |= std::exchange(checkedEps_, eps) != eps;
  if (areModelsInDoubt_) {
    const kxStat stat = CheckModels([](kxModel* model) { return model->IsStillValid(); });
    areModelsInDoubt_ = stat != kxStatOk;
    return stat;
  }
  kxStat stat = kxStatOk;
  // Backwards, as Remove shortens the list during the walk. A model that isn't found valid stays
  // in it and is looked at again by the next call.
  for (std::size_t i = doubts_.All().size(); i-- > 0;) {
    kxModel* const model = static_cast<kxModel*>(doubts_.All()[i]);
    const kxStat own = model->IsStillValid();
    if (own == kxStatOk) doubts_.Remove(model);
    stat = kxWorse(stat, own);
  }
  return stat;
}
