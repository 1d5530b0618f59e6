#include "tamber/read/find.h"

#include <fmt/ranges.h>
#include <gtest/gtest.h>

#include <cmath>
#include <functional>
#include <map>
#include <random>

#include "platform/arrow/text.h"
#include "tamber-core/projection.h"
#include "tamber/commit/commit.h"
#include "tamber/read/scanner.h"
#include "tamber/write/compact.h"
#include "tamber/write/delete.h"
#include "tamber/write/index.h"
#include "tamber/write/insert.h"
#include "tamber/write/update.h"

namespace tamber {
namespace {

// A row as the table should have it.
struct Row {
  int64_t id;
  std::optional<int64_t> i, plain, x;
  std::optional<double> f;
  std::optional<std::string> s;
  std::optional<bool> b;
  std::optional<std::vector<std::optional<std::string>>> tags;
};

// SQL, and what it should say of a row: nothing for null.
struct Condition {
  std::string text;
  std::function<std::optional<bool>(const Row&)> of;
};

// NaN equals itself and is the greatest number.
template <class T>
int order(const T& left, const T& right) {
  if constexpr (std::is_same_v<T, double>)
    if (std::isnan(left) || std::isnan(right)) return std::isnan(left) - std::isnan(right);
  return left < right ? -1 : right < left;
}

struct Random {
  std::mt19937 generator;
  int64_t next_id = 0;

  uint32_t below(uint32_t bound) { return generator() % bound; }
  template <class T>
  T pick(std::initializer_list<T> values) {
    return values.begin()[below(values.size())];
  }
  std::string pick(std::initializer_list<std::string> texts) { return texts.begin()[below(texts.size())]; }
  int64_t number() { return static_cast<int64_t>(below(12)) - 2; }
  double real() { return pick({-0.0, 0.0, 1.5, -3.25, 7.0, std::nan(""), -std::nan(""), HUGE_VAL, -HUGE_VAL}); }

  Row row() {
    auto or_null = [&]<class T>(T value) { return below(6) ? std::optional(std::move(value)) : std::nullopt; };
    std::vector<std::optional<std::string>> tags;
    while (below(3)) tags.push_back(or_null(pick({"a", "b", "c"})));
    return {next_id++,
            or_null(number()),
            or_null(number()),
            or_null(number()),
            or_null(real()),
            or_null(pick({"a", "b", ""})),
            or_null(below(2) == 0),
            or_null(std::move(tags))};
  }

  // A column compared with something of its type, in all the ways there are.
  template <class T>
  Condition comparison(std::string column, std::function<std::optional<T>(const Row&)> value,
                       std::function<std::pair<std::string, T>()> any) {
    using Test = bool (*)(int);
    auto [sign, test] = pick<std::pair<std::string, Test>>({{"=", [](int order) { return order == 0; }},
                                                            {"<>", [](int order) { return order != 0; }},
                                                            {"<", [](int order) { return order < 0; }},
                                                            {"<=", [](int order) { return order <= 0; }},
                                                            {">", [](int order) { return order > 0; }},
                                                            {">=", [](int order) { return order >= 0; }}});
    bool inverted = below(2);
    std::string no = inverted ? " NOT " : " ";
    auto [text, one] = any();
    auto [other_text, other] = any();
    switch (below(6)) {
      case 0:
        return {column + (inverted ? " IS NOT NULL" : " IS NULL"),
                [=](const Row& row) { return value(row).has_value() == inverted; }};
      case 1: {
        bool with_null = below(3) == 0;
        return {fmt::format("{}{}IN ({}, {}{})", column, no, text, other_text, with_null ? ", NULL" : ""),
                [=](const Row& row) -> std::optional<bool> {
                  auto has = value(row);
                  if (!has) return std::nullopt;
                  if (order(*has, one) == 0 || order(*has, other) == 0) return !inverted;
                  return with_null ? std::nullopt : std::optional(inverted);
                }};
      }
      case 2:
        return {fmt::format("{}{}BETWEEN {} AND {}", column, no, text, other_text), [=](const Row& row) {
                  return value(row).transform(
                      [&](const T& has) { return (order(has, one) >= 0 && order(has, other) <= 0) != inverted; });
                }};
      case 3:
        return {fmt::format("{} {} {}", text, sign, column), [=](const Row& row) {
                  return value(row).transform([&](const T& has) { return test(order(one, has)); });
                }};
      default:
        return {fmt::format("{} {} {}", column, sign, text), [=](const Row& row) {
                  return value(row).transform([&](const T& has) { return test(order(has, one)); });
                }};
    }
  }

