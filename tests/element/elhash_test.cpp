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

class Element final : public kxElem {
 public:
  Element(kxElType type, int id) : kxElem(type), type_(type) { SetID(id); }
  kxElType ElType() const override { return type_; }

 private:
  kxElType type_;
};

// The table as a plain array: it gives the order in which elements are found.
class PlainTable {
 public:
  void Insert(kxElem* element) {
    int free = -1;
    for (int i = Home(element), step = Step(i);; i = (i + step) % Size()) {
      if (slots_[i] == &removed_ && free < 0) free = i;
      if (slots_[i]) continue;
      ++used_;
      if (free >= 0) {
        slots_[free] = element;
        --deleted_;
        return;
      }
      slots_[i] = element;
      return Rehash();
    }
  }
  void Remove(kxElem* element) {
    *std::find(slots_.begin(), slots_.end(), element) = &removed_;
    --used_;
    ++deleted_;
    Rehash();
  }
  std::vector<kxElem*> Search(kxElType type) const {
    std::vector<kxElem*> found;
    for (kxElem* element : slots_)
      if (element && element != &removed_ && element->ElType() == type) found.push_back(element);
    return found;
  }
  int Size() const { return static_cast<int>(slots_.size()); }

 private:
  int Home(const kxElem* e) const { return kxElHash::KeyNum(e->ElType(), e->ElID(), Size()); }
  int Step(int home) const {
    const int step = 8 - home % 8;
    if (step == 3 && Size() % 3 == 0) return 1;
    if (step == 6 && Size() % 3 == 0) return 4;
    if (step == 5 && Size() % 5 == 0) return 2;
    if (step == 7 && Size() % 7 == 0) return 8;
    return step;
  }
  void Rehash() {
    const bool full = (used_ + deleted_) * 3 >= Size() * 2;
    const int size = std::max(kxCommon::AlcSize(3 * used_) - 1, 4095);
    if (full ? size == Size() && !deleted_ : used_ * 6 >= Size() || size == Size()) return;
    std::vector<kxElem*> old(size);
    old.swap(slots_);
    deleted_ = 0;
    for (kxElem* element : old) {
      if (!element || element == &removed_) continue;
      int i = Home(element);
      for (const int step = Step(i); slots_[i];) i = (i + step) % Size();
      slots_[i] = element;
    }
  }

  Element removed_{kxElNode, 0};
  std::vector<kxElem*> slots_ = std::vector<kxElem*>(4095);
  int used_ = 0;
  int deleted_ = 0;
};

std::vector<kxElem*> Found(const kxElHash& hash, kxElType type) {
  const kxArray<kxElem*> found = hash.Search(type);
  return {found.begin(), found.end()};
}

}  // namespace

// Grows to tens of thousands of elements and shrinks back, twice, with insertions and removals mixed.
TEST(ElHash, FollowsAStandardContainer) {
  constexpr kxElType types[] = {kxElVertex, kxElHalf, kxElEdge, kxElCurve};
  std::mt19937 random(7);
  std::vector<std::unique_ptr<Element>> elements;
  for (int i = 0; i < 24000; ++i) {
    // Some IDs are negative, or so large that the keys wrap.
    const int id = i % 100 ? i / 4 + 1 : static_cast<int>(random());
    elements.push_back(std::make_unique<Element>(types[i % 4], id));
  }
  auto hash = std::make_unique<kxElHashUser>();
  PlainTable plain;
  std::map<std::pair<int, int>, kxElem*> expected;
  for (const int percent : {80, 15, 90, 0}) {  // of insertions
    for (int step = 0; step < 40000; ++step) {
      kxElem* const element = elements[random() % elements.size()].get();
      const std::pair<int, int> key(element->ElType(), element->ElID());
      const auto at = expected.find(key);
      ASSERT_EQ(hash->Search(element->ElType(), element->ElID()), at == expected.end() ? nullptr : element);
      if (static_cast<int>(random() % 100) < percent) {
        ASSERT_EQ(hash->Insert(element), at == expected.end());
        if (expected.emplace(key, element).second) plain.Insert(element);
      } else {
        ASSERT_EQ(hash->Remove(element), at != expected.end());
        if (expected.erase(key)) plain.Remove(element);
      }
      if (step % 4000) continue;
      for (kxElType type : types) ASSERT_EQ(Found(*hash, type), plain.Search(type));
    }
    for (const auto& [key, element] : expected)
      ASSERT_EQ(hash->Search(static_cast<kxElType>(key.first), key.second), element);
  }
}

TEST(ElHash, CollectsTheHighestIds) {
  kxElHashUser* const hash = new kxElHashUser;
  Element model(kxElModel, 7), curve(kxElCurve, 3), other(kxElCurve, 9), node(kxElNode, 1);
  for (kxElem* element : {&model, &curve, &other}) EXPECT_TRUE(hash->Insert(element));
  EXPECT_FALSE(hash->Insert(&curve));
  curve.SetAttr(new kxAtInt("_%Passing"), 0);
  curve.SetAttr(new kxAtInt("_!Lasting"), 0);
  int geom[16], topo[16];
  EXPECT_FALSE(hash->Rehash(kxFalse, geom, topo, 0));
  EXPECT_EQ(geom[kxElCurve & 15], 9);
  EXPECT_EQ(topo[kxElModel & 15], 7);
  EXPECT_EQ(std::count(geom, geom + 16, 0) + std::count(topo, topo + 16, 0), 30);
  EXPECT_EQ(curve.AllAttr().Size(), 2);
  hash->Rehash(kxTrue, geom, topo, 0);
  EXPECT_EQ(curve.AllAttr().Size(), 1);

  EXPECT_EQ(Raised([&] { hash->Rehash(kxFalse, geom, nullptr, 0); }), "Assert");
  EXPECT_EQ(Raised([&] { hash->Append(&curve); }), "Assert");
  EXPECT_EQ(Raised([&] { hash->Insert(nullptr); }), "Assert");
  EXPECT_EQ(Raised([&] { hash->Instance(); }), "Assert");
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
  EXPECT_EQ(hash->Search(kxElFace, 10001), nullptr);
  for (const auto& element : elements) EXPECT_EQ(hash->Search(kxElFace, element->ElID()), element.get());
  EXPECT_TRUE(hash->Rehash(kxFalse, nullptr, nullptr, 100000));
  EXPECT_EQ(hash->Search(kxElFace).Size(), 10000);
}
