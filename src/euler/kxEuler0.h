// The Euler operators of level 0 and level 1.
#pragma once

#include <initializer_list>

#include "euler/kxEuler.h"

class kxEuler0 : public kxEuler {
 public:
  void Nop(int mark) override;

  kxPtr<kxAtData> SetAt(kxElem* element, kxPtr<kxAtData> value) override;
  kxPtr<kxAtData> DelAt(kxElem* element, const char* name) override;
  kxPtr<kxAtData> ChgAt(kxElem* element, kxPtr<kxAtData> value, int start, int delta) override;

  kxHalf* Msss(kxSsType type, kxPoint* pt, kxSurface* sf) override;
  void Ksss(kxHalf* h, kxSsType* type, kxPoint* pt, kxSurface* sf) override;
  kxHalf* Mcss(kxCsType type, kxPoint* pt) override;
  void Kcss(kxHalf* h, kxCsType* type, kxPoint* pt) override;

  void Mev(kxHalf* h, kxPoint* pt, kxCurve* cv) override;
  void Kev(kxHalf* h, kxPoint* pt, kxCurve* cv) override;
  void Mve(kxHalf* h, kxPoint* pt) override;
  void Kve(kxHalf* h, kxPoint* pt) override;
  void Svme(kxHalf* a, kxHalf* b) override;
  void Jvke(kxHalf* a, kxHalf* b) override;
  void Mef(kxHalf* a, kxHalf* b, kxCurve* cv) override;
  void Kef(kxHalf* a, kxHalf* b, kxCurve* cv) override;
  void Kemr(kxHalf* a, kxHalf* b, kxCurve* cv) override;
  void Mekr(kxHalf* a, kxHalf* b, kxCurve* cv) override;
  void Kfmrh(kxFace* f, kxLoop* l) override;
  kxFace* Mfkrh(kxLoop* l) override;
  void XchgHf(kxEdge* e) override;

  void Tsf(kxFace* f, const kxSurface& sf) override;
  kxSurface Dsf(kxFace* f) override;
  kxSurface Xsf(kxFace* f, const kxSurface& sf) override;
  kxCurve Xcv(kxEdge* e, const kxCurve& cv) override;
  kxPoint Xpt(kxVertex* v, const kxPoint& pt) override;

  void MvShl(kxShell* s, const kxVector& move) override;
  void RotShl(kxShell* s, const kxVector& origin, const kxVector& axis, double angle) override;
  void SclShl(kxShell* s, const kxVector& centre, double factor) override;
  void MirShl(kxShell* s, const kxVector& origin, const kxVector& normal) override;
  void NegShl(kxShell* s) override;
  void TrsShl(kxShell* s, const kxMatrix& m) override;
  kxShell* CpyShl(kxShell* s) override;
  void DelShl(kxShell* s) override;

  kxGroup* GenGrp() override;
  void DelGrp(kxGroup* g) override;
  void AddGrp(kxGroup* parent, kxGroup* child, kxGroup* before) override;
  kxGroup* RelGrp(kxGroup* parent, kxGroup* child) override;
  void AddShl(kxGroup* g, kxShell* s, kxShell* before) override;
  kxShell* RelShl(kxGroup* g, kxShell* s) override;
  void TrsGrp(kxGroup* g, const kxMatrix& m) override;

  kxModel* GenMdl(kxMdlType type) override;
  void DelMdl(kxModel* m, kxMdlType* type) override;
  kxModel* CpyMdl(kxModel* m, const kxArray<kxShell*>& shells) override;
  kxModel* CpyMdl(kxModel* m) override;
  kxModel* ChgMdl(kxModel* m) override;
  void SetHst(kxModel* m) override;
  void ClrHst(kxModel* m) override;
  void NumMdl(kxModel* m, int mode, int group, int shell, int face, int edge, int vertex) override;
  double ChgTol(kxModel* m, double tol) override;

  void WrMdl(kxModel* m, const char* path, kxBool text, kxBool order, kxBool history) override;
  void WrShl(const kxArray<kxShell*>& shells, const char* path, kxBool text, kxBool order) override;
  kxModel* RdMdl(const char* path, kxBool* text, kxBool* order, kxBool* history) override;
  kxArray<kxShell*> RdShl(kxModel* m, const char* path, kxBool* text, kxBool* order) override;

  kxBool KillEd(kxHalf* a, kxHalf* b, kxCurve* cv, kxHalf** afterB, kxHalf** afterA) override;

