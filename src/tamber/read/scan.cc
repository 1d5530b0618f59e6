#include "tamber/read/scan.h"

#include <fmt/format.h>

#include "platform/base/log.h"
#include "platform/base/settings.h"
#include "platform/runtime/task.h"
#include "tamber-core/projection.h"
#include "tamber-io/open_files.h"
#include "tamber-table/paths.h"
#include "tamber/read/joined_rows.h"
#include "tamber/read/row_filter.h"
#include "tamber/read/zone_maps.h"

namespace tamber {
namespace {

// Selectivity from which on an index pays: if more than one row in so many matches, a full scan is faster.
constexpr uint64_t kWorthAnIndex = 64;

// Memory limit of a batch; each core has one batch at a time. Compaction writes pages from these batches, and can only
// detect repeated texts if a batch has at least a hundred rows, so don't make this smaller.
constexpr uint64_t kMaxBytes = 16 << 20;
// Factor for the limit if the caller gives the batch size, and for columns that are read only for rows that pass the
// filter: those are usually few.
constexpr uint64_t kRelaxed = 4;

// A fragment, and which of its rows are wanted.
struct Part {
  FileFragment fragment;
  std::optional<RowRange> live_rows = {};  // positions among the live rows
  const FragmentRows* found = nullptr;     // null: all
  bool exact = false;                      // all of these rows pass the filter
};

struct OpenPart {
  const Part* part;
  RowFilter::Readers readers = {};
  std::optional<std::vector<RowRange>> pruned = {};  // rows that may pass the filter, according to zone maps
  std::vector<FileFragment> joined = {};             // not opened yet: this part and the next ones, read as one batch
};

// The wanted rows of an open fragment.
RowSelection select_rows(const Part& part, const FragmentReader& reader) {
  uint64_t count = reader.physical_rows();
  if (part.live_rows) {
    RowRange range = reader.physical_range(*part.live_rows);
    return RowSelection::range(range.begin, range.end);
  }
  if (!part.found || part.found->is_all()) return RowSelection::range(0, count);
  std::vector<uint32_t> offsets;
  if (part.found->inverted) {
    for (uint32_t row = 0; row < count; ++row)
      if (part.found->contains(row)) offsets.push_back(row);
  } else {
    part.found->rows.for_each(0, count, [&](uint32_t row) { offsets.push_back(row); });
  }
  return RowSelection::offsets(std::move(offsets));
}

// The fragments to read. Limit pushdown needs only the row counts in the manifest.
Result<std::vector<Part>> select_parts(const Dataset& dataset, const ScanOptions& options) {
  std::vector<Part> parts;
  parts.reserve(options.fragments->size());
  uint64_t skip = options.rows ? options.rows->begin : 0,
           remaining_rows = options.rows ? options.rows->size() : UINT64_MAX;
  for (size_t i = 0; i < options.fragments->size() && remaining_rows > 0; ++i) {
    Part part{FileFragment(dataset, options.fragments, i)};
    auto rows = part.fragment.recorded_rows();
    if (rows == 0 && !options.keep_deleted) continue;
    if (options.found) {
      auto fragment = static_cast<uint32_t>(part.fragment.id());
      part.found = options.found->rows.find(fragment);
      // A scan without any output column still needs the filter's columns, to count the rows.
      part.exact = options.found->exact.contains(fragment) &&
                   (!options.projection->fields.empty() || options.with_row_id || options.with_row_address);
      if (!part.found) continue;
    }
    if (options.rows) {
      if (!rows) return fail(kInternal, "Encountered fragment without row count metadata in v2 file");
      if (skip >= *rows) {
        skip -= *rows;
        continue;
      }
      uint64_t take = std::min(remaining_rows, *rows - skip);
      if (take < *rows) part.live_rows = RowRange{skip, skip + take};
      remaining_rows -= take;
      skip = 0;
    }
    parts.push_back(std::move(part));
  }
  if (options.rows && remaining_rows > 0)
    log_warning(log_target::kScan, "Ran out of fragments before we were done scanning for range: {}..{}",
                options.rows->begin, options.rows->end);
  return parts;
}

// Whether all rows of a fragment are wanted.
bool is_whole(const Part& part) { return !part.live_rows && !part.exact && (!part.found || part.found->is_all()); }

// Estimated bytes of a row: the sum of all columns, and the widest one.
struct RowWidth {
  uint64_t sum = 0;
  uint64_t widest = 0;
};

RowWidth row_width(const Schema& schema) {
  RowWidth width;
  for (const Field* field : schema.all_fields()) {
    uint64_t bytes = byte_width(*field->type()).value_or(32);
    width.sum += bytes;
    width.widest = std::max(width.widest, bytes);
  }
  return width;
}

class ScanTasks final : public BatchTasks {
 public:
  ScanTasks(ArrowSchemaPtr schema, Dataset dataset, ScanOptions options, std::shared_ptr<const RowFilter> filter,
            TaskContext context)
      : schema_(std::move(schema)),
        dataset_(std::move(dataset)),
        options_(std::move(options)),
        filter_(std::move(filter)),
        context_(std::move(context)) {}

