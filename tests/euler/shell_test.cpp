// The operators on whole shells and on groups.
#include "element/kxAtNames.h"
#include "scene.h"

namespace {

class Shells : public EulerTest {
 protected:
  // A square with a curved edge, and one surface on both sides.
  kxShell* Leaf(const kxCurve& curve, const kxSurface& surface) {
    kxHalf* const h = Square();
    euler->Xcv(h->HfEd(), curve);
    euler->Tsf(FaceOf(h), surface);
    euler->Tsf(FaceOf(h->MateHf()), surface.RevNorm());
    return ShellOf(h);
  }

  // A point of each vertex, edge and face.
  static std::vector<kxVector> Samples(const kxShell* s) {
    std::vector<kxVector> samples;
    for (const kxVertex* v : kxRing::All(s->TopVx())) samples.push_back(v->VxPt()->PosPrm());
    for (const kxEdge* e : kxRing::All(s->TopEd())) samples.push_back(On(*e->EdCv(), 0.5));
    for (const kxFace* f : kxRing::All(s->TopFc())) f->FcSf()->PosDrv(0.3, 0.6, &samples.emplace_back());
    return samples;
  }
};

using Groups = EulerTest;

std::vector<kxGroup*> Children(const kxGroup* g) {
  const kxArray<kxGroup*> children = g->AllChGrp();
  return {children.begin(), children.end()};
}

}  // namespace

TEST_F(Shells, ATransformMovesNothingButItsShell) {
  const kxVector o(1, 2, 3), z(0, 0, 1);
  const kxMatrix shear = kxMatrix({}, {2, 0, 0}, {1, 1, 0}, z, 1e-6, 1e-9, kxPrjNone).Move(o);
  const struct {
    std::string name;
    std::function<void(kxShell*)> run;
    std::function<kxVector(kxVector)> image;
  } cases[] = {{"MvShl", [&](kxShell* s) { euler->MvShl(s, o); }, [&](kxVector p) { return p + o; }},
               {"RotShl", [&](kxShell* s) { euler->RotShl(s, o, z, 1.5707963267948966); },
                [](kxVector p) { return kxVector(3 - p.Y(), 1 + p.X(), p.Z()); }},
               {"SclShl", [&](kxShell* s) { euler->SclShl(s, o, 2); }, [&](kxVector p) { return 2 * p - o; }},
               {"MirShl", [&](kxShell* s) { euler->MirShl(s, o, z); },
                [](kxVector p) { return kxVector(p.X(), p.Y(), 6 - p.Z()); }},
               {"TrsShl", [&](kxShell* s) { euler->TrsShl(s, shear); },
                [&](kxVector p) { return kxVector(2 * p.X() + p.Y(), p.Y(), p.Z()) + o; }}};

  const kxCurve curve = Bezier({}, {4, 0, 0});
  const kxVector onCurve = On(curve, 0.5);
  kxShell* const source = Leaf(curve, Hill());
  const std::vector<kxVector> before = Samples(source);
  for (const auto& [name, run, image] : cases) {
    SCOPED_TRACE(name);
    kxShell* const copy = euler->CpyShl(source);
    const kxBool wasReversed = copy->TopSf()->TstNorm();
    Calls();
    run(copy);
    EXPECT_EQ(Calls(), Spy::Call(("Pre" + name).c_str(), copy) + Spy::Call(("Post" + name).c_str(), copy));
    const std::vector<kxVector> moved = Samples(copy), kept = Samples(source);
    for (std::size_t i = 0; i < before.size(); ++i)
      EXPECT_TRUE(Near(moved[i], image(before[i])) && Near(kept[i], before[i], 0)) << i;
    EXPECT_EQ(copy->TopSf()->SfData(), copy->EndSf()->SfData());
    EXPECT_NE(copy->TopSf()->TstNorm(), copy->EndSf()->TstNorm());
    EXPECT_EQ(copy->TopSf()->TstNorm() != wasReversed, name == "MirShl");
    EXPECT_EQ(model->IsValid(), kxStatOk);
  }

  // What the host holds stays, too; and geometry that nobody shares is not copied.
  const kxPoint held = *source->TopPt();
  euler->MvShl(source, o);
  EXPECT_TRUE(Near(held.PosPrm(), before[0], 0) && Near(On(curve, 0.5), onCurve, 0));
  const int dataIDs = model->MaxPdID() + model->MaxCdID() + model->MaxSdID();
  euler->MvShl(source, o);
  EXPECT_EQ(model->MaxPdID() + model->MaxCdID() + model->MaxSdID(), dataIDs);
}

