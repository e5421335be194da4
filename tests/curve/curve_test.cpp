// Free curves: direction, sharing, lists, records, and what is made from them.
#include "curve/kxCurve.h"

#include <gtest/gtest.h>

#include <functional>
#include <memory>
#include <numbers>
#include <string>

#include "curve/kxCvCircle.h"
#include "curve/kxCvLine.h"
#include "curve/kxPoint.h"
#include "element/kxAtData.h"
#include "support/access.h"
#include "support/at.h"
#include "support/curves.h"
#include "support/maths.h"
#include "support/raised.h"
#include "support/records.h"
#include "support/world.h"
#include "surface/kxSfPlane.h"

// Goes through the test access because AddTo is called on a heap copy. The caller's member stays
// untouched, and nothing here deletes the copy once it hangs on main.
struct kxTestAccess::CurveList {
  static void Add(kxCurve* main, const kxCurve& member) { (new kxCurve(member))->AddTo(main); }
};

namespace {

const kxVector a(1, 2, 3), b(5, -2, 4);
const double pi = std::acos(-1.0);

kxCurve Line(const kxVector& p, const kxVector& q) { return kxCurve().Line(p, q, 0.0); }
// Bows out to y = 3 and leaves the plane z = 0 through its third pole, so it can pass neither for
// a line nor for an arc.
kxCurve Bent() { return kxCurve(test::NewBezier({{{0, 0, 0}, {0, 4, 0}, {4, 4, 3}, {4, 0, 0}}}), 0.0); }

// The quarter from (r, 0, 0) to (0, r, 0) as an exact circle.
const kxVector quarter[] = {{1, 2, 0}, {0, 0, 0}, {1, 0, 0}, {0, 1, 0}, {0, 0, 1}, {pi / 2, 0, 0}};
// The poles alone only come near the arc. It is SetCano that makes the circle exact, from six
// vectors: {1, radius, 0}, centre, x axis, y axis, normal, {angle, 0, 0}.
kxCurve Quarter() {
  kxCurve arc(test::NewBezier({{{2, 0, 0}, {2, 1.1, 0}, {1.1, 2, 0}, {0, 2, 0}}}), 0.0);
  // EXPECT and not ASSERT, since an ASSERT returns without a value and doesn't compile in a
  // function that has a result.
  EXPECT_TRUE(arc.SetCano(quarter, 6));
  return arc;
}

class CurveTest : public WorldTest {};

}  // namespace

TEST_F(CurveTest, AReversedHandleRunsItsDataBackwards) {
  // A line, a cubic and an exact arc, so that each kind of data has to be run backwards through
  // the handle.
  for (const kxCurve& curve : {Line(a, b), Bent(), Quarter()}) {
    const kxCurve back = curve.RevDir();
    EXPECT_EQ(back.CvData(), curve.CvData());
    EXPECT_TRUE(Near(back.StrPnt(), curve.EndPnt()));
    EXPECT_TRUE(Near(back.EndPnt(), curve.StrPnt()));
    EXPECT_TRUE(Near(back.StrVec(), -curve.EndVec()));
    EXPECT_TRUE(Near(back.EndVec(), -curve.StrVec()));
    for (const double t : {0.0, 0.25, 0.8}) {
      kxVector p, d1, d2, backP, backD1, backD2, bend, backBend;
      // Parameter t of the reversed handle is 1 - t of the curve. By the chain rule the first
      // derivative changes its sign and the second doesn't, and the curvature vector is the same
      // from both directions.
      curve.PosDrv(1 - t, &p, &d1, &d2);
      back.PosDrv(t, &backP, &backD1, &backD2);
      curve.CrvVec(1 - t, &bend);
      back.CrvVec(t, &backBend);
      EXPECT_TRUE(Near(backP, p) && Near(backD1, -d1) && Near(backD2, d2) && Near(backBend, bend));
      EXPECT_EQ(back.PrmGL(t), 1 - t);

      // Starts outside 0..1, so that a projection that leaves the parameter unwritten can't pass.
      double found = -1;
      ASSERT_TRUE(back.ProjPnt(backP, nullptr, &found, nullptr, kxTrue, 0, kxTrue, t));
      EXPECT_NEAR(found, t, 1e-6);
    }

    kxDoubleAry params;
    kxArray<kxVector> points;
    back.PassPnt(kxTsFull, 8, &params, &points, 0.01);
    ASSERT_EQ(params.Size(), points.Size());
    // The polyline has to follow the handle and not the data: parameters start at 0 and rise
    // strictly, with each point where the reversed handle puts it.
    EXPECT_EQ(params[0], 0);
    for (int i = 0; i < params.Size(); ++i) {
      EXPECT_TRUE(Near(points[i], At(back, params[i])));
      EXPECT_TRUE(i == 0 || params[i - 1] < params[i]);
    }
    EXPECT_TRUE(back.RevDir().IsSame(curve, kxFalse, 0));
    // Only curve and back hold the data here. The handle made by the second RevDir has gone at the
    // end of its statement.
    EXPECT_EQ(curve.CvData()->RefCnt(), 2u);
  }

  const kxCurve line = Line(a, b), back = line.RevDir();
  kxVector start, end;
  EXPECT_TRUE(back.IsLine(&start, &end, 0));
  EXPECT_TRUE(Near(start, b) && Near(end, a));
  EXPECT_NEAR(back.Length(0, 1), (b - a).Length(), 1e-12);
  // A line runs at constant speed, so the quarter from 0.25 to 0.5 has a quarter of the length:
  // sqrt(33) / 4, as b - a is (4, -4, 1).
  EXPECT_NEAR(back.Length(0.25, 0.5), (b - a).Length() / 4, 1e-12);
  EXPECT_TRUE(Near(back.MeanVec(0, 1), -line.MeanVec(0, 1)));
}

