#include "foundation/kxError.h"

#include <gtest/gtest.h>

TEST(Error, KindKeyAndPlace) {
  try {
    kxErrInvCurve().Throw("room/file.cpp", 7);
  } catch (const NIMInputError& e) {
    EXPECT_STREQ(e.GetMsgId(), "NIMOKBErrInvCurve_ERR_0044");
  }
}
