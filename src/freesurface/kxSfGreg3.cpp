// Single Gregory and bicubic patches. The record, in text with a TAB before it:
//
//   greg3 = "greg3  " row:vector[4] row row row extras:vector[4] bicubic:int
//
// A bicubic patch writes its inner points as the extras.
#include "freesurface/kxSfGreg3.h"

#include <algorithm>

#include "element/kxAtData.h"
#include "element/kxWorld.h"
#include "foundation/kxBox.h"
#include "foundation/kxStr.h"
#include "freecurve/kxCvBez3.h"
#include "mesh/kxPolygon.h"

namespace {

constexpr int netSize = 16, fullSize = 20;
constexpr int innerPoints[] = {5, 6, 9, 10};  // beside which the extras lie
constexpr int longestRecord = 1944;

bool HasOwnExtras(const kxPatch& patch) {
  return std::ranges::any_of(
      innerPoints, [&](int k) { return !patch.Extra(k % 4, k / 4).IsSame(patch.At(k % 4, k / 4), 0); });
}

// The one normal for a side that is collapsed to a point: that of the plane between the two sides that meet
// there. Zero for another side.
kxVector ApexNormal(const kxPatch& patch, kxPrmType side) {
  const kxEpsValues& eps = kxCurEps();
  const kxBez3 edge = edgePoints(patch, side);
  if (!edge[0].IsSame(edge[3], eps.Eps1()) || !edge[0].IsSame(edge[1], eps.Eps1()) ||
      !edge[3].IsSame(edge[2], eps.Eps1()))
    return {};
  const kxBez3 next =
      patch.Line(side >= kxPrmV0 ? kxPrmU : kxPrmV, side == kxPrmU0 || side == kxPrmV0 ? 1 : 2);
  const kxVector normal = ((next[3] - edge[3]) % (next[0] - edge[0])).Unit(eps.Eps1Sq());
  return side == kxPrmV0 || side == kxPrmU1 ? normal : -normal;
}

}  // namespace

kxSfGreg3::kxSfGreg3(const kxPatch& patch) : kxSfCubic(kxSfIsGregory) {
  Take({patch.points, patch.stride, HasOwnExtras(patch) ? patch.extras : nullptr});
}

void kxSfGreg3::Take(const kxPatch& patch) {
  kxList<kxVector> points(patch.extras ? fullSize : netSize);
  for (int r = 0; r < 4; ++r) std::copy_n(patch.Row(r), 4, &points[4 * r]);
  if (patch.extras) std::copy_n(patch.extras, 4, &points[netSize]);
  SetNet(4, 4, std::move(points));
}

kxSfGreg3::kxSfGreg3(kxBool asText, const char* buf, int len, int* used) : kxSfCubic(kxSfIsGregory) {
  *used = 0;
  kxStrReader in(asText, buf, len);
  kxVector points[fullSize];
  int bicubic = 0;
  in.Tag("greg3  ");
  in.Get(kxStrVector, fullSize, points);
  if (!in.Int(bicubic)) return;
  Take({points, 4, bicubic ? nullptr : points + netSize});
  *used = in.Used();
}

char* kxSfGreg3::Encode(kxBool asText, int* len) const {
  const kxArray<kxVector> points = CtlPnt();
  kxStrWriter out(asText);
  out.Sep("\t").Tag("greg3  ").Sep("\n");
  for (int k = 0; k < fullSize; k += 4) out.Put(kxStrVector, 4, &points[k]);
  return out.Sep("\n").Int(!HasExtras()).Release(len);
}

int kxSfGreg3::MaxLen(kxBool) const { return longestRecord; }

kxBool kxSfGreg3::PosDrv(double u, double v, kxVector* pos, kxVector* du, kxVector* dv, kxVector* normal,
                         kxVector* duu, kxVector* duv, kxVector* dvu, kxVector* dvv, kxVector* normalDu,
                         kxVector* normalDv) const {
  if (TstRvl()) return RevolPosDrv(u, v, pos, du, dv, normal, duu, duv, dvu, dvv, normalDu, normalDv);
  if (type_ == kxPatchType::Unknown) type_ = classifyPatch(Patch(0, 0));
  evalGreg3(Patch(0, 0), type_, u, v, {pos, du, dv, normal, duu, duv, dvu, dvv, normalDu, normalDv});
  return kxFalse;
}

// What the extras add to a derivative is at most these times their longest distance from their inner points.
// Beside the corners the second ones change at once.
kxSfBend kxSfGreg3::PieceBend(int i, int j) const {
  constexpr double u = 1, v = 2.25, uu = 18, uv = 9, vv = 32;
  kxSfBend bend = kxSfNet::PieceBend(i, j);
  double offset2 = 0;
  for (const int k : innerPoints)
    offset2 = std::max(offset2, (Patch(0, 0).Extra(k % 4, k / 4) - ctlPnts_[k]).Length2());
  const double offset = std::sqrt(offset2);
  bend.speeds[0].Resize(offset * u);
  bend.speeds[1].Resize(offset * v);
  bend.uu += offset * uu;
  bend.uv += offset * uv;
  bend.vv += offset * vv;
  bend.jump = 2 * offset * vv;
  return bend;
}

