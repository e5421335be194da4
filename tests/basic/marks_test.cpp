// Tests of elements, work marks, and the resets of geometry that is built on demand.
#include <gtest/gtest.h>

#include "basic/scene.h"
#include "support/failing_heap.h"
#include "support/raised.h"
#include "support/world.h"

namespace {

class MarksTest : public WorldTest {
 protected:
  const Scene s{NewModel(kxMdlPlain)};

  // The elements with all of the work bits, by the letters below: "F1 F2 E1".
  static std::string Marked(const Scene& s, int bits) {
    const std::pair<kxElType, const char*> letters[] = {
        {kxElGroup, "G"},   {kxElShell, "S"},   {kxElFace, "F"},     {kxElLoop, "L"},   {kxElEdge, "E"},
        {kxElHalf, "H"},    {kxElVertex, "V"},  {kxElSurface, "sf"}, {kxElCurve, "cv"}, {kxElPoint, "pt"},
        {kxElSfData, "sd"}, {kxElCvData, "cd"}, {kxElPtData, "pd"},
    };
    std::string marked;
    for (const auto& [type, letter] : letters) {
      for (int id = 1; id <= s.model->MaxID(type); ++id) {
        const kxElem* const element = s.model->FindElem(id, type);
        if (element && element->TstWork(bits) == bits)
          marked.append(" ").append(letter).append(std::to_string(id));
      }
    }
    return marked;
  }

