// Exact surfaces of revolution, against closed formulas.
#include "surface/kxSfRevol.h"

#include <gtest/gtest.h>

#include <functional>
#include <memory>
#include <random>
#include <vector>

#include "curve/kxCvCircle.h"
#include "element/kxAtData.h"
#include "support/maths.h"
#include "support/raised.h"
#include "support/surfaces.h"

using test::Jet;
using test::pi;

namespace {

using Record = std::vector<kxVector>;

// A frame somewhere in space.
const kxVector o(5, 6, 7), x(1 / 3.0, 2 / 3.0, 2 / 3.0), y(2 / 3.0, 1 / 3.0, -2 / 3.0),
    z(-2 / 3.0, 2 / 3.0, -1 / 3.0);

// A point in the plane of the profile, at distance a from the axis and height h. A negative a lies
// behind the axis.
kxVector At(double a, double h) { return o + a * x + h * z; }

// A profile, as a record without its turn and as the formula of its coordinates.
struct Shape {
  const char* name;
  Record record;
  std::function<void(Jet, Jet*, Jet*)> profile;
};

// The second radius of a cone is not the one at its end but the one at a height of 1 above its
// start. For the cone from radius 1 at -1 to radius 3 at 2 that is 1 + 2 / 3. A cone therefore
// needs two different heights here, or the slope would divide by zero.
Shape Segment(const char* name, double a0, double h0, double a1, double h1) {
  const bool isCylinder = a0 == a1;
  const double r1 = std::fabs(a0), r2 = isCylinder ? 0 : r1 + (std::fabs(a1) - r1) / (h1 - h0);
  return {name,
          {{isCylinder ? 2.0 : 3.0, r1, r2}, o, x, y, z, {}, {}, At(a0, h0), At(a1, h1)},
          [=](Jet s, Jet* a, Jet* h) {
            *a = a0 + (a1 - a0) * s;
            *h = h0 + (h1 - h0) * s;
          }};
}

// From one angle to another, about a point at the given distance from the axis.
Shape Arc(const char* name, double major, double r, double from, double to) {
  // A record stores a positive angle, so an arc run down is expressed by its axes: arcX points
  // from the centre to the start, arcY along the arc, and the normal changes sign with the sense.
  // From pi / 2 to -pi / 2 this gives arcX = z, arcY = x, normal y and the angle pi.
  const double sense = to > from ? 1 : -1;
  const kxVector arcX = std::cos(from) * x + std::sin(from) * z;
  const kxVector arcY = sense * (std::cos(from) * z - std::sin(from) * x);
  const kxVector form = major == 0 ? kxVector(1, r, 0) : kxVector(4, std::fabs(major), r);
  return {
      name,
      {form, o, x, y, z, {}, {1, r, 0}, At(major, 0), arcX, arcY, -sense * y, {sense * (to - from), 0, 0}},
      [=](Jet s, Jet* a, Jet* h) {
        const Jet angle = from + (to - from) * s;
        *a = major + r * Cos(angle);
        *h = r * Sin(angle);
      }};
}

// Tests below pick shapes by index (0, 3, 7, 9 and 10), so a new one belongs at the end. The last
// two reach for the axis, where major + r * cos(angle) is 0: the apple stops 0.01 before 2 * pi /
// 3, while the lemon ends on the axis at pi / 3, as -1 + 2 * 0.5 = 0.
const Shape shapes[] = {
    Segment("cylinder", 2, 1, 2, 4),
    Segment("cylinder run down", 2, 1, 2, -4),
    Segment("cylinder behind the axis", -2, 1, -2, 4),
    Segment("cone", 1, -1, 3, 2),
    Segment("cone from its apex", 0, 0, 2, 3),
    Segment("cone to its apex", 2, 0, 0, 3),
    Segment("disc", 1, 2, 3, 2.5),
    Arc("sphere", 0, 2, -pi / 2, pi / 2),
    Arc("sphere run down", 0, 2, pi / 2, -pi / 2),
    Arc("part of a sphere", 0, 2, 0.3, 0.9),
    Arc("torus", 3, 1, 0, 2 * pi),
    Arc("torus from its inner side", 3, 1, pi, -pi),
    Arc("part of a torus", 3, 1, 0.2, 2.2),
    Arc("torus behind the axis", -3, 1, 0, 2 * pi),
    Arc("apple", 1, 2, -2 * pi / 3 + 0.01, 2 * pi / 3 - 0.01),
    Arc("lemon", -1, 2, -pi / 3, pi / 3),
};

struct Case {
  std::string name;
  kxPrmType along;
  Record record;
  std::shared_ptr<const test::Surface> formula;
};

// Combines the 16 shapes with three turns and both directions of the profile, 96 cases in all. A
// record and its formula describe the same surface with the same parameters, so results can be
// compared at equal u and v.
std::vector<Case> Cases() {
  std::vector<Case> cases;
  for (const Shape& shape : shapes) {
    for (const double angle : {2 * pi, 4.0, 0.5}) {
      for (const kxPrmType along : {kxPrmV, kxPrmU}) {
        Record record = shape.record;
        record[5] = kxVector(angle, along, 0);
        const auto map = [angle, along, profile = shape.profile](Jet u, Jet v) {
          Jet a, h;
          // Along u the profile runs backwards. Exchanging the two parameters alone would turn the
          // normal over; reversing one of them as well turns it back, so both directions give the
          // same side of the surface.
          profile(along == kxPrmV ? v : 1 - u, &a, &h);
          const Jet t = angle * (along == kxPrmV ? u : v), c = a * Cos(t), s = a * Sin(t);
          const auto sum = [&](double (kxVector::*part)() const) {
            return (o.*part)() + (x.*part)() * c + (y.*part)() * s + (z.*part)() * h;
          };
          return test::Point{sum(&kxVector::X), sum(&kxVector::Y), sum(&kxVector::Z)};
        };
        const std::string turn = std::to_string(angle) + (along == kxPrmV ? " along v" : " along u");
        cases.push_back(
            {shape.name + (", turn " + turn), along, record, std::make_shared<test::Surface>(map)});
      }
    }
  }
  return cases;
}

kxPtr<kxSfRevol> Gen(const Record& record) {
  return kxSfRevol::GenRevol(record.data(), static_cast<int>(record.size()));
}
Record Get(const kxSfRevol& revol) {
  Record record(kxSfRevol::arcSize);
  int n = 0;
  revol.GetRevol(record.data(), &n);
  record.resize(n);
  return record;
}
kxVector At(const kxSfRevol& revol, double u, double v) {
  kxVector p;
  revol.PosDrv(u, v, &p);
  return p;
}

const double steps[] = {0, 0.25, 0.4, 0.75, 1};

}  // namespace

