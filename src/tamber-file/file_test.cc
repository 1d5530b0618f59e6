#include <gtest/gtest.h>

#include <random>

#include "platform/arrow/compute.h"
#include "platform/arrow/text.h"
#include "platform/base/environment.h"
#include "tamber-file/reader.h"
#include "tamber-file/writer.h"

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

// A column of a type with `rows` random rows, a fifth of them null.
ArrayPtr random_column(const TypePtr& type, size_t rows, std::mt19937& random, bool nullable = true) {
  auto validity = [&] {
    if (!nullable) return Bitmap();
    BitmapBuilder bits;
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
      for (size_t i = 0; i < rows; ++i) words.emplace_back(random() % 9, static_cast<char>('a' + random() % 26));
      return with_validity(*make_text(words, type), validity());
    }
    case Layout::List32:
    case Layout::List64: {
      std::vector<int64_t> ends = {0};
      for (size_t i = 0; i < rows; ++i) ends.push_back(ends.back() + random() % 4);
      auto items = random_column(type->item()->type, ends.back(), random);
      auto wide = make_list(large_list(type->item()), rows, Buffer::adopt(std::move(ends)), items, validity());
      return cast(wide, type).value();
    }
    case Layout::FixedList:
      return make_fixed_list(type, rows, random_column(type->item()->type, rows * type->size, random), validity());
    case Layout::Struct: {
      std::vector<ArrayPtr> children;
      for (const auto& child : type->fields) children.push_back(random_column(child->type, rows, random));
      return make_struct(type, rows, std::move(children));
    }
    case Layout::Dictionary: {
      std::vector<uint32_t> entries(rows);
      for (auto& entry : entries) entry = random() % 20;
      return cast(take(*random_column(type->value, 20, random), entries).value(), type).value();
    }
  }
  return nullptr;
}

ArrowSchemaPtr all_types() {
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
                 field("vector", fixed_size_list(item_field(float32()), 3)),
                 field("flags", fixed_size_list(item_field(boolean()), 2)),
                 field("nothing", null_type()),
                 field("words", list(item_field(utf8()))),
                 field("deep", large_list(item_field(list(item_field(int16()))))),
                 field("inner", inner),
                 field("structs", list(item_field(inner))),
                 field("color", dictionary(int32(), utf8())),
                 field("number", dictionary(uint8(), int64()))},
                {{"made by", "tests"}});
}

