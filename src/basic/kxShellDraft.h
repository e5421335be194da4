// Building whole shells from lists, unlogged.
#pragma once

#include "basic/kxEdit.h"

// A new shell of a model without history. It stands at the end of the model's ring and takes the elements
// that are added. Until Keep is called, an error deletes it with all that it has, and the model is as before.
//
// New faces, edges and vertices head their rings; kxEdit::AtEnd puts them elsewhere.
class kxEdit::ShellDraft {
 public:
  explicit ShellDraft(kxModel* model);
  ShellDraft(const ShellDraft&) = delete;
  ShellDraft& operator=(const ShellDraft&) = delete;
  ~ShellDraft() noexcept(false);

  // Makes room in the model's index, before the first element. Without it the index grows as it fills.
  void Reserve(std::int64_t elements);

  kxShell* Open();
  kxVertex* AddVertex(const kxVector& position);
  kxEdge* AddEdge();               // straight, with both halves
  kxFace* AddFace();               // with its outer loop
  kxSurface* Cover(kxFace* face);  // with an Auto surface

  kxShell* Keep() { return std::exchange(shell_, nullptr); }

 private:
  template <class T>
  T* Enter(T* element);
  template <class Handle>
  Handle* Carry(kxElem* carrier, Handle*& slot, Handle* handle);

  kxModel* model_;
  kxShell* shell_ = nullptr;
  bool isReserved_ = false;
  kxShell* topShell_;  // of the model, to restore
  kxMaxIDs maxIDs_;
};
