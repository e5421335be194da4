// How attributes keep their values, and their record:
//
//   count  [newline]  values       the newline only in text: after bytes and matrices, after other values
//                                  only when the codec's precision is not negative
//
// In text the count of bytes that are no short text is negative, and their values are in Base64.
#include "element/kxAtData.h"

#include <algorithm>
#include <cctype>
#include <climits>
#include <cstring>
#include <new>
#include <type_traits>

namespace {

// How values of one type are written, and the room for one that MaxLen promises.
template <class Value>
struct Form;
template <>
struct Form<char> {
  static constexpr kxStrType type = kxStrChars;
  static constexpr bool ownLine = true;
};
template <>
struct Form<int> {
  static constexpr kxStrType type = kxStrInt;
  static constexpr bool ownLine = false;
  static constexpr int room = 16;
};
template <>
struct Form<double> {
  static constexpr kxStrType type = kxStrDouble;
  static constexpr bool ownLine = false;
  static constexpr int room = 32;
};
template <>
struct Form<kxVector> {
  static constexpr kxStrType type = kxStrVector;
  static constexpr bool ownLine = false;
  static constexpr int room = 96;
};
template <>
struct Form<kxMatrix> {
  static constexpr kxStrType type = kxStrMatrix;
  static constexpr bool ownLine = true;
  static constexpr int room = 512;
};

template <class Value>
constexpr bool isByte = std::is_same_v<Value, char>;

// Whether bytes can be written as they are: a short printable text with its final NUL.
bool IsText(const char* bytes, int n) {
  return n >= 1 && n <= 64 && !bytes[n - 1] &&
         std::all_of(bytes, bytes + n - 1, [](char c) { return c >= 32 && c <= 126; });
}

bool IsBreak(char c) { return c == '\r' || c == '\n'; }

bool IsEqual(double a, double b) { return a == b; }
bool IsEqual(const kxVector& a, const kxVector& b) { return a.IsSame(b, 0); }

}  // namespace

constinit kxMemory::kxMemList kxAtData::memList[32];

void* kxAtData::operator new(std::size_t size) { return OpNewBySize(size, memList); }
void kxAtData::operator delete(void* block, std::size_t size) { OpDeleteBySize(block, size, memList); }
void kxAtData::DelList() { OpDelListBySize(memList); }

kxAtData::kxAtData(const char* name) : name_(buffer_) {
  kxAssert(GetCnt() == 0 && name && name[0] && !std::isspace(static_cast<unsigned char>(name[0])));
  const bool isFixed = HasMark(name, "!@%^");
  if (!isFixed && !IsUser(name)) kxErrInvAttr().Throw(__FILE__, __LINE__);
  const std::size_t length = std::strlen(name);
  kxAssert(!isFixed || length == 8 || length == 9);
  if (length >= sizeof buffer_) {
    name_ = new (std::nothrow) char[length + 1];
    if (!name_) kxErrNoMemory().Throw(__FILE__, __LINE__);
    std::memcpy(buffer_, name, sizeof buffer_);
  }
  std::memcpy(name_, name, length + 1);
}

kxAtData::~kxAtData() {
  if (name_ != buffer_) delete[] name_;
  kxInDestructor([this] { kxAssert(GetCnt() == 0); });
}

unsigned kxAtData::ElBit() const {
  constexpr char letters[] = " V HELFYSGMW";  // each at the last digit of its element type
  const char* const letter = std::strchr(letters, name_[0]);
  return letter ? ElBit(static_cast<kxElType>(letter - letters)) : 0xFFFFFFF;
}

kxBool kxAtData::IsSameName(const kxAtData* other) const {
  kxAssert(other != nullptr);
  const bool same = !std::strcmp(name_, other->name_);
  // Tables know fixed names by their first eight characters.
  kxAssert(same || IsUser() || other->IsUser() || std::memcmp(name_, other->name_, 8));
  if (!same || !HasSameType(other) || AtSize() != other->AtSize()) return kxFalse;
  kxAssert(!AtData() == !other->AtData());
  return kxTrue;
}

int kxAtData::MaxLen(kxBool text) const {
  int length = 0;
  delete[] Encode(text, &length);
  return length + 16;
}

kxAtData* kxAtData::Instance() const {
  kxAtData* const copy = Copy();
  kxAssert(copy != nullptr);
  try {
    copy->SetData(nullptr, 0);
  } catch (...) {
    delete copy;
    throw;
  }
  return copy;
}

kxAtData* kxAtData::ChgData(const void*, int, int) { kxErrNoSupport().Throw(__FILE__, __LINE__); }
int kxAtData::ChgSize(int) { kxErrNoSupport().Throw(__FILE__, __LINE__); }

template <class Value, class Array, bool hasSlot>
void kxAtValues<Value, Array, hasSlot>::Take(Value value) {
  if constexpr (hasSlot) {
    array_ = Array();
    slot_ = value;
    SetBit();
  }
}

template <class Value, class Array, bool hasSlot>
void kxAtValues<Value, Array, hasSlot>::Take(Array&& values) {
  array_ = std::move(values);
  if constexpr (hasSlot) {
    slot_ = Value();
    ClrBit();
  }
}

template <class Value, class Array, bool hasSlot>
template <class Content>
kxAtValues<Value, Array, hasSlot>* kxAtValues<Value, Array, hasSlot>::New(Content&& content) const {
  auto* const attribute = static_cast<kxAtValues*>(Instance());
  kxAssert(attribute && !attribute->AtSize());
  attribute->Take(std::forward<Content>(content));
  return attribute;
}

