// A host that builds a solid step by step, takes it back and makes it again.
#include <cstdio>

#include "basic/kxBasic.h"
#include "element/kxWorld.h"
#include "history/kxHstOp.h"
#include "host/kxGeom1.h"

namespace {

void Show(const char* step, const kxModel* model) {
  int vertices = 0, edges = 0, faces = 0;
  if (const kxShell* shell = model->TopShl()) {
    for (const kxVertex* v = shell->TopVx(); v; v = v->NextVx()) ++vertices;
    for (const kxEdge* e = shell->TopEd(); e; e = e->NextEd()) ++edges;
    for (const kxFace* f = shell->TopFc(); f; f = f->NextFc()) ++faces;
  }
  std::printf("%-34s %2d vertices %2d edges %2d faces\n", step, vertices, edges, faces);
}

// The primitives work at the first half of a loop and of a vertex: put the half there.
kxHalf* At(kxHalf* half) {
  kx_World->Basic()->MrkHfLp(half);
  kx_World->Basic()->MrkHfVx(half);
  return half;
}

// An edge from the vertex of a half to a new vertex; returns the half that starts there.
kxHalf* Grow(kxHalf* half) {
  kx_World->Basic()->Mev(At(half));
  return half->PrevHf();
}

// An edge between two vertices of a loop, and a new face behind it.
void Close(kxHalf* from, kxHalf* to) {
  kx_World->Basic()->MrkHfVx(to);
  kx_World->Basic()->Mef(At(from), to);
}

}  // namespace

int main() try {
  kxWorld::NewWld(nullptr);
  kx_World->InitWld(new kxGeom1, new kxTopo1);
  kxModel* const model = kx_World->Basic()->GenMdl(kxMdlHistory);
  kx_World->Basic()->ChgMdl(model);

  // A triangle, then an apex above it: a tetrahedron.
  kx_World->HstOp()->LcOpen(model, kxFalse, 0);
  kxHalf* const a = kx_World->Basic()->Mvfs(model);
  Show("one vertex", model);
  kxHalf* const b = Grow(a);
  kxHalf* const c = Grow(b);
  Show("two edges in a row", model);
  Close(a, c);
  Show("closed to a triangle", model);
  kx_World->HstOp()->LcClose(model, nullptr);

  kx_World->HstOp()->LcUndo(model);
  Show("undone", model);
  kx_World->HstOp()->LcRedo(model);
  Show("done again", model);

  kx_World->TermWld();
  kxWorld::DelWld();
} catch (const NIMError& error) {
  std::fprintf(stderr, "%s at %s:%d\n", error.GetMsgId(), error.GetSourceFileName(), error.GetSourceLineNumber());
  return 1;
}
