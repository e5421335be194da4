// Arrays and counted pointers beside a plain array and std::shared_ptr.
#include <benchmark/benchmark.h>

#include <memory>

#include "foundation/kxArray.h"
#include "foundation/kxPtr.h"
#include "foundation/kxVector.h"

namespace {

// Compares the project's array and counted pointer with their standard counterparts by running the
// same template over both. Sum adds up vectors through operator[] of whatever container it gets,
// and CopyPointers copies and drops pointers of whatever type it gets. The containers are filled
// before the clock starts, so only access and counting are timed.
template <class Vectors>
void Sum(benchmark::State& state, const Vectors& vectors, int n) {
  kxVector sum;
  for (auto _ : state) {
    // Starting again in each pass lets the check after the loop expect the sum of a single pass.
    sum = kxVector();
    for (int i = 0; i < n; ++i) sum += vectors[i];
    benchmark::DoNotOptimize(sum);
  }
  // An exact comparison is right here: the sums are whole numbers, at most 3,000,000, which a
  // double holds without rounding.
  if (sum.X() != n || sum.Z() != 3.0 * n) state.SkipWithError("wrong sum");
  state.SetItemsProcessed(state.iterations() * n);
}

void SumPlainArray(benchmark::State& state) {
  const int n = static_cast<int>(state.range(0));
  const std::unique_ptr<kxVector[]> vectors(new kxVector[n]);
  std::fill_n(vectors.get(), n, kxVector(1, 2, 3));
  Sum(state, vectors.get(), n);
}
void SumArray(benchmark::State& state) {
  const int n = static_cast<int>(state.range(0));
  const kxArray<kxVector> vectors(n);
  // Data() gives writable elements even though the array is const.
  std::fill_n(vectors.Data(), n, kxVector(1, 2, 3));
  Sum(state, vectors, n);
}

class Object : public kxMemory {
 public:
  ~Object() override {}
};

// Copies a pointer to each object and destroys the copies.
template <class Pointer, class Make>
void CopyPointers(benchmark::State& state, Make make) {
  const int n = static_cast<int>(state.range(0));
  const std::unique_ptr<Pointer[]> pointers(new Pointer[n]);
  // Each pointer gets an object of its own, so the copies touch n different counts rather than
  // one.
  for (int i = 0; i < n; ++i) pointers[i] = make();
  for (auto _ : state) {
    for (int i = 0; i < n; ++i) {
      // The array keeps its pointer, so a shared_ptr's count goes from 1 to 2 and back, and no
      // object is destroyed inside the loop.
      Pointer copy = pointers[i];
      benchmark::DoNotOptimize(copy);
    }
  }
  state.SetItemsProcessed(state.iterations() * n);
}
void CopySharedPtr(benchmark::State& state) {
  // make_shared puts the object and its counts into one block of memory.
  CopyPointers<std::shared_ptr<Object>>(state, [] { return std::make_shared<Object>(); });
}
void CopyCountedPtr(benchmark::State& state) {
  CopyPointers<kxPtr<Object>>(state, [] { return kxPtr<Object>(new Object); });
}

}  // namespace

BENCHMARK(SumPlainArray)->Arg(10000)->Arg(100000)->Arg(1000000);
BENCHMARK(SumArray)->Arg(10000)->Arg(100000)->Arg(1000000);
BENCHMARK(CopySharedPtr)->Arg(100)->Arg(1000)->Arg(10000);
BENCHMARK(CopyCountedPtr)->Arg(100)->Arg(1000)->Arg(10000);
