/*
 * Takes an operation prepared on an older version and edits it in place to fit the newest one. The
 * state that others left is read from `newest`: deletion files tell which rows are gone by now,
 * and the uuids of index records tell whether an index is still the same. What can be united is
 * written to new files, whose records replace those in the operation. Where both sides can't be
 * kept, the result is kRetryableCommitConflict, which makes retry_write run the whole write again.
 */
#include "tamber/commit/rebase.h"

#include <fmt/format.h>
#include <fmt/ranges.h>

#include "platform/runtime/concurrent.h"
#include "tamber-table/reuse.h"
#include "tamber/dataset/fragment.h"

namespace tamber {
namespace {

// The fragment reuse index in an operation, or null.
IndexMetadata* reuse_index(Operation& operation) {
  // The pointer leads into the operation itself, so join_reuse_index can replace the record
  // through it.
  if (auto* rewrite = std::get_if<op::Rewrite>(&operation))
    return rewrite->frag_reuse_index ? &*rewrite->frag_reuse_index : nullptr;
  auto* creation = std::get_if<op::CreateIndex>(&operation);
  if (!creation) return nullptr;
  auto record = std::ranges::find(creation->new_indices, kFragmentReuseIndex, &IndexMetadata::name);
  return record == creation->new_indices.end() ? nullptr : &*record;
}

}  // namespace

// Works in two passes: the first collects this write's rows and looks for overlaps, the second
// writes files and edits the transaction. So a conflict over rows is found before anything has
// changed. The operation must be a Delete or an Update, as nothing else is handled below.
Result<> join_deletions(const Rebase& rebase, const RowIdTreeMap& affected_rows, const Dataset& newest,
                        Transaction& transaction) {
  std::vector<uint64_t> twice;  // rows that others deleted too
  std::vector<std::pair<FileFragment, std::vector<uint32_t>>> own;
  for (uint64_t id : rebase.deletions_to_join) {
    auto fragment = newest.fragment(id);
    const FragmentRows* rows = affected_rows.find(static_cast<uint32_t>(id));
    if (!fragment || !rows)
      return fail(kInternal, fmt::format("the rows that a write deleted in fragment {} are not known", id));
    RoaringBitmap mine = rows->rows;
    // An inverted entry lists the rows that are not affected. With 10 physical rows and {2, 5}
    // listed, `mine` becomes the other eight.
    if (rows->inverted) {
      mine = {};
      mine.insert_range(0, TRY(fragment->physical_rows()));
      mine -= rows->rows;
    }
    if (auto theirs = TRY(fragment->deletions())) {
      RoaringBitmap both = mine;
      both &= theirs->rows();
      both.for_each(0, uint64_t(1) << 32, [&](uint32_t offset) {
        // Five addresses are enough for the message; one is enough for the conflict.
        if (twice.size() < 5) twice.push_back(row_address(static_cast<uint32_t>(id), offset));
      });
    }
    own.emplace_back(std::move(*fragment), mine.to_vector());
  }
  if (!twice.empty())
    return fail(kRetryableCommitConflict, std::to_string(newest.version()),
                fmt::format("This {} transaction was preempted by concurrent transaction {} (both modified rows at "
                            "addresses {}). Please retry",
                            transaction.uuid, newest.version(), twice));

  auto* deletion = std::get_if<op::Delete>(&transaction.operation);
  auto* update = std::get_if<op::Update>(&transaction.operation);
  auto& updated = deletion ? deletion->updated_fragments : update->updated_fragments;
  auto& removed = deletion ? deletion->deleted_fragment_ids : update->removed_fragment_ids;
  for (auto& [fragment, offsets] : own) {
    auto joined = TRY(fragment.delete_rows(offsets));
    auto record = std::ranges::find(updated, fragment.id(), &Fragment::id);
    // No fragment comes back when the deletions of both sides leave no row. If others deleted
    // offsets 0 to 5 of ten and this write 6 to 9, the id moves from the updated fragments to the
    // removed ones.
    if (!joined) {
      if (record != updated.end()) updated.erase(record);
      removed.push_back(fragment.id());
    } else if (record != updated.end()) {
      record->deletion_file = joined->deletion_file;  // the write may have given it new columns, too
    } else {
      updated.push_back(std::move(*joined));
    }
  }
  return {};
}

Result<bool> carry_deletions(op::Rewrite& rewrite, const Compaction& moved, const Dataset& newest) {
  RowIdTreeMap gone, written;
  std::vector<std::pair<uint32_t, std::shared_ptr<const DeletionVector>>> changed;
  for (auto& group : rewrite.groups)
    for (const Fragment& old : group.old_fragments) {
      // The old fragments are recorded as the compaction read them. A fragment with the same
      // deletion file needs no work; one that is missing counts as deleted with all its rows.
      auto now = newest.fragment(old.id);
      if (!now)
        gone.insert_fragment(static_cast<uint32_t>(old.id));
      else if (now->record().deletion_file != old.deletion_file)
        changed.emplace_back(static_cast<uint32_t>(old.id), TRY(now->deletions()));
    }
  if (gone.empty() && changed.empty()) return false;

  for (auto& fragment : moved.written) written.insert_fragment(fragment.id);
  RowMoves moves({moved}, std::make_shared<const RowIdTreeMap>(std::move(written)));
  std::map<uint32_t, std::vector<uint32_t>> deleted;  // by new fragment
  RowIdTreeMap lost = moves.now(gone);
  for (auto& [id, rows] : lost.fragments()) deleted[id] = rows.rows.to_vector();
  for (auto& [id, deletions] : changed) {
    // Null if the fragment has no deletions now, although it had some when it was read. Then
    // has_copied below decides whether the copy is still complete.
    if (deletions)
      deletions->rows().for_each(0, uint64_t(1) << 32, [&](uint32_t offset) {
        uint64_t row = moves.now(row_address(id, offset));
        // Rows that were already deleted when the compaction read them were not copied, so they
        // have no new address. If offset 1 was deleted before and 4 since, only 4 is carried over.
        if (row != kNoRow) deleted[fragment_of(row)].push_back(offset_of(row));
      });
    if (!TRY(has_copied(moved, *newest.fragment(id))))
      return fail(kRetryableCommitConflict, std::to_string(newest.version()),
                  fmt::format("Fragment {} has other rows than when it was compacted. Please retry.", id));
  }
  for (auto& group : rewrite.groups) {
    // The newest version no longer has these fragments, so the operation can't replace them. Their
    // copied rows are already in `deleted`, through `lost`.
    std::erase_if(group.old_fragments,
                  [&](const Fragment& old) { return gone.find(static_cast<uint32_t>(old.id)) != nullptr; });
    if (group.old_fragments.empty()) continue;
    auto remaining_fragments = TRY(load_all(group.new_fragments.size(), newest.store()->traits().at_once,
                                            [&](size_t i) -> Result<std::optional<Fragment>> {
                                              const Fragment& new_fragment = group.new_fragments[i];
                                              auto rows = deleted.find(static_cast<uint32_t>(new_fragment.id));
                                              if (rows == deleted.end()) return new_fragment;
                                              return FileFragment(newest, new_fragment).delete_rows(rows->second);
                                            }));
    // Cleared only now, because the calls above read their fragments from this list.
    group.new_fragments.clear();
    for (auto& fragment : remaining_fragments)
      if (fragment) group.new_fragments.push_back(*std::move(fragment));
  }
  // Groups that the loop skipped still list their new fragments, and go here as a whole.
  std::erase_if(rewrite.groups, [](auto& group) { return group.old_fragments.empty(); });
  if (rewrite.groups.empty())
    return fail(kRetryableCommitConflict, std::to_string(newest.version()),
                "All fragments that were compacted are gone. Please retry.");
  return true;
}

// Comparing counts is enough, since copied rows that aren't deleted now are a subset of the
// fragment's present rows. If 8 of 10 rows were copied and one of them was deleted since, 7 equals
// 7. If a restored version has all 10 again, 8 differs from 10.
Result<bool> has_copied(const Compaction& moved, const FileFragment& fragment) {
  const FragmentRows* copied = moved.kept.find(static_cast<uint32_t>(fragment.id()));
  RoaringBitmap rows = copied ? copied->rows : RoaringBitmap();
  if (auto deletions = TRY(fragment.deletions())) rows -= deletions->rows();
  return rows.size() == TRY(fragment.count_rows());
}

Result<> check_indexes_remain(const IndexList& read, const Dataset& newest, const Operation& operation) {
  auto* change = std::get_if<op::CreateIndex>(&operation);
  if (!change || change->new_indices.empty()) return {};
  auto contains = [](const std::vector<IndexMetadata>& indices, const IndexMetadata& index) {
    return std::ranges::count(indices, index.uuid, &IndexMetadata::uuid) > 0;
  };
  for (const IndexMetadata& index : *read) {
    bool continued = contains(change->removed_indices, index) || contains(change->new_indices, index);
    // Compared by uuid, so an index rebuilt under the same name counts as replaced. The reuse
    // index is exempt because join_reuse_index can merge it.
    if (continued && index.name != kFragmentReuseIndex && !contains(*newest.indices(), index))
      return fail(kRetryableCommitConflict, std::to_string(newest.version()),
                  fmt::format("The index {} was dropped or replaced meanwhile. Please retry.", index.name));
  }
  return {};
}

Result<> join_reuse_index(const IndexList& read, const Dataset& newest, Operation& operation) {
  IndexMetadata* ours = reuse_index(operation);
  if (!ours) return {};
  auto record_of = [](const IndexList& indices) -> const IndexMetadata* {
    auto record = std::ranges::find(*indices, kFragmentReuseIndex, &IndexMetadata::name);
    return record == indices->end() ? nullptr : &*record;
  };
  const IndexMetadata *before = record_of(read), *theirs = record_of(newest.indices());
  // Nothing to merge if others left the record as it was: the same uuid as before, or none both
  // times. If they added, replaced or removed it, the merge goes on, and a missing record counts
  // as empty.
  if (before ? theirs && theirs->uuid == before->uuid : !theirs) return {};
  auto content = [&](const IndexMetadata* record) -> Result<PendingCompactions> {
    if (!record) return PendingCompactions();
    return read_pending(*newest.store(), newest.base(), *record);
  };
  // The state before is passed along so that the changes of both sides can be told from what they
  // started with.
  PendingCompactions joined = merge_pending(TRY(content(before)), TRY(content(ours)), TRY(content(theirs)));
  *ours = TRY(
      write_pending(*newest.store(), newest.base(), joined, written_fragments(joined), ours->dataset_version, ours));
  return {};
}

}  // namespace tamber
