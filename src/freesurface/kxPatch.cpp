// Evaluation of bicubic Bezier and Gregory patches.
#include "freesurface/kxPatch.h"

#include <algorithm>
#include <bit>

#include "foundation/kxEps.h"

namespace {

constexpr double linearTol = 1e-8;  // a patch this near to one that is linear in u or v is evaluated as such
constexpr double leastSine = 1e-6;  // of the angle between two short derivatives that still span a plane

// The Bernstein weights of one parameter, which serve all the cubics of an evaluation.
class Weights {
 public:
  explicit Weights(double t)
      : t_(t),
        cubic_{(1 - t) * (1 - t) * (1 - t), 3 * t * (1 - t) * (1 - t), 3 * t * t * (1 - t), t * t * t},
        slope_{3 * (1 - t) * (1 - t), 6 * t * (1 - t), 3 * t * t} {}

  // Of the cubic whose points, or one of whose coordinates, stand at p and each step further on.
  template <class T>
  T Pos(const T* p, int step = 1) const {
    return cubic_[0] * p[0] + cubic_[1] * p[step] + cubic_[2] * p[2 * step] + cubic_[3] * p[3 * step];
  }
  template <class T>
  T D1(const T* p, int step = 1) const {
    return slope_[0] * (p[step] - p[0]) + slope_[1] * (p[2 * step] - p[step]) +
           slope_[2] * (p[3 * step] - p[2 * step]);
  }
  template <class T>
  T D2(const T* p, int step = 1) const {
    const T middle = p[2 * step] - p[step];
    return 6 * (1 - t_) * (middle - (p[step] - p[0])) + 6 * t_ * ((p[3 * step] - p[2 * step]) - middle);
  }

 private:
  const double t_, cubic_[4], slope_[3];
};

// The blend by s of the cubics a and b at t, and its derivatives by t and s.
[[gnu::flatten]] void evalBez3Pair(const kxVector* a, const kxVector* b, double t, double s, double tRate,
                                   double sRate, kxVector* pos, kxVector* dt, kxVector* ds) {
  const Weights along(t);
  const kxVector first = along.Pos(a), last = along.Pos(b);
  if (pos) *pos = kxLerp(first, last, s);
  if (dt) *dt = tRate * kxLerp(along.D1(a), along.D1(b), s);
  if (ds) *ds = sRate * (last - first);
}

// What weigh makes of each of the four columns. A row is taken as 12 numbers, which go two at a time.
template <class Weigh>
kxBez3 OfColumns(const kxPatch& patch, Weigh weigh) {
  std::array<double, 12> row;
  for (int k = 0; k < 12; ++k)
    row[k] = weigh(reinterpret_cast<const double*>(patch.points) + k, 3 * patch.stride);
  return std::bit_cast<kxBez3>(row);
}

// The bicubic of the 16 points with its derivatives up to the given order: the columns at v, then the cubics
// across them at u.
template <int order>
kxSfJet Bicubic(const kxPatch& patch, double u, double v) {
  const Weights atU(u), atV(v);
  kxSfJet s;
  const kxBez3 pos = OfColumns(patch, [&](const double* p, int step) { return atV.Pos(p, step); });
  s.pos = atU.Pos(pos.data());
  if constexpr (order >= 1) {
    const kxBez3 dv = OfColumns(patch, [&](const double* p, int step) { return atV.D1(p, step); });
    s.du = atU.D1(pos.data());
    s.dv = atU.Pos(dv.data());
    if constexpr (order >= 2) {
      const kxBez3 dvv = OfColumns(patch, [&](const double* p, int step) { return atV.D2(p, step); });
      s.duu = atU.D2(pos.data());
      s.duv = atU.D1(dv.data());
      s.dvv = atU.Pos(dvv.data());
    }
  }
  return s;
}

// A Gregory patch blends each inner point P with its extra X as (b P + a X) / (a + b), where a = u (1 - u)
// and b = v (1 - v). That is the bicubic plus w H: w = 9 a² b / (a + b), and H is the bilinear blend of the
// four X - P. At the corners the bicubic stands alone.
template <int order>
void AddTwistCorrection(const kxPatch& patch, double u, double v, kxSfJet* s) {
  const double a = u * (1 - u), b = v * (1 - v), sum = a + b;
  if (!(std::abs(sum) > kxCurEps().Eps0())) return;
  const auto offset = [&](int c, int r) { return patch.Extra(c, r) - patch.At(c, r); };
  const kxVector d[4] = {offset(1, 1), offset(2, 1), offset(1, 2), offset(2, 2)};
  const kxVector low = kxLerp(d[0], d[1], u), high = kxLerp(d[2], d[3], u), h = kxLerp(low, high, v);
  const double k = 9 / sum, w = k * a * a * b;
  s->pos += w * h;
  if constexpr (order >= 1) {
    const double au = 1 - 2 * u, bv = 1 - 2 * v, k2 = k / sum;
    const double wu = k2 * a * b * au * (a + 2 * b), wv = k2 * a * a * a * bv;
    const kxVector hu = kxLerp(d[1] - d[0], d[3] - d[2], v), hv = high - low;
    s->du += wu * h + w * hu;
    s->dv += wv * h + w * hv;
    if constexpr (order >= 2) {
      const double k3 = k2 / sum;
      s->duu += 2 * k3 * b * (au * au * b * b - a * sum * (a + 2 * b)) * h + 2 * wu * hu;
      s->dvv += -2 * k3 * a * a * a * (bv * bv + sum) * h + 2 * wv * hv;
      s->duv += k3 * a * a * (a + 3 * b) * au * bv * h + wu * hv + wv * hu + w * (d[0] - d[1] - d[2] + d[3]);
    }
  }
}

// The normal at a point of a side that is collapsed to it, from the neighbouring row or column; zero when
// there is no such side.
[[gnu::noinline]] kxVector degenEdgeNormal(const kxPatch& patch, double u, double v, kxVector pos) {
  const kxEpsValues& eps = kxCurEps();
  for (const kxPrmType side : {kxPrmV0, kxPrmU1, kxPrmV1, kxPrmU0}) {
    const auto isHere = [&](const kxVector& p) { return p.IsSame(pos, eps.Eps1()); };
    if (!std::ranges::all_of(edgePoints(patch, side), isHere)) continue;
    const bool isRow = side >= kxPrmV0;
    const int k = side == kxPrmU0 || side == kxPrmV0 ? 1 : 2;
    kxVector next[4];
    for (int i = 0; i < 4; ++i) next[i] = isRow ? patch.Extra(i, k) : patch.At(k, i);
    kxVector beside, tangent;
    posDrvBez3(next, isRow ? u : v, &beside, &tangent, nullptr);
    const double sense = side == kxPrmV0 || side == kxPrmU1 ? 1 : -1;  // 1: it runs counter-clockwise
    return (sense * (tangent % (beside - pos))).Unit(eps.Eps1Sq());
  }
  return {};
}

// The normal of a patch that is small but regular; zero otherwise.
[[gnu::noinline]] kxVector SmallNormal(kxVector du, kxVector dv) {
  const double eps = kxCurEps().Eps1();
  return du.IsZero(eps) || dv.IsZero(eps) || du.IsPara(dv, leastSine) ? kxVector() : (du % dv).Unit(0);
}

// In one piece, so that its values stay in registers.
template <int order>
[[gnu::flatten]] void Evaluate(const kxPatch& patch, double u, double v, const kxSfDrv& out, double uRate,
                               double vRate) {
  kxSfJet s = Bicubic<order>(patch, u, v);
  if (patch.extras) AddTwistCorrection<order>(patch, u, v, &s);
  if (out.pos) *out.pos = s.pos;
  if constexpr (order >= 1) {
    if (out.du) *out.du = uRate * s.du;
    if (out.dv) *out.dv = vRate * s.dv;
    kxVector normal, atPole;
    if (out.WantsNormal()) {
      const kxVector cross = s.du % s.dv;
      if (const double area2 = cross.Length2(); area2 > kxCurEps().Eps1Sq()) [[likely]] {
        normal = 1 / std::sqrt(area2) * cross;
      } else if ((atPole = degenEdgeNormal(patch, u, v, s.pos)).IsZero(0)) {
        normal = SmallNormal(s.du, s.dv);
      }
      if (out.normal) *out.normal = normal + atPole;
    }
    if constexpr (order >= 2) kxWriteSecond(s, normal, uRate, vRate, out);
  }
}

}  // namespace

