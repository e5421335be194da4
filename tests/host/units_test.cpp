// The same part in millimetres and in metres: what a host draws, measures, saves and reads of it is the same.
#include <optional>

#include "../../examples/part.h"
#include "host/NIMOKBModel.h"
#include "support/draw.h"
#include "support/scratch_folder.h"
#include "support/solids.h"
#include "support/world.h"

namespace {

using namespace test;

// A block with a cushion at its front, a fillet at one edge and four round pockets in its top. All in
// millimetres.
constexpr double length = 60, width = 30, height = 20, rise = 0.5, fillet = 1;
constexpr kxVector xAxis(1, 0, 0), yAxis(0, 1, 0), zAxis(0, 0, 1);

struct Pocket {
  double x, y;
  double squeeze;                                  // of its circles, in y
  std::vector<std::pair<double, double>> profile;  // radius and depth

  double Volume() const {
    double sum = 0;
    for (std::size_t i = 1; i < profile.size(); ++i) {
      const auto [r, top] = profile[i - 1];
      const auto [s, bottom] = profile[i];
      // A slice between two radii is a frustum. For the first pocket r = s = 6 over a depth of 5
      // gives 5 * 108 / 3 = 180, and the squeeze of 0.5 makes it 90 pi.
      sum += (bottom - top) * (r * r + r * s + s * s) / 3;
    }
    return pi * squeeze * sum;
  }
};
const Pocket pockets[] = {
    {12, 9, 0.5, {{6, 0}, {6, 5}}},              // two that are nearly equal,
    {12, 21, 0.62, {{6, 0}, {6, 5}}},            //
    {30, 15, 0.95, {{5, 0}, {5, 5}}},            // an ellipse that is nearly a circle,
    {47, 15, 1, {{3, 0}, {0.8, 2.2}, {0.8, 9}}}  // and a countersunk hole
};

double Volume() {
  // The block has 36000. The fillet replaces a square of side 1 by a quarter circle, which takes
  // about 4.3 away over the height of 20.
  double volume = length * width * height - (1 - pi / 4) * fillet * fillet * height;
  // The cushion is a parabola both ways, and each has 2/3 of its peak as its mean, so together
  // 4/9. That adds about 267.
  volume += length * height * rise * 4 / 9;
  for (const Pocket& pocket : pockets) volume -= pocket.Volume();
  return volume;
}

// Builds the part in the given unit. Methods take millimetres and scale lengths and tolerances as
// they make geometry, while axes and angles stay as they are. A length that missed the scaling
// would show up in metres only.
class Part {
 public:
  explicit Part(double unit) : unit_(unit) {}

  kxShell* Make() {
    const double x = length - fillet, y = width - fillet;
    // Five corners, because the fillet cuts the fourth one of the block in two: side 2 is the arc
    // from (60, 29) to (59, 30) around (59, 29).
    const Points corners = {{}, length * xAxis, {length, y, 0}, {x, width, 0}, width * yAxis};
    kxCurve low[5], high[5], up[5];
    for (int i = 0; i < 5; ++i) {
      const kxVector &from = corners[i], &to = corners[(i + 1) % 5], lift = height * zAxis;
      const auto side = [&](const kxVector& at) {
        return i == 2 ? Round(from + at, kxVector(x, y, 0) + at, zAxis, pi / 2) : Line(from + at, to + at);
      };
      low[i] = side({}), high[i] = side(lift), up[i] = Line(from, from + lift);
    }
    for (int i = 0; i < 5; ++i) {
      const kxSurface surface = i == 0   ? Cushion()
                                : i == 2 ? Turn(up[2], {x, y, 0}, zAxis, pi / 2)
                                         : kxSurface();
      // Up along the next corner and back down along this one, so that an upright edge is run in
      // opposite directions by the two sides that share it. The bottom and the top do the same
      // with low and high.
      faces_.Add({low[i], up[(i + 1) % 5], high[i].RevDir(), up[i].RevDir()}, surface);
    }
    faces_.Add({low[4].RevDir(), low[3].RevDir(), low[2].RevDir(), low[1].RevDir(), low[0].RevDir()});
    // The index is kept because each pocket has to cut its rim out of this face.
    const int top = faces_.Add({high[0], high[1], high[2], high[3], high[4]});
    for (const Pocket& pocket : pockets) Sink(pocket, top);
    return faces_.Sew();
  }

 private:
  kxCurve Line(const kxVector& from, const kxVector& to) const {
    return part::Straight(unit_ * from, unit_ * to);
  }
  kxCurve Round(const kxVector& start, const kxVector& centre, const kxVector& axis, double angle) const {
    // The tolerance scales with the unit, so that the curve is equally fine in metres.
    return Known(kxCurve().Circ(unit_ * start, unit_ * centre, axis, {&angle, 1, 0}, 1e-4 * unit_, 0));
  }
  kxSurface Turn(const kxCurve& profile, const kxVector& centre, const kxVector& axis, double angle) const {
    return Known(kxSurface().Revol(profile, unit_ * centre, axis, {&angle, 1, 0}, 1e-4 * unit_));
  }
  template <class Geometry>
  Geometry Known(Geometry geometry) const {  // as a circle or a surface of revolution, if it is one
    geometry.SetCano(0.01 * unit_);
    return geometry;
  }

