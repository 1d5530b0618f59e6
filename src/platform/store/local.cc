// Object store on the local file system.
//
// Atomic writes: a temporary file (".tmp…") in the target directory is written, synced (fsync) and renamed into place.
// A crash leaves the old object or the new one, and at most a temporary file that cleanup recognises.
#include <dirent.h>
#include <errno.h>
#include <fcntl.h>
#include <stdio.h>
#include <sys/stat.h>
#include <unistd.h>

#include <filesystem>

#include "platform/base/log.h"
#include "platform/base/random.h"
#include "platform/store/client.h"
#include "platform/store/file.h"

namespace tamber::platform {
namespace {

constexpr std::string_view kTemporary = ".tmp";

// Name of a temporary file. It ends like the final name, because cleanup decides by extension.
StorePath temporary_name(const StorePath& path) {
  constexpr size_t kMaxKept = 200;  // of at most 255 bytes in a file name
  auto name = path.name();
  if (name.size() > kMaxKept) name.remove_prefix(name.size() - kMaxKept);
  return path.parent().child(std::string(kTemporary) + make_uuid_text() + "-" + std::string(name));
}

// No ETag: modification times are too coarse to tell two versions apart.
ObjectInfo info_of(const StorePath& path, const struct stat& info) {
  auto modified = std::chrono::seconds(info.st_mtim.tv_sec) + std::chrono::nanoseconds(info.st_mtim.tv_nsec);
  return {path, static_cast<uint64_t>(info.st_size), std::chrono::system_clock::time_point(modified), {}};
}

// An open directory. Calls relative to its descriptor can't fail for lack of descriptors, nor reach another directory
// that took its name.
class Directory {
 public:
  static Result<Directory> open(const StorePath& path) {
    Descriptor directory(::open(file_name(path).c_str(), O_RDONLY | O_DIRECTORY | O_CLOEXEC));
    if (!directory) return std::unexpected(file_error(path, "opening the directory", errno));
    return Directory(path, std::move(directory));
  }
  // Creates the directory and its parents if necessary, and opens it.
  static Result<Directory> make(const StorePath& path, bool durable);

  int get() const { return descriptor_.get(); }
  const StorePath& path() const { return path_; }

  Result<> sync() const {
    // Some file systems don't support fsync of directories.
    if (::fsync(descriptor_.get()) == 0 || errno == EINVAL) return {};
    return std::unexpected(file_error(path_, "syncing the directory", errno));
  }

 private:
  Directory(StorePath path, Descriptor descriptor) : path_(std::move(path)), descriptor_(std::move(descriptor)) {}

