// The host's model object: return codes, levels, paths, and the life of the world.
#include <gtest/gtest.h>

#include <filesystem>
#include <fstream>
#include <set>

#include "element/kxAtData.h"
#include "element/kxWorld.h"
#include "euler/kxGrpOp.h"
#include "host/NIMOKBModel.h"
#include "support/failing_heap.h"
#include "support/model_bytes.h"
#include "support/scratch_folder.h"
#include "support/world.h"

using namespace bytes;

namespace {

// The return code the host gets for an error, found the same way for each expectation below.
long Code(const NIMError& error) { return NIMError::GetReturn(2, error, nullptr, "", 0); }

// Unlike WorldTest this sets up no world: the model objects of a test bring it about. Their last
// one is gone when the destructor runs, so the world must be gone as well.
class ModelObject : public testing::Test {
 protected:
  ModelObject() : trace_(NIMPGXOutput::Redirect(nullptr)) {}
  ~ModelObject() override {
    EXPECT_FALSE(kx_World);
    NIMPGXOutput::Redirect(trace_);
  }

  NIMUnicodeString Path(const char* name) const { return (folder / name).c_str(); }
  void Save(const char* name, const Bytes& file) const { std::ofstream(folder / name) << file; }

  const Bytes cube = FileOf(Cube(), 2);
  const ScratchFolder folder;
  // A value no test expects, so that a call that fails to set the level is noticed.
  unsigned level = 99;

 private:
  std::ostream* const trace_;
};

TEST_F(ModelObject, EveryErrorHasACodeOfItsOwn) {
  // Zero is in the set from the start, as it means success and no error may share it. A second
  // insert of the same code fails and names the error.
  std::set<long> codes = {0};
#define X(kind, name, number, text) EXPECT_TRUE(codes.insert(Code(kxErr##name())).second) << #name;
  NIM_OKB_ERRORS(X)
#undef X
}

TEST_F(ModelObject, ReadsOneModel) {
  const std::unique_ptr<NIMOKBModel> model(NIMCreateOKBModel());
  EXPECT_EQ(model->GetTolerance(), 0);
  EXPECT_EQ(model->GetCurrentVersionLevel(), 3u);
  EXPECT_EQ(model->Write(Path("none")), Code(kxErrInvModel()));
  EXPECT_EQ(model->ReadBuffer(cube.data(), &level), 0);
  EXPECT_EQ(level, 2u);
  EXPECT_EQ(model->GetTolerance(), 1e-4);
  // An object that already holds a model refuses another, and the level of 2 from the first read
  // is set back to 0.
  EXPECT_EQ(model->ReadBuffer(cube.data(), &level), Code(kxErrInvModel()));
  EXPECT_EQ(level, 0u);
}

TEST_F(ModelObject, AddsTheExtensionUnlessThePathHoldsIt) {
  Save("a.r4zum", cube);
  Save("b.r4zum.old", cube);
  for (const char* name : {"a", "a.r4zum", "b.r4zum.old"})
    EXPECT_EQ(NIMOKBModelImp().Read(Path(name), nullptr), 0) << name;
  // "b" becomes "b.r4zum", which doesn't exist. "b.r4zum.old" above has the extension in its
  // middle and is taken as it stands.
  EXPECT_EQ(NIMOKBModelImp().Read(Path("b"), nullptr), Code(kxErrFileNoRead()));
}

TEST_F(ModelObject, ReadsFieldsThatSpanTheChunksOfAFile) {
  const Bytes text(200001, 'x');
  // The three bytes of "pad" fill the text up to a multiple of four: 200001 + 3 = 200004.
  Save("a.r4zum", File({}, 3, {Attr(0, "M+Text", U4(text.size()) + text + "pad")}));
  NIMOKBModelImp model;
  ASSERT_EQ(model.Read(Path("a"), nullptr), 0);
  const kxPtr<kxAtData> read = model.GetkxModel()->GetAttr("M+Text");
  EXPECT_EQ(Bytes(static_cast<const char*>(read->AtData()), read->AtSize()), text);
}

// A level is told just for the file of level 4, one above the current 3. A file that breaks off
// gives different codes from disk and from memory, so its code is left at 0 and chosen at the
// call.
TEST_F(ModelObject, TellsTheLevelOnlyWhenItIsTheFault) {
  const struct {
    Bytes file;
    long code;  // 0: it ends too early
    unsigned level;
  } cases[] = {
      {"", Code(kxErrInvVersion()), 0},
      {Raw(1e-4) + U4(0), Code(kxErrInvVersion()), 0},
      {File({}, 0), Code(kxErrInvVersion()), 0},
      {File({}, 4), Code(kxErrInvVersion()), 4},
      {cube.substr(0, 200), 0, 0},
      {File({Top(1, {KnownBody(1)})}), Code(kxErrAssert()), 0},
  };
  // One object serves for all cases, which works because a failed read leaves no model in it. The
  // last check in the loop makes sure of that.
  NIMOKBModelImp model;
  for (const auto& test : cases) {
    Save("a.r4zum", test.file);
    EXPECT_EQ(model.Read(Path("a"), &level), test.code ? test.code : Code(kxErrFileNoRead()));
    EXPECT_EQ(level, test.level);
    EXPECT_EQ(model.ReadBuffer(test.file.data(), test.file.size(), &level),
              test.code ? test.code : Code(kxErrBufferNoRead()));
    EXPECT_EQ(level, test.level);
    EXPECT_FALSE(model.GetkxModel() || kx_World->TopMdl());
  }
}

TEST_F(ModelObject, TheLastObjectEndsTheWorld) {
  auto first = std::make_unique<NIMOKBModelImp>(), second = std::make_unique<NIMOKBModelImp>();
  ASSERT_EQ(second->ReadBuffer(cube.data(), nullptr), 0);
  // This is E_FAIL, the general failure code of Windows.
  EXPECT_EQ(second->SetkxModel(nullptr), 0x80004005);
  // The copy counts as an object of its own: it keeps the world alive when first and then second
  // go, and the model it took over from second stays valid.
  NIMOKBModelImp copy(*first);
  first.reset();
  copy = *second;
  second.reset();
  ASSERT_TRUE(kx_World);
  EXPECT_EQ(copy.GetkxModel()->IsValid(), kxStatOk);
}

TEST_F(ModelObject, OpeningAndDeletingLeavesTheMemoryWhereItWas) {
  const Bytes file = FileOf(Cylinder());
  platform::Heap* const heap = kxMemory::SetHeap(&FailingHeap::Shared());
  {
    // Keeps the world from ending with each model in the loop, so that what is counted is what a
    // model leaves behind in a living world.
    const NIMOKBModelImp world;
    int blocks = 0;
    for (int i = 0; i < 100; ++i) {
      NIMOKBModelImp model;
      ASSERT_EQ(model.ReadBuffer(file.data(), nullptr), 0);
      // The model has to be deleted by hand, as in a host that closes a document.
      kx_World->MdlOp()->DelMdl(model.GetkxModel(), nullptr);
      // Measured after the first round, which may set up things that the world keeps for later
      // use.
      if (i == 0) blocks = FailingHeap::Shared().Blocks();
    }
    EXPECT_EQ(FailingHeap::Shared().Blocks(), blocks);
  }
  // Comes after the inner block, so that the world has given its blocks back to the heap they came
  // from.
  kxMemory::SetHeap(heap);
}

TEST_F(WorldTest, AModelObjectLeavesTheWorldOfItsHostAlone) {
  delete NIMCreateOKBModel();
  EXPECT_TRUE(kx_World);
}

}  // namespace
