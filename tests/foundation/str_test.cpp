/*
 * Checks kxStr as a codec that turns arrays of typed values into text or binary bytes and back,
 * and kxStrWriter and kxStrReader, which handle whole records. Encoded and Decoded carry most
 * cases: the first returns just the bytes that Encode reports, the second hands Decode a copy of
 * exact length. Room or input that falls short gives 0, while malformed input raises. Precision
 * and byte order live in the kxStr object, so earlier SetPrec and SetOrder calls decide the form a
 * test expects.
 */
#include "foundation/kxStr.h"

#include <gtest/gtest.h>

#include <clocale>
#include <cmath>
#include <cstring>
#include <limits>
#include <memory>
#include <random>
#include <string>
#include <vector>

#include "foundation/kxError.h"
#include "foundation/kxMatrix.h"

namespace {

using namespace std::string_literals;

// What Encode writes into a buffer of exactly `room` bytes.
std::string Encoded(const kxStr& codec, kxBool asText, kxStrType type, int n, const void* data,
                    int room = 4096) {
  std::vector<char> buf(room, '?');
  return std::string(buf.data(), codec.Encode(asText, buf.data(), room, type, n, data));
}

template <class T>
int Decoded(const std::string& text, kxStrType type, int n, T* values) {
  std::unique_ptr<char[]> exact(new char[text.size()]);  // a read beyond the end is seen by the sanitizer
  std::memcpy(exact.get(), text.data(), text.size());
  return kxStr().Decode(kxTrue, exact.get(), static_cast<int>(text.size()), type, n, values);
}

const kxVector vectors[2] = {{1, -2.5, 1e-7}, {0, 4e100, 6}};

}  // namespace

TEST(Str, TextForms) {
  const int ints[] = {1, -2147483647 - 1};
  const short shorts[] = {7, -8};
  const double doubles[] = {1.5, -1e-300, 0.1};
  kxMatrix matrix;
  matrix.F_() = 1;
  matrix.Prj_() = static_cast<kxPrjType>(2);
  kxStr codec;
  EXPECT_EQ(Encoded(codec, kxTrue, kxStrInt, 2, ints), "\t1\t-2147483648");
  EXPECT_EQ(Encoded(codec, kxTrue, kxStrShort, 2, shorts), "\t7\t-8");
  EXPECT_EQ(Encoded(codec, kxTrue, kxStrDouble, 3, doubles),
            "\t1.500000000000000e+00\t-1.000000000000000e-300\t1.000000000000000e-01");
  EXPECT_EQ(Encoded(codec, kxTrue, kxStrVector, 2, vectors),
            "\t1.000000000000000e+00\t-2.500000000000000e+00\t1.000000000000000e-07\n"
            "\t0.000000000000000e+00\t4.000000000000000e+100\t6.000000000000000e+00");
  EXPECT_EQ(Encoded(codec, kxTrue, kxStrChars, 3, "ab"), "ab$");

  // SetPrec returns the former value, 0 at the start. A negative precision separates by blanks
  // instead of tabs and line ends, and at -6 it writes 1e-7 as a plain 0.
  EXPECT_EQ(codec.SetPrec(-6), 0);
  EXPECT_EQ(Encoded(codec, kxTrue, kxStrInt, 2, ints), " 1 -2147483648");
  EXPECT_EQ(Encoded(codec, kxTrue, kxStrVector, 2, vectors), " 1 -2.5 0 0 4e+100 6");
  EXPECT_EQ(codec.SetPrec(4), -6);
  EXPECT_EQ(Encoded(codec, kxTrue, kxStrMatrix, 1, &matrix),
            "\t1\t0\t0\t0\n\t0\t1\t0\t0\n\t0\t0\t1\t0\n\t0\t0\t0\t1\n\t513");
  EXPECT_EQ(codec.SetPrec(17), 4);
  EXPECT_EQ(Encoded(codec, kxTrue, kxStrDouble, 1, doubles), "\t1.500000000000000e+00");
}

