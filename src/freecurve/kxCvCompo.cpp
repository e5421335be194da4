// Composite curves: their record, evaluation and measures. The record holds the Hermite form:
//
//   cvcompo = "cvcompo" space:int m:int innerKnots:double[m] n:int nodes:vector[n] n:int tangents:vector[n]
#include "freecurve/kxCvCompo.h"

#include <algorithm>
#include <limits>

#include "foundation/kxKnot.h"
#include "foundation/kxStr.h"
#include "freecurve/kxCvBez3.h"

// The record.

kxCvCompo::kxCvCompo(kxBool asText, const char* buf, int len, int* used)
    : kxCvCubic(kxCvIsComposite, kxSpModel) {
  *used = 0;
  kxStrReader in(asText, buf, len);
  kxSpType space = kxSpModel;
  int inner = 0;
  in.Tag("cvcompo");
  in.Int(space);
  in.Count(inner, kxStrDouble);
  kxList<double> knots(inner + 2);
  in.Get(kxStrDouble, inner, &knots[1]);
  knots.back() = 1;

  kxList<kxVector> nodes, tangents;
  for (kxList<kxVector>* list : {&nodes, &tangents}) {
    int count = 0;
    if (!in.Count(count, kxStrVector)) return;
    kxAssert(count >= 2);
    list->resize(count);
    if (!in.Get(kxStrVector, count, list->data())) return;
  }
  ReadSpace(space);
  setCompoCurve(knots, nodes, tangents, kxCurEps().EpsTiny());
  *used = in.Used();
}

char* kxCvCompo::Encode(kxBool asText, int* len) const {
  kxArray<kxVector> nodes, tangents;
  const int inner = Segment(nullptr, &nodes, &tangents) - 1;
  kxStrWriter out(asText);
  out.Sep("\t").Tag("cvcompo").Int(SpType()).Sep("\n");
  out.Int(inner).Sep(inner > 0 ? "\n" : "").Put(kxStrDouble, inner, &knots_[1]).Sep("\n");
  out.Int(nodes.Size()).Sep("\n").Put(kxStrVector, nodes.Size(), nodes.Data()).Sep("\n");
  out.Int(tangents.Size()).Sep("\n").Put(kxStrVector, tangents.Size(), tangents.Data());
  return out.Release(len);
}

// Seven numbers for each knot, of at most 32 bytes each.
int kxCvCompo::MaxLen(kxBool) const { return 7 * 32 * (SegNum() + 1) + 8; }

// Smoothness. That the counts fit and the knots rise was checked when they came.

kxVector kxCvCompo::SmoothNode(int i) const {
  return kxLerp(points_[3 * i - 1], points_[3 * i + 1], Span(i - 1) / (Span(i - 1) + Span(i)));
}

kxStat kxCvCompo::IsValid() const {
  if (const kxStat stat = kxCvData::IsValid()) return stat;
  if (knots_.empty()) return kxStatInvalid;
  for (int i = 1; i < SegNum(); ++i) {
    if (!points_[3 * i].IsSame(SmoothNode(i), kxCurEps().Eps1())) return kxStatInvalid;
  }
  return kxStatOk;
}

// A node may be up to Eps1 from its place, and a change may enlarge that.
void kxCvCompo::Changed() {
  kxCvCubic::Changed();
  hulls_.reset();
  for (int i = 1; i < SegNum(); ++i) {
    const kxVector smooth = SmoothNode(i);
    if (!points_[3 * i].IsSame(smooth, kxCurEps().Eps1())) points_[3 * i] = smooth;
  }
}

// Evaluation.

void kxCvCompo::PosDrv(double t, kxVector* pos, kxVector* d1, kxVector* d2) const {
  if (TstCrc()) return CirclePosDrv(t, pos, d1, d2);
  const int i = Locate(t);
  posDrvBez3(Seg(i), Local(i, t), pos, d1, d2, 1 / Span(i));
}

kxBool kxCvCompo::ProjPnt(const kxVector& p, kxVector* foot, double* t, double* dist, kxBool bounded,
                          double maxDist, kxBool useGuess, double guess) const {
  if (TstCrc()) return CircleProjPnt(p, foot, t, dist, bounded, maxDist, useGuess, guess);
  return ProjPntSegment(knots_, p, foot, t, dist, bounded, maxDist, useGuess, guess);
}

