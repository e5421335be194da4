// The index of elements beside std::unordered_map with a 64-bit key, attributes beside one with string keys,
// and the memory that the entities of a model take.
#include <benchmark/benchmark.h>

#include <algorithm>
#include <chrono>
#include <memory>
#include <random>
#include <string>
#include <unordered_map>
#include <vector>

#include "element/kxAtData.h"
#include "element/kxAtNames.h"
#include "element/kxElHash.h"
#include "element/kxShell.h"
#include "memory.h"

namespace {

// Compares the library's index of elements with std::unordered_map, and its attribute lookup with
// a map keyed by strings, and measures the heap memory that entities and indexes take. Both index
// types offer the same Insert, Search and Remove, so the same templates drive either one. The
// elements used here carry just a type and a number. A vector owns them while the standard map
// holds bare pointers, so the vector is declared first and outlives the index.
class Element final : public kxElem {
 public:
  Element(kxElType type, int id) : kxElem(type), type_(type) { SetID(id); }
  kxElType ElType() const override { return type_; }

 private:
  kxElType type_;
};

using Index = kxElHashUser;

struct StandardIndex {
  static std::uint64_t Key(kxElType type, int id) {
    // The type fills the upper 32 bits and the number the lower: type 2 with number 5 gives
    // 8589934597. Without the cast to unsigned, a negative number would be sign-extended and
    // overwrite the type.
    return static_cast<std::uint64_t>(type) << 32 | static_cast<unsigned>(id);
  }
  bool Insert(kxElem* element) {
    // False when the key is already there; the element stored first then stays.
    return map.emplace(Key(element->ElType(), element->ElID()), element).second;
  }
  bool Remove(kxElem* element) { return map.erase(Key(element->ElType(), element->ElID())) != 0; }
  kxElem* Search(kxElType type, int id) const {
    const auto found = map.find(Key(type, id));
    return found == map.end() ? nullptr : found->second;
  }

