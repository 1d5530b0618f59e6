// Tables whose rows keep their ids, beside others that hold the same rows.

#include <fmt/format.h>
#include <gtest/gtest.h>

#include <random>

#include "platform/arrow/text.h"
#include "tamber-core/projection.h"
#include "tamber/commit/cleanup.h"
#include "tamber/commit/commit.h"
#include "tamber/read/scanner.h"
#include "tamber/write/compact.h"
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

// What may happen to a table, the same for each that it is made on.
struct Changes {
  std::mt19937 random;
  int32_t next_key = 0;

  using Change = std::function<Result<Dataset>(const Dataset&)>;
  struct Next {
    Change make;
    bool rows_anew = false;  // rows may be written anew, and get new ids
  };

  // So many new rows, and others in place of some that there may be.
  RecordBatch rows(int added, int replaced = 0) {
    std::vector<int32_t> keys(added);
    std::ranges::generate(keys, [&] { return next_key++; });
    for (int i = 0; i < replaced; ++i)
      if (auto key = static_cast<int32_t>(random() % next_key); !std::ranges::count(keys, key)) keys.push_back(key);
    return parse_batch(columns(), rows_text(random, keys)).value();
  }

  Next next() {
    std::string where = fmt::format("n = {} AND key % 3 = {}", random() % 10, random() % 3);
    auto add = [&](WriteMode mode) -> Change {
      return [=, batch = rows(30)](const Dataset& table) {
        return insert(table, *stream_of(columns(), {batch}), {.mode = mode, .limits = {.max_rows = 25}});
      };
    };
    auto merge = [](RecordBatch batch) -> Change {
      return [=](const Dataset& table) -> Result<Dataset> {
        return TRY(merge_insert(table, batch, {.on = {"key"}, .update = true})).dataset;
      };
    };
    switch (random() % 19) {
      case 0:
      case 1: return {add(WriteMode::Append)};
      case 2: return {random() % 4 ? add(WriteMode::Append) : add(WriteMode::Overwrite), true};
      case 3: return {[=](const Dataset& table) { return delete_rows(table, where); }};
      case 4:
        // By what users see: an id each.
        return {[key = random() % next_key](const Dataset& table) -> Result<Dataset> {
          auto found = rows_of({.dataset = table, .filter = fmt::format("key = {}", key)});
          return delete_rows(table, found.empty() ? "false" : fmt::format("_rowid = {}", found[0].id));
        }};
      case 5:
        return {[=](const Dataset& table) -> Result<Dataset> {
                  std::pair<std::string, std::string> change{"n", "(n + 1) % 10"};
                  return TRY(update_rows(table, where, {&change, 1})).dataset;
                },
                true};
      case 6: return {merge(rows(5, 20)), true};
      case 7: return {merge(rows(2, 20).project(std::vector<size_t>{0, 1}))};
      case 8:
        return {[pick = random()](const Dataset& table) -> Result<Dataset> {
                  auto versions = TRY(table.versions());
                  return commit(table, {table.version(), op::Restore{versions[pick % versions.size()].version}});
                },
                true};
      case 9:
      case 10:
      case 11:
        return {[](const Dataset& table) -> Result<Dataset> {
          return TRY(compact_files(table, {.target_rows_per_fragment = 50})).dataset;
        }};
      case 12: return {[](const Dataset& table) { return optimize_indices(table); }};
      case 13:
        return {[](const Dataset& table) -> Result<Dataset> {
          TRY(cleanup_old_versions(table, {.older_than = std::chrono::seconds(0), .delete_unverified = true}));
          return table;
        }};
      default: {
        VectorParams flat{.distance = DistanceType::L2, .codes = VectorParams::Codes::Flat, .partitions = 3};
        IndexRequest kinds[] = {{.column = "key"},
                                {.column = "n", .kind = "Bitmap"},
                                {.column = "text", .kind = "Inverted"},
                                {.column = "text", .kind = "NGram", .name = "grams"},
                                {.column = "vector", .kind = "Vector", .params = flat}};
        IndexRequest request = kinds[random() % 5];
        request.replace = true;
        return {[=](const Dataset& table) { return create_index(table, request); }};
      }
    }
  }
};

// Ids change no answer but the column that shows them, and that one tells every row from all others that ever were.
TEST(StableRowIds, ChangeNothingElse) {
  for (uint32_t round = 0; round < 3; ++round) {
    Changes changes{std::mt19937(round)};
    RecordBatch first = changes.rows(60);
    auto create = [&](bool stable) {
      return insert("memory:///" + make_uuid_text(), *stream_of(columns(), {first}),
                    {.limits = {.max_rows = 40}, .v2_manifest_paths = true, .stable_row_ids = stable})
          .value();
    };
    Dataset plain = create(false), table = create(true);
    std::map<int32_t, Row> known;
    std::map<uint64_t, int32_t> owners;  // of all ids
    // Beside the row of versions, with rows whose ids and fragments have the numbers of others there.
    std::optional<Dataset> detached;
    std::vector<std::string> detached_rows;
    auto read_detached = [&] {
      Scanner scanner{table.checkout(detached->version()).value()};
      scanner.with_row_id = true;
      return answer(scanner);
    };
    for (int step = 0; step < 16; ++step) {
      SCOPED_TRACE(fmt::format("round {} step {}", round, step));
      auto change = changes.next();
      for (Dataset* one : {&plain, &table}) {
        auto changed = change.make(*one);
        ASSERT_TRUE(changed) << changed.error().display();
        *one = *std::move(changed);
      }

      std::map<int32_t, Row> now;
      for (Row row : rows_of({table})) {
        EXPECT_EQ(owners.emplace(row.id, row.key).first->second, row.key);
        auto before = known.find(row.key);
        EXPECT_TRUE(before == known.end() || before->second.id == row.id || change.rows_anew);
        EXPECT_TRUE(now.emplace(row.key, row).second);
      }
      known = std::move(now);

      auto asked = questions(plain, changes.random), same = questions(table, changes.random);
      for (size_t i = 0; i < asked.size(); ++i) {
        SCOPED_TRACE(fmt::format("question {}", i));
        asked[i].with_row_address = same[i].with_row_address = true;
        EXPECT_EQ(answer(asked[i]), answer(same[i]));
        for (Row row : rows_of(same[i])) EXPECT_EQ(row.id, known.at(row.key).id);
      }
      if (detached) {
        EXPECT_EQ(read_detached(), detached_rows);
      }
      if (step % 5 == 1) {
        auto rows = write_fragments(*table.store(), table.base(), *table.schema(),
                                    *stream_of(columns(), {changes.rows(10)}), FileVersion::V2_0);
        detached = commit_detached(table, {table.version(), op::Append{std::move(rows).value()}}).value();
        detached_rows = read_detached();
        EXPECT_EQ(detached_rows.size(), known.size() + 10);
      }
      for (auto [key, row] : known) {
        if (changes.random() % 20) continue;
        auto found = rows_of({.dataset = table, .filter = fmt::format("_rowid = {}", row.id)});
        ASSERT_EQ(found.size(), 1u);
        EXPECT_EQ(found[0].key, key);
      }
    }
  }
}

}  // namespace
}  // namespace tamber
