// All operators on whatever the model has, from fixed seeds; --gtest_random_seed=N tries other sequences.
#include <climits>
#include <cmath>
#include <map>
#include <random>
#include <set>
#include <sstream>

#include "scene.h"

namespace {

// Starts from the first face and goes over the edges again and again, adding the faces on both
// sides of an edge once one of them is reached, until a pass adds none. The set must then be as
// large as the number of faces. A shell with one face and no edge passes at once.
bool IsConnected(const kxShell* shell) {
  std::set<const kxFace*> reached = {shell->TopFc()};
  for (std::size_t size = 0; size != reached.size();) {
    size = reached.size();
    for (const kxEdge* e = shell->TopEd(); e; e = e->NextEd()) {
      const kxFace *const left = FaceOf(e->LfHf()), *const right = FaceOf(e->RtHf());
      if (reached.count(left) || reached.count(right)) reached.insert({left, right});
    }
  }
  return static_cast<int>(reached.size()) == kxRing::Count(shell->TopFc());
}

// Choose picks a call by random numbers and the present model, Accepts runs it and checks what it
// leaves, and ExpectBack compares after an undo or a redo. The same seed gives the same sequence
// only while the models are the same, too. A call holds pointers to elements, so it is of use only
// until these elements are removed.
class RandomOperators : public EulerTest {
 protected:
  explicit RandomOperators(kxMdlType type = kxMdlHistory) : EulerTest(type) {
    history->LcClose(model, nullptr);
  }

  struct Call {
    std::string name;
    std::function<void()> run;
    bool rounds = false;  // when it is undone
  };

  // The tests use the seeds 1 to 4, and the factor keeps other runs apart from them: with N = 2
  // they start from 2001 to 2004.
  void Seed(unsigned seed) { random_.seed(seed + 1000 * GTEST_FLAG_GET(random_seed)); }
  // From 0 to n - 1; n must not be 0. The standard fixes the numbers of mt19937 but not those of
  // its distributions, so a plain remainder repeats a run with any library.
  int Below(int n) { return static_cast<int>(random_() % static_cast<unsigned>(n)); }

  // An operator with arguments that often fit.
  Call Choose() {
    // Collected anew each time, since the last call or its undo may have removed halves.
    halves_.clear();
    for (const kxShell* shell : model->AllShl())
      for (const kxFace* f : kxRing::All(shell->TopFc()))
        for (const kxLoop* l : kxRing::All(f->TopLp()))
          for (kxHalf* h : kxRing::All(l->LpHf())) halves_.push_back(h);
    // An empty model must get a shell here, as there would be no half to pick below.
    if (halves_.empty() || Below(40) == 0) return NewShell();
    kxHalf* const h = halves_[Below(static_cast<int>(halves_.size()))];
    if (halves_.size() > mostHalves_) return {"DelShl", [=, this] { euler->DelShl(ShellOf(h)); }};
    // Five of the 12 cases go to shells, groups, geometry and attributes. The other 7 are shared 2
    // to 3, so Make gets 7/30 of these choices and Kill 7/20.
    switch (Below(12)) {
      case 0:
        return OnShell(ShellOf(h));
      case 1:
        return OnGroup(ShellOf(h));
      case 2:
      case 3:
        return OnGeometry(h);
      case 4:
        return OnAttribute(h);
      default:
        return Below(5) < 2 ? Make(h) : Kill(h);
    }
  }

  const std::vector<kxHalf*>& Halves() const { return halves_; }  // at the last choice
  static void MarkAround(kxHalf* h, int number, const char* name) {
    for (kxElem* element : std::initializer_list<kxElem*>{h, h->HfVx(), h->HfEd(), h->HfLp(), FaceOf(h),
                                                          ShellOf(h), ShellOf(h)->ShlGrp()})
      if (element) Mark(element, number, name);
  }

