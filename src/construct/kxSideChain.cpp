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

// Whether a lies nearer to 0 than b to 1. Rounding doesn't decide for knots that lie evenly about the middle.
bool IsNearerToStart(double a, double b) {
  constexpr double rounding = 1e-9;
  return a + b < 1 - rounding;
}

// Of close knots, the one nearest to its end of the interval stays; so 0 and 1 do.
kxList<double> MergedKnots(const kxList<double>& a, const kxList<double>& b, double tol) {
  kxList<double> all(a.size() + b.size()), lower = {0}, upper = {1};
  std::ranges::merge(a, b, all.begin());
  for (auto from = all.begin(), to = all.end(); from != to;) {
    const bool isLower = IsNearerToStart(*from, to[-1]);
    const double t = isLower ? *from++ : *--to;
    if (t - lower.back() > tol && upper.back() - t > tol) (isLower ? lower : upper).push_back(t);
  }
  lower.insert(lower.end(), upper.rbegin(), upper.rend());
  return lower;
}

// Where a side's own knots go among the merged ones: from both ends to the middle, each takes the next free
// one within tol. Empty when one finds none.
kxList<int> PlacesOf(const kxList<double>& own, const kxList<double>& merged, double tol) {
  int lower = 0, upper = static_cast<int>(merged.size()) - 1;
  kxList<int> places(own.size(), upper);
  places.front() = lower;
  for (int first = 1, last = static_cast<int>(own.size()) - 2; first <= last;) {
    const bool isLower = IsNearerToStart(own[first], own[last]);
    const int k = isLower ? first++ : last--, step = isLower ? 1 : -1;
    int& place = isLower ? lower : upper;
    for (place += step; lower < upper && std::abs(merged[place] - own[k]) > tol;) place += step;
    if (lower >= upper) return {};
    places[k] = place;
  }
  return places;
}

// Moves the knots of the chain onto the given ones within tol, and cuts the pieces at the others.
bool CutAt(kxSideChain& side, const kxList<double>& knots, double tol) {
  const kxList<int> places = PlacesOf(side.knots, knots, tol);
  if (places.empty()) return false;
  kxList<kxSideChain::Piece> cut;
  cut.reserve(knots.size() - 1);
  for (int k = 0; k < side.Size(); ++k) {
    const auto from = knots.begin() + places[k], to = knots.begin() + places[k + 1];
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
  return true;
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
