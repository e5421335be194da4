// Lines of u and of v that cut the plane into cells: those of a surface's grid, and those of the index.
#pragma once

#include <limits>

#include "tess/kxTrimLoop.h"

namespace kxTrim {

inline constexpr double unlimited = std::numeric_limits<double>::infinity();

// Rounding moves corners off their lines. An edge that is longer than a cell by this share of it leaves the
// surface hardly farther, so a corner this near to a line counts as on it.
inline constexpr double besideLine = 0.05;

// The cells that a value touches along one axis: one, or those on both sides of a line.
struct CellSpan {
  int first = 0, last = 0;
};

// The rising parameters of the columns or rows. Cell i lies between lines i and i + 1; the first and the last
// cell reach out without end.
struct GridLines {
  kxList<double> at;

  int Count() const { return static_cast<int>(at.size()); }
  int Cells() const { return Count() - 1; }
  // A value on a line belongs to the lower cell.
  int CellOf(double t) const {
    return static_cast<int>(std::lower_bound(at.begin() + 1, at.end() - 1, t) - (at.begin() + 1));
  }
  CellSpan CellsAt(double t) const {
    const int cell = CellOf(t);
    const auto isOn = [&](int line) {
      return line > 0 && line < Cells() &&
             std::abs(t - at[line]) <= besideLine * std::min(Width(line - 1), Width(line));
    };
    return {cell - isOn(cell), cell + isOn(cell + 1)};
  }
  // Whether an edge follows a surface as closely as the sides of the cells do: it lies in one cell, or passes
  // over a line and is no longer than the narrower cell beside that.
  bool AreNear(const CellSpan& a, const CellSpan& b, double length) const {
    const int low = std::min(a.last, b.last), high = std::max(a.first, b.first);
    return high <= low || (high == low + 1 && length <= std::min(Width(low), Width(high)));
  }
  double Width(int cell) const { return at[cell + 1] - at[cell]; }
  // Where a cell starts, and the one before it ends.
  double Start(int cell) const { return cell <= 0 ? -unlimited : cell >= Cells() ? unlimited : at[cell]; }
};

struct Lattice {
  GridLines u, v;

  const GridLines& Lines(Axis axis) const { return axis == &Uv::u ? u : v; }
  int Size() const { return u.Count() * v.Count(); }
  // Of a point, and of the cell whose lower left corner it is.
  int Index(int column, int row) const { return row * u.Count() + column; }
  Uv At(int column, int row) const { return {u.at[column], v.at[row]}; }

  // Visits the cells that a segment passes within a margin. If it is long and slants, these are few of those
  // in its box.
  template <class Visit>
  void ForCellsAlong(const Segment& segment, double margin, Visit visit) const {
    const Segment rising = segment.Rising();
    const Uv low = rising.from, high = rising.to;
    const auto uAt = [&](double line, Uv end) {
      return low.v < line && line < high.v ? segment.UAt(line) : end.u;
    };
    for (int row = v.CellOf(low.v - margin); v.Start(row) < high.v + margin; ++row) {
      const double in = uAt(v.Start(row) - margin, low), out = uAt(v.Start(row + 1) + margin, high);
      const double left = std::min(in, out) - margin, right = std::max(in, out) + margin;
      for (int column = u.CellOf(left); u.Start(column) < right; ++column) visit(Index(column, row));
    }
  }
};

}  // namespace kxTrim
