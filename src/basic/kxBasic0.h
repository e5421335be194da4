// The basic operations of level 0.
#pragma once

#include "basic/kxBasic.h"

class kxBasic0 : public kxBasic {
 public:
  kxBool IsMdlElem(kxElem* element) override;
  kxBool IsListSf(kxSurface* surface) override;
  kxBool IsListCv(kxCurve* curve) override;
  void SetWorkGrp(kxGroup* group, kxBool on) override;
  void SetWorkShl(kxShell* shell, kxBool on) override;
  void SetWorkEl(kxFace* face, kxBool on) override;
  void SetWorkSf(kxSurface* surface, kxBool on) override;
  void SetWorkCv(kxCurve* curve, kxBool on) override;
  void SetWorkPt(kxPoint* point, kxBool on) override;
  void EraseGrp(kxGroup* group) override;
  void EraseShl(kxShell* shell) override;
  void EraseSf(kxSurface* surface) override;
  void EraseCv(kxCurve* curve) override;
  void ErasePt(kxPoint* point) override;
  void ChgIntplFcAdj(kxFace* face, kxBool withNeighbours) override;
  void ChgIntplEdFc(kxEdge* edge, kxBool withNeighbours) override;
  void ChgIntplVxAdj(kxVertex* vertex, kxBool withNeighbours) override;
  void ChgIntplFc(kxFace* face) override;
  void ChgIntplEd(kxEdge* edge) override;
  void ClrAtCache(kxElem* element) override;
  void Nop(int mark, kxModel* model) override;
  const char* SetAt(kxElem* element, kxPtr<kxAtData> attribute) override;
  kxPtr<kxAtData> DelAt(kxElem* element, const char* name) override;
  kxPtr<kxAtData> ChgAt(kxElem* element, kxPtr<kxAtData> attribute, int start, int delta) override;
  void SetMax(int* const maxIDs, kxModel* model) override;
  kxHalf* Mvfs(kxModel* model) override;
  void Kvfs(kxHalf* half) override;
  void Mev(kxHalf* half) override;
  void Kev(kxHalf* half) override;
  void Mve(kxHalf* half) override;
  void Kve(kxHalf* half) override;
  void Svme(kxHalf* h1, kxHalf* h2) override;
  void Jvke(kxHalf* h1, kxHalf* h2) override;
  void Mef(kxHalf* h1, kxHalf* h2) override;
  void Kef(kxHalf* h1, kxHalf* h2) override;
  void Kemr(kxHalf* h1, kxHalf* h2) override;
  void Mekr(kxHalf* h1, kxHalf* h2) override;
  void Kfmrh(kxFace* face, kxLoop* loop) override;
  kxFace* Mfkrh(kxLoop* loop) override;
  kxFace* RingMv(kxLoop* loop, kxFace* face, kxLoop** formerOuter) override;
  void XchgHf(kxEdge* edge) override;
  void Msf(kxSurface* surface, kxModel* model) override;
  void Ksf(kxSurface* surface) override;
  void Mcv(kxCurve* curve, kxModel* model) override;
  void Kcv(kxCurve* curve) override;
  void Mpt(kxPoint* point, kxModel* model) override;
  void Kpt(kxPoint* point) override;
  void Csf(kxSurface* first, kxSurface* second, kxBool reversed) override;
  kxSurface* Usf(kxSurface* surface, kxBool* reversed) override;
  void Ccv(kxCurve* first, kxCurve* second, kxBool reversed) override;
  kxCurve* Ucv(kxCurve* curve, kxBool* reversed) override;
  void Cpt(kxPoint* first, kxPoint* second) override;
  kxPoint* Upt(kxPoint* point) override;
  void Tsf3(kxFace* face, kxSurface* surface) override;
  kxFace* Dsf3(kxSurface* surface) override;
  void Tcv3(kxEdge* edge, kxCurve* curve) override;
  kxEdge* Dcv3(kxCurve* curve) override;
  void Tpt3(kxVertex* vertex, kxPoint* point) override;
  kxVertex* Dpt3(kxPoint* point) override;
  kxSfSet* Mss(kxModel* model) override;
  void Kss(kxSfSet* set) override;
  kxCvSeq* Mcs(kxModel* model) override;
  void Kcs(kxCvSeq* set) override;
  void Tss(kxShell* shell, kxSfSet* set) override;
  kxShell* Dss(kxSfSet* set) override;
  void Tcs(kxShell* shell, kxCvSeq* set) override;
  kxShell* Dcs(kxCvSeq* set) override;
  void Ttyss(kxSfSet* set, kxSsType type) override;
  kxSsType Dtyss(kxSfSet* set) override;
  void Ttycs(kxCvSeq* set, kxCsType type) override;
  kxCsType Dtycs(kxCvSeq* set) override;
  void MvShl(kxShell* shell, const kxVector& move) override;
  void RotShl(kxShell* shell, const kxVector& axisPt, const kxVector& axisDir, double angle) override;
  void SclShl(kxShell* shell, const kxVector& center, double factor) override;
  void MirShl(kxShell* shell, const kxVector& planePt, const kxVector& planeNrm) override;
  void NegShl(kxShell* shell) override;
  void TrsShl(kxShell* shell, const kxMatrix& mat) override;
  kxShell* SepShl(kxFace* face) override;
  void MrgShl(kxShell* shell, kxFace* face) override;
  kxShell* CpyShl(kxShell* shell) override;
  void UniShl(kxShell* shell, kxShell* copy) override;
  kxGroup* MrkGrp(kxGroup* group) override;
  kxShell* MrkShl(kxShell* shell) override;
  kxFace* MrkFc(kxFace* face, kxBool swap) override;
  kxEdge* MrkEd(kxEdge* edge, kxBool swap) override;
  kxVertex* MrkVx(kxVertex* vertex, kxBool swap) override;
  kxLoop* MrkLp(kxLoop* loop) override;
  kxHalf* MrkHfLp(kxHalf* half) override;
  kxHalf* MrkHfVx(kxHalf* half) override;
  kxSfSet* MrkSs(kxSfSet* set) override;
  kxCvSeq* MrkCs(kxCvSeq* set) override;
  kxSurface* MrkSf(kxSurface* surface) override;
  kxCurve* MrkCv(kxCurve* curve) override;
  kxPoint* MrkPt(kxPoint* point) override;
  kxSurface* MrkSd(kxSurface* surface) override;
  kxCurve* MrkCd(kxCurve* curve) override;
  kxPoint* MrkPd(kxPoint* point) override;
  kxGroup* GenGrp(kxModel* model) override;
  void DelGrp(kxGroup* group) override;
  void AddGrp(kxGroup* parent, kxGroup* child, kxGroup* before) override;
  kxGroup* RelGrp(kxGroup* parent, kxGroup* child) override;
  void AddShl(kxGroup* group, kxShell* shell, kxShell* before) override;
  kxShell* RelShl(kxGroup* group, kxShell* shell) override;
  void TrsGrp(kxGroup* group, const kxMatrix& mat) override;
  kxModel* GenMdl(kxMdlType type) override;
  kxMdlType DelMdl(kxModel* model) override;
  kxModel* CpyMdl(kxModel* model, const kxArray<kxShell*>* shells) override;
  kxModel* ChgMdl(kxModel* model) override;
  void SetHst(kxModel* model) override;
  void ClrHst(kxModel* model) override;
  void NumMdl(kxModel* model, int mode, int group, int shell, int face, int edge, int vertex) override;
  double ChgTol(kxModel* model, double tol) override;
  void WrMdl(kxModel* model, const char* path, kxBool text, kxBool order, kxBool history) override;
  void WrShl(const kxArray<kxShell*>& shells, const char* path, kxBool text, kxBool order) override;
  kxModel* RdMdl(const char* path, kxBool* text, kxBool* order, kxBool* history) override;
  kxArray<kxShell*> RdShl(kxModel* model, const char* path, kxBool* text, kxBool* order) override;
  kxArray<kxCvSeq*> GenShl(const kxPolyln& lines, kxCsType type, kxArray<kxPoint*>* points,
                           kxModel* model) override;
  kxArray<kxSfSet*> GenShl(const kxPolygon& polygons, kxSsType type, kxArray<kxPoint*>* points, kxBool flag,
                           kxArray<kxSurface*>* surfaces, kxIntAry* used, kxArray<kxPoint*>* allPoints,
                           kxModel* model) override;
  kxArray<kxSfSet*> GenShl(const kxPolygon& polygons, kxSsType type, kxArray<kxPoint*>* points, kxBool flag,
                           kxArray<kxSurface*>* surfaces, kxModel* model) override;
  kxArray<kxSfSet*> GenShl(const kxPolygon& polygons, kxSsType type, kxArray<kxPoint*>* points, kxBool flag,
                           kxModel* model) override;

  static kxStat ChkMdl(kxModel* model);  // what the file operations ask: that it is one of the world
};
