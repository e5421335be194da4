// Registered handles: their rings, carriers and attributes.
#include <gtest/gtest.h>

#include <functional>
#include <vector>

#include "curve/kxPoint.h"
#include "element/kxAtData.h"
#include "support/by_hand.h"
#include "support/raised.h"
#include "support/world.h"

using ByHand = kxTestAccess::ByHand;

// Reaches the private parts of kxPoint to build points that the model itself owns, without a
// vertex, so that several handles can share one data object. Points from Make must end in Kill.
struct kxTestAccess::Geometry {
  static kxPoint* Make(kxModel* model, const kxPoint& point) {  // held by the model itself
    kxPoint* const made = Register(model, new kxPoint(point));
    // The first point over some data registers the data too. Later points find an ID there and
    // must not register it twice.
    if (!made->data_->ElID()) Register(model, made->PtData());
    made->owner_ = model;
    made->PdAdd();
    return made;
  }
  // Undoes Make: the point leaves the ring of its data first, then loses owner and ID, so that a
  // plain unregistered object is deleted. A point without data is in no ring.
  static void Kill(kxPoint* point) {
    if (point->data_) point->PdRel();
    point->owner_ = nullptr;
    point->SetID(0);
    delete point;
  }
  static void Link(kxPoint* point) { point->PdAdd(); }
  static void Unlink(kxPoint* point) { point->PdRel(); }
  static double& Tol(kxPoint* point) { return point->tol_; }
};
using Geometry = kxTestAccess::Geometry;

class HandleTest : public WorldTest {
 protected:
  HandleTest() : model(ByHand::Model()) {}
  ~HandleTest() override { ByHand::Delete(model); }

  kxModel* const model;
};

// Four handles over one data object form a closed ring. PtElem of the data is its head, and the
// order of the IDs shows how handles enter and leave.
TEST_F(HandleTest, TheNewestHandleHeadsTheRingOfItsData) {
  const kxPoint free(new kxPtData(1, 2, 3), model->MdlTol());
  std::vector<kxPoint*> points;
  for (int i = 0; i < 4; ++i) points.push_back(Geometry::Make(model, free));
  // Takes the step as a member pointer, so one walk serves both directions. The head is both start
  // and stop, hence the test at the end of the loop.
  const auto ring = [&](kxPoint* (kxPoint::*step)() const) {
    std::vector<int> ids;
    const kxPoint* point = free.PtData()->PtElem();
    do {
      ids.push_back(point->ElID());
      point = (point->*step)();
    } while (point != free.PtData()->PtElem());
    return ids;
  };
  // Four registered handles and the free one.
  EXPECT_EQ(free.PtData()->RefCnt(), 5u);
  EXPECT_EQ(free.PtData()->PrMdl(), model);
  // The newest handle, 4, is the head and its next one is the oldest, 1, as the ring closes there.
  EXPECT_EQ(ring(&kxPoint::PdNext), (std::vector<int>{4, 1, 2, 3}));
  EXPECT_EQ(ring(&kxPoint::PdPrev), (std::vector<int>{4, 3, 2, 1}));
  for (const kxPoint* point : points) EXPECT_EQ(point->IsValid(), kxStatIncomplete);
  EXPECT_EQ(Raised([&] { Geometry::Link(points[0]); }), "Assert");

  // Removing 2 from the ring 4, 1, 2, 3 makes its previous member 1 the head, and the walk then
  // reads 1, 3, 4.
  Geometry::Kill(points[1]);  // not the head, yet its previous member becomes the head
  EXPECT_EQ(ring(&kxPoint::PdNext), (std::vector<int>{1, 3, 4}));
  Geometry::Kill(points[3]);
  Geometry::Kill(points[2]);
  Geometry::Kill(points[0]);
  EXPECT_EQ(free.PtData()->PtElem(), nullptr);
  // The free point still refers to the data, so they are taken out of the model by hand before the
  // fixture deletes it.
  kxTestAccess::Unregister(model, free.PtData());
}

