// A user's hand: what it draws next is chosen at random, but nothing crosses what is there.
#pragma once

#include <optional>

#include "pen.h"

namespace judge {

// Whether a path keeps away from all that is drawn. It may start and end at vertices there.
inline bool IsFree(const Canvas& canvas, const kxModel* model, const Path& path, bool startsThere,
                   bool endsThere) {
  const double room = canvas.width / 50;
  std::vector<Path> drawn;
  for (const kxEdge* edge : Edges(model)) drawn.push_back(Trail(edge->LfHf()));
  for (const kxVertex* vertex : Vertices(canvas, model)) drawn.push_back({Place(vertex), Place(vertex)});
  for (std::size_t i = 1; i < path.size(); ++i) {
    const int steps = static_cast<int>(2 * (path[i] - path[i - 1]).Length() / room) + 8;
    kxVector last = path[i - 1];
    for (int k = 0; k <= steps; ++k) {
      const kxVector p = path[i - 1] + double(k) / steps * (path[i] - path[i - 1]);
      if (std::min({p.X(), p.Y(), canvas.width - p.X(), canvas.depth - p.Y()}) < 0) return false;
      double gap = room;  // less beside a vertex that the path comes from
      if (startsThere) gap = std::min(gap, (p - path.front()).Length() / 4);
      if (endsThere) gap = std::min(gap, (p - path.back()).Length() / 4);
      for (const Path& trail : drawn) {
        for (std::size_t j = 1; j < trail.size(); ++j) {
          if (Distance(p, trail[j - 1], trail[j]) < gap || Cross(last, p, trail[j - 1], trail[j]))
            return false;
        }
      }
      last = p;
    }
  }
  return true;
}

// Turns too little to cross itself.
inline Path Wander(Random& random, const Canvas& canvas, const kxVector& start) {
  Path path = {start};
  double heading = random.In(0, 2 * test::pi);
  for (int i = 1 + random.Below(4); i > 0; --i) {
    const double step = random.In(0.05, 0.4) * canvas.width;
    path.push_back(path.back() + step * kxVector(std::cos(heading), std::sin(heading), 0));
    heading += random.In(-0.7, 0.7);
  }
  return path;
}

// Whether a line was divided at a vertex, and still runs straight on there.
inline bool IsDivision(const Canvas& canvas, const kxVertex* vertex) {
  const kxHalf *const half = vertex->VxHf(), *const other = half->HfEd() ? half->MateHf()->NextHf() : half;
  if (other == half || other->MateHf()->NextHf() != half || !canvas.Holds(half->HfEd())) return false;
  const kxVector a = half->Curve3D().StrVec(), b = other->Curve3D().StrVec();
  return NumberOn(half->HfEd(), layerName) == NumberOn(other->HfEd(), layerName) && a * b < 0 &&
         (a % b).Length() < 1e-4 * a.Length() * b.Length();
}

// Whether a line ends there on a side that isn't divided. What starts there might cross that side.
inline bool IsTouching(const Canvas& canvas, const kxModel* model, const kxVector& tip) {
  return std::ranges::any_of(Sides(canvas, model), [&](const kxEdge* side) {
    const Path trail = Trail(side->LfHf());
    double distance = 1;
    for (std::size_t i = 1; i < trail.size(); ++i)
      distance = std::min(distance, Distance(tip, trail[i - 1], trail[i]));
    return distance < 0.1 && !tip.IsSame(trail.front(), 0.01) && !tip.IsSame(trail.back(), 0.01);
  });
}

// Whether a line may lead from a vertex to the inside of a side: they have a loop in common, and the side
// lies on the surface as exactly as the line will. Lines on a bent surface may not.
inline bool CanTouch(const Canvas& canvas, const kxVertex* vertex, const kxEdge* side) {
  const auto leadsPast = [&](const kxHalf* half) {
    const auto isThere = [&](const kxHalf* other) { return other->HfVx() == vertex; };
    return std::ranges::any_of(kxRing::All(half->HfLp()->LpHf()), isThere);
  };
  const kxVector tip = TouchPoint(side);
  return tip.IsSame(canvas.At(tip), 1e-6) && (leadsPast(side->LfHf()) || leadsPast(side->RtHf()));
}

// The next stroke, on what the opened part shows; none when the built one has no room for it, as the points
// that a file leaves out are still there. cuts has the places where lines were divided.
inline std::optional<Stroke> Choose(Random& random, const Canvas& canvas, const kxModel* built,
                                    const kxModel* opened, const Path& cuts) {
  const std::vector<kxEdge*> edges = DrawnEdges(canvas, opened);
  const std::vector<kxVertex*> vertices = Vertices(canvas, opened);
  const auto pick = [&](const auto& from) { return from[random.Below(static_cast<int>(from.size()))]; };
  const auto ifFree = [&](const Stroke& stroke, const Path& path, bool startsThere, bool endsThere) {
    return IsFree(canvas, built, path, startsThere, endsThere) ? std::optional(stroke) : std::nullopt;
  };
  const kxVector anywhere(random.In(0, canvas.width), random.In(0, canvas.depth), 0);
  const auto kind = static_cast<Stroke::Kind>(random.Below(Stroke::count));

  // Free of all that is there.
  if (kind == Stroke::point) return ifFree({kind, {anywhere}}, {anywhere, anywhere}, false, false);
  if (kind == Stroke::open) {
    const Path path = Wander(random, canvas, anywhere);
    return ifFree({kind, path}, path, false, false);
  }
  if (kind == Stroke::circle) {
    const double radius = random.In(0.05, 0.2) * canvas.width;
    Path round;
    for (double angle = 0; angle < 6.3; angle += test::pi / 16)
      round.push_back(anywhere + radius * kxVector(std::cos(angle) - 1, std::sin(angle), 0));
    return ifFree({kind, {anywhere}, radius}, round, false, false);
  }

  // At a vertex.
  if (vertices.empty()) return {};
  const kxVertex* const vertex = pick(vertices);
  const kxVector start = Place(vertex);
  if ((kind == Stroke::line || kind == Stroke::link) && IsTouching(canvas, opened, start)) return {};
  if (kind == Stroke::line && random.OneIn(3)) {
    const kxEdge* const side = pick(Sides(canvas, opened));
    const Path path = {start, Above(TouchPoint(side))};
    return CanTouch(canvas, vertex, side) ? ifFree({kind, path}, path, true, true) : std::nullopt;
  }
  if (kind == Stroke::line) {
    const Path path = Wander(random, canvas, start);
    return ifFree({kind, path}, path, true, false);
  }
  if (kind == Stroke::link) {
    const Path path = {start, Place(pick(vertices))};
    if (path[0].IsSame(path[1], 0.01) || IsTouching(canvas, opened, path[1])) return {};
    return ifFree({kind, path}, path, true, true);
  }
  if (kind == Stroke::move) {
    const kxHalf* const half = vertex->VxHf();
    if (!half->HfEd() || half->PrevHf() != half->MateHf() || !half->HfEd()->EdCv()->TstAuto()) return {};
    return ifFree({kind, {start, anywhere}}, {Place(half->NextHf()->HfVx()), anywhere}, true, false);
  }
  if (kind == Stroke::undivide) {
    if (cuts.empty()) return {};
    const kxVector cut = pick(cuts);
    const kxVertex* const there = VertexAt(canvas, opened, cut);
    const bool isThere = Place(there).IsSame(cut, 0.01) && IsDivision(canvas, there);
    return isThere ? std::optional(Stroke{kind, {cut}}) : std::nullopt;
  }

  // On a line.
  if (edges.empty() || (kind == Stroke::again && !canvas.isSketch)) return {};
  const kxVector middle = Middle(pick(edges));
  if (kind == Stroke::divide && Place(VertexAt(canvas, built, middle)).IsSame(middle, 0.1)) return {};
  return Stroke{kind, {middle}};
}

}  // namespace judge
