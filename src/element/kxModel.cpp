#include "element/kxModel.h"

#include <algorithm>

#include "curve/kxCurve.h"
#include "curve/kxCvSeq.h"
#include "curve/kxPoint.h"
#include "element/kxWorld.h"
#include "foundation/kxLog.h"
#include "surface/kxSfSet.h"
#include "surface/kxSurface.h"

namespace {

// Flags of groups, set by the walks below and cleared when they end; the work bits are the callers'.
constexpr int isSeen = 0x40;
constexpr int isAbove = 0x80;  // on the way down to the group being visited

class GroupMarks {
 public:
  explicit GroupMarks(const kxArray<kxGroup*>& groups) : groups_(groups) {}
  GroupMarks(const GroupMarks&) = delete;
  GroupMarks& operator=(const GroupMarks&) = delete;
  ~GroupMarks() {
    for (kxGroup* group : groups_) group->ClrFlag(isSeen | isAbove);
  }

 private:
  const kxArray<kxGroup*>& groups_;
};

}  // namespace

kxModel::kxModel(kxTpEnv* world, kxMdlType type) : kxTpEnv(world), hasIndex_(type != kxMdlNoIndex) {
  kxAssert(world && world->ElType() == kxElWorld);
  hash_ = hasIndex_ ? static_cast<kxElHash*>(new kxElHashUser) : new kxElHashStub;
  Doubt();
}

kxModel::~kxModel() {
  MdlWld()->doubts_.Remove(this);
  kxInDestructor([this] {
    delete hash_;
    kxAssert(!topShell_ && !topGroup_ && !history_ && scale_ == 1 && tolerance_ == 0);
  });
}

kxWorld* kxModel::MdlWld() const { return static_cast<kxWorld*>(PrEnv()); }
kxModel* kxModel::NextMdl() const {
  kxAssert(PrEnv() && PrEnv()->ElType() == kxElWorld);
  return PrNext() == PrEnv()->ChEnv() ? nullptr : static_cast<kxModel*>(PrNext());
}
kxModel* kxModel::PrevMdl() const {
  kxAssert(PrEnv() && PrEnv()->ElType() == kxElWorld);
  return this == PrEnv()->ChEnv() ? nullptr : static_cast<kxModel*>(PrPrev());
}

kxArray<kxGroup*> kxModel::AllGrp() const { return kxRing::All(topGroup_); }
kxArray<kxShell*> kxModel::AllShl() const { return kxRing::All(topShell_); }

kxElem* kxModel::FindElem(int id, kxElType type) const {
  if (!hash_) kxErrNoMemory().Throw(__FILE__, __LINE__);
  return hash_->Search(type, id);
}
kxPoint* kxModel::FindPt(int id) const { return static_cast<kxPoint*>(FindElem(id, kxElPoint)); }
kxCurve* kxModel::FindCv(int id) const { return static_cast<kxCurve*>(FindElem(id, kxElCurve)); }
kxSurface* kxModel::FindSf(int id) const { return static_cast<kxSurface*>(FindElem(id, kxElSurface)); }
kxCvSeq* kxModel::FindCs(int id) const { return static_cast<kxCvSeq*>(FindElem(id, kxElCvSeq)); }
kxSfSet* kxModel::FindSs(int id) const { return static_cast<kxSfSet*>(FindElem(id, kxElSfSet)); }

bool kxModel::Has(const kxElem* element) const {
  const int id = element->ElID();
  const kxElType type = element->ElType();
  return id > 0 && id <= MaxID(type) && FindElem(id, type) == element;
}

kxPoint* kxModel::Top3Pt() const { return kxRing::First(topShell_, &kxShell::TopPt); }
kxPoint* kxModel::End3Pt() const { return kxRing::Last(topShell_, &kxShell::EndPt); }
kxCurve* kxModel::Top3Cv() const { return kxRing::First(topShell_, &kxShell::TopCv); }
kxCurve* kxModel::End3Cv() const { return kxRing::Last(topShell_, &kxShell::EndCv); }
kxSurface* kxModel::Top3Sf() const { return kxRing::First(topShell_, &kxShell::TopSf); }
kxSurface* kxModel::End3Sf() const { return kxRing::Last(topShell_, &kxShell::EndSf); }
kxCvSeq* kxModel::Top3Cs() const { return kxRing::First(topShell_, &kxShell::ShlCs); }
kxCvSeq* kxModel::End3Cs() const { return kxRing::Last(topShell_, &kxShell::ShlCs); }
kxSfSet* kxModel::Top3Ss() const { return kxRing::First(topShell_, &kxShell::ShlSs); }
kxSfSet* kxModel::End3Ss() const { return kxRing::Last(topShell_, &kxShell::ShlSs); }

void kxModel::SetGrpWork(int mask) {
  kxAssert(mask >= 0 && mask <= 0xffff);
  const kxArray<kxGroup*> groups = AllGrp();
  const GroupMarks marks(groups);
  kxArray<kxGroup*> open(groups.Size());  // reached, but not yet their children
  int count = 0;
  const auto reach = [&](kxGroup* group) {
    if (group->TstFlag(isSeen)) return;
    open[count++] = group;
    group->SetFlag(isSeen);
    group->SetWork(mask);
  };
  for (kxGroup* group : groups) {
    if (group->TstWork(mask)) reach(group);
  }
  while (count) {
    for (kxGroup* child : open[--count]->AllChGrp()) reach(child);
  }
}