  ~ScanTasks() override {
    opening_.reset();
    if (scheduler_) count_reads(context_.counters.get(), *scheduler_);
  }

  // For remote stores: as many batches as the store takes parallel requests, or as fit into the I/O buffer.
  size_t at_once() const override {
    const StoreTraits& store = dataset_.store()->traits();
    if (!store.remote) return compute_width();
    uint64_t buffer = kScanBufferBytes.value();
    uint64_t batch = std::max<uint64_t>(
        row_width(*options_.projection).sum * options_.batch_size.value_or(*options_.max_batch_size), 1);
    return std::max<size_t>(std::min(options_.io_buffer_bytes.value_or(buffer) / batch, store.at_once),
                            compute_width());
  }

  Result<std::optional<BatchWork>> next() override {
    if (!scheduler_) TRY(begin());
    while (true) {
      if (read_)
        if (auto batch = read_->next()) return read_batch(*std::move(batch));
      auto part = TRY(opening_->next());
      if (!part) return std::nullopt;
      if (!part->joined.empty()) return read_joined(std::move(part->joined));
      reader_ = std::move(part->readers.first);
      if (reader_->physical_rows() == 0) continue;  // some writers create empty fragments
      rest_ = std::move(part->readers.rest);
      tested_ = part->part->exact ? nullptr : filter_;
      rows_ = part->pruned ? RowSelection::ranges(*std::move(part->pruned)) : select_rows(*part->part, *reader_);
      at_row_ = 0;
      uint64_t size = options_.batch_size.value_or(*options_.max_batch_size);
      // All of these rows count towards the limit, unless they are deleted.
      if (!tested_) size = std::min(size, std::max<uint64_t>(options_.limit, 64));
      read_ = TRY(reader_->read(rows_, static_cast<uint32_t>(size), batch_limit()));
    }
  }

 private:
  // What the tasks for small fragments share.
  struct Joined {
    JoinedReader reader;
    ArrowSchemaPtr schema;
    ScanOptions options;
    std::shared_ptr<const RowFilter> filter;
    TaskContext context;
  };

  BatchWork read_batch(FileBatch batch) {
    uint64_t first = std::exchange(at_row_, at_row_ + batch.num_rows);
    return read_in_parts(batch.num_rows,
                         [reader = *reader_, rest = rest_, filter = tested_, rows = rows_, first, most = options_.limit,
                          all = std::move(batch.read)](size_t begin, size_t count) mutable -> Result<RecordBatch> {
                           RowSelection some = TRY(rows.slice(first + begin, count));
                           // The first call is for the whole batch, whose read is prepared. Parts of it are only read
                           // if it is too large.
                           RecordBatch read = TRY(all ? std::exchange(all, nullptr)() : reader.read_all(some));
                           return filter ? filter->find(read, some, rest, most) : read;
                         });
  }

