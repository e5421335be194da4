// The Euler operators: every change that a caller makes to a model goes through the world's current kxEuler
// object.
#pragma once

#include "element/kxAtData.h"
#include "element/kxWorld.h"

class kxPolygon;
class kxPolyln;

// An operator checks its arguments, lets the registered attribute prototypes react (Pre hooks), changes the
// model by a sequence of logged basic operations, and lets the prototypes react again (Post hooks). Null or
// foreign elements raise kxErrAssert, refused arguments kxErrInvEuler, both before anything has changed. What
// a class doesn't implement raises kxErrNoModule.
//
// Names are made of letters: M make, K kill, S split, J join; v vertex, e edge, f face, r ring, h hole, s
// shell, ss a shell with a surface set, cs one with a curve set.
class kxEuler {
 public:
  virtual ~kxEuler() = default;

  virtual void Nop(int mark);

  virtual kxPtr<kxAtData> SetAt(kxElem* element, kxPtr<kxAtData> value);
  virtual kxPtr<kxAtData> DelAt(kxElem* element, const char* name);
  virtual kxPtr<kxAtData> ChgAt(kxElem* element, kxPtr<kxAtData> value, int start, int delta);

  virtual kxHalf* Mvfs(kxPoint* pt, kxSurface* sf);
  virtual void Kvfs(kxHalf* h, kxPoint* pt, kxSurface* sf);
  virtual kxHalf* Msss(kxSsType type, kxPoint* pt, kxSurface* sf);
  virtual void Ksss(kxHalf* h, kxSsType* type, kxPoint* pt, kxSurface* sf);
  virtual kxHalf* Mcss(kxCsType type, kxPoint* pt);
  virtual void Kcss(kxHalf* h, kxCsType* type, kxPoint* pt);

  virtual void Mev(kxHalf* h, kxPoint* pt, kxCurve* cv);
  virtual void Kev(kxHalf* h, kxPoint* pt, kxCurve* cv);
  virtual void Mve(kxHalf* h, kxPoint* pt);
  virtual void Kve(kxHalf* h, kxPoint* pt);
  virtual void Svme(kxHalf* a, kxHalf* b);
  virtual void Jvke(kxHalf* a, kxHalf* b);
  virtual void Mef(kxHalf* a, kxHalf* b, kxCurve* cv);
  virtual void Kef(kxHalf* a, kxHalf* b, kxCurve* cv);
  virtual void Kemr(kxHalf* a, kxHalf* b, kxCurve* cv);
  virtual void Mekr(kxHalf* a, kxHalf* b, kxCurve* cv);
  virtual void Kfmrh(kxFace* f, kxLoop* l);
  virtual kxFace* Mfkrh(kxLoop* l);
  virtual void XchgHf(kxEdge* e);

  virtual void Tsf(kxFace* f, const kxSurface& sf);
  virtual kxSurface Dsf(kxFace* f);
  virtual kxSurface Xsf(kxFace* f, const kxSurface& sf);
  virtual kxCurve Xcv(kxEdge* e, const kxCurve& cv);
  virtual kxPoint Xpt(kxVertex* v, const kxPoint& pt);

  virtual void MvShl(kxShell* s, const kxVector& move);
  virtual void RotShl(kxShell* s, const kxVector& origin, const kxVector& axis, double angle);
  virtual void SclShl(kxShell* s, const kxVector& centre, double factor);
  virtual void MirShl(kxShell* s, const kxVector& origin, const kxVector& normal);
  virtual void NegShl(kxShell* s);
  virtual void TrsShl(kxShell* s, const kxMatrix& m);
  virtual kxShell* CpyShl(kxShell* s);
  virtual void DelShl(kxShell* s);

  virtual kxGroup* GenGrp();
  virtual void DelGrp(kxGroup* g);
  virtual void AddGrp(kxGroup* parent, kxGroup* child, kxGroup* before);
  virtual kxGroup* RelGrp(kxGroup* parent, kxGroup* child);
  virtual void AddShl(kxGroup* g, kxShell* s, kxShell* before);
  virtual kxShell* RelShl(kxGroup* g, kxShell* s);
  virtual void TrsGrp(kxGroup* g, const kxMatrix& m);

  virtual kxModel* GenMdl(kxMdlType type);
  virtual void DelMdl(kxModel* m, kxMdlType* type);
  virtual kxModel* CpyMdl(kxModel* m, const kxArray<kxShell*>& shells);
  virtual kxModel* CpyMdl(kxModel* m);
  virtual kxModel* ChgMdl(kxModel* m);  // makes it current, returns the one that was
  virtual void SetHst(kxModel* m);
  virtual void ClrHst(kxModel* m);
  // Mode 0 gives groups and shells records of their IDs, mode 1 restores the IDs from them, plus the offsets.
  virtual void NumMdl(kxModel* m, int mode, int group, int shell, int face, int edge, int vertex);
  virtual double ChgTol(kxModel* m, double tol);  // returns the old one

  // The text solid data file: text or binary, native byte order, with the undo history.
  virtual void WrMdl(kxModel* m, const char* path, kxBool text, kxBool order, kxBool history);
  virtual void WrShl(const kxArray<kxShell*>& shells, const char* path, kxBool text, kxBool order);
  virtual kxModel* RdMdl(const char* path, kxBool* text, kxBool* order, kxBool* history);
  virtual kxArray<kxShell*> RdShl(kxModel* m, const char* path, kxBool* text, kxBool* order);

  virtual kxBool KillEd(kxHalf* a, kxHalf* b, kxCurve* cv, kxHalf** nextA, kxHalf** nextB);
  virtual kxArray<kxCvSeq*> GenShl(const kxPolyln& lines, kxCsType type, kxArray<kxPoint*>* points,
                                   kxArray<kxCurve*>* curves);
  virtual kxArray<kxSfSet*> GenShl(const kxPolygon& mesh, kxSsType type, kxArray<kxPoint*>* points,
                                   kxArray<kxSurface*>* surfaces, kxBool flag);
  virtual int ChkTrsSf(kxShell* s, const char* a, const char* b, int n);
  virtual int ChkTrsCv(kxShell* s, const char* a, const char* b, int n);
};
