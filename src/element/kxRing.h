// Circular doubly linked rings, as they chain models, groups, shells, vertices, edges, faces and loops to
// their owners. The owner holds the head. A new member comes right after the old head and becomes the head;
// removing a member, whichever it is, makes its previous member the head. So removing the newest member
// restores the ring exactly as it was, and a walk from the head gives the newest member first and then the
// others, oldest first.
#pragma once

#include "foundation/kxError.h"

struct kxRing {
  template <class T, class U>
  static void Insert(T*& head, U* member) {
    if (head) {
      kxAssert(head->next_ != nullptr);
      member->next_ = head->next_;
      member->prev_ = head;
      head->next_->prev_ = member;
      head->next_ = member;
    } else {
      member->next_ = member->prev_ = member;
    }
    head = member;
  }

  template <class T, class U>
  static void Remove(T*& head, U* member) {
    if (member->next_ == member) {
      head = nullptr;
    } else {
      member->prev_->next_ = member->next_;
      member->next_->prev_ = member->prev_;
      head = member->prev_;
    }
    member->next_ = member->prev_ = nullptr;
  }

  // Whether the member can be removed: linked, and alone only when it is its own neighbour on both sides.
  template <class T>
  static bool IsLinked(const T* member) {
    return member->next_ && member->prev_ && (member->next_ != member || member->prev_ == member);
  }

  // The neighbours of a member agree that it stands between them.
  template <class T>
  static bool IsSound(const T* member) {
    return member->next_ && member->prev_ && member->prev_->next_ == member && member->next_->prev_ == member;
  }

  template <class T>
  static T* Last(T* head) {
    return head ? head->prev_ : nullptr;
  }

  // Walks from the head end with null.
  template <class T, class U>
  static T* Next(const T* member, const U* head) {
    return member->next_ == head ? nullptr : member->next_;
  }
  template <class T, class U>
  static T* Prev(const T* member, const U* head) {
    return member == head ? nullptr : member->prev_;
  }
};
