// The knots of one parameter direction of a B-spline.
#pragma once

#include <optional>
#include <span>

#include "freecurve/QyPolynom.h"
#include "freecurve/kxSpanIndex.h"

class kxStrReader;
class kxStrWriter;

// A degree p and distinct, rising knots with multiplicities from 1 to p + 1; both ends have p + 1. Whatever
// would break that, or one of the limits below, raises kxErrInvKnot and changes nothing.
//
// Spans, control points and the argument of Mult count from 1: span s lies between Knots()[s - 1] and
// Knots()[s]. A copy shares nothing with its source.
class QyKnotVector {
 public:
  static constexpr int maxDegree = 64;     // beyond it the span polynomials lose too many digits
  static constexpr int maxKnots = 10000;   // distinct ones
  static constexpr int maxPoints = 32767;  // records keep counts in 16 bits

  // From the size = ctlNum + degree + 1 knots of a full sequence, which is taken as clamped. Inner knots
  // closer than tol become one.
  QyKnotVector(int degree, int ctlNum, int size, const double* sequence, double tol);
  QyKnotVector(int degree, int knotNum, const double* knots, const short* mults);
  QyKnotVector(int degree, kxList<double> knots, kxList<short> mults);
  QyKnotVector(const QyKnotVector& source, double scale, double offset);  // each knot k at scale · k + offset
  QyKnotVector(const QyKnotVector& source);
  QyKnotVector(QyKnotVector&&) noexcept = default;
  QyKnotVector& operator=(const QyKnotVector& source) { return *this = QyKnotVector(source); }
  QyKnotVector& operator=(QyKnotVector&&) noexcept = default;

  // What the constructors ask of the counts, for a caller who must allocate before he has the knots.
  static void ChkCounts(int degree, int knotNum);

  // Knots over [0, 1] in the records of curves and surfaces; none when the input ends too early.
  //
  //   knots = n:short degree:short inner:double[n] multiplicities:short[n]
  static std::optional<QyKnotVector> Read(kxStrReader& in);
  void Write(kxStrWriter& out) const;

  int Degree() const { return degree_; }
  int KnotNum() const { return static_cast<int>(knots_.size()); }
  int SpanNum() const { return KnotNum() - 1; }
  int CtlNum() const { return firstCtl_.back() - 1; }
  std::span<const double> Knots() const { return knots_; }
  std::span<const short> Mults() const { return mults_; }
  int Mult(int i) const;
  kxList<double> Sequence() const;  // every knot, repeated by its multiplicity

  // The span of t. An inner knot belongs to the span on its left, what lies outside to the nearest span.
  int Locate(double t) const { return index_.Left(knots_, t) + 1; }
  // The same, with the offset dt of t from the start of the span; returns the knots.
  const double* FindSpan(double t, double& dt, int& span) const {
    span = Locate(t);
    dt = t - knots_[span - 1];
    return knots_.data();
  }
  int SpanFirstCtl(int span) const;  // the first of the p + 1 control points that act on the span
  // The p knots up to the start of the span and the p from its end on, repeated by their multiplicities.
  void SpanKnots(int span, double* knots) const;

  // The p + 1 basis functions of a span, in the order of its control points. They take the offset dt, and
  // their origin is half the width of the span. Built on first use, and valid until the knots change.
  std::span<const QyPolynom> SpanBasis(int span) const;
  // The same for a caller who keeps what he makes of them: writes the coefficient k of function j to
  // coefs[j (p + 1) + k], and returns the origin.
  double BuildSpanBasis(int span, double* coefs) const;

  bool IsSame(const QyKnotVector* other) const;  // within NIMEpsg; false for null
  bool HasFullMultKnot() const;                  // an inner multiplicity of p or more: there may be a corner

  void Check() const;  // raises unless the rules above hold

  void Reparam(double a, double b);  // maps the knots onto [a, b]
  void Set(int degree, int knotNum, const double* knots, const int* mults);
  void Reverse();  // within the same interval

 private:
  void Finish();
  void ChkSpan(int span) const;

  int degree_;
  kxList<double> knots_;
  kxList<short> mults_;
  kxList<int> firstCtl_;  // of each span; then the number of control points, plus 1
  kxSpanIndex index_;
  mutable kxList<kxList<QyPolynom>> basis_;  // by span; empty until it is asked for
};
