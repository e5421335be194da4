/*
 * Checks points as free values, outside any model. A kxPoint is a handle over counted kxPtData:
 * copies share the data, and a change gives the changed point data of its own. A point in model
 * space can also carry a list of curve parameters, which is copied along with it. The tests go
 * from coordinates and transforms through copying, lists and failing allocations to tolerances and
 * the records that are written and read back.
 */
#include "curve/kxPoint.h"

#include <gtest/gtest.h>

#include <memory>
#include <string>
#include <vector>

#include "curve/kxCvLine.h"
#include "element/kxAtData.h"
#include "foundation/kxBox.h"
#include "foundation/kxMatrix.h"
#include "foundation/kxStr.h"
#include "support/failing_heap.h"
#include "support/raised.h"

namespace {

// A tolerance of 0 stands for the default of the point's space, as the test of tolerances shows.
kxPoint At(double x, double y, double z, double tol = 0) { return kxPoint(new kxPtData(x, y, z), tol); }
kxPoint OnCurve(double t) { return kxPoint(new kxPtData(t), nullptr); }

// A point with the curve parameters 1, 2, ..., n in its list.
kxPoint WithList(int n) {
  kxPoint point = At(1, 2, 3);
  // List returns a new point and leaves the old one alone, so the result is assigned back.
  // Position i is the current length of the list, which appends.
  for (int i = 0; i < n; ++i) point = point.List(OnCurve(i + 1), -1, i);
  return point;
}

// The main point leads to the first member and each member to the next through PtList. Each one
// must also name the main point, so the argument has to be the very object that owns the list.
std::vector<double> Params(const kxPoint& point) {
  std::vector<double> params;
  for (const kxPoint* p = point.PtList(); p; p = p->PtList()) {
    EXPECT_EQ(p->PtMain(), &point);
    params.push_back(p->T());
  }
  return params;
}

struct Record {
  // Must stay declared before text. Members are initialised in this order, so Encode writes the
  // length after the 0 is set; the other way round the 0 would wipe it out.
  int len = 0;
  std::unique_ptr<char[]> text;
  template <class T>
  Record(const T& value, kxBool asText) : text(value.Encode(asText, &len)) {}
};

}  // namespace

// The number of coordinates picks the space: three for the model, two for a surface, one for a
// curve. Asking for a coordinate of another space raises an error, while PosPrm fills the missing
// ones with 0.
TEST(Point, CoordinatesBelongToASpace) {
  const kxPoint xyz = At(1, 2, 3);
  const kxPoint uv(new kxPtData(0.25, 0.5), nullptr);
  const kxPoint t = OnCurve(2.5);
  EXPECT_EQ(xyz.Y(), 2);
  EXPECT_EQ(uv.V(), 0.5);
  EXPECT_EQ(t.T(), 2.5);
  EXPECT_TRUE(t.PosPrm().IsSame(kxVector(2.5, 0, 0), 0));
  EXPECT_EQ(Raised([&] { xyz.U(); }), "Assert");
  EXPECT_EQ(Raised([&] { uv.T(); }), "Assert");
  EXPECT_EQ(Raised([&] { t.X(); }), "Assert");
  EXPECT_EQ(Raised([&] { kxPoint().X(); }), "Assert");
  EXPECT_EQ(Raised([&] { kxPoint(new kxPtData(1, 2, 3), -1.0); }), "Assert");
  const kxPtr<kxCvData> line(new kxCvLine);
  // Data of a curve fit just a single parameter. Both refused points must also give back their
  // reference to the line, or the count below would exceed 2.
  EXPECT_EQ(Raised([&] { kxPoint(new kxPtData(1, 2, 3), line); }), "Assert");
  EXPECT_EQ(Raised([&] { kxPoint(new kxPtData(0.1, 0.2), line); }), "Assert");
  {
    const kxPoint onLine(new kxPtData(0.5), line);
    EXPECT_EQ(onLine.CvData(), line);
    EXPECT_EQ(onLine.SfData(), nullptr);
    EXPECT_EQ(line->RefCnt(), 2u);
  }
  EXPECT_EQ(line->RefCnt(), 1u);
}

