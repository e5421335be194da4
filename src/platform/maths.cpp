#include "platform/maths.h"

#include <algorithm>
#include <cmath>

namespace {

// Removes from v its components along n unit directions and returns the length of the rest.
double Reject(double v[3], const double* const directions[], int n) {
  for (int k = 0; k < n; ++k) {
    const double* d = directions[k];
    const double along = v[0] * d[0] + v[1] * d[1] + v[2] * d[2];
    for (int i = 0; i < 3; ++i) v[i] -= along * d[i];
  }
  return std::hypot(v[0], v[1], v[2]);
}

}  // namespace

int platform::AffineSpace(const double* points, int count, double tol, double origin[3], double first[3],
                          double second[3]) noexcept {
  if (count < 1) return 0;
  std::copy_n(points, 3, origin);
  double* const directions[] = {first, second};
  for (int dimension = 0;; ++dimension) {
    // The point farthest from the space found so far spans the next direction.
    double farthest = std::max(tol, 0.0);
    double next[3];
    bool held = true;
    for (int i = 0; i < count; ++i) {
      double v[3];
      for (int k = 0; k < 3; ++k) v[k] = points[3 * i + k] - origin[k];
      const double distance = Reject(v, directions, dimension);
      if (distance <= farthest) continue;
      held = false;
      farthest = distance;
      std::copy_n(v, 3, next);
    }
    if (held || dimension == 2) return held ? dimension : 3;
    for (double& x : next) x /= farthest;
    const double length = Reject(next, directions, dimension);  // again: a short rest has lost digits
    for (int k = 0; k < 3; ++k) directions[dimension][k] = next[k] / length;
  }
}
