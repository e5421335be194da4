// A module that brings the kernel along: it reads a model file, tessellates it, and meets an error.
#include <memory>

#include "element/kxWorld.h"
#include "foundation/kxLog.h"
#include "history/kxHstOp.h"
#include "host/NIMKnlTessellator.h"
#include "host/NIMOKBModel.h"

namespace {

// Counts the triangles of the faces that the tessellator hands over and ignores the rest of their
// data.
struct Counter : NIMKnlTessStore {
  void StoreFace(int, unsigned char, float*, int, float*, int, int*, int count, int*, int, int*, int*, int,
                 int*, kxVector*, int*) override {
    triangles += count;
  }
  int triangles = 0;
};

}  // namespace

// C linkage keeps the name plain, so that dlsym finds it as "Run". The result is true only if
// reading, tessellating, catching and logging all worked.
extern "C" bool Run(const char* path) {
  const std::unique_ptr<NIMOKBModel> model(NIMCreateOKBModel());
  if (model->Read(path, nullptr) != 0) return false;
  Counter counter;
  NIMKnlTessStore* store = &counter;
  NIMKnlTessellator(model.get()).Run(store);

  bool isCaught = false;
  try {
    kx_World->HstOp()->LcClose(nullptr, nullptr);
  } catch (const NIMOKBInternalError& error) {
    // The error must be caught by its type and also lead to the same meta object by address.
    isCaught = NIMOKBInternalError::MetaObject() == error.GetMetaObject();
  }
  kxLPrintf("ran\n");
  // The path of the log is checked after something was printed to it.
  return counter.triangles > 0 && isCaught && kxLogPathName[0];
}
