/*
 * Checks how writes to a table behave, alone and against each other: rows that are appended,
 * updated and deleted, and columns that are added, altered and dropped. The helpers at the top
 * build a small table, run a write and render its rows or its error as text, so that one string
 * comparison covers both. A Dataset variable keeps the version it stands for, so a second write
 * from the same variable plays a writer that comes late and must join the newer version or report
 * a conflict. Several column functions use this too and change the table from inside their own
 * call, before the new columns are committed. The final test compares random writes with a plain
 * list of rows as its model.
 */
#include <fmt/format.h>
#include <gtest/gtest.h>

#include <map>
#include <random>
#include <thread>

#include "platform/arrow/compute.h"
#include "platform/arrow/text.h"
#include "platform/store/testing.h"
#include "tamber/commit/commit.h"
#include "tamber/dataset/fragment.h"
#include "tamber/read/scanner.h"
#include "tamber/write/columns.h"
#include "tamber/write/delete.h"
#include "tamber/write/fragments.h"
#include "tamber/write/insert.h"
#include "tamber/write/merge_insert.h"
#include "tamber/write/update.h"
#include "tamber/write/written_columns.h"

namespace tamber {
namespace {

using Values = std::vector<std::pair<std::string, std::string>>;
// A change that must fail, with a part of the error text it must give. It is an aggregate, so
// tables of cases can be written as nested braces.
template <class Change>
struct Refused {
  Change change;
  const char* text;
};

// `id` may not be null, `s` and the members of `p` may.
ArrowSchemaPtr columns() {
  return schema({field("id", int32(), false), field("s", utf8()),
                 field("p", struct_type({field("x", int32()), field("y", int32())}))});
}

// The rows are unwrapped right after parsing, so the errors that reach the caller are those of the
// insert. A caller that passes `{}` as options replaces the Append default by the options' own
// default mode.
Result<Dataset> add(const Dataset& table, const ArrowSchemaPtr& columns, std::string_view rows,
                    InsertOptions options = {.mode = WriteMode::Append}) {
  // The rows are JSON text that is parsed against `columns`, and they go in as a stream of a
  // single batch.
  auto stream = stream_of(columns, {parse_batch(columns, rows).value()});
  return insert(table, *stream, options);
}

// Two fragments with the ids 0 to 2 and 3 to 5.
Dataset make_table() {
  // For `from` = 3 the first row is {"id":3,"s":"n3","p":{"x":3,"y":-3}}. Doubled braces are how
  // fmt writes a literal brace, and the first argument puts a comma before each row but the first.
  auto rows = [](int from) {
    std::string json;
    for (int id = from; id < from + 3; ++id)
      json += fmt::format(R"({}{{"id":{},"s":"n{}","p":{{"x":{},"y":{}}}}})", id == from ? "" : ",", id, id, id, -id);
    return "[" + json + "]";
  };
  auto stream = stream_of(columns(), {parse_batch(columns(), rows(0)).value()});
  // The insert makes version 1 and the append version 2, which is why tests of refused writes
  // expect the latest version to be 2 still. Tests call this again while an earlier table is
  // alive, so the same address must start out empty each time: the default mode refuses a dataset
  // that exists.
  return add(insert("memory:///table", *stream, {}).value(), columns(), rows(3)).value();
}

// The rows in their order, or the error.
std::string read(const Result<Dataset>& table, std::optional<std::vector<std::string>> columns = {}) {
  // Errors come back as text like rows do, so a comparison with the expected JSON fails with the
  // message in view.
  if (!table) return table.error().display();
  auto stream = Scanner{.dataset = *table, .columns = std::move(columns)}.stream();
  if (!stream) return stream.error().display();
  auto batches = collect(**stream);
  if (!batches) return batches.error().display();
  // The schema is taken from the stream, since a table without rows may yield no batch to take it
  // from.
  return to_json(concat((*stream)->schema(), *batches).value());
}
// An empty `text` is part of every message, so it asks just for a failure. If the write succeeded
// after all, the output shows the rows it left.
void expect_refused(const Result<Dataset>& result, std::string_view text) {
  EXPECT_TRUE(!result && result.error().display().contains(text)) << read(result) << "\nshould say " << text;
}
// Reads one column and strips what is not a digit, comma or minus: [{"id":0},{"id":-3}] becomes
// "0,-3", and a table without rows becomes "". An error would shrink to the digits and signs in
// its message, so tests that care about errors look at the result first.
std::string ids(const Result<Dataset>& table) {
  std::string text = read(table, {{"id"}});
  std::erase_if(text, [](char c) { return !isdigit(c) && c != ',' && c != '-'; });
  return text;
}

// Lists the folder itself and not the manifest, so files that no version refers to are counted
// too. That is how tests notice what a failed write left behind.
size_t count_files(const Dataset& table) {
  return table.store()->read_directory(data_folder(table.base())).value().size();
}

// Drops the row count that update_rows also returns, so that the result fits read() and ids().
// Without a condition the values are set in all rows.
Result<Dataset> update(const Dataset& table, std::optional<std::string_view> condition, const Values& values) {
  return TRY(update_rows(table, condition, values)).dataset;
}

// `other` has its columns and the members of `p` in another order, so matching by position would
// swap 7 and 8. The result of the first add is only read and `table` stays at its version, so the
// second add starts behind the first and must keep its row.
TEST(Insert, FindsColumnsByName) {
  Dataset table = delete_rows(make_table(), "id > 0").value();
  auto other = schema({field("p", struct_type({field("y", int32()), field("x", int32())})), field("id", int32())});
  EXPECT_EQ(read(add(table, other, R"([{"p":{"y":7,"x":8},"id":9}])")),
            R"([{"id":0,"s":"n0","p":{"x":0,"y":0}},{"id":9,"s":null,"p":{"x":8,"y":7}}])");
  // Beside the row that the other writer added.
  auto less = schema({field("id", int32()), field("p", struct_type({field("y", int32())}))});
  EXPECT_EQ(read(add(table, less, R"([{"p":{"y":7},"id":9}])")),
            R"([{"id":0,"s":"n0","p":{"x":0,"y":0}},{"id":9,"s":null,"p":{"x":8,"y":7}},)"
            R"({"id":9,"s":null,"p":{"x":null,"y":7}}])");
}

// A filter may need just the member that some files lack.
TEST(Insert, MayLackMembersOfNestedStructs) {
  // The same struct type stands both inside another struct and inside a list, so a member left out
  // of `q` is missing at both places.
  auto columns = [](std::vector<ArrowFieldPtr> members) {
    auto inner = field("q", struct_type(std::move(members)));
    return schema({field("p", struct_type({field("n", int32()), inner})), field("l", list(item_field(inner->type)))});
  };
  auto all = columns({field("x", int32()), field("y", int32())}), less = columns({field("x", int32())});
  for (FileVersion version : {FileVersion::V2_0, FileVersion::V2_1}) {
    auto stream =
        stream_of(all, {parse_batch(all, R"([{"p":{"n":1,"q":{"x":2,"y":3}},"l":[{"x":4,"y":5}]}])").value()});
    Dataset table = insert("memory:///members", *stream, {.mode = WriteMode::Overwrite, .version = version}).value();
    table = add(table, less, R"([{"p":{"n":6,"q":{"x":7}},"l":[{"x":8}]},{"p":null,"l":null}])").value();
    // Counting with a filter can read `p.q.y` alone, and the files of the second write have no
    // such column.
    auto count = [&](const char* filter) { return Scanner{.dataset = table, .filter = filter}.count(); };
    // The two rows are the one whose `q` came without `y` and the one whose whole `p` is null.
    EXPECT_EQ(count("p.q.y IS NULL"), 2u) << to_text(version);
    // In the row with a null `p` the comparison `p.n = 6` is null and not true, so just the other
    // row is left.
    EXPECT_EQ(count("p.n = 6 AND p.q.y IS NULL"), 1u) << to_text(version);
    EXPECT_EQ(read(table, {{"p.q.y"}}), R"([{"p.q.y":3},{"p.q.y":null},{"p.q.y":null}])");
  }
}

TEST(Insert, FillsEmptyTablesWithRowsOfTheirType) {
  for (FileVersion version : {FileVersion::Legacy, FileVersion::V2_0, FileVersion::V2_1})
    for (const TypePtr& type : {timestamp(TimeUnit::Second, "+0530"), fixed_size_binary(0)}) {
      // The column takes no nulls, so the row below cannot get by with a missing value and must be
      // encoded as a real one.
      auto column = schema({field("x", type, false)});
      // The stream has a schema but no batches, so the table starts with a column type and no
      // rows.
      auto empty =
          insert("memory:///empty", *stream_of(column, {}), {.mode = WriteMode::Overwrite, .version = version});
      // Version 2.1 has no encoding for values without bytes.
      EXPECT_EQ(empty.has_value(), version != FileVersion::V2_1 || type->id == TypeId::Timestamp) << read(empty);
      // The column takes no nulls, so the validity of the null array is replaced by an empty one
      // and its single slot counts as a value. This works for both types without writing a value
      // as text.
      RecordBatch row{column, 1, {with_validity(*make_nulls(type, 1), {})}};
      if (empty) {
        EXPECT_TRUE(insert(*empty, *stream_of(column, {row}), {.mode = WriteMode::Append})) << type->display();
      }
    }
  // But it has one for nulls.
  auto column = schema({field("x", fixed_size_binary(0))});
  auto rows = stream_of(column, {parse_batch(column, R"([{"x":null}])").value()});
  auto nulls = insert("memory:///nulls", *rows, {.version = FileVersion::V2_1});
  EXPECT_EQ(read(nulls), R"([{"x":null}])");
}

// Tables may have such rows, though none are taken any more.
TEST(Insert, LeftRowsWhosePackedStructsLackMembers) {
  auto columns = [](std::vector<ArrowFieldPtr> members) {
    return schema({field("p", struct_type(std::move(members)), true, {{"packed", "true"}})});
  };
  auto all = columns({field("x", int32()), field("y", int32())}), less = columns({field("x", int32())});
  for (FileVersion version : {FileVersion::V2_0, FileVersion::V2_1}) {
    auto first = stream_of(all, {parse_batch(all, R"([{"p":{"x":1,"y":2}}])").value()});
    Dataset table = insert("memory:///packed", *first, {.mode = WriteMode::Overwrite, .version = version}).value();
    auto rows = stream_of(less, {parse_batch(less, R"([{"p":{"x":3}}])").value()});
    // Fragments are written and committed by hand here, because insert would turn such rows away.
    // They get the table's own schema cut down to the fields of `less`, so that their columns are
    // those of the table.
    auto written =
        write_fragments(*table.store(), table.base(), table.schema()->project(*less).value(), *rows, version);
    // The append names the version it was based on, as commit needs that to tell what happened
    // since.
    table = commit(table, {table.version(), op::Append{written.value()}}).value();
    EXPECT_EQ(read(table), R"([{"p":{"x":1,"y":2}},{"p":{"x":3,"y":null}}])") << to_text(version);
  }
}

// In files of the default version a null struct reads back as a struct of null members. A row that
// leaves out `p` must look just like one that says null, also after an update has written both
// anew.
TEST(Insert, LeavesOutStructsAsIfTheyWereNull) {
  Dataset table = add(make_table(), schema({field("id", int32())}), R"([{"id":9}])").value();
  table = add(table, columns(), R"([{"id":9,"p":null}])").value();
  table = delete_rows(table, "id < 9").value();
  std::string nulls = R"([{"p":{"x":null,"y":null}},{"p":{"x":null,"y":null}}])";
  EXPECT_EQ(read(table, {{"p"}}), nulls);
  // The update touches only `s`, yet the changed rows are written again as a whole, so `p` has to
  // survive another round.
  EXPECT_EQ(read(update(table, {}, {{"s", "'new'"}}), {{"p"}}), nulls);
  // Files of version 2.1 know null structs.
  Dataset newer =
      add(table, columns(), R"([{"id":1,"p":null}])", {.mode = WriteMode::Overwrite, .version = FileVersion::V2_1})
          .value();
  // The first row says null and the second leaves `p` out, and both must read as a null struct and
  // not as one with null members.
  EXPECT_EQ(read(add(newer, schema({field("id", int32())}), R"([{"id":2}])"), {{"p"}}), R"([{"p":null},{"p":null}])");
}

// Checks that members are filled in inside list items, for a list at the top and for one inside a
// struct.
TEST(Insert, FillsWhatItemsLack) {
  using Make = TypePtr (*)(ArrowFieldPtr);
  // The casts give both functions one pointer type, which the braces need to form a single list.
  for (Make list_of : {Make(list), Make(large_list)}) {
    auto columns = [&](std::vector<ArrowFieldPtr> members) {
      TypePtr lists = list_of(item_field(struct_type(std::move(members))));
      return schema({field("l", lists), field("p", struct_type({field("l", lists)}))});
    };
    auto x = field("x", int32()), y = field("y", int32());
    auto whole = columns({x, y});
    // A batch without rows is enough to give the table its schema.
    auto stream = stream_of(whole, {make_empty(whole)});
    Dataset table = insert("memory:///table", *stream, {}).value();
    // The items lack `x`, so the list has to keep its offsets while its struct gains a column of
    // nulls: two items stay two items.
    EXPECT_EQ(read(add(table, columns({y}), R"([{"l":[{"y":1},{"y":2}],"p":{"l":[{"y":3}]}}])")),
              R"([{"l":[{"x":null,"y":1},{"x":null,"y":2}],"p":{"l":[{"x":null,"y":3}]}}])");
  }
}

TEST(Insert, RefusesWhatWouldNotComeBack) {
  Dataset table = make_table();
  // Fields may be null unless told otherwise, so these schemas allow what the table's own `id`
  // does not, and the values themselves must be checked.
  auto id = [](TypePtr type) { return schema({field("id", std::move(type))}); };
  expect_refused(add(table, id(int32()), R"([{"id":9},{"id":null}])"), "contained null values");
  expect_refused(add(table, id(int64()), R"([{"id":9}])"), "Append with different schema: ");
  // `id` is missing here and cannot be filled with nulls, unlike the columns that other tests
  // leave out.
  expect_refused(add(table, schema({field("s", utf8())}), R"([{"s":"x"}])"), "Append with different schema: ");
  // The explicit `{}` takes the place of the Append default, so this tries to create a dataset
  // where there is one.
  expect_refused(add(table, id(int32()), "[]", {}), "Dataset already exists: ");
  // Two members of one name, and the two names that stand for a row's id and address. They are
  // refused for a new table as well as for an overwrite, though there are no rows.
  for (auto& bad : {schema({field("p", struct_type({field("x", int32()), field("x", int32())}))}),
                    schema({field("_rowid", uint64())}), schema({field("_rowaddr", uint64())})}) {
    RecordBatch rows = make_empty(bad);
    auto stream = stream_of(bad, {rows});
    EXPECT_FALSE(insert("memory:///bad", *stream, {}));
    EXPECT_FALSE(add(table, bad, "[]", {.mode = WriteMode::Overwrite}));
  }
  // A refused write must not leave a version, not even an empty one.
  EXPECT_EQ(table.latest_version().value(), 2u);

  // The null is in the dictionary.
  auto words = schema({field("word", dictionary(int8(), utf8()), false)});
  // The one row has index 0 and is not null itself, but the dictionary entry it points to is. A
  // check of the row's validity alone would let this null into a column that takes none.
  auto null = make_dictionary(words->fields[0]->type, 1, Buffer::adopt(std::vector<int8_t>{0}), make_nulls(utf8(), 1));
  for (FileVersion version : {FileVersion::Legacy, FileVersion::V2_0, FileVersion::V2_1})
    EXPECT_FALSE(insert("memory:///words", *stream_of(words, {{words, 1, {null}}}), {.version = version}));
}

TEST(Insert, CutsFilesAtTheirLimit) {
  // Overwrite replaces the six rows of the table, so only the five new ones remain. With at most 2
  // rows in a file they are cut into 2, 2 and 1, thus three fragments.
  Dataset table = add(make_table(), columns(), R"([{"id":6},{"id":7},{"id":8},{"id":9},{"id":10}])",
                      {.mode = WriteMode::Overwrite, .limits = {.max_rows = 2}})
                      .value();
  EXPECT_EQ(ids(table), "6,7,8,9,10");
  EXPECT_EQ(table.fragments().size(), 3u);
}

TEST(Update, ChangesTheRowsThatPassAndNoOthers) {
  Dataset table = delete_rows(make_table(), "id = 1").value();
  // The rows 2 and 4 pass, as 1 is deleted. Expressions see the row as it was: `s` is cast from
  // the old id, so the row with the new id 12 has "2" and not "12". Changed rows come after those
  // that stayed.
  table = update(table, "id IN (1, 2, 4)", {{"id", "p.x + 10"}, {"s", "CAST(id AS STRING)"}}).value();
  EXPECT_EQ(read(table), R"([{"id":0,"s":"n0","p":{"x":0,"y":0}},{"id":3,"s":"n3","p":{"x":3,"y":-3}},)"
                         R"({"id":5,"s":"n5","p":{"x":5,"y":-5}},{"id":12,"s":"2","p":{"x":2,"y":-2}},)"
                         R"({"id":14,"s":"4","p":{"x":4,"y":-4}}])");
  // No row has the id 1 any more, yet the update still commits a version, so callers cannot take a
  // new version as a sign of changed rows.
  auto none = update_rows(table, "id = 1", Values{{"id", "7"}}).value();
  EXPECT_EQ(none.num_rows, 0u);
  EXPECT_EQ(none.dataset.version(), table.version() + 1);
  EXPECT_EQ(ids(update(none.dataset, {}, {{"id", "-id"}})), "0,-3,-5,-12,-14");
}

TEST(Update, FindsMembersOfStructsByName) {
  Dataset table = delete_rows(make_table(), "id <> 3").value();
  // The expression gives `y` before `x`, while the column has them the other way round. By
  // position, 7 would land in `x`.
  table = update(table, {}, {{"p", "named_struct('y', 7, 'x', p.x)"}}).value();
  EXPECT_EQ(read(table, {{"p"}}), R"([{"p":{"x":3,"y":7}}])");
}

TEST(Update, SetsVectorsOfTheirLengthOnly) {
  auto vectors = schema({field("v", fixed_size_list(item_field(float32()), 2))});
  auto stream = stream_of(vectors, {parse_batch(vectors, R"([{"v":[1,2]},{"v":null}])").value()});
  Dataset table = insert("memory:///vectors", *stream, {}).value();
  // Vectors that are too long, too short or empty, and a plain number. The empty text asks for a
  // failure only, whatever its message.
  for (const char* value : {"[1, 2, 3]", "[1]", "[]", "1"}) expect_refused(update(table, {}, {{"v", value}}), "");
  // A null vector can be replaced like any other value, and the row that does not pass keeps its
  // own.
  EXPECT_EQ(read(update(table, "v IS NULL", {{"v", "[-3, 4]"}})), R"([{"v":[1.0,2.0]},{"v":[-3.0,4.0]}])");
}

TEST(Update, KeepsAllDigitsOfLargeNumbers) {
  auto numbers = schema({field("hash", uint64())});
  auto stream = stream_of(numbers, {parse_batch(numbers, R"([{"hash":1}])").value()});
  Dataset table = insert("memory:///numbers", *stream, {}).value();
  // The number is above the largest int64, 9223372036854775807, but fits a uint64. Parsed as a
  // double it would lose its last digits, since a double has just 53 bits for them.
  table = update(table, {}, {{"hash", "12345678901234567890"}}).value();
  EXPECT_EQ(read(table), R"([{"hash":12345678901234567890}])");
  // A fraction is cut off and not rounded, so 2.7 gives 2.
  EXPECT_EQ(read(update(table, {}, {{"hash", "2.7"}})), R"([{"hash":2}])");
}

TEST(Update, RefusesWhatItCannotDo) {
  Dataset table = make_table();
  // The overflow comes from the second row: 2147483647 + 0 still fits an int32, and with the id 1
  // it does not. Two cases look alike but differ, as `1 + ` is unfinished while `1 adn 2` has
  // words left after a complete expression.
  const Refused<Values> cases[] = {
      {{}, "No updates provided"},
      {{{"nope", "1"}}, "Column 'nope' does not exist in dataset schema: "},
      {{{"p.x", "1"}}, "Nested column references are not yet supported. Referenced: p.x"},
      {{{"id", "NULL"}}, "contained null values"},
      {{{"id", "2147483647 + id"}}, "Overflow"},
      {{{"id", "1 + "}}, "sql parser error"},
      {{{"id", "1 adn 2"}}, "Expression is not valid"},
      {{{"_rowaddr", "1"}}, "does not exist"},
  };
  for (auto& [values, text] : cases) expect_refused(update(table, {}, values), text);
  EXPECT_EQ(table.latest_version().value(), 2u);
}

// What two writers that read the same version make of it.
TEST(Writers, ReconcileOrSaySo) {
  using Write = std::function<Result<Dataset>(const Dataset&)>;
  // These makers return writes that run later, so the lambdas capture their strings by value. A
  // reference would dangle once the maker has returned.
  auto set = [](std::string where, std::string value) -> Write {
    return [=](const Dataset& table) { return update(table, where, {{"id", value}}); };
  };
  auto drop = [](std::string where) -> Write {
    return [=](const Dataset& table) { return delete_rows(table, where); };
  };
  // The row gives only `id`, so it can join a table that has gained a column meanwhile only if
  // that column may be null.
  Write more = [](const Dataset& table) { return add(table, schema({field("id", int32())}), R"([{"id":9}])"); };
  auto grow = [](std::string value) -> Write {
    return [=](const Dataset& table) { return add_columns(table, Values{{"n", value}}); };
  };
  const std::string retry = "Retryable commit conflict";
  // Each case has the write that commits first, the one that comes late, and the ids after both,
  // or `retry`. Writes to different rows of one fragment are joined, and writes to the same row
  // conflict. In the case of `more` and `set("true", …)` the new 9 stays 9, because the update
  // covers the rows of the version it read.
  const std::tuple<Write, Write, std::string> cases[] = {
      {set("id = 0", "10"), set("id = 1", "11"), "2,3,4,5,10,11"},
      {set("id = 0", "10"), set("id = 0", "11"), retry},
      {set("id < 3", "id + 10"), set("id < 3", "id + 20"), retry},
      {set("id = 0", "10"), drop("id = 0"), retry},
      {drop("id = 0"), set("id = 1", "11"), "2,3,4,5,11"},
      {drop("id = 0"), drop("id = 0"), retry},
      {drop("id < 3"), set("id = 4", "14"), "3,5,14"},
      {more, set("true", "id + 10"), "9,10,11,12,13,14,15"},
      {grow("id"), drop("id = 0"), retry},
      {more, grow("id"), "0,1,2,3,4,5,9"},
      {grow("CAST(NULL AS INT)"), more, "0,1,2,3,4,5,9"},
      // The new rows would have no value where there must be one.
      {grow("id"), more, retry},
  };
  for (size_t i = 0; i < std::size(cases); ++i) {
    auto& [first, second, expected] = cases[i];
    Dataset table = make_table();
    // The result is dropped on purpose: `table` stays at the old version, so `second` does not
    // know of this commit.
    ASSERT_TRUE(first(table));
    size_t files = count_files(table);
    auto result = second(table);
    // A late write that fails must take its own data files away again, so the count is taken after
    // the first write and compared after the second.
    EXPECT_TRUE(result || count_files(table) == files) << "case " << i;
    // A conflict is told by its kind and shortened to `retry`, as its full message varies. Other
    // errors are shown in full, so that a mismatch explains itself.
    std::string text = result                                        ? ids(result)
                       : result.error().is(kRetryableCommitConflict) ? retry
                                                                     : result.error().display();
    EXPECT_EQ(text, expected) << "case " << i;
  }
}

// Nobody would clean up behind them.
TEST(Writers, LeaveNoRowsOfATableThatWasDropped) {
  Dataset table = make_table();
  // The folder goes while `table` is still held, as when another program drops the table. The
  // append then writes its data before it can notice.
  ASSERT_TRUE(table.store()->remove_directory(table.base()));
  EXPECT_FALSE(add(table, columns(), R"([{"id":9}])"));
  // The folder may be missing or empty, and both are fine. A failed listing therefore counts as no
  // files.
  EXPECT_TRUE(table.store()->read_directory(data_folder(table.base())).value_or(std::vector<std::string>()).empty());
}

TEST(Columns, AreComputedForEveryRow) {
  // The deletions leave a gap at the start of the first fragment and one at the end of the second,
  // so values have to line up with the rows 1, 2 and 3 and not with positions in the file.
  Dataset table = delete_rows(make_table(), "id IN (0, 4, 5)").value();
  // `xy` is p.x - p.y, and as y is -x in this table, the row 3 gives 3 - (-3) = 6.
  table = add_columns(table, Values{{"double", "id * 2"}, {"one", "1"}, {"xy", "p.x - p.y"}}).value();
  EXPECT_EQ(read(table, {{"id", "double", "one", "xy"}}),
            R"([{"id":1,"double":2,"one":1,"xy":2},{"id":2,"double":4,"one":1,"xy":4},)"
            R"({"id":3,"double":6,"one":1,"xy":6}])");
  table = add_columns(table, Values{{"two", "2"}}).value();
  EXPECT_EQ(read(table, {{"two"}}), R"([{"two":2},{"two":2},{"two":2}])");
  // The update writes row 2 anew, with the columns that were added later, and so it moves to the
  // end.
  EXPECT_EQ(read(update(table, "id = 2", {{"double", "0"}}), {{"id", "double"}}),
            R"([{"id":1,"double":2},{"id":3,"double":6},{"id":2,"double":0}])");
}

// Each of them may read batches ahead that take much more memory than its file.
TEST(Columns, OfFewFragmentsAtATimeAreWrittenToABucket) {
  // Counts how many puts overlap and remembers the highest number. Both counters are atomic, as
  // puts come from several threads.
  struct Store : ForwardingStore {
    std::atomic<int> running = 0, most = 0;
    Result<std::string> put(const StorePath& path, const Buffer& bytes, IfExists if_exists) override {
      int now = ++running;
      // Raises `most` to `now` unless it is that high already. A failed exchange loads the current
      // value into `before`, so the loop ends as soon as another thread has stored a number at
      // least as large.
      for (int before = most; now > before && !most.compare_exchange_weak(before, now);) {
      }
      // Without the pause a put could finish before the next one starts, and writes that run side
      // by side would look like single ones.
      std::this_thread::sleep_for(std::chrono::milliseconds(20));
      --running;
      return ForwardingStore::put(path, bytes, if_exists);
    }
  };
  auto store = std::make_shared<Store>();
  constexpr size_t kRows = 2000;
  // As many rows as the limit allows in one file, so that 64 of these batches become 64 fragments.
  RecordBatch part{schema({field("id", int32())}), kRows, {make_fixed(int32(), std::vector<int32_t>(kRows, 1))}};
  Dataset table = insert("custom://store/t", *stream_of(part.schema, std::vector(64, part)),
                         {.limits = {.max_rows = kRows}, .open = {.store = {.client = store}}})
                      .value();
  ASSERT_EQ(table.fragments().size(), 64u);
  // The insert above has put files as well, and its peak must not count for the columns.
  store->most = 0;
  ASSERT_TRUE(add_columns(table, Values{{"n", "id + 1"}}));
  // More than one at a time shows that fragments are written side by side, and 16 is the bound for
  // all 64 of them.
  EXPECT_GT(store->most, 1);
  EXPECT_LE(store->most, 16);
}

TEST(Columns, MayComeFromTheProgram) {
  // Each use gets a table of its own with the rows 1 and 2 in one fragment and 3 in the other.
  auto table = [] { return delete_rows(make_table(), "id IN (0, 4, 5)").value(); };
  auto added = schema({field("n", int64())});
  // The function gets batches with just the columns named in `reads`, here one, and must return as
  // many rows as it was given.
  ColumnFunction count{added, [&](const RecordBatch& rows) -> Result<RecordBatch> {
                         EXPECT_EQ(rows.schema->fields.size(), 1u);
                         return RecordBatch{added, rows.num_rows, {TRY(cast(rows.columns[0], int64()))}};
                       }};
  count.reads = {{"id"}};
  EXPECT_EQ(read(add_columns(table(), count), {{"id", "n"}}), R"([{"id":1,"n":1},{"id":2,"n":2},{"id":3,"n":3}])");

  // Batches of a stream need not follow the fragments. In the good case below they have 1, 0 and 2
  // rows, while the fragments have 2 and 1, so the last batch must be split between them.
  auto from_stream = [&](std::vector<std::string> batches) {
    std::vector<RecordBatch> rows;
    for (auto& json : batches) rows.push_back(parse_batch(added, json).value());
    Dataset before = table();
    auto made = add_columns(before, *stream_of(added, rows));
    // There are two data files before. Success adds one for each fragment, which makes 4, and a
    // failure must leave the 2.
    EXPECT_EQ(count_files(before), made ? 4 : 2);
    return made;
  };
  EXPECT_EQ(read(from_stream({R"([{"n":7}])", "[]", R"([{"n":8},{"n":9}])"}), {{"id", "n"}}),
            R"([{"id":1,"n":7},{"id":2,"n":8},{"id":3,"n":9}])");
  // Two values fill the first fragment, and nothing is left for the row of the second. Too few and
  // too many values are both errors, as they would no longer belong to certain rows.
  expect_refused(from_stream({R"([{"n":7},{"n":8}])"}), "Stream ended before producing values for all rows in dataset");
  expect_refused(from_stream({R"([{"n":7},{"n":8},{"n":9},{"n":0}])"}),
                 "Stream produced more values than expected for dataset");

  // A schema alone adds columns of nulls, so the type says nothing of values and the column must
  // allow nulls.
  EXPECT_EQ(read(add_columns(table(), *added), {{"n"}}), R"([{"n":null},{"n":null},{"n":null}])");
  expect_refused(add_columns(table(), *schema({field("n", int64(), false)})), "All-null columns must be nullable.");
}

TEST(NewFiles, StayWhenAnExceptionHidesWhatBecameOfThem) {
  Dataset table = make_table();
  try {
    NewFiles files(table.place());
    // The guard is handed the files that the table really uses, so the read below fails if its
    // destructor removes them.
    files.add(*table.manifest()->fragments);
    // Leaving by an exception says nothing about whether the commit went through. Files kept in
    // vain only take up room, but removing files of an existing version would destroy it.
    throw std::bad_alloc();  // as a commit may, behind its version
  } catch (const std::bad_alloc&) {
  }
  EXPECT_EQ(read(table, {{"id"}}), R"([{"id":0},{"id":1},{"id":2},{"id":3},{"id":4},{"id":5}])");
}

// The version exists, but its writer has got an error and tries again.
TEST(WrittenColumns, StayIfAVersionHasThem) {
  Dataset table = make_table();
  WrittenColumns done(table);
  done.begin(table, *table.schema());
  for (const FileFragment& fragment : table.fragments())
    done.add(FileFragment(table, Fragment{.id = fragment.id()}), fragment.record());
  // The error says that a manifest was not found, which does not prove the commit went through, so
  // the answer is no. The files must not be given up for that either.
  EXPECT_FALSE(done.keep_if_committed(fail(kNotFound, "its manifest")));
  // Starts a further attempt after the undecided one. The files of the earlier attempt belong to a
  // version, as the read after this shows, and must outlast the new start.
  done.begin(table, Schema());
  EXPECT_EQ(read(table, {{"id"}}), R"([{"id":0},{"id":1},{"id":2},{"id":3},{"id":4},{"id":5}])");
}

TEST(NewFiles, GoWithAWriteThatCameTooLate) {
  Dataset table = make_table();
  ASSERT_TRUE(delete_rows(table, "id = 1"));
  // The row is already deleted in the newer version, so this is a conflict. The deletion file that
  // the attempt may have written must not stay.
  EXPECT_TRUE(delete_rows(table, "id = 1").error().is(kRetryableCommitConflict));
  // Another row of the same fragment can be joined, even though this write knows nothing of the
  // first one.
  Dataset joined = delete_rows(table, "id = 2").value();  // in a file that has both
  auto count = [&](std::string_view folder) {
    return joined.store()->read_directory(joined.base().child(folder))->size();
  };
  // One file from the first delete and one that joins the rows 1 and 2. One more would be a
  // leftover of an attempt that was refused or repeated.
  EXPECT_EQ(count("_deletions"), 2u);
  // One transaction file for each version: two from make_table and two from the deletes that went
  // through, so 4.
  EXPECT_EQ(count("_transactions"), joined.version());
}

// Keeps checkpoints in maps for as long as the object lives. Something that was never saved is an
// empty optional and not an error, so the caller can tell "compute it" from "the store failed".
struct Memory final : ColumnCheckpoint {
  // The key is the fragment's id and the number of the batch in it. Saving the same key again
  // replaces the older values, as a batch may be computed anew.
  std::map<std::pair<uint32_t, uint64_t>, RecordBatch> batches;
  std::map<uint32_t, Fragment> fragments;
  Result<std::optional<RecordBatch>> load_batch(BatchKey key) override {
    auto found = batches.find({key.fragment_id, key.batch_number});
    return found == batches.end() ? std::nullopt : std::optional(found->second);
  }
  Result<> save_batch(BatchKey key, const RecordBatch& values) override {
    batches[{key.fragment_id, key.batch_number}] = values;
    return {};
  }
  Result<std::optional<Fragment>> load_fragment(uint32_t id) override {
    auto found = fragments.find(id);
    return found == fragments.end() ? std::nullopt : std::optional(found->second);
  }
  Result<> save_fragment(const Fragment& fragment) override {
    fragments[fragment.id] = fragment;
    return {};
  }
};

// A program that gives up at some batch computes what is left when it comes again, unless the table has changed.
TEST(Columns, GoOnWhereTheirProgramStopped) {
  auto added = schema({field("n", int64())});
  int calls = 0, most = 3;
  ColumnFunction twice{added, [&](const RecordBatch& rows) -> Result<RecordBatch> {
                         // Refuses the call once `most` of them have gone through. A refused call
                         // is not counted, so `calls` is the number of batches that were computed.
                         if (calls == most) return fail(kInvalidInput, "enough for today");
                         ++calls;
                         std::vector<int64_t> values;
                         for (int32_t id : rows.column<int32_t>(0)) values.push_back(2 * id);
                         return RecordBatch{added, rows.num_rows, {make_fixed(int64(), std::move(values))}};
                       }};
  twice.reads = {{"id"}};
  // Three rows in a fragment make batches of 2 and 1, so the whole table takes 4 calls.
  twice.batch_size = 2;
  auto stopped = [&] {  // in the second of two fragments of three rows
    Dataset table = make_table();
    twice.checkpoint = std::make_shared<Memory>();
    // Three calls cover the first fragment and the first batch of the second, and the fourth
    // fails. Afterwards the limit is lifted, so that the next run can finish.
    calls = 0, most = 3;
    expect_refused(add_columns(table, twice), "enough for today");
    most = 100;
    return table;
  };
  EXPECT_EQ(read(add_columns(stopped(), twice), {{"n"}}), R"([{"n":0},{"n":2},{"n":4},{"n":6},{"n":8},{"n":10}])");
  // Three calls before the stop and one after it: the saved batches were not computed again.
  EXPECT_EQ(calls, 4);
  // A row that went meanwhile stays away, and a column that came keeps its values.
  Dataset changed = add_columns(delete_rows(stopped(), "id = 4").value(), Values{{"m", "-id"}}).value();
  // Row 4 is gone from the result, and row 5 has its own 10 and not the 8 that was meant for row
  // 4.
  EXPECT_EQ(read(add_columns(changed, twice), {{"m", "n"}}),
            R"([{"m":0,"n":0},{"m":-1,"n":2},{"m":-2,"n":4},{"m":-3,"n":6},{"m":-5,"n":10}])");
  // Three calls before the stop and two for what the saved batches could not give after the
  // change.
  EXPECT_EQ(calls, 5);
  // With batches of one row the three calls cover the rows 0 to 2. Then row 0 is deleted: if a
  // saved batch were used for its number alone, row 1 could get the value of row 0.
  twice.batch_size = 1;
  // The batches after one that went get its number.
  EXPECT_EQ(read(add_columns(delete_rows(stopped(), "id = 0").value(), twice), {{"n"}}),
            R"([{"n":2},{"n":4},{"n":6},{"n":8},{"n":10}])");
  // The last batch of each fragment may have no row left.
  twice.checkpoint = nullptr;
  EXPECT_EQ(read(add_columns(delete_rows(make_table(), "id = 2 OR id = 5").value(), twice), {{"n"}}),
            R"([{"n":0},{"n":2},{"n":6},{"n":8}])");
}

TEST(Columns, AreComputedAnewWhereAMergeChangedTheirSource) {
  auto added = schema({field("n", int64())});
  auto some = schema({field("id", int32(), false), field("s", utf8())});
  // In both runs the source changes after the first batch, {0, 1}, is saved. The saved length of
  // "n0" is then out of date, whether the program starts over or add_columns itself meets the
  // merge when it commits.
  for (bool stops : {false, true}) {  // the program, or it goes on and meets a conflict
    Dataset table = make_table();
    int calls = 0;
    ColumnFunction length{added, [&](const RecordBatch& rows) -> Result<RecordBatch> {
                            if (++calls == 2) {  // the first batch is saved
                              Rows changed = parse_batch(some, R"([{"id":0,"s":"longer"}])").value();
                              // Gives only `id` and `s`, so the merge changes one column of a row
                              // and leaves it in its place. The new version goes into `table`,
                              // while add_columns still works on the older one.
                              table =
                                  TRY(merge_insert(table, std::move(changed), {.on = {"id"}, .update = true})).dataset;
                              if (stops) return fail(kInvalidInput, "enough for today");
                            }
                            std::vector<int64_t> values;
                            for (size_t i = 0; i < rows.num_rows; ++i)
                              values.push_back(rows.columns[0]->text(i).size());
                            return RecordBatch{added, rows.num_rows, {make_fixed(int64(), std::move(values))}};
                          }};
    length.reads = {{"s"}};
    length.batch_size = 2;
    length.checkpoint = std::make_shared<Memory>();
    // Takes a copy, because the function assigns to `table` during this call.
    auto made = add_columns(Dataset(table), length);
    EXPECT_EQ(!made, stops);
    // The first value is 6, the length of "longer". A batch reused from the checkpoint would give
    // 2.
    EXPECT_EQ(read(stops ? add_columns(table, length) : made, {{"n"}}),
              R"([{"n":6},{"n":2},{"n":2},{"n":2},{"n":2},{"n":2}])");
    // When it stops, there are 2 calls before and 4 after, as nothing saved is of use. When it
    // goes on, the 4 batches are computed and then the first one again.
    EXPECT_EQ(calls, stops ? 6 : 5);  // the first batch twice, and the one that stopped
  }
}

TEST(Columns, AreComputedFromThoseThatHaveTheNameNow) {
  auto columns = schema({field("price", int64()), field("new_price", int64())});
  auto rows = [&](int64_t price) {
    return parse_batch(columns, fmt::format(R"([{{"price":{},"new_price":{}}}])", price, price * 100)).value();
  };
  auto added = schema({field("twice", int64())});
  // Runs without a checkpoint and with one, since a checkpoint changes which files stay behind.
  for (auto& checkpoint : {std::shared_ptr<Memory>(), std::make_shared<Memory>()}) {
    Dataset table = insert("memory:///prices", *stream_of(columns, {rows(1)}), {}).value();
    bool renamed = false;
    ColumnFunction twice{added, [&](const RecordBatch& rows) -> Result<RecordBatch> {
                           // The first call moves the names on, so that `price` now means the
                           // column with 100, and adds a row with the price 7. The exchange makes
                           // this happen once, although the function is called again for the
                           // repeated work.
                           if (!std::exchange(renamed, true)) {
                             Dataset now = TRY(alter_columns(table, std::vector<ColumnChange>{{"price", "old"}}));
                             now = TRY(alter_columns(now, std::vector<ColumnChange>{{"new_price", "price"}}));
                             TRY(add(now, schema({field("price", int64())}), R"([{"price":7}])"));
                           }
                           std::vector<int64_t> values;
                           for (int64_t price : rows.column<int64_t>(0)) values.push_back(2 * price);
                           return RecordBatch{added, rows.num_rows, {make_fixed(int64(), std::move(values))}};
                         }};
    twice.reads = {{"price"}};
    twice.checkpoint = checkpoint;
    // The values come from the column that bears the name at the commit: 2 * 100 and 2 * 7. The
    // first call saw 1 and returned 2, which must not survive.
    EXPECT_EQ(read(add_columns(table, twice), {{"twice"}}), R"([{"twice":200},{"twice":14}])");
    // With a checkpoint, the caller keeps the first file.
    EXPECT_EQ(count_files(table), checkpoint ? 5u : 4u);
  }
}

TEST(Columns, AreComputedOnceForEachRowWhileOthersAddSome) {
  // `newest` follows the appends that the function makes, while `table` stays at the version that
  // add_columns was given.
  Dataset table = make_table(), newest = table;
  auto added = schema({field("n", int64())});
  uint64_t computed = 0;
  // The function keeps its state when the write is repeated.
  ColumnFunction twice{added, [&, next = 6](const RecordBatch& rows) mutable -> Result<RecordBatch> {
                         // Each of the first five calls adds a row, with the ids 6 to 10, so that
                         // the commit keeps finding fragments without values. The limit lets it
                         // come to an end.
                         if (next < 11) newest = TRY(add(newest, columns(), fmt::format(R"([{{"id":{}}}])", next++)));
                         computed += rows.num_rows;
                         std::vector<int64_t> values;
                         for (int32_t id : rows.column<int32_t>(0)) values.push_back(2 * id);
                         return RecordBatch{added, rows.num_rows, {make_fixed(int64(), std::move(values))}};
                       }};
  twice.reads = {{"id"}};
  EXPECT_EQ(read(add_columns(table, twice), {{"n"}}),
            R"([{"n":0},{"n":2},{"n":4},{"n":6},{"n":8},{"n":10},{"n":12},{"n":14},{"n":16},{"n":18},{"n":20}])");
  // Six rows at the start and five added ones. A higher number would mean that finished fragments
  // were computed again.
  EXPECT_EQ(computed, 11u);
  EXPECT_EQ(count_files(table), 14u);  // seven fragments, each with two
}

// Field ids that only a dropped column had are free again when the last file with them is gone.
TEST(Columns, GetAllTheirValuesThoughFieldIdsBecomeFreeMeanwhile) {
  // After the drop, the file of row 9 still holds the field of the old column. The function
  // deletes that row in its first call, so the field's id can become free while values for `n` are
  // being written.
  Dataset table = add_columns(make_table(), *schema({field("old", int64())})).value();
  table = add(table, schema({field("id", int32()), field("old", int64())}), R"([{"id":9,"old":1}])").value();
  table = drop_columns(table, std::vector<std::string>{"old"}).value();
  auto added = schema({field("n", int64())});
  bool first = true;
  ColumnFunction ones{
      added, [&](const RecordBatch& rows) -> Result<RecordBatch> {
        if (std::exchange(first, false)) TRY(delete_rows(table, "id = 9"));
        return RecordBatch{added, rows.num_rows, {make_fixed(int64(), std::vector<int64_t>(rows.num_rows, 1))}};
      }};
  // If the commit gave `n` another id than the files were written with, its values would read as
  // nulls.
  EXPECT_EQ(read(add_columns(table, ones), {{"n"}}), R"([{"n":1},{"n":1},{"n":1},{"n":1},{"n":1},{"n":1}])");
}

TEST(Columns, HaveValuesInRowsThatARestoreBringsBack) {
  // `whole` keeps the version in which the even ids exist, so that the function can restore it
  // later.
  Dataset whole = make_table(), table = delete_rows(whole, "id % 2 = 0").value();
  auto added = schema({field("n", int64())});
  bool restored = false;
  ColumnFunction twice{
      added, [&](const RecordBatch& rows) -> Result<RecordBatch> {
        std::vector<int64_t> values;
        for (int32_t id : rows.column<int32_t>(0)) values.push_back(2 * id);
        if (!std::exchange(restored, true)) {
          // Brings back 0, 2 and 4 after a batch was read without them, then deletes 5. The files
          // for the new column were begun when the even rows were gone, so their values have to be
          // computed afterwards.
          TRY(delete_rows(TRY(commit(table, {table.version(), op::Restore{whole.version()}})), "id = 5"));
        }
        return RecordBatch{added, rows.num_rows, {make_fixed(int64(), std::move(values))}};
      }};
  twice.reads = {{"id"}};
  EXPECT_EQ(read(add_columns(table, twice), {{"n"}}), R"([{"n":0},{"n":2},{"n":4},{"n":6},{"n":8}])");
}

TEST(Columns, TakeAnotherTypeOfTheirKind) {
  for (FileVersion version : {FileVersion::Legacy, FileVersion::V2_0, FileVersion::V2_1}) {
    auto stream = stream_of(columns(), {parse_batch(columns(), R"([{"id":1,"s":"a","p":{"x":2,"y":3}},
                                                                   {"id":4,"s":"b","p":{"x":5,"y":300}}])")
                                            .value()});
    Dataset table = insert("memory:///table", *stream, {.mode = WriteMode::Overwrite, .version = version}).value();
    table = delete_rows(table, "id = 1").value();
    // In order, a change has the column, its new name, whether it may be null, and its type, and
    // an empty entry leaves that part as it is. 300 fits an int16, and `p.x` gets just a new name.
    const ColumnChange changes[] = {
        {"p.y", "z", {}, int16()}, {"id", {}, true, uint64()}, {"s", {}, {}, large_utf8()}, {"p.x", "x2"}};
    Dataset changed = alter_columns(table, changes).value();
    EXPECT_EQ(read(changed), R"([{"id":4,"s":"b","p":{"x2":5,"z":300}}])") << to_text(version);
    EXPECT_EQ(*changed.schema()->to_arrow(),
              *schema({field("id", uint64()), field("s", large_utf8()),
                       field("p", struct_type({field("x2", int32()), field("z", int16())}))}));
    // The largest uint64, which shows that the column has really taken the wider type. The append
    // is only read here, but its row is committed and counts for the writes below.
    EXPECT_EQ(read(add(changed, schema({field("id", uint64())}), R"([{"id":18446744073709551615}])"), {{"id"}}),
              R"([{"id":4},{"id":18446744073709551615}])");
    // 300 does not fit an int8, whose largest value is 127, and the message must name the value
    // that failed.
    const ColumnChange narrow{"p.z", {}, {}, int8()};
    expect_refused(alter_columns(changed, {&narrow, 1}), "300");
    // A file whose columns all changed is no longer the table's.
    Dataset other = drop_columns(changed, std::vector<std::string>{"p"}).value();
    // The columns `id`, `s` and `p.y` have moved to a new file with their types, and `p.x` was the
    // last one to need the first file. With `p` dropped, one file remains.
    EXPECT_EQ(other.fragments()[0].record().files.size(), 1u);
    // A column of nothing but nulls has no kind yet.
    other = add_columns(other, Values{{"a", "NULL"}}).value();
    const ColumnChange text{"a", {}, {}, utf8()};
    // There are two nulls, although `changed` has one row: the drop was made from `changed` but
    // joined the row that was appended after it.
    EXPECT_EQ(
        read(add(alter_columns(other, {&text, 1}).value(), schema({field("a", utf8())}), R"([{"a":"x"}])"), {{"a"}}),
        R"([{"a":null},{"a":null},{"a":"x"}])");
  }
}

TEST(Columns, TakeNoSecondChangeBelowANewType) {
  auto columns = schema({field("l", list(item_field(int32())))});
  auto stream = stream_of(columns, {parse_batch(columns, R"([{"l":[1,null]}])").value()});
  Dataset table = insert("memory:///lists", *stream, {}).value();
  // The second change names a part of what the first one replaces as a whole, so its path would no
  // longer mean the same thing. The first change alone is fine.
  const ColumnChange changes[] = {{"l", {}, {}, large_list(item_field(int64()))}, {"l.item", {}, {}, int16()}};
  expect_refused(alter_columns(table, changes), R"(Column "l.item" is part of another one that takes a new type)");
  EXPECT_EQ(read(alter_columns(table, {changes, 1})), R"([{"l":[1,null]}])");
}

TEST(Columns, KeepTheirValuesThroughNewNames) {
  Dataset table = delete_rows(make_table(), "id > 1").value();
  // The names trade places in one call. Taken one after the other, the first change would meet a
  // column that still has the name.
  const ColumnChange swap[] = {{"id", "s"}, {"s", "id"}, {"p.x", "z"}};
  table = alter_columns(table, swap).value();
  EXPECT_EQ(read(table), R"([{"s":0,"id":"n0","p":{"z":0,"y":0}},{"s":1,"id":"n1","p":{"z":1,"y":-1}}])");
  // What was dropped does not come back under its old name.
  table = drop_columns(table, std::vector<std::string>{"id", "p.z"}).value();
  EXPECT_EQ(read(table), R"([{"s":0,"p":{"y":0}},{"s":1,"p":{"y":-1}}])");
  // The column gets a name that had strings in the same files a moment ago. Columns are therefore
  // not to be found by name in the files, or "n0" and "n1" would come back.
  table = add_columns(table, Values{{"id", "CAST(NULL AS STRING)"}}).value();
  EXPECT_EQ(read(table, {{"s", "id"}}), R"([{"s":0,"id":null},{"s":1,"id":null}])");
}

TEST(Columns, ReadAsNullsWhereTheRestOfTheirStructWasDropped) {
  auto less = schema({field("id", int32()), field("p", struct_type({field("x", int32())}))});
  // The second row's file has `x` as the only member of `p`.
  Dataset table = add(delete_rows(make_table(), "id > 0").value(), less, R"([{"id":9,"p":{"x":7}}])").value();
  // Once `x` is dropped, that file has nothing left of `p` that the table knows. The row must
  // still show a struct whose `y` is null, and must not get lost.
  EXPECT_EQ(read(drop_columns(table, std::vector<std::string>{"s", "p.x"})),
            R"([{"id":0,"p":{"y":0}},{"id":9,"p":{"y":null}}])");
}

TEST(Columns, RefuseWhatWouldHideOthers) {
  Dataset table = make_table();
  // A struct cannot take a new type even if it is the one it has, as the last case shows.
  const Refused<ColumnChange> changes[] = {
      {{"nope", "x"}, R"(Column "nope" does not exist in the dataset)"},
      {{"s", {}, false}, R"(Column "s" is already nullable and thus cannot be made non-nullable)"},
      {{"s", "id"}, "Duplicate field name"},
      {{"p.x", "y"}, "Duplicate field name"},
      {{"s", "a.b"}, "cannot contain `.`"},
      {{"s", "_rowid"}, "_rowid"},
      {{"s", {}, {}, int32()}, R"(Cannot cast column "s" from Utf8 to Int32)"},
      {{"id", {}, {}, float64()}, R"(Cannot cast column "id" from Int32 to Float64)"},
      {{"p", {}, {}, struct_type({field("x", int32()), field("y", int32())})}, R"(Cannot cast column "p")"},
  };
  for (auto& [change, text] : changes) expect_refused(alter_columns(table, {&change, 1}), text);
  const Refused<Values> added[] = {
      {{{"s", "1"}}, "Column s already exists in the dataset"},
      {{{"a", "1"}, {"a", "2"}}, "added twice"},
      {{{"a", "nope"}}, "nope"},
      {{{"_rowaddr", "1"}}, "_rowaddr"},
      {{{"a", "1 adn 2"}}, "not valid"},
  };
  for (auto& [values, text] : added) expect_refused(add_columns(table, values), text);
  // One unknown name refuses the whole call, so `s` is not dropped along with it.
  const Refused<std::vector<std::string>> dropped[] = {
      {{"s", "nope"}, "Column nope does not exist in the dataset"},
      {{"id", "s", "p"}, "Cannot drop all columns from a dataset"},
  };
  for (auto& [names, text] : dropped) expect_refused(drop_columns(table, names), text);
  EXPECT_EQ(table.latest_version().value(), 2u);
}

TEST(Columns, InListsGoWithTheirListOnly) {
  auto columns = schema({field("id", int32()), field("l", list(item_field(struct_type({field("x", int32())}))))});
  auto stream = stream_of(columns, {parse_batch(columns, R"([{"id":1,"l":[{"x":2}]}])").value()});
  Dataset table = insert("memory:///lists", *stream, {}).value();
  // `item` is the name of a list's element, so this path reaches a member of the structs in the
  // list.
  expect_refused(drop_columns(table, std::vector<std::string>{"l.item.x"}), "lies inside a list");
  EXPECT_EQ(read(drop_columns(table, std::vector<std::string>{"l"})), R"([{"id":1}])");
}

TEST(Delete, TakesConditionsOnly) {
  Dataset table = make_table();
  // Spaces and case do not matter, and a condition that holds for all rows leaves a table with
  // none.
  EXPECT_EQ(ids(delete_rows(table, " TRUE ")), "");
  for (const char* condition : {"1", "id", "id = 1 adn s = 'x'", "id = 1 LIMIT 1", "", "id ="}) {
    // Each condition gets a fresh table, so a delete that goes through by mistake cannot affect
    // the next one.
    Dataset fresh = make_table();
    EXPECT_FALSE(delete_rows(fresh, condition)) << condition;
  }
  // Null does not count as true, so `id = NULL` deletes nothing, and 'n' must match the whole text
  // and not the start of "n0".
  for (const char* condition : {"false", "NULL", "id = NULL", "s = 'n'"})
    EXPECT_EQ(ids(delete_rows(make_table(), condition)), "0,1,2,3,4,5") << condition;
}

// Rows as numbers by column name, changed by the same writes as a table.
using Row = std::map<std::string, std::optional<int64_t>>;

// Brings a table into the form of the model. It reads the columns as int64, so it suits only
// tables without other types.
std::vector<Row> rows_of(const Dataset& table) {
  auto stream = Scanner{table}.stream().value();
  std::vector<Row> rows;
  auto batches = collect(*stream).value();
  for (auto& batch : batches)
    for (size_t i = 0; i < batch.num_rows; ++i) {
      Row& row = rows.emplace_back();
      for (size_t c = 0; c < batch.columns.size(); ++c) {
        // Looking up the name makes an entry even if the value is null, so a null column is
        // present and empty, as in the model.
        auto& value = row[batch.schema->fields[c]->name];
        if (batch.columns[c]->is_valid(i)) value = batch.column<int64_t>(c)[i];
      }
    }
  // Updates move rows to the end, so the order is no part of the comparison, and the model is
  // sorted the same way.
  std::ranges::sort(rows);
  return rows;
}

TEST(Writes, LeaveWhatAListOfRowsWould) {
  for (uint32_t seed = 0; seed < 5; ++seed) {
    // A fixed seed lets a failure be repeated, which is why the messages name the seed, the step
    // and the write.
    std::mt19937 random(seed);
    // Gives 0 to n - 1, so `n` must be above 0, and `below(2)` is a coin toss.
    auto below = [&](int64_t n) { return static_cast<int64_t>(random() % n); };
    ArrowSchemaPtr columns = schema({field("id", int64(), false), field("n", int64())});
    auto stream = stream_of(columns, {});
    Dataset table = insert("memory:///random", *stream, {}).value();
    std::vector<Row> rows;
    int64_t next_id = 0, next_name = 0;
    for (int step = 0; step < 40; ++step) {
      // Columns come, go and change names between steps, so the schema is read anew each time.
      columns = table.schema()->to_arrow();
      // Returns a condition as SQL and as the same test on a model row, and both have to agree on
      // nulls as well.
      auto condition = [&]() -> std::pair<std::string, std::function<bool(const Row&)>> {
        // `k` is 2 to 6 and `r` is 0 to k - 1, so the remainder test can hold for some row.
        int64_t k = below(5) + 2, r = below(k);
        if (below(3) == 0) return {"n IS NULL", [](const Row& row) { return !row.at("n"); }};
        // An empty optional is less than any number, so a null `n` is not above `r`, just as the
        // SQL comparison does not hold for it.
        if (below(3) == 0) return {fmt::format("n > {}", r), [=](const Row& row) { return row.at("n") > r; }};
        return {fmt::format("id % {} = {}", k, r), [=](const Row& row) { return *row.at("id") % k == r; }};
      };
      // The last column, either `n` or one that was added later. Updates, drops and renames below
      // use it, and `what` describes the step for the failure message.
      std::string name = columns->fields.back()->name, what;
      Result<Dataset> made = table;
      switch (below(9)) {
        case 0:
        case 1:
        case 2: {  // add, without some columns and in any order
          auto fields = columns->fields;
          // Leaves out each nullable column one time in four. `id` takes no nulls and so stays,
          // which keeps `fields` from being empty.
          std::erase_if(fields, [&](auto& field) { return field->nullable && below(4) == 0; });
          std::ranges::shuffle(fields, random);
          std::string json;
          // Counts down to 0 inclusive, so there are 1 to 12 rows and the JSON is never an empty
          // list.
          for (int64_t i = below(12); i >= 0; --i) {
            Row row;
            // Makes an empty entry for columns that are left out too, since the table reads them
            // as nulls.
            for (auto& field : columns->fields) row[field->name];
            json += json.empty() ? "[{" : "},{";
            for (auto& field : fields) {
              auto& value = row[field->name];
              // Ids come from a counter and are unique. Other values are null one time in four and
              // otherwise 0 to 19.
              if (!field->nullable || below(4)) value = field->name == "id" ? next_id++ : below(20);
              json += fmt::format(R"({}"{}":{})", field == fields[0] ? "" : ",", field->name,
                                  value ? std::to_string(*value) : "null");
            }
            rows.push_back(row);
          }
          what = "add " + json;
          // The closing brackets end the last row and the list. Files hold at most 1 to 6 rows, so
          // one step may make several fragments.
          made = add(table, schema(fields), json + "}]",
                     {.mode = WriteMode::Append, .limits = {.max_rows = static_cast<uint64_t>(1 + below(6))}});
          break;
        }
        case 3:
        case 4: {  // columns from each other
          auto [text, holds] = condition();
          what = fmt::format("update n, {} where {}", name, text);
          // With `n` as the last column there is just one value to set, as the same column cannot
          // be given two expressions here.
          made = update(table, text, name == "n" ? Values{{"n", "id + 1"}} : Values{{"n", "id + 1"}, {name, "id * 3"}});
          for (Row& row : rows) {
            if (!holds(row)) continue;
            // Both values come from `id`, which the update does not touch, so the order of these
            // two lines does not matter.
            row["n"] = *row["id"] + 1;
            if (name != "n") row[name] = *row["id"] * 3;
          }
          break;
        }
        case 5: {
          auto [text, holds] = condition();
          what = "delete " + text;
          made = delete_rows(table, text);
          // The model drops rows by the same test that the SQL condition was built with.
          std::erase_if(rows, holds);
          break;
        }
        case 6: {
          std::string added = fmt::format("c{}", next_name++);
          bool is_null = below(2);
          what = "grow " + added;
          made = add_columns(table, Values{{added, is_null ? "CAST(NULL AS BIGINT)" : "n * 2"}});
          // A null `n` gives a null product, so the model must check for it before it multiplies.
          for (Row& row : rows) row[added] = !is_null && row["n"] ? std::optional(*row["n"] * 2) : std::nullopt;
          break;
        }
        case 7: {
          // `n` is never dropped or renamed, because the conditions and updates rely on it. This
          // `continue` goes on with the next step of the loop, so nothing is compared.
          if (name == "n") continue;
          what = "drop " + name;
          made = drop_columns(table, {&name, 1});
          for (Row& row : rows) row.erase(name);
          break;
        }
        case 8: {
          if (name == "n") continue;
          ColumnChange change{name, fmt::format("c{}", next_name++)};
          what = fmt::format("rename {} to {}", name, *change.new_name);
          made = alter_columns(table, {&change, 1});
          for (Row& row : rows) {
            // Takes the entry out of the map and puts it back under the new name, so the value
            // moves along. A map's key cannot be changed in place.
            auto node = row.extract(name);
            node.key() = *change.new_name;
            row.insert(std::move(node));
          }
          break;
        }
      }
      // Any failure ends the test, as a single writer has nobody to conflict with.
      ASSERT_TRUE(made) << made.error().display() << ", seed " << seed << ", " << what;
      table = *std::move(made);
      std::ranges::sort(rows);
      ASSERT_EQ(rows_of(table), rows) << "seed " << seed << ", step " << step << ", " << what;
      ASSERT_EQ(table.count_rows().value(), rows.size());
    }
  }
}

}  // namespace
}  // namespace tamber
