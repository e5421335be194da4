// What the tests of the Euler operators share: a world with a spy on the hooks, and small geometry and
// shells.
#pragma once

#include <gtest/gtest.h>

#include <functional>
#include <string>
#include <vector>

#include "basic/kxBasic.h"
#include "curve/kxCurve.h"
#include "curve/kxCvSeq.h"
#include "curve/kxPoint.h"
#include "element/kxAtData.h"
#include "euler/kxEuler.h"
#include "history/kxHstOp.h"
#include "support/cornered.h"
#include "support/dump.h"
#include "support/failing_heap.h"
#include "support/raised.h"
#include "support/world.h"
#include "surface/kxSfSet.h"
#include "surface/kxSurface.h"

// An attribute class of a host. Its hooks read every element that they get, write down their calls, and carry
// nothing through a change: so what dies must be stripped by the operators themselves.
class Spy : public kxAtInt {
 public:
  using kxAtInt::kxAtInt;
  kxAtClass AtClass() const override { return kxAtOutside; }
  kxAtData* Instance() const override { return new Spy(AtName()); }

  static inline std::string calls;  // "PreMev(3) PostMev(5) ": IDs of elements, values of flags
  static inline int raiseAt = 0;    // the n-th call from now on raises kxErrInvNumber

#define SPY1(Hook, A) \
  void Hook(A a) const override { Note(#Hook, a); }
#define SPY2(Hook, A, B) \
  void Hook(A a, B b) const override { Note(#Hook, a, b); }
#define SPY3(Hook, A, B, C) \
  void Hook(A a, B b, C c) const override { Note(#Hook, a, b, c); }
#define SPY4(Hook, A, B, C, D) \
  void Hook(A a, B b, C c, D d) const override { Note(#Hook, a, b, c, d); }
#define BOTH(SPY, Name, ...) SPY(Pre##Name, __VA_ARGS__) SPY(Post##Name, __VA_ARGS__)
  using H = kxHalf*;
  using S = kxShell*;
  using G = kxGroup*;
  using V = const kxVector&;
  // clang-format off
  SPY1(PostMsss, H) SPY1(PreKsss, H) SPY1(PostMcss, H) SPY1(PreKcss, H)
  BOTH(SPY1, Mev, H) BOTH(SPY1, Kev, H) BOTH(SPY2, Svme, H, H) BOTH(SPY2, Jvke, H, H)
  SPY1(PreMve, H) SPY3(PostMve, H, kxBool, kxBool) SPY3(PreKve, H, kxBool, kxBool) SPY1(PostKve, H)
  SPY2(PreMef, H, H) SPY4(PostMef, H, H, kxBool, kxBool) SPY4(PreKef, H, H, kxBool, kxBool) SPY2(PostKef, H, H)
  BOTH(SPY2, Kemr, H, H) BOTH(SPY2, Mekr, H, H) BOTH(SPY1, XchgHf, kxEdge*)
  SPY2(PreKfmrh, kxFace*, kxLoop*) SPY1(PostKfmrh, kxLoop*)
  SPY1(PreMfkrh, kxLoop*) SPY2(PostMfkrh, kxFace*, kxLoop*)
  BOTH(SPY1, Tsf, kxFace*) BOTH(SPY1, Dsf, kxFace*) BOTH(SPY1, Xsf, kxFace*)
  BOTH(SPY1, Xcv, kxEdge*) BOTH(SPY1, Xpt, kxVertex*)
  BOTH(SPY2, MvShl, S, V) BOTH(SPY4, RotShl, S, V, V, double) BOTH(SPY3, SclShl, S, V, double)
  BOTH(SPY3, MirShl, S, V, V) BOTH(SPY1, NegShl, S) BOTH(SPY2, TrsShl, S, const kxMatrix&)
  SPY1(PreCpyShl, S) SPY2(PostCpyShl, S, S) SPY1(PreDelShl, S) SPY1(PostGenGrp, G) SPY1(PreDelGrp, G)
  BOTH(SPY3, AddGrp, G, G, G) BOTH(SPY3, RelGrp, G, G, G) BOTH(SPY3, AddShl, G, S, S) BOTH(SPY3, RelShl, G, S, S)
  BOTH(SPY2, TrsGrp, G, const kxMatrix&)
#undef SPY1
#undef SPY2
#undef SPY3
#undef SPY4
#undef BOTH

  // How a call is written down.
  template <class... Args>
  static std::string Call(const char* hook, const Args&... args) {
    // clang-format on
    std::string text;
    ((text += Text(args)), ...);
    return hook + ('(' + text.substr(1) + ") ");
  }

 private:
  static std::string Text(const kxElem* element) {
    EXPECT_TRUE(!element || kx_World->CurMdl()->Has(element)) << "a hook got a dead element";
    return ',' + std::to_string(element ? element->ElID() : 0);
  }
  static std::string Text(kxBool flag) { return flag ? ",true" : ",false"; }
  static std::string Text(double) { return {}; }
  static std::string Text(const kxVector&) { return {}; }
  static std::string Text(const kxMatrix&) { return {}; }

  template <class... Args>
  static void Note(const char* hook, const Args&... args) {
    const CalmHeap calm;
    calls += Call(hook, args...);
    if (raiseAt && --raiseAt == 0) kxErrInvNumber().Throw(__FILE__, __LINE__);
  }
};

inline kxPoint Point(const kxVector& position, double tol = 0) { return kxPoint().Point(position, tol); }
inline const kxVector& At(const kxHalf* h) { return h->HfVx()->VxPt()->PosPrm(); }
inline kxFace* FaceOf(const kxHalf* h) { return h->HfLp()->LpFc(); }
inline kxShell* ShellOf(const kxHalf* h) { return h->HfVx()->VxShl(); }
inline kxVector On(const kxCurve& curve, double t) {
  kxVector position;
  curve.PosDrv(t, &position, nullptr, nullptr);
  return position;
}
inline bool Near(const kxVector& a, const kxVector& b, double tol = 1e-9) { return a.IsSame(b, tol); }

// Curves from a to b that are neither flat nor symmetric, also when they are closed.
inline kxCurve Bezier(const kxVector& a, const kxVector& b, double tol = 0) {
  const kxVector points[] = {a, a + (b - a) / 3 + kxVector(0.3, 0.2, 1),
                             b + (a - b) / 3 + kxVector(0.1, 0.7, 0.4), b};
  return kxCurve().Bez3(points, tol);
}
inline kxCurve Spline(kxCvType kind, const kxVector& a, const kxVector& b) {
  const kxVector d = (b - a) / 4;
  const kxVector points[] = {a, a + d + kxVector(0.3, 0.2, 1), a + 2 * d + kxVector(0.6, 0.9, 1.3),
                             b - d + kxVector(0.1, 0.7, 0.4), b};
  const double knots[] = {0, 0, 0, 0, 0.4, 1, 1, 1, 1};
  return kind == kxCvIsNurbs ? kxCurve().Nurbs(3, 5, knots, points, 0, 0)
                             : kxCurve().Compo(5, knots, points, 0, 0);
}
// An exact half circle in a vertical plane; a and b must not lie above each other.
inline kxCurve HalfCircle(const kxVector& a, const kxVector& b) {
  const double angles[] = {1.5707963267948966, 1.5707963267948966};
  const kxVector centre = (a + b) / 2, axis = ((b - a) % kxVector(0, 0, 1)).Unit(0);
  const kxVector first = (a - centre).Unit(0);
  const kxVector circle[] = {{1, (a - centre).Length(), 0}, centre, first, axis % first, axis,
                             {2 * angles[0], 0, 0}};
  kxCurve arc = kxCurve().Circ(a, centre, axis, kxDoubleAry(angles, 2, 0), 1e-3, 0);
  arc.SetCano(circle, 6);
  return arc;
}
// A bicubic surface without any symmetry.
inline kxSurface Hill(kxSfType kind = kxSfIsNurbs) {
  kxVector points[16];
  for (int i = 0; i < 16; ++i)
    points[i] = kxVector(i % 4 * 1.5, i / 4 + 0.1 * (i % 4), 0.05 * (i * i * i % 23));
  const double knots[] = {0, 0, 0, 0, 1, 1, 1, 1};
  if (kind == kxSfIsNurbs) return kxSurface().Nurbs(3, 3, 4, 4, knots, knots, points, 0);
  const kxDoubleAry span(knots + 3, 2, 0);
  const auto atCorners = [&](int step) {  // the points, or the derivatives along a row or a column
    kxArray<kxVector> values;
    for (const int i : {0, 3, 12, 15}) {
      const int from = step == 0 || i / step % 4 == 0 ? i : i - step;
      values.Insert(step == 0 ? points[i] : 3 * (points[from + step] - points[from]), -1);
    }
    return values;
  };
  return kxSurface().Compo(span, span, atCorners(0), atCorners(1), atCorners(4), {}, 0);
}

struct Counts {
  int vertices = 0, edges = 0, faces = 0, loops = 0, shells = 0;

  bool operator==(const Counts&) const = default;
  void Add(const kxShell* shell) {
    ++shells;
    vertices += kxRing::Count(shell->TopVx());
    edges += kxRing::Count(shell->TopEd());
    for (const kxFace* f = shell->TopFc(); f; f = f->NextFc(), ++faces) loops += kxRing::Count(f->TopLp());
  }
  friend std::ostream& operator<<(std::ostream& out, const Counts& c) {
    return out << 'V' << c.vertices << " E" << c.edges << " F" << c.faces << " L" << c.loops << " S"
               << c.shells;
  }
};

// The first base of a fixture: its world lives on the failing heap, and must leave nothing there.
class WatchedHeap {
 protected:
  ~WatchedHeap() {
    EXPECT_EQ(FailingHeap::Shared().Blocks(), blocks_) << "leaked";
    kxMemory::SetHeap(former_);
  }

 private:
  platform::Heap* const former_ = kxMemory::SetHeap(&FailingHeap::Shared());
  const int blocks_ = FailingHeap::Shared().Blocks();
};

// A current model with an open history, and two attribute names for all elements: "_$Spy", and "_$Mark" of a
// class of the kernel.
class EulerTest : public WorldTest {
 protected:
  explicit EulerTest(kxMdlType type = kxMdlHistory, kxTopo* topo = new kxTopo1)
      : WorldTest(new kxGeom1, topo),
        euler(kx_World->Euler()),
        history(kx_World->HstOp()),
        model(NewModel(type)) {
    kx_World->RegAttr(new Spy("_$Spy"));
    kx_World->RegAttr(new kxAtInt("_$Mark"));
    Spy::calls.clear();
    Spy::raiseAt = 0;
    history->LcOpen(model, kxFalse, 0);
  }

  Counts Count() const {
    Counts counts;
    for (const kxShell* shell : model->AllShl()) counts.Add(shell);
    return counts;
  }
  static std::string Calls() { return std::exchange(Spy::calls, {}); }  // since the last time

  static void Mark(kxElem* element, int number, const char* name = "_$Mark") {
    const kxPtr<kxAtData> value = kx_World->FindAttr(name)->Instance();
    value->SetData(&number, 1);
    element->SetAttr(value, 0);
  }
  static int MarkOf(const kxElem* element) {
    const kxPtr<kxAtData> value = element->GetAttr("_$Mark");
    return value ? *static_cast<const int*>(value->AtData()) : 0;
  }

  kxHalf* Dot(const kxVector& position, kxSsType type = kxSsAll) {
    kxPoint point = Point(position);
    return euler->Msss(type, &point, nullptr);
  }
  // Returns the half that starts at the new vertex.
  kxHalf* Draw(kxHalf* from, const kxVector& to, kxCurve curve = {}) {
    kxPoint point = Point(to);
    euler->Mev(from, &point, &curve);
    return from->PrevHf();
  }
  // Two faces without surface, back to back. Returns the half from the first corner to the second.
  kxHalf* Lamina(const std::vector<kxVector>& corners, kxSsType type = kxSsAll) {
    kxHalf *const first = Dot(corners[0], type), *last = first;
    for (std::size_t i = 1; i < corners.size(); ++i) last = Draw(last, corners[i]);
    euler->Mef(last, first, nullptr);
    return first;
  }
  kxHalf* Square(double z = 0, kxSsType type = kxSsAll) {
    return Lamina({{0, 0, z}, {4, 0, z}, {4, 4, z}, {0, 4, z}}, type);
  }
  // Sweeps the face of a square's half upwards; that half stays at the bottom.
  kxHalf* Box() {
    kxHalf* const first = Square();
    const kxArray<kxHalf*> sides = kxRing::All(first);
    std::vector<kxHalf*> tops;  // each runs down from a new corner
    for (kxHalf* side : sides) tops.push_back(Draw(side, At(side) + kxVector(0, 0, 4)));
    for (int i = 0; i < 3; ++i) euler->Mef(tops[i], tops[i + 1], nullptr);
    euler->Mef(tops[3], tops[0]->PrevHf()->MateHf(), nullptr);
    return first;
  }

  // Runs a change as a step of its own, and sees that undo and redo are exact.
  void Step(const std::function<void()>& change) {
    history->LcClose(model, nullptr);
    const std::string before = Dump(model);
    history->LcOpen(model, kxFalse, 0);
    change();
    history->LcClose(model, nullptr);
    EXPECT_EQ(model->IsValid(), kxStatOk);
    const std::string after = Dump(model);
    history->LcUndo(model);
    EXPECT_EQ(Dump(model), before);
    history->LcRedo(model);
    EXPECT_EQ(Dump(model), after);
    history->LcOpen(model, kxFalse, 0);
  }

  // The error of a call that must change nothing and call no hook.
  std::string Refusal(const std::function<void()>& call) {
    const std::string before = Dump(model);
    Calls();
    const std::string error = Raised(call);
    EXPECT_EQ(Calls(), "");
    EXPECT_EQ(Dump(model), before);
    return error;
  }

  kxEuler* const euler;
  kxHstOp* const history;
  kxModel* const model;
};
