// What holds for every kind of free-form surface: derivatives, transforms, records, projection and sampling.
#include <gtest/gtest.h>

#include <functional>
#include <numbers>

#include "foundation/kxBox.h"
#include "foundation/kxKnot.h"
#include "mesh/kxPolygon.h"
#include "support/failing_heap.h"
#include "support/free_surfaces.h"
#include "support/maths.h"
#include "support/raised.h"
#include "support/records.h"
#include "support/world.h"

namespace {

using namespace test;
constexpr double pi = std::numbers::pi;

// A patch whose columns are straight.
kxSurface RuledPatch() {
  // Rows 1 and 2 of the 4 by 4 net are laid on the straight line between rows 0 and 3 of the same
  // column. For k = 6 the column is 2 and the row 1, so p[6] = p[2] + 1/3 (p[14] - p[2]). The
  // division k / 4 must stay an integer one.
  std::vector<kxVector> p = Rough(1).Net(4, 4);
  for (int k = 4; k < 12; ++k) p[k] = p[k % 4] + k / 4 / 3.0 * (p[12 + k % 4] - p[k % 4]);
  return kxSurface().Greg3(p.data(), kxTrue);
}

kxSurface ExactSpline() {
  // The record comes from another surface than the net it is put on, so the two describe different
  // shapes. The result serves to follow the record, not to compare points.
  kxVector record[12];
  int n;
  Exact(Revolved(LineProfile(2, 0, 2, 3), 1)).IsCano(record, &n, kxTrue);
  kxSurface surface = RoughSpline(0.5).Surface();
  surface.SetCano(record, n);
  return surface;
}

struct Kind {
  const char* name;
  kxSurface (*make)();
};
const Kind kinds[] = {
    {"Bicubic", [] { return RoughPatch(0.5, false); }},
    {"Gregory", [] { return RoughPatch(0.5, true); }},
    {"LinearInV", RuledPatch},
    {"LinearInU", [] { return kxSurface(RuledPatch().Reverse()); }},
    {"Composite", [] { return RoughNodes(0.3).Surface(); }},
    {"Cone", [] { return Revolved(LineProfile(2, 0, 4, 3), 4, 0.01); }},
    {"Spline", [] { return RoughSpline(0.3).Surface(); }},
    {"SplineOfOneSpan", [] { return RoughSpline(0.3, 2, 5, {}, {}).Surface(); }},
    {"SplineOfHighDegree", [] { return RoughSpline(0.02, 23, 2, {0.3}, {0.6}).Surface(); }},
    {"ExactPatch", [] { return Exact(Revolved(LineProfile(2, 0, 2, 3), 0.7).Segment(0, 0)); }},
    {"ExactTorus", [] { return Exact(Revolved(ArcProfile(5, 1, -1, 2), pi)); }},
};

// Every test below runs once for each entry of kinds, on a surface made afresh for it.
class FreeSurface : public WorldTest, public testing::WithParamInterface<Kind> {
 protected:
  ~FreeSurface() noexcept override {}

