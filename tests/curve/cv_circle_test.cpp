/*
 * Tests circles given by six vectors, both as curves of their own and as the exact circle carried
 * by other curve data. The first tests build arcs from one skew set of axes and check validation,
 * derivatives, projection and the moving of an end. The later ones attach such an arc to a
 * straight cubic that lies elsewhere, so that an evaluated point shows whether the circle or the
 * poles answered. From there they follow the circle through transformations that keep it and
 * through changes that are refused or make the curve drop it.
 */
#include "curve/kxCvCircle.h"

#include <gtest/gtest.h>

#include <functional>

#include "element/kxAtData.h"
#include "support/curves.h"
#include "support/maths.h"
#include "support/raised.h"

using test::PointAt;

namespace {

const double pi = std::acos(-1.0);

// An arc somewhere in space.
struct Canonical {
  // The axes have length 3 before the division and are then orthonormal and right-handed, with x
  // cross y equal to z. None is parallel to a coordinate axis, so swapped components show up.
  explicit Canonical(double angle, double radius = 2) {
    kxVector x(1, 2, 2), y(2, 1, -2), z(-2, 2, -1);
    for (kxVector* axis : {&x, &y, &z}) *axis /= 3;
    const kxVector all[] = {{1, radius, 0}, {5, 6, 7}, x, y, z, {angle, 0, 0}};
    std::copy_n(all, 6, v);
  }
  kxVector v[6];
};

// The Canonical is gone once this returns, so the circle has to keep values of its own.
kxCvCircle Arc(double angle, double radius = 2) { return {Canonical(angle, radius).v, 6}; }

kxVector At(const kxCvCircle& circle, double t) {
  kxVector p;
  circle.PosDrv(t, &p, nullptr, nullptr);
  return p;
}

// An attribute holds the vectors in the same layout, so a circle can be built from its data and
// size directly.
kxCvCircle FromAttr(const kxPtr<kxAtData>& attribute) {
  return {static_cast<const kxVector*>(attribute->AtData()), attribute->AtSize()};
}

// A cubic piece with an exact circle.
kxPtr<kxCvData> CubicArc(double angle) {
  // The poles lie on the x axis from 0 to 3, nowhere near the arc. SetCrc accepts the circle all
  // the same.
  const kxPtr<kxCvData> curve(test::NewBezier({{{0, 0, 0}, {1, 0, 0}, {2, 0, 0}, {3, 0, 0}}}));
  EXPECT_TRUE(curve->SetCrc(Arc(angle).Attr()));
  return curve;
}

}  // namespace

TEST(Circle, AcceptsOnlyCircles) {
  EXPECT_TRUE(kxCvCircle::IsCircle(Canonical(0.1).v, 6));
  EXPECT_FALSE(kxCvCircle::IsCircle(Canonical(0.1).v, 5));
  EXPECT_FALSE(kxCvCircle::IsCircle(nullptr, 6));
  const double nan = std::nan("");
  // Each entry spoils one vector of a valid arc. Among them are {2/3, -2/3, 1/3}, the normal
  // turned round, which makes the axes left-handed, and 6.2832, which is more than a full turn.
  const struct {
    int index;
    kxVector value;
  } wrong[] = {{0, {0, 2, 0}},   {0, {1, 0, 0}},      {0, {1, -2, 0}},
               {0, {1, nan, 0}}, {0, {1, 2, 1}},      {2, {1, 0, 0}},
               {3, {0, 0, 0}},   {4, {nan, 0, 0}},    {4, {2 / 3.0, -2 / 3.0, 1 / 3.0}},
               {5, {0, 0, 0}},   {5, {6.2832, 0, 0}}, {5, {nan, 0, 0}},
               {5, {1, 1, 0}}};
  for (const auto& w : wrong) {
    Canonical canonical(1);
    canonical.v[w.index] = w.value;
    EXPECT_FALSE(kxCvCircle::IsCircle(canonical.v, 6)) << &w - wrong;
    // What IsCircle denies, GenCircle refuses to build.
    EXPECT_EQ(Raised([&] { kxCvCircle::GenCircle(canonical.v, 6); }), "Assert") << &w - wrong;
  }

  // A full turn that was rounded up.
  double angle;
  kxCvCircle::GenCircle(Canonical(6.283185307179588).v, 6)
      ->IsCirc(nullptr, nullptr, nullptr, nullptr, nullptr, &angle);
  // Compared exactly: an excess in the last digits is accepted and cut back to 2 * pi, unlike the
  // 6.2832 above.
  EXPECT_EQ(angle, 2 * pi);
}

