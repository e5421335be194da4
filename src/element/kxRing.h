// Circular doubly linked rings, as they chain models, groups, shells, vertices, edges, faces and loops to
// their owners. The owner holds the head. A new member comes right after the old head and becomes the head;
// removing a member, whichever it is, makes its previous member the head. So removing the newest member
// restores the ring exactly as it was, and a walk from the head gives the newest member first and then the
// others, oldest first.
#pragma once

#include "foundation/kxArray.h"
#include "foundation/kxTypes.h"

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

  // Checks the members from the head on and combines their states. A member that has another owner or unsound
  // links raises kxErrDestroyed; so the walk leads back to the head.
  template <class T, class Owner>
  static kxStat Check(const T* head, Owner* (T::*owner)() const, const Owner* expected) {
    kxStat stat = kxStatOk;
    if (!head) return stat;
    const T* member = head;
    do {
      kxCheck((member->*owner)() == expected && IsSound(member));
      stat = kxWorse(stat, member->IsValid());
      member = member->next_;
    } while (member != head);
    return stat;
  }

  template <class T>
  static T* Last(T* head) {
    return head ? head->prev_ : nullptr;
  }

  // The first part found on the members, from the head on, or from the last member back.
  template <class T, class Part>
  static Part* First(T* head, Part* (T::*part)() const) {
    if (!head) return nullptr;
    T* member = head;
    do {
      if (Part* found = (member->*part)()) return found;
      member = member->next_;
    } while (member != head);
    return nullptr;
  }
  template <class T, class Part>
  static Part* Last(T* head, Part* (T::*part)() const) {
    if (!head) return nullptr;
    T* member = head;
    do {
      member = member->prev_;
      if (Part* found = (member->*part)()) return found;
    } while (member != head);
    return nullptr;
  }

  template <class T, class Visit>
  static void ForEach(T* head, Visit visit) {
    if (!head) return;
    T* member = head;
    do visit(member);
    while ((member = member->next_) != head);
  }

  template <class T>
  static int Count(const T* head) {
    int count = 0;
    ForEach(head, [&](const T*) { ++count; });
    return count;
  }

  template <class T>
  static kxArray<T*> All(T* head) {
    kxArray<T*> all(Count(head));
    T* member = head;
    for (T*& slot : all) {
      slot = member;
      member = member->next_;
    }
    return all;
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
