#include "tamberdb/database.h"

#include <fmt/format.h>
#include <gtest/gtest.h>
#include <unistd.h>

#include <cstdlib>
#include <filesystem>
#include <fstream>
#include <latch>
#include <thread>

#include "platform/arrow/text.h"
#include "platform/base/random.h"
#include "platform/base/testing.h"
#include "tamberdb/error.h"

namespace tamber::db {
namespace {

const ArrowSchemaPtr kColumns = schema({field("id", int32())});

class Databases : public testing::Test {
 protected:
  ~Databases() override { std::filesystem::remove_all(folder_); }

  std::shared_ptr<Database> connect(std::optional<std::chrono::nanoseconds> interval = {}) {
    return Database::connect(folder_, {.read_consistency_interval = interval}).value();
  }
  static Result<std::shared_ptr<Table>> create(Database& database, const std::string& name, std::string_view rows,
                                               CreateMode mode = CreateMode::FailIfExists) {
    return database.create_table(name, parse_batch(kColumns, rows).value(), {.mode = mode});
  }
  static Result<WriteResult> add(Table& table, std::string_view rows, WriteMode mode = WriteMode::Append,
                                 OnProgress progress = {}) {
    return table.add(parse_batch(kColumns, rows).value(), mode, std::move(progress));
  }
  // "1 2 3", ascending, or the error.
  static std::string ids(const Result<std::shared_ptr<Table>>& table) {
    if (!table) return table.error().display();
    auto stream = (*table)->search({});
    if (!stream) return stream.error().display();
    auto batches = collect(**stream);
    if (!batches) return batches.error().display();
    std::vector<int> ids;
    for (auto& batch : *batches)
      for (int id : batch.column<int32_t>(0)) ids.push_back(id);
    std::ranges::sort(ids);
    return fmt::format("{}", fmt::join(ids, " "));
  }

