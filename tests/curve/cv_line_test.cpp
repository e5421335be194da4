/*
 * Checks straight lines against answers worked out by hand: their record, evaluation, projection,
 * intersections, dividing, merging and movement. Many tests walk a table of cases, and the
 * position in the table is printed when a check fails. Lines are built in model space or in that
 * of a surface, and calls that need the one or mix both are expected to assert. The tests share
 * only constants, so their order doesn't matter.
 */
#include "curve/kxCvLine.h"

#include <gtest/gtest.h>

#include <functional>
#include <memory>
#include <string>

#include "foundation/kxBox.h"
#include "foundation/kxMatrix.h"
#include "foundation/kxStr.h"
#include "mesh/kxPolyln.h"
#include "support/maths.h"
#include "support/raised.h"
#include "surface/kxSfPlane.h"

namespace {

using Line = kxCvLine;

// The space matters to callers: IntPlane and IsPlanar assert for a line made by Uv, and IntLine
// and IsSame assert when the two lines are in different spaces.
Line Model(const kxVector& p, const kxVector& q) { return {p, q, kxSpModel}; }
Line Uv(const kxVector& p, const kxVector& q) { return {p, q, kxSpSurface}; }

// Encode hands over an array that the caller has to delete, and its length through len. The string
// is built from that length because a binary record may contain zero bytes.
std::string Encoded(const Line& line, kxBool asText) {
  int len = 0;
  const std::unique_ptr<char[]> record(line.Encode(asText, &len));
  EXPECT_LE(len, line.MaxLen(asText));
  return {record.get(), static_cast<std::size_t>(len)};
}

const kxVector p(1, 2, 3), q(5, -2, 4);

}  // namespace

TEST(Line, ReadsItsRecordBack) {
  for (kxBool asText : {kxTrue, kxFalse}) {
    for (kxSpType space : {kxSpModel, kxSpSurface}) {
      // Values that are hard to write: a third has no finite decimals, and the others are
      // extremely small or large.
      const Line line({0.1, -1e-300, 1 / 3.0}, {-1e99, 0, 2}, space);
      // The extra character shows that reading stops at the end of the record and doesn't count
      // what follows.
      const std::string record = Encoded(line, asText) + "\n";
      int used = 0;
      const Line read(asText, record.data(), static_cast<int>(record.size()), &used);
      EXPECT_EQ(used, static_cast<int>(record.size()) - 1);
      EXPECT_EQ(read.SpType(), space);
      // Text keeps about 15 digits, and on 1e99 that leaves an error of up to 1e84. The binary
      // record has to give the numbers back unchanged.
      EXPECT_TRUE(read.IsSame(&line, asText ? 1e84 : 1e-300));

      // A record cut short anywhere reports 0 characters used and leaves a line in model space,
      // even if the record was of a surface line. The 9 shows that the count is written.
      for (int cut = 0; cut < used; ++cut) {
        int cutUsed = 9;
        const Line part(asText, record.data(), cut, &cutUsed);
        EXPECT_EQ(cutUsed, 0);
        EXPECT_EQ(part.SpType(), kxSpModel);
      }
    }
  }
  const auto read = [](const std::string& record) {
    int used;
    Line(kxTrue, record.data(), static_cast<int>(record.size()), &used);
  };
  const std::string record = Encoded(Model(p, q), kxTrue) + "\n";
  // A tab, the name padded to seven characters, a tab, the space and a line end make 11
  // characters. The substr calls below rely on this: 8 is the second tab, and 10 the line end
  // after the space.
  EXPECT_EQ(record.substr(0, 11), "\tline   \t0\n");
  EXPECT_EQ(Raised([&] { read("\tplane  " + record.substr(8)); }), "InvFormat");
  EXPECT_EQ(Raised([&] { read("\tline   \t2" + record.substr(10)); }), "InvFormat");
  EXPECT_EQ(Raised([&] { read("\tline   \t-1" + record.substr(10)); }), "InvFormat");
}