TEST(Revolution, EvaluatesAsTheClosedFormula) {
  for (const Case& c : Cases()) {
    SCOPED_TRACE(c.name);
    const kxPtr<kxSfRevol> revol = Gen(c.record);
    for (double u : steps) {
      for (double v : steps) {
        kxVector r[10], e[10];
        const auto evaluate = [&](const auto& s, kxVector* p) {
          s.PosDrv(u, v, &p[0], &p[1], &p[2], &p[3], &p[4], &p[5], &p[6], &p[7], &p[8], &p[9]);
        };
        evaluate(*revol, r);
        evaluate(*c.formula, e);
        // With a derivative of length zero the formula has no normal of its own. It is taken 1e-9
        // further inside and compared with a wider tolerance; entries 3, 8 and 9 are then copied
        // from the result, which takes them out of the comparison below.
        if (std::min(e[1].Length(), e[2].Length()) < 1e-9) {  // a pole: the normal of its neighbourhood
          c.formula->PosDrv(u + (u < 0.5 ? 1e-9 : -1e-9), v + (v < 0.5 ? 1e-9 : -1e-9), nullptr, nullptr,
                            nullptr, &e[3]);
          EXPECT_TRUE(Near(r[3], e[3], 1e-6));
          e[3] = r[3], e[8] = r[8], e[9] = r[9];
        }
        for (int i = 0; i < 10; ++i) EXPECT_TRUE(Near(r[i], e[i], 1e-10)) << i << " at " << u << ", " << v;
      }
    }
  }
}

