// Curves of edges: lines made on demand, and what display and exchange ask for.
#include <gtest/gtest.h>

#include <functional>
#include <vector>

#include "basic/kxBasic.h"
#include "curve/kxCvCircle.h"
#include "element/kxAtNames.h"
#include "euler/kxEuler.h"
#include "mesh/kxPolyln.h"
#include "support/by_hand.h"
#include "support/curves.h"
#include "support/maths.h"
#include "support/raised.h"
#include "support/world.h"

using ByHand = kxTestAccess::ByHand;

namespace {

// A right triangle in the plane z = 0 with legs of 4. The fixture's lamina and most further ones
// use these corners, so shells made from the same order have matching edges.
const kxVector corners[] = {{0, 0, 0}, {4, 0, 0}, {0, 4, 0}};

// The fixture's model holds one lamina of three edges, none of which gets a curve of its own here.
// Asking such an edge for a point therefore needs a line between its two vertices. Tests that need
// real geometry bend the edge first.
class EdgeCurveTest : public WorldTest {
 protected:
  EdgeCurveTest() : model(ByHand::Model()) {
    shell = ByHand::Lamina(model, {corners[0], corners[1], corners[2]});
    edge = shell->TopEd();
    kx_World->Basic()->ChgMdl(model);
  }
  ~EdgeCurveTest() override { ByHand::Delete(model); }

  // The arc from the edge's start to its end.
  kxCurve Arc(bool reversed) const {
    // The control points stand 0, 2, 2 and 0 above the edge, so the middle of the arc is (0 + 3*2
    // + 3*2 + 0) / 8 = 1.5 high. The box test relies on this number.
    const kxVector p = edge->EdCv()->StrPnt(), q = edge->EdCv()->EndPnt(), up(0, 0, 2);
    const kxCurve curve(
        reversed ? test::NewBezier({q, q + up, p + up, p}) : test::NewBezier({p, p + up, q + up, q}),
        model->MdlTol());
    // With reversed set the data run from q to p and RevDir turns the curve round again. Both
    // variants thus start at p and end at q, but differ in the direction flag over their data.
    return reversed ? curve.RevDir() : curve;
  }

  kxModel* const model;
  kxShell* shell;
  kxEdge* edge;
};

// Whether the curve has its line, which no accessor shows.
bool HasLine(const kxCurve* curve) { return kxTestAccess::Data(curve) != nullptr; }

}  // namespace

