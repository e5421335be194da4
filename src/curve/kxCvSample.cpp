// Adaptive sampling of a curve: intervals are halved until their chords follow the curve.
#include <algorithm>
#include <cmath>
#include <cstdint>
#include <utility>

#include "curve/kxCvData.h"
#include "curve/kxCvLib.h"
#include "element/kxWorld.h"
#include "foundation/kxKnot.h"
#include "foundation/kxList.h"
#include "mesh/kxAdptTess.h"

namespace {

struct Sample {
  double t;
  kxVector pos;
  bool waits = true;  // the interval behind it is still to be tested
};

class Sampler {
 public:
  Sampler(const kxCvData& curve, kxTsType type, double tol) : curve_(curve), tol_(tol) {
    if (type != kxTsSized) return;
    const double size = kx_World ? kx_World->CvLib()->GetPllnSize() : 0;
    maxLen_ = size > 0 ? size : 100 * tol;
    minLen_ = std::min(10 * tol, 1.0);
  }

  Sample At(double t) const {
    Sample sample = {t, {}};
    curve_.PosDrv(t, &sample.pos, nullptr, nullptr);
    return sample;
  }
  bool IsShort(const Sample& a, const Sample& b) const {
    return minLen_ > 0 && (b.pos - a.pos).Length2() <= minLen_ * minLen_;
  }
  void Refine(kxList<Sample>& samples, std::int64_t tests) const;

 private:
  bool SaysLittle(const Sample& a, const Sample& b) const;
  bool Follows(const Sample& a, const Sample& b, const Sample& middle) const;

  const kxCvData& curve_;
  const double tol_;
  double maxLen_ = 0, minLen_ = 0;  // of a chord; 0 is no limit
};

// Halves the intervals whose chords leave the curve, pass by pass, until so many have been tested.
void Sampler::Refine(kxList<Sample>& samples, std::int64_t tests) const {
  bool isFirst = true;
  for (bool isFiner = true; isFiner && tests > 0;) {
    isFiner = false;
    kxList<Sample> finer;
    finer.reserve(2 * samples.size());
    for (std::size_t i = 0; i + 1 < samples.size(); ++i) {
      const Sample &a = samples[i], &b = samples[i + 1];
      finer.push_back(a);
      if (!a.waits || tests == 0) continue;
      --tests;
      kxAssert(b.t > a.t);
      const Sample middle = At(a.t + (b.t - a.t) * 0.5);
      const bool isHalved = (std::exchange(isFirst, false) && SaysLittle(a, b)) || !Follows(a, b, middle);
      finer.back().waits = isHalved;
      if (isHalved) finer.push_back(middle);
      isFiner |= isHalved;
    }
    finer.push_back(samples.back());
    samples = std::move(finer);
  }
}

// The chord alone says little about a curve of many control points, and nothing about a closed one.
bool Sampler::SaysLittle(const Sample& a, const Sample& b) const {
  return curve_.CtlNum() > 6 ||
         (minLen_ > 0 && a.t == 0 && b.t == 1 && a.pos.IsSame(b.pos, kxCurEps().Eps1()));
}

// The middle of an S lies on its chord, so it is tested where it is farthest off, too. An exact arc is that
// in the middle. A wave of several periods would cross the chord at the quarters again.
bool Sampler::Follows(const Sample& a, const Sample& b, const Sample& middle) const {
  if (maxLen_ > 0 && (b.pos - a.pos).Length2() > maxLen_ * maxLen_) return false;
  if (IsShort(a, b)) return true;
  const auto isOnChord = [&](const Sample& sample) { return kxIsOnChord(sample.pos, a.pos, b.pos, tol_); };
  const auto isOnChordAt = [&](double share) { return isOnChord(At(std::lerp(a.t, b.t, share))); };
  return isOnChord(middle) && (curve_.TstCrc() || (isOnChordAt(0.2) && isOnChordAt(0.8)));
}

}  // namespace

void kxCvData::AdaptiveTessellation(kxDoubleAry* params, kxArray<kxVector>* points, kxTsType type, int count,
                                    double tol) const {
  const Sampler sampler(*this, type, tol);
  kxList<Sample> samples = {sampler.At(0)};
  const kxArray<kxKnot> knots = Knot();
  if (knots.Size()) {
    const int spans = knots.Size() - 1;
    kxAssert(count >= 1 && knots[0].Val() == 0 && knots[spans].Val() == 1);
    for (int i = 1; i < spans; ++i) {
      const Sample sample = sampler.At(knots[i].Val());
      if (!sampler.IsShort(samples.back(), sample)) samples.push_back(sample);
    }
    samples.push_back(sampler.At(1));
    sampler.Refine(samples, std::int64_t{spans} * (count - 1));
  } else if (count > 1) {  // each half has tests of its own
    kxList<Sample> second = {sampler.At(0.5), sampler.At(1)};
    samples.push_back(second[0]);
    for (kxList<Sample>* half : {&samples, &second}) sampler.Refine(*half, (count - 1) / 2);
    samples.insert(samples.end(), second.begin() + 1, second.end());
  } else {
    kxAssert(count != 0);
    samples.push_back(sampler.At(1));
    sampler.Refine(samples, std::abs(count) - 1);
  }

  const int size = static_cast<int>(samples.size());
  if (params) *params = kxDoubleAry(size);
  if (points) *points = kxArray<kxVector>(size);
  for (int i = 0; i < size; ++i) {
    if (params) (*params)[i] = samples[i].t;
    if (points) (*points)[i] = samples[i].pos;
  }
}
