// Attributes by themselves: names, values, records, and the table that finds them.
#include <gtest/gtest.h>

#include <climits>
#include <cstring>
#include <functional>
#include <map>
#include <memory>
#include <random>
#include <string>
#include <vector>

#include "element/kxAtData.h"
#include "element/kxAtNames.h"
#include "support/access.h"
#include "support/raised.h"

using Value = kxPtr<kxAtData>;

// Names come in as std::string and go on as char pointers. Capacity is GetCnt(), the number of
// slots, while AtNum is the number of entries; the tests of the table compare the two.
struct kxTestAccess::Attr {
  static int KeyNum(const char* name, int size) { return kxAtHash::KeyNum(name, size); }
  static int Capacity(const kxAtHash& table) { return static_cast<int>(table.GetCnt()); }
  static int AtNum(const kxAtHash& table) { return table.AtNum(); }
  static Value Search(const kxAtHash& table, const std::string& name) { return table.Search(name.c_str()); }
  static Value Insert(kxAtHash& table, const Value& value) { return table.Insert(value); }
  static Value Remove(kxAtHash& table, const std::string& name) { return table.Remove(name.c_str()); }
  static kxArray<Value> GetAll(const kxAtHash& table) { return table.GetAll(); }
};

namespace {

using Table = kxTestAccess::Attr;

struct Record {
  std::string bytes;

  Record(const Value& value, kxBool text) {
    int length = 0;
    // The caller owns the buffer and frees it with delete[]. The length has to come back
    // separately, because a binary record may contain zero bytes and can't be measured as a C
    // string.
    const std::unique_ptr<char[]> buffer(value->Encode(text, &length));
    EXPECT_LE(length, value->MaxLen(text));
    bytes.assign(buffer.get(), length);
  }
};

// Decodes from a buffer that ends with the record, so that the sanitizer sees a read beyond it.
Value Decoded(const kxAtData& prototype, kxBool text, const std::string& record, int* used) {
  const std::unique_ptr<char[]> exact(new char[record.size()]);
  std::memcpy(exact.get(), record.data(), record.size());
  *used = -9;
  // The -9 put into *used beforehand is no result that a test accepts after a failure, so a Decode
  // that leaves *used alone is noticed where 0 is expected.
  return prototype.Decode(text, exact.get(), static_cast<int>(record.size()), used);
}

// Some distinct values of each type.
template <class T>
T Some(int i) {
  // A char wraps around: i = 7 gives 260, which becomes 4. As 37 is odd, values of i less than 256
  // apart still give different chars.
  return static_cast<T>(i * 37 + 1);
}
// These are multiples of 1/8, exact in binary, so they survive the way through text and can be
// compared byte by byte. For i = 0 the minus applies to an int, which avoids a negative zero.
template <>
kxVector Some(int i) {
  return {i + 0.5, -i * 0.25, 0.125 * i};
}
template <>
kxMatrix Some(int i) {
  return kxMatrix().Move(Some<kxVector>(i));
}

// A typed test takes a single type parameter, so the attribute class and the type of its values
// travel together.
template <class Class, class Type>
struct Case {
  using Attribute = Class;
  using T = Type;
};

template <class>
class AttributeValues : public testing::Test {};

using Cases =
    testing::Types<Case<kxAtChar, char>, Case<kxAtUndef, char>, Case<kxAtInt, int>, Case<kxAtDouble, double>,
                   Case<kxAtVector, kxVector>, Case<kxAtMatrix, kxMatrix>, Case<kxAtTrsPnt, kxVector>,
                   Case<kxAtTrsVec, kxVector>, Case<kxAtTrsMat, kxMatrix>>;
TYPED_TEST_SUITE(AttributeValues, Cases);

}  // namespace

