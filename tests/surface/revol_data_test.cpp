// Surface data that carries an exact surface of revolution, and surfaces that are recognised as one.
#include <gtest/gtest.h>

#include <functional>
#include <memory>

#include "basic/kxBasic.h"
#include "curve/kxCvLine.h"
#include "element/kxAtData.h"
#include "support/by_hand.h"
#include "support/curves.h"
#include "support/maths.h"
#include "support/raised.h"
#include "support/surfaces.h"
#include "support/world.h"
#include "surface/kxSfRevol.h"
#include "surface/kxSurface.h"

using ByHand = kxTestAccess::ByHand;
using test::Jet;
using test::pi;

namespace {

const kxVector o, x(1, 0, 0), y(0, 1, 0), z(0, 0, 1);
const double turn = 1.5;

// A piece of a cylinder, radius 2 and height 3, as a free-form kind would store it.
struct Patch : test::Surface {
  explicit Patch(kxPrmType along = kxPrmV)
      : Surface([=](Jet u, Jet v) {
          const Jet t = turn * (along == kxPrmV ? u : v), s = along == kxPrmV ? v : 1 - u;
          return test::Point{2 * Cos(t), 2 * Sin(t), 3 * s};
        }) {
    const kxVector record[] = {{2, 2, 0}, o, x, y, z, {turn, double(along), 0}, {}, 2 * x, 2 * x + 3 * z};
    const kxPtr<kxAtData> attribute(new kxAtVector(rvldat));
    attribute->SetData(record, kxSfRevol::lineSize);
    kxAssert(SetRvl(attribute));
  }

  kxVector Stored(double u, double v) const {  // in its own form
    kxVector p;
    Surface::PosDrv(u, v, &p);
    return p;
  }

  kxBool PosDrv(double u, double v, kxVector* pos, kxVector* du = nullptr, kxVector* dv = nullptr,
                kxVector* normal = nullptr, kxVector* duu = nullptr, kxVector* duv = nullptr,
                kxVector* dvu = nullptr, kxVector* dvv = nullptr, kxVector* normalDu = nullptr,
                kxVector* normalDv = nullptr) const override {
    return TstRvl() ? RevolPosDrv(u, v, pos, du, dv, normal, duu, duv, dvu, dvv, normalDu, normalDv)
                    : Surface::PosDrv(u, v, pos, du, dv, normal, duu, duv, dvu, dvv, normalDu, normalDv);
  }
  kxBool ProjPnt(const kxVector& point, kxVector* foot, double* u, double* v, double* dist, kxBool inside,
                 double maxDist, kxBool useStart, double uStart, double vStart) const override {
    return RevolProjPnt(point, foot, u, v, dist, inside, maxDist, useStart, uStart, vStart);
  }
  kxBool IsRevol(kxCvData** profile, kxVector* origin, kxVector* x, kxVector* y, kxVector* z, double* angle,
                 kxPrmType* along, double tol) const override {
    return RevolIsRevol(profile, origin, x, y, z, angle, along, tol);
  }
  kxBool IsRuled(kxCvData** first, kxCvData** second, kxPrmType* along, double tol) const override {
    return RevolIsRuled(first, second, along, tol);
  }
  kxBool IsTabul(kxCvData** profile, kxVector* direction, kxPrmType* along, double tol) const override {
    return RevolIsTabul(profile, direction, along, tol);
  }
  kxCvData* IsoPrm(kxPrmType type, double value) const override {
    const auto at = [=, this](double t) { return type == kxPrmU ? Stored(value, t) : Stored(t, value); };
    const auto speed = [=](double t) { return (at(t + 1e-6) - at(t - 1e-6)) / 2e-6; };
    std::unique_ptr<kxCvData> curve(new kxCvCompo(test::Follow(4, at, speed)));
    if (gap != 0) curve->AdjPnt(kxPrmStart, curve->StrPnt() + gap * x, kxCntNone, kxTrue);
    RevolIsoPrm(type, value, curve.get());
    return curve.release();
  }
  Surface* Copy() const override {
    std::unique_ptr<Patch> copy(new Patch);
    copy->SetRvl(nullptr);
    RevolCopy(copy.get());
    return copy.release();
  }

