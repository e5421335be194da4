// The ways to a composite surface, and its record.
#include <gtest/gtest.h>

#include <functional>
#include <limits>
#include <numbers>

#include "foundation/kxKnot.h"
#include "foundation/kxStr.h"
#include "freesurface/kxSfCompo.h"
#include "support/free_surfaces.h"
#include "support/maths.h"
#include "support/raised.h"
#include "support/records.h"
#include "support/world.h"

namespace {

using namespace test;
using Points = std::vector<kxVector>;
constexpr double pi = std::numbers::pi, notANumber = std::numeric_limits<double>::quiet_NaN();

class Composite : public WorldTest {};

// The position, its derivatives by u and by v, and the mixed derivative, in the order that
// NodeData takes them. No coordinate goes beyond the third power in u or in v, so a bicubic patch
// can match it exactly. A change to the position has to be carried into the other three.
std::array<kxVector, 4> Polynomial(double u, double v) {
  return {{{u + u * u * v, v * v * v + v, u * u * u * v * v},
           {1 + 2 * u * v, 0, 3 * u * u * v * v},
           {u * u, 3 * v * v + 1, 2 * u * u * u * v},
           {2 * u, 0, 6 * u * u * v}}};
}
// Linear in u and in v, with the same twist everywhere, so that estimated derivatives and twists
// can be exact too.
std::array<kxVector, 4> Saddle(double u, double v) {
  return {{{u, v, u * v}, {1, 0, v}, {0, 1, u}, {0, 0, 1}}};
}

template <class Map>
void ExpectIs(const kxSurface& surface, Map map) {
  EXPECT_EQ(surface.SfData()->IsValid(), kxStatOk);
  // The value -0.1 lies before the first knot; the surface is expected to go on there with the
  // polynomial of its first patch.
  for (const double u : {-0.1, 0.0, 0.17, 0.5, 0.95}) {
    for (const double v : {0.05, 0.6, 1.0})
      EXPECT_TRUE(Near(PointOf(surface, u, v), map(u, v)[0])) << u << ' ' << v;
  }
}

void ExpectKnots(const kxSurface& surface, kxPrmType direction, const std::vector<double>& knots) {
  ASSERT_EQ(surface.Knot(direction).Size(), int(knots.size()));
  for (int i = 0; i < int(knots.size()); ++i) {
    EXPECT_NEAR(surface.Knot(direction, i).Val(), knots[i], 1e-14);
    // The ends are compared exactly, so callers have to write them as 0 and 1. Inner knots of
    // multiplicity 3 mean that neighbouring patches share one row of points: n patches have 3n +
    // 1.
    EXPECT_EQ(surface.Knot(direction, i).Mul_(), knots[i] == 0 || knots[i] == 1 ? 4 : 3);
  }
}

Points TwistsOf(const kxSurface& surface) {
  kxArray<kxVector> twists;
  // The twists come node by node with u running fastest, the order of the NodeData lists.
  surface.Segment(nullptr, nullptr, nullptr, nullptr, nullptr, &twists);
  return {twists.begin(), twists.end()};
}

// From nodes.

TEST_F(Composite, ReproducesABicubicOverAnyKnots) {
  ExpectIs(NodeData({0, 1}, {0, 1}, Polynomial).Surface(), Polynomial);
  ExpectIs(NodeData({0, 0.1, 0.5, 0.51, 1}, {0, 0.9, 1}, Polynomial).Surface(), Polynomial);
}

TEST_F(Composite, HasItsNodeDataFromAllFourSides) {
  const NodeData data = RoughNodes(2);
  const kxSurface surface = data.Surface();
  for (int k = 0; k < 12; ++k) {
    // The two bits of side choose the knot itself or a place 1e-15 before it, in u and in v. An
    // inner node is thus evaluated from each of the four patches around it.
    for (int side = 0; side < 4; ++side) {
      kxVector pos, du, dv, twist;
      surface.PosDrv(data.uKnots[k % 4] - side % 2 * 1e-15, data.vKnots[k / 4] - side / 2 * 1e-15, &pos, &du,
                     &dv, nullptr, nullptr, &twist);
      EXPECT_TRUE(Near(pos, data.nodes[k]) && Near(du, data.du[k], 1e-11) && Near(dv, data.dv[k], 1e-11) &&
                  Near(twist, data.twists[k], 1e-10));
    }
  }
}

TEST_F(Composite, EstimatesTwistsByTheAreasOfItsPatches) {
  // The knots are uneven on purpose: with equal patches a plain mean would pass as well as one
  // weighted by area.
  NodeData saddle({0, 0.2, 1}, {0, 0.7, 1}, Saddle);
  saddle.twists.clear();
  ExpectIs(saddle.Surface(), Saddle);

  // Beside the middle node, the derivative by v changes by 1 over the two patches of 0.2 in u.
  saddle.dv[3].X_() -= 1;
  // At node 3 the derivative by v rises by 1 over 0.2, while the derivative by u doesn't change;
  // the mean of 1 / 0.2 and 0 is 2.5. At the middle node the patches on the left give 2.5 and
  // those on the right 0. The left ones cover 0.2 of the area, so the result is 0.5.
  const Points twists = TwistsOf(saddle.Surface());
  EXPECT_TRUE(Near(twists[3], {0.5 / 0.2, 0, 1}) && Near(twists[4], {0.5, 0, 1}) &&
              Near(twists[0], {0, 0, 1}));

  // Four corners with no derivatives at all give the bilinear patch through them, which is what
  // Saddle is.
  NodeData corners({0, 1}, {0, 1}, Saddle);
  corners.du = corners.dv = corners.twists = {};
  ExpectIs(corners.Surface(2), Saddle);
}

// Files rely on it: an inner point lies where the legs across its two sides put it, if they change evenly.
TEST_F(Composite, EstimatesAnInnerPointFromTheBorderOfItsPatch) {
  NodeData data = RoughNodes(2, {0, 1}, {0, 1});
  data.twists.clear();
  kxSurface surface = data.Surface();
  // RotPrm turns the parameters so that the next corner comes to 0, 0, and the same formulas serve
  // for each of the four.
  for (int corner = 0; corner < 4; ++corner, surface.RotPrm(1)) {
    const auto b = [&](int c, int r) { return surface.CtlPnt(c, r, kxPrmU); };
    // The leg from the border row to the next is known at columns 0 and 3. At column 1 an even
    // change gives two thirds of the first and one third of the second. The same is done across
    // the other side, and the inner point is the mean of both.
    const kxVector byRow = b(1, 0) + (2 * (b(0, 1) - b(0, 0)) + (b(3, 1) - b(3, 0))) / 3;
    const kxVector byColumn = b(0, 1) + (2 * (b(1, 0) - b(0, 0)) + (b(1, 3) - b(0, 3))) / 3;
    EXPECT_TRUE(Near(b(1, 1), 0.5 * (byRow + byColumn))) << corner;
  }
}

TEST_F(Composite, MergesKnotsThatLieTooClose) {
  NodeData data({0, 0.5, 0.5, 0.7, 0.995, 1}, {0, 1 - 1e-15, 1}, Polynomial);
  // In rows of six, these belong to the second 0.5, to 0.995, and to the row at 1 - 1e-15. Their
  // false positions must leave no trace: of two knots that are too close the first stays, except
  // at the end, where 1 does.
  data.nodes[2] = data.nodes[4] = data.nodes[7] = {9, 9, 9};
  const kxSurface surface = data.Surface(0.01);
  ExpectKnots(surface, kxPrmU, {0, 0.5, 0.7, 1});
  ExpectKnots(surface, kxPrmV, {0, 1});
  ExpectIs(surface, Polynomial);
}

TEST_F(Composite, RefusesBadNodeData) {
  // Each damage breaks one rule: knots start at 0, end at 1 and ascend, the lists have matching
  // lengths, and the numbers are numbers.
  const std::function<void(NodeData&)> damages[] = {
      [](NodeData& d) { d.uKnots[0] = 0.1; },
      [](NodeData& d) { d.vKnots.back() = 0.9; },
      [](NodeData& d) { d.uKnots[2] = 0.2; },
      [](NodeData& d) { d.vKnots[1] = notANumber; },
      [](NodeData& d) { d.uKnots = {}; },
      [](NodeData& d) { d.nodes.pop_back(); },
      [](NodeData& d) { d.dv.clear(); },
      [](NodeData& d) { d.twists.pop_back(); },
      [](NodeData& d) { d.twists[0].X_() = notANumber; },
  };
  for (const auto& damage : damages) {
    // Made anew for each case, so that a damage doesn't hide the next one.
    NodeData data = RoughNodes(1);
    damage(data);
    EXPECT_EQ(Raised([&] { data.Surface(); }), "Assert") << &damage - damages;
  }
  EXPECT_EQ(Raised([] { RoughNodes(1).Surface(1.5); }), "Assert");
}

TEST_F(Composite, IsValidOnlyWithSmoothJoints) {
  const kxArray<kxVector> net = RoughNodes(1, {0, 0.3, 1}, {0, 0.6, 1}).Surface().CtlPnt();
  // Two by two patches have 7 by 7 points. Point 8 is the inner point 1, 1 of the first patch and
  // touches no joint. Point 3 lies on the joint in u and point 21 on the one in v, and moving
  // either alone makes a kink.
  for (const auto& [moved, stat] : {std::pair(8, kxStatOk), {3, kxStatInvalid}, {21, kxStatInvalid}}) {
    kxList<kxVector> points(net.begin(), net.end());
    points[moved].Z_() += 1e-5;
    EXPECT_EQ(kxSfCompo({0, 0.3, 1}, {0, 0.6, 1}, points).IsValid(), stat) << moved;
  }
  kxList<kxVector> points(net.begin(), net.end());
  points[3].Z_() += 5e-7;  // a kink that counts once it is enlarged
  kxSfCompo surface({0, 0.3, 1}, {0, 0.6, 1}, points);
  EXPECT_EQ(surface.IsValid(), kxStatOk);
  // The kink grows from 5e-7 to 5e-5. Joints are thus judged by distance and not just by angle,
  // and an earlier kxStatOk doesn't hold after scaling.
  surface.Scale({}, 100);
  EXPECT_EQ(surface.IsValid(), kxStatInvalid);
}

TEST_F(Composite, ComparesSpansAndPointsAndSharesNoKnots) {
  const NodeData data = RoughNodes(1, {0, 0.3, 1}, {0, 0.3, 1});
  const kxDoubleAry knots = Numbers(data.uKnots);
  kxSurface surface;
  surface.Compo(knots, knots, Vectors(data.nodes), Vectors(data.du), Vectors(data.dv), {}, 0);
  // A shift equal to the tolerance still counts as the same. The tolerance is for points and not
  // for knots: 0.32 against 0.3 differs even at 100.
  EXPECT_TRUE(surface.IsSame(surface.Copy().Move({0.01, 0, 0}), kxFalse, 0.01));
  EXPECT_FALSE(surface.IsSame(surface.Copy().Move({0.011, 0, 0}), kxFalse, 0.01));
  EXPECT_FALSE(surface.IsSame(RoughNodes(1, {0, 0.32, 1}, {0, 0.3, 1}).Surface(), kxFalse, 100));
  const kxEpsGuard coarse(kxEpsKind::EpsMdl, 0.1);
  EXPECT_FALSE(surface.IsSame(surface.Copy().Move({0.01, 0.01, 0.01}), kxTrue, 0));
  EXPECT_TRUE(surface.IsSame(surface.Copy().Move({5e-4, 0, 0}), kxTrue, 0));
  // The turn carries u over to v in reverse, so 0.3 becomes 0.7. One array was passed for both
  // directions, and it must still hold 0.3 afterwards.
  surface.RotPrm(1);
  ExpectKnots(surface, kxPrmV, {0, 0.7, 1});
  EXPECT_EQ(knots[1], 0.3);
}

// The record.

TEST_F(Composite, WritesItsHermiteForm) {
  const NodeData data({0, 0.5, 1}, {0, 1}, Saddle);
  const std::string text = RecordOf(*data.Surface().SfData(), kxTrue);
  // The tag, one inner knot in u and its value, none in v, then the 6 nodes of the first list.
  const std::string head = "\tsfcompo\n\t1\n\t5.000000000000000e-01\n\t0\n\t6\n\t0.000000000000000e+00\t";
  EXPECT_EQ(text.substr(0, head.size()), head);
  // Four lines of head and four lists, each with its count and six vectors; the last line has no
  // break.
  EXPECT_EQ(std::count(text.begin(), text.end(), '\n'), 4 + 4 * 7 - 1);

  const kxSurface single = NodeData({0, 1}, {0, 1}, Saddle).Surface();
  // 8 bytes of tag, two counts of 4, and four lists of 4 + 4 * 24 bytes: 8 + 8 + 400.
  EXPECT_EQ(RecordOf(*single.SfData(), kxFalse).size(), 416u);
  EXPECT_EQ(single.SfData()->MaxLen(kxTrue), 1640);
}

TEST_F(Composite, TrustsNoCountOfARecord) {
  // Builds a record whose counts can be false: each list claims the given number of nodes but
  // holds four vectors, and fewer than 100000 knots are written whatever the count. Without an
  // error, a used of 0 tells that the record was cut off.
  const auto read = [](int uInner, int vInner, int nodes) {
    kxStrWriter out(kxFalse);
    out.Tag("sfcompo");
    for (const int inner : {uInner, vInner}) {
      out.Int(inner);
      for (int i = 1; i <= inner && i < 100000; ++i) out.Double(i / (inner + 1.0));
    }
    for (int list = 0; list < 4; ++list) out.Int(nodes).Vector({}).Vector({}).Vector({}).Vector({});
    int len, used = -1;
    const std::unique_ptr<char[]> record(out.Release(&len));
    const std::string error = Raised([&] { kxSfCompo(kxFalse, record.get(), len, &used); });
    return error.empty() ? used ? "read" : "cut" : error;
  };
  EXPECT_EQ(read(0, 0, 4), "read");
  // A huge count has to end as a record cut off, and not in an attempt to make room for that many
  // values.
  EXPECT_EQ(read(0x7FFFFFFF, 0, 4), "cut");
  EXPECT_EQ(read(0, 0, 0x7FFFFFFF), "cut");
  EXPECT_EQ(read(0, -1, 4), "Assert");
  EXPECT_EQ(read(0, 0, 0), "Assert");
  // With the two ends the numbers are 68692 and 62525, whose product is 4294967300, or 2 to the
  // power 32 plus 4. In 32 bits it would match the four nodes given.
  EXPECT_EQ(read(68690, 62523, 4), "Assert");  // 4 nodes in 32 bits
}

// Through middles, and from patches.

// The middles of the edges of a direction, were their derivatives scaled by factor(i, j).
Points Middles(const NodeData& data, int d, const std::function<double(int, int)>& factor) {
  // A cubic edge has its middle at half the sum of its ends plus span / 8 times the difference of
  // its end derivatives. For z of Dome at v = 0 from u = 0 to 0.5 that is 0.125 - 0.0625 = 0.0625,
  // the square of 0.25. The factor stands for a span of another width.
  const int nu = int(data.uKnots.size()), nv = int(data.vKnots.size());
  const Points& tangents = d ? data.dv : data.du;
  Points middles;
  for (int j = 0; j < nv - d; ++j) {
    for (int i = 0; i < nu - 1 + d; ++i) {
      // The other end is the next node in u, or the same place in the next row for v. There is one
      // edge fewer than nodes in the direction d.
      const int from = i + nu * j, to = from + (d ? nu : 1);
      const double span = d ? data.vKnots[j + 1] - data.vKnots[j] : data.uKnots[i + 1] - data.uKnots[i];
      middles.push_back(0.5 * (data.nodes[from] + data.nodes[to]) +
                        factor(i, j) * span / 8 * (tangents[from] - tangents[to]));
    }
  }
  return middles;
}
double One(int, int) { return 1; }

// Quadratic, so its edges are curved: on a straight edge with equal end derivatives the middle
// wouldn't depend on the factor.
std::array<kxVector, 4> Dome(double u, double v) {
  return {{{u, v, u * u + v * v + u * v}, {1, 0, 2 * u + v}, {0, 1, 2 * v + u}, {0, 0, 1}}};
}

kxSurface Fitted(const NodeData& data, const Points& uMids, const Points& vMids) {
  return kxSurface().Compo(Numbers(data.uKnots), Numbers(data.vKnots), Vectors(data.nodes), Vectors(data.du),
                           Vectors(data.dv), Vectors(data.twists), Vectors(uMids), Vectors(vMids), 0);
}

TEST_F(Composite, StretchesItsSpansToMeetTheMiddles) {
  const NodeData data({0, 0.5, 1}, {0, 0.4, 1}, Dome);
  // Without middles, or with those the data has anyway, the knots stay as they are.
  ExpectIs(Fitted(data, {}, {}), Dome);
  ExpectIs(Fitted(data, Middles(data, 0, One), Middles(data, 1, One)), Dome);

  // In u the spans become 0.5 * 1.2 = 0.6 and 0.5 * 0.8 = 0.4. In v they become 0.4 * 0.75 = 0.3
  // and 0.6, and dividing by their sum of 0.9 puts the knot at 1/3.
  const Points uMids = Middles(data, 0, [](int i, int) { return i ? 0.8 : 1.2; });
  const Points vMids = Middles(data, 1, [](int, int j) { return j ? 1 : 0.75; });
  const kxSurface fitted = Fitted(data, uMids, vMids);
  ExpectKnots(fitted, kxPrmU, {0, 0.6, 1});
  ExpectKnots(fitted, kxPrmV, {0, 1 / 3.0, 1});
  // Index 5 is the second edge of the last row, and index 1 the edge in v above the middle node.
  EXPECT_TRUE(Near(PointOf(fitted, 0.8, 1), uMids[5]) && Near(PointOf(fitted, 0.6, 1 / 6.0), vMids[1]));

  // Middles have to be given for both directions or for neither, and in the right number.
  EXPECT_EQ(Raised([&] { Fitted(data, uMids, {}); }), "Assert");
  EXPECT_EQ(Raised([&] { Fitted(data, vMids, Points(5)); }), "Assert");
}

TEST_F(Composite, CorrectsTwistsWhereItsRowsAreStretchedUnequally) {
  const NodeData data({0, 1}, {0, 1}, Dome);
  const Points vMids = Middles(data, 1, One);
  const Points twists =
      TwistsOf(Fitted(data, Middles(data, 0, [](int, int j) { return j ? 1.2 : 0.8; }), vMids));
  for (int k = 0; k < 4; ++k)
    EXPECT_TRUE(Near(twists[k], (k < 2 ? 0.8 : 1.2) * data.twists[k] + 0.4 * data.du[k]));
  // These middles lie on the start nodes of their edges. Scaling moves a middle just along the
  // difference of the end derivatives, here along z, so x stays at 0.5 and can't reach them.
  EXPECT_EQ(Raised([&] { Fitted(data, {data.nodes[0], data.nodes[2]}, vMids); }), "Assert");
}

// The patches of node data, each in its own parameters.
struct Patches {
  // Numbers of patches, one less than the numbers of knots.
  int nu, nv;
  Points nodes, du, dv, twists;

