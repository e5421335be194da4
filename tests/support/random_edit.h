// Random but repeatable edits of a model through the basic operations.
//
//   RandomEdit edit(seed);
//   edit();  // one operation in the world's current model
//
// Before an operation, the elements it needs are mostly moved to where it wants them, so that many succeed.
// One that is refused must have changed nothing, which is checked.
#pragma once

#include <map>
#include <random>
#include <string>

class kxModel;

class RandomEdit {
 public:
  explicit RandomEdit(unsigned seed) : random_(seed) {}

  void operator()();
  int Below(int n) { return static_cast<int>(random_() % static_cast<unsigned>(n)); }

  bool plainAttributes = false;     // also sets plain attributes where no history loses them
  std::map<std::string, int> done;  // how often each operation succeeded

 private:
  std::mt19937 random_;
};

// Makes a model that was edited at random one that a file holds whole: every shell complete, nothing loose.
void MakeWhole(kxModel* model);