  StorePath path_;
  Descriptor descriptor_;
};

Result<> make_directories(const StorePath& path, bool durable) {
  auto name = file_name(path);
  int mkdir_result = ::mkdir(name.c_str(), 0777);
  if (mkdir_result != 0 && errno == ENOENT && !path.is_root()) {
    TRY(make_directories(path.parent(), durable));
    mkdir_result = ::mkdir(name.c_str(), 0777);
  }
  int error = mkdir_result == 0 ? 0 : errno;
  struct stat there = {};
  if (error == EEXIST && (::stat(name.c_str(), &there) != 0 || S_ISDIR(there.st_mode))) error = 0;
  if (error != 0) return std::unexpected(file_error(path, "creating the directory", error));
  return mkdir_result == 0 && durable ? TRY(Directory::open(path.parent())).sync() : Result<>();
}

Result<Directory> Directory::make(const StorePath& path, bool durable) {
  auto directory = open(path);
  if (directory || !directory.error().is(kObjectNotFound)) return directory;
  TRY(make_directories(path, durable));
  return open(path);
}

int rename_new(int from_directory, const char* from, int to_directory, const char* to) {
  if (::renameat2(from_directory, from, to_directory, to, RENAME_NOREPLACE) == 0) return 0;
  if (errno != EINVAL && errno != ENOSYS) return -1;
  // No RENAME_NOREPLACE here. link() doesn't replace existing files either.
  if (::linkat(from_directory, from, to_directory, to, 0) != 0) {
    if (errno == EPERM) errno = EOPNOTSUPP;  // some file systems without hard links return EPERM
    return -1;
  }
  ::unlinkat(from_directory, from, 0);
  return 0;
}

// Renames a file, also from one directory to another.
Result<> move_file(const Directory& from, const StorePath& source, const Directory& to, const StorePath& target,
                   IfExists if_exists) {
  std::string old_name(source.name()), new_name(target.name());
  int done = if_exists == IfExists::Replace ? ::renameat2(from.get(), old_name.c_str(), to.get(), new_name.c_str(), 0)
                                            : rename_new(from.get(), old_name.c_str(), to.get(), new_name.c_str());
  if (done == 0) return {};
  if (errno == ENOENT) return std::unexpected(file_error(source, "renaming", errno));
  return std::unexpected(file_error(target, "renaming to this name", errno));
}

// Other writers may have seen a new object before its directory is synced. That can't be undone, so a failure is no
// error.
void sync_new(const Directory& directory, const StorePath& object) {
  if (auto synced = directory.sync(); !synced)
    log_warning(log_target::kStore, "{} is there, but might not survive a power cut: {}", file_name(object),
                synced.error().display());
}

// A temporary file until publish() renames it into place.
class NewFile final : public Upload {
 public:
  static Result<std::unique_ptr<NewFile>> create(const StorePath& path, bool durable) {
    if (path.is_root()) return fail(kInvalidPath, "", "an object needs a name");
    return create(std::make_shared<const Directory>(TRY(Directory::make(path.parent(), durable))), path, durable);
  }
  static Result<std::unique_ptr<NewFile>> create(std::shared_ptr<const Directory> directory, const StorePath& path,
                                                 bool durable) {
    auto temporary = temporary_name(path);
    Descriptor file(::openat(directory->get(), std::string(temporary.name()).c_str(),
                             O_WRONLY | O_CREAT | O_EXCL | O_CLOEXEC, 0666));
    // After a program has closed its standard streams, files get their numbers, and what it or our log prints would end
    // up in this one.
    if (file && file.get() <= STDERR_FILENO) file = Descriptor(::fcntl(file.get(), F_DUPFD_CLOEXEC, STDERR_FILENO + 1));
    if (!file) return std::unexpected(file_error(path, "creating", errno));
    return std::unique_ptr<NewFile>(
        new NewFile(std::move(directory), path, std::move(temporary), std::move(file), durable));
  }

  ~NewFile() override {
    // No std::string here, since memory may have run out. name() is the end of the path, so it is zero-terminated.
    if (!published_) ::unlinkat(directory_->get(), temporary_.name().data(), 0);
  }

  Result<> write(uint64_t offset, std::span<const uint8_t> bytes) {
    size_t done = 0;
    while (done < bytes.size()) {
      ssize_t count =
          ::pwrite(file_.get(), bytes.data() + done, bytes.size() - done, static_cast<off_t>(offset + done));
      if (count == 0) errno = ENOSPC;  // how some file systems report a full disk
      if (count <= 0 && errno != EINTR) return std::unexpected(file_error(path_, "writing", errno));
      if (count > 0) done += static_cast<size_t>(count);
    }
    return {};
  }

  Result<> put_part(size_t, uint64_t offset, const Buffer& bytes) override {
    TRY(write(offset, bytes.bytes()));
    // Start writeback now, so that the final fsync has little left to wait for. It reports errors, too.
    if (durable_)
      ::sync_file_range(file_.get(), static_cast<off_t>(offset), static_cast<off_t>(bytes.size()),
                        SYNC_FILE_RANGE_WRITE);
    return {};
  }

  Result<std::string> finish() override { return publish(IfExists::Replace); }

  Result<std::string> publish(IfExists if_exists) {
    TRY(rename_into_place(if_exists));
    if (!durable_) return "";
    if (if_exists == IfExists::Fail)
      sync_new(*directory_, path_);
    else
      TRY(directory_->sync());
    return "";
  }

