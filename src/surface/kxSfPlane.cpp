#include "surface/kxSfPlane.h"

#include <algorithm>
#include <cmath>
#include <memory>

#include "curve/kxCvLine.h"
#include "foundation/kxBox.h"
#include "foundation/kxEps.h"
#include "foundation/kxMatrix.h"
#include "foundation/kxNear.h"
#include "foundation/kxStr.h"
#include "mesh/kxPolygon.h"

namespace {

// How u and v run over the rectangle for each XpType: along which local axis, and whether backwards.
struct Run {
  int axis;
  bool back;
};
constexpr Run runs[8][2] = {
    {{0, false}, {1, false}}, {{1, false}, {0, true}}, {{0, true}, {1, true}}, {{1, true}, {0, false}},
    {{1, false}, {0, false}}, {{0, false}, {1, true}}, {{1, true}, {0, true}}, {{0, true}, {1, false}},
};
const Run* Runs(kxXpType code) {
  kxAssert(static_cast<unsigned>(code) < 8);
  return runs[code];
}

kxXpType Toggled(kxXpType code, int bits) { return static_cast<kxXpType>(code ^ bits); }

// A unit vector across n: in the yz plane unless n runs along x.
kxVector Across(const kxVector& n) {
  const double eps = kxCurEps().Eps1();
  kxVector across = n % kxVector(1, 0, 0);
  if (across.IsZero(eps)) across = n % kxVector(0, 1, 0);
  return across.Unit(eps);
}

double Share(double part, double whole) { return whole != 0 ? part / whole : 0; }

// 0 for u, 1 for v.
int Index(kxPrmType direction) {
  kxAssert(direction == kxPrmU || direction == kxPrmV);
  return direction == kxPrmV;
}

}  // namespace

kxSfPlane::kxSfPlane(const kxVector& point, const kxVector& normal) : kxSfPlane() {
  const kxVector y = Across(normal);
  shape_.origin = point;
  shape_.axis[0] = y % normal;
  shape_.axis[1] = y;
  shape_.axis[2] = normal;
}

kxSfPlane::kxSfPlane(double su, double sv, const kxVector& origin, const kxVector& x, const kxVector& y,
                     const kxVector& z, double ua, double va, double ub, double vb)
    : kxSfPlane() {
  shape_.origin = origin;
  shape_.axis[0] = x;
  shape_.axis[1] = y;
  shape_.axis[2] = z;
  const double from[2] = {su * ua, sv * va}, to[2] = {su * ub, sv * vb};
  for (int i : {0, 1}) {
    shape_.min[i] = std::min(from[i], to[i]);
    shape_.len[i] = std::abs(to[i] - from[i]);
  }
  constexpr int codes[2][2] = {{0, 5}, {7, 2}};  // by the directions that run backwards
  shape_.xpType = static_cast<kxXpType>(codes[from[0] > to[0]][from[1] > to[1]]);
}

// The record: "plane  "; origin, x, y, z; umin, vmin, ulen, vlen; XpType.
kxSfPlane::kxSfPlane(kxBool asText, const char* buf, int len, int* used) : kxSfPlane() {
  shape_ = {{}, {{}, {}, {}}, {0, 0}, {0, 0}, kxXpType(0)};
  kxStrReader in(asText, buf, len);
  in.Tag("plane  ");
  in.Vector(shape_.origin);
  for (kxVector& axis : shape_.axis) in.Vector(axis);
  for (double& min : shape_.min) in.Double(min);
  for (double& extent : shape_.len) in.Double(extent);
  in.Int(shape_.xpType);
  if (static_cast<unsigned>(shape_.xpType) >= 8) kxErrInvFormat().Throw(__FILE__, __LINE__);
  *used = in.Used();
}

char* kxSfPlane::Encode(kxBool asText, int* len) const {
  kxStrWriter out(asText);
  out.Sep("\t").Tag("plane  ").Sep("\n").Vector(shape_.origin);
  for (const kxVector& axis : shape_.axis) out.Sep("\n").Vector(axis);
  out.Sep("\n");
  for (double min : shape_.min) out.Double(min);
  for (double extent : shape_.len) out.Double(extent);
  out.Sep("\n").Int(shape_.xpType);
  return out.Release(len);
}

int kxSfPlane::MaxLen(kxBool) const { return 536; }

