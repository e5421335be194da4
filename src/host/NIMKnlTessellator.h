// How a host displays a model:
//
//   NIMKnlTessellator tessellator(modelObject);
//   NIMKnlTessStore* store = &myStore;
//   tessellator.Run(store);
//
// From then on it can follow an edit, an undo or a cancel by a work bit of kxWorld::RsvWork(kxTrue), which
// the kernel sets on all that it makes or changes: redraw the faces that have it, or whose edges or vertices
// do, by kxSurface::Drawn, and clear it.
#pragma once

#include <memory>

#include "host/NIMKnlTessSettings.h"
#include "host/NIMKnlTessStore.h"

class NIMOKBModel;
class NIMTesselationKxModel;

class NIMKnlTessellator {
 public:
  explicit NIMKnlTessellator(NIMOKBModel* model = nullptr);
  ~NIMKnlTessellator();

  // Takes the model that the object holds at this moment.
  void SetModel(NIMOKBModel* model);
  // They stay the caller's and are read at each run. Null: the defaults.
  void SetSettings(NIMKnlTessSettings* settings);
  // From now on the store's identifiers are made of element IDs, not tags.
  void SetFollowElemByElid();

  // Announces every shell to the store, and passes the faces, edges and vertices of those that are in a
  // group, without the matrices of groups. The model stays as it is. A face or an edge that can't be drawn is
  // left out, with a trace line; a mesh that may be wrong has one too. The log names these faces by their
  // IDs, and says why (foundation/kxLog.h). Other errors, exhausted memory among them, and what the store
  // throws, end the run and reach the caller.
  void Run(NIMKnlTessStore*& store);

 private:
  const std::unique_ptr<NIMTesselationKxModel> worker_;
};