bool kxIsLinear(const kxPatch& patch, kxPrmType along, double tol) {
  for (int k = 0; k < 4; ++k) {
    if (!isLineBez3(patch.Line(along, k).data(), tol)) return false;
  }
  return true;
}

kxPatchType classifyPatch(const kxPatch& patch) {
  if (patch.extras) return kxPatchType::Gregory;
  if (kxIsLinear(patch, kxPrmV, linearTol)) return kxPatchType::LinearV;
  return kxIsLinear(patch, kxPrmU, linearTol) ? kxPatchType::LinearU : kxPatchType::Bicubic;
}

kxBez3 edgePoints(const kxPatch& patch, kxPrmType side) {
  kxAssert(side >= kxPrmU0 && side <= kxPrmV1);
  return patch.Line(side >= kxPrmV0 ? kxPrmU : kxPrmV, side == kxPrmU0 || side == kxPrmV0 ? 0 : 3);
}

void evalGreg3(const kxPatch& patch, kxPatchType type, double u, double v, const kxSfDrv& out, double uRate,
               double vRate) {
  if (out.WantsSecond()) return Evaluate<2>(patch, u, v, out, uRate, vRate);
  if (out.normal) return Evaluate<1>(patch, u, v, out, uRate, vRate);
  if (type >= kxPatchType::LinearV && u != 0 && u != 1 && v != 0 && v != 1) {
    if (type == kxPatchType::LinearV)
      return evalBez3Pair(patch.Row(0), patch.Row(3), u, v, uRate, vRate, out.pos, out.du, out.dv);
    return evalBez3Pair(patch.Line(kxPrmV, 0).data(), patch.Line(kxPrmV, 3).data(), v, u, vRate, uRate,
                        out.pos, out.dv, out.du);
  }
  if (out.du || out.dv) return Evaluate<1>(patch, u, v, out, uRate, vRate);
  Evaluate<0>(patch, u, v, out, uRate, vRate);
}
