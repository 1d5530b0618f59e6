// Changing values of rows.
#pragma once

#include "tamber/dataset/dataset.h"

namespace tamber {

struct UpdatedRows {
  Dataset dataset;
  uint64_t num_rows;
};

// Gives columns new values, SQL expressions over the old row, in the rows for which a condition is true, or in all. The
// changed rows are written anew and their old copies deleted. Also a version when no row changes. Nothing but the
// condition and the expressions may stand in their texts.
Result<UpdatedRows> update_rows(const Dataset& dataset, std::optional<std::string_view> condition,
                                std::span<const std::pair<std::string, std::string>> values);

}  // namespace tamber