  // Both bounds of one column, which an index answers together.
  Condition range() {
    int64_t low = number(), high = number();
    bool with_low = below(2), with_high = below(2);
    return {fmt::format("(i {} {} AND i {} {})", with_low ? ">=" : ">", low, with_high ? "<=" : "<", high),
            [=](const Row& row) {
              return row.i.transform([&](int64_t i) {
                return (i > low || (with_low && i == low)) && (i < high || (with_high && i == high));
              });
            }};
  }

  Condition leaf() {
    auto integer = [&](std::string column, auto member) {
      return comparison<int64_t>(
          column, [=](const Row& row) { return row.*member; },
          [&] {
            int64_t value = number();
            return std::pair(std::to_string(value), value);
          });
    };
    switch (below(12)) {
      case 0: return range();
      case 1:
      case 10: return integer("i", &Row::i);
      case 2: return integer("p.x", &Row::x);
      case 3: return integer("plain", &Row::plain);
      case 4:
      case 5:
        return comparison<double>(
            "f", [](const Row& row) { return row.f; },
            [&] {
              double value = real();
              return std::pair(
                  std::isfinite(value) ? fmt::format("{:.2f}", value) : fmt::format("CAST('{}' AS DOUBLE)", value),
                  value);
            });
      case 6:
        return comparison<std::string>(
            "s", [](const Row& row) { return row.s; },
            [&] {
              std::string value = pick({"a", "b", "", "aa"});
              return std::pair("'" + value + "'", value);
            });
      case 7: return {"b", [](const Row& row) { return row.b; }};
      case 8:
        return {"i < plain", [](const Row& row) -> std::optional<bool> {
                  return row.i && row.plain ? std::optional(*row.i < *row.plain) : std::nullopt;
                }};
      case 9: {
        bool inverted = below(2);
        return {fmt::format("tags IS {}NULL", inverted ? "NOT " : ""),
                [=](const Row& row) { return row.tags.has_value() == inverted; }};
      }
      default: {
        bool all = below(2);
        std::vector<std::string> wanted = {pick({"a", "b"}), pick({"a", "c"})};
        return {fmt::format("array_has_{}(tags, ['{}', '{}'])", all ? "all" : "any", wanted[0], wanted[1]),
                [=](const Row& row) {
                  return row.tags.transform([&](auto& tags) {
                    auto has = [&](const std::string& label) { return std::ranges::count(tags, label) > 0; };
                    return all ? std::ranges::all_of(wanted, has) : std::ranges::any_of(wanted, has);
                  });
                }};
      }
    }
  }

  Condition condition(int depth) {
    if (depth == 0 || below(4) == 0) return leaf();
    Condition left = condition(depth - 1);
    if (below(4) == 0)
      return {"NOT (" + left.text + ")",
              [left](const Row& row) { return left.of(row).transform(std::logical_not<bool>()); }};
    if (below(6) == 0) {
      bool wanted = below(2), inverted = below(2);
      return {fmt::format("({}) IS {}{}", left.text, inverted ? "NOT " : "", wanted ? "TRUE" : "FALSE"),
              [=](const Row& row) { return (left.of(row) == wanted) != inverted; }};
    }
    Condition right = condition(depth - 1);
    bool decisive = below(2);  // of which one is enough
    return {fmt::format("({} {} {})", left.text, decisive ? "OR" : "AND", right.text),
            [=](const Row& row) -> std::optional<bool> {
              auto first = left.of(row), second = right.of(row);
              if (first == decisive || second == decisive) return decisive;
              return first && second ? std::optional(!decisive) : std::nullopt;
            }};
  }
};

ArrowSchemaPtr columns(bool large_lists) {
  return schema({field("id", int64()), field("i", int64()), field("f", float64()), field("s", utf8()),
                 field("b", boolean()), field("plain", int32()), field("p", struct_type({field("x", int32())})),
                 field("tags", large_lists ? large_list(item_field(utf8())) : list(item_field(utf8())))});
}

// A table, and the rows that it should have.
struct Model {
  bool stable_row_ids = false;
  bool large_lists = false;
  std::optional<Dataset> table;
  std::map<int64_t, Row> rows;

