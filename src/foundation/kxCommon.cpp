#include "foundation/kxCommon.h"

#include "platform/system.h"

void kxCommon::kxNIMAssert(const char*, int condition) noexcept {
  if (!condition) NIMFatalError("AssertionFailed:v", nullptr, nullptr, nullptr, __FILE__, __LINE__);
}
