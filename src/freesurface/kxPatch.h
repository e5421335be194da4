// The arithmetic of one bicubic Bezier or Gregory patch, on control points that lie elsewhere.
#pragma once

#include <cstdint>

#include "freecurve/kxBezier.h"
#include "freesurface/kxSfDrv.h"

// The point table of a patch. A Gregory patch has an extra point beside each inner one: the inner points give
// the tangents across the sides u = 0 and u = 1, the extras those across v = 0 and v = 1.
//
//   v   03  13      23      33
//   ^   02  12, X2  22, X3  32
//   |   01  11, X0  21, X1  31
//   |   00  10      20      30   -> u
struct kxPatch {
  const kxVector* points;
  int stride = 4;                    // from one row to the next
  const kxVector* extras = nullptr;  // null: bicubic

  const kxVector* Row(int r) const { return points + r * stride; }
  const kxVector& At(int c, int r) const { return Row(r)[c]; }
  // The same, but the extra where there is one.
  const kxVector& Extra(int c, int r) const {
    return extras && c % 3 && r % 3 ? extras[c - 1 + 2 * (r - 1)] : At(c, r);
  }
  // Row k, which runs along u, or column k.
  kxBez3 Line(kxPrmType along, int k) const {
    if (along == kxPrmU) return {At(0, k), At(1, k), At(2, k), At(3, k)};
    return {At(k, 0), At(k, 1), At(k, 2), At(k, 3)};
  }
};

// How a patch is evaluated. One that is linear in a parameter is two cubics and their blend.
enum class kxPatchType : std::uint8_t { Unknown, Gregory, Bicubic, LinearV, LinearU };

kxPatchType classifyPatch(const kxPatch& patch);

// The patch at (u, v), also outside the unit square. The normal is zero where none can be formed; on a side
// that is one point it is the limit from within. The patch's parameters run uRate and vRate times as fast as
// those by which the derivatives are wanted.
void evalGreg3(const kxPatch& patch, kxPatchType type, double u, double v, const kxSfDrv& out,
               double uRate = 1, double vRate = 1);

// The control points of a side, in the order of the parameter.
kxBez3 edgePoints(const kxPatch& patch, kxPrmType side);

// Whether the four rows, or columns, are straight and evenly spaced within tol.
bool kxIsLinear(const kxPatch& patch, kxPrmType along, double tol);

// The other direction of the unit square.
constexpr kxPrmType kxAcross(kxPrmType direction) { return direction == kxPrmU ? kxPrmV : kxPrmU; }

// The standard cubic of the arc that a point runs through when it is turned about an axis with a unit
// direction. It serves any number of points.
class kxCubicTurn {
 public:
  kxCubicTurn(const kxVector& origin, const kxVector& axis, double from, double to)
      : origin_(origin),
        axis_(axis),
        leg_(arcLegBez3(to - from)),
        cos_{std::cos(from), std::cos(to)},
        sin_{std::sin(from), std::sin(to)} {}

  kxBez3 Of(const kxVector& p) const {
    const kxVector around = axis_ % (p - origin_), out = around % axis_;
    const auto pos = [&](int end) { return p + ((cos_[end] - 1) * out + sin_[end] * around); };
    const auto leg = [&](int end) { return leg_ * (cos_[end] * around - sin_[end] * out); };
    return {pos(0), pos(0) + leg(0), pos(1) - leg(1), pos(1)};
  }

 private:
  kxVector origin_, axis_;
  double leg_, cos_[2], sin_[2];
};
