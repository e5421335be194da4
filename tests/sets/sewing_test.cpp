// Faces from bounds, sewn into shells.
#include <cmath>
#include <functional>
#include <numbers>

#include "curve/kxPoint.h"
#include "sets/set_test.h"
#include "support/composites.h"
#include "support/failing_heap.h"

namespace {

using namespace test;

// Turns lists of boundary curves into faces, joins the faces along shared curves and checks the
// shells that come out. The input is written as Sheets, points plus polygons of point indices:
// Bounds makes the curves, and FaceOf tells which loop belongs to which face. Curve generators
// passed to Bounds often shift the ends at random, so that curves miss each other at a corner by a
// known amount. Step wraps the change to replay undo and redo, after which Count and Stat inspect
// the model. The random engines have fixed seeds, so a failing round can be repeated.
const kxVector o, x(1, 0, 0), y(0, 1, 0), z(0, 0, 1);

// Corner i takes x, y and z from bits 0, 1 and 2 of i, so corner 6 (binary 110) is (0, 1, 1). The
// polygons run counterclockwise as seen from outside. Two neighbours therefore run along their
// common side in opposite directions, which sewing needs to pair them.
Sheets Box() {
  Sheets box;
  for (int i = 0; i < 8; ++i) box.points.emplace_back(i & 1, i >> 1 & 1, i >> 2);
  box.polygons = {{{0, 2, 3, 1}}, {{4, 5, 7, 6}}, {{0, 1, 5, 4}},
                  {{1, 3, 7, 5}}, {{3, 2, 6, 7}}, {{2, 0, 4, 6}}};
  return box;
}

// The hole is a second box with corners 8 to 15, narrowed to 0.3 to 0.7 in x and y but of full
// height. Its polygons are reversed because the solid lies outside them.
Sheets PiercedBox() {
  Sheets box = Box();
  for (int i = 0; i < 8; ++i) box.points.emplace_back(0.3 + 0.4 * (i & 1), 0.3 + 0.4 * (i >> 1 & 1), i >> 2);
  for (int i = 0; i < 6; ++i) {
    // The bottom and top of the inner box (0 and 1) become second loops of the outer bottom and
    // top, so they add no faces. The four walls get -1 and are faces of their own, which makes 6 +
    // 4 = 10 faces.
    Sheets::Polygon inner = {box.polygons[i].corners, i < 2 ? i : -1};
    std::ranges::reverse(inner.corners);
    for (int& corner : inner.corners) corner += 8;
    box.polygons.push_back(inner);
  }
  return box;
}

// A side from a point to itself is a whole circle about the z axis.
kxCurve BowOrCircle(const kxVector& a, const kxVector& b) {
  const double turn = 2 * std::numbers::pi;
  // The ends of a closed side may have been shifted separately, so they are compared with 0.01,
  // far more than the shifts used here. AdjPnt then brings the end of the full circle to b, which
  // may lie a little off a.
  if (!a.IsSame(b, 0.01)) return Bow(a, b, 0.01 * x, 0.02 * y);
  return kxCurve().Circ(a, o, z, kxDoubleAry(&turn, 1, 0), 1e-3, 0).AdjPnt(kxPrmEnd, b, kxCntTangent);
}

class Sewing : public SetTest {
 protected:
  // Asks the first shell alone. Where sewing leaves several shells, the others have to be checked
  // through Count.
  kxSsStat Stat() const { return model->TopShl()->ShlSs()->SsStat(nullptr, nullptr, nullptr); }
};

TEST_F(Sewing, ClosesSolidsInAnyOrderAndOverGaps) {
  const std::vector<kxVector> ends = {x, x + z, z};
  // A side that two loops share, or that one loop runs along twice, counts as one edge once it is
  // sewn. The cylinder with a seam has two rims and the seam, so 3 edges. With two loops in place
  // of the seam it has 2. The side of the cone runs to the tip and back along one edge.
  const struct {
    const char* name;
    Sheets sheets;
    Counts counts;
  } cases[] = {
      {"box", Box(), {1, 6, 12, 8}},
      {"box with a hole through it", PiercedBox(), {1, 10, 24, 16}},
      {"cylinder with a seam", {ends, {{{0}}, {{1}}, {{0, 0, 1, 1}}}}, {1, 3, 3, 2}},
      {"cylinder with two loops", {ends, {{{0}}, {{1}}, {{0}}, {{1}, 2}}}, {1, 3, 2, 2}},
      {"cone", {ends, {{{0}}, {{0, 0, 2}}}}, {1, 2, 2, 2}},
      {"two discs", {ends, {{{0}}, {{0}}}}, {1, 2, 1, 1}},
  };
  std::mt19937 random(2);
  for (const auto& c : cases) {
    for (const double gap : {0.0, 4e-7, 1e-6, 1e-4}) {
      for (int round = 0; round < 12; ++round) {
        SCOPED_TRACE(testing::Message() << c.name << ", gap " << gap << ", round " << round);
        Sheets sheets = c.sheets;
        sheets.Shuffle(random);
        // One round in three gives the model a tolerance of 1e-5. In the others StartAnew gets 0
        // and leaves the model's tolerance alone.
        StartAnew(round % 3 ? 0 : 1e-5);
        // The two ends of a curve get separate offsets of up to the gap. Two curves that should
        // meet at a corner can thus end up to twice the gap apart.
        const kxArray<kxBound> bounds = sheets.Bounds([&](const kxVector& a, const kxVector& b) {
          return BowOrCircle(a + Jitter(random, gap), b + Jitter(random, gap));
        });
        Step([&] { EXPECT_EQ(Sew(bounds, sheets.FaceOf()).Size(), 1); });
        ASSERT_EQ(Count(), c.counts);
        ASSERT_EQ(Stat(), kxSsClosed);
      }
    }
  }
}

// Gaps just below Eps1 are not closed when the edges are made, but add up when vertices are joined.
TEST_F(Sewing, KeepsEveryCurveAtItsVertices) {
  std::mt19937 random(3);
  for (int round = 0; round < 1000; ++round) {
    // Sew is given no model. The faces go into the one just made, which is why validity is asked
    // of plain and not of the fixture's model.
    kxModel* const plain = NewModel(kxMdlPlain);
    Sheets box = Box();
    box.Shuffle(random);
    // Two ends at one corner can lie 1.8e-6 apart, and three curves meet at each corner of the
    // box. Joining them pairwise can thus shift a vertex further from a curve than one offset
    // would suggest.
    Sew(box.Bounds([&](const kxVector& a, const kxVector& b) {
      return Bow(a + Jitter(random, 9e-7), b + Jitter(random, 9e-7));
    }),
        box.FaceOf());
    ASSERT_EQ(plain->IsValid(), kxStatOk) << round;
    // Deleted in each round, as otherwise a thousand models would pile up.
    kx_World->MdlOp()->DelMdl(plain, nullptr);
  }
}

// The two ends of a circle are two vertices, until the seam beside it is sewn.
TEST_F(Sewing, KeepsLinesAndWholeCirclesOverGaps) {
  const double turn = 2 * std::numbers::pi;
  std::mt19937 random(4);
  for (int round = 0; round < 50; ++round) {
    // Two cylinders on top of each other, closed by a disc at either end. The rim at point 1 is
    // shared by both side faces, which leaves three circles and two seams, five edges in all.
    Sheets drum = {{x, x + z, x + 2 * z}, {{{0}}, {{2}}, {{0, 0, 1, 1}}, {{1, 1, 2, 2}}}};
    drum.Shuffle(random);
    const kxArray<kxBound> bounds = drum.Bounds([&](const kxVector& a, const kxVector& b) {
      if (!a.IsSame(b, 0.01)) return Bow(a + Jitter(random, 1e-5), b + Jitter(random, 1e-5));
      // The centre a - x is the point of the axis at the height of a, so the radius is 1 at each
      // of the three heights.
      kxCurve rim = kxCurve().Circ(a, a - x, z, kxDoubleAry(&turn, 1, 0), 1e-4, 0);
      // A fatal gtest assertion cannot stand here, because the lambda returns a curve and such
      // assertions need a function that returns void.
      kxAssert(rim.SetCano(0.01));
      // The rim is shifted as a whole and so keeps its shape. Closing the gaps to the seams must
      // not bend it, or it would no longer count as a circle below.
      return rim.Move(Jitter(random, 1e-5));
    });
    StartAnew();
    Step([&] { Sew(bounds, drum.FaceOf()); });
    int circles = 0, lines = 0;
    for (const kxEdge* e = model->TopShl()->TopEd(); e; e = e->NextEd()) {
      // The seams are tested by the same two calls. For the totals to be 3 and 2, a line must not
      // answer to IsCano as a circle does.
      circles += e->EdCv()->IsCano(nullptr, nullptr, kxTrue);
      lines += e->EdCv()->IsLine(nullptr, nullptr, 0);
    }
    EXPECT_EQ(circles, 3) << round;
    EXPECT_EQ(lines, 2) << round;
    EXPECT_EQ(Stat(), kxSsClosed) << round;
  }
}

TEST_F(Sewing, KeepsLongArcsOverGaps) {
  std::mt19937 random(5);
  // These angles in radians all exceed pi, so the arc is the longer way round from a to b. Code
  // that rebuilt it from its ends along the shorter way would fail here.
  for (const double turn : {3.5, 5.0, 6.0}) {  // of a shaft with a flat
    const kxVector a = 10 * x, b = kxVector(a).Rotate(o, z, turn), up = 20 * z;
    const auto line = [&](const kxVector& p, const kxVector& q) {
      return Bow(p + Jitter(random, 5e-6), q + Jitter(random, 5e-6));
    };
    kxCurve low = kxCurve().Circ(a, o, z, kxDoubleAry(&turn, 1, 0), 1e-4, 0);
    ASSERT_TRUE(low.SetCano(0.01));
    // Copied before it is moved, so that low stays where it is. The offset applies to the whole
    // arc and leaves gaps at both of its ends.
    const kxCurve high = low.Copy().Move(up + Jitter(random, 5e-6));
    // The chords and uprights of the flat: bottom chord, upright at a, top chord, upright at b.
    // Together with low and high these are six curves, and the four bounds use each of them twice,
    // once in either direction.
    const kxCurve sides[] = {line(b, a), line(a, a + up), line(b + up, a + up), line(b, b + up)};
    const kxArray<kxBound> bounds =
        ArrayOf({BoundOf({low, sides[3], high.RevDir(), sides[1].RevDir()}), BoundOf({high, sides[2]}),
                 BoundOf({sides[0], sides[1], sides[2].RevDir(), sides[3].RevDir()}),
                 BoundOf({low.RevDir(), sides[0].RevDir()})});
    const int outers[] = {-1, -1, -1, -1};
    StartAnew();
    Step([&] { Sew(bounds, kxIntAry(outers, 4, 0)); });
    int circles = 0;
    for (const kxEdge* e = model->TopShl()->TopEd(); e; e = e->NextEd())
      circles += e->EdCv()->IsCano(nullptr, nullptr, kxTrue);
    // Closing gaps of this size must leave both arcs exact. An arc that had been adjusted freely
    // at one end would be missing from this count.
    EXPECT_EQ(circles, 2) << turn;
    EXPECT_EQ(Stat(), kxSsClosed) << turn;
  }
}

TEST_F(Sewing, LeavesAnOpenRingInItsPlace) {
  for (const double gap : {5e-4, 5e-3}) {
    for (int side = 0; side < 8; ++side) {
      SCOPED_TRACE(testing::Message() << "gap " << gap << " at side " << side);
      std::array<kxVector, 4> offsets;
      // Eight variants: side / 2 picks the side of the ring that is moved, and the parity picks
      // the direction, z for even and y for odd. Side 5, for example, moves the third curve along
      // y.
      offsets[side / 2] = gap * (side % 2 ? y : z);
      const kxBound ring = OpenRing(offsets);
      StartAnew();
      const int outer = -1;
      // The tolerance is twice the offset, so the moved side can be joined to its neighbours. The
      // slit of the ring is about 0.06 wide at radius 3, well above the largest tolerance of 0.01,
      // and has to stay open.
      Step([&] { Sew(ArrayOf({ring}), kxIntAry(&outer, 1, 0), 2 * gap); });
      EXPECT_LE(FarthestInside(model->TopShl(), ring), 2 * gap);
    }
  }
}

TEST_F(Sewing, TakesEveryCurveThatIsLongerThanTheTolerance) {
  constexpr double tol = 0.01;
  // Made of two pieces, so that the parts of an upright edge are shorter than the edge. At a
  // height of 1.1 * tol each part has 0.55 * tol, below the tolerance, and still the edge must
  // survive.
  const auto spline = [](const kxVector& a, const kxVector& b) {
    return CompositeCurve(2, [&](double t) { return a + t * (b - a); });
  };
  for (const double height : {1.1 * tol, 1.9 * tol, 2.5 * tol}) {
    Sheets foil = Box();
    // Flattens the unit box: z = 0 stays and z = 1 becomes the height. The bottom and top then lie
    // little more than a tolerance apart, but their vertices must not be merged.
    for (kxVector& point : foil.points) point.Z_() *= height;
    StartAnew();
    Step([&] { Sew(foil.Bounds(spline), foil.FaceOf(), tol); });
    EXPECT_EQ(Count(), (Counts{1, 6, 12, 8})) << height;
    EXPECT_EQ(Stat(), kxSsClosed) << height;
  }
}

// Whether such an edge ends near the last vertex of a face depends on where the sides beside it end.
TEST_F(Sewing, ClosesSolidsWithAnEdgeShorterThanTheirGaps) {
  // The cut runs between two points that are each 0.6 * tol from the corner, so the short edge is
  // about 0.85 * tol long.
  constexpr double tol = 1e-3, cut = 0.6 * tol;  // off a corner
  Sheets prism = {{o, (1 - cut) * x, x + cut * y, x + y, y}, {{{4, 3, 2, 1, 0}}, {{5, 6, 7, 8, 9}}}};
  for (int i = 0; i < 5; ++i) {
    prism.points.push_back(prism.points[i] + z);
    // The wall over base side i, closing the ring by the remainder. For i = 4 the corners are 4,
    // 0, 5, 9.
    prism.polygons.push_back({{i, (i + 1) % 5, (i + 1) % 5 + 5, i + 5}});
  }
  std::mt19937 random(9);
  for (int round = 0; round < 50; ++round) {
    prism.Shuffle(random);
    const kxArray<kxBound> bounds = prism.Bounds([&](const kxVector& a, const kxVector& b) {
      // Both ends get the same offset, so the short edge keeps its length while its place varies.
      // Curves at one corner can still lie up to tol apart, which is more than the edge is long.
      const kxVector offset = Jitter(random, tol / 2);
      return Bow(a + offset, b + offset);
    });
    StartAnew(2 * tol);
    Step([&] { EXPECT_EQ(Sew(bounds, prism.FaceOf(), tol).Size(), 1); });
    // The test demands one closed shell and does not compare counts, so it does not say whether
    // the short edge survives.
    ASSERT_EQ(Stat(), kxSsClosed) << round;
  }
}

TEST_F(Sewing, ClosesATorusOfTwoFaces) {
  const kxCurve inner = BowOrCircle(x, x), outer = BowOrCircle(3 * x, 3 * x);
  // The two halves of the tube's cross-section, from the inner circle over the top to the outer
  // one and back below. Each serves as the seam of one face, while the circles join the two faces.
  // That makes 4 edges on 2 vertices, and 2 - 4 + 2 = 0 as for any torus.
  const kxCurve top = Bow(x, 3 * x, z, z), bottom = Bow(3 * x, x, -z, -z);
  const kxArray<kxBound> bounds = ArrayOf({BoundOf({top, outer, top.RevDir(), inner.RevDir()}),
                                           BoundOf({bottom, inner, bottom.RevDir(), outer.RevDir()})});
  const int outers[] = {-1, -1};
  Step([&] { Sew(bounds, kxIntAry(outers, 2, 0)); });
  EXPECT_EQ(Count(), (Counts{1, 2, 4, 2}));
  EXPECT_EQ(Stat(), kxSsClosed);
}

// Its rim meets itself again and again.
TEST_F(Sewing, ClosesARingOfManyFacesWithCurvesOfAllKinds) {
  constexpr int around = 6, across = 4;
  constexpr double turn = 2 * std::numbers::pi;
  Sheets ring;
  // Both indices wrap around, so the last row and column connect to the first. The 6 * 4 = 24
  // points carry 48 triangles, and with each side shared by two of them there are 48 * 3 / 2 = 72
  // edges.
  const auto corner = [](int i, int j) { return i % around * across + j % across; };
  for (int i = 0; i < around; ++i) {
    for (int j = 0; j < across; ++j) {
      ring.points.push_back((3 * x + kxVector(x).Rotate(y, turn * j / across)).Rotate(z, turn * i / around));
      ring.polygons.push_back({{corner(i, j), corner(i + 1, j), corner(i + 1, j + 1)}});
      ring.polygons.push_back({{corner(i, j), corner(i + 1, j + 1), corner(i, j + 1)}});
    }
  }
  std::mt19937 random(8);
  const auto anyCurve = [&](kxVector a, kxVector b) -> kxCurve {
    a += Jitter(random, 2e-4), b += Jitter(random, 2e-4);
    // The normal is perpendicular to the chord. The centre lies half a chord's length off its
    // middle, so a and b are seen from it at a right angle and a quarter turn leads from a to b.
    const kxVector normal = ((b - a) % Jitter(random, 1)).Unit(0), centre = (a + b + normal % (b - a)) / 2;
    const double quarter = turn / 4, knots[] = {0, 0, 0, 1, 1, 1};
    const kxVector net[] = {a, centre, b};
    kxCurve arc = kxCurve().Circ(a, centre, normal, kxDoubleAry(&quarter, 1, 0), 1e-5, 0);
    // Four kinds of equal chance: a bow, a quadratic spline with the centre as its middle control
    // point, an arc marked as exact, and for the value 3 the same arc unmarked.
    switch (random() % 4) {
      case 0:
        return Bow(a, b, normal);
      case 1:
        return kxCurve().Nurbs(2, 3, knots, net, 0, 0);
      case 2:
        EXPECT_TRUE(arc.SetCano(0.01));
    }
    return arc;
  };
  for (int round = 0; round < 20; ++round) {
    ring.Shuffle(random);
    StartAnew();
    Step([&] { Sew(ring.Bounds(anyCurve), ring.FaceOf()); });
    ASSERT_EQ(Count(), (Counts{1, 48, 72, 24}));
    ASSERT_EQ(Stat(), kxSsClosed);
  }
}

TEST_F(Sewing, LeavesOpenWhatDoesNotPairUpWhateverTheOrder) {
  Sheets turned = Box();
  // The turned face now runs along its sides in the same direction as its neighbours, so none of
  // them pairs. It stays a shell with 4 edges and 4 vertices beside the open box with 12 and 8.
  std::ranges::reverse(turned.polygons[0].corners);
  // Triangles that share the side from o to z. Three or four faces on one curve allow no unique
  // pairing, so none is joined, not even those that run in opposite directions.
  const Sheets three = {{o, z, x, y, -x}, {{{0, 1, 2}}, {{1, 0, 3}}, {{1, 0, 4}}}};
  Sheets four = three;
  four.points.push_back(-y);
  four.polygons.push_back({{0, 1, 5}});
  // The band joins its first two pairs of sides, but the last pair runs the same way in both faces
  // and stays open. Of 12 sides, 12 - 2 = 10 edges remain.
  const Sheets twisted = {{x, x + z, y, y + z, -x, z - x}, {{{0, 2, 3, 1}}, {{2, 4, 5, 3}}, {{4, 1, 0, 5}}}};
  const struct {
    const char* name;
    Sheets sheets;
    Counts counts;
  } cases[] = {
      {"a grid", Squares(5, 4), {1, 20, 49, 30}},
      {"a box with a face turned over", turned, {2, 6, 16, 12}},
      {"three sheets on a curve", three, {3, 3, 9, 9}},
      {"four sheets on a curve", four, {4, 4, 12, 12}},
      {"a twisted band", twisted, {1, 3, 10, 8}},
      {"a single face with a seam", {{x, x + z}, {{{0, 0, 1, 1}}}}, {1, 1, 4, 4}},
  };
  std::mt19937 random(4);
  for (const auto& c : cases) {
    for (int round = 0; round < 15; ++round) {
      SCOPED_TRACE(c.name);
      Sheets sheets = c.sheets;
      sheets.Shuffle(random);
      StartAnew();
      Step([&] {
        const kxArray<kxSfSet*> sets = Sew(sheets.Bounds(BowOrCircle), sheets.FaceOf());
        ASSERT_EQ(sets.Size(), c.counts[0]);
        // The ids start anew with each model, so 1 is the shell built first. It must be the one
        // that takes in the others, in whatever order the faces come.
        EXPECT_EQ(sets[0]->SsShl()->ElID(), 1);  // the first shell stays
      });
      ASSERT_EQ(Count(), c.counts);
      EXPECT_EQ(Stat(), kxSsOpen);
    }
  }
}

TEST_F(Sewing, GoesByCurveDataOnly) {
  const Sheets box = Box();
  // Curves from one call of Bounds are shared by neighbouring faces. Giving each side its own copy
  // keeps the shape but removes the common data, and with it the match.
  const kxArray<kxBound> copies = box.Bounds();
  for (const kxBound& bound : copies) {
    for (int i = 0; i < bound.Size(); ++i) bound[i] = bound[i].Copy();
  }
  Step([&] {
    // The sides coincide exactly, and the tolerance is above zero as well. Six sets show that
    // equal position alone joins nothing.
    EXPECT_EQ(Sew(box.Bounds(Straight), box.FaceOf(), 1e-3, kxSsLines).Size(), 6);
    EXPECT_EQ(Sew(copies, box.FaceOf()).Size(), 6);
    EXPECT_EQ(
        kx_World->SsOp()->Generate(box.Bounds(), box.FaceOf(), {}, 0, kxSsAll, 1, nullptr, 1, kxFalse).Size(),
        6);
  });

  // Curves of another model are copied for each edge, and match all the same.
  const kxArray<kxBound> bounds = box.Bounds();
  Step([&] { Sew(bounds, box.FaceOf(), 0, kxSsBezier); });
  // The first model is not deleted, unlike in StartAnew, since the curves in bounds belong to it
  // by now and are to be used again from there.
  model = NewModel(kxMdlHistory);
  Step([&] { Sew(bounds, box.FaceOf(), 0, kxSsBezier); });
  EXPECT_EQ(Count(), (Counts{1, 6, 12, 8}));
}

TEST_F(Sewing, KeepsNoHandleOnTheCurves) {
  Step([&] {
    // The bounds are temporaries that die with this statement. Were they kept in a variable, their
    // own references would raise the counts checked below.
    kxShell* const shell = Sew(Box().Bounds(), Box().FaceOf())[0]->SsShl();
    kxRing::ForEach(shell->TopEd(),
                    [](const kxEdge* edge) { EXPECT_EQ(edge->EdCv()->CvData()->RefCnt(), 1u); });
    kx_World->SsOp()->Delete(shell->ShlSs());
  });
  EXPECT_EQ(model->TopShl(), nullptr);
}

class Faces : public SetTest {
 protected:
  using SetTest::SetTest;
  // An implicit destructor would take its exception specification from the members, and an
  // overriding one may not be looser than that of its base. Declaring it noexcept settles this.
  ~Faces() noexcept override {}

