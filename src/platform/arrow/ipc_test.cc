/*
 * Batches built from JSON or by hand go through the file or stream writer, come back through the
 * matching reader and are compared with what went in. HandmadeFile instead assembles messages and
 * footer piece by piece, so that the reader meets row counts, ranges and dictionaries the writer
 * would not produce. Other tests patch finished files in place, counting back from the end, where
 * the footer, its four length bytes and the six-byte magic lie. Many refusals are compared by
 * their words, so rewording an error in the reader breaks tests here.
 */
#include "platform/arrow/ipc.h"

#include <gtest/gtest.h>

#include <chrono>
#include <ctime>
#include <numeric>
#include <random>

#include "platform/arrow/compute.h"
#include "platform/arrow/ipc_generated.h"
#include "platform/arrow/ipc_schema.h"
#include "platform/arrow/text.h"

namespace tamber::platform {
namespace {

// A key is the index of its entry: keys {0, 1, 0} over {"b", "c"} read b, c, b. The row count is
// taken first, since the keys are moved away.
ArrayPtr dictionary_column(std::vector<std::string> entries, std::vector<int8_t> keys) {
  size_t rows = keys.size();
  return make_dictionary(dictionary(int8(), utf8()), rows, Buffer::adopt(std::move(keys)), make_text(entries));
}

// Every layout, nested, with nulls, as a slice that begins and ends within bytes.
RecordBatch sample() {
  auto names = struct_type({field("first", utf8()), field("tags", list(item_field(large_utf8())))});
  auto all = schema({field("flag", boolean()), field("small", int8(), false), field("price", decimal128(20, 2)),
                     field("huge", decimal256(60, 0)), field("at", timestamp(TimeUnit::Nanosecond, "Europe/Bern")),
                     field("vector", fixed_size_list(item_field(float16()), 2)), field("name", names),
                     field("nothing", null_type()), field("raw", fixed_size_binary(3))},
                    {{"owner", "tests"}});
  std::string rows = "[";
  // When i is a multiple of 7, a row that sets only "small", the one field that may not be null,
  // goes in front. That makes 50 + 8 = 58 rows, of which the slice keeps 3 to 47.
  for (int i = 0; i < 50; ++i)
    rows += (i ? "," : "") + std::string(i % 7 ? "" : R"({"small": 3},)") +
            R"({"flag": true, "small": 1, "price": "1.25", "huge": "123456789012345678901234567890123456789012",
                "at": "2024-02-29T01:02:03.000000004", "vector": [1.5, null], "name": {"first": "Ä", "tags": ["a", null]},
                "raw": "abc"})";
  return parse_batch(all, rows + "]").value().slice(3, 45);
}

TEST(Ipc, FilesKeepEverything) {
  for (bool zstd : {false, true}) {
    RecordBatch batch = sample();
    // The middle batch has no rows and must still come back as a batch of its own, hence the count
    // of 3 below.
    Buffer file = write_ipc_file(batch.schema, {{batch, batch.slice(0, 0), batch.slice(7, 9)}}, {.zstd = zstd}).value();
    // The magic takes 6 bytes and 58 zeros fill it up to 64, so that the first message begins at a
    // multiple of the alignment.
    EXPECT_EQ(file.text().substr(0, 64), std::string("ARROW1").append(58, '\0'));
    auto read = read_ipc_file(file).value();
    ASSERT_EQ(read.batches.size(), 3u);
    EXPECT_TRUE(equal(read.batches[0], batch));
    EXPECT_TRUE(equal(read.batches[2], batch.slice(7, 9)));
    // A misaligned buffer: columns that need alignment are copied.
    MutableBuffer shifted(file.size() + 1);
    // The file is laid one byte into the allocation and slice(1) drops that byte again, which puts
    // all its buffers one byte off their usual place.
    std::memcpy(shifted.data() + 1, file.data(), file.size());
    EXPECT_TRUE(equal(read_ipc_file(std::move(shifted).freeze().slice(1)).value().batches[0], batch));
  }
  // Without columns there is no array to take a length from, so the 5 rows survive only through
  // the row count in the batch message.
  auto empty = schema({});
  auto rows_alone = read_ipc_file(write_ipc_file(empty, {{RecordBatch{empty, 5, {}}}}).value()).value();
  EXPECT_EQ(rows_alone.batches[0].num_rows, 5u);
}

