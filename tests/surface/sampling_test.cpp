#include <gtest/gtest.h>

#include <map>

#include "support/failing_heap.h"
#include "support/surfaces.h"

namespace {

using namespace test;

Surface Wave(double size = 1) {
  return HeightField([=](Jet u, Jet v) { return size * 0.1 * Sin(6 * u) * Cos(4 * v); }, size);
}
// Steep bumps that no allowed grid can follow.
Surface Bumps() {
  return HeightField([](Jet u, Jet v) { return Sin(60 * u) * Sin(45 * v) + 3 * u * u; }, 10);
}

// The fillet between a plate and a quarter of a round boss: at the centre of a triangle, its two curvatures
// can cancel each other.
Surface Fillet(double boss, double radius) {
  return Surface([=](Jet u, Jet v) {
    const Jet x = boss + radius * (1 - Cos(pi / 2 * v));
    return Point{x * Cos(pi / 2 * u), x * Sin(pi / 2 * u), radius * (1 - Sin(pi / 2 * v))};
  });
}
// A quarter of a tube that is crowned everywhere but at its ends and in its middle.
Surface Crowned(double height) {
  return Surface(
      [=](Jet u, Jet v) {
        const Jet radius = 50 + 4 * height * v * (1 - v) * Sin(2 * pi * u) * Sin(2 * pi * u);
        return Point{radius * Cos(pi / 2 * u), radius * Sin(pi / 2 * u), 60 * v};
      },
      {0, 0.5, 1});
}

// The rounded edge of a long panel that is crowned along it.
Surface PanelEdge(double length, double radius) {
  return Surface([=](Jet u, Jet v) {
    const Jet out = radius + 0.1 * radius * Sin(pi * v);
    return Point{out * Cos(pi / 2 * u), out * Sin(pi / 2 * u), length * v};
  });
}

double Area(const Grid& grid) {
  double area = 0;
  for (int j = 1; j < grid.nv; ++j) {
    for (int i = 1; i < grid.nu; ++i) {
      const kxVector* const end = &grid.points[j * grid.nu + i];
      const kxVector diagonal = end[0] - end[-grid.nu - 1];
      area += ((diagonal % (end[0] - end[-1])).Length() + (diagonal % (end[0] - end[-grid.nu])).Length()) / 2;
    }
  }
  return area;
}

TEST(SurfaceSampling, DividesAFlatSquareOnceEachWay) {
  const Surface flat = HeightField([](Jet, Jet) { return Jet(0); });
  for (int n : {2, 8, 32}) {
    const Grid grid = Sample(flat, n, 0.01);
    ASSERT_EQ(grid.nu, 3);
    ASSERT_EQ(grid.nv, 3);
    EXPECT_TRUE(grid.Param(1, 2).IsSame(kxVector(0.5, 1, 0), 0));
  }
}

// The tolerance is tested at the centres of the triangles, and nearly so at their sides.
TEST(SurfaceSampling, FollowsTheSurfaceWithinTheTolerance) {
  const struct {
    Surface surface;
    double size;
  } cases[] = {{Wave(0.01), 0.01}, {Wave(0.1), 0.1},   {Wave(1), 1},           {Wave(1000), 1000},
               {Fillet(15, 8), 5}, {Fillet(40, 5), 5}, {PanelEdge(1000, 3), 3}};
  for (const auto& [surface, size] : cases) {
    int previous = 0;
    for (const double tol : {0.01 * size, 0.001 * size}) {
      const Grid grid = Sample(surface, 64, tol);
      EXPECT_LE(LargestGap(surface, grid), 1.5 * tol) << size;
      EXPECT_GT(grid.nu * grid.nv, previous);
      previous = grid.nu * grid.nv;
    }
  }
}

TEST(SurfaceSampling, AnswersARisingGridOfSurfacePointsWithNormals) {
  const Surface wave = Wave();
  const Grid grid = Sample(wave, 16, 0.002);
  ASSERT_EQ(grid.params.Size(), grid.nu * grid.nv);
  ASSERT_EQ(grid.points.Size(), grid.nu * grid.nv);
  ASSERT_EQ(grid.normals.Size(), grid.nu * grid.nv);
  for (int j = 0; j < grid.nv; ++j) {
    for (int i = 0; i < grid.nu; ++i) {
      const kxVector& param = grid.Param(i, j);
      kxVector pos, normal;
      wave.PosDrv(param.X(), param.Y(), &pos, nullptr, nullptr, &normal);
      ASSERT_TRUE(pos.IsSame(grid.points[j * grid.nu + i], 0));
      ASSERT_TRUE(normal.IsSame(grid.normals[j * grid.nu + i], 0));
      ASSERT_EQ(param.X(), grid.Param(i, 0).X());
      ASSERT_EQ(param.Y(), grid.Param(0, j).Y());
      ASSERT_TRUE(i == 0 || param.X() > grid.Param(i - 1, j).X());
      ASSERT_TRUE(j == 0 || param.Y() > grid.Param(i, j - 1).Y());
    }
  }
}

// A pass never starts when it could exceed the limits; only the first one runs unconditionally.
TEST(SurfaceSampling, EndsWithinItsLimits) {
  const Surface bumps = Bumps();
  const Surface wave = Wave(100), tube = Tube(3, 50);
  const std::map<int, int> mostPoints = {{2, 5 * 3}, {4, 2401},     {8, 9409},
                                         {16, 9409}, {32, 33 * 33}, {100, 101 * 101}};
  for (const Surface* surface : {&bumps, &wave, &tube}) {
    for (const auto& [n, most] : mostPoints) {
      for (double tol : {1e-3, 0.05, 0.2, 10.0}) {
        for (kxTsType type : {kxTsFull, kxTsSized, kxTsCounted}) {
          const Grid grid = Sample(*surface, n, tol, type);
          EXPECT_LE(grid.nu * grid.nv, most) << "n " << n << " tol " << tol << " type " << type;
        }
      }
    }
  }
}

TEST(SurfaceSampling, StopsAtAMillionPointsWhateverTheCount) {
  int nu = 0, nv = 0;
  HeightField([](Jet u, Jet v) { return 100 * Sin(6000 * u) * Sin(4500 * v); }, 1e4)
      .GridPnt(kxTsFull, 1 << 20, &nu, &nv, nullptr, nullptr, nullptr, 1e-3);
  EXPECT_TRUE(nu * nv > 1 << 18 && nu * nv <= 1 << 20) << nu << " x " << nv;
}

TEST(SurfaceSampling, KeepsKnotsAndSparesStraightDirections) {
  struct Case {
    int sampling;
    std::vector<double> uBreaks, vBreaks;
    int nu, nv;  // 0: refined
  };
  const Case cases[] = {
      {0x10, {0, 1}, {0, 1}, 0, 2},                 // straight in v
      {0x20, {0, 1}, {0, 1}, 2, 0},                 // straight in u
      {0x10, {0, 0.2, 1}, {0, 0.4, 0.7, 1}, 0, 4},  // only the knots
  };
  for (const Case& c : cases) {
    Surface surface(
        [straightU = c.nu != 0](Jet u, Jet v) {
          return Point{u, v, 0.2 * Sin(5 * (straightU ? v : u))};
        },
        c.uBreaks, c.vBreaks);
    surface.sampling = c.sampling;
    const Grid grid = Sample(surface, 16, 1e-3);
    EXPECT_EQ(c.nu ? grid.nu : grid.nv, c.nu + c.nv);
    EXPECT_GT(std::max(grid.nu, grid.nv), 8);
    EXPECT_LE(LargestGap(surface, grid), 1.3e-3);
    for (double t : c.uBreaks) {
      EXPECT_TRUE(
          std::any_of(grid.params.begin(), grid.params.end(), [t](const kxVector& p) { return p.X() == t; }));
    }
  }
}

TEST(SurfaceSampling, CutsALongSheetOnlyAcrossItsWaves) {
  const auto sheet = [](Jet along, Jet across) { return Point{200 * along, 20 * across, Sin(6 * across)}; };
  const Grid upright = Sample(Surface(sheet), 32, 0.01);
  const Grid lying = Sample(Surface([=](Jet u, Jet v) { return sheet(v, u); }), 32, 0.01);
  EXPECT_TRUE(upright.nu == 3 && upright.nv > 8) << upright.nu << " x " << upright.nv;
  EXPECT_TRUE(lying.nv == 3 && lying.nu > 8) << lying.nu << " x " << lying.nv;
}

// Each direction is level where the other one is easily asked: in the middle of an S-bend, and at the knots.
TEST(SurfaceSampling, NeitherDirectionTakesTheShareOfTheOther) {
  const auto bends = [](Jet u, Jet v) {
    return Point{100 * u, 100 * v, 3 * Sin(4 * pi * u) + 2 * Sin(4 * pi * v)};
  };
  const auto between = [](Jet u, Jet v) {
    return Point{100 * u, 100 * v, 3 * Sin(5 * u) * Sin(4 * pi * v) * Sin(4 * pi * v) + 3 * Sin(6 * v)};
  };
  const std::vector<double> halves = {0, 0.5, 1}, quarters = {0, 0.25, 0.5, 0.75, 1};
  for (const Surface& sheet : {Surface(bends, halves, halves), Surface(between, halves, quarters)}) {
    const Grid grid = Sample(sheet, 32, 0.02);
    EXPECT_LE(LargestGap(sheet, grid), 0.03) << grid.nu << " x " << grid.nv;
  }
}

// A strip that misses the tolerance by a hair isn't cut again and again in the other direction.
TEST(SurfaceSampling, ARingTakesNoMoreSamplesThanAtAFinerTolerance) {
  const std::vector<double> quarters = {0, 0.25, 0.5, 0.75, 1};
  const Surface ring(
      [](Jet u, Jet v) {
        const Jet out = 30 + 12 * Cos(2 * pi * v);
        return Point{out * Cos(2 * pi * u), out * Sin(2 * pi * u), 12 * Sin(2 * pi * v)};
      },
      quarters, quarters);
  EXPECT_LE(Sample(ring, 32, 0.05).points.Size(), Sample(ring, 32, 0.04).points.Size());
}

// Triangles as long as the rulings would lie near the sheet, but turned against it.
TEST(SurfaceSampling, CutsTwistedRulings) {
  class Ruled : public Surface {
    using Surface::Surface;
    kxBool IsRuled(kxCvData**, kxCvData**, kxPrmType* along, double) const override {
      *along = kxPrmV;
      return kxTrue;
    }
  };
  const auto screw = [](Jet u, Jet v) { return Point{40 * u * Cos(2 * v), 40 * u * Sin(2 * v), 60 * v}; };
  const auto rippled = [](Jet u, Jet v) {  // level at every knot and halfway between
    return Point{40 * u, 60 * v, 20 * u * Sin(4 * pi * v) * Sin(4 * pi * v)};
  };
  const std::vector<double> whole = {0, 1}, quarters = {0, 0.25, 0.5, 0.75, 1};
  for (const Surface& sheet : {Ruled(screw, whole, quarters), Ruled(rippled, whole, quarters)}) {
    double area = 0;
    constexpr int steps = 200;
    for (int k = 0; k < steps * steps; ++k) {
      kxVector du, dv;
      sheet.PosDrv((k % steps + 0.5) / steps, (k / steps + 0.5) / steps, nullptr, &du, &dv);
      area += (du % dv).Length() / (steps * steps);
    }
    for (const double tol : {0.2, 0.01})
      EXPECT_NEAR(Area(Sample(sheet, 32, tol)) / area, 1, 0.02 * std::sqrt(tol));
  }
}

TEST(SurfaceSampling, FollowsCircularDirections) {
  Surface cases[] = {Tube(1, 0.5), Tube(1, 50),  // the circle is the longer direction, or the shorter one
                     Crowned(0.3)};
  for (Surface& surface : cases) {
    surface.sampling = 0x80;
    for (const double tol : {0.1, 0.01}) EXPECT_LE(LargestGap(surface, Sample(surface, 16, tol)), 1.3 * tol);
  }
}

TEST(SurfaceSampling, LeavesNothingBehindWhenMemoryRunsOut) {
  const Surface wave = Wave();
  int nu = 0,
      nv = 0;  // without arrays, all that is left after the call is a leak, which the sanitizer reports
  const int refused =
      FailEachAllocation([&] { wave.GridPnt(kxTsFull, 8, &nu, &nv, nullptr, nullptr, nullptr, 0.01); },
                         [&] { EXPECT_EQ(nu + nv, 0); });
  EXPECT_GT(refused, 20);
}

}  // namespace
