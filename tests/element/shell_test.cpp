/*
 * Tests shells and their parts on small models put together by hand: the rings that link members,
 * the marks left by changes, and the normals, centres and boxes derived from them. Through
 * kxTestAccess the tests reach private links and break them on purpose to see what the validity
 * checks answer; the table of damages undoes each one before the next. Many expected numbers rest
 * on the order in which a shell gets its parts, since the newest edge or vertex is the top one.
 */
#include "element/kxShell.h"

#include <gtest/gtest.h>

#include <functional>
#include <vector>

#include "basic/kxEdit.h"
#include "element/kxAtData.h"
#include "element/kxAtNames.h"
#include "support/by_hand.h"
#include "support/curves.h"
#include "support/dump.h"
#include "support/maths.h"
#include "support/raised.h"
#include "support/world.h"

using Access = kxTestAccess;
using ByHand = kxTestAccess::ByHand;

class ShellTest : public WorldTest {
 protected:
  ShellTest() : model(ByHand::Model()) {}
  ~ShellTest() override { ByHand::Delete(model); }

  kxShell* Square() { return ByHand::Lamina(model, {{0, 0, 0}, {1, 0, 0}, {1, 1, 0}, {0, 1, 0}}); }
  // The top edge of the square runs from (0,1,0) to (0,0,0); its left half belongs to the loop
  // with normal +z, its right half to the one with -z.
  static kxLoop* FrontLp(const kxShell* shell) { return shell->TopEd()->LfHf()->HfLp(); }
  static kxLoop* BackLp(const kxShell* shell) { return shell->TopEd()->RtHf()->HfLp(); }

  kxModel* const model;
};

TEST_F(ShellTest, TheNewestMemberIsTheHeadOfItsRing) {
  kxShell* const shell = ByHand::Make<kxShell>(model);
  const auto walk = [&] {
    std::vector<int> ids;
    for (const kxEdge* edge = shell->TopEd(); edge; edge = edge->NextEd()) ids.push_back(edge->ElID());
    std::vector<int> back;
    for (const kxEdge* edge = shell->EndEd(); edge; edge = edge->PrevEd())
      back.insert(back.begin(), edge->ElID());
    EXPECT_EQ(ids, back);
    return ids;
  };
  using IDs = std::vector<int>;
  EXPECT_EQ(shell->EndEd(), nullptr);
  // The empty first entry makes the index equal to the ID.
  std::vector<kxEdge*> edges{nullptr};
  for (int i = 0; i < 4; ++i) edges.push_back(ByHand::Make<kxEdge>(shell));
  // A new member comes after the old head and becomes the head itself: 3, 1, 2 turns into 4, 1, 2,
  // 3.
  EXPECT_EQ(walk(), (IDs{4, 1, 2, 3}));
  Access::Delete(edges[4]);
  EXPECT_EQ(walk(), (IDs{3, 1, 2}));
  Access::Delete(edges[2]);  // not the head, yet the head moves to its previous member
  EXPECT_EQ(walk(), (IDs{1, 3}));
  Access::Delete(edges[1]);
  Access::Delete(edges[3]);
  EXPECT_EQ(walk(), IDs());
}

TEST_F(ShellTest, AnElementThatIsNotReadyToDieRaisesAndIsUnlinked) {
  kxShell* const shell = ByHand::Make<kxShell>(model);
  kxFace* const face = ByHand::Make<kxFace>(shell);
  kxLoop* const loop = ByHand::Make<kxLoop>(face);
  // The face still has its loop, so the deletion raises, yet the shell has already let go of the
  // face.
  EXPECT_EQ(Raised([&] { Access::Delete(face); }), "Assert");
  EXPECT_EQ(shell->TopFc(), nullptr);
  Access::Face(loop) = nullptr;
  EXPECT_EQ(Raised([&] { Access::Delete(loop); }), "Assert");
  EXPECT_EQ(Raised([&] { Access::New<kxVertex>(nullptr); }), "Assert");
}

