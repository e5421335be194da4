#include "support/random_edit.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <vector>

#include "basic/kxBasic.h"
#include "basic/scene.h"
#include "curve/kxCurve.h"
#include "curve/kxCvSeq.h"
#include "curve/kxPoint.h"
#include "element/kxAtData.h"
#include "element/kxWorld.h"
#include "foundation/kxMatrix.h"
#include "support/access.h"
#include "support/dump.h"
#include "surface/kxSfSet.h"
#include "surface/kxSurface.h"

namespace {

std::string Text(const NIMError& e) {
  return std::string(e.GetMsgId()) + " " + e.GetSourceFileName() + ":" +
         std::to_string(e.GetSourceLineNumber());
}

struct Nothing {};  // there is no element that the operation could work on

kxBasic* Basic() { return kx_World->Basic(); }
kxModel* Mdl() { return kx_World->CurMdl(); }

template <class T>
T* Need(T* element) {
  if (!element) throw Nothing();
  return element;
}

// What an operation is given.
struct Pick {
  RandomEdit& edit;

  bool Coin() { return edit.Below(2) != 0; }
  double Number() { return edit.Below(64) * 0.25 - 8; }  // sums of these are exact
  kxVector Vector() {
    const double x = Number(), y = Number();
    return {x, y, Number()};
  }

  template <class T>
  T* Any(kxElType type) {
    const kxArray<kxElem*> found = kxTestAccess::Index(Mdl())->Search(type);
    if (!found.Size()) throw Nothing();
    std::vector<kxElem*> all(found.begin(), found.end());  // in an order that depends on the past
    std::sort(all.begin(), all.end(), [](kxElem* a, kxElem* b) { return a->ElID() < b->ElID(); });
    return static_cast<T*>(all[edit.Below(found.Size())]);
  }
  kxHalf* Half() { return Any<kxHalf>(kxElHalf); }
  kxEdge* Edge() { return Any<kxEdge>(kxElEdge); }
  kxVertex* Vertex() { return Any<kxVertex>(kxElVertex); }
  kxLoop* Loop() { return Any<kxLoop>(kxElLoop); }
  kxFace* Face() { return Any<kxFace>(kxElFace); }
  kxShell* Shell() { return Any<kxShell>(kxElShell); }
  kxGroup* Group() { return Any<kxGroup>(kxElGroup); }
  kxFace* FaceOf(const kxShell* shell) {
    kxFace* face = shell->TopFc();
    for (int i = edit.Below(4); i > 0 && face->NextFc(); --i) face = face->NextFc();
    return face;
  }

  // Moves elements to the heads of their rings and lists.
  void First(kxHalf* h) { Basic()->MrkHfLp(h), Basic()->MrkHfVx(h); }
  void NotFirst(kxHalf* a, kxHalf* b) {  // of their loops
    for (kxHalf* h : {a, b}) {
      kxHalf* other = h;
      while (other == a || other == b) {
        other = other->NextHf();
        if (other == h) throw Nothing();
      }
      Basic()->MrkHfLp(other);
    }
  }
  // A kill takes the attributes with it, unlogged: the operators above it delete them before.
  void Bare(kxElem* element) {
    for (const kxPtr<kxAtData>& attribute : element->AllAttr()) element->DelAttr(attribute->AtName(), 0);
  }
  void Newest(kxEdge* e) {
    Bare(e->LfHf()), Bare(e->RtHf());
    if (kxCurve* cv = e->EdCv()) Basic()->Dcv3(cv);
    Basic()->MrkEd(e, Coin());
  }
  void Newest(kxVertex* v) {
    if (kxPoint* pt = v->VxPt()) Basic()->Dpt3(pt);
    Basic()->MrkVx(v, Coin());
  }
  void Newest(kxFace* f) {
    Bare(f);
    if (kxSurface* sf = f->FcSf()) Basic()->Dsf3(sf);
    Basic()->MrkFc(f, Coin());
  }
  void Newest(kxShell* s) {
    if (kxSfSet* ss = s->ShlSs()) Basic()->Dss(ss);
    if (kxCvSeq* cs = s->ShlCs()) Basic()->Dcs(cs);
    Basic()->MrkShl(s);
  }

