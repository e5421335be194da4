// A model under construction through the basic operations, for tests that run many of them in turn.
#pragma once

#include <memory>
#include <string>

#include "basic/kxBasic.h"
#include "curve/kxCurve.h"
#include "curve/kxCvSeq.h"
#include "curve/kxPoint.h"
#include "element/kxAtData.h"
#include "element/kxWorld.h"
#include "history/kxHistory.h"
#include "support/access.h"
#include "support/complete.h"
#include "support/curves.h"
#include "support/dump.h"
#include "support/free_surfaces.h"
#include "surface/kxSfSet.h"
#include "surface/kxSurface.h"

struct kxTestAccess::Basic {
  static void Open(kxHistory* history) { history->Open(kxFalse, 0); }
  static void Close(kxHistory* history) { history->Close(kxFalse, nullptr); }
  static void Undo(kxHistory* history) { history->Undo(); }
  static void Redo(kxHistory* history) { history->Redo(); }
  static const kxOpList& Records(const kxHistory* history) { return history->current_->records_; }
};

// Geometry that is neither a line nor a plane.
inline kxCvData* NewArc() { return test::NewBezier({{{0, 0, 0}, {1, 1, 0}, {2, 1, 0}, {3, 0, 0}}}); }
inline kxSfData* NewHill() { return test::Sheet({}, {1, 0, 0}, {0, 1, 0}, {0, 0, 1}).SfData()->Copy(); }

struct Scene {
  explicit Scene(kxModel* model) : model(model) {}

  kxBasic* operator->() const { return basic; }  // the operations

  kxHalf* H(int id) const { return model->FindHf(id); }
  kxEdge* E(int id) const { return model->FindEd(id); }
  kxVertex* V(int id) const { return model->FindVx(id); }
  kxLoop* L(int id) const { return model->FindLp(id); }
  kxFace* F(int id) const { return model->FindFc(id); }
  kxShell* S(int id) const { return model->FindShl(id); }
  kxGroup* G(int id) const { return model->FindGrp(id); }
  kxPoint* Pt(int id) const { return model->FindPt(id); }
  kxCurve* Cv(int id) const { return model->FindCv(id); }
  kxSurface* Sf(int id) const { return model->FindSf(id); }
  kxCvSeq* Cs(int id) const { return model->FindCs(id); }
  kxSfSet* Ss(int id) const { return model->FindSs(id); }

  // The edge made last in the shell that was made last.
  kxEdge* Newest() const { return model->TopShl()->TopEd(); }

  // A lone vertex: half, loop, face, vertex and shell 1.
  void Dot() const { basic->Mvfs(model); }
  // Two faces back to back within two edges between two vertices:
  //
  //   loop 1  half 3 from vertex 2, half 1 from vertex 1      edge 1  halves 1 and 2
  //   loop 2  half 4 from vertex 1, half 2 from vertex 2      edge 2  halves 3 and 4
  void Lamina() const {
    Dot();
    basic->Mev(H(1));
    basic->Mef(H(2), H(1));
  }
  // A hole of a lone vertex: half 6, vertex 3 and loop 3, in face 1.
  void Hole() const {
    Lamina();
    basic->Mev(H(3));
    basic->MrkHfLp(H(5));
    basic->Kemr(H(5), H(6));
  }

  // The shell of Lamina with points, straight edges and surfaces to be built on demand.
  void Leaf() const {
    Lamina();
    Complete(S(1));
  }

  // Gives an edge an arc in place of what it has.
  void Bend(kxEdge* edge) const {
    if (edge->EdCv()) basic->Dcv3(edge->EdCv());
    Make(&kxBasic::Mcv, new kxCurve(NewArc(), model->MdlTol()));
    basic->Tcv3(edge, Cv(model->MaxCvID()));
  }

  template <class T>
  void Make(void (kxBasic::*make)(T*, kxModel*), T* handle) const {
    std::unique_ptr<T> owner(handle);
    (basic->*make)(handle, model);
    owner.release();
  }
  template <class T>
  void Kill(void (kxBasic::*kill)(T*), T* handle) const {
    (basic->*kill)(handle);
    delete handle;
  }
  void MakePt() const { Make(&kxBasic::Mpt, new kxPoint(new kxPtData(1, 2, 3), model->MdlTol())); }
  void MakeNoPt() const { Make(&kxBasic::Mpt, new kxPoint); }
  void MakeCv() const { Make(&kxBasic::Mcv, new kxCurve(NewArc(), model->MdlTol())); }
  void MakeNoCv() const { Make(&kxBasic::Mcv, new kxCurve); }
  void MakeSf() const { Make(&kxBasic::Msf, new kxSurface(NewHill())); }
  void MakeNoSf() const { Make(&kxBasic::Msf, new kxSurface); }

  static kxPtr<kxAtData> Value(const char* name, std::initializer_list<int> numbers) {
    const kxPtr<kxAtData> value = new kxAtInt(name);
    value->SetData(numbers.begin(), static_cast<int>(numbers.size()));
    return value;
  }

  int Records() const { return model->LcHst() ? kxTestAccess::Basic::Records(model->LcHst()).Size() : 0; }

  // Everything but the ID counters, which a kill leaves raised.
  std::string Elements() const {
    std::string dump = Dump(model);
    const std::size_t begin = dump.find("\nmax IDs");
    return dump.erase(begin, dump.find('\n', begin + 1) - begin);
  }

  kxModel* const model;
  kxBasic* const basic = kx_World->Basic();
};