  // Doesn't sync the directory.
  Result<> rename_into_place(IfExists if_exists) {
    if (durable_ && ::fsync(file_.get()) != 0) return std::unexpected(file_error(path_, "syncing", errno));
    auto moved = move_file(*directory_, temporary_, *directory_, path_, if_exists);
    if (!moved && !has_its_name()) return moved;
    published_ = moved.has_value();
    return {};
  }

 private:
  // On network file systems, a rename may succeed although its reply is lost.
  bool has_its_name() const {
    struct stat ours, there;
    return ::fstat(file_.get(), &ours) == 0 &&
           ::fstatat(directory_->get(), std::string(path_.name()).c_str(), &there, AT_SYMLINK_NOFOLLOW) == 0 &&
           ours.st_dev == there.st_dev && ours.st_ino == there.st_ino;
  }

  NewFile(std::shared_ptr<const Directory> directory, StorePath path, StorePath temporary, Descriptor file,
          bool durable)
      : directory_(std::move(directory)),
        path_(std::move(path)),
        temporary_(std::move(temporary)),
        file_(std::move(file)),
        durable_(durable) {}

  std::shared_ptr<const Directory> directory_;
  StorePath path_;
  StorePath temporary_;
  Descriptor file_;
  bool durable_;
  bool published_ = false;  // otherwise the temporary file may still exist
};

class LocalFolder final : public DirectoryHandle {
 public:
  LocalFolder(Directory directory, bool durable, bool remove_if_unused)
      : directory_(std::make_shared<const Directory>(std::move(directory))),
        durable_(durable),
        remove_if_unused_(remove_if_unused) {}

  // rmdir() fails if a directory isn't empty.
  ~LocalFolder() override {
    if (durable_ && unsynced_) sync_new(*directory_, *unsynced_);
    if (remove_if_unused_ && ::rmdir(file_name(directory_->path()).c_str()) == 0)
      ::rmdir(file_name(directory_->path().parent()).c_str());
  }

  Result<std::string> put_new(std::string_view name, const Buffer& bytes) override {
    StorePath path = directory_->path().child(name);
    auto file = TRY(NewFile::create(directory_, path, durable_));
    TRY(file->write(0, bytes.bytes()));
    TRY(file->rename_into_place(IfExists::Fail));
    remove_if_unused_ = false;
    unsynced_ = std::move(path);
    return "";
  }

 private:
  std::shared_ptr<const Directory> directory_;
  bool durable_, remove_if_unused_;
  std::optional<StorePath> unsynced_;  // the last new object
};

// Calls use(name, type) for each entry, type being DT_DIR, DT_REG or DT_LNK, until it returns false. A directory that
// does not exist has none.
template <class Use>
Result<> each_entry(const StorePath& path, Use use) {
  std::unique_ptr<DIR, int (*)(DIR*)> directory(::opendir(file_name(path).c_str()), ::closedir);
  if (!directory) {
    if (errno == ENOENT || errno == ENOTDIR) return {};
    return std::unexpected(file_error(path, "listing", errno));
  }
  while (true) {
    errno = 0;
    dirent* entry = ::readdir(directory.get());
    if (!entry) break;
    std::string_view name = entry->d_name;
    if (name == "." || name == "..") continue;
    unsigned char type = entry->d_type;
    if (type == DT_UNKNOWN) {
      struct stat info;
      if (::fstatat(::dirfd(directory.get()), entry->d_name, &info, AT_SYMLINK_NOFOLLOW) != 0) {
        if (errno == ENOENT) continue;  // removed in the meantime
        break;
      }
      type = IFTODT(info.st_mode);
    }
    if (type != DT_DIR && type != DT_REG && type != DT_LNK) continue;
    if (!use(name, type)) return {};
  }
  if (errno != 0) return std::unexpected(file_error(path, "listing", errno));
  return {};
}

class LocalReader final : public Reader {
 public:
  LocalReader(ReadableFile file, uint64_t block_size)
      : Reader(file.path(), file.size(), block_size, file.stamp()), file_(std::move(file)) {}

