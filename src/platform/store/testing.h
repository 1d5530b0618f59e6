// Test stores: in memory, with calls that a test may watch, fail or interrupt.
#pragma once

#include <atomic>
#include <functional>
#include <memory>
#include <mutex>
#include <string>
#include <utility>

#include "platform/store/client.h"

namespace tamber::platform {

// Forwards each call to a store in memory. Override what a test wants to watch or break.
class ForwardingStore : public StoreClient {
 public:
  StoreTraits shape;

  StoreTraits traits() const override { return shape; }
  Result<ObjectInfo> head(const StorePath& path) override { return memory_->head(path); }
  Result<Buffer> get(const StorePath& path) override { return memory_->get(path); }
  Result<> read(const StorePath& path, uint64_t offset, std::span<uint8_t> into) override {
    return memory_->read(path, offset, into);
  }
  Result<std::string> put(const StorePath& path, const Buffer& bytes, IfExists if_exists = IfExists::Replace) override {
    return memory_->put(path, bytes, if_exists);
  }
  Result<std::unique_ptr<Upload>> start_upload(const StorePath& path) override { return memory_->start_upload(path); }
  Result<> copy(const StorePath& from, const StorePath& to, IfExists if_exists) override {
    return memory_->copy(from, to, if_exists);
  }
  Result<> rename(const StorePath& from, const StorePath& to, IfExists if_exists) override {
    return memory_->rename(from, to, if_exists);
  }
  Result<> remove(const StorePath& path) override { return memory_->remove(path); }
  Result<> remove_directory(const StorePath& path) override { return memory_->remove_directory(path); }
  Result<> list(const StorePath& directory, std::string_view after, const Visit& visit) override {
    return memory_->list(directory, after, visit);
  }
  Result<DirectoryNames> list_directory(const StorePath& directory) override {
    return memory_->list_directory(directory);
  }

 private:
  std::shared_ptr<StoreClient> memory_ = make_memory_store();
};

// Counts the requests for parts of data files.
class CountingStore final : public ForwardingStore {
 public:
  std::atomic<int> reads = 0;

  Result<> read(const StorePath& path, uint64_t offset, std::span<uint8_t> into) override {
    reads += path.parent().name() == "data";
    return ForwardingStore::read(path, offset, into);
  }
};

// Fault injection: fails one call, either before it has an effect or after, as if only the response was lost.
struct Failure {
  int failing = 0;  // which call from now on; 0: none
  bool afterwards = false;
  std::mutex mutex = {};

  template <class Call>
  auto operator()(Call call) -> decltype(call()) {
    std::unique_lock lock(mutex);
    bool fails = failing && --failing == 0;
    lock.unlock();
    if (!fails) return call();
    if (afterwards) (void)call();
    return fail(kPermissionDenied, "x", "not now");
  }
};

// Any of its calls may be the one that fails, except uploads and those on directories.
class FailingStore final : public ForwardingStore {
 public:
  explicit FailingStore(Failure& call) : call(call) {}
  std::function<Result<std::string>(const StorePath& path, Result<std::string> put)> answer;  // if it is another one

  Result<ObjectInfo> head(const StorePath& path) override {
    return call([&] { return ForwardingStore::head(path); });
  }
  Result<Buffer> get(const StorePath& path) override {
    return call([&] { return ForwardingStore::get(path); });
  }
  Result<> read(const StorePath& path, uint64_t offset, std::span<uint8_t> into) override {
    return call([&] { return ForwardingStore::read(path, offset, into); });
  }
  Result<std::string> put(const StorePath& path, const Buffer& bytes, IfExists if_exists) override {
    return call([&] {
      auto put = ForwardingStore::put(path, bytes, if_exists);
      return answer ? answer(path, std::move(put)) : put;
    });
  }
  Result<> copy(const StorePath& from, const StorePath& to, IfExists if_exists) override {
    return call([&] { return ForwardingStore::copy(from, to, if_exists); });
  }
  Result<> rename(const StorePath& from, const StorePath& to, IfExists if_exists) override {
    return call([&] { return ForwardingStore::rename(from, to, if_exists); });
  }
  Result<> remove(const StorePath& path) override {
    return call([&] { return ForwardingStore::remove(path); });
  }
  Result<> list(const StorePath& directory, std::string_view after, const Visit& visit) override {
    return call([&] { return ForwardingStore::list(directory, after, visit); });
  }
  Result<DirectoryNames> list_directory(const StorePath& directory) override {
    return call([&] { return ForwardingStore::list_directory(directory); });
  }

 private:
  Failure& call;
};

}  // namespace tamber::platform
