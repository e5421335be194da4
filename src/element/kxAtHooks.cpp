// How attributes follow the changes of the model. Each rule says, element kind by element kind, what happens
// to the attribute that has the prototype's name; the kinds for which the name isn't are passed over.
//
// Where a half or a face is degenerate, because its edge or its boundary has collapsed to a point, its
// attribute is handed over instead of shared.
#include <cstring>

#include "curve/kxCurve.h"
#include "element/kxAtData.h"
#include "element/kxAtNames.h"
#include "element/kxGroup.h"
#include "element/kxShell.h"
#include "element/kxWorld.h"
#include "surface/kxSurface.h"

namespace {

// What a rule can do. Every change of a logged attribute is an Euler operation of its own, so it is undone
// with the operator.
class Rule {
 public:
  explicit Rule(const kxAtData* prototype) : name_(prototype->AtName()), kinds_(prototype->ElBit()) {}

  // The element loses its attribute.
  void Drop(kxElem* element) const {
    if (IsFor(element)) element->DelAttr(name_, 0);
  }
  // Both have it, one shared object; nothing when from has none.
  void Copy(const kxElem* from, kxElem* to) const {
    if (!IsFor(from)) return;
    if (const kxPtr<kxAtData> attribute = from->GetAttr(name_)) to->SetAttr(attribute, 0);
  }
  void Move(kxElem* from, kxElem* to) const {
    if (!IsFor(from)) return;
    if (const kxPtr<kxAtData> attribute = from->DelAttr(name_, 0)) to->SetAttr(attribute, 0);
  }
  // As Copy, but to loses its own when from has none.
  void Replace(const kxElem* from, kxElem* to) const {
    if (!IsFor(from)) return;
    from->GetAttr(name_) ? Copy(from, to) : Drop(to);
  }
  // The element keeps its attribute only when the other has the same.
  void Agree(kxElem* element, const kxElem* other) const {
    if (!IsFor(element)) return;
    const kxPtr<kxAtData> own = element->GetAttr(name_);
    const kxPtr<kxAtData> others = other->GetAttr(name_);
    if (!own || !others || !own->IsSame(others)) Drop(element);
  }
  // The element goes into the survivor, which loses its attribute when the element has another.
  void Merge(kxElem* element, kxElem* survivor) const {
    if (!IsFor(element) || !element->GetAttr(name_)) return;
    if (survivor->GetAttr(name_)) Agree(survivor, element);
    Drop(element);
  }

 private:
  bool IsFor(const kxElem* element) const {
    kxAssert(element != nullptr);
    return (kinds_ & kxAtData::ElBit(element->ElType())) != 0;
  }

  const char* name_;
  unsigned kinds_;
};

template <class T>
T* Given(T* element) {
  kxAssert(element != nullptr);
  return element;
}
kxHalf* Next(const kxHalf* h) { return Given(h->NextHf()); }
kxHalf* Prev(const kxHalf* h) { return Given(h->PrevHf()); }
kxHalf* Mate(const kxHalf* h) { return Given(h->MateHf()); }
kxEdge* Edge(const kxHalf* h) { return Given(h->HfEd()); }
kxVertex* Vertex(const kxHalf* h) { return Given(h->HfVx()); }
kxLoop* Loop(const kxHalf* h) { return Given(h->HfLp()); }
kxFace* Face(const kxLoop* l) { return Given(l->LpFc()); }
kxShell* Shell(const kxFace* f) { return Given(f->FcShl()); }

}  // namespace

// A shell of a single vertex goes.
void kxAtData::PreKvfs(kxHalf* h) const {
  Need(h);
  kxAssert(!h->HfEd());
  const Rule rule(this);
  rule.Drop(Vertex(h)->VxShl());
  rule.Drop(Face(Loop(h)));
  rule.Drop(Loop(h));
  rule.Drop(h);
  rule.Drop(Vertex(h));
}
void kxAtData::PreKsss(kxHalf* h) const { PreKvfs(h); }
void kxAtData::PreKcss(kxHalf* h) const { PreKvfs(h); }

