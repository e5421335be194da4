#include "foundation/kxNear.h"

// The rounding of a point so far from the origin.
static double AfterOperations(double distance) {
  constexpr double operations = 4;
  return operations * FLT_EPSILON * distance;
}
static double Farthest(const kxBox& box) { return std::max(box.MinPnt().Length(), box.MaxPnt().Length()); }

static double Rounding(double distance, double modelTol) {
  return std::max(modelTol, std::min(kxCurEps().Tol1Set(), AfterOperations(distance)));
}

double kxRounding(const kxBox& box, double modelTol) {
  return box.SpType() == kxSpModel ? Rounding(Farthest(box), modelTol) : 0;  // files keep no parameters
}
double kxRounding(const kxVector& p, double modelTol) { return Rounding(p.Length(), modelTol); }

double kxNear(const kxBox& box, double tol, double share) {
  const double size = (box.MaxPnt() - box.MinPnt()).Length();
  return std::min(tol, std::max({kxCurEps().Eps1(), share * size, AfterOperations(Farthest(box))}));
}