  Surface& Move(const kxVector& d) override { return RevolMove(d), Surface::Move(d); }
  Surface& Rotate(const kxVector& point, const kxVector& axis, double angle) override {
    return RevolRotate(point, axis, angle), Surface::Rotate(point, axis, angle);
  }
  Surface& Scale(const kxVector& centre, double factor) override {
    return RevolScale(centre, factor), Surface::Scale(centre, factor);
  }
  Surface& Mirror(const kxVector& point, const kxVector& normal) override {
    return RevolMirror(point, normal), Surface::Mirror(point, normal);
  }
  Surface& Trans(const kxMatrix& m) override { return RevolTrans(m), Surface::Trans(m); }
  Surface& Reverse() override { return RevolReverse(), Surface::Reverse(); }
  Surface& RotPrm(int code) override { return RevolRotPrm(code), Surface::RotPrm(code); }

  double gap = 0;  // by which the free-form iso-curves miss their start
};

}  // namespace

TEST(RevolutionData, FollowsEveryChangeOfItsSurface) {
  const kxVector centre(1, 1, 0), axis = kxVector(1, 2, 3) / std::sqrt(14.0);
  const kxMatrix mirrored(centre, -x, y, z, 1e-6, 1e-9, kxPrjNone);
  const std::function<void(Patch&)> changes[] = {
      [](Patch&) {},
      [&](Patch& p) { p.Move(axis); },
      [&](Patch& p) { p.Rotate(centre, axis, 2); },
      [&](Patch& p) { p.Scale(centre, 2); },
      [&](Patch& p) { p.Mirror(centre, axis); },
      [&](Patch& p) { p.Trans(kxMatrix().Rotate(axis, 1).Move(centre)); },
      [&](Patch& p) { p.Trans(mirrored); },
      [](Patch& p) { p.Reverse(); },
      [](Patch& p) { p.RotPrm(1); },
      [](Patch& p) { p.RotPrm(2); },
      [](Patch& p) { p.RotPrm(3); },
  };
  for (const auto& change : changes) {
    for (const kxPrmType along : {kxPrmU, kxPrmV}) {
      Patch patch(along);
      change(patch);
      EXPECT_TRUE(patch.TstRvl());
      EXPECT_EQ(patch.IsValid(), kxStatOk);
      const std::unique_ptr<test::Surface> copy(patch.Copy());
      for (double u : {0.0, 0.3, 1.0}) {
        for (double v : {0.0, 0.8, 1.0}) {
          EXPECT_TRUE(Near(patch.At(u, v), patch.Stored(u, v))) << &change - changes;
          EXPECT_TRUE(Near(copy->At(u, v), patch.At(u, v), 0));
        }
      }
    }
  }
}

TEST(RevolutionData, LeavesItsSurfaceOrRefuses) {
  Patch patch;
  for (double factor : {0.0, -1.0}) EXPECT_EQ(Raised([&] { patch.Scale(o, factor); }), "Assert");
  EXPECT_TRUE(Near(patch.Stored(0, 0), 2 * x) && Near(patch.At(0, 0), 2 * x));
  const kxPtr<kxAtData> damaged(new kxAtVector(kxSfData::rvldat));
  damaged->SetData(&x, 1);
  EXPECT_FALSE(patch.SetRvl(damaged) || patch.SetRvl(new kxAtVector(kxSfData::rvldat)));
  EXPECT_TRUE(patch.TstRvl());

  patch.Trans(kxMatrix().Scale(2));
  EXPECT_FALSE(patch.TstRvl() || patch.GetAttr(kxSfData::rvldat));
  EXPECT_TRUE(Near(patch.At(0, 0), 4 * x));
  EXPECT_EQ(Raised([&] { patch.Move(x); }), "Assert");
  patch.SetFlag(kxSfData::rvlbit);
  EXPECT_EQ(Raised([&] { patch.At(0, 0); }), "Assert");
}

