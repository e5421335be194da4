// Attributes on elements: how changes reach them, and how they follow the operators.
#include <gtest/gtest.h>

#include <functional>
#include <string>

#include "element/kxAtData.h"
#include "element/kxAtNames.h"
#include "euler/kxEuler.h"
#include "history/kxHstOp.h"
#include "support/by_hand.h"
#include "support/failing_heap.h"
#include "support/raised.h"
#include "support/world.h"

using Value = kxPtr<kxAtData>;

// Aliased as Protected below, these pass straight on to members of kxElem that the tests can't
// call from outside.
struct kxTestAccess::Element {
  static void ClrAttr(kxElem* e, kxAtType type, int flags) { e->ClrAttr(type, flags); }
  static void CpyAttr(kxElem* e, const kxElem* from, kxAtType type, int flags) {
    e->CpyAttr(from, type, flags);
  }
  static void UpdAttr(kxElem* e, const kxMatrix& m, kxAtType type) { e->UpdAttr(m, type); }
};

namespace {

using Protected = kxTestAccess::Element;
using ByHand = kxTestAccess::ByHand;

// An empty list is passed as nullptr with 0, since begin() of an empty list need not be null.
Value Ints(const char* name, std::initializer_list<int> values) {
  const Value value(new kxAtInt(name));
  value->SetData(values.size() ? values.begin() : nullptr, static_cast<int>(values.size()));
  return value;
}

// A missing attribute gives "none" and one without values gives an empty string, so the two can be
// told apart.
std::string Text(const Value& value) {
  if (!value) return "none";
  std::string text;
  for (int i = 0; i < value->AtSize(); ++i) {
    if (i) text += ' ';
    text += std::to_string(static_cast<const int*>(value->AtData())[i]);
  }
  return text;
}

class ElementAttributes : public WorldTest {
 protected:
  ElementAttributes() : model_(ByHand::Model()) {
    // Tags are taken from the current model, and FollowElem raises Assert without one, so the
    // model is made current before anything is built in it.
    kxTestAccess::Current(kx_World) = model_;
    shell_ = ByHand::Lamina(model_, {{0, 0, 0}, {1, 0, 0}, {1, 1, 0}, {0, 1, 0}});
    edge_ = shell_->TopEd();
  }

  // Plain pointers: the fixture frees nothing, and each test ends with ByHand::Delete(model_).
  kxModel* model_;
  kxShell* shell_;
  kxEdge* edge_;
};

// Elements around a half h of a square, by letters:
//
//   q half before h   h itself   x half after h   m mate of h   n half after m
//   p edge of q       e of h     d of x           v vertex of h   w of m
//   f face of h       l its loop     g face of m  k its loop    s their shell
//   F G L S           the same of another square; a group: y
class AttributeRules : public ElementAttributes {
 protected:
  AttributeRules() {
    other_ = ByHand::Lamina(model_, {{0, 0, 5}, {1, 0, 5}, {0, 1, 5}});
    group_ = ByHand::Make<kxGroup>(model_);
    h_ = edge_->LfHf();
  }
  // The test has deleted the model by now, so the world must not go on pointing to it.
  ~AttributeRules() override { kxTestAccess::Current(kx_World) = nullptr; }

  // Letters are resolved anew from h_ in each call, so a letter means the same element only while
  // the topology stays as it is. A letter without a case gives the group.
  kxElem* At(char letter) const {
    kxHalf* const m = h_->MateHf();
    kxFace* const face = other_->TopFc();
    switch (letter) {
      case 'q':
        return h_->PrevHf();
      case 'h':
        return h_;
      case 'x':
        return h_->NextHf();
      case 'm':
        return m;
      case 'n':
        return m->NextHf();
      case 'p':
        return h_->PrevHf()->HfEd();
      case 'e':
        return h_->HfEd();
      case 'd':
        return h_->NextHf()->HfEd();
      case 'v':
        return h_->HfVx();
      case 'w':
        return m->HfVx();
      case 'f':
        return h_->HfLp()->LpFc();
      case 'l':
        return h_->HfLp();
      case 'g':
        return m->HfLp()->LpFc();
      case 'k':
        return m->HfLp();
      case 's':
        return shell_;
      case 'F':
        return face;
      case 'L':
        return face->TopLp();
      case 'S':
        return other_;
      default:
        return group_;
    }
  }

