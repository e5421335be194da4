// Reads any bytes as a text solid data file. What is accepted must be valid; then its history is undone and
// redone, which may raise, since a history is checked only when it is replayed.
#include <sys/mman.h>
#include <unistd.h>

#include <string>

#include "euler/kxEuler.h"
#include "fuzz.h"
#include "history/kxHistory.h"
#include "history/kxHstOp.h"

namespace {

// The path of a file in memory that holds the bytes.
std::string FileOf(const std::uint8_t* data, std::size_t size) {
  static const int file = memfd_create("input", 0);
  Require(ftruncate(file, 0) == 0 && pwrite(file, data, size, 0) == static_cast<ssize_t>(size), "no file");
  return "/proc/self/fd/" + std::to_string(file);
}

template <class Call>
bool Succeeds(Call call) {
  try {
    call();
    return true;
  } catch (const NIMError&) {
    return false;
  }
}

}  // namespace

extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size) {
  NIMPGXOutput::Redirect(nullptr);
  const NIMOKBModelImp world;
  const std::string path = FileOf(data, size);
  kxBool text, order, withHistory = kxTrue;
  kxModel* model = nullptr;
  if (!Succeeds([&] { model = kx_World->Euler()->RdMdl(path.c_str(), &text, &order, &withHistory); })) {
    Require(!kx_World->TopMdl(), "a failed read left a model");
    return 0;
  }
  Require(kx_World->IsValid() == kxStatOk, "the model that was read isn't valid");

  const kxHistory* const history = model->LcHst();
  if (!history) return 0;
  Succeeds([&] {
    while (history->CtNode()->PrNode()) kx_World->HstOp()->LcUndo(model);
    while (history->CtNode()->ChNode()) kx_World->HstOp()->LcRedo(model);
  });
  return 0;
}
