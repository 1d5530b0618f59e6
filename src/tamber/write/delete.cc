/*
 * Deletes the rows that match a condition and commits the outcome. A condition that selects
 * everything drops whole fragments; otherwise a scan yields row addresses, which are grouped by
 * fragment and applied there. Both routes produce the same Deleted, which feeds the operation and
 * the affected rows of the commit.
 */
#include "tamber/write/delete.h"

#include "platform/runtime/concurrent.h"
#include "tamber-query/planner.h"
#include "tamber/commit/commit.h"
#include "tamber/dataset/fragment.h"
#include "tamber/read/blobs.h"
#include "tamber/read/scanner.h"

namespace tamber {
namespace {

// Deletes all rows: drops the fragments without reading them.
Result<RowsToDelete::Deleted> delete_all(const Dataset& dataset) {
  auto fragments = dataset.fragments();
  auto deleted = TRY(FileFragment::deletions_of(fragments));
  RowsToDelete::Deleted all;
  all.num_rows = TRY(dataset.count_rows());
  for (size_t i = 0; i < fragments.size(); ++i) {
    all.emptied.push_back(fragments[i].id());
    // The bitmap holds the rows deleted earlier, not those deleted now, and goes in with `true`;
    // remove_from() passes the newly deleted offsets without that flag.
    all.rows.insert(static_cast<uint32_t>(fragments[i].id()),
                    {deleted[i] ? deleted[i]->rows() : RoaringBitmap(), true});
  }
  return all;
}

// Column 0 is the row address because delete_rows() requests no named columns and turns on
// with_row_address.
Result<RowsToDelete::Deleted> delete_found(const Scanner& scanner, NewFiles& files) {
  RowsToDelete found;
  auto stream = TRY(scanner.stream());
  while (auto batch = TRY(stream->next())) found.add(batch->column<uint64_t>(0));
  return found.remove_from(scanner.dataset, files);
}

}  // namespace

void RowsToDelete::add(std::span<const uint64_t> addresses) {
  for (uint64_t address : addresses) {
    // Only the last group is compared, so a fragment's rows must arrive together, though they may
    // span several calls. Fragments 3, 3, 5 give two groups; 3, 5, 3 would give three, with 3
    // handled twice.
    if (fragments_.empty() || fragments_.back().first != fragment_of(address))
      fragments_.push_back({fragment_of(address), {}});
    fragments_.back().second.push_back(offset_of(address));
  }
}

Result<RowsToDelete::Deleted> RowsToDelete::remove_from(const Dataset& dataset, NewFiles& files) const {
  using Left = std::optional<Fragment>;
  // Result i belongs to fragments_[i], which the loop below relies on; an empty result marks a
  // fragment with no rows left.
  auto remaining_fragments =
      TRY(load_all(fragments_.size(), dataset.store()->traits().at_once, [&](size_t i) -> Result<Left> {
        Left fragment = TRY(dataset.fragment(fragments_[i].first)->delete_rows(fragments_[i].second));
        if (fragment) files.add_deletions(*fragment);
        return fragment;
      }));
  Deleted deleted;
  for (size_t i = 0; i < remaining_fragments.size(); ++i) {
    const auto& [fragment, offsets] = fragments_[i];
    // Counts offsets as listed, so a repeated address would count twice here but once in the
    // bitmap.
    deleted.num_rows += offsets.size();
    deleted.rows.insert(fragment, {RoaringBitmap(offsets)});
    if (remaining_fragments[i])
      deleted.left.push_back(*std::move(remaining_fragments[i]));
    else
      deleted.emptied.push_back(fragment);
  }
  return deleted;
}

Result<Dataset> delete_rows(const Dataset& dataset, std::string_view condition, uint64_t* num_rows) {
  Scanner scanner{TRY(describe_blobs(dataset)), std::vector<std::string>()};
  scanner.with_row_address = true;
  scanner.filter = TRY(Planner(scanner.dataset.schema()->to_arrow()).parse_filter(condition, TrailingText::Refuse));
  NewFiles files(dataset.place());
  auto deleted = TRY(TRY(scanner.selects_all()) ? delete_all(dataset) : delete_found(scanner, files));
  // Set before the commit, so the caller sees the count even if the commit then fails.
  if (num_rows) *num_rows = deleted.num_rows;
  op::Delete deletion{std::move(deleted.left), std::move(deleted.emptied), std::string(condition)};
  return files.keep_if_committed(
      commit(dataset, {dataset.version(), std::move(deletion)}, {.affected_rows = std::move(deleted.rows)}));
}

}  // namespace tamber
