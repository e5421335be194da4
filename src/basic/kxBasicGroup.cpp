// The group primitives: groups and their links to parents, children and shells.
#include <memory>

#include "basic/kxEdit.h"
#include "foundation/kxEps.h"
#include "foundation/kxMatrix.h"

struct kxEdit::Group {
  // A set is made with its first member and deleted with its last.
  static void Insert(kxGrpHash*& set, kxBool sorted, kxTpElem* member, kxTpElem* before) {
    const bool isNew = !set;
    if (isNew) set = new kxGrpHash(sorted);
    try {
      kxAssert(set->Insert(member, before));
    } catch (...) {
      if (isNew) Drop(set);
      throw;
    }
  }
  static void Remove(kxGrpHash*& set, kxTpElem* member, kxTpElem** next) {
    kxAssert(set->Remove(member, next));
    if (set->GrpNum() == 0) Drop(set);
  }
  static void Drop(kxGrpHash*& set) { delete std::exchange(set, nullptr); }

  static int IdOf(const kxElem* element) { return element ? element->ElID() : 0; }

  // The two matrices of a group, or none.
  class Matrices {
   public:
    Matrices() = default;
    Matrices(const kxMatrix& toParent, const kxMatrix& toChild)
        : toParent_(New(toParent)), toChild_(New(toChild)) {}

    void Exchange(kxGroup* group) {  // with those that the group has
      toParent_.reset(std::exchange(group->childToParent_, toParent_.release()));
      toChild_.reset(std::exchange(group->parentToChild_, toChild_.release()));
    }

   private:
    static std::unique_ptr<kxMatrix> New(const kxMatrix& m) {
      return std::unique_ptr<kxMatrix>(Link(new (std::nothrow) kxMatrix(m)));
    }

    std::unique_ptr<kxMatrix> toParent_, toChild_;
  };

  // Gives a group the matrices that it has after the transform mat. The record remembers those from before,
  // so that undo brings them back without rounding.
  static void Transform(kxGroup* group, const kxMatrix& mat, Matrices after) {
    kxHistory* const log = Log(group->model_);
    kxOpMemo before;
    if (group->childToParent_) {
      before.hasMatrix = kxTrue;
      before.matCP = *group->childToParent_;
      before.matPC = *group->parentToChild_;
    }
    group->UpdAttr(mat, kxAtAll);
    after.Exchange(group);
    TouchGrp(group);
    if (log) log->HTrsGrp(group->ElID(), mat, before);
  }
};

using Group = kxEdit::Group;

kxGroup* kxBasic0::GenGrp(kxModel* model) {
  kxAssert(model != nullptr);
  kxHistory* const log = kxEdit::Log(model);
  kxEdit::Draft draft(model);
  kxGroup* const group = draft.Add(new kxGroup(model));
  draft.Keep();
  if (log) log->HGenGrp(group->ElID());
  return group;
}

void kxBasic0::DelGrp(kxGroup* group) {
  kxAssert(group && group->model_);
  kxModel* const model = group->model_;
  kxAssert(!group->childToParent_ == !group->parentToChild_);
  kxEdit::Fits(model->topGroup_ == group && !group->childToParent_ && group->GrpType() == 0);
  kxAssert(!group->parents_ && !group->children_ && !group->shells_ && !group->transient_);

  if (kxHistory* const log = kxEdit::Log(model)) log->HDelGrp(group->ElID());
  kxEdit::Delete(model, group);
}

void kxBasic0::AddGrp(kxGroup* parent, kxGroup* child, kxGroup* before) {
  kxAssert(parent && child && parent->model_ && parent->model_ == child->model_);
  kxAssert(!parent->HasChGrp(child) && !child->HasPrGrp(parent));
  kxAssert(!before || parent->HasChGrp(before));
  kxHistory* const log = kxEdit::Log(parent->model_);

  Group::Insert(parent->children_, kxFalse, child, before);
  try {
    Group::Insert(child->parents_, kxTrue, parent, nullptr);
  } catch (...) {
    Group::Remove(parent->children_, child, nullptr);
    throw;
  }
  kxEdit::TouchGrp(parent, child);
  if (log) log->HAddGrp(parent->ElID(), child->ElID(), Group::IdOf(before));
}

kxGroup* kxBasic0::RelGrp(kxGroup* parent, kxGroup* child) {
  kxAssert(parent && child && parent->model_ && parent->model_ == child->model_);
  kxAssert(parent->HasChGrp(child) && child->HasPrGrp(parent));
  kxGroup* const next = parent->NextChGrp(child);

  if (kxHistory* const log = kxEdit::Log(parent->model_))
    log->HRelGrp(parent->ElID(), child->ElID(), Group::IdOf(next));
  Group::Remove(parent->children_, child, nullptr);
  Group::Remove(child->parents_, parent, nullptr);
  kxEdit::TouchGrp(parent, child);
  return next;
}

void kxBasic0::AddShl(kxGroup* group, kxShell* shell, kxShell* before) {
  kxAssert(group && shell && group->model_ && group->model_ == shell->model_);
  kxAssert(!shell->group_ && (!before || before->group_ == group));
  kxHistory* const log = kxEdit::Log(group->model_);

  Group::Insert(group->shells_, kxFalse, shell, before);
  shell->group_ = group;
  kxEdit::MarkGrp(shell);
  if (log) log->HAddShl(group->ElID(), shell->ElID(), Group::IdOf(before));
}

kxShell* kxBasic0::RelShl(kxGroup* group, kxShell* shell) {
  kxAssert(group && shell && group->model_ && group->model_ == shell->model_);
  kxAssert(group->shells_ && shell->group_ == group);
  kxShell* const next = group->NextShl(shell);

  if (kxHistory* const log = kxEdit::Log(group->model_))
    log->HRelShl(group->ElID(), shell->ElID(), Group::IdOf(next));
  Group::Remove(group->shells_, shell, nullptr);
  shell->group_ = nullptr;
  kxEdit::MarkGrp(shell);
  return next;
}

// The group's matrix maps its own space to that of its parents. One that takes back what the group has
// removes it.
void kxBasic0::TrsGrp(kxGroup* group, const kxMatrix& mat) {
  kxAssert(group && group->model_);
  const double eps = kxCurEps().Eps0();
  const kxMatrix *const toParent = group->childToParent_, *const toChild = group->parentToChild_;
  kxAssert(!toParent == !toChild);
  const bool cancels = toChild && mat.IsSame(*toChild, eps);
  if (!cancels && mat.IsUnit(eps)) return;

  if (cancels) {
    kxMatrix(mat).Invert(eps);  // what undo needs
    return Group::Transform(group, mat, {});
  }
  const kxMatrix inverse = kxEdit::Inverse(mat);
  const kxMatrix newToParent = toParent ? *toParent * mat : mat;
  const kxMatrix newToChild = toChild ? inverse * *toChild : inverse;
  if (!newToParent.IsInverse(newToChild)) kxErrInvMatrix().Throw(__FILE__, __LINE__);
  Group::Transform(group, mat, {newToParent, newToChild});
}

void kxEdit::RestoreMatrices(kxGroup* group, const kxMatrix& back, const kxOpMemo& memo) {
  Group::Transform(group, back, memo.hasMatrix ? Group::Matrices(memo.matCP, memo.matPC) : Group::Matrices());
}
