// What the basic operations refuse. Whatever they are given, a refusal has changed nothing and logged
// nothing.
#include <gtest/gtest.h>

#include <climits>

#include "basic/scene.h"
#include "curve/kxCvLine.h"
#include "support/raised.h"
#include "support/world.h"

namespace {

// A call that must be refused, with the state that it starts from. ChangesNothing runs prepare,
// which has to succeed, then call, which has to raise the error and leave the model and its log as
// they were. The two are plain function pointers; lambdas without captures convert to them.
struct Refusal {
  const char* operation;
  // Only shown when a row fails. Nothing compares it with the cause that the operation really
  // found, so it is up to prepare to leave just one cause.
  const char* reason;
  void (*prepare)(Scene&);
  void (*call)(Scene&);
  // The name of the error as Raised gives it. Rows that are refused with another one, such as
  // Assert or InvMatrix, name it at their end.
  const char* error = "InvBasic";
};

// Shapes that the cases start from.
void Dot(Scene& s) { s.Dot(); }
// Most topology rows rest on these IDs. Edge 1 has halves 1 and 2, edge 2 has 3 and 4, the left
// one first. Halves 1 and 3 form one loop, 2 and 4 the other; 2 and 3 start at one vertex, 1 and 4
// at the other. Half 3 is the first of its loop, and 3 and 4 are the halves of their vertices.
void Lamina(Scene& s) { s.Lamina(); }
// Face 1 has loop 1 as its outer loop and loop 3, the newest, as a ring. Half 6 is the half of the
// lone vertex in that ring.
void Hole(Scene& s) { s.Hole(); }
// Its vertices have points, so the rows that move or scale a shell are not refused for want of
// them, as a bare lamina is.
void Leaf(Scene& s) { s.Leaf(); }
void Spike(Scene& s) { s.Lamina(), s->Mev(s.H(3)); }      // edge 3, halves 5 and 6, to vertex 3
// Mev can go on from half 6, because the first Mev left it as the first half of the loop and as
// the half of vertex 3.
void LongSpike(Scene& s) { Spike(s), s->Mev(s.H(6)); }    // and edge 4, halves 7 and 8, to vertex 4
// Kve would take this back with half 6. The rows each spoil one condition: the left half is given,
// half 6 is made the first of its loop, or the new vertex gets another edge.
void SplitEdge(Scene& s) { s.Lamina(), s->Mve(s.H(3)); }  // edge 3, halves 5 and 6, from vertex 3
void SplitVertex(Scene& s) { s.Lamina(), s->Svme(s.H(3), s.H(2)); }  // the same
void TwoDots(Scene& s) { s.Dot(), s.Dot(); }
// Points 1 and 3 have data and point 2 has none, so both wrong ways round can be tried with Cpt.
// The dot supplies a vertex to tie a point to.
void Points(Scene& s) { s.Dot(), s.MakePt(), s.MakeNoPt(), s.MakePt(); }
// Point 2 is now the head of the shared data. Upt would accept it, but refuses point 1.
void SharedPoint(Scene& s) { Points(s), s->Cpt(s.Pt(1), s.Pt(2)); }
void TiedPoint(Scene& s) { Points(s), s->Tpt3(s.V(1), s.Pt(1)); }
// Curve 1 is on edge 2, the one between halves 3 and 4 that Kef would remove. Curve 2 stays free,
// for the row that offers the edge a second curve.
void AutoCurve(Scene& s) { s.Lamina(), s.MakeNoCv(), s.MakeNoCv(), s->Tcv3(s.E(2), s.Cv(1)); }
// The surface is on face 2, the newest, which Kef and Kfmrh would otherwise be willing to remove.
void AutoSurface(Scene& s) { s.Lamina(), s.MakeNoSf(), s->Tsf3(s.F(2), s.Sf(1)); }
// Shell 1 has the set from Mss, while the one from Mcs stays free. A shell takes only one set of
// either kind, which is why Tcs is refused here.
void Sets(Scene& s) { s.Dot(), s->Mss(s.model), s->Mcs(s.model), s->Tss(s.S(1), s.Ss(1)); }
// Three values, against which ChgAt is measured. Writing two values at index 3 needs room for 5,
// but a size change of 1 gives only 4; a change of -4 would leave a size of -1.
void Numbers(Scene& s) { s.Dot(), s->SetAt(s.F(1), s.Value("_$Numbers", {1, 2, 3})); }
void Groups(Scene& s) {  // group 2 with child 1 and shell 1, and group 3
  s.Dot(), s->GenGrp(s.model), s->GenGrp(s.model), s->GenGrp(s.model);
  // Group 3 stays empty and is the newest, so DelGrp would take it until a row gives it a matrix.
  // Groups 1 and 2 must first be made the head, so that the parent or the members are what is
  // refused.
  s->AddGrp(s.G(2), s.G(1), nullptr), s->AddShl(s.G(2), s.S(1), nullptr);
}
// SepShl on face 3 would work here and bring back the second shell. The rows that use this go on
// to spoil one of its conditions, such as the order of the faces or of the vertices.
void Parts(Scene& s) {
  s.Lamina(), s.Dot(), s->MrgShl(s.S(1), s.F(3));
}  // the newest is face 3 with vertex 3
// The copy is shell 2 and the newest, just as UniShl wants it, until a row adds a newer shell or
// gives the copy a set.
void Copy(Scene& s) { s.Leaf(), s->CpyShl(s.S(1)); }
// A matrix with a zero on its diagonal and nothing beside it has no inverse, so a group or shell
// transformed with it could not be brought back.
kxMatrix Flat() {
  kxMatrix m;
  m.M_(2, 2) = 0, m.F_() = kxFalse;
  return m;
}
// Used as a temporary within a call, where it lives until the call is over. Each use makes a
// further model.
Scene Elsewhere() {  // another model, with a point
  const Scene s(kx_World->Basic()->GenMdl(kxMdlPlain));
  // The point has no data, so Cpt would accept it as its second point if it were in the same
  // model. The dot gives a vertex for Tpt3 in the same way.
  s.Dot(), s.MakeNoPt();
  return s;
}

// clang-format off
const Refusal refusals[] = {
    {"Kvfs", "the vertex has an edge",     Lamina,  [](Scene& s) { s->Kvfs(s.H(1)); }},
    {"Kvfs", "the shell is not the newest", TwoDots, [](Scene& s) { s->Kvfs(s.H(1)); }},
    {"Kvfs", "the shell has a set",        Sets,    [](Scene& s) { s->Kvfs(s.H(1)); }},
    {"Kvfs", "the shell is in a group",    [](Scene& s) { s.Dot(), s->AddShl(s->GenGrp(s.model), s.S(1), nullptr); }, [](Scene& s) { s->Kvfs(s.H(1)); }},
    {"Kvfs", "the vertex has a point",     TiedPoint, [](Scene& s) { s->Kvfs(s.H(1)); }},
    {"Kvfs", "the shell has more vertices", Hole,   [](Scene& s) { s->Kvfs(s.H(6)); }},
    {"Mev", "not the first half of the loop", [](Scene& s) { s.Lamina(), s->MrkHfVx(s.H(1)); }, [](Scene& s) { s->Mev(s.H(1)); }},
    {"Mev", "not the half of the vertex",  [](Scene& s) { s.Lamina(), s->MrkHfVx(s.H(2)); }, [](Scene& s) { s->Mev(s.H(3)); }},
    {"Kev", "the left half",               Spike, [](Scene& s) { s->Kev(s.H(5)); }},
    {"Kev", "not the first half of the loop", [](Scene& s) { Spike(s), s->MrkHfLp(s.H(3)); }, [](Scene& s) { s->Kev(s.H(6)); }},
    {"Kev", "the edge has a curve",        [](Scene& s) { Spike(s), s.MakeNoCv(), s->Tcv3(s.E(3), s.Cv(1)); }, [](Scene& s) { s->Kev(s.H(6)); }},
    {"Kev", "the edge is not the newest",  [](Scene& s) { Spike(s), s->MrkEd(s.E(1), kxFalse); }, [](Scene& s) { s->Kev(s.H(6)); }},
    {"Kev", "the vertex is not the newest", [](Scene& s) { Spike(s), s->MrkVx(s.V(1), kxFalse); }, [](Scene& s) { s->Kev(s.H(6)); }},
    {"Kev", "more edges at the vertex",
     [](Scene& s) { LongSpike(s), s->MrkHfLp(s.H(6)), s->MrkEd(s.E(3), kxFalse), s->MrkVx(s.V(3), kxFalse); }, [](Scene& s) { s->Kev(s.H(6)); }},
    {"Kev", "no edge",                     Dot, [](Scene& s) { s->Kev(s.H(1)); }, "NoMemory"},
    {"Mve", "the right half",              Lamina, [](Scene& s) { s->Mve(s.H(4)); }},
    {"Mve", "not the half of the vertex",  Lamina, [](Scene& s) { s->Mve(s.H(1)); }},
    {"Mve", "no edge",                     Dot, [](Scene& s) { s->Mve(s.H(1)); }, "NoMemory"},
    {"Kve", "the left half",               SplitEdge, [](Scene& s) { s->Kve(s.H(5)); }},
    {"Kve", "the first half of its loop",  [](Scene& s) { SplitEdge(s), s->MrkHfLp(s.H(6)); }, [](Scene& s) { s->Kve(s.H(6)); }},
    {"Kve", "more edges at the vertex",
     [](Scene& s) { SplitEdge(s), s->MrkHfVx(s.H(3)), s->Mev(s.H(3)), s->MrkHfVx(s.H(6)), s->MrkEd(s.E(3), kxFalse), s->MrkVx(s.V(3), kxFalse); },
     [](Scene& s) { s->Kve(s.H(6)); }},
    {"Svme", "not the half of the vertex", Lamina, [](Scene& s) { s->Svme(s.H(2), s.H(3)); }},
    {"Svme", "halves of two vertices",     Lamina, [](Scene& s) { s->Svme(s.H(3), s.H(4)); }},
    {"Jvke", "the halves changed round",   SplitVertex, [](Scene& s) { s->Jvke(s.H(5), s.H(6)); }},
    {"Jvke", "halves of two edges",        SplitVertex, [](Scene& s) { s->Jvke(s.H(6), s.H(3)); }},
    {"Jvke", "the first half of its loop", [](Scene& s) { SplitVertex(s), s->MrkHfLp(s.H(5)); }, [](Scene& s) { s->Jvke(s.H(6), s.H(5)); }},
    {"Jvke", "the vertex that stays is a dead end",
     [](Scene& s) { s.Lamina(), s->Svme(s.H(3), s.H(3)), s->XchgHf(s.E(3)), s->MrkVx(s.V(2), kxFalse); }, [](Scene& s) { s->Jvke(s.H(5), s.H(6)); }},
    {"Mef", "halves of two loops",         Lamina, [](Scene& s) { s->Mef(s.H(3), s.H(4)); }},
    {"Mef", "not the first half of the loop", Lamina, [](Scene& s) { s->Mef(s.H(1), s.H(3)); }},
    {"Mef", "not the half of the vertex",  Lamina, [](Scene& s) { s->Mef(s.H(3), s.H(1)); }},
    {"Kef", "the halves changed round",    Lamina, [](Scene& s) { s->Kef(s.H(4), s.H(3)); }},
    {"Kef", "halves of two edges",         Lamina, [](Scene& s) { s->Kef(s.H(3), s.H(2)); }},
    {"Kef", "the face has a hole",         [](Scene& s) { s.Hole(), s->RingMv(s.L(3), s.F(2), nullptr); }, [](Scene& s) { s->Kef(s.H(3), s.H(4)); }},
    {"Kef", "the face is not the newest",  [](Scene& s) { s.Lamina(), s->MrkFc(s.F(1), kxFalse); }, [](Scene& s) { s->Kef(s.H(3), s.H(4)); }},
    {"Kef", "the face has a surface",      AutoSurface, [](Scene& s) { s->Kef(s.H(3), s.H(4)); }},
    {"Kef", "the edge has a curve",        AutoCurve, [](Scene& s) { s->Kef(s.H(3), s.H(4)); }},
    {"Kef", "one loop on both sides",      Spike, [](Scene& s) { s->Kef(s.H(5), s.H(6)); }},
    {"Kemr", "two loops",                  Lamina, [](Scene& s) { s->Kemr(s.H(3), s.H(4)); }},
    {"Kemr", "halves of two edges",        Lamina, [](Scene& s) { s->Kemr(s.H(3), s.H(1)); }},
    {"Mekr", "one loop",                   Lamina, [](Scene& s) { s->Mekr(s.H(3), s.H(1)); }},
    {"Mekr", "loops of two faces",         Lamina, [](Scene& s) { s->Mekr(s.H(3), s.H(4)); }},
    {"Mekr", "the loop is the outer one",  [](Scene& s) { s.Hole(), s->MrkLp(s.L(1)); }, [](Scene& s) { s->Mekr(s.H(6), s.H(3)); }},
    {"Mekr", "the loop is not the newest", [](Scene& s) { s.Hole(), s->MrkLp(s.L(1)); }, [](Scene& s) { s->Mekr(s.H(3), s.H(6)); }},
    {"Kfmrh", "one face",                  Lamina, [](Scene& s) { s->Kfmrh(s.F(2), s.L(2)); }},
    {"Kfmrh", "faces of two shells",       TwoDots, [](Scene& s) { s->Kfmrh(s.F(1), s.L(2)); }},
    {"Kfmrh", "the face is not the newest", Lamina, [](Scene& s) { s->Kfmrh(s.F(2), s.L(1)); }},
    {"Kfmrh", "the face has a surface",    AutoSurface, [](Scene& s) { s->Kfmrh(s.F(1), s.L(2)); }},
    {"Kfmrh", "the face has a hole",       [](Scene& s) { s.Hole(), s->MrkFc(s.F(1), kxFalse); }, [](Scene& s) { s->Kfmrh(s.F(2), s.L(1)); }},
    {"Mfkrh", "the outer loop",            Lamina, [](Scene& s) { s->Mfkrh(s.L(1)); }},
    {"Mfkrh", "the loop is not the newest", [](Scene& s) { s.Hole(), s->MrkLp(s.L(1)); }, [](Scene& s) { s->Mfkrh(s.L(3)); }},
    {"RingMv", "the outer loop",           Lamina, [](Scene& s) { s->RingMv(s.L(1), s.F(2), nullptr); }},
    {"RingMv", "faces of two shells",      [](Scene& s) { s.Hole(), s.Dot(); }, [](Scene& s) { s->RingMv(s.L(3), s.F(3), nullptr); }},

    {"Mpt", "it is in the model",          Points, [](Scene& s) { s->Mpt(s.Pt(1), s.model); }},
    {"Mpt", "its data is in the model",    Points, [](Scene& s) { kxPoint copy(*s.Pt(1)); s->Mpt(&copy, s.model); }},
    {"Mpt", "a parameter",                 Dot, [](Scene& s) { kxPoint t(new kxPtData(0.5), nullptr); s->Mpt(&t, s.model); }},
    {"Mpt", "it has parameters",           Dot,
     [](Scene& s) { const kxPoint t(new kxPtData(0.5), nullptr); kxPoint p = kxPoint(new kxPtData, 1).List(t, 1, 0); s->Mpt(&p, s.model); }},
    {"Mcv", "a line",                      Dot, [](Scene& s) { kxCurve line(new kxCvLine({0, 0, 0}, {1, 0, 0}, kxSpModel), 1); s->Mcv(&line, s.model); }},
    {"Msf", "a plane",                     Dot, [](Scene& s) { kxSurface plane; plane.Plane({0, 0, 0}, {0, 0, 1}); s->Msf(&plane, s.model); }},
    {"Kpt", "a vertex has it",             TiedPoint, [](Scene& s) { s->Kpt(s.Pt(1)); }},
    {"Kpt", "its data is shared",          SharedPoint, [](Scene& s) { s->Kpt(s.Pt(2)); }},
    {"Kpt", "it is free",                  Dot, [](Scene& s) { kxPoint free; s->Kpt(&free); }},
    {"Cpt", "the first has no data",       Points, [](Scene& s) { s->Cpt(s.Pt(2), s.Pt(2)); }},
    {"Cpt", "the second has data",         Points, [](Scene& s) { s->Cpt(s.Pt(1), s.Pt(3)); }},
    {"Cpt", "the first is not the head",   [](Scene& s) { SharedPoint(s), s.MakeNoPt(); }, [](Scene& s) { s->Cpt(s.Pt(1), s.Pt(4)); }},
    {"Cpt", "points of two models",        Points, [](Scene& s) { s->Cpt(s.Pt(1), Elsewhere().Pt(1)); }},
    {"Ccv", "a curve built on demand",     [](Scene& s) { AutoCurve(s), s.MakeCv(); }, [](Scene& s) { s->Ccv(s.Cv(3), s.Cv(1), kxFalse); }},
    {"Upt", "its data is not shared",      Points, [](Scene& s) { s->Upt(s.Pt(1)); }},
    {"Upt", "it is not the head",          SharedPoint, [](Scene& s) { s->Upt(s.Pt(1)); }},
    {"Upt", "a vertex has it",             [](Scene& s) { SharedPoint(s), s->Tpt3(s.V(1), s.Pt(2)); }, [](Scene& s) { s->Upt(s.Pt(2)); }},
    {"Tpt3", "the vertex has a point",     TiedPoint, [](Scene& s) { s->Tpt3(s.V(1), s.Pt(3)); }},
    {"Tpt3", "a vertex has the point",     [](Scene& s) { TiedPoint(s), s.Dot(); }, [](Scene& s) { s->Tpt3(s.V(2), s.Pt(1)); }},
    {"Tpt3", "no data",                    Points, [](Scene& s) { s->Tpt3(s.V(1), s.Pt(2)); }},
    {"Tpt3", "things of two models",       Points, [](Scene& s) { s->Tpt3(Elsewhere().V(1), s.Pt(1)); }},
    {"Tcv3", "the edge has a curve",       AutoCurve, [](Scene& s) { s->Tcv3(s.E(2), s.Cv(2)); }},
    {"Tcv3", "an edge has the curve",      AutoCurve, [](Scene& s) { s->Tcv3(s.E(1), s.Cv(1)); }},
    {"Dpt3", "no vertex has it",           Points, [](Scene& s) { s->Dpt3(s.Pt(1)); }},
    {"MrkPt", "a parameter",               Dot, [](Scene& s) { kxPoint t(new kxPtData(0.5), nullptr); s->MrkPt(&t); }},

    {"Kss", "a shell has it",              Sets, [](Scene& s) { s->Kss(s.Ss(1)); }},
    {"Tcs", "the shell has a set",         Sets, [](Scene& s) { s->Tcs(s.S(1), s.Cs(1)); }},
    {"Tss", "a shell has the set",         [](Scene& s) { Sets(s), s.Dot(); }, [](Scene& s) { s->Tss(s.S(2), s.Ss(1)); }},
    {"Dcs", "no shell has it",             Sets, [](Scene& s) { s->Dcs(s.Cs(1)); }},
    {"Ttyss", "it has a type",             [](Scene& s) { Sets(s), s->Ttyss(s.Ss(1), kxSsBezier); }, [](Scene& s) { s->Ttyss(s.Ss(1), kxSsAll); }},

    {"DelGrp", "not the newest",           Groups, [](Scene& s) { s->DelGrp(s.G(1)); }},
    {"DelGrp", "it has a matrix",          [](Scene& s) { Groups(s), s->TrsGrp(s.G(3), kxMatrix().Scale(2)); }, [](Scene& s) { s->DelGrp(s.G(3)); }},
    {"DelGrp", "it has members",           [](Scene& s) { Groups(s), s->MrkGrp(s.G(2)); }, [](Scene& s) { s->DelGrp(s.G(2)); }, "Assert"},
    {"DelGrp", "it has a parent",          [](Scene& s) { Groups(s), s->MrkGrp(s.G(1)); }, [](Scene& s) { s->DelGrp(s.G(1)); }, "Assert"},
    {"AddGrp", "it is there",              Groups, [](Scene& s) { s->AddGrp(s.G(2), s.G(1), nullptr); }, "Assert"},
    {"AddGrp", "before one that is not there", Groups, [](Scene& s) { s->AddGrp(s.G(2), s.G(3), s.G(2)); }, "Assert"},
    {"AddGrp", "groups of two models",     Groups, [](Scene& s) { s->AddGrp(s.G(2), s->GenGrp(Elsewhere().model), nullptr); }, "Assert"},
    {"RelGrp", "it is not there",          Groups, [](Scene& s) { s->RelGrp(s.G(2), s.G(3)); }, "Assert"},
    {"AddShl", "it is in a group",         Groups, [](Scene& s) { s->AddShl(s.G(3), s.S(1), nullptr); }, "Assert"},
    {"AddShl", "before one that is not there", [](Scene& s) { Groups(s), s.Dot(), s.Dot(); }, [](Scene& s) { s->AddShl(s.G(2), s.S(2), s.S(3)); }, "Assert"},
    {"RelShl", "it is in another group",   Groups, [](Scene& s) { s->RelShl(s.G(3), s.S(1)); }, "Assert"},
    {"TrsGrp", "there is no way back",     Groups, [](Scene& s) { s->TrsGrp(s.G(3), Flat()); }, "InvMatrix"},

    {"MvShl", "a vertex has no point",     Lamina, [](Scene& s) { s->MvShl(s.S(1), {1, 2, 3}); }, "Assert"},
    {"RotShl", "no axis",                  Leaf, [](Scene& s) { s->RotShl(s.S(1), {0, 0, 0}, {0, 0, 0}, 1); }, "Assert"},
    {"SclShl", "to nothing",               Leaf, [](Scene& s) { s->SclShl(s.S(1), {0, 0, 0}, 0); }, "InvVector"},
    {"MirShl", "the normal has another length", Leaf, [](Scene& s) { s->MirShl(s.S(1), {0, 0, 0}, {0, 0, 1.01}); }, "Assert"},
    {"TrsShl", "undo could not bring it back", Leaf, [](Scene& s) { s->TrsShl(s.S(1), Flat()); }, "InvMatrix"},
    {"SepShl", "nothing would stay",       Lamina, [](Scene& s) { s->SepShl(s.F(2)); }},
    {"SepShl", "the face is not the newest", Parts, [](Scene& s) { s->SepShl(s.F(1)); }},
    {"SepShl", "other vertices are newer", [](Scene& s) { Parts(s), s->MrkVx(s.V(1), kxFalse); }, [](Scene& s) { s->SepShl(s.F(3)); }},
    {"SepShl", "a face of it stands elsewhere", [](Scene& s) { Parts(s), s->MrkFc(s.F(1), kxTrue), s->MrkVx(s.V(1), kxFalse), s->MrkEd(s.E(1), kxFalse); },
     [](Scene& s) { s->SepShl(s.F(1)); }},
    {"SepShl", "two vertices without edges", [](Scene& s) { Parts(s), s.Dot(), s->MrgShl(s.S(1), s.F(4)), s->Kfmrh(s.F(3), s.L(4)), s->MrkFc(s.F(3), kxFalse); },
     [](Scene& s) { s->SepShl(s.F(3)); }},
    {"MrgShl", "one shell",                Lamina, [](Scene& s) { s->MrgShl(s.S(1), s.F(2)); }},
    {"MrgShl", "the other is not the newest", TwoDots, [](Scene& s) { s->MrgShl(s.S(2), s.F(1)); }},
    {"MrgShl", "not its newest face",      [](Scene& s) { s.Lamina(), s.Dot(), s->MrkShl(s.S(1)); }, [](Scene& s) { s->MrgShl(s.S(2), s.F(1)); }},
    {"MrgShl", "one is in a group",        [](Scene& s) { Groups(s), s.Dot(); }, [](Scene& s) { s->MrgShl(s.S(1), s.F(2)); }},
    {"MrgShl", "the other has a set",      [](Scene& s) { TwoDots(s), s->Tss(s.S(2), s->Mss(s.model)); }, [](Scene& s) { s->MrgShl(s.S(1), s.F(2)); }},
    {"UniShl", "one shell",                Lamina, [](Scene& s) { s->UniShl(s.S(1), s.S(1)); }},
    {"UniShl", "the copy is not the newest", [](Scene& s) { Copy(s), s.Dot(); }, [](Scene& s) { s->UniShl(s.S(1), s.S(2)); }},
    {"UniShl", "the copy has a set",       [](Scene& s) { Copy(s), s->Tss(s.S(2), s->Mss(s.model)); }, [](Scene& s) { s->UniShl(s.S(1), s.S(2)); }},

    {"SetAt", "the name is unknown",       Dot, [](Scene& s) { s->SetAt(s.F(1), s.Value("_$Unknown", {1})); }, "Assert"},
    {"SetAt", "not topology",              Points, [](Scene& s) { s->SetAt(s.Pt(1), s.Value("_$Numbers", {1})); }, "Assert"},
    {"SetAt", "undo could not bring the old value back", Numbers, [](Scene& s) { s->SetAt(s.F(1), s.Value("_$Numbers", {4})); }, "Assert"},
    {"DelAt", "the name is unknown",       Dot, [](Scene& s) { s->DelAt(s.F(1), "_$Unknown"); }, "Assert"},
    {"ChgAt", "it is not there",           Dot, [](Scene& s) { s->ChgAt(s.F(1), s.Value("_$Numbers", {4}), 0, 0); }, "Assert"},
    {"ChgAt", "before the first value",    Numbers, [](Scene& s) { s->ChgAt(s.F(1), s.Value("_$Numbers", {4}), -1, 0); }, "Assert"},
    {"ChgAt", "beyond the last value",     Numbers, [](Scene& s) { s->ChgAt(s.F(1), s.Value("_$Numbers", {4, 5}), 3, 1); }, "Assert"},
    {"ChgAt", "a negative size",           Numbers, [](Scene& s) { s->ChgAt(s.F(1), s.Value("_$Numbers", {4}), 0, -4); }, "Assert"},
    {"ChgAt", "no room for the name",      [](Scene& s) { s.Dot(), s->SetAt(s.F(1), s.Value("_$NumbersWithALongName", {1})); },
     [](Scene& s) { s->ChgAt(s.F(1), s.Value("_$NumbersWithALongName", {4}), 0, 0); }, "Assert"},

    {"Mev", "no more IDs",
     [](Scene& s) { s.Dot(); int ids[32] = {}; ids[kxElHalf - 16] = INT_MAX; s->SetMax(ids, s.model); }, [](Scene& s) { s->Mev(s.H(1)); }, "Overflow"},
};
// clang-format on

class RefusalTest : public WorldTest {
 protected:
  // The long name is for the row in which ChgAt finds no room for it. The name _$Unknown must stay
  // unregistered, as the rows for SetAt and DelAt count on that.
  RefusalTest() {
    for (const char* name : {"_$Numbers", "_$NumbersWithALongName"}) kx_World->RegAttr(new kxAtInt(name));
  }
  // The history has to be open; otherwise the rows would end with HstClosed instead of the error
  // that they are about. The Scene is returned by value and goes on referring to the same model.
  static Scene NewScene() {
    const Scene scene(NewModel(kxMdlHistory));
    kxTestAccess::Basic::Open(scene.model->LcHst());
    return scene;
  }

