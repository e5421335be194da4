// One solid model of the world.
#pragma once

#include <array>

#include "element/kxDoubts.h"
#include "element/kxElHash.h"
#include "element/kxGroup.h"
#include "element/kxShell.h"

class kxHistory;
class kxWorld;
class kxWantedIDs;

// Owns the rings of its groups and shells, and through the shells all topology and geometry; the index of its
// elements; the highest ID issued for each kind of element; its history, when it has one. Models are made and
// deleted by the model operations. A model dies empty.
class kxModel final : public kxTpEnv {
  KX_EDITORS
  friend class kxGroup;
  friend class kxShell;
  friend class kxWantedIDs;
  friend class kxWorld;

 public:
  kxElType ElType() const override { return kxElModel; }
  kxModel* PrMdl() const override { return const_cast<kxModel*>(this); }

  kxHistory* LcHst() const { return history_; }
  double MdlTol() const { return tolerance_; }
  double MdlScl() const { return scale_; }
  kxMdlType MdlType() const { return static_cast<kxMdlType>(TstFlag(3)); }
  kxWorld* MdlWld() const;
  kxModel* NextMdl() const;  // null after the last model of the world
  kxModel* PrevMdl() const;

  kxGroup* TopGrp() const { return topGroup_; }
  kxGroup* EndGrp() const { return kxRing::Last(topGroup_); }
  kxShell* TopShl() const { return topShell_; }
  kxShell* EndShl() const { return kxRing::Last(topShell_); }
  kxArray<kxGroup*> AllGrp() const;
  kxArray<kxShell*> AllShl() const;

  // The highest ID issued for a type of element.
  const kxMaxIDs& MaxIDs() const { return maxIDs_; }
  int MaxID(kxElType type) const { return const_cast<kxModel*>(this)->MaxID_(type); }
  int MaxGrpID() const { return MaxID(kxElGroup); }
  int MaxShlID() const { return MaxID(kxElShell); }
  int MaxFcID() const { return MaxID(kxElFace); }
  int MaxLpID() const { return MaxID(kxElLoop); }
  int MaxEdID() const { return MaxID(kxElEdge); }
  int MaxHfID() const { return MaxID(kxElHalf); }
  int MaxVxID() const { return MaxID(kxElVertex); }
  int MaxSsID() const { return MaxID(kxElSfSet); }
  int MaxCsID() const { return MaxID(kxElCvSeq); }
  int MaxSfID() const { return MaxID(kxElSurface); }
  int MaxCvID() const { return MaxID(kxElCurve); }
  int MaxPtID() const { return MaxID(kxElPoint); }
  int MaxSdID() const { return MaxID(kxElSfData); }
  int MaxCdID() const { return MaxID(kxElCvData); }
  int MaxPdID() const { return MaxID(kxElPtData); }
  int GetMaxTag() const { return maxTag_; }
  void UpdateMaxTag(int tag) {
    if (tag > maxTag_) maxTag_ = tag;
  }

  bool HasIndex() const { return hasIndex_; }  // all but those made as kxMdlNoIndex

  // Whether the element is one of this model's: it has an ID that was issued, and is found by it.
  bool Has(const kxElem* element) const;

  // The element of a type and ID, null when there is none.
  kxElem* FindElem(int id, kxElType type) const;
  kxElem* FindPd(int id) const { return FindElem(id, kxElPtData); }
  kxElem* FindCd(int id) const { return FindElem(id, kxElCvData); }
  kxElem* FindSd(int id) const { return FindElem(id, kxElSfData); }
  kxPoint* FindPt(int id) const;
  kxCurve* FindCv(int id) const;
  kxSurface* FindSf(int id) const;
  kxCvSeq* FindCs(int id) const;
  kxSfSet* FindSs(int id) const;
  kxVertex* FindVx(int id) const { return static_cast<kxVertex*>(FindElem(id, kxElVertex)); }
  kxHalf* FindHf(int id) const { return static_cast<kxHalf*>(FindElem(id, kxElHalf)); }
  kxEdge* FindEd(int id) const { return static_cast<kxEdge*>(FindElem(id, kxElEdge)); }
  kxLoop* FindLp(int id) const { return static_cast<kxLoop*>(FindElem(id, kxElLoop)); }
  kxFace* FindFc(int id) const { return static_cast<kxFace*>(FindElem(id, kxElFace)); }
  kxShell* FindShl(int id) const { return static_cast<kxShell*>(FindElem(id, kxElShell)); }
  kxGroup* FindGrp(int id) const { return static_cast<kxGroup*>(FindElem(id, kxElGroup)); }

