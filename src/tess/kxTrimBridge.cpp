// Bridges: the edges that join the inner loops of a face to its outer loop.
#include <tuple>

#include "tess/kxTrimRing.h"

namespace kxTrim {
namespace {

// The way from an inner loop to one side of the outer loop's box.
struct WayOut {
  Loop* loop;
  Half* from;
  double distance;
};

// To the side where the axis starts.
WayOut calcDistOutLp(Loop* loop, const Box& box, Axis axis) {
  const auto place = [axis](const Half* half) { return half->vertex->uv.*axis; };
  Half* const from = std::ranges::min(Round(loop->first), {}, place);
  return {loop, from, place(from) - box.min.*axis};
}

// The bridges of one face.
class Bridges {
 public:
  Bridges(Shell& shell, Index& index, const Taste& taste, Face* face)
      : shell_(shell), index_(index), taste_(taste), face_(face) {
    for (Loop* loop : Round(face->top)) {
      if (loop != face->outer) holes_.push_back(loop);
    }
  }

  // A hole that no vertex of the face can reach ends the search.
  bool Build() {
    if (taste_.inOrder) JoinInOrder();
    kxList<Loop*> remote;
    for (Loop* hole : holes_) {
      if (!JoinToAny(hole, Reach::Cell)) remote.push_back(hole);
    }
    return std::ranges::all_of(remote, [this](Loop* hole) { return JoinToAny(hole, Reach::Face); });
  }

 private:
  // Among many holes, each is joined to the outer loop, which so grows along the box. Whatever lies before a
  // hole has been joined, and is in sight; from the middle of a row, only the far ends of a bar would be.
  void JoinInOrder() {
    const Box box = getLoopBndBox(face_->outer);
    const Uv size = box.max - box.min;
    const Axis axis = size.u < size.v * taste_.aspect ? &Uv::v : &Uv::u;
    Uv back;
    back.*axis = -1;

    const kxList<WayOut> ways = NearestFirst(box, axis);
    holes_.clear();
    for (const WayOut& way : ways) {
      if (!Join(way.from, {face_}, Reach::Cell, back)) holes_.push_back(way.loop);
    }
  }

  kxList<WayOut> NearestFirst(const Box& box, Axis axis) const {
    kxList<WayOut> ways;
    for (Loop* hole : holes_) ways.push_back(calcDistOutLp(hole, box, axis));
    std::ranges::sort(ways, {}, [this](const WayOut& way) {
      return std::tuple(std::round(way.distance / shell_.Eps()), way.loop->serial);
    });
    return ways;
  }

  bool JoinToAny(Loop* hole, Reach reach) {
    return Join(hole->first, {.face = face_, .allBut = hole}, reach, {});
  }

  // Tries the vertices of a loop in turn, the first one only towards that direction.
  bool Join(Half* start, const Goal& goal, Reach reach, Uv towards) {
    for (Half* half : Round(start)) {
      if (NearVertices(shell_, index_, taste_, half, reach, half == start ? towards : Uv{}).Connect(goal))
        return true;
    }
    return false;
  }

  Shell& shell_;
  Index& index_;
  const Taste& taste_;
  Face* const face_;
  kxList<Loop*> holes_;
};

}  // namespace

bool BridgeHoles(Shell& shell, Index& index, const Taste& taste) {
  return std::ranges::all_of(shell.Faces(), [&](Face* face) {
    return !face->HasHoles() || Bridges(shell, index, taste, face).Build();
  });
}

}  // namespace kxTrim
