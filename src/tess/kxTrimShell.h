// The flat shell: the part of the parameter square that a face covers, while it is cut into triangles.
//
// It has the shape of the kernel's own shells, and its operators leave rings and first halves as the basic
// operations of the same names do; the later stages scan in these orders. But it is private to one call, so
// it does without model, history, handles and checks.
#pragma once

#include "tess/kxTrimBudget.h"
#include "tess/kxTrimLattice.h"
#include "tess/kxTrimStore.h"

namespace kxTrim {

struct Half;
struct Loop;
struct Face;

struct Vertex {
  Uv uv;
  const Corner* corner = nullptr;    // of the boundary; null for a point of the grid
  CellSpan columns = {}, rows = {};  // that it touches: for a point of the grid, all round it
  Half* half = nullptr;              // one that leaves it; null once it has been merged into another vertex
  int edges = 0;
  int index = 0;  // among the points of the mesh

  bool IsOnGrid() const { return !corner; }
  // The lines that cross at a point of the grid.
  int Column() const { return columns.last; }
  int Row() const { return rows.last; }
};

// What made an edge.
enum class EdgeKind {
  Grid,      // a side or a diagonal of a cell
  Boundary,  // a side of an outline
  Ring,      // a bridge or a diagonal between the two
};

// One side of an edge; its face lies on its left in a counter-clockwise shell. A vertex without edges has a
// lone half, which has no mate and is a loop of its own.
struct Half {
  Vertex* vertex = nullptr;  // where it starts
  Half *next = nullptr, *prev = nullptr, *mate = nullptr;
  Loop* loop = nullptr;
  Uv direction = {};  // of unit length, or zero
  EdgeKind kind = EdgeKind::Grid;

  Vertex* End() const { return next->vertex; }
  Segment Span() const { return {vertex->uv, End()->uv}; }
  Half* NextAround() const { return mate->next; }  // the next half that leaves the vertex
};

struct Loop {
  Half* first = nullptr;
  Face* face = nullptr;
  Loop *next = nullptr, *prev = nullptr;  // in the ring of the face
  int sides = 0;
  int serial = 0;  // loops are counted as they are made
};

struct Face {
  Loop* outer = nullptr;  // null for the outside: all that isn't part of the trimmed face
  Loop* top = nullptr;    // the head of its ring of loops
  int serial = 0;         // faces are counted as they are made

  bool HasArea() const { return outer && outer->sides >= 3; }
  bool HasHoles() const { return outer->next != outer; }
  bool IsTriangle() const { return HasArea() && outer->sides == 3 && !HasHoles(); }
  bool IsOpen() const { return HasArea() && !IsTriangle(); }  // still to be divided
};

// A walk once round a ring, for range loops and algorithms.
template <class T>
class Round {
 public:
  using value_type = T*;
  using difference_type = std::ptrdiff_t;

  explicit Round(T* start = nullptr) : start_(start), at_(start) {}
  Round begin() const { return *this; }
  Round end() const { return Round(); }

  T* operator*() const { return at_; }
  Round& operator++() { return at_ = at_->next == start_ ? nullptr : at_->next, *this; }
  Round operator++(int) {
    const Round before = *this;
    return ++*this, before;
  }
  bool operator==(const Round& other) const { return at_ == other.at_; }

 private:
  T *start_, *at_;
};

// The half that leads from one vertex to another; null when no edge joins them.
Half* getEdVxVx(const Vertex* from, const Vertex* to);

Box getLoopBndBox(const Loop* loop);

class Shell {
 public:
  // One face within the first outline, with a hole for each other one that is a polygon. A line that is drawn
  // on the face may be joined into one edge, with the face on both sides. The outlines and the budget must
  // outlive the shell. It has room for so many points of a grid.
  Shell(const Outlines& outlines, bool clockwise, int gridPoints, Budget& budget, bool joinsLines = true);