// The second batch gives key 0 a new meaning, "b" instead of "a". A file needs one dictionary that
// fits all three batches, while a stream sends a replacement before the second batch. The third
// has equal entries in a separate array, which the writer recognizes by content.
TEST(Ipc, DifferingDictionariesAreJoinedInFilesAndReplacedInStreams) {
  auto column = struct_type({field("color", dictionary(int8(), utf8()))});
  auto all = schema({field("s", column)});
  auto batch = [&](std::vector<std::string> entries, std::vector<int8_t> keys) {
    size_t rows = keys.size();
    return RecordBatch{
        all, rows, {make_struct(column, rows, {dictionary_column(std::move(entries), std::move(keys))})}};
  };
  std::vector<RecordBatch> batches = {batch({"a", "b"}, {0, 1}), batch({"b", "c"}, {0, 1, 0}), batch({"b", "c"}, {1})};
  auto file = read_ipc_file(write_ipc_file(all, batches).value()).value();
  IpcStreamWriter writer(all);
  std::string bytes;
  for (const auto& each : batches) bytes += writer.write(each).value().text();
  bytes += writer.finish().value().text();
  size_t at = 0;
  // Near the end substr gives fewer bytes than were asked for, and none once everything is read.
  // Since `at` grows by what was really given, it can't pass the end, where substr would throw.
  auto stream = read_ipc_stream([&](size_t size) -> Result<Buffer> {
                  auto part = std::string_view(bytes).substr(at, size);
                  at += part.size();
                  return Buffer::copy_of(part);
                }).value();
  auto streamed = collect(*stream).value();
  ASSERT_EQ(streamed.size(), 3u);
  for (size_t i = 0; i < 3; ++i) {
    EXPECT_TRUE(equal(file.batches[i], batches[i]));
    EXPECT_TRUE(equal(streamed[i], batches[i]));
  }
  // The reader has also consumed the end-of-stream marker.
  EXPECT_EQ(at, bytes.size());
}

// A result has only the dictionary entries that its own rows use.
TEST(Ipc, FilesTellNothingOfOtherRows) {
  auto words = dictionary_column({"alice", "bob", "carol", "dave", "erin"}, {0, 1, 2, 3, 4});
  // The key in row 2 still points to "carol"; only the validity hides it. Dropping unused entries
  // therefore has to heed nulls, not just keys.
  auto without_carol = with_validity(*words, parse_array(int8(), "[1, 1, null, 1, 1]").value()->validity);
  // Row 1 holds item 1 ("bob"), row 2 is empty and row 3 holds items 2 and 3. The items outside
  // the chosen rows must not reach the file either.
  auto in_lists = make_list(list(item_field(words->type)), 5, Buffer::adopt(std::vector{0, 1, 2, 2, 4, 5}), words);
  auto in_structs = make_struct(struct_type({field("word", words->type)}), 5, {without_carol});
  std::vector<ArrayPtr> columns = {without_carol, in_lists, in_structs};
  auto all = schema({field("a", columns[0]->type), field("b", columns[1]->type), field("c", columns[2]->type)});
  RecordBatch rows{all, 5, columns};
  // Only rows 1 and 2 are chosen, and of the words they show just "bob". The batch without rows
  // checks that joining copes with an empty part.
  std::vector<RecordBatch> chosen = {rows.slice(1, 2), rows.slice(3, 0), rows.slice(1, 1)};
  Buffer file = write_ipc_file(all, chosen).value();
  for (auto name : {"alice", "carol", "dave", "erin"}) EXPECT_FALSE(file.text().contains(name)) << name;
  // The batches share it.
  size_t times = 0;
  for (size_t at = 0; (at = file.text().find("bob", at)) != std::string_view::npos; ++at) ++times;
  // Once for each column's dictionary, though two of the batches use it.
  EXPECT_EQ(times, columns.size());
  auto read = read_ipc_file(file).value();
  for (size_t i = 0; i < chosen.size(); ++i) EXPECT_TRUE(equal(read.batches[i], chosen[i]));
}

