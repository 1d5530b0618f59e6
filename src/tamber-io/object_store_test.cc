#include "tamber-io/object_store.h"

#include <google/protobuf/wrappers.pb.h>
#include <gtest/gtest.h>

#include <random>
#include <thread>

#include "platform/base/testing.h"
#include "platform/store/aws.h"
#include "platform/store/file.h"
#include "tamber-core/error.h"
#include "tamber-io/messages.h"
#include "tamber-io/registry.h"
#include "tamber-io/row_selection.h"
#include "tamber-io/testing.h"

namespace tamber {
namespace {

Buffer pattern(size_t size) {
  std::vector<uint8_t> bytes(size);
  for (size_t i = 0; i < size; ++i) bytes[i] = static_cast<uint8_t>(i * 7 + (i >> 8) + (i >> 16));
  return Buffer::adopt(std::move(bytes));
}

TEST(ObjectStore, OpensObjectsOfAnySize) {
  auto directory = *TemporaryDirectory::create();
  for (auto& store : {ObjectStore::local(), ObjectStore::memory(),
                      ObjectStorePtr(new ObjectStore(std::make_shared<TestStore>(), {.block_size = 4096}))})
    for (size_t size : {0, 1, 4096, 4097, 100'000}) {
      auto path = directory.path().child("x" + std::to_string(size));
      auto bytes = pattern(size);
      EXPECT_EQ(store->put(path, bytes)->size, size);
      for (auto known : {std::optional<uint64_t>(), std::optional<uint64_t>(size)}) {
        auto reader = *store->open(path, known);
        EXPECT_EQ(reader->size(), size);
        EXPECT_EQ(reader->read_all()->text(), bytes.text());
        if (size < 4096) continue;
        auto part = *reader->read({1001, 3000});
        EXPECT_EQ(part.text(), bytes.slice(1001, 1999).text());
        EXPECT_EQ(reinterpret_cast<uintptr_t>(part.data()) % 64, 1001 % 64);
        for (ByteRange outside : {ByteRange{size, size + 1}, ByteRange{5, 4}, ByteRange{0, uint64_t{1} << 60}})
          EXPECT_FALSE(reader->read(outside));
      }
      EXPECT_EQ(*store->size(path), size);
      EXPECT_EQ(store->read(path)->text(), bytes.text());
    }
}

TEST(RememberingReader, ReadsEachByteOnce) {
  struct Source final : Reader {
    explicit Source(const Buffer& bytes) : Reader({}, bytes.size(), 1), bytes(bytes), reads(bytes.size()) {}
    Result<> read_into(uint64_t offset, std::span<uint8_t> into) const override {
      for (size_t i = 0; i < into.size(); ++i) into[i] = bytes.data()[offset + i], ++reads[offset + i];
      return {};
    }
    size_t read_cached(uint64_t, std::span<uint8_t>) const override { return 0; }
    Buffer bytes;
    mutable std::vector<int> reads;
  };
  auto bytes = pattern(200'001);
  auto source = std::make_shared<Source>(bytes);
  ReaderPtr reader = remembering(source);
  for (ByteRange range : {ByteRange{100'000, 100'001}, {16'384, 32'768}, {16'383, 16'383}, {200'000, 200'001}}) {
    EXPECT_EQ(reader->read(range)->text(), bytes.slice(range.begin, range.size()).text());
    std::vector<uint8_t> again(range.size());
    EXPECT_EQ(reader->read_cached(range.begin, again), again.size());
  }
  EXPECT_EQ(std::ranges::max(source->reads), 1);
  std::mt19937 random(1);
  for (int i = 0; i < 1000; ++i) {
    uint64_t begin = random() % bytes.size(), end = begin + random() % (bytes.size() - begin + 1);
    ASSERT_EQ(reader->read({begin, end})->text(), bytes.slice(begin, end - begin).text()) << begin << ".." << end;
  }
  reader->forget();
  std::ranges::fill(source->reads, 0);
  ASSERT_TRUE(reader->read({100, 150}));
  EXPECT_EQ(std::ranges::count(source->reads, 1), 50) << "whole blocks are read, and not kept";
}

TEST(RememberingReader, IsReadByManyThreadsWhileItForgets) {
  auto bytes = pattern(200'001);
  ReaderPtr reader = remembering(remembering(reader_of({}, bytes, 1)));
  std::vector<std::thread> threads;
  for (unsigned seed = 0; seed < 4; ++seed)
    threads.emplace_back([&, seed] {
      std::mt19937 random(seed);
      for (int i = 0; i < 500; ++i) {
        uint64_t begin = random() % bytes.size(), end = begin + random() % (bytes.size() - begin + 1);
        EXPECT_EQ(reader->read({begin, end})->text(), bytes.slice(begin, end - begin).text());
        if (seed == 0 && i == 250) reader->forget();
      }
    });
  for (auto& thread : threads) thread.join();
  std::vector<uint8_t> into(1);
  EXPECT_EQ(reader->read_cached(0, into), 0u);
}

TEST(ObjectStore, TellsMissingObjectsApart) {
  auto directory = *TemporaryDirectory::create();
  auto missing = directory.path().child("missing");
  for (auto& store : {ObjectStore::local(), ObjectStore::memory()}) {
    EXPECT_FALSE(*store->exists(missing));
    EXPECT_TRUE(store->open(missing).error().is(kNotFound));
    EXPECT_TRUE(store->open(missing).error().display().starts_with("Not found: "));
    EXPECT_TRUE(store->remove(missing).error().is(kNotFound));
    EXPECT_TRUE(store->size(missing).error().is(kNotFound));
    EXPECT_EQ(store->size(missing).error().kind().domain, ErrorDomain::Store);
    EXPECT_TRUE(store->read_directory(missing)->empty());
  }
  EXPECT_TRUE(ObjectStore::local()->remove_directory(missing).error().is(kNotFound));
  EXPECT_TRUE(ObjectStore::memory()->remove_directory(missing));
}

TEST(ObjectStore, RepeatsWhatTheNetworkBroke) {
  auto client = std::make_shared<TestStore>();
  auto path = *StorePath::parse("d/x");
  auto bytes = pattern(10'000);
  ASSERT_TRUE(client->put(path, bytes));
  ASSERT_TRUE(client->put(*StorePath::parse("d/y"), bytes));
  for (bool ordered : {false, true}) {
    client->shape.lists_in_order = ordered;
    ObjectStore store(client, {.block_size = 4096, .storage_options = {{"download_retry_count", "2"}}});
    auto reader = *store.open(path);
    int failures = 2;
    client->on_read = [&](ByteRange) -> Result<> {
      return failures-- <= 0 ? Result<>() : fail(kStoreBusy, "x", "connection lost");
    };
    EXPECT_EQ(reader->read({100, 9000})->text(), bytes.slice(100, 8900).text());
    failures = 3;
    EXPECT_FALSE(reader->read({100, 9000}));
    // Permanent errors are not retried.
    int refused = 0;
    client->on_read = [&](ByteRange) -> Result<> { return ++refused, fail(kPermissionDenied, "x", "no"); };
    EXPECT_TRUE(reader->read({100, 9000}).error().is(kPermissionDenied));
    EXPECT_EQ(refused, 1);
    client->on_read = nullptr;

    // Each listing breaks off behind its first object.
    std::vector<std::string> seen;
    auto visit = [&](const ObjectInfo& object) { return seen.push_back(object.path.text()), true; };
    client->list_failures = 5;
    EXPECT_TRUE(store.list(*StorePath::parse("d"), visit));
    EXPECT_EQ(seen, (std::vector<std::string>{"d/x", "d/y"}));
    client->list_failures = 6;
    EXPECT_FALSE(store.list(*StorePath::parse("d"), visit));
    client->list_failures = 0;
  }
}

TEST(ObjectWriter, SendsSmallObjectsAtOnceAndLargeOnesInParts) {
  constexpr size_t kPart = 5 << 20;
  for (auto [size, parts] :
       {std::pair<size_t, size_t>{0, 0}, {kPart - 1, 0}, {kPart, 1}, {kPart + 1, 2}, {3 * kPart, 3}}) {
    auto client = std::make_shared<TestStore>();
    ObjectWriter writer(client, *StorePath::parse("x"));
    auto bytes = pattern(size);
    for (size_t at = 0; at < size; at += 777'777) {
      ASSERT_TRUE(writer.append(bytes.slice(at, std::min<size_t>(777'777, size - at))));
      EXPECT_EQ(writer.position(), std::min(size, at + 777'777));
    }
    EXPECT_TRUE(client->head(writer.path()).error().is(kObjectNotFound));
    auto written = writer.finish();
    EXPECT_EQ(written->size, size);
    EXPECT_EQ(written->etag, client->head(writer.path())->etag);
    EXPECT_EQ(writer.finish()->size, size);
    EXPECT_FALSE(writer.append("late"));
    EXPECT_EQ(client->part_sizes.size(), parts);
    EXPECT_EQ(client->get(writer.path())->text(), bytes.text());
  }
}

TEST(ObjectWriter, PartsGrowUnlessTheStoreWantsThemEqual) {
  constexpr uint64_t kMiB = 1 << 20;
  for (auto [index, first, size] : {std::tuple<size_t, uint64_t, uint64_t>{0, 5, 5},
                                    {100, 5, 5},
                                    {101, 5, 10},
                                    {201, 5, 15},
                                    {0, 12, 12},
                                    {200, 12, 12},
                                    {201, 12, 15}}) {
    EXPECT_EQ(part_size(index, first * kMiB, false), size * kMiB) << index;
    EXPECT_EQ(part_size(index, first * kMiB, true), first * kMiB) << index;
  }
}

TEST(ObjectWriter, NeverPublishesAnObjectWithAHole) {
  std::string block(6 << 20, 'x');
  auto client = std::make_shared<TestStore>();
  client->failing_part = 1;
  {
    ObjectWriter writer(client, *StorePath::parse("x"));
    for (int i = 0; i < 3; ++i) (void)writer.append(block);
    for (int i = 0; i < 2; ++i) EXPECT_EQ(writer.finish().error().message(), "the part is lost");
    EXPECT_FALSE(writer.append(block));
  }
  ObjectWriter(client, *StorePath::parse("y")).append(block).value();
  EXPECT_TRUE(client->head(*StorePath::parse("x")).error().is(kObjectNotFound));
  EXPECT_TRUE(client->head(*StorePath::parse("y")).error().is(kObjectNotFound));

  ScopedEnvironment setting("TAMBER_INITIAL_UPLOAD_SIZE", "1000");
  EXPECT_EQ(ObjectWriter(client, *StorePath::parse("x")).finish().error().message(),
            "TAMBER_INITIAL_UPLOAD_SIZE must be at least 5MB");
}

TEST(ObjectStore, SettingsOfZeroAreNotTaken) {
  for (auto [value, expected] : {std::pair("16", 16u), {"+3", 3u}, {"0", 8u}, {"many", 8u}}) {
    ScopedEnvironment setting("TAMBER_IO_THREADS", value);
    EXPECT_EQ(ObjectStore::local()->traits().at_once, expected) << value;
  }
  EXPECT_EQ(ObjectStore::memory()->traits().at_once, 64u);
}

TEST(ObjectStoreRegistry, ResolvesLocations) {
  ScopedEnvironment home("HOME", "/home/me");
  ObjectStoreRegistry registry;
  struct Case {
    const char* location;
    bool memory;
    const char* path;
  };
  for (auto [location, memory, path] : {
           Case{"/data/a b%20", false, "data/a b%20"},
           Case{"file:///data/a%20b%2520", false, "data/a b%20"},
           Case{"file://localhost/data/../x//y", false, "x/y"},
           Case{"~/t", false, "home/me/t"},
           Case{"~", false, "home/me"},
           Case{"/~x", false, "~x"},
           Case{"file-object-store:///x", false, "x"},
           Case{"memory://bucket/a//b/", true, "bucket/a/b"},
           Case{"memory:", true, ""},
       }) {
    auto found = registry.resolve(location);
    ASSERT_TRUE(found) << location;
    EXPECT_EQ(found->store->traits().lists_in_order, memory);
    EXPECT_EQ(found->path.text(), path);
  }
  auto here = *path_of_file(".");
  for (auto [location, expected] :
       {std::pair("", here), {".", here}, {"./t", here.child("t")}, {"C:/t", here.child("C:").child("t")}})
    EXPECT_EQ(registry.resolve(location)->path, expected);

  EXPECT_EQ(registry.resolve("s3a://bucket/x").error().message(),
            "No object store provider found for scheme: 's3a'\nValid schemes: file, file-object-store, memory, s3, "
            "s3+ddb, az, gs");
  EXPECT_TRUE(registry.resolve("file://data/db").error().is(kInvalidInput));
}

TEST(ObjectStoreRegistry, SharesStoresAndKeepsMemory) {
  ObjectStoreRegistry registry, other;
  StoreOptions large{.block_size = 1 << 20, .storage_options = {{"DOWNLOAD_retry_count", "+7"}, {"other", "x"}}};
  EXPECT_EQ(large.number("download_retry_count", 3), 7u);
  EXPECT_EQ(large.number("other", 3), 3u);
  EXPECT_EQ(registry.resolve("/a")->store->traits().block_size, 4096u);
  EXPECT_EQ(registry.resolve("/a", large)->store->traits().block_size, 1u << 20);
  auto held = registry.resolve("/a")->store;
  EXPECT_EQ(registry.resolve("file:///b")->store, held);
  EXPECT_NE(registry.resolve("/b", large)->store, held);

  // Nobody holds the store between these calls.
  auto path = *StorePath::parse("t/x");
  EXPECT_TRUE(registry.resolve("memory:")->store->put(path, pattern(10)));
  EXPECT_TRUE(*registry.resolve("memory://t", large)->store->exists(path));
  EXPECT_FALSE(*other.resolve("memory:")->store->exists(path));
}

TEST(ObjectStoreRegistry, TakesStoresAndCredentialsOfItsCaller) {
  ObjectStoreRegistry registry;
  auto client = make_memory_store(), other = make_memory_store();
  auto path = *StorePath::parse("t/x");
  StoreOptions mine{.client = client}, wrapped = mine;
  auto found = *registry.resolve("mine://bucket/t/x", mine);
  EXPECT_EQ(found.path, path);
  EXPECT_TRUE(found.store->put(path, pattern(10)));
  EXPECT_TRUE(client->head(path));
  EXPECT_EQ(registry.resolve("yours://b/t", mine)->store, found.store);
  EXPECT_FALSE(*registry.resolve("mine://bucket/t/x", {.client = other})->store->exists(path));
  using Wrap = std::function<std::shared_ptr<StoreClient>(std::shared_ptr<StoreClient>)>;
  wrapped.wrap = std::make_shared<const Wrap>([&](auto inner) { return inner == client ? other : nullptr; });
  EXPECT_FALSE(*registry.resolve("mine://bucket/t/x", wrapped)->store->exists(path));

  int asked = 0;
  StoreOptions cloud{.storage_options = {{"aws_endpoint", "http://127.0.0.1:1"},
                                         {"allow_http", "true"},
                                         {"client_max_retries", "0"},
                                         {"aws_access_key_id", "x"},
                                         {"aws_secret_access_key", "x"}},
                     .aws_credentials = std::make_shared<const AwsCredentials>([&]() -> Result<AwsCredential> {
                       return ++asked, AwsCredential{"id", "secret"};
                     })};
  EXPECT_FALSE(registry.resolve("s3://bucket/x", cloud)->store->exists(path));
  EXPECT_EQ(asked, 1);
}

TEST(Messages, AreFramedAndFound) {
  using google::protobuf::StringValue;
  auto store = ObjectStore::memory();
  auto path = *StorePath::parse("m");
  StringValue empty, small, large;
  small.set_value("hello");
  large.set_value(std::string(10'000, 'x'));
  auto writer = store->create(path);
  EXPECT_EQ(*write_message(writer, empty), 0u);
  EXPECT_EQ(*write_message(writer, small), 4u);
  auto at = *write_message(writer, large);
  ASSERT_TRUE(write_footer(writer, at, 0, 2));
  ASSERT_TRUE(writer.finish());

  auto reader = *store->open(path);
  EXPECT_EQ(reader->read({0, 4})->text(), std::string_view("\0\0\0\0", 4));
  EXPECT_EQ(read_message<StringValue>(*reader, 0)->value(), "");
  EXPECT_EQ(read_message<StringValue>(*reader, 4)->value(), "hello");
  auto end = *read_last_block(*reader);
  EXPECT_EQ(end.size(), 4096u);
  EXPECT_EQ(end.slice(end.size() - 8).text(), std::string_view("\0\0\2\0TMBR", 8));
  EXPECT_EQ(*read_metadata_offset(end.bytes()), at);
  EXPECT_EQ(read_message<StringValue>(*reader, at)->value(), large.value());
  EXPECT_EQ(read_message<StringValue>(reader->read({4, 100})->bytes())->value(), "hello");

  // Positions and lengths that lead outside the file.
  for (uint64_t position : {reader->size() - 2, reader->size() - 9, reader->size() + 1, uint64_t{5}})
    EXPECT_FALSE(read_message<StringValue>(*reader, position)) << position;
  EXPECT_FALSE(read_message<StringValue>(reader->read({4, 10})->bytes()));
  auto damaged = decode<StringValue>(reader->read({0, 4})->bytes()).error().message();
  EXPECT_TRUE(damaged.starts_with("failed to decode Protobuf message: google.protobuf.StringValue")) << damaged;
  EXPECT_EQ(read_metadata_offset(Buffer::copy_of(std::string_view("A\0\n", 3)).bytes()).error().message(),
            "does not have sufficient data, len: 3, bytes: b\"A\\0\\n\"");
}

TEST(RowSelection, SelectsSlicesAndLists) {
  using Rows = RowSelection;
  auto ranges = Rows::ranges({{0, 10}, {20, 30}});
  struct Case {
    Rows rows;
    const char *text, *debug;
    bool fits_10;
    uint64_t start, length;
    const char* slice;  // or the error
  };
  for (const auto& [rows, text, debug, fits_10, start, length, slice] : {
           Case{Rows::range(10, 20), "Range(10..20)", "Range(10..20)", false, 2, 5, "Range(12..17)"},
           Case{Rows::range(10, 20), "Range(10..20)", "Range(10..20)", false, 6, 5,
                "Cannot slice from 6 with length 5 given a selection of size 10"},
           Case{Rows::range(10, 10), "Range(10..10)", "Range(10..10)", false, ~uint64_t{0}, ~uint64_t{0},
                "Cannot slice from 18446744073709551615 with length 18446744073709551615 given a selection of size 0"},
           Case{Rows::to(10), "RangeTo(10)", "RangeTo(..10)", true, 0, 10, "Range(0..10)"},
           Case{Rows::to(10), "RangeTo(10)", "RangeTo(..10)", true, 8, 3,
                "Cannot slice from 8 with length 3 given a selection of size 10"},
           Case{Rows::from(10), "RangeFrom(10)", "RangeFrom(10..)", false, 5, 1000, "Range(15..1015)"},
           Case{Rows(), "RangeFull", "RangeFull", true, 5, 1, "Range(5..6)"},
           Case{ranges, "Ranges(0..10,20..30)", "Ranges([0..10, 20..30])", false, 5, 10, "Ranges(5..10,20..25)"},
           Case{ranges, "Ranges(0..10,20..30)", "Ranges([0..10, 20..30])", false, 10, 5, "Ranges(20..25)"},
           Case{ranges, "Ranges(0..10,20..30)", "Ranges([0..10, 20..30])", false, 25, 5, "Ranges()"},
           Case{Rows::offsets({3, 1, 9}), "Indices(3,1,9)", "Indices([3, 1, 9])", true, 1, 2, "Indices(1,9)"},
           Case{Rows::offsets({3, 10}), "Indices(3,10)", "Indices([3, 10])", false, 1, 2,
                "Cannot slice from 1 with length 2 given a selection of size 2"},
       }) {
    EXPECT_EQ(rows.text(), text);
    EXPECT_EQ(rows.debug_text(), debug);
    EXPECT_EQ(rows.fits_within(10), fits_10) << text;
    auto sliced = rows.slice(start, length);
    EXPECT_EQ(sliced ? sliced->text() : sliced.error().message(), slice);
  }

  auto listed = [](const Rows& rows, std::optional<uint64_t> total = {}) {
    auto offsets = rows.to_offsets(total);
    return offsets ? Rows::offsets(*offsets).text() : offsets.error().message();
  };
  EXPECT_EQ(listed(Rows::ranges({{3, 5}, {8, 7}, {9, 10}})), "Indices(3,4,9)");
  EXPECT_EQ(listed(Rows::from(5), 7), "Indices(5,6)");
  EXPECT_EQ(listed(Rows::from(9), 7), "Indices()");
  EXPECT_EQ(listed(Rows()), "cannot materialize RangeFull");
  EXPECT_EQ(listed(Rows::from(9)), "cannot materialize RangeFrom");
  EXPECT_FALSE(Rows::range(uint64_t{1} << 32, (uint64_t{1} << 32) + 2).to_offsets());
}

}  // namespace
}  // namespace tamber
