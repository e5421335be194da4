/*
 * Checks kxSfPlane, a rectangle in space whose parameters u and v run from 0 to 1. Many cases take
 * their plane from Oriented(), which lays u and v over one fixed rectangle in one of eight ways,
 * and repeat their checks over those codes. The first case compares PosPnt with points built by
 * hand from origin and axes; later cases then use PosPnt as the reference for projection, meshes,
 * lines, transforms and records. Near compares with a tolerance, and Raised gives the name of the
 * error that a call raises. Planes are built afresh inside the cases, so the cases share constants
 * only.
 */
#include <gtest/gtest.h>

#include <cmath>
#include <cstring>
#include <functional>
#include <memory>
#include <random>
#include <vector>

#include "curve/kxCvLine.h"
#include "foundation/kxBox.h"
#include "foundation/kxMatrix.h"
#include "mesh/kxPolygon.h"
#include "support/maths.h"
#include "support/raised.h"
#include "surface/kxSfPlane.h"

namespace {

// Copied once, before the tests run. The tolerance tests below place points at fractions and
// multiples of this length, such as 0.9 and 1.1 times eps.
const double eps = kxCurEps().Eps1();

const kxVector origin(10, 20, 30);
// Unit vectors at right angles, with axes[0] % axes[1] = axes[2]. Expected points and distances
// can therefore be written as plain sums along them; a change must keep all of this.
const kxVector axes[3] = {{0.36, 0.48, -0.8}, {-0.8, 0.6, 0}, {0.48, 0.64, 0.6}};

// A rectangle of 3 x 2 that starts at the local point (0.5, -1).
kxSfPlane Oriented(int code) {
  // The scales are 1 here, so 0.5, -1 and 3.5, 1 are the lengths along axes[0] and axes[1] of two
  // opposite corners.
  kxSfPlane plane(1, 1, origin, axes[0], axes[1], axes[2], 0.5, -1, 3.5, 1);
  // Reverse swaps u and v, and RotPrm then turns them by quarter turns. The order matters: for
  // code 5, turning first and reversing afterwards would give the layout of code 7.
  if (code >= 4) plane.Reverse();
  plane.RotPrm(code & 3);
  EXPECT_EQ(plane.XpType(), code);
  return plane;
}

// Copies a record into a buffer one byte longer and puts a newline behind it. len stays the length
// of the record alone, so callers pass len + 1 when the newline should be seen by the reader. The
// caller owns the result.
std::unique_ptr<char[]> Encoded(const kxSfPlane& plane, kxBool asText, int* len) {
  std::unique_ptr<char[]> record(plane.Encode(asText, len));
  EXPECT_LE(*len, plane.MaxLen(asText));
  std::unique_ptr<char[]> input(new char[*len + 1]);
  std::memcpy(input.get(), record.get(), *len);
  input[*len] = '\n';  // what follows a record in a text
  return input;
}

// Only the last pair lies outside the rectangle. AnswersAlikeInEveryOrientation relies on that
// when it recognises an outside point by u < 0 alone, so a new outside sample needs a negative u
// or a different test there.
const double samples[][2] = {{0, 0}, {1, 0}, {0, 1}, {1, 1}, {0.25, 0.5}, {-0.5, 1.25}};

TEST(Plane, RunsOverItsRectangleInEightWays) {
  // Where the parameters (0, 0), (1, 0) and (0, 1) lie on the rectangle.
  constexpr int corners[8][3][2] = {
      {{0, 0}, {1, 0}, {0, 1}}, {{1, 0}, {1, 1}, {0, 0}}, {{1, 1}, {0, 1}, {1, 0}}, {{0, 1}, {0, 0}, {1, 1}},
      {{0, 0}, {0, 1}, {1, 0}}, {{0, 1}, {1, 1}, {0, 0}}, {{1, 1}, {1, 0}, {0, 1}}, {{1, 0}, {0, 0}, {1, 1}},
  };
  for (int code = 0; code < 8; ++code) {
    const kxSfPlane plane = Oriented(code);
    for (int k = 0; k < 3; ++k) {
      // s and t are fractions of the rectangle's sides. For code 1 and k = 1 they are (1, 1), so
      // PosPnt(1, 0) must be 0.5 + 3 = 3.5 along axes[0] and -1 + 2 = 1 along axes[1].
      const auto& [s, t] = corners[code][k];
      EXPECT_TRUE(
          Near(plane.PosPnt(k == 1, k == 2), origin + (0.5 + 3 * s) * axes[0] + (-1 + 2 * t) * axes[1]))
          << code << ' ' << k;
    }
    EXPECT_EQ(plane.IsValid(), kxStatOk);
  }
}

TEST(Plane, AnswersAlikeInEveryOrientation) {
  for (int code = 0; code < 8; ++code) {
    SCOPED_TRACE(code);
    const kxSfPlane plane = Oriented(code);
    const kxVector start = plane.PosPnt(0, 0);
    const kxVector alongU = plane.PosPnt(1, 0) - start, alongV = plane.PosPnt(0, 1) - start;
    // The normal follows u and v, not the plane's own axes: it is axes[2] for codes 0 to 3 and
    // -axes[2] for the reversed codes 4 to 7.
    const kxVector across = (alongU % alongV).Unit(0);

    for (const auto& [u, v] : samples) {
      const kxVector expected = start + u * alongU + v * alongV;
      kxVector pos, du, dv, normal, more[6];
      // A value other than zero, so that the check below fails if PosDrv leaves a higher
      // derivative unwritten.
      for (kxVector& d : more) d = kxVector(1, 1, 1);
      plane.PosDrv(u, v, &pos, &du, &dv, &normal, &more[0], &more[1], &more[2], &more[3], &more[4], &more[5]);
      EXPECT_TRUE(Near(pos, expected) && Near(du, alongU) && Near(dv, alongV) && Near(normal, across));
      for (const kxVector& d : more) EXPECT_TRUE(d.IsZero(0));

      // With the inside flag set, a point beside the rectangle makes ProjPnt return false and
      // leave a and b at -9. The foot and the distance on the unbounded plane are still written.
      // The limit of 0.6 lets the distance of 0.5 through.
      const kxBool isOutside = u < 0;
      kxVector foot;
      double a = -9, b = -9, dist;
      EXPECT_EQ(plane.ProjPnt(pos - 0.5 * across, &foot, &a, &b, &dist, kxTrue, 0.6, kxFalse, 0, 0),
                !isOutside);
      EXPECT_TRUE(Near(foot, pos));
      EXPECT_NEAR(dist, 0.5, 1e-12);
      EXPECT_NEAR(a, isOutside ? -9 : u, 1e-12);
      EXPECT_NEAR(b, isOutside ? -9 : v, 1e-12);
      // PrmPnt judges the side by axes[2], not by the normal of u and v, so this point gives
      // kxIntNone for the reversed codes too.
      EXPECT_EQ(plane.PrmPnt(pos + 2 * axes[2], &foot, &a, &b), kxIntNone);
      EXPECT_TRUE(Near(foot, pos) && Near({a, b, 0}, {u, v, 0}));
    }

    kxVector point, du, dv, normal, d1, d2;
    double uLen, vLen, k1, k2;
    EXPECT_TRUE(plane.IsPlane(&point, &du, &dv, &normal, &uLen, &vLen, 0));
    // IsPlane splits a side into a unit direction and a length, so their product must give the
    // whole side back.
    EXPECT_TRUE(Near(point, start) && Near(uLen * du, alongU) && Near(vLen * dv, alongV) &&
                Near(normal, across));
    EXPECT_NEAR(du.Length(), 1, 1e-12);
    EXPECT_TRUE(plane.CrvVec(0, 0, &normal, &d1, &d2, &k1, &k2));
    // The second part fixes the order of the two directions around axes[2]; the third holds only
    // if d2 has length 1. On a plane both curvatures are 0, so the directions have to come from a
    // convention.
    EXPECT_TRUE(Near(normal, across) && Near(d1 % axes[2], d2) && Near(d2.Length2() * d1, d1));
    EXPECT_TRUE(k1 == 0 && k2 == 0);

    const kxPolygon mesh = plane.Polygon(kxTsFull, kxTrue, 4, 0.1);
    ASSERT_EQ(mesh.PntSize(), 4);
    ASSERT_EQ(mesh.NormSize(), 4);
    ASSERT_EQ(mesh.IdxSize(), 8);
    // Vertex k lies at u = k & 1, v = k >> 1, and -1 ends a triangle. Both triangles run
    // counterclockwise in u and v, which makes their winding agree with the normal across.
    constexpr int triangles[] = {0, 1, 3, -1, 0, 3, 2, -1};
    for (int k = 0; k < 4; ++k) {
      EXPECT_TRUE(Near(mesh.GetPnt(k), plane.PosPnt(k & 1, k >> 1)) && Near(mesh.GetNorm(k), across));
    }
    for (int k = 0; k < 8; ++k) EXPECT_EQ(mesh.GetIdx(k), triangles[k]);

    const kxBox box = plane.BndBox(0);
    for (int k = 0; k < 4; ++k) EXPECT_TRUE(box.IntPnt(plane.PosPnt(k & 1, k >> 1)));
    EXPECT_EQ(box.BoxTol(), eps);
    // Half of u over the full v is half of 3 x 2, whichever side of the rectangle u runs along.
    EXPECT_NEAR(plane.Area(0, 0, 0.5, 1), 3, 1e-12);
  }
}

TEST(Plane, GivesItsLinesInEveryOrientation) {
  for (int code = 0; code < 8; ++code) {
    SCOPED_TRACE(code);
    const kxSfPlane plane = Oriented(code);
    const auto expectLine = [](kxPtr<kxCvData> line, const kxVector& start, const kxVector& end) {
      EXPECT_EQ(line->CvType(), kxCvIsLine);
      EXPECT_TRUE(Near(line->StrPnt(), start) && Near(line->EndPnt(), end));
    };
    // The named parameter is the one held fixed: the line at u = 0.3 runs along v from 0 to 1.
    expectLine(plane.IsoPrm(kxPrmU, 0.3), plane.PosPnt(0.3, 0), plane.PosPnt(0.3, 1));
    expectLine(plane.IsoPrm(kxPrmV, 0.3), plane.PosPnt(0, 0.3), plane.PosPnt(1, 0.3));

    kxCvData *first, *second;
    kxVector direction;
    kxPrmType along;
    EXPECT_TRUE(plane.IsTabul(&first, &direction, &along, 0));
    expectLine(first, plane.PosPnt(0, 0), plane.PosPnt(1, 0));
    // The direction spans the full side along v and is not reduced to unit length.
    EXPECT_TRUE(Near(direction, plane.PosPnt(0, 1) - plane.PosPnt(0, 0)));
    EXPECT_EQ(along, kxPrmU);
    EXPECT_TRUE(plane.IsRuled(&first, &second, &along, 0));
    expectLine(first, plane.PosPnt(0, 0), plane.PosPnt(1, 0));
    expectLine(second, plane.PosPnt(0, 1), plane.PosPnt(1, 1));
    EXPECT_EQ(along, kxPrmU);
  }
  EXPECT_EQ(Raised([] { kxSfPlane().IsoPrm(kxPrmU1, 0); }), "Assert");
}

TEST(Plane, MovesWithEveryTransform) {
  const kxVector p(1, 2, 3), axis(0, 0.6, 0.8);
  // Matrices act in the order of the calls, on a vector to their left. This one brings p to the
  // zero point, turns and moves back, which equals Rotate about p.
  const kxMatrix turn = kxMatrix().Move(-p).Rotate(axis, 1).Move(p);
  // Turning and scaling equally in all directions keeps the rectangle a rectangle, so Trans must
  // accept it. Unequal scales are refused, as the next test shows.
  const kxMatrix turnAndScale = kxMatrix(turn).Scale(2.5).Rotate(kxVector(1, 0, 0), 2);
  // change moves a whole plane in place, while moved carries a single point by the vector or
  // matrix counterpart. For a new case the two must describe the same motion, since the loop
  // compares them point by point.
  struct Case {
    const char* name;
    std::function<void(kxSfPlane&)> change;
    std::function<kxVector(kxVector)> moved;
  };
  const Case cases[] = {
      {"Move", [&](kxSfPlane& s) { s.Move(p); }, [&](kxVector q) { return q + p; }},
      {"Rotate", [&](kxSfPlane& s) { s.Rotate(p, axis, 1); }, [&](kxVector q) { return q * turn; }},
      {"Scale", [&](kxSfPlane& s) { s.Scale(p, 3); }, [&](kxVector q) { return q.Scale(p, 3); }},
      {"Invert", [&](kxSfPlane& s) { s.Scale(p, -2); }, [&](kxVector q) { return q.Scale(p, -2); }},
      {"Mirror", [&](kxSfPlane& s) { s.Mirror(p, axis); }, [&](kxVector q) { return q.Mirror(p, axis); }},
      {"Trans", [&](kxSfPlane& s) { s.Trans(turn); }, [&](kxVector q) { return q * turn; }},
      {"Trans with a scale", [&](kxSfPlane& s) { s.Trans(turnAndScale); },
       [&](kxVector q) { return q * turnAndScale; }},
  };
  for (const Case& c : cases) {
    for (int code = 0; code < 8; ++code) {
      SCOPED_TRACE(std::string(c.name) + ' ' + std::to_string(code));
      const kxSfPlane before = Oriented(code);
      kxSfPlane plane = before;
      c.change(plane);
      EXPECT_EQ(plane.IsValid(), kxStatOk);
      for (const auto& [u, v] : samples)
        EXPECT_TRUE(Near(plane.PosPnt(u, v), c.moved(before.PosPnt(u, v)), 1e-11));
    }
  }
}

TEST(Plane, RefusesTransformsThatLeaveNoPlaneOfItsKind) {
  const kxSfPlane before = Oriented(1);
  kxSfPlane plane = before;
  EXPECT_EQ(Raised([&] { plane.Trans(kxMatrix().Scale(1, 2, 1)); }), "InvSfType");
  EXPECT_EQ(Raised([&] { plane.Trans(kxMatrix().Scale(1, 1, -1)); }), "InvSfType");
  EXPECT_EQ(Raised([&] { plane.Scale(origin, 0); }), "Assert");
  EXPECT_EQ(Raised([&] { plane.RotPrm(4); }), "Assert");
  // One check after the four refused calls is enough, because they share the plane: a partial
  // change by one of them would remain. A tolerance of 0 would not do here, since IsSame then
  // accepts a shift of half an eps.
  EXPECT_TRUE(plane.IsSame(&before, 1e-15));
}

TEST(Plane, ComesBackFromItsRecords) {
  for (kxBool asText : {kxTrue, kxFalse}) {
    for (int code = 0; code < 8; ++code) {
      SCOPED_TRACE(code);
      const kxSfPlane plane = Oriented(code);
      int len, used = -1;
      const auto record = Encoded(plane, asText, &len);
      // The reader is offered the newline as well but must report only len bytes as used, so that
      // a caller can go on reading right behind the record.
      const kxSfPlane read(asText, record.get(), len + 1, &used);
      EXPECT_EQ(used, len);
      EXPECT_TRUE(plane.IsSame(&read, 0));
      for (const auto& [u, v] : samples) EXPECT_TRUE(Near(read.PosPnt(u, v), plane.PosPnt(u, v)));
    }
  }
}

TEST(Plane, RefusesBrokenRecords) {
  for (kxBool asText : {kxTrue, kxFalse}) {
    int len, used = -1;
    const auto record = Encoded(Oriented(3), asText, &len);
    for (int part = 0; part < len; ++part) {
      // The vector holds just the first part bytes, so the rest of the record is not in reach
      // behind the cut. A record cut short raises nothing; it reports 0 bytes used.
      kxSfPlane(asText, std::vector<char>(record.get(), record.get() + part).data(), part, &used);
      EXPECT_EQ(used, 0) << part;
    }
    // Captures the record by reference, so a call sees the bytes as they have been altered by
    // then.
    const auto read = [&] { kxSfPlane(asText, record.get(), len + 1, &used); };
    // The code comes last in a record: one digit in a text, four bytes in the binary form. It was
    // 3 here, and 8 is the first value past the valid range of 0 to 7.
    record[asText ? len - 1 : len - 4] = asText ? '8' : 8;
    EXPECT_EQ(Raised(read), "InvFormat");  // no such XpType
    record[asText ? 1 : 0] = 'q';
    EXPECT_EQ(Raised(read), "InvFormat");
  }
}

TEST(Plane, SpansTheBoxBetweenTwoCorners) {
  // Opposite corners in units of the two scales. The order of the corners alone decides the code:
  // u stays along axes[0] and v along axes[1], but either may run backwards. From (2, 0) to (0, 1)
  // u runs backwards, which is code 7.
  const double ends[][4] = {{2, 0, 0, 1}, {0, 0, 2, 1}, {2, 1, 0, 0}, {0, 1, 2, 0}};
  const int codes[] = {7, 0, 2, 5};
  for (int k = 0; k < 4; ++k) {
    const auto& [ua, va, ub, vb] = ends[k];
    const kxSfPlane plane(10, 100, origin, axes[0], axes[1], axes[2], ua, va, ub, vb);
    EXPECT_EQ(plane.XpType(), codes[k]);
    // Lengths stay positive when a parameter runs backwards: 10 * |0 - 2| = 20.
    EXPECT_EQ(plane.PrmLen(kxPrmU), 20);
    EXPECT_EQ(plane.PrmLen(kxPrmV), 100);
    EXPECT_EQ(plane.PrmMin(kxPrmU), 0);
    EXPECT_TRUE(Near(plane.PosPnt(0, 0), origin + 10 * ua * axes[0] + 100 * va * axes[1]));
    EXPECT_TRUE(Near(plane.PosPnt(1, 1), origin + 10 * ub * axes[0] + 100 * vb * axes[1]));
  }

  const kxSfPlane strip(1, 1, origin, axes[0], axes[1], axes[2], 1, 0, 1, 1);  // no extent along x
  double u, v;
  EXPECT_TRUE(strip.ProjPnt(strip.PosPnt(0, 0.5), nullptr, &u, &v, nullptr, kxTrue, 0, kxFalse, 0, 0));
  // A side of length 0 gives no way to work out u, so 0 is expected instead of the result of a
  // division by zero. Projection still answers for such a plane although IsValid rejects it.
  EXPECT_TRUE(Near({u, v, 0}, {0, 0.5, 0}));
  EXPECT_EQ(strip.IsValid(), kxStatInvalid);
}

TEST(Plane, FindsAxesForEveryNormal) {
  const kxSfPlane level(kxVector(), kxVector(0, 0, 1)), upright(kxVector(), kxVector(1, 0, 0));
  EXPECT_TRUE(Near(level.XAxis(), {1, 0, 0}) && Near(level.YAxis(), {0, 1, 0}));
  EXPECT_TRUE(Near(upright.XAxis(), {0, 1, 0}) && Near(upright.YAxis(), {0, 0, 1}));
  // Normals ever closer to the x axis, on both sides of 1e-6. A choice of axes that switches near
  // the x axis must give unit vectors at right angles on either side of the switch.
  for (double tilt : {1e-3, 1e-5, 2e-6, 1e-6, 5e-7, 1e-8, 1e-9, 1e-12}) {
    const kxSfPlane plane(origin, kxVector(std::cos(tilt), std::sin(tilt), 0));
    EXPECT_EQ(plane.IsValid(), kxStatOk) << tilt;
    kxVector d1, d2;
    plane.CrvVec(0, 0, nullptr, &d1, &d2, nullptr, nullptr);
    EXPECT_NEAR(d1.Length() + d2.Length(), 2, 1e-12) << tilt;
  }
  const kxSfPlane stretched(origin, kxVector(0, 0, 2));  // the normal is kept as it is
  EXPECT_TRUE(Near(stretched.ZAxis(), {0, 0, 2}));
  EXPECT_EQ(stretched.IsValid(), kxStatInvalid);
}

TEST(Plane, FindsItsOwnCorners) {
  std::mt19937 random(7);
  std::uniform_real_distribution<double> number(-1, 1);
  const auto vector = [&] { return kxVector(number(random), number(random), number(random)); };
  for (int i = 0; i < 1000; ++i) {
    kxSfPlane plane = Oriented(i % 8);
    // The factor lies between 0.5 and 1.5, away from 0, which Scale refuses with an assert.
    plane.Rotate(vector(), vector().Unit(0), number(random)).Scale(kxVector(), 1 + number(random) / 2);
    for (int k = 0; k < 4; ++k) {
      double u = -9, v = -9;
      const kxVector corner = plane.PosPnt(k & 1, k >> 1);
      ASSERT_TRUE(plane.ProjPnt(corner, nullptr, &u, &v, nullptr, kxTrue, 0, kxFalse, 0, 0));
      // Compared without tolerance: rounding may put a corner slightly outside, but ProjPnt must
      // then bring u and v back onto the range.
      ASSERT_TRUE(u >= 0 && u <= 1 && v >= 0 && v <= 1);
      ASSERT_TRUE(Near({u, v, 0}, kxVector(k & 1, k >> 1, 0)));
    }
  }
  const kxSfPlane plane;
  const auto isInside = [&](double x) {
    return plane.ProjPnt({x, 0.5, 0}, nullptr, nullptr, nullptr, nullptr, kxTrue, 0, kxFalse, 0, 0);
  };
  // The default plane has sides of length 1, so a step in x equals the same step in u and the
  // margin of one eps can be tested directly.
  EXPECT_TRUE(isInside(1 + 0.9 * eps) && isInside(-0.9 * eps));
  EXPECT_FALSE(isInside(1 + 1.1 * eps) || isInside(-1.1 * eps));

  const kxVector away(500, 0, 0);  // where a file rounds off more
  const kxVector beyond = away - kxVector(1e-4, 0, 0);
  kxVector foot;
  double dist;
  EXPECT_TRUE(
      kxSfPlane().Move(away).ProjPnt(beyond, &foot, nullptr, nullptr, &dist, kxTrue, 0, kxFalse, 0, 0));
  // The point is accepted, but the foot is moved onto the corner, and dist is measured from there:
  // 1e-4, not 0.
  EXPECT_TRUE(foot.IsSame(away, 0));
  EXPECT_NEAR(dist, 1e-4, 1e-12);
}

TEST(Plane, WritesNothingForPointsTooFarAway) {
  kxVector foot(1, 2, 3);
  double u = 7, dist = 7;
  // The distance is 1 and the limit 0.5. Unlike a point beside the rectangle, a point beyond the
  // limit leaves the foot and the distance untouched too.
  EXPECT_FALSE(kxSfPlane().ProjPnt({0, 0, -1}, &foot, &u, nullptr, &dist, kxFalse, 0.5, kxFalse, 0, 0));
  EXPECT_TRUE(foot.IsSame({1, 2, 3}, 0) && u == 7 && dist == 7);
}

TEST(Plane, TellsTheSideOfAPoint) {
  const kxSfPlane plane;
  // The point (5, 5) lies outside the unit square, so the answer concerns the unbounded plane.
  // Null outputs are allowed.
  const auto side = [&](double height) { return plane.PrmPnt({5, 5, height}, nullptr, nullptr, nullptr); };
  EXPECT_EQ(side(2 * eps), kxIntNone);
  EXPECT_EQ(side(0.5 * eps), kxIntSame);
  EXPECT_EQ(side(-2 * eps), kxIntBelow);
}

TEST(Plane, MeetsLines) {
  const kxSfPlane plane = Oriented(6);
  // v = 2 is outside the rectangle, so the tests below also show that IntLine does not stop at its
  // border.
  const kxVector through = plane.PosPnt(0.25, 2);
  const auto line = [&](const kxVector& from, const kxVector& to) { return kxCvLine(from, to, kxSpModel); };
  kxVector point;
  double u = 0, v = 0, t = 0;
  EXPECT_EQ(plane.IntLine(line(through + axes[2], through + 3 * axes[2]), &point, &u, &v, &t), kxIntPoint);
  // The line starts at height 1 and ends at height 3, so it reaches height 0 at t = (0 - 1) / (3 -
  // 1) = -0.5, before its start.
  EXPECT_TRUE(Near(point, through) && Near({u, v, t}, {0.25, 2, -0.5}));
  EXPECT_EQ(plane.IntLine(line(through, through + axes[0]), &point, &u, &v, &t), kxIntSame);
  EXPECT_EQ(
      plane.IntLine(line(through + axes[2], through + axes[0] + axes[2]), nullptr, nullptr, nullptr, nullptr),
      kxIntNone);
  EXPECT_EQ(plane.IntLine(line(through, through), nullptr, &u, &v, nullptr), kxIntSame);
}

TEST(Plane, MeetsPlanes) {
  const kxSfPlane plane = Oriented(2);
  kxCvLine line;
  // The last normal is tilted by only about 1e-4, where a small error in height moves the line of
  // intersection about 10,000 times as far.
  for (const kxVector& normal : {axes[0], kxVector(0, 0, 1), kxVector(axes[2] + 1e-4 * axes[0]).Unit(0)}) {
    const kxSfPlane other(kxVector(4, 5, 6), normal);
    ASSERT_EQ(plane.IntPlane(other, &line), kxIntPoint);
    EXPECT_NEAR((line.EndPnt() - line.StrPnt()).Length(), 1, 1e-9);
    // Two distinct points on both planes fix the whole line, so its direction needs no check of
    // its own.
    for (const kxVector& p : {line.StrPnt(), line.EndPnt()}) {
      EXPECT_NEAR((p - origin) * axes[2], 0, 1e-9);
      EXPECT_NEAR((p - other.Orig()) * normal, 0, 1e-9);
    }
  }
  EXPECT_EQ(plane.IntPlane(plane, nullptr), kxIntSame);
  EXPECT_EQ(plane.IntPlane(kxSfPlane(origin + axes[2], -axes[2]), nullptr), kxIntNone);
}

TEST(Plane, ComparesShapeAndParameters) {
  const kxSfPlane plane = Oriented(0);
  kxSfPlane moved = plane;
  moved.Move(0.5 * eps * axes[0]);
  EXPECT_TRUE(plane.IsSame(&moved, 0));
  // The shifts add up to 1.5 eps, which a tolerance of 0 rejects; 0 therefore stands for a margin
  // between 0.5 and 1.5 eps, not for exact equality.
  moved.Move(eps * axes[0]);
  EXPECT_FALSE(plane.IsSame(&moved, 0));
  EXPECT_TRUE(plane.IsSame(&moved, 0.1));
  const kxSfPlane turned = Oriented(2);
  // The same rectangle in space, but u and v start at the opposite corner. IsSame compares the
  // parameters as well as the shape.
  EXPECT_FALSE(plane.IsSame(&turned, 0.1));
  const kxPtr<kxSfPlane> copy = plane.Copy();
  EXPECT_TRUE(plane.IsSame(copy, 0));
}

}  // namespace