TEST(Ipc, BlocksLieApartInTheFile) {
  auto batch = sample();
  std::string good(write_ipc_file(batch.schema, {{batch, batch}}).value().text());
  int32_t length = 0;
  // The last 10 bytes are the footer's length in four and the magic in six, so the footer itself
  // begins `length` bytes before them.
  std::memcpy(&length, good.data() + good.size() - 10, 4);
  for (int64_t by : {int64_t{0}, int64_t{64}, int64_t{128}, INT64_MAX}) {
    std::string bytes = good;
    auto blocks = flatbuffers::GetRoot<ipc::Footer>(bytes.data() + bytes.size() - 10 - length)->batches();
    // The vector's structs lie inline in the file and a block starts with its 64-bit offset, so
    // writing 8 bytes here moves the first block and leaves its lengths alone.
    auto* place = const_cast<uint8_t*>(blocks->Data());  // of the first one's offset
    // 0 puts the first block exactly on the second, and 64 and 128 let it begin shortly before and
    // run into it. INT64_MAX makes the offset negative, which fails as a read outside the file
    // instead.
    int64_t second = blocks->Get(1)->offset() - by;
    std::memcpy(place, &second, sizeof second);
    EXPECT_EQ(read_ipc_file(Buffer::copy_of(bytes)).error().message(),
              by == INT64_MAX ? "failed to fill whole buffer" : "two blocks overlap");
  }
}

// An Arrow file whose messages say what no writer would.
class HandmadeFile {
 public:
  // A node is a length and a null count, a buffer an offset and a length within `body`. Nothing
  // here checks that they agree with each other or with `rows`, which is what lets tests
  // contradict themselves on purpose.
  struct Columns {
    int64_t rows;
    std::vector<ipc::Node> nodes;
    std::vector<ipc::BufferRange> buffers;
    std::string body;
  };
  void add_batch(const Columns& columns) {
    flatbuffers::FlatBufferBuilder to;
    batches_.push_back(append(to, ipc::Header::RecordBatch, batch(to, columns).Union(), columns.body));
  }
  // The ID is always 0, which number_dictionaries() gives to the first dictionary of a schema, so
  // files made here can fill just that one. A delta adds its values to those before it.
  void add_dictionary(const Columns& values, bool is_delta) {
    flatbuffers::FlatBufferBuilder to;
    auto header = ipc::CreateDictionaryBatch(to, 0, batch(to, values), is_delta);
    dictionaries_.push_back(append(to, ipc::Header::DictionaryBatch, header.Union(), values.body));
  }
  // Call it last: it appends footer, length and magic to the bytes gathered so far. The schema is
  // stored in the footer alone, with no schema message at the front.
  Buffer finish(const ArrowSchemaPtr& schema) {
    flatbuffers::FlatBufferBuilder to;
    auto fields = write_schema(to, number_dictionaries(schema));
    auto dictionaries = to.CreateVectorOfStructs(dictionaries_), batches = to.CreateVectorOfStructs(batches_);
    to.Finish(ipc::CreateFooter(to, ipc::MetadataVersion::V5, fields, dictionaries, batches));
    auto size = static_cast<int32_t>(to.GetSize());
    bytes_.append(reinterpret_cast<const char*>(to.GetBufferPointer()), size);
    bytes_.append(reinterpret_cast<const char*>(&size), 4).append("ARROW1");
    return Buffer::copy_of(bytes_);
  }

