#include <cstring>

#include "platform/catalogue.h"
#include "platform/error.h"

namespace {

struct Message {
  const char* key;
  const char* text;
};

constexpr Message messages[] = {
#define X(kind, name, number, text) {NIM_OKB_KEY(name, number), text},
    NIM_OKB_ERRORS(X)
#undef X
};

}  // namespace

const char* platform::MessageText(const char* catalogue, const char* key) noexcept {
  if (!std::strcmp(catalogue, "NIMOKBErrors"))
    for (const Message& message : messages)
      if (!std::strcmp(message.key, key)) return message.text;
  return key;
}
