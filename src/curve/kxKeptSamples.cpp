// The samples of curves while a whole model is meshed or measured.
#include "curve/kxKeptSamples.h"

#include <utility>

static kxKeptSamples* current = nullptr;

kxKeptSamples::kxKeptSamples() : outer_(std::exchange(current, this)) {}
kxKeptSamples::~kxKeptSamples() noexcept(false) { current = outer_; }

kxCvSamples kxKeptSamples::Of(const kxCvData& curve, kxTsType type, int count, double tol) {
  const int* const place = current ? current->places_.Find(&curve) : nullptr;
  if (place) {
    const Kept& kept = current->kept_[*place];
    if (kept.type == type && kept.count == count && kept.tol == tol) return kept.samples;
  }
  kxCvSamples samples;
  curve.PassPnt(type, count, &samples.params, &samples.points, tol);
  if (current && !place) {
    current->kept_.Insert({const_cast<kxCvData*>(&curve), type, count, tol, samples}, -1);
    current->places_[&curve] = current->kept_.Size() - 1;
  }
  return samples;
}
