// The undo history of a model: a chain of nodes, each with the records of one operation.
#pragma once

#include "element/kxMaxIDs.h"
#include "foundation/kxArray.h"
#include "history/kxOpData.h"

class kxHistory;

enum kxHstType : int { kxHstLog = 1 };
enum kxHstStat : int { kxHstClosed = 0, kxHstOpen = 1, kxHstLocked = 2 };

// The records of a node, in logging order. After Reserve the next Add cannot fail.
class kxOpList {
 public:
  kxOpList() = default;
  kxOpList(const kxOpList&) = delete;
  kxOpList& operator=(const kxOpList&) = delete;
  ~kxOpList() noexcept(false) { delete[] slots_; }

  int Size() const { return size_; }
  kxOpData* operator[](int i) const {
    kxAssert(i >= 0 && i < size_);
    return slots_[i];
  }

  void Reserve() {
    if (size_ == room_) Grow();
  }
  void Add(kxOpData* record) {
    Reserve();
    slots_[size_++] = record;
  }
  void Replace(int i, kxOpData* record) {
    kxAssert(i >= 0 && i < size_);
    slots_[i] = record;
  }
  void RemoveLast() {
    kxAssert(size_ > 0);
    slots_[--size_] = nullptr;
  }
  template <class Test>  // the records for which the test answers true
  void RemoveIf(Test test) {
    int kept = 0;
    for (int i = 0; i < size_; ++i) {
      if (!test(slots_[i])) std::swap(slots_[kept++], slots_[i]);
    }
    while (size_ > kept) RemoveLast();
  }
  void Clear() {
    delete[] std::exchange(slots_, nullptr);
    size_ = room_ = 0;
  }

 private:
  void Grow();  // by half, so that a record costs the same however many there are

  kxPtr<kxOpData>* slots_ = nullptr;  // those from size_ on are null
  std::int32_t size_ = 0;
  std::int32_t room_ = 0;
};

// One step of a history. It links itself behind the history's current node and becomes the current one. The
// root has no previous node and stands for the model before the first step that is still known.
class kxNode final : public kxElem {
  KX_EDITORS
 public:
  kxElType ElType() const override { return kxElNode; }
  kxModel* PrMdl() const override;

  kxHistory* NdHst() const { return history_; }
  kxNode* PrNode() const { return prev_; }
  kxNode* ChNode() const { return next_; }

 protected:
  explicit kxNode(kxHistory* history);
  ~kxNode() override;

  void TakeMaxIDs();  // from the model's counters

 private:
  kxHistory* history_;
  kxNode* prev_;
  kxNode* next_ = nullptr;
  kxNode* parked_ = nullptr;  // the redo chain, set aside while the node after this one is open
  kxOpList records_;
  kxMaxIDs maxIDs_;  // the model's ID counters when the node was closed
};

// The history of one model, which owns it. The model is in the state after the current node's records; the
// nodes behind it can be redone.
//
//   closed --Open, Reopen--> open --Close, Cancel--> closed       every basic operation needs an open history
//   closed --Undo, Redo----> locked ---------------> closed       while it is locked, nothing is logged
//   open ----Retry, Unmark-> locked ---------------> open
//
// A replay that runs out of memory can go on from there, when it is called again. Cancel and Retry leave the
// operation open, with the records that are still to be undone. Undo and Redo leave the history locked within
// the step; each of them can then go on, also with what the other one began.
//
// When a record fails to replay for another reason, the history stays locked for good: the model's state is
// unknown, and its operations raise kxErrHstLocked.
class kxHistory final : public kxElem {
  friend class kxBasic0;
  friend class kxHstOp0;
  friend class kxNode;
  friend struct kxEdit;
  friend struct kxTestAccess;

 public:
  kxElType ElType() const override { return kxElHistory; }
  kxModel* PrMdl() const override { return model_; }

  kxHstType HstType() const { return static_cast<kxHstType>(TstFlag(typeBits)); }
  kxHstStat HstStat() const { return static_cast<kxHstStat>(TstFlag(statBits) / statUnit); }
  int HstMode() const { return TstFlag(modeBits) / modeUnit; }
  kxBool IsTemp() const { return TstFlag(tempBit) != 0; }
  kxBool IsCanc() const { return TstFlag(cancBit) != 0; }
  kxModel* HstMdl() const { return model_; }
  kxNode* CtNode() const { return current_; }
  kxNode* RtNode() const { return root_; }

