// The whole kernel as a host uses it: a solid is made, edited, stored in both formats and drawn; and the
// host's operations when memory runs out.
#include <ctime>
#include <functional>

#include "host/NIMOKBModel.h"
#include "support/draw.h"
#include "support/dump.h"
#include "support/failing_heap.h"
#include "support/sample.h"
#include "support/scratch_folder.h"
#include "support/world.h"

namespace {

using sample::Euler;
using test::Draw, test::MeshStore;
constexpr double pi = std::numbers::pi;

// The top is a height function in Bernstein form: its mean is that of its control heights.
double PartVolume() {
  // In each direction a cubic Bernstein polynomial has the integral 1/4, so each of the 16 control
  // heights weighs 1/16 in the mean height.
  double sum = 0;
  for (const auto& row : part::top) sum += std::accumulate(row, row + 4, 0.0);
  // The hole is taken off as a cylinder that runs through the whole width.
  return part::length * part::width * sum / 16 - pi * part::holeRadius * part::holeRadius * part::width;
}

// The plane and cylindrical faces are summed in closed form. The curved top has no such formula
// and is integrated numerically, over a grid fine enough for the tolerance of 4e-4 used below.
double PartArea() {
  using part::top, part::length, part::width, part::holeRadius;
  const auto height = [](double u, double v) {
    const auto bernstein = [](int i, double t) {
      // The binomial factors of degree 3 are 1, 3, 3, 1: i % 3 is zero just for the two ends.
      return (i % 3 ? 3 : 1) * std::pow(t, i) * std::pow(1 - t, 3 - i);
    };
    double z = 0;
    // Rows of the control heights go with v, along the width, and columns with u, along the
    // length.
    for (int k = 0; k < 16; ++k) z += top[k / 4][k % 4] * bernstein(k % 4, u) * bernstein(k / 4, v);
    return z;
  };
  constexpr int n = 100;
  constexpr double h = 1.0 / n;
  // The bottom, then the wall of the hole less the two discs it cuts from the sides: 2 pi r w - 2
  // pi r r = 2 pi r (w - r).
  double area = length * width + 2 * pi * holeRadius * (width - holeRadius);
  // Along a border the height is a cubic in Bernstein form again, so a side's area is its length
  // times the mean of the four control heights there.
  for (int k = 0; k < 4; ++k)
    area += (length * (top[0][k] + top[3][k]) + width * (top[k][0] + top[k][3])) / 4;
  // Midpoint rule over 100 x 100 cells: k = 205 is column 5 of row 2, with its middle at u =
  // 0.055, v = 0.025.
  for (int k = 0; k < n * n; ++k) {
    const double u = (k % n + 0.5) * h, v = (k / n + 0.5) * h;
    // Differences across the cell give the slope in parameters; dividing by the side length as
    // well turns it into a slope in space, which the area element needs.
    const double dx = (height(u + h / 2, v) - height(u - h / 2, v)) / (h * length);
    const double dy = (height(u, v + h / 2) - height(u, v - h / 2)) / (h * width);
    area += std::sqrt(1 + dx * dx + dy * dy) * length * width * h * h;
  }
  return area;
}

// Holds what the tests of whole models share: a snapshot of the world for comparison, the loop
// that refuses allocations, and a folder for the files.
class WholeTest : public WorldTest {
 protected:
  // All of the world that an operation could leave changed.
  static std::string State() {
    std::ostringstream state;
    state << kx_World->CurMdl() << ' ' << kx_Eps->EpsMdl() << ' ' << kx_Eps->Eps1() << ' '
          << kx_World->MdfWork() << ' ' << kx_World->AttrSize(kxAtLogged) << ' '
          << kx_World->AttrSize(kxAtPlain) << '\n';
    // Every model is dumped, so one that an operation leaves behind shows up as well as a changed
    // one.
    for (const kxModel* model : kx_World->AllMdl()) state << Dump(model);
    return state.str();
  }

  // Runs the operation with each of its allocations refused in turn, and then with none. It is told whether
  // one was refused, after each.
  template <class Operation, class Check>
  static void WithEachRefusal(Operation operation, Check check) {
    FailingHeap& heap = FailingHeap::Shared();
    // The heap is replaced for the whole loop and put back after it, so operations must report a
    // refusal by their result; an exception that got out of here would leave the failing heap in
    // place.
    platform::Heap* const former = kxMemory::SetHeap(&heap);
    bool wasRefused = true;
    // An operation with three allocations runs four times: n = 1, 2 and 3 are refused, and n = 4
    // is never reached, which ends the loop. A failed check ends it too, so that one fault isn't
    // reported for every n.
    for (int n = 1; wasRefused && !HasFailure(); ++n) {
      SCOPED_TRACE(n);
      heap.FailAt(n);
      const auto result = operation();
      // Disarms the heap before the check, which allocates for its own dumps. The answer tells
      // whether the refusal was still pending, that is, whether the operation got by with fewer
      // than n allocations.
      wasRefused = !heap.FailAt(0);
      check(result, wasRefused);
    }
    kxMemory::SetHeap(former);
  }

