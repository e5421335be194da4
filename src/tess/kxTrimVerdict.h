// The verdict: a mesh is right, or it is marked, or there is none. All that can be wrong with one:
//
//   leap        a side runs across the square, though its edge doesn't     refused
//   stray hole  a hole lies across or outside the boundary                 refused
//   overlap     the outlines lie on top of themselves                      marked
//   other side  by the normal, the face is all the rest of the surface     marked
//   fold        triangles were forced, or are turned over in the square    marked
//   backwards   a triangle is turned over in space                         marked
//
// A side that jumps over half the square may only be long. But if the face also overlaps, folds or runs
// against the normal, its loop does cross a seam, and it is refused.
//
// What lies on a seam, and so doesn't leap, is decided by seamWidth and mostWidth (kxTrimSeam.cpp); by how
// much sides may cross and triangles fold, by EpsOf (kxTrimLoop.h); which triangle is too low to be
// backwards, by visibleHeight. A face that takes more than Budget::ofAFace (kxTrimBudget.h) is refused before
// the verdict.
#pragma once

#include "tess/kxTrimRing.h"
#include "tess/kxTrimSeam.h"

namespace kxTrim {

enum class Overlap {
  No,
  Local,   // as where the chords of a cusp cross
  Tangle,  // more crossings than the outlines have sides
};

// How much sides cross, or the outlines wind more than once round a part of the square, by more than eps.
// They may touch. Triangles can't tell this: where a loop winds twice round its middle, or a band runs across
// itself, each of them may turn the right way.
Overlap OverlapOf(const Outlines& outlines, double eps, Budget& budget);

class Verdict {
 public:
  // On the repaired outlines. The face is reversed when its normal is not that of the surface's parameters.
  Verdict(const Outlines& outlines, const Closure& closure, bool isReversed, Budget& budget);
  // And on the triangles that were made of them at a tolerance.
  void Add(Cover cover, Shell& shell, const Grid& grid, double tol);

  bool HasArea() const { return hasArea_; }  // some outline encloses something
  bool IsRefused() const { return leaps_ || hasStrayHole_ || CrossesSeam(); }
  bool IsMarked() const { return Overlaps() || isOtherSide_ || folds_ || facesBackwards_; }
  const char* Reason() const;  // for either, in a user's words; null for a mesh that is right
  // Leaves the searches in the shell as much work as the outlines deserve.
  void LimitSearches(Shell& shell) const;

 private:
  bool Overlaps() const { return overlap_ != Overlap::No; }
  bool CrossesSeam() const { return jumps_ && (Overlaps() || folds_ || !followsNormal_); }
  void AddJumps(const Outline& outline, const Direction& direction);

  const kxSurface& surface_;
  bool hasArea_ = true;
  Overlap overlap_ = Overlap::No;
  bool jumps_ = false, leaps_ = false, followsNormal_ = true, isOtherSide_ = false;  // of the outlines
  bool hasStrayHole_ = false, folds_ = false, facesBackwards_ = false;               // of the triangles
  const bool hasHoles_;
};

}  // namespace kxTrim
