// The text solid data file: what it keeps, what it refuses, and that a failure loses nothing.
#include <random>
#include <regex>
#include <sstream>

#include "basic/kxBasic.h"
#include "carried.h"
#include "history/kxHistory.h"
#include "history/kxHstOp.h"
#include "support/dump.h"
#include "support/failing_heap.h"
#include "support/raised.h"
#include "support/random_edit.h"
#include "support/scratch_folder.h"
#include "support/solids.h"
#include "support/world.h"

namespace {

using namespace test;
using namespace std::string_literals;

// A text without the lines that hold a word.
std::string Without(const std::string& text, const std::string& word) {
  std::istringstream lines(text);
  std::string kept;
  for (std::string line; std::getline(lines, line);) {
    // The word may stand anywhere in the line, so a keyword also removes lines that merely mention
    // it. Each kept line gets a line end, even if the last one had none.
    if (line.find(word) == std::string::npos) kept += line + '\n';
  }
  return kept;
}

// Changes the first occurrence only, so callers choose a piece of text that is met first where
// they want the change. If it is missing, the expectation fails and replace then throws
// std::out_of_range.
std::string Replaced(std::string text, const std::string& old, const std::string& by) {
  const std::size_t at = text.find(old);
  EXPECT_NE(at, std::string::npos) << old;
  return text.replace(at, old.size(), by);
}

std::string Frame(const std::string& text) {
  // The prefix has 25 characters and the filling 51, so the cut at 75 leaves a full line for any
  // text. With its line end a frame takes 76 bytes, in binary files too.
  return ("Morvane Solid Data File: " + text + ' ' + std::string(50, '*')).substr(0, 75) + '\n';
}

class SolidFile : public WorldTest {
 protected:
  // Two bits that are combined into the format number of the file's first line: 0 is plain binary,
  // 1 is text, 2 is binary in native order, and 3 sets both.
  static constexpr int asText = 1, native = 2;

  // Writes over the one path that the fixture's helpers share and returns the file's bytes. A
  // later Write therefore replaces what Read and Merge will see.
  std::string Write(kxModel* source, int format = asText, bool history = false) {
    kx_World->MdlOp()->Write(source, path.c_str(), format & asText, format & native, history);
    return BytesOf(path);
  }
  // Reads the file into a new model. The flag works both ways: set to true it asks for the
  // history, and afterwards it tells whether the history was kept. With null the model comes
  // without the file's steps.
  kxModel* Read(kxBool* history = nullptr) {
    return kx_World->MdlOp()->Read(path.c_str(), nullptr, nullptr, history);
  }
  // Adds the file's shells to a model that exists already and returns the new ones.
  kxArray<kxShell*> Merge(kxModel* target) {
    return kx_World->MdlOp()->Read(target, path.c_str(), nullptr, nullptr);
  }

  // Runs a change as one closed step of the history. An error that escapes the change skips
  // LcClose and leaves the step open, so changes that are expected to fail catch it inside.
  template <class Change>
  static void Step(kxModel* changed, Change change) {
    kx_World->HstOp()->LcOpen(changed, kxFalse, 0);
    change();
    kx_World->HstOp()->LcClose(changed, nullptr);
  }

  // Something of every kind.
  void Furnish() {
    kxShell* const box = Box({0.1, 1e-7, -3});
    kxGroup* const body = Body({box, Cylinder(3, 4), Sheet(Waves(5)), Wire(Waves(5).IsoPrm(kxPrmU, 1))});
    Euler()->CpyShl(Sheet(Profile{{6, 0, 0}, {5, 0, 0}, 2}.Turned(1)));
    Euler()->AddGrp(Euler()->GenGrp(), body, nullptr);
    // The names test the limits of the file's name field, which pads to 15 characters: one is
    // longer than 16, one fills the field exactly, and one ends in a blank that must not be taken
    // for padding. The char values hold a NUL and a line end, which text must carry without
    // breaking its records.
    Label<kxAtInt, int>(model, "M$Logged", {1, 2});
    Label<kxAtDouble, double>(model, "M#Plain", {0.1});
    Label<kxAtVector, kxVector>(body, "G+A name of more than 16", {{1, 2, 3}});
    Label<kxAtChar, char>(box->TopFc()->OutLp()->LpHf(), "H#Fifteen long$", {'a', 0, '\n'});
    Label<kxAtInt, int>(box->TopVx(), "V*Blank ", {7});
    Step(model, [] {});
  }

  // All that a failed read must leave as it was.
  static std::string World() {
    const CalmHeap calm;
    std::ostringstream state;
    // Besides the models, a read can touch the current model, the global tolerance, the byte order
    // and the registered attribute names, so these belong to the state as well.
    state << kx_World->CurMdl() << ' ' << kx_Eps->EpsMdl() << ' ' << kx_Str->GetOrder() << ' '
          << kx_World->AttrSize(kxAtLogged) << ' ' << kx_World->AttrSize(kxAtPlain);
    for (const kxModel* each : kx_World->AllMdl()) {
      state << '\n' << Dump(each);
      if (!each->LcHst()) continue;
      state << each->LcHst()->HstStat() << ' ' << each->LcHst()->CtNode();
      // The nodes are printed as addresses, so that a history which was replaced by an equal one
      // still shows as a change.
      for (const kxNode* node = each->LcHst()->RtNode(); node; node = node->ChNode()) state << ' ' << node;
    }
    return state.str();
  }

