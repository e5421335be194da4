// The search for curves and surfaces that repeat each other.
#include <array>

#include "euler/kxCopies.h"
#include "scene.h"

namespace {

// Wire and Sheet give each curve or surface a shell of its own. A search then puts class, master
// and orientation on the members of a class, and a matrix on the copies. It numbers the classes
// from the given number on and returns the next free one: counted from 5, a result of 7 means two
// classes and 5 means none.
class Instances : WatchedHeap, public EulerTest {
 protected:
  using Membership = std::array<int, 3>;  // class, master, orientation

  Instances() : EulerTest(kxMdlPlain) {}

  kxEdge* Wire(const kxCurve& curve) { return Draw(Dot(curve.StrPnt()), curve.EndPnt(), curve)->HfEd(); }
  kxFace* Sheet(const kxSurface& surface) {
    kxFace* const face = FaceOf(Dot({}));
    euler->Tsf(face, surface);
    return face;
  }
  int FindCurves(kxShell* shell = nullptr) { return euler->ChkTrsCv(shell, "_#Class", "_#Matrix", 5); }

  // Mirrors along the axes whose sign is -1, then shifts. The search must find this same matrix
  // again.
  static kxMatrix Flip(const kxVector& signs) {
    return kxMatrix().Scale(signs.X(), signs.Y(), signs.Z()).Move({7, -2, 3});
  }
  // Without the attribute all three are 0, which is no class here, since the searches read this
  // way count from 5 or from 1.
  static Membership MembershipOf(const kxElem* element) {
    Membership values{};
    if (const auto found = element->GetAttr("_#Class"))
      std::copy_n(static_cast<const int*>(found->AtData()), 3, values.begin());
    return values;
  }
  static bool HasMatrix(const kxElem* element, const kxMatrix& m) {
    const auto found = element->GetAttr("_#Matrix");
    return found && static_cast<const kxMatrix*>(found->AtData())->IsSame(m, 1e-9);
  }
};

}  // namespace

TEST_F(Instances, OfCurvesWithAllSignsInBothDirections) {
  std::vector<std::function<void()>> checks;
  int number = 5;
  for (const kxCvType kind : {kxCvIsComposite, kxCvIsNurbs}) {
    const kxCurve curve =
        Spline(kind, {1, 0, 0}, kind == kxCvIsNurbs ? kxVector(4, 1, 2) : kxVector(1, 0, 0));
    const kxEdge* const master = Wire(curve);
    EXPECT_EQ(master->EdCv()->CvType(), kind);
    for (const kxVector& signs : kxSignVectors) {
      for (const int backwards : {0, 1}) {
        const kxCurve image = kxCurve(curve).Trans(Flip(signs));
        const kxEdge* const edge = Wire(backwards ? image.RevDir() : image);
        // The attributes are set by the one search after the loops, so the checks wait for it.
        // They capture by value, because number goes on and edge goes out of scope.
        checks.push_back([=] {
          EXPECT_EQ(MembershipOf(edge), (Membership{number, master->ElID(), backwards}));
          EXPECT_EQ(MembershipOf(master), (Membership{number, master->ElID(), 0}));
          EXPECT_TRUE(HasMatrix(edge, Flip(signs)) && !master->GetAttr("_#Matrix"));
        });
      }
    }
    ++number;
  }
  EXPECT_EQ(FindCurves(), number);
  for (const auto& check : checks) check();
}

TEST_F(Instances, OfSurfacesInEveryOrientation) {
  for (const kxSfType kind : {kxSfIsComposite, kxSfIsNurbs}) {
    const kxFace* const master = Sheet(Hill(kind));
    std::vector<kxFace*> faces;
    for (int k = 0; k < 8; ++k) {
      kxSurface image = Hill(kind);
      // The orientation is the number of turns, plus 4 for a reversal: k = 6 turns twice and
      // reverses.
      if (k % 4) image.RotPrm(k % 4);
      if (k >= 4) image.Reverse();
      faces.push_back(Sheet(image.Trans(Flip(kxSignVectors[k]))));
    }
    const kxFace* const turnedOver = Sheet(Hill(kind).RevNorm());
    EXPECT_EQ(euler->ChkTrsSf(nullptr, "_#Class", "_#Matrix", 1), 2);
    for (int k = 0; k < 8; ++k) {
      EXPECT_EQ(MembershipOf(faces[k]), (Membership{1, master->ElID(), k}));
      EXPECT_TRUE(HasMatrix(faces[k], Flip(kxSignVectors[k]))) << k;
    }
    EXPECT_EQ(MembershipOf(turnedOver), (Membership{1, master->ElID(), 4}));
    while (model->TopShl()) euler->DelShl(model->TopShl());
  }
}

TEST_F(Instances, AreNeitherSimpleNorTurnedNorLonger) {
  const kxVector a, b(3, 1, 2);
  const kxCurve spline = Spline(kxCvIsNurbs, a, b);
  // Two equal curves of each simple kind are drawn, and still they form no class.
  for (int i = 0; i < 2; ++i) {
    Wire(Bezier(a, b));
    Wire(HalfCircle(a, b));
  }
  const kxEdge* const first = Wire(spline);
  // A quarter turn is not made of signs and a shift, the next curve is of another kind, and the
  // last is longer by two millionths, so none of them is a copy of the spline.
  Wire(kxCurve(spline).Rotate(a, {0, 0, 1}, 1.5707963267948966));
  Wire(Spline(kxCvIsComposite, a, b));
  Wire(Spline(kxCvIsNurbs, a, b * (1 + 2e-6)));
  EXPECT_EQ(FindCurves(), 5);

  // One shell by itself has no partners, and loses what an earlier search left.
  const kxEdge* const second = Wire(spline);
  EXPECT_EQ(FindCurves(), 6);
  // The search in one shell clears second but not first, which lies in another shell and keeps its
  // class.
  EXPECT_EQ(FindCurves(second->EdShl()), 5);
  EXPECT_TRUE(second->AllAttr().Size() == 0 && MembershipOf(first)[0] == 5);
}

