// Every logged operation on topology, geometry, sets, attributes and heads, each with the one that takes it
// back. All pairs go through the same tests.
#include <gtest/gtest.h>

#include <functional>
#include <random>
#include <vector>

#include "basic/scene.h"
#include "support/failing_heap.h"
#include "support/raised.h"
#include "support/world.h"

namespace {

using Step = std::function<void(const Scene&)>;
using History = kxTestAccess::Basic;

// One row of the table that ForPairs walks through: prepare builds the start, make is the
// operation under test and kill takes it back. A Step is a std::function, so lambdas, plain
// functions and members such as &Scene::Dot all fit; a member is called on the scene that is
// passed in.
struct Pair {
  // Each keyword fills seven characters, blanks included, because the text is compared with the
  // joined OpStr of the logged records. The row with MCS, TTYCS, DTYCS and KCS thus expects four
  // records, two from make and two from kill.
  const char* records;  // the keywords of the two
  // The steps hold no pointers but look elements up by ID when they run, so one row can serve
  // several models. The IDs in a row therefore rest on the order in which prepare and make create
  // things.
  Step prepare, make, kill;
  // False makes RecordsReplayIntoAnotherModel skip the row; the other tests run it all the same.
  bool isReadable = true;  // from files; what has curve or surface data is not
};

constexpr auto none = [](const Scene&) {};

// What several operations are prepared with.
void TwoPoints(const Scene& s) { s.MakePt(), s.MakeNoPt(); }
// Curve 1 has data and curve 2 has none, in this order, because Ccv shares the data of its first
// curve with the second.
void TwoCurves(const Scene& s) { s.MakeCv(), s.MakeNoCv(); }
void TwoSurfaces(const Scene& s) { s.MakeSf(), s.MakeNoSf(); }
// Cpt leaves point 2 as the head of the shared data. So MrkPd on point 1 has something to change,
// and MrkPd on point 2 changes it back.
void SharedPoint(const Scene& s) { TwoPoints(s), s->Cpt(s.Pt(1), s.Pt(2)); }
void SharedCurve(const Scene& s) { TwoCurves(s), s->Ccv(s.Cv(1), s.Cv(2), kxFalse); }
void SharedSurface(const Scene& s) { TwoSurfaces(s), s->Csf(s.Sf(1), s.Sf(2), kxFalse); }
void TwoGroups(const Scene& s) { s->GenGrp(s.model), s->GenGrp(s.model); }
// Group 1 becomes a child of group 2, which gives an ADDGRP row a member to insert group 3 before.
void Family(const Scene& s) { TwoGroups(s), s->AddGrp(s.G(2), s.G(1), nullptr); }
// The group has a matrix before the operation under test comes. Scaling by 2 and then by 0.5 is
// exact in binary floating point, so the text of the elements can be the same again.
void Turned(const Scene& s) { s->GenGrp(s.model), s->TrsGrp(s.G(1), kxMatrix().Move({1, 2, 3})); }
// A shell of a face with two edges and another with one, the newest; both parts have geometry and a group.
void TwoParts(const Scene& s) {
  // The dot comes after the lamina, so its half is 5 and its face 3. Mev gives it an edge while it
  // is still a shell of its own, then MrgShl takes it into shell 1.
  s.Lamina(), s.Dot(), s->Mev(s.H(5)), s->MrgShl(s.S(1), s.F(3));
  Complete(s.S(1));
  // The group comes after the merge, since MrgShl refuses two shells of which only one is in a
  // group.
  s->AddShl(s->GenGrp(s.model), s.S(1), nullptr);
}
// A lamina has 2 faces, 2 edges and 2 vertices. Each of the three rounds adds an edge and a vertex
// with Mev, then an edge and a face with Mef: 2 + 3 faces, 2 + 2 * 3 edges, 2 + 3 vertices.
void FiveFaces(const Scene& s) {  // and 8 edges, 5 vertices
  s.Lamina();
  for (int i = 0; i < 3; ++i) {
    // Mev takes only a half that is the first of its loop and also the half of its vertex. LpHf is
    // the first already; MrkHfVx sees to the second.
    s->MrkHfVx(s.L(1)->LpHf()), s->Mev(s.L(1)->LpHf());
    // With the same half given twice, the new edge starts and ends at one vertex.
    s->Mef(s.L(1)->LpHf(), s.L(1)->LpHf());
  }
}
// Serves as make in one row and as preparation in another. There ChgAt writes 7, 8 from index 2
// and adds one to the size, giving 1, 2, 7, 8; writing 3, 0 at index 2 with size -1 drops the last
// and leaves 1, 2, 3.
void Numbers(const Scene& s) { s->SetAt(s.F(1), s.Value("_$Numbers", {1, 2, 3})); }
// Kemr makes the loop anew; it shall get the ID of the one that died.
void FreeLoopID(const Scene& s) { --kxTestAccess::MaxID(s.model, kxElLoop); }
// Asks for the same counter value for all kinds of elements. SetMax does not go below an ID in
// use, so 0 means as low as the elements allow, which is how the SETMAX row gets back to the state
// after Dot.
void SetCounters(const Scene& s, int value) {
  int ids[32];
  std::fill_n(ids, 32, value);
  s->SetMax(ids, s.model);
}

// clang-format off
const Pair pairs[] = {
    {"MVFS   KVFS   ", none, [](auto& s) { s->Mvfs(s.model); }, [](auto& s) { s->Kvfs(s.H(1)); }},
    // On a lone vertex, and in a loop.
    {"MEV    KEV    ", &Scene::Dot, [](auto& s) { s->Mev(s.H(1)); }, [](auto& s) { s->Kev(s.H(2)); }},
    {"MEV    KEV    ", &Scene::Lamina, [](auto& s) { s->Mev(s.H(3)); }, [](auto& s) { s->Kev(s.H(6)); }},
    {"MVE    KVE    ", &Scene::Lamina, [](auto& s) { s->Mve(s.H(3)); }, [](auto& s) { s->Kve(s.H(6)); }},
    // On a lone vertex, as a spike, and with halves that move.
    {"SVME   JVKE   ", &Scene::Dot, [](auto& s) { s->Svme(s.H(1), s.H(1)); }, [](auto& s) { s->Jvke(s.H(2), s.H(1)); }},
    {"SVME   JVKE   ", &Scene::Lamina, [](auto& s) { s->Svme(s.H(3), s.H(3)); }, [](auto& s) { s->Jvke(s.H(6), s.H(5)); }},
    {"SVME   JVKE   ", &Scene::Lamina, [](auto& s) { s->Svme(s.H(3), s.H(2)); }, [](auto& s) { s->Jvke(s.H(6), s.H(5)); }},
    // On a lone vertex, as an edge that is a loop, and across.
    {"MEF    KEF    ", &Scene::Dot, [](auto& s) { s->Mef(s.H(1), s.H(1)); }, [](auto& s) { s->Kef(s.H(1), s.H(2)); }},
    {"MEF    KEF    ", &Scene::Lamina, [](auto& s) { s->Mef(s.H(3), s.H(3)); }, [](auto& s) { s->Kef(s.H(5), s.H(6)); }},
    {"MEF    KEF    ", [](auto& s) { s.Lamina(), s->MrkHfVx(s.H(1)); },
     [](auto& s) { s->Mef(s.H(3), s.H(1)); }, [](auto& s) { s->Kef(s.H(5), s.H(6)); }},
    // Between two lone vertices, and from one to a loop.
    {"MEKR   KEMR   ", [](auto& s) { s.Dot(), s->Mev(s.H(1)), s->MrkHfLp(s.H(1)), s->Kemr(s.H(1), s.H(2)); },
     [](auto& s) { s->Mekr(s.H(1), s.H(2)), FreeLoopID(s); }, [](auto& s) { s->Kemr(s.H(1), s.H(2)); }},
    {"MEKR   KEMR   ", &Scene::Hole, [](auto& s) { s->Mekr(s.H(3), s.H(6)), FreeLoopID(s); }, [](auto& s) { s->Kemr(s.H(7), s.H(6)); }},
    {"MFKRH  KFMRH  ", &Scene::Hole, [](auto& s) { EXPECT_EQ(s->Mfkrh(s.L(3)), s.F(1)); }, [](auto& s) { s->Kfmrh(s.F(1), s.L(3)); }},
    // To another face, and as the outer loop.
    {"RINGMV RINGMV ", &Scene::Hole, [](auto& s) { s->RingMv(s.L(3), s.F(2), nullptr); }, [](auto& s) { s->RingMv(s.L(3), s.F(1), nullptr); }},
    {"RINGMV RINGMV ", &Scene::Hole, [](auto& s) { s->RingMv(s.L(3), s.F(1), nullptr); }, [](auto& s) { s->RingMv(s.L(1), s.F(1), nullptr); }},
    {"XCHGHF XCHGHF ", &Scene::Lamina, [](auto& s) { s->XchgHf(s.E(1)); }, [](auto& s) { s->XchgHf(s.E(1)); }},
    {"XCHGHF XCHGHF ", [](auto& s) { s.Lamina(), s.MakeCv(), s->Tcv3(s.E(1), s.Cv(1)); },
     [](auto& s) { s->XchgHf(s.E(1)); }, [](auto& s) { s->XchgHf(s.E(1)); }, false},

    {"MPT    KPT    ", none, &Scene::MakePt, [](auto& s) { s.Kill(&kxBasic::Kpt, s.Pt(1)); }},
    {"MPT    KPT    ", none, &Scene::MakeNoPt, [](auto& s) { s.Kill(&kxBasic::Kpt, s.Pt(1)); }},
    {"MCV    KCV    ", none, &Scene::MakeCv, [](auto& s) { s.Kill(&kxBasic::Kcv, s.Cv(1)); }, false},
    {"MCV    KCV    ", none, &Scene::MakeNoCv, [](auto& s) { s.Kill(&kxBasic::Kcv, s.Cv(1)); }},
    {"MSF    KSF    ", none, &Scene::MakeSf, [](auto& s) { s.Kill(&kxBasic::Ksf, s.Sf(1)); }, false},
    {"MSF    KSF    ", none, &Scene::MakeNoSf, [](auto& s) { s.Kill(&kxBasic::Ksf, s.Sf(1)); }},
    {"CPT    UPT    ", TwoPoints, [](auto& s) { s->Cpt(s.Pt(1), s.Pt(2)); }, [](auto& s) { EXPECT_EQ(s->Upt(s.Pt(2)), s.Pt(1)); }},
    {"CCV    UCV    ", TwoCurves, [](auto& s) { s->Ccv(s.Cv(1), s.Cv(2), kxTrue); }, [](auto& s) { kxBool isReversed = kxFalse; EXPECT_EQ(s->Ucv(s.Cv(2), &isReversed), s.Cv(1)); EXPECT_TRUE(isReversed); }, false},
    {"CSF    USF    ", TwoSurfaces, [](auto& s) { s->Csf(s.Sf(1), s.Sf(2), kxTrue); }, [](auto& s) { kxBool isReversed = kxFalse; EXPECT_EQ(s->Usf(s.Sf(2), &isReversed), s.Sf(1)); EXPECT_TRUE(isReversed); }, false},
    {"TPT3   DPT3   ", [](auto& s) { s.Dot(), s.MakePt(); }, [](auto& s) { s->Tpt3(s.V(1), s.Pt(1)); }, [](auto& s) { EXPECT_EQ(s->Dpt3(s.Pt(1)), s.V(1)); }},
    // With data, and to be built on demand.
    {"TCV3   DCV3   ", [](auto& s) { s.Lamina(), s.MakeCv(); }, [](auto& s) { s->Tcv3(s.E(1), s.Cv(1)); }, [](auto& s) { EXPECT_EQ(s->Dcv3(s.Cv(1)), s.E(1)); }, false},
    {"TCV3   DCV3   ", [](auto& s) { s.Lamina(), s.MakeNoCv(); }, [](auto& s) { s->Tcv3(s.E(1), s.Cv(1)); }, [](auto& s) { EXPECT_EQ(s->Dcv3(s.Cv(1)), s.E(1)); }},
    {"TSF3   DSF3   ", [](auto& s) { s.Dot(), s.MakeSf(); }, [](auto& s) { s->Tsf3(s.F(1), s.Sf(1)); }, [](auto& s) { EXPECT_EQ(s->Dsf3(s.Sf(1)), s.F(1)); }, false},
    {"TSF3   DSF3   ", [](auto& s) { s.Dot(), s.MakeNoSf(); }, [](auto& s) { s->Tsf3(s.F(1), s.Sf(1)); }, [](auto& s) { EXPECT_EQ(s->Dsf3(s.Sf(1)), s.F(1)); }},

    {"MSS    KSS    ", none, [](auto& s) { s->Mss(s.model); }, [](auto& s) { s->Kss(s.Ss(1)); }},
    {"MCS    KCS    ", none, [](auto& s) { s->Mcs(s.model); }, [](auto& s) { s->Kcs(s.Cs(1)); }},
    {"TSS    DSS    ", [](auto& s) { s.Dot(), s->Mss(s.model); }, [](auto& s) { s->Tss(s.S(1), s.Ss(1)); }, [](auto& s) { EXPECT_EQ(s->Dss(s.Ss(1)), s.S(1)); }},
    {"TCS    DCS    ", [](auto& s) { s.Dot(), s->Mcs(s.model); }, [](auto& s) { s->Tcs(s.S(1), s.Cs(1)); }, [](auto& s) { EXPECT_EQ(s->Dcs(s.Cs(1)), s.S(1)); }},
    {"TTYSS  DTYSS  ", [](auto& s) { s->Mss(s.model); }, [](auto& s) { s->Ttyss(s.Ss(1), kxSsAll); }, [](auto& s) { EXPECT_EQ(s->Dtyss(s.Ss(1)), 2); }},
    {"TTYCS  DTYCS  ", [](auto& s) { s->Mcs(s.model); }, [](auto& s) { s->Ttycs(s.Cs(1), kxCsBezier); }, [](auto& s) { EXPECT_EQ(s->Dtycs(s.Cs(1)), 1); }},
    // A set goes with its type.
    {"MCS    TTYCS  DTYCS  KCS    ", none, [](auto& s) { s->Ttycs(s->Mcs(s.model), kxCsBezier); }, [](auto& s) { s->Kcs(s.Cs(1)); }},

    {"SETAT  DELAT  ", &Scene::Dot, Numbers, [](auto& s) { s->DelAt(s.F(1), "_$Numbers"); }},
    {"SETAT  DELAT  ", none, [](auto& s) { s->SetAt(s.model, s.Value("_$Numbers", {1})); }, [](auto& s) { s->DelAt(s.model, "_$Numbers"); }},
    {"CHGAT  CHGAT  ", [](auto& s) { s.Dot(), Numbers(s); },
     [](auto& s) { s->ChgAt(s.F(1), s.Value("_$Numbers", {7, 8}), 2, 1); },
     [](auto& s) { s->ChgAt(s.F(1), s.Value("_$Numbers", {3, 0}), 2, -1); }},
    {"SETMAX SETMAX ", &Scene::Dot, [](auto& s) { SetCounters(s, 5); }, [](auto& s) { SetCounters(s, 0); }},
    {"NOP    NOP    ", none, [](auto& s) { s->Nop(1, s.model); }, [](auto& s) { s->Nop(2, s.model); }},

    {"GENGRP DELGRP ", none, [](auto& s) { s->GenGrp(s.model); }, [](auto& s) { s->DelGrp(s.G(1)); }},
    // With the first members of sets and with others, at the end and before one.
    {"ADDGRP RELGRP ", TwoGroups, [](auto& s) { s->AddGrp(s.G(2), s.G(1), nullptr); }, [](auto& s) { s->RelGrp(s.G(2), s.G(1)); }},
    {"ADDGRP RELGRP ", [](auto& s) { Family(s), s->GenGrp(s.model); },
     [](auto& s) { s->AddGrp(s.G(2), s.G(3), s.G(1)); }, [](auto& s) { s->RelGrp(s.G(2), s.G(3)); }},
    {"ADDSHL RELSHL ", [](auto& s) { s.Dot(), s->GenGrp(s.model); },
     [](auto& s) { s->AddShl(s.G(1), s.S(1), nullptr); }, [](auto& s) { s->RelShl(s.G(1), s.S(1)); }},
    {"ADDSHL RELSHL ", [](auto& s) { s.Dot(), s.Dot(), s->GenGrp(s.model), s->AddShl(s.G(1), s.S(1), nullptr); },
     [](auto& s) { s->AddShl(s.G(1), s.S(2), s.S(1)); }, [](auto& s) { s->RelShl(s.G(1), s.S(2)); }},
    {"TRSGRP TRSGRP ", [](auto& s) { s->GenGrp(s.model); },
     [](auto& s) { s->TrsGrp(s.G(1), kxMatrix().Move({1, 2, 3})); }, [](auto& s) { s->TrsGrp(s.G(1), *s.G(1)->MatPC()); }},
    {"TRSGRP TRSGRP ", Turned, [](auto& s) { s->TrsGrp(s.G(1), kxMatrix().Scale(2)); }, [](auto& s) { s->TrsGrp(s.G(1), kxMatrix().Scale(0.5)); }},

    {"MVSHL  MVSHL  ", &Scene::Leaf, [](auto& s) { s->MvShl(s.S(1), {1, 2, 3}); }, [](auto& s) { s->MvShl(s.S(1), {-1, -2, -3}); }},
    {"ROTSHL ROTSHL ", &Scene::Leaf, [](auto& s) { s->RotShl(s.S(1), {0, 0, 0}, {0, 0, 1}, 0); }, [](auto& s) { s->RotShl(s.S(1), {0, 0, 0}, {0, 0, 1}, 0); }},
    {"SCLSHL SCLSHL ", &Scene::Leaf, [](auto& s) { s->SclShl(s.S(1), {1, 2, 3}, 2); }, [](auto& s) { s->SclShl(s.S(1), {1, 2, 3}, 0.5); }},
    {"MIRSHL MIRSHL ", &Scene::Leaf, [](auto& s) { s->MirShl(s.S(1), {1, 2, 3}, {0, 1, 0}); }, [](auto& s) { s->MirShl(s.S(1), {1, 2, 3}, {0, 1, 0}); }},
    {"TRSSHL TRSSHL ", &Scene::Leaf, [](auto& s) { s->TrsShl(s.S(1), kxMatrix().Scale(1, 2, 4)); }, [](auto& s) { s->TrsShl(s.S(1), kxMatrix().Scale(1, 0.5, 0.25)); }},
    {"NEGSHL NEGSHL ", &Scene::Leaf, [](auto& s) { s->NegShl(s.S(1)); }, [](auto& s) { s->NegShl(s.S(1)); }},
    {"NEGSHL NEGSHL ", &Scene::Dot, [](auto& s) { s->NegShl(s.S(1)); }, [](auto& s) { s->NegShl(s.S(1)); }},
    {"SEPSHL MRGSHL ", TwoParts, [](auto& s) { s->SepShl(s.F(3)); }, [](auto& s) { s->MrgShl(s.S(1), s.F(3)); }},
    {"CPYSHL UNISHL ", TwoParts, [](auto& s) { s->CpyShl(s.S(1)); }, [](auto& s) { s->UniShl(s.S(1), s.model->TopShl()); }},

    {"MRKGRP MRKGRP ", TwoGroups, [](auto& s) { s->MrkGrp(s.model->FindGrp(1)); }, [](auto& s) { s->MrkGrp(s.model->FindGrp(2)); }},
    {"MRKSHL MRKSHL ", [](auto& s) { s.Dot(), s.Dot(); }, [](auto& s) { s->MrkShl(s.S(1)); }, [](auto& s) { s->MrkShl(s.S(2)); }},
    {"MRKFC  MRKFC  ", FiveFaces, [](auto& s) { s->MrkFc(s.F(2), kxTrue); }, [](auto& s) { s->MrkFc(s.F(5), kxTrue); }},
    {"MRKED  MRKED  ", FiveFaces, [](auto& s) { s->MrkEd(s.E(2), kxFalse); }, [](auto& s) { s->MrkEd(s.E(8), kxFalse); }},
    {"MRKVX  MRKVX  ", FiveFaces, [](auto& s) { s->MrkVx(s.V(1), kxTrue); }, [](auto& s) { s->MrkVx(s.V(5), kxTrue); }},
    {"MRKLP  MRKLP  ", &Scene::Hole, [](auto& s) { s->MrkLp(s.L(1)); }, [](auto& s) { s->MrkLp(s.L(3)); }},
    {"MRKHFLPMRKHFLP", &Scene::Lamina, [](auto& s) { s->MrkHfLp(s.H(1)); }, [](auto& s) { s->MrkHfLp(s.H(3)); }},
    {"MRKHFVXMRKHFVX", &Scene::Lamina, [](auto& s) { s->MrkHfVx(s.H(1)); }, [](auto& s) { s->MrkHfVx(s.H(4)); }},
    {"MRKPD  MRKPD  ", SharedPoint, [](auto& s) { s->MrkPd(s.Pt(1)); }, [](auto& s) { s->MrkPd(s.Pt(2)); }},
    {"MRKCD  MRKCD  ", SharedCurve, [](auto& s) { s->MrkCd(s.Cv(1)); }, [](auto& s) { s->MrkCd(s.Cv(2)); }, false},
    {"MRKSD  MRKSD  ", SharedSurface, [](auto& s) { s->MrkSd(s.Sf(1)); }, [](auto& s) { s->MrkSd(s.Sf(2)); }, false},
};
// clang-format on

class OperationTest : public WorldTest {
 protected:
  // SetAt and DelAt refuse a name that is not registered, so the rows with attributes depend on
  // this.
  OperationTest() { kx_World->RegAttr(new kxAtInt("_$Numbers")); }

