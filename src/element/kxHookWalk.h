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

template <class... Params, class... Args>
void kxPreHooks(kxHookLists lists, void (kxAtData::*hook)(Params...) const, const Args&... args) {
  const kxArray<kxPtr<kxAtData>> prototypes = kx_World->Hooks();
  const int n = kx_World->AttrSize(static_cast<kxAtType>(lists));
  for (int i = 0; i < n; ++i) (prototypes[i]->*hook)(args...);
}

template <class... Params, class... Args>
void kxPostHooks(kxHookLists lists, void (kxAtData::*hook)(Params...) const, const Args&... args) {
  const kxArray<kxPtr<kxAtData>> prototypes = kx_World->Hooks();
  for (int i = kx_World->AttrSize(static_cast<kxAtType>(lists)); i-- > 0;) (prototypes[i]->*hook)(args...);
}
