// The roots of everything that lives in a model or forms it: an element has an ID within its model, a tag and
// a table of named attributes.
#pragma once

#include "element/kxRing.h"
#include "foundation/kxArray.h"
#include "foundation/kxMemory.h"
#include "foundation/kxPtr.h"
#include "foundation/kxTypes.h"

class kxAtData;
class kxAtHash;
class kxMatrix;
class kxModel;

// Element types. The family is in bits 4 and 5: 0x1. geometry, 0x2. topology, 0x3. history.
enum kxElType : int {
  kxElNone = 0,  // abstract bases
  kxElPtData = 0x10,
  kxElCvData = 0x11,
  kxElSfData = 0x12,
  kxElPoint = 0x13,
  kxElCurve = 0x14,
  kxElSurface = 0x15,
  kxElCvSeq = 0x17,
  kxElSfSet = 0x18,
  kxElVertex = 0x21,
  kxElHalf = 0x23,
  kxElEdge = 0x24,
  kxElLoop = 0x25,
  kxElFace = 0x26,
  kxElLayer = 0x27,
  kxElShell = 0x28,
  kxElGroup = 0x29,
  kxElModel = 0x2a,
  kxElWorld = 0x2b,
  kxElNode = 0x30,
  kxElHistory = 0x31,
};

// How changes of an attribute are treated; its name says which (kxAtData.h).
enum kxAtType : int {
  kxAtAll = -1,    // selects both kinds
  kxAtPlain = 0,   // changed directly, logged only in a model whose history asks for it
  kxAtLogged = 1,  // every change is an Euler operation
};

// Flags of SetAttr, DelAttr and ChgAttr.
enum kxAtFlag : int {
  kxAtDirect = 1,  // apply directly, never through the Euler operator
  kxAtQuiet = 2,   // without the attribute's OnSetAttr, OnDelAttr, OnChgAttr
};

// Flags of ClrAttr.
enum kxAtClear : int {
  kxAtTempOnly = 1,    // only temporary names
  kxAtKernelOnly = 2,  // only attribute classes of the kernel
};

// The classes that may change links, counters and IDs of the element model directly. Everybody else goes
// through them, so that every change is logged.
#define KX_EDITORS               \
  friend struct kxRing;          \
  friend struct kxEdit;          \
  friend class kxBasic;          \
  friend class kxBasic0;         \
  friend class kxBasic1;         \
  friend class kxHistory;        \
  friend class kxHstOp0;         \
  friend class kxEuler0;         \
  friend class kxEuler1;         \
  friend class kxGrpOp0;         \
  friend class kxMdlOp0;         \
  friend class kxPrwModelReader; \
  friend class kxPrwModelWriter; \
  template <class, class>        \
  friend class kxGmHandle;       \
  friend struct kxTestAccess;

// Elements are not reference counted: the header word holds work bits (kxWork.h) and a flag byte
// (state of the class). A copy is a new element: no ID, no tag, no attributes; assignment leaves those of the
// target alone.
class kxElem : public kxMemory {
  KX_EDITORS
  friend class kxElHash;

 public:
  static void* operator new(std::size_t size);
  static void operator delete(void* block, std::size_t size);
  static void DelList();

  virtual kxElType ElType() const { return kxElNone; }
  virtual kxModel* PrMdl() const { return nullptr; }  // the model it belongs to
  virtual kxBool IsGeom() const { return kxFalse; }
  virtual kxBool IsTopo() const { return kxFalse; }

  virtual kxPtr<kxAtData> GetAttr(const char* name) const;  // null when absent
  virtual kxArray<kxPtr<kxAtData>> AllAttr() const;

  // A change of a logged attribute, and of a registered plain one on topology whose model's history has a
  // mode, goes through the current Euler operator. SetAttr returns the value it replaced, DelAttr the one it
  // removed, ChgAttr a new attribute with the values that were overwritten.
  virtual kxPtr<kxAtData> SetAttr(kxPtr<kxAtData> value, int flags);
  virtual kxPtr<kxAtData> DelAttr(const char* name, int flags);
  // Writes the given values from index start into the attribute of the same name, whose size changes by
  // delta: it grows before the write and shrinks after it.
  virtual kxPtr<kxAtData> ChgAttr(kxPtr<kxAtData> value, int start, int delta, int flags);

  int ElID() const { return id_; }  // given again a step after its element died; a logged attribute lasts
  int GetTag() const { return tag_; }
  void SetTag(int tag);  // only the first tag counts
  void FollowElem();     // gives an element without tag the current model's next one

 protected:
  explicit kxElem(kxElType type) { kxAssert(type >= 1 && type <= 255); }
  kxElem(const kxElem& other) : kxMemory(other) {}
  kxElem& operator=(const kxElem& other) {
    kxMemory::operator=(other);
    return *this;
  }
  ~kxElem() override;

  void SetID(int id) { id_ = id; }
  bool CanChgAttr(const kxAtData& value, int start, int delta) const;  // there is one that the change fits
  void ClrAttr(kxAtType type, int flags);
  // Copies the attributes of one kind; with flag 1 only those that allow it (kxAtData::ChkCpyShl).
  void CpyAttr(const kxElem* from, kxAtType type, int flags);
  // After a transform of the element: what takes the place of its attributes, and putting it there.
  kxArray<kxPtr<kxAtData>> MovedAttr(const kxMatrix& m, kxAtType type);
  void UpdAttr(const kxMatrix& m, kxAtType type);

 private:
  bool HasTempAttr() const;  // may answer true for one that is gone
  bool IsRouted(kxAtType type, const char* name) const;
  kxPtr<kxAtData> TakeAttr(const char* name);  // out of the table, which goes with its last attribute
  kxPtr<kxAtData> StoreAttr(const kxPtr<kxAtData>& value);

  static kxMemList memList[160];

  std::int32_t id_ = 0;
  kxAtHash* attributes_ = nullptr;  // owned; null while there are none
  std::int32_t tag_ = 0;
};

class kxGmElem : public kxElem {
 public:
  kxBool IsGeom() const override { return kxTrue; }

 protected:
  explicit kxGmElem(kxElType type) : kxElem(type) {}
};

class kxTpElem : public kxElem {
  friend class kxDoubts;

 public:
  kxTpElem(const kxTpElem&) = delete;
  kxTpElem& operator=(const kxTpElem&) = delete;

  kxBool IsTopo() const override { return kxTrue; }

 protected:
  explicit kxTpElem(kxElType type) : kxElem(type) {}

 private:
  std::int32_t doubt_ = 0;  // the place in its model's kxDoubts, from 1 on; 0: none
};

// An environment of topology: the world, whose children are the models. The newest child is the head of the
// ring.
class kxTpEnv : public kxTpElem {
  KX_EDITORS
 public:
  kxTpEnv* PrEnv() const { return parent_; }
  kxTpEnv* PrNext() const { return next_; }
  kxTpEnv* PrPrev() const { return prev_; }
  kxTpEnv* ChEnv() const { return child_; }

 protected:
  explicit kxTpEnv(kxTpEnv* parent);
  ~kxTpEnv() override;

 private:
  kxTpEnv* parent_;
  kxTpEnv* next_ = nullptr;
  kxTpEnv* prev_ = nullptr;
  kxTpEnv* child_ = nullptr;
};