  Result<> read_into(uint64_t offset, std::span<uint8_t> into) const override { return file_.read(offset, into); }
  size_t read_cached(uint64_t offset, std::span<uint8_t> into) const override {
    return file_.read_cached(offset, into);
  }

 private:
  ReadableFile file_;
};

// Symlink attack: another user may have replaced a folder, or the one above, by a link to files that only this process
// may change.
Result<> check_links(const StorePath& folder) {
  for (const StorePath& path : {folder, folder.parent()}) {
    struct stat info;
    if (::lstat(file_name(path).c_str(), &info) == 0 && S_ISLNK(info.st_mode) && info.st_uid != 0 &&
        info.st_uid != ::geteuid())
      return fail(kPermissionDenied, file_name(path),
                  "this is a link that belongs to another user; only your own and those of root are followed to change "
                  "or remove files");
  }
  return {};
}

class LocalStore final : public StoreClient {
 public:
  explicit LocalStore(bool durable) : durable_(durable) {}

  StoreTraits traits() const override {
    return {.remote = false, .lists_in_order = false, .at_once = 8, .block_size = 4096};
  }

  Result<ObjectInfo> head(const StorePath& path) override {
    struct stat info;
    if (::stat(file_name(path).c_str(), &info) != 0) return std::unexpected(file_error(path, "looking it up", errno));
    if (!S_ISREG(info.st_mode)) return fail(kObjectNotFound, file_name(path), "not a regular file");
    return info_of(path, info);
  }

  Result<Buffer> get(const StorePath& path) override {
    auto file = TRY(ReadableFile::open(path));
    MutableBuffer bytes(file.size());
    TRY(file.read(0, {bytes.data(), bytes.size()}));
    return std::move(bytes).freeze();
  }

  Result<> read(const StorePath& path, uint64_t offset, std::span<uint8_t> into) override {
    return TRY(ReadableFile::open(path)).read(offset, into);
  }

  Result<ReaderPtr> open(const StorePath& path, uint64_t block_size) override {
    return std::make_shared<const LocalReader>(TRY(ReadableFile::open(path)), block_size);
  }

  Result<std::string> put(const StorePath& path, const Buffer& bytes, IfExists if_exists) override {
    auto file = TRY(NewFile::create(path, durable_));
    TRY(file->write(0, bytes.bytes()));
    return file->publish(if_exists);
  }

  Result<std::unique_ptr<Upload>> start_upload(const StorePath& path) override {
    return TRY(NewFile::create(path, durable_));
  }

  Result<> copy(const StorePath& from, const StorePath& to, IfExists if_exists) override {
    auto source = TRY(ReadableFile::open(from));
    auto target = TRY(NewFile::create(to, durable_));
    MutableBuffer block(std::min<uint64_t>(source.size(), 1 << 20));
    for (uint64_t at = 0; at < source.size(); at += block.size()) {
      std::span<uint8_t> part(block.data(), std::min<uint64_t>(block.size(), source.size() - at));
      TRY(source.read(at, part));
      TRY(target->write(at, part));
    }
    TRY(target->publish(if_exists));
    return {};
  }

  Result<> rename(const StorePath& from, const StorePath& to, IfExists if_exists) override {
    if (from.is_root() || to.is_root()) return fail(kInvalidPath, "", "an object needs a name");
    auto source = TRY(Directory::open(from.parent()));
    auto target = TRY(Directory::make(to.parent(), durable_));
    TRY(move_file(source, from, target, to, if_exists));
    return durable_ ? target.sync() : Result<>();
  }

  Result<> remove(const StorePath& path) override {
    TRY(check_links(path.parent()));
    if (::unlink(file_name(path).c_str()) != 0) return std::unexpected(file_error(path, "removing", errno));
    return {};
  }

