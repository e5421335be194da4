/*
 * Keeps samples in doubly linked lists and queues the intervals between them for testing. A caller
 * takes the front pair, evaluates a point between its ends and calls DivideAtMiddle, which either
 * accepts the pair or links a new sample and queues both halves at the back. The queue only points
 * at nodes and never deletes them, so a node must stay alive while it is queued.
 */
#include "mesh/kxAdptTess.h"

#include "foundation/kxEps.h"

// Shared by all nodes; the class is final, so their blocks have one size.
kxMemory::kxMemList kxAdptTessList::memList;

bool kxIsOnChord(const kxVector& p, const kxVector& a, const kxVector& b, double tol) {
  const kxEpsValues& eps = kxCurEps();
  const kxVector chord = b - a;
  const double length2 = chord.Length2();
  double s = length2 > eps.Eps1Sq() ? (p - a) * chord / length2 : 0.5;
  // A foot at or beyond an end counts as the middle. With a = (0,0,0) and b = (10,0,0), p =
  // (4,1,0) gives s = 0.4 and squared distance 1; p = (12,0,0) gives s = 1.2, hence 0.5, and 49
  // from (5,0,0).
  if (!(s > eps.Eps1() && 1 - s > eps.Eps1())) s = 0.5;
  const kxVector foot = a + s * chord;
  return eps.Compare21((p - foot).Length2(), tol, -1) < 1;
}

void* kxAdptTessList::operator new(std::size_t size) {
  kxAssert(size != 0);
  return OpNew(size, &memList);
}
void kxAdptTessList::operator delete(void* block, std::size_t) { OpDelete(block, &memList); }
void kxAdptTessList::DelList() { OpDelList(&memList); }

void kxAdptTessList::Add(kxAdptTessList* node) {
  kxAssert(node && node != this && !node->next_ && !node->prev_);
  kxAssert(!next_ || next_->prev_ == this);
  node->next_ = next_;
  node->prev_ = this;
  if (next_) next_->prev_ = node;
  next_ = node;
}

void kxAdptTessList::Cat(kxAdptTessList* head) {
  if (!head) return;
  kxAssert(!head->prev_ && head->next_);
  kxAdptTessList* last = this;
  while (last->next_) last = last->next_;
  // Must be read before Delete clears the head's links.
  kxAdptTessList* const rest = head->next_;
  delete head->Delete();
  last->next_ = rest;
  rest->prev_ = last;
}

// The destructor doesn't mend the neighbours' links, so a linked node has to pass through here
// before it is deleted.
kxAdptTessList* kxAdptTessList::Delete() {
  if (prev_) prev_->next_ = next_;
  if (next_) next_->prev_ = prev_;
  next_ = prev_ = nullptr;
  return this;
}

// The size must be even, and doubling keeps it so: a pair then never straddles the end of the
// array.
kxAdptTessRingBuffer::kxAdptTessRingBuffer() : entries_(100) {}

// The index of a place counted from the start of the ring; the place may lie one round ahead.
int kxAdptTessRingBuffer::Wrap(int i) const { return i < entries_.Size() ? i : i - entries_.Size(); }

int kxAdptTessRingBuffer::GetLastIndex() {
  const int size = entries_.Size();
  // With size 100, start_ 40 and count_ 100, entries 0 to 39 move to 100 to 139, and 140 is the
  // next free one.
  if (count_ >= size) {
    entries_.Resize(2 * size);
    // What had wrapped around follows the rest again.
    for (int i = 0; i < start_; ++i) entries_[size + i] = std::exchange(entries_[i], nullptr);
  }
  return Wrap(start_ + count_);
}

void kxAdptTessRingBuffer::Add(kxAdptTessList* node) {
  entries_[GetLastIndex()] = node;
  ++count_;
}

void kxAdptTessRingBuffer::AddPair(kxAdptTessList* a, kxAdptTessList* b) {
  ChkPairs();
  Add(a);
  Add(b);
}

// Searches the whole queue in linear time. Order counts: (b, a) isn't the same pair as (a, b).
kxBool kxAdptTessRingBuffer::InsertPair(kxAdptTessList* a, kxAdptTessList* b) {
  ChkPairs();
  for (int i = 0; i < count_; i += 2) {
    const int at = Wrap(start_ + i);
    if (entries_[at] == a && entries_[at + 1] == b) return kxFalse;
  }
  InsertNewPair(a, b);
  return kxTrue;
}

// Inserting P and then Q into an empty queue gives P P, then P Q Q: the second P is overwritten,
// and Q is added again as the end mark.
void kxAdptTessRingBuffer::InsertNewPair(kxAdptTessList* a, kxAdptTessList* b) {
  ChkPairs();
  if (count_ == 0) {
    AddPair(a, b);
  } else {
    GetLastIndex();  // makes room before the copy of the last pair is overwritten
    const int last = Wrap(start_ + count_ - 2);
    entries_[last] = a;
    entries_[last + 1] = b;
  }
  AddPair(a, b);
}

void kxAdptTessRingBuffer::GetProcessPair(kxAdptTessList*& a, kxAdptTessList*& b) const {
  a = count_ ? entries_[start_] : nullptr;
  b = count_ ? entries_[Wrap(start_ + 1)] : nullptr;
}

void kxAdptTessRingBuffer::SetNextProcessPair() {
  kxAssert(count_ >= 2);
  for (int i : {0, 1}) entries_[Wrap(start_ + i)] = nullptr;
  count_ -= 2;
  // An emptied ring starts at 0 again; otherwise start_ 98 of 100 wraps to 0.
  start_ = count_ ? Wrap(start_ + 2) : 0;
}

void kxAdptTessRingBuffer::GetLastPair(kxAdptTessList*& a, kxAdptTessList*& b) const {
  kxAssert(count_ != 1);
  a = count_ ? entries_[Wrap(start_ + count_ - 2)] : nullptr;
  b = count_ ? entries_[Wrap(start_ + count_ - 1)] : nullptr;
}

void kxAdptTessRingBuffer::DivideAtMiddle(const kxVector& pos, double t, kxAdptTessRingBuffer* ring,
                                          kxAdptTessList* a, kxAdptTessList* b) {
  kxAssert(ring && a && b);
  kxAdptTessList* const middle = new kxAdptTessList(t, pos);
  // a and b must be neighbours in their list, or the new sample lands out of order.
  a->Add(middle);
  ring->SetNextProcessPair();
  for (kxAdptTessList* node : {a, middle, middle, b}) ring->Add(node);
}

void kxAdptTessRingBuffer::DivideAtMiddle(const kxVector& pos, double t, kxAdptTessRingBuffer* ring,
                                          kxAdptTessList* a, kxAdptTessList* b, double tol, double maxLen,
                                          double minLen) {
  kxAssert(ring && a && b);
  const double length2 = (b->GetPos() - a->GetPos()).Length2();
  const bool isLong = maxLen > 0 && length2 > maxLen * maxLen;
  const bool isShort = minLen > 0 && length2 <= minLen * minLen;
  // Length overrules the chord test, and too long overrules too short. With maxLen 10 and minLen
  // 1, a chord of 12 is split, one of 0.5 is accepted, and one of 5 depends on tol.
  if (!isLong && (isShort || kxIsOnChord(pos, a->GetPos(), b->GetPos(), tol))) {
    ring->SetNextProcessPair();
  } else {
    DivideAtMiddle(pos, t, ring, a, b);
  }
}
