// Surface data that carries an exact surface of revolution, and surfaces that are recognised as one.
#include <gtest/gtest.h>

#include <functional>
#include <memory>

#include "basic/kxBasic.h"
#include "curve/kxCvLine.h"
#include "element/kxAtData.h"
#include "support/by_hand.h"
#include "support/curves.h"
#include "support/free_surfaces.h"
#include "support/maths.h"
#include "support/raised.h"
#include "support/surfaces.h"
#include "support/world.h"
#include "surface/kxSfRevol.h"
#include "surface/kxSurface.h"

using ByHand = kxTestAccess::ByHand;
using test::Jet;
using test::pi;
using test::PointOf;

namespace {

const kxVector o, x(1, 0, 0), y(0, 1, 0), z(0, 0, 1);
const double turn = 1.5;

// A piece of a cylinder, radius 2 and height 3, whose net misses it by a gap in x.
kxSurface Cylinder(kxPrmType along = kxPrmV, double gap = 0) {
  // Move shifts the net alone, because the record is attached afterwards. With a gap of 0.05 the
  // first control point lies at 2.05 * x, while the record still describes the cylinder about z
  // that starts at 2 * x.
  kxSurface surface = test::Revolved(test::LineProfile(2, 0, 2, 3), turn).Move(gap * x);
  if (along == kxPrmU) surface.RotPrm(3);
  // In order: kind and radius (2 for a cylinder, radius 2), origin, three axes, the angle with the
  // direction of the profile, an entry that a straight profile leaves empty, and the two ends of
  // the profile.
  const kxVector record[] = {{2, 2, 0}, o, x, y, z, {turn, double(along), 0}, {}, 2 * x, 2 * x + 3 * z};
  surface.SetCano(record, kxSfRevol::lineSize);
  return surface;
}

class RevolutionData : public WorldTest {};

}  // namespace

TEST_F(RevolutionData, FollowsAReflectingMatrix) {
  kxSurface surface = Cylinder();
  // The first axis is -x, so the frame is left-handed. A record has to have a right-handed frame,
  // so mapping its three axes would not be enough to follow this matrix.
  const kxMatrix mirrored(x + y, -x, y, z, 1e-6, 1e-9, kxPrjNone);
  EXPECT_TRUE(surface.Trans(mirrored).SfData()->TstRvl());
  EXPECT_TRUE(Near(PointOf(surface, 0.3, 0.8), PointOf(Cylinder(), 0.3, 0.8) * mirrored));
}

TEST_F(RevolutionData, LeavesItsSurfaceOrRefuses) {
  const kxSurface surface = Cylinder();
  kxSfData& data = *surface.SfData();
  for (double factor : {0.0, -1.0}) EXPECT_EQ(Raised([&] { data.Scale(o, factor); }), "Assert");
  EXPECT_TRUE(Near(data.CtlPnt()[0], 2 * x) && Near(PointOf(data, 0, 0), 2 * x));
  const kxPtr<kxAtData> damaged(new kxAtVector(kxSfData::rvldat));
  damaged->SetData(&x, 1);
  EXPECT_FALSE(data.SetRvl(damaged) || data.SetRvl(new kxAtVector(kxSfData::rvldat)));
  EXPECT_TRUE(data.TstRvl());

  data.SetAttr(Cylinder().Move(z).SfData()->GetRvl(), 0);  // another record holds at once
  // The net still starts at 2 * x, so the z in this point can come from the new record alone.
  EXPECT_TRUE(Near(PointOf(data, 0, 0), 2 * x + z));

  // A scaling matrix drops the record, flag and attribute together, where the reflection kept it.
  // The net goes on from its own place: 2 * x doubled is 4 * x, while the record would have given
  // 4 * x + 2 * z.
  data.Trans(kxMatrix().Scale(2));
  EXPECT_FALSE(data.TstRvl() || data.GetAttr(kxSfData::rvldat));
  EXPECT_TRUE(Near(PointOf(data, 0, 0), 4 * x));
  data.SetFlag(kxSfData::rvlbit);
  EXPECT_EQ(Raised([&] { PointOf(data, 0, 0); }), "Assert");
}

