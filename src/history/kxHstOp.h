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
//
// When LcCancel, LcRetry, LcUndo or LcRedo runs out of memory, it can be called again, and goes on from
// there. Until LcUndo or LcRedo has done so, the model can't be changed; either of them also leads back from
// where the other one stopped.
class kxHstOp {
 public:
  virtual ~kxHstOp() noexcept(false) = default;

  // A cancellable operation gives a model without history one for its duration. Mode 1 and 2 (which need
  // both) also log plain attributes; mode 2 is a trial, which LcClose undoes.
  virtual void LcOpen(kxModel* model, kxBool cancellable, int mode) = 0;
  // Goes on with the last step, so that one undo takes back both, as a paste and the move after it. LcClose
  // ends it again, LcCancel can't. What could be redone is dropped. It raises after a paste that has raised
  // the model's tolerance; ChgTol(model, 0.001) when the document is made avoids that.
  virtual void LcReopen(kxModel* model) = 0;
  // Ends with a check, as LcUndo and LcRedo do: they raise while any model of the world holds an incomplete
  // shell. The operation has been closed all the same, and LcUndo takes it back. But when its history was
  // made for it alone, and the shell is in its own model, it is still open, and LcCancel takes it back.
  virtual void LcClose(kxModel* model, kxArray<char>* messages) = 0;
  // Takes the open operation back. It must have been opened as cancellable; else kxErrInvHistory.
  virtual void LcCancel(kxModel* model) = 0;
  // Leaves so many steps that can be undone, or without fromRoot so many that can be redone: an editor that
  // keeps its last 100 calls LcPrune(model, kxTrue, 100) after each.
  virtual void LcPrune(kxModel* model, kxBool fromRoot, int keep) = 0;
  // Elements that died come back with their IDs, but without their tags, their unlogged plain attributes, and
  // those whose names a host had cancelled.
  virtual void LcUndo(kxModel* model) = 0;
  virtual void LcRedo(kxModel* model) = 0;
  // LcRetry takes back all that was done since LcMark gave that mark, in any open operation, which then goes
  // on; LcUnmark keeps it. Both use the mark up; LcRetry of one that is gone takes back the whole operation.
  virtual int LcMark() = 0;
  virtual void LcUnmark(int mark) = 0;
  virtual void LcRetry(int mark) = 0;
};