  void add(Random& random) {
    std::string text;
    std::vector<double> floats;
    auto json = [](const auto& value) { return value ? fmt::format("{}", *value) : "null"; };
    auto quoted = [](const std::optional<std::string>& value) { return value ? '"' + *value + '"' : "null"; };
    for (int i = 0; i < 80; ++i) {
      Row row = random.row();
      std::vector<std::string> tags;
      if (row.tags) std::ranges::transform(*row.tags, std::back_inserter(tags), quoted);
      text += fmt::format(R"({}{{"id":{},"i":{},"f":{},"s":{},"b":{},"plain":{},"p":{{"x":{}}},"tags":{}}})",
                          i ? "," : "[", row.id, json(row.i), row.f ? "0" : "null", quoted(row.s), json(row.b),
                          json(row.plain), json(row.x), row.tags ? fmt::format("[{}]", fmt::join(tags, ",")) : "null");
      floats.push_back(row.f.value_or(0));  // JSON has no NaN
      rows.emplace(row.id, std::move(row));
    }
    RecordBatch batch = parse_batch(columns(large_lists), text + "]").value();
    batch.columns[2] = make_fixed(float64(), std::move(floats), batch.columns[2]->validity);
    auto stream = stream_of(batch.schema, {batch});
    table = (table ? insert(*table, *stream, {.mode = WriteMode::Append})
                   : insert("memory:///table", *stream, {.stable_row_ids = stable_row_ids}))
                .value();
  }

  // Two records of one index, each for some fragments; the files of both have more than these.
  void split_index(Random& random) {
    const std::vector<IndexMetadata>& records = *table->indices();
    if (records.empty()) return;
    IndexMetadata first = records[random.below(records.size())];
    const IndexKind* kind = kind_of(*table, first);
    if (!kind) return;  // what compactions leave behind
    std::string column = table->schema()->field(first.fields[0])->name;
    if (column == "x") column = "p.x";
    table = create_index(*table, {.column = column, .kind = kind->name, .name = "second"}).value();
    IndexMetadata second = table->indices()->back();
    std::vector<IndexMetadata> old = {first, second};
    second.name = first.name;
    for (const Fragment& fragment : *table->manifest()->fragments)
      (random.below(2) ? first : second).fragment_bitmap->remove(static_cast<uint32_t>(fragment.id));
    *second.fragment_bitmap -= *first.fragment_bitmap;
    table = commit(*table, {table->version(), op::CreateIndex{{first, second}, old}}).value();
  }

  // As old writers left them: without a word on what kind they are.
  void forget_kinds() {
    std::vector<IndexMetadata> records = *table->indices();
    for (IndexMetadata& record : records)
      if (record.name != kFragmentReuseIndex) record.details.reset();
    table = commit(*table, {table->version(), op::CreateIndex{records, *table->indices()}}).value();
  }

