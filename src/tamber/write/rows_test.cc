#include "tamber/write/rows.h"

#include <gtest/gtest.h>

#include "platform/arrow/text.h"

namespace tamber {
namespace {

TEST(Rows, OfAStreamAreKeptInMemoryOrOnDisk) {
  auto columns = schema({field("n", int32()), field("s", dictionary(int8(), utf8()))});
  std::vector<RecordBatch> batches;
  for (const char* json :
       {R"([{"n":1,"s":"a"},{"n":2,"s":"b"}])", "[]", R"([{"n":3,"s":"c"}])", R"([{"n":4,"s":null}])"})
    batches.push_back(parse_batch(columns, json).value());
  auto text = [](Rows& rows) {
    auto stream = rows.read();
    if (!stream) return stream.error().display();
    std::string all;
    while (auto batch = (*stream)->next().value()) all += to_json(*batch);
    return all;
  };
  Rows given(batches), once(stream_of(columns, batches));
  const std::string expected = text(given);
  EXPECT_EQ(text(given), expected);
  EXPECT_EQ(text(once), expected);
  EXPECT_TRUE(text(once).contains("can be read only once"));

  size_t first = sliced_size(batches[0]);
  for (size_t memory : {size_t(0), first, size_t(1) << 20}) {
    auto pool = std::make_shared<MemoryPool>(memory);
    {
      Rows rows(stream_of(columns, batches));
      rows.keep({.memory = pool});
      for (int i = 0; i < 3; ++i) EXPECT_EQ(text(rows), expected) << memory;
      EXPECT_EQ(rows.in_memory() != nullptr, memory > first);
    }
    EXPECT_EQ(pool->used(), 0u);
  }
}

}  // namespace
}  // namespace tamber
