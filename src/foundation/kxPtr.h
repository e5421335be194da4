// Counted pointers.
#pragma once

#include <utility>

#include "foundation/kxError.h"
#include "foundation/kxTypes.h"

// Holds one share of an object that counts its holders; the last pointer to let go deletes it. Null and the
// value with all bits set mean no object and are never counted.
//
// A class that keeps a count of its own offers IncRefCnt() and DecRefCnt(), which return the new count, in
// public or to kxPtr as a friend; every other class is counted in its kxMemory header. T may be incomplete
// where a kxPtr<T> is declared.
template <class T>
class kxPtr {
 public:
  kxPtr() noexcept = default;
  kxPtr(T* object) : object_(object) { Take(object); }
  kxPtr(const kxPtr& other) : object_(other.object_) { Take(object_); }
  kxPtr(kxPtr&& other) noexcept : object_(std::exchange(other.object_, nullptr)) {}
  ~kxPtr() noexcept(false) {
    if (kxIsObject(object_)) kxInDestructor([this] { GiveUp(object_); });
  }

  // The old object goes last: it may own the other pointer.
  kxPtr& operator=(const kxPtr& other) {
    if (this != &other) kxPtr(other).Swap(*this);
    return *this;
  }
  kxPtr& operator=(kxPtr&& other) {
    if (this != &other) kxPtr(std::move(other)).Swap(*this);
    return *this;
  }

  operator T*() const noexcept { return object_; }
  T* operator->() const noexcept { return object_; }

 private:
  static void Take(T* object) {
    static_assert(sizeof(T) > 0, "the way of counting is chosen by the complete class");
    if (!kxIsObject(object)) return;
    if constexpr (requires { object->IncRefCnt(); }) {
      object->IncRefCnt();
    } else {
      object->IncCnt();
    }
  }
  static void GiveUp(T* object) {
    static_assert(sizeof(T) > 0, "the way of counting is chosen by the complete class");
    unsigned left;
    if constexpr (requires { object->DecRefCnt(); }) {
      left = object->DecRefCnt();
    } else {
      left = object->DecCnt();
    }
    if (left == 0) delete object;
  }
  void Swap(kxPtr& other) noexcept { std::swap(object_, other.object_); }

  T* object_ = nullptr;
};

class kxPrwElem;

// A counted pointer to a record of the binary model file.
template <class T>
class kxPrwPtr : public kxPtr<T> {
 public:
  using kxPtr<T>::kxPtr;

  kxPrwElem* Elem() const noexcept { return *this; }
  T* Data() const noexcept { return *this; }
};
