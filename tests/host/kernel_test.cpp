// The whole kernel at random, from a fixed seed: models of all kinds are made, edited, undone, redone, copied
// and deleted, several at a time. --gtest_random_seed takes another seed.
#include <gtest/gtest.h>

#include <algorithm>
#include <memory>
#include <string>
#include <vector>

#include "basic/kxBasic.h"
#include "curve/kxCurve.h"
#include "euler/kxEuler.h"
#include "history/kxHistory.h"
#include "history/kxHstOp.h"
#include "mesh/kxPolygon.h"
#include "mesh/kxPolyln.h"
#include "support/access.h"
#include "support/dump.h"
#include "support/failing_heap.h"
#include "support/random_edit.h"
#include "support/world.h"
#include "surface/kxSurface.h"

namespace {

std::string Text(const NIMError& e) {
  return std::string(e.GetMsgId()) + " " + e.GetSourceFileName() + ":" +
         std::to_string(e.GetSourceLineNumber());
}

// Models in this mode keep the curves and surfaces that are built on demand until their shape changes.
constexpr kxWldMode keepBuilt{3};

struct Marked {
  int number;
  std::string dump;
};

// A model under test, with all that it has to give back.
struct Solid {
  kxModel* model;
  bool plain;  // whether it has plain attributes: then every operation logs them, or none can be taken back
  std::vector<std::string> states;  // the dump in each node of its history; of a model without, just one
  std::size_t at = 0;
  std::string now;  // the last dump
  int mode = 0;     // of the open operation
  std::vector<Marked> marks;

  Solid(kxModel* model, bool plain) : model(model), plain(plain) { Restart(); }

  kxHistory* History() const { return model->LcHst(); }
  kxHstStat Stat() const { return History() ? History()->HstStat() : kxHstClosed; }
  void Restart() {
    states = {now = Dump(model)};
    at = 0;
  }
};

class Drive {
 public:
  // With failures, an allocation fails now and then. What was refused for lack of memory has changed nothing,
  // or is taken back by cancelling the operation; a replay goes on when it is called again.
  Drive(unsigned seed, bool withFailures) : edit_(seed), withFailures_(withFailures) {}

  void Step() {
    if (solids_.size() < 2 || (solids_.size() < 5 && Below(40) == 0)) return Generate();
    const std::size_t i = static_cast<std::size_t>(Below(static_cast<int>(solids_.size())));
    Solid& solid = *solids_[i];
    // The work on one model leaves the others alone, whichever is current.
    kxModel* const current = solids_[Below(static_cast<int>(solids_.size()))]->model;
    op_ = kx_World->HstOp();
    kx_World->MdlOp()->ChgMdl(current);
    const std::size_t count = solids_.size();
    if (Below(8) == 0) {
      Draw(solid);
    } else {
      solid.Stat() == kxHstOpen ? Continue(solid) : Start(solid);
    }
    if (solids_.size() >= count) {
      EXPECT_EQ(kx_World->CurMdl(), current);
    }
    Check();
  }

  RandomEdit edit_;

 private:
  int Below(int n) { return edit_.Below(n); }

  // Of operations of every size, some will fail.
  void FailSoon() { FailingHeap::Shared().FailAt(1 + Below(1 << Below(12))); }

  // False when memory ran out.
  template <class Call>
  bool Try(Call call) {
    FailingHeap& heap = FailingHeap::Shared();
    const int failures = heap.Failures();
    if (withFailures_ && Below(3) == 0) FailSoon();
    bool hasMemory = true;
    try {
      call();
    } catch (const NIMError& e) {
      heap.FailAt(0);
      hasMemory = heap.Failures() == failures;
      if (hasMemory) {  // the last check of an operation, which is done, asks for all geometry
        EXPECT_TRUE(kx_World->IsValid() == kxStatIncomplete &&
                    std::string(e.GetSourceFileName()) == "euler/kxHstOp0.cpp")
            << Text(e);
      } else {
        EXPECT_STREQ(e.GetMsgId(), "NIMOKBErrNoMemory_ERR_0000") << Text(e);
      }
    }
    heap.FailAt(0);
    return hasMemory;
  }

  void Check() {
    try {
      const kxStat whole = kx_World->IsValid();
      EXPECT_NE(whole, kxStatInvalid);
      EXPECT_EQ(kx_World->IsStillValid(), whole);
    } catch (const NIMError& e) {
      ADD_FAILURE() << Text(e);
    }
    for (const auto& solid : solids_) ASSERT_EQ(Dump(solid->model), solid->now);
  }