  Call Peek() {  // what Choose will give
    const std::mt19937 numbers = random_;
    // Choose advances random_, which is then set back, so the next Choose gives the same call if
    // the model is unchanged.
    const Call call = Choose();
    random_ = numbers;
    return call;
  }

  // Runs the call; one that is refused must have changed nothing.
  bool Accepts(const Call& call, const std::string& before) {
    Calls();
    try {
      call.run();
    } catch (const NIMError& e) {
      const std::string place = e.GetSourceFileName() + (':' + std::to_string(e.GetSourceLineNumber()));
      // A refusal must come before the first hook is called and before anything is changed.
      EXPECT_EQ(Calls(), "") << place;
      EXPECT_EQ(Dump(model), before) << place;
      ExpectShortCheckIsFull();
      return false;
    }
    ++accepted_[call.name];
    EXPECT_EQ(kx_World->IsValid(), kxStatOk);
    ExpectShortCheckIsFull();
    for (const kxShell* shell : model->AllShl()) {
      Counts c;
      c.Add(shell);
      // For a connected shell with g handles this is 2 - 2g, so it is even and at most 2. A
      // triangle with a face on each side gives 3 - 3 + 4 - 2 = 2.
      const int characteristic = c.vertices - c.edges + 2 * c.faces - c.loops;
      EXPECT_TRUE(IsConnected(shell) && characteristic <= 2 && characteristic % 2 == 0) << c;
    }
    return true;
  }

  void ExpectBack(const Call& call, const std::string& dump) {
    if (call.rounds) {
      EXPECT_TRUE(AreNear(dump, Dump(model)));
    } else {
      EXPECT_EQ(Dump(model), dump);
    }
  }

  void ExpectAllAccepted() const {
    // With other seeds an operator may happen never to fit, so only the usual run demands each of
    // them. A new operator has to be entered in the list by hand, or nobody notices that it is
    // never accepted.
    if (HasFailure() || GTEST_FLAG_GET(random_seed) != 0) return;
    std::istringstream names(
        "Msss Mcss Ksss Kcss Mev Kev Mve Kve Svme Jvke Mef Kef Kemr Mekr Kfmrh Mfkrh KillEd XchgHf Tsf Dsf "
        "Xsf Xcv "
        "Xpt MvShl RotShl SclShl MirShl NegShl TrsShl CpyShl DelShl GenGrp DelGrp AddGrp RelGrp AddShl "
        "RelShl TrsGrp");
    for (std::string name; names >> name;) EXPECT_TRUE(accepted_.count(name)) << name;
  }

  // Points may miss by up to the tolerance, and split off slivers. An enlargement closes such gaps for good.
  bool isRough_ = false;
  std::size_t mostHalves_ = 90;  // then shells are deleted

 private:
  // Hundredths from 0 to 8 on each axis. Braces are evaluated from left to right, so the numbers
  // go to x, y and z in a fixed order.
  kxVector Somewhere() { return {Below(801) / 100.0, Below(801) / 100.0, Below(801) / 100.0}; }
  // A half that passes the test, or else h.
  kxHalf* Other(kxHalf* h, const std::function<bool(const kxHalf*)>& test) {
    // If none fits, h itself comes back, and the call that gets it may be refused.
    std::vector<kxHalf*> fit;
    std::copy_if(halves_.begin(), halves_.end(), std::back_inserter(fit), test);
    return fit.empty() ? h : fit[Below(static_cast<int>(fit.size()))];
  }
  kxHalf* Any() { return halves_[Below(static_cast<int>(halves_.size()))]; }
  // Elsewhere, or within the model's tolerance of a vertex.
  kxPoint AnyPoint(const kxHalf* near) {
    if (Below(4) == 0) return Point(At(near) + Jitter());
    return Below(4) ? Point(Somewhere(), Below(2) * 1e-3) : Any()->Point3D();
  }
  double AnyParameter() {
    // Mostly eighths from 0 to 1. The rough ones crowd at the two ends: a draw of 3 for the
    // exponent gives 0.001 or 0.999.
    return !isRough_ || Below(4) ? Below(9) / 8.0 : std::abs(Below(2) - std::pow(10, -Below(9)));
  }
  // What Somewhere gives is at most 8 * sqrt(3) = 13.86 long, so divided by 14 the offset stays
  // just below the tolerance.
  kxVector Jitter() { return isRough_ && Below(2) ? Somewhere() * (model->MdlTol() / 14) : kxVector(); }