// Points all around, on the axis, in the centre and on the core of a torus: the foot is the nearest point of
// the whole surface, and lies on it at its parameters.
TEST(Revolution, ProjectsOntoTheNearestPoint) {
  std::mt19937 random(7);
  std::uniform_real_distribution<double> number(-5, 5);
  std::vector<kxVector> points = {o,         o + 1e-9 * y, At(0, 1),  At(0, 5),
                                  At(0, -5), At(3, 0),     At(-3, 0), o + 3 * y};
  for (int i = 0; i < 30; ++i) points.push_back(o + kxVector(number(random), number(random), number(random)));
  for (const Case& c : Cases()) {
    SCOPED_TRACE(c.name);
    const kxPtr<kxSfRevol> revol = Gen(c.record);
    std::vector<kxVector> grid;
    // The 61 by 61 points lie on the patch, so their least distance is an upper bound for that of
    // the true foot. The check can be one-sided, because the foot is shown separately to lie on
    // the surface.
    for (int i = 0; i <= 60; ++i) {
      for (int j = 0; j <= 60; ++j) grid.push_back(c.formula->At(i / 60.0, j / 60.0));
    }
    for (const kxVector& p : points) {
      double nearest = 1e9;
      for (const kxVector& q : grid) nearest = std::min(nearest, (p - q).Length());
      kxVector foot;
      double u = 9, v = 9, dist = 9;
      ASSERT_TRUE(revol->ProjPnt(p, &foot, &u, &v, &dist, kxFalse, 0, kxFalse, 0, 0));
      EXPECT_TRUE(Near(foot, c.formula->At(u, v), 1e-9));
      EXPECT_NEAR(dist, (foot - p).Length(), 1e-12);
      EXPECT_LE(dist, nearest + 1e-6) << testing::PrintToString(p);
      // A limit just below the distance has to refuse the foot. Points on the surface are
      // excepted: for them the limit would be 0, which stands for no limit.
      EXPECT_FALSE(revol->ProjPnt(p, &foot, &u, &v, &dist, kxFalse, dist * 0.999, kxFalse, 0, 0) &&
                   dist > 1e-6);

      // Inside: at most one parameter lies outside, and never where any direction is as near.
      if (!revol->ProjPnt(p, &foot, &u, &v, &dist, kxTrue, 0, kxFalse, 0, 0)) continue;
      EXPECT_TRUE(Near(foot, c.formula->At(u, v), 2e-6));
      EXPECT_TRUE((u >= 0 && u <= 1) || (v >= 0 && v <= 1));
      const double t = c.along == kxPrmV ? u : v;
      // On the axis the direction of the foot is free, so the turn has to be chosen within the
      // range.
      if (((p - o) % z).Length() < 1e-6) {
        EXPECT_TRUE(t >= 0 && t <= 1) << t;
      }
    }
  }
}

