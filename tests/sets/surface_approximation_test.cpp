// Simpler surfaces for the faces of composites.
#include <cmath>
#include <functional>
#include <numbers>

#include "sets/kxApx.h"
#include "sets/set_test.h"
#include "support/composites.h"
#include "support/failing_heap.h"

namespace {

using namespace test;

// Replaces composite surfaces by ones with fewer patches and measures how far they stray. A
// formula over the unit square is sampled into a composite, a boundary is laid on it, and Simpler
// builds the face, runs ApxSf and checks what has to hold for the result in general. The tests
// then add their own limits on patches, on the gap and on what may be cut away. Others call the
// functions underneath directly, or make the operation fail. Polynomials, surfaces of revolution
// and shapes with poles serve as input, because they are simplified in different ways.
constexpr double pi = std::numbers::pi;
constexpr double degree = pi / 180;

using Formula = std::function<kxVector(double, double)>;

kxVector Flat(double u, double v) { return {4 * u, 4 * v, 0}; }
// The height is a polynomial of degree three at most in u and in v, so a single bicubic patch can
// hold it exactly.
kxVector Bicubic(double u, double v) {
  return {10 * u, 8 * v, u * u * u - 2 * u * u * v + v * v * (1 + u * v)};
}
kxVector Hills(double u, double v) { return {10 * u, 8 * v, std::sin(5 * u) * std::cos(4 * v + u)}; }
kxVector Ripples(double u, double v) { return {10 * u, 8 * v, std::sin(11 * u) * std::cos(9 * v + u)}; }
// At v = 0 all three coordinates vanish for every u, so that side shrinks to a pole at the origin.
kxVector Fan(double u, double v) { return {v * (4 * u - 2), 5 * v, v * v * std::sin(2 * u)}; }

// About the z axis, with the circles along u.
Formula Turned(double angle, std::function<kxVector(double)> profile) {
  // The profile gives the point at angle 0, and u turns it about the axis. With the default angle
  // of the shapes below, u = 0 and u = 1 meet in a seam.
  return [=](double u, double v) { return profile(v).Rotate({0, 0, 1}, angle * u); };
}
Formula Cylinder(double radius, double angle = 2 * pi) {
  return Turned(angle, [=](double v) { return kxVector(radius, 0, 5 * v); });
}
Formula Vase(double angle = 2 * pi) {
  return Turned(angle, [](double v) { return kxVector(2 + 0.5 * std::sin(7 * v), 0, 5 * v); });
}
// Exchanging the parameters puts the circles along v. It also turns the normal over.
Formula Swapped(const Formula& f) {
  return [=](double u, double v) { return f(v, u); };
}

kxVector NormalAt(const kxSurface& surface, const kxVector& point) {
  double u = 0, v = 0;
  EXPECT_TRUE(surface.ProjPnt(point, nullptr, &u, &v, nullptr));
  kxVector normal;
  surface.PosDrv(u, v, nullptr, nullptr, nullptr, &normal);
  return normal;
}

struct Options {
  double tol = 1e-3;
  bool divide = false;
  bool plainNodes = false;
};

class SurfaceApproximation : public SetTest {
 protected:
  // The surface that a new face has afterwards. It must be no larger, face the same way and carry the bounds.
  kxSurface Simpler(const kxSurface& given, const kxArray<kxBound>& bounds, const Options& options = {}) {
    StartAnew();
    int id = 0;
    // The face is remembered by its id. Step undoes and redoes the change, after which a pointer
    // taken inside it might no longer be good.
    Step([&] { id = FaceOn(given, bounds)->SfFc()->ElID(); });
    kxSurface result;
    Step([&] {
      kxSurface* const surface = model->FindFc(id)->FcSf();
      // Keeps hold of the old data, so that the comparison below can tell whether ApxSf replaced
      // it and whether its return value says so.
      const kxSurface before = *surface;
      const bool isNew = kx_World->SsOp()->ApxSf(surface, options.tol, options.plainNodes, 0, options.divide);
      EXPECT_EQ(isNew, surface->SfData() != before.SfData());
      // The surface in the model is undone and redone when this step ends, so the result is copied
      // out while it is in place.
      result = isNew ? surface->Copy() : given;
    });

    EXPECT_LE(Pieces(result), Pieces(given));
    const kxVector onRim = At(bounds[0][0], 0.4);
    // Both are unit normals at the same point of the rim. A product above 0.9 allows for about 25
    // degrees of difference and rules out a flipped surface.
    EXPECT_GT(NormalAt(result, onRim) * NormalAt(given, onRim), 0.9);
    for (const kxBound& bound : bounds) {
      for (int i = 0; i < bound.Size(); ++i) {
        for (const double t : EvenKnots(19)) {
          const kxVector point = At(bound[i], t);
          // The curves need not lie exactly on the given surface, so their own distance from it is
          // granted on top of the tolerance. The factor 1.1 leaves room for an error just above
          // the limit.
          EXPECT_LE(Distance(result, point), Distance(given, point) + 1.1 * options.tol) << i << " at " << t;
        }
      }
    }
    return result;
  }
  kxSurface Simpler(const kxSurface& given, const std::vector<kxVector>& corners,
                    const Options& options = {}) {
    return Simpler(given, ArrayOf({BoundOn(given, corners)}), options);
  }

