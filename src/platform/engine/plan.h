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

// A source of tasks that produce one batch each (morsel-driven parallelism). Tasks come in order and may run in
// parallel: this is how a scan and the filter above it use all cores. Only one thread at a time may call next(). Each
// task is called once, may wait for I/O, and may outlive this object.
using BatchWork = std::move_only_function<Result<RecordBatch>()>;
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

// Runs tasks in parallel, ahead of the consumer, and returns their batches in order. Skips empty batches. Destroying
// the stream cancels running tasks and their reads.
BatchStreamPtr run_parallel(ArrowSchemaPtr schema, BatchTasksPtr tasks);

// Base class of operators that map each batch of their input to another one, independent of earlier batches: filters,
// projections, lookups. Runs inside the tasks of its input where possible, so it needs no thread of its own.
class MapNode : public PlanNode {
 public:
  explicit MapNode(PlanNodePtr input) : input_(std::move(input)) {}
  std::span<const PlanNodePtr> inputs() const override { return {&input_, 1}; }
  Result<BatchStreamPtr> execute(const TaskContext& context) const final;
  Result<BatchTasksPtr> tasks(const TaskContext& context) const final;

 protected:
  using Map = std::function<Result<RecordBatch>(RecordBatch)>;
  // The function for the batches of one execution. Called by several threads at once, and after this node is destroyed.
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