TEST(Revolution, AFootBesideBothRangesIsRefused) {
  Record record = shapes[0].record;  // the cylinder from height 1 to 4
  record[5] = kxVector(1, kxPrmV, 0);
  const kxPtr<kxSfRevol> revol = Gen(record);
  // The turn is 1 and the heights go from 1 to 4, so u is the angle and v is (h - 1) / 3: height 7
  // gives v = 2. One parameter may lie outside, but not both. An excess of 1e-8 still counts as
  // the end and is returned as exactly 1.
  const auto project = [&](double angle, double h, double* u, double* v) {
    const kxVector p = o + 3 * std::cos(angle) * x + 3 * std::sin(angle) * y + h * z;
    return revol->ProjPnt(p, nullptr, u, v, nullptr, kxTrue, 0, kxFalse, 0, 0);
  };
  double u, v;
  EXPECT_TRUE(project(0.5, 7, &u, &v));
  EXPECT_NEAR(v, 2, 1e-12);
  EXPECT_TRUE(project(-0.5, 2.5, &u, &v));
  EXPECT_NEAR(u, -0.5, 1e-12);
  EXPECT_FALSE(project(-0.5, 7, &u, &v));
  EXPECT_TRUE(project(1 + 1e-8, 4 + 1e-8, &u, &v));
  EXPECT_TRUE(u == 1 && v == 1);

  kxVector corner, du, dv;
  // Steps off the corner along both tangents, so that u and v both exceed 1, and asks whether they
  // are still taken for the corner. It also leaves the corner's current position behind for the
  // caller.
  const auto hasCorner = [&](double off) {
    revol->PosDrv(1, 1, &corner, &du, &dv);
    const kxVector beyond = off * (du.Unit(0) + dv.Unit(0));
    return revol->ProjPnt(corner + beyond, nullptr, &u, &v, nullptr, kxTrue, 0, kxFalse, 0, 0) && u == 1 &&
           v == 1;
  };
  revol->Move({500, 0, 0});  // where a file rounds off more
  EXPECT_TRUE(hasCorner(1e-4));
  // Uses the corner from the call before, and so brings it to the origin. The allowance there is
  // smaller, but does not vanish.
  revol->Move(-corner);  // the axis is still rounded
  EXPECT_TRUE(hasCorner(5e-6));
}

// Every change gives the surface that it names, and leaves a record.
TEST(Revolution, ChangesKeepTheSurfaceExact) {
  const kxVector centre(1, 1, 0), axis = kxVector(1, 2, 3) / std::sqrt(14.0);
  kxVector mx(1, 0, 0), my(0, 1, 0), mz(0, 0, 1);
  for (kxVector* v : {&mx, &my, &mz}) v->Mirror(axis);
  const kxMatrix rigid = kxMatrix().Rotate(axis, 0.7).Move({3, 4, 5});
  const kxMatrix mirrored({3, 4, 5}, mx, my, mz, 1e-6, 1e-9, kxPrjNone);
  using Params = std::function<void(double&, double&)>;
  using Map = std::function<void(kxVector&)>;
  // Params turns parameters of the changed surface into those of the old one, in place. For
  // RotPrm(1), (0.25, 0.4) becomes (0.6, 0.25): exchange stores u in v and returns the old v.
  const Params same = [](double&, double&) {};
  const Map still = [](kxVector&) {};
  const struct {
    std::function<void(kxSfRevol&)> change;
    Map map;
    Params params;
  } changes[] = {
      {[&](kxSfRevol& r) { r.Move(axis); }, [&](kxVector& p) { p.Move(axis); }, same},
      {[&](kxSfRevol& r) { r.Rotate(centre, axis, 2); }, [&](kxVector& p) { p.Rotate(centre, axis, 2); },
       same},
      {[&](kxSfRevol& r) { r.Scale(centre, 2); }, [&](kxVector& p) { p.Scale(centre, 2); }, same},
      {[&](kxSfRevol& r) { r.Mirror(centre, axis); }, [&](kxVector& p) { p.Mirror(centre, axis); }, same},
      {[&](kxSfRevol& r) { r.Trans(rigid); }, [&](kxVector& p) { p *= rigid; }, same},
      {[&](kxSfRevol& r) { r.Trans(mirrored); }, [&](kxVector& p) { p *= mirrored; }, same},
      {[](kxSfRevol& r) { r.Reverse(); }, still, [](double& u, double& v) { std::swap(u, v); }},
      {[](kxSfRevol& r) { r.RotPrm(1); }, still, [](double& u, double& v) { u = 1 - std::exchange(v, u); }},
      {[](kxSfRevol& r) { r.RotPrm(2); }, still, [](double& u, double& v) { u = 1 - u, v = 1 - v; }},
      {[](kxSfRevol& r) { r.RotPrm(3); }, still, [](double& u, double& v) { v = 1 - std::exchange(u, v); }},
  };
  for (const Case& c : Cases()) {
    for (const auto& change : changes) {
      SCOPED_TRACE(c.name + ", change " + std::to_string(&change - changes));
      const kxPtr<kxSfRevol> revol = Gen(c.record);
      change.change(*revol);
      // The points are taken from a surface read back from the changed record, so the record must
      // be acceptable and complete, not just the object in memory.
      const kxPtr<kxSfRevol> read = Gen(Get(*revol));
      for (double u : steps) {
        for (double v : steps) {
          double oldU = u, oldV = v;
          change.params(oldU, oldV);
          kxVector expected = c.formula->At(oldU, oldV);
          change.map(expected);
          EXPECT_TRUE(Near(At(*read, u, v), expected, 1e-10)) << u << " " << v;
        }
      }
      // The radii of a cone follow: its circles compare them with the profile.
      for (double side : {0.0, 1.0}) {
        read->IsoPrm(kxPrmU, side);
        read->IsoPrm(kxPrmV, side);
      }
      const Record record = Get(*read);
      if (record[0].X() == 3) {
        // Slope times height must lead from the first radius to the distance of the profile's end
        // from the axis, which is what remains of that end without its part along the axis. For
        // the unchanged cone: 1 + 2 / 3 * 3 = 3.
        const double slope = record[0].Z() - record[0].Y(), rise = (record[8] - record[7]) * record[4];
        const kxVector end = record[8] - record[1];
        EXPECT_NEAR(record[0].Y() + slope * rise, (end - end * record[4] * record[4]).Length(), 1e-10);
      }
    }
    const kxPtr<kxSfRevol> revol = Gen(c.record);
    for (double factor : {0.0, -1.0}) EXPECT_EQ(Raised([&] { revol->Scale(o, factor); }), "Assert");
    for (int code : {0, 4}) EXPECT_EQ(Raised([&] { revol->RotPrm(code); }), "Assert");
  }
}