kxStat kxSfPlane::IsValid() const {
  if (const kxStat stat = kxSfData::IsValid()) return stat;
  const kxEpsValues& eps = kxCurEps();
  const auto& [x, y, z] = shape_.axis;
  const bool isFrame = std::all_of(shape_.axis, shape_.axis + 3, [&eps](const kxVector& axis) {
    return eps.IsSame(axis.Length(), 1, eps.Eps0());
  });
  return isFrame && z.IsSame(x % y, eps.Eps0()) && shape_.len[0] > 0 && shape_.len[1] > 0 &&
                 static_cast<unsigned>(shape_.xpType) < 8 && SfType() == kxSfIsPlane
             ? kxStatOk
             : kxStatInvalid;
}

kxVector kxSfPlane::Deriv(int i) const {
  const Run run = Runs(shape_.xpType)[i];
  return (run.back ? -shape_.len[run.axis] : shape_.len[run.axis]) * shape_.axis[run.axis];
}

bool kxSfPlane::Params(const kxVector& d, bool inside, double* u, double* v) const {
  const Run* const run = Runs(shape_.xpType);
  const kxVector point = shape_.origin + d;
  const double rounding = inside ? kxRounding(point, kxCurEps().EpsMdl()) : 0;
  double param[2];
  for (int i : {0, 1}) {
    const int a = run[i].axis;
    const double along = d * shape_.axis[a] - shape_.min[a];
    double share = Share(along, shape_.len[a]);
    if (inside) {
      share = std::max(0.0, std::min(share, 1.0));
      if (!(std::abs(along - share * shape_.len[a]) <= rounding)) return false;
    }
    param[i] = run[i].back ? 1 - share : share;
  }
  if (u) *u = param[0];
  if (v) *v = param[1];
  return true;
}

kxVector kxSfPlane::PosPnt(double u, double v) const {
  const Run* const run = Runs(shape_.xpType);
  double share[2];
  share[run[0].axis] = run[0].back ? 1 - u : u;
  share[run[1].axis] = run[1].back ? 1 - v : v;
  return shape_.origin + (shape_.min[0] + share[0] * shape_.len[0]) * shape_.axis[0] +
         (shape_.min[1] + share[1] * shape_.len[1]) * shape_.axis[1];
}

kxBool kxSfPlane::PosDrv(double u, double v, kxVector* pos, kxVector* du, kxVector* dv, kxVector* normal,
                         kxVector* duu, kxVector* duv, kxVector* dvu, kxVector* dvv, kxVector* normalDu,
                         kxVector* normalDv) const {
  if (pos) *pos = PosPnt(u, v);
  if (du) *du = Deriv(0);
  if (dv) *dv = Deriv(1);
  if (normal) *normal = Normal();
  for (kxVector* none : {duu, duv, dvu, dvv, normalDu, normalDv}) {
    if (none) *none = kxVector();
  }
  return kxFalse;
}

kxBool kxSfPlane::CrvVec(double, double, kxVector* normal, kxVector* d1, kxVector* d2, double* k1,
                         double* k2) const {
  if (normal) *normal = Normal();
  if (k1) *k1 = 0;
  if (k2) *k2 = 0;
  if (d1 || d2) {
    const kxVector first = Across(shape_.axis[2]);
    if (d1) *d1 = first;
    if (d2) *d2 = first % shape_.axis[2];
  }
  return kxTrue;
}

kxBool kxSfPlane::ProjPnt(const kxVector& point, kxVector* foot, double* u, double* v, double* dist,
                          kxBool inside, double maxDist, kxBool, double, double) const {
  const kxVector d = point - shape_.origin;
  const double height = d * shape_.axis[2];
  if (maxDist > 0 && std::abs(height) > maxDist) return kxFalse;
  const kxVector below = point - height * shape_.axis[2];
  if (foot) *foot = below;
  if (dist) *dist = std::abs(height);
  double at[2];
  if (!Params(d, inside, &at[0], &at[1])) return kxFalse;
  if (u) *u = at[0];
  if (v) *v = at[1];
  // What a file has moved beyond the border has its foot there.
  if (const kxVector border = PosPnt(at[0], at[1]); inside && !border.IsSame(below, kxCurEps().Eps1())) {
    if (foot) *foot = border;
    if (dist) *dist = (border - point).Length();
  }
  return kxTrue;
}

