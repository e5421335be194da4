#include "element/kxModel.h"
#include "history/kxHistory.h"

kxModel* kxNode::PrMdl() const { return history_->HstMdl(); }

kxNode::kxNode(kxHistory* history) : kxElem(kxElNode), history_(history), prev_(history->current_) {
  SetID(++history->lastNode_);
  (prev_ ? prev_->next_ : history->root_) = this;
  history->current_ = this;
}

kxNode::~kxNode() {
  kxInDestructor([this] { kxAssert(!next_ && !parked_); });
  if (history_->current_ == this) history_->current_ = prev_;
  if (history_->root_ == this) history_->root_ = nullptr;
  if (prev_ && prev_->next_ == this) prev_->next_ = nullptr;  // a parked node is not the next one
}

void kxNode::TakeMaxIDs() { maxIDs_ = PrMdl()->MaxIDs(); }