TEST(AttributeName, SaysHowItIsTreated) {
  // The first character decides the kinds of elements (ElBit), with _ and a small letter standing
  // for the widest mask. The second decides the rest: @ ^ $ * are logged, % ^ temporary, # $ + *
  // of the user, + * saved.
  const struct {
    const char* name;
    bool isLogged, isTemp, isUser, isSaved;
    unsigned kinds;
  } cases[] = {
      {"E!BndBox", false, false, false, false, 0x10000},
      {"S@RndFact", true, false, false, false, 0x100000},
      {"G%+++++0", false, true, false, false, 0x200000},
      {"F^+++++0", true, true, false, false, 0x40000},
      {"V#", false, false, true, false, 0x2000},
      {"H$elevenchar", true, false, true, false, 0x8000},
      {"M+_ColorBarString", false, false, true, true, 0x400000},
      {"L*a", true, false, true, true, 0x20000},
      {"Y!LyrOdr", false, false, false, false, 0x80000},
      {"W!LyrOdr", false, false, false, false, 0x800000},
      {"_@UserID", true, false, false, false, 0xFFFFFFF},
      {"c%Normal", false, true, false, false, 0xFFFFFFF},
  };
  for (const auto& c : cases) {
    const Value value(new kxAtInt(c.name));
    EXPECT_STREQ(value->AtName(), c.name);
    EXPECT_EQ(value->AtType(), c.isLogged ? kxAtLogged : kxAtPlain) << c.name;
    EXPECT_EQ(value->IsTemp(), c.isTemp) << c.name;
    EXPECT_EQ(value->IsUser(), c.isUser) << c.name;
    EXPECT_EQ(value->IsSaved(), c.isSaved) << c.name;
    EXPECT_EQ(value->ElBit(), c.kinds) << c.name;
  }
  // The static queries accept a name too short to have a second character and answer with zero,
  // although making an attribute called "E" is refused below.
  for (const char* name : {"", "V"}) EXPECT_FALSE(kxAtData::IsUser(name) || kxAtData::AtType(name)) << name;

  // A missing or unknown second character is InvAttr. Null, an empty name, a blank in front and a
  // wrong length are Assert: after ! the three characters of Box are too few and the eight of
  // BoundBox too many, while user names such as V# and L*a are free in length.
  const std::pair<const char*, const char*> refused[] = {
      {"", "Assert"},          {" !BndBox", "Assert"}, {"E!Box", "Assert"}, {"E!BoundBox", "Assert"},
      {"E?BndBox", "InvAttr"}, {"E", "InvAttr"},       {nullptr, "Assert"}};
  // A structured binding can't be captured by a lambda before C++20, hence the copy name = name.
  // The message replaces null because a null char pointer must not be streamed.
  for (const auto& [name, error] : refused)
    EXPECT_EQ(Raised([name = name] { kxAtInt value(name); }), error) << (name ? name : "null");
  EXPECT_EQ(Raised([] { kxAtData::IsTemp(nullptr); }), "Assert");
}

// Every operation in random order, against a plain list of values.
TYPED_TEST(AttributeValues, FollowAStandardContainer) {
  using T = typename TypeParam::T;
  // The fixed seed repeats the same sequence in every run, so a failing step can be reached again.
  std::mt19937 random(11);
  const auto below = [&](std::size_t n) { return static_cast<int>(random() % n); };
  Value value(new typename TypeParam::Attribute("_*value"));
  std::vector<T> expected;
  // AtData has to be null exactly when there are no values. A fatal assertion leaves just this
  // lambda, which is why the loop asks HasFatalFailure after the call.
  const auto isExpected = [&](const Value& v, const std::vector<T>& values) {
    ASSERT_EQ(v->AtSize(), static_cast<int>(values.size()));
    ASSERT_EQ(v->AtData() == nullptr, values.empty());
    for (std::size_t i = 0; i < values.size(); ++i)
      ASSERT_FALSE(std::memcmp(static_cast<const T*>(v->AtData()) + i, &values[i], sizeof(T))) << i;
  };
  for (int step = 0; step < 3000; ++step) {
    const int size = static_cast<int>(expected.size());
    std::vector<T> fresh;
    for (int n = below(5); n-- > 0;) fresh.push_back(Some<T>(below(1000)));
    const int count = static_cast<int>(fresh.size());
    const int start = below(4);
    switch (below(7)) {
      case 0:
        value->SetData(count ? fresh.data() : nullptr, count);
        expected = fresh;
        break;
      case 1:
        value->ChgSize(count);
        // resize fills new places with T(), so ChgSize must fill its own with the same bytes when
        // it grows; when it shrinks, the values in front stay.
        expected.resize(count);
        break;
      case 2:
        // ChgData overwrites without growing and hands back the old values as an attribute of
        // their own. With size 3, start 2 and count 2 the range would end at 4, so it raises
        // Assert and changes nothing.
        if (count && start + count <= size) {
          const Value old = value->ChgData(fresh.data(), count, start);
          isExpected(old, {expected.begin() + start, expected.begin() + start + count});
          std::copy(fresh.begin(), fresh.end(), expected.begin() + start);
        } else if (count) {
          ASSERT_EQ(Raised([&] { value->ChgData(fresh.data(), count, start); }), "Assert");
        }
        break;
      case 3:  // its own values
        if (size > 1) {
          // The source lies inside the storage being replaced: {a, b, c} must become {b, c}.
          // SetData therefore can't free or overwrite its old array before it has read the new
          // values.
          value->SetData(static_cast<const T*>(value->AtData()) + 1, size - 1);
          expected.erase(expected.begin());
        }
        break;
      case 4: {
        // Emptying the original after the copy shows that the two share no storage. The assignment
        // then lets go of the original and goes on with the copy.
        const Value copy = value->Copy();
        ASSERT_TRUE(copy->IsSame(value));
        value->ChgSize(0);
        value = copy;
        break;
      }
      case 5:
        // The call must leave size and values as they were, which the check after the switch
        // confirms. The inner cast takes the raw pointer out of the kxPtr, the outer one goes down
        // to the class under test.
        static_cast<typename TypeParam::Attribute*>(static_cast<kxAtData*>(value))->AtData_();
        break;
      case 6:
        ASSERT_EQ(Raised([&] { value->SetData(nullptr, 1); }), "Assert");
        ASSERT_EQ(Raised([&] { value->ChgSize(-1); }), "Assert");
        // A second holder makes the attribute shared, and SetData refuses to change a shared one
        // with InvAttr. The holder goes at the end of the switch, so the next step can write
        // again.
        const Value second = value;
        ASSERT_EQ(Raised([&] { value->SetData(nullptr, 0); }), "InvAttr");
        break;
    }
    isExpected(value, expected);
    if (testing::Test::HasFatalFailure()) return;
  }
}

