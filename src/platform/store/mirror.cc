#include "platform/store/mirror.h"

namespace tamber::platform {
namespace {

bool is_mirrored(const StorePath& path) { return path.name() != "_latest.manifest"; }

Result<> unless_missing(Result<> removed) {
  return removed || !removed.error().is(kObjectNotFound) ? std::move(removed) : Result<>();
}

class MirrorUpload final : public Upload {
 public:
  MirrorUpload(std::unique_ptr<Upload> primary, std::unique_ptr<Upload> secondary)
      : primary_(std::move(primary)), secondary_(std::move(secondary)) {}

  Result<> put_part(size_t index, uint64_t offset, const Buffer& bytes) override {
    TRY(secondary_->put_part(index, offset, bytes));
    return primary_->put_part(index, offset, bytes);
  }
  Result<std::string> finish() override {
    TRY(secondary_->finish());
    return primary_->finish();
  }

 private:
  std::unique_ptr<Upload> primary_, secondary_;
};

class MirrorStore final : public StoreClient {
 public:
  MirrorStore(std::shared_ptr<StoreClient> primary, std::shared_ptr<StoreClient> secondary)
      : primary_(std::move(primary)), secondary_(std::move(secondary)) {}

  StoreTraits traits() const override { return primary_->traits(); }
  Result<ObjectInfo> head(const StorePath& path) override { return primary_->head(path); }
  Result<Buffer> get(const StorePath& path) override { return primary_->get(path); }
  Result<> read(const StorePath& path, uint64_t offset, std::span<uint8_t> into) override {
    return primary_->read(path, offset, into);
  }
  Result<ReaderPtr> open(const StorePath& path, uint64_t block_size) override {
    return primary_->open(path, block_size);
  }
  Result<> list(const StorePath& directory, std::string_view after, const Visit& visit) override {
    return primary_->list(directory, after, visit);
  }
  Result<DirectoryNames> list_directory(const StorePath& directory) override {
    return primary_->list_directory(directory);
  }
  Result<> abort_uploads(const StorePath& directory, std::chrono::system_clock::time_point begun_before) override {
    TRY(secondary_->abort_uploads(directory, begun_before));
    return primary_->abort_uploads(directory, begun_before);
  }

  Result<std::string> put(const StorePath& path, const Buffer& bytes, IfExists if_exists) override {
    if (!is_mirrored(path)) return primary_->put(path, bytes, if_exists);
    if (if_exists == IfExists::Replace) TRY(secondary_->put(path, bytes));
    auto etag = TRY(primary_->put(path, bytes, if_exists));
    if (if_exists == IfExists::Fail) TRY(secondary_->put(path, bytes));
    return etag;
  }

  Result<std::unique_ptr<Upload>> start_upload(const StorePath& path) override {
    if (!is_mirrored(path)) return primary_->start_upload(path);
    auto secondary = TRY(secondary_->start_upload(path));
    return std::make_unique<MirrorUpload>(TRY(primary_->start_upload(path)), std::move(secondary));
  }

  Result<> copy(const StorePath& from, const StorePath& to, IfExists if_exists) override {
    if (!is_mirrored(to)) return primary_->copy(from, to, if_exists);
    if (if_exists == IfExists::Replace) TRY(secondary_->copy(from, to));
    TRY(primary_->copy(from, to, if_exists));
    return if_exists == IfExists::Fail ? secondary_->copy(from, to) : Result<>();
  }
  Result<> rename(const StorePath& from, const StorePath& to, IfExists if_exists) override {
    TRY(copy(from, to, if_exists));
    return remove(from);
  }

  Result<> remove(const StorePath& path) override {
    if (is_mirrored(path)) TRY(unless_missing(secondary_->remove(path)));
    return primary_->remove(path);
  }
  Result<> remove_all(std::span<const StorePath> paths) override {
    TRY(secondary_->remove_all(paths));
    return primary_->remove_all(paths);
  }
  Result<> remove_directory(const StorePath& path) override {
    TRY(unless_missing(secondary_->remove_directory(path)));
    return primary_->remove_directory(path);
  }
  Result<> make_directory(const StorePath& path) override {
    TRY(secondary_->make_directory(path));
    return primary_->make_directory(path);
  }

 private:
  std::shared_ptr<StoreClient> primary_, secondary_;
};

}  // namespace

std::shared_ptr<StoreClient> make_mirror_store(std::shared_ptr<StoreClient> primary,
                                               std::shared_ptr<StoreClient> secondary) {
  return std::make_shared<MirrorStore>(std::move(primary), std::move(secondary));
}

}  // namespace tamber::platform
