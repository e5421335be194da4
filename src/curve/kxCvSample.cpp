// Adaptive sampling of a curve: intervals are halved until their chords follow the curve.
#include <algorithm>
#include <cstdint>
#include <functional>
#include <limits>

#include "curve/kxCvData.h"
#include "curve/kxCvLib.h"
#include "element/kxWorld.h"
#include "foundation/kxKnot.h"
#include "mesh/kxAdptTess.h"

namespace {

// The samples of one call.
class Samples {
 public:
  explicit Samples(const kxVector& start) : head_(new kxAdptTessList(0, start)) {}
  Samples(const Samples&) = delete;
  Samples& operator=(const Samples&) = delete;
  ~Samples() noexcept(false) {
    while (head_) {
      kxAdptTessList* const next = head_->Next();
      delete head_->Delete();
      head_ = next;
    }
  }

  kxAdptTessList* Head() const { return head_; }

 private:
  kxAdptTessList* head_;
};

kxAdptTessList* AddAfter(kxAdptTessList* node, double t, const kxVector& pos) {
  node->Add(new kxAdptTessList(t, pos));
  return node->Next();
}

auto PointsOf(const kxCvData& curve) {
  return [&curve](double t) {
    kxVector pos;
    curve.PosDrv(t, &pos, nullptr, nullptr);
    return pos;
  };
}

}  // namespace

void kxCvData::AdaptiveTessellation(kxDoubleAry* params, kxArray<kxVector>* points, kxTsType type, int count,
                                    double tol) const {
  double maxLen = 0, minLen = 0;
  if (type == kxTsSized) {
    const double size = kx_World ? kx_World->CvLib()->GetPllnSize() : 0;
    maxLen = size > 0 ? size : 100 * tol;
    minLen = std::min(10 * tol, 1.0);
  }
  const auto at = PointsOf(*this);

  const Samples samples(at(0));
  kxAdptTessList* last = samples.Head();
  kxAdptTessRingBuffer ring;
  const auto add = [&](double t, const kxVector& pos) {
    kxAdptTessList* const previous = last;
    last = AddAfter(previous, t, pos);
    ring.AddPair(previous, last);
  };

  const kxArray<kxKnot> knots = Knot();
  if (knots.Size()) {
    const int spans = knots.Size() - 1;
    kxAssert(count >= 1 && knots[0].Val() == 0 && knots[spans].Val() == 1);
    for (int i = 1; i < spans; ++i) {
      const kxVector pos = at(knots[i].Val());
      if (type != kxTsSized || (pos - last->GetPos()).Length2() > minLen * minLen) add(knots[i].Val(), pos);
    }
    add(1, at(1));
    const std::int64_t rounds = std::int64_t{spans} * (count - 1);
    ProcessRingBuffer(&ring,
                      static_cast<int>(std::min<std::int64_t>(rounds, std::numeric_limits<int>::max())), tol,
                      maxLen, minLen);
  } else if (count > 1) {
    // Each half has a budget of its own.
    for (double end : {0.5, 1.0}) {
      ring = kxAdptTessRingBuffer();
      add(end, at(end));
      ProcessRingBuffer(&ring, (count - 1) / 2, tol, maxLen, minLen);
    }
  } else {
    kxAssert(count != 0);
    add(1, at(1));
    ProcessRingBuffer(&ring, std::abs(count) - 1, tol, maxLen, minLen);
  }

  int size = 0;
  for (const kxAdptTessList* node = samples.Head(); node; node = node->Next()) ++size;
  if (params) *params = kxDoubleAry(size);
  if (points) *points = kxArray<kxVector>(size);
  int i = 0;
  for (const kxAdptTessList* node = samples.Head(); node; node = node->Next(), ++i) {
    if (params) (*params)[i] = node->GetParam();
    if (points) (*points)[i] = node->GetPos();
  }
}

int kxCvData::ProcessRingBuffer(kxAdptTessRingBuffer* ring, int rounds, double tol, double maxLen,
                                double minLen) const {
  kxAssert(ring != nullptr);
  const auto at = PointsOf(*this);
  std::function<kxVector(double t)> beside;  // the middle, where an exact arc is farthest from its chord
  if (!TstCrc()) beside = at;
  int round = 0;
  for (; round < rounds; ++round) {
    kxAdptTessList *a, *b;
    ring->GetProcessPair(a, b);
    if (!a) break;
    kxAssert(b && b->GetParam() > a->GetParam());
    const double t = a->GetParam() + (b->GetParam() - a->GetParam()) * 0.5;
    const kxVector pos = at(t);

    // The chord alone says little about a curve of many control points, and nothing about a closed one.
    const auto isClosed = [&] {
      return minLen > 0 && a->GetParam() == 0 && b->GetParam() == 1 &&
             a->GetPos().IsSame(b->GetPos(), kxCurEps().Eps1());
    };
    if (round == 0 && (CtlNum() > 6 || isClosed())) {
      ring->DivideAtMiddle(pos, t, ring, a, b);
    } else {
      ring->DivideAtMiddle(pos, t, ring, a, b, tol, maxLen, minLen, beside);
    }
  }
  return round;
}
