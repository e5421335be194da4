// Exact cylinders, cones, spheres and tori.
#pragma once

#include <array>
#include <optional>
#include <span>

#include "curve/kxCvCircle.h"
#include "foundation/kxMemory.h"
#include "foundation/kxPtr.h"
#include "foundation/kxTypes.h"
#include "foundation/kxVector.h"

class kxAtData;
class kxMatrix;
class kxSurface;

enum kxRvlType : int { kxRvlSphere = 1, kxRvlCylinder = 2, kxRvlCone = 3, kxRvlTorus = 4 };

// An exact surface of revolution: a profile, which is a segment or an arc q(s), s from 0 to 1, turned by t
// about an axis:
//
//   S(t, s) = O + a (cos t X + sin t Y) + h Z      a, h: the coordinates of q(s) - O along X and Z
//
// Such surfaces are stored as free-form surface data; to keep them exact, the data carries a record beside
// its own form in the attribute "_!RvlDat", and builds one of these objects from it when it is used. Hosts
// and attributes have the record as 9 or 12 vectors:
//
//   [0]          (kind, r1, r2)   sphere and cylinder: radius and 0; torus: major and minor radius;
//                                 cone: radius at the profile's start, and one unit of Z further on
//   [1]          O                a point of the axis; the centre of a sphere or torus
//   [2] [3] [4]  X, Y, Z          a right-handed frame of unit vectors: Z is the axis, q lies along X and Z
//   [5]          (A, along, 0)    0 <= A <= 2 pi; along 3: t = u A, s = v; along 1: t = v A, s = 1 - u
//   [6] [7] [8]  0, start, end    the profile of a cylinder or cone
//   [6] to [11]                   the profile of a sphere or torus, in the form of kxCvCircle
class kxSfRevol : public kxMemory {
 public:
  static constexpr int lineSize = 9;
  static constexpr int arcSize = 12;

  // The record by names.
  struct Form {
    static Form From(const kxVector* record, int n);
    static std::optional<Form> Exact(const kxSurface& surface);  // the record attached to a surface
    std::array<kxVector, arcSize> Vectors() const;               // of which the first Size() are the record
    int Size() const { return IsRuled() ? lineSize : arcSize; }
    bool IsRuled() const { return kind == kxRvlCylinder || kind == kxRvlCone; }
    kxVector OnAxis(const kxVector& p) const { return origin + (p - origin) * z * z; }

    kxRvlType kind{};
    double r1 = 0, r2 = 0;
    kxVector origin, x, y, z;
    double angle = 0;
    kxPrmType along = kxPrmV;
    kxVector start{}, end{};  // the profile of a cylinder or cone
    kxCvCircle::Form arc{};   // the profile of a sphere or torus
  };

  static kxBool IsRecord(const kxVector* record, int n);  // whether GenRevol accepts it
  static kxPtr<kxSfRevol> GenRevol(const kxVector* record, int n);
  void GetRevol(kxVector* record, int* n) const;

  // The side 1 to 4 of the unit square as the curve u = value or v = value; true when a negative side runs it
  // backwards.
  static kxBool BndPrmType(int side, kxPrmType* type, double* value);

  static void* operator new(std::size_t size);
  static void operator delete(void* block, std::size_t size);
  static void DelList();

  kxRvlType RvlType() const { return form_.kind; }

  // As in kxSfData, but curves are named by their sides.
  kxBool PosDrv(double u, double v, kxVector* pos, kxVector* du = nullptr, kxVector* dv = nullptr,
                kxVector* normal = nullptr, kxVector* duu = nullptr, kxVector* duv = nullptr,
                kxVector* dvu = nullptr, kxVector* dvv = nullptr, kxVector* normalDu = nullptr,
                kxVector* normalDv = nullptr) const;
  void GridPos(std::span<const double> us, std::span<const double> vs, kxVector* points) const;
  // With inside, a foot that lies outside in one parameter is still accepted: the exact surface may end a
  // little before its face does.
  kxBool ProjPnt(const kxVector& point, kxVector* foot, double* u, double* v, double* dist, kxBool inside,
                 double maxDist, kxBool useStart, double uStart, double vStart) const;
  virtual kxBool IsTabul(int* side, kxVector* direction, kxPrmType* along) const;
  kxBool IsRevol(int* side, kxVector* origin, kxVector* x, kxVector* y, kxVector* z, double* angle,
                 kxPrmType* along) const;
  virtual kxBool IsRuled(int* first, int* second, kxPrmType* along) const;
  // The exact circle of a side, value 0 or 1, as a new attribute "_!CrcDat"; null for a line and for a point.
  kxPtr<kxAtData> IsoPrm(kxPrmType type, double value) const;