  const ScratchFolder folder;
  // Both are built from members declared before them, so the order of the declarations matters.
  // The kernel is given the path without the ending; tests that look at the bytes need the full
  // name.
  const std::string path = folder / "part", file = path + ".r4zum";
};

TEST_F(WholeTest, ASolidKeepsItsAreaAndVolumeAllTheWay) {
  // Draws the model through the host's interface and compares it with the calculated values. One
  // edited part has 8 faces, so two solids must give 16, with twice the area and volume and no
  // open border.
  const auto expectSolids = [](kxModel* model, int count) {
    NIMOKBModelImp document;
    document.SetkxModel(model);
    const MeshStore drawn = Draw(&document, 0.005);
    EXPECT_EQ(drawn.faces, 8 * count);
    EXPECT_EQ(drawn.soup.Fault({.area = count * PartArea(),
                                .volume = count * PartVolume(),
                                .border = 0,
                                .slack = 4e-4,
                                .weld = 1e-4}),
              "");
  };
  kxModel* const model = NewModel(kxMdlHistory);
  kxHstOp* const history = kx_World->HstOp();
  sample::Step(model, [] { sample::Body({sample::EditedPart()}); });
  expectSolids(model, 1);

  // Mirroring, turning and moving keep area and volume, so the same expected values hold for both
  // solids afterwards.
  sample::Step(model, [model] {
    kxShell* const copy = Euler()->CpyShl(model->TopShl());
    Euler()->MirShl(copy, kxVector(-5, 0, 0), kxVector(1, 0, 0));
    Euler()->RotShl(model->TopShl(), kxVector(1, 2, 3), kxVector(0.6, 0, 0.8), 0.5);
    Euler()->MvShl(model->TopShl(), kxVector(40, 0, 0));
  });
  // The copy and all three motions were one step, so a single undo leads back to one solid.
  history->LcUndo(model);
  expectSolids(model, 1);
  history->LcRedo(model);
  expectSolids(model, 2);

  Euler()->WrMdl(model, path.c_str(), kxTrue, kxTrue, kxTrue);
  kxBool text, order, withHistory = kxTrue;
  kxModel* const fromText = Euler()->RdMdl(path.c_str(), &text, &order, &withHistory);
  // An undo on the model just read works only if its history went through the file. The redo below
  // brings the second solid back before the model is written again.
  history->LcUndo(fromText);
  expectSolids(fromText, 1);
  history->LcRedo(fromText);

  // Now the host's format, from the model that has already been through the other one, so that
  // losses on either way would add up here.
  NIMOKBModelImp written, read;
  written.SetkxModel(fromText);
  ASSERT_EQ(written.Write(path.c_str()), 0);
  ASSERT_EQ(read.Read(path.c_str(), nullptr), 0);
  expectSolids(read.GetkxModel(), 2);

  double area = 0, volume = 0;
  kxVector centroid, inertia;
  // The kernel's own integrals are taken over one shell of the two, hence no factor of 2 below.
  const kxShell* const shell = read.GetkxModel()->TopShl();
  EXPECT_TRUE(shell->SfArea(kxTsFull, 64, 0.005, kxMatrix(), &area));
  EXPECT_TRUE(shell->Volume(kxTsFull, 64, 0.005, kxMatrix(), &volume, &centroid, &inertia));
  EXPECT_NEAR(area / PartArea(), 1, 4e-4);
  EXPECT_NEAR(volume / PartVolume(), 1, 4e-4);
}

// Copies share their geometry, but none is passed when another one is worked on. That would take hundreds of
// times as long; the limits leave room for a busy machine, which disturbs both models alike.
TEST_F(WholeTest, WorkWithAPartCostsTheSameAmongThousandsOfCopies) {
  // The first document holds the part alone, the second one the same part among its copies.
  struct Document {
    kxModel* model;
    kxShell* part;
  } documents[2];
  const auto step = [](const Document& in, auto edit) { sample::Step(in.model, edit); };
  for (Document& made : documents) {
    made.model = NewModel(kxMdlHistory);
    step(made, [&] { made.part = part::Make(); });
  }
  const auto& [alone, crowded] = documents;
  step(crowded, [&] {
    for (int i = 0; i < 6000; ++i) Euler()->CpyShl(crowded.part);
  });
  // Both documents import this same file, so their work differs just in what the model already
  // holds.
  Euler()->WrShl({&alone.part, 1, 0}, path.c_str(), kxFalse, kxTrue);

  const struct {
    const char* name;
    double limit;  // times what it costs alone
    std::function<void(const Document&)> run;
  } works[] = {
      {"copy", 10, [&](const Document& in) { step(in, [&] { Euler()->CpyShl(in.part); }); }},
      {"move", 10,
       [&](const Document& in) {
         // A fresh copy is moved, so the part itself stays where it is for the next runs.
         step(in, [&] { Euler()->MvShl(Euler()->CpyShl(in.part), kxVector(1, 0, 0)); });
       }},
      {"extract", 10,
       [&](const Document& in) {
         // The extracted model is deleted at once; otherwise the world would fill with models from
         // round to round.
         Euler()->DelMdl(Euler()->CpyMdl(in.model, {&in.part, 1, 0}), nullptr);
       }},
      {"import", 6, [&](const Document& in) { Euler()->RdShl(in.model, path.c_str(), nullptr, nullptr); }},
  };
  for (const auto& [name, limit, run] : works) {
    // The shortest of ten rounds counts, as disturbances can only add time. The documents take
    // turns within a round, so a slow spell meets both.
    double best[] = {HUGE_VAL, HUGE_VAL};
    for (int round = 0; round < 10; ++round) {
      for (const int i : {0, 1}) {
        // Switching to the document's model is left out of the measured time.
        Euler()->ChgMdl(documents[i].model);
        const std::clock_t start = std::clock();  // of the process: others don't count
        for (int k = 0; k < 5; ++k) run(documents[i]);
        best[i] = std::min<double>(best[i], std::clock() - start);
      }
    }
    // With a limit of 10 and 200 ticks alone, the crowded document must stay below 2000.
    EXPECT_LT(best[1], limit * best[0]) << name;
  }
}

// Starts from a written sample and keeps its bytes and the state of the world as the references
// that hold after each refusal.
class WithoutMemoryTest : public WholeTest {
 protected:
  WithoutMemoryTest() {
    document.SetkxModel(sample::Make());
    EXPECT_EQ(document.Write(path.c_str()), 0);
    bytes = BytesOf(file);
    // Taken last, when the sample exists and has been written, so that later comparisons see just
    // what the operation under test changed.
    before = State();
  }

