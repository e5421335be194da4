// Point projection for curves without a closed form: steps along the tangent, and for curves of several
// pieces a search among them.
#include <algorithm>
#include <cmath>
#include <limits>

#include "curve/kxCvData.h"
#include "foundation/kxBox.h"

namespace {

constexpr double sharp = 0.01;   // the steps converge within this share of the tolerance
constexpr double flat2 = 1e-16;  // a derivative of at most this squared length has no direction

}  // namespace

kxBool kxCvData::projInitParam(const kxVector& p, double* t) const {
  kxAssert(t && Segment(nullptr, nullptr, nullptr) <= 1);
  const double tol = UseTol(0) * sharp;
  if (p.IsSame(StrPnt(), tol)) {
    *t = 0;
    return kxTrue;
  }
  if (p.IsSame(EndPnt(), tol)) {
    *t = 1;
    return kxTrue;
  }
  kxVector middle, tangent;
  PosDrv(0.5, &middle, &tangent, nullptr);
  if (tangent.Length2() <= flat2) return kxFalse;
  *t = 0.5 + (p - middle) * tangent / tangent.Length2();
  return kxTrue;
}

kxBool kxCvData::projRealParam(const kxVector& p, double t0, double maxDist, kxBool bounded, kxVector* foot,
                               double* t, double* dist) const {
  const double tol = UseTol(0) * sharp;
  double param = t0;
  kxVector pos, tangent, previous = p;
  for (int steps = 0;;) {
    PosDrv(param, &pos, &tangent, nullptr);
    if (pos.IsSame(previous, tol)) break;
    if (tangent.Length2() <= flat2) return kxFalse;
    param += (p - pos) * tangent / tangent.Length2();
    if (!(std::abs(param) <= 1000) || ++steps == 40) return kxFalse;
    previous = pos;
  }
  if (bounded && (param < 0 || param > 1)) {
    const kxVector end = param < 0 ? StrPnt() : EndPnt();
    if (!pos.IsSame(end, kxCurEps().Eps1())) return kxFalse;
    pos = end;
  }
  const double distance = (pos - p).Length();
  if (maxDist > 0 && distance > maxDist) return kxFalse;
  if (foot) *foot = pos;
  if (t) *t = param;
  if (dist) *dist = distance;
  return kxTrue;
}

kxBool kxCvData::ProjPntNoSegment(const kxVector& p, kxVector* foot, double* t, double* dist, kxBool bounded,
                                  double maxDist, kxBool useGuess, double guess) const {
  if (bounded && maxDist > 0 && !BndBox(0).Resize(maxDist).IntPnt(p)) return kxFalse;
  double start = guess;
  if (!useGuess && !projInitParam(p, &start)) start = 0.5;
  return projRealParam(p, start, maxDist, bounded, foot, t, dist);
}

int kxCvData::FarPieces(int, int, const kxVector&, double) const { return 0; }

kxBool kxCvData::ProjPntSegment(std::span<const double> knots, const kxVector& p, kxVector* foot, double* t,
                                double* dist, kxBool bounded, double maxDist, kxBool useGuess,
                                double guess) const {
  const int count = static_cast<int>(knots.size()) - 1;
  kxAssert(count >= 1);
  const double eps = kxCurEps().Eps1();

  struct Answer {
    int piece = -1;
    double param = 0, dist = 0;
    kxVector foot;
  } best;
  const auto reach = [&] { return best.piece < 0 ? maxDist : best.dist; };

  // Only the outer pieces may answer a foot beyond their ends, and only beyond the curve's.
  const auto project = [&](int i, kxBool useLocal, double local) {
    const bool isFirst = i == 0, isLast = i == count - 1, isBounded = bounded || !(isFirst || isLast);
    const kxPtr<kxCvData> piece(Segment(i));
    kxAssert(piece != nullptr);
    Answer answer;
    answer.piece = i;
    if (!piece->ProjPnt(p, &answer.foot, &answer.param, &answer.dist, isBounded, reach(), useLocal, local))
      return false;
    if ((answer.param < 0 && !isFirst) || (answer.param > 1 && !isLast)) {
      // A foot on the joint of two pieces may come out just beyond the end of either.
      const kxVector joint = answer.param < 0 ? piece->StrPnt() : piece->EndPnt();
      if (!answer.foot.IsSame(joint, eps)) return false;
      answer.param = answer.param < 0 ? 0 : 1;
      answer.foot = joint;
      answer.dist = (joint - p).Length();
    }
    best = answer;
    return true;
  };
  // Looks at piece i or passes it, and answers the next one in the direction step.
  const auto advance = [&](int i, int step) {
    int far = reach() > 0 ? FarPieces(i, step, p, reach() + eps) : 0;
    if (!bounded) far = std::min(far, step < 0 ? i : count - 1 - i);  // the outer piece has no end
    if (far == 0) project(i, kxFalse, 0.5);
    return i + step * std::max(far, 1);
  };
  const auto isOnCurve = [&] { return best.piece >= 0 && best.dist <= eps * sharp; };

  int start = 0;
  double local = 0.5;
  if (useGuess) {
    start = GetTPrmIndex(guess, knots);
    local = (guess - knots[start]) / (knots[start + 1] - knots[start]);
  } else {
    double nearest = std::numeric_limits<double>::infinity();
    for (int i = 0; i < count; ++i) {
      kxVector middle;
      PosDrv((knots[i] + knots[i + 1]) * 0.5, &middle, nullptr, nullptr);
      const double distance = (middle - p).Length2();
      if (distance < nearest) nearest = distance, start = i;
    }
  }

  const bool found = project(start, useGuess, local);
  if (!(found && useGuess && best.param >= 0 && best.param <= 1)) {
    for (int down = start - 1, up = start + 1; !isOnCurve() && (down >= 0 || up < count);) {
      if (down >= 0 && (up >= count || start - down <= up - start)) {  // outwards, on both sides in turn
        down = advance(down, -1);
      } else {
        up = advance(up, 1);
      }
    }
  }
  if (best.piece < 0) return kxFalse;
  if (foot) *foot = best.foot;
  if (t) *t = (1 - best.param) * knots[best.piece] + best.param * knots[best.piece + 1];
  if (dist) *dist = best.dist;
  return kxTrue;
}