  kxCurve AnyCurve(const kxVector& a, const kxVector& b) {
    // Cases 0 to 4 give a curve from a to b or an empty one; case 2 gets there by reversing a
    // curve from b to a. Case 5 looks for a half with both ends in place and otherwise takes the
    // curve of some half, fitting or not.
    switch (Below(10)) {
      case 0:
      case 1:
        return Bezier(a, b, Below(2) * 1e-3);
      case 2:
        return Bezier(b, a).RevDir();
      case 3:
        return Below(8) ? Spline(Below(2) ? kxCvIsNurbs : kxCvIsComposite, a, b) : Polyline(a, b);
      case 4:
        return std::hypot(a.X() - b.X(), a.Y() - b.Y()) > 0.1 ? HalfCircle(a, b) : kxCurve();
      case 5:  // that of another edge
        return Other(Any(), [&](auto* h) { return Near(At(h), a) && Near(At(h->NextHf()), b); })->Curve3D();
      default:
        return {};
    }
  }
  kxSurface AnySurface() {
    if (Below(2)) return {};
    if (Below(8) == 0) return Roof();
    const kxSurface* const other = FaceOf(Any())->FcSf();
    const kxSurface surface =
        other && other->SfData() ? *other : Hill(Below(2) ? kxSfIsNurbs : kxSfIsComposite);
    return Below(2) ? surface.RevNorm() : surface;
  }

// The arguments are copied, so that a call can be repeated.
#define CALL(Name, ...)                                      \
  Call {                                                     \
    #Name, [=, this]() mutable { euler->Name(__VA_ARGS__); } \
  }

  Call NewShell() {
    // CALL takes addresses inside its lambda, so &pt is the address of the captured copy. That one
    // lives as long as the call, even though this function has returned.
    kxPoint pt = Point(Somewhere());
    const int type = Below(4) ? 2 : Below(2);
    return Below(4) ? CALL(Msss, kxSsType{type}, &pt, nullptr) : CALL(Mcss, kxCsType{type}, &pt);
  }

  Call Make(kxHalf* h) {
    const auto join = [&](const std::function<bool(const kxHalf*)>& test) {
      kxHalf* const other = Other(h, test);
      return std::pair(other, AnyCurve(At(h), At(other)));
    };
    switch (Below(6)) {
      case 0: {
        kxPoint pt = AnyPoint(h);
        kxCurve cv = AnyCurve(At(h), pt.PosPrm());
        return CALL(Mev, h, &pt, &cv);
      }
      case 1: {
        // A half without an edge has no curve on which the point could lie. The parameters 0 and 1
        // occur too, so the point may fall on an end of the edge.
        kxPoint pt = h->HfEd() && Below(8) ? Point(On(h->Curve3D(), AnyParameter()) + Jitter()) : AnyPoint(h);
        return CALL(Mve, h, &pt);
      }
      case 2: {
        kxHalf* const other = Other(h, [=](auto* o) { return o != h && o->HfVx() == h->HfVx(); });
        return CALL(Svme, h, other);
      }
      case 3: {
        auto end = join([=](auto* o) { return o->HfLp() == h->HfLp(); });
        return CALL(Mef, h, end.first, &end.second);
      }
      case 4: {
        auto end = join([=](auto* o) { return o->HfLp() != h->HfLp() && FaceOf(o) == FaceOf(h); });
        return CALL(Mekr, h, end.first, &end.second);
      }
      default:
        return CALL(Mfkrh, h->HfLp());
    }
  }

