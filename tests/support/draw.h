// What a host's store gets of a document's faces.
#pragma once

#include "failing_heap.h"
#include "host/NIMKnlTessellator.h"
#include "mesh_check.h"

namespace test {

struct MeshStore : NIMKnlTessStore {
  void StoreFace(int, unsigned char, float* points, int floats, float* normals, int, int* offsets, int count,
                 int*, int, int*, int*, int, int*, kxVector*, int*) override {
    const CalmHeap calm;
    const int first = static_cast<int>(soup.points.size());
    for (int i = 0; i < floats; i += 3) {
      soup.points.emplace_back(points[i], points[i + 1], points[i + 2]);
      soup.normals.emplace_back(normals[i], normals[i + 1], normals[i + 2]);
    }
    for (const int* t = offsets; t < offsets + 3 * count; t += 3)
      soup.triangles.push_back({first + t[0] / 3, first + t[1] / 3, first + t[2] / 3});
    ++faces;
  }

  Soup soup;
  int faces = 0;
};

inline MeshStore Draw(NIMOKBModel* document, double tolerance) {
  NIMKnlTessSettingsImp settings;
  settings.SetTolerance(tolerance);
  MeshStore drawn;
  NIMKnlTessStore* store = &drawn;
  NIMKnlTessellator tessellator(document);
  tessellator.SetSettings(&settings);
  tessellator.Run(store);
  return drawn;
}

}  // namespace test