 private:
  static flatbuffers::Offset<ipc::RecordBatch> batch(flatbuffers::FlatBufferBuilder& to, const Columns& columns) {
    auto nodes = to.CreateVectorOfStructs(columns.nodes);
    return ipc::CreateRecordBatch(to, columns.rows, nodes, to.CreateVectorOfStructs(columns.buffers));
  }
  // The block's offset is the size before anything is appended. The frame is the marker -1 and the
  // metadata's size; the block's metadata length counts these 8 bytes too, the size in the frame
  // does not.
  ipc::Block append(flatbuffers::FlatBufferBuilder& to, ipc::Header kind, flatbuffers::Offset<void> header,
                    const std::string& body) {
    auto begin = static_cast<int64_t>(bytes_.size()), size = static_cast<int64_t>(body.size());
    to.Finish(ipc::CreateMessage(to, ipc::MetadataVersion::V5, kind, header, size));
    int32_t frame[] = {-1, static_cast<int32_t>(to.GetSize())};
    bytes_.append(reinterpret_cast<const char*>(frame), 8);
    bytes_.append(reinterpret_cast<const char*>(to.GetBufferPointer()), to.GetSize()).append(body);
    return {begin, 8 + frame[1], size};
  }

  std::string bytes_ = "ARROW1  ";
  std::vector<ipc::Block> dictionaries_, batches_;
};

