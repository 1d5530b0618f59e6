/*
 * Pins down how transactions are encoded, read back, weighed and filed. Exact bytes are compared
 * as well as round trips, because a round trip alone would still pass if encoder and decoder
 * changed together, and stored messages would then become unreadable. The remaining tests feed the
 * decoder broken input, and write and read a transaction in an in-memory store.
 */
#include "tamber-table/transaction.h"

#include <gtest/gtest.h>

#include "tamber-table/testing.h"

namespace tamber {
namespace {

using std::string_view_literals::operator""sv;

std::string hex(const Buffer& bytes) {
  std::string text;
  for (uint8_t byte : bytes.bytes()) text += fmt::format("{:02x}", byte);
  return text;
}

// The stored form of a transaction without a uuid, so that only the operation is seen.
std::string stored(Operation operation, uint64_t read_version = 0) {
  return hex(encode_transaction({.read_version = read_version, .operation = std::move(operation), .uuid = ""}).value());
}

TEST(Transaction, StoredBytes) {
  // The key is (100 << 3) | 2 = 802, as a varint a2 06; the 00 is the length. An empty operation
  // must still be written, since its key is what tells which operation it is.
  EXPECT_EQ(stored(op::Append{}), "a20600");  // member 100, empty
  EXPECT_EQ(stored(op::Append{}, 12), "080ca20600");
  // Zero is the default and is left out, so the body is empty, while Restore{3} has the two bytes
  // 08 03.
  EXPECT_EQ(stored(op::Restore{0}), "d20600");  // 106
  EXPECT_EQ(stored(op::Restore{3}), "d206020803");
  EXPECT_EQ(stored(op::Delete{{}, {1, 2, 3}, "x"}),
            "aa06081203010203"
            "1a0178");                                 // ids packed
  EXPECT_EQ(stored(op::DataReplacement{}), "fa0600");  // 111
  // Lengths nest: 0e covers the whole body, 0c the map entry with key 3, 08 its value, and 06 the
  // pair "a", "b".
  EXPECT_EQ(stored(op::UpdateConfig{.field_metadata = std::map<uint32_t, Metadata>{{3, {{"a", "b"}}}}}),
            "f2060e220c0803120"
            "82a060a016112"
            "0162");
}

TEST(Transaction, EveryOperationReadsBackAsItWas) {
  using namespace op;
  Metadata map = {{"a", "b"}};
  IndexMetadata index = index_on(1, RoaringBitmap{1, 70000});
  const Operation operations[] = {
      Append{{fragment(0), fragment(0)}},
      Delete{{fragment(1, {0}, 4)}, {7}, "x > 1"},
      Overwrite{{fragment(0)}, schema_of({0, 1}), map},
      CreateIndex{{index}, {index}},
      Rewrite{{{{fragment(1)}, {fragment(2)}}, {{fragment(3)}, {}}}, {{make_uuid(), make_uuid()}}},
      DataReplacement{{{4, fragment(1).files[0]}}},
      Merge{{fragment(1)}, schema_of({0, 2})},
      Restore{9},
      ReserveFragments{8},
      Update{{1}, {fragment(2)}, {fragment(0)}, {1, 2}},
      Project{schema_of({0})},
      UpdateConfig{map, std::vector<std::string>{"x"}, map, std::map<uint32_t, Metadata>{{0, map}}},
  };
  // Compares counts, so a new alternative of Operation doesn't compile until a sample is added
  // above.
  static_assert(std::size(operations) == std::variant_size_v<Operation>);
  for (auto& operation : operations) {
    SCOPED_TRACE(name_of(operation));
    Transaction transaction{5, operation, Append{{fragment(0)}}, "tag"};
    Buffer bytes = encode_transaction(transaction).value();
    auto read = decode_transaction(bytes);
    ASSERT_TRUE(read) << read.error().display();
    std::visit(
        [&](auto& now) {
          // Throws std::bad_variant_access if another operation was read back than was written.
          auto& before = std::get<std::remove_cvref_t<decltype(now)>>(operation);
          if constexpr (requires { now.schema; }) {
            ASSERT_EQ(now.schema->display(), before.schema->display());
            // Schemas are compared by their display text. Taking over the original one lets the ==
            // below decide on the other members; it also means that the re-encoding at the end
            // uses the original schema.
            now.schema = before.schema;
          }
          EXPECT_TRUE(now == before);
        },
        read->operation);
    EXPECT_EQ(read->uuid, transaction.uuid);
    EXPECT_EQ(read->tag, "tag");
    EXPECT_EQ(read->read_version, 5u);
    // Also covers what isn't compared one by one, such as the Append in the third place.
    EXPECT_EQ(hex(encode_transaction(*read).value()), hex(bytes));
  }
}

// Caches have a budget in bytes, and tables with many columns have large transactions.
TEST(Transaction, WeighsAsMuchAsItHolds) {
  // 10,000 ids of 4 bytes give the lower bound of 40,000; their values don't matter.
  std::vector<int32_t> ids(10'000);
  Fragment wide = fragment(0, ids);
  for (const Operation& operation : {Operation(op::Append{{wide}}), Operation(op::Delete{{wide}, {}, ""}),
                                     Operation(op::Rewrite{{{{}, {wide}}}}), Operation(op::Project{schema_of(ids)})})
    EXPECT_GE(memory_size({.read_version = 1, .operation = operation}), 40'000u) << name_of(operation);
}

TEST(Transaction, DamagedAndForeignMessagesAreRefused) {
  struct Case {
    std::string_view bytes;
    const ErrorKind& kind;
    std::string_view message;
  };
  // The sv suffix keeps the zero bytes, at which a plain literal would end. The third message
  // announces 5 bytes but has one; the last two hold an empty submessage that lacks a required
  // part.
  const Case cases[] = {
      {"", kInternal, "Transaction message did not contain an operation"},
      {"\xc2\x0c\x00"sv, kInternal, "Transaction message did not contain an operation"},  // member 200 alone
      {"\xa2\x06\x05\x0a"sv, kIo, "failed to decode Protobuf message: "},
      {"\xfa\x06\x02\x0a\x00"sv, kInvalidInput, "DataReplacementGroup must have a new_file"},
      {"\xc2\x06\x02\x22\x00"sv, kIo, "required field (old_id) missing from message"},
  };
  for (auto& c : cases) {
    auto result = decode_transaction(Buffer::copy_of(c.bytes));
    ASSERT_FALSE(result) << c.message;
    EXPECT_TRUE(result.error().is(c.kind)) << result.error().display();
    EXPECT_TRUE(result.error().message().starts_with(c.message)) << result.error().display();
  }
  // The leak sanitizer checks that everything read before the damage is freed.
  std::string bytes(encode_transaction({1, op::Merge{{fragment(1)}, schema_of({0})}})->text());
  // Both words have 5 letters, so the length prefixes stay right and only the type name is bad. If
  // "int32" were not found, replace() would throw, so an undamaged message can't slip through.
  bytes.replace(bytes.find("int32"), 5, "other");
  EXPECT_FALSE(decode_transaction(Buffer::copy_of(bytes)));
}

TEST(Transaction, Files) {
  Transaction transaction{12, op::Append{}};
  auto store = ObjectStore::memory();
  StorePath base = StorePath().child("t");
  // The name begins with the read version, here 12.
  EXPECT_EQ(write_transaction(*store, base, transaction).value(), "12-" + transaction.uuid + ".txn");
  EXPECT_EQ(transaction.uuid.size(), 36u);
  EXPECT_EQ(read_transaction(*store, base, "12-" + transaction.uuid + ".txn").value().uuid, transaction.uuid);
  EXPECT_TRUE(read_transaction(*store, base, "x").error().is(kNotFound));
}

}  // namespace
}  // namespace tamber
