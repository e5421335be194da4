#pragma once

#include "basic/kxBasic0.h"

// The basic operations of level 1 are those of level 0.
class kxBasic1 : public kxBasic0 {};
