#include "foundation/kxArray.h"

#include <gtest/gtest.h>

#include <numeric>
#include <vector>

#include "foundation/kxKnot.h"
#include "foundation/kxPtr.h"

namespace {

class Counted : public kxMemory {
 public:
  explicit Counted(int* alive) : alive_(alive) { ++*alive_; }
  Counted(const Counted&) = delete;
  ~Counted() override { --*alive_; }

 private:
  int* alive_;
};

template <class Array, class T>
Array Make(std::initializer_list<T> elements) {
  return Array(elements.begin(), static_cast<int>(elements.size()), 0);
}
kxArray<int> Ints(std::initializer_list<int> elements) { return Make<kxArray<int>>(elements); }

template <class Array>
std::vector<std::remove_reference_t<decltype(std::declval<Array>()[0])>> Elements(const Array& array) {
  return {array.begin(), array.end()};
}
using IntVector = std::vector<int>;

}  // namespace

TEST(Array, OneElementLiesInTheHandleWhenItFits) {
  kxArray<int> one(1, 0);
  EXPECT_EQ(static_cast<void*>(one.Data()), &one);
  EXPECT_EQ(one[0], 0);
  const unsigned counters = kxCounter::memList.count;
  kxDoubleAry wide(1, 0);
  EXPECT_EQ(kxCounter::memList.count, counters + 1);
  EXPECT_NE(static_cast<void*>(wide.Data()), &wide);
}

TEST(Array, HandlesShareUntilOneReallocates) {
  kxArray<int> a = Ints({1, 2, 3});
  kxArray<int> b = a;
  a[0] = 7;
  EXPECT_EQ(b[0], 7);
  EXPECT_EQ(a.Resize(2), 3);
  EXPECT_EQ(Elements(b), (IntVector{7, 2, 3}));
  a.Resize(5);
  a[0] = 1;
  EXPECT_EQ(Elements(a), (IntVector{1, 2, 0, 0, 0}));
  EXPECT_EQ(Elements(b), (IntVector{7, 2, 3}));
}

TEST(Array, Pointees) {
  int alive = 0;
  {
    kxArray<kxPtr<Counted>> a;
    for (int i = 0; i < 20; ++i) a.Insert(kxPtr<Counted>(new Counted(&alive)), -1);
    kxArray<kxPtr<Counted>> b = a;
    a = kxArray<kxPtr<Counted>>();
    EXPECT_EQ(alive, 20);
    EXPECT_EQ(b[3]->GetCnt(), 1u);
  }
  EXPECT_EQ(alive, 0);
}
