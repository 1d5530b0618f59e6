#include "tamber-io/object_store.h"

#include <charconv>
#include <unordered_set>

#include "platform/base/environment.h"
#include "platform/base/log.h"
#include "platform/store/file.h"
#include "tamber-core/error.h"

namespace tamber {
namespace {

class LocalReader final : public Reader {
 public:
  LocalReader(ReadableFile file, uint64_t block_size)
      : Reader(file.path(), file.size(), block_size), file_(std::move(file)) {}

  Result<> read_into(uint64_t offset, std::span<uint8_t> into) const override { return file_.read(offset, into); }
  size_t read_cached(uint64_t offset, std::span<uint8_t> into) const override {
    return file_.read_cached(offset, into);
  }

 private:
  ReadableFile file_;
};

// An object that is in memory already: small ones are fetched whole when they are opened.
class WholeReader final : public Reader {
 public:
  WholeReader(StorePath path, Buffer bytes, uint64_t block_size)
      : Reader(std::move(path), bytes.size(), block_size), bytes_(std::move(bytes)) {}

  Result<> read_into(uint64_t offset, std::span<uint8_t> into) const override {
    TRY(check({offset, offset + into.size()}));
    read_cached(offset, into);
    return {};
  }
  size_t read_cached(uint64_t offset, std::span<uint8_t> into) const override {
    if (offset >= bytes_.size()) return 0;
    size_t count = std::min<uint64_t>(into.size(), bytes_.size() - offset);
    std::copy_n(bytes_.data() + offset, count, into.data());
    return count;
  }
  const Buffer* resident() const override { return &bytes_; }

 private:
  Buffer bytes_;
};

// Gets a range, and again when the answer broke off.
Result<Buffer> download(StoreClient& client, const StorePath& path, ByteRange range, size_t retries) {
  constexpr std::string_view kTarget = "tamber_io::object_reader";
  for (size_t remaining = retries;; --remaining) {
    auto bytes = client.get(path, range);
    if (bytes && bytes->size() == range.size()) return bytes;
    auto error =
        bytes ? Error(kStoreError, path.text(), fmt::format("got {} bytes instead of {}", bytes->size(), range.size()))
              : std::move(bytes).error();
    if (is_not_found(error)) return std::unexpected(std::move(error));
    if (remaining == 0) {
      log_warning(kTarget,
                  "Failed to download range {}..{} from {} after {} attempts.  This may indicate that cloud storage is "
                  "overloaded or your timeout settings are too restrictive.  Error details: {}",
                  range.begin, range.end, path.text(), retries, error.display());
      return std::unexpected(std::move(error));
    }
    log_debug(kTarget, "Retrying range {}..{} from {} (remaining retries: {}).  Error details: {}", range.begin,
              range.end, path.text(), remaining, error.display());
  }
}

class RemoteReader final : public Reader {
 public:
  RemoteReader(std::shared_ptr<StoreClient> client, StorePath path, uint64_t size, uint64_t block_size, size_t retries)
      : Reader(std::move(path), size, block_size), client_(std::move(client)), retries_(retries) {}

  Result<> read_into(uint64_t offset, std::span<uint8_t> into) const override {
    if (into.empty()) return {};
    auto bytes = TRY(download(*client_, path(), {offset, offset + into.size()}, retries_));
    std::copy_n(bytes.data(), bytes.size(), into.data());
    return {};
  }
  size_t read_cached(uint64_t, std::span<uint8_t>) const override { return 0; }