  kxSurface surface = GetParam().make();
  // Members are initialised in the order of their declaration, so this one has to stay below
  // surface.
  const bool isExact = surface.IsCano(nullptr, nullptr, kxTrue);
};
// GoogleTest builds the test names from Kind::name, so these must be unique and hold no spaces or
// punctuation.
INSTANTIATE_TEST_SUITE_P(, FreeSurface, testing::ValuesIn(kinds),
                         [](const auto& info) { return info.param.name; });

// The order is that of the output parameters of PosDrv, since Evaluate passes output k as the k-th
// pointer. Outputs is their number, 10, and gives both the array size and the count of mask bits.
enum Output { Pos, Du, Dv, Normal, Duu, Duv, Dvu, Dvv, NormalDu, NormalDv, Outputs };

// Those that a mask names; the others stay zero.
std::array<kxVector, Outputs> Evaluate(const kxSurface& surface, double u, double v, int mask = ~0) {
  std::array<kxVector, Outputs> values;
  // Bit k asks for output k: mask 5 has bits 0 and 2 and so asks for Pos and Dv. The default ~0
  // has every bit set.
  const auto out = [&](int k) { return mask >> k & 1 ? &values[k] : nullptr; };
  surface.PosDrv(u, v, out(0), out(1), out(2), out(3), out(4), out(5), out(6), out(7), out(8), out(9));
  return values;
}

TEST_P(FreeSurface, DerivativesAgreeWithFiniteDifferences) {
  // The error of a central difference shrinks with h squared, while rounding grows with 1 / h;
  // this step leaves both well under the 1e-6 allowed below. At u = 0 and v = 1 one of the two
  // samples lies just outside the unit square, so the surface must also answer there.
  constexpr double h = 1e-5;
  const struct {
    // Each row names an output and the two outputs that must be its derivatives by u and by v. Duv
    // is held against Du and Dvu against Dv, so the two twists need not be equal.
    Output of, byU, byV;
  } rows[] = {{Pos, Du, Dv}, {Du, Duu, Duv}, {Dv, Dvu, Dvv}, {Normal, NormalDu, NormalDv}};
  for (const auto& [u, v] : {std::pair(0.13, 0.71), {0.42, 0.37}, {0.93, 0.08}, {0.0, 0.43}, {0.41, 1.0}}) {
    const auto at = Evaluate(surface, u, v);
    EXPECT_TRUE(Near(at[Normal], (at[Du] % at[Dv]).Unit(0)));
    for (const auto& row : rows) {
      const kxVector byU =
          (Evaluate(surface, u + h, v)[row.of] - Evaluate(surface, u - h, v)[row.of]) / (2 * h);
      const kxVector byV =
          (Evaluate(surface, u, v + h)[row.of] - Evaluate(surface, u, v - h)[row.of]) / (2 * h);
      // The bound is absolute for short vectors and relative for long ones: a derivative of length
      // 99 may be off by 1e-4.
      EXPECT_TRUE(Near(at[row.byU], byU, 1e-6 * (1 + byU.Length()))) << u << ' ' << row.of;
      EXPECT_TRUE(Near(at[row.byV], byV, 1e-6 * (1 + byV.Length()))) << u << ' ' << row.of;
    }
  }
}

TEST_P(FreeSurface, AnswersTheSameWhicheverOutputsAreAskedFor) {
  for (const auto& [u, v] : {std::pair(0.2, 0.7), {0.0, 0.4}, {0.4, 1.0}, {1.0, 0.0}}) {
    const auto all = Evaluate(surface, u, v);
    // Runs through all 1024 subsets of the ten outputs, the empty one included, and compares just
    // those asked for.
    for (int mask = 0; mask < 1 << Outputs; ++mask) {
      const auto some = Evaluate(surface, u, v, mask);
      for (int k = 0; k < Outputs; ++k)
        ASSERT_TRUE(!(mask >> k & 1) || Near(some[k], all[k])) << mask << ' ' << k;
    }
  }
}

TEST_P(FreeSurface, HasTheSamePointsInAGrid) {
  // The v values are out of order on purpose of the check: a grid may not rely on rising
  // parameters. u runs fastest, so point 7 belongs to us[2] = 0.4 and vs[1] = 0. The tolerance of
  // 0 below asks for the very same point as a single evaluation.
  const double us[] = {0, 0.2, 0.4, 0.41, 1}, vs[] = {0.7, 0, 0.3, 1};
  kxVector points[20];
  surface.SfData()->GridPos(us, vs, points);
  for (int k = 0; k < 20; ++k) EXPECT_TRUE(points[k].IsSame(PointOf(surface, us[k % 5], vs[k / 5]), 0)) << k;
}

// All that a surface may cache.
std::vector<double> Answers(const kxSurface& surface) {
  // These, like u below, start with a value, so that a query that finds nothing and writes nothing
  // still leaves something that compares equal between two surfaces.
  kxPrmType swept{}, turned{};
  surface.SfData()->IsTabul(nullptr, nullptr, &swept, 0);
  surface.SfData()->IsRevol(nullptr, nullptr, nullptr, nullptr, nullptr, nullptr, &turned, 0);
  const kxVector p = PointOf(surface, 0.4, 0.3), corner = surface.SfData()->BndBox(0).MaxPnt();
  double u = 0;
  surface.ProjPnt(p, nullptr, &u, nullptr, nullptr);
  return {double(swept), double(turned), u, p.X(), p.Y(), p.Z(), corner.X(), corner.Y(), corner.Z()};
}

TEST_P(FreeSurface, FollowsAnySequenceOfChanges) {
  kx_World->SetMode(kxWldKeepBoxes, kxTrue);
  // The second handle stays alive through all the changes, and its record is compared at the end:
  // no change to surface may reach it.
  const kxSurface original = surface;
  const std::string record = RecordOf(original, kxFalse);
  const kxVector centre(1, -2, 3), axis = kxVector(1, 2, 3).Unit(0);
  struct Sample {
    double u, v;
    kxVector pos;
  };
  std::vector<Sample> samples;
  for (const auto& [u, v] : {std::pair(0.1, 0.7), {0.8, 0.35}, {0.0, 1.0}})
    samples.push_back({u, v, PointOf(surface, u, v)});
  // Applies one change to the surface and to the plain sample points, so the vector operations
  // serve as the reference for the surface ones.
  const auto map = [&](auto change) {
    change(surface);
    for (Sample& s : samples) change(s.pos);
  };
  const auto transform = [&](const kxMatrix& m) {
    surface.Trans(m);
    for (Sample& s : samples) s.pos *= m;
  };

  // The fixed seed repeats the same sequence in every run, so a failing step number can be
  // reproduced.
  std::mt19937 random(3);
  for (int step = 0; step < 300; ++step) {
    const std::uint64_t shape = surface.SfData()->Shape();
    bool isChanged = true;
    switch (random() % 8) {
      case 0:
        map([&](auto& x) { x.Move(axis); });
        break;
      case 1:
        map([&](auto& x) { x.Rotate(centre, axis, 1); });
        break;
      case 2:
        // The two factors are inverse to each other, 1.25 * 0.8 = 1, which keeps the size from
        // running away and the absolute tolerance below meaningful.
        map([&](auto& x) { x.Scale(centre, step % 2 ? 1.25 : 0.8); });
        break;
      case 3:
        map([&](auto& x) { x.Mirror(centre, axis); });
        break;
      case 4:
        transform(kxMatrix().Rotate({0, 1, 0}, 2).Move(centre));
        break;
      case 5:
        surface.Reverse();
        // Reversing swaps the two parameters, so a sample keeps its position and exchanges u and
        // v.
        for (Sample& s : samples) std::swap(s.u, s.v);
        break;
      default: {
        // Gives a code from -3 to 3, where 0 turns nothing and need not change the shape number.
        const int code = int(random() % 7) - 3;
        surface.RotPrm(code);
        isChanged = code != 0;
        // code & 3 makes a backward turn a forward one: -1 becomes 3. Each quarter turn takes (u,
        // v) to (v, 1 - u), so with code -1 the sample (0.1, 0.7) passes (0.7, 0.9) and (0.9, 0.3)
        // and ends at (0.3, 0.1).
        for (int k = 0; k < (code & 3); ++k) {
          for (Sample& s : samples) s = {s.v, 1 - s.u, s.pos};
        }
      }
    }
    EXPECT_TRUE(surface.SfData()->Shape() != shape || !isChanged) << step;
    for (const Sample& s : samples) ASSERT_TRUE(Near(PointOf(surface, s.u, s.v), s.pos, 1e-9)) << step;
    // Compared without any tolerance. An answer kept from before the change would differ from that
    // of the copy, and asking here in every step gives the surface something to keep before the
    // next change.
    ASSERT_EQ(Answers(surface), Answers(surface.Copy())) << step;
  }
  EXPECT_EQ(surface.SfData()->IsValid(), kxStatOk);
  EXPECT_EQ(surface.IsCano(nullptr, nullptr, kxTrue) != 0, isExact);

  // The net has kept step with the exact data, which a shear drops.
  transform(kxMatrix().Scale(1, 1.1, 1));
  EXPECT_FALSE(surface.IsCano(nullptr, nullptr, kxTrue));
  // Once the exact data are gone the points come from the net, which only approximates an exact
  // shape; hence the wide bound for these kinds.
  for (const Sample& s : samples) EXPECT_TRUE(Near(PointOf(surface, s.u, s.v), s.pos, isExact ? 0.1 : 1e-9));
  EXPECT_EQ(RecordOf(original, kxFalse), record);
}

TEST_P(FreeSurface, IsLeftAloneByARefusedChange) {
  const std::string record = RecordOf(surface, kxFalse);
  const auto isAsBefore = [&] { EXPECT_EQ(RecordOf(surface, kxFalse), record); };
  EXPECT_EQ(Raised([&] { surface.RotPrm(4); }), "Assert");
  EXPECT_EQ(Raised([&] { surface.Move({0, std::nan(""), 0}); }), "Assert");
  // Coordinates above about 1.8 would overflow to infinity under this factor.
  EXPECT_EQ(Raised([&] { surface.Scale({}, 1e308); }), "Assert");
  if (isExact) {
    EXPECT_EQ(Raised([&] { surface.Scale({}, -1); }), "Assert");
  }
  isAsBefore();
  // isAsBefore is handed over to compare the record after a failure, so a turn that runs out of
  // memory must leave the surface whole. The count must be above 0, or no allocation would have
  // been put to the test.
  EXPECT_GT(FailEachAllocation([&] { surface.RotPrm(1); }, isAsBefore), 0);
  // The surface is made and copied inside the call, so that these steps are covered as well;
  // nothing outlives it that could be compared.
  FailEachAllocation([&] { Answers(GetParam().make().Copy()); }, [] {});
}

TEST_P(FreeSurface, ReadsItsRecordBack) {
  for (const kxBool asText : {kxFalse, kxTrue}) {
    // The input is one character longer than the record, so used shows that reading stops at the
    // end of the record and not at the end of the input.
    const std::string record = RecordOf(surface.RevNorm(), asText), input = record + "\n";
    const int len =
        int(record.size()) - (asText && surface.SfType() == kxSfIsNurbs);  // without the last newline
    EXPECT_LE(int(record.size()), surface.MaxLen(asText));
    int used = 0;
    kxSurface read;
    read.Decode(asText, input.data(), int(input.size()), &used);
    EXPECT_EQ(used, len);
    EXPECT_TRUE(read.TstNorm() && read.IsSame(surface, kxFalse, 1e-12));
    EXPECT_EQ(read.IsCano(nullptr, nullptr, kxTrue) != 0, isExact);
    // Identical bytes are asked only of binary records that are not composite; the others are held
    // to the 1e-12 above.
    if (!asText && surface.SfType() != kxSfIsComposite) {
      EXPECT_EQ(RecordOf(read, kxFalse), record);
    }
    // Tries every length below 100, then every second one up to 200, and so on, which keeps long
    // records affordable. Each cut must give no surface and report 0 characters used.
    for (int cut = 0; cut < len; cut += 1 + cut / 100) {
      // A buffer of exactly this size, so that a read past the cut leaves the allocation and a
      // memory checker can notice it.
      const std::vector<char> part(record.begin(), record.begin() + cut);
      ASSERT_FALSE(read.Decode(asText, part.data(), cut, &used).SfData() || used) << cut;
    }
  }
}

// A damaged record gives nothing, an error, or a surface that can be used.
TEST_P(FreeSurface, SurvivesDamagedRecords) {
  std::mt19937 random(7);
  for (const kxBool asText : {kxFalse, kxTrue}) {
    const std::string record = RecordOf(surface, asText) + "\n";
    for (int round = 0; round < 400; ++round) {
      std::vector<char> damaged(record.begin(), record.end());
      // Odd rounds damage any place, even rounds one of the first 100 characters, where the record
      // begins. The record must therefore be at least 100 characters long.
      damaged[random() % (round % 2 ? damaged.size() : 100)] =
          asText ? "0179-e\t."[random() % 8] : char(random());
      // Any other error is a fair answer to damage. Running out of memory is not: it would mean
      // that a damaged count was used for an allocation before it was checked.
      EXPECT_NE(Raised([&] {
                  int used;
                  kxSurface read;
                  if (!read.Decode(asText, damaged.data(), int(damaged.size()), &used).SfData()) return;
                  Evaluate(read, 0.99, 0.99);
                  read.ProjPnt({1, 2, 3}, nullptr, nullptr, nullptr, nullptr);
                }),
                "NoMemory");
    }
  }
}

TEST_P(FreeSurface, FindsItsPointsAgain) {
  std::mt19937 random(5);
  std::uniform_real_distribution<double> number(0, 1);
  for (int k = 0; k < 300; ++k) {
    // The point is lifted by 0, 0.05 or 0.1 along the normal, so its foot is the point it came
    // from and its distance the height.
    const double u = number(random), v = number(random), height = k % 3 * 0.05;
    const auto at = Evaluate(surface, u, v);
    kxVector foot;
    double footU, footV, dist;
    // Bits 0, 1 and 2 of k switch three options, and k % 3 picks the height. As 3 and 8 share no
    // factor, every 24 rounds meet all combinations.
    const bool inside = k & 1, useStart = k & 2;
    // The start is the true parameter drawn towards the middle, 0 to 0.05 and 1 to 0.95, so it
    // stays inside and is off by at most 0.05.
    ASSERT_TRUE(surface.ProjPnt(at[Pos] + height * at[Normal], &foot, &footU, &footV, &dist, inside,
                                k & 4 ? 0.2 : 0, useStart, 0.9 * u + 0.05, 0.9 * v + 0.05))
        << k;
    EXPECT_TRUE(Near(foot, at[Pos], 1e-6) && Near(PointOf(surface, footU, footV), foot, 1e-9)) << k;
    EXPECT_NEAR(dist, height, 1e-6);
  }
}

TEST_P(FreeSurface, IsSampledWithinTheTolerance) {
  int nu, nv;
  kxArray<kxVector> params, points;
  surface.SfData()->GridPnt(kxTsFull, -32, &nu, &nv, &params, &points, nullptr, 0.02);
  // k is the first corner of a cell whose others are k + 1, k + nu and k + nu + 1. The last row is
  // left out by the loop condition and the last column by the next line.
  for (int k = 0; k + nu < nu * nv; ++k) {
    if (k % nu == nu - 1) continue;
    const kxVector middle = 0.5 * (params[k] + params[k + nu + 1]);
    const auto at = Evaluate(surface, middle.X(), middle.Y());
    const kxVector flat = 0.25 * (points[k] + points[k + 1] + points[k + nu] + points[k + nu + 1]);
    // Measures along the normal how far the surface lies from the mean of the four corners, and
    // allows twice the 0.02 given to GridPnt.
    EXPECT_LE(std::abs((at[Pos] - flat) * at[Normal]), 0.04);
  }
  for (const kxTsType type : {kxTsTwo, kxTsFull, kxTsTwoGrid, kxTsCounted}) {
    for (const int n : {1, 3}) EXPECT_GE(surface.SfData()->Polygon(type, kxTrue, n, 0).NormSize(), 4);
  }
  EXPECT_EQ(Raised([&] { surface.SfData()->GridPnt(kxTsFull, 0, &nu, &nv, nullptr, nullptr, nullptr, 1); }),
            "Assert");
}

TEST_P(FreeSurface, HasItsSidesAsCurvesAndItsPiecesAsSurfaces) {
  for (const double end : {0, 1}) {
    kxVector alongV, alongU;
    // Holding u fixed gives a curve that runs in v, so 0.3 is a v here and a u in the next line.
    surface.IsoPrm(kxPrmU, end).PosDrv(0.3, &alongV, nullptr, nullptr);
    surface.IsoPrm(kxPrmV, end).PosDrv(0.3, &alongU, nullptr, nullptr);
    EXPECT_TRUE(Near(alongV, PointOf(surface, end, 0.3), 1e-9) &&
                Near(alongU, PointOf(surface, 0.3, end), 1e-9));
  }
  EXPECT_EQ(Raised([&] { surface.IsoPrm(kxPrmU, 0.123); }),
            surface.SfType() == kxSfIsNurbs ? "InvBasic" : "InvSfType");
  EXPECT_EQ(Raised([&] { surface.BndStat(kxPrmType(5)); }), "Assert");
  EXPECT_EQ(Raised([&] { surface.CtlPnt(0, surface.CtlNum(kxPrmV), kxPrmU); }), "Assert");
  // The pieces and nodes below are compared with the surface itself, so both must come from the
  // net and not from exact data.
  if (isExact) surface.ClrCano();

  const kxArray<kxKnot> us = surface.Knot(kxPrmU), vs = surface.Knot(kxPrmV);
  kxArray<kxVector> nodes, du, dv, twists;
  const int pieces = surface.Segment(nullptr, nullptr, &nodes, &du, &dv, &twists);
  EXPECT_EQ(pieces, us.Size() ? (us.Size() - 1) * (vs.Size() - 1) : 0);
  for (int k = 0; k < pieces; ++k) {
    // A row has one node more than pieces, and node is the corner at the upper u and lower v end
    // of the piece. With 4 knots in u, piece 4 has i = 1 and j = 1, and its node is 2 + 4 = 6.
    const int i = k % (us.Size() - 1), j = k / (us.Size() - 1), node = i + 1 + us.Size() * j;
    // Takes 0.2 and 0.7 of the piece to the whole surface: between knots 0.25 and 0.75, 0.2
    // becomes 0.35.
    const double u = std::lerp(us[i].Val(), us[i + 1].Val(), 0.2),
                 v = std::lerp(vs[j].Val(), vs[j + 1].Val(), 0.7);
    EXPECT_TRUE(Near(PointOf(surface.Copy().Segment(i, j).Copy(), 0.2, 0.7), PointOf(surface, u, v)));
    const auto at = Evaluate(surface, us[i + 1].Val(), vs[j].Val());
    EXPECT_TRUE(Near(nodes[node], at[Pos]) && Near(du[node], at[Du], 1e-11) &&
                Near(dv[node], at[Dv], 1e-11) && Near(twists[node], at[Duv], 1e-10));
  }
}

class ExactData : public WorldTest {};

TEST_F(ExactData, MovesWithASplineToo) {
  kxSurface surface = ExactSpline();
  // A second handle is held during the move, so the record must also follow when the surface is
  // not the only holder.
  const kxSurface shared = surface;
  kxVector record[12];
  ASSERT_TRUE(surface.Move({1, 2, 3}).IsCano(record, nullptr, kxTrue));
  EXPECT_TRUE(Near(record[1], {1, 2, 3}));
}

TEST_F(ExactData, DoesNotDriftOverManyTurns) {
  Rough rough(1);
  for (int round = 0; round < 20; ++round) {
    kxSurface torus = Exact(Revolved(ArcProfile(5, 1, 0, 2), pi));
    torus.Rotate(rough.Noise(), rough.Noise().Unit(0), 2);
    const kxVector p = PointOf(torus, 0.3, 0.6);
    // Each call turns by two quarters, taking (u, v) to (1 - u, 1 - v). After an even number of
    // calls the parameters are back where they were, and any difference is rounding that has piled
    // up.
    for (int turn = 0; turn < 200; ++turn) torus.RotPrm(2);
    EXPECT_TRUE(Near(PointOf(torus, 0.3, 0.6), p, 1e-9));
  }
}

}  // namespace
