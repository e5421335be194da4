// Each basic operation with the one that takes it back, on one spot of models that grow: without a history,
// with an open one, and undone. Beside them the check of the whole model that closes a step.
#include <benchmark/benchmark.h>

#include <algorithm>
#include <cstdint>
#include <ctime>
#include <string>

#include "../tests/support/access.h"
#include "basic/kxBasic.h"
#include "curve/kxCurve.h"
#include "curve/kxPoint.h"
#include "element/kxAtData.h"
#include "euler/kxGrpOp.h"
#include "history/kxHistory.h"
#include "host/kxGeom1.h"
#include "memory.h"
#include "surface/kxSfSet.h"
#include "surface/kxSurface.h"

// Times each basic operation together with its inverse at one fixed spot of a model that has been
// grown to a chosen size. A table of make and kill functions feeds two runners: one times the
// pairs in a plain or a history-keeping model, the other times only the undo of a closed step. A
// separate benchmark times the validity check of a whole model. Each run sets up the global world
// before the spot, so the spot is torn down while the world still exists. With a history, a step
// is open while the pairs run, and it is closed before it is undone or discarded.
struct kxTestAccess::Basic {
  static void Open(kxHistory* history) { history->Open(kxFalse, 0); }
  static void Close(kxHistory* history) { history->Close(kxFalse, nullptr); }
  static void Undo(kxHistory* history) { history->Undo(); }
  static void Prune(kxHistory* history) { history->Discard(); }
  static int Records(const kxHistory* history) { return history->current_->records_.Size(); }
};

namespace {

using History = kxTestAccess::Basic;

// A shell of two faces back to back within a polygon, and where in it the operations work.
struct Spot {
  kxBasic* basic;
  kxModel* model;
  kxHalf* half;    // first of its loop and of its vertex
  kxHalf* lone;    // of a hole in the same face
  kxPoint* point;  // carried by nothing, with data of its own
  kxPoint* noPoint;
  kxCurve* noCurve;
  kxSurface* noSurface;
  kxSfSet* set;
  kxPtr<kxAtData> value;

  explicit Spot(kxMdlType type, int elements) : basic(kx_World->Basic()), model(basic->GenMdl(type)) {
    basic->ChgMdl(model);
    if (model->LcHst()) History::Open(model->LcHst());
    kxHalf* const first = basic->Mvfs(model);
    basic->Mev(first);
    // One edge from the first vertex and a second that closes the loop give a polygon of two
    // sides, with a face on either side.
    basic->Mef(first->NextHf(), first);
    half = Edge()->LfHf();
    basic->Mev(half);
    basic->MrkHfLp(Edge()->LfHf());
    // Taken before Kemr removes the connecting edge, because the edge can no longer be asked for
    // it afterwards. What stays behind is the far vertex, as a loop of its own in the same face.
    lone = Edge()->RtHf();
    basic->Kemr(Edge()->LfHf(), lone);

    basic->Mpt(point = new kxPoint(new kxPtData(1, 2, 3), model->MdlTol()), model);
    basic->Mpt(noPoint = new kxPoint, model);
    basic->Mcv(noCurve = new kxCurve, model);
    basic->Msf(noSurface = new kxSurface, model);
    set = basic->Mss(model);
    value = new kxAtInt("_$Bench");
    const int numbers[] = {1, 2, 3, 4};
    value->SetData(numbers, 4);

    // The highest numbers of halves, vertices and edges stand for the size; faces and loops are
    // left out. Each pass splits the edge of half, so the polygon gains sides while the number of
    // faces stays the same.
    while (model->MaxHfID() + model->MaxVxID() + model->MaxEdID() < elements) {
      basic->Mve(half);
      // Marks half again after each split, so that it stays the first of its vertex, as the field
      // promises.
      basic->MrkHfVx(half);
      // Drops the records now and then, so that building a large model does not pile up a history
      // as large.
      if (model->LcHst() && History::Records(model->LcHst()) > 10000) Forget();
    }
    Forget();
  }
  // A destructor is noexcept by default, and an exception leaving it would end the program; this
  // one lets exceptions from the operations through. The loose objects go first, while their model
  // still exists.
  ~Spot() noexcept(false) {
    for (kxPoint* p : {point, noPoint}) basic->ErasePt(p);
    basic->EraseCv(noCurve);
    basic->EraseSf(noSurface);
    basic->Kss(set);
    basic->DelMdl(model);
  }
  // A copy would hold the same pointers, and both destructors would then erase the same objects.
  Spot(const Spot&) = delete;

