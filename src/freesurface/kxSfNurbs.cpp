// Non-rational B-spline surfaces. The record, in text with a TAB before it:
//
//   sfnurbs = "sfnurbs" uKnots:knots vKnots:knots points:double[3 nu nv]    v running fastest
//
// QyKnotVector has the form of the knots.
#include "freesurface/kxSfNurbs.h"

#include <algorithm>
#include <limits>

#include "foundation/kxBox.h"
#include "foundation/kxKnot.h"
#include "foundation/kxNear.h"
#include "foundation/kxStr.h"
#include "freecurve/kxCvNurbs.h"
#include "freecurve/kxDeBoor.h"
#include "freesurface/kxPatch.h"

namespace {

constexpr double vanishing2 = 1e-12;  // a derivative whose square is smaller counts as none
constexpr double coarseFactor = 10;   // on the tolerance of the sampling type kxTsTwoGrid
// Up to this sum of the two degrees a pair of spans is kept as a polynomial. That loses a decimal digit for
// every five more.
constexpr int polynomDegrees = 24;

QyKnotVector FromSequence(int degree, int count, const double* sequence, double tol) {
  const std::int64_t size = std::int64_t{count} + degree + 1;
  return QyKnotVector(degree, count, static_cast<int>(size), sequence, tol);
}

QyKnotVector OneSpan(int order) { return {order - 1, {0, 1}, kxList<short>(2, static_cast<short>(order))}; }

// A polynomial in x and y with its derivatives up to the given order: Horner's scheme in y over rows in x.
template <int order>
inline kxSfJet Horner(const kxVector* coefs, int xDegree, int yDegree, double x, double y) {
  const kxJet<kxVector> top = kxHorner<order>(coefs + (xDegree + 1) * yDegree, xDegree, x);
  kxSfJet s = {top.value, top.d1, {}, top.d2, {}, {}};
  for (int b = yDegree - 1; b >= 0; --b) {
    const kxJet<kxVector> row = kxHorner<order>(coefs + (xDegree + 1) * b, xDegree, x);
    if constexpr (order >= 2) {
      s.dvv = s.dvv * y + 2 * s.dv;
      s.duv = s.duv * y + s.du;
      s.duu = s.duu * y + row.d2;
    }
    if constexpr (order >= 1) {
      s.dv = s.dv * y + s.pos;
      s.du = s.du * y + row.d1;
    }
    s.pos = s.pos * y + row.value;
  }
  return s;
}

using Basis = std::array<kxJet<double>, QyKnotVector::maxDegree + 1>;

// The basis functions of a span at the offset dt from its start, by the recursion of Cox and de Boor.
Basis BasisAt(const QyKnotVector& knots, int span, double dt) {
  const int p = knots.Degree();
  double around[2 * QyKnotVector::maxDegree];
  knots.SpanKnots(span, around);
  const double start = around[p - 1];
  Basis basis = {{{1}}};
  for (int level = 1; level <= p; ++level) {
    for (int j = level - 1; j >= 0; --j) {
      const double low = around[p - level + j] - start, high = around[p + j] - start;
      const double value = basis[j].value / (high - low), slope = basis[j].d1 / (high - low);
      basis[j + 1].value += (dt - low) * value;
      basis[j + 1].d1 += level * value;
      basis[j + 1].d2 += level * slope;
      basis[j] = {(high - dt) * value, -level * value, -level * slope};
    }
  }
  return basis;
}

// Writes what is wanted up to the first derivatives; true when the surface is degenerate there. Otherwise a
// normal that is wanted in any way goes to unitNormal too.
inline bool WriteFirst(const kxSfJet& s, const kxSfDrv& out, kxVector* unitNormal) {
  if (out.pos) *out.pos = s.pos;
  if (out.du) *out.du = s.du;
  if (out.dv) *out.dv = s.dv;
  const double e = s.du.Length2(), g = s.dv.Length2();
  if (!out.WantsNormal()) return (out.du && e < vanishing2) || (out.dv && g < vanishing2);
  const kxVector cross = s.du % s.dv;
  const double area2 = cross.Length2();
  if (!(e >= vanishing2 && g >= vanishing2 && area2 >= (e + 1 + g) * vanishing2)) return true;
  *unitNormal = 1 / std::sqrt(area2) * cross;
  if (out.normal) *out.normal = *unitNormal;
  return false;
}

}  // namespace

