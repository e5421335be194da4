// What happens to an attribute when an Euler operator changes the model: the default bodies of the hooks.
#include "element/kxAtData.h"
#include "element/kxModel.h"

namespace {

// The verbs of the rules. Each works on elements of one kind, and does nothing when the attribute is not for
// it.
class Rule {
 public:
  explicit Rule(const kxAtData* prototype) : name_(prototype->AtName()), kinds_(prototype->ElBit()) {}

  void Drop(kxElem* x) const {
    if (IsFor(x)) x->DelAttr(name_, 0);
  }
  void Copy(kxElem* from, kxElem* to) const {  // both then share it; nothing when from has none
    if (!IsFor(from)) return;
    if (const kxPtr<kxAtData> value = from->GetAttr(name_)) to->SetAttr(value, 0);
  }
  void Move(kxElem* from, kxElem* to) const {
    if (!IsFor(from)) return;
    if (const kxPtr<kxAtData> value = from->DelAttr(name_, 0)) to->SetAttr(value, 0);
  }
  void Take(kxElem* to, kxElem* from) const {  // to ends with what from has, also with none
    if (!IsFor(from)) return;
    from->GetAttr(name_) ? Copy(from, to) : Drop(to);
  }
  void Agree(kxElem* kept, kxElem* dying) const {  // kept loses it unless both have the same
    if (IsFor(kept) && !IsSame(kept, dying)) Drop(kept);
  }
  void Merge(kxElem* dying, kxElem* kept) const {  // kept loses it when dying has another one
    if (IsFor(kept) && dying->GetAttr(name_) && kept->GetAttr(name_) && !IsSame(kept, dying)) Drop(kept);
  }

 private:
  bool IsFor(const kxElem* x) const {
    kxAssert(x != nullptr);
    return (kinds_ >> ((x->ElType() & 15) + 12)) & 1;
  }
  bool IsSame(const kxElem* a, const kxElem* b) const {
    const kxPtr<kxAtData> valueA = a->GetAttr(name_);
    const kxPtr<kxAtData> valueB = b->GetAttr(name_);
    return valueA && valueB && valueA->IsSame(valueB);
  }

  const char* name_;
  unsigned kinds_;
};

kxFace* FaceOf(const kxHalf* h) {
  kxAssert(h && h->HfLp());
  return h->HfLp()->LpFc();
}

}  // namespace

void kxAtData::PreKvfs(kxHalf* h) const {
  kxAssert(h && !h->HfEd() && h->HfVx());
  const Rule rule(this);
  rule.Drop(h->HfVx()->VxShl());
  rule.Drop(FaceOf(h));
  rule.Drop(h->HfLp());
  rule.Drop(h);
  rule.Drop(h->HfVx());
}
void kxAtData::PreKsss(kxHalf* h) const { PreKvfs(h); }
void kxAtData::PreKcss(kxHalf* h) const { PreKvfs(h); }

void kxAtData::PreKev(kxHalf* h) const {
  Need(h);
  const Rule rule(this);
  rule.Drop(h->HfEd());
  rule.Drop(h);
  rule.Drop(h->MateHf());
  rule.Drop(h->HfVx());
}

// An edge was split: h runs along the new part, the half before it along the old one. A degenerate part has
// nothing to share, so what it had goes to the other one.
void kxAtData::PostMve(kxHalf* h, kxBool prevDegen, kxBool degen) const {
  kxAssert(h && h->PrevHf() && h->MateHf() && h->MateHf()->NextHf());
  const Rule rule(this);
  kxHalf* const prev = h->PrevHf();
  kxHalf* const mate = h->MateHf();
  if (!prevDegen == !degen) {
    rule.Copy(prev->HfEd(), h->HfEd());
    rule.Copy(mate->NextHf(), mate);
  } else if (prevDegen) {
    rule.Move(prev->HfEd(), h->HfEd());
    rule.Move(mate->NextHf(), mate);
    rule.Move(prev, h);
  }
}

