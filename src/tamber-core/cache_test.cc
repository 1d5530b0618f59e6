#include "tamber-core/cache.h"

#include <gtest/gtest.h>

#include <thread>
#include <vector>

namespace tamber {
namespace {

struct Blob {
  size_t size;
};
size_t memory_size(const Blob& blob) { return blob.size; }
struct Part : Blob {};
struct Other {};
size_t memory_size(const Other&) { return 1; }

std::shared_ptr<const Blob> blob(size_t size) { return std::make_shared<const Blob>(size); }

TEST(Cache, ForgetsWhatWasUsedLongestAgo) {
  Cache cache(100'000);
  cache.put("a", blob(40'000));
  cache.put("b", blob(40'000));
  cache.get<Blob>("a");
  cache.put("c", blob(40'000));
  EXPECT_TRUE(cache.get<Blob>("a"));
  EXPECT_FALSE(cache.get<Blob>("b"));
  cache.put("a", blob(59'000));
  EXPECT_EQ(cache.store().entries(), 2u);
  cache.put("a", blob(100'000));  // takes the old one's place and is not kept
  EXPECT_FALSE(cache.get<Blob>("a"));
  EXPECT_TRUE(cache.get<Blob>("c"));
}

TEST(Cache, EvictsFirstWhatExceedsItsShare) {
  Cache cache(100'000);
  cache.put("old", std::make_shared<const Other>());
  for (const char* key : {"a", "b", "c", "d"}) cache.put(key, blob(20'000), 4);
  EXPECT_EQ(cache.store().entries(), 5u);  // nobody else needs the memory
  cache.put("e", blob(26'000), 4);         // too large for it
  EXPECT_FALSE(cache.get<Blob>("e"));
  for (const char* key : {"1", "2"}) cache.put(key, std::make_shared<const Part>(Blob{35'000}));
  EXPECT_FALSE(cache.get<Blob>("a") || cache.get<Blob>("b") || cache.get<Blob>("c"));
  EXPECT_EQ(cache.store().entries(), 4u);
  cache.put("3", std::make_shared<const Part>(Blob{25'000}));  // within their shares, the oldest go
  EXPECT_FALSE(cache.get<Other>("old") || cache.get<Blob>("d"));
  EXPECT_TRUE(cache.get<Part>("1"));
}

TEST(Cache, KeepsTypesWithoutAShareOnlyWhileThereIsRoom) {
  Cache cache(100'000);
  cache.put("old", blob(40'000));
  for (const char* key : {"a", "b"}) {
    cache.put(key, std::make_shared<const Part>(Blob{50'000}), 0);
    EXPECT_TRUE(cache.get<Part>(key));
  }
  EXPECT_FALSE(cache.get<Part>("a"));
  cache.put("new", blob(40'000));
  EXPECT_FALSE(cache.get<Part>("b"));
  cache.put("c", std::make_shared<const Part>(Blob{50'000}), 0);
  EXPECT_FALSE(cache.get<Part>("c"));
  EXPECT_TRUE(cache.get<Blob>("old") && cache.get<Blob>("new"));
}

TEST(Cache, KeepsTypesAndPrefixesApart) {
  Cache cache(10'000), one = cache.with_prefix("1"), two = cache.with_prefix("2");
  auto value = blob(1);
  one.put("k", value);
  one.put("k", std::make_shared<const Other>());
  EXPECT_EQ(one.get<Blob>("k"), value);
  EXPECT_TRUE(one.get<Other>("k"));
  EXPECT_FALSE(two.get<Blob>("k"));
  two.put("k", value);
  two.put("l", value);
  two.clear("k");
  EXPECT_FALSE(two.get<Blob>("k"));
  EXPECT_TRUE(two.get<Blob>("l"));
  two.put("k", value);
  two.clear();
  EXPECT_FALSE(two.get<Blob>("k"));
  EXPECT_TRUE(one.get<Blob>("k"));
  EXPECT_EQ(cache.store().hits(), 4u);
  EXPECT_EQ(cache.store().misses(), 3u);
}

TEST(Cache, LoadsOnceButNotFailures) {
  Cache cache(10'000);
  int loads = 0;
  auto load = [&]() -> Result<Blob> {
    if (++loads == 1) return fail(kIo, "no luck");
    return Blob{7};
  };
  EXPECT_FALSE(cache.get_or_load<Blob>("k", load));
  EXPECT_EQ((*cache.get_or_load<Blob>("k", load))->size, 7u);
  EXPECT_EQ((*cache.get_or_load<Blob>("k", load))->size, 7u);
  EXPECT_EQ(loads, 2);
  EXPECT_FALSE(Cache::disabled().get<Blob>("k"));
}

TEST(Cache, ServesManyThreads) {
  Cache cache(10'000);
  std::vector<std::thread> threads;
  for (size_t t = 0; t < 4; ++t)
    threads.emplace_back([&, t] {
      for (size_t i = 0; i < 5000; ++i) {
        std::string key = std::to_string((i * (t + 1)) % 20);
        if (auto found = cache.get<Blob>(key))
          EXPECT_EQ(std::to_string(found->size), key);
        else
          cache.put(key, blob((i * (t + 1)) % 20));
      }
    });
  for (auto& thread : threads) thread.join();
  EXPECT_EQ(cache.store().entries(), 20u);
}

}  // namespace
}  // namespace tamber