kxSfNurbs::kxSfNurbs(int uDegree, int vDegree, int uCount, int vCount, const double* uKnots,
                     const double* vKnots, const kxVector* points, double tol)
    : kxSfNet(kxSfIsNurbs) {
  kxAssert(uKnots && vKnots && points);
  tol = std::max(kxCurEps().Eps0(), tol);
  QyKnotVector u = FromSequence(uDegree, uCount, uKnots, tol), v = FromSequence(vDegree, vCount, vKnots, tol);
  Take({points, points + uCount * vCount}, std::move(u), std::move(v), tol);
}

kxSfNurbs::kxSfNurbs(kxList<kxVector> points, QyKnotVector uKnots, QyKnotVector vKnots, double tol)
    : kxSfNet(kxSfIsNurbs) {
  Take(std::move(points), std::move(uKnots), std::move(vKnots), std::max(kxCurEps().Eps0(), tol));
}

void kxSfNurbs::Take(kxList<kxVector> points, QyKnotVector uKnots, QyKnotVector vKnots, double tol) {
  kxAssert(std::ssize(points) == uKnots.CtlNum() * vKnots.CtlNum());
  SetNet(uKnots.CtlNum(), vKnots.CtlNum(), std::move(points));
  knots_.reserve(2);
  knots_.push_back(std::move(uKnots));
  knots_.push_back(std::move(vKnots));
  for (QyKnotVector& knots : knots_) knots.Reparam(0, 1);
  tolerance_ = tol;
  polynoms_.resize(Pieces());
}

kxSfNurbs::kxSfNurbs(kxBool asText, const char* buf, int len, int* used) : kxSfNet(kxSfIsNurbs) {
  *used = 0;
  kxStrReader in(asText, buf, len);
  in.Tag("sfnurbs");
  std::optional<QyKnotVector> u = QyKnotVector::Read(in), v = QyKnotVector::Read(in);
  if (!u || !v) return;
  const int count = u->CtlNum() * v->CtlNum();
  if (!in.Fits(count, kxStrVector)) return;
  kxList<kxVector> stored(count), points(count);
  if (!in.Get(kxStrDouble, 3 * count, stored.data())) return;
  exchange.Apply(stored.data(), v->CtlNum(), u->CtlNum(), points.data());
  Take(std::move(points), std::move(*u), std::move(*v), kxCurEps().Eps0());
  *used = in.Used();
}

char* kxSfNurbs::Encode(kxBool asText, int* len) const {
  kxList<kxVector> stored(ctlPnts_.size());
  exchange.Apply(ctlPnts_.data(), count_[0], count_[1], stored.data());
  kxStrWriter out(asText);
  out.Sep("\t").Tag("sfnurbs").Sep("\n");
  for (const QyKnotVector& knots : knots_) knots.Write(out);
  return out.Put(kxStrDouble, 3 * static_cast<int>(stored.size()), stored.data()).Sep("\n").Release(len);
}

int kxSfNurbs::MaxLen(kxBool) const {
  const std::int64_t len =
      72 + 48 * (knots_[0].KnotNum() + knots_[1].KnotNum() - 4 + 2 * std::ssize(ctlPnts_));
  if (len > std::numeric_limits<int>::max()) kxErrOverflow().Throw(__FILE__, __LINE__);
  return static_cast<int>(len);
}

kxStat kxSfNurbs::IsValid() const {
  if (const kxStat stat = kxSfData::IsValid()) return stat;
  return knots_.empty() || std::ranges::any_of(knots_, &QyKnotVector::HasFullMultKnot) ? kxStatInvalid
                                                                                       : kxStatOk;
}

// Evaluation.

