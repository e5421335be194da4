// Arcs that carry their exact circle: whatever is asked or done, circle and control points tell one shape.
#include <functional>
#include <numeric>

#include "curve/kxCvCircle.h"
#include "shapes.h"
#include "support/failing_heap.h"

using namespace test;

namespace {

using ExactArc = WorldTest;

// An arc in some place, and how far its cubics leave the circle.
struct Given {
  // The curve as built, the circle it should carry, and the largest distance, in units of length,
  // that its control points may stray from that circle.
  kxCurve curve;
  kxCvCircle::Form circle;
  double error;
};

// The start value is 0.0 and not 0, since accumulate works in the type of its start value and
// would cut each angle down to an int.
double Sum(const std::vector<double>& angles) { return std::accumulate(angles.begin(), angles.end(), 0.0); }

void ForEachArc(const std::function<void(const Given&)>& check) {
  // Each row holds the angles of the pieces, the tolerance given to Circ and the error allowed. A
  // wide piece needs a larger error: 0.5 radians get 1e-6 radii, a half turn 0.02. The last two
  // rows are whole turns.
  const struct {
    std::vector<double> angles;
    double tol, error;  // in radii
  } cuts[] = {{{0.5}, 0, 1e-6},     {{pi}, 0, 0.02},           {{2.5}, 0, 6e-3},  {{2, 2}, 0, 2e-3},
              {{pi, 0.1}, 0, 0.02}, {{0.3, pi, 1.5}, 0, 0.02}, {{6}, 1e-4, 1e-4}, {{6.2831}, 1e-4, 1e-4},
              {{pi, pi}, 0, 0.02},  {{2 * pi}, 1e-4, 1e-4}};
  // Both are unit vectors and at right angles: 2 * 1 - 1 * 2 + 2 * 0 = 0. So axis % x completes a
  // right-handed frame, and angles count from x, where the arc starts.
  const kxVector axis = kxVector(2, -1, 2) / 3, x = kxVector(1, 2, 0) / std::sqrt(5.0);
  for (const auto& [angles, tol, error] : cuts) {
    for (const double radius : {0.01, 7.0, 5000.0}) {
      for (const bool isReversed : {false, true}) {
        SCOPED_TRACE(testing::Message() << angles.size() << " cuts, angle " << Sum(angles) << ", radius "
                                        << radius << (isReversed ? ", reversed" : ""));
        const kxVector centre(300, -20, 5);
        kxCvCircle::Form circle{centre, x, axis % x, axis, radius, Sum(angles)};
        kxCurve curve = kxCurve().Circ(centre + radius * x, centre, axis, Numbers(angles), tol * radius, 0);
        ASSERT_TRUE(curve.SetCano(circle.Vectors().data(), kxCvCircle::size));
        // Curve and expected circle have to be reversed together, or the checks would compare the
        // arc with a circle that runs the other way.
        if (isReversed) {
          curve = curve.RevDir();
          circle.Reverse();
        }
        // The error scales with the radius. The added 1e-9 leaves room for rounding, which matters
        // at radius 0.01, where 1e-6 radii are just 1e-8.
        check({curve, circle, error * radius + 1e-9});
      }
    }
  }
}

// Gives the shape of the control points alone. The circle is cleared on a copy because callers go
// on to compare the result with the curve that still has it.
kxCurve Plain(const kxCurve& curve) {
  kxCurve plain = curve.Copy();
  plain.ClrCano();
  return plain;
}

// Joins the height above the plane with the distance from the circle within it. At radius 7, a
// point 10 from the axis and 4 above the plane is hypot(4, 10 - 7) = 5 away. It measures to the
// full circle, so a point beyond the ends of the arc still counts as near.
double DistanceTo(const kxCvCircle::Form& circle, const kxVector& p) {
  const kxVector d = p - circle.centre;
  return std::hypot(d * circle.normal, std::hypot(d * circle.x, d * circle.y) - circle.radius);
}

// The control points lie beside the circle that is attached, from end to end.
void ExpectOneShape(const kxCurve& curve, double error) {
  const auto circle = kxCvCircle::Form::Exact(curve);
  ASSERT_TRUE(circle);
  const kxCurve plain = Plain(curve);
  for (int i = 0; i <= 20; ++i) EXPECT_LE(DistanceTo(*circle, PointAt(plain, i / 20.0)), error) << i;
  // DistanceTo doesn't notice a slide along the circle, so the ends are compared as points too.
  for (const double end : {0.0, 1.0}) EXPECT_TRUE(Near(PointAt(plain, end), PointAt(curve, end), 2e-6));
}

TEST_F(ExactArc, IsMeasuredByItsCircle) {
  ForEachArc([](const Given& arc) {
    const auto& [curve, circle, error] = arc;
    const double length = circle.radius * circle.angle, area = circle.radius * circle.radius / 2;
    EXPECT_NEAR(curve.Length(0, 1), length, 1e-12 * length);
    // From 0.7 back to 0.2 is half of the angle, and going backwards makes the length negative.
    EXPECT_NEAR(curve.Length(0.7, 0.2), -length / 2, 1e-12 * length);
    // The area between arc and chord is r²/2 (angle - sin angle), along the normal. A half turn
    // gives half a disc, a whole one the full disc.
    EXPECT_TRUE(
        Near(curve.AreaVec(), area * (circle.angle - std::sin(circle.angle)) * circle.normal, 1e-12 * area));

    // With the sides of a sector that starts at the origin, a part bounds as much as it should.
    const auto around = [&](double t0, double t1) {
      // MeanVec of an open piece depends on where the origin lies. The two lines, from the end to
      // the origin and on to the start, close the loop and leave a value that can be compared with
      // a fan of triangles.
      const kxVector p = PointAt(curve, t0), q = PointAt(curve, t1);
      return curve.MeanVec(t0, t1) + kxCurve().Line(q, origin, 0.0).MeanVec(0, 1) +
             kxCurve().Line(origin, p, 0.0).MeanVec(0, 1);
    };
    kxVector sum;
    // A fan of 1000 thin triangles from the origin covers the same sector from 0.2 to 0.7. Half
    // the cross product of two neighbouring points is the area of one triangle.
    for (int i = 0; i < 1000; ++i) {
      const kxVector p = PointAt(curve, 0.2 + i / 2000.0), q = PointAt(curve, 0.2 + (i + 1) / 2000.0);
      sum += 0.5 * (p % q);
    }
    EXPECT_TRUE(Near(around(0.2, 0.7), sum, 1e-5 * area + 1e-9));
  });
}

TEST_F(ExactArc, IsCutWhereItSays) {
  ForEachArc([](const Given& arc) {
    const auto& [curve, circle, error] = arc;
    // Among the cuts are an empty one at 0.6 and the whole arc, where nothing is left before or
    // after.
    const std::pair<double, double> cuts[] = {{0, 0.1}, {0.1, 0.45}, {0.45, 0.8},
                                              {0.3, 1}, {0.6, 0.6},  {0, 1}};
    for (const auto& [t0, t1] : cuts) {
      SCOPED_TRACE(testing::Message() << t0 << " to " << t1);
      kxCurve before, after;
      const kxCurve middle = curve.Divide(t0, t1, nullptr, &before, &after);
      const std::tuple<const kxCurve&, double, double> parts[] = {
          {before, 0, t0}, {middle, t0, t1}, {after, t1, 1}};
      for (const auto& [part, from, to] : parts) {
        // An empty part before or after has no data, but the middle has data even when t0 equals
        // t1.
        ASSERT_EQ(part.CvData() != nullptr, from < to || &part == &middle);
        if (!part.CvData()) continue;
        EXPECT_EQ(part.CvData()->IsValid(), kxStatOk);
        EXPECT_TRUE(Near(part.StrPnt(), PointAt(curve, from), 1e-9));
        EXPECT_TRUE(Near(part.EndPnt(), PointAt(curve, to), 1e-9));
        for (int i = 1; i < 20; ++i) EXPECT_LE(DistanceTo(circle, PointAt(part, i / 20.0)), error) << i;
      }
    }
  });
}

// Moving one end of an open arc turns and scales all of it about the other end, so the angle stays
// and the circle remains exact. An arc whose ends meet has no chord to scale by and is shifted
// instead.
TEST_F(ExactArc, FollowsItsEndsWithAllPoints) {
  ForEachArc([](const Given& arc) {
    const auto& [curve, circle, error] = arc;
    const double size = circle.radius;
    for (const kxPrmType end : {kxPrmStart, kxPrmEnd}) {
      // As parameters: the end that moves is at 1 for kxPrmEnd and at 0 for kxPrmStart, the fixed
      // one opposite.
      const double moving = end == kxPrmEnd, fixed = 1 - moving;
      const kxVector from = PointAt(curve, moving), other = PointAt(curve, fixed);
      const kxVector target = from + size * kxVector(0.4, 0.1, -0.2);
      for (const kxCntStat keep : {kxCntNone, kxCntTangent}) {
        const kxCurve moved = curve.AdjPnt(end, target, keep);
        EXPECT_TRUE(Near(end == kxPrmStart ? moved.StrPnt() : moved.EndPnt(), target, 0));
        // Closed is judged by distance, not by angle. The cut of 6.2831 misses a full turn by
        // 8.5e-5 radians: at radius 0.01 that is a gap below 1e-6 and counts as whole, at radius 7
        // it is 6e-4 and doesn't.
        if (from.IsSame(other, 2e-6)) {  // a whole one moves
          ExpectOneShape(moved, error);
          EXPECT_TRUE(Follows(moved, kxCurve(curve).Move(target - from), 0, 1, 2e-9));
          // WithEndAt keeps the other end in place even for a whole turn, so the result is no
          // circle any more and must not carry one.
          const kxCurve opened = curve.WithEndAt(end, target, keep);
          EXPECT_FALSE(opened.CvData()->TstCrc());
          EXPECT_TRUE(Near(PointAt(opened, fixed), other, 1e-9) && Near(PointAt(opened, moving), target, 0));
        } else {
          // The ratio of the new chord to the old one. Length and error grow by it alike; for the
          // nearly whole arc it goes into the thousands.
          const double growth = (target - other).Length() / (from - other).Length();
          ExpectOneShape(moved, 1.01 * growth * error);
          EXPECT_TRUE(Near(end == kxPrmStart ? moved.EndPnt() : moved.StrPnt(),
                           end == kxPrmStart ? curve.EndPnt() : curve.StrPnt(), 0));
          EXPECT_NEAR(moved.Length(0, 1), growth * curve.Length(0, 1), 1e-6 * growth * size);
        }
      }
    }
  });
}

TEST_F(ExactArc, StaysOneShapeWhenMemoryRunsOut) {
  kxCurve arc = Arc(5, {2, 2});
  ASSERT_TRUE(arc.SetCano(0.01));
  const kxPtr<kxCvData> data(arc.CvData()->Copy());
  // The change is made in place on a copy, and with tolerance 0 it must still equal the arc after
  // a failure: neither the circle nor the control points may have moved without the other.
  FailEachAllocation(
      [&] { data->AdjPnt(kxPrmEnd, 7 * zAxis, kxCntNone, kxTrue); },
      [&] { EXPECT_TRUE(data->IsSame(arc.CvData(), 0) && Follows(Handle(*data), arc, 0, 1, 0)); });
}

// The end of a nearly whole turn may lie beyond its start, where the exact arc between them is a speck, or
// beside it: three points of which two nearly meet lie on quite another circle.
TEST_F(ExactArc, IsFoundOnlyWhereItMeetsItsEnds) {
  for (const double gap : {1e-5, 1e-4, 3e-4, 1e-3, 3e-3}) {
    for (const kxVector& direction : {-yAxis, yAxis, xAxis, zAxis, -xAxis}) {
      SCOPED_TRACE(testing::Message() << gap << " along " << testing::PrintToString(direction));
      // A sideways step would also lengthen the radius, so the factor brings the end back to
      // distance 10 from the origin. Along the x axis the gap itself is radial and stays.
      const kxVector end =
          (10 * xAxis + gap * direction) * (direction * xAxis == 0 ? 10 / std::hypot(10, gap) : 1);
      kxCurve turn = Arc(10, {pi / 2, pi / 2, pi / 2, pi / 2}).AdjPnt(kxPrmEnd, end, kxCntTangent);
      // Taken before a circle is sought. SetCano may accept or refuse, but a length near 63 must
      // not shrink to that of a speck.
      const double length = turn.Length(0, 1);
      turn.SetCano(0.03);
      EXPECT_NEAR(turn.Length(0, 1), length, 0.02);
      EXPECT_TRUE(Near(PointAt(turn, 1), end, 1.1e-5));
    }
  }
}

TEST_F(ExactArc, IsFoundInPointsOfSinglePrecision) {
  Dice dice;
  for (int round = 0; round < 300; ++round) {
    const double angle = dice.Between(3, 6.2);
    kxCurve arc = Arc(300, std::vector(4, angle / 4));
    arc.Rotate(origin, kxVector(dice.Between(-1, 1), 1, 1).Unit(0), angle).Move({0, 0, dice.Between(0, 300)});
    kxArray<kxVector> nodes, tangents;
    kxDoubleAry knots;
    arc.Segment(&knots, &nodes, &tangents);
    // With radius 300 and a shift of up to 300, coordinates reach 600, where a float is off by up
    // to 3e-5. The tangents stay double, so nodes and tangents no longer fit exactly, yet the
    // circle must be found within 0.01.
    for (kxVector& p : nodes) p = kxVector(float(p.X()), float(p.Y()), float(p.Z()));
    EXPECT_TRUE(kxCurve().Compo(knots, nodes, tangents, 0, 0).SetCano(0.01)) << "round " << round;
  }
}

}  // namespace