// Those that differ by a millionth of their height are copies, and those by a hundredth are none, in
// millimetres as in metres.
TEST_F(Instances, AreAsNearAsTheirSizeAsks) {
  const double ends[] = {0, 1};
  const kxDoubleAry span(ends, 2, 0);
  // Corners and tangents lie in the plane z = 0 and only the twists leave it, so a stretch along z
  // changes the height and nothing else.
  const kxVector x(4, 0, 0), y(0, 3, 0), z(0, 0, 9);
  const kxVector corners[] = {{}, x, y, x + y}, along[] = {x, x, x, x}, across[] = {y, y, y, y},
                 twists[] = {z, -z, -z, z};
  const auto four = [](const kxVector* values) { return kxArray<kxVector>(values, 4, 0); };
  const kxSurface bump =
      kxSurface().Compo(span, span, four(corners), four(along), four(across), four(twists), 0);

  for (const double unit : {1.0, 1e-3}) {
    for (const double share : {1e-6, 1e-2}) {
      // The two of a pair differ in height alone. With unit 0.001 and share 0.01 the factors along
      // z are 0.001 and 0.00101, and the two are no copies. With share 0.000001 they are, and the
      // result is 6 instead of 5.
      for (const double height : {1.0, 1 + share}) {
        const kxMatrix stretch = kxMatrix().Scale(unit, unit, unit * height);
        Wire(Spline(kxCvIsComposite, {}, x).Trans(stretch));
        Sheet(kxSurface(bump).Trans(stretch));
      }
      const int next = share < 1e-5 ? 6 : 5;
      EXPECT_EQ(FindCurves(), next) << "unit " << unit << ", share " << share;
      EXPECT_EQ(euler->ChkTrsSf(nullptr, "_#Class", "_#Matrix", 5), next)
          << "unit " << unit << ", share " << share;
      while (model->TopShl()) euler->DelShl(model->TopShl());
    }
  }
}

TEST_F(Instances, WithoutMemoryTheSearchIsTakenBack) {
  kx_World->RegAttr(new kxAtInt("_$Class"));
  kx_World->RegAttr(new kxAtMatrix("_$Matrix"));
  kxGroup* const group = euler->GenGrp();
  euler->AddGrp(euler->GenGrp(), group, nullptr);
  // Two mirror images of each kind make one class of NURBS and one of composites, for curves and
  // for surfaces alike. Counted from 0, both searches return 2.
  for (const kxVector& signs : {kxSignVectors[0], kxSignVectors[5]}) {
    euler->AddShl(group, Wire(Spline(kxCvIsNurbs, {}, {3, 1, 2}).Trans(Flip(signs)))->EdShl(), nullptr);
    Wire(Spline(kxCvIsComposite, {}, {3, 1, 2}).Trans(Flip(signs)).RevDir());
    for (const kxSfType kind : {kxSfIsComposite, kxSfIsNurbs}) Sheet(Hill(kind).Trans(Flip(signs)).RevNorm());
  }
  for (const auto search : {&kxEuler::ChkTrsCv, &kxEuler::ChkTrsSf}) {
    const std::string before = Dump(model);
    history->LcOpen(model, kxTrue, 0);
    // The next attempt needs an open operation again, so one is opened after each cancelling.
    const auto takeBack = [&] {
      history->LcCancel(model);
      EXPECT_EQ(Dump(model), before);
      history->LcOpen(model, kxTrue, 0);
    };
    EXPECT_GT(FailEachAllocation([&] { EXPECT_EQ((euler->*search)(nullptr, "_$Class", "_$Matrix", 0), 2); },
                                 takeBack, true),
              0);
    // Keeps what the last attempt wrote. The second search takes a new dump as the state to return
    // to.
    history->LcClose(model, nullptr);
  }
}

// Each level is reached by two ways from the one above, and a long chain hangs below.
TEST_F(Instances, TheMasterIsFoundOutsideGroupsOrElseDeepest) {
  const kxCurve spline = Spline(kxCvIsNurbs, {}, {3, 1, 2});
  const kxEdge *const high = Wire(spline), *const deep = Wire(spline);
  kxGroup* level = euler->GenGrp();
  euler->AddShl(level, high->EdShl(), nullptr);
  // Over the first 100 levels the number of ways down doubles each time, so a search along each
  // way would not come to an end. One that called itself for each level would need a depth of
  // 50000 calls.
  for (int i = 0; i < 50000; ++i) {
    kxGroup* const below = euler->GenGrp();
    if (i < 100) {
      kxGroup* const detour = euler->GenGrp();
      euler->AddGrp(level, detour, nullptr);
      euler->AddGrp(detour, below, nullptr);
    }
    euler->AddGrp(std::exchange(level, below), below, nullptr);
  }
  euler->AddShl(level, deep->EdShl(), nullptr);
  EXPECT_EQ(FindCurves(), 6);
  // high was drawn first, yet deep is the master: while all copies are in groups, the depth
  // decides and not the order of drawing.
  EXPECT_EQ(MembershipOf(high)[1], deep->ElID());
  const kxEdge* const outside = Wire(spline);
  EXPECT_EQ(FindCurves(), 6);
  EXPECT_EQ(MembershipOf(high)[1], outside->ElID());
}
