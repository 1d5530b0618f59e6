// What changes tell, indexes by kind, and single rows.
#include <fmt/format.h>
#include <gtest/gtest.h>

#include <set>

#include "platform/arrow/text.h"
#include "platform/runtime/stop.h"
#include "platform/store/file.h"
#include "platform/store/testing.h"
#include "tamber-table/paths.h"
#include "tamberdb/database.h"
#include "tamberdb/error.h"

namespace tamber::db {
namespace {

const ArrowSchemaPtr kColumns = schema({field("id", int32()), field("name", utf8())});

RecordBatch rows(std::initializer_list<int> ids) {
  std::vector<std::string> names;
  for (int id : ids) names.push_back(fmt::format("n{}", id));
  return RecordBatch::make(kColumns, {make_fixed(int32(), std::vector<int32_t>(ids)), make_text(names)}).value();
}

template <class T>
std::string error_of(const Result<T>& result) {
  return result ? "" : result.error().display();
}

class Tables : public testing::Test {
 protected:
  std::shared_ptr<Database> database_ = Database::connect("memory:///").value();
  std::shared_ptr<Table> table_ = database_->create_table("t", rows({1, 2, 3})).value();
};

TEST_F(Tables, TellWhatChangesDid) {
  auto text = [](const Result<WriteResult>& done) {
    return done ? fmt::format("v{} +{} ~{} -{}", done->version, done->inserted_rows, done->updated_rows,
                              done->deleted_rows)
                : done.error().display();
  };
  EXPECT_EQ(text(table_->add(std::vector{rows({4}), rows({5, 6})})), "v2 +3 ~0 -0");
  EXPECT_EQ(text(table_->delete_rows("id > 4")), "v3 +0 ~0 -2");
  EXPECT_EQ(text(table_->update("id < 3", {{"name", "'x'"}})), "v4 +0 ~2 -0");
  MergeInsertOptions upsert{.on = {"id"}, .update = true, .insert = true, .remove = true};
  EXPECT_EQ(text(table_->merge_insert(rows({1, 7, 8}), upsert)), "v5 +2 ~1 -3");
  // What a search gives can be added as it comes.
  auto copy = database_->create_table("copy", kColumns).value();
  EXPECT_EQ(text(copy->add(table_->search({.filter = "id > 1"}).value())), "v2 +2 ~0 -0");
  EXPECT_EQ(text(copy->delete_rows("true")), "v3 +0 ~0 -2");
  EXPECT_EQ(table_->version(), 5u);
}

// Batches as a function makes them, which is called with the number of those before.
class Made final : public BatchStream {
 public:
  using Make = std::function<Result<std::optional<RecordBatch>>(int)>;
  explicit Made(Make make) : make_(std::move(make)) {}
  const ArrowSchemaPtr& schema() const override { return kColumns; }
  Result<std::optional<RecordBatch>> next() override { return make_(count_++); }

