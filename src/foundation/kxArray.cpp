#include "foundation/kxArray.h"

#include "platform/trace.h"

kxMemory::kxMemList kxCounter::memList;
unsigned kxCounter::MyCounterNbcreated = 0;
unsigned kxCounter::MyCounterNbdeleted = 0;

void kxCounter::DWETestMyVirtual() {
  NIMPGXOutput::GetOut() << "kxCounter::DWETestMyVirtual()"
                         << "\n";
}

kxMemory::kxMemList& kxCounter::MyMethodDebud() noexcept {
  static constinit kxMemList list;
  return list = kxMemList();
}
