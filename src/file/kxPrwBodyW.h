// The records of a body group, for the binary model file.
#pragma once

#include <memory>
#include <set>
#include <string>

#include "file/kxPrwGeomW.h"

class kxGroup;

// The records of one shell, each list in the order of the file and with the tags of the elements.
struct kxPrwShellRecords {
  kxPrwPtr<kxPrwShell> shell;
  kxArray<kxPrwPtr<kxPrwFace>> faces;     // one for each loop of a face without surface, if it needs any
  kxArray<kxPrwPtr<kxPrwEdge>> edges;     // those to temporary vertices come last
  kxArray<kxPrwPtr<kxPrwVert>> vertices;  // and so do these
};

// Makes the records of one body after the other, of the current model. It changes nothing in the model.
// What the format can't hold raises kxErrAssert.
class kxPrwBodyW {
 public:
  // With these references, copies of a curve or surface name its record, in all bodies that are opened until
  // they are cleared.
  void SetGeomRef();
  void ClrGeomRef() { sharing_.reset(); }

  kxBool Open(kxGroup* group);  // false for null, and while another is open
  void Close();
  const kxElem* At() const { return at_; }  // the element that Open has come to

  // Left out are shells that are only a vertex in a face, and those with a surface set that doesn't take
  // stored surfaces; and beside edges, vertices without one.
  int NumSh() const { return shells_.Size(); }
  const kxPrwShellRecords* Records(const kxShell* shell) const;  // null for one that is left out
  int NumFc(const kxShell* shell) const;
  int NumEd(const kxShell* shell) const;
  int NumVt(const kxShell* shell) const;

  // Null for an element without record. Those of temporary vertices and their edges have no element.
  kxPrwPtr<kxPrwShell> Shell(const kxShell* shell) const;
  kxPrwPtr<kxPrwFace> Face(const kxFace* face) const;  // further ones follow by GetChLp
  kxPrwPtr<kxPrwEdge> Edge(const kxEdge* edge) const;
  kxPrwPtr<kxPrwVert> Vert(const kxVertex* vertex) const;

  // The saved attributes whose names fit a record, last first. A trace line names each other one, once.
  kxPrwPtr<kxPrwAttr> GetAttr(const kxElem* element, int* count = nullptr);
  static kxPrwPtr<kxPrwCurv> GetCirc(const kxCurve* curve, const kxVector& start, const kxVector& end,
                                     kxVector* centre, kxVector* normal);  // see kxMakeCvCirc

 private:
  class ShellWork;

  template <class Record>
  kxPrwPtr<Record> FindRec(const kxElem* element) const;

  std::set<std::string> leftOut_;  // names of attributes
  kxGroup* group_ = nullptr;
  const kxElem* at_ = nullptr;
  std::unique_ptr<kxPrwSharing> sharing_;
  kxArray<kxPrwShellRecords> shells_;
  kxPtrMap<kxShell, int> places_;  // among those
  kxPtrMap<kxElem, kxPrwElem*> records_;
};
