#include "tamber-encoding/format.h"

#include <fmt/format.h>

#include "tamber-encoding/v2_0/format.h"

namespace tamber {

Result<const FileFormat*> find_format(FileVersion version) {
  switch (resolve(version)) {
    case FileVersion::V2_0: return &v2_0::kFormat;
    default: return fail(kNotSupported, fmt::format("Unsupported version: {}", to_text(version)));
  }
}

uint64_t count_rows(std::span<const RowRange> rows) {
  uint64_t count = 0;
  for (const RowRange& range : rows) count += range.size();
  return count;
}

}  // namespace tamber
