// What the host and the rest of the kernel drive histories with.
#pragma once

#include "foundation/kxArray.h"
#include "foundation/kxTypes.h"

class kxHistory;
class kxModel;

// Operations on the history of a model, with what the model needs around them: attribute hooks, element ID
// counters and the clean-up of temporary attributes. LcMark, LcUnmark and LcRetry work on the world's current
// model.
//
//   LcOpen, then basic operations and marks, then LcClose (or LcCancel);  LcUndo, LcRedo, LcReopen, LcPrune
//   between
class kxHstOp {
 public:
  virtual ~kxHstOp() noexcept(false) = default;

  // A cancellable operation gives a model without history one for its duration. Mode 1 and 2 (which need
  // both) also log plain attributes; mode 2 is a trial, which LcClose undoes.
  virtual void LcOpen(kxModel* model, kxBool cancellable, int mode) = 0;
  virtual void LcReopen(kxModel* model) = 0;
  virtual void LcClose(kxModel* model, kxArray<char>* messages) = 0;
  virtual void LcCancel(kxModel* model) = 0;
  virtual void LcPrune(kxModel* model, kxBool fromRoot, int keep) = 0;
  virtual void LcUndo(kxModel* model) = 0;
  virtual void LcRedo(kxModel* model) = 0;
  virtual int LcMark() = 0;
  virtual void LcUnmark(int mark) = 0;
  virtual void LcRetry(int mark) = 0;
};

class kxHstOp0 : public kxHstOp {
 public:
  void LcOpen(kxModel* model, kxBool cancellable, int mode) override;
  void LcReopen(kxModel* model) override;
  void LcClose(kxModel* model, kxArray<char>* messages) override;
  void LcCancel(kxModel* model) override;
  void LcPrune(kxModel* model, kxBool fromRoot, int keep) override;
  void LcUndo(kxModel* model) override;
  void LcRedo(kxModel* model) override;
  int LcMark() override;
  void LcUnmark(int mark) override;
  void LcRetry(int mark) override;

 private:
  // Sets the model's ID counters from the two tables of a node.
  void CopyMaxIDs(kxModel* model, const int* geometry, const int* topology);

  void Step(kxModel* model, void (kxHistory::*step)());
  void LeaveMark(int mark, void (kxHistory::*leave)(int));

  // A temporary history lives for one operation, or from the first mark to the last.
  void OpenTemp(kxModel* model, kxBool keepRedo);
  void DropTemp(kxModel* model);
};
