#include "element/kxAtData.h"

#include <algorithm>
#include <climits>
#include <cstring>

#include "curve/kxCurve.h"
#include "element/kxAtNames.h"
#include "element/kxWorld.h"
#include "surface/kxSurface.h"

namespace {

constinit kxMemory::kxMemList pools[32];

// The class character of a name; the terminator when it is shorter.
char NameClass(const char* name) {
  kxAssert(name != nullptr);
  return name[0] ? name[1] : '\0';
}
bool IsOneOf(char c, const char* set) { return c && std::strchr(set, c); }

// The type of values behind a class.
kxAtClass ValueClass(const kxAtData* attribute) {
  switch (attribute->AtClass()) {
    case kxAtUndefined:
      return kxAtBytes;
    case kxAtTrsPoints:
    case kxAtTrsVectors:
      return kxAtVectors;
    case kxAtTrsMatrices:
      return kxAtMatrices;
    default:
      return attribute->AtClass();
  }
}

template <class Value>
constexpr kxStrType fieldType = kxStrChars;
template <>
constexpr kxStrType fieldType<int> = kxStrInt;
template <>
constexpr kxStrType fieldType<double> = kxStrDouble;
template <>
constexpr kxStrType fieldType<kxVector> = kxStrVector;
template <>
constexpr kxStrType fieldType<kxMatrix> = kxStrMatrix;

bool IsLineEnd(char c) { return c == '\n' || c == '\r'; }

// Text that is kept as characters; other bytes are kept in Base64.
bool IsPlainText(const char* bytes, int n) {
  return n >= 1 && n <= 64 && bytes[n - 1] == '\0' &&
         std::all_of(bytes, bytes + n - 1, [](char c) { return c >= 32 && c <= 126; });
}

bool AreEqual(double a, double b) { return a == b; }
bool AreEqual(const kxVector& a, const kxVector& b) { return a.IsSame(b, 0); }

}  // namespace

void* kxAtData::operator new(std::size_t size) { return OpNewBySize(size, pools); }
void kxAtData::operator delete(void* block, std::size_t size) { OpDeleteBySize(block, size, pools); }
void kxAtData::DelList() { OpDelListBySize(pools); }

kxAtData::kxAtData(const char* name) : name_(buffer_) {
  kxAssert(name && name[0] && !std::strchr(" \t\n\v\f\r", name[0]));
  const std::size_t length = std::strlen(name);
  if (IsOneOf(name[1], "!%@^")) {
    kxAssert(length == 8 || length == 9);
  } else if (!IsOneOf(name[1], "#$*+")) {
    kxErrInvAttr().Throw(__FILE__, __LINE__);
  }
  if (length >= sizeof buffer_) {
    name_ = new (std::nothrow) char[length + 1];
    if (!name_) kxErrNoMemory().Throw(__FILE__, __LINE__);
  }
  std::memcpy(name_, name, length + 1);
}

kxAtData::~kxAtData() {
  if (name_ != buffer_) delete[] name_;
  kxInDestructor([this] { kxAssert(GetCnt() == 0); });
}

kxAtType kxAtData::AtType(const char* name) {
  return IsOneOf(NameClass(name), "$*@^") ? kxAtLogged : kxAtPlain;
}
kxBool kxAtData::IsTemp(const char* name) { return IsOneOf(NameClass(name), "%^"); }
kxBool kxAtData::IsUser(const char* name) { return IsOneOf(NameClass(name), "#$*+"); }
kxBool kxAtData::IsSaved(const char* name) { return IsOneOf(NameClass(name), "*+"); }

unsigned kxAtData::ElBit() const {
  static constexpr char letters[] = "V.HELFYSGMW";  // by element type, from the vertex on
  const char* const letter = name_[0] == '.' ? nullptr : std::strchr(letters, name_[0]);
  return letter ? 1u << (letter - letters + 13) : 0xFFFFFFF;
}

int kxAtData::MaxLen(kxBool text) const {
  int length = 0;
  delete[] Encode(text, &length);
  return length + 16;
}

kxAtData* kxAtData::Instance() const {
  kxAtData* const instance = Copy();
  try {
    instance->SetData(nullptr, 0);
  } catch (...) {
    delete instance;
    throw;
  }
  return instance;
}

kxAtData* kxAtData::ChgData(const void*, int, int) { kxErrNoSupport().Throw(__FILE__, __LINE__); }
int kxAtData::ChgSize(int) { kxErrNoSupport().Throw(__FILE__, __LINE__); }

kxBool kxAtData::IsSameName(const kxAtData* other) const {
  kxAssert(other != nullptr);
  if (IsUser() || other->IsUser()) {
    if (std::strcmp(name_, other->name_)) return kxFalse;
  } else {
    if (std::memcmp(name_, other->name_, 8)) return kxFalse;
    kxAssert(!std::strcmp(name_, other->name_));
  }
  if (ValueClass(this) != ValueClass(other) || AtSize() != other->AtSize()) return kxFalse;
  kxAssert(!AtData() == !other->AtData());
  return kxTrue;
}

