#include "foundation/kxEps.h"

#include <algorithm>
#include <new>

kxEps* kx_Eps = nullptr;

void kxEps::SetEps(double size, double eps1, double tol1) {
  const bool keep = size <= 0 && eps1 <= 0;
  const double eps0 = eps1 / size;
  if (!keep) {
    if (tol1 <= 0) tol1 = std::sqrt(eps1);
    const bool inRange = size >= 100 && eps1 >= 1e-8 && eps1 <= 0.01 && eps1 <= tol1 && tol1 >= 0.0001 &&
                         tol1 <= 0.1 && eps0 >= 1e-12 && eps0 <= 0.01;  // false for a NaN
    if (!inRange) kxErrInvEps().Throw(__FILE__, __LINE__);
  }
  for (const Stack& stack : stacks) kxAssert(stack.depth == 0);
  isSet = true;
  if (keep) return;

  base[0] = eps1;
  base[1] = tol1;
  base[2] = eps0;
  epsTiny = epsTinySet;
  epsRatio = eps0 / eps1;
  SetNow(kxEpsKind::Eps1, eps1);
  SetNow(kxEpsKind::Tol1, tol1);
  SetNow(kxEpsKind::Eps0, eps0);
  SetNow(kxEpsKind::EpsMdl, eps1);
}

void kxEps::SetNow(kxEpsKind kind, double v) noexcept {
  now[int(kind)] = v;
  if (kind == kxEpsKind::Eps1) {
    eps1Sq = v * v;
    eps1Comp = v * 0.5773502691896257;  // / √3
  }
}

double kxEps::Push(kxEpsKind kind, double v) {
  kxAssert(isSet && !std::isnan(v));
  kxAssert(kind != kxEpsKind::EpsMdl || v >= Eps1());
  const double previous = now[int(kind)];
  Stack& stack = stacks[int(kind)];
  if (stack.depth == stack.saved.Size()) stack.saved.Resize(stack.depth + 1);
  stack.saved[stack.depth++] = previous;
  SetNow(kind, v);
  return previous;
}

double kxEps::Pop(kxEpsKind kind) {
  Stack& stack = stacks[int(kind)];
  kxAssert(stack.depth > 0);
  const double restored = stack.saved[stack.depth - 1];
  kxAssert(kind != kxEpsKind::EpsMdl || restored >= Eps1());
  const double replaced = now[int(kind)];
  --stack.depth;
  SetNow(kind, restored);
  return replaced;
}

double* kxEps::Gauss(double* a, int n, double eps) const {
  kxAssert(n >= 2);
  const std::size_t size = static_cast<std::size_t>(n) * n;
  double* inverse = new (std::nothrow) double[size]();
  if (!inverse) kxErrNoMemory().Throw(__FILE__, __LINE__);
  for (std::size_t i = 0; i < size; i += n + 1) inverse[i] = 1;
  if (Reduce(a, inverse, n, eps < 0 ? Eps0() : eps)) return inverse;
  delete[] inverse;
  return nullptr;
}

bool kxEps::Reduce(double* a, double* inverse, int n, double eps) noexcept {
  const std::size_t row = n;
  for (std::size_t k = 0; k < row; ++k) {
    std::size_t pivotRow = k;
    for (std::size_t i = k + 1; i < row; ++i) {
      if (std::abs(a[i * row + k]) > std::abs(a[pivotRow * row + k])) pivotRow = i;
    }
    double* const ak = a + k * row;
    double* const bk = inverse + k * row;
    if (pivotRow != k) {
      std::swap_ranges(ak, ak + row, a + pivotRow * row);
      std::swap_ranges(bk, bk + row, inverse + pivotRow * row);
    }
    const double pivot = ak[k];
    if (std::abs(pivot) <= eps) return false;
    for (std::size_t j = 0; j < row; ++j) {
      ak[j] /= pivot;
      bk[j] /= pivot;
    }
    for (std::size_t i = 0; i < row; ++i) {
      if (i == k) continue;
      double* const ai = a + i * row;
      double* const bi = inverse + i * row;
      const double factor = ai[k];
      for (std::size_t j = 0; j < row; ++j) {
        ai[j] -= factor * ak[j];
        bi[j] -= factor * bk[j];
      }
    }
  }
  return true;
}

kxEpsGuard::kxEpsGuard(kxEpsKind kind, double v) : eps(kx_Eps), kind(kind) {
  kxAssert(eps);
  depth = eps->stacks[int(kind)].depth;
  previous = eps->Push(kind, v);
}

kxEpsGuard::~kxEpsGuard() {
  if (eps != kx_Eps) return;  // its world has ended
  eps->SetNow(kind, previous);
  eps->stacks[int(kind)].depth = depth;
}
