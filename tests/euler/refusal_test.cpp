// What the operators refuse, and with which error. A refused call has changed nothing and called no hook.
#include <cmath>
#include <numbers>

#include "scene.h"

// Hands the Euler operators arguments that they must turn down and compares the error that comes
// back with the expected one. The macro pastes the call behind euler-> in a lambda and gives it to
// Refusal, which dumps the current model before and after and checks that the spy noted no hook,
// so it works only where a fixture supplies these names. As a refusal leaves the model as it was,
// many of them can follow one another on the same shells. Calls outside the macro build the shape,
// surface or history state that the next refusals need.
#define REFUSED(error, call) EXPECT_EQ(Refusal([&] { euler->call; }), error)

namespace {

// Holds two equal squares, one in a plain model and one in the current history model. With h
// running from (0,0,0) to (4,0,0), mate is its other half in the opposite face, and across starts
// at (4,4,0).
class Refusals : public EulerTest {
 protected:
  Refusals() {
    // Square builds in the current model, so foreign has to be made before ChgMdl switches back to
    // the fixture's own.
    NewModel(kxMdlPlain);
    foreign = Square();
    euler->ChgMdl(model);
    h = Square();
    mate = h->MateHf();
    across = h->NextHf()->NextHf();
  }

  ~Refusals() noexcept override {}

  kxHalf *foreign, *h, *mate, *across;
  // The first point is usable; empty has no position, and parameter is made from a number and a
  // null pointer instead of a position.
  kxPoint point = Point({1, 1, 0}), empty, parameter = kxPoint().Point(0.5, nullptr);
};

class Level0 : public EulerTest {
 protected:
  Level0() : EulerTest(kxMdlHistory, new kxTopo0) {}
};

}  // namespace

TEST_F(Refusals, ElementsOfAnotherModel) {
  kxHalf* const other = foreign->MateHf();
  REFUSED("Assert", Mev(foreign, &point, nullptr));
  REFUSED("Assert", Mve(foreign, &point));
  REFUSED("Assert", Kve(foreign, nullptr));
  // Both halves start at the same corner, as a split needs, so it is the model that is wrong here
  // and not the pair.
  REFUSED("Assert", Svme(foreign, other->NextHf()));
  REFUSED("Assert", Mef(foreign, foreign, nullptr));
  REFUSED("Assert", Kef(foreign, other, nullptr));
  REFUSED("Assert", Kfmrh(FaceOf(h), foreign->HfLp()));
  REFUSED("Assert", XchgHf(foreign->HfEd()));
  // Ksss on h, a square of the same shape in the current model, gives Assert; the different error
  // here shows that ownership is reported ahead of shape.
  REFUSED("InvEuler", Ksss(foreign, nullptr, nullptr, nullptr));
  REFUSED("InvEuler", KillEd(foreign, other, nullptr, nullptr, nullptr));
  REFUSED("InvEuler", Tsf(FaceOf(foreign), kxSurface()));
  REFUSED("InvEuler", Xcv(foreign->HfEd(), kxCurve()));
  REFUSED("InvEuler", Xpt(foreign->HfVx(), point));
  REFUSED("InvEuler", NegShl(ShellOf(foreign)));
  REFUSED("InvEuler", DelShl(ShellOf(foreign)));
  REFUSED("Assert", DelShl(nullptr));
}

