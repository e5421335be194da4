// The flat shell and its operators. They change links only: where an edge may go is for kxTrimEdge.
#include "tess/kxTrimShell.h"

#include <numeric>
#include <utility>

#include "foundation/kxNear.h"

namespace kxTrim {
namespace {

// The most that a shell can have for each of its vertices, by Euler's formula.
constexpr std::size_t halvesEach = 6, loopsEach = 3, facesEach = 2;

// The loops round the cells of a large grid lie scattered in memory: with every so many points a step costs
// one more, up to the cost of a miss in the caches.
constexpr int cachedPoints = 8192, farStepCost = 8;

constexpr std::size_t fewestWithLine = 5;  // corners: a triangle, and a line there and back

constexpr std::uint64_t stepsOfATangle = 1 << 26;  // a few tenths of a second

template <class T>
void Chain(T* first, T* second) {
  first->next = second;
  second->prev = first;
}

// Makes the loop the head of the ring of a face, right after another.
void Enter(Loop* loop, Face* face, Loop* after) {
  Chain(loop, after ? after->next : loop);
  if (after) Chain(after, loop);
  loop->face = face;
  face->top = loop;
}

void Leave(Loop* loop) {
  Chain(loop->prev, loop->next);
  loop->face->top = loop->prev;
}

// Gives a ring of halves to a loop, and counts them.
int Adopt(Half* first, Loop* loop) {
  int count = 0;
  for (Half* half : Round(first)) half->loop = loop, ++count;
  return count;
}

// Of two rings of halves; it walks no farther than the shorter one is long.
bool IsLonger(const Half* one, const Half* other) {
  for (const Half *a = one->next, *b = other->next; a != one; a = a->next, b = b->next) {
    if (b == other) return true;
  }
  return false;
}

// Between faces without holes.
void ExchangeLoops(Face* one, Face* other) {
  std::swap(one->outer, other->outer);
  for (Face* face : {one, other}) Enter(face->outer, face, nullptr);
}

// The vertex where a half starts becomes part of another.
void Merge(Vertex* vertex, Half* half) {
  Vertex* const gone = half->vertex;
  if (gone == vertex) return;
  for (int i = 0; i < gone->edges; ++i, half = half->NextAround()) half->vertex = vertex;
  vertex->edges += std::exchange(gone->edges, 0);
  gone->half = nullptr;
}

// There and back. The feet of the same points may differ, but by less than half the side; the two ways along
// a seam lie farther apart.
bool LieOnEachOther(const Half& there, const Half& back) {
  const double gap = kxVertexGap();
  const auto [from, to] = there.Span();
  const double near = std::sqrt(Dist2(from, to)) / 2;
  const auto isSame = [&](const Vertex* a, const Vertex* b) {
    return IsSame(a->uv, b->uv, near) && a->corner->pos.IsSame(b->corner->pos, gap);
  };
  return isSame(there.vertex, back.End()) && isSame(there.End(), back.vertex);
}

// For each side of an outline the one that goes back along it, or its own number; empty when none does. Sides
// that lie on each other are neighbours when all are sorted along any direction.
kxList<std::size_t> SidesBack(const Outline& outline, const Half* sides) {
  const kxVector direction(0.37, 0.53, 0.76);  // askew, as many sides of a part may lie in line
  const double gap = 2 * kxVertexGap();        // for the two ends together
  kxList<std::pair<double, std::size_t>> places;
  places.reserve(outline.size());
  for (std::size_t i = 0; i < outline.size(); ++i) {
    const kxVector &from = outline[i].pos, &to = outline[i + 1 < outline.size() ? i + 1 : 0].pos;
    if (!from.IsSame(to, 0)) places.push_back({direction * (from + to), i});
  }
  std::ranges::sort(places);

  kxList<std::size_t> back;
  for (auto one = places.begin(); one != places.end(); ++one) {
    for (auto other = one + 1; other != places.end() && other->first - one->first <= gap; ++other) {
      const std::size_t i = one->second, k = other->second;
      if (!LieOnEachOther(sides[i], sides[k])) continue;
      if (back.empty()) back.resize(outline.size()), std::iota(back.begin(), back.end(), 0);
      if (back[i] == i && back[k] == k) back[i] = k, back[k] = i;
    }
  }
  return back;
}

}  // namespace

Half* getEdVxVx(const Vertex* from, const Vertex* to) {
  Half* half = from->half;
  for (int i = 0; i < from->edges; ++i, half = half->NextAround()) {
    if (half->End() == to) return half;
  }
  return nullptr;
}

Box getLoopBndBox(const Loop* loop) {
  Box box(loop->first->vertex->uv);
  for (const Half* half : Round(loop->first)) box.Add(half->vertex->uv);
  return box;
}

Shell::Shell(const Outlines& outlines, bool clockwise, int gridPoints, Budget& budget, bool joinsLines)
    : budget_(budget),
      stepCost_(std::min(1 + gridPoints / cachedPoints, farStepCost)),
      eps_(EpsOf(outlines[0])),
      sense_(clockwise ? -1 : 1),
      joinsLines_(joinsLines),
      corners_(CornerCount(outlines)),
      maxVertices_(corners_ + gridPoints),
      block_(maxVertices_ * (sizeof(Vertex) + halvesEach * sizeof(Half) + loopsEach * sizeof(Loop) +
                             facesEach * sizeof(Face))),
      vertices_(block_, maxVertices_),
      halves_(block_, halvesEach * maxVertices_),
      loops_(block_, loopsEach * maxVertices_),
      faces_(block_, facesEach * maxVertices_) {
  kxAssert(!outlines.empty() && IsPolygon(outlines[0]));
  border_.face = &outside_;
  for (const Outline& outline : outlines) {
    if (IsPolygon(outline)) AddOutline(outline);
  }
}

void Shell::AddOutline(const Outline& outline) {
  Half *first = nullptr, *last = nullptr;
  for (const Corner& corner : outline) {
    Vertex* const vertex = vertices_.Add({.uv = corner.uv, .corner = &corner, .edges = 2});
    Half* const half = vertex->half = NewHalf(vertex);
    if (last) Chain(last, half);
    if (!first) first = half;
    last = half;
  }
  Chain(last, first);

  for (Half* half : Round(first)) Pair(half, NewHalf(half->End()), EdgeKind::Boundary);
  for (Half* half : Round(first)) {
    Chain(half->mate, half->prev->mate);
    half->mate->loop = &border_;
  }

  if (joinsLines_ && outline.size() >= fewestWithLine) JoinLines(outline, first);

  if (!faces_.Count()) {
    NewFace(last);
  } else {
    Enter(NewLoop(last), Region(), Region()->top);
  }
}

// A line that is drawn on the face lies in its outline there and back. What it leads to lies in between.
void Shell::JoinLines(const Outline& outline, Half* sides) {
  const kxList<std::size_t> back = SidesBack(outline, sides);
  hasLines_ |= !back.empty();
  kxList<std::size_t> way;  // the sides that are still to be gone back
  for (std::size_t i = 0; i < back.size(); ++i) {
    if (back[i] > i) way.push_back(i);
    if (back[i] >= i || way.back() != back[i]) continue;
    Join(&sides[back[i]], &sides[i]);
    way.pop_back();
  }
}

// Two sides become one edge, with the face on both its sides.
//
//     ──▶ ● ──there──▶ ● ──▶          ──▶ ● ──there──▶ ● ──▶
//     ◀── ● ◀──back─── ● ◀──          ◀──   ◀──back───   ◀──
void Shell::Join(Half* there, Half* back) {
  Merge(there->vertex, back->next);
  Merge(there->End(), back);
  Half *const outside = there->mate, *const other = back->mate;
  Chain(outside->prev, other->next);
  Chain(other->prev, outside->next);
  outside->mate = other->mate = nullptr;
  Pair(there, back, EdgeKind::Boundary);
  for (Half* half : {there, back}) {
    half->vertex->half = half;
    --half->vertex->edges;
  }
}

Half* Shell::NewHalf(Vertex* vertex) { return halves_.Add({.vertex = vertex}); }

Loop* Shell::NewLoop(Half* first) {
  Loop* const loop = loops_.Add({.first = first, .serial = loops_.Count()});
  loop->sides = Adopt(first, loop);
  Spend(loop->sides);
  return loop;
}

Face* Shell::NewFace(Half* first) {
  Face* const face = faces_.Add({.outer = NewLoop(first), .serial = FaceCount()});
  Enter(face->outer, face, nullptr);
  return face;
}

// A loop has been cut into two rings. The one that leaves becomes a new face. Only a short ring should have
// to hear of its new loop: where the long one leaves, it takes the old loop along.
Face* Shell::Part(Half* leaving, Half* staying) {
  Loop* const loop = staying->loop;
  const bool takesLoop = !loop->face->HasHoles() && IsLonger(leaving, staying);
  if (takesLoop) std::swap(leaving, staying);
  Face* const face = NewFace(leaving);
  loop->first = staying;
  loop->sides -= face->outer->sides;
  if (takesLoop) ExchangeLoops(face, loop->face);
  return face;
}

void Shell::Pair(Half* half, Half* mate, EdgeKind kind) const {
  half->mate = mate;
  mate->mate = half;
  half->kind = mate->kind = kind;
  half->direction = Unit(mate->vertex->uv - half->vertex->uv, eps_);
  mate->direction = -half->direction;
}

kxList<Face*> Shell::Faces() {
  const std::span<Face> all = faces_.All();
  kxList<Face*> faces;
  faces.reserve(all.size());
  if (all.back().HasArea()) faces.push_back(&all.back());
  for (Face& face : all.first(all.size() - 1)) {
    if (face.HasArea()) faces.push_back(&face);
  }
  return faces;
}

std::uint64_t Shell::OpenSides() const {
  std::uint64_t sides = 0;
  for (const Face& face : faces_.All()) {
    for (const Loop* loop : Round(face.IsOpen() ? face.top : nullptr)) sides += loop->sides;
  }
  return sides;
}

// Searches grow with the square of the sides at most, and with their cube only in a tangle.
void Shell::LimitToSound() {
  constexpr std::uint64_t least = 1 << 24, perPair = 64;
  const std::uint64_t sides = OpenSides();
  searches_.Limit(least + perPair * sides * sides);
}

void Shell::LimitToOverlap() {
  constexpr std::uint64_t perPair = 4;
  searches_.Limit(stepsOfATangle + perPair * corners_ * corners_);
}

void Shell::LimitToTangle() { searches_.Limit(stepsOfATangle); }

Vertex* Shell::AddGridVertex(Uv uv, int column, int row) {
  Vertex* const vertex = vertices_.Add({.uv = uv, .columns = {column - 1, column}, .rows = {row - 1, row}});
  Half* const lone = vertex->half = NewHalf(vertex);
  Chain(lone, lone);
  Enter(NewLoop(lone), Region(), Region()->outer->prev);
  lone->loop->sides = 0;
  return vertex;
}

// Links two new halves in, which cuts one ring in two or joins two rings; returns the one from `from`.
//
//     ──────▶ ● ──────▶ from
//           │ ▲
//     there │ │ back
//           ▼ │
//  to ◀────── ● ◀──────
Half* Shell::AddEdge(Half* from, Half* to, EdgeKind kind) {
  // A lone half becomes the edge's own.
  Half* const there = from->mate ? NewHalf(from->vertex) : from;
  Half* const back = to->mate ? NewHalf(to->vertex) : to;
  Half* const beforeThere = from->mate ? from->prev : back;
  Half* const beforeBack = to->mate ? to->prev : there;
  Half* const afterThere = to->mate ? to : back;
  Half* const afterBack = from->mate ? from : there;
  Chain(beforeThere, there);
  Chain(there, afterThere);
  Chain(beforeBack, back);
  Chain(back, afterBack);
  Pair(there, back, kind);
  for (Half* half : {there, back}) {
    half->loop = from->loop;
    half->vertex->half = half;
    ++half->vertex->edges;
  }
  return there;
}

Face* Shell::Mef(Half* from, Half* to, EdgeKind kind) {
  Half* const there = AddEdge(from, to, kind);
  there->loop->sides += 2;
  return Part(there, there->mate);
}

void Shell::Mekr(Half* from, Half* to, EdgeKind kind) {
  Loop *const loop = from->loop, *const gone = to->loop;
  Spend(Adopt(to, loop));
  loop->first = AddEdge(from, to, kind);
  loop->sides += gone->sides + 2;
  if (gone->face->outer == gone) gone->face->outer = loop;
  Leave(gone);
}

Face* Shell::Pinch(Half* kept, Half* merged) {
  Merge(kept->vertex, merged);
  Half *const beforeKept = kept->prev, *const beforeMerged = merged->prev;
  Chain(beforeMerged, kept);
  Chain(beforeKept, merged);
  return Part(kept, merged);
}

void Shell::RingMv(Loop* loop, Face* face) {
  Leave(loop);
  Enter(loop, face, face->top);
}

// Each half stays beside its face and starts at its other end.
void Shell::NegShl() {
  sense_ = -sense_;
  for (Half& half : halves_.All()) {
    std::swap(half.next, half.prev);
    half.direction = -half.direction;
    if (half.mate && &half < half.mate) std::swap(half.vertex, half.mate->vertex);
  }
  for (Vertex& vertex : vertices_.All()) {
    if (vertex.edges) vertex.half = vertex.half->mate;
  }
}

}  // namespace kxTrim
