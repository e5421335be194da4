// Building the geometry of records before they go into a file.
#include "file/kxPrwProof.h"

#include "file/kxPrwGeomR.h"
#include "file/kxPrwJoin.h"

kxBool kxPrwProof::Write(const void* data, std::size_t size, kxBool) {
  const char* const bytes = static_cast<const char*>(data);
  written_.insert(written_.end(), bytes, bytes + size);
  return kxTrue;
}

template <class Record>
kxPrwPtr<Record> kxPrwProof::AsRead(Record& record) {
  at_ = &record;
  written_.clear();
  kxAssert(record.Write(this));
  window_ = {written_.data(), written_.size()};
  const kxPrwPtr<Record> copy = kxPrwNew<Record>();
  kxAssert(copy->Read(this));
  return copy;
}

void kxPrwProof::Check(const kxPrwShellRecords& records) {
  at_ = records.shell;
  const kxArray<kxVector> table = kxPrwJoinPoints(records.shell->GetXYZ(), records.edges, records.vertices);
  kxPrwGeomR geometry(table, shared_);
  const double eps = kxCurEps().Eps1();
  for (const bool references : {false, true}) {
    for (const kxPrwPtr<kxPrwEdge>& record : records.edges) {
      if (!record->GetCurv() || kxPrwIsRef(record->GetCurv()) != references) continue;
      const kxPrwPtr<kxPrwEdge> edge = AsRead(*record);
      kxPrwResolve(edge->GetCurv(), this);
      const kxCurve curve = geometry.GenCurv(*edge);
      kxAssert(curve.CvData() && curve.CvData()->IsValid() == kxStatOk);
      kxAssert(curve.StrPnt().IsSame(table[edge->GetIdx(0)], eps) &&
               curve.EndPnt().IsSame(table[edge->GetIdx(1)], eps));
    }
    for (const kxPrwPtr<kxPrwFace>& record : records.faces) {
      if (!record->GetSurf() || kxPrwIsRef(record->GetSurf()) != references) continue;
      const kxPrwPtr<kxPrwFace> face = AsRead(*record);
      kxPrwResolve(face->GetSurf(), this);
      kxAssert(geometry.GenSurf(*face).SfData()->IsValid() == kxStatOk);
    }
  }
}
