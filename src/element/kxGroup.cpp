#include "element/kxGroup.h"

#include <algorithm>

#include "element/kxWorld.h"
#include "foundation/kxPtrMap.h"

kxGroup::kxGroup(kxModel* model) : kxTpElem(kxElGroup), model_(model) {
  kxAssert(model != nullptr);
  kxRing::Insert(model->topGroup_, this);
  SetWork(kx_World->MdfWork() & ~kxWork::changed);
  model->SetWork(kxWork::newGroups);
  model->Doubt(this);
}

kxGroup::~kxGroup() {
  const bool isLinked = model_ && kxRing::IsLinked(this);
  if (model_) model_->doubts_.Remove(this);
  if (isLinked) {
    model_->SetWork(kxWork::newGroups);
    kxRing::Remove(model_->topGroup_, this);
  }
  const bool isEmpty =
      !parents_ && !children_ && !shells_ && !childToParent_ && !parentToChild_ && !transient_;
  kxInDestructor([&] { kxAssert(isLinked && isEmpty); });
}

template <class T>
T* kxGroup::First(const kxGrpHash* set, int direction) {
  return set ? static_cast<T*>(set->Step(-1, direction, nullptr)) : nullptr;
}
template <class T>
T* kxGroup::Neighbour(const kxGrpHash* set, const T* member, int direction) {
  int pos = 0;
  kxAssert(set && member && set->Search(member->ElID(), &pos) == member);
  return static_cast<T*>(set->After(pos, direction, nullptr));
}
kxBool kxGroup::Has(const kxGrpHash* set, const kxTpElem* member) {
  return set && (!member || set->Search(member->ElID(), nullptr) == member);
}

kxShell* kxGroup::TopShl() const { return First<kxShell>(shells_, 1); }
kxShell* kxGroup::EndShl() const { return First<kxShell>(shells_, -1); }
kxShell* kxGroup::NextShl(const kxShell* shell) const { return Neighbour(shells_, shell, 1); }
kxShell* kxGroup::PrevShl(const kxShell* shell) const { return Neighbour(shells_, shell, -1); }
kxBool kxGroup::HasShl(const kxShell* shell) const { return Has(shells_, shell); }
kxArray<kxShell*> kxGroup::AllShl() const { return shells_ ? shells_->AllShl() : kxArray<kxShell*>(); }
int kxGroup::ShlNum() const { return shells_ ? shells_->ShlNum() : 0; }

kxGroup* kxGroup::TopChGrp() const { return First<kxGroup>(children_, 1); }
kxGroup* kxGroup::EndChGrp() const { return First<kxGroup>(children_, -1); }
kxGroup* kxGroup::NextChGrp(const kxGroup* child) const { return Neighbour(children_, child, 1); }
kxGroup* kxGroup::PrevChGrp(const kxGroup* child) const { return Neighbour(children_, child, -1); }
kxBool kxGroup::HasChGrp(const kxGroup* child) const { return Has(children_, child); }
kxArray<kxGroup*> kxGroup::AllChGrp() const { return children_ ? children_->AllGrp() : kxArray<kxGroup*>(); }
int kxGroup::ChGrpNum() const { return children_ ? children_->GrpNum() : 0; }

kxGroup* kxGroup::TopPrGrp() const { return First<kxGroup>(parents_, 1); }
kxGroup* kxGroup::EndPrGrp() const { return First<kxGroup>(parents_, -1); }
kxGroup* kxGroup::NextPrGrp(const kxGroup* parent) const { return Neighbour(parents_, parent, 1); }
kxGroup* kxGroup::PrevPrGrp(const kxGroup* parent) const { return Neighbour(parents_, parent, -1); }
kxBool kxGroup::HasPrGrp(const kxGroup* parent) const { return Has(parents_, parent); }
kxArray<kxGroup*> kxGroup::AllPrGrp() const { return parents_ ? parents_->AllGrp() : kxArray<kxGroup*>(); }
int kxGroup::PrGrpNum() const { return parents_ ? parents_->GrpNum() : 0; }

bool kxGroup::IsBelow(const kxGroup* group) const {
  if (!group->children_) return false;
  kxPtrMap<kxGroup, bool> reached;
  kxList<const kxGroup*> open = {this};
  while (!open.empty()) {
    const kxGroup* const next = open.back();
    open.pop_back();
    for (const kxGroup* parent = next->TopPrGrp(); parent; parent = next->NextPrGrp(parent)) {
      if (parent == group) return true;
      if (!std::exchange(reached[parent], true)) open.push_back(parent);
    }
  }
  return false;
}

// Checks the members of a set: they are elements of this model, found by the set, and linked back here.
template <class Linked>
void kxGroup::CheckSet(const kxGrpHash* set, kxElType type, Linked linked) const {
  if (!set) return;
  kxCheck(set->GrpNum() > 0);
  int former = -1, pos, found;
  while (kxTpElem* const member = set->Step(former, 1, &pos)) {
    kxCheck(member->ElType() == type && model_->Has(member) && member->PrMdl() == model_);
    kxCheck(set->Search(member->ElID(), &found) == member && found == pos && linked(member));
    set->Step(pos, -1, &found);
    kxCheck(found == former);
    former = pos;
  }
}

kxStat kxGroup::IsValid() const {
  kxCheck(model_ && model_->Has(this));
  CheckSet(parents_, kxElGroup,
           [this](kxTpElem* parent) { return static_cast<kxGroup*>(parent)->HasChGrp(this); });
  CheckSet(children_, kxElGroup,
           [this](kxTpElem* child) { return static_cast<kxGroup*>(child)->HasPrGrp(this); });
  CheckSet(shells_, kxElShell,
           [this](kxTpElem* shell) { return static_cast<kxShell*>(shell)->ShlGrp() == this; });
  kxCheck(!childToParent_ == !parentToChild_);
  kxCheck(!childToParent_ || childToParent_->IsInverse(*parentToChild_));
  kxAssert(!transient_);
  return kxStatOk;
}
