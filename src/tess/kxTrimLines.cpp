// The further lines that a grid needs beside long sides of the outlines.
#include <optional>
#include <span>
#include <utility>

#include "foundation/kxEps.h"
#include "tess/kxTrimGrid.h"
#include "tess/kxTrimSurface.h"

namespace kxTrim {
namespace {

constexpr double onLine = 1e-3;    // a side that leaves a line of u or v by no more than this runs along it
constexpr int fewLines = 1;        // a side that passes no more lines than this is about as long as the cells
constexpr double slack = 1.3;      // in tolerances, how far a spoke may leave the surface; cells do so, too
constexpr double coarse = 2;       // so many times that, and the cells are too long for further lines
constexpr int maxHalvings = 12;    // of the distance between a side and the line beside it
constexpr double most = 1 << 20;   // points of a grid, as when it is sampled
constexpr int stepsPerPoint = 64;  // the work of a point on the surface

// How far a point lies from the surface, if its foot is near that place: a step along the tangents leads
// there.
double Height(const kxVector& point, const kxSurface& surface, Uv near) {
  kxVector pos, du, dv, normal;
  surface.PosDrv(near.u, near.v, &pos, &du, &dv);
  const kxVector way = point - pos, area = du % dv;
  if (!(area.Length2() > 0)) return way.Length();
  const Uv step = Uv{(way % dv) * area, (du % way) * area} * (1 / area.Length2());
  const Uv foot = Box(Segment{{0, 0}, {1, 1}}).Nearest(near + step);
  surface.PosDrv(foot.u, foot.v, &pos, nullptr, nullptr, &normal);
  return std::abs((point - pos) * normal);
}

// For the lines of one direction. They fix the coordinate `across`; `along` is the other one.
class LineFinder {
 public:
  LineFinder(const Lattice& grid, const kxSurface& surface, Axis across, double tol, Budget& budget)
      : surface_(surface),
        across_(across),
        along_(across == &Uv::u ? &Uv::v : &Uv::u),
        lines_(grid.Lines(across).at),
        passed_(grid.Lines(along_).at),
        tol_(slack * std::max(tol, kxCurEps().Tol1())),  // the grid is no finer
        budget_(budget) {}

  // One line for all sides that run along the same line and have the face on the same hand.
  kxList<double> Find(const Outlines& outlines) const {
    const kxList<Side> sides = LongSides(outlines);
    kxList<double> found;
    for (auto first = sides.begin(), last = first; first != sides.end(); first = last) {
      const auto isApart = [&](const Side& side) {
        return side.inward != first->inward || side.place > first->place + onLine;
      };
      last = std::find_if(first, sides.end(), isApart);
      if (const std::optional<double> line = LineBeside({first, last})) found.push_back(*line);
    }
    return found;
  }

 private:
  struct Side {
    const Corner *low, *high;
    int inward;    // 1 when the face lies where `across` is greater, -1 when it is less
    double place;  // its own `across`
  };
  // An edge that the ring will have from an end of a side to a point of the line beside it.
  struct Spoke {
    const Corner* corner;
    double along;  // of the point
  };

  // Those along one line come one after the other.
  kxList<Side> LongSides(const Outlines& outlines) const {
    kxList<Side> sides;
    for (const Outline& outline : outlines) {
      const int sense = SenseOf(outline, kxCurEps().Eps1()) * (&outline == &outlines[0] ? 1 : -1);
      for (std::size_t i = 0; i < outline.size(); ++i) {
        const Corner &from = outline[i], &to = outline[(i + 1) % outline.size()];
        const Uv d = to.uv - from.uv, left = {-d.v, d.u};
        if (std::abs(d.*across_) > onLine || !IsLong(from, to)) continue;
        const bool rises = d.*along_ > 0;
        const int inward = sense * left.*across_ > 0 ? 1 : -1;
        const auto [least, greatest] = std::minmax(from.uv.*across_, to.uv.*across_);
        sides.push_back({rises ? &from : &to, rises ? &to : &from, inward, inward > 0 ? greatest : least});
      }
    }
    std::ranges::sort(sides, {}, [](const Side& side) { return std::pair(side.inward, side.place); });
    return sides;
  }

  // Much longer than the cells, and not a point in space, as at a pole.
  bool IsLong(const Corner& from, const Corner& to) const {
    const auto [low, high] = std::minmax(from.uv.*along_, to.uv.*along_);
    return std::ssize(PassedBetween(low, high)) > fewLines && !from.pos.IsSame(to.pos, tol_);
  }

  std::span<const double> PassedBetween(double low, double high) const {
    const auto first = std::ranges::upper_bound(passed_, low);
    return {first, std::lower_bound(first, passed_.end(), high)};
  }