TEST(Str, TextNeedsItsRoom) {
  const int ints[] = {1, 2};
  kxStr codec;
  char buf[19];
  std::memset(buf, '?', sizeof buf);
  // Two one-digit numbers take 4 characters, yet 17 bytes are refused: Encode asks for more room
  // than the text ends up using. A refusal clears the given 17 bytes and leaves the two behind
  // them alone.
  EXPECT_EQ(codec.Encode(kxTrue, buf, 17, kxStrInt, 2, ints), 0);
  EXPECT_EQ(std::string(buf, sizeof buf), std::string(17, '\0') + "??");
  EXPECT_EQ(codec.Encode(kxTrue, buf, 19, kxStrInt, 2, ints), 4);
  EXPECT_EQ(codec.Encode(kxTrue, buf, 3, kxStrChars, 3, "abc"), 0);
  EXPECT_EQ(codec.Encode(kxTrue, buf, 19, kxStrInt, 0, nullptr), 0);
  EXPECT_THROW(codec.Encode(kxTrue, buf, 19, kxStrInt, -1, ints), NIMOKBInternalError);
  // Decoding skips white space in front of a string, so one that begins with a tab could not be
  // read back and is rejected when written.
  EXPECT_THROW(codec.Encode(kxTrue, buf, 19, kxStrString, 3, "\tab"), NIMOKBInputError);
}

TEST(Str, TextDecoding) {
  char text[4] = "???";
  EXPECT_EQ(Decoded("ab$", kxStrChars, 3, text), 3);
  EXPECT_EQ(std::string(text, 4), "ab\0\0"s);
  // The two skipped characters and the closing '$' count as consumed: 2 + 2 + 1 = 5. Without the
  // '$' the text may still go on, so the result is 0.
  EXPECT_EQ(Decoded("\t\ncd$", kxStrString, 3, text), 5);
  EXPECT_EQ(std::string(text, 4), "cd\0\0"s);
  EXPECT_EQ(Decoded("\t\ncd", kxStrString, 3, text), 0);

  int ints[2] = {};
  // A number at the very end of the input might have more digits to come, so it is not accepted
  // until white space follows; that character is left unread, hence 3 and not 4.
  EXPECT_EQ(Decoded("\t12", kxStrInt, 1, ints), 0);
  EXPECT_EQ(Decoded("\t12\n", kxStrInt, 1, ints), 3);
  EXPECT_EQ(ints[0], 12);
  EXPECT_EQ(Decoded(" +5 -7 ", kxStrInt, 2, ints), 6);
  EXPECT_EQ(ints[1], -7);
  short number = 0;
  // A short keeps the low 16 bits of the parsed number: 65537 - 65536 = 1.
  EXPECT_EQ(Decoded("65537 ", kxStrShort, 1, &number), 5);
  EXPECT_EQ(number, 1);

  kxVector v;
  EXPECT_EQ(Decoded(" 1 2.5e+003\v.5", kxStrVector, 1, &v), 0);
  EXPECT_EQ(Decoded(" 1 2.5e+003\v.5\r", kxStrVector, 1, &v), 14);
  EXPECT_EQ(v.Y(), 2500);
  EXPECT_EQ(v.Z(), 0.5);
}

TEST(Str, MalformedNumbersRaise) {
  double number = 0;
  for (const std::string& bad :
       {"x"s, "1,5"s, "1.5x"s, "+-5"s, "+"s, "1e"s, "0x10"s, std::string(1024, '1'), "1\0"s})
    EXPECT_THROW(Decoded(bad + " ", kxStrDouble, 1, &number), NIMOKBInputError) << bad;
  int whole = 0;
  for (const std::string& bad :
       {"abc"s, "1.5"s, "2147483648"s, "99999999999999999999"s, std::string(1024, '0')})
    EXPECT_THROW(Decoded(bad + " ", kxStrInt, 1, &whole), NIMOKBInputError) << bad;
  // 1023 characters are the longest number accepted; the 1024 zeros above raise for their length
  // alone, since their value is 0.
  EXPECT_EQ(Decoded(std::string(1023, '0') + " ", kxStrInt, 1, &whole), 1023);
}