// The element and its shell have changed, and what was worked out from their geometry no longer holds.
void kxAtData::OnDelTrsAttr(kxElem* element) const {
  kxAssert(element && (AtSize() > 0) == (AtData() != nullptr));
  if (AtSize() == 0) return;
  const int work = kx_World->MdfWork();
  const auto touch = [work](kxElem* changed, kxShell* shell) {
    changed->SetWork(work);
    shell->SetWork(work);
  };
  constexpr int derived = 8;
  switch (element->ElType()) {
    case kxElVertex:
      touch(element, static_cast<kxVertex*>(element)->VxShl());
      break;
    case kxElEdge: {
      const kxEdge* const edge = static_cast<kxEdge*>(element);
      touch(element, edge->EdShl());
      if (edge->EdCv()) edge->EdCv()->ClrWork(derived);
      break;
    }
    case kxElFace: {
      const kxFace* const face = static_cast<kxFace*>(element);
      touch(element, face->FcShl());
      if (face->FcSf()) face->FcSf()->ClrWork(derived);
      break;
    }
    case kxElShell:
      element->SetWork(work);
      break;
    case kxElGroup:
      element->SetWork(work & ~2);
      break;
    default:
      break;
  }
}

template <class Value, class Array, bool hasSlot>
const void* kxAtValues<Value, Array, hasSlot>::AtData() const {
  if constexpr (hasSlot) {
    if (IsSingle()) return &slot_;
  }
  return array_.Data();
}

template <class Value, class Array, bool hasSlot>
int kxAtValues<Value, Array, hasSlot>::AtSize() const {
  return IsSingle() ? 1 : array_.Size();
}

template <class Value, class Array, bool hasSlot>
Array& kxAtValues<Value, Array, hasSlot>::AtData_() {
  if constexpr (hasSlot) {
    if (IsSingle()) {
      array_ = Array(&slot_, 1, 0);
      ClrBit();
    }
  }
  return array_;
}

template <class Value, class Array, bool hasSlot>
kxBool kxAtValues<Value, Array, hasSlot>::IsSame(const kxAtData* other) const {
  if (!IsSameName(other)) return kxFalse;
  const auto* const a = static_cast<const Value*>(AtData());
  const auto* const b = static_cast<const Value*>(other->AtData());
  if (!a) return kxTrue;
  if constexpr (hasSlot) {
    if (AtSize() == 1) return AreEqual(*a, *b);
  }
  return !std::memcmp(static_cast<const void*>(a), b, AtSize() * sizeof(Value));
}

template <class Value, class Array, bool hasSlot>
int kxAtValues<Value, Array, hasSlot>::MaxLen(kxBool) const {
  const std::int64_t n = AtSize();
  std::int64_t length;
  switch (fieldType<Value>) {
    case kxStrInt:
      length = (n + 2) * 16;
      break;
    case kxStrDouble:
      length = (n + 1) * 32;
      break;
    case kxStrVector:
      length = 96 * n + 32;
      break;
    case kxStrMatrix:
      length = 512 * n + 32;
      break;
    default:
      length = 4 * ((n - 1) / 3) + 2 * (n / 72) + 36;
  }
  return static_cast<int>(std::min<std::int64_t>(length, INT_MAX));
}

// count, in text a line end, values. Bytes that are no plain text have their count negated there, and are in
// Base64.
template <class Value, class Array, bool hasSlot>
char* kxAtValues<Value, Array, hasSlot>::Encode(kxBool text, int* length) const {
  const int n = AtSize();
  const void* const data = AtData();
  constexpr bool isBytes = std::is_same_v<Value, char>;
  const bool isBase64 = isBytes && text && n > 0 && !IsPlainText(static_cast<const char*>(data), n);
  kxStrWriter out(text);
  out.Int(isBase64 ? -n : n);
  if (isBytes || std::is_same_v<Value, kxMatrix> || kxStr::Current().GetPrec() >= 0) out.Sep("\n");
  out.Put(isBase64 ? kxStrBytes : fieldType<Value>, n, data);
  return out.Release(length);
}

template <class Value, class Array, bool hasSlot>
kxAtData* kxAtValues<Value, Array, hasSlot>::Decode(kxBool text, const char* buffer, int length,
                                                    int* used) const {
  *used = 0;
  kxStrReader in(text, buffer, length);
  int n = 0;
  if (!in.Int(n) || in.Left() < 1) return nullptr;
  kxStrType type = fieldType<Value>;
  if constexpr (std::is_same_v<Value, char>) {
    if (text) {
      if (!IsLineEnd(*in.Rest())) kxErrInvFormat().Throw(__FILE__, __LINE__);
      in.Skip(1);
      if (in.Left() >= 1 && IsLineEnd(*in.Rest())) in.Skip(1);
      if (in.Left() < 1 || n == INT_MIN) return nullptr;
      if (n < 0) {
        n = -n;
        type = kxStrBytes;
      }
    }
  }
  kxAssert(n >= 0);
  if (!in.Fits(n, type)) return nullptr;

  auto* const result = static_cast<kxAtValues*>(Instance());
  try {
    Value* values;
    if constexpr (hasSlot) {
      if (n == 1) result->SetBit();
    }
    if (result->IsSingle()) {
      values = const_cast<Value*>(static_cast<const Value*>(result->AtData()));
    } else {
      result->array_ = Array(n, 1);
      values = result->array_.Data();
    }
    if (!in.Get(type, n, values)) {
      delete result;
      return nullptr;
    }
  } catch (...) {
    delete result;
    throw;
  }
  *used = in.Used();
  return result;
}