  // Halves the distance of the grid's next line until the spokes follow the surface. None if they never do,
  // or if that line will do as it is.
  std::optional<double> LineBeside(std::span<const Side> sides) const {
    const bool isAbove = sides[0].inward > 0;
    const double place = isAbove ? sides.back().place : sides.front().place;
    const auto next = isAbove ? std::ranges::upper_bound(lines_, place + onLine)
                              : std::ranges::lower_bound(lines_, place - onLine);
    if (next == (isAbove ? lines_.end() : lines_.begin())) return {};

    const kxList<Spoke> spokes = SpokesOf(sides);
    double line = isAbove ? next[0] : next[-1];
    for (int i = 0; i <= maxHalvings; ++i, line = (line + place) / 2) {
      const auto follows = [&](const Spoke& spoke) { return Follows(spoke, line); };
      if (std::ranges::all_of(spokes, follows))
        return i > 0 && IsFine(line) ? std::optional(line) : std::nullopt;
    }
    return {};
  }

  // Whether the points of a line are close enough to follow the surface. Where the grid's count doesn't allow
  // that, the triangles between the line and a boundary close beside it would stand upright.
  bool IsFine(double line) const {
    for (std::size_t i = 1; i < passed_.size(); ++i) {
      budget_.Spend(4 * stepsPerPoint);
      const Uv from = At(line, passed_[i - 1]), to = At(line, passed_[i]);
      const kxVector middle = (PointAt(surface_, from) + PointAt(surface_, to)) / 2;
      if (!(Height(middle, surface_, Between(from, to, 0.5)) <= coarse * tol_)) return false;
    }
    return true;
  }

  Uv At(double line, double along) const {
    Uv uv;
    uv.*across_ = line;
    uv.*along_ = along;
    return uv;
  }

  // The points up to the middle of a side are joined to one of its ends, and those from there on to the
  // other.
  kxList<Spoke> SpokesOf(std::span<const Side> sides) const {
    kxList<Spoke> spokes;
    for (const Side& side : sides) {
      const std::span<const double> passed = PassedBetween(side.low->uv.*along_, side.high->uv.*along_);
      const std::size_t middle = passed.size() / 2;
      budget_.SpendBytes(sizeof(Spoke) * (passed.size() + 1));
      for (const double along : passed.first(middle + 1)) spokes.push_back({side.low, along});
      for (const double along : passed.subspan(middle)) spokes.push_back({side.high, along});
    }
    return spokes;
  }

  // Looks at two places, for an S lies on the surface in its middle.
  bool Follows(const Spoke& spoke, double line) const {
    budget_.Spend(5 * stepsPerPoint);
    const Uv from = spoke.corner->uv, to = At(line, spoke.along);
    const kxVector tip = PointAt(surface_, to);
    const auto isNear = [&](double t) {
      return Height((1 - t) * spoke.corner->pos + t * tip, surface_, Between(from, to, t)) <= tol_;
    };
    return isNear(1.0 / 3) && isNear(2.0 / 3);
  }

  const kxSurface& surface_;
  const Axis across_, along_;
  const kxList<double>& lines_;
  const kxList<double>& passed_;  // those of the other direction
  const double tol_;
  Budget& budget_;
};

// Two sides may ask for the same line, or for one that is there, but for the rounding of their feet.
GridLines Merged(const GridLines& lines, const kxList<double>& added) {
  GridLines merged = lines;
  for (const double line : added) {
    const auto isSame = [line](double other) { return std::abs(other - line) <= LeastCell(); };
    if (std::ranges::none_of(merged.at, isSame)) merged.at.push_back(line);
  }
  std::ranges::sort(merged.at);
  return merged;
}

}  // namespace

void AddLinesAlong(const Outlines& outlines, Grid& grid, const kxSurface& surface, double tol,
                   Budget& budget) {
  const auto withMore = [&](Axis across) {
    return Merged(grid.Lines(across), LineFinder(grid, surface, across, tol, budget).Find(outlines));
  };
  Grid finer{{withMore(&Uv::u), withMore(&Uv::v)}, {}};
  const double size = double(finer.u.Count()) * finer.v.Count();
  if (size == grid.Size() || size > most) return;

  const auto isIn = [](const GridLines& lines, double t) { return std::ranges::binary_search(lines.at, t); };
  const kxVector* known = grid.points.Data();  // in the same order
  finer.points = kxArray<kxVector>(finer.Size());
  for (int row = 0; row < finer.v.Count(); ++row) {
    for (int column = 0; column < finer.u.Count(); ++column) {
      const Uv uv = finer.At(column, row);
      const bool isKnown = isIn(grid.u, uv.u) && isIn(grid.v, uv.v);
      finer.points[finer.Index(column, row)] = isKnown ? *known++ : PointAt(surface, uv);
    }
  }
  grid = finer;
}

}  // namespace kxTrim