TEST(File, EveryTypeComesBackHoweverItIsRead) {
  auto schema = all_types();
  std::mt19937 random(3);
  std::vector<RecordBatch> batches;
  for (size_t rows : {700, 1, 0, 1500, 64}) {
    RecordBatch batch{schema, rows, {}};
    for (const auto& field : schema->fields)
      batch.columns.push_back(random_column(field->type, rows + 3, random)->slice(2, rows));
    batches.push_back(std::move(batch));
  }
  auto all = concat(schema, batches).value();
  // Small pages put rows, lists and their items on different ones.
  for (uint64_t cache : {uint64_t(8) << 20, uint64_t(2000)}) {
    TestFile file;
    auto written = file.write(schema, batches, {.column_cache_bytes = cache, .max_page_bytes = cache * 4});
    ASSERT_TRUE(written) << written.error().display();
    EXPECT_EQ(written->num_rows, all.num_rows);
    auto reader = file.open();
    ASSERT_TRUE(reader) << reader.error().display();
    EXPECT_EQ(*reader->metadata()->schema.to_arrow(), *schema);
    auto projection = FileProjection::whole(reader->metadata()->schema);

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
        uint64_t at = 0;
        while (auto batch = read.next()) {
          EXPECT_EQ(batch->num_rows, std::min<uint64_t>(batch_size, expected.num_rows - at));
          auto got = batch->read();
          ASSERT_TRUE(got) << got.error().display();
          for (size_t i = 0; i < schema->fields.size(); ++i) {
            ASSERT_TRUE(check(*got->columns[i], true)) << schema->fields[i]->name;
            ASSERT_TRUE(equal(*got->columns[i], *expected.columns[i]->slice(at, batch->num_rows)))
                << schema->fields[i]->name << " " << rows.text().substr(0, 50) << " at " << at << "\n"
                << to_json(*got->columns[i]).substr(0, 300) << "\n"
                << to_json(*expected.columns[i]->slice(at, batch->num_rows)).substr(0, 300);
          }
          at += batch->num_rows;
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

TEST(File, TextPagesStoreNullsInTheirOffsetsAndFewValuesAsKeys) {
  auto texts = parse_array(utf8(), R"(["a", null, "bc"])").value();
  auto page = encode_values({{texts}}, {}).value();
  EXPECT_EQ(page.description.binary().null_adjustment(), 4u);
  auto ends = page.buffers[0][0].as<uint64_t>();
  EXPECT_EQ(std::vector<uint64_t>(ends.begin(), ends.end()), (std::vector<uint64_t>{1, 5, 3}));

  auto repeated = take(*texts, std::vector<uint32_t>(100, 2)).value();
  EXPECT_TRUE(encode_values({{repeated}}, {}).value().description.has_dictionary());
  EXPECT_FALSE(encode_values({{repeated->slice(0, 99)}}, {}).value().description.has_dictionary());

  // More distinct texts than keys of one byte, though a setting allows them.
  ScopedEnvironment setting("TAMBER_DICT_ENCODING_THRESHOLD", "1000");
  std::vector<std::string> many;
  for (int i = 0; i < 2000; ++i) many.push_back(std::to_string(i % 300));
  EXPECT_TRUE(encode_values({{make_text(many)}}, {}).value().description.has_binary());

  auto first = parse_array(list(item_field(int8())), "[[1, 2], [3]]").value();
  auto second = parse_array(list(item_field(int8())), "[null, [5, 6]]").value();
  auto lists = encode_list_offsets({{first, second}}).value();
  auto stored = lists.buffers[0][0].as<uint64_t>();
  EXPECT_EQ(std::vector<uint64_t>(stored.begin(), stored.end()), (std::vector<uint64_t>{2, 3, 9, 5}));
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
  auto back = reader.read_all(RowSelection(), FileProjection::whole(reader.metadata()->schema)).value();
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
  auto back = reader.read_all(RowSelection(), FileProjection::whole(reader.metadata()->schema)).value();
  EXPECT_EQ(to_json(*back.columns[0]), R"([{"a":1,"b":"x"},{"a":null,"b":null}])");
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

TEST(File, DamageGivesAnErrorOrSoundData) {
  auto schema = all_types();
  std::mt19937 random(5);
  RecordBatch batch{schema, 130, {}};
  for (const auto& field : schema->fields) batch.columns.push_back(random_column(field->type, 130, random));
  TestFile good;
  good.write(schema, {{batch}}, {.column_cache_bytes = 1000}).value();
  std::string bytes(good.store->read(good.path).value().text());
  int opened = 0, refused = 0;
  for (int round = 0; round < 3000; ++round) {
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
    TestFile file;
    file.store->put(file.path, Buffer::copy_of(damaged)).value();
    auto reader = file.open();
    if (!reader) {
      ++refused;
      continue;
    }
    ++opened;
    auto projection = FileProjection::whole(reader->metadata()->schema);
    for (const auto& rows : {RowSelection(), RowSelection::offsets({100, 3, 3, 64})}) {
      auto read = reader->read(rows, 50, projection);
      // A file may claim any number of rows; somebody will notice soon.
      for (int i = 0; read && i < 4; ++i) {
        auto next = read->next();
        if (!next) break;
        auto got = next->read();
        if (!got) break;
        for (const auto& column : got->columns) ASSERT_TRUE(check(*column, false));
      }
    }
  }
  EXPECT_GT(opened, 100);
  EXPECT_GT(refused, 100);
}

}  // namespace
}  // namespace tamber
