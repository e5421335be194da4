/*
 * Checks the hash table that finds elements by type and ID, using bare elements that have nothing
 * else. Long random runs compare it with a std::map, and smaller tests pin down the order of a
 * search by type, equal IDs, the collecting of highest IDs and appending without growth. The table
 * holds plain pointers to elements that the tests own. Insert and Remove report whether they
 * changed something, while Append expects an element that isn't in yet.
 */
#include "element/kxElHash.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <map>
#include <memory>
#include <random>
#include <vector>

#include "element/kxAtData.h"
#include "support/access.h"
#include "support/raised.h"

namespace {

// The type is kept here as well as passed to the base, because ElType is virtual and the table
// asks for it to form the key.
class Element final : public kxElem {
 public:
  Element(kxElType type, int id) : kxElem(type), type_(type) { SetID(id); }
  kxElType ElType() const override { return type_; }

 private:
  kxElType type_;
};

}  // namespace

// Grows to tens of thousands of elements and shrinks back, twice, with insertions and removals mixed.
TEST(ElHash, FollowsAStandardContainer) {
  constexpr kxElType types[] = {kxElVertex, kxElHalf, kxElEdge, kxElCurve};
  std::mt19937 random(7);
  std::vector<std::unique_ptr<Element>> elements;
  for (int i = 0; i < 24000; ++i) {
    // Some IDs are far apart, negative or huge.
    const int id = i % 100 ? i / 4 + 1 : i % 200 ? i << 12 : static_cast<int>(random());
    // Four neighbours share an ID but differ in type: 4 to 7 all get ID 2. A table that ignored
    // the type would mix them up.
    elements.push_back(std::make_unique<Element>(types[i % 4], id));
  }
  const auto hash = std::make_unique<kxElHashUser>();
  std::map<std::pair<int, int>, kxElem*> expected;
  for (const int percent : {80, 15, 90, 0}) {  // of insertions
    for (int step = 0; step < 40000; ++step) {
      kxElem* const element = elements[random() % elements.size()].get();
      const std::pair<int, int> key(element->ElType(), element->ElID());
      // Taken before the change: Insert must succeed exactly when the element was absent, and
      // Remove exactly when it was present.
      const bool isIn = expected.count(key) != 0;
      ASSERT_EQ(hash->Search(element->ElType(), element->ElID()), isIn ? element : nullptr);
      if (static_cast<int>(random() % 100) < percent) {
        ASSERT_EQ(hash->Insert(element), !isIn);
        expected.emplace(key, element);
      } else {
        ASSERT_EQ(hash->Remove(element), isIn);
        expected.erase(key);
      }
    }
    // Each element found must be expected, and the numbers found for the four types must add up to
    // the size of the map, so a lost element shows as well as a stray one.
    int found = 0;
    for (const kxElType type : types) {
      for (const kxElem* element : hash->Search(type)) {
        ASSERT_EQ(expected.count({type, element->ElID()}), 1u);
        ++found;
      }
    }
    ASSERT_EQ(found, static_cast<int>(expected.size()));
  }
}

TEST(ElHash, FindsATypeInTheOrderOfItsKeys) {
  const auto hash = std::make_unique<kxElHashUser>();
  std::vector<std::unique_ptr<Element>> elements;
  // Inserted from 40 down to 1, so that the order found can't simply be that of insertion. The
  // strict comparison below also demands that no two of the 40 keys are equal.
  for (int id = 40; id > 0; --id) {
    elements.push_back(std::make_unique<Element>(kxElEdge, id));
    hash->Insert(elements.back().get());
  }
  const kxArray<kxElem*> found = hash->Search(kxElEdge);
  ASSERT_EQ(found.Size(), 40);
  for (int i = 1; i < found.Size(); ++i)
    EXPECT_LT(kxElHash::KeyNum(kxElEdge, found[i - 1]->ElID(), 4095),
              kxElHash::KeyNum(kxElEdge, found[i]->ElID(), 4095));
  EXPECT_EQ(hash->Search(kxElFace).Size(), 0);
}

