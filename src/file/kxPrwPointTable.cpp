// The point table of a shell that is being written, and the temporary vertices in it.
#include "file/kxPrwPointTable.h"

#include <algorithm>
#include <cfloat>
#include <climits>
#include <cmath>
#include <numbers>
#include <tuple>

#include "curve/kxCurve.h"
#include "curve/kxCvCircle.h"
#include "curve/kxPoint.h"
#include "foundation/kxNear.h"

namespace {

// Points of records are rounded to steps, and those within a step share an entry. A step is 1e-6, or Eps1
// where the host has lowered that: in metres 1e-6 would bend small shapes.
double StepsInUnit() { return std::clamp(1 / kxCurEps().Eps1(), 1e6, 1e9); }

// Vectors are rounded as single precision rounds the largest of their coordinates, but never to wider steps
// than points. The steps of points would turn short vectors, and with them shapes that reach much farther;
// wider ones would turn the long vectors that run nearly along an axis.
double StepsInUnit(const kxVector& vector) {
  constexpr double least = 0x1p-7;  // a smaller one has the steps of this, some 1e-9: the rest is noise
  const double largest = std::max({least, std::abs(vector.X()), std::abs(vector.Y()), std::abs(vector.Z())});
  return std::max(StepsInUnit(), std::ldexp(1, FLT_MANT_DIG - 1 - std::ilogb(largest)));
}

auto SortKey(const kxVector& v) { return std::tuple(v.X(), v.Y(), v.Z()); }

template <class Round>
kxVector Rounded(const kxVector& v, Round round) {
  return {round(v.X()), round(v.Y()), round(v.Z())};
}

// By position, and by ID where that is the same, so that the bytes don't depend on the sort.
kxList<const kxVertex*> SortedVertices(const kxShell& shell) {
  kxList<std::tuple<double, double, double, int, const kxVertex*>> keys;
  for (const kxVertex* vertex = shell.TopVx(); vertex; vertex = vertex->NextVx()) {
    if (!vertex->VxPt()) kxErrNoMemory().Throw(__FILE__, __LINE__);
    const kxVector& p = vertex->VxPt()->PosPrm();
    kxAssert(!std::isnan(p.Length2()));
    keys.emplace_back(p.X(), p.Y(), p.Z(), vertex->ElID(), vertex);
  }
  std::sort(keys.begin(), keys.end());
  kxList<const kxVertex*> sorted(keys.size());
  std::ranges::transform(keys, sorted.begin(), [](const auto& key) { return std::get<4>(key); });
  return sorted;
}

// Whether the edge is a circle that comes back to where it started, as far as the file can tell.
bool IsWholeCircle(const kxEdge& edge) {
  const auto stored = [](const kxHalf* half) { return kxRoundFlt(half->HfVx()->VxPt()->PosPrm()); };
  const kxVector start = stored(edge.LfHf());
  if (!edge.EdCv() || !start.IsSame(stored(edge.RtHf()), kxFileGap(start))) return false;
  const auto circle = kxCvCircle::Form::Exact(*edge.EdCv());
  return circle && circle->angle > std::numbers::pi;
}

// Whether a face has a loop that is the edge, run both ways: as a ball with one seam.
bool IsWholeLoop(const kxEdge& edge) {
  return edge.EdShl()->ShlSs() && edge.LfHf()->NextHf() == edge.RtHf() &&
         edge.RtHf()->NextHf() == edge.LfHf();
}

}  // namespace

kxVector kxRoundFlt(const kxVector& v) {
  return Rounded(v, [](double x) -> double {
    kxAssert(std::fabs(x) <= FLT_MAX);
    return static_cast<float>(x);
  });
}

kxPrwPointTable::kxPrwPointTable(const kxShell& shell) {
  const kxList<const kxVertex*> sorted = SortedVertices(shell);
  vertices_.Reserve(sorted.size());
  for (int rank = 0; const kxVertex* vertex : sorted) vertices_[vertex] = rank++;
  NumberVerts(sorted, SplitEdges(shell));
}

