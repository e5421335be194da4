#include "foundation/kxStr.h"

#include <locale.h>
#include <stdlib.h>

#include <algorithm>
#include <array>
#include <bit>
#include <cerrno>
#include <charconv>
#include <cmath>
#include <cstring>
#include <limits>
#include <memory>
#include <new>
#include <utility>

#include "foundation/kxError.h"
#include "foundation/kxMatrix.h"

constinit kxStr* kx_Str = nullptr;

static_assert(std::endian::native == std::endian::little,
              "binary fields are little-endian in memory and in files");

namespace {

using std::int64_t;

constexpr int maxToken = 1023;  // the longest number in a text

// The fields of a kxMatrix.
struct MatrixValue {
  double rows[16];
  int f;
  int prj;
};

// The last word of a stored matrix.
std::uint32_t PackFlags(const MatrixValue& m) {
  return (static_cast<std::uint32_t>(m.prj) << 8) + static_cast<std::uint32_t>(m.f);
}
// A matrix that is called rigid is inverted by transposition; so the word is believed only when the rows
// agree.
kxMatrix WithFlags(MatrixValue m, std::uint32_t word) {
  m.f = static_cast<int>(word & 0xFF);
  m.prj = static_cast<int>(word) >> 8;
  kxMatrix matrix = std::bit_cast<kxMatrix>(m);
  if (matrix.F() && !matrix.IsRigid()) matrix.F_() = kxFalse;
  return matrix;
}

constexpr bool IsSpace(char c) { return c == ' ' || (c >= '\t' && c <= '\r'); }

const char* SkipSpace(const char* p, const char* end) {
  while (p < end && IsSpace(*p)) ++p;
  return p;
}

// What one value takes.
struct Size {
  int textRoom;  // bytes that must be free before it in text: more than it needs; 0 for characters and raw
                 // data
  int numbers;
  int binary;  // bytes; 1 for characters and raw data, whose run is padded to a multiple of 4
};
constexpr Size SizeOf(kxStrType type) {
  // clang-format off
  switch (type) {
    case kxStrInt:    return {17, 1, 4};
    case kxStrShort:  return {17, 1, 2};
    case kxStrDouble: return {33, 1, 8};
    case kxStrVector: return {97, 3, 24};
    case kxStrMatrix: return {513, 17, 132};
    default:          return {0, 0, 1};
  }
  // clang-format on
}

// -- text --

char* PutInt(char* to, char separator, int value) {
  *to++ = separator;
  return std::to_chars(to, to + 16, value).ptr;
}

double ReadPlain(const char* token, char** stop) {
  static const locale_t plain = newlocale(LC_ALL_MASK, "C", nullptr);
  return strtod_l(token, stop, plain);
}

// std::from_chars, which some libraries lack for doubles. Their way is strtod, which needs something behind
// the number to stop at, and takes more: space and a plus before it, and hexadecimal digits.
template <class Number>
std::from_chars_result FromChars(const char* from, const char* limit, Number& value) {
  if constexpr (requires { std::from_chars(from, limit, value); }) {
    return std::from_chars(from, limit, value);
  } else {
    const char* const end = std::find_if(from, limit, IsSpace);
    const auto isHex = [](char c) { return c == 'x' || c == 'X'; };
    if (end == limit || end == from || *from == '+' || std::any_of(from, end, isHex))
      return {from, std::errc::invalid_argument};
    char* stop;
    errno = 0;
    value = ReadPlain(from, &stop);
    return {stop, errno == ERANGE ? std::errc::result_out_of_range : std::errc()};
  }
}

// A finite number stays finite: what rounding to 16 digits has carried beyond the range becomes the largest
// double.
void ReadOutOfRange(const char* token, double& value) {
  constexpr double largest = std::numeric_limits<double>::max();
  value = std::clamp(ReadPlain(token, nullptr), -largest, largest);
}
void ReadOutOfRange(const char*, int&) { kxErrInvFormat().Throw(__FILE__, __LINE__); }

// Reads the number at p and moves p to the white space after it; false when the text ends before that.
template <class Number>
bool GetNumber(const char*& p, const char* end, Number& value) {
  const char* token = SkipSpace(p, end);
  const char* limit = end - token > maxToken ? token + maxToken + 1 : end;
  const char* digits = limit - token > 1 && token[0] == '+' && token[1] != '-' ? token + 1 : token;
  Number number{};
  const auto [stop, error] = FromChars(digits, limit, number);
  if (stop < limit && IsSpace(*stop) && error != std::errc::invalid_argument) [[likely]] {
    if (error == std::errc::result_out_of_range) ReadOutOfRange(digits, number);
    value = number;
    p = stop;
    return true;
  }
  if (std::none_of(token, end, IsSpace)) return false;
  kxErrInvFormat().Throw(__FILE__, __LINE__);
}

bool GetNumbers(const char*& p, const char* end, double* values, int n) {
  for (int i = 0; i < n; ++i)
    if (!GetNumber(p, end, values[i])) return false;
  return true;
}

// -- binary --

constexpr int64_t BinaryLen(kxStrType type, int64_t n) {
  const int size = SizeOf(type).binary;
  return size == 1 ? (n + 3) / 4 * 4 : n * size;
}

std::uint16_t Swap(std::uint16_t word) { return __builtin_bswap16(word); }
std::uint32_t Swap(std::uint32_t word) { return __builtin_bswap32(word); }
std::uint64_t Swap(std::uint64_t word) { return __builtin_bswap64(word); }

// Copies n words between buffers of any alignment.
template <class Word>
void CopyWords(void* to, const void* from, std::size_t n, bool native) {
  if (native) {
    std::memcpy(to, from, n * sizeof(Word));
    return;
  }
  auto* target = static_cast<char*>(to);
  auto* source = static_cast<const char*>(from);
  for (std::size_t i = 0; i < n; ++i) {
    Word word;
    std::memcpy(&word, source + i * sizeof word, sizeof word);
    word = Swap(word);
    std::memcpy(target + i * sizeof word, &word, sizeof word);
  }
}

// The types whose values are plain runs of words, for both directions; false for the others.
bool CopyPlain(kxStrType type, void* to, const void* from, std::size_t n, bool native) {
  switch (type) {
    case kxStrInt:
      CopyWords<std::uint32_t>(to, from, n, native);
      return true;
    case kxStrDouble:
      CopyWords<std::uint64_t>(to, from, n, native);
      return true;
    case kxStrVector:
      CopyWords<std::uint64_t>(to, from, 3 * n, native);
      return true;
    case kxStrShort:
      CopyWords<std::uint16_t>(to, from, n, native);
      return true;
    default:
      return false;
  }
}

// -- Base64 --

constexpr char base64[] = "ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz0123456789+/";
constexpr int lineLen = 72;

enum : signed char { foreign = -1, blank = -2, filler = -3 };

constexpr auto base64Values = [] {
  std::array<signed char, 256> values{};
  values.fill(foreign);
  for (int i = 0; i < 64; ++i) values[static_cast<unsigned char>(base64[i])] = static_cast<signed char>(i);
  for (unsigned char c : {' ', '\t', '\n', '\r'}) values[c] = blank;
  values['='] = filler;
  return values;
}();

// Length of the text of n bytes without its '$': the last line ends in a newline too, and no bytes are an
// empty line.
constexpr int64_t Base64Len(int64_t n) {
  const int64_t characters = (n + 2) / 3 * 4;
  return characters + std::max<int64_t>((characters + lineLen - 1) / lineLen, 1);
}

constexpr int64_t Base64Room(int64_t n) {
  return std::max(20 + n / 72 + 4 * ((n - 1) / 3), Base64Len(n) + 2);
}

// Decodes up to the '$' or NUL that ends the text and returns its position, 0 without one. Stores at most
// room bytes and counts all of them.
int DecodeBase64(const char* text, int len, unsigned char* out, int64_t room, int64_t* count) {
  const char* end = std::find_if(text, text + std::max(len, 0), [](char c) { return c == '$' || !c; });
  if (end == text || end == text + len) return 0;
  int64_t stored = 0;
  const auto put = [&](unsigned byte) {
    if (stored < room) out[stored] = static_cast<unsigned char>(byte);
    ++stored;
  };
  unsigned group = 0;  // the bits of the current four characters
  int have = 0;
  int fillers = 0;
  for (const char* p = text; p < end; ++p) {
    const int value = base64Values[static_cast<unsigned char>(*p)];
    if (value == blank) continue;
    if (value == filler ? have < 2 : value == foreign || fillers) kxErrInvFormat().Throw(__FILE__, __LINE__);
    fillers += value == filler;
    group = group << 6 | (value == filler ? 0 : value);
    if (++have < 4) continue;
    put(group >> 16);
    if (fillers < 2) put(group >> 8);
    if (fillers < 1) put(group);
    group = have = fillers = 0;
  }
  kxAssert(have == 0);
  *count = stored;
  return static_cast<int>(end - text);
}

const char* Search(const char* s, int c, bool last) {
  kxAssert(c >= 1 && c <= 127);
  const char* found = nullptr;
  for (; *s && (last || !found); ++s) {
    const auto byte = static_cast<unsigned char>(*s);
    if (byte >= 0x80 && (byte < 0xA0 || byte > 0xDF))
      kxAssert(*++s);  // the second byte of a two-byte character
    else if (byte == c)
      found = s;
  }
  return found;
}

}  // namespace