TEST(Str, DoublesSurviveText) {
  constexpr double largest = std::numeric_limits<double>::max();
  constexpr double infinity = std::numeric_limits<double>::infinity();
  std::mt19937_64 random(7);
  std::vector<double> values = {0.0,       -0.0,   largest, -largest, infinity,
                                -infinity, 5e-324, 1e-310,  1e15,     1e22};
  while (values.size() < 2000) {
    // Random bit patterns spread the values over all exponents, where a uniform distribution would
    // hardly give a small one. Infinities and NaN are left out because they have checks of their
    // own.
    const double x = std::bit_cast<double>(random());
    if (std::isfinite(x)) values.push_back(x);
  }
  for (int prec : {0, 16, -16}) {
    kxStr codec;
    codec.SetPrec(prec);
    for (double x : values) {
      double back = 1;
      const std::string text = Encoded(codec, kxTrue, kxStrDouble, 1, &x) + "\n";
      ASSERT_EQ(Decoded(text, kxStrDouble, 1, &back), static_cast<int>(text.size()) - 1);
      // Infinity minus infinity is NaN, so infinities need an exact comparison. The others may
      // differ by about 4e-15 of their size, as quarters are compared; a set precision adds 1e-15,
      // since tiny values may become 0.
      if (std::isinf(x))
        EXPECT_EQ(back, x);
      else
        EXPECT_NEAR(back / 4, x / 4, std::fabs(x) * 1e-15 + (prec ? 1e-15 : 0)) << text;
    }
  }
  double number = std::nan("");
  EXPECT_EQ(Decoded(Encoded(kxStr(), kxTrue, kxStrDouble, 1, &number) + "\n", kxStrDouble, 1, &number), 4);
  EXPECT_TRUE(std::isnan(number));
  EXPECT_EQ(Decoded("1e-999 ", kxStrDouble, 1, &number), 6);
  EXPECT_EQ(number, 0);
}

TEST(Str, TextIgnoresTheLocale) {
  // The string returned by setlocale may be overwritten by the next call, so the name is copied
  // before the locale changes.
  const std::string before = std::setlocale(LC_ALL, nullptr);
  if (!std::setlocale(LC_ALL, "de_DE.UTF-8") && !std::setlocale(LC_ALL, "de_DE"))
    GTEST_SKIP() << "no locale with a decimal comma";
  double number = 1.5;
  const std::string text = Encoded(kxStr(), kxTrue, kxStrDouble, 1, &number) + "\n";
  const int used = Decoded("2.5 ", kxStrDouble, 1, &number);
  std::setlocale(LC_ALL, before.c_str());
  EXPECT_EQ(text, "\t1.500000000000000e+00\n");
  EXPECT_EQ(used, 3);
  EXPECT_EQ(number, 2.5);
}

TEST(Str, BinaryForms) {
  const int one = 1;
  const short two = 2;
  kxMatrix matrix;
  matrix.M_(3, 1) = -2.5;
  matrix.Prj_() = static_cast<kxPrjType>(2);
  kxStr codec;
  EXPECT_EQ(Encoded(codec, kxFalse, kxStrInt, 1, &one), "\1\0\0\0"s);
  EXPECT_EQ(Encoded(codec, kxFalse, kxStrShort, 1, &two), "\2\0"s);
  // Strings and bytes are filled up with nulls to a multiple of 4: 5 becomes 8, which is why a
  // room of 7 is refused in the next check.
  EXPECT_EQ(Encoded(codec, kxFalse, kxStrString, 5, "abcde"), "abcde\0\0\0"s);
  EXPECT_EQ(Encoded(codec, kxFalse, kxStrBytes, 5, "abcde", 7), "");
  EXPECT_EQ(codec.SetOrder(kxFalse), kxTrue);
  EXPECT_EQ(Encoded(codec, kxFalse, kxStrInt, 1, &one), "\0\0\0\1"s);
  EXPECT_EQ(Encoded(codec, kxFalse, kxStrBytes, 4, "abcd"), "abcd");
  EXPECT_EQ(Encoded(codec, kxFalse, kxStrShort, 1, &two), "\0\2"s);

  for (kxBool order : {kxTrue, kxFalse}) {
    codec.SetOrder(order);
    const std::string bytes = Encoded(codec, kxFalse, kxStrMatrix, 1, &matrix);
    // 16 doubles of 8 bytes and one number of 4 make 132. That last number holds F_ and Prj_ as 1
    // + 2 * 256, so its bytes turn round as a whole with the order.
    ASSERT_EQ(bytes.size(), 132u);
    EXPECT_EQ(bytes.substr(128), order ? "\1\2\0\0"s : "\0\0\2\1"s);
    kxMatrix back;
    EXPECT_EQ(codec.Decode(kxFalse, bytes.data(), 131, kxStrMatrix, 1, &back), 0);
    EXPECT_EQ(codec.Decode(kxFalse, bytes.data(), 132, kxStrMatrix, 1, &back), 132);
    EXPECT_EQ(std::memcmp(&back, &matrix, sizeof back), 0);

    const std::string run = Encoded(codec, kxFalse, kxStrVector, 2, vectors);
    ASSERT_EQ(run.size(), 48u);
    kxVector points[2];
    EXPECT_EQ(codec.Decode(kxFalse, run.data(), 48, kxStrVector, 2, points), 48);
    EXPECT_EQ(std::memcmp(points, vectors, sizeof points), 0);
  }
}