TYPED_TEST(AttributeValues, SurviveEncoding) {
  using T = typename TypeParam::T;
  const typename TypeParam::Attribute prototype("_*value");
  for (const int n : {0, 1, 2, 3, 70}) {
    const Value value = prototype.Copy();
    for (int i = 0; i < n; ++i) {
      value->ChgSize(i + 1);
      const T one = Some<T>(i);
      // ChgData returns the overwritten value; wrapping it in a Value releases it at once.
      Value(value->ChgData(&one, 1, i));
    }
    for (const kxBool text : {kxTrue, kxFalse}) {
      const Record record(value, text);
      int used;
      // In text a number ends with the white space after it.
      const Value back = Decoded(prototype, text, record.bytes + "\n   ", &used);
      // The white space added behind the record doesn't count as used. With no values, the number
      // of characters used is left open.
      ASSERT_TRUE(back && back->IsSame(value)) << n;
      EXPECT_TRUE(n == 0 || used == static_cast<int>(record.bytes.size())) << used;
      EXPECT_EQ(back->AtClass(), prototype.AtClass());
      // A record that ends too early gives no attribute.
      for (std::size_t length = 0; n < 70 && length < record.bytes.size(); ++length) {
        // If Decode raises, the assignment doesn't take place and cut stays null. Cutting
        // 5.000000000000000e-01 after e-0 leaves a readable 5, which must still be refused because
        // no white space follows it.
        Value cut;
        const std::string error =
            Raised([&] { cut = Decoded(prototype, text, record.bytes.substr(0, length), &used); });
        EXPECT_TRUE(!cut && (used == 0 || !error.empty())) << n << " at " << length;
      }
    }
  }
}

TEST(AttributeRecord, KeepsItsForm) {
  const Value bytes(new kxAtChar("_*bytes"));
  const auto text = [&](const char* data, int n) {
    bytes->SetData(data, n);
    return Record(bytes, kxTrue).bytes;
  };
  // The four bytes include the final zero, so they are written as plain characters up to the $.
  // Without that zero the count is negative and Base64 follows: YWJj is abc. With 65 bytes the
  // form is Base64 in spite of the zero.
  EXPECT_EQ(text("abc", 4), "\t4\nabc$");
  EXPECT_EQ(text("abc", 3).substr(0, 8), "\t-3\nYWJj");
  EXPECT_EQ(text(std::string(64, 'a').c_str(), 65).substr(0, 4), "\t-65");
  // The attribute still holds the 65 bytes of the line before. The binary record begins with that
  // count in four bytes, lowest first: 0x41 is 65.
  EXPECT_EQ(Record(bytes, kxFalse).bytes.substr(0, 4), std::string("\x41\0\0\0", 4));

  const Value number(new kxAtDouble("_*number"));
  const double half = 0.5;
  number->SetData(&half, 1);
  EXPECT_EQ(Record(number, kxTrue).bytes, "\t1\n\t5.000000000000000e-01");

  // name, text, record, error; no attribute in any case
  const kxAtChar chars("_*bytes");
  const kxAtDouble doubles("_*number");
  // An empty error means that Decode returns null without raising. The counts are chosen for their
  // arithmetic: -2147483648 has no positive counterpart in an int, and 0x7f000000 doubles of 8
  // bytes overflow an int when measured in bytes.
  const struct {
    const kxAtData& prototype;
    kxBool text;
    std::string record, error;
  } damaged[] = {
      {chars, kxTrue, "\t2000000000\nabc$\n", ""},
      {chars, kxTrue, "\t-2147483648\nYWJj\n$\n", ""},
      {chars, kxTrue, "\t4 abc$\n", "InvFormat"},
      {chars, kxFalse, std::string("\xff\xff\xff\xff\0\0\0\0", 8), "Assert"},
      {doubles, kxTrue, "\t2000000000\n\t1.5\n", ""},
      {doubles, kxTrue, "\t-1\n\t1.5\n", "Assert"},
      {doubles, kxFalse, std::string("\0\0\0\x7f\0\0\0\0\0\0\0\0", 12), ""},
  };
  for (const auto& c : damaged) {
    // Decoded overwrites this before the call, and it must be 0 afterwards even where Decode
    // raises.
    int used;
    Value value;
    EXPECT_EQ(Raised([&] { value = Decoded(c.prototype, c.text, c.record, &used); }), c.error) << c.record;
    EXPECT_FALSE(value);
    EXPECT_EQ(used, 0);
  }
}