void kxCvCompo::PiecePnts(int i, kxVector* points) const { std::copy_n(Seg(i), 4, points); }

int kxCvCompo::FarPieces(int i, int step, const kxVector& p, double reach) const {
  if (!hulls_) hulls_.emplace(SegNum(), [this](int span) { return Vectors(Seg(span), 4); });
  return hulls_->FarSpans(i, step, p, reach);
}

void kxCvCompo::PassPnt(kxTsType type, int count, kxDoubleAry* params, kxArray<kxVector>* points,
                        double tol) const {
  count = std::abs(std::max(count, -std::numeric_limits<int>::max()));
  if (SegNum() == 1 && !TstCrc()) return kxCvBez3(Seg(0), SpType()).PassPnt(type, count, params, points, tol);
  Sample(count, params, points, tol);
}

// Adds up measure(segment, u0, u1) over the parts of segments between two parameters.
template <class Measure>
auto kxCvCompo::SumOver(double t0, double t1, Measure measure) const {
  decltype(measure(Seg(0), t0, t1)) sum{};
  const double from = std::min(t0, t1), to = std::max(t0, t1);
  if (!(from < to)) return sum;
  const int first = Locate(from), last = Locate(to);
  for (int i = first; i <= last; ++i) {
    const double u0 = i == first ? Local(i, from) : 0, u1 = i == last ? Local(i, to) : 1;
    if (u0 != u1) sum += measure(Seg(i), u0, u1);
  }
  return t0 < t1 ? sum : -sum;
}

double kxCvCompo::Length(double t0, double t1) const {
  return TstCrc() ? CircleLength(t0, t1) : SumOver(t0, t1, lengthBez3);
}
kxVector kxCvCompo::MeanVec(double t0, double t1) const {
  return TstCrc() ? CircleMeanVec(t0, t1) : SumOver(t0, t1, meanVecBez3);
}

// Of each segment over its chord, and of the triangles from the start to those chords.
kxVector kxCvCompo::AreaVec() const {
  if (TstCrc()) return CircleAreaVec();
  kxVector sum;
  for (int i = 0; i < SegNum(); ++i) {
    const kxVector* const p = Seg(i);
    sum += areaVecBez3(p) + 0.5 * ((p[0] - points_[0]) % (p[3] - p[0]));
  }
  return sum;
}

// Knots and segments.

double kxCvCompo::EndSpan(kxPrmType end) const {
  kxAssert(end == kxPrmStart || end == kxPrmEnd);
  const int last = SegNum() - 1;
  return Span(end == kxPrmStart ? 0 : last);
}

kxKnot kxCvCompo::Knot(int i) const {
  if (i < 0 || i > SegNum()) return kxKnot();
  return kxKnot(knots_[i], i == 0 || i == SegNum() ? 4 : 3);
}

kxArray<kxKnot> kxCvCompo::Knot() const {
  kxArray<kxKnot> knots(SegNum() + 1);
  for (int i = 0; i <= SegNum(); ++i) knots[i] = Knot(i);
  return knots;
}

kxCvData* kxCvCompo::Segment(int i) const {
  kxAssert(i >= 0 && i < SegNum());
  return new kxCvBez3(Seg(i), SpType());
}

int kxCvCompo::Segment(kxDoubleAry* knots, kxArray<kxVector>* nodes, kxArray<kxVector>* tangents) const {
  const int n = SegNum();
  if (knots) *knots = kxDoubleAry(knots_.data(), n + 1, 0);
  if (nodes) {
    *nodes = kxArray<kxVector>(n + 1);
    for (int i = 0; i <= n; ++i) (*nodes)[i] = points_[3 * i];
  }
  if (tangents) {
    *tangents = kxArray<kxVector>(n + 1);
    for (int i = 0; i <= n; ++i) {  // the longer of the two spans at a node has more digits to give
      const bool fromRight = i == 0 || (i < n && Span(i - 1) < Span(i));
      const int leg = fromRight ? 3 * i : 3 * i - 1;
      (*tangents)[i] = 3 * (points_[leg + 1] - points_[leg]) / Span(fromRight ? i : i - 1);
    }
  }
  return n;
}
