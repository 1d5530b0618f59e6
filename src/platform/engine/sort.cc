/*
 * Sorts a stream of batches by gathering rows until a limit is reached, sorting them as a run, and
 * merging the runs. The first next() reads the whole input; with a memory budget, full runs go to
 * disk, while the last one is merged straight from memory. Runs stay in input order throughout,
 * which the merge needs to be stable. With a row limit, held rows are cut down from time to time,
 * and a limit node on top cuts the merged output.
 */
#include "platform/engine/sort.h"

#include <fmt/format.h>

#include <algorithm>

#include "platform/engine/limit.h"
#include "platform/engine/spill.h"
#include "platform/runtime/task.h"

namespace tamber::platform {
namespace {

// Each run on disk needs an open file and a batch in memory, so number and size are limited.
constexpr size_t kMaxRuns = 32;
constexpr size_t kBatchBytes = 1 << 20;

// So that 32-bit offsets can address the text of a run.
constexpr size_t kRunBytes = 1 << 30;
// Rows that are merged at once: one batch of each run, unless rows are very long.
constexpr size_t kMergeBytes = 64 << 20;

Result<RecordBatch> sorted(const ArrowSchemaPtr& schema, std::span<const RecordBatch> batches,
                           std::span<const SortKey> keys, std::optional<size_t> limit = {}) {
  auto all = TRY(concat(schema, batches));
  return take(all, TRY(sort_rows(all, keys, limit)).as<uint32_t>());
}

// Sorted output of rows in memory: parallel tasks gather them batch by batch, on demand.
class OrderedTasks final : public BatchTasks {
 public:
  OrderedTasks(RecordBatch rows, Buffer order, size_t length)
      : run_(std::make_shared<const Run>(std::move(rows), std::move(order))), length_(length) {}

  Result<std::optional<BatchWork>> next() override {
    auto left = run_->order.as<uint32_t>().subspan(at_);
    if (left.empty()) return std::nullopt;
    auto rows = left.first(std::min(length_, left.size()));
    at_ += rows.size();
    // The task owns a share of the run, since `rows` is only a view of its order buffer and the
    // task may outlive this object.
    return BatchWork([run = run_, rows] { return take(run->rows, rows); });
  }

 private:
  struct Run {
    RecordBatch rows;
    Buffer order;
  };
  std::shared_ptr<const Run> run_;
  const size_t length_;
  size_t at_ = 0;
};

// K-way merge by batches. Each step finds the run whose current batch ends first in sort order, and takes the rows up
// to that end from every run. All other rows come later.
class MergeStream final : public BatchStream {
 public:
  MergeStream(ArrowSchemaPtr schema, std::vector<BatchStreamPtr> runs, std::vector<SortKey> keys)
      : schema_(std::move(schema)), runs_(std::move(runs)), heads_(runs_.size()), keys_(std::move(keys)) {}
  const ArrowSchemaPtr& schema() const override { return schema_; }

  Result<std::optional<RecordBatch>> next() override {
    std::optional<size_t> first;  // the run whose batch ends first
    for (size_t i = 0; i < runs_.size(); ++i) {
      // A stream may give empty batches, so this goes on until there are rows or the run ends. An
      // ended run is dropped and not asked again.
      while (heads_[i].num_rows == 0 && runs_[i]) {
        auto batch = TRY(runs_[i]->next());
        if (batch)
          heads_[i] = *std::move(batch);
        else
          runs_[i] = nullptr;
      }
      if (heads_[i].num_rows == 0) continue;
      if (!first ||
          TRY(key_order(heads_[i], heads_[*first], keys_))(heads_[i].num_rows - 1, heads_[*first].num_rows - 1) < 0)
        first = i;
    }
    if (!first) return std::nullopt;
    const RecordBatch end = heads_[*first];
    std::vector<RecordBatch> parts;
    size_t bytes = 0;
    for (size_t i = 0; i < heads_.size(); ++i) {
      const RecordBatch& head = heads_[i];
      size_t rows = head.num_rows;
      if (rows > 0 && i != *first) {
        // Stable: rows equal to the last one come before it in earlier runs and after it in later ones.
        auto order = TRY(key_order(head, end, keys_));
        // Counts the rows to take. With the end row 5 and a head of 2, 4, 9, it looks at 4 (low =
        // 2), then at 9 (high = 2), and takes two rows.
        size_t low = 0;
        for (size_t high = rows; low < high;) {
          size_t middle = (low + high) / 2;
          int compared = order(middle, end.num_rows - 1);
          if (compared < 0 || (compared == 0 && i < *first))
            low = middle + 1;
          else
            high = middle;
        }
        rows = low;
      }
      // Empty parts stay until the heads have moved on, so that parts[i] belongs to run i.
      parts.push_back(head.slice(0, rows));
      bytes += sliced_size(parts.back());
    }
    // Too much text for one column: merge row by row.
    if (bytes > kMergeBytes) return next_row();
    // Heads move only after the size check, because next_row() needs them whole.
    for (size_t i = 0; i < heads_.size(); ++i) drop_rows(i, parts[i].num_rows);
    std::erase_if(parts, [](const RecordBatch& part) { return part.num_rows == 0; });
    return TRY(sorted(schema_, parts, keys_));
  }

