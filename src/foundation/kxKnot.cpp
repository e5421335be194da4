#include "foundation/kxKnot.h"

#include "foundation/kxEps.h"

int kxKnot::Compare(const void* a, const void* b) {
  kxAssert(a && b);
  const kxKnot& p = *static_cast<const kxKnot*>(a);
  const kxKnot& q = *static_cast<const kxKnot*>(b);
  const kxEpsValues& eps = kxCurEps();
  const int order = eps.Compare(p.value_, q.value_, eps.Eps0());
  return order ? order : (p.multiplicity_ > q.multiplicity_) - (p.multiplicity_ < q.multiplicity_);
}