TEST_F(Shells, OnlyARigidMatrixKeepsExactShapes) {
  const double quarter = 1.5707963267948966;
  const kxSurface cylinder = kxSurface().Revol(kxCurve().Line({1, 0, 0}, {1, 0, 3}, 0.0), {}, {0, 0, 1},
                                               kxDoubleAry(&quarter, 1, 0), 1e-3);
  kxShell* const source = Leaf(HalfCircle({}, {4, 0, 0}), cylinder);
  ASSERT_TRUE(source->TopSf()->SetCano(0.01));
  const int id = euler->CpyShl(source)->ElID();
  const auto exactShapes = [](const kxShell* s) {
    int count = 0;
    for (const kxEdge* e : kxRing::All(s->TopEd())) count += e->EdCv()->IsCano(nullptr, nullptr, kxTrue);
    for (const kxFace* f : kxRing::All(s->TopFc())) count += f->FcSf()->IsCano(nullptr, nullptr, kxTrue);
    return count;
  };
  const kxMatrix turn = kxMatrix().Rotate({1, 0, 0}, 1), mirror = kxMatrix().Scale(-1, 1, 1);
  for (const kxMatrix& m :
       {turn, mirror * turn * mirror, kxMatrix().Scale(25.4) * turn * kxMatrix().Scale(1 / 25.4)}) {
    euler->TrsShl(model->FindShl(id), m);
    EXPECT_EQ(exactShapes(model->FindShl(id)), 3);
  }

  kxMatrix inFloats = kxMatrix().Rotate({0.6, 0, 0.8}, 1);  // and still called rigid
  for (int i = 0; i < 9; ++i) inFloats.M_(i / 3, i % 3) = static_cast<float>(inFloats.M(i / 3, i % 3));
  for (const kxMatrix& m : {kxMatrix().Scale(2), inFloats}) {
    kxShell* const copy = euler->CpyShl(source);
    history->LcClose(model, nullptr);
    history->LcOpen(model, kxFalse, 0);
    euler->TrsShl(copy, m);
    history->LcClose(model, nullptr);
    EXPECT_TRUE(exactShapes(copy) == 0 && exactShapes(source) == 3);
    history->LcUndo(model);
    EXPECT_EQ(exactShapes(copy), 3);
    history->LcOpen(model, kxFalse, 0);
  }

  kxShell* const last = model->FindShl(id);
  kx_World->Basic()->TrsShl(last, inFloats);
  EXPECT_EQ(exactShapes(last), 0);
}

TEST_F(Shells, ALongCylinderStaysExactUnderAMatrixThatIsNearlyRigid) {
  const double quarter = 1.5707963267948966;
  kxShell* const s =
      Leaf(Bezier({}, {4, 0, 0}), kxSurface().Revol(kxCurve().Line({1, 0, 0}, {1, 0, 1e5}, 0.0), {},
                                                    {0, 0, 1}, kxDoubleAry(&quarter, 1, 0), 1e-3));
  ASSERT_TRUE(s->TopSf()->SetCano(0.01));
  kxMatrix m;
  m.M_(2, 0) = m.M_(2, 1) = 5e-10;  // as a rotation of nine digits may be
  euler->TrsShl(s, m);
  EXPECT_TRUE(s->TopSf()->IsCano(nullptr, nullptr, kxTrue));
}