  // Calls an operation with nothing but null.
  template <class Result, class... Args>
  static std::string WithNull(Result (kxBasic::*operation)(Args...)) {
    // Each argument is the value-initialized form of its type: null for a pointer, 0 or false for
    // a number. decay_t removes references and const first, so that there is a plain type to make
    // a value of.
    return Raised([=] { (kx_World->Basic()->*operation)(std::decay_t<Args>()...); });
  }
  // Takes operations of different signatures in one call, since each goes through WithNull and
  // comes back as a string. The braces make the calls run from left to right, all of them before
  // the first comparison.
  template <class... Operations>
  static void ExpectNullRefused(Operations... operations) {
    int i = 0;
    for (const std::string& error : {WithNull(operations)...}) EXPECT_EQ(error, "Assert") << i++;
  }
};

// Needs neither a scene nor an open history: the null argument has to be noticed before anything
// else, and always with Assert. An operation that takes pointers and is added to kxBasic belongs
// in one of these lists.
TEST_F(RefusalTest, NullIsRefused) {
  using B = kxBasic;
  ExpectNullRefused(&B::IsMdlElem, &B::IsListSf, &B::IsListCv, &B::SetWorkShl, &B::SetWorkEl);
  ExpectNullRefused(&B::ChgIntplFcAdj, &B::ChgIntplEdFc, &B::ChgIntplVxAdj, &B::ChgIntplFc, &B::ChgIntplEd);
  ExpectNullRefused(&B::ClrAtCache, &B::Nop, &B::SetAt, &B::DelAt, &B::ChgAt, &B::SetMax);
  ExpectNullRefused(&B::Mvfs, &B::Kvfs, &B::Mev, &B::Kev, &B::Mve, &B::Kve, &B::Svme, &B::Jvke, &B::XchgHf);
  ExpectNullRefused(&B::Mef, &B::Kef, &B::Kemr, &B::Mekr, &B::Kfmrh, &B::Mfkrh, &B::RingMv);
  ExpectNullRefused(&B::Msf, &B::Ksf, &B::Mcv, &B::Kcv, &B::Mpt, &B::Kpt);
  ExpectNullRefused(&B::Csf, &B::Usf, &B::Ccv, &B::Ucv, &B::Cpt, &B::Upt);
  ExpectNullRefused(&B::Tsf3, &B::Dsf3, &B::Tcv3, &B::Dcv3, &B::Tpt3, &B::Dpt3);
  ExpectNullRefused(&B::Mss, &B::Kss, &B::Mcs, &B::Kcs, &B::Tss, &B::Dss, &B::Tcs, &B::Dcs);
  ExpectNullRefused(&B::Ttyss, &B::Dtyss, &B::Ttycs, &B::Dtycs);
  ExpectNullRefused(&B::MrkGrp, &B::MrkShl, &B::MrkFc, &B::MrkEd, &B::MrkVx, &B::MrkLp, &B::MrkHfLp);
  ExpectNullRefused(&B::GenGrp, &B::DelGrp, &B::AddGrp, &B::RelGrp, &B::AddShl, &B::RelShl, &B::TrsGrp);
  ExpectNullRefused(&B::MvShl, &B::RotShl, &B::SclShl, &B::MirShl, &B::NegShl, &B::TrsShl);
  ExpectNullRefused(&B::SepShl, &B::MrgShl, &B::CpyShl, &B::UniShl, &B::EraseGrp, &B::EraseShl);
  ExpectNullRefused(&B::MrkHfVx, &B::MrkCv, &B::MrkPt, &B::MrkSd, &B::MrkCd, &B::MrkPd);
}

// Each row gets a model of its own, so a refusal that did leave something behind cannot disturb
// the rows after it.
TEST_F(RefusalTest, ChangesNothing) {
  for (const Refusal& refusal : refusals) {
    // The text joins operation and reason, since many rows share the operation; Kev alone has
    // several.
    SCOPED_TRACE(refusal.operation + std::string(": ") + refusal.reason);
    Scene scene = NewScene();
    // An error while preparing ends the test at once. Otherwise a row could seem to pass because
    // the state it needs was never reached.
    ASSERT_EQ(Raised([&] { refusal.prepare(scene); }), "");
    // Taken after the preparation, whose own changes and records are not in question.
    const std::string before = Dump(scene.model);
    const int records = scene.Records();
    // The name has to match exactly, so a call refused by some other kind of check fails here.
    EXPECT_EQ(Raised([&] { refusal.call(scene); }), refusal.error);
    EXPECT_EQ(Dump(scene.model), before);
    // The dump speaks for the model and the count for the history: a refused operation must not
    // leave a record that undo would later try to take back.
    EXPECT_EQ(scene.Records(), records);
  }
}

// Operations that find nothing to change answer, even while the history is closed.
TEST_F(RefusalTest, NothingToDoIsNoRefusal) {
  // The preparation still needs the open history, which is closed only after it.
  Scene s = NewScene();
  s.Lamina(), s.MakePt(), s->Mss(s.model);
  kxTestAccess::Basic::Close(s.model->LcHst());
  // Read after closing, so that the comparison at the end covers the calls below and nothing else.
  const std::string before = Dump(s.model);
  kxBasic* const basic = s.basic;
  // Every element marked from here on is the head already: a lamina ends with face 2, edge 2 and
  // vertex 2 as the newest, loop 1 is alone on its face, and half 3 leads both its loop and its
  // vertex. A call that tried to change something would raise HstClosed.
  EXPECT_EQ(basic->MrkShl(s.S(1)), s.S(1));
  EXPECT_EQ(basic->MrkFc(s.F(2), kxTrue), s.F(2));
  EXPECT_EQ(basic->MrkEd(s.E(2), kxTrue), s.E(2));
  EXPECT_EQ(basic->MrkVx(s.V(2), kxTrue), s.V(2));
  EXPECT_EQ(basic->MrkLp(s.L(1)), s.L(1));
  EXPECT_EQ(basic->MrkHfLp(s.H(3)), s.H(3));
  EXPECT_EQ(basic->MrkHfVx(s.H(3)), s.H(3));
  // The data of this point is not shared, so the point is its only user and thus the head.
  EXPECT_EQ(basic->MrkPd(s.Pt(1)), s.Pt(1));
  // A surface outside any model and without data has no others to change places with; MrkSd just
  // gives it back.
  kxSurface noData;
  EXPECT_EQ(basic->MrkSd(&noData), &noData);
  kxLoop* former = nullptr;
  // Loop 1 is already the outer loop of face 1, so it stays where it is. The face is returned as
  // usual, and the former outer loop that is reported is loop 1 itself.
  EXPECT_EQ(basic->RingMv(s.L(1), s.F(1), &former), s.F(1));
  EXPECT_EQ(former, s.L(1));
  // The set has no type yet, and kxSsLines leaves it that way. Dtyss then has nothing to remove
  // and answers 0, where it gives 2 after kxSsAll.
  basic->Ttyss(s.Ss(1), kxSsLines);
  EXPECT_EQ(basic->Dtyss(s.Ss(1)), 0);
  // The name is registered but the face has no such attribute, so the answer is null. Only an
  // unregistered name is refused.
  EXPECT_FALSE(basic->DelAt(s.F(1), "_$Numbers"));
  EXPECT_EQ(Dump(s.model), before);
}

}  // namespace
