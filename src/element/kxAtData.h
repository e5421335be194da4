// Attributes: named, typed arrays of values that any element can carry.
#pragma once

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
// Fixed names are told apart by their first eight characters.
class kxAtData : public kxMemory {
  KX_EDITORS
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
  unsigned ElBit() const;  // the bit 1 << ((type & 15) + 12) of each element type it is for
  kxBool IsTemp() const { return IsTemp(name_); }
  kxBool IsUser() const { return IsUser(name_); }
  kxBool IsSaved() const { return IsSaved(name_); }
  static kxAtType AtType(const char* name);
  static kxBool IsTemp(const char* name);
  static kxBool IsUser(const char* name);
  static kxBool IsSaved(const char* name);

  virtual kxAtClass AtBase() const { return AtClass(); }
  virtual kxAtClass AtClass() const = 0;
  virtual const void* AtData() const = 0;  // the first value, null when there are none
  virtual int AtSize() const = 0;
  virtual kxBool IsSame(const kxAtData* other) const = 0;
  virtual kxBool HasInh() const { return kxTrue; }  // whether an outside class gets the hooks of its own list

  virtual int MaxLen(kxBool text) const;                     // room that Encode needs
  virtual char* Encode(kxBool text, int* length) const = 0;  // new char[]; the caller frees it
  virtual kxAtData* Instance() const;                        // empty, of the same class and name
  virtual kxAtData* Copy() const = 0;
  // A new attribute of this class and name; null, with used 0, when the input ends too early.
  virtual kxAtData* Decode(kxBool text, const char* buffer, int length, int* used) const = 0;
  virtual void SetData(const void* data, int n) = 0;  // refused while the attribute is shared
  // Overwrites n values from index start and returns a new attribute with the old ones.
  virtual kxAtData* ChgData(const void* data, int n, int start);
  virtual int ChgSize(int n);  // returns the old size

  virtual kxBool ChkCpyShl() const { return kxTrue; }  // whether copies of the element get it
  // The attribute that takes this one's place after a transform of the element; null: this one stays.
  virtual kxAtData* UpdTrsShl(const kxMatrix&, kxElem*) const { return nullptr; }

  // Called when a logged attribute is set on, deleted from or changed on an element.
  virtual void OnSetAttr(kxElem*) const {}
  virtual void OnDelAttr(kxElem*) const {}
  virtual void OnChgAttr(kxElem*, int /*start*/, int /*sizeDelta*/) const {}

  // The hooks: called on the registered prototype before (Pre) and after (Post) an Euler operator changes the
  // model. Those declared without a body carry the attribute through the change by the rules in
  // kxAtHooks.cpp.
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
  virtual void PostHstOpen() const {}
  virtual void PreHstClose() const {}

 protected:
  explicit kxAtData(const char* name);
  ~kxAtData() override;
  kxAtData(const kxAtData&) = delete;
  kxAtData& operator=(const kxAtData&) = delete;

  kxBool IsSameName(const kxAtData* other) const;  // and the same number of values of the same type
  unsigned RefCnt() const { return GetCnt(); }
  unsigned IncRefCnt() { return IncCnt(); }
  unsigned DecRefCnt() { return DecCnt(); }

  // Mark the element, and what depends on it, as changed (the classes that follow transforms).
  void OnSetTrsAttr(kxElem* element) const { OnDelTrsAttr(element); }
  void OnDelTrsAttr(kxElem* element) const;

  static void Need(const void* a) { kxAssert(a != nullptr); }
  static void Need(const void* a, const void* b) { kxAssert(a && b); }

 private:
  char* name_;  // the buffer below, or an own heap copy of a longer name
  char buffer_[12] = {};
};

// Values in a growable array. With a single slot, exactly one value is kept in the object itself, marked by
// bit 23 of the header word; AtData_() then moves it into the array first.
template <class Value, class Array, bool hasSlot>
class kxAtValues : public kxAtData {
 public:
  const void* AtData() const override;
  int AtSize() const override;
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

 private:
  struct NoSlot {};

  bool IsSingle() const { return hasSlot && TstFlag(0x80); }
  void ClrSingle() {
    if (hasSlot) ClrBit();
  }

