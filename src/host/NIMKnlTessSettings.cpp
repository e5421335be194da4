// The kernel's tessellation settings.
#include "host/NIMKnlTessSettings.h"

#include <new>

void NIMKnlTessSettingsImp::SetTolerance(double tolerance) { values_.tolerance = tolerance; }

double NIMKnlTessSettingsImp::GetTolerance() { return values_.tolerance; }

void NIMKnlTessSettingsImp::SetTriType(kxTriType type) { values_.triType = type; }

NIMKnlTessSettings* NIMCreateKnlTessSettings() { return new (std::nothrow) NIMKnlTessSettingsImp; }
