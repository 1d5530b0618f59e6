// Tables with large values, which are written once and read only where somebody wants them.
#include "tamber/read/blobs.h"

#include <gtest/gtest.h>

#include "platform/arrow/text.h"
#include "tamber/read/scanner.h"
#include "tamber/write/delete.h"
#include "tamber/write/insert.h"
#include "tamber/write/update.h"

namespace tamber {
namespace {

std::string read(const Result<Dataset>& table) {
  if (!table) return table.error().display();
  auto stream = Scanner{.dataset = *table}.stream().value();
  auto batches = collect(*stream);
  return batches ? to_json(concat(stream->schema(), *batches).value()) : batches.error().display();
}

// Beside the pages of their column.
TEST(Blobs, AreDescribedToProgramsAndKeptByWrites) {
  auto columns = schema({field("id", int32()), field("photo", large_binary(), true, {{"tamber-encoding:blob", ""}})});
  auto add = [&](const Dataset* table, std::string_view rows) {
    auto stream = stream_of(columns, {parse_batch(columns, rows).value()});
    return table ? insert(*table, *stream, {.mode = WriteMode::Append}) : insert("memory:///photos", *stream, {});
  };
  Dataset table = add(nullptr, R"([{"id":1,"photo":"a"},{"id":2,"photo":null},{"id":3,"photo":""}])").value();
  table = add(&table, R"([{"id":4,"photo":"bbb"}])").value();
  const std::string places = R"([{"id":1,"photo":{"position":0,"size":1}},{"id":2,"photo":null},)"
                             R"({"id":3,"photo":{"position":0,"size":0}},{"id":4,"photo":{"position":0,"size":3}}])";
  EXPECT_EQ(read(describe_blobs(table)), places);

  table = update_rows(table, "id = 4", std::vector{std::pair<std::string, std::string>("id", "5")}).value().dataset;
  table = delete_rows(table, "photo IS NULL OR photo.size = 0").value();
  EXPECT_EQ(read(table), R"([{"id":1,"photo":"a"},{"id":5,"photo":"bbb"}])");
}

}  // namespace
}  // namespace tamber
