// A host that builds a tetrahedron step by step, takes it back and makes it again.
#include <cstdio>

#include "basic/kxBasic.h"
#include "curve/kxCurve.h"
#include "curve/kxPoint.h"
#include "element/kxWorld.h"
#include "history/kxHstOp.h"
#include "host/kxGeom1.h"
#include "surface/kxSfSet.h"

namespace {

kxBasic* Basic() { return kx_World->Basic(); }

void Show(const char* step, const kxModel* model) {
  int vertices = 0, edges = 0, faces = 0;
  if (const kxShell* shell = model->TopShl()) {
    for (const kxVertex* v = shell->TopVx(); v; v = v->NextVx()) ++vertices;
    for (const kxEdge* e = shell->TopEd(); e; e = e->NextEd()) ++edges;
    for (const kxFace* f = shell->TopFc(); f; f = f->NextFc()) ++faces;
  }
  std::printf("%-28s%2d vertices %2d edges %2d faces\n", step, vertices, edges, faces);
}

void Place(kxVertex* vertex, const kxVector& position) {
  kxPoint* point = new kxPoint;
  point->Point(position, vertex->PrMdl()->MdlTol());
  Basic()->Mpt(point, vertex->PrMdl());
  Basic()->Tpt3(vertex, point);
}

void MakeStraight(kxEdge* edge) {  // a curve without data follows the ends of its edge
  kxCurve* curve = new kxCurve;
  Basic()->Mcv(curve, edge->PrMdl());
  Basic()->Tcv3(edge, curve);
}

// The half of a loop that starts at a vertex, put where the make operations expect it.
kxHalf* HalfAt(const kxLoop* loop, const kxVertex* vertex) {
  kxHalf* half = loop->LpHf();
  while (half->HfVx() != vertex) half = half->NextHf();
  Basic()->MrkHfVx(half);
  Basic()->MrkHfLp(half);
  return half;
}

kxVertex* AddVertex(const kxLoop* loop, const kxVertex* from, const kxVector& position) {
  Basic()->Mev(HalfAt(loop, from));
  kxHalf* half = loop->LpHf();  // starts at the new vertex
  MakeStraight(half->HfEd());
  Place(half->HfVx(), position);
  return half->HfVx();
}

void AddEdge(const kxLoop* loop, const kxVertex* from, const kxVertex* to) {  // and the face it cuts off
  kxHalf* end = HalfAt(loop, to);
  Basic()->Mef(HalfAt(loop, from), end);
  MakeStraight(loop->LpHf()->HfEd());
}

void BuildTetrahedron(kxModel* model) {
  kxHalf* half = Basic()->Mvfs(model);
  kxLoop* loop = half->HfLp();
  kxVertex* a = half->HfVx();
  Basic()->Tss(a->VxShl(), Basic()->Mss(model));
  Place(a, kxVector(0, 0, 0));
  Show("a vertex", model);
  kxVertex* b = AddVertex(loop, a, kxVector(1, 0, 0));
  kxVertex* c = AddVertex(loop, b, kxVector(0, 1, 0));
  AddEdge(loop, c, a);
  Show("a triangle with two sides", model);
  kxVertex* top = AddVertex(loop, a, kxVector(0, 0, 1));
  Show("an edge up to the top", model);
  AddEdge(loop, top, b);
  AddEdge(loop, top, c);
  Show("a tetrahedron", model);
}

}  // namespace

int main() try {
  kxWorld::NewWld(nullptr);
  kx_World->InitWld(new kxGeom1, new kxTopo1);
  kxModel* model = Basic()->GenMdl(kxMdlHistory);
  Basic()->ChgMdl(model);

  kx_World->HstOp()->LcOpen(model, kxFalse, 0);
  BuildTetrahedron(model);
  kx_World->HstOp()->LcClose(model, nullptr);
  kx_World->HstOp()->LcUndo(model);
  Show("undone", model);
  kx_World->HstOp()->LcRedo(model);
  Show("done again", model);

  kx_World->TermWld();
  kxWorld::DelWld();
} catch (const NIMError& error) {
  std::fprintf(stderr, "%s at %s:%d\n", error.GetMsgId(), error.GetSourceFileName(),
               error.GetSourceLineNumber());
  return 1;
}