// The halves that are to start at a twin, in the order of their vertices.
kxList<const kxHalf*> kxPrwPointTable::SplitEdges(const kxShell& shell) const {
  kxList<std::pair<std::uint64_t, const kxEdge*>> byEnds;
  for (const kxEdge* edge = shell.TopEd(); edge; edge = edge->NextEd()) {
    const std::uint64_t a = VertIdx(edge->LfHf()->HfVx()), b = VertIdx(edge->RtHf()->HfVx());
    byEnds.emplace_back(std::min(a, b) << 32 | std::max(a, b), edge);
  }
  std::ranges::sort(byEnds, {}, [](const auto& entry) { return entry.first; });

  kxList<const kxHalf*> split;
  for (std::size_t i = 0; i < byEnds.size(); ++i) {
    const auto [ends, edge] = byEnds[i];
    const bool isClosed = edge->LfHf()->HfVx() == edge->RtHf()->HfVx();
    const bool isParallel =
        (i > 0 && byEnds[i - 1].first == ends) || (i + 1 < byEnds.size() && byEnds[i + 1].first == ends);
    if (isClosed || isParallel || IsWholeLoop(*edge) || IsWholeCircle(*edge)) split.push_back(edge->LfHf());
    if (isClosed) split.push_back(edge->RtHf());
  }
  std::ranges::sort(split, {}, [this](const kxHalf* half) {
    return std::tuple(VertIdx(half->HfVx()), half->HfEd()->ElID(), half != half->HfEd()->LfHf());
  });
  return split;
}

// Each vertex is followed by its twins, which have exactly its value.
void kxPrwPointTable::NumberVerts(std::span<const kxVertex* const> sorted,
                                  std::span<const kxHalf* const> split) {
  table_.reserve(sorted.size() + split.size());
  const auto append = [this](const kxVector& position) {
    table_.push_back(position);
    return static_cast<int>(table_.size() - 1);
  };
  auto half = split.begin();
  for (const kxVertex* vertex : sorted) {
    const kxVector position = kxRoundFlt(vertex->VxPt()->PosPrm());
    const int source = vertices_[vertex] = append(position);
    for (; half != split.end() && (*half)->HfVx() == vertex; ++half) {
      twins_.push_back({append(position), source});
      twinAt_[*half] = twins_.back().index;
    }
  }
}

int kxPrwPointTable::VertIdx(const kxVertex* vertex) const {
  const int* const index = vertices_.Find(vertex);
  kxAssert(index != nullptr);
  return *index;
}

int kxPrwPointTable::StartIdx(const kxHalf* half) const {
  const int* const twin = twinAt_.Find(half);
  return twin ? *twin : VertIdx(half->HfVx());
}

// The list starts with the first half's own piece of its edge: that one is still first when the reader has
// removed the twins, and IDs are counted from it.
void kxPrwPointTable::LoopIdx(const kxLoop& loop, kxList<int>& indices) const {
  kxRing::ForEach(static_cast<const kxHalf*>(loop.LpHf()), [&](const kxHalf* half) {
    indices.push_back(StartIdx(half));
    if (twins_.empty()) return;
    if (const int* const twin = twinAt_.Find(half->MateHf())) indices.push_back(*twin);
    if (twinAt_.Find(half->NextHf())) indices.push_back(VertIdx(half->NextHf()->HfVx()));
  });
}

void kxPrwPointTable::AddCrd(const kxVector& value, double steps, int* index, kxList<Pending>& list) {
  const auto toStep = [steps](double x) { return std::floor(x * steps + 0.5) / steps; };
  list.push_back({kxRoundFlt(Rounded(value, toStep)), index});
}

void kxPrwPointTable::AddPnt(const kxVector& point, int* index) {
  AddCrd(point, StepsInUnit(), index, points_);
}
void kxPrwPointTable::AddVec(const kxVector& vector, int* index) {
  AddCrd(vector, StepsInUnit(vector), index, vectors_);
}

void kxPrwPointTable::FlushCrd(kxList<Pending>& list, double near) {
  std::ranges::sort(list, {}, [](const Pending& pending) { return SortKey(pending.value); });
  const std::size_t first = table_.size();
  for (const Pending& pending : list) {
    if (table_.size() == first || !pending.value.IsSame(table_.back(), near)) table_.push_back(pending.value);
    *pending.index = static_cast<int>(table_.size() - 1);
  }
}

kxArray<kxVector> kxPrwPointTable::Finish() {
  FlushCrd(points_, 1 / StepsInUnit());
  FlushCrd(vectors_, 0);
  if (table_.size() > INT_MAX) kxErrOverflow().Throw(__FILE__, __LINE__);
  return kxArray<kxVector>(table_.data(), static_cast<int>(table_.size()), 1);
}
