// Page encoder of format 2.1.
#pragma once

#include "tamber-encoding/format.h"
#include "tamber-encoding/v2_1/levels.h"

namespace tamber::v2_1 {

// Some rows of a column: its values, and the nulls and lists around them.
struct ColumnPart {
  ArrayPtr values;
  Nesting around;
  uint64_t rows;
};

struct ColumnOptions {
  std::string name;
  Metadata metadata;                  // the field's
  std::optional<std::string> layout;  // "miniblock" or "fullzip", if the top-level field's metadata chooses one
};

// Encodes rows as one page; as several if there are too many empty lists between the values for one. `first_row`: the
// position of the first row in the file.
Result<std::vector<EncodedPage>> encode_column(std::span<const ColumnPart> parts, const ColumnOptions& column,
                                               uint64_t first_row);

}  // namespace tamber::v2_1
