// The mesh that benchmarks build shells from.
#pragma once

#include "mesh/kxPolygon.h"

// A torus of triangles, about as wide as it is long.
inline kxPolygon Torus(int triangles) {
  int columns = 1;
  while (2 * columns * columns < triangles) ++columns;
  const int rows = triangles / 2 / columns;
  kxPolygon mesh;
  mesh.PntResize(columns * rows).IdxResize(8 * columns * rows);
  for (int i = 0, at = 0; i < columns * rows; ++i) {
    mesh.GetPnt(i) = kxVector(i % columns, i / columns, 0);
    const int right = i / columns * columns + (i + 1) % columns;
    const int up = (i + columns) % (columns * rows), across = (right + columns) % (columns * rows);
    for (int index : {i, right, across, -1, i, across, up, -1}) mesh.GetIdx(at++) = index;
  }
  return mesh;
}
