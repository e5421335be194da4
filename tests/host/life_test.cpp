// The life of a document, from fixed seeds: it is edited, takes in other shells and its own, goes back and
// forth, and is saved again and again in both formats, to go on from what was saved. A second one is open
// beside it and leads such a life, too, of which the first one notices nothing. --gtest_random_seed=N tries
// other lives.
#include <algorithm>
#include <cstring>
#include <map>
#include <sstream>
#include <vector>

#include "basic/kxBasic.h"
#include "file/kxPrwFile.h"
#include "host/NIMOKBModel.h"
#include "support/dump.h"
#include "support/raised.h"
#include "support/random_edit.h"
#include "support/sample.h"
#include "support/scratch_folder.h"
#include "support/world.h"

namespace {

using sample::Euler;

// What undo and the text file bring back: all but the ID counters and the plain attributes.
std::string State(const kxModel* model) {
  std::istringstream lines(WithoutCounters(Dump(model)));
  std::string state;
  for (std::string line; std::getline(lines, line);) {
    const bool isAttribute = line.find(" class ") != line.npos;
    // The dump indents its lines, so the type is looked up from the first character that is no
    // blank. The test for " class " comes first, so that AtType is asked about attribute lines
    // only.
    if (!isAttribute || kxAtData::AtType(&line[line.find_first_not_of(' ')]) != kxAtPlain)
      state += line + '\n';
  }
  return state;
}

// What the model file can't hold. It leaves the first kind of shell out, and refuses the others.

bool HasLoneVertex(const kxShell* shell) {
  // A single vertex whose half belongs to no edge is enough.
  return std::ranges::any_of(kxRing::All(shell->TopVx()),
                             [](const kxVertex* v) { return !v->VxHf()->HfEd(); });
}
bool HasSlit(const kxShell* shell) {
  // The two halves of such an edge follow each other both ways, so they make up a whole loop
  // between them. A shell for which ShlSs() gives nothing counts as having none.
  return shell->ShlSs() && std::ranges::any_of(kxRing::All(shell->TopEd()), [](const kxEdge* e) {
           return e->LfHf()->NextHf() == e->RtHf() && e->RtHf()->NextHf() == e->LfHf();
         });
}
bool IsNeitherTopNorBody(const kxGroup* group) {
  const bool hasShells = group->HasShl(nullptr);
  // Two kinds pass: a group without a parent that holds no shells, and a group with a parent that
  // holds shells but no groups. A shell put straight into a parentless group thus makes that group
  // odd. MatCP() rules a group out wherever it stands.
  return group->MatCP() || (group->HasPrGrp(nullptr) ? !hasShells || group->HasChGrp(nullptr) : hasShells);
}

// The shells of all bodies, as the model file keeps them.
std::string Bodies(const kxModel* model) {
  // Keyed by ID, so that two models with the same shells give the same text, in whatever order
  // they list them.
  std::map<int, std::string> shells;
  for (const kxShell* shell : model->AllShl()) {
    kxGroup* const body = shell->ShlGrp();
    // What the file leaves out must be left out here too, or the model in memory would differ from
    // the one read back.
    if (!body || kx_World->GrpOp()->GrpType(body) != kxGrpLeaf || HasLoneVertex(shell)) continue;
    std::ostringstream text;
    const auto attribute = [&](const kxElem* element) {
      const kxPtr<kxAtData> saved = element->GetAttr("_*Saved");
      for (int i = 0; saved && i < saved->AtSize(); ++i)
        text << ' ' << static_cast<const double*>(saved->AtData())[i];
    };
    text << "\nshell " << shell->ElID() << " of body " << body->ElID() << " edges "
         << kxRing::Count(shell->TopEd());
    attribute(body), attribute(shell);
    const kxArray<kxVertex*> vertices = kxRing::All(shell->TopVx());
    // Sorted by ID for the same reason as the shells: the order of the ring may differ after
    // reading.
    std::ranges::sort(vertices, {}, &kxVertex::ElID);
    for (const kxVertex* vertex : vertices) {
      const kxVector& p = vertex->VxPt()->PosPrm();
      text << "\nvertex " << vertex->ElID() << ' ' << p.X() << ' ' << p.Y() << ' ' << p.Z();
      attribute(vertex);
    }
    shells[shell->ElID()] = text.str();
  }
  std::string all;
  for (const auto& [id, text] : shells) all += text;
  return all;
}

// Between events states_[at_] describes model_, unless a pause has left a step open. Each method
// that moves through the history moves at_ along with it, and ExpectState compares the two. Life
// owns model_ and deletes it at the end.
class Life {
 public:
  // The order matters: SaveModelFile needs a model to save, and OpenModelFile reads what it has
  // just written. That second copy becomes the library that Import reads from, and is then
  // deleted.
  Life(unsigned seed, std::map<std::string, int>& done) : edit_(seed), done_(done) {
    GoOnWith(sample::Make());
    SaveModelFile();
    kxModel* const part = OpenModelFile();  // its groups and shells bring notes of their IDs
    Euler()->WrMdl(part, library_.c_str(), kxTrue, kxTrue, kxFalse);
    Euler()->DelMdl(part, nullptr);
  }
  ~Life() { Euler()->DelMdl(model_, nullptr); }

