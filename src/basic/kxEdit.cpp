#include "basic/kxEdit.h"

#include <climits>

void kxEdit::Register(kxModel* model, kxElem* element) {
  int& max = model->MaxID_(element->ElType());
  if (max == INT_MAX) kxErrOverflow().Throw(__FILE__, __LINE__);
  Register(model, element, max + 1);
  ++max;
}

void kxEdit::Register(kxModel* model, kxElem* element, int id) {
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
