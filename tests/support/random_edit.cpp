/*
 * Makes one random edit of the current model per call, and checks that an operation which is
 * refused leaves the model's dump as it was. RandomEdit::operator() draws an entry from the
 * weighted table of operations and hands it a Pick, which draws elements, numbers and attributes
 * through edit.Below(). The entry first prepares the model with real edits, then runs the
 * operation itself inside Do or DoAll. Throwing Nothing ends a turn quietly, and a turn that runs
 * through is counted in done. MakeWhole is separate: it repairs a model after such edits, shells
 * first and loose handles and sets last.
 */
#include "support/random_edit.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>
#include <cstring>
#include <vector>

#include "basic/kxBasic.h"
#include "curve/kxCurve.h"
#include "curve/kxCvSeq.h"
#include "curve/kxPoint.h"
#include "element/kxAtData.h"
#include "element/kxAtNames.h"
#include "element/kxWorld.h"
#include "foundation/kxMatrix.h"
#include "history/kxHistory.h"
#include "mesh/kxPolygon.h"
#include "support/access.h"
#include "support/complete.h"
#include "support/curves.h"
#include "support/dump.h"
#include "support/failing_heap.h"
#include "support/free_surfaces.h"
#include "surface/kxSfSet.h"
#include "surface/kxSurface.h"

namespace {

std::string Text(const NIMError& e) {
  return std::string(e.GetMsgId()) + " " + e.GetSourceFileName() + ":" +
         std::to_string(e.GetSourceLineNumber());
}

// An attribute of each class, of each kind, for each kind of element.
struct {
  // The name also carries the kind: Name() asks AtType() about the name alone.
  const char* name;
  // Builds the prototype that operator() registers under the name; Value() later takes instances
  // of it.
  kxAtData* (*make)(const char* name);
} const attributes[] = {
    {"_$Ints", [](const char* name) -> kxAtData* { return new kxAtInt(name); }},
    {"_*Saved", [](const char* name) -> kxAtData* { return new kxAtDouble(name); }},
    {"_@System", [](const char* name) -> kxAtData* { return new kxAtVector(name); }},
    {"F$Text", [](const char* name) -> kxAtData* { return new kxAtChar(name); }},
    {"H*Matrix", [](const char* name) -> kxAtData* { return new kxAtMatrix(name); }},
    {"V$Place", [](const char* name) -> kxAtData* { return new kxAtTrsPnt(name); }},
    {"_$Way", [](const char* name) -> kxAtData* { return new kxAtTrsVec(name); }},
    {"_$Frame", [](const char* name) -> kxAtData* { return new kxAtTrsMat(name); }},
    {"S$Raw", [](const char* name) -> kxAtData* { return new kxAtUndef(name); }},
    {"_#Ints", [](const char* name) -> kxAtData* { return new kxAtInt(name); }},
    {"_+Saved", [](const char* name) -> kxAtData* { return new kxAtTrsPnt(name); }},
    {"_!System", [](const char* name) -> kxAtData* { return new kxAtDouble(name); }},
};

// It is no NIMError, so the handler in Do lets it pass without comparing dumps.
struct Nothing {};  // there is no element that the operation could work on

kxBasic* Basic() { return kx_World->Basic(); }
kxModel* Mdl() { return kx_World->CurMdl(); }

template <class T>
T* Need(T* element) {
  if (!element) throw Nothing();
  return element;
}

// What geometry handles and sets fit an operation.
const auto isLoose = [](const auto* handle) { return !handle->TpElem(); };
// Empty handles come from Mpt, Mcv and Msf on one side of their coin, and serve as targets of Cpt,
// Ccv and Csf.
const auto isEmpty = [](auto* handle) { return isLoose(handle) && !kxTestAccess::Data(handle); };
const auto isFull = [](auto* handle) { return kxTestAccess::Data(handle) != nullptr; };
// Handles that share data form a ring, and one that is its own next has the data to itself.
const auto isShared = [](auto* handle) {
  return isLoose(handle) && isFull(handle) && kxTestAccess::Next(handle) != handle;
};

// What an operation is given.
struct Pick {
  RandomEdit& edit;

