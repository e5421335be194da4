// The search for the best edge from a vertex, in a window that grows. Nearly always the best one can be made,
// so the others are not even listed before it has been refused.
#include "tess/kxTrimNear.h"

#include <algorithm>
#include <functional>
#include <tuple>

#include "foundation/kxEps.h"

namespace kxTrim {
namespace {

constexpr double penalty = 1e6;  // on the cost of an edge without length, or along another
constexpr double convex = 1e-6;  // the sine from which on a corner is clearly less than half a turn
constexpr int stepsPerCost = 4;  // the work of rating a candidate,
constexpr int stepsPerTry = 32;  // and of taking it from the heap and trying its corners

// Asks the one with fewer edges: the end of a long side may have thousands.
bool AreJoined(const Vertex* a, const Vertex* b) {
  return a->edges <= b->edges ? getEdVxVx(a, b) : getEdVxVx(b, a);
}

// Whether the vertex of a corner has no second one in the same face.
bool IsOnlyCorner(const Half* corner) {
  const Half* other = corner->mate ? corner->NextAround() : corner;
  while (other != corner && other->loop->face != corner->loop->face) other = other->NextAround();
  return other == corner;
}

}  // namespace

NearVertices::NearVertices(Shell& shell, Index& index, const Taste& taste, Half* start, Reach reach,
                           Uv towards)
    : shell_(shell),
      index_(index),
      taste_(taste),
      vertex_(start->vertex),
      reach_(reach),
      towards_(towards),
      back_(Unit(To(start->prev->vertex), shell.Eps())),
      ahead_(Unit(To(start->End()), shell.Eps())),
      mayPass_(IsOnlyCorner(start) ? shell.Turn(ahead_, back_) <= convex : 2) {}

Uv NearVertices::To(const Vertex* other) const {
  const Uv d = other->uv - vertex_->uv;
  return {d.u, d.v * taste_.aspect};
}

bool NearVertices::IsInReach(const Vertex* other) const {
  if (reach_ == Reach::Face) return true;
  return (!taste_.forStrips || vertex_->IsOnGrid() || other->IsOnGrid()) && index_.AreNear(vertex_, other);
}

// Whether the face lies elsewhere, so that no edge can run that way.
bool NearVertices::LeavesFace(Uv d) const {
  return (shell_.Turn(ahead_, d) < 0) + (shell_.Turn(d, back_) < 0) > mayPass_;
}

// The squared length, times the ratio of the squared sines of half the angles to the corner's edges. It is
// never below the squared length.
double NearVertices::Cost(Uv d) const {
  const double length2 = Dot(d, d);
  if (length2 <= shell_.Eps() * shell_.Eps()) return penalty;
  if (Dot(back_, back_) == 0 || Dot(ahead_, ahead_) == 0) return length2;
  const Uv unit = Unit(d, 0);
  const double a = (1 - Dot(unit, back_)) / 2, b = (1 - Dot(unit, ahead_)) / 2;
  const double narrow = std::min(a, b), wide = std::max(a, b);
  return narrow > 1e3 * kxCurEps().Eps0() ? length2 * wide / narrow : length2 * penalty;
}

// The batch's limit may fall meanwhile.
template <class Visit>
void NearVertices::Scan(const Batch& batch, Visit visit) const {
  std::uint64_t steps = 0;
  batch.window.ForVertices([&](Vertex* other) {
    const Uv d = To(other);
    if (Dot(d, d) >= batch.limit || !IsInReach(other) || LeavesFace(d) || Dot(d, towards_) < -shell_.Eps())
      return;
    const double cost = Cost(d);
    const bool isDue = cost >= batch.least && cost < batch.limit && other != vertex_;
    steps += stepsPerCost + (isDue ? std::min(vertex_->edges, other->edges) : 0);
    if (isDue && !AreJoined(vertex_, other)) visit(other, cost);
  });
  shell_.Spend(steps);
}

Vertex* NearVertices::getNearVertex(Batch batch) const {
  Vertex* best = nullptr;
  Scan(batch, [&](Vertex* other, double cost) { best = other, batch.limit = cost; });
  return best;
}

Half* NearVertices::ConnectToOneOf(const Batch& batch, Face* face) const {
  const Slivers slivers = reach_ == Reach::Face ? Slivers::Allowed : Slivers::Refused;
  Vertex* const best = getNearVertex(batch);
  if (!best) return nullptr;
  if (Half* const made = makeEdVxVx(shell_, index_, best, vertex_, face, slivers)) return made;

  // By their costs, then in the order of the scan. Mostly one of the first fits, so they aren't sorted.
  kxList<std::tuple<double, int, Vertex*>> rest;
  Scan(batch, [&](Vertex* other, double cost) {
    if (other != best) rest.emplace_back(cost, static_cast<int>(rest.size()), other);
  });
  for (std::ranges::make_heap(rest, std::greater()); !rest.empty(); rest.pop_back()) {
    shell_.Spend(stepsPerTry);
    std::ranges::pop_heap(rest, std::greater());
    if (Half* const made = makeEdVxVx(shell_, index_, std::get<2>(rest.back()), vertex_, face, slivers))
      return made;
  }
  return nullptr;
}

// No vertex outside the window costs less than the square of its radius.
Half* NearVertices::Connect(const Goal& goal) const {
  Window window(index_, goal, vertex_, reach_);
  for (double tried = 0;; window.Widen()) {
    const double limit = window.Radius() * window.Radius();
    if (Half* const made = ConnectToOneOf({window, tried, limit}, goal.face)) return made;
    if (!(limit < unlimited)) return nullptr;
    tried = limit;
  }
}

}  // namespace kxTrim
