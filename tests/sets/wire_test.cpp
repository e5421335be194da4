// Wires from bounds.
#include <cmath>
#include <numbers>

#include "curve/kxPoint.h"
#include "sets/set_test.h"
#include "support/composites.h"

namespace {

using namespace test;

// Checks how bounds, which are lists of curves, turn into wires of edges and vertices. Most tests
// build with Generate() inside Step() and then compare Count(), where the first, third and fourth
// numbers are wires, edges and vertices, with what the geometry calls for. Tests that build
// several models call StartAnew() before each, so that a count covers one model only. The last
// test takes finished wires instead and glues them by labels on their vertices.
const kxVector o, x(1, 0, 0), y(0, 1, 0), z(0, 0, 1);

class Wires : public SetTest {
 protected:
  static kxArray<kxCvSeq*> Generate(const kxArray<kxBound>& bounds, double tol = 1e-3,
                                    kxCsType type = kxCsAll, kxArray<kxCurve*>* made = nullptr) {
    return kx_World->CsOp()->Generate(bounds, tol, type, made);
  }
  // Looks at the shell on top of the model's list only. Where a case makes two wires, the status
  // is that of one of them.
  kxCsStat Stat() const { return model->TopShl()->ShlCs()->CsStat(nullptr, nullptr, nullptr); }
};

TEST_F(Wires, HaveOneVertexWhereEndsMeet) {
  // The default tolerance of 1e-3 lies between near (5e-4) and far (2e-3). The offset across moves
  // x to (1.1, -0.1, 0), which is 0.14 away but has the same coordinate sum, so points must be
  // compared by distance and not by that sum alone.
  const kxVector near = 5e-4 * z, far = 2e-3 * z, across = 0.1 * (x - y);
  const auto path = [](const kxVector& a, const kxVector& b) { return BoundOf({Bow(a, b, 0.1 * z)}); };
  // Three sides with a gap of 5e-4 inside the bound, at x. The argument is where the last side
  // stops, so it alone decides whether the wire closes at o.
  const auto corner = [&](const kxVector& end) {
    return BoundOf({Straight(o, x), Bow(x + near, y, z), Bow(y, end, z)});
  };
  const double turn = 2 * std::numbers::pi;
  kxCurve circle = kxCurve().Circ(x, o, z, kxDoubleAry(&turn, 1, 0), 1e-3, 0);
  ASSERT_TRUE(circle.SetCano(0.01));
  // Two cases turn on short sides. The one after a gap is 1.8 * 5e-4 = 9e-4 long, under the
  // tolerance, but it ends 1.4e-3 from x, so it keeps its edge. In the last case both sides of
  // 9e-4 get no edge: their outer ends are 1.8e-3 apart, yet each is within 1e-3 of o, and one
  // vertex serves them all.
  const struct {
    const char* name;
    kxArray<kxBound> bounds;
    // Edges are not merged when they coincide: the doubled path has two edges between the same two
    // vertices.
    Counts counts;
    // A wire is branched when more than two edge ends share a vertex. The star has three at o. A
    // whole circle brings both its ends to one vertex, so a line and a circle make three there,
    // and two circles make four.
    kxCsStat stat;
  } cases[] = {
      {"closed", ArrayOf({corner(o)}), {1, 0, 3, 3}, kxCsClosed},
      {"closed over a gap", ArrayOf({corner(near)}), {1, 0, 3, 3}, kxCsClosed},
      {"open", ArrayOf({corner(far)}), {1, 0, 3, 4}, kxCsOpen},
      {"one closed edge", ArrayOf({BoundOf({Bow(o, near, x, y)})}), {1, 0, 1, 1}, kxCsClosed},
      {"end to end", ArrayOf({path(o, x), path(y, x + near)}), {1, 0, 2, 3}, kxCsOpen},
      {"apart", ArrayOf({path(o, x), path(y, x + far)}), {2, 0, 2, 4}, kxCsOpen},
      {"apart with the same sum", ArrayOf({path(o, x), path(z, x + across)}), {2, 0, 2, 4}, kxCsOpen},
      {"end to end after a gap and a short side",
       ArrayOf({BoundOf({Straight(o, x), Straight(x + near, x + 2.8 * near)}), path(x + 4 * near, y)}),
       {1, 0, 3, 4},
       kxCsOpen},
      {"doubled", ArrayOf({path(o, x), path(o, x)}), {1, 0, 2, 2}, kxCsClosed},
      {"star", ArrayOf({path(o, x), path(y, o), path(near, z)}), {1, 0, 3, 4}, kxCsBranched},
      {"an exact circle after a gap",
       ArrayOf({BoundOf({Straight(o, x + near), circle})}),
       {1, 0, 2, 2},
       kxCsBranched},
      {"whole circles from one point",
       ArrayOf({BoundOf({circle, kxCurve(circle).Scale(x, 2)})}),
       {1, 0, 2, 1},
       kxCsBranched},
      {"an empty bound between", ArrayOf({path(o, x), kxBound(), path(x, y)}), {1, 0, 2, 3}, kxCsOpen},
      {"short sides at both ends",
       ArrayOf({BoundOf({Straight(o, 9e-4 * x), Straight(9e-4 * x, x), Straight(x, y), Straight(y, -9e-4 * x),
                         Straight(-9e-4 * x, o)})}),
       {1, 0, 3, 3},
       kxCsClosed},
  };
  for (const auto& c : cases) {
    SCOPED_TRACE(c.name);
    StartAnew();
    // The first count is also the number of shells returned, so the result and the model must
    // agree.
    Step([&] { EXPECT_EQ(Generate(c.bounds).Size(), c.counts[0]); });
    EXPECT_EQ(Count(), c.counts);
    EXPECT_EQ(Stat(), c.stat);
  }
}

TEST_F(Wires, LeaveAnOpenRingInItsPlace) {
  // The offsets reach 5e-4, half the default tolerance, so the four sides must still share four
  // vertices.
  const kxBound ring = OpenRing({o, 5e-4 * y, o, -5e-4 * y});
  for (const bool isOneBound : {true, false}) {
    StartAnew();
    kxArray<kxBound> bounds = ArrayOf({ring});
    // The same sides as four bounds of one side each. Joining between bounds must give the same
    // result as joining within one.
    if (!isOneBound)
      bounds = ArrayOf({BoundOf({ring[0]}), BoundOf({ring[1]}), BoundOf({ring[2]}), BoundOf({ring[3]})});
    Step([&] { Generate(bounds); });
    EXPECT_EQ(Count(), (Counts{1, 0, 4, 4}));
    EXPECT_LE(FarthestInside(model->TopShl(), ring), 1e-3);
  }
}

TEST_F(Wires, JoinALatticeInAnyOrderAndWithGaps) {
  // The fixed seed repeats the same shuffles and gaps in each run, so a failing round can be found
  // again.
  std::mt19937 random(1);
  for (int round = 0; round < 20; ++round) {
    // Both directions have a coordinate sum of 0, so moving along them leaves the sum of a point
    // unchanged and many corners are alike in it.
    Sheets squares = Squares(4, 3, x - y, y - z);
    squares.Shuffle(random);
    const kxArray<kxBound> bounds = squares.Bounds([&](const kxVector& a, const kxVector& b) {
      return Bow(a + Jitter(random, 4e-4), b + Jitter(random, 4e-4), 0.1 * z);
    });
    StartAnew(round % 2 ? 1e-4 : 0);
    Step([&] { Generate(bounds); });
    // A grid of 4 by 3 squares has 5 * 4 = 20 corners. The 12 squares bring 48 sides, and the 17
    // inner ones stay double.
    EXPECT_EQ(Count(), (Counts{1, 0, 48, 20}));
  }
}

TEST_F(Wires, TellTheCurveOfEachSide) {
  const kxCurve bow = Bow(x, y, z).NoList(0.5);  // not the model's tolerance
  const kxBound dot = BoundOf({Straight(z, 1.0001 * z)});
  Step([&] {
    // Starts longer than needed: the call must cut it to one entry per side, counted through all
    // bounds, here 3 + 1 + 1 = 5. Sides too short for an edge keep their place as null, so the
    // indexes still match the input.
    kxArray<kxCurve*> made(9);
    Generate(ArrayOf({BoundOf({Straight(o, x), Straight(x, x), bow}), dot, BoundOf({bow.RevDir()})}), 1e-3,
             kxCsBezier, &made);
    ASSERT_EQ(made.Size(), 5);
    EXPECT_TRUE(made[0]->TstAuto());
    EXPECT_EQ(made[1], nullptr);
    EXPECT_TRUE(made[2]->IsSame(bow, kxFalse, 1e-9));
    EXPECT_EQ(made[3], nullptr);
    EXPECT_TRUE(made[4]->IsSame(bow.RevDir(), kxFalse, 1e-9));

    // An empty bound in first place yields nothing even with a good bound after it, whereas one
    // between two paths is passed over.
    for (const kxArray<kxBound>& nothing :
         {kxArray<kxBound>(), ArrayOf({dot}), ArrayOf({kxBound(), BoundOf({bow})})}) {
      // Filled again before each call, so that a call which returns early without clearing the
      // array is noticed.
      made.Resize(3);
      EXPECT_EQ(Generate(nothing, 1e-3, kxCsAll, &made).Size(), 0);
      EXPECT_EQ(made.Size(), 0);
    }
  });
  EXPECT_EQ(model->TopShl()->ShlCs()->CsType(), kxCsBezier);
}

TEST_F(Wires, FollowARunOfShortSides) {
  for (const int sides : {1000, 999}) {
    // For i equal to sides the angle is a full turn, which brings the last side back to the first
    // point.
    const auto at = [&](int i) { return kxVector(x).Rotate(z, 2 * std::numbers::pi * i / sides); };
    kxBound circle(sides, kxExtNone);
    for (int i = 0; i < sides; ++i) circle[i] = Straight(at(i), at(i + 1));
    StartAnew();
    Step([&] { Generate(ArrayOf({circle}), 0.01, kxCsLines); });
    // Each side is about 0.0063 long, under the tolerance of 0.01, but two together exceed it. So
    // two sides give one edge: 500 for 1000 sides, and 499 for 999, where the odd side adds none.
    EXPECT_EQ(Count(), (Counts{1, 0, sides / 2, sides / 2}));
    EXPECT_EQ(Stat(), kxCsClosed);
  }
}

TEST_F(Wires, TakeANegativeToleranceAsAShareOfTheirSize) {
  const auto pair = [](double gap) {
    // The points span 60 by 80, a diagonal of 100, so a tolerance of -0.001 means 0.1. The two
    // bounds meet only if the gap is below that.
    return ArrayOf({BoundOf({Straight(o, 60 * x)}), BoundOf({Straight(60 * x + gap * y, 60 * x + 80 * y)})});
  };
  Step([&] {
    EXPECT_EQ(Generate(pair(0.099), -0.001).Size(), 1);
    EXPECT_EQ(Generate(pair(0.101), -0.001).Size(), 2);
    // With NAN for a tolerance, the limit for this pair lies between 0.9e-6 and 1.1e-6.
    EXPECT_EQ(Generate(pair(0.9e-6), NAN).Size(), 1);
    EXPECT_EQ(Generate(pair(1.1e-6), NAN).Size(), 2);
  });
}

TEST_F(Wires, RefuseBeforeTheyBuild) {
  const auto refusal = [&](const kxBound& second, kxCsType type) {
    // The first bound is good, so the fault is found only if later bounds are examined too.
    return Refusal([&] { Generate(ArrayOf({BoundOf({Straight(o, x)}), second}), 1e-3, type); });
  };
  const kxCurve composite = CompositeCurve(2, [](double t) { return kxVector(t, t * t, 0); });
  // A gap of 0.01 inside a bound is an error, while the same gap between two bounds would just
  // leave two wires.
  EXPECT_EQ(refusal(BoundOf({Straight(o, x), Straight(1.01 * x, y)}), kxCsAll), "InvBound");
  EXPECT_EQ(refusal(BoundOf({Straight(o, NAN * x)}), kxCsAll), "InvBound");
  EXPECT_EQ(refusal(BoundOf({Bow(o, x, y)}), kxCsLines), "InvCsType");
  EXPECT_EQ(refusal(BoundOf({composite}), kxCsBezier), "InvCsType");
  EXPECT_EQ(refusal(BoundOf({composite, Polyline(x + y, o)}), kxCsAll), "InvCsType");
  EXPECT_EQ(refusal(BoundOf({kxCurve()}), kxCsAll), "Assert");
  EXPECT_EQ(refusal(kxBound(), kxCsNone), "Assert");
}

TEST_F(Wires, CanBeJoinedByLabel) {
  struct Gluing : kxCsOp0 {
    using kxCsOp0::GlueWrShl;
  };
  kx_World->HstOp()->LcOpen(model, kxFalse, 0);
  kxArray<kxShell*> shells(3);
  for (int i = 0; i < 3; ++i) {
    shells[i] = Generate(ArrayOf({BoundOf({Straight(i * (x - y), (i + 1) * z)})}))[0]->CsShl();
    kxRing::ForEach(shells[i]->TopVx(), [&](kxVertex* vertex) {
      // The lower ends get labels 0, 1, 0 and the upper ends 10, 11, 12, so only the first and
      // third wires share one.
      const int label = vertex->VxPt()->Z() == 0 ? i % 2 : 10 + i;
      const kxPtr<kxAtData> attribute = new kxAtInt("V%Labels");
      attribute->SetData(&label, 1);
      vertex->SetAttr(attribute, 0);
    });
  }
  // No vertex has this attribute. The call must fail without harm to the shells, which the next
  // call uses.
  EXPECT_EQ(Raised([&] { Gluing().GlueWrShl(shells, 1e-3, "V%Others"); }), "Assert");
  EXPECT_EQ(Gluing().GlueWrShl(shells, 1e-3, "V%Labels").Size(), 2);
  kx_World->HstOp()->LcClose(model, nullptr);
  // The lower ends of the joined wires are 2.8 apart, so the label decides and not the tolerance.
  // Six vertices become five, and three wires two.
  EXPECT_EQ(Count(), (Counts{2, 0, 3, 5}));
}

}  // namespace