int kxStr::Encode(kxBool asText, char* buf, int bufLen, kxStrType type, int n, const void* data) const {
  kxAssert(n >= 0);
  if (n == 0) return 0;
  return asText ? EncodeText(buf, bufLen, type, n, data) : EncodeBinary(buf, bufLen, type, n, data);
}

int kxStr::Decode(kxBool asText, const char* buf, int bufLen, kxStrType type, int n, void* data) const {
  kxAssert(n >= 0);
  if (n == 0 || bufLen <= 0) return 0;
  return asText ? DecodeText(buf, bufLen, type, n, data) : DecodeBinary(buf, bufLen, type, n, data);
}

int64_t kxStr::MaxLen(kxBool asText, kxStrType type, int64_t n) {
  if (!asText) return BinaryLen(type, n);
  if (type == kxStrChars || type == kxStrString) return n + 1;
  const int room = SizeOf(type).textRoom;
  return room ? n * room : Base64Room(n);
}

int64_t kxStr::MinLen(kxBool asText, kxStrType type, int64_t n) {
  if (!asText) return BinaryLen(type, n);
  if (type == kxStrChars || type == kxStrString) return n;
  const int numbers = SizeOf(type).numbers;
  if (numbers) return 2 * numbers * n;      // a digit and the white space after it
  return n == 0 ? 0 : (n + 2) / 3 * 4 + 1;  // Base64 and '$'
}