TEST(Circle, DerivativesMatchDifferences) {
  const kxCvCircle circle = Arc(4);
  // The second difference divides by 1e-10, which blows rounding errors up to about 1e-5. Hence
  // its wider tolerance.
  const double h = 1e-5;
  kxVector p, d1, d2;
  circle.PosDrv(0.3, &p, &d1, &d2);
  EXPECT_TRUE(Near(d1, (At(circle, 0.3 + h) - At(circle, 0.3 - h)) / (2 * h), 1e-6));
  EXPECT_TRUE(Near(d2, (At(circle, 0.3 + h) - 2 * p + At(circle, 0.3 - h)) / (h * h), 1e-3));
  EXPECT_TRUE(Near(At(Arc(2 * pi), 0), At(Arc(2 * pi), 1)));
}

// Points all around arcs of every length, on and off their plane.
TEST(Circle, ProjectsPoints) {
  // Only the centre and axes are used, which are the same for arcs of every sweep.
  const Canonical c(1);
  for (double sweep : {0.5, pi / 2, pi, 4.0, 6.0, 2 * pi}) {
    const kxCvCircle circle = Arc(sweep);
    for (int degrees = 0; degrees < 360; degrees += 10) {
      const double angle = degrees * pi / 180;
      const kxVector out = std::cos(angle) * c.v[2] + std::sin(angle) * c.v[3];
      // Half a unit inwards and three along the normal, so the foot stays onCircle and the
      // distance is hypot(0.5, 3), about 3.04.
      const kxVector onCircle = c.v[1] + 2 * out, p = onCircle - 0.5 * out + 3 * c.v[4];
      kxVector foot;
      double t = 9, dist;
      ASSERT_TRUE(circle.ProjPnt(p, &foot, &t, &dist, kxFalse, 0));
      EXPECT_TRUE(Near(foot, onCircle));
      // Without the limit to the arc the angle lies between -180 and 180 degrees, and t may leave
      // 0..1: at 270 degrees a sweep of 90 gives t = -1.
      EXPECT_NEAR(t, (degrees <= 180 ? angle : angle - 2 * pi) / sweep, 1e-12);
      EXPECT_NEAR(dist, std::hypot(0.5, 3), 1e-12);

      // The slack covers rounding where the angle falls on the end itself, as 90 degrees does for
      // pi / 2.
      const bool onArc = angle <= sweep + 1e-9;
      ASSERT_EQ(circle.ProjPnt(p, &foot, &t, &dist, kxTrue, 0), onArc) << sweep << " " << degrees;
      if (onArc) {
        EXPECT_NEAR(t, angle / sweep, 1e-12);
      }
      // The last argument limits the distance: 3.04 passes 3.1 but not 3, while the 0 used above
      // sets no limit.
      EXPECT_EQ(circle.ProjPnt(p, nullptr, nullptr, nullptr, kxTrue, 3.1), onArc);
      EXPECT_FALSE(circle.ProjPnt(p, nullptr, nullptr, nullptr, kxTrue, 3));
    }
    // Just outside an end.
    for (double end : {0.0, 1.0}) {
      kxVector foot;
      double t;
      // A miss of 1e-8 still counts as on the arc, and t is then exactly the end. On arcs that
      // nearly or fully close, the other end is close by too, so there t is left open.
      ASSERT_TRUE(circle.ProjPnt(At(circle, end ? 1 + 1e-8 : -1e-8), &foot, &t, nullptr, kxTrue, 0));
      EXPECT_TRUE(Near(foot, At(circle, t), 1e-12));
      if (sweep < 6) {
        EXPECT_EQ(t, end);
      }
    }
    // A point on the axis is equally far from the whole circle and has no foot.
    EXPECT_FALSE(circle.ProjPnt(c.v[1] + 4 * c.v[4], nullptr, nullptr, nullptr, kxFalse, 0));
  }
}

