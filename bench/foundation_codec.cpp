// The field codec beside its plain baselines: memcpy for binary fields, snprintf for text. The figures are
// numbers a second.
#include <benchmark/benchmark.h>

#include <cstdio>
#include <cstring>
#include <random>
#include <vector>

#include "foundation/kxStr.h"

namespace {

// Measures how fast doubles are turned into bytes or text and back, by the codec and by memcpy or
// snprintf. Every benchmark takes its input from Numbers, whose fixed seed gives the same values
// in each run, and ends in Finish, which turns iterations into numbers a second. Results of the
// codec are checked as it runs, and the binary form is also decoded once after the loop.
std::vector<double> Numbers(std::size_t n) {
  std::mt19937_64 random(1);
  std::uniform_real_distribution<double> spread(-1000, 1000);
  std::vector<double> numbers(n);
  for (double& x : numbers) x = spread(random);
  return numbers;
}

void Finish(benchmark::State& state) { state.SetItemsProcessed(state.iterations() * state.range(0)); }

void BinaryMemcpy(benchmark::State& state) {
  const std::vector<double> numbers = Numbers(state.range(0));
  // Eight bytes a double. Filling the buffer with ones touches its memory before the clock starts.
  std::vector<char> buf(8 * numbers.size(), 1);
  for (auto _ : state) {
    std::memcpy(buf.data(), numbers.data(), buf.size());
    // Makes the compiler treat the buffer as read, so that it can't drop the copy.
    benchmark::ClobberMemory();
  }
  Finish(state);
}

void Binary(benchmark::State& state, kxBool order) {
  const std::vector<double> numbers = Numbers(state.range(0));
  const int n = static_cast<int>(numbers.size());
  std::vector<char> buf(8 * numbers.size(), 1);
  kxStr codec;
  // The order stays with the codec, so the Decode below undoes the same order that Encode used.
  codec.SetOrder(order);
  for (auto _ : state) {
    // For binary fields Encode must return the full length, 80,000 for 10,000 numbers.
    if (codec.Encode(kxFalse, buf.data(), 8 * n, kxStrDouble, n, numbers.data()) != 8 * n)
      state.SkipWithError("not encoded");
    benchmark::ClobberMemory();
  }
  std::vector<double> back(numbers.size());
  codec.Decode(kxFalse, buf.data(), 8 * n, kxStrDouble, n, back.data());
  // Swapping bytes loses no bits, so the numbers must come back exactly equal.
  if (back != numbers) state.SkipWithError("not read back");
  Finish(state);
}

void TextSnprintf(benchmark::State& state) {
  const std::vector<double> numbers = Numbers(state.range(0));
  std::vector<char> buf(33 * numbers.size(), 1);
  for (auto _ : state) {
    char* to = buf.data();
    // The longest field for these numbers is 23 characters: tab, sign, digit, point, 15 decimals
    // and a four-character exponent. With the closing zero it fits in 33. The pointer moves on by
    // the characters alone, so the next field overwrites that zero.
    for (double x : numbers) to += std::snprintf(to, 33, "\t%.15e", x);
    benchmark::ClobberMemory();
  }
  Finish(state);
}

void Text(benchmark::State& state) {
  const std::vector<double> numbers = Numbers(state.range(0));
  const int n = static_cast<int>(numbers.size());
  std::vector<char> buf(33 * numbers.size(), 1);
  for (auto _ : state) {
    // The codec is built anew in each pass, so its construction is part of the time.
    if (!kxStr().Encode(kxTrue, buf.data(), 33 * n, kxStrDouble, n, numbers.data()))
      state.SkipWithError("not encoded");
    benchmark::ClobberMemory();
  }
  Finish(state);
}

void TextRead(benchmark::State& state) {
  const std::vector<double> numbers = Numbers(state.range(0));
  const int n = static_cast<int>(numbers.size());
  // One byte more than Encode may use, so that the newline fits even after a full buffer.
  std::vector<char> buf(33 * numbers.size() + 1, 1);
  const int len = kxStr().Encode(kxTrue, buf.data(), 33 * n, kxStrDouble, n, numbers.data());
  buf[len] = '\n';
  std::vector<double> back(numbers.size());
  for (auto _ : state)
    if (!kxStr().Decode(kxTrue, buf.data(), len + 1, kxStrDouble, n, back.data()))
      state.SkipWithError("not read back");
  Finish(state);
}

}  // namespace

BENCHMARK(BinaryMemcpy)->RangeMultiplier(10)->Range(10000, 1000000);
BENCHMARK_CAPTURE(Binary, native, kxTrue)->RangeMultiplier(10)->Range(10000, 1000000);
BENCHMARK_CAPTURE(Binary, swapped, kxFalse)->RangeMultiplier(10)->Range(10000, 1000000);
// Text runs at a tenth of the binary sizes; rates a second still compare directly.
BENCHMARK(TextSnprintf)->RangeMultiplier(10)->Range(1000, 100000);
BENCHMARK(Text)->RangeMultiplier(10)->Range(1000, 100000);
BENCHMARK(TextRead)->RangeMultiplier(10)->Range(1000, 100000);
