/*
 * Records which rows compactions kept and which fragments they wrote, so that indexes on the old
 * fragments can still be used. pending_group() describes one rewrite; write_pending() stores the
 * collected groups as the details of an index record, and read_pending() gets them back. From
 * these, compactions() derives the moves of rows, and remap_fragment_bitmaps() brings the coverage
 * of the other indexes up to date. merge_pending() joins the records of two concurrent changes.
 * Versions are applied in their stored order, since a later one may compact what an earlier one
 * wrote.
 */
#include "tamber-table/reuse.h"

#include <fmt/format.h>

#include <set>

#include "platform/base/log.h"
#include "tamber-core/protobuf.h"
#include "tamber-table/paths.h"

namespace tamber {
namespace {

using Details = table::FragmentReuseIndexDetails;

constexpr std::string_view kMessage = "tamber.table.FragmentReuseIndexDetails";
// Inline content is part of the index metadata, which is loaded with the manifest, so larger
// details go to a file of their own.
constexpr size_t kMaxInline = 204'800;

template <class Integer>
Result<Integer> take(std::span<const uint8_t>& bytes) {
  Integer value;
  // Copied rather than cast, as the bytes may start at any address. `bytes` moves on past the
  // value, which read_rows() relies on.
  std::memcpy(&value, TRY(take_first(bytes, sizeof value)).data(), sizeof value);
  return value;
}

// Parses the old addresses: the number of fragments, then for each its id and a bitmap of offsets.
Result<RowIdTreeMap> read_rows(std::string_view text) {
  std::span bytes(reinterpret_cast<const uint8_t*>(text.data()), text.size());
  RowIdTreeMap rows;
  for (auto left = TRY(take<uint64_t>(bytes)); left > 0; --left) {
    auto fragment = TRY(take<uint32_t>(bytes));
    // No length is stored before a bitmap, so reading it must itself move `bytes` on to the next
    // fragment's id.
    rows.insert(fragment, {TRY(RoaringBitmap::read(bytes)), false});
  }
  return rows;
}

// The counterpart of read_rows(): the 64-bit count and the 32-bit ids must keep the widths that it
// takes.
std::string write_rows(const RowIdTreeMap& rows) {
  MutableBuffer bytes;
  bytes.append_value<uint64_t>(rows.fragments().size());
  for (auto& [fragment, kept] : rows.fragments()) {
    bytes.append_value<uint32_t>(fragment);
    kept.rows.serialize(bytes);
  }
  return {reinterpret_cast<const char*>(bytes.data()), bytes.size()};
}

// Replaces old fragments by new ones where an index covers the whole group. With a group of 1 and
// 2 that became 7, {1, 2, 5} turns into {5, 7}, but {1, 5} into {5}: fragment 7 has rows of 2,
// which the index lacks.
RoaringBitmap fragments_now(RoaringBitmap fragments, const PendingCompactions& pending) {
  for (auto& version : pending.versions())
    for (auto& group : version.groups()) {
      int num_contained = 0;
      for (auto& old : group.old_fragments()) {
        num_contained += fragments.contains(static_cast<uint32_t>(old.id()));
        fragments.remove(static_cast<uint32_t>(old.id()));
      }
      // The first condition also covers a group without old fragments, where 0 < 0 would let the
      // new ones in.
      if (num_contained == 0 || num_contained < group.old_fragments_size()) continue;
      for (auto& fragment : group.new_fragments()) fragments.insert(static_cast<uint32_t>(fragment.id()));
    }
  return fragments;
}

}  // namespace

Result<PendingCompactions> read_pending(const ObjectStore& store, const StorePath& base, const IndexMetadata& record) {
  if (!record.details || !record.details->type_url.ends_with("FragmentReuseIndexDetails"))
    return fail(kIndexError, "Index details is not for the fragment reuse index");
  const std::string& url = record.details->type_url;
  // Without a slash, rfind() gives npos, and npos + 1 wraps to 0: the whole text is compared and
  // could match. Hence the separate check for the slash.
  if (url.substr(url.rfind('/') + 1) != kMessage || !url.contains('/'))
    return fail(kIo, fmt::format("expected type URL: \"/{}\" (got: \"{}\")", kMessage, url));
  auto details = TRY(decode<Details>(record.details->value));
  if (details.has_inline_content()) return std::move(*details.mutable_inline_content());
  if (!details.has_external_file()) return fail(kIndexError, "Index details content is not found");
  const table::ExternalFile& file = details.external_file();
  StorePath path = index_path(base, record.uuid).child(file.path());
  Buffer bytes = TRY(store.read(path));
  // Adding offset and size could wrap around. The subtraction cannot, as the first comparison has
  // already ruled out an offset beyond the end.
  if (file.offset() > bytes.size() || file.size() > bytes.size() - file.offset())
    return fail(kCorruptFile, path.text(), "it is shorter than its index says");
  return decode<PendingCompactions>(bytes.bytes().subspan(file.offset(), file.size()));
}

// `before` only hands on its index version. The record gets a new UUID and thus a folder of its
// own, so files of earlier records are not overwritten.
Result<IndexMetadata> write_pending(const ObjectStore& store, const StorePath& base, const PendingCompactions& pending,
                                    RoaringBitmap covered, uint64_t dataset_version, const IndexMetadata* before) {
  IndexMetadata record{.uuid = make_uuid(),
                       .name = std::string(kFragmentReuseIndex),
                       .dataset_version = dataset_version,
                       .fragment_bitmap = std::move(covered),
                       .index_version = before ? before->index_version : 0};
  Details details;
  MutableBuffer bytes;
  TRY(encode(pending, bytes));
  if (bytes.size() <= kMaxInline) {
    *details.mutable_inline_content() = pending;
  } else {
    details.mutable_external_file()->set_path("details.binpb");
    // The size must be taken before `bytes` is moved from below. The offset stays 0, as the file
    // holds nothing else. If storing fails, no record is returned that would name the file.
    details.mutable_external_file()->set_size(bytes.size());
    TRY(store.put(index_path(base, record.uuid).child("details.binpb"), std::move(bytes).freeze()));
  }
  // read_pending() insists on the slash before the name.
  record.details = IndexDetails{fmt::format("/{}", kMessage), details.SerializeAsString()};
  return record;
}

Details::Group pending_group(const RowIdTreeMap& kept, const std::vector<Fragment>& old_fragments,
                             const std::vector<Fragment>& new_fragments) {
  Details::Group group;
  group.set_changed_row_addrs(write_rows(kept));
  auto describe = [](const std::vector<Fragment>& fragments, auto& into) {
    for (const Fragment& fragment : fragments) {
      auto& digest = *into.Add();
      digest.set_id(fragment.id);
      // New fragments need their physical_rows: an unknown number is recorded as 0, and
      // compactions() fails if the sum differs from the rows kept.
      digest.set_physical_rows(fragment.physical_rows.value_or(0));
      digest.set_num_deleted_rows(fragment.deletion_file ? fragment.deletion_file->num_deleted_rows.value_or(0) : 0);
    }
  };
  describe(old_fragments, *group.mutable_old_fragments());
  describe(new_fragments, *group.mutable_new_fragments());
  return group;
}

// Gives the moves version by version, to be applied in this order.
Result<std::vector<Compaction>> compactions(const PendingCompactions& pending) {
  std::vector<Compaction> result;
  for (auto& version : pending.versions()) {
    std::vector<Compaction> groups;
    for (auto& group : version.groups()) {
      Compaction& compaction = groups.emplace_back(TRY(read_rows(group.changed_row_addrs())));
      uint64_t kept_rows = 0, written_rows = 0;
      for (auto& [fragment, rows] : compaction.kept.fragments()) kept_rows += rows.rows.size();
      for (auto& fragment : group.new_fragments()) {
        compaction.written.push_back(
            {static_cast<uint32_t>(fragment.id()), static_cast<uint32_t>(fragment.physical_rows())});
        written_rows += fragment.physical_rows();
      }
      if (kept_rows != written_rows)
        return fail(kIndexError,
                    fmt::format("a compaction is recorded to have made {} rows of {}", written_rows, kept_rows));
      // With no rows kept there is nothing to remap, and `first` below needs at least one fragment
      // in each group.
      if (kept_rows == 0) groups.pop_back();
    }
    // Merge adjacent groups: remapping rows is faster with fewer groups.
    auto first = [](const Compaction& one) { return one.kept.fragments().begin()->first; };
    std::ranges::sort(groups, {}, first);
    for (size_t i = 0; i < groups.size(); ++i) {
      // Each version starts an entry of its own, as it may move rows that the previous one wrote.
      // Within a version, groups merge only if their old fragments do not interleave: {1, 2} to 10
      // and {5} to 11 become {1, 2, 5} to 10, 11, but {1, 5} and {3} stay apart. So the written
      // fragments remain in the order of the kept rows.
      if (i == 0 || result.back().kept.fragments().rbegin()->first >= first(groups[i])) {
        result.push_back(std::move(groups[i]));
        continue;
      }
      result.back().kept |= groups[i].kept;
      std::ranges::copy(groups[i].written, std::back_inserter(result.back().written));
    }
  }
  return result;
}

// Includes fragments that a later version has compacted again.
RoaringBitmap written_fragments(const PendingCompactions& pending) {
  RoaringBitmap fragments;
  for (auto& version : pending.versions())
    for (auto& group : version.groups())
      for (auto& fragment : group.new_fragments()) fragments.insert(static_cast<uint32_t>(fragment.id()));
  return fragments;
}

void remap_fragment_bitmaps(const ObjectStore& store, const StorePath& base, std::vector<IndexMetadata>& indices) {
  auto record = std::ranges::find(indices, kFragmentReuseIndex, &IndexMetadata::name);
  if (record == indices.end()) return;
  auto pending = read_pending(store, base, *record);
  if (!pending) {
    // Not an error for the caller: the bitmaps stay as they are and go on naming the old
    // fragments.
    log_warning(log_target::kIndex, "Indexes may have lost their rows: {}", pending.error().display());
    return;
  }
  for (IndexMetadata& index : indices)
    if (index.fragment_bitmap && index.name != kFragmentReuseIndex)
      index.fragment_bitmap = fragments_now(*std::move(index.fragment_bitmap), *pending);
}

// Versions are told apart by their encoded bytes. If `before` has A and B, `ours` B and C, and
// `theirs` A, B and D, the result is B, D, C: A was dropped by us, and C is new. What they dropped
// stays out too, since only new versions are taken from `ours`.
PendingCompactions merge_pending(const PendingCompactions& before, const PendingCompactions& ours,
                                 const PendingCompactions& theirs) {
  auto texts = [](const PendingCompactions& pending) {
    std::set<std::string> texts;
    for (auto& version : pending.versions()) texts.insert(version.SerializeAsString());
    return texts;
  };
  std::set<std::string> texts_before = texts(before), our_texts = texts(ours);
  PendingCompactions joined;
  for (auto& version : theirs.versions())
    if (std::string text = version.SerializeAsString(); !texts_before.contains(text) || our_texts.contains(text))
      *joined.add_versions() = version;
  for (auto& version : ours.versions())
    if (!texts_before.contains(version.SerializeAsString())) *joined.add_versions() = version;
  return joined;
}

}  // namespace tamber
