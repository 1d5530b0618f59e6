#include "tamber/commit/conflict.h"

#include <fmt/format.h>

#include "tamber/commit/next_version.h"

namespace tamber {
namespace {

enum class Verdict { Fine, Retry, Conflict };

// What becomes of a write (its row) when another one was published since it read the table (that one's column). "Retry"
// runs the write again on the newest version, "conflict" makes it fail. Rows and columns are in the order of Operation.
//
// The cell is a letter, which test() executes:
//
//   .  both can stand
//   R  retry
//   N  conflict
//
//   Fragments. "Rows known" is Rebase::rows_known.
//   D  joins the deletions of both; retry if a fragment of both was removed or got other files, or rows aren't known
//   F  retry if both change the same fragment
//   E  like F, but with rows known, fragments that are compacted may have lost rows
//   G  retry if a fragment that is compacted got other files, or rows aren't known, or if a new column of another type
//      got the field id of a dropped one, which the new files have
//   L  retry if the new rows don't fit the new schema
//
//   Indexes
//   C  retry if an indexed column is gone
//   I  the new index gives up fragments whose values were rewritten; retry if it doesn't say which ones it covers
//   P  retry if both write the fragment reuse index
//   Q  retry if a compaction moved rows of the new index and didn't write the fragment reuse index, or if their values
//      were rewritten afterwards
//   S  Q for the compaction; conflict if the fragment reuse index was written, but not just replaced
//
//   Configuration and metadata
//   K  conflict if both change the same key of the configuration
//   U  like K; also conflict if the write changes metadata of the schema or of fields
//   V  like K; also conflict if both change the schema's metadata, or that of the same field
//   M  retry if metadata of the schema or of fields was changed: the new schema would put back the old
constexpr std::string_view kRules[] = {
    // App Del Ovw Idx Rwr Rep Mrg Rst Rsv Upd Prj Cfg
    "   .   .   N   .   .   .   L   N   .   .   .   .",  // Append
    "   .   D   N   .   F   F   R   N   .   D   .   .",  // Delete
    "   .   .   K   .   .   .   .   .   .   .   .   K",  // Overwrite
    "   .   .   N   P   Q   R   C   N   .   I   C   .",  // CreateIndex
    "   .   E   R   S   F   F   G   R   .   E   .   .",  // Rewrite
    "   .   .   N   N   N   N   .   N   .   .   .   .",  // DataReplacement
    "   R   R   N   .   R   R   R   N   .   R   N   M",  // Merge
    "   .   .   .   .   .   .   .   .   .   .   .   .",  // Restore
    "   .   .   .   .   .   .   .   .   .   .   .   .",  // ReserveFragments
    "   .   D   N   .   F   F   R   N   .   D   .   .",  // Update
    "   .   .   N   .   .   .   R   N   .   .   R   M",  // Project
    "   .   .   U   .   .   .   .   .   .   .   .   V",  // UpdateConfig
};
static_assert(std::size(kRules) == std::variant_size_v<Operation>);

char rule_for(const Operation& own, const Operation& published) {
  return kRules[own.index()][published.index() * 4 + 3];
}

bool overlaps(const Rebase& own, const Operation& other) {
  for (uint64_t id : touched_fragments(other))
    if (own.base.contains(id)) return true;
  return false;
}

const Metadata& upserts(const Operation& operation) {
  static const Metadata& none = *new Metadata;
  if (auto* overwrite = std::get_if<op::Overwrite>(&operation))
    return overwrite->config_upserts ? *overwrite->config_upserts : none;
  if (auto* update = std::get_if<op::UpdateConfig>(&operation)) return update->upserts ? *update->upserts : none;
  return none;
}

bool sets(const Operation& writer, const Operation& other) {
  for (auto& [key, value] : upserts(writer)) {
    if (upserts(other).contains(key)) return true;
    auto* update = std::get_if<op::UpdateConfig>(&other);
    if (update && update->deletes && std::ranges::count(*update->deletes, key)) return true;
  }
  return false;
}

// Two deletions of one key agree.
bool same_config(const Operation& left, const Operation& right) { return sets(left, right) || sets(right, left); }

bool is_reuse_index(const IndexMetadata& index) { return index.name == kFragmentReuseIndex; }

// Whether a compaction moved rows that a new index points at.
bool moved_under_index(const std::vector<op::Rewrite::Group>& groups, const std::vector<IndexMetadata>& indices) {
  for (auto& index : indices) {
    if (!index.fragment_bitmap) return true;
    for (auto& group : groups)
      for (auto& fragment : group.old_fragments)
        if (index.fragment_bitmap->contains(static_cast<uint32_t>(fragment.id))) return true;
  }
  return false;
}

// Whether a new index would speak for values that were rewritten after a compaction had moved the rows.
bool has_old_values(const Rebase& own) {
  return std::ranges::any_of(own.rewritten, [&](uint64_t id) { return own.moved.contains(id); });
}

Verdict test_deletions(Rebase& own, const Operation& other) {
  if (!overlaps(own, other)) return Verdict::Fine;
  if (!own.rows_known) return Verdict::Retry;
  auto* deletion = std::get_if<op::Delete>(&other);
  auto* update = std::get_if<op::Update>(&other);
  for (uint64_t id : deletion ? deletion->deleted_fragment_ids : update->removed_fragment_ids)
    if (own.base.contains(id)) return Verdict::Retry;
  for (auto& fragment : deletion ? deletion->updated_fragments : update->updated_fragments) {
    auto base = own.base.find(fragment.id);
    if (base == own.base.end()) continue;
    if (fragment.files != base->second.files) return Verdict::Retry;
    if (fragment.deletion_file != base->second.deletion_file) own.deletions_to_join.insert(fragment.id);
  }
  return Verdict::Fine;
}

// Whether the fragments that a compaction replaces have the same files as when it read them: then they lost rows at
// most.
bool have_same_files(const Rebase& own, const std::vector<Fragment>& changed) {
  return std::ranges::all_of(changed, [&](const Fragment& fragment) {
    auto base = own.base.find(fragment.id);
    return base == own.base.end() || fragment.files == base->second.files;
  });
}

// Whether rows written for one schema are right under another one, which has other columns.
bool fits(const op::Append& append, const Schema& written_for, const Schema& schema) {
  for (auto& fragment : append.fragments) {
    std::unordered_set<int32_t> stored;
    for (auto& file : fragment.files) stored.insert(file.fields.begin(), file.fields.end());
    // A column that changed its type has a new id: the values would be lost with the old one. And the id of a column
    // that was dropped may have gone to a new one, which would get values that were never meant for it.
    for (int32_t id : stored) {
      if (id < 0) continue;
      const Field *then = written_for.field(id), *now = schema.field(id);
      if (!then || !now || then->name != now->name || then->logical_type() != now->logical_type()) return false;
    }
    for (auto& field : schema.fields)
      if (!stored.contains(field.id) && !field.may_be_missing()) return false;
  }
  return true;
}

Verdict test(char rule, Rebase& own, const Operation& other) {
  auto retry_if = [](bool condition) { return condition ? Verdict::Retry : Verdict::Fine; };
  auto never_if = [](bool condition) { return condition ? Verdict::Conflict : Verdict::Fine; };
  Operation& operation = own.transaction.operation;
  switch (rule) {
    case '.': return Verdict::Fine;
    case 'R': return Verdict::Retry;
    case 'N': return Verdict::Conflict;

    // Both change rows of the same fragments.
    case 'D': return test_deletions(own, other);
    case 'F': return retry_if(overlaps(own, other));

    // Rows that a compaction moves may be deleted meanwhile, but not change where they are.
    case 'E': {
      if (!own.rows_known) return retry_if(overlaps(own, other));
      auto* deletion = std::get_if<op::Delete>(&other);
      return retry_if(!have_same_files(
          own, deletion ? deletion->updated_fragments : std::get<op::Update>(other).updated_fragments));
    }
    case 'G': {
      auto& merge = std::get<op::Merge>(other);
      if (!own.rows_known || !have_same_files(own, merge.fragments)) return Verdict::Retry;
      return retry_if(!std::ranges::all_of(std::get<op::Rewrite>(operation).groups, [&](auto& group) {
        return have_same_types(group.new_fragments, *own.schema, *merge.schema);
      }));
    }

    case 'L': return retry_if(!fits(std::get<op::Append>(operation), *own.schema, *std::get<op::Merge>(other).schema));

    // The indexed column is gone.
    case 'C': {
      auto* merge = std::get_if<op::Merge>(&other);
      const Schema& schema = merge ? *merge->schema : *std::get<op::Project>(other).schema;
      for (auto& index : std::get<op::CreateIndex>(operation).new_indices)
        for (int32_t id : index.fields)
          if (!schema.field(id)) return Verdict::Retry;
      return Verdict::Fine;
    }

    // Indexed values were rewritten in place: the new index does not know them, so it must not speak for them.
    case 'I': {
      auto& update = std::get<op::Update>(other);
      auto& indices = std::get<op::CreateIndex>(operation).new_indices;
      for (auto& index : indices)
        if (!index.fragment_bitmap && covers_any(index, *own.schema, update.fields_modified)) return Verdict::Retry;
      prune_modified_indices(indices, *own.schema, update.fields_modified, update.updated_fragments);
      if (std::ranges::any_of(indices, [&](auto& one) { return covers_any(one, *own.schema, update.fields_modified); }))
        for (auto& fragment : update.updated_fragments) own.rewritten.insert(fragment.id);
      return retry_if(has_old_values(own));
    }

    // The index that remembers what compactions moved has one writer at a time.
    case 'P': {
      auto& ours = std::get<op::CreateIndex>(operation).new_indices;
      auto& theirs = std::get<op::CreateIndex>(other).new_indices;
      return retry_if(std::ranges::any_of(ours, is_reuse_index) && std::ranges::any_of(theirs, is_reuse_index));
    }
    case 'Q': {
      auto& indices = std::get<op::CreateIndex>(operation).new_indices;
      auto& rewrite = std::get<op::Rewrite>(other);
      if (!rewrite.frag_reuse_index) return retry_if(moved_under_index(rewrite.groups, indices));
      // It says what became of the rows, and is joined with our own record of that kind.
      for (auto& group : rewrite.groups)
        for (auto& fragment : group.new_fragments) own.moved.insert(fragment.id);
      return retry_if(has_old_values(own));
    }
    case 'S': {
      auto& rewrite = std::get<op::Rewrite>(operation);
      auto& creation = std::get<op::CreateIndex>(other);
      if (std::ranges::any_of(creation.new_indices, is_reuse_index))
        return never_if(creation.new_indices.size() != 1 || creation.removed_indices.size() != 1);
      return retry_if(!rewrite.frag_reuse_index && moved_under_index(rewrite.groups, creation.new_indices));
    }

    // Settings of the table.
    case 'K': return never_if(same_config(operation, other));
    case 'U': {
      auto& update = std::get<op::UpdateConfig>(operation);
      return never_if(update.schema_metadata || update.field_metadata || same_config(operation, other));
    }
    case 'V': {
      auto& ours = std::get<op::UpdateConfig>(operation);
      auto& theirs = std::get<op::UpdateConfig>(other);
      if (ours.schema_metadata && theirs.schema_metadata) return Verdict::Conflict;
      if (ours.field_metadata && theirs.field_metadata)
        for (auto& [id, metadata] : *ours.field_metadata)
          if (theirs.field_metadata->contains(id)) return Verdict::Conflict;
      return never_if(same_config(operation, other));
    }
    // A new schema would put back the metadata that was changed.
    case 'M': {
      auto& update = std::get<op::UpdateConfig>(other);
      return retry_if(update.schema_metadata || update.field_metadata);
    }
  }
  return Verdict::Conflict;
}

}  // namespace

std::unordered_set<uint64_t> touched_fragments(const Operation& operation) {
  std::unordered_set<uint64_t> ids;
  auto add = [&](const std::vector<Fragment>& fragments) {
    for (auto& fragment : fragments) ids.insert(fragment.id);
  };
  if (auto* deletion = std::get_if<op::Delete>(&operation)) {
    add(deletion->updated_fragments);
    ids.insert(deletion->deleted_fragment_ids.begin(), deletion->deleted_fragment_ids.end());
  } else if (auto* update = std::get_if<op::Update>(&operation)) {
    add(update->updated_fragments);
    ids.insert(update->removed_fragment_ids.begin(), update->removed_fragment_ids.end());
  } else if (auto* rewrite = std::get_if<op::Rewrite>(&operation)) {
    for (auto& group : rewrite->groups) add(group.old_fragments);
  } else if (auto* replacement = std::get_if<op::DataReplacement>(&operation)) {
    for (auto& one : replacement->replacements) ids.insert(one.fragment_id);
  }
  return ids;
}

bool have_same_types(const std::vector<Fragment>& fragments, const Schema& written_for, const Schema& schema) {
  std::set<int32_t> stored;
  for (const Fragment& fragment : fragments)
    for (const DataFile& file : fragment.files) stored.insert(file.fields.begin(), file.fields.end());
  return std::ranges::all_of(stored, [&](int32_t id) {
    auto now = schema.path_to(id);
    // Also the lists and structs around it: files of version 2.1 name only the innermost fields.
    return now.empty() ||
           std::ranges::equal(written_for.path_to(id), now, {}, &Field::logical_type, &Field::logical_type);
  });
}

Rebase begin_rebase(Transaction transaction, const Manifest& read, bool rows_known) {
  Rebase rebase{std::move(transaction), read.schema, rows_known};
  auto touched = touched_fragments(rebase.transaction.operation);
  for (auto& fragment : *read.fragments)
    if (touched.contains(fragment.id)) rebase.base.emplace(fragment.id, fragment);
  return rebase;
}

Result<> check_conflict(Rebase& rebase, const Transaction& other, uint64_t version) {
  const Operation& own = rebase.transaction.operation;
  switch (test(rule_for(own, other.operation), rebase, other.operation)) {
    case Verdict::Fine: return {};
    case Verdict::Retry:
      return fail(kRetryableCommitConflict, std::to_string(version),
                  fmt::format("This {} transaction was preempted by concurrent transaction {} at version {}. Please "
                              "retry.",
                              name_of(own), name_of(other.operation), version));
    case Verdict::Conflict: break;
  }
  return fail(kCommitConflict, std::to_string(version),
              fmt::format("This {} transaction is incompatible with concurrent transaction {} at version {}.",
                          name_of(own), name_of(other.operation), version));
}

}  // namespace tamber