kxIntStat kxSfPlane::PrmPnt(const kxVector& point, kxVector* foot, double* u, double* v) const {
  const kxVector d = point - shape_.origin;
  const double height = d * shape_.axis[2];
  if (foot) *foot = point - height * shape_.axis[2];
  Params(d, false, u, v);
  const int side = kxCurEps().Compare(height, 0, -1);
  return side > 0 ? kxIntNone : side < 0 ? kxIntBelow : kxIntSame;
}

kxIntStat kxSfPlane::IntLine(const kxCvLine& line, kxVector* point, double* u, double* v, double* t) const {
  return line.IntPlane(*this, point, t, u, v);
}

kxIntStat kxSfPlane::IntPlane(const kxSfPlane& other, kxCvLine* line) const {
  const kxVector &n = shape_.axis[2], &m = other.shape_.axis[2];
  const double height = (other.shape_.origin - shape_.origin) * n;
  const kxVector direction = (n % m).Unit(kxCurEps().Eps0());
  if (direction.IsZero(0)) return kxCurEps().IsZero(height, -1) ? kxIntSame : kxIntNone;
  if (line) {
    const kxVector down = direction % m;  // in the other plane, towards this one
    const kxVector start = other.shape_.origin - height / (down * n) * down;
    *line = kxCvLine(start, start + direction, kxSpModel);
  }
  return kxIntPoint;
}

void kxSfPlane::GridPnt(kxTsType, int, int* nu, int* nv, kxArray<kxVector>* params, kxArray<kxVector>* points,
                        kxArray<kxVector>* normals, double) const {
  static constexpr kxVector corners[4] = {{0, 0, 0}, {1, 0, 0}, {0, 1, 0}, {1, 1, 0}};
  if (nu) *nu = 2;
  if (nv) *nv = 2;
  for (kxArray<kxVector>* array : {params, points, normals}) {
    if (array) *array = kxArray<kxVector>(corners, 4, 0);
  }
  if (points) {
    for (kxVector& p : *points) p = PosPnt(p.X(), p.Y());
  }
  if (normals) std::fill(normals->begin(), normals->end(), Normal());
}

kxPolygon kxSfPlane::Polygon(kxTsType type, kxBool withNormals, int n, double tol) const {
  static constexpr int triangles[] = {0, 1, 3, -1, 0, 3, 2, -1};
  kxAssert(n >= 1);
  kxPolygon mesh;
  GridPnt(type, n, nullptr, nullptr, nullptr, &mesh.GetPnt_(), withNormals ? &mesh.GetNorm_() : nullptr, tol);
  mesh.GetIdx_() = kxIntAry(triangles, 8, 0);
  return mesh;
}

double kxSfPlane::Area(double ua, double va, double ub, double vb) const {
  return (ub - ua) * shape_.len[0] * (vb - va) * shape_.len[1];
}

kxBox kxSfPlane::BndBox(double tol) const {
  kxBox box(PosPnt(0, 0), PosPnt(1, 1), kxSpModel, tol);
  return box.Resize(PosPnt(1, 0)).Resize(PosPnt(0, 1));
}

kxBool kxSfPlane::IsPlane(kxVector* point, kxVector* du, kxVector* dv, kxVector* normal, double* uLen,
                          double* vLen, double) const {
  const Run* const run = Runs(shape_.xpType);
  const auto direction = [&](int i) {
    const kxVector& axis = shape_.axis[run[i].axis];
    return run[i].back ? -axis : axis;
  };
  if (point) *point = PosPnt(0, 0);
  if (du) *du = direction(0);
  if (dv) *dv = direction(1);
  if (normal) *normal = Normal();
  if (uLen) *uLen = shape_.len[run[0].axis];
  if (vLen) *vLen = shape_.len[run[1].axis];
  return kxTrue;
}

kxCvData* kxSfPlane::IsoPrm(kxPrmType type, double value) const {
  return Index(type) == 0 ? new kxCvLine(PosPnt(value, 0), PosPnt(value, 1), kxSpModel)
                          : new kxCvLine(PosPnt(0, value), PosPnt(1, value), kxSpModel);
}

kxBool kxSfPlane::IsTabul(kxCvData** profile, kxVector* direction, kxPrmType* along, double) const {
  if (profile) *profile = IsoPrm(kxPrmV, 0);
  if (direction) *direction = PosPnt(0, 1) - PosPnt(0, 0);
  if (along) *along = kxPrmU;
  return kxTrue;
}

