// What the basic operations share: the steps that change the element model directly.
#pragma once

#include "basic/kxBasic0.h"
#include "element/kxWorld.h"
#include "history/kxHistory.h"

// The shape of a logged operation: check the arguments, get ready to log, make what can fail, change the
// links, log.
//
//   kxHistory* log = kxEdit::Log(model);
//   kxEdit::Draft draft(model);
//   kxEdge* edge = draft.Add(new kxEdge(shell));
//   ...                                            // from here on nothing fails
//   draft.Keep();
//   if (log) log->HMev(...);
struct kxEdit {
  // Each source file of basic/ keeps its own helpers in one of these, so that they can use the private links,
  // too.
  struct Topo;
  struct Geom;
  struct Mark;
  struct Group;
  struct Shell;
  struct Copy;
  struct Model;
  struct Polygon;
  struct Attr;
  struct Wire;
  struct Erase;
  struct Replay;
  struct Number;
  class ShellDraft;  // kxShellDraft.h
  template <class Self>
  class ShellCopier;  // kxShellCopier.h

  // The history that the operation about to change the model must log to; null without history and during a
  // replay. Raises what the logger would raise, and reserves its memory.
  static kxHistory* Log(const kxModel* model) {
    kxHistory* const history = model->LcHst();
    return history && history->Ready() ? history : nullptr;
  }

  // What the operations ask of their arguments before they change anything: a state that they fit, and links
  // that must be there.
  static void Fits(bool fits, std::source_location place = std::source_location::current()) {
    if (!fits) [[unlikely]]
      kxErrInvBasic().Throw(place.file_name(), static_cast<int>(place.line()));
  }
  template <class T>
  static T* Link(T* link, std::source_location place = std::source_location::current()) {
    if (!link) [[unlikely]]
      kxErrNoMemory().Throw(place.file_name(), static_cast<int>(place.line()));
    return link;
  }

  // Gives an element the next ID of its type, or a given one, and enters it in the model's index.
  static void Register(kxModel* model, kxElem* element);
  static void Register(kxModel* model, kxElem* element, int id);
  // Takes it out of the index; its ID is 0 afterwards.
  static void Unregister(kxModel* model, kxElem* element);
  // The same for an element that an operation has just made and gives up; its ID can be given again.
  static void TakeBack(kxModel* model, kxElem* element);
  // Takes a topology element out of the index and deletes it.
  static void Delete(kxModel* model, kxElem* element);

  // Marks elements as changed, with the work bits that the world reserved for it.
  static void Touch(kxElem* element) { element->SetWork(kx_World->MdfWork()); }
  static void TouchGrp(kxElem* element) { element->SetWork(kx_World->MdfWork() & 0xfffd); }

  // Runs make, which creates a member of the ring, so that the new member stands at the end and the head
  // stays.
  template <class T, class Make>
  static T* AtEnd(T*& head, Make make) {
    T* const first = head;
    if (!first) return make();
    head = first->prev_;
    struct Restore {
      T*& head;
      T* first;
      ~Restore() { head = first; }
    } restore{head, first};
    return make();
  }

  // Deletes a shell with all its topology and geometry handles, unlogged. With keepTable the index is left
  // alone.
  static void delShl(kxShell* shell, kxBool keepTable);

  // The elements that an operation makes. Until Keep is called, an error deletes them again, newest first,
  // and gives their IDs back; so they must not be linked to each other before the last of them is made.
  class Draft {
   public:
    explicit Draft(kxModel* model) : model_(model) {}
    Draft(const Draft&) = delete;
    Draft& operator=(const Draft&) = delete;
    ~Draft() noexcept(false);

    template <class T>
    T* Add(T* element) {  // registers it
      Own(element);
      return element;
    }
    void Keep() { count_ = 0; }

   private:
    void Own(kxElem* element);

    kxModel* model_;
    int count_ = 0;
    kxElem* elements_[8];
  };

  // While it lives, the next element of a type gets the given ID. Afterwards the counter is the larger of
  // what it was and what it has become; without a new element it is as before.
  class NextID {
   public:
    NextID(kxModel* model, kxElType type, int id) : max_(model->MaxID_(type)), former_(max_), id_(id) {
      max_ = id - 1;
    }
    NextID(const NextID&) = delete;
    NextID& operator=(const NextID&) = delete;
    ~NextID() {
      if (max_ < former_ || max_ < id_) max_ = former_;
    }

   private:
    int& max_;
    int former_;
    int id_;
  };

  // Makes a model the current one, with its tolerance, while it lives.
  class Current {
   public:
    explicit Current(kxModel* model) : former_(kx_World->Basic()->ChgMdl(model)) {}
    Current(const Current&) = delete;
    Current& operator=(const Current&) = delete;
    ~Current() { kx_World->Basic()->ChgMdl(former_); }

   private:
    kxModel* former_;
  };
};