 private:
  void drop_rows(size_t run, size_t rows) { heads_[run] = heads_[run].slice(rows, heads_[run].num_rows - rows); }

  // Needs at least one head with rows, so that `least` is set. The following call of next() tries
  // whole batches again.
  Result<std::optional<RecordBatch>> next_row() {
    std::optional<size_t> least;
    for (size_t i = 0; i < heads_.size(); ++i)
      if (heads_[i].num_rows > 0 && (!least || TRY(key_order(heads_[i], heads_[*least], keys_))(0, 0) < 0)) least = i;
    RecordBatch row = heads_[*least].slice(0, 1);
    drop_rows(*least, 1);
    return row;
  }

  ArrowSchemaPtr schema_;
  std::vector<BatchStreamPtr> runs_;
  // What is left of each run's current batch, by the index of runs_. Declared after runs_, since
  // the constructor takes the size from it.
  std::vector<RecordBatch> heads_;
  std::vector<SortKey> keys_;
};

// With `fetch` (top-k), only few more rows than that are ever held.
class SortStream final : public BatchStream {
 public:
  SortStream(BatchStreamPtr input, std::vector<SortKey> keys, std::optional<uint64_t> fetch, TaskContext context)
      : schema_(input->schema()),
        input_(std::move(input)),
        keys_(std::move(keys)),
        fetch_(fetch),
        context_(std::move(context)),
        reserved_(context_.memory) {}
  const ArrowSchemaPtr& schema() const override { return schema_; }

  Result<std::optional<RecordBatch>> next() override {
    // collect() moves input_ away at once, so it runs a single time, even when it fails.
    if (input_) TRY(collect());
    return output_->next();
  }

 private:
  Result<> collect() {
    auto input = std::move(input_);
    std::vector<BatchStreamPtr> runs;
    // After a failure, further calls find an empty stream here, not a null pointer.
    output_ = stream_of(schema_, {});
    std::vector<RecordBatch> held;
    size_t rows = 0, bytes = 0;
    while (auto batch = TRY(input->next())) {
      size_t size = sliced_size(*batch);
      // A single batch above the memory limit is sorted nevertheless, on its own.
      bool full = !reserved_.grow(size) || bytes + size > kRunBytes || rows + batch->num_rows > UINT32_MAX;
      if (full && !held.empty()) {
        // 32 runs become one, which stays in front of the new one, so ties keep their input order.
        // Runs in memory need no files and are not limited.
        if (runs.size() >= kMaxRuns && context_.memory) {
          MergeStream merged(schema_, std::exchange(runs, {}), keys_);
          runs.push_back(TRY(spill(merged)));
        }
        auto run = TRY(ordered(std::exchange(held, {})));
        runs.push_back(context_.memory ? TRY(spill(*run)) : std::move(run));
        rows = bytes = 0;
        reserved_.resize(0);
        // The batch is kept even if the budget refuses it again.
        reserved_.grow(size);
      }
      rows += batch->num_rows;
      bytes += size;
      held.push_back(*std::move(batch));
      // Cuts the held rows when there are well over twice as many as needed, so that one sort
      // serves many new rows. With a fetch of 100 that is at 8392 rows: (8392 - 8192) / 2 = 100.
      // Halving the rows avoids doubling a huge fetch, which could overflow.
      if (fetch_ && rows > 8192 && (rows - 8192) / 2 >= *fetch_) {
        held = {TRY(sorted(schema_, held, keys_, fetch_))};
        rows = held[0].num_rows;
        bytes = sliced_size(held[0]);
        reserved_.resize(bytes);
      }
    }
    // Frees what the input's operators hold before the last sort needs memory.
    input = nullptr;
    if (runs.empty() && fetch_) {
      output_ = stream_of(schema_, {TRY(sorted(schema_, held, keys_, fetch_))});
      return {};
    }
    // Empty input without a fetch leaves no runs at all, and a merge of none ends at once.
    if (!held.empty()) runs.push_back(TRY(ordered(std::move(held))));
    if (runs.size() == 1)
      output_ = std::move(runs[0]);
    else
      output_ = std::make_unique<MergeStream>(schema_, std::move(runs), keys_);
    return {};
  }