// The control points that act on a pair of spans, weighted by the basis polynomials: first each row in u,
// then the rows in v.
void kxSfNurbs::UpdateOptimizationData(int i, int j) const {
  const std::span<const QyPolynom> uBasis = knots_[0].SpanBasis(i + 1), vBasis = knots_[1].SpanBasis(j + 1);
  const int columns = static_cast<int>(uBasis.size()), rows = static_cast<int>(vBasis.size());
  const int first = FirstCtl(0, i), firstRow = FirstCtl(1, j);
  const kxVector origin = At(first, firstRow);  // the weights sum to 1; far from (0, 0, 0) this saves digits
  kxList<kxVector> coefs(columns * rows);
  for (int r = 0; r < rows; ++r) {
    const kxVector* const row = &At(first, firstRow + r);
    for (int a = 0; a < columns; ++a) {
      kxVector sum;
      for (int c = 0; c < columns; ++c) sum += uBasis[c].Coefs()[a] * (row[c] - origin);
      for (int b = 0; b < rows; ++b) coefs[a + columns * b] += vBasis[r].Coefs()[b] * sum;
    }
  }
  coefs[0] += origin;
  polynoms_[i + knots_[0].SpanNum() * j] = std::move(coefs);
}

bool kxSfNurbs::HasPolynoms() const { return knots_[0].Degree() + knots_[1].Degree() <= polynomDegrees; }

const kxVector* kxSfNurbs::Polynom(int i, int j) const {
  const kxList<kxVector>& coefs = polynoms_[i + knots_[0].SpanNum() * j];
  if (coefs.empty()) [[unlikely]]
    UpdateOptimizationData(i, j);
  return coefs.data();
}

// The same sum at one place, for high degrees.
kxSfJet kxSfNurbs::SumOfBasis(int i, int j, double x, double y) const {
  const Basis uBasis = BasisAt(knots_[0], i + 1, x), vBasis = BasisAt(knots_[1], j + 1, y);
  const kxVector* const first = &At(FirstCtl(0, i), FirstCtl(1, j));
  kxSfJet s;
  for (int r = 0; r <= knots_[1].Degree(); ++r) {
    kxJet<kxVector> row;
    for (int c = 0; c <= knots_[0].Degree(); ++c) {
      const kxVector p = first[c + count_[0] * r] - *first;
      row = {row.value + uBasis[c].value * p, row.d1 + uBasis[c].d1 * p, row.d2 + uBasis[c].d2 * p};
    }
    const auto [value, d1, d2] = vBasis[r];
    s.pos += value * row.value;
    s.du += value * row.d1;
    s.dv += d1 * row.value;
    s.duu += value * row.d2;
    s.duv += d1 * row.d1;
    s.dvv += d2 * row.value;
  }
  s.pos += *first;
  return s;
}

// The surface over the spans i and j, counted from 0, at the offsets x and y from their start.
template <int order>
kxSfJet kxSfNurbs::Evaluate(int i, int j, double x, double y) const {
  if (!HasPolynoms()) return SumOfBasis(i, j, x, y);
  return Horner<order>(Polynom(i, j), knots_[0].Degree(), knots_[1].Degree(), x - Width(0, i) / 2,
                       y - Width(1, j) / 2);
}

// Along a column, the polynomials in x are the coefficients of one in y.
void kxSfNurbs::GridPos(std::span<const double> us, std::span<const double> vs, kxVector* points) const {
  if (!HasPolynoms()) return kxSfNet::GridPos(us, vs, points);
  struct Place {
    int span;
    double offset;  // from its middle
  };
  const auto find = [this](int d, double t) {
    Place place;
    knots_[d].FindSpan(t, place.offset, place.span);
    place.offset -= Width(d, --place.span) / 2;
    return place;
  };
  kxList<Place> rows(vs.size());
  for (std::size_t j = 0; j < vs.size(); ++j) rows[j] = find(1, vs[j]);

  const int p = knots_[0].Degree(), q = knots_[1].Degree();
  kxVector coefs[polynomDegrees];
  for (std::size_t i = 0; i < us.size(); ++i) {
    const Place column = find(0, us[i]);
    int span = -1;
    for (std::size_t j = 0; j < vs.size(); ++j) {
      if (rows[j].span != span) {
        span = rows[j].span;
        const kxVector* const polynom = Polynom(column.span, span);
        for (int b = 0; b <= q; ++b) coefs[b] = kxHorner<0>(polynom + (p + 1) * b, p, column.offset).value;
      }
      points[i + us.size() * j] = kxHorner<0>(coefs, q, rows[j].offset).value;
    }
  }
}