  static std::pair<int, int> Grid(const kxSurface& surface) {
    // There is one knot more than there are patches in each direction.
    return {surface.Knot(kxPrmU).Size() - 1, surface.Knot(kxPrmV).Size() - 1};
  }
};

TEST_F(SurfaceApproximation, SimplifiesWithinItsTolerance) {
  // Each coordinate is linear in u and v, so the slab is a plane like the first case, but aligned
  // with no axis.
  const Formula slab = [](double u, double v) { return kxVector(u + v, 3 * v - u, 1 + u - 2 * v); };
  // An ellipse with half axes 3 and 2 is no surface of revolution, so the limit for this tube is
  // 48 patches where the round cylinder gets 3.
  const Formula oval = [](double u, double v) {
    return kxVector(3 * std::cos(2 * pi * u), 2 * std::sin(2 * pi * u), 5 * v);
  };
  const Formula dome =
      Turned(2 * pi, [](double v) { return kxVector(std::cos(pi / 2 * v), 0, std::sin(pi / 2 * v)); });
  const struct {
    const char* name;
    kxSurface surface;
    double tol;
    int mostPatches;
  } cases[] = {
      {"flat", CompositeSurface(5, 3, Flat), 1e-3, 1},
      {"flat and slanted", CompositeSurface(2, 3, slab), 1e-3, 1},
      {"bicubic", CompositeSurface(7, 6, Bicubic), 1e-5, 1},
      {"hills", CompositeSurface(16, 16, Hills), 1e-2, 64},
      {"hills, finely", CompositeSurface(33, 29, Hills), 1e-3, 330},
      {"with a pole", CompositeSurface(8, 8, Fan), 1e-2, 12},
      {"oval tube", CompositeSurface(32, 4, oval), 1e-2, 48},
      {"cylinder", CompositeSurface(24, 3, Cylinder(2)), 1e-2, 3},
      {"cylinder along u", CompositeSurface(3, 24, Swapped(Cylinder(2))), 1e-2, 3},
      {"vase", CompositeSurface(24, 16, Vase()), 1e-2, 32},
      {"vase along u", CompositeSurface(16, 12, Swapped(Vase(pi))), 1e-2, 16},
      {"dome", CompositeSurface(24, 8, dome), 1e-2, 3},
  };
  for (const auto& c : cases) {
    for (const bool other : {false, true}) {
      SCOPED_TRACE(testing::Message() << c.name << (other ? ", reversed, from plain nodes" : ""));
      std::vector<kxVector> corners = Rectangle(0.1, 0.9, 0.2, 0.8);
      // Turning the surface over needs the corners reversed too, so that the boundary still runs
      // the right way round its normal.
      if (other) std::ranges::reverse(corners);
      const kxSurface result =
          Simpler(other ? c.surface.RevNorm() : c.surface, corners, {.tol = c.tol, .plainNodes = other});
      EXPECT_LE(Pieces(result), c.mostPatches);
      EXPECT_LE(Gap(c.surface, result), 1.1 * c.tol);
    }
  }
}

TEST_F(SurfaceApproximation, KeepsItsToleranceOnRandomSurfaces) {
  std::mt19937 random(6);
  for (int round = 0; round < 40; ++round) {
    const kxVector a = Jitter(random, 2), b = Jitter(random, 0.1), k = Jitter(random, 6),
                   l = Jitter(random, 20);
    const int nu = 1 + random() % 12, nv = 1 + random() % 12;
    const kxSurface given = CompositeSurface(nu, nv, [&](double u, double v) {
      // The third component of 1 turns into a phase in the products with k and l. The first wave
      // is long and up to 2 high, the second shorter and up to 0.1.
      const kxVector uv(u, v, 1);
      return kxVector(10 * u, 10 * v, 0) + a * std::sin(k * uv) + b * std::sin(l * uv);
    });
    // Two rounds in three allow 0.1, the others 0.01. The plain nodes alternate with a different
    // period, so the two settings combine freely.
    const double tol = round % 3 ? 0.1 : 0.01;
    const kxSurface result = Simpler(given, Rectangle(), {.tol = tol, .plainNodes = round % 2 == 0});
    EXPECT_LE(Gap(given, result), 1.1 * tol) << round;
  }
}

TEST_F(SurfaceApproximation, KeepsWhatASimplerSurfaceWouldMiss) {
  kxNodes boss(CompositeSurface(4, 4, Flat));
  // Four patches a side make rows of five nodes, so node 6 is the second in the second row, an
  // inner one. It sticks out by 1, which nodes on the border alone would not show.
  boss.points[6].Z_() = 1;
  kxNodes swell(CompositeSurface(1, 1, Flat));  // flat at its nodes, and in each of its tangents
  // Each single deviation stays below the tolerance of 1e-3, but they add up. Halfway between
  // nodes 2 and 3 a cubic with these ends and slopes reaches 0.99e-3 + 2 * 0.99e-3 / 8, about
  // 1.24e-3.
  for (int k = 1; k < 4; ++k) swell.points[k].Z_() = 0.99e-3;
  for (int k = 0; k < 4; ++k) {
    swell.tangents[0][k].Z_() = k % 2 ? -0.99e-3 : 0.99e-3;
    swell.tangents[1][k].Z_() = k / 2 ? -0.99e-3 : 0.99e-3;
  }
  kxDoubleAry arcs(8);  // finer than those that a tolerance gives
  // Eight arcs of 22.5 degrees make half a turn. At a radius of 1000 even a small relative error
  // of an arc would exceed the tolerance.
  std::ranges::fill(arcs, 22.5 * degree);
  const kxSurface wide = kxSurface().Revol(Straight({1000, 0, 0}, {1000, 0, 500}), {}, {0, 0, 1}, arcs, 0);
  for (const kxSurface& given : {boss.Surface(true), swell.Surface(true), wide}) {
    EXPECT_LE(Gap(given, Simpler(given, Rectangle())), 1.1e-3);
  }
  // With divide the result may cover just a part of the surface, so the gap is measured from the
  // cut piece to the whole.
  const kxSurface cut = Simpler(wide, ArrayOf({BoundOn(wide, Rectangle(0, 0.5), 32)}), {.divide = true});
  EXPECT_LE(Gap(cut, wide), 1.1e-3);
}

TEST_F(SurfaceApproximation, CoversAFlatPatchThatBulges) {
  // The far side bulges to y = 2.75 at u = 0.5. As a Bezier curve it has the ordinates 2, 3, 3, 2,
  // since 3u(1 - u) is the sum of the two middle Bernstein polynomials.
  const kxSurface given =
      CompositeSurface(1, 1, [](double u, double v) { return kxVector(u, 2 * v + 3 * v * u * (1 - u), 0); });
  const kxSurface plane = Simpler(given, Rectangle());
  EXPECT_LE(Gap(given, plane), 1e-6);
  // The longer derivative gives the first axis.
  EXPECT_TRUE(Near(At(plane, 0, 0), {1, 0, 0}, 1e-9));
  // The plane reaches y = 3, the height of the control points. Its first axis is y and its second
  // is -x, which keeps the normal along z.
  EXPECT_TRUE(Near(At(plane, 1, 1), {0, 3, 0}, 1e-9));
}

TEST_F(SurfaceApproximation, IsNoCoarserThanItsFaceIsWide) {
  const kxSurface ribbon = CompositeSurface(
      16, 1, [](double u, double v) { return kxVector(100 * u, 0.01 * v, 0.05 * std::sin(12 * u)); });
  // The tolerance of 1 would permit a flat strip, 0.05 off the waves. The ribbon is just 0.01
  // wide, and 0.011 is that width times 1.1.
  EXPECT_LE(Gap(ribbon, Simpler(ribbon, Rectangle(), {.tol = 1})), 0.011);
}

// Within its own width the cone stays a cone, in whose parameters a slanted loop over the seam crosses
// itself. Within the whole tolerance it is flat. A cone without its tip gets no second try.
TEST_F(SurfaceApproximation, GetsItsWholeToleranceBesideAPoleWhenItsWidthGivesNothing) {
  for (const double tip : {0.0, 0.2}) {
    const Formula cone =
        Turned(2 * pi, [=](double v) { return kxVector(std::lerp(0.5, tip, v), 0, 0.1 * v); });
    const kxCurve loop = CompositeCurve(16, [&](double t) {
      // The first parameter swings between -0.1 and 0.1 and so crosses the seam at 0. The phases 1
      // and 2 differ, which slants the loop.
      return cone(0.1 * std::cos(2 * pi * t + 1), 0.4 + 0.2 * std::sin(2 * pi * t + 2));
    });
    const kxSurface given = CompositeSurface(16, 2, cone);
    const kxSurface simpler = Simpler(given, ArrayOf({BoundOf({loop})}), {.tol = 2, .divide = true});
    // With the tip at 0 the cone has a pole and ends as one flat patch. With 0.2 it keeps its 32
    // patches.
    EXPECT_EQ(Pieces(simpler), tip == 0 ? 1 : Pieces(given)) << tip;
  }
}

TEST_F(SurfaceApproximation, CutsAwayThePatchesThatTheFaceLeavesOut) {
  const kxSurface given = CompositeSurface(4, 4, Ripples);
  const auto grid = [&](const kxArray<kxBound>& bounds, const kxSurface& surface) {
    // At 1e-5 the ripples cannot be simplified, so a smaller grid comes from cutting alone.
    const kxSurface result = Simpler(surface, bounds, {.tol = 1e-5, .divide = true});
    EXPECT_LE(Gap(result, surface), 1e-7);
    return Grid(result);
  };
  const auto within = [&](const std::vector<kxVector>& corners) {
    return ArrayOf({BoundOn(given, corners, 64)});
  };
  EXPECT_EQ(grid(within(Rectangle(0.05, 0.2, 0.05, 0.2)), given), std::pair(1, 1));
  // The knots lie at quarters. From 0.3 to 0.9 the face touches three columns, and from 0.3 to 0.7
  // two rows. The second range runs backwards to suit the reversed normal.
  EXPECT_EQ(grid(within(Rectangle(0.3, 0.9, 0.7, 0.3)), given.RevNorm()), std::pair(3, 2));
  // The face passes the knots at 0.25 and 0.75 by 5e-7, about 5e-6 in length, which is below the
  // tolerance. The columns beyond are dropped all the same.
  EXPECT_EQ(grid(within(Rectangle(0.25 - 5e-7, 0.75 + 5e-7, 0, 1)), given), std::pair(2, 4));
  // A face that uses the whole surface leaves nothing to cut, and without divide nothing may be
  // cut. Both keep the same data.
  EXPECT_EQ(Simpler(given, Rectangle(), {.tol = 1e-5, .divide = true}).SfData(), given.SfData());
  EXPECT_EQ(Simpler(given, Rectangle(0.05, 0.2, 0.05, 0.2), {.tol = 1e-5}).SfData(), given.SfData());
}

TEST_F(SurfaceApproximation, CutsAwayNothingOfTheFace) {
  // Flat but for a far corner. One side swings into the rows above and below those of its ends.
  kxNodes nodes(CompositeSurface(4, 8, Flat));
  // The twist at the far corner keeps the field from being flat as a whole, though the face lies
  // in the flat part.
  nodes.twists[nodes.Node(0, 8, 3)].Z_() = 100;
  const kxVector a(0.2, 1.25, 0), b(1.8, 1.25, 0), c(1, 2.4, 0), swing(0, 1.5, 0);
  const kxBound bound = BoundOf({Bow(a, b, -swing, 0.8 * swing), Straight(b, c), Straight(c, a)});
  const kxSurface field = nodes.Surface(true);
  const kxSurface cut = divCompoSf(field, field, ArrayOf({bound}), 1e-3, true, true);
  // The columns are 1 wide and the rows 0.5 high. From x = 0.2 to 1.8 the face covers two columns.
  // The swinging side dips below y = 1 and the tip is at 2.4, so the rows from 0.5 to 2.5 are
  // needed. Looking at corners alone would lose the lowest.
  EXPECT_EQ(Grid(cut), std::pair(2, 4));

  // A tube between two loops.
  const kxSurface vase = CompositeSurface(4, 8, Vase());
  const kxArray<kxBound> rings =
      ArrayOf({BoundOf({vase.IsoPrm(kxPrmV, 0.25)}), BoundOf({vase.IsoPrm(kxPrmV, 0.75).RevDir()})});
  Simpler(vase, rings, {.tol = 1e-4, .divide = true});

  // A face across the seam, and one that ends just beyond a step of the angle.
  const kxSurface tube = CompositeSurface(96, 1, Cylinder(2));
  const auto across = [&](double from, double to) {
    return BoundOn(
        CompositeSurface(16, 1,
                         [=](double u, double v) { return Cylinder(2)(std::lerp(from, to, u) / 360, v); }),
        Rectangle());
  };
  // The first rim spans 90 degrees with the seam inside. The second goes half a degree beyond 30
  // and 105, so rounding to those angles would cut off a strip of the face.
  for (const kxBound& rim : {across(-40, 50), across(29.5, 105.5)})
    Simpler(tube, ArrayOf({rim}), {.divide = true});
}

TEST_F(SurfaceApproximation, KeepsThePoleThatALoopRunsAround) {
  for (const double width : {2.0, 3.0}) {  // of revolution, and oval
    const Formula dome = [=](double u, double v) {
      const double radius = std::cos(pi / 2 * v);
      return kxVector(width * radius * std::cos(2 * pi * u), 2 * radius * std::sin(2 * pi * u),
                      2 * std::sin(pi / 2 * v) + 0.3 * std::sin(8 * v));
    };
    // A closed loop around the axis, with v between 0.3 and 0.5. The pole at v = 1 does not touch
    // it, so the boundary alone gives no sign that the pole belongs to the face.
    const kxCurve rim =
        CompositeCurve(64, [&](double t) { return dome(t, 0.4 + 0.1 * std::cos(2 * pi * t)); });
    for (const kxSurface& given : {CompositeSurface(24, 16, dome), CompositeSurface(16, 24, Swapped(dome))}) {
      const kxSurface cap = Simpler(given, ArrayOf({BoundOf({rim})}), {.tol = 0.01, .divide = true});
      EXPECT_LE(Distance(cap, dome(0.3, 0.95)), 0.011) << width;
    }
    // A boundary that follows the seam up to the pole leaves nothing in doubt.
    const kxSurface given = CompositeSurface(24, 16, dome);
    const kxSurface top = Simpler(given, Rectangle(0, 1, 0.5, 1), {.tol = 0.01, .divide = true});
    // The lower part, near v = 0, must really be gone. A result that kept the whole dome would lie
    // close to this point.
    EXPECT_GT(Distance(top, dome(0.3, 0.05)), 0.1) << width;
  }
}

TEST_F(SurfaceApproximation, NarrowsARevolutionToWholeSteps) {
  for (const bool alongU : {false, true}) {
    const kxSurface given =
        alongU ? CompositeSurface(8, 24, Swapped(Vase())) : CompositeSurface(24, 8, Vase());
    // Patches of 15 degrees turn the range from 40 to 100 into 30 to 105. Along the profile,
    // eighths turn 0.3 to 0.6 into 0.25 to 0.625. One arc and three profile patches remain, and
    // the corner points below follow from this.
    const double from = 40.0 / 360, to = 100.0 / 360;
    const kxSurface result =
        Simpler(given, alongU ? Rectangle(0.3, 0.6, from, to) : Rectangle(from, to, 0.3, 0.6),
                {.tol = 2e-3, .divide = true});
    EXPECT_EQ(Grid(result), alongU ? std::pair(3, 1) : std::pair(1, 3));
    EXPECT_TRUE(Near(At(result, 0, 0), Vase(30 * degree)(1, 0.25), 1e-4));
    EXPECT_TRUE(Near(At(result, 1, 1), Vase(105 * degree)(1, 0.625), 1e-4));
    EXPECT_LE(Gap(result, given), 2.2e-3);
  }

  // Counted from the end of the sweep, the steps fit better.
  const kxSurface sector = CompositeSurface(20, 1, Cylinder(2, 200 * degree));
  const kxSurface result = Simpler(sector, Rectangle(0.7, 1), {.divide = true});
  // The face runs from 140 to 200 degrees. Counted from the start in steps of 15, it would have to
  // begin at 135, but 200 - 4 * 15 is exactly 140.
  EXPECT_TRUE(Near(At(result, 0, 0), Cylinder(2, 140 * degree)(1, 0), 1e-4));
}

// Seams and poles, on the boundary and inside the face, anywhere in space.
TEST_F(SurfaceApproximation, TakesAnyPartOfARevolution) {
  const auto arc = [](double centre, double from, double to) {
    return [=](double v) {
      const double angle = std::lerp(from, to, v);
      return kxVector(centre + 2 * std::cos(angle), 0, 2 * std::sin(angle));
    };
  };
  const std::pair<const char*, std::function<kxVector(double)>> profiles[] = {
      {"cylinder", [](double v) { return kxVector(2, 0, 5 * v); }},
      {"cone", [](double v) { return kxVector(2 - 2 * v, 0, 5 * v); }},
      {"dish", [](double v) { return kxVector(3 - 2 * v, 0, 0.1 * v); }},
      {"dome", arc(0, 0, pi / 2)},
      {"sphere", arc(0, -pi / 2, pi / 2)},
      {"torus", arc(5, 0, 2 * pi)},
  };
  std::mt19937 random(7);
  std::uniform_real_distribution<double> margin(0.02, 0.4);
  for (const auto& [name, profile] : profiles) {
    for (int round = 0; round < 18; ++round) {
      // The first four rounds combine a full and a partial turn with both orders of the
      // parameters. The partial turn is 2 radians.
      const Formula shape = Turned(round % 4 < 2 ? 2 * pi : 2, profile);
      kxSurface given =
          round % 2 ? CompositeSurface(16, 24, Swapped(shape)) : CompositeSurface(24, 16, shape);
      // Turned by as many radians as the number of the round about a random axis, so no later step
      // can rely on the z axis. Round 0 stays unturned.
      given.Rotate(Jitter(random, 50), Jitter(random, 1).Unit(0), round);
      // The first four rounds take the whole surface, with its seams and poles on the boundary.
      // Later each side is moved inwards with even odds, by less than 0.4, so at least a fifth of
      // each range is left.
      const auto inset = [&] { return round >= 4 && random() % 2 ? margin(random) : 0; };
      const double insets[] = {inset(), inset(), inset(), inset()};
      SCOPED_TRACE(testing::Message() << name << ", round " << round << testing::PrintToString(insets));
      const kxSurface result = Simpler(given, Rectangle(insets[0], 1 - insets[1], insets[2], 1 - insets[3]),
                                       {.tol = 5e-3, .divide = round % 3 != 0});
      EXPECT_LE(Pieces(result), 32);
    }
  }
}

TEST_F(SurfaceApproximation, LeavesAFaceWhoseBoundaryCrossesItself) {
  const kxSurface given = CompositeSurface(4, 4, Bicubic);
  // The first and third sides cross. Such a loop does not tell which patches the face needs, so
  // with divide the surface stays as it is. Without divide the crossing does not matter.
  const std::vector<kxVector> bowTie = {{0.1, 0.1, 0}, {0.9, 0.8, 0}, {0.9, 0.1, 0}, {0.1, 0.6, 0}};
  EXPECT_EQ(Simpler(given, bowTie, {.divide = true}).SfData(), given.SfData());
  EXPECT_EQ(Pieces(Simpler(given, bowTie)), 1);
}

TEST_F(SurfaceApproximation, TakesOnlyTheCompositesOfFaces) {
  const auto simplify = [](kxSurface* surface) {
    return kx_World->SsOp()->ApxSf(surface, 0.01, 0, 0, kxTrue);
  };
  kxSurface tube = CompositeSurface(16, 1, Cylinder(2, pi));
  const double knots[] = {0, 0, 1, 1};
  const kxVector net[] = {{0, 0, 0}, {1, 0, 0}, {0, 1, 0}, {1, 1, 1}};
  kxSurface spline = kxSurface().Nurbs(1, 1, 2, 2, knots, knots, net, 0);
  EXPECT_EQ(Raised([&] { simplify(nullptr); }), "Assert");
  EXPECT_EQ(Raised([&] { simplify(&tube); }), "TempElem");
  // The spline belongs to no face either, but it is no composite and is turned down quietly,
  // without the error that the loose tube raises.
  EXPECT_FALSE(simplify(&spline));

  // The rim is laid before SetCano makes the tube an exact cylinder, which ApxSf then leaves
  // alone.
  const kxArray<kxBound> rim = ArrayOf({BoundOn(tube, Rectangle())});
  ASSERT_TRUE(tube.SetCano(0.01));
  Step([&] {
    EXPECT_FALSE(simplify(FaceOn(tube, rim)));
    EXPECT_FALSE(simplify(FaceOn(kxSurface(), rim)));
  });
}

TEST_F(SurfaceApproximation, CanBeCancelledWhenMemoryRunsOut) {
  kxHstOp* const history = kx_World->HstOp();
  for (const kxSurface& given : {CompositeSurface(3, 2, Bicubic), CompositeSurface(8, 2, Cylinder(2, pi))}) {
    int id = 0;
    Step([&] { id = FaceOn(given, ArrayOf({BoundOn(given, Rectangle(0.1, 0.4), 2)}))->SfFc()->ElID(); });
    const std::string before = Dump(model);
    history->LcOpen(model, kxTrue, 0);
    // The face is looked up by its id in each attempt, because cancelling may have replaced the
    // surface that an earlier pointer meant.
    FailEachAllocation([&] { kx_World->SsOp()->ApxSf(model->FindFc(id)->FcSf(), 0.01, 0, 0, kxTrue); },
                       [&] {
                         history->LcCancel(model);
                         EXPECT_EQ(Dump(model), before);
                         history->LcOpen(model, kxTrue, 0);
                       });
    history->LcClose(model, nullptr);
    // The last attempt ran to its end, so the simplification must be complete and not merely have
    // left a valid model.
    EXPECT_EQ(Pieces(*model->FindFc(id)->FcSf()), 1);
  }
}

TEST_F(SurfaceApproximation, KeepsFixedKnotsAndGivesUpEarlyWithoutCorners) {
  const kxSurface bicubic = CompositeSurface(6, 6, Bicubic), hills = CompositeSurface(8, 8, Hills);
  // One patch would be enough for this surface. The fixed knots 1 and 5 split u into three parts,
  // and 2 splits v into two, so they must outlast the simplification.
  EXPECT_EQ(Grid(apxCompoSf(bicubic, {.tol = 1e-3, .fixed = {{{1, 5}, {2}}}})), std::pair(3, 2));
  EXPECT_EQ(Pieces(apxCompoSf(CompositeSurface(3, 3, Flat), {.tol = 1e-3})), 1);
  EXPECT_EQ(Pieces(apxCompoSf(CompositeSurface(10, 1, Flat), {.tol = 1e-3})), 2);
  // A surface without data is the sign that no simpler one was found.
  EXPECT_EQ(apxCompoSf(hills, {.tol = 1e-6}).SfData(), nullptr);
}

TEST_F(SurfaceApproximation, MakesPolesExact) {
  const auto blunt = [] {
    // Shifting v by 1e-4 leaves a side about 4e-4 long where the fan had its pole.
    return kxNodes(CompositeSurface(3, 2, [](double u, double v) { return Fan(u, v + 1e-4); }));
  };
  const kxVector vertex(0, 0, 2e-4);
  const kxArray<kxVector> far = ArrayOf({Fan(0, 1)}), near = ArrayOf({Fan(0, 1), vertex});
  kxNodes nodes = blunt();
  // Without corners, or with a tolerance of 1e-4 that is smaller than the side, nothing is
  // contracted. The third call goes on with the same nodes.
  EXPECT_FALSE(rfnCornerPnt(nodes, 1e-3, nullptr));
  EXPECT_FALSE(rfnCornerPnt(nodes, 1e-4, &near));
  EXPECT_TRUE(rfnCornerPnt(nodes, 1e-3, &far));
  // The one corner given is far away, so the side shrinks to its own middle, at y = 5 * 1e-4.
  EXPECT_TRUE(Near(nodes.points[2], {0, 5e-4, 0}, 1e-8));

  const kxSurface result = apxCompoSf(blunt().Surface(true), {.tol = 1e-3, .corners = &near});
  // The vertex lies about 5.4e-4 from the middle of the side, within the tolerance, so the pole
  // moves onto it exactly and not to the middle.
  for (const double u : {0.0, 0.3, 1.0}) EXPECT_TRUE(Near(At(result, u, 0), vertex));

  nodes = blunt();
  // The bulge of 0.2 is within the tolerance of 0.5, and still the side must not be taken for a
  // pole.
  nodes.points[1].Z_() = 0.2;  // the side leaves its pole between its ends
  EXPECT_FALSE(rfnCornerPnt(nodes, 0.5, &near));
  nodes = kxNodes(CompositeSurface(2, 2, [](double u, double v) { return kxVector(u * v * (1 - v), v, 0); }));
  EXPECT_FALSE(rfnCornerPnt(nodes, 1e-3, &near));  // pinched at both ends
}

}  // namespace