// Two elements with one ID are both kept; the second is found once the first has gone.
TEST(ElHash, KeepsElementsWithTheSameId) {
  const auto hash = std::make_unique<kxElHashUser>();
  Element first(kxElHalf, 5), second(kxElHalf, 5);
  // A second object with the same type and ID is accepted, whereas inserting the same object twice
  // is refused, as the next test shows.
  EXPECT_TRUE(hash->Insert(&first) && hash->Insert(&second));
  EXPECT_EQ(hash->Search(kxElHalf, 5), &first);
  EXPECT_TRUE(hash->Remove(&first));
  EXPECT_EQ(hash->Search(kxElHalf, 5), &second);
}

TEST(ElHash, CollectsTheHighestIds) {
  kxElHashUser* const hash = new kxElHashUser;
  Element model(kxElModel, 7), curve(kxElCurve, 3), other(kxElCurve, 9), node(kxElNode, 1);
  for (kxElem* element : {&model, &curve, &other}) EXPECT_TRUE(hash->Insert(element));
  EXPECT_FALSE(hash->Insert(&curve));
  curve.SetAttr(new kxAtInt("_%Passing"), 0);
  curve.SetAttr(new kxAtInt("_!Lasting"), 0);
  int geom[16], topo[16];
  // Each array is indexed by type & 15 and receives the highest ID: of the curves 3 and 9 it is 9,
  // and the model gives 7. The arrays start uninitialised, so the 30 zeros must be written by
  // Rehash.
  EXPECT_FALSE(hash->Rehash(kxFalse, geom, topo, 0));
  EXPECT_EQ(geom[kxElCurve & 15], 9);
  EXPECT_EQ(topo[kxElModel & 15], 7);
  EXPECT_EQ(std::count(geom, geom + 16, 0) + std::count(topo, topo + 16, 0), 30);
  EXPECT_EQ(curve.AllAttr().Size(), 2);
  // With kxTrue the passing attribute is cleared on the way and the lasting one stays.
  hash->Rehash(kxTrue, geom, topo, 0);
  EXPECT_EQ(curve.AllAttr().Size(), 1);

  // The arrays come as a pair: one without the other raises Assert, while leaving out both is
  // accepted, as in the last test.
  EXPECT_EQ(Raised([&] { hash->Rehash(kxFalse, geom, nullptr, 0); }), "Assert");
  EXPECT_EQ(Raised([&] { hash->Append(&curve); }), "Assert");
  EXPECT_EQ(Raised([&] { hash->Insert(nullptr); }), "Assert");
  EXPECT_EQ(Raised([&] { hash->Instance(); }), "Assert");
  // A node in the table makes Rehash raise Assert, so it goes in after the other calls have been
  // checked.
  hash->Insert(&node);
  EXPECT_EQ(Raised([&] { hash->Rehash(kxFalse, geom, topo, 0); }), "Assert");
  delete hash;
}

// Append doesn't look at the load, but never takes the slot that ends a search.
TEST(ElHash, AppendsBeyondTheLoad) {
  const auto hash = std::make_unique<kxElHashUser>();
  std::vector<std::unique_ptr<Element>> elements;
  for (int id = 1; id <= 10000; ++id) {
    elements.push_back(std::make_unique<Element>(kxElFace, id));
    hash->Append(elements.back().get());
  }
  // Searching for an absent ID ends only at a free slot, so this would not return if Append had
  // filled the table completely.
  EXPECT_EQ(hash->Search(kxElFace, 10001), nullptr);
  for (const auto& element : elements) EXPECT_EQ(hash->Search(kxElFace, element->ElID()), element.get());
  // Moving to the larger table must keep the 10000 elements, including those appended beyond the
  // load.
  EXPECT_TRUE(hash->Rehash(kxFalse, nullptr, nullptr, 100000));
  EXPECT_EQ(hash->Search(kxElFace).Size(), 10000);
}
