#include "tamber/read/find.h"

#include <fmt/format.h>
#include <gtest/gtest.h>

#include <random>

#include "platform/arrow/text.h"
#include "tamber-core/projection.h"
#include "tamber/read/scanner.h"
#include "tamber/write/delete.h"
#include "tamber/write/index.h"
#include "tamber/write/insert.h"
#include "tamber/write/update.h"

namespace tamber {
namespace {

struct Random {
  std::mt19937 generator;

  uint32_t below(uint32_t bound) { return generator() % bound; }
  std::string pick(std::initializer_list<std::string> texts) { return texts.begin()[below(texts.size())]; }
  std::string number() { return std::to_string(static_cast<int>(below(12)) - 2); }

  // One row as JSON, with nulls and with floats that are hard to order.
  std::string row() {
    auto or_null = [&](std::string text) { return below(6) ? text : "null"; };
    return fmt::format(R"({{"i":{},"f":{},"s":{},"plain":{},"p":{{"x":{}}},"tags":{}}})", or_null(number()),
                       or_null(pick({"-0.0", "0.0", "1.5", "-3.25", "7.0"})),
                       or_null(pick({R"("a")", R"("b")", R"("")"})), or_null(number()), or_null(number()),
                       or_null(pick({"[]", R"(["a"])", R"(["b","a"])", R"(["c",null])"})));
  }

  std::string condition(int depth) {
    if (depth > 0 && below(3)) {
      std::string left = condition(depth - 1), right = condition(depth - 1);
      if (below(4) == 0) return "NOT (" + left + ")";
      return "(" + left + pick({" AND ", " OR "}) + right + ")";
    }
    std::string column = pick({"i", "i", "f", "plain", "p.x"}),
                op = pick({" = ", " <> ", " < ", " <= ", " > ", " >= "});
    switch (below(10)) {
      case 0: return column + pick({" IS NULL", " IS NOT NULL"});
      case 1:
        return fmt::format("{}{}IN ({}, {}, {})", column, pick({" ", " NOT "}), number(), number(),
                           pick({"NULL", "3", "7", "5"}));
      case 2: return fmt::format("{}{}BETWEEN {} AND {}", column, pick({" ", " NOT "}), number(), number());
      case 3: return "s" + op + pick({"'a'", "'b'", "''", "NULL"});
      case 4:
        return fmt::format("{}(tags, ['{}', '{}'])", pick({"array_has_any", "array_has_all"}), pick({"a", "b"}),
                           pick({"a", "c"}));
      case 5: return fmt::format("({}{}) IS {}", column, op + number(), pick({"TRUE", "FALSE", "NOT TRUE"}));
      case 6: return "f" + op + pick({"CAST('NaN' AS DOUBLE)", "0.0", "-0.0", "1.5"});
      default: return column + op + number();
    }
  }
};

const ArrowSchemaPtr& columns() {
  static const ArrowSchemaPtr columns =
      schema({field("i", int64()), field("f", float64()), field("s", utf8()), field("plain", int32()),
              field("p", struct_type({field("x", int32())})), field("tags", list(item_field(utf8())))});
  return columns;
}

Dataset add_rows(std::optional<Dataset> table, Random& random) {
  std::string rows;
  for (int i = 0; i < 80; ++i) rows += (i ? "," : "[") + random.row();
  RecordBatch batch = parse_batch(columns(), rows + "]").value();
  std::vector<double> floats(batch.column<double>(1).begin(), batch.column<double>(1).end());
  for (double& value : floats)
    if (random.below(8) == 0) value = random.below(2) ? std::nan("") : -std::nan("");
  batch.columns[1] = make_fixed(float64(), std::move(floats), batch.columns[1]->validity);
  auto stream = stream_of(columns(), {batch});
  return (table ? insert(*table, *stream, {.mode = WriteMode::Append}) : insert("memory:///table", *stream, {}))
      .value();
}

std::vector<uint64_t> scan(const Dataset& table, const ExpressionPtr& filter) {
  Scanner scanner{table, std::vector<std::string>()};
  scanner.with_row_address = true;
  scanner.filter = filter;
  std::vector<uint64_t> rows;
  auto stream = scanner.stream().value();
  auto batches = collect(*stream).value();
  for (auto& batch : batches) {
    auto more = batch.column<uint64_t>(0);
    rows.insert(rows.end(), more.begin(), more.end());
  }
  return rows;
}

// A filter selects the same rows with indexes as without, whatever happened to the table after they were built.
TEST(FindRows, AgreesWithALookAtEveryRow) {
  Random random{std::mt19937(11)};
  int useful = 0;
  for (int round = 0; round < 10; ++round) {
    Dataset table = add_rows(std::nullopt, random);
    for (int step = 0; step < 7; ++step) {
      std::string column = random.pick({"i", "f", "s", "p.x"}), where = random.condition(0);
      switch (random.below(6)) {
        case 0: table = add_rows(table, random); break;
        case 1: table = delete_rows(table, where + " AND plain > 3").value(); break;
        case 2:
          table = update_rows(table, where, std::vector<std::pair<std::string, std::string>>{{"i", "i + 1"}})->dataset;
          break;
        case 3: table = create_index(table, {.column = "tags", .kind = "LabelList", .replace = true}).value(); break;
        default:
          table = create_index(table, {.column = column, .kind = random.below(2) ? "BTree" : "Bitmap", .replace = true})
                      .value();
      }
    }
    Dataset plain = table;
    auto indexes = table.indices();
    for (auto& index : *indexes) plain = drop_index(plain, index.name).value();

    for (int i = 0; i < 40; ++i) {
      std::string text = random.condition(2);
      SCOPED_TRACE(text);
      auto filter = Planner(table.schema()->to_arrow()).parse_filter(text, TrailingText::Refuse);
      ASSERT_TRUE(filter) << filter.error().display();
      auto expected = scan(plain, *filter);
      EXPECT_EQ(scan(table, *filter), expected);

      auto found = find_rows(table, simplify(*filter, *table.schema()->to_arrow()).value(), UINT64_MAX, {});
      if (!found) continue;
      ++useful;
      for (uint64_t row : expected) EXPECT_TRUE(found->rows.contains(row));
      RowIdTreeMap exact = found->rows;
      exact.retain_fragments(found->exact.to_vector());
      for (uint64_t row : expected) exact.remove(row);
      EXPECT_TRUE(exact.empty());
    }
  }
  EXPECT_GT(useful, 100);
}

// Row ids and addresses need no index.
TEST(FindRows, KnowsTheRowsThatAConditionNames) {
  Random random{std::mt19937(1)};
  Dataset table = delete_rows(add_rows(add_rows(std::nullopt, random), random), "_rowid = 4").value();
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
    EXPECT_EQ(scan(table, filter), one.rows) << one.filter;
  }
}

}  // namespace
}  // namespace tamber
