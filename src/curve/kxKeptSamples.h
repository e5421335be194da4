// The samples of curves, kept for as long as a whole model is meshed: then the two faces of an edge and its
// polyline share them.
#pragma once

#include "curve/kxCvData.h"
#include "foundation/kxPtrMap.h"

// What PassPnt answers, in the direction of the data. Not to be changed: others may share it.
struct kxCvSamples {
  kxDoubleAry params;
  kxArray<kxVector> points;
};

// While one of these lives, the curves may only be replaced, not changed. They may be deleted.
class kxKeptSamples {
 public:
  kxKeptSamples();
  ~kxKeptSamples() noexcept(false);
  kxKeptSamples(const kxKeptSamples&) = delete;
  kxKeptSamples& operator=(const kxKeptSamples&) = delete;

  static kxCvSamples Of(const kxCvData& curve, kxTsType type, int count, double tol);

 private:
  struct Kept {
    kxPtr<kxCvData> curve;  // so that no other takes its place in memory
    kxTsType type;
    int count;
    double tol;
    kxCvSamples samples;
  };

  kxPtrMap<kxCvData, int> places_;  // in the array
  kxArray<Kept> kept_;
  kxKeptSamples* const outer_;
};