  Result<> remove_directory(const StorePath& path) override {
    if (path.is_root()) return fail(kInvalidPath, "", "the root of the file system is not removed");
    auto parent = Directory::open(path.parent());
    if (!parent && parent.error().is(kObjectNotFound)) return std::unexpected(file_error(path, "removing", ENOENT));
    if (!parent) return std::unexpected(std::move(parent).error());
    // Atomic: rename the directory first, so that nobody sees half of it under its name.
    auto trash = temporary_name(path);
    int failure = ::rename(file_name(path).c_str(), file_name(trash).c_str()) == 0 ? 0 : errno;
    struct stat info;
    if (failure && ::stat(file_name(trash).c_str(), &info) != 0) {  // else only the reply was lost
      // Mount points and directories in the lower layer of an overlay can't be renamed, and a full disk may have no
      // room for the new name: remove in place. After any other error, keep the directory whole.
      if (failure == EBUSY || failure == EXDEV || failure == ENOSPC || failure == EDQUOT) return remove_all(path);
      return std::unexpected(file_error(path, "removing", failure));
    }
    auto synced = durable_ ? parent->sync() : Result<>();
    if (!synced) log_warning(log_target::kStore, "{}", synced.error().display());
    empty_trash(path.parent());
    return {};
  }

  Result<> make_directory(const StorePath& path) override {
    TRY(make_directories(path, durable_));
    empty_trash(path);
    return {};
  }

  Result<std::unique_ptr<DirectoryHandle>> open_directory(const StorePath& path, bool remove_if_unused) override {
    TRY(check_links(path));
    return std::make_unique<LocalFolder>(TRY(Directory::open(path)), durable_, remove_if_unused);
  }

  Result<> list(const StorePath& directory, std::string_view, const Visit& visit) override {
    std::vector<StorePath> directories{directory};
    bool more = true;
    while (more && !directories.empty()) {
      auto here = std::move(directories.back());
      directories.pop_back();
      TRY(each_entry(here, [&](std::string_view name, unsigned char type) {
        auto path = here.child(name);
        // Links to directories are not followed: cleanup removes what it finds here.
        if (type == DT_DIR) {
          directories.push_back(std::move(path));
        } else if (auto info = head(path)) {  // otherwise removed in the meantime
          more = visit(*info);
        }
        return more;
      }));
    }
    return {};
  }

  Result<DirectoryNames> list_directory(const StorePath& directory) override {
    DirectoryNames names;
    TRY(each_entry(directory, [&](std::string_view name, unsigned char type) {
      if (name.starts_with(kTemporary)) return true;
      struct stat info;
      if (type == DT_LNK) {
        if (::stat(file_name(directory.child(name)).c_str(), &info) != 0) return true;
        type = IFTODT(info.st_mode);
      }
      if (type == DT_DIR) names.directories.emplace_back(name);
      if (type == DT_REG) names.objects.emplace_back(name);
      return true;
    }));
    return names;
  }

 private:
  static Result<> remove_all(const StorePath& path) {
    std::error_code error;
    // Retry: a process with an open handle may still add files, and others may be removing the same directory.
    for (int tries = 10; tries; --tries) {
      std::filesystem::remove_all(file_name(path), error);
      if (!error) return {};
    }
    return std::unexpected(file_error(path, "removing", error.value()));
  }

  // Deletes directories that remove_directory() has renamed, also in a process that was killed since. Nothing else
  // creates directories with such names. Errors are only logged: for users, the directory is gone.
  static void empty_trash(const StorePath& directory) {
    constexpr size_t kUuid = 36;
    auto looked = each_entry(directory, [&](std::string_view name, unsigned char type) {
      size_t dash = kTemporary.size() + kUuid;
      if (type == DT_DIR && name.starts_with(kTemporary) && name.size() > dash && name[dash] == '-')
        if (auto removed = remove_all(directory.child(name)); !removed)
          log_warning(log_target::kStore, "a removed directory still takes space: {}", removed.error().display());
      return true;
    });
    if (!looked)
      log_warning(log_target::kStore, "removed directories may still take space: {}", looked.error().display());
  }

  const bool durable_;
};

}  // namespace

std::shared_ptr<StoreClient> make_local_store(bool durable) { return std::make_shared<LocalStore>(durable); }

}  // namespace tamber::platform
