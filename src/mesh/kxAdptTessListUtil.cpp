/*
 * Maintains a grid of surface samples in which every point has two nodes, one in each of the two
 * lines that cross there, joined as mates. The nodes of listU and listV are the heads: the mate of
 * a head is the first node of the line that crosses there. DivideAtMiddle inserts a whole line,
 * MakePointsOnPoly turns the strip between two lines into triangles, ConstructOutput copies the
 * grid into arrays, and FreeWorkArea ends its life.
 */
#include "mesh/kxAdptTessListUtil.h"

#include <algorithm>
#include <cmath>
#include <memory>

#include "foundation/kxEps.h"

namespace {

int Count(const kxAdptTessList* node) {
  int n = 0;
  for (; node; node = node->Next()) ++n;
  return n;
}

void DeleteList(kxAdptTessList* head) {
  while (head) {
    // Delete clears the links, so the next node is fetched first.
    kxAdptTessList* const next = head->Next();
    delete head->Delete();
    head = next;
  }
}

}  // namespace

kxAdptTessList* kxAdptTessListUtil::Elem(double t, const kxVector& p, kxAdptTessList* after) {
  kxAdptTessList* const node = new kxAdptTessList(t, p);
  if (after) after->Add(node);
  return node;
}

void kxAdptTessListUtil::Mate(kxAdptTessList* a, kxAdptTessList* b) {
  kxAssert(a && b);
  a->SetMate(b);
  b->SetMate(a);
}

// Inserts a line at parameter t between the lines of a and b. points needs one entry for each node
// on a's line, in that order. A null ring skips the queueing; otherwise (a, b) must be its front
// pair.
void kxAdptTessListUtil::DivideAtMiddle(const kxArray<kxVector>* points, double t, kxAdptTessRingBuffer* ring,
                                        kxAdptTessList* a, kxAdptTessList* b) {
  kxAssert(points && a && b && a->GetMate() && b->GetMate() && a->GetMate()->GetMate() == a);

  // All nodes are made before the first one enters the grid, which stays whole when memory runs out: the new
  // line, each node with its mate for the crossing line.
  struct Line {
    kxAdptTessList* head = nullptr;
    ~Line() {
      // Mates are reached through the line, so they go first. A node whose mate was never made has
      // null there, which delete accepts.
      for (kxAdptTessList* node = head; node; node = node->Next()) delete node->GetMate();
      DeleteList(head);
    }
  } line;
  kxAdptTessList* last = nullptr;
  int i = 0;
  for (const kxAdptTessList* node = a->GetMate(); node; node = node->Next(), ++i) {
    last = Elem(node->GetParam(), (*points)[i], last);
    if (!line.head) line.head = last;
    Mate(last, Elem(t, (*points)[i], nullptr));
  }

  // From here the grid takes over the nodes, so the guard lets go of them. Linking allocates
  // nothing.
  kxAdptTessList* added = line.head;
  line.head = nullptr;
  for (kxAdptTessList* node = a->GetMate(); node; node = node->Next(), added = added->Next()) {
    if (node->GetMate()) node->GetMate()->Add(added->GetMate());
  }

  if (ring) {
    ring->SetNextProcessPair();
    // a->Next() is now the new head: the first node on a's line has a as its mate, so the loop
    // linked the first new mate right behind a.
    ring->AddPair(a, a->Next());
    ring->AddPair(a->Next(), b);
  }
}