TEST_F(ShellTest, NewAndDeadElementsMarkTheirShell) {
  kxShell* const shell = ByHand::Make<kxShell>(model);
  // kxTrue adds the reserved bit to MdfWork, so that new elements carry it.
  const int mark = kx_World->RsvWork(kxTrue);
  kxVertex* const vertex = ByHand::Make<kxVertex>(shell);
  EXPECT_TRUE(vertex->TstWork(mark) && shell->TstWork(mark) && !model->TstWork(mark));
  // Clearing all sixteen bits leaves just what the deletion sets, which has to be the whole
  // modification mask.
  shell->ClrWork(0xffff);
  Access::Delete(vertex);
  EXPECT_EQ(shell->TstWork(0xffff), kx_World->MdfWork());
  kxGroup* const group = ByHand::Make<kxGroup>(model);
  // A group gets the reserved bit alone, and it is the model that notes new groups.
  EXPECT_EQ(group->TstWork(0xffff), mark);
  EXPECT_TRUE(model->TstWork(kxWork::newGroups));
}

TEST_F(ShellTest, HalvesKnowTheirCurveAndTheirMate) {
  const kxShell* const shell = Square();
  const kxEdge* const edge = shell->TopEd();
  EXPECT_EQ(edge->LfHf()->MateHf(), edge->RtHf());
  EXPECT_EQ(edge->RtHf()->MateHf(), edge->LfHf());
  EXPECT_FALSE(edge->LfHf()->Curve3D().TstDir());
  EXPECT_TRUE(edge->RtHf()->Curve3D().TstDir());
  EXPECT_TRUE(Near(edge->LfHf()->Point3D().PosPrm(), {0, 1, 0}));
  EXPECT_EQ(edge->RtHf()->PrMdl(), model);

  // A lone vertex still has a half, but one with no mate and a curve without data.
  const kxHalf* const lone = ByHand::Dot(model, {})->TopVx()->VxHf();
  EXPECT_EQ(lone->MateHf(), nullptr);
  EXPECT_EQ(lone->Curve3D().CvData(), nullptr);
}

TEST_F(ShellTest, LoopsHaveACentreANormalAndAnArea) {
  const kxShell* const shell = Square();
  double area;
  kxVector chord;
  // The normal is returned, while the area and a chord come through the pointers. Both pointers
  // may be null, as the call for the back loop shows.
  EXPECT_TRUE(Near(FrontLp(shell)->LpNorm(&area, &chord), {0, 0, 1}));
  EXPECT_DOUBLE_EQ(area, 1);
  EXPECT_TRUE(Near(chord, {0, -1, 0}));  // of equal edges the last
  EXPECT_TRUE(Near(FrontLp(shell)->LpCen(), {0.5, 0.5, 0}));
  EXPECT_TRUE(Near(BackLp(shell)->LpNorm(nullptr, nullptr), {0, 0, -1}));

  const kxLoop* const dot = ByHand::Dot(model, {1, 2, 3})->TopFc()->OutLp();
  // area and chord still hold the values of the square, so the zeros show that they are written
  // for a single point too.
  EXPECT_TRUE(Near(dot->LpNorm(&area, &chord), {0, 0, 0}));
  EXPECT_TRUE(area == 0 && chord.IsZero(0));
  EXPECT_TRUE(Near(dot->LpCen(), {1, 2, 3}));
  EXPECT_FALSE(dot->LpFc()->IsDegen());
  EXPECT_FALSE(shell->TopFc()->IsDegen());
}

TEST_F(ShellTest, TheOuterNormalIsKeptInModelsThatAskForIt) {
  model->SetMode(kxWldKeepNormal, kxTrue);
  const kxShell* const shell = Square();
  const kxLoop* const loop = FrontLp(shell);
  EXPECT_TRUE(Near(loop->LpNorm(nullptr, nullptr), {0, 0, 1}));
  // With the mode on, the face carries its normal as an attribute holding a kxVector, and LpNorm
  // must agree with that copy.
  const kxPtr<kxAtData> stored = loop->LpFc()->GetAttr(KX_ATNM_F_OUTNRM);
  ASSERT_TRUE(stored);
  Access::Point(shell->TopVx())->GetAttr("");  // the geometry may change meanwhile
  EXPECT_TRUE(Near(loop->LpNorm(nullptr, nullptr), *static_cast<const kxVector*>(stored->AtData())));
  EXPECT_EQ(Raised([&] { model->ClrMode(kxWldKeepNormal); }), "Assert");  // it has shells
}