TEST_F(Refusals, TopologyThatDoesNotFit) {
  kxHalf *const dot = Dot({}), *const sheet = Dot({}, kxSsBezier), *const closed = Dot({});
  // The new edge dangles from the start of h. That corner now has three edges and the tip has one,
  // so neither can be dissolved by Kve.
  kxHalf* const tip = Draw(h, {1, 1, 0});
  // Turns the lone vertex into one with a single edge that starts and ends there, so Kve finds no
  // two edges to merge.
  euler->Mef(closed, closed, nullptr);
  REFUSED("NoModule", Mvfs(&point, nullptr));
  REFUSED("NoModule", Kvfs(dot, nullptr, nullptr));
  for (const int type : {-1, 3, 4, 10}) {
    REFUSED("Assert", Msss(kxSsType{type}, &point, nullptr));
    REFUSED("Assert", Mcss(kxCsType{type}, &point));
  }
  REFUSED("Assert", Ksss(h, nullptr, nullptr, nullptr));
  REFUSED("Assert", Kcss(dot, nullptr, nullptr));
  REFUSED("Assert", Kev(across, nullptr, nullptr));
  REFUSED("Assert", Kev(dot, nullptr, nullptr));
  REFUSED("Assert", Mve(dot, &point));
  REFUSED("Assert", Kve(tip, nullptr));
  REFUSED("Assert", Kve(h, nullptr));  // three edges
  REFUSED("Assert", Kve(closed, nullptr));
  REFUSED("Assert", Svme(h, h));
  REFUSED("Assert", Svme(h, across));
  REFUSED("Assert", Jvke(tip, tip->MateHf()));
  // The two ends of this edge are 4 apart, so they cannot be joined into one vertex.
  REFUSED("InvEuler", Jvke(h, mate));
  // From here on loops and faces do not match the operator: h and mate lie in different faces, h
  // and across in the same loop, and both halves at the tip in one face.
  REFUSED("Assert", Mef(h, mate, nullptr));
  REFUSED("Assert", Mekr(h, across, nullptr));
  REFUSED("Assert", Mekr(h, mate, nullptr));
  REFUSED("Assert", Kef(tip, tip->MateHf(), nullptr));
  REFUSED("Assert", Kemr(h, mate, nullptr));
  REFUSED("Assert", Mfkrh(h->HfLp()));
  REFUSED("Assert", Kfmrh(FaceOf(h), h->HfLp()));
  REFUSED("Assert", Kfmrh(FaceOf(h), sheet->HfLp()));  // another kind of set
  REFUSED("InvEuler", KillEd(h, across, nullptr, nullptr, nullptr));
}

TEST_F(Refusals, Points) {
  kxPoint nowhere = Point({0, NAN, 0});
  // The cast is needed because a bare nullptr has another type than the addresses, and the list's
  // type could not be deduced.
  for (kxPoint* none : {static_cast<kxPoint*>(nullptr), &empty, &parameter, &nowhere}) {
    REFUSED("Assert", Msss(kxSsAll, none, nullptr));
    REFUSED("Assert", Mcss(kxCsAll, none));
    REFUSED("Assert", Mev(h, none, nullptr));
    REFUSED("Assert", Mve(h, none));
  }
  // The inner control points have z of 1 and 0.4, so between its ends the curve stays above z = 0,
  // where point lies. The later Mve is refused for that reason.
  euler->Xcv(h->HfEd(), Bezier(At(h), At(mate)));
  // The third point sits exactly on the vertex; its tolerance of 1.1e-6 alone gets it refused.
  for (const kxPoint& wrong :
       {empty, parameter, Point({}, 1.1e-6), Point({NAN, 0, 0}), Point({0, INFINITY, 0})})
    REFUSED("InvEuler", Xpt(h->HfVx(), wrong));
  REFUSED("InvEuler", Mve(h, &point));  // off the curve
}