// The edge of h goes, with the vertex where h starts.
void kxAtData::PreKev(kxHalf* h) const {
  Need(h);
  const Rule rule(this);
  rule.Drop(Edge(h));
  rule.Drop(h);
  rule.Drop(Mate(h));
  rule.Drop(Vertex(h));
}

// The vertex where h starts was put into an edge: the one before h is the old edge, that of h the new one.
void kxAtData::PostMve(kxHalf* h, kxBool prevDegen, kxBool degen) const {
  Need(h);
  kxHalf* const prev = Prev(h);
  kxHalf* const mate = Mate(h);
  const Rule rule(this);
  if (!prevDegen == !degen) {
    rule.Copy(Edge(prev), Edge(h));
    rule.Move(Next(mate), mate);
  } else if (prevDegen) {
    rule.Move(Edge(prev), Edge(h));
    rule.Move(Next(mate), mate);
    rule.Move(prev, h);
  }
}

// The vertex where h starts goes, and the edge of h goes into the one before it.
void kxAtData::PreKve(kxHalf* h, kxBool prevDegen, kxBool degen) const {
  Need(h);
  kxHalf* const prev = Prev(h);
  kxHalf* const mate = Mate(h);
  const bool alike = !prevDegen == !degen;
  const Rule rule(this);
  if (alike) {
    rule.Agree(Edge(prev), Edge(h));
  } else if (prevDegen) {
    rule.Replace(Edge(h), Edge(prev));
  }
  rule.Drop(Edge(h));
  if (alike) {
    rule.Copy(mate, Next(mate));
  } else if (prevDegen) {
    rule.Move(mate, Next(mate));
    rule.Move(h, prev);
  }
  rule.Drop(mate);
  rule.Drop(h);
  rule.Drop(Vertex(h));
}

// The vertex where b starts was split; a starts at the new one.
void kxAtData::PostSvme(kxHalf* a, kxHalf* b) const {
  Need(a, b);
  Rule(this).Copy(Vertex(b), Vertex(a));
}

// The edge between a and b goes, and the vertex where a starts goes into that of b.
void kxAtData::PreJvke(kxHalf* a, kxHalf* b) const {
  Need(a, b);
  const Rule rule(this);
  rule.Drop(Edge(a));
  rule.Drop(a);
  rule.Drop(b);
  rule.Agree(Vertex(b), Vertex(a));
  rule.Drop(Vertex(a));
}

// A new edge, with the halves a and b, has cut the new face of b off that of a.
void kxAtData::PostMef(kxHalf* a, kxHalf* b, kxBool degenA, kxBool degenB) const {
  Need(a, b);
  kxFace* const faceA = Face(Loop(a));
  kxFace* const faceB = Face(Loop(b));
  const Rule rule(this);
  if (!degenA == !degenB) {
    rule.Copy(faceA, faceB);
    return;
  }
  if (degenA) rule.Move(faceA, faceB);
  // The other half of the degenerate face now lies where the new one should.
  kxHalf* const inner = degenA ? a : b;
  kxHalf* const outer = degenA ? b : a;
  kxHalf* const next = Next(inner);
  if (Edge(next) != Edge(a)) rule.Copy(Edge(next), Edge(a));
  if (next != inner) rule.Move(next, outer);
}

// The edge between a and b goes, and the face of b goes into that of a.
void kxAtData::PreKef(kxHalf* a, kxHalf* b, kxBool degenA, kxBool degenB) const {
  Need(a, b);
  kxFace* const faceA = Face(Loop(a));
  kxFace* const faceB = Face(Loop(b));
  kxEdge* const edge = Edge(a);
  const bool alike = !degenA == !degenB;
  kxHalf* const inner = degenA ? a : b;
  kxHalf* const outer = degenA ? b : a;
  kxHalf* const next = Next(inner);
  const Rule rule(this);
  if (alike) {
    rule.Agree(faceA, faceB);
  } else if (degenA) {
    rule.Replace(faceB, faceA);
  }
  rule.Drop(faceB);
  rule.Drop(Loop(b));
  if (!alike && Edge(next) != edge) rule.Agree(Edge(next), edge);
  rule.Drop(edge);
  if (!alike && next != inner) rule.Replace(outer, next);
  rule.Drop(a);
  rule.Drop(b);
}

