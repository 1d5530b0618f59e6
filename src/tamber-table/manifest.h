// One version of a table.
#pragma once

#include "tamber-core/schema.h"
#include "tamber-table/fragment.h"
#include "tamber-table/table.pb.h"

namespace tamber {

struct WriterVersion {
  std::string library = "tamber";
  std::string version = "0.30.0";

  // Fails for a version that is not numbers with dots; whoever asks takes such a writer for an old one.
  Result<bool> older_than(uint32_t major, uint32_t minor, uint32_t patch) const;
};

// Features that whoever reads or writes a version must understand.
struct FeatureFlags {
  static constexpr uint64_t kDeletionFiles = 1;
  static constexpr uint64_t kStableRowIds = 2;
  static constexpr uint64_t kV2Files = 4;  // an older mark, only read
  static constexpr uint64_t kConfig = 8;   // for writers only
  static constexpr uint64_t kUnknown = ~uint64_t(15);

  uint64_t reader = 0;
  uint64_t writer = 0;
};

// Which data file format a table's files have. Texts as stored; `version` as parse_file_version() takes it.
struct DataStorageFormat {
  std::string file_format = "tamber";
  std::string version = "2.0";

  static DataStorageFormat of(FileVersion version) { return {"tamber", std::string(to_text(resolve(version)))}; }
  Result<FileVersion> file_version() const { return parse_file_version(version); }
};

// The record of one version: its columns, its fragments, its settings. A value whose large parts are shared.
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

  // Nothing when no fragment was ever there.
  std::optional<uint64_t> largest_fragment_id() const;
  // Over the schema and all data files; -1 when there is none.
  int32_t max_field_id() const;
  bool has_stable_row_ids() const { return flags.reader & FeatureFlags::kStableRowIds; }

  // Sets the flags that the content asks for. Fails when only some fragments have row ids though any has, or
  // `stable_row_ids` wants them.
  Result<> update_flags(bool stable_row_ids);
  // Fail with kNotSupported when the version uses features that this library does not know.
  Result<> check_readable() const;
  Result<> check_writable() const;
};

using ManifestPtr = std::shared_ptr<const Manifest>;

// To and from the stored messages.
Result<Manifest> from_message(const table::Manifest& message);
table::Manifest to_message(const Manifest& manifest);
Result<Fragment> from_message(const table::DataFragment& message);
table::DataFragment to_message(const Fragment& fragment);
void to_message(const Fragment& fragment, table::DataFragment& into);  // which must be clear
DataFile from_message(const table::DataFile& message);
table::DataFile to_message(const DataFile& file);

// Gives a field id that two data files of one fragment hold to the later file alone, under a new id, and drops files
// without any live field. Needed for tables that old writers left so; returns at once for others.
void repair_field_ids(Manifest& manifest);

size_t memory_size(const Manifest& manifest);

}  // namespace tamber
