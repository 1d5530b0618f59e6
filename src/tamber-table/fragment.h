// Fragments: horizontal partitions of a table, as manifests record them.
#pragma once

#include <memory>
#include <optional>
#include <string>
#include <variant>
#include <vector>

#include "tamber-core/file_version.h"

namespace tamber {

// The size of a file, if recorded. An unknown size equals every other.
class FileSize {
 public:
  FileSize(uint64_t bytes = 0) : bytes_(bytes) {}
  std::optional<uint64_t> get() const { return bytes_ ? std::optional(bytes_) : std::nullopt; }
  bool operator==(const FileSize& other) const { return !bytes_ || !other.bytes_ || bytes_ == other.bytes_; }

 private:
  uint64_t bytes_;
};

// A data file, which holds some columns of a fragment.
struct DataFile {
  std::string path;             // below the table's data directory
  std::vector<int32_t> fields;  // ids of the fields it holds
  // 2.x: for each field, its column number in the file. 0.x: the fields that the file was written with, if some of them
  // have since moved to other files.
  std::vector<int32_t> column_indices;
  VersionNumbers version = {};
  FileSize size = {};

  // Version 0.x: the fields that the file was written with.
  const std::vector<int32_t>& original_fields() const { return column_indices.empty() ? fields : column_indices; }
  bool operator==(const DataFile&) const = default;
};

// The record of a deletion file.
struct DeletionFile {
  enum class Type : uint8_t { Array, Bitmap };

  uint64_t read_version = 0;
  uint64_t id = 0;
  Type type = Type::Array;
  std::optional<uint64_t> num_deleted_rows = {};

  bool operator==(const DeletionFile&) const = default;
};

// The stable row ids of a fragment: stored inline, or in an external file.
struct ExternalFile {
  std::string path;
  uint64_t offset = 0;
  uint64_t size = 0;
  bool operator==(const ExternalFile&) const = default;
};
using RowIdMeta = std::variant<std::string, ExternalFile>;

// A set of rows: data files that hold different columns of the same rows, and a deletion file.
struct Fragment {
  uint64_t id = 0;  // new fragments have 0 until the commit numbers them
  std::vector<DataFile> files = {};
  std::optional<DeletionFile> deletion_file = {};
  std::optional<RowIdMeta> row_id_meta = {};
  std::optional<uint64_t> physical_rows = {};  // deleted ones included

  // The number of rows that are not deleted; nullopt if not recorded.
  std::optional<uint64_t> live_rows() const;
  bool operator==(const Fragment&) const = default;
};

size_t memory_size(const Fragment& fragment);

// Shared by versions and readers, never changed in place.
using FragmentList = std::shared_ptr<const std::vector<Fragment>>;

// The format version that all data files share; nullopt if there are no data files.
Result<std::optional<FileVersion>> infer_file_version(const std::vector<Fragment>& fragments);

}  // namespace tamber