  // Two faces back to back, and a third one that is a lone vertex. One vertex has a point; edges and faces
  // have geometry that is built on demand, only face 3 has a surface.
  void TwoParts() const {
    s.Hole(), s->Mfkrh(s.L(3));
    s.MakePt(), s->Tpt3(s.V(1), s.Pt(1));
    for (int i = 1; i <= 2; ++i) {
      s.MakeNoCv(), s->Tcv3(s.E(i), s.Cv(i));
      s.MakeNoSf(), s->Tsf3(s.F(i), s.Sf(i));
    }
    s.MakeSf(), s->Tsf3(s.F(3), s.Sf(3));
  }
};

TEST_F(MarksTest, WorkMarksCoverAShellOrAPartOfIt) {
  TwoParts();
  const int mark = 1;
  s->SetWorkEl(s.F(3), kxTrue);
  EXPECT_EQ(Marked(s, mark), " F3 H6 V3 sf3 sd1");
  s->SetWorkEl(s.F(2), kxTrue);
  const std::string all = " F1 F2 F3 E1 E2 H1 H2 H3 H4 H6 V1 V2 V3 sf1 sf2 sf3 cv1 cv2 pt1 sd1 pd1";
  EXPECT_EQ(Marked(s, mark), all);
  s->SetWorkShl(s.S(1), kxFalse);
  EXPECT_EQ(Marked(s, mark), " L1 L2 L3");  // loops are marked the other way round
  s->SetWorkShl(s.S(1), kxTrue);
  EXPECT_EQ(Marked(s, mark), all);
}

TEST_F(MarksTest, WithoutMemoryNothingIsMarked) {
  TwoParts();
  kxGroup* const group = s->GenGrp(s.model);
  s->AddGrp(s->GenGrp(s.model), group, nullptr);
  const auto check = [&] { EXPECT_EQ(Marked(s, 1), ""); };
  EXPECT_GT(FailEachAllocation([&] { s->SetWorkEl(s.F(2), kxTrue); }, check), 0);
  s->SetWorkEl(s.F(2), kxFalse), s->SetWorkShl(s.S(1), kxTrue), s->SetWorkShl(s.S(1), kxFalse);
  for (kxLoop* loop : {s.L(1), s.L(2), s.L(3)}) loop->ClrWork(1);
  EXPECT_GT(FailEachAllocation([&] { s->SetWorkGrp(group, kxTrue); }, check), 0);
}

TEST_F(MarksTest, WorkMarksCoverTheGroupsAbove) {
  kxGroup* groups[5];
  for (kxGroup*& group : groups) group = s->GenGrp(s.model);
  const auto [top, left, right, bottom, other] = groups;
  s->AddGrp(top, left, nullptr), s->AddGrp(top, right, nullptr), s->AddGrp(top, other, nullptr);
  s->AddGrp(left, bottom, nullptr), s->AddGrp(right, bottom, nullptr);
  s->SetWorkGrp(bottom, kxTrue);
  EXPECT_EQ(Marked(s, 1), " G1 G2 G3 G4");
  s->SetWorkGrp(left, kxFalse);
  EXPECT_EQ(Marked(s, 1), " G3 G4");
}

TEST_F(MarksTest, NoWalkTrustsTheMarksOfAHost) {
  void (*const walks[])(const Scene&) = {
      [](const Scene& s) { s->EraseShl(s.S(1)); },
      [](const Scene& s) { s->SepShl(s.F(3)); },
      [](const Scene& s) {  // as the undo of a merge that was read from a file
        kxOpMemo memo;
        memo.keptFace = s.F(3)->NextFc()->ElID();
        s->IUnmerge(3, 2, memo);
      },
      [](const Scene& s) {
        s->MvShl(s.S(1), {1, 2, 3});
      },
      [](const Scene& s) { s->NumMdl(s.model, 0, 0, 0, 0, 0, 0); },
      [](const Scene& s) {
        const kxArray<kxShell*> shells = s.model->AllShl();
        s->ChgMdl(s->CpyMdl(s.model, &shells));
      },
  };
  const auto outcome = [](auto walk, kxBool isMarked) {
    const Scene s(NewModel(kxMdlPlain));
    s.Lamina(), s.Dot(), s->MrgShl(s.S(1), s.F(3)), Complete(s.S(1));
    s->Ttyss(s->Mss(s.model), kxSsAll), s->Tss(s.S(1), s.Ss(1));
    s->GenGrp(s.model), s->GenGrp(s.model), s->AddShl(s.G(1), s.S(1), nullptr);
    s->SetWorkShl(s.S(1), isMarked), s->SetWorkGrp(s.G(2), isMarked);
    walk(s);
    return Dump(kx_World->CurMdl());
  };
  for (const auto& walk : walks) EXPECT_EQ(outcome(walk, kxTrue), outcome(walk, kxFalse)) << &walk - walks;
}

TEST_F(MarksTest, ElementsBelongToTheCurrentModel) {
  TwoParts();
  const kxPoint free;
  kxElem* const members[] = {s.S(1), s.F(1),  s.L(1),  s.H(1),  s.E(1),
                             s.V(1), s.Sf(1), s.Cv(1), s.Pt(1), s.model};
  for (kxElem* element : members) EXPECT_TRUE(s->IsMdlElem(element)) << element->ElType();
  for (kxElem* element : {static_cast<kxElem*>(s.Pt(1)->PtData()), static_cast<kxElem*>(kx_World)})
    EXPECT_FALSE(s->IsMdlElem(element));
  NewModel(kxMdlPlain);
  for (kxElem* element : members) EXPECT_FALSE(s->IsMdlElem(element)) << element->ElType();
  kx_World->MdlOp()->ChgMdl(nullptr);
  EXPECT_FALSE(s->IsMdlElem(const_cast<kxPoint*>(&free)));

  EXPECT_TRUE(s->IsListSf(s.Sf(3)));
  EXPECT_FALSE(s->IsListSf((s->Dsf3(s.Sf(3)), s.Sf(3))));
  EXPECT_EQ(Raised([&] { s->IsListSf(s.Sf(1)); }), "Assert");  // built on demand
}

TEST_F(MarksTest, ChangesDropWhatWasBuiltOnDemand) {
  TwoParts();
  // Gives everything its geometry, runs the reset, and tells what has lost it.
  const auto dropped = [&](auto reset) {
    for (int i = 1; i <= 2; ++i) {
      kxTestAccess::Data(s.Cv(i)) = NewArc();
      kxTestAccess::Data(s.Sf(i)) = NewHill();
    }
    for (int i = 1; i <= 3; ++i) s.F(i)->SetWork(4), s.Sf(i)->SetWork(12);
    reset();
    std::string lost;
    for (int i = 1; i <= 3; ++i) {
      if (!kxTestAccess::Data(s.Sf(i))) lost.append(" F").append(std::to_string(i));
      EXPECT_EQ(s.F(i)->TstWork(4) == 0, s.Sf(i)->TstWork(12) == 0);
      if (!s.F(i)->TstWork(4)) lost += "*";
    }
    for (int i = 1; i <= 2; ++i) {
      if (!kxTestAccess::Data(s.Cv(i))) lost.append(" E").append(std::to_string(i));
    }
    return lost;
  };
  EXPECT_EQ(dropped([&] { s->ChgIntplFc(s.F(1)); }), " F1*");
  EXPECT_EQ(dropped([&] { s->ChgIntplFc(s.F(3)); }), "*");  // its surface is its own
  EXPECT_EQ(dropped([&] { s->ChgIntplEd(s.E(2)); }), " E2");
  EXPECT_EQ(dropped([&] { s->ChgIntplEdFc(s.E(2), kxFalse); }), " F1* F2* E2");
  EXPECT_EQ(dropped([&] { s->ChgIntplVxAdj(s.V(1), kxFalse); }), " F1* F2* E1 E2");
  EXPECT_EQ(dropped([&] { s->ChgIntplVxAdj(s.V(3), kxTrue); }), "*");

  // The neighbours of a face take part when the surfaces are smooth across the edges.
  EXPECT_EQ(dropped([&] { s->ChgIntplFcAdj(s.F(1), kxTrue); }), " F1*");
  s->Tss(s.S(1), s->Mss(s.model)), s->Ttyss(s.Ss(1), kxSsBezier);
  EXPECT_EQ(dropped([&] { s->ChgIntplFcAdj(s.F(1), kxTrue); }), " F1* F2*");
  EXPECT_EQ(dropped([&] { s->ChgIntplFcAdj(s.F(1), kxFalse); }), " F1*");

  EXPECT_EQ(dropped([&] { s->XchgHf(s.E(1)); }), " E1");
  EXPECT_EQ(dropped([&] { s->Dpt3(s.Pt(1)); }), " F1* F2* E1 E2");
}

// With a work bit reserved for it, operations mark what they make and change.
TEST_F(MarksTest, ChangedElementsAreMarked) {
  const struct {
    const char* marked;
    void (*change)(const Scene&);
  } cases[] = {
      {" S1 F1 E4 V2 V4", [](const Scene& s) { s->Mev(s.H(3)); }},
      {" S1 F1 F2 E2 E4 V2 V4", [](const Scene& s) { s->Mve(s.H(3)); }},
      {" S1 F1 F2 E4 V2 V4", [](const Scene& s) { s->Svme(s.H(3), s.H(2)); }},
      {" S1 F1 F3 E4 V2", [](const Scene& s) { s->Mef(s.H(3), s.H(3)); }},
      {" S1 F1 V1 V2", [](const Scene& s) { s->Kef(s.H(3), s.H(4)); }},
      {" S1 F1 E4 V2 V3", [](const Scene& s) { s->Mekr(s.H(3), s.H(6)); }},
      {" S1 F1 F3", [](const Scene& s) { s->Mfkrh(s.L(3)); }},
      {" S1 F1 F2", [](const Scene& s) { s->RingMv(s.L(3), s.F(2), nullptr); }},
      {" E1", [](const Scene& s) { s->XchgHf(s.E(1)); }},
      {" S1 V1", [](const Scene& s) { s->Tpt3(s.V(1), s.Pt(1)); }},
      {" S1", [](const Scene& s) { s->Tss(s.S(1), s->Mss(s.model)); }},
      {"", [](const Scene& s) { s->MrkFc(s.F(1), kxTrue); }},
  };
  for (const auto& [marked, change] : cases) {
    const Scene scene(NewModel(kxMdlPlain));
    scene.Hole(), scene.MakePt();
    const int changed = kx_World->RsvWork(kxTrue);
    change(scene);
    EXPECT_EQ(Marked(scene, changed), marked);
    kx_World->CanWork(changed);
  }
}

}  // namespace