TEST_F(CurveTest, AReversedArcIsTheSameArcFromItsOtherEnd) {
  const kxCurve arc = Quarter();
  for (const kxCurve& curve : {arc, arc.RevDir()}) {
    kxVector c[6];
    int n = 0;
    // The outputs are written straight into the slots that IsCano uses: the radius into c[0].Y and
    // the angle into c[5].X. Only the leading 1 of c[0] is left to set by hand, and then both
    // answers can be compared vector by vector.
    EXPECT_TRUE(curve.IsCirc(&c[1], &c[2], &c[3], &c[4], &c[0].Y_(), &c[5].X_(), -1));
    c[0].X_() = 1;
    // Checks the meaning of the axes as well: 0.3 of a quarter turn is 27 degrees from x towards
    // y, for the reversed arc too.
    EXPECT_TRUE(Near(At(curve, 0.3),
                     c[1] + c[0].Y() * (std::cos(0.3 * c[5].X()) * c[2] + std::sin(0.3 * c[5].X()) * c[3])));
    kxVector canonical[6];
    EXPECT_TRUE(curve.IsCano(canonical, &n, kxFalse));
    ASSERT_EQ(n, 6);
    for (int i = 0; i < 6; ++i) EXPECT_TRUE(Near(canonical[i], c[i])) << i;
  }
  kxVector x, normal;
  EXPECT_TRUE(arc.RevDir().IsCirc(nullptr, &x, nullptr, &normal, nullptr, nullptr, 0));
  // Seen from the other end the arc starts at (0, 2, 0), so x becomes the old y axis, and the
  // normal flips to keep the angle positive.
  EXPECT_TRUE(Near(x, kxVector(0, 1, 0)) && Near(normal, kxVector(0, 0, -1)));
  EXPECT_FALSE(Bent().IsCirc(nullptr, nullptr, nullptr, nullptr, nullptr, nullptr, 0));
}