TEST(Revolution, SidesThatAreCircles) {
  for (const Case& c : Cases()) {
    SCOPED_TRACE(c.name);
    const kxPtr<kxSfRevol> revol = Gen(c.record);
    for (const kxPrmType type : {kxPrmU, kxPrmV}) {
      for (const double value : {0.0, 1.0}) {
        const auto side = [&](double t) {
          return type == kxPrmU ? c.formula->At(value, t) : c.formula->At(t, value);
        };
        const kxPtr<kxAtData> attribute = revol->IsoPrm(type, value);
        // True for a straight profile and also for a pole, where the points of the side coincide.
        // These are the sides for which IsoPrm returns null.
        const bool isStraight = side(0.3).IsLine(side(0), side(0.7), 1e-9);
        ASSERT_EQ(attribute == nullptr, isStraight) << type << " " << value;
        if (!attribute) continue;
        const kxCvCircle circle(static_cast<const kxVector*>(attribute->AtData()), attribute->AtSize());
        for (const double t : steps) {
          kxVector p;
          circle.PosDrv(t, &p, nullptr, nullptr);
          EXPECT_TRUE(Near(p, side(t), 1e-10)) << type << " " << value << " " << t;
        }
      }
    }
    // Circles are given for the borders of the patch, so a value between 0 and 1 raises even where
    // the curve would be a circle.
    EXPECT_EQ(Raised([&] { revol->IsoPrm(kxPrmU, 0.5); }), "Assert");
    EXPECT_EQ(Raised([&] { revol->IsoPrm(kxPrmU1, 0); }), "Assert");
  }
}