// Four edges share a curve, which just meets their vertices. Only the last two end in the same place.
TEST_F(Shells, EdgesThatShareACurveKeepItOnTheirVerticesAtAnyScale) {
  const std::function<void(kxShell*)> scales[] = {
      [&](kxShell* s) { euler->SclShl(s, {}, 32); },
      [&](kxShell* s) { euler->SclShl(s, {}, 1.0 / 32); },  // its undo enlarges
      [&](kxShell* s) { euler->TrsShl(s, kxMatrix().Scale(2, 32, 1)); },
      [&](kxShell* s) { euler->TrsShl(s, kxMatrix().Scale(1, 0.5, 1)); }};
  for (const auto& scale : scales) {
    SCOPED_TRACE(&scale - scales);
    kxHalf* const start = Dot({});
    const kxCurve* const curve = Draw(start, {4, 7e-7, 0}, Bezier({}, {4, 0, 0}))->HfEd()->EdCv();
    const auto share = [&](double y) { return Draw(start, {4, y, 0}, *curve)->HfEd(); };
    share(0);
    kxEdge *const third = share(-7e-7), *const fourth = share(-7e-7);
    euler->XchgHf(fourth);
    Step([&] { scale(ShellOf(start)); });
    EXPECT_EQ(third->EdCv()->CvData(), fourth->EdCv()->CvData());
  }
}

TEST_F(Shells, AShearThatLengthensNoAxisKeepsCurvesOnTheirVertices) {
  kxHalf* const start = Dot({});
  Draw(start, {4 + 6.5e-7, 6.5e-7, 0}, Bezier({}, {4, 0, 0}));
  const kxMatrix shear({}, {1, 0, 0}, {0.8, 0.6, 0}, {0, 0, 1}, 1e-6, 1e-9, kxPrjNone);
  Step([&] { euler->TrsShl(ShellOf(start), shear); });
}

TEST_F(Shells, ACopyComesLastInTheSameGroup) {
  kxPoint point = Point({});
  kxShell *const first = ShellOf(euler->Mcss(kxCsBezier, &point)), *const second = ShellOf(Box());
  euler->AddShl(euler->GenGrp(), first, nullptr);
  Calls();
  kxShell* const copy = euler->CpyShl(first);
  EXPECT_EQ(Calls(), "PreCpyShl(1) PostCpyShl(1,3) ");
  EXPECT_TRUE(model->TopShl() == first && first->NextShl() == second && model->EndShl() == copy);
  EXPECT_TRUE(copy->ShlGrp() == first->ShlGrp() && copy->ShlCs()->CsType() == kxCsBezier);
  euler->DelShl(first);
  EXPECT_EQ(Calls(), "PreDelShl(1) ");
  EXPECT_EQ(model->TopShl(), second);
}

TEST_F(Groups, KeepTheirOrder) {
  kxGrpOp* const op = kx_World->GrpOp();
  kxGroup *const top = op->GenGrp(), *const a = op->GenGrp(), *const b = op->GenGrp(),
                 *const c = op->GenGrp();
  EXPECT_TRUE(model->TopGrp() == top && top->NextGrp() == a && model->EndGrp() == c);
  op->AddGrp(top, a, nullptr);
  op->AddGrp(top, c, nullptr);
  Calls();
  op->AddGrp(top, b, c);
  EXPECT_EQ(op->RelGrp(top, a), b);
  EXPECT_EQ(Calls(), "PreAddGrp(1,3,4) PostAddGrp(1,3,4) PreRelGrp(1,2,3) PostRelGrp(1,2,3) ");
  op->AddGrp(top, a, b);
  EXPECT_EQ(Children(top), (std::vector{a, b, c}));
  EXPECT_EQ(op->RelGrp(top, c), nullptr);

  kxShell *const first = ShellOf(Dot({})), *const second = ShellOf(Dot({}));
  op->AddShl(a, second, nullptr);
  Calls();
  op->AddShl(a, first, second);
  EXPECT_EQ(op->RelShl(a, first), second);
  op->TrsGrp(a, kxMatrix());
  EXPECT_EQ(
      Calls(),
      "PreAddShl(2,1,2) PostAddShl(2,1,2) PreRelShl(2,1,2) PostRelShl(2,1,2) PreTrsGrp(2) PostTrsGrp(2) ");
  EXPECT_EQ(a->MatCP(), nullptr);
  op->TrsGrp(a, kxMatrix().Move({1, 2, 3}));
  EXPECT_TRUE(Near(kxVector() * *a->MatCP(), {1, 2, 3}));

  op->AddGrp(a, c, nullptr);
  EXPECT_EQ(Refusal([&] { op->DelGrp(a, kxTrue); }), "NoModule");
  op->DelGrp(a, kxFalse);
  EXPECT_TRUE(Children(top) == std::vector{b} && !c->HasPrGrp(nullptr) && !second->ShlGrp());
  EXPECT_EQ(model->TopGrp(), top);
  op->DelGrp(top, kxFalse);
  EXPECT_EQ(model->TopGrp(), b);
}

