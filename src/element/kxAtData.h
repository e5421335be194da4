// Attributes: named, typed arrays of values that any element can carry.
#pragma once

#include <cstring>
#include <memory>

#include "element/kxElem.h"
#include "foundation/kxMatrix.h"
#include "foundation/kxStr.h"
#include "foundation/kxVector.h"

class kxEdge;
class kxFace;
class kxGroup;
class kxHalf;
class kxLoop;
class kxShell;
class kxVertex;

// The class of an attribute's values. Classes that a host derives from kxAtData answer kxAtOutside.
enum kxAtClass : int {
  kxAtUndefined = -2,  // bytes of a value whose class is unknown
  kxAtOutside = -1,
  kxAtBytes = 0,
  kxAtInts = 1,
  kxAtDoubles = 2,
  kxAtVectors = 3,
  kxAtMatrices = 4,
  kxAtTrsPoints = 8,
  kxAtTrsVectors = 9,
  kxAtTrsMatrices = 10,
};

// An attribute, held by kxPtr<kxAtData>. The same object type serves as a value on an element, as the
// prototype that the world keeps under the name, and as the payload of history records and files.
//
// The name carries the policy. Its first character says which elements it is for:
//   V vertex  H half  E edge  L loop  F face  Y layer  S shell  G group  M model  W world  any other: all
// Its second character says how it is treated:
//                                     plain  logged
//   system / fixed, 8 or 9 characters   !      @
//   temporary, 8 or 9 characters        %      ^
//   user, any length                    #      $
//   user, saved to model files          +      *
// Fixed names are told apart by their first eight characters; model files hold no name of more than 16.
//
// A logged name is registered with kxWorld::RegAttr before it is set; the registration ends with the last
// model object. Logged attributes follow the changes of the model: when an element is split, both parts have
// them, but of a half only the part at its start; when two become one, it keeps those that have the same
// value on both. Kfmrh, which makes a face a hole of another, also keeps those that the dying face doesn't
// have; but a hole of another colour strips the face of its own. Plain attributes stay on the element that
// was there before.
class kxAtData : public kxMemory {
  KX_EDITORS
  friend class kxAtHash;
  friend class kxElem;
  friend class kxWorld;
  template <class T>
  friend class kxPtr;

 public:
  static void* operator new(std::size_t size);
  static void operator delete(void* block, std::size_t size);
  static void DelList();

  const char* AtName() const { return name_; }
  kxAtType AtType() const { return AtType(name_); }
  kxBool IsTemp() const { return IsTemp(name_); }
  kxBool IsUser() const { return IsUser(name_); }
  kxBool IsSaved() const { return IsSaved(name_); }
  static kxAtType AtType(const char* name) { return HasMark(name, "@^$*") ? kxAtLogged : kxAtPlain; }
  static kxBool IsTemp(const char* name) { return HasMark(name, "%^"); }
  static kxBool IsUser(const char* name) { return HasMark(name, "#$+*"); }
  static kxBool IsSaved(const char* name) { return HasMark(name, "+*"); }

  unsigned ElBit() const;  // the bits of the element types it is for
  static constexpr unsigned ElBit(kxElType type) { return 1u << ((type & 15) + 12); }

  virtual kxAtClass AtBase() const { return AtClass(); }  // the kernel class whose values it has
  virtual kxAtClass AtClass() const = 0;
  virtual kxAtClass ValueType() const { return AtBase(); }  // the plain class with this type of value
  kxBool HasSameType(const kxAtData* other) const { return ValueType() == other->ValueType(); }
  virtual const void* AtData() const = 0;  // the first value, null when there are none
  virtual int AtSize() const = 0;
  virtual kxBool IsSame(const kxAtData* other) const = 0;
  virtual kxBool HasInh() const { return kxTrue; }  // whether an outside class gets the hooks of its own list

  virtual int MaxLen(kxBool text) const;                     // room that Encode needs
  virtual char* Encode(kxBool text, int* length) const = 0;  // new char[]; the caller frees it
  virtual kxAtData* Instance() const;                        // empty, of the same class and name
  virtual kxAtData* Copy() const = 0;
  // A new attribute of this class and name; null, with used 0, when the input ends too early. As text, the
  // input begins with the line break that stands before the value.
  virtual kxAtData* Decode(kxBool text, const char* buffer, int length, int* used) const = 0;
  // Refused while the attribute is shared. For no values, data must be null; std::string().data() isn't.
  virtual void SetData(const void* data, int n) = 0;
  // Overwrites n values from index start and returns a new attribute with the old ones.
  virtual kxAtData* ChgData(const void* data, int n, int start);
  virtual int ChgSize(int n);  // returns the old size