  void change(Random& random) {
    Condition where = random.condition(1);
    switch (random.below(11)) {
      case 0: return add(random);
      case 1:
        table = delete_rows(*table, "(" + where.text + ") AND plain > 3").value();
        std::erase_if(rows, [&](auto& row) { return row.second.plain > 3 && where.of(row.second) == true; });
        return;
      case 2:
        table =
            update_rows(*table, where.text, std::vector<std::pair<std::string, std::string>>{{"i", "i + 1"}})->dataset;
        for (auto& [id, row] : rows)
          if (row.i && where.of(row) == true) ++*row.i;
        return;
      case 3: return split_index(random);
      case 4: {
        const char* kind = large_lists || random.below(3) ? "LabelList" : "Inverted";
        table = create_index(*table, {.column = "tags", .kind = kind, .replace = true}).value();
        return;
      }
      case 5: table = optimize_indices(*table).value(); return;
      case 10: return forget_kinds();
      case 6: {
        CompactionOptions options{.target_rows_per_fragment = 100 + random.below(300),
                                  .materialize_deletions_threshold = 0.01f,
                                  .defer_index_remap = !stable_row_ids && random.below(2) == 0};
        table = compact_files(*table, options).value().dataset;
        return;
      }
      default:
        std::string column = random.pick({"i", "f", "s", "p.x"});
        table = create_index(*table, {.column = column, .kind = random.below(2) ? "BTree" : "Bitmap", .replace = true})
                    .value();
    }
  }
};

struct Selected {
  std::vector<uint64_t> rows;  // addresses
  std::vector<int64_t> ids;
};

Selected scan(const Dataset& table, const ExpressionPtr& filter) {
  Scanner scanner{table, std::vector<std::string>{"id"}};
  scanner.with_row_address = true;
  scanner.filter = filter;
  Selected selected;
  auto stream = scanner.stream().value();
  auto batches = collect(*stream).value();
  for (auto& batch : batches) {
    auto ids = batch.column<int64_t>(0);
    auto rows = batch.column<uint64_t>(1);
    selected.ids.insert(selected.ids.end(), ids.begin(), ids.end());
    selected.rows.insert(selected.rows.end(), rows.begin(), rows.end());
  }
  return selected;
}

// A filter selects the rows for which it is true, with indexes as without, whatever happened to the table after they
// were built. With --gtest_shuffle and --gtest_repeat each turn has other tables.
TEST(FindRows, AgreesWithALookAtEveryRow) {
  Random random{std::mt19937(11 + testing::UnitTest::GetInstance()->random_seed())};
  int useful = 0;
  for (int round = 0; round < 10; ++round) {
    Model model{.stable_row_ids = round % 2 == 1, .large_lists = round % 3 == 0};
    model.add(random);
    for (int step = 0; step < 12; ++step) model.change(random);
    const Dataset& table = *model.table;
    Dataset plain = table;
    for (auto& index : *table.indices())
      if (std::ranges::count(*plain.indices(), index.name, &IndexMetadata::name))
        plain = drop_index(plain, index.name).value();

    for (int i = 0; i < 40; ++i) {
      Condition condition = random.condition(3);
      SCOPED_TRACE(condition.text);
      auto filter = Planner(table.schema()->to_arrow()).parse_filter(condition.text, TrailingText::Refuse);
      ASSERT_TRUE(filter) << filter.error().display();
      Selected expected = scan(plain, *filter), selected = scan(table, *filter);
      EXPECT_EQ(selected.rows, expected.rows);
      std::vector<int64_t> ids;
      for (auto& [id, row] : model.rows)
        if (condition.of(row) == true) ids.push_back(id);
      std::ranges::sort(selected.ids);
      EXPECT_EQ(selected.ids, ids);

      auto found = find_rows(table, simplify(*filter, *table.schema()->to_arrow()).value(), UINT64_MAX, {});
      if (!found) continue;
      ++useful;
      for (uint64_t row : expected.rows) EXPECT_TRUE(found->rows.contains(row));
      RowIdTreeMap exact = found->rows;
      exact.retain_fragments(found->exact.to_vector());
      for (uint64_t row : expected.rows) exact.remove(row);
      EXPECT_TRUE(exact.empty());
    }
  }
  EXPECT_GT(useful, 30);
}

TEST(FindRows, SaysWhatItTook) {
  Random random{std::mt19937(1)};
  Model model;
  model.add(random);
  Dataset table = create_index(*model.table, {.column = "i"}).value();
  table = create_index(table, {.column = "s", .kind = "Bitmap"}).value();
  auto counted = [&](std::string_view filter) {
    TaskContext context{.counters = std::make_shared<Counters>()};
    auto condition = Planner(table.schema()->to_arrow()).parse_filter(filter, TrailingText::Refuse).value();
    EXPECT_TRUE(find_rows(table, simplify(condition, *table.schema()->to_arrow()).value(), UINT64_MAX, context));
    std::string text;
    for (auto& [name, value] : context.counters->values()) text += fmt::format("{}={} ", name, value);
    return text;
  };
  EXPECT_EQ(counted("i = 3"), "index_comparisons=80 indices_loaded=1 parts_loaded=1 ");
  EXPECT_EQ(counted("i = 4"), "index_comparisons=80 ");
  EXPECT_EQ(counted("s IN ('a', 'b')"), "index_comparisons=2 indices_loaded=1 ");
}

// Row ids and addresses need no index.
TEST(FindRows, KnowsTheRowsThatAConditionNames) {
  Random random{std::mt19937(1)};
  Model model;
  model.add(random);
  model.add(random);
  Dataset table = delete_rows(*model.table, "_rowid = 4").value();
  const uint64_t second = uint64_t(1) << 32;
  struct Case {
    std::string filter;
    std::optional<uint64_t> listed;
    std::vector<uint64_t> rows;
  } cases[] = {
      {"_rowid = 5", 1, {5}},
      {fmt::format("_rowid IN ({}, 3, 4, 99, 3)", second + 7), 4, {3, second + 7}},
      {"_rowaddr = 5 OR _rowid = 6", 2, {5, 6}},
      {"_rowaddr IN (5, 6) AND _rowid <> 5", 2, {6}},
      {"NOT (_rowid <> 5)", 1, {5}},
      {fmt::format("_rowid <> 5 AND _rowid < 7 AND _rowid > 2"), std::nullopt, {3, 6}},
  };
  for (const Case& one : cases) {
    auto columns = table.schema()->to_arrow()->fields;
    columns.insert(columns.end(), {row_id_field(), row_address_field()});
    Planner planner(schema(std::move(columns)));
    auto filter = planner.optimize(planner.parse_filter(one.filter, TrailingText::Refuse).value()).value();
    auto found = find_rows(table, filter, 0, {});
    EXPECT_EQ(found ? found->rows.size() : std::nullopt, one.listed) << one.filter;
    EXPECT_EQ(scan(table, filter).rows, one.rows) << one.filter;
  }
}

}  // namespace
}  // namespace tamber