  // Gives elements their values, "h1 m2", calls a hook, and says who has which value afterwards.
  std::string After(const char* name, const std::string& before,
                    const std::function<void(const kxAtData&)>& hook) {
    // These have to cover the letters that At knows, or values would be left over for the next
    // case. Their order is that of the result: capitals first, then small letters.
    static constexpr char letters[] = "FLSdefghklmnpqsvwxy";
    // An entry takes three places, a letter, a digit and a blank, so a value has one digit: in "e1
    // h2" the second entry starts at 3.
    for (std::size_t i = 0; i < before.size(); i += 3)
      At(before[i])->SetAttr(Ints(name, {before[i + 1] - '0'}), kxAtDirect);
    // The hook belongs to the registered prototype, so the name must be registered before. No
    // operator runs here: the hook moves attributes while the topology stands still, and At finds
    // the same elements afterwards.
    hook(*kx_World->FindAttr(name));
    std::string after;
    for (const char* letter = letters; *letter; ++letter) {
      // DelAttr hands over the attribute and takes it off the element, which leaves the elements
      // bare for the next case.
      const Value value = At(*letter)->DelAttr(name, kxAtDirect);
      if (!value) continue;
      if (!after.empty()) after += ' ';
      after += *letter;
      after += Text(value);
    }
    return after;
  }

  kxShell* other_;
  kxGroup* group_;
  kxHalf* h_;
};

}  // namespace

