/*
 * Checks how manifests and index metadata turn into protobuf messages and back, and the rules that
 * apply to them in between. Small values are built by hand, then encoded and decoded, or a message
 * is damaged and an exact error text expected. Further tests cover feature flags, the age of a
 * writer's version, the repair of duplicate field ids and the dropping of indexes that no longer
 * apply. The tests share no state, so their order does not matter.
 */
#include "tamber-table/manifest.h"

#include <gtest/gtest.h>

#include "tamber-core/protobuf.h"
#include "tamber-table/index_metadata.h"

namespace tamber {
namespace {

// Leaves the column indices empty and the size unset; a test that needs them sets them on the
// result.
DataFile file(std::vector<int32_t> fields, VersionNumbers version = {2, 0}) {
  return {"f", std::move(fields), {}, version};
}
FragmentList list_of(std::vector<Fragment> fragments) {
  return std::make_shared<const std::vector<Fragment>>(std::move(fragments));
}
SchemaPtr schema_of(std::vector<std::pair<std::string, int32_t>> fields) {
  Schema schema;
  // The ids are set after the conversion from Arrow, so that a test can choose gaps and orders
  // such as 3, 7, 1.
  for (auto& [name, id] : fields) {
    schema.fields.push_back(*Field::from_arrow(*field(name, int32())));
    schema.fields.back().id = id;
  }
  return std::make_shared<const Schema>(std::move(schema));
}

TEST(Manifest, ComesBackFromItsMessage) {
  Manifest manifest;
  manifest.schema = schema_of({{"a", 0}, {"b", 3}});
  DataFile with_size = file({0, 3});
  with_size.column_indices = {0, -1};
  with_size.size = 99;
  manifest.fragments = list_of({
      {.id = 4,
       .files = {with_size},
       .deletion_file = DeletionFile{7, 8, DeletionFile::Type::Bitmap, 5},
       .row_id_meta = std::string("\0x", 2),
       .physical_rows = 10},
      {.id = 5, .files = {file({3})}, .row_id_meta = ExternalFile{"p", 1, 2}},
  });
  manifest.version = 12;
  // Zero is a real position: encode_manifest() puts the index section there if no dictionaries
  // come before it. It must not come back as none.
  manifest.index_section = 0;
  manifest.timestamp = 1'700'000'000'123'456'789;
  manifest.tag = "t";
  manifest.config = {{"k", ""}};
  manifest.max_fragment_id = 9;
  manifest.next_row_id = 77;
  manifest.blob_dataset_version = 2;
  ASSERT_TRUE(manifest.update_flags(false));
  // Both fragments have row ids, or update_flags() would fail. The writer's flags have one bit
  // more than the reader's: 11 is 3 plus 8.
  EXPECT_EQ(manifest.flags.reader, 3u);
  EXPECT_EQ(manifest.flags.writer, 11u);

  MutableBuffer bytes;
  ASSERT_TRUE(encode(to_message(manifest), bytes));
  auto read = from_message(*decode<table::Manifest>({bytes.data(), bytes.size()}));
  ASSERT_TRUE(read) << read.error().display();
  EXPECT_EQ(*read->fragments, *manifest.fragments);
  EXPECT_EQ((*read->fragments)[0].files[0].size.get(), 99u);
  EXPECT_EQ((*read->fragments)[0].live_rows(), 5u);
  // The first fragment has 10 rows less 5 deleted ones. This one has no physical_rows, so there is
  // no count, rather than 0.
  EXPECT_FALSE((*read->fragments)[1].live_rows());
  EXPECT_EQ(read->index_section, 0u);
  EXPECT_EQ(read->timestamp, manifest.timestamp);
  EXPECT_EQ(read->transaction_file, std::nullopt);
  EXPECT_EQ(to_message(*read).SerializeAsString(), to_message(manifest).SerializeAsString());
  EXPECT_EQ(read->max_field_id(), 3);
  // The recorded maximum is the answer, though the highest id present is 5.
  EXPECT_EQ(read->largest_fragment_id(), 9u);
}

TEST(Manifest, GuessesFormatsThatOldWritersLeftOut) {
  // Without a recorded format, the versions of the files decide if they agree, and 0.3 counts as
  // 2.0. Without files, writer flag 4 gives 2.0 and no flag 0.1. An empty `format` expects an
  // error, as for 2.0 next to 2.1.
  struct Case {
    std::vector<VersionNumbers> files;
    uint64_t writer_flags;
    std::string format;
  } cases[] = {{{{2, 1}, {2, 1}}, 0, "2.1"},
               {{{0, 3}, {2, 0}}, 0, "2.0"},
               {{}, 4, "2.0"},
               {{}, 0, "0.1"},
               {{{2, 0}, {2, 1}}, 0, ""},
               {{{3, 0}}, 0, ""}};
  for (const auto& [files, flags, format] : cases) {
    table::Manifest message;
    message.set_writer_feature_flags(flags);
    for (auto version : files) *message.add_fragments()->add_files() = to_message(file({0}, version));
    auto manifest = from_message(message);
    EXPECT_EQ(manifest ? manifest->data_format.version : "", format);
  }
  table::Manifest message;
  message.add_fragments()->mutable_deletion_file()->set_file_type(2);
  EXPECT_EQ(from_message(message).error().message(), "Unknown deletion file type");
  // Removes the bad deletion file, so that its error cannot come before that of the id. 2^32 is
  // the first id that does not fit into 32 bits.
  message.mutable_fragments(0)->Clear();
  message.mutable_fragments(0)->set_id(uint64_t(1) << 32);
  EXPECT_EQ(from_message(message).error().message(), "The fragment id 4294967296 is too large");
}

TEST(Manifest, RefusesFeaturesOfTheFuture) {
  Manifest manifest;
  // 15 sets the four lowest bits, which are known; 16 is the first unknown one. An unknown writer
  // flag does not prevent reading, nor an unknown reader flag the check for writing.
  manifest.flags = {15, 16};
  EXPECT_TRUE(manifest.check_readable());
  EXPECT_TRUE(manifest.check_writable().error().is(kNotSupported));
  manifest.flags = {16, 15};
  EXPECT_FALSE(manifest.check_readable());
  EXPECT_TRUE(manifest.check_writable());

  // Row ids on only one of two fragments are refused. An empty list says nothing about row ids, so
  // there the argument decides.
  manifest.fragments = list_of({{.row_id_meta = "ids"}, {}});
  EXPECT_FALSE(manifest.update_flags(false));
  manifest.fragments = list_of({});
  EXPECT_TRUE(manifest.update_flags(true));
  EXPECT_TRUE(manifest.has_stable_row_ids());
}

TEST(WriterVersion, KnowsItsAge) {
  // Missing parts count as 0: 0.8 is older than 0.8.15. A fourth part does not make a version
  // older. `{}` expects no answer, as for a part that is empty or no number.
  std::pair<std::string, std::optional<bool>> cases[] = {
      {"0.8.14", true}, {"0.8", true}, {"0.8.15", false}, {"0.8.15.1", false}, {"0.9.0", false}, {"+0.8.15", false},
      {"1", false},     {"0.8.x", {}}, {"0..15", {}},     {"-1.0.0", {}},      {"", {}}};
  for (const auto& [version, older] : cases) {
    auto answer = WriterVersion{"tamber", version}.older_than(0, 8, 15);
    EXPECT_EQ(answer ? std::optional(*answer) : std::nullopt, older) << version;
  }
}

TEST(Manifest, GivesEachFileIdsOfItsOwn) {
  Manifest manifest;
  manifest.schema = schema_of({{"a", 3}, {"b", 7}, {"c", 1}});
  manifest.fragments = list_of({{.files = {file({3}), file({3, 7}), file({7, 1})}},
                                {.files = {file({3, 7, 1})}},
                                {.files = {file({9}), file({9, 1})}}});
  // New ids start at 10, since 9 is the highest in use, though only in files. Where files of a
  // fragment share an id, the last one has the column's data and gets the new id.
  repair_field_ids(manifest);
  // 3 became 10, and 7 became 11; no column has 9.
  EXPECT_EQ(manifest.schema->field_ids(), (std::vector<int32_t>{10, 11, 1}));
  std::vector<std::vector<int32_t>> left;
  for (const auto& fragment : *manifest.fragments)
    for (const auto& file : fragment.files) left.push_back(file.fields);
  // File {3} is gone, as the next file has 3 too. That one keeps the old 7, which no column has
  // any more, because {7, 1} holds the current one, now 11.
  EXPECT_EQ(left, (std::vector<std::vector<int32_t>>{{10, 7}, {11, 1}, {10, 11, 1}, {9, 1}}));
  auto before = manifest.fragments;
  repair_field_ids(manifest);
  // Compares pointers: with nothing left to repair, the list is not even rebuilt.
  EXPECT_EQ(manifest.fragments, before);
}

TEST(IndexMetadata, ComesBackFromItsMessage) {
  IndexMetadata index{make_uuid(), {1, 2}, "idx", 5, RoaringBitmap(), IndexDetails{"/t", "v"}, 3};
  for (int with_bitmap : {0, 1}) {
    // The first pass goes without a bitmap; its end sets the one for the second pass.
    if (!with_bitmap) index.fragment_bitmap.reset();
    auto read = from_message(to_message(index));
    ASSERT_TRUE(read);
    EXPECT_EQ(read->uuid, index.uuid);
    EXPECT_EQ(read->fields, index.fields);
    EXPECT_EQ(read->fragment_bitmap, index.fragment_bitmap);
    EXPECT_EQ(read->details, index.details);
    EXPECT_EQ(read->index_version, 3);
    index.fragment_bitmap = RoaringBitmap({1, 5});
  }
  auto message = to_message(index);
  message.mutable_uuid()->set_uuid("short");
  EXPECT_EQ(from_message(message).error().message(), "Protobuf UUID is malformed");
  message.clear_uuid();
  EXPECT_EQ(from_message(message).error().message(), "uuid field does not exist in Index metadata");
  // The uuid is still missing here, so the bitmap must be parsed before the uuid is asked for.
  message.set_fragment_bitmap("12345678");
  EXPECT_EQ(from_message(message).error().message(), "unknown cookie value");
}

TEST(IndexMetadata, GoesWithItsColumnsAndRows) {
  std::vector<IndexMetadata> indices = {
      {.fields = {1}, .name = "kept", .fragment_bitmap = RoaringBitmap{3, 4}},
      {.fields = {1, 2}, .name = "lost column"},
      {.fields = {1}, .name = "lost rows", .fragment_bitmap = RoaringBitmap{3}},
      {.fields = {1}, .name = "unknown rows"},
      {.fields = {9}, .name = std::string(kFragmentReuseIndex), .fragment_bitmap = RoaringBitmap{3}},
  };
  // Only column 1 and fragment 4 are left. One lost column drops an index, but one remaining
  // fragment keeps it, and so does a missing bitmap. The fragment reuse index stays although its
  // field and fragment are both gone.
  retain_relevant_indices(indices, *schema_of({{"a", 1}}), {{.id = 4}});
  std::vector<std::string> names;
  for (const auto& index : indices) names.push_back(index.name);
  EXPECT_EQ(names, (std::vector<std::string>{"kept", "unknown rows", std::string(kFragmentReuseIndex)}));
}

}  // namespace
}  // namespace tamber
