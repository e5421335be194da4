#include "platform/trace.h"

#include <charconv>
#include <iostream>
#include <utility>

namespace {

constinit std::ostream* target = &std::clog;

}  // namespace

NIMPGXOutput& NIMPGXOutput::GetOut() noexcept {
  static constinit NIMPGXOutput out;
  return out;
}

NIMPGXOutput& NIMPGXOutput::operator<<(const char* text) noexcept {
  try {
    if (target) *target << text;
  } catch (...) {
  }
  return *this;
}

NIMPGXOutput& NIMPGXOutput::operator<<(long number) noexcept {
  char digits[24] = {};
  std::to_chars(digits, digits + sizeof digits - 1, number);
  return *this << digits;
}

std::ostream* NIMPGXOutput::Redirect(std::ostream* next) noexcept { return std::exchange(target, next); }
