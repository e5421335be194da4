#include "element/kxShell.h"
#include "surface/kxBound.h"
#include "surface/kxSurface.h"

// Without surface construction no boundaries are made, and no surfaces from them.
kxBound kxLoop::Bound(kxBool, kxExtType) const { return kxBound(); }
kxArray<kxBound> kxFace::Bound(kxBool, kxExtType) const { return kxArray<kxBound>(); }
kxSurface kxFace::IntplSf(kxBool, kxBool, kxBool) const { return kxSurface(); }
