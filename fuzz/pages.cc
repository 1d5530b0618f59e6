/*
 * Turns single columns into small sets of named parts, and such sets back into arrays. pages_of()
 * runs the real writer of each version and captures what it emits, while old_pages() assembles
 * pages by hand from protobuf text. Both use the same paths, which read_pages() relies on to
 * rebuild page records and one object in memory for the reader. Errors on the way are a normal end
 * there; the test fails if a completely read array has the wrong length or breaks its own rules.
 */
#include "fuzz/pages.h"

#include <fmt/format.h>
#include <google/protobuf/text_format.h>
#include <gtest/gtest.h>

#include "platform/arrow/ipc.h"
#include "tamber-encoding/encodings.pb.h"
#include "tamber-encoding/format.h"

namespace tamber::fuzz {
namespace {

// The paths of an input. Each column of a field has one page: for column 1, "1/rows" is its number of rows, "1/array"
// or "1/layout" its description, and "1/a", "1/b" … are its buffers. The file named like the version has the field's
// type, and is never mutated.
constexpr std::string_view kVersions[] = {"2.0", "2.1"};
// mutate() recognizes the same two names at the end of a path, and picks the message type by them.
std::string_view description_of(std::string_view version) { return version == "2.0" ? "array" : "layout"; }

std::string number_text(uint64_t number) { return {reinterpret_cast<const char*>(&number), sizeof number}; }

}  // namespace

std::vector<Files> pages_of(const RecordBatch& rows) {
  std::vector<Files> all;
  for (std::string_view version : kVersions)
    for (size_t i = 0; i < rows.columns.size(); ++i) {
      auto columns = schema({rows.schema->fields[i]});
      Schema fields = Schema::from_arrow(*columns).value();
      const FileFormat& format = **find_format(*parse_file_version(version));
      // A version that can't store the type gives no input, so the result can have fewer than two
      // inputs per column.
      if (!format.check_storable(fields)) continue;
      Files files = {{std::string(version), std::string(IpcStreamWriter(columns).finish()->text())}};
      AddPages add = [&](uint32_t column, EncodePages encode) -> Result<> {
        // Encodes at once and keeps only the first page; an error goes back to the writer.
        EncodedPage page = TRY(encode()).at(0);
        auto path = [&](std::string_view part) { return fmt::format("{}/{}", column, part); };
        files[path("rows")] = number_text(page.num_rows);
        files[path(description_of(version))] = page.description;
        // A buffer can come in several pieces, which are joined under one letter: buffer 0 is "a",
        // buffer 2 is "c".
        for (size_t buffer = 0; buffer < page.buffers.size(); ++buffer)
          for (const Buffer& piece : page.buffers[buffer])
            files[path(std::string(1, static_cast<char>('a' + buffer)))] += piece.text();
        return {};
      };
      auto writer = format.write(fields, {1 << 20, 1 << 20}, [](const Buffer&) { return 0; });
      EXPECT_TRUE(writer->write({{rows.columns[i]}}, add));
      EXPECT_TRUE(writer->finish(add));
      // Moved only after finish(), because `add` refers to `files` and finish() can still call it.
      all.push_back(std::move(files));
    }
  return all;
}

std::vector<Files> old_pages() {
  auto numbers = [](std::initializer_list<uint64_t> values) {
    std::string bytes;
    for (uint64_t value : values) bytes += number_text(value);
    return bytes;
  };
  std::string symbols = R"(\001\000\000\001TSSFab\000\000\000\000\000\000\002)";  // code 0 is "ab"
  // The text above stands for 17 bytes, and each pass adds the escape for one zero byte, up to
  // 2312 in all.
  for (size_t i = 17; i < 2312; ++i) symbols += R"(\000)";
  std::string fsst =
      "fsst { binary { binary { null_adjustment: 5 indices { flat { bits_per_value: 64 buffer {} } } bytes { flat { "
      "bits_per_value: 8 buffer { buffer_index: 1 } } } } } symbol_table: \"" +
      symbols + "\" }";
  // `description` is protobuf text, and `buffers` must match it in size. The second page, for
  // example, has 2000 values of 11 bits, so it needs two chunks of 1024 values, each 1024 / 8 * 11
  // = 1408 bytes.
  struct Page {
    TypePtr type;
    uint64_t num_rows;
    std::string description;
    std::vector<std::string> buffers;
  } pages[] = {
      {int8(),
       5,
       "bitpacked { compressed_bits_per_value: 3 uncompressed_bits_per_value: 8 signed: true buffer {} }",
       {"\x1F\x1A"}},
      {int16(),
       2000,
       "bitpacked_for_non_neg { compressed_bits_per_value: 11 uncompressed_bits_per_value: 16 buffer {} }",
       {std::string(2 * 1408, '\x5A')}},
      {utf8(), 3, fsst, {numbers({2, 7, 4}), std::string("\0\0\xFF!", 4)}},
      {utf8(), 4, "fixed_size_binary { byte_width: 2 bytes { flat { bits_per_value: 8 buffer {} } } }", {"aabbccdd"}},
      {uint8(),
       3,
       "flat { bits_per_value: 8 buffer {} compression { scheme: 'lz4' } }",
       {std::string("\3\0\0\0\x30\1\2\3", 8)}},
      {dictionary(uint8(), uint8()),
       4,
       "dictionary { num_dictionary_items: 2 indices { bitpacked { compressed_bits_per_value: 1 "
       "uncompressed_bits_per_value: 8 buffer {} } } items { flat { bits_per_value: 8 buffer { buffer_index: 1 } } } }",
       {"\6", "\6\7"}},
  };
  std::vector<Files> all;
  for (const Page& page : pages) {
    encodings::ArrayEncoding description;
    EXPECT_TRUE(google::protobuf::TextFormat::ParseFromString(page.description, &description)) << page.description;
    Files files = {{"2.0", std::string(IpcStreamWriter(schema({field("a", page.type)})).finish()->text())},
                   {"0/rows", number_text(page.num_rows)},
                   {"0/array", description.SerializeAsString()}};
    // Letters follow the index, so `buffer_index: 1` in a description refers to "0/b".
    for (size_t i = 0; i < page.buffers.size(); ++i)
      files[fmt::format("0/{}", static_cast<char>('a' + i))] = page.buffers[i];
    all.push_back(std::move(files));
  }
  return all;
}

// Needs an intact type under the name of the version: at() and value() don't tolerate a missing or
// damaged one.
void read_pages(const Files& files) {
  std::string_view version = files.contains("2.0") ? "2.0" : "2.1";
  std::string_view type = files.at(std::string(version));
  auto columns = read_ipc_stream([&](size_t size) -> Result<Buffer> {
                   auto part = type.substr(0, size);
                   type.remove_prefix(part.size());
                   return Buffer::copy_of(part);
                 }).value();
  Schema schema = Schema::from_arrow(*columns->schema()).value();
  const FileFormat& format = **find_format(*parse_file_version(version));

  std::vector<ColumnRecord> pages;
  FieldColumns column_of;
  MutableBuffer object;
  uint64_t num_rows = UINT64_MAX;
  for (const Field* field : format.columns(schema)) {
    // Columns are numbered in the order of format.columns(). The slash keeps "1/" from matching
    // "10/rows".
    std::string prefix = fmt::format("{}/", pages.size());
    PageRecord page;
    // The map is sorted by path, which puts the buffers in the order of their letters.
    for (const auto& [path, bytes] : files) {
      if (!path.starts_with(prefix)) continue;
      std::string_view part = std::string_view(path).substr(prefix.size());
      if (part == "rows") {
        // A mutation may have changed the length of this part: a longer one is cut to 8 bytes, and
        // a shorter one sets only the first bytes.
        std::memcpy(&page.num_rows, bytes.data(), std::min(bytes.size(), sizeof page.num_rows));
      } else if (part == description_of(version)) {
        page.description = bytes;
      } else {
        page.buffers.push_back({object.size(), object.size() + bytes.size()});
        object.append(bytes.data(), bytes.size());
        // Fills up to a multiple of 64 by unsigned wraparound: at size 70, -70 % 64 is 58, which
        // gives 128.
        object.pad(-object.size() % 64);
      }
    }
    // Columns of structs and lists come before those of their children, so the first one has the number of rows.
    if (column_of.empty()) num_rows = page.num_rows;
    column_of.emplace(field->id, column_of.size());
    pages.push_back({.pages = {std::move(page)}, .has_blobs = format.has_blobs(*field)});
  }
  auto reader = format.read(schema, std::move(pages));
  if (!reader || num_rows == 0) return;

  auto store = ObjectStore::memory();
  StorePath path = StorePath().child("pages");
  store->put(path, std::move(object).freeze()).value();
  FileScheduler file = ScanScheduler(store).open(path).value();
  // Like reads of a file: they never ask for rows beyond the end.
  std::vector<RowRange> first = {{0, std::min<uint64_t>(num_rows, 8192)}}, some = {{1, 2}, {5, 9}};
  for (const auto& rows : {first, some}) {
    if (rows.back().end > num_rows) continue;
    SharedParts shared;
    PageBytes bytes(file, 0, shared);
    // read() is repeated until all bytes it needs are there: an incomplete pass is followed by
    // fetch(), and its array isn't checked. An error from either ends the loop.
    while (true) {
      auto array = (*reader)->read(schema.fields[0], columns->schema()->fields[0]->type, rows, column_of, bytes);
      if (!array) break;
      if (bytes.complete()) {
        EXPECT_EQ((*array)->length, count_rows(rows));
        auto sound = check(**array, false);
        EXPECT_TRUE(sound) << sound.error().display();
        break;
      }
      if (!bytes.fetch()) break;
    }
  }
}

}  // namespace tamber::fuzz