  bool Coin() { return edit.Below(2) != 0; }
  // Quarter steps from -8 to 7.75: a draw of 10 gives -5.5.
  double Number() { return edit.Below(64) * 0.25 - 8; }  // sums of these are exact
  kxVector Vector() {
    // Declarators and braces are evaluated from left to right, so the draws go to x, y and z in
    // that order. Arguments of a plain function call would have no fixed order, and the same draws
    // could give another vector.
    const double x = Number(), y = Number();
    return {x, y, Number()};
  }

  template <class T>
  T* Any(kxElType type) {
    return Any<T>(type, [](const T*) { return true; });
  }
  // Mostly one that fits.
  template <class T, class Fits>
  T* Any(kxElType type, Fits fits) {
    const kxArray<kxElem*> found = kxTestAccess::Index(Mdl())->Search(type);
    std::vector<T*> all;
    // One time in sixteen the filter is dropped, so that operations also meet elements that do not
    // fit and have to refuse them.
    const bool isWild = edit.Below(16) == 0;
    for (kxElem* element : found)
      if (isWild || fits(static_cast<T*>(element))) all.push_back(static_cast<T*>(element));
    // Must come before the draw below, which needs at least one candidate.
    if (all.empty()) throw Nothing();
    // The index has them in an order that depends on the past.
    std::sort(all.begin(), all.end(), [](const T* a, const T* b) { return a->ElID() < b->ElID(); });
    // Sorted by ID, the same draw picks the same element in equal models.
    return all[edit.Below(static_cast<int>(all.size()))];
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
    // Goes up to three faces on and stops at the last. In a shell of two faces a draw of 0 gives
    // the first, and 1 to 3 give the second.
    for (int i = edit.Below(4); i > 0 && face->NextFc(); --i) face = face->NextFc();
    return face;
  }

  // Whether plain attributes come and go with the model's other changes.
  bool HasPlain() {
    const kxHistory* const history = Mdl()->LcHst();
    // With a history its mode decides; without one, the setting of the edit does.
    return history ? history->HstMode() != 0 : edit.plainAttributes;
  }
  const char* Name() {
    // Draws again until the name is of the logged kind or plain ones are allowed.
    for (;;) {
      const char* const name = attributes[edit.Below(std::size(attributes))].name;
      if (kxAtData::AtType(name) == kxAtLogged || HasPlain()) return name;
    }
  }
  kxPtr<kxAtData> Value(const char* name) {
    // Relies on the name being registered, which operator() sees to before it runs an operation.
    const kxPtr<kxAtData> value = kx_World->FindAttr(name)->Instance();
    const int n = 1 + edit.Below(3);
    // The type that next returns becomes the element type of the array for SetData. That is why
    // the letters below are cast to char: 'a' plus a number is an int. Just the first n values are
    // set and passed on.
    const auto set = [&](auto next) {
      decltype(next()) values[3];
      for (int i = 0; i < n; ++i) values[i] = next();
      value->SetData(values, n);
    };
    // The base, not the class, selects the values, so plain matrices and those that follow
    // transformations share one case. What is not named here gets vectors.
    switch (value->AtBase()) {
      case kxAtUndefined:
      case kxAtBytes:
        set([&] { return static_cast<char>('a' + edit.Below(26)); });
        break;
      case kxAtInts:
        set([&] { return edit.Below(100); });
        break;
      case kxAtDoubles:
        set([&] { return Number(); });
        break;
      case kxAtMatrices:
      case kxAtTrsMatrices:
        set([&] { return kxMatrix().Move(Vector()); });
        break;
      default:
        set([&] { return Vector(); });
    }
    return value;
  }
  kxCurve* Arc() {
    const CalmHeap calm;
    kxCurve* const curve = new kxCurve(test::NewBezier({Vector(), Vector(), Vector(), Vector()}), 0.0);
    // The array is filled before the coin is drawn, so both outcomes use up the same draws for its
    // Vector(). The arc cosine of 0 is a quarter turn, pi / 2.
    const kxVector quarter[] = {{1, 2, 0},         Vector(),  kxVector(1, 0, 0),
                                kxVector(0, 1, 0), {0, 0, 1}, {std::acos(0.0), 0, 0}};
    if (Coin()) curve->SetCano(quarter, std::size(quarter));
    return curve;
  }
  kxSurface* Sheet() { return new kxSurface(test::Sheet(Vector(), Vector(), Vector(), Vector())); }
  kxElem* Carrier() {
    static constexpr kxElType types[] = {kxElVertex, kxElHalf,  kxElEdge,  kxElLoop,   kxElFace,
                                         kxElShell,  kxElGroup, kxElPoint, kxElSurface};
    // The draw has one more outcome than there are types: 0 to 8 select a type, and 9 stands for
    // the model itself.
    const int i = edit.Below(std::size(types) + 1);
    if (i == std::size(types)) return Mdl();
    kxElem* const element = Any<kxElem>(types[i]);
    // Points and surfaces qualify when some element holds them; a loose one ends the turn.
    if (types[i] == kxElPoint || types[i] == kxElSurface) Need(static_cast<kxGmOwned*>(element)->TpElem());
    return element;
  }
  std::pair<kxElem*, kxPtr<kxAtData>> Stored() {
    // Tries up to twenty carriers, because many may have no attributes, and then gives the turn
    // up.
    for (int i = 0; i < 20; ++i) {
      kxElem* const element = Carrier();
      const kxArray<kxPtr<kxAtData>> stored = element->AllAttr();
      if (stored.Size()) return {element, stored[edit.Below(stored.Size())]};
    }
    throw Nothing();
  }