  // One task reads many small fragments: a thread switch takes as long as opening a file.
  BatchWork read_joined(std::vector<FileFragment> fragments) {
    return [joined = joined_, fragments = std::move(fragments)]() -> Result<BatchStep> {
      auto rows = joined->reader.read(fragments);
      if (rows && joined->filter) rows = joined->filter->find_in(*rows, joined->options.limit);
      if (rows) return *std::move(rows);
      // Read one fragment after the other: there may be rows before the error, and a limit.
      auto records = std::make_shared<std::vector<Fragment>>();
      for (const FileFragment& fragment : fragments) records->push_back(fragment.record());
      ScanOptions options = joined->options;
      options.fragments = std::move(records);
      options.rows.reset();
      options.found = nullptr;
      options.use_indexes = false;
      options.fresh = !rows.error().is(platform::kBatchTooLarge);  // they may have been damaged
      auto tasks = std::make_shared<ScanTasks>(joined->schema, fragments[0].dataset(), std::move(options),
                                               joined->filter, joined->context);
      tasks->joins_ = false;
      // Other groups are read at the same time, and a process may open few files.
      if (!fragments[0].dataset().store()->traits().remote) tasks->ahead_ = 1;
      return run_in_turn(std::move(tasks))();
    };
  }

  // Runs all tasks as one, one after the other.
  static BatchWork run_in_turn(std::shared_ptr<ScanTasks> tasks, BatchWork work = {}) {
    return [tasks = std::move(tasks), work = std::move(work)]() mutable -> Result<BatchStep> {
      if (!work) {
        auto next = TRY(tasks->next());
        if (!next) return make_empty(tasks->schema_);
        work = *std::move(next);
      }
      BatchStep step = TRY(work());
      step.rest = run_in_turn(std::move(tasks), std::move(step.rest));
      return step;
    };
  }

  // The fragments from the next one on that are read as one batch.
  std::vector<FileFragment> next_joined() {
    if (!joined_) return {};
    size_t end = at_;
    uint64_t group = parts_[at_].fragment.id() / kJoinedFragments;
    while (end < parts_.size() && parts_[end].fragment.id() / kJoinedFragments == group && is_whole(parts_[end]) &&
           joined_->reader.is_small(parts_[end].fragment))
      ++end;
    if (end - at_ < 2) return {};
    std::vector<FileFragment> fragments;
    fragments.reserve(end - at_);
    for (size_t i = at_; i < end; ++i) fragments.push_back(std::move(parts_[i].fragment));
    size_t count = joined_->reader.count_joinable(fragments);
    if (count < 2) count = 0;
    for (size_t i = count; i < fragments.size(); ++i) parts_[at_ + i].fragment = std::move(fragments[i]);
    fragments.erase(fragments.begin() + count, fragments.end());
    return fragments;
  }

  BatchLimit batch_limit() const {
    RowSizes sizes;
    sizes.add(reader_->row_sizes(), options_.batch_size ? 1 : kRelaxed);
    if (rest_) sizes.add(rest_->row_sizes());
    return {kMaxBytes * kRelaxed, std::make_shared<const RowSizes>(std::move(sizes))};
  }