kxBool kxSfNurbs::PosDrv(double u, double v, kxVector* pos, kxVector* du, kxVector* dv, kxVector* normal,
                         kxVector* duu, kxVector* duv, kxVector* dvu, kxVector* dvv, kxVector* normalDu,
                         kxVector* normalDv) const {
  const kxSfDrv out = {pos, du, dv, normal, duu, duv, dvu, dvv, normalDu, normalDv};
  int uSpan, vSpan;
  double x, y;
  knots_[0].FindSpan(u, x, uSpan);
  knots_[1].FindSpan(v, y, vSpan);
  kxVector unitNormal;
  if (out.WantsSecond()) {
    const kxSfJet s = Evaluate<2>(uSpan - 1, vSpan - 1, x, y);
    const bool isDegenerate = WriteFirst(s, out, &unitNormal);
    kxWriteSecond(s, unitNormal, 1, 1, out);
    return isDegenerate;
  }
  if (du || dv || normal) return WriteFirst(Evaluate<1>(uSpan - 1, vSpan - 1, x, y), out, &unitNormal);
  if (pos) *pos = Evaluate<0>(uSpan - 1, vSpan - 1, x, y).pos;
  return kxFalse;
}

void kxSfNurbs::PiecePosDrv(int i, int j, double s, double t, kxVector* pos, kxVector* ds,
                            kxVector* dt) const {
  const double width = Width(0, i), height = Width(1, j);
  const kxSfJet jet =
      ds || dt ? Evaluate<1>(i, j, s * width, t * height) : Evaluate<0>(i, j, s * width, t * height);
  if (pos) *pos = jet.pos;
  if (ds) *ds = width * jet.du;
  if (dt) *dt = height * jet.dv;
}

// The hull of the control points reaches far beyond the piece; its polynomial bounds it closely.
kxBox kxSfNurbs::PieceBox(int i, int j) const {
  const kxList<kxVector>& coefs = polynoms_[i + knots_[0].SpanNum() * j];
  const int columns = knots_[0].Degree() + 1, rows = knots_[1].Degree() + 1;
  if (coefs.empty()) return BoxOf(FirstCtl(0, i), FirstCtl(1, j), columns, rows);
  kxVector size;
  double y = 1;
  for (int b = 0; b < rows; ++b, y *= Width(1, j) / 2) {
    double x = y;
    for (int a = 0; a < columns; ++a, x *= Width(0, i) / 2) {
      const kxVector& c = coefs[a + columns * b];
      if (a + b > 0) size += x * kxVector(std::abs(c.X()), std::abs(c.Y()), std::abs(c.Z()));
    }
  }
  return {coefs[0] - size, coefs[0] + size, kxSpModel, 0};
}

kxBool kxSfNurbs::ProjPnt(const kxVector& point, kxVector* foot, double* u, double* v, double* dist,
                          kxBool inside, double maxDist, kxBool useStart, double uStart,
                          double vStart) const {
  return Pieces() == 1 ? ProjPntNoSegment(point, foot, u, v, dist, inside, maxDist, useStart, uStart, vStart)
                       : ProjPntPieces(point, foot, u, v, dist, inside, maxDist, useStart, uStart, vStart);
}