  // Runs one event drawn from the table. "edit" and "undo" stand there twice and so come up twice
  // as often as the others, 2 times in 12.
  void Event() {
    static constexpr struct {
      const char* name;
      void (Life::*run)();
    } events[] = {{"edit", &Life::Edit},
                  {"edit", &Life::Edit},
                  {"cancel", &Life::Cancel},
                  {"mishap", &Life::Mishap},
                  {"pause", &Life::Pause},
                  {"undo", &Life::Undo},
                  {"undo", &Life::Undo},
                  {"redo", &Life::Redo},
                  {"paste", &Life::Paste},
                  {"import", &Life::Import},
                  {"text file", &Life::SaveTextFile},
                  {"model file", &Life::SaveModelFile}};
    const auto& [name, run] = events[edit_.Below(std::size(events))];
    SCOPED_TRACE(name);
    // Both documents live in one world, and the other one may have made its own model the current
    // one since.
    Euler()->ChgMdl(model_);
    try {
      // A step left open by Pause has to end before this event opens one of its own.
      EndPause();
      (this->*run)();
      EXPECT_EQ(kx_World->IsValid(), kxStatOk);
    } catch (const NIMError& e) {
      ADD_FAILURE() << e.GetMsgId() << ' ' << e.GetSourceFileName() << ':' << e.GetSourceLineNumber();
    }
  }

  const kxModel* Model() const { return model_; }

 private:
  // Edit deletes shells down to this number and Import does nothing above it, so the model can't
  // grow without end. An import may pass it until the next edit.
  static constexpr int mostShells = 12;
  // How far numbers may drift: the first after undo and the text file, the second after the model
  // file.
  static constexpr double doubleRounding = 1e-9, singleRounding = 1e-2;

  // Draws from the same generator as the edits, so that the seed alone settles the whole life.
  bool Coin() { return edit_.Below(2); }

  // The history.

  void GoOnWith(kxModel* model, bool hasSteps = false) {
    // The model may be the one already held, as when SaveModelFile goes on with it, and must then
    // survive.
    if (model_ && model_ != model) Euler()->DelMdl(model_, nullptr);
    Euler()->ChgMdl(model_ = model);
    if (!model->LcHst()) Euler()->SetHst(model);
    // Without steps to go with the model the list starts again from its present state, and Undo
    // stops there. With steps, as after a text file, the old list and at_ still hold.
    if (!hasSteps) states_ = {State(model)}, at_ = 0;
  }
  void Remember() {
    // Drops the states that had been undone before it adds the new one. With five states and at_ =
    // 2, at_ becomes 3, states 0 to 2 stay, and the new one gets index 3.
    states_.resize(++at_);
    states_.push_back(State(model_));
  }
  template <class Change>
  void Step(Change change) {
    sample::Step(model_, change);
    Remember();
  }
  void ExpectState(const kxModel* model) { EXPECT_TRUE(AreNear(states_[at_], State(model), doubleRounding)); }

