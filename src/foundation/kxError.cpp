#include "foundation/kxError.h"

#include <string_view>

#include "platform/trace.h"

namespace {

// An error whose text cannot be traced for want of memory is still an error.
template <class Error>
Error Traced(const char* prefix, const char* key) noexcept {
  Error error(key, "NIMOKBErrors");
  NIMPGXOutput::GetOut() << prefix << platform::MessageText(error.GetMsgCatalog(), key) << "\n";
  NIMOKBCommonError();
  return error;
}

}  // namespace

template <class Error, class Base>
constinit const NIMMetaClass* kxErrorOf<Error, Base>::meta_object = nullptr;

template <class Error, class Base>
const NIMMetaClass* kxErrorOf<Error, Base>::MetaObject() noexcept {
  static const NIMMetaClass meta(Error::name, Base::MetaObject());
  return meta_object = &meta;
}

template class kxErrorOf<NIMOKBInputError, NIMInputError>;
template class kxErrorOf<NIMOKBInternalError, NIMInternalError>;
template class kxErrorOf<NIMOKBResourceError, NIMResourceError>;

void NIMOKBCommonError() noexcept {}

NIMOKBInputError NIMOKBCommonInputError(const char* key) noexcept {
  return Traced<NIMOKBInputError>("NIMOKBCommonInputError Message : ", key);
}
NIMOKBInternalError NIMOKBCommonInternalError(const char* key) noexcept {
  return Traced<NIMOKBInternalError>("NIMOKBCommonInternalError Message : ", key);
}
NIMOKBResourceError NIMOKBCommonResourceError(const char* key) noexcept {
  return Traced<NIMOKBResourceError>("NIMOKBResourceError Message : ", key);
}

#define X(kind, name, number, text) \
  NIMOKB##kind##Error kxErr##name() noexcept { return NIMOKBCommon##kind##Error(NIM_OKB_KEY(name, number)); }
NIM_OKB_ERRORS(X)
#undef X

bool kxIsNoMemory(const NIMError& error) noexcept {
  return std::string_view(error.GetMsgId()) == NIM_OKB_KEY(NoMemory, "0000");
}

void kxNoModule(std::source_location place) {
  kxErrNoModule().Throw(place.file_name(), static_cast<int>(place.line()));
}

void kxAssertFailed(std::source_location place) {
  kxErrAssert().Throw(place.file_name(), static_cast<int>(place.line()));
}

void kxCheckFailed(std::source_location place) {
  kxErrDestroyed().Throw(place.file_name(), static_cast<int>(place.line()));
}
