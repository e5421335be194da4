// A user's pen. A stroke is a plain value, which can be drawn on several copies of a part; the comments here
// are also what a host must know to draw by the Euler operators.
#pragma once

#include "canvas.h"

namespace judge {

struct Stroke {
  enum Kind {
    line,      // from a vertex on
    link,      // from one vertex to another
    open,      // free of all others
    circle,    // the same
    point,     // the same, for a construction
    again,     // upon a line that is there
    divide,    // a line in its middle
    undivide,  // at such a place
    erase,
    move,  // the loose end of a line
    count
  } kind;
  Path path;          // where it runs, or where what it changes lies
  double radius = 0;  // of a circle, which starts on the right of its centre
};

inline std::string Name(const Stroke& stroke) {
  static const char* const names[] = {"a line",       "a link",     "an open line",  "a circle",   "a point",
                                      "a line again", "a division", "an undivision", "an erasure", "a move"};
  char text[99];
  std::snprintf(text, sizeof text, "%s at (%.2f, %.2f)", names[stroke.kind], stroke.path[0].X(),
                stroke.path[0].Y());
  return text;
}

class Pen {
 public:
  Pen(const Canvas& canvas, kxModel* model) : canvas_(canvas), model_(model) { Euler()->ChgMdl(model); }

  void Draw(const Stroke& stroke) {
    const Path& path = stroke.path;
    kxPoint point;
    switch (stroke.kind) {
      case Stroke::line:
        return void(Extend(Corner(path[0], path[1]), path));
      case Stroke::link:
        return Join(Corner(path[0], path[1]), Corner(path[1], path[0]));
      case Stroke::open:
      case Stroke::circle:
      case Stroke::point:
        return DrawInside(stroke);
      case Stroke::again: {
        kxHalf* const half = EdgeAt(canvas_, model_, path[0])->LfHf();
        kxCurve curve = half->Curve3D();
        return Euler()->Mef(half, half->NextHf(), half->HfEd()->EdCv()->TstAuto() ? nullptr : &curve);
      }
      case Stroke::divide: {
        kxHalf* const half = EdgeAt(canvas_, model_, path[0])->LfHf();
        if (half->HfEd()->EdCv()->IsCano(nullptr, nullptr, kxTrue)) {  // an exact circle isn't divided
          kxCurve plain = half->HfEd()->EdCv()->Copy();
          plain.ClrCano();
          Euler()->Xcv(half->HfEd(), plain);
        }
        kxVector foot;
        Demand(half->Curve3D().ProjPnt(canvas_.At(path[0]), &foot, nullptr, nullptr, kxTrue, 0, kxFalse, 0),
               "the curve isn't there");
        return Euler()->Mve(half, &(point = test::PointAt(foot)));
      }
      case Stroke::undivide: {
        kxHalf* const half = VertexAt(canvas_, model_, path[0])->VxHf();
        return Euler()->Kve(half, nullptr);
      }
      case Stroke::erase:
        return Erase(EdgeAt(canvas_, model_, path[0]));
      case Stroke::move:
        return void(Euler()->Xpt(VertexAt(canvas_, model_, path[0]), canvas_.PointAt(path[1])));
      case Stroke::count:
        break;
    }
  }

 private:
  // The half at a vertex that has a direction on its left, before any other half: there a new edge leaves.
  kxHalf* Corner(const kxVector& place, const kxVector& towards) const {
    kxHalf* const first = VertexAt(canvas_, model_, place)->VxHf();
    if (!first->HfEd()) return first;
    kxHalf *best = nullptr, *half = first;
    double least = 7;
    do {
      const Path trail = Trail(half);
      const kxVector along = trail[1] - trail[0], way = towards - place;
      double angle = std::atan2(Cross(along, way), along * way);
      if (angle < 0) angle += 2 * test::pi;
      const kxFace* const face = half->HfLp()->LpFc();
      if (angle < least && canvas_.Holds(face) && !IsSlit(face)) least = angle, best = half;
      half = half->MateHf()->NextHf();
    } while (half != first);
    return best;
  }

  kxCurve LineBetween(const kxVector& from,
                      const kxVector& to) const {  // points that a file may have rounded
    const kxCurve line = canvas_.Line(Above(from), Above(to));
    return line.CvData() ? line.WithEndAt(kxPrmStart, from, kxCntNone).WithEndAt(kxPrmEnd, to, kxCntNone)
                         : line;
  }

