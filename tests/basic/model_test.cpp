// Models made, deleted, copied, switched and given another tolerance.
#include <gtest/gtest.h>

#include "basic/scene.h"
#include "history/kxHstOp.h"
#include "support/failing_heap.h"
#include "support/raised.h"
#include "support/world.h"

namespace {

// Give an element new geometry, over data of its own or over that of a twin; curves and surfaces without
// either are built on demand.
void Place(const Scene& s, kxVertex* vertex, kxPoint* twin) {
  kxPoint* const point = twin ? new kxPoint : new kxPoint(new kxPtData(vertex->ElID(), 2, 3), 0.0);
  s.Make(&kxBasic::Mpt, point);
  if (twin) s.basic->MrkPd(twin), s.basic->Cpt(twin, point);
  s.basic->Tpt3(vertex, point);
}
void Bend(const Scene& s, kxEdge* edge, kxCurve* twin, bool hasData = true) {
  kxCurve* const curve = twin || !hasData ? new kxCurve : new kxCurve(NewArc(), 0.0);
  s.Make(&kxBasic::Mcv, curve);
  if (twin) s.basic->MrkCd(twin), s.basic->Ccv(twin, curve, kxTrue);
  s.basic->Tcv3(edge, curve);
}
void Cover(const Scene& s, kxFace* face, kxSurface* twin, bool hasData = true) {
  kxSurface* const surface = twin || !hasData ? new kxSurface : new kxSurface(NewHill());
  s.Make(&kxBasic::Msf, surface);
  if (twin) s.basic->MrkSd(twin), s.basic->Csf(twin, surface, kxTrue);
  s.basic->Tsf3(face, surface);
}

void Note(kxElem* element) {
  element->FollowElem();
  element->SetAttr(Scene::Value("_$Numbers", {element->ElID()}), 0);
}

// Three shells in groups, with all there is to copy: geometry that is shared, reversed and built on demand,
// sets, attributes, tags, gaps in the IDs and heads that have moved.
void Fill(const Scene& s) {
  kxBasic* const basic = s.basic;
  s.Dot(), basic->Kvfs(s.H(1));
  kxPoint* point = nullptr;
  kxCurve* curve = nullptr;
  kxSurface* surface = nullptr;
  for (int i = 0; i < 3; ++i) {
    kxHalf* const h = basic->Mvfs(s.model);
    basic->Mev(h), basic->Mef(h->NextHf(), h);
    kxShell* const shell = s.model->TopShl();
    Place(s, shell->TopVx(), point), Place(s, shell->EndVx(), nullptr);
    Bend(s, shell->TopEd(), curve), Bend(s, shell->EndEd(), nullptr, false);
    point = shell->TopVx()->VxPt();
    curve = shell->TopEd()->EdCv();
    if (i == 0) {
      basic->Tcs(shell, basic->Mcs(s.model)), basic->Ttycs(shell->ShlCs(), kxCsBezier);
    } else {
      Cover(s, shell->TopFc(), surface), Cover(s, shell->EndFc(), nullptr, false);
      surface = shell->TopFc()->FcSf();
      basic->Tss(shell, basic->Mss(s.model)), basic->Ttyss(shell->ShlSs(), kxSsAll);
    }
    Note(shell), Note(shell->EndFc()), Note(shell->TopFc()->OutLp()), Note(h), Note(shell->EndEd());
    Note(shell->TopVx());
    basic->MrkFc(shell->EndFc(), kxFalse), basic->MrkEd(shell->EndEd(), kxFalse);
    basic->MrkVx(shell->EndVx(), kxFalse), basic->MrkHfLp(h->NextHf());
  }
  basic->MrkPd(point), basic->MrkShl(s.model->TopShl()->NextShl());

  kxGroup* groups[4];
  for (kxGroup*& group : groups) group = basic->GenGrp(s.model);
  const auto& [a, b, c, d] = groups;
  basic->AddGrp(a, b, nullptr), basic->AddGrp(a, d, b), basic->AddGrp(c, b, nullptr);
  const kxArray<kxShell*> shells = s.model->AllShl();
  basic->AddShl(b, shells[0], nullptr), basic->AddShl(b, shells[1], shells[0]);
  basic->AddShl(d, shells[2], nullptr);
  basic->TrsGrp(b, kxMatrix().Move(kxVector(1, 2, 3)));
  basic->MrkGrp(b);
  Note(a), Note(s.model);
}

class ModelTest : public WorldTest {
 protected:
  ModelTest() { kx_World->RegAttr(new kxAtInt("_$Numbers")); }

  static std::vector<int> IDs(const auto& elements) {
    std::vector<int> ids;
    for (const kxElem* element : elements) ids.push_back(element->ElID());
    return ids;
  }

