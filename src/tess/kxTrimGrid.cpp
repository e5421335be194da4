// The inner cells: which points of the grid lie inside the boundary, and the edges between them.
#include "tess/kxTrimGrid.h"

#include <numeric>
#include <span>
#include <utility>

#include "tess/kxTrimEdge.h"

namespace kxTrim {
namespace {

// The sides of the boundary, listed by the cells that they pass within a margin.
class SidesByCell {
 public:
  SidesByCell(const Outlines& outlines, const Grid& grid, double margin, Budget& budget)
      : grid_(grid), ends_(grid.points.Size() + 1) {
    kxList<std::pair<int, Segment>> touches;  // cell and side
    for (const Outline& outline : outlines) {
      for (std::size_t i = 0; IsPolygon(outline) && i < outline.size(); ++i) {
        const Segment side = SideOf(outline, i);
        grid.ForCellsAlong(side, margin, [&](int cell) {
          budget.SpendBytes(2 * sizeof touches[0]);
          touches.emplace_back(cell, side);
          ++ends_[cell + 1];
        });
      }
    }
    sides_.resize(touches.size());
    std::exclusive_scan(ends_.begin(), ends_.end(), ends_.begin(), 0);
    for (const auto& [cell, side] : touches) sides_[ends_[cell + 1]++] = side;
  }

  std::span<const Segment> In(int column, int row) const {
    const int cell = grid_.Index(column, row);
    return {sides_.data() + ends_[cell], sides_.data() + ends_[cell + 1]};
  }

 private:
  const Grid& grid_;
  kxList<int> ends_;  // of each cell's sides, after a first 0
  kxList<Segment> sides_;
};

// Sets the flags of the inner grid points that an outline encloses. Along a row, its crossings lead in and
// out by turns.
void Fill(const Outline& outline, const Grid& grid, bool value, kxList<bool>& flags) {
  kxList<std::pair<int, double>> crossings;  // row and u
  for (std::size_t i = 0; i < outline.size(); ++i) {
    const Segment side = SideOf(outline, i);
    const int from = grid.v.CellOf(side.from.v), to = grid.v.CellOf(side.to.v);
    for (int row = std::min(from, to) + 1; row <= std::max(from, to); ++row)
      crossings.emplace_back(row, side.UAt(grid.v.at[row]));
  }
  std::ranges::sort(crossings);
  for (std::size_t k = 0; k + 1 < crossings.size(); k += 2) {
    const auto [row, in] = crossings[k];
    const int last = grid.u.CellOf(crossings[k + 1].second);
    for (int column = grid.u.CellOf(in) + 1; column <= last; ++column) flags[grid.Index(column, row)] = value;
  }
}

// For each grid point, whether it lies within the outer loop and in no hole.
kxList<bool> Enclosed(const Outlines& outlines, const Grid& grid) {
  kxList<bool> flags(grid.points.Size());
  for (const Outline& outline : outlines) Fill(outline, grid, &outline == &outlines[0], flags);
  return flags;
}

// Goes through the cells row by row. Each brings one new vertex and two new sides; the rest of it has come
// with the cells before.
//
//   topLeft ●◀─────● topRight (new)
//           ┊      ▲
//           ┊      │
//   lowLeft ●┄┄┄┄┄┄● lowRight
//
// So an edge that closes a face always has that face on its left.
class CellSweep {
 public:
  CellSweep(Shell& shell, const Outlines& outlines, const Grid& grid, Diagonal diagonal, Budget& budget)
      : shell_(shell),
        grid_(grid),
        diagonal_(diagonal),
        sides_(outlines, grid, 2 * shell.Eps(), budget),
        enclosed_(Enclosed(outlines, grid)),
        nodes_(grid.points.Size()) {}

  void Run() {
    for (int row = 0; row < grid_.v.Cells(); ++row) {
      for (int column = 0; column < grid_.u.Cells(); ++column) AddCell(column, row);
    }
  }

 private:
  // A grid point: its vertex if it is inside, and whether edges lead from there down and to the left.
  struct Node {
    Vertex* vertex = nullptr;
    bool down = false, left = false;
  };