  // Runs the operation itself. Refused, it must have changed nothing.
  template <class Call>
  void Do(Call call) {
    const std::string before = Dump(Mdl());
    try {
      call();
    } catch (const NIMError& e) {
      EXPECT_EQ(Dump(Mdl()), before) << "refused with " << Text(e);
      throw Nothing();
    }
  }
};

// A new handle, which the operation takes into the model or leaves to be deleted.
template <class T>
void Make(Pick& pick, T* handle, void (kxBasic::*make)(T*, kxModel*)) {
  try {
    pick.Do([&] { (Basic()->*make)(handle, Mdl()); });
  } catch (Nothing) {
    delete handle;
    throw;
  }
}
template <class T>
void Kill(Pick& pick, T* handle, void (kxBasic::*kill)(T*)) {
  pick.Do([&] { (Basic()->*kill)(handle); });
  delete handle;
}

struct {
  const char* name;
  int weight;
  void (*run)(Pick&);
} const operations[] = {
    {"Mvfs", 2, [](Pick& p) { p.Do([] { Basic()->Mvfs(Mdl()); }); }},
    {"Kvfs", 1,
     [](Pick& p) {
       kxHalf* const h = p.Half();
       kxShell* const shell = h->HfVx()->VxShl();
       if (h->HfEd() || shell->TopEd()) throw Nothing();
       p.Bare(h), p.Newest(h->HfVx()), p.Newest(h->HfLp()->LpFc()), p.Newest(shell);
       if (kxGroup* g = shell->ShlGrp()) Basic()->RelShl(g, shell);
       p.Do([=] { Basic()->Kvfs(h); });
     }},
    {"Mev", 4,
     [](Pick& p) {
       kxHalf* const h = p.Half();
       p.First(h);
       p.Do([=] { Basic()->Mev(h); });
     }},
    {"Kev", 3,
     [](Pick& p) {
       kxEdge* const e = p.Edge();
       kxHalf* const h = e->RtHf();
       if (h->PrevHf() != e->LfHf()) throw Nothing();
       p.First(h), p.First(e->LfHf()), Basic()->MrkHfLp(h), p.Newest(e), p.Newest(h->HfVx());
       p.Do([=] { Basic()->Kev(h); });
     }},
    {"Mve", 3,
     [](Pick& p) {
       kxHalf* const h = p.Edge()->LfHf();
       p.First(h);
       p.Do([=] { Basic()->Mve(h); });
     }},
    {"Kve", 4,
     [](Pick& p) {
       kxEdge* const e = p.Edge();
       p.First(e->LfHf()), p.First(e->RtHf()), p.NotFirst(e->LfHf(), e->RtHf());
       p.Newest(e), p.Newest(e->RtHf()->HfVx());
       p.Do([=] { Basic()->Kve(e->RtHf()); });
     }},
    {"Svme", 3,
     [](Pick& p) {
       kxHalf* const h1 = p.Half();
       kxHalf* h2 = h1;
       for (int i = p.edit.Below(4); i > 0 && h2->HfEd(); --i) h2 = h2->MateHf()->NextHf();
       p.First(h1);
       p.Do([=] { Basic()->Svme(h1, h2); });
     }},
    {"Jvke", 3,
     [](Pick& p) {
       kxEdge* const e = p.Edge();
       p.First(e->RtHf()), p.First(e->LfHf());
       if (e->RtHf()->NextHf() != e->LfHf() || e->LfHf()->NextHf() != e->RtHf())
         p.NotFirst(e->LfHf(), e->RtHf());
       p.Newest(e), p.Newest(e->RtHf()->HfVx());
       p.Do([=] { Basic()->Jvke(e->RtHf(), e->LfHf()); });
     }},
    {"Mef", 4,
     [](Pick& p) {
       kxHalf* const h1 = p.Half();
       kxHalf* h2 = h1;
       for (int i = p.edit.Below(5); i > 0; --i) h2 = h2->NextHf();
       p.First(h2), p.First(h1), Basic()->MrkHfVx(h2);
       p.Do([=] { Basic()->Mef(h1, h2); });
     }},
    {"Kef", 3,
     [](Pick& p) {
       kxEdge* const e = p.Edge();
       p.First(e->LfHf()), p.First(e->RtHf()), p.Newest(e), p.Newest(e->RtHf()->HfLp()->LpFc());
       p.Do([=] { Basic()->Kef(e->LfHf(), e->RtHf()); });
     }},
    {"Kemr", 3,
     [](Pick& p) {
       kxEdge* const e = p.Edge();
       p.First(e->RtHf()), p.First(e->LfHf()), Basic()->MrkHfVx(e->RtHf()), p.Newest(e);
       p.Do([=] { Basic()->Kemr(e->LfHf(), e->RtHf()); });
     }},
    {"Mekr", 4,
     [](Pick& p) {
       kxLoop* const ring = p.Loop();
       kxHalf* const h2 = ring->LpHf();
       kxHalf* const h1 = ring->RingLp()->LpHf();
       Basic()->MrkLp(ring), p.First(h1), Basic()->MrkHfVx(h2);
       p.Do([=] { Basic()->Mekr(h1, h2); });
     }},
    {"Kfmrh", 2,
     [](Pick& p) {
       kxFace* const f = p.Face();
       kxFace* const hole = p.FaceOf(f->FcShl());
       p.Newest(hole);
       p.Do([=] { Basic()->Kfmrh(f, hole->OutLp()); });
     }},
    {"Mfkrh", 3,
     [](Pick& p) {
       kxLoop* const l = p.Loop();
       Basic()->MrkLp(l);
       p.Do([=] { Basic()->Mfkrh(l); });
     }},
    {"RingMv", 2,
     [](Pick& p) {
       kxLoop* const l = p.Loop();
       kxFace* const f = p.Coin() ? l->LpFc() : p.FaceOf(l->LpFc()->FcShl());
       Basic()->MrkLp(l);
       p.Do([=] { Basic()->RingMv(l, f, nullptr); });
     }},
    {"XchgHf", 2,
     [](Pick& p) {
       kxEdge* const e = p.Edge();
       p.Do([=] { Basic()->XchgHf(e); });
     }},

    {"Mpt", 4,
     [](Pick& p) {
       Make(p, p.Coin() ? new kxPoint(new kxPtData(p.Vector(), kxSpModel), Mdl()->MdlTol()) : new kxPoint,
            &kxBasic::Mpt);
     }},
    {"Kpt", 1, [](Pick& p) { Kill(p, p.Any<kxPoint>(kxElPoint), &kxBasic::Kpt); }},
    {"Cpt", 3,
     [](Pick& p) {
       kxPoint *const a = p.Any<kxPoint>(kxElPoint), *const b = p.Any<kxPoint>(kxElPoint);
       Basic()->MrkPd(a);
       p.Do([=] { Basic()->Cpt(a, b); });
     }},
    {"Upt", 1,
     [](Pick& p) {
       kxPoint* const pt = p.Any<kxPoint>(kxElPoint);
       Basic()->MrkPd(pt);
       p.Do([=] { Basic()->Upt(pt); });
     }},
    {"Tpt3", 6,
     [](Pick& p) {
       kxVertex* const v = p.Vertex();
       kxPoint* const pt = p.Any<kxPoint>(kxElPoint);
       p.Do([=] { Basic()->Tpt3(v, pt); });
     }},
    {"Dpt3", 1,
     [](Pick& p) {
       kxPoint* const pt = Need(p.Vertex()->VxPt());
       p.Do([=] { Basic()->Dpt3(pt); });
     }},
    {"Mcv", 3,
     [](Pick& p) { Make(p, p.Coin() ? new kxCurve(new Arc, Mdl()->MdlTol()) : new kxCurve, &kxBasic::Mcv); }},
    {"Ccv", 3,
     [](Pick& p) {
       kxCurve *const a = p.Any<kxCurve>(kxElCurve), *const b = p.Any<kxCurve>(kxElCurve);
       const bool isReversed = p.Coin();
       Basic()->MrkCd(a);
       p.Do([=] { Basic()->Ccv(a, b, isReversed); });
     }},
    {"Ucv", 1,
     [](Pick& p) {
       kxCurve* const cv = p.Any<kxCurve>(kxElCurve);
       Basic()->MrkCd(cv);
       p.Do([=] { Basic()->Ucv(cv, nullptr); });
     }},
    {"Kcv", 1, [](Pick& p) { Kill(p, p.Any<kxCurve>(kxElCurve), &kxBasic::Kcv); }},
    {"Tcv3", 4,
     [](Pick& p) {
       kxEdge* const e = p.Edge();
       kxCurve* const cv = p.Any<kxCurve>(kxElCurve);
       p.Do([=] { Basic()->Tcv3(e, cv); });
     }},
    {"Msf", 3, [](Pick& p) { Make(p, p.Coin() ? new kxSurface(new Hill) : new kxSurface, &kxBasic::Msf); }},
    {"Csf", 3,
     [](Pick& p) {
       kxSurface *const a = p.Any<kxSurface>(kxElSurface), *const b = p.Any<kxSurface>(kxElSurface);
       const bool isReversed = p.Coin();
       Basic()->MrkSd(a);
       p.Do([=] { Basic()->Csf(a, b, isReversed); });
     }},
    {"Usf", 1,
     [](Pick& p) {
       kxSurface* const sf = p.Any<kxSurface>(kxElSurface);
       Basic()->MrkSd(sf);
       p.Do([=] { Basic()->Usf(sf, nullptr); });
     }},
    {"Ksf", 1, [](Pick& p) { Kill(p, p.Any<kxSurface>(kxElSurface), &kxBasic::Ksf); }},
    {"Tsf3", 4,
     [](Pick& p) {
       kxFace* const f = p.Face();
       kxSurface* const sf = p.Any<kxSurface>(kxElSurface);
       p.Do([=] { Basic()->Tsf3(f, sf); });
     }},

    {"Mss", 1, [](Pick& p) { p.Do([] { Basic()->Mss(Mdl()); }); }},
    {"Mcs", 1, [](Pick& p) { p.Do([] { Basic()->Mcs(Mdl()); }); }},
    {"Kss", 1,
     [](Pick& p) {
       kxSfSet* const ss = p.Any<kxSfSet>(kxElSfSet);
       p.Do([=] { Basic()->Kss(ss); });
     }},
    {"Kcs", 1,
     [](Pick& p) {
       kxCvSeq* const cs = p.Any<kxCvSeq>(kxElCvSeq);
       p.Do([=] { Basic()->Kcs(cs); });
     }},
    {"Tss", 2,
     [](Pick& p) {
       kxShell* const s = p.Shell();
       kxSfSet* const ss = p.Any<kxSfSet>(kxElSfSet);
       p.Do([=] { Basic()->Tss(s, ss); });
     }},
    {"Tcs", 2,
     [](Pick& p) {
       kxShell* const s = p.Shell();
       kxCvSeq* const cs = p.Any<kxCvSeq>(kxElCvSeq);
       p.Do([=] { Basic()->Tcs(s, cs); });
     }},
    {"Ttyss", 2,
     [](Pick& p) {
       kxSfSet* const ss = p.Any<kxSfSet>(kxElSfSet);
       const kxSsType type = static_cast<kxSsType>(p.edit.Below(3));
       p.Do([=] { Basic()->Ttyss(ss, type); });
     }},
    {"Dtycs", 1,
     [](Pick& p) {
       kxCvSeq* const cs = p.Any<kxCvSeq>(kxElCvSeq);
       Basic()->Dtycs(cs), Basic()->Ttycs(cs, static_cast<kxCsType>(2));
       p.Do([=] { Basic()->Dtycs(cs); });
     }},

    {"GenGrp", 2, [](Pick& p) { p.Do([] { Basic()->GenGrp(Mdl()); }); }},
    {"DelGrp", 1,
     [](Pick& p) {
       kxGroup* const g = p.Group();
       Basic()->MrkGrp(g);
       p.Do([=] { Basic()->DelGrp(g); });
     }},
    {"AddGrp", 2,
     [](Pick& p) {
       kxGroup *const a = p.Group(), *const b = p.Group();
       if (a->ElID() >= b->ElID()) throw Nothing();  // no cycles
       kxGroup* const before = p.Coin() ? a->TopChGrp() : nullptr;
       p.Do([=] { Basic()->AddGrp(a, b, before); });
     }},
    {"RelGrp", 1,
     [](Pick& p) {
       kxGroup* const g = p.Group();
       kxGroup* const child = Need(p.Coin() ? g->TopChGrp() : g->EndChGrp());
       p.Do([=] { Basic()->RelGrp(g, child); });
     }},
    {"AddShl", 2,
     [](Pick& p) {
       kxGroup* const g = p.Group();
       kxShell* const s = p.Shell();
       kxShell* const before = p.Coin() ? g->TopShl() : nullptr;
       p.Do([=] { Basic()->AddShl(g, s, before); });
     }},
    {"RelShl", 1,
     [](Pick& p) {
       kxShell* const s = p.Shell();
       kxGroup* const g = Need(s->ShlGrp());
       p.Do([=] { Basic()->RelShl(g, s); });
     }},
    {"TrsGrp", 2,
     [](Pick& p) {
       kxGroup* const g = p.Group();
       const kxMatrix m = kxMatrix().Rotate(kxVector(0, 0, 1), p.Number()).Move(p.Vector());
       p.Do([&] { Basic()->TrsGrp(g, m); });
     }},

    {"SetAt", 3,
     [](Pick& p) {
       kxElem* const element = p.Coin() ? static_cast<kxElem*>(p.Half()) : p.Face();
       kxAtInt* const value = new kxAtInt(p.Coin() ? "_$RandomA" : "_*RandomB");
       const kxPtr<kxAtData> holder = value;
       const int numbers[] = {p.edit.Below(100), p.edit.Below(100)};
       value->SetData(numbers, 2);
       p.Do([&] { element->SetAttr(holder, 0); });
     }},
    {"ChgAt", 3,
     [](Pick& p) {
       kxElem* const element = p.Coin() ? static_cast<kxElem*>(p.Half()) : p.Face();
       const kxPtr<kxAtData> former = Need(static_cast<kxAtData*>(element->GetAttr("_$RandomA")));
       const kxPtr<kxAtData> value = former->Instance();
       const int number = p.edit.Below(100);
       value->SetData(&number, 1);
       const int start = p.edit.Below(former->AtSize() + 1), delta = p.edit.Below(3) - 1;
       p.Do([&] { element->ChgAttr(value, start, delta, 0); });
     }},
    {"DelAt", 1,
     [](Pick& p) {
       kxElem* const element = p.Face();
       p.Do([=] { element->DelAttr("_$RandomA", 0); });
     }},

    {"MvShl", 1,
     [](Pick& p) {
       kxShell* const s = p.Shell();
       const kxVector move = p.Vector();
       p.Do([=] { Basic()->MvShl(s, move); });
     }},
    {"SclShl", 1,
     [](Pick& p) {
       kxShell* const s = p.Shell();
       const double factor = p.Coin() ? 2 : 0.5;
       p.Do([=] { Basic()->SclShl(s, kxVector(1, 2, 3), factor); });
     }},
    {"MirShl", 1,
     [](Pick& p) {
       kxShell* const s = p.Shell();
       p.Do([=] { Basic()->MirShl(s, kxVector(1, 0, 0), kxVector(1, 0, 0)); });
     }},
    {"NegShl", 1,
     [](Pick& p) {
       kxShell* const s = p.Shell();
       p.Do([=] { Basic()->NegShl(s); });
     }},
    {"SepShl", 2,
     [](Pick& p) {
       kxFace* const f = p.Coin() ? p.Shell()->TopFc() : p.Face();
       Basic()->MrkFc(f, kxFalse);
       p.Do([=] { Basic()->SepShl(f); });
     }},
    {"MrgShl", 2,
     [](Pick& p) {
       kxShell *const a = p.Shell(), *const b = p.Shell();
       if (a != b) p.Newest(b);
       p.Do([=] { Basic()->MrgShl(a, b->TopFc()); });
     }},
    {"CpyShl", 1,
     [](Pick& p) {
       kxShell* const s = p.Shell();
       p.Do([=] { Basic()->CpyShl(s); });
     }},
    {"UniShl", 1,
     [](Pick& p) {
       kxShell* const s = p.Shell();
       kxShell* const copy = Basic()->CpyShl(s);
       p.Do([=] { Basic()->UniShl(s, copy); });
     }},
    {"EraseShl", 1,
     [](Pick& p) {
       kxShell* const s = p.Shell();
       p.Do([=] { Basic()->EraseShl(s); });
     }},
};

}  // namespace

void RandomEdit::operator()() {
  static const int total = [] {
    int sum = 0;
    for (const auto& operation : operations) sum += operation.weight;
    return sum;
  }();
  for (const char* name : {"_$RandomA", "_*RandomB"}) {
    if (!kx_World->FindAttr(name)) kx_World->RegAttr(new kxAtInt(name));
  }
  int choice = Below(total);
  for (const auto& [name, weight, run] : operations) {
    if ((choice -= weight) >= 0) continue;
    Pick pick{*this};
    try {
      run(pick);
      ++done[name];
    } catch (Nothing) {
    } catch (const NIMError& e) {  // what prepares an operation never fails
      ADD_FAILURE() << name << ": " << Text(e);
    }
    return;
  }
}