TEST_F(CurveTest, AChangeNeverShowsInAnotherHandle) {
  const kxVector axis(0, 0, 1);
  // Rotate keeps a in place and Scale keeps b, so the loop below can only ask that the two ends
  // don't both stay where they were.
  const std::function<void(kxCurve&)> changes[] = {
      [&](kxCurve& c) { c.Move(a); },
      [&](kxCurve& c) { c.Rotate(a, axis, 1); },
      [&](kxCurve& c) { c.Scale(b, 2); },
      [&](kxCurve& c) { c.Mirror(kxVector(), axis); },
      [&](kxCurve& c) { c.Trans(kxMatrix().Move(a)); },
      [&](kxCurve& c) { c.Reverse(); },
  };
  for (const auto& change : changes) {
    const kxCurve original = Line(a, b);
    kxCurve copy(original);
    // An attribute from before the change mustn't outlive it, so the list has to be empty
    // afterwards.
    copy.SetAttr(new kxAtInt("V!Length0"), 0);
    change(copy);
    EXPECT_TRUE(Near(original.StrPnt(), a) && Near(original.EndPnt(), b));
    EXPECT_FALSE(Near(copy.StrPnt(), a) && Near(copy.EndPnt(), b));
    EXPECT_EQ(copy.AllAttr().Size(), 0);
    EXPECT_EQ(copy.CvData()->RefCnt(), 1u);
    // The first change had to split the data off, as original shared it. With a count of 1 the
    // second one works in place and the pointer stays the same.
    const kxCvData* const own = copy.CvData();
    change(copy);
    EXPECT_EQ(copy.CvData(), own);  // nobody else uses it
    // A handle without data refuses every one of these changes.
    kxCurve empty;
    EXPECT_EQ(Raised([&] { change(empty); }), "Assert");
  }

  // A change that fails leaves the data that it had.
  const kxCurve arc = Quarter();
  kxCurve copy(arc);
  // The factor 0 makes the change fail while the data is shared. Afterwards copy still has to
  // point at the data of arc, which makes the count 2, and not at a half changed duplicate.
  EXPECT_NE(Raised([&] { copy.Scale(kxVector(), 0); }), "");
  EXPECT_EQ(copy.CvData(), arc.CvData());
  EXPECT_EQ(arc.CvData()->RefCnt(), 2u);
  EXPECT_EQ(arc.Copy().CvData()->RefCnt(), 1u);
}

TEST_F(CurveTest, TheListGoesWithItsCurve) {
  // Two planes of the same shape but separate objects, so that comparing pointers tells which one
  // a curve lies on.
  const kxPtr<kxSfData> plane(new kxSfPlane), other(new kxSfPlane);
  kxCurve curve = Line(a, b);
  // Added with v = 2 first and v = 1 second, and read back below as "01 02 ", the latest first.
  for (const double v : {2.0, 1.0}) {
    kxTestAccess::CurveList::Add(&curve, kxCurve().Line(kxVector(0, v, 0), kxVector(1, v, 0), plane));
  }
  // Writes X and Y of each member's start as two digits. It also checks that members point back to
  // the very handle they were reached from, which a copied list would break if it kept the old
  // main curve.
  const auto ends = [](const kxCurve& c) {
    std::string list;
    for (const kxCurve* member = c.CvList(); member; member = member->CvList()) {
      EXPECT_EQ(member->CvMain(), &c);
      list += std::to_string(int(member->StrPnt().X())) + std::to_string(int(member->StrPnt().Y())) + " ";
    }
    return list;
  };
  EXPECT_EQ(ends(curve), "01 02 ");
  kxCurve copy(curve);
  EXPECT_EQ(ends(copy), "01 02 ");
  // The members turn with their curve: they now start at X = 1 instead of 0.
  EXPECT_EQ(ends(curve.RevDir()), "11 12 ");
  EXPECT_EQ(ends(curve.NoList(0.5)), "");
  EXPECT_EQ(curve.NoList(0.5).CvTol(), 0.5);
  // A negative tolerance keeps the one that the curve has.
  EXPECT_EQ(curve.NoList(-1).CvTol(), curve.CvTol());

  // A member can be laid on another surface while it shares its curve data; its tolerance starts
  // again at Eps0.
  const kxCurve moved = curve.CvList()->Geom(other);
  EXPECT_EQ(moved.SfData(), other);
  EXPECT_EQ(moved.CvData(), curve.CvList()->CvData());
  EXPECT_EQ(moved.CvTol(), kx_Eps->Eps0());
  // Geom is for a curve on a surface and NoList for a free one; each refuses the other kind.
  EXPECT_EQ(Raised([&] { curve.Geom(other); }), "Assert");
  EXPECT_EQ(Raised([&] { moved.NoList(0); }), "Assert");

  // The source belongs to the list that this assignment throws away, so everything needed from it
  // has to be taken over before the list is deleted.
  copy = *copy.CvList();  // which goes with the old list
  EXPECT_EQ(copy.SpType(), kxSpSurface);
  EXPECT_EQ(copy.SfData(), plane);
}

