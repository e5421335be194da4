// Fans and strips: whether a shell can have one, and the walks over its triangles that write them.
#include "tess/kxTrimStrip.h"

#include <utility>

#include "foundation/kxEps.h"

namespace kxTrim {
namespace {

constexpr double border = 0.01;   // points this near to a side of the square lie on it
constexpr double minTurn = 0.01;  // the sine by which each side of a star turns round its middle

// 0 or 1 for a value at that end of the square, else -1.
int EndOf(double t) { return t <= border ? 0 : t >= 1 - border ? 1 : -1; }

// Whether the segment runs along a side of the square, the way that the outer loop should.
bool FollowsBorder(const Segment& side, double sense) {
  const auto [from, to] = side;
  if (const int end = EndOf(from.u); end >= 0 && end == EndOf(to.u))
    return sense * (end ? 1 : -1) * (to.v - from.v) > 0;
  if (const int end = EndOf(from.v); end >= 0 && end == EndOf(to.v))
    return sense * (end ? -1 : 1) * (to.u - from.u) > 0;
  return false;
}

// A run as it is written, and the triangles that it has taken.
class Run {
 public:
  Run(Shell& shell, int mark) : shell_(shell), indices_{mark}, taken_(shell.FaceCount()) {}

  bool IsFree(const Half* half) const {
    return half->loop->face->IsTriangle() && !taken_[half->loop->face->serial];
  }
  void Take(const Half* half) {
    if (IsFree(half)) taken_[half->loop->face->serial] = true;
  }
  void Write(const Vertex* vertex) { indices_.push_back(vertex->index); }
  void Repeat(int back) { indices_.push_back(indices_[indices_.size() - back]); }  // 1 is the last index

  // Nothing unless it has taken all.
  kxList<int> Finish() {
    if (!std::ranges::all_of(shell_.Faces(), [this](const Face* face) { return taken_[face->serial]; }))
      return {};
    indices_.push_back(-1);
    return std::move(indices_);
  }

 private:
  Shell& shell_;
  kxList<int> indices_;
  kxList<bool> taken_;  // by the face's serial
};

kxList<int> Fan(Shell& shell) {
  const Vertex& centre = shell.Vertices().back();
  if (!centre.IsOnGrid()) return {};
  Run run(shell, fanMark);
  run.Write(&centre);
  run.Write(centre.half->End());
  const Half* spoke = centre.half;
  for (int i = 0; i < centre.edges; ++i, spoke = spoke->prev->mate) {
    if (!run.IsFree(spoke)) return {};
    run.Take(spoke);
    run.Write(spoke->prev->vertex);
  }
  return run.Finish();
}

enum class CellSide { None, AlongU, AlongV, Diagonal };

CellSide getHfMode(const Half* half) {
  if (half->kind != EdgeKind::Grid) return CellSide::None;
  const Vertex *const from = half->vertex, *const to = half->End();
  return from->Row() == to->Row()         ? CellSide::AlongU
         : from->Column() == to->Column() ? CellSide::AlongV
                                          : CellSide::Diagonal;
}

// A strip enters each triangle by one side, its gate, and leaves by the side after that or before it, by
// turns. Repeated indices, which make triangles without area, let it turn otherwise. It goes once round the
// ring, then to and fro through the rows of cells.
class StripWalk {
 public:
  StripWalk(Shell& shell, const Grid& grid, const StripPlan& plan)
      : shell_(shell), grid_(grid), plan_(plan), run_(shell, stripMark) {}

  kxList<int> Walk() {
    if (!(plan_.mode == StripMode::Row ? StartAtEnd() : StartAtCorner()) || !WalkRing()) return {};
    const bool hasWholeCells = grid_.u.Count() >= 4 && grid_.v.Count() >= 4;
    if (hasWholeCells && !(EnterCells() && WalkCells())) return {};
    return run_.Finish();
  }

 private:
  static bool IsRing(const Half* half) { return half->kind == EdgeKind::Ring; }

  // The side by which the strip is due to leave the triangle, and the other one.
  const Half* Due() const { return isBackwards_ ? gate_->prev : gate_->next; }
  const Half* Other() const { return isBackwards_ ? gate_->next : gate_->prev; }
  const Vertex* Apex() const { return gate_->prev->vertex; }
  // The end of the gate that is written last.
  const Vertex* Lead() const { return isBackwards_ ? gate_->End() : gate_->vertex; }

  void Cross(const Half* side) {
    run_.Take(gate_);
    gate_ = side->mate;
  }
  void Advance() {
    run_.Write(Lead());
    isBackwards_ = !isBackwards_;
  }

  // At the short side of a single row of cells.
  bool StartAtEnd() {
    const bool isColumn = grid_.u.Count() == 2;
    const Vertex* const origin = plan_.corners[0][0];
    const Half* const side = getEdVxVx(origin, plan_.corners[isColumn][!isColumn]);
    if (!side) return false;
    gate_ = run_.IsFree(side) ? side : side->mate;
    const Vertex* const pivot = isColumn ? plan_.corners[1][0] : origin;
    isBackwards_ = gate_->End() == pivot ? !IsRing(gate_->next) : IsRing(gate_->prev);
    return IsRing(Due()) && WriteHead();
  }

