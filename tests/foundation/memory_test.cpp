/*
 * Tests the memory base classes and the counted pointer kxPtr. The small classes at the top each
 * show one trait: a count in the header, a count of their own, a count only kxPtr can reach, or an
 * exact size for the pools. Heap and handler are global, so the fixture resets them after each
 * test. FailingHeap makes allocations fail on demand, and Raised turns an expected error into its
 * short name.
 */
#include "foundation/kxMemory.h"

#include <gtest/gtest.h>

#include "foundation/kxPtr.h"
#include "support/failing_heap.h"
#include "support/raised.h"

namespace {

// Deletions are counted over all objects, so a test that looks at the number sets it to 0 first.
// SetCnt is made public here to reach the limits of the count directly.
class Object : public kxMemory {
 public:
  ~Object() override { ++deleted; }
  using kxMemory::SetCnt;

  static inline int deleted = 0;
};

class Node : public Object {
 public:
  kxPtr<Node> next;
};

// Its header word is taken, so it keeps a count of its own.
class Shared : public Object {
 public:
  unsigned IncRefCnt() { return ++holders; }
  unsigned DecRefCnt() { return --holders; }
  unsigned holders = 0;
};

// No kxMemory, and only counted pointers may count.
class Private {
 public:
  // The flag belongs to the caller and has to outlive the object, whose destructor writes to it.
  explicit Private(bool* gone) : gone_(gone) {}
  virtual ~Private() { *gone_ = true; }

 private:
  template <class T>
  friend class ::kxPtr;
  unsigned IncRefCnt() { return ++holders_; }
  unsigned DecRefCnt() { return --holders_; }

  bool* gone_;
  unsigned holders_ = 0;
};

// The array fills the object up to the requested size, so each size leads to a known pool. The
// size must be greater than that of kxBucketMem.
template <int size>
class Record : public kxBucketMem {
  char data_[size - sizeof(kxBucketMem)];
};

// Four lists serve blocks of up to 16 bytes in steps of 4. Delete needs the size given to New to
// find the same list again.
class Sized : public kxMemory {
 public:
  ~Sized() override {}
  static void* New(std::size_t size) { return OpNewBySize(size, lists); }
  static void Delete(void* block, std::size_t size) { OpDeleteBySize(block, size, lists); }
  static inline kxMemList lists[4];
};

// Installs a heap and a handler for one test.
class MemoryTest : public testing::Test {
 protected:
  ~MemoryTest() override {
    kxMemory::SetNewHandler(nullptr);
    kxMemory::SetHeap(nullptr);
  }
};

}  // namespace

TEST_F(MemoryTest, HeaderViews) {
  Object o;
  EXPECT_EQ(o.GetCnt(), 0u);
  EXPECT_EQ(Raised([&] { o.DecCnt(); }), "Assert");
  EXPECT_EQ(o.IncCnt(), 1u);
  EXPECT_EQ(o.DecCnt(), 0u);

  o.SetBit();
  // The count has 23 bits, and 0x7FFFFF is its largest value. The separate bit shows up as flag
  // 0x80 and must survive a change of the count, just as the count survives ClrBit. A step beyond
  // the limit is refused and leaves the count as it was.
  o.SetCnt(0x7FFFFF);
  EXPECT_EQ(o.TstFlag(0x80), 0x80);
  o.ClrBit();
  EXPECT_EQ(Raised([&] { o.IncCnt(); }), "Assert");
  EXPECT_EQ(Raised([&] { o.SetCnt(0x800000); }), "Assert");
  EXPECT_EQ(o.TstFlag(0x80), 0);
  EXPECT_EQ(o.GetCnt(), 0x7FFFFFu);
  EXPECT_EQ(Object(o).GetCnt(), 0x7FFFFFu);

  Object e;
  // Clearing takes away only the bits in the mask: 0x8001 without 1 is 0x8000, and 0x42 without
  // 0x40 is 2. Work masks have 16 bits and flag masks 8, so the values just above are errors.
  e.SetWork(0x8001);
  e.SetFlag(0x42);
  e.ClrWork(1);
  e.ClrFlag(0x40);
  EXPECT_EQ(e.TstWork(0xFFFF), 0x8000);
  EXPECT_EQ(e.TstFlag(0xFF), 2);
  for (int mask : {-1, 0x100}) EXPECT_EQ(Raised([&] { e.SetFlag(mask); }), "Assert");
  for (int mask : {-1, 0x10000}) EXPECT_EQ(Raised([&] { e.TstWork(mask); }), "Assert");
}

