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
  struct Number;
  struct SolidWriter;  // these two in file/
  struct SolidReader;
  class ShellDraft;  // kxShellDraft.h
  template <class Self>
  class ShellCopier;  // kxShellCopier.h

  // The history that the operation about to change the model must log to; null without history and during a
  // replay. Raises what the logger would raise, and reserves its memory.
  static kxHistory* Log(const kxModel* model) {
    kxHistory* const history = model->LcHst();
    return history && history->Ready() ? history : nullptr;
  }

  // Whether the history replays its records, and so the operation repeats or takes back one that was logged.
  static bool IsReplay(const kxModel* model) {
    return model->LcHst() && model->LcHst()->HstStat() == kxHstLocked;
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

  // Gives an element the next ID of its type (see kxWantedIDs), or a given one, and enters it in the model's
  // index.
  static void Register(kxModel* model, kxElem* element);
  static void Register(kxModel* model, kxElem* element, int id);
  // Takes it out of the index; its ID is 0 afterwards.
  static void Unregister(kxModel* model, kxElem* element);
  // The same for an element that an operation has just made and gives up; its ID can be given again.
  static void TakeBack(kxModel* model, kxElem* element);
  // Takes a topology element out of the index and deletes it.
  static void Delete(kxModel* model, kxElem* element);

  // For every face, loop, edge and vertex that gets other halves, loops or geometry, or for a shell that
  // changes as a whole: marks it as changed, with the work bits that the world reserved for it, and calls it
  // into doubt.
  template <class Member>
  static void Touch(Member* member) {
    member->shell_->Touch(member);
  }
  static void Touch(kxLoop* loop) { loop->face_->shell_->Touch(loop); }
  static void Touch(kxShell* shell) { shell->Touch(); }
  // The same for a group that gets other matrices, or for a parent and a child that are linked or parted. The
  // check of either looks at their link, but also at all its others: in doubt is the one that has fewer.
  static void TouchGrp(kxGroup* group) {
    MarkGrp(group);
    group->model_->Doubt(group);
  }
  static void TouchGrp(kxGroup* parent, kxGroup* child) {
    MarkGrp(child);
    parent->model_->Doubt(parent->ChGrpNum() < child->PrGrpNum() ? parent : child);
  }
  // Only marks a group or shell as changed. That is enough when a shell joins or leaves a group: both ends of
  // the link are set at once, and the check of the group would look at all its other shells, too.
  static void MarkGrp(kxElem* element) { element->SetWork(kx_World->MdfWork() & ~kxWork::changed); }

  // Gives a model and all its geometry a tolerance, whatever its history holds.
  static void SetTolerance(kxModel* model, double tol);

  // Numbers the elements of each type from 1, in the order of their IDs. For a copy without steps, which is
  // given up when this raises.
  static void NumberDensely(kxModel* model);

  // Takes the attributes off a model that a failed read is about to delete: those that were told of their
  // elements hear of their end, as far as memory and their hooks allow.
  static void WithdrawAttrs(kxModel* model) noexcept;

  // The inverse of a transform of shells or groups. Raises kxErrInvMatrix unless the two take each other
  // back.
  static kxMatrix Inverse(const kxMatrix& m);
  // Exact shapes can follow only an exact frame, and only that is taken back by its transpose. So a matrix
  // that is rigid within Eps0 is made exact, and the flag says so whatever it said: two mirrors have lost it.
  // Any other loses it: a rotation that was held in single precision does.
  static kxMatrix TrueToFlag(kxMatrix m);

  // The two steps that only undo takes. The first members of the rings of the face's shell, as many as the
  // memo says and connected or not, become a shell; a group gets the matrices of the memo, and its attributes
  // follow the transform back.
  static kxShell* Unmerge(kxFace* face, const kxOpMemo& memo);
  static void RestoreMatrices(kxGroup* group, const kxMatrix& back, const kxOpMemo& memo);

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

  // While it lives, a model has no history; afterwards it has an empty one, if it had any. That is what
  // ClrHst and SetHst do, but the history can't get lost for want of memory.
  class NoHistory {
   public:
    explicit NoHistory(kxModel* model);
    NoHistory(const NoHistory&) = delete;
    NoHistory& operator=(const NoHistory&) = delete;
    ~NoHistory();

   private:
    kxHistory* history_;
  };

  // Makes a model the current one, with its tolerance, while it lives. Afterwards the former one is current
  // again, or none when that has been deleted.
  class Current {
   public:
    explicit Current(kxModel* model)
        : former_(kx_World->Basic()->ChgMdl(model)), formerID_(former_ ? former_->ElID() : 0) {}
    Current(const Current&) = delete;
    Current& operator=(const Current&) = delete;
    ~Current() {
      if (kx_World) kx_World->Basic()->ChgMdl(kx_World->FindMdl(formerID_) == former_ ? former_ : nullptr);
    }

   private:
    kxModel* former_;
    int formerID_;
  };
};

// The IDs that a replayed operation is to give to what it makes. While this lives, kxEdit::Register takes
// them, those of one type in the order in which they were added.
class kxWantedIDs {
 public:
  explicit kxWantedIDs(kxModel* model) : model_(model), former_(std::exchange(model->wantedIDs_, this)) {}
  kxWantedIDs(const kxWantedIDs&) = delete;
  kxWantedIDs& operator=(const kxWantedIDs&) = delete;
  ~kxWantedIDs() { model_->wantedIDs_ = former_; }

  kxWantedIDs& Add(kxElType type, int id);  // which must be free
  int Take(kxElType type);                  // 0 when none is left
  void Keep();                              // after the operation: the model's counters cover them

 private:
  struct Wanted {
    kxElType type;
    int id;
    bool isTaken;
  };

  kxModel* model_;
  kxWantedIDs* former_;
  int count_ = 0;
  Wanted wanted_[5];
};