// Runs every query twice, first bare and then under a guard. A bare query must make its line and
// drop it again before returning, while a guard keeps the line until the end of its scope. The
// answers must agree in both cases.
TEST_F(EdgeCurveTest, AnEdgeWithoutGeometryHasALine) {
  const kxCurve* const curve = edge->EdCv();
  const kxVector p = edge->LfHf()->HfVx()->VxPt()->PosPrm(), q = edge->RtHf()->HfVx()->VxPt()->PosPrm();
  EXPECT_EQ(curve->IsValid(), kxStatOk);
  EXPECT_EQ(curve->CvTol(), model->MdlTol());
  EXPECT_EQ(curve->CvType(), kxCvIsLine);

  kxVector v, w, canonical[3];
  double t = 0;
  int n = 0;
  kxDoubleAry params;
  // The arc shares both ends with the edge, so IsSame has to compare the course of the curves and
  // not just their ends.
  const kxCurve other = Arc(false);
  // The line runs from p at parameter 0 to q at parameter 1. So 0.5 gives the middle, the first
  // derivative is q - p at both ends and the second one is zero. Queries that answer through
  // pointers use the comma operator: the call fills v first, then v is compared.
  const std::function<bool()> queries[] = {
      [&] { return Near(curve->StrPnt(), p) && Near(curve->EndPnt(), q); },
      [&] { return Near(curve->StrVec(), q - p) && Near(curve->EndVec(), q - p); },
      [&] { return curve->PosDrv(0.5, &v, nullptr, nullptr), Near(v, 0.5 * (p + q)); },
      [&] { return curve->CrvVec(0.5, &v), Near(v, kxVector()); },
      [&] { return curve->ProjPnt(p, &v, &t, nullptr, kxTrue, 0, kxFalse, 0) && t == 0; },
      [&] { return curve->PassPnt(kxTsFull, 1, &params, nullptr, 0), params.Size() == 2; },
      [&] { return std::abs(curve->Length(0, 1) - (q - p).Length()) < 1e-12; },
      [&] { return curve->Degree() == 1 && curve->BndStat() == kxBndOpen; },
      [&] { return curve->OnPlane(kxVector(), kxVector(0, 0, 1), 0) != 0; },
      [&] { return curve->IsLine(&v, &w, 0) && Near(v, p) && Near(w, q); },
      [&] { return !curve->IsCirc(nullptr, nullptr, nullptr, nullptr, nullptr, nullptr, 0); },
      [&] { return !curve->IsDegen(nullptr, 0); },
      [&] { return curve->IsSame(*curve, kxTrue, 0) && !curve->IsSame(other, kxTrue, 0); },
      [&] { return curve->IsSame(curve->Copy(), kxFalse, 0) != 0; },
      [&] { return !curve->CntStat(*edge->NextEd()->EdCv(), kxCntTangent); },
      [&] { return Near(curve->RevDir().StrPnt(), q); },
      [&] { return Near(curve->NoList(-1).StrPnt(), p); },
      [&] { return Near(curve->AdjPnt(kxPrmEnd, p + q, kxCntNone).EndPnt(), p + q); },
      [&] { return Near(curve->Closable(kxPrmEnd, p + q).EndPnt(), q); },
      [&] { return Near(curve->Divide(0, 0.5, nullptr, nullptr, nullptr).EndPnt(), 0.5 * (p + q)); },
      [&] { return curve->Merge(kxCurve(), kxCurve(), nullptr, nullptr, nullptr).CvData() != nullptr; },
      [&] { return Near(curve->Planar(kxVector(), kxVector(0, 0, 1)).EndPnt(), q); },
      [&] { return curve->IsCano(canonical, &n, kxFalse) && n == 3 && Near(canonical[2], q); },
      [&] { return curve->BndBox(kxBoxWhole, 0).IntPnt(0.5 * (p + q)) != 0; },
  };
  // The difference of the addresses is the index of the query, which tells in a failure message
  // which lambda went wrong.
  for (const auto& query : queries) {
    EXPECT_TRUE(query()) << &query - queries;
    EXPECT_FALSE(HasLine(curve)) << &query - queries;
    // The guard lives to the end of this pass. The bare check of the next pass would find a line
    // if the guard failed to release it.
    const kxCvIntpl held(curve);
    EXPECT_TRUE(query()) << &query - queries;
    EXPECT_TRUE(HasLine(curve)) << &query - queries;
  }

  // A copy has no edge to take a line from later, so it gets data of its own with a reference
  // count of 1, and no longer counts as automatic.
  kxCurve copy(*curve);
  EXPECT_FALSE(copy.TstAuto());
  EXPECT_EQ(copy.CvTol(), model->MdlTol());
  EXPECT_EQ(copy.CvData()->RefCnt(), 1u);
  int len = 0;
  // The length comes back through len, so the text is cut by it rather than by a terminating zero.
  // MaxLen must be an upper bound for what Encode really writes.
  const std::unique_ptr<char[]> record(curve->Encode(kxTrue, &len));
  EXPECT_EQ(std::string(record.get(), len).substr(0, 13), "\tcurve  \t1\t0\t");
  EXPECT_LE(len, curve->MaxLen(kxTrue));
}