  // First and last geometry over all shells.
  kxPoint* Top3Pt() const;
  kxPoint* End3Pt() const;
  kxCurve* Top3Cv() const;
  kxCurve* End3Cv() const;
  kxSurface* Top3Sf() const;
  kxSurface* End3Sf() const;
  kxCvSeq* Top3Cs() const;
  kxCvSeq* End3Cs() const;
  kxSfSet* Top3Ss() const;
  kxSfSet* End3Ss() const;

  // Work bits on groups: every group that has any bit of the mask gets all of them, and so does all below it.
  void SetGrpWork(int mask);
  void ClrGrpWork(int mask);

  // The mode word can change only while the model has no shells.
  kxBool GetMode(kxWldMode m) const { return (mode_ & m) != 0; }
  void SetMode(kxWldMode m, kxBool on);
  kxBool ClrMode(kxWldMode m);

  kxStat GrpValid() const;  // invalid when the groups form a cycle
  kxStat IsValid() const;
  // The same of what has changed since it last passed; of everything, when the tolerances have changed.
  kxStat IsStillValid();

 protected:
  kxModel(kxTpEnv* world, kxMdlType type);
  ~kxModel() override;

  int& MaxID_(kxElType type);

  // For the end of an operation, mostly without a pass over the elements: the model and all in it lose their
  // temporary attributes, and the counters come down to the IDs in use.
  bool StripTemps();  // false when there can't have been any
  void LowerMaxIDs();

  // The short check (IsStillValid) takes a group, a shell, or one of its members for valid as long as nobody
  // has called it into doubt since it passed.
  void Doubt(kxGroup* group) {
    Doubt();
    if (!doubts_.Add(group)) DoubtGroups();
  }
  void DoubtGroups() {
    Doubt();
    areGroupsInDoubt_ = true;
  }
  void DoubtAll();
  // With anything in it, the model is in doubt itself. The check of a world passes over the others.
  void Doubt() {
    if (!kxDoubts::Has(this)) EnterDoubts();
  }

 private:
  void EnterDoubts();
  void ChkIndexed() const;
  kxStat ChkGroups() const;
  static void Recheck(const kxTpElem* element);  // one in doubt

  kxHistory* history_ = nullptr;
  double tolerance_ = 0;
  double scale_ = 1;
  kxGroup* topGroup_ = nullptr;
  kxShell* topShell_ = nullptr;
  kxMaxIDs maxIDs_;
  kxWantedIDs* wantedIDs_ = nullptr;  // while a record is replayed
  std::int32_t maxTag_ = 0;
  kxElHash* hash_;  // owned
  std::uint32_t mode_ = 0;
  bool hasIndex_;
  bool areGroupsInDoubt_ = false;
  kxShell* inDoubt_ = nullptr;             // the first of a list
  kxDoubts doubts_;                        // single groups, and members of shells that are not in that list
  std::array<double, 3> checkedEps_ = {};  // the tolerances with which IsStillValid last ran
  std::uint64_t tempsStripped_ = 0;        // the world's count of temporary attributes at the last StripTemps
};

inline int& kxModel::MaxID_(kxElType type) {
  kxAssert(type >= kxElPtData && type <= kxElGroup);
  return maxIDs_[type];
}

inline kxShell* kxShell::NextShl() const { return kxRing::Next(this, model_->TopShl()); }
inline kxShell* kxShell::PrevShl() const { return kxRing::Prev(this, model_->TopShl()); }
inline kxGroup* kxGroup::NextGrp() const { return kxRing::Next(this, model_->TopGrp()); }
inline kxGroup* kxGroup::PrevGrp() const { return kxRing::Prev(this, model_->TopGrp()); }
