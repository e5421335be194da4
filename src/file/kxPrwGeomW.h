// The records of curves and surfaces, as the writer makes them.
#pragma once

#include "file/kxPrwElem.h"
#include "file/kxPrwPointTable.h"

// The whole record of an edge's curve, null for one that is written as a line; and that of a face's surface,
// which must not be flat. Their indices are there when the table is finished.
kxPrwPtr<kxPrwCurv> kxMakeCurv(kxPrwPointTable& table, const kxCurve& curve);
kxPrwPtr<kxPrwSurf> kxMakeSurf(kxPrwPointTable& table, const kxSurface& surface);

// The record of a curve's exact circle between two ends, without its indices; null without a circle. The
// normal is zero when the ends imply it.
kxPrwPtr<kxPrwCvCirc> kxMakeCvCirc(const kxCurve& curve, const kxVector& start, const kxVector& end,
                                   kxVector* centre, kxVector* normal);

// Curves and surfaces of the current model that are reflected and moved copies of one another form a class.
// Its master is written whole, with the class's number as id, and the others as references to that record.
class kxPrwSharing {
 public:
  kxPrwSharing();  // finds the classes

  // As kxMakeCurv and kxMakeSurf. A master's record is made once; where its shell is left out, the copies are
  // written whole.
  kxPrwPtr<kxPrwCurv> ShareCurv(kxPrwPointTable& table, const kxCurve& curve);
  kxPrwPtr<kxPrwSurf> ShareSurf(kxPrwPointTable& table, const kxSurface& surface);

 private:
  struct Member {
    int id = -1;  // of the class
    bool isMaster = true;
    int mode = 0;   // of the reference record
    kxVector move;  // that follows the reflection
  };

  template <class Geometry, class Record>
  void Collect(std::span<const kxShell* const> shells, kxArray<kxPrwPtr<Record>>& masters);
  template <class Reference, class Record, class Geometry, class Make>
  kxPrwPtr<Record> Share(kxArray<kxPrwPtr<Record>>& masters, const Geometry& geometry, Make make);

  kxPtrMap<kxElem, Member> members_;     // by edge or face
  kxArray<kxPrwPtr<kxPrwCurv>> curves_;  // the masters' records, by class
  kxArray<kxPrwPtr<kxPrwSurf>> surfaces_;
};
