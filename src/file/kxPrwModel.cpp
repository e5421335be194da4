// The format level of the binary model file, and the head of a shell.
#include "file/kxPrwModel.h"

#include <climits>
#include <cstdlib>

namespace {

constexpr unsigned defaultLevel = 3;

unsigned ConfiguredLevel() {
  const char* const text = NIMGetEnv("R4ZUMForceLevel");
  const long long forced = text ? std::strtoll(text, nullptr, 10) : 0;
  return forced > 0 && forced <= INT_MAX ? static_cast<unsigned>(forced) : defaultLevel;
}

const unsigned configuredLevel = ConfiguredLevel();

}  // namespace

unsigned kxPrwLevel() { return configuredLevel; }

bool kxPrwShellHead::Layout(kxPrwFields& io) {
  if (!(io.U4(faces) && io.U4(edges) && io.U4(vertices) && io.U1(indexWidth) && io.U1(floatWidth) &&
        io.U4(id)))
    return false;
  io.File().SetWidths(indexWidth, floatWidth);
  return true;
}
