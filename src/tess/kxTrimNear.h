// The search for the best edge from a vertex: to which other vertex it should lead.
#pragma once

#include "tess/kxTrimEdge.h"
#include "tess/kxTrimGrid.h"

namespace kxTrim {

// What a tessellation prefers where it has the choice.
struct Taste {
  double aspect = 1;     // distances are measured with v stretched by this, as they are on the surface
  bool inOrder = false;  // holes are joined in the order in which they lie along the outer loop's box
  bool byAngles = true;  // four-sided faces are cut at their widest corner
  Diagonal diagonal = Diagonal::Rising;  // of the cells, and of four-sided faces like them
  bool forStrips = false;  // edges lead from the boundary to the grid where they can, as fans and strips need
};

// The vertices of a goal as ends of an edge from the start of one half. An edge is the better, the shorter it
// is and the more evenly it parts the corner.
class NearVertices {
 public:
  // With a direction `towards`, vertices that lie behind the start are left out.
  NearVertices(Shell& shell, Index& index, const Taste& taste, Half* start, Reach reach, Uv towards = {});

  // Makes the best edge through the face that can be made; returns its half that ends at the start, or null.
  Half* Connect(const Goal& goal) const;

 private:
  // The candidates of one round: those in the window that cost at least `least`, and less than `limit`.
  struct Batch {
    const Window& window;
    double least, limit;
  };

  Half* ConnectToOneOf(const Batch& batch, Face* face) const;
  template <class Visit>
  void Scan(const Batch& batch, Visit visit) const;
  Vertex* getNearVertex(Batch batch) const;
  bool IsInReach(const Vertex* other) const;
  bool LeavesFace(Uv d) const;
  double Cost(Uv d) const;
  Uv To(const Vertex* other) const;

  Shell& shell_;
  Index& index_;
  const Taste& taste_;
  Vertex* const vertex_;
  const Reach reach_;
  const Uv towards_;
  const Uv back_, ahead_;  // the unit directions of the corner's two edges
  const int mayPass_;      // how many of the two a direction can pass and still lead into the face
};

}  // namespace kxTrim
