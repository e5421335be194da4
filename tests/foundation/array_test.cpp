/*
 * Exercises the reference-counted arrays through their public calls, together with the counter
 * behind each buffer and the ordering of knots. Make builds an array by appending, Ints turns it
 * back into plain ints for comparison, and InHandle tells whether the element lies in the array
 * object itself. Refused calls run inside Raised, which yields the name of the failure, or an
 * empty string when nothing was raised. Some tests compare global tallies, Counted::alive and
 * kxCounter::memList.count, so each block has to release what it made before the final check.
 */
#include "foundation/kxArray.h"

#include <gtest/gtest.h>

#include <cstdlib>
#include <vector>

#include "foundation/kxKnot.h"
#include "foundation/kxPtr.h"
#include "support/failing_heap.h"
#include "support/raised.h"

namespace {

class Counted : public kxMemory {
 public:
  Counted() { ++alive; }
  ~Counted() override { --alive; }

  // Shared by all tests and expected to be back at zero when one ends; a leaked element would
  // upset the next test that checks it.
  static inline int alive = 0;
};

// Wider than a pointer, in buffers of its own kind.
struct Triple : kxMemoryArrays {
  double x = 0, y = 0, z = 0;
};

// Wider than a pointer, and owns something.
struct Wide {
  kxPtr<Counted> counted{new Counted};
  int value = 0;
};

using IntVector = std::vector<int>;

// The conversion to int lets one table of expected values serve short, int and double arrays
// alike.
template <class Array>
IntVector Ints(const Array& array) {
  return IntVector(array.begin(), array.end());
}
template <class Array = kxArray<int>>
Array Make(const IntVector& elements) {
  Array array;
  for (int element : elements) array.Insert(element, -1);
  return array;
}
// An array whose Data() is its own address keeps the element where the buffer pointer would
// otherwise be.
template <class Array>
bool InHandle(const Array& array) {
  return static_cast<const void*>(array.Data()) == &array;
}

}  // namespace

TEST(Array, Capacities) {
  // Small sizes round up to powers of two from 4. Past 1024 there are steps halfway as well, so
  // 1025 gives 1536. Past 65536 the result is the next larger multiple of 65536, even for an exact
  // multiple: 131072 gives 196608.
  const int cases[][2] = {{-5, 0},          {0, 0},           {1, 4},
                          {4, 4},           {5, 8},           {257, 512},
                          {1024, 1024},     {1025, 1536},     {1537, 2048},
                          {3073, 4096},     {4097, 6144},     {49152, 49152},
                          {49153, 65536},   {65536, 65536},   {65537, 131072},
                          {131071, 131072}, {131072, 196608}, {2147418111, 2147418112}};
  for (const auto& [n, slots] : cases) EXPECT_EQ(kxCommon::AlcSize(n), slots) << n;
  // The next multiple of 65536 would be 2147483648, one more than an int can hold.
  EXPECT_EQ(Raised([] { kxCommon::AlcSize(2147418112); }), "NoMemory");
}

// The array classes differ in where one element lies, not in what they do.
template <class Array>
class ArrayOfNumbers : public testing::Test {};
using NumberArrays = testing::Types<kxArray<int>, kxArray<short>, kxArray<double>, kxIntAry, kxDoubleAry>;
TYPED_TEST_SUITE(ArrayOfNumbers, NumberArrays);