  // Moves elements to the heads of their rings and lists.
  void First(kxHalf* h) { Basic()->MrkHfLp(h), Basic()->MrkHfVx(h); }
  void NotFirst(kxHalf* a, kxHalf* b) {  // of their loops
    for (kxHalf* h : {a, b}) {
      kxHalf* other = h;
      // Walks on from h to a half that is neither a nor b and makes that one the head. In a loop
      // of a, b, x both starts end at x. Coming back to h means that the loop holds nothing else,
      // so the turn ends.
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
    // The halves have attributes of their own, so they are stripped along with the edge.
    Bare(e), Bare(e->LfHf()), Bare(e->RtHf());
    // The curve is taken off before the edge is marked. The coin passes either value of the flag
    // to MrkEd, so both are exercised.
    if (kxCurve* cv = e->EdCv()) Basic()->Dcv3(cv);
    Basic()->MrkEd(e, Coin());
  }
  void Newest(kxVertex* v) {
    Bare(v);
    if (kxPoint* pt = v->VxPt()) Basic()->Dpt3(pt);
    Basic()->MrkVx(v, Coin());
  }
  void Newest(kxFace* f) {  // with its outer loop
    Bare(f), Bare(f->OutLp());
    if (kxSurface* sf = f->FcSf()) Basic()->Dsf3(sf);
    Basic()->MrkFc(f, Coin());
  }
  void Newest(kxShell* s) {
    Bare(s);
    // The surface set and the curve sequence are detached too, since a shell may have either, both
    // or neither.
    if (kxSfSet* ss = s->ShlSs()) Basic()->Dss(ss);
    if (kxCvSeq* cs = s->ShlCs()) Basic()->Dcs(cs);
    Basic()->MrkShl(s);
  }

  // Runs the operation itself. Refused, it must have changed nothing.
  template <class Call>
  void Do(Call call) {
    // The dump is taken after the preparations, so the comparison concerns the operation alone.
    // Success is not checked here.
    const std::string before = Dump(Mdl());
    try {
      call();
    } catch (const NIMError& e) {
      EXPECT_EQ(Dump(Mdl()), before) << "refused with " << Text(e);
      // Turns a refusal into a quiet end of the turn. A NIMError that still reaches operator()
      // therefore comes from preparing.
      throw Nothing();
    }
  }
  // The same for one that is a sequence of others: it may stop half way for lack of memory.
  template <class Call>
  void DoAll(Call call) {
    // The count tells the two causes of an error apart. If it moved during the call, memory ran
    // out and Nothing skips the comparison, as half the sequence may be done. If not, the error
    // goes on to Do, which demands an unchanged model.
    const int failures = FailingHeap::Shared().Failures();
    Do([&] {
      try {
        call();
      } catch (const NIMError&) {
        if (FailingHeap::Shared().Failures() != failures) throw Nothing();
        throw;
      }
    });
  }
};

// A new handle, which the operation takes into the model or leaves to be deleted.
template <class T>
void Make(Pick& pick, T* handle, void (kxBasic::*make)(T*, kxModel*)) {
  // A refusal arrives here as Nothing, and the model has not taken the handle, so it is deleted
  // before the turn ends. After success the model keeps it.
  try {
    pick.Do([&] { (Basic()->*make)(handle, Mdl()); });
  } catch (Nothing) {
    delete handle;
    throw;
  }
}
template <class T>
void Kill(Pick& pick, T* handle, void (kxBasic::*kill)(T*)) {
  // The operation takes the handle out of the model without freeing it. If refused, Do throws, and
  // the delete below is skipped for a handle that the model still holds.
  pick.Do([&] { (Basic()->*kill)(handle); });
  delete handle;
}

struct {
  const char* name;
  // The share of the draws, relative to the sum of the weights.
  int weight;
  void (*run)(Pick&);
} const operations[] = {
    {"Mvfs", 2, [](Pick& p) { p.Do([] { Basic()->Mvfs(Mdl()); }); }},
    {"Kvfs", 1,
     [](Pick& p) {
       kxHalf* const h = p.Half();
       kxShell* const shell = h->HfVx()->VxShl();
       // Fits just a shell without edges, whose half stands alone at its vertex.
       if (h->HfEd() || shell->TopEd()) throw Nothing();
       // Vertex, face and shell all go with this operation, so each is stripped first, and the
       // shell is also released from its group.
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
       // The left half must run straight into the right one: out along the edge and back. Then h
       // starts at the loose end, and that vertex can go with the edge.
       if (h->PrevHf() != e->LfHf()) throw Nothing();
       // Both halves are in one loop, so the second First() makes the left half its head; marking
       // h once more puts h back in front.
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
       // The order counts. First() heads the loops as well as the vertex rings, and NotFirst()
       // then gives the loops another head; the other way round First() would undo that.
       p.First(e->LfHf()), p.First(e->RtHf()), p.NotFirst(e->LfHf(), e->RtHf());
       p.Newest(e), p.Newest(e->RtHf()->HfVx());
       p.Do([=] { Basic()->Kve(e->RtHf()); });
     }},
    {"Svme", 3,
     [](Pick& p) {
       kxHalf* const h1 = p.Half();
       kxHalf* h2 = h1;
       // The mate's next half starts at the same vertex again, so up to three steps go round the
       // vertex of h1. A half without edge has no mate to go on from. No steps leave h2 equal to
       // h1.
       for (int i = p.edit.Below(4); i > 0 && h2->HfEd(); --i) h2 = h2->MateHf()->NextHf();
       p.First(h1);
       p.Do([=] { Basic()->Svme(h1, h2); });
     }},
    {"Jvke", 3,
     [](Pick& p) {
       kxEdge* const e = p.Edge();
       p.First(e->RtHf()), p.First(e->LfHf());
       // When the two halves make up the whole loop there is no other head to choose, and
       // NotFirst() would end the turn. That case goes to the operation as it is.
       if (e->RtHf()->NextHf() != e->LfHf() || e->LfHf()->NextHf() != e->RtHf())
         p.NotFirst(e->LfHf(), e->RtHf());
       p.Newest(e), p.Newest(e->RtHf()->HfVx());
       p.Do([=] { Basic()->Jvke(e->RtHf(), e->LfHf()); });
     }},
    {"Mef", 4,
     [](Pick& p) {
       kxHalf* const h1 = p.Half();
       kxHalf* h2 = h1;
       // Zero to four halves ahead in the same loop. In a short loop this may come round to h1
       // again, so equal halves are tried too.
       for (int i = p.edit.Below(5); i > 0; --i) h2 = h2->NextHf();
       // h1 is marked after h2 and so heads the loop. If both start at one vertex, the last mark
       // puts h2 back at the head of that ring.
       p.First(h2), p.First(h1), Basic()->MrkHfVx(h2);
       p.Do([=] { Basic()->Mef(h1, h2); });
     }},
    {"Kef", 3,
     [](Pick& p) {
       kxEdge* const e = p.Edge();
       // It is the face at the right half that goes, so that one is stripped while the left one
       // keeps its attributes and surface.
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
       // The partner is the next loop in the ring of loops, and the new edge is to run between the
       // first halves of both.
       kxHalf* const h1 = ring->RingLp()->LpHf();
       p.Bare(ring), Basic()->MrkLp(ring), p.First(h1), Basic()->MrkHfVx(h2);
       p.Do([=] { Basic()->Mekr(h1, h2); });
     }},
    {"Kfmrh", 2,
     [](Pick& p) {
       kxFace* const f = p.Face();
       // May be f itself, since both come from one shell and nothing filters it out.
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
       // Half the time the loop's own face is the target, otherwise one of the first faces of its
       // shell.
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
    {"Kpt", 1, [](Pick& p) { Kill(p, p.Any<kxPoint>(kxElPoint, isLoose), &kxBasic::Kpt); }},
    {"Cpt", 3,
     [](Pick& p) {
       kxPoint* const a = p.Any<kxPoint>(kxElPoint, isFull);
       kxPoint* const b = p.Any<kxPoint>(kxElPoint, isEmpty);
       // The source may be in use by an element, but its handle is put at the head of the ring of
       // those sharing the data.
       Basic()->MrkPd(a);
       p.Do([=] { Basic()->Cpt(a, b); });
     }},
    {"Upt", 1,
     [](Pick& p) {
       kxPoint* const pt = p.Any<kxPoint>(kxElPoint, isShared);
       Basic()->MrkPd(pt);
       p.Do([=] { Basic()->Upt(pt); });
     }},
    {"Tpt3", 6,
     [](Pick& p) {
       kxVertex* const v = p.Vertex();
       kxPoint* const pt = p.Any<kxPoint>(kxElPoint, [](kxPoint* pt) { return isLoose(pt) && isFull(pt); });
       p.Do([=] { Basic()->Tpt3(v, pt); });
     }},
    {"Dpt3", 1,
     [](Pick& p) {
       kxPoint* const pt = Need(p.Vertex()->VxPt());
       p.Do([=] { Basic()->Dpt3(pt); });
     }},
    {"Mcv", 3, [](Pick& p) { Make(p, p.Coin() ? p.Arc() : new kxCurve, &kxBasic::Mcv); }},
    {"Ccv", 3,
     [](Pick& p) {
       kxCurve* const a = p.Any<kxCurve>(kxElCurve, isFull);
       kxCurve* const b = p.Any<kxCurve>(kxElCurve, isEmpty);
       const bool isReversed = p.Coin();
       Basic()->MrkCd(a);
       p.Do([=] { Basic()->Ccv(a, b, isReversed); });
     }},
    {"Ucv", 1,
     [](Pick& p) {
       kxCurve* const cv = p.Any<kxCurve>(kxElCurve, isShared);
       Basic()->MrkCd(cv);
       p.Do([=] { Basic()->Ucv(cv, nullptr); });
     }},
    {"Kcv", 1, [](Pick& p) { Kill(p, p.Any<kxCurve>(kxElCurve, isLoose), &kxBasic::Kcv); }},
    {"Tcv3", 4,
     [](Pick& p) {
       kxEdge* const e = p.Edge();
       kxCurve* const cv = p.Any<kxCurve>(kxElCurve, isLoose);
       p.Do([=] { Basic()->Tcv3(e, cv); });
     }},
    {"Msf", 3, [](Pick& p) { Make(p, p.Coin() ? p.Sheet() : new kxSurface, &kxBasic::Msf); }},
    {"Csf", 3,
     [](Pick& p) {
       kxSurface* const a = p.Any<kxSurface>(kxElSurface, isFull);
       kxSurface* const b = p.Any<kxSurface>(kxElSurface, isEmpty);
       const bool isReversed = p.Coin();
       Basic()->MrkSd(a);
       p.Do([=] { Basic()->Csf(a, b, isReversed); });
     }},
    {"Usf", 1,
     [](Pick& p) {
       kxSurface* const sf = p.Any<kxSurface>(kxElSurface, isShared);
       Basic()->MrkSd(sf);
       p.Do([=] { Basic()->Usf(sf, nullptr); });
     }},
    {"Ksf", 1, [](Pick& p) { Kill(p, p.Any<kxSurface>(kxElSurface, isLoose), &kxBasic::Ksf); }},
    {"Tsf3", 4,
     [](Pick& p) {
       kxFace* const f = p.Face();
       kxSurface* const sf = p.Any<kxSurface>(kxElSurface, isLoose);
       p.Do([=] { Basic()->Tsf3(f, sf); });
     }},
    {"ErasePt", 1,
     [](Pick& p) {
       kxPoint* const pt = p.Any<kxPoint>(kxElPoint, isLoose);
       p.DoAll([=] { Basic()->ErasePt(pt); });
     }},
    {"EraseCv", 1,
     [](Pick& p) {
       kxCurve* const cv = p.Any<kxCurve>(kxElCurve, isLoose);
       p.DoAll([=] { Basic()->EraseCv(cv); });
     }},
    {"EraseSf", 1,
     [](Pick& p) {
       kxSurface* const sf = p.Any<kxSurface>(kxElSurface, isLoose);
       p.DoAll([=] { Basic()->EraseSf(sf); });
     }},

    {"Mss", 1, [](Pick& p) { p.Do([] { Basic()->Mss(Mdl()); }); }},
    {"Mcs", 1, [](Pick& p) { p.Do([] { Basic()->Mcs(Mdl()); }); }},
    {"Kss", 1,
     [](Pick& p) {
       kxSfSet* const ss = p.Any<kxSfSet>(kxElSfSet, isLoose);
       p.Do([=] { Basic()->Kss(ss); });
     }},
    {"Kcs", 1,
     [](Pick& p) {
       kxCvSeq* const cs = p.Any<kxCvSeq>(kxElCvSeq, isLoose);
       p.Do([=] { Basic()->Kcs(cs); });
     }},
    {"Tss", 2,
     [](Pick& p) {
       kxShell* const s = p.Shell();
       kxSfSet* const ss = p.Any<kxSfSet>(kxElSfSet, isLoose);
       p.Do([=] { Basic()->Tss(s, ss); });
     }},
    {"Tcs", 2,
     [](Pick& p) {
       kxShell* const s = p.Shell();
       kxCvSeq* const cs = p.Any<kxCvSeq>(kxElCvSeq, isLoose);
       p.Do([=] { Basic()->Tcs(s, cs); });
     }},
    {"Ttyss", 2,
     [](Pick& p) {
       kxSfSet* const ss = p.Any<kxSfSet>(kxElSfSet, isLoose);
       const kxSsType type = static_cast<kxSsType>(p.edit.Below(3));
       p.Do([=] { Basic()->Ttyss(ss, type); });
     }},
    {"Dtycs", 1,
     [](Pick& p) {
       kxCvSeq* const cs = p.Any<kxCvSeq>(kxElCvSeq, isLoose);
       // Whatever type the sequence had, it is cleared and set anew, so that the operation under
       // test meets one whose type is set.
       Basic()->Dtycs(cs), Basic()->Ttycs(cs, static_cast<kxCsType>(2));
       p.Do([=] { Basic()->Dtycs(cs); });
     }},

    {"GenGrp", 2, [](Pick& p) { p.Do([] { Basic()->GenGrp(Mdl()); }); }},
    {"DelGrp", 1,
     [](Pick& p) {
       kxGroup* const g = p.Group();
       p.Bare(g), Basic()->MrkGrp(g);
       p.Do([=] { Basic()->DelGrp(g); });
     }},
    {"EraseGrp", 1,
     [](Pick& p) {
       kxGroup* const g = p.Group();
       p.DoAll([=] { Basic()->EraseGrp(g); });
     }},
    {"AddGrp", 2,
     [](Pick& p) {
       kxGroup *const a = p.Group(), *const b = p.Group();
       // A parent thus has a smaller ID than its child: group 3 may take 5, but 5 may not take 3.
       // IDs grow along a chain, so it cannot return to its start, and a group cannot take itself.
       if (a->ElID() >= b->ElID()) throw Nothing();  // no cycles
       kxGroup* const before = p.Coin() ? a->TopChGrp() : nullptr;
       p.Do([=] { Basic()->AddGrp(a, b, before); });
     }},
    {"RelGrp", 1,
     [](Pick& p) {
       kxGroup* const g = p.Group();
       // The first or the last child, to release from both ends of the list.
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
       p.Bare(g);  // attributes that follow a turn come back with rounding
       p.Do([&] { Basic()->TrsGrp(g, m); });
     }},

    {"SetAt", 10,
     [](Pick& p) {
       kxElem* const element = p.Carrier();
       const kxPtr<kxAtData> value = p.Value(p.Name());
       p.Do([&] { element->SetAttr(value, 0); });
     }},
    {"ChgAt", 5,
     [](Pick& p) {
       const auto [element, stored] = p.Stored();
       if (!std::strcmp(stored->AtName(), KX_ATNM_X_SYSIDS)) throw Nothing();  // the kernel's own
       const kxPtr<kxAtData> value = p.Value(stored->AtName());
       // The start may equal the size, and the change runs from -2 to 2. With size 3 that allows
       // start 3 and change -2; nothing is filtered, so the attribute itself has to deal with such
       // requests.
       const int start = p.edit.Below(stored->AtSize() + 1), delta = p.edit.Below(5) - 2;
       p.DoAll([&] { element->ChgAttr(value, start, delta, 0); });
     }},
    {"DelAt", 2,
     [](Pick& p) {
       const auto [element, stored] = p.Stored();
       p.Do([&] { element->DelAttr(stored->AtName(), 0); });
     }},

    {"MvShl", 1,
     [](Pick& p) {
       kxShell* const s = p.Shell();
       // Done before Do takes its dump, so whatever this changes does not count as a change by a
       // refused operation.
       Complete(s);
       const kxVector move = p.Vector();
       p.Do([=] { Basic()->MvShl(s, move); });
     }},
    {"SclShl", 1,
     [](Pick& p) {
       kxShell* const s = p.Shell();
       // Powers of two alter just the exponent of a floating-point number, so scaling by them does
       // not round.
       const double factor = p.Coin() ? 2 : 0.5;
       for (kxEdge* e = s->TopEd(); e; e = e->NextEd()) {  // an enlarged curve is put onto its vertices
         if (e->EdCv() && e->EdCv()->CvData()) Basic()->Dcv3(e->EdCv());
       }
       Complete(s);
       p.Do([=] { Basic()->SclShl(s, kxVector(1, 2, 3), factor); });
     }},
    {"MirShl", 1,
     [](Pick& p) {
       kxShell* const s = p.Shell();
       Complete(s);
       p.Do([=] { Basic()->MirShl(s, kxVector(1, 0, 0), kxVector(1, 0, 0)); });
     }},
    {"TrsShl", 1,
     [](Pick& p) {
       kxShell* const s = p.Shell();
       Complete(s);
       // The axes are those of the coordinate system in cyclic order. The turn swaps coordinates
       // without sines or cosines and so brings no rounding of its own.
       const kxMatrix turn(p.Vector(), kxVector(0, 1, 0), kxVector(0, 0, 1), kxVector(1, 0, 0), 0, 0,
                           kxPrjNone);
       p.Do([&] { Basic()->TrsShl(s, turn); });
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
       // If one shell is drawn twice it is not stripped, and the operation is asked to merge it
       // with its own first face.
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
       // The copy is made outside DoAll and belongs to the dump. It stays in the model if the
       // union is refused.
       kxShell* const copy = Basic()->CpyShl(s);
       p.DoAll([=] { Basic()->UniShl(s, copy); });
     }},
    {"GenShl", 1,  // a tetrahedron, in models without history only
     [](Pick& p) {
       kxPolygon mesh;
       // Steps of 100 in x exceed the range of Vector(), from -8 to 7.75, so no two of the points
       // coincide.
       for (int i = 0; i < 4; ++i) mesh.AddPnt(p.Vector() + kxVector(100 * i, 0, 0));
       // A -1 ends each triangle. Every side occurs once in each direction, as 0-1 in the first
       // and 1-0 in the second, so the shell is closed.
       for (int i : {0, 1, 2, -1, 0, 3, 1, -1, 1, 3, 2, -1, 2, 3, 0, -1}) mesh.AddIdx(i);
       kxArray<kxPoint*> points;
       p.Do([&] { Basic()->GenShl(mesh, kxSsAll, &points, kxFalse, Mdl()); });
     }},
    {"EraseShl", 1,
     [](Pick& p) {
       kxShell* const s = p.Shell();
       p.DoAll([=] { Basic()->EraseShl(s); });
     }},
};

// The left half starts where the curve starts, the right one where it ends. A vertex without point
// counts as missed, while an edge with no curve, or with an empty one, misses nothing.
bool MissesItsVertices(const kxEdge* edge) {
  const auto meets = [](const kxVector& end, const kxHalf* half) {
    const kxPoint* const point = half->HfVx()->VxPt();
    return point && point->PosPrm().IsSame(end, 1e-9);
  };
  const kxCurve* const curve = edge->EdCv();
  return curve && curve->CvData() &&
         !(meets(curve->StrPnt(), edge->LfHf()) && meets(curve->EndPnt(), edge->RtHf()));
}

}  // namespace

void RandomEdit::operator()() {
  static const int total = [] {
    int sum = 0;
    for (const auto& operation : operations) sum += operation.weight;
    return sum;
  }();
  {
    const CalmHeap calm;
    // Looked up at each call instead of once, so a turn also works after kx_World has come to
    // point to another world.
    for (const auto& [name, make] : attributes)
      if (!kx_World->FindAttr(name)) kx_World->RegAttr(make(name));
  }
  int choice = Below(total);
  for (const auto& [name, weight, run] : operations) {
    // Takes weights off until the draw falls below zero. A draw of 5 becomes 3 after Mvfs, 2 after
    // Kvfs and -2 at Mev, which is run.
    if ((choice -= weight) >= 0) continue;
    SCOPED_TRACE(name);
    Pick pick{*this};
    // Taken before the preparations, so that the handler below can tell whether an allocation
    // failed during this turn.
    const int failures = FailingHeap::Shared().Failures();
    try {
      run(pick);
      // Reached only if nothing was thrown, so refused and abandoned turns are not counted.
      ++done[name];
    } catch (Nothing) {
    } catch (const NIMError& e) {  // what prepares an operation fails for lack of memory only
      EXPECT_NE(FailingHeap::Shared().Failures(), failures) << name << ": " << Text(e);
    }
    // One entry per call, even if it gave up; no other is tried in its place.
    return;
  }
}

void MakeWhole(kxModel* model) {
  kxBasic* const basic = kx_World->Basic();
  for (kxShell* shell : model->AllShl()) {
    for (kxEdge* edge = shell->TopEd(); edge; edge = edge->NextEd()) {
      // Comes before the check of the shell, which then judges it without the curves that do not
      // fit. The curve handle becomes loose and is left to the sweep at the end.
      if (MissesItsVertices(edge)) basic->Dcv3(edge->EdCv());
    }
    if (shell->IsValid() == kxStatOk) continue;
    if (shell->ShlCs()) basic->Dcs(shell->ShlCs());
    if (shell->ShlSs()) basic->Dss(shell->ShlSs());
    // The old sets are off by now, so the shell can take a fresh one. Its type has to be set
    // before Complete() fills in what the shell lacks.
    basic->Tss(shell, basic->Mss(model));
    basic->Ttyss(shell->ShlSs(), kxSsAll);
    Complete(shell);
  }
  // T follows from the type of the finder, so one lambda serves all five kinds. Going by ID up to
  // a maximum read beforehand, it needs no link from an element that has just been erased; IDs
  // without an element are passed over.
  const auto forLoose = [model]<class T>(T* (kxModel::*find)(int) const, int last, auto erase) {
    for (int id = 1; id <= last; ++id) {
      if (T* const found = (model->*find)(id); found && found->IsValid() == kxStatIncomplete) erase(found);
    }
  };
  // The sweep has to follow the loop over the shells, which detaches curves and sets and so
  // produces some of the loose ones.
  forLoose(&kxModel::FindPt, model->MaxPtID(), [&](kxPoint* point) { basic->ErasePt(point); });
  forLoose(&kxModel::FindCv, model->MaxCvID(), [&](kxCurve* curve) { basic->EraseCv(curve); });
  forLoose(&kxModel::FindSf, model->MaxSfID(), [&](kxSurface* surface) { basic->EraseSf(surface); });
  forLoose(&kxModel::FindSs, model->MaxSsID(), [&](kxSfSet* set) { basic->Kss(set); });
  forLoose(&kxModel::FindCs, model->MaxCsID(), [&](kxCvSeq* set) { basic->Kcs(set); });
}
