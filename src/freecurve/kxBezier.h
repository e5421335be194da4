// The arithmetic of one cubic Bezier curve, on plain points. Bezier curves, composite curves and the patches
// share it. An argument p, a or b is four control points in a row.
#pragma once

#include <array>
#include <numbers>
#include <optional>

#include "foundation/kxVector.h"

using kxBez3 = std::array<kxVector, 4>;

// The point that divides the segment from a to b at t; exact at both ends.
constexpr kxVector kxLerp(const kxVector& a, const kxVector& b, double t) { return (1 - t) * a + t * b; }

// Point and derivatives; those not wanted are null. Exact at 0 and 1; beyond them the polynomial goes on.
// The derivatives are by a parameter with which t grows at the given rate.
inline void posDrvBez3(const kxVector* p, double t, kxVector* pos, kxVector* d1, kxVector* d2,
                       double rate = 1) {
  const double s = 1 - t;
  if (pos) *pos = s * s * s * p[0] + 3 * s * s * t * p[1] + 3 * s * t * t * p[2] + t * t * t * p[3];
  if (!d1 && !d2) return;
  const kxVector a = p[1] - p[0], b = p[2] - p[1], c = p[3] - p[2];
  if (d1) *d1 = 3 * rate * (s * s * a + 2 * s * t * b + t * t * c);
  if (d2) *d2 = 6 * rate * rate * (s * (b - a) + t * (c - b));
}
constexpr kxVector midPntBez3(const kxVector* p) { return (p[0] + 3 * p[1] + 3 * p[2] + p[3]) * 0.125; }

// From p to q with the derivatives dp and dq by a parameter that runs over the given width.
constexpr kxBez3 hermiteBez3(const kxVector& p, const kxVector& dp, const kxVector& q, const kxVector& dq,
                             double width) {
  return {p, p + width / 3 * dp, q - width / 3 * dq, q};
}

// The parts before and after t, by de Casteljau; either may be p itself.
void splitBez3(const kxVector* p, double t, kxVector* left, kxVector* right);
// The part from t0 to t1, with 0 <= t0 <= t1 <= 1.
kxBez3 pieceBez3(const kxVector* p, double t0, double t1);
// Whether a and b are the two parts of one cubic within tol (negative: Eps1). Then that cubic goes to joined,
// which may be a or b, and the parameter of the joint to split.
bool joinBez3(double tol, const kxVector* a, const kxVector* b, kxVector* joined, double* split);

double lengthBez3(const kxVector* p, double t0, double t1);  // negative when t0 > t1
// The integrals of y dz, z dx and x dy from t0 to t1; a part of the curve must not be empty.
kxVector meanVecBez3(const kxVector* p, double t0, double t1);
kxVector areaVecBez3(const kxVector* p);  // of the cubic closed by its chord

bool isDegenBez3(const kxVector* p, double tol);  // all points lie at the first
bool isLineBez3(const kxVector* p, double tol);   // a straight line, run at an even speed

// Arcs. The standard cubic of an arc has its ends and its middle on the circle.

inline constexpr double widestArcBez3 = std::numbers::pi + 1e-6;  // that one cubic can follow

// An arc of a circle: it starts at centre + radius · x and turns about the unit normal.
struct kxArc {
  kxVector centre, x, normal;
  double radius = 0, angle = 0;
};

// The arc of less than half a turn whose standard cubic p is, within tol.
std::optional<kxArc> arcBez3(const kxVector* p, double tol);
// How far the inner points of a standard cubic lie from its ends, in radii; negative for a negative angle.
inline double arcLegBez3(double angle) { return 4.0 / 3 * std::tan(angle / 4); }
// How many equal standard cubics follow an arc of either sense within tol > 0; none needs to be shorter than
// an eighth of a turn. An angle that is not finite, or asks for more than a curve can hold, raises
// kxErrAssert.
int arcCountBez3(double radius, double angle, double tol);
