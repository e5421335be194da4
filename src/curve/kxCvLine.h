// Straight lines.
#pragma once

#include "curve/kxCvData.h"

class kxSfPlane;

// Curve data of kind 1: the segment from a start to an end point, linear in t. The operations of the
// interface work on the segment; intersections work on the infinite line through it.
class kxCvLine final : public kxCvData {
  KX_EDITORS
 public:
  kxCvLine() : kxCvLine(kxVector(), kxVector(), kxSpModel) {}
  kxCvLine(const kxVector& start, const kxVector& end, kxSpType space)
      : kxCvData(kxCvIsLine, space), start_(start), end_(end) {}
  kxCvLine(const kxCvLine& other) : kxCvLine(other.start_, other.end_, other.SpType()) {}
  kxCvLine(kxBool asText, const char* buf, int len, int* used);  // a record; used is 0 when it is cut off
  kxCvLine& operator=(const kxCvLine& other);
  ~kxCvLine() override {
    kxInDestructor([this] { kxAssert(CvType() == kxCvIsLine); });
  }

  int MaxLen(kxBool asText) const override;
  char* Encode(kxBool asText, int* len) const override;
  kxVector StrPnt() const override { return start_; }
  kxVector EndPnt() const override { return end_; }
  kxVector StrVec() const override { return end_ - start_; }
  kxVector EndVec() const override { return end_ - start_; }
  void PosDrv(double t, kxVector* pos, kxVector* d1, kxVector* d2) const override;
  void CrvVec(double t, kxVector* curvature) const override;
  kxBool ProjPnt(const kxVector& p, kxVector* foot, double* t, double* dist, kxBool bounded, double maxDist,
                 kxBool useGuess, double guess) const override;
  void PassPnt(kxTsType type, int count, kxDoubleAry* params, kxArray<kxVector>* points,
               double tol) const override;
  kxPolyln Polyline(kxTsType type, int count, double tol) const override;
  double Length(double t0, double t1) const override;
  kxVector MeanVec(double t0, double t1) const override;
  kxVector AreaVec() const override { return {}; }
  int Degree() const override { return 1; }
  kxBox BndBox(double tol) const override;
  kxBndStat BndStat() const override { return kxBndOpen; }
  kxBool OnPlane(const kxVector& p, const kxVector& normal, double tol) const override;
  kxBool IsPlanar(kxVector* p, kxVector* normal, double tol) const override;
  kxBool IsDegen(kxVector* middle, double tol) const override;
  kxBool IsLine(kxVector* start, kxVector* end, double tol) const override;
  kxBool IsSame(const kxCvData* other, double tol) const override;
  kxIntStat IntLine(const kxCvData* other, kxArray<kxVector>* points, kxArray<kxVector>* otherPoints,
                    kxDoubleAry* params, kxDoubleAry* otherParams, double tol) const override;
  kxCvData* Copy() const override { return new kxCvLine(*this); }
  kxCvData* Planar(const kxVector& p, const kxVector& normal) const override;
  kxCvData* AdjPnt(kxPrmType end, const kxVector& p, kxCntStat keep, kxBool inPlace) const override;
  kxCvData* AdjVec(kxPrmType end, const kxVector& v) const override;
  kxCvData* Divide(double t0, double t1, kxBool* done, kxCvData** before, kxCvData** after) const override;
  kxCvData* Merge(const kxCvData* previous, const kxCvData* next, kxBool* done, double* t0,
                  double* t1) const override;
  kxCvData& Move(const kxVector& d) override;
  kxCvData& Rotate(const kxVector& p, const kxVector& axis, double angle) override;
  kxCvData& Scale(const kxVector& centre, double factor) override;
  kxCvData& Mirror(const kxVector& p, const kxVector& normal) override;
  kxCvData& Trans(const kxMatrix& m) override;
  kxCvData& Reverse() override;

  static kxVector MeanVec(const kxVector& start, const kxVector& end);  // of the segment between two points
  kxVector PosPnt(double t) const { return t == 1 ? end_ : start_ + t * (end_ - start_); }

  // Where p lies: 0 off the line, 1 on it or, bounded, at one of its ends, 2 between them.
  kxIntStat PrmPnt(const kxVector& p, kxVector* foot, double* t, kxBool bounded) const;
  // -1 skew, 0 apart, 1 one line or a touching degenerate one, 3 a point. With nearest, and in parameter
  // spaces, lines that do not meet answer 3 with their closest points.
  kxIntStat IntLine(const kxCvLine& other, kxVector* p1, kxVector* p2, double* t1, double* t2,
                    kxBool nearest) const;
  // 0 apart, 1 in the plane, 3 a point.
  kxIntStat IntPlane(const kxSfPlane& plane, kxVector* p, double* t, double* u, double* v) const;

 private:
  kxVector start_;
  kxVector end_;
};
