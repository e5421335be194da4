// Bridges: the edges that join the inner loops of a face to its outer loop.
#include <limits>
#include <tuple>
#include <utility>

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
  WayOut best{loop, loop->first, {}, std::numeric_limits<double>::infinity()};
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
  Bridges(Shell& shell, const Taste& taste, Face* face) : shell_(shell), taste_(taste), face_(face) {
    loops_.push_back(face->outer);
    for (Loop* loop : Round(face->top)) {
      if (loop != face->outer) loops_.push_back(loop);
    }
  }

  bool Build() {
    if (taste_.outsideIn) JoinOutsideIn();
    JoinToAny(Reach::Cell);
    JoinToAny(Reach::Face);
    return !face_->HasHoles();
  }

 private:
  // Among many holes, each is joined to the outer loop, which so grows inwards.
  void JoinOutsideIn() {
    const kxList<WayOut> ways = NearestFirst();
    for (std::size_t k = 0; k < ways.size(); ++k) {
      const bool isJoined = Join(ways[k].from, std::span(loops_).first(1), Reach::Cell, ways[k].direction);
      loops_[k + 1] = isJoined ? nullptr : ways[k].loop;
    }
  }

  kxList<WayOut> NearestFirst() const {
    const Box box = getLoopBndBox(face_->outer);
    kxList<WayOut> ways;
    for (Loop* loop : std::span(loops_).subspan(1)) ways.push_back(calcDistOutLp(loop, box));
    std::ranges::sort(ways, {}, [this](const WayOut& way) {
      return std::tuple(std::round(way.distance / shell_.Eps()), way.loop->serial);
    });
    return ways;
  }

  // A loop that no vertex of the face can reach ends the search.
  void JoinToAny(Reach reach) {
    for (Loop*& entry : std::span(loops_).subspan(1)) {
      Loop* const loop = std::exchange(entry, nullptr);  // no bridge leads back to itself
      if (!loop || Join(loop->first, loops_, reach, {})) continue;
      if (reach == Reach::Face) return;
      entry = loop;
    }
  }

  // Tries the vertices of a loop in turn, the first one only towards that direction.
  bool Join(Half* start, std::span<Loop* const> targets, Reach reach, Uv towards) {
    for (Half* half : Round(start)) {
      if (NearVertices(shell_, taste_, half, reach, half == start ? towards : Uv{}).Connect(targets, face_))
        return true;
    }
    return false;
  }

  Shell& shell_;
  const Taste& taste_;
  Face* const face_;
  kxList<Loop*> loops_;  // the outer one first; null for those that have been joined
};

}  // namespace

bool BridgeHoles(Shell& shell, const Taste& taste) {
  return std::ranges::all_of(
      shell.Faces(), [&](Face* face) { return !face->HasHoles() || Bridges(shell, taste, face).Build(); });
}

}  // namespace kxTrim
