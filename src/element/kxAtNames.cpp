#include "element/kxAtNames.h"

#define X(tag, name) const char* const KX_ATNM_##tag = name;
KX_ATTRIBUTE_NAMES(X)
#undef X