TEST(Line, Evaluates) {
  // With ends as far apart as 0.1 and 1e9, start plus difference need not round to the end. The
  // points at t = 0 and t = 1 are nevertheless required to be exact.
  const Line line = Model({0.1, 0.2, 0.3}, {1e9, 7, 7});
  const kxVector d = line.EndPnt() - line.StrPnt();
  for (double t : {0.0, 0.25, 1.0, -3.0}) {
    kxVector pos, d1, d2(1, 1, 1), curvature(1, 1, 1);
    line.PosDrv(t, &pos, &d1, &d2);
    line.CrvVec(t, &curvature);
    if (t == 0 || t == 1) {
      EXPECT_TRUE(Near(pos, t == 0 ? line.StrPnt() : line.EndPnt(), 0));
    }
    EXPECT_TRUE(Near(pos, line.StrPnt() + t * d, 1e-6));
    EXPECT_TRUE(Near(d1, d, 0));
    EXPECT_TRUE(Near(d2, {}, 0));
    EXPECT_TRUE(Near(curvature, {}, 0));
  }
  EXPECT_DOUBLE_EQ(line.Length(0.25, 0.75), d.Length() / 2);

  // A line needs only its two ends, whatever count is asked for, and the indices are 0, 1 and the
  // closing -1.
  kxPolyln polyline = line.Polyline(kxTsFull, 9, 0);
  ASSERT_EQ(polyline.PntSize(), 2);
  ASSERT_EQ(polyline.IdxSize(), 3);
  EXPECT_TRUE(Near(polyline.GetPnt(1), line.EndPnt(), 0));
  EXPECT_EQ(polyline.GetIdx(2), -1);

  // The array starts with seven entries and has to shrink to two. The points aren't wanted here,
  // so null is passed for them.
  kxDoubleAry params(7);
  line.PassPnt(kxTsFull, 9, &params, nullptr, 0);
  EXPECT_EQ(std::vector<double>(params.begin(), params.end()), (std::vector<double>{0, 1}));

  // The ends are in mixed order, so the box has to sort each coordinate. A tolerance of 0 still
  // gives the box 1e-9.
  const kxBox box = Uv({3, 1, 0}, {0, 2, 0}).BndBox(0);
  EXPECT_EQ(box.BoxTol(), 1e-9);
  EXPECT_TRUE(Near(box.MinPnt(), {0, 1, 0}, 0) && Near(box.MaxPnt(), {3, 2, 0}, 0));
}

TEST(Line, SumsToTheAreaOfAPolygon) {
  const kxVector polygon[] = {{0, 0, 0}, {4, 0, 0}, {4, 3, 0}, {1, 5, 0}};
  kxVector sum;
  for (int i = 0; i < 4; ++i) {
    const Line side = Model(polygon[i], polygon[(i + 1) % 4]);
    // Half the cross products of successive corners add up to the area: (0 + 12 + 17 + 0) / 2 =
    // 14.5. Splitting each side at 0.3 shows that partial results add up too.
    sum += side.MeanVec(0, 0.3) + side.MeanVec(0.3, 1);
  }
  EXPECT_TRUE(Near(sum, {0, 0, 14.5}));
}

TEST(Line, ProjectsAndClassifiesPoints) {
  const Line line = Model({0, 0, 0}, {10, 0, 0}), point = Model({1, 1, 0}, {1, 1, 0});
  const struct {
    const Line& line;
    kxVector p;
    bool found;  // bounded
    double t, dist;
    // 0 means that the point isn't on the line, 1 that it is at an end and 2 that it is between
    // the ends. On the line of no length it can only be at an end.
    int side;  // PrmPnt, bounded
  } cases[] = {
      {line, {5, 3, 0}, true, 0.5, 3, 0},
      {line, {5, 0, 0}, true, 0.5, 0, 2},
      {line, {0, 0, 0}, true, 0, 0, 1},
      {line, {10, 0, 0}, true, 1, 0, 1},
      {line, {10 + 5e-7, 0, 0}, true, 1, 5e-7, 1},
      {line, {-5e-7, 0, 0}, true, 0, 5e-7, 1},
      {line, {12, 0, 0}, false, 1.2, 0, 0},
      {line, {-2, 0, 0}, false, -0.2, 0, 0},
      {point, {1, 4, 4}, true, 0.5, 5, 0},
      {point, {1, 1, 0}, true, 0.5, 0, 1},
  };
  for (const auto& c : cases) {
    kxVector foot;
    double t, dist;
    EXPECT_EQ(c.line.ProjPnt(c.p, &foot, &t, &dist, kxTrue, 0, kxFalse, 0), c.found) << &c - cases;
    // These are filled in even when no foot lies between the ends: x = 12 gives t = 1.2 and
    // distance 0. Within 5e-7 of an end, t becomes that end and dist keeps the gap.
    EXPECT_NEAR(t, c.t, 1e-15);
    EXPECT_NEAR(dist, c.dist, 1e-15);
    EXPECT_TRUE(Near(foot, c.line.PosPnt(t)));
    EXPECT_EQ(c.line.ProjPnt(c.p, nullptr, &t, nullptr, kxTrue, 0, kxFalse, 0), c.found) << &c - cases;
    // Without bounds only the limit of 4 decides, so the point 5 away is refused.
    EXPECT_EQ(c.line.ProjPnt(c.p, nullptr, nullptr, nullptr, kxFalse, 4, kxFalse, 0), c.dist <= 4);
    EXPECT_EQ(c.line.PrmPnt(c.p, nullptr, &t, kxTrue), c.side) << &c - cases;
    EXPECT_TRUE(c.side == 0 || (t >= 0 && t <= 1));
    EXPECT_EQ(c.line.PrmPnt(c.p, nullptr, nullptr, kxFalse), c.dist <= 1e-6 ? kxIntSame : kxIntNone);
  }
}