void kxSfNurbs::GridPnt(kxTsType type, int n, int* nu, int* nv, kxArray<kxVector>* params,
                        kxArray<kxVector>* points, kxArray<kxVector>* normals, double tol) const {
  if (type == kxTsTwoGrid) tol = coarseFactor * std::max(kxCurEps().Tol1(), tol);
  if (type == kxTsTwo || type == kxTsFour || type == kxTsTwoGrid) type = kxTsFull;
  kxSfNet::GridPnt(type, n, nu, nv, params, points, normals, tol);
}

// Queries.

kxBox kxSfNurbs::BndBox(double tol) const { return kxSfNet::BndBox(std::max(kxCurEps().Eps1(), tol)); }

kxBndStat kxSfNurbs::BndStat(kxPrmType side, double tol) const {
  return kxSfNet::BndStat(side, std::max(kxCurEps().Eps1(), tol));
}

kxBool kxSfNurbs::IsDegen(kxPrmType side, kxVector* point, double tol) const {
  return kxSfNet::IsDegen(side, point, std::max(kxCurEps().Eps1(), tol));
}

kxBool kxSfNurbs::IsPlane(kxVector* point, kxVector* du, kxVector* dv, kxVector* normal, double* uLen,
                          double* vLen, double tol) const {
  const double eps = kxCurEps().Eps1();
  const std::optional<Rectangle> rectangle = FindRectangle(std::max(eps, tol));
  const auto isOnPlane = [&](const kxVector& p) {
    return std::abs((p - rectangle->origin) * rectangle->z) <= eps;
  };
  return rectangle && std::all_of(ctlPnts_.begin() + 1, ctlPnts_.end() - 1, isOnPlane) &&
         rectangle->Answer(point, du, dv, normal, uLen, vLen);
}

kxBool kxSfNurbs::IsRuled(kxCvData** first, kxCvData** second, kxPrmType* along, double) const {
  if (count_[0] != 2 && count_[1] != 2) return kxFalse;
  return AnswerRails(count_[1] == 2 ? kxPrmU : kxPrmV, false, first, second, along);
}

kxBool kxSfNurbs::IsTabul(kxCvData** profile, kxVector* direction, kxPrmType* along, double tol) const {
  kxPrmType rails;
  if (!IsRuled(nullptr, nullptr, &rails, tol)) return kxFalse;
  if (!(tol > 0)) tol = kxNear(kxSfNet::BndBox(0));
  const auto ruling = [&](int i) { return rails == kxPrmU ? At(i, 1) - At(i, 0) : At(1, i) - At(0, i); };
  for (int i = 1; i < count_[Index(rails)]; ++i) {
    if (!ruling(i).IsSame(ruling(0), tol)) return kxFalse;
  }
  AnswerRails(rails, false, profile, nullptr, along);
  if (direction) *direction = ruling(0);
  return kxTrue;
}

kxBool kxSfNurbs::IsSame(const kxSfData* other, double tol) const {
  if (!other) kxErrNoMemory().Throw(__FILE__, __LINE__);
  if (other->SfType() != kxSfIsNurbs) return kxFalse;
  const kxSfNurbs& that = *static_cast<const kxSfNurbs*>(other);
  return knots_[0].IsSame(&that.knots_[0]) && knots_[1].IsSame(&that.knots_[1]) &&
         HasSamePoints(that, std::min(tol, tolerance_));
}

kxCvData* kxSfNurbs::IsoPrm(kxPrmType type, double value) const {
  if ((type != kxPrmU && type != kxPrmV) || (value != 0 && value != 1))
    kxErrInvBasic().Throw(__FILE__, __LINE__);
  return Get_Boundary(value == 0 ? type : static_cast<kxPrmType>(type + 1), 0);
}

kxCvNurbs* kxSfNurbs::Get_Boundary(kxPrmType side, double) const {
  if (side < kxPrmU0 || side > kxPrmV1) return nullptr;
  const kxPrmType along = side < kxPrmV0 ? kxPrmV : kxPrmU;
  const int k = side == kxPrmU0 || side == kxPrmV0 ? 0 : CtlNum(kxAcross(along)) - 1;
  return new kxCvNurbs(Line(along, k), knots_[Index(along)], tolerance_, kxSpModel);
}

