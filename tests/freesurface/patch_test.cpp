// Single Gregory and bicubic patches.
#include <gtest/gtest.h>

#include <limits>

#include "element/kxAtData.h"
#include "foundation/kxBox.h"
#include "mesh/kxPolygon.h"
#include "support/free_surfaces.h"
#include "support/maths.h"
#include "support/raised.h"
#include "support/records.h"
#include "support/world.h"

namespace {

using namespace test;

class Patch : public WorldTest {};

kxVector DeCasteljau(std::array<kxVector, 4> p, double t) {
  for (int n = 3; n > 0; --n) {
    for (int i = 0; i < n; ++i) p[i] = (1 - t) * p[i] + t * p[i + 1];
  }
  return p[0];
}

kxVector NormalOf(const kxSurface& surface, double u, double v) {
  kxVector normal;
  surface.PosDrv(u, v, nullptr, nullptr, nullptr, &normal);
  return normal;
}

TEST_F(Patch, IsTheBlendOfItsInnerPointsAndExtras) {
  for (const bool isGregory : {false, true}) {
    const kxSurface patch = RoughPatch(2, isGregory);
    for (const double u : {0.0, 1e-7, 0.3, 0.5, 1.0}) {
      for (const double v : {0.0, 0.5, 0.85, 1.0}) {
        const double a = u * (1 - u), b = v * (1 - v), share = a > 0 ? a / (a + b) : 0;
        std::array<kxVector, 4> rows, row;
        for (int r = 0; r < 4; ++r) {
          for (int c = 0; c < 4; ++c)
            row[c] = (1 - share) * patch.CtlPnt(c, r, kxPrmU) + share * patch.CtlPnt(c, r, kxPrmV);
          rows[r] = DeCasteljau(row, u);
        }
        EXPECT_TRUE(Near(PointOf(patch, u, v), DeCasteljau(rows, v))) << u << ' ' << v;
      }
    }
  }
}

TEST_F(Patch, KeepsOnlyExtrasThatDiffer) {
  kxArray<kxVector> points = RoughPatch(1, false).CtlPnt();
  const kxSurface bicubic = kxSurface().Greg3(points, kxFalse);
  std::string record = RecordOf(*bicubic.SfData(), kxFalse);
  ASSERT_EQ(record.size(), 492u);
  EXPECT_EQ(record.substr(0, 8), std::string("greg3  \0", 8));
  EXPECT_EQ(record.substr(8, 480), std::string(reinterpret_cast<const char*>(points.Data()), 480));
  EXPECT_EQ(record[488], 1);

  // A record may say otherwise.
  record = RecordOf(bicubic, kxFalse);
  record[record.size() - 4] = 0;
  int used;
  const kxSurface read = kxSurface().Decode(kxFalse, record.data(), int(record.size()), &used);
  EXPECT_FALSE(read.IsSame(bicubic, kxFalse, 1));
  EXPECT_TRUE(read.Copy().IsSame(bicubic, kxFalse, 0));

  points[18].X_() += 1e-14;
  EXPECT_FALSE(kxSurface().Greg3(points, kxFalse).IsSame(bicubic, kxFalse, 1));
  EXPECT_TRUE(Near(kxSurface().Greg3(points, kxFalse).CtlPnt(1, 2, kxPrmV), points[18], 0));
  points[18].X_() = std::numeric_limits<double>::infinity();
  EXPECT_TRUE(kxSurface().Greg3(points, kxTrue).IsSame(bicubic, kxFalse, 0));
  EXPECT_EQ(Raised([&] { kxSurface().Greg3(points, kxFalse); }), "Assert");
}

// Each side in turn is the pole of a fan.
TEST_F(Patch, HasANormalAtAPole) {
  for (const bool isGregory : {false, true}) {
    kxArray<kxVector> points = RoughPatch(0.5, true).CtlPnt();
    const kxVector apex(5, -3, 1);
    std::fill_n(points.Data(), 4, apex);
    kxSurface fan = kxSurface().Greg3(points, !isGregory);
    const kxVector limit = NormalOf(fan, 0.3, 1e-6);
    const kxVector plane = ((points[7] - apex) % (points[4] - apex)).Unit(0);
    const struct {
      kxPrmType side;
      double u, v;
    } poles[] = {{kxPrmV0, 0.3, 0}, {kxPrmU0, 0, 0.7}, {kxPrmV1, 0.7, 1}, {kxPrmU1, 1, 0.3}};
    for (const auto& pole : poles) {
      kxVector normal, normalDu(1, 1, 1), centre;
      fan.PosDrv(pole.u, pole.v, nullptr, nullptr, nullptr, &normal, nullptr, nullptr, nullptr, nullptr,
                 &normalDu);
      EXPECT_TRUE(Near(normal, limit, 1e-4) && Near(normalDu, {})) << pole.side;
      EXPECT_TRUE(fan.IsDegen(pole.side, &centre, 0) && Near(centre, apex));
      for (const auto& other : poles)
        EXPECT_EQ(fan.BndStat(other.side), other.side == pole.side ? kxBndPole : kxBndOpen);

      kxPolygon mesh = fan.SfData()->Polygon(kxTsFull, kxTrue, 4, 0.01);
      for (int k = 0; k < mesh.PntSize(); ++k)
        EXPECT_EQ(mesh.GetPnt_()[k].IsSame(apex, 1e-9), mesh.GetNorm_()[k].IsSame(plane, 1e-12)) << pole.side;
      fan.RotPrm(1);
    }
  }
}

TEST_F(Patch, KeepsTheNormalsOfAFanOfHalfATurn) {
  const kxSurface fan = Revolved(LineProfile(0, 0, 3, 0), 3.141592653589793, 0).Segment(0, 0);
  kxPolygon mesh = fan.SfData()->Polygon(kxTsFull, kxTrue, 4, 0.01);
  for (const kxVector& normal : mesh.GetNorm_()) EXPECT_TRUE(Near(normal, {0, 0, -1}));
}

TEST_F(Patch, HasANormalWhenItIsSmallButNoneWhenItIsALine) {
  kxSurface patch = RoughPatch(0.5, true);
  const kxVector normal = NormalOf(patch, 0.3, 0.6);
  EXPECT_TRUE(Near(NormalOf(patch.Scale({}, 1e-5), 0.3, 0.6), normal));
  std::vector<kxVector> line;
  for (int k = 0; k < 16; ++k) line.emplace_back(k, 0, 0);
  EXPECT_TRUE(Near(NormalOf(kxSurface().Greg3(line.data(), kxTrue), 0.3, 0.6), {}));
}

TEST_F(Patch, KeepsItsBoxWhenTheWorldSaysSo) {
  kxArray<kxVector> points = RoughPatch(0.5, true).CtlPnt();
  points[17].Z_() = 20;
  kxSurface patch = kxSurface().Greg3(points, kxFalse);
  const auto top = [&] { return patch.SfData()->BndBox(0).MaxPnt().Z(); };
  const auto isKept = [&] { return patch.SfData()->GetAttr(kxSfData::gr3box) != nullptr; };
  EXPECT_TRUE(top() == 20 && !isKept());
  kx_World->SetMode(kxWldKeepBoxes, kxTrue);
  EXPECT_TRUE(top() == 20 && isKept() && top() == 20);
  patch.Move({0, 0, 1});
  EXPECT_TRUE(!isKept() && top() == 21);
  kx_World->ClrMode(kxWldKeepBoxes);
  EXPECT_TRUE(top() == 21 && !isKept());
}

}  // namespace
