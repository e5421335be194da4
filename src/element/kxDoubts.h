// What the short check of a model, or of the world, has to look at.
#pragma once

#include <span>

#include "element/kxElem.h"
#include "foundation/kxList.h"

// The faces, loops, edges and vertices that have changed since the check last passed them, and the groups
// whose links or matrices have, each once; of the world, the models in which anything has.
class kxDoubts {
 public:
  kxDoubts() { elements_.reserve(usual); }

  static bool Has(const kxTpElem* element) { return element->doubt_ != 0; }
  std::span<kxTpElem* const> All() const { return elements_; }

  // False when memory is exhausted. No change fails for that: all around the element is then in doubt.
  bool Add(kxTpElem* element) {
    if (Has(element)) return true;
    try {
      elements_.push_back(element);
    } catch (const NIMOKBResourceError&) {
      return false;
    }
    element->doubt_ = static_cast<int>(elements_.size());
    return true;
  }
  void Remove(kxTpElem* element) {
    if (!Has(element)) return;
    kxTpElem* const last = elements_.back();  // takes its place
    last->doubt_ = element->doubt_;
    elements_[last->doubt_ - 1] = last;
    element->doubt_ = 0;
    elements_.pop_back();
  }
  void Clear() {
    for (kxTpElem* element : elements_) element->doubt_ = 0;
    elements_.clear();
  }

 private:
  static constexpr int usual = 256;  // room that the changes of most steps find ready

  kxList<kxTpElem*> elements_;
};
