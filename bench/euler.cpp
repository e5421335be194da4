// The Euler operators as a host calls them: each with the one that takes it back, logged, on one spot of
// shells that grow; whole steps, which build a box or split a face; and the search for instances.
#include <benchmark/benchmark.h>

#include <string>

#include "basic/kxBasic.h"
#include "curve/kxCurve.h"
#include "curve/kxPoint.h"
#include "element/kxWorld.h"
#include "euler/kxEuler.h"
#include "euler/kxGrpOp.h"
#include "history/kxHstOp.h"
#include "host/kxGeom1.h"
#include "memory.h"
#include "surface/kxSfSet.h"
#include "surface/kxSurface.h"
#include "torus.h"

namespace {

constexpr int elementsPerTriangle = 7;  // a face, a loop, three halves, 1.5 edges and half a vertex

kxPoint Point(const kxVector& position) { return kxPoint().Point(position, 0.0); }
kxFace* FaceOf(const kxHalf* h) { return h->HfLp()->LpFc(); }

// A world whose current model has a history and, on request, a torus of triangles.
struct World {
  explicit World(int triangles) {
    WarmMemory(std::size_t{1} << 29);
    kxWorld::NewWld(nullptr);
    kx_World->InitWld(new kxGeom1, new kxTopo1);
    euler = kx_World->Euler();
    history = kx_World->HstOp();
    euler->ChgMdl(model = euler->GenMdl(kxMdlPlain));
    if (triangles > 0) euler->GenShl(Torus(triangles), kxSsAll, nullptr, nullptr, kxFalse);
    euler->SetHst(model);
  }
  World(const World&) = delete;
  ~World() {
    kx_World->TermWld();
    kxWorld::DelWld();
  }

  kxHalf* Dot(const kxVector& position) const {
    kxPoint point = Point(position);
    return euler->Msss(kxSsAll, &point, nullptr);
  }
  kxHalf* Draw(kxHalf* from, const kxVector& to, kxCurve* curve = nullptr) const {
    kxPoint point = Point(to);
    euler->Mev(from, &point, curve);
    return from->PrevHf();
  }

  kxEuler* euler;
  kxHstOp* history;
  kxModel* model;
};

// Where in the torus the operators work.
struct Spot : World {
  explicit Spot(int elements) : World(elements / elementsPerTriangle) {
    history->LcOpen(model, kxFalse, 0);
    h = model->TopShl()->TopFc()->OutLp()->LpHf();
    far = h->MateHf()->NextHf()->MateHf()->NextHf()->MateHf();
    euler->Dsf(FaceOf(h));
    kxHalf* const tip = Draw(h, {0.7, 0.2, 0});
    euler->Kemr(tip->MateHf(), tip, nullptr);
    lone = tip;
    euler->Dsf(FaceOf(far));
    group = euler->GenGrp();
    child = euler->GenGrp();
    const kxVector a = h->Curve3D().StrPnt(), b = h->Curve3D().EndPnt(), up(0, 0, 1);
    const kxVector points[] = {a, a + up, b + up, b};
    curve.Bez3(points, 0);
    if (h != h->HfEd()->LfHf()) euler->XchgHf(h->HfEd());
    point.Point((a + b) / 2, 0.0);
  }