 private:
  Make make_;
  int count_ = 0;
};

TEST_F(Tables, WriteAStreamAsItComes) {
  uint64_t written = 0;
  auto note = [&](const WriteProgress& progress) -> Result<> {
    written = progress.rows;
    return {};
  };
  auto stream = [&](int count, Result<std::optional<RecordBatch>> end) {
    written = 0;
    return std::make_unique<Made>([=, &written](int before) -> Result<std::optional<RecordBatch>> {
      EXPECT_EQ(written, 2u * before);
      if (before == count) return end;
      return rows({before, before + 100});
    });
  };
  auto files = [&] {
    Dataset now = table_->current().value();
    return now.store()->read_directory(data_folder(now.base())).value().size();
  };
  EXPECT_EQ(table_->add(stream(4, std::nullopt), WriteMode::Append, note)->inserted_rows, 8u);
  EXPECT_EQ(table_->count_rows(), 11u);
  ASSERT_TRUE(database_->create_table("new", stream(3, std::nullopt), {.progress = note}));

  auto broken = fail(kRuntime, "the source broke off");
  EXPECT_TRUE(table_->add(stream(4, broken), WriteMode::Overwrite, note).error().is(kRuntime));
  auto enough = [&](const WriteProgress& progress) { return progress.rows < 4 ? note(progress) : broken; };
  EXPECT_TRUE(table_->add(stream(4, std::nullopt), WriteMode::Append, enough).error().is(kRuntime));
  EXPECT_EQ(table_->version(), 2u);
  EXPECT_EQ(files(), 2u);
  EXPECT_FALSE(database_->create_table("broken", stream(3, broken), {.progress = note}));
  EXPECT_FALSE(database_->open_table("broken"));
}

// A stream can't be read again when others get in its way.
TEST_F(Tables, AddTheRowsOfAStreamOnceWhateverOthersDo) {
  auto other = database_->open_table("t").value();
  auto add_beside = [&](const std::function<void()>& change) {
    return table_->add(std::make_unique<Made>([&](int before) -> Result<std::optional<RecordBatch>> {
      if (before == 2) change();
      if (before == 3) return std::nullopt;
      return rows({before + 10});
    }));
  };
  // The version that the add began with is gone, so that nobody knows what was changed since.
  ASSERT_TRUE(add_beside([&] {
    ASSERT_TRUE(other->add(rows({4})));
    ASSERT_TRUE(other->update("id = 4", {{"name", "'x'"}}));
    ASSERT_TRUE(other->clean_up({.older_than = std::chrono::seconds(-1)}));
  }));
  EXPECT_EQ(table_->count_rows(), 7u);
  EXPECT_EQ(table_->count_rows("id > 9"), 3u);
  auto failed = add_beside([&] { ASSERT_TRUE(other->alter_columns({{.path = "id", .type = int64()}})); });
  ASSERT_FALSE(failed);
  EXPECT_TRUE(failed.error().is(kConflict) || failed.error().is(kInvalidRequest)) << failed.error().display();
  EXPECT_EQ(table_->count_rows(), 7u);
}

TEST_F(Tables, TakeNewColumnsFromAStream) {
  // Each read looks for newer versions.
  database_ = Database::connect("memory:///", {.read_consistency_interval = std::chrono::nanoseconds(0)}).value();
  table_ = database_->create_table("t", rows({1, 2, 3})).value();
  ASSERT_TRUE(table_->delete_rows("id = 2"));
  auto column = [](std::string name, std::vector<int32_t> values) {
    auto columns = schema({field(std::move(name), int32())});
    return stream_of(columns, {RecordBatch::make(columns, {make_fixed(int32(), std::move(values))}).value()});
  };
  ASSERT_TRUE(table_->add_columns(column("n", {10, 30})));
  EXPECT_EQ(table_->count_rows("n = id * 10"), 2u);
  EXPECT_TRUE(error_of(table_->add_columns(column("m", {10}))).contains("Stream ended before"));
  EXPECT_TRUE(error_of(table_->add_columns(column("m", {10, 20, 30}))).contains("more values than expected"));
  EXPECT_FALSE(table_->add_columns(BatchStreamPtr()));
  EXPECT_EQ(table_->version(), 3u);
  // An update moves its row to the end, so values for the rows seen here would come to others.
  ASSERT_TRUE(database_->open_table("t").value()->update("id = 1", {{"name", "'x'"}}));
  EXPECT_TRUE(error_of(table_->add_columns(column("m", {10, 30}))).contains("Commit conflict"));
  EXPECT_TRUE(table_->add_columns(column("m", {30, 10})));
  // Another table took its place, with the same version number.
  table_ = database_->create_table("u", rows({1, 2})).value();
  ASSERT_TRUE(database_->drop_table("u"));
  ASSERT_TRUE(database_->create_table("u", rows({3, 4})));
  EXPECT_TRUE(error_of(table_->add_columns(column("n", {10, 20}))).contains("Commit conflict"));
}

TEST_F(Tables, KeepTheIdsOfRowsThatMoveIfAsked) {
  CreateTableOptions options{.stable_row_ids = true, .limits = {.max_rows = 2}};
  auto table = database_->create_table("stable", rows({1, 2, 3, 4}), options).value();
  EXPECT_EQ(table->statistics()->fragments, 2u);
  std::vector<uint64_t> ids;
  auto found = table->find({.filter = "id > 1", .with_row_id = true}).value();
  for (const RecordBatch& batch : found.batches)
    for (uint64_t id : batch.column<uint64_t>(2)) ids.push_back(id);
  ASSERT_TRUE(table->delete_rows("id = 1"));
  ASSERT_TRUE(table->compact_files({.materialize_deletions_threshold = 0}));
  EXPECT_EQ(table->statistics()->fragments, 1u);
  EXPECT_EQ(to_json(*table->take_rows(ids, {.columns = {{"id"}}})), R"([{"id":2},{"id":3},{"id":4}])");
}

TEST_F(Tables, EndAMergeWhenItsTimeIsUp) {
  auto slow = std::make_unique<Made>([](int) -> Result<std::optional<RecordBatch>> {
    TRY(platform::pause(std::chrono::minutes(1)));
    return std::nullopt;
  });
  auto merged = table_->merge_insert(std::move(slow), {.on = {"id"}, .timeout = std::chrono::milliseconds(20)});
  EXPECT_EQ(error_of(merged), "Timeout error: merge insert timed out");
  EXPECT_EQ(table_->merge_insert(rows({3, 4}), {.on = {"id"}, .timeout = std::chrono::minutes(1)})->inserted_rows, 1u);
}

TEST_F(Tables, TellKindsOfFailureApart) {
  ASSERT_TRUE(table_->checkout(1));
  EXPECT_TRUE(table_->add(rows({1})).error().is(kInvalidInput));
  EXPECT_TRUE(table_->checkout(9).error().is(kNotFound));
  EXPECT_TRUE(table_->checkout("x").error().is(kNotFound));
  ASSERT_TRUE(table_->checkout_latest());
  EXPECT_TRUE(table_->drop_index("x").error().is(kNotFound));
  EXPECT_TRUE(table_->find({.filter = "nobody = 1"}).error().is(kInvalidRequest));
  auto other = database_->open_table("t").value();
  auto overwrite = [&](const WriteProgress&) -> Result<> {
    TRY(other->add(rows({2}), WriteMode::Overwrite));
    return {};
  };
  EXPECT_TRUE(table_->add(rows({3}), WriteMode::Append, overwrite).error().is(kConflict));
}

TEST(Table, IsReadWhileItIsCleanedUp) {
  struct Store : ForwardingStore {
    std::function<void()> after_remove;
    Result<> remove(const StorePath& path) override {
      auto removed = ForwardingStore::remove(path);
      if (after_remove && path.parent().name() == "data") after_remove();
      return removed;
    }
  };
  auto store = std::make_shared<Store>();
  store->shape.remote = false;  // in buckets the last ten minutes stay
  auto database = Database::connect("custom://store/db", {.store = {.client = store}}).value();
  auto other = database->create_table("t", rows({1})).value();
  auto table = database->open_table("t").value();  // never looks for versions of others
  ASSERT_TRUE(other->update({}, {{"id", "2"}}));
  int reads = 0;
  store->after_remove = [&] { reads += table->take_offsets({0}).has_value(); };
  ASSERT_TRUE(table->clean_up({.older_than = std::chrono::seconds(-1)}));
  EXPECT_EQ(reads, 1);
}

// Searches keep what they read of a file. They may go on with it for some minutes after a damaged file was restored.
TEST(Table, ChoosesRowsToWriteByWhatABucketHasNow) {
  struct Store : ForwardingStore {
    std::optional<uint8_t> damage;  // takes the place of all bytes of data files
    std::optional<uint64_t> moved;  // where one bit of them is wrong
    Result<> read(const StorePath& path, uint64_t offset, std::span<uint8_t> into) override {
      TRY(ForwardingStore::read(path, offset, into));
      if (path.parent().name() != "data") return {};
      if (damage) std::ranges::fill(into, *damage);
      if (moved && *moved >= offset && *moved - offset < into.size()) into[*moved - offset] ^= 0x40;
      return {};
    }
  };
  auto store = std::make_shared<Store>();
  constexpr size_t kRows = 20'000;
  std::vector<int32_t> ids(kRows);
  std::vector<std::string> names(kRows);
  for (size_t i = 0; i < kRows; ++i) names[i] = std::to_string(ids[i] = static_cast<int32_t>(i * 7919 % 1'000'003 + 1));
  auto batch = RecordBatch::make(kColumns, {make_fixed(int32(), std::move(ids)), make_text(names)}).value();
  auto database = Database::connect("custom://store/db", {.store = {.client = store}}).value();
  auto table = database->create_table("t", batch).value(), other = database->create_table("other", batch).value();
  for (auto& each : {table, other}) EXPECT_EQ(each->delete_rows("id = 0")->deleted_rows, 0u);  // reads the metadata

  store->damage = 0;
  EXPECT_EQ(table->count_rows("id = 0"), kRows);
  store->damage.reset();
  EXPECT_EQ(table->delete_rows("id = 0")->deleted_rows, 0u);
  EXPECT_EQ(table->count_rows("id = 0"), kRows);

  // The metadata, too, may have been damaged: here, the ids seem to begin 64 bytes later.
  auto third = database->create_table("third", batch).value();
  std::optional<Buffer> file;
  ASSERT_TRUE(store->list(StorePath::parse("db/third.tamber/data").value(), {}, [&](const ObjectInfo& object) {
    file = store->get(object.path).value();
    return true;
  }));
  store->moved = file->text().find(std::string_view("\x0a\x01\x00\x12\x03\x80\xf1\x04", 8)) + 2;
  EXPECT_EQ(third->count_rows("id = 63353"), 0u);
  store->moved.reset();
  EXPECT_EQ(third->delete_rows("id = 63353")->deleted_rows, 1u);

  // But what can't be read isn't kept.
  store->damage = 0x7f;
  EXPECT_TRUE(error_of(other->find({})).contains("a page is damaged"));
  store->damage.reset();
  EXPECT_EQ(error_of(other->find({})), "");
}

// One wrong bit may be enough for other rows, or for none.
TEST(Table, ReadsWhatAFileDescribesAgainAfterItWasRestored) {
  auto folder = platform::TemporaryDirectory::create().value();
  auto database = Database::connect(platform::file_name(folder.path())).value();
  auto table = database->create_table("t", rows({1, 2, 3})).value();
  Dataset now = table->current().value();
  StorePath file = data_file_path(now.base(), now.manifest()->fragments->front().files[0].path);
  std::set<uint64_t> stamps;
  auto write = [&](const Buffer& bytes) {  // as another program does, later than within one tick of the clock
    do ASSERT_TRUE(now.store()->put(file, bytes));
    while (!stamps.insert(*platform::file_stamp(file)).second);
  };
  auto read = [&] {
    auto taken = table->take_offsets({0, 1, 2});
    return taken ? to_json(*taken) : taken.error().display();
  };
  const Buffer bytes = now.store()->read(file).value();
  const std::string before = read();
  int noticed = 0;
  for (size_t bit = 0; bit < 8 * bytes.size(); bit += 61) {
    std::string damaged(bytes.text());
    damaged[bit / 8] ^= static_cast<char>(1 << bit % 8);
    write(Buffer::copy_of(damaged));
    now.cache().clear();  // as in a new process
    noticed += read() != before;
    write(bytes);
    EXPECT_EQ(read(), before) << bit;
  }
  EXPECT_GT(noticed, 20);
}

TEST(Table, WritesToTheNewestVersionThoughAnOldOneIsCheckedOutMeanwhile) {
  struct Store : ForwardingStore {
    std::function<void()> now;
    Result<> list(const StorePath& directory, std::string_view after, const Visit& visit) override {
      if (now) std::exchange(now, nullptr)();
      return ForwardingStore::list(directory, after, visit);
    }
  };
  auto store = std::make_shared<Store>();
  ConnectOptions options{.read_consistency_interval = std::chrono::nanoseconds(0), .store = {.client = store}};
  auto table =
      Database::connect("custom://store/db", options).value()->create_table("t", schema({field("id", int32())}));
  ASSERT_TRUE((*table)->add_columns(schema({field("name", utf8())})));
  store->now = [&] { EXPECT_TRUE((*table)->checkout(1)); };
  EXPECT_EQ(error_of((*table)->add(rows({1}))), "");
}

// In the folder `folder`, puts fail with a lost answer while `fails`, and `later` does them after all. `now` is called
// once, after a put.
struct HookedStore : ForwardingStore {
  std::string folder;
  std::function<void()> now, later;
  bool fails = false;

