// The cross-boundary curves of a loop, and chains of halves.
#pragma once

#include "foundation/kxArray.h"

class kxBound;
class kxHalf;
class kxLoop;

// Halves that follow each other.
class kxEdSeq : public kxPtrAry<kxHalf> {
 public:
  using kxPtrAry::kxPtrAry;

  kxEdSeq Copy() const { return kxEdSeq(Data(), Size()); }
  // Parameters from 0 to 1 at which the halves join, such that the speed is continuous there.
  kxDoubleAry PrmSeq() const;
  kxEdSeq& Reverse();  // the mates, from the last to the first
};

class kxLoopBnd {
 public:
  explicit kxLoopBnd(const kxLoop* loop) : loop_(loop) {}
  kxLoopBnd(const kxLoopBnd&) = default;
  kxLoopBnd& operator=(const kxLoopBnd&) = default;
  virtual ~kxLoopBnd() = default;

  // Gives the bound of the loop its cross-boundary curves (kxBoundSides.h), when the face belongs to a set
  // that takes every kind of curve. The bound must have none yet.
  void AddCBDToBnd(kxBound& bound) const;

 private:
  const kxLoop* loop_;
};
