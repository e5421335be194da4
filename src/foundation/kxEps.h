// The tolerances by which the kernel decides equality, zero, parallelism and degeneracy.
#pragma once

#include <cmath>

#include "foundation/kxArray.h"
#include "foundation/kxError.h"
#include "foundation/kxTypes.h"

// The tolerances that an operation can change for a while.
enum class kxEpsKind : int {
  Eps1,    // distances in model space
  Tol1,    // approximation: tessellation, fitting, recognition of shapes
  Eps0,    // dimensionless quantities: sines, parameters, pivots; Eps1 over the size of the model
  EpsMdl,  // new geometry; at least Eps1
};

// The values of a tolerance set, and the comparisons that apply them. In every comparison a negative
// tolerance means Eps1 and 0 asks for an exact result; bounds are inclusive. Names in 2 take squared values,
// names in 21 a squared and a plain one, which spares the callers square roots.
class kxEpsValues {
 public:
  constexpr double Eps1() const noexcept { return now[0]; }
  constexpr double Tol1() const noexcept { return now[1]; }
  constexpr double Eps0() const noexcept { return now[2]; }
  constexpr double EpsMdl() const noexcept { return now[3]; }
  constexpr double Eps1Sq() const noexcept { return eps1Sq; }
  constexpr double Eps1Comp() const noexcept { return eps1Comp; }  // the share of Eps1 on one coordinate
  constexpr double EpsTiny() const noexcept { return epsTiny; }    // rounding errors of normalised quantities
  constexpr double EpsRatio() const noexcept { return epsRatio; }  // Eps0 / Eps1 of the base set
  constexpr double Eps1Set() const noexcept { return base[0]; }
  constexpr double Tol1Set() const noexcept { return base[1]; }
  constexpr double Eps0Set() const noexcept { return base[2]; }
  constexpr double EpsTinySet() const noexcept { return epsTinySet; }
  bool operator==(const kxEpsValues&) const = default;

  // The tolerance that an argument stands for, and its square.
  constexpr double Resolve(double tol) const noexcept { return tol < 0 ? Eps1() : tol; }
  constexpr double Resolve2(double tol) const noexcept {
    const double t = Resolve(tol);
    return t == Eps1() ? eps1Sq : t * t;
  }

  kxBool IsZero(double v, double tol) const noexcept { return Within(v, Resolve(tol)); }
  kxBool IsSame(double a, double b, double tol) const noexcept { return Within(a - b, Resolve(tol)); }
  kxBool IsPosi(double v, double tol) const noexcept { return v > Resolve(tol); }
  kxBool IsNega(double v, double tol) const noexcept { return v < -Resolve(tol); }
  kxBool IsZero2(double s2, double tol) const noexcept { return Within(s2, Resolve2(tol)); }
  kxBool IsPosi2(double s2, double tol) const noexcept { return s2 > Resolve2(tol); }
  kxBool IsNega2(double s2, double tol) const noexcept { return s2 < -Resolve2(tol); }
  kxBool IsSame2(double a2, double b2, double tol) const { return Within(Diff2(a2, b2), Resolve(tol)); }
  // |a2 - b²| <= 2·b·tol is |a - b| <= tol to first order.
  kxBool IsSame21(double a2, double b, double tol) const {
    return Within(Diff21(a2, b), b * 2 * Resolve(tol));
  }

  // -1, 0 or 1 for a below b, within the tolerance, or above.
  int Compare(double a, double b, double tol) const noexcept { return Sign(a - b, Resolve(tol)); }
  int Compare2(double a2, double b2, double tol) const { return Sign(Diff2(a2, b2), Resolve(tol)); }
  int Compare21(double a2, double b, double tol) const { return Sign(Diff21(a2, b), b * 2 * Resolve(tol)); }

 protected:
  static kxBool Within(double d, double t) noexcept { return -t <= d && d <= t; }
  static int Sign(double d, double t) noexcept { return d < -t ? -1 : d > t; }
  static double Diff2(double a2, double b2) {
    kxAssert(a2 >= 0 && b2 >= 0);
    return std::sqrt(a2) - std::sqrt(b2);
  }
  static double Diff21(double a2, double b) {
    kxAssert(a2 >= 0 && b >= 0);
    return a2 - b * b;
  }