kxKnot kxSfNurbs::Knot(kxPrmType direction, int i) const {
  const QyKnotVector& knots = knots_[Index(direction)];
  return i >= 0 && i < knots.KnotNum() ? kxKnot(knots.Knots()[i], knots.Mults()[i]) : kxKnot();
}

// The points that act on the spans are clamped to them: in v, as rows, and exchanged the same way in u.
kxSfData* kxSfNurbs::Segment(int i, int j) const {
  if (i < 0 || i >= knots_[0].SpanNum() || j < 0 || j >= knots_[1].SpanNum()) return nullptr;
  return new kxSfNurbs(PiecePnts(i, j), OneSpan(knots_[0].Degree() + 1), OneSpan(knots_[1].Degree() + 1),
                       tolerance_);
}

kxList<double> kxSfNurbs::CtlSteps(int direction) const {
  const kxList<double> knots = knots_[direction].Sequence();
  const int p = knots_[direction].Degree();
  kxList<double> steps(count_[direction] - 1);
  for (int k = 0; k < std::ssize(steps); ++k) steps[k] = (knots[k + p + 1] - knots[k + 1]) / p;
  return steps;
}

kxList<kxVector> kxSfNurbs::PiecePnts(int i, int j) const {
  const int span[2] = {i, j}, order[2] = {knots_[0].Degree() + 1, knots_[1].Degree() + 1};
  kxList<kxVector> points(order[0] * order[1]), turned(points.size());
  for (int r = 0; r < order[1]; ++r)
    std::copy_n(&At(FirstCtl(0, i), FirstCtl(1, j) + r), order[0], &points[order[0] * r]);

  for (int d : {1, 0}) {
    double around[2 * QyKnotVector::maxDegree];
    knots_[d].SpanKnots(span[d] + 1, around);
    const kxDeBoor rows = {knots_[d].Degree(), order[1 - d], points.data(), around};
    rows.ClampStart(Breaks(d)[span[d]]);
    rows.ClampEnd(Breaks(d)[span[d] + 1]);
    exchange.Apply(points.data(), order[1 - d], order[d], turned.data());
    points.swap(turned);
  }
  return points;
}

int kxSfNurbs::Segment(kxDoubleAry* uKnots, kxDoubleAry* vKnots, kxArray<kxVector>* points,
                       kxArray<kxVector>* du, kxArray<kxVector>* dv, kxArray<kxVector>* twists) const {
  const int nu = knots_[0].KnotNum(), nv = knots_[1].KnotNum();
  if (uKnots) *uKnots = kxDoubleAry(Breaks(0).data(), nu, 0);
  if (vKnots) *vKnots = kxDoubleAry(Breaks(1).data(), nv, 0);
  if (!points && !du && !dv && !twists) return Pieces();
  for (kxArray<kxVector>* list : {points, du, dv, twists}) {
    if (list) *list = kxArray<kxVector>(nu * nv);
  }
  for (int k = 0; k < nu * nv; ++k) {
    const auto slot = [k](kxArray<kxVector>* list) { return list ? &(*list)[k] : nullptr; };
    PosDrv(Breaks(0)[k % nu], Breaks(1)[k / nu], slot(points), slot(du), slot(dv), nullptr, nullptr,
           slot(twists));
  }
  return Pieces();
}

// Changes.

kxSfData& kxSfNurbs::Mirror(const kxVector& point, const kxVector& normal) {
  return kxSfNet::Mirror(point, normal / normal.Length());
}

void kxSfNurbs::Turn(const kxNetTurn& turn) {
  kxList<QyKnotVector> turned = {knots_[turn.Source(0)], knots_[turn.Source(1)]};
  for (int d : {0, 1}) {
    if (turn.backwards[d]) turned[d].Reverse();
  }
  TurnNet(turn);
  knots_ = std::move(turned);
}

void kxSfNurbs::Changed() {
  kxSfNet::Changed();
  for (kxList<kxVector>& coefs : polynoms_) coefs = kxList<kxVector>();
}