  // Writes out the whole run. The returned stream shares the file, which therefore outlives the
  // local `file`.
  Result<BatchStreamPtr> spill(BatchStream& run) const {
    auto file = TRY(SpillFile::create(context_.spill_directory, schema_));
    while (auto batch = TRY(run.next())) TRY(file.write(*batch));
    return file.read();
  }

  Result<BatchStreamPtr> ordered(std::vector<RecordBatch> held) const {
    RecordBatch rows = TRY(concat(schema_, held));
    held.clear();  // sorting needs the memory
    auto order = TRY(sort_rows(rows, keys_, fetch_));
    // Average row size, plus one so that it is not zero. At 100 bytes a batch gets 1048576 / 100 =
    // 10485 rows, if batch_size allows as many. The clamp needs a batch_size of at least 1.
    size_t row_bytes = sliced_size(rows) / std::max<size_t>(rows.num_rows, 1) + 1;
    size_t length = std::clamp<size_t>(kBatchBytes / row_bytes, 1, context_.batch_size);
    return run_parallel(schema_, std::make_unique<OrderedTasks>(std::move(rows), std::move(order), length));
  }

  // Members are initialized in this order: the schema is read from the input before that is moved,
  // and the reservation uses context_.
  ArrowSchemaPtr schema_;
  BatchStreamPtr input_;
  std::vector<SortKey> keys_;
  std::optional<uint64_t> fetch_;
  TaskContext context_;
  MemoryReservation reserved_;
  BatchStreamPtr output_;
};

class SortNode final : public PlanNode {
 public:
  SortNode(PlanNodePtr input, std::vector<SortKey> keys, std::optional<uint64_t> fetch)
      : input_(std::move(input)), keys_(std::move(keys)), fetch_(fetch) {}

  std::string describe() const override {
    std::string text = "Sort: ";
    for (const SortKey& key : keys_)
      text += fmt::format("{}{}{}{}", &key == keys_.data() ? "" : ", ", schema()->fields[key.column]->name,
                          key.descending ? " DESC" : " ASC", key.nulls_first ? " NULLS FIRST" : " NULLS LAST");
    return fetch_ ? text + fmt::format(", fetch={}", *fetch_) : text;
  }
  const ArrowSchemaPtr& schema() const override { return input_->schema(); }
  std::span<const PlanNodePtr> inputs() const override { return {&input_, 1}; }

  Result<BatchStreamPtr> execute(const TaskContext& context) const override {
    auto input = TRY(input_->execute(context));
    return std::make_unique<SortStream>(std::move(input), keys_, fetch_, context);
  }

 private:
  PlanNodePtr input_;
  std::vector<SortKey> keys_;
  std::optional<uint64_t> fetch_;
};

}  // namespace

BatchStreamPtr sort_stream(BatchStreamPtr rows, std::vector<SortKey> keys, const TaskContext& context) {
  return std::make_unique<SortStream>(std::move(rows), std::move(keys), std::nullopt, context);
}

PlanNodePtr sort_plan(PlanNodePtr input, std::vector<SortKey> keys, std::optional<uint64_t> fetch) {
  // Each run is cut to `fetch` rows, but their merge can give more, so the limit is applied again
  // on top.
  return limit_rows(std::make_shared<const SortNode>(std::move(input), std::move(keys), fetch), 0, fetch);
}

// The merge relies on each stream being sorted by `keys` already; it does not check.
BatchStreamPtr merge_sorted(ArrowSchemaPtr schema, std::vector<BatchStreamPtr> runs, std::vector<SortKey> keys) {
  return std::make_unique<MergeStream>(std::move(schema), std::move(runs), std::move(keys));
}

}  // namespace tamber::platform