TYPED_TEST(ArrayOfNumbers, InsertRemoveReverse) {
  using Array = TypeParam;
  struct Case {
    IntVector before;
    int count, pos;
    IntVector after;  // empty: refused
  };
  // A negative position counts back from the end, with -1 meaning append: for two elements -3 is
  // index 0, and -4 falls before the start. A refused insertion must leave the array unchanged.
  for (const Case& c : {Case{{1, 2}, 1, -1, {1, 2, 9}},
                        {{1, 2}, 1, -3, {9, 1, 2}},
                        {{1, 2}, 2, 1, {1, 9, 8, 2}},
                        {{1, 2, 3, 4}, 2, 1, {1, 9, 8, 2, 3, 4}},
                        {{}, 1, 0, {9}},
                        {{1}, 1, 0, {9, 1}},
                        {{1, 2}, 1, 3, {}},
                        {{1, 2}, 1, -4, {}},
                        {{1, 2}, 0, 0, {}},
                        {{1, 2}, -1, 0, {}}}) {
    Array array = Make<Array>(c.before);
    const auto source = Make<Array>({9, 8});
    EXPECT_EQ(Raised([&] { array.Insert(source.Data(), c.count, c.pos); }), c.after.empty() ? "Assert" : "");
    EXPECT_EQ(Ints(array), c.after.empty() ? c.before : c.after);
  }
  // With a negative position the removed run ends there: two at -1 out of five takes indices 3 and
  // 4. A count of zero is accepted at any position, even 99.
  for (const Case& c : {Case{{1, 2, 3, 4, 5}, 2, -1, {1, 2, 3}},
                        {{1, 2, 3, 4, 5}, 1, 0, {2, 3, 4, 5}},
                        {{1, 2, 3, 4, 5}, 2, 1, {1, 4, 5}},
                        {{1, 2, 3, 4}, 1, 1, {1, 3, 4}},
                        {{1, 2}, 1, 0, {2}},
                        {{1, 2}, 0, 99, {1, 2}},
                        {{1, 2, 3, 4, 5}, 2, 4, {}},
                        {{1, 2}, 3, -1, {}},
                        {{1, 2}, -1, 0, {}},
                        {{}, 1, 0, {}}}) {
    Array array = Make<Array>(c.before);
    EXPECT_EQ(Raised([&] { array.Remove(c.count, c.pos); }), c.after.empty() ? "Assert" : "");
    EXPECT_EQ(Ints(array), c.after.empty() ? c.before : c.after);
  }
  Array array = Make<Array>({1, 2, 3});
  EXPECT_EQ(array.Remove(-1), 3);
  EXPECT_EQ(array.Remove(0), 1);
  EXPECT_EQ(array.Remove(0), 2);
  EXPECT_EQ(Raised([&] { array.Remove(0); }), "Assert");
  // A null source with count zero is accepted whatever the position, unlike the zero count with a
  // real source in the table above.
  array.Insert(nullptr, 0, 99);
  EXPECT_EQ(Ints(Make<Array>({1, 2, 3}).Reverse()), (IntVector{3, 2, 1}));
  EXPECT_EQ(Ints(Make<Array>({1, 2, 3, 4}).Reverse()), (IntVector{4, 3, 2, 1}));
}

TYPED_TEST(ArrayOfNumbers, NewElementsAreZero) {
  TypeParam array(3);
  EXPECT_EQ(Ints(array), IntVector(3, 0));
  // Leaves a 7 in the slot that the next Resize drops, so growing again must clear it rather than
  // expose it.
  array[2] = 7;
  EXPECT_EQ(array.Resize(2), 3);
  for (int n : {3, 1, 2, 9, 4000}) {
    array.Resize(n);
    EXPECT_EQ(Ints(array), IntVector(n, 0));
  }
  EXPECT_EQ(Raised([&] { array[4000]; }), "Assert");
  EXPECT_EQ(Raised([&] { array[-1]; }), "Assert");
  EXPECT_EQ(Raised([&] { array.Resize(-1); }), "Assert");
  EXPECT_EQ(array.Resize(0), 4000);
  EXPECT_EQ(array.Data(), nullptr);
}

TEST(Array, OneElementLiesInTheHandleWhenItFits) {
  const unsigned counters = kxCounter::memList.count;
  kxArray<int> one(1, 0);
  kxIntAry two(2, 0);
  EXPECT_TRUE(InHandle(one));
  EXPECT_FALSE(InHandle(two));
  // Going down to one element moves it into the handle and releases the buffer with its counter.
  two.Remove(0);
  EXPECT_TRUE(InHandle(two));
  EXPECT_EQ(kxCounter::memList.count, counters);
  // An element in the handle is copied with it, so the two arrays do not share it as they would a
  // buffer.
  kxArray<int> copy = one;
  copy[0] = 5;
  EXPECT_EQ(one[0], 0);

  // Even a single element needs a buffer in these two, each with a counter of its own, hence the
  // two extra.
  kxDoubleAry number(1, 0);
  kxArray<Triple> triple(1, 0);
  EXPECT_FALSE(InHandle(number));
  EXPECT_FALSE(InHandle(triple));
  EXPECT_EQ(kxCounter::memList.count, counters + 2);
}

