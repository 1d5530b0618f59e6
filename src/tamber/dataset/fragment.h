// The rows of one fragment: read from its data files side by side, counted, deleted.
#pragma once

#include "tamber-core/deletion_vector.h"
#include "tamber-file/reader.h"
#include "tamber-io/row_selection.h"
#include "tamber/dataset/dataset.h"

namespace tamber {

struct FragmentReadOptions {
  bool with_row_id = false;       // column _rowid
  bool with_row_address = false;  // column _rowaddr, behind it
  // Deleted rows stay, without id and address, so that rows keep their places.
  bool keep_deleted = false;
  std::optional<ScanScheduler> scheduler = {};  // shared by all files of a scan; one of its own when not given
  uint64_t priority = 0;                        // smaller ones are read first
};

// What a batch may take in memory. Rows alone don't tell: some texts are a million times as long as others.
struct BatchLimit {
  uint64_t bytes = UINT64_MAX;
  std::shared_ptr<const RowSizes> sizes = {};  // of the fragment's rows; null: no limit
};

// Some rows of an open fragment, in batches of so many physical rows, or fewer where these are large. Pulled by one
// thread; what was pulled does not need this any longer, and several batches may be read at the same time.
class FragmentRead {
 public:
  // Its number of rows includes deleted ones.
  std::optional<FileBatch> next();
  uint64_t num_rows() const { return num_rows_; }  // the same

 private:
  friend class FragmentReader;
  struct Plan;
  std::shared_ptr<const Plan> plan_;
  std::vector<FileRead> files_;
  uint64_t num_rows_ = 0;
  uint64_t at_ = 0;
  uint32_t batch_size_ = 0;
  BatchLimit limit_;
};

// Some columns of an open fragment. Immutable and cheap to copy; any thread may read, and reads may run at the same
// time. A column that is in no data file, because it was added later, reads as nulls.
class FragmentReader {
 public:
  const ArrowSchemaPtr& schema() const;
  uint64_t physical_rows() const;
  uint64_t num_rows() const;                // not deleted
  const DeletionVector* deletions() const;  // null when no row is deleted
  // Roughly, as the data files tell: the mean, and page by page.
  uint64_t row_bytes() const;
  RowSizes row_sizes() const;

  // Rows are offsets in the fragment and come in the order of the selection.
  Result<FragmentRead> read(const RowSelection& rows, uint32_t batch_size, BatchLimit limit = {}) const;
  // The same rows as one batch.
  Result<RecordBatch> read_all(const RowSelection& rows) const;
  // The offsets between which the rows [begin, end) of those that are not deleted lie.
  RowRange physical_range(RowRange live) const;

 private:
  friend class FileFragment;
  friend class FragmentRead;
  struct State;
  std::shared_ptr<const State> state_;
};

// By field id, with a row for each batch: a column as FileReader::open_statistics() has it.
struct FragmentStatistics {
  std::vector<uint32_t> batch_rows;
  std::map<int32_t, ArrayPtr> columns;
};

// Where the table's cache has the deletions of a fragment that has some.
std::string deletions_key(const Fragment& fragment);

// A fragment of a table's version. A value, cheap to copy.
class FileFragment {
 public:
  // `position` in the version's list of fragments.
  FileFragment(Dataset dataset, size_t position)
      : dataset_(std::move(dataset)),
        record_(dataset_.manifest()->fragments, &(*dataset_.manifest()->fragments)[position]) {}
  // A record that no version has yet, over files in the table's folder.
  FileFragment(Dataset dataset, Fragment record)
      : dataset_(std::move(dataset)), record_(std::make_shared<const Fragment>(std::move(record))) {}

  const Dataset& dataset() const { return dataset_; }
  const Fragment& record() const { return *record_; }
  uint64_t id() const { return record_->id; }
  StorePath path_of(const DataFile& file) const { return dataset_.base().child("data").child(file.path); }

  Result<uint64_t> physical_rows() const;
  Result<uint64_t> count_rows() const;  // not deleted
  // The same where it is recorded, and by a writer who signed: others got it wrong.
  std::optional<uint64_t> recorded_rows() const {
    return dataset_.manifest()->writer_version ? record_->live_rows() : std::nullopt;
  }
  // Null when no row is deleted.
  Result<std::shared_ptr<const DeletionVector>> deletions() const;
  // The same for many fragments of a version. Only what is not in memory is read, by several threads.
  static Result<std::vector<std::shared_ptr<const DeletionVector>>> deletions_of(
      std::span<const FileFragment> fragments);
  // Of data files of version 0.x: the rows of each of their batches, which further files must have too.
  Result<std::vector<uint32_t>> batch_rows() const;
  // And what they recorded of these fields in each batch; nothing of those that they know nothing of.
  Result<FragmentStatistics> statistics(const Schema& fields) const;

  // `projection` is a part of the table's schema; it may be empty when row ids or addresses are wanted.
  Result<FragmentReader> open(const Schema& projection, const FragmentReadOptions& options = {}) const;

  // Adds the bytes that the pages of each column take in the data files to the fields that `sizes` has already.
  Result<> add_storage_sizes(std::map<int32_t, uint64_t>& sizes) const;

  // The fragment's record with these rows deleted too, for a transaction; nothing when no row is left. Writes the new
  // deletion file.
  Result<std::optional<Fragment>> delete_rows(std::span<const uint32_t> offsets) const;

 private:
  Dataset dataset_;
  std::shared_ptr<const Fragment> record_;
};

}  // namespace tamber
