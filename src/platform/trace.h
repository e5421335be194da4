// The process trace stream: error reports and diagnostics.
#pragma once

#include <iosfwd>

class NIMPGXOutput {
 public:
  static NIMPGXOutput& GetOut() noexcept;
  NIMPGXOutput& operator<<(const char* text) noexcept;  // a failing target loses the text
  NIMPGXOutput& operator<<(long number) noexcept;       // decimal in every locale

  // Sends later text to target (null: nowhere) and returns the previous target. At load: std::clog.
  static std::ostream* Redirect(std::ostream* target) noexcept;
};