 private:
  std::shared_ptr<StoreClient> client_;
  size_t retries_;
};

char lower(char c) { return c >= 'A' && c <= 'Z' ? static_cast<char>(c | 0x20) : c; }

// Whether a listing that ended so is worth another try.
bool is_passing(const Error& error) {
  return !is_not_found(error) && !error.is(kInvalidPath) && !error.is(kStoreCannot);
}

}  // namespace

Result<> Reader::check(ByteRange range) const {
  if (range.begin <= range.end && range.end <= size_) return {};
  return fail(kStoreError, path_.text(),
              fmt::format("Invalid range {}..{} for object of size {} bytes", range.begin, range.end, size_));
}

Result<Buffer> Reader::read(ByteRange range) const {
  TRY(check(range));
  if (auto* whole = resident()) return whole->slice(range.begin, range.size());
  MutableBuffer bytes(range.size(), range.begin % 64);
  TRY(read_into(range.begin, {bytes.data(), bytes.size()}));
  return std::move(bytes).freeze();
}

uint64_t StoreOptions::number(std::string_view key, uint64_t otherwise) const {
  for (const auto& [name, value] : storage_options) {
    if (!std::ranges::equal(name, key, {}, lower, lower)) continue;
    std::string_view digits = value;
    if (digits.starts_with('+')) digits.remove_prefix(1);
    uint64_t number = 0;
    auto [end, error] = std::from_chars(digits.data(), digits.data() + digits.size(), number);
    return error == std::errc() && end == digits.data() + digits.size() ? number : otherwise;
  }
  return otherwise;
}

ObjectStore::ObjectStore(std::shared_ptr<StoreClient> client, Settings settings)
    : client_(std::move(client)), settings_(std::move(settings)) {
  settings_.io_parallelism = environment_number("TAMBER_IO_THREADS", settings_.io_parallelism, 1);
}

ObjectStorePtr ObjectStore::local() { return std::make_shared<ObjectStore>(make_local_store(), Settings{}); }

ObjectStorePtr ObjectStore::scratch() { return std::make_shared<ObjectStore>(make_local_store(false), Settings{}); }

ObjectStorePtr ObjectStore::memory() {
  return std::make_shared<ObjectStore>(make_memory_store(),
                                       Settings{.scheme = "memory", .io_parallelism = 64, .lists_in_order = true});
}

uint64_t ObjectStore::max_read_size() {
  static const uint64_t size = environment_number("TAMBER_MAX_IOP_SIZE", 16 << 20, 1);
  return size;
}

Result<ReaderPtr> ObjectStore::open(const StorePath& path, std::optional<uint64_t> size) const {
  auto opened = [&]() -> Result<ReaderPtr> {
    if (settings_.scheme == "file")
      return std::make_shared<LocalReader>(TRY(ReadableFile::open(path)), settings_.block_size);
    if (settings_.scheme == "memory")
      return std::make_shared<WholeReader>(path, TRY(client_->get(path)), settings_.block_size);
    uint64_t known = size ? *size : TRY(client_->head(path)).size;
    if (known > settings_.block_size)
      return std::make_shared<RemoteReader>(client_, path, known, settings_.block_size, settings_.download_retries);
    auto bytes = TRY(download(*client_, path, {0, known}, settings_.download_retries));
    return std::make_shared<WholeReader>(path, bytes.aligned_to(64), settings_.block_size);
  }();
  if (!opened && opened.error().is(kObjectNotFound)) return fail(kNotFound, opened.error().subject());
  return opened;
}

Result<Buffer> ObjectStore::read(const StorePath& path) const { return TRY(open(path))->read_all(); }

ObjectWriter ObjectStore::create(const StorePath& path) const {
  return ObjectWriter(client_, path, settings_.constant_parts);
}

Result<WrittenObject> ObjectStore::put(const StorePath& path, const Buffer& bytes) const {
  auto writer = create(path);
  TRY(writer.append(bytes));
  return writer.finish();
}

Result<bool> ObjectStore::exists(const StorePath& path) const {
  auto info = client_->head(path);
  if (!info && !is_not_found(info.error())) return std::unexpected(std::move(info).error());
  return info.has_value();
}

Result<uint64_t> ObjectStore::size(const StorePath& path) const { return TRY(client_->head(path)).size; }

Result<> ObjectStore::remove_directory(const StorePath& path) const {
  auto removed = client_->remove_directory(path);
  if (!removed && removed.error().is(kObjectNotFound)) return fail(kNotFound, removed.error().subject());
  return removed;
}

Result<> ObjectStore::list(const StorePath& directory, const StoreClient::Visit& visit) const {
  if (settings_.scheme == "file") return client_->list(directory, visit);  // no connection that could be lost
  constexpr int kMostRestarts = 5;
  std::string last;                      // what was delivered, where the listing is in order…
  std::unordered_set<std::string> seen;  // …and where it isn't
  for (int restarts = 0;; ++restarts) {
    auto listed = client_->list(directory, [&](const ObjectInfo& object) {
      const auto& text = object.path.text();
      if (settings_.lists_in_order) {
        if (text <= last) return true;
        last = text;
      } else if (!seen.insert(text).second) {
        return true;
      }
      return visit(object);
    });
    if (listed || restarts == kMostRestarts || !is_passing(listed.error())) return listed;
  }
}

Result<std::vector<std::string>> ObjectStore::read_directory(const StorePath& directory) const {
  auto names = TRY(client_->list_directory(directory));
  std::ranges::move(names.objects, std::back_inserter(names.directories));
  return std::move(names.directories);
}

bool is_not_found(const Error& error) { return error.is(kObjectNotFound) || error.is(kNotFound); }

}  // namespace tamber
