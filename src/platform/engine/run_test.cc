#include "platform/engine/run.h"

#include <gtest/gtest.h>

#include "platform/arrow/text.h"
#include "platform/base/testing.h"
#include "platform/engine/batches.h"
#include "platform/engine/limit.h"

namespace tamber::platform {
namespace {

// Needs a process of its own, since log levels are read only once. Death tests run before all others.
TEST(RunPlanDeathTest, TellsTheLogWhatWasDone) {
  auto run = [] {
    ScopedEnvironment rules("TAMBER_LOG", "tamber::query=debug");
    auto columns = schema({field("id", int32())});
    auto rows = parse_batch(columns, R"([{"id":1},{"id":2},{"id":3}])").value();
    TaskContext context{.counters = std::make_shared<Counters>()};
    context.counters->add("iops", 7);
    (void)collect(*run_plan(*limit_rows(rows_in_memory(columns, {rows}), 0, 2), context).value());
    std::_Exit(0);
  };
  EXPECT_EXIT(run(), testing::ExitedWithCode(0),
              "query 1: .*\n.*query 1:   Memory: batches=1\n(.|\n)*query 1: rows=2, ms=.*, iops=7");
}

}  // namespace
}  // namespace tamber::platform
