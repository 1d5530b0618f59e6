#pragma once

#include "platform/engine/plan.h"

namespace tamber::platform {

// Executes a query plan. At debug level it logs the operators, and when the stream is destroyed, its metrics: rows,
// time and counters.
Result<BatchStreamPtr> run_plan(const PlanNode& plan, TaskContext context = {});

// Runs a plan to its end (EXPLAIN ANALYZE). Gives what the log would get: the steps, and what became of them. A failure
// stands there too.
std::string analyze_plan(const PlanNode& plan, TaskContext context = {});

}  // namespace tamber::platform
