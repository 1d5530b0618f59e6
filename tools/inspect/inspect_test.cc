/*
 * Builds small tables in memory, inspects them, and compares the text and the number of faults.
 * Sound tables of several kinds must give no fault, and bytes or files changed behind the table's
 * back must give the expected ones. The fixture's session is passed to each write and inspection,
 * so they all see the store that the tests alter directly.
 */
#include "tools/inspect/inspect.h"

#include <gtest/gtest.h>

#include "platform/arrow/text.h"
#include "tamber/dataset/fragment.h"
#include "tamber/dataset/index.h"
#include "tamber/write/delete.h"
#include "tamber/write/index.h"
#include "tamber/write/insert.h"

namespace tamber {
namespace {

struct Inspected : testing::Test {
  // The members depend on their order: store is resolved through the session in open, which must
  // be initialized first.
  const std::string uri = "memory:///t";
  OpenOptions open{.session = std::make_shared<Session>()};
  ObjectStorePtr store = open.session->stores->resolve(uri).value().store;

  // Makes four versions: the insert, two indexes and the deletion. The third row has no text, so
  // the text index holds 2 documents.
  Dataset make_table() {
    auto columns = schema({field("id", int32()), field("text", utf8())});
    auto rows = parse_batch(columns, R"([{"id":1,"text":"a tree"},{"id":2,"text":"a house"},{"id":3}])").value();
    Dataset table = insert(uri, *stream_of(columns, {rows}), {.open = open}).value();
    table = create_index(table, {.column = "text", .kind = "Inverted"}).value();
    table = create_index(table, {.column = "id"}).value();
    return delete_rows(table, "id = 2").value();
  }
  Inspection look() { return inspect(uri, {.open = open, .with_pages = true}).value(); }

  void change(const StorePath& path, size_t at) {
    std::string bytes(store->read(path)->text());
    // XOR with a value other than zero changes the byte whatever it was. The position must lie
    // inside the file.
    bytes[at] ^= 0x5A;
    ASSERT_TRUE(store->put(path, Buffer::copy_of(bytes)));
  }
};

TEST_F(Inspected, TableIsDescribed) {
  make_table();
  Inspection found = look();
  EXPECT_EQ(found.faults, 0u) << found.text;
  // The numbers follow from make_table: 3 rows less 1 deleted leave 2, and 3 ids of 4 bytes fill a
  // buffer of 12.
  for (const char* part :
       {"Delete, 2 rows in 1 fragments, 2 indexes", "field 1 text: string", "fragment 0: 3 rows\n  1 deleted",
        "column 0: 3 rows, buffers of 12 bytes", "index id_idx on id: BTree", "partition 0: 2 documents"})
    EXPECT_TRUE(found.text.contains(part)) << part << " in:\n" << found.text;
}

// Whatever the tables that lie in other tables' folders and the files of other versions look like.
TEST_F(Inspected, EveryKindOfTableIsSound) {
  auto text = field("text", utf8()),
       blob = field("blob", large_binary(), true, {{std::string(kStorageClassKey), "blob"}});
  auto rows = [](const ArrowSchemaPtr& columns) {
    return stream_of(columns,
                     {parse_batch(columns, R"([{"text":"a tree","blob":"large"},{"text":"a house"}])").value()});
  };
  ASSERT_TRUE(insert(uri, *rows(schema({text, blob})), {.open = open}));
  Inspection found = look();
  EXPECT_EQ(found.faults, 0u) << found.text;
  EXPECT_TRUE(found.text.contains("The table of its large values")) << found.text;
  // The files of the nested table lie below the same base folder, but must not be reported as left
  // over.
  EXPECT_FALSE(found.text.contains("named by no version")) << found.text;
  // Each file version gets a table of its own, named after it. Pages are requested for both,
  // though the old format has no page descriptions to list.
  for (auto version : {FileVersion::Legacy, FileVersion::V2_1}) {
    ASSERT_TRUE(insert("memory:///" + std::string(to_text(version)), *rows(schema({text})),
                       {.version = version, .open = open}));
    found = inspect("memory:///" + std::string(to_text(version)), {.open = open, .with_pages = true}).value();
    EXPECT_EQ(found.faults, 0u) << found.text;
  }
}

TEST_F(Inspected, DamageIsFound) {
  Dataset table = make_table();
  auto fragment = table.fragments()[0];
  StorePath data = fragment.path_of(fragment.record().files[0]);
  // The offsets of the texts, which lie behind the ids.
  change(data, 64 + 7);
  // Exactly one fault, because the columns are read separately and the ids are intact.
  Inspection found = look();
  EXPECT_EQ(found.faults, 1u) << found.text;
  EXPECT_TRUE(found.text.contains("! column text: ")) << found.text;

  ASSERT_TRUE(store->remove(data));
  ASSERT_TRUE(store->remove_directory(index_folder(table, table.indices()->at(1).uuid).path));
  // Damages the manifest of version 4, so that the inspection falls back to version 3, which
  // refers to the same removed index folder.
  change(table.location().path, store->size(table.location().path).value() - 1);
  found = look();
  // The total is not compared here, since the removed data file adds a fault too.
  for (const char* part : {"! version 4: ", "! its files are missing"})
    EXPECT_TRUE(found.text.contains(part)) << part << " in:\n" << found.text;
}

}  // namespace
}  // namespace tamber
