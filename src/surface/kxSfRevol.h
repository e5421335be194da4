// Exact descriptions of the cylinders, cones, spheres and tori that surface data may carry beside its
// free-form geometry. They live for one operation: GenRevol reads the vectors stored on the data (the
// attribute "_!RvlDat"), GetRevol writes them back.
//
//   [0]  kind, r1, r2        1 sphere (radius, 0), 2 cylinder (radius, 0), 3 cone (radius at the profile's
//   start and
//                            one unit of z further on), 4 torus (major, minor)
//   [1]  O                   a point of the axis
//   [2]  X, [3] Y, [4] Z     right-handed unit frame: Z the axis, X and Z span the plane of the profile
//   [5]  angle, along, 0     sweep in [0, 2 pi]; along 3: v runs along the profile, 1: u does, backwards
//   [6]  0, [7] start, [8] end                     profile of a cylinder or cone, a segment
//   [6]  1 r 0, [7] centre, [8] x, [9] y, [10] normal, [11] sweep 0 0    profile of a sphere or torus, an arc
#pragma once

#include "foundation/kxMemory.h"
#include "foundation/kxPtr.h"
#include "foundation/kxTypes.h"
#include "foundation/kxVector.h"

class kxAtData;
class kxMatrix;

enum kxRvlType : int { kxRvlSphere = 1, kxRvlCylinder = 2, kxRvlCone = 3, kxRvlTorus = 4 };

class kxSfRevol : public kxMemory {
 public:
  static constexpr int maxVectors = 12;

  // Raises kxErrAssert for vectors that don't describe one of the four kinds.
  static kxPtr<kxSfRevol> GenRevol(const kxVector* vectors, int n);
  // Side code 1 to 4 as the iso-curve (type, value) on it; true when a negative code runs it backwards.
  static kxBool BndPrmType(int side, kxPrmType* type, double* value);

  static void* operator new(std::size_t size);
  static void operator delete(void* block, std::size_t size);
  static void DelList();

  kxRvlType RvlType() const { return type_; }

  // As in kxSfData; curves are told by their side code.
  virtual kxBool PosDrv(double u, double v, kxVector* pos, kxVector* du = nullptr, kxVector* dv = nullptr,
                        kxVector* normal = nullptr, kxVector* duu = nullptr, kxVector* duv = nullptr,
                        kxVector* dvu = nullptr, kxVector* dvv = nullptr, kxVector* normalDu = nullptr,
                        kxVector* normalDv = nullptr) const;
  virtual kxBool ProjPnt(const kxVector& point, kxVector* foot, double* u, double* v, double* dist,
                         kxBool inside, double maxDist, kxBool useStart, double uStart, double vStart) const;
  virtual kxBool IsTabul(int* side, kxVector* direction, kxPrmType* along) const;
  virtual kxBool IsRevol(int* side, kxVector* origin, kxVector* x, kxVector* y, kxVector* z, double* angle,
                         kxPrmType* along) const;
  virtual kxBool IsRuled(int* first, int* second, kxPrmType* along) const;
  // The exact circle on a side (value 0 or 1) as a new "_!CrcDat" attribute; null when it is a line or a
  // point.
  virtual kxPtr<kxAtData> IsoPrm(kxPrmType type, double value) const = 0;
  virtual void Move(const kxVector& d);
  virtual void Rotate(const kxVector& point, const kxVector& axis, double angle);
  virtual void Scale(const kxVector& centre, double factor);
  virtual void Mirror(const kxVector& point, const kxVector& normal);
  virtual void Trans(const kxMatrix& m);  // a rigid motion, possibly with a reflection
  virtual void Reverse() = 0;
  virtual void RotPrm(int code) = 0;  // 1 to 3 quarter turns
  virtual void GetRevol(kxVector* vectors, int* n) const;

 protected:
  // A point of the profile and its derivatives.
  struct Profile {
    kxVector pos, d1, d2;
  };

  kxSfRevol(const kxVector* vectors, int n);

  virtual Profile ProfileAt(double s) const = 0;
  virtual kxVector ProfileFoot(const kxVector& point, double* s) const = 0;  // s not limited to [0, 1]

  kxPtr<kxAtData> CircleThrough(const kxVector& profilePoint) const;
  bool IsOnPlane(const kxVector& point, double tol) const;  // the plane of the profile

  kxRvlType type_;
  kxVector origin_, x_, y_, z_;
  kxPrmType along_;
  double r1_, r2_;
  double angle_;
};

class kxSfRevLine : public kxSfRevol {
 public:
  kxBool IsTabul(int* side, kxVector* direction, kxPrmType* along) const override;
  kxBool IsRuled(int* first, int* second, kxPrmType* along) const override;
  kxPtr<kxAtData> IsoPrm(kxPrmType type, double value) const override;
  void Move(const kxVector& d) override;
  void Rotate(const kxVector& point, const kxVector& axis, double angle) override;
  void Scale(const kxVector& centre, double factor) override;
  void Mirror(const kxVector& point, const kxVector& normal) override;
  void Trans(const kxMatrix& m) override;
  void Reverse() override;
  void RotPrm(int code) override;
  void GetRevol(kxVector* vectors, int* n) const override;

 protected:
  kxSfRevLine(const kxVector* vectors, int n);
  Profile ProfileAt(double s) const override;
  kxVector ProfileFoot(const kxVector& point, double* s) const override;

  kxVector start_, end_;

 private:
  void calcConeRadi();
};

class kxSfCylind final : public kxSfRevLine {
 public:
  kxSfCylind(const kxVector* vectors, int n);
};

class kxSfCone final : public kxSfRevLine {
 public:
  kxSfCone(const kxVector* vectors, int n);
};

// r2_ is the radius of the arc.
class kxSfRevCirc : public kxSfRevol {
 public:
  kxPtr<kxAtData> IsoPrm(kxPrmType type, double value) const override;
  void Move(const kxVector& d) override;
  void Rotate(const kxVector& point, const kxVector& axis, double angle) override;
  void Scale(const kxVector& centre, double factor) override;
  void Mirror(const kxVector& point, const kxVector& normal) override;
  void Trans(const kxMatrix& m) override;
  void Reverse() override;
  void RotPrm(int code) override;
  void GetRevol(kxVector* vectors, int* n) const override;

 protected:
  kxSfRevCirc(const kxVector* vectors, int n);
  Profile ProfileAt(double s) const override;
  kxVector ProfileFoot(const kxVector& point, double* s) const override;

  kxVector centre_, arcX_, arcY_, arcNormal_;
  double sweep_;
};

class kxSfSphere final : public kxSfRevCirc {
 public:
  kxSfSphere(const kxVector* vectors, int n);
};

class kxSfTorus final : public kxSfRevCirc {
 public:
  kxSfTorus(const kxVector* vectors, int n);
};