  kxArray<kxCvSeq*> GenShl(const kxPolyln& lines, kxCsType type, kxArray<kxPoint*>* points,
                           kxArray<kxCurve*>* curves) override;
  kxArray<kxSfSet*> GenShl(const kxPolygon& mesh, kxSsType type, kxArray<kxPoint*>* points,
                           kxArray<kxSurface*>* surfaces, kxBool flag) override;

  int ChkTrsSf(kxShell* s, const char* className, const char* matrixName, int first) override;
  int ChkTrsCv(kxShell* s, const char* className, const char* matrixName, int first) override;

 protected:
  struct Split;  // of an edge: the new point and the two curves

  // What the operators do once their arguments are accepted. These call no hooks.
  kxHalf* MainMsss(kxSsType type, const kxPoint& pt);
  void MainKsss(kxHalf* h, kxSsType* type, kxPoint* pt, kxSurface* sf);
  kxHalf* MainMcss(kxCsType type, const kxPoint& pt);
  void MainKcss(kxHalf* h, kxCsType* type, kxPoint* pt);
  void MainMev(kxHalf* h, const kxPoint& pt, const kxCurve* cv);
  void MainKev(kxHalf* h, kxPoint* pt, kxCurve* cv);
  void MainMve(kxHalf* h, const Split& split);
  void MainKve(kxHalf* h, const kxCurve& joined, kxPoint* pt);
  void MainSvme(kxHalf* a, kxHalf* b);
  void MainJvke(kxHalf* a, kxHalf* b);
  void MainMef(kxHalf* a, kxHalf* b, const kxCurve* cv);
  void MainKef(kxHalf* a, kxHalf* b, kxCurve* cv);
  void MainKemr(kxHalf* a, kxHalf* b, kxCurve* cv);
  void MainMekr(kxHalf* a, kxHalf* b, const kxCurve* cv);
  void MainKfmrh(kxFace* f, kxLoop* l);
  kxFace* MainMfkrh(kxLoop* l);
  void MainXchgHf(kxEdge* e);

  void MainTsf(kxFace* f, const kxSurface& sf);
  kxSurface MainDsf(kxFace* f);
  kxSurface MainXsf(kxFace* f, const kxSurface& sf);
  kxCurve MainXcv(kxEdge* e, const kxCurve& cv);
  kxPoint MainXpt(kxVertex* v, const kxPoint& pt);
  // Give a registered handle that nothing carries other geometry, and return what it had.
  kxSurface MainRsf(kxSurface* handle, const kxSurface& sf);
  kxCurve MainRcv(kxCurve* handle, const kxCurve& cv);
  kxPoint MainRpt(kxPoint* handle, const kxPoint& pt);

  void MainMvShl(kxShell* s, const kxVector& move);
  void MainRotShl(kxShell* s, const kxVector& origin, const kxVector& axis, double angle);
  void MainSclShl(kxShell* s, const kxVector& centre, double factor);
  void MainMirShl(kxShell* s, const kxVector& origin, const kxVector& normal);
  void MainNegShl(kxShell* s);
  void MainTrsShl(kxShell* s, const kxMatrix& m);
  kxShell* MainCpyShl(kxShell* s);
  void MainDelShl(kxShell* s);

  kxGroup* MainGenGrp();
  void MainDelGrp(kxGroup* g);
  void MainAddGrp(kxGroup* parent, kxGroup* child, kxGroup* before);
  kxGroup* MainRelGrp(kxGroup* parent, kxGroup* child);
  void MainAddShl(kxGroup* g, kxShell* s, kxShell* before);
  kxShell* MainRelShl(kxGroup* g, kxShell* s);
  void MainTrsGrp(kxGroup* g, const kxMatrix& m);

  void MainDelMdl(kxModel* m, kxMdlType* type);
  kxModel* MainCpyMdl(kxModel* m, const kxArray<kxShell*>* shells);
  void MainSetHst(kxModel* m);
  void MainClrHst(kxModel* m);
  void MainNumMdl(kxModel* m, int mode, int group, int shell, int face, int edge, int vertex);
  double MainChgTol(kxModel* m, double tol);

 private:
  // Takes all attributes from elements that are about to die, so that undo brings them back. Passes over
  // null.
  static void strip(std::initializer_list<kxElem*> dying);

  void execKfmrhGenShl(const kxPolygon& mesh, const kxArray<kxSurface*>& surfaces);
  void execKfmrhNGFace(kxShell* s);
};

class kxEuler1 : public kxEuler0 {
 public:
  kxSurface Xsf(kxFace* f, const kxSurface& sf) override;
};
