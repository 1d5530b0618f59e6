// Query plans: trees of steps, each a stream of batches over the streams below it.
#pragma once

#include <functional>
#include <map>
#include <mutex>

#include "platform/arrow/array.h"

namespace tamber::platform {

class MemoryPool;

// What one execution of a plan shares.
struct TaskContext {
  size_t batch_size = 8192;
  std::shared_ptr<MemoryPool> memory;        // null: no limit
  std::string spill_directory = {};          // empty: the system's temporary directory
  std::shared_ptr<class Counters> counters;  // null: nobody counts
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
};

// The whole tree, a line a step, inputs indented below.
std::string describe_plan(const PlanNode& plan);

// Failures of planning and running queries.
inline constexpr ErrorKind kSqlError{"SQL", "SQL error: {message}", ErrorDomain::Engine};
inline constexpr ErrorKind kPlanError{"Plan", "Error during planning: {message}", ErrorDomain::Engine};
inline constexpr ErrorKind kExecutionError{"Execution", "Execution error: {message}", ErrorDomain::Engine};
inline constexpr ErrorKind kNotImplemented{"NotImplemented", "This feature is not implemented: {message}",
                                           ErrorDomain::Engine};
inline constexpr ErrorKind kResourcesExhausted{"ResourcesExhausted", "Resources exhausted: {message}",
                                               ErrorDomain::Engine};

}  // namespace tamber::platform
