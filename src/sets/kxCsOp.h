// Operations on whole geometry sets: curve sets (wire shells) and surface sets (shells of faces).
#pragma once

#include "element/kxWorld.h"

class kxCurve;
class kxCvSeq;
class kxSfSet;
class kxSurface;

// What a class doesn't implement raises kxErrNoModule.
class kxCsOp {
 public:
  virtual ~kxCsOp() = default;
  // Wire shells from the sides of the bounds, joined where their ends meet.
  virtual kxArray<kxCvSeq*> Generate(const kxArray<kxBound>& bounds, double tol, kxCsType type,
                                     kxArray<kxCurve*>* curves);
  virtual void Delete(kxCvSeq* set);  // with its shell
  virtual kxCurve ApxCv(const kxCurve& curve, double tol, kxBool flag);
};

class kxCsOp0 : public kxCsOp {
 public:
  void Delete(kxCvSeq* set) override;
};

class kxCsOp1 : public kxCsOp0 {
 public:
  kxCurve ApxCv(const kxCurve& curve, double tol, kxBool flag) override;  // as the level-1 kxSsOp does
};

class kxSsOp {
 public:
  virtual ~kxSsOp() = default;
  // Shells with one face for each outer bound, its holes and its surface, sewn along common edges.
  virtual kxArray<kxSfSet*> Generate(const kxArray<kxBound>& bounds, const kxIntAry& faces,
                                     const kxArray<kxSurface>& surfaces, double tol, kxSsType type, kxBool,
                                     kxArray<kxSurface*>* made, kxBool, kxBool sewShared);
  virtual void Delete(kxSfSet* set);  // with its shell
  virtual kxBool ApxSf(kxSurface* surface, double tol, kxBool a, kxBool b, kxBool c);
  virtual kxCurve ApxCv(const kxCurve& curve, double tol, kxBool flag);
};

class kxSsOp0 : public kxSsOp {
 public:
  void Delete(kxSfSet* set) override;
};

class kxSsOp1 : public kxSsOp0 {};