  // The corners of the outlines in their order, then the points of the grid.
  std::span<Vertex> Vertices() { return vertices_.All(); }
  // Those that have an area, in ring order: the newest, then the others from the oldest on.
  kxList<Face*> Faces();
  int FaceCount() const { return faces_.Count(); }  // above every serial
  std::uint64_t OpenSides() const;                  // of all faces that are still to be divided

  bool HasLines() const { return hasLines_; }  // that were joined
  double Sense() const { return sense_; }      // 1 when outer loops run counter-clockwise, else -1
  double Eps() const { return eps_; }          // points closer than this are one
  // Positive when b turns from a as the outer loops do; the sine between unit directions.
  double Turn(Uv a, Uv b) const { return sense_ * Cross(a, b); }
  // Every search in the shell pays for its steps.
  void Spend(std::uint64_t steps) const {
    budget_.Spend(steps * stepCost_);
    searches_.Spend(steps);
  }
  void SpendBytes(std::uint64_t bytes) const { budget_.SpendBytes(bytes); }
  // From now on the searches may take only what the open faces can need when they are sound; or what the
  // outlines need when they overlap in a few places, as at a cusp; or little, since no mesh would be right.
  void LimitToSound();
  void LimitToOverlap();
  void LimitToTangle();

  // A vertex without edges, in the face that the outer boundary encloses.
  Vertex* AddGridVertex(Uv uv, int column, int row);
  // An edge from the start of one half to that of another of the same loop. Returns the new face, which lies
  // beside the edge as it runs that way.
  Face* Mef(Half* from, Half* to, EdgeKind kind);
  // An edge between two loops of one face; the loop of `to` becomes part of the other.
  void Mekr(Half* from, Half* to, EdgeKind kind);
  // Parts a loop where it touches itself: the vertices of two of its halves become one. Returns the new face,
  // that of `kept`.
  Face* Pinch(Half* kept, Half* merged);
  // Hands an inner loop to another face.
  void RingMv(Loop* loop, Face* face);
  // Runs all loops the other way.
  void NegShl();

 private:
  Face* Region() { return &faces_.All()[0]; }  // the face within the outer boundary
  void AddOutline(const Outline& outline);
  void JoinLines(const Outline& outline, Half* sides);
  void Join(Half* there, Half* back);
  Face* NewFace(Half* first);
  Face* Part(Half* leaving, Half* staying);
  Loop* NewLoop(Half* first);
  Half* NewHalf(Vertex* vertex);
  Half* AddEdge(Half* from, Half* to, EdgeKind kind);
  void Pair(Half* half, Half* mate, EdgeKind kind) const;

  Budget& budget_;
  mutable Budget searches_;
  const int stepCost_;
  const double eps_;
  double sense_;
  const bool joinsLines_;
  bool hasLines_ = false;
  const std::size_t corners_, maxVertices_;
  Block block_;
  Store<Vertex> vertices_;
  Store<Half> halves_;
  Store<Loop> loops_;
  Store<Face> faces_;
  Face outside_;
  Loop border_;  // the one loop of the outside: the backs of all outlines
};

// The triangle of a corner, that at the start of a half, and its two neighbours.
struct Ear {
  Uv before, tip, after;

  explicit Ear(const Half* half)
      : before(half->prev->vertex->uv), tip(half->vertex->uv), after(half->End()->uv) {}

  // Twice the area, and the height over the longest side; negative when it turns against the shell.
  double Area(const Shell& shell) const { return shell.Turn(tip - before, after - tip); }
  double Height(const Shell& shell) const {
    const double longest2 = std::max({Dist2(before, tip), Dist2(tip, after), Dist2(after, before)});
    return longest2 > 0 ? Area(shell) / std::sqrt(longest2) : 0;
  }
  bool Holds(const Shell& shell, Uv p) const {
    const double eps = shell.Eps();
    if (IsSame(p, before, eps) || IsSame(p, tip, eps) || IsSame(p, after, eps)) return false;
    return shell.Turn(tip - before, p - before) >= 0 && shell.Turn(after - tip, p - tip) >= 0 &&
           shell.Turn(before - after, p - after) >= 0;
  }
};

}  // namespace kxTrim
