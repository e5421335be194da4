// Groups: the hierarchy above the shells of a model.
#pragma once

#include "element/kxGrpHash.h"
#include "foundation/kxMatrix.h"

class kxModel;

// A group holds shells and child groups in an order of their own, and knows its parents, of which it can have
// several; a shell is in one group at most. The links form no cycle (kxModel::GrpValid). A set exists only
// while it has members. Groups are made, linked and killed by the basic operations only.
class kxGroup final : public kxTpElem {
  KX_EDITORS
 public:
  kxElType ElType() const override { return kxElGroup; }
  kxModel* PrMdl() const override { return model_; }

  kxModel* GrpMdl() const { return model_; }
  kxGroup* NextGrp() const;
  kxGroup* PrevGrp() const;
  kxGrpType GrpType() const { return static_cast<kxGrpType>(TstFlag(0xf)); }

  kxShell* TopShl() const;
  kxShell* EndShl() const;
  kxShell* NextShl(const kxShell* shell) const;
  kxShell* PrevShl(const kxShell* shell) const;
  kxBool HasShl(const kxShell* shell) const;  // null: any
  kxArray<kxShell*> AllShl() const;
  int ShlNum() const;

  kxGroup* TopChGrp() const;
  kxGroup* EndChGrp() const;
  kxGroup* NextChGrp(const kxGroup* child) const;
  kxGroup* PrevChGrp(const kxGroup* child) const;
  kxBool HasChGrp(const kxGroup* child) const;
  kxArray<kxGroup*> AllChGrp() const;
  int ChGrpNum() const;

  kxGroup* TopPrGrp() const;
  kxGroup* EndPrGrp() const;
  kxGroup* NextPrGrp(const kxGroup* parent) const;
  kxGroup* PrevPrGrp(const kxGroup* parent) const;
  kxBool HasPrGrp(const kxGroup* parent) const;
  kxArray<kxGroup*> AllPrGrp() const;
  int PrGrpNum() const;

  // The transform from child to parent and its inverse: both or none.
  kxMatrix* MatCP() const { return childToParent_; }
  kxMatrix* MatPC() const { return parentToChild_; }

  bool IsBelow(const kxGroup* group) const;  // some way up leads there; in a cycle, also back to itself
  kxStat IsValid() const;

 protected:
  explicit kxGroup(kxModel* model);
  ~kxGroup() override;

 private:
  // Walks of one of the sets, which is absent while it has no members.
  template <class T>
  static T* First(const kxGrpHash* set, int direction);
  template <class T>
  static T* Neighbour(const kxGrpHash* set, const T* member, int direction);
  static kxBool Has(const kxGrpHash* set, const kxTpElem* member);
  template <class Linked>
  void CheckSet(const kxGrpHash* set, kxElType type, Linked linked) const;

  kxModel* model_;
  kxGroup* next_ = nullptr;
  kxGroup* prev_ = nullptr;
  kxGrpHash* parents_ = nullptr;  // in ID order
  kxGrpHash* children_ = nullptr;
  kxGrpHash* shells_ = nullptr;
  kxMatrix* childToParent_ = nullptr;  // owned
  kxMatrix* parentToChild_ = nullptr;  // owned
  void* transient_ = nullptr;          // reserved: no operation sets it
};