TEST_F(ShellTest, BoxesSkipMissingGeometry) {
  kxShell* const shell = Square();
  // The box needs the shell's geometry set, even for points alone.
  EXPECT_EQ(Raised([&] { shell->BndBox(kxBoxPoints); }), "Assert");  // no set
  ByHand::Give<kxCvSeq>(shell, 0);
  for (kxBoxType type : {kxBoxPoints, kxBoxCurves, kxBoxWhole}) {
    EXPECT_TRUE(Near(shell->BndBox(type).MaxPnt(), {1, 1, 0})) << type;
  }
  // A reference to the private link itself, so null can be put in and the old pointer back. The
  // box without (0,1,0) still reaches (1,1,0) through the other corners, but centre and normal
  // need the points of the whole loop and raise.
  kxPoint*& point = Access::Point(shell->TopVx());  // (0, 1, 0)
  kxPoint* const removed = std::exchange(point, nullptr);
  EXPECT_TRUE(Near(shell->BndBox(kxBoxPoints).MaxPnt(), {1, 1, 0}));
  EXPECT_EQ(shell->TopVx()->VxHf()->Point3D().PtData(), nullptr);
  EXPECT_EQ(Raised([&] { FrontLp(shell)->LpCen(); }), "Assert");
  EXPECT_EQ(Raised([&] { FrontLp(shell)->LpNorm(nullptr, nullptr); }), "Assert");
  point = removed;
}

