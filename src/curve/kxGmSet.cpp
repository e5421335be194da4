#include "curve/kxGmSet.h"

#include "element/kxModel.h"

kxShell* kxGmSet::Shl() const {
  if (!owner_) return nullptr;
  kxAssert(owner_->ElType() == (IsCarried() ? kxElShell : kxElModel));
  return IsCarried() ? static_cast<kxShell*>(owner_) : nullptr;
}

kxShell* kxGmSet::ReqShl() const {
  kxShell* shell = Shl();
  kxAssert(shell != nullptr);
  return shell;
}

kxBox kxGmSet::BndBox(kxBoxType type) const { return ReqShl()->BndBox(type); }

kxGmSet* kxGmSet::Next() const { return Walk(&kxShell::NextShl); }
kxGmSet* kxGmSet::Prev() const { return Walk(&kxShell::PrevShl); }

kxGmSet* kxGmSet::Walk(kxShell* (kxShell::*step)() const) const {
  const kxShell* shell = Shl();
  while (shell && (shell = (shell->*step)())) {
    kxGmElem* set = shell->ShlGm();
    if (set && set->ElType() == ElType()) return static_cast<kxGmSet*>(set);
  }
  return nullptr;
}

kxStat kxGmSet::IsValid() const {
  const kxModel* model = PrMdl();
  kxCheck(model && model->Has(this));
  kxCheck(owner_->ElType() == (IsCarried() ? kxElShell : kxElModel));
  if (!IsCarried()) return kxStatIncomplete;
  kxCheck(Shl()->ShlGm() == this);
  return kxStatOk;
}
