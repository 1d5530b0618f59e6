#include "tamber/commit/next_version.h"

#include <fmt/ranges.h>

#include <unordered_set>

#include "platform/base/log.h"
#include "tamber-core/row_id_sequence.h"
#include "tamber/commit/dictionaries.h"

namespace tamber {
namespace {

// Builds one version.
struct Builder {
  const Transaction& transaction;
  const Manifest* current;  // null for a new table
  std::vector<IndexMetadata> indices;
  SchemaPtr schema = {};
  std::vector<Fragment> fragments = {};
  uint64_t next_fragment_id = 0;
  std::optional<uint64_t> next_row_id = {};  // only for tables with stable row ids

  Result<> add_new(const std::vector<Fragment>& added) {
    for (const Fragment& record : added) {
      Fragment& fragment = fragments.emplace_back(record);
      if (fragment.id == 0) fragment.id = next_fragment_id++;
      if (!next_row_id) continue;
      if (!fragment.physical_rows) return fail(kInternal, "Fragment does not have physical rows");
      uint64_t first = std::exchange(*next_row_id, *next_row_id + *fragment.physical_rows);
      fragment.row_id_meta = write_row_ids(RowIdSequence(first, *next_row_id));
    }
    return {};
  }

  void keep_relevant_indices() { retain_relevant_indices(indices, *schema, fragments); }

  Result<> apply(const op::Append& append) {
    fragments.reserve(current->fragments->size() + append.fragments.size());
    fragments = *current->fragments;
    return add_new(append.fragments);
  }

  Result<> apply(const op::Delete& deletion) {
    std::unordered_set<uint64_t> gone(deletion.deleted_fragment_ids.begin(), deletion.deleted_fragment_ids.end());
    replace_fragments(gone, deletion.updated_fragments);
    keep_relevant_indices();
    return {};
  }

  Result<> apply(const op::Overwrite& overwrite) {
    indices.clear();
    return add_new(overwrite.fragments);
  }

  Result<> apply(const op::CreateIndex& creation) {
    fragments = *current->fragments;
    std::erase_if(indices, [&](const IndexMetadata& index) {
      return std::ranges::count(creation.new_indices, index.name, &IndexMetadata::name) ||
             std::ranges::count(creation.removed_indices, index.uuid, &IndexMetadata::uuid);
    });
    indices.insert(indices.end(), creation.new_indices.begin(), creation.new_indices.end());
    return {};
  }

  Result<> apply(const op::Rewrite& rewrite) {
    fragments = *current->fragments;
    auto groups = rewrite.groups;  // with the ids of new fragments, for the indexes
    for (auto& group : groups) {
      // Conflict detection covers concurrent writes, but the caller's plan may be older.
      std::unordered_set<uint64_t> old;
      for (auto& fragment : group.old_fragments) old.insert(fragment.id);
      size_t before = fragments.size();
      std::erase_if(fragments, [&](const Fragment& fragment) { return old.contains(fragment.id); });
      if (before - fragments.size() != old.size()) {
        for (auto& fragment : *current->fragments) old.erase(fragment.id);
        return fail(kCommitConflict, std::to_string(current->version),
                    fmt::format("dataset does not contain a fragment a rewrite operation wants to replace: id={}",
                                old.empty() ? 0 : *std::ranges::min_element(old)));
      }
      // No new row ids: compaction keeps those of the rows.
      for (auto& fragment : group.new_fragments)
        if (fragment.id == 0) fragment.id = next_fragment_id++;
      fragments.insert(fragments.end(), group.new_fragments.begin(), group.new_fragments.end());
    }
    if (next_row_id) {
      for (auto& index : indices)
        if (index.fragment_bitmap) index.fragment_bitmap = TRY(remap_fragments(*index.fragment_bitmap, groups));
    } else {
      TRY(replace_rewritten_indices(rewrite.rewritten_indices, groups));
    }
    if (rewrite.frag_reuse_index) {
      std::erase_if(indices, [&](const IndexMetadata& index) { return index.name == rewrite.frag_reuse_index->name; });
      indices.push_back(*rewrite.frag_reuse_index);
    }
    return {};
  }