TEST_F(RevolutionData, AnswersWithItsOwnCurves) {
  for (const kxPrmType along : {kxPrmU, kxPrmV}) {
    const kxSurface surface = Cylinder(along);
    const kxSfData& patch = *surface.SfData();
    // Filled with the profile, the two circles and the base curve of the translation, in this
    // order. The queries hand over new curves, which the caller has to delete.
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
    // With kxPrmU the first circle is the one at height 3, so the direction is -3 * z there and 3
    // * z with kxPrmV. The difference of the starts covers both.
    EXPECT_TRUE(Near(curves[2]->StrPnt() - curves[1]->StrPnt(), direction));
    EXPECT_TRUE(Near(curves[3]->EndPnt(), curves[1]->EndPnt()));
    EXPECT_NEAR(direction.Length(), 3, 1e-12);
    for (kxCvData* curve : curves) delete curve;
  }
}

TEST_F(RevolutionData, IsoCurvesEndOnTheirCircles) {
  const struct {
    // The gap is the distance of the net from the record; left is what remains of it in the first
    // control point of the circle. A gap of 1e-7 stays, while 0.05 and -0.09 are closed by putting
    // the end on the circle, so 2.05 becomes 2.
    double gap, left;
  } cases[] = {{0, 0}, {1e-7, 1e-7}, {0.05, 0}, {-0.09, 0}};
  for (const auto& c : cases) {
    const kxCurve curve = Cylinder(kxPrmV, c.gap).IsoPrm(kxPrmV, 1);
    kxVector start;
    curve.PosDrv(0, &start, nullptr, nullptr);
    EXPECT_TRUE(curve.CvData()->TstCrc() && Near(start, 2 * x + 3 * z));
    EXPECT_TRUE(Near(curve.CtlPnt(0), (2 + c.left) * x + 3 * z)) << c.gap;
  }
  EXPECT_EQ(Raised([] { Cylinder(kxPrmV, 0.2).IsoPrm(kxPrmV, 1); }), "Assert");
  EXPECT_FALSE(Cylinder().IsoPrm(kxPrmU, 1).CvData()->TstCrc());
}

namespace {

// Free-form data that knows how it was turned, but carries no record.
struct Turned : test::Surface {
  using Profile = std::function<kxCvData*()>;
  // The formula has nothing in common with the profile, so a record that SetCano finds must come
  // from the answer of IsRevol and not from the points of the surface.
  explicit Turned(Profile profile)
      : Surface(
            [](Jet u, Jet v) {
              return test::Point{u, v, u * v};
            },
            {0, 0.5, 1}),  // of several pieces, so that a model takes it
        profile(std::move(profile)) {}

  // The tolerance is noted before the profile is looked at, so it can be read even after a
  // refusal. The outputs are written without a test for null: a caller has to pass them all, and
  // receives a newly made curve.
  kxBool IsRevol(kxCvData** curve, kxVector* origin, kxVector* dx, kxVector* dy, kxVector* dz, double* angle,
                 kxPrmType* along, double tolerance) const override {
    tol = tolerance;
    if (!profile) return kxFalse;
    *curve = profile();
    *origin = o, *dx = x, *dy = y, *dz = z, *angle = turn, *along = kxPrmV;
    return kxTrue;
  }
  kxBox BndBox(double tolerance) const override { return {{}, 4 * unit * z, kxSpModel, tolerance}; }
  Surface* Copy() const override { return new Turned(profile); }

