// The host's model object: the life of the world, and errors as return codes.
#include "host/NIMOKBModel.h"

#include <cstdio>
#include <cstring>
#include <utility>

#include "element/kxWorld.h"
#include "file/kxPrwModel.h"
#include "host/kxGeom1.h"

namespace {

constexpr const char* extension = ".r4zum";
constexpr long failure = 0x80004005;

int worldOwners = 0;  // the objects that live in a world that one of them has built

long Code(const NIMError& error, std::source_location place = std::source_location::current()) {
  return NIMError::GetReturn(2, error, nullptr, "ZUMKnlBase.m/src/NIMOKBModelImp",
                             static_cast<int>(place.line()));
}

// The code that the work answers, or that of the error that it raises.
template <class Work>
long Guarded(Work work) {
  try {
    return work();
  } catch (const NIMError& error) {
    return Code(error);
  } catch (const std::bad_alloc&) {
    return Code(kxErrNoMemory());
  }
}

NIMUnicodeString WithExtension(NIMUnicodeString path) { return path += extension; }

}  // namespace

NIMOKBModel* NIMCreateOKBModel() { return new (std::nothrow) NIMOKBModelImp; }

NIMOKBModelImp::NIMOKBModelImp() : ownsWorld_(!kx_World || worldOwners > 0) {
  if (!kx_World) InitKxWorld();
  worldOwners += ownsWorld_;
}

NIMOKBModelImp::NIMOKBModelImp(const NIMOKBModelImp& other)
    : model_(other.model_), ownsWorld_(other.ownsWorld_) {
  worldOwners += ownsWorld_;
}

NIMOKBModelImp& NIMOKBModelImp::operator=(const NIMOKBModelImp& other) {
  NIMOKBModelImp copy(other);
  std::swap(model_, copy.model_);
  std::swap(ownsWorld_, copy.ownsWorld_);
  return *this;
}

NIMOKBModelImp::~NIMOKBModelImp() {
  if (ownsWorld_ && --worldOwners == 0 && kx_World) KillKxWorld();
}

// A world that can't be set up is taken down again: without one, reads answer kxErrInvWorld.
long NIMOKBModelImp::InitKxWorld() {
  const long code = Guarded([] {
    const bool isReady =
        kxWorld::NewWld(nullptr) == kxStatOk &&
        kx_World->InitWld(new (std::nothrow) kxGeom1, new (std::nothrow) kxTopo1) == kxStatOk;
    return isReady ? 0 : failure;
  });
  if (code == 0) return 0;
  if (kx_World) KillKxWorld();
  std::fputs("ZUM Kernel initialization failed.\n", stderr);
  return failure;
}

// Nobody could hear of an error here; it has written its trace line.
void NIMOKBModelImp::KillKxWorld() {
  const auto attempt = [](auto step) {
    try {
      step();
    } catch (...) {
    }
  };
  attempt([] { kx_World->TermWld(); });
  attempt([] { kxWorld::DelWld(); });
}

template <class Reading, class Error>
long NIMOKBModelImp::Load(unsigned int* level, Reading read, Error failed) {
  if (level) *level = 0;
  if (model_) return Code(kxErrInvModel());
  if (!kx_World) return Code(kxErrInvWorld());
  unsigned int found = 0;
  const long code = Guarded([&] {
    model_ = read(&found);
    if (!model_) found = 0;
    return model_ ? 0 : Code(failed());
  });
  if (level) *level = found;
  return code;
}

long NIMOKBModelImp::Read(const NIMUnicodeString& path, unsigned int* level) {
  const auto read = [&](unsigned int* found) {
    const NIMUnicodeString name = std::strstr(path.CastToCharPtr(), extension) ? path : WithExtension(path);
    return kxPrwLocalFile().RdMdl(name.CastToCharPtr(), found);
  };
  return Load(level, read, kxErrFileNoRead);
}

long NIMOKBModelImp::ReadBuffer(const char* buffer, unsigned int* level) {
  return Load(
      level, [&](unsigned int* found) { return kxPrwBuffer().RdMdl(buffer, found); }, kxErrBufferNoRead);
}

long NIMOKBModelImp::ReadBuffer(const char* buffer, std::size_t size, unsigned int* level) {
  const auto read = [&](unsigned int* found) { return kxPrwBuffer().RdMdl(buffer, size, found); };
  return Load(level, read, kxErrBufferNoRead);
}

template <class Writing, class Error>
long NIMOKBModelImp::Save(Writing write, Error failed) {
  if (!model_) return Code(kxErrInvModel());
  return Guarded([&] { return write() ? 0 : Code(failed()); });
}

long NIMOKBModelImp::Write(const NIMUnicodeString& path) {
  return Save([&] { return kxPrwLocalFile().WrMdl(WithExtension(path).CastToCharPtr(), model_); },
              kxErrFileNoWrite);
}

long NIMOKBModelImp::WriteBuffer(char*& buffer, int& size) {
  return Save([&] { return kxPrwBuffer().WrMdl(buffer, size, model_); }, kxErrBufferNoWrite);
}

unsigned int NIMOKBModelImp::GetCurrentVersionLevel() { return kxPrwLevel(); }

double NIMOKBModelImp::GetTolerance() { return model_ ? model_->MdlTol() : 0; }

long NIMOKBModelImp::SetkxModel(kxModel* model) {
  if (model_) return failure;
  model_ = model;
  return 0;
}
