// Exact circles and arcs.
#pragma once

#include <array>
#include <cmath>
#include <optional>
#include <span>

#include "foundation/kxMemory.h"
#include "foundation/kxPtr.h"
#include "foundation/kxTypes.h"
#include "foundation/kxVector.h"

class kxAtData;
class kxBox;
class kxCurve;
class kxMatrix;

// How far a shape in the box may be from the exact one that SetCano recognises in it. Whatever tolerance the
// host gives, it stays within limits, which are narrower for small shapes.
double kxExactTol(const kxBox& box, double tol);

// An exact circle or arc, O + r (cos ta X + sin ta Y) for t from 0 to 1. Circles are stored as free-form
// curve data; to keep them exact, the data carries the circle beside its own form in the attribute
// "_!CrcDat", and builds one of these objects from it when it is used. Hosts and attributes have its
// canonical form, six vectors:
//
//   (1, r, 0)  O  X  Y  Z  (a, 0, 0)      r > 0, 0 < a <= 2 pi; X, Y, Z a right-handed frame of unit vectors
class kxCvCircle final : public kxMemory {
 public:
  static constexpr int size = 6;  // vectors of the canonical form

  // Applies a transform to the axes of a frame. A reflection turns the third one over once more, so that they
  // stay right-handed.
  template <class OfDirection>
  static void MapFrame(kxVector& x, kxVector& y, kxVector& z, OfDirection ofDirection) {
    for (kxVector* axis : {&x, &y, &z}) ofDirection(*axis);
    if (x % y * z < 0) z = -z;
  }

  // The canonical form by names.
  struct Form {
    static Form From(const kxVector* canonical);
    std::array<kxVector, size> Vectors() const;

    // The circle that is attached to a curve, as the curve runs.
    static std::optional<Form> Exact(const kxCurve& curve);
    // What the IsCirc of curve data or of a handle finds.
    template <class Curve>
    static std::optional<Form> Of(const Curve& curve, double tol) {
      Form form;
      if (!curve.IsCirc(&form.centre, &form.x, &form.y, &form.normal, &form.radius, &form.angle, tol))
        return {};
      return form;
    }

    void Get(kxVector* centre, kxVector* x, kxVector* y, kxVector* normal, double* radius,
             double* angle) const;  // into those that are not null
    void PosDrv(double t, kxVector* pos, kxVector* d1, kxVector* d2) const {
      const double c = std::cos(t * angle), s = std::sin(t * angle);
      const kxVector out = c * x + s * y;
      if (pos) *pos = centre + radius * out;
      if (d1) *d1 = radius * angle * (c * y - s * x);
      if (d2) *d2 = -radius * angle * angle * out;
    }
    // Whether the arc runs from p to q within tol. A whole one may overlap by as much as its angle may have
    // been rounded.
    bool Joins(const kxVector& p, const kxVector& q, double tol) const;
    void Reverse();
    template <class OfPoint, class OfDirection>
    void Map(OfPoint ofPoint, OfDirection ofDirection) {
      ofPoint(centre);
      MapFrame(x, y, normal, ofDirection);
    }

    kxVector centre, x, y, normal;
    double radius = 0, angle = 0;
  };

  explicit kxCvCircle(const Form& form) : kxCvCircle(form.Vectors().data(), size) {}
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
  double Length(double t0, double t1) const { return form_.radius * form_.angle * (t1 - t0); }
  kxVector MeanVec(double t0, double t1) const;
  kxVector AreaVec(double t0, double t1) const;  // of the part, closed by its chord
  // The attribute of the circle with one end moved to p: an arc turns and grows about its other end, a whole
  // circle moves. Null when there is none. The control points of its curve can follow; that at the other end
  // of an arc stays exactly.
  kxPtr<kxAtData> AdjPnt(kxPrmType end, const kxVector& p, kxCntStat keep,
                         std::span<kxVector> followers = {}) const;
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

  Form form_;

  static kxMemList memList;
};