  kxShell* Shell() const { return model->TopShl(); }
  kxEdge* Edge() const { return Shell()->TopEd(); }  // the newest
  // Leaves a new, empty step open, so the caller can go on at once. Without a history it does
  // nothing, which lets the runners call it for both model types.
  void Forget() const {                              // the steps so far
    if (!model->LcHst()) return;
    History::Close(model->LcHst());
    History::Prune(model->LcHst());
    History::Open(model->LcHst());
  }
};

// Plain function pointers, so the lambdas in the table cannot capture; all they work on comes from
// the Spot. Many kills find their target as the newest edge or the highest number, so each must
// directly follow its own make.
struct Pair {
  const char* name;
  void (*make)(Spot&);
  void (*kill)(Spot&);
};

constexpr Pair pairs[] = {
    {"MvfsKvfs", [](Spot& s) { s.basic->Mvfs(s.model); },
     [](Spot& s) { s.basic->Kvfs(s.Shell()->TopVx()->VxHf()); }},
    {"MevKev", [](Spot& s) { s.basic->Mev(s.half); }, [](Spot& s) { s.basic->Kev(s.Edge()->RtHf()); }},
    {"MveKve", [](Spot& s) { s.basic->Mve(s.half); }, [](Spot& s) { s.basic->Kve(s.Edge()->RtHf()); }},
    {"SvmeJvke", [](Spot& s) { s.basic->Svme(s.half, s.half); },
     [](Spot& s) { s.basic->Jvke(s.Edge()->RtHf(), s.Edge()->LfHf()); }},
    {"MefKef", [](Spot& s) { s.basic->Mef(s.half, s.half); },
     [](Spot& s) { s.basic->Kef(s.Edge()->LfHf(), s.Edge()->RtHf()); }},
    {"MekrKemr", [](Spot& s) { s.basic->Mekr(s.half, s.lone); },
     [](Spot& s) { s.basic->Kemr(s.Edge()->LfHf(), s.Edge()->RtHf()); }},
    {"MfkrhKfmrh", [](Spot& s) { s.basic->Mfkrh(s.lone->HfLp()); },
     [](Spot& s) { s.basic->Kfmrh(s.half->HfLp()->LpFc(), s.lone->HfLp()); }},
    {"XchgHf", [](Spot& s) { s.basic->XchgHf(s.Edge()); }, [](Spot& s) { s.basic->XchgHf(s.Edge()); }},
    {"MrkVx", [](Spot& s) { s.basic->MrkVx(s.half->HfVx(), kxTrue); },
     [](Spot& s) { s.basic->MrkVx(s.lone->HfVx(), kxTrue); }},
    {"MptKpt", [](Spot& s) { s.basic->Mpt(new kxPoint(new kxPtData(1, 2, 3), 0.25), s.model); },
     [](Spot& s) {
       // The point just made has the highest number. The pointer is fetched before Kpt, since the
       // delete after it still needs it.
       kxPoint* const point = s.model->FindPt(s.model->MaxPtID());
       s.basic->Kpt(point);
       delete point;
     }},
    {"CptUpt", [](Spot& s) { s.basic->Cpt(s.point, s.noPoint); }, [](Spot& s) { s.basic->Upt(s.noPoint); }},
    {"Tpt3Dpt3", [](Spot& s) { s.basic->Tpt3(s.half->HfVx(), s.point); },
     [](Spot& s) { s.basic->Dpt3(s.point); }},
    {"Tcv3Dcv3", [](Spot& s) { s.basic->Tcv3(s.half->HfEd(), s.noCurve); },
     [](Spot& s) { s.basic->Dcv3(s.noCurve); }},
    {"Tsf3Dsf3", [](Spot& s) { s.basic->Tsf3(s.half->HfLp()->LpFc(), s.noSurface); },
     [](Spot& s) { s.basic->Dsf3(s.noSurface); }},
    {"MssKss", [](Spot& s) { s.basic->Mss(s.model); },
     [](Spot& s) { s.basic->Kss(s.model->FindSs(s.model->MaxSsID())); }},
    {"TssDss", [](Spot& s) { s.basic->Tss(s.Shell(), s.set); }, [](Spot& s) { s.basic->Dss(s.set); }},
    {"SetAtDelAt", [](Spot& s) { s.basic->SetAt(s.half->HfVx(), s.value); },
     [](Spot& s) { s.basic->DelAt(s.half->HfVx(), s.value->AtName()); }},
};

// Pairs in one iteration. Pausing the clock has a cost of its own, which is thus spread over 1000
// pairs.
constexpr int batch = 1000;

struct World {
  World() {
    WarmMemory(std::size_t{1} << 29);
    kxWorld::NewWld(nullptr);
    kx_World->InitWld(new kxGeom1, new kxTopo1);
    kx_World->RegAttr(new kxAtInt("_$Bench"));
  }
  ~World() {
    kx_World->TermWld();
    kxWorld::DelWld();
  }
};

// Shows seconds for one pair: the library multiplies batch by the iterations, divides by the time
// and inverts the result. For 10 iterations in 0.002 s that is 10000 / 0.002 = 5000000 a second,
// inverted 200 ns.
void PerPair(benchmark::State& state) {
  state.counters["each"] =
      benchmark::Counter(batch, benchmark::Counter::kIsIterationInvariantRate | benchmark::Counter::kInvert);
}

void Do(benchmark::State& state, const Pair& pair, kxMdlType type) {
  const World world;
  Spot spot(type, static_cast<int>(state.range(0)));
  std::size_t before = BytesInUse();
  std::size_t bytes = SIZE_MAX;  // the least: now and then the model's index grows, too
  for (auto _ : state) {
    for (int i = 0; i < batch; ++i) {
      pair.make(spot);
      pair.kill(spot);
    }
    state.PauseTiming();
    bytes = std::min(bytes, BytesInUse() - before);
    spot.Forget();
    // Taken anew after Forget, because discarding the records changes the bytes in use.
    before = BytesInUse();
    state.ResumeTiming();
  }
  PerPair(state);
  // Counts one record for each make and each kill, 2000 an iteration; 160000 bytes would give 80 a
  // record.
  if (type == kxMdlHistory) state.counters["bytes/record"] = static_cast<double>(bytes) / (2 * batch);
}

void Undo(benchmark::State& state, const Pair& pair) {
  const World world;
  Spot spot(kxMdlHistory, static_cast<int>(state.range(0)));
  kxHistory* const history = spot.model->LcHst();
  for (auto _ : state) {
    for (int i = 0; i < batch; ++i) {
      pair.make(spot);
      pair.kill(spot);
    }
    History::Close(history);
    // Only the undo lies between the two clock readings, which measure processor time. The pairs,
    // the closing and the reopening stay out because this benchmark is registered with manual
    // time.
    const std::clock_t start = std::clock();
    History::Undo(history);
    state.SetIterationTime(static_cast<double>(std::clock() - start) / CLOCKS_PER_SEC);
    History::Open(history);
    spot.Forget();
  }
  PerPair(state);
}

void CheckModel(benchmark::State& state) {
  const World world;
  const Spot spot(kxMdlPlain, static_cast<int>(state.range(0)));
  for (auto _ : state) {
    if (spot.model->IsValid() == kxStatInvalid) state.SkipWithError("invalid model");
  }
  state.counters["each"] =
      benchmark::Counter(static_cast<double>(state.range(0)),
                         benchmark::Counter::kIsIterationInvariantRate | benchmark::Counter::kInvert);
}
BENCHMARK(CheckModel)->Arg(1000)->Arg(100000)->Arg(1000000);

// Its initializer runs before main and registers every pair in three variants at three sizes. The
// table is constexpr, so it is ready by then.
const bool registered = [] {
  const auto sizes = [](benchmark::internal::Benchmark* b) {
    b->Arg(1000)->Arg(100000)->Arg(1000000)->MinTime(0.05);
    return b;
  };
  for (const Pair& pair : pairs) {
    const std::string name = pair.name;
    sizes(benchmark::RegisterBenchmark((name + "/plain").c_str(), Do, pair, kxMdlPlain));
    sizes(benchmark::RegisterBenchmark((name + "/logged").c_str(), Do, pair, kxMdlHistory));
    sizes(benchmark::RegisterBenchmark((name + "/undone").c_str(), Undo, pair))->UseManualTime();
  }
  return true;
}();

}  // namespace
