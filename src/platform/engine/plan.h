// Query plans: trees of steps, each a stream of batches over the streams below it.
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

// What one execution of a plan shares.
struct TaskContext {
  size_t batch_size = 8192;                 // rows of a batch, where a step is free to choose
  std::shared_ptr<MemoryPool> memory = {};  // for rows that steps collect; beyond it they write to disk. Null: no limit
  std::string spill_directory = {};         // empty: the system's temporary directory
  std::shared_ptr<Counters> counters = {};  // null: nobody counts
};

// Named sums of one execution ("iops", "bytes_read", …), added to by many threads.
class Counters {
 public:
  void add(std::string_view name, uint64_t value);
  std::map<std::string, uint64_t, std::less<>> values() const;

 private:
  mutable std::mutex mutex_;
  std::map<std::string, uint64_t, std::less<>> values_;
};

// Batches as pieces of work, handed out in order, that several threads may do at the same time. This is how a scan and
// the filter above it use all cores. Pulled by one thread; each piece is called once and may wait for I/O. What was
// pulled may outlive this.
using BatchWork = std::move_only_function<Result<RecordBatch>()>;
class BatchTasks {
 public:
  virtual ~BatchTasks() = default;
  virtual Result<std::optional<BatchWork>> next() = 0;
  // How many pieces to do at the same time: as many as there are cores, or more where they wait for a network. This is
  // all the read-ahead there is. Steps that wrap others pass it on.
  virtual size_t at_once() const { return compute_width(); }
};
using BatchTasksPtr = std::unique_ptr<BatchTasks>;

class PlanNode;
using PlanNodePtr = std::shared_ptr<const PlanNode>;

// One step of a query: immutable, shared between plans, started by each execution anew. Starting returns at once; what
// a step must open or load, it does at the first pull.
class PlanNode {
 public:
  virtual ~PlanNode() = default;
  // "Filter: id > 3": one line, without the inputs.
  virtual std::string describe() const = 0;
  virtual const ArrowSchemaPtr& schema() const = 0;
  virtual std::span<const PlanNodePtr> inputs() const = 0;
  virtual Result<BatchStreamPtr> execute(const TaskContext& context) const = 0;
  // The same as work for many threads, from steps that treat each batch alone; null from all others.
  virtual Result<BatchTasksPtr> tasks(const TaskContext&) const { return nullptr; }
};

// Runs pieces of work ahead of their reader, as many at the same time as they say, and gives their batches in order.
// Empty batches are left out. Dropping the stream ends what runs, and the reads that it waits for.
BatchStreamPtr run_ahead(ArrowSchemaPtr schema, BatchTasksPtr tasks);

// A step that turns each batch of its one input into another, whatever came before: filters, projections, look-ups.
// Costs no thread of its own: it joins the work of the step below where that can be shared.
class MapNode : public PlanNode {
 public:
  explicit MapNode(PlanNodePtr input) : input_(std::move(input)) {}
  std::span<const PlanNodePtr> inputs() const override { return {&input_, 1}; }
  Result<BatchStreamPtr> execute(const TaskContext& context) const final;
  Result<BatchTasksPtr> tasks(const TaskContext& context) const final;

 protected:
  using Map = std::function<Result<RecordBatch>(RecordBatch)>;
  // What to do with each batch of one execution. Called by several threads at once, and after this node is gone.
  virtual Result<Map> start(const TaskContext& context) const = 0;

  PlanNodePtr input_;
};

// The whole tree, a line a step, inputs indented below.
std::string describe_plan(const PlanNode& plan);

// Failures of planning and running queries.
inline constexpr ErrorKind kPlanError{"Plan", "Error during planning: {message}", ErrorDomain::Engine};
inline constexpr ErrorKind kUnknownColumn{"Schema", "Schema error: {message}", ErrorDomain::Engine};
inline constexpr ErrorKind kExecutionError{"Execution", "Execution error: {message}", ErrorDomain::Engine};
inline constexpr ErrorKind kNotImplemented{"NotImplemented", "This feature is not implemented: {message}",
                                           ErrorDomain::Engine};
inline constexpr ErrorKind kResourcesExhausted{"ResourcesExhausted", "Resources exhausted: {message}",
                                               ErrorDomain::Engine};

}  // namespace tamber::platform
