// The flat shell and its operators. They change links only: where an edge may go is for kxTrimEdge.
#include "tess/kxTrimShell.h"

#include <utility>

#include "foundation/kxEps.h"

namespace kxTrim {
namespace {

// The most that a shell can have for each of its vertices, by Euler's formula.
constexpr std::size_t halvesEach = 6, loopsEach = 3, facesEach = 2;

// The loops round the cells of a large grid lie scattered in memory: with every so many points a step costs
// one more, up to the cost of a miss in the caches.
constexpr int cachedPoints = 8192, farStepCost = 8;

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

Shell::Shell(const Outlines& outlines, bool clockwise, int gridPoints, Budget& budget)
    : budget_(budget),
      stepCost_(std::min(1 + gridPoints / cachedPoints, farStepCost)),
      eps_(kxCurEps().Eps1()),
      sense_(clockwise ? -1 : 1),
      maxVertices_(CornerCount(outlines) + gridPoints),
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

  if (!faces_.Count()) {
    NewFace(last);
  } else {
    Enter(NewLoop(last), Region(), Region()->top);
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

// Searches grow with the square of the sides, and with their cube only in a tangle.
void Shell::LimitSearches() {
  constexpr std::uint64_t least = 1 << 24, perPair = 64;
  std::uint64_t sides = 0;
  for (const Face& face : faces_.All()) {
    for (const Loop* loop : Round(face.IsOpen() ? face.top : nullptr)) sides += loop->sides;
  }
  searches_.Limit(least + perPair * sides * sides);
}

void Shell::LimitToTangle() {
  constexpr std::uint64_t most = 1 << 26;  // a few tenths of a second
  searches_.Limit(most);
}

Vertex* Shell::AddGridVertex(Uv uv, int column, int row) {
  Vertex* const vertex = vertices_.Add({.uv = uv, .column = column, .row = row});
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
  Loop* const loop = from->loop;
  Half* const there = AddEdge(from, to, kind);
  Face* const face = NewFace(there);
  loop->first = there->mate;
  loop->sides += 2 - face->outer->sides;
  return face;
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
  Vertex *const vertex = kept->vertex, *const gone = merged->vertex;
  Half* half = merged;
  for (int i = 0; i < gone->edges; ++i, half = half->NextAround()) half->vertex = vertex;
  vertex->edges += std::exchange(gone->edges, 0);
  gone->half = nullptr;

  Half *const beforeKept = kept->prev, *const beforeMerged = merged->prev;
  Chain(beforeMerged, kept);
  Chain(beforeKept, merged);
  Face* const face = NewFace(kept);
  merged->loop->first = merged;
  merged->loop->sides -= face->outer->sides;
  return face;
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
