// How finely a model is tessellated.
#pragma once

#include "foundation/kxTypes.h"

class NIMKnlTessSettings {
 public:
  virtual ~NIMKnlTessSettings() = default;

  // How far a mesh should lie from its surface, in model units. Below 0, meshes and polylines are empty. Any
  // other value below Tol1 (0.001) counts as Tol1: for finer meshes hold a kxEpsGuard(kxEpsKind::Tol1, ...)
  // while the tessellator runs.
  virtual void SetTolerance(double tolerance) = 0;
  virtual double GetTolerance() = 0;
  virtual void SetTriType(kxTriType type) = 0;  // kept; a store gets single triangles whatever it is
};

// The kernel's settings.
class NIMKnlTessSettingsImp : public NIMKnlTessSettings {
 public:
  // The arguments of kxSurface::Polygon; kxCurve::Polyline gets the same, so that edges fit their faces.
  struct Values {
    kxBool trim = kxTrue;
    kxTriType triType = kxTriTriangle;
    kxExtType extType = kxExtNormal;
    kxTsType tsType = kxTsFour;
    int count = 32;  // most samples on one span
    double tolerance = 0.2;
    int mode = -2;
  };

  void SetTolerance(double tolerance) override;
  double GetTolerance() override;
  void SetTriType(kxTriType type) override;

  const Values& GetValues() const { return values_; }

 private:
  Values values_;
};

// New settings with the defaults, which the caller deletes; null when there is no memory.
NIMKnlTessSettings* NIMCreateKnlTessSettings();