TEST_F(AttributeRules, SayWhatHappensToEachElement) {
  const char* const all = "_@Anyone";
  // The _ in front makes the name valid for the different types of elements below, so one
  // prototype serves edges, halves, vertices, loops, faces, shells and the group.
  kx_World->RegAttr(new kxAtInt(all));
  kxHalf* const h = h_;
  kxHalf* const m = h->MateHf();
  auto* const f = static_cast<kxFace*>(At('f'));
  auto* const farLoop = static_cast<kxLoop*>(At('L'));
  const struct {
    const char* rule;
    // Where a hook takes two flags, the first marks the old or staying element as degenerate and
    // the second the new or dying one. PostMve(h, 1, 0) turns "p1 n2 q3" into "e1 h3 m2": e takes
    // over from p, h from q and m from n.
    std::function<void(const kxAtData&)> hook;
    // Where two elements become one, a value stays if both have it: "f1 g1" leaves f1, "f1 g2"
    // nothing, and a lone w1 is dropped too. PreKfmrh differs when the other side has none: "f1
    // s2" stays whole.
    std::string before, after;
  } cases[] = {
      {"a dying edge, its halves and its vertex lose theirs", [&](auto& a) { a.PreKev(h); }, "e1 h2 m3 v4 p5",
       "p5"},
      {"a new edge shares that of the old one", [&](auto& a) { a.PostMve(h, 0, 0); }, "p1 n2 q3",
       "e1 m2 p1 q3"},
      {"and gets it when the old one is degenerate", [&](auto& a) { a.PostMve(h, 1, 0); }, "p1 n2 q3",
       "e1 h3 m2"},
      {"but nothing when it is degenerate itself", [&](auto& a) { a.PostMve(h, 0, 1); }, "p1 n2 q3",
       "n2 p1 q3"},
      {"edges that become one keep the same", [&](auto& a) { a.PreKve(h, 0, 0); }, "p1 e1 m2 h3 v4", "n2 p1"},
      {"but not different ones", [&](auto& a) { a.PreKve(h, 0, 0); }, "p1 e2", ""},
      {"a degenerate edge takes those of the other", [&](auto& a) { a.PreKve(h, 1, 0); }, "p1 e2 m3 h4",
       "n3 p2 q4"},
      {"even none", [&](auto& a) { a.PreKve(h, 1, 0); }, "p1", ""},
      {"a degenerate edge that goes changes nothing", [&](auto& a) { a.PreKve(h, 0, 1); }, "p1 e2 m3", "p1"},
      {"a split vertex shares its own", [&](auto& a) { a.PostSvme(h, m); }, "w1", "v1 w1"},
      {"vertices that become one keep the same", [&](auto& a) { a.PreJvke(h, m); }, "v1 w1 e2 h3 m4", "w1"},
      {"but not that of one of them", [&](auto& a) { a.PreJvke(h, m); }, "w1", ""},
      {"a face that was cut shares its own", [&](auto& a) { a.PostMef(h, m, 0, 0); }, "f1 x2 d3",
       "d3 f1 g1 x2"},
      {"a degenerate one hands it over", [&](auto& a) { a.PostMef(h, m, 1, 0); }, "f1 x2 d3", "d3 e3 g1 m2"},
      {"unless it is the new one", [&](auto& a) { a.PostMef(h, m, 0, 1); }, "f1 n2 p3", "e3 f1 h2 p3"},
      {"faces that become one keep the same", [&](auto& a) { a.PreKef(h, m, 0, 0); },
       "f1 g1 l2 k3 e4 h5 m6 x7", "f1 l2 x7"},
      {"but not different ones", [&](auto& a) { a.PreKef(h, m, 0, 0); }, "f1 g2", ""},
      {"a degenerate face takes all of the other", [&](auto& a) { a.PreKef(h, m, 1, 0); },
       "f1 g2 e3 d3 m4 x5", "d3 f2 x4"},
      {"even none", [&](auto& a) { a.PreKef(h, m, 1, 0); }, "f1 d3 x5", ""},
      {"a degenerate face that goes leaves its edge and half", [&](auto& a) { a.PreKef(h, m, 0, 1); },
       "f1 g2 e3 p3 h4 n5", "f1 n4 p3"},
      {"a dying edge between rings", [&](auto& a) { a.PreKemr(h, m); }, "e1 h2 m3 f4", "f4"},
      {"a dying ring", [&](auto& a) { a.PreMekr(h, m); }, "l1 k2", "l1"},
      {"a face and a shell that become part of others", [&](auto& a) { a.PreKfmrh(f, farLoop); },
       "f1 F1 s2 S3", "f1"},
      {"which keep their own when those have none", [&](auto& a) { a.PreKfmrh(f, farLoop); }, "f1 s2",
       "f1 s2"},
      {"a ring that becomes a face of another shell", [&](auto& a) { a.PostMfkrh(f, farLoop); }, "f1 s2",
       "F1 S2 f1 s2"},
      {"a copied shell", [&](auto& a) { a.PostCpyShl(shell_, other_); }, "s1 S2", "S1 s1"},
      {"a deleted shell", [&](auto& a) { a.PreDelShl(shell_); }, "s1 f2", "f2"},
      {"a deleted group", [&](auto& a) { a.PreDelGrp(group_); }, "s1 y2", "s1"},
      {"the others leave all as it is", [&](auto& a) { a.PreMev(h), a.PostKef(h, m), a.PreTsf(f); }, "f1 h2",
       "f1 h2"},
  };
  for (const auto& c : cases) EXPECT_EQ(After(all, c.before, c.hook), c.after) << c.rule;

  // Elements for which the name isn't are passed over.
  const char* const edges = "E@Edges_";
  kx_World->RegAttr(new kxAtInt(edges));
  // kxAtDirect puts the edge name on halves and a vertex as well. PreKev then clears the edge and
  // skips the others, though it would clear them for a name that suits them.
  EXPECT_EQ(After(edges, "e1 h2 m3 v4", [&](auto& a) { a.PreKev(h); }), "h2 m3 v4");

  // A prototype that isn't registered is enough here, because the hooks are called directly and
  // refuse their arguments.
  const kxAtInt prototype(all);
  EXPECT_EQ(Raised([&] { prototype.PreKev(nullptr); }), "Assert");
  EXPECT_EQ(Raised([&] { prototype.PostTsf(nullptr); }), "Assert");
  EXPECT_EQ(Raised([&] { prototype.PreJvke(h, nullptr); }), "Assert");
  EXPECT_EQ(Raised([&] { prototype.PreKvfs(h); }), "Assert");  // a half with an edge
  ByHand::Delete(model_);
}

TEST_F(AttributeRules, HoldForALoneVertexToo) {
  // Counts the calls that PreKsss and PreKcss pass on to PreKvfs. The hooks are const, so the
  // counter has to be mutable.
  class Counting : public kxAtInt {
   public:
    using kxAtInt::kxAtInt;
    void PreKvfs(kxHalf*) const override { ++calls; }
    mutable int calls = 0;
  };
  kx_World->RegAttr(new kxAtInt("_@Anyone"));
  kxShell* const dot = ByHand::Dot(model_, {0, 0, 9});
  kxHalf* const h = dot->TopVx()->VxHf();
  // The shell, its face, the loop, the half and the vertex are what the single point consists of,
  // and PreKsss must clear all five from the half alone.
  kxElem* const dying[] = {dot, dot->TopFc(), dot->TopFc()->TopLp(), h, dot->TopVx()};
  for (kxElem* element : dying) element->SetAttr(Ints("_@Anyone", {1}), kxAtDirect);
  kx_World->FindAttr("_@Anyone")->PreKsss(h);
  for (kxElem* element : dying) EXPECT_EQ(element->AllAttr().Size(), 0);

  const Counting counting("_@Counts");
  counting.PreKsss(h);
  counting.PreKcss(h);
  // One call from each of the two hooks: both end in the overridden PreKvfs.
  EXPECT_EQ(counting.calls, 2);
  ByHand::Delete(model_);
}

