// What the random judges share: numbers that a seed repeats, and the run over many seeds.
#pragma once

#include <cmath>
#include <cstdio>
#include <cstdlib>
#include <map>
#include <numbers>
#include <random>
#include <stdexcept>
#include <string>

#include "foundation/kxVector.h"
#include "host/NIMOKBModel.h"
#include "platform/error.h"
#include "platform/trace.h"

namespace judge {

class Random {
 public:
  explicit Random(unsigned seed) : engine_(seed) {}

  int Below(int n) { return static_cast<int>(engine_() % static_cast<unsigned>(n)); }
  bool OneIn(int n) { return Below(n) == 0; }
  double In(double low, double high) { return low + (high - low) * (engine_() / 4294967296.0); }
  double Log(double low, double high) { return low * std::pow(high / low, In(0, 1)); }  // all sizes alike
  kxVector Direction() {
    const double height = In(-1, 1), angle = In(0, 2 * std::numbers::pi),
                 radius = std::sqrt(1 - height * height);
    return {radius * std::cos(angle), radius * std::sin(angle), height};
  }

 private:
  std::mt19937 engine_;
};

// What a case found to be off; the run prints it, with the seed that repeats it.
struct Finding : std::runtime_error {
  using runtime_error::runtime_error;
};
inline void Demand(bool holds, const std::string& what) {
  if (!holds) throw Finding(what);
}

inline std::string Text(const NIMError& error) {
  return std::string(error.GetMsgId()) + " at " + error.GetSourceFileName() + ":" +
         std::to_string(error.GetSourceLineNumber());
}

// The figures of a run, for its last line.
using Figures = std::map<std::string, long>;

// Runs one case for each seed, from the command line '[FIRST [COUNT]]'. Its status is 0, whatever was found:
// a reader holds the last line against that of the commit before.
template <class Case>
int Run(int argc, char** argv, const char* name, int count, Case run) {
  const long first = argc > 1 ? std::atol(argv[1]) : 1;
  const long last = first + (argc > 2 ? std::atol(argv[2]) : argc > 1 ? 1 : count);
  NIMPGXOutput::Redirect(nullptr);
  const NIMOKBModelImp world;
  Figures figures;
  long findings = 0;
  for (long seed = first; seed < last; ++seed) {
    std::string finding;
    try {
      Random random(static_cast<unsigned>(seed));
      run(random, figures);
    } catch (const Finding& found) {
      finding = found.what();
    } catch (const NIMError& error) {
      finding = "raises " + Text(error);
    }
    if (finding.empty()) continue;
    ++findings;
    std::printf("%s %ld: %s\n", name, seed, finding.c_str());
    std::fflush(stdout);
  }
  std::printf("%s: %ld findings", name, findings);
  for (const auto& [what, number] : figures) std::printf(", %ld %s", number, what.c_str());
  std::printf("\n");
  return 0;
}

}  // namespace judge
