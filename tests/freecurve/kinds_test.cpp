// What holds for every free-form kind: derivatives, measures, projection, changes, pieces and merges.
#include <functional>

#include "foundation/kxBox.h"
#include "shapes.h"
#include "support/failing_heap.h"
#include "support/records.h"

using namespace test;

namespace {

using FreeCurve = WorldTest;

// A unit vector, as 1 + 4 + 9 = 14, so a move by a multiple of it covers just that distance.
const kxVector centre(1, -2, 0.5), axis = kxVector(1, 2, 3) / std::sqrt(14.0);

// The length and the area vector of a fine polygon.
std::pair<double, kxVector> Measure(const kxCurve& curve, double t0, double t1) {
  // Each side adds y dz, z dx and x dy, taken at its middle, which is exact for a straight side.
  // From (1, 0, 0) to (0, 1, 0) the last part is 0.5 * 1 = 0.5. For an open curve the sum depends
  // on the origin, so it can be compared only with values formed the same way, as MeanVec's are.
  // With t0 above t1 the area changes sign but the length doesn't.
  constexpr int sides = 20000;
  double length = 0;
  kxVector area, p = PointAt(curve, t0);
  for (int i = 1; i <= sides; ++i) {
    const kxVector q = PointAt(curve, t0 + (t1 - t0) * i / sides), m = (p + q) / 2, d = q - p;
    length += d.Length();
    area += kxVector(m.Y() * d.Z(), m.Z() * d.X(), m.X() * d.Y());
    p = q;
  }
  return {length, area};
}

// The parameters reach a little past both ends, where the curve has to run on smoothly.
TEST_F(FreeCurve, DerivativesAreThoseOfThePoints) {
  ForEachShape([](const kxCurve& curve) {
    constexpr double h = 1e-6;
    for (const double t : {-0.05, 0.07, 0.43, 0.77, 1.05}) {
      kxVector p, d1, d2, alone;
      curve.PosDrv(t, &p, &d1, &d2);
      EXPECT_TRUE(Near(p, PointAt(curve, t), 0));
      // Central differences err by the square of h, here 1e-12, so what the tolerance has to cover
      // is mainly rounding divided by 2h.
      EXPECT_TRUE(Near(d1, (PointAt(curve, t + h) - PointAt(curve, t - h)) / (2 * h), 1e-7));
      EXPECT_TRUE(Near(d2, (SpeedAt(curve, t + h) - SpeedAt(curve, t - h)) / (2 * h), 1e-6));
      // The second derivative asked for alone must equal the one computed along with the others,
      // to the last bit.
      curve.PosDrv(t, nullptr, nullptr, &alone);
      EXPECT_TRUE(Near(alone, d2, 0));
    }
    EXPECT_TRUE(Near(curve.StrPnt(), PointAt(curve, 0), 0) && Near(curve.EndPnt(), PointAt(curve, 1), 0));
    EXPECT_TRUE(Near(curve.StrVec(), SpeedAt(curve, 0)) && Near(curve.EndVec(), SpeedAt(curve, 1)));
    EXPECT_EQ(curve.IsValid(), kxStatOk);
    EXPECT_EQ(curve.CvData()->IsValid(), kxStatOk);
  });
}

// Taking away the chord's share closes the loop, which frees the area from the choice of origin.
TEST_F(FreeCurve, TheAreaOverTheChordIsExactAnywhere) {
  ForEachShape([](const kxCurve& curve) {
    const kxCurve chord = kxCurve().Line(curve.StrPnt(), curve.EndPnt(), 0.0);
    const kxVector area = Measure(curve, 0, 1).second - Measure(chord, 0, 1).second;
    EXPECT_TRUE(Near(curve.AreaVec(), area, 1e-6) && Near(curve.RevDir().AreaVec(), -area, 1e-6));
    // Near 1e6 neighbouring doubles lie about 1e-10 apart, so products of absolute coordinates
    // would be off by about 1e-4. The 1e-6 asked for here can be met only by working with
    // coordinates relative to the curve.
    EXPECT_TRUE(Near(curve.Copy().Move(1e6 * axis).AreaVec(), area, 1e-6));
  });
}

TEST_F(FreeCurve, LengthsAndAreasAddUp) {
  ForEachShape([](const kxCurve& curve) {
    // Splines get wider tolerances for length and area than the other kinds, and they differ below
    // in what a backward range means.
    const bool isSpline = curve.CvType() == kxCvIsNurbs;
    const double cuts[] = {0, 0.15, 0.5, 0.93, 1};
    double sum = 0;
    for (int i = 0; i < 4; ++i) {
      const auto [length, area] = Measure(curve, cuts[i], cuts[i + 1]);
      EXPECT_NEAR(curve.Length(cuts[i], cuts[i + 1]), length, isSpline ? 1e-4 : 1e-7);
      EXPECT_TRUE(Near(curve.MeanVec(cuts[i], cuts[i + 1]), area, isSpline ? 0.02 : 1e-7));
      // Swapping the limits flips the sign of the area for every kind.
      EXPECT_TRUE(Near(curve.MeanVec(cuts[i + 1], cuts[i]), -curve.MeanVec(cuts[i], cuts[i + 1])));
      sum += curve.Length(cuts[i], cuts[i + 1]);
    }
    EXPECT_NEAR(curve.Length(0, 1), sum, isSpline ? 1e-4 : 1e-7);
    EXPECT_EQ(curve.Length(0.4, 0.4), 0);
    // The kinds differ here: a spline answers a backward range with its whole length, the others
    // with the negative length of the range. Callers that swap the parameters have to know which
    // kind they hold.
    EXPECT_NEAR(curve.Length(0.7, 0.2), isSpline ? curve.Length(0, 1) : -curve.Length(0.2, 0.7), 1e-12);
    // An empty range is an error for a Bezier curve, while the other kinds return a zero vector.
    if (curve.CvType() == kxCvIsBezier) {
      EXPECT_EQ(Raised([&] { curve.MeanVec(0.4, 0.4); }), "Assert");
    } else {
      EXPECT_TRUE(Near(curve.MeanVec(0.4, 0.4), {}, 0));
    }
  });
}

TEST_F(FreeCurve, ProjectionFindsTheFoot) {
  ForEachShape([](const kxCurve& curve) {
    for (int i = 0; i <= 40; ++i) {  // most knots are among these
      const double at = i / 40.0;
      // The cross product with the speed is at right angles to the curve, so the foot of the
      // shifted point is still at the same parameter. Odd steps lie 0.1 off the curve, even ones
      // on it.
      const kxVector p = PointAt(curve, at) + (SpeedAt(curve, at) % axis).Unit(0) * (i % 2 ? 0.1 : 0);
      for (const kxBool useGuess : {kxFalse, kxTrue}) {
        kxVector foot;
        double t = -1, dist = -1;
        // The guess is off by 0.02 on purpose and must not change the result. A maxDist of 0 sets
        // no limit, for points 0.1 away are found as well.
        ASSERT_TRUE(curve.ProjPnt(p, &foot, &t, &dist, kxTrue, 0, useGuess, at + 0.02)) << at;
        EXPECT_NEAR(t, at, 1e-7);
        EXPECT_TRUE(Near(foot, PointAt(curve, at), 1e-6));
        EXPECT_NEAR(dist, i % 2 ? 0.1 : 0, 1e-6);
      }
    }
  });
}

// The search passes far spans by their boxes. It must find what asking every span finds, also after a change.
TEST_F(FreeCurve, ProjectionMissesNoSpan) {
  Dice dice;
  for (const int spans : {2, 5, 64, 77}) {
    const PlainSpline tangle = dice.Spline(3, spans, 1);
    // The same knots and points go into two curves built in different ways, and each must find
    // what its own spans find.
    for (kxCurve curve : {tangle.Curve().Copy(),
                          kxCurve().Compo(spans + 3, tangle.knots.data(), tangle.points.data(), 0, 0)}) {
      for (int round = 0; round < 60; ++round) {
        // In every tenth round the curve turns in place, so boxes kept from earlier searches would
        // now be in the wrong place.
        if (round % 10 == 9) curve.Rotate(origin, axis, 1);
        const kxVector p = dice.Point();
        const double maxDist = round % 2 ? 0.3 : 0;
        const kxBool bounded = round % 3 != 0;
        double nearest = -1, found = -1;
        for (int i = 0; i < spans; ++i) {
          const kxPtr<kxCvData> piece(curve.CvData()->Segment(i));
          // Inner spans end at their knots in any case. Only the first and the last may run on
          // past the curve, and only when the search isn't bounded.
          const kxBool hasEnds = bounded || (i > 0 && i < spans - 1);
          double t, dist;
          if (!piece->ProjPnt(p, nullptr, &t, &dist, hasEnds, maxDist, kxFalse, 0)) continue;
          // A foot outside 0 to 1 lies on the extension of the span's polynomial, not on the
          // curve. It counts only before the first span and after the last.
          if ((t >= 0 || i == 0) && (t <= 1 || i == spans - 1) && (nearest < 0 || dist < nearest))
            nearest = dist;
        }
        // Both distances start at -1, so a search that finds nothing within maxDist agrees only if
        // the spans found nothing either.
        curve.CvData()->ProjPnt(p, nullptr, nullptr, &found, bounded, maxDist, kxFalse, 0);
        ASSERT_NEAR(found, nearest, 1e-9) << spans << " spans, round " << round;
      }
    }
  }
}

// Half way in parameter between two neighbouring samples, the curve must be within 0.01 of the
// straight line that joins them, and inside the box.
TEST_F(FreeCurve, SamplesAndBoxHoldTheCurve) {
  ForEachShape([](const kxCurve& curve) {
    kxDoubleAry params;
    kxArray<kxVector> points;
    curve.PassPnt(kxTsFull, std::numeric_limits<int>::max(), &params, &points, 0.01);
    ASSERT_TRUE(params[0] == 0 && params[params.Size() - 1] == 1 && points.Size() == params.Size());
    const kxBox box = curve.BndBox(kxBoxWhole, 0);
    for (int i = 1; i < params.Size(); ++i) {
      const kxVector between = PointAt(curve, (params[i - 1] + params[i]) / 2);
      EXPECT_TRUE(between.OnLnSeg(points[i - 1], points[i], 0.01) && box.IntPnt(between));
    }
  });
}

TEST_F(FreeCurve, TransformsReachOnlyTheirOwnCurve) {
  // Scales unevenly before it turns, so lengths and angles change and a shortcut that holds for
  // rigid moves alone would show.
  const kxMatrix skew = kxMatrix().Scale(2, 0.5, 3).Rotate(axis, 1).Move(centre);
  // Each case pairs a change of the curve with the same map for a single point. Changing the curve
  // and evaluating it must give what evaluating first and mapping the point gives.
  const struct {
    std::function<void(kxCurve&)> change;
    std::function<kxVector(kxVector)> map;
  } cases[] = {
      {[&](kxCurve& c) { c.Move(axis); }, [&](kxVector p) { return p + axis; }},
      {[&](kxCurve& c) { c.Rotate(centre, axis, 2); }, [&](kxVector p) { return p.Rotate(centre, axis, 2); }},
      {[&](kxCurve& c) { c.Scale(centre, -3); }, [&](kxVector p) { return p.Scale(centre, -3); }},
      {[&](kxCurve& c) { c.Mirror(centre, axis); }, [&](kxVector p) { return p.Mirror(centre, axis); }},
      {[&](kxCurve& c) { c.Trans(skew); }, [&](kxVector p) { return p * skew; }},
      {[&](kxCurve& c) { c = c.Planar(centre, axis); },
       [&](kxVector p) { return p - (p - centre) * axis * axis; }},
  };
  ForEachShape([&](const kxCurve& original) {
    // Compared again at the end, after all changes to copies, to show that none of them reached
    // the original.
    const std::string record = RecordOf(original, kxFalse);
    for (const auto& c : cases) {
      kxCurve curve = original.Copy();
      // An array of control points fetched earlier must keep its values when the curve changes
      // afterwards.
      const kxArray<kxVector> handedOut = curve.CtlPnt();
      curve.Length(0, 1);  // fills what is kept
      c.change(curve);
      for (const double t : {0.0, 0.3, 0.55, 1.0})
        EXPECT_TRUE(Near(PointAt(curve, t), c.map(PointAt(original, t))));
      EXPECT_EQ(curve.CvData()->IsValid(), kxStatOk);
      EXPECT_TRUE(Near(handedOut[1], original.CtlPnt(1), 0));
      EXPECT_FALSE(curve.IsSame(original, kxFalse, 0));
    }

    kxCurve back = original.Copy();
    back.Length(0, 1);
    EXPECT_TRUE(Follows(back.Reverse(), original, 1, 0, 1e-13));
    EXPECT_TRUE(back.IsSame(original.RevDir(), kxFalse, 0));
    // Both moves would leave coordinates that aren't finite: a factor of 1e308 overflows from
    // about 1.8 on. They must be refused before anything is written, so the curve is still just
    // the reversed one.
    EXPECT_EQ(Raised([&] { back.Move({notANumber, 0, 0}); }), "Assert");
    EXPECT_EQ(Raised([&] { back.Scale(origin, 1e308); }), "Assert");
    EXPECT_TRUE(Follows(back, original, 1, 0, 1e-13));
    EXPECT_EQ(RecordOf(original, kxFalse), record);
  });
}

// Moving an end with kxCntPosition keeps the speed there, with kxCntNone it doesn't, and the
// opposite end stays exactly where it was.
TEST_F(FreeCurve, EndsAreAdjusted) {
  ForEachShape([](const kxCurve& curve) {
    for (const kxPrmType end : {kxPrmStart, kxPrmEnd}) {
      const double t = end == kxPrmStart ? 0 : 1;
      const kxCurve moved = curve.AdjPnt(end, centre, kxCntPosition);
      EXPECT_TRUE(Near(PointAt(moved, t), centre, 0) &&
                  Near(PointAt(moved, 1 - t), PointAt(curve, 1 - t), 0));
      EXPECT_TRUE(Near(SpeedAt(moved, t), SpeedAt(curve, t), 1e-11));
      EXPECT_FALSE(Near(SpeedAt(curve.AdjPnt(end, centre, kxCntNone), t), SpeedAt(curve, t), 1));

      // The counterpart of AdjPnt: the derivative at the end becomes the given vector while the
      // point stays.
      const kxCurve turned = curve.AdjVec(end, axis);
      EXPECT_TRUE(Near(SpeedAt(turned, t), axis) && Near(PointAt(turned, t), PointAt(curve, t), 0));
      EXPECT_EQ(kxWorse(moved.CvData()->IsValid(), turned.CvData()->IsValid()), kxStatOk);
    }
    const kxCurve own = curve.Copy();
    kxCvData* const data = own.CvData();
    // Evaluates near the start so that anything kept from it is in place before the change.
    // Afterwards the same parameter must give the new point, not a remembered one.
    PointAt(*data, 0.01);
    const kxPtr<kxCvData> expected(data->AdjPnt(kxPrmStart, centre, kxCntNone, kxFalse));
    // With kxTrue the change happens in place and the object returns itself, so the result must
    // not get a second owner. With kxFalse, above, a new object comes back and the pointer there
    // owns it.
    EXPECT_EQ(data->AdjPnt(kxPrmStart, centre, kxCntNone, kxTrue), data);
    EXPECT_TRUE(Near(PointAt(*data, 0.01), PointAt(*expected, 0.01), 0));
    // Only the start and the end name an end of a curve; another kxPrmType is an error.
    EXPECT_EQ(Raised([&] { data->AdjPnt(kxPrmV, centre, kxCntNone, kxTrue); }), "Assert");
  });
}

// Dividing and merging undo each other. The cuts include pieces that touch an end, a short one of
// 0.01 and one that leaves just slivers at both sides.
TEST_F(FreeCurve, PiecesFollowTheCurveAndMergeAgain) {
  const std::pair<double, double> cuts[] = {{0.3, 0.7},  {0, 0.4},     {0.4, 1},
                                            {0.35, 0.5}, {0.41, 0.42}, {0.01, 0.99}};
  ForEachShape([&](const kxCurve& curve) {
    for (const auto& [t0, t1] : cuts) {
      SCOPED_TRACE(t0);
      kxCurve before, after;
      kxBool done = kxFalse;
      const kxCurve middle = curve.Divide(t0, t1, &done, &before, &after);
      // A piece has its own parameters from 0 to 1, which run evenly over t0 to t1 of the curve.
      // For 0.3 to 0.7, its middle is the curve's 0.5.
      EXPECT_TRUE(done && Follows(middle, curve, t0, t1, 1e-12));
      EXPECT_TRUE(t0 == 0 ? !before.CvData() : bool(Follows(before, curve, 0, t0, 1e-12)));
      EXPECT_TRUE(t1 == 1 ? !after.CvData() : bool(Follows(after, curve, t1, 1, 1e-12)));
      EXPECT_EQ(middle.CvData()->IsValid(), kxStatOk);

      double begin = -1, end = -1;
      // Merge also tells where the middle piece lies within the merged curve, which has to be the
      // range it was cut from. An empty curve before or after is allowed.
      const kxCurve merged = middle.Merge(before, after, &done, &begin, &end);
      ASSERT_TRUE(done);
      EXPECT_TRUE(Follows(merged, curve, 0, 1, 1e-9));
      EXPECT_NEAR(begin, t0, 1e-10);
      EXPECT_NEAR(end, t1, 1e-10);
      EXPECT_EQ(merged.CvData()->IsValid(), kxStatOk);
      // For these kinds the joints made by the cut have to vanish again, or curves would grow with
      // each round of cutting and merging.
      if (curve.CvType() != kxCvIsNurbs) {
        EXPECT_LE(merged.CtlNum(), curve.CtlNum());
      }
    }
  });
}

TEST_F(FreeCurve, MergeRefusesGapsAndKinks) {
  ForEachShape([](const kxCurve& curve) {
    kxCurve before, after;
    const kxCurve middle = curve.Divide(0.3, 0.7, nullptr, &before, &after);
    // Four reasons to refuse: a gap of 1e-5, a slightly different tangent, a zero tangent, and a
    // piece that starts at the right point but runs straight back.
    const kxCurve wrong[] = {after.Copy().Move(1e-5 * axis),
                             after.AdjVec(kxPrmStart, after.StrVec() + 0.001 * axis),
                             after.AdjVec(kxPrmStart, {}), middle.RevDir()};
    for (const kxCurve& next : wrong) {
      // Starts as true so that a refusal has to clear it, not just leave it alone.
      kxBool done = kxTrue;
      EXPECT_FALSE(middle.Merge(before, next, &done, nullptr, nullptr).CvData() || done) << &next - wrong;
    }
    kxBool done = kxFalse;
    double t0 = -1, t1 = -1;
    // With nothing on either side, a merge succeeds, gives the curve itself and reports the full
    // range 0 to 1.
    EXPECT_TRUE(Follows(curve.Merge(kxCurve(), kxCurve(), &done, &t0, &t1), curve, 0, 1, 1e-13));
    EXPECT_TRUE(done && t0 == 0 && t1 == 1);
  });
}

TEST_F(FreeCurve, SegmentsOutliveTheirCurve) {
  for (Shape& shape : Shapes()) {
    // The arrays are set up in three different ways, yet each must come back with one entry per
    // knot, both ends included: three segments give four.
    kxDoubleAry knots(1);
    kxArray<kxVector> nodes, tangents(100);
    const int count = shape.curve.Segment(&knots, &nodes, &tangents);
    if (count < 2) continue;
    ASSERT_TRUE(knots.Size() == count + 1 && nodes.Size() == count + 1 && tangents.Size() == count + 1);
    for (int i = 0; i <= count; ++i) {
      EXPECT_TRUE(Near(nodes[i], PointAt(shape.curve, knots[i])) &&
                  Near(tangents[i], SpeedAt(shape.curve, knots[i])));
      if (i == count) break;
      // The copy is a temporary that is gone after this statement, so the segment must not lean on
      // its data.
      const kxCurve segment = shape.curve.Copy().Segment(i);
      EXPECT_TRUE(Follows(segment, shape.curve, knots[i], knots[i + 1], 1e-13)) << shape.name;
    }
  }
}

// No shape in the list is flat, straight, circular or a point. Each is then flattened or shrunk
// until the matching test has to say yes.
TEST_F(FreeCurve, PlanesPointsAndLinesAreRecognised) {
  ForEachShape([](const kxCurve& curve) {
    EXPECT_FALSE(curve.IsPlanar(nullptr, nullptr, 0) || curve.IsLine(nullptr, nullptr, 0) ||
                 curve.IsDegen(nullptr, 0));
    EXPECT_FALSE(curve.IsCirc(nullptr, nullptr, nullptr, nullptr, nullptr, nullptr, 0));
    EXPECT_FALSE(curve.OnPlane(centre, axis, 0));

    const kxCurve flat = curve.Planar(centre, axis);
    kxVector p, normal;
    ASSERT_TRUE(flat.IsPlanar(&p, &normal, 0) && flat.IsPlanar(nullptr, nullptr, 0) &&
                flat.OnPlane(centre, axis, 0));
    EXPECT_TRUE(normal.IsPara(axis, 1e-9) && p.OnPlane(centre, axis, 1e-12));

    // Shrinking by 1e-8 brings a curve of size 10 down to 1e-7, which counts as a point even when
    // the tolerance given is 0.
    EXPECT_TRUE(curve.Copy().Scale(centre, 1e-8).IsDegen(&p, 0) && Near(p, centre, 1e-6));
    // The shift is exactly the tolerance in the first line and a tenth more in the second, so the
    // limit itself still counts as the same.
    EXPECT_TRUE(curve.Copy().Move(1e-4 * axis).IsSame(curve, kxFalse, 1e-4));
    EXPECT_FALSE(curve.Copy().Move(1.1e-4 * axis).IsSame(curve, kxFalse, 1e-4));
  });
}

TEST_F(FreeCurve, NothingChangesWhenMemoryRunsOut) {
  ForEachShape([](const kxCurve& original) {
    kxCurve curve = original.Copy();
    // Reverse is the one call that changes the curve itself, so it stands last. If another call
    // that allocates came after it, a failure there would meet a curve already reversed, and the
    // check would fail for no fault of that call.
    const auto use = [&] {
      kxCurve before, after;
      curve.Divide(0.3, 0.7, nullptr, &before, &after)
          .Merge(before, after, nullptr, nullptr, nullptr)
          .Length(0, 1);
      curve.ProjPnt(centre, nullptr, nullptr, nullptr, kxTrue, 0, kxFalse, 0);
      curve.AdjPnt(kxPrmEnd, centre, kxCntNone);
      curve.Reverse();
    };
    const auto isAsBefore = [&] {
      const CalmHeap calm;
      EXPECT_TRUE(Follows(curve, original, 0, 1, 0));
    };
    // The count shows that failures really took place; if hardly anything allocated, the check
    // would prove nothing.
    EXPECT_GT(FailEachAllocation(use, isAsBefore), 3);
  });
}

}  // namespace
