// Killing elements without a walk over every logged attribute name of the world.
#pragma once

#include <utility>

// While it lives, Kve and Kfmrh call only the hooks of classes from outside the kernel. The attributes of the
// elements that die are dropped, and all others stay. It is for a caller that carries them over itself.
class kxNoAttrRules {
 public:
  kxNoAttrRules() : former_(std::exchange(holds_, true)) {}
  kxNoAttrRules(const kxNoAttrRules&) = delete;
  kxNoAttrRules& operator=(const kxNoAttrRules&) = delete;
  ~kxNoAttrRules() { holds_ = former_; }

  static bool Holds() { return holds_; }

 private:
  static bool holds_;
  const bool former_;
};
