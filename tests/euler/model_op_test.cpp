// The operators on models and attributes: what they refuse, and what they do beside the basic operations.
#include <gtest/gtest.h>

#include <cmath>
#include <functional>
#include <sstream>
#include <string>
#include <vector>

#include "basic/kxBasic.h"
#include "element/kxAtData.h"
#include "element/kxAtNames.h"
#include "euler/kxEuler0.h"
#include "history/kxHistory.h"
#include "history/kxHstOp.h"
#include "support/by_hand.h"
#include "support/dump.h"
#include "support/failing_heap.h"
#include "support/raised.h"
#include "support/scratch_folder.h"
#include "support/world.h"

using ByHand = kxTestAccess::ByHand;

// Reads the records of the node at which the history of the model stands. The model must have a
// history, since no pointer on the way is tested.
struct kxTestAccess::Logger {
  static const kxOpList& Records(const kxModel* model) { return model->history_->current_->records_; }
};

namespace {

kxPtr<kxAtData> Value(const char* name, int number) {
  const kxPtr<kxAtData> value = new kxAtInt(name);
  value->SetData(&number, 1);
  return value;
}
// 0 stands for no value, so the tests use numbers from 1 on.
int Number(const kxAtData* value) { return value ? *static_cast<const int*>(value->AtData()) : 0; }

// Each test starts with two models of the same content, logged with a history and plain without.
// Check takes the state of the whole world, runs a call that must raise a given error, and
// compares the state again. As a refused call changes nothing, the calls of one list do not
// disturb each other.
class ModelOpTest : public WorldTest {
 protected:
  ModelOpTest() {
    // The start of a name limits where it may go: below, F$Faces is refused for a vertex and
    // W$Worlds for a face, while _$Any is taken by a model, a group, a shell, a face and a loop.
    for (const char* name : {"_$Any", "F$Faces", "W$Worlds", "_#Plain"}) kx_World->RegAttr(new kxAtInt(name));
  }

  // A model with a shell and a group.
  static kxModel* Filled(kxMdlType type) {
    kxModel* const model = NewModel(kxMdlPlain);
    ByHand::Give<kxCvSeq>(ByHand::Lamina(model, {{0, 0, 0}, {1, 0, 0}, {0, 1, 0}}), 1);
    ByHand::Link(ByHand::Make<kxGroup>(model), model->TopShl());
    // The history comes last, so it starts without steps, and an undo cannot take the content
    // away.
    if (type == kxMdlHistory) kx_World->Basic()->SetHst(model);
    return model;
  }
  // Counts back from the current node to the root, which is not counted itself. The model must
  // have a history.
  static int Steps(const kxModel* model) {
    int steps = 0;
    for (const kxNode* node = model->LcHst()->CtNode(); node->PrNode(); node = node->PrNode()) ++steps;
    return steps;
  }
  void Step() {  // one that can be undone
    op->LcOpen(logged, kxFalse, 0);
    kx_World->Basic()->GenGrp(logged);
    op->LcClose(logged, nullptr);
  }
  // The IDs of the models are written beside the dumps, because the dump of a copy equals that of
  // its original and could not tell them apart.
  static std::string State() {
    std::ostringstream state;
    state << "current " << (kx_World->CurMdl() ? kx_World->CurMdl()->ElID() : 0);
    for (const kxModel* model : kx_World->AllMdl()) {
      state << '\n' << model->ElID() << ' ' << Dump(model);
      if (model->LcHst()) state << "steps " << Steps(model);
    }
    return state.str();
  }

  struct Refusal {
    const char* error;
    std::function<void()> call;
  };
  static void Check(const std::vector<Refusal>& refusals) {
    for (const Refusal& refusal : refusals) {
      // The loop has no index, so the distance from the first entry tells which refusal failed.
      SCOPED_TRACE(&refusal - refusals.data());
      const std::string before = State();
      EXPECT_EQ(Raised(refusal.call), refusal.error);
      EXPECT_EQ(State(), before);
    }
  }