  kxSurface Cushion() const {
    const double ends[] = {0, 1};
    kxArray<kxVector> points(4), du(4), dv(4), twists(4);
    for (int k = 0; k < 4; ++k) {
      points[k] = unit_ * kxVector(length * (k % 2), 0, height * (k / 2));
      du[k] = unit_ * length * xAxis, dv[k] = unit_ * height * zAxis;
      // Just the twists bend the patch: x and z stay linear, and y becomes -16 * rise * u(1 - u) *
      // v(1 - v). That is 0 on all four sides and -0.5 in the middle, so the cushion bulges out of
      // the front and still meets its neighbours along straight edges.
      twists[k] = (k % 2 == k / 2 ? -16 : 16) * unit_ * rise * yAxis;
    }
    const kxDoubleAry knots(ends, 2, 0);
    return kxSurface().Compo(knots, knots, points, du, dv, twists, 0);
  }

  void Sink(const Pocket& pocket, int top) {
    const kxVector centre(pocket.x, pocket.y, height);
    // Brings the centre to the origin, shrinks y there and moves it back, so the pocket stays in
    // place. For the first one the rim is 6 wide in x and 3 in y from its centre.
    const kxMatrix squeeze =
        kxMatrix().Move(-unit_ * centre).Scale(1, pocket.squeeze, 1).Move(unit_ * centre);
    const auto at = [&](int i) {
      return centre + kxVector(pocket.profile[i].first, 0, -pocket.profile[i].second);
    };
    const auto rim = [&](int i) {
      // The circle lies at the depth of its profile point and turns about -z, against the boundary
      // of the top.
      return Known(Round(at(i), {pocket.x, pocket.y, at(i).Z()}, -zAxis, 2 * pi).Trans(squeeze));
    };
    kxCurve upper = rim(0);
    faces_.AddHole(top, upper);
    for (int i = 1; i < std::ssize(pocket.profile); ++i) {
      const kxCurve lower = rim(i), seam = Line(at(i - 1), at(i));
      const kxSurface wall = Known(Turn(seam, centre, -zAxis, 2 * pi).Trans(squeeze));
      faces_.Add({seam, lower, seam.RevDir(), upper.RevDir()}, wall.RevNorm());
      // The lower rim of this wall is the upper one of the next, or the edge of the floor after
      // the last wall. Both neighbours use the same curve, in opposite directions.
      upper = lower;
    }
    faces_.Add({upper.RevDir()});
  }

  const double unit_;
  part::Faces faces_;
};

struct Figures {
  double area, volume;
  kxVector centroid;
};

// Of the document's only body, in millimetres.
Figures Measure(const NIMOKBModelImp& document, double unit) {
  Figures f{};
  kxVector inertia;
  const kxShell* const shell = document.GetkxModel()->TopShl();
  EXPECT_TRUE(shell->SfArea(kxTsFull, 64, 0.005 * unit, kxMatrix(), &f.area));
  EXPECT_TRUE(shell->Volume(kxTsFull, 64, 0.005 * unit, kxMatrix(), &f.volume, &f.centroid, &inertia));
  // Area goes with the square of the unit and volume with its cube: 36000 cubic millimetres are
  // 3.6e-5 cubic metres, which divided by 1e-9 gives 36000 again.
  return {f.area / (unit * unit), f.volume / (unit * unit * unit), f.centroid / unit};
}

class UnitsTest : public WorldTest {
 protected:
  const ScratchFolder folder;
};

TEST_F(UnitsTest, APartIsTheSameInMetres) {
  constexpr double slack = 1e-4;  // of the figures: less than the fillet takes away
  // Set once, by the part in millimetres before it is saved. The copy read back and both in metres
  // are held against it.
  std::optional<Figures> first;
  for (const double unit : {1.0, 1e-3}) {
    // Holds for one round of the loop, so the tolerance fits the unit that the part is built,
    // saved and measured in.
    const kxEpsGuard fine(kxEpsKind::Tol1, 1e-3 * unit);
    NIMOKBModelImp written, read;
    // The model has to be there before Body fills it with the part.
    written.SetkxModel(NewModel(kxMdlPlain));
    Body({Part(unit).Make()});
    ASSERT_EQ(written.Write((folder / "part").c_str()), 0);
    ASSERT_EQ(read.Read((folder / "part").c_str(), nullptr), 0);

    for (NIMOKBModelImp* const document : {&written, &read}) {
      SCOPED_TRACE(testing::Message() << "unit " << unit << (document == &read ? ", read" : ""));
      const Figures figures = Measure(*document, unit);
      if (!first) first = figures;
      EXPECT_NEAR(figures.volume / Volume(), 1, slack);
      EXPECT_NEAR(figures.area / first->area, 1, slack);
      EXPECT_LT((figures.centroid - first->centroid).Length(), slack * length);

      const MeshStore drawn = Draw(document, 0.005 * unit);
      // Seven faces of the block, two for each of the three plain pockets, and three for the
      // countersunk hole with its two walls.
      EXPECT_EQ(drawn.faces, 16);
      // The mesh comes in the document's unit, so the figures in millimetres are scaled back to
      // it.
      EXPECT_EQ(drawn.soup.Fault({.area = figures.area * unit * unit,
                                  .volume = Volume() * unit * unit * unit,
                                  .border = 0,
                                  .slack = slack,
                                  .weld = 1e-4 * unit}),
                "");
    }
  }
}

}  // namespace
