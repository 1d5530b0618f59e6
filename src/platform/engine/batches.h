#pragma once

#include "platform/engine/plan.h"

namespace tamber::platform {

// A source of rows that are in memory already.
PlanNodePtr rows_in_memory(ArrowSchemaPtr schema, std::vector<RecordBatch> batches);

}  // namespace tamber::platform
