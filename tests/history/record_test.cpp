/*
 * Takes the history's records through their text and binary forms and back. Samples supplies
 * arguments, AllRecords builds one record for each entry of the operation table, and Encode and
 * Decode turn them into bytes and back, with encodings compared in place of objects. FromText
 * finds the matching prototype when the class isn't known beforehand. Decoding depends on the
 * world: attribute names must be registered, and renumbering reads the highest IDs and the
 * tolerance of the current model, so the fixture sets up both.
 */
#include <gtest/gtest.h>

#include <memory>
#include <random>
#include <set>
#include <string>
#include <vector>

#include "curve/kxCurve.h"
#include "curve/kxCvLine.h"
#include "curve/kxPoint.h"
#include "element/kxAtData.h"
#include "foundation/kxStr.h"
#include "history/kxOpData.h"
#include "support/by_hand.h"
#include "support/raised.h"
#include "support/world.h"
#include "surface/kxSfPlane.h"
#include "surface/kxSurface.h"

namespace {

using Record = kxPtr<kxOpData>;

// Arguments for a record of every class: IDs and numbers that all differ, and values with content.
struct Samples {
  // The last number given out. As numbers only rise within a record, fields that are swapped or
  // lost change its encoding.
  int last = 0;
  kxPtr<kxAtData> attribute;
  kxSurface surface{new kxSfPlane(kxVector(1, 2, 3), kxVector(0, 0, 1))};
  kxCurve curve{new kxCvLine(kxVector(1, 2, 3), kxVector(4, 5, 6), kxSpModel), 1e-3};
  kxPoint point{new kxPtData(1, 2, 3), 1e-3};
  kxVector vectors[4];
  kxMatrix matrix;

  Samples() {
    kxAtInt* value = new kxAtInt("E$Sample");
    const int data[] = {7, -8, 9};
    value->SetData(data, 3);
    attribute = value;
    matrix.Move(kxVector(1, 2, 3));
  }

