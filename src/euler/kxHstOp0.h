// The history operations: they drive a history together with the Euler operators and the attribute hooks.
#pragma once

#include "history/kxHstOp.h"

class kxNode;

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
  static void CopyMaxIDs(kxModel* model, const kxNode* node);  // gives the model the node's ID counters

  void Step(kxModel* model, void (kxHistory::*step)());
  void LeaveMark(int mark, void (kxHistory::*leave)(int));

  // A temporary history lives for one operation, or from the first mark to the last.
  void OpenTemp(kxModel* model, kxBool keepRedo);
  void DropTemp(kxModel* model);
};
