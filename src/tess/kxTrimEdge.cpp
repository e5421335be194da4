// Where a new edge may go: the corner it leaves through at each end, and what lies in its way.
#include "tess/kxTrimEdge.h"

#include "foundation/kxEps.h"

namespace kxTrim {
namespace {

constexpr int stepsPerMeet = 4;  // the work of testing two segments

// The sines of two angles to an edge: within the first a direction runs along it, within the second it makes
// a sliver.
struct Sines {
  double along = std::min(1e3 * kxCurEps().Eps0(), 0.01);
  double sliver = std::min(1e6 * kxCurEps().Eps0(), 0.01);
};

enum class Fit { Outside, Sliver, Inside };

// How a unit direction fits the corner of a face at the start of a half: the angle from that half round to
// the one before it.
Fit chkInCorn(const Shell& shell, Uv d, const Half* half, const Sines& sines) {
  const Uv first = half->direction, last = -half->prev->direction;
  const double sinFirst = shell.Turn(d, first), sinLast = shell.Turn(d, last);
  const auto isWithin = [](double sine, Uv a, Uv b, double limit) {
    return std::abs(sine) <= limit && Dot(a, b) > 0;
  };
  if (isWithin(sinFirst, d, first, sines.along) || isWithin(sinLast, d, last, sines.along))
    return Fit::Outside;
  if (half->prev == half->mate)  // the tip of an edge is open all round
    return isWithin(sinFirst, d, first, sines.sliver) ? Fit::Sliver : Fit::Inside;

  const bool firstIsAhead = sinFirst >= 0, lastIsAhead = sinLast >= 0;
  if (firstIsAhead != lastIsAhead) {
    if (firstIsAhead) return Fit::Outside;
  } else {  // both on one side of d: a reflex corner holds it
    if (isWithin(Cross(first, last), first, last, sines.along)) return Fit::Outside;
    const double cosFirst = Dot(d, first), cosLast = Dot(d, last);
    if (!(lastIsAhead ? cosLast > cosFirst : cosFirst > cosLast)) return Fit::Outside;
  }
  const bool isSliver = (lastIsAhead && isWithin(sinLast, d, last, sines.sliver)) ||
                        (sinFirst <= 0 && isWithin(sinFirst, d, first, sines.sliver));
  return isSliver ? Fit::Sliver : Fit::Inside;
}

// The half at a vertex whose corner holds the direction, or null.
Half* getWingHf(const Shell& shell, const Vertex* vertex, Uv d, const Face* face, Slivers slivers) {
  const auto isOffered = [face](const Half* half) {
    return face ? half->loop->face == face : half->loop->face->IsOpen();
  };
  Half* half = vertex->half;
  if (!vertex->edges) return isOffered(half) ? half : nullptr;

  shell.Spend(vertex->edges);
  const Sines sines;
  for (int i = 0; i < vertex->edges; ++i, half = half->NextAround()) {
    if (!isOffered(half)) continue;
    const Fit fit = chkInCorn(shell, d, half, sines);
    if (fit != Fit::Outside) return fit == Fit::Inside || slivers == Slivers::Allowed ? half : nullptr;
  }
  return nullptr;
}

// Whether an edge between two vertices would meet an edge or a lone vertex of the face.
bool IsBlocked(const Shell& shell, Index& index, const Vertex* from, const Vertex* to, const Face* face) {
  const double eps = shell.Eps();
  const Segment edge{from->uv, to->uv};
  const Box box = Box(edge).Grown(eps);
  const auto isEnd = [&](const Vertex* vertex) { return vertex == from || vertex == to; };
  std::uint64_t steps = 0;
  const auto blocks = [&](const Half* half) {
    ++steps;
    if (box.Misses(half->Span()) || isEnd(half->vertex) || isEnd(half->End())) return false;
    steps += stepsPerMeet;
    return half->mate ? Meet(edge, half->Span(), eps) : edge.Holds(half->vertex->uv, eps);
  };
  const bool isBlocked = index.FindAlong(edge, face, blocks);
  shell.Spend(steps);
  return isBlocked;
}

}  // namespace

std::optional<Wings> FindWings(const Shell& shell, const Vertex* from, const Vertex* to, const Face* face,
                               Slivers slivers) {
  if (IsSame(from->uv, to->uv, shell.Eps())) return {};
  const Uv d = Unit(to->uv - from->uv, 0);
  Half* const start = getWingHf(shell, from, d, face, slivers);
  Half* const end = start ? getWingHf(shell, to, -d, start->loop->face, slivers) : nullptr;
  if (!end) return {};
  return Wings{start, end};
}

bool Meet(const Segment& a, const Segment& b, double eps) {
  const Uv da = a.to - a.from, db = b.to - b.from;
  const double lengthA = std::sqrt(Dot(da, da)), lengthB = std::sqrt(Dot(db, db)), cross = Cross(da, db);
  const bool areParallel =
      lengthB <= eps || std::abs(cross) <= std::max(kxCurEps().Eps0() * lengthA * lengthB, eps * eps);
  if (areParallel)
    return a.Holds(b.from, eps) || a.Holds(b.to, eps) || b.Holds(a.from, eps) || b.Holds(a.to, eps);

  // The lines cross at these shares of the segments.
  const double s = Cross(b.from - a.from, db) / cross, t = Cross(b.from - a.from, da) / cross;
  const auto isBeyond = [eps](double share, double length) {
    return std::max(-share, share - 1) * length > eps;
  };
  return !isBeyond(s, lengthA) && !isBeyond(t, lengthB);
}

Half* makeEdVxVx(Shell& shell, Index& index, Vertex* from, Vertex* to, Face* face, Slivers slivers) {
  const std::optional<Wings> wings = FindWings(shell, from, to, face, slivers);
  if (!wings || IsBlocked(shell, index, from, to, face)) return nullptr;
  if (wings->from->loop == wings->to->loop) {
    shell.Mef(wings->from, wings->to, EdgeKind::Ring);
  } else {
    shell.Mekr(wings->from, wings->to, EdgeKind::Ring);
  }
  index.Add(from->half);
  return from->half;
}

// Counts the sides that pass on the right of the point.
bool Encloses(const Loop* loop, Uv p) {
  bool isInside = false;
  for (const Half* half : Round(loop->first)) {
    const Segment side = half->Span();
    if (side.Passes(p.v) && side.UAt(p.v) > p.u) isInside = !isInside;
  }
  return isInside;
}

void moveFcRing(Shell& shell, Face* oldFace, Face* newFace) {
  const Loop* const rim = newFace->outer;
  const Box box = getLoopBndBox(rim);
  Loop* const parted = rim->first->mate->loop;  // what the split left of the loop
  for (Loop *loop = parted->next, *next; loop != parted; loop = next) {
    next = loop->next;
    const Uv p = loop->first->vertex->uv;
    shell.Spend(box.Holds(p) ? rim->sides : 1);
    if (loop != oldFace->outer && box.Holds(p) && Encloses(rim, p)) shell.RingMv(loop, newFace);
  }
}

}  // namespace kxTrim