TEST_F(ElementAttributes, GoThroughTheEulerOperatorWhenLogged) {
  const Value value = Ints("E@Logged", {1, 2, 3});
  // With flags 0 a logged attribute takes the way through the operator, which demands a registered
  // name. The refusal leaves the edge without the attribute.
  EXPECT_EQ(Raised([&] { edge_->SetAttr(value, 0); }), "InvEuler");  // not registered
  EXPECT_FALSE(edge_->GetAttr("E@Logged"));
  kx_World->RegAttr(new kxAtInt("E@Logged"));
  kx_World->RegAttr(new kxAtInt("E!Simple"));
  // SetAttr returns the attribute it replaces, here null. GetAttr then gives the very object that
  // was set, not a copy.
  EXPECT_FALSE(edge_->SetAttr(value, 0));
  EXPECT_EQ(edge_->GetAttr("E@Logged"), value);
  kxPoint point;  // no topology of the model
  EXPECT_EQ(Raised([&] { point.SetAttr(Ints("_@Logged", {1}), 0); }), "Assert");

  // A plain attribute is logged on request, with the values that a shorter one drops.
  edge_->SetAttr(Ints("E!Simple", {1, 2, 3, 4}), 0);
  // The history is attached after both attributes were set, so what is undone below is the change
  // alone.
  kx_World->Euler()->SetHst(model_);
  for (const char* name : {"E@Logged", "E!Simple"}) {
    const std::string before = Text(edge_->GetAttr(name));
    kx_World->HstOp()->LcOpen(model_, kxTrue, 1);
    // ChgAttr writes 9 at index 0, drops the last two values and returns what it overwrote. So 1 2
    // 3 becomes 9, and 1 2 3 4 becomes 9 2.
    EXPECT_EQ(Text(edge_->ChgAttr(Ints(name, {9}), 0, -2, 0)), "1");
    EXPECT_EQ(Text(edge_->GetAttr(name)), before == "1 2 3" ? "9" : "9 2");
    EXPECT_EQ(Raised([&] { edge_->ChgAttr(Ints(name, {9}), 0, -7, 0); }), "Assert");
    // Cancelling must bring back the overwritten value and also the two that were cut off. The
    // refused change before it must have left nothing behind that disturbs this.
    kx_World->HstOp()->LcCancel(model_);
    EXPECT_EQ(Text(edge_->GetAttr(name)), before);
  }
  // Detached before the model it belongs to is deleted.
  kx_World->Euler()->ClrHst(model_);
  ByHand::Delete(model_);
}