kxBool kxSfPlane::IsRuled(kxCvData** first, kxCvData** second, kxPrmType* along, double) const {
  std::unique_ptr<kxCvData> start(first ? IsoPrm(kxPrmV, 0) : nullptr);
  if (second) *second = IsoPrm(kxPrmV, 1);
  if (first) *first = start.release();
  if (along) *along = kxPrmU;
  return kxTrue;
}

kxBool kxSfPlane::IsSame(const kxSfData* other, double tol) const {
  if (other->SfType() != kxSfIsPlane) return kxFalse;
  const Shape &a = shape_, &b = static_cast<const kxSfPlane*>(other)->shape_;
  const kxEpsValues& eps = kxCurEps();
  tol = UseTol(tol);
  if (a.xpType != b.xpType || !a.origin.IsSame(b.origin, tol)) return kxFalse;
  for (int i : {0, 1}) {
    if (!eps.IsSame(a.min[i], b.min[i], tol) || !eps.IsSame(a.len[i], b.len[i], tol)) return kxFalse;
  }
  return std::equal(a.axis, a.axis + 3, b.axis,
                    [&eps](const kxVector& v, const kxVector& w) { return v.IsSame(w, eps.Eps0()); });
}

double kxSfPlane::PrmLen(kxPrmType direction) const { return shape_.len[Index(direction)]; }
double kxSfPlane::PrmMin(kxPrmType direction) const {
  const int i = Index(direction);
  return Share(shape_.min[i], shape_.len[i]);
}
double kxSfPlane::PrmMax(kxPrmType direction) const { return PrmMin(direction) + 1; }

kxSfPlane& kxSfPlane::Move(const kxVector& d) {
  shape_.origin += d;
  return *this;
}

kxSfPlane& kxSfPlane::Rotate(const kxVector& point, const kxVector& axis, double angle) {
  shape_.origin.Rotate(point, axis, angle);
  for (kxVector& local : shape_.axis) local.Rotate(axis, angle);
  return *this;
}

kxSfPlane& kxSfPlane::Scale(const kxVector& centre, double factor) {
  kxAssert(factor != 0);
  shape_.origin.Scale(centre, factor);
  for (int i : {0, 1}) {
    if (factor < 0) shape_.min[i] += shape_.len[i];  // the rectangle turns over to the other side
    shape_.min[i] *= factor;
    shape_.len[i] *= std::abs(factor);
  }
  if (factor < 0) shape_.xpType = Toggled(shape_.xpType, 2);
  return *this;
}

kxSfPlane& kxSfPlane::Mirror(const kxVector& point, const kxVector& normal) {
  shape_.origin.Mirror(point, normal);
  for (kxVector& axis : shape_.axis) axis.Mirror(normal);
  shape_.axis[2] = -shape_.axis[2];  // keeps the frame right-handed
  return *this;
}

kxSfPlane& kxSfPlane::Trans(const kxMatrix& m) {
  kxVector scale(1, 1, 1);
  if (!m.F()) {
    const kxEpsValues& eps = kxCurEps();
    const double eps0 = eps.Eps0();
    kxVector angles, move;
    const bool isUniform = m.Divide(&scale, &angles, &move, nullptr, eps.Eps1(), eps0) &&  //
                           scale.X() > eps0 && scale.Y() > eps0 && scale.Z() > eps0 &&
                           eps.IsSame(scale.X(), scale.Y(), eps0) && eps.IsSame(scale.Y(), scale.Z(), eps0) &&
                           eps.IsSame(scale.Z(), scale.X(), eps0);
    if (!isUniform) kxErrInvSfType().Throw(__FILE__, __LINE__);
  }
  shape_.origin *= m;
  for (kxVector& axis : shape_.axis)
    axis = kxVector(axis.X() / scale.X(), axis.Y() / scale.Y(), axis.Z() / scale.Z()) % m;
  const double factor = (scale.X() + scale.Y() + scale.Z()) / 3;
  for (int i : {0, 1}) {
    shape_.min[i] *= factor;
    shape_.len[i] *= factor;
  }
  return *this;
}

kxSfPlane& kxSfPlane::Reverse() {
  shape_.xpType = Toggled(shape_.xpType, 4);
  return *this;
}

kxSfPlane& kxSfPlane::RotPrm(int code) {
  kxAssert(code >= -3 && code <= 3);
  shape_.xpType = static_cast<kxXpType>((shape_.xpType & ~3) | ((shape_.xpType + code) & 3));
  return *this;
}