TEST_F(MemoryTest, PoolsCountTheirObjects) {
  const auto alive = [](int index) { return kxBucketMem::memList[index].count; };
  // The pool index is the size in words of 4 bytes, rounded up: 1016 gives 254, and 1017 as well
  // as 1020 give 255. A size of 1024 would need index 256, so it bypasses the pools. The object is
  // deleted through its base class, yet must return to the pool of its real size.
  kxBucketMem* record = new Record<1016>;
  EXPECT_EQ(alive(254), 1u);
  delete record;
  EXPECT_EQ(alive(254), 0u);
  record = new Record<1024>;
  for (const kxMemory::kxMemList& list : kxBucketMem::memList) EXPECT_EQ(list.count, 0u);
  delete record;
  for (const auto& [size, index] : {std::pair(4, 1), {1017, 255}, {1020, 255}}) {
    void* block = kxBucketMem::operator new(size, 0);
    EXPECT_EQ(alive(index), 1u) << size;
    kxBucketMem::operator delete(block, std::size_t(size));
    EXPECT_EQ(alive(index), 0u) << size;
  }

  EXPECT_EQ(Raised([] { Sized::New(0); }), "Assert");
  for (int size : {1, 4, 5, 16, 17}) {
    void* block = Sized::New(size);
    const unsigned inPool = size <= 16;
    // These lists start at 0, so sizes 1 and 4 share the first one and 5 uses the second. A block
    // of 17 bytes is in no pool, and the first list is checked to have stayed empty.
    EXPECT_EQ(Sized::lists[inPool ? (size - 1) / 4 : 0].count, inPool) << size;
    Sized::Delete(block, size);
  }
  for (const kxMemory::kxMemList& list : Sized::lists) EXPECT_EQ(list.count, 0u);
}

TEST_F(MemoryTest, BlocksReturnToTheHeapTheyCameFrom) {
  // The hook captures nothing so that it can be a plain function pointer, which is why its counter
  // is static and set anew here.
  static int released;
  released = 0;
  kxMemory::releasePools = [] { ++released; };
  FailingHeap first, second;
  void* global = kxMemory::Alloc(8);
  EXPECT_EQ(kxMemory::SetHeap(&first), nullptr);
  void* a = kxMemory::Alloc(8);
  EXPECT_EQ(kxMemory::SetHeap(&second), &first);
  void* b = kxMemory::Alloc(8);
  // The second heap is installed by now, but each block has to find its own way back: a to the
  // first heap and global to the allocator used before either.
  kxMemory::Free(a);
  kxMemory::Free(global);
  EXPECT_EQ(first.Blocks(), 0);
  EXPECT_EQ(second.Blocks(), 1);
  EXPECT_EQ(kxMemory::SetHeap(nullptr), &second);
  kxMemory::Free(b);
  EXPECT_EQ(second.Blocks(), 0);
  // The pools are released once for each SetHeap call, including the one that goes back to no
  // heap.
  EXPECT_EQ(released, 3);
  kxMemory::releasePools = nullptr;
}

TEST_F(MemoryTest, ExhaustedMemory) {
  FailingHeap heap;
  kxMemory::SetHeap(&heap);
  int onStack;
  // With a heap installed, an address that it never handed out is caught before anything is freed.
  EXPECT_EQ(Raised([&] { kxMemory::Free(&onStack); }), "Assert");

  static std::size_t asked;
  static int answer, calls;
  asked = answer = calls = 0;
  // The handler's answer decides what follows a failure: 0 gives up and makes Alloc return null,
  // while 1 has the allocation tried again.
  kxMemory::SetNewHandler([](std::size_t size) {
    asked = size;
    ++calls;
    return answer;
  });
  heap.FailAt(1);
  EXPECT_EQ(kxMemory::Alloc(24), nullptr);
  EXPECT_EQ(calls, 1);
  EXPECT_EQ(asked, 24u);
  answer = 1;
  heap.FailAt(1);
  void* block = kxMemory::Alloc(24);
  EXPECT_NE(block, nullptr);
  kxMemory::Free(block);
  // The answer is still 1, so a size that can't be met must end without endless retries.
  EXPECT_EQ(kxMemory::Alloc(-1), nullptr);

  heap.FailAt(1);
  answer = 0;
  // Here new itself yields null, so callers of such classes have to test the result. Sized::New
  // raises an error instead and must not count the block it failed to get.
  EXPECT_EQ(new Record<1024>, nullptr);
  heap.FailAt(1);
  EXPECT_EQ(Raised([] { Sized::New(8); }), "NoMemory");
  EXPECT_EQ(Sized::lists[1].count, 0u);
}