  // A model with a step to undo and one to redo.
  static kxModel* Target() {
    kxModel* const target = NewModel(kxMdlPlain);
    kxShell* const box = Box();
    // These values differ from the ones that Furnish gives to the same names, so a merge that
    // overwrote the target's own values would be noticed.
    Label<kxAtInt, int>(target, "M$Logged", {9});
    Label<kxAtDouble, double>(target, "M#Plain", {9});
    // The history starts after the box and the labels were made. Undoing everything therefore
    // still leaves one shell, which later tests count on.
    Euler()->SetHst(target);
    for (int i = 0; i < 2; ++i) Step(target, [&] { Euler()->MvShl(box, {1, 0, 0}); });
    kx_World->HstOp()->LcUndo(target);
    return target;
  }

  // The order of these members matters: path is built from folder, so folder has to be constructed
  // first.
  const ScratchFolder folder;
  const std::string path = folder / "model";
  kxModel* const model = NewModel(kxMdlPlain);
};

TEST_F(SolidFile, HasTheseBytes) {
  // With 16 characters this name is one too long for the padded field of REGATTR, so it must
  // appear in a REGATR2 record that gives its length before the name.
  kx_World->RegAttr(new kxAtDouble("_#Sixteen letter"));
  const std::string end = "Morvane Solid Data File: END; " + std::string(45, '*') + '\n';
  EXPECT_EQ(Write(model, asText | native),
            "Morvane Solid Data File: TOP;  Release 2, Format 3, History 0; ************\n"
            "MDLTOL \t1.000000000000000e-06\n"
            "REGATTR\t_*_SystemIDs   \t1\n"
            "REGATR2\t\t16\t_#Sixteen letter\t2\n"
            "NOP    \t0\n" +
                end);

  Euler()->SetHst(model);
  Step(model, [] { Euler()->GenGrp(); });
  // A node starts with 32 counters of four bytes each.
  const std::string zeros(4 * 32, 0);
  // Binary numbers are written high byte first here, so the name length 16 becomes 0 0 0 0x10. The
  // s suffix is needed because the pieces contain NUL bytes, at which a plain literal would end.
  // After the one group was made, counter 25 of the current node is 1, and its low byte is byte 4
  // * 25 + 3 = 103.
  EXPECT_EQ(Write(model, 0, true),
            Frame("TOP;  Release 2, Format 0, History 1;") +
                "MDLTOL \0\x3e\xb0\xc6\xf7\xa0\xb5\xed\x8d"
                "REGATTR\0_*_SystemIDs   \0\0\0\0\1"
                "REGATR2\0\0\0\0\x10_#Sixteen letter\0\0\0\2"
                "GENGRP \0\0\0\0\1"
                "NOP    \0\0\0\0\0"s +
                Frame("NODE;") + "NNode  \0"s + zeros +  //
                Frame("NODE;") + "CNode  \0"s + std::string(zeros).replace(4 * 25 + 3, 1, "\1") +
                "GENGRP \0\0\0\0\1"s + end);
}

TEST_F(SolidFile, KeepsAModelInEveryFormat) {
  Furnish();
  Euler()->ChgTol(model, 0.01);
  for (int format = 0; format < 4; ++format) {
    SCOPED_TRACE(format);
    const std::string before = World();
    Write(model, format);
    EXPECT_EQ(World(), before);
    // The first two start with values that no file gives, so the read has to set them. The history
    // is asked for but was not written, so that flag must come back false. Format 3, for example,
    // is then 1 | 1 << 1 | 0 << 2.
    kxBool text = -1, order = -1, history = kxTrue;
    kxModel* const read = Euler()->RdMdl(path.c_str(), &text, &order, &history);
    EXPECT_EQ(text | order << 1 | history << 2, format);
    EXPECT_EQ(kx_World->CurMdl(), model);
    // Text rounds the last digit, and so do the records of composites, which hold derivatives.
    const auto exact = [&](const kxModel* of) {
      // For text, lines with a number of exponent zero are left out, for binary the composites.
      // The loop below makes up for this on surfaces by comparing them within 1e-12.
      return Without(Dump(of), format & asText ? "e+00" : "compo");
    };
    EXPECT_EQ(exact(read), exact(model));
    for (const kxSurface* surface = model->Top3Sf(); surface; surface = surface->MdlNext())
      EXPECT_TRUE(surface->IsSame(*read->FindSf(surface->ElID()), kxFalse, 1e-12));
    Euler()->DelMdl(read, nullptr);
  }
}

TEST_F(SolidFile, KeepsEveryBitInBinary) {
  // The axis has length 1, as 0.36 + 0.64 = 1, and the turn gives coordinates that use the full
  // precision of a double.
  Sheet(Waves(5).Rotate({1, 2, 3}, {0.6, 0, 0.8}, 1));
  for (const int format : {0, native}) {
    const std::string bytes = Write(model, format);
    // Read is evaluated as an argument before Write opens the same path, so the old file is read
    // completely before it is replaced.
    EXPECT_EQ(Write(Read(), format), bytes);
  }
}

TEST_F(SolidFile, RegistersTheNamesThatItBrings) {
  Furnish();
  for (const int format : {asText, native}) {
    Write(model, format);
    // The names are taken out of the world once the file exists, so that finding them afterwards
    // proves that the read registered them. In the second round they are there to be cancelled
    // again because the first read brought them back.
    for (const char* name : {"M$Logged", "G+A name of more than 16", "H#Fifteen long$", "V*Blank "})
      ASSERT_TRUE(kx_World->CanAttr(name));
    const kxModel* const read = Read();
    EXPECT_EQ(kx_World->FindAttr("H#Fifteen long$")->AtClass(), kxAtBytes);
    EXPECT_TRUE(read->FindVx(model->FindShl(1)->TopVx()->ElID())->GetAttr("V*Blank "));
  }
}

// What set, changed and deleted its values goes as they do.
TEST_F(SolidFile, KeepsTheHistoryWithoutACancelledName) {
  static constexpr char name[] = "S$Cost";
  kxShell* const box = Box();
  Euler()->SetHst(model);
  const std::string before = Dump(model);
  Step(model, [&] { Label<kxAtInt, int>(box, name, {1}); });
  // The move shares its step with the change of the value, so this step still has something to
  // undo once the attribute's records are left out. The steps that lose everything must remain as
  // steps too, since the test undoes three.
  Step(model, [&] { Euler()->MvShl(box, {1, 0, 0}), box->ChgAttr(box->GetAttr(name)->Copy(), 0, 0, 0); });
  Step(model, [&] { box->DelAttr(name, 0); });
  kx_World->CanAttr(name);
  Write(model, asText, true);
  kxBool history = kxTrue;
  kxModel* const read = Read(&history);
  for (int i = 0; i < 3; ++i) kx_World->HstOp()->LcUndo(read);
  EXPECT_EQ(Dump(read), before);
}

TEST_F(SolidFile, TheNextReleaseKeepsTheHistory) {
  // The using declaration makes the inherited member accessible, and the pointer taken through it
  // still has the type of a member of kxBasic. That is why it can be applied to the world's own
  // object below.
  struct Release : kxBasic {
    using kxBasic::release_;
  };
  int& release = kx_World->Basic()->*&Release::release_;
  Write(Target(), asText, true);
  // The program now counts as one release newer than the file. The file written afterwards is
  // likewise merged by a release newer than itself, and its import must be a step that can be
  // undone.
  ++release;
  kxBool history = kxTrue;
  kxModel* const read = Read(&history);
  EXPECT_TRUE(history && read->LcHst()->RtNode()->ChNode());
  Write(read);
  ++release;
  kxModel* const target = Target();
  Merge(target);
  for (int i = 0; i < 2; ++i)  // the import, and a step of its own
    EXPECT_EQ(Raised([&] { kx_World->HstOp()->LcUndo(target); }), "");
  // The reference reaches into the world's live object, so both increments have to be taken back.
  release -= 2;
}

TEST_F(SolidFile, ReadsTextOfFewDigitsAndWithOtherLineEnds) {
  Body({Box()});
  // Fewer digits are enough for this box to come back equal. The setting is reset to 0 once the
  // file is stored.
  kx_Str->SetPrec(-6);
  Store(path, std::regex_replace(Write(model), std::regex("\n"), "\r\n"));
  kx_Str->SetPrec(0);
  EXPECT_EQ(Dump(Read()), Dump(model));
}

// Steps of random basic operations. Between them the model need not be complete, but the file's state is.
TEST_F(SolidFile, KeepsRandomHistories) {
  // Undoes or redoes one step and returns something comparable: the error if the history got
  // locked by it, otherwise the model's dump without the matrix and frame lines.
  const auto step = [](void (kxHstOp::*move)(kxModel*), kxModel* moved) {
    const std::string error = Raised([&] { (kx_World->HstOp()->*move)(moved); });
    if (moved->LcHst()->HstStat() == kxHstLocked) return error;  // else it is done, but may be incomplete
    return Without(Without(Dump(moved), "  matrix"), "  _$Frame");
  };
  for (unsigned seed = 0; seed < 40 && !HasFailure(); ++seed) {
    SCOPED_TRACE(seed);
    kxModel* const source = NewModel(kxMdlHistory);
    RandomEdit edit(seed);
    constexpr int steps = 6;
    // The step at which the file is written, from 1 to 6. Only after this step is the model made
    // whole, as a file needs it. With seed 8 it is step 3, so three steps are undone before the
    // write, and the walk below makes three undos to the root and then six redos.
    const int current = 1 + seed % steps;
    for (int i = 1; i <= steps; ++i) {
      kx_World->HstOp()->LcOpen(source, kxFalse, 0);
      for (int k = 0; k < 40; ++k) edit();
      if (i == current) MakeWhole(source);
      // Closing may fail because random operations can leave the model incomplete, and such an
      // error is ignored here.
      Raised([&] { kx_World->HstOp()->LcClose(source, nullptr); });
    }
    for (int i = steps; i > current; --i) step(&kxHstOp::LcUndo, source);
    Write(source, seed % 2 * native, true);
    kxBool history = kxTrue;
    kxModel* const read = Read(&history);
    for (int i = 0; i < current + steps; ++i) {
      const auto move = i < current ? &kxHstOp::LcUndo : &kxHstOp::LcRedo;
      // Whatever a step does to the source, even if it locks the history, it must do to the model
      // that was read.
      ASSERT_EQ(step(move, read), step(move, source));
    }
    for (kxModel* done : {source, read}) Euler()->DelMdl(done, nullptr);
  }
}

TEST_F(SolidFile, KeepsTheHistoryWithCopiesAndAnOpenStep) {
  kxShell* const box = Box();
  Euler()->SetHst(model);
  // Holds the dump after each step, with the state before the first step at index 0. The position
  // in the history is thus an index into this list.
  std::vector<std::string> states = {Dump(model)};
  const auto step = [&](auto change) { Step(model, change), states.push_back(Dump(model)); };
  step([&] {
    const int mark = kx_World->HstOp()->LcMark();
    Euler()->CpyShl(box);
    kx_World->HstOp()->LcRetry(mark);  // has used IDs up
    Euler()->MvShl(Euler()->CpyShl(box), {16, 0, 0});
  });
  step([&] { Euler()->DelShl(box); });
  step([&] { Body({model->TopShl()}); });
  kx_World->HstOp()->LcUndo(model);

  // Goes back from state at to the root, checks that one more undo is refused, and then redoes up
  // to the last state. The loop increments at before its test, so the first redo is compared with
  // state 1.
  const auto walk = [&](kxModel* read, std::size_t at) {
    EXPECT_EQ(Dump(read), states[at]);
    for (; at > 0; --at) {
      kx_World->HstOp()->LcUndo(read);
      EXPECT_EQ(Dump(read), states[at - 1]);
    }
    EXPECT_EQ(Raised([&] { kx_World->HstOp()->LcUndo(read); }), "HstRootNode");
    while (++at < states.size()) {
      kx_World->HstOp()->LcRedo(read);
      EXPECT_EQ(Dump(read), states[at]);
    }
  };
  kxBool history = kxTrue;
  const std::string bytes = Write(model, asText, true);
  walk(Read(&history), 2);
  EXPECT_TRUE(history);
  EXPECT_FALSE(Read()->LcHst()->RtNode()->ChNode());
  // A history from an older release number can be refused while the model is still read. The flag
  // is still true from before, and the operands of the || run from left to right, so it is tested
  // after the read has cleared it.
  Store(path, Replaced(bytes, "Release 2", "Release 1"));
  EXPECT_FALSE(Read(&history)->LcHst()->RtNode()->ChNode() || history);

  // The last step was undone, and a new one takes its place, so its state goes as well. The file
  // is written while the new step is open, and must nevertheless contain it as the third step.
  states.pop_back();
  step([&] { Euler()->GenGrp(), Write(model, native, true); });
  walk(Read(&(history = kxTrue)), 3);
}

// MRGSHL doesn't say how much moved, nor UNISHL which IDs the copy had.
TEST_F(SolidFile, UndoesWhatARecordAloneDoesNotTell) {
  kxBasic* const basic = kx_World->Basic();
  // The part has to give up its surface set before its faces join the kept shell, which keeps its
  // own set.
  const auto merge = [&](kxShell* kept, kxShell* part) {
    kxSfSet* const set = part->ShlSs();
    basic->Dss(set), basic->Dtyss(set), basic->Kss(set);
    basic->MrkShl(part);
    basic->MrgShl(kept, part->TopFc());
  };
  kxShell *const kept = Box(), *const twoParts = Box({4, 0, 0});
  // Makes one shell of two separate boxes before the history starts, so that no step records how
  // it was put together.
  merge(twoParts, Box({8, 0, 0}));
  Euler()->SetHst(model);
  kxShell* copy = nullptr;
  Step(model, [&] {
    // Copied before the other shell, so this copy gets the lower IDs. The next step dissolves it
    // again with UniShl, and undoing that has to bring back the same IDs.
    copy = basic->CpyShl(kept);
    basic->Tss(copy, basic->Mss(model)), basic->Ttyss(copy->ShlSs(), kxSsAll);
    Euler()->CpyShl(twoParts);  // with higher IDs
  });
  const std::string before = Dump(model);
  Step(model, [&] {
    kxSfSet* const set = copy->ShlSs();
    basic->Dss(set), basic->Dtyss(set), basic->Kss(set);
    basic->MrkShl(copy);
    basic->UniShl(kept, copy);
    merge(kept, twoParts);
  });

  const std::string bytes = Write(model, asText, true);
  ASSERT_NE(bytes.find("UNISHL"), std::string::npos);
  // Cuts off the model's own records, so that two files are compared from their first node
  // onwards.
  const auto history = [](const std::string& file) { return file.substr(file.find("NODE;")); };
  kxBool withHistory = kxTrue;
  kxModel* const read = Read(&withHistory);
  EXPECT_EQ(history(Write(read, asText, true)), history(bytes));
  kx_World->HstOp()->LcUndo(read);
  EXPECT_EQ(Dump(read), before);

  // A reminder that cuts through a part, or names no face of the shell.
  const auto reminder = [](int id) { return "MRKFC  \t" + std::to_string(id) + '\t' + std::to_string(id); };
  const kxFace* const first = read->FindShl(kept->ElID())->TopFc();
  // The file can be read with either damage, and the error appears when the merge is undone. The
  // first ID is a face in the middle of a part, and the second is one that the shell does not
  // have.
  for (const int id : {first->NextFc()->ElID(), 999}) {
    Store(path, Replaced(bytes, reminder(first->ElID()) + "\t0\nMRGSHL", reminder(id) + "\t0\nMRGSHL"));
    kxModel* const damaged = Read(&withHistory);
    EXPECT_EQ(Raised([&] { kx_World->HstOp()->LcUndo(damaged); }), "InvBasic");
    Euler()->DelMdl(damaged, nullptr);
  }
}

TEST_F(SolidFile, MergesShellsAsOneStep) {
  Furnish();
  kxShell* const chosen[] = {model->FindShl(1), model->FindShl(2)};
  kx_World->MdlOp()->Write(kxArray<kxShell*>(chosen, 2, 0), path.c_str(), kxFalse, kxTrue);
  kxModel* const target = Target();
  for (int round = 1; round <= 2; ++round) {
    // Merged shells must get IDs above those in use, also in the second round, when the same file
    // meets its own earlier copy.
    const int lastShell = target->MaxShlID();
    const kxArray<kxShell*> shells = Merge(target);
    ASSERT_EQ(shells.Size(), 2);
    for (const kxShell* shell : shells)
      EXPECT_TRUE(shell->ElID() > lastShell && shell->ShlGrp()->PrGrpNum() == 2);
    EXPECT_EQ(target->IsValid(), kxStatOk);
  }
  EXPECT_EQ(*static_cast<const int*>(target->GetAttr("M$Logged")->AtData()), 9);
  EXPECT_EQ(*static_cast<const double*>(target->GetAttr("M#Plain")->AtData()), 9);
  // Two imports and the target's own move are undone, which leaves its single box. Redoing the
  // three gives 1 + 2 + 2 = 5 shells. The move that was undone in Target is gone, since the first
  // import took its place.
  for (int i = 0; i < 3; ++i) kx_World->HstOp()->LcUndo(target);
  EXPECT_TRUE(target->AllShl().Size() == 1 && !target->TopGrp());
  for (int i = 0; i < 3; ++i) kx_World->HstOp()->LcRedo(target);
  EXPECT_EQ(target->AllShl().Size(), 5);

  Write(model);
  // Furnish makes four shells in a body, a sheet and the copy of that sheet, so the file brings
  // six.
  EXPECT_EQ(Merge(model).Size(), 6);  // its own file, without a history
  EXPECT_TRUE(model->IsValid() == kxStatOk && !model->LcHst());
}

TEST_F(SolidFile, ACopyOfACopyTakesNoMoreIDsThanTheFirst) {
  kxShell* shell = Cylinder(1, 2);
  Body({shell});
  const auto paste = [&] {
    // Saves one shell, merges it into its own model and returns by how much the highest ID of each
    // element type grew. As shell then points to the copy, the next call copies the copy. A
    // growing result would mean that something piles up from copy to copy.
    const kxMaxIDs before = model->MaxIDs();
    Euler()->WrShl({&shell, 1, 1}, path.c_str(), kxFalse, kxTrue);
    shell = Merge(model)[0];
    std::vector<int> taken;
    kxMaxIDs::ForTypes([&](kxElType type) { taken.push_back(model->MaxIDs()[type] - before[type]); });
    return taken;
  };
  const std::vector<int> first = paste();
  for (int i = 0; i < 3; ++i) EXPECT_EQ(paste(), first);
  EXPECT_TRUE(model->IsValid() == kxStatOk && shell->ShlGrp()->PrGrpNum() == 1);
}

TEST_F(SolidFile, LeavesAHostsClassNoElementThatIsGone) {
  Label<Carried, int>(Box()->TopFc(), "F*Carried", {1});
  const std::string good = Write(model);
  // Forgets the carriers so far, so that the set holds just those of the merge that follows.
  Carried::carriers.clear();
  const kxShell* const shell = Merge(NewModel(kxMdlPlain))[0];
  // Without points the file fails when its elements have been made already. The two failed reads
  // must take their carriers away again, so that the face of the successful merge is the one left.
  Store(path, Without(good, "TPT3"));
  EXPECT_EQ(Raised([&] { Read(); }), "InvFormat");
  EXPECT_EQ(Raised([&] { Merge(model); }), "InvFormat");
  EXPECT_EQ(Carried::carriers, std::multiset<const kxElem*>{shell->TopFc()});
}

TEST_F(SolidFile, AHostsClassHearsNothingOfASave) {
  kxFace* const face = Box()->TopFc();
  Label<Carried, int>(face, "F*Carried", {1});
  Carried::carriers = {face};
  Carried::strangers = 0;
  Write(model);
  Euler()->WrShl(model->AllShl(), path.c_str(), kxTrue, kxTrue);
  // The path names a file and so cannot serve as a folder, which makes the save fail at opening. A
  // failed save must leave the carriers alone as well.
  EXPECT_EQ(Raised([&] { Euler()->WrMdl(model, (path + "/none").c_str(), kxTrue, kxTrue, kxTrue); }),
            "FileNoOpen");
  EXPECT_EQ(Carried::carriers, std::multiset<const kxElem*>{face});
  EXPECT_EQ(Carried::strangers, 0);
}

TEST_F(SolidFile, MergesWithTheLargerTolerance) {
  Cylinder(1, 2);
  Write(model);
  kxModel* const coarse = NewModel(kxMdlPlain);
  Euler()->ChgTol(coarse, 0.01);
  EXPECT_EQ(Merge(coarse)[0]->TopPt()->PtTol(), 0.01);

  // Now the other way round: the file is coarser than the target, so the target and the global
  // tolerance have to take over 0.01.
  Write(coarse);
  kxModel* const target = Target();
  Merge(target);
  EXPECT_TRUE(target->MdlTol() == 0.01 && kx_Eps->EpsMdl() == 0.01 && target->IsValid() == kxStatOk);
  EXPECT_EQ(target->LcHst()->CtNode(), target->LcHst()->RtNode());  // the steps before can't be undone
}

// A host writes at the end of each step.
struct Stamp : kxAtInt {
  Stamp() : kxAtInt("M$Stamp") {}
  // Runs while the step is being closed, so the label becomes part of that step and is undone with
  // it.
  void PreHstClose() const override { Label<kxAtInt, int>(kx_World->CurMdl(), "M$Stamp", {1}); }
};

TEST_F(SolidFile, AnImportKeepsTheStepsBeforeIt) {
  Box();
  Write(model);
  kxModel* const target = Target();
  // Registered after Target has closed its steps, so the import is the first step to get the
  // stamp. One undo must remove the shells and the stamp together.
  kx_World->RegAttr(new Stamp);
  const std::string before = WithoutCounters(Dump(target));
  Merge(target);
  EXPECT_TRUE(target->GetAttr("M$Stamp"));
  kx_World->HstOp()->LcUndo(target);
  EXPECT_EQ(WithoutCounters(Dump(target)), before);
  kx_World->HstOp()->LcUndo(target);
  EXPECT_EQ(target->LcHst()->CtNode(), target->LcHst()->RtNode());
}

TEST_F(SolidFile, KeepsAnOpenStepAfterAllOthersWereUndone) {
  kxModel* const edited = Target();
  kx_World->HstOp()->LcUndo(edited);
  kx_World->HstOp()->LcOpen(edited, kxTrue, 0);
  Euler()->MvShl(edited->TopShl(), {0, 1, 0});
  // Written with the step still open. In the model that was read it can be undone like a closed
  // one, which must give the same state as cancelling it in the original.
  Write(edited, asText, true);
  kxBool history = kxTrue;
  kxModel* const read = Read(&history);
  EXPECT_EQ(WithoutCounters(Dump(read)), WithoutCounters(Dump(edited)));
  kx_World->HstOp()->LcUndo(read);
  kx_World->HstOp()->LcCancel(edited);
  EXPECT_EQ(WithoutCounters(Dump(read)), WithoutCounters(Dump(edited)));
}

TEST_F(SolidFile, DropsTheStepsThatAHookHasOutdated) {
  Euler()->SetHst(model);
  Step(model, [] { Euler()->GenGrp(); });
  Write(model, asText, true);
  // The hook did not exist when the file was written. Its label alters the model during the read,
  // so the recorded steps no longer fit the model. They are dropped and the flag is cleared, but
  // the read itself succeeds.
  kx_World->RegAttr(new Stamp);
  kxBool history = kxTrue;
  const kxModel* const read = Read(&history);
  EXPECT_TRUE(read->GetAttr("M$Stamp") && !history && !read->LcHst()->RtNode()->ChNode());
}

TEST_F(SolidFile, RefusesDamageAndChangesNothing) {
  kxShell* const box = Box();
  Euler()->ChgTol(model, 0.001);
  Euler()->SetHst(model);
  Step(model, [&] { Body({box}); });
  // Adds the registration of a name that the world does not know yet. A failed read must take it
  // back, which the attribute counts in World would show, and several cases damage this very
  // record.
  const std::string good =
      Replaced(Write(model, asText, true), "REGATTR", "REGATTR\tV#New          \t1\nREGATTR");
  // Inserts a record just before the mark that ends the model's own records, so it is still read
  // as part of the model and not of the history.
  const auto with = [&](const std::string& record) { return Replaced(good, "NOP  ", record + "\nNOP  "); };
  const auto noLine = [&](const char* keyword) { return Without(good, keyword); };
  const struct {
    const char* name;
    std::string bytes;
    const char* error;
    const char* mergeError = error;  // null: only the history is damaged
  } cases[] = {
      {"empty", "", "InvFormat"},
      {"another kind of file", Replaced(good, "TOP;", "TIP;"), "InvFormat"},
      {"no format", Replaced(good, "Format 1", "Format x"), "InvFormat"},
      {"a later release", Replaced(good, "Release 2", "Release 3"), "InvVersion", "InvFormat"},
      {"no frame", good.substr(0, good.find("Morvane", 1)), "InvFormat"},
      {"a keyword with NUL", with("NO\0    \t0"s), "InvFormat"},
      {"a negative tolerance", Replaced(good, "MDLTOL \t", "MDLTOL \t-"), "InvFormat"},
      {"too large a tolerance", Replaced(good, "1.000000000000000e-03", "0.11"), "InvFormat"},
      {"a late tolerance", with("MDLTOL \t0.01"), "InvFormat"},
      {"a system name", Replaced(good, "V#New", "V@New"), "InvFormat"},
      {"a name too long", with("REGATR2\t1024\tV#" + std::string(1022, 'a') + "\t1"), "InvFormat"},
      {"another class", Replaced(good, "SystemIDs   \t1", "SystemIDs   \t2"), "FileInvAttr"},
      {"a host's class", Replaced(good, "New          \t1", "New          \t-1"), "FileInvAttr"},
      {"no class", Replaced(good, "New          \t1", "New          \t6"), "Assert"},
      {"a copy", with("CPYSHL \t1\t2"), "Assert"},
      {"a record twice", with("GENGRP \t1"), "Assert"},
      {"more than attributes after the mark", Replaced(good, "NOP    \t0\n", "NOP    \t0\nGENGRP \t9\n"),
       "Assert"},
      {"a shell without set", noLine("TSS"), "NoModule"},
      {"a set of kind 3", Replaced(good, "TTYSS  \t1\t2", "TTYSS  \t1\t3"), "NoModule"},
      {"vertices without points", noLine("TPT3"), "InvFormat"},
      {"a cycle of groups", with("GENGRP \t3\nADDGRP \t2\t3\t0\nADDGRP \t3\t1\t0"), "InvFormat"},
      {"no current node", Replaced(good, "CNode", "NNode"), "Assert", nullptr},
      {"two current nodes", Replaced(good, "NNode", "CNode"), "InvFormat", nullptr},
      {"a negative counter", Replaced(good, "CNode  \t", "CNode  \t-"), "InvFormat", nullptr},
  };
  kxModel* const target = Target();
  const std::string before = World();
  for (const auto& damaged : cases) {
    SCOPED_TRACE(damaged.name);
    Store(path, damaged.bytes);
    kxBool history = kxTrue;
    EXPECT_EQ(Raised([&] { Read(&history); }), damaged.error);
    if (damaged.mergeError) {
      EXPECT_EQ(Raised([&] { Merge(target); }), damaged.mergeError);
    }
    // Stops at the first difference, because the later cases would otherwise be compared with a
    // state that is already spoilt.
    ASSERT_EQ(World(), before);
  }
}

TEST_F(SolidFile, GivesAValidModelOrAnErrorForAnyBytes) {
  Body({Cylinder(1, 2), Wire(Waves(5).IsoPrm(kxPrmU, 1))});
  Label<kxAtInt, int>(model->TopShl(), "S#Plain", {1});
  kxModel* const target = Target();
  // The seed is fixed and the output of this generator is laid down by the standard, so a failing
  // round can be repeated.
  std::mt19937 random(7);
  for (const int format : {0, asText}) {
    const std::string good = Write(model, format);
    for (int round = 0; round < 600; ++round) {
      std::string bytes = good;
      const std::size_t at = random() % bytes.size();
      // The rounds take turns with four kinds of damage: cutting the file off, changing a byte to
      // an arbitrary one, changing it to a digit or a small number that may pass as a value, and
      // inserting up to 44 bytes of the good file.
      if (round % 4 == 0) bytes.resize(at);
      if (round % 4 == 1) bytes[at] = static_cast<char>(random());
      if (round % 4 == 2) bytes[at] = format & asText ? '0' + random() % 10 : random() % 8;
      if (round % 4 == 3) bytes.insert(at, good, random() % good.size(), 4 * (random() % 12));
      Store(path, bytes);
      const std::string before = World();
      kxModel* read = nullptr;
      if (!Raised([&] { read = Read(); }).empty()) {
        // What cannot be read as a model must not be merged either, and neither attempt may leave
        // a trace.
        EXPECT_NE(Raised([&] { Merge(target); }), "");
        ASSERT_EQ(World(), before) << format << ' ' << round;
        continue;
      }
      ASSERT_EQ(read->IsValid(), kxStatOk);
      // A merge is undone only if the tolerances agree and the first frame, 76 bytes long, is
      // undamaged. A larger tolerance in the file, for one, ends the history that the target had.
      const bool keepsSteps = read->MdlTol() == target->MdlTol() && bytes.compare(0, 76, good, 0, 76) == 0;
      Euler()->DelMdl(read, nullptr);
      if (!keepsSteps) continue;
      Merge(target);
      kx_World->HstOp()->LcUndo(target);
      ASSERT_EQ(target->AllShl().Size(), 1);
    }
  }
}

TEST_F(SolidFile, LosesNothingWhenMemoryRunsOut) {
  Body({Polyhedron(Regular({}, 1, 3), {0, 1, 2, -1})});
  Label<kxAtDouble, double>(model, "M#Plain", {1});
  Label<kxAtDouble, double>(model, "M#Other", {1});
  Euler()->ChgTol(model, 0.001);
  Euler()->SetHst(model);
  Step(model, [] { Euler()->GenGrp(); });
  kxModel* const target = Target();
  Store(path, "old");
  std::string before = World();
  // Refers to the variable and not to its value, so that it compares with the new state once
  // before is set again below.
  const auto check = [&] { EXPECT_EQ(World(), before); };
  FailEachAllocation([&] { Euler()->WrMdl(model, path.c_str(), kxFalse, kxFalse, kxTrue); },
                     [&] {
                       // A failed save must leave the old contents in place and no second file in
                       // the folder.
                       check();
                       EXPECT_TRUE(BytesOf(path) == "old" && folder.Files() == 1);
                     });
  FailEachAllocation([&] { Write(model); }, [] {}, true);  // also those that it can do without
  kxBool history = kxTrue;
  FailEachAllocation([&] { Read(&history); }, check);
  // A read that succeeds adds a model to the world, so the state to compare with is taken anew.
  before = World();
  FailEachAllocation([&] { Merge(target); }, check);
}

TEST_F(SolidFile, WritesNothingThatItWouldNotRead) {
  // Static, so that the functions below can use it without a capture, which they need to convert
  // to plain function pointers.
  static constexpr char name[] = "S*Weight";  // registered for ints
  const struct {
    const char* name;
    void (*spoil)(kxShell*);
    const char* error;
    const char* shellError = error;  // of a file without history
  } cases[] = {
      {"a value of another class", [](kxShell* shell) { Label<kxAtDouble, double>(shell, name, {2.5}); },
       "FileInvAttr"},
      {"such a value in the history",
       [](kxShell* shell) {
         // The value is set before the history starts and deleted in a step, so afterwards it
         // exists just in what that step needs for its undo. Saving the shells without history
         // then succeeds.
         Label<kxAtDouble, double>(shell, name, {2.5});
         Euler()->SetHst(shell->ShlMdl());
         Step(shell->ShlMdl(), [&] { shell->DelAttr(name, 0); });
       },
       "FileInvAttr", ""},
      {"the change of such a value",
       [](kxShell* shell) {
         Label<kxAtDouble, double>(shell, name, {2.5});
         Euler()->SetHst(shell->ShlMdl());
         Step(shell->ShlMdl(), [&] { shell->ChgAttr(shell->GetAttr(name)->Copy(), 0, 0, 0); });
         // Removes the value from the shell after the step was closed, so that the history is the
         // one place that still holds it.
         shell->DelAttr(name, kxAtDirect);
       },
       "FileInvAttr", ""},
      {"a vertex without point", [](kxShell* shell) { kx_World->Basic()->Dpt3(shell->TopPt()); }, "InvModel"},
      {"a set of kind 3",
       [](kxShell* shell) {
         kx_World->Basic()->Dtyss(shell->ShlSs());
         kx_World->Basic()->Ttyss(shell->ShlSs(), static_cast<kxSsType>(3));
       },
       "InvModel"},
      {"too large a tolerance", [](kxShell* shell) { kx_World->Basic()->ChgTol(shell->ShlMdl(), 0.5); },
       "InvModel"},
  };
  kx_World->RegAttr(new kxAtInt(name));
  for (const auto& refused : cases) {
    SCOPED_TRACE(refused.name);
    kxModel* const spoilt = NewModel(kxMdlPlain);
    // Box builds in the current model, which is the new one, so spoil damages that model and
    // leaves the fixture's own alone.
    refused.spoil(Box());
    Store(path, "old");
    const std::string before = World();
    EXPECT_EQ(Raised([&] { Write(spoilt, asText, true); }), refused.error);
    EXPECT_TRUE(BytesOf(path) == "old" && World() == before);
    EXPECT_EQ(Raised([&] { Euler()->WrShl(spoilt->AllShl(), path.c_str(), kxFalse, kxTrue); }),
              refused.shellError);
    Euler()->DelMdl(spoilt, nullptr);
  }
}

TEST_F(SolidFile, RefusesWhatCannotBeWrittenAndKeepsTheOldFile) {
  kxShell* const box = Box();
  const std::string old = Write(model);
  const kxPtr<kxAtData> temporary = new kxAtInt("V%Passing");
  // An attribute of this kind cannot be saved, and the write must fail without touching the model,
  // the old file or the folder. Once it is deleted, the same model can be written again.
  box->TopVx()->SetAttr(temporary, 0);
  const std::string before = World();
  EXPECT_EQ(Raised([&] { Write(model, 0); }), "Assert");
  EXPECT_EQ(World(), before);
  box->TopVx()->DelAttr("V%Passing", 0);
  EXPECT_TRUE(BytesOf(path) == old && folder.Files() == 1);

  const auto write = [&](const char* to) {
    return Raised([&] { Euler()->WrMdl(model, to, kxTrue, kxTrue, kxFalse); });
  };
  EXPECT_EQ(write(nullptr), "Assert");
  EXPECT_EQ(write((folder / "none/model").c_str()), "FileNoOpen");
  // This Linux device can be opened but reports a full disk on writing, which tells the error of
  // writing from the error of opening.
  EXPECT_EQ(write("/dev/full"), "FileNoWrite");
  EXPECT_EQ(Raised([&] { Euler()->RdMdl((folder / "none").c_str(), nullptr, nullptr, nullptr); }),
            "FileNoOpen");

  kxModel* const target = Target();
  kxShell* const ofTwoModels[] = {box, target->TopShl()};
  EXPECT_EQ(Raised([&] { Euler()->WrShl({ofTwoModels, 2, 0}, path.c_str(), kxTrue, kxTrue); }), "InvEuler");
  EXPECT_EQ(Raised([&] { Euler()->WrShl({}, path.c_str(), kxTrue, kxTrue); }), "Assert");
  // A merge is refused while a step is open. The error is caught inside the change, so that Step
  // still closes the step.
  Step(target, [&] { EXPECT_EQ(Raised([&] { Merge(target); }), "InvEuler"); });
}

}  // namespace