TEST(Array, HandlesShareUntilOneReallocates) {
  kxArray<int> a = Make({1, 2, 3});
  kxArray<int> b;
  b = a;
  a[0] = 7;
  EXPECT_EQ(b[0], 7);
  // The size belongs to the handle: b still sees three elements after a shrinks.
  a.Resize(2);
  EXPECT_EQ(Ints(b), (IntVector{7, 2, 3}));
  // Five elements exceed the four slots, so a moves to a new buffer and takes only its own two
  // elements along.
  a.Resize(5);
  a[0] = 1;
  EXPECT_EQ(Ints(a), (IntVector{1, 2, 0, 0, 0}));
  EXPECT_EQ(Ints(b), (IntVector{7, 2, 3}));
  kxArray<int> c = b.Copy();
  c[1] = 9;
  EXPECT_EQ(b[1], 2);
  b.Clear();
  EXPECT_EQ(b.Size(), 0);
}

TEST(Array, ExactMode) {
  kxArray<int> exact(3, 1);
  const int* buffer = exact.Data();
  // In mode 1 there is no spare slot, so one more element means a new buffer. In mode 0, below,
  // three elements already have four slots and the buffer stays.
  exact.Resize(4);
  EXPECT_NE(exact.Data(), buffer);
  EXPECT_EQ(exact.Copy().Mode(), 1u);
  // The mode can be changed only while the array is empty; assignment brings the source's mode
  // along.
  EXPECT_EQ(Raised([&] { exact.SetMode(0); }), "Assert");
  exact.Clear();
  EXPECT_EQ(exact.Mode(), 1u);
  exact.SetMode(4);
  exact = Make({1, 2, 3});
  EXPECT_EQ(exact.Mode(), 0u);
  buffer = exact.Data();
  exact.Resize(4);
  EXPECT_EQ(exact.Data(), buffer);
}

TEST(Array, InsertsItsOwnElements) {
  kxArray<int> a = Make({1, 2, 3, 4});
  // The four slots are full, so the argument refers into the very buffer being replaced. The next
  // insertion fits and instead shifts its own source; the third copies {2, 3, 4, 1} while growing
  // again.
  a.Insert(a[0], -1);
  a.Insert(a[1], 0);
  a.Insert(a.Data() + 2, 4, 1);
  EXPECT_EQ(Ints(a), (IntVector{2, 2, 3, 4, 1, 1, 2, 3, 4, 1}));
  a = Make({5});
  a.Insert(a[0], 0);
  EXPECT_EQ(Ints(a), (IntVector{5, 5}));
}

TEST(Array, HandsItsBufferOver) {
  int* buffer;
  {
    kxArray<int> a = Make({1, 2, 3}), b = a;
    // Pointer() passes ownership to the caller, who must delete[] it. The buffer outlives both
    // handles, and it can be handed over only once even though b still shares it.
    buffer = a.Pointer();
    EXPECT_EQ(buffer, b.Data());
    EXPECT_EQ(Raised([&] { b.Pointer(); }), "Assert");
  }
  EXPECT_EQ(buffer[2], 3);
  delete[] buffer;

  kxArray<int> one = Make({6});
  // An element in the handle has no buffer to give away, so the caller gets a fresh one with
  // zeroed spare slots and the array keeps its element.
  buffer = one.Pointer();
  EXPECT_EQ(buffer[0], 6);
  EXPECT_EQ(buffer[3], 0);
  EXPECT_TRUE(InHandle(one));
  delete[] buffer;
  EXPECT_EQ(kxArray<int>().Pointer(), nullptr);

  const Triple* triples = kxArray<Triple>(2).Pointer();
  EXPECT_EQ(triples[3].x, 0);
  delete[] triples;
}

