// Expecting errors: EXPECT_EQ(Raised([&] { array[9]; }), "Assert");
#pragma once

#include <string>

#include "platform/error.h"

// The kind of error that call raises, as in kxErrAssert(); empty when it raises none.
template <class Call>
std::string Raised(Call&& call) {
  try {
    call();
  } catch (const NIMError& e) {
    const std::string key = e.GetMsgId();
    const std::size_t begin = std::string("NIMOKBErr").size();
    return key.substr(begin, key.find("_ERR_") - begin);
  }
  return {};
}