TEST(Attribute, IsSameOnlyWithTheSameTypeAndValues) {
  const double numbers[] = {1, 2, 3};
  // The same 24 bytes serve the different types: one vector takes all three doubles, while three
  // ints take the first 12 bytes.
  const auto make = [&](kxAtData* value, int n) {
    value->SetData(n ? numbers : nullptr, n);
    return Value(value);
  };
  const Value three = make(new kxAtDouble("_*a"), 3);
  EXPECT_TRUE(three->IsSame(make(new kxAtDouble("_*a"), 3)));
  EXPECT_FALSE(three->IsSame(make(new kxAtDouble("_*a"), 2)));
  EXPECT_FALSE(three->IsSame(make(new kxAtDouble("_*b"), 3)));
  EXPECT_FALSE(three->IsSame(make(new kxAtUndef("_*a"), 3)));
  EXPECT_FALSE(three->IsSame(make(new kxAtInt("_*a"), 3)));
  EXPECT_TRUE(make(new kxAtVector("_*a"), 1)->IsSame(make(new kxAtTrsPnt("_*a"), 1)));
  // Names of equal length are compared to the last character. A name that merely continues another
  // one, abcdefg after abcdef, raises Assert instead of counting as different.
  EXPECT_FALSE(make(new kxAtInt("_@abcdef"), 0)->IsSame(make(new kxAtInt("_@abcdeg"), 0)));
  EXPECT_EQ(Raised([&] { make(new kxAtInt("_@abcdef"), 0)->IsSame(make(new kxAtInt("_@abcdefg"), 0)); }),
            "Assert");
}

TEST(Attribute, FollowsATransform) {
  const kxVector x(1, 0, 0);
  const kxMatrix up = kxMatrix().Move({0, 0, 5});
  // UpdTrsShl returns a new attribute, or null if there is nothing to move. The point goes from
  // (1, 0, 0) to (1, 0, 5), the direction stays, the matrix adds 5 and 5 to 10, and a plain
  // kxAtVector gives null.
  const auto moved = [&](kxAtData* made, const void* data) {
    const Value value(made);
    EXPECT_FALSE(value->UpdTrsShl(up, nullptr));  // without values
    value->SetData(data, 1);
    return Value(value->UpdTrsShl(up, nullptr));
  };
  const Value point = moved(new kxAtTrsPnt("_*a"), &x);
  const Value direction = moved(new kxAtTrsVec("_*a"), &x);
  const Value matrix = moved(new kxAtTrsMat("_*a"), &up);
  EXPECT_TRUE(static_cast<const kxVector*>(point->AtData())->IsSame({1, 0, 5}, 0));
  EXPECT_TRUE(static_cast<const kxVector*>(direction->AtData())->IsSame(x, 0));
  EXPECT_EQ(static_cast<const kxMatrix*>(matrix->AtData())->M(3, 2), 10);
  EXPECT_FALSE(moved(new kxAtVector("_*a"), &x));
}