  void EditAtRandom() {
    for (int i = edit_.Below(20); i > 0; --i) edit_();
  }
  void Edit() {
    Step([this] {
      EditAtRandom();
      // Must come before the step ends, since closing a step with incomplete shells raises an
      // error, as Mishap shows.
      MakeWhole(model_);
      while (kxRing::Count(model_->TopShl()) > mostShells) Euler()->DelShl(AnyShell());
    });
  }
  void Cancel() {
    history_->LcOpen(model_, kxTrue, 0);
    EditAtRandom();
    history_->LcCancel(model_);
    ExpectState(model_);
  }
  // The step may leave incomplete shells, which its end tells of.
  void Mishap() {
    history_->LcOpen(model_, kxTrue, 0);
    EditAtRandom();
    // Has to be asked before the step is closed, as it decides whether LcClose is expected to
    // raise.
    const bool isWhole = kx_World->IsValid() == kxStatOk;
    EXPECT_EQ(Raised([this] { history_->LcClose(model_, nullptr); }), isWhole ? "" : "Assert");
    // The step counts as taken even if its end raised, so one undo must lead back to the state
    // before it. at_ never moved.
    history_->LcUndo(model_);
    ExpectState(model_);
    // The undone step was not remembered, so it must go from the history, and the states after at_
    // from the list. Otherwise Redo would run into a step that has no state to compare with.
    history_->LcPrune(model_, kxFalse, 0);
    states_.resize(at_ + 1);
    done_["mishaps"] += !isWhole;
  }
  // The step stays open until the next event, while the other document goes on.
  void Pause() {
    history_->LcOpen(model_, kxTrue, 0);
    EditAtRandom();
    // The world is checked at the end of this event, too, and EndPause expects LcClose to raise
    // nothing.
    MakeWhole(model_);
    isPaused_ = true;
  }
  void EndPause() {
    // Clears the flag as it reads it, so a pause is ended once.
    if (!std::exchange(isPaused_, false)) return;
    if (Coin()) {
      history_->LcClose(model_, nullptr);
      Remember();
    } else {
      history_->LcCancel(model_);
      ExpectState(model_);
    }
    ++done_["pauses"];
  }
  void Undo() {
    // One to three steps back, or fewer where the first state is reached.
    for (int i = edit_.Below(3); i >= 0 && at_ > 0; --i, ++done_["steps undone"]) {
      history_->LcUndo(model_), --at_;
      ExpectState(model_);
    }
  }
  void Redo() {
    // Goes all the way forward to the last state remembered.
    for (; at_ + 1 < states_.size(); ++done_["steps redone"]) {
      history_->LcRedo(model_), ++at_;
      ExpectState(model_);
    }
  }

  // Imports.

  kxShell* AnyShell() {
    // Needs at least one shell. Paste checks for that, and Edit asks only while there are more
    // than mostShells.
    const kxArray<kxShell*> shells = model_->AllShl();
    return shells[edit_.Below(shells.Size())];
  }
  void Paste() {
    if (!model_->TopShl()) return;
    kxArray<kxShell*> copied(1);
    copied[0] = AnyShell();
    Euler()->WrShl(copied, clipboard_.c_str(), Coin(), kxTrue);
    const kxArray<kxShell*> pasted = Euler()->RdShl(model_, clipboard_.c_str(), nullptr, nullptr);
    ASSERT_EQ(pasted.Size(), 1);
    EXPECT_EQ(kxRing::Count(pasted[0]->TopEd()), kxRing::Count(copied[0]->TopEd()));
    // There is no Step around RdShl: it is counted on to leave one step in the history by itself,
    // and Import relies on the same.
    Remember();
  }
  void Import() {
    if (kxRing::Count(model_->TopShl()) > mostShells) return;
    Euler()->RdShl(model_, library_.c_str(), nullptr, nullptr);
    Remember();
    ++done_["imports"];
  }

  // Saves.

  void SaveTextFile() {
    Euler()->WrMdl(model_, path_.c_str(), Coin(), kxTrue, kxTrue);
    kxBool withHistory = kxTrue;
    kxModel* const read = Euler()->RdMdl(path_.c_str(), nullptr, nullptr, &withHistory);
    ExpectState(read);
    // If the read model takes over, later undos run through the history from the file but are held
    // against the states remembered before it was written.
    Coin() ? GoOnWith(read, true) : Euler()->DelMdl(read, nullptr);
    ++done_["text files"];
  }

  kxModel* OpenModelFile() {
    NIMOKBModelImp document;
    EXPECT_EQ(document.Read(path_.c_str(), nullptr), 0);
    kxAssert(document.GetkxModel() != nullptr);
    // The model outlives the document object that read it. The caller has to delete it or hand it
    // to GoOnWith.
    return document.GetkxModel();
  }

