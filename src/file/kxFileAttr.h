// The attributes that a file brings: their classes and their names.
#pragma once

#include "element/kxAtData.h"

// An empty attribute of one of the kernel's classes, kxAtUndefined included; null for any other code.
kxPtr<kxAtData> kxNewAttr(kxAtClass code, const char* name);

// The names that one read registers in the world. Unless Keep is called, they are cancelled with this object.
class kxNewAttrNames {
 public:
  kxNewAttrNames() = default;
  kxNewAttrNames(const kxNewAttrNames&) = delete;
  kxNewAttrNames& operator=(const kxNewAttrNames&) = delete;
  ~kxNewAttrNames() noexcept(false);

  void Register(const kxPtr<kxAtData>& prototype);  // of a name that is not taken
  void Keep() { prototypes_.Clear(); }

 private:
  kxArray<kxPtr<kxAtData>> prototypes_;
};
