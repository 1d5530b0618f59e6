// Columns whose pages of version 2.1 are easy to get wrong: each comes back as it went in, whole and row by row.
#include <gtest/gtest.h>

#include "platform/arrow/compute.h"
#include "platform/arrow/text.h"
#include "tamber-file/reader.h"
#include "tamber-file/writer.h"

namespace tamber {
namespace {

// Used where batches of one column should end up in different pages; the 1000 goes to the same
// option that later tests call `page`. The version is 2.1, as in the default of expect_back().
const FileWriterOptions kSmallPages{FileVersion::V2_1, 1000};

// Writes a column in batches and reads it again in several ways. Returns the file's size.
uint64_t expect_back(std::span<const ArrayPtr> batches, FileWriterOptions options = {FileVersion::V2_1},
                     Metadata metadata = {}) {
  // `batches` must hold at least one array, as the type of the column is taken from the first, and
  // the others must share it for concat() to join them. `metadata` sits on the field, which is how
  // a test asks for a certain encoding.
  auto rows = schema({field("x", batches[0]->type, true, std::move(metadata))});
  auto store = ObjectStore::memory();
  StorePath path = StorePath::parse("file").value();
  auto writer = FileWriter::create(store->create(path), Schema::from_arrow(*rows).value(), options).value();
  for (const ArrayPtr& column : batches) {
    auto written = writer.write({rows, column->length, {column}});
    EXPECT_TRUE(written) << written.error().display();
  }
  auto finished = writer.finish();
  EXPECT_TRUE(finished) << finished.error().display();
  // Without a finished file there is nothing to open. The 0 can't pass for a real size, but it
  // would satisfy an upper bound, so the failure reported above is what counts then.
  if (!finished) return 0;
  ArrayPtr all = concat(batches).value();

  auto reader = FileReader::open(ScanScheduler(store).open(path).value()).value();
  auto projection = FileProjection::whole(*reader.metadata());
  // ASSERT_TRUE leaves only this lambda, not expect_back(), so the callers go on after a mismatch.
  // The array is checked for soundness first, because equal() and to_json() rely on its buffers.
  auto expect = [&](const RowSelection& selection, const ArrayPtr& expected) {
    auto got = reader.read_all(selection, projection);
    ASSERT_TRUE(got) << got.error().display();
    ASSERT_TRUE(check(*got->columns[0], true));
    ASSERT_TRUE(equal(*got->columns[0], *expected)) << selection.text() << "\n"
                                                    << to_json(*got->columns[0]).substr(0, 300) << "\n"
                                                    << to_json(*expected).substr(0, 300);
  };
  expect({}, all);
  // Reads at most 50 single rows, however long the column is: 3000 rows give a step of 61 and the
  // rows 0, 61, ... 2989. The + 1 keeps the step above zero for columns of fewer than 50 rows,
  // which are read row by row in full.
  uint32_t step = static_cast<uint32_t>(all->length / 50 + 1);
  std::vector<uint32_t> some;
  // HasFailure() looks at the whole test so far, so a failure in an earlier column also ends this
  // loop. That keeps one broken layout from printing the same mismatch many times.
  for (uint32_t row = 0; row < all->length && !testing::Test::HasFailure(); row += step) {
    expect(RowSelection::range(row, row + 1), all->slice(row, 1));
    some.push_back(row);
  }
  // The same rows once more, now in one request. For an empty column `some` is empty too, and the
  // result must be an empty column.
  expect(RowSelection::offsets(some), take(*all, some).value());
  return finished->size;
}
// The span points at the caller's array and is only used during the call, so nothing needs to be
// copied.
uint64_t expect_back(const ArrayPtr& column, FileWriterOptions options = {FileVersion::V2_1}, Metadata metadata = {}) {
  return expect_back(std::span(&column, 1), options, std::move(metadata));
}

ArrayPtr parse(const TypePtr& type, std::string_view rows) { return parse_array(type, rows).value(); }

TEST(Layouts, NullsAndEmptyLists) {
  auto lists = list(item_field(int32()));
  auto deep = list(item_field(struct_type({field("a", lists), field("b", utf8())})));
  // The first column has items but no values, the second not even items. The later ones put nulls
  // and empty lists at each level, since a null list, an empty list and a list with a null must
  // stay three different things after reading.
  for (const auto& [type, rows] : std::vector<std::pair<TypePtr, std::string>>{
           {lists, "[[null, null], [null]]"},
           {lists, "[[], null, []]"},
           {lists, "[[], null, [1, null, 2], [], [3]]"},
           {struct_type({field("a", int32())}), R"([null, {"a": null}, null])"},
           {struct_type({field("a", lists)}), R"([null, {"a": null}, {"a": []}, {"a": [1, null]}])"},
           {deep, R"([[{"a": [1, 2], "b": "x"}, null, {"a": [], "b": null}], [{"a": null, "b": ""}], null, []])"},
           {list(item_field(deep)), R"([[[{"a": [null], "b": "x"}], null, []], [], [[null]]])"},
       })
    expect_back(parse(type, rows));
}

TEST(Layouts, PagesWithAndWithoutNullsInOneBatch) {
  std::vector<int64_t> numbers(500, 7);
  auto plain = make_fixed(int64(), numbers);
  // Three batches: all values, all nulls, all values. Nulls in the middle must not spill over into
  // the rows before or behind them.
  expect_back({{plain, make_nulls(int64(), 500), plain}}, kSmallPages);
  auto structs = [&](const ArrayPtr& member) { return make_struct(struct_type({field("a", int64())}), 500, {member}); };
  // The second batch has structs with a null member, the third has null structs. Neither holds a
  // number, yet the rows must come back as {"a": null} and null respectively.
  expect_back({{structs(plain), structs(make_nulls(int64(), 500)), make_nulls(structs(plain)->type, 500)}},
              kSmallPages);
}

TEST(Layouts, WhatLiesInNullListsAndStructsIsLeftOut) {
  auto lists = list(item_field(int32()));
  auto items = make_fixed(int32(), std::vector<int32_t>{1, 2, 3, 4, 5, 6});
  auto offsets = Buffer::adopt(std::vector<int32_t>{0, 2, 4, 6});
  // The value bits of a boolean column serve as a validity bitmap here: rows 0 and 2 are there,
  // row 1 is null. In `hidden` the null list still spans the items 3 and 4, so the rows are [1,
  // 2], null, [5, 6].
  auto null_second = parse(boolean(), "[true, false, true]")->bits;
  auto hidden = make_list(lists, 3, offsets, items, null_second);
  expect_back(hidden);
  // The slice begins with the null list, so its first offset is 2 and not 0.
  expect_back(hidden->slice(1, 2));
  // The lists themselves are all there, but one is in a null struct.
  auto type = struct_type({field("a", lists), field("b", int32(), false)});
  // `b` is declared without nulls but has one in row 1. That is allowed only because the struct is
  // null in that row.
  expect_back(make_struct(type, 3, {make_list(lists, 3, offsets, items), parse(int32(), "[1, null, 3]")}, null_second));
}

TEST(Layouts, WideValues) {
  auto vectors = fixed_size_list(item_field(float32()), 100);
  std::vector<float> floats(50 * 100, 1.5f);
  auto plain = make_fixed_list(vectors, 50, make_fixed(float32(), floats));
  BitmapBuilder all, some;
  all.append(50, true);
  // Rows 0, 3, ... 48 become null, 17 of the 50.
  for (int i = 0; i < 50; ++i) some.append(i % 3 > 0);
  expect_back(plain);
  // The same rows as before, but with a bitmap that has no null in it, instead of no bitmap.
  expect_back(with_validity(*plain, std::move(all).finish()));
  auto nulls = with_validity(*plain, std::move(some).finish());
  expect_back({{plain, nulls}});
  // The offsets 0, 5, ... 50 make ten lists of five items. The texts below use them again.
  std::vector<int32_t> offsets;
  for (int i = 0; i <= 10; ++i) offsets.push_back(i * 5);
  expect_back(make_list(list(item_field(vectors)), 10, Buffer::adopt(offsets), nulls));

  // These have no place for the validity of items, which null vectors don't need.
  BitmapBuilder bits;
  // 3001 bits are 375 bytes and one bit, so a vector doesn't end at a byte boundary.
  bits.append(3001, true);
  auto booleans = fixed_size_list(item_field(boolean()), 3001);
  expect_back({{make_fixed_list(booleans, 1, make_boolean(std::move(bits).finish())), make_nulls(booleans, 1)}});

  std::vector<std::string> texts;
  // Lengths run from 0 to 600 in steps of 100. With the validity from above, row 7 is an empty
  // text and row 21 a null with an empty text behind it.
  for (int i = 0; i < 50; ++i) texts.push_back(std::string(i % 7 * 100, static_cast<char>('a' + i % 26)));
  for (const auto& type : {utf8(), large_binary()}) {
    auto column = with_validity(*make_text(texts, type), nulls->validity);
    expect_back(column);
    // A large_list has offsets of 64 bits, so the 32-bit ones are copied into wider ones.
    expect_back(make_list(large_list(item_field(type)), 10,
                          Buffer::adopt(std::vector<int64_t>(offsets.begin(), offsets.end())), column));
  }
}

TEST(Layouts, ManyEmptyListsBetweenFewValues) {
  // More levels than a chunk can hold, and more than 65,535 of them.
  size_t rows = 100'000;
  for (const auto& item : {boolean(), int8(), int64()}) {
    std::vector<int32_t> offsets = {0};
    // A list has one item or none. Items occur only in the first 5000 rows of each 40,000, in
    // every third row: 5000 items in all, with 35,003 empty lists between row 4998 and row 40,002.
    for (size_t i = 0; i < rows; ++i) offsets.push_back(offsets.back() + (i % 40'000 < 5000 && i % 3 == 0));
    std::vector<int8_t> values(offsets.back());
    // Only 0 and 1, so that the cast to boolean loses nothing.
    for (size_t i = 0; i < values.size(); ++i) values[i] = i % 2;
    auto items = cast(make_fixed(int8(), values), item).value();
    auto lists = make_list(list(item_field(item)), rows, Buffer::adopt(offsets), items);
    // Less than ten bytes a row, though 95,000 of the rows hold no item.
    EXPECT_LT(expect_back(lists), 1'000'000u);
    // The nested column below has two rows, one of 10 lists and one of 99,990. Booleans get a
    // smaller nested case after the loop.
    if (item->id == TypeId::Boolean) continue;
    // All of it in one row, which cannot be cut.
    expect_back(
        make_list(list(item_field(lists->type)), 2, Buffer::adopt(std::vector<int32_t>{0, 10, int32_t(rows)}), lists));
  }
  // A row without any value, beside others.
  std::string empty;
  for (int i = 0; i < 20'000; ++i) empty += "[],";
  auto lists = list(item_field(list(item_field(boolean()))));
  // The first batch is a single row of 20,002 lists with two null items and not one value; the
  // second batch has the only value.
  expect_back({{parse(lists, "[[[null]," + empty + "[null]]]"), parse(lists, "[[[true]]]")}});
}

TEST(Layouts, LongRows) {
  std::vector<int32_t> numbers(60'000);
  for (size_t i = 0; i < numbers.size(); ++i) numbers[i] = static_cast<int32_t>(i % 1000);
  // Rows of 10, 49,990, 1 and 9,999 items, so short rows lie directly beside long ones.
  expect_back(make_list(list(item_field(int32())), 4,
                        Buffer::adopt(std::vector<int32_t>{0, 10, 50'000, 50'001, 60'000}),
                        make_fixed(int32(), numbers)));
}

TEST(Layouts, FieldsMayAskForOne) {
  std::vector<std::string> texts;
  // Every 50th text has 10,000 x's, the others at most 19. The number at the end makes each text
  // different, so swapped rows are noticed.
  for (int i = 0; i < 300; ++i) texts.push_back(std::string(i % 50 ? i % 20 : 10'000, 'x') + std::to_string(i));
  for (const char* layout : {"miniblock", "FullZip"})
    expect_back(make_text(texts), {FileVersion::V2_1}, {{"tamber-encoding:structural-encoding", layout}});
}

TEST(Layouts, PackedStructs) {
  auto type = struct_type({field("a", int32()), field("b", float64())});
  std::vector<int32_t> a(3000);
  std::vector<double> b(3000);
  for (int i = 0; i < 3000; ++i) a[i] = i, b[i] = i / 2.0;
  auto column = make_struct(type, 3000, {make_fixed(int32(), a), make_fixed(float64(), b)});
  expect_back(column, {FileVersion::V2_1}, {{"packed", "TRUE"}});
  expect_back(column, {FileVersion::V2_0}, {{"packed", "true"}});

  // The members take 2 and 3 bytes, so a row has 5, and the second member is itself a vector.
  auto wide = struct_type({field("a", int16()), field("b", fixed_size_list(item_field(int8()), 3))});
  auto first = parse(wide, R"([{"a": 1, "b": [2, 3, 4]}, {"a": 5, "b": [6, 7, 8]}])");
  auto second = parse(wide, R"([{"a": 9, "b": [10, 11, 12]}])");
  // The smallest possible limit above zero, and one far above what these two or three rows need.
  for (uint64_t page : {1, 1000}) {
    EXPECT_GT(expect_back(std::vector{first, second}, {FileVersion::V2_0, page}, {{"tamber-encoding:packed", ""}}), 0u);
    // A column of no rows must still give a file that can be opened and read.
    EXPECT_GT(expect_back(first->slice(0, 0), {FileVersion::V2_0, page}, {{"packed", "true"}}), 0u);
  }

  for (FileVersion version : {FileVersion::V2_0, FileVersion::V2_1}) {
    // Tells whether the whole way from create() to finish() went well; a refusal at any of the
    // three steps counts. `column` must have exactly two rows, as the batch says so.
    auto write = [&](const TypePtr& type, std::string_view column) {
      auto rows = schema({field("x", type, true, {{"packed", "true"}})});
      auto writer = FileWriter::create(ObjectStore::memory()->create(StorePath::parse("file").value()),
                                       Schema::from_arrow(*rows).value(), {version});
      return writer && writer->write({rows, 2, {parse(type, column)}}) && writer->finish();
    };
    EXPECT_TRUE(write(type, R"([{"a": 1, "b": 2}, {"a": 1, "b": 3}])"));
    // The type is the same as in the line above, so it is the null in the data that is refused,
    // not a field that may have nulls.
    EXPECT_FALSE(write(type, R"([{"a": 1, "b": 2}, {"a": 1, "b": null}])")) << "there is no place for nulls of members";
    // A boolean takes one bit and a text any number of bytes: neither has a fixed width in whole
    // bytes.
    EXPECT_FALSE(write(struct_type({field("a", boolean())}), R"([{"a": true}, {"a": true}])"));
    EXPECT_FALSE(write(struct_type({field("a", utf8())}), R"([{"a": "x"}, {"a": "y"}])"));
  }
}

// What a table says of a column may not fit the file, if somebody damaged or mixed them up.
TEST(Layouts, PackedStructsOfOtherTypesAreRefused) {
  auto packed = [](const TypePtr& a) {
    auto pair = struct_type({field("a", a), field("b", int32())});
    return Schema::from_arrow(*schema({field("x", pair, true, {{"packed", "true"}})})).value();
  };
  for (FileVersion version : {FileVersion::V2_0, FileVersion::V2_1}) {
    auto store = ObjectStore::memory();
    StorePath path = StorePath::parse("file").value();
    Schema stored = packed(int8());
    auto writer = FileWriter::create(store->create(path), stored, {version}).value();
    ASSERT_TRUE(writer.write(parse_batch(stored.to_arrow(), R"([{"x": {"a": 1, "b": 2}}])").value()));
    ASSERT_TRUE(writer.finish());
    auto reader = FileReader::open(ScanScheduler(store).open(path).value()).value();
    // The schema to read with comes from the test instead of the file, so it can contradict the
    // pages. Values and error message come back as one string, so both can be compared the same
    // way.
    auto read = [&](const TypePtr& a) {
      auto got = reader.read_all({}, FileProjection::of(packed(a), std::vector{0}, std::vector{0}));
      return got ? to_json(*got->columns[0]) : got.error().message();
    };
    EXPECT_EQ(read(int8()), R"([{"a":1,"b":2}])");
    // The message has to name the type that was stored, Int8, whichever type was asked for.
    for (const TypePtr& other : {int64(), float32(), decimal128(10, 2), utf8()})
      EXPECT_TRUE(read(other).contains("a packed struct has a member of type Int8")) << read(other);
  }
}

TEST(Layouts, LargeValuesLieBesideThePages) {
  std::vector<std::string> values = {"", std::string(100'000, 'a'), "b", std::string(70'000, 'c')};
  auto blobs = make_text(values, large_binary());
  auto nulls = make_nulls(large_binary(), 2);
  Metadata metadata = {{"tamber-encoding:blob", ""}};
  // The second batch has only nulls, and the third is a slice that starts at the value of 100,000
  // bytes.
  for (uint64_t page : {1, 1000})
    expect_back(std::vector{blobs, nulls, blobs->slice(1, 2)}, {FileVersion::V2_0, page}, metadata);
  expect_back(nulls, {FileVersion::V2_0}, metadata);

  // Other programs know such a column by its encoding. Who asks for places gets them, without the values.
  auto store = ObjectStore::memory();
  StorePath path = StorePath::parse("file").value();
  auto rows = schema({field("x", large_binary(), true, metadata)});
  auto writer = FileWriter::create(store->create(path), Schema::from_arrow(*rows).value()).value();
  ASSERT_TRUE(writer.write({rows, 6, {concat(std::vector{blobs, nulls}).value()}}));
  ASSERT_TRUE(writer.finish());
  // The length is given because the last byte is zero, where a string_view made from the literal
  // alone would end.
  EXPECT_TRUE(store->read(path)->text().contains(std::string_view("\x1A\x04\x0A\x02\x0A\x00", 6)));
  ScanScheduler scheduler(store);
  auto reader = FileReader::open(scheduler.open(path).value()).value();
  // Taken after opening, so that the bytes read for the metadata up to here don't count below.
  uint64_t before = scheduler.statistics().bytes_read;
  Schema places{{blob_description_field()}, {}};
  places.fields[0].id = 0;
  auto got = reader.read_all({}, FileProjection::of(places, std::vector{0}, std::vector{0})).value();
  // Values start at multiples of kPageAlignment. 100,000 leaves a remainder of 32, so 32 bytes of
  // padding follow and the next value is at 100,032; that one byte ends at 100,033, and 63 more
  // lead to 100,096. The empty value takes no room.
  EXPECT_EQ(to_json(*got.columns[0]),
            R"([{"position":0,"size":0},{"position":0,"size":100000},{"position":100032,"size":1},)"
            R"({"position":100096,"size":70000},null,null])");
  // The values alone have more than 170,000 bytes, so this bound fails as soon as one of the large
  // ones is fetched.
  EXPECT_LT(scheduler.statistics().bytes_read - before, 200u);
  // The same metadata on binary() instead of large_binary() is refused by create(), before there
  // are any rows.
  EXPECT_FALSE(FileWriter::create(store->create(path),
                                  Schema::from_arrow(*schema({field("x", binary(), true, metadata)})).value()));
}

TEST(Layouts, TextsMayBeListsOfBytes) {
  // 195, 164 is "ä" in UTF-8, while the byte 255 never occurs in UTF-8. So rows 0 to 4 can be read
  // as texts and row 5 can't.
  auto bytes = parse(list(field("item", uint8(), false)), "[[97], null, [], [195, 164], [98, 99], [255]]");
  auto store = ObjectStore::memory();
  StorePath path = StorePath::parse("file").value();
  auto rows = schema({field("x", bytes->type)});
  auto writer = FileWriter::create(store->create(path), Schema::from_arrow(*rows).value(), {.column_cache_bytes = 1});
  ASSERT_TRUE(writer->write({rows, 4, {bytes->slice(0, 4)}}));
  ASSERT_TRUE(writer->write({rows, 2, {bytes->slice(4, 2)}}));
  ASSERT_TRUE(writer->finish());
  auto reader = FileReader::open(ScanScheduler(store).open(path).value()).value();
  auto read = [&](const TypePtr& type, const RowSelection& selection) {
    auto texts = Schema::from_arrow(*schema({field("x", type)})).value();
    auto got = reader.read_all(selection, FileProjection::of(texts, std::vector{0}, std::vector{0}));
    return got ? to_json(*got->columns[0]) : got.error().display();
  };
  for (const auto& type : {utf8(), large_utf8()}) {
    // Row 4 was written in one batch with the invalid row 5, which must not disturb a selection
    // that leaves it out.
    EXPECT_EQ(read(type, RowSelection::range(0, 5)), R"(["a",null,"","ä","bc"])");
    // Rows come back in the order asked for, not in that of the file.
    EXPECT_EQ(read(type, RowSelection::offsets({4, 0, 3})), R"(["bc","a","ä"])");
    EXPECT_TRUE(read(type, RowSelection::range(4, 6)).contains("UTF-8"));
  }
  // As binary even the byte 255 is fine. A result that starts with a bracket is the JSON of the
  // column, anything else an error text.
  EXPECT_TRUE(read(binary(), {}).starts_with("["));
  EXPECT_FALSE(read(int32(), {}).starts_with("["));
}

TEST(Layouts, SmallerThanBefore) {
  std::vector<int64_t> ids(100'000);
  for (size_t i = 0; i < ids.size(); ++i) ids[i] = static_cast<int64_t>(i);
  auto column = make_fixed(int64(), ids);
  // The default is version 2.1, which must need less than a third of the space of 2.0 for these
  // ascending numbers, 800,000 bytes when stored plainly.
  EXPECT_LT(expect_back(column) * 3, expect_back(column, {FileVersion::V2_0}));
}

}  // namespace
}  // namespace tamber