  // Edges from the vertex of a half, which stands at the start of the path. Returns the half at its end.
  kxHalf* Extend(kxHalf* half, const Path& path) {
    for (std::size_t i = 1; i < path.size(); ++i) {
      kxPoint tip = canvas_.PointAt(path[i]);
      kxCurve curve = LineBetween(test::Place(half), tip.PosPrm());
      Euler()->Mev(half, &tip, curve.CvData() ? &curve : nullptr);
      half = half->PrevHf();
    }
    return half;
  }

  void Join(kxHalf* a, kxHalf* b) {
    if (a->HfLp() == b->HfLp() && Area(a, b) < 0) std::swap(a, b);  // the new face is the inside
    kxCurve line = LineBetween(test::Place(a), test::Place(b));
    kxCurve* const shape = line.CvData() ? &line : nullptr;
    if (a->HfLp() != b->HfLp()) {
      BringIntoFace(a->HfLp()->LpFc(), b->HfLp());
      return Euler()->Mekr(a, b, shape);
    }
    Euler()->Mef(a, b, shape);
    TakeHoles(b->HfLp(), a->HfLp()->LpFc());
  }

  void BringIntoFace(kxFace* face, kxLoop* loop) {  // only in a sketch it isn't there
    kxFace* const own = loop->LpFc();
    if (own == face) return;
    while (own->OutLp() == loop && own->OutLp()->RingLp() != loop) Euler()->Mfkrh(loop->RingLp());
    if (own->OutLp() != loop) Euler()->Mfkrh(loop);
    Euler()->Kfmrh(face, loop);
  }

  void TakeHoles(kxLoop* old, kxFace* made) {  // those beside the old loop that lie in the new face
    if (canvas_.isSketch) return;
    for (kxLoop* hole : kxRing::All(old->LpFc()->TopLp())) {
      if (hole == old || hole == hole->LpFc()->OutLp() ||
          !Surrounds(made->OutLp(), Above(test::Place(hole->LpHf()))))
        continue;
      Euler()->Mfkrh(hole);
      Euler()->Kfmrh(made, hole);
    }
  }

  // Begins at the end of an edge to the border of the face, which goes when all is drawn.
  void DrawInside(const Stroke& stroke) {
    kxFace* const face = FaceAt(stroke.path[0]);
    Demand(face, "no face is left there");
    kxHalf* half = face->OutLp()->LpHf();
    kxPoint start = canvas_.PointAt(stroke.path[0]);
    Euler()->Mev(half, &start, nullptr);
    half = half->PrevHf();
    kxHalf* const bridge = half->MateHf();
    const kxEdge* rim = nullptr;
    if (stroke.kind == Stroke::circle) {
      kxCurve circle = canvas_.Circle(stroke.path[0], stroke.radius);
      Euler()->Mef(half, half, &circle);
      rim = half->PrevHf()->HfEd();
    } else {
      Extend(half, stroke.path);
    }
    WithoutSurface(face, [&] { Euler()->Kemr(bridge, bridge->MateHf(), nullptr); });
    if (rim) TakeHoles(rim->LfHf()->HfLp(), rim->RtHf()->HfLp()->LpFc());
  }

  kxFace* FaceAt(const kxVector& place) const {
    for (const kxShell* shell : model_->AllShl()) {
      for (kxFace* face = shell->TopFc(); face; face = face->NextFc()) {
        if (canvas_.isSketch) return face;
        bool isIn = false;
        kxRing::ForEach(face->TopLp(), [&](const kxLoop* loop) { isIn = isIn != Surrounds(loop, place); });
        if (isIn && canvas_.Holds(face)) return face;
      }
    }
    return nullptr;
  }

  template <class Edit>
  void WithoutSurface(kxFace* face, Edit edit) {
    if (!face->FcSf()) return edit();
    const kxSurface surface = Euler()->Dsf(face);
    edit();
    Euler()->Tsf(face, surface);
  }

  void Erase(kxEdge* edge) {
    kxHalf *a = edge->LfHf(), *b = edge->RtHf();
    const auto kill = [&] {
      Demand(Euler()->KillEd(a, b, nullptr, nullptr, nullptr), "KillEd answers false");
    };
    if (a->HfLp() != b->HfLp() || a->NextHf() == b || b->NextHf() == a) return kill();
    if (Area(a->NextHf(), b) > Area(b->NextHf(), a)) std::swap(a, b);  // the inner part becomes a ring
    WithoutSurface(a->HfLp()->LpFc(), kill);
  }

  const Canvas& canvas_;
  kxModel* const model_;
};

}  // namespace judge