  Result<> apply(const op::DataReplacement& replacement) {
    log_warning(log_target::kTransaction,
                "Building manifest with DataReplacement operation. This operation is not stable yet, please use with "
                "caution.");
    auto& replacements = replacement.replacements;
    for (auto& one : replacements)
      if (one.new_file.fields != replacements[0].new_file.fields) {
        std::string text = "All new data files must have the same fields, but found different fields:\n";
        for (size_t i = 0; i < replacements.size(); ++i)
          text += fmt::format("File {}: [{}]\n", i, fmt::join(replacements[i].new_file.fields, ", "));
        return fail(kInvalidInput, text);
      }
    fragments = *current->fragments;
    for (auto& [id, file] : replacements) {
      auto fragment = std::ranges::find(fragments, id, &Fragment::id);
      if (fragment == fragments.end())
        return fail(kInvalidInput, "Fragment being replaced not found in existing fragments");
      TRY(replace_file(*fragment, file));
      // The index has the old values.
      prune_modified_indices(indices, *schema, {file.fields.begin(), file.fields.end()}, {*fragment});
    }
    return {};
  }

  Result<> apply(const op::Merge& merge) {
    fragments = merge.fragments;
    keep_relevant_indices();
    return {};
  }

  Result<> apply(const op::Restore&) { return fail(kInternal, "a restored version is not built"); }

  Result<> apply(const op::ReserveFragments&) {
    fragments = *current->fragments;
    return {};
  }

  Result<> apply(const op::Update& update) {
    std::unordered_set<uint64_t> gone(update.removed_fragment_ids.begin(), update.removed_fragment_ids.end());
    replace_fragments(gone, update.updated_fragments);
    if (!update.fields_modified.empty())
      prune_modified_indices(indices, *schema, update.fields_modified, update.updated_fragments);
    TRY(add_new(update.new_fragments));
    keep_relevant_indices();
    return {};
  }

  Result<> apply(const op::Project&) {
    // Others may have added rows meanwhile, and values for them to the dictionaries.
    Schema projected = *schema;
    take_dictionaries(projected, *current->schema);
    schema = std::make_shared<const Schema>(std::move(projected));
    fragments = *current->fragments;
    drop_unread_files(fragments, *schema);
    keep_relevant_indices();
    return {};
  }

  Result<> apply(const op::UpdateConfig&) {
    fragments = *current->fragments;
    return {};
  }

  // Removes and updates fragments. The updated records may be from before others dropped columns, so files without any
  // column of the schema are left out: cleanup may have removed them.
  void replace_fragments(const std::unordered_set<uint64_t>& gone, std::vector<Fragment> updated) {
    drop_unread_files(updated, *schema);
    std::unordered_map<uint64_t, const Fragment*> records;
    for (auto& fragment : updated) records.emplace(fragment.id, &fragment);
    fragments.reserve(current->fragments->size());
    for (auto& fragment : *current->fragments) {
      if (gone.contains(fragment.id)) continue;
      auto record = records.find(fragment.id);
      fragments.push_back(record == records.end() ? fragment : *record->second);
    }
  }

  Result<> replace_rewritten_indices(const std::vector<op::Rewrite::Index>& rewritten,
                                     const std::vector<op::Rewrite::Group>& groups) {
    std::set<Uuid> seen;
    for (auto& [old_id, new_id] : rewritten) {
      if (!seen.insert(old_id).second)
        return fail(kInvalidInput, fmt::format("An invalid compaction plan must have been generated because multiple "
                                               "tasks modified the same index: {}",
                                               to_text(old_id)));
      // Others may have dropped or replaced the index meanwhile, or complete_indices() has corrected its record.
      auto changed = [&](std::string what) {
        return fail(kRetryableCommitConflict, std::to_string(current->version), std::move(what));
      };
      auto index = std::ranges::find(indices, old_id, &IndexMetadata::uuid);
      if (index == indices.end())
        return changed(fmt::format("Invalid compaction plan refers to index {} which does not exist", to_text(old_id)));
      if (!index->fragment_bitmap)
        return changed(fmt::format("Cannot rewrite index {} which did not store fragment bitmap", to_text(old_id)));
      auto fragments = remap_fragments(*index->fragment_bitmap, groups);
      if (!fragments) return changed(fragments.error().message());
      index->fragment_bitmap = *std::move(fragments);
      index->uuid = new_id;
    }
    return {};
  }

