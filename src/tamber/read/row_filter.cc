#include "tamber/read/row_filter.h"

#include <atomic>
#include <numeric>

#include "platform/arrow/batch.h"
#include "platform/arrow/compute.h"
#include "platform/base/memory_limits.h"
#include "platform/engine/filter.h"
#include "platform/runtime/parallel.h"
#include "tamber-core/projection.h"
#include "tamber-core/row_ids.h"
#include "tamber/read/scan.h"

namespace tamber {
namespace {

// If at most one row in so many passes, take() is faster than filter().
constexpr size_t kFew = 8;

// A separate read costs as much as reading this many unwanted bytes.
constexpr uint64_t kReadCost = 4096;

// The bytes that one thread tests, when several share the rows of a batch.
constexpr size_t kGrainBytes = 256 << 10;

ArrowSchemaPtr with_row_columns(const Schema& columns, bool row_id, bool row_address) {
  auto fields = columns.to_arrow()->fields;
  if (row_id) fields.push_back(row_id_field());
  if (row_address) fields.push_back(row_address_field());
  return schema(std::move(fields), columns.metadata);
}

// Whether opening the fragment's files fetches all their bytes: see ObjectStore::open().
bool is_fetched_whole(const FileFragment& fragment) {
  const StoreTraits& store = fragment.dataset().store()->traits();
  return store.remote && std::ranges::all_of(fragment.record().files, [&](const DataFile& file) {
           return file.size.get().value_or(UINT64_MAX) <= store.block_size;
         });
}

}  // namespace

Result<std::shared_ptr<const RowFilter>> RowFilter::make(const Schema& table, const ExpressionPtr& condition,
                                                         SchemaPtr projection, bool with_row_id,
                                                         bool with_row_address) {
  RowFilter filter;
  std::vector<ColumnPath> paths = referenced_columns(*condition);
  filter.first_id_ = std::erase(paths, ColumnPath{std::string(kRowId)}) > 0;
  filter.first_address_ = std::erase(paths, ColumnPath{std::string(kRowAddress)}) > 0;
  filter.first_ = TRY(table.project(paths));
  // Without any column, a batch would have no row count.
  if (paths.empty() && !filter.first_id_) filter.first_address_ = true;
  auto first = with_row_columns(filter.first_, filter.first_id_, filter.first_address_);
  filter.condition_ = TRY(bind_condition(condition, *first));
  filter.tested_ = first;
  // A part of a column keeps all items of lists and all entries of dictionaries, and conditions may test them all.
  filter.ends_early_ = std::ranges::none_of(filter.first_.all_fields(), [](const Field* field) {
    const TypeId type = field->type_id();
    return type == TypeId::List || type == TypeId::LargeList || type == TypeId::Dictionary;
  });

  filter.with_row_id_ = with_row_id;
  filter.with_row_address_ = with_row_address;
  filter.schema_ = with_row_columns(*projection, with_row_id, with_row_address);
  std::vector<std::string> others;
  for (const auto& field : filter.schema_->fields) {
    // Not the same if the condition reads only some members of a struct. Row ids and addresses come from `rest`.
    auto same = first->index_of(field->name);
    if (same && *same < filter.first_.fields.size() && *first->fields[*same] == *field) {
      filter.sources_.push_back({true, *same});
    } else {
      filter.sources_.push_back({false, others.size()});
      others.push_back(field->name);
    }
  }
  filter.rest_ = *projection;
  std::erase_if(filter.rest_.fields,
                [&](const Field& field) { return std::ranges::find(others, field.name) == others.end(); });
  std::unordered_set<int32_t> all;
  for (int32_t id : filter.first_.field_ids()) all.insert(id);
  for (int32_t id : projection->field_ids()) all.insert(id);
  filter.all_ = table.project(all);
  return std::make_shared<const RowFilter>(std::move(filter));
}

Result<RowFilter::Readers> RowFilter::open(const FileFragment& fragment, FragmentReadOptions options) const {
  if (!rest_.fields.empty() && is_fetched_whole(fragment)) {
    options.with_row_id = with_row_id();
    options.with_row_address = with_row_address();
    return Readers{TRY(fragment.open(all_, options)), {}};
  }
  options.with_row_id = first_id_;
  // If deleted rows are dropped, only addresses tell which rows remain.
  options.with_row_address = first_address_ || fragment.record().deletion_file;
  Readers readers{TRY(fragment.open(first_, options)), {}};
  options.with_row_id = with_row_id_;
  options.with_row_address = with_row_address_;
  if (!rest_.fields.empty() || with_row_id_ || with_row_address_) readers.rest = TRY(fragment.open(rest_, options));
  return readers;
}

Result<Bitmap> RowFilter::test(const RecordBatch& batch, uint64_t limit) const {
  // A batch of small fragments can have megabytes of texts. With a dictionary, each part would test all its entries.
  const bool as_one = std::ranges::any_of(batch.columns, [](const ArrayPtr& column) { return !!column->dictionary; });
  const size_t rows = batch.num_rows, bytes = as_one ? 0 : least_size(batch);
  const size_t grain = kGrainBytes * rows / std::max<size_t>(bytes, 1) + 1;
  std::vector<Result<Bitmap>> parts(rows / grain + 1);
  std::vector<std::atomic<uint64_t>> found(parts.size());
  TRY(parallel_for(parts.size(), 1, [&](size_t begin, size_t end) -> Result<> {
    // Parts are begun in their order, so those before may have enough rows by now.
    for (size_t i = begin; i < end && std::accumulate(found.begin(), found.begin() + i, uint64_t(0)) < limit; ++i) {
      parts[i] = select(*condition_, batch.slice(i * grain, std::min(grain, rows - i * grain)));
      if (parts[i]) found[i] = parts[i]->count();
    }
    return {};
  }));
  // Errors behind enough rows don't count.
  BitmapBuilder keep(rows);
  uint64_t passed = 0;
  for (size_t i = 0; i < parts.size() && passed < limit; passed += found[i++]) keep.append(TRY(std::move(parts[i])));
  keep.append(rows - keep.length(), false);
  return std::move(keep).finish();
}

Result<RecordBatch> RowFilter::find_in(const RecordBatch& batch, uint64_t limit) const {
  Bitmap keep = TRY(test(TRY(project(batch, *tested_)), ends_early_ ? limit : UINT64_MAX));
  RecordBatch matching_rows = TRY(filter(TRY(project(batch, *schema_)), keep));
  return RecordBatch{schema_, matching_rows.num_rows, std::move(matching_rows.columns)};
}

Result<RecordBatch> RowFilter::find(const RecordBatch& batch, const RowSelection& rows,
                                    const std::optional<FragmentReader>& rest, uint64_t limit) const {
  if (!rest && !rest_.fields.empty()) return find_in(batch, limit);  // one reader for all columns
  Bitmap keep = TRY(ends_early_ && limit < batch.num_rows ? test(batch, limit) : select(*condition_, batch));
  if (limit < batch.num_rows)
    keep = combine_bits(keep, keep, [&](uint64_t passed, uint64_t) {
      while (static_cast<uint64_t>(std::popcount(passed)) > limit) passed &= ~std::bit_floor(passed);
      limit -= std::popcount(passed);
      return passed;
    });
  RecordBatch matching_rows{schema_, keep.count(), std::vector<ArrayPtr>(schema_->fields.size())};
  if (matching_rows.num_rows == 0) return make_empty(schema_);
  std::vector<uint32_t> few;  // positions in the batch; empty if there are many
  if (matching_rows.num_rows <= batch.num_rows / kFew) {
    few.reserve(matching_rows.num_rows);
    keep.for_each_set([&](size_t i) { few.push_back(static_cast<uint32_t>(i)); });
  }
  auto choose = [&](const Array& column) { return few.empty() ? filter(column, keep) : take(column, few); };
  for (size_t i = 0; i < sources_.size(); ++i)
    if (sources_[i].first) matching_rows.columns[i] = TRY(choose(*batch.columns[sources_[i].column]));
  if (!rest) return matching_rows;

  const auto* range = rows.get_if<RowSelection::Range>();
  Buffer listed = range ? Buffer() : TRY(rows.to_offsets());
  uint64_t count = range ? *range->end - *range->begin : listed.size() / sizeof(uint32_t);
  RecordBatch others;
  uint64_t read_cost = kReadCost * rest_.fields.size(), width = std::max<uint64_t>(rest->row_bytes(), 1);
  if (batch.num_rows > 1024 && matching_rows.num_rows * width > kFoundRowsLimit.bytes()) return batch_too_large();
  // Read only the rows that passed if they are wide, far apart, or were listed one by one. Otherwise it is cheaper to
  // read the whole range and drop the others.
  bool singly = width > read_cost
                    ? matching_rows.num_rows < batch.num_rows
                    : !few.empty() && (rows.get_if<Buffer>() || count / matching_rows.num_rows > read_cost / width);
  if (singly) {
    std::vector<uint32_t> offsets;
    offsets.reserve(matching_rows.num_rows);
    keep.for_each_set([&](size_t i) {
      if (batch.num_rows < count)
        offsets.push_back(offset_of(batch.columns.back()->as<uint64_t>()[i]));
      else
        offsets.push_back(range ? static_cast<uint32_t>(*range->begin + i) : listed.as<uint32_t>()[i]);
    });
    others = TRY(rest->read_all(RowSelection::offsets(std::move(offsets))));
  } else {
    others = TRY(rest->read_all(rows));
    if (others.num_rows != batch.num_rows) return fail(kInternal, "deleted rows changed during a scan");
    for (auto& column : others.columns) column = TRY(choose(*column));
  }
  for (size_t i = 0; i < sources_.size(); ++i)
    if (!sources_[i].first) matching_rows.columns[i] = others.columns[sources_[i].column];
  return matching_rows;
}

uint32_t RowFilter::batch_size(bool remote) const {
  // Many rows may pass the filter, and their other columns may be wide.
  return std::min(rows_of_batch(first_, remote), 8 * rows_of_batch(rest_, remote));
}

}  // namespace tamber
