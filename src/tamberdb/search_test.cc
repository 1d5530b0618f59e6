#include "tamberdb/search.h"

#include <fmt/format.h>
#include <gtest/gtest.h>

#include "platform/arrow/text.h"
#include "tamberdb/database.h"
#include "tamberdb/error.h"

namespace tamber::db {
namespace {

using namespace std::chrono_literals;

class Searches : public testing::Test {
 protected:
  // The rows of one column after the other: "id=[1,2] _distance=[0.0,1.0]", or the error.
  std::string found(const SearchRequest& request) { return found(*table_, request); }
  static std::string found(Table& table, const SearchRequest& request) {
    auto result = table.find(request);
    if (!result) return result.error().display();
    std::vector<std::string> columns(result->schema->fields.size());
    for (const RecordBatch& batch : result->batches)
      for (size_t i = 0; i < columns.size(); ++i) columns[i] += to_json(*batch.columns[i]);
    std::string text;
    for (size_t i = 0; i < columns.size(); ++i)
      text += fmt::format("{}{}={}", i ? " " : "", result->schema->fields[i]->name, columns[i]);
    return text;
  }

  std::shared_ptr<Database> database_ = Database::connect("memory:///").value();
  const ArrowSchemaPtr columns_ =
      schema({field("id", int32()), field("name", utf8()), field("at", fixed_size_list(item_field(float32()), 2))});
  std::shared_ptr<Table> table_ =
      database_
          ->create_table("t", parse_batch(columns_, R"([{"id": 1, "name": "red shoe", "at": [0, 0]},
                                                        {"id": 2, "name": "blue shoe", "at": [1, 0]},
                                                        {"id": 3, "name": "red hat", "at": [2, 0]},
                                                        {"id": 4, "name": "green hat", "at": [3, 0]}])")
                                  .value())
          .value();
};

TEST_F(Searches, TakeEverySetting) {
  const std::vector<std::string> id = {"id"}, none;
  const std::pair<SearchRequest, std::string_view> cases[] = {
      {{.columns = id, .limit = 2, .offset = 1}, "id=[2,3]"},
      {{.columns = id, .offset = 9}, "id="},
      {{.columns = id, .computed_columns = {{"n", "id * 2"}, {"up", "upper(name)"}}, .filter = "id > 3"},
       R"(id=[4] n=[8] up=["GREEN HAT"])"},
      {{.columns = none, .computed_columns = {{"d", "_distance + id"}}, .limit = 2, .query_vectors = {{0, 0}}},
       "d=[1.0,3.0] _distance=[0.0,1.0]"},
      {{.columns = none, .computed_columns = {{"row", "_rowid + 1"}}, .limit = 2}, "row=[1,2]"},
      {{.columns = id, .computed_columns = {{"id", "1"}}},
       "tamber error: TamberError(IO): Duplicate column name: id, "},
      {{.columns = id, .computed_columns = {{"x", "nobody"}}}, "tamber error: "},
      {{.columns = id, .limit = 2, .offset = 1, .query_vectors = {{0, 0}}}, "id=[2,3] _distance=[1.0,4.0]"},
      {{.columns = id, .query_vectors = {{0, 0}}, .lower_bound = 1, .upper_bound = 9}, "id=[2,3] _distance=[1.0,4.0]"},
      {{.columns = id, .limit = 2, .query_vectors = {{0, 0}, {3, 0}}},
       "id=[1,2][4,3] _distance=[0.0,1.0][0.0,1.0] query_index=[0,0][1,1]"},
      {{.columns = id, .query_vectors = {{0, 0}, {3, 0, 0}}}, "tamber error: "},
      {{.columns = id, .query_vectors = {{0, 0}}, .vector_column = "nobody"}, "tamber error: "},
      {{.columns = id, .query_vectors = {{0, 0}}, .timeout = 0ns},
       "tamber error: TamberError(IO): Execution error: Query timeout after 0 ms, "},
      {{.columns = id, .query_vectors = {{0, 0}}, .timeout = 1h}, "id=[1,2,3,4] _distance=[0.0,1.0,4.0,9.0]"},
  };
  for (const auto& [request, expected] : cases) {
    std::string text = found(request);
    if (expected.contains("error"))
      EXPECT_TRUE(text.starts_with(expected)) << text;
    else
      EXPECT_EQ(text, expected);
  }
}

TEST_F(Searches, EndWhenTheirResultIsTooLarge) {
  SearchRequest ids{.columns = {{"id"}}};
  EXPECT_EQ(table_->find(ids, 4 * sizeof(int32_t)).value().num_rows(), 4u);
  EXPECT_TRUE(table_->find(ids, 4 * sizeof(int32_t) - 1).error().is(kResultTooLarge));
}

TEST_F(Searches, GiveTheSameThroughAnIndex) {
  std::vector<float> items;
  for (int i = 0; i < 4000; ++i) items.push_back(static_cast<float>(i / 2));
  auto vectors = make_fixed_list(columns_->fields[2]->type, 2000, make_fixed(float32(), std::move(items)));
  auto table =
      database_->create_table("many", RecordBatch::make(schema({field("at", vectors->type)}), {vectors}).value())
          .value();
  ASSERT_TRUE(table->create_index({.column = "at", .index = IvfFlatIndex{.num_partitions = 20}}));
  SearchRequest request{.columns = {{"at"}}, .limit = 150, .query_vectors = {{7, 7}, {1900, 1900}}};
  request.minimum_nprobes = 1;
  EXPECT_EQ(table->find(request).value().num_rows(), 300u);
  // Partitions have 100 rows or so.
  request.maximum_nprobes = 1;
  EXPECT_LT(table->find(request).value().num_rows(), 300u);
  EXPECT_TRUE(table->explain_plan(request)->contains("IVF_FLAT"));
  request.minimum_nprobes = 0;
  auto plan = table->analyze_plan(request).value();
  EXPECT_TRUE(plan.contains(" deltas_searched=2, ")) << plan;  // once for each query
  EXPECT_TRUE(plan.contains(" partitions_ranked=40, partitions_searched=2, ")) << plan;
  // Few rows within a distance are no reason to go on, unless the search has a maximum of partitions.
  request.upper_bound = 1e9f;
  request.maximum_nprobes.reset();
  EXPECT_LT(table->find(request).value().num_rows(), 300u);
  request.maximum_nprobes = 20;
  EXPECT_EQ(table->find(request).value().num_rows(), 300u);
  request.use_index = false;
  EXPECT_EQ(table->find(request).value().num_rows(), 300u);
  EXPECT_FALSE(table->explain_plan(request)->contains("IVF_FLAT"));
}

TEST_F(Searches, OfListsOfVectorsTakeAllQueriesTogether) {
  auto lists = schema({field("id", int32()), field("at", list(item_field(columns_->fields[2]->type)))});
  auto rows = parse_batch(lists, R"([{"id": 1, "at": [[1, 0]]}, {"id": 2, "at": [[0, 1], [1, 0]]}])").value();
  auto table = database_->create_table("lists", rows).value();
  SearchRequest request{.columns = {{"id"}}, .limit = 1, .query_vectors = {{1, 0}, {0, 1}}};
  request.distance_type = DistanceType::Cosine;
  EXPECT_TRUE(found(*table, request).starts_with("id=[2] _distance=")) << found(*table, request);
  EXPECT_FALSE(found(*table, request).contains("query_index"));
  request.query_vectors[1].push_back(0);
  EXPECT_TRUE(found(*table, request).contains("query vectors of 2 and 3 items"));
}

TEST_F(Searches, CompareSignedBytes) {
  auto columns = schema({field("id", int32()), field("at", fixed_size_list(item_field(int8()), 2))});
  auto rows = parse_batch(columns, R"([{"id": 1, "at": [-100, 5]}, {"id": 2, "at": [100, 5]}])").value();
  auto table = database_->create_table("bytes", rows).value();
  SearchRequest request{.columns = {{"id"}}, .query_vectors = {{-90, 0}}};
  EXPECT_EQ(found(*table, request), "id=[1,2] _distance=[125.0,36125.0]");
  request.query_vectors = {{-900, 0}};
  EXPECT_TRUE(found(*table, request).contains("Can't cast value -900.0 to type Int8")) << found(*table, request);
  // Cut to whole numbers, a short vector would have no direction.
  request.query_vectors = {{-0.9f, 0}};
  EXPECT_TRUE(found(*table, request).contains("can't be searched with fractions")) << found(*table, request);
}

TEST_F(Searches, EndWhenTheirTimeIsUp) {
  // Some seconds of computing, if nobody ended it.
  const std::vector<int32_t> numbers(200'000);
  auto many = RecordBatch::make(schema({field("id", int32())}), {make_fixed(int32(), numbers)}).value();
  auto table = database_->create_table("many", std::vector(20, many)).value();
  std::string slow = "id = 0";
  for (int i = 0; i < 30; ++i) slow += fmt::format(" AND sqrt(exp(ln(id + {}))) > 0", i + 1);
  SearchRequest request{.filter = slow, .batch_size = 4096, .timeout = 10ms};
  auto began = std::chrono::steady_clock::now();
  auto error = table->find(request).error();
  EXPECT_LT(std::chrono::steady_clock::now() - began, 20s);
  EXPECT_TRUE(error.is(kQueryTimeout)) << error.display();
  EXPECT_TRUE(error.display().contains("Query timeout after 10 ms")) << error.display();

  auto stream = table->search(request).value();
  std::this_thread::sleep_for(20ms);  // the time begins with the first pull
  auto batch = stream->next();
  while (batch && *batch) batch = stream->next();
  ASSERT_FALSE(batch);
  EXPECT_TRUE(batch.error().is(kQueryTimeout));
  EXPECT_FALSE(stream->next().value());
}

TEST_F(Searches, OfTextsHaveALimitOfTheirOwn) {
  ASSERT_TRUE(table_->create_index({.column = "name", .index = FtsIndex{}}));
  SearchRequest request{.columns = {{"id"}}, .filter = "id > 1", .prefilter = false};
  request.text_query = FtsQuery{MatchQuery{.terms = "red shoe"}};
  EXPECT_EQ(table_->find(request)->num_rows(), 2u);
  request.text_limit = 1;
  EXPECT_EQ(table_->find(request)->num_rows(), 0u);  // the best one is row 1, which the filter drops afterwards
  request.prefilter = true;
  EXPECT_EQ(table_->find(request)->num_rows(), 1u);
}

// Such an index has no rows to lose, so it outlives changes of the table.
TEST_F(Searches, OfTextsGoOnInATableThatWasIndexedWhenEmpty) {
  auto table = database_->create_table("empty", columns_).value();
  ASSERT_TRUE(table->create_index({.column = "name", .index = FtsIndex{}}));
  auto rows = table_->find({})->batches;
  ASSERT_TRUE(table->add(rows));
  SearchRequest request{.columns = {{"id"}}};
  request.text_query = FtsQuery{MatchQuery{.terms = "hat"}};
  auto hats = [&] { return found(*table, request).substr(0, 8); };
  EXPECT_FALSE(table->create_index({.column = "name", .index = FtsIndex{}, .replace = false}));
  ASSERT_TRUE(table->delete_rows("id = 2"));
  EXPECT_EQ(hats(), "id=[3,4]");
  ASSERT_TRUE(table->update("id = 1", {{"name", "'shoe'"}}));
  EXPECT_EQ(hats(), "id=[3,4]");
  ASSERT_TRUE(table->merge_insert(rows, {.on = {"id"}}));
  EXPECT_EQ(hats(), "id=[3,4]");
  ASSERT_TRUE(table->add_columns({{"twice", "id * 2"}}));
  EXPECT_EQ(hats(), "id=[3,4]");
  ASSERT_TRUE(table->optimize());
  EXPECT_EQ(hats(), "id=[3,4]");
}

// An upsert of some columns in many rows writes these columns anew for whole files. Then the index has none of them.
TEST_F(Searches, OfTextsGoOnWhenManyWereReplaced) {
  auto names = schema({field("id", int32()), field("name", utf8())});
  auto make = [&](std::string_view name) {
    std::string rows;
    for (int id = 0; id < 200; ++id) rows += fmt::format(R"({{"id":{},"name":"{}"}},)", id, name);
    return parse_batch(names, "[" + rows.substr(0, rows.size() - 1) + "]").value();
  };
  auto table = database_->create_table("many", make("boot").slice(0, 1)).value();
  ASSERT_TRUE(table->add(make("shoe")));
  ASSERT_TRUE(table->add_columns({{"twice", "id * 2"}}));
  ASSERT_TRUE(table->create_index({.column = "name", .index = FtsIndex{}}));
  ASSERT_TRUE(table->delete_rows("name = 'boot'"));  // the index still names the file that goes
  ASSERT_TRUE(table->merge_insert(make("hat").slice(0, 150), {.on = {"id"}, .update = true}));
  auto count = [&](std::string terms) {
    SearchRequest request{.columns = {{"id"}}, .limit = 1000};
    request.text_query = FtsQuery{MatchQuery{.terms = std::move(terms)}};
    return table->find(request)->num_rows();
  };
  for (int i = 0; i < 2; ++i) {
    EXPECT_EQ(count("hat"), 150u);
    EXPECT_EQ(count("shoe"), 50u);
    ASSERT_TRUE(table->optimize());
  }
  ASSERT_TRUE(table->merge_insert(make("cap"), {.on = {"id"}, .update = true}));
  EXPECT_FALSE(table->create_index({.column = "name", .index = BTreeIndex{}, .replace = false})) << "it is for texts";
  EXPECT_TRUE(table->create_index({.column = "name", .index = FtsIndex{}, .replace = false}));
}

TEST_F(Searches, OfTextsGoOnWhenAllRowsChanged) {
  ASSERT_TRUE(table_->create_index({.column = "name", .index = FtsIndex{}}));
  SearchRequest request{.columns = {{"id"}}};
  request.text_query = FtsQuery{MatchQuery{.terms = "hat"}};
  auto rows = table_->find({})->batches;
  ASSERT_TRUE(table_->update({}, {{"id", "id + 1"}}));
  EXPECT_EQ(found(request).substr(0, 8), "id=[4,5]");
  ASSERT_TRUE(table_->delete_rows("true"));
  EXPECT_EQ(found(request), "id= _score=");
  ASSERT_TRUE(table_->add(rows));
  EXPECT_EQ(found(request).substr(0, 8), "id=[3,4]");
  ASSERT_TRUE(table_->create_index({.column = "name", .index = FtsIndex{.with_position = true}, .name = "new"}));
  EXPECT_FALSE(table_->explain_plan(request)->contains("Scan")) << "the old index is used, which has no rows";
  ASSERT_TRUE(table_->optimize_indices());
  request.text_query = FtsQuery{PhraseQuery{.terms = "red hat"}};
  EXPECT_EQ(found(request).substr(0, 6), "id=[3]") << "the old index is used, which has no positions";
}

TEST_F(Searches, SayWhatTheyDo) {
  ASSERT_TRUE(table_->create_index({.column = "name", .index = FtsIndex{}}));
  SearchRequest request{.filter = "id > 1", .query_vectors = {{0, 0}}};
  auto plan = table_->explain_plan(request).value();
  EXPECT_TRUE(plan.contains("filter=id > ")) << plan;
  EXPECT_TRUE(table_->analyze_plan(request)->starts_with(plan + "rows=3, ms="));

  // A hybrid search is two.
  request.text_query = FtsQuery{MatchQuery{.terms = "hat"}};
  plan = table_->explain_plan(request).value();
  EXPECT_TRUE(plan.contains("MatchQuery: query=hat") && plan.contains("Scan")) << plan;
  request.columns = {{"id"}};
  request.filter.reset();
  EXPECT_TRUE(found(request).starts_with("id=[3,4,")) << found(request);
  request.offset = 1;
  request.limit = 1;
  EXPECT_TRUE(found(request).starts_with("id=[3] ")) << found(request);  // each half finds two rows: 1 and 2, 3 and 4
  request.query_vectors.push_back({1, 1});
  EXPECT_EQ(found(request), "Invalid input, a hybrid search has one query vector");
}

}  // namespace
}  // namespace tamber::db