kxBool kxStr::SetOrder(kxBool native) { return std::exchange(order, native); }

int kxStr::SetPrec(int p) {
  const bool limited = (4 <= p && p <= 16) || (-16 <= p && p <= -4);
  scale = limited ? std::pow(10.0, std::abs(p) - 1) : 0;
  return std::exchange(prec, limited ? p : 0);
}

char* kxStr::PutDoubles(char* to, const double* values, int n) const {
  constexpr int longest = 32;
  constexpr double noFraction = 4503599627370496.0;  // from 2^52 on every double is a whole number
  for (int i = 0; i < n; ++i) {
    double x = values[i];
    *to++ = prec < 0 ? ' ' : '\t';
    if (prec == 0) {
      to = std::to_chars(to, to + longest, x, std::chars_format::scientific, 15).ptr;
      continue;
    }
    if (std::fabs(x) < noFraction) x = std::floor(x * scale + 0.5) / scale;
    to = std::to_chars(to, to + longest, x, std::chars_format::general, std::abs(prec)).ptr;
  }
  return to;
}

int kxStr::EncodeText(char* buf, int bufLen, kxStrType type, int n, const void* data) const {
  if (type == kxStrString && IsSpace(*static_cast<const char*>(data)))
    kxErrInvFormat().Throw(__FILE__, __LINE__);
  if (bufLen <= 0) return 0;
  std::memset(buf, 0, bufLen);

  if (type == kxStrChars || type == kxStrString) {
    if (n >= bufLen) return 0;
    std::memcpy(buf, data, n);
    if (!buf[n - 1]) buf[n - 1] = '$';
    return n;
  }
  const int room = SizeOf(type).textRoom;
  if (!room) {
    const int len = Encode64(buf, bufLen, data, n);
    return len ? len + 1 : 0;
  }

  const char separator = prec < 0 ? ' ' : '\t';
  char* to = buf;
  for (int i = 0; i < n; ++i) {
    if (buf + bufLen - to < room) {
      std::memset(buf, 0, bufLen);
      return 0;
    }
    switch (type) {
      case kxStrInt:
        to = PutInt(to, separator, static_cast<const std::int32_t*>(data)[i]);
        break;
      case kxStrShort:
        to = PutInt(to, separator, static_cast<const std::int16_t*>(data)[i]);
        break;
      case kxStrDouble:
        to = PutDoubles(to, static_cast<const double*>(data) + i, 1);
        break;
      case kxStrVector:
        to = PutDoubles(to, static_cast<const double*>(data) + 3 * static_cast<std::size_t>(i), 3);
        if (prec >= 0 && i < n - 1) *to++ = '\n';
        break;
      default: {  // a matrix
        const auto m = std::bit_cast<MatrixValue>(static_cast<const kxMatrix*>(data)[i]);
        for (int row = 0; row < 4; ++row) {
          to = PutDoubles(to, m.rows + 4 * row, 4);
          *to++ = '\n';
        }
        to = PutInt(to, separator, static_cast<int>(PackFlags(m)));
        if (i < n - 1) *to++ = '\n';
      }
    }
  }
  return static_cast<int>(to - buf);
}

