// A flat rectangle. Its local coordinates (U, V) run over [umin, umin + ulen] x [vmin, vmin + vlen] along the
// unit axes x and y; z = x cross y. XpType tells how the unit square (u, v) lies on it: 0 to 3 are quarter
// turns, 4 to 7 their mirror images, whose normal is -z.
#pragma once

#include "surface/kxSfData.h"

class kxCvLine;

class kxSfPlane final : public kxSfData {
 public:
  kxSfPlane() : kxSfData(kxSfIsPlane) {}  // the unit square of the xy plane
  // The unit square of a plane given by a point and a normal, which is stored as it is.
  kxSfPlane(const kxVector& point, const kxVector& normal);
  // The local box with the corners (su ua, sv va) and (su ub, sv vb); the first becomes (0, 0), the second
  // (1, 1).
  kxSfPlane(double su, double sv, const kxVector& origin, const kxVector& x, const kxVector& y,
            const kxVector& z, double ua, double va, double ub, double vb);
  // Reads the "plane  " record; used is 0 when it is cut off.
  kxSfPlane(kxBool asText, const char* buf, int len, int* used);
  kxSfPlane(const kxSfPlane& other) : kxSfData(kxSfIsPlane), shape_(other.shape_) {}
  kxSfPlane& operator=(const kxSfPlane& other) {
    shape_ = other.shape_;
    return *this;
  }
  ~kxSfPlane() override {
    kxInDestructor([this] { kxAssert(SfType() == kxSfIsPlane); });
  }

  // A line: kxIntPoint with the point, its parameters and the line's; kxIntSame when it lies in the plane.
  kxIntStat IntLine(const kxCvLine& line, kxVector* point, double* u, double* v, double* t) const;
  // Another plane: kxIntPoint with a unit piece of the common line; kxIntSame when both are one plane.
  kxIntStat IntPlane(const kxSfPlane& other, kxCvLine* line) const;
  kxVector PosPnt(double u, double v) const;
  // The foot of a point, and the side of z it lies on: kxIntNone above, kxIntSame on the plane, kxIntBelow.
  kxIntStat PrmPnt(const kxVector& point, kxVector* foot, double* u, double* v) const;

  kxStat IsValid() const override;
  int MaxLen(kxBool asText) const override;
  char* Encode(kxBool asText, int* len) const override;
  kxBool PosDrv(double u, double v, kxVector* pos, kxVector* du = nullptr, kxVector* dv = nullptr,
                kxVector* normal = nullptr, kxVector* duu = nullptr, kxVector* duv = nullptr,
                kxVector* dvu = nullptr, kxVector* dvv = nullptr, kxVector* normalDu = nullptr,
                kxVector* normalDv = nullptr) const override;
  kxBool CrvVec(double u, double v, kxVector* normal, kxVector* d1, kxVector* d2, double* k1,
                double* k2) const override;
  // Beside the rectangle by EpsMdl, or by what a file may have rounded off, counts as inside. A foot farther
  // outside fails, but it and its distance are written.
  kxBool ProjPnt(const kxVector& point, kxVector* foot, double* u, double* v, double* dist, kxBool inside,
                 double maxDist, kxBool useStart, double uStart, double vStart) const override;
  void GridPnt(kxTsType type, int n, int* nu, int* nv, kxArray<kxVector>* params, kxArray<kxVector>* points,
               kxArray<kxVector>* normals, double tol) const override;
  kxPolygon Polygon(kxTsType type, kxBool withNormals, int n, double tol) const override;
  double Area(double ua, double va, double ub, double vb) const override;
  int Degree(kxPrmType) const override { return 1; }
  kxBox BndBox(double tol) const override;
  kxBndStat BndStat(kxPrmType, double) const override { return kxBndOpen; }
  kxBool IsDegen(kxPrmType, kxVector*, double) const override { return kxFalse; }
  kxBool IsPlane(kxVector* point, kxVector* du, kxVector* dv, kxVector* normal, double* uLen, double* vLen,
                 double tol) const override;
  kxBool IsTabul(kxCvData** profile, kxVector* direction, kxPrmType* along, double tol) const override;
  kxBool IsRuled(kxCvData** first, kxCvData** second, kxPrmType* along, double tol) const override;
  kxBool IsSame(const kxSfData* other, double tol) const override;
  kxSfPlane* Copy() const override { return new kxSfPlane(*this); }
  kxCvData* IsoPrm(kxPrmType type, double value) const override;

  kxVector Orig() const override { return shape_.origin; }
  kxVector XAxis() const override { return shape_.axis[0]; }
  kxVector YAxis() const override { return shape_.axis[1]; }
  kxVector ZAxis() const override { return shape_.axis[2]; }
  double PrmLen(kxPrmType direction) const override;
  double PrmMin(kxPrmType direction) const override;
  double PrmMax(kxPrmType direction) const override;
  kxXpType XpType() const override { return shape_.xpType; }

  kxSfPlane& Move(const kxVector& d) override;
  kxSfPlane& Rotate(const kxVector& point, const kxVector& axis, double angle) override;
  kxSfPlane& Scale(const kxVector& centre, double factor) override;
  kxSfPlane& Mirror(const kxVector& point, const kxVector& normal) override;
  kxSfPlane& Trans(const kxMatrix& m) override;
  kxSfPlane& Reverse() override;
  kxSfPlane& RotPrm(int code) override;

 private:
  struct Shape {
    kxVector origin;
    kxVector axis[3] = {{1, 0, 0}, {0, 1, 0}, {0, 0, 1}};
    double min[2] = {0, 0};
    double len[2] = {1, 1};
    kxXpType xpType = kxXpType(0);
  };

  kxVector Deriv(int i) const;  // of the point by u (0) or v (1)
  kxVector Normal() const { return shape_.xpType < 4 ? shape_.axis[2] : -shape_.axis[2]; }
  // The parameters of origin + d. With inside, they are moved into the unit square; false when that moves the
  // point along an axis by more than ProjPnt allows.
  bool Params(const kxVector& d, bool inside, double* u, double* v) const;

  Shape shape_;
};
