/*
 * Checks the linked list of samples and the queue of sample pairs that adaptive tessellation works
 * with. Samples are linked in order of their parameter, while the queue holds neighbours whose
 * interval is still to be judged. Dividing takes the front pair off the queue and, if the chord is
 * too far off or too long, links a new sample between the two and queues both halves. The helpers
 * here build lists, read them back and drain queues, so that the tests can compare plain vectors.
 */
#include <gtest/gtest.h>

#include <deque>
#include <memory>
#include <random>
#include <utility>
#include <vector>

#include "foundation/kxError.h"
#include "mesh/kxAdptTess.h"

namespace {

using Node = kxAdptTessList;
using Pair = std::pair<Node*, Node*>;

// A list of samples at the parameters 0, 1, 2, ...
class List {
 public:
  explicit List(int n) : head(new Node(0, kxVector())) {
    for (int i = 1; i < n; ++i) At(i - 1)->Add(new Node(i, kxVector(i, 0, 0)));
  }
  // Delete only unlinks a node and returns it, and leaves its Next null; so the successor is read
  // first, and the delete expression frees the node.
  ~List() {
    while (head) {
      Node* const next = head->Next();
      delete head->Delete();
      head = next;
    }
  }
  // The index must lie within the list, as nothing stops the walk at its end.
  Node* At(int i) const {
    Node* node = head;
    while (i-- > 0) node = node->Next();
    return node;
  }
  // Reads the list forwards and checks on the way that each successor points back.
  std::vector<double> Params() const {
    std::vector<double> params;
    for (const Node* node = head; node; node = node->Next()) {
      EXPECT_TRUE(!node->Next() || node->Next()->Prev() == node);
      params.push_back(node->GetParam());
    }
    return params;
  }

  // Owned together with all that is linked behind it. Null once the nodes have been handed to
  // another list.
  Node* head;
};

// The pointers start as null, so an empty ring compares equal to Pair().
Pair Front(const kxAdptTessRingBuffer& ring) {
  Pair pair;
  ring.GetProcessPair(pair.first, pair.second);
  return pair;
}
Pair Last(const kxAdptTessRingBuffer& ring) {
  Pair pair;
  ring.GetLastPair(pair.first, pair.second);
  return pair;
}
// Empties the ring from the front and returns its pairs in their order.
std::vector<Pair> Drain(kxAdptTessRingBuffer& ring) {
  std::vector<Pair> pairs;
  for (; ring.GetRegisterNumber(); ring.SetNextProcessPair()) pairs.push_back(Front(ring));
  return pairs;
}

}  // namespace

TEST(SampleList, LinksJoinsAndUnlinks) {
  List list(3);
  EXPECT_THROW(list.head->Add(nullptr), NIMOKBInternalError);
  // The node is already linked into a list, so it can't be added again.
  EXPECT_THROW(list.head->Add(list.At(2)), NIMOKBInternalError);

  List lone(1);
  EXPECT_THROW(list.head->Cat(lone.head), NIMOKBInternalError);
  list.head->Cat(nullptr);

  List other(4);
  EXPECT_THROW(list.head->Cat(other.At(1)), NIMOKBInternalError);
  // Called on the head, yet it joins the other list at the end. The exchange leaves the other list
  // empty, or both destructors would free the same nodes.
  list.head->Cat(std::exchange(other.head, nullptr));
  EXPECT_EQ(list.Params(), (std::vector<double>{0, 1, 2, 1, 2, 3}));

  // The node at index 3 is the first one of the joined list, with parameter 1. Once unlinked it
  // belongs to nobody else, so the pointer here frees it.
  const std::unique_ptr<Node> removed(list.At(3));
  removed->SetMate(list.head);
  EXPECT_EQ(removed->Delete(), removed.get());
  EXPECT_EQ(removed->Next(), nullptr);
  // Unlinking clears the neighbours but keeps the mate.
  EXPECT_EQ(removed->GetMate(), list.head);
  EXPECT_EQ(list.Params(), (std::vector<double>{0, 1, 2, 2, 3}));
}

