// Changing the columns of a table.
#pragma once

#include <functional>

#include "tamber/dataset/dataset.h"

namespace tamber {

// New columns, each a name and an SQL expression over the old ones. A typed null, "CAST(NULL AS INT)", for all of them
// writes nothing but the new schema.
Result<Dataset> add_columns(const Dataset& dataset, std::span<const std::pair<std::string, std::string>> columns);
// Null in every row, which takes no file.
Result<Dataset> add_columns(const Dataset& dataset, const ArrowSchema& nulls);

// Where a program keeps what it computed, so that the same columns, added again after a failure, cost it only the rest.
class ColumnCheckpoint {
 public:
  struct BatchKey {
    uint32_t fragment_id;
    uint64_t batch_number;  // within the fragment
  };
  virtual ~ColumnCheckpoint() = default;
  // Nothing when it was not saved.
  virtual Result<std::optional<RecordBatch>> load_batch(BatchKey key) = 0;
  virtual Result<> save_batch(BatchKey key, const RecordBatch& values) = 0;
  // Fragments with all their values, in a data file that is there already.
  virtual Result<std::optional<Fragment>> load_fragment(uint32_t id) = 0;
  virtual Result<> save_fragment(const Fragment& fragment) = 0;
};

// New columns that a program computes.
struct ColumnFunction {
  ArrowSchemaPtr columns;
  // Their values for some rows of the table, in the same order. Called by one thread.
  std::function<Result<RecordBatch>(const RecordBatch& rows)> values;
  std::optional<std::vector<std::string>> reads = {};  // what it needs of the rows, dotted paths; all when not given
  std::optional<uint32_t> batch_size = {};
  std::shared_ptr<ColumnCheckpoint> checkpoint = {};
};
Result<Dataset> add_columns(const Dataset& dataset, const ColumnFunction& function);
// The same from a stream that has a row for each of the table's, in their order.
Result<Dataset> add_columns(const Dataset& dataset, BatchStream& values);

struct ColumnChange {
  std::string path;  // dotted
  std::optional<std::string> new_name = {};
  std::optional<bool> nullable = {};  // only a column that may not be null can change
  // Another of its kind: integers stay integers, texts texts, lists lists. Writes the column anew, for a member the
  // whole of it, and drops its indexes. A value that does not fit fails the change; fractions are rounded, and
  // floating-point numbers that are too large become infinite.
  TypePtr type = nullptr;
};
// `metadata` takes the place of the schema's own, for what it says of these columns.
Result<Dataset> alter_columns(const Dataset& dataset, std::span<const ColumnChange> changes,
                              std::optional<Metadata> metadata = {});

// Columns and members of structs, by dotted path. Their values stay in the data files, out of reach.
Result<Dataset> drop_columns(const Dataset& dataset, std::span<const std::string> paths);

}  // namespace tamber