  virtual kxBool ChkCpyShl() const { return kxTrue; }  // whether copies of the element get it
  // The attribute that takes this one's place after a transform of the element; null: this one stays. Undo
  // asks again, with the inverse: a change that this doesn't take back belongs in a Post hook.
  virtual kxAtData* UpdTrsShl(const kxMatrix&, kxElem*) const { return nullptr; }

  // Called when a logged attribute is set on, deleted from or changed on an element; also by undo, redo and
  // the reads (RdMdl, RdShl, and Read of a model object), but not by CpyMdl and DelMdl, and by CpyShl and its
  // undo only for the shell itself. Look only at the value and the element's ID, which Read may still change:
  // what lies around it may be half made. They must not raise: in an undo or redo, the history would stay
  // locked.
  virtual void OnSetAttr(kxElem*) const {}
  virtual void OnDelAttr(kxElem*) const {}
  virtual void OnChgAttr(kxElem*, int /*start*/, int /*sizeDelta*/) const {}

  // The hooks: called on the registered prototype before (Pre) and after (Post) an Euler operator changes the
  // model. Those declared without a body carry the attribute through the change, as said above. PostMsss and
  // PostMcss tell of new shells; PostMvfs, PreCnvShl and PostCnvShl are never called.
  virtual void PostMvfs(kxHalf* h) const { Need(h); }
  virtual void PreKvfs(kxHalf* h) const;
  virtual void PostMsss(kxHalf* h) const { Need(h); }
  virtual void PreKsss(kxHalf* h) const;
  virtual void PostMcss(kxHalf* h) const { Need(h); }
  virtual void PreKcss(kxHalf* h) const;
  virtual void PreMev(kxHalf* h) const { Need(h); }
  virtual void PostMev(kxHalf* h) const { Need(h); }
  virtual void PreKev(kxHalf* h) const;
  virtual void PostKev(kxHalf* h) const { Need(h); }
  virtual void PreMve(kxHalf* h) const { Need(h); }
  virtual void PostMve(kxHalf* h, kxBool prevDegen, kxBool degen) const;
  virtual void PreKve(kxHalf* h, kxBool prevDegen, kxBool degen) const;
  virtual void PostKve(kxHalf* h) const { Need(h); }
  virtual void PreSvme(kxHalf* a, kxHalf* b) const { Need(a, b); }
  virtual void PostSvme(kxHalf* a, kxHalf* b) const;
  virtual void PreJvke(kxHalf* a, kxHalf* b) const;
  virtual void PostJvke(kxHalf* a, kxHalf* b) const { Need(a, b); }
  virtual void PreMef(kxHalf* a, kxHalf* b) const { Need(a, b); }
  virtual void PostMef(kxHalf* a, kxHalf* b, kxBool degenA, kxBool degenB) const;
  virtual void PreKef(kxHalf* a, kxHalf* b, kxBool degenA, kxBool degenB) const;
  virtual void PostKef(kxHalf*, kxHalf*) const {}
  virtual void PreKemr(kxHalf* a, kxHalf* b) const;
  virtual void PostKemr(kxHalf* a, kxHalf* b) const { Need(a, b); }
  virtual void PreMekr(kxHalf* a, kxHalf* b) const;
  virtual void PostMekr(kxHalf* a, kxHalf* b) const { Need(a, b); }
  virtual void PreKfmrh(kxFace* f, kxLoop* l) const;
  virtual void PostKfmrh(kxLoop* l) const { Need(l); }
  virtual void PreMfkrh(kxLoop* l) const { Need(l); }
  virtual void PostMfkrh(kxFace* f, kxLoop* l) const;
  virtual void PreXchgHf(kxEdge* e) const { Need(e); }
  virtual void PostXchgHf(kxEdge* e) const { Need(e); }
  virtual void PreTsf(kxFace* f) const { Need(f); }
  virtual void PostTsf(kxFace* f) const { Need(f); }
  virtual void PreDsf(kxFace* f) const { Need(f); }
  virtual void PostDsf(kxFace* f) const { Need(f); }
  virtual void PreXsf(kxFace* f) const { Need(f); }
  virtual void PostXsf(kxFace* f) const { Need(f); }
  virtual void PreXcv(kxEdge* e) const { Need(e); }
  virtual void PostXcv(kxEdge* e) const { Need(e); }
  virtual void PreXpt(kxVertex* v) const { Need(v); }
  virtual void PostXpt(kxVertex* v) const { Need(v); }
  virtual void PreMvShl(kxShell* s, const kxVector&) const { Need(s); }
  virtual void PostMvShl(kxShell* s, const kxVector&) const { Need(s); }
  virtual void PreRotShl(kxShell* s, const kxVector&, const kxVector&, double) const { Need(s); }
  virtual void PostRotShl(kxShell* s, const kxVector&, const kxVector&, double) const { Need(s); }
  virtual void PreSclShl(kxShell* s, const kxVector&, double) const { Need(s); }
  virtual void PostSclShl(kxShell* s, const kxVector&, double) const { Need(s); }
  virtual void PreMirShl(kxShell* s, const kxVector&, const kxVector&) const { Need(s); }
  virtual void PostMirShl(kxShell* s, const kxVector&, const kxVector&) const { Need(s); }
  virtual void PreNegShl(kxShell* s) const { Need(s); }
  virtual void PostNegShl(kxShell* s) const { Need(s); }
  virtual void PreTrsShl(kxShell* s, const kxMatrix&) const { Need(s); }
  virtual void PostTrsShl(kxShell* s, const kxMatrix&) const { Need(s); }
  virtual void PreCpyShl(kxShell* s) const { Need(s); }
  virtual void PostCpyShl(kxShell* s, kxShell* copy) const;
  virtual void PreCnvShl(kxShell* s, kxCsType, kxSsType) const { Need(s); }
  virtual void PostCnvShl(kxShell* s, kxCsType, kxSsType) const { Need(s); }
  virtual void PreDelShl(kxShell* s) const;
  virtual void PostGenGrp(kxGroup* g) const { Need(g); }
  virtual void PreDelGrp(kxGroup* g) const;
  virtual void PreAddGrp(kxGroup* a, kxGroup* b, kxGroup*) const { Need(a, b); }
  virtual void PostAddGrp(kxGroup* a, kxGroup* b, kxGroup*) const { Need(a, b); }
  virtual void PreRelGrp(kxGroup* a, kxGroup* b, kxGroup*) const { Need(a, b); }
  virtual void PostRelGrp(kxGroup* a, kxGroup* b, kxGroup*) const { Need(a, b); }
  virtual void PreAddShl(kxGroup* g, kxShell* s, kxShell*) const { Need(g, s); }
  virtual void PostAddShl(kxGroup* g, kxShell* s, kxShell*) const { Need(g, s); }
  virtual void PreRelShl(kxGroup* g, kxShell* s, kxShell*) const { Need(g, s); }
  virtual void PostRelShl(kxGroup* g, kxShell* s, kxShell*) const { Need(g, s); }
  virtual void PreTrsGrp(kxGroup* g, const kxMatrix&) const { Need(g); }
  virtual void PostTrsGrp(kxGroup* g, const kxMatrix&) const { Need(g); }
  virtual void PostHstOpen() const {}  // when it raises, the step is open, and LcCancel closes it
  virtual void PreHstClose() const {}

