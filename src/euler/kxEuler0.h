// The Euler operators of level 0 and level 1.
#pragma once

#include "euler/kxEuler.h"

class kxEuler0 : public kxEuler {
 public:
  void Nop(int mark) override;

  kxPtr<kxAtData> SetAt(kxElem* element, kxPtr<kxAtData> value) override;
  kxPtr<kxAtData> DelAt(kxElem* element, const char* name) override;
  kxPtr<kxAtData> ChgAt(kxElem* element, kxPtr<kxAtData> value, int start, int delta) override;

  kxModel* GenMdl(kxMdlType type) override;
  void DelMdl(kxModel* m, kxMdlType* type) override;
  kxModel* CpyMdl(kxModel* m, const kxArray<kxShell*>& shells) override;
  kxModel* CpyMdl(kxModel* m) override;
  kxModel* ChgMdl(kxModel* m) override;
  void SetHst(kxModel* m) override;
  void ClrHst(kxModel* m) override;
  void NumMdl(kxModel* m, int mode, int group, int shell, int face, int edge, int vertex) override;
  double ChgTol(kxModel* m, double tol) override;

 protected:
  // What the operators do once their arguments are accepted.
  void MainDelMdl(kxModel* m, kxMdlType* type);
  kxModel* MainCpyMdl(kxModel* m, const kxArray<kxShell*>* shells);
  void MainSetHst(kxModel* m);
  void MainClrHst(kxModel* m);
  void MainNumMdl(kxModel* m, int mode, int group, int shell, int face, int edge, int vertex);
  double MainChgTol(kxModel* m, double tol);
};

class kxEuler1 : public kxEuler0 {};
