// Indexed polygon meshes: how surfaces are drawn.
#pragma once

#include "foundation/kxPtr.h"
#include "mesh/kxCache.h"
#include "mesh/kxIndexed.h"

class kxMatrix;

// Points, and the point indices of each polygon, fan or strip, closed by a negative entry: -1, or down to -4
// where a producer marks polygons. Normals, texture coordinates (Crd) and colours (Col) are absent, one for
// each point, or addressed by an index list of their own that runs parallel to the index list. Copies share
// the arrays and the cache, so a point changed through one is changed in all; Copy() is independent.
class kxPolygon : public kxIndexed<kxPolygon> {
 public:
  enum Flag : int {
    Ccw = 0x01,    // counter-clockwise polygons
    Cvx = 0x02,    // convex polygons
    Err = 0x04,    // the producer met an error
    Fan = 0x10,    // the index list holds triangle fans
    Strip = 0x20,  // the index list holds triangle strips
  };

  kxPolygon() = default;

  // These copy the arrays.
  kxPolygon(const kxArray<kxVector>& points, const kxIntAry& indices, kxBool ccw, kxBool cvx, kxBool fan,
            kxBool strip);
  kxPolygon(const kxArray<kxVector>& points, const kxIntAry& indices, const kxArray<kxVector>& normals,
            kxBool ccw, kxBool cvx, kxBool fan, kxBool strip);
  kxPolygon(const kxArray<kxVector>& points, const kxIntAry& indices, const kxArray<kxVector>& normals,
            const kxArray<kxVector>& coords, kxBool ccw, kxBool cvx, kxBool fan, kxBool strip);
  kxPolygon(const kxArray<kxVector>& points, const kxIntAry& indices, const kxArray<kxVector>& normals,
            const kxArray<kxVector>& coords, const kxIntAry& normalIndices, const kxIntAry& coordIndices,
            kxBool ccw, kxBool cvx, kxBool fan, kxBool strip);
  kxPolygon(const kxArray<kxVector>& points, const kxIntAry& indices, const kxArray<kxVector>& normals,
            const kxArray<kxVector>& coords, const kxArray<kxVector>& colors, kxBool ccw, kxBool cvx,
            kxBool fan, kxBool strip);
  kxPolygon(const kxArray<kxVector>& points, const kxIntAry& indices, const kxArray<kxVector>& normals,
            const kxArray<kxVector>& coords, const kxArray<kxVector>& colors, const kxIntAry& normalIndices,
            const kxIntAry& coordIndices, const kxIntAry& colorIndices, kxBool ccw, kxBool cvx, kxBool fan,
            kxBool strip);
  kxPolygon(const kxVector* points, int pointNum, const int* indices, int indexNum, const kxVector* normals,
            int normalNum, const kxVector* coords, int coordNum, const kxVector* colors, int colorNum,
            const int* normalIndices, int normalIndexNum, const int* coordIndices, int coordIndexNum,
            const int* colorIndices, int colorIndexNum, kxBool ccw, kxBool cvx, kxBool fan, kxBool strip);

  kxVector& GetNorm(int i) const { return normals_[i]; }
  kxVector& GetCrd(int i) const { return coords_[i]; }
  kxVector& GetCol(int i) const { return colors_[i]; }
  int& GetNormIdx(int i) const { return normalIndices_[i]; }
  int& GetCrdIdx(int i) const { return coordIndices_[i]; }
  int& GetColIdx(int i) const { return colorIndices_[i]; }
  int NormSize() const { return normals_.Size(); }
  int CrdSize() const { return coords_.Size(); }
  int ColSize() const { return colors_.Size(); }
  int NormIdxSize() const { return normalIndices_.Size(); }
  int CrdIdxSize() const { return coordIndices_.Size(); }
  int ColIdxSize() const { return colorIndices_.Size(); }
  kxArray<kxVector>& GetNorm_() { return normals_; }
  kxIntAry& GetSegIdx_() { return segments_; }
  int& GetFlag_() { return flags_; }
  kxPtr<kxCache>& GetCachePtr_() { return cache_; }

  kxPolygon& AddNorm(const kxVector& normal) { return normals_.Insert(normal, -1), *this; }
  kxPolygon& AddNorm(const kxArray<kxVector>& normals) { return Add(normals_, normals), *this; }
  kxPolygon& NormResize(int n) { return normals_.Resize(n), *this; }
  kxPolygon& ClrNorm() { return normals_.Clear(), *this; }
  kxPolygon& Clear();  // keeps the flags

  kxPolygon& SetCcw() { return Set(Ccw); }
  kxPolygon& SetCvx() { return Set(Cvx); }
  kxPolygon& SetErr() { return Set(Err); }
  kxPolygon& SetFan() { return Set(Fan); }
  kxPolygon& SetStrip() { return Set(Strip); }
  kxPolygon& ClrCcw() { return Clr(Ccw); }
  kxPolygon& ClrCvx() { return Clr(Cvx); }
  kxPolygon& ClrErr() { return Clr(Err); }
  kxPolygon& ClrFan() { return Clr(Fan); }
  kxPolygon& ClrStrip() { return Clr(Strip); }
  kxPolygon& TglCcw() { return Tgl(Ccw); }
  kxPolygon& TglCvx() { return Tgl(Cvx); }
  kxPolygon& TglErr() { return Tgl(Err); }
  kxPolygon& TglFan() { return Tgl(Fan); }
  kxPolygon& TglStrip() { return Tgl(Strip); }
  kxBool TstCcw() const { return Tst(Ccw); }
  kxBool TstCvx() const { return Tst(Cvx); }
  kxBool TstErr() const { return Tst(Err); }
  kxBool TstFan() const { return Tst(Fan); }
  kxBool TstStrip() const { return Tst(Strip); }

  kxPolygon Copy() const;
  kxPolygon& Append(const kxPolygon& other);
  kxPolygon& Trans(const kxMatrix& m);  // normals as directions

  // The distance from p to a mesh of single triangles; any other raises kxErrInvPolygon. On request the
  // nearest point, and where the first triangle that holds it starts in the index list. Without triangles:
  // infinity, (0, 0, 0) and -1.
  double DistPnt(const kxVector& p, kxVector* nearest, int* index) const;

 private:
  friend class kxPolyln;

  // The distance from p to a closed triangle or segment, and the nearest point.
  static double distTriPnt(const kxVector& a, const kxVector& b, const kxVector& c, const kxVector& p,
                           kxVector* nearest);
  static double distLinePnt(const kxVector& a, const kxVector& b, const kxVector& p, kxVector* nearest);

  void ChkAppend() const;  // that it can be joined with another
  kxPolygon& Set(int flag) { return flags_ |= flag, *this; }
  kxPolygon& Clr(int flag) { return flags_ &= ~flag, *this; }
  kxPolygon& Tgl(int flag) { return flags_ ^= flag, *this; }
  kxBool Tst(int flag) const { return (flags_ & flag) != 0; }

  kxArray<kxVector> normals_;
  kxArray<kxVector> coords_;
  kxArray<kxVector> colors_;
  kxIntAry normalIndices_;
  kxIntAry coordIndices_;
  kxIntAry colorIndices_;
  int flags_ = Ccw | Cvx;
  kxIntAry segments_;  // carried along, not interpreted
  kxPtr<kxCache> cache_;
};
