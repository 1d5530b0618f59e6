// Tables whose rows keep their ids, beside others that hold the same rows.

#include "tamber/dataset/row_ids.h"

#include <fmt/format.h>
#include <gtest/gtest.h>

#include <random>

#include "platform/arrow/text.h"
#include "tamber-core/projection.h"
#include "tamber/read/scanner.h"
#include "tamber/write/columns.h"
#include "tamber/write/delete.h"
#include "tamber/write/index.h"
#include "tamber/write/insert.h"
#include "tamber/write/merge_insert.h"
#include "tamber/write/update.h"

namespace tamber {
namespace {

const ArrowSchemaPtr& columns() {
  static const ArrowSchemaPtr columns = schema({field("key", int32()), field("n", int32()), field("text", utf8()),
                                                field("vector", fixed_size_list(item_field(float32()), 2))});
  return columns;
}

std::string rows_text(std::mt19937& random, std::span<const int32_t> keys) {
  static constexpr const char* kWords[] = {"red", "green", "apple", "tree", "car"};
  std::string text = "[";
  for (int32_t key : keys)
    text += fmt::format(R"({}{{"key":{},"n":{},"text":"{} {}","vector":[{},{}]}})", text.size() > 1 ? "," : "", key,
                        random() % 10, kWords[random() % 5], kWords[random() % 5], random() % 1000, random() % 1000);
  return text + "]";
}

// Each row as text. Texts that match alike may come in any order.
std::vector<std::string> answer(const Scanner& scanner) {
  auto stream = scanner.stream();
  if (!stream) return {stream.error().display()};
  std::vector<std::string> rows;
  while (auto batch = (*stream)->next().value())
    for (size_t i = 0; i < batch->num_rows; ++i) rows.push_back(to_json(batch->slice(i, 1)));
  if (scanner.text) std::ranges::sort(rows);
  return rows;
}

struct Row {
  int32_t key;
  uint64_t id, address;
};
std::vector<Row> rows_of(Scanner scanner) {
  scanner.columns = {{"key"}};
  scanner.with_row_id = scanner.with_row_address = true;
  auto stream = scanner.stream().value();
  std::vector<Row> rows;
  while (auto batch = stream->next().value()) {
    size_t first = *batch->schema->index_of("key"), id = *batch->schema->index_of(kRowId),
           address = *batch->schema->index_of(kRowAddress);
    for (size_t i = 0; i < batch->num_rows; ++i)
      rows.push_back(
          {batch->column<int32_t>(first)[i], batch->column<uint64_t>(id)[i], batch->column<uint64_t>(address)[i]});
  }
  return rows;
}

// All kinds of reads, by all that may find rows.
std::vector<Scanner> questions(const Dataset& table, std::mt19937 random) {
  std::vector<Scanner> questions;
  auto number = [&] { return static_cast<int>(random() % 10); };
  for (std::string filter :
       {fmt::format("n = {}", number()), fmt::format("n IN ({}, {}) AND key > 20", number(), number()),
        fmt::format("key BETWEEN {} AND 60", number()), std::string("contains(text, 'appl')"),
        std::string("NOT n < 3")})
    questions.push_back({.dataset = table, .filter = filter});
  auto vector = make_fixed(float32(), std::vector<float>{float(random() % 1000), float(random() % 1000)});
  for (bool first : {true, false})
    questions.push_back({.dataset = table,
                         .filter = fmt::format("n > {}", number()),
                         .nearest = NearestQuery{.column = "vector", .vector = vector, .count = 5},
                         .filter_first = first});
  for (const IndexMetadata& index : *table.indices())
    if (index.name == "text_idx")
      questions.push_back({.dataset = table,
                           .filter = fmt::format("n <> {}", number()),
                           .text = FtsQuery{MatchQuery{.column = "text", .terms = "red tree"}},
                           .filter_first = random() % 2 == 0});
  return questions;
}

// Whatever happens to a table, ids change no answer but the column that shows them, and that one tells every row.
TEST(StableRowIds, ChangeNothingElse) {
  std::mt19937 random(7);
  for (int round = 0; round < 5; ++round) {
    int32_t next_key = 0;
    auto new_rows = [&](int count, int known) {
      std::vector<int32_t> keys(count);
      std::ranges::generate(keys, [&] { return next_key++; });
      for (int i = 0; i < known && next_key > 0; ++i) {
        auto key = static_cast<int32_t>(random() % next_key);
        if (std::ranges::find(keys, key) == keys.end()) keys.push_back(key);
      }
      return parse_batch(columns(), rows_text(random, keys)).value();
    };
    RecordBatch first = new_rows(60, 0);
    std::vector<Dataset> tables;
    for (bool stable : {false, true})
      tables.push_back(insert("memory:///" + make_uuid_text(), *stream_of(columns(), {first}),
                              {.limits = {.max_rows = 40}, .stable_row_ids = stable})
                           .value());
    auto both = [&](auto&& change) {
      for (Dataset& table : tables) {
        auto changed = change(table);
        ASSERT_TRUE(changed) << changed.error().display();
        table = *std::move(changed);
      }
    };
    std::map<int32_t, Row> known;
    for (int step = 0; step < 14; ++step) {
      std::string where = fmt::format("n = {} AND key % 3 = {}", random() % 10, random() % 3);
      switch (random() % 9) {
        case 0:
          both([&, rows = new_rows(30, 0)](const Dataset& table) {
            return insert(table, *stream_of(columns(), {rows}),
                          {.mode = WriteMode::Append, .limits = {.max_rows = 25}});
          });
          break;
        case 1: both([&](const Dataset& table) { return delete_rows(table, where); }); break;
        case 2: {
          // By what users see: an id each.
          int32_t key = static_cast<int32_t>(random() % next_key);
          both([&](const Dataset& table) -> Result<Dataset> {
            auto rows = rows_of({.dataset = table, .filter = fmt::format("key = {}", key)});
            return rows.empty() ? table : delete_rows(table, fmt::format("_rowid = {}", rows[0].id));
          });
          break;
        }
        case 3:
          both([&](const Dataset& table) -> Result<Dataset> {
            std::pair<std::string, std::string> change{"n", "(n + 1) % 10"};
            return TRY(update_rows(table, where, {&change, 1})).dataset;
          });
          break;
        case 4:
          both([&, rows = new_rows(5, 20)](const Dataset& table) -> Result<Dataset> {
            return TRY(merge_insert(table, columns(), {rows}, {.on = {"key"}, .update = true})).dataset;
          });
          break;
        case 5:
          both([&, rows = new_rows(2, 20).project(std::vector<size_t>{0, 1})](const Dataset& table) -> Result<Dataset> {
            return TRY(merge_insert(table, rows.schema, {rows}, {.on = {"key"}, .update = true})).dataset;
          });
          break;
        default: {
          VectorParams flat{.distance = DistanceType::L2, .codes = VectorParams::Codes::Flat, .partitions = 3};
          IndexRequest kinds[] = {{.column = "key"},
                                  {.column = "n", .kind = "Bitmap"},
                                  {.column = "text", .kind = "Inverted"},
                                  {.column = "text", .kind = "NGram", .name = "grams"},
                                  {.column = "vector", .kind = "Vector", .params = flat}};
          IndexRequest request = kinds[random() % 5];
          request.replace = true;
          both([&](const Dataset& table) { return create_index(table, request); });
        }
      }
      auto plain = questions(tables[0], random), stable = questions(tables[1], random);
      random.discard(50);
      ASSERT_EQ(plain.size(), stable.size());
      for (size_t i = 0; i < plain.size(); ++i) {
        SCOPED_TRACE(fmt::format("round {} step {} question {}", round, step, i));
        plain[i].with_row_address = stable[i].with_row_address = true;
        EXPECT_EQ(answer(plain[i]), answer(stable[i]));
      }

      std::map<int32_t, Row> now;
      std::set<uint64_t> ids;
      for (Row row : rows_of({tables[1]})) {
        now[row.key] = row;
        EXPECT_TRUE(ids.insert(row.id).second);
        auto before = known.find(row.key);
        if (before == known.end()) continue;
        EXPECT_EQ(before->second.address == row.address, before->second.id == row.id);
      }
      known = std::move(now);
      for (const Scanner& scanner : stable)
        for (Row row : rows_of(scanner)) EXPECT_EQ(row.id, known.at(row.key).id);
      auto some = std::next(known.begin(), static_cast<ptrdiff_t>(random() % known.size()))->second;
      auto found = rows_of({.dataset = tables[1], .filter = fmt::format("_rowid = {}", some.id)});
      ASSERT_EQ(found.size(), 1u);
      EXPECT_EQ(found[0].key, some.key);
    }
  }
}

}  // namespace
}  // namespace tamber