  Result<> begin() {
    scheduler_.emplace(dataset_.store());
    if (filter_ && !options_.found && !options_.rows && options_.use_indexes && !options_.keep_deleted) {
      uint64_t rows = 0;
      for (const Fragment& record : *options_.fragments) rows += record.physical_rows.value_or(0);
      if (auto found = find_rows(dataset_, filter_->condition(), rows / kWorthAnIndex, context_))
        options_.found = std::make_shared<const CandidateRows>(*std::move(found));
    }
    parts_ = TRY(select_parts(dataset_, options_));
    if (joins_ && !options_.fresh && parts_.size() > 1) {
      const Schema& columns = filter_ ? filter_->columns() : *options_.projection;
      FragmentReadOptions read{.with_row_id = filter_ ? filter_->with_row_id() : options_.with_row_id,
                               .with_row_address = filter_ ? filter_->with_row_address() : options_.with_row_address,
                               .keep_deleted = options_.keep_deleted,
                               .scheduler = scheduler_};
      JoinedReader reader(dataset_, columns, read, options_.batch_size.value_or(65'536));
      joined_ = std::make_shared<const Joined>(std::move(reader), schema_, options_, filter_, context_);
    }
    TRY(match_cached_columns());
    opening_.emplace(ahead_, [this]() -> Result<std::optional<Task<OpenPart>>> {
      if (at_ == parts_.size()) return std::nullopt;
      const Part& part = parts_[at_];
      if (auto joined = next_joined(); !joined.empty()) {
        at_ += joined.size();
        return Task<OpenPart>::ready(OpenPart{.part = &part, .joined = std::move(joined)});
      }
      FragmentReadOptions read{.with_row_id = options_.with_row_id,
                               .with_row_address = options_.with_row_address,
                               .keep_deleted = options_.keep_deleted,
                               .fresh = options_.fresh,
                               .scheduler = scheduler_,
                               .priority = at_++};
      return Task<OpenPart>(jobs(), [this, &part, read]() -> Result<OpenPart> {
        if (filter_ && !part.exact) {
          OpenPart open{&part, TRY(filter_->open(part.fragment, read))};
          if (!part.found && !part.live_rows) open.pruned = prune_by_statistics(part.fragment, filter_->condition());
          return open;
        }
        return OpenPart{&part, {TRY(part.fragment.open(*options_.projection, read)), {}}};
      });
    });
    return {};
  }

  // Late materialization for fragments that only columns like vectors make large, which the filter doesn't read: the
  // cache has the filter's columns, so only fragments with matching rows are opened.
  Result<> match_cached_columns() {
    constexpr ptrdiff_t kMany = 16;
    if (!joined_ || !filter_ || options_.keep_deleted || options_.limit < UINT64_MAX) return {};
    if (dataset_.store()->traits().remote) return {};
    auto is_large = [&](const Part& part) { return is_whole(part) && !joined_->reader.is_small(part.fragment); };
    if (std::ranges::count_if(parts_, is_large) < kMany) return {};
    ScanOptions scan{.projection = std::make_shared<const Schema>(), .with_row_address = true, .use_indexes = false};
    auto filter = TRY(RowFilter::make(*dataset_.schema(), filter_->condition(), scan.projection, false, true));
    if (filter->columns().field_ids() == filter_->columns().field_ids()) return {};
    JoinedReader reader(dataset_, filter->columns(), {.with_row_id = filter->with_row_id(), .with_row_address = true});
    auto is_cached = [&](const Part& part) { return is_large(part) && reader.is_small(part.fragment); };
    auto cached = std::make_shared<std::vector<Fragment>>();
    for (const Part& part : parts_)
      if (is_cached(part)) cached->push_back(part.fragment.record());
    if (cached->empty()) return {};
    scan.fragments = std::move(cached);
    auto matches = collect_rows(*TRY(scan_where(dataset_, std::move(scan), filter_->condition())), context_);
    if (!matches) return {};  // the scan fails, too, or reads damaged files anew
    matches_ = *std::move(matches);
    std::erase_if(parts_, [&](Part& part) {
      if (!is_cached(part)) return false;
      const FragmentRows* rows = matches_.find(static_cast<uint32_t>(part.fragment.id()));
      const bool all = rows && rows->rows.size() == part.fragment.record().physical_rows;
      part.found = all ? nullptr : rows;
      part.exact = true;
      return !rows;
    });
    return {};
  }

  ArrowSchemaPtr schema_;
  Dataset dataset_;
  ScanOptions options_;
  std::shared_ptr<const RowFilter> filter_;
  TaskContext context_;
  std::optional<ScanScheduler> scheduler_;
  std::vector<Part> parts_;
  RowIdTreeMap matches_;  // of match_cached_columns()
  size_t at_ = 0;
  size_t ahead_ = kFragmentsAhead.value_or(fragments_ahead(dataset_.store()->traits()));
  std::optional<LookAhead<OpenPart>> opening_;
  // Small fragments.
  bool joins_ = true;
  std::shared_ptr<const Joined> joined_;
  // The current fragment.
  std::optional<FragmentReader> reader_, rest_;
  std::shared_ptr<const RowFilter> tested_;  // null: all rows are wanted
  RowSelection rows_;
  uint64_t at_row_ = 0;  // position of the next batch in the selection
  std::optional<FragmentRead> read_;
};

class ScanNode final : public PlanNode {
 public:
  ScanNode(Dataset dataset, ScanOptions options, std::shared_ptr<const RowFilter> filter)
      : dataset_(std::move(dataset)), options_(std::move(options)), filter_(std::move(filter)) {
    std::vector<ArrowFieldPtr> fields = options_.projection->to_arrow()->fields;
    if (options_.with_row_id) fields.push_back(row_id_field());
    if (options_.with_row_address) fields.push_back(row_address_field());
    schema_ = platform::schema(std::move(fields), options_.projection->metadata);
  }

  std::string describe() const override {
    std::string columns;
    for (const Field& field : options_.projection->fields) columns += (columns.empty() ? "" : ", ") + field.name;
    return fmt::format("TamberScan: uri={}, projection=[{}], row_id={}, row_addr={}, ordered=true{}",
                       data_folder(dataset_.base()).text(), columns, options_.with_row_id, options_.with_row_address,
                       filter_ ? ", filter=" + filter_->display() : "");
  }
  const ArrowSchemaPtr& schema() const override { return schema_; }
  std::span<const PlanNodePtr> inputs() const override { return {}; }
  Result<BatchStreamPtr> execute(const TaskContext& context) const override {
    return run_parallel(schema_, TRY(tasks(context)));
  }
  Result<BatchTasksPtr> tasks(const TaskContext& context) const override {
    return std::make_unique<ScanTasks>(schema_, dataset_, options_, filter_, context);
  }

 private:
  Dataset dataset_;
  ScanOptions options_;
  std::shared_ptr<const RowFilter> filter_;
  ArrowSchemaPtr schema_;
};

PlanNodePtr make_scan(const Dataset& dataset, ScanOptions options, uint32_t good_size,
                      std::shared_ptr<const RowFilter> filter = {}) {
  if (!options.fragments) options.fragments = dataset.manifest()->fragments;
  if (!options.max_batch_size) options.max_batch_size = good_size;
  uint64_t wanted = options.batch_size.value_or(*options.max_batch_size), rows = kScanBatchRows.value_or(wanted);
  if (options.batch_size || rows != wanted) options.batch_size = static_cast<uint32_t>(rows);
  return std::make_shared<const ScanNode>(dataset, std::move(options), std::move(filter));
}

}  // namespace

// A batch should fit into the L2 cache, but be large enough to amortize its overhead. On remote stores each column is a
// request, which should be that large.
uint32_t rows_of_batch(const Schema& schema, bool remote) {
  // Blob columns have large values.
  for (const Field& field : schema.fields)
    if (field.metadata.contains("tamber-encoding:blob")) return 32;
  RowWidth width = row_width(schema);
  uint64_t rows = (1 << 20) / std::max<uint64_t>(remote ? width.widest : width.sum, 1);
  return static_cast<uint32_t>(std::clamp<uint64_t>(rows, 1024, remote ? 131'072 : 65'536));
}

// A list of them all would be in new memory, whose page faults take longer than all else.
Result<RowIdTreeMap> collect_rows(const PlanNode& plan, const TaskContext& context) {
  size_t column = *plan.schema()->index_of(kRowAddress);
  auto stream = TRY(plan.execute(context));
  RowIdTreeMap rows;
  while (auto batch = TRY(stream->next())) rows |= RowIdTreeMap(batch->column<uint64_t>(column));
  return rows;
}

void count_reads(Counters* counters, const ScanScheduler& scheduler) {
  if (!counters) return;
  ReadStatistics read = scheduler.statistics();
  counters->add("iops", read.iops);
  counters->add("requests", read.requests);
  counters->add("bytes_read", read.bytes_read);
}

PlanNodePtr scan_fragments(const Dataset& dataset, ScanOptions options) {
  uint32_t rows = rows_of_batch(*options.projection, dataset.store()->traits().remote);
  return make_scan(dataset, std::move(options), rows);
}

Result<PlanNodePtr> scan_where(const Dataset& dataset, ScanOptions options, const ExpressionPtr& condition) {
  auto filter = TRY(
      RowFilter::make(*dataset.schema(), condition, options.projection, options.with_row_id, options.with_row_address));
  uint32_t rows = filter->batch_size(dataset.store()->traits().remote);
  return make_scan(dataset, std::move(options), rows, std::move(filter));
}

}  // namespace tamber
