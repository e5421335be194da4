// Exact circles and arcs.
#pragma once

#include "foundation/kxMemory.h"
#include "foundation/kxPtr.h"
#include "foundation/kxTypes.h"
#include "foundation/kxVector.h"

class kxAtData;
class kxBox;
class kxMatrix;

// How far a shape in the box may be from the exact one that SetCano recognises in it. Whatever tolerance the
// host gives, it stays within limits, which are narrower for small shapes.
double kxExactTol(const kxBox& box, double tol);

// An exact circle or arc, O + r (cos ta X + sin ta Y) for t from 0 to 1. Circles are stored as free-form
// curve data; to keep them exact, the data carries the circle beside its own form in the attribute
// "_!CrcDat", and builds one of these objects from it for each use. Its canonical form has six vectors:
//
//   (1, r, 0)  O  X  Y  Z  (a, 0, 0)      r > 0, 0 < a <= 2 pi; X, Y, Z a right-handed frame of unit vectors
class kxCvCircle final : public kxMemory {
 public:
  static constexpr int size = 6;  // vectors of the canonical form

  kxCvCircle(const kxVector* canonical, int n);
  static kxBool IsCircle(const kxVector* canonical, int n);  // whether the constructor accepts it
  static kxBool IsArc(const kxVector* canonical, int n);     // the same, but the angle may be 0
  static kxBool IsFrame(const kxVector& x, const kxVector& y, const kxVector& z);
  static kxPtr<kxCvCircle> GenCircle(const kxVector* canonical, int n);
  static void RevCircle(kxVector* canonical, int n);  // turns a canonical form round in place

  static void* operator new(std::size_t size);
  static void operator delete(void* block, std::size_t size);
  static void DelList();

  void PosDrv(double t, kxVector* pos, kxVector* d1, kxVector* d2) const;
  kxBool ProjPnt(const kxVector& p, kxVector* foot, double* t, double* dist, kxBool bounded,
                 double maxDist) const;
  kxBool IsCirc(kxVector* centre, kxVector* x, kxVector* y, kxVector* normal, double* radius,
                double* angle) const;
  // The attribute of the circle moved so that one end reaches p; null when there is none.
  kxPtr<kxAtData> AdjPnt(kxPrmType end, const kxVector& p, kxCntStat keep) const;
  void Move(const kxVector& d);
  void Rotate(const kxVector& p, const kxVector& axis, double angle);
  void Scale(const kxVector& centre, double factor);
  void Mirror(const kxVector& p, const kxVector& normal);
  void Trans(const kxMatrix& m);
  void Reverse();
  void GetCircle(kxVector* canonical, int* n) const;
  kxPtr<kxAtData> Attr() const;  // a new attribute "_!CrcDat"

 private:
  kxVector Pos(double t) const;

  kxVector centre_;
  kxVector x_;
  kxVector y_;
  kxVector z_;
  double radius_;
  double angle_;

  static kxMemList memList;
};
