// A small part, made from its edges and surfaces: a block with a free-form top and a round hole.
//
//        7 ~~~~~~~~~ 6        z  y
//       /|          /|        | /
//      4 ~~~~~~~~~ 5 |        |/
//      | 3 - - - - | 2        +--- x
//      |/    O     |/
//      0 --------- 1
#pragma once

#include <initializer_list>
#include <numbers>

#include "sets/kxCsOp.h"
#include "surface/kxBound.h"
#include "surface/kxSfSet.h"
#include "surface/kxSurface.h"

namespace part {

inline constexpr double length = 60, width = 30, holeRadius = 6, holeHeight = 10;
inline constexpr double top[4][4] = {  // the heights of the top's control points, x running fastest
    {22, 34, 16, 26},
    {24, 40, 22, 26},
    {24, 36, 30, 24},
    {22, 28, 24, 20}};

inline kxVector TopPoint(int i, int j) { return {length * i / 3, width * j / 3, top[j][i]}; }

inline kxCurve Bezier(const kxVector& a, const kxVector& b, const kxVector& c, const kxVector& d) {
  const kxVector points[] = {a, b, c, d};
  return kxCurve().Bez3(points, 0);
}
// Faces are sewn where they share a curve; so straight edges get one, too.
inline kxCurve Straight(const kxVector& a, const kxVector& b) {
  return Bezier(a, (2 * a + b) / 3, (a + 2 * b) / 3, b);
}
inline kxCurve TopEdge(int i, int j, int di, int dj) {
  const auto at = [=](int k) { return TopPoint(i + k * di, j + k * dj); };
  return Bezier(at(0), at(1), at(2), at(3));
}

inline kxSurface TopSurface() {
  kxVector net[16];
  for (int k = 0; k < 16; ++k) net[k] = TopPoint(k % 4, k / 4);
  const double knots[] = {0, 0, 0, 0, 1, 1, 1, 1};
  return kxSurface().Nurbs(3, 3, 4, 4, knots, knots, net, 0);
}

// Collects faces. A loop has its face on the left, seen from outside.
struct Faces {
  // An empty surface stands for the plane through the loop. Returns the number of the loop.
  int Add(std::initializer_list<kxCurve> sides, const kxSurface& surface = kxSurface(), int holeOf = -1) {
    kxBound bound;
    for (const kxCurve& side : sides) bound.Insert(side, -1);
    bounds.Insert(bound, -1);
    outer.Insert(holeOf, -1);
    surfaces.Insert(surface, -1);
    return bounds.Size() - 1;
  }
  void AddHole(int face, const kxCurve& side) { Add({side}, kxSurface(), face); }

  kxShell* Sew() const {
    return kx_World->SsOp()
        ->Generate(bounds, outer, surfaces, 0, kxSsAll, kxFalse, nullptr, kxFalse, kxTrue)[0]
        ->Shl();
  }

  kxArray<kxBound> bounds;
  kxIntAry outer;
  kxArray<kxSurface> surfaces;
};

inline void AddHole(Faces& faces, int front, int back) {
  const kxVector centre(length / 2, 0, holeHeight), axis(0, 1, 0),
      start = centre + kxVector(0, 0, holeRadius);
  kxDoubleAry turn(1);
  turn[0] = 2 * std::numbers::pi;
  const double closely = 1e-4;  // the cubic pieces follow the circle; SetCano then makes it exact

  const kxCurve seam = Straight(start, start + width * axis);
  kxCurve rims[2];
  for (int i = 0; i < 2; ++i)
    rims[i].Circ(start + i * width * axis, centre, axis, turn, closely, 0).SetCano(0.01);
  kxSurface wall;
  wall.Revol(seam, centre, axis, turn, closely).SetCano(0.01);

  faces.Add({seam, rims[1], seam.RevDir(), rims[0].RevDir()}, wall.RevNorm());
  faces.AddHole(front, rims[0]);
  faces.AddHole(back, rims[1].RevDir());
}

// Makes the part in the current model.
inline kxShell* Make() {
  const kxVector corners[] = {{0, 0, 0}, {length, 0, 0}, {length, width, 0}, {0, width, 0}};
  const kxCurve high[] = {TopEdge(0, 0, 1, 0), TopEdge(3, 0, 0, 1), TopEdge(3, 3, -1, 0),
                          TopEdge(0, 3, 0, -1)};
  kxCurve low[4], up[4];
  for (int i = 0; i < 4; ++i) {
    low[i] = Straight(corners[i], corners[(i + 1) % 4]);
    up[i] = Straight(corners[i], high[i].StrPnt());
  }

  Faces faces;
  for (int i = 0; i < 4; ++i) faces.Add({low[i], up[(i + 1) % 4], high[i].RevDir(), up[i].RevDir()});
  faces.Add({low[3].RevDir(), low[2].RevDir(), low[1].RevDir(), low[0].RevDir()});
  faces.Add({high[0], high[1], high[2], high[3]}, TopSurface());
  AddHole(faces, 0, 2);
  // Before Xpt moves a corner, Xcv(edge, kxCurve()) lets the straight edges there stay straight.
  return faces.Sew();
}

}  // namespace part