TEST_F(CurveTest, RecordsReadBackEqual) {
  kxCurve arc = Line(kxVector(2, 0, 0), kxVector(0, 2, 0));
  // The data stays a line while the curve carries a circle through the same two ends, so the
  // record has to bring back both.
  ASSERT_TRUE(arc.SetCano(quarter, 6));
  const kxCurve curves[] = {kxCurve(), Line(a, b), kxCurve(new kxCvLine(a, b, kxSpModel), 1e-5).RevDir(),
                            kxCurve().Line(kxVector(0, 1, 0), kxVector(1, 1, 0), nullptr), arc};
  for (const kxCurve& curve : curves) ExpectReadsBack(curve);

  int len = 0;
  // Encode hands over an array that the caller deletes. The text is used together with its length
  // and not as a terminated string.
  const std::unique_ptr<char[]> text(curves[2].Encode(kxTrue, &len));
  // Searching backwards from position 0 can only match at the very beginning, so this tests the
  // prefix and leaves the rest of the record open.
  EXPECT_EQ(std::string(text.get(), len).rfind("\tcurve  \t0\t1\t1.000000000000000e-05\t1\n\tline   ", 0), 0u)
      << std::string(text.get(), len);

  // Beside the record above, the first number is 1 and the last is 0, and no data follows.
  char damaged[] = "\tcurve  \t1\t0\t0.0\t0\n";
  int used = 0;
  kxCurve read = Line(a, b);
  // The size leaves out the terminating zero. Decoding into a handle in use has to drop the line
  // that it held.
  read.Decode(kxTrue, damaged, sizeof damaged - 1, &used);
  EXPECT_TRUE(read.TstAuto());  // of an edge that it doesn't have yet
  EXPECT_EQ(read.CvData(), nullptr);
  EXPECT_EQ(Raised([&] { read.StrPnt(); }), "Assert");
  read = Line(a, b);
  EXPECT_FALSE(read.TstAuto());
  EXPECT_TRUE(Near(read.StrPnt(), a));
}

TEST_F(CurveTest, Comparison) {
  // The poles of straight divide the line evenly, so both run through the same points at the same
  // parameters. Only the kind of data differs, which counts unless the comparison is geometric.
  const kxCurve line = Line(a, b), turned = Line(b, a),
                straight(test::NewBezier({a, a + (b - a) / 3, b - (b - a) / 3, b}), 0.0);
  // Has the coordinates of a free line but was made by the overload for a surface, so even a
  // geometric comparison must tell the two apart.
  const kxCurve flat = kxCurve().Line(kxVector(), kxVector(1, 0, 0), nullptr);
  // A comparison that samples only knots and midpoints would take this for a straight line.
  const kxCurve wave(
      new kxCvCompo(test::Follow(  // it meets its axis at every knot and halfway between
          4, [](double t) { return kxVector(4 * t, 0, 0); }, [](double) { return kxVector(4, 8, 0); })),
      0.0);
  const kxBez3 points = {a, a + kxVector(1, 5, 0), b + kxVector(0, 2, 1), b};
  // The poles of bent in opposite order, as a spline: back equals bent only after RevDir, and only
  // geometrically.
  const kxCurve bent(test::NewBezier(points), 0.0),
      back(new kxCvNurbs(test::Spline(3, {}, {points.rbegin(), points.rend()})), 0.0);
  // Direction counts in both kinds of comparison. The references may bind to temporaries such as
  // Line(a, b), since a braced aggregate keeps them alive as long as cases.
  const struct {
    const kxCurve &one, &other;
    kxBool geometric;
    bool same;
  } cases[] = {
      {line, line, kxFalse, true},
      {line, Line(a, b), kxFalse, true},
      {line, line.RevDir(), kxTrue, false},
      {line, turned, kxTrue, false},
      {line, turned.RevDir(), kxFalse, true},
      {line, kxCurve(), kxTrue, false},
      {line, straight, kxFalse, false},
      {line, straight, kxTrue, true},
      {straight, line, kxTrue, true},
      {turned, straight, kxTrue, false},
      {turned.RevDir(), straight, kxTrue, true},
      {Line(kxVector(), kxVector(1, 0, 0)), flat, kxTrue, false},
      {Bent(), Line(kxVector(), kxVector(4, 0, 0)), kxTrue, false},
      {wave, Line(kxVector(), kxVector(4, 0, 0)), kxTrue, false},
      {bent, back.RevDir(), kxTrue, true},
      {bent, back, kxTrue, false},
  };
  for (const auto& c : cases) {
    // Asked both ways round, as the result mustn't depend on which curve is asked. The number
    // printed is the index of the case.
    EXPECT_EQ(c.one.IsSame(c.other, c.geometric, 0) != 0, c.same) << &c - cases;
    EXPECT_EQ(c.other.IsSame(c.one, c.geometric, 0) != 0, c.same) << &c - cases;
  }
}

