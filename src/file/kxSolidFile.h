// The text solid data file: a model as the operation records that build it, and on request its undo history.
//
//   file          TOP construction { NODE node } END
//   TOP           "Morvane Solid Data File: TOP;  Release 2, Format f, History h;"
//   NODE, END     "Morvane Solid Data File: NODE;", "Morvane Solid Data File: END;"
//   construction  tolerance { name } { record } NOP { SETAT }      after the mark: the plain attributes
//   tolerance     "MDLTOL " double
//   name          "REGATTR" short-name class | "REGATR2" long-name class      a user attribute of the world
//   node          ("CNode  " | "NNode  ") 32 ints { record }       C: the current one; its ID counters
//
// TOP, NODE and END are frame lines: the text, a blank, asterisks up to 75 characters, a newline. All else is
// written by the field codec (foundation/kxStr.h), records and names as in history/kxOpData.cpp: as text,
// with a newline after each, when f has bit 0, and in native byte order when it has bit 1. h is 1 for a model
// that keeps a history, whether the file has its nodes or not. The first node is the root. Among the records
// of a node are the reminders (kxOpReminder) that make the replay of merges and copies exact.
#pragma once

#include <string_view>

#include "basic/kxBasic.h"
#include "element/kxWorld.h"

namespace kxSolidFile {

inline constexpr std::string_view top = "Morvane Solid Data File: TOP;";
inline constexpr std::string_view node = "Morvane Solid Data File: NODE;";
inline constexpr std::string_view end = "Morvane Solid Data File: END;";
inline constexpr int frameWidth = 75;  // without the newline

inline constexpr int textBit = 1;  // of the format
inline constexpr int orderBit = 2;

inline constexpr int keywordSize = 7;
inline constexpr char tolerance[] = "MDLTOL ";
inline constexpr char shortName[] = "REGATTR";
inline constexpr char longName[] = "REGATR2";
inline constexpr char currentNode[] = "CNode  ";
inline constexpr char otherNode[] = "NNode  ";
inline constexpr int longestName = 1023;
inline constexpr int counters = 2 * kxMaxIDs::tableSize;  // of a node

// The reader takes only a model that passes both tests, so the writer takes no other.
bool HasKnownSets(const kxModel& model);  // every shell has a set that the kernel can work with
bool IsSound(const kxModel& model);       // valid, with finite points and a tolerance within the limit

// Gives the world's codec a byte order while it lives.
class ByteOrder {
 public:
  explicit ByteOrder(kxBool native) : former_(kx_Str->SetOrder(native)) {}
  ByteOrder(const ByteOrder&) = delete;
  ByteOrder& operator=(const ByteOrder&) = delete;
  ~ByteOrder() { kx_Str->SetOrder(former_); }

 private:
  kxBool former_;
};

// While it lives, attributes aren't told of the elements that the basic operations set them on or take them
// off: nobody is to hear of a scratch model.
class Quiet {
 public:
  explicit Quiet(int& attrFlags) : flags_(attrFlags), former_(attrFlags) { flags_ |= kxAtQuiet; }
  Quiet(const Quiet&) = delete;
  Quiet& operator=(const Quiet&) = delete;
  ~Quiet() { flags_ = former_; }

 private:
  int& flags_;
  const int former_;
};

// A model that is deleted with this object, unless it is released.
class OwnModel {
 public:
  explicit OwnModel(kxModel* model) : model_(model) { kxAssert(model != nullptr); }
  OwnModel(const OwnModel&) = delete;
  OwnModel& operator=(const OwnModel&) = delete;
  ~OwnModel() noexcept(false) {
    if (model_) kxInDestructor([this] { kx_World->Basic()->DelMdl(model_); });
  }

  operator kxModel*() const { return model_; }
  kxModel* operator->() const { return model_; }
  kxModel* Release() { return std::exchange(model_, nullptr); }

 private:
  kxModel* model_;
};

}  // namespace kxSolidFile
