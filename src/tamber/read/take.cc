#include "tamber/read/take.h"

#include <fmt/format.h>

#include <numeric>
#include <unordered_map>

#include "platform/arrow/batch.h"
#include "platform/arrow/compute.h"
#include "platform/runtime/concurrent.h"
#include "platform/runtime/once.h"
#include "tamber-core/projection.h"
#include "tamber-core/row_ids.h"
#include "tamber-io/open_files.h"
#include "tamber/dataset/fragment.h"
#include "tamber/dataset/row_ids.h"
#include "tamber/read/joined_rows.h"
#include "tamber/read/scan.h"

namespace tamber {
namespace {

// Random access to some columns by row address. Opens fragments on demand, and keeps up to most_open_ of them open: a
// search may find rows in every fragment, and each open file takes a descriptor. Thread-safe.
class RowFetcher {
 public:
  RowFetcher(Dataset dataset, Schema columns, std::shared_ptr<Counters> counters = {})
      : dataset_(std::move(dataset)),
        columns_(std::move(columns)),
        counters_(std::move(counters)),
        scheduler_(dataset_.store()) {}
  ~RowFetcher() { count_reads(counters_.get(), scheduler_); }

  // Returns rows in the order of the addresses. Sets `live` to those that are neither deleted nor null. Fails with
  // kBatchTooLarge, before reading, if several rows are estimated to take more than `max_bytes`.
  Result<RecordBatch> fetch(std::span<const uint64_t> addresses, const Bitmap& validity, Bitmap* live = nullptr,
                            uint64_t max_bytes = UINT64_MAX) {
    if (!validity.present())
      if (auto rows = TRY(fetch_joined(addresses))) return *std::move(rows);
    struct Group {
      uint32_t fragment;
      std::vector<uint32_t> offsets;
    };
    // Group the rows by fragment. Addresses from a scan are grouped already, those from a search come in any order.
    std::vector<Group> groups;
    std::unordered_map<uint32_t, uint32_t> group_of;
    std::vector<RowRef> places(addresses.size());
    constexpr uint32_t kNoRow = UINT32_MAX;
    bool any_null = false;
    for (size_t i = 0; i < addresses.size(); ++i) {
      if (validity.present() && !validity[i]) {
        places[i].array = kNoRow;
        any_null = true;
        continue;
      }
      auto fragment = static_cast<uint32_t>(addresses[i] >> 32);
      if (groups.empty() || groups.back().fragment != fragment) {
        auto [found, is_new] = group_of.emplace(fragment, groups.size());
        if (is_new) groups.push_back({fragment, {}});
        places[i].array = found->second;
      } else {
        places[i].array = static_cast<uint32_t>(groups.size() - 1);
      }
      auto& offsets = groups[places[i].array].offsets;
      places[i].row = static_cast<uint32_t>(offsets.size());
      offsets.push_back(static_cast<uint32_t>(addresses[i]));
    }
    size_t width = std::min(std::max(dataset_.store()->traits().at_once, compute_width()), most_open_);
    std::atomic<uint64_t> bytes = 0;
    auto parts = TRY(load_all(groups.size(), width, [&](size_t i) -> Result<RecordBatch> {
      auto& [fragment, offsets] = groups[i];
      auto reader = TRY(open(fragment, offsets[0]));
      bytes += reader->row_bytes() * offsets.size();
      if (bytes > max_bytes && addresses.size() > 1) return batch_too_large();
      return reader->read_all(RowSelection::offsets(std::move(offsets)));
    }));
    RecordBatch batch;
    if (parts.size() == 1 && !any_null) {
      batch = std::move(parts[0]);
    } else {
      if (any_null) {
        auto fields = parts.empty() ? nullptr : parts[0].schema;
        if (!fields) fields = TRY(with_address());
        RecordBatch null_row{fields, 1, {}};
        for (const auto& field : fields->fields) null_row.columns.push_back(make_nulls(field->type, 1));
        for (RowRef& place : places)
          if (place.array == kNoRow) place = {static_cast<uint32_t>(parts.size()), 0};
        parts.push_back(std::move(null_row));
      }
      if (parts.empty()) return make_empty(columns_.to_arrow());
      batch = TRY(interleave(parts, places));
    }
    // Deleted rows have a null address: see FragmentReadOptions::keep_deleted. It isn't part of the result.
    if (live) *live = batch.columns.back()->validity;
    batch.columns.pop_back();
    batch.schema = columns_arrow_;
    return batch;
  }