  Call Kill(kxHalf* h) {
    kxPoint pt;
    kxCurve cv;
    kxHalf *const mate = h->MateHf(), *afterA = nullptr, *afterB = nullptr;
    // Without a mate, half of the draws go to Ksss and Kcss. The others go on, and the operators
    // below may get a null mate.
    if (!mate && Below(2))
      return Below(2) ? CALL(Ksss, h, nullptr, &pt, nullptr) : CALL(Kcss, h, nullptr, &pt);
    kxLoop* const loop = Any()->HfLp();
    const Call calls[] = {CALL(Kev, h, &pt, &cv),
                          CALL(Kve, h, &pt),
                          CALL(Jvke, h, mate),
                          CALL(Kef, h, mate, &cv),
                          CALL(Kemr, h, mate, &cv),
                          CALL(Kfmrh, FaceOf(h), loop),
                          CALL(KillEd, h, mate, &cv, &afterB, &afterA)};
    // One more than the array has: 0 to 6 are its calls, and 7 stands for XchgHf.
    const int choice = Below(std::size(calls) + 1);
    return choice < std::ssize(calls) ? calls[choice] : CALL(XchgHf, h->HfEd());
  }

  Call OnGeometry(kxHalf* h) {
    switch (Below(4)) {
      case 0: {
        const kxPoint pt = AnyPoint(h);
        return CALL(Xpt, h->HfVx(), pt);
      }
      case 1: {
        kxEdge* const edge = h->HfEd();
        const kxCurve cv = edge ? AnyCurve(At(edge->LfHf()), At(edge->RtHf())) : kxCurve();
        return CALL(Xcv, edge, cv);
      }
      default: {
        kxFace* const face = FaceOf(h);
        const kxSurface sf = AnySurface();
        return !face->FcSf() ? CALL(Tsf, face, sf) : Below(3) ? CALL(Dsf, face) : CALL(Xsf, face, sf);
      }
    }
  }

  Call OnShell(kxShell* s) {
    // The centre is the middle of the cube that Somewhere fills, so moved shells stay around it.
    // The added 1 keeps the axis from being zero, which would have no direction.
    const kxVector centre(4, 4, 4), axis = (Somewhere() + kxVector(1, 0, 0)).Unit(0),
                                    move = Somewhere() - centre;
    // 1.25 * 0.8 = 1, so the two factors cancel each other in the long run.
    const double factor = Below(2) ? 1.25 : 0.8;
    kxMatrix m = kxMatrix().Move(-centre).Rotate(axis, 1).Move(centre);
    if (Below(2)) m.Scale(factor, Below(2) ? 1 : -1, 1);
    const Call transforms[] = {CALL(MvShl, s, move), CALL(RotShl, s, centre, axis, 0.7),
                               CALL(SclShl, s, centre, factor), CALL(MirShl, s, centre, axis),
                               CALL(TrsShl, s, m)};
    if (Below(3) == 0) return Below(2) ? CALL(NegShl, s) : CALL(CpyShl, s);
    Call call = transforms[Below(std::size(transforms))];
    // The transformations need only come back nearly, while NegShl and CpyShl above must be undone
    // to the same dump.
    call.rounds = true;
    return call;
  }

  Call OnGroup(kxShell* s) {
    const kxArray<kxGroup*> all = model->AllGrp();
    if (all.Size() < 3) return CALL(GenGrp);
    kxGroup *const g = all[Below(all.Size())], *const other = all[Below(all.Size())];
    const kxMatrix m = kxMatrix().Rotate({0, 0, 1}, 0.5).Move(Somewhere());
    // g and other can be the same group, and ShlGrp can be null. TrsGrp does not set rounds, so
    // its undo has to give the same dump.
    const Call calls[] = {{"DelGrp", [=] { kx_World->GrpOp()->DelGrp(g, kxFalse); }},
                          CALL(AddGrp, g, other, g->TopChGrp()),
                          CALL(RelGrp, g, g->TopChGrp()),
                          CALL(AddShl, g, s, g->TopShl()),
                          CALL(RelShl, s->ShlGrp(), s),
                          CALL(TrsGrp, g, m)};
    return calls[Below(std::size(calls))];
  }
#undef CALL