  Node& NodeAt(int column, int row) { return nodes_[grid_.Index(column, row)]; }

  void AddCell(int column, int row) {
    near_ = sides_.In(column, row);
    const Node &lowLeft = NodeAt(column, row), &lowRight = NodeAt(column + 1, row);
    const Node& topLeft = NodeAt(column, row + 1);
    Node& topRight = NodeAt(column + 1, row + 1);
    topRight.vertex = AddVertex(column + 1, row + 1);
    const bool right = topRight.down = AddEdge(lowRight, topRight);
    const bool top = topRight.left = AddEdge(topRight, topLeft);
    const bool bottom = lowRight.left, left = topLeft.down;

    // The diagonal closes a triangle with two sides that are there.
    if (bottom && right && top && left) {
      diagonal_ == Diagonal::Rising ? AddEdge(lowLeft, topRight) : AddEdge(lowRight, topLeft);
    } else if (bottom && right) {
      AddEdge(topRight, lowLeft);
    } else if (top && left) {
      AddEdge(lowLeft, topRight);
    } else if (left && bottom) {
      AddEdge(lowRight, topLeft);
    } else if (right && top) {
      AddEdge(topLeft, lowRight);
    }
  }

  Vertex* AddVertex(int column, int row) {
    if (!enclosed_[grid_.Index(column, row)]) return nullptr;
    const Uv uv = grid_.At(column, row);
    const auto holdsIt = [&](const Segment& side) { return side.Holds(uv, shell_.Eps()); };
    return std::ranges::any_of(near_, holdsIt) ? nullptr : shell_.AddGridVertex(uv, column, row);
  }

  bool AddEdge(const Node& from, const Node& to) {
    if (!from.vertex || !to.vertex) return false;
    const Segment edge{from.vertex->uv, to.vertex->uv};
    const auto meetsIt = [&](const Segment& side) { return Meet(edge, side, shell_.Eps()); };
    if (std::ranges::any_of(near_, meetsIt)) return false;
    const std::optional<Wings> wings = FindWings(shell_, from.vertex, to.vertex, nullptr, Slivers::Refused);
    if (!wings) return false;

    if (wings->from->loop != wings->to->loop) {
      shell_.Mekr(wings->from, wings->to, EdgeKind::Grid);
      return true;
    }
    Face* const oldFace = wings->from->loop->face;
    Face* const newFace = shell_.Mef(wings->from, wings->to, EdgeKind::Grid);
    if (MayHoldLoops(newFace->outer)) moveFcRing(shell_, oldFace, newFace);
    return true;
  }

  // A cell, or half of one, can hold only loops whose sides are near.
  bool MayHoldLoops(const Loop* rim) const {
    const auto isHeld = [rim](const Segment& side) { return Encloses(rim, side.from); };
    return rim->sides > 4 || std::ranges::any_of(near_, isHeld);
  }

  Shell& shell_;
  const Grid& grid_;
  const Diagonal diagonal_;
  const SidesByCell sides_;  // comes first: what it has paid for bounds the work of the next
  const kxList<bool> enclosed_;
  kxList<Node> nodes_;
  std::span<const Segment> near_;  // the sides in the cell at hand
};

}  // namespace

Box Grid::InnerBox() const {
  const auto inner = [](const GridLines& lines, int i) { return lines.Count() > 2 ? lines.at[i] : 0.5; };
  return Box(Segment{{inner(u, 1), inner(v, 1)}, {inner(u, u.Count() - 2), inner(v, v.Count() - 2)}});
}

void genInnerTriangle(Shell& shell, const Outlines& outlines, const Grid& grid, Diagonal diagonal,
                      Budget& budget) {
  for (Vertex& vertex : shell.Vertices()) {
    vertex.columns = grid.u.CellsAt(vertex.uv.u);
    vertex.rows = grid.v.CellsAt(vertex.uv.v);
  }
  if (!grid.InnerPoints()) return;

  const bool clockwise = shell.Sense() < 0;
  if (clockwise) shell.NegShl();
  CellSweep(shell, outlines, grid, diagonal, budget).Run();
  if (clockwise) shell.NegShl();
}

}  // namespace kxTrim