TEST(AttributeTable, PlacesNames) {
  EXPECT_EQ(Table::KeyNum(KX_ATNM_E_BNDBOX, 7), 3);
  EXPECT_EQ(Table::KeyNum(KX_ATNM_E_BNDBOX, 15), 0);
  EXPECT_EQ(Table::KeyNum(KX_ATNM_F_BNDBOX, 7), 5);
  EXPECT_EQ(Table::KeyNum(KX_ATNM_X_SYSIDS, 7), 4);
  EXPECT_EQ(Table::KeyNum(KX_ATNM_X_SYSIDS, 15), 8);
  // As the remainder is defined, character by character.
  const std::string name = "S*_a rather long name with \xe9 and more";
  // The name is read as one number in base 256. As 256 % 15 is 1, the key for size 15 is simply
  // the sum of the characters modulo 15. The cast to unsigned char keeps \xe9 from counting as
  // negative.
  for (const int size : {7, 15, 383, 1023}) {  // larger tables scatter their names
    int key = 0;
    for (const char c : name) key = (key * 256 + static_cast<unsigned char>(c)) % size;
    EXPECT_EQ(Table::KeyNum(name.c_str(), size), key);
  }
  EXPECT_EQ(Raised([] { Table::KeyNum("E!Box", 7); }), "Assert");
}

TEST(AttributeTable, FollowsAStandardContainer) {
  std::mt19937 random(3);
  std::unique_ptr<kxAtHash, void (*)(kxAtHash*)> table(kxTestAccess::New<kxAtHash>(), kxTestAccess::Delete);
  std::map<std::string, Value> expected;
  // Odd numbers give fixed names with six digits, 7 being E!000007, and even ones give user names
  // of free length, so both sorts share one table.
  const auto name = [&](int i) {
    char text[24];
    std::snprintf(text, sizeof text, i % 2 ? "E!%06d" : "E*user %d", i);
    return std::string(text);
  };
  int largest = 0;
  // The last round only removes: 1500 draws among 300 names leave about two entries on average,
  // few enough for the limit of 15 slots checked at the end.
  for (const int percent : {90, 20, 95, 0}) {  // of insertions
    for (int step = 0; step < 1500; ++step) {
      const std::string key = name(random() % 300);
      // Asking count first keeps operator[] from adding an empty entry. The former value, or null,
      // is what Search, Insert and Remove must all return.
      const Value former = expected.count(key) ? expected[key] : Value();
      ASSERT_EQ(Table::Search(*table, key), former);
      if (static_cast<int>(random() % 100) < percent) {
        const Value value(new kxAtInt(key.c_str()));
        ASSERT_EQ(Table::Insert(*table, value), former);
        expected[key] = value;
      } else {
        ASSERT_EQ(Table::Remove(*table, key), former);
        expected.erase(key);
      }
      ASSERT_EQ(Table::AtNum(*table), static_cast<int>(expected.size()));
      largest = std::max(largest, Table::Capacity(*table));
    }
    const kxArray<Value> all = Table::GetAll(*table);
    ASSERT_EQ(all.Size(), static_cast<int>(expected.size()));
    for (const Value& value : all) EXPECT_EQ(expected[value->AtName()], value);
  }
  EXPECT_GE(largest, 511);
  EXPECT_LE(Table::Capacity(*table), 15);
}

TEST(AttributeTable, GrowsAndShrinksByTheLadder) {
  std::unique_ptr<kxAtHash, void (*)(kxAtHash*)> table(kxTestAccess::New<kxAtHash>(), kxTestAccess::Delete);
  const auto name = [](int i) { return "V#" + std::to_string(i); };
  const auto capacityAt = [&](int n) {
    // Entries are named V#1 to V#n and the highest goes first, so AtNum alone tells which name
    // comes next.
    while (Table::AtNum(*table) < n)
      Table::Insert(*table, new kxAtInt(name(Table::AtNum(*table) + 1).c_str()));
    while (Table::AtNum(*table) > n) Table::Remove(*table, name(Table::AtNum(*table)));
    return Table::Capacity(*table);
  };
  // These pairs fit a table that grows once it is two thirds full: 9 entries stay in 15 slots, 10
  // don't, and 42 in 63 slots lead to 127.
  const std::pair<int, int> steps[] = {{4, 7}, {5, 15}, {9, 15}, {10, 31}, {20, 31}, {21, 63}, {42, 127}};
  for (const auto& [entries, capacity] : steps) EXPECT_EQ(capacityAt(entries), capacity) << entries;
  EXPECT_EQ(capacityAt(0), 7);
  Table::Insert(*table, new kxAtInt("V@abcdef"));
  EXPECT_EQ(Raised([&] { Table::Insert(*table, new kxAtInt("V@abcdefg")); }), "Assert");
  EXPECT_EQ(Raised([&] { Table::Insert(*table, nullptr); }), "Assert");
}
