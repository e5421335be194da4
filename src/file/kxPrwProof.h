// Proof-reading for the writer of the binary model file.
#pragma once

#include "file/kxPrwBodyR.h"
#include "file/kxPrwBodyW.h"
#include "file/kxPrwFile.h"

// Rounding can leave nothing of a curve or surface that is small for its place: a centre falls on an end, an
// axis loses its direction. So before a shell is written, its geometry is put through its bytes and built as
// the reader builds it. The model is not touched.
class kxPrwProof final : private kxPrwFile {
 public:
  // Nobody else holds what it builds.
  kxPrwProof() { shared_.keepsPlaces = false; }
  // Raises what the reader would raise. The shells of one file come in their order, since a reference may
  // name the geometry of an earlier one.
  void Check(const kxPrwShellRecords& records);
  const kxPrwTopo* At() const { return at_; }  // the record that Check has come to

 private:
  kxBool Read(void*, std::size_t) override { return kxFalse; }  // all that was written is in the window
  kxBool Write(const void* data, std::size_t size, kxBool flag) override;

  template <class Record>
  kxPrwPtr<Record> AsRead(Record& record);

  const kxPrwTopo* at_ = nullptr;
  std::vector<char> written_;
  kxprw_geom_tab shared_;
};