  Call OnAttribute(kxHalf* h) {
    const char* const name = Below(2) ? "_$Spy" : "_$Mark";
    const int number = 1 + Below(2);
    return {"SetAt", [=] { MarkAround(h, number, name); }};
  }

  std::mt19937 random_;
  std::vector<kxHalf*> halves_;
  std::map<std::string, int> accepted_;
};

// Without a history nothing can be taken back, so a refused call has to find its reason before it
// changes the model.
class RandomOperatorsWithoutHistory : public RandomOperators {
 protected:
  RandomOperatorsWithoutHistory() : RandomOperators(kxMdlPlain) {}
};

// Tries each call with one obstacle after the other. Taking it back makes elements anew, so the call is
// chosen again for each try: the same numbers choose the same in a model that is the same.
class StoppedOperators : WatchedHeap, public RandomOperators {
 protected:
  enum class Obstacle { hook, memory };

  struct Outcome {
    bool wasMet;  // the obstacle
    std::string error;
    std::string dump;  // after a call that raised nothing
  };

  // Runs the next call, of which the n-th hook raises or the n-th allocation fails, and takes it back.
  Outcome Try(Obstacle obstacle, int n, const std::string& before) {
    const Call call = Peek();
    history->LcOpen(model, kxTrue, 0);
    // Every second try first goes back to a mark and then cancels, the others cancel straight
    // away.
    const int mark = ++tries_ % 2 ? history->LcMark() : 0;
    Outcome outcome;
    Spy::raiseAt = obstacle == Obstacle::hook ? n : 0;
    FailingHeap::Shared().FailAt(obstacle == Obstacle::memory ? n : 0);
    outcome.error = Raised(call.run);
    // A counter that has not run down to 0 means that the call had fewer hooks or allocations than
    // n. FailAt(0) stands first, so the heap is disarmed in either case, before the dump below
    // needs memory.
    outcome.wasMet = !FailingHeap::Shared().FailAt(0) && !Spy::raiseAt;
    Spy::raiseAt = 0;
    if (outcome.error.empty()) outcome.dump = Dump(model);
    if (tries_ % 3) ExpectShortCheckIsFull();

    if (mark) {
      history->LcRetry(mark);
      EXPECT_EQ(model->IsValid(), kxStatOk);
    }
    CancelInPieces();
    ExpectBack(call, before);
    EXPECT_EQ(kx_World->IsValid(), kxStatOk);
    ExpectShortCheckIsFull();
    Calls();
    return outcome;
  }

  // Returns how often the call was stopped. One that gets by without some memory must do all it does with it.
  int TryAll(Obstacle obstacle, const char* error) {
    const std::string before = Dump(model);
    const Outcome unhindered = Try(obstacle, 0, before);
    int stops = 0;
    // The loop ends when the obstacle is no longer met. If a call has three allocations and can do
    // without the second, n = 1 and n = 3 are stops, n = 2 is compared with the unhindered run, n
    // = 4 ends the loop, and the result is 2.
    for (int n = 1; !HasFailure(); ++n) {
      SCOPED_TRACE(std::string(error) + " at " + std::to_string(n));
      const Outcome outcome = Try(obstacle, n, before);
      if (!outcome.wasMet) break;
      if (outcome.error == error) {
        ++stops;
      } else {
        EXPECT_EQ(outcome.error, unhindered.error);
        EXPECT_TRUE(AreNear(unhindered.dump, outcome.dump));
      }
    }
    return stops;
  }

