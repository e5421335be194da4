// Polynomials in one and two variables, in powers about an expansion point: the form in which the spans of
// B-splines are evaluated.
#pragma once

#include <span>

#include "foundation/kxList.h"

// c0 + c1 (x - origin) + ... + cd (x - origin)^d. An empty one, of degree -1, is 0 everywhere.
class QyPolynom {
 public:
  enum Wanted : int { value = 1, deriv1 = 2, deriv2 = 4 };  // the bits of Eval's mask

  QyPolynom() = default;
  QyPolynom(int degree, const double* coefs, double origin);  // null: zeros; a negative degree: empty

  int Degree() const { return static_cast<int>(coefs_.size()) - 1; }
  std::span<const double> Coefs() const { return coefs_; }
  double Origin() const { return origin_; }

  void Clear();              // empty, without storage
  void Reserve(int degree);  // storage only grows
  void SetCoef(int degree, const double* coefs);
  void Scale(double factor);
  void ScaleVar(double s);           // becomes P(s x)
  void Add(const QyPolynom& other);  // about the origin of this one

  double Value(double x) const;
  double Deriv1(double x) const;
  double Deriv2(double x) const;
  void Eval(double x, int mask, double* p, double* d1, double* d2) const;

 private:
  kxList<double> coefs_;
  double origin_ = 0;
};

// The sum of c(i, j) (x - x0)^i (y - y0)^j; c(i, j) stands at i (yDegree + 1) + j.
class QyPolynomXY {
 public:
  QyPolynomXY(int xDegree, int yDegree, const double* coefs, double x0, double y0);  // null: zeros

  void SetCoef(int xDegree, int yDegree, const double* coefs);  // null raises kxErrNoMemory
  void SetOrigin(double x0, double y0) { x0_ = x0, y0_ = y0; }

  double Value(double x, double y) const { return Deriv(0, 0, x, y); }
  double DerivX(double x, double y) const { return Deriv(1, 0, x, y); }
  double DerivY(double x, double y) const { return Deriv(0, 1, x, y); }
  double DerivXX(double x, double y) const { return Deriv(2, 0, x, y); }
  double DerivXY(double x, double y) const { return Deriv(1, 1, x, y); }
  double DerivYY(double x, double y) const { return Deriv(0, 2, x, y); }

 private:
  double Deriv(int xOrder, int yOrder, double x, double y) const;

  int xDegree_, yDegree_;
  kxList<double> coefs_;
  double x0_, y0_;
};

// The point and the first two derivatives of a polynomial at y, in one pass of Horner's scheme. T is a number
// or a vector, order the highest derivative that is worked out.
template <class T>
struct kxJet {
  T value{}, d1{}, d2{};
};
template <int order, class T>
inline kxJet<T> kxHorner(const T* coefs, int degree, double y) {
  kxJet<T> jet;
  if (degree >= 0) jet.value = coefs[degree];
  for (int i = degree - 1; i >= 0; --i) {
    if constexpr (order >= 2) jet.d2 = jet.d2 * y + jet.d1;
    if constexpr (order >= 1) jet.d1 = jet.d1 * y + jet.value;
    jet.value = jet.value * y + coefs[i];
  }
  jet.d2 = jet.d2 * 2.0;
  return jet;
}
