// The worker behind NIMKnlTessellator, which says what the operations do.
#pragma once

#include "host/NIMKnlTessSettings.h"
#include "host/NIMKnlTessStore.h"

class kxModel;
class NIMOKBModel;

class NIMTesselationKxModel {
 public:
  void SetModel(NIMOKBModel* model);  // an object that isn't the kernel's own has no model
  void SetSettings(NIMKnlTessSettings* settings) { settings_ = settings; }
  void SetFollowElemByElid() { byElementId_ = true; }
  void Run(NIMKnlTessStore*& store);

 private:
  kxModel* model_ = nullptr;
  NIMKnlTessSettings* settings_ = nullptr;  // not owned
  bool byElementId_ = false;
};
