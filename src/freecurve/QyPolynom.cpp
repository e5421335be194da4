// Polynomials in one and two variables.
#include "freecurve/QyPolynom.h"

#include <algorithm>
#include <cmath>

#include "platform/maths.h"

namespace {

// What the derivative of an order up to 2 brings down from the power i.
int PowerFactor(int i, int order) { return order == 0 ? 1 : order == 1 ? i : i * (i - 1); }

// Horner's scheme for a derivative of the polynomial with the coefficients coef(0) to coef(degree).
template <class Coef>
double Derivative(int order, int degree, double y, Coef coef) {
  double sum = 0;
  for (int i = degree; i >= order; --i) sum = sum * y + PowerFactor(i, order) * coef(i);
  return sum;
}

}  // namespace

QyPolynom::QyPolynom(int degree, const double* coefs, double origin) : origin_(origin) {
  SetCoef(degree, coefs);
}

void QyPolynom::Clear() { coefs_ = kxList<double>(); }
void QyPolynom::Reserve(int degree) { coefs_.reserve(std::max(degree + 1, 0)); }

void QyPolynom::SetCoef(int degree, const double* coefs) {
  const int count = std::max(degree + 1, 0);
  coefs ? coefs_.assign(coefs, coefs + count) : coefs_.assign(count, 0);
}

void QyPolynom::Scale(double factor) {
  for (double& coef : coefs_) coef *= factor;
}

void QyPolynom::ScaleVar(double s) {
  double power = 1;
  for (double& coef : coefs_) {
    coef *= power;
    power *= s;
  }
  if (std::abs(s) > NIMEpsilon) origin_ /= s;
}

void QyPolynom::Add(const QyPolynom& other) {
  kxList<double> terms = other.coefs_;
  const int degree = other.Degree();
  const double shift = origin_ - other.origin_;
  if (std::abs(shift) > NIMEpsilon) {  // Taylor shift to this origin
    for (int i = degree - 1; i >= 0; --i) {
      for (int j = i; j < degree; ++j) terms[j] += shift * terms[j + 1];
    }
  }
  if (degree > Degree()) coefs_.resize(terms.size());
  for (int i = 0; i <= degree; ++i) coefs_[i] += terms[i];
}

double QyPolynom::Value(double x) const { return kxHorner<0>(coefs_.data(), Degree(), x - origin_).value; }
double QyPolynom::Deriv1(double x) const { return kxHorner<1>(coefs_.data(), Degree(), x - origin_).d1; }
double QyPolynom::Deriv2(double x) const { return kxHorner<2>(coefs_.data(), Degree(), x - origin_).d2; }

void QyPolynom::Eval(double x, int mask, double* p, double* d1, double* d2) const {
  const kxJet<double> jet = kxHorner<2>(coefs_.data(), Degree(), x - origin_);
  if (mask & value) *p = jet.value;
  if (mask & deriv1) *d1 = jet.d1;
  if (mask & deriv2) *d2 = jet.d2;
}

QyPolynomXY::QyPolynomXY(int xDegree, int yDegree, const double* coefs, double x0, double y0)
    : xDegree_(xDegree), yDegree_(yDegree), coefs_((xDegree + 1) * (yDegree + 1)), x0_(x0), y0_(y0) {
  if (coefs) std::copy_n(coefs, coefs_.size(), coefs_.begin());
}

void QyPolynomXY::SetCoef(int xDegree, int yDegree, const double* coefs) {
  if (!coefs) kxErrNoMemory().Throw(__FILE__, __LINE__);
  coefs_.assign(coefs, coefs + (xDegree + 1) * (yDegree + 1));
  xDegree_ = xDegree;
  yDegree_ = yDegree;
}

double QyPolynomXY::Deriv(int xOrder, int yOrder, double x, double y) const {
  return Derivative(xOrder, xDegree_, x - x0_, [&](int i) {
    return Derivative(yOrder, yDegree_, y - y0_, [&](int j) { return coefs_[i * (yDegree_ + 1) + j]; });
  });
}
