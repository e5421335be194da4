// Transforms of whole shells: what moves, what may share its geometry, and what a refusal leaves.
#include <gtest/gtest.h>

#include <vector>

#include "basic/scene.h"
#include "foundation/kxMatrix.h"
#include "support/raised.h"
#include "support/world.h"

namespace {

using History = kxTestAccess::Basic;

// Scales the axes unequally before it turns and shifts, so it keeps neither angles nor
// proportions.
const kxMatrix skew = kxMatrix().Scale(2, 3, 0.5).Rotate(kxVector(0.6, 0, 0.8), 0.7).Move({3, -1, 2});
constexpr kxVector up(0, 0, 1);

// Pairs an operation with a matrix worked out separately, against which its effect on points is
// measured.
struct Transform {
  const char* name;
  void (*run)(const Scene&);  // on shell 1
  kxMatrix matrix;            // what it does
};
// The matrix calls apply in the order written: shift the centre to the origin, turn or scale,
// shift back. For SclShl, x = 3 about 1 becomes 2, then 5, then 6. For MirShl, z = 2 becomes -2,
// then 8, as far above the plane z = 5 as it was below.
const Transform transforms[] = {
    {"MvShl",
     [](const Scene& s) {
       s->MvShl(s.S(1), {1, 2, 3});
     },
     kxMatrix().Move({1, 2, 3})},
    // The axis need not be of unit length.
    {"RotShl",
     [](const Scene& s) {
       s->RotShl(s.S(1), {1, 0, 0}, 2 * up, 0.7);
     },
     kxMatrix().Move({-1, 0, 0}).Rotate(up, 0.7).Move({1, 0, 0})},
    {"SclShl",
     [](const Scene& s) {
       s->SclShl(s.S(1), {1, 2, 3}, 2.5);
     },
     kxMatrix().Move({-1, -2, -3}).Scale(2.5).Move({1, 2, 3})},
    {"SclShl down",
     [](const Scene& s) {
       s->SclShl(s.S(1), {0, 0, 0}, 0.3);
     },
     kxMatrix().Scale(0.3)},
    {"MirShl",
     [](const Scene& s) {
       s->MirShl(s.S(1), {0, 0, 5}, up);
     },
     kxMatrix().Scale(1, 1, -1).Move({0, 0, 10})},
    {"TrsShl", [](const Scene& s) { s->TrsShl(s.S(1), skew); }, skew},
};

class TransformTest : public WorldTest {
 protected:
  TransformTest() { kx_World->RegAttr(new kxAtTrsPnt("_*Follower")); }

  // Two faces, one with a surface, back to back within a straight edge and an arc. The arc misses the second
  // vertex by gap.
  static Scene Shell(double gap = 0) {
    // The arc ends at (3, 0, 0), so a gap in z is just the distance between its end and vertex 2.
    const Scene s(NewModel(kxMdlHistory));
    History::Open(s.model->LcHst());
    s.Lamina();
    Place(s, 1, {0, 0, 0}), Place(s, 2, {3, 0, gap});
    s.Bend(s.E(1));
    s.MakeSf(), s->Tsf3(s.F(1), s.Sf(1));
    // Comes last, so that the arc and the hill have already taken ID 1 as curve and surface; this
    // fills in what is still missing.
    Complete(s.S(1));
    return s;
  }
  static void Place(const Scene& s, int vertex, const kxVector& position) {
    s.Make(&kxBasic::Mpt, new kxPoint(new kxPtData(position, kxSpModel), s.model->MdlTol()));
    // Finds the new point by the number of the vertex, which works only if vertices are placed in
    // the order 1, 2 in a model without points.
    s->Tpt3(s.V(vertex), s.Pt(vertex));
  }
  static void NewStep(const Scene& s) {
    History::Close(s.model->LcHst());
    History::Open(s.model->LcHst());
  }

