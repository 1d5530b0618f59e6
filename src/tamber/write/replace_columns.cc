#include "tamber/write/replace_columns.h"

#include "platform/engine/sort.h"
#include "platform/runtime/concurrent.h"
#include "tamber-core/projection.h"
#include "tamber/read/scanner.h"
#include "tamber/write/fragments.h"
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
                                 NewFiles& files) {
  std::vector<std::string> names;
  for (const Field& field : columns->fields) names.push_back(field.name);
  names.emplace_back(kRowAddress);
  Updater updater = TRY(Updater::open(fragment, {.columns = std::move(names), .write_schema = columns}));
  while (auto old = TRY(updater.next())) TRY(updater.update(TRY(replace(*old))));
  Fragment record = TRY(updater.finish());
  files.add_last(fragment.record(), record);
  const auto& fields = record.files.back().fields;
  for (DataFile& file : std::span(record.files).first(record.files.size() - 1)) {
    std::vector<int32_t> before = file.fields;
    std::ranges::replace_if(
        file.fields, [&](int32_t id) { return std::ranges::find(fields, id) != fields.end(); }, kMovedField);
    // Files of version 0.x don't record columns. Some of them need the original list to find their pages.
    if (file.column_indices.empty() && file.fields != before) file.column_indices = std::move(before);
  }
  return record;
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

}  // namespace

TaskContext merge_context(const Dataset& dataset) {
  return query_context({.spill_directory = spill_directory(*dataset.store(), dataset.base())});
}

Result<std::vector<Fragment>> replace_columns(const Dataset& dataset, const MergeSource& source,
                                              std::vector<ReplacedRow> pairs, NewFiles& files) {
  // Leave out the key columns, whose values stay the same.
  std::vector<size_t> changed;
  Schema columns;
  for (size_t i = 0; i < source.columns.fields.size(); ++i) {
    if (std::ranges::find(source.keys, i) != source.keys.end()) continue;
    changed.push_back(i);
    columns.fields.push_back(source.columns.fields[i]);
  }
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
  if (source.rows.in_memory()) {
    std::vector<RecordBatch> values = TRY(collect(*TRY(source.read())));
    for (RecordBatch& batch : values) batch = batch.project(changed);
    return load_all(groups.size(), dataset.store()->traits().at_once, [&](size_t i) {
      return rewrite_columns(fragment(i), written, replace_from_memory(values, source.places, groups[i]), files);
    });
  }
  // External sort: brings the new values into the order of the table.
  std::vector<FileFragment> fragments;
  for (size_t i = 0; i < groups.size(); ++i) fragments.push_back(fragment(i));
  std::ranges::sort(pairs, {}, &ReplacedRow::row);
  auto replacements = std::make_unique<Replacements>(TRY(source.read()), changed, std::move(pairs));
  auto sorted = sort_stream(std::move(replacements), {{changed.size()}}, merge_context(dataset));
  Replace replace = replace_from_stream(*sorted, written->to_arrow());
  std::vector<Fragment> rewritten;
  for (const FileFragment& one : fragments) rewritten.push_back(TRY(rewrite_columns(one, written, replace, files)));
  return rewritten;
}

}  // namespace tamber
