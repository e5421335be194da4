// One of the four sides of a surface as a chain of cubics, and the matching of opposite ones.
#include "construct/kxSideChain.h"

#include <algorithm>

kxSideChain::kxSideChain(const kxBound& bound, const kxSideRun& run, kxBool force)
    : pieces(run.count), back(kxUnit(run.back)), ahead(kxUnit(run.ahead)) {
  const kxDoubleAry params = run.PrmSeq(bound, force);
  knots.assign(params.begin(), params.end());
  bool isSmooth = true;  // only forced corners leave a kink within a run
  for (int k = 1; force && k < run.count && isSmooth; ++k)
    isSmooth = kxIsSmooth(bound[run.Side(k - 1, bound)], bound[run.Side(k, bound)]);
  for (int k = 0; k < run.count; ++k) {
    const int i = run.Side(k, bound);
    pieces[k].curve = kxCubicOf(bound[i]);
    if (isSmooth && bound.Cross(i).CvData()) pieces[k].cross = kxCubicOf(bound.Cross(i));
  }
}

kxVector kxSideChain::Tangent(int k) const {
  kxVector sum;
  if (k > 0) sum += kxEndVec(pieces[k - 1].curve);
  if (k < Size()) sum += kxStartVec(pieces[k].curve);
  return sum / (knots[std::min(k + 1, Size())] - knots[std::max(k - 1, 0)]);
}

void kxSideChain::Reverse() {
  std::ranges::reverse(pieces);
  for (Piece& piece : pieces) {
    piece.curve = kxReversed(piece.curve);
    if (piece.cross) piece.cross = kxReversed(*piece.cross);
  }
  std::ranges::reverse(knots);
  for (double& t : knots) t = 1 - t;
  std::swap(back, ahead);
}

namespace {

// Of close knots, the one nearest to its end of the interval stays; so 0 and 1 do.
kxList<double> MergedKnots(const kxList<double>& a, const kxList<double>& b, double tol) {
  kxList<double> all(a.size() + b.size()), lower = {0}, upper = {1};
  std::ranges::merge(a, b, all.begin());
  for (auto from = all.begin(), to = all.end(); from != to;) {
    const bool isLower = *from + to[-1] < 1;
    const double t = isLower ? *from++ : *--to;
    if (t - lower.back() > tol && upper.back() - t > tol) (isLower ? lower : upper).push_back(t);
  }
  lower.insert(lower.end(), upper.rbegin(), upper.rend());
  return lower;
}

// Moves each knot of the chain onto the given one within tol, or of two onto the one nearer to its end of the
// interval, and cuts the pieces at the others.
bool CutAt(kxSideChain& side, const kxList<double>& knots, double tol) {
  kxList<kxSideChain::Piece> cut;
  cut.reserve(knots.size() - 1);
  for (int k = 0; k < side.Size(); ++k) {
    const auto from = knots.begin() + cut.size();
    const double knot = side.knots[k + 1];
    auto to = std::find_if(from, knots.end(), [&](double t) { return std::abs(t - knot) <= tol; });
    if (to == knots.end()) return false;
    if (knot > 0.5 && to + 1 != knots.end() && to[1] - knot <= tol) ++to;
    if (to == from) return false;

    if (to == from + 1) {
      cut.push_back(side.pieces[k]);
      continue;
    }
    const auto& [curve, cross] = side.pieces[k];
    for (auto t = from; t != to; ++t) {
      const double t0 = (t[0] - *from) / (*to - *from), t1 = (t[1] - *from) / (*to - *from);
      cut.push_back({pieceBez3(curve.data(), t0, t1), std::nullopt});
      if (cross) cut.back().cross = pieceBez3(cross->data(), t0, t1);
    }
  }
  side.pieces = std::move(cut);
  side.knots = knots;
  return side.pieces.size() + 1 == knots.size();
}

}  // namespace

bool mergeSidePrm(kxSideChain& a, kxSideChain& b, double tol) {
  // A single piece has no knots to merge: it is cut where the other chain has them.
  if (a.Size() == 1 || b.Size() == 1) {
    const kxList<double> knots = a.Size() == 1 ? b.knots : a.knots;
    return CutAt(a, knots, 0) && CutAt(b, knots, 0);
  }
  const kxList<double> knots = MergedKnots(a.knots, b.knots, tol);
  return CutAt(a, knots, tol) && CutAt(b, knots, tol);
}

void adjSideBez3(kxSideChain& side) {
  auto& pieces = side.pieces;
  for (int first = 0, end = 0; first < side.Size(); first = end + 1) {
    for (end = first; end < side.Size() && !pieces[end].cross;) ++end;
    if (end == first) continue;
    const kxVector a = first > 0 ? pieces[first - 1].cross->back() : side.back;
    const kxVector b = end < side.Size() ? pieces[end].cross->front() : side.ahead;
    const auto at = [&](int k) {
      return kxLerp(a, b, (side.knots[k] - side.knots[first]) / (side.knots[end] - side.knots[first]));
    };
    for (int k = first; k < end; ++k) pieces[k].cross = makeCBDCv(at(k), at(k + 1));
  }
}

kxCurve sideCompoCv(const kxSideChain& side) {
  const int count = side.Size() + 1;
  const kxArray<kxVector> points(count), tangents(count);
  for (int k = 0; k < count; ++k) {
    points[k] = side.Point(k);
    tangents[k] = side.Tangent(k);
  }
  return kxCurve().Compo(kxDoubleAry(side.knots.data(), count, 0), points, tangents, 0.0, 0.0);
}
