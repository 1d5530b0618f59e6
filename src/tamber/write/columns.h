// Changing the columns of a table.
#pragma once

#include "tamber/dataset/dataset.h"

namespace tamber {

// New columns, each a name and an SQL expression over the old ones. A typed null, "CAST(NULL AS INT)", for all of them
// writes nothing but the new schema.
Result<Dataset> add_columns(const Dataset& dataset, std::span<const std::pair<std::string, std::string>> columns);

struct ColumnChange {
  std::string path;  // dotted
  std::optional<std::string> new_name = {};
  std::optional<bool> nullable = {};  // only a column that may not be null can change
};
Result<Dataset> alter_columns(const Dataset& dataset, std::span<const ColumnChange> changes);

// Columns and members of structs, by dotted path. Their values stay in the data files, out of reach.
Result<Dataset> drop_columns(const Dataset& dataset, std::span<const std::string> paths);

}  // namespace tamber