// 4 n, 8 n, 24 n, 132 n or the room of a text wraps in 32 bits for these counts.
TEST(Str, HugeCountsNeverFit) {
  double data[17] = {};
  char buf[160] = {};
  // Some of these counts wrap to a size that would fit the 160 bytes, for example 0x20000001
  // doubles: 8 times that is 2^32 + 8, or 8 in 32 bits.
  for (kxStrType type : {kxStrBytes, kxStrChars, kxStrInt, kxStrShort, kxStrDouble, kxStrVector, kxStrMatrix})
    for (int n : {0x7FFFFFFF, 0x40000000, 0x20000001, 0x0AAAAAAB, 0x01F07C20}) {
      EXPECT_EQ(kxStr().Encode(kxFalse, buf, sizeof buf, type, n, data), 0);
      EXPECT_EQ(kxStr().Decode(kxFalse, buf, sizeof buf, type, n, data), 0);
    }
  EXPECT_EQ(kxStr().Encode64(buf, sizeof buf, data, 0x7FFFFFFF), 0);
  EXPECT_EQ(Decoded("ab", kxStrChars, 0x7FFFFFFF, buf), 0);
}

TEST(Str, Base64) {
  kxStr codec;
  std::string line(54, 'a');
  char text[128];
  EXPECT_EQ(codec.Encode64(text, sizeof text, line.data(), 54), 73);
  EXPECT_EQ(text[72], '\n');
  EXPECT_EQ(text[73], '$');
  EXPECT_EQ(codec.Encode64(text, sizeof text, nullptr, 0), 1);
  EXPECT_STREQ(text, "\n$");

  for (int n = 1; n < 300; ++n) {
    std::string bytes(n, 0), back(n, 0);
    for (int i = 0; i < n; ++i) bytes[i] = static_cast<char>(37 * i + n);
    const std::string encoded = Encoded(codec, kxTrue, kxStrBytes, n, bytes.data());
    const int least = static_cast<int>(kxStr::MaxLen(kxTrue, kxStrBytes, n));
    EXPECT_EQ(Encoded(codec, kxTrue, kxStrBytes, n, bytes.data(), least), encoded);
    EXPECT_EQ(Encoded(codec, kxTrue, kxStrBytes, n, bytes.data(), least - 1), "");
    EXPECT_GE(static_cast<int>(encoded.size()), kxStr::MinLen(kxTrue, kxStrBytes, n));
    ASSERT_EQ(Decoded(encoded, kxStrBytes, n, back.data()), static_cast<int>(encoded.size()));
    ASSERT_EQ(back, bytes);
  }

  char out[4] = {};
  int outLen = 0;
  EXPECT_EQ(codec.Decode64(" Y W\nJj$", 8, out, &outLen), 7);
  EXPECT_EQ(outLen, 3);
  EXPECT_STREQ(out, "abc");
  EXPECT_EQ(codec.Decode64("YWJj", 4, out, &outLen), 0);
  EXPECT_EQ(codec.Decode64("$", 1, out, &outLen), 0);
  EXPECT_THROW(codec.Decode64("YW$", 3, out, &outLen), NIMOKBInternalError);
  for (const char* bad : {"YW\xFFj$", "Y===$", "YW=j$", "YW-j$"})
    EXPECT_THROW(codec.Decode64(bad, 5, out, &outLen), NIMOKBInputError) << bad;
  // More bytes than the caller expects are never stored.
  EXPECT_THROW(Decoded("YWJjYWJj$", kxStrBytes, 3, out), NIMOKBInternalError);
  EXPECT_EQ(out[3], 0);
}

