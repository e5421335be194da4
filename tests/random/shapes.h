// Random surfaces: free-form sheets and waves, and what a line or an arc sweeps about an axis.
#pragma once

#include "run.h"
#include "support/at.h"
#include "support/trimmed.h"

namespace judge {

// Draws a random surface and hands it over with its size, by which callers can scale distances and
// tolerances. RandomShape picks one kind out of ten, and either turns a profile about an axis or
// leaves the work to Sheet or Swell. The numbers come from the one Random that is passed along, so
// adding, dropping or reordering a draw changes what a seed repeats.
struct Shape {
  const char* name;
  double size;
  kxSurface surface;
};

// A B-spline with waves of random height.
inline kxSurface Sheet(Random& random, double size) {
  const int degrees[] = {2 + random.Below(3), 2 + random.Below(3)};
  std::vector<double> knots[2];
  int counts[2];
  for (int d : {0, 1}) {
    const int spans = 1 + random.Below(8);
    counts[d] = spans + degrees[d];
    // Indices beyond the spans are clamped, which repeats each end knot degree + 1 times. Degree 2
    // with 3 spans gives 0 0 0 1/3 2/3 1 1 1: eight knots for five control points.
    for (int i = -degrees[d]; i <= spans + degrees[d]; ++i)
      knots[d].push_back(std::clamp(double(i) / spans, 0.0, 1.0));
  }
  const double height = random.Log(0.001, 0.3) * size;
  test::Points net;
  for (int j = 0; j < counts[1]; ++j) {
    for (int i = 0; i < counts[0]; ++i)
      net.emplace_back(size * i / (counts[0] - 1), size * j / (counts[1] - 1), random.In(-height, height));
  }
  return kxSurface().Nurbs(degrees[0], degrees[1], counts[0], counts[1], knots[0].data(), knots[1].data(),
                           net.data(), 0);
}

// Waves whose pieces run from one extreme to the next, as an S. Their middles and their ends look flat.
inline kxSurface Swell(Random& random, double size) {
  kxDoubleAry knots[2];
  std::vector<double> heights[2];
  for (int d : {0, 1}) {
    const int spans = 1 + random.Below(5);
    // Divided by the spans, so that more waves aren't steeper ones.
    const double height = random.Log(0.01, 0.4) * size / spans;
    for (int i = 0; i <= spans; ++i) {
      knots[d].Insert(double(i) / spans, -1);
      heights[d].push_back((i % 2 ? height : -height) * random.In(0.5, 1));
    }
  }
  kxArray<kxVector> points, du, dv;
  for (int j = 0; j < knots[1].Size(); ++j) {
    for (int i = 0; i < knots[0].Size(); ++i) {
      points.Insert(kxVector(size * knots[0][i], size * knots[1][j], heights[0][i] + heights[1][j]), -1);
      // The slopes have no z, so a piece is level at its corners and the S lies between them.
      du.Insert(kxVector(size, 0, 0), -1);
      dv.Insert(kxVector(0, size, 0), -1);
    }
  }
  return kxSurface().Compo(knots[0], knots[1], points, du, dv, {}, 0);
}

inline Shape RandomShape(Random& random) {
  const double size = random.Log(3, 300), minor = random.In(0.1, 0.8) * size;
  // All four are made whatever the kind, so a sheet spends the draws of the cylinder and the cone
  // too.
  const struct {
    const char* name;
    test::Profile profile;
  } turned[] = {{"cylinder", test::Profile::Cylinder(size, random.Log(0.1, 5) * size)},
                {"cone", test::Profile::Cone(size, random.Log(0.3, 4) * size)},
                {"sphere", test::Profile::Sphere(size)},
                {"torus", test::Profile::Torus(size, minor)}};
  const int kind = random.Below(10);
  if (kind >= 8) return {"swell", size, Swell(random, size)};
  if (kind >= 4) return {"sheet", size, Sheet(random, size)};
  kxSurface surface = turned[kind].profile.Turned(random.OneIn(3) ? random.In(1, 6) : 2 * test::pi);
  // A third is flattened and so no longer round; of the rest, one half goes through SetCano.
  if (random.OneIn(3)) {
    surface.Trans(kxMatrix().Scale(1, random.In(0.5, 0.9), 1));
  } else if (random.OneIn(2)) {
    surface.SetCano(0.01);
  }
  return {turned[kind].name, size, surface};
}

}  // namespace judge
