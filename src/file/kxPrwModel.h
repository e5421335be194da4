// What the reader and the writer of whole models share of the binary model file (kxPrwFile.h).
#pragma once

#include "file/kxPrwFile.h"

inline constexpr char kxPrwMagic[8] = "R4-ZUM";
inline constexpr unsigned kxPrwTagLevel = 2;  // the first format level with tags

// The format level that is written, and the highest that is read: 3, unless R4ZUMForceLevel named another
// when the library was loaded.
unsigned kxPrwLevel();

enum kxPrwEntry : int { kxPrwKnownBody = 0, kxPrwNewBody = 1 };

// What stands before the records of a shell.
struct kxPrwShellHead {
  std::uint32_t faces = 0;  // the numbers of records
  std::uint32_t edges = 0;
  std::uint32_t vertices = 0;
  int indexWidth = 4;
  int floatWidth = 4;
  int id = 0;  // of the shell when it was written

  bool Layout(kxPrwFields& io);  // and gives the stream the widths

  // Whether a tag stands before each record of a type.
  bool HasTag(kxPrwElType type, unsigned level) const {
    if (level < kxPrwTagLevel) return false;
    return type == kxPrwIsEdge ? faces == 0 : type != kxPrwIsVert || (faces == 0 && edges == 0);
  }
};