// The edge of h will be joined to that of the half before it.
void kxAtData::PreKve(kxHalf* h, kxBool prevDegen, kxBool degen) const {
  kxAssert(h && h->PrevHf() && h->MateHf() && h->MateHf()->NextHf());
  const Rule rule(this);
  kxHalf* const prev = h->PrevHf();
  kxHalf* const mate = h->MateHf();
  if (!prevDegen == !degen) {
    rule.Agree(prev->HfEd(), h->HfEd());
  } else if (prevDegen) {
    rule.Take(prev->HfEd(), h->HfEd());
  }
  rule.Drop(h->HfEd());
  if (!prevDegen == !degen) {
    rule.Copy(mate, mate->NextHf());
  } else if (prevDegen) {
    rule.Move(mate, mate->NextHf());
    rule.Move(h, prev);
  }
  rule.Drop(mate);
  rule.Drop(h);
  rule.Drop(h->HfVx());
}

void kxAtData::PostSvme(kxHalf* a, kxHalf* b) const {
  Need(a, b);
  Rule(this).Copy(b->HfVx(), a->HfVx());
}

void kxAtData::PreJvke(kxHalf* a, kxHalf* b) const {
  Need(a, b);
  const Rule rule(this);
  rule.Drop(a->HfEd());
  rule.Drop(a);
  rule.Drop(b);
  rule.Agree(b->HfVx(), a->HfVx());
  rule.Drop(a->HfVx());
}

// A face was cut in two by the edge of a and b, with the new face at b.
void kxAtData::PostMef(kxHalf* a, kxHalf* b, kxBool degenA, kxBool degenB) const {
  Need(a, b);
  const Rule rule(this);
  if (!degenA == !degenB) {
    rule.Copy(FaceOf(a), FaceOf(b));
    return;
  }
  if (degenA) rule.Move(FaceOf(a), FaceOf(b));
  // The degenerate face lies between the new edge and its neighbour, which run over the same curve.
  kxHalf* const inside = degenA ? a : b;
  kxHalf* const next = inside->NextHf();
  kxAssert(next != nullptr);
  if (next->HfEd() != a->HfEd()) rule.Copy(next->HfEd(), a->HfEd());
  if (next != inside) rule.Move(next, degenA ? b : a);
}

// The face of b will be joined to that of a.
void kxAtData::PreKef(kxHalf* a, kxHalf* b, kxBool degenA, kxBool degenB) const {
  Need(a, b);
  const Rule rule(this);
  if (!degenA == !degenB) {
    rule.Agree(FaceOf(a), FaceOf(b));
  } else if (degenA) {
    rule.Take(FaceOf(a), FaceOf(b));
  }
  rule.Drop(FaceOf(b));
  rule.Drop(b->HfLp());

  kxEdge* const edge = a->HfEd();
  kxHalf* const inside = degenA ? a : b;
  kxHalf* const next = inside->NextHf();
  const bool hasNext = !degenA != !degenB && next != inside;
  if (hasNext && next->HfEd() != edge) rule.Agree(next->HfEd(), edge);
  rule.Drop(edge);
  if (hasNext) rule.Take(next, degenA ? b : a);
  rule.Drop(a);
  rule.Drop(b);
}

void kxAtData::PreKemr(kxHalf* a, kxHalf* b) const {
  Need(a, b);
  const Rule rule(this);
  rule.Drop(a->HfEd());
  rule.Drop(a);
  rule.Drop(b);
}

void kxAtData::PreMekr(kxHalf* a, kxHalf* b) const {
  Need(a, b);
  Rule(this).Drop(b->HfLp());
}

// The face of the loop dies, and so does its shell when it is another one than that of f.
void kxAtData::PreKfmrh(kxFace* f, kxLoop* l) const {
  Need(f, l);
  const Rule rule(this);
  kxFace* const dying = l->LpFc();
  kxAssert(dying && dying->FcShl() && f->FcShl());
  if (dying->FcShl() != f->FcShl()) {
    rule.Merge(dying->FcShl(), f->FcShl());
    rule.Drop(dying->FcShl());
  }
  rule.Merge(dying, f);
  rule.Drop(dying);
}

void kxAtData::PostMfkrh(kxFace* f, kxLoop* l) const {
  Need(f, l);
  const Rule rule(this);
  kxFace* const made = l->LpFc();
  kxAssert(made && made->FcShl() && f->FcShl());
  if (made->FcShl() != f->FcShl()) rule.Copy(f->FcShl(), made->FcShl());
  rule.Copy(f, made);
}

void kxAtData::PostCpyShl(kxShell* s, kxShell* copy) const {
  Need(s, copy);
  Rule(this).Copy(s, copy);
}
void kxAtData::PreDelShl(kxShell* s) const { Rule(this).Drop(s); }
void kxAtData::PreDelGrp(kxGroup* g) const { Rule(this).Drop(g); }
