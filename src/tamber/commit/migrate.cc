#include "tamber/commit/migrate.h"

#include <fmt/format.h>

#include <set>

#include "platform/base/log.h"
#include "platform/runtime/concurrent.h"
#include "tamber/dataset/fragment.h"
#include "tamber/dataset/index.h"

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
    if (size == 0) return fail(kInternal, fmt::format("File {} has size 0", file.path));
    file.size = size;
  }
  return fragment;
}

// Names of indexes with several records that cover the same fragment.
std::set<std::string> overlapping(const std::vector<IndexMetadata>& indices) {
  std::set<std::string> names;
  std::map<std::string, RoaringBitmap> covered;
  for (const IndexMetadata& record : indices) {
    if (!record.fragment_bitmap) continue;
    RoaringBitmap& earlier = covered[record.name];
    if (earlier.intersects(*record.fragment_bitmap)) names.insert(record.name);
    earlier |= *record.fragment_bitmap;
  }
  return names;
}

// The fragments of all rows in the files of an index.
Result<RoaringBitmap> fragments_in(const Dataset& dataset, const IndexMetadata& record) {
  const IndexKind* kind = kind_of(dataset, record);
  if (!kind || dataset.manifest()->has_stable_row_ids()) return fail(kNotSupported, "it can't tell");
  auto fragments = TRY(TRY(kind->open(index_folder(dataset, record.uuid)))->fragments());
  // An index without fragments would be removed, but this one may just have had nothing to index, such as only nulls.
  if (fragments.empty()) return fail(kNotSupported, "it names no rows");
  return fragments;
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

std::vector<IndexMetadata> complete_indices(const Dataset& dataset) {
  std::vector<IndexMetadata> indices = *dataset.indices();
  const auto& writer = dataset.manifest()->writer_version;
  bool distrusted = !writer || writer->older_than(0, 8, 15).value_or(true);
  std::set<std::string> claimed_twice = overlapping(indices);
  std::map<std::string, RoaringBitmap> settled;
  for (IndexMetadata& record : indices) {
    if (record.name == kFragmentReuseIndex) continue;
    if (!record.details)
      log_debug(
          log_target::kCommitRepairs,
          "the index with uuid {} is missing index metadata.  This probably means it was written with Tamber version "
          "<= 0.19.2.  This is not a problem.",
          to_text(record.uuid));
    if (record.fragment_bitmap && !distrusted && !claimed_twice.contains(record.name)) continue;
    auto indexed_fragments = fragments_in(dataset, record);
    if (!indexed_fragments) {
      log_warning(log_target::kCommitRepairs,
                  "The index {} finds nothing until it is built anew, for it can't be told which rows it has: {}",
                  record.name, indexed_fragments.error().display());
      record.fragment_bitmap.reset();
      continue;
    }
    // Fragments that are only in the files were removed from the record when their rows changed.
    if (record.fragment_bitmap) *indexed_fragments &= *record.fragment_bitmap;
    RoaringBitmap& earlier = settled[record.name];
    *indexed_fragments -= earlier;
    earlier |= *indexed_fragments;
    record.fragment_bitmap = *std::move(indexed_fragments);
  }
  return indices;
}

Result<> check_storage_version(Manifest& manifest) {
  FileVersion stored = resolve(TRY(manifest.data_format.file_version()));
  auto inferred_version = infer_file_version(*manifest.fragments);
  if (stored != FileVersion::Legacy) {
    auto files = TRY(inferred_version);
    if (!files || *files == stored) return {};
    return fail(kInternal,
                fmt::format("The operation added files with version {}.  However, the data storage version is {}.",
                            to_text(*files), to_text(stored)));
  }
  if (!inferred_version)
    return fail(kInternal,
                "The dataset contains a mixture of file versions.  You will need to rollback to an "
                "earlier version: " +
                    inferred_version.error().display());
  if (!*inferred_version || **inferred_version == FileVersion::Legacy) return {};
  log_warning(log_target::kCommitRepairs,
              "Data storage version {} is less than the actual file version {}.  This has been automatically updated.",
              to_text(stored), to_text(**inferred_version));
  manifest.data_format = DataStorageFormat::of(**inferred_version);
  return {};
}

}  // namespace tamber