  // The loggers, one for each operation: void HMev(int hf1, int right, int left, int ed, int vx), and so on.
  // They append a record to the current node. A closed history raises kxErrHstClosed, a locked one logs
  // nothing.
#define KX_OPERATION(Name, code, undo, merges, ...) void H##Name(KX_PARAMS(__VA_ARGS__));
#include "history/kxOpTable.h"
  // Those of the records that remember more than their fields.
  void HMrgShl(int fc, int shl1, int shl2, const kxOpMemo& memo);
  void HCpyShl(int shl1, int shl2, const kxOpMemo& memo);
  void HUniShl(int shl1, int shl2, const kxOpMemo& memo);
  void HTrsGrp(int grp, const kxMatrix& mat, const kxOpMemo& memo);

  // To call before an operation changes the model. False when there is nothing to log, because a replay runs;
  // otherwise the next record without geometry or attributes will be logged without fail. Raises what its
  // logger would raise.
  bool Ready();

 protected:
  kxHistory(kxHstType type, kxModel* model);
  ~kxHistory() override;

  // keepRedo parks the nodes behind the current one until the operation ends, otherwise they are deleted.
  // Mode 1 and 2 also log plain attributes; mode 2 is a trial, which Close undoes.
  void Open(kxBool keepRedo, int mode);
  // dropDead removes the records that are no longer alive, and those about temporary names.
  void Close(kxBool dropDead, kxArray<char>* messages);
  void Cancel(kxBool dropDead);  // undoes and forgets the open operation
  void Undo();
  void Redo();
  void Reopen();  // to add records to the current node
  // Deletes undo steps (from the root) or redo steps beyond the first keep.
  void Prune(kxBool fromRoot, int keep);
  void Discard();  // forgets all steps, before the deletion; only a running replay forbids it

  // Marks are numbered from 1 within an open operation, and belong to the world's current model.
  int Mark();
  void Unmark(int mark);
  void Retry(int mark);  // undoes and forgets everything after the mark

  kxHistory* SetHstMode(int mode) { return SetField(modeBits, modeUnit * (mode & 3)); }
  kxHistory* SetHstStat(kxHstStat stat) { return SetField(statBits, statUnit * (stat & 3)); }
  kxHistory* SetTemp() { return SetField(tempBit, tempBit); }
  kxHistory* ClrTemp() { return SetField(tempBit, 0); }
  kxHistory* SetCanc() { return SetField(cancBit, cancBit); }
  kxHistory* ClrCanc() { return SetField(cancBit, 0); }
  int MarkNum() const { return lastMark_; }
  int NestNum() const { return openMarks_; }

 private:
  // The flag byte.
  static constexpr int typeBits = 0x03;
  static constexpr int statBits = 0x0c, statUnit = 0x04;
  static constexpr int modeBits = 0x30, modeUnit = 0x10;
  static constexpr int tempBit = 0x40;  // made for one operation or mark only, and removed after it
  static constexpr int cancBit = 0x80;  // the open operation may be cancelled

  kxHistory* SetField(int bits, int value) {
    ClrFlag(bits);
    SetFlag(value);
    return this;
  }

  void Need(kxHstStat needed) const;  // raises the error of any other state
  void NeedIdle() const;              // closed, with nothing left from an operation
  void PrepareEnd(kxBool dropDead);   // of the open operation
  void EndStep();
  static void DeleteFrom(kxNode* node);  // with all nodes behind it

  // Does the work of a replay, in the history's model and without logging, and enters the next state.
  template <class Work>
  void Replay(kxHstStat next, Work work);
  bool IsHalfDone() const { return hasFailed_ && replayed_; }  // for Undo and Redo to go on with

  // Undoes and forgets what the open operation has logged since a mark, or all when it has no such mark.
  void TakeBack(int mark);
  static constexpr int noMark = -2;

  // Where the next record goes; null while a replay runs. Raises what a logger raises.
  kxOpList* Log() const;
  template <class Record, class... Fields>
  void LogWith(const kxOpMemo& memo, const Fields&... fields);

  kxModel* model_;
  kxNode* root_ = nullptr;
  kxNode* current_ = nullptr;
  std::int32_t lastNode_ = 0;  // the last node ID given
  std::int32_t lastMark_ = 0;
  std::int32_t openMarks_ = 0;
  bool hasFailed_ = false;      // a replay has left the history locked
  kxNode* replayed_ = nullptr;  // the step that Undo or Redo works on; null when it can't go on
  std::int32_t applied_ = 0;    // how many of its records the model has
};
