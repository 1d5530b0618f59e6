// Query plans: trees of operators, each a stream of batches over the streams below it.
#pragma once

#include <atomic>
#include <functional>
#include <map>
#include <mutex>

#include "platform/arrow/array.h"
#include "platform/base/memory_budget.h"
#include "platform/runtime/pool.h"

namespace tamber::platform {

class Counters;

// Settings and shared state of one execution of a plan.
struct TaskContext {
  size_t batch_size = 8192;                 // preferred number of rows in a batch
  std::shared_ptr<MemoryPool> memory = {};  // for rows that operators collect; beyond it they spill. Null: no limit
  std::string spill_directory = {};         // empty: the system's temporary directory
  std::shared_ptr<Counters> counters = {};  // null: no metrics
};

// Metrics of one execution ("iops", "bytes_read", …): named sums. Thread-safe.
class Counters {
 public:
  void add(std::string_view name, uint64_t value);
  std::map<std::string, uint64_t, std::less<>> values() const;

 private:
  mutable std::mutex mutex_;
  std::map<std::string, uint64_t, std::less<>> values_;
};

struct BatchStep;
// A task: called once, by any thread. May wait for I/O.
using BatchWork = std::move_only_function<Result<BatchStep>()>;

// What a task returns: a batch, and in `rest` the work for the rows behind it, when one batch can't hold them all. So
// memory is bounded by the batch, however much a task finds. Most tasks just return a RecordBatch.
struct BatchStep {
  RecordBatch batch;
  BatchWork rest;

  BatchStep(RecordBatch batch, BatchWork rest = {}) : batch(std::move(batch)), rest(std::move(rest)) {}
};

// A source of tasks (morsel-driven parallelism). Tasks come in order and may run in parallel: this is how a scan and
// the filter above it use all cores. Only one thread at a time may call next(). Tasks may outlive this object.
class BatchTasks {
 public:
  virtual ~BatchTasks() = default;
  virtual Result<std::optional<BatchWork>> next() = 0;
  // How many tasks to run in parallel: as many as there are cores, or more if they wait for a network. There is no
  // other prefetch. Operators that wrap others pass it on.
  virtual size_t at_once() const { return compute_width(); }
};
using BatchTasksPtr = std::unique_ptr<BatchTasks>;

class PlanNode;
using PlanNodePtr = std::shared_ptr<const PlanNode>;

// One operator of a query plan: immutable, shared between plans, started anew by each execution. execute() returns at
// once; files are opened and data is loaded at the first pull.
class PlanNode {
 public:
  virtual ~PlanNode() = default;
  // "Filter: id > 3": one line, without the inputs.
  virtual std::string describe() const = 0;
  virtual const ArrowSchemaPtr& schema() const = 0;
  virtual std::span<const PlanNodePtr> inputs() const = 0;
  virtual Result<BatchStreamPtr> execute(const TaskContext& context) const = 0;
  // The same as parallel tasks, from operators that handle each batch independently; null from all others.
  virtual Result<BatchTasksPtr> tasks(const TaskContext&) const { return nullptr; }
};

// Runs tasks in parallel, ahead of the consumer, and returns their batches in order. The consumer itself runs what a
// task leaves as its rest. Skips empty batches. Destroying the stream cancels running tasks and their reads.
BatchStreamPtr run_parallel(ArrowSchemaPtr schema, BatchTasksPtr tasks);

// A function from one batch to another one, or to several. Called by many threads at once.
using MapBatch = std::function<Result<BatchStep>(RecordBatch)>;
// The same tasks with each of their batches mapped, in the same task.
BatchTasksPtr map_tasks(BatchTasksPtr tasks, MapBatch map);
// The tasks of all of them, one source after the other.
BatchTasksPtr chain_tasks(std::vector<BatchTasksPtr> sources);

// Reads `rows` rows, count of them from `begin` on with each call: all at once or, where that fails with
// kBatchTooLarge or kKeyOverflow, in several batches of half as many, a quarter, and so on. After some that fit, it
// tries twice as many again.
using ReadRows = std::move_only_function<Result<RecordBatch>(size_t begin, size_t count)>;
BatchWork read_in_parts(size_t rows, ReadRows read);

// Base class of operators that map each batch of their input independently of the others: filters, projections,
// lookups. Runs inside the tasks of its input where possible, so it needs no thread of its own.
class MapNode : public PlanNode {
 public:
  explicit MapNode(PlanNodePtr input) : input_(std::move(input)) {}
  std::span<const PlanNodePtr> inputs() const override { return {&input_, 1}; }
  Result<BatchStreamPtr> execute(const TaskContext& context) const final;
  Result<BatchTasksPtr> tasks(const TaskContext& context) const final;

 protected:
  using Map = MapBatch;
  // The function for the batches of one execution. May be called after this node is destroyed.
  virtual Result<Map> start(const TaskContext& context) const = 0;

  PlanNodePtr input_;
};

// The whole tree, as EXPLAIN shows it: one line per operator, inputs indented below.
std::string describe_plan(const PlanNode& plan);

// Errors of planning and running queries.
inline constexpr ErrorKind kPlanError{"Plan", "Error during planning: {message}", ErrorDomain::Engine};
inline constexpr ErrorKind kUnknownColumn{"Schema", "Schema error: {message}", ErrorDomain::Engine};
inline constexpr ErrorKind kExecutionError{"Execution", "Execution error: {message}", ErrorDomain::Engine};
inline constexpr ErrorKind kNotImplemented{"NotImplemented", "This feature is not implemented: {message}",
                                           ErrorDomain::Engine};
inline constexpr ErrorKind kResourcesExhausted{"ResourcesExhausted", "Resources exhausted: {message}",
                                               ErrorDomain::Engine};

}  // namespace tamber::platform