TEST(Point, TransformsChangeOnlyThisPoint) {
  // All cases start from (2, 3, 4). Scaling by 2 about (1, 1, 1) gives 1 + 2*(2-1) = 3, then 5 and
  // 7. In the matrix the scaling acts before the move, so z becomes 4*2 + 1 = 9 and not (4+1)*2 =
  // 10.
  const struct {
    kxPoint& (*change)(kxPoint&);
    kxVector result;
  } cases[] = {
      {[](kxPoint& p) -> kxPoint& { return p.Move(kxVector(1, 1, 1)); }, {3, 4, 5}},
      {[](kxPoint& p) -> kxPoint& { return p.Scale(kxVector(1, 1, 1), 2); }, {3, 5, 7}},
      {[](kxPoint& p) -> kxPoint& { return p.Mirror(kxVector(1, 0, 0), kxVector(1, 0, 0)); }, {0, 3, 4}},
      {[](kxPoint& p) -> kxPoint& { return p.Rotate(kxVector(), kxVector(0, 0, 1), std::acos(-1)); },
       {-2, -3, 4}},
      {[](kxPoint& p) -> kxPoint& { return p.Trans(kxMatrix().Scale(2).Move(kxVector(0, 0, 1))); },
       {4, 6, 9}},
  };
  for (const auto& c : cases) {
    const kxPoint original = At(2, 3, 4);
    // Sharing the data with the original forces the first change to make new data. The original is
    // then the sole holder of the old data, and the second change works in place.
    kxPoint point = original;
    point.SetAttr(new kxAtInt("P!Note000"), 0);
    EXPECT_EQ(point.PtData(), original.PtData());
    EXPECT_EQ(&c.change(point), &point);
    EXPECT_TRUE(point.PosPrm().IsSame(c.result, 1e-12));
    EXPECT_TRUE(original.PosPrm().IsSame(kxVector(2, 3, 4), 0));
    EXPECT_EQ(original.PtData()->RefCnt(), 1u);
    // A changed point loses this attribute, whereas a plain copy keeps it.
    EXPECT_FALSE(kxIsObject<kxAtData>(point.GetAttr("P!Note000")));
    const kxPtData* own = point.PtData();
    EXPECT_EQ(c.change(point).PtData(), own);  // changed in place
  }
  EXPECT_EQ(kxPoint().Move(kxVector(1, 1, 1)).PtData(), nullptr);
}

TEST(Point, CopiesTakeTheListAndPlainAttributes) {
  kxPoint source = WithList(3);
  source.SetAttr(new kxAtInt("P!Note000"), 0);
  kxPoint copy = source;
  EXPECT_EQ(Params(copy), (std::vector<double>{1, 2, 3}));
  EXPECT_EQ(copy.PtData(), source.PtData());
  // The data are shared but the list is not: its members name their main point, so each copy needs
  // members of its own.
  EXPECT_NE(copy.PtList(), source.PtList());
  EXPECT_TRUE(kxIsObject<kxAtData>(copy.GetAttr("P!Note000")));

  const kxPoint own = source.Copy();
  EXPECT_EQ(own.PtData()->RefCnt(), 1u);
  EXPECT_EQ(Params(own), Params(source));
  const kxPoint bare = source.NoList(0.5);
  EXPECT_EQ(bare.PtList(), nullptr);
  EXPECT_EQ(bare.PtTol(), 0.5);
  EXPECT_EQ(source.NoList(-1).PtTol(), source.PtTol());

  copy = At(7, 8, 9);
  EXPECT_TRUE(Params(copy).empty());
  EXPECT_TRUE(kxIsObject<kxAtData>(copy.GetAttr("P!Note000")));  // its own attributes stay
  EXPECT_EQ(Params(source).size(), 3u);

  // The source sits in the list that the assignment throws away, so it must be read before that
  // list is deleted. The result is no longer a member of anything.
  source = *source.PtList();  // a member of its own list
  EXPECT_EQ(source.T(), 1);
  EXPECT_EQ(source.PtMain(), nullptr);
}

// Valid positions go from 0 to the length of the list, so 2 appends to a list of two and 3 raises
// InvNumber. An empty point adds nothing. The list takes no model points, and a curve parameter
// cannot carry one.
TEST(Point, ListPutsAParameterAtAPosition) {
  const kxPoint point = WithList(2);
  EXPECT_EQ(Params(point.List(OnCurve(9), -1, 0)), (std::vector<double>{9, 1, 2}));
  EXPECT_EQ(Params(point.List(OnCurve(9), -1, 1)), (std::vector<double>{1, 9, 2}));
  EXPECT_EQ(Params(point.List(OnCurve(9), -1, 2)), (std::vector<double>{1, 2, 9}));
  EXPECT_EQ(Params(point.List(kxPoint(), -1, 2)), (std::vector<double>{1, 2}));
  EXPECT_EQ(point.List(OnCurve(9), 0.25, 0).PtTol(), 0.25);
  EXPECT_EQ(Raised([&] { point.List(OnCurve(9), -1, 3); }), "InvNumber");
  EXPECT_EQ(Raised([&] { point.List(At(1, 1, 1), -1, 0); }), "Assert");
  EXPECT_EQ(Raised([&] { OnCurve(1).List(OnCurve(9), -1, 0); }), "Assert");
}