 protected:
  explicit kxAtData(const char* name);
  ~kxAtData() override;
  kxAtData(const kxAtData&) = delete;
  kxAtData& operator=(const kxAtData&) = delete;

  kxBool IsSameName(const kxAtData* other) const;  // and as many values of the same type
  unsigned RefCnt() const { return GetCnt(); }
  unsigned IncRefCnt() { return IncCnt(); }
  unsigned DecRefCnt() { return DecCnt(); }

  // Mark the element, and what depends on it, as changed (the classes that follow transforms).
  void OnSetTrsAttr(kxElem* element) const { OnDelTrsAttr(element); }
  void OnDelTrsAttr(kxElem* element) const;

  static kxMemList memList[32];

  static void Need(const void* a) { kxAssert(a != nullptr); }
  static void Need(const void* a, const void* b) { kxAssert(a && b); }

 private:
  template <std::size_t size>
  static bool HasMark(const char* name, const char (&marks)[size]) {  // as its second character
    kxAssert(name != nullptr);
    if (!name[0]) return false;
    for (std::size_t i = 0; i + 1 < size; ++i)
      if (name[1] == marks[i]) return true;
    return false;
  }

  // The first eight characters of the name as one word, filled up with zeros.
  std::uint64_t NameStart() const {
    std::uint64_t word;
    std::memcpy(&word, buffer_, sizeof word);
    return word;
  }

  char* name_;            // the buffer, or an own heap copy of a longer name
  char buffer_[12] = {};  // the name, or its start
};

// Values in a growable array. With a slot, exactly one value is kept in the object itself, marked by bit 23
// of the header word; AtData_() then moves it into the array first.
template <class Value, class Array, bool hasSlot>
class kxAtValues : public kxAtData {
 public:
  const void* AtData() const override { return First(); }
  int AtSize() const override { return InSlot() ? 1 : array_.Size(); }
  kxBool IsSame(const kxAtData* other) const override;
  int MaxLen(kxBool text) const override;
  char* Encode(kxBool text, int* length) const override;
  kxAtData* Copy() const override;
  kxAtData* Decode(kxBool text, const char* buffer, int length, int* used) const override;
  void SetData(const void* data, int n) override;
  kxAtData* ChgData(const void* data, int n, int start) override;
  int ChgSize(int n) override;

