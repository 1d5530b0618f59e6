#include "tamber/dataset/index.h"

#include <fmt/format.h>

#include <nlohmann/json.hpp>

#include "platform/base/log.h"
#include "tamber-table/paths.h"
#include "tamber-table/reuse.h"
#include "tamber/dataset/fragment.h"
#include "tamber/dataset/row_ids.h"

namespace tamber {
namespace {

using Json = nlohmann::json;

// The live (not deleted) rows of these fragments. Cached by version and index alone: all callers pass the fragments of
// this version that the index covers.
Result<RowSet> live_rows(const Dataset& dataset, const Uuid& uuid, const RoaringBitmap& fragments) {
  std::string key = fmt::format("{}/live/{}", dataset.cache_key(), to_text(uuid));
  return dataset.cache().get_or_load<RowIdTreeMap>(key, [&]() -> Result<RowIdTreeMap> {
    RowIdTreeMap live;
    std::vector<FileFragment> changed;
    fragments.for_each(0, uint64_t(1) << 32, [&](uint32_t id) {
      auto fragment = dataset.fragment(id);
      if (fragment->record().deletion_file)
        changed.push_back(*std::move(fragment));
      else
        live.insert_fragment(id);
    });
    auto deleted = TRY(FileFragment::deletions_of(changed));
    for (size_t i = 0; i < changed.size(); ++i)
      live.insert(static_cast<uint32_t>(changed[i].id()), {deleted[i]->rows(), true});
    return live;
  });
}

Result<RowSet> ids_of(const Dataset& dataset, const Uuid& uuid, const RowIdIndex& ids, const RowIdTreeMap& live) {
  std::string key = fmt::format("{}/live_ids/{}", dataset.cache_key(), to_text(uuid));
  return dataset.cache().get_or_load<RowIdTreeMap>(key, [&]() -> Result<RowIdTreeMap> { return ids.ids_of(live); });
}

// Rows that were moved by compactions without rewriting the indexes.
Result<std::shared_ptr<const RowMoves>> pending_moves(const Dataset& dataset) {
  auto record = std::ranges::find(*dataset.indices(), kFragmentReuseIndex, &IndexMetadata::name);
  if (record == dataset.indices()->end()) return std::make_shared<const RowMoves>(std::vector<Compaction>(), nullptr);
  return dataset.cache().get_or_load<RowMoves>("pending/" + to_text(record->uuid), [&]() -> Result<RowMoves> {
    return RowMoves(TRY(compactions(TRY(read_pending(*dataset.store(), dataset.base(), *record)))), nullptr);
  });
}

struct FoundKind {
  const IndexKind* kind;
};
size_t memory_size(const FoundKind& found) { return sizeof found; }

struct Said {};
size_t memory_size(const Said& said) { return sizeof said; }

const IndexKind* kind_named(std::string_view name) {
  auto found = std::ranges::find(index_kinds(), name, &IndexKind::name);
  return found == index_kinds().end() ? nullptr : &*found;
}

// Old writers didn't record the kind of an index. Determine it from the names of its files.
Result<FoundKind> kind_by_files(const Dataset& dataset, const IndexMetadata& record, const IndexFolder& folder) {
  auto files = TRY(folder.store->read_directory(folder.path));
  const Field* field = record.fields.empty() ? nullptr : dataset.schema()->field(record.fields[0]);
  bool lists = field && (field->type()->id == TypeId::List || field->type()->id == TypeId::LargeList);
  for (const IndexKind& kind : index_kinds())
    if ((lists || !kind.only_lists) && std::ranges::find_first_of(files, kind.files) != files.end())
      return FoundKind{&kind};
  return FoundKind{nullptr};
}

// Also for layouts newer than this library.
const IndexKind* recorded_kind(const Dataset& dataset, const IndexMetadata& record) {
  if (record.name == kFragmentReuseIndex || record.fields.empty()) return nullptr;  // the latter only if damaged
  if (record.details) {
    std::string_view type = record.details->type_url;
    type.remove_prefix(type.find_last_of('/') + 1);
    constexpr std::string_view kBegin = "tamber.table.", kEnd = "IndexDetails";
    if (!type.starts_with(kBegin) || !type.ends_with(kEnd)) return nullptr;
    type.remove_suffix(kEnd.size());
    return kind_named(type.substr(kBegin.size()));
  }
  IndexFolder folder = index_folder(dataset, record.uuid);
  auto found = folder.cache.get_or_load<FoundKind>("kind", [&] { return kind_by_files(dataset, record, folder); });
  if (found) return (*found)->kind;
  warn_once(dataset,
            fmt::format("The files of the index {} can't be listed: {}", record.name, found.error().display()));
  return nullptr;
}

}  // namespace

void warn_once(const Dataset& dataset, const std::string& text) {
  if (dataset.cache().get<Said>(text)) return;
  dataset.cache().put<Said>(text, std::make_shared<const Said>());
  log_warning(log_target::kIndex, "{}", text);
}

IndexFolder index_folder(const Dataset& dataset, const Uuid& uuid) {
  std::string name = to_text(uuid);
  return {dataset.store(), index_path(dataset.base(), uuid), dataset.cache().with_prefix(name)};
}

bool has_newer_layout(const Dataset& dataset, const IndexMetadata& record) {
  const IndexKind* kind = recorded_kind(dataset, record);
  return record.index_version > (kind ? kind->version : 0);
}

const IndexKind* kind_of(const Dataset& dataset, const IndexMetadata& record) {
  const IndexKind* kind = recorded_kind(dataset, record);
  if (!kind || record.index_version <= kind->version) return kind;
  warn_once(dataset, fmt::format("Index {} has version {}, which is not supported (<={}), ignoring it", record.name,
                                 record.index_version, kind->version));
  return nullptr;
}

RoaringBitmap fragment_ids(const Dataset& dataset) {
  std::vector<uint32_t> ids;
  for (const Fragment& fragment : *dataset.manifest()->fragments) ids.push_back(static_cast<uint32_t>(fragment.id));
  return RoaringBitmap(ids);
}

Result<IndexPart> open_part(const Dataset& dataset, const IndexMetadata& record, const RoaringBitmap& fragments,
                            const std::shared_ptr<Counters>& counters) {
  IndexFolder folder = index_folder(dataset, record.uuid);
  const IndexKind* kind = kind_of(dataset, record);
  // The kind is part of the key: where old writers didn't record it, versions of the table may differ in it.
  std::string key = fmt::format("open/{}", kind->name);
  IndexPtr open = folder.cache.get<Index>(key);
  if (!open) {
    open = TRY(kind->open(folder));
    folder.cache.put<Index>(key, open);
    count(counters, "indices_loaded", 1);
  }
  RowSet live = TRY(live_rows(dataset, record.uuid, fragments));
  RowIdIndexPtr ids = TRY(load_row_ids(dataset));
  RowMoves moves = ids ? RowMoves(ids, live, TRY(ids_of(dataset, record.uuid, *ids, *live)))
                       : TRY(pending_moves(dataset))->then(RowMoves({}, live));
  return IndexPart{std::move(open), std::make_shared<const RowMoves>(std::move(moves))};
}

Result<TableIndex> open_index(const Dataset& dataset, std::string_view name,
                              const std::shared_ptr<Counters>& counters) {
  RoaringBitmap uncovered_fragments = fragment_ids(dataset);
  TableIndex index;
  bool any = false;
  for (const IndexMetadata& record : *dataset.indices()) {
    if (record.name != name) continue;
    any = true;
    const IndexKind* kind = kind_of(dataset, record);
    if (!kind) continue;
    if (index.kind && index.kind != kind)
      return fail(kIndexError, fmt::format("the parts of the index '{}' are of different kinds", name));
    index.kind = kind;
    RoaringBitmap fragments = record.fragment_bitmap.value_or(RoaringBitmap());
    fragments &= uncovered_fragments;
    uncovered_fragments -= fragments;
    index.fragments |= fragments;
    index.parts.push_back(TRY(open_part(dataset, record, fragments, counters)));
  }
  if (!any) return fail(kIndexNotFound, fmt::format("name={}", name));
  if (!index.kind)
    return fail(kNotSupported, fmt::format("the index '{}' is of a kind or version that is not known", name));
  return index;
}

Result<> prewarm_index(const Dataset& dataset, std::string_view name) {
  TableIndex index = TRY(open_index(dataset, name));
  for (const IndexPart& part : index.parts) TRY(part.index->prewarm());
  return {};
}

Result<std::optional<RowIdTreeMap>> TableIndex::find(const IndexQuery& query, uint64_t max_rows,
                                                     const TaskContext& context) const {
  RowIdTreeMap candidate_rows;
  for (const IndexPart& part : parts) {
    auto rows = TRY(part.index->find(query, max_rows, context));
    if (!rows) return std::nullopt;
    candidate_rows |= part.moves->now(*rows);
  }
  return candidate_rows;
}

Result<IndexStatistics> index_statistics(const Dataset& dataset, std::string_view name) {
  TableIndex index = TRY(open_index(dataset, name));
  IndexStatistics statistics{.info = index.parts.back().index->info, .num_parts = index.parts.size()};
  for (const FileFragment& fragment : dataset.fragments()) {
    bool indexed = index.fragments.contains(static_cast<uint32_t>(fragment.id()));
    (indexed ? statistics.indexed_rows : statistics.unindexed_rows) += TRY(fragment.count_rows());
  }
  return statistics;
}

Result<std::string> describe_index(const Dataset& dataset, std::string_view name) {
  TableIndex index = TRY(open_index(dataset, name));
  uint64_t fragments = 0, rows = 0, indexed_fragments = 0, indexed_rows = 0;
  std::vector<uint64_t> rows_of_parts(index.parts.size());
  for (const FileFragment& fragment : dataset.fragments()) {
    uint64_t count = TRY(fragment.count_rows());
    ++fragments, rows += count;
    if (!index.fragments.contains(static_cast<uint32_t>(fragment.id()))) continue;
    ++indexed_fragments, indexed_rows += count;
    for (size_t i = 0; i < index.parts.size(); ++i)
      if (index.parts[i].moves->live()->find(static_cast<uint32_t>(fragment.id()))) rows_of_parts[i] += count;
  }
  Json parts = Json::array();
  for (const IndexPart& part : index.parts) parts.push_back(Json::parse(TRY(part.index->statistics())));
  return Json{{"index_type", index.parts[0].index->info.type},
              {"indices", std::move(parts)},
              {"name", name},
              {"num_indexed_fragments", indexed_fragments},
              {"num_indexed_rows", indexed_rows},
              {"num_indexed_rows_per_delta", std::move(rows_of_parts)},
              {"num_indices", index.parts.size()},
              {"num_unindexed_fragments", fragments - indexed_fragments},
              {"num_unindexed_rows", rows - indexed_rows}}
      .dump(-1, ' ', false, Json::error_handler_t::replace);
}

}  // namespace tamber