// The edge between a and b goes; its loop becomes two.
void kxAtData::PreKemr(kxHalf* a, kxHalf* b) const {
  Need(a, b);
  const Rule rule(this);
  rule.Drop(Edge(a));
  rule.Drop(a);
  rule.Drop(b);
}

// An edge will join the loop of b to that of a.
void kxAtData::PreMekr(kxHalf* a, kxHalf* b) const {
  Need(a, b);
  Rule(this).Drop(Loop(b));
}

// The face of l goes into f, of which l becomes a hole, and its shell into that of f.
void kxAtData::PreKfmrh(kxFace* f, kxLoop* l) const {
  Need(f, l);
  kxFace* const face = Face(l);
  const Rule rule(this);
  if (Shell(f) != Shell(face)) rule.Merge(Shell(face), Shell(f));
  rule.Merge(face, f);
}

// The hole l of f has become a face, perhaps in a shell of its own.
void kxAtData::PostMfkrh(kxFace* f, kxLoop* l) const {
  Need(f, l);
  kxFace* const face = Face(l);
  const Rule rule(this);
  if (Shell(f) != Shell(face)) rule.Copy(Shell(f), Shell(face));
  rule.Copy(f, face);
}

void kxAtData::PostCpyShl(kxShell* s, kxShell* copy) const {
  Need(s, copy);
  Rule(this).Copy(s, copy);
}
void kxAtData::PreDelShl(kxShell* s) const { Rule(this).Drop(s); }
void kxAtData::PreDelGrp(kxGroup* g) const { Rule(this).Drop(g); }

// -- attributes that follow transforms --

void kxAtData::OnDelTrsAttr(kxElem* element) const {
  kxAssert(element && (AtSize() > 0) == (AtData() != nullptr));
  if (!AtData()) return;
  const int changed = kx_World->MdfWork();
  switch (element->ElType()) {
    case kxElVertex:
      element->SetWork(changed);
      static_cast<kxVertex*>(element)->VxShl()->SetWork(changed);
      break;
    case kxElEdge: {
      auto* const edge = static_cast<kxEdge*>(element);
      edge->SetWork(changed);
      edge->EdShl()->SetWork(changed);
      if (edge->EdCv()) edge->EdCv()->ClrWork(kxWork::placed);
      break;
    }
    case kxElFace: {
      auto* const face = static_cast<kxFace*>(element);
      face->SetWork(changed);
      face->FcShl()->SetWork(changed);
      if (face->FcSf()) face->FcSf()->ClrWork(kxWork::placed);
      break;
    }
    case kxElShell:
      element->SetWork(changed);
      break;
    case kxElGroup:
      element->SetWork(changed & ~kxWork::changed);
      break;
    default:
      break;
  }
}

namespace {

// A shell of points only carries them in this attribute.
bool HasPointsOf(const kxElem* element, const kxAtData* attribute) {
  return element->ElType() == kxElShell && !std::strcmp(attribute->AtName(), KX_ATNM_S_PMDPNT);
}

}  // namespace

void kxAtTrsPnt::OnSetAttr(kxElem* element) const {
  OnSetTrsAttr(element);
  if (HasPointsOf(element, this)) element->SetWork(kxWork::noTopo);
}

void kxAtTrsPnt::OnDelAttr(kxElem* element) const {
  OnDelTrsAttr(element);
  if (HasPointsOf(element, this)) element->ClrWork(kxWork::noTopo);
}