  // Draws a model. The curves and surfaces that are built for it go again, unless the model keeps them.
  void Draw(Solid& solid) {
    const auto ignore = [](auto call) {
      try {
        call();
      } catch (const NIMError&) {  // not all is there to be measured
      }
    };
    Try([&] {
      for (const kxShell* shell : solid.model->AllShl()) {
        ignore([&] { shell->BndBox(kxBoxWhole); });
        for (const kxEdge* edge = shell->TopEd(); edge; edge = edge->NextEd())
          if (edge->EdCv()) edge->EdCv()->Polyline(kxTsFull, 8, 0.1, 0);
        for (const kxFace* face = shell->TopFc(); face; face = face->NextFc())
          if (face->FcSf()) face->FcSf()->Polygon(kxTrue, kxTriAny, kxExtNone, kxTsFull, 8, 0.1, 0);
      }
    });
    if (solid.model->GetMode(keepBuilt)) return;
    for (kxCurve* curve = solid.model->Top3Cv(); curve; curve = curve->MdlNext())
      EXPECT_FALSE(curve->TstAuto() && kxTestAccess::Data(curve));
    for (kxSurface* surface = solid.model->Top3Sf(); surface; surface = surface->MdlNext())
      EXPECT_FALSE(surface->TstAuto() && kxTestAccess::Data(surface));
  }

  void Generate() {
    kxModel* model = nullptr;
    const kxMdlType type = Below(3) ? kxMdlHistory : kxMdlPlain;
    if (!Try([&] { model = kx_World->MdlOp()->GenMdl(kx_World, type); })) return;
    if (Below(3) == 0) model->SetMode(keepBuilt, kxTrue);
    Add(model, Below(2) != 0);
  }
  void Add(kxModel* model, bool plain) { solids_.push_back(std::make_unique<Solid>(model, plain)); }

  void Delete(Solid& solid) {
    if (!Try([&] { kx_World->MdlOp()->DelMdl(solid.model, nullptr); })) {
      const CalmHeap calm;
      kx_World->MdlOp()->DelMdl(solid.model, nullptr);
    }
    std::erase_if(solids_, [&](const auto& other) { return other.get() == &solid; });
  }

  // The same for a replay: one that ran out of memory goes on from there.
  template <class Call>
  void Replay(Call call) {
    if (Try(call)) return;
    const CalmHeap calm;
    Try(call);
  }

  // Edits the solid, which then is the current model.
  void Edit(Solid& solid) {
    kxModel* const former = kx_World->MdlOp()->ChgMdl(solid.model);
    edit_.plainAttributes = solid.plain;
    for (int i = Below(20); i > 0 && !testing::Test::HasFailure(); --i) {
      if (withFailures_ && Below(3) == 0) FailSoon();
      edit_();
      FailingHeap::Shared().FailAt(0);
    }
    solid.now = Dump(solid.model);
    kx_World->MdlOp()->ChgMdl(former);
  }

  // A solid without an open operation.
  void Start(Solid& solid) {
    kxModel* const model = solid.model;
    const bool isLogged = solid.History() != nullptr;
    switch (Below(16)) {
      case 0:
        if (solids_.size() > 2 && Below(4) == 0) Delete(solid);
        return;
      case 1:
        if (solids_.size() < 5) Copy(solid);
        return;
      case 2:
        if (Below(3) == 0) Change(solid);
        return;
      case 3:
        if (!isLogged || Below(4) != 0) return;
        if (!Try([&] { op_->LcPrune(model, kxTrue, 3); })) return;
        if (solid.at > 3) {
          solid.states.erase(solid.states.begin(),
                             solid.states.begin() + static_cast<std::ptrdiff_t>(solid.at - 3));
          solid.at = 3;
        }
        return;
      case 4:
      case 5:
      case 6:
        return Move(solid, -1);
      case 7:
      case 8:
        return Move(solid, 1);
      case 9:  // goes on with the last operation
        if (!isLogged || solid.at == 0 || solid.plain || withFailures_) return;
        if (Try([&] { op_->LcReopen(model); })) solid.states.resize(solid.at--), solid.mode = 0;
        return;
      default:
        if (!isLogged && solid.plain) {
          Edit(solid);
          solid.Restart();
          return;
        }
        Open(solid);
    }
  }

  void Open(Solid& solid) {
    const int trial = solid.History() && Below(4) == 0 ? 2 : 0;
    const int mode = trial ? trial : solid.plain;
    const kxBool cancellable = mode || withFailures_ || !solid.History() || Below(2);
    const bool isOpen = Try([&] { op_->LcOpen(solid.model, cancellable, mode); });
    if (!isOpen && solid.Stat() == kxHstOpen) return Cancel(solid);
    solid.mode = mode;
    solid.now = Dump(solid.model);  // a temporary history shows
  }

  // A solid within an operation.
  void Continue(Solid& solid) {
    const int choice = Below(12);
    if (choice == 0) return Close(solid);
    if (choice == 1 && solid.History()->IsCanc()) return Cancel(solid);
    if (choice > 4) return Edit(solid);

    kxModel* const former = kx_World->MdlOp()->ChgMdl(solid.model);
    std::vector<Marked>& marks = solid.marks;
    if (choice == 2) {
      int number = 0;
      if (Try([&] { number = op_->LcMark(); })) marks.push_back({number, solid.now});
    } else if (!marks.empty()) {
      const std::size_t i = static_cast<std::size_t>(Below(static_cast<int>(marks.size())));
      if (choice == 3) {
        if (Try([&] { op_->LcUnmark(marks[i].number); }))
          marks.erase(marks.begin() + static_cast<std::ptrdiff_t>(i));
      } else {
        Replay([&] { op_->LcRetry(marks[i].number); });
        solid.now = Dump(solid.model);
        EXPECT_EQ(WithoutCounters(solid.now), WithoutCounters(marks[i].dump));
        marks.resize(i);
      }
    }
    kx_World->MdlOp()->ChgMdl(former);
  }