  const std::string folder_ = fmt::format("{}/{}", testing::TempDir(), make_uuid_text());
};

TEST_F(Databases, CreateTablesInEachMode) {
  auto database = connect();
  EXPECT_EQ(ids(create(*database, "t", R"([{"id":1}])")), "1");
  EXPECT_EQ(ids(create(*database, "t", R"([{"id":2}])")), "Table 't' already exists");
  EXPECT_EQ(ids(create(*database, "t", R"([{"id":2}])", CreateMode::Append)), "1 2");
  EXPECT_EQ(ids(create(*database, "t", R"([{"id":3}])", CreateMode::Overwrite)), "3");
  EXPECT_EQ(ids(create(*database, "new", R"([{"id":4}])", CreateMode::Append)), "4");
  EXPECT_EQ(ids(database->open_table("t")), "3");
}

TEST_F(Databases, OverwriteWhatOthersMakeMeanwhile) {
  auto database = connect();
  std::vector<std::jthread> writers;
  for (int i = 0; i < 4; ++i)
    writers.emplace_back([&] {
      for (int table = 0; table < 20; ++table) {
        auto made = create(*database, std::to_string(table), R"([{"id":1}])", CreateMode::Overwrite);
        EXPECT_EQ(ids(made), "1");
      }
    });
}

bool changes_rows() {
  auto database = Database::connect("memory:///", {});
  if (!database) return false;
  auto rows = parse_batch(kColumns, R"([{"id":1},{"id":2},{"id":3}])");
  auto table = (*database)->create_table("t", *rows);
  return table && (*table)->update("id = 1", {{"id", "4"}}) && (*table)->delete_rows("id = 2") &&
         (*table)->count_rows({}) == 2;
}

// Threads of ours may still work when main() has returned, so nothing they use may be gone. What runs at the exit goes
// backwards: the second round comes after all that the first one would leave to be destroyed.
TEST(DatabasesAtExit, StillWork) {
  GTEST_FLAG_SET(death_test_style, "threadsafe");
  EXPECT_EXIT(
      {
        std::atexit([] { _exit(changes_rows() ? 7 : 1); });
        if (!changes_rows()) _exit(2);
        std::exit(0);
      },
      testing::ExitedWithCode(7), "");
}

TEST_F(Databases, ListWhatIsCalledLikeATable) {
  auto database = connect();
  for (const char* name : {"b", "B", "a.b", ".."}) ASSERT_TRUE(create(*database, name, "[]"));
  for (const char* name : {"c.tamber.tmp", "c.TAMBER", ".tamber", "notes.txt"}) std::ofstream(folder_ + "/" + name);
  // What a killed process leaves of a table that it was making: nobody could open it.
  std::filesystem::create_directories(folder_ + "/half.tamber/_versions");
  std::ofstream(folder_ + "/half.tamber/_versions/.tmp-1.manifest");
  EXPECT_EQ(database->table_names().value(), (std::vector<std::string>{"..", "B", "a.b", "b"}));
  for (const char* name : {"a/b", "a b", "b\n", "caf\xc3\xa9"})
    EXPECT_TRUE(create(*database, name, "[]").error().is(kInvalidTableName)) << name;
  ASSERT_TRUE(database->drop_table(".."));
  EXPECT_TRUE(database->drop_table("../b").error().is(kTableNotFound));
  EXPECT_EQ(database->table_names().value(), (std::vector<std::string>{"B", "a.b", "b"}));
}

// Neither handle knows what the other one wrote.
TEST_F(Databases, HandlesLoseNoChangeOfOneAnother) {
  auto database = connect();
  auto first = create(*database, "t", R"([{"id":1},{"id":10}])").value();
  auto second = database->open_table("t").value();
  auto count_up = [](Table& table) { return table.update("id < 100", {{"id", "id + 1"}}); };
  EXPECT_EQ(count_up(*first)->updated_rows, 2u);
  EXPECT_EQ(count_up(*second)->updated_rows, 2u);
  EXPECT_EQ(ids(second), "3 12");
  ASSERT_TRUE(second->delete_rows("id = 12"));

  std::vector<std::jthread> writers;
  for (int i = 0; i < 4; ++i)
    writers.emplace_back([&, table = i % 2 ? first : second, i] {
      for (int j = 0; j < 5; ++j) {
        EXPECT_TRUE(count_up(*table));
        EXPECT_TRUE(add(*table, fmt::format(R"([{{"id":{}}}])", 100 + 10 * i + j)));
      }
    });
  writers.clear();
  EXPECT_EQ(ids(database->open_table("t")),
            "23 100 101 102 103 104 110 111 112 113 114 120 121 122 123 124 130 131 132 133 134");
}

// Each change has to be made again on what the others left, and all must have their turn.
TEST_F(Databases, ManyHandlesChangeOneRow) {
  auto database = connect();
  auto table = create(*database, "t", R"([{"id":0}])").value();
  std::vector<std::jthread> writers;
  for (int i = 0; i < 6; ++i)  // with more, one may lose 20 times on a busy machine, and give up
    writers.emplace_back([handle = database->open_table("t").value()] {
      for (int j = 0; j < 10; ++j) {
        auto changed = handle->update({}, {{"id", "id + 1"}});
        EXPECT_TRUE(changed) << changed.error().display();
      }
    });
  writers.clear();
  EXPECT_EQ(ids(database->open_table("t")), "60");
}

TEST_F(Databases, HandlesGoOnAfterAConflict) {
  auto database = connect();
  auto first = create(*database, "t", R"([{"id":1}])").value();
  auto second = database->open_table("t").value();
  auto refused = add(*second, R"([{"id":3}])", WriteMode::Append, [&](const WriteProgress&) -> Result<> {
    TRY(add(*first, R"([{"id":2}])", WriteMode::Overwrite));
    return {};
  });
  ASSERT_FALSE(refused);
  EXPECT_TRUE(refused.error().display().contains("Commit conflict")) << refused.error().display();
  EXPECT_EQ(ids(second), "2");
  ASSERT_TRUE(add(*second, R"([{"id":3}])"));
  EXPECT_EQ(ids(second), "2 3");
}

// Whoever still holds a table that is gone must not write into the one that took its place.
TEST_F(Databases, HandlesOfDroppedTablesChangeNothing) {
  auto database = connect();
  auto old = create(*database, "t", R"([{"id":1}])").value();
  ASSERT_TRUE(add(*old, R"([{"id":2}])"));
  ASSERT_TRUE(database->drop_table("t"));
  EXPECT_FALSE(add(*old, R"([{"id":3}])"));
  EXPECT_FALSE(add(*old, R"([{"id":3}])", WriteMode::Overwrite));
  EXPECT_FALSE(old->delete_rows("true"));
  EXPECT_TRUE(database->open_table("t").error().is(kTableNotFound));
  EXPECT_FALSE(std::filesystem::exists(folder_ + "/t.tamber"));

  // With fewer versions, as many, and more than the old one had.
  for (int more = 0; more < 3; ++more) {
    auto table = more == 0 ? create(*database, "t", R"([{"id":9}])").value() : database->open_table("t").value();
    if (more > 0) {
      ASSERT_TRUE(add(*table, R"([{"id":9}])"));
    }
    EXPECT_FALSE(add(*old, R"([{"id":3}])"));
    EXPECT_FALSE(add(*old, R"([{"id":3}])", WriteMode::Overwrite));
    EXPECT_FALSE(old->update({}, {{"id", "0"}}));
    EXPECT_FALSE(old->delete_rows("true"));
    EXPECT_FALSE(old->drop_columns({"id"}));
    EXPECT_EQ(ids(database->open_table("t")), more == 0 ? "9" : more == 1 ? "9 9" : "9 9 9");
  }
}

// Of a table that is dropped while others write to it or make it anew, all is there afterwards or nothing.
TEST_F(Databases, DropAndWriteAtTheSameMoment) {
  auto database = connect();
  for (int round = 0; round < 30; ++round) {
    auto table = create(*database, "t", R"([{"id":1}])", CreateMode::Overwrite).value();
    std::latch start(3);
    auto at_once = [&](auto work) {
      return std::jthread([&start, work] {
        start.arrive_and_wait();
        std::this_thread::sleep_for(std::chrono::microseconds(platform::random_below(3000)));
        work();
      });
    };
    auto dropping = at_once([&] { EXPECT_TRUE(database->drop_table("t")); });
    auto adding = at_once([&] { (void)add(*table, R"([{"id":2}])"); });
    auto creating = at_once([&] { (void)create(*database, "t", R"([{"id":3}])"); });
    dropping.join();
    adding.join();
    creating.join();
    bool listed = !database->table_names().value().empty();
    auto left = database->open_table("t");
    ASSERT_EQ(listed, left.has_value()) << round;
    if (left) {
      ASSERT_EQ(ids(left), "3") << round;
    }
  }
}

// What a table is, its versions say. The times of files say nothing.
TEST_F(Databases, HandlesKnowTheirTableWhateverItsFilesLookLike) {
  auto database = connect();
  auto old = create(*database, "t", R"([{"id":1}])").value();
  const std::string manifest = folder_ + "/t.tamber/_versions/1.manifest";
  std::filesystem::last_write_time(manifest, std::filesystem::file_time_type::clock::now());
  EXPECT_TRUE(old->update({}, {{"id", "id + 1"}}));

  auto second = create(*database, "t2", R"([{"id":1}])").value();
  const std::string other = folder_ + "/t2.tamber/_versions/1.manifest";
  auto time = std::filesystem::last_write_time(other);
  ASSERT_TRUE(database->drop_table("t2"));
  ASSERT_TRUE(create(*database, "t2", R"([{"id":5}])"));
  std::filesystem::last_write_time(other, time);
  EXPECT_FALSE(add(*second, R"([{"id":2}])"));
  EXPECT_EQ(ids(database->open_table("t2")), "5");
}

TEST_F(Databases, RemoveWhatAnInterruptedDropLeft) {
  auto database = connect();
  ASSERT_TRUE(create(*database, "t", R"([{"id":1}])"));
  std::filesystem::rename(folder_ + "/t.tamber", folder_ + "/.tmp" + make_uuid_text() + "-t.tamber");
  connect();
  EXPECT_TRUE(std::filesystem::is_empty(folder_));
}

TEST_F(Databases, AddNoRowsWhoseEmbeddingsNobodyComputes) {
  const std::pair<const char*, const char*> cases[] = {
      {"[]", ""},
      {R"( [{"kind":"Physical","more":1}] )", ""},
      {R"([{"kind":{"Embedding":{"source_column":"s","dest_column":null,"embedding_name":"f"}}}])",
       "Embedding function 'f' was not found. : Table was defined with an embedding column `f` but"},
      {R"([{"kind":{"Embedding":["s","d","f"]}}])", "Embedding function 'f' was not found."},
      {R"([{"kind":{"Embedding":{"source_column":"s"}}}])", "Failed to deserialize column definitions: "},
      {R"([{"kind":"Physical","kind":"Physical"}])", "Failed to deserialize column definitions: "},
      {R"([{"kind":"Other"}])", "Failed to deserialize column definitions: "},
      {R"([{}])", "Failed to deserialize column definitions: "},
      {R"({"a":{"kind":"Physical"}})", "Failed to deserialize column definitions: "},
      {"[] x", "Failed to deserialize column definitions: "},
  };
  auto database = connect();
  for (auto& [definitions, text] : cases) {
    auto columns = schema({field("id", int32()), field("s", utf8()), field("s_embedding", utf8()), field("d", utf8())},
                          {{"tamberdb::column_definitions", definitions}});
    auto table = database->create_table("t", columns, {.mode = CreateMode::Overwrite}).value();
    auto added = add(*table, R"([{"id":1}])");
    std::string error = added ? "" : added.error().display();
    EXPECT_TRUE(*text ? error.contains(text) : error.empty()) << definitions << ": " << error;
    EXPECT_EQ(ids(table), *text ? "" : "1");
  }
}

// The vector [length, scale] for each text, or as many of them as `rows` says.
class Lengths final : public EmbeddingFunction {
 public:
  explicit Lengths(float scale, std::optional<size_t> rows = {}) : scale_(scale), rows_(rows) {}
  Result<TypePtr> output_data_type() const override { return fixed_size_list(item_field(float32()), 2); }
  Result<ArrayPtr> compute_embeddings(const ArrayPtr& source) const override {
    std::vector<float> items;
    size_t rows = rows_.value_or(source->length);
    for (size_t i = 0; i < rows; ++i) {
      if (source->text(i) == "bad") return fail(kRuntime, "no such word");
      items.insert(items.end(), {static_cast<float>(source->text(i).size()), scale_});
    }
    return make_fixed_list(TRY(output_data_type()), rows, make_fixed(float32(), std::move(items)));
  }