kxBool kxSfGreg3::ProjPnt(const kxVector& point, kxVector* foot, double* u, double* v, double* dist,
                          kxBool inside, double maxDist, kxBool useStart, double uStart,
                          double vStart) const {
  return TstRvl() ? RevolProjPnt(point, foot, u, v, dist, inside, maxDist, useStart, uStart, vStart)
                  : ProjPntNoSegment(point, foot, u, v, dist, inside, maxDist, useStart, uStart, vStart);
}

kxPolygon kxSfGreg3::Polygon(kxTsType type, kxBool withNormals, int n, double tol) const {
  int nu, nv;
  kxPolygon mesh = PolygonMain(type, withNormals, n, std::max(kxCurEps().Tol1(), tol), &nu, &nv);
  if (!withNormals) return mesh;

  struct Border {
    kxPrmType side;
    double u, v;  // its middle
    int first, step, count;
  };
  const Border borders[] = {{kxPrmV0, 0.5, 0, 0, 1, nu},
                            {kxPrmU1, 1, 0.5, nu - 1, nu, nv},
                            {kxPrmV1, 0.5, 1, (nv - 1) * nu, 1, nu},
                            {kxPrmU0, 0, 0.5, 0, nu, nv}};
  for (const Border& border : borders) {
    const kxVector apex = ApexNormal(Patch(0, 0), border.side);
    kxVector middle;
    PosDrv(border.u, border.v, nullptr, nullptr, nullptr, &middle);
    if (!(apex * middle > 0)) continue;  // no apex, or a fan of half a turn or more
    for (int k = 0; k < border.count; ++k) mesh.GetNorm_()[border.first + k * border.step] = apex;
  }
  return mesh;
}

kxBox kxSfGreg3::BndBox(double tol) const {
  if (!kx_World || !kx_World->GetMode(kxWldKeepBoxes)) {
    DropBox();
    return kxSfNet::BndBox(tol);
  }
  if (const kxPtr<kxAtData> kept = TstWork(gr3bit) ? GetAttr(gr3box) : nullptr) {
    kxAssert(kept->AtClass() == kxAtVectors && kept->AtSize() == 2);
    const kxVector* const corners = static_cast<const kxVector*>(kept->AtData());
    return kxBox(corners[0], corners[1], kxSpModel, tol);
  }
  const kxBox box = kxSfNet::BndBox(tol);
  const kxVector corners[] = {box.MinPnt(), box.MaxPnt()};
  const kxPtr<kxAtData> kept = new kxAtVector(gr3box);
  kept->SetData(corners, 2);
  kxSfGreg3* const self = const_cast<kxSfGreg3*>(this);
  self->SetAttr(kept, 0);
  self->SetWork(gr3bit);
  return box;
}

void kxSfGreg3::DropBox() const {
  if (!TstWork(gr3bit)) return;
  kxSfGreg3* const self = const_cast<kxSfGreg3*>(this);
  self->ClrWork(gr3bit);
  self->DelAttr(gr3box, 0);
}

kxBndStat kxSfGreg3::BndStat(kxPrmType side, double tol) const {
  return IsDegen(side, nullptr, tol) ? kxBndPole : kxBndOpen;
}

kxBool kxSfGreg3::IsDegen(kxPrmType side, kxVector* point, double tol) const {
  const kxBez3 edge = edgePoints(Patch(0, 0), side);
  if (!isDegenBez3(edge.data(), UseTol(tol))) return kxFalse;
  if (point) *point = midPntBez3(edge.data());
  return kxTrue;
}

kxBool kxSfGreg3::IsSame(const kxSfData* other, double tol) const {
  if (!other) kxErrNoMemory().Throw(__FILE__, __LINE__);
  return other->SfType() == kxSfIsGregory && HasSamePatches(*static_cast<const kxSfGreg3*>(other), tol);
}

kxCvData* kxSfGreg3::IsoPrm(kxPrmType type, double value) const {
  if (value != 0 && value != 1) kxErrInvSfType().Throw(__FILE__, __LINE__);
  kxAssert(type == kxPrmU || type == kxPrmV);
  auto curve =
      std::make_unique<kxCvBez3>(Patch(0, 0).Line(kxAcross(type), value == 0 ? 0 : 3).data(), kxSpModel);
  if (TstRvl()) RevolIsoPrm(type, value, curve.get());
  return curve.release();
}

kxVector kxSfGreg3::CtlPnt(int i, int j, kxPrmType direction) const {
  const kxVector point = kxSfNet::CtlPnt(i, j, direction);
  return direction == kxPrmV ? Patch(0, 0).Extra(i, j) : point;
}

kxArray<kxVector> kxSfGreg3::CtlPnt() const {
  kxArray<kxVector> points(fullSize);
  kxVector* extra = std::copy_n(ctlPnts_.data(), netSize, points.Data());
  for (const int k : innerPoints) *extra++ = Patch(0, 0).Extra(k % 4, k / 4);
  return points;
}

// The extras turn as a net of their own. Where u and v are exchanged, so are their part and that of the inner
// points.
void kxSfGreg3::Turn(const kxNetTurn& turn) {
  TurnNet(turn);
  if (!HasExtras()) return;
  kxVector extras[4];
  turn.Apply(&ctlPnts_[netSize], 2, 2, extras);
  for (int k = 0; k < 4; ++k) {
    ctlPnts_[netSize + k] = turn.exchanges ? std::exchange(ctlPnts_[innerPoints[k]], extras[k]) : extras[k];
  }
}

void kxSfGreg3::Changed() {
  kxSfCubic::Changed();
  type_ = kxPatchType::Unknown;
  DropBox();
}
