// The fields and records of the binary model file against bytes worked out by hand.
#include <gtest/gtest.h>

#include <cmath>

#include "file/kxPrwFile.h"
#include "foundation/kxMatrix.h"
#include "support/model_bytes.h"
#include "support/raised.h"
#include "support/world.h"

using namespace bytes;

namespace {

// Stands in for a file with two strings: Read takes bytes from the front of in, and Write appends
// to out and leaves in alone. One object can therefore read a record, write it back and have both
// sides compared.
class Stream : public kxPrwFile {
 public:
  explicit Stream(Bytes in = {}, int indexWidth = 1, int floatWidth = 4) : in(std::move(in)) {
    SetWidths(indexWidth, floatWidth);
  }
  kxBool Read(void* buffer, std::size_t size) override {
    // Noted before the length check, so that a request which is then refused counts too. The test
    // of oversized counts relies on this.
    largestRead = std::max(largestRead, size);
    // A short read copies nothing and leaves position where it was. As position does not pass the
    // end of in, the subtraction cannot wrap around.
    if (size > in.size() - position) return kxFalse;
    position += in.copy(static_cast<char*>(buffer), size, position);
    return kxTrue;
  }
  kxBool Write(const void* data, std::size_t size, kxBool) override {
    out.append(static_cast<const char*>(data), size);
    return kxTrue;
  }