  static constexpr double epsTinySet = 1e-14;

  double now[4] = {1e-6, 1e-3, 1e-9, 1e-6};  // by kxEpsKind
  double base[3] = {1e-6, 1e-3, 1e-9};       // the same, as last set by SetEps
  double eps1Sq = 1e-12;
  double eps1Comp = 5.773502691896257e-7;
  double epsTiny = epsTinySet;
  double epsRatio = 1e-3;
};

// The tolerance set of the process. The world owns it, publishes it through kx_Eps and fixes its base values
// with SetEps; only then can operations push a value and pop it again. Copies have stacks of their own.
class kxEps : public kxEpsValues {
 public:
  // Installs a base set for models of the given size; tol1 <= 0 means the square root of eps1. With size and
  // eps1 both <= 0 the values stay. Refused while a pushed value is outstanding.
  void SetEps(double size, double eps1, double tol1);

  // Makes v the current value and returns the previous one.
  double PushEps1(double v) { return Push(kxEpsKind::Eps1, v); }
  double PushTol1(double v) { return Push(kxEpsKind::Tol1, v); }
  double PushEps0(double v) { return Push(kxEpsKind::Eps0, v); }
  double PushEpsMdl(double v) { return Push(kxEpsKind::EpsMdl, v); }

  // Brings the previous value back and returns the one it replaces.
  double PopEps1() { return Pop(kxEpsKind::Eps1); }
  double PopTol1() { return Pop(kxEpsKind::Tol1); }
  double PopEps0() { return Pop(kxEpsKind::Eps0); }
  double PopEpsMdl() { return Pop(kxEpsKind::EpsMdl); }

  // Follows a change of the current model or of its tolerance; the stack is left alone.
  void SetEpsMdl(double v) noexcept { now[3] = v; }

  // The inverse of the row-major n × n matrix a in a new[] array that the caller deletes; null when a pivot
  // is at most eps (negative: Eps0). Overwrites a.
  double* Gauss(double* a, int n, double eps) const;

  // Turns a into the identity and inverse, given as the identity, into the inverse of a, by Gauss-Jordan
  // elimination with partial pivoting. False when a pivot is at most eps; both are then partly reduced.
  static bool Reduce(double* a, double* inverse, int n, double eps) noexcept;

 private:
  friend class kxEpsGuard;

  double Push(kxEpsKind kind, double v);
  double Pop(kxEpsKind kind);
  void SetNow(kxEpsKind kind, double v) noexcept;

  // The values that pushed ones replaced. Popping keeps the room, so that it cannot fail.
  struct Stack {
    kxDoubleAry saved;
    int depth = 0;

    Stack() = default;
    Stack(const Stack& s) : saved(s.saved.Copy()), depth(s.depth) {}
    Stack& operator=(const Stack& s) {
      saved = s.saved.Copy();
      depth = s.depth;
      return *this;
    }
  };
  Stack stacks[4];  // by kxEpsKind
  bool isSet = false;
};

extern kxEps* kx_Eps;  // null while there is no world

inline constexpr kxEpsValues kxDefaultEps;

// The current tolerances, with or without a world.
inline const kxEpsValues& kxCurEps() noexcept { return kx_Eps ? *kx_Eps : kxDefaultEps; }

// Holds a pushed tolerance for its own lifetime:
//
//   kxEpsGuard eps(kxEpsKind::EpsMdl, model->MdlTol());
//
// However the scope is left, the tolerance and its stack are then as they were before, even if a push within
// the scope was never popped.
class kxEpsGuard {
 public:
  kxEpsGuard(kxEpsKind kind, double v);
  ~kxEpsGuard();
  kxEpsGuard(const kxEpsGuard&) = delete;
  kxEpsGuard& operator=(const kxEpsGuard&) = delete;

 private:
  kxEps* const eps;
  const kxEpsKind kind;
  int depth;  // before the push
  double previous;
};
