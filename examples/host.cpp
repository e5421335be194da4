// The smallest host: catches a kernel error by its type.
#include <cstdio>

#include "foundation/kxError.h"

int main() {
  try {
    kxErrNoModule().Throw(__FILE__, __LINE__);
  } catch (const NIMError& error) {
    std::printf("%s: %s\n", error.IsA(), error.GetMsgId());
  }
}
