// The control points of a B-spline curve as small integers. With I the scaled and rounded coordinates along
// one axis, the integers are
//
//   R(0) = I(0)     R(1) = I(1) - I(0)     R(i) = 2 I(i - 1) - I(i - 2) - I(i)
//
// and x, y and z of each point stand together.
#include <algorithm>
#include <new>

#include "freecurve/kxCvNurbs.h"

namespace {

constexpr double largestInteger = 2147483646;  // that is streamed
constexpr double largestScaled = 0x1p51;       // up to it, doubles add the scaled coordinates exactly

double ScaleOf(int precision) {
  const double power = std::pow(10.0, std::abs(precision + 1));
  return precision + 1 < 0 ? 1 / power : power;
}

// The scaled and rounded coordinates; they may be too large for any integer type.
kxList<double> ConvertTabOfDoubleInTabOfInt(std::span<const kxVector> points, double scale) {
  kxList<double> scaled;
  scaled.reserve(3 * points.size());
  for (const kxVector& p : points) {
    for (const double x : {p.X(), p.Y(), p.Z()}) scaled.push_back(std::floor(scale * x + 0.5));
  }
  return scaled;
}

// Empty when a value is too large.
kxList<std::int32_t> EncodeVerticesAsInteger(std::span<const kxVector> points, double scale) {
  if (!std::isnormal(scale)) return {};
  const kxList<double> scaled = ConvertTabOfDoubleInTabOfInt(points, scale);
  kxList<std::int32_t> integers(scaled.size());
  for (std::size_t i = 0; i < scaled.size(); ++i) {
    const double rest = i < 3   ? scaled[i]
                        : i < 6 ? scaled[i] - scaled[i - 3]
                                : 2 * scaled[i - 3] - scaled[i - 6] - scaled[i];
    if (!(std::abs(rest) <= largestInteger && std::abs(scaled[i]) <= largestScaled)) return {};
    integers[i] = static_cast<std::int32_t>(rest);
  }
  return integers;
}

}  // namespace

kxBool kxCvNurbs::IsThereControlPointsToBeStreamed(short precision) {
  if (!knots_) kxErrNoMemory().Throw(__FILE__, __LINE__);
  if (!compressed_) compressed_ = EncodeVerticesAsInteger(points_, ScaleOf(precision));
  return compressed_->empty();
}

void kxCvNurbs::GetCompressedControlPoints(const std::int32_t*& integers, int& magnitude) const {
  integers = nullptr;
  magnitude = 0;
  if (!compressed_ || compressed_->empty()) return;
  integers = compressed_->data();
  for (const std::int32_t integer : *compressed_) magnitude = std::max(magnitude, std::abs(integer));
}

double* kxCvNurbs::DecodeCPIntergers(int n, short precision, const std::int32_t* integers) {
  kxAssert(n == 0 || (n > 0 && integers));
  const std::size_t count = 3 * static_cast<std::size_t>(n);
  double* const x = new (std::nothrow) double[count];
  if (!x) kxErrNoMemory().Throw(__FILE__, __LINE__);
  for (std::size_t i = 0; i < count; ++i) {
    x[i] = i < 3 ? integers[i] : i < 6 ? x[i - 3] + integers[i] : 2 * x[i - 3] - x[i - 6] - integers[i];
  }
  const double scale = ScaleOf(precision);
  for (std::size_t i = 0; i < count; ++i) x[i] /= scale;
  return x;
}