TEST_F(MemoryTest, HandlerServesTheGlobalAllocatorToo) {
#ifdef __SANITIZE_ADDRESS__
  GTEST_SKIP() << "the sanitizer's allocator calls no handler";
#endif
  static std::size_t asked;
  asked = 0;
  kxMemory::SetNewHandler([](std::size_t size) {
    asked = size;
    return 0;
  });
  const std::size_t tooMuch = std::size_t(1) << 60;
  EXPECT_EQ(kxMemory::AllocBlock(tooMuch), nullptr);
  EXPECT_EQ(asked, tooMuch);
}

TEST(Ptr, SharesAndDeletes) {
  Object::deleted = 0;
  {
    kxPtr<Object> a(new Object);
    EXPECT_EQ(a->GetCnt(), 1u);
    {
      kxPtr<Object> b(a), c;
      c = b;
      EXPECT_EQ(a->GetCnt(), 3u);
      c = a;
      // Assigning a pointer to itself must not let the count reach 0 on the way, or the object
      // would be deleted while still in use.
      a = *&a;
      EXPECT_EQ(a->GetCnt(), 3u);
    }
    EXPECT_EQ(a->GetCnt(), 1u);
  }
  EXPECT_EQ(Object::deleted, 1);

  // An address with all bits set serves as a marker and not as an object. Copying or dropping it
  // must not touch a count, since there is no memory behind it.
  Object* const none = reinterpret_cast<Object*>(~std::uintptr_t(0));
  kxPtr<Object> marker(none), copy(marker), null;
  EXPECT_EQ(static_cast<Object*>(copy), none);
  copy = null;
  null = marker;
  EXPECT_EQ(static_cast<Object*>(null), none);
}

TEST(Ptr, AssignmentFromInsideTheOldObject) {
  Object::deleted = 0;
  kxPtr<Node> p(new Node);
  p->next = new Node;
  p->next->next = new Node;
  // The source lies inside the object that the assignment releases. The second node must be
  // counted before the first is let go, otherwise deleting the first would take the second with
  // it. Afterwards p alone holds the second node, which holds the third.
  p = p->next;
  EXPECT_EQ(Object::deleted, 1);
  EXPECT_EQ(p->GetCnt(), 1u);
  EXPECT_EQ(p->next->GetCnt(), 1u);
}

TEST(Ptr, UsesTheCountOfTheClass) {
  kxPtr<Shared> shared(new Shared);
  kxPtr<Shared> copy = shared;
  // kxPtr uses the functions the class declares itself, so the count in the header stays at 0.
  EXPECT_EQ(shared->holders, 2u);
  EXPECT_EQ(shared->GetCnt(), 0u);

  bool gone = false;
  {
    kxPtr<Private> a(new Private(&gone)), b(a);
    a = nullptr;
    EXPECT_FALSE(gone);
  }
  EXPECT_TRUE(gone);
}

// A count that was already 0 is an error, except that it must not hide one that is on its way.
TEST(Ptr, RaisesInDestructorsOnlyWithoutAnotherError) {
  Object o;
  // The object lives on the stack, so the pointer must not delete it. With the count forced to 0
  // its destructor raises the error instead.
  EXPECT_EQ(Raised([&] {
              kxPtr<Object> p(&o);
              o.SetCnt(0);
            }),
            "Assert");
  EXPECT_EQ(Raised([&] {
              kxPtr<Object> p(&o);
              o.SetCnt(0);
              // During this unwinding a second exception leaving the destructor would end the
              // program, so the pointer has to stay silent and let the first error through.
              kxErrInvCurve().Throw(__FILE__, __LINE__);
            }),
            "InvCurve");
}
