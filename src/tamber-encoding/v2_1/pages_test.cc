// Pages as a fuzzer would make them: whatever their bytes, reading them ends, in an error or in sound values.
#include <fmt/ranges.h>
#include <google/protobuf/text_format.h>
#include <gtest/gtest.h>

#include <random>

#include "platform/arrow/text.h"
#include "tamber-encoding/v2_1/decode.h"
#include "tamber-encoding/v2_1/format.h"

namespace tamber::v2_1 {
namespace {

ArrowFieldPtr column_of_kind(uint8_t kind) {
  auto numbers = list(item_field(int16()));
  auto nested = struct_type({field("a", list(item_field(utf8())))});
  ArrowFieldPtr fields[] = {field("x", int64()),   field("x", utf8()),
                            field("x", boolean()), field("x", fixed_size_list(item_field(float32()), 70)),
                            field("x", numbers),   field("x", list(item_field(nested))),
                            field("x", nested),    field("x", dictionary(int32(), utf8()))};
  return fields[kind % std::size(fields)];
}

// A page is the kind of its column, its rows, the size of its description, a size for each of four buffers, then all of
// these. Numbers have 16 bits.
constexpr size_t kNumbers = 7;

// The entry for a fuzzer.
void read_any_page(std::span<const uint8_t> input) {
  uint16_t numbers[kNumbers];
  if (input.size() < sizeof numbers) return;
  std::memcpy(numbers, input.data(), sizeof numbers);
  input = input.subspan(sizeof numbers);
  auto next = [&](size_t size) {
    auto part = input.first(std::min(size, input.size()));
    input = input.subspan(part.size());
    return part;
  };
  auto description = next(numbers[2]);
  PageRecord page{.num_rows = numbers[1], .description = std::string(description.begin(), description.end())};
  MutableBuffer object;
  for (size_t i = 3; i < kNumbers; ++i) {
    auto bytes = next(numbers[i]);
    if (bytes.empty() && input.empty()) break;
    page.buffers.push_back({object.size(), object.size() + bytes.size()});
    object.append(bytes.data(), bytes.size());
    object.pad(-object.size() % 64);
  }
  ArrowFieldPtr type = column_of_kind(static_cast<uint8_t>(numbers[0]));
  Schema schema = Schema::from_arrow(*platform::schema({type})).value();
  size_t columns = kFormat.columns(schema).size();
  auto reader = kFormat.read(schema, std::vector(columns, ColumnRecord{{page}}));
  if (!reader) return;
  FieldColumns column;
  for (const Field* field : kFormat.columns(schema)) column.emplace(field->id, column.size());

  auto store = ObjectStore::memory();
  StorePath path = StorePath::parse("page").value();
  store->put(path, std::move(object).freeze()).value();
  FileScheduler file = ScanScheduler(store).open(path).value();
  std::vector<RowRange> all = {{0, numbers[1]}}, some = {{1, 2}, {5, 9}};
  for (const auto& rows : {all, some}) {
    if (rows.back().end > numbers[1] || numbers[1] == 0) continue;
    SharedParts shared;
    PageBytes bytes(file, 0, shared);
    while (true) {
      auto array = (*reader)->read(schema.fields[0], type->type, rows, column, bytes);
      if (!array) break;
      if (bytes.complete()) {
        EXPECT_EQ((*array)->length, count_rows(rows));
        EXPECT_TRUE(check(**array, false));
        break;
      }
      if (!bytes.fetch()) break;
    }
  }
}

std::string page_of(uint8_t kind, const ArrayPtr& values) {
  Schema schema = Schema::from_arrow(*platform::schema({column_of_kind(kind)})).value();
  auto writer = kFormat.write(schema, {1 << 20, 1 << 20}, {});
  std::string stored;
  AddPages add = [&](uint32_t, EncodePages encode) -> Result<> {
    EncodedPage page = TRY(encode()).at(0);
    uint16_t numbers[kNumbers] = {kind, static_cast<uint16_t>(page.num_rows),
                                  static_cast<uint16_t>(page.description.size())};
    std::string buffers;
    for (size_t i = 0; i < page.buffers.size(); ++i) {
      size_t before = buffers.size();
      for (const Buffer& piece : page.buffers[i]) buffers += piece.text();
      numbers[3 + i] = static_cast<uint16_t>(buffers.size() - before);
    }
    stored = std::string(reinterpret_cast<const char*>(numbers), sizeof numbers) + page.description + buffers;
    return {};
  };
  EXPECT_TRUE(writer->write({{values}}, add));
  EXPECT_TRUE(writer->finish(add));
  return stored;
}

TEST(Pages, AnyBytesGiveAnErrorOrSoundValues) {
  std::string vectors = "[";
  for (int i = 0; i < 8; ++i) vectors += (i ? ",[" : "[") + fmt::format("{}", fmt::join(std::vector(70, i), ",")) + "]";
  const char* rows[] = {
      "[1, 2, null, 70000, 5, 6, 7, 8, 9, 10]",
      R"(["a", "bcd", null, "", "e", "f", "g", "h", "i"])",
      "[true, false, null, true, true, true, false, true, true]",
      nullptr,
      "[[1, 2], null, [], [3, null, 5], [6], [7], [8, 9], [10], [11]]",
      R"([[{"a": ["x"]}, null, {"a": []}], [], null, [{"a": null}], [], [], [{"a": ["y", null]}], [], []])",
      R"([{"a": ["x"]}, null, {"a": []}, {"a": null}, null, null, {"a": ["y", null]}, null, null])",
      R"(["a", "b", null, "a", "a", "b", "b", "a", "a"])",
  };
  std::mt19937 random(9);
  for (uint8_t kind = 0; kind < std::size(rows); ++kind) {
    std::string page =
        page_of(kind, parse_array(column_of_kind(kind)->type, rows[kind] ? rows[kind] : vectors + "]").value());
    read_any_page({reinterpret_cast<const uint8_t*>(page.data()), page.size()});
    for (int round = 0; round < 2000; ++round) {
      std::string damaged = page;
      for (unsigned i = 0; i <= random() % 4; ++i) {
        char& byte = damaged[2 + random() % (damaged.size() - 2)];
        byte = static_cast<char>(random() % 3 ? random() : byte + 1);
      }
      read_any_page({reinterpret_cast<const uint8_t*>(damaged.data()), damaged.size()});
    }
  }
}

TEST(Pages, LevelsOfOtherWritersMayHaveABytePerValueAndNoBits) {
  auto read = [](std::string_view values, std::string data, std::string index, const TypePtr& type, RowRange rows) {
    StoredPage page{.num_rows = 3, .buffers = {{0, data.size()}}};
    EXPECT_TRUE(google::protobuf::TextFormat::ParseFromString(
        fmt::format("full_zip_layout {{ {} num_items: 3 num_visible_items: 3 layers: RepdefNullableItem }}", values),
        &page.layout));
    if (!index.empty()) page.buffers.push_back({data.size(), data.size() + index.size()});
    auto store = ObjectStore::memory();
    StorePath path = StorePath::parse("page").value();
    EXPECT_TRUE(store->put(path, Buffer::copy_of(data + index)));
    SharedParts shared;
    PageBytes bytes(ScanScheduler(store).open(path).value(), 0, shared);
    std::vector<ArrayPtr> parts;
    LevelReader levels({false});
    EXPECT_TRUE(read_page(page, {&rows, 1}, type, bytes, parts, levels).value());
    return to_json(*parts.at(0));
  };
  std::string_view numbers = "bits_per_value: 16 value_compression { flat { bits_per_value: 16 } }";
  for (std::string data : {std::string("\1\0\2\0\3\0", 6), std::string("\0\1\0\0\2\0\0\3\0", 9)}) {
    EXPECT_EQ(read(numbers, data, "", int16(), {0, 3}), "[1,2,3]");
    EXPECT_EQ(read(numbers, data, "", int16(), {1, 2}), "[2]");
  }
  std::string_view texts = "bits_per_offset: 32 value_compression { variable { bits_per_offset: 32 } }";
  std::string plain("\1\0\0\0a\0\0\0\0\2\0\0\0bc", 15), spaced("\0\1\0\0\0a\0\0\0\0\0\0\2\0\0\0bc", 18);
  for (auto& [data, index] :
       {std::pair(plain, std::string("\0\5\x09\x0F", 4)), {spaced, std::string("\0\6\x0B\x12", 4)}}) {
    EXPECT_EQ(read(texts, data, index, utf8(), {0, 3}), R"(["a","","bc"])");
    EXPECT_EQ(read(texts, data, index, utf8(), {1, 2}), R"([""])");
  }
}

}  // namespace
}  // namespace tamber::v2_1
