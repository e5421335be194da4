// Builds a part, takes that step back and forth, and writes the model:  example_build PATH
#include <cstdio>

#include "euler/kxEuler.h"
#include "history/kxHstOp.h"
#include "host/NIMOKBModel.h"
#include "part.h"
#include "platform/trace.h"

namespace {

void Show(const char* step, const kxModel* model) {
  const kxShell* const shell = model->TopShl();
  const auto count = [&](auto first) { return shell ? kxRing::Count((shell->*first)()) : 0; };
  std::printf("%-8s%2d faces, %2d edges, %2d vertices\n", step, count(&kxShell::TopFc),
              count(&kxShell::TopEd), count(&kxShell::TopVx));
}

// A model file holds the shells of bodies; a body is a group below a top group.
void MakeBody(kxShell* shell) {
  kxEuler* const euler = kx_World->Euler();
  kxGroup *const top = euler->GenGrp(), *const body = euler->GenGrp();
  euler->AddGrp(top, body, nullptr);
  euler->AddShl(body, shell, nullptr);
}

}  // namespace

int main(int argc, char** argv) try {
  if (argc != 2) return std::fputs("usage: example_build PATH\n", stderr), 2;
  NIMPGXOutput::Redirect(nullptr);  // the kernel's trace lines
  NIMOKBModelImp document;          // the first one starts the world
  // A model that was read from a file has no history yet: Euler()->SetHst(model) gives it one.
  kxModel* const model = kx_World->Euler()->GenMdl(kxMdlHistory);
  kx_World->Euler()->ChgMdl(model);
  document.SetkxModel(model);

  kxHstOp* const history = kx_World->HstOp();
  history->LcOpen(model, /*cancellable*/ kxTrue, 0);
  try {
    MakeBody(part::Make());
  } catch (const NIMError&) {
    history->LcCancel(model);  // takes back what the step has done so far
    throw;
  }
  history->LcClose(model, nullptr);
  Show("built", model);
  history->LcUndo(model);
  Show("undone", model);
  history->LcRedo(model);
  Show("redone", model);

  if (document.Write(argv[1]) != 0) return std::fprintf(stderr, "%s.r4zum can't be written\n", argv[1]), 1;
  std::printf("written to %s.r4zum\n", argv[1]);
} catch (const NIMError& error) {
  std::fprintf(stderr, "%s (%s:%d)\n", error.GetNLSMessage().CastToCharPtr(), error.GetSourceFileName(),
               error.GetSourceLineNumber());
  return 1;
}
