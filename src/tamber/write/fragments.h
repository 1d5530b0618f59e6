// From batches to new fragments.
#pragma once

#include <mutex>

#include "tamber-core/file_version.h"
#include "tamber/dataset/dataset.h"

namespace tamber {

// The data files and deletion files of fragments that no version has.
void remove_files(const ObjectStore& store, const StorePath& base, const std::vector<Fragment>& fragments);

struct FragmentLimits {
  uint64_t max_rows = 1 << 20;
  uint64_t max_bytes = uint64_t(90) << 30;  // looked at after each batch
  uint32_t batch_rows = 0;                  // of version 0.x: see DataFileWriter
};

// Writes rows into data files below a table's folder and returns a fragment for each, without a number yet. No version
// knows of them until a commit names them; a failure leaves none. The schema has the ids of its fields; columns are
// found by name. `written` gets the schema with the values that were new to dictionaries of version 0.x.
Result<std::vector<Fragment>> write_fragments(const ObjectStore& store, const StorePath& base, const Schema& schema,
                                              BatchStream& rows, FileVersion version, const FragmentLimits& limits = {},
                                              Schema* written = nullptr);

// Columns that no file of the fragment has, so that all values are null, and that could not be written as such. Those
// of version 0.x keep nulls for few types: what was added without a column stays without it, apart from other rows.
Result<std::vector<int32_t>> missing_columns(const Dataset& dataset, const Fragment& fragment);

// The same for new rows of a table, which may have columns of storage class blob: these go into the side table.
struct NewRows {
  std::vector<Fragment> fragments, blobs;
};
Result<NewRows> write_rows(const Dataset::Place& table, const Schema& schema, BatchStream& rows, FileVersion version,
                           const FragmentLimits& limits = {});

// The data files and deletion files that a write has made so far. They go with it, unless they may be part of a
// version.
class NewFiles {
 public:
  explicit NewFiles(std::shared_ptr<const Dataset::Place> table) : table_(std::move(table)) {}
  ~NewFiles();
  NewFiles(const NewFiles&) = delete;

  // Any thread may add some.
  void add(const std::vector<Fragment>& fragments);
  void add(const NewRows& rows);
  // The file that a fragment has now beside those it had, if there is one.
  void add_last(const Fragment& before, const Fragment& now);
  // The new deletion file of a fragment.
  void add_deletions(const Fragment& fragment);
  // What the commit of these files gave. Deletions may have got another file in it, together with those of others.
  Result<Dataset> after(Result<Dataset> made);

 private:
  bool are_used() const;

  std::shared_ptr<const Dataset::Place> table_;
  std::mutex mutex_;  // of what follows
  std::vector<Fragment> fragments_;
  std::vector<Fragment> blobs_;  // in the blob table
};

}  // namespace tamber
