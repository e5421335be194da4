// A host's class of attributes that keeps a list of the elements that carry it.
#pragma once

#include <set>

#include "element/kxAtData.h"

class Carried : public kxAtInt {
 public:
  using kxAtInt::kxAtInt;
  kxAtClass AtClass() const override { return kxAtOutside; }
  kxAtData* Instance() const override { return new Carried(AtName()); }
  void OnSetAttr(kxElem* element) const override { carriers.insert(element); }
  void OnDelAttr(kxElem* element) const override { strangers += carriers.extract(element).empty(); }

  static inline std::multiset<const kxElem*> carriers;
  static inline int strangers = 0;  // that it heard of only when they were gone
};