// Damages, one at a time, to a model of two groups, a square and a dot, and what the model's check answers.
// The short check answers the same, when the changed member or shell has been touched.
TEST_F(ShellTest, IsValidFindsEveryBrokenLink) {
  kxShell* const shell = Square();
  // The source of foreign links: a triangle one unit above the square, in the same model.
  kxShell* const other = ByHand::Lamina(model, {{0, 0, 1}, {1, 0, 1}, {1, 1, 1}});
  ByHand::Give<kxSfSet>(shell, kxSsAll);
  ByHand::Give<kxSfSet>(other, 0);
  kxGroup* const parent = ByHand::Make<kxGroup>(model);
  kxGroup* const child = ByHand::Make<kxGroup>(model);
  ByHand::Link(parent, child);
  ByHand::Link(child, shell);
  kxMatrix matrix, moved;
  moved.Move({1, 0, 0});

  kxVertex* const vertex = shell->TopVx();
  kxEdge* const edge = shell->TopEd();
  kxFace* const face = shell->TopFc();
  kxLoop* const loop = face->OutLp();
  kxHalf* const half = loop->LpHf();
  const kxHalf* const arriving = vertex->VxHf()->PrevHf();
  const kxVector a = arriving->Point3D().PosPrm(), b = vertex->VxPt()->PosPrm();
  // A cubic whose inner control points coincide with its ends still runs straight from a to b, so
  // the model stays valid although this edge now has a Bezier curve.
  ByHand::Bend(arriving->HfEd(), kxCurve(test::NewBezier({a, a, b, b}), model->MdlTol()));

  using Restore = std::function<void()>;
  // Puts a value into a link and returns the way back. The closure holds the link by reference and
  // the old value by copy, so it may be called only while the element lives.
  const auto Set = [](auto& link, auto value) -> Restore {
    return [&link, old = std::exchange(link, value)] { link = old; };
  };
  // The case that takes the ID of another edge uses 1 + ElID() % 4, which turns 4 into 1 and 1
  // into 2 and so always gives a different number from 1 to 4.
  const auto SetID = [](kxElem* element, int id) -> Restore {
    const int old = element->ElID();
    Access::SetID(element, id);
    return [=] { Access::SetID(element, old); };
  };
  const auto Unlist = [this](kxElem* element) -> Restore {
    const int id = element->ElID();
    Access::Unregister(model, element);
    // The ID is set again after Unregister, so that the missing index entry is the only damage.
    Access::SetID(element, id);
    return [=, this] { Access::Index(model)->Insert(element); };
  };
  // A case without an error name expects the check to return stat: missing or displaced geometry
  // gives kxStatIncomplete, while a broken link raises Destroyed. When an error is raised, stat
  // keeps the kxStatOk it had before the call.
  const struct {
    const char* damage;
    std::function<Restore()> apply;
    const char* error;  // or none, and the state
    kxStat stat = kxStatOk;
    bool ofShell = false;  // as a whole
  } cases[] = {
      {"none", [] { return [] {}; }, "", kxStatOk},
      {"vertex without point", [&] { return Set(Access::Point(vertex), nullptr); }, "", kxStatIncomplete},
      {"vertex away from its curves",
       [&]() -> Restore {
         // x is 0 at this vertex, so moving there and back gives exactly the old position.
         vertex->VxPt()->PtData()->Move({1, 0, 0});
         return [=] { vertex->VxPt()->PtData()->Move({-1, 0, 0}); };
       },
       "", kxStatIncomplete},
      {"edge without curve", [&] { return Set(Access::Curve(edge), nullptr); }, "", kxStatIncomplete},
      {"shell without set", [&] { return Set(Access::Set(shell), nullptr); }, "", kxStatIncomplete, true},

      {"vertex without half", [&] { return Set(Access::Half(vertex), nullptr); }, "Destroyed"},
      {"vertex with a half of another", [&] { return Set(Access::Half(vertex), vertex->VxHf()->NextHf()); },
       "Destroyed"},
      {"vertex of another shell", [&] { return Set(Access::Shell(vertex), other); }, "Destroyed", kxStatOk,
       true},
      {"vertex without shell", [&] { return Set(Access::Shell(vertex), nullptr); }, "Destroyed", kxStatOk,
       true},
      {"vertex ring cut", [&] { return Set(Access::Next(vertex), nullptr); }, "Destroyed"},
      {"vertex ring short-circuited", [&] { return Set(Access::Next(vertex->NextVx()), vertex->NextVx()); },
       "Destroyed", kxStatOk, true},
      {"vertex with another's point", [&] { return Set(Access::Point(vertex), other->TopPt()); },
       "Destroyed"},
      {"half without vertex", [&] { return Set(Access::Vertex(half), nullptr); }, "Destroyed"},
      {"half without loop", [&] { return Set(Access::Loop(half), nullptr); }, "Destroyed"},
      {"half without edge", [&] { return Set(Access::Edge(half), nullptr); }, "Destroyed"},
      {"half ring cut", [&] { return Set(Access::Next(half), nullptr); }, "Destroyed"},
      {"half ring with a wrong way back", [&] { return Set(Access::Prev(half), half); }, "Destroyed"},
      {"half ring led into itself", [&] { return Set(Access::Next(half->PrevHf()), half->NextHf()); },
       "Destroyed"},
      {"edge without right half", [&] { return Set(Access::Right(edge), nullptr); }, "Destroyed"},
      {"edge with one half twice", [&] { return Set(Access::Right(edge), edge->LfHf()); }, "Destroyed"},
      {"edge with a half of another", [&] { return Set(Access::Left(edge), edge->LfHf()->NextHf()); },
       "Destroyed"},
      {"edge with another's curve", [&] { return Set(Access::Curve(edge), other->TopCv()); }, "Destroyed"},
      {"loop without half", [&] { return Set(Access::Half(loop), nullptr); }, "Destroyed"},
      {"loop of another face", [&] { return Set(Access::Face(loop), other->TopFc()); }, "Destroyed"},
      {"face without loops", [&] { return Set(Access::Top(face), nullptr); }, "Destroyed"},
      {"face without outer loop", [&] { return Set(Access::Outer(face), nullptr); }, "Destroyed"},
      {"face with another's outer loop", [&] { return Set(Access::Outer(face), other->TopFc()->OutLp()); },
       "Destroyed"},
      {"shell without faces", [&] { return Set(Access::TopFace(shell), nullptr); }, "Destroyed", kxStatOk,
       true},
      {"shell without vertices", [&] { return Set(Access::TopVertex(shell), nullptr); }, "Destroyed",
       kxStatOk, true},
      {"shell with another's set", [&] { return Set(Access::Set(shell), other->ShlGm()); }, "Destroyed",
       kxStatOk, true},
      {"shell without model", [&] { return Set(Access::Model(shell), nullptr); }, "Destroyed", kxStatOk,
       true},
      {"shell not in its group", [&] { return Set(Access::Group(shell), nullptr); }, "Destroyed"},
      {"parent that does not know its child", [&] { return Set(Access::Children(parent), nullptr); },
       "Destroyed"},
      {"child that does not know its parent", [&] { return Set(Access::Parents(child), nullptr); },
       "Destroyed"},
      {"group with one matrix", [&] { return Set(Access::MatCP(parent), &matrix); }, "Destroyed"},

      {"ID 0", [&] { return SetID(face, 0); }, "Destroyed"},
      {"ID never issued", [&] { return SetID(vertex, 1000); }, "Destroyed"},
      {"ID of another", [&] { return SetID(edge, 1 + edge->ElID() % 4); }, "Destroyed"},
      {"half not in the index", [&] { return Unlist(half); }, "Destroyed"},
      {"group not in the index", [&] { return Unlist(child); }, "Destroyed"},
      {"model not in the index", [&] { return SetID(model, 7); }, "Destroyed"},
  };
  for (const auto& c : cases) {
    SCOPED_TRACE(c.damage);
    // The previous case must have left nothing behind, or its damage would be blamed on this one.
    ASSERT_EQ(kx_World->IsStillValid(), kxStatOk);
    // Touching has to come before the damage: half->HfEd(), for one, is null once the half has
    // lost its edge.
    kxEdit::TouchGrp(parent), kxEdit::TouchGrp(child);
    if (c.ofShell) {
      kxEdit::Touch(shell);
    } else {
      kxEdit::Touch(vertex), kxEdit::Touch(edge), kxEdit::Touch(loop), kxEdit::Touch(half->HfEd());
    }
    const Restore restore = c.apply();
    kxStat stat = kxStatOk;
    EXPECT_EQ(Raised([&] { stat = kx_World->IsValid(); }), c.error);
    EXPECT_EQ(stat, c.stat);
    // Has to run before the restore, while the damage is in place.
    ExpectShortCheckIsFull();
    restore();
    ASSERT_EQ(kx_World->IsValid(), kxStatOk);
  }
}

