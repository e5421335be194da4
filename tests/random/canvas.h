// What a user draws on: a face, or a sketch of wires, seen from above. A place is (x, y), and the canvas says
// how high it lies.
#pragma once

#include <algorithm>
#include <vector>

#include "run.h"
#include "support/solids.h"

namespace judge {

using test::Euler;
using Path = std::vector<kxVector>;

// The plane at a height, or a surface over the rectangle from the origin to (width, depth).
struct Canvas {
  double width, depth, height;
  kxSurface surface = {};
  bool isSketch = false;

  kxVector At(const kxVector& place) const {
    if (!surface.SfData()) return {place.X(), place.Y(), height};
    return ::At(surface, place.X() / width, place.Y() / depth);
  }
  kxPoint PointAt(const kxVector& place) const { return test::PointAt(At(place)); }
  // Straight, seen from above. In a plane it has no curve of its own.
  kxCurve Line(const kxVector& from, const kxVector& to) const {
    if (!surface.SfData()) return {};
    const kxVector way = to - from;
    return Lifted(8, [&](double t) { return std::pair(from + t * way, way); });
  }
  // It starts on the right of the centre, and runs clockwise: so Mef puts the new face inside.
  kxCurve Circle(const kxVector& start, double radius) const {
    const kxVector centre = start - kxVector(radius, 0, 0);
    if (!surface.SfData()) return test::Exact(test::Arc(At(start), At(centre), {0, 0, -1}, 2 * test::pi));
    return Lifted(24, [&](double t) {
      const double angle = -2 * test::pi * t, x = radius * std::cos(angle), y = radius * std::sin(angle);
      return std::pair(t < 1 ? centre + kxVector(x, y, 0) : start, 2 * test::pi * kxVector(y, -x, 0));
    });
  }
  // Onto the surface, from a way that answers places and their derivatives.
  template <class Way>
  kxCurve Lifted(int spans, Way way) const {
    kxDoubleAry knots(spans + 1);
    kxArray<kxVector> points(spans + 1), tangents(spans + 1);
    for (int i = 0; i <= spans; ++i) {
      const auto [place, drive] = way(knots[i] = double(i) / spans);
      kxVector du, dv;
      surface.PosDrv(place.X() / width, place.Y() / depth, &points[i], &du, &dv);
      tangents[i] = drive.X() / width * du + drive.Y() / depth * dv;
    }
    return kxCurve().Compo(knots, points, tangents, 1e-9, 0);
  }

