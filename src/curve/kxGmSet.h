// What curve sets and surface sets have in common.
#pragma once

#include "curve/kxGmData.h"

class kxBox;
class kxShell;

// A set marks the curves or surfaces of a shell as one object. It holds no geometry: its content is the
// topology of the shell that carries it. A set that no shell carries belongs to its model; a shell carries
// one set at most.
class kxGmSet : public kxGmOwned {
  KX_EDITORS
 public:
  kxShell* Shl() const;  // the shell that carries it; null without one
  kxBox BndBox(kxBoxType type) const;
  kxStat IsValid() const;  // -2 when no shell carries it

 protected:
  explicit kxGmSet(kxElType type) : kxGmOwned(type) {}

  int Kind() const { return TstFlag(kindBits); }
  kxShell* ReqShl() const;  // raises kxErrAssert without a shell
  kxGmSet* Next() const;    // the next set of this type in the order of the model's shells
  kxGmSet* Prev() const;

  static constexpr int kindBits = 0x7;

 private:
  kxGmSet* Walk(kxShell* (kxShell::*step)() const) const;
};
