// What two writers that read the same version leave: the work of both, or an error and the work of the first.
#include <fmt/format.h>
#include <gtest/gtest.h>

#include <map>
#include <random>
#include <set>

#include "platform/arrow/compute.h"
#include "platform/arrow/text.h"
#include "platform/store/testing.h"
#include "tamber-table/paths.h"
#include "tamber-table/testing.h"
#include "tamber-table/transaction.h"
#include "tamber/commit/commit.h"
#include "tamber/commit/retry.h"
#include "tamber/dataset/fragment.h"
#include "tamber/read/scanner.h"
#include "tamber/write/columns.h"
#include "tamber/write/compact.h"
#include "tamber/write/delete.h"
#include "tamber/write/index.h"
#include "tamber/write/insert.h"
#include "tamber/write/merge_insert.h"
#include "tamber/write/update.h"

namespace tamber {
namespace {

// Somebody may come just before a version is published.
class MeetingStore final : public ForwardingStore {
 public:
  std::function<void()> meet;
  int publications = 0;  // before that

  MeetingStore() { shape = {.at_once = 4}; }
  Result<std::string> put(const StorePath& path, const Buffer& bytes, IfExists if_exists) override {
    if (path.parent().name() == "_versions" && meet && publications-- == 0) std::exchange(meet, nullptr)();
    return ForwardingStore::put(path, bytes, if_exists);
  }
};

using Values = std::vector<std::pair<std::string, std::string>>;
using Cells = std::map<std::string, std::optional<int64_t>>;
using Table = std::map<int64_t, Cells>;  // by id
using Write = std::function<Result<Dataset>(const Dataset&)>;

Table rows_of(const Scanner& scanner) {
  auto stream = scanner.stream().value();
  Table rows;
  auto batches = collect(*stream).value();
  for (auto& batch : batches) {
    for (auto& column : batch.columns) column = cast(column, int64()).value();  // some are texts
    for (size_t i = 0; i < batch.num_rows; ++i) {
      Cells row;
      for (size_t c = 0; c < batch.columns.size(); ++c) {
        auto& value = row[batch.schema->fields[c]->name];
        if (batch.columns[c]->is_valid(i)) value = batch.column<int64_t>(c)[i];
      }
      int64_t id = *row["id"];
      EXPECT_TRUE(rows.emplace(id, std::move(row)).second) << "id twice: " << id;
    }
  }
  return rows;
}

// What rows are called that keep their ids.
std::map<int64_t, uint64_t> row_ids_of(const Dataset& dataset) {
  Scanner scanner{.dataset = dataset, .columns = {{"id"}}};
  scanner.with_row_id = true;
  auto stream = scanner.stream().value();
  std::map<int64_t, uint64_t> ids;
  auto batches = collect(*stream).value();
  for (auto& batch : batches)
    for (size_t i = 0; i < batch.num_rows; ++i) ids[batch.column<int64_t>(0)[i]] = batch.column<uint64_t>(1)[i];
  return ids;
}

// What both writes make of it together, or nothing when they changed the same row.
std::optional<Table> joined(const Table& before, const Table& first, const Table& second, const ArrowSchema& columns) {
  auto changed = [](const Cells& old, const Cells& now) {
    return std::ranges::any_of(
        old, [&](auto& cell) { return now.contains(cell.first) && now.at(cell.first) != cell.second; });
  };
  std::set<int64_t> ids;
  for (auto* one : {&before, &first, &second})
    for (auto& [id, row] : *one) ids.insert(id);
  Table result;
  for (int64_t id : ids) {
    auto find = [&](const Table& table) {
      auto at = table.find(id);
      return at == table.end() ? nullptr : &at->second;
    };
    const Cells *old = find(before), *a = find(first), *b = find(second);
    bool by_a = old ? !a || changed(*old, *a) : a != nullptr, by_b = old ? !b || changed(*old, *b) : b != nullptr;
    if (by_a && by_b) return std::nullopt;
    const Cells* wins = by_a ? a : b;
    const Cells* other = by_a ? b : a;
    if (!wins) continue;
    Cells& row = result[id];
    for (auto& field : columns.fields) {
      auto& value = row[field->name];
      if (wins->contains(field->name))
        value = wins->at(field->name);
      else if (other && other->contains(field->name))
        value = other->at(field->name);
    }
  }
  return result;
}

TEST(Writes, OfTwoWhoReadTheSameVersionLoseNothing) {
  std::map<std::string, int> outcomes;
  for (int round = 0; round < 450 && !testing::Test::HasFailure(); ++round) {
    std::mt19937 random(round + 1000 * testing::UnitTest::GetInstance()->random_seed());
    auto below = [&](int64_t n) { return static_cast<int64_t>(random() % n); };
    auto columns = schema({field("id", int64(), false), field("n", int64()), field("m", int64()),
                           field("text", dictionary(int32(), utf8()))});
    FileVersion version = below(3) ? FileVersion::V2_0 : FileVersion::Legacy;
    // A column in no file, so that its field id is free again when it is dropped.
    bool has_empty = version == FileVersion::V2_0 && below(2);
    auto batch = [&](std::vector<int64_t> ids, int64_t value, ArrowSchemaPtr some) {
      std::string json;
      for (int64_t id : ids)
        json += fmt::format(R"({}{{"id":{},"n":{},"m":{},"text":"{}"}})", json.empty() ? "" : ",", id, id % 5 + value,
                            id % 3 + value, id % 4 + value);
      return parse_batch(some, "[" + json + "]").value();
    };
    std::vector<int64_t> ids;
    for (int64_t id = 0; id < 24; ++id) ids.push_back(id);
    // In a file with a text index and so many rows, a merge copies the one that changes.
    const bool large = below(3) == 0;
    for (int64_t id = 1000; large && id < 1050; ++id) ids.push_back(id);
    bool stable_row_ids = below(3) == 0;
    auto client = std::make_shared<MeetingStore>();
    auto make_table = [&](std::shared_ptr<StoreClient> client) {
      auto place = std::make_shared<const Dataset::Place>(
          "t", StorePath().child("t"), std::make_shared<const ObjectStore>(std::move(client), StoreOptions(), nullptr),
          std::make_shared<Session>(), Cache::disabled());
      Manifest empty = version_of({});
      EXPECT_TRUE(empty.update_flags(stable_row_ids));
      Dataset table = Dataset::load(place, *place->versions.publish(empty, {}, NamingScheme::V2).value()).value();
      table = insert(table, *stream_of(columns, {batch(ids, 0, columns)}),
                     {.mode = WriteMode::Overwrite, .limits = {.max_rows = large ? 100u : 6u}, .version = version})
                  .value();
      return has_empty ? add_columns(table, *schema({field("empty", int64())})).value() : table;
    };
    auto compact = [&]() -> std::pair<std::string, Write> {
      CompactionOptions options{.target_rows_per_fragment = below(2) ? 12u : 24u, .defer_index_remap = below(2) == 0};
      return {"compact", [=](const Dataset& t) -> Result<Dataset> { return TRY(compact_files(t, options)).dataset; }};
    };
    auto write = [&](int64_t value) -> std::pair<std::string, Write> {
      int64_t k = below(4) + 1, r = below(k), next = 100 * value;
      std::string where = fmt::format("id % {} = {}", k, r);
      if (below(2)) where = fmt::format("id >= {} AND id < {}", 6 * r, 6 * r + 6);
      std::vector<int64_t> some{below(24), 24};
      switch (below(19)) {
        case 0:
        case 14:
          return {"add", [=](Dataset t) {
                    Insert rows(batch({next, next + 1}, value, columns), {.mode = WriteMode::Append});
                    return write_to_newest(t, {}, [&](const Dataset& newest) { return rows.into(newest); });
                  }};
        case 1: return {"delete " + where, [=](const Dataset& t) { return delete_rows(t, where); }};
        case 2: return {"delete true", [=](const Dataset& t) { return delete_rows(t, "true"); }};
        case 3:
          return {"update " + where, [=](const Dataset& t) -> Result<Dataset> {
                    return TRY(update_rows(t, where, Values{{"n", fmt::format("n + {}", next)}})).dataset;
                  }};
        case 4:
        case 11:
          return {"merge", [=](const Dataset& t) -> Result<Dataset> {
                    return TRY(merge_insert(t, batch(some, next, columns), {.on = {"id"}, .update = true})).dataset;
                  }};
        case 5:
        case 18: {
          auto part = schema({columns->fields[0], columns->fields[below(2) ? 1 : 3]});
          return {"merge " + part->fields[1]->name, [=](const Dataset& t) -> Result<Dataset> {
                    return TRY(merge_insert(t, batch({some[0]}, next, part),
                                            {.on = {"id"}, .update = true, .insert = false}))
                        .dataset;
                  }};
        }
        case 6:
        case 15: {
          std::string from = below(2) ? "text" : "n * 2";
          return {"grow by " + from, [=](const Dataset& t) {
                    return add_columns(t, Values{{fmt::format("c{}", value), from}});
                  }};
        }
        case 16:
          return {"swap n and m", [=](const Dataset& t) {
                    return alter_columns(t, std::vector<ColumnChange>{{"n", "m"}, {"m", "n"}});
                  }};
        case 17: {
          bool empty = has_empty && below(2);
          return {empty ? "replace empty" : "replace m", [=](const Dataset& t) -> Result<Dataset> {
                    std::string name = empty ? "empty" : "m";
                    return add_columns(TRY(drop_columns(t, {&name, 1})),
                                       Values{{name, empty ? "CAST(NULL AS string)" : "CAST(n AS string)"}});
                  }};
        }
        case 7: return {"drop m", [=](const Dataset& t) { return drop_columns(t, std::vector<std::string>{"m"}); }};
        case 8: return {"index", [=](const Dataset& t) { return create_index(t, {.column = "n", .replace = true}); }};
        case 9: return {"optimize", [=](const Dataset& t) { return optimize_indices(t); }};
        case 12:
          return {"overwrite", [=](const Dataset& t) {
                    return insert(t, *stream_of(columns, {batch({next, next + 1}, value, columns)}),
                                  {.mode = WriteMode::Overwrite});
                  }};
        case 13: return {"restore", [=](const Dataset& t) { return commit(t, {t.version(), op::Restore{2}}); }};
        default: return compact();
      }
    };
    int64_t gone[] = {below(24), below(24)};
    auto make_table_with_history = [&](std::shared_ptr<StoreClient> client = std::make_shared<MeetingStore>()) {
      Dataset table = delete_rows(make_table(std::move(client)), fmt::format("id = {}", gone[0])).value();
      table = create_index(table, {.column = "n", .replace = true}).value();
      if (large) table = create_index(table, {.column = "text", .kind = "Inverted"}).value();
      return delete_rows(table, fmt::format("id = {}", gone[1])).value();
    };
    Dataset tables[2] = {make_table_with_history(client), make_table_with_history()};
    auto [first_name, first] = write(1);
    // A compaction carries over what others deleted.
    auto deletes = [&](const std::string& name) {
      return name.starts_with("delete") || name.starts_with("update") || (name == "merge" && !has_empty);
    };
    bool only_deletes = deletes(first_name);
    if (below(3) == 0) {  // two versions
      // No rows that others add, or add again.
      std::string where = fmt::format("id < 24 AND id % 7 = {} AND id NOT IN ({}, {})", below(7), gone[0], gone[1]);
      Write remove = [=](const Dataset& t) { return delete_rows(t, where); };
      auto [name, next] = below(2) ? std::pair{"delete " + where, remove} : compact();
      only_deletes = only_deletes && deletes(name);
      first_name += ", " + name;
      first = [first, next](const Dataset& t) -> Result<Dataset> { return next(TRY(first(t))); };
    }
    auto [second_name, second] = below(3) ? write(2) : compact();
    SCOPED_TRACE(fmt::format("round {}: {}, then {}", round, first_name, second_name));
    Table before = rows_of({tables[0]});
    // The first comes before the second begins, or just before it publishes.
    Result<Dataset> one = tables[0];
    auto go_first = [&] { one = first(tables[0]); };
    bool late = below(2);
    if (late)
      client->publications = static_cast<int>(below(second_name.starts_with("replace") ? 1 : 2)),
      client->meet = go_first;
    else
      go_first();
    auto alone = second(tables[1]);
    ASSERT_TRUE(alone) << alone.error().display();
    auto both = second(tables[0]);
    if (client->meet) continue;  // nothing was published
    ASSERT_TRUE(one) << one.error().display();
    Table after_first = rows_of({*one});
    // These begin anew on the newest version by themselves.
    bool reruns = second_name.starts_with("merge") || second_name.starts_with("grow") || second_name == "add" ||
                  second_name.starts_with("replace");
    auto one_by_one = [&] { return second(first(make_table_with_history()).value()); };
    if (!both) {
      EXPECT_TRUE(both.error().is(kRetryableCommitConflict) || both.error().is(kCommitConflict) ||
                  (reruns && !one_by_one()))
          << both.error().display();
      EXPECT_FALSE(second_name == "compact" && only_deletes) << both.error().display();
      EXPECT_FALSE(both.error().message().contains("retries")) << both.error().display();  // there is no third writer
      ++outcomes["refused"];
      continue;
    }
    ++outcomes["both"];
    Dataset now = both->latest().value();
    bool replaces = second_name == "overwrite" || second_name == "restore";  // whatever was there
    auto expected =
        replaces ? rows_of({*alone}) : joined(before, after_first, rows_of({*alone}), *now.schema()->to_arrow());
    if (auto rerun = reruns ? one_by_one() : both; reruns && rerun) {
      Table rows = rows_of({*rerun});
      if (!expected || rows_of({now}) == rows) expected = rows;
    }
    // Values go with their column, also if it has got another name. So this is right in one of both orders.
    auto second_first = [&]() -> Result<Dataset> { return first(TRY(second(make_table_with_history()))); };
    if (!replaces && (first_name.contains("swap") || second_name.contains("swap")))
      for (auto& order : {one_by_one(), second_first()})
        if (order && rows_of({*order}) == rows_of({now})) expected = rows_of({now});
    // Others learn from the stored transaction what became of the fragments.
    auto told = both->transaction().value();
    auto* deletion = std::get_if<op::Delete>(&told->operation);
    auto* update = std::get_if<op::Update>(&told->operation);
    if (deletion || update) {
      for (const Fragment& fragment : deletion ? deletion->updated_fragments : update->updated_fragments)
        EXPECT_EQ(both->fragment(fragment.id)->record().deletion_file, fragment.deletion_file);
    }
    Table seen = rows_of({now});  // no id twice
    ASSERT_TRUE(expected) << "both changed one row";
    // A column goes when one of them drops it, and stays when one of them adds it.
    auto names = [](const Dataset& table) {
      std::set<std::string> names;
      for (const Field& field : table.schema()->fields) names.insert(field.name);
      return names;
    };
    std::set<std::string> columns_now = names(*one), old_columns = names(tables[0]), theirs = names(*alone);
    std::erase_if(columns_now, [&](auto& name) { return old_columns.contains(name) && !theirs.contains(name); });
    for (auto& name : theirs)
      if (!old_columns.contains(name)) columns_now.insert(name);
    EXPECT_EQ(names(now), replaces ? theirs : columns_now);
    EXPECT_EQ(seen, *expected);
    if (stable_row_ids && second_name == "compact") {
      auto ids_now = row_ids_of(now), ids_then = row_ids_of(*one);
      EXPECT_EQ(ids_now, ids_then);
    }
    for (int64_t n : {0, 1, 2, 100, 101, 102, 201, 202, 301}) {
      Scanner by_index{.dataset = now, .filter = fmt::format("n = {}", n)}, by_scan = by_index;
      by_scan.use_scalar_index = false;
      EXPECT_EQ(rows_of(by_index), rows_of(by_scan)) << "n = " << n;
    }
  }
  EXPECT_GT(outcomes["refused"], 30);
  EXPECT_GT(outcomes["both"], 100);
}

// A write of a whole column uses the files of earlier attempts again. It must leave what it would have left if it had
// read the version before its own, whatever others did meanwhile, and no file that no version has.
TEST(Writes, OfAColumnFitTheVersionBefore) {
  int made = 0;
  for (int round = 0; round < 300 && !testing::Test::HasFailure(); ++round) {
    std::mt19937 random(round + 1000 * testing::UnitTest::GetInstance()->random_seed());
    auto below = [&](int64_t n) { return static_cast<int64_t>(random() % n); };
    auto columns = schema({field("id", int64(), false), field("n", int64()), field("m", int64())});
    auto batch = [&](int64_t begin, int64_t step, int64_t value, ArrowSchemaPtr some) {
      std::string json;
      for (int64_t id = begin; id < begin + 24; id += step)
        json += fmt::format(R"({}{{"id":{},"n":{},"m":{}}})", json.empty() ? "" : ",", id, value + id, value - id);
      return parse_batch(some, "[" + json + "]").value();
    };
    auto client = std::make_shared<MeetingStore>();
    InsertOptions options{.limits = {.max_rows = 6}, .open = {.store = {.client = client}}};
    options.version = below(3) ? FileVersion::V2_0 : FileVersion::Legacy;
    Dataset first = insert("custom://store/t", *stream_of(columns, {batch(0, 1, 0, columns)}), options).value();
    Dataset table = below(2) ? delete_rows(first, "id % 5 = 2").value() : first;

    std::string others;
    auto change = [&](const Dataset& t) -> Result<Dataset> {
      int64_t value = 1000 * (1 + below(9)), k = 2 + below(6);
      std::string where = fmt::format("id % {} = {}", k, below(k));
      auto part = schema({columns->fields[0], columns->fields[1 + below(2)]});
      switch (int64_t kind = below(10)) {
        case 0:
        case 1: return others += "delete, ", delete_rows(t, where);
        case 2: return others += "update, ", TRY(update_rows(t, where, Values{{"n", "n + 7"}})).dataset;
        case 3: return others += "update, ", TRY(update_rows(t, where, Values{{"m", "m + 7"}})).dataset;
        case 4:
        case 5:
          others += "merge " + part->fields[1]->name + ", ";
          return TRY(merge_insert(t, batch(below(24), k, value, part), {.on = {"id"}, .update = true, .insert = false}))
              .dataset;
        case 6: return others += "compact, ", TRY(compact_files(t, {.target_rows_per_fragment = 12})).dataset;
        case 7: return others += "grow, ", add_columns(t, Values{{fmt::format("x{}", t.version()), "m"}});
        default: {
          uint64_t old = kind == 8 ? 1 : 1 + below(t.version());
          return others += fmt::format("restore {}, ", old), commit(t, {t.version(), op::Restore{old}});
        }
      }
    };
    const int64_t step = 1 + below(3);
    const bool merges = below(2);
    auto write = [&](const Dataset& t) -> Result<Dataset> {
      if (!merges) return add_columns(t, Values{{"c", "n * 2"}});
      auto part = schema({columns->fields[0], columns->fields[1]});
      return TRY(merge_insert(t, batch(0, step, 100'000, part), {.on = {"id"}, .update = true, .insert = false}))
          .dataset;
    };
    int64_t times = 1 + below(4);
    std::function<void()> meet = [&] {
      for (int64_t count = 1 + below(2); count > 0; --count) ASSERT_TRUE(change(table.latest().value())) << others;
      others += "| ";
      if (--times > 0) client->meet = meet;
    };
    client->meet = meet;
    auto written = write(table);
    SCOPED_TRACE(fmt::format("round {}: {} {} beside {}", round, merges ? "merge" : "add", step, others));
    if (!written) {
      ASSERT_TRUE(written.error().is(kCommitConflict) && others.contains("restore")) << written.error().display();
      continue;
    }
    made += times == 0;
    Table expected = rows_of({written->checkout(written->version() - 1).value()});
    for (auto& [id, row] : expected)
      if (!merges)
        row["c"] = row["n"] ? std::optional(2 * *row["n"]) : std::nullopt;
      else if (id < 24 && id % step == 0)
        row["n"] = 100'000 + id;
    EXPECT_EQ(rows_of({*written}), expected);
    std::set<std::string> needed;
    for (uint64_t version = 1; version <= written->version(); ++version) {
      Dataset one = written->checkout(version).value();
      for (const Fragment& fragment : *one.manifest()->fragments)
        for (const DataFile& file : fragment.files) needed.insert(file.path);
    }
    auto names = written->store()->read_directory(data_folder(written->base())).value();
    for (const std::string& name : names) EXPECT_TRUE(needed.contains(name)) << "left: " << name;
  }
  EXPECT_GT(made, 30);
}

}  // namespace
}  // namespace tamber