// Two cycles of halves at one vertex, the first of which leads into the second.
TEST_F(ShellTest, TheWalkAroundAVertexEnds) {
  kxShell* const shell = Square();
  kxShell* const other = Square();
  kxVertex* const vertex = shell->TopVx();
  kxVertex* const merged = other->TopVx();
  const kxHalf* const first = merged->VxHf();
  kxHalf* half = merged->VxHf();
  do {
    Access::Vertex(half) = vertex;
    // Going from a half to its mate and on to the next one leads to another half at the same
    // vertex, so the loop hands the halves around merged over to vertex.
    half = half->MateHf()->NextHf();
  } while (half != first);
  // The first half of vertex now gets a mate from the second cycle. A walk that waits to come back
  // to its first half would go round there for ever, so the check has to notice and raise.
  kxHalf*& mate = Access::Right(vertex->VxHf()->HfEd());
  kxHalf* const right = std::exchange(mate, merged->VxHf()->MateHf());
  EXPECT_EQ(Raised([&] { vertex->IsValid(); }), "Destroyed");
  mate = right;
}

TEST_F(ShellTest, TheDumpShowsEveryChange) {
  kxShell* const shell = Square();
  const std::string before = Dump(model);
  const auto changed = [&] { return Dump(model) != before; };
  // Two dumps of an unchanged model must be equal, or the comparisons below would mean nothing.
  EXPECT_FALSE(changed());

  shell->TopVx()->SetAttr(new kxAtInt("V#Mark"), 0);
  EXPECT_TRUE(changed());
  shell->TopVx()->DelAttr("V#Mark", 0);
  EXPECT_FALSE(changed());

  kxPtData* const data = shell->TopVx()->VxPt()->PtData();
  // Coordinates have to be written finely enough for a shift of 1e-15 to appear.
  data->Move({0, 0, 1e-15});
  EXPECT_TRUE(changed());
  data->PosPrm() = kxVector(0, 1, 0);
  EXPECT_FALSE(changed());

  kxEdge* const edge = ByHand::Make<kxEdge>(shell);
  Access::Unregister(model, edge);
  Access::Delete(edge);
  EXPECT_TRUE(changed());  // its ID stays taken
}