  // Points of everything that a transform has to move.
  static std::vector<kxVector> Points(const Scene& s) {
    std::vector<kxVector> points = {s.Pt(1)->PosPrm(), s.Pt(2)->PosPrm(), s.Cv(1)->CvData()->StrPnt()};
    kxVector p;
    s.Cv(1)->CvData()->PosDrv(0.3, &p, nullptr, nullptr);
    points.push_back(p);
    s.Sf(1)->PosDrv(0.3, 0.6, &p);
    points.push_back(p);
    // The same elements as in MovesEverythingOnceAndBack, which attaches the followers. A missing
    // follower is skipped, so a shell without them gives five points.
    for (const kxElem* element :
         std::initializer_list<kxElem*>{s.S(1), s.F(2), s.L(1), s.H(4), s.E(2), s.V(1)}) {
      const kxPtr<kxAtData> follower = element->GetAttr("_*Follower");
      if (follower) points.push_back(*static_cast<const kxVector*>(follower->AtData()));
    }
    return points;
  }
  static void ExpectSame(const std::vector<kxVector>& a, const std::vector<kxVector>& b) {
    // Ends this helper alone on a mismatch, before the loop could read past the shorter vector.
    ASSERT_EQ(a.size(), b.size());
    for (std::size_t i = 0; i < a.size(); ++i) EXPECT_LT((a[i] - b[i]).Length(), 1e-12) << i;
  }
};

TEST_F(TransformTest, MovesEverythingOnceAndBack) {
  for (const auto& [name, run, matrix] : transforms) {
    SCOPED_TRACE(name);
    const Scene s = Shell();
    const kxPtr<kxAtData> follower = new kxAtTrsPnt("_*Follower");
    const kxVector mark(1, 2, 3);
    follower->SetData(&mark, 1);
    // Every element gets its own copy of the attribute; with one shared value, a move per element
    // would add up.
    for (kxElem* element : std::initializer_list<kxElem*>{s.S(1), s.F(2), s.L(1), s.H(4), s.E(2), s.V(1)})
      s->SetAt(element, follower->Copy());
    const std::vector<kxVector> before = Points(s);
    // Five points of geometry and six followers. The count catches a follower that Points skipped.
    ASSERT_EQ(before.size(), 11u);
    std::vector<kxVector> moved = before;
    for (kxVector& p : moved) p *= matrix;

    NewStep(s);
    run(s);
    ExpectSame(Points(s), moved);
    // However much it moves, a transform is logged as a single record.
    EXPECT_EQ(s.Records(), 1);
    History::Close(s.model->LcHst());
    History::Undo(s.model->LcHst());
    ExpectSame(Points(s), before);
    History::Redo(s.model->LcHst());
    ExpectSame(Points(s), moved);
  }
}

// Data is changed in place: nobody outside the shell may use it.
TEST_F(TransformTest, NeedsGeometryOfItsOwn) {
  for (const Transform& transform : transforms) {
    SCOPED_TRACE(transform.name);
    const Scene s = Shell();
    const auto expectRefused = [&] {
      const std::string before = Dump(s.model);
      EXPECT_EQ(Raised([&] { transform.run(s); }), "InvBasic");
      EXPECT_EQ(Dump(s.model), before);
    };
    {
      // A free handle uses the data of curve 1 until the end of this block, which is enough to
      // have the transform refused.
      const kxCurve free(*s.Cv(1));
      expectRefused();
    }
    kxShell* const copy = s->CpyShl(s.S(1));
    expectRefused();
    // Uniting the copy with its original ends the sharing. That the transform then runs shows that
    // sharing was the reason for the refusals.
    s->UniShl(s.S(1), copy);
    transform.run(s);
  }
}

TEST_F(TransformTest, MovesSharedDataOnce) {
  const Scene s = Shell();
  // Dpt3 runs first, as part of the argument, so the point is off its vertex before it is erased.
  // The empty point made next gets ID 3, not the freed 2.
  s->ErasePt(s.Pt(s->Dpt3(s.Pt(2))->ElID()));
  s.MakeNoPt();
  s->Cpt(s.Pt(1), s.Pt(3)), s->Tpt3(s.V(2), s.Pt(3));
  s->MvShl(s.S(1), {1, 2, 3});
  // Both vertices stood at the origin with one set of data. Moved once per handle, the points
  // would be at (2, 4, 6).
  EXPECT_TRUE(s.Pt(1)->PosPrm().IsSame({1, 2, 3}, 0));
  EXPECT_TRUE(s.Pt(3)->PosPrm().IsSame({1, 2, 3}, 0));
}

// A host may have taken copies of handles since: they keep what they show.
TEST_F(TransformTest, UndoLeavesFreeHandlesAlone) {
  const Scene s = Shell();
  NewStep(s);
  const std::string before = Dump(s.model);
  s->MvShl(s.S(1), {1, 2, 3});
  const std::string moved = Dump(s.model);
  // These handles are made after the move and use the moved data. Undo therefore can't move that
  // data back in place, but has to give the model other data.
  const kxPoint point(*s.Pt(1));
  const kxCurve curve(*s.Cv(1));
  const kxSurface surface(*s.Sf(1));
  History::Close(s.model->LcHst());
  History::Undo(s.model->LcHst());
  EXPECT_EQ(Dump(s.model), before);
  EXPECT_TRUE(point.PosPrm().IsSame({1, 2, 3}, 0));
  EXPECT_TRUE(curve.CvData()->StrPnt().IsSame({1, 2, 3}, 0));
  // After the undo, the data left to the free handle no longer has an ID in the model.
  EXPECT_EQ(surface.SfData()->ElID(), 0);
  History::Redo(s.model->LcHst());
  EXPECT_EQ(Dump(s.model), moved);
}

// A larger curve misses its vertices by more; its ends are put onto them, whichever way it runs.
TEST_F(TransformTest, EnlargedCurvesEndAtTheirVertices) {
  const double eps = kxCurEps().Eps1(), gap = 0.25;
  // Scaling by 2 would widen the gap from 0.25 to 0.5, so the end is snapped; a factor within the
  // tolerance of 1 or a rotation leaves it. The third matrix shrinks the volume by half but
  // doubles lengths in z, so the greatest stretch counts, not the volume.
  const struct {
    void (*run)(const Scene&, double eps);
    bool snaps;
  } cases[] = {
      {[](const Scene& s, double) {
         s->SclShl(s.S(1), {0, 0, 0}, 2);
       },
       true},
      {[](const Scene& s, double eps) {
         s->SclShl(s.S(1), {0, 0, 0}, 1 + eps);
       },
       false},
      {[](const Scene& s, double) { s->TrsShl(s.S(1), kxMatrix().Scale(0.5, 0.5, 2)); }, true},
      {[](const Scene& s, double) { s->TrsShl(s.S(1), kxMatrix().Rotate(up, 1)); }, false},
  };
  for (const auto& [run, snaps] : cases) {
    for (const bool isReversed : {false, true}) {
      SCOPED_TRACE(testing::Message() << &run - &cases[0].run << isReversed);
      const Scene s = Shell(gap);
      // The edge now runs against its curve. The end of the curve must still go to vertex 2 and
      // not to the vertex where the edge ends.
      if (isReversed) s->XchgHf(s.E(1));
      run(s, eps);
      EXPECT_EQ(s.Cv(1)->CvData()->EndPnt().IsSame(s.Pt(2)->PosPrm(), 0), snaps);
      EXPECT_TRUE(s.Cv(1)->CvData()->StrPnt().IsSame(s.Pt(1)->PosPrm(), 0));
    }
  }
}

// An exact circle can't be turned inside out. What was changed before it was reached is changed back.
TEST_F(TransformTest, RefusedHalfWayIsTakenBack) {
  const Scene s = Shell();
  s.Bend(s.E(2));
  const kxVector circle[] = {{1, 2, 0}, {0, 0, 0}, {1, 0, 0}, {0, 1, 0}, {0, 0, 1}, {1, 0, 0}};
  const kxPtr<kxAtData> exact = new kxAtVector(kxCvData::crcdat);
  exact->SetData(circle, 6);
  // The other arcs here can be mirrored, as MirShl shows; without the circle data nothing would be
  // refused.
  ASSERT_TRUE(s.E(2)->EdCv()->CvData()->SetCrc(exact));

  const std::string before = Dump(s.model);
  // A factor of -2 along three axes multiplies volume by -8, so it mirrors as well as enlarges.
  EXPECT_EQ(Raised([&] { s->SclShl(s.S(1), {0, 0, 0}, -2); }), "Assert");
  EXPECT_EQ(Dump(s.model), before);
}

TEST_F(TransformTest, NegShlTurnsTheShellInsideOut) {
  const Scene s = Shell();
  // The first shell used halves 1 to 4 and loops 1 and 2, so this one begins with half 5 and loop
  // 3. Two straight edges between two points enclose no area; the third vertex gives the loop a
  // normal.
  s.Dot(), s->Mev(s.H(5)), s->Mef(s.H(6), s.H(5)), s->Mve(s.H(7)), Complete(s.S(2));  // a triangle
  const kxVector normal = s.L(3)->LpNorm(nullptr, nullptr);
  s->NegShl(s.S(2));
  // A zero normal would equal its own negative and let the next check pass for nothing.
  EXPECT_FALSE(normal.IsZero(0));
  EXPECT_TRUE(s.L(3)->LpNorm(nullptr, nullptr).IsSame(-normal, 0));

  s->NegShl(s.S(1));
  EXPECT_TRUE(s.Sf(1)->TstNorm());
  EXPECT_TRUE(s.Cv(1)->TstDir());
  // The halves now run the other way, so the two of edge 1 have traded their vertices. A vertex
  // must still refer to a half that starts at it, which is checked for vertex 1.
  EXPECT_EQ(s.H(1)->HfVx(), s.V(2));
  EXPECT_EQ(s.H(2)->HfVx(), s.V(1));
  EXPECT_EQ(s.V(1)->VxHf()->HfVx(), s.V(1));
  EXPECT_NE(s.model->IsValid(), kxStatInvalid);
}

}  // namespace