  static Result<> replace_file(Fragment& fragment, const DataFile& file) {
    bool changed = false;
    for (auto& old : fragment.files)
      if (old.fields == file.fields && old.version == file.version && old.path != file.path) {
        old.path = file.path;
        old.size = file.size;
        changed = true;
      }
    bool stored = std::ranges::any_of(fragment.files, [&](const DataFile& old) {
      return std::ranges::any_of(old.fields, [&](int32_t id) { return std::ranges::count(file.fields, id) > 0; });
    });
    if (!stored) {
      fragment.files.push_back(file);
      changed = true;
    }
    if (changed) return {};
    return fail(kInvalidInput,
                "Expected to modify the fragment but no changes were made. This means the new data files does not "
                "align with any exiting datafiles. Please check if the schema of the new data files matches the schema "
                "of the old data files including the file major and minor versions");
  }
};

bool needs_current(const Operation& operation) {
  return !std::holds_alternative<op::Overwrite>(operation) && !std::holds_alternative<op::Merge>(operation);
}

SchemaPtr new_schema(const Operation& operation) {
  if (auto* overwrite = std::get_if<op::Overwrite>(&operation)) return overwrite->schema;
  if (auto* merge = std::get_if<op::Merge>(&operation)) return merge->schema;
  if (auto* project = std::get_if<op::Project>(&operation)) return project->schema;
  return nullptr;
}

uint64_t first_new_id(const Manifest& manifest) {
  auto largest = manifest.largest_fragment_id();
  return largest ? *largest + 1 : 0;
}

// The format of a new table: that of its files, if there are any.
Result<FileVersion> first_format(const std::vector<Fragment>& fragments, std::optional<FileVersion> wanted) {
  auto inferred_version = TRY(infer_file_version(fragments));
  if (inferred_version && wanted && *inferred_version != resolve(*wanted))
    return fail(kInvalidInput,
                fmt::format("User requested data storage version ({}) does not match version in data files ({})",
                            to_text(*wanted), to_text(*inferred_version)));
  return inferred_version ? *inferred_version : resolve(wanted.value_or(FileVersion::V2_0));
}

void change_config(Manifest& manifest, const op::UpdateConfig& update) {
  if (update.deletes)
    for (auto& key : *update.deletes) manifest.config.erase(key);
  if (update.upserts)
    for (auto& [key, value] : *update.upserts) manifest.config[key] = value;
}

SchemaPtr with_metadata(SchemaPtr schema, const op::UpdateConfig& update) {
  if (!update.schema_metadata && !update.field_metadata) return schema;
  Schema changed = *schema;
  if (update.schema_metadata) changed.metadata = *update.schema_metadata;
  if (update.field_metadata)
    for (auto& [id, metadata] : *update.field_metadata)
      if (Field* field = changed.field(static_cast<int32_t>(id))) field->metadata = metadata;
  return std::make_shared<const Schema>(std::move(changed));
}

}  // namespace

Result<NextVersion> next_version(const Transaction& transaction, const Manifest* current,
                                 std::vector<IndexMetadata> indices, const VersionOptions& options) {
  const Operation& operation = transaction.operation;
  bool had_row_ids = current && current->has_stable_row_ids();
  if (current && options.stable_row_ids && !had_row_ids)
    return fail(kNotSupported, "Cannot enable stable row ids on existing dataset");
  SchemaPtr schema = new_schema(operation);
  if (!current && !schema) return fail(kInternal, "Cannot create a new dataset without a schema");
  if (!current && needs_current(operation))
    return fail(kInternal, fmt::format("No current manifest was provided while building manifest for operation {}",
                                       name_of(operation)));

  Builder builder{transaction, current, std::move(indices)};
  builder.schema = schema ? schema : current->schema;
  if (current && !std::holds_alternative<op::Overwrite>(operation)) builder.next_fragment_id = first_new_id(*current);
  if (had_row_ids || options.stable_row_ids)
    builder.next_row_id = options.first_row_id.value_or(current ? current->next_row_id : 0);
  TRY(std::visit([&](auto& change) { return builder.apply(change); }, operation));
  if (!std::ranges::is_sorted(builder.fragments, {}, &Fragment::id))
    std::ranges::stable_sort(builder.fragments, {}, &Fragment::id);

  Manifest next;
  if (current) {
    next.version = current->version + 1;
    next.data_format = current->data_format;
    if (options.storage_version && std::holds_alternative<op::Overwrite>(operation))
      next.data_format = DataStorageFormat::of(*options.storage_version);
    next.config = current->config;
    next.blob_dataset_version = current->blob_dataset_version;
    next.max_fragment_id = current->max_fragment_id;
  } else {
    next.version = 1;
    next.data_format = DataStorageFormat::of(TRY(first_format(builder.fragments, options.storage_version)));
  }
  if (options.blob_version) next.blob_dataset_version = options.blob_version;
  next.tag = transaction.tag;
  if (auto* overwrite = std::get_if<op::Overwrite>(&operation); overwrite && overwrite->config_upserts)
    for (auto& [key, value] : *overwrite->config_upserts) next.config[key] = value;
  if (auto* update = std::get_if<op::UpdateConfig>(&operation)) {
    change_config(next, *update);
    builder.schema = with_metadata(builder.schema, *update);
  }
  uint64_t max_id = next.max_fragment_id;
  if (!builder.fragments.empty()) max_id = std::max(max_id, builder.fragments.back().id);
  if (auto* reserve = std::get_if<op::ReserveFragments>(&operation)) max_id += reserve->num_fragments;
  // With max_fragment_id 0 it is unknown whether there ever was a fragment 0.
  if (max_id == 0 && builder.fragments.empty() && current && !current->fragments->empty()) max_id = 1;
  if (max_id > std::numeric_limits<uint32_t>::max()) return fail(kInternal, "the table has used up its fragment ids");
  next.max_fragment_id = static_cast<uint32_t>(max_id);
  next.next_row_id = builder.next_row_id.value_or(current ? current->next_row_id : 0);
  next.schema = std::move(builder.schema);
  next.fragments = std::make_shared<const std::vector<Fragment>>(std::move(builder.fragments));
  TRY(next.update_flags(builder.next_row_id.has_value()));
  return NextVersion{std::move(next), std::move(builder.indices)};
}

Result<RoaringBitmap> remap_fragments(const RoaringBitmap& covered, const std::vector<op::Rewrite::Group>& groups) {
  RoaringBitmap result = covered;
  for (auto& group : groups) {
    auto inside = std::ranges::count_if(group.old_fragments, [&](const Fragment& fragment) {
      return covered.contains(static_cast<uint32_t>(fragment.id));
    });
    if (inside == 0) continue;
    if (static_cast<size_t>(inside) != group.old_fragments.size())
      return fail(kInvalidInput,
                  "The compaction plan included a rewrite group that was a split of indexed and non-indexed data");
    for (auto& fragment : group.old_fragments) result.remove(static_cast<uint32_t>(fragment.id));
    for (auto& fragment : group.new_fragments) result.insert(static_cast<uint32_t>(fragment.id));
  }
  return result;
}

void drop_unread_files(std::vector<Fragment>& fragments, const Schema& schema) {
  auto ids = schema.field_ids();
  std::unordered_set<int32_t> read(ids.begin(), ids.end());
  for (Fragment& fragment : fragments)
    std::erase_if(fragment.files, [&](const DataFile& file) {
      return std::ranges::none_of(file.fields, [&](int32_t id) { return read.contains(id); });
    });
}

bool covers_any(const IndexMetadata& index, const Schema& schema, const std::vector<uint32_t>& fields) {
  return std::ranges::any_of(fields, [&](uint32_t id) {
    auto path = schema.path_to(static_cast<int32_t>(id));
    // Data files list packed structs without their members.
    return std::ranges::any_of(index.fields, [&](int32_t indexed) {
      return std::ranges::count(path, indexed, &Field::id) > 0 || (!path.empty() && path.back()->find(indexed));
    });
  });
}

void prune_modified_indices(std::vector<IndexMetadata>& indices, const Schema& schema,
                            const std::vector<uint32_t>& fields_modified,
                            const std::vector<Fragment>& updated_fragments) {
  for (auto& index : indices)
    if (index.fragment_bitmap && covers_any(index, schema, fields_modified))
      for (auto& fragment : updated_fragments) index.fragment_bitmap->remove(static_cast<uint32_t>(fragment.id));
}

}  // namespace tamber
