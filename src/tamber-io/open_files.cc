/*
 * Lets local readers outlive their descriptors through one process-wide list of open files.
 * open_for_long() wraps a file in a SharingReader, which enters it at the front of the list. Each
 * read gets it from file(), which moves the entry to the front or opens the file again, and keep()
 * drops entries from the back when there are too many. The list's mutex also guards each reader's
 * is_open_ and place_.
 */
#include "tamber-io/open_files.h"

#include <sys/resource.h>

#include <algorithm>
#include <list>
#include <mutex>

#include "tamber-core/error.h"

namespace tamber {
namespace {

class SharingReader;

struct OpenFile {
  const SharingReader* reader;
  ReaderPtr file;
};

// Shared by all readers. The mutex guards their members, too.
struct OpenFiles {
  std::mutex mutex;
  std::list<OpenFile> files;  // most recently used first
  const size_t most = std::clamp<size_t>(open_files_limit(), 8, 256);
};
// Never deleted, so a reader destroyed while the process exits still finds the mutex.
OpenFiles& open_files() {
  static auto* files = new OpenFiles;
  return *files;
}

class SharingReader final : public Reader {
 public:
  SharingReader(ObjectStorePtr store, const ReaderPtr& opened)
      : Reader(opened->path(), opened->size(), opened->block_size(), opened->stamp()), store_(std::move(store)) {
    keep(opened);
  }
  ~SharingReader() override {
    std::list<OpenFile> closed;  // destroyed after the lock is released
    std::lock_guard lock(open_files().mutex);
    // The entry must go with its reader, because keep() follows the bare pointer in it.
    if (is_open_) closed.splice(closed.end(), open_files().files, place_);
  }

  Result<> read_into(uint64_t offset, std::span<uint8_t> into) const override {
    return TRY(file())->read_into(offset, into);
  }
  size_t read_cached(uint64_t offset, std::span<uint8_t> into) const override {
    auto open = file();  // errors show up in read_into()
    return open ? (*open)->read_cached(offset, into) : 0;
  }

 private:
  Result<ReaderPtr> file() const {
    auto& all = open_files();
    {
      std::lock_guard lock(all.mutex);
      if (is_open_) {
        all.files.splice(all.files.begin(), all.files, place_);
        return place_->file;
      }
    }
    // Opened without the lock, so other readers needn't wait. If two threads get here, keep()
    // enters the first file only, and the second thread still reads from its own.
    ReaderPtr opened = TRY(store_->open(path()));
    if (opened->size() != size()) return fail(kCorruptFile, path().text(), "the file was replaced while it was in use");
    keep(opened);
    return opened;
  }

  void keep(const ReaderPtr& opened) const {
    auto& all = open_files();
    std::list<OpenFile> own{{this, opened}}, closed;
    std::lock_guard lock(all.mutex);
    if (is_open_) return;
    place_ = own.begin();
    is_open_ = true;
    all.files.splice(all.files.begin(), own);
    // At least 8 entries stay, so the new one at the front isn't dropped.
    while (all.files.size() > all.most) {
      all.files.back().reader->is_open_ = false;
      closed.splice(closed.end(), all.files, std::prev(all.files.end()));
    }
  }

  const ObjectStorePtr store_;
  mutable bool is_open_ = false;
  mutable std::list<OpenFile>::iterator place_;  // valid if is_open_
};

}  // namespace

size_t open_files_limit() {
  rlimit limit;
  return (::getrlimit(RLIMIT_NOFILE, &limit) == 0 ? limit.rlim_cur : 1024) / 4;
}

size_t fragments_ahead(const StoreTraits& traits) {
  size_t most = 2 * traits.at_once;
  return traits.on_disk() ? std::min(most, open_files_limit() / 16) : most;
}

size_t files_per_fragment(const StoreTraits& traits) {
  // For 256 files and 16 fragments ahead, 256 / 17 is 15. A compute width of 1 makes it 15 / 4 =
  // 3, a width of 2 gives 15 / 8 = 1, raised to 2. Adding 1 avoids a division by zero when no
  // fragment is opened ahead.
  return std::max<size_t>(open_files_limit() / (fragments_ahead(traits) + 1) / (4 * compute_width()), 2);
}

Result<ReaderPtr> open_for_long(const ObjectStorePtr& store, const StorePath& path) {
  ReaderPtr opened = TRY(store->open(path));
  if (store->traits().remote || opened->resident()) return opened;
  return std::make_shared<const SharingReader>(store, opened);
}

}  // namespace tamber
