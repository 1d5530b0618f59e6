// Writes batches into new fragments, and rolls back what a failed write leaves.
#pragma once

#include <mutex>

#include "tamber-core/file_version.h"
#include "tamber/dataset/dataset.h"

namespace tamber {

// Deletes the data files and deletion files of fragments that are in no version.
void remove_files(const ObjectStore& store, const StorePath& base, const std::vector<Fragment>& fragments);

struct FragmentLimits {
  uint64_t max_rows = 1 << 20;
  uint64_t max_bytes = uint64_t(90) << 30;  // checked after each batch
  uint32_t batch_rows = 0;                  // of version 0.x: see DataFileWriter
};

// How far a write of new rows has come.
struct WriteProgress {
  uint64_t rows = 0;
  uint64_t bytes = 0;  // in data files; the last rows are still in memory
  uint64_t files = 0;  // that are complete
};
// Called on the writing thread after each batch and after each complete file. An error ends the write, which then
// leaves nothing behind.
using OnProgress = std::function<Result<>(const WriteProgress&)>;

// The directory for temporary files of a write (spill). On local disks it is the given folder: that disk must have room
// for the result anyway, while the system's temporary directory may be small, or in memory. Elsewhere it is empty,
// which stands for the system's.
std::string spill_directory(const ObjectStore& store, const StorePath& folder);

// Writes rows into data files in a table's folder and returns a fragment for each, without an id yet. They are in no
// version until a commit names them; a failure deletes them. Fields of the schema have their ids; columns are found by
// name. `written` gets the schema with the values that were added to the dictionaries of version 0.x.
Result<std::vector<Fragment>> write_fragments(const ObjectStore& store, const StorePath& base, const Schema& schema,
                                              BatchStream& rows, FileVersion version, const FragmentLimits& limits = {},
                                              Schema* written = nullptr, const OnProgress& progress = {});

// Ids of the columns that no file of the fragment has, and whose nulls can't be written either: files of version 0.x
// store nulls of few types only, and those of version 2.0 none of packed structs. Rows that were added without such a
// column have to stay in files without it.
Result<std::vector<int32_t>> missing_columns(const Dataset& dataset, const Fragment& fragment);

// Like write_fragments(), but columns of storage class blob go into the side table for blobs.
struct NewRows {
  std::vector<Fragment> fragments, blobs;
};
Result<NewRows> write_rows(const Dataset::Place& table, const Schema& schema, BatchStream& rows, FileVersion version,
                           const FragmentLimits& limits = {}, const OnProgress& progress = {});

// Rollback: the data files and deletion files that a write has made so far. The destructor deletes them, unless a
// version may have them.
class NewFiles {
 public:
  explicit NewFiles(std::shared_ptr<const Dataset::Place> table) : table_(std::move(table)) {}
  ~NewFiles();
  NewFiles(const NewFiles&) = delete;

  // Any thread may call the add functions.
  void add(const std::vector<Fragment>& fragments);
  void add(const NewRows& rows);
  // The new deletion file of a fragment.
  void add_deletions(const Fragment& fragment);
  // Takes the result of the commit, and returns it. After a success only files are deleted that the version doesn't
  // have: the commit may have replaced deletion files by ones that include the deletions of others.
  Result<Dataset> keep_if_committed(Result<Dataset> made);
  // Whether there is nothing to delete, also because a version may have the files.
  bool empty() const { return fragments_.empty() && blobs_.empty(); }

 private:
  bool are_used() const;

  std::shared_ptr<const Dataset::Place> table_;
  std::mutex mutex_;  // of what follows
  std::vector<Fragment> fragments_;
  std::vector<Fragment> blobs_;  // in the blob table
};

}  // namespace tamber
