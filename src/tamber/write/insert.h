// Adding rows, and making tables.
#pragma once

#include "tamber/write/fragments.h"

namespace tamber {

enum class WriteMode : uint8_t { Create, Append, Overwrite };

// When old versions of a new table leave by themselves.
struct AutoCleanup {
  uint64_t interval = 20;  // versions
  std::chrono::seconds older_than = std::chrono::days(14);
};

struct InsertOptions {
  WriteMode mode = WriteMode::Create;
  FragmentLimits limits = {};
  std::optional<FileVersion> version = {};                  // of a table that is made or overwritten
  std::optional<AutoCleanup> auto_cleanup = AutoCleanup();  // of a table that is made
  bool v2_manifest_paths = false;                           // the same
  bool stable_row_ids = false;                              // the same: its rows keep their ids wherever they move
  OpenOptions open = {};
};

// Writes a stream of rows and returns the version with them. Appended rows may lack columns that may be null, and have
// the others in any order; an overwritten table takes the rows' schema. To create a table that is there already fails
// with kDatasetAlreadyExists; to append to, or overwrite, one that is not there makes it.
Result<Dataset> insert(const std::string& uri, BatchStream& rows, const InsertOptions& options);
Result<Dataset> insert(const Dataset& table, BatchStream& rows, const InsertOptions& options);

}  // namespace tamber