TEST(RevolutionData, AnswersWithItsOwnCurves) {
  for (const kxPrmType along : {kxPrmU, kxPrmV}) {
    const Patch patch(along);
    kxCvData* curves[4];
    kxVector direction;
    double angle = 0;
    EXPECT_TRUE(patch.IsRevol(&curves[0], nullptr, nullptr, nullptr, nullptr, &angle, nullptr, 0));
    EXPECT_TRUE(patch.IsRuled(&curves[1], &curves[2], nullptr, 0));
    EXPECT_TRUE(patch.IsTabul(&curves[3], &direction, nullptr, 0));
    EXPECT_TRUE(patch.IsRuled(nullptr, nullptr, nullptr, 0) && patch.IsTabul(nullptr, nullptr, nullptr, 0));
    EXPECT_EQ(angle, turn);
    EXPECT_FALSE(curves[0]->TstCrc());
    EXPECT_TRUE(Near(curves[0]->StrPnt(), 2 * x) && Near(curves[0]->EndPnt(), 2 * x + 3 * z));

    // Circles at both ends, and the direction from one to the other.
    EXPECT_TRUE(curves[1]->TstCrc() && curves[2]->TstCrc());
    EXPECT_TRUE(Near(curves[2]->StrPnt() - curves[1]->StrPnt(), direction));
    EXPECT_TRUE(Near(curves[3]->EndPnt(), curves[1]->EndPnt()));
    EXPECT_NEAR(direction.Length(), 3, 1e-12);
    for (kxCvData* curve : curves) delete curve;
  }
}

TEST(RevolutionData, IsoCurvesEndOnTheirCircles) {
  const struct {
    double gap, left;
  } cases[] = {{0, 0}, {1e-7, 1e-7}, {0.05, 0}, {-0.09, 0}};
  Patch patch;
  for (const auto& c : cases) {
    patch.gap = c.gap;
    const std::unique_ptr<kxCvData> curve(patch.IsoPrm(kxPrmV, 1));
    EXPECT_TRUE(curve->TstCrc() && Near(test::PointAt(*curve, 0), 2 * x + 3 * z));
    curve->SetCrc(nullptr);
    EXPECT_TRUE(Near(curve->StrPnt(), (2 + c.left) * x + 3 * z)) << c.gap;
  }
  patch.gap = 0.2;
  EXPECT_EQ(Raised([&] { patch.IsoPrm(kxPrmV, 1); }), "Assert");
  const std::unique_ptr<kxCvData> ruling(patch.IsoPrm(kxPrmU, 1));
  EXPECT_FALSE(ruling->TstCrc());
}

namespace {

// Free-form data that knows how it was turned, but carries no record.
struct Turned : test::Surface {
  using Profile = std::function<kxCvData*()>;
  explicit Turned(Profile profile)
      : Surface(
            [](Jet u, Jet v) {
              return test::Point{u, v, u * v};
            },
            {0, 0.5, 1}),  // of several pieces, so that a model takes it
        profile(std::move(profile)) {}

  kxBool IsRevol(kxCvData** curve, kxVector* origin, kxVector* dx, kxVector* dy, kxVector* dz, double* angle,
                 kxPrmType* along, double tolerance) const override {
    tol = tolerance;
    if (!profile) return kxFalse;
    *curve = profile();
    *origin = o, *dx = x, *dy = y, *dz = z, *angle = turn, *along = kxPrmV;
    return kxTrue;
  }
  Surface* Copy() const override { return new Turned(profile); }

  Profile profile;
  static inline double tol;
};

Turned::Profile Line(double a0, double h0, double a1, double h1) {
  return [=] { return new kxCvLine(a0 * x + h0 * z, a1 * x + h1 * z, kxSpModel); };
}
Turned::Profile Arc(const kxVector& centre, double r, double from, double to, const kxVector& arcY = z) {
  return [=] {
    const kxVector normal = x % arcY, start = std::cos(from) * x + std::sin(from) * arcY;
    const kxVector first = centre + r * start, last = centre + r * (std::cos(to) * x + std::sin(to) * arcY);
    kxCvData* const curve = test::NewBezier({first, first, last, last});  // the circle speaks for it
    const kxVector circle[] = {{1, r, 0}, centre, start, normal % start, normal, {to - from, 0, 0}};
    const kxPtr<kxAtData> attribute(new kxAtVector(kxCvData::crcdat));
    attribute->SetData(circle, 6);
    kxAssert(curve->SetCrc(attribute));
    return curve;
  };
}

class CanonicalTest : public WorldTest {};

}  // namespace

