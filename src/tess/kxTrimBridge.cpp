// Bridges: the edges that join the inner loops of a face to its outer loop.
#include <tuple>

#include "tess/kxTrimRing.h"

namespace kxTrim {
namespace {

// The way from an inner loop to the nearest side of the outer loop's box.
struct WayOut {
  Loop* loop;
  Half* from;
  Uv direction;
  double distance;
};

WayOut calcDistOutLp(Loop* loop, const Box& box) {
  WayOut best{loop, loop->first, {}, unlimited};
  for (Half* half : Round(loop->first)) {
    const Uv p = half->vertex->uv;
    for (const WayOut& way :
         {WayOut{loop, half, {-1, 0}, p.u - box.min.u}, WayOut{loop, half, {1, 0}, box.max.u - p.u},
          WayOut{loop, half, {0, -1}, p.v - box.min.v}, WayOut{loop, half, {0, 1}, box.max.v - p.v}}) {
      if (way.distance < best.distance) best = way;
    }
  }
  return best;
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
    if (taste_.outsideIn) JoinOutsideIn();
    kxList<Loop*> remote;
    for (Loop* hole : holes_) {
      if (!JoinToAny(hole, Reach::Cell)) remote.push_back(hole);
    }
    return std::ranges::all_of(remote, [this](Loop* hole) { return JoinToAny(hole, Reach::Face); });
  }

 private:
  // Among many holes, each is joined to the outer loop, which so grows inwards.
  void JoinOutsideIn() {
    const kxList<WayOut> ways = NearestFirst();
    holes_.clear();
    for (const WayOut& way : ways) {
      if (!Join(way.from, {face_}, Reach::Cell, way.direction)) holes_.push_back(way.loop);
    }
  }

  kxList<WayOut> NearestFirst() const {
    const Box box = getLoopBndBox(face_->outer);
    kxList<WayOut> ways;
    for (Loop* hole : holes_) ways.push_back(calcDistOutLp(hole, box));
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
