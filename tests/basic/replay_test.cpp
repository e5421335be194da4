// The replay entries beyond undo and redo, which the history's tests run: the table of keywords, the IDs of
// new elements, and what damaged records may hold.
#include <string>

#include "basic/kxBasic1.h"
#include "element/kxAtData.h"
#include "support/dump.h"
#include "support/raised.h"
#include "support/world.h"

namespace {

// Opens two members of kxBasic1 to the tests and adds At, which reads a bucket as it stands,
// without a search.
struct Keywords : kxBasic1 {
  using kxBasic1::InitOpHash;
  using kxBasic1::OpKeyNum;
  const kxOpData* At(int bucket) const { return keywords_[bucket]; }
};

TEST(Keywords, LeadToTheirRecords) {
  Keywords table;
  // Until InitOpHash has run, bucket 0 holds a pointer that is neither null nor an object, so it
  // must not be dereferenced. The null after the call is an ordinary empty bucket.
  EXPECT_FALSE(kxIsObject(table.At(0)));
  EXPECT_NE(table.At(0), nullptr);
  table.InitOpHash();
  EXPECT_EQ(table.At(0), nullptr);

  // OpKeyNum returns first, and the record lies in bucket, at or after it. NOP sits at its own
  // number 33, but DCS has number 24 and lies in 52, so the number alone does not name the record.
  const struct {
    const char* keyword;
    int first, bucket;
  } cases[] = {{"NOP    ", 33, 33},   {"KVFS   ", 81, 82},   {"KVE    ", 29, 32},   {"KCV    ", 27, 35},
               {"UPT    ", 38, 43},   {"DCS    ", 24, 52},   {"NEGSHL ", 149, 151}, {"MRKED  ", 104, 106},
               {"GENGRP ", 158, 159}, {"MRKHFVX", 219, 219}, {"TRSGRP ", 176, 176}, {"RELGRP ", 156, 157}};
  for (const auto& [keyword, first, bucket] : cases) {
    EXPECT_EQ(table.OpKeyNum(keyword), first) << keyword;
    ASSERT_NE(table.At(bucket), nullptr) << keyword;
    EXPECT_STREQ(table.At(bucket)->OpStr(kxFalse), keyword);
  }
  // Keywords are padded with blanks to seven characters; the bare letters are refused.
  EXPECT_EQ(Raised([&] { table.OpKeyNum("NOP"); }), "Assert");

  // A second InitOpHash keeps the record that is there. A copy of the table that comes and goes
  // must leave one reference, neither leaking the record nor freeing it early.
  const kxOpData* const former = table.At(33);
  table.InitOpHash();
  EXPECT_EQ(table.At(33), former);
  { const Keywords copy = table; }
  EXPECT_EQ(former->RefCnt(), 1u);
}

class ReplayTest : public WorldTest {
 protected:
  kxModel* const model = NewModel(kxMdlPlain);
  kxBasic* const basic = kx_World->Basic();
};

TEST_F(ReplayTest, NewElementsGetTheirLoggedIDs) {
  // The IDs are, in order, those of the half, shell, face, loop and vertex.
  basic->IMvfs(10, 20, 30, 40, 50);
  kxHalf* const h = model->FindHf(10);
  ASSERT_NE(h, nullptr);
  EXPECT_EQ(h->HfVx(), model->FindVx(50));
  EXPECT_EQ(h->HfLp()->ElID(), 40);
  EXPECT_EQ(h->HfLp()->LpFc(), model->FindFc(30));
  EXPECT_EQ(model->TopShl()->ElID(), 20);

  basic->IMev(10, 5, 10, 7, 8);  // the lone half becomes the left one of the new edge
  EXPECT_EQ(model->FindEd(7)->LfHf(), h);
  EXPECT_EQ(model->FindEd(7)->RtHf(), model->FindHf(5));
  // Halves 5 and 10 and vertex 8 do not pass the counters, which stay at 10 and 50.
  EXPECT_EQ(model->MaxHfID(), 10);
  EXPECT_EQ(model->MaxVxID(), 50);

  basic->IMev(5, 3, 12, 2, 9);  // neither in turn nor above the counter
  EXPECT_EQ(model->FindEd(2)->LfHf(), model->FindHf(12));
  EXPECT_EQ(model->FindEd(2)->RtHf(), model->FindHf(3));
  EXPECT_EQ(model->MaxHfID(), 12);
  EXPECT_EQ(model->FindHf(11), nullptr);
  // Gaps are not filled: the highest half logged is 12, so the next one is 13 and not 11.
  EXPECT_EQ(basic->Mvfs(model)->ElID(), 13);
}

// Far placements that were read from a file don't take each other back exactly.
TEST_F(ReplayTest, AGroupGoesWithTheRoundingInItsMatrix) {
  basic->IGenGrp(1);
  basic->ITrsGrp(1, kxMatrix().Move({1e-7, 0, 0}));
  basic->IDelGrp(1);
  EXPECT_EQ(model->TopGrp(), nullptr);

  basic->IGenGrp(1);
  basic->ITrsGrp(1, kxMatrix().Move({1e-5, 0, 0}));
  // A shift of 1e-7 passes for rounding, but 1e-5 is a placement that keeps the group from being
  // deleted.
  EXPECT_EQ(Raised([&] { basic->IDelGrp(1); }), "InvBasic");
}

TEST_F(ReplayTest, DamagedRecordsChangeNothing) {
  kx_World->RegAttr(new kxAtInt("_$Logged"));
  basic->IMvfs(1, 1, 1, 1, 1);
  basic->IMev(1, 2, 1, 1, 2);
  basic->IGenGrp(1);
  const std::string before = Dump(model);
  const struct {
    const char* name;
    void (*replay)(kxBasic*);
  } cases[] = {
      {"ID 0", [](kxBasic* b) { b->IMvfs(0, 2, 2, 2, 3); }},
      {"negative ID", [](kxBasic* b) { b->IMvfs(3, 2, 2, 2, -3); }},
      {"vertex ID in use", [](kxBasic* b) { b->IMvfs(3, 2, 2, 2, 2); }},
      {"half ID in use", [](kxBasic* b) { b->IMev(2, 1, 4, 2, 3); }},
      {"one ID for both halves", [](kxBasic* b) { b->IMev(2, 3, 3, 2, 3); }},
      {"no such half", [](kxBasic* b) { b->IMev(9, 3, 4, 2, 3); }},
      {"loop ID in use", [](kxBasic* b) { b->IMef(2, 2, 3, 4, 2, 1, 2); }},
      {"group ID in use", [](kxBasic* b) { b->IGenGrp(1); }},
      {"no such member behind", [](kxBasic* b) { b->IAddShl(1, 1, 9); }},
      {"no attribute", [](kxBasic* b) { b->ISetAt(1, kxElFace, nullptr); }},
      {"element of the world's type", [](kxBasic* b) { b->IDelAt(1, kxElWorld, nullptr); }},
      {"no logged attribute to change",
       [](kxBasic* b) {
         // The name is registered and face 1 exists; what is missing is an attribute of that name
         // on the face.
         const kxPtr<kxAtData> value = new kxAtInt("_$Logged");
         b->IChgAt(1, kxElFace, value->AtName(), 0, 1, value, value);
       }},
      {"no geometry", [](kxBasic* b) { b->IMpt(1, 1, nullptr); }},
  };
  for (const auto& [name, replay] : cases) {
    EXPECT_EQ(Raised([&] { replay(basic); }), "Assert") << name;
    // The cases share one model without a rebuild, so a trace left by one of them shows here. The
    // dump includes the ID counters, which a refused record must not raise either.
    EXPECT_EQ(Dump(model), before) << name;
  }
}

}  // namespace
