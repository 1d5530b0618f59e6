// Evaluates predicates on batches of 8192 rows, beside one pass over the same memory; and parses conditions with many
// terms.
#include <benchmark/benchmark.h>

#include <random>

#include "tamber-query/planner.h"

namespace tamber {
namespace {

constexpr size_t kRows = 1 << 22, kBatch = 8192;

const RecordBatch& rows() {
  static const auto batch = [] {
    std::mt19937 random(1);
    std::vector<int32_t> a(kRows), keys(kRows);
    std::vector<int64_t> b(kRows);
    std::vector<float> f(kRows);
    std::vector<std::string> words(1000), texts(kRows);
    for (auto& word : words)
      for (int i = 0; i < 12; ++i) word += static_cast<char>('a' + random() % 26);
    for (size_t i = 0; i < kRows; ++i) {
      a[i] = static_cast<int32_t>(random() % 1000);
      b[i] = static_cast<int64_t>(random());
      f[i] = static_cast<float>(random() % 1000) / 1000;
      keys[i] = static_cast<int32_t>(random() % words.size());
      texts[i] = words[keys[i]] + words[random() % words.size()];
    }
    auto key_type = dictionary(int32(), utf8());
    auto columns = schema(
        {field("a", int32()), field("b", int64()), field("f", float32()), field("s", utf8()), field("k", key_type)});
    auto k = make_dictionary(key_type, kRows, Buffer::adopt(std::move(keys)), make_text(words));
    return *RecordBatch::make(columns, {make_fixed(int32(), std::move(a)), make_fixed(int64(), std::move(b)),
                                        make_fixed(float32(), std::move(f)), make_text(texts), k});
  }();
  return batch;
}

void count_rows(benchmark::State& state) {
  state.counters["each row"] =
      benchmark::Counter(kRows, benchmark::Counter::kIsIterationInvariantRate | benchmark::Counter::kInvert);
}

void select_rows(benchmark::State& state, const char* condition) {
  Planner planner(rows().schema);
  auto bound = *planner.bind(*planner.parse_filter(condition, TrailingText::Refuse));
  size_t found = 0;
  for (auto _ : state)
    for (size_t i = 0; i < kRows; i += kBatch) found += select(*bound, rows().slice(i, kBatch))->count();
  benchmark::DoNotOptimize(found);
  count_rows(state);
}

void sum_column(benchmark::State& state) {
  auto column = rows().column<int32_t>(0);
  for (auto _ : state) {
    uint32_t sum = 0;
    for (int32_t value : column) sum += static_cast<uint32_t>(value);
    benchmark::DoNotOptimize(sum);
  }
  count_rows(state);
}
BENCHMARK(sum_column)->Unit(benchmark::kMillisecond);

void plan_terms(benchmark::State& state, const char* term, const char* separator, const char* end) {
  std::string text = term + std::to_string(0);
  for (int i = 1; i < state.range(0); ++i) text += separator + std::to_string(i);
  text += end;
  Planner planner(rows().schema);
  for (auto _ : state) benchmark::DoNotOptimize(*planner.bind(*planner.parse_filter(text, TrailingText::Refuse)));
}

#define CONDITION(name, text) BENCHMARK_CAPTURE(select_rows, name, text)->Unit(benchmark::kMillisecond)
CONDITION(int32, "a = 5");
CONDITION(int64, "b > 5");
CONDITION(float32, "f < 0.5");
CONDITION(both, "a < 500 AND f < 0.5");
CONDITION(between, "a BETWEEN 10 AND 20");
CONDITION(few, "a IN (1, 2, 3)");
CONDITION(many, "a IN (1, 2, 3, 4, 5, 6, 7, 8, 9, 10, 11, 12)");
CONDITION(text, "s = 'abc'");
CONDITION(like, "s LIKE '%abc%'");
CONDITION(cheap_first, "s LIKE '%abc%' AND a = 5");
CONDITION(regex, "regexp_like(s, 'ab+c')");
CONDITION(dictionary, "k = 'abc'");
CONDITION(dictionary_like, "k LIKE '%abc%'");
CONDITION(sum, "a + 1 > b");
BENCHMARK_CAPTURE(plan_terms, any, "a = ", " OR a = ", "")->Arg(1'000)->Arg(100'000)->Unit(benchmark::kMillisecond);
BENCHMARK_CAPTURE(plan_terms, in, "a IN (", ", ", ")")->Arg(1'000)->Arg(100'000)->Unit(benchmark::kMillisecond);

}  // namespace
}  // namespace tamber