TEST(Line, MeetsOtherLines) {
  const kxVector x(1, 0, 0);
  const Line line = Model({0, 0, 0}, {10, 0, 0});
  const struct {
    Line a, b;
    // 3 stands for a meeting point, 1 for a common line, 0 for parallel lines apart and -1 for
    // skew ones. slot is the answer of the call through the base type, which gives 0 for skew
    // lines as well.
    int result, slot;
    double t1, t2;
  } cases[] = {
      {line, Model({3, -2, 0}, {3, 2, 0}), 3, 3, 0.3, 0.5},   // crossing
      {line, Model({3, 1, 0}, {3, 2, 0}), 3, 3, 0.3, -1},     // where the lines go on
      {line, Model({3, -2, 1}, {3, 2, 1}), -1, 0, 0.3, 0.5},  // skew
      {line, Model({4, 0, 0}, {6, 0, 0}), 1, 1, 0.5, 0.5},    // on one line
      {line, Model({4, 1, 0}, {6, 1, 0}), 0, 0, 0.5, 0.5},    // parallel
      {line, Model({4, 0, 0}, {4, 0, 0}), 1, 1, 0.4, 0.5},    // a point on it
      {Model(x, x), line, 1, 1, 0.5, 0.1},
      {Model(x, x), Model(2 * x, 2 * x), 0, 0, 0.5, 0.5},
      {Model(x, x), Model(x, x), 1, 1, 0.5, 0.5},
      {Uv({0, 0, 0}, {1, 0, 0}), Uv({0.3, 0.5, 0}, {0.3, 1, 0}), 3, 3, 0.3, -1},
      // Nearly parallel: they meet a million lengths away.
      {Model({0, 0, 0}, {1, 0, 0}), Model({0, 1, 0}, {1, 1 - 1e-6, 0}), 3, 3, 1e6, 1e6},
  };
  for (const auto& c : cases) {
    kxVector p1, p2;
    double t1, t2;
    EXPECT_EQ(c.a.IntLine(c.b, &p1, &p2, &t1, &t2, kxFalse), c.result) << &c - cases;
    // The tolerance grows with the parameter, since the nearly parallel lines meet at 1e6: they
    // start 1 apart and close in by 1e-6 per length.
    EXPECT_NEAR(t1, c.t1, 1e-9 * (1 + std::abs(c.t1))) << &c - cases;
    EXPECT_NEAR(t2, c.t2, 1e-9 * (1 + std::abs(c.t2))) << &c - cases;
    EXPECT_TRUE(Near(p1, c.a.PosPnt(t1)) && Near(p2, c.b.PosPnt(t2)));
    // With the last argument set, a skew pair is answered with 3 like a crossing one.
    EXPECT_EQ(c.a.IntLine(c.b, nullptr, nullptr, nullptr, nullptr, kxTrue), c.result == -1 ? 3 : c.result);

    // Starts with two entries, so that a call without a meeting point is seen to empty it.
    kxArray<kxVector> points(2);
    kxDoubleAry params;
    const kxCvData& data = c.a;
    // The parameter returned is that on the line passed in, t2, and not the one on the line asked.
    EXPECT_EQ(data.IntLine(&c.b, &points, nullptr, nullptr, &params, 0), c.slot) << &c - cases;
    ASSERT_EQ(points.Size(), c.slot == 3);
    ASSERT_EQ(params.Size(), c.slot == 3);
    EXPECT_TRUE(c.slot != 3 || (Near(points[0], p1) && params[0] == t2));
  }
  EXPECT_EQ(Raised([&] { line.IntLine(Uv({}, x), nullptr, nullptr, nullptr, nullptr, kxTrue); }), "Assert");
}

