// Reading, counting and deleting rows of a fragment. Its data files each hold some of the columns, for all rows.
#pragma once

#include "tamber-core/deletion_vector.h"
#include "tamber-file/reader.h"
#include "tamber-io/row_selection.h"
#include "tamber-table/paths.h"
#include "tamber/dataset/dataset.h"

namespace tamber {

struct FragmentReadOptions {
  bool with_row_id = false;       // column _rowid
  bool with_row_address = false;  // column _rowaddr, behind it
  // Includes deleted rows, with null as id and address, so that positions in the batch match those in the fragment.
  bool keep_deleted = false;
  bool fresh = false;                           // fetches small files of a bucket again, though the cache has them
  std::optional<ScanScheduler> scheduler = {};  // shared by all files of a scan; a new one if not given
  uint64_t priority = 0;                        // lower values are read first
};

// Limits the memory of a batch. A number of rows alone can't, because the sizes of values vary widely.
struct BatchLimit {
  uint64_t bytes = UINT64_MAX;
  std::shared_ptr<const RowSizes> sizes = {};  // of the fragment's rows; null: no limit
};

// Iterates over rows of an open fragment in batches of physical rows, which are smaller where rows are large. Used by
// one thread. The batches that it returns are read later, independently of it, also several at the same time.
class FragmentRead {
 public:
  // Its num_rows includes deleted rows.
  std::optional<FileBatch> next();
  uint64_t num_rows() const { return num_rows_; }  // also with deleted rows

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

// Reads some columns of an open fragment. Immutable, cheap to copy and thread-safe. Columns that are in no data file,
// because they were added later, are read as nulls.
class FragmentReader {
 public:
  const ArrowSchemaPtr& schema() const;
  uint64_t physical_rows() const;
  uint64_t num_rows() const;                // not deleted
  const DeletionVector* deletions() const;  // null if no row is deleted
  // Estimates from the metadata of the data files: the mean, and for each page.
  uint64_t row_bytes() const;
  RowSizes row_sizes() const;

  // `rows` are offsets in the fragment; the result has their order.
  Result<FragmentRead> read(const RowSelection& rows, uint32_t batch_size, BatchLimit limit = {}) const;
  // The same rows as one batch.
  Result<RecordBatch> read_all(const RowSelection& rows) const;
  // Converts a range of live (not deleted) rows into the range of offsets that contains them.
  RowRange physical_range(RowRange live) const;

 private:
  friend class FileFragment;
  friend class FragmentRead;
  struct State;
  std::shared_ptr<const State> state_;
};

// Zone maps of data files of version 0.x: for each field id a column with a row for each batch, as in
// FileReader::open_statistics().
struct FragmentStatistics {
  std::vector<uint32_t> batch_rows;
  std::map<int32_t, ArrayPtr> columns;
};

// The cache key of a fragment's deletion vector. The fragment must have a deletion file.
std::string deletions_key(const Fragment& fragment);

// Small data files, in bytes: the cache keeps their rows (tamber/read/joined_rows.h). If a version has very many
// fragments, its limit is lower, and most of the cache is left to others.
uint64_t small_file_size(const Dataset& dataset);
// In buckets, the cache keeps what is read of data files up to this size, as the page cache does on disks. Writes must
// read what is there now, but even they take the smallest from the cache: to fetch thousands would take too long.
uint64_t kept_file_size(const Dataset& dataset);
// In a full cache, these files take up at most this part (1 / 4), and joined rows another one. Otherwise scans of many
// tables would evict indexes.
inline constexpr size_t kShareOfFiles = 4;
// What the cache keeps of a bucket's files is fetched again after this time: they may be gone, or a damaged one may
// have been restored.
inline constexpr std::chrono::minutes kKeepObjects(10);
// Rows of small fragments are kept together if the ids differ only in the remainder.
inline constexpr uint64_t kJoinedFragments = 64;
// The beginning of the cache keys for such rows.
std::string joined_key(uint64_t fragment_id);

// A fragment of a table's version. A value, cheap to copy.
class FileFragment {
 public:
  // `position` in the list, which may be that of the version.
  FileFragment(Dataset dataset, const FragmentList& list, size_t position)
      : dataset_(std::move(dataset)), record_(list, &(*list)[position]) {}
  // A fragment that is not committed yet. Its files are in the table's folder.
  FileFragment(Dataset dataset, Fragment record)
      : dataset_(std::move(dataset)), record_(std::make_shared<const Fragment>(std::move(record))) {}

  const Dataset& dataset() const { return dataset_; }
  const Fragment& record() const { return *record_; }
  uint64_t id() const { return record_->id; }
  StorePath path_of(const DataFile& file) const { return data_file_path(dataset_.base(), file.path); }

  Result<uint64_t> physical_rows() const;
  Result<uint64_t> count_rows() const;  // not deleted
  // The same without reading files: nullopt if it isn't recorded, or was by old writers, which got it wrong.
  std::optional<uint64_t> recorded_rows() const {
    return dataset_.manifest()->writer_version ? record_->live_rows() : std::nullopt;
  }
  // Null if no row is deleted.
  Result<std::shared_ptr<const DeletionVector>> deletions() const;
  // The same for many fragments. Those that are not in the cache are read in parallel.
  static Result<std::vector<std::shared_ptr<const DeletionVector>>> deletions_of(
      std::span<const FileFragment> fragments);
  // For data files of version 0.x: the number of rows of each batch. All files of a fragment must have the same.
  Result<std::vector<uint32_t>> batch_rows() const;
  // Their zone maps for these fields. Fields without are left out.
  Result<FragmentStatistics> statistics(const Schema& fields) const;

  // `projection` is a subset of the table's schema. It may be empty if row ids or addresses are read.
  Result<FragmentReader> open(const Schema& projection, const FragmentReadOptions& options = {}) const;

  // Whether open() needs no request to a bucket: the cache has all that it reads.
  bool is_in_memory(const Schema& projection) const;

  // Adds the stored size of each column to `sizes` (by field id), for the fields that are in it already.
  Result<> add_storage_sizes(std::map<int32_t, uint64_t>& sizes) const;

  // Deletes more rows: writes a new deletion file, and returns the fragment's new record for a transaction. nullopt if
  // no row is left.
  Result<std::optional<Fragment>> delete_rows(std::span<const uint32_t> offsets) const;

 private:
  Dataset dataset_;
  std::shared_ptr<const Fragment> record_;
};

}  // namespace tamber
