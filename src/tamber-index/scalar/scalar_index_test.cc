/*
 * Builds indexes over random rows in memory, asks them conditions, and compares the row addresses
 * they return with those that a full scan selects. The test data is a column of values with a list
 * of row addresses beside it. The random tests query an index after its build, then rewrite it for
 * a compaction, deletions and new rows, and query it again against an expected state that is
 * worked out from the rows themselves. The other tests read index files written by hand, some with
 * inconsistent contents, and count the reads that reach the store.
 */
#include <fmt/ranges.h>
#include <gtest/gtest.h>

#include <functional>
#include <numeric>
#include <random>

#include "platform/arrow/builder.h"
#include "platform/arrow/text.h"
#include "platform/engine/batches.h"
#include "tamber-index/index.h"
#include "tamber-index/scalar/bitmap.h"
#include "tamber-io/testing.h"

namespace tamber {
namespace {

// Random values with many duplicates, and with those that are hard to sort: infinities, NaNs and zeros.
ArrayPtr random_values(const TypePtr& type, size_t count, std::mt19937& random) {
  constexpr double kInfinity = std::numeric_limits<double>::infinity(), kNan = std::nan("");
  std::vector<double> values(count);
  for (double& value : values) {
    // Whole numbers from -10 to 9, so among 10,000 rows a value comes back hundreds of times and
    // an index has to deal with long runs of equal values.
    value = static_cast<int>(random() % 20) - 10;
    // About one float in three is replaced by a special value. The two zeros compare as equal
    // though their bits differ, and the two NaNs differ in their sign.
    if (is_floating(type->id) && random() % 3 == 0)
      value = std::array{-0.0, 0.0, kNan, -kNan, kInfinity, -kInfinity, 0.5}[random() % 7];
  }
  BitmapBuilder valid;
  // On average one row in eight is null.
  for (size_t i = 0; i < count; ++i) valid.append(random() % 8 != 0);
  ArrayPtr numbers = make_fixed(float64(), std::move(values), std::move(valid).finish());
  if (type->id == TypeId::Date32 || type->id == TypeId::Boolean) numbers = cast(numbers, int32()).value();
  // Dictionary columns are cast to the type of their values first, so that the last cast only has
  // to encode them. Twenty numbers give at most twenty distinct strings, few enough for int8 keys.
  if (type->id == TypeId::Dictionary) numbers = cast(numbers, type->value).value();
  // Numbers that the type can't hold become null instead of failing the cast, so a uint8 column,
  // which has no place for -10 to -1, gets many more nulls than the others.
  return cast(numbers, type, {.null_on_failure = true}).value();
}

// Values and their row addresses, matched by position: ids[i] is the address of values[i]. Rows to
// be added start with empty ids, which test_index() fills in.
struct Rows {
  ArrayPtr values;
  std::vector<uint64_t> ids;

