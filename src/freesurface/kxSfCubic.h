// What the patch and the composite surface have in common: bicubic patches, and the shapes they may form.
#pragma once

#include "freesurface/kxPatch.h"
#include "freesurface/kxSfNet.h"

struct kxRevolution;

// A net of 3 nu + 1 by 3 nv + 1 points: patch (i, j) starts at the point (3i, 3j). With exact revolution data
// it is evaluated, projected onto and recognised through that.
//
// The shape tests name the direction in which their curves run; curves along v come backwards, but for the
// profile of a revolution, which does so along u. Without a tolerance they take what is near for the
// surface's size; IsRevol takes 0.5 % of it, and remembers its verdict.
class kxSfCubic : public kxSfNet {
  KX_EDITORS
 public:
  int Degree(kxPrmType) const override { return 3; }
  void GridPos(std::span<const double> us, std::span<const double> vs, kxVector* points) const override {
    TstRvl() ? RevolGridPos(us, vs, points) : kxSfNet::GridPos(us, vs, points);
  }
  void GridPnt(kxTsType, int n, int* nu, int* nv, kxArray<kxVector>* params, kxArray<kxVector>* points,
               kxArray<kxVector>* normals, double tol) const override {
    kxSfNet::GridPnt(kxTsFull, n, nu, nv, params, points, normals, tol);
  }

  // Only a single patch that is an evenly spaced rectangle.
  kxBool IsPlane(kxVector* point, kxVector* du, kxVector* dv, kxVector* normal, double* uLen, double* vLen,
                 double tol) const override;
  // For these two the first patch decides the direction.
  kxBool IsTabul(kxCvData** profile, kxVector* direction, kxPrmType* along, double tol) const override;
  kxBool IsRuled(kxCvData** first, kxCvData** second, kxPrmType* along, double tol) const override;
  kxBool IsRevol(kxCvData** profile, kxVector* origin, kxVector* x, kxVector* y, kxVector* z, double* angle,
                 kxPrmType* along, double tol) const override;

 protected:
  explicit kxSfCubic(kxSfType type) : kxSfNet(type) {}
  kxSfCubic(const kxSfCubic& other) : kxSfNet(other) {}

  void Changed() override {
    kxSfNet::Changed();
    revolVerdict_.reset();
  }

  int PatchNum(int direction) const { return count_[direction] / 3; }
  bool HasExtras() const { return static_cast<int>(ctlPnts_.size()) > count_[0] * count_[1]; }
  kxPatch Patch(int i, int j) const {
    return {&At(3 * i, 3 * j), count_[0], HasExtras() ? &ctlPnts_[16] : nullptr};
  }
  kxList<kxVector> PiecePnts(int i, int j) const override {
    const kxPatch patch = Patch(i, j);
    kxList<kxVector> points(16);
    for (int r = 0; r < 4; ++r) std::copy_n(patch.Row(r), 4, &points[4 * r]);
    return points;
  }
  int PieceCtl(int, int i) const override { return 3 * i; }
  kxList<double> CtlSteps(int direction) const override {
    const std::span<const double> breaks = Breaks(direction);
    kxList<double> steps(3 * PatchNum(direction), 1.0 / 3);
    for (std::size_t k = 0; k + 3 < 3 * breaks.size(); ++k) steps[k] *= breaks[k / 3 + 1] - breaks[k / 3];
    return steps;
  }
  bool HasSamePatches(const kxSfCubic& other, double tol) const;

 private:
  using Along = std::optional<kxPrmType>;  // none: the surface has no such shape

  template <class Test>
  bool AllPatches(Test test) const;
  Along FindRuled(double tol) const;
  Along FindTabul(double tol) const;
  std::optional<kxRevolution> FindRevolution(double fit) const;

  mutable std::optional<Along> revolVerdict_;
};