TEST(Point, AFailedCopyOrChangeLeavesThePointAsItWas) {
  const kxPoint source = WithList(3);
  kxPoint target = At(5, 5, 5).List(OnCurve(4), -1, 0);
  // A second holder of the data, so Move has to allocate new data instead of working in place. It
  // also restores the target before the second run.
  const kxPoint shared = target;
  const auto unchanged = [&] {
    EXPECT_EQ(target.X(), 5);
    EXPECT_EQ(Params(target), std::vector<double>{4});
    EXPECT_EQ(Params(source).size(), 3u);
    EXPECT_EQ(target.PtData()->RefCnt(), 2u);
  };
  EXPECT_GT(FailEachAllocation([&] { target.Move(kxVector(1, 0, 0)); }, unchanged), 0);
  EXPECT_EQ(target.X(), 6);
  target = shared;
  // Copying a list of three takes several allocations. A failure at a late one must not leave the
  // target with half a list.
  EXPECT_GT(FailEachAllocation([&] { target = source; }, unchanged), 2);
  EXPECT_EQ(Params(target).size(), 3u);
}

TEST(Point, TolerancesAndComparison) {
  const double epsMdl = kxCurEps().EpsMdl();
  EXPECT_EQ(At(0, 0, 0).PtTol(), epsMdl);
  EXPECT_EQ(OnCurve(0).PtTol(), kxCurEps().Eps0());
  EXPECT_EQ(kxPoint().PtTol(), kxCurEps().Eps1());

  // The distance is 0.005. The larger tolerance, 0.01, covers it; in the next line the larger one
  // is 0.004 and does not.
  EXPECT_TRUE(At(0, 0, 0, 0.001).IsSame(At(0.005, 0, 0, 0.01)));
  EXPECT_FALSE(At(0, 0, 0, 0.001).IsSame(At(0.005, 0, 0, 0.004)));
  // Both have the position (1, 0, 0), but points of different spaces are never the same.
  EXPECT_FALSE(At(1, 0, 0).IsSame(OnCurve(1)));
  EXPECT_TRUE(kxPoint().IsSame(kxPoint()));
  EXPECT_EQ(Raised([] { At(0, 0, 0).IsSame(kxPoint()); }), "Assert");

  const kxVector up(0, 0, 1);
  EXPECT_TRUE(At(4, 5, 0.5, 1).OnPlane(kxVector(), up));
  EXPECT_FALSE(At(4, 5, 0.5).OnPlane(kxVector(), up));
  EXPECT_EQ(Raised([&] { OnCurve(0).OnPlane(kxVector(), up); }), "Assert");

  EXPECT_EQ(At(1, 2, 3, 0.5).BndBox(0).BoxTol(), 0.5);
  EXPECT_EQ(Raised([] { At(1, 2, 3).BndBox(1); }), "Assert");
  EXPECT_EQ(Raised([] { OnCurve(1).BndBox(0); }), "Assert");
  EXPECT_EQ(Raised([] { kxPoint().BndBox(0); }), "Assert");
}

TEST(Point, Records) {
  EXPECT_EQ(std::string(Record(kxPoint(), kxTrue).text.get(), Record(kxPoint(), kxTrue).len),
            "\tpoint  \t0.000000000000000e+00\t0");
  // Reading back is compared with a tolerance of 0, so both the text and the binary form must
  // return exactly these values.
  const kxPtData data(kxVector(0.1, -2e300, 0), kxSpSurface);
  for (kxBool asText : {kxTrue, kxFalse}) {
    const Record record(data, asText);
    std::string input(record.text.get(), record.len);
    // A text record needs something after its last number to show that the number has ended. The
    // newline is not counted in used.
    if (asText) input += '\n';
    int used = -1;
    const kxPtData back(asText, input.data(), input.size(), &used);
    EXPECT_EQ(used, record.len);
    EXPECT_EQ(back.SpType(), kxSpSurface);
    EXPECT_TRUE(back.PosPrm().IsSame(data.PosPrm(), 0));

    // One character short is no error: used becomes 0 and the data stay at their default, so a
    // caller can tell that input is missing. A wrong keyword raises InvFormat instead.
    const kxPtData cutOff(asText, input.data(), record.len - 1, &used);
    EXPECT_EQ(used, 0);
    EXPECT_EQ(cutOff.SpType(), kxSpModel);
    input.replace(input.find("data"), 4, "dada");
    EXPECT_EQ(Raised([&] { kxPtData(asText, input.data(), input.size(), &used); }), "InvFormat");
  }
  // The 3 after the keyword names no space, so the record is refused although its coordinates are
  // readable.
  std::string noSpace = "\tdata   \t3\n\t1\t2\t3\n";
  int used = 0;
  EXPECT_EQ(Raised([&] { kxPtData(kxTrue, noSpace.data(), noSpace.size(), &used); }), "InvFormat");
}