  Array array_;
  [[no_unique_address]] std::conditional_t<hasSlot, Value, NoSlot> slot_{};
};

extern template class kxAtValues<char, kxArray<char>, false>;
extern template class kxAtValues<int, kxIntAry, false>;
extern template class kxAtValues<double, kxDoubleAry, true>;
extern template class kxAtValues<kxVector, kxArray<kxVector>, true>;
extern template class kxAtValues<kxMatrix, kxArray<kxMatrix>, false>;

class kxAtChar : public kxAtValues<char, kxArray<char>, false> {
 public:
  explicit kxAtChar(const char* name) : kxAtValues(name) {}
  kxAtClass AtClass() const override { return kxAtBytes; }
  kxAtData* Instance() const override { return new kxAtChar(AtName()); }
};

class kxAtUndef final : public kxAtChar {
 public:
  explicit kxAtUndef(const char* name) : kxAtChar(name) {}
  kxAtClass AtClass() const override { return kxAtUndefined; }
  kxAtData* Instance() const override { return new kxAtUndef(AtName()); }
};

class kxAtInt final : public kxAtValues<int, kxIntAry, false> {
 public:
  explicit kxAtInt(const char* name) : kxAtValues(name) {}
  kxAtClass AtClass() const override { return kxAtInts; }
  kxAtData* Instance() const override { return new kxAtInt(AtName()); }
};

class kxAtDouble final : public kxAtValues<double, kxDoubleAry, true> {
 public:
  explicit kxAtDouble(const char* name) : kxAtValues(name) {}
  kxAtClass AtClass() const override { return kxAtDoubles; }
  kxAtData* Instance() const override { return new kxAtDouble(AtName()); }
};

class kxAtVector : public kxAtValues<kxVector, kxArray<kxVector>, true> {
 public:
  explicit kxAtVector(const char* name) : kxAtValues(name) {}
  kxAtClass AtClass() const override { return kxAtVectors; }
  kxAtData* Instance() const override { return new kxAtVector(AtName()); }
};

class kxAtMatrix : public kxAtValues<kxMatrix, kxArray<kxMatrix>, false> {
 public:
  explicit kxAtMatrix(const char* name) : kxAtValues(name) {}
  kxAtClass AtClass() const override { return kxAtMatrices; }
  kxAtData* Instance() const override { return new kxAtMatrix(AtName()); }
};

// Points, directions and matrices that follow the transforms of their element. Setting or deleting one marks
// the element as changed.
class kxAtTrsPnt final : public kxAtVector {
 public:
  explicit kxAtTrsPnt(const char* name) : kxAtVector(name) {}
  kxAtClass AtClass() const override { return kxAtTrsPoints; }
  kxAtData* Instance() const override { return new kxAtTrsPnt(AtName()); }
  kxAtData* UpdTrsShl(const kxMatrix& m, kxElem* element) const override;
  void OnSetAttr(kxElem* element) const override;
  void OnDelAttr(kxElem* element) const override;
};

class kxAtTrsVec final : public kxAtVector {
 public:
  explicit kxAtTrsVec(const char* name) : kxAtVector(name) {}
  kxAtClass AtClass() const override { return kxAtTrsVectors; }
  kxAtData* Instance() const override { return new kxAtTrsVec(AtName()); }
  kxAtData* UpdTrsShl(const kxMatrix& m, kxElem* element) const override;
  void OnSetAttr(kxElem* element) const override { OnSetTrsAttr(element); }
  void OnDelAttr(kxElem* element) const override { OnDelTrsAttr(element); }
};

class kxAtTrsMat final : public kxAtMatrix {
 public:
  explicit kxAtTrsMat(const char* name) : kxAtMatrix(name) {}
  kxAtClass AtClass() const override { return kxAtTrsMatrices; }
  kxAtData* Instance() const override { return new kxAtTrsMat(AtName()); }
  kxAtData* UpdTrsShl(const kxMatrix& m, kxElem* element) const override;
  void OnSetAttr(kxElem* element) const override { OnSetTrsAttr(element); }
  void OnDelAttr(kxElem* element) const override { OnDelTrsAttr(element); }
};
