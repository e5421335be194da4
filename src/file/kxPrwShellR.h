// The step by which the body reader builds one shell.
#pragma once

#include "file/kxPrwBodyR.h"

// The shell of these records, in the current model, which has no history.
kxShell* kxPrwGenShell(const kxPrwBodyR& reader, const kxprw_shl_data& records, kxprw_geom_tab& shared);