  Bytes in, out;
  std::size_t position = 0, largestRead = 0;
};

class Records : public WorldTest {};

const Bytes attributes = Counted({Ints("E*Colour", {7}), Attr(0xFF, "E+SixteenLetters", "")});
const Bytes knots = U1({3, 2, 0, 1, 3}) + F4({0.25, 0.5});
// Curve and Surface put the start of an edge or a face before a geometry record, so that the cases
// below need to spell out just the curve's or surface's own bytes.
Bytes Curve(const Bytes& record) { return U1({2, 5, 6}) + record; }
Bytes Surface(const Bytes& record) { return U1({2}) + List({1, 2, 3}) + record; }

// In a list, -1 is stored as the highest number of the width and the end mark as the one below it.
// In one byte that gives 255 and 254, in two bytes 255 255 and 254 255, low byte first. The value
// 200 must not be taken for a negative number.
TEST_F(Records, ListsEndWithTheMarkOfTheirWidth) {
  const int values[] = {3, -1, 200};
  const std::pair<int, Bytes> cases[] = {{1, U1({3, 255, 200, 254})},
                                         {2, U1({3, 0, 255, 255, 200, 0, 254, 255})},
                                         {4, U4(3) + U4(-1) + U4(200) + U4(-2)}};
  for (const auto& [width, expected] : cases) {
    Stream stream(expected, width);
    kxIntAry list;
    ASSERT_TRUE(stream.ReadCrd(&list) && stream.WriteCrd(kxIntAry(values, 3, 0)));
    EXPECT_TRUE(std::ranges::equal(list, values));
    EXPECT_EQ(stream.out, expected);
  }
  int index = 0;
  // Outside a list there is no mark to tell apart, so a lone byte of 255 is the index 255 and not
  // -1.
  EXPECT_TRUE(Stream(U1({255})).ReadCrd(&index));
  EXPECT_EQ(index, 255);
  kxIntAry list;
  // Below the end mark -2 nothing is defined, so -3 is refused. The next check gives a width of 3
  // enough bytes, so that the width itself is what fails. Last, -2 cannot be written as a value,
  // since it would read back as the end of the list.
  EXPECT_EQ(Raised([&] { Stream(U4(-3), 4).ReadCrd(&list); }), "Assert");
  EXPECT_EQ(Raised([&] { Stream(U4(0), 3).ReadCrd(&index); }), "Assert");
  index = -2;
  EXPECT_EQ(Raised([&] { Stream().WriteCrd(kxIntAry(&index, 1, 0)); }), "Assert");
}

TEST_F(Records, RealsAreFiniteInSinglePrecision) {
  // The value -1e39 is finite as a double but beyond the range of a float, which ends near 3.4e38.
  // It is refused even when it is read at a width of eight bytes.
  for (const double real : {std::nan(""), HUGE_VAL, -1e39}) {
    double read;
    EXPECT_EQ(Raised([&] { Stream(Raw(real), 1, 8).ReadFlt(&read); }), "Assert");
    EXPECT_EQ(Raised([&] { Stream().WriteFlt(real); }), "Assert");
  }
  EXPECT_EQ(Raised([] { Stream().WriteMat(kxMatrix().Move({1, 0, 0})); }), "Assert");
}

TEST_F(Records, ACountIsNotBelievedBeforeItsBytesArrive) {
  kxArray<kxVector> vectors;
  kxArray<char> chars;
  // The count has all bits set, but just 200000 bytes follow. Both reads must fail without asking
  // for more than the stream holds at once, and must leave their arrays empty. The second read
  // runs because the first returns false.
  Stream a(U4(-1) + Bytes(200000, 0)), b(a.in);
  EXPECT_FALSE(a.ReadFlt(&vectors) || b.ReadU1(&chars));
  EXPECT_LE(std::max(a.largestRead, b.largestRead), a.in.size());
  EXPECT_EQ(vectors.Size() + chars.Size(), 0);
}

TEST_F(Records, WriteTheBytesThatTheyRead) {
  const std::pair<kxPrwElType, Bytes> cases[] = {
      {kxPrwIsShell, U4(1) + F4({1, 2, 3}) + attributes},
      {kxPrwIsVert, U1({0, 9})},
      {kxPrwIsVert, U1({0x14, 9, 8}) + attributes},
      {kxPrwIsEdge, U1({0, 5, 6})},
      {kxPrwIsEdge, U1({0x0E, 5, 6, 3, 7, 8}) + U4(7) + attributes},
      {kxPrwIsEdge, Curve(U1({2, 0x00, 7}))},
      {kxPrwIsEdge, Curve(U1({2, 0x18, 7}))},
      {kxPrwIsEdge, Curve(Circle(7, 8))},
      {kxPrwIsEdge, Curve(U1({4}) + List({7}) + List({8, 9, 10}) + U4(1) + F4({0.3}))},
      {kxPrwIsEdge, Curve(U1({5, 1}) + knots + List({7, 8}))},
      {kxPrwIsEdge, Curve(U1({5, 0}) + U4(3) + "abc")},
      {kxPrwIsFace, U1({bare}) + List({1, 2, 3, -1, 4, 5, 6})},
      {kxPrwIsFace, U1({storedPlane | infinite | hasAttributes}) + List({1, 2, 3}) + attributes},
      {kxPrwIsFace, U1({hasSurface | hasId | reversed}) + List({1, 2, 3}) + U1({2, 4, 5, 6}) + U4(1 << 30)},
      {kxPrwIsFace, Surface(U1({3, 3, 4, 5, 6}) + F4({1, 2, 3}))},
      {kxPrwIsFace, Surface(U1({4, 0, 4, 5, 6}) + F4({1}))},
      {kxPrwIsFace, Surface(U1({5, 1, 4, 5, 6}) + F4({1, 2, 3}))},
      {kxPrwIsFace, Surface(U1({6, 2, 4, 5, 6}) + F4({1, 2, 3, 4, 5}))},
      {kxPrwIsFace, Surface(U1({7, 1}) + U4(0) + List({4, 5}) + List({6, 7}) + U1({8}))},
      {kxPrwIsFace, Surface(U1({7, 0}) + U4(0) + U4(0) + List({1, 2, 3, 4}) + List({5, 5, 5, 5}) +
                            List({6, 6, 6, 6}) + List({}))},
      {kxPrwIsFace, Surface(U1({8, 1}) + knots + U1({1, 0, 0}) + List({4, 5}))},
  };
  for (const auto& [type, record] : cases) {
    SCOPED_TRACE(testing::PrintToString(record));
    Stream stream(record);
    const kxPrwPtr<kxPrwElem> read = stream.ReadElem(type);
    ASSERT_TRUE(read && read->Write(&stream));
    EXPECT_EQ(stream.out, record);
    // A record cut off at whatever byte, even before its first, must give a null element and raise
    // nothing.
    for (std::size_t size = 0; size < record.size(); ++size)
      EXPECT_FALSE(Stream(record.substr(0, size)).ReadElem(type));
  }
}

// Unlike a record that is cut short, which gives null, a record that contradicts the format raises
// an error. An unknown kind of curve, 0 or 99, ends in NoMemory, the other cases in Assert.
TEST_F(Records, RefuseWhatTheFormatDoesNotAllow) {
  const std::tuple<kxPrwElType, Bytes, const char*> cases[] = {
      {kxPrwIsVert, U1({0x18, 1, 2}), "Assert"},
      {kxPrwIsVert, U1({0x01, 1}), "Assert"},
      {kxPrwIsEdge, U1({0x08, 1, 2}), "Assert"},
      {kxPrwIsEdge, U1({0x10, 1, 2}), "Assert"},
      {kxPrwIsEdge, Curve(U1({0})), "NoMemory"},
      {kxPrwIsEdge, Curve(U1({99})), "NoMemory"},
      {kxPrwIsEdge, Curve(U1({2, 0x12, 7, 8})), "Assert"},
      {kxPrwIsEdge, Curve(U1({5, 2})), "Assert"},
      {kxPrwIsEdge, Curve(U1({5, 1, 3, 1, 0, 4}) + F4({0.5})), "Assert"},
      {kxPrwIsEdge, Curve(U1({5, 1, 3, 2, 0, 1, 1}) + F4({0.5, 0.5})), "Assert"},
      {kxPrwIsEdge, Curve(U1({5, 1, 3, 1, 0, 1}) + F4({1})), "Assert"},
      {kxPrwIsEdge, U1({0x0A, 1, 2, 1}) + U4(7) + U1({0}) + F4({0, 0, 0}) + U4(7), "Assert"},  // names itself
      {kxPrwIsEdge, U1({0x0A, 1, 2, 3, 7, 8}) + U4(-1), "Assert"},
      {kxPrwIsFace, Surface(U1({4, 4})), "Assert"},
      {kxPrwIsFace, Surface(U1({7, 2})), "Assert"},
  };
  for (const auto& test : cases) {
    EXPECT_EQ(Raised([&] { Stream(get<1>(test)).ReadElem(get<0>(test)); }), get<2>(test))
        << testing::PrintToString(get<1>(test));
  }
}

TEST_F(Records, AReferenceFindsAMasterThatComesLater) {
  const Bytes record = U4(7) + U1({0x11}) + F4({0, 0, 5});
  Stream stream(record + U1({0x0A, 5, 6, 3, 7, 8}) + U4(7));
  const kxPrwPtr<kxPrwCvRef> reference = kxPrwNew<kxPrwCvRef>();
  ASSERT_TRUE(reference->Read(&stream));
  // Edge 7 stands behind the reference in the stream and has not been read yet, so the reference
  // cannot be resolved. The failed attempt must leave it usable, for the same call succeeds once
  // ReadElem has met the edge.
  EXPECT_EQ(Raised([&] { reference->SetRefLate(&stream); }), "Assert");
  ASSERT_TRUE(stream.ReadElem(kxPrwIsEdge));
  reference->SetRefLate(&stream);
  ASSERT_TRUE(reference->Write(&stream));
  EXPECT_EQ(stream.out, record);
}

TEST_F(Records, KnotsStayApartInSinglePrecision) {
  // Floats between 0.5 and 1 lie 2^-24 apart, about 6e-8, so 0.5 + 1e-8 would round to 0.5, and
  // both knots just below 1 would round to 1. They must move to neighbouring floats instead: one
  // step above 0.5, and two steps and one step below 1. Get repeats a knot by its multiplicity,
  // which makes 13 values.
  const kxKnot close[] = {{0, 4}, {0.5, 1}, {0.5 + 1e-8, 2}, {1 - 2e-8, 1}, {1 - 1e-8, 1}, {1, 4}};
  kxPrwKnot written, read;
  written.Set(3, kxArray<kxKnot>(close, 6, 0));
  Stream stream;
  ASSERT_TRUE(written.Write(&stream));
  stream.in = stream.out;
  ASSERT_TRUE(read.Read(&stream));
  int degree;
  kxDoubleAry values;
  read.Get(&degree, &values);
  const double step = 0x1p-24,
               expected[] = {0, 0, 0, 0, 0.5, 0.5 + step, 0.5 + step, 1 - 2 * step, 1 - step, 1, 1, 1, 1};
  EXPECT_TRUE(std::ranges::equal(values, expected));
}

TEST_F(Records, LongChainsAreReleasedWithoutRecursion) {
  // Enough links that a release which calls itself once per link would exhaust a usual stack. Both
  // chains, the attributes read from the stream and the loops built by hand, are released when the
  // test ends.
  constexpr int links = 300000;
  Stream stream(Counted(std::vector(links, Attr(0, "M+a", ""))));
  kxPrwPtr<kxPrwAttr> chain;
  EXPECT_TRUE(stream.ReadAttr(&chain));
  kxPrwPtr<kxPrwFace> loops;
  for (int i = 0; i < links; ++i) {
    const kxPrwPtr<kxPrwFace> first = kxPrwNew<kxPrwFace>();
    first->SetChLp(loops);
    loops = first;
  }
}

}  // namespace
