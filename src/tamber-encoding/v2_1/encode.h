// From the values of a column to its pages.
#pragma once

#include "tamber-encoding/format.h"
#include "tamber-encoding/v2_1/levels.h"

namespace tamber::v2_1 {

// Some rows of a column: its values, and the structs and lists that these lie in.
struct ColumnPart {
  ArrayPtr values;
  Nesting around;
  uint64_t rows;
};

struct ColumnOptions {
  std::string name;
  Metadata metadata;                  // the field's
  std::optional<std::string> layout;  // what the metadata of the top field asks for: "miniblock" or "fullzip"
};

// One page, or several where many empty lists lie between few values. `first_row` is that of the file.
Result<std::vector<EncodedPage>> encode_column(std::span<const ColumnPart> parts, const ColumnOptions& column,
                                               uint64_t first_row);

}  // namespace tamber::v2_1
