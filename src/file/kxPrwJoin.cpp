#include "file/kxPrwJoin.h"

#include <map>
#include <numeric>
#include <optional>

#include "foundation/kxList.h"
#include "foundation/kxNear.h"

namespace {

constexpr double widestGap = 1;  // in radii, between the ends of a nearly whole circle
constexpr int ringRounds = 10;   // until the turns of a closed path fit together

// Which points of a table are in one place, and where that is. Each place goes by one of its points.
class Places {
 public:
  explicit Places(const kxArray<kxVector>& table) : table_(table.Copy()), leaders_(table.Size()) {
    std::iota(leaders_.begin(), leaders_.end(), 0);
  }

  int Of(int point) {
    while (leaders_[point] != point)
      point = leaders_[point] = leaders_[leaders_[point]];  // so the next search is shorter
    return point;
  }
  void Join(int point, int source) { leaders_[Of(point)] = Of(source); }
  kxVector& At(int place) { return table_[place]; }

  kxArray<kxVector> Table() {
    for (int i = 0; i < table_.Size(); ++i) table_[i] = table_[Of(i)];
    return table_;
  }

 private:
  kxArray<kxVector> table_;
  kxIntAry leaders_;  // of each point: another one in its place, or itself
};

// A nearly whole circle between two entries of the point table. Rounding turns the short chord between its
// ends anywhere, which must not tilt or move the circle. So one end holds it, and the other is put onto it.
struct Turn {
  // None for another arc. The places are those of its start and its end.
  static std::optional<Turn> Of(const kxPrwEdge& edge, const kxArray<kxVector>& table, int start, int end) {
    const kxPrwCvCirc* const circle = kxPrwCircle(edge);
    if (!circle || start == end) return {};
    const kxVector centre = table[circle->GetCen()];
    const kxVector a = table[edge.GetIdx(0)] - centre, b = table[edge.GetIdx(1)] - centre;
    const bool isImplied = circle->GetZVec() < 0;
    const kxVector normal = kxUnit(isImplied ? a % b : table[circle->GetZVec()]);
    const bool isLong = isImplied ? circle->GetZVec() == kxPrwCvCirc::longArc
                                  : (circle->GetSt() ? a % b : b % a) * normal < 0;
    if (!isLong || !((b - a).Length() < widestGap * a.Length())) return {};
    return Turn{.centre = centre, .normal = normal, .isImplied = isImplied, .held = start, .loose = end};
  }

  // Where the loose end belongs, when the other one is held in its place.
  kxVector Put(const kxVector& end, const kxVector& holding) const {
    const auto outward = [this](const kxVector& p) { return p - centre - ((p - centre) * normal) * normal; };
    const kxVector out = outward(holding);
    return holding - out + out.Length() * kxUnit(outward(end));
  }

  kxVector centre, normal;
  bool isImplied;   // the normal is, by the ends
  int held, loose;  // the places of the end that stays, and of the one that is put onto the circle
  bool isOrdered = false;
};

// Turns in the order of their paths: each is held by an end that one before it has put into its place. Where
// a path closes, the last turn moves what holds the first.
kxList<Turn> AlongPaths(kxList<Turn> turns) {
  std::multimap<int, Turn*> at;  // by either end
  for (Turn& turn : turns) {
    at.emplace(turn.held, &turn);
    at.emplace(turn.loose, &turn);
  }
  kxList<Turn> ordered;
  for (const Turn& first : turns) {
    kxList<int> path = {first.held};
    while (!path.empty()) {
      const auto next = at.find(path.back());
      if (next == at.end()) {
        path.pop_back();
        continue;
      }
      Turn& turn = *next->second;
      at.erase(next);
      if (std::exchange(turn.isOrdered, true)) continue;
      if (turn.held != path.back()) std::swap(turn.held, turn.loose);
      ordered.push_back(turn);
      path.push_back(turn.loose);
    }
  }
  return ordered;
}

void JoinTwins(Places& places, const kxArray<kxVector>& table,
               std::span<const kxPrwPtr<kxPrwVert>> vertices) {
  for (const auto& vertex : vertices) {
    const int twin = vertex->GetIdx(), source = vertex->GetTmpIdx();
    if (source >= 0 && table[twin].IsSame(table[source], kxCurEps().Tol1())) places.Join(twin, source);
  }
}

void JoinWholeCircles(Places& places, const kxArray<kxVector>& table,
                      std::span<const kxPrwPtr<kxPrwEdge>> edges) {
  for (const auto& edge : edges) {
    const kxPrwCvCirc* const circle = kxPrwCircle(*edge);
    if (circle && circle->GetZVec() >= 0 && kxPrwEndsMeet(*edge, table))  // others get their plane from them
      places.Join(edge->GetIdx(1), edge->GetIdx(0));
  }
}

// Puts the ends of nearly whole circles onto them. Those between which nothing is left become one.
void FitTurns(Places& places, const kxArray<kxVector>& table, std::span<const kxPrwPtr<kxPrwEdge>> edges) {
  kxList<Turn> turns;
  for (const auto& edge : edges) {
    const int start = places.Of(edge->GetIdx(0)), end = places.Of(edge->GetIdx(1));
    if (const auto turn = Turn::Of(*edge, table, start, end)) turns.push_back(*turn);
  }
  turns = AlongPaths(std::move(turns));
  for (int round = 0; round < ringRounds; ++round) {
    for (const Turn& turn : turns) {
      const int held = places.Of(turn.held), loose = places.Of(turn.loose);
      if (held == loose) continue;
      const kxVector end = table[loose], there = turn.Put(end, places.At(held));
      if (!turn.isImplied && there.IsSame(places.At(held), kxFileGap(end))) {
        places.Join(loose, held);
      } else if (there.IsSame(end, 2 * kxFileGap(end))) {
        places.At(loose) = there;
      }
    }
  }
}

}  // namespace

const kxPrwCvCirc* kxPrwCircle(const kxPrwEdge& edge) {
  const kxPrwPtr<kxPrwCurv>& curve = edge.GetCurv();
  return curve && curve->GetType() == kxPrwIsCvCirc ? static_cast<kxPrwCvCirc*>(curve.Data()) : nullptr;
}

bool kxPrwEndsMeet(const kxPrwEdge& edge, const kxArray<kxVector>& table) {
  const kxVector& start = table[edge.GetIdx(0)];
  return start.IsSame(table[edge.GetIdx(1)], kxFileGap(start));
}

kxArray<kxVector> kxPrwJoinPoints(const kxArray<kxVector>& table, std::span<const kxPrwPtr<kxPrwEdge>> edges,
                                  std::span<const kxPrwPtr<kxPrwVert>> vertices) {
  Places places(table);
  JoinTwins(places, table, vertices);
  JoinWholeCircles(places, table, edges);
  FitTurns(places, table, edges);
  return places.Table();
}