template <class Value, class Array, bool hasSlot>
kxAtData* kxAtValues<Value, Array, hasSlot>::Copy() const {
  auto* const copy = static_cast<kxAtValues*>(Instance());
  try {
    copy->array_ = array_.Copy();
  } catch (...) {
    delete copy;
    throw;
  }
  copy->slot_ = slot_;
  if (IsSingle()) copy->SetBit();
  return copy;
}

template <class Value, class Array, bool hasSlot>
void kxAtValues<Value, Array, hasSlot>::SetData(const void* data, int n) {
  if (RefCnt() >= 2) kxErrInvAttr().Throw(__FILE__, __LINE__);
  kxAssert(data ? n > 0 : n == 0);
  const auto* const values = static_cast<const Value*>(data);
  if constexpr (hasSlot) {
    if (n == 1) {
      slot_ = *values;
      array_ = Array();
      SetBit();
      return;
    }
  }
  if (!IsSingle() && n > 0 && array_.Size() == n) {
    std::memmove(static_cast<void*>(array_.Data()), values, n * sizeof(Value));
  } else {
    array_ = n > 0 ? Array(values, n, 1) : Array();
  }
  ClrSingle();
}

template <class Value, class Array, bool hasSlot>
kxAtData* kxAtValues<Value, Array, hasSlot>::ChgData(const void* data, int n, int start) {
  if (!data) {
    kxAssert(n == 0);
    return nullptr;
  }
  kxAssert(n > 0 && start >= 0 && n <= AtSize() && start <= AtSize() - n);
  auto* const values = const_cast<Value*>(static_cast<const Value*>(AtData())) + start;
  kxAtData* const former = Instance();
  try {
    former->SetData(values, n);
  } catch (...) {
    delete static_cast<kxAtValues*>(former);
    throw;
  }
  std::memmove(static_cast<void*>(values), data, n * sizeof(Value));
  return former;
}

template <class Value, class Array, bool hasSlot>
int kxAtValues<Value, Array, hasSlot>::ChgSize(int n) {
  kxAssert(n >= 0);
  const int size = AtSize();
  if (n == size) return size;
  if constexpr (hasSlot) {
    if (n == 1) {
      slot_ = size ? array_[0] : Value();
      array_ = Array();
      SetBit();
      return size;
    }
  }
  if (!IsSingle() && !(array_.Mode() & 1)) {
    array_.Resize(n);
  } else {
    Array resized(n, 0);
    std::copy_n(static_cast<const Value*>(AtData()), std::min(n, size), resized.Data());
    array_ = resized;
    ClrSingle();
  }
  return size;
}

template class kxAtValues<char, kxArray<char>, false>;
template class kxAtValues<int, kxIntAry, false>;
template class kxAtValues<double, kxDoubleAry, true>;
template class kxAtValues<kxVector, kxArray<kxVector>, true>;
template class kxAtValues<kxMatrix, kxArray<kxMatrix>, false>;

namespace {

// A copy of an attribute whose values are transformed; null without values.
template <class Attribute, class Change>
kxAtData* Transformed(const Attribute* attribute, Change change) {
  if (attribute->AtSize() < 1) return nullptr;
  kxAtData* const copy = attribute->Copy();
  auto* const values = const_cast<void*>(copy->AtData());
  for (int i = 0; i < copy->AtSize(); ++i) change(values, i);
  return copy;
}

}  // namespace

kxAtData* kxAtTrsPnt::UpdTrsShl(const kxMatrix& m, kxElem*) const {
  return Transformed(this, [&m](void* values, int i) { static_cast<kxVector*>(values)[i] *= m; });
}
kxAtData* kxAtTrsVec::UpdTrsShl(const kxMatrix& m, kxElem*) const {
  return Transformed(this, [&m](void* values, int i) { static_cast<kxVector*>(values)[i] %= m; });
}
kxAtData* kxAtTrsMat::UpdTrsShl(const kxMatrix& m, kxElem*) const {
  return Transformed(this, [&m](void* values, int i) { static_cast<kxMatrix*>(values)[i] *= m; });
}

// A shell with the points of this attribute needs no topology.
void kxAtTrsPnt::OnSetAttr(kxElem* element) const {
  OnSetTrsAttr(element);
  if (element->ElType() == kxElShell && !std::strcmp(AtName(), KX_ATNM_S_PMDPNT))
    element->SetWork(kxShell::noTopo);
}
void kxAtTrsPnt::OnDelAttr(kxElem* element) const {
  OnDelTrsAttr(element);
  if (element->ElType() == kxElShell && !std::strcmp(AtName(), KX_ATNM_S_PMDPNT))
    element->ClrWork(kxShell::noTopo);
}
