#pragma once

#include "platform/engine/plan.h"

namespace tamber::platform {

// Starts the plan of a query. At debug level the log gets its steps, and when the stream is dropped, what became of it:
// rows, time, and all that was counted.
Result<BatchStreamPtr> run_plan(const PlanNode& plan, TaskContext context = {});

// Runs a plan to its end (EXPLAIN ANALYZE). Gives what the log would get: the steps, and what became of them. A failure
// stands there too.
std::string analyze_plan(const PlanNode& plan, TaskContext context = {});

}  // namespace tamber::platform