 private:
  // Each attempt gets by with one allocation more, and goes on where the last one ran out of memory.
  void CancelInPieces() {
    std::string error = "NoMemory";
    for (int n = 1; error == "NoMemory"; ++n) {
      FailingHeap::Shared().FailAt(n);
      error = Raised([this] { history->LcCancel(model); });
    }
    // The last attempt may not have used up its count, which would then strike a later allocation.
    FailingHeap::Shared().FailAt(0);
    EXPECT_EQ(error, "");
  }

  int tries_ = 0;
};

}  // namespace

TEST_F(RandomOperators, KeepTheModelValidAndAreUndoneExactly) {
  Seed(1);
  for (int i = 0; i < 4000 && !HasFailure(); ++i) {
    const std::string before = Dump(model);
    history->LcOpen(model, kxFalse, 0);
    const Call call = Choose();
    SCOPED_TRACE(std::to_string(i) + ": " + call.name);
    const bool isAccepted = Accepts(call, before);
    history->LcClose(model, nullptr);
    if (!isAccepted) continue;
    const std::string after = Dump(model);
    history->LcUndo(model);
    ExpectBack(call, before);
    // The redo leaves the call in effect, and the next one builds on it.
    history->LcRedo(model);
    ExpectBack(call, after);
  }
  ExpectAllAccepted();
}

TEST_F(RandomOperatorsWithoutHistory, KeepTheModelValidAtTheEdgeOfItsTolerance) {
  isRough_ = true;
  Seed(2);
  for (int i = 0; i < 4000 && !HasFailure(); ++i) {
    // Jitter follows the tolerance of the model, so from here on the points miss by more.
    if (i == 2000) euler->ChgTol(model, 1e-3);
    const Call call = Choose();
    SCOPED_TRACE(std::to_string(i) + ": " + call.name);
    Accepts(call, Dump(model));
  }
  ExpectAllAccepted();
}

TEST_F(StoppedOperators, AreTakenBackFromEachHookAndEachAllocation) {
  const bool isUsualRun = GTEST_FLAG_GET(random_seed) == 0;
  const int enough = isUsualRun ? 120 : INT_MAX;  // stops of one operator; then it is only run
  mostHalves_ = 24;
  Seed(3);
  std::map<std::string, int> stops;
  for (int i = 0; i < 2500 && !HasFailure(); ++i) {
    // Peek and the tries leave the random numbers as they were, so they and Choose below all
    // arrive at the same call. Only stops by memory count towards the limit.
    const std::string name = Peek().name;
    SCOPED_TRACE(std::to_string(i) + ": " + name);
    if (stops[name] < enough) {
      TryAll(Obstacle::hook, "InvNumber");
      stops[name] += TryAll(Obstacle::memory, "NoMemory");
    }
    history->LcOpen(model, kxFalse, 0);
    Accepts(Choose(), Dump(model));
    history->LcClose(model, nullptr);
  }
  if (HasFailure() || !isUsualRun) return;
  ExpectAllAccepted();
  for (const auto& [name, count] : stops) EXPECT_GT(count, 0) << name;
}

// In a trial, plain attributes are logged like the others.
TEST_F(RandomOperators, AreTakenBackFromATrialWithThePlainAttributesOfWhatDied) {
  kx_World->RegAttr(new kxAtInt("_#Plain"));
  mostHalves_ = 24;
  Seed(4);
  for (int i = 0; i < 600 && !HasFailure(); ++i) {
    const Call call = Peek();
    SCOPED_TRACE(std::to_string(i) + ": " + call.name);
    // The surroundings of each half are marked outside of any operation, so what the call kills
    // has a plain attribute that must come back with it.
    for (kxHalf* h : Halves()) MarkAround(h, 1, "_#Plain");
    const std::string before = Dump(model);
    history->LcOpen(model, kxTrue, 2);
    Raised(call.run);
    history->LcCancel(model);
    ExpectBack(call, before);

    history->LcOpen(model, kxFalse, 0);
    // The random numbers are still where Peek left them, so this is the same call. It is chosen
    // anew because the cancelling may have made its elements anew.
    Raised(Choose().run);
    history->LcClose(model, nullptr);
  }
}