// Against a standard queue, with the front wandering around the ring while it grows.
TEST(SampleQueue, KeepsTheOrderWhileItGrows) {
  // Only the addresses of the nodes matter; they are never linked.
  Node nodes[50];
  std::mt19937 random(1);
  kxAdptTessRingBuffer ring;
  std::deque<Pair> expected;
  EXPECT_EQ(Front(ring), Pair());
  EXPECT_EQ(Last(ring), Pair());
  for (int i = 0; i < 20000; ++i) {
    // The queue swings between empty and ever larger sizes.
    if (random() % 100 < (i / 2500 % 2 ? 35u : 65u)) {
      const Pair pair(&nodes[random() % 50], &nodes[random() % 50]);
      ring.AddPair(pair.first, pair.second);
      expected.push_back(pair);
    } else if (!expected.empty()) {
      ring.SetNextProcessPair();
      expected.pop_front();
    }
    // The ring counts nodes and not pairs, hence the factor of 2.
    ASSERT_EQ(ring.GetRegisterNumber(), 2 * static_cast<int>(expected.size()));
    ASSERT_EQ(Front(ring), expected.empty() ? Pair() : expected.front());
    ASSERT_EQ(Last(ring), expected.empty() ? Pair() : expected.back());
  }
  EXPECT_EQ(Drain(ring), std::vector<Pair>(expected.begin(), expected.end()));
  EXPECT_THROW(ring.SetNextProcessPair(), NIMOKBInternalError);

  Node* a;
  // A single node makes the count odd, and pairs can no longer be formed.
  ring.Add(nodes);
  EXPECT_THROW(ring.GetLastPair(a, a), NIMOKBInternalError);
  EXPECT_THROW(ring.AddPair(nodes, nodes), NIMOKBInternalError);
}

TEST(SampleQueue, InsertsEachPairOnceAndTheLastOneTwice) {
  Node a, b, c, d;
  kxAdptTessRingBuffer ring;
  EXPECT_TRUE(ring.InsertPair(&a, &b));
  EXPECT_FALSE(ring.InsertPair(&a, &b));
  // A pair is compared in its order, so (b, a) is new although (a, b) is queued.
  EXPECT_TRUE(ring.InsertPair(&b, &a));
  EXPECT_TRUE(ring.InsertPair(&c, &d));
  EXPECT_FALSE(ring.InsertPair(&b, &a));
  EXPECT_EQ(Drain(ring), (std::vector<Pair>{{&a, &b}, {&b, &a}, {&c, &d}, {&c, &d}}));

  // Also where the ring is full and its end has wrapped around.
  std::vector<Pair> expected;
  // 50 pairs go in, 3 leave at the front and 3 others follow: 50 again, 47 of them (a, b).
  for (int i = 0; i < 50; ++i) ring.AddPair(&a, &b);
  for (int i = 0; i < 3; ++i) ring.SetNextProcessPair();
  for (int i = 0; i < 3; ++i) ring.AddPair(&b, &a);
  EXPECT_TRUE(ring.InsertPair(&c, &d));
  expected.insert(expected.end(), 47, {&a, &b});
  expected.insert(expected.end(), 2, {&b, &a});
  expected.insert(expected.end(), 2, {&c, &d});
  EXPECT_EQ(Drain(ring), expected);
}

TEST(SampleQueue, DividesByLengthAndDistance) {
  const kxVector origin, end(10, 0, 0);
  // The pair divides if the middle is farther off than tol, or if the chord is longer than maxLen;
  // being exactly at the limit doesn't divide. A maxLen of 0 sets no limit. A chord no longer than
  // minLen stays whole whatever the distance.
  const struct {
    kxVector end, middle;
    double tol, maxLen, minLen;
    bool divides;
  } cases[] = {
      {end, {5, 0.1, 0}, 0.1, 0, 0, false},
      {end, {5, 0.11, 0}, 0.1, 0, 0, true},
      {end, {2, 0.1, 0}, 0.1, 0, 0, false},   // measured against the foot, not the middle of the chord
      {end, {12, 0.05, 0}, 0.1, 0, 0, true},  // beyond the ends against the middle
      {end, {5, 0, 0}, 0.1, 9, 0, true},      // on the chord, but too long
      {end, {5, 0, 0}, 0.1, 10, 0, false},
      {end, {5, 9, 0}, 0.1, 0, 10, false},  // far off, but short enough
      {end, {5, 9, 0}, 0.1, 0, 9, true},
      {end, {5, 0, 0}, 0, 0, 0, false},
      {origin, {0, 0.1, 0}, 0.1, 0, 0, false},  // no chord
      {origin, {0, 1, 0}, 0.1, 0, 0, true},
  };
  for (const auto& c : cases) {
    List list(1);
    Node* const a = list.head;
    // Linked behind a, so the list frees it, and the sample that a division adds as well.
    Node* const b = new Node(1, c.end);
    a->Add(b);
    kxAdptTessRingBuffer ring;
    ring.AddPair(a, b);
    // Takes the pair off the ring in either case: what remains is both halves or nothing.
    ring.DivideAtMiddle(c.middle, 0.5, &ring, a, b, c.tol, c.maxLen, c.minLen);
    const std::vector<Pair> queued = Drain(ring);
    if (c.divides) {
      ASSERT_EQ(list.Params(), (std::vector<double>{0, 0.5, 1})) << &c - cases;
      EXPECT_EQ(queued, (std::vector<Pair>{{a, a->Next()}, {a->Next(), b}}));
    } else {
      EXPECT_EQ(list.Params(), (std::vector<double>{0, 1})) << &c - cases;
      EXPECT_TRUE(queued.empty());
    }
  }
}