TEST_F(Groups, RefuseCyclesAndStrangers) {
  kxGroup *const a = euler->GenGrp(), *const b = euler->GenGrp(), *const c = euler->GenGrp(),
                 *const d = euler->GenGrp();
  kxShell *const inA = ShellOf(Dot({})), *const loose = ShellOf(Dot({}));
  euler->AddGrp(a, b, nullptr);
  euler->AddGrp(b, c, nullptr);
  euler->AddGrp(c, d, nullptr);
  euler->AddGrp(a, d, nullptr);  // two ways down are no cycle
  euler->AddShl(a, inA, nullptr);
  NewModel(kxMdlPlain);
  kxGroup* const foreign = euler->GenGrp();
  euler->ChgMdl(model);

  const std::function<void()> calls[] = {[&] { euler->AddGrp(a, a, nullptr); },
                                         [&] { euler->AddGrp(a, b, nullptr); },
                                         [&] { euler->AddGrp(b, a, nullptr); },
                                         [&] { euler->AddGrp(c, a, nullptr); },
                                         [&] { euler->AddGrp(d, b, nullptr); },
                                         [&] { euler->AddGrp(a, c, c); },
                                         [&] { euler->AddGrp(a, foreign, nullptr); },
                                         [&] { euler->RelGrp(a, c); },
                                         [&] { euler->DelGrp(a); },
                                         [&] { euler->DelGrp(d); },
                                         [&] { euler->DelGrp(foreign); },
                                         [&] { euler->AddShl(b, inA, nullptr); },
                                         [&] { euler->AddShl(b, loose, inA); },
                                         [&] { euler->RelShl(b, inA); }};
  for (const auto& call : calls) EXPECT_EQ(Refusal(call), "InvEuler") << &call - calls;

  euler->AddGrp(c, a, reinterpret_cast<kxGroup*>(~std::uintptr_t{0}));  // on trust
  EXPECT_EQ(model->GrpValid(), kxStatInvalid);
  euler->RelGrp(c, a);
}

TEST_F(Groups, HaveTheTypeOfTheirPlace) {
  const auto group = [&](bool hasShell, std::initializer_list<kxGroup*> children) {
    kxGroup* const g = euler->GenGrp();
    if (hasShell) euler->AddShl(g, ShellOf(Dot({})), nullptr);
    for (kxGroup* child : children) euler->AddGrp(g, child, nullptr);
    return g;
  };
  kxGroup* const axes = group(false, {});
  kx_World->RegAttr(new kxAtInt(KX_ATNM_G_AXSDRW));
  Mark(axes, 1, KX_ATNM_G_AXSDRW);
  kxGroup *const leaf = group(true, {axes}), *const part = group(false, {leaf, axes}),
                 *const both = group(true, {leaf});
  const std::pair<kxGroup*, int> cases[] = {{leaf, 4},
                                            {part, 3},
                                            {group(false, {}), 3},
                                            {group(false, {part, both}), 1},
                                            {group(false, {part, leaf}), 0},
                                            {both, 0},
                                            {group(true, {}), 0}};
  for (const auto& [g, type] : cases) EXPECT_EQ(kx_World->GrpOp()->GrpType(g), type) << g->ElID();
}
