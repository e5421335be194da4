// Calls one hook of the registered attribute prototypes around an operation:
//
//   kxPreHooks(kxHookOutside, &kxAtData::PreMev, half);
//   ... the change ...
//   kxPostHooks(kxHookOutside, &kxAtData::PostMev, half->PrevHf());
//
// A Pre walk goes through the lists in order, a Post walk backwards. A hook may register and cancel
// prototypes: a walk calls those that were registered when it started.
#pragma once

#include "element/kxAtData.h"
#include "element/kxWorld.h"

enum kxHookLists : int {
  kxHookOutside = kxAtAll,    // prototypes of classes from outside the kernel
  kxHookLogged = kxAtLogged,  // those, then all other logged prototypes
};

inline kxArray<kxPtr<kxAtData>> kxHookPrototypes(kxHookLists lists) {
  kxArray<kxPtr<kxAtData>> prototypes(kx_World->AttrSize(static_cast<kxAtType>(lists)));
  for (int i = 0; i < prototypes.Size(); ++i) prototypes[i] = kx_World->FindAttr(i, kxAtLogged);
  return prototypes;
}

template <class... Params, class... Args>
void kxPreHooks(kxHookLists lists, void (kxAtData::*hook)(Params...) const, const Args&... args) {
  const kxArray<kxPtr<kxAtData>> prototypes = kxHookPrototypes(lists);
  for (int i = 0; i < prototypes.Size(); ++i) (prototypes[i]->*hook)(args...);
}

template <class... Params, class... Args>
void kxPostHooks(kxHookLists lists, void (kxAtData::*hook)(Params...) const, const Args&... args) {
  const kxArray<kxPtr<kxAtData>> prototypes = kxHookPrototypes(lists);
  for (int i = prototypes.Size() - 1; i >= 0; --i) (prototypes[i]->*hook)(args...);
}