  NIMOKBModelImp document;
  std::string bytes, before;
};

TEST_F(WithoutMemoryTest, AReadGivesTheModelOrNothing) {
  NIMOKBModelImp reference;
  ASSERT_EQ(reference.Read(path.c_str(), nullptr), 0);
  const std::string whole = Dump(reference.GetkxModel());
  // The reference must go before the loop: the snapshot was taken without it, and State lists
  // every model.
  Euler()->DelMdl(reference.GetkxModel(), nullptr);
  for (const bool fromFile : {true, false}) {
    // The reader ends with the lambda while its model lives on; the check below owns that model
    // and deletes it.
    const auto read = [&] {
      NIMOKBModelImp reader;
      const long code = fromFile ? reader.Read(path.c_str(), nullptr)
                                 : reader.ReadBuffer(bytes.data(), bytes.size(), nullptr);
      return std::pair(code, reader.GetkxModel());
    };
    WithEachRefusal(read, [&](const auto& result, bool wasRefused) {
      const auto [code, model] = result;
      // A refusal may be overcome, so success is accepted with or without one. Failure needs a
      // refusal and must not hand out a model.
      EXPECT_TRUE(code == 0 ? model != nullptr : wasRefused && !model) << code;
      if (model) {
        EXPECT_TRUE(Dump(model) == whole);
        // Deleted before the states are compared, since a model that was read rightly would count
        // as a change too.
        Euler()->DelMdl(model, nullptr);
      }
      EXPECT_TRUE(State() == before);
    });
  }
}

TEST_F(WithoutMemoryTest, AWriteGivesAllBytesOrLeavesTheOldOnes) {
  // The document doesn't change, so a completed write gives the same bytes as the old file, and
  // one comparison serves both outcomes. A count of one file shows that no temporary one stays
  // behind.
  WithEachRefusal([&] { return document.Write(path.c_str()); },
                  [&](long code, bool wasRefused) {
                    EXPECT_TRUE(code == 0 || wasRefused);
                    EXPECT_TRUE(BytesOf(file) == bytes);
                    EXPECT_EQ(folder.Files(), 1);
                    EXPECT_TRUE(State() == before);
                  });

  char* block = nullptr;
  int size = 0;
  WithEachRefusal([&] { return document.WriteBuffer(block, size); },
                  [&](long code, bool wasRefused) {
                    // Takes the block over and sets the pointer back to null, so that the next
                    // round can tell whether a failed call left a block.
                    const std::unique_ptr<char[]> owner(std::exchange(block, nullptr));
                    EXPECT_TRUE(code == 0 ? std::string(owner.get(), size) == bytes : wasRefused && !owner);
                    EXPECT_TRUE(State() == before);
                  });
}

TEST_F(WithoutMemoryTest, ARunGivesAllFacesOrRaises) {
  const MeshStore whole = Draw(&document, 1);
  // Turns the kernel's error into an empty result, because WithEachRefusal needs a value.
  // Exceptions of other types pass through and fail the test.
  const auto draw = [&]() -> std::optional<MeshStore> {
    try {
      return Draw(&document, 1);
    } catch (const NIMError&) {
      return {};
    }
  };
  WithEachRefusal(draw, [&](const std::optional<MeshStore>& drawn, bool wasRefused) {
    EXPECT_TRUE(drawn ? drawn->soup.triangles == whole.soup.triangles : wasRefused);
    EXPECT_TRUE(State() == before);
  });
}

}  // namespace
