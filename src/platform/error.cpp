#include "platform/error.h"

#include <cstring>

namespace {

constexpr NIMMetaClass errorClass("NIMError", nullptr);
constexpr NIMMetaClass inputClass("NIMInputError", &errorClass);
constexpr NIMMetaClass internalClass("NIMInternalError", &errorClass);
constexpr NIMMetaClass resourceClass("NIMResourceError", &errorClass);

}  // namespace

bool NIMMetaClass::IsAKindOf(const char* name) const noexcept {
  for (const NIMMetaClass* c = this; c; c = c->base_)
    if (!std::strcmp(c->name_, name)) return true;
  return false;
}

const NIMMetaClass* NIMError::MetaObject() noexcept { return &errorClass; }
const NIMMetaClass* NIMInputError::MetaObject() noexcept { return &inputClass; }
const NIMMetaClass* NIMInternalError::MetaObject() noexcept { return &internalClass; }
const NIMMetaClass* NIMResourceError::MetaObject() noexcept { return &resourceClass; }

NIMUnicodeString NIMError::GetNLSMessage() const { return platform::MessageText(catalogue_, key_); }

long NIMError::GetReturn(int, const NIMError& error, void*, const char*, int) noexcept {
  const char* end = error.key_ + std::strlen(error.key_);
  const char* digits = end;
  while (digits > error.key_ && digits[-1] >= '0' && digits[-1] <= '9') --digits;
  if (digits == end) return 19999;
  long number = 0;
  for (; digits < end; ++digits) number = number * 10 + (*digits - '0');
  return 10000 + number;
}