void kxModel::ClrGrpWork(int mask) {
  kxAssert(mask >= 0 && mask <= 0xffff);
  for (kxGroup* group : AllGrp()) group->ClrWork(mask);
}

// Goes down the children of each group, depth first, and looks for a way back to a group above.
kxStat kxModel::GrpValid() const {
  const kxArray<kxGroup*> groups = AllGrp();
  const GroupMarks marks(groups);
  kxArray<kxGroup*> above(groups.Size());
  for (kxGroup* top : groups) {
    int depth = 0;
    kxGroup* next = top;
    for (;;) {
      if (next && next->TstFlag(isAbove)) return kxStatInvalid;
      if (next && !next->TstFlag(isSeen)) {
        next->SetFlag(isSeen | isAbove);
        above[depth++] = next;
        next = next->TopChGrp();
        continue;
      }
      if (!next && depth) {
        next = above[--depth];
        next->ClrFlag(isAbove);
      }
      if (!depth) break;
      next = above[depth - 1]->NextChGrp(next);
    }
  }
  return kxStatOk;
}

void kxModel::SetMode(kxWldMode m, kxBool on) {
  if (!GetMode(m) == !on) return;
  kxAssert(!topShell_);
  mode_ = on ? mode_ | m : mode_ & ~m;
}
kxBool kxModel::ClrMode(kxWldMode m) {
  const kxBool was = GetMode(m);
  SetMode(m, kxFalse);
  return was;
}

void kxModel::LowerMaxIDs() {
  constexpr int mostMisses = 1000;  // then one pass over all elements is taken to be cheaper
  int misses = 0;
  kxMaxIDs::ForTypes([&](kxElType type) {
    for (int& max = maxIDs_[type]; max > 0 && misses < mostMisses && !FindElem(max, type); --max) ++misses;
  });
  if (misses == mostMisses) maxIDs_ = hash_->InUse(kxFalse);
}

bool kxModel::StripTemps() {
  kxAssert(hasIndex_);
  const std::uint64_t stored = kx_World->TempsStored();
  if (tempsStripped_ == stored) return false;
  hash_->InUse(kxTrue);  // its pass takes them off the elements
  ClrAttr(kxAtAll, kxAtTempOnly);
  tempsStripped_ = stored;
  return true;
}

// Consistency.

void kxModel::ChkIndexed() const {
  kxCheck(ElID() > 0 && ElID() <= kx_World->MaxMdlID() && kx_World->FindMdl(ElID()) == this);
}

kxStat kxModel::ChkGroups() const {
  const kxStat stat = kxRing::Check(topGroup_, &kxGroup::GrpMdl, this);
  kxCheck(GrpValid() == kxStatOk);
  return stat;
}

kxStat kxModel::IsValid() const {
  ChkIndexed();
  const kxStat stat = ChkGroups();
  return kxWorse(stat, kxRing::Check(topShell_, &kxShell::ShlMdl, this));
}

void kxModel::EnterDoubts() {
  if (!MdlWld()->doubts_.Add(this)) MdlWld()->areModelsInDoubt_ = true;
}

void kxModel::DoubtAll() {
  DoubtGroups();
  kxRing::ForEach(topShell_, [](kxShell* shell) { shell->Doubt(); });
}

// Tells the log which shell it is, and the first of its elements whose geometry is missing or doesn't fit.
static void LogIncomplete(const kxShell& shell) {
  if (!*kxLogPathName) return;
  kxLPrintf("Shell %d of model %d is incomplete", shell.ElID(), shell.ShlMdl()->ElID());
  bool isFound = !shell.ShlGm();
  if (isFound) kxLPrintf(": it has no set");
  const auto look = [&](const char* kind, const char* geometry, const auto* top) {
    kxRing::ForEach(top, [&](const auto* member) {
      if (isFound || member->IsValid() == kxStatOk) return;
      kxLPrintf(": %s %d has no %s that fits", kind, member->ElID(), geometry);
      isFound = true;
    });
  };
  look("vertex", "point", shell.TopVx());
  look("edge", "curve", shell.TopEd());
  look("face", "surface", shell.TopFc());
  kxLPrintf(".\n");
}

void kxModel::Recheck(const kxTpElem* element) {
  if (element->ElType() != kxElGroup) return kxShell::Recheck(element);
  const auto* const group = static_cast<const kxGroup*>(element);
  kxCheck(kxRing::IsSound(group) && group->IsValid() == kxStatOk && !group->IsBelow(group));
}

kxStat kxModel::IsStillValid() {
  ChkIndexed();
  const std::array eps{kx_Eps->Eps1(), kx_Eps->Tol1(), kx_Eps->Eps0()};
  if (std::exchange(checkedEps_, eps) != eps) DoubtAll();
  kxStat stat = areGroupsInDoubt_ ? ChkGroups() : kxStatOk;
  areGroupsInDoubt_ = stat != kxStatOk;
  for (const kxTpElem* element : doubts_.All()) Recheck(element);
  doubts_.Clear();
  for (kxShell* next = inDoubt_; next;) {
    kxShell* const shell = std::exchange(next, next->nextInDoubt_);
    const kxStat own = shell->IsValid();
    own == kxStatOk ? shell->Trust() : LogIncomplete(*shell);
    stat = kxWorse(stat, own);
  }
  return stat;
}
