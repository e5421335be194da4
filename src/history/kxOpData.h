// Operation records: what a history keeps of each logged operation. kxOpTable.h lists them with their fields.
#pragma once

#include "element/kxMaxIDs.h"
#include "foundation/kxMatrix.h"
#include "foundation/kxPtr.h"
#include "foundation/kxStr.h"
#include "foundation/kxVector.h"
#include "history/kxOpFields.h"

enum kxOpType : int {
#define KX_OPERATION(Name, code, ...) kxOp##Name = code,
#include "history/kxOpTable.h"
};

// The base of all records. A record is shared by kxPtr and does not change after it has been handed out; Undo
// and Redo apply it to the world's current model through the current kxBasic, while its history is locked.
class kxOpData : public kxMemory {
  KX_EDITORS
  template <class T>
  friend class kxPtr;

 public:
  kxOpData(const kxOpData&) = delete;
  kxOpData& operator=(const kxOpData&) = delete;

  static void* operator new(std::size_t size);
  static void operator delete(void* block, std::size_t size);
  static void DelList();

  // Whether it still means something: attribute records do while the attribute's name is registered.
  virtual kxBool IsAlive() const { return kxTrue; }
  virtual kxBool HasTempName() const { return kxFalse; }  // about an attribute that ends with the operation

  // Type and keyword (7 characters) of the operation, or with inverse of the one that takes it back.
  virtual kxOpType OpType(kxBool inverse) const = 0;
  virtual const char* OpStr(kxBool inverse) const = 0;

  // The record, or with inverse the record of the operation that takes it back, in a buffer that the caller
  // frees with delete[].
  virtual char* Encode(kxBool text, kxBool inverse, int* length) const = 0;
  // Reads a record of this class. Null with used -1: the input starts with another keyword; null with used 0:
  // it ends too early. With renumber its IDs move above those of the current model. Group records before
  // release 2 are shorter.
  virtual kxOpData* Decode(int release, kxBool text, kxBool renumber, char* buffer, int length,
                           int* used) const = 0;

  // Both answer 0, a mark record its number.
  virtual int Undo() const = 0;
  virtual int Redo() const = 0;

  unsigned RefCnt() const { return GetCnt(); }
  kxBool IsTemp() const { return TstFlag(0x80) != 0; }  // about a plain attribute

  // One record of each class with empty fields, to decode with: index 0 to prototypeCount - 1, in the table's
  // order.
  static kxOpData* Prototype(int index);
  static constexpr int prototypeCount = 0
#define KX_OPERATION(...) +1
#include "history/kxOpTable.h"
      ;

 protected:
  kxOpData() = default;
  ~kxOpData() override;

  unsigned IncRefCnt() { return IncCnt(); }
  unsigned DecRefCnt() { return DecCnt(); }
  void SetTemp() { SetBit(); }
  void ClrTemp() { ClrBit(); }

  static void Reserve();  // memory for one more record, for when there is no other

 private:
  static kxMemList memList[32];
};

// What some operations remember beside their fields, so that undo brings back exactly what was there. No file
// has a field for it (see kxOpReminder); a record without one is replayed from its fields.
struct kxOpMemo {
  kxMaxIDs maxIDs;                         // CpyShl, UniShl: the ID counters before the copy was made
  int faces = 0, edges = 0, vertices = 0;  // MrgShl: what the merged shell had; a file doesn't tell
  int keptFace = 0;                        // MrgShl: the ID of the first face of the shell that stayed
  kxBool hasMatrix = kxFalse;              // TrsGrp: the group's matrices before
  kxMatrix matCP, matPC;
};

class kxOpMemoData : public kxOpData {
 public:
  const kxOpMemo* Memo() const { return hasMemo_ ? &memo_ : nullptr; }
  void SetMemo(const kxOpMemo& memo) {
    memo_ = memo;
    hasMemo_ = kxTrue;
  }

 private:
  kxBool hasMemo_ = kxFalse;
  kxOpMemo memo_;
};

constexpr bool kxOpHasMemo(kxOpType type) {
  return type == kxOpCpyShl || type == kxOpUniShl || type == kxOpMrgShl || type == kxOpTrsGrp;
}