void kxAdptTessListUtil::MakePointsOnPoly(kxAdptTessRingBuffer*, kxAdptTessList* a, kxAdptTessList* b,
                                          kxBool isU, int mode, kxArray<kxVector>* normals,
                                          kxArray<kxVector>* vertices, kxDoubleAry* centreU,
                                          kxDoubleAry* centreV, kxDoubleAry* lineU, kxDoubleAry* lineV,
                                          double* firstU, double* firstV) {
  kxAssert(a && b && a->GetMate() && b->GetMate());
  kxAssert(normals && vertices && centreU && centreV && lineU && lineV && firstU && firstV);
  // Three nodes on a's line make 2 cells, hence 4 triangles, 12 vertices and 3 line entries.
  const int cells = Count(a->GetMate()) - 1;
  kxAssert(cells >= 1);
  normals->Resize(2 * cells);
  vertices->Resize(6 * cells);
  centreU->Resize(2 * cells);
  centreV->Resize(2 * cells);
  lineU->Resize(cells + 1);
  lineV->Resize(cells + 1);

  // A grid point: its position and (u, v).
  struct Corner {
    kxVector pos;
    double u, v;
  };
  const kxEpsValues& eps = kxCurEps();
  const auto corner = [&](const kxAdptTessList* node) {
    const kxAdptTessList* const mate = node->GetMate();
    kxAssert(mate && node->GetPos().IsSame(mate->GetPos(), eps.Eps1()));
    const double own = node->GetParam(), other = mate->GetParam();
    // A line crossing the u list has constant u, and its nodes carry v; their mates supply u.
    // Without isU the roles are swapped.
    return isU ? Corner{node->GetPos(), other, own} : Corner{node->GetPos(), own, other};
  };
  const auto sameLine = [&](const Corner& p, const Corner& q) {
    return isU ? eps.IsSame(p.u, q.u, -1) : eps.IsSame(p.v, q.v, -1);
  };

  int triangle = 0;
  const auto add = [&](const Corner& p, const Corner& q, const Corner& r) {
    kxVector* const vertex = vertices->Data() + 3 * triangle;
    vertex[0] = p.pos;
    vertex[1] = q.pos;
    vertex[2] = r.pos;
    const kxVector pq = q.pos - p.pos, pr = r.pos - p.pos;
    // The limit grows with the longer edge from p, so it follows the scale of the triangle: edges
    // of 3 and 4 give 4 * Eps1.
    const double thinnest = eps.Eps1() * std::sqrt(std::max(pq.Length2(), pr.Length2()));
    normals->Data()[triangle] = (pq % pr).Unit(thinnest);
    centreU->Data()[triangle] = (p.u + q.u + r.u) * (1.0 / 3);
    centreV->Data()[triangle] = (p.v + q.v + r.v) * (1.0 / 3);
    ++triangle;
  };

  const kxAdptTessList* nodeA = a->GetMate();
  const kxAdptTessList* nodeB = b->GetMate();
  Corner a0 = corner(nodeA), b0 = corner(nodeB);
  (*lineU)[0] = a0.u;
  (*lineV)[0] = a0.v;
  *firstU = b0.u;
  *firstV = b0.v;
  for (int j = 1; j <= cells; ++j) {
    nodeA = nodeA->Next();
    nodeB = nodeB->Next();
    // b's line needs at least as many nodes as a's; further ones are ignored.
    kxAssert(nodeB != nullptr);
    const Corner a1 = corner(nodeA), b1 = corner(nodeB);
    kxAssert(sameLine(a0, a1) && sameLine(b0, b1));
    // Mode 1 cuts the cell along a0-b1, any other mode along b0-a1. Both triangles turn the same
    // way in either case, so their normals agree on a flat cell.
    if (mode == 1) {
      add(a0, b1, a1);
      add(a0, b0, b1);
    } else {
      add(a0, b0, a1);
      add(b0, b1, a1);
    }
    (*lineU)[j] = a1.u;
    (*lineV)[j] = a1.v;
    a0 = a1;
    b0 = b1;
  }
}

void kxAdptTessListUtil::ConstructOutput(kxAdptTessList* listU, kxAdptTessList* listV, int* nU, int* nV,
                                         kxArray<kxVector>* params, kxArray<kxVector>* points,
                                         kxArray<kxVector>* matePoints) {
  kxAssert(listU && listV);
  const int countU = Count(listU), countV = Count(listV);
  if (nU) *nU = countU;
  if (nV) *nV = countV;
  for (kxArray<kxVector>* output : {params, points, matePoints}) {
    if (output) output->Resize(countU * countV);
  }
  int k = 0;
  for (const kxAdptTessList* head = listV; head; head = head->Next()) {
    for (const kxAdptTessList* node = head->GetMate(); node; node = node->Next(), ++k) {
      const kxAdptTessList* const mate = node->GetMate();
      if (params) (*params)[k] = kxVector(node->GetParam(), mate->GetParam(), 0);
      if (points) (*points)[k] = node->GetPos();
      if (matePoints) (*matePoints)[k] = mate->GetPos();
    }
  }
}

void kxAdptTessListUtil::FreeWorkArea(kxAdptTessList* listU, kxAdptTessList* listV) {
  kxAssert(listU && listV);
  // Relies on listU being the line of listV's first node. Its first node is skipped because the
  // mate is listV, which the next loop still walks. For 3 by 2 points the steps free 4, 6 and 2
  // nodes, two for each point; listU itself goes in the second.
  for (const kxAdptTessList* head = listU->Next(); head; head = head->Next()) DeleteList(head->GetMate());
  for (const kxAdptTessList* head = listV; head; head = head->Next()) DeleteList(head->GetMate());
  DeleteList(listV);
}