 private:
  Result<ArrowSchemaPtr> with_address() const {
    auto fields = columns_arrow_->fields;
    fields.push_back(row_address_field());
    return schema(std::move(fields));
  }

  // Rows of many small fragments, as filters find them: opening each would take longer than reading all their rows once
  // and keeping these in the cache. Returns nullopt for others.
  Result<std::optional<RecordBatch>> fetch_joined(std::span<const uint64_t> addresses) const {
    constexpr uint64_t kMany = 16;
    if (addresses.empty()) return std::nullopt;
    const uint64_t first = addresses.front() >> 32, last = addresses.back() >> 32;
    if (last < first + kMany - 1 || first / kJoinedFragments != last / kJoinedFragments) return std::nullopt;
    uint64_t wanted = 1;
    for (size_t i = 1; i < addresses.size(); ++i) {
      if (addresses[i - 1] >= addresses[i]) return std::nullopt;
      wanted += addresses[i - 1] >> 32 != addresses[i] >> 32;
    }
    if (wanted < kMany) return std::nullopt;
    JoinedReader reader(dataset_, columns_, {.with_row_address = true, .scheduler = scheduler_});
    std::vector<FileFragment> fragments;
    const FragmentList& all = dataset_.manifest()->fragments;
    for (auto at = std::ranges::lower_bound(*all, first, {}, &Fragment::id); at != all->end() && at->id <= last; ++at) {
      // Sorted by id, unless another program wrote them in a different order.
      if (!fragments.empty() && at->id <= fragments.back().id()) return std::nullopt;
      fragments.emplace_back(dataset_, all, at - all->begin());
      if (!reader.is_small(fragments.back())) return std::nullopt;
    }
    if (fragments.size() < wanted || reader.count_joinable(fragments) < fragments.size()) return std::nullopt;
    auto rows = reader.read(fragments);
    if (!rows) return std::nullopt;
    auto known = rows->columns.back()->as<uint64_t>();
    std::vector<uint32_t> places;
    places.reserve(addresses.size());
    for (auto at = known.begin(); uint64_t address : addresses) {
      at = std::lower_bound(at, known.end(), address);
      if (at == known.end() || *at != address) return std::nullopt;  // deleted
      places.push_back(static_cast<uint32_t>(at - known.begin()));
    }
    rows->columns.pop_back();
    rows->schema = columns_arrow_;
    return take(*rows, places);
  }

  // `row` is only for the error message.
  Result<std::shared_ptr<const FragmentReader>> open(uint32_t fragment, uint32_t row) {
    auto once = std::make_shared<Once<FragmentReader>>();
    {
      std::lock_guard lock(mutex_);
      auto entry = readers_.find(fragment);
      if (entry != readers_.end())
        once = entry->second;
      else if (readers_.size() < most_open_)
        readers_.emplace(fragment, once);
    }
    return once->get([&]() -> Result<FragmentReader> {
      auto file_fragment = dataset_.fragment(fragment);
      if (!file_fragment)
        return fail(kInvalidInput, fmt::format("_rowaddr {} belongs to non-existent fragment: {}",
                                               row_address(fragment, row), fragment));
      return file_fragment->open(columns_, {.with_row_address = true, .keep_deleted = true, .scheduler = scheduler_});
    });
  }