TEST(Revolution, AcceptsOnlyItsRecords) {
  const double nan = std::nan("");
  // Each row spoils one entry of a good record. Examples: a cylinder with a second radius, an axis
  // of length 2, a left-handed frame (-z), a turn of 7, which exceeds 2 * pi, a start 0.1 outside
  // the plane of the profile, an end at radius 3 on a cylinder of radius 2, a sphere whose arc is
  // not centred at the origin, and a torus of radius 3.1 whose arc has its centre at 3.
  const struct {
    int shape, index;
    kxVector value;
  } wrong[] = {
      {0, 0, {5, 2, 0}},    {0, 0, {nan, 2, 0}}, {0, 0, {4, 2, 1}},  {0, 0, {2, 0, 0}},
      {0, 0, {2, 2, 1}},    {3, 0, {3, -1, 0}},  {7, 0, {1, 3, 0}},  {10, 0, {4, 3, 0}},
      {10, 0, {4, 3.1, 1}}, {0, 1, {nan, 0, 0}}, {0, 2, 2 * x},      {0, 3, z},
      {0, 4, -z},           {0, 5, {7, 3, 0}},   {0, 5, {-1, 3, 0}}, {0, 5, {nan, 3, 0}},
      {0, 5, {1, 2, 0}},    {0, 5, {1, 3, 1}},   {0, 6, {0, 0, 1}},  {0, 7, o + 2 * x + 0.1 * y},
      {0, 8, At(3, 4)},     {7, 6, {1, 0, 0}},   {7, 7, At(0, 1)},   {10, 7, At(3, 0.1)},
      {7, 10, z},           {7, 11, {7, 0, 0}},  {7, 11, {1, 1, 0}},
  };
  for (const auto& w : wrong) {
    Record record = shapes[w.shape].record;
    record[5] = kxVector(1, 3, 0);
    // Shows that the record is good before the entry is replaced, so the refusal can be put down
    // to that entry.
    ASSERT_TRUE(Gen(record));
    record[w.index] = w.value;
    EXPECT_FALSE(kxSfRevol::IsRecord(record.data(), record.size())) << &w - wrong;
    EXPECT_EQ(Raised([&] { Gen(record); }), "Assert") << &w - wrong;
  }
  Record record = shapes[0].record;
  EXPECT_EQ(Raised([&] { kxSfRevol::GenRevol(record.data(), 8); }), "Assert");
  EXPECT_EQ(Raised([&] { kxSfRevol::GenRevol(nullptr, 9); }), "Assert");

  // Angles written with few digits, and the place of a sphere that tells nothing.
  record = shapes[7].record;
  record[0].Z_() = 5;
  // Slightly outside the range an angle is set to its limit, not refused like the 7 and the -1 of
  // the test above: 6.283186 exceeds 2 * pi by less than 1e-6. The third number of a sphere, 5
  // here, is read as 0.
  for (const auto& [written, read] : {std::pair(6.283186, 2 * pi), std::pair(-1e-7, 0.0)}) {
    record[5] = kxVector(written, 3, 0);
    EXPECT_EQ(Get(*Gen(record))[5].X(), read);
    EXPECT_EQ(Get(*Gen(record))[0].Z(), 0);
  }
}

// Records without extent are accepted; what they answer is finite.
TEST(Revolution, DegenerateRecords) {
  double u = 9, v = 9;
  kxVector foot;
  for (const int shape : {0, 9}) {  // not turned at all
    Record record = shapes[shape].record;
    record[5] = kxVector(0, 3, 0);
    const kxPtr<kxSfRevol> revol = Gen(record);
    ASSERT_TRUE(revol->ProjPnt(o + 3 * y + z, &foot, &u, &v, nullptr, kxTrue, 0, kxFalse, 0, 0));
    // Without a turn the angle cannot be divided by its range; the parameter is 0 by rule.
    EXPECT_EQ(u, 0);
    EXPECT_TRUE(Near(foot, At(*revol, u, v)));
    EXPECT_FALSE(revol->IsoPrm(kxPrmV, 0));
  }
  Record record = shapes[9].record;  // a profile that is a point
  record[5] = kxVector(4, 3, 0);
  record[11] = kxVector();
  kxPtr<kxSfRevol> revol = Gen(record);
  ASSERT_TRUE(revol->ProjPnt(o + 3 * y + z, &foot, &u, &v, nullptr, kxTrue, 0, kxFalse, 0, 0));
  EXPECT_EQ(v, 0);
  EXPECT_TRUE(Near(foot, At(*revol, u, v)));
  EXPECT_FALSE(revol->IsoPrm(kxPrmU, 0));
  // Filled beforehand, so that the zero normal is seen to be written and not just left over.
  foot = z;
  revol->PosDrv(0.5, 0.5, nullptr, nullptr, nullptr, &foot);
  EXPECT_TRUE(Near(foot, kxVector(), 0));

  record = shapes[3].record;  // a flat cone
  record[5] = kxVector(4, 3, 0);
  record[8] = At(3, -1);
  revol = Gen(record);
  // The profile now starts at radius 3. Without a rise there is no slope to carry over, so the
  // second radius repeats the first instead of becoming infinite.
  revol->Reverse();
  EXPECT_TRUE(Near(Get(*revol)[0], {3, 3, 3}));

  record = shapes[0].record;  // a cylinder without height
  record[5] = kxVector(4, 3, 0);
  record[8] = record[7];
  revol = Gen(record);
  // With both ends at one height the parameter along the profile has no value, and projecting
  // raises.
  EXPECT_EQ(Raised([&] { revol->ProjPnt(o, &foot, &u, &v, nullptr, kxFalse, 0, kxFalse, 0, 0); }), "Assert");

  record = shapes[3].record;  // a cone that tells a wrong radius
  record[5] = kxVector(4, 3, 0);
  // The profile starts at radius 1, but GenRevol accepts the contradiction. It comes to light when
  // the circle at the start is asked for; the one at the end is still given.
  record[0].Y_() = 1.1;
  revol = Gen(record);
  EXPECT_EQ(Raised([&] { revol->IsoPrm(kxPrmV, 0); }), "Assert");
  EXPECT_TRUE(revol->IsoPrm(kxPrmV, 1));
}