// Covers what ends a line early or late: nested guards, too many of them, errors inside them, and
// changes to the edge while a guard is alive. After each case the edge must be without a line
// again.
TEST_F(EdgeCurveTest, GuardsNestAndKeepNothing) {
  const kxCurve* const curve = edge->EdCv();
  // The lambda receives itself as self, since it cannot name itself. Each level takes a guard,
  // goes one level down and then checks that the inner guards, now gone, left the very same line
  // in place. Just the outermost guard may drop it.
  const auto nest = [&](auto& self, int depth, const std::function<void()>& work) -> void {
    if (!depth) return work();
    const kxCvIntpl guard(curve);
    const kxCvData* const line = kxTestAccess::Data(curve);
    self(self, depth - 1, work);
    EXPECT_EQ(kxTestAccess::Data(curve), line);
  };
  // Fifteen guards at once are the most a curve takes; the sixteenth raises Overflow. The fifteen
  // taken before it must still release the line as the error passes through them.
  nest(nest, 15, [&] { EXPECT_TRUE(HasLine(curve)); });
  EXPECT_FALSE(HasLine(curve));
  EXPECT_EQ(Raised([&] { nest(nest, 16, [] {}); }), "Overflow");
  EXPECT_FALSE(HasLine(curve));
  // CtlNum raises an error in the middle of the work, with three guards alive. They too must leave
  // no line behind.
  EXPECT_EQ(Raised([&] { nest(nest, 3, [&] { curve->CtlNum(); }); }), "NoModule");
  EXPECT_FALSE(HasLine(curve));

  // The edge changes while its line is held.
  {
    const kxCvIntpl outer(curve);
    const kxCvIntpl inner(curve);
    // The edge drops its line at once, although two guards hold it, because a line between former
    // positions would be stale. Queries still answer in this state, from the current points of the
    // vertices.
    kx_World->Basic()->ChgIntplEd(edge);
    EXPECT_FALSE(HasLine(curve));
    EXPECT_TRUE(Near(curve->StrPnt(), edge->LfHf()->HfVx()->VxPt()->PosPrm()));
  }
  EXPECT_FALSE(HasLine(curve));
  // The full depth of fifteen works again. Had the two guards above left a count behind after
  // losing their line, this would overflow.
  nest(nest, 15, [] {});

  // The edge's curve gets the data of another curve while its line is held.
  {
    kxBasic* const basic = kx_World->Basic();
    kxCurve* const own = edge->EdCv();
    kxCurve* const other = new kxCurve(Arc(false));
    basic->Mcv(other, model);
    {
      // The guard is taken while own has a line on demand, and ends when own already has the data
      // of other. Its end must drop nothing but a line, which the checks after the block confirm.
      const kxCvIntpl guard(own);
      basic->Dcv3(own);
      basic->Ccv(other, own, kxFalse);
      basic->Tcv3(edge, own);
    }
    EXPECT_EQ(own->CvData(), other->CvData());
    EXPECT_EQ(own->IsValid(), kxStatOk);
    // Own gives up the shared data and goes back to the edge before other is removed from the
    // model and deleted. From here on the edge has no geometry again, which the next check needs.
    basic->Dcv3(own);
    basic->Ucv(own, nullptr);
    basic->Tcv3(edge, own);
    basic->Kcv(other);
    delete other;
  }

  // An end without a point gives no line.
  kxPoint* const point = std::exchange(kxTestAccess::Point(edge->LfHf()->HfVx()), nullptr);
  // With the point of its start vertex taken away, the edge cannot make a line. A query for a
  // position raises an error, whereas a polyline comes back empty.
  EXPECT_EQ(Raised([&] { curve->StrPnt(); }), "Assert");
  EXPECT_EQ(curve->Polyline(kxTsFull, 1, 0, 0).PntSize(), 0);
  // The point must return to its vertex before the fixture deletes the model. The curve then
  // answers again, so the failed attempt left nothing behind.
  kxTestAccess::Point(edge->LfHf()->HfVx()) = point;
  EXPECT_TRUE(Near(curve->StrPnt(), point->PosPrm()));
}

// With kxWldKeepLines set in the model, the first query leaves its line in place and the second
// one finds the same object. No guard is involved. The mode is set before the lamina is made.
TEST_F(EdgeCurveTest, ALineMayBeKept) {
  kxModel* const keeping = ByHand::Model();
  keeping->SetMode(kxWldKeepLines, kxTrue);
  kxEdge* const kept = ByHand::Lamina(keeping, {corners[0], corners[1], corners[2]})->TopEd();
  kept->EdCv()->StrPnt();
  const kxCvData* const line = kxTestAccess::Data(kept->EdCv());
  EXPECT_NE(line, nullptr);
  // CvData stays null although a line is there, so a caller can still tell that the edge has no
  // geometry of its own.
  EXPECT_EQ(kept->EdCv()->CvData(), nullptr);
  kept->EdCv()->EndPnt();
  EXPECT_EQ(kxTestAccess::Data(kept->EdCv()), line);
  // A kept line has to go when the edge changes, or later queries would answer from the old
  // positions.
  kx_World->Basic()->ChgIntplEd(kept);
  EXPECT_FALSE(HasLine(kept->EdCv()));
  ByHand::Delete(keeping);
}