TEST_F(ElementAttributes, ChangeInPart) {
  const char* const name = "E!Simple";
  // The test keeps its own hold on this attribute, so ChgAttr has to work on a copy: the edge
  // changes while first still reads 1 2.
  const Value first = Ints(name, {1, 2});
  edge_->SetAttr(first, 0);
  // The arguments after the values are the start, the change in size and the flags. Size 2 grows
  // to 4 with zeros, indices 2 and 3 are overwritten, and those zeros come back.
  EXPECT_EQ(Text(edge_->ChgAttr(Ints(name, {3, 4}), 2, 2, 0)), "0 0");  // grows, then writes
  EXPECT_EQ(Text(edge_->GetAttr(name)), "1 2 3 4");
  EXPECT_EQ(Text(first), "1 2");                                    // had another holder
  // Index 3 is valid because writing comes before shrinking. The 7 is cut off again at once, but
  // the overwritten 4 is still returned.
  EXPECT_EQ(Text(edge_->ChgAttr(Ints(name, {7}), 3, -1, 0)), "4");  // writes, then shrinks
  EXPECT_EQ(Text(edge_->GetAttr(name)), "1 2 3");
  const Value nothing = Ints(name, {});
  // With no values to write, the argument itself comes back. The second call still shrinks the
  // attribute from three values to 1 2, on which the refusals below build.
  EXPECT_EQ(edge_->ChgAttr(nothing, 0, 0, 0), nothing);
  EXPECT_EQ(edge_->ChgAttr(nothing, 0, -1, 0), nothing);

  const double number = 1;
  const Value other(new kxAtDouble(name));
  other->SetData(&number, 1);
  // For the size of 2: one value at 2 needs size 3, growth by 3 gives 5 so index 5 is outside, -1
  // lies before the start, and 3 can't be dropped. Then follow a wrong type and a name the edge
  // doesn't have.
  const std::function<void()> refused[] = {[&] { edge_->ChgAttr(Ints(name, {1}), 2, 0, 0); },
                                           [&] { edge_->ChgAttr(Ints(name, {1}), 5, 3, 0); },
                                           [&] { edge_->ChgAttr(Ints(name, {1}), -1, 3, 0); },
                                           [&] { edge_->ChgAttr(nothing, 0, -3, 0); },
                                           [&] { edge_->ChgAttr(other, 0, 2, 0); },
                                           [&] { edge_->ChgAttr(Ints("E!Absent", {1}), 0, 1, 0); }};
  for (const auto& change : refused) {
    EXPECT_EQ(Raised(change), "Assert") << &change - refused;
    EXPECT_EQ(Text(edge_->GetAttr(name)), "1 2");
  }

  kx_World->RegAttr(new kxAtInt("E@Logged"));
  for (const char* each : {name, "E@Logged"}) {
    for (const int delta : {3, -1}) {
      // With the edge as the sole holder, the change may happen in place, unlike with first above.
      // A failed allocation must still leave 1 2, whether the attribute grows or shrinks, plain or
      // logged.
      edge_->SetAttr(Ints(each, {1, 2}), 0);  // that no one else holds
      // Made outside the measured call, so its own allocations are not among those that fail.
      const Value written = Ints(each, {8});
      EXPECT_GT(FailEachAllocation([&] { edge_->ChgAttr(written, 0, delta, 0); },
                                   [&] { EXPECT_EQ(Text(edge_->GetAttr(each)), "1 2"); }),
                0);
    }
  }
  ByHand::Delete(model_);
}

TEST_F(ElementAttributes, AreClearedAndCopiedByKind) {
  // An attribute of a class from outside the kernel. kxAtKernelOnly spares it, and its ChkCpyShl
  // refuses to be copied.
  class Outside : public kxAtInt {
   public:
    using kxAtInt::kxAtInt;
    kxAtClass AtClass() const override { return kxAtOutside; }
    kxAtData* Copy() const override { return new Outside(AtName()); }
    kxBool ChkCpyShl() const override { return kxFalse; }
  };
  kxElem* const face = shell_->TopFc();
  const auto fill = [&] {
    // Four attributes cover plain and logged, passing and lasting; with the outside one, which is
    // plain and lasting, the edge has five.
    for (const char* name : {"_%passing", "_^passing", "_!lasting", "_@lasting"})
      edge_->SetAttr(Ints(name, {1}), kxAtDirect);
    edge_->SetAttr(new Outside("_!outside"), 0);
  };
  for (const char* name : {"_^passing", "_@lasting"}) kx_World->RegAttr(new kxAtInt(name));
  // left counts after the clearing under test, lasting after the passing ones went too. Clearing
  // plain ones with kxAtTempOnly takes just _%passing: 4 are left, and _^passing goes next, which
  // makes 3.
  const struct {
    kxAtType type;
    int flags, left, lasting;
  } cases[] = {{kxAtAll, 0, 0, 0},
               {kxAtAll, kxAtTempOnly, 3, 3},
               {kxAtPlain, kxAtTempOnly, 4, 3},
               {kxAtLogged, 0, 3, 2},
               {kxAtAll, kxAtKernelOnly, 1, 1}};
  for (const auto& c : cases) {
    fill();
    Protected::ClrAttr(edge_, c.type, c.flags);
    EXPECT_EQ(edge_->AllAttr().Size(), c.left);
    Protected::ClrAttr(edge_, kxAtAll, kxAtTempOnly);  // finds what the others left
    EXPECT_EQ(edge_->AllAttr().Size(), c.lasting);
  }

  fill();
  Protected::CpyAttr(face, edge_, kxAtAll, 1);
  // Four of the five arrive; the outside one stays behind. The passing ones are copied too, as two
  // go in the clearing below.
  EXPECT_EQ(face->AllAttr().Size(), 4);
  // The face gets an object of its own, so a later change on one element can't show on the other.
  EXPECT_NE(face->GetAttr("_!lasting"), edge_->GetAttr("_!lasting"));
  Protected::ClrAttr(face, kxAtAll, kxAtTempOnly);
  EXPECT_EQ(face->AllAttr().Size(), 2);
  EXPECT_EQ(Raised([&] { Protected::CpyAttr(edge_, edge_, kxAtAll, 0); }), "Assert");
  ByHand::Delete(model_);
}

