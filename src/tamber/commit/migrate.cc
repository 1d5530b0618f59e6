#include "tamber/commit/migrate.h"

#include <fmt/format.h>

#include "platform/base/log.h"
#include "platform/runtime/concurrent.h"
#include "tamber/dataset/fragment.h"

namespace tamber {
namespace {

bool is_complete(const Fragment& fragment) {
  return fragment.live_rows() &&
         std::ranges::all_of(fragment.files, [](auto& file) { return file.size.get().has_value(); });
}

Result<Fragment> completed(const Dataset& current, const Fragment& record, bool count_again) {
  if (!count_again && is_complete(record)) return record;
  FileFragment stored(current, record);
  Fragment fragment = record;
  fragment.physical_rows = TRY(stored.physical_rows());
  if (fragment.deletion_file && (count_again || !fragment.deletion_file->num_deleted_rows))
    fragment.deletion_file->num_deleted_rows = TRY(stored.deletions())->size();
  for (auto& file : fragment.files) {
    if (file.size.get()) continue;
    uint64_t size = TRY(current.store()->size(stored.path_of(file)));
    if (size == 0) return fail(kInternalError, fmt::format("File {} has size 0", file.path));
    file.size = size;
  }
  return fragment;
}

}  // namespace

Result<> complete_fragments(const Dataset& current, Manifest& next) {
  bool count_again = !current.manifest()->writer_version;
  auto& fragments = *next.fragments;
  if (!count_again && std::ranges::all_of(fragments, is_complete)) return {};
  next.fragments = std::make_shared<const std::vector<Fragment>>(
      TRY(load_all(fragments.size(), current.store()->traits().at_once,
                   [&](size_t i) { return completed(current, fragments[i], count_again); })));
  return {};
}

Result<> check_storage_version(Manifest& manifest) {
  FileVersion stored = resolve(TRY(manifest.data_format.file_version()));
  auto found = infer_file_version(*manifest.fragments);
  if (stored != FileVersion::Legacy) {
    auto files = TRY(found);
    if (!files || *files == stored) return {};
    return fail(kInternalError,
                fmt::format("The operation added files with version {}.  However, the data storage version is {}.",
                            to_text(*files), to_text(stored)));
  }
  if (!found)
    return fail(kInternalError,
                "The dataset contains a mixture of file versions.  You will need to rollback to an "
                "earlier version: " +
                    found.error().display());
  if (!*found || **found == FileVersion::Legacy) return {};
  log_warning("tamber::io::commit",
              "Data storage version {} is less than the actual file version {}.  This has been automatically updated.",
              to_text(stored), to_text(**found));
  manifest.data_format = DataStorageFormat::of(**found);
  return {};
}

}  // namespace tamber
