#include "tamber-io/object_store.h"

#include <unordered_set>

#include "platform/base/ascii.h"
#include "platform/base/log.h"
#include "platform/base/settings.h"
#include "tamber-core/error.h"
#include "tamber-io/open_files.h"

namespace tamber {
namespace {

using Clock = std::chrono::steady_clock;

// Retries interrupted reads, on top of the client's own retries.
class RemoteReader final : public Reader {
 public:
  RemoteReader(std::shared_ptr<StoreClient> client, StorePath path, uint64_t size, uint64_t block_size, size_t retries,
               std::chrono::seconds retry_timeout)
      : Reader(std::move(path), size, block_size),
        client_(std::move(client)),
        retries_(retries),
        retry_timeout_(retry_timeout) {}

  Result<> read_into(uint64_t offset, std::span<uint8_t> into) const override {
    if (into.empty()) return {};
    uint64_t end = offset + into.size();
    auto last = Clock::now() + retry_timeout_;
    for (size_t remaining = retries_;; --remaining) {
      auto read = client_->read(path(), offset, into);
      if (read || !read.error().is(kStoreBusy)) return read;
      if (remaining == 0 || Clock::now() >= last) {
        log_warning(log_target::kObjectReader,
                    "Failed to download range {}..{} from {} after {} attempts.  This may indicate that cloud storage "
                    "is overloaded or your timeout settings are too restrictive.  Error details: {}",
                    offset, end, path().text(), retries_, read.error().display());
        return read;
      }
      log_debug(log_target::kObjectReader, "Retrying range {}..{} from {} (remaining retries: {}).  Error details: {}",
                offset, end, path().text(), remaining, read.error().display());
    }
  }
  size_t read_cached(uint64_t, std::span<uint8_t>) const override { return 0; }

 private:
  std::shared_ptr<StoreClient> client_;
  size_t retries_;
  std::chrono::seconds retry_timeout_;
};

// Limit concurrent calls, since they use cores and memory better in turns. Remote stores get more, because their calls
// mostly wait. On local disks, a scan opens two files for each fragment that it reads or opens ahead: one for the
// columns of its filter, one for the others.
size_t calls_at_once(const StoreTraits& traits) {
  if (!traits.on_disk()) return (traits.remote ? 16 : 4) * compute_width();
  size_t files = 2 * (fragments_ahead(traits) + 1);
  return std::clamp<size_t>(open_files_limit() / files, 1, 4 * compute_width());
}

}  // namespace

uint64_t StoreOptions::number(std::string_view key, uint64_t otherwise) const {
  for (const auto& [name, value] : storage_options)
    if (equal_ignoring_case(name, key)) return parse_integer<uint64_t>(value).value_or(otherwise);
  return otherwise;
}

ObjectStore::ObjectStore(std::shared_ptr<StoreClient> client, const StoreOptions& options,
                         std::shared_ptr<ExternalManifestStore> manifest_store)
    : client_(options.wrap ? (*options.wrap)(std::move(client)) : std::move(client)),
      manifest_store_(manifest_store ? std::move(manifest_store) : options.manifest_store),
      traits_(client_->traits()),
      download_retries_(options.number("download_retry_count", 3)),
      retry_timeout_(std::min<uint64_t>(options.number("client_retry_timeout", 180), 365 * 24 * 3600)),
      calls_(jobs(), calls_at_once(traits_)) {
  traits_.at_once = kStoreRequests.value_or(traits_.at_once);
  traits_.block_size = options.block_size.value_or(traits_.block_size);
}

ObjectStorePtr ObjectStore::local() { return std::make_shared<ObjectStore>(make_local_store()); }

ObjectStorePtr ObjectStore::scratch() { return std::make_shared<ObjectStore>(make_local_store(false)); }

ObjectStorePtr ObjectStore::memory() { return std::make_shared<ObjectStore>(make_memory_store()); }

uint64_t ObjectStore::max_read_size() {
  static const uint64_t size = kLargestRead.value();
  return size;
}

Result<ReaderPtr> ObjectStore::open(const StorePath& path, std::optional<uint64_t> size, uint64_t whole) const {
  auto opened = [&]() -> Result<ReaderPtr> {
    if (auto reader = TRY(client_->open(path, traits_.block_size))) return reader;
    uint64_t object_size = size ? *size : TRY(client_->head(path)).size;
    auto remote = std::make_shared<const RemoteReader>(client_, path, object_size, traits_.block_size,
                                                       download_retries_, retry_timeout_);
    // Fetch small objects whole, since their parts would be requested next.
    if (object_size > std::max(whole, traits_.block_size)) return remote;
    return reader_of(path, TRY(remote->read_all()), traits_.block_size);
  }();
  if (!opened && opened.error().is(kObjectNotFound)) return fail(kNotFound, opened.error().subject());
  return opened;
}

Result<Buffer> ObjectStore::read(const StorePath& path) const {
  // One request, where open() first asks for the size. What fails is left to open(), which has retries and no limit.
  if (traits_.remote)
    if (auto whole = client_->get(path)) return whole;
  return TRY(open(path))->read_all();
}

ObjectWriter ObjectStore::create(const StorePath& path) const {
  return ObjectWriter(client_, path, traits_.equal_parts);
}

Result<WrittenObject> ObjectStore::put(const StorePath& path, const Buffer& bytes) const {
  auto writer = create(path);
  TRY(writer.append(bytes));
  return writer.finish();
}

Result<bool> ObjectStore::exists(const StorePath& path) const {
  auto info = client_->head(path);
  if (!info && !info.error().is(kNotFound)) return std::unexpected(std::move(info).error());
  return info.has_value();
}

Result<uint64_t> ObjectStore::size(const StorePath& path) const { return TRY(client_->head(path)).size; }

Result<> ObjectStore::remove_directory(const StorePath& path) const {
  auto removed = client_->remove_directory(path);
  if (!removed && removed.error().is(kObjectNotFound)) return fail(kNotFound, removed.error().subject());
  return removed;
}

Result<> ObjectStore::list(const StorePath& directory, const StoreClient::Visit& visit) const {
  if (!traits_.remote) return client_->list(directory, {}, visit);  // no connection that could be lost
  constexpr int kMaxRestarts = 5;
  auto give_up = Clock::now() + retry_timeout_;
  std::string last;                      // resume after this path if listings are ordered…
  std::unordered_set<std::string> seen;  // …otherwise skip what was delivered
  for (int restarts = 0;; ++restarts) {
    auto listed = client_->list(directory, last, [&](const ObjectInfo& object) {
      const auto& text = object.path.text();
      if (traits_.lists_in_order)
        last = text;
      else if (!seen.insert(text).second)
        return true;
      return visit(object);
    });
    if (listed || restarts == kMaxRestarts || !listed.error().is(kStoreBusy) || Clock::now() >= give_up) return listed;
  }
}

Result<std::vector<std::string>> ObjectStore::read_directory(const StorePath& directory) const {
  auto names = TRY(client_->list_directory(directory));
  std::ranges::move(names.objects, std::back_inserter(names.directories));
  return std::move(names.directories);
}

}  // namespace tamber