TEST_F(CanonicalTest, RecognisesSurfacesOfRevolution) {
  const double quarter = pi / 2;
  const struct {
    Turned::Profile profile;
    kxVector form;  // what the record begins with; zero for none
  } cases[] = {
      {Line(2, 1, 2, 4), {2, 2, 0}},
      {Line(2, 1, 2.0008, 4), {2, 2.0004, 0}},
      {Line(2, 1, 2.3, 4), {3, 2, 2.1}},
      {Line(0.005, 1, 3, 4), {3, 0, 1}},  // an end near the axis or behind it is moved there
      {Line(3, 4, -0.5, 1), {3, 3, 4}},
      {Line(2, 1, 5, 1), {}},
      {Arc(o, 2, -quarter, quarter), {1, 2, 0}},
      {Arc(3 * z + 0.0005 * x, 2, 0, 1), {1, 2, 0}},
      {Arc(3 * x + z, 1, 0, 2 * pi), {4, 3, 1}},
      {Arc(3 * x + z + 0.0005 * y, 1, 0, 5), {4, 3, 1}},
      {Arc(3 * x + z, 1, 0, 1, y), {}},  // its plane misses the axis
      {Arc(3 * x + 0.1 * y, 1, 0, 5), {}},
      {Arc(3 * x, 0.0005, 0, 5), {}},
      {Arc(3 * x, 1, 0, 5e-5), {}},
      {[] {
         return test::NewBezier({x, 2 * x + z, x + 2 * z, 2 * x + 3 * z});
       },
       {}},
      {nullptr, {}},
  };
  for (const auto& c : cases) {
    kxSurface surface(new Turned(c.profile));
    const bool isExact = !c.form.IsZero(0);
    ASSERT_EQ(surface.SetCano(0.05) != 0, isExact) << &c - cases;
    kxVector record[kxSfRevol::arcSize];
    int n = 0;
    ASSERT_EQ(surface.IsCano(record, &n, kxTrue) != 0, isExact) << &c - cases;
    if (!isExact) continue;
    EXPECT_TRUE(Near(record[0], c.form, 1e-9)) << &c - cases;
    EXPECT_EQ(n, c.form.X() == 2 || c.form.X() == 3 ? 9 : 12);

    // A surface that has its record keeps it.
    EXPECT_TRUE(surface.SetCano(0.05) && surface.IsCano(nullptr, nullptr, kxFalse));
    surface.ClrCano();
    surface.ClrCano();
    EXPECT_FALSE(surface.IsCano(nullptr, nullptr, kxFalse));
    EXPECT_TRUE(surface.SetCano(record, n));
    EXPECT_EQ(Raised([&] { surface.SetCano(record, n - 1); }), "Assert");
    EXPECT_TRUE(surface.IsCano(nullptr, nullptr, kxTrue));
  }
  for (const auto& [asked, used] : {std::pair(0.5, 0.1), std::pair(0.001, 0.01), std::pair(0.02, 0.02)}) {
    kxSurface(new Turned(nullptr)).SetCano(asked);
    EXPECT_EQ(Turned::tol, used);
  }
  EXPECT_FALSE(kxSurface().SetCano(0.05) || kxSurface().SetCano(nullptr, 0));
}

using FaceShapeTest = WorldTest;

// The data of a model is replaced, not changed, for all its faces.
TEST_F(FaceShapeTest, ExactSurfacesOfAModel) {
  kxModel* const model = ByHand::Model();
  kx_World->Basic()->ChgMdl(model);
  kxFace* const first = ByHand::Lamina(model, {o, x, y})->TopFc();
  kxFace* const second = first->NextFc();
  const kxSurface free(new Turned(Line(2, 0, 2, 3)));
  ByHand::Give<kxSfSet>(first->FcShl(), kxSsAll);
  ByHand::Cover(first, free);
  ByHand::Cover(second, free.RevNorm());
  EXPECT_TRUE(first->FcSf()->SetCano(0.05));
  EXPECT_FALSE(free.IsCano(nullptr, nullptr, kxTrue));
  EXPECT_EQ(first->FcSf()->SfData(), second->FcSf()->SfData());
  EXPECT_TRUE(first->FcSf()->IsCano(nullptr, nullptr, kxTrue));
  EXPECT_TRUE(!first->FcSf()->TstNorm() && second->FcSf()->TstNorm());
  EXPECT_EQ(second->FcSf()->IsValid(), kxStatOk);

  // A free surface over the model's data gets data of its own.
  kxSurface copy = *first->FcSf();
  copy.ClrCano();
  EXPECT_FALSE(copy.IsCano(nullptr, nullptr, kxTrue));
  EXPECT_TRUE(first->FcSf()->IsCano(nullptr, nullptr, kxTrue));
  first->FcSf()->ClrCano();
  EXPECT_FALSE(second->FcSf()->IsCano(nullptr, nullptr, kxTrue));
  ByHand::Delete(model);
}
