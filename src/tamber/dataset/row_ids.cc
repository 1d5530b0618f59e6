#include "tamber/dataset/row_ids.h"

#include <fmt/format.h>

#include "platform/runtime/concurrent.h"

namespace tamber {

namespace {

Result<RowIdSequencePtr> load_stored(const FileFragment& fragment) {
  const Dataset& dataset = fragment.dataset();
  const auto& stored = fragment.record().row_id_meta;
  if (!stored) return fail(kInternal, "Missing row id meta");
  // The stored bytes are the key, because a fragment with this id may have other rows in another version.
  if (const auto* bytes = std::get_if<std::string>(&*stored))
    return dataset.cache().get_or_load<RowIdSequence>("row_ids/" + *bytes, [&] { return read_row_ids(*bytes); });
  const auto& file = std::get<ExternalFile>(*stored);
  std::string key = fmt::format("row_ids_at/{}/{}/{}", file.path, file.offset, file.size);
  return dataset.cache().get_or_load<RowIdSequence>(key, [&]() -> Result<RowIdSequence> {
    auto reader = TRY(dataset.store()->open(dataset.base().child(file.path)));
    if (file.offset > reader->size() || file.size > reader->size() - file.offset)
      return fail(kCorruptFile, file.path, "the stable row ids of a fragment lie outside the file");
    return read_row_ids(TRY(reader->read({file.offset, file.offset + file.size})).text());
  });
}

}  // namespace

Result<RowIdSequencePtr> load_row_ids(const FileFragment& fragment) {
  if (!fragment.dataset().manifest()->has_stable_row_ids()) return nullptr;
  auto ids = TRY(load_stored(fragment));
  // A damaged record could claim any number of rows, and use up the memory.
  uint64_t rows = fragment.record().physical_rows.value_or(ids->size());
  if (ids->size() != rows)
    return fail(kCorruptFile, fragment.dataset().location().path.text(),
                fmt::format("fragment {} has {} rows and {} stable row ids", fragment.id(), rows, ids->size()));
  return ids;
}

Result<RowIdIndexPtr> load_row_ids(const Dataset& dataset) {
  if (!dataset.manifest()->has_stable_row_ids()) return nullptr;
  return dataset.cache().get_or_load<RowIdIndex>(dataset.cache_key() + "/row_id_index", [&]() -> Result<RowIdIndex> {
    auto fragments = dataset.fragments();
    // Most are stored in the manifest, so no I/O is needed.
    auto find = [&](size_t i) -> std::optional<RowIdSequencePtr> {
      const auto& stored = fragments[i].record().row_id_meta;
      if (!stored || !std::holds_alternative<std::string>(*stored)) return std::nullopt;
      auto ids = load_row_ids(fragments[i]);
      return ids ? std::optional(*std::move(ids)) : std::nullopt;
    };
    auto ids = TRY(load_missing(fragments.size(), dataset.store()->traits().at_once, find,
                                [&](size_t i) { return load_row_ids(fragments[i]); }));
    RowIdIndex::Fragments by_number;
    for (size_t i = 0; i < ids.size(); ++i)
      by_number.emplace(static_cast<uint32_t>(fragments[i].id()), std::move(ids[i]));
    return RowIdIndex::make(std::move(by_number));
  });
}

}  // namespace tamber