  IndexedRows indexed() const {
    RecordBatch all{
        schema({field("v", values->type), field("_rowid", uint64())}), ids.size(), {values, make_fixed(uint64(), ids)}};
    // The input begins with a batch of no rows, which builders must accept.
    std::vector<RecordBatch> batches = {all.slice(0, 0)};
    // Batches of 700 rows, the last one shorter: 10,000 rows give 14 full batches and one of 200.
    for (size_t at = 0; at < ids.size(); at += 700)
      batches.push_back(all.slice(at, std::min<size_t>(700, ids.size() - at)));
    return {ids.size(), rows_in_memory(all.schema, std::move(batches)), nullptr};
  }
};

// 10,000 rows of two fragments, shuffled.
Rows stored(ArrayPtr values, std::mt19937& random) {
  // Expects 10,000 values for the ids to match; a caller with fewer must cut the ids. Fragment 0
  // gets 6,000 rows and fragment 1 the other 4,000. Only the addresses are shuffled, so even a
  // sorted column has its addresses in random order.
  Rows rows{std::move(values), {}};
  for (uint32_t i = 0; i < 10'000; ++i) rows.ids.push_back(row_address(i / 6000, i % 6000));
  std::ranges::shuffle(rows.ids, random);
  return rows;
}

// Row moves: fragment 0 is compacted without every third row, and some rows of fragment 1 are deleted.
RowMovesPtr changes() {
  Compaction compaction;
  for (uint32_t i = 0; i < 6'000; ++i)
    if (i % 3) compaction.kept.insert(row_address(0, i));
  // The new fragment 5 has as many rows as were kept: 6,000 less the 2,000 whose number is
  // divisible by 3. The two counts must stay equal.
  compaction.written = {{5, 4'000}};
  // The rows that exist afterwards. Fragment 0 is left out because the compaction replaced it. The
  // deleted rows of fragment 1 are 0, 7, 14 and so on up to 3,493, all below its 4,000 rows.
  RowIdTreeMap live;
  live.insert_fragment(1);
  live.insert_fragment(5);
  for (uint32_t i = 0; i < 500; ++i) live.remove(row_address(1, i * 7));
  return std::make_shared<const RowMoves>(std::vector{compaction}, std::make_shared<const RowIdTreeMap>(live));
}

// Works out the rows that a rewritten index should know: the old ones at their new addresses,
// without those that are gone, then the added ones. Values and ids are filtered in the same loop,
// so they still match by position.
Rows after(const RowMoves& moves, const Rows& rows, const Rows& added) {
  Rows now{concat(std::array{rows.values, added.values}).value(), {}};
  std::vector<uint32_t> left;
  for (uint32_t i = 0; i < now.values->length; ++i) {
    // The first 10,000 positions are the old rows, as stored() makes them. Added rows were written
    // after the moves, so their addresses are used as they are.
    uint64_t row = i < 10'000 ? moves.now(rows.ids[i]) : added.ids[i - 10'000];
    if (row == kNoRow) continue;
    left.push_back(i);
    now.ids.push_back(row);
  }
  now.values = take(*now.values, left).value();
  return now;
}

// Builds an index of the rows, rewrites it after the row moves, and checks queries on both.
void test_index(std::string_view name, const Rows& rows, Rows added,
                std::function<void(const Rows&, const Index&)> test) {
  // The name must be that of a registered kind, as the result of the search is used unchecked.
  const IndexKind& kind = *std::ranges::find(index_kinds(), name, &IndexKind::name);
  // The store is created once and kept in the lambda, so "a" and "b" are folders of the same store
  // and the files of the build are still there for the rewrite. Each call makes a new cache.
  auto folder = [store = ObjectStore::memory()](std::string_view path) {
    return IndexFolder{store, *StorePath::parse(path), Cache(1 << 20)};
  };
  ASSERT_TRUE(kind.build(rows.indexed(), {}, folder("a"), {}));
  IndexPtr index = kind.open(folder("a")).value();
  test(rows, *index);

  // New rows go to fragment 7, which neither the stored rows nor the row moves use, so their
  // addresses can't collide with others.
  for (uint32_t i = 0; i < added.values->length; ++i) added.ids.push_back(row_address(7, i));
  IndexedRows more = added.indexed();
  IndexPart part{index, changes()};
  auto rewritten = kind.rewrite({&part, 1}, &more, folder("b"), {});
  ASSERT_TRUE(rewritten) << rewritten.error().display();
  // The expected rows come from the same row moves that the rewrite was given.
  test(after(*part.moves, rows, added), *kind.open(folder("b")).value());
}

// Runs a condition twice, through the index and as a scan of all rows, and compares the two sets
// of addresses. The order in which rows are found doesn't matter.
void expect_found(const Rows& all, const Index& index, const ExpressionPtr& condition) {
  const IndexKind& kind = *std::ranges::find(index_kinds(), index.info.type, &IndexKind::name);
  auto query = kind.query(*condition, *all.values->type);
  // A condition that the index kind can't translate is a failure here, since otherwise the
  // comparison would be skipped unnoticed.
  ASSERT_TRUE(query) << condition->display();
  auto found = index.find(*query, all.ids.size(), {});
  ASSERT_TRUE(found) << found.error().display();
  RecordBatch batch{schema({field("v", all.values->type)}), all.ids.size(), {all.values}};
  // The scan evaluates the condition itself, not the translated query, so mistakes in the
  // translation show up too.
  Bitmap selected = bind_expression(condition, *batch.schema).value()->select(batch).value();
  RowIdTreeMap expected;
  selected.for_each_set([&](size_t i) { expected.insert(all.ids[i]); });
  EXPECT_EQ(**found, expected) << condition->display();
}

// Index lookups must give the same rows as a full scan, for all supported conditions: after a build, and after a
// rewrite with rows deleted, moved and added.
TEST(ScalarIndex, FindsWhatTheConditionIsTrueFor) {
  // A fixed seed, so that a failure can be repeated.
  std::mt19937 random(7);
  for (std::string_view name : {"BTree", "Bitmap"}) {
    for (const TypePtr& type : {int64(), uint8(), float64(), float32(), float16(), utf8(), boolean(), date32(),
                                decimal128(10, 2), dictionary(int8(), utf8())}) {
      SCOPED_TRACE(std::string(name) + " of " + type->display());
      Rows rows = stored(random_values(type, 10'000, random), random);
      test_index(name, rows, {random_values(type, 3'000, random), {}}, [&](const Rows& all, const Index& index) {
        // Literals are drawn in the same way as the column, so they often equal stored values,
        // special floats included.
        ArrayPtr some = random_values(type, 12, random);
        // Conditions on a dictionary column compare it with plain values, here strings.
        const TypePtr& plain = type->id == TypeId::Dictionary ? type->value : type;
        auto value = [&] {
          size_t i = random() % 12;
          while (some->is_null(i)) i = random() % 12;
          return literal(cast(some->slice(i, 1), plain).value());
        };
        // Of the 30 rounds, the first asks for nulls, 4 use IN (6, 12, 18 and 24), 5 use BETWEEN
        // (1, 7, 13, 19 and 25), and the other 20 use a comparison. The literals are neither
        // sorted nor distinct, so BETWEEN may have its bounds reversed and IN may repeat a value.
        for (int round = 0; round < 30; ++round) {
          ExpressionPtr v = column("v"), condition;
          if (round == 0)
            condition = is_null(v);
          else if (round % 6 == 0) {
            condition = std::make_shared<const Expression>(
                Expression{.kind = Expression::Kind::In, .args = {v, value(), value(), value()}});
          } else if (round % 6 == 1) {
            condition = std::make_shared<const Expression>(
                Expression{.kind = Expression::Kind::Between, .args = {v, value(), value()}});
          } else {
            constexpr Operator operators[] = {Operator::Equal, Operator::Less, Operator::LessOrEqual, Operator::Greater,
                                              Operator::GreaterOrEqual};
            condition = binary(operators[random() % 5], v, value());
          }
          expect_found(all, index, condition);
        }
      });
    }
  }
}

TEST(ScalarIndex, FindsListsByTheirLabels) {
  std::mt19937 random(3);
  auto lists = [&](size_t count) {
    std::string json;
    for (size_t i = 0; i < count; ++i) {
      // The first list opens the outer array, so count must be at least 1.
      json += i ? "," : "[";
      if (random() % 9 == 0) {
        json += "null";
        continue;
      }
      std::string_view labels[] = {R"("a")", R"("b")", R"("c")", "null"};
      json += '[';
      // Zero to three labels, possibly repeated or null. j counts down to 1, and the last label
      // gets no comma.
      for (size_t j = random() % 4; j > 0; --j) json += std::string(labels[random() % 4]) + (j > 1 ? "," : "");
      json += ']';
    }
    return parse_array(list(item_field(utf8())), json + "]").value();
  };
  Rows rows = stored(lists(10'000), random);
  test_index("LabelList", rows, {lists(3'000), {}}, [&](const Rows& all, const Index& index) {
    // Each text is an array with one list in it, as a literal holds one value. The label "x"
    // occurs in no row, so array_has_all finds nothing for ["c","c","x"] while array_has_any finds
    // the rows with "c".
    for (std::string_view wanted : {R"([["a"]])", R"([["b","a"]])", R"([["x"]])", R"([["c","c","x"]])"})
      for (std::string_view function : {"array_has_any", "array_has_all"})
        expect_found(
            all, index,
            call(std::string(function), {column("v"), literal(parse_array(list(item_field(utf8())), wanted).value())}));
    expect_found(all, index, call("array_has", {column("v"), literal("b")}));
  });
}

// Index files written by other programs.
TEST(ScalarIndex, ReadsWhatOthersWrite) {
  auto folder = [store = ObjectStore::memory()](std::string_view path) {
    return IndexFolder{store, *StorePath::parse(path), Cache::disabled()};
  };
  auto write = [&](std::string_view into, std::string_view name, const ArrowSchemaPtr& columns, std::string_view json) {
    FileWriter file = folder(into).create(name, *columns).value();
    ASSERT_TRUE(file.write(parse_batch(columns, json).value()));
    ASSERT_TRUE(file.finish());
  };
  // Tells the two kinds of failure apart: "refused" if the index doesn't open, "damaged" if it
  // opens but the lookup fails. Otherwise the result is the row addresses, such as "2 3".
  auto rows_of = [&](std::string_view kind, std::string_view into, int64_t value) -> std::string {
    auto index = std::ranges::find(index_kinds(), kind, &IndexKind::name)->open(folder(into));
    if (!index) return "refused";
    ArrayPtr values = make_fixed(int64(), std::vector<int64_t>{value});
    auto found = (*index)->find({.kind = IndexQuery::Kind::In, .values = values}, 100, {});
    return found ? fmt::format("{}", fmt::join(*(*found)->addresses(), " ")) : "damaged";
  };

  // Any page size is allowed; invalid text means 4096.
  std::pair<std::string, std::string_view> sizes[] = {{"2", "2 3"},      {"+2", "2 3"},    {"-2", "refused"},
                                                      {"2 ", "refused"}, {"0", "refused"}, {"3", "refused"}};
  // Five rows in pages of 2 make the three pages that the lookup file lists. Pages of 3 would make
  // two, and pages of 4096 only one. The value 7 ends the first page and begins the second, so
  // finding rows 2 and 3 takes both.
  for (auto& [size, expected] : sizes) {
    write(size, "page_data.tamber", schema({field("values", int64()), field("row_ids", uint64())}),
          R"([{"row_ids":1},{"values":7,"row_ids":2},{"values":7,"row_ids":3},{"values":8,"row_ids":4},
              {"values":9,"row_ids":5}])");
    // The first page starts with the null row, so its entry has no min and a null_count of 1.
    write(size, "page_lookup.tamber",
          schema({field("min", int64()), field("max", int64()), field("null_count", uint32(), false),
                  field("page_idx", uint32(), false)},
                 {{"batch_size", size}}),
          R"([{"max":7,"null_count":1,"page_idx":0},{"min":7,"max":8,"null_count":0,"page_idx":1},
              {"min":9,"max":9,"null_count":0,"page_idx":2}])");
    EXPECT_EQ(rows_of("BTree", size, 7), expected) << size;
  }

  // A row with value 6 was removed without new page boundaries, so a page begins with a 7 too early.
  write("shorter", "page_data.tamber", schema({field("values", int64()), field("row_ids", uint64())}),
        R"([{"values":6,"row_ids":1},{"values":7,"row_ids":2},{"values":7,"row_ids":3},{"values":7,"row_ids":4},
            {"values":7,"row_ids":5}])");
  write("shorter", "page_lookup.tamber",
        schema({field("min", int64()), field("max", int64()), field("null_count", uint32(), false),
                field("page_idx", uint32(), false)},
               {{"batch_size", "2"}}),
        R"([{"min":6,"max":6,"null_count":0,"page_idx":0},{"min":7,"max":7,"null_count":0,"page_idx":1},
            {"min":7,"max":7,"null_count":0,"page_idx":2}])");
  // The pages hold 6 7, then 7 7, then 7, but the first is listed as ending at 6. Going by the
  // listed bounds alone would miss row 2, so the lookup has to fail rather than return part of the
  // rows.
  EXPECT_EQ(rows_of("BTree", "shorter", 7), "damaged");

  // Of two bitmaps for one value, the later one counts.
  ArrowSchemaPtr columns = schema({field("keys", int64()), field("bitmaps", binary())});
  // One serialized set for each key, holding the single row 1, 2 or 3. With the keys 7, 8 and 7,
  // the value 7 has the sets of row 1 and row 3.
  BytesBuilder<int32_t> sets(binary());
  for (uint64_t row : {1, 2, 3}) {
    RowIdTreeMap(std::array{row}).serialize(sets.bytes());
    ASSERT_TRUE(sets.close(true));
  }
  FileWriter file = folder("bits").create("bitmap_page_lookup.tamber", *columns).value();
  ASSERT_TRUE(file.write({columns, 3, {make_fixed(int64(), std::vector<int64_t>{7, 8, 7}), std::move(sets).finish()}}));
  ASSERT_TRUE(file.finish());
  EXPECT_EQ(rows_of("Bitmap", "bits", 7), "3");
}

// In a bucket each read is a request, and a bitmap index has a row for each value.
TEST(ScalarIndex, ReadsBitmapsTogether) {
  auto client = std::make_shared<TestStore>();
  auto store = std::make_shared<ObjectStore>(client);
  auto folder = [&](std::string_view path) { return IndexFolder{store, *StorePath::parse(path), Cache(1 << 20)}; };
  std::vector<int64_t> values(5'000);
  std::iota(values.begin(), values.end(), 0);
  std::mt19937 random(3);
  Rows rows = stored(make_fixed(int64(), std::move(values)), random);
  // stored() makes 10,000 addresses, and there are only 5,000 values.
  rows.ids.resize(5'000);
  ASSERT_TRUE(build_bitmap(rows.indexed(), {}, folder("a"), {}));
  IndexPart part{open_bitmap(folder("a")).value(), changes()};

  std::atomic<int> requests = 0;
  // Set only after the index is built and opened, so that the reads counted are those of the
  // lookup and the rewrite.
  client->before_read = [&](const StorePath&, ByteRange) { ++requests; };
  // Matches 3,999 values, each with a bitmap of its own. Taking the count below also resets it for
  // the rewrite.
  expect_found(rows, *part.index, binary(Operator::Greater, column("v"), literal(1'000)));
  EXPECT_LT(requests.exchange(0), 10) << "to find a range";
  ASSERT_TRUE(rewrite_bitmap({&part, 1}, nullptr, folder("b"), {}));
  EXPECT_LT(requests, 10) << "to follow a compaction";
}

}  // namespace
}  // namespace tamber
