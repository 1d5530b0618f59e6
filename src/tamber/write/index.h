// Making, replacing and dropping indexes.
#pragma once

#include "tamber/dataset/index.h"

namespace tamber {

struct IndexRequest {
  std::string column;               // a dotted path
  std::string_view kind = "BTree";  // as index_kinds() names it
  IndexParams params = {};
  std::optional<std::string> name = {};  // that of the column with "_idx" when not given
  bool replace = false;                  // an index of the same name on the same column
};
// Builds an index of all rows that there are, and returns the version that has it. Rows that come later are found
// without it.
Result<Dataset> create_index(const Dataset& dataset, const IndexRequest& request);

// The files stay for those who read older versions.
Result<Dataset> drop_index(const Dataset& dataset, std::string_view name);

}  // namespace tamber