int kxStr::DecodeText(const char* buf, int bufLen, kxStrType type, int n, void* data) const {
  const char* const end = buf + bufLen;
  if (type == kxStrChars || type == kxStrString) {
    const char* from = type == kxStrString ? SkipSpace(buf, end) : buf;
    if (n > end - from) return 0;
    char* text = static_cast<char*>(data);
    std::memcpy(text, from, n);
    if (text[n - 1] == '$') text[n - 1] = 0;
    return static_cast<int>(from - buf) + n;
  }
  if (!SizeOf(type).textRoom) {
    int64_t count = 0;
    const int len = DecodeBase64(buf, bufLen, static_cast<unsigned char*>(data), n, &count);
    if (!len) return 0;
    kxAssert(count == n);
    return len + 1;
  }

  const char* p = buf;
  for (int i = 0; i < n; ++i) {
    bool complete = false;
    int value = 0;
    switch (type) {
      case kxStrInt:
        complete = GetNumber(p, end, value);
        if (complete) static_cast<std::int32_t*>(data)[i] = value;
        break;
      case kxStrShort:
        complete = GetNumber(p, end, value);
        if (complete) static_cast<std::int16_t*>(data)[i] = static_cast<std::int16_t>(value);
        break;
      case kxStrDouble:
        complete = GetNumbers(p, end, static_cast<double*>(data) + i, 1);
        break;
      case kxStrVector:
        complete = GetNumbers(p, end, static_cast<double*>(data) + 3 * static_cast<std::size_t>(i), 3);
        break;
      default: {  // a matrix
        MatrixValue m;
        complete = GetNumbers(p, end, m.rows, 16) && GetNumber(p, end, value);
        if (!complete) break;
        static_cast<kxMatrix*>(data)[i] = WithFlags(m, static_cast<std::uint32_t>(value));
      }
    }
    if (!complete) return 0;
  }
  return static_cast<int>(p - buf);
}

int kxStr::EncodeBinary(char* buf, int bufLen, kxStrType type, int n, const void* data) const {
  const int64_t len = BinaryLen(type, n);
  if (len > bufLen) return 0;
  if (CopyPlain(type, buf, data, n, order)) return static_cast<int>(len);
  if (type == kxStrMatrix) {
    char* to = buf;
    for (int i = 0; i < n; ++i, to += SizeOf(kxStrMatrix).binary) {
      const auto m = std::bit_cast<MatrixValue>(static_cast<const kxMatrix*>(data)[i]);
      const std::uint32_t flags = PackFlags(m);
      CopyWords<std::uint64_t>(to, m.rows, 16, order);
      CopyWords<std::uint32_t>(to + sizeof m.rows, &flags, 1, order);
    }
  } else {
    std::memcpy(buf, data, n);
    std::memset(buf + n, 0, len - n);
  }
  return static_cast<int>(len);
}

int kxStr::DecodeBinary(const char* buf, int bufLen, kxStrType type, int n, void* data) const {
  const int64_t len = BinaryLen(type, n);
  if (len > bufLen) return 0;
  if (CopyPlain(type, data, buf, n, order)) return static_cast<int>(len);
  if (type == kxStrMatrix) {
    const char* from = buf;
    for (int i = 0; i < n; ++i, from += SizeOf(kxStrMatrix).binary) {
      MatrixValue m;
      std::uint32_t flags = 0;
      CopyWords<std::uint64_t>(m.rows, from, 16, order);
      CopyWords<std::uint32_t>(&flags, from + sizeof m.rows, 1, order);
      static_cast<kxMatrix*>(data)[i] = WithFlags(m, flags);
    }
  } else {
    std::memcpy(data, buf, n);
  }
  return static_cast<int>(len);
}