TEST_F(Refusals, CurvesThatTheSetDoesNotTakeOrThatMissTheirVertices) {
  const kxVector a, b(4, 0, 0);
  // Canonical data of a half circle in the layout that HalfCircle uses: radius 2 and centre (2, 0,
  // 1e-5). It runs from (0, 0, 1e-5) to (4, 0, 1e-5), so it misses both vertices by 1e-5 although
  // the Bezier curve itself meets them.
  const kxVector beside[] = {{1, 2, 0}, {2, 0, 1e-5}, {-1, 0, 0},
                             {0, 1, 0}, {0, 0, -1},   {std::numbers::pi, 0, 0}};
  kxCurve elsewhere = Bezier(a, b);
  ASSERT_TRUE(elsewhere.SetCano(beside, 6));
  // InvEuler stands for a curve that the set does not take, Assert for one that does not run from
  // a to b. The reversed curve has the right ends in the wrong order. The last one ends 2e-6 off,
  // and its own tolerance of 1e-3 does not excuse that.
  const struct {
    kxSsType type;
    kxCurve curve;
    const char* error;
  } cases[] = {{kxSsLines, Bezier(a, b), "InvEuler"},
               {kxSsBezier, Spline(kxCvIsNurbs, a, b), "InvEuler"},
               {kxSsBezier, Spline(kxCvIsComposite, a, b), "InvEuler"},
               {kxSsAll, kxCurve().Line(a, b, 0.0), "InvEuler"},
               {kxSsAll, kxCurve().Line(a, b, nullptr), "InvEuler"},
               {kxSsAll, Polyline(a, b), "InvEuler"},
               {kxSsAll, elsewhere, "Assert"},
               {kxSsAll, Bezier(b, a), "Assert"},
               {kxSsAll, Bezier(a, {4, 2e-6, 0}, 1e-3), "Assert"}};
  kxPoint end = Point(b);
  for (const auto& [type, given, error] : cases) {
    kxCurve curve = given;
    kxHalf *const first = Square(0, type), *const dot = Dot(b, type);
    // Makes the dot a ring in the square's face, which Mekr needs. All four operators then want a
    // curve from a to b: to a new vertex, to the next corner, to the ring, and along the existing
    // edge.
    euler->Kfmrh(FaceOf(first), dot->HfLp());
    const char* const expected = error;
    REFUSED(expected, Mev(first, &end, &curve));
    REFUSED(expected, Mef(first, first->NextHf(), &curve));
    REFUSED(expected, Mekr(first, dot, &curve));
    REFUSED(expected, Xcv(first->HfEd(), curve));
  }
}

TEST_F(Refusals, CurvesThatDoNotJoin) {
  const kxVector a, b(3, 0, 0), c(5, 4, 0);
  const std::pair<kxCurve, kxCurve> cases[] = {{Bezier(a, b), {}},
                                               {{}, Bezier(b, c)},
                                               {Bezier(a, b), Bezier(b, c)},
                                               {Spline(kxCvIsComposite, a, b), Spline(kxCvIsNurbs, b, c)},
                                               {HalfCircle(a, b), Spline(kxCvIsComposite, b, c)}};
  for (const auto& [first, second] : cases) {
    // back starts at b, where the next Draw adds the second edge. Kve would have to replace both
    // by one edge from a to c, and an empty curve in a pair means a straight edge.
    kxHalf* const back = Draw(Dot(a), b, first);
    Draw(back, c, second);
    Mark(back->HfVx(), 1);
    REFUSED("InvEuler", Kve(back, nullptr));
  }

  // An edge that goes out and comes back to the same place is not degenerate.
  kxHalf* const back = Draw(Draw(Dot(a), b), b, Bezier(b, b));
  // Without this further edge, back would start at a dangling tip, which Jvke turns down with
  // Assert before the closed curve matters.
  Draw(back, c);
  REFUSED("InvEuler", Jvke(back, back->MateHf()));
}

