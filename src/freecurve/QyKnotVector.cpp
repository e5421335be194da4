// Knot vectors: their rules, their changes and the basis functions of their spans.
#include "freecurve/QyKnotVector.h"

#include <algorithm>
#include <cmath>
#include <numeric>
#include <utility>

#include "foundation/kxStr.h"
#include "platform/maths.h"

namespace {

constexpr int derivativeLevels = 7;  // up to this degree a basis is built by the rule for derivatives

void Need(bool condition, std::source_location place = std::source_location::current()) {
  if (!condition) kxErrInvKnot().Throw(place.file_name(), static_cast<int>(place.line()));
}

}  // namespace

QyKnotVector::QyKnotVector(int degree, int ctlNum, int size, const double* sequence, double tol)
    : degree_(degree) {
  ChkCounts(degree, 2);
  Need(sequence && ctlNum > degree && ctlNum <= maxPoints && size == ctlNum + degree + 1);
  const auto add = [this](double knot, int mult) {
    knots_.push_back(knot);
    mults_.push_back(static_cast<short>(mult));
  };
  const double first = sequence[0], last = sequence[ctlNum == degree + 1 ? ctlNum : size - 1];

  add(std::abs(first) < NIMEpsg ? 0 : first, degree + 1);
  int run = 0;  // a run of close knots takes the value of its last
  for (int i = degree + 1; i < ctlNum; ++i) {
    ++run;
    if (!(std::abs(sequence[i + 1] - sequence[i]) < tol)) add(sequence[i], std::exchange(run, 0));
  }
  Need(run == 0);  // none has merged with the end
  add(std::abs(1 - last) < NIMEpsg ? 1 : last, degree + 1);
  Finish();
}

QyKnotVector::QyKnotVector(int degree, int knotNum, const double* knots, const short* mults)
    : degree_(degree) {
  ChkCounts(degree, knotNum);
  Need(knots && mults);
  knots_.assign(knots, knots + knotNum);
  mults_.assign(mults, mults + knotNum);
  Finish();
}

QyKnotVector::QyKnotVector(int degree, kxList<double> knots, kxList<short> mults)
    : degree_(degree), knots_(std::move(knots)), mults_(std::move(mults)) {
  Finish();
}

QyKnotVector::QyKnotVector(const QyKnotVector& source, double scale, double offset)
    : degree_(source.degree_), knots_(source.knots_), mults_(source.mults_) {
  Need(scale >= NIMEpsg);
  for (double& knot : knots_) knot = scale * knot + offset;
  Finish();
}

QyKnotVector::QyKnotVector(const QyKnotVector& source)
    : degree_(source.degree_),
      knots_(source.knots_),
      mults_(source.mults_),
      firstCtl_(source.firstCtl_),
      index_(source.index_) {}

// Ends a constructor that has set the degree, the knots and the multiplicities.
void QyKnotVector::Finish() {
  Check();
  firstCtl_.resize(knots_.size());
  firstCtl_[0] = 1;
  for (int i = 1; i < KnotNum(); ++i) firstCtl_[i] = firstCtl_[i - 1] + mults_[i];
  index_ = kxSpanIndex(knots_);
}

void QyKnotVector::ChkCounts(int degree, int knotNum) {
  Need(degree >= 1 && degree <= maxDegree && knotNum >= 2 && knotNum <= maxKnots);
}

void QyKnotVector::Check() const {
  ChkCounts(degree_, KnotNum());
  Need(mults_.size() == knots_.size() && std::isfinite(knots_.back() - knots_.front()));
  for (int i = 1; i < KnotNum(); ++i) Need(knots_[i] - knots_[i - 1] >= NIMEpsilon);
  for (const int mult : mults_) Need(mult >= 1 && mult <= degree_ + 1);
  Need(mults_.front() == degree_ + 1 && mults_.back() == degree_ + 1);
  Need(std::accumulate(mults_.begin() + 1, mults_.end(), 0) <= maxPoints);
}

void QyKnotVector::ChkSpan(int span) const { Need(span >= 1 && span <= SpanNum()); }

int QyKnotVector::Mult(int i) const {
  Need(i >= 1 && i <= KnotNum());
  return mults_[i - 1];
}

kxList<double> QyKnotVector::Sequence() const {
  kxList<double> sequence;
  sequence.reserve(CtlNum() + degree_ + 1);
  for (int i = 0; i < KnotNum(); ++i) sequence.insert(sequence.end(), mults_[i], knots_[i]);
  return sequence;
}

int QyKnotVector::SpanFirstCtl(int span) const {
  ChkSpan(span);
  return firstCtl_[span - 1];
}

void QyKnotVector::SpanKnots(int span, double* knots) const {
  ChkSpan(span);
  const auto walk = [this](int i, int step, double* first) {
    for (int done = 0; done < degree_; i += step) {
      for (int copy = 0; copy < mults_[i] && done < degree_; ++copy) first[step * done++] = knots_[i];
    }
  };
  walk(span - 1, -1, knots + degree_ - 1);
  walk(span, 1, knots + degree_);
}