template <class Value, class Array, bool hasSlot>
Array& kxAtValues<Value, Array, hasSlot>::AtData_() {
  if (InSlot()) Take(Array(First(), 1, 0));
  return array_;
}

template <class Value, class Array, bool hasSlot>
kxBool kxAtValues<Value, Array, hasSlot>::IsSame(const kxAtData* other) const {
  if (!IsSameName(other)) return kxFalse;
  const int n = AtSize();
  const auto* const theirs = static_cast<const Value*>(other->AtData());
  if constexpr (hasSlot)
    if (n == 1) return IsEqual(*First(), *theirs);
  return n == 0 || !std::memcmp(First(), theirs, n * sizeof(Value));
}

template <class Value, class Array, bool hasSlot>
int kxAtValues<Value, Array, hasSlot>::MaxLen(kxBool) const {
  const std::int64_t n = AtSize();
  std::int64_t length;
  if constexpr (isByte<Value>) {
    length = 4 * ((n - 1) / 3) + 2 * (n / 72) + 36;
  } else {
    length = n * Form<Value>::room + 32;
  }
  if (length > INT_MAX) kxErrBufferNoWrite().Throw(__FILE__, __LINE__);
  return static_cast<int>(length);
}

template <class Value, class Array, bool hasSlot>
char* kxAtValues<Value, Array, hasSlot>::Encode(kxBool text, int* length) const {
  using Form = Form<Value>;
  const int n = AtSize();
  kxStrType type = Form::type;
  if constexpr (isByte<Value>)
    if (text && !IsText(First(), n)) type = kxStrBytes;
  if (kxStr::MaxLen(text, type, n) > INT_MAX - 64) kxErrBufferNoWrite().Throw(__FILE__, __LINE__);
  kxStrWriter out(text);
  out.Int(type == kxStrBytes ? -n : n);
  if (Form::ownLine || kxStr::Current().GetPrec() >= 0) out.Sep("\n");
  return out.Put(type, n, First()).Release(length);
}

template <class Value, class Array, bool hasSlot>
kxAtData* kxAtValues<Value, Array, hasSlot>::Decode(kxBool text, const char* buffer, int length,
                                                    int* used) const {
  *used = 0;
  kxStrReader in(text, buffer, length);
  int count = 0;
  if (!in.Int(count) || !in.Left()) return nullptr;
  kxStrType type = Form<Value>::type;
  std::int64_t n = count;
  if (isByte<Value> && text) {
    if (!IsBreak(*in.Rest())) kxErrInvFormat().Throw(__FILE__, __LINE__);
    in.Skip(1);
    if (in.Left() && IsBreak(*in.Rest())) in.Skip(1);
    if (!in.Left()) return nullptr;
    if (count < 0) {
      type = kxStrBytes;
      n = -n;
    }
  }
  kxAssert(n >= 0);
  if (!in.Fits(n, type)) return nullptr;

  const int size = static_cast<int>(n);
  const bool inSlot = hasSlot && size == 1;
  Value one{};
  Array values(inSlot ? 0 : size, 1);
  if (!in.Get(type, size, inSlot ? &one : values.Data())) return nullptr;
  kxAtData* const result = inSlot ? New(one) : New(std::move(values));
  *used = in.Used();
  return result;
}

template <class Value, class Array, bool hasSlot>
kxAtData* kxAtValues<Value, Array, hasSlot>::Copy() const {
  return InSlot() ? New(*First()) : New(array_.Copy());
}

// The data may lie in this attribute: it is read before the old values go.
template <class Value, class Array, bool hasSlot>
void kxAtValues<Value, Array, hasSlot>::SetData(const void* data, int n) {
  if (RefCnt() >= 2) kxErrInvAttr().Throw(__FILE__, __LINE__);
  kxAssert(data ? n > 0 : n == 0);
  const auto* const values = static_cast<const Value*>(data);
  if (hasSlot && n == 1) {
    Take(*values);
  } else if (!InSlot() && n && n == array_.Size()) {
    std::memmove(array_.Data(), values, n * sizeof(Value));
  } else {
    Take(Array(values, n, 1));
  }
}

template <class Value, class Array, bool hasSlot>
kxAtData* kxAtValues<Value, Array, hasSlot>::ChgData(const void* data, int n, int start) {
  if (!data) {
    kxAssert(n == 0);
    return nullptr;
  }
  kxAssert(n > 0 && start >= 0 && start <= AtSize() - n);
  kxAtData* const old = hasSlot && n == 1 ? New(First()[start]) : New(Array(First() + start, n, 1));
  std::memmove(First() + start, data, n * sizeof(Value));
  return old;
}

template <class Value, class Array, bool hasSlot>
int kxAtValues<Value, Array, hasSlot>::ChgSize(int n) {
  kxAssert(n >= 0);
  const int old = AtSize();
  if (n == old) return old;
  if (hasSlot && n == 1) {
    Take(old ? *First() : Value());
  } else if (InSlot() || (array_.Mode() & 1)) {
    Array values(n);
    std::copy_n(First(), std::min(n, old), values.Data());
    Take(std::move(values));
  } else {
    array_.Resize(n);
  }
  return old;
}

template class kxAtValues<char, kxArray<char>, false>;
template class kxAtValues<int, kxIntAry, false>;
template class kxAtValues<double, kxDoubleAry, true>;
template class kxAtValues<kxVector, kxArray<kxVector>, true>;
template class kxAtValues<kxMatrix, kxArray<kxMatrix>, false>;
