#include "tamber/dataset/fragment.h"

#include <fmt/format.h>
#include <fmt/ranges.h>

#include "platform/runtime/concurrent.h"
#include "tamber-table/deletion_file.h"

namespace tamber {

Result<std::shared_ptr<const DeletionVector>> FileFragment::deletions() const {
  if (!record_->deletion_file) return nullptr;
  auto& file = *record_->deletion_file;
  return dataset_.cache().get_or_load<DeletionVector>(
      deletions_key(*record_), [&] { return read_deletions(*dataset_.store(), dataset_.base(), id(), file); });
}

// Unique, because deletion files have random ids.
std::string deletions_key(const Fragment& fragment) {
  auto& file = *fragment.deletion_file;
  return fmt::format("deletion/{}/{}/{}", fragment.id, file.read_version, file.id);
}

// All files of a version together may take up a share of the cache.
static uint64_t share_of_cache(const Dataset& dataset, uint64_t most) {
  return std::min(most,
                  dataset.cache().store().capacity() / kShareOfFiles / (dataset.manifest()->fragments->size() + 1));
}

uint64_t small_file_size(const Dataset& dataset) { return share_of_cache(dataset, 128 << 10); }

uint64_t kept_file_size(const Dataset& dataset) {
  return share_of_cache(dataset, dataset.is_for_queries() ? UINT64_MAX : 32 << 10);
}

std::string joined_key(uint64_t fragment_id) { return fmt::format("joined/{}/", fragment_id / kJoinedFragments); }

Result<std::vector<std::shared_ptr<const DeletionVector>>> FileFragment::deletions_of(
    std::span<const FileFragment> fragments) {
  using Found = std::optional<std::shared_ptr<const DeletionVector>>;
  if (fragments.empty()) return {};
  auto find = [&](size_t i) -> Found {
    if (!fragments[i].record_->deletion_file) return nullptr;
    auto found = fragments[i].dataset_.cache().get<DeletionVector>(deletions_key(*fragments[i].record_));
    return found ? Found(std::move(found)) : std::nullopt;
  };
  return load_missing(fragments.size(), fragments[0].dataset_.store()->traits().at_once, find,
                      [&](size_t i) { return fragments[i].deletions(); });
}

Result<uint64_t> FileFragment::count_rows() const {
  uint64_t physical = TRY(physical_rows());
  uint64_t deleted = 0;
  if (record_->deletion_file) {
    auto recorded = record_->deletion_file->num_deleted_rows;
    deleted = recorded ? *recorded : TRY(deletions())->size();
  }
  if (deleted > physical)
    return fail(kCorruptFile, dataset_.location().path.text(),
                fmt::format("fragment {} has {} rows, and {} of them deleted", id(), physical, deleted));
  return physical - deleted;
}

Result<std::optional<Fragment>> FileFragment::delete_rows(std::span<const uint32_t> offsets) const {
  auto before = TRY(deletions());
  DeletionVector deletions = before ? *before : DeletionVector();
  deletions.extend(offsets);

  uint64_t rows = TRY(physical_rows());
  std::vector<uint32_t> outside;
  deletions.rows().for_each(rows, uint64_t(1) << 32, [&](uint32_t offset) {
    if (outside.size() < 5) outside.push_back(offset);
  });
  if (!outside.empty())
    return fail(kInternal, fmt::format("Deletion vector includes rows that aren't in the fragment. Num physical "
                                       "rows {}; Deletion vector length: {}; Examples: {}",
                                       rows, deletions.size(), outside));
  if (deletions.covers(rows)) return std::nullopt;
  Fragment fragment = *record_;
  fragment.deletion_file =
      TRY(write_deletions(*dataset_.store(), dataset_.base(), id(), dataset_.version(), deletions));
  if (fragment.deletion_file)
    dataset_.cache().put(deletions_key(fragment), std::make_shared<const DeletionVector>(std::move(deletions)));
  return fragment;
}

}  // namespace tamber
