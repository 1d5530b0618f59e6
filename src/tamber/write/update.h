// Updates rows (SQL UPDATE).
#pragma once

#include "tamber/dataset/dataset.h"

namespace tamber {

// A last change to the updated rows before they are written. Their number and schema stay the same.
using ChangeRows = std::function<Result<BatchStreamPtr>(BatchStreamPtr rows)>;

struct UpdatedRows {
  Dataset dataset;
  uint64_t num_rows;
};

// Sets columns to SQL expressions over the old row, in the rows for which the condition is true, or in all rows.
// Changed rows are copied to new files, and their old copies are deleted. A new version is made even if no row matches.
// Text after the condition or an expression is an error.
Result<UpdatedRows> update_rows(const Dataset& dataset, std::optional<std::string_view> condition,
                                std::span<const std::pair<std::string, std::string>> values,
                                const ChangeRows& change = {});

}  // namespace tamber