int kxStr::Encode64(char* buf, int bufLen, const void* data, int n) const {
  kxAssert(n >= 0);
  if (bufLen < Base64Room(n)) return 0;
  const auto* from = static_cast<const unsigned char*>(data);
  char* to = buf;
  int column = 0;
  for (int i = 0; i < n; i += 3) {
    const int have = std::min(n - i, 3);
    const unsigned group =
        from[i] << 16 | (have > 1 ? from[i + 1] << 8 : 0) | static_cast<unsigned>(have > 2 ? from[i + 2] : 0);
    *to++ = base64[group >> 18];
    *to++ = base64[group >> 12 & 63];
    *to++ = have > 1 ? base64[group >> 6 & 63] : '=';
    *to++ = have > 2 ? base64[group & 63] : '=';
    if ((column += 4) == lineLen) {
      *to++ = '\n';
      column = 0;
    }
  }
  if (column || n == 0) *to++ = '\n';
  to[0] = '$';
  to[1] = 0;
  return static_cast<int>(to - buf);
}

int kxStr::Decode64(const char* text, int len, void* out, int* outLen) const {
  int64_t count = 0;
  const int end = DecodeBase64(text, len, static_cast<unsigned char*>(out), len, &count);
  if (end) *outLen = static_cast<int>(count);
  return end;
}

const char* kxStr::Strchr(const char* s, int c) { return Search(s, c, false); }
const char* kxStr::Strrchr(const char* s, int c) { return Search(s, c, true); }

// -- records --

const kxStr& kxStr::Current() {
  static constinit const kxStr plain;
  return kx_Str ? *kx_Str : plain;
}

void kxStrWriter::Grow(int64_t extra) {
  const int64_t needed = len_ + extra;
  if (buf_ && needed <= room_) return;
  constexpr int64_t largest = std::numeric_limits<int>::max();
  if (needed > largest) kxErrOverflow().Throw(__FILE__, __LINE__);
  const int64_t room = std::min(std::max<int64_t>({needed, 2 * int64_t{room_}, 256}), largest);
  char* buf = new (std::nothrow) char[room];
  if (!buf) kxErrNoMemory().Throw(__FILE__, __LINE__);
  if (len_) std::memcpy(buf, buf_, len_);
  delete[] std::exchange(buf_, buf);
  room_ = static_cast<int>(room);
}

kxStrWriter& kxStrWriter::Put(kxStrType type, int n, const void* data) {
  const int64_t room = kxStr::MaxLen(asText_, type, n);
  Grow(room);
  // Only the room of this run is offered: the codec clears all of it in text.
  const int done = kxStr::Current().Encode(asText_, buf_ + len_, static_cast<int>(room), type, n, data);
  kxAssert(done > 0 || n == 0);
  len_ += done;
  return *this;
}

kxStrWriter& kxStrWriter::Sep(const char* bytes) {
  if (!asText_) return *this;
  const std::size_t n = std::strlen(bytes);
  Grow(n);
  std::memcpy(buf_ + len_, bytes, n);
  len_ += static_cast<int>(n);
  return *this;
}

kxStrWriter& kxStrWriter::Adopt(char* record, int len) {
  const std::unique_ptr<char[]> owned(record);
  kxAssert(record && len >= 0);
  Grow(len);
  std::memcpy(buf_ + len_, record, len);
  len_ += len;
  return *this;
}

char* kxStrWriter::Release(int* len) {
  Grow(0);  // an empty record has a buffer too
  *len = std::exchange(len_, 0);
  room_ = 0;
  return std::exchange(buf_, nullptr);
}

bool kxStrReader::Get(kxStrType type, int n, void* data) {
  if (ended_) return false;
  const int used = kxStr::Current().Decode(asText_, buf_ + pos_, Left(), type, n, data);
  return n == 0 || Skip(used);
}

bool kxStrReader::Tag(const char* tag) {
  char found[7];
  if (!Get(kxStrString, sizeof found, found)) return false;
  if (std::memcmp(found, tag, sizeof found)) kxErrInvFormat().Throw(__FILE__, __LINE__);
  return true;
}

bool kxStrReader::Count(int& n, kxStrType type) {
  int count = 0;
  if (!Int(count)) return false;
  if (!Fits(count, type)) return false;
  n = count;
  return true;
}

bool kxStrReader::Fits(int64_t n, kxStrType type) {
  if (n < 0) kxErrInvFormat().Throw(__FILE__, __LINE__);
  // Every value takes at least a byte; beyond that its length could overflow.
  return !ended_ && n <= Left() && kxStr::MinLen(asText_, type, n) <= Left() ? true : End();
}

bool kxStrReader::Skip(int used) {
  if (used <= 0 || used > Left()) return End();
  pos_ += used;
  return true;
}