TEST_F(ElementAttributes, MarkWhatFollowsTransforms) {
  // The mark looked for on the element and on its shell after the hook has run.
  const int changed = kx_World->RsvWork(kxTrue);
  const kxVector x(1, 0, 0);
  const auto point = [&](const char* name, int n) {
    const Value value(new kxAtTrsPnt(name));
    value->SetData(n ? &x : nullptr, n);
    return value;
  };
  const auto marks = [&](kxElem* element, const char* name, int n) {
    shell_->ClrWork(0xffff);
    element->ClrWork(0xffff);
    // The hook is called without attaching the attribute, so the marks come from OnSetAttr alone.
    // Both elements are wiped first, or the marks of an earlier call would still be seen.
    point(name, n)->OnSetAttr(element);
    return std::pair(element->TstWork(changed) != 0, shell_->TstWork(changed) != 0);
  };
  // Without values there is nothing to move and nothing is marked. With one point, an edge, a
  // vertex, a face and the shell mark themselves and the shell, whereas a half marks neither.
  EXPECT_EQ(marks(edge_, "_*points", 0), std::pair(false, false));
  for (kxElem* element : {static_cast<kxElem*>(edge_), static_cast<kxElem*>(shell_->TopVx()),
                          static_cast<kxElem*>(shell_->TopFc()), static_cast<kxElem*>(shell_)})
    EXPECT_EQ(marks(element, "_*points", 1), std::pair(true, true)) << element->ElType();
  EXPECT_EQ(marks(edge_->LfHf(), "_*points", 1), std::pair(false, false));
  kxEdge* const bare = ByHand::Make<kxEdge>(shell_);  // without a curve
  EXPECT_EQ(marks(bare, "_*points", 1), std::pair(true, true));

  EXPECT_FALSE(shell_->IsNoTopo());
  // This name switches IsNoTopo on when set and off when deleted. The two calls use separate
  // objects, so the hook goes by the name and not by the object.
  point(KX_ATNM_S_PMDPNT, 1)->OnSetAttr(shell_);
  EXPECT_TRUE(shell_->IsNoTopo());
  point(KX_ATNM_S_PMDPNT, 1)->OnDelAttr(shell_);
  EXPECT_FALSE(shell_->IsNoTopo());

  edge_->SetAttr(point("_#points", 1), 0);
  edge_->SetAttr(Ints("_#number", {1}), 0);
  // The transform reaches the values that have a place in space: the point moves up by 5, while
  // the integer is passed over and kept.
  Protected::UpdAttr(edge_, kxMatrix().Move({0, 0, 5}), kxAtAll);
  EXPECT_TRUE(static_cast<const kxVector*>(edge_->GetAttr("_#points")->AtData())->IsSame({1, 0, 5}, 0));
  EXPECT_EQ(Text(edge_->GetAttr("_#number")), "1");
  ByHand::Delete(model_);
}

TEST_F(ElementAttributes, TagsFollowTheCurrentModel) {
  kxElem* const face = shell_->TopFc();
  edge_->SetTag(3);
  // A tag once given stays, so this changes neither the edge nor the highest tag of the model.
  // That is still 3, and the face gets 4 next.
  edge_->SetTag(5);
  EXPECT_EQ(edge_->GetTag(), 3);
  face->FollowElem();
  EXPECT_EQ(face->GetTag(), 4);
  EXPECT_EQ(model_->GetMaxTag(), 4);
  // Without a current model there is no source for the next tag, so FollowElem raises Assert and
  // the shell keeps tag 0.
  kxTestAccess::Current(kx_World) = nullptr;
  EXPECT_EQ(Raised([&] { shell_->FollowElem(); }), "Assert");
  EXPECT_EQ(shell_->GetTag(), 0);
  ByHand::Delete(model_);
}
