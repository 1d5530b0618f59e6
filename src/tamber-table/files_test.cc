// The files that a table's versions are made of: manifests, deletion files, and how they get their names.
#include <gtest/gtest.h>

#include <thread>

#include "platform/arrow/ipc.h"
#include "platform/arrow/text.h"
#include "platform/base/random.h"
#include "platform/store/file.h"
#include "tamber-io/testing.h"
#include "tamber-table/deletion_file.h"
#include "tamber-table/paths.h"
#include "tamber-table/versions.h"

namespace tamber {
namespace {

SchemaPtr schema_of(std::vector<ArrowFieldPtr> fields) {
  return std::make_shared<const Schema>(*Schema::from_arrow(*schema(std::move(fields))));
}

Manifest manifest_of(uint64_t version, size_t fragments = 1) {
  Manifest manifest;
  manifest.version = version;
  manifest.schema = schema_of({field("x", int32())});
  manifest.fragments = std::make_shared<const std::vector<Fragment>>(
      std::vector<Fragment>(fragments, Fragment{.id = 3, .files = {{.path = "some file", .fields = {0}}}}));
  return manifest;
}

class ManifestFiles : public testing::Test {
 protected:
  Result<ManifestFile> write_and_read(Manifest& manifest, const std::vector<IndexMetadata>& indices = {}) {
    TRY(store_->put(path_, TRY(encode_manifest(manifest, indices))));
    return read_manifest(*store_, path_);
  }
  ObjectStorePtr store_ = ObjectStore::memory();
  StorePath path_ = *StorePath::parse("t/m");
};

TEST_F(ManifestFiles, KeepVersionAndIndices) {
  std::vector<IndexMetadata> indices = {{.uuid = make_uuid(), .fields = {0}, .name = "i"}};
  for (size_t fragments : {1, 10'000}) {  // read at once, and in two steps
    Manifest manifest = manifest_of(7, fragments);
    auto file = write_and_read(manifest, indices);
    ASSERT_TRUE(file) << file.error().display();
    EXPECT_EQ(file->manifest.version, 7u);
    EXPECT_EQ(*file->manifest.fragments, *manifest.fragments);
    EXPECT_EQ(file->manifest.index_section, 0u);
    ASSERT_EQ(file->indices.size(), 1u);
    EXPECT_EQ(file->indices[0].name, "i");
    EXPECT_EQ(read_manifest_summary(*store_, path_)->version, 7u);
    // The size of another file.
    EXPECT_TRUE(read_manifest(*store_, path_, 20));
  }
  Manifest manifest = manifest_of(1);
  auto file = write_and_read(manifest);
  EXPECT_EQ(file->indices.size(), 0u);
  auto bytes = *store_->read(path_);
  EXPECT_EQ(bytes.slice(bytes.size() - 16).text(), std::string_view("\0\0\0\0\0\0\0\0\0\0\1\0TMBR", 16));
  EXPECT_EQ(bytes.slice(4, bytes.size() - 20).text(), to_message(manifest).SerializeAsString());
}

// Tables may be dropped and made anew while somebody opens them.
TEST_F(ManifestFiles, MayBeReplacedWhileTheyAreRead) {
  auto client = std::make_shared<TestStore>();
  store_ = std::make_shared<const ObjectStore>(client, StoreOptions());
  auto put = [&](size_t fragments) {
    Manifest manifest = manifest_of(1, fragments);
    ASSERT_TRUE(client->put(path_, encode_manifest(manifest, {}).value()));
  };
  for (std::optional<uint64_t> known_size : {std::optional<uint64_t>(), std::optional<uint64_t>(1000)}) {
    size_t fragments = 4;
    put(fragments);
    client->before_read = [&](const StorePath&, ByteRange) {
      if (fragments > 1) put(--fragments);
    };
    auto file = read_manifest(*store_, path_, known_size);
    ASSERT_TRUE(file) << file.error().display();
    EXPECT_EQ(file->manifest.fragments->size(), 1u);
  }
}

TEST_F(ManifestFiles, CanBeReadInARowWithoutWhatTheyShare) {
  struct Step {
    std::vector<uint64_t> fragments, read;
  };
  const Step steps[] = {
      {{1, 2, 3}, {1, 2, 3}},
      {{1, 2, 3}, {}},
      {{1, 3, 4}, {4}},
      {{}, {}},
      {{1, 2, 3, 4, 5, 6, 7, 8, 9, 10, 11, 12}, {1, 2, 3, 4, 5, 6, 7, 8, 9, 10, 11, 12}},
      {{1, 12, 13}, {12, 13}},  // too many removed in between to find the match
      {{13}, {}},
  };
  StoredFragments last;
  for (auto& step : steps) {
    Manifest manifest = manifest_of(1);
    std::vector<Fragment> fragments;
    for (uint64_t id : step.fragments) fragments.push_back({.id = id, .files = {{.path = "file", .fields = {0}}}});
    manifest.fragments = std::make_shared<const std::vector<Fragment>>(fragments);
    ASSERT_TRUE(write_and_read(manifest));
    auto file = read_manifest(*store_, path_, {}, &last);
    ASSERT_TRUE(file);
    std::vector<uint64_t> read;
    for (auto& fragment : *file->manifest.fragments) read.push_back(fragment.id);
    EXPECT_EQ(read, step.read);
  }
}

TEST_F(ManifestFiles, AreNotTrusted) {
  Manifest manifest = manifest_of(7);
  Buffer good = *encode_manifest(manifest, {});
  auto damaged = [&](size_t at, std::string_view bytes) {
    std::string text(good.text());
    return text.replace(at, bytes.size(), bytes);
  };
  size_t footer = good.size() - 16;
  std::pair<std::string, std::string> cases[] = {
      {"too short", "smaller than 16 bytes"},
      {std::string(good.text()) + "x", "magic number does not match"},
      {damaged(footer, std::string("\xFF\xFF\xFF\xFF\xFF\xFF\xFF\xFF")), "outside the file"},
      {damaged(footer, std::string_view("\1\0", 2)), "length does not match"},
      {damaged(0, "\1"), "length does not match"},
      {damaged(5, "\xFF\xFF\xFF"), "failed to decode Protobuf message: tamber.table.Manifest"},
  };
  for (const auto& [bytes, message] : cases) {
    ASSERT_TRUE(store_->put(path_, Buffer::copy_of(bytes)));
    auto file = read_manifest(*store_, path_);
    ASSERT_FALSE(file) << message;
    EXPECT_TRUE(file.error().message().contains(message)) << file.error().message();
    EXPECT_TRUE(file.error().message().contains(path_.text())) << file.error().message();
  }
}

// protobuf would skip the field: one damaged bit in the tag of a fragment would lose its rows.
TEST_F(ManifestFiles, MayNotHaveKnownFieldsOfAnotherType) {
  Manifest manifest = manifest_of(7);
  std::string good(encode_manifest(manifest, {})->text());
  const auto* known = table::Manifest::descriptor();
  for (int number = 1; number <= known->field_count() + 1; ++number)
    for (bool is_number : {false, true}) {
      google::protobuf::UnknownFieldSet field;
      if (is_number)
        field.AddVarint(number, 0);
      else
        field.AddLengthDelimited(number);
      std::string bytes = good, added;
      field.SerializeToString(&added);
      bytes.insert(sizeof(uint32_t), added);
      bytes[0] = static_cast<char>(bytes[0] + added.size());
      ASSERT_TRUE(store_->put(path_, Buffer::copy_of(bytes)));
      auto file = read_manifest(*store_, path_);
      const auto* type = known->FindFieldByNumber(number);
      bool wrong =
          type && is_number == (type->cpp_type() == type->CPPTYPE_STRING || type->cpp_type() == type->CPPTYPE_MESSAGE);
      EXPECT_EQ(wrong, !file && file.error().message().contains("Protobuf message: tamber.table.Manifest")) << number;
    }
}

TEST_F(ManifestFiles, KeepDictionaries) {
  std::pair<ArrayPtr, std::string> cases[] = {
      {*parse_array(utf8(), R"(["a", "", "ccc"])"), R"(["a",null,"ccc"])"},
      {*parse_array(large_binary(), R"(["x", null])"), R"(["x",null])"},
      {*parse_array(int64(), "[1, 2, -3]"), "[1,2,-3]"},
      {*parse_array(float16(), "[1.5]"), "[1.5]"},
      {*parse_array(decimal128(5, 2), R"(["1.25", "-3.00"])"), R"(["1.25","-3.00"])"},
      {make_nulls(utf8(), 0), "[]"},
  };
  for (const auto& [values, text] : cases) {
    Manifest manifest = manifest_of(1);
    Schema schema = *schema_of({field("s", struct_type({field("d", dictionary(int8(), values->type))}))});
    schema.field(1)->dictionary = FieldDictionary{.values = values};
    manifest.schema = std::make_shared<const Schema>(schema);
    auto file = write_and_read(manifest, {{.name = "i"}});
    ASSERT_TRUE(file) << file.error().display();
    EXPECT_EQ(to_json(*file->manifest.schema->field("s.d")->dictionary->values), text);
    EXPECT_EQ(file->indices.size(), 1u);
    // Write and read once more.
    EXPECT_EQ(to_json(*write_and_read(file->manifest)->manifest.schema->field("s.d")->dictionary->values), text);
  }
  // A table without rows has no dictionary yet. Some types cannot be kept.
  Manifest manifest = manifest_of(1);
  manifest.schema = schema_of({field("d", dictionary(int32(), utf8()))});
  EXPECT_TRUE(write_and_read(manifest));
  manifest.schema = schema_of({field("d", dictionary(int32(), date32()))});
  EXPECT_EQ(write_and_read(manifest).error().message(), "Does not support Date32 as dictionary value type");
}

TEST(ManifestNames, TellVersionAndScheme) {
  StorePath base = *StorePath::parse("t");
  struct Case {
    uint64_t version;
    NamingScheme scheme;
    std::string name;
  } cases[] = {{5, NamingScheme::V1, "5.manifest"},
               {0, NamingScheme::V2, "18446744073709551615.manifest"},
               {1, NamingScheme::V2, "18446744073709551614.manifest"},
               {(uint64_t(1) << 63) - 1, NamingScheme::V2, "09223372036854775808.manifest"}};
  for (const auto& [version, scheme, name] : cases) {
    EXPECT_EQ(manifest_path(base, version, scheme).text(), "t/_versions/" + name);
    EXPECT_EQ(parse_manifest_name(name), (ManifestName{version, scheme}));
  }
  EXPECT_EQ(manifest_path(base, uint64_t(1) << 63, NamingScheme::V1).name(), "d9223372036854775808.manifest");
  for (auto name :
       {"", ".manifest", "x.manifest", "-1.manifest", "5.manifest-5c0f", "d9223372036854775808.manifest", "5.tmp",
        "007.manifest", ".tmp5.manifest", "00000000000000000007.manifest", "99999999999999999999999.manifest"})
    EXPECT_FALSE(parse_manifest_name(name)) << name;
}

// On both kinds of store: with sorted listings and without.
class StoredVersions : public testing::TestWithParam<bool> {
 protected:
  Result<std::optional<ManifestLocation>> publish(uint64_t version, NamingScheme scheme = NamingScheme::V2) {
    Manifest manifest = manifest_of(version);
    return versions_.publish(manifest, {}, scheme);
  }
  TemporaryDirectory directory_ = *TemporaryDirectory::create();
  ObjectStorePtr store_ = GetParam() ? ObjectStore::local() : ObjectStore::memory();
  StorePath base_ = GetParam() ? directory_.path().child("t") : *StorePath::parse("t");
  Versions versions_{store_, base_};
};
INSTANTIATE_TEST_SUITE_P(Stores, StoredVersions, testing::Bool());

TEST_P(StoredVersions, AreFoundAmongOtherFiles) {
  EXPECT_TRUE(versions_.latest().error().is(kNotFound));
  for (auto scheme : {NamingScheme::V1, NamingScheme::V2}) {
    for (uint64_t version : {1, 2, 9, 10, 12}) ASSERT_TRUE(*publish(version, scheme));
    for (auto name : {"99.manifest-5c0f", "x.tmp", "d9223372036854775809.manifest"})
      ASSERT_TRUE(store_->put(versions_folder(base_).child(name), Buffer::copy_of("x")));
    auto latest = versions_.latest();
    ASSERT_TRUE(latest) << latest.error().display();
    EXPECT_EQ(latest->version, 12u);
    EXPECT_EQ(latest->scheme, scheme);
    EXPECT_EQ(versions_.find(12)->etag, latest->etag);
    EXPECT_EQ(read_manifest(*store_, latest->path, latest->size)->manifest.version, 12u);
    std::vector<uint64_t> found;
    auto listed = versions_.list(9);
    ASSERT_TRUE(listed);
    for (const auto& location : *listed) found.push_back(location.version);
    EXPECT_EQ(found, (std::vector<uint64_t>{9, 10, 12}));
    EXPECT_TRUE(versions_.find(3).error().is(kNotFound));
    ASSERT_TRUE(store_->remove_directory(base_));
  }
}

// Another program may have stopped in the middle of renaming.
TEST_P(StoredVersions, MayHaveNamesOfBothSchemes) {
  for (uint64_t renamed : {1, 2, 3}) {
    for (uint64_t version : {1, 2, 3})
      ASSERT_TRUE(*publish(version, version == renamed ? NamingScheme::V2 : NamingScheme::V1));
    EXPECT_EQ(versions_.latest()->version, 3u) << renamed;
    EXPECT_EQ(versions_.list(2)->size(), 2u) << renamed;
    ASSERT_TRUE(store_->remove_directory(base_));
  }
}

TEST_P(StoredVersions, HaveOnePublisherEach) {
  constexpr int kWriters = 8;
  for (uint64_t version = 1; version <= 20; ++version) {
    std::atomic<int> won = 0, lost = 0;
    std::vector<std::thread> writers;
    for (int i = 0; i < kWriters; ++i)
      writers.emplace_back([&] {
        auto result = publish(version);
        ASSERT_TRUE(result) << result.error().display();
        ++(*result ? won : lost);
      });
    for (auto& writer : writers) writer.join();
    EXPECT_EQ(won, 1);
    EXPECT_EQ(lost, kWriters - 1);
  }
  // Failed commits leave no files.
  EXPECT_EQ(store_->read_directory(versions_folder(base_))->size(), 20u);
}

TEST(DeletionFiles, KeepWhatWasDeleted) {
  auto store = ObjectStore::memory();
  StorePath base = *StorePath::parse("t");
  EXPECT_EQ(*write_deletions(*store, base, 5, 9, {}), std::nullopt);
  std::vector<uint32_t> few = {3, 1, 2}, many(6000);
  for (uint32_t i = 0; i < many.size(); ++i) many[i] = 7 * i;
  for (const auto& offsets : {few, many}) {
    DeletionVector deletions;
    deletions.extend(offsets);
    auto file = **write_deletions(*store, base, 5, 9, deletions);
    EXPECT_EQ(file.num_deleted_rows, offsets.size());
    auto path = deletion_file_path(base, 5, file);
    EXPECT_EQ(path.text(), "t/_deletions/5-9-" + std::to_string(file.id) + (offsets.size() > 5 ? ".bin" : ".arrow"));
    auto read = read_deletions(*store, base, 5, file);
    ASSERT_TRUE(read) << read.error().display();
    EXPECT_EQ(read->rows(), deletions.rows());
    EXPECT_EQ(read->form(), deletions.form());
  }
}

TEST(DeletionFiles, OfForkedProcessesHaveDifferentNames) {
  auto store = ObjectStore::memory();
  DeletionVector deletions;
  deletions.extend(std::vector<uint32_t>{1});
  const std::mt19937_64 before_fork = thread_random();
  auto first = **write_deletions(*store, {}, 5, 9, deletions);
  thread_random() = before_fork;
  auto second = **write_deletions(*store, {}, 5, 9, deletions);
  EXPECT_NE(first.id, second.id);
}

TEST(DeletionFiles, AreNotTrusted) {
  auto store = ObjectStore::memory();
  StorePath base = *StorePath::parse("t");
  auto file_of = [](ArrowSchemaPtr schema, std::vector<std::string_view> batches) {
    std::vector<RecordBatch> parsed;
    for (auto json : batches) parsed.push_back(*parse_batch(schema, json));
    return *write_ipc_file(schema, parsed);
  };
  auto right = schema({field("row_id", uint32(), false)});
  struct Case {
    DeletionFile::Type type;
    Buffer bytes;
    std::string message;
  } cases[] = {
      {DeletionFile::Type::Array, file_of(right, {R"([{"row_id": 1}])", R"([{"row_id": 1}])"}), "got 2"},
      {DeletionFile::Type::Array, file_of(schema({field("row_id", uint32())}), {R"([{"row_id": 1}])"}),
       "Expected schema"},
      {DeletionFile::Type::Array, Buffer::copy_of("ARROW1"), ""},
      {DeletionFile::Type::Bitmap, Buffer(), "failed to fill whole buffer"},
      {DeletionFile::Type::Bitmap, Buffer::copy_of("12345678"), "unknown cookie value"},
  };
  for (const auto& [type, bytes, message] : cases) {
    DeletionFile file{.id = 1, .type = type};
    ASSERT_TRUE(store->put(deletion_file_path(base, 0, file), bytes));
    auto read = read_deletions(*store, base, 0, file);
    ASSERT_FALSE(read) << message;
    EXPECT_NE(read.error().message().find(message), std::string::npos) << read.error().message();
  }
}

}  // namespace
}  // namespace tamber
