// The field codec: runs of typed values to text or binary fields and back. Every record of the kernel is
// written and read through it, in practice with kxStrWriter and kxStrReader below.
//
//   text    int, short   TAB digits                      double   TAB d.ddddddddddddddde+dd
//           vector       three doubles; a newline between two vectors
//           matrix       four rows of four doubles, a newline after each; then one int, (Prj << 8) + F
//           characters   as they are, a final NUL as '$'
//           raw bytes    Base64 in lines of 72, then '$'
//   binary  int 4, short 2, double 8, vector 24, matrix 132 bytes, little-endian unless the order is kxFalse;
//           characters and raw bytes padded with zeros to a multiple of 4
#pragma once

#include <cstdint>
#include <type_traits>

#include "foundation/kxTypes.h"

class kxVector;
class kxMatrix;

enum kxStrType : int {
  kxStrBytes = -2,  // raw data
  kxStrChars = -1,  // characters, taken exactly
  kxStrString = 0,  // a text that must not begin with white space; the decoder skips white space before it
  kxStrInt = 1,
  kxStrDouble = 2,
  kxStrVector = 3,
  kxStrMatrix = 4,
  kxStrShort = 7,
};

// The codec and its two settings: the byte order of binary fields and the print precision of text fields.
// Text is the same in every locale.
class kxStr {
 public:
  // The world's codec; plain settings for records that are made before there is a world.
  static const kxStr& Current();

  // Write or read n values of one type; the answer is the number of bytes written or consumed, 0 when the
  // room or the input does not suffice. In text a number is complete only when white space follows it.
  // Malformed input raises kxErrInvFormat.
  int Encode(kxBool asText, char* buf, int bufLen, kxStrType type, int n, const void* data) const;
  int Decode(kxBool asText, const char* buf, int bufLen, kxStrType type, int n, void* data) const;

  // Bytes that always suffice to encode n values.
  static std::int64_t MaxLen(kxBool asText, kxStrType type, std::int64_t n);
  // The fewest bytes that n values can take: what a count from outside is checked against.
  static std::int64_t MinLen(kxBool asText, kxStrType type, std::int64_t n);

  kxBool GetOrder() const { return order; }
  kxBool SetOrder(kxBool native);  // returns the previous order
  int GetPrec() const { return prec; }
  // 4 to 16: so many digits, rounded to p - 1 decimal places; -16 to -4: the same with blanks for tabs; any
  // other value: full precision. Returns the previous precision.
  int SetPrec(int p);

  // Base64. Encode64 answers the length without the final '$', 0 when there is no room; Decode64 the position
  // of the terminating '$' or NUL, 0 without one. out needs room for three bytes for each four characters.
  int Encode64(char* buf, int bufLen, const void* data, int n) const;
  int Decode64(const char* text, int len, void* out, int* outLen) const;

  // First and last place of a character in a text of one- and two-byte characters (not for UTF-8 paths).
  static const char* Strchr(const char* s, int c);
  static const char* Strrchr(const char* s, int c);

 private:
  int EncodeText(char* buf, int bufLen, kxStrType type, int n, const void* data) const;
  int EncodeBinary(char* buf, int bufLen, kxStrType type, int n, const void* data) const;
  int DecodeText(const char* buf, int bufLen, kxStrType type, int n, void* data) const;
  int DecodeBinary(const char* buf, int bufLen, kxStrType type, int n, void* data) const;
  char* PutDoubles(char* to, const double* values, int n) const;

  kxBool order = kxTrue;  // binary fields are little-endian
  int prec = 0;
  double scale = 0;  // 10 to the power |prec| - 1; 0 when prec is 0
};

extern kxStr* kx_Str;  // the world's codec; null while there is no world

// Builds one record in a growing buffer, with the current codec:
//
//   kxStrWriter out(asText);
//   out.Sep("\t").Tag("data   ").Int(space).Sep("\n").Vector(position);
//   return out.Release(len);
class kxStrWriter {
 public:
  explicit kxStrWriter(kxBool asText) : asText_(asText) {}
  kxStrWriter(const kxStrWriter&) = delete;
  kxStrWriter& operator=(const kxStrWriter&) = delete;
  ~kxStrWriter() { delete[] buf_; }

  kxStrWriter& Put(kxStrType type, int n, const void* data);  // one run of n values; nothing when n is 0
  kxStrWriter& Tag(const char* tag) { return Put(kxStrString, 7, tag); }
  kxStrWriter& Int(int value) { return Put(kxStrInt, 1, &value); }
  kxStrWriter& Double(double value) { return Put(kxStrDouble, 1, &value); }
  kxStrWriter& Vector(const kxVector& value) { return Put(kxStrVector, 1, &value); }
  kxStrWriter& Matrix(const kxMatrix& value) { return Put(kxStrMatrix, 1, &value); }
  kxStrWriter& Sep(const char* bytes);  // separators: written as they stand in text, left out in binary

  // An embedded record: what value.Encode(asText, &length) returns.
  template <class Value>
  kxStrWriter& Record(const Value& value) {
    int len = 0;
    char* record = value.Encode(asText_, &len);
    return Adopt(record, len);
  }
  kxStrWriter& Adopt(char* record, int len);  // appends and deletes the record, a buffer from new char[]

  int Len() const { return len_; }
  char* Release(int* len);  // the record, from new char[]; the caller owns it

 private:
  void Grow(std::int64_t extra);

  kxBool asText_;
  char* buf_ = nullptr;
  int len_ = 0;
  int room_ = 0;
};

// Reads one record from the start of a buffer. A read that finds too little input ends the reader: every
// later read fails and changes nothing. So a decoder gives its fields their first values, reads them all,
// asks once:
//
//   kxStrReader in(asText, buf, len);
//   in.Tag("data   ");
//   in.Int(space);
//   in.Vector(position);
//   *used = in.Used();  // 0: the input ended too early
class kxStrReader {
 public:
  kxStrReader(kxBool asText, const char* buf, int len)
      : asText_(asText), buf_(buf), len_(len > 0 ? len : 0) {}

  explicit operator bool() const { return !ended_; }
  bool Get(kxStrType type, int n, void* data);  // one run of n values; true at once when n is 0
  bool Tag(const char* tag);                    // another tag raises kxErrInvFormat
  template <class T>                            // int or an enumeration
  bool Int(T& value) {
    static_assert(sizeof(T) == 4 && (std::is_integral_v<T> || std::is_enum_v<T>));
    return Get(kxStrInt, 1, &value);
  }
  bool Double(double& value) { return Get(kxStrDouble, 1, &value); }
  bool Vector(kxVector& value) { return Get(kxStrVector, 1, &value); }
  bool Matrix(kxMatrix& value) { return Get(kxStrMatrix, 1, &value); }

  // Reads the number of values that follow. Room for so many may be allocated: a number that the rest of the
  // input cannot hold ends the reader, a negative one raises kxErrInvFormat.
  bool Count(int& n, kxStrType type);
  // The same test for a number of values that was worked out from other fields.
  bool Fits(std::int64_t n, kxStrType type);

  // For an embedded record: its decoder gets Rest() and Left(), and Skip() the bytes used (0 ends the
  // reader).
  char* Rest() const { return const_cast<char*>(buf_ + pos_); }  // decoders take char* but never write there
  int Left() const { return ended_ ? 0 : len_ - pos_; }
  bool Skip(int used);

  int Used() const { return ended_ ? 0 : pos_; }

 private:
  bool End() {
    ended_ = true;
    return false;
  }

  kxBool asText_;
  const char* buf_;
  int len_;
  int pos_ = 0;
  bool ended_ = false;
};