  const Scene s{NewModel(kxMdlPlain)};
  kxBasic* const basic = kx_World->Basic();
  kxHstOp* const op = kx_World->HstOp();
};

TEST_F(ModelTest, ACopyIsTheSameModelWithGeometryOfItsOwn) {
  Fill(s);
  const std::string before = Dump(s.model);
  kxModel* const copy = basic->CpyMdl(s.model, nullptr);
  EXPECT_EQ(Dump(copy), before);
  EXPECT_EQ(Dump(s.model), before);
  EXPECT_NE(kx_World->IsValid(), kxStatInvalid);
  EXPECT_EQ(kx_World->CurMdl(), s.model);
  basic->DelMdl(s.model);
  EXPECT_EQ(Dump(copy), before);
  EXPECT_NE(copy->IsValid(), kxStatInvalid);
}

// What is left of a whole copy without the other shells.
TEST_F(ModelTest, ACopyOfSomeShellsHasTheirGroupsAndSharing) {
  Fill(s);
  const std::string before = Dump(s.model);
  const kxArray<kxShell*> all = s.model->AllShl();
  kxArray<kxShell*> some;
  for (int i : {2, 1, 2}) some.Insert(all[i], -1);
  const Scene part(basic->CpyMdl(s.model, &some));
  EXPECT_EQ(Dump(s.model), before);
  EXPECT_NE(part.model->IsValid(), kxStatInvalid);

  const Scene whole(basic->CpyMdl(s.model, nullptr));
  basic->ChgMdl(whole.model);
  basic->EraseShl(whole.model->TopShl());
  EXPECT_EQ(part.Elements(), whole.Elements());

  some.Resize(1);  // the last one, in group 4 of group 1
  const kxModel* const last = basic->CpyMdl(s.model, &some);
  EXPECT_EQ(IDs(last->AllGrp()), (std::vector{4, 1}));
  EXPECT_EQ(last->FindGrp(1)->ChGrpNum(), 1);
  some.Resize(0);
  EXPECT_EQ(basic->CpyMdl(s.model, &some)->TopShl(), nullptr);
  some.Insert(part.model->TopShl(), -1);
  EXPECT_EQ(Raised([&] { basic->CpyMdl(s.model, &some); }), "InvBasic");
}

TEST_F(ModelTest, ACopyWithoutMemoryLeavesNoModelAndNoMarks) {
  Fill(s);
  basic->SetHst(s.model);
  const std::string before = Dump(s.model);
  const int models = kx_World->AllMdl().Size(), maxID = kx_World->MaxMdlID();
  const kxArray<kxShell*> shells = s.model->AllShl();
  for (const kxArray<kxShell*>* part : {static_cast<const kxArray<kxShell*>*>(nullptr), &shells}) {
    kxModel* copy = nullptr;
    const int refused = FailEachAllocation([&] { copy = basic->CpyMdl(s.model, part); },
                                           [&] {
                                             EXPECT_EQ(Dump(s.model), before);
                                             EXPECT_EQ(kx_World->AllMdl().Size(), models);
                                             EXPECT_EQ(kx_World->MaxMdlID(), maxID);
                                             EXPECT_EQ(kx_World->CurMdl(), s.model);
                                             for (kxShell* shell : shells) EXPECT_FALSE(shell->TstWork(1));
                                             for (kxGroup* group : s.model->AllGrp())
                                               EXPECT_FALSE(group->TstWork(1));
                                           });
    EXPECT_GT(refused, 100);
    EXPECT_EQ(Dump(copy), before);
    basic->DelMdl(copy);
  }
}

TEST_F(ModelTest, TheHistoryOfACopyStartsWithTheIDsInUse) {
  basic->GenGrp(s.model), basic->GenGrp(s.model);
  basic->SetHst(s.model);
  kxModel* const copy = basic->CpyMdl(s.model, nullptr);
  EXPECT_EQ(copy->LcHst()->ElID(), s.model->LcHst()->ElID());
  const std::string before = Dump(copy);
  for (int i = 0; i < 2; ++i) {
    op->LcOpen(copy, kxFalse, 0);
    EXPECT_EQ(basic->GenGrp(copy)->ElID(), 3);
    op->LcClose(copy, nullptr);
    op->LcUndo(copy);
    EXPECT_EQ(Dump(copy), before);
  }
  EXPECT_EQ(Raised([&] { op->LcUndo(copy); }), "HstRootNode");
}

TEST_F(ModelTest, MakingAndDeletingKeepTheWorldInOrder) {
  EXPECT_EQ(s.model->ElID(), 1);
  EXPECT_EQ(s.model->LcHst(), nullptr);
  kx_World->SetMode(kxWldKeepNormal, kxTrue);
  kxModel* const logged = basic->GenMdl(kxMdlHistory);
  EXPECT_EQ(logged->LcHst()->ElID(), 2);
  EXPECT_EQ(logged->MdlTol(), kx_Eps->Eps1());
  EXPECT_TRUE(logged->GetMode(kxWldKeepNormal));
  EXPECT_EQ(kx_World->CurMdl(), s.model);
  kxModel* const bare = basic->GenMdl(kxMdlNoIndex);
  EXPECT_EQ(bare->MdlType(), kxMdlPlain);
  basic->Mvfs(bare);
  kxModel* const indexed = basic->CpyMdl(bare, nullptr);
  EXPECT_EQ(indexed->FindShl(1), indexed->TopShl());
  basic->DelMdl(indexed);

  EXPECT_EQ(basic->DelMdl(logged), kxMdlHistory);
  EXPECT_EQ(kx_World->CurMdl(), s.model);
  EXPECT_EQ(basic->GenMdl(kxMdlPlain)->ElID(), 4);  // only the newest ID is used again
  EXPECT_EQ(basic->DelMdl(kx_World->FindMdl(4)), kxMdlPlain);
  EXPECT_EQ(basic->GenMdl(kxMdlPlain)->ElID(), 4);

  Fill(s);
  s.MakePt(), s.MakeNoCv(), s.MakeSf(), basic->Mss(s.model),
      basic->Mcs(s.model);  // these go with their model
  basic->DelMdl(s.model);
  EXPECT_EQ(kx_World->CurMdl(), nullptr);
  EXPECT_EQ(kx_World->FindMdl(1), nullptr);
  EXPECT_EQ(Raised([&] { basic->DelMdl(nullptr); }), "Assert");
}

TEST_F(ModelTest, AModelGoesWithItsHistoryInAnyState) {
  basic->SetHst(s.model);
  EXPECT_EQ(Raised([&] { basic->SetHst(s.model); }), "Assert");

  // An undo that fails leaves the history locked.
  kxModel* const damaged = basic->CpyMdl(s.model, nullptr);
  op->LcOpen(damaged, kxFalse, 0);
  kxGroup* const group = basic->GenGrp(damaged);
  op->LcClose(damaged, nullptr);
  group->SetFlag(1);
  EXPECT_EQ(Raised([&] { op->LcUndo(damaged); }), "InvBasic");
  EXPECT_EQ(Raised([&] { op->LcPrune(damaged, kxFalse, 0); }), "HstLocked");
  EXPECT_EQ(basic->DelMdl(damaged), kxMdlHistory);

  // Open, with a mark and a redo step set aside.
  op->LcOpen(s.model, kxFalse, 0);
  basic->GenGrp(s.model);
  op->LcClose(s.model, nullptr);
  op->LcUndo(s.model);
  op->LcOpen(s.model, kxTrue, 1);
  op->LcMark();
  basic->GenGrp(s.model);
  EXPECT_EQ(Raised([&] { basic->ClrHst(s.model); }), "HstOpened");
  kxModel* const closed = basic->CpyMdl(s.model, nullptr);
  EXPECT_EQ(basic->DelMdl(s.model), kxMdlHistory);
  basic->ClrHst(closed);
  EXPECT_EQ(closed->MdlType(), kxMdlPlain);
  EXPECT_EQ(closed->LcHst(), nullptr);
  EXPECT_NE(closed->TopGrp(), nullptr);
  EXPECT_EQ(Raised([&] { basic->ClrHst(closed); }), "Assert");
}

TEST_F(ModelTest, ATolerancePassesToCurvesAndPoints) {
  Fill(s);
  s.MakeNoPt(), s.MakeNoCv();  // that no shell carries, as are the next two
  s.Make(&kxBasic::Mpt, new kxPoint(new kxPtData(1, 2, 3), 0.0));
  s.Make(&kxBasic::Mcv, new kxCurve(NewArc(), 0.0));
  const kxPoint* const loosePoint = s.Pt(s.model->MaxPtID());
  const kxCurve* const looseCurve = s.Cv(s.model->MaxCvID());
  const int changed = kx_World->RsvWork(kxTrue);
  const std::string before = Dump(s.model);
  const double former = s.model->MdlTol();
  EXPECT_EQ(basic->ChgTol(s.model, former), former);
  EXPECT_EQ(Dump(s.model), before);
  EXPECT_FALSE(s.model->TopShl()->TstWork(changed));
  EXPECT_EQ(Raised([&] { basic->ChgTol(s.model, 0); }), "Assert");

  EXPECT_EQ(basic->ChgTol(s.model, 0.01), former);
  EXPECT_EQ(s.model->MdlTol(), 0.01);
  EXPECT_EQ(loosePoint->PtTol(), 0.01);
  EXPECT_EQ(looseCurve->CvTol(), 0.01);
  EXPECT_EQ(kx_Eps->EpsMdl(), 0.01);
  for (const kxPoint* point = s.model->Top3Pt(); point; point = point->MdlNext())
    EXPECT_EQ(point->PtTol(), 0.01);
  for (const kxCurve* curve = s.model->Top3Cv(); curve; curve = curve->MdlNext()) {
    EXPECT_EQ(curve->CvTol(), 0.01);
    EXPECT_TRUE(curve->CvEd()->TstWork(changed));
    EXPECT_TRUE(curve->CvEd()->LfHf()->HfLp()->LpFc()->TstWork(changed));
  }
  EXPECT_NE(s.model->IsValid(), kxStatInvalid);

  basic->ChgMdl(nullptr);
  EXPECT_EQ(kx_Eps->EpsMdl(), kx_Eps->Eps1());
  basic->SetHst(s.model);
  EXPECT_EQ(Raised([&] { basic->ChgTol(s.model, 0.1); }), "InvBasic");
}

}  // namespace
