// The sampling grid of a surface, refined line by line, for hosts with surfaces of their own. Every grid
// point (u, v) is two nodes, mates of each other: one in the line of its v, whose parameter is u, and one in
// the line of its u, whose parameter is v. The line at v = 0 is the U list, the one at u = 0 the V list; the
// mate of a node in them heads the line that crosses there.
#pragma once

#include "foundation/kxArray.h"
#include "foundation/kxTypes.h"
#include "foundation/kxVector.h"
#include "mesh/kxAdptTess.h"

class kxAdptTessListUtil {
 public:
  // A new node, linked after the given one if there is one.
  static kxAdptTessList* Elem(double t, const kxVector& p, kxAdptTessList* after);
  static void Mate(kxAdptTessList* a, kxAdptTessList* b);

  // Inserts the grid line at t between the neighbours a and b of the U or V list, with one point for each
  // node of the line at a. With a ring, whose front pair must be (a, b), the two halves are queued in its
  // place.
  static void DivideAtMiddle(const kxArray<kxVector>* points, double t, kxAdptTessRingBuffer* ring,
                             kxAdptTessList* a, kxAdptTessList* b);

  // The two triangles of every cell between the lines at a and b: three vertices and a unit normal each (zero
  // when thinner than Eps1) and the parameters of their centres; also the parameters along the line at a, and
  // of the first point of the line at b. isU: a and b are in the U list; mode 1 cuts the cells from a's first
  // point to b's second, any other mode along the other diagonal.
  static void MakePointsOnPoly(kxAdptTessRingBuffer* ring, kxAdptTessList* a, kxAdptTessList* b, kxBool isU,
                               int mode, kxArray<kxVector>* normals, kxArray<kxVector>* vertices,
                               kxDoubleAry* centreU, kxDoubleAry* centreV, kxDoubleAry* lineU,
                               kxDoubleAry* lineV, double* firstU, double* firstV);

  // Whether p lies strictly within the triangle a, b, c as seen against the normal n.
  static kxBool PointsInPoly(const kxVector& p, const kxVector& a, const kxVector& b, const kxVector& c,
                             const kxVector& n) {
    return IsLeftSide(a, b - a, p, n) && IsLeftSide(b, c - b, p, n) && IsLeftSide(c, a - c, p, n);
  }

  // The grid as arrays, u running fastest: (u, v, 0), the points, and those of the mates. Every output may be
  // null.
  static void ConstructOutput(kxAdptTessList* listU, kxAdptTessList* listV, int* nU, int* nV,
                              kxArray<kxVector>* params, kxArray<kxVector>* points,
                              kxArray<kxVector>* matePoints);
  static void FreeWorkArea(kxAdptTessList* listU, kxAdptTessList* listV);

 private:
  static kxBool IsLeftSide(const kxVector& a, const kxVector& dir, const kxVector& p, const kxVector& n) {
    return dir % (p - a) * n > 0;
  }
};
