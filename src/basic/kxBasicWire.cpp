// Wire shells from polylines.
#include "basic/kxShellDraft.h"
#include "curve/kxCvSeq.h"
#include "curve/kxPoint.h"
#include "mesh/kxPolyln.h"

struct kxEdit::Wire {
  // Whether a pair of neighbours in the index list is an edge.
  static bool IsEdge(const kxPolyln& lines, int i) {
    return lines.GetIdx(i) >= 0 && lines.GetIdx(i + 1) >= 0;
  }

  // Puts the two halves of an edge into the ring at a vertex, one that leaves it and one that arrives.
  static void Join(kxVertex* vertex, kxHalf* leaving, kxHalf* arriving) {
    leaving->vertex_ = vertex;
    if (kxHalf* const first = vertex->half_) {
      Chain(first->prev_, leaving);
      Chain(arriving, first);
    } else {
      vertex->half_ = leaving;
      Chain(arriving, leaving);
    }
  }
  static void Chain(kxHalf* a, kxHalf* b) {
    a->next_ = b;
    b->prev_ = a;
  }

  static void genShlEd(ShellDraft& draft, kxShell* shell, kxVertex* from, kxVertex* to) {
    const kxEdge* const edge = AtEnd(shell->topEdge_, [&] { return draft.AddEdge(); });
    Join(from, edge->left_, edge->right_);
    Join(to, edge->right_, edge->left_);
  }

  // A face within the ring of a half, unless it has one.
  static void genShlFc(ShellDraft& draft, kxHalf* first) {
    if (first->loop_) return;
    kxLoop* const loop = draft.AddFace()->outer_;
    loop->half_ = first;
    for (kxHalf* half = first; !half->loop_; half = half->next_) half->loop_ = loop;
  }
};

using Wire = kxEdit::Wire;

kxArray<kxCvSeq*> kxBasic0::GenShl(const kxPolyln& lines, kxCsType type, kxArray<kxPoint*>* points,
                                   kxModel* model) {
  kxAssert(points && model && !model->history_);
  const int last = lines.IdxSize() - 1;
  bool hasEdges = false;
  for (int i = 0; i <= last; ++i) {
    kxAssert(lines.GetIdx(i) < lines.PntSize());
    hasEdges = hasEdges || (i < last && Wire::IsEdge(lines, i));
  }
  kxArray<kxPoint*> pointOf(lines.PntSize());
  if (!hasEdges) {
    *points = pointOf;
    return {};
  }

  kxEdit::ShellDraft draft(model);
  kxShell* const shell = draft.Open();
  const auto addVertex = [&](int i) {
    kxVertex* const vertex = draft.AddVertex(lines.GetPnt(i));
    pointOf[i] = vertex->point_;
    return vertex;
  };
  for (int i = 0; i < last; ++i) {
    if (!Wire::IsEdge(lines, i)) continue;
    const int a = lines.GetIdx(i), b = lines.GetIdx(i + 1);
    // Both are looked up first, so that an edge from a new point to itself gets two vertices.
    kxVertex* from = pointOf[a] ? pointOf[a]->PtVx() : nullptr;
    kxVertex* to = pointOf[b] ? pointOf[b]->PtVx() : nullptr;
    if (!from) from = addVertex(a);
    if (!to) to = addVertex(b);
    if (from != to) Wire::genShlEd(draft, shell, from, to);
  }
  kxEdge* edge = shell->topEdge_;
  do {
    Wire::genShlFc(draft, edge->left_);
    Wire::genShlFc(draft, edge->right_);
  } while ((edge = edge->next_) != shell->topEdge_);
  kxCvSeq* const set = Mcs(model);
  draft.Keep();
  Tcs(shell, set);
  Ttycs(set, type);

  *points = pointOf;
  return {&set, 1, 0};
}