  // Takes the field kinds that have no overload of their own; where one matches exactly, it wins
  // over this template.
  int operator()(auto) { return ++last; }
  kxElType operator()(kxField::ElType) { return kxElEdge; }
  kxCsType operator()(kxField::CsType) { return static_cast<kxCsType>(2); }
  kxSsType operator()(kxField::SsType) { return static_cast<kxSsType>(2); }
  double operator()(kxField::Double) { return 0.25; }
  // Scaling is undone by the reciprocal, so the factor can't be 0. Both 4 and 0.25 are exact in
  // binary, and inverting twice gives 4 again.
  double operator()(kxField::Factor) { return 4; }
  const kxVector& operator()(kxField::Vector) {
    last += 3;
    // Returns a reference, so the vectors of one record need separate slots. Four calls in a row
    // from last = 0 use the slots 3, 2, 1 and 0, the first with the vector (1, 2, 3).
    return vectors[last % 4] = kxVector(last - 2, last - 1, last);
  }
  const kxMatrix& operator()(kxField::Matrix) { return matrix; }
  kxPoint* operator()(kxField::Point) { return &point; }
  kxCurve* operator()(kxField::Curve) { return &curve; }
  kxSurface* operator()(kxField::Surface) { return &surface; }
  kxAtData* operator()(kxField::Attr) { return attribute; }
  const char* operator()(kxField::Name) { return "E$Sample"; }
  int* operator()(kxField::Maxima) {
    // Static, because only a pointer is handed out and the array must outlive the call.
    static int ids[32];
    for (int& id : ids) id = ++last;
    return ids;
  }
};

#define KX_FIELD_SAMPLE(Kind, name) sample(kxField::Kind())

std::vector<Record> AllRecords() {
  std::vector<Record> records;
// The included table invokes this macro once per operation. Each block has its own Samples, so the
// numbers start at 1 for each record, and the braces make the arguments evaluate from left to
// right, in the order of the fields. Samples ends with the block, so a record can't rely on
// pointers into it.
#define KX_OPERATION(Name, code, undo, merges, ...)                                        \
  {                                                                                        \
    Samples sample;                                                                        \
    records.push_back(new kxOpL##Name{KX_FIELDS(KX_FIELD_SAMPLE, KX_COMMA, __VA_ARGS__)}); \
  }
#include "history/kxOpTable.h"
  return records;
}

std::string Encode(const kxOpData& record, kxBool text, kxBool inverse = kxFalse) {
  int length = 0;
  const std::unique_ptr<char[]> bytes(record.Encode(text, inverse, &length));
  // The length has to be passed, since binary records contain zero bytes.
  return std::string(bytes.get(), length);
}

// What a reader of text records sees: a newline follows each.
std::string Input(const kxOpData& record, kxBool text) { return Encode(record, text) + (text ? "\n" : ""); }

// Asks one prototype to read a record. The count in used tells the outcomes apart: -1 if the
// record belongs to another prototype, 0 if the input ends too early, otherwise the bytes that
// were read. Both failures return null; damaged content raises.
Record Decode(const kxOpData& prototype, kxBool text, std::string input, int* used, kxBool renumber = kxFalse,
              int release = 2) {
  // An exact copy on the heap, so that a read beyond the end is noticed.
  const std::unique_ptr<char[]> bytes(new char[input.size()]);
  std::copy(input.begin(), input.end(), bytes.get());
  return prototype.Decode(release, text, renumber, bytes.get(), static_cast<int>(input.size()), used);
}

// Decodes text that one of the prototypes accepts.
Record FromText(const std::string& text, kxBool renumber = kxFalse, int release = 2) {
  for (int i = 0; i < kxOpData::prototypeCount; ++i) {
    const Record prototype = kxOpData::Prototype(i);
    int used = 0;
    const Record record = Decode(*prototype, kxTrue, text + "\n", &used, renumber, release);
    // The prototype knows the keyword, so its answer stands. It can still be null, for a record
    // that is incomplete.
    if (used != -1) return record;
  }
  return nullptr;
}

std::string Renumbered(const kxOpData& record) {
  return Encode(*FromText(Encode(record, kxTrue), kxTrue), kxTrue);
}

std::string Flat(std::string text) {  // white space as single blanks, numbers as short as possible
  std::string flat;
  std::string word;
  // The added blank ends the last word, which would otherwise never be stored.
  for (const char c : text + " ") {
    if (!std::isspace(static_cast<unsigned char>(c))) {
      word += c;
      continue;
    }
    if (word.empty()) continue;
    char* end = nullptr;
    const double number = std::strtod(word.c_str(), &end);
    // The word counts as a number only if strtod used all of it: "5.000000000000000e-01" becomes
    // "0.5", while "MEV" stays as it is.
    if (*end == '\0') {
      char digits[32];
      std::snprintf(digits, sizeof digits, "%g", number + 0.0);  // without the sign of a zero
      word = digits;
    }
    flat += (flat.empty() ? "" : " ") + word;
    word.clear();
  }
  return flat;
}

class RecordTest : public WorldTest {
 protected:
  using ByHand = kxTestAccess::ByHand;

  RecordTest() {
    // Renumbering and tolerances are taken from the current model, so the one made by hand is put
    // in place directly.
    kxTestAccess::Current(kx_World) = model;
    kx_World->RegAttr(new kxAtInt("E$Sample"));
  }
  ~RecordTest() override { ByHand::Delete(model); }

  kxModel* const model = ByHand::Model();
};

TEST_F(RecordTest, EveryRecordReadsBackEqualAndNeedsAllItsBytes) {
  for (const Record& record : AllRecords()) {
    for (const kxBool text : {kxTrue, kxFalse}) {
      SCOPED_TRACE(record->OpStr(kxFalse));
      const std::string input = Input(*record, text);
      int used = 0;
      if (!text && record->OpType(kxFalse) == kxOpMirShl) {  // which needs a byte after it
        EXPECT_EQ(Decode(*record, text, input, &used), nullptr);
        // Even the whole binary form counts as incomplete for this operation, so there is no copy
        // to compare.
        EXPECT_EQ(used, 0);
        continue;
      }
      const Record copy = Decode(*record, text, input, &used);
      ASSERT_NE(copy, nullptr);
      // The newline that Input adds isn't counted as part of the record.
      EXPECT_EQ(used, static_cast<int>(Encode(*record, text).size()));
      EXPECT_EQ(Encode(*copy, text), Encode(*record, text));
      EXPECT_EQ(copy->IsTemp(), record->IsTemp());
      EXPECT_EQ(copy->RefCnt(), 1u);

      // Every shorter piece must be refused as incomplete, without an error. A text record of 17
      // bytes, such as "MEV    \t1\t7\t8\t3\t4", is cut at each length from 0 to 16.
      const std::size_t needed = input.size() - (text ? 1 : 0);
      for (std::size_t length = 0; length < needed; ++length) {
        ASSERT_EQ(Decode(*record, text, input.substr(0, length), &used), nullptr) << length;
        ASSERT_EQ(used, 0) << length;
      }
    }
  }
}

TEST_F(RecordTest, InverseOfTheInverseIsTheRecord) {
  std::set<std::string> keywords;
  for (const Record& record : AllRecords()) {
    const std::string keyword = record->OpStr(kxFalse);
    SCOPED_TRACE(keyword);
    EXPECT_EQ(keyword.size(), 7u);
    // No two operations may share a keyword, since reading picks the prototype by it.
    EXPECT_TRUE(keywords.insert(keyword).second);

    // The inverse usually belongs to another class, so its prototype has to be searched for.
    const Record inverse = FromText(Encode(*record, kxTrue, kxTrue));
    ASSERT_NE(inverse, nullptr);
    EXPECT_STREQ(inverse->OpStr(kxFalse), record->OpStr(kxTrue));
    EXPECT_EQ(inverse->OpType(kxFalse), record->OpType(kxTrue));
    EXPECT_EQ(inverse->OpType(kxTrue), record->OpType(kxFalse));
    // Flat evens out the sign of zeros, which changes when a vector with a zero in it is negated.
    EXPECT_EQ(Flat(Encode(*inverse, kxTrue, kxTrue)), Flat(Encode(*record, kxTrue)));
  }
  // A different count would mean that the operation table and the prototypes have drifted apart.
  EXPECT_EQ(keywords.size(), static_cast<std::size_t>(kxOpData::prototypeCount));
}

TEST_F(RecordTest, WritesTheEstablishedForm) {
  const kxVector v(1, 2, 3), w(4, 5, 6);
  EXPECT_EQ(Encode(kxOpLMev(1, 7, 8, 3, 4), kxTrue), "MEV    \t1\t7\t8\t3\t4");
  // 8 bytes for the keyword with its closing zero, then five numbers of 4 bytes each, lowest byte
  // first. The string below needs its explicit length 12, as it would otherwise end at the first
  // zero.
  EXPECT_EQ(Encode(kxOpLMev(1, 7, 8, 3, 4), kxFalse).size(), 28u);
  EXPECT_EQ(Encode(kxOpLMev(1, 7, 8, 3, 4), kxFalse).substr(0, 12), std::string("MEV    \0\1\0\0\0", 12));
  EXPECT_EQ(Encode(kxOpLRotShl(3, v, w, 0.5), kxTrue),
            "ROTSHL \t3\t1.000000000000000e+00\t2.000000000000000e+00\t3.000000000000000e+00\n"
            "\t4.000000000000000e+00\t5.000000000000000e+00\t6.000000000000000e+00\t5.000000000000000e-01");
  EXPECT_EQ(Encode(kxOpLTrsGrp(3, kxMatrix()), kxTrue).substr(0, 11), "TRSGRP \t3\n\t");
}

// Some operations turn into a partner with the same arguments, as MEV does into KEV. The others
// undo themselves with changed ones: the move is negated, the factor 4 becomes 0.25, and RINGMV
// swaps its second and fourth numbers. MIRSHL and NOP stay as they are.
TEST_F(RecordTest, WritesTheOppositeOfUnpairedOperations) {
  const kxVector v(1, 2, 3), w(4, 5, 6);
  kxMatrix move;
  move.Move(kxVector(1, 0, 0));
  const struct {
    Record record;
    const char* inverse;
  } cases[] = {
      {new kxOpLMev(1, 7, 8, 3, 4), "KEV 1 7 8 3 4"},
      {new kxOpLRingMv(5, 2, 5, 9, kxFalse), "RINGMV 5 9 5 2 0"},
      {new kxOpLMvShl(3, v), "MVSHL 3 -1 -2 -3"},
      {new kxOpLRotShl(3, v, w, 0.5), "ROTSHL 3 1 2 3 4 5 6 -0.5"},
      {new kxOpLSclShl(3, v, 4), "SCLSHL 3 1 2 3 0.25"},
      {new kxOpLMirShl(3, v, w), "MIRSHL 3 1 2 3 4 5 6"},
      {new kxOpLMrkEd(8, 5, kxTrue), "MRKED 5 8 1"},
      {new kxOpLNop(-1), "NOP -1"},
  };
  for (const auto& c : cases) EXPECT_EQ(Flat(Encode(*c.record, kxTrue, kxTrue)), c.inverse);

  const Record trs = new kxOpLTrsGrp(3, move);
  const std::string before = Encode(*trs, kxTrue);
  kxMatrix back;
  back.Move(kxVector(-1, 0, 0));
  EXPECT_EQ(Flat(Encode(*trs, kxTrue, kxTrue)), Flat(Encode(kxOpLTrsGrp(3, back), kxTrue)));
  // Writing the opposite inverts the matrix for the output only; the record must keep its own, or
  // a later redo would move the wrong way.
  EXPECT_EQ(Encode(*trs, kxTrue), before);

  kxMatrix flat;
  flat.M_(2, 2) = 0;
  flat.F_() = kxFalse;
  EXPECT_EQ(Raised([&] { Encode(kxOpLTrsShl(3, flat), kxTrue, kxTrue); }), "InvMatrix");
}

// The text form pads a name with blanks to 15 characters. The names therefore have fewer, exactly
// 15 and more than that, and some end in a blank or in $, which must not be lost with the padding.
TEST_F(RecordTest, AttributeNamesOfEveryLengthComeBack) {
  for (const char* name : {"E$A", "E$FifteenChars1", "E$SixteenChars12", "E$FifteenChar$$", "E$Blank ",
                           "E$ALongNameThatEndsIn$", "E$TheLongestNameOfThemAllWithABlankAtTheEnd "}) {
    SCOPED_TRACE(name);
    kx_World->RegAttr(new kxAtInt(name));
    const kxPtr<kxAtData> value = new kxAtInt(name);
    const int data = 5;
    value->SetData(&data, 1);
    const Record record = new kxOpLSetAt(12, kxElEdge, value);
    for (const kxBool text : {kxTrue, kxFalse}) {
      int used = 0;
      const Record copy = Decode(*record, text, Input(*record, text), &used);
      ASSERT_NE(copy, nullptr);
      EXPECT_EQ(Encode(*copy, text), Encode(*record, text));
    }
  }
  EXPECT_EQ(Encode(kxOpLSetAt(12, kxElEdge, Samples().attribute), kxTrue).substr(0, 30),
            "SETAT  \t12\t36\tE$Sample       \n");
}

// Each ID is raised by the highest of its own type. In MEV, 1, 7 and 8 are half edges and become
// 11, 17 and 18, edge 3 becomes 8 and vertex 4 becomes 10. A 0 means no element and stays 0, as in
// the first ADDSHL, where shell 7 becomes 16; in the second, 1 becomes 10. The number of a NOP
// isn't an ID and stays too.
TEST_F(RecordTest, IDsMoveAboveThoseOfTheModel) {
  for (const auto& [type, id] :
       {std::pair(kxElHalf, 10), std::pair(kxElEdge, 5), std::pair(kxElVertex, 6), std::pair(kxElSfSet, 10),
        std::pair(kxElGroup, 5), std::pair(kxElShell, 9), std::pair(kxElSurface, 30)}) {
    kxTestAccess::MaxID(model, type) = id;
  }
  const struct {
    const char* text;
    const char* renumbered;  // null: refused
  } cases[] = {
      {"MEV    \t1\t7\t8\t3\t4", "MEV 11 17 18 8 10"},
      {"TTYSS  \t4\t2", "TTYSS 14 2"},
      {"ADDSHL \t2\t7\t0", "ADDSHL 7 16 0"},
      {"ADDSHL \t2\t7\t1", "ADDSHL 7 16 10"},
      {"NOP    \t3", "NOP 3"},
      {"MRKED  \t8\t5\t1", "MRKED 13 10 1"},
      {"KEV    \t1\t7\t8\t3\t4", nullptr},
      {"MVE    \t1\t7\t8\t3\t4", nullptr},
      {"NEGSHL \t1", nullptr},
  };
  for (const auto& c : cases) {
    SCOPED_TRACE(c.text);
    if (c.renumbered) {
      EXPECT_EQ(Flat(Encode(*FromText(c.text, kxTrue), kxTrue)), c.renumbered);
    } else {
      EXPECT_EQ(Raised([&] { FromText(c.text, kxTrue); }), "Assert");
    }
  }

  Samples sample;
  // The highest surface is 30, so 12 becomes 42, while the 0 behind it stays. For SETAT the
  // element type decides: edge 1 becomes 6.
  EXPECT_EQ(Flat(Renumbered(kxOpLMsf(12, 0, &sample.surface))).substr(0, 8), "MSF 42 0");
  EXPECT_EQ(Flat(Renumbered(kxOpLSetAt(1, kxElEdge, sample.attribute))).substr(0, 10), "SETAT 6 36");
  const kxOpLSetAt ofModel(0, kxElModel, sample.attribute), ofLayer(1, kxElLayer, sample.attribute);
  EXPECT_EQ(Renumbered(ofModel), Encode(ofModel, kxTrue));
  EXPECT_EQ(Raised([&] { Renumbered(ofLayer); }), "Assert");
}

TEST_F(RecordTest, GeometryTakesACoarserToleranceOfTheModel) {
  Samples sample;
  kxTestAccess::Tolerance(model) = 0.5;
  kxCurve coarse = sample.curve.NoList(0.5);
  kxPoint coarsePoint = sample.point.NoList(0.5);
  // The samples have the tolerance 1e-3, finer than the model's 0.5. The model has no IDs yet, so
  // ID 1 stays 1 and the tolerance alone makes the difference.
  EXPECT_EQ(Renumbered(kxOpLMcv(1, 0, &sample.curve)), Encode(kxOpLMcv(1, 0, &coarse), kxTrue));
  EXPECT_EQ(Renumbered(kxOpLMpt(1, 0, &sample.point)), Encode(kxOpLMpt(1, 0, &coarsePoint), kxTrue));
}

TEST_F(RecordTest, GroupRecordsBeforeReleaseTwoAreShorter) {
  // Release 1 has no third number, and reading supplies 0 for it. Release 2 expects one, so the
  // same text gives no record.
  EXPECT_EQ(Flat(Encode(*FromText("ADDGRP \t1\t2", kxFalse, 1), kxTrue)), "ADDGRP 1 2 0");
  EXPECT_EQ(FromText("ADDGRP \t1\t2", kxFalse, 2), nullptr);
}

TEST_F(RecordTest, DamagedRecordsRaiseOrAreIncomplete) {
  const struct {
    const char* text;
    const char* error;
  } cases[] = {
      {"MEV    \t1\t-7\t8\t3\t4", "InvFormat"},
      {"MEV    \t1\tx\t8\t3\t4", "InvFormat"},
      {"SETAT  \t-1\t36\tE$Sample       \n1", "InvFormat"},
      {"CHGAT  \t-1\t36\t0\t0\tE$Sample       \n1", "InvFormat"},
      {"TTYCS  \t4\t8", "InvFormat"},
      {"TTYSS  \t4\t-1", "InvFormat"},
      {"SCLSHL \t3\t0\t0\t0\t0", "InvFormat"},
      {"SCLSHL \t3\t0\t0\t0\tinf", "InvFormat"},
      {"SETAT  \t1\t36\tE$Unknown      \n1", "FileInvAttr"},
      {"SETAT  \t1\t65572\t\t0\tE$Unknown      \n1", "InvFormat"},
      {"SETAT  \t1\t65572\t\t-5\tE$Unknown      \n1", "InvFormat"},
  };
  for (const auto& c : cases) {
    SCOPED_TRACE(c.text);
    EXPECT_EQ(Raised([&] { FromText(c.text); }), c.error);
  }
  // The count promises far more than the input holds. That makes the record incomplete rather than
  // damaged, unlike the counts 0 and -5 above.
  EXPECT_EQ(FromText("SETAT  \t1\t65572\t\t2000000000\tE$Sample"), nullptr);

  kxTestAccess::MaxID(model, kxElHalf) = 10;
  // 2147483640 + 10 is beyond the largest int, 2147483647, so the ID is refused instead of
  // wrapping round.
  EXPECT_EQ(Raised([&] { FromText("MRKHFLP\t2147483640\t1", kxTrue); }), "InvFormat");

  // Whatever the bytes are, reading ends with a record, with nothing, or with an error.
  std::mt19937 random(1);
  for (const Record& record : AllRecords()) {
    for (const kxBool text : {kxTrue, kxFalse}) {
      const std::string input = Input(*record, text);
      for (int i = 0; i < 200; ++i) {
        std::string damaged = input;
        // The first 7 bytes hold the keyword and are spared, or the prototype would turn the
        // record away before reading any fields. Up to three of the other bytes change.
        for (int k = 0; k < 3; ++k) damaged[7 + random() % (input.size() - 7)] = static_cast<char>(random());
        int used = 0;
        try {
          Decode(*record, text, damaged, &used);
        } catch (const NIMError&) {
        }
      }
    }
  }
}

TEST_F(RecordTest, ChangeRecordsRefuseNamesTheyCannotHold) {
  kxPtr<kxAtData> longName = new kxAtInt("E$SixteenChars12"), other = new kxAtInt("E$Other");
  // A change record holds names of up to 15 characters, so 16 are refused. The second call fails
  // because its values are named E$Other, not E$Sample as the record says.
  EXPECT_EQ(Raised([&] { kxOpLChgAt(1, kxElEdge, "E$SixteenChars12", 0, 0, longName, longName); }), "Assert");
  EXPECT_EQ(Raised([&] { kxOpLChgAt(1, kxElEdge, "E$Sample", 0, 0, other, other); }), "Assert");
}

TEST_F(RecordTest, AttributeRecordsLiveAsLongAsTheName) {
  const Record set = new kxOpLSetAt(1, kxElEdge, Samples().attribute);
  const Record mev = new kxOpLMev(1, 2, 3, 4, 5);
  EXPECT_TRUE(set->IsAlive() && mev->IsAlive());
  // Once the name is withdrawn, the record can no longer be replayed and reports itself dead;
  // closing an operation with a temporary attribute has the same effect on its records.
  kx_World->CanAttr("E$Sample");
  EXPECT_FALSE(set->IsAlive());
}

}  // namespace
