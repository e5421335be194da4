// The point, curve and surface libraries of both levels.
#include <gtest/gtest.h>

#include <memory>
#include <string>

#include "curve/kxCurve.h"
#include "curve/kxCvLib.h"
#include "curve/kxPoint.h"
#include "curve/kxPtLib.h"
#include "support/by_hand.h"
#include "support/raised.h"
#include "support/world.h"
#include "surface/kxSfLib.h"
#include "surface/kxSurface.h"

namespace {

// Calls the point, curve and surface libraries at levels 0 and 1 and compares positions,
// parameters, tolerances and errors with values worked out by hand. Points are tested first as
// results of evaluating curves and surfaces, then as records that are written, read back, cut
// short and damaged. The last tests cover a curve record without data and what each level refuses.
// The vectors here are shared by the tests; a and b lie 4 apart along x, which makes positions on
// their line easy to follow.
const kxVector a(1, 2, 3), b(5, 2, 3), x(1, 0, 0), z(0, 0, 1);

class LibraryTest : public WorldTest {
 protected:
  // What PosPrm holds depends on the space: a position in the model, or parameters on a curve or
  // surface. The comparison has tolerance 0, so the expected values must be exact.
  static void ExpectPoint(const kxPoint& point, kxSpType space, const kxVector& position, double tol) {
    EXPECT_EQ(point.SpType(), space);
    EXPECT_TRUE(point.PosPrm().IsSame(position, 0));
    EXPECT_EQ(point.PtTol(), tol);
  }