TEST_F(CurveTest, JointsWithoutKink) {
  const kxVector p(0, 0, 0), q(1, 0, 0), r(3, 0, 0);
  EXPECT_EQ(Line(p, q).CntStat(Line(q, r), kxCntTangent), 1);
  EXPECT_EQ(Line(q, p).RevDir().CntStat(Line(r, q).RevDir(), kxCntPosition), 1);
  EXPECT_EQ(Line(p, q).CntStat(Line(q, kxVector(1, 1, 0)), kxCntTangent), 0);
  // The second line starts at r and not at q, so there is a gap, although both lie on one axis.
  EXPECT_EQ(Line(p, q).CntStat(Line(r, q), kxCntTangent), 0);
  // A line without length has no direction that could agree with the next one.
  EXPECT_EQ(Line(p, p).CntStat(Line(p, q), kxCntTangent), 0);
  EXPECT_EQ(Raised([&] { Line(p, q).CntStat(Line(q, r), kxCntNone); }), "Assert");
}

TEST_F(CurveTest, ACoarseModelSaysNothingOfOtherCurves) {
  const kxVector points[] = {{0, 0, 0}, {1, 0.01, 0}, {2, 0.01, 0.01}, {3, 0, 0}};
  // The bow is at most 0.0075 in y, from 3t(1 - t) * 0.01 at t = 0.5. That is far below the model
  // tolerance of 0.1 set next, which would take the curve for a line if it were applied here.
  const kxCurve bent = kxCurve().Bez3(points, 0), straight = Line(points[0], points[3]);
  const kxEpsGuard eps(kxEpsKind::EpsMdl, 0.1);
  EXPECT_FALSE(bent.IsLine(nullptr, nullptr, 0));
  EXPECT_FALSE(bent.OnPlane({}, {0, 0, 1}, 0));
  EXPECT_FALSE(bent.IsSame(straight, kxTrue, 0));
  // The ends meet at (3, 0, 0), but the reversed curve sets off back towards the start of the
  // line.
  EXPECT_FALSE(straight.CntStat(bent.RevDir(), kxCntTangent));
}