  Dataset dataset_;
  const size_t most_open_ = std::min<size_t>(64, fragments_ahead(dataset_.store()->traits()) + 1);
  Schema columns_;
  ArrowSchemaPtr columns_arrow_ = columns_.to_arrow();
  std::shared_ptr<Counters> counters_;
  ScanScheduler scheduler_;
  std::mutex mutex_;
  std::unordered_map<uint32_t, std::shared_ptr<Once<FragmentReader>>> readers_;
};

class TakeNode final : public MapNode {
 public:
  TakeNode(Dataset dataset, PlanNodePtr input, SchemaPtr late, size_t address)
      : MapNode(std::move(input)), dataset_(std::move(dataset)), late_(std::move(late)), address_(address) {
    auto fields = input_->schema()->fields;
    auto added = late_->to_arrow();
    fields.insert(fields.end(), added->fields.begin(), added->fields.end());
    schema_ = platform::schema(std::move(fields), input_->schema()->metadata);
  }

  std::string describe() const override {
    std::string columns;
    for (const auto& field : input_->schema()->fields) columns += (columns.empty() ? "" : ", ") + field->name;
    for (const Field& field : late_->fields) columns += fmt::format("{}({})", columns.empty() ? "" : ", ", field.name);
    return "Take: columns=" + columns;
  }
  const ArrowSchemaPtr& schema() const override { return schema_; }

 protected:
  Result<Map> start(const TaskContext& context) const override {
    return [fetcher = std::make_shared<RowFetcher>(dataset_, *late_, context.counters), schema = schema_,
            address = address_](RecordBatch batch) -> Result<BatchStep> {
      if (batch.num_rows == 0) return make_empty(schema);
      size_t rows = batch.num_rows;
      return read_in_parts(rows, [=, batch = std::move(batch)](size_t begin, size_t count) {
        return add_late_columns(*fetcher, batch.slice(begin, count), address, schema);
      })();
    };
  }

 private:
  static Result<RecordBatch> add_late_columns(RowFetcher& fetcher, RecordBatch batch, size_t address,
                                              const ArrowSchemaPtr& schema) {
    ArrayPtr addresses = batch.columns[address];
    Bitmap live;
    auto late = TRY(fetcher.fetch(addresses->as<uint64_t>(), addresses->validity, &live, kMaxFoundBytes));
    batch.columns.insert(batch.columns.end(), late.columns.begin(), late.columns.end());
    batch.schema = schema;
    if (!live.present()) return batch;
    // Drop rows that were deleted since the index was written, but keep those that came without an address.
    BitmapBuilder keep(batch.num_rows);
    for (size_t i = 0; i < batch.num_rows; ++i) keep.append(live[i] || addresses->is_null(i));
    return filter(batch, std::move(keep).finish());
  }

  Dataset dataset_;
  SchemaPtr late_;
  size_t address_;
  ArrowSchemaPtr schema_;
};

class RowIdNode final : public MapNode {
 public:
  RowIdNode(Dataset dataset, PlanNodePtr input, ArrowSchemaPtr schema)
      : MapNode(std::move(input)), dataset_(std::move(dataset)), schema_(std::move(schema)) {}
  std::string describe() const override { return "RowIds"; }
  const ArrowSchemaPtr& schema() const override { return schema_; }

 protected:
  Result<Map> start(const TaskContext&) const override {
    return [ids = TRY(load_row_ids(dataset_)), schema = schema_,
            address = *schema_->index_of(kRowAddress)](RecordBatch batch) -> Result<RecordBatch> {
      ArrayPtr column = batch.columns[address];
      if (ids) {
        std::vector<uint64_t> names;
        names.reserve(batch.num_rows);
        for (uint64_t row : column->as<uint64_t>()) names.push_back(ids->id_of(row));
        column = make_fixed(uint64(), std::move(names));
      }
      batch.columns.push_back(std::move(column));
      batch.schema = schema;
      return batch;
    };
  }

