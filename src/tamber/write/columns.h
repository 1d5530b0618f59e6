// Schema evolution: adding, altering and dropping columns.
#pragma once

#include <functional>

#include "tamber/dataset/dataset.h"

namespace tamber {

// Adding columns that are computed from others is repeated after conflicts (retry.h), but only for fragments that
// others added or changed. The other functions fail with kRetryableCommitConflict.

// Adds columns, each given by a name and an SQL expression over the existing ones. If all are typed nulls, such as
// "CAST(NULL AS INT)", only the schema is written.
Result<Dataset> add_columns(const Dataset& dataset, std::span<const std::pair<std::string, std::string>> columns);
// Adds columns that are null in every row. Writes only the schema.
Result<Dataset> add_columns(const Dataset& dataset, const ArrowSchema& nulls);

// Checkpoints, implemented by the caller: after a failure, adding the same columns again continues from what was saved.
class ColumnCheckpoint {
 public:
  struct BatchKey {
    uint32_t fragment_id;
    uint64_t batch_number;  // within the fragment
  };
  virtual ~ColumnCheckpoint() = default;
  // nullopt if it was not saved.
  virtual Result<std::optional<RecordBatch>> load_batch(BatchKey key) = 0;
  // Save the schema's metadata, too: it tells whether others have changed the rows since.
  virtual Result<> save_batch(BatchKey key, const RecordBatch& values) = 0;
  // Completed fragments, whose new data file is already written.
  virtual Result<std::optional<Fragment>> load_fragment(uint32_t id) = 0;
  virtual Result<> save_fragment(const Fragment& fragment) = 0;
};

// New columns computed by a callback.
struct ColumnFunction {
  ArrowSchemaPtr columns;
  // Computes their values for a batch of rows, in the same order. Called from one thread.
  std::function<Result<RecordBatch>(const RecordBatch& rows)> values;
  std::optional<std::vector<std::string>> reads = {};  // the columns that it needs, as dotted paths; default: all
  std::optional<uint32_t> batch_size = {};
  std::shared_ptr<ColumnCheckpoint> checkpoint = {};
};
Result<Dataset> add_columns(const Dataset& dataset, const ColumnFunction& function);
// Adds columns from a stream, which must have one row for each row of the table, in the same order.
Result<Dataset> add_columns(const Dataset& dataset, BatchStream& values);

struct ColumnChange {
  std::string path;  // dotted
  std::optional<std::string> new_name = {};
  std::optional<bool> nullable = {};  // can only be changed from false to true
  // A new type of the same kind: integers stay integers, texts texts, lists lists. The type null, which NULL has, may
  // become any. Rewrites the whole top-level column and drops its indexes. Fails if a value doesn't fit; fractions are
  // rounded, and floating-point numbers that are too large become infinite.
  TypePtr type = nullptr;
};
// `metadata` replaces the schema's metadata, which may describe these columns.
Result<Dataset> alter_columns(const Dataset& dataset, std::span<const ColumnChange> changes,
                              std::optional<Metadata> metadata = {});

// Drops columns or members of structs, given as dotted paths. Only metadata changes: their values stay in the data
// files.
Result<Dataset> drop_columns(const Dataset& dataset, std::span<const std::string> paths);

}  // namespace tamber