TEST(Line, MeetsPlanes) {
  // The plane z = 2. A line from z = 4 down to 0 meets it at 0.5, and one from 0 to 1 at t = 2,
  // beyond its end, so the line counts as endless. Lying in the plane gives 1, staying beside it
  // 0, and both leave t at 9.
  const kxSfPlane plane({0, 0, 2}, {0, 0, 1});
  const struct {
    kxVector start, end;
    int result;
    double t;
  } cases[] = {{{1, 1, 0}, {1, 1, 1}, 3, 2}, {{1, 1, 4}, {3, 3, 0}, 3, 0.5}, {{0, 0, 2}, {5, 5, 2}, 1, 9},
               {{0, 0, 1}, {5, 5, 1}, 0, 9}, {{3, 4, 2}, {3, 4, 2}, 1, 9},   {{3, 4, 1}, {3, 4, 1}, 0, 9}};
  for (const auto& c : cases) {
    const Line line = Model(c.start, c.end);
    kxVector point;
    double t = 9, u = 9, v = 9;
    EXPECT_EQ(line.IntPlane(plane, &point, &t, &u, &v), c.result) << &c - cases;
    EXPECT_EQ(t, c.t);
    if (c.result == 3) {
      EXPECT_TRUE(Near(point, line.PosPnt(t)));
      EXPECT_TRUE(Near(point, plane.PosPnt(u, v)));
    }
  }
  EXPECT_EQ(Raised([&] { Uv({}, p).IntPlane(plane, nullptr, nullptr, nullptr, nullptr); }), "Assert");
}

TEST(Line, ShapeTests) {
  const Line line = Model(p, q);
  const Line turned = Model(q, p);
  EXPECT_TRUE(line.IsSame(&line, 0));
  EXPECT_FALSE(line.IsSame(&turned, 0));
  // A tolerance of 0 doesn't mean exact here: a deviation of 5e-7 still passes, one of 0.1
  // doesn't.
  EXPECT_TRUE(Model({0, 0, 1}, {5, 5, 1 + 5e-7}).OnPlane({9, 9, 1}, {0, 0, 1}, 0));
  EXPECT_FALSE(Model({0, 0, 1}, {5, 5, 1.1}).OnPlane({9, 9, 1}, {0, 0, 1}, 0));

  // A line lies in many planes, so any unit normal at right angles to it will do, and even the
  // line of no length has to get one. The middle is reported whether or not the line is
  // degenerate.
  const kxVector directions[] = {{1, 2, 3}, {0, 0, 5}, {0, 3, 0}, {0, 0, 0}};
  for (const kxVector& d : directions) {
    kxVector normal, middle;
    EXPECT_TRUE(Model(p, p + d).IsPlanar(nullptr, &normal, 0));
    EXPECT_NEAR(normal * d, 0, 1e-12);
    EXPECT_NEAR(normal.Length(), 1, 1e-12);
    EXPECT_EQ(Model(p, p + d).IsDegen(&middle, 0), d.IsZero(0));
    EXPECT_TRUE(Near(middle, p + d * 0.5));
  }
  const Line uv = Uv({0, 0, 0}, {1, 1, 0});
  EXPECT_EQ(Raised([&] { uv.IsPlanar(nullptr, nullptr, 0); }), "Assert");
  EXPECT_EQ(Raised([&] { uv.IsSame(&line, 0); }), "Assert");
  EXPECT_EQ(Raised([&] { line.AdjVec(kxPrmStart, p); }), "InvCvType");
}