TEST_F(Refusals, Surfaces) {
  kxFace *const face = FaceOf(h), *const back = FaceOf(mate);
  kxFace *const ofWire = FaceOf(euler->Mcss(kxCsAll, &point)), *const ofBezier = FaceOf(Dot({}, kxSsBezier));
  kxSurface hill = Hill();
  REFUSED("Assert", Msss(kxSsAll, &point, &hill));
  REFUSED("InvEuler", Tsf(ofWire, kxSurface()));
  REFUSED("InvEuler", Tsf(ofBezier, hill));
  REFUSED("InvEuler", Tsf(face, kxSurface().Plane({}, {0, 0, 1})));
  REFUSED("InvEuler", Tsf(face, Roof()));
  REFUSED("InvEuler", Dsf(face));
  REFUSED("InvEuler", Xsf(face, hill));
  // Tsf wants a face without a surface, Dsf and Xsf one that has it; from here the same face is
  // tested in the other state.
  euler->Tsf(face, hill);
  REFUSED("InvEuler", Tsf(face, hill));
  REFUSED("InvEuler", Xsf(face, kxSurface().Plane({}, {0, 0, 1})));
  REFUSED("InvEuler", Xsf(face, Roof()));
  kxHalf* const tip = Draw(h, {1, 1, 0});
  REFUSED("Assert", Kemr(tip, tip->MateHf(), nullptr));

  REFUSED("InvEuler", Kef(h, mate, nullptr));  // only one has a surface
  REFUSED("InvEuler", Kfmrh(face, back->OutLp()));
  euler->Tsf(back, kxSurface());
  // Kef wants the same surface on both faces, Kfmrh the same one with its normal reversed. So the
  // reversed hill fails Kef, and reversed once more, back to the hill itself, it fails Kfmrh. The
  // empty and the moved surface match neither way.
  for (const kxSurface& other : {kxSurface(), hill.RevNorm(), kxSurface(Hill().Move({0, 0, 1}))}) {
    euler->Xsf(back, other);
    REFUSED("InvEuler", Kef(h, mate, nullptr));
    euler->Xsf(back, other.SfData() ? other.RevNorm() : other);
    REFUSED("InvEuler", Kfmrh(face, back->OutLp()));
  }
}

// The operators hand back the geometry of what they kill through these pointers. The shapes fit,
// for example tip dangles and across starts at a corner with two edges, so the refusal is about
// writing into geometry that a model owns.
TEST_F(Refusals, OutputsThatBelongToAModel) {
  kxHalf *const dot = Dot({}), *const tip = Draw(h, {1, 1, 0});
  kxPoint* const pt = foreign->HfVx()->VxPt();
  kxCurve* const cv = foreign->HfEd()->EdCv();
  REFUSED("PermElem", Ksss(dot, nullptr, pt, nullptr));
  REFUSED("PermElem", Kev(tip, pt, nullptr));
  REFUSED("PermElem", Kev(tip, nullptr, cv));
  REFUSED("PermElem", Kve(across, pt));
  REFUSED("PermElem", Kef(h, mate, cv));
  REFUSED("PermElem", Kemr(tip, tip->MateHf(), cv));
  REFUSED("PermElem", KillEd(h, mate, cv, nullptr, nullptr));
}

TEST_F(Refusals, AClosedHistory) {
  // The fixture opened a step in its constructor; without an open one even calls with fitting
  // arguments are refused.
  history->LcClose(model, nullptr);
  REFUSED("HstClosed", Msss(kxSsAll, &point, nullptr));
  REFUSED("HstClosed", Kef(h, mate, nullptr));
  REFUSED("HstClosed", Xpt(h->HfVx(), point));
  REFUSED("HstClosed", DelShl(ShellOf(h)));
  REFUSED("HstClosed", GenGrp());
}

