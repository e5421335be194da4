// Builds a part, takes that step back and forth, and saves the model:  example_build PATH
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

// Names, colours and visibility are the host's: the kernel keeps them as attributes, but doesn't interpret
// them. The asterisk has these undone, redone and saved with the model (kxAtData.h).
void Describe(kxFace* face) {
  const kxPtr<kxAtData> name = new kxAtChar("F*Name"), colour = new kxAtInt("F*Colour");
  const int rgb[] = {200, 30, 30};
  name->SetData("front", sizeof "front");
  colour->SetData(rgb, 3);
  for (const kxPtr<kxAtData>& attribute : {name, colour}) {
    kx_World->RegAttr(attribute->Instance());  // has an effect only once
    face->SetAttr(attribute, 0);
  }
}

// A write renumbers the model and empties its undo history. So it gets a copy.
bool Save(kxModel* model, const char* path) {
  kxModel* const copy = kx_World->Euler()->CpyMdl(model);
  NIMOKBModelImp file;
  file.SetkxModel(copy);
  const bool isSaved = file.Write(path) == 0;
  kx_World->Euler()->DelMdl(copy, nullptr);
  return isSaved;
}

}  // namespace

int main(int argc, char** argv) try {
  if (argc != 2) return std::fputs("usage: example_build PATH\n", stderr), 2;
  NIMPGXOutput::Redirect(nullptr);  // the kernel's trace lines
  const NIMOKBModelImp document;    // the first one starts the world, the last one ends it
  // A model that was read from a file has no history yet: Euler()->SetHst(model) gives it one.
  kxModel* const model = kx_World->Euler()->GenMdl(kxMdlHistory);
  kx_World->Euler()->ChgMdl(model);

  kxHstOp* const history = kx_World->HstOp();
  history->LcOpen(model, /*cancellable*/ kxTrue, 0);
  try {
    kxShell* const shell = part::Make();
    Describe(shell->TopFc());
    MakeBody(shell);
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

  if (!Save(model, argv[1])) return std::fprintf(stderr, "%s.r4zum can't be written\n", argv[1]), 1;
  std::printf("written to %s.r4zum\n", argv[1]);
} catch (const NIMError& error) {
  std::fprintf(stderr, "%s (%s:%d)\n", error.GetNLSMessage().CastToCharPtr(), error.GetSourceFileName(),
               error.GetSourceLineNumber());
  return 1;
}