TEST(Line, DividesAndMergesAgain) {
  for (const Line& line : {Model({0, 0, 0}, {10, 0, 0}), Uv({0, 1, 0}, {1, 1, 0})}) {
    for (const auto& [t0, t1] : {std::pair(0.2, 0.7), {0.0, 0.7}, {0.2, 1.0}, {0.0, 1.0}}) {
      kxBool done = kxFalse;
      kxCvData *before, *after;
      // The middle part is returned and the outer two come through pointers, null where nothing is
      // left over. The caller owns the parts, so they go straight into kxPtr.
      const kxPtr<kxCvData> middle(line.Divide(t0, t1, &done, &before, &after));
      const kxPtr<kxCvData> first(before), last(after);
      ASSERT_TRUE(done && middle);
      EXPECT_EQ(first != nullptr, t0 > 0);
      EXPECT_EQ(last != nullptr, t1 < 1);

      double m0, m1;
      // Called on the middle part with its neighbours, either of which may be null. m0 and m1 tell
      // where the joints lie on the merged line, which are the parameters it was divided at.
      const kxPtr<kxCvData> merged(middle->Merge(first, last, &done, &m0, &m1));
      ASSERT_TRUE(done && merged && merged->IsSame(&line, 0));
      EXPECT_NEAR(m0, t0, 1e-12);
      EXPECT_NEAR(m1, t1, 1e-12);
    }
  }
  const Line line = Model({0, 0, 0}, {10, 0, 0});
  // Equal parameters are allowed and give a line of no length; only a reversed range asserts.
  const kxPtr<kxCvData> point(line.Divide(0.5, 0.5, nullptr, nullptr, nullptr));
  EXPECT_TRUE(point->IsDegen(nullptr, 0));
  EXPECT_EQ(Raised([&] { line.Divide(0.6, 0.5, nullptr, nullptr, nullptr); }), "Assert");

  // Three followers that can't be merged: one turns a corner, one leaves a gap of 1, and one
  // starts at the end but runs back over the line. Merge then returns null and clears done.
  const Line angle = Model({10, 0, 0}, {10, 5, 0}), gap = Model({11, 0, 0}, {12, 0, 0});
  const Line back = Model({10, 0, 0}, {5, 0, 0});
  for (const Line* next : {&angle, &gap, &back}) {
    kxBool done = kxTrue;
    EXPECT_EQ(line.Merge(nullptr, next, &done, nullptr, nullptr), nullptr);
    EXPECT_FALSE(done);
  }
}

TEST(Line, ChangesLikeItsPoints) {
  // Dividing by the length of (1, 2, 3), the root of 14, makes a unit vector, which Rotate insists
  // on: twice the axis asserts below.
  const kxVector centre(1, 1, 0), axis = kxVector(1, 2, 3) / std::sqrt(14.0);
  const kxMatrix m = kxMatrix().Rotate(axis, 0.7).Scale(1, 2, 3).Move({3, 4, 5});
  const struct {
    std::function<void(Line&)> change;
    // Takes its vector by value, so that the constants p and q stay as they are whatever the
    // mapping does.
    std::function<kxVector(kxVector)> map;
  } cases[] = {
      {[&](Line& l) { l.Move(axis); }, [&](kxVector v) { return v.Move(axis); }},
      {[&](Line& l) { l.Rotate(centre, axis, 2); }, [&](kxVector v) { return v.Rotate(centre, axis, 2); }},
      {[&](Line& l) { l.Scale(centre, -2); }, [&](kxVector v) { return v.Scale(centre, -2); }},
      {[&](Line& l) { l.Mirror(centre, axis); }, [&](kxVector v) { return v.Mirror(centre, axis); }},
      {[&](Line& l) { l.Trans(m); }, [&](kxVector v) { return v * m; }},
  };
  for (const auto& c : cases) {
    Line line = Model(p, q);
    c.change(line);
    EXPECT_TRUE(Near(line.StrPnt(), c.map(p)) && Near(line.EndPnt(), c.map(q))) << &c - cases;
  }
  Line line = Model(p, q);
  EXPECT_EQ(Raised([&] { line.Rotate(centre, 2 * axis, 1); }), "Assert");
  line.Reverse();
  EXPECT_TRUE(Near(line.StrPnt(), q, 0) && Near(line.EndPnt(), p, 0));

  // The line was reversed above, hence q comes first. centre has z = 0, so projecting onto the
  // plane through it just drops z.
  const kxPtr<kxCvData> flat(line.Planar(centre, {0, 0, 1}));
  EXPECT_TRUE(Near(flat->StrPnt(), {q.X(), q.Y(), 0}) && Near(flat->EndPnt(), {p.X(), p.Y(), 0}));

  // With the last argument false a new line comes back and the old one keeps its end. With true
  // the line itself is changed and returned, so that pointer must not go into a kxPtr.
  const kxPtr<kxCvData> adjusted(line.AdjPnt(kxPrmEnd, centre, kxCntNone, kxFalse));
  EXPECT_TRUE(Near(adjusted->EndPnt(), centre, 0) && Near(line.EndPnt(), p, 0));
  EXPECT_EQ(line.AdjPnt(kxPrmStart, centre, kxCntNone, kxTrue), &line);
  EXPECT_TRUE(Near(line.StrPnt(), centre, 0));
}