  // Runs a test on each pair, in a model of its own whose history is open.
  template <class Test>
  static void ForPairs(Test test) {
    // The row is taken by reference; its index below is the distance of its address from the start
    // of the table.
    for (const Pair& pair : pairs) {
      // The index, counted from 0, tells rows with the same keywords apart: SVME and JVKE stand in
      // rows 4, 5 and 6.
      SCOPED_TRACE(pair.records + std::string(" of row ") + std::to_string(&pair - pairs));
      // A fresh model for each row lets the IDs begin at 1 again, as the rows expect.
      const Scene scene(NewModel(kxMdlHistory));
      // Must come before prepare, whose operations would otherwise be refused with HstClosed.
      History::Open(scene.model->LcHst());
      // The preparation runs inside Raised too, so an error there is reported with its row instead
      // of ending the whole test unexplained.
      EXPECT_EQ(Raised([&] { pair.prepare(scene), test(pair, scene); }), "");
      // An ASSERT inside the test only leaves its lambda. This check is what stops the walk after
      // the first row that failed.
      if (HasFailure()) return;
    }
  }
  // The same on each operation.
  template <class Test>
  static void ForOperations(Test test) {
    ForPairs([&](const Pair& pair, const Scene& scene) {
      test(pair.make, scene);
      pair.make(scene);
      test(pair.kill, scene);
    });
  }
  // Ends the open step and begins another. Undo and Redo go by such steps, and the records that
  // Keywords reads afterwards are those of the new step alone.
  static void NewStep(const Scene& scene) {
    History::Close(scene.model->LcHst());
    History::Open(scene.model->LcHst());
  }
  static std::string Keywords(const Scene& scene) {
    std::string keywords;
    for (int i = 0; i < scene.Records(); ++i)
      keywords += History::Records(scene.model->LcHst())[i]->OpStr(kxFalse);
    return keywords;
  }
};

// Prepare, make and kill each get a history step of their own. The state after kill is compared
// with the one before make, then the same states are visited again by two undos and two redos.
TEST_F(OperationTest, PairsTakeEachOtherBackAndSoDoesUndo) {
  ForPairs([](const Pair& pair, const Scene& scene) {
    const std::string before = scene.Elements();
    // Cuts off the records of prepare, so that they are neither among the keywords nor taken back
    // by the undos.
    NewStep(scene);
    pair.make(scene);
    const std::string made = scene.Elements();
    // Has to be read before the next NewStep, after which only the records of kill can be seen.
    std::string keywords = Keywords(scene);
    NewStep(scene);
    pair.kill(scene);
    keywords += Keywords(scene);
    EXPECT_EQ(scene.Elements(), before);
    EXPECT_EQ(keywords, pair.records);

    kxHistory* const history = scene.model->LcHst();
    // Ends the step of kill, so that it is a whole step for Undo to take back.
    History::Close(history);
    // The first undo takes back kill, which brings the made state again; the second takes back
    // make. The redos go the same way forward and end where kill ended, in a state equal to the
    // first.
    History::Undo(history);
    EXPECT_EQ(scene.Elements(), made);
    History::Undo(history);
    EXPECT_EQ(scene.Elements(), before);
    History::Redo(history);
    EXPECT_EQ(scene.Elements(), made);
    History::Redo(history);
    EXPECT_EQ(scene.Elements(), before);
  });
}

// An operation that runs out of memory has changed nothing, not even an ID counter; so the next attempt gives
// what the first would have given.
TEST_F(OperationTest, FailedAllocationsLeaveNothing) {
  // Lets the operation fail for want of memory and looks at the model after a failure. In the end
  // the operation has to have gone through, since kill works on what make left and the result is
  // compared with the twin.
  const auto check = [](const Step& operation, const Scene& scene) {
    const std::string before = Dump(scene.model);
    const int records = scene.Records();
    FailEachAllocation([&] { operation(scene); },
                       [&] {
                         // Dump is compared rather than Elements, as the ID counters must be
                         // unchanged as well.
                         EXPECT_EQ(Dump(scene.model), before);
                         EXPECT_EQ(scene.Records(), records);
                       });
  };
  ForPairs([&](const Pair& pair, const Scene& scene) {
    // The twin goes through the same row without failures and shows what the result should be. If
    // a failed attempt had used up an ID, the element made later would have another ID than in the
    // twin.
    const Scene twin(NewModel(kxMdlHistory));
    History::Open(twin.model->LcHst());
    pair.prepare(twin), pair.make(twin), pair.kill(twin);

    // The twin was made and worked on last, so the world is turned back to the model of the scene
    // before its operations run.
    kx_World->MdlOp()->ChgMdl(scene.model);
    check(pair.make, scene);
    check(pair.kill, scene);
    EXPECT_EQ(Dump(scene.model), Dump(twin.model));
  });
}

TEST_F(OperationTest, NeedsAnOpenHistoryOrNone) {
  ForPairs([](const Pair& pair, const Scene& scene) {
    // Make and kill are each refused first and then carried out, so kill finds in its round what
    // make has made.
    for (const Step& operation : {pair.make, pair.kill}) {
      // The history is open on entry, from ForPairs in the first round and from the end of the
      // first round in the second.
      History::Close(scene.model->LcHst());
      const std::string before = Dump(scene.model);
      EXPECT_EQ(Raised([&] { operation(scene); }), "HstClosed");
      EXPECT_EQ(Dump(scene.model), before);
      History::Open(scene.model->LcHst());
      // The same call that was just refused now has to work, which shows that the closed history
      // was the only obstacle.
      operation(scene);
    }
    // A plain model has no history to open, and the same steps must work there without one.
    const Scene plain(NewModel(kxMdlPlain));
    pair.prepare(plain), pair.make(plain), pair.kill(plain);
    EXPECT_EQ(plain.Elements().substr(12), scene.Elements().substr(12));  // after the type of the model
  });
}

// The records, written and read again, make the same model elsewhere and are logged there as they were.
TEST_F(OperationTest, RecordsReplayIntoAnotherModel) {
  // Gives a record as it is stored, with its ending: a newline after text, four zero bytes after
  // binary.
  const auto encode = [](const kxOpData* record, kxBool text) {
    int length = 0;
    // Encode hands over an array, which the unique_ptr frees with delete[].
    const std::unique_ptr<char[]> buffer(record->Encode(text, kxFalse, &length));
    // The length is passed on because a binary record may contain zero bytes, at which a plain C
    // string would end.
    return std::string(buffer.get(), length) + (text ? "\n" : std::string(4, '\0'));
  };
  // Takes the record by value, so that Decode gets a buffer of its own. The kind of record is not
  // known beforehand: each prototype is tried in turn until one can read it, and the result is
  // null if none can.
  const auto decode = [](std::string record, kxBool text) {
    for (int i = 0; i < kxOpData::prototypeCount; ++i) {
      const kxPtr<kxOpData> prototype = kxOpData::Prototype(i);
      int used = 0;
      const kxPtr<kxOpData> read =
          prototype->Decode(2, text, kxFalse, record.data(), static_cast<int>(record.size()), &used);
      if (read) return read;
    }
    return kxPtr<kxOpData>();
  };
  ForPairs([&](const Pair& pair, const Scene& scene) {
    if (!pair.isReadable) return;
    // No new step is begun, so the open step holds the records of prepare, make and kill together.
    // That is why they can be replayed from the first one into an empty model.
    pair.make(scene), pair.kill(scene);
    for (const kxBool text : {kxTrue, kxFalse}) {
      // Text and binary each get an empty model, so that the IDs come out as in the scene.
      const Scene copy(NewModel(kxMdlHistory));
      History::Open(copy.model->LcHst());
      for (int i = 0; i < scene.Records(); ++i) {
        const std::string record = encode(History::Records(scene.model->LcHst())[i], text);
        const kxPtr<kxOpData> read = decode(record, text);
        ASSERT_TRUE(read) << record;
        // Nothing here names the copy. The count of its records below shows that the change was
        // made there, and that each record read logs exactly one.
        read->Redo();
        ASSERT_EQ(copy.Records(), i + 1) << record;
        EXPECT_EQ(encode(History::Records(copy.model->LcHst())[i], text), record);
      }
      EXPECT_EQ(copy.Elements(), scene.Elements());
    }
  });
}

// MrkFc makes a face the head of its ring in one of two ways. From 5 1 2 3 4, swapping 2 with the
// head gives 2 1 5 3 4, whereas without a swap the ring only starts elsewhere: 2 3 4 5 1.
TEST_F(OperationTest, HeadsMayChangePlacesWithTheFormerOnes) {
  const struct {
    int face;
    kxBool swap;
    const char* ring;
  } cases[] = {{5, kxTrue, "51234"},  // as they were made: the newest, then the others, oldest first
               {2, kxFalse, "23451"},
               {1, kxTrue, "15234"},
               {4, kxTrue, "41235"},
               {2, kxTrue, "21534"}};
  for (const auto& [face, swap, expected] : cases) {
    const Scene scene(NewModel(kxMdlPlain));
    FiveFaces(scene);
    // The former head is returned even if the face is the head already, as in the first case.
    EXPECT_EQ(scene->MrkFc(scene.F(face), swap), scene.F(5));
    std::string ring;
    // NextFc gives null after the last face, so the walk does not run round the ring.
    for (const kxFace* f = scene.S(1)->TopFc(); f; f = f->NextFc()) ring += std::to_string(f->ElID());
    EXPECT_EQ(ring, expected);
  }
}

TEST_F(OperationTest, CountersStayAboveTheIDsInUse) {
  const Scene scene(NewModel(kxMdlPlain));
  scene.Lamina();
  // A lamina has 4 halves and 2 vertices. Asking for 3 leaves the counter of halves at 4 and
  // raises that of vertices to 3.
  SetCounters(scene, 3);
  EXPECT_EQ(scene.model->MaxHfID(), 4);
  EXPECT_EQ(scene.model->MaxVxID(), 3);
}

// A plain attribute may replace another one outside a trial; undo does not bring the old one back.
TEST_F(OperationTest, PlainAttributesReplaceEachOther) {
  kx_World->RegAttr(new kxAtInt("_#Plain"));
  const Scene scene(NewModel(kxMdlHistory));
  History::Open(scene.model->LcHst());
  scene.Dot();
  // Keeps Dot out of the step that is undone below; the face must still be there to be asked for
  // its attribute.
  NewStep(scene);
  // Both values are set within one step. For _$Numbers the second call would be refused, because
  // undo could not restore the first value.
  for (const int value : {1, 2})
    EXPECT_STREQ(scene->SetAt(scene.F(1), scene.Value("_#Plain", {value})), "_#Plain");
  EXPECT_EQ(*static_cast<const int*>(scene.F(1)->GetAttr("_#Plain")->AtData()), 2);
  History::Close(scene.model->LcHst());
  History::Undo(scene.model->LcHst());
  // One undo takes back both calls, and the attribute is gone rather than back at 1.
  EXPECT_FALSE(scene.F(1)->GetAttr("_#Plain"));
  History::Redo(scene.model->LcHst());
  EXPECT_EQ(*static_cast<const int*>(scene.F(1)->GetAttr("_#Plain")->AtData()), 2);
}

// Hundreds of makes and moved heads, one upon the other, are taken back one by one.
TEST_F(OperationTest, NestedPairsTakeEachOtherBack) {
  // The model is plain, so there is no undo to lean on: each change is taken back by its
  // counterpart alone.
  const Scene s(NewModel(kxMdlPlain));
  kxBasic* const basic = s.basic;
  // The seed is fixed and the numbers of mt19937 are laid down by the standard. Together with the
  // plain remainder below, in place of a library distribution, this gives the same steps
  // everywhere.
  std::mt19937 random(7);
  const auto below = [&](int n) { return static_cast<int>(random() % static_cast<unsigned>(n)); };
  // A change that was made: the elements as they were before it, and the call that takes it back.
  struct Done {
    std::string before;
    std::function<void()> takeBack;
  };
  std::vector<Done> all;
  std::string before;
  // Called once a change has been made. In calls such as done([=, former = basic->MrkLp(loop)]
  // ...) the change happens while the argument is being built, so it is already in the text read
  // here.
  const auto done = [&](std::function<void()> takeBack) {
    std::string now = s.Elements();
    if (now == before) return;  // it was the head already
    all.push_back({std::exchange(before, now), std::move(takeBack)});
  };
  // Makes a half the first of its loop and the half of its vertex, as several makes demand. Each
  // of the two changes is noted by itself.
  const auto heads = [&](kxHalf* h) {
    done([=, former = basic->MrkHfLp(h)] { basic->MrkHfLp(former); });
    done([=, former = basic->MrkHfVx(h)] { basic->MrkHfVx(former); });
  };

  for (int i = 0; i < 4; ++i) s.Dot();
  // The 12 rounds go over the 4 shells in turn. Each hangs a new edge on the outer loop and kills
  // it again with Kemr, which leaves its far vertex as a ring, three in each shell.
  for (int i = 0; i < 12; ++i) {  // rings to start with
    kxHalf* const h = s.S(1 + i % 4)->TopFc()->OutLp()->LpHf();
    basic->MrkHfVx(h), basic->Mev(h);
    kxEdge* const edge = h->HfVx()->VxShl()->TopEd();
    basic->MrkHfLp(edge->LfHf()), basic->Kemr(edge->LfHf(), edge->RtHf());
  }
  // Read only now, so that taking back ends with the rings in place.
  before = s.Elements();
  // A round may note up to eight changes, as case 3 can, or none at all, so the list may end a
  // little longer than 600.
  while (all.size() < 600) {
    // Kemr has left gaps among the IDs, hence the test for null.
    kxHalf* h = s.H(1 + below(s.model->MaxHfID()));
    if (!h) continue;
    kxShell* const shell = h->HfVx()->VxShl();
    // Read before the change, since a loop may be on another face afterwards and has to find its
    // way back.
    kxFace* const face = h->HfLp()->LpFc();
    // Looks up the edge only when called. The changes are taken back in reverse order, so by then
    // the newest edge of the shell is again the one that this round made.
    const auto newest = [=] { return shell->TopEd(); };
    switch (below(9)) {
      case 0:
        heads(h), basic->Mev(h);
        done([=] { basic->Kev(newest()->RtHf()); });
        break;
      case 1:
        if (!h->HfEd()) break;
        // Mve refuses the right half, so the left one of the same edge is used.
        h = h->HfEd()->LfHf();
        heads(h), basic->Mve(h);
        done([=] { basic->Kve(newest()->RtHf()); });
        break;
      case 2: {
        kxHalf* to = h;
        // The next half of the mate starts at the same vertex, so this turns round the vertex up
        // to three times; Svme refuses halves of two vertices. The half of a lone vertex has no
        // edge to turn on.
        for (int i = below(4); i > 0 && to->HfEd(); --i) to = to->MateHf()->NextHf();
        heads(h), basic->Svme(h, to);
        done([=] { basic->Jvke(newest()->RtHf(), newest()->LfHf()); });
        break;
      }
      case 3: {
        kxHalf* to = h;
        for (int i = below(6); i > 0; --i) to = to->NextHf();
        // Both halves have to be the half of their vertex, and h also the first of the loop.
        // Treating the second half takes that place from h, hence the third call.
        heads(h), heads(to), heads(h);
        // If both start at one vertex, only one can be its half, and Mef wants that to be the
        // second.
        if (h->HfVx() == to->HfVx()) done([=, former = basic->MrkHfVx(to)] { basic->MrkHfVx(former); });
        basic->Mef(h, to);
        done([=] { basic->Kef(newest()->LfHf(), newest()->RtHf()); });
        break;
      }
      case 4: {
        kxLoop* const loop = h->HfLp();
        if (face->OutLp() == loop) break;
        // Mfkrh takes only the newest loop of the face.
        done([=, former = basic->MrkLp(loop)] { basic->MrkLp(former); });
        basic->Mfkrh(loop);
        done([=] { basic->Kfmrh(face, loop); });
        break;
      }
      case 5: {
        kxLoop* const loop = h->HfLp();
        done([=, former = basic->MrkLp(loop)] { basic->MrkLp(former); });
        kxLoop* former = nullptr;
        // An outer loop cannot go to another face, so it stays on its own, where nothing changes.
        // A ring goes to the newest face, which may be the one it is on; there it becomes the
        // outer loop.
        kxFace* const target = face->OutLp() == loop ? face : shell->TopFc();
        basic->RingMv(loop, target, &former);
        // After a change within one face, it is the former outer loop that has to be moved to
        // restore the order. The value is captured after RingMv has set it.
        done([=] { basic->RingMv(former, face, nullptr); });
        break;
      }
      case 6:
        done([=, former = basic->MrkFc(face, kxTrue)] { basic->MrkFc(former, kxTrue); });
        break;
      case 7:
        done([=, former = basic->MrkVx(h->HfVx(), kxTrue)] { basic->MrkVx(former, kxTrue); });
        break;
      case 8:
        if (kxEdge* const edge = h->HfEd())
          done([=, former = basic->MrkEd(edge, kxTrue)] { basic->MrkEd(former, kxTrue); });
        break;
    }
  }
  EXPECT_NE(s.model->IsValid(), kxStatInvalid);
  // The entry is popped only after the check, which still needs its text.
  for (; !all.empty(); all.pop_back()) {
    all.back().takeBack();
    ASSERT_EQ(s.Elements(), all.back().before) << all.size();
  }
}

}  // namespace
