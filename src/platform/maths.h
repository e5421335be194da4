// Constants and small types of the host's mathematics library.
#pragma once

inline constexpr double NIMEpsilon = 1e-16;  // parameters: below the spacing of doubles next to 1
inline constexpr double NIMEpsg = 1e-10;     // geometry

struct NIMMathPointf {
  float x, y, z;
};
struct NIMMathDirection {
  double x, y, z;
};

namespace platform {

// The smallest affine space that holds count points (x, y, z each) within tol: 0 a point, 1 a line, 2 a
// plane, 3 space. origin and the unit, perpendicular directions first and second are written as far as the
// dimension goes.
int AffineSpace(const double* points, int count, double tol, double origin[3], double first[3],
                double second[3]) noexcept;

}  // namespace platform
