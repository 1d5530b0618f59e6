// Deleting rows.
#pragma once

#include "tamber/dataset/dataset.h"

namespace tamber {

// Deletes the rows for which an SQL condition is true and returns the version without them; also when there are none.
// Nothing but the condition may stand in the text.
Result<Dataset> delete_rows(const Dataset& dataset, std::string_view condition);

}  // namespace tamber
