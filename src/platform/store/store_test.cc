#include <errno.h>
#include <fcntl.h>
#include <gtest/gtest.h>
#include <signal.h>
#include <sys/resource.h>
#include <sys/stat.h>
#include <sys/syscall.h>
#include <sys/wait.h>
#include <unistd.h>

#include <filesystem>
#include <thread>

#include "platform/base/environment.h"
#include "platform/http/crypto.h"
#include "platform/store/aws.h"
#include "platform/store/azure.h"
#include "platform/store/bucket.h"
#include "platform/store/file.h"
#include "platform/store/mirror.h"

// The store's system calls pass through here, so that tests see their order and can make them fail.
namespace {

std::vector<std::string>* calls = nullptr;
int fsync_failure = 0;
bool only_directories_fail = false;
bool old_file_system = false;       // renames know no flags
bool renames_seem_to_fail = false;  // though they are done, as over a network

std::string name_of(int fd) { return std::filesystem::read_symlink("/proc/self/fd/" + std::to_string(fd)).filename(); }

void note(std::string call) {
  if (calls) calls->push_back(std::move(call));
}

}  // namespace

extern "C" int fsync(int fd) {
  if (calls) note("sync " + name_of(fd));
  struct stat info;
  if (fsync_failure && (!only_directories_fail || (::fstat(fd, &info) == 0 && S_ISDIR(info.st_mode)))) {
    errno = fsync_failure;
    return -1;
  }
  return static_cast<int>(::syscall(SYS_fsync, fd));
}

extern "C" int renameat2(int from_directory, const char* from, int to_directory, const char* to, unsigned flags) {
  if (old_file_system && flags) {
    errno = EINVAL;
    return -1;
  }
  note("rename to " + std::filesystem::path(to).filename().string());
  int done = static_cast<int>(::syscall(SYS_renameat2, from_directory, from, to_directory, to, flags));
  if (done != 0 || !renames_seem_to_fail) return done;
  errno = EIO;
  return -1;
}

extern "C" int rename(const char* from, const char* to) { return ::renameat2(AT_FDCWD, from, AT_FDCWD, to, 0); }

