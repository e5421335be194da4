#include "basic/kxEdit.h"

#include <climits>
#include <span>

kxWantedIDs& kxWantedIDs::Add(kxElType type, int id) {
  kxAssert(id >= 1 && (id > model_->MaxID(type) || !model_->FindElem(id, type)));
  kxAssert(count_ < static_cast<int>(std::size(wanted_)));
  wanted_[count_++] = {type, id, false};
  return *this;
}

int kxWantedIDs::Take(kxElType type) {
  for (Wanted& wanted : std::span(wanted_, count_)) {
    if (wanted.type == type && !std::exchange(wanted.isTaken, true)) return wanted.id;
  }
  return 0;
}

void kxWantedIDs::Keep() {
  for (const Wanted& wanted : std::span(wanted_, count_)) {
    int& max = model_->maxIDs_[wanted.type];
    if (wanted.isTaken) max = std::max(max, wanted.id);
  }
}

kxMatrix kxEdit::Inverse(const kxMatrix& m) {
  kxMatrix inverse = m;
  if (!m.IsFinite() || !m.IsAffine() || !m.IsInverse(inverse.Invert(kxCurEps().Eps0())))
    kxErrInvMatrix().Throw(__FILE__, __LINE__);
  return inverse;
}

kxMatrix kxEdit::TrueToFlag(kxMatrix m) {
  m.F_() = m.IsRigid();
  if (!m.F()) return m;
  kxVector origin, x, y, z;
  m.OrigAxis(&origin, &x, &y, &z);
  return kxMatrix(origin, x, y, z, kxCurEps().Eps0(), kxCurEps().Eps0(), m.Prj());
}

void kxEdit::Register(kxModel* model, kxElem* element) {
  const kxElType type = element->ElType();
  if (const int id = model->wantedIDs_ ? model->wantedIDs_->Take(type) : 0)
    return Register(model, element, id);
  int& max = model->MaxID_(type);
  if (max == INT_MAX) kxErrOverflow().Throw(__FILE__, __LINE__);
  Register(model, element, max + 1);
  ++max;
}

void kxEdit::Register(kxModel* model, kxElem* element, int id) {
  if (element->HasTempAttr()) ++kx_World->tempsStored_;
  element->SetID(id);
  try {
    model->hash_->Insert(element);
  } catch (...) {
    element->SetID(0);
    throw;
  }
}

void kxEdit::Unregister(kxModel* model, kxElem* element) {
  model->hash_->Remove(element);
  element->SetID(0);
}

void kxEdit::TakeBack(kxModel* model, kxElem* element) {
  int& max = model->MaxID_(element->ElType());
  if (element->ElID() != 0 && element->ElID() == max) --max;
  Unregister(model, element);
}

void kxEdit::Delete(kxModel* model, kxElem* element) {
  model->hash_->Remove(element);
  delete element;
}

void kxEdit::Draft::Own(kxElem* element) {
  kxAssert(count_ < static_cast<int>(std::size(elements_)));
  elements_[count_++] = element;
  Register(model_, element);
}

kxEdit::Draft::~Draft() noexcept(false) {
  while (count_ > 0) {
    kxElem* const element = elements_[--count_];
    TakeBack(model_, element);
    delete element;
  }
}