  bool Holds(const kxVector& point) const { return point.IsSame(At(point), 0.01); }
  bool Holds(const kxFace* face) const {
    if (isSketch) return true;
    bool isOn = face->FcSf() != nullptr;
    kxRing::ForEach(face->OutLp()->LpHf(),
                    [&](const kxHalf* half) { isOn = isOn && Holds(test::Place(half)); });
    return isOn;
  }
  bool Holds(const kxEdge* edge) const {
    return Holds(edge->LfHf()->HfLp()->LpFc()) && Holds(edge->RtHf()->HfLp()->LpFc());
  }
};

// Seen from above.

inline kxVector Above(const kxVector& p) { return {p.X(), p.Y(), 0}; }
inline double Cross(const kxVector& a, const kxVector& b) { return a.X() * b.Y() - a.Y() * b.X(); }

inline Path Trail(const kxHalf* half) {  // places along a half
  if (!half->HfEd()) return {Above(test::Place(half))};
  constexpr int steps = 16;
  const kxCurve curve = half->Curve3D();
  Path trail;
  for (int i = 0; i <= steps; ++i) trail.push_back(Above(At(curve, double(i) / steps)));
  return trail;
}
inline kxVector Middle(const kxEdge* edge) { return Trail(edge->LfHf())[8]; }

inline double Length(const kxEdge* edge) { return edge->LfHf()->Curve3D().Length(0, 1); }

// Within the halves from the first to before the end, closed by a straight line; positive when they run
// counter-clockwise.
inline double Area(const kxHalf* first, const kxHalf* end) {
  const kxVector origin = Above(test::Place(first));
  double area = 0;
  do {
    const Path trail = Trail(first);
    for (std::size_t i = 1; i < trail.size(); ++i)
      area += Cross(trail[i - 1] - origin, trail[i] - origin) / 2;
    first = first->NextHf();
  } while (first != end);
  return area;
}

inline bool IsSlit(const kxFace* face) {  // between two lines that lie upon each other
  return face->FcSf() && std::abs(Area(face->OutLp()->LpHf(), face->OutLp()->LpHf())) < 1e-3;
}

// Whether a ray from the place meets the loop an odd number of times.
inline bool Surrounds(const kxLoop* loop, const kxVector& place) {
  bool isIn = false;
  kxRing::ForEach(loop->LpHf(), [&](const kxHalf* half) {
    const Path trail = Trail(half);
    for (std::size_t i = 1; i < trail.size(); ++i) {
      const kxVector a = trail[i - 1] - place, b = trail[i] - place;
      if ((a.Y() > 0) != (b.Y() > 0) && (Cross(a, b) > 0) == (b.Y() > a.Y())) isIn = !isIn;
    }
  });
  return isIn;
}

inline double Distance(const kxVector& p, const kxVector& a, const kxVector& b) {  // from a piece of a line
  const kxVector way = b - a;
  const double length2 = way * way, t = length2 > 0 ? std::clamp((p - a) * way / length2, 0.0, 1.0) : 0;
  return (p - a - t * way).Length();
}

inline bool Cross(const kxVector& a, const kxVector& b, const kxVector& c, const kxVector& d) {  // ab and cd
  return Cross(b - a, c - a) * Cross(b - a, d - a) < 0 && Cross(d - c, a - c) * Cross(d - c, b - c) < 0;
}

// Finding elements of a model by their places.

inline std::vector<kxEdge*> Edges(const kxModel* model) {
  std::vector<kxEdge*> edges;
  for (const kxShell* shell : model->AllShl())
    for (kxEdge* edge = shell->TopEd(); edge; edge = edge->NextEd()) edges.push_back(edge);
  return edges;
}
inline std::vector<kxEdge*> DrawnEdges(const Canvas& canvas, const kxModel* model) {  // without the border
  std::vector<kxEdge*> edges = Edges(model);
  std::erase_if(edges, [&](const kxEdge* edge) { return !canvas.Holds(edge); });
  return edges;
}
// Where a line may end on an edge that isn't divided: away from the middle, where a user divides it.
inline kxVector TouchPoint(const kxEdge* edge) { return At(edge->LfHf()->Curve3D(), 0.3); }
inline std::vector<kxEdge*> Sides(const Canvas& canvas, const kxModel* model) {  // with the border
  std::vector<kxEdge*> edges = Edges(model);
  std::erase_if(edges, [&](const kxEdge* edge) { return !canvas.Holds(TouchPoint(edge)); });
  return edges;
}
inline std::vector<kxVertex*> Vertices(const Canvas& canvas, const kxModel* model) {
  std::vector<kxVertex*> vertices;
  for (const kxShell* shell : model->AllShl()) {
    for (kxVertex* vertex = shell->TopVx(); vertex; vertex = vertex->NextVx())
      if (canvas.Holds(vertex->VxPt()->PosPrm())) vertices.push_back(vertex);
  }
  return vertices;
}
inline kxVector Place(const kxVertex* vertex) { return Above(vertex->VxPt()->PosPrm()); }

// Each stroke has a layer of its own, which tells lines that lie upon each other apart.
constexpr char layerName[] = "E*Layer";

inline int NumberOn(const kxElem* element, const char* name) {
  const kxPtr<kxAtData> attribute = element->GetAttr(name);
  return attribute && attribute->AtSize() ? *static_cast<const int*>(attribute->AtData()) : 0;
}
inline void Label(kxElem* element, const char* name, int number) {  // unless it has a number
  if (!NumberOn(element, name)) test::Label<kxAtInt>(element, name, std::vector{number});
}
inline kxEdge* EdgeAt(const Canvas& canvas, const kxModel* model, const kxVector& place) {
  const std::vector<kxEdge*> edges = DrawnEdges(canvas, model);
  const auto order = [&](const kxEdge* edge) {
    const double distance = (Middle(edge) - place).Length();
    return std::pair(distance < 0.05 ? 0 : distance, NumberOn(edge, layerName));
  };
  return edges.empty() ? nullptr : *std::ranges::min_element(edges, {}, order);
}
inline kxVertex* VertexAt(const Canvas& canvas, const kxModel* model, const kxVector& place) {
  const std::vector<kxVertex*> vertices = Vertices(canvas, model);
  const auto distance = [&](const kxVertex* vertex) { return (Place(vertex) - place).Length(); };
  return vertices.empty() ? nullptr : *std::ranges::min_element(vertices, {}, distance);
}

}  // namespace judge
