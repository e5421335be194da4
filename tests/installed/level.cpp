// Writes a part at the format level that R4ZUMForceLevel names and reads it back. Tags are kept from level 2
// on, and a file of a higher level is refused:  level LEVEL NEWER_FILE
#include <cmath>
#include <cstdio>
#include <memory>
#include <string>

#include "../../examples/part.h"
#include "euler/kxEuler.h"
#include "host/NIMOKBModel.h"

namespace {

// The face tag is the larger one, so it is also the highest tag of the model.
constexpr int shellTag = 70, faceTag = 90;

// Makes a model with one part inside two nested groups and tags on the shell and a face. The model
// is made current first, because the part and the groups are created without naming a model.
kxModel* TaggedPart() {
  kxEuler* const euler = kx_World->Euler();
  kxModel* const model = euler->GenMdl(kxMdlPlain);
  euler->ChgMdl(model);
  kxShell* const shell = part::Make();
  kxGroup *const top = euler->GenGrp(), *const body = euler->GenGrp();
  euler->AddGrp(top, body, nullptr);
  euler->AddShl(body, shell, nullptr);
  shell->SetTag(shellTag);
  shell->TopFc()->SetTag(faceTag);
  model->UpdateMaxTag(faceTag);
  return model;
}

double Area(const kxModel* model) {
  double area = 0;
  model->TopShl()->SfArea(kxTsFull, 16, 0.01, kxMatrix(), &area);
  return area;
}

int Fail(const char* what) {
  std::fprintf(stderr, "%s\n", what);
  return 1;
}

}  // namespace

int main(int, char** arguments) {
  const unsigned level = std::stoi(arguments[1]);
  NIMOKBModelImp writer, reader;
  unsigned found = 0;
  // Tried first, with nothing written yet. The refused read must still report the level it found,
  // and that must be above the forced one.
  if (reader.Read(arguments[2], &found) == 0 || found <= level) return Fail("the newer file is not refused");

  kxModel* const written = TaggedPart();
  writer.SetkxModel(written);
  char* block = nullptr;
  int size = 0;
  if (writer.WriteBuffer(block, size) != 0) return Fail("the part is not written");
  // From here on the block is released on each way out, including the early returns below.
  const std::unique_ptr<char[]> owner(block);
  if (reader.ReadBuffer(block, size, &found) != 0) return Fail("the part is not read");
  if (found != level) return Fail("the file has another level");

  const kxModel* const read = reader.GetkxModel();
  // Written as a negated comparison so that NaN, as from 0 / 0 for two empty areas, counts as a
  // failure.
  if (!(std::abs(Area(read) / Area(written) - 1) < 1e-3)) return Fail("the part has another shape");
  // The face is looked up by the ID it had in the written model, so IDs have to survive the format
  // as well.
  const int tags[] = {read->TopShl()->GetTag(), read->FindFc(written->TopShl()->TopFc()->ElID())->GetTag(),
                      read->GetMaxTag()};
  const bool isKept = tags[0] == shellTag && tags[1] == faceTag && tags[2] == faceTag;
  // At level 2 all three tags must have come through; at level 1 the comparison must fail, since
  // the tags are dropped.
  if (isKept != (level >= 2)) return Fail("the tags are not those of the level");
}
