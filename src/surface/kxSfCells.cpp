// The boxes of a surface's pieces and of their parts.
#include "surface/kxSfCells.h"

#include "foundation/kxBox.h"

namespace {

constexpr int cellsAcross = 16;  // that a surface is divided into, if its pieces aren't as many

}  // namespace

kxSfCells::Cell kxSfCells::Cell::Quarter(int k) const {
  const Pair quarter = {half[0] / 2, half[1] / 2};
  const auto at = [&](int d, bool isUpper) { return middle[d] + (isUpper ? quarter[d] : -quarter[d]); };
  return {{at(0, k & 1), at(1, k & 2)}, quarter, {piece[0], piece[1]}};
}

kxSfCells::kxSfCells(const kxSfData& surface, Breaks uBreaks, Breaks vBreaks)
    : surface_(surface), breaks_{{uBreaks.begin(), uBreaks.end()}, {vBreaks.begin(), vBreaks.end()}} {
  Level pieces = {static_cast<int>(uBreaks.size()) - 1, static_cast<int>(vBreaks.size()) - 1, {}};
  const int count = pieces.columns * pieces.rows;
  pieces_.resize(count);
  deepest_ = 0;
  while (count << (2 * deepest_) < cellsAcross * cellsAcross) ++deepest_;
  pieces.boxes.reserve(count);
  for (int k = 0; k < count && count > 1; ++k) {
    const kxBox box = surface.PieceBox(k % pieces.columns, k / pieces.columns);
    pieces.boxes.push_back({box.CenPnt(), (box.MaxPnt() - box.MinPnt()) / 2});
  }
  levels_.push_back(std::move(pieces));
  while (levels_.back().boxes.size() > 1) levels_.push_back(Above(levels_.back()));
}

const kxSfBend& kxSfCells::Bend(const Cell& cell) {
  std::optional<kxSfBend>& bend = PieceOf(cell).bend;
  if (!bend) bend = surface_.PieceBend(cell.piece[0], cell.piece[1]);
  return *bend;
}

bool kxSfCells::IsClosed(int d) {
  if (!isClosed_[d])
    isClosed_[d] = pieces_.size() > 1 && surface_.BndStat(d == 0 ? kxPrmU : kxPrmV, kxCurEps().Eps1()) > 0;
  return *isClosed_[d];
}

kxSfCells::Cell kxSfCells::CellOf(int i, int j) const {
  const Pair half = {(breaks_[0][i + 1] - breaks_[0][i]) / 2, (breaks_[1][j + 1] - breaks_[1][j]) / 2};
  return {{breaks_[0][i] + half[0], breaks_[1][j] + half[1]}, half, {i, j}};
}

// By Taylor's formula, with the bounds of the piece for the last term.
kxSfCells::Box kxSfCells::BoxOf(const Cell& cell) {
  const auto& [a, b] = cell.half;
  const kxSfBend& bend = Bend(cell);
  kxVector pos, du, dv, duu, duv, dvv;
  surface_.PosDrv(cell.middle[0], cell.middle[1], &pos, &du, &dv, nullptr, &duu, &duv, nullptr, &dvv);
  const double rest =
      (bend.uuu * a * a * a + 3 * a * b * (bend.uuv * a + bend.uvv * b) + bend.vvv * b * b * b) / 6 +
      bend.jump * (a + b) * (a + b) / 2;
  const auto size = [&](double u, double v, double uu, double uv, double vv) {
    return std::abs(u) * a + std::abs(v) * b + std::abs(uu) * a * a / 2 + std::abs(uv) * a * b +
           std::abs(vv) * b * b / 2 + rest;
  };
  return {pos,
          {size(du.X(), dv.X(), duu.X(), duv.X(), dvv.X()), size(du.Y(), dv.Y(), duu.Y(), duv.Y(), dvv.Y()),
           size(du.Z(), dv.Z(), duu.Z(), duv.Z(), dvv.Z())}};
}

kxSfCells::Level kxSfCells::Above(const Level& below) {
  Level level = {(below.columns + 1) / 2, (below.rows + 1) / 2, {}};
  level.boxes.reserve(level.columns * level.rows);
  for (int j = 0; j < below.rows; j += 2) {
    for (int i = 0; i < below.columns; i += 2) {
      kxBox all;
      for (int k = 0; k < 4; ++k) {
        const int column = std::min(i + (k & 1), below.columns - 1),
                  row = std::min(j + (k >> 1), below.rows - 1);
        const Box& box = below.boxes[column + below.columns * row];
        all.Resize(box.middle - box.half).Resize(box.middle + box.half);
      }
      level.boxes.push_back({all.CenPnt(), (all.MaxPnt() - all.MinPnt()) / 2});
    }
  }
  return level;
}