TEST(Str, CharacterSearchSkipsTwoByteCharacters) {
  const char* text = "\x83/a/\xB1/b";
  // The '/' at 1 is the second half of the character that 0x83 opens, so the first match is at 3.
  // 0xB1 is a character by itself, so the '/' behind it at 5 counts.
  EXPECT_EQ(kxStr::Strchr(text, '/'), text + 3);
  EXPECT_EQ(kxStr::Strrchr(text, '/'), text + 5);
  EXPECT_EQ(kxStr::Strchr(text, 'c'), nullptr);
  EXPECT_THROW(kxStr::Strchr("a\x83", '/'), NIMOKBInternalError);
  EXPECT_THROW(kxStr::Strchr(text, 0), NIMOKBInternalError);
}

namespace {

// A record that can be nested: Record needs just this Encode, which hands a new buffer to its
// caller together with its length.
struct Part {
  char* Encode(kxBool asText, int* len) const {
    kxStrWriter out(asText);
    return out.Sep("\t").Tag("part   ").Int(42).Release(len);
  }
};

}  // namespace

TEST(Str, RecordsAreWrittenAndReadBack) {
  const std::vector<double> knots(1000, 0.25);
  for (kxBool asText : {kxTrue, kxFalse}) {
    kxStrWriter out(asText);
    out.Sep("\t").Tag("whole  ").Int(kxSpSurface).Sep("\n").Vector(vectors[0]).Int(1000);
    out.Put(kxStrDouble, 1000, knots.data()).Sep("\n").Record(Part()).Sep("\n");
    int len = 0;
    const std::unique_ptr<char[]> record(out.Release(&len));

    for (int given : {len, len - 2, 40, 9, 0}) {
      kxStrReader in(asText, record.get(), given);
      kxSpType space = kxSpModel;
      kxVector position;
      int count = 0, answer = 0;
      std::vector<double> back;
      in.Tag("whole  ");
      in.Int(space);
      in.Vector(position);
      if (in.Count(count, kxStrDouble)) back.resize(count);
      in.Get(kxStrDouble, count, back.data());
      // The nested record gets a reader of its own over what is left, and Skip moves the outer one
      // past it. No step but Count is checked on the way, because a lack of input must leave the
      // outer reader false with Used at 0. That holds even if just the nested number is cut, as
      // with len - 2.
      kxStrReader part(asText, in.Rest(), in.Left());
      part.Tag("part   ");
      part.Int(answer);
      in.Skip(part.Used());

      EXPECT_EQ(static_cast<bool>(in), given == len);
      // In text the final line end stays unread, as it is only needed to end the last number.
      EXPECT_EQ(in.Used(), given == len ? len - (asText ? 1 : 0) : 0);
      if (given < len) continue;
      EXPECT_EQ(space, kxSpSurface);
      EXPECT_EQ(position.Y(), -2.5);
      EXPECT_EQ(back, knots);
      EXPECT_EQ(answer, 42);
    }
    EXPECT_THROW(kxStrReader(asText, record.get(), len).Tag("other  "), NIMOKBInputError);
  }
}

TEST(Str, EmptyRecords) {
  for (kxBool asText : {kxTrue, kxFalse}) {
    int len = 1;
    // Adopt takes over the allocated buffer. Even without a byte of content Release returns a
    // buffer and not null, and reading zero items succeeds rather than passing for missing input.
    const std::unique_ptr<char[]> record(
        kxStrWriter(asText).Adopt(new char[1], 0).Sep("").Put(kxStrBytes, 0, nullptr).Release(&len));
    EXPECT_NE(record, nullptr);
    EXPECT_EQ(len, 0);
    kxStrReader in(asText, record.get(), len);
    EXPECT_TRUE(in.Fits(0, kxStrBytes) && in.Get(kxStrBytes, 0, nullptr));
  }
}

TEST(Str, CountsAreCheckedBeforeRoomIsMade) {
  int count = 5;
  const std::string text = "\t1000000000\t1\t2\n";
  kxStrReader in(kxTrue, text.data(), static_cast<int>(text.size()));
  // A thousand million ints cannot be in the few characters left, so Count fails before a caller
  // would make room, and leaves count and position as they were.
  EXPECT_FALSE(in.Count(count, kxStrInt));
  EXPECT_EQ(count, 5);
  EXPECT_EQ(in.Used(), 0);
  kxStrReader negative(kxTrue, "\t-1\n", 4);
  EXPECT_THROW(negative.Count(count, kxStrInt), NIMOKBInputError);
}