  void Move(const kxVector& d);
  void Rotate(const kxVector& point, const kxVector& axis, double angle);
  void Scale(const kxVector& centre, double factor);
  void Mirror(const kxVector& point, const kxVector& normal);
  void Trans(const kxMatrix& m);  // a rigid motion, also one with a reflection
  void Reverse();                 // exchanges u and v
  void RotPrm(int code);          // turns the unit square by 1 to 3 quarter turns

 protected:
  struct Profile {
    kxVector pos, d1, d2;
  };

  kxSfRevol(const kxVector* record, int n);

  const kxVector& Origin() const { return form_.origin; }
  const kxVector& X() const { return form_.x; }
  const kxVector& Y() const { return form_.y; }
  const kxVector& Z() const { return form_.z; }
  double Angle() const { return form_.angle; }
  bool IsAlongV() const { return form_.along == kxPrmV; }

  virtual Profile ProfileAt(double s) const = 0;
  // The nearest point on the whole line or circle of the profile, and its parameter. Where all are as near,
  // inside asks for one of the profile.
  virtual kxVector ProfileFoot(const kxVector& point, bool inside, double* s) const = 0;
  virtual kxVector ProfileMean() const = 0;               // its centre of gravity
  virtual kxPtr<kxAtData> ProfileCircle(double t) const;  // turned by t; null for a segment
  virtual void ReverseProfile() = 0;
  virtual void calcConeRadi() {}  // after a change of the profile

  Form form_;

 private:
  template <class OfPoint, class OfDirection>
  void Map(OfPoint ofPoint, OfDirection ofDirection);
  void ToggleAlong() { form_.along = IsAlongV() ? kxPrmU : kxPrmV; }
  kxVector InPlane(const kxVector& q) const;  // from the origin; q must lie in the plane of X and Z
};

class kxSfRevLine : public kxSfRevol {
 public:
  kxBool IsRuled(int* first, int* second, kxPrmType* along) const override;

 protected:
  using kxSfRevol::kxSfRevol;

  const kxVector& Start() const { return form_.start; }
  const kxVector& End() const { return form_.end; }

  Profile ProfileAt(double s) const override;
  kxVector ProfileFoot(const kxVector& point, bool inside, double* s) const override;
  kxVector ProfileMean() const override;
  void ReverseProfile() override;
};

class kxSfCylind final : public kxSfRevLine {
 public:
  kxSfCylind(const kxVector* record, int n) : kxSfRevLine(record, n) {}
  kxBool IsTabul(int* side, kxVector* direction, kxPrmType* along) const override;
};

class kxSfCone final : public kxSfRevLine {
 public:
  kxSfCone(const kxVector* record, int n) : kxSfRevLine(record, n) {}

 private:
  void calcConeRadi() override;
};

class kxSfRevCirc : public kxSfRevol {
 protected:
  using kxSfRevol::kxSfRevol;

  const kxCvCircle::Form& Arc() const { return form_.arc; }

  Profile ProfileAt(double s) const override;
  kxVector ProfileFoot(const kxVector& point, bool inside, double* s) const override;
  kxVector ProfileMean() const override;
  kxPtr<kxAtData> ProfileCircle(double t) const override;
  void ReverseProfile() override;
};

// Of the two places for the minor radius, that in the profile holds.
class kxSfSphere final : public kxSfRevCirc {
 public:
  kxSfSphere(const kxVector* record, int n) : kxSfRevCirc(record, n) { form_.r2 = 0; }
};

class kxSfTorus final : public kxSfRevCirc {
 public:
  kxSfTorus(const kxVector* record, int n) : kxSfRevCirc(record, n) { form_.r2 = Arc().radius; }
};