TEST(Array, CountedElements) {
  {
    kxArray<kxPtr<Counted>> a(3);
    for (kxPtr<Counted>& p : a) p = new Counted;
    a.Remove(-1);
    EXPECT_EQ(Counted::alive, 3) << "a dropped slot keeps its element";
    // Taking the slot back into use resets it, which releases the third object.
    a.Resize(3);
    EXPECT_EQ(Counted::alive, 2);
    a.Insert(a[0], 0);
    EXPECT_EQ(a[1]->GetCnt(), 2u);
    a.Remove(2, -1);
    // The copy holds only the two live elements, so dropping the old buffer frees the object left
    // in a removed slot.
    a = a.Copy();
    EXPECT_EQ(Counted::alive, 1);
    a.Resize(1);
    EXPECT_TRUE(InHandle(a));
    const kxArray<kxPtr<Counted>> b = a;
    EXPECT_EQ(b[0]->GetCnt(), 2u);
    a.Clear();
    EXPECT_EQ(b[0]->GetCnt(), 1u);
  }
  EXPECT_EQ(Counted::alive, 0);
}

TEST(Array, PointersToElements) {
  int x = 4;
  kxPtrAry<int> a(3);
  EXPECT_EQ(a[2], nullptr);
  a[2] = &x;
  a.Resize(2);
  a.Resize(6);
  for (int* p : a) EXPECT_EQ(p, nullptr);
}

// A refused allocation leaves the array as it was, and everything is released.
TEST(Array, SurvivesExhaustedMemory) {
  const unsigned counters = kxCounter::memList.count;
  {
    kxDoubleAry a = Make<kxDoubleAry>({1, 2, 3, 4, 5});
    const auto unchanged = [&] { EXPECT_EQ(Ints(a), (IntVector{1, 2, 3, 4, 5})); };
    // Two allocations build the source and two enlarge the array from eight slots to hold nine
    // elements. The last run succeeds, which is why four elements are removed next.
    EXPECT_EQ(FailEachAllocation([&] { a.Insert(kxDoubleAry(4).Data(), 4, 0); }, unchanged), 4);
    a.Remove(4, 0);
    // Removal can allocate too: going from five elements to three lowers the capacity from eight
    // slots to four.
    EXPECT_EQ(FailEachAllocation([&] { a.Remove(2, 0); }, [&] { EXPECT_EQ(a[0], 1); }), 2);
    EXPECT_EQ(Ints(a), (IntVector{3, 4, 5}));
    // Each Wide creates a Counted, so a failure halfway must also destroy the elements already
    // built.
    EXPECT_EQ(FailEachAllocation([&] { kxArray<Wide>(3).Copy(); }, [] { EXPECT_EQ(Counted::alive, 0); }), 2);
    EXPECT_EQ(Raised([&] { a.Resize(2147483647); }), "NoMemory");
    // Three plus this count overflows an int; it has to be refused before anything is read from
    // the source.
    EXPECT_EQ(Raised([&] { a.Insert(a.Data(), 2147483647, 0); }), "NoMemory");
  }
  EXPECT_EQ(kxCounter::memList.count, counters);
}

TEST(Counter, AssertsThatNobodyCounts) {
  EXPECT_EQ(Raised([] { delete new kxCounter(1); }), "Assert");
  kxCounter counter(2);
  // A copy takes over the count but not this bit. Its destructor then asserts because the count is
  // still 2.
  counter.SetBit();
  EXPECT_EQ(Raised([&] {
              const kxCounter copy(counter);
              EXPECT_EQ(copy.RefCnt(), 2u);
              EXPECT_FALSE(copy.HandedOver());
            }),
            "Assert");
  // Resets the count to zero so that the destructor of counter itself passes.
  counter = kxCounter();
}

TEST(Knot, SortsByValueThenMultiplicity) {
  const double eps0 = 1e-9;
  // Values within the tolerance count as equal: 0.5 and 0.5 + eps0 / 2 are ordered by
  // multiplicity, 2 before 3, while 0.5 + 2 * eps0 is a larger value and comes last despite its
  // multiplicity of 0.
  kxKnot knots[] = {{0.5, 3}, {0.5 + 2 * eps0, 0}, {0.5 + eps0 / 2, 2}, {0.25, 9}};
  std::qsort(knots, 4, sizeof(kxKnot), kxKnot::Compare);
  IntVector order;
  for (kxKnot& knot : knots) order.push_back(knot.Mul_());
  EXPECT_EQ(order, (IntVector{9, 2, 3, 0}));
  EXPECT_EQ(kxKnot::Compare(knots, knots), 0);
  EXPECT_EQ(Raised([] { kxKnot(0, -1); }), "Assert");
  EXPECT_EQ(Raised([&] { kxKnot::Compare(knots, nullptr); }), "Assert");
}
