// Writes the first inputs of both fuzz targets:  fuzz_seeds MODEL_FOLDER TEXT_FOLDER
#include <string>

#include "../support/sample.h"
#include "fuzz.h"

namespace {

// In every form. The binary model file comes last, since writing it empties the history.
void Write(kxModel* model, const std::string& name, char** folders) {
  for (int form = 0; form < 6; ++form) {
    const std::string path = folders[1] + ("/" + name) + std::to_string(form);
    sample::Euler()->WrMdl(model, path.c_str(), form % 3 == 0, form % 3 != 1, form >= 3);
  }
  NIMOKBModelImp document;
  document.SetkxModel(model);
  Require(document.Write((folders[0] + ("/" + name)).c_str()) == 0, "a seed can't be written");
}

}  // namespace

int main(int argc, char** argv) {
  Require(argc == 3, "usage: fuzz_seeds MODEL_FOLDER TEXT_FOLDER");
  NIMPGXOutput::Redirect(nullptr);
  const NIMOKBModelImp world;
  kxModel* const all = sample::Make();

  // Each shell alone makes a small input; it gets a history of its own.
  for (kxShell* shell : all->AllShl()) {
    kxModel* const one = sample::Euler()->CpyMdl(all, kxArray<kxShell*>(&shell, 1, 0));
    sample::Euler()->ChgMdl(one);
    sample::Step(one, [one] {
      sample::Euler()->MirShl(sample::Euler()->CpyShl(one->TopShl()), {}, {1, 0, 0});
    });
    sample::Step(one, [one] { sample::Euler()->DelShl(one->TopShl()); });
    kx_World->HstOp()->LcUndo(one);
    Write(one, "shell" + std::to_string(shell->ElID()) + "_", argv + 1);
  }
  Write(all, "all", argv + 1);
}
