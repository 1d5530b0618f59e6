// Manifest: the record of one table version. Versions are immutable (MVCC): readers keep the one that they opened, and
// each commit writes a new one.
#pragma once

#include "tamber-core/schema.h"
#include "tamber-table/fragment.h"
#include "tamber-table/table.pb.h"

namespace tamber {

struct WriterVersion {
  std::string library = "tamber";
  std::string version = "0.30.0";

  // Fails if the version is not numbers separated by dots; callers then treat the writer as an old one.
  Result<bool> older_than(uint32_t major, uint32_t minor, uint32_t patch) const;
};

// Feature flags: features that a reader or writer of the version must support.
struct FeatureFlags {
  static constexpr uint64_t kDeletionFiles = 1;
  static constexpr uint64_t kStableRowIds = 2;
  static constexpr uint64_t kV2Files = 4;  // legacy; only read
  static constexpr uint64_t kConfig = 8;   // for writers only
  static constexpr uint64_t kUnknown = ~uint64_t(15);

  uint64_t reader = 0;
  uint64_t writer = 0;
};

// The data file format of a table. `version` is text as for parse_file_version().
struct DataStorageFormat {
  std::string file_format = "tamber";
  std::string version = "2.0";

  static DataStorageFormat of(FileVersion version) { return {"tamber", std::string(to_text(resolve(version)))}; }
  Result<FileVersion> file_version() const { return parse_file_version(version); }
};

// The schema, fragments and settings of one version. A value; its large parts are shared.
struct Manifest {
  SchemaPtr schema = std::make_shared<const Schema>();
  FragmentList fragments = std::make_shared<const std::vector<Fragment>>();
  uint64_t version = 1;
  std::optional<WriterVersion> writer_version = WriterVersion();
  uint64_t version_aux_data = 0;
  std::optional<uint64_t> index_section = {};  // its position in the manifest's file
  uint64_t timestamp = 0;                      // nanoseconds since 1970; 0: none
  std::optional<std::string> tag = {};
  FeatureFlags flags = {};
  uint32_t max_fragment_id = 0;  // the largest ever used; 0: not recorded
  std::optional<std::string> transaction_file = {};
  uint64_t next_row_id = 0;
  DataStorageFormat data_format = {};
  Metadata config = {};
  std::optional<uint64_t> blob_dataset_version = {};

  // nullopt if there was never a fragment.
  std::optional<uint64_t> largest_fragment_id() const;
  // The largest field id in the schema and all data files; -1 if there is none.
  int32_t max_field_id() const;
  bool has_stable_row_ids() const { return flags.reader & FeatureFlags::kStableRowIds; }

  // Sets the feature flags that the content requires. If any fragment has stable row ids, or `stable_row_ids` is set,
  // all fragments must have them; fails otherwise.
  Result<> update_flags(bool stable_row_ids);
  // Fail with kNotSupported if the version uses features that this library doesn't know.
  Result<> check_readable() const;
  Result<> check_writable() const;
};

using ManifestPtr = std::shared_ptr<const Manifest>;

// Conversion from and to protobuf messages.
Result<Manifest> from_message(const table::Manifest& message);
table::Manifest to_message(const Manifest& manifest);
Result<Fragment> from_message(const table::DataFragment& message);
table::DataFragment to_message(const Fragment& fragment);
void to_message(const Fragment& fragment, table::DataFragment& into);  // which must be clear
DataFile from_message(const table::DataFile& message);
table::DataFile to_message(const DataFile& file);

// Repairs tables of old writers in which two data files of a fragment hold the same field id: the later file keeps the
// column, under a new id. Then drops data files without any live field. Cheap if there is nothing to repair.
void repair_field_ids(Manifest& manifest);

size_t memory_size(const Manifest& manifest);

}  // namespace tamber