TEST_F(EdgeCurveTest, ValidityAndOrder) {
  // This shell and the dot below have no edges, so the walk through the curves must step over
  // them. The six curves come from the two laminas with three edges each.
  ByHand::Make<kxShell>(model);  // without edges
  ByHand::Dot(model, kxVector());
  kxShell* const first = ByHand::Lamina(model, {corners[0], corners[2], corners[1]});
  std::vector<const kxCurve*> forward, back;
  for (const kxCurve* c = model->Top3Cv(); c; c = c->MdlNext()) forward.push_back(c);
  // Each curve is put in front of the earlier ones, which turns the backward walk into forward
  // order for the comparison.
  for (const kxCurve* c = model->End3Cv(); c; c = c->MdlPrev()) back.insert(back.begin(), c);
  EXPECT_EQ(forward.size(), 6u);
  EXPECT_EQ(forward, back);
  // The newest shell comes first in the model, so the walk begins with the lamina made last.
  EXPECT_EQ(forward[0], first->TopCv());
  EXPECT_EQ(kxCurve().MdlNext(), nullptr);

  const kxCurve arc = Arc(false), reversed = Arc(true);
  ByHand::Bend(edge, arc);
  EXPECT_EQ(edge->EdCv()->IsValid(), kxStatOk);
  // A curve that belongs to an edge refuses direct changes, since scaling it alone would tear it
  // off its vertices.
  EXPECT_EQ(Raised([&] { edge->EdCv()->Scale(kxVector(), 2); }), "PermElem");
  ByHand::Bend(edge, reversed);
  EXPECT_EQ(edge->EdCv()->IsValid(), kxStatOk);
  // This curve runs from q to p while the edge starts at p. IsValid reports that as a status and
  // raises no error.
  ByHand::Bend(edge, arc.RevDir());  // runs from the wrong end
  EXPECT_EQ(edge->EdCv()->IsValid(), kxStatIncomplete);
}

TEST_F(EdgeCurveTest, Polylines) {
  // The index list ends with -1, so a line through two points has three entries. The loop stops
  // one short of that mark, and an empty polyline gives no points.
  const auto points = [](const kxPolyln& line) {  // in drawing order
    std::vector<kxVector> all;
    for (int i = 0; i + 1 < line.IdxSize(); ++i) all.push_back(line.GetPnt(line.GetIdx(i)));
    EXPECT_TRUE(line.IdxSize() == 0 || line.GetIdx(line.IdxSize() - 1) == -1);
    return all;
  };
  const kxCurve* const curve = edge->EdCv();
  const double epsMdl = kx_Eps->EpsMdl();
  EXPECT_EQ(curve->Polyline(kxTsFull, 1, 0, 0).PntSize(), 0);  // the shell has no geometry set
  ByHand::Give<kxSfSet>(shell, 1);
  const kxVector p = curve->StrPnt(), q = curve->EndPnt();
  std::vector<kxVector> line = points(curve->Polyline(kxTsFull, 1, 0, 0));
  ASSERT_EQ(line.size(), 2u);
  EXPECT_TRUE(Near(line[0], p) && Near(line[1], q));
  // A detail of kxTsNone, a second argument of 0 and a last argument of -3 each give an empty
  // polyline. So does a free copy, which has no edge and hence no shell.
  EXPECT_EQ(curve->Polyline(kxTsNone, 1, 0, 0).PntSize(), 0);
  EXPECT_EQ(curve->Polyline(kxTsFull, 0, 0, 0).PntSize(), 0);
  EXPECT_EQ(curve->Polyline(kxTsFull, 1, 0, -3).PntSize(), 0);
  EXPECT_EQ(kxCurve(*curve).Polyline(kxTsFull, 1, 0, 0).PntSize(), 0);

  // The points must run from p to q for both directions of the data, and 7 must give as many
  // points as 8.
  for (const bool reversed : {false, true}) {
    ByHand::Bend(edge, Arc(reversed));
    line = points(edge->EdCv()->Polyline(kxTsTwo, 8, 0.01, 0));
    ASSERT_GT(line.size(), 4u);
    EXPECT_TRUE(Near(line.front(), p) && Near(line.back(), q));
    EXPECT_EQ(points(edge->EdCv()->Polyline(kxTsTwo, 7, 0.01, 0)).size(), line.size());
  }
  EXPECT_EQ(kx_Eps->EpsMdl(), epsMdl);
}

