#include "platform/store/file.h"

#include <google/protobuf/message.h>
#include <gtest/gtest.h>

#include <atomic>
#include <random>

#include "platform/arrow/compute.h"
#include "platform/arrow/ipc.h"
#include "platform/arrow/text.h"
#include "platform/base/testing.h"
#include "platform/runtime/task.h"
#include "tamber-core/protobuf.h"
#include "tamber-encoding/encodings.pb.h"
#include "tamber-file/file.pb.h"
#include "tamber-file/layout.h"
#include "tamber-file/reader.h"
#include "tamber-file/writer.h"
#include "tamber-io/testing.h"

namespace tamber {
namespace {

struct TestFile {
  ObjectStorePtr store = ObjectStore::memory();
  StorePath path = StorePath::parse("file").value();

  Result<WrittenFile> write(const ArrowSchemaPtr& schema, std::span<const RecordBatch> batches,
                            FileWriterOptions options = {}) const {
    auto writer = TRY(FileWriter::create(store->create(path), TRY(Schema::from_arrow(*schema)), options));
    for (const auto& batch : batches) TRY(writer.write(batch));
    return writer.finish();
  }
  Result<FileReader> open() const { return FileReader::open(TRY(ScanScheduler(store).open(path))); }
};

// Version 0.x keeps nulls of texts only, where every empty one is null. Version 2.0 has no place for those of structs.
bool keeps_nulls(const DataType& type, FileVersion version) {
  if (version == FileVersion::Legacy) return is_text(type.id) || is_bytes(type.id);
  return type.id != TypeId::Struct || version > FileVersion::V2_0;
}

// A column of a type with `rows` random rows, a fifth of them null.
ArrayPtr random_column(const TypePtr& type, size_t rows, std::mt19937& random, FileVersion version) {
  auto validity = [&] {
    BitmapBuilder bits;
    if (!keeps_nulls(*type, version)) return Bitmap();
    for (size_t i = 0; i < rows; ++i) bits.append(random() % 5 > 0);
    return std::move(bits).finish();
  };
  switch (layout_of(*type)) {
    case Layout::Null: return make_nulls(type, rows);
    case Layout::Bits: {
      BitmapBuilder bits;
      for (size_t i = 0; i < rows; ++i) bits.append(random() % 2);
      return make_boolean(std::move(bits).finish(), validity());
    }
    case Layout::Fixed: {
      MutableBuffer bytes(rows * *byte_width(*type));
      for (size_t i = 0; i < bytes.size(); ++i) bytes.data()[i] = random() % 100;
      return make_fixed(type, rows, std::move(bytes).freeze(), validity());
    }
    case Layout::Bytes32:
    case Layout::Bytes64: {
      std::vector<std::string> words;
      size_t shortest = version == FileVersion::Legacy;
      for (size_t i = 0; i < rows; ++i)
        words.emplace_back(shortest + random() % 3, static_cast<char>('a' + random() % 26));
      return with_validity(*make_text(words, type), validity());
    }
    case Layout::List32:
    case Layout::List64: {
      std::vector<int64_t> ends = {0};
      for (size_t i = 0; i < rows; ++i) ends.push_back(ends.back() + random() % 4);
      auto items = random_column(type->item()->type, ends.back(), random, version);
      auto wide = make_list(large_list(type->item()), rows, Buffer::adopt(std::move(ends)), items, validity());
      return cast(wide, type).value();
    }
    case Layout::FixedList:
      return make_fixed_list(type, rows, random_column(type->item()->type, rows * type->size, random, version),
                             validity());
    case Layout::Struct: {
      std::vector<ArrayPtr> children;
      for (const auto& child : type->fields) children.push_back(random_column(child->type, rows, random, version));
      return make_struct(type, rows, std::move(children), validity());
    }
    case Layout::Dictionary: {
      std::vector<uint32_t> entries(rows);
      for (auto& entry : entries) entry = random() % 20;
      return cast(take(*random_column(type->value, 20, random, version), entries).value(), type).value();
    }
  }
  return nullptr;
}

ArrowSchemaPtr all_types(FileVersion version) {
  // Version 0.x has no place for values beside their pages.
  Metadata beside;
  if (version != FileVersion::Legacy) beside.emplace("tamber-encoding:blob", "");
  auto inner = struct_type({field("name", utf8()), field("scores", list(item_field(float32())))});
  return schema({field("bool", boolean()),
                 field("i8", int8()),
                 field("i64", int64()),
                 field("f16", float16()),
                 field("decimal", decimal128(30, 2)),
                 field("huge", decimal256(60, 0)),
                 field("day", date32()),
                 field("at", timestamp(TimeUnit::Microsecond, "UTC")),
                 field("raw", fixed_size_binary(5)),
                 field("text", utf8()),
                 field("large", large_utf8()),
                 field("bytes", binary()),
                 field("packed", binary(), true, {{"tamber-encoding:compression", "zstd"}}),
                 field("photo", large_binary(), true, std::move(beside)),
                 field("vector", fixed_size_list(item_field(float32()), 3)),
                 field("flags", fixed_size_list(item_field(boolean()), 2)),
                 field("nothing", null_type()),
                 field("words", list(item_field(utf8()))),
                 field("deep", large_list(item_field(list(item_field(int16()))))),
                 field("inner", inner),
                 field("structs", list(item_field(inner))),
                 field("color", dictionary(int32(), utf8())),
                 field("colors", list(item_field(dictionary(int32(), utf8())))),
                 field("number", dictionary(uint8(), int64()))},
                {{"made by", "tests"}});
}

std::string name_of(const testing::TestParamInfo<FileVersion>& version) {
  return version.param == FileVersion::Legacy ? "V0" : version.param == FileVersion::V2_0 ? "V2_0" : "V2_1";
}
class AllVersions : public testing::TestWithParam<FileVersion> {};
INSTANTIATE_TEST_SUITE_P(File, AllVersions, testing::Values(FileVersion::Legacy, FileVersion::V2_0, FileVersion::V2_1),
                         name_of);
// Those whose files describe their pages.
class Versions : public testing::TestWithParam<FileVersion> {};
INSTANTIATE_TEST_SUITE_P(File, Versions, testing::Values(FileVersion::V2_0, FileVersion::V2_1), name_of);

TEST_P(AllVersions, EveryTypeComesBackHoweverItIsRead) {
  auto schema = all_types(GetParam());
  std::mt19937 random(3);
  std::vector<RecordBatch> batches;
  for (size_t rows : {700, 1, 0, 1500, 64}) {
    RecordBatch batch{schema, rows, {}};
    for (const auto& field : schema->fields)
      batch.columns.push_back(random_column(field->type, rows + 3, random, GetParam())->slice(2, rows));
    batches.push_back(std::move(batch));
  }
  auto all = concat(schema, batches).value();
  // Small pages put rows, lists and their items on different ones.
  for (auto [cache, memory] : {std::pair(uint64_t(8) << 20, SIZE_MAX), {uint64_t(8) << 20, 20'000}, {2000, SIZE_MAX}}) {
    TestFile file;
    std::vector<uint32_t> batch_rows;
    if (cache == 2000) batch_rows = {40, 100};
    auto written =
        file.write(schema, batches, {GetParam(), cache, cache / 16, batch_rows, std::make_shared<MemoryPool>(memory)});
    ASSERT_TRUE(written) << written.error().display();
    EXPECT_EQ(written->num_rows, all.num_rows);
    auto reader = file.open();
    ASSERT_TRUE(reader) << reader.error().display();
    EXPECT_EQ(*reader->metadata()->schema.to_arrow(), *schema);
    auto projection = FileProjection::whole(*reader->metadata());

    std::vector<uint32_t> wild(400);
    for (auto& row : wild) row = random() % all.num_rows;
    std::vector<uint32_t> sparse;
    for (uint32_t row = 5; row < all.num_rows; row += 1 + random() % 90) sparse.push_back(row);
    std::vector<uint32_t> some;
    for (auto [begin, end] : {std::pair(10u, 20u), {20u, 700u}, {701u, 702u}, {2000u, 2200u}})
      for (uint32_t row = begin; row < end; ++row) some.push_back(row);
    std::vector<std::pair<RowSelection, RecordBatch>> reads = {
        {RowSelection(), all},
        {RowSelection::range(63, 1999), all.slice(63, 1936)},
        {RowSelection::ranges({{10, 20}, {20, 700}, {701, 702}, {2000, 2200}}), take(all, some).value()},
        {RowSelection::offsets(wild), take(all, wild).value()},
        {RowSelection::offsets(sparse), take(all, sparse).value()},
    };
    for (const auto& [rows, expected] : reads)
      for (uint32_t batch_size : {97u, 5000u}) {
        auto read = reader->read(rows, batch_size, projection).value();
        // All batches at the same time, as scans read them.
        std::vector<Task<RecordBatch>> tasks;
        uint64_t at = 0;
        while (auto batch = read.next()) {
          EXPECT_EQ(batch->num_rows, std::min<uint64_t>(batch_size, expected.num_rows - at));
          at += batch->num_rows;
          tasks.emplace_back(jobs(), std::move(batch->read));
        }
        EXPECT_EQ(at, expected.num_rows);
        at = 0;
        for (auto& task : tasks) {
          auto got = task.wait();
          ASSERT_TRUE(got) << got.error().display();
          for (size_t i = 0; i < schema->fields.size(); ++i) {
            auto part = expected.columns[i]->slice(at, got->num_rows);
            ASSERT_TRUE(check(*got->columns[i], true)) << schema->fields[i]->name;
            ASSERT_TRUE(equal(*got->columns[i], *part))
                << schema->fields[i]->name << " " << rows.text().substr(0, 50) << " at " << at << "\n"
                << to_json(*got->columns[i]).substr(0, 300) << "\n"
                << to_json(*part).substr(0, 300);
          }
          at += got->num_rows;
        }
        EXPECT_EQ(at, expected.num_rows);
      }
    // Some columns only, in another order.
    auto part = reader->metadata()->schema.project({"words", "inner.name", "i8"}).value();
    std::vector<int32_t> ids, columns;
    for (auto [id, column] : written->columns) {
      ids.push_back(id);
      columns.push_back(static_cast<int32_t>(column));
    }
    auto few = reader->read_all(RowSelection::range(100, 200), FileProjection::of(part, ids, columns)).value();
    EXPECT_EQ(few.schema->fields[1]->type->fields.size(), 1u);
    EXPECT_TRUE(equal(*few.find("words"), *all.find("words")->slice(100, 100)));
  }
}

TEST(File, BytesAreLaidOutAsTheyAlwaysWere) {
  TestFile file;
  auto rows = schema({field("n", int32(), false)});
  file.write(rows, {{parse_batch(rows, R"([{"n": 1}, {"n": 2}])").value()}}).value();
  Buffer bytes = file.store->read(file.path).value();
  std::string_view text = bytes.text();
  EXPECT_EQ(text.substr(0, 8), std::string_view("\1\0\0\0\2\0\0\0", 8));
  EXPECT_EQ(text.substr(8, 56), std::string(56, 'H'));
  // Nullable { NoNulls { Flat { 32 bits, buffer 0 } } }
  EXPECT_NE(text.find(std::string_view("\x12\x0A\x0A\x08\x0A\x06\x0A\x04\x08\x20\x12\x00", 12)), text.npos);
  EXPECT_EQ(text.substr(text.size() - 8), std::string_view("\0\0\3\0TMBR", 8));
  auto reader = file.open().value();
  EXPECT_EQ(reader.metadata()->global_buffers.size(), 1u);
  EXPECT_EQ(reader.metadata()->global_buffers[0].begin, 64u);
}

TEST(File, MetadataAsksForCompression) {
  auto rows = schema({field("t", utf8(), true, {{"tamber-encoding:compression", "zstd"}})});
  std::vector<std::string> texts;
  for (int i = 0; i < 20'000; ++i) texts.push_back("the same words again and again " + std::to_string(i));
  RecordBatch batch{rows, texts.size(), {make_text(texts)}};
  TestFile packed, plain;
  auto small = packed.write(rows, {{batch}}).value();
  EXPECT_LT(small.size * 2, plain.write(schema({field("t", utf8())}), {{batch}}).value().size);
  auto reader = packed.open().value();
  auto back = reader.read_all(RowSelection(), FileProjection::whole(*reader.metadata())).value();
  EXPECT_TRUE(equal(*back.columns[0], *batch.columns[0]));
}

TEST(File, NullStructsBecomeStructsOfNulls) {
  auto type = struct_type({field("a", int32()), field("b", utf8())});
  auto rows = schema({field("s", type)});
  auto batch = parse_batch(rows, R"([{"s": {"a": 1, "b": "x"}}, {"s": null}])").value();
  // Something lies beneath the null, which must not come to light.
  auto column = make_struct(type, 2, {parse_array(int32(), "[1, 7]").value(), make_text({"x", "secret"})},
                            batch.columns[0]->validity);
  TestFile file;
  file.write(rows, {{RecordBatch{rows, 2, {column}}}}).value();
  auto reader = file.open().value();
  auto back = reader.read_all(RowSelection(), FileProjection::whole(*reader.metadata())).value();
  EXPECT_EQ(to_json(*back.columns[0]), R"([{"a":1,"b":"x"},{"a":null,"b":null}])");
}

TEST_P(Versions, ValuesUnderNullsAreNotStored) {
  Bitmap valid = parse_array(boolean(), "[false, true]").value()->bits;
  Bitmap second(Buffer::adopt(std::vector<uint16_t>{0xFF00}), 0, 16);
  std::string bytes = "zanzibar--------";
  auto texts = make_text({bytes.substr(0, 8), "b"});
  auto numbers = make_fixed(uint8(), std::vector<uint8_t>(bytes.begin(), bytes.end()));
  auto lists = make_list(list(item_field(utf8())), 2, Buffer::adopt(std::vector<int32_t>{0, 1, 2}), texts, valid);
  for (const ArrayPtr& column : {
           with_validity(*texts, valid),
           make_fixed(fixed_size_binary(8), 2, numbers->values, valid),
           make_fixed_list(fixed_size_list(item_field(uint8()), 8), 2, numbers, valid),
           make_fixed_list(fixed_size_list(item_field(uint8()), 8), 2,
                           make_fixed(uint8(), 16, numbers->values, second)),
           lists,
           make_struct(struct_type({field("a", utf8()), field("b", lists->type)}), 2, {texts, lists}, valid),
       }) {
    SCOPED_TRACE(column->type->display());
    TestFile file;
    auto columns = schema({field("x", column->type)});
    ASSERT_TRUE(file.write(columns, {{{columns, 2, {column}}}}, {GetParam()}));
    EXPECT_FALSE(file.store->read(file.path).value().text().contains("zanzibar"));
  }
}

TEST(File, WhatCannotBeReadBackIsRefusedBeforeAByteIsWritten) {
  TypePtr types[] = {fixed_size_list(item_field(utf8()), 2), simple_type(TypeId::IntervalDayTime),
                     dictionary(int8(), list(item_field(int8())))};
  for (const TypePtr& type : types) {
    TestFile file;
    EXPECT_FALSE(file.write(schema({field("x", type)}), {})) << type->display();
    EXPECT_FALSE(file.store->exists(file.path).value());
  }
}

// A list may come in several parts, between lists that come whole, and be read in parts.
TEST(File, ListsAreWrittenAndReadInParts) {
  auto lists = list(item_field(list(item_field(large_binary()))));
  auto columns = schema({field("id", int32()), field("lists", lists), field("after", int32())});
  std::mt19937 random(1);
  auto all = random_column(lists->item()->type, 5000, random, FileVersion::V2_0);
  auto rows = [&](int32_t id, std::vector<int32_t> ends, const ArrayPtr& items) {
    size_t count = ends.size() - 1;
    auto numbers = make_fixed(int32(), std::vector<int32_t>(count, id));
    return RecordBatch{
        columns, count, {numbers, make_list(lists, count, Buffer::adopt(std::move(ends)), items), numbers}};
  };
  auto large = rows(2, {0, 4000}, all);
  auto without_items = std::make_shared<Array>(*large.columns[1]);
  without_items->children.clear();
  large.columns[1] = without_items;

  TestFile file;
  auto writer = FileWriter::create(file.store->create(file.path), Schema::from_arrow(*columns).value(),
                                   {.column_cache_bytes = 2000})
                    .value();
  EXPECT_TRUE(writer.write(rows(1, {0, 3, 10}, all->slice(0, 10))));
  for (size_t at = 10; at < 4010; at += 400) EXPECT_TRUE(writer.write_items("lists", all->slice(at, 400)));
  EXPECT_TRUE(writer.write(large));
  EXPECT_TRUE(writer.write(rows(3, {0, 990}, all->slice(4010, 990))));
  EXPECT_TRUE(writer.write_items("id", all).error().is(kInvalidInput));
  ASSERT_TRUE(writer.finish());

  auto reader = file.open().value();
  auto found = reader.read_all({}, FileProjection::whole(*reader.metadata())).value();
  EXPECT_EQ(to_json(*found.columns[0]), "[1,1,2,3]");
  EXPECT_EQ(to_json(*found.columns[2]), "[1,1,2,3]");
  EXPECT_TRUE(
      equal(*found.columns[1], *make_list(lists, 4, Buffer::adopt(std::vector<int32_t>{0, 3, 10, 4010, 5000}), all)));
  EXPECT_EQ(reader.num_items("lists"), 5000);
  EXPECT_EQ(reader.num_items("id"), 0);
  EXPECT_TRUE(equal(*reader.read_items("lists", {2000, 3333}).value(), *all->slice(2000, 1333)));
  EXPECT_TRUE(reader.read_items("lists", {4999, 5001}).error().is(kInvalidInput));
}

TEST(File, AWriterThatFailedStaysFailed) {
  TestFile file;
  auto rows = schema({field("n", int32(), false)});
  auto writer = FileWriter::create(file.store->create(file.path), Schema::from_arrow(*rows).value()).value();
  auto nulls = schema({field("n", int32())});
  EXPECT_FALSE(writer.write({nulls, 1, {make_nulls(int32(), 1)}}));
  EXPECT_FALSE(writer.write(parse_batch(rows, R"([{"n": 1}])").value()));
  EXPECT_FALSE(writer.finish());
  EXPECT_FALSE(file.store->exists(file.path).value());
}

TEST(File, DictionariesAreMadeOnce) {
  auto type = dictionary(int8(), utf8());
  auto rows = schema({field("color", type)});
  // 127 entries and a null need one key more than the type has, so the file has wider ones.
  std::vector<std::string> names;
  for (int i = 0; i < 128; ++i) names.push_back("color " + std::to_string(i));
  std::vector<int8_t> keys(300);
  BitmapBuilder valid;
  for (size_t i = 0; i < keys.size(); ++i) {
    keys[i] = static_cast<int8_t>(i % 128);
    valid.append(i % 7 > 0);
  }
  auto column = make_dictionary(type, 300, Buffer::adopt(std::move(keys)), make_text(names), std::move(valid).finish());
  TestFile file;
  file.write(rows, {{RecordBatch{rows, column->length, {column}}}}).value();
  auto reader = file.open().value();
  auto read = reader.read(RowSelection(), 100, FileProjection::whole(*reader.metadata())).value();
  const Array* first = nullptr;
  for (size_t at = 0; auto batch = read.next(); at += 100) {
    auto got = batch->read().value().columns[0];
    EXPECT_TRUE(check(*got, true));
    EXPECT_TRUE(equal(*got, *column->slice(at, 100)));
    if (!first) first = got->dictionary.get();
    EXPECT_EQ(got->dictionary.get(), first);
  }
  auto whole = FileProjection::whole(*reader.metadata());
  EXPECT_EQ(reader.read_all(RowSelection::offsets({5, 6}), whole).value().columns[0]->dictionary.get(), first);
  auto large = Schema::from_arrow(*schema({field("color", dictionary(int8(), large_utf8()))})).value();
  auto other = reader.read_all(RowSelection::range(0, 9), FileProjection::of(large, std::vector{0}, std::vector{0}));
  ASSERT_TRUE(other) << other.error().display();
  EXPECT_TRUE(check(*other->columns[0], true));
}

TEST_P(Versions, DictionariesOfPagesComeInTheTypeOfEachRead) {
  std::vector<std::string> colors(1000);
  for (size_t i = 0; i < colors.size(); ++i) colors[i] = "color " + std::to_string(i % 5);
  auto rows = schema({field("color", utf8())});
  TestFile file;
  file.write(rows, {{RecordBatch{rows, colors.size(), {make_text(colors)}}}}, {GetParam()}).value();
  auto reader = file.open().value();
  for (const TypePtr& type : {utf8(), large_utf8(), binary(), utf8()}) {
    auto column = Schema::from_arrow(*schema({field("color", type)})).value();
    auto read = reader.read_all(RowSelection(), FileProjection::of(column, std::vector{0}, std::vector{0}));
    ASSERT_TRUE(read) << read.error().display();
    EXPECT_TRUE(equal(*read->columns[0], *make_text(colors, type))) << type->display();
  }
}

TEST(File, RowsThatAreNeighboursAreReadTogether) {
  auto rows = schema({field("n", int64()), field("text", utf8())});
  std::vector<int64_t> numbers(100'000);
  std::vector<std::string> texts;
  for (size_t i = 0; i < numbers.size(); ++i) {
    numbers[i] = static_cast<int64_t>(i);
    texts.push_back("row " + std::to_string(i));
  }
  RecordBatch batch{rows, numbers.size(), {make_fixed(int64(), numbers), make_text(texts)}};
  auto directory = TemporaryDirectory::create().value();
  TestFile file{ObjectStore::local(), directory.path().child("rows")};
  file.write(rows, {{batch}}).value();
  ScanScheduler scheduler(file.store);
  auto reader = FileReader::open(scheduler.open(file.path).value()).value();
  auto projection = FileProjection::whole(*reader.metadata());
  auto iops = [&](std::vector<uint32_t> wanted) {
    uint64_t before = scheduler.statistics().iops;
    auto got = reader.read_all(RowSelection::offsets(wanted), projection).value();
    EXPECT_TRUE(equal(got, take(batch, wanted).value()));
    return scheduler.statistics().iops - before;
  };
  // Numbers, ends of texts and texts: a read each, and again a read each for what lies far away.
  EXPECT_EQ(iops({7, 8, 9, 30, 100}), 3u);
  EXPECT_EQ(iops({7, 70'000, 8, 70'001}), 6u);
}

// A dictionary can have a long text for each row.
TEST(File, FewRowsReadOnlyTheirEntriesOfADictionary) {
  constexpr size_t kRows = 20'000;
  std::vector<std::string> texts;
  for (size_t i = 0; i < kRows; ++i) texts.push_back(std::string(100, 'a') + std::to_string(i));
  std::vector<int32_t> keys(kRows);
  std::iota(keys.rbegin(), keys.rend(), 0);
  auto type = dictionary(int32(), utf8());
  auto column = make_dictionary(type, kRows, Buffer::adopt(std::move(keys)), make_text(texts));
  column = concat(std::vector{column, make_nulls(type, 2), column->slice(5, 1)}).value();
  auto rows = schema({field("text", type)});
  auto directory = TemporaryDirectory::create().value();
  TestFile file{ObjectStore::local(), directory.path().child("rows")};
  file.write(rows, {{RecordBatch{rows, column->length, {column}}}}).value();
  ScanScheduler scheduler(file.store);
  auto reader = FileReader::open(scheduler.open(file.path).value()).value();
  auto projection = FileProjection::whole(*reader.metadata());
  for (const std::vector<uint32_t>& wanted : {std::vector<uint32_t>{0, 5, 6, 9'000, kRows, kRows + 2}, {kRows + 1}}) {
    auto got = reader.read_all(RowSelection::offsets(wanted), projection).value();
    EXPECT_EQ(to_json(*got.columns[0]), to_json(*take(*column, wanted).value()));
  }
  EXPECT_LT(scheduler.statistics().bytes_read, 100'000u);
  // Many small batches share the whole dictionary.
  auto read = reader.read({}, 20, projection).value();
  for (size_t at = 0; auto batch = read.next(); at += 20)
    ASSERT_TRUE(equal(*batch->read().value().columns[0], *column->slice(at, batch->num_rows)));
  EXPECT_LT(scheduler.statistics().bytes_read, 5'000'000u);
}

// Files have dictionaries of plain texts, too, if these repeat.
TEST(File, FewRowsReadOnlyTheirRepeatedTexts) {
  std::vector<std::string> texts;
  for (int i = 0; i < 200; ++i) texts.push_back(std::string(100'000, 'a') + std::to_string(i % 100));
  auto column = concat(std::vector{make_text(texts), make_nulls(utf8(), 1)}).value();
  auto rows = schema({field("text", utf8())});
  auto directory = TemporaryDirectory::create().value();
  TestFile file{ObjectStore::local(), directory.path().child("rows")};
  file.write(rows, {{RecordBatch{rows, column->length, {column}}}}).value();
  ScanScheduler scheduler(file.store);
  auto reader = FileReader::open(scheduler.open(file.path).value()).value();
  for (const std::vector<uint32_t>& wanted : {std::vector<uint32_t>{200, 3, 103, 99}, {200}, {0}}) {
    auto got = reader.read_all(RowSelection::offsets(wanted), FileProjection::whole(*reader.metadata())).value();
    EXPECT_EQ(to_json(*got.columns[0]), to_json(*take(*column, wanted).value()));
  }
  EXPECT_LT(scheduler.statistics().bytes_read, 1'000'000u);
}

TEST(File, ProjectionsMustFitTheFile) {
  auto rows = schema({field("s", struct_type({field("a", int32()), field("b", int32())})), field("c", int32())});
  auto batch = parse_batch(rows, R"([{"s": {"a": 1, "b": 2}, "c": 3}])").value();
  TestFile file;
  auto written = file.write(rows, {{batch}}).value();
  EXPECT_EQ(written.columns, (std::vector<std::pair<int32_t, uint32_t>>{{0, 0}, {1, 1}, {2, 2}, {3, 3}}));
  auto reader = file.open().value();
  const Schema& schema = reader.metadata()->schema;
  struct Case {
    std::vector<int32_t> columns;
    std::string message;
  } cases[] = {
      {{0, 1, 1, 3}, "The projection specified the column index 1 more than once"},
      {{0, 1, 2, 4}, "The projection specified the column index 4 but there are only 4 columns in the file"},
      {{0, 1, 2, -1}, "the file has no column for the field \"c\" with id 3"},
  };
  for (const auto& [columns, message] : cases) {
    auto read = reader.read(RowSelection(), 10, FileProjection::of(schema, schema.field_ids(), columns));
    ASSERT_FALSE(read);
    EXPECT_EQ(read.error().message(), message);
  }
  // Members may not be taken for each other's parents.
  auto mixed = FileProjection::of(schema, schema.field_ids(), std::vector<int32_t>{3, 1, 2, 0});
  EXPECT_FALSE(reader.read_all(RowSelection(), mixed));

  RowSelection outside[] = {RowSelection::range(0, 2), RowSelection::range(1, 0), RowSelection::from(1),
                            RowSelection::ranges({{0, 1}, {0, 2}}), RowSelection::offsets({0, 1})};
  for (const auto& selection : outside) {
    auto read = reader.read(selection, 10, FileProjection::whole(*reader.metadata()));
    ASSERT_FALSE(read);
    EXPECT_EQ(read.error().message(), "cannot read " + selection.debug_text() + " from file with 1 rows");
  }
  std::map<int32_t, uint64_t> sizes = {{0, 0}, {3, 5}};
  reader.add_storage_sizes({{0, 0}, {3, 3}}, sizes);
  EXPECT_EQ(sizes, (std::map<int32_t, uint64_t>{{0, 8}, {3, 9}}));
}

TEST(File, OtherFilesAreToldByName) {
  auto rows = schema({field("n", int32())});
  TestFile good;
  good.write(rows, {{parse_batch(rows, R"([{"n": 1}])").value()}}).value();
  std::string bytes(good.store->read(good.path).value().text());
  auto with = [&](size_t from_end, std::string_view patch) {
    return std::string(bytes).replace(bytes.size() - from_end, patch.size(), patch);
  };
  struct Case {
    std::string bytes;
    const ErrorKind& kind;
    std::string message;
  } cases[] = {
      {"short", kIo, "does not have sufficient data, len: 5, bytes: [115, 104, 111, 114, 116]"},
      {with(4, "ABCD"), kIo, "file does not appear to be a Tamber file (invalid magic: [65, 66, 67, 68])"},
      {with(8, std::string_view("\2\0\0\0", 4)), kIo, "Unsupported version: 2.0"},
      {with(8, std::string_view("\3\0\0\0", 4)), kInvalidInput, "Unknown Tamber storage version: 3.0"},
      {with(16, std::string_view("\0\0\0\0", 4)), kInternal,
       "File did not contain any global buffers, schema expected"},
      {with(24, "\xFF\xFF\xFF\xFF\xFF\xFF\xFF\xFF"), kCorruptFile,
       "16 bytes at 18446744073709551615 in a file of " + std::to_string(bytes.size() - 40)},
  };
  for (const auto& [content, kind, message] : cases) {
    TestFile file;
    file.store->put(file.path, Buffer::copy_of(content)).value();
    auto reader = file.open();
    ASSERT_FALSE(reader) << message;
    EXPECT_TRUE(reader.error().message().starts_with(message)) << reader.error().display();
    EXPECT_TRUE(reader.error().display().contains(file.path.text())) << reader.error().display();
    EXPECT_TRUE(reader.error().is(kind)) << reader.error().display();
  }
}

RecordBatch some_rows(std::mt19937& random, FileVersion version) {
  RecordBatch batch{all_types(version), 130, {}};
  for (const auto& field : batch.schema->fields)
    batch.columns.push_back(random_column(field->type, 130, random, version));
  return batch;
}

// Whatever can be read of a damaged file is sound. Says whether it could be opened.
bool read_what_is_left(std::string_view bytes) {
  TestFile file;
  file.store->put(file.path, Buffer::copy_of(bytes)).value();
  auto reader = file.open();
  if (!reader) return false;
  auto statistics = reader->open_statistics();
  if (statistics && *statistics) {
    auto known = (*statistics)->read_all({}, FileProjection::whole(*(*statistics)->metadata()));
    for (size_t i = 0; known && i < known->columns.size(); ++i) EXPECT_TRUE(check(*known->columns[i], false));
  }
  auto projection = FileProjection::whole(*reader->metadata());
  for (const auto& rows : {RowSelection(), RowSelection::offsets({100, 3, 3, 64})}) {
    auto read = reader->read(rows, 50, projection);
    // A file may claim any number of rows; somebody will notice soon.
    for (int i = 0; read && i < 4; ++i) {
      auto next = read->next();
      if (!next) break;
      auto got = next->read();
      if (!got) break;
      for (const auto& column : got->columns) EXPECT_TRUE(check(*column, false));
    }
  }
  return true;
}

// Files of version 0.x have a small page for each column and batch. Over a network, neighbours come together.
TEST(File, ManySmallPagesAreFewRequests) {
  std::mt19937 random(8);
  auto client = std::make_shared<TestStore>();
  TestFile file{std::make_shared<ObjectStore>(client, StoreOptions{.block_size = 4096})};
  RecordBatch rows = some_rows(random, FileVersion::Legacy);
  file.write(rows.schema, {{rows}}, {.version = FileVersion::Legacy, .batch_rows = {5}}).value();
  auto reader = file.open().value();
  std::atomic<int> requests = 0;
  client->before_read = [&](const StorePath&, ByteRange) { ++requests; };
  auto back = reader.read_all({}, FileProjection::whole(*reader.metadata())).value();
  for (size_t i = 0; i < rows.columns.size(); ++i)
    EXPECT_TRUE(equal(*back.columns[i], *rows.columns[i])) << rows.schema->fields[i]->name;
  EXPECT_GT(requests, 0);
  EXPECT_LE(requests, 4) << "lists of texts need one read after the other";
}

// Writers gather small batches for large pages, and often these are parts of something large themselves.
TEST_P(AllVersions, WhatWaitsForItsPageKeepsNoBatchAlive) {
  std::mt19937 random(4);
  RecordBatch rows = some_rows(random, GetParam());
  TestFile file;
  auto writer = FileWriter::create(file.store->create(file.path), Schema::from_arrow(*rows.schema).value(),
                                   {.version = GetParam(), .batch_rows = {100'000}})
                    .value();
  std::weak_ptr<const void> message;
  {
    Buffer stored = write_ipc_file(rows.schema, {rows}).value();
    message = stored.owner();
    auto read = read_ipc_file(stored).value();
    for (const RecordBatch& batch : read.batches) ASSERT_TRUE(writer.write(batch));
  }
  EXPECT_TRUE(message.expired());
  ASSERT_TRUE(writer.finish());
  auto reader = file.open().value();
  auto back = reader.read_all({}, FileProjection::whole(*reader.metadata())).value();
  for (size_t i = 0; i < rows.columns.size(); ++i)
    EXPECT_TRUE(equal(*back.columns[i], *rows.columns[i])) << rows.schema->fields[i]->name;
}

// A table of a thousand columns must not wait for a full page of each.
TEST_P(Versions, ManyColumnsShareTheirMemory) {
  constexpr size_t kColumns = 100, kRows = 1000, kBatches = 50, kMemory = 2 << 20;
  std::vector<int64_t> numbers(kRows);
  std::ranges::generate(numbers, std::mt19937_64(5));
  std::vector<ArrowFieldPtr> fields;
  for (size_t i = 0; i < kColumns; ++i) fields.push_back(field("c" + std::to_string(i), int64(), false));
  RecordBatch batch{schema(fields), kRows, {kColumns, make_fixed(int64(), numbers)}};
  auto memory = std::make_shared<MemoryPool>(kMemory);
  TestFile file;
  auto writer = FileWriter::create(file.store->create(file.path), Schema::from_arrow(*batch.schema).value(),
                                   {.version = GetParam(), .memory = memory})
                    .value();
  for (size_t i = 0; i < kBatches; ++i) ASSERT_TRUE(writer.write(batch));
  uint64_t all = kColumns * kRows * kBatches * sizeof(int64_t);
  EXPECT_GT(writer.position(), all - 2 * kMemory);
  ASSERT_TRUE(writer.finish());
  auto reader = file.open().value();
  auto back = reader.read_all(RowSelection::range(20 * kRows, 21 * kRows), FileProjection::whole(*reader.metadata()));
  for (const ArrayPtr& column : back.value().columns) ASSERT_TRUE(equal(*column, *batch.columns[0]));
}

// A container often has little memory for many cores.
TEST_P(Versions, FewPagesAreEncodedAtOnceOnSmallMachines) {
  constexpr size_t kRows = 1000, kPages = 10;
  std::vector<int64_t> numbers(kRows);
  std::ranges::generate(numbers, std::mt19937_64(5));
  RecordBatch page{schema({field("id", int64(), false)}), kRows, {make_fixed(int64(), numbers)}};
  TestFile file;
  ScopedMachineMemory small(64 << 20);
  auto writer = FileWriter::create(file.store->create(file.path), Schema::from_arrow(*page.schema).value(),
                                   {.version = GetParam(), .column_cache_bytes = 1000})
                    .value();
  for (size_t i = 0; i < kPages; ++i) ASSERT_TRUE(writer.write(page));
  EXPECT_GE(writer.position(), (kPages - 1) * kRows * sizeof(int64_t));
  ASSERT_TRUE(writer.finish());
}

// Few rows of a scan have to be worth their bytes, and many must not be more than memory holds.
TEST_P(AllVersions, KnowHowLongTextsAre) {
  constexpr size_t kRows = 200, kLength = 20'000;
  std::mt19937 random(3);
  struct Case {
    bool all_alike, beside_pages;
  };
  for (auto [all_alike, beside_pages] : {Case{false, false}, {true, false}, {false, true}}) {
    if (beside_pages && GetParam() != FileVersion::V2_0) continue;
    std::vector<std::string> words;
    for (size_t i = 0; i < kRows; ++i) {
      if (all_alike && i > 0) {
        words.push_back(words[0]);
        continue;
      }
      for (char& letter : words.emplace_back(kLength, ' ')) letter = static_cast<char>('a' + random() % 26);
    }
    auto client = std::make_shared<TestStore>();
    TestFile file{std::make_shared<ObjectStore>(client)};
    ArrowFieldPtr column =
        beside_pages ? field("photo", large_binary(), true, {{"tamber-encoding:blob", ""}}) : field("text", utf8());
    auto rows = RecordBatch::make(schema({column}), {make_text(words, column->type)}).value();
    file.write(rows.schema, {{rows}}, {.version = GetParam()}).value();
    auto reader = file.open().value();
    auto all = FileProjection::whole(*reader.metadata());
    EXPECT_GT(reader.row_bytes(all), kLength * 0.9);
    EXPECT_LT(reader.row_bytes(all), kLength * 1.1);
    std::atomic<uint64_t> bytes = 0;
    client->before_read = [&](const StorePath&, ByteRange range) { bytes += range.size(); };
    auto some = reader.read_all(RowSelection::offsets({0, 20, 100, 120}), all).value();
    EXPECT_EQ(some.columns[0]->text(3), words[120]);
    EXPECT_LT(bytes, 10 * kLength);
  }
}

TEST(File, BatchesHaveAsManyRowsAsFit) {
  RowSizes sizes;
  sizes.add_each({0, 10'000}, 10);
  sizes.add({1000, 1010}, 10 * 990);
  RowSizes more;
  more.add_each({0, 10'000}, 5);
  sizes.add(more, 2);  // 20 a row, and 1010 for ten of them
  struct Case {
    RowSelection rows;
    uint64_t position;
    uint32_t max_rows, expected;
  } cases[] = {
      {RowSelection::range(0, 10'000), 0, 5000, 250},
      {RowSelection::range(0, 10'000), 0, 100, 100},
      {RowSelection::range(0, 10'000), 950, 5000, 53},
      {RowSelection::range(950, 2000), 0, 5000, 53},
      {RowSelection::range(0, 10'000), 1010, 5000, 250},
      {RowSelection::offsets({5, 1001, 1002, 1003, 1004, 1005}), 1, 5, 4},
      {RowSelection::ranges({{5, 7}, {1000, 1010}}), 1, 9, 5},
  };
  for (const auto& [rows, position, max_rows, expected] : cases)
    EXPECT_EQ(sizes.rows_within(5000, rows, position, max_rows), expected) << rows.text();
  EXPECT_EQ(sizes.rows_within(500, RowSelection::from(1000), 0, 9), 1u) << "a row that is too large comes alone";
}

TEST_P(AllVersions, DamageGivesAnErrorOrSoundData) {
  std::mt19937 random(5);
  TestFile good;
  auto batch = some_rows(random, GetParam());
  good.write(batch.schema, {{batch}}, {GetParam(), 1000, 0, {50}}).value();
  std::string bytes(good.store->read(good.path).value().text());
  int opened = 0, rounds = 1000;
  for (int round = 0; round < rounds; ++round) {
    std::string damaged = bytes;
    switch (random() % 8) {
      case 0: damaged.resize(random() % damaged.size()); break;
      case 1: damaged.insert(random() % damaged.size(), std::string(1 + random() % 100, 'x')); break;
      default:
        for (unsigned i = 0; i <= random() % 3; ++i) {
          // Half of it where it hurts: in the descriptions at the end.
          size_t at = random() % 2 ? random() % damaged.size() : damaged.size() - 1 - random() % (damaged.size() / 3);
          damaged[at] = static_cast<char>(random() % 3 ? random() : damaged[at] + 1);
        }
    }
    opened += read_what_is_left(damaged);
  }
  EXPECT_GT(opened, 100);
  EXPECT_LT(opened, rounds - 100);
}

// A data file whose columns can be described anew.
struct Descriptions {
  Buffer bytes;
  Footer footer;
  std::vector<file::ColumnMetadata> columns;

  explicit Descriptions(Buffer file) : bytes(std::move(file)) {
    std::memcpy(&footer, bytes.data() + bytes.size() - kFooterSize, kFooterSize);
    for (uint32_t i = 0; i < footer.num_columns; ++i) {
      uint64_t place[2];
      std::memcpy(place, bytes.data() + footer.column_table_start + i * 16, 16);
      columns.push_back(decode<file::ColumnMetadata>(bytes.slice(place[0], place[1]).bytes()).value());
    }
  }

  std::string with(size_t changed, const file::ColumnMetadata& column) const {
    std::string file(bytes.text().substr(0, footer.columns_start)), table;
    for (size_t i = 0; i < columns.size(); ++i) {
      std::string text = (i == changed ? column : columns[i]).SerializeAsString();
      uint64_t place[2] = {file.size(), text.size()};
      table.append(reinterpret_cast<const char*>(place), 16);
      file += text;
    }
    Footer moved = footer;
    moved.column_table_start = file.size();
    moved.buffer_table_start = file.size() + table.size();
    file += table;
    file += bytes.text().substr(footer.buffer_table_start, footer.num_global_buffers * 16);
    return file.append(reinterpret_cast<const char*>(&moved), kFooterSize);
  }
};

// Sets one number somewhere in a message to another that somebody may forget to check.
void change_number(google::protobuf::Message& message, std::mt19937& random) {
  using google::protobuf::FieldDescriptor;
  std::vector<std::function<void(uint64_t)>> numbers;
  std::vector<uint64_t> old;
  std::function<void(google::protobuf::Message&)> collect = [&](google::protobuf::Message& part) {
    auto* reflection = part.GetReflection();
    for (int i = 0; i < part.GetDescriptor()->field_count(); ++i) {
      auto* field = part.GetDescriptor()->field(i);
      bool repeated = field->is_repeated();
      if (field->cpp_type() == FieldDescriptor::CPPTYPE_MESSAGE) {
        if (!repeated && reflection->HasField(part, field)) collect(*reflection->MutableMessage(&part, field));
      } else if (field->cpp_type() == FieldDescriptor::CPPTYPE_UINT32 && !repeated) {
        old.push_back(reflection->GetUInt32(part, field));
        numbers.push_back([=, &part](uint64_t n) { reflection->SetUInt32(&part, field, static_cast<uint32_t>(n)); });
      } else if (field->cpp_type() == FieldDescriptor::CPPTYPE_UINT64) {
        for (int at = 0; repeated && at < reflection->FieldSize(part, field); ++at) {
          old.push_back(reflection->GetRepeatedUInt64(part, field, at));
          numbers.push_back([=, &part](uint64_t n) { reflection->SetRepeatedUInt64(&part, field, at, n); });
        }
        if (repeated) continue;
        old.push_back(reflection->GetUInt64(part, field));
        numbers.push_back([=, &part](uint64_t n) { reflection->SetUInt64(&part, field, n); });
      }
    }
  };
  collect(message);
  if (numbers.empty()) return;
  size_t which = random() % numbers.size();
  uint64_t extremes[] = {old[which] + 1,    old[which] - 1,    old[which] * 2,          old[which] / 2,
                         uint64_t(1) << 31, uint64_t(1) << 61, (uint64_t(1) << 63) - 1, UINT64_MAX};
  numbers[which](extremes[random() % std::size(extremes)]);
}

TEST_P(Versions, NumbersInDescriptionsAreNotTrusted) {
  std::mt19937 random(6);
  TestFile good;
  auto batch = some_rows(random, GetParam());
  good.write(batch.schema, {{batch}}, {GetParam(), 1000}).value();
  Descriptions descriptions(good.store->read(good.path).value());
  int opened = 0, rounds = 1000;
  for (int round = 0; round < rounds; ++round) {
    size_t which = random() % descriptions.columns.size();
    file::ColumnMetadata column = descriptions.columns[which];
    if (column.pages_size() == 0) continue;
    auto& page = *column.mutable_pages(static_cast<int>(random() % column.pages_size()));
    if (random() % 4) {
      file::TypedMessage typed;
      typed.ParseFromString(page.encoding().direct().encoding());
      auto change = [&](auto description) {
        description.ParseFromString(typed.value());
        change_number(description, random);
        typed.set_value(description.SerializeAsString());
      };
      GetParam() == FileVersion::V2_0 ? change(encodings::ArrayEncoding()) : change(encodings::PageLayout());
      page.mutable_encoding()->mutable_direct()->set_encoding(typed.SerializeAsString());
    } else {
      change_number(page, random);
    }
    opened += read_what_is_left(descriptions.with(which, column));
  }
  EXPECT_GT(opened, rounds / 2);
}

// Numbers that agree with each other, and whose product is small again.
TEST(File, CountsNobodyCanHaveAreRefused) {
  std::vector<uint64_t> numbers;
  for (uint64_t i = 0; i < 400; ++i) numbers.insert(numbers.end(), {i % 7, 0});
  auto prices = make_fixed(decimal128(30, 2), 400, Buffer::adopt(std::move(numbers)));
  auto rows = RecordBatch::make(schema({field("price", prices->type)}), {prices}).value();
  for (bool of_dictionary : {true, false}) {
    ScopedEnvironment no_dictionary("TAMBER_ENCODING_DICT_TOO_SMALL", of_dictionary ? "100" : "1000");
    TestFile file;
    file.write(rows.schema, {{rows}}, {.version = FileVersion::V2_1}).value();
    Descriptions descriptions(file.store->read(file.path).value());
    file::ColumnMetadata column = descriptions.columns[0];
    file::Page& page = *column.mutable_pages(0);
    file::TypedMessage typed;
    typed.ParseFromString(page.encoding().direct().encoding());
    encodings::PageLayout layout;
    layout.ParseFromString(typed.value());
    auto& blocks = *layout.mutable_mini_block_layout();
    ASSERT_EQ(blocks.has_dictionary(), of_dictionary);
    if (of_dictionary) {
      blocks.set_num_dictionary_items(uint64_t(1) << 57);
    } else {
      blocks.set_num_items(uint64_t(1) << 57);
      page.set_length(uint64_t(1) << 57);
    }
    typed.set_value(layout.SerializeAsString());
    page.mutable_encoding()->mutable_direct()->set_encoding(typed.SerializeAsString());
    file.store->put(file.path, Buffer::copy_of(descriptions.with(0, column))).value();
    auto reader = file.open().value();
    auto read = reader.read_all(RowSelection::range(0, 400), FileProjection::whole(*reader.metadata()));
    ASSERT_FALSE(read) << of_dictionary;
    EXPECT_TRUE(read.error().is(kCorruptFile)) << read.error().display();
  }
}

TEST_P(Versions, BuffersThatAreTooShortAreNotReadBeyondTheirEnd) {
  std::mt19937 random(7);
  TestFile good;
  auto batch = some_rows(random, GetParam());
  good.write(batch.schema, {{batch}}, {GetParam()}).value();
  Descriptions descriptions(good.store->read(good.path).value());
  int buffers = 0;
  for (size_t i = 0; i < descriptions.columns.size(); ++i)
    for (int p = 0; p < descriptions.columns[i].pages_size(); ++p)
      for (int b = 0; b < descriptions.columns[i].pages(p).buffer_sizes_size(); ++b) {
        file::ColumnMetadata column = descriptions.columns[i];
        auto& page = *column.mutable_pages(p);
        if (page.buffer_sizes(b) == 0) continue;
        page.set_buffer_sizes(b, page.buffer_sizes(b) - 1);
        TestFile file;
        file.store->put(file.path, Buffer::copy_of(descriptions.with(i, column))).value();
        auto reader = file.open().value();
        auto read = reader.read_all(RowSelection(), FileProjection::whole(*reader.metadata()));
        ASSERT_FALSE(read) << "buffer " << b << " of column " << i;
        EXPECT_TRUE(read.error().is(kCorruptFile)) << read.error().display();
        EXPECT_EQ(read.error().subject(), file.path.text());
        ++buffers;
      }
  EXPECT_GT(buffers, 50);
}

}  // namespace
}  // namespace tamber