 private:
  Dataset dataset_;
  ArrowSchemaPtr schema_;
};

// Rows of the blob table, where they have the same ids. It also keeps those of deleted rows.
Result<RecordBatch> take_blobs(const Dataset& dataset, const std::vector<uint64_t>& ids, Schema blobs) {
  auto side = TRY(dataset.blobs());
  if (!side) return fail(kInternal, "schema referenced sibling columns but there was no blob dataset");
  auto index = TRY(load_row_ids(*side));
  std::vector<uint64_t> addresses;
  for (uint64_t id : ids) {
    addresses.push_back(index ? index->address_of(id) : id);
    if (addresses.back() == kNoRow)
      return fail(kCorruptFile, side->location().path.text(), fmt::format("it lacks the row {}", id));
  }
  // In the blob table these are ordinary columns.
  for (Field& field : blobs.fields) field.storage_class = StorageClass::Default;
  return RowFetcher(*side, std::move(blobs)).fetch(addresses, {});
}

}  // namespace

PlanNodePtr add_row_ids(const Dataset& dataset, PlanNodePtr input) {
  auto fields = input->schema()->fields;
  fields.push_back(row_id_field());
  auto columns = schema(std::move(fields), input->schema()->metadata);
  return std::make_shared<const RowIdNode>(dataset, std::move(input), std::move(columns));
}

PlanNodePtr take_columns(const Dataset& dataset, PlanNodePtr input, SchemaPtr late) {
  if (late->fields.empty()) return input;
  size_t address = input->schema()->index_of(kRowAddress).value();
  return std::make_shared<const TakeNode>(dataset, std::move(input), std::move(late), address);
}

Result<RecordBatch> take_rows(const Dataset& dataset, std::span<const uint64_t> addresses, const Schema& projection) {
  Bitmap live;
  auto rows = TRY(RowFetcher(dataset, projection).fetch(addresses, {}, &live));
  return live.present() ? filter(rows, live) : rows;
}

Result<RecordBatch> take_rows_by_id(const Dataset& dataset, std::span<const uint64_t> ids, const Schema& projection,
                                    bool with_row_address) {
  auto index = TRY(load_row_ids(dataset));
  std::vector<uint64_t> existing_ids, addresses;
  for (uint64_t id : ids) {
    uint64_t address = index ? index->address_of(id) : id;
    if (address == kNoRow || !dataset.fragment(address >> 32)) continue;
    existing_ids.push_back(id);
    addresses.push_back(address);
  }
  Bitmap live;
  RecordBatch rows = TRY(RowFetcher(dataset, projection.of_class(StorageClass::Default)).fetch(addresses, {}, &live));
  if (live.present()) {
    rows = TRY(filter(rows, live));
    size_t num_live = 0;
    for (size_t i = 0; i < existing_ids.size(); ++i) {
      if (!live[i]) continue;
      addresses[num_live] = addresses[i];
      existing_ids[num_live++] = existing_ids[i];
    }
    existing_ids.resize(num_live);
    addresses.resize(num_live);
  }
  Schema blobs = projection.of_class(StorageClass::Blob);
  if (!blobs.fields.empty()) rows = TRY(merge(rows, TRY(take_blobs(dataset, existing_ids, std::move(blobs)))));
  rows = TRY(project(rows, *projection.to_arrow()));
  if (!with_row_address) return rows;
  return with_column(rows, row_address_field(), make_fixed(uint64(), std::move(addresses)));
}

Result<std::vector<uint64_t>> row_ids_at(const Dataset& dataset, std::span<const uint64_t> offsets) {
  std::vector<size_t> order(offsets.size());
  std::iota(order.begin(), order.end(), size_t(0));
  std::ranges::sort(order, {}, [&](size_t i) { return offsets[i]; });
  auto index = TRY(load_row_ids(dataset));
  std::vector<uint64_t> ids(offsets.size());
  uint64_t begin = 0;  // rows before the fragment
  auto next = order.begin();
  for (const FileFragment& fragment : dataset.fragments()) {
    if (next == order.end()) break;
    uint64_t end = begin + TRY(fragment.count_rows());
    if (offsets[*next] < end) {
      auto deletions = TRY(fragment.deletions());
      LiveRowLocator locator(deletions.get());
      for (; next != order.end() && offsets[*next] < end; ++next) {
        uint64_t address = row_address(fragment.id(), locator.locate(static_cast<uint32_t>(offsets[*next] - begin)));
        ids[*next] = index ? index->id_of(address) : address;
      }
    }
    begin = end;
  }
  if (next != order.end())
    return fail(kInvalidInput, fmt::format("there is no row {}: the table has {}", offsets[*next], begin));
  return ids;
}

}  // namespace tamber