// The results run as the handle does, over data of their own.
TEST_F(CurveTest, PartsAndAdjustedCurves) {
  const kxVector c(9, 9, 9);
  // Both run from a to b, one over data in that direction and one reversed over data from b to a,
  // so every expectation holds for both.
  for (const kxCurve& curve : {Line(a, b), Line(b, a).RevDir()}) {
    kxCurve before, after;
    kxBool done = kxFalse;
    const kxCurve middle = curve.Divide(0.25, 0.75, &done, &before, &after);
    EXPECT_TRUE(Near(before.StrPnt(), a) && Near(after.EndPnt(), b));
    EXPECT_TRUE(Near(before.EndPnt(), At(curve, 0.25)) && Near(middle.StrPnt(), At(curve, 0.25)));
    EXPECT_TRUE(Near(middle.EndPnt(), At(curve, 0.75)) && Near(after.StrPnt(), At(curve, 0.75)));
    // The direction has been worked into the new data, so none of the parts still carries the
    // reversed flag.
    EXPECT_FALSE(before.TstDir() || middle.TstDir() || after.TstDir());
    EXPECT_EQ(middle.CvTol(), curve.CvTol());
    EXPECT_EQ(Raised([&] { curve.Divide(0.5, 0.4, nullptr, nullptr, nullptr); }), "Assert");

    const kxCurve adjusted = curve.AdjPnt(kxPrmStart, c, kxCntNone);
    EXPECT_TRUE(Near(adjusted.StrPnt(), c) && Near(adjusted.EndPnt(), b));
    EXPECT_FALSE(adjusted.TstDir());
    EXPECT_TRUE(Near(curve.StrPnt(), a));

    double t0 = -1, t1 = -1;
    // Turned, copied and turned again, the first part still runs from a, but over other data. The
    // parameters tell where middle lies in the result: 0.25 to 0.75.
    const kxCurve merged = middle.Merge(before.RevDir().Copy().Reverse(), after, &done, &t0, &t1);
    EXPECT_TRUE(merged.IsSame(curve, kxTrue, 1e-6) && done);
    EXPECT_NEAR(t0, 0.25, 1e-9);
    EXPECT_NEAR(t1, 0.75, 1e-9);
    // Bent doesn't end where curve begins, so the result is empty and the outputs are reset
    // instead of keeping the values from the call before.
    EXPECT_EQ(curve.Merge(Bent(), kxCurve(), &done, &t0, &t1).CvData(), nullptr);
    EXPECT_TRUE(!done && t0 == 0 && t1 == 0);

    const kxCurve flat = curve.Planar(kxVector(), kxVector(0, 0, 1));
    EXPECT_TRUE(Near(flat.StrPnt(), kxVector(1, 2, 0)) && Near(flat.EndPnt(), kxVector(5, -2, 0)));
    // Unlike the parts above, the flattened curve keeps the direction flag of its handle.
    EXPECT_EQ(flat.TstDir(), curve.TstDir());
  }
  const kxCurve helix(test::Helix(3, 2, 3, 1).Copy(), 0.0);
  EXPECT_TRUE(Near(helix.RevDir().Segment(0).StrPnt(), helix.StrPnt()));  // in data order
  EXPECT_EQ(Raised([] { kxCurve().StrPnt(); }), "Assert");
}

TEST_F(CurveTest, ExactCirclesOfFreeCurves) {
  const kxCurve line = Line(a, b);
  kxVector canonical[6];
  int n = 0;
  EXPECT_TRUE(line.RevDir().IsCano(canonical, &n, kxFalse));
  // A line has three vectors, with its start and end in the last two, so n tells it from a circle
  // with six. The reversed handle gives b first.
  EXPECT_TRUE(n == 3 && Near(canonical[0], kxVector()) && Near(canonical[1], b) && Near(canonical[2], a));
  // With kxTrue only a circle counts, so a line fails although it has a canonical form.
  EXPECT_FALSE(line.IsCano(nullptr, nullptr, kxTrue));

  kxCurve arc = Quarter();
  // Setting or clearing the circle works on the shared data itself and doesn't split it off as
  // Move does.
  const kxCurve shared(arc);
  arc.ClrCano();
  EXPECT_FALSE(shared.IsCano(nullptr, nullptr, kxTrue));  // every free handle on the data sees the change
  EXPECT_FALSE(arc.IsCano(canonical, &n, kxFalse));
  arc.ClrCano();
  EXPECT_FALSE(Bent().SetCano(0.01));
  // The middle of the cubic lies at 1.4125 in x and y, a radius of 1.9976 instead of 2, well
  // within 0.01. A copy is used so that arc itself stays without a circle.
  EXPECT_TRUE(arc.Copy().SetCano(0.01));
  EXPECT_EQ(Raised([&] { arc.SetCano(quarter, 5); }), "Assert");
  EXPECT_TRUE(arc.SetCano(quarter, 6));
  EXPECT_TRUE(arc.SetCano(0.5));
  EXPECT_FALSE(kxCurve().SetCano(quarter, 6));

  // A quarter of an ellipse is none, whether it is built in mm or in metres.
  for (const double unit : {1.0, 0.001}) {
    for (const double height : {10.0, 9.9}) {
      // The usual pole distance for a quarter circle, about 0.5523 of the radius. The cubic then
      // strays by less than 0.003 at radius 10, inside the tolerance of 0.01, while a height of
      // 9.9 is too far off.
      const double k = 4.0 / 3 * (std::numbers::sqrt2 - 1);
      const kxVector side(10 * unit, 0, 0), top(0, height * unit, 0);
      kxCurve oval(test::NewBezier({side, side + k * top, top + k * side, top}), 0.0);
      EXPECT_EQ(oval.SetCano(0.01 * unit) != 0, height == 10) << "unit " << unit;
    }
  }
}