  Result<std::string> put(const StorePath& path, const Buffer& bytes, IfExists if_exists) override {
    auto made = [=, this] { return ForwardingStore::put(path, bytes, if_exists); };
    if (path.parent().name() != folder) return made();
    if (fails && !later) later = [=] { (void)made(); };
    if (fails) return fail(kStoreBusy, path.text(), "no answer");
    auto put = made();
    if (now) std::exchange(now, nullptr)();
    return put;
  }
};

class HookedTable : public testing::Test {
 protected:
  // Adds a row with the name "n4", and counts the rows that have it afterwards.
  Result<WriteResult> add() { return table_->add(rows({4})); }
  Result<uint64_t> count() {
    TRY(table_->checkout_latest());
    return table_->count_rows("name = 'n4'");
  }

  const std::shared_ptr<HookedStore> store_ = std::make_shared<HookedStore>();
  std::shared_ptr<Database> database_ = Database::connect("custom://store/db", {.store = {.client = store_}}).value();
  std::shared_ptr<Table> table_ = database_->create_table("t", rows({1, 2, 3})).value();
};

TEST_F(HookedTable, KeepsNewValuesWhenTheirColumnIsMadeAnew) {
  auto other = database_->open_table("t").value();
  store_->folder = "data";
  store_->now = [&] {
    ASSERT_TRUE(other->drop_columns({"name"}));
    ASSERT_TRUE(other->add_columns(schema({field("name", utf8())})));
  };
  ASSERT_TRUE(add());
  EXPECT_EQ(count(), 1u);
}

TEST_F(HookedTable, HasTheFilesOfAVersionThatArrivesAfterItsError) {
  store_->folder = "_versions";
  store_->fails = true;
  auto added = add();
  ASSERT_FALSE(added);
  EXPECT_TRUE(added.error().is(kUnknownOutcome)) << added.error().display();
  store_->fails = false;
  ASSERT_TRUE(store_->later);
  store_->later();
  EXPECT_EQ(count(), 1u);
}

TEST(Table, SaysWhenItIsNotKnownWhetherAChangeWasMade) {
  // Publishes a version, and is out of reach from then on.
  struct Store : ForwardingStore {
    bool breaks = false, down = false;
    Result<std::string> put(const StorePath& path, const Buffer& bytes, IfExists if_exists) override {
      auto made = ForwardingStore::put(path, bytes, if_exists);
      if (!breaks || path.parent().name() != "_versions") return made;
      down = true;
      return fail(kStoreBusy, path.text(), "no answer");
    }
    Result<ObjectInfo> head(const StorePath& path) override {
      if (down) return fail(kPermissionDenied, path.text(), "down");
      return ForwardingStore::head(path);
    }
  };
  auto store = std::make_shared<Store>();
  auto database = Database::connect("custom://store/db", {.store = {.client = store}}).value();
  auto table = database->create_table("t", rows({1, 2, 3})).value();
  store->breaks = true;
  auto added = table->add(rows({4}));
  ASSERT_FALSE(added);
  EXPECT_TRUE(added.error().is(kUnknownOutcome)) << added.error().display();
  store->breaks = store->down = false;
  ASSERT_TRUE(table->checkout_latest());
  EXPECT_EQ(table->count_rows(), 4u);
}

TEST_F(Tables, AreOpenedWhereTheyExist) {
  auto create = [&](const std::string& name, Rows rows, CreateMode mode) {
    return database_->create_table(name, std::move(rows), {.mode = mode});
  };
  EXPECT_TRUE(create("t", rows({9}), CreateMode::FailIfExists).error().is(kTableAlreadyExists));
  EXPECT_EQ(create("t", rows({9}), CreateMode::OpenIfExists).value()->count_rows(), 3u);
  EXPECT_EQ(create("new", rows({9}), CreateMode::OpenIfExists).value()->count_rows(), 1u);
  EXPECT_EQ(error_of(create("t", schema({field("id", int32(), false), kColumns->fields[1]}), CreateMode::OpenIfExists)),
            "Schema Error: Provided schema does not match existing table schema");
  // Tables call the items of lists "item".
  auto lists = schema({field("v", fixed_size_list(field("element", float32()), 2)),
                       field("l", list(field("x", utf8()))), field("d", dictionary(int32(), utf8()))});
  for (int i = 0; i < 2; ++i) EXPECT_EQ(error_of(create("b", lists, CreateMode::OpenIfExists)), "");

  ASSERT_TRUE(create("b", kColumns, CreateMode::Overwrite));
  auto names = [&](const TableNameQuery& query) { return database_->table_names(query).value(); };
  using Names = std::vector<std::string>;
  EXPECT_EQ(names({.max_count = 2}), (Names{"b", "new"}));
  EXPECT_EQ(names({.after = "b", .max_count = 5}), (Names{"new", "t"}));
  EXPECT_EQ(names({.after = "x"}), Names());
  ASSERT_TRUE(database_->drop_all_tables());
  EXPECT_EQ(names({}), Names());
}

TEST_F(Tables, HaveIndexesOfEveryKind) {
  auto vector = [](TypePtr item, int size) { return fixed_size_list(item_field(std::move(item)), size); };
  auto columns = schema({field("id", int32()), field("x", float32()), field("text", utf8()),
                         field("labels", list(item_field(utf8()))), field("numbers", list(item_field(float32()))),
                         field("v", vector(float32(), 8)), field("lists", list(item_field(vector(float32(), 8)))),
                         field("bytes", binary())});
  std::string json;
  for (int i = 0; i < 300; ++i)
    json +=
        fmt::format(R"({}{{"id": {}, "x": 1, "text": "a{}", "labels": ["l"], "numbers": [1], "v": [{},1,2,3,4,5,6,7],)"
                    R"("lists": [[1,2,3,4,5,6,7,{}]], "bytes": "b"}})",
                    i ? "," : "", i, i, i, i);
  auto table = database_->create_table("all", parse_batch(columns, "[" + json + "]").value()).value();

  struct {
    std::string column;
    IndexDefinition index;
    std::string expected;  // a type, or how an error begins
  } cases[] = {
      {"id", {}, "BTREE"},
      {"text", {}, "BTREE"},
      {"v", {}, "IVF_PQ"},
      {"bytes", {}, "Invalid input, there are no indices supported for the field `bytes` with the data type Binary"},
      {"id", BTreeIndex{}, "BTREE"},
      {"bytes", BTreeIndex{}, "Schema Error: A BTree index cannot be created on the field `bytes` which has data type"},
      {"id", BitmapIndex{}, "BITMAP"},
      {"x", BitmapIndex{},
       "Schema Error: A Bitmap index cannot be created on the field `x` which has data type Float32"},
      {"labels", LabelListIndex{}, "LABEL_LIST"},
      {"numbers", LabelListIndex{}, "Schema Error: A LabelList index cannot be created on the field `numbers` which"},
      {"text", NGramIndex{}, "NGRAM"},
      {"text", FtsIndex{.with_position = true}, "FTS"},
      {"id", FtsIndex{}, "Schema Error: A FTS index cannot be created on the field `id` which has data type Int32"},
      {"v", IvfFlatIndex{.distance_type = DistanceType::Cosine}, "IVF_FLAT"},
      {"id", IvfFlatIndex{},
       "Invalid input, An IVF Flat index cannot be created on the column `id` which has data type"},
      {"lists", IvfPqIndex{.distance_type = DistanceType::Cosine}, "IVF_PQ"},
      {"id", IvfPqIndex{}, "Invalid input, An IVF PQ index cannot be created on the column `id` which has data type"},
      {"v", IvfHnswSqIndex{}, "IVF_HNSW_SQ"},
      {"id", IvfHnswSqIndex{}, "Invalid input, An IVF HNSW SQ index cannot be created on the column `id` which"},
      {"v", IvfHnswPqIndex{}, "IVF_HNSW_PQ"},
      {"lists", IvfHnswPqIndex{}, "Schema Error: Column 'lists' is not a FixedSizeList"},
      {"nobody", {}, "Arrow error: Schema error: Unable to get field named \"nobody\". Valid fields: "},
  };
  for (const auto& test : cases) {
    auto made = table->create_index({.column = test.column, .index = test.index});
    if (!made) {
      EXPECT_TRUE(made.error().display().starts_with(test.expected)) << made.error().display();
      continue;
    }
    auto statistics = table->index_statistics(test.column + "_idx").value();
    EXPECT_EQ(to_text(statistics->index_type), test.expected) << test.column;
    EXPECT_EQ(statistics->num_indexed_rows, 300u);
  }

  // Each took the place of the one before.
  std::string listed;
  for (const IndexSummary& index : std::vector(table->list_indices().value()))
    listed += fmt::format("{}({})={} ", index.name, fmt::join(index.columns, ","), to_text(index.type));
  EXPECT_EQ(listed,
            "id_idx(id)=BITMAP labels_idx(labels)=LABEL_LIST text_idx(text)=FTS lists_idx(lists)=IVF_PQ "
            "v_idx(v)=IVF_HNSW_PQ ");
  EXPECT_TRUE(error_of(table->create_index({.column = "id", .replace = false})).contains("already exists"));
  EXPECT_TRUE(table->preload_index("v_idx"));
  EXPECT_TRUE(table->preload_index("x").error().is(kNotFound));
  ASSERT_TRUE(table->drop_index("v_idx"));
  EXPECT_EQ(table->list_indices()->size(), 4u);
  EXPECT_FALSE(table->index_statistics("v_idx").value());
}

TEST_F(Tables, GiveSingleRows) {
  ASSERT_TRUE(table_->add(rows({4, 5, 6, 7})));
  ASSERT_TRUE(table_->delete_rows("id IN (2, 5)"));
  auto json = [](const Result<RecordBatch>& taken) { return taken ? to_json(*taken) : taken.error().display(); };
  const TakeOptions ids{.columns = {{"id"}}};
  EXPECT_EQ(json(table_->take_offsets({4, 0, 4, 2}, ids)), R"([{"id":7},{"id":1},{"id":7},{"id":4}])");
  EXPECT_TRUE(json(table_->take_offsets({5}, ids)).contains("there is no row 5: the table has 5"));
  EXPECT_EQ(json(table_->take_offsets({})), "[]");

  std::vector<uint64_t> found;
  auto result = table_->find({.filter = "id > 3", .with_row_id = true}).value();
  for (const RecordBatch& batch : result.batches)
    for (uint64_t id : batch.column<uint64_t>(2)) found.insert(found.begin(), id);
  const TakeOptions computed{
      .columns = {{"name"}}, .computed_columns = {{"twice", "id * 2"}}, .with_row_address = true};
  EXPECT_EQ(json(table_->take_rows(found, computed)),
            R"([{"name":"n7","twice":14,"_rowaddr":4294967299},{"name":"n6","twice":12,"_rowaddr":4294967298},)"
            R"({"name":"n4","twice":8,"_rowaddr":4294967296}])");
  ASSERT_TRUE(table_->delete_rows("id = 6"));
  EXPECT_EQ(table_->take_rows(found)->num_rows, 2u);

  std::set<std::string> samples;
  for (int i = 0; i < 200; ++i) samples.insert(json(table_->sample(3, ids)));
  EXPECT_EQ(samples, (std::set<std::string>{R"([{"id":1},{"id":3},{"id":4}])", R"([{"id":1},{"id":3},{"id":7}])",
                                            R"([{"id":1},{"id":4},{"id":7}])", R"([{"id":3},{"id":4},{"id":7}])"}));
  EXPECT_EQ(table_->sample(9)->num_rows, 4u);
}

// Whatever a table lets a program do, it takes rows afterwards, and others can open it.
TEST_F(Tables, RefuseNamesThatNobodyCouldRead) {
  const std::string name =
      "Gr\xf6\xdf"
      "e";  // Latin-1
  EXPECT_FALSE(table_->alter_columns({{.path = "name", .new_name = name}}));
  EXPECT_FALSE(table_->add_columns({{name, "id"}}));
  EXPECT_FALSE(table_->add_columns(schema({field("n", struct_type({field(name, int32())}))})));
  EXPECT_FALSE(table_->add_columns(schema({field("n", int32(), true, {{name, ""}})})));
  EXPECT_FALSE(table_->add_columns(schema({field("n", int32(), true, {{"ARROW:extension:name", name}})})));
  EXPECT_FALSE(table_->create_index({.column = "id", .name = name}));
  EXPECT_FALSE(database_->create_table("new", schema({field(name, int32())})));
  EXPECT_EQ(table_->version(), 1u);
}

TEST_F(Tables, KeepAPrimaryKeyThatCantBeNull) {
  auto columns = schema({field("id", int32(), false, {{"tamber-schema:unenforced-primary-key", "true"}})});
  auto table = database_->create_table("key", columns).value();
  EXPECT_FALSE(table->alter_columns({{.path = "id", .nullable = true}}));
  EXPECT_TRUE(table->add(parse_batch(table->schema().value(), R"([{"id":1}])").value()));
}

TEST_F(Tables, KeepAColumnBesideBlobs) {
  auto columns = schema({field("id", int32()), field("v", binary(), true, {{"tamber-schema:storage-class", "blob"}})});
  auto table = database_->create_table("blobs", columns).value();
  EXPECT_FALSE(table->drop_columns({"id"}));
  EXPECT_TRUE(table->add(parse_batch(columns, R"([{"id":1,"v":"a"}])").value()));
}

TEST_F(Tables, TakeRowsThatLackMembersOfNestedStructs) {
  auto columns = [](std::vector<ArrowFieldPtr> members) {
    return schema({field("x", list(item_field(list(item_field(struct_type(std::move(members)))))))});
  };
  auto both = columns({field("a", int32()), field("b", int32())});
  auto table = database_->create_table("nested", parse_batch(both, R"([{"x":[[{"a":1,"b":2}]]}])").value()).value();
  ASSERT_TRUE(table->add(parse_batch(columns({field("a", int32())}), R"([{"x":[[{"a":3}],[]]}])").value()));
  ASSERT_TRUE(table->compact_files());
  EXPECT_EQ(to_json(*table->take_offsets({0, 1})), R"([{"x":[[{"a":1,"b":2}]]},{"x":[[{"a":3,"b":null}],[]]}])");
}

// One batch can't hold more than 128 of them.
TEST_F(Tables, FindAllValuesOfADictionaryWithSmallKeys) {
  auto columns =
      schema({field("word", dictionary(int8(), utf8())), field("at", fixed_size_list(item_field(float32()), 1))});
  auto table = database_->create_table("words", columns).value();
  for (int first : {0, 100}) {
    std::string json;
    for (int i = first; i < first + 100; ++i)
      json += fmt::format(R"({}{{"word":"w{}","at":[{}]}})", json.empty() ? "[" : ",", i, i);
    ASSERT_TRUE(table->add(parse_batch(columns, json + "]").value()));
  }
  auto found = table->find({.limit = 200, .query_vectors = {{0}}});
  ASSERT_TRUE(found) << error_of(found);
  EXPECT_EQ(found->num_rows(), 200u);
  EXPECT_EQ(to_json(*found->batches.back().slice(found->batches.back().num_rows - 1, 1).columns[0]), R"(["w199"])");
}

// Files of version 2.1 have only the innermost fields.
TEST_F(Tables, ReadStructsWhoseStoredMembersAreGone) {
  ConnectOptions options{.store = {.storage_options = {{"new_table_data_storage_version", "2.1"}}}};
  auto database = Database::connect("memory:///", options).value();
  auto columns = [](std::vector<ArrowFieldPtr> members) {
    return schema({field("p", struct_type(std::move(members)), false)});
  };
  auto both = columns({field("a", int32()), field("b", int32())});
  auto table = database->create_table("t", parse_batch(both, R"([{"p":{"a":1,"b":2}}])").value()).value();
  ASSERT_TRUE(table->add(parse_batch(columns({field("a", int32())}), R"([{"p":{"a":3}}])").value()));
  ASSERT_TRUE(table->drop_columns({"p.a"}));
  auto rows = table->take_offsets({0, 1});
  ASSERT_TRUE(rows) << error_of(rows);
  EXPECT_EQ(to_json(*rows), R"([{"p":{"b":2}},{"p":{"b":null}}])");

  // A null struct in it stays null as a whole.
  auto inner = [&](std::vector<ArrowFieldPtr> members) {
    members.push_back(field("y", int32(), false));
    return columns({field("q", struct_type(std::move(members)))});
  };
  both = inner({field("x", int32())});
  table = database->create_table("inner", parse_batch(both, R"([{"p":{"q":{"x":1,"y":2}}}])").value()).value();
  ASSERT_TRUE(table->add(parse_batch(inner({}), R"([{"p":{"q":null}}])").value()));
  EXPECT_EQ(error_of(table->compact_files()), "");
}

// Data files have packed structs as a whole.
TEST_F(Tables, FindNewMembersOfPackedStructsThroughIndexes) {
  auto packed = [](std::vector<ArrowFieldPtr> members) {
    return field("p", struct_type(std::move(members)), true, {{"packed", "true"}});
  };
  auto p = packed({field("a", int32()), field("b", int32())});
  auto columns = schema({field("id", int32()), field("n", int32()), p});
  auto table =
      database_->create_table("members", parse_batch(columns, R"([{"id":1,"n":1,"p":{"a":1,"b":2}}])").value()).value();
  auto less = schema({field("id", int32()), packed({field("a", int32())})});
  EXPECT_FALSE(table->add(parse_batch(less, R"([{"id":2,"p":{"a":1}}])").value()));
  ASSERT_TRUE(table->create_index({.column = "p.a"}));
  auto changed = parse_batch(schema({field("id", int32()), p}), R"([{"id":1,"p":{"a":9,"b":2}}])").value();
  ASSERT_TRUE(table->merge_insert(changed, {.on = {"id"}, .update = true, .insert = false}));
  EXPECT_EQ(table->count_rows("p.a = 9"), 1u);
}

TEST_F(Tables, CompactRowsThatCameWithoutAPackedColumn) {
  auto columns =
      schema({field("id", int32()), field("p", struct_type({field("a", int32())}), true, {{"packed", "true"}})});
  auto table = database_->create_table("packed", parse_batch(columns, R"([{"id":1,"p":{"a":1}}])").value()).value();
  for (int id : {2, 3})
    ASSERT_TRUE(table->add(parse_batch(schema({field("id", int32())}), fmt::format(R"([{{"id":{}}}])", id)).value()));
  EXPECT_EQ(error_of(table->compact_files()), "");
  EXPECT_EQ(error_of(table->update({}, {{"id", "id + 1"}})), "");
  EXPECT_EQ(table->count_rows("p.a IS NULL"), 2u);
}

}  // namespace
}  // namespace tamber::db