  // Makes faces with a tolerance of 1e-3. It stores in made one surface per bound, with null where
  // the bound got no face of its own.
  kxArray<kxSfSet*> Generate(const kxArray<kxBound>& bounds, std::initializer_list<int> faceOf,
                             const kxArray<kxSurface>& surfaces = {}, kxSsType type = kxSsAll) {
    return kx_World->SsOp()->Generate(bounds, kxIntAry(faceOf.begin(), static_cast<int>(faceOf.size()), 0),
                                      surfaces, 1e-3, type, kxFalse, &made, kxFalse, kxTrue);
  }
  static kxBound Triangle(const kxVector& a, const kxVector& b, const kxVector& c) {
    return BoundOf({Straight(a, b), Straight(b, c), Straight(c, a)});
  }
  static kxSurface Flat() {
    return CompositeSurface(2, 2, [](double u, double v) { return kxVector(4 * u, 4 * v, 0); });
  }

  // The outer triangle runs counterclockwise and the hole clockwise, so their normals are z and
  // -z.
  const kxBound outer = Triangle(o, 4 * x, 4 * y), hole = Triangle(x + y, x + 2 * y, 2 * x + y);
  // Its sides are about 1e-4 long, below the tolerance that Generate passes, so it makes no face.
  const kxBound dot = Triangle(o, 1e-4 * x, 1e-4 * y);
  kxArray<kxSurface*> made;
};

TEST_F(Faces, GetTheirHolesAndSurfaces) {
  const kxSurface flat = Flat();
  for (const kxSurface& surface : {kxSurface(), flat, flat.RevNorm()}) {
    Step([&] {
      const kxArray<kxSfSet*> sets =
          Generate(ArrayOf({hole, dot, outer, kxBound(), hole}), {2, -1, -1, 2, 1},
                   ArrayOf({kxSurface(), kxSurface(), surface, kxSurface(), kxSurface()}));
      ASSERT_EQ(sets.Size(), 1);
      ASSERT_EQ(made.Size(), 5);
      EXPECT_EQ(std::ranges::count(made, nullptr), 4);
      EXPECT_EQ(made[2]->SfData(), surface.SfData());
      EXPECT_EQ(made[2]->TstNorm(), surface.TstNorm());

      const kxFace* const face = made[2]->SfFc();
      EXPECT_EQ(face->FcShl(), sets[0]->SsShl());
      ASSERT_EQ(kxRing::Count(face->TopLp()), 2);
      double area;
      EXPECT_TRUE(Near(face->OutLp()->LpNorm(&area, nullptr), z));
      EXPECT_DOUBLE_EQ(area, 8);
      EXPECT_TRUE(Near(face->OutLp()->RingLp()->LpNorm(nullptr, nullptr), -z));
    });
  }
  EXPECT_EQ(Count(), (Counts{3, 3, 18, 18}));

  Step([&] { EXPECT_EQ(Generate(ArrayOf({dot, hole}), {-1, 0}).Size() + made.Size(), 0); });
  EXPECT_EQ(Count()[0], 3);
}

TEST_F(Faces, TellWhichLoopsRunWithTheLargest) {
  const kxBound island = Triangle(x + y, 2 * x + y, x + 2 * y),
                slit = Triangle(x + y, 2 * x + y, 1.5 * x + y);
  const struct {
    kxBound first, second;
    // The second loop always belongs to the face of the first, yet directions are measured against
    // the larger one. When the hole comes first it is the outer loop by position and still reports
    // kxDirHole. The slit has its three corners on one line and so has no direction.
    kxDirStat ofFirst, ofSecond;
  } cases[] = {{outer, hole, kxDirOuter, kxDirHole},
               {hole, outer, kxDirHole, kxDirOuter},
               {outer, island, kxDirOuter, kxDirOuter},
               {outer, slit, kxDirOuter, kxDirNone}};
  for (const auto& c : cases) {
    Step([&] {
      Generate(ArrayOf({c.first, c.second}), {-1, 0});
      const kxLoop* const loop = made[0]->SfFc()->OutLp();
      EXPECT_EQ(loop->LpDir(), c.ofFirst) << &c - cases;
      EXPECT_EQ(loop->RingLp()->LpDir(), c.ofSecond) << &c - cases;
      EXPECT_EQ(loop->LpHf()->MateHf()->HfLp()->LpDir(), kxDirNone);  // of the face without surface
    });
  }
}

TEST_F(Faces, TellTheirSmoothJointsWhicheverWayTheEdgesRun) {
  // Smooth only where the line runs into the bow.
  const kxBound bound = BoundOf({Straight(o, x), Bow(x, 4 * x + 3 * y, -y), Straight(4 * x + 3 * y, o)});
  for (int turned = 0; turned < 8; ++turned) {
    Step([&] {
      Generate(ArrayOf({bound}), {-1});
      // The halves are collected before edges are turned, and bit i of turned decides for edge i.
      // With turned = 5 the first and third edges are exchanged.
      const kxArray<kxHalf*> halves = kxRing::All(made[0]->SfFc()->OutLp()->LpHf());
      for (int i = 0; i < 3; ++i) {
        if (turned >> i & 1) kx_World->Euler()->XchgHf(halves[i]->HfEd());
      }
      for (const kxHalf* half : halves) {
        const kxHalf* const next = half->NextHf();
        const kxCntStat stat = Near(next->HfVx()->VxPt()->PosPrm(), x) ? kxCntPosition : kxCntNone;
        EXPECT_EQ(half->CntStat(next, kxCntPosition), stat) << turned;
        // The mates run the other way, so the mate of next comes before that of half and the
        // question is put in reverse.
        EXPECT_EQ(next->MateHf()->CntStat(half->MateHf(), kxCntPosition), stat) << turned;
        // In a loop of three sides, half does not follow next directly, and this wrong order has
        // to be refused.
        EXPECT_EQ(Raised([&] { next->CntStat(half, kxCntPosition); }), "Assert");
      }
    });
  }
}

TEST_F(Faces, RefuseBeforeTheyBuild) {
  const kxArray<kxBound> two = ArrayOf({outer, hole});
  const kxSurface plane = kxSurface().Plane(o, z);
  // A good bound goes first, so the bad one must be found before that first face is built. Refusal
  // would see any remainder in the dump.
  const auto after = [&](const kxBound& bound) { return ArrayOf({outer, bound}); };
  const kxBound lens = BoundOf({Bow(o, x, y), Straight(x, o)});
  const std::pair<const char*, std::function<void()>> cases[] = {
      {"InvBound",
       [&] {
         Generate(after(BoundOf({Straight(o, x), Straight(x, y)})), {-1, -1});
       }},
      {"InvBound",
       [&] {
         // The second side starts at y, not where the first one ends.
         Generate(after(BoundOf({Straight(o, x), Straight(y, o)})), {-1, -1});
       }},
      {"InvSsType",
       [&] {
         Generate(after(lens), {-1, -1}, {}, kxSsLines);
       }},
      {"InvSsType",
       [&] {
         Generate(after(BoundOf({BowOrCircle(x, x)})), {-1, -1}, {}, kxSsBezier);
       }},
      {"InvSsType",
       [&] {
         Generate(two, {-1, 0}, ArrayOf({Flat(), kxSurface()}), kxSsBezier);
       }},
      {"InvSsType",
       [&] {
         Generate(two, {-1, 0}, ArrayOf({Flat(), plane}));
       }},
      {"InvSsType",
       [&] {
         Generate(after(BoundOf({Polyline(o, x), Straight(x, o)})), {-1, -1});
       }},
      {"InvSsType",
       [&] {
         Generate(two, {-1, -1}, ArrayOf({Flat(), Roof()}));
       }},
      {"Assert", [&] { Generate(two, {-1}); }},
      {"Assert",
       [&] {
         Generate(two, {-1, 2});
       }},
      {"Assert",
       [&] {
         Generate(two, {-1, -2});
       }},
      {"Assert",
       [&] {
         // The second bound names itself as its outer bound.
         Generate(two, {-1, 1});
       }},
      {"Assert",
       [&] {
         Generate(two, {-1, 0}, ArrayOf({Flat()}));
       }},
      {"Assert",
       [&] {
         Generate(two, {-1, 0}, {}, static_cast<kxSsType>(3));
       }},
  };
  for (const auto& c : cases) EXPECT_EQ(Refusal(c.second), c.first) << "case " << &c - cases;

  const kxModel* const bare = NewModel(kxMdlNoIndex);
  EXPECT_EQ(Raised([&] { Generate(two, {-1, 0}); }), "Assert");
  EXPECT_EQ(bare->TopShl(), nullptr);
}

class Level0Faces : public Faces {
 protected:
  // The fixture runs with other geometry and topology modules. Surfaces passed by the caller need
  // a module that this setup lacks, even if they are empty.
  Level0Faces() : Faces(new kxGeom1, new kxTopo0) {}
};

TEST_F(Level0Faces, AreInterpolatedFromLinesAndBezierCurves) {
  EXPECT_EQ(Refusal([&] { Generate(ArrayOf({outer}), {-1}, ArrayOf({kxSurface()})); }), "NoModule");
  EXPECT_EQ(Refusal([&] { Generate(ArrayOf({outer, BoundOf({BowOrCircle(x, x)})}), {-1, -1}); }), "InvEuler");
  Step([&] { Sew(PiercedBox().Bounds(), PiercedBox().FaceOf()); });
  EXPECT_EQ(Count(), (Counts{1, 10, 24, 16}));
}

// What a host's own class of operations can call.
struct Steps : kxSsOp0 {
  using kxSsOp0::chkDepSf;
  using kxSsOp0::DelEdge;
  using kxSsOp0::GenBndShl;
  using kxSsOp0::GlueSfShl;
};

TEST_F(Faces, CanBeBuiltAndSewnInSteps) {
  // The first three triangles share the side from o to z, which is one too many to pair. The
  // fourth shares the side from x to z with the first alone, so those two are joined and four
  // shells become three.
  const Sheets sheets = {{o, z, x, y, -x, x + z}, {{{0, 1, 2}}, {{1, 0, 3}}, {{1, 0, 4}}, {{2, 1, 5}}}};
  Step([&] {
    Steps steps;
    kxArray<kxFace*> faces;
    const kxArray<kxShell*> shells =
        steps.GenBndShl(sheets.Bounds(), sheets.FaceOf(), {}, 1e-3, kxSsBezier, faces);
    // Both flags start with the opposite of what is expected, so the test notices if they are not
    // written.
    kxBool cleared = kxTrue, isCrowded = kxFalse;
    EXPECT_EQ(steps.GlueSfShl(shells, 1e-3, 0, 0, kxTrue, 0, nullptr, &cleared, &isCrowded).Size(), 3);
    EXPECT_TRUE(!cleared && isCrowded);

    kxSurface loose;
    EXPECT_EQ(steps.chkDepSf(faces[0]->FcSf(), kxSsBezier), kxSsBezier);
    EXPECT_EQ(Raised([&] { steps.chkDepSf(faces[0]->FcSf(), kxSsLines); }), "InvSurface");
    EXPECT_EQ(Raised([&] { steps.chkDepSf(&loose, kxSsAll); }), "TempElem");

    // Looks for the edge between faces 0 and 3. The loop ends only because these two were glued
    // before.
    kxHalf* seam = faces[0]->OutLp()->LpHf();
    while (seam->MateHf()->HfLp()->LpFc() != faces[3]) seam = seam->NextHf();
    // Removing the seam merges the two triangles into one face. From 12 edges and 12 vertices,
    // gluing leaves 11 and 10, and this step leaves 10 and 10.
    steps.DelEdge(seam, seam->MateHf(), nullptr, nullptr);
  });
  EXPECT_EQ(Count(), (Counts{3, 3, 10, 10}));
}

TEST_F(Sewing, CanBeCancelledWhenMemoryRunsOut) {
  const Sheets sheets = Squares(2, 1);
  // Built outside the part whose allocations fail, so the same input serves each attempt. Lifting
  // one end of each curve makes gaps, so closing them is exercised as well.
  const kxArray<kxBound> bounds =
      sheets.Bounds([](const kxVector& a, const kxVector& b) { return Bow(a, b + 1e-5 * z); });
  const kxIntAry faceOf = sheets.FaceOf();
  const std::string empty = Dump(model);
  kx_World->HstOp()->LcOpen(model, kxTrue, 0);
  FailEachAllocation(
      [&] {
        kx_World->CsOp()->Generate(bounds, 1e-3, kxCsAll, nullptr);
        Sew(bounds, faceOf);
      },
      [&] {
        kx_World->HstOp()->LcCancel(model);
        EXPECT_EQ(Dump(model), empty);
        // Opened again because the next attempt needs an open step, and so does the LcClose after
        // the last one.
        kx_World->HstOp()->LcOpen(model, kxTrue, 0);
      });
  kx_World->HstOp()->LcClose(model, nullptr);
  EXPECT_EQ(Count(), (Counts{2, 2, 15, 12}));
}

}  // namespace
