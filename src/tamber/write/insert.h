// Insert: appends rows to a table, overwrites it, or creates it.
#pragma once

#include "tamber/write/fragments.h"
#include "tamber/write/rows.h"

namespace tamber {

enum class WriteMode : uint8_t { Create, Append, Overwrite };

// Automatic cleanup of old versions. A new table keeps this in its configuration.
struct AutoCleanup {
  uint64_t interval = 20;  // every so many versions
  std::chrono::seconds older_than = std::chrono::days(14);
};

struct InsertOptions {
  WriteMode mode = WriteMode::Create;
  FragmentLimits limits = {};
  std::optional<FileVersion> version = {};  // of a table that is created or overwritten
  // Of a table that is created:
  std::optional<AutoCleanup> auto_cleanup = AutoCleanup();
  bool v2_manifest_paths = false;
  bool stable_row_ids = false;  // rows keep their ids when they move
  OpenOptions open = {};
  OnProgress progress = {};
};

// An insert that may have to be repeated after a conflict. The rows are written once, as they come: a further attempt
// commits the same files. Only if the table's columns have changed, or the files are gone, are the rows read and
// written again; for a stream, which can't be read again, that fails with kCommitConflict. The destructor deletes files
// that no version has. One thread at a time.
class Insert {
 public:
  Insert(Rows rows, InsertOptions options) : rows_(std::move(rows)), options_(std::move(options)) {}

  // One attempt: see insert().
  Result<Dataset> into(const std::string& uri);
  Result<Dataset> into(const Dataset& table);
  uint64_t num_rows() const;  // that were written

 private:
  Result<Dataset> create(const std::string& uri);
  Result<NewRows> write(const std::shared_ptr<const Dataset::Place>& table, const Schema& schema, FileVersion version);
  Result<bool> can_reuse(const Dataset::Place& table, const Schema& schema, FileVersion version) const;

  Rows rows_;
  InsertOptions options_;
  // What the last attempt wrote. `files_` deletes it, unless a version has it.
  std::optional<NewFiles> files_;
  NewRows written_;
  Schema schema_;
  FileVersion version_ = {};
};

// Writes a stream of rows and returns the new version. Appended rows may leave out nullable columns and have the others
// in any order; an overwritten table takes the schema of the rows. Create fails with kDatasetAlreadyExists if the table
// exists; Append and Overwrite create a table that doesn't exist.
Result<Dataset> insert(const std::string& uri, BatchStream& rows, const InsertOptions& options);
Result<Dataset> insert(const Dataset& table, BatchStream& rows, const InsertOptions& options);

}  // namespace tamber