  Array& AtData_();  // the values, to write in place

 protected:
  explicit kxAtValues(const char* name) : kxAtData(name) {}

  Value* First() const {
    if constexpr (hasSlot)
      if (InSlot()) return const_cast<Value*>(&slot_);
    return array_.Data();
  }

 private:
  struct NoSlot {};

  bool InSlot() const { return hasSlot && TstFlag(0x80) != 0; }
  void Take(Value value);
  void Take(Array&& values);
  template <class Content>
  kxAtValues* New(Content&& content) const;  // an attribute of this class and name

  Array array_;
  [[no_unique_address]] std::conditional_t<hasSlot, Value, NoSlot> slot_{};
};

extern template class kxAtValues<char, kxArray<char>, false>;
extern template class kxAtValues<int, kxIntAry, false>;
extern template class kxAtValues<double, kxDoubleAry, true>;
extern template class kxAtValues<kxVector, kxArray<kxVector>, true>;
extern template class kxAtValues<kxMatrix, kxArray<kxMatrix>, false>;

// The code of a value class, and new attributes of it.
template <class Self, class Values, kxAtClass code>
class kxAtCoded : public Values {
 public:
  explicit kxAtCoded(const char* name) : Values(name) {}
  kxAtClass AtBase() const override { return code; }
  kxAtClass AtClass() const override { return code; }
  kxAtData* Instance() const override { return new Self(this->AtName()); }
};

class kxAtChar : public kxAtCoded<kxAtChar, kxAtValues<char, kxArray<char>, false>, kxAtBytes> {
 public:
  using kxAtCoded::kxAtCoded;
};

class kxAtInt : public kxAtCoded<kxAtInt, kxAtValues<int, kxIntAry, false>, kxAtInts> {
 public:
  using kxAtCoded::kxAtCoded;
};

class kxAtDouble : public kxAtCoded<kxAtDouble, kxAtValues<double, kxDoubleAry, true>, kxAtDoubles> {
 public:
  using kxAtCoded::kxAtCoded;
};

class kxAtVector : public kxAtCoded<kxAtVector, kxAtValues<kxVector, kxArray<kxVector>, true>, kxAtVectors> {
 public:
  using kxAtCoded::kxAtCoded;
};

class kxAtMatrix
    : public kxAtCoded<kxAtMatrix, kxAtValues<kxMatrix, kxArray<kxMatrix>, false>, kxAtMatrices> {
 public:
  using kxAtCoded::kxAtCoded;
};

// The bytes of a value whose class was unknown when it was read.
class kxAtUndef : public kxAtCoded<kxAtUndef, kxAtChar, kxAtUndefined> {
 public:
  using kxAtCoded::kxAtCoded;
  kxAtClass ValueType() const override { return kxAtBytes; }
};

// Values that follow the transforms of their element. Setting or deleting them marks the element as changed.
template <class Self, class Values, kxAtClass code>
class kxAtFollowing : public kxAtCoded<Self, Values, code> {
 public:
  using kxAtCoded<Self, Values, code>::kxAtCoded;
  kxAtClass ValueType() const override { return Values::AtBase(); }
  kxAtData* UpdTrsShl(const kxMatrix& m, kxElem*) const override {
    if (this->AtSize() < 1) return nullptr;
    std::unique_ptr<Self> moved(static_cast<Self*>(this->Copy()));
    for (int i = 0; i < moved->AtSize(); ++i) Self::Follow(moved->First()[i], m);
    return moved.release();
  }
  void OnSetAttr(kxElem* element) const override { this->OnSetTrsAttr(element); }
  void OnDelAttr(kxElem* element) const override { this->OnDelTrsAttr(element); }
};

class kxAtTrsPnt : public kxAtFollowing<kxAtTrsPnt, kxAtVector, kxAtTrsPoints> {
 public:
  using kxAtFollowing::kxAtFollowing;
  static void Follow(kxVector& point, const kxMatrix& m) { point *= m; }
  void OnSetAttr(kxElem* element) const override;
  void OnDelAttr(kxElem* element) const override;
};

class kxAtTrsVec : public kxAtFollowing<kxAtTrsVec, kxAtVector, kxAtTrsVectors> {
 public:
  using kxAtFollowing::kxAtFollowing;
  static void Follow(kxVector& direction, const kxMatrix& m) { direction %= m; }
};

class kxAtTrsMat : public kxAtFollowing<kxAtTrsMat, kxAtMatrix, kxAtTrsMatrices> {
 public:
  using kxAtFollowing::kxAtFollowing;
  static void Follow(kxMatrix& matrix, const kxMatrix& m) { matrix *= m; }
};