// Taylor coefficients at the middle of the span, degree by degree. A function over the knots from low to high
// gives (high - x) of itself to its own place and (x - low) to the next: the recursion of Cox and de Boor.
// Multiplied out, that loses the derivatives of a short span among long ones, which the rule for the
// derivative of a B-spline keeps; but that rule loses a bit at each level.
double QyKnotVector::BuildSpanBasis(int span, double* coefs) const {
  const int p = degree_, order = p + 1;
  double u[2 * maxDegree];
  SpanKnots(span, u);
  const double start = u[p - 1], half = (u[p] - start) / 2;
  for (int i = 0; i < 2 * p; ++i) u[i] = (u[i] - start) - half;

  std::fill_n(coefs, order * order, 0);
  coefs[0] = 1;
  for (int level = 1; level <= p; ++level) {
    for (int j = level - 1; j >= 0; --j) {
      const double low = u[p - level + j], high = u[p + j], share = 1 / (high - low);
      double *const own = coefs + j * order, *const next = own + order;
      for (int k = level; k >= 0; --k) {
        const double same = own[k] * share, lower = k > 0 ? own[k - 1] * share : 0;
        const bool byDerivative = k > 0 && level <= derivativeLevels;
        next[k] += byDerivative ? lower * level / k : lower - low * same;
        own[k] = byDerivative ? -lower * level / k : high * same - lower;
      }
    }
  }
  return half;
}

std::span<const QyPolynom> QyKnotVector::SpanBasis(int span) const {
  ChkSpan(span);
  basis_.resize(SpanNum());
  if (basis_[span - 1].empty()) {
    const int order = degree_ + 1;
    kxList<double> coefs(order * order);
    const double origin = BuildSpanBasis(span, coefs.data());
    kxList<QyPolynom> functions;
    functions.reserve(order);
    for (int j = 0; j < order; ++j) functions.emplace_back(degree_, &coefs[j * order], origin);
    basis_[span - 1] = std::move(functions);
  }
  return basis_[span - 1];
}

bool QyKnotVector::IsSame(const QyKnotVector* other) const {
  const auto isNear = [](double a, double b) { return std::abs(a - b) <= NIMEpsg; };
  return other && mults_ == other->mults_ && std::ranges::equal(knots_, other->knots_, isNear);
}

bool QyKnotVector::HasFullMultKnot() const {
  return std::any_of(mults_.begin() + 1, mults_.end() - 1, [this](int mult) { return mult >= degree_; });
}

void QyKnotVector::Reparam(double a, double b) {
  const double first = knots_.front(), last = knots_.back();
  if (first == a && last == b) return;
  kxList<double> knots = knots_;
  for (double& knot : knots) knot = (knot - first) * (b - a) / (last - first) + a;
  knots.back() = b;
  *this = QyKnotVector(degree_, std::move(knots), mults_);
}

void QyKnotVector::Set(int degree, int knotNum, const double* knots, const int* mults) {
  ChkCounts(degree, knotNum);
  Need(mults && std::all_of(mults, mults + knotNum, [](int mult) { return std::in_range<short>(mult); }));
  *this = QyKnotVector(degree, knotNum, knots, kxList<short>(mults, mults + knotNum).data());
}

void QyKnotVector::Reverse() {
  const double first = knots_.front(), last = knots_.back();
  kxList<double> knots(knots_.rbegin(), knots_.rend());
  for (double& knot : knots) knot = first + (last - knot);
  knots.back() = last;
  *this = QyKnotVector(degree_, std::move(knots), kxList<short>(mults_.rbegin(), mults_.rend()));
}

std::optional<QyKnotVector> QyKnotVector::Read(kxStrReader& in) {
  short inner = 0, degree = 0;
  in.Get(kxStrShort, 1, &inner);
  if (!in.Get(kxStrShort, 1, &degree)) return {};
  kxAssert(inner >= 0 && degree >= 0);
  ChkCounts(degree, inner + 2);

  if (!in.Fits(inner, kxStrDouble)) return {};
  kxList<double> knots(inner + 2);
  kxList<short> mults(inner + 2, static_cast<short>(degree + 1));
  knots.back() = 1;
  in.Get(kxStrDouble, inner, &knots[1]);
  if (!in.Get(kxStrShort, inner, &mults[1])) return {};
  return QyKnotVector(degree, std::move(knots), std::move(mults));
}

void QyKnotVector::Write(kxStrWriter& out) const {
  const short inner = static_cast<short>(KnotNum() - 2), degree = static_cast<short>(degree_);
  out.Put(kxStrShort, 1, &inner).Sep(inner > 0 ? "\n" : "").Put(kxStrShort, 1, &degree).Sep("\n");
  out.Put(kxStrDouble, inner, &knots_[1]).Sep("\n").Put(kxStrShort, inner, &mults_[1]).Sep("\n");
}
