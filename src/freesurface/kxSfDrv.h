// What the evaluation of a free-form surface is asked for, and the differential geometry that all kinds
// share.
#pragma once

#include "foundation/kxVector.h"

// The outputs of PosDrv; null is not wanted.
struct kxSfDrv {
  kxVector *pos = nullptr, *du = nullptr, *dv = nullptr, *normal = nullptr;
  kxVector *duu = nullptr, *duv = nullptr, *dvu = nullptr, *dvv = nullptr;
  kxVector *normalDu = nullptr, *normalDv = nullptr;

  bool WantsNormal() const { return normal || normalDu || normalDv; }
  bool WantsSecond() const { return duu || duv || dvu || dvv || normalDu || normalDv; }
};

// A point of a surface with its derivatives up to the second.
struct kxSfJet {
  kxVector pos, du, dv, duu, duv, dvv;
};

// Writes the second derivatives, and by the Weingarten equations the derivatives of the unit normal: zero
// where normal is zero or the surface has no tangent plane. The jet's parameters run uRate and vRate times as
// fast as those of the outputs.
inline void kxWriteSecond(const kxSfJet& s, const kxVector& normal, double uRate, double vRate,
                          const kxSfDrv& out) {
  if (out.duu) *out.duu = uRate * uRate * s.duu;
  if (out.duv) *out.duv = uRate * vRate * s.duv;
  if (out.dvu) *out.dvu = uRate * vRate * s.duv;
  if (out.dvv) *out.dvv = vRate * vRate * s.dvv;
  if (!out.normalDu && !out.normalDv) return;

  const double e = s.du * s.du, f = s.du * s.dv, g = s.dv * s.dv, det = e * g - f * f;
  const auto change = [&](const kxVector& ofDu, const kxVector& ofDv) {
    const double a = normal * ofDu, b = normal * ofDv;
    return det > 0 ? (b * f - a * g) / det * s.du + (a * f - b * e) / det * s.dv : kxVector();
  };
  if (out.normalDu) *out.normalDu = uRate * change(s.duu, s.duv);
  if (out.normalDv) *out.normalDv = vRate * change(s.duv, s.dvv);
}
