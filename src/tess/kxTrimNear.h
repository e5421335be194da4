// The search for the best edge from a vertex: to which other vertex it should lead.
#pragma once

#include <span>

#include "tess/kxTrimEdge.h"

namespace kxTrim {

// What a tessellation prefers where it has the choice.
struct Taste {
  double aspect = 1;       // distances are measured with v stretched by this, as they are on the surface
  bool outsideIn = false;  // holes are joined in the order of their distance from the outer loop's box
  bool byAngles = true;    // four-sided faces are cut at their widest corner
  bool forStrips = false;  // edges lead from the boundary to the grid where they can, as fans and strips need
};

// How far a search reaches.
enum class Reach {
  Cell,  // to the vertices of the same cells of the grid, and not by a sliver
  Face,  // to every vertex
};

// The vertices of some loops as ends of an edge from the start of one half. An edge is the better, the
// shorter it is and the more evenly it parts the corner.
class NearVertices {
 public:
  // With a direction `towards`, vertices that lie behind the start are left out.
  NearVertices(Shell& shell, const Taste& taste, Half* start, Reach reach, Uv towards = {});

  // Makes the best edge through the face that can be made; returns its half that ends at the start, or null.
  // Null entries of the loops are passed over.
  Half* Connect(std::span<Loop* const> loops, Face* face) const;

 private:
  struct Candidate {
    double cost;
    int position;  // in the scan; it decides between equal costs
    Vertex* vertex;
  };

  template <class Visit>
  void Scan(std::span<Loop* const> loops, const double& maxCost, Visit visit) const;
  Vertex* getNearVertex(std::span<Loop* const> loops) const;
  kxList<Candidate> AllBut(const Vertex* refused, std::span<Loop* const> loops) const;
  bool IsInReach(const Vertex* other) const;
  double Cost(Uv d) const;
  Uv To(const Vertex* other) const;

  Shell& shell_;
  const Taste& taste_;
  Vertex* const vertex_;
  const Reach reach_;
  const Uv towards_;
  const Uv back_, ahead_;  // the unit directions of the corner's two edges
};

}  // namespace kxTrim
