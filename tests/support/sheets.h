// Input for the set operations: bounds over shared curves.
#pragma once

#include <algorithm>
#include <map>
#include <random>
#include <vector>

#include "curve/kxCvSeq.h"
#include "sets/kxCsOp.h"
#include "surface/kxBound.h"
#include "surface/kxSfSet.h"
#include "surface/kxSurface.h"

namespace test {

// Builds the closed loops of curves that the set operations take, from polygons given as corner
// numbers into one list of points. Bounds makes one curve for two neighbouring corners and gives
// that curve, or its reverse, to every polygon side between them, so that neighbours meet in
// shared curves. FaceOf lists for the same polygons, in the same order, the outer polygon of a
// hole or -1. Bounds and FaceOf must therefore be taken with no Shuffle in between before they go
// to Sew.
inline kxCurve Straight(const kxVector& a, const kxVector& b) { return kxCurve().Line(a, b, 0.0); }

// A Bezier curve whose inner control points lie beside the chord.
inline kxCurve Bow(const kxVector& a, const kxVector& b, const kxVector& first = {},
                   const kxVector& second = {}) {
  // Without offsets the inner points divide the chord in three, as 1 and 2 between 0 and 3, so the
  // curve is straight and of even speed.
  const kxVector points[] = {a, (2 * a + b) / 3 + first, (a + 2 * b) / 3 + second, b};
  return kxCurve().Bez3(points, 0);
}

inline kxBound BoundOf(std::initializer_list<kxCurve> sides) {
  kxBound bound;
  for (const kxCurve& side : sides) bound.Insert(side, -1);
  return bound;
}

template <class T>
kxArray<T> ArrayOf(std::initializer_list<T> values) {
  return kxArray<T>(values.begin(), static_cast<int>(values.size()), 0);
}

// Polygons over numbered points.
struct Sheets {
  struct Polygon {
    std::vector<int> corners;
    int outer = -1;  // of a hole
  };
  std::vector<kxVector> points;
  std::vector<Polygon> polygons;

  // Other orders of the polygons, and other first corners.
  void Shuffle(std::mt19937& random) {
    // place[i] is the new index of polygon i, kept because the holes refer to polygons by index.
    std::vector<int> place(polygons.size());
    for (std::size_t i = 0; i < place.size(); ++i) place[i] = static_cast<int>(i);
    std::shuffle(place.begin(), place.end(), random);
    std::vector<Polygon> shuffled(polygons.size());
    for (std::size_t i = 0; i < place.size(); ++i) {
      Polygon& polygon = shuffled[place[i]] = polygons[i];
      // With place {2, 0, 1}, a hole whose outer was 0 now has outer 2.
      if (polygon.outer >= 0) polygon.outer = place[polygon.outer];
      // Rotation keeps the direction of the loop. A polygon needs at least one corner, or the
      // remainder divides by zero.
      std::ranges::rotate(polygon.corners, polygon.corners.begin() + random() % polygon.corners.size());
    }
    polygons = shuffled;
  }

  // All sides between two points are one curve, from make(a, b); those from a point to itself too.
  template <class Make>
  kxArray<kxBound> Bounds(Make make) const {
    // The pointers lead into bounds. They stay good because each bound gets its full size before
    // the address of one of its curves is taken.
    std::map<std::pair<int, int>, const kxCurve*> made;
    kxArray<kxBound> bounds(static_cast<int>(polygons.size()));
    for (int i = 0; i < bounds.Size(); ++i) {
      const std::vector<int>& corners = polygons[i].corners;
      bounds[i] = kxBound(static_cast<int>(corners.size()), kxExtNone);
      for (int k = 0; k < bounds[i].Size(); ++k) {
        const int a = corners[k], b = corners[(k + 1) % corners.size()];
        // The reverse is looked for first, so a side from a point to itself, where both keys are
        // equal, is reversed at each later use.
        if (made.contains({b, a})) {
          bounds[i][k] = made[{b, a}]->RevDir();
        } else if (made.contains({a, b})) {
          bounds[i][k] = *made[{a, b}];
        } else {
          made[{a, b}] = &(bounds[i][k] = make(points[a], points[b]));
        }
      }
    }
    return bounds;
  }
  kxArray<kxBound> Bounds() const {
    return Bounds([](const kxVector& a, const kxVector& b) { return Bow(a, b); });
  }
  kxIntAry FaceOf() const {
    kxIntAry faceOf(static_cast<int>(polygons.size()));
    std::ranges::transform(polygons, faceOf.begin(), &Polygon::outer);
    return faceOf;
  }
};

// Squares in the plane of x and y.
inline Sheets Squares(int columns, int rows, const kxVector& x = {1, 0, 0}, const kxVector& y = {0, 1, 0}) {
  Sheets sheets;
  for (int j = 0; j <= rows; ++j) {
    for (int i = 0; i <= columns; ++i) {
      const int k = static_cast<int>(sheets.points.size());
      sheets.points.push_back(i * x + j * y);
      // The points are numbered row by row, columns + 1 to a row. With two columns the first
      // square is 0, 1, 4, 3, counter-clockwise from x to y.
      if (i < columns && j < rows) sheets.polygons.push_back({{k, k + 1, k + columns + 2, k + columns + 1}});
    }
  }
  return sheets;
}

inline kxArray<kxSfSet*> Sew(const kxArray<kxBound>& bounds, const kxIntAry& faceOf, double tol = 1e-3,
                             kxSsType type = kxSsAll) {
  return kx_World->SsOp()->Generate(bounds, faceOf, {}, tol, type, kxFalse, nullptr, kxFalse, kxTrue);
}

}  // namespace test