TEST_F(EdgeCurveTest, Boxes) {
  const kxVector p = edge->EdCv()->StrPnt(), q = edge->EdCv()->EndPnt(),
                 top = 0.5 * (p + q) + kxVector(0, 0, 1.5);
  ByHand::Bend(edge, Arc(true));
  // The box over the points covers just the two ends, so the top of the arc at height 1.5 lies
  // outside it. The whole box must reach the top as well.
  const kxBox ends = edge->EdCv()->BndBox(kxBoxPoints, 0), whole = edge->EdCv()->BndBox(kxBoxWhole, 0);
  EXPECT_TRUE(ends.IntPnt(p) && ends.IntPnt(q) && !ends.IntPnt(top));
  EXPECT_TRUE(whole.IntPnt(p) && whole.IntPnt(q) && whole.IntPnt(top));
  EXPECT_EQ(whole.BoxTol(), model->MdlTol());

  // The tolerance of the model holds for the time of the call only, also when it fails.
  kxTestAccess::Tolerance(model) = 1e-4;
  const double epsMdl = kx_Eps->EpsMdl();
  // A reference to the vertex's own pointer, so the exchange and the later assignment act on the
  // model. The next edge has no geometry, so its box needs a line, and without this point the call
  // fails midway.
  kxPoint*& point = kxTestAccess::Point(edge->NextEd()->LfHf()->HfVx());
  kxPoint* const former = std::exchange(point, nullptr);
  EXPECT_EQ(Raised([&] { edge->NextEd()->EdCv()->BndBox(kxBoxWhole, 0); }), "Assert");
  point = former;
  EXPECT_EQ(edge->NextEd()->EdCv()->BndBox(kxBoxWhole, 0).BoxTol(), 1e-4);
  EXPECT_EQ(kx_Eps->EpsMdl(), epsMdl);
}

// The data of a model is replaced, not changed, for all its edges.
TEST_F(EdgeCurveTest, ExactCirclesOfAModel) {
  // Built from the same corners in the same order, so its first edge joins the same positions and
  // can take the same free curve.
  kxEdge* const second = ByHand::Lamina(model, {corners[0], corners[1], corners[2]})->TopEd();
  for (const kxEdge* e : {edge, second}) ByHand::Give<kxCvSeq>(e->EdShl(), kxCsAll);
  const kxCurve free = Arc(false);
  kxEuler* const euler = kx_World->Euler();
  euler->Xcv(edge, free);
  euler->Xcv(second, free);
  // Exchanging the halves swaps start and end of the second edge. Its curve must then use the
  // common data backwards, which the check of TstDir shows.
  euler->XchgHf(second);
  const kxVector centre = (free.StrPnt() + free.EndPnt()) / 2, out = free.StrPnt() - centre, up(0, 0, 1);
  const kxVector first = out / out.Length();
  // The circle lies about the middle of the two ends with half their distance as radius. The last
  // vector holds pi: half a turn leads from the start at centre + out to the end at centre - out.
  const kxVector circle[] = {{1, out.Length(), 0}, centre, first, up, first % up, {3.141592653589793, 0, 0}};
  EXPECT_TRUE(edge->EdCv()->SetCano(circle, 6));
  // The free curve must not notice the change, while both edges move on together to one new data
  // object.
  EXPECT_FALSE(free.IsCano(nullptr, nullptr, kxTrue));
  EXPECT_EQ(edge->EdCv()->CvData(), second->EdCv()->CvData());
  EXPECT_TRUE(edge->EdCv()->IsCano(nullptr, nullptr, kxTrue));
  EXPECT_TRUE(!edge->EdCv()->TstDir() && second->EdCv()->TstDir());
  EXPECT_EQ(second->EdCv()->IsValid(), kxStatOk);

  // A free curve over the model's data gets data of its own.
  kxCurve copy = *edge->EdCv();
  copy.ClrCano();
  EXPECT_FALSE(copy.IsCano(nullptr, nullptr, kxTrue));
  EXPECT_TRUE(edge->EdCv()->IsCano(nullptr, nullptr, kxTrue));
  // Clearing through one edge takes effect for the other one as well, since both must go on
  // sharing their data.
  edge->EdCv()->ClrCano();
  EXPECT_FALSE(second->EdCv()->IsCano(nullptr, nullptr, kxTrue));
  EXPECT_EQ(Raised([&] { edge->NextEd()->EdCv()->SetCano(circle, 6); }), "Assert");  // a line on demand
}

// The curve stores the flag as an attribute of its edge. A free curve has no edge to ask, so even
// reading the flag raises an error instead of answering false.
TEST_F(EdgeCurveTest, TheInfiniteFlagIsTheEdges) {
  kxCurve* const curve = edge->EdCv();
  EXPECT_FALSE(curve->IsInfi());
  curve->SetInfi();
  EXPECT_TRUE(curve->IsInfi());
  EXPECT_NE(edge->GetAttr(KX_ATNM_X_INFELM), nullptr);
  curve->ClrInfi();
  EXPECT_FALSE(curve->IsInfi());
  kxCurve free = *curve;
  EXPECT_EQ(Raised([&] { free.SetInfi(); }), "Assert");
  EXPECT_EQ(Raised([&] { free.IsInfi(); }), "Assert");
  EXPECT_EQ(Raised([&] { free.ClrInfi(); }), "Assert");
}