// What columns claim to hold is in proportion to the file.
TEST(Ipc, SmallFilesStandForFewRows) {
  auto nulls = schema({field("a", null_type())}), lists = schema({field("a", list(item_field(null_type())))}),
       numbers = schema({field("a", int64()), field("b", int64())});
  // Little-endian offsets 0 and 2147483647: a single list that claims INT32_MAX null items. The
  // length is passed since the text contains zero bytes.
  std::string offsets("\0\0\0\0\xFF\xFF\xFF\x7F", 8);
  // `times` repeats the batch, since the allowance covers the whole file: ten batches of 100,000
  // nulls pass, an eleventh is too much. In the last two cases the columns read 8 bytes each,
  // first from separate halves of a 16-byte body, then both from the same 8 bytes, which is
  // refused. An empty `error` means that the file must be accepted.
  struct Case {
    ArrowSchemaPtr schema;
    HandmadeFile::Columns columns;
    int times;
    std::string_view error;
  } cases[] = {
      {nulls, {100'000, {{100'000, 100'000}}, {}, ""}, 10, ""},
      {nulls, {100'000, {{100'000, 100'000}}, {}, ""}, 11, "1100000 rows in 0 bytes"},
      {nulls, {INT32_MAX, {{INT32_MAX, INT32_MAX}}, {}, ""}, 1, "2147483647 rows in 0 bytes"},
      {lists, {1, {{1, 0}, {INT32_MAX, INT32_MAX}}, {{0, 0}, {0, 8}}, offsets}, 1, "2147483647 rows in 8 bytes"},
      {numbers, {1, {{1, 0}, {1, 0}}, {{0, 0}, {0, 8}, {0, 0}, {8, 8}}, std::string(16, 'x')}, 2, ""},
      {numbers,
       {1, {{1, 0}, {1, 0}}, {{0, 0}, {0, 8}, {0, 0}, {0, 8}}, std::string(8, 'x')},
       1,
       "buffers of a message"},
  };
  for (const Case& each : cases) {
    HandmadeFile file;
    for (int i = 0; i < each.times; ++i) file.add_batch(each.columns);
    auto read = read_ipc_file(file.finish(each.schema));
    if (each.error.empty())
      EXPECT_TRUE(read) << read.error().display();
    else
      EXPECT_TRUE(!read && read.error().message().contains(each.error)) << (read ? "" : read.error().message());
  }
}

// To join the pieces one by one would copy 60 GB.
TEST(Ipc, DictionariesOfManyPiecesAreJoinedOnce) {
  // A column of one text: no validity, 8 bytes of offsets, then the text from byte 8 on.
  auto text_of = [](std::string text) {
    int32_t offsets[] = {0, static_cast<int32_t>(text.size())};
    std::string body(reinterpret_cast<const char*>(offsets), 8);
    return HandmadeFile::Columns{1, {{1, 0}}, {{0, 0}, {0, 8}, {8, offsets[1]}}, body + text};
  };
  HandmadeFile file;
  file.add_dictionary(text_of(std::string(30'000'000, 'x')), false);
  // Joining after each of these 2000 deltas would copy the first 30 MB every time, 2000 * 30 MB =
  // 60 GB.
  for (int i = 0; i < 2000; ++i) file.add_dictionary(text_of(std::to_string(i)), true);
  // Key 7: entry 0 is the long text and entry i + 1 is the number i, so the row reads "6".
  file.add_batch({1, {{1, 0}}, {{0, 0}, {0, 4}}, std::string("\x07\0\0\0", 4)});
  auto begin = std::chrono::steady_clock::now();
  auto read = read_ipc_file(file.finish(schema({field("a", dictionary(int32(), utf8()))}))).value();
  EXPECT_LT(std::chrono::steady_clock::now() - begin, std::chrono::seconds(5));
  EXPECT_EQ(to_json(read.batches[0]), R"([{"a":"6"}])");
}

// To check the dictionary again for each batch would take 10 billion steps.
TEST(Ipc, TimeIsInProportionToTheFile) {
  HandmadeFile file, wide;
  constexpr int64_t kEntries = 1'000'000;
  // A million empty texts need a million and one offsets of 4 bytes, all zero here, and no text
  // bytes.
  file.add_dictionary(
      {kEntries, {{kEntries, 0}}, {{0, 0}, {0, 4 * kEntries + 4}, {0, 0}}, std::string(4 * kEntries + 4, '\0')}, false);
  HandmadeFile::Columns row{1, {{1, 0}}, {{0, 0}, {0, 4}}, std::string(4, '\0')};
  for (int i = 0; i < 10'000; ++i) {
    file.add_batch(row);
    wide.add_batch(row);
  }
  // This is processor time, not time passed as in the test above, so waiting for other processes
  // does not count.
  std::clock_t begin = std::clock();
  auto read = read_ipc_file(file.finish(schema({field("a", dictionary(int32(), utf8()))})));
  EXPECT_LT(std::clock() - begin, 5 * CLOCKS_PER_SEC);
  ASSERT_TRUE(read) << read.error().display();
  EXPECT_EQ(read->batches.size(), 10'000u);

  // No dictionary is stored for `wide`. It is refused for the product of its messages and the
  // fields inside dictionaries, 10,000 * 1000, which can be known from the footer's counts.
  auto members = struct_type(std::vector(1000, field("x", int8())));
  auto refused = read_ipc_file(wide.finish(schema({field("a", dictionary(int32(), members))})));
  ASSERT_FALSE(refused);
  EXPECT_EQ(refused.error().message(), "10000 messages with 1000 fields in dictionaries");
}

TEST(Ipc, FilesUnpackToNoMoreThanAllowed) {
  // 100,000 numbers of 8 bytes are 800,000 bytes a batch. The limit covers both batches together
  // and may be reached exactly: 1,600,000 passes and one byte less is refused.
  RecordBatch zeros{schema({field("n", int64())}), 100'000, {make_fixed(int64(), std::vector<int64_t>(100'000))}};
  Buffer file = write_ipc_file(zeros.schema, {zeros, zeros}, {.zstd = true}).value();
  EXPECT_TRUE(read_ipc_file(file, {.max_unpacked = 1'600'000}));
  auto refused = read_ipc_file(file, {.max_unpacked = 1'599'999});
  ASSERT_FALSE(refused);
  EXPECT_EQ(refused.error().message(), "the file unpacks to more than 1599999 bytes");
}

TEST(Ipc, LargeFilesAreWhole) {
  // 72,000,000 bytes exceed the 64 MiB that the writer's join() copies in one round, so the column
  // spans two rounds and a mistake at the seam would show.
  std::vector<int64_t> numbers(9'000'000);  // more than is copied at once
  std::iota(numbers.begin(), numbers.end(), 0);
  RecordBatch batch{schema({field("n", int64())}), numbers.size(), {make_fixed(int64(), numbers)}};
  auto read = read_ipc_file(write_ipc_file(batch.schema, {{batch}}).value()).value();
  EXPECT_TRUE(std::ranges::equal(read.batches[0].column<int64_t>(0), numbers));
}

TEST(Ipc, WhatIsNoFileIsRefusedInWords) {
  Buffer file = write_ipc_file(sample().schema, {{sample()}}).value();
  auto refusal = [](std::string bytes) { return read_ipc_file(Buffer::copy_of(bytes)).error().display(); };
  std::string good(file.text());
  EXPECT_EQ(refusal(""), "Io error: invalid seek to a negative or overflowing position");
  // Without its last byte the file no longer ends in the magic.
  EXPECT_EQ(refusal(good.substr(0, good.size() - 1)), "Parser error: Arrow file does not contain correct footer");
  auto with_length = [&](int32_t length) {
    std::string bytes = good;
    std::memcpy(bytes.data() + bytes.size() - 10, &length, 4);
    return refusal(bytes);
  };
  EXPECT_EQ(with_length(-5), "Parser error: Invalid footer length: -5");
  EXPECT_EQ(with_length(INT32_MAX), "Io error: invalid seek to a negative or overflowing position");
  // The 7 bytes before the length are now taken for a whole footer. Only the beginning of the
  // message is compared; the rest is the detail of what failed.
  EXPECT_TRUE(with_length(7).starts_with("Parser error: Unable to get root as footer: "));
}

// Each struct refers twice to the one below it, so less than a kilobyte stands for 65,536 fields.
TEST(Ipc, FieldsAreNotShared) {
  flatbuffers::FlatBufferBuilder to;
  std::vector<flatbuffers::Offset<ipc::Field>> below;
  for (int i = 0; i < 16; ++i) {
    auto children = to.CreateVector(below);
    // Both references point to the one struct just built, whose children are the two from the
    // round before. Read as a tree, the lowest of the 16 levels has 2^16 = 65,536 fields.
    below.assign(2, ipc::CreateField(to, 0, true, ipc::Type::Struct, ipc::CreateStruct(to).Union(), 0, children));
  }
  auto fields = ipc::CreateSchema(to, ipc::Endianness::Little, to.CreateVector(below));
  std::vector<ipc::Block> none;
  auto blocks = to.CreateVectorOfStructs(none);
  to.Finish(ipc::CreateFooter(to, ipc::MetadataVersion::V5, fields, blocks, blocks));
  auto size = static_cast<int32_t>(to.GetSize());
  std::string file(reinterpret_cast<const char*>(to.GetBufferPointer()), size);
  file.append(reinterpret_cast<const char*>(&size), 4).append("ARROW1");
  EXPECT_LT(file.size(), 1000u);
  EXPECT_FALSE(read_ipc_file(Buffer::copy_of(file)));
}

// All entries refer to the same text.
TEST(Ipc, TextsAreNotShared) {
  flatbuffers::FlatBufferBuilder to;
  // Stored once at 1 MiB, but 20 entries refer to it, so a reader that copies texts would need 20
  // MiB.
  auto text = to.CreateString(std::string(1 << 20, 'x'));
  std::vector<flatbuffers::Offset<ipc::KeyValue>> entries;
  for (int i = 0; i < 20; ++i) entries.push_back(ipc::CreateKeyValue(to, to.CreateString(std::to_string(i)), text));
  to.Finish(ipc::CreateSchema(to, ipc::Endianness::Little, 0, to.CreateVector(entries)));
  const auto& stored = *flatbuffers::GetRoot<ipc::Schema>(to.GetBufferPointer());
  EXPECT_FALSE(read_schema(stored, to.GetSize()));
  // The same bytes are accepted when the message around them is said to be 20 MiB: what counts is
  // the proportion to `size`.
  EXPECT_TRUE(read_schema(stored, 20 << 20));
}

// Names are stored with a table, which could not be opened again with an invalid one.
TEST(Ipc, SchemasHoldNothingButUtf8) {
  for (const auto& bad :
       {schema({field("a\xff", int8())}), schema({field("a", int8())}, {{"key", "\xff"}}),
        schema({field("a", int8())}, {{"\xff", "value"}}), schema({field("a", timestamp(TimeUnit::Second, "\xff"))}),
        schema({field("a", struct_type({field("\xff", int8())}))})}) {
    // Writing succeeds even with such texts; the refusal comes from reading. The five schemas
    // place one in a field's name, a metadata value, a metadata key, a time zone and a nested
    // name.
    auto read = read_ipc_file(write_ipc_file(bad, {}).value());
    ASSERT_FALSE(read);
    EXPECT_EQ(read.error().display(), "Ipc error: the schema has a text that is not UTF-8");
  }
}

TEST(Ipc, DamageNeverDoesHarm) {
  // 45 keys, to match the rows that sample() leaves.
  auto column = dictionary_column({"x", "y"}, std::vector<int8_t>(45, 1));
  RecordBatch batch = sample();
  auto fields = batch.schema->fields;
  // Two, since the number of the first is 0 and not stored.
  for (auto name : {"d", "e"}) {
    fields.push_back(field(name, column->type));
    batch.columns.push_back(column);
  }
  batch.schema = schema(fields);
  // What is accepted must be sound enough to walk through.
  auto check = [](const std::string& bytes) {
    auto read = read_ipc_file(Buffer::copy_of(bytes));
    if (!read) return;
    for (const auto& part : read->batches) ASSERT_GT(to_json(part).size(), 0u);
  };
  // The fixed seed repeats the same damage in every run, so a failure can be reproduced.
  std::mt19937 random(11);
  for (bool zstd : {false, true}) {
    std::string good(write_ipc_file(batch.schema, {{batch}}, {.zstd = zstd}).value().text());
    for (int round = 0; round < 1500; ++round) {
      std::string bytes = good;
      // The bound is drawn anew on each pass: the first always runs, later ones with falling odds,
      // and i = 4 can't pass, so 1 to 4 bytes are hit.
      for (unsigned i = 0; i <= random() % 4; ++i) {
        // Half of the damage goes into the footer and the message headers.
        size_t at = random() % 2 ? random() % bytes.size() : bytes.size() - 1 - random() % 3000;
        // Two times in three the byte is replaced, otherwise a single bit flips; the shift binds
        // tighter than the xor.
        bytes[at] = random() % 3 ? static_cast<char>(random()) : static_cast<char>(bytes[at] ^ 1 << random() % 8);
      }
      check(bytes);
    }
    // Numbers and offsets that are wrong as a whole.
    for (size_t at = 0; !zstd && at + 8 <= good.size(); at += 4) {
      std::string bytes = good;
      std::memset(bytes.data() + at, 0xFF, 8);
      check(bytes);
      // Small steps in one byte keep a number plausible, so a length or offset passes coarse
      // checks and points just beside its target.
      for (int by : {-12, -4, 4, 12}) {
        bytes = good;
        bytes[at] = static_cast<char>(bytes[at] + by);
        check(bytes);
      }
    }
    // A zero in the footer makes parts of it go missing.
    for (size_t at = good.size() - 3000; !zstd && at < good.size(); ++at) {
      std::string bytes = good;
      bytes[at] = 0;
      check(bytes);
    }
  }
}

}  // namespace
}  // namespace tamber::platform