// Whether a CHGAT record with so many values may change the size of an attribute by delta. The bound keeps a
// few bytes of a file from asking for gigabytes.
constexpr bool kxOpCanLogChange(int values, int delta) {
  constexpr std::int64_t mostBlanks = 1 << 20;
  return -(values + mostBlanks) <= delta && delta <= values + mostBlanks;
}

// An own copy of a geometry handle, over data of its own; null for null.
template <class T>
class kxOpCopy {
 public:
  kxOpCopy(T* original);
  kxOpCopy(const kxOpCopy&) = delete;
  kxOpCopy& operator=(const kxOpCopy&) = delete;
  ~kxOpCopy() noexcept(false);

  operator T*() const { return copy_; }
  T* operator->() const { return copy_; }
  void Take(T* copy);  // in place of the former copy

 private:
  T* copy_ = nullptr;
};

// An own copy of an attribute; null for null.
class kxOpAttr {
 public:
  kxOpAttr(kxAtData* original);
  kxOpAttr(const kxOpAttr&) = delete;
  kxOpAttr& operator=(const kxOpAttr&) = delete;
  ~kxOpAttr() noexcept(false);

  operator kxAtData*() const { return copy_; }
  kxAtData* operator->() const { return copy_; }
  void Take(kxAtData* copy);

 private:
  kxPtr<kxAtData> copy_;
};

class kxOpName {
 public:
  kxOpName(const char* name);  // raises kxErrAssert at 16 characters
  operator const char*() const { return text_; }

  // Names of any length in records: 15 characters filled up with blanks, or else the length and the
  // characters. Something must follow; when the input ends, so does the reader.
  static bool HasShortForm(const char* name);
  static void Write(kxStrWriter& out, const char* name);
  static kxArray<char> Read(kxStrReader& in, kxBool text, bool isLong);

 private:
  char text_[16] = {};
};

class kxOpMaxima {
 public:
  kxOpMaxima(const int* ids);                               // null: all 0
  operator int*() const { return const_cast<int*>(ids_); }  // for the replay, which takes int* but only reads

 private:
  int ids_[2 * kxMaxIDs::tableSize] = {};
};

#define KX_FIELD_MEMBER(Kind, name) kxField::Kind::Store name;
#define KX_OPERATION(Name, code, undo, merges, ...)                                                      \
  class kxOpL##Name final : public std::conditional_t<kxOpHasMemo(kxOp##Name), kxOpMemoData, kxOpData> { \
    friend struct kxOpCodec;                                                                             \
                                                                                                         \
   public:                                                                                               \
    explicit kxOpL##Name(KX_PARAMS(__VA_ARGS__));                                                        \
    kxBool HasTempName() const override;                                                                 \
    kxBool IsAlive() const override;                                                                     \
    kxOpType OpType(kxBool inverse) const override;                                                      \
    const char* OpStr(kxBool inverse) const override;                                                    \
    char* Encode(kxBool text, kxBool inverse, int* length) const override;                               \
    kxOpData* Decode(int release, kxBool text, kxBool renumber, char* buffer, int length,                \
                     int* used) const override;                                                          \
    int Undo() const override;                                                                           \
    int Redo() const override;                                                                           \
                                                                                                         \
   private:                                                                                              \
    KX_FIELDS(KX_FIELD_MEMBER, KX_NOTHING, __VA_ARGS__)                                                  \
  };
#include "history/kxOpTable.h"

// The attribute that a record sets on the model itself; null for every other record.
const kxAtData* kxOpModelAttr(const kxOpData& record);

// What stands for the memo of a record in a file: a record that any reader can replay without harm. Before a
// MRGSHL it is a MRKFC from the kept shell's first face to itself; before a CPYSHL and after a UNISHL, a
// SETMAX. Null when there is nothing to remind of.
kxPtr<kxOpData> kxOpReminder(const kxOpData& record);
// When two records that were just read are a MRGSHL or UNISHL and its reminder: the former, now with a memo.
// Else null.
kxOpData* kxOpReminded(kxOpData& first, kxOpData& second);