TEST_F(Refusals, TransformsThatCouldNotBeTakenBack) {
  kxShell* const s = euler->CpyShl(ShellOf(h));  // it would get geometry of its own first
  kxGroup* const g = euler->GenGrp();
  const kxVector z(0, 0, 1);
  for (const double wild : {NAN, INFINITY}) {
    REFUSED("InvEuler", MvShl(s, {0, wild, 0}));
    REFUSED("InvEuler", RotShl(s, {wild, 0, 0}, z, 1));
    REFUSED("InvEuler", RotShl(s, {}, {wild, 0, 0}, 1));
    REFUSED("InvEuler", RotShl(s, {}, z, wild));
    REFUSED("InvEuler", SclShl(s, {wild, 0, 0}, 2));
    REFUSED("InvEuler", MirShl(s, {wild, 0, 0}, z));
  }
  // The direction must have unit length, and a deviation of 1e-6 is already too much.
  REFUSED("InvEuler", RotShl(s, {}, 1.000001 * z, 1));
  REFUSED("InvEuler", MirShl(s, {}, 1.000001 * z));
  // NAN is a float, so it needs the conversion for the list to have a single element type.
  for (const double factor : {1e-6, 0.0, -1.0, 1e10, double{NAN}}) REFUSED("InvEuler", SclShl(s, {}, factor));

  // Overwrites one entry of a default matrix and sets the rigid flag independently, so the flag
  // can contradict the entries, as with a factor of 2 marked as rigid.
  const auto with = [](int i, int j, double value, kxBool isRigid) {
    kxMatrix m;
    m.M_(i, j) = value;
    m.F_() = isRigid;
    return m;
  };
  for (const kxMatrix& m :
       {with(0, 0, 0, kxFalse), with(3, 0, NAN, kxTrue), with(0, 3, 0.5, kxFalse), with(0, 0, 2, kxTrue)}) {
    REFUSED("InvEuler", TrsShl(s, m));
    REFUSED("InvEuler", TrsGrp(g, m));
  }

  // Each of these is harmless, but not one after the other.
  const kxMatrix skew = kxMatrix().Rotate({0.6, 0, 0.8}, 1).Scale(100, 1, 0.01);
  std::string error;
  // The scale factors multiply to 100 * 1 * 0.01 = 1, so the volume stays the same while the
  // distortion piles up. Raised is used because the calls that succeed do change the model; once
  // one fails, the repeat must be refused without a trace.
  for (int i = 0; i < 20 && error.empty(); ++i) error = Raised([&] { euler->TrsGrp(g, skew); });
  REFUSED("InvEuler", TrsGrp(g, skew));
  EXPECT_EQ(g->IsValid(), kxStatOk);

  kx_World->Basic()->Dss(s->ShlSs());
  REFUSED("Assert", CpyShl(s));
}

TEST_F(Refusals, AGroupWithAStoredTypeAndTheNeighbourOfAllOnes) {
  kxGroup *const typed = euler->GenGrp(), *const parent = euler->GenGrp();
  // No shell can live at this address, so it has to be rejected by its value, without being read.
  REFUSED("InvEuler", AddShl(typed, ShellOf(h), reinterpret_cast<kxShell*>(~std::uintptr_t{0})));
  typed->SetFlag(2);
  EXPECT_EQ(kx_World->GrpOp()->GrpType(typed), 2);
  REFUSED("Assert", DelGrp(typed));
  euler->AddGrp(parent, typed, nullptr);
  // Calls the group operator directly, which the macro cannot express because it puts euler-> in
  // front.
  EXPECT_EQ(Refusal([&] { kx_World->GrpOp()->DelGrp(typed, kxFalse); }), "Assert");
}

TEST_F(Level0, TakesBezierCurvesAndAutomaticSurfacesOnly) {
  kxHalf* const h = Square();
  kxFace *const face = FaceOf(h), *const back = FaceOf(h->MateHf());
  const kxVector a = At(h), b = At(h->NextHf());
  euler->Xcv(h->HfEd(), Bezier(a, b));
  REFUSED("InvEuler", Xcv(h->HfEd(), Spline(kxCvIsNurbs, a, b)));
  REFUSED("InvEuler", Tsf(face, Hill()));
  euler->Tsf(face, kxSurface());
  REFUSED("NoModule", Xsf(face, kxSurface()));
  // An empty error means that the call is accepted. Giving the face the surface it already has
  // must still change nothing and call no hook.
  REFUSED("", Xsf(face, *face->FcSf()));
  // Kef needs equal surfaces on both sides, so the back gets a copy of the automatic one, which
  // the merged face must keep.
  euler->Tsf(back, *face->FcSf());
  euler->Kef(h, h->MateHf(), nullptr);
  EXPECT_TRUE(face->FcSf()->TstAuto());
}