  void Close(Solid& solid) {
    const bool isLogged = !solid.History()->IsTemp();
    Try([&] { op_->LcClose(solid.model, nullptr); });
    if (solid.Stat() == kxHstOpen) return Cancel(solid);
    solid.marks.clear();
    solid.now = Dump(solid.model);
    if (solid.mode == 2) {
      EXPECT_EQ(WithoutCounters(solid.now), WithoutCounters(solid.states[solid.at]));
    } else if (isLogged) {
      solid.states.resize(++solid.at);
      solid.states.push_back(solid.now);
    } else {
      solid.states = {solid.now};
    }
  }

  void Cancel(Solid& solid) {
    Replay([&] { op_->LcCancel(solid.model); });
    solid.marks.clear();
    solid.now = Dump(solid.model);
    EXPECT_EQ(solid.now, solid.states[solid.at]);
  }

  // Undoes or redoes some steps.
  void Move(Solid& solid, int direction) {
    if (!solid.History()) return;
    for (int i = Below(4); i > 0; --i) {
      const std::size_t next = solid.at + static_cast<std::size_t>(direction);
      if (next >= solid.states.size()) return;
      Replay([&] { direction < 0 ? op_->LcUndo(solid.model) : op_->LcRedo(solid.model); });
      solid.at = next;
      solid.now = Dump(solid.model);
      ASSERT_EQ(solid.now, solid.states[solid.at]);
    }
  }

  void Copy(Solid& solid) {
    kxModel* copy = nullptr;
    if (Try([&] { copy = kx_World->MdlOp()->CpyMdl(solid.model); })) Add(copy, solid.plain);
  }

  // Shells that no file can hold are refused.
  void Number(Solid& solid) {
    bool isDone = false;
    Try([&] {
      try {
        kx_World->Basic()->NumMdl(solid.model, 0, 0, 0, 0, 0, 0);
        isDone = true;
      } catch (const NIMError&) {
      }
    });
    if (!isDone) {
      EXPECT_EQ(Dump(solid.model), solid.now);
    }
  }

  // What can't be undone: the history starts anew.
  void Change(Solid& solid) {
    kxModel* const model = solid.model;
    kxEuler* const euler = kx_World->Euler();
    switch (Below(4)) {
      case 0:
        if (model->MdlTol() > 0.01) return;
        Try([&] { euler->ChgTol(model, model->MdlTol() * 3); });
        break;
      case 1:
        if (solid.History()) return;
        Number(solid);
        break;
      default:
        Try([&] { solid.History() ? euler->ClrHst(model) : euler->SetHst(model); });
    }
    solid.Restart();
  }

  bool withFailures_;
  kxHstOp* op_ = nullptr;
  std::vector<std::unique_ptr<Solid>> solids_;
};

// Each run has its own seed, also with --gtest_repeat.
void DriveKernel(int steps, bool withFailures) {
  static int runs = 0;
  const unsigned seed = static_cast<unsigned>(GTEST_FLAG_GET(random_seed) + ++runs);
  SCOPED_TRACE("seed " + std::to_string(seed));
  Drive drive(seed, withFailures);
  for (int step = 0; step < steps && !testing::Test::HasFailure(); ++step) {
    SCOPED_TRACE("step " + std::to_string(step));
    drive.Step();
  }
  for (const auto& [name, count] : drive.edit_.done) testing::Test::RecordProperty(name, count);
}

class KernelTest : public WorldTest {};

TEST_F(KernelTest, GivesBackEveryStateOfEveryModel) { DriveKernel(2000, false); }

TEST_F(KernelTest, SurvivesAHeapThatFailsNowAndThen) {
  const int failures = FailingHeap::Shared().Failures();
  DriveKernel(2000, true);
  EXPECT_GT(FailingHeap::Shared().Failures(), failures + 100);
}

// Worlds end with all that is in them: open operations, marks, undone steps, loose geometry.
TEST(Kernel, StartsAndEndsAgainAndAgain) {
  FailingHeap& heap = FailingHeap::Shared();
  kxMemory::SetHeap(&heap);
  std::ostream* const trace = NIMPGXOutput::Redirect(nullptr);
  const int before = heap.Blocks();
  for (int round = 0; round < 6; ++round) {
    ASSERT_EQ(kxWorld::NewWld(nullptr), kxStatOk);
    ASSERT_EQ(kx_World->InitWld(new kxGeom1, new kxTopo1), kxStatOk);
    DriveKernel(100, round % 2);
    EXPECT_EQ(kx_World->TermWld(), kxStatOk);
    EXPECT_EQ(kxWorld::DelWld(), kxStatOk);
    EXPECT_EQ(heap.Blocks(), before);
  }
  NIMPGXOutput::Redirect(trace);
  kxMemory::SetHeap(nullptr);
}

}  // namespace
