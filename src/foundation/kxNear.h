// How near is near? Which tolerance answers which question:
//
//   Are two points the same?                              Eps1, 1e-6 (kxEps.h)
//   Do two curves end at one vertex?                      kxVertexGap, 2 Eps1
//   Do the parts of a model meet, whatever gaps it has?   MdlTol of that model, up to 0.1
//   Do a curve's or a point's own neighbours meet it?     CvTol or PtTol, mostly its model's
//   Which tolerance does new geometry get?                EpsMdl, that of the current model
//   How closely is a shape meshed, fitted or recognised?  Tol1, 0.001; lowered for finer meshes
//   The same, for an answer that outlives a lowered Tol1  Tol1Set
//   Is a shape flat, straight or round, for its size?     kxNear
//   Were two points one before a file rounded them?       kxFileGap
//   Is a shape what it was before a file rounded it?      kxRounding; kxAskRounded asks exactly first
//
// EpsMdl says nothing of shapes that another model may have: ask with the tolerance of their own.
#pragma once

#include <cfloat>

#include "foundation/kxBox.h"

// Each of them may miss it by Eps1.
inline double kxVertexGap() { return 2 * kxCurEps().Eps1(); }

// As the binary file keeps single precision, two points near p that were one lie no farther apart.
inline double kxFileGap(const kxVector& p) { return kxCurEps().Eps1() + FLT_EPSILON * p.Length(); }

// How far a shape in the box, or at the point, may lie from where it was: after a few operations on rounded
// points, and within Tol1, as it is set for all meshes. It may have been moved since, which the tolerance of
// its model allows for.
double kxRounding(const kxBox& box, double modelTol);
double kxRounding(const kxVector& p, double modelTol);

// What question(tolerance) answers about a shape, which the default tolerances of such questions heed: by its
// own tolerance or, when that is no, within what a file may have rounded off what lies in box().
template <class Box, class Question>
auto kxAskRounded(double own, const Box& box, const Question& question) {
  auto answer = question(own);
  if (!answer) {
    const double rounded = kxRounding(box(), own);
    if (rounded > own) answer = question(rounded);
  }
  return answer;
}

// The same, unless the caller gives a tolerance: one above 0 decides alone.
template <class Box, class Question>
auto kxAskRounded(double given, double own, const Box& box, const Question& question) {
  return given > 0 ? question(given) : kxAskRounded(own, box, question);
}

// How near a shape in the box must come to a flat, a straight, a round or another shape to count as that: the
// given tolerance, but never more than a share of the shape's size. Tol1 alone would be a millimetre in a
// model that is built in metres. What a file rounds off is always near.
double kxNear(const kxBox& box, double tol, double share = 1e-5);
inline double kxNear(const kxBox& box) { return kxNear(box, kxCurEps().Tol1()); }
