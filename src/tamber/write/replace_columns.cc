#include "tamber/write/replace_columns.h"

#include <numeric>

#include "platform/arrow/batch.h"
#include "platform/engine/batches.h"
#include "platform/engine/sort.h"
#include "platform/runtime/concurrent.h"
#include "tamber-core/projection.h"
#include "tamber/commit/dictionaries.h"
#include "tamber/commit/next_version.h"
#include "tamber/dataset/index.h"
#include "tamber/read/scanner.h"
#include "tamber/read/take.h"
#include "tamber/write/updater.h"

namespace tamber {
namespace {

// Replaces a field's id in the list of a data file when another file has the column's values now (tombstone).
constexpr int32_t kMovedField = -2;

// Merges new values into a batch of old rows: `old` has the columns that change, then the row addresses. Called batch
// by batch, in the order of the table.
using Replace = std::function<Result<RecordBatch>(const RecordBatch& old)>;

RecordBatch without_last_column(const RecordBatch& batch, const ArrowSchemaPtr& schema) {
  return {schema, batch.num_rows, {batch.columns.begin(), batch.columns.end() - 1}};
}

// New values from rows in memory. The pairs are those of one fragment, by address.
Replace replace_from_memory(std::vector<RecordBatch> batches, const std::vector<RowRef>& places,
                            std::span<const ReplacedRow> pairs) {
  ArrowSchemaPtr schema = batches[0].schema;
  batches.insert(batches.begin(), RecordBatch());  // the old rows
  return [=, &places, batches = std::move(batches), next = pairs.begin()](const RecordBatch& old) mutable {
    auto addresses = old.columns.back()->as<uint64_t>();
    std::vector<RowRef> rows(old.num_rows);
    for (uint32_t i = 0; i < rows.size(); ++i) {
      rows[i] = {0, i};
      if (next == pairs.end() || next->address != addresses[i]) continue;
      RowRef place = places[next++->row];
      rows[i] = {place.array + 1, place.row};
    }
    batches[0] = without_last_column(old, schema);
    return interleave(batches, rows);
  };
}

// New values from a stream that is sorted by the address of the row that they go to, which is their last column.
Replace replace_from_stream(BatchStream& values, ArrowSchemaPtr schema) {
  struct Head {
    RecordBatch batch = {};
    uint32_t at = 0;
    bool ended = false;
  };
  // Shared by all fragments: each continues where the previous one ended.
  return [&values, schema = std::move(schema),
          head = std::make_shared<Head>()](const RecordBatch& old) -> Result<RecordBatch> {
    auto addresses = old.columns.back()->as<uint64_t>();
    std::vector<RecordBatch> batches{without_last_column(old, schema)};
    if (head->at < head->batch.num_rows) batches.push_back(without_last_column(head->batch, schema));
    std::vector<RowRef> rows(old.num_rows);
    for (uint32_t i = 0; i < rows.size(); ++i) {
      rows[i] = {0, i};
      while (head->at == head->batch.num_rows && !head->ended) {
        auto next = TRY(values.next());
        head->ended = !next;
        if (!next) break;
        *head = {*std::move(next)};
        batches.push_back(without_last_column(head->batch, schema));
      }
      if (!head->ended && head->batch.columns.back()->as<uint64_t>()[head->at] == addresses[i])
        rows[i] = {static_cast<uint32_t>(batches.size() - 1), head->at++};
    }
    return interleave(batches, rows);
  };
}

// Writes some columns of a fragment anew, as one more data file.
Result<Fragment> rewrite_columns(const FileFragment& fragment, const SchemaPtr& columns, const Replace& replace,
                                 WrittenColumns& done) {
  std::vector<std::string> names;
  for (const Field& field : columns->fields) names.push_back(field.name);
  names.emplace_back(kRowAddress);
  Updater updater = TRY(Updater::open(fragment, {.columns = std::move(names), .write_schema = columns}));
  while (auto old = TRY(updater.next())) TRY(updater.update(TRY(replace(*old))));
  Fragment record = TRY(updater.finish());
  done.add(fragment, record);
  return record;
}

// The columns of the last data file are no longer read from the others.
void move_to_last_file(Fragment& record) {
  const auto& fields = record.files.back().fields;
  for (DataFile& file : std::span(record.files).first(record.files.size() - 1)) {
    std::vector<int32_t> before = file.fields;
    std::ranges::replace_if(
        file.fields, [&](int32_t id) { return std::ranges::find(fields, id) != fields.end(); }, kMovedField);
    // Files of version 0.x don't record columns. Some of them need the original list to find their pages.
    if (file.column_indices.empty() && file.fields != before) file.column_indices = std::move(before);
  }
}

// The new rows that replace others: their changed columns, and the address of the row that each one replaces.
class Replacements final : public BatchStream {
 public:
  // The pairs are sorted by new row.
  Replacements(BatchStreamPtr rows, std::vector<size_t> columns, std::vector<ReplacedRow> pairs)
      : rows_(std::move(rows)), columns_(std::move(columns)), pairs_(std::move(pairs)) {
    std::vector<ArrowFieldPtr> fields;
    for (size_t i : columns_) fields.push_back(rows_->schema()->fields[i]);
    fields.push_back(row_address_field());
    schema_ = platform::schema(std::move(fields));
  }
  const ArrowSchemaPtr& schema() const override { return schema_; }