  std::unordered_map<std::uint64_t, kxElem*> map;
};

// The elements of a solid in the order of their making.
std::vector<std::unique_ptr<Element>> Solid(int n) {
  // Each round of eight has one vertex, two edges, four halves and one face, so every edge has its
  // two halves.
  constexpr kxElType types[] = {kxElVertex, kxElEdge, kxElHalf, kxElHalf,
                                kxElEdge,   kxElHalf, kxElHalf, kxElFace};
  std::vector<std::unique_ptr<Element>> elements;
  // One counter for each type, indexed by the type's value, which must therefore be below 64.
  // Numbers start at 1 within each type: with n = 10 the last two elements are vertex 2 and edge
  // 3.
  int ids[64] = {};
  for (int i = 0; i < n; ++i) {
    const kxElType type = types[i % 8];
    elements.push_back(std::make_unique<Element>(type, ++ids[type]));
  }
  return elements;
}

// Fills an index, finds every element and removes them, one time for each, in nanoseconds for each element.
template <class Tested>
void UseIndex(benchmark::State& state) {
  const int n = static_cast<int>(state.range(0));
  const bool isShuffled = state.range(1) != 0;
  WarmMemory(std::size_t{3} << 29);
  const std::vector<std::unique_ptr<Element>> elements = Solid(n);
  std::vector<Element*> order;
  for (const auto& element : elements) order.push_back(element.get());
  // The fixed seed gives the same order on every run, so results can be compared.
  if (isShuffled) std::shuffle(order.begin(), order.end(), std::mt19937(1));
  // Copied out beforehand, so that the timed search need not read the elements to learn their
  // keys.
  std::vector<std::pair<kxElType, int>> keys;
  for (const Element* element : order) keys.emplace_back(element->ElType(), element->ElID());

  using Clock = std::chrono::steady_clock;
  Clock::duration insert{}, search{}, remove{};
  for (auto _ : state) {
    const std::unique_ptr<Tested> index(new Tested);
    int done = 0;
    const Clock::time_point start = Clock::now();
    // Adds 1 for each success. The three passes must reach 3 * n together, 3000 for 1000 elements,
    // so a lost or doubled element shows up.
    for (Element* element : order) done += index->Insert(element);
    const Clock::time_point full = Clock::now();
    for (const auto& [type, id] : keys) done += index->Search(type, id) != nullptr;
    const Clock::time_point found = Clock::now();
    for (Element* element : order) done += index->Remove(element);
    // The clock is read before the index is destroyed, so its destruction is in none of the three
    // times.
    remove += Clock::now() - found;
    search += found - full;
    insert += full - start;
    if (done != 3 * n) state.SkipWithError("elements are missing");
  }
  const auto each = [&](Clock::duration time) {
    return std::chrono::duration<double, std::nano>(time).count() / state.iterations() / n;
  };
  state.counters["insert"] = each(insert);
  state.counters["search"] = each(search);
  state.counters["remove"] = each(remove);
  state.SetLabel(isShuffled ? "shuffled" : "in order");
}

const char* const names[] = {KX_ATNM_E_BNDBOX, KX_ATNM_E_PEXIDX, KX_ATNM_E_RNDFACT, KX_ATNM_X_USERID};

template <class Find>
void FindAttributes(benchmark::State& state, Find find) {
  for (auto _ : state)
    for (const char* name : names) {
      // Holding the result in a kxPtr makes the handling of the pointer part of the time for both
      // lookups.
      const kxPtr<kxAtData> found = find(name);
      if (!found) state.SkipWithError("an attribute is missing");
    }
  state.SetItemsProcessed(state.iterations() * std::size(names));
}
void GetAttr(benchmark::State& state) {
  Element element(kxElEdge, 1);
  for (const char* name : names) element.SetAttr(new kxAtInt(name), kxAtDirect | kxAtQuiet);
  const kxElem* tested = &element;
  // Hides the pointer's origin from the compiler, which could otherwise use what it knows about
  // the local element.
  benchmark::DoNotOptimize(tested);
  FindAttributes(state, [&](const char* name) { return tested->GetAttr(name); });
}
void FindInStringMap(benchmark::State& state) {
  std::unordered_map<std::string, kxPtr<kxAtData>> map;
  for (const char* name : names) map.emplace(name, new kxAtInt(name));
  // The map's key is a std::string, so each lookup first builds one from the name; that cost is
  // counted. Every name was inserted above, so the result needs no test against end.
  FindAttributes(state, [&](const char* name) { return map.find(name)->second; });
}

// Bytes of the heap that one entity takes, and one more element in the index of a large model.
template <class Entity>
double HeapBytes() {
  // Only raw memory is requested, through the entity's own operator new if it has one; no
  // constructor runs. The block must come from malloc for the next call to be valid.
  void* const block = Entity::operator new(sizeof(Entity));
  // Adds the size field that glibc keeps in front of each block. On a 64-bit system a request for
  // 100 bytes has 104 usable, and takes 112.
  const std::size_t bytes = malloc_usable_size(block) + sizeof(std::size_t);
  Entity::operator delete(block, sizeof(Entity));
  return static_cast<double>(bytes);
}
template <class Tested>
double IndexBytes() {
  double sum = 0;
  // Hash tables grow in jumps, so a single count could hit one just enlarged or nearly full; the
  // mean of five evens this out.
  constexpr int sizes[] = {400000, 500000, 600000, 700000, 800000};
  for (const int n : sizes) {
    const std::vector<std::unique_ptr<Element>> elements = Solid(n);
    // Read after the elements are made, so that the difference is the index alone.
    const std::size_t before = BytesInUse();
    const std::unique_ptr<Tested> index(new Tested);
    for (const auto& element : elements) index->Insert(element.get());
    sum += static_cast<double>(BytesInUse() - before) / n;
  }
  return sum / std::size(sizes);
}
// Nothing is timed here; the loop is empty because the library requires it to run, and the results
// are the counters.
void Memory(benchmark::State& state) {
  for (auto _ : state) {
  }
  state.counters["vertex"] = HeapBytes<kxVertex>();
  state.counters["half"] = HeapBytes<kxHalf>();
  state.counters["edge"] = HeapBytes<kxEdge>();
  state.counters["loop"] = HeapBytes<kxLoop>();
  state.counters["face"] = HeapBytes<kxFace>();
  state.counters["index"] = IndexBytes<Index>();
  state.counters["unordered_map"] = IndexBytes<StandardIndex>();
}

void Sizes(benchmark::internal::Benchmark* b) {
  // The second argument of each run selects the shuffled order, so every size is measured both
  // ways.
  for (const int isShuffled : {0, 1})
    for (const int n : {1000, 100000, 10000000}) b->Args({n, isShuffled});
  b->Unit(benchmark::kMillisecond);
}

}  // namespace

BENCHMARK(UseIndex<Index>)->Apply(Sizes);
BENCHMARK(UseIndex<StandardIndex>)->Apply(Sizes);
BENCHMARK(GetAttr);
BENCHMARK(FindInStringMap);
BENCHMARK(Memory)->Iterations(1);