 private:
  float scale_;
  std::optional<size_t> rows_;
};

class Embeddings : public Databases {
 protected:
  static constexpr std::string_view kDefinitions =
      R"([{"kind":"Physical"},{"kind":{"Embedding":{"source_column":"text","dest_column":null,"embedding_name":"f"}}}])";

  Embeddings() {
    database_->embedding_functions().add("f", std::make_shared<Lengths>(1));
    const std::vector<Embedding> embeddings = {{.source = "text", .function = "f"}};
    table_ = database_->create_table("t", rows({"one"}), {.embeddings = embeddings}).value();
  }

  static RecordBatch rows(const std::vector<std::string>& texts) {
    return RecordBatch::make(texts_, {make_text(texts)}).value();
  }
  // "text length scale" of each row, in the order of the search.
  static std::string found(Table& table, const SearchRequest& request = {}) {
    auto stream = table.search(request);
    if (!stream) return stream.error().display();
    std::string text;
    auto batches = collect(**stream).value();
    for (const RecordBatch& batch : batches) {
      auto items = batch.find("text_embedding")->children[0]->as<float>();
      for (size_t i = 0; i < batch.num_rows; ++i)
        text += fmt::format("{} {} {}, ", batch.find("text")->text(i), items[2 * i], items[2 * i + 1]);
    }
    return text;
  }

