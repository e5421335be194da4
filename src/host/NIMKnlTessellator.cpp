// The tessellator that the host sees: it hands everything on to its worker.
#include "host/NIMKnlTessellator.h"

#include <new>

#include "host/NIMTesselationKxModel.h"

NIMKnlTessellator::NIMKnlTessellator(NIMOKBModel* model) : worker_(new(std::nothrow) NIMTesselationKxModel) {
  kxAssert(worker_ != nullptr);
  if (model) SetModel(model);
}

NIMKnlTessellator::~NIMKnlTessellator() = default;

void NIMKnlTessellator::SetModel(NIMOKBModel* model) { worker_->SetModel(model); }

void NIMKnlTessellator::SetSettings(NIMKnlTessSettings* settings) { worker_->SetSettings(settings); }

void NIMKnlTessellator::SetFollowElemByElid() { worker_->SetFollowElemByElid(); }

void NIMKnlTessellator::Run(NIMKnlTessStore*& store) { worker_->Run(store); }
