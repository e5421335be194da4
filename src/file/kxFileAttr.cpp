// The attributes that a file brings: their classes and their names.
#include "file/kxFileAttr.h"

#include "element/kxWorld.h"

kxPtr<kxAtData> kxNewAttr(kxAtClass code, const char* name) {
  // clang-format off
  switch (code) {
    case kxAtUndefined:   return new kxAtUndef(name);
    case kxAtBytes:       return new kxAtChar(name);
    case kxAtInts:        return new kxAtInt(name);
    case kxAtDoubles:     return new kxAtDouble(name);
    case kxAtVectors:     return new kxAtVector(name);
    case kxAtMatrices:    return new kxAtMatrix(name);
    case kxAtTrsPoints:   return new kxAtTrsPnt(name);
    case kxAtTrsVectors:  return new kxAtTrsVec(name);
    case kxAtTrsMatrices: return new kxAtTrsMat(name);
    default:              return nullptr;
  }
  // clang-format on
}

// Newest first: the world finds those at once.
kxNewAttrNames::~kxNewAttrNames() noexcept(false) {
  for (int i = prototypes_.Size(); i-- > 0;)
    kxInDestructor([&] { kx_World->CanAttr(prototypes_[i]->AtName()); });
}

void kxNewAttrNames::Register(const kxPtr<kxAtData>& prototype) {
  kxAssert(prototype && !kx_World->FindAttr(prototype->AtName()));
  prototypes_.Insert(prototype, -1);
  kx_World->RegAttr(prototype);
}