  kxEuler* const euler = kx_World->Euler();
  kxHstOp* const op = kx_World->HstOp();
  // The order of these two matters: plain is made last, so it is the current model when a test
  // begins.
  kxModel* const logged = Filled(kxMdlHistory);
  kxModel* const plain = Filled(kxMdlPlain);
};

TEST_F(ModelOpTest, ModelOperatorsRefuse) {
  Step();
  const kxArray<kxShell*> others(1), none(1);
  others[0] = logged->TopShl();
  euler->ChgTol(plain, 0.01);
  // The tolerance may be from Eps1 to 0.1, both included as the next test shows, and may not
  // shrink: 0.009 lies in that range, but plain already has 0.01. In the lists of shells, others
  // holds one of another model, and none holds a null pointer.
  Check({
      {"Assert", [&] { euler->DelMdl(nullptr, nullptr); }},
      {"Assert", [&] { euler->CpyMdl(nullptr); }},
      {"Assert", [&] { euler->CpyMdl(nullptr, others); }},
      {"Assert", [&] { euler->CpyMdl(plain, none); }},
      {"InvEuler", [&] { euler->CpyMdl(plain, others); }},
      {"Assert", [&] { euler->SetHst(nullptr); }},
      {"InvEuler", [&] { euler->SetHst(logged); }},
      {"Assert", [&] { euler->ClrHst(nullptr); }},
      {"InvEuler", [&] { euler->ClrHst(plain); }},
      {"Assert", [&] { euler->NumMdl(nullptr, 0, 0, 0, 0, 0, 0); }},
      {"Assert", [&] { euler->NumMdl(logged, 2, 0, 0, 0, 0, 0); }},
      {"Assert", [&] { euler->NumMdl(logged, 0, 0, 0, 0, 0, 1); }},
      {"Assert", [&] { euler->NumMdl(logged, 1, 0, -1, 0, 0, 0); }},
      {"Assert", [&] { euler->ChgTol(nullptr, 0.01); }},
      {"InvEuler", [&] { euler->ChgTol(logged, kx_Eps->Eps1() / 2); }},
      {"InvEuler", [&] { euler->ChgTol(logged, std::nextafter(0.1, 1)); }},
      {"InvEuler", [&] { euler->ChgTol(logged, std::nan("")); }},
      {"InvEuler", [&] { euler->ChgTol(plain, 0.009); }},
      {"Assert", [&] { kx_World->MdlOp()->GenMdl(nullptr, kxMdlPlain); }},
      {"InvWorld", [&] { kx_World->MdlOp()->GenMdl(plain, kxMdlPlain); }},
      {"Assert", [&] { kx_World->MdlOp()->DelMdl(nullptr, nullptr); }},
  });
  // While an operation is open, its records stay.
  op->LcOpen(logged, kxFalse, 0);
  Check({
      {"HstOpened", [&] { euler->ClrHst(logged); }},
      {"HstOpened", [&] { euler->ChgTol(logged, 0.01); }},
      {"HstOpened", [&] { euler->NumMdl(logged, 0, 0, 0, 0, 0, 0); }},
  });
  op->LcClose(logged, nullptr);
}

TEST_F(ModelOpTest, AToleranceOnlyGrowsAndStartsTheHistoryAnew) {
  Step();
  const double former = logged->MdlTol();
  // ChgTol returns the value it replaces. The same value again leaves the step in place; a larger
  // one drops it, and the undo then finds itself at the root.
  EXPECT_EQ(euler->ChgTol(logged, former), former);
  EXPECT_EQ(Steps(logged), 1);
  EXPECT_EQ(euler->ChgTol(logged, 0.01), former);
  EXPECT_EQ(logged->MdlType(), kxMdlHistory);
  EXPECT_EQ(Raised([&] { op->LcUndo(logged); }), "HstRootNode");
  EXPECT_EQ(euler->ChgTol(logged, 0.1), 0.01);
  EXPECT_EQ(euler->ChgTol(plain, kx_Eps->Eps1()), former);
  EXPECT_EQ(plain->LcHst(), nullptr);
}

TEST_F(ModelOpTest, NumberingStartsTheHistoryAnew) {
  Step();
  euler->NumMdl(logged, 0, 0, 0, 0, 0, 0);
  EXPECT_TRUE(logged->TopShl()->GetAttr(KX_ATNM_X_SYSIDS));
  EXPECT_EQ(kx_World->CurMdl(), plain);
  EXPECT_EQ(Steps(logged), 0);
  const std::string saved = Dump(logged);
  // A second numbering, with 1 as its first flag, must leave the dump as the first one made it.
  euler->NumMdl(logged, 1, 0, 0, 0, 0, 0);
  EXPECT_EQ(Dump(logged), saved);
}

TEST_F(ModelOpTest, ModelsAreCopiedDeletedAndAllRemoved) {
  const kxArray<kxShell*> shells = logged->AllShl();
  const std::string state = Dump(logged);
  EXPECT_EQ(Dump(euler->CpyMdl(logged)), state);
  EXPECT_EQ(Dump(euler->CpyMdl(logged, shells)), state);
  EXPECT_EQ(Dump(kx_World->MdlOp()->CpyMdl(logged)), state);

  kxMdlType type = kxMdlPlain;
  euler->DelMdl(logged, &type);
  EXPECT_EQ(type, kxMdlHistory);
  EXPECT_EQ(kx_World->MdlOp()->DelMdl(plain, nullptr), kx_World);
  EXPECT_EQ(kx_World->CurMdl(), nullptr);
  // The three copies are still there and go now. The second call has nothing left to remove and
  // must pass as well.
  kx_World->MdlOp()->InitWld();
  EXPECT_EQ(kx_World->TopMdl(), nullptr);
  kx_World->MdlOp()->InitWld();
}

TEST_F(ModelOpTest, AttributeOperatorsRefuse) {
  kxShell* const shell = plain->TopShl();
  kxFace* const face = shell->TopFc();
  kxVertex* const vertex = shell->TopVx();
  euler->SetAt(face, Value("_$Any", 1));
  ByHand::Cover(face, kxSurface().Plane(kxVector(0, 0, 0), kxVector(0, 0, 1)));
  kxVertex* const unknown = kxTestAccess::New<kxVertex>(shell);  // without an ID
  // A name that is not registered gives InvEuler from SetAt and ChgAt but Assert from DelAt. A
  // registered one that the face lacks makes DelAt return null, as the next test shows, while
  // ChgAt needs a value that it can change.
  std::vector<Refusal> refusals = {
      {"Assert", [&] { euler->Nop(0); }},
      {"Assert", [&] { euler->Nop(-1); }},
      {"Assert", [&] { euler->SetAt(face, nullptr); }},
      {"InvEuler", [&] { euler->SetAt(face, Value("_$Other", 2)); }},
      {"InvEuler", [&] { euler->SetAt(vertex, Value("F$Faces", 2)); }},
      {"InvEuler", [&] { euler->SetAt(face, Value("W$Worlds", 2)); }},
      {"InvEuler", [&] { euler->SetAt(face, Value("_#Plain", 2)); }},  // there is no history to log it
      {"InvEuler", [&] { euler->ChgAt(face, Value("_$Other", 2), 0, 0); }},
      {"Assert", [&] { euler->ChgAt(vertex, Value("_$Any", 2), 0, 0); }},  // it has none
      {"Assert", [&] { euler->DelAt(face, "_$Other"); }},
  };
  // logged and its parts are refused because plain is the current model. After ChgMdl below, SetAt
  // on logged gets past this test and stops at HstClosed, for want of an open operation.
  const std::vector<kxElem*> elements = {nullptr, unknown, kx_World, logged, logged->TopShl()->TopFc(),
                                         logged->LcHst(), logged->LcHst()->CtNode(),
                                         // Geometry has the attributes of what carries it.
                                         shell->ShlGm(), face->FcSf(), face->FcSf()->SfData(),
                                         shell->TopEd()->EdCv(), vertex->VxPt(), vertex->VxPt()->PtData()};
  for (kxElem* element : elements) {
    refusals.push_back({"Assert", [=, this] { euler->SetAt(element, Value("_$Any", 2)); }});
    refusals.push_back({"Assert", [=, this] { euler->ChgAt(element, Value("_$Any", 2), 0, 0); }});
    refusals.push_back({"Assert", [=, this] { euler->DelAt(element, "_$Any"); }});
  }
  Check(refusals);
  kxTestAccess::Delete(unknown);

  euler->ChgMdl(logged);
  Check({{"HstClosed", [&] { euler->SetAt(logged, Value("_$Any", 2)); }},
         {"HstClosed", [&] { euler->Nop(1); }}});
  euler->ChgMdl(nullptr);
  Check({{"Assert", [&] { euler->Nop(1); }}});
}

TEST_F(ModelOpTest, AttributesAreReplacedAndLogged) {
  euler->ChgMdl(logged);
  kxFace* const face = logged->TopShl()->TopFc();
  const auto records = [&] {
    std::string keywords;
    const kxOpList& list = kxTestAccess::Logger::Records(logged);
    for (int i = 0; i < list.Size(); ++i) keywords += list[i]->OpStr(kxFalse);
    return keywords;
  };
  const std::string before = Dump(logged);
  op->LcOpen(logged, kxFalse, 0);
  // A replacement is logged as a deletion and a setting, a change as one record, and the deletion
  // of what is absent not at all. The calls return the value that was there before, or null.
  EXPECT_EQ(euler->SetAt(face, Value("F$Faces", 1)), nullptr);
  EXPECT_EQ(records(), "SETAT  ");
  EXPECT_EQ(Number(euler->SetAt(face, Value("F$Faces", 2))), 1);
  EXPECT_EQ(records(), "SETAT  DELAT  SETAT  ");
  EXPECT_EQ(Number(euler->ChgAt(face, Value("F$Faces", 3), 0, 0)), 2);
  EXPECT_EQ(Number(euler->DelAt(face, "F$Faces")), 3);
  EXPECT_EQ(euler->DelAt(face, "F$Faces"), nullptr);
  EXPECT_EQ(records(), "SETAT  DELAT  SETAT  CHGAT  DELAT  ");
  for (kxElem* element :
       std::initializer_list<kxElem*>{logged, logged->TopGrp(), logged->TopShl(), face->OutLp()})
    euler->SetAt(element, Value("_$Any", 4));
  op->LcClose(logged, nullptr);
  // One undo takes back what was done since LcOpen, on all five elements.
  op->LcUndo(logged);
  EXPECT_EQ(Dump(logged), before);
}

// The record of a change has room for 15 characters, without blanks at the end.
TEST_F(ModelOpTest, ValuesChangeUnderAnyName) {
  euler->ChgMdl(logged);
  kxShell* const shell = logged->TopShl();
  const auto step = [&](auto edit) { op->LcOpen(logged, kxTrue, 0), edit(), op->LcClose(logged, nullptr); };
  const ScratchFolder folder;
  // 15 characters just fit and 16 do not. The last name ends with a blank, which the record would
  // lose.
  for (const char* name :
       {"S$Fifteen chars", "S$Sixteen chars.", "S$A name of many characters", "S$Blank "}) {
    SCOPED_TRACE(name);
    kx_World->RegAttr(new kxAtInt(name));
    const int values[] = {1, 2, 3};
    const kxPtr<kxAtData> three = new kxAtInt(name);
    three->SetData(values, 3);
    step([&] { shell->SetAttr(three, 0); });
    // Entry 1 of {1, 2, 3} becomes 7, and the size changes by delta: with 2 there are 5 entries,
    // with -1 only 2. ChgAttr returns the former entry, which is 2. The undo at the end restores
    // the three values for the next delta.
    for (const int delta : {0, 2, -1}) {
      const std::string before = Dump(logged);
      step([&] { EXPECT_EQ(Number(shell->ChgAttr(Value(name, 7), 1, delta, 0)), 2); });
      const kxPtr<kxAtData> changed = shell->GetAttr(name);
      EXPECT_EQ(changed->AtSize(), 3 + delta);
      EXPECT_EQ(static_cast<const int*>(changed->AtData())[1], 7);
      EXPECT_EQ(Raised([&] { euler->WrMdl(logged, (folder / "steps").c_str(), kxFalse, kxTrue, kxTrue); }),
                "");
      op->LcUndo(logged);
      EXPECT_EQ(Dump(logged), before);
    }
  }
}

TEST_F(ModelOpTest, AReplacementWithoutMemoryKeepsTheValue) {
  kxFace* const face = plain->TopShl()->TopFc();
  euler->SetAt(face, Value("_$Any", 1));
  // Made outside the call, so that only allocations during SetAt fail. plain has no history from
  // which the old value could be restored, so SetAt itself must not lose it.
  const kxPtr<kxAtData> value = Value("_$Any", 2);
  FailEachAllocation([&] { euler->SetAt(face, value); },
                     [&] { EXPECT_EQ(Number(face->GetAttr("_$Any")), 1); });
  EXPECT_EQ(Number(face->GetAttr("_$Any")), 2);
}

}  // namespace