  const double eps1 = kx_Eps->Eps1(), eps0 = kx_Eps->Eps0();
};

TEST_F(LibraryTest, PointsAndTheirParameters) {
  const kxCurve line = kxCurve().Line(a, b, 0.25), back = line.RevDir();
  const kxSurface plane = kxSurface().Plane(a, z);
  for (const int level : {0, 1}) {
    kxPtLib* const lib = kx_World->PtLib(level);
    ExpectPoint(lib->Point(a, 0.25), kxSpModel, a, 0.25);
    // A single curve parameter is stored as the first coordinate, with the others zero.
    ExpectPoint(lib->Point(0.5, line.CvData()), kxSpCurve, kxVector(0.5, 0, 0), eps0);
    ExpectPoint(lib->Point(kxVector(0.5, 1, 0), line.CvData()), kxSpCurve, kxVector(0.5, 1, 0), eps0);
    EXPECT_EQ(lib->Point(0.5, line.CvData()).CvData(), line.CvData());
    ExpectPoint(lib->Point(kxVector(0.25, 0.5, 0), plane.SfData()), kxSpSurface, kxVector(0.25, 0.5, 0),
                eps0);

    // The parameter is that of the data, whichever way the curve runs.
    const kxPoint onCurve = lib->CvPos(back, 0.25);
    // The reversed line runs from x = 5 to x = 1, so 0.25 gives 5 - 0.25 * 4 = 4. In the data,
    // which runs from 1 to 5, the same place has parameter 1 - 0.25 = 0.75.
    ExpectPoint(onCurve, kxSpModel, kxVector(4, 2, 3), 0.25);
    // The model point carries exactly one further point, the one in parameter space.
    ASSERT_TRUE(onCurve.PtList() && !onCurve.PtList()->PtList());
    ExpectPoint(*onCurve.PtList(), kxSpCurve, kxVector(0.75, 0, 0), eps0);
    EXPECT_EQ(onCurve.PtList()->CvData(), line.CvData());

    kxVector position;
    plane.PosDrv(0.25, 0.5, &position);
    // Reversing the normal changes neither the position nor the two parameters, unlike the
    // direction of a curve.
    const kxPoint onSurface = lib->SfPos(plane.RevNorm(), 0.25, 0.5);
    ExpectPoint(onSurface, kxSpModel, position, eps1);
    ASSERT_TRUE(onSurface.PtList() && !onSurface.PtList()->PtList());
    ExpectPoint(*onSurface.PtList(), kxSpSurface, kxVector(0.25, 0.5, 0), eps0);
    EXPECT_EQ(onSurface.PtList()->SfData(), plane.SfData());
  }

  // The line of an edge without geometry lives on in the point.
  kxModel* const model = kxTestAccess::ByHand::Model();
  kxEdge* const edge = kxTestAccess::ByHand::Lamina(model, {a, b, kxVector()})->TopEd()->NextEd();
  kxPoint onEdge;
  onEdge.CvPos(*edge->EdCv(), 0.75);
  // On the line from a to b, 0.75 gives x = 1 + 0.75 * 4 = 4. The tolerance is that of the model.
  ExpectPoint(onEdge, kxSpModel, kxVector(4, 2, 3), model->MdlTol());
  // Evaluating the edge must not leave curve data in it; the point alone has the line.
  EXPECT_EQ(edge->EdCv()->CvData(), nullptr);
  ASSERT_TRUE(onEdge.PtList() && onEdge.PtList()->CvData());
  EXPECT_TRUE(onEdge.PtList()->CvData()->EndPnt().IsSame(b, 0));
  kxTestAccess::ByHand::Delete(model);
  EXPECT_EQ(Raised([] { kxPoint().CvPos(kxCurve(), 0.5); }), "Assert");
  EXPECT_EQ(Raised([] { kxPoint().SfPos(kxSurface(), 0.5, 0.5); }), "Assert");
}

TEST_F(LibraryTest, PointRecordsReadBackEqual) {
  const kxPoint points[] = {kxPoint(), kxPoint().Point(a, 0.25), kxPoint().Point(0.5, nullptr),
                            kxPoint().Point(kxVector(0.25, 0.5, 0), static_cast<kxSfData*>(nullptr))};
  for (const kxBool asText : {kxFalse, kxTrue}) {
    for (const kxPoint& point : points) {
      int len = 0, used = 0, again = 0;
      const std::unique_ptr<char[]> record(point.Encode(asText, &len));
      std::string input(record.get(), len);
      // One more character follows the record and is counted in the length passed, so used == len
      // shows that reading stops at the record's own end.
      input += asText ? "\n" : "x";
      kxPoint read;
      read.Decode(asText, input.data(), len + 1, &used);
      EXPECT_EQ(used, len);
      EXPECT_EQ(read.PtTol(), point.PtTol());
      const std::unique_ptr<char[]> copy(read.Encode(asText, &again));
      // Writing the point again and comparing the records covers whatever the format holds.
      EXPECT_EQ(std::string(copy.get(), again), std::string(record.get(), len));

      for (int cut = 0; cut < len; ++cut) {
        const std::string part(record.get(), cut);  // of its own length, so that reading on is found
        const std::unique_ptr<char[]> buffer(new char[cut]);
        part.copy(buffer.get(), cut);
        // Set to -1 so that the 0 expected below must have been written by Decode.
        used = -1;
        EXPECT_EQ(read.Decode(asText, buffer.get(), cut, &used).PtData(), nullptr);
        EXPECT_EQ(used, 0) << cut;
      }
    }
  }

  const struct {
    const char *text, *error;
  } damaged[] = {
      {"\tpoints \t0.0\t0\n", "InvFormat"},
      {"\tpoint  \t-1.0\t0\n", "Assert"},
      {"\tpoint  \t0.0\t1\n\tdata   \t3\n\t0.0\t0.0\t0.0\n", "InvFormat"},
  };
  for (const auto& c : damaged) {
    std::string text = c.text;
    int used = 0;
    EXPECT_EQ(Raised([&] { kxPoint().Decode(kxTrue, text.data(), text.size(), &used); }), c.error);
  }
}

TEST_F(LibraryTest, ACurveWithoutDataHasNoToleranceOfItsOwn) {
  // The length passed below is sizeof text - 1, which leaves out the terminating zero.
  char text[] = "\tcurve  \t0\t1\t0.5\t0\n";
  int used = 0;
  kxCurve read;
  read.Decode(kxTrue, text, sizeof text - 1, &used);
  EXPECT_GT(used, 0);
  EXPECT_TRUE(read.TstDir() && !read.TstAuto());
  // The 0.5 in the record doesn't come back: without data the curve answers with the general eps1.
  EXPECT_EQ(read.CvTol(), eps1);
  EXPECT_EQ(read.IsValid(), kxStatOk);
}

// What makes or reads the kinds of curves and surfaces beyond lines and planes.
TEST_F(LibraryTest, LevelsOfferLinesAndPlanes) {
  int used = 0;
  char curve[] = "\tcurve  \t0\t0\t0.0\t9\n\tline   ";
  const kxDoubleAry numbers;
  const kxArray<kxVector> vectors;
  for (const int level : {0, 1}) {
    kxCvLib* const curves = kx_World->CvLib(level);
    kxSfLib* const surfaces = kx_World->SfLib(level);
    EXPECT_TRUE(curves->Line(a, b, 0.0).EndPnt().IsSame(b, 0));
    EXPECT_EQ(curves->Line(x, z, static_cast<kxSfData*>(nullptr)).SpType(), kxSpSurface);
    EXPECT_EQ(surfaces->Plane(a, z).SfType(), kxSfIsPlane);
    // The length along V is 2 * 4 = 8, the second scale times the second extent; the first pair
    // would give 3.
    EXPECT_EQ(surfaces->Plane(1, 2, a, x, kxVector(0, 1, 0), z, 0, 0, 3, 4).PrmLen(kxPrmV), 8);

    const std::string none = "NoModule";
    // The same text, which ends right after its second keyword, gets as far as an assertion at
    // level 0, while level 1 refuses it with NoModule.
    EXPECT_EQ(Raised([&] { curves->Decode(kxTrue, curve, sizeof curve - 1, &used); }),
              level == 0 ? "Assert" : none);
  }
  // Only level 0 is asked here, and NoModule is expected although the curve is empty, which
  // elsewhere raises Assert.
  EXPECT_EQ(Raised([&] { kx_World->SfLib(0)->Revol(kxCurve(), a, z, numbers, 0); }), "NoModule");
  EXPECT_EQ(Raised([&] { kx_World->SfLib(0)->Decode(kxTrue, "", 0, &used); }), "NoModule");
}

}  // namespace