  explicit Patches(const NodeData& data)
      : nu(int(data.uKnots.size()) - 1), nv(int(data.vKnots.size()) - 1), nodes(data.nodes) {
    const auto width = [&](int i) { return data.uKnots[i + 1] - data.uKnots[i]; };
    for (int j = 0; j <= nv; ++j) {
      // A derivative by a patch's own 0 to 1 is the old one times the width. Each patch has a
      // value at both of its ends, so k = 0, 1, 2, 3 use the nodes 0, 1, 1, 2, and an inner node
      // appears twice, with the width on its left and on its right.
      for (int k = 0; k < 2 * nu; ++k) du.push_back(width(k / 2) * data.du[(k + 1) / 2 + (nu + 1) * j]);
    }
    // The same in v with whole rows; a twist is multiplied by the width and by the height.
    for (int l = 0; l < 2 * nv; ++l) {
      const double height = data.vKnots[l / 2 + 1] - data.vKnots[l / 2];
      const int row = (l + 1) / 2 * (nu + 1);
      for (int i = 0; i <= nu; ++i) dv.push_back(height * data.dv[row + i]);
      for (int k = 0; k < 2 * nu; ++k)
        twists.push_back(height * width(k / 2) * data.twists[row + (k + 1) / 2]);
    }
  }
  kxSurface Surface(double tol = 0, const Points& uMids = {}, const Points& vMids = {}) const {
    return kxSurface().Compo(nu, nv, Vectors(nodes), Vectors(du), Vectors(dv), Vectors(twists),
                             Vectors(uMids), Vectors(vMids), tol);
  }
};

TEST_F(Composite, FindsTheKnotsOfItsPatchesAgain) {
  for (const NodeData& data :
       {RoughNodes(2), RoughNodes(2, {0, 1}, {0, 1}), RoughNodes(2, {0, 1}, {0, 0.1, 0.5, 1})})
    EXPECT_TRUE(Patches(data).Surface().IsSame(data.Surface(), kxFalse, 1e-11));

  Patches patches(RoughNodes(2));
  EXPECT_EQ(Raised([&] { patches.Surface(0, Points(9)); }), "Assert");
  patches.twists.pop_back();
  EXPECT_EQ(Raised([&] { patches.Surface(); }), "Assert");
  // Twice this number, and this number plus one, overflow an int, so the lengths of the lists have
  // to be checked without that.
  patches.nu = 0x7FFFFFFF;
  EXPECT_EQ(Raised([&] { patches.Surface(); }), "Assert");
}

TEST_F(Composite, DropsNarrowPatchesButKeepsItsCorners) {
  // Patches of 1e-7 lie at the start, in the middle and at the end. Two wide ones remain in either
  // direction, hence 2 * 3 + 1 = 7 points.
  const NodeData data({0, 1e-7, 0.4, 0.4 + 1e-7, 1}, {0, 0.3, 1 - 1e-7, 1}, Dome);
  const kxSurface surface = Patches(data).Surface(1e-4);
  EXPECT_EQ(surface.CtlNum(kxPrmU), 7);
  EXPECT_EQ(surface.CtlNum(kxPrmV), 7);
  // The corner has to be kept exactly, though the narrow row beside it is dropped. Inside, closing
  // the gaps may move the surface a little.
  EXPECT_TRUE(Near(PointOf(surface, 0, 1), Dome(0, 1)[0]) &&
              Near(PointOf(surface, 0.7, 0.2), Dome(0.7, 0.2)[0], 1e-5));
}

TEST_F(Composite, ScalesTheEdgesOfItsPatchesToMeetTheMiddles) {
  const NodeData data({0, 1}, {0, 1}, Dome);
  // The scales s belong to the rows at v = 0 and 1, and t to the columns at u = 0 and 1, so
  // opposite edges of the patch are stretched differently.
  const double s[] = {0.8, 1.2}, t[] = {1.1, 0.9};
  const Points uMids = Middles(data, 0, [&](int, int j) { return s[j]; });
  const Points vMids = Middles(data, 1, [&](int i, int) { return t[i]; });
  const kxSurface surface = Patches(data).Surface(0, uMids, vMids);
  EXPECT_TRUE(Near(PointOf(surface, 0.5, 1), uMids[1]) && Near(PointOf(surface, 0, 0.5), vMids[0]));
  const Points twists = TwistsOf(surface);
  for (int k = 0; k < 4; ++k) {
    const double sHere = s[k / 2], tHere = t[k % 2];
    // Both scales act on the twist, and the change of each adds a share of the derivative along
    // its edges, divided by the scale at this corner. At corner 0 that is 0.88 of the twist, 0.5
    // of du and -0.2 / 1.1 of dv.
    EXPECT_TRUE(Near(twists[k], sHere * tHere * data.twists[k] + (s[1] - s[0]) / sHere * data.du[k] +
                                    (t[1] - t[0]) / tHere * data.dv[k]));
  }
  EXPECT_EQ(Raised([&] { Patches(data).Surface(0, {data.nodes[0], uMids[1]}, vMids); }), "Assert");
}

// By revolution.

kxCurve Bezier(const Points& points) { return kxCurve().Bez3(points.data(), 0); }

TEST_F(Composite, FollowsTheTrueRevolutionOnEitherSideOfTheAxis) {
  // The second lies on the other side of the axis, the third and the fifth end on it. The fourth
  // has inner control points beyond the axis, but the curve doesn't cross it: halfway its x is (2
  // - 1.2 - 1.2 + 2) / 8 = 0.2.
  const kxCurve profiles[] = {
      LineProfile(2, 0, 1, 3),
      LineProfile(-1, 0, 2, 3).RevDir(),
      ArcProfile(0, 2, -pi / 2, pi / 2),
      Bezier({{2, 0, 0}, {-0.4, 0, 1}, {-0.4, 0, 2}, {2, 0, 3}}),
      Bezier({{0, 0, 0}, {2, 0, 1}, {2, 0, 2}, {0, 0, 3}}),
  };
  // The largest relative error of the radius for equal arcs. It falls with about the sixth power
  // of their number: twice as many arcs divide it by some 65.
  const struct {
    int arcs;
    double error;
  } rows[] = {{3, 1.6e-3}, {4, 2.8e-4}, {6, 2.4e-5}, {8, 4.3e-6}};
  for (const kxCurve& profile : profiles) {
    for (const auto& [arcs, error] : rows) {
      const kxSurface surface =
          kxSurface().Revol(profile, {0, 0, 7}, {0, 0, 1}, Numbers(std::vector(arcs, 2 * pi / arcs)), 0);
      EXPECT_EQ(surface.BndStat(kxPrmU0), kxBndClosed);
      for (const double v : {0.1, 0.5, 0.8}) {
        kxVector start;
        profile.PosDrv(v, &start, nullptr, nullptr);
        // In the middle of an arc the surface meets the true circle, so the angle there is
        // compared without the error above.
        EXPECT_TRUE(Near(PointOf(surface, 0.5 / arcs, v), kxVector(start).Rotate({0, 0, 1}, pi / arcs)));
        for (double u = 0; u < 1; u += 0.013) {
          const kxVector p = PointOf(surface, u, v);
          // A radius has no sign, while the x of a profile beyond the axis is negative.
          ASSERT_NEAR(std::hypot(p.X(), p.Y()), std::abs(start.X()), error * std::abs(start.X()));
          ASSERT_NEAR(p.Z(), start.Z(), 1e-12);
        }
      }
    }
  }
}

TEST_F(Composite, CutsARevolutionIntoArcs) {
  const kxCurve line = LineProfile(10, 0, 10, 1);
  // The radius is 10, so three arcs would be off by 1.6e-2 and four are by 2.8e-3, within 0.01.
  // For 0.0001 four are too coarse, and eight are off by 4.3e-5.
  ExpectKnots(Revolved(line, 2 * pi, 0.01), kxPrmU, EvenKnots(4));
  ExpectKnots(Revolved(line, 2 * pi, 0.0001), kxPrmU, EvenKnots(8));
  const kxSurface uneven = kxSurface().Revol(line, {}, {0, 0, 1}, Numbers({pi / 2, pi / 6}), 0);
  // A cubic arc has legs in proportion to the tangent of a quarter of its angle. The spans need
  // that same proportion for equal derivatives at the joint, which puts the knot at about 0.759
  // and not at the 0.75 of the angles.
  ExpectKnots(uneven, kxPrmU, {0, std::tan(pi / 8) / (std::tan(pi / 8) + std::tan(pi / 24)), 1});
  EXPECT_FALSE(uneven.IsCano(nullptr, nullptr, kxTrue));
}

TEST_F(Composite, RefusesWhatGivesNoRevolution) {
  const kxCurve line = LineProfile(1, 0, 1, 1);
  // The full turn, accepted above at tolerances over 0, is refused here at 0.
  for (const auto& [angle, tol] :
       {std::pair(-pi / 2, 0.0), {-pi / 2, 0.1}, {2 * pi, 0}, {1e9, 0.1}, {notANumber, 0.1}})
    EXPECT_EQ(Raised([&] { Revolved(line, angle, tol); }), "Assert") << angle;
  EXPECT_EQ(Raised([&] { kxSurface().Revol(line, {}, {0, 0, 1}, {}, 0); }), "Assert");
  // The axis must have length 1, and this one has 2.
  EXPECT_EQ(Raised([&] { kxSurface().Revol(line, {}, {0, 0, 2}, Numbers({1}), 0); }), "Assert");
  EXPECT_EQ(Raised([] { Revolved(kxCurve(), 1); }), "Assert");
  // This profile lies on the axis itself and sweeps no surface. The next one leaves the plane
  // through its start and the axis, so it isn't a profile.
  EXPECT_EQ(Raised([] { Revolved(LineProfile(0, 0, 0, 1), 1); }), "InvVector");
  EXPECT_EQ(Raised([] { Revolved(kxCurve().Line({1, 0, 0}, {1, 1, 1}, 0.0), 1); }), "InvCurve");
}

}  // namespace