TEST(Revolution, NamesItsSides) {
  const struct {
    int shape;
    kxPrmType along;
    // Sides 1 and 2 are u = 0 and u = 1, sides 3 and 4 are v = 0 and v = 1. A cylinder has two
    // circles as rulings and the first of them as its base. A cone is ruled too, but its circles
    // differ in size, so it has no base; sphere and torus have neither.
    int profile, first, second, base;  // 0: none
  } cases[] = {
      {0, kxPrmV, 1, 3, 4, 3}, {0, kxPrmU, -3, -1, -2, -1}, {3, kxPrmV, 1, 3, 4, 0},
      {7, kxPrmV, 1, 0, 0, 0}, {10, kxPrmU, -3, 0, 0, 0},
  };
  for (const auto& c : cases) {
    Record record = shapes[c.shape].record;
    record[5] = kxVector(4, c.along, 0);
    const kxPtr<kxSfRevol> revol = Gen(record);
    int side = 0, first = 0, second = 0, base = 0;
    kxPrmType along = kxPrmU1;
    kxVector direction, frame[4];
    double angle;
    EXPECT_TRUE(revol->IsRevol(&side, &frame[0], &frame[1], &frame[2], &frame[3], &angle, &along));
    EXPECT_TRUE(side == c.profile && along == c.along && angle == 4);
    for (int i = 0; i < 4; ++i) EXPECT_TRUE(Near(frame[i], record[1 + i], 0));
    const kxPrmType across = c.along == kxPrmV ? kxPrmU : kxPrmV;
    EXPECT_EQ(revol->IsRuled(&first, &second, &along) != 0, c.first != 0);
    EXPECT_TRUE(first == c.first && second == c.second && (!first || along == across));
    EXPECT_EQ(revol->IsTabul(&base, &direction, &along) != 0, c.base != 0);
    EXPECT_EQ(base, c.base);
    if (base) {
      EXPECT_TRUE(Near(direction, c.along == kxPrmV ? 3 * z : -3 * z));
    }
  }

  const struct {
    int side;
    kxPrmType type;
    double value;
  } sides[] = {{1, kxPrmU, 0}, {-2, kxPrmU, 1}, {-3, kxPrmV, 0}, {4, kxPrmV, 1}};
  kxPrmType type;
  double value;
  for (const auto& s : sides) {
    // The sign does not affect type or value: -2 and 2 both mean u = 1. It is reported by the
    // result, which is true for a negative side.
    EXPECT_EQ(kxSfRevol::BndPrmType(s.side, &type, &value) != 0, s.side < 0);
    EXPECT_TRUE(type == s.type && value == s.value);
  }
  for (int side : {0, 5, -5}) {
    EXPECT_EQ(Raised([&] { kxSfRevol::BndPrmType(side, &type, &value); }), "Assert");
  }
}
