// Test store: objects in memory behind requests, with hooks to observe calls and to inject failures.
#pragma once

#include <vector>

#include "platform/store/testing.h"

namespace tamber {

// The read hooks run on whichever thread reads, so they need their own locking and should be set
// before reads start.
class TestStore final : public ForwardingStore {
 public:
  std::function<Result<>(ByteRange)> on_read;                    // whether a read succeeds
  std::function<void(const StorePath&, ByteRange)> before_read;  // may wait
  int list_failures = 0;                                         // how many listings break off after their first object
  // While this is empty it equals no index, so no part fails.
  std::optional<size_t> failing_part;
  std::vector<size_t> part_sizes;  // by number

  Result<> read(const StorePath& path, uint64_t offset, std::span<uint8_t> into) override {
    ByteRange range{offset, offset + into.size()};
    // Called before on_read, so reads that are about to fail are observed too.
    if (before_read) before_read(path, range);
    if (on_read) TRY(on_read(range));
    return ForwardingStore::read(path, offset, into);
  }
  Result<std::unique_ptr<Upload>> start_upload(const StorePath& path) override {
    return std::make_unique<Parts>(*this, TRY(ForwardingStore::start_upload(path)));
  }
  Result<> list(const StorePath& directory, std::string_view after, const Visit& visit) override {
    if (!shape.lists_in_order) after = {};
    if (list_failures == 0) return ForwardingStore::list(directory, after, visit);
    --list_failures;
    // The comma expression shows the visitor one object, ignores its answer and returns false to
    // end the listing. The error follows even if there was no object.
    TRY(ForwardingStore::list(directory, after, [&](const ObjectInfo& object) { return visit(object), false; }));
    return fail(kStoreBusy, directory.text(), "the listing broke off");
  }

 private:
  // Refers to the store, which must therefore outlive the upload.
  class Parts final : public Upload {
   public:
    Parts(TestStore& store, std::unique_ptr<Upload> upload) : store_(store), upload_(std::move(upload)) {}

    Result<> put_part(size_t index, uint64_t offset, const Buffer& bytes) override {
      if (store_.failing_part == index) return fail(kStoreError, "x", "the part is lost");
      {
        // Parts may arrive at the same time and out of order. If part 2 comes first, the vector
        // grows to three entries, and parts 0 and 1 show 0 until they arrive.
        std::lock_guard lock(store_.mutex_);
        if (store_.part_sizes.size() <= index) store_.part_sizes.resize(index + 1);
        store_.part_sizes[index] = bytes.size();
      }
      return upload_->put_part(index, offset, bytes);
    }
    Result<std::string> finish() override { return upload_->finish(); }

   private:
    TestStore& store_;
    std::unique_ptr<Upload> upload_;
  };

  std::mutex mutex_;
};

}  // namespace tamber