  // At the edge from the first corner of the square to the first inner grid point.
  bool StartAtCorner() {
    const Vertex* const origin = plan_.corners[0][0];
    if (!origin) return false;
    const Half* half = origin->half;
    for (int i = 0; i < origin->edges; ++i, half = half->NextAround()) {
      const Vertex* const other = half->End();
      if (!other->IsOnGrid() || other->Column() != 1 || other->Row() != 1) continue;
      isBackwards_ = shell_.Sense() > 0;
      gate_ = isBackwards_ ? half->mate : half;
      return WriteHead();
    }
    return false;
  }

  bool WriteHead() {
    run_.Write(Lead());
    if (isBackwards_) run_.Repeat(1);
    run_.Write(isBackwards_ ? gate_->vertex : gate_->End());
    return run_.IsFree(gate_);
  }

  bool WalkRing() {
    const bool isRow = plan_.mode == StripMode::Row;
    for (const Half* const start = gate_; (gate_ == start || IsRing(gate_)) && run_.IsFree(gate_);) {
      if (!isRow && gate_->vertex->IsOnGrid() == gate_->End()->IsOnGrid()) return false;
      if (!IsRing(Due()) && !IsRing(Other())) {  // the last triangle of a row
        run_.Write(Apex());
        run_.Take(gate_);
        return isRow;
      }
      if (IsRing(Due())) Cross(Due());
      Advance();
    }
    return true;
  }

  // From the last edge of the ring to the left side of the first cell.
  bool EnterCells() {
    const bool leavesBoundary = !gate_->vertex->IsOnGrid();
    if (isBackwards_ == leavesBoundary) run_.Repeat(2);
    run_.Repeat(1);

    const Half* side = leavesBoundary ? gate_->mate : gate_;  // leaves the first inner grid point
    for (int left = side->vertex->edges; left > 0 && side->kind != EdgeKind::Grid; --left)
      side = leavesBoundary ? side->prev->mate : side->NextAround();
    if (getHfMode(side) != CellSide::AlongV) return false;

    run_.Write(side->End());
    gate_ = leavesBoundary ? side : side->mate;
    isBackwards_ = !leavesBoundary;
    if (getHfMode(Other()) == CellSide::Diagonal) Advance();
    return getHfMode(Due()) == CellSide::Diagonal;
  }

  bool WalkCells() {
    while (gate_->kind == EdgeKind::Grid) {
      if (!run_.IsFree(gate_)) return false;
      if (!run_.IsFree(Due()->mate)) {
        if (run_.IsFree(Other()->mate)) {
          TurnAside();
        } else if (!TurnBack()) {
          break;
        }
      }
      Cross(Due());
      Advance();
    }
    return true;
  }

  // At the end of a row: into the next one, through the other side of the last triangle.
  void TurnAside() {
    run_.Write(Apex());
    run_.Repeat(1);
    Cross(Other());
    run_.Write(Lead());
    run_.Repeat(2);
  }

  // The same through the last but one. False after the last row.
  bool TurnBack() {
    run_.Write(Apex());
    Cross(isBackwards_ ? gate_->mate->next : gate_->mate->prev);
    if (!run_.IsFree(gate_)) return false;
    run_.Repeat(2);
    run_.Repeat(1);
    run_.Write(isBackwards_ ? gate_->vertex : gate_->End());
    return true;
  }

  Shell& shell_;
  const Grid& grid_;
  const StripPlan& plan_;
  Run run_;
  const Half* gate_ = nullptr;
  bool isBackwards_ = false;  // the side before the gate is due, not the one after it
};

}  // namespace

StripPlan getStripMode(Shell& shell, const Grid& grid) {
  const int nu = grid.u.Count(), nv = grid.v.Count();
  if (nu < 3 && nv < 3) return {};

  StripPlan plan;
  int found = 0;
  for (Vertex& vertex : shell.Vertices()) {
    if (!vertex.half || !FollowsBorder(vertex.half->Span(), shell.Sense())) return {};
    const int u = EndOf(vertex.uv.u), v = EndOf(vertex.uv.v);
    if (u < 0 || v < 0) continue;
    if (std::exchange(plan.corners[u][v], &vertex)) return {};
    ++found;
  }
  if (found < 4) return {};

  if (nu > 2 && nv > 2) {
    plan.mode = nu == 3 && nv == 3 ? StripMode::Centre : StripMode::Cells;
  } else {  // both short sides must be single edges
    const auto& c = plan.corners;
    const bool isRow = nv == 2 ? getEdVxVx(c[0][0], c[0][1]) && getEdVxVx(c[1][0], c[1][1])
                               : getEdVxVx(c[0][0], c[1][0]) && getEdVxVx(c[0][1], c[1][1]);
    if (isRow) plan.mode = StripMode::Row;
  }
  return plan;
}

bool IsStarShaped(const Outline& outline, double sense) {
  const auto ray = [](Uv p) { return Unit(p - Uv{0.5, 0.5}, kxCurEps().Eps1()); };
  for (std::size_t i = 0; i < outline.size(); ++i) {
    const auto [from, to] = SideOf(outline, i);
    if (!(sense * Cross(ray(from), ray(to)) >= minTurn)) return false;
  }
  return true;
}

kxList<int> genStripIndex(kxTriType triType, Shell& shell, const Grid& grid, const StripPlan& plan) {
  if (plan.mode == StripMode::Centre && (triType & kxTriFan)) return Fan(shell);
  if (plan.mode != StripMode::No && (triType & kxTriStrip)) return StripWalk(shell, grid, plan).Walk();
  return {};
}

}  // namespace kxTrim