  static inline const ArrowSchemaPtr texts_ = schema({field("text", utf8())});
  std::shared_ptr<Database> database_ = connect();
  std::shared_ptr<Table> table_;
};

TEST_F(Embeddings, AreComputedWheneverRowsAreAdded) {
  EXPECT_EQ(table_->schema().value()->metadata.at("tamberdb::column_definitions"), kDefinitions);
  ASSERT_TRUE(table_->add(rows({"three", "four"})));
  EXPECT_EQ(found(*table_), "one 3 1, three 5 1, four 4 1, ");

  database_->embedding_functions().add("f", std::make_shared<Lengths>(2));
  EXPECT_EQ(database_->embedding_functions().function_names(), std::set<std::string>{"f"});
  ASSERT_TRUE(database_->open_table("t").value()->add(rows({"new"}), WriteMode::Overwrite));
  EXPECT_EQ(found(*database_->open_table("t").value()), "new 3 2, ");
  EXPECT_EQ(database_->open_table("t").value()->schema().value()->metadata.at("tamberdb::column_definitions"),
            kDefinitions);

  auto functions = std::make_shared<EmbeddingFunctionRegistry>();
  functions->add("f", std::make_shared<Lengths>(3));
  auto other = Database::connect(folder_, {.embedding_functions = functions}).value()->open_table("t").value();
  ASSERT_TRUE(other->add(rows({"newer"})));
  EXPECT_EQ(found(*other), "new 3 2, newer 5 3, ");

  // An empty list names no columns, so the table keeps them.
  ASSERT_TRUE(other->add(std::vector<RecordBatch>(), WriteMode::Overwrite));
  ASSERT_TRUE(other->add(rows({"last"})));
  EXPECT_EQ(found(*other), "last 4 3, ");
}

TEST_F(Embeddings, TurnTextsIntoQueries) {
  ASSERT_TRUE(table_->add(rows({"four", "a", "seventeen"})));
  EXPECT_EQ(found(*table_, {.limit = 2, .text_to_embed = "words"}), "four 4 1, one 3 1, ");
  EXPECT_TRUE(found(*table_, {.text_to_embed = "a", .vector_column = "text"}).contains("No embedding column"));

  const std::vector<Embedding> two = {{"text", {}, "f"}, {"text", "second", "f"}};
  auto table = database_->create_table("two", rows({"one", "a"}), {.embeddings = two}).value();
  EXPECT_TRUE(found(*table, {.text_to_embed = "a"}).contains(R"(["text_embedding", "second"])"));
  EXPECT_EQ(found(*table, {.limit = 1, .text_to_embed = "b", .vector_column = "second"}), "a 1 1, ");
}

TEST_F(Embeddings, FollowRenamedColumns) {
  auto texts = [](const std::string& name, std::string text) {
    return RecordBatch::make(schema({field(name, utf8())}), {make_text({std::move(text)})}).value();
  };
  ASSERT_TRUE(table_->alter_columns({{.path = "text", .new_name = "words"}}));
  ASSERT_TRUE(table_->add(texts("words", "three")));
  ASSERT_TRUE(
      table_->alter_columns({{.path = "text_embedding", .new_name = "at"}, {.path = "words", .new_name = "w"}}));
  ASSERT_TRUE(table_->add(texts("w", "seventeen")));
  auto nearest = table_->find({.columns = {{"w"}}, .limit = 1, .text_to_embed = "sixteen "});
  ASSERT_TRUE(nearest) << nearest.error().display();
  EXPECT_EQ(to_json(*nearest->batches[0].columns[0]), R"(["seventeen"])");
  auto definition = database_->open_table("t").value()->table_definition().value();
  EXPECT_EQ(definition.schema->fields[1]->name, "at");
  ASSERT_TRUE(definition.columns[1]);
  EXPECT_EQ(definition.columns[1]->source + definition.columns[1]->column(), "wat");

  // Without its source it is a column like others.
  ASSERT_TRUE(table_->drop_columns({"w"}));
  auto row = parse_batch(schema({field("at", definition.schema->fields[1]->type)}), R"([{"at": [1, 2]}])").value();
  EXPECT_TRUE(table_->add(row));
  ASSERT_TRUE(table_->alter_columns({{.path = "at", .new_name = "w"}}));
  EXPECT_TRUE(table_->add(RecordBatch::make(table_->schema().value(), row.columns).value()));
}

// What one does to change the model.
TEST_F(Embeddings, MayTakeTheNameOfADroppedOne) {
  database_->embedding_functions().add("g", std::make_shared<Lengths>(2));
  const std::vector<Embedding> two = {{"text", {}, "f"}, {"text", "second", "g"}};
  auto table = database_->create_table("two", rows({"one"}), {.embeddings = two}).value();
  ASSERT_TRUE(table->drop_columns({"text_embedding"}));
  ASSERT_TRUE(table->alter_columns({{.path = "second", .new_name = "text_embedding"}}));
  EXPECT_TRUE(table->add(rows({"three"})));
  EXPECT_TRUE(table->update("text = 'one'", {{"text", "'a'"}}));
  EXPECT_EQ(found(*table), "three 5 2, a 1 2, ");
}

TEST_F(Embeddings, FollowChangesOfTheirSource) {
  auto columns = schema({field("id", int32()), field("text", utf8())});
  auto parse = [&](std::vector<size_t> some, const char* json) {
    std::vector<ArrowFieldPtr> fields;
    for (size_t i : some) fields.push_back(columns->fields[i]);
    return parse_batch(schema(std::move(fields)), json).value();
  };
  const std::vector<Embedding> embeddings = {{.source = "text", .function = "f"}};
  auto table = database_->create_table("changed", parse({0, 1}, R"([{"id":1,"text":"one"},{"id":2,"text":"three"}])"),
                                       {.embeddings = embeddings});
  ASSERT_TRUE(table);
  ASSERT_TRUE((*table)->update("id = 1", {{"text", "text || '!'"}}));
  EXPECT_EQ(found(**table, {.filter = "id = 1"}), "one! 4 1, ");
  const MergeInsertOptions upsert{.on = {"id"}, .update = true};
  ASSERT_TRUE((*table)->merge_insert(parse({0, 1}, R"([{"id":2,"text":"two"},{"id":3,"text":"seventeen"}])"), upsert));
  EXPECT_EQ(found(**table, {.filter = "id > 1"}), "two 3 1, seventeen 9 1, ");

  // Not where they are set themselves, nor where their source stays, nor where nobody knows the function.
  ASSERT_TRUE((*table)->update("id = 1", {{"text", "'x'"}, {"text_embedding", "[7, 7]"}}));
  ASSERT_TRUE((*table)->update("id = 1", {{"id", "4"}}));
  EXPECT_EQ(found(**table, {.filter = "id = 4"}), "x 7 7, ");
  auto stranger = connect()->open_table("changed").value();
  ASSERT_TRUE(stranger->update("id = 2", {{"text", "'y'"}}));
  EXPECT_EQ(found(*stranger, {.filter = "id = 2"}), "y 3 1, ");
}

TEST_F(Embeddings, FollowEachOther) {
  struct Longer final : EmbeddingFunction {
    Result<TypePtr> output_data_type() const override { return utf8(); }
    Result<ArrayPtr> compute_embeddings(const ArrayPtr& source) const override {
      std::vector<std::string> texts;
      for (size_t i = 0; i < source->length; ++i) texts.push_back(std::string(source->text(i)) + "+");
      return make_text(texts);
    }
  };
  database_->embedding_functions().add("longer", std::make_shared<Longer>());
  const std::vector<Embedding> embeddings = {{"text", "a", "longer"}, {"a", "b", "longer"}};
  auto table = database_->create_table("chain", rows({"one", "two"}), {.embeddings = embeddings}).value();
  ASSERT_TRUE(table->update("text = 'one'", {{"text", "'x'"}}));
  ASSERT_TRUE(table->merge_insert(rows({"new"}), {.on = {"text"}, .update = true}));
  EXPECT_EQ(table->count_rows("a = text || '+' AND b = text || '++'"), 3u);

  // One may take the name of its dropped source.
  ASSERT_TRUE(table->drop_columns({"a"}));
  ASSERT_TRUE(table->alter_columns({{.path = "b", .new_name = "a"}}));
  EXPECT_TRUE(table->merge_insert(rows({"newer"}), {.on = {"text"}, .update = true}));
  EXPECT_TRUE(table->update("text = 'new'", {{"text", "'y'"}}));
  EXPECT_EQ(table->count_rows("a = text || '+'"), 2u);

  // And one that comes later may become the source of another.
  const std::vector<Embedding> three = {{"text", "a", "longer"}, {"a", "b", "longer"}, {"text", "c", "longer"}};
  table = database_->create_table("three", rows({"one"}), {.embeddings = three}).value();
  ASSERT_TRUE(table->drop_columns({"a"}));
  ASSERT_TRUE(table->alter_columns({{.path = "c", .new_name = "a"}}));
  EXPECT_TRUE(table->add(rows({"two"})));
  EXPECT_TRUE(table->update("text = 'one'", {{"text", "'x'"}}));
  EXPECT_EQ(table->count_rows("a = text || '+' AND b = text || '++'"), 2u);
}

TEST_F(Embeddings, ThatFailAddNothing) {
  auto error = [&](std::vector<std::string> texts) {
    auto added = table_->add(rows(texts));
    return added ? "" : added.error().display();
  };
  EXPECT_TRUE(error({"good", "bad"}).contains("Error computing embedding: Runtime error: no such word"));
  database_->embedding_functions().add("f", std::make_shared<Lengths>(1, 1));
  EXPECT_NE(error({"more", "rows"}), "");
  auto brought = table_->schema().value();
  EXPECT_TRUE(table_->add(brought).error().display().contains("Can not append column"));
  EXPECT_EQ(found(*table_), "one 3 1, ");

  // What became of the column's definition must not keep rows out.
  ASSERT_TRUE(table_->drop_columns({"text_embedding"}));
  EXPECT_EQ(error({"more", "rows"}), "");
  EXPECT_EQ(table_->count_rows({}), 3);
}

TEST_F(Embeddings, GetTheTypeOfTheirColumn) {
  auto type = fixed_size_list(item_field(float64()), 2);
  ASSERT_TRUE(table_->alter_columns({{.path = "text_embedding", .type = type}}));
  EXPECT_TRUE(table_->add(rows({"two"})));
  EXPECT_TRUE(table_->update({}, {{"text", "'x'"}}));
  EXPECT_EQ(table_->count_rows("text_embedding[1] = 1"), 2u);
  EXPECT_FALSE(table_->add(table_->take_offsets({0}).value()));  // their texts may have changed since
}

// Also if nobody has registered a function for the new vectors.
TEST_F(Embeddings, MayBeMadeAnewWithOtherVectors) {
  ASSERT_TRUE(table_->drop_columns({"text_embedding"}));
  auto vector = field("text_embedding", fixed_size_list(item_field(float32()), 3));
  ASSERT_TRUE(table_->add_columns(schema({vector})));
  auto own = parse_batch(schema({field("text", utf8()), vector}), R"([{"text":"x","text_embedding":[1,2,3]}])").value();
  EXPECT_TRUE(table_->add(own));
  EXPECT_TRUE(table_->merge_insert(own, {.on = {"text"}, .update = true}));
  EXPECT_FALSE(table_->add(rows({"without"})));
  EXPECT_EQ(table_->count_rows("text_embedding[3] = 3"), 1u);
}

// Its values could be cast to the column's type, but the rows bring their own.
TEST_F(Embeddings, LeaveRoomForColumnsOfTheirName) {
  auto columns = schema({field("text", utf8()), field("text_embedding", list(item_field(int8())))});
  ASSERT_TRUE(table_->drop_columns({"text_embedding"}));
  ASSERT_TRUE(table_->add_columns(schema({field("mine", columns->fields[1]->type)})));
  ASSERT_TRUE(table_->alter_columns({{.path = "mine", .new_name = "text_embedding"}}));
  EXPECT_TRUE(table_->add(parse_batch(columns, R"([{"text":"x","text_embedding":[1,2,3]}])").value()));
  EXPECT_EQ(table_->count_rows("text_embedding[3] = 3"), 1u);
}

// Also texts, in a column of the same name.
TEST_F(Embeddings, LeaveOtherValuesAlone) {
  ASSERT_TRUE(table_->drop_columns({"text_embedding"}));
  ASSERT_TRUE(table_->add_columns(schema({field("text_embedding", utf8())})));
  ASSERT_TRUE(table_->update({}, {{"text_embedding", "'own'"}}));
  EXPECT_TRUE(table_->update({}, {{"text", "'x'"}}));
  EXPECT_EQ(table_->count_rows("text = 'x' AND text_embedding = 'own'"), 1u);
}

// A new model under the old name, with longer vectors: no text may change and keep the vector of the old one.
TEST_F(Embeddings, AreNotLeftBehindByANewModel) {
  struct Longer final : EmbeddingFunction {
    Result<TypePtr> output_data_type() const override { return fixed_size_list(item_field(float32()), 3); }
    Result<ArrayPtr> compute_embeddings(const ArrayPtr& source) const override {
      return make_nulls(TRY(output_data_type()), source->length);
    }
  };
  database_->embedding_functions().add("f", std::make_shared<Longer>());
  EXPECT_FALSE(table_->update({}, {{"text", "'changed'"}}));
  EXPECT_FALSE(table_->merge_insert(rows({"new"}), {.on = {"text"}, .update = true}));
  EXPECT_EQ(found(*table_), "one 3 1, ");
  EXPECT_TRUE(table_->update({}, {{"text", "'own'"}, {"text_embedding", "[5, 6]"}}));
  EXPECT_EQ(found(*table_), "own 5 6, ");
}

TEST_F(Embeddings, StandBesideBlobs) {
  auto blob = field("v", binary(), true, {{"tamber-schema:storage-class", "blob"}});
  auto columns = schema({field("text", utf8()), blob});
  auto table = database_->create_table("blobs", columns, {.embeddings = {{.source = "text", .function = "f"}}}).value();
  ASSERT_TRUE(table->add_columns(schema({field("n", int32())})));
  columns = schema({field("text", utf8()), blob, field("n", int32())});
  EXPECT_TRUE(table->add(parse_batch(columns, R"([{"text":"one","v":"a","n":1}])").value()));
  EXPECT_EQ(to_json(*table->take_offsets({0})), R"([{"text":"one","v":"a","text_embedding":[3.0,1.0],"n":1}])");
}

TEST_F(Databases, LookForNewVersionsAsOftenAsAsked) {
  auto writer = create(*connect(), "t", R"([{"id":1}])").value();
  auto never = connect()->open_table("t").value();
  auto always = connect(std::chrono::nanoseconds(0))->open_table("t").value();
  auto rarely = connect(std::chrono::hours(1))->open_table("t").value();
  ASSERT_TRUE(add(*writer, R"([{"id":2}])"));
  EXPECT_EQ(ids(writer), "1 2");
  EXPECT_EQ(ids(never), "1");
  EXPECT_EQ(ids(always), "1 2");
  EXPECT_EQ(ids(rarely), "1");
  ASSERT_TRUE(add(*never, R"([{"id":3}])"));
  EXPECT_EQ(ids(never), "1 2 3");

  // Once the time is over, a look that finds nothing new doesn't begin it again.
  auto sometimes = connect(std::chrono::milliseconds(300))->open_table("t").value();
  std::this_thread::sleep_for(std::chrono::milliseconds(300));
  EXPECT_EQ(ids(sometimes), "1 2 3");
  ASSERT_TRUE(add(*writer, R"([{"id":4}])"));
  EXPECT_EQ(ids(sometimes), "1 2 3 4");
}

TEST_F(Databases, HandlesThatLookFindTheTableMadeInADroppedOnesPlace) {
  auto database = connect(std::chrono::nanoseconds(0));
  auto held = create(*database, "t", R"([{"id":1}])").value();
  ASSERT_TRUE(add(*held, R"([{"id":2},{"id":3}])"));
  ASSERT_TRUE(database->drop_table("t"));
  EXPECT_FALSE(held->count_rows({}));
  // With fewer versions than the old one had, and with as many.
  auto made = create(*database, "t", R"([{"id":7}])").value();
  EXPECT_EQ(held->count_rows({}), 1);
  ASSERT_TRUE(add(*held, R"([{"id":8}])"));
  EXPECT_EQ(ids(made), "7 8");
  EXPECT_EQ(ids(held), "7 8");
}

TEST_F(Databases, ATableMadeAnewHasNothingOfTheOldOne) {
  auto database = connect();
  for (int gone = 1; gone <= 3; ++gone) {
    auto table = create(*database, "t", R"([{"id":1},{"id":2},{"id":3}])").value();
    ASSERT_TRUE(table->delete_rows(fmt::format("id = {}", gone)));
    EXPECT_EQ(ids(table), gone == 1 ? "2 3" : gone == 2 ? "1 3" : "1 2");
    ASSERT_TRUE(database->drop_table("t"));
  }
}

TEST_F(Databases, StayWhereTheyWereConnected) {
  auto before = std::filesystem::current_path();
  std::filesystem::create_directories(folder_);
  std::filesystem::current_path(folder_);
  auto database = Database::connect("here", {}).value();
  std::filesystem::current_path(before);
  ASSERT_TRUE(create(*database, "t", R"([{"id":1}])"));
  EXPECT_TRUE(std::filesystem::exists(folder_ + "/here/t.tamber"));
  std::filesystem::current_path(folder_ + "/here");
  auto current = Database::connect("", {});
  std::filesystem::current_path(before);
  ASSERT_TRUE(current);
  EXPECT_EQ(ids((*current)->open_table("t")), "1");
  platform::ScopedEnvironment home("HOME", folder_);
  EXPECT_EQ(ids(Database::connect("~/here", {}).value()->open_table("t")), "1");
  EXPECT_FALSE(Database::connect("file://" + folder_ + "/here#x", {}));
  EXPECT_TRUE(Database::connect("s3://b/c?a=1&engine=none", {}).error().message().contains("scheme: 's3+none'"));
  EXPECT_EQ(ids(database->open_table("t")), "1");
}

}  // namespace
}  // namespace tamber::db