  kxHalf* h;     // in a face without surface
  kxHalf* lone;  // of a ring in that face
  kxHalf* far;   // in another face without surface, which shares no edge with the first
  kxGroup *group, *child;
  kxPoint point;  // in the middle of the edge of h
  kxCurve curve;  // for that edge
};

const struct Pair {
  const char* name;
  void (*run)(Spot&, kxEuler&);
} pairs[] = {
    {"MsssKsss",
     [](Spot& s, kxEuler& e) { e.Ksss(e.Msss(kxSsAll, &s.point, nullptr), nullptr, nullptr, nullptr); }},
    {"McssKcss", [](Spot& s, kxEuler& e) { e.Kcss(e.Mcss(kxCsAll, &s.point), nullptr, nullptr); }},
    {"MevKev",
     [](Spot& s, kxEuler& e) {
       e.Mev(s.h, &s.point, nullptr);
       e.Kev(s.h->PrevHf(), nullptr, nullptr);
     }},
    {"MveKve",
     [](Spot& s, kxEuler& e) {
       e.Mve(s.h, &s.point);
       e.Kve(s.h->PrevHf()->MateHf(), nullptr);
     }},
    {"SvmeJvke",
     [](Spot& s, kxEuler& e) {
       kxHalf* const other = s.h->MateHf()->NextHf();
       e.Svme(s.h, other);
       e.Jvke(other->PrevHf(), s.h->PrevHf());
     }},
    {"MefKef",
     [](Spot& s, kxEuler& e) {
       kxHalf* const other = s.h->NextHf();
       e.Mef(s.h, other, nullptr);
       e.Kef(other->PrevHf(), s.h->PrevHf(), nullptr);
     }},
    {"MekrKemr",
     [](Spot& s, kxEuler& e) {
       e.Mekr(s.h, s.lone, nullptr);
       e.Kemr(s.lone->PrevHf(), s.lone, nullptr);
     }},
    {"KfmrhMfkrh",
     [](Spot& s, kxEuler& e) {  // a handle: the shell stays one
       e.Kfmrh(FaceOf(s.h), s.far->HfLp());
       e.Mfkrh(s.far->HfLp());
     }},
    {"MfkrhKfmrh",
     [](Spot& s, kxEuler& e) {  // the ring leaves the shell
       e.Mfkrh(s.lone->HfLp());
       e.Kfmrh(FaceOf(s.h), s.lone->HfLp());
     }},
    {"MfkrhKfmrhOld",
     [](Spot& s, kxEuler& e) {  // the same, with nearly all vertices behind that of the ring
       kx_World->Basic()->MrkVx(kxRing::Last(s.lone->HfVx()), kxFalse);
       e.Mfkrh(s.lone->HfLp());
       e.Kfmrh(FaceOf(s.h), s.lone->HfLp());
     }},
    {"XchgHf",
     [](Spot& s, kxEuler& e) {
       for (int i = 0; i < 2; ++i) e.XchgHf(s.h->HfEd());
     }},
    {"TsfDsf",
     [](Spot& s, kxEuler& e) {
       e.Tsf(FaceOf(s.h), kxSurface());
       e.Dsf(FaceOf(s.h));
     }},
    {"Xcv", [](Spot& s, kxEuler& e) { e.Xcv(s.h->HfEd(), e.Xcv(s.h->HfEd(), s.curve)); }},
    {"Xpt", [](Spot& s, kxEuler& e) { e.Xpt(s.h->HfVx(), e.Xpt(s.h->HfVx(), s.point)); }},
    {"GenGrpDelGrp", [](Spot&, kxEuler& e) { e.DelGrp(e.GenGrp()); }},
    {"AddGrpRelGrp",
     [](Spot& s, kxEuler& e) {
       e.AddGrp(s.group, s.child, nullptr);
       e.RelGrp(s.group, s.child);
     }},
    {"AddShlRelShl",
     [](Spot& s, kxEuler& e) {
       e.AddShl(s.group, s.model->TopShl(), nullptr);
       e.RelShl(s.group, s.model->TopShl());
     }},
};

void RunPair(benchmark::State& state, const Pair& pair) {
  Spot spot(static_cast<int>(state.range(0)));
  for (auto _ : state) pair.run(spot, *spot.euler);
  if (spot.model->IsValid() != kxStatOk) state.SkipWithError("invalid model");
}

const bool registered = [] {
  for (const Pair& pair : pairs) {
    benchmark::RegisterBenchmark(("Euler/" + std::string(pair.name)).c_str(), RunPair, pair)
        ->Arg(1000)
        ->Arg(30000)
        ->Arg(1000000)
        ->Iterations(10000);
  }
  return true;
}();

// A square, and a corner drawn up from each of its own. draw returns the half that comes back.
template <class Draw, class Close>
void Sweep(kxHalf* first, Draw draw, Close close) {
  constexpr kxVector corners[] = {{0, 0, 0}, {1, 0, 0}, {1, 1, 0}, {0, 1, 0}};
  kxHalf *last = first, *tops[4];
  for (int i = 1; i < 4; ++i) last = draw(last, corners[i]);
  close(last, first);
  kxHalf* side = first;
  for (int i = 0; i < 4; ++i, side = side->NextHf()) tops[i] = draw(side, corners[i] + kxVector(0, 0, 1));
  for (int i = 0; i < 3; ++i) close(tops[i], tops[i + 1]);
  close(tops[3], tops[0]->PrevHf()->MateHf());
}

void BoxByOperators(const World& w) {
  Sweep(
      w.Dot({}), [&](kxHalf* from, const kxVector& to) { return w.Draw(from, to); },
      [&](kxHalf* a, kxHalf* b) { w.euler->Mef(a, b, nullptr); });
}

void BoxByBasicOperations(const World& w) {
  kxBasic* const basic = kx_World->Basic();
  const auto place = [&](const kxHalf* h, const kxVector& position) {
    kxPoint* const point = new kxPoint(Point(position));
    basic->Mpt(point, w.model);
    basic->Tpt3(h->HfVx(), point);
  };
  const auto straighten = [&](const kxHalf* h) {
    kxCurve* const curve = new kxCurve;
    basic->Mcv(curve, w.model);
    basic->Tcv3(h->HfEd(), curve);
  };
  kxHalf* const first = basic->Mvfs(w.model);
  place(first, {});
  basic->Tss(first->HfVx()->VxShl(), basic->Mss(w.model));
  Sweep(
      first,
      [&](kxHalf* from, const kxVector& to) {
        basic->MrkHfLp(from);
        basic->MrkHfVx(from);
        basic->Mev(from);
        place(from->PrevHf(), to);
        straighten(from->PrevHf());
        return from->PrevHf();
      },
      [&](kxHalf* a, kxHalf* b) {
        basic->MrkHfLp(a);
        basic->MrkHfVx(a);
        basic->MrkHfVx(b);
        basic->Mef(a, b);
        straighten(b->PrevHf());
      });
}

void SplitFace(const World& w) {
  kxHalf* const half = w.model->TopShl()->TopFc()->OutLp()->LpHf();
  w.euler->Mef(half, half->PrevHf(), nullptr);
}

// In a model whose only shell has that many faces. The last undo leaves it as it was.
void Step(benchmark::State& state, void (*edit)(const World&), int newFaces) {
  const World w(static_cast<int>(state.range(0)));
  w.history->LcOpen(w.model, kxFalse, 0);
  w.history->LcClose(w.model, nullptr);  // the first check is of all
  const int faces = w.model->MaxFcID();
  for (auto _ : state) {
    w.history->LcOpen(w.model, kxFalse, 0);
    edit(w);
    w.history->LcClose(w.model, nullptr);
    w.history->LcUndo(w.model);
    w.history->LcRedo(w.model);
    if (w.model->MaxFcID() != faces + newFaces) state.SkipWithError("wrong result");
    w.history->LcUndo(w.model);
  }
}
BENCHMARK_CAPTURE(Step, box, BoxByOperators, 6)->Arg(100)->Arg(3000)->Arg(100000)->MinTime(0.1);
BENCHMARK_CAPTURE(Step, basicBox, BoxByBasicOperations, 6)->Arg(100)->Arg(3000)->Arg(100000)->MinTime(0.1);
BENCHMARK_CAPTURE(Step, split, SplitFace, 1)->Arg(1000)->Arg(200000)->MinTime(0.1);

void FindInstances(benchmark::State& state, const World& w, int classes) {
  for (auto _ : state) {
    if (w.euler->ChkTrsCv(nullptr, "E#Class", "E#Matrix", 0) != classes) state.SkipWithError("wrong classes");
  }
}

// Closed curves all have one key. Each shape is there twice.
void InstancesOfClosedCurves(benchmark::State& state) {
  const World w(0);
  const int count = static_cast<int>(state.range(0));
  w.history->LcOpen(w.model, kxFalse, 0);
  for (int i = 0; i < count; ++i) {
    const kxVector p(i, 0, 0);
    const kxVector points[] = {p, p + kxVector(1 + 0.01 * (i / 2), 0, 0), p + kxVector(1, 1, 1),
                               p + kxVector(0, 2, 0), p};
    const double knots[] = {0, 0, 0, 0, 0.4, 1, 1, 1, 1};
    kxCurve curve;
    w.Draw(w.Dot(p), p, &curve.Nurbs(3, 5, knots, points, 0, 0));
  }
  FindInstances(state, w, count / 2);
  state.SetItemsProcessed(state.iterations() * count);
}
BENCHMARK(InstancesOfClosedCurves)->Arg(100)->Arg(1000)->Arg(10000)->MinTime(0.1);

// Two ways lead from each level to the next.
void InstancesBelowSharedGroups(benchmark::State& state) {
  const World w(0);
  w.history->LcOpen(w.model, kxFalse, 0);
  kxGroup* level = w.euler->GenGrp();
  for (int i = 0; i < state.range(0); ++i) {
    kxGroup* const below = w.euler->GenGrp();
    for (kxGroup* way : {w.euler->GenGrp(), w.euler->GenGrp()}) {
      w.euler->AddGrp(level, way, nullptr);
      w.euler->AddGrp(way, below, nullptr);
    }
    level = below;
  }
  FindInstances(state, w, 0);
}
BENCHMARK(InstancesBelowSharedGroups)->Arg(10)->Arg(100)->Arg(1000)->MinTime(0.1);

}  // namespace
