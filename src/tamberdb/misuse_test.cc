// Mistakes of programs end in errors: exceptions from their functions, null pointers, and rows that don't fit together.
#include <gtest/gtest.h>

#include <filesystem>
#include <fstream>

#include "platform/base/random.h"
#include "tamberdb/tamber.h"

namespace tamber::db {
namespace {

const TypePtr kVector = fixed_size_list(item_field(float32()), 2);
const ArrowSchemaPtr kColumns = schema({field("id", int32()), field("name", utf8())});

class Misuse : public testing::Test {
 protected:
  // The table goes on as before.
  void expect_unchanged() {
    EXPECT_EQ(table_->version(), 1u);
    EXPECT_EQ(table_->count_rows(), 2u);
    EXPECT_EQ(table_->add(rows_)->version, 2u);
  }

  RecordBatch rows_ = parse_batch(kColumns, R"([{"id": 1, "name": "a"}, {"id": 2, "name": "b"}])").value();
  std::shared_ptr<Database> database_ = Database::connect("memory:///").value();
  std::shared_ptr<Table> table_ = database_->create_table("t", rows_).value();
};

[[noreturn]] void boom() { throw std::runtime_error("boom"); }

struct ThrowingStream final : BatchStream {
  const ArrowSchemaPtr& schema() const override { return kColumns; }
  Result<std::optional<RecordBatch>> next() override { boom(); }
};
struct ThrowingFunction final : EmbeddingFunction {
  Result<TypePtr> output_data_type() const override { return kVector; }
  Result<ArrayPtr> compute_embeddings(const ArrayPtr&) const override { boom(); }
};
struct ThrowingReranker final : Reranker {
  Result<RecordBatch> rerank_hybrid(std::string_view, const RecordBatch&, const RecordBatch&) const override { boom(); }
};

TEST_F(Misuse, ExceptionsOfAProgramBecomeErrors) {
  auto expect_boom = [](const auto& result) {
    ASSERT_FALSE(result);
    EXPECT_EQ(result.error().kind().domain, ErrorDomain::Database);
    EXPECT_TRUE(result.error().display().contains("Runtime error: boom")) << result.error().display();
    EXPECT_FALSE(result.error().display().contains("bug report")) << result.error().display();
  };
  auto stream = [] { return std::make_unique<ThrowingStream>(); };
  expect_boom(table_->add(stream()));
  expect_boom(table_->merge_insert(stream(), {.on = {"id"}, .update = true}));
  expect_boom(database_->create_table("new", stream()));
  expect_boom(table_->add(rows_, WriteMode::Append, [](const auto&) -> Result<> { boom(); }));
  expect_boom(table_->add_columns(
      {.columns = schema({field("new", int32())}), .values = [](const auto&) -> Result<RecordBatch> { boom(); }}));
  database_->embedding_functions().add("f", std::make_shared<ThrowingFunction>());
  expect_boom(database_->create_table("new", rows_, {.embeddings = {{.source = "name", .function = "f"}}}));
  expect_unchanged();

  ASSERT_TRUE(table_->add_columns({{"at", "CAST(NULL AS INT)"}}));
  auto vectors = schema({field("name", utf8()), field("at", kVector)});
  auto near = database_->create_table("near", parse_batch(vectors, R"([{"name": "a", "at": [1, 2]}])").value()).value();
  ASSERT_TRUE(near->create_index({.column = "name", .index = FtsIndex{}}));
  expect_boom(near->find({.query_vectors = {{1, 2}},
                          .text_query = FtsQuery{MatchQuery{.terms = "a"}},
                          .reranker = std::make_shared<ThrowingReranker>()}));
}

// Each would wait for itself.
TEST_F(Misuse, WritesWithinAWriteOfTheSameTableFail) {
  const std::pair<const char*, std::function<Result<>()>> inner[] = {
      {"add",
       [&]() -> Result<> {
         TRY(table_->add(rows_));
         return {};
       }},
      {"clean_up",
       [&]() -> Result<> {
         TRY(table_->clean_up());
         return {};
       }},
      {"restore", [&] { return table_->restore(); }},
  };
  struct Stream final : BatchStream {
    explicit Stream(std::function<Result<>()> work) : work(std::move(work)) {}
    const ArrowSchemaPtr& schema() const override { return kColumns; }
    Result<std::optional<RecordBatch>> next() override {
      TRY(work());
      return std::nullopt;
    }
    std::function<Result<>()> work;
  };
  struct Function final : EmbeddingFunction {
    explicit Function(std::function<Result<>()> work) : work(std::move(work)) {}
    Result<TypePtr> output_data_type() const override { return kVector; }
    Result<ArrayPtr> compute_embeddings(const ArrayPtr& source) const override {
      TRY(work());
      return make_nulls(kVector, source->length);
    }
    std::function<Result<>()> work;
  };
  database_->embedding_functions().add("f", std::make_shared<Function>([]() -> Result<> { return {}; }));
  table_ = database_->create_table("e", rows_, {.embeddings = {{.source = "name", .function = "f"}}}).value();
  for (const auto& [name, work] : inner) {
    auto expect_refused = [&, name = name](const char* outer, const auto& result) {
      ASSERT_FALSE(result) << name << " in " << outer;
      EXPECT_TRUE(result.error().display().contains("the same Table"))
          << name << " in " << outer << ": " << result.error().display();
    };
    expect_refused("progress", table_->add(rows_, WriteMode::Append, [&](const auto&) { return work(); }));
    expect_refused("add", table_->add(std::make_unique<Stream>(work)));
    expect_refused("merge", table_->merge_insert(std::make_unique<Stream>(work), {.on = {"id"}, .update = true}));
    auto compute = [&](const auto&) -> Result<RecordBatch> {
      TRY(work());
      return RecordBatch();
    };
    expect_refused("a column", table_->add_columns({.columns = schema({field("new", int32())}), .values = compute}));
    database_->embedding_functions().add("f", std::make_shared<Function>(work));
    expect_refused("an embedding", table_->add(rows_));
    expect_refused("an update", table_->update({}, {{"name", "'x'"}}));
  }
  EXPECT_EQ(table_->version(), 1u);

  // Through another Table of the same name it works.
  auto other = database_->open_table("t").value();
  table_ = database_->open_table("t").value();
  uint64_t calls = 0;
  EXPECT_TRUE(table_->add(rows_, WriteMode::Append, [&](const auto&) -> Result<> {
    ++calls;
    TRY(other->add(rows_));
    return {};
  }));
  EXPECT_EQ(table_->count_rows(), 4 + 2 * calls);
}

TEST_F(Misuse, RowsThatDontFitTogetherAreRefused) {
  auto column = [&](size_t at, ArrayPtr values) {
    RecordBatch changed = rows_;
    changed.columns[at] = std::move(values);
    return changed;
  };
  auto vectors = make_fixed_list(kVector, 2, make_fixed(float32(), std::vector<float>(3)));
  BitmapBuilder one;
  one.append(true);
  Rows used = rows_;
  Rows(std::move(used)).read().value();
  std::pair<const char*, std::function<Rows()>> cases[] = {
      {"no stream", [] { return BatchStreamPtr(); }},
      {"no schema", [] { return ArrowSchemaPtr(); }},
      {"a field without a type", [] { return schema({field("id", nullptr)}); }},
      {"an empty batch", [] { return RecordBatch(); }},
      {"rows that were moved", [&] { return std::move(used); }},
      {"no column", [&] { return column(0, nullptr); }},
      {"a short column", [&] { return column(0, make_fixed(int32(), std::vector{1})); }},
      {"narrow values", [&] { return column(0, make_fixed(int32(), std::vector<int8_t>(2))); }},
      {"wide values", [&] { return column(0, make_fixed(int32(), std::vector<int64_t>(2))); }},
      {"floats as integers", [&] { return column(0, make_fixed(int32(), std::vector<float>(2))); }},
      {"short validity",
       [&] {
         return column(0, make_fixed(int32(), std::vector{1, 2}, std::move(one).finish()));
       }},
      {"short vectors",
       [&] {
         return RecordBatch{schema({field("at", kVector)}), 2, {vectors}};
       }},
      {"Latin-1",
       [&] {
         return column(1, make_text({"a", "\xe4"}));
       }},
  };
  for (auto& [name, rows] : cases) {
    auto created = database_->create_table("new", rows());
    ASSERT_FALSE(created) << name;
    EXPECT_TRUE(created.error().is(kInvalidRequest)) << name << ": " << created.error().display();
  }
  EXPECT_FALSE(table_->add(column(0, nullptr)));
  EXPECT_FALSE(table_->merge_insert(column(0, nullptr), {.on = {"id"}, .update = true}));
  expect_unchanged();
}

TEST_F(Misuse, BatchesMayHaveTheirColumnsInAnotherOrder) {
  auto texts = schema({field("a", utf8()), field("b", utf8())});
  auto turned = schema({field("b", utf8()), field("a", utf8())});
  std::vector both{parse_batch(texts, R"([{"a": "a1", "b": "b1"}])").value(),
                   parse_batch(turned, R"([{"a": "a2", "b": "b2"}])").value()};
  auto table = database_->create_table("texts", both).value();
  ASSERT_TRUE(table->merge_insert(both, {.on = {"a"}, .update = true}));
  ASSERT_TRUE(table->add(stream_of(texts, both)));
  EXPECT_EQ(table->count_rows("a = 'a1' AND b = 'b1'"), 2u);
  EXPECT_EQ(table->count_rows("a = 'a2' AND b = 'b2'"), 2u);
  both[1] = parse_batch(schema({field("a", utf8())}), R"([{"a": "a3"}])").value();
  EXPECT_FALSE(table->add(both));
}

TEST_F(Misuse, CancelledWritesChangeNothing) {
  std::stop_source source;
  {
    CancellationScope scope({source.get_token()});
    auto cancel = [&](const auto&) -> Result<> {
      source.request_stop();
      return {};
    };
    EXPECT_FALSE(table_->add(std::vector{rows_, rows_}, WriteMode::Append, cancel));
  }
  expect_unchanged();
}

TEST_F(Misuse, AFileIsNoDatabase) {
  auto file = std::filesystem::path(testing::TempDir()) / make_uuid_text();
  std::ofstream(file) << "text";
  auto database = Database::connect(file);
  std::filesystem::remove(file);
  ASSERT_FALSE(database);
  EXPECT_TRUE(database.error().is(kCreateDir)) << database.error().display();
}

TEST_F(Misuse, RequestsThatMakeNoSenseAreInvalid) {
  auto expect_invalid = [](const auto& result) {
    ASSERT_FALSE(result);
    EXPECT_TRUE(result.error().is(kInvalidRequest)) << result.error().display();
  };
  expect_invalid(table_->find({.filter = "id = = 1"}));
  expect_invalid(table_->count_rows("id = = 1"));
  expect_invalid(table_->delete_rows("id = = 1"));
  expect_invalid(table_->update("id = = 1", {{"id", "1"}}));
  expect_invalid(table_->update({}, {{"id", "1 +"}}));
  expect_invalid(table_->update({}, {{"name", "new text"}}));
  expect_invalid(table_->delete_rows("id = 1 name"));
  expect_invalid(table_->add_columns({{"new", "1 +"}}));
  expect_invalid(table_->merge_insert(rows_, {.on = {"id"}, .remove = true, .remove_if = "id = = 1"}));
  expect_invalid(table_->take_rows({0}, {.computed_columns = {{"new", "1 +"}}}));
  expect_invalid(table_->add_columns(ArrowSchemaPtr()));
  expect_invalid(table_->find({.text_query = FtsQuery{BoostQuery{}}}));
  expect_unchanged();
}

}  // namespace
}  // namespace tamber::db