  Result<std::optional<RecordBatch>> next() override {
    while (auto batch = TRY(rows_->next())) {
      std::vector<uint32_t> rows;
      std::vector<uint64_t> addresses;
      for (; next_ < pairs_.size() && pairs_[next_].row - first_ < batch->num_rows; ++next_) {
        rows.push_back(static_cast<uint32_t>(pairs_[next_].row - first_));
        addresses.push_back(pairs_[next_].address);
      }
      first_ += batch->num_rows;
      if (rows.empty()) continue;
      RecordBatch values = TRY(take(batch->project(columns_), rows));
      values.columns.push_back(make_fixed(uint64(), std::move(addresses)));
      values.schema = schema_;
      return values;
    }
    return std::nullopt;
  }

 private:
  BatchStreamPtr rows_;
  std::vector<size_t> columns_;
  std::vector<ReplacedRow> pairs_;
  size_t next_ = 0;
  uint64_t first_ = 0;  // row of the batch
  ArrowSchemaPtr schema_;
};

// Positions of the columns that change: without the key columns, whose values stay the same.
std::vector<size_t> changed_columns(const MergeSource& source) {
  std::vector<size_t> changed;
  for (size_t i = 0; i < source.columns.fields.size(); ++i)
    if (std::ranges::find(source.keys, i) == source.keys.end()) changed.push_back(i);
  return changed;
}

// Whether a vector or full-text index has these fragments; with `changed`, one on columns that change, which would lose
// them if the columns were replaced in place.
bool is_ranked(const Dataset& dataset, const MergeSource& source, const RoaringBitmap& fragments, bool changed) {
  std::vector<uint32_t> fields;
  for (size_t i : changed_columns(source)) fields.push_back(static_cast<uint32_t>(source.columns.fields[i].id));
  return std::ranges::any_of(*dataset.indices(), [&](const IndexMetadata& index) {
    if (!index.fragment_bitmap || !index.fragment_bitmap->intersects(fragments)) return false;
    const bool counts = !changed || covers_any(index, *dataset.schema(), fields);
    const IndexKind* kind = counts ? kind_of(dataset, index) : nullptr;
    return kind && kind->ranks != IndexKind::Ranks::Nothing;
  });
}

// The stored size of the columns that change, in these fragments: what replace_columns() would write. 0 in version 0.x,
// whose files don't say.
Result<uint64_t> size_in_place(const Dataset& dataset, const MergeSource& source, const RoaringBitmap& fragments) {
  std::map<int32_t, uint64_t> fields;
  for (size_t i : changed_columns(source))
    for (int32_t id : Schema{{source.columns.fields[i]}}.field_ids()) fields[id] = 0;
  const std::vector<uint32_t> ids = fragments.to_vector();
  auto measure = [&](size_t i) -> Result<uint64_t> {
    Fragment record = dataset.fragment(ids[i])->record();
    std::erase_if(record.files, [&](const DataFile& file) {
      return std::ranges::none_of(file.fields, [&](int32_t id) { return fields.contains(id); });
    });
    auto sizes = fields;
    TRY(FileFragment(dataset, std::move(record)).add_storage_sizes(sizes));
    uint64_t sum = 0;
    for (auto [id, bytes] : sizes) sum += bytes;
    return sum;
  };
  auto sizes = TRY(load_all(ids.size(), dataset.store()->traits().at_once, measure));
  return std::reduce(sizes.begin(), sizes.end());
}

// Writes the rows with their new values to new fragments. `num_rows` and `bytes` are those of their old fragments.
// Fails with kBatchTooLarge if more than `most` bytes would be copied, or by default far more than written in place.
Result<std::vector<Fragment>> copy_rows(const Dataset& dataset, const MergeSource& source,
                                        std::vector<ReplacedRow> pairs, uint64_t num_rows, uint64_t bytes,
                                        std::optional<uint64_t> most) {
  std::vector<RecordBatch> values = TRY(collect(*TRY(source.read())));
  uint64_t new_bytes = 0;
  for (RecordBatch& batch : values) {
    batch = batch.project(changed_columns(source));
    new_bytes += least_size(batch);
  }
  Schema columns = *dataset.schema(), others = columns;
  take_dictionaries(columns, source.columns);
  std::erase_if(others.fields, [&](const Field& field) { return values[0].schema->index_of(field.name).has_value(); });

  std::ranges::sort(pairs);
  std::vector<uint64_t> addresses;
  for (const ReplacedRow& pair : pairs) addresses.push_back(pair.address);
  RecordBatch rows{schema({row_address_field()}), pairs.size(), {make_fixed(uint64(), std::move(addresses))}};
  // Batches are small even if these few rows have nearly all the bytes.
  constexpr uint64_t kBatchBytes = 8 << 20;
  auto batches = rebatch(stream_of(rows.schema, {rows}), pairs.size() * kBatchBytes / (bytes + new_bytes + 1) + 1);
  auto old_rows = take_columns(dataset, rows_in_memory(rows.schema, TRY(collect(*batches))),
                               std::make_shared<const Schema>(std::move(others)));

  // The other columns may hold pictures. So this copies no more bytes than would be written in place, or kLittle.
  constexpr uint64_t kLittle = 64 << 20;
  std::atomic<int64_t> bytes_left = most.value_or(kLittle + new_bytes / source.num_rows * num_rows);
  auto new_rows = map_tasks(TRY(old_rows->tasks({})), [&](const RecordBatch& old) -> Result<BatchStep> {
    if ((bytes_left -= least_size(old)) < 0) return batch_too_large();
    std::vector<RowRef> places;
    for (uint64_t address : old.column<uint64_t>(0))
      places.push_back(source.places[std::ranges::lower_bound(pairs, address, {}, &ReplacedRow::address)->row]);
    return TRY(merge(TRY(interleave(values, places)), old));
  });
  return write_fragments(*dataset.store(), dataset.base(), columns,
                         *run_parallel(columns.to_arrow(), std::move(new_rows)),
                         TRY(dataset.manifest()->data_format.file_version()));
}

}  // namespace

TaskContext merge_context(const Dataset& dataset) {
  return query_context({.spill_directory = spill_directory(*dataset.store(), dataset.base())});
}

Result<std::optional<std::vector<Fragment>>> copy_few_rows(const Dataset& dataset, const MergeSource& source,
                                                           const std::vector<ReplacedRow>& pairs) {
  constexpr uint64_t kFew = 100, kShare = 64;  // so many rows, or one in so many
  constexpr uint64_t kLittle = 1 << 20;
  if (pairs.empty() || !source.rows.in_memory()) return std::nullopt;
  RoaringBitmap touched;
  for (const ReplacedRow& pair : pairs) touched.insert(fragment_of(pair.address));
  uint64_t rows = 0, bytes = 0;
  for (const Fragment& fragment : *dataset.manifest()->fragments) {
    if (!touched.contains(static_cast<uint32_t>(fragment.id))) continue;
    if (!fragment.physical_rows || !TRY(missing_columns(dataset, fragment)).empty()) return std::nullopt;
    rows += *fragment.physical_rows;
    for (const DataFile& file : fragment.files) bytes += file.size.get().value_or(0);
  }
  if (pairs.size() > std::max(kFew, rows / kShare)) return std::nullopt;
  std::optional<uint64_t> most;
  const bool loses_index = is_ranked(dataset, source, touched, true);
  if (!loses_index) {
    // Copies leave the indexes. So programs that fill a column, thousands of rows at a time, make none.
    if (pairs.size() > kFew || bytes < kLittle || dataset.manifest()->has_stable_row_ids() ||
        is_ranked(dataset, source, touched, false))
      return std::nullopt;
    most = TRY(size_in_place(dataset, source, touched));
    if (*most < bytes / rows * pairs.size() + kLittle) return std::nullopt;
  }
  auto copies = copy_rows(dataset, source, pairs, rows, bytes, most);
  if (!copies &&
      (!loses_index || copies.error().is(platform::kBatchTooLarge) || copies.error().is(platform::kKeyOverflow)))
    return std::nullopt;
  return copies;
}

Result<std::vector<Fragment>> replace_columns(const Dataset& dataset, const MergeSource& source,
                                              std::vector<ReplacedRow> pairs, WrittenColumns& done) {
  std::vector<size_t> changed = changed_columns(source);
  Schema columns;
  for (size_t i : changed) columns.fields.push_back(source.columns.fields[i]);
  if (changed.empty() || pairs.empty()) return {};
  auto written = std::make_shared<const Schema>(std::move(columns));
  std::ranges::sort(pairs);
  std::vector<std::span<const ReplacedRow>> groups;  // of one fragment each
  for (size_t begin = 0, end; begin < pairs.size(); begin = end) {
    for (end = begin; end < pairs.size() && fragment_of(pairs[end].address) == fragment_of(pairs[begin].address);)
      ++end;
    groups.push_back(std::span(pairs).subspan(begin, end - begin));
  }
  auto fragment = [&](size_t i) { return *dataset.fragment(fragment_of(groups[i][0].address)); };
  // After a conflict, most fragments have their new file already.
  done.begin(dataset, source.columns);
  std::vector<Fragment> rewritten;
  if (source.rows.in_memory()) {
    std::vector<RecordBatch> values = TRY(collect(*TRY(source.read())));
    for (RecordBatch& batch : values) batch = batch.project(changed);
    rewritten = TRY(load_all(groups.size(), dataset.store()->traits().at_once, [&](size_t i) -> Result<Fragment> {
      if (auto saved = TRY(done.find(fragment(i), *written))) return *std::move(saved);
      return rewrite_columns(fragment(i), written, replace_from_memory(values, source.places, groups[i]), done);
    }));
  } else {
    std::vector<FileFragment> fragments;
    RoaringBitmap finished;
    for (size_t i = 0; i < groups.size(); ++i)
      if (auto saved = TRY(done.find(fragment(i), *written))) {
        finished.insert(static_cast<uint32_t>(saved->id));
        rewritten.push_back(*std::move(saved));
      } else {
        fragments.push_back(fragment(i));
      }
    std::erase_if(pairs, [&](const ReplacedRow& pair) { return finished.contains(fragment_of(pair.address)); });
    // External sort: brings the new values into the order of the table.
    std::ranges::sort(pairs, {}, &ReplacedRow::row);
    auto replacements = std::make_unique<Replacements>(TRY(source.read()), changed, std::move(pairs));
    auto sorted = sort_stream(std::move(replacements), {{changed.size()}}, merge_context(dataset));
    Replace replace = replace_from_stream(*sorted, written->to_arrow());
    for (const FileFragment& one : fragments) rewritten.push_back(TRY(rewrite_columns(one, written, replace, done)));
  }
  for (Fragment& record : rewritten) move_to_last_file(record);
  return rewritten;
}

}  // namespace tamber
