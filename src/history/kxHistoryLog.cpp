// The loggers of a history.
#include <algorithm>
#include <climits>
#include <new>

#include "history/kxHistory.h"

namespace {

// Elements are logged by type and ID, except the model: the replay finds it without.
template <class... Rest>
void AdjustElem(int& id, const kxElType& type, const Rest&...) {
  kxAssert(type != kxElWorld && type != kxElNode && type != kxElHistory);
  if (type == kxElModel) id = 0;
}
void AdjustElem(const auto&...) {}

}  // namespace

void kxOpList::Grow() {
  if (room_ > INT_MAX / 2) kxErrNoMemory().Throw(__FILE__, __LINE__);
  const int room = room_ < 4 ? 4 : room_ + room_ / 2;
  kxPtr<kxOpData>* const slots = new (std::nothrow) kxPtr<kxOpData>[room];
  if (!slots) kxErrNoMemory().Throw(__FILE__, __LINE__);
  std::move(slots_, slots_ + size_, slots);
  delete[] std::exchange(slots_, slots);
  room_ = room;
}

kxOpList* kxHistory::Log() const {
  if (HstStat() == kxHstClosed) kxErrHstClosed().Throw(__FILE__, __LINE__);
  if (HstStat() == kxHstLocked) {
    if (hasFailed_) kxErrHstLocked().Throw(__FILE__, __LINE__);
    return nullptr;
  }
  kxAssert(current_ != nullptr);
  current_->records_.Reserve();
  return &current_->records_;
}

bool kxHistory::Ready() {
  if (!Log()) return false;
  kxOpData::Reserve();
  return true;
}

template <class Record, class... Fields>
void kxHistory::LogWith(const kxOpMemo& memo, const Fields&... fields) {
  kxOpList* const log = Log();
  if (!log) return;
  Record* const record = new Record(fields...);
  record->SetMemo(memo);
  log->Add(record);
}
void kxHistory::HMrgShl(int fc, int shl1, int shl2, const kxOpMemo& memo) {
  LogWith<kxOpLMrgShl>(memo, fc, shl1, shl2);
}
void kxHistory::HCpyShl(int shl1, int shl2, const kxOpMemo& memo) { LogWith<kxOpLCpyShl>(memo, shl1, shl2); }
void kxHistory::HUniShl(int shl1, int shl2, const kxOpMemo& memo) { LogWith<kxOpLUniShl>(memo, shl1, shl2); }
void kxHistory::HTrsGrp(int grp, const kxMatrix& mat, const kxOpMemo& memo) {
  LogWith<kxOpLTrsGrp>(memo, grp, mat);
}

#define KX_OPERATION(Name, code, undo, merges, ...)     \
  void kxHistory::H##Name(KX_PARAMS(__VA_ARGS__)) {     \
    if (kxOpList* log = Log()) {                        \
      AdjustElem(KX_NAMES(__VA_ARGS__));                \
      log->Add(new kxOpL##Name(KX_NAMES(__VA_ARGS__))); \
    }                                                   \
  }
#include "history/kxOpTable.h"
