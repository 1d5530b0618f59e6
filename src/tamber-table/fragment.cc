#include "tamber-table/fragment.h"

#include <fmt/format.h>

namespace tamber {

std::optional<uint64_t> Fragment::live_rows() const {
  if (!deletion_file) return physical_rows;
  auto deleted = deletion_file->num_deleted_rows;
  if (!physical_rows || !deleted || *deleted > *physical_rows) return std::nullopt;
  return *physical_rows - *deleted;
}

size_t memory_size(const Fragment& fragment) {
  size_t size = sizeof fragment;
  for (const auto& file : fragment.files)
    size += sizeof file + file.path.capacity() + 4 * (file.fields.capacity() + file.column_indices.capacity());
  if (fragment.row_id_meta)
    if (auto bytes = std::get_if<std::string>(&*fragment.row_id_meta)) size += bytes->capacity();
  return size;
}

Result<std::optional<FileVersion>> infer_file_version(const std::vector<Fragment>& fragments) {
  std::optional<FileVersion> common_version;
  for (const auto& fragment : fragments)
    for (const auto& file : fragment.files) {
      FileVersion version = TRY(file_version(file.version));
      if (!common_version) common_version = version;
      if (version != *common_version)
        return fail(kInvalidInput, fmt::format("All data files must have the same version.  Detected both {} and {}",
                                               to_text(*common_version), to_text(version)));
    }
  return common_version;
}

}  // namespace tamber