TEST(Circle, AnEndFollowsItsPoint) {
  const kxVector targets[] = {{0, 0, 0}, {9, 9, 9}, {5, 6, 9}};
  for (double sweep : {0.5, pi / 2, 4.0}) {
    const kxCvCircle circle = Arc(sweep);
    for (kxPrmType end : {kxPrmStart, kxPrmEnd}) {
      // As parameters: moving is 1 for the end and 0 for the start, and fixed is the opposite one,
      // whose point must stay.
      const double moving = end == kxPrmEnd, fixed = 1 - moving;
      const kxVector pivot = At(circle, fixed), chord = At(circle, moving) - pivot;
      std::vector<kxVector> points(std::begin(targets), std::end(targets));
      points.push_back(pivot + chord);
      // On the chord's own line there is nothing to turn, only to stretch.
      points.push_back(pivot + 2 * chord);
      // Exactly and nearly opposite: there the cross product doesn't tell the axis.
      for (double off : {0.0, 1e-15, 1e-12, 1e-9, 1e-7, 1e-3}) {
        points.push_back(pivot - 1.5 * chord + off * kxVector(1, -2, 3));
      }
      for (const kxVector& p : points) {
        const kxCvCircle moved = FromAttr(circle.AdjPnt(end, p, kxCntNone));
        EXPECT_TRUE(Near(At(moved, moving), p, 1e-9)) << sweep;
        EXPECT_TRUE(Near(At(moved, fixed), pivot, 1e-9)) << sweep;
      }
      // With both ends in one point the chord would vanish, so no circle comes back.
      EXPECT_FALSE(circle.AdjPnt(end, pivot, kxCntNone));
    }
    EXPECT_EQ(Raised([&] { circle.AdjPnt(kxPrmV, {}, kxCntNone); }), "Assert");
  }
  // A full circle has no chord to turn or stretch, as its ends coincide. It is shifted as a whole,
  // here by minus its start since the target is the origin.
  const kxCvCircle full = FromAttr(Arc(2 * pi).AdjPnt(kxPrmEnd, {}, kxCntNone));
  for (double t : {0.0, 0.3}) EXPECT_TRUE(Near(At(full, t), At(Arc(2 * pi), t) - At(Arc(2 * pi), 0)));
}

// The circle of a curve follows every change of the curve, and stays a circle.
TEST(Circle, FollowsItsCurve) {
  const kxVector centre(1, 1, 0), axis = kxVector(1, 2, 3) / std::sqrt(14.0);
  kxVector x(1, 0, 0), y(0, 1, 0), z(0, 0, 1);
  // The mirrored axes form a left-handed frame, which a rotation can't give.
  x.Mirror(axis), y.Mirror(axis), z.Mirror(axis);
  const kxMatrix rigid = kxMatrix().Rotate(axis, 0.7).Move({3, 4, 5});
  const kxMatrix mirrored = kxMatrix({3, 4, 5}, x, y, z, 1e-6, 1e-9, kxPrjNone);
  // F tells the two kinds of matrix apart, so the cases below cover both.
  ASSERT_TRUE(rigid.F() && !mirrored.F());
  // Pairs a change of the curve with the same mapping of a single point, which serves as the
  // expected result.
  const struct {
    std::function<void(kxCvData&)> change;
    std::function<kxVector(kxVector)> map;
  } cases[] = {
      {[&](kxCvData& c) { c.Move(axis); }, [&](kxVector p) { return p.Move(axis); }},
      {[&](kxCvData& c) { c.Rotate(centre, axis, 2); },
       [&](kxVector p) { return p.Rotate(centre, axis, 2); }},
      {[&](kxCvData& c) { c.Scale(centre, 2); }, [&](kxVector p) { return p.Scale(centre, 2); }},
      {[&](kxCvData& c) { c.Mirror(centre, axis); }, [&](kxVector p) { return p.Mirror(centre, axis); }},
      {[&](kxCvData& c) { c.Trans(rigid); }, [&](kxVector p) { return p * rigid; }},
      {[&](kxCvData& c) { c.Trans(mirrored); }, [&](kxVector p) { return p * mirrored; }},
      {[&](kxCvData& c) { c.Trans(mirrored * mirrored); },
       [&](kxVector p) { return p * mirrored * mirrored; }},
      {[&](kxCvData& c) { c.Reverse(), c.Reverse(); }, [](kxVector p) { return p; }},
  };
  const kxPtr<kxCvData> arc = CubicArc(4);
  const kxCvData& original = *arc;
  for (const auto& c : cases) {
    const kxPtr<kxCvData> copy(original.Copy());
    kxCvData& curve = *copy;
    PointAt(curve, 0.3);  // the curve now knows its circle
    c.change(curve);
    ASSERT_TRUE(curve.TstCrc());
    EXPECT_EQ(curve.IsValid(), kxStatOk);
    for (double t : {0.0, 0.3, 1.0})
      EXPECT_TRUE(Near(PointAt(curve, t), c.map(PointAt(original, t)), 1e-10)) << &c - cases;
  }
  const kxPtr<kxCvData> copy(original.Copy());
  kxCvData& reversed = *copy;
  reversed.Reverse();
  for (double t : {0.0, 0.3, 1.0}) EXPECT_TRUE(Near(PointAt(reversed, t), PointAt(original, 1 - t)));
  Canonical canonical(4);
  // Turning the six vectors themselves has to agree with reversing the curve: 0.3 here is 0.7 of
  // the original.
  kxCvCircle::RevCircle(canonical.v, 6);
  EXPECT_TRUE(Near(At(kxCvCircle(canonical.v, 6), 0.3), PointAt(original, 0.7)));
}

