// Writes whose store fails at any call.
#include <fmt/format.h>
#include <gtest/gtest.h>

#include "platform/arrow/compute.h"
#include "platform/arrow/text.h"
#include "platform/store/testing.h"
#include "tamber-table/testing.h"
#include "tamber/commit/commit.h"
#include "tamber/dataset/fragment.h"
#include "tamber/read/scanner.h"
#include "tamber/write/columns.h"
#include "tamber/write/compact.h"
#include "tamber/write/delete.h"
#include "tamber/write/fragments.h"
#include "tamber/write/index.h"
#include "tamber/write/insert.h"
#include "tamber/write/merge_insert.h"
#include "tamber/write/update.h"

namespace tamber {
namespace {

using Values = std::vector<std::pair<std::string, std::string>>;

std::string lines(const Scanner& scanner) {
  auto stream = scanner.stream();
  if (!stream) return stream.error().display();
  auto batches = collect(**stream);
  if (!batches) return batches.error().display();
  std::vector<std::string> rows;
  for (const RecordBatch& batch : *batches)
    for (size_t i = 0; i < batch.num_rows; ++i) rows.push_back(to_json(batch.slice(i, 1)));
  std::ranges::sort(rows);
  std::string text;
  for (auto& row : rows) text += row;
  return text;
}

// Data, deletion and index files that no version names.
std::vector<std::string> unnamed_files(const Dataset& table) {
  FileNames named;
  auto versions = table.versions().value();
  for (const VersionInfo& version : versions) {
    Dataset one = table.checkout(version.version).value();
    add_files(*one.manifest(), *one.indices(), named);
  }
  std::vector<std::string> unnamed;
  for (std::string_view folder : {kDataFolder, kDeletionsFolder, kIndicesFolder}) {
    auto there = table.store()->client().list_directory(table.base().child(folder)).value_or(DirectoryNames());
    for (auto* names : {&there.objects, &there.directories})
      for (auto& name : *names)
        if (std::string path = fmt::format("{}/{}", folder, name); !named.contains(path)) unnamed.push_back(path);
  }
  return unnamed;
}

std::shared_ptr<const Dataset::Place> table_in(std::shared_ptr<FailingStore> client) {
  return std::make_shared<const Dataset::Place>(
      "t", StorePath().child("t"), std::make_shared<const ObjectStore>(std::move(client), StoreOptions(), nullptr),
      std::make_shared<Session>(), Cache::disabled());
}

TEST(Writes, LeaveATableWholeWhicheverCallOfTheStoreFails) {
  auto columns = schema({field("id", int64(), false), field("n", int64())});
  auto part = schema({field("id", int64(), false), field("n", int64())});
  auto rows = [&](int from, int count) {
    std::string json;
    for (int id = from; id < from + count; ++id)
      json += fmt::format(R"({}{{"id":{},"n":{}}})", id == from ? "" : ",", id, id % 5);
    return parse_batch(columns, "[" + json + "]").value();
  };
  std::pair<std::string, std::function<Result<Dataset>(const Dataset&)>> writes[] = {
      {"add",
       [&](const Dataset& t) { return insert(t, *stream_of(columns, {rows(50, 3)}), {.mode = WriteMode::Append}); }},
      {"delete", [&](const Dataset& t) { return delete_rows(t, "id % 4 = 1"); }},
      {"update",
       [&](const Dataset& t) -> Result<Dataset> {
         return TRY(update_rows(t, "id % 4 = 1", Values{{"n", "n + 7"}})).dataset;
       }},
      {"merge",
       [&](const Dataset& t) -> Result<Dataset> {
         return TRY(merge_insert(t, rows(16, 6), {.on = {"id"}, .update = true})).dataset;
       }},
      {"grow",
       [&](const Dataset& t) {
         return add_columns(t, Values{{"c", "n * 2"}});
       }},
      {"index", [&](const Dataset& t) { return create_index(t, {.column = "n", .replace = true}); }},
      {"optimize", [&](const Dataset& t) { return optimize_indices(t); }},
      {"compact",
       [&](const Dataset& t) -> Result<Dataset> {
         return TRY(compact_files(t, {.target_rows_per_fragment = 12})).dataset;
       }},
  };
  int failures = 0;
  for (bool afterwards : {false, true})
    for (auto& [what, write] : writes)
      for (int n = 1;; ++n) {
        SCOPED_TRACE(fmt::format("call {} of {}{}", n, what, afterwards ? ", afterwards" : ""));
        Failure failure{.afterwards = afterwards};
        auto client = std::make_shared<FailingStore>(failure);
        client->shape = {.at_once = 4};
        auto place = table_in(client);
        Manifest empty = version_of({});
        Dataset table = Dataset::load(place, *place->versions.publish(empty, {}, NamingScheme::V2).value()).value();
        table =
            insert(table, *stream_of(columns, {rows(0, 20)}), {.mode = WriteMode::Overwrite, .limits = {.max_rows = 6}})
                .value();
        table = create_index(delete_rows(table, "id = 3").value(), {.column = "n"}).value();
        std::string before = lines({table});

        failure.failing = n;
        auto made = write(table);
        bool called = failure.failing == 0;
        failure.failing = 0;
        Dataset now = table.latest().value();
        if (made) {
          EXPECT_EQ(lines({now}), lines({*made}));
        } else {
          std::string seen = lines({now});
          if (now.version() == table.version() || !made.error().is(kUnknownOutcome)) {
            EXPECT_EQ(seen, before);
          }
          EXPECT_FALSE(seen.contains("rror")) << seen;
        }
        for (const FileFragment& fragment : now.fragments())
          for (const DataFile& file : fragment.record().files)
            EXPECT_TRUE(now.store()->exists(fragment.path_of(file)).value());
        for (int value : {1, 8}) {
          Scanner by_index{.dataset = now, .filter = fmt::format("n = {}", value)}, by_scan = by_index;
          by_scan.use_scalar_index = false;
          EXPECT_EQ(lines(by_index), lines(by_scan));
          for (const IndexMetadata& index : *now.indices()) EXPECT_TRUE(open_index(now, index.name)) << index.name;
        }
        EXPECT_EQ(unnamed_files(now), std::vector<std::string>()) << (made ? "" : made.error().display());
        failures += !made;
        if (!called || testing::Test::HasFailure()) break;
      }
  EXPECT_GT(failures, 20);
}

TEST(Writes, LeaveNothingInTheBlobTableWhenTheyFail) {
  auto columns =
      schema({field("id", int64()), field("video", binary(), true, {{std::string(kStorageClassKey), "blob"}})});
  auto rows = [&] { return stream_of(columns, {parse_batch(columns, R"([{"id":1,"video":"a"}])").value()}); };
  Schema all = Schema::from_arrow(*columns).value();
  auto blobs = std::make_shared<const Schema>(all.of_class(StorageClass::Blob));
  int failures = 0;
  for (bool afterwards : {false, true})
    for (int n = 1;; ++n) {
      SCOPED_TRACE(fmt::format("call {}{}", n, afterwards ? ", afterwards" : ""));
      Failure failure{.afterwards = afterwards};
      auto place = table_in(std::make_shared<FailingStore>(failure));
      NewRows first = write_rows(*place, all, *rows(), FileVersion::V2_0).value();
      op::Overwrite create{first.fragments, std::make_shared<const Schema>(all)};
      Dataset table =
          commit(place, {.read_version = 0, .operation = create, .blobs = op::Overwrite{first.blobs, blobs}},
                 CreateOptions())
              .value();

      failure.failing = n;
      auto made = insert(table, *rows(), {.mode = WriteMode::Append});
      bool called = failure.failing == 0;
      failure.failing = 0;
      std::set<std::string> needed, there;
      for (uint64_t version = 1; version <= table.latest_version().value(); ++version) {
        Dataset side = table.checkout(version).value().blobs().value().value();
        FileNames files;
        add_files(*side.manifest(), {}, files);
        needed.insert(files.begin(), files.end());
        needed.emplace(side.location().path.relative_to(side.base()));
      }
      StorePath folder = blobs_folder(table.base());
      ASSERT_TRUE(table.store()->list(folder, [&](const ObjectInfo& file) {
        there.emplace(file.path.relative_to(folder));
        return true;
      }));
      EXPECT_EQ(there, needed) << (made ? "" : made.error().display());
      failures += !made;
      if (!called || testing::Test::HasFailure()) break;
    }
  EXPECT_GT(failures, 10);
}

// Whoever finds a version that a broken drop left finds all of it.
TEST(Writes, AreThereWholeOrNotAtAllWhenADropBreaksOff) {
  auto columns = schema({field("id", int64())});
  for (int n = 1;; ++n) {
    SCOPED_TRACE(n);
    Failure failure;
    auto client = std::make_shared<FailingStore>(failure);
    client->shape = {.at_once = 1};
    auto place = table_in(client);
    Manifest empty = version_of({});
    Dataset table = Dataset::load(place, *place->versions.publish(empty, {}, NamingScheme::V2).value()).value();
    table = insert(table, *stream_of(columns, {parse_batch(columns, R"([{"id":1},{"id":2}])").value()}),
                   {.mode = WriteMode::Overwrite})
                .value();
    failure.failing = n;
    bool dropped = place->versions.drop().has_value();
    failure.failing = 0;
    auto latest = place->versions.latest();
    EXPECT_TRUE(latest || dropped || latest.error().is(kNotFound));
    if (latest) {
      std::string rows = lines({Dataset::load(place, *latest).value()});
      EXPECT_TRUE(rows.empty() || rows == R"([{"id":1}][{"id":2}])") << rows;
    }
    if (dropped || testing::Test::HasFailure()) break;
  }
}

}  // namespace
}  // namespace tamber