  // Leaves nothing in the groups that the model file refuses, and no other shell outside them.
  void Tidy() {
    for (kxShell* shell : model_->AllShl()) {
      if (shell->ShlGrp() && HasSlit(shell)) Euler()->RelShl(shell->ShlGrp(), shell);
    }
    for (kxGroup* group = model_->TopGrp(); group;) {
      const bool isOdd = IsNeitherTopNorBody(group);
      if (isOdd) kx_World->GrpOp()->DelGrp(group, kxFalse);
      // A deleted group can't lead to the next, and its going may change what the others are, so
      // the walk starts again at the top. It ends because each new start has one odd group less.
      group = isOdd ? model_->TopGrp() : group->NextGrp();
    }
    for (kxShell* shell : model_->AllShl()) {
      if (shell->ShlGrp() || HasSlit(shell)) continue;
      // A parentless group around a group with the shell: the one arrangement that
      // IsNeitherTopNorBody lets pass.
      kxGroup *const top = Euler()->GenGrp(), *const body = Euler()->GenGrp();
      Euler()->AddGrp(top, body, nullptr);
      Euler()->AddShl(body, shell, nullptr);
    }
  }

  void SaveModelFile() {
    // Kept to show that a refused save leaves the former file as it was, byte for byte.
    const std::string old = BytesOf(path_ + ".r4zum");
    NIMOKBModelImp document;
    document.SetkxModel(model_);
    if (document.Write(path_.c_str()) != 0) {
      EXPECT_EQ(BytesOf(path_ + ".r4zum"), old);
      ++done_["refused model files"];
      // Tidying is a step like any other, so that the history and states_ stay together.
      Step([this] { Tidy(); });
      ASSERT_TRUE(kxPrwLocalFile().WrMdl((path_ + ".r4zum").c_str(), model_));  // raises, and so tells why
    }
    kxModel* const read = OpenModelFile();
    EXPECT_TRUE(AreNear(Bodies(model_), Bodies(read), singleRounding));
    GoOnWith(Coin() ? read : model_);
    // If the coin chose the read model, GoOnWith has deleted the old one and model_ is read.
    // Otherwise read is left over and goes here.
    if (model_ != read) Euler()->DelMdl(read, nullptr);
    ++done_["model files"];
  }

  RandomEdit edit_;
  std::map<std::string, int>& done_;
  kxHstOp* const history_ = kx_World->HstOp();
  // Must stand before the paths, which are built from it as the members are initialized in this
  // order.
  const ScratchFolder folder_;
  const std::string path_ = folder_ / "document", library_ = folder_ / "library",
                    clipboard_ = folder_ / "clipboard";
  kxModel* model_ = nullptr;
  std::vector<std::string> states_;  // in each node of the history
  std::size_t at_ = 0;
  bool isPaused_ = false;
};

class LifeTest : public WorldTest {};

TEST_F(LifeTest, NoWorkIsLostBetweenEditsImportsUndoAndSaves) {
  std::map<std::string, int> done;
  for (unsigned i = 0; i < 8 && !HasFailure(); ++i) {
    // Neighbouring seeds don't meet: with --gtest_random_seed=2 the lives take 2000 to 2007 and
    // their neighbours 2500 to 2507.
    const unsigned seed = 1000 * GTEST_FLAG_GET(random_seed) + i;
    Life life(seed, done), neighbour(seed + 500, done);
    for (int event = 0; event < 60 && !HasFailure(); ++event) {
      SCOPED_TRACE("seed " + std::to_string(seed) + ", event " + std::to_string(event));
      life.Event();
      if (event % 2) continue;
      // The full dump, with counters and plain attributes, because the neighbour may not touch
      // even those.
      const std::string before = Dump(life.Model());
      neighbour.Event();
      EXPECT_EQ(Dump(life.Model()), before);
    }
  }
  if (HasFailure()) return;
  // Guards against a run that passes because something never happened. After a failure the loops
  // end early, so the counts would mean nothing.
  for (const char* what : {"steps undone", "steps redone", "imports", "text files", "model files",
                           "refused model files", "mishaps", "pauses"})
    EXPECT_GT(done[what], 0) << what;
}

}  // namespace
