// In-memory object store.
#include <map>
#include <mutex>

#include "platform/runtime/parallel.h"
#include "platform/store/client.h"

namespace tamber::platform {
namespace {

class MemoryReader final : public Reader {
 public:
  MemoryReader(StorePath path, Buffer bytes, uint64_t block_size)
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

class MemoryStore final : public StoreClient {
 public:
  StoreTraits traits() const override { return {.remote = false, .block_size = 4096}; }

  Result<ObjectInfo> head(const StorePath& path) override { return info_of(path, TRY(find(path))); }

  Result<Buffer> get(const StorePath& path) override { return TRY(find(path)).bytes; }

  Result<> read(const StorePath& path, uint64_t offset, std::span<uint8_t> into) override {
    return TRY(open(path, 0))->read_into(offset, into);
  }

  Result<ReaderPtr> open(const StorePath& path, uint64_t block_size) override {
    return reader_of(path, TRY(find(path)).bytes, block_size);
  }

  Result<std::string> put(const StorePath& path, const Buffer& bytes, IfExists if_exists) override {
    if (path.is_root()) return fail(kInvalidPath, "", "an object needs a name");
    return insert(path, bytes.aligned_to(64), if_exists);
  }

  Result<std::unique_ptr<Upload>> start_upload(const StorePath& path) override {
    return std::make_unique<Parts>(*this, path);
  }

  Result<> copy(const StorePath& from, const StorePath& to, IfExists if_exists) override {
    TRY(insert(to, TRY(find(from)).bytes, if_exists));
    return {};
  }

  Result<> rename(const StorePath& from, const StorePath& to, IfExists if_exists) override {
    std::lock_guard lock(mutex_);
    auto source = objects_.find(from);
    if (source == objects_.end()) return missing(from);
    if (from == to) return if_exists == IfExists::Fail ? taken(to) : Result<>();
    if (if_exists == IfExists::Fail && objects_.contains(to)) return taken(to);
    auto object = std::move(source->second);
    objects_.erase(source);
    objects_.insert_or_assign(to, std::move(object));
    return {};
  }

  Result<> remove(const StorePath& path) override {
    std::lock_guard lock(mutex_);
    if (objects_.erase(path) == 0) return missing(path);
    return {};
  }

  Result<> remove_directory(const StorePath& path) override {
    if (path.is_root()) return fail(kInvalidPath, "", "the root of a store is not removed");
    std::lock_guard lock(mutex_);
    for (auto at = first_below(path); at != objects_.end() && at->first.is_below(path);) at = objects_.erase(at);
    return {};
  }

  // Page by page, since visitors may stop early. The lock is released for visits, since visitors may call the store.
  Result<> list(const StorePath& directory, std::string_view after, const Visit& visit) override {
    constexpr size_t kPage = 1000;
    std::vector<ObjectInfo> page;
    std::string last(after);
    do {
      page.clear();
      {
        std::lock_guard lock(mutex_);
        for (auto at = first_below(directory, last);
             at != objects_.end() && at->first.is_below(directory) && page.size() < kPage; ++at)
          page.push_back(info_of(at->first, at->second));
      }
      for (const auto& info : page)
        if (!visit(info)) return {};
      if (!page.empty()) last = page.back().path.text();
    } while (page.size() == kPage);
    return {};
  }

  Result<DirectoryNames> list_directory(const StorePath& directory) override {
    DirectoryNames names;
    std::lock_guard lock(mutex_);
    size_t prefix = directory.is_root() ? 0 : directory.text().size() + 1;
    for (auto at = first_below(directory); at != objects_.end() && at->first.is_below(directory);) {
      const std::string& path = at->first.text();
      size_t slash = std::min(path.find('/', prefix), path.size());
      bool is_object = slash == path.size();
      (is_object ? names.objects : names.directories).push_back(path.substr(prefix, slash - prefix));
      // Skip everything in that directory.
      at = is_object ? std::next(at) : objects_.lower_bound(path.substr(0, slash) + char('/' + 1));
    }
    return names;
  }

 private:
  struct Object {
    Buffer bytes;
    std::chrono::system_clock::time_point modified;
    uint64_t number;
  };

  class Parts final : public Upload {
   public:
    Parts(MemoryStore& store, StorePath path) : store_(store), path_(std::move(path)) {}

    Result<> put_part(size_t index, uint64_t offset, const Buffer& bytes) override {
      std::lock_guard lock(mutex_);
      if (parts_.size() <= index) parts_.resize(index + 1);
      parts_[index] = {offset, bytes};
      return {};
    }
    Result<std::string> finish() override {
      uint64_t size = 0;
      for (const auto& [offset, bytes] : parts_) size = std::max(size, offset + bytes.size());
      MutableBuffer whole(size);
      TRY(parallel_for(parts_.size(), 1, [&](size_t begin, size_t end) -> Result<> {
        for (const auto& [offset, bytes] : std::span(parts_).subspan(begin, end - begin))
          if (!bytes.empty()) std::memcpy(whole.data() + offset, bytes.data(), bytes.size());
        return {};
      }));
      parts_.clear();
      return store_.put(path_, std::move(whole).freeze(), IfExists::Replace);
    }

   private:
    MemoryStore& store_;
    StorePath path_;
    std::mutex mutex_;                                // guards parts_
    std::vector<std::pair<uint64_t, Buffer>> parts_;  // by index; a part that is sent again replaces the earlier one
  };

  static std::unexpected<Error> missing(const StorePath& path) {
    return fail(kObjectNotFound, path.text(), "no such object in memory");
  }
  static std::unexpected<Error> taken(const StorePath& path) {
    return fail(kObjectExists, path.text(), "it would have been replaced");
  }
  static ObjectInfo info_of(const StorePath& path, const Object& object) {
    return {path, object.bytes.size(), object.modified, std::to_string(object.number)};
  }

  Result<Object> find(const StorePath& path) {
    std::lock_guard lock(mutex_);
    auto found = objects_.find(path);
    if (found == objects_.end()) return missing(path);
    return found->second;
  }

  Result<std::string> insert(const StorePath& path, Buffer bytes, IfExists if_exists) {
    std::lock_guard lock(mutex_);
    if (if_exists == IfExists::Fail && objects_.contains(path)) return taken(path);
    uint64_t number = next_number_++;
    objects_.insert_or_assign(path, Object{std::move(bytes), std::chrono::system_clock::now(), number});
    return std::to_string(number);
  }

  // Ordered by path text, so that the contents of a directory are adjacent.
  struct ByText {
    using is_transparent = void;
    static std::string_view text(const StorePath& path) { return path.text(); }
    static std::string_view text(std::string_view text) { return text; }
    bool operator()(const auto& left, const auto& right) const { return text(left) < text(right); }
  };
  using Objects = std::map<StorePath, Object, ByText>;

  // The first object in a directory, or the first one after the path text `after`.
  Objects::iterator first_below(const StorePath& directory, std::string_view after = {}) {
    std::string start = directory.is_root() ? "" : directory.text() + "/";
    return objects_.upper_bound(std::max(std::string_view(start), after));
  }

  std::mutex mutex_;
  Objects objects_;
  uint64_t next_number_ = 0;
};

}  // namespace

ReaderPtr reader_of(StorePath path, Buffer bytes, uint64_t block_size) {
  return std::make_shared<const MemoryReader>(std::move(path), std::move(bytes), block_size);
}

std::shared_ptr<StoreClient> make_memory_store() { return std::make_shared<MemoryStore>(); }

}  // namespace tamber::platform