  Profile profile;
  static inline double unit = 50, tol;
};

// Radius and height of both ends, in units. Turned::unit is read when the function runs, not when
// it is made, so one table of cases serves both builds.
Turned::Profile Line(double a0, double h0, double a1, double h1) {
  return [=] {
    return new kxCvLine(Turned::unit * (a0 * x + h0 * z), Turned::unit * (a1 * x + h1 * z), kxSpModel);
  };
}
// Angles count from x towards arcY. The vector normal % start points along the arc at its start:
// with arcY = z the normal is -y, and a start along x gives z.
Turned::Profile Arc(const kxVector& middle, double radius, double from, double to, const kxVector& arcY = z) {
  return [=] {
    const kxVector centre = Turned::unit * middle;
    const double r = Turned::unit * radius;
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

// A part of 200 mm, built in mm and in metres.
TEST_F(CanonicalTest, RecognisesSurfacesOfRevolution) {
  const double quarter = pi / 2;
  // The first number is the kind: 1 sphere, 2 cylinder, 3 cone, 4 torus. Lengths are in units.
  // From radius 2 to 2.3 over a height of 3 the slope is 0.1; from 2 to 2.000016 the result is a
  // cylinder of the mean radius 2.000008. Line(3, 4, -0.5, 1) ends behind the axis, so that end is
  // put at radius 0 and the slope becomes (0 - 3) / (1 - 4) = 1 instead of 3.5 / 3.
  const struct {
    Turned::Profile profile;
    kxVector
        form;  // what the record begins with, a cone's slope in place of its second radius; zero for none
  } cases[] = {
      {Line(2, 1, 2, 4), {2, 2, 0}},
      {Line(2, 1, 2.000016, 4), {2, 2.000008, 0}},
      {Line(2, 1, 2.006, 4), {3, 2, 0.002}},
      {Line(2, 1, 2.3, 4), {3, 2, 0.1}},
      {Line(0.0001, 1, 3, 4), {3, 0, 1}},  // an end near the axis or behind it is moved there
      {Line(0.0001, 1, 0.0001, 4), {}},    // and a line is no wall
      {Line(0.02, 1, 3.02, 4), {3, 0.02, 1}},
      {Line(3, 4, -0.5, 1), {3, 3, 1}},
      {Line(2, 1, 5, 1), {}},
      {Arc(o, 2, -quarter, quarter), {1, 2, 0}},
      {Arc(3 * z + 1e-5 * x, 2, 0, 1), {1, 2, 0}},
      {Arc(3 * z + 0.01 * x, 2, 0, 1), {4, 0.01, 2}},
      {Arc(3 * x + z, 1, 0, 2 * pi), {4, 3, 1}},
      {Arc(3 * x + z + 1e-5 * y, 1, 0, 5), {4, 3, 1}},
      {Arc(3 * x + z, 1, 0, 1, y), {}},  // its plane misses the axis
      {Arc(3 * x + 0.1 * y, 1, 0, 5), {}},
      {Arc(3 * x, 1e-5, 0, 5), {}},
      {Arc(3 * x, 1, 0, 5e-5), {}},
      {[] {
         return test::NewBezier({x, 2 * x + z, x + 2 * z, 2 * x + 3 * z});
       },
       {}},
      {nullptr, {}},
  };
  const struct {
    double unit, least, most;  // the limits of the tolerance
  } builds[] = {{50, 0.01, 0.1}, {0.05, 0.0002, 0.001}};
  for (const auto& build : builds) {
    Turned::unit = build.unit;
    for (const auto& c : cases) {
      SCOPED_TRACE(testing::Message() << "case " << &c - cases << ", unit " << build.unit);
      kxSurface surface(new Turned(c.profile));
      const bool isExact = !c.form.IsZero(0);
      ASSERT_EQ(surface.SetCano(0.05) != 0, isExact);
      kxVector record[kxSfRevol::arcSize];
      int n = 0;
      ASSERT_EQ(surface.IsCano(record, &n, kxTrue) != 0, isExact);
      if (!isExact) continue;
      const bool isCone = c.form.X() == 3;
      const double first = build.unit * c.form.Y();
      // The third number of a cone is its radius at a height of 1 above the start, so the slope is
      // added without the unit: the cone from 2 to 2.3 gives 100 and 100.1 at unit 50.
      EXPECT_TRUE(
          Near(record[0], {c.form.X(), first, isCone ? first + c.form.Z() : build.unit * c.form.Z()}, 1e-9));
      EXPECT_EQ(n, c.form.X() == 2 || isCone ? 9 : 12);

      // A surface that has its record keeps it.
      EXPECT_TRUE(surface.SetCano(0.05) && surface.IsCano(nullptr, nullptr, kxFalse));
      surface.ClrCano();
      surface.ClrCano();
      EXPECT_FALSE(surface.IsCano(nullptr, nullptr, kxFalse));
      EXPECT_TRUE(surface.SetCano(record, n));
      EXPECT_EQ(Raised([&] { surface.SetCano(record, n - 1); }), "Assert");
      EXPECT_TRUE(surface.IsCano(nullptr, nullptr, kxTrue));
    }
    const double between = (build.least + build.most) / 2;
    // A tolerance beyond a limit is replaced by that limit: at unit 50, 0.5 becomes 0.1 and 0
    // becomes 0.01, while 0.055 passes unchanged.
    for (const auto& [asked, used] :
         {std::pair(0.5, build.most), std::pair(0.0, build.least), std::pair(between, between)}) {
      kxSurface(new Turned(nullptr)).SetCano(asked);
      EXPECT_EQ(Turned::tol, used);
    }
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
  // Asked of one face, but both must end with the same new data. Their normals stay opposite, and
  // the surface outside the model, from which they were covered, gets no record.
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
