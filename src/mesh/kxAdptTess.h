// Working data of adaptive sampling, for hosts with curves of their own: lists of samples, and a queue of the
// intervals that still have to be tested. The kernel's sampling keeps plain arrays (curve/kxCvSample.cpp).
#pragma once

#include "foundation/kxArray.h"
#include "foundation/kxMemory.h"
#include "foundation/kxVector.h"

// Whether p lies within tol of the chord from a to b: of its foot between them, or of the middle.
bool kxIsOnChord(const kxVector& p, const kxVector& a, const kxVector& b, double tol);

// A sample: a parameter and the point there. Samples form lists; a mate stands for the same point in another
// list. Whoever builds a list unlinks and deletes its nodes.
class kxAdptTessList final : public kxMemory {
 public:
  kxAdptTessList() = default;
  kxAdptTessList(double t, const kxVector& pos) : param_(t), pos_(pos) {}
  ~kxAdptTessList() override { next_ = prev_ = mate_ = nullptr; }

  static void* operator new(std::size_t size);
  static void operator delete(void* block, std::size_t size);
  static void DelList();

  void Add(kxAdptTessList* node);  // links an unlinked node right after this one
  void Cat(kxAdptTessList* head);  // appends what follows the head of another list, and deletes that head
  kxAdptTessList* Delete();        // unlinks this node, which keeps its mate

  double GetParam() const { return param_; }
  const kxVector& GetPos() const { return pos_; }
  kxAdptTessList* GetMate() const { return mate_; }
  kxAdptTessList* Next() const { return next_; }
  kxAdptTessList* Prev() const { return prev_; }
  kxAdptTessList* GetNext() const { return next_; }
  kxAdptTessList* GetPrev() const { return prev_; }
  void SetPos(const kxVector& pos) { pos_ = pos; }
  void SetMate(kxAdptTessList* node) { mate_ = node; }

 private:
  double param_ = 0;
  kxVector pos_;
  kxAdptTessList* next_ = nullptr;
  kxAdptTessList* prev_ = nullptr;
  kxAdptTessList* mate_ = nullptr;

  static kxMemList memList;
};

// A first-in first-out queue of intervals, each the pair of its end samples in one list. It grows by
// doubling.
class kxAdptTessRingBuffer {
 public:
  kxAdptTessRingBuffer();

  int GetRegisterNumber() const { return count_; }  // entries, two for each pair

  void Add(kxAdptTessList* node);
  void AddPair(kxAdptTessList* a, kxAdptTessList* b);
  // Queues a pair that is not queued yet. The last pair of a queue filled this way stands in it twice: it
  // marks the end of a pass.
  kxBool InsertPair(kxAdptTessList* a, kxAdptTessList* b);
  void InsertNewPair(kxAdptTessList* a, kxAdptTessList* b);  // without the search, for a caller who knows

  void GetProcessPair(kxAdptTessList*& a, kxAdptTessList*& b) const;  // the front pair; both null when empty
  void SetNextProcessPair();                                          // removes it
  void GetLastPair(kxAdptTessList*& a, kxAdptTessList*& b) const;

  // Puts a sample between a and b, the front pair of ring, and queues both halves.
  void DivideAtMiddle(const kxVector& pos, double t, kxAdptTessRingBuffer* ring, kxAdptTessList* a,
                      kxAdptTessList* b);
  // Does so when the chord is longer than maxLen or the point leaves it by more than tol; otherwise, and when
  // the chord is at most minLen long, accepts the pair. A length of 0 is no limit.
  void DivideAtMiddle(const kxVector& pos, double t, kxAdptTessRingBuffer* ring, kxAdptTessList* a,
                      kxAdptTessList* b, double tol, double maxLen, double minLen);

 private:
  void ChkPairs() const { kxAssert(entries_.Size() % 2 == 0 && count_ % 2 == 0 && start_ % 2 == 0); }
  int Wrap(int i) const;
  int GetLastIndex();  // the next free entry; a full ring grows first

  kxArray<kxAdptTessList*> entries_;
  int start_ = 0;
  int count_ = 0;
};
