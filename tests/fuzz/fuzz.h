// What the fuzz targets share. Each input gets a world of its own.
#pragma once

#include <cstdint>
#include <cstdio>
#include <cstdlib>
#include <memory>

#include "element/kxWorld.h"
#include "host/NIMOKBModel.h"
#include "platform/trace.h"

inline void Require(bool holds, const char* otherwise) {
  if (holds) return;
  std::fprintf(stderr, "%s\n", otherwise);
  std::abort();
}
