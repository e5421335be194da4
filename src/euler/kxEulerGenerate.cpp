// Shells from polylines, and from polygons with holes. The basic operations build them; here holes become
// rings, and loose parts are tied together.
#include <algorithm>

#include "curve/kxCvSeq.h"
#include "euler/kxEulerSteps.h"
#include "mesh/kxPolygon.h"
#include "mesh/kxPolyln.h"
#include "surface/kxSfSet.h"

using namespace kxEulerSteps;

namespace {

// What ends a run of indices.
constexpr int runEnd = -1;
constexpr int holeFollows = -2;

// A list with holes has no empty runs and no other ends, and its last run is complete.
void CheckRuns(const kxIntAry& indices) {
  int previous = runEnd;
  for (const int index : indices) {
    kxAssert(index >= 0 || (index >= holeFollows && previous >= 0));
    previous = index;
  }
  kxAssert(previous == runEnd);
}

}  // namespace

kxArray<kxCvSeq*> kxEuler0::GenShl(const kxPolyln& lines, kxCsType type, kxArray<kxPoint*>* points,
                                   kxArray<kxCurve*>* curves) {
  kxAssert((type == kxCsBezier || type == kxCsAll) && !curves);
  kxArray<kxPoint*> ownPoints;
  const kxArray<kxCvSeq*> sets =
      Basic()->GenShl(lines, type, points ? points : &ownPoints, kx_World->CurMdl());
  if (sets.Size() > 0) execKfmrhNGFace(sets[0]->CsShl());
  return sets;
}

kxArray<kxSfSet*> kxEuler0::GenShl(const kxPolygon& mesh, kxSsType type, kxArray<kxPoint*>* points,
                                   kxArray<kxSurface*>* surfaces, kxBool flag) {
  kxArray<kxPoint*> ownPoints;
  kxArray<kxSurface*> ownSurfaces;
  if (!points) points = &ownPoints;
  if (!surfaces) surfaces = &ownSurfaces;
  surfaces->Clear();
  kxAssert(type == kxSsBezier || type == kxSsAll);
  kxAssert(mesh.NormSize() == 0 && mesh.CrdSize() == 0 && mesh.ColSize() == 0);

  kxPolygon plain = mesh;  // with a polygon for each hole
  kxIntAry& indices = plain.GetIdx_();
  const bool hasHoles = std::count(indices.begin(), indices.end(), holeFollows) > 0;
  if (hasHoles) {
    CheckRuns(indices);
    indices = indices.Copy();
    std::replace(indices.begin(), indices.end(), holeFollows, runEnd);
  }

  const kxArray<kxSfSet*> sets = Basic()->GenShl(plain, type, points, flag, surfaces, kx_World->CurMdl());
  if (sets.Size() == 0) return sets;
  if (hasHoles) execKfmrhGenShl(mesh, *surfaces);
  execKfmrhNGFace(sets[0]->SsShl());
  return sets;
}

// The face of each hole becomes a ring of its polygon, and leaves null among the surfaces.
void kxEuler0::execKfmrhGenShl(const kxPolygon& mesh, const kxArray<kxSurface*>& surfaces) {
  kxFace* outer = nullptr;  // while holes follow
  for (int i = 0, run = 0; i < mesh.IdxSize(); ++i) {
    if (mesh.GetIdx(i) >= 0) continue;
    kxSurface*& surface = surfaces[run++];
    if (outer) {
      MainKfmrh(outer, std::exchange(surface, nullptr)->SfFc()->OutLp());
    } else {
      outer = surface->SfFc();
    }
    if (mesh.GetIdx(i) == runEnd) outer = nullptr;
  }
}

// The first face without surface gets that of every other connected part as a ring.
void kxEuler0::execKfmrhNGFace(kxShell* s) {
  kxList<kxFace*> bare;
  for (kxFace* face = s->TopFc(); face; face = face->NextFc()) {
    if (!face->FcSf()) bare.push_back(face);
  }
  if (bare.size() < 2) return;

  Flood reached(bare.front());
  reached.Finish();
  for (kxFace* face : bare) {
    if (!reached.Add(face)) continue;
    reached.Finish();
    MainKfmrh(bare.front(), face->OutLp());
  }
}
