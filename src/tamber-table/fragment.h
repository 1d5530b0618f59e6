// The rows of a table, as its versions record them.
#pragma once

#include <memory>
#include <optional>
#include <string>
#include <variant>
#include <vector>

#include "tamber-core/file_version.h"

namespace tamber {

// The size of a file, if it was recorded. One that is not known equals every other.
class FileSize {
 public:
  FileSize(uint64_t bytes = 0) : bytes_(bytes) {}
  std::optional<uint64_t> get() const { return bytes_ ? std::optional(bytes_) : std::nullopt; }
  bool operator==(const FileSize& other) const { return !bytes_ || !other.bytes_ || bytes_ == other.bytes_; }

 private:
  uint64_t bytes_;
};

// A file with some columns of a fragment.
struct DataFile {
  std::string path;             // below the table's data directory
  std::vector<int32_t> fields;  // ids of the fields it holds
  // 2.x: the column of the file for each of them. 0.x: the fields that the file was written with, once some of them are
  // elsewhere.
  std::vector<int32_t> column_indices;
  VersionNumbers version = {};
  FileSize size = {};

  // Version 0.x: those that it was written with.
  const std::vector<int32_t>& first_fields() const { return column_indices.empty() ? fields : column_indices; }
  bool operator==(const DataFile&) const = default;
};

// A file with the deleted rows of a fragment.
struct DeletionFile {
  enum class Type : uint8_t { Array, Bitmap };

  uint64_t read_version = 0;
  uint64_t id = 0;
  Type type = Type::Array;
  std::optional<uint64_t> num_deleted_rows = {};

  bool operator==(const DeletionFile&) const = default;
};

// Where the stable row ids of a fragment are stored: here, or in another file.
struct ExternalFile {
  std::string path;
  uint64_t offset = 0;
  uint64_t size = 0;
  bool operator==(const ExternalFile&) const = default;
};
using RowIdMeta = std::variant<std::string, ExternalFile>;

// Some rows of a table: data files side by side, and which rows are deleted.
struct Fragment {
  uint64_t id = 0;  // 0 also stands for "not numbered yet" in rows that are being added
  std::vector<DataFile> files = {};
  std::optional<DeletionFile> deletion_file = {};
  std::optional<RowIdMeta> row_id_meta = {};
  std::optional<uint64_t> physical_rows = {};  // deleted ones included

  // Rows that are not deleted, where both numbers are recorded.
  std::optional<uint64_t> live_rows() const;
  bool operator==(const Fragment&) const = default;
};

size_t memory_size(const Fragment& fragment);

// Shared by versions and readers, never changed in place.
using FragmentList = std::shared_ptr<const std::vector<Fragment>>;

// The one format version of all data files; nothing without data files.
Result<std::optional<FileVersion>> infer_file_version(const std::vector<Fragment>& fragments);

}  // namespace tamber