TEST(Circle, LeavesItsCurveOrRefuses) {
  const kxPtr<kxCvData> arc = CubicArc(4);
  kxCvData& curve = *arc;
  const kxVector before = PointAt(curve, 0.3);
  for (double factor : {0.0, -1.0}) EXPECT_EQ(Raised([&] { curve.Scale({}, factor); }), "Assert");
  // Tolerance 0: a refused change mustn't move the curve by even one bit.
  EXPECT_TRUE(Near(PointAt(curve, 0.3), before, 0));

  // Has the right name but no circle in it, so it is turned down and the circle from before stays.
  const kxPtr<kxAtData> noCircle(new kxAtVector(kxCvData::crcdat));
  EXPECT_FALSE(curve.SetCrc(noCircle));
  EXPECT_TRUE(Near(PointAt(curve, 0.3), before, 0));

  const kxPtr<kxCvData> other = CubicArc(4);
  // Setting the attribute directly has to work like SetCrc, even though the curve has already been
  // evaluated with its old circle.
  curve.SetAttr(other->Move({0, 0, 1}).GetCrc(), 0);  // another circle holds at once
  EXPECT_TRUE(Near(PointAt(curve, 0.3), before + kxVector(0, 0, 1)));

  kxMatrix inFloats = kxMatrix().Rotate({0.6, 0, 0.8}, 1);  // and still called rigid
  // Each entry moves by up to about 3e-8, enough for the turned axes to fail as a circle, so the
  // curve gives it up.
  for (int i = 0; i < 9; ++i) inFloats.M_(i / 3, i % 3) = static_cast<float>(inFloats.M(i / 3, i % 3));
  const kxPtr<kxCvData> turned(curve.Copy());
  turned->Trans(inFloats);
  EXPECT_FALSE(turned->TstCrc());

  // A scaling matrix drops the circle where Scale keeps it. The poles now answer, and the end goes
  // from (3, 0, 0) to (6, 0, 0).
  curve.Trans(kxMatrix().Scale(2));
  EXPECT_FALSE(curve.TstCrc());
  EXPECT_FALSE(curve.GetAttr(kxCvData::crcdat));
  EXPECT_TRUE(Near(curve.EndPnt(), {6, 0, 0}));
  EXPECT_FALSE(curve.IsCirc(nullptr, nullptr, nullptr, nullptr, nullptr, nullptr, 0));

  // Claims a circle whose attribute is gone; both the check and the evaluation have to notice.
  curve.SetFlag(kxCvData::crcbit);
  EXPECT_EQ(Raised([&] { curve.IsValid(); }), "Destroyed");
  EXPECT_EQ(Raised([&] { PointAt(curve, 0); }), "Assert");
}