// Each change must be refused before it touches anything. Decode even gets null input, so the
// refusal has to come before any reading.
TEST_F(HandleTest, ARegisteredHandleRefusesDirectChanges) {
  kxPoint* const point = ByHand::Dot(model, kxVector(1, 2, 3))->TopVx()->VxPt();
  const kxPoint other(new kxPtData(7, 7, 7), 0.0);
  const std::function<void()> changes[] = {
      [&] { *point = other; },
      [&] { point->Move(kxVector(1, 1, 1)); },
      [&] { point->Scale(kxVector(), 2); },
      [&] { point->Point(kxVector(), 0.0); },
      [&] { point->Decode(kxTrue, nullptr, 0, nullptr); },
  };
  for (const auto& change : changes) {
    EXPECT_EQ(Raised(change), "PermElem");
    EXPECT_EQ(point->X(), 1);
  }
  // A copy is free: no ID, no model, no ring. It shares the data until its first change, which
  // gives it data of its own.
  kxPoint copy = *point;
  EXPECT_EQ(copy.ElID(), 0);
  EXPECT_EQ(copy.PtMdl(), nullptr);
  EXPECT_EQ(copy.PdNext(), nullptr);
  EXPECT_EQ(copy.PtData(), point->PtData());
  copy.Move(kxVector(1, 0, 0));
  EXPECT_EQ(point->X(), 1);
  EXPECT_EQ(copy.X(), 2);
}

TEST_F(HandleTest, ACarriedHandleHasTheAttributesOfItsCarrier) {
  kxVertex* const vertex = ByHand::Dot(model, kxVector())->TopVx();
  kxPoint* const point = vertex->VxPt();
  EXPECT_EQ(point->PtVx(), vertex);
  EXPECT_EQ(point->PtMdl(), model);
  // With 0 the attribute goes to the vertex that carries the point. With kxAtDirect it stays on
  // the point, where a plain GetAttr does not find it, and deleting it needs the same flag.
  point->SetAttr(new kxAtInt("V!Shared0"), 0);
  EXPECT_TRUE(kxIsObject<kxAtData>(vertex->GetAttr("V!Shared0")));
  EXPECT_EQ(point->AllAttr().Size(), 1);
  point->SetAttr(new kxAtInt("V!Own0000"), kxAtDirect);
  EXPECT_FALSE(kxIsObject<kxAtData>(point->GetAttr("V!Own0000")));
  EXPECT_TRUE(kxIsObject<kxAtData>(point->DelAttr("V!Own0000", kxAtDirect)));
  EXPECT_TRUE(kxIsObject<kxAtData>(point->DelAttr("V!Shared0", 0)));
  EXPECT_EQ(vertex->AllAttr().Size(), 0);
}

TEST_F(HandleTest, IsValidFindsWhatIsBroken) {
  kxPoint* const point = ByHand::Dot(model, kxVector())->TopVx()->VxPt();
  EXPECT_EQ(point->IsValid(), kxStatOk);
  EXPECT_EQ(kxPoint(*point).IsValid(), kxStatOk);
  // Breaks one field, notes what IsValid raises and puts the old value back, so every case starts
  // from a sound point.
  const auto broken = [&](auto& field, auto value) {
    const auto former = std::exchange(field, value);
    const std::string raised = Raised([&] { point->IsValid(); });
    field = former;
    return raised;
  };
  EXPECT_EQ(broken(Geometry::Tol(point), 1.0), "Destroyed");
  // Even a point alone in its ring has a next member, so null here counts as damage.
  EXPECT_EQ(broken(kxTestAccess::Next(point), nullptr), "Destroyed");
  EXPECT_EQ(broken(kxTestAccess::Owner(point), nullptr), "Destroyed");
  EXPECT_EQ(broken(kxTestAccess::Point(point->PtVx()), nullptr), "Destroyed");
  EXPECT_EQ(point->IsValid(), kxStatOk);
}

TEST_F(HandleTest, AWalkThroughTheModelPassesOverWhatHasNoPoint) {
  kxShell* const last = ByHand::Lamina(model, {{0, 0, 0}, {1, 0, 0}, {0, 1, 0}});
  ByHand::Make<kxShell>(model);  // without vertices
  // A vertex that was never placed has no point. The walk must pass it and the empty shell,
  // leaving three points of the lamina and one dot.
  ByHand::Make<kxVertex>(ByHand::Make<kxShell>(model));
  ByHand::Dot(model, kxVector(5, 5, 5));
  std::vector<const kxPoint*> forward, back;
  for (const kxPoint* p = model->Top3Pt(); p; p = p->MdlNext()) forward.push_back(p);
  for (const kxPoint* p = model->End3Pt(); p; p = p->MdlPrev()) back.insert(back.begin(), p);
  EXPECT_EQ(forward.size(), 4u);
  EXPECT_EQ(forward, back);
  EXPECT_EQ(forward[0]->X(), 5);
  EXPECT_EQ(forward[1], last->TopPt());
  EXPECT_EQ(kxPoint().MdlNext(), nullptr);
}