namespace tamber::platform {
namespace {

Buffer bytes(std::string_view text) { return Buffer::copy_of(text); }

std::string text_of(StoreClient& store, const StorePath& path) {
  auto found = store.get(path);
  return found ? std::string(found->text()) : found.error().kind().name.data();
}

std::vector<std::string> all_below(StoreClient& store, const StorePath& directory) {
  std::vector<std::string> found;
  auto listed = store.list(directory, {}, [&](const ObjectInfo& object) {
    found.push_back(object.path.text().substr(directory.text().size() + 1));
    return true;
  });
  EXPECT_TRUE(listed);
  std::ranges::sort(found);
  return found;
}

using Names = std::vector<std::string>;

// Servers for these are started by test/cloud.test.js, which says in the environment what is there.
std::string cloud_url() { return std::string(environment("TAMBER_TEST_URL").value_or("")); }
std::vector<std::string> kinds() {
  if (auto kind = environment("TAMBER_TEST_STORE")) return {std::string(*kind)};
  return {"Local", "Memory", "Mirror"};
}

std::shared_ptr<StoreClient> make_store(const std::string& kind) {
  if (kind == "Local") return make_local_store();
  if (kind == "Memory") return make_memory_store();
  if (kind == "Mirror") return make_mirror_store(make_memory_store(), make_memory_store());
  CloudOptions cloud{.http = {.allow_http = true}, .retries = {.max_retries = 5}};
  if (kind == "Azure") {
    cloud.sign = azure_shared_key("devstoreaccount1", *environment("TAMBER_TEST_KEY")).value();
    return make_azure_store({.url = cloud_url()}, cloud);
  }
  cloud.sign = [](HttpRequest& request) -> Result<> {
    sign_aws(request, {"S3RVER", "S3RVER"}, "us-east-1", "s3", to_hex(sha256(request.body)),
             std::chrono::system_clock::now());
    return {};
  };
  return make_bucket_store({.url = cloud_url(), .name = "bucket"}, cloud);
}

// What holds for every store.
class Store : public testing::TestWithParam<std::string> {
 protected:
  TemporaryDirectory directory = *TemporaryDirectory::create();
  std::shared_ptr<StoreClient> store = make_store(GetParam());
  StorePath base = directory.path().child("base");
};

TEST_P(Store, KeepsObjects) {
  auto path = base.child("new").child("a b%20#.bin");
  EXPECT_TRUE(store->head(path).error().is(kObjectNotFound));
  auto etag = store->put(path, bytes("0123456789"));
  ASSERT_TRUE(etag) << etag.error().display();
  auto info = store->head(path);
  EXPECT_EQ(info->size, 10u);
  EXPECT_EQ(info->etag, *etag);
  EXPECT_LT(std::chrono::system_clock::now() - info->modified, std::chrono::minutes(1));
  EXPECT_EQ(text_of(*store, path), "0123456789");
  std::string part(2, ' ');
  std::span into(reinterpret_cast<uint8_t*>(part.data()), part.size());
  EXPECT_TRUE(store->read(path, 3, into));
  EXPECT_EQ(part, "34");
  for (uint64_t outside : {9, 10, 20}) EXPECT_FALSE(store->read(path, outside, into)) << outside;
  auto reader = store->open(path, 7);
  ASSERT_TRUE(reader);
  EXPECT_EQ(*reader == nullptr, store->traits().remote);
  if (*reader) {
    EXPECT_EQ((*reader)->read_all()->text(), "0123456789");
  }

  EXPECT_TRUE(store->put(path, bytes("other")));
  EXPECT_TRUE(etag->empty() || store->head(path)->etag != *etag);
  EXPECT_TRUE(store->remove(path));
  // Some stores don't say whether there was anything.
  if (auto again = store->remove(path); !again || !store->traits().remote) {
    EXPECT_TRUE(again.error().is(kObjectNotFound));
  }
  EXPECT_TRUE(store->get(path).error().is(kObjectNotFound));
  EXPECT_TRUE(store->put(StorePath(), bytes("x")).error().is(kInvalidPath));
}

TEST_P(Store, NeverReplacesWhereAskedNotTo) {
  auto a = base.child("a"), b = base.child("b"), c = base.child("c");
  ASSERT_TRUE(store->put(a, bytes("a"), IfExists::Fail));
  ASSERT_TRUE(store->put(b, bytes("b"), IfExists::Fail));
  EXPECT_TRUE(store->put(a, bytes("x"), IfExists::Fail).error().is(kObjectExists));
  EXPECT_TRUE(store->copy(b, a, IfExists::Fail).error().is(kObjectExists));
  EXPECT_TRUE(store->rename(b, a, IfExists::Fail).error().is(kObjectExists));
  EXPECT_EQ(text_of(*store, a) + text_of(*store, b), "ab");
  EXPECT_EQ(all_below(*store, base), (Names{"a", "b"}));

  EXPECT_TRUE(store->copy(b, c, IfExists::Fail));
  EXPECT_TRUE(store->rename(b, a));
  EXPECT_TRUE(store->rename(a, base.child("deep").child("d"), IfExists::Fail));
  EXPECT_TRUE(store->rename(a, c).error().is(kObjectNotFound));
  EXPECT_EQ(all_below(*store, base), (Names{"c", "deep/d"}));
}

TEST_P(Store, OneOfManyCreatorsWins) {
  auto path = base.child("contested");
  std::atomic<int> winners = 0, winner = -1;
  {
    std::vector<std::jthread> threads;
    for (int i = 0; i < 8; ++i)
      threads.emplace_back([&, i] {
        auto mine = bytes(std::string(100'000, static_cast<char>('a' + i)));
        if (store->put(path, mine, IfExists::Fail)) ++winners, winner = i;
      });
  }
  EXPECT_EQ(winners, 1);
  EXPECT_EQ(text_of(*store, path), std::string(100'000, static_cast<char>('a' + winner)));
  EXPECT_EQ(all_below(*store, base), Names{"contested"});
}

TEST_P(Store, UploadsShowWhenTheyAreFinished) {
  auto path = base.child("parts");
  {
    auto upload = *store->start_upload(path);
    EXPECT_TRUE(upload->put_part(1, 3, bytes("def")));
    EXPECT_TRUE(upload->put_part(0, 0, bytes("xxx")));
    EXPECT_TRUE(upload->put_part(0, 0, bytes("abc")));
    EXPECT_TRUE(store->head(path).error().is(kObjectNotFound));
    EXPECT_EQ(store->list_directory(base)->objects, Names{});
    auto etag = upload->finish();
    EXPECT_EQ(*etag, store->head(path)->etag);
  }
  EXPECT_EQ(text_of(*store, path), "abcdef");
  {
    auto dropped = *store->start_upload(base.child("dropped"));
    EXPECT_TRUE(dropped->put_part(0, 0, bytes("abc")));
  }
  EXPECT_EQ(all_below(*store, base), Names{"parts"});
}

TEST_P(Store, ListsAndRemovesDirectories) {
  for (auto name : {"t/_versions/1", "t/_versions/2", "t/data/x", "t/top", "t-2/x", "t.txt"})
    ASSERT_TRUE(store->put(*StorePath::parse(base.text() + "/" + name), bytes(name)));
  auto table = base.child("t");
  EXPECT_EQ(all_below(*store, table), (Names{"_versions/1", "_versions/2", "data/x", "top"}));
  auto names = *store->list_directory(table);
  std::ranges::sort(names.directories);
  EXPECT_EQ(names.directories, (Names{"_versions", "data"}));
  EXPECT_EQ(names.objects, Names{"top"});
  int visited = 0;
  EXPECT_TRUE(store->list(table, {}, [&](const ObjectInfo&) { return ++visited < 2; }));
  EXPECT_EQ(visited, 2);
  if (store->traits().lists_in_order) {
    Names rest;
    auto visit = [&](const ObjectInfo& object) { return rest.emplace_back(object.path.name()), true; };
    EXPECT_TRUE(store->list(table, table.child("_versions").child("1").text(), visit));
    EXPECT_EQ(rest, (Names{"2", "x", "top"}));
  }

  // Any text may be a name, and missing objects are no failure.
  std::vector<StorePath> many{base.child("none")};
  for (auto name : {"a&b", "<c>", "d \"e\"", "f%20g"}) many.push_back(base.child("many").child(name));
  for (const auto& path : std::span(many).subspan(1)) ASSERT_TRUE(store->put(path, bytes("x")));
  auto gone = store->remove_all(many);
  EXPECT_TRUE(gone) << gone.error().display();
  EXPECT_EQ(all_below(*store, base.child("many")), Names{});

  EXPECT_EQ(all_below(*store, base.child("missing")), Names{});
  EXPECT_TRUE(store->list_directory(base.child("missing"))->objects.empty());
  auto removed = store->remove_directory(table);
  EXPECT_TRUE(removed) << removed.error().display();
  EXPECT_EQ(all_below(*store, base), (Names{"t-2/x", "t.txt"}));
  EXPECT_TRUE(store->remove_directory(StorePath()).error().is(kInvalidPath));
}

INSTANTIATE_TEST_SUITE_P(All, Store, testing::ValuesIn(kinds()), [](const auto& info) { return info.param; });

TEST(MemoryStore, ListsManyObjectsInOrder) {
  auto store = make_memory_store();
  auto name = [](int i) { return std::to_string(10'000 + i); };
  for (int i = 0; i < 2'000; ++i) ASSERT_TRUE(store->put(StorePath().child("t").child(name(i)), bytes("x")));
  int next = 0;
  EXPECT_TRUE(store->list(StorePath(), {}, [&](const auto& object) { return object.path.name() == name(next++); }));
  EXPECT_EQ(next, 2'000);
}

TEST(MemoryStore, OfAPartThatWasSentAgainTheLastCounts) {
  auto store = make_memory_store();
  auto old_bytes = bytes(std::string(2'000'000, 'o')), new_bytes = bytes(std::string(2'000'000, 'n'));
  for (int round = 0; round < 10; ++round) {
    auto upload = *store->start_upload(StorePath().child("x"));
    for (int i = 0; i < 7; ++i) ASSERT_TRUE(upload->put_part(0, 0, old_bytes));
    ASSERT_TRUE(upload->put_part(0, 0, new_bytes));
    ASSERT_TRUE(upload->finish());
    EXPECT_TRUE(store->get(StorePath().child("x"))->text() == new_bytes.text());
  }
}

TEST(MirrorStore, KeepsACopyOfWhatThePrimaryTook) {
  auto primary = make_memory_store(), secondary = make_memory_store();
  auto mirror = make_mirror_store(primary, secondary);
  auto a = *StorePath::parse("t/a"), b = *StorePath::parse("t/b"), own = *StorePath::parse("t/_latest.manifest");
  ASSERT_TRUE(mirror->put(a, bytes("a")));
  ASSERT_TRUE(mirror->put(b, bytes("b"), IfExists::Fail));
  ASSERT_TRUE(mirror->put(own, bytes("own")));
  EXPECT_EQ(text_of(*secondary, a) + text_of(*secondary, b), "ab");
  EXPECT_EQ(text_of(*secondary, own), "ObjectNotFound");

  // What the primary refuses does not change the copy either, and what only the copy lacks can go.
  EXPECT_TRUE(mirror->put(a, bytes("x"), IfExists::Fail).error().is(kObjectExists));
  EXPECT_TRUE(mirror->copy(b, a, IfExists::Fail).error().is(kObjectExists));
  EXPECT_EQ(text_of(*secondary, a), "a");
  ASSERT_TRUE(secondary->remove(a));
  EXPECT_TRUE(mirror->remove(a));
  EXPECT_TRUE(mirror->remove(a).error().is(kObjectNotFound));
}

class LocalStore : public testing::Test {
 protected:
  ~LocalStore() override {
    calls = nullptr;
    fsync_failure = 0;
    only_directories_fail = false;
    old_file_system = false;
    renames_seem_to_fail = false;
  }
  std::vector<std::string> files() {
    std::vector<std::string> names;
    for (const auto& entry : std::filesystem::directory_iterator(file_name(directory.path())))
      names.push_back(entry.path().filename());
    return names;
  }

  TemporaryDirectory directory = *TemporaryDirectory::create();
  std::shared_ptr<StoreClient> store = make_local_store();
  StorePath path = directory.path().child("object.bin");
};

// This order decides what survives a power failure.
TEST_F(LocalStore, SyncsBytesBeforeTheNameAndThenTheDirectories) {
  Names seen;
  calls = &seen;
  std::string parent(directory.path().name());
  auto deep = directory.path().child("x").child("y").child("object.bin");
  ASSERT_TRUE(store->put(deep, bytes("abc")));
  ASSERT_EQ(seen.size(), 5u);
  EXPECT_TRUE(seen[2].starts_with("sync .tmp") && seen[2].ends_with("-object.bin")) << seen[2];
  seen[2] = "sync the file";
  EXPECT_EQ(seen, (Names{"sync " + parent, "sync x", "sync the file", "rename to object.bin", "sync y"}));

  seen.clear();
  ASSERT_TRUE(store->rename(deep, path, IfExists::Fail));
  EXPECT_EQ(seen, (Names{"rename to object.bin", "sync " + parent}));

  seen.clear();
  ASSERT_TRUE(store->remove_directory(directory.path().child("x")));
  EXPECT_EQ(seen.back(), "sync " + parent);

  seen.clear();
  ASSERT_TRUE(make_local_store(false)->put(path, bytes("abc")));
  EXPECT_EQ(seen, Names{"rename to object.bin"});
}

TEST_F(LocalStore, FailuresLeaveNothingAndNameTheFile) {
  fsync_failure = EIO;
  auto failed = store->put(path, bytes("abc"));
  fsync_failure = 0;
  ASSERT_FALSE(failed);
  EXPECT_EQ(failed.error().display(), "Object " + file_name(path) + ": syncing: Input/output error");
  EXPECT_EQ(files(), Names{});

  // A limit on file sizes stands in for a full disk.
  rlimit before;
  ASSERT_EQ(getrlimit(RLIMIT_FSIZE, &before), 0);
  rlimit small{1 << 20, before.rlim_max};
  auto handler = signal(SIGXFSZ, SIG_IGN);
  setrlimit(RLIMIT_FSIZE, &small);
  failed = store->put(path, bytes(std::string(3 << 20, 'x')));
  setrlimit(RLIMIT_FSIZE, &before);
  signal(SIGXFSZ, handler);
  ASSERT_FALSE(failed);
  EXPECT_EQ(failed.error().display(), "Object " + file_name(path) + ": writing: File too large");
  EXPECT_EQ(files(), Names{});

  ASSERT_TRUE(store->put(path, bytes("abc")));
  // Without file descriptors, it is unknown whether the object exists.
  ASSERT_EQ(getrlimit(RLIMIT_NOFILE, &before), 0);
  rlimit none{3, before.rlim_max};
  setrlimit(RLIMIT_NOFILE, &none);
  auto removed = store->remove_directory(path.parent());
  setrlimit(RLIMIT_NOFILE, &before);
  EXPECT_TRUE(removed.error().is(kStoreError)) << removed.error().display();
  EXPECT_EQ(text_of(*store, path), "abc");
  EXPECT_FALSE(store->put(path.child("below"), bytes("a file is no directory")));
  EXPECT_TRUE(store->head(path.child("below")).error().is(kObjectNotFound));
  EXPECT_TRUE(store->remove_directory(path.child("below")).error().is(kObjectNotFound));
  EXPECT_EQ(text_of(*store, path), "abc");
}

// Once an object is visible, other writers rely on it, so creating it must not fail any more.
TEST_F(LocalStore, WhatIsMadeIsMade) {
  fsync_failure = EIO;
  only_directories_fail = true;
  EXPECT_FALSE(store->put(path, bytes("abc")));
  EXPECT_TRUE(store->put(path.parent().child("new"), bytes("abc"), IfExists::Fail));
  fsync_failure = 0;

  auto table = directory.path().child("t");
  ASSERT_TRUE(store->make_directory(table));
  auto held = *store->open_directory(table);
  EXPECT_TRUE(held->put_new("1", bytes("abc")));
  EXPECT_TRUE(held->put_new("1", bytes("x")).error().is(kObjectExists));
  ASSERT_TRUE(store->remove_directory(table));
  ASSERT_TRUE(store->make_directory(table));  // another one
  EXPECT_TRUE(held->put_new("2", bytes("abc")).error().is(kObjectNotFound));
  EXPECT_EQ(all_below(*store, table), Names{});
  EXPECT_TRUE(store->open_directory(table.child("missing")).error().is(kObjectNotFound));
}

TEST_F(LocalStore, ASuccessWhoseAnswerGotLostIsOne) {
  renames_seem_to_fail = true;
  EXPECT_TRUE(store->put(path, bytes("first"), IfExists::Fail));
  EXPECT_TRUE(store->put(path, bytes("second")));
  renames_seem_to_fail = false;
  EXPECT_TRUE(store->put(path, bytes("third"), IfExists::Fail).error().is(kObjectExists));
  EXPECT_EQ(text_of(*store, path), "second");
  EXPECT_EQ(files(), Names{"object.bin"});
}

TEST_F(LocalStore, ARemovedDirectoryIsGoneEvenIfItStillTakesSpace) {
  auto table = directory.path().child("t");
  ASSERT_TRUE(store->put(table.child("a"), bytes("a")));
  // Enough file descriptors to rename the directory, but not to list it.
  int next = ::dup(0);
  ::close(next);
  rlimit before;
  ASSERT_EQ(getrlimit(RLIMIT_NOFILE, &before), 0);
  rlimit few{static_cast<rlim_t>(next) + 1, before.rlim_max};
  setrlimit(RLIMIT_NOFILE, &few);
  auto removed = store->remove_directory(table);
  setrlimit(RLIMIT_NOFILE, &before);
  EXPECT_TRUE(removed) << removed.error().display();
  EXPECT_EQ(all_below(*store, table), Names{});
  EXPECT_TRUE(store->make_directory(directory.path()));
  EXPECT_EQ(files(), Names{});
}

// As of a daemon.
TEST_F(LocalStore, WithoutStandardStreamsNothingIsPrintedIntoObjects) {
  int output = ::dup(1), errors = ::dup(2);
  ::close(1);
  ::close(2);
  bool made = false;
  if (auto upload = store->start_upload(path)) {
    bool sent = (*upload)->put_part(0, 0, bytes("abc")).has_value();
    for (int stream : {1, 2}) (void)!::write(stream, "x", 1);
    made = sent && (*upload)->finish();
  }
  ::dup2(output, 1);
  ::dup2(errors, 2);
  ::close(output);
  ::close(errors);
  EXPECT_TRUE(made);
  EXPECT_EQ(text_of(*store, path), "abc");
}

TEST_F(LocalStore, NeverReplacesOnOldFileSystemsEither) {
  old_file_system = true;
  EXPECT_TRUE(store->put(path, bytes("first"), IfExists::Fail));
  EXPECT_TRUE(store->put(path, bytes("second"), IfExists::Fail).error().is(kObjectExists));
  EXPECT_EQ(text_of(*store, path), "first");
  EXPECT_EQ(files(), Names{"object.bin"});
}

TEST_F(LocalStore, AKilledWriterLeavesOnlyWhatCleanupRecognises) {
  int ready[2];
  ASSERT_EQ(pipe(ready), 0);
  pid_t writer = fork();
  if (writer == 0) {
    auto upload = store->start_upload(path);
    auto sent = (*upload)->put_part(0, 0, bytes("half"));
    char done = sent ? 1 : 0;
    (void)!write(ready[1], &done, 1);
    ::pause();
    _exit(0);
  }
  char done = 0;
  ASSERT_EQ(read(ready[0], &done, 1), 1);
  ASSERT_EQ(done, 1);
  kill(writer, SIGKILL);
  waitpid(writer, nullptr, 0);
  close(ready[0]);
  close(ready[1]);

  EXPECT_TRUE(store->head(path).error().is(kObjectNotFound));
  EXPECT_TRUE(store->list_directory(directory.path())->objects.empty());
  auto left = all_below(*store, directory.path());
  ASSERT_EQ(left.size(), 1u);
  EXPECT_TRUE(left[0].starts_with(".tmp") && left[0].ends_with("-object.bin")) << left[0];
}

TEST_F(LocalStore, RemovingADirectoryDoesNotFollowLinks) {
  auto elsewhere = *TemporaryDirectory::create();
  ASSERT_TRUE(store->put(elsewhere.path().child("precious"), bytes("x")));
  auto table = directory.path().child("t");
  ASSERT_TRUE(store->put(table.child("a"), bytes("a")));
  std::filesystem::create_symlink(file_name(elsewhere.path()), file_name(table.child("link")));
  EXPECT_EQ(store->list_directory(table)->directories, Names{"link"});
  EXPECT_EQ(all_below(*store, table), Names{"a"});
  EXPECT_TRUE(store->remove_directory(table));
  EXPECT_EQ(files(), Names{});
  EXPECT_EQ(text_of(*store, elsewhere.path().child("precious")), "x");
}

// Symlink attack: users who may write to a table's folder could have files changed that only this process may change.
TEST_F(LocalStore, ChangesNothingThroughLinksOfOthers) {
  if (::geteuid() != 0) GTEST_SKIP() << "only root can give a link to somebody else";
  auto elsewhere = *TemporaryDirectory::create();
  auto table = directory.path().child("t");
  ASSERT_TRUE(store->make_directory(table));
  for (auto [file, link] : {std::pair("x", "data/x"), {"y", "data/below/y"}}) {
    auto linked = *StorePath::parse(table.text() + "/" + link);
    ASSERT_TRUE(store->put(elsewhere.path().child("below").child(file), bytes("x")));
    ASSERT_TRUE(store->put(elsewhere.path().child(file), bytes("x")));
    auto name = file_name(table.child("data"));
    std::filesystem::create_symlink(file_name(elsewhere.path()), name);
    EXPECT_EQ(text_of(*store, linked), "x");
    ASSERT_EQ(::lchown(name.c_str(), 65534, 65534), 0);
    EXPECT_TRUE(store->remove(linked).error().is(kPermissionDenied));
    EXPECT_TRUE(store->open_directory(linked.parent()).error().is(kPermissionDenied));
    ASSERT_EQ(::lchown(name.c_str(), 0, 0), 0);
    EXPECT_TRUE(store->remove(linked));
    EXPECT_TRUE(store->open_directory(linked.parent()));
    std::filesystem::remove(name);
  }
}

TEST_F(LocalStore, ReadsWhatThePageCacheHasWithoutWaiting) {
  ASSERT_TRUE(store->put(path, bytes("0123456789")));
  auto file = *ReadableFile::open(path);
  ASSERT_TRUE(store->remove(path));
  std::array<uint8_t, 20> into;
  EXPECT_EQ(file.read_cached(4, std::span(into).first(3)), 3u);
  EXPECT_EQ(std::string(into.begin(), into.begin() + 3), "456");
  EXPECT_EQ(file.read_cached(4, into), 6u);
  EXPECT_TRUE(file.read(0, std::span(into).first(10)));
  EXPECT_EQ(file.read(4, into).error().message(), "failed to fill whole buffer. Expected 20 bytes, got 6");
  EXPECT_TRUE(ReadableFile::open(path).error().is(kObjectNotFound));
  EXPECT_FALSE(ReadableFile::open(directory.path()));
  ASSERT_EQ(mkfifo(file_name(path).c_str(), 0600), 0);
  EXPECT_FALSE(ReadableFile::open(path));
}

}  // namespace
}  // namespace tamber::platform
