// What the text solid data file asks of a model.
#include "file/kxSolidFile.h"

#include <algorithm>

#include "curve/kxCvSeq.h"
#include "curve/kxPoint.h"
#include "euler/kxEuler.h"
#include "surface/kxSfSet.h"

namespace {

constexpr int refusedSetKind = 3;  // of curve sets and surface sets: the kernel has no module for it

bool HasKnownSet(const kxShell* shell) {
  if (const kxSfSet* const set = shell->ShlSs()) return set->SsType() != refusedSetKind;
  const kxCvSeq* const curves = shell->ShlCs();
  return curves && curves->CsType() != refusedSetKind;
}

bool IsValid(const kxModel& model) {
  try {
    return model.IsValid() == kxStatOk;
  } catch (const NIMResourceError&) {  // not the model's fault
    throw;
  } catch (const NIMError&) {
    return false;
  }
}

}  // namespace

bool kxSolidFile::HasKnownSets(const kxModel& model) {
  return std::ranges::all_of(model.AllShl(), HasKnownSet);
}

bool kxSolidFile::IsSound(const kxModel& model) {
  if (!(model.MdlTol() <= kxMaxMdlTol) || !IsValid(model)) return false;
  for (const kxPoint* point = model.Top3Pt(); point; point = point->MdlNext()) {
    if (!point->PosPrm().IsFinite()) return false;
  }
  return true;
}
